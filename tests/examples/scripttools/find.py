"""Copies what it is given into its package, and tells how much that is and what comes first."""
import tovask

import parts

target = parts.target(tovask.env.packageWorkspace)
tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), target, tovask.GetParameterAsText(1))
rows = [row.NAME for row in tovask.SearchCursor(target, "", "", "", "NAME A")]
tovask.AddMessage("%d rows" % len(rows))
tovask.SetParameterAsText(tovask.ParameterCount - 1, rows[0] + " \u00e4")
