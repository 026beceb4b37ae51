"""Runs the tools of the town's toolbox, and tells what GDAL reads in what they make.

    runeverytool.py TOOLBOX FOLDER

tests/consolidation/elsewhere_test.cpp makes the toolbox. Its package answers the same where nothing of the town is left.
"""
import subprocess
import sys

import tovask

toolbox, folder = sys.argv[1:]


def tell(*command):
    print(subprocess.run(command, cwd=folder, check=True, capture_output=True, text=True).stdout)


tovask.env.overwriteOutput = True  # what models make on their way
tovask.AddToolbox(toolbox)
for tool in "CopyDots", "CopyAgain", "CopyDrawn":
    getattr(tovask, tool + "_town")(folder + "/" + tool + ".shp")
    tell("ogr2ogr", "-f", "CSV", "/vsistdout/", tool + ".shp", "-lco", "GEOMETRY=AS_WKT")
tovask.CopyHeights_town(folder + "/heights.tif")
tell("gdal_translate", "-q", "-of", "XYZ", "heights.tif", "/vsistdout/")
print("dearer than 10:", tovask.Prices_town("10").GetOutput(0))
print("lots above 3:", tovask.Lots_town("many").GetOutput(0))
