"""Copies the largest cities of a country, and tells their number.

A script tool: examples/scripttool.cpp says what it asks for. Any Python program may call the same tools.
"""
import tovask

cities, country, smallest, result = (tovask.GetParameterAsText(i) for i in range(4))
where = "country = '%s' AND population >= %s" % (country.replace("'", "''"), smallest)
tovask.CopyFeatures_sample(cities, result, where)

names = [row.name for row in tovask.SearchCursor(result, "", "", "", "population D")]
tovask.AddMessage("The largest are " + ", ".join(names[:3]) + ".")
tovask.SetParameterAsText(4, len(names))
