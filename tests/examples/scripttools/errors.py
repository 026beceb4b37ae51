"""Whatever a newcomer gets wrong, he is told what it was. Shapes are called "Shape" in all data."""
import tovask

FOLDER = tovask.env.packageWorkspace
TOOLBOXES = {  # with what is told of them
    "toolbox = {'alias': 'wrong'}\ntools = [{'name': 'A', 'parameters': [{'name': 'b', 'ned': 'c'}]}]": "'ned'",
    "toolbox = {'alias': 'toolless'}": "no list 'tools'",
    "tools = [{'name': 'Dig'}]\ndef dig(): pass": "'Dig' has no function",
    "tools = [{'name': 'Dig'}]\ndef Dig(where): pass": "GetParameterAsText",
    "tools = {'name': 'Dig'}\ndef Dig(): pass": "no list of dictionaries",
    "tools = [{'name': 'Dig', 'parameters': [{'name': 'a', 'type': 'GPValueTable'}]}]\ndef Dig(): pass":
        "GPValueTable(GPString,GPLong)",
    "tools = [{'name': 'Dig', 'parameters': [{'name': 'a'}, {'name': 'A'}]}]\ndef Dig(): pass": "two parameters called 'a'",
    "toolbox = {'alais': 'garden'}\ntools = []": "'alais'",
    "tools = []\ntoolbox = {'alias': 'gar' + 'den'}": "line 2: 'toolbox' is no plain literal",
}


def refused(words, call, *arguments):
    try:
        call(*arguments)
    except tovask.ExecuteError as error:
        assert words in str(error), error
    else:
        assert False, words


def written(name, text):
    with open(FOLDER + "/" + name, "w") as file:
        file.write(text + "\n")
    return file.name


for number, (text, words) in enumerate(TOOLBOXES.items()):
    refused(words, tovask.AddToolbox, written("wrong%d.pyt" % number, text))
tovask.AddToolbox(written("busy.pyt", "from os import *\ntools = [{'name': 'Dig'}]"))

cities, countries = FOLDER + "/africa.gpkg/cities", FOLDER + "/africa.gpkg/countries"
rows = tovask.SearchCursor(cities)
row = rows.Next()
assert row.Shape.PointCount == 1
refused("no field 'nmae'", row.GetValue, "nmae")
refused("only read", row.SetValue, "name", "x")
refused("UpdateCursor", rows.UpdateRow, row)

about = tovask.Describe(cities)
assert not hasattr(about, "ShapTyp") and about.shapetype == "Point" and about.BandCount is None
assert tovask.Describe(FOLDER).ShapeType is None and about.SpatialReference.Name

select = tovask.SelectByLocation_sample
refused("Use Intersect, ", select, cities, "NEARBY", countries)
refused("SelectByLocation was given 6 values, and takes 5", select, "a", "b", "c", 1, "New", 2)
found = select(cities, "INTERSECT", countries, "#", "#")
assert str(found) == found.ReturnValue == "cities", found
assert str(tovask.ClearSelection_management("cities")) == ""

refused("'7'", tovask.CreateObject("Array").GetObject, 7)
assert {"Exists", "SearchCursor", "CreateObject", "env"} < set(dir(tovask)), dir(tovask)
system = tovask.CreateObject("SpatialReference")
system.LoadFromString("4326")
refused("no coordinate system", system.LoadFromString, "EPSG:nix")
assert system.FactoryCode == 4326
tovask.SetParameterAsText(2, True)
