"""A step of caller.py."""
import tovask

for row in tovask.UpdateCursor("held", "landlocked = 1"):
    row.name = "step"
    break
tovask.CopyFeatures_sample("held", "made")
