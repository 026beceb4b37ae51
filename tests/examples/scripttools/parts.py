"""For find.py."""


def target(package):
    return package + "/found.shp"
