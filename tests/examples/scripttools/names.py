"""In a list a selection has a text that the script never sees: data that is called so later is what its name means."""
import tovask

DATA = tovask.env.packageWorkspace + "/africa.gpkg"


def rows(name):
    return len(list(tovask.SearchCursor(name)))


coast = tovask.SelectByLocation_sample(DATA + "/cities", "INTERSECT", DATA + "/countries")
tovask.env.workspace = DATA
tovask.CopyFeatures_sample([coast], "copy")
tovask.CopyFeatures_sample(DATA + "/cities", "cities_1", "name = 'Lagos'")
tovask.CopyFeatures_sample([coast], "again")
tovask.SetParameterAsText(2, "%d %s" % (rows("cities_1"), rows("again") == rows("copy") > 1))
