"""The module has the settings, too."""
import tovask

tovask.workspace = tovask.env.packageWorkspace
assert tovask.env.workspace == tovask.Workspace == tovask.packageWorkspace != ""
tovask.env.autoCommit = 7
tovask.SetParameterAsText(2, str(tovask.autocommit))
