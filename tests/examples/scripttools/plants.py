"""Gives tables to a tool in Python, and what it answered once more."""
import tovask

tovask.AddToolbox(tovask.env.packageWorkspace + "/garden.pyt")
said = str(tovask.Plant_garden([["old oak", 1], ["rose", 3]]))
assert said == str(tovask.Plant_garden(said)), said
try:
    tovask.Plant_garden([["rose", "many"]])
except tovask.ExecuteError:
    tovask.SetParameterAsText(2, said)
