"""Scripts that must print the same alone and behind a host: scriptcases.py CASE, in a folder with africa.gpkg and elevation.tif."""
import sqlite3
import subprocess
import sys

import tovask

COUNTRIES, CITIES = "africa.gpkg/countries", "africa.gpkg/cities"


def names(rows):
    print(" ".join(sorted(row.name for row in rows)))


def attempt(call, *arguments):
    """What a call says that is refused."""
    try:
        return call(*arguments)
    except tovask.ExecuteError as refusal:
        return "refused: %s" % refusal


def count(data):
    """As another program sees it."""
    path, table = data.split("/")
    return int(subprocess.check_output(["sqlite3", path, 'select count(*) from "%s"' % table]))


def area():
    for cursor in tovask.SearchCursor, tovask.UpdateCursor:
        for system in "", "EPSG:3857":
            names(cursor(COUNTRIES, "", system, "name", "", "8 -5 12 5"))


def rows_are_values():
    rows = tovask.UpdateCursor(CITIES, "population > 3000000", "", "", "population D")
    first = rows.Next()
    second = rows.Next()
    print(first.name, second.name)
    first.population = 1
    print(attempt(rows.UpdateRow, first))
    second.population = 2
    rows.UpdateRow(second)
    rows.release()
    print(first.population, [row.name for row in tovask.SearchCursor(CITIES, "population < 3")] == [second.name])


def inserted_rows():
    before = count(CITIES)
    rows = tovask.InsertCursor(CITIES)
    row = rows.NewRow()
    row.name = "Newtown"
    for _ in range(10):
        rows.InsertRow(row)
    rows.release()
    print(count(CITIES) - before)

    with sqlite3.connect("africa.gpkg") as other:
        other.execute("create trigger strict before insert on cities begin select raise(abort, 'No more cities.'); end")
    rows = tovask.InsertCursor(CITIES)
    print(attempt(rows.InsertRow, rows.NewRow()))
    print(attempt(rows.release))
    print(count(CITIES) - before)


def cleared_settings():
    for name in "compression", "pyramid", "rasterStatistics":
        tovask.ClearEnvironment(name)
    tovask.CopyRaster_management("elevation.tif", "copy.tif")
    told = subprocess.check_output(["gdalinfo", "copy.tif"], text=True)
    print([word for word in ("COMPRESSION", "Overviews", "STATISTICS") if word in told])


def settings():
    tovask.env.XYTolerance = "2 Meters"
    tovask.env.workspace = "africa.gpkg"
    print(tovask.env.XYTolerance, tovask.Exists("cities"), tovask.ListFeatureClasses("c*"))
    print(attempt(setattr, tovask.env, "XYTolerance", "wide"))
    print(tovask.env.XYTolerance, tovask.env.workspace)


if __name__ == "__main__":
    globals()[sys.argv[1]]()
