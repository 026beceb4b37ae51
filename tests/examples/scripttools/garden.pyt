"""Tools with lists and tables."""
import tovask

toolbox = {"alias": "garden"}
tools = [
    {"name": "Plant", "parameters": [
        {"name": "plants", "type": "GPValueTable(GPString,GPLong)"},
        {"name": "said", "direction": "Output", "need": "Derived"}]},
    {"name": "Dig", "parameters": [
        {"name": "beds", "type": "GPMultiValue(GPString)"},
        {"name": "plants", "type": "GPValueTable(GPString,GPLong)"},
        {"name": "where", "need": "Optional"},
        {"name": "said", "direction": "Output", "need": "Derived"}]}]


def Plant():
    tovask.SetParameterAsText(1, tovask.GetParameterAsText(0))


def Dig():
    tovask.SetParameterAsText(3, repr([tovask.GetParameterValues(i) for i in range(3)]))
