"""Holds rows while its tool works on the same table."""
import tovask

tovask.env.workspace = tovask.env.packageWorkspace + "/town.gdb"
tovask.AddToolbox(tovask.env.packageWorkspace + "/Town.tbx")
tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), "held")
rows = tovask.UpdateCursor("held")
for n, row in enumerate(rows):
    row.name = "changed"
    rows.UpdateRow(row)
    if n == 2:
        tovask.Step_town()
made = [row.name for row in tovask.SearchCursor("made")]
held = {row.name for row in tovask.SearchCursor("held")}
tovask.SetParameterAsText(2, "%s %d %s" % (held, len(made), made.count("changed")))
