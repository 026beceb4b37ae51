"""Lists are Python's own; those who know other engines go through them by steps."""
import tovask

for names in tovask.ListFeatureClasses(), tovask.Describe("cities").Fields:
    assert len(names) == len([name for name in names]) > 1, names
    assert names.Next() == names[0] and names.next() == names[1]
folder = tovask.env.packageWorkspace
for name in "bCa":
    open(folder + "/" + name + ".txt", "w").close()
rows = tovask.SearchCursor("cities")
assert next(iter(rows)).name != next(iter(rows)).name
names = tovask.ListFeatureClasses()
tovask.env.workspace = folder + "/"
assert tovask.ListFiles("*.txt") == ["a.txt", "b.txt", "C.txt"], list(tovask.ListFiles())
assert tovask.Describe(folder + "/").Name == tovask.Describe(folder).Name != ""
tovask.SetParameterAsText(2, " ".join(sorted(names)))
