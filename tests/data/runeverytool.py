"""Runs the tools of the town's toolbox, and writes what they make into a folder.

    runeverytool.py TOOLBOX FOLDER

elsewhere_test.cpp makes the toolbox; its package is opened where nothing of the town is left.
"""
import sys

import tovask

toolbox, folder = sys.argv[1:]
tovask.env.overwriteOutput = True  # what models make on their way
tovask.AddToolbox(toolbox)
tovask.CopyDots_town(folder + "/dots.shp")
tovask.CopyAgain_town(folder + "/again.shp")
tovask.CopyDrawn_town(folder + "/drawn.shp")
tovask.CopyHeights_town(folder + "/heights.tif")
print("dearer than 10:", tovask.Prices_town("10").GetOutput(0))
print("lots above 3:", tovask.Lots_town("many").GetOutput(0))
