// Tables that other programs made: keys, columns and dates as we never write them.
#include <bit>

#include "platform/com/losses.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geometry/geometry.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Has a separate SQLite process make or change tables in the test's geodatabase, then checks how
// the library reads, changes, copies and deletes them. Typically a test hands statements to
// runElsewhere, which closes the workspace, runs them and opens it again; the test then takes the
// table by name and compares what the library says with what SQLite says of the same file. The
// shared members workspace and features are replaced at each reopening, so a table wanted from the
// new workspace is fetched again with table(). A few tests keep an older table on purpose or by
// need and go on using it.
class ForeignFiles : public Geodatabase {
 protected:
  // Another process runs the statements; the geodatabase is not open meanwhile.
  void runElsewhere(const std::string& sql) {
    close();
    EXPECT_EQ(askSqlite(file(), sql), "");
    open();
  }
  // Both pointers have to go: features is another interface of the same workspace and would keep
  // it alive alone.
  void close() {
    features.reset();
    workspace.reset();
  }
  void open() {
    // A failure ends open() but not the test that called it; workspace and features are then
    // empty, as close() left them.
    ASSERT_OK(factory->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, workspace.out()));
    features = query<IFeatureWorkspace>(workspace);
  }
  // Records a failure and returns an empty pointer, so a test that uses the result at once relies
  // on the table being there.
  ComPtr<ITable> table(const wchar_t* name) {
    ComPtr<ITable> found;
    EXPECT_OK(features->OpenTable(name, found.out()));
    return found;
  }
};

// Matches rows whose shape meets this one point. createPoints puts the row with NUM n at (n, n)
// and names it "p" and n, so around(7, 7) finds one row.
ComPtr<IQueryFilter> around(double x, double y) {
  auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  filter->putref_Geometry(query<IGeometry>(pointAt(x, y).object()).get());
  filter->put_SpatialRel(qiroSpatialRelIntersects);
  return query<IQueryFilter>(filter);
}

// The points are closed and opened again first, so that the search by place is the first thing
// this connection does with the table.
TEST_F(ForeignFiles, AreSearchedByPlaceBeforeAnythingIsWritten) {
  createPoints(L"points", 20);
  close();
  open();
  const auto points = table(L"points");
  EXPECT_EQ(count(points.get(), around(7, 7).get()), 1);
  // The new field changes the table's definition beneath an object that has already searched it;
  // the next search must fit the changed columns.
  ASSERT_OK(points->AddField(makeField(L"MORE", qiroFieldTypeInteger).get()));
  EXPECT_EQ(valuesOf(points.get(), L"NAME", around(8, 8).get()), "p8");
}

struct KeyCase {
  const char* table;  // what stands behind its name
  // Three rows whose n is x, y and z in this order; the conditions and expected texts of the test
  // count on it.
  const char* rows;
  // Whether get_HasOID must say yes, which here is so just for a single INTEGER PRIMARY KEY.
  bool hasIds;
  // Whether Store, DeleteRow and DeleteSearchedRows must succeed; otherwise they must be refused
  // and leave all three rows as they were.
  bool canChange;
};

// Changing and deleting must hit the one row, whatever tells it apart.
TEST_F(ForeignFiles, RowsAreToldApartByWhateverKeyTheyHave) {
  // The third table has a text column called rowid with 'k' in each row, so a change made by that
  // name would hit all three. In the fifth, 4294967297 is 2^32 + 1: cut to 32 bits it becomes 1,
  // the key of row x, and a change meant for y would land there. Keys below zero and zero itself
  // are ordinary keys. The last table has no row id at all, and there changes are refused although
  // it has a primary key.
  const KeyCase cases[] = {
      {"(a INTEGER, n TEXT, PRIMARY KEY (a, n))", "(1,'x'),(1,'y'),(1,'z')", false, true},
      {"(a TEXT PRIMARY KEY, n TEXT)", "('k','x'),('l','y'),('m','z')", false, true},
      {"(rowid TEXT, n TEXT)", "('k','x'),('k','y'),('k','z')", false, true},
      {"(a INTEGER PRIMARY KEY, n TEXT)", "(-5,'x'),(-1,'y'),(0,'z')", true, true},
      {"(a INTEGER PRIMARY KEY, n TEXT)", "(1,'x'),(4294967297,'y'),(4294967298,'z')", true, true},
      {"(a TEXT PRIMARY KEY, n TEXT) WITHOUT ROWID", "('k','x'),('l','y'),('m','z')", false, false},
  };
  for (const KeyCase& each : cases) {
    SCOPED_TRACE(each.table);
    // The table has the same name in each case, so the former one is dropped first and the library
    // meets a new definition behind a known name.
    runElsewhere(std::string("DROP TABLE IF EXISTS t; CREATE TABLE t ") + each.table +
                 "; INSERT INTO t VALUES " + each.rows);
    const auto t = table(L"t");
    VARIANT_BOOL hasIds = VARIANT_FALSE;
    EXPECT_OK(t->get_HasOID(&hasIds));
    EXPECT_EQ(hasIds != VARIANT_FALSE, each.hasIds);

    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(t->Search(where(L"n = 'y'").get(), VARIANT_FALSE, cursor.out()));
    ASSERT_OK(cursor->NextRow(row.out()));
    // The capital shows which row was hit: "x Y z" is right, while "Y y z" would mean that the
    // first row was taken instead.
    ASSERT_OK(setValue(row.get(), L"n", Variant(L"Y")));
    EXPECT_EQ(row->Store() == S_OK, each.canChange);
    cursor.reset();
    row.reset();
    EXPECT_EQ(valuesOf(t.get(), L"n"), each.canChange ? "x Y z" : "x y z");

    // Both spellings are asked for, because the row is still 'y' where the change before was
    // refused.
    ASSERT_OK(t->Update(where(L"n IN ('Y', 'y')").get(), VARIANT_FALSE, cursor.out()));
    ASSERT_OK(cursor->NextRow(row.out()));
    EXPECT_EQ(cursor->DeleteRow() == S_OK, each.canChange);
    cursor.reset();
    row.reset();
    // Deletes by condition and not through a cursor, the second way to lose a row. Where changes
    // are allowed, y went with DeleteRow and z goes here, which leaves x.
    EXPECT_EQ(t->DeleteSearchedRows(where(L"n = 'z'").get()) == S_OK, each.canChange);
    EXPECT_EQ(valuesOf(t.get(), L"n"), each.canChange ? "x" : "x y z");
  }
}

// The key of y is 2^32 + 1, whose lower 32 bits are the key of x. Asking for the number must fail
// with an overflow, while selecting, reading and deleting the row must still work with the whole
// key.
TEST_F(ForeignFiles, IdsThatDoNotFitAreSelectedAndNeverTakenForOthers) {
  runElsewhere(
      "CREATE TABLE t (a INTEGER PRIMARY KEY, n TEXT); INSERT INTO t VALUES (1,'x'),(4294967297,'y')");
  const auto t = table(L"t");
  ComPtr<ISelectionSet> selection;
  ASSERT_OK(t->Select(where(L"n = 'y'").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                      selection.out()));
  ComPtr<IEnumIDs> ids;
  std::int32_t id = 0;
  ASSERT_OK(selection->get_IDs(ids.out()));
  EXPECT_EQ(ids->Next(&id), DISP_E_OVERFLOW);  // there is no room for it
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // Searches within the selection, so the row is found by the key that the selection holds,
  // although get_IDs could not hand it out.
  ASSERT_OK(selection->Search(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"n").text(), L"y");
  EXPECT_EQ(row->get_OID(&id), DISP_E_OVERFLOW);
  // The row has just refused to tell its id, yet it must delete itself. With a cut key x would go
  // and y would be left.
  EXPECT_OK(row->Delete());
  EXPECT_EQ(valuesOf(t.get(), L"n"), "x");
}

TEST_F(ForeignFiles, DatesAreComparedByTimeHoweverTheyAreWritten) {
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, d DATE, m DATETIME); INSERT INTO t VALUES "
      "(1,'2020-01-01','2020-01-01T10:00:00Z'), (2,'2020-01-02','2020-01-02T00:00:00Z'), "
      "(3,'2020-01-03','2020-01-02T02:00:00.000+02:00'), (4,NULL,NULL)");
  const auto t = table(L"t");
  // In row 3, 02:00 at two hours east of UTC is midnight UTC, the same moment as in row 2, so both
  // answer to m = date '2020-01-02' though their texts differ. Row 4 has no dates and is missing
  // everywhere, also under <>, since a comparison with NULL is not true. BETWEEN includes both its
  // ends.
  const struct {
    const wchar_t* condition;
    const char* ids;
  } cases[] = {
      {L"d = date '2020-01-02'", "2"},
      {L"d < date '2020-01-02'", "1"},
      {L"d >= date '2020-01-02'", "2 3"},
      {L"d BETWEEN date '2020-01-01' AND date '2020-01-02'", "1 2"},
      {L"d IN (date '2020-01-01', date '2020-01-03')", "1 3"},
      {L"m = date '2020-01-02'", "2 3"},
      {L"m <> timestamp '2020-01-01 10:00:00'", "2 3"},
      {L"m IN (timestamp '2020-01-01 10:00:00')", "1"},
  };
  for (const auto& each : cases)
    EXPECT_EQ(valuesOf(t.get(), L"id", where(each.condition).get()), each.ids) << narrow(each.condition);

  ComPtr<IRow> row;
  ASSERT_OK(t->GetRow(3, row.out()));
  // Day 43831 is 2020-01-01, so this is midnight of the second. Had the zone been ignored, two
  // hours would be added, about 43832.083.
  EXPECT_EQ(static_cast<const VARIANT&>(valueOf(row.get(), L"m")).date, 43832);  // the zone counts
  // Three days on from 43832, so 2020-01-05. The column is declared DATE and must get the day
  // alone, without a time behind it.
  ASSERT_OK(setValue(row.get(), L"d", Variant::date(43835)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(askSqlite(file(), "SELECT d FROM t WHERE id = 3"), "2020-01-05");
}

// 9007199254740993 is 2^53 + 1, which a double cannot hold and rounds to 2^53. Rows 1, 2 and 4
// would then look equal. Compared as whole numbers, row 2 comes first, then 1 and 4 with the same
// value in the order of their ids, then 3: "2143".
TEST_F(ForeignFiles, NumbersBeyondThoseOfDoublesAreToldApart) {
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, big INTEGER); INSERT INTO t (big) VALUES (9007199254740993), "
      "(9007199254740992), (9007199254740994), (9007199254740993)");
  const auto t = table(L"t");
  ComPtr<ICursor> rows;
  const auto sort = create<ITableSort>(CLSID_TableSort);
  sort->putref_Table(t.get());
  sort->put_Fields(L"big");
  ASSERT_OK(sort->Sort(nullptr));
  ASSERT_OK(sort->get_Rows(rows.out()));
  ComPtr<IRow> row;
  std::string ids;
  while (rows->NextRow(row.out()) == S_OK) ids += narrow(valueOf(row.get(), L"id").text().view());
  EXPECT_EQ(ids, "2143");
}

TEST_F(ForeignFiles, CopiesKeepColumnsThatSayMoreThanAField) {
  // Each value is lost if it goes through a narrower type: the first big number turns into ...992
  // as a double, the second lies next to the lowest that 64 bits can hold. The day and the yes
  // must stay in columns of their declared types.
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, big INTEGER, day DATE, yes BOOLEAN); "
      "INSERT INTO t VALUES (1, 9007199254740993, '2020-01-02', 1), (2, -9223372036854775807, NULL, 0)");
  copyTable(*table(L"t"), L"copy", *workspace);
  EXPECT_EQ(askSqlite(file(), "SELECT group_concat(name || type, ' ') FROM pragma_table_info('copy')"),
            "idINTEGER bigINTEGER dayDATE yesBOOLEAN");
  EXPECT_EQ(askSqlite(file(), "SELECT * FROM copy"), askSqlite(file(), "SELECT * FROM t"));
}

TEST_F(ForeignFiles, NewRowsAndCopiesHaveTheDefaultsOfTheirColumns) {
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER NOT NULL DEFAULT 5, b TEXT NOT NULL DEFAULT 'x''y', "
      "c REAL DEFAULT 1.5, d TEXT DEFAULT CURRENT_DATE, e TEXT DEFAULT NULL)");
  // Copied while t is empty, so that each table holds exactly the one row inserted below when its
  // values are compared.
  copyTable(*table(L"t"), L"copy", *workspace);
  for (const wchar_t* const name : {L"t", L"copy"}) {
    const auto rows = table(name);
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    // Nothing is put into the buffer. Written as NULL, its a and b would break NOT NULL, so the
    // row can be inserted only if the defaults take their place.
    ASSERT_OK(rows->CreateRowBuffer(row.out()));
    ASSERT_OK(rows->Insert(VARIANT_FALSE, cursor.out()));
    ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    ASSERT_OK(cursor->Flush());
    // The text default 'x''y' is x'y once SQL has read it. The column d is left out, as its value
    // depends on the day of the run.
    EXPECT_EQ(valuesOf(rows.get(), L"a") + valuesOf(rows.get(), L"b") + valuesOf(rows.get(), L"c"),
              "5x'y1.5");
  }
  // A row inserted past the library shows that the defaults stand in the definition of the copy
  // itself and are not just filled in by our own code.
  runElsewhere("INSERT INTO copy (id) VALUES (9)");  // other programs get them too
  EXPECT_EQ(askSqlite(file(), "SELECT a, b, c FROM copy WHERE id = 9"), "5|x'y|1.5");
}

// What the column of another program says of its shapes holds for ours: single ones, each with heights or without.
TEST_F(ForeignFiles, GetShapesOfTheFormThatTheyDeclare) {
  createPoints(L"points", 1);
  closeWorkspace();
  // In the entry for geometry columns, the 2 allows heights without demanding them and the 0 after
  // it forbids measures. This is why lines of both kinds may be stored below.
  askSqlite(
      file(),
      "CREATE TABLE roads (fid INTEGER PRIMARY KEY, geom LINESTRING, n INTEGER); "
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES ('roads', 'features', "
      "'roads', 4326); INSERT INTO gpkg_geometry_columns VALUES ('roads', 'geom', 'LINESTRING', 4326, 2, 0)");
  openWorkspace();
  ComPtr<IFeatureClass> roads;
  ASSERT_OK(features->OpenFeatureClass(L"roads", roads.out()));
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  for (const WKSPoint at : {WKSPoint{1, 2}, {3, 4}}) line.add(at);
  // The same line is stored twice, first flat as row 1, then with heights as row 2.
  for (const bool isHigh : {false, true}) {
    ComPtr<IFeature> feature;
    line.setAware(isHigh, false, false);
    if (isHigh) line.z = {5, 6};
    ASSERT_OK(roads->CreateFeature(feature.out()));
    ASSERT_OK(feature->putref_Shape(makeGeometry(line).get()));
    ASSERT_OK(feature->Store());
  }
  // Reads the type code inside the blob. The header takes 8 bytes and the envelope of four doubles
  // 32; byte 41 tells the byte order, and the code begins at byte 42. A single line has 2 there,
  // one with heights 1002, written with the low byte first as 02000000 and EA030000. A multi line
  // would show 05000000.
  const auto kinds = [&] {
    return askSqlite(file(), "SELECT group_concat(hex(substr(geom, 42, 4)), ' ') FROM roads");
  };
  EXPECT_EQ(kinds(), "02000000 EA030000");
  // What comes out as a polyline must go back in as the single line that the column declares, so
  // the codes may not change by reading and storing.
  for (const std::int32_t id : {1, 2}) {
    ComPtr<IFeature> feature;
    ComPtr<IGeometry> shape;
    ASSERT_OK(roads->GetFeature(id, feature.out()));
    ASSERT_OK(feature->get_ShapeCopy(shape.out()));
    ASSERT_OK(feature->putref_Shape(shape.get()));
    ASSERT_OK(feature->Store());
  }
  EXPECT_EQ(kinds(), "02000000 EA030000");
}

TEST_F(ForeignFiles, CurvesAreCopiedAndNotCalledDamaged) {
  // The empty table is made for its entry among the geometry columns, which is then handed over to
  // the table with the arc.
  createPoints(L"lines", 0);
  // A circular string over three points, in a blob without an envelope.
  const std::string arc =
      "47500001E6100000"
      "0108000000"
      "03000000"
      "00000000000000000000000000000000"
      "000000000000F03F000000000000F03F"
      "00000000000000400000000000000000";
  // The updates need no condition because lines is the one table with shapes. The order of the
  // statements lets arcs exist before the entry names it.
  runElsewhere(
      "UPDATE gpkg_geometry_columns SET geometry_type_name = 'CURVE'; "
      "CREATE TABLE arcs (id INTEGER PRIMARY KEY, Shape BLOB); "
      "INSERT INTO arcs VALUES (1, x'" +
      arc +
      "'); "
      "UPDATE gpkg_geometry_columns SET table_name = 'arcs'");
  const auto arcs = table(L"arcs");
  ComPtr<IRow> row;
  Variant shape;
  ASSERT_OK(arcs->GetRow(1, row.out()));
  // The shape cannot be turned into a geometry, so asking for it must fail, and the message must
  // say that copying is still possible.
  EXPECT_LT(row->get_Value(1, shape.out()), 0);
  EXPECT_NE(pendingError().find("can only be copied"), std::string::npos);
  copyTable(*arcs, L"copy", *workspace);
  // hex() answers in capitals, which is why the digits of arc are written so; the copy must have
  // the blob byte for byte.
  EXPECT_EQ(askSqlite(file(), "SELECT hex(Shape) FROM copy"), arc);
}

// The little-endian bytes of an arc over three places, as SQL has them.
std::string arcOver(std::initializer_list<double> numbers) {
  std::string hex = "x'47500001E6100000010800000003000000";
  for (const double number : numbers) {
    // Sixteen digits and the closing zero. Swapping the bytes lets the lowest be printed first:
    // 1.0 is 3ff0000000000000 and comes out as 000000000000f03f.
    char digits[17];
    std::snprintf(digits, sizeof digits, "%016llx",
                  static_cast<unsigned long long>(__builtin_bswap64(std::bit_cast<std::uint64_t>(number))));
    hex += digits;
  }
  return hex + "'";
}

// Where a curve lies is known by its box alone: beside an area, in it, or perhaps in both.
TEST_F(ForeignFiles, CurvesAreFoundWhereTheirBoxSaysSo) {
  createPoints(L"points", 0);
  runElsewhere(
      "UPDATE gpkg_geometry_columns SET table_name = 'arcs', geometry_type_name = 'GEOMETRY'; "
      "CREATE TABLE arcs (id INTEGER PRIMARY KEY, Shape BLOB)");
  // The box must hold the whole arc, not just its three places. (166, 5), (169, 4) and (166, -5)
  // lie on a circle of radius 5 around (166, 0); the places reach x = 169, the arc 171, across the
  // edge of the area at 170, so nobody knows. Through (163, 4) the arc runs on the other side,
  // down to x = 161, and stays outside. For the whole circle, the first and last place agree and
  // the middle one lies opposite: its centre is (165, 6), its radius 6.
  const struct {
    std::string arc;
    qiroSpatialRelEnum relation;
    // The query must fail rather than guess when the box cannot decide.
    int found;  // -1: nobody knows
  } cases[] = {
      {arcOver({10, 0, 11, 1, 12, 0}), qiroSpatialRelIntersects, 0},  // between the two halves of the area
      {arcOver({172, 0, 173, 1, 174, 0}), qiroSpatialRelIntersects, 1},
      {arcOver({172, 0, 173, 0, 174, 0}), qiroSpatialRelIntersects, 1},  // straight, with a box of no height
      {arcOver({-172, 0, -173, 0, -174, 0}), qiroSpatialRelIntersects, 1},
      {arcOver({168, 0, 170, 1, 172, 0}), qiroSpatialRelIntersects, -1},
      // Only what runs between its places is in the area: up to (171, 0), and a whole circle as far.
      {arcOver({166, 5, 169, 4, 166, -5}), qiroSpatialRelIntersects, -1},
      {arcOver({166, -5, 169, 4, 166, 5}), qiroSpatialRelIntersects, -1},
      {arcOver({166, -5, 163, 4, 166, 5}), qiroSpatialRelIntersects, 0},
      {arcOver({165, 0, 165, 12, 165, 0}), qiroSpatialRelIntersects, -1},
      {arcOver({10, 0, 11, 1, 12, 0}), qiroSpatialRelTouches, 0},
      {arcOver({172, 0, 173, 1, 174, 0}), qiroSpatialRelTouches, -1},
  };
  // One area in two parts on both sides of the 180th meridian. The box around them spans all
  // longitudes, so an arc at x = 10 to 12 lies in that box but in neither part.
  Shape halves = Shape::envelope({170, -20, 180, 20});
  halves.beginPart();
  for (const WKSPoint at : Shape::envelope({-180, -20, -170, 20}).xy) halves.add(at);
  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  area->putref_Geometry(makeGeometry(halves, spatialReferenceOf(4326).get()).get());
  for (const auto& each : cases) {
    runElsewhere("DELETE FROM arcs; INSERT INTO arcs VALUES (1, " + each.arc + ")");
    area->put_SpatialRel(each.relation);
    std::int32_t found = -1;
    const HRESULT asked = table(L"arcs")->RowCount(query<IQueryFilter>(area).get(), &found);
    // A failure counts as -1 whatever found holds by then.
    EXPECT_EQ(FAILED(asked) ? -1 : found, each.found) << each.arc << pendingError();
  }
}

TEST_F(ForeignFiles, GeodatabasesThatOthersCopiedTakeNewTables) {
  const auto points = createPoints(L"points", 3);
  ASSERT_OK(query<IClassSchemaEdit>(points)->AlterFieldAliasName(L"NUM", L"The number"));
  // Copies of other programs keep rows and columns, but neither keys nor what tables are registered as.
  std::string copying;
  // CREATE TABLE AS SELECT keeps names and values but drops keys and constraints. Each table goes
  // through c to get its old name back, with a first column fid that is 1 in each row and
  // therefore cannot serve as a key.
  for (const char* own : {"qiro_datasets", "qiro_fields", "qiro_references"}) {
    const std::string name = own;
    copying += "CREATE TABLE c AS SELECT * FROM " + name + "; DROP TABLE " + name + "; CREATE TABLE " + name +
               " AS SELECT 1 AS fid, * FROM c; DROP TABLE c; ";
  }
  runElsewhere(copying +
               "DROP TABLE qiro_domains; DELETE FROM gpkg_extensions WHERE table_name LIKE 'qiro%'");
  // Making a table writes to the very lists that have just lost their keys, so this must cope with
  // them; afterwards the alias given before must still be found.
  createPoints(L"more", 3);
  ComPtr<IFields> fields;
  ComPtr<IField> number;
  BString alias;
  ASSERT_OK(table(L"points")->get_Fields(fields.out()));
  // The fields are OBJECTID, Shape, NUM and NAME, so 2 is NUM.
  ASSERT_OK(fields->get_Field(2, number.out()));
  ASSERT_OK(number->get_AliasName(alias.out()));
  EXPECT_EQ(narrow(alias.view()), "The number");
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM gpkg_contents WHERE data_type = 'qiro'"), "10");
}

TEST_F(ForeignFiles, RenamedTablesKeepTheirCountOfRows) {
  // The triggers name the table a second time, as the text 't' in their conditions. SQLite's own
  // renaming leaves such texts alone, and the count would then stand still.
  runElsewhere(R"(
    CREATE TABLE t (id INTEGER PRIMARY KEY, n TEXT);
    CREATE TABLE gpkg_ogr_contents (table_name TEXT NOT NULL PRIMARY KEY, feature_count INTEGER DEFAULT NULL);
    INSERT INTO gpkg_ogr_contents VALUES ('t', 0);
    CREATE TRIGGER "trigger_insert_feature_count_t" AFTER INSERT ON "t" BEGIN UPDATE gpkg_ogr_contents SET feature_count = feature_count + 1 WHERE lower(table_name) = lower('t'); END;
    CREATE TRIGGER "trigger_delete_feature_count_t" AFTER DELETE ON "t" BEGIN UPDATE gpkg_ogr_contents SET feature_count = feature_count - 1 WHERE lower(table_name) = lower('t'); END;)");
  const auto t = table(L"t");
  // The beginnings are refused in capitals too, and so is the empty name. This comes first, while
  // the table is still called t.
  for (const wchar_t* forbidden : {L"gpkg_t", L"rtree_t", L"QIRO_t", L"sqlite_t", L""})
    EXPECT_LT(query<IDataset>(t)->Rename(forbidden), 0) << narrow(forbidden);
  // The quote in the name must be doubled wherever the name is written into SQL, the texts inside
  // the triggers included.
  ASSERT_OK(query<IDataset>(t)->Rename(L"it's"));
  for (int i = 0; i < 3; ++i) {
    ComPtr<IRow> row;
    ASSERT_OK(t->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
  // Three rows were added and one goes, so the count runs from 0 to 3 and back to 2.
  ASSERT_OK(t->DeleteSearchedRows(where(L"id = 3").get()));
  EXPECT_EQ(askSqlite(file(), "SELECT * FROM gpkg_ogr_contents"), "it's|2");
}

TEST_F(ForeignFiles, TakeRowsOneByOneAndKeepTheirJournal) {
  createPoints(L"points", 100);
  close();
  // The mode is answered with a word, so runElsewhere, which wants silence, will not do.
  ASSERT_EQ(askSqlite(file(), "PRAGMA journal_mode = DELETE"), "delete");
  open();
  {
    // The block ends the cursor and the row before close(), so the last question about the journal
    // is asked when both are gone.
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(table(L"points")->Search(nullptr, VARIANT_FALSE, cursor.out()));
    for (int stored = 1; cursor->NextRow(row.out()) == S_OK; ++stored) {
      ASSERT_OK(setValue(row.get(), L"NAME", Variant(L"stored")));
      ASSERT_OK(row->Store());
      // Asks another process after 33, 66 and 99 rows, while the cursor is still open. Each stored
      // row must already be visible there, not held back until the reading ends.
      if (stored % 33 != 0) continue;
      EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM points WHERE NAME = 'stored'"),
                std::to_string(stored));
    }
    EXPECT_EQ(askSqlite(file(), "PRAGMA journal_mode"), "delete");
  }
  close();
  EXPECT_EQ(askSqlite(file(), "PRAGMA journal_mode"), "delete");
}

TEST_F(ForeignFiles, LeaveTheNamesOfTablesThatWereDroppedRenamedOrReplaced) {
  // Grows by one each round, so that a count of the old table cannot pass for the new one: 2, 3
  // and 4 rows in the loop, 5 at the end.
  int rows = 2;
  for (const char* const change :
       {"DROP TABLE points", "ALTER TABLE points RENAME TO old",
        "CREATE TABLE p AS SELECT * FROM points; DROP TABLE points; ALTER TABLE p RENAME TO points"}) {
    EXPECT_EQ(count(createPoints(L"points", rows).get()), rows);
    runElsewhere(change);
    ++rows;
  }
  // The last change left a plain table under the old name, so here it has to be deleted before the
  // name is free.
  ASSERT_OK(query<IDataset>(table(L"points"))->Delete());
  EXPECT_EQ(count(createPoints(L"points", rows).get()), rows);
}

// Who changes rows by plain SQL takes its triggers away before, or puts the whole table there anew, and goes on so.
TEST_F(ForeignFiles, HaveNoSpatialIndexWhereNoTriggersKeepIt) {
  // Each change puts a second shape at (1, 1) that the spatial index does not learn of: by an
  // insert, by an update, or by a new table under the old name. A search that trusted the index
  // would find one row and not two.
  for (
      const char* const change :
      {"DROP TRIGGER rtree_points_Shape_insert; INSERT INTO points (Shape) SELECT Shape FROM points WHERE NUM = 1",
       "DROP TRIGGER rtree_points_Shape_update1; DROP TRIGGER rtree_points_Shape_update2; DROP TRIGGER "
       "rtree_points_Shape_update3; DROP TRIGGER rtree_points_Shape_update4; UPDATE points SET Shape = (SELECT Shape "
       "FROM points WHERE NUM = 1) WHERE NUM = 2",
       "CREATE TABLE p (OBJECTID INTEGER PRIMARY KEY, Shape, NUM, NAME); INSERT INTO p SELECT * FROM points UNION ALL "
       "SELECT NULL, Shape, NULL, NULL FROM points WHERE NUM = 1; DROP TABLE points; ALTER TABLE p RENAME TO points",
       "ALTER TABLE points RENAME TO old; CREATE TABLE points (OBJECTID INTEGER PRIMARY KEY, Shape, NUM, NAME); INSERT "
       "INTO points SELECT * FROM old UNION ALL SELECT NULL, Shape, NULL, NULL FROM old WHERE NUM = 1"}) {
    createPoints(L"points", 3);
    runElsewhere(change);
    const auto points = table(L"points");
    EXPECT_EQ(count(points.get(), around(1, 1).get()), 2) << change;
    ComPtr<IRow> row;
    ASSERT_OK(points->CreateRow(row.out()));
    ASSERT_OK(row->Store());
    // Moves all rows to (1, 1), the one just stored without a shape included, again without the
    // index hearing of it.
    runElsewhere("UPDATE points SET Shape = (SELECT Shape FROM points WHERE NUM = 1)");
    // The table was opened before the workspace was closed and opened again, and must see the
    // change nevertheless.
    EXPECT_EQ(count(points.get(), around(1, 1).get()), count(points.get())) << change;
    ASSERT_OK(query<IDataset>(points)->Delete());
  }
}

// Stores a row without values. The tests use it as a plain write through the library and then look
// at what became of the index or the count.
void storeRow(ITable* table) {
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  EXPECT_OK(row->Store()) << pendingError();
}

// Takes away the triggers for updates but leaves those for inserts and deletes, so the index is
// kept in part and can go stale.
constexpr const char* kFreeShapes =
    "DROP TRIGGER rtree_points_Shape_update1; DROP TRIGGER rtree_points_Shape_update2; DROP TRIGGER "
    "rtree_points_Shape_update3; DROP TRIGGER rtree_points_Shape_update4; ";

// A reader of more than 32 MB stands in the file.
TEST_F(ForeignFiles, LoseAnOldSpatialIndexWhileTheyAreRead) {
  createPoints(L"points", 40);
  // Each name becomes a million digits, so the 40 rows hold about 40 MB.
  runElsewhere(std::string(kFreeShapes) + "UPDATE points SET NAME = hex(zeroblob(500000))");
  const auto points = table(L"points");
  ComPtr<ICursor> rows;
  ASSERT_OK(points->Search(nullptr, VARIANT_FALSE, rows.out()));
  ComPtr<IRow> row;
  ASSERT_EQ(rows->NextRow(row.out()), S_OK);
  EXPECT_OK(setValue(row.get(), L"NUM", Variant(std::int32_t{7})));
  // This write must get rid of the stale index although the cursor still stands on the first row;
  // the loop below then reads the other 39 to show that the reader was not disturbed.
  EXPECT_OK(row->Store()) << pendingError();
  for (int i = 1; i < 40; ++i) ASSERT_EQ(rows->NextRow(row.out()), S_OK) << i;
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree%'"), "0");
}

// Its triggers have their old names then, and write to the new one, in whatever words.
TEST_F(ForeignFiles, KeepTheirSpatialIndexWhenTheyAreRenamedByHand) {
  createPoints(L"points", 3);
  runElsewhere(
      "ALTER TABLE points RENAME TO towns; ALTER TABLE rtree_points_Shape RENAME TO rtree_towns_Shape; "
      "UPDATE gpkg_contents SET table_name = 'towns', identifier = 'towns' WHERE table_name = 'points'; "
      "UPDATE gpkg_geometry_columns SET table_name = 'towns'; UPDATE gpkg_extensions SET table_name = 'towns' WHERE "
      "table_name = 'points'; DROP TRIGGER rtree_points_Shape_insert; CREATE TRIGGER rtree_points_Shape_insert AFTER "
      "INSERT ON towns BEGIN INSERT OR REPLACE INTO rtree_towns_Shape(id, minx, maxx, miny, maxy) VALUES "
      "(NEW.OBJECTID, 0, 1, 0, 1); END");
  const std::string count = "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree%'";
  // Counts the index, the tables behind it and its triggers. Only a change in the number matters,
  // so no fixed value is expected.
  const std::string before = askSqlite(file(), count);
  storeRow(table(L"towns").get());
  EXPECT_EQ(askSqlite(file(), count), before);
  // The old trigger names still fit, since renaming a table leaves the names of its triggers
  // alone. Without those for updates the index is no longer kept, and the next write must remove
  // it.
  runElsewhere(kFreeShapes);
  storeRow(table(L"towns").get());
  EXPECT_EQ(askSqlite(file(), count), "0");
}

TEST_F(ForeignFiles, TakeRowsInTransactionsThatBeginBySql) {
  const auto points = createPoints(L"points", 3);
  storeRow(points.get());
  // SQLite has no BEGIN within a transaction, so storing a row must notice the one opened here
  // instead of starting its own. The rows add up to 3 + 1 + 1.
  ASSERT_OK(workspace->ExecuteSQL(L"BEGIN"));
  storeRow(points.get());
  EXPECT_EQ(count(points.get()), 5);
}

// Tables without rows of their own are in no list, and open all the same.
TEST_F(ForeignFiles, OpenWhatIsNotListed) {
  runElsewhere("CREATE VIRTUAL TABLE boxes USING rtree(id, low, high); INSERT INTO boxes VALUES (1, 2, 3)");
  ComPtr<IEnumDatasetName> names;
  // Listing must succeed with the virtual table in the file; the table is then opened by its name
  // alone.
  ASSERT_OK(workspace->get_DatasetNames(qiroDTAny, names.out()));
  std::int32_t rows = 0;
  ASSERT_OK(table(L"boxes")->RowCount(nullptr, &rows));
  EXPECT_EQ(rows, 1);
}

// A view that SQLite would run whenever it is asked for the version of the tables.
TEST_F(ForeignFiles, TakeNoPlaceOfWhatSqliteSaysItself) {
  createPoints(L"points", 3);
  runElsewhere("CREATE VIEW pragma_schema_version AS SELECT NULL AS schema_version");
  // A failed opening inside runElsewhere does not end the test, so it is stopped here before the
  // empty pointer is used.
  ASSERT_TRUE(workspace);
  EXPECT_EQ(count(table(L"points").get()), 3);
}

TEST_F(ForeignFiles, DefaultsAreTextsInQuotesOrNoneAndWorkedOutOtherwise) {
  // SQLite takes "open" and the bare word wooden as texts, and '2.5' becomes a number in a REAL
  // column. The default in parentheses must stay an expression in the copy: quoted as a text, it
  // would give its own source instead of {A}.
  runElsewhere(
      "CREATE TABLE doors (id INTEGER PRIMARY KEY, state TEXT DEFAULT \"open\", kind TEXT DEFAULT wooden, "
      "height REAL DEFAULT '2.5', code TEXT DEFAULT ('{' || upper('a') || '}')); "
      "INSERT INTO gpkg_contents (table_name, data_type) "
      "VALUES ('doors', 'attributes')");
  const auto copy = copyTable(*table(L"doors"), L"copy", *workspace);
  ComPtr<IRow> row;
  ASSERT_OK(copy->CreateRow(row.out()));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT state, kind, height, code FROM copy"), "open|wooden|2.5|{A}");
}

TEST_F(ForeignFiles, DocumentsGoWithTheTableThatTheyAreAbout) {
  createPoints(L"points", 1), createPoints(L"others", 1);
  runElsewhere(
      "CREATE TABLE gpkg_metadata (id INTEGER PRIMARY KEY, md_scope TEXT DEFAULT 'dataset', "
      "md_standard_uri TEXT, mime_type TEXT DEFAULT 'text/xml', metadata TEXT); "
      "CREATE TABLE gpkg_metadata_reference (reference_scope TEXT, table_name TEXT, column_name TEXT, "
      "row_id_value INTEGER, timestamp DATETIME DEFAULT CURRENT_TIMESTAMP, md_file_id INTEGER, "
      "md_parent_id INTEGER); INSERT INTO gpkg_metadata (id, metadata) "
      "VALUES (1, 'own'), (2, 'shared'), (3, 'of all'); "
      "INSERT INTO gpkg_metadata_reference (reference_scope, table_name, md_file_id) "
      "VALUES ('table', 'points', 1), ('table', 'Points', 2), ('table', 'others', 2), ('geopackage', NULL, "
      "3)");
  // The document 'own' has no other reference and goes. 'shared' is also referred to by others and
  // stays, though one of its references spells the table Points; the third belongs to the whole
  // file.
  ASSERT_OK(query<IDataset>(table(L"points"))->Delete());
  EXPECT_EQ(ask("SELECT group_concat(metadata) FROM gpkg_metadata"), "shared,of all");
}

// Until it is decided, the old table may come back with all that it has.
TEST_F(ForeignFiles, KeepNamesAndTellWhatIsGoneWhenANewTableCounts) {
  // Static, so that the function given to tellThrough can reach it without capturing anything. It
  // outlives the test, hence the clear() for repeated runs.
  static std::vector<std::string> told;
  told.clear();
  runElsewhere(
      "CREATE TABLE trees (gid INTEGER PRIMARY KEY, n INTEGER UNIQUE); CREATE INDEX by_n ON trees (n); "
      "CREATE TRIGGER noted AFTER INSERT ON trees BEGIN SELECT 1; END");
  const auto write = [&](bool isKept) {
    // Lives until write() returns. If keep() was not called by then, the old table has to be back.
    NewData made(Place::at(path(L"trees").c_str(), L"", DataKind::table), DataKind::table, true);
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"N", qiroFieldTypeInteger)});
    ASSERT_OK(query<IDataset>(createTable(L"trees", fields))->Delete());  // a run may make it twice
    createTable(L"trees", fields);
    EXPECT_OK(answer([&] {
      if (isKept) made.keep();
    }));
  };
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(narrow(sentence)); });
  // Nothing may be told, for nothing is lost. The second call checks this too: it can name the
  // trigger, the index and the rule only if the first one brought them back.
  write(false);
  // The text is worked out only when the check fails, and then told has a first entry.
  EXPECT_TRUE(told.empty()) << told[0];
  write(true);
  // Takes the function away before the checks, so later losses do not land in told.
  Losses::tellThrough(nullptr);
  ASSERT_EQ(told.size(), 1U);
  EXPECT_EQ(
      told[0],
      "trees: gone with the old table: the trigger 'noted', the index 'by_n', the rule that each row has its own 'n'.");
  // The key keeps its old name gid although the new fields call it OBJECTID, while the other
  // column takes the new spelling N.
  EXPECT_EQ(ask("SELECT group_concat(name) FROM pragma_table_info('trees')"), "gid,N");
}

}  // namespace
}  // namespace qiro::test
