import tovask

toolbox = {"label": "Python House", "alias": "python"}
tools = [{"name": "Heat", "label": "Heat", "parameters": [
    {"name": "start", "type": "Temperature", "value": "3C"},
    {"name": "end", "type": "Temperature", "need": "Derived", "direction": "Output"}]}]


def Heat():
    cellar = tovask.Warm_weather(tovask.GetParameterAsText(0), 10)
    attic = tovask.Warm_weather(cellar, 1)
    warmest = tovask.Warmest_weather([attic, cellar, "2C"])
    tovask.SetParameterAsText(1, warmest.getOutput(0))
