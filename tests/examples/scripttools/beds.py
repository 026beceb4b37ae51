"""Names may hold what separates them in a text."""
import tovask

tovask.AddToolbox(tovask.env.packageWorkspace + "/garden.pyt")
beds, plants = ["John's bed; old", "north"], [["old oak", 1], [None, 3]]
tovask.SetParameterAsText(2, tovask.Dig_garden(beds, plants, "a b").GetOutput(0))
assert str(tovask.Dig_garden("a", "b 1")) == "[['a'], [['b', '1']], []]"
assert str(tovask.Dig_garden("a", [[["b c", "d"], 1]])) == "[['a'], [[\"'b c';d\", '1']], []]"
for several in {"a b"}, {"a b": 1}.keys(), map(str, ["a b"]):
    assert str(tovask.Dig_garden(several, "b 1")) == "[['a b'], [['b', '1']], []]"
