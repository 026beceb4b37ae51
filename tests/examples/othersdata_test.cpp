// Tools that write where other programs keep their data: these make the tables, and read them afterwards.
#include "platform/gp/scriptobject.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// `from` is ogr2ogr for shapes as texts. There are 20 lots in a row, the last one with an arc, all in a column for
// curves; a box over five of them, and five trees.
constexpr const char* kFrom =
    "from() { ogr2ogr -oo GEOM_POSSIBLE_NAMES=WKT -oo KEEP_GEOM_COLUMNS=NO -oo AUTODETECT_TYPE=YES -a_srs EPSG:25833 "
    "\"$@\"; }\n";
// Lot n is the unit square from x = n to n + 1. The box runs from 10.1 to 14.9, off the borders of
// the lots, so it overlaps lots 10 to 14 and none is merely touched. The steps call from(), which
// run() defines ahead of them.
constexpr const char* kData = R"sh(
{ echo n,WKT
  for i in $(seq 0 18); do echo "$i,\"POLYGON (($i 0,$((i+1)) 0,$((i+1)) 1,$i 1,$i 0))\""; done
  echo '19,"CURVEPOLYGON (COMPOUNDCURVE ((19 0,20 0),CIRCULARSTRING (20 0,20.5 0.5,20 1),(20 1,19 1,19 0)))"'
} > lots.csv
printf 'n,WKT\n1,"POLYGON ((10.1 0.2,14.9 0.2,14.9 0.8,10.1 0.8,10.1 0.2))"\n' > box.csv
printf 'n,WKT\n1,POINT (1 1)\n2,POINT (2 2)\n3,POINT (3 3)\n4,POINT (4 4)\n5,POINT (5 5)\n' > trees.csv
from lots.gpkg lots.csv -nlt CURVEPOLYGON
from box.gpkg box.csv
from trees.shp trees.csv
)sh";

// A tool's name and its values.
using Call = std::vector<std::wstring>;

// One round for expect(): make, then the tools in order, then look. make has to print nothing and
// look has to print exactly found, while told need only occur somewhere in the messages. Left
// empty, told fits whatever was said.
struct Case {
  const char* what;
  std::string make;         // what others have made
  std::vector<Call> tools;  // what ours write
  std::string look;         // what others ask then
  std::string found;
  const char* told = "";  // by the last tool
};

// Lets ogr2ogr, sqlite3 and the tools work on the same files by turns. run() starts in the folder
// that gp has as its workspace, so to.gpkg in a shell step and to.gpkg/trees in a tool's value
// lead to one file. SetUp makes the input data there, and a test starts only if that printed
// nothing.
class DataOfOthersInAFile : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
    ASSERT_EQ(run(kData), "");
  }
  // In the folder of the test, which is also the tools' workspace. $TO is where they write.
  std::string run(const std::string& steps) const {
    // The steps stand between braces, and the line break before the closing one ends the last
    // command or a here-document. Line breaks at the end of the answer are cut, so expected texts
    // are written without one.
    const std::string to = onServer ? onServer->forGdal() : "to.gpkg";
    std::string words =
        answerOf("{ cd '" + folder.path().string() + "'; TO='" + to + "'\n" + kFrom + steps + "\n}");
    while (words.ends_with('\n')) words.pop_back();
    return words;
  }
  // The first word is the tool and the others are its values, passed as strings even where they
  // are numbers. The result is handed back unchecked because some tests want the tool to fail.
  HRESULT runTool(const Call& call) {
    std::vector<Variant> values;
    for (auto value = call.begin() + 1; value != call.end(); ++value) values.emplace_back(value->c_str());
    Variant result;
    return gp.call(call[0].c_str(), std::move(values), result);
  }
  std::string told() {
    Variant messages;
    EXPECT_OK(gp.call(L"GetMessages", {}, messages));
    return narrow(messages.text().view());
  }
  // The messages are read after the loop, so with several tools only those of the last one are
  // compared with told. The checks do not stop the test, and the trace names the case in which one
  // failed.
  void expect(const Case& each) {
    SCOPED_TRACE(each.what);
    EXPECT_EQ(run(each.make), "");
    for (const Call& call : each.tools) EXPECT_EQ(runTool(call), S_OK) << narrow(call[0]) << told();
    EXPECT_NE(told().find(each.told), std::string::npos) << told();
    EXPECT_EQ(run(each.look), each.found);
  }
  // As a script does: the first shape is read, written back, and goes into a new row.
  void rewriteShape(const std::wstring& table) {
    // The table needs at least one row and a shape field called geom. Afterwards it has one row
    // more, and its first row has been written with the shape it already had.
    Variant rows, row, shape, result;
    const auto make = [&](const wchar_t* cursor) {
      EXPECT_EQ(gp.call(cursor, {table.c_str()}, rows), S_OK) << narrow(gp.thrown().view());
    };
    make(L"UpdateCursor");
    LateBound(rows).call(L"Next", {}, row);
    // A failing ASSERT leaves this helper only, and the calling test goes on to its own checks.
    ASSERT_EQ(LateBound(row).call(L"GetValue", {L"geom"}, shape), S_OK);
    ASSERT_EQ(LateBound(row).call(L"SetValue", {L"geom", shape}, result), S_OK);
    EXPECT_EQ(LateBound(rows).call(L"UpdateRow", {row}, result), S_OK) << pendingError();
    // The insert cursor takes the place of the update cursor in rows, while shape still holds what
    // was read from the first row.
    make(L"InsertCursor");
    LateBound(rows).call(L"NewRow", {}, row);
    ASSERT_EQ(LateBound(row).call(L"SetValue", {L"geom", shape}, result), S_OK);
    EXPECT_EQ(LateBound(rows).call(L"InsertRow", {row}, result), S_OK) << pendingError();
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

// What the standard lets them leave out is made when it is needed.
TEST_F(DataOfOthersInAFile, TakesFeaturesWhateverListsItLacks) {
  // names.csv has no shapes, so the GeoPackage made from it holds nothing but a table of
  // attributes.
  const std::string tables = "printf 'id,n\\n1,a\\n' > names.csv; ogr2ogr to.gpkg names.csv";
  const std::pair<const char*, std::string> files[] = {
      {"with tables alone", tables},
      {"empty", tables + "; ogrinfo to.gpkg -sql 'DROP TABLE names' > /dev/null"},
      {"without spatial indexes", "ogr2ogr to.gpkg trees.shp -nln old -lco SPATIAL_INDEX=NO"},
      {"without a list of shapes", tables + "; sqlite3 to.gpkg 'DROP TABLE gpkg_geometry_columns'"}};
  for (const auto& [what, make] : files)
    expect({what,
            "rm -f to.gpkg*; " + make,
            {{L"CopyFeatures_sample", L"lots.gpkg/lots", L"to.gpkg/copy"},
             {L"Clip_sample", L"lots.gpkg/lots", L"box.gpkg/box", L"to.gpkg/old"},
             {L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/copy"}},
            "for i in old copy; do ogrinfo -so to.gpkg $i | grep -E 'Warn|ERR|^Geom.*:|Count'; done; "
            "sqlite3 to.gpkg 'PRAGMA integrity_check; PRAGMA foreign_key_check'",
            "Geometry: Multi Polygon\nFeature Count: 5\nGeometry: Point\nFeature Count: 5\nok"});
}

// Into a geodatabase of ours and back over his own layer: every program reads what his codes mean.
TEST_F(DataOfOthersInAFile, SaysWhatItsCodesMean) {
  // The quotes around PY keep the shell from expanding anything in the script. The closing PY must
  // stand alone on its line, so the text keeps its last line break.
  const std::string python = R"sh(/usr/bin/python3 - <<'PY'
from osgeo import gdal, ogr
file = gdal.VectorTranslate('to.gpkg', 'trees.shp')
file.AddFieldDomain(ogr.CreateCodedFieldDomain('Kinds', '', ogr.OFTInteger, 0, {1: 'oak', 2: 'elm'}))
trees = file.GetLayer(0)
field = ogr.FieldDefn('kind', ogr.OFTInteger)
field.SetDomainName('Kinds')
trees.CreateField(field)
PY
)sh";
  // The domain travels from to.gpkg into own.gdb, back over trees, into more and, with Clip, into
  // own.gdb again. Each file then has two layers with it, hence two names from each. The codes are
  // asked for as kinds, the spelling in own.gdb, and are listed for that file alone. The 2 counts
  // the constraints in to.gpkg, one for oak and one for elm: the copies that came back have added
  // none.
  expect(
      {"codes",
       python,
       {{L"CreateFileGDB_management", L".", L"own"},
        {L"CopyFeatures_sample", L"to.gpkg/trees", L"own.gdb/trees"},
        {L"CopyFeatures_sample", L"own.gdb/trees", L"to.gpkg/trees"},
        {L"CopyFeatures_sample", L"own.gdb/trees", L"to.gpkg/more"},
        {L"Clip_sample", L"to.gpkg/more", L"box.gpkg/box", L"own.gdb/clipped"}},
       "for i in to.gpkg own.gdb/geodatabase.gpkg; do ogrinfo -so -al $i | grep -o 'domain name=.*'; "
       "ogrinfo -fielddomain kinds $i | grep -E '[0-9]: (oak|elm)'; done; "
       "sqlite3 to.gpkg 'SELECT count(*) FROM gpkg_data_column_constraints; PRAGMA integrity_check'",
       "domain name=Kinds\ndomain name=Kinds\ndomain name=kinds\ndomain name=kinds\n    1: oak\n    2: elm\n2\nok"});
}

// Overwriting replaces the rows of a layer but keeps the names of its id and shape columns. What
// cannot outlast the old table does not stop the tool: it succeeds and names the loss in its
// messages. Most cases therefore look at the file from outside and at the messages too.
TEST_F(DataOfOthersInAFile, KeepsItsOwnTerms) {
  const Call overwrite = {L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/trees"};
  // Here trees starts as the 20 lots, so a count of 5 proves that the real trees have replaced
  // them. gid and the_geom are given explicitly so that a table made with other names would show.
  const std::string
      named = "from to.gpkg lots.csv -nln trees -lco FID=gid -lco GEOMETRY_NAME=the_geom; ",
      columns = "ogrinfo -so to.gpkg trees | grep Column",
      ownColumns = "FID Column = gid\nGeometry Column = the_geom",
      owners =
          "from to.gpkg lots.csv -nln owners; more() { ogr2ogr -update to.gpkg lots.gpkg -nln \"$@\"; }; ";
  // After overwriting, trees has ids 1 to 5. So first, which refers to row 1, loses nothing, while
  // last refers to row 9, which is gone. named refers to n, and the unique index on n goes with
  // the old table, so it is reported although a 1 is there again. taller reads from tall and loses
  // its column along with it. Where no extent was noted, Append leaves it empty: noting the new
  // point at 500 alone would hide the five older ones. The column of days ends with 5 + 2 = 7
  // equal dates.
  const Case cases[] = {
      {"views know the columns",
       named + "sqlite3 to.gpkg 'CREATE VIEW tall AS SELECT gid, the_geom FROM trees WHERE n > 2'",
       {overwrite, overwrite},
       "sqlite3 to.gpkg 'SELECT group_concat(gid) FROM tall'; " + columns,
       "3,4,5\n" + ownColumns},
      {"the old table steps aside",
       named,
       {{L"Zones_sample", L"trees.shp", L"to.gpkg/trees", L"1"}},
       columns,
       ownColumns},
      {"the names differ by capitals alone",
       "from to.gpkg lots.csv -nln trees -lco FID=Fid -lco GEOMETRY_NAME=SHAPE",
       {overwrite},
       columns,
       "FID Column = Fid\nGeometry Column = SHAPE"},
      {"a view lacks a column",
       named +
           "sqlite3 to.gpkg 'CREATE VIEW all_trees AS SELECT gid FROM trees; CREATE VIEW tall AS SELECT n FROM trees; "
           "CREATE VIEW taller AS SELECT * FROM tall'",
       {{L"Zones_sample", L"trees.shp", L"to.gpkg/trees", L"1"}},
       "sqlite3 to.gpkg 'SELECT count(*) FROM all_trees'",
       "1",
       "trees: gone with the old table: columns of the view 'tall', columns of the view 'taller'."},
      {"others refer to its rows",
       named +
           "sqlite3 to.gpkg 'CREATE UNIQUE INDEX by_n ON trees (n); CREATE TABLE first (tree INTEGER REFERENCES trees); "
           "CREATE TABLE last (tree INTEGER REFERENCES trees); CREATE TABLE named (n INTEGER REFERENCES trees (n)); "
           "INSERT INTO first VALUES (1); INSERT INTO last VALUES (9); INSERT INTO named VALUES (1)'",
       {overwrite},
       "sqlite3 to.gpkg 'SELECT count(*) FROM last'",
       "1",
       "trees: gone with the old table: the index 'by_n', rows that 'last' refers to, rows that 'named' refers to."},
      {"a title",
       "from to.gpkg lots.csv -nln trees -lco IDENTIFIER=Town -lco DESCRIPTION=alle",
       {overwrite},
       "sqlite3 to.gpkg 'SELECT identifier FROM gpkg_contents WHERE table_name = \"trees\"'",
       "trees",
       "trees: gone with the old table: the title 'Town', the description 'alle'."},
      {"attributes have the names",
       named + "printf 'gid,the_geom,WKT\\np,q,POINT (1 1)\\n' > named.csv; from named.gpkg named.csv",
       {{L"CopyFeatures_sample", L"named.gpkg/named", L"to.gpkg/trees"}},
       "sqlite3 to.gpkg 'SELECT gid, the_geom FROM trees'",
       "p|q"},
      {"names that no new table may have",
       owners + "more 'Flur Stücke (1)'; more 2024_lots; more town.owners",
       {{L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/Flur Stücke (1)"},
        {L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/2024_lots"},
        {L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/town.owners"}},
       "sqlite3 to.gpkg 'SELECT count(*) FROM \"Flur Stücke (1)\" UNION ALL SELECT count(*) FROM \"2024_lots\" UNION ALL "
       "SELECT count(*) FROM \"town.owners\" UNION ALL SELECT count(*) FROM owners'",
       "5\n5\n5\n20"},
      {"one called main.owners",
       owners + "more main.owners",
       {{L"CopyFeatures_sample", L"trees.shp", L"to.gpkg/main.owners"}},
       "sqlite3 to.gpkg 'SELECT count(*) FROM owners UNION ALL SELECT count(*) FROM \"main.owners\"'",
       "20\n5"},
      {"triggers and indexes",
       named +
           "sqlite3 to.gpkg 'CREATE INDEX by_n ON trees (n); CREATE TRIGGER noted AFTER DELETE ON trees BEGIN SELECT 1; END'",
       {overwrite},
       "sqlite3 to.gpkg \"SELECT count(*) FROM sqlite_schema WHERE name IN ('by_n', 'noted')\"",
       "0",
       "trees: gone with the old table: the trigger 'noted', the index 'by_n'."},
      {"no extent is noted",
       "from to.gpkg trees.csv; from far.gpkg trees.csv -nln far -dialect sqlite -sql 'SELECT n, MakePoint(500, 7) FROM "
       "trees WHERE n = 1'; sqlite3 to.gpkg 'UPDATE gpkg_contents SET min_x = NULL, min_y = NULL, max_x = NULL, max_y = "
       "NULL'",
       {{L"Append_sample", L"far.gpkg/far", L"to.gpkg/trees"}},
       "sqlite3 to.gpkg 'SELECT count(min_x) FROM gpkg_contents'; ogrinfo -so to.gpkg trees | grep Extent",
       "0\nExtent: (1.000000, 1.000000) - (500.000000, 7.000000)"},
      {"an empty layer",
       "from to.gpkg trees.csv -where 'n > 9'",
       {{L"Append_sample", L"trees.shp", L"to.gpkg/trees"}},
       "sqlite3 to.gpkg 'SELECT min_x, max_y FROM gpkg_contents'",
       "1.0|5.0"},
      {"a column of days",
       "from to.gpkg trees.csv -sql \"SELECT n, CAST('2024-01-02' AS date) AS d FROM trees\" -nln trees; from times.gpkg "
       "trees.csv -nln times -sql \"SELECT n, CAST('2024/01/02 23:59:59' AS timestamp) AS d FROM trees WHERE n < 3\"",
       {{L"Append_sample", L"times.gpkg/times", L"to.gpkg/trees"}},
       "sqlite3 to.gpkg 'SELECT count(*) FROM trees WHERE d = \"2024-01-02\"'",
       "7",
       "2 values of 'd' were written without the time of day"},
  };
  // Each case is copied because its steps get a prefix. The files of the case before have to go
  // first, with whatever SQLite left beside them, since the steps create to.gpkg anew.
  for (Case each : cases) {
    each.make = "rm -f to.gpkg*; " + each.make;
    expect(each);
  }
}

// Runs its tests for each kind of store, a file or a server. Shell steps reach the store as $TO,
// tools through place(), and both must mean the same table.
class DataOfOthers : public OfEveryKind<DataOfOthersInAFile> {
 protected:
  void SetUp() override {
    OfEveryKind::SetUp();
    // The steps below write with -update, which needs a file that exists, so to.gpkg is started
    // with the box as its first layer.
    ASSERT_EQ(kind() == Kind::file ? run("from to.gpkg box.csv") : "", "");
  }
  std::wstring place(const std::wstring& name) const {
    return kind() == Kind::file ? L"to.gpkg/" + name : path(name);
  }
};
INSTANTIATE_FOR_KINDS(DataOfOthers);

// Where one lot in a thousand has an arc, all of them lie in a column for curves.
TEST_P(DataOfOthers, HasStraightShapesInColumnsForCurves) {
  // Only lot 19 has an arc, but the declared type puts the 19 straight ones in the same column for
  // curves. The shape column is named so that both kinds of store call it geom.
  ASSERT_EQ(run("from -update \"$TO\" lots.csv -nlt CURVEPOLYGON -lco GEOMETRY_NAME=geom"), "");
  const std::string counts = "for i in clipped copied; do ogrinfo -so \"$TO\" $i | grep Count; done";
  EXPECT_EQ(runTool({L"Clip_sample", place(L"lots"), L"box.gpkg/box", place(L"clipped")}), S_OK) << told();
  // This is the rectangle of the box, set only now so that Clip ran without an extent. The copy
  // has to pick the same lots 10 to 14.
  gp.put(L"extent", L"10.1 0.2 14.9 0.8");
  EXPECT_EQ(runTool({L"CopyFeatures_sample", place(L"lots"), place(L"copied")}), S_OK) << told();
  EXPECT_EQ(run(counts), "Feature Count: 5\nFeature Count: 5");
}

// Each curve is made of straight pieces only, so plain describes exactly the same outline and
// results can be compared as text. The shapes lie partly inside the box and partly outside, which
// gives Clip and Identity something to cut.
constexpr struct {
  const char *type, *curve, *plain;
} kCurves[] = {
    {"COMPOUNDCURVE", "COMPOUNDCURVE ((9 0.5,12 0.5),(12 0.5,12 3))", "LINESTRING (9 0.5,12 0.5,12 3)"},
    {"CURVEPOLYGON",
     "CURVEPOLYGON (COMPOUNDCURVE ((9 0,13 0,13 2),(13 2,9 2,9 0)),(10 0.5,11 0.5,11 1,10 0.5))",
     "POLYGON ((9 0,13 0,13 2,9 2,9 0),(10 0.5,11 0.5,11 1,10 0.5))"},
    {"MULTICURVE", "MULTICURVE ((9 0.5,12 0.5),COMPOUNDCURVE ((13 0,13 1),(13 1,13 2)))",
     "MULTILINESTRING ((9 0.5,12 0.5),(13 0,13 1,13 2))"},
    {"MULTISURFACE", "MULTISURFACE (((9 0,11 0,11 2,9 0)),CURVEPOLYGON ((12 0,13 0,13 2,12 0)))",
     "MULTIPOLYGON (((9 0,11 0,11 2,9 0)),((12 0,13 0,13 2,12 0)))"}};

TEST_F(DataOfOthersInAFile, IsTheSameToToolsAsCurvesAndAsPlainShapes) {
  // The value in second place is replaced in each run by the layer with curves or the one without.
  const std::vector<Call> tools = {{L"CopyFeatures_sample", L"in", L"out.shp"},
                                   {L"Clip_sample", L"in", L"box.gpkg/box", L"out.shp"},
                                   {L"Identity_sample", L"in", L"box.gpkg/box", L"out.shp"},
                                   {L"Zones_sample", L"in", L"out.gpkg/out", L"1"},
                                   {L"Near_sample", L"in", L"trees.shp", L"out.dbf"}};
  for (const auto& [type, curve, plain] : kCurves) {
    // Both files get a layer called in with one row, and only the one with curves is declared with
    // the curve type.
    ASSERT_EQ(
        run(std::string("rm -f in*; for i in curve plain; do echo n,WKT > in_$i.csv; done; echo '1,\"") +
            curve + "\"' >> in_curve.csv; echo '1,\"" + plain +
            "\"' >> in_plain.csv; from in_curve.gpkg in_curve.csv -nln in -nlt " + type +
            "; from in_plain.gpkg in_plain.csv -nln in"),
        "");
    for (Call call : tools) {
      std::string found[2];
      for (const bool isCurve : {false, true}) {
        call[1] = isCurve ? L"in_curve.gpkg/in" : L"in_plain.gpkg/in";
        // Nothing may be left from the run before, or it would be read as this tool's result.
        // out.gpkg is made again each time because Zones writes into it.
        EXPECT_EQ(run("rm -f out.*; ogr2ogr out.gpkg trees.csv"), "");
        EXPECT_EQ(runTool(call), S_OK) << told();
        // ls sorts the names it finds, so out.dbf, which is part of a shapefile too, comes before
        // out.gpkg. The GeoPackage is thus read only where the tool has left no out.dbf, as with
        // Zones.
        found[isCurve] = run(
            "ogr2ogr -f CSV /vsistdout/ $(ls out.shp out.dbf out.gpkg 2>&- | head -1) out -lco GEOMETRY=AS_WKT");
      }
      EXPECT_EQ(found[true], found[false]) << type << " " << narrow(call[0]);
      // Two empty results would be equal as well. run() cuts line breaks at the end, so one that
      // is left separates the header from a row.
      EXPECT_NE(found[true].find('\n'), std::string::npos) << found[true];  // has a row
    }
  }
}

// Each column goes on taking what it is declared for, with the standard's triggers too.
TEST_P(DataOfOthers, GetsShapesOfTheTypeOfTheirColumn) {
  for (const auto& [type, curve, plain] : kCurves) {
    const std::string name(type);
    // A column for curves has to take the plain form too, so each type is tried with both.
    // -overwrite replaces the table of the pass before, and its triggers go with it.
    for (const char* const shape : {curve, plain}) {
      SCOPED_TRACE(shape);
      ASSERT_EQ(run("printf 'n,WKT\\n1,\"" + std::string(shape) +
                    "\"\\n' > shapes.csv; from -update -overwrite \"$TO\" "
                    "shapes.csv -nln shapes -lco GEOMETRY_NAME=geom -nlt " +
                    name),
                "");
      // The triggers abort a write whose type does not fit the declared one or whose system is not
      // 25833. They are created after ogr2ogr has put in its row, so the update and the insert of
      // rewriteShape() are the first to meet them.
      for (const char* const event : {"INSERT", "UPDATE"}) {
        if (kind() == Kind::server || name == "COMPOUNDCURVE") continue;
        ASSERT_EQ(run(std::string("sqlite3 to.gpkg \"CREATE TRIGGER fgt_") + event + " BEFORE " + event +
                      " ON shapes BEGIN SELECT RAISE(ABORT, 'type') WHERE NOT GPKG_IsAssignable('" + name +
                      "', ST_GeometryType(NEW.geom)) OR ST_SRID(NEW.geom) <> 25833; END\""),
                  "");
      }
      // Read before the tools write, so that the comparison shows the declaration unchanged. The
      // count of 2 is the first row and its copy.
      const std::string declared = run("ogrinfo -so \"$TO\" shapes | grep ^Geometry:");
      rewriteShape(place(L"shapes"));
      EXPECT_EQ(run("ogrinfo -so \"$TO\" shapes | grep -E '^Geometry:|Count'"),
                declared + "\nFeature Count: 2");
    }
  }
}

// Servers refuse such shapes. A file takes them, and so do other programs.
TEST_P(DataOfOthers, HasShapesOfSeveralPartsInColumnsForOneWhereThatIsAFile) {
  // Of the three rows to append, 1 and 3 are multipolygons with a single part, which can be stored
  // as plain polygons. Only row 2 really has two parts, so it alone is written as it is in a file
  // or refused by a server.
  const bool isFile = kind() == Kind::file;
  ASSERT_EQ(run(R"sh(
one='((0 0,1 0,1 1,0 0))' other='((5 5,6 5,6 6,5 5))'
printf "n,WKT\n1,\"POLYGON $one\"\n" > ones.csv
printf "n,WKT\n1,\"MULTIPOLYGON ($one)\"\n2,\"MULTIPOLYGON ($one,$other)\"\n3,\"MULTIPOLYGON ($other)\"\n" > several.csv
from -update "$TO" ones.csv -nln ones -nlt POLYGON -lco GEOMETRY_NAME=geom
from several.gpkg several.csv -nlt MULTIPOLYGON)sh"),
            "");
  // The tool succeeds in both cases, and a refused row is known from the messages only.
  EXPECT_EQ(runTool({L"Append_sample", L"several.gpkg/several", place(L"ones")}), S_OK) << told();
  EXPECT_NE(
      told().find(isFile
                      ? "1 row was written with several parts, though 'geom' is declared for a single POLYGON"
                      : "1 of 3 rows were refused"),
      std::string::npos)
      << told();
  // ones had one polygon already. A file ends with 1 + 2 polygons and one multipolygon, a server
  // with the three polygons. Without blanks, uniq gives the number joined to the name, as in
  // 3POLYGON.
  EXPECT_EQ(run("ogrinfo -al \"$TO\" ones | grep -o '[A-Z]*POLYGON ' | sort | uniq -c | tr -d ' '"),
            isFile ? "1MULTIPOLYGON\n3POLYGON" : "3POLYGON");
  if (!isFile) return;
  // rewriteShape() takes the first row it finds, so the plain polygons are removed to leave it the
  // one with two parts.
  ASSERT_EQ(run("ogrinfo to.gpkg -q -sql \"DELETE FROM ones WHERE ST_GeometryType(geom) = 'POLYGON'\""), "");
  // Cursors print their warnings instead of adding them to the tool's messages. They end with the
  // variables of rewriteShape(), so the capture has to enclose the whole call.
  testing::internal::CaptureStdout();
  rewriteShape(place(L"ones"));
  EXPECT_NE(testing::internal::GetCapturedStdout().find("ones: 1 row was written with several parts"),
            std::string::npos);
  EXPECT_EQ(run("ogrinfo -al to.gpkg ones | grep -c 'MULTIPOLYGON '"), "2");
}

// Who sets such a field hears that it takes nothing. Copies and rows of other tables leave it out.
TEST_P(DataOfOthers, ComputesFieldsByItself) {
  const std::string columns = "n INTEGER, twice INTEGER GENERATED ALWAYS AS (n * 2) STORED";
  // Both stores get the same columns, and only the way to number the rows differs.
  if (kind() == Kind::file)
    askSqlite((folder.path() / "to.gpkg").string(),
              "CREATE TABLE made (id INTEGER PRIMARY KEY, " + columns + "); INSERT INTO made (n) VALUES (1)");
  else
    ask("CREATE TABLE made (id serial PRIMARY KEY, " + columns + "); INSERT INTO made (n) VALUES (1)");
  Variant rows, row, result;
  // row is captured by reference, so each call tries the row that is current then: first one from
  // the update cursor, later a new one. The call must fail and its message must name the field.
  const auto refuses = [&](const wchar_t* member, std::vector<Variant> values) {
    LateBound given(row);
    EXPECT_TRUE(FAILED(given.call(member, std::move(values), result)));
    EXPECT_NE(narrow(given.thrown().view()).find("'twice' is computed"), std::string::npos);
  };
  ASSERT_EQ(gp.call(L"UpdateCursor", {place(L"made").c_str()}, rows), S_OK);
  ASSERT_EQ(LateBound(rows).call(L"Next", {}, row), S_OK);
  refuses(L"SetValue", {L"twice", 7}), refuses(L"SetNull", {L"twice"});
  ASSERT_EQ(LateBound(row).call(L"SetValue", {L"n", 5}, result), S_OK);
  EXPECT_EQ(LateBound(rows).call(L"UpdateRow", {row}, result), S_OK) << pendingError();
  // Keeps the row of the update cursor while rows and row go on to the insert cursor. It carries a
  // value for twice, which the insert has to leave out for the row to be accepted.
  const Variant given = row;
  ASSERT_EQ(gp.call(L"InsertCursor", {place(L"made").c_str()}, rows), S_OK);
  EXPECT_EQ(LateBound(rows).call(L"InsertRow", {given}, result), S_OK) << pendingError();
  ASSERT_EQ(LateBound(rows).call(L"NewRow", {}, row), S_OK);
  refuses(L"SetValue", {L"twice", 7});
  ASSERT_EQ(LateBound(row).call(L"SetValue", {L"n", 6}, result), S_OK);
  EXPECT_EQ(LateBound(rows).call(L"InsertRow", {row}, result), S_OK) << pendingError();
  // Lets go of the last cursor and row before the table is read from outside.
  rows = row = Variant();
  const std::string values = "SELECT n, twice FROM made ORDER BY id";
  // The first row was updated to 5, the second is the given row inserted again, and the third is
  // the new one with 6. twice follows n in each, as 6 gives 12.
  EXPECT_EQ(kind() == Kind::file ? askSqlite((folder.path() / "to.gpkg").string(), values) : ask(values),
            "5|10\n5|10\n6|12");
}

// Nobody else reads geodatabases of ours by their columns: there a condition on OBJECTID holds whatever lay there before.
TEST_F(DataOfOthersInAFile, LendsNoNamesToOurs) {
  for (const std::wstring& home : {path(), std::wstring(L"in_memory")}) {
    const std::wstring out = home + L"/lendsnonames";
    Variant rows, row;
    EXPECT_EQ(runTool({L"CopyRows_sample", L"lots.gpkg/lots", out}), S_OK) << told();  // its id is "fid"
    // Writes over the table just made. A table of others would keep the name of its old id column
    // here, but in these two homes it must not carry over, or the condition on OBJECTID below
    // would find no such field.
    EXPECT_EQ(runTool({L"Near_sample", L"lots.gpkg/lots", L"trees.shp", out}), S_OK) << told();
    EXPECT_EQ(gp.call(L"SearchCursor", {out.c_str(), L"OBJECTID < 3"}, rows), S_OK)
        << narrow(gp.thrown().view());
    EXPECT_EQ(LateBound(rows).call(L"Next", {}, row), S_OK) << narrow(out);
  }
}

// Fixes the kind, so that these tests run once and against the server only. They make and read
// their tables in its own SQL, with types and ties that a file does not have.
class DataOfOthersOnServer : public DataOfOthersInAFile {
 protected:
  Kind kind() const override { return Kind::server; }
};

// A key that nobody else needs goes with its table, where the new data has other values of its name.
TEST_F(DataOfOthersOnServer, LosesAKeyThatIsNone) {
  // Notices are silenced because ask() returns them with the answer, and DROP of a missing table
  // gives one. CASCADE also removes the view or the reference that the pass before has tied to the
  // table.
  const std::string table =
      "SET client_min_messages = error; DROP TABLE IF EXISTS trees CASCADE; "
      "CREATE TABLE trees (id serial PRIMARY KEY, geom geometry(Point, 25833), n int); "
      "INSERT INTO trees (n) VALUES (7); ";
  // Values that an integer key cannot hold: texts, fractions, a number that comes twice and an
  // empty one. The empty one ends as NULL, which string_agg skips, so three rows give 1,2.
  const std::pair<const char*, const char*> ids[] = {
      {"a b c", "a,b,c"}, {"1.5 2.5 3", "1.5,2.5,3"}, {"1 1 2", "1,1,2"}, {"1 '' 2", "1,2"}};
  const Call overwrite = {L"CopyFeatures_sample", L"named.gpkg/named", path(L"trees")};
  for (const auto& [values, found] : ids) {
    SCOPED_TRACE(values);
    EXPECT_EQ(run(std::string("rm -f named.*; echo id,WKT > named.csv; for i in ") + values +
                  "; do echo \"$i,POINT (1 1)\" >> named.csv; done; from named.gpkg named.csv"),
              "");
    // Each tie alone has to stop the overwrite: a view on the key, a reference to it, a comment on
    // the table, a trigger. After the failure the old row must still be there with its id 1 and n
    // 7.
    for (const char* const tie :
         {"CREATE VIEW tall AS SELECT id FROM trees", "CREATE TABLE birds (tree int REFERENCES trees)",
          "COMMENT ON TABLE trees IS 'ours'",
          "CREATE FUNCTION f() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN new; END'; "
          "CREATE TRIGGER f BEFORE INSERT ON trees FOR EACH ROW EXECUTE FUNCTION f()"}) {
      ASSERT_EQ(ask(table + "DROP TABLE IF EXISTS birds; DROP FUNCTION IF EXISTS f; " + tie), "");
      EXPECT_TRUE(FAILED(runTool(overwrite))) << tie;
      EXPECT_EQ(ask("SELECT id, n FROM trees"), "1|7") << tie;
    }
    // The same table without a tie can be replaced, and its id then takes the new values.
    ASSERT_EQ(ask(table), "");
    EXPECT_EQ(runTool(overwrite), S_OK) << told();
    EXPECT_EQ(ask("SELECT string_agg(id::text, ',' ORDER BY id) FROM trees"), found);
  }
}

TEST_F(DataOfOthersOnServer, TellsWhichNumbersItRounds) {
  // With two decimals 1.234 becomes 1.23 and 0.07 stays as it is, so one value is rounded and the
  // sum is 1.30.
  ASSERT_EQ(
      run("printf 'price,WKT\\n1.234,POINT (1 1)\\n0.07,POINT (2 2)\\n' > prices.csv; from prices.gpkg prices.csv"),
      "");
  ask("CREATE TABLE prices (gid serial PRIMARY KEY, geom geometry(Point, 25833), price numeric(8,2))");
  // Append comes first and fills the empty table. The copy then overwrites it, and the same
  // warning shows that the column is still numeric(8,2); rows added instead of replaced would
  // double the sum.
  for (const wchar_t* const tool : {L"Append_sample", L"CopyFeatures_sample"}) {
    ASSERT_EQ(runTool({tool, L"prices.gpkg/prices", path(L"prices")}), S_OK) << told();
    EXPECT_NE(told().find("1 value of 'price' was rounded"), std::string::npos) << told();
    EXPECT_EQ(ask("SELECT sum(price) FROM prices"), "1.30");
  }
  // A script's cursors tell it at their end.
  testing::internal::CaptureStdout();
  for (const wchar_t* const cursor : {L"UpdateCursor", L"InsertCursor"}) {
    const bool isNew = cursor[0] == L'I';
    // Declared inside the loop, so that each cursor ends with its pass and prints its warning
    // before the next one starts.
    Variant rows, row, result;
    ASSERT_EQ(gp.call(cursor, {path(L"prices").c_str()}, rows), S_OK);
    ASSERT_EQ(LateBound(rows).call(isNew ? L"NewRow" : L"Next", {}, row), S_OK);
    ASSERT_EQ(LateBound(row).call(L"SetValue", {L"price", 9.999}, result), S_OK);
    ASSERT_EQ(LateBound(rows).call(isNew ? L"InsertRow" : L"UpdateRow", {row}, result), S_OK);
  }
  const std::string once =
      "WARNING: " + onServer->name() + ".public.prices: 1 value of 'price' was rounded.\n";
  // The text is compared whole: one line from each cursor and nothing else.
  EXPECT_EQ(testing::internal::GetCapturedStdout(), once + once);
}

TEST_F(DataOfOthersOnServer, IsOverwrittenWithPlainShapesInColumnsForCurves) {
  // Leaves out lot 19, the only one with an arc, so that nothing but straight shapes arrives.
  EXPECT_EQ(run("from straight.gpkg lots.csv -where 'n < 19' -nlt MULTIPOLYGON"), "");
  for (const std::string type : {"CurvePolygon", "MultiSurface"}) {
    // In the first pass the table is not there yet, and the server's notice about it is the
    // answer. In the second pass it exists and DROP is silent.
    ASSERT_EQ(
        ask("DROP TABLE IF EXISTS areas; CREATE TABLE areas (gid serial PRIMARY KEY, the_geom geometry(" +
            type + ", 25833), n int)"),
        type == "CurvePolygon" ? "NOTICE:  table \"areas\" does not exist, skipping" : "");
    ASSERT_EQ(runTool({L"CopyFeatures_sample", L"straight.gpkg/lots", path(L"areas")}), S_OK) << told();
    ASSERT_EQ(runTool({L"Clip_sample", path(L"areas"), L"box.gpkg/box", path(L"clipped")}), S_OK) << told();
    // The box cuts 5 lots from the overwritten table. The single type that is found shows that the
    // straight shapes were stored as what the column is declared for; the names are spelled as
    // ST_GeometryType returns them after ST_.
    EXPECT_EQ(ask("SELECT count(*) FROM clipped; SELECT DISTINCT ST_GeometryType(the_geom) FROM areas"),
              "5\nST_" + type);
  }
}

TEST_F(DataOfOthersOnServer, TellsWhatTimesLose) {
  EXPECT_EQ(
      run("from times.gpkg trees.csv -nln times -sql \"SELECT n, CAST('2024/01/02 23:59:59' AS timestamp) AS d FROM "
          "trees WHERE n < 3\""),
      "");
  // In each of a and b the first row has microseconds, .123456, that milliseconds cannot hold,
  // while the second row fits. The third has infinity and NULL, which must neither count as
  // rounded nor cost the row.
  ASSERT_EQ(
      ask("CREATE TABLE days (id serial PRIMARY KEY, geom geometry(Point, 25833), n int, d date); "
          "CREATE TABLE moments (id serial PRIMARY KEY, geom geometry(Point, 25833), a timestamp NOT NULL, b timestamptz); "
          "INSERT INTO moments (a, b) VALUES ('2024-01-02 10:00:00.123456', '2024-01-02 10:00:00.123456+02'), "
          "('2024-01-02 10:00:00.123', '2024-01-02 10:00:00.120+02'), ('infinity', NULL)"),
      "");
  EXPECT_EQ(runTool({L"Append_sample", L"times.gpkg/times", path(L"days")}), S_OK) << told();
  EXPECT_NE(told().find("2 values of 'd' were written without the time of day"), std::string::npos) << told();
  EXPECT_EQ(runTool({L"CopyFeatures_sample", path(L"moments"), L"box.gpkg/moments"}), S_OK) << told();
  // All three rows arrive, the one with infinity too. run() does not go through the geoprocessor,
  // so told() below still speaks of the copy.
  EXPECT_EQ(run("ogrinfo -so box.gpkg moments | grep -o 'Count: .'"), "Count: 3") << told();
  for (const char* const field : {"a", "b"})
    EXPECT_NE(told().find(std::string("1 value of '") + field + "' was rounded to milliseconds"),
              std::string::npos)
        << told();
}

}  // namespace
}  // namespace qiro::test
