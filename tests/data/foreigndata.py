#!/usr/bin/python3
"""Data of other programs for the tests of copies.

foreigndata.py make FOLDER      makes all of them there
foreigndata.py compare < PAIRS  prints what copies have lost and no message names

PAIRS has three parts for each copy, and a line with a dot behind them: the source and the copy, both as
"data source|layer", and the messages.
"""
import os
import re
import sys

from osgeo import gdal, ogr, osr

gdal.UseExceptions()
ogr.UseExceptions()


def run_sql(file, statements):
    import sqlite3
    with sqlite3.connect(file) as database:
        database.executescript(statements)


def make_rich(folder):
    """A GeoPackage with all that one may have beside its rows."""
    file = folder + "/rich.gpkg"
    package = gdal.GetDriverByName("GPKG").Create(file, 0, 0, 0, gdal.GDT_Unknown)
    system = osr.SpatialReference()
    system.ImportFromEPSG(25832)
    layer = package.CreateLayer("roads.2023", system, ogr.wkbLineString25D,
                                ["IDENTIFIER=Roads of 2023", "DESCRIPTION=All but tracks"])
    surface = ogr.CreateCodedFieldDomain("surface", "", ogr.OFTInteger, ogr.OFSTNone, {1: "tar", 2: "gravel"})
    package.AddFieldDomain(surface)
    for name, kind, sub in [("name", ogr.OFTString, 0), ("surface", ogr.OFTInteger, 0),
                            ("length", ogr.OFTReal, 0), ("cars", ogr.OFTInteger64, 0),
                            ("built", ogr.OFTDate, 0), ("seen", ogr.OFTDateTime, 0),
                            ("lit", ogr.OFTInteger, ogr.OFSTBoolean), ("small", ogr.OFTInteger, ogr.OFSTInt16),
                            ("number of lanes", ogr.OFTInteger, 0), ("photo", ogr.OFTBinary, 0),
                            ("population_2020", ogr.OFTInteger, 0), ("population_2021", ogr.OFTInteger, 0)]:
        field = ogr.FieldDefn(name, kind)
        if sub:
            field.SetSubType(sub)
        if name == "surface":
            field.SetDomainName("surface")
        if name == "name":
            field.SetWidth(300)
        layer.CreateField(field)
    rows = [
        ("LINESTRING Z (500000 5500000 1,500010 5500000 2)", "Main street", 1, 10.5, 2**53 + 1, "1999-12-31",
         "2024-05-31T10:20:30.123Z", 1, 5, 2, b"\x00\x01", 7, 8),
        ("LINESTRING Z (500000 5500000 1,500000 5500010 2)", "ä" * 280, 2, float("inf"), -1, "0079-08-24",
         "2024-05-31T23:59:59Z", 0, -5, None, None, 9, 10),
        (None, None, None, None, None, None, None, None, None, None, None, None, None),
        ("LINESTRING Z EMPTY", "", 0, 0.0, 0, "2000-02-29", "1969-07-20T20:17:40Z", 0, 0, 0, b"", 0, 0)]
    for shape, *values in rows:
        feature = ogr.Feature(layer.GetLayerDefn())
        if shape:
            feature.SetGeometry(ogr.CreateGeometryFromWkt(shape))
        for i, value in enumerate(values):
            if value is None:
                feature.SetFieldNull(i)
            elif isinstance(value, bytes):
                feature.SetFieldBinaryFromHexString(i, value.hex())
            elif isinstance(value, int):
                feature.SetFieldInteger64(i, value)
            else:
                feature.SetField(i, value)
        layer.CreateFeature(feature)
    layer.SetMetadata(["<MD_Metadata><title>Roads</title></MD_Metadata>"], "xml:isotc211")
    package = layer = None
    run_sql(file, """
        INSERT INTO gpkg_data_columns (table_name, column_name, name, title, description)
          VALUES ('roads.2023', 'name', 'name', 'Name of the road', 'As on signs');
        CREATE UNIQUE INDEX one_name ON "roads.2023" (name) WHERE cars > 0;
        CREATE TABLE plain (id INTEGER PRIMARY KEY, code TEXT DEFAULT 'x', uuid UUID, anything,
          twice INTEGER GENERATED ALWAYS AS (id * 2), price NUMERIC(30,10));
        INSERT INTO plain (id, code, uuid, anything, price) VALUES (1, '0012', 'abc', '12a', 1.5), (70, 'b', NULL, 5, 2.25),
          (3000000000, 'c', NULL, NULL, NULL);
        CREATE TRIGGER noted AFTER INSERT ON plain BEGIN SELECT 1; END;
        CREATE TABLE rtree_x (id INTEGER PRIMARY KEY, n INTEGER);
        INSERT INTO rtree_x VALUES (1, 2);
        CREATE VIEW few AS SELECT id, code FROM plain WHERE id < 5;
        INSERT INTO gpkg_data_column_constraints (constraint_name, constraint_type, value)
          VALUES ('codes', 'glob', '0*');
        INSERT INTO gpkg_data_columns (table_name, column_name, constraint_name) VALUES ('plain', 'code', 'codes');
        CREATE TABLE gpkgext_relations (id INTEGER PRIMARY KEY, base_table_name TEXT, related_table_name TEXT);
        INSERT INTO gpkgext_relations VALUES (1, 'roads.2023', 'plain');""")


def make_kinds(folder):
    """Classes of all kinds of shapes."""
    file = folder + "/kinds.gpkg"
    package = gdal.GetDriverByName("GPKG").Create(file, 0, 0, 0, gdal.GDT_Unknown)
    system = osr.SpatialReference()
    system.ImportFromEPSG(4326)
    for name, kind, shapes in [
            ("points", ogr.wkbPoint, ["POINT (1 2)", "POINT EMPTY"]),
            ("heights", ogr.wkbPointZM, ["POINT ZM (1 2 3 4)"]),
            ("multipoints", ogr.wkbMultiPoint, ["MULTIPOINT (1 2,3 4)"]),
            ("polygons", ogr.wkbPolygon, ["POLYGON ((0 0,0 1,1 1,0 0))"]),
            ("multipolygons", ogr.wkbMultiPolygon, ["MULTIPOLYGON (((0 0,0 1,1 1,0 0)),((5 5,5 6,6 6,5 5)))"]),
            ("curves", ogr.wkbCompoundCurve, ["COMPOUNDCURVE (CIRCULARSTRING (0 0,1 1,2 0),(2 0,3 0))"]),
            ("circles", ogr.wkbCurvePolygon, ["CURVEPOLYGON (CIRCULARSTRING (0 0,1 1,2 0,1 -1,0 0))"]),
            ("collections", ogr.wkbGeometryCollection,
             ["GEOMETRYCOLLECTION (POINT (1 2),POINT (3 4))", "GEOMETRYCOLLECTION (POINT (1 2),LINESTRING (0 0,1 1))"]),
            ("levels", ogr.wkbUnknown, ["LINESTRING (0 0,1 1)", "LINESTRING Z (0 0 5,1 1 6)"]),
            ("damaged", ogr.wkbLineString, ["LINESTRING (0 0,1 1)", "LINESTRING (2 2,3 3)"]),
            ("mixed", ogr.wkbUnknown, ["POINT (1 2)", "LINESTRING (0 0,1 1)"])]:
        layer = package.CreateLayer(name, system, kind)
        for shape in shapes:
            feature = ogr.Feature(layer.GetLayerDefn())
            feature.SetGeometry(ogr.CreateGeometryFromWkt(shape))
            layer.CreateFeature(feature)
    package = layer = None
    import sqlite3
    with sqlite3.connect(file) as database:
        for (trigger,) in database.execute(
                "SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'damaged'").fetchall():
            database.execute('DROP TRIGGER "' + trigger + '"')
        database.execute("UPDATE damaged SET geom = substr(geom, 1, length(geom) - 9) WHERE fid = 2")


def make_files(folder):
    """Shapefiles and text tables."""
    file = folder + "/rivers.2023.shp"
    system = osr.SpatialReference()
    system.ImportFromEPSG(4979)
    source = gdal.GetDriverByName("ESRI Shapefile").Create(file, 0, 0, 0, gdal.GDT_Unknown)
    layer = source.CreateLayer("rivers.2023", system, ogr.wkbLineString25D, ["ENCODING=ISO-8859-1"])
    for field in [ogr.FieldDefn("NAME", ogr.OFTString), ogr.FieldDefn("LENGTH", ogr.OFTReal)]:
        layer.CreateField(field)
    for shape, name, length in [("LINESTRING Z (0 0 1,1 1 2)", "Müggel", 5.25), (None, None, None)]:
        feature = ogr.Feature(layer.GetLayerDefn())
        if shape:
            feature.SetGeometry(ogr.CreateGeometryFromWkt(shape))
        if name:
            feature.SetField(0, name)
        if length:
            feature.SetField(1, length)
        layer.CreateFeature(feature)
    source = layer = None
    with open(file + ".xml", "w") as document:
        document.write("<metadata><idinfo/></metadata>")
    with open(folder + "/towns.csv", "wb") as table:
        table.write("id,name\n007,Köln\n12,Ulm\n".encode("utf-8"))


MADE = [make_rich, make_kinds, make_files]


def opened(place):
    file, name = place.split("|")
    source = gdal.OpenEx(file, gdal.OF_VECTOR)
    layer = source.GetLayerByName(name)
    if layer is None:
        raise SystemExit("no layer " + name + " in " + file)
    return source, layer


class Comparison:
    """Compares a copy with its source; what is named in `told` is no silent loss."""

    def __init__(self, told, source):
        self.told = told
        self.source = source
        self.is_file = not source.GetDescription().startswith("PG:")  # servers keep more in tables of ours
        self.silent = []
        self.names = dict(re.findall(r"'([^']*)' is '([^']*)'", told))

    def lost(self, what, *words):
        if not any(word in self.told for word in words):
            self.silent.append(what)

    def fields(self, source_layer, layer):
        source, copy = source_layer.GetLayerDefn(), layer.GetLayerDefn()
        pairs = []
        for i in range(source.GetFieldCount()):
            field = source.GetFieldDefn(i)
            name = field.GetName()
            at = copy.GetFieldIndex(self.names.get(name, name))
            if at < 0:
                self.lost("field " + name, "'" + name + "'")
                continue
            other = copy.GetFieldDefn(at)
            pairs.append((name, i, at))
            if field.GetAlternativeName() not in ("", other.GetAlternativeName()):
                self.lost("title of " + name, "title of the field '" + name + "'")
            if field.GetDomainName() and not other.GetDomainName() and not self.has_own_domain(layer, other):
                self.lost("domain of " + name, "domain '" + field.GetDomainName() + "'")
            if field.GetDefault() and field.GetDefault() != other.GetDefault() and self.is_file:
                self.lost("default of " + name + ": " + str(other.GetDefault()), "default value of the field '" + name + "'", "default of the field '" + name + "'")
        return pairs

    def has_own_domain(self, copy, field):
        """GeoPackage has a place for domains, and we have another that knows more of them."""
        if not self.is_file:
            return True
        if self.source.GetDriver().ShortName != "GPKG":
            return False
        found = self.source.ExecuteSQL("SELECT domain FROM qiro_fields WHERE table_name = '%s' AND column_name = '%s'"
                                       % (copy.GetName(), field.GetName()))
        row = found.GetNextFeature()
        return row is not None and bool(row.GetField(0))

    def systems(self, source, copy):
        if source.GetGeomType() == ogr.wkbNone:
            return
        a, b = source.GetSpatialRef(), copy.GetSpatialRef()
        if a and not (b and a.IsSame(b, ["CRITERION=EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS", "IGNORE_DATA_AXIS_TO_SRS_AXIS_MAPPING=YES"])):
            self.lost("system: " + (b.ExportToWkt() if b else "none"), "coordinate system", "height")

    def shapes(self, row, source, copy):
        a, b = source.GetGeometryRef(), copy.GetGeometryRef()
        if a is None and b is None:
            return
        if (a is None) != (b is None):
            self.lost("shape of row %d: %s is %s" % (row, a, b), "Shape", "without a shape")
            return
        if b.Is3D() and not a.Is3D():  # in a column where others have heights
            b = b.Clone()
            b.FlattenTo2D()
        kind = b.GetGeometryType()
        if a.GetGeometryType() != kind:
            a = ogr.ForceTo(a.Clone(), kind)
        if a.ExportToIsoWkt() != b.ExportToIsoWkt():
            self.lost("shape of row %d: %s is %s" % (row, a.ExportToIsoWkt(), b.ExportToIsoWkt()), "Shape", "Z values", "M values")

    def rows(self, source, copy, pairs):
        if source.GetFeatureCount() != copy.GetFeatureCount():
            self.lost("%d of %d rows" % (copy.GetFeatureCount(), source.GetFeatureCount()), " row")
            return
        for row, (a, b) in enumerate(zip(source, copy)):
            self.shapes(row, a, b)
            for name, i, at in pairs:
                one, other = self.value(a, i), self.value(b, at)
                is_same = one == other or str(one) == str(other)
                if not is_same and None not in (one, other) and isinstance(other, float):
                    is_same = float(one) == other
                if not is_same:
                    self.lost("value of %s in row %d: %r is %r" % (name, row, one, other), "values of '" + name, "value of '" + name)

    @staticmethod
    def value(feature, i):
        if not feature.IsFieldSetAndNotNull(i):
            return None
        kind = feature.GetFieldDefnRef(i).GetType()
        if kind == ogr.OFTBinary:
            return bytes(feature.GetFieldAsBinary(i))
        if kind in (ogr.OFTInteger, ogr.OFTInteger64):
            return feature.GetFieldAsInteger64(i)
        if kind == ogr.OFTReal:
            return feature.GetFieldAsDouble(i)
        text = feature.GetFieldAsString(i)
        return text[:-3] if kind == ogr.OFTDateTime and text.endswith("+00") else text

    def descriptions(self, source, copy):
        if not self.is_file:
            return
        mine = copy.GetMetadata() or {}
        for name, value in (source.GetMetadata() or {}).items():
            if name == "IDENTIFIER" and value == source.GetName():
                continue
            if name in ("IDENTIFIER", "DESCRIPTION") and value not in mine.get(name, ""):
                self.lost("%s: %s" % (name, mine.get(name)), "the title", "the description", "the alias")
        for domain in source.GetMetadataDomainList() or []:
            beside = self.source.GetDescription() + ".xml"
            if domain.startswith("xml") and not os.path.exists(beside) and source.GetMetadata_List(domain) != copy.GetMetadata_List(domain):
                self.lost("document " + domain, "the document")


def compare(source, copy, told):
    kept_source, source = opened(source)
    kept_copy, copy = opened(copy)
    comparison = Comparison(told, kept_copy)
    pairs = comparison.fields(source, copy)
    comparison.systems(source, copy)
    comparison.rows(source, copy, pairs)
    comparison.descriptions(source, copy)
    for loss in comparison.silent:
        print(source.GetName() + ": " + loss)


gdal.PushErrorHandler("CPLQuietErrorHandler")
if sys.argv[1] == "make":
    for make in MADE:
        make(sys.argv[2])
else:
    for pair in sys.stdin.read().split("\n.\n")[:-1]:
        compare(*pair.split("\n", 2))
