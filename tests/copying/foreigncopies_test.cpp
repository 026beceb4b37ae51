// Tables that other programs made, by every road into every kind of place: what they have is in the copy, or
// a message names it.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/domain.h"
#include "platform/os/files.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

// Makes tables with SQLite, GDAL, a server or by writing bytes, copies them into workspaces,
// shapefiles, dBASE files or existing tables, and checks that each value is either found in the
// copy or named in a message. runElsewhere() and copyFile() bring foreign data in, copy() and
// copyTable() move it, and expectTold() searches the messages. Results are often read by the
// foreign program again, with the workspace closed meanwhile, so that reading and writing cannot
// agree on the same mistake.
class ForeignCopies : public Copies {
 protected:
  // The statements must not select anything, as any output counts as a failure. Tables opened
  // before belong to the closed workspace, so tests open them again by name afterwards.
  void runElsewhere(const std::string& sql) {
    closeWorkspace();
    EXPECT_EQ(askSqlite(file(), sql), "");
    openWorkspace();
  }
  HRESULT copyFile(const wchar_t* name) { return copyFile(name, inCity(L"copy")); }
  // The name is taken within the test's folder. The result is handed back unchecked, so that the
  // caller can print the messages along with a failure.
  HRESULT copyFile(const wchar_t* name, const std::wstring& to) {
    return GPCopyDeleteFeatures(utilities.get(), pathValue(folder.file(name)).get(), pathValue(to).get(),
                                false, false, qiroCopyToTable, L"", -1, -1, -1, messages.get(),
                                environments.get(), cancel.get());
  }
  // Each clause is looked for by itself in all that was told, so neither their order nor further
  // messages matter.
  void expectTold(std::initializer_list<const char*> clauses) const {
    for (const char* const clause : clauses)
      EXPECT_NE(told().find(clause), std::string::npos) << clause << told();
  }
};

// SQLite keeps a text in a REAL column if it is no number, so 'many' stays as it is. 'a b' cannot
// become 'a_b', which is taken. The unique index covers rows with n < 0 alone; rows 1 and 3 share
// the value 'z' of made and would collide in an index copied without its condition.
constexpr const char* kForeignTable =
    "CREATE TABLE t (id INTEGER PRIMARY KEY, n REAL, code UUID, [a b] TEXT, a_b TEXT, "
    "twice INTEGER GENERATED ALWAYS AS (id * 2) VIRTUAL, made TEXT DEFAULT CURRENT_DATE); "
    "CREATE UNIQUE INDEX odd ON t (made) WHERE n < 0; "
    "INSERT INTO t (id, n, code, [a b], a_b, made) VALUES (1, 1.5, '0012x', 'x', 'y', 'z'), "
    "(2, 'many', '0013x', '', NULL, NULL), (3, 1.5, '0014x', 'x ', 'y', 'z')";

TEST_F(ForeignCopies, HaveWhatTheirSourceHasOrTellIt) {
  runElsewhere(kForeignTable);
  ASSERT_OK(copy(L"t", inCity(L"copy"), qiroCopyToTable)) << told();
  expectTold({"'a b' is 'a_b_1'", "the rule that computes the field 'twice'"});
  closeWorkspace();
  // Both sides are printed by SQLite and compared as text, so the odd values must arrive
  // unchanged, including 'many' and the codes that are no UUIDs.
  EXPECT_EQ(askSqlite(file(), "SELECT n, code, a_b_1, a_b, twice, made FROM copy"),
            askSqlite(file(), "SELECT n, code, [a b], a_b, twice, made FROM t"));
  // The copied index must have kept its condition.
  EXPECT_NE(askSqlite(file(), "SELECT sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = 'copy'")
                .find("WHERE"),
            std::string::npos);
  openWorkspace();
  // Once more: the fields are found under the names that they got.
  ASSERT_OK(copy(L"t", inCity(L"copy"), qiroCopyToTable)) << told();
  // Each of the two copies brings one matching row. The third row does not count, since its 'x '
  // ends with a blank that must have been kept; if blanks were cut, this would be 4.
  EXPECT_EQ(ask("SELECT count(*) FROM copy WHERE a_b_1 = 'x' AND a_b = 'y'"), "2");
}

TEST_F(ForeignCopies, GoIntoTablesThatWorkOutSomeFields) {
  // The column that is worked out stands in the middle, so leaving it out must not shift m, made
  // and code into wrong places. The bracket stays open for each table to add its own ending.
  const std::string fields =
      " (id INTEGER PRIMARY KEY, n INTEGER, twice INTEGER AS (n * 2), m INTEGER, made DATETIME";
  runElsewhere(
      "CREATE TABLE t" + fields + ", code TEXT); CREATE TABLE u" + fields +
      " NOT NULL DEFAULT CURRENT_TIMESTAMP, code TEXT NOT NULL DEFAULT (lower('NEW'))); "
      "INSERT INTO t (n, m, made, code) VALUES (1, 5, '2020-01-01T00:00:00Z', 'old'), (2, 6, NULL, NULL)");
  ASSERT_OK(copy(L"t", inCity(L"u"), qiroCopyToTable)) << told();
  // Row 2 has no date and no code, and gets both from expressions that the database evaluates:
  // lower('NEW') gives 'new'. Of the date the first two digits are compared, because the moment of
  // the copy is not known.
  EXPECT_EQ(ask("SELECT group_concat(twice || ' ' || m || ' ' || substr(made, 1, 2) || ' ' || code) FROM u"),
            "2 5 20 old,4 6 20 new");
}

// Files of other programs hold more than their columns allow. In the table of somebody else it would be unreadable.
TEST_F(ForeignCopies, AppendNothingBeyondTheLimitsOfAField) {
  const auto own = createTable(
      L"own", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"n", qiroFieldTypeInteger),
                          makeField(L"s", qiroFieldTypeSmallInteger), makeField(L"r", qiroFieldTypeInteger),
                          makeField(L"name", qiroFieldTypeString, 10)}));
  // SQLite does not enforce the declared sizes, so the values can exceed the columns that hold
  // them. 'ten létter' has 10 letters but 11 bytes in UTF-8 and must pass, as the width counts
  // letters here.
  runElsewhere(
      "CREATE TABLE large (id INTEGER PRIMARY KEY, n MEDIUMINT, s SMALLINT, r REAL, name TEXT(10)); "
      "INSERT INTO large VALUES (1, 7, 70000, 0.3, 'ten létter'), (2, 3000000000, 8, 4, 'b'); "
      "CREATE TABLE long (id INTEGER PRIMARY KEY, name TEXT(10)); "
      "INSERT INTO long VALUES (1, 'a'), (2, 'more than ten letters')");
  ASSERT_OK(copy(L"large", inCity(L"own"), qiroCopyToTable)) << told();
  // 3000000000 is beyond 2147483647 and 70000 beyond 32767. Such a number is left empty and told,
  // while the rest of its row is kept; 0.3 is merely rounded.
  expectTold({"1 value of 'n' was too large for the field", "1 value of 's' was too large for the field",
              "1 value of 'r' was rounded"});
  EXPECT_EQ(valuesOf(open(L"own").get(), L"n"), "7 -");
  EXPECT_EQ(valuesOf(open(L"own").get(), L"s"), "- 8");
  // A text that is too long fails the whole copy instead. Even the short 'a' in the row before it
  // must not stay, so the table keeps the two rows of the first copy.
  EXPECT_TRUE(FAILED(copy(L"long", inCity(L"own"), qiroCopyToTable)));
  EXPECT_NE(codes().find("1156"), std::string::npos);
  EXPECT_EQ(count(open(L"own").get()), 2);
}

// A double would write the number as 1.152921504606847e+18, which is another one.
TEST_F(ForeignCopies, HaveAllDigitsOfNumbersInFieldsOfTexts) {
  createTable(L"texts", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                    makeField(L"code", qiroFieldTypeString, 30),
                                    makeField(L"seen", qiroFieldTypeString, 30)}));
  runElsewhere(
      "CREATE TABLE numbers (id INTEGER PRIMARY KEY, code INTEGER, seen DATETIME); "
      "INSERT INTO numbers VALUES (1, 1152921504606846976, '2024-07-05T08:30:15.250Z'), "
      "(2, -1000000000000000000, '2024-07-05T08:30:15Z')");
  ASSERT_OK(copy(L"numbers", inCity(L"texts"), qiroCopyToTable)) << told();
  EXPECT_EQ(valuesOf(open(L"texts").get(), L"code"), "1152921504606846976 -1000000000000000000");
  // Row 1 has a quarter of a second that the text cannot keep. Row 2 has none and must not be
  // counted.
  expectTold({"1 value of 'seen' was rounded to seconds: in row 1"});
}

// The column of the long number grows with the second row, which is written once all the same.
TEST_F(ForeignCopies, InFilesKeepDigitsAndCountEachLossOnce) {
  // Row 1 is at midnight and loses nothing when a date is written without its time; row 2 does.
  // The long number needs 20 characters, far more than the 1 before it.
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, code INTEGER, lon FLOAT, seen DATETIME); "
      "INSERT INTO t VALUES (1, 1, 13.404953999, '2024-07-05T00:00:00Z'), "
      "(2, -4611686018427387904, 0.1, '2024-07-05T08:30:15Z')");
  ASSERT_OK(copy(L"t", folder.file(L"copy.dbf"), qiroCopyToTable)) << told();
  expectTold({"1 value of 'seen' was written without the time of day: in row 2"});
  // FLOAT names a 32-bit number, but the stored value has more digits than that holds. They are
  // all written, so nothing may be told about this field.
  EXPECT_EQ(told().find("'lon'"), std::string::npos) << told();
  std::string rows;
  // dBASE files keep numbers as text, so the digits can be looked for in the raw bytes. The
  // leading blank makes sure that a number begins there.
  ASSERT_TRUE(readFile(folder.file(L"copy.dbf"), rows));
  for (const char* const number : {" 13.404953999", "-4611686018427387904", " 0.1"})
    EXPECT_NE(rows.find(number), std::string::npos) << number;
}

TEST_F(ForeignCopies, TellThatPointsInNamesOfFieldsAreGone) {
  // Without the brackets SQLite would not take the point as part of the name.
  runElsewhere("CREATE TABLE t (id INTEGER PRIMARY KEY, [old.name] TEXT)");
  ASSERT_OK(copy(L"t", inCity(L"copy"), qiroCopyToTable)) << told();
  expectTold({"'old.name' is 'old_name'"});
}

TEST_F(ForeignCopies, InFilesTellTheValuesThatHaveNoPlaceThere) {
  runElsewhere(kForeignTable);
  ASSERT_OK(copy(L"t", folder.file(L"copy.dbf"), qiroCopyToTable)) << told();
  // The messages use the name that the field got in the output, 'a_b_1', and not the 'a b' of the
  // source.
  expectTold({"1 value of 'n' was", "in row 2", "of 'a_b_1' was"});
}

TEST_F(ForeignCopies, InFilesTellThatDocumentsStayBehind) {
  createTable(L"noted",
              makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"N", qiroFieldTypeInteger),
                          makeField(L"NOTES", qiroFieldTypeXML)}));
  // The table has no rows, so the message has to come from the field itself and not from a value
  // that was lost.
  ASSERT_OK(copy(L"noted", folder.file(L"noted.dbf"), qiroCopyToTable)) << told();
  expectTold({"the field 'NOTES'"});
}

TEST_F(ForeignCopies, TellTheRowsThatTheOutputsDatabasePassesOver) {
  // RAISE(IGNORE) skips the row without reporting an error, so a successful insert does not prove
  // that anything was written. The copy has to notice that itself and go on with row 3.
  runElsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, n INTEGER); "
      "CREATE TABLE u (id INTEGER PRIMARY KEY, n INTEGER); INSERT INTO t VALUES (1, 5), (2, -1), (3, 6); "
      "CREATE TRIGGER positive BEFORE INSERT ON u WHEN new.n < 0 BEGIN SELECT RAISE(IGNORE); END");
  ASSERT_OK(copy(L"t", inCity(L"u"), qiroCopyToTable)) << told();
  expectTold({"1 row was passed over by the database: in row 2"});
  EXPECT_EQ(valuesOf(open(L"u").get(), L"n"), "5 6");
}

// The single meaning of code 1 tells the domains apart in the test, as their names may change on
// the way.
ComPtr<IDomain> surface(const wchar_t* name, const wchar_t* meaning) {
  const auto domain = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  domain->AddCode(Variant(1), meaning);
  const auto made = query<IDomain>(domain);
  made->put_Name(name);
  made->put_FieldType(qiroFieldTypeInteger);
  return made;
}

// "surface" is taken in the target, and the number that it gets there is the name of another one.
TEST_F(ForeignCopies, KeepTheDomainOfEachField) {
  ComPtr<IWorkspaceName> name;
  ComPtr<IWorkspace> other;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, name.out()));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"other.gdb").c_str(), 0, other.out()));
  // The target's own "surface" means ice. The domain of A must give way and could become
  // "surface_1", but that is the name of the domain of B, which has another meaning.
  ASSERT_OK(query<IWorkspaceDomains>(other)->AddDomain(surface(L"surface", L"ice").get()));
  const auto first = makeField(L"A", qiroFieldTypeInteger), second = makeField(L"B", qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(first)->putref_Domain(surface(L"surface", L"gravel").get()));
  ASSERT_OK(query<IFieldEdit>(second)->putref_Domain(surface(L"surface_1", L"tar").get()));
  const auto copied = copyTable(*createTable(L"roads", makeFields({first, second})), L"roads", *other);
  ComPtr<IFields> fields;
  ASSERT_OK(copied->get_Fields(fields.out()));
  // The meaning is read through the field and not by the domain's name: A must lead to gravel and
  // B to tar, whatever the domains are now called.
  for (const auto& [field, meaning] : {std::pair(L"A", "gravel"), std::pair(L"B", "tar")}) {
    std::int32_t at = -1;
    ComPtr<IField> found;
    ComPtr<IDomain> domain;
    BString words;
    ASSERT_OK(copied->FindField(field, &at));
    ASSERT_OK(fields->get_Field(at, found.out()));
    ASSERT_OK(found->get_Domain(domain.out()));
    ASSERT_OK(query<ICodedValueDomain>(domain)->get_Name(0, words.out()));
    EXPECT_EQ(narrow(words.view()), meaning);
  }
}

// GDAL's programs make the source and read the copies.
TEST_F(ForeignCopies, LieWhereTheirSourceLies) {
  // Reads all output before pclose(), so that the program is not cut off while writing. The
  // character is kept as an int because EOF would otherwise look like a valid byte. An exit code
  // other than 0 fails the test.
  const auto run = [](const std::string& command) {
    std::string words;
    std::FILE* const pipe = popen(command.c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;) words += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return words;
  };
  const std::string source = narrow(folder.file(L"source.csv"));
  run("printf 'id,wkt\n1,\"POINT Z (3500000 5500000 5)\"\n' > '" + source + "'");
  // Each system has a mark that is easily lost: the first a datum shift, recognized below by its
  // 598, the second a height system, recognized by its name DHHN92.
  const std::pair<const char*, const char*> systems[] = {
      {"shifted", "+proj=tmerc +lon_0=9 +x_0=3500000 +ellps=bessel +towgs84=598,73,418,0.2,0,-2.4,6.7"},
      {"high", "EPSG:5555"}};
  closeWorkspace();
  // -update adds a layer to the existing workspace file, and -a_srs assigns the system without
  // moving the coordinates.
  for (const auto& [name, system] : systems)
    run("ogr2ogr -update -nln " + std::string(name) + " -a_srs '" + system +
        "' -oo GEOM_POSSIBLE_NAMES=wkt '" + file() + "' '" + source + "' 2>&1");
  openWorkspace();
  ASSERT_OK(copy(L"shifted", inCity(L"a"))) << told();
  ASSERT_OK(copy(L"shifted", folder.file(L"b.shp"))) << told();
  ASSERT_OK(copy(L"high", inCity(L"c"))) << told();
  ASSERT_OK(copy(L"high", folder.file(L"d.shp"))) << told();
  closeWorkspace();
  const auto isIn = [&](const std::string& data, const char* words) {
    const std::string told = run("ogrinfo -so " + data);
    EXPECT_NE(told.find(words), std::string::npos) << told;
  };
  // b and a are copies of "shifted", d and c of "high". Files and workspaces are both asked, as
  // each stores the system in its own way.
  for (const char* const data : {"b", "d"})
    isIn("'" + narrow(folder.file(L"")) + data + ".shp' " + data, *data == 'b' ? "598" : "DHHN92");
  isIn("'" + file() + "' a", "598");
  isIn("'" + file() + "' c", "DHHN92");
}

// The second of three lines has a vertex that is no number, the third lies elsewhere.
TEST_F(ForeignCopies, OfAnExtentHaveLinesWithAVertexThatIsNoNumber) {
  const std::string head = "X'47500001E61000000102000000", one = "000000000000F03F", no = "000000000000F87F",
                    far = "0000000000004940", three = "0000000000000840";
  // The entries in gpkg_contents and gpkg_geometry_columns are what makes a table of a GeoPackage
  // a feature class; the CREATE TABLE alone would not.
  runElsewhere(
      "CREATE TABLE lines (id INTEGER PRIMARY KEY, geom LINESTRING); "
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) "
      "VALUES ('lines', 'features', 'lines', 4326); "
      "INSERT INTO gpkg_geometry_columns VALUES ('lines', 'geom', 'LINESTRING', 4326, 0, 0); "
      "INSERT INTO lines (geom) VALUES (" +
      head + "02000000" + one + one + three + three + "'), (" + head + "03000000" + one + one + no + no +
      three + three + "'), (" + head + "02000000" + far + far + far + one + "')");
  set(L"extent", L"0 0 2 2");
  // Less-than and greater-than are false for a NaN, so a box built from such a vertex can wrongly
  // miss the extent. The second line has to be judged by its other vertices: two lines are kept,
  // and the distant one is left out.
  ASSERT_OK(copy(L"lines", inCity(L"copy"))) << told();
  EXPECT_EQ(ask("SELECT count(*) FROM copy"), "2") << told();
}

TEST_F(ForeignCopies, OfTextTablesKeepAllDigitsAndColumns) {
  // The stream is a temporary and closes at the end of the statement, so the file is complete
  // before it is copied. The first id is 2^53 + 1 and the key is beyond 64 signed bits; neither
  // may pass through a double.
  std::ofstream(folder.path() / "ids.csv") << "id,key\n9007199254740993,12345678901234567891\n-5,1,more\n";
  ASSERT_OK(copyFile(L"ids.csv")) << told();
  closeWorkspace();
  // The last line has a value more than the heading. It gets a column of its own, Field3, which
  // stays empty in the row before.
  EXPECT_EQ(askSqlite(file(), "SELECT id, key, Field3 FROM copy"),
            "9007199254740993|12345678901234567891|\n-5|1|more");
}

TEST_F(ForeignCopies, IntoAClassWithoutHeightsTellThemUnlessNobodyWantsAny) {
  // The last two numbers of a geometry column stand for Z and M: 0 forbids them and 1 demands
  // them. So "flat" takes no heights and "high" has them.
  const std::string classes =
      "CREATE TABLE flat (id INTEGER PRIMARY KEY, geom POINT); "
      "CREATE TABLE high (id INTEGER PRIMARY KEY, geom POINT); "
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) "
      "VALUES ('flat', 'features', 'flat', 4326), ('high', 'features', 'high', 4326); "
      "INSERT INTO gpkg_geometry_columns VALUES ('flat', 'geom', 'POINT', 4326, 0, 0), "
      "('high', 'geom', 'POINT', 4326, 1, 0); ";
  const std::string one = "000000000000F03F";
  runElsewhere(classes + "INSERT INTO high (geom) VALUES (X'47500001E610000001E9030000" + one + one + one +
               "')");
  ASSERT_OK(copy(L"high", inCity(L"flat"))) << told();
  expectTold({"1 value of 'Shape' was stored without Z values: in row 1"});
  // Cleared so that the message of the first copy is not found again. With heights switched off by
  // the setting, their loss is wanted and must not be told.
  messages->Clear();
  set(L"outputZFlag", L"Disabled");
  ASSERT_OK(copy(L"high", inCity(L"flat"))) << told();
  EXPECT_EQ(told(), "");
}

// Where heights are optional, shapes without stay without, here and in copies of the copy.
TEST_F(ForeignCopies, HaveHeightsWhereTheirSourceHasThem) {
  const std::string one = "000000000000F03F", head = "X'47500001E610000001";
  // The 2 in the geometry column makes Z optional, so rows with and without heights may stand side
  // by side.
  runElsewhere(
      "CREATE TABLE some (id INTEGER PRIMARY KEY, geom POINT); "
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) "
      "VALUES ('some', 'features', 'some', 4326); "
      "INSERT INTO gpkg_geometry_columns VALUES ('some', 'geom', 'POINT', 4326, 2, 0); "
      "INSERT INTO some (geom) VALUES (" +
      head + "01000000" + one + one + "'), (" + head + "E9030000" + one + one + one + "')");
  ASSERT_OK(copy(L"some", inCity(L"first"))) << told();
  ASSERT_OK(copy(L"first", inCity(L"second"))) << told();
  // Bytes 10 to 13 hold the type of the shape, after a header of 8 bytes and the mark of the byte
  // order. The types must still differ in the second copy, which was made from the first.
  for (const char* const name : {"first", "second"})
    EXPECT_EQ(ask(std::string("SELECT group_concat(hex(substr(geom, 10, 4)), ' ') FROM ") + name),
              "01000000 E9030000");
  // A shapefile has one type for all its shapes. As one row has a height, the other must get one
  // too, and the 0 that was made up is told.
  ASSERT_OK(copy(L"some", folder.file(L"some.shp"))) << told();
  expectTold({"1 value of 'Shape' was without Z values, and given 0: in row 1"});
}

// Of a line with two vertices the second one has none.
TEST_F(ForeignCopies, TellWhichHeightsAreMissingInBetween) {
  const std::string one = "000000000000F03F", none = "000000000000F87F";
  runElsewhere(
      "CREATE TABLE ways (id INTEGER PRIMARY KEY, geom LINESTRING); "
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) "
      "VALUES ('ways', 'features', 'ways', 4326); "
      "INSERT INTO gpkg_geometry_columns VALUES ('ways', 'geom', 'LINESTRING', 4326, 1, 0); "
      "INSERT INTO ways (geom) VALUES (X'47500001E610000001EA03000002000000" +
      one + one + one + "0000000000000040" + one + none + "')");
  ASSERT_OK(copy(L"ways", inCity(L"copy"))) << told();
  // The loss is counted by shapes and not by vertices, and the wording differs from that for
  // shapes without any height.
  expectTold({"1 value of 'Shape' was without some Z values, and given 0 there: in row 1"});
}

// Fields of 10 bytes, of the kinds N, D and M, which is a memo in another file.
TEST_F(ForeignCopies, OfDbaseTablesTellWhatNobodyCanRead) {
  using namespace std::string_literals;
  // The suffix s keeps the zero bytes; a plain literal would end at the first one when it becomes
  // a string.
  std::string table = "\x03\x63\x01\x01\x02\0\0\0\x81\0\x1D\0"s;
  table.resize(32, '\0');
  // Each literal has the name at 0, the kind at 2 and the width at 3, behind a zero byte. A dBASE
  // field takes 32 bytes of the header, with its kind at byte 11 and its width at byte 16.
  for (const char* const field : {"n\0N\x0A", "d\0D\x08", "m\0M\x0A"}) {
    const std::size_t start = table.size();
    table += field[0];
    table.resize(start + 32, '\0');
    table[start + 11] = field[2], table[start + 16] = field[3];
  }
  // A record is one byte for the deletion mark and then 10, 8 and 10 bytes without separators. The
  // second has "1,5" with a comma as its number and the month 99 in its date.
  table += "\r         12202405311         "s + "        1,520249999          " + '\x1A';
  // Binary mode matters because the width 10 is the same byte as a line feed, which a text mode
  // may change.
  std::ofstream(folder.path() / "old.dbf", std::ios::binary) << table;
  ASSERT_OK(copyFile(L"old.dbf")) << told();
  // Rows of the file are counted from 0 here, so row 1 is the second record. Unreadable values are
  // left empty and not guessed, as the query below confirms.
  expectTold({"'n' was unreadable as a number, and left empty: in row 1",
              "'d' was unreadable as a date, and left empty: in row 1", "'m' was of a kind that"});
  closeWorkspace();
  EXPECT_EQ(askSqlite(file(), "SELECT n, m FROM copy"), "12|\n|");
}

// The width of a text there counts bytes.
TEST_F(ForeignCopies, OfDbaseTablesHaveTextsOfTheSameWidth) {
  using namespace std::string_literals;
  std::string table = "\x03\x63\x01\x01\x01\0\0\0\x41\0\x15\0"s;
  table.resize(32, '\0');
  table += "t";
  table.resize(64, '\0');
  table[32 + 11] = 'C', table[32 + 16] = 20;
  // The literal is split because the "e" would otherwise be read as a further hexadecimal digit
  // after \x9F. The word has 6 letters but 7 bytes, and 13 blanks fill it up to 20.
  std::ofstream(folder.path() / "old.dbf", std::ios::binary) << table +
                                                                    "\r Stra\xC3\x9F"
                                                                    "e             \x1A";
  std::ofstream(folder.path() / "old.cpg") << "UTF-8";
  ASSERT_OK(copyFile(L"old.dbf", folder.file(L"new.dbf"))) << told();
  std::string bytes;
  ASSERT_TRUE(readFile(folder.file(L"new.dbf"), bytes));
  // The width has to stay 20. Counting letters and then reserving more bytes for each would widen
  // the field with every copy.
  EXPECT_EQ(bytes[32 + 16], 20);
  EXPECT_NE(bytes.find("Stra\xC3\x9F"
                       "e  "),
            std::string::npos);
}

class ForeignCopiesOnServer : public ForeignCopies {
 protected:
  // Runs the inherited helpers against the server and not against a file.
  Kind kind() const override { return Kind::server; }
};

TEST_F(ForeignCopiesOnServer, KeepCommentsAndTellRulesAndDigits) {
  closeWorkspace();
  // PostgreSQL itself gives the unnamed check the name t_n_check. 1.25 fits a double exactly,
  // while the 19 digits of the second price do not, so one rounding is expected.
  onServer->ask(
      "CREATE TABLE t (id integer PRIMARY KEY, price numeric, n integer CHECK (n > 0), since time, "
      "place gis.geometry(Point), way gis.geometry(LineString)); "
      "INSERT INTO t VALUES (1, 1.25, 1), (2, 12345678901234567.89, 1); "
      "COMMENT ON TABLE t IS 'All prices'; COMMENT ON COLUMN t.n IS 'a number'; "
      "CREATE FUNCTION f() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END'; "
      "CREATE TRIGGER noted BEFORE INSERT ON t FOR EACH ROW EXECUTE FUNCTION f(); CREATE POLICY own ON t USING (true)");
  openWorkspace();
  {
    // copyTable() is not handed any messages; what it tells arrives in them through this object,
    // which has to live during the call.
    const RunningMessages running(messages.get());
    copyTable(*open(L"t"), L"u", *workspace);
  }
  expectTold({"1 value of 'price' was rounded to the digits of a double: in row 2", "the trigger 'noted'",
              "the policy 'own'", "the rule 't_n_check'", "the type 'time' of the field 'since'",
              "the second field of shapes 'way'"});
  // Comments on columns are found by position: n is the third column in the source and has to be
  // the third in the copy as well.
  EXPECT_EQ(ask("SELECT obj_description('u'::regclass), col_description('u'::regclass, 3)"),
            "All prices|a number");
}

}  // namespace
}  // namespace qiro::test
