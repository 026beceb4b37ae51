// Shapefiles of other programs: their rows are read and changed as they are meant, and other programs find
// in them what we have written.
#include <cstring>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>

#include "platform/com/losses.h"
#include "platform/geodatabase/files/shapefiletable.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Each test gets its own object of this class and with it its own folder, so tests can use the
// same file names. The helpers reach the files in two ways: through the workspace, and as plain
// bytes on disk.
class Shapefiles : public ::testing::Test {
 protected:
  // Opens the folder anew at each call. Tables are shared nonetheless: while one is held, opening
  // it again gives the same object, which some tests below compare. EXPECT is used here because an
  // ASSERT can only stand in a function that returns nothing.
  ComPtr<IFeatureWorkspace> workspace() {
    ComPtr<IWorkspace> opened;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, opened.out()));
    return query<IFeatureWorkspace>(opened);
  }
  // A failure is recorded and the test goes on with what came out, so a null table shows up in the
  // lines that use it.
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(workspace()->OpenTable(name, table.out()));
    return table;
  }
  // The shape field goes in first and the attributes follow in the order given. The feature class
  // is handed back as a table because the other helpers work on ITable.
  ComPtr<ITable> createPoints(const wchar_t* name, std::initializer_list<ComPtr<IField>> attributes) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    fields->AddField(shapeField(qiroGeometryPoint).get());
    for (const auto& field : attributes) fields->AddField(field.get());
    ComPtr<IFeatureClass> points;
    EXPECT_OK(workspace()->CreateFeatureClass(name, query<IFields>(fields).get(), nullptr, nullptr,
                                              qiroFTSimple, L"Shape", L"", points.out()));
    return query<ITable>(points);
  }
  // Gives back the first failure instead of recording it, so that tests can also expect a refusal.
  // When a value does not fit its field, Store is not reached and the table gets no row.
  static HRESULT insert(ITable* table, std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRow> row;
    RETURN_IF_FAILED(table->CreateRow(row.out()));
    for (const auto& [field, value] : values) RETURN_IF_FAILED(setValue(row.get(), field, value));
    return row->Store();
  }
  // As other programs find it.
  std::string bytesOf(const char* file) {
    // Binary, so that no byte is translated on the way. A file that cannot be opened gives an
    // empty string, in which a search finds nothing.
    std::ostringstream bytes;
    bytes << std::ifstream(folder.path() / file, std::ios::binary).rdbuf();
    return bytes.str();
  }
  // Reads eight bytes as a double in the machine's own byte order; shapefile headers keep their
  // doubles with the low byte first. The file must hold at least place + 8 bytes. memcpy is needed
  // because the place need not be aligned for a double.
  double headerNumber(const char* file, std::size_t place) {
    double number = 0;
    std::memcpy(&number, bytesOf(file).data() + place, sizeof number);
    return number;
  }
  // The box is a filter by area alone, without a condition on attributes. Points on its edge count
  // as inside, as the comparison in the last test expects.
  static ComPtr<IQueryFilter> within(double minX, double minY, double maxX, double maxY) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    const auto box = create<IEnvelope>(CLSID_Envelope);
    box->PutCoords(minX, minY, maxX, maxY);
    filter->putref_Geometry(query<IGeometry>(box).get());
    filter->put_SpatialRel(qiroSpatialRelIntersects);
    return query<IQueryFilter>(filter);
  }
  // Goes with the fixture, after the test's own variables: tables still open at the end of a test
  // are released while their folder is there.
  TemporaryFolder folder;
};

TEST_F(Shapefiles, AreReadAndWrittenInTheirEncoding) {
  copyData("shapefiles/russian", folder.path());
  {
    const auto towns = open(L"russian");
    EXPECT_EQ(count(towns.get(), where(L"Название = 'Кириллица'").get()), 1);
    EXPECT_OK(insert(towns.get(), {{L"Название", Variant(L"Омск")}}));
    // Neither Ł nor ź exists in this code page. The row is refused as a whole instead of being
    // stored with other letters, and the message has to name the encoding.
    EXPECT_TRUE(FAILED(insert(towns.get(), {{L"Название", Variant(L"Łódź")}})));
    EXPECT_NE(pendingError().find("CP1251"), std::string::npos);
    // Two rows came with the file and one was added, so the refused row has left nothing behind.
    EXPECT_EQ(count(towns.get()), 3);
  }
  // The four letters of Омск in CP1251, one byte each. In UTF-8 they would take eight bytes.
  EXPECT_NE(bytesOf("russian.dbf").find("\xCE\xEC\xF1\xEA"), std::string::npos);

  copyData("shapefiles/western", folder.path());
  // Without a name for its encoding, the texts that are there tell it.
  DeleteFileW(folder.file(L"western.cpg"));
  const auto words = open(L"western");
  EXPECT_EQ(count(words.get(), where(L"Größe IN ('Ärger', 'Öl')").get()), 2);
  EXPECT_OK(insert(words.get(), {{L"Größe", Variant(L"Übel")}}));
  // The literal is in two pieces because b and e are hexadecimal digits too and would be read as
  // part of the escape. The table is still open here, so a stored row must be in the file without
  // waiting for the close.
  EXPECT_NE(bytesOf("western.dbf")
                .find("\xDC"
                      "bel"),
            std::string::npos);

  ComPtr<IRow> row;
  ASSERT_OK(words->GetRow(0, row.out()));
  EXPECT_OK(row->Delete());
  // The row object outlives its row and still takes values. Only Store can tell that there is no
  // longer a place to put them.
  EXPECT_OK(setValue(row.get(), L"Größe", Variant(L"fort")));
  EXPECT_LT(row->Store(), 0) << "nobody would see it";

  // Hebrew letters may have a sign upon them that comes behind.
  std::ofstream(folder.path() / "towns.csv") << "NAME,NUM\nירושלים,1\n";
  // Needs ogr2ogr on the machine. It writes the file in CP1255, so the encoding and its name come
  // from another program.
  answerOf("cd " + folder.path().string() +
           " && ogr2ogr -f 'ESRI Shapefile' -lco ENCODING=CP1255 hebrew.dbf towns.csv");
  const auto towns = open(L"hebrew");
  EXPECT_OK(insert(towns.get(), {{L"NAME", Variant(L"אילת")}}));
  // Both names end in a letter with no sign behind it. A decoder that holds a letter back until it
  // sees what follows must still give out the last one, or the comparison fails.
  EXPECT_EQ(count(towns.get(), where(L"NAME IN ('ירושלים', 'אילת')").get()), 2);
}

TEST_F(Shapefiles, TellWhoWritesARowWhatItsFieldsHaveNoRoomFor) {
  std::ofstream(folder.path() / "prices.csv") << "PRICE,N\n1.25,1\n";
  // The types for the columns of the CSV file: a real number of width 8 with 2 decimals, and an
  // integer. Without this file the column would not be sure to have just two decimals.
  std::ofstream(folder.path() / "prices.csvt") << "Real(8.2),Integer\n";
  answerOf("cd " + folder.path().string() + " && ogr2ogr -f 'ESRI Shapefile' prices.dbf prices.csv");
  const auto prices = open(L"prices");
  Tally changed;
  // With two decimals 0.00456 becomes 0.00 and is a loss, while 2.5 becomes 2.50 and is none. So
  // one value is told of, not two.
  for (const double price : {0.00456, 2.5}) {
    // Lives for one insert. The tally stands outside the loop and gathers what both rounds lost.
    const Losses::Counted here(changed);
    EXPECT_OK(insert(prices.get(), {{L"PRICE", Variant(price)}}));
  }
  const auto told = changed.take();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(narrow(told[0].field + L" " + told[0].clause), "PRICE 1 value of 'PRICE' was rounded");
}

// One encoding has many names, and whoever copies texts in an unknown one hears of it.
TEST_F(Shapefiles, AreReadInEncodingsAsOthersNameThem) {
  std::ofstream(folder.path() / "towns.csv") << "NAME,NUM\nŁódź,1\n";
  const std::string at = folder.path().string();
  // The exit code is checked, so a missing or failing ogr2ogr ends the test here and is not taken
  // for a wrong encoding further down.
  ASSERT_EQ(std::system(("ogr2ogr -f 'ESRI Shapefile' -lco ENCODING=ISO-8859-2 " + at + "/towns.dbf " + at +
                         "/towns.csv")
                            .c_str()),
            0);
  // An empty text means that the name is understood and nothing is reported. The last case has a
  // name that no encoding bears, and expects the full sentence.
  const struct {
    const char *named, *told;
  } cases[] = {{"ISO-8859-2", ""},
               {"8859-2", ""},
               {"88592", ""},
               {"ISO 88592", ""},
               {"ISO_8859-2:1987", ""},
               {"iso8859_2", ""},
               {"Klingon",
                "towns: 1 value of 'NAME' was not in an encoding that '.cpg' names and is known, "
                "and lost letters."}};
  for (const auto& [named, expected] : cases) {
    // The temporary stream is closed at the end of this statement, so the name is on disk before
    // the table opens. The table of the round before is already released.
    std::ofstream(folder.path() / "towns.cpg") << named;
    std::string told;
    // Stands before the table is opened, so that it is there when the texts are read. Its
    // sentences are gathered in told and compared only after done().
    Losses losses(L"towns", [&](const std::wstring& sentence) { told += narrow(sentence); });
    const auto towns = open(L"towns");
    // With an unknown encoding the letters are lost, so a search for the right name finds nothing.
    EXPECT_EQ(count(towns.get(), where(L"NAME = 'Łódź'").get()), *expected ? 0 : 1) << named;
    // The same in each case, also where the search has just found the name: valuesOf shows letters
    // outside ASCII as question marks. The line proves that there are four characters with the d
    // in its place.
    EXPECT_EQ(valuesOf(towns.get(), L"NAME"), "??d?");
    losses.done();
    EXPECT_EQ(told, expected) << named;
  }
}

TEST_F(Shapefiles, AreReadInCodePagesAsOthersNameThem) {
  copyData("shapefiles/russian", folder.path());
  // Taken while the file still has its own .cpg, before the loop writes others over it.
  const std::string expected = valuesOf(open(L"russian").get(), L"Название");
  for (const char* const named : {"Windows 1251", "CP-1251", "windows-1251", "ANSI 1251", "cp_1251"}) {
    std::ofstream(folder.path() / "russian.cpg") << named;
    // The table is a temporary that goes at the end of the statement, so the next round opens the
    // file again and reads the new name.
    EXPECT_EQ(valuesOf(open(L"russian").get(), L"Название"), expected) << named;
  }
}

TEST_F(Shapefiles, KeepWholeNumbersAndRoundOthersToTheirColumn) {
  copyData("shapefiles/russian", folder.path());
  const auto towns = open(L"russian");
  // This is 2^53 + 1, the first whole number that a double cannot hold. On a way through a double
  // it would become 9007199254740992.
  EXPECT_EQ(count(towns.get(), where(L"big = 9007199254740993").get()), 1);
  EXPECT_OK(insert(towns.get(), {{L"price", Variant(2.0 / 3)}, {L"big", Variant(7.0)}}));
  // The column keeps two decimals: 2/3 is stored as 0.67, while 0.5 is told without the zero
  // behind it.
  EXPECT_EQ(valuesOf(towns.get(), L"price"), "12.25 0.5 0.67");
  // Too many digits before the point cannot be rounded away, so the row is refused.
  EXPECT_TRUE(FAILED(insert(towns.get(), {{L"price", Variant(1234567890123.5)}})));
  ComPtr<IDataset> copy;
  // No workspace is given, and the copy lands in the folder of the original.
  EXPECT_OK(query<IDataset>(towns)->Copy(L"copy", nullptr, copy.out()));
  EXPECT_NE(bytesOf("copy.dbf").find("9007199254740993"), std::string::npos);
  // Through a database and back they lose no digit either.
  ComPtr<IWorkspace> memory;
  ComPtr<IDataset> kept, back;
  ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                ->CreateNewScratchWorkspace(memory.out()));
  ASSERT_OK(query<IDataset>(towns)->Copy(L"kept", memory.get(), kept.out()));
  ASSERT_OK(kept->Copy(L"back", query<IWorkspace>(workspace()).get(), back.out()));
  // The space in front shows that no sign or further digit stands before the number.
  EXPECT_NE(bytesOf("back.dbf").find(" 9007199254740993"), std::string::npos);
}

// As wide as others make them, who take wider ones for columns of real numbers: until a number needs more.
TEST_F(Shapefiles, ColumnsOfLargeNumbersGrow) {
  // 11205175001 and 5000000000 do not fit into 32 bits, so both columns must become columns of
  // large numbers. The 6 below shows that one large value is enough.
  std::ofstream(folder.path() / "ways.csv") << "osm,name,run\n11205175001,a,5000000000\n11205175002,b,6\n";
  ComPtr<IWorkspace> texts;
  ComPtr<ITable> ways;
  ComPtr<IDataset> copy;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, texts.out()));
  ASSERT_OK(query<IFeatureWorkspace>(texts)->OpenTable(L"ways.csv", ways.out()));
  ASSERT_OK(query<IDataset>(ways)->Copy(L"copy", query<IWorkspace>(workspace()).get(), copy.out()));
  const auto widths = [&] {
    const std::string bytes = bytesOf("copy.dbf");
    // A dbf file has 32 bytes of header and then 32 bytes for each field, with the width at byte
    // 16 of them. The first field, osm, starts at 32, and the third, run, at 96.
    return std::pair(int{bytes.at(32 + 16)}, int{bytes.at(32 * 3 + 16)});
  };
  EXPECT_EQ(widths(), std::pair(18, 18));
  const auto table = query<ITable>(copy);
  ComPtr<ICursor> reading;
  ComPtr<IRow> row;
  // This cursor stays open while the insert below widens a column and so moves the bytes of the
  // rows. Its second row must still be read properly.
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, reading.out()));
  ASSERT_EQ(reading->NextRow(row.out()), S_OK);
  // 19 digits, one more than the column has room for. The value is given as text, so no double
  // comes between.
  ASSERT_OK(insert(table.get(), {{L"osm", Variant(L"9223372036854775807")}, {L"name", Variant(L"c")}}));
  ASSERT_EQ(reading->NextRow(row.out()), S_OK);
  EXPECT_EQ(valueOf(row.get(), L"name"), Variant(L"b"));
  ComPtr<IRow> last;
  ASSERT_OK(table->GetRow(1, last.out()));
  // With its sign this number takes 20 characters, the most that the test needs.
  ASSERT_OK(setValue(last.get(), L"run", Variant(L"-9223372036854775807")));
  ASSERT_OK(last->Store());
  // osm got only 19 digits and is 20 wide all the same: a column that grows leaves room for a
  // sign.
  EXPECT_EQ(widths(), std::pair(20, 20));
  EXPECT_EQ(valuesOf(table.get(), L"osm"), "11205175001 11205175002 9223372036854775807");
  // The dash stands for null, as the third row was inserted without a run.
  EXPECT_EQ(valuesOf(table.get(), L"run"), "5000000000 -9223372036854775807 -");
  EXPECT_EQ(valuesOf(table.get(), L"name"), "a b c");
}

TEST_F(Shapefiles, AttributesHaveNamesBesideTheFilesOwn) {
  copyData("shapefiles/russian", folder.path());
  const auto towns = open(L"russian");
  // FID is the row number, counted from 0. The file has a column of that name too, with the values
  // 1 and 2, and it appears as FID_1 so that both can be asked for.
  EXPECT_EQ(valuesOf(towns.get(), L"FID"), "0 1");
  EXPECT_EQ(valuesOf(towns.get(), L"FID_1"), "1 2");
  ComPtr<IDataset> copy;
  EXPECT_OK(query<IDataset>(towns)->Copy(L"copy", nullptr, copy.out()));
  // The column must come through a copy with its own values and not be filled with row numbers.
  EXPECT_EQ(valuesOf(query<ITable>(copy).get(), L"FID_1"), "1 2");
}

TEST_F(Shapefiles, TakeOverRowsWithLongNamesAndTexts) {
  ComPtr<IWorkspace> memory;
  ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                ->CreateNewScratchWorkspace(memory.out()));
  ComPtr<ITable> table;
  // Each field is hard for a dbf file, where a name has room for ten bytes and a text for 254.
  // Names are too long, two of them begin alike and would be the same once cut, and Note is
  // declared far wider than a column can be.
  const auto fields = makeFields(
      {makeField(L"Straßenname", qiroFieldTypeString, 20), makeField(L"Население", qiroFieldTypeInteger),
       makeField(L"Население_2010", qiroFieldTypeInteger), makeField(L"OID", qiroFieldTypeInteger),
       makeField(L"Note", qiroFieldTypeString, 1000)});
  ASSERT_OK(
      query<IFeatureWorkspace>(memory)->CreateTable(L"t", fields.get(), nullptr, nullptr, L"", table.out()));
  ASSERT_OK(insert(table.get(), {{L"Straßenname", Variant(std::wstring(20, L'道').c_str())},
                                 {L"Население", Variant(5)},
                                 {L"Население_2010", Variant(4)},
                                 {L"OID", Variant(3)},
                                 {L"Note", Variant(std::wstring(300, L'я').c_str())}}));
  ComPtr<IDataset> copy;
  ASSERT_OK(query<IDataset>(table)->Copy(L"t", query<IWorkspace>(workspace()).get(), copy.out()));
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(query<ITable>(copy)->Search(nullptr, VARIANT_TRUE, rows.out()));
  ASSERT_EQ(rows->NextRow(row.out()), S_OK);
  std::vector<std::wstring> values;
  // By position, since the names may have been changed to fit. The order of the fields must be
  // kept, and field 0 is not one of the five.
  for (std::int32_t i = 1; i <= 5; ++i) {
    Variant value;
    ASSERT_OK(row->get_Value(i, value.out()));
    values.emplace_back(value.text().view());
  }
  // The 20 signs take 60 bytes in UTF-8, so the column must be wider than the 20 it was declared
  // with. Of the 300 letters at two bytes each 127 remain, which is 254 bytes, with no letter cut
  // in half.
  EXPECT_EQ(values,
            (std::vector<std::wstring>{std::wstring(20, L'道'), L"5", L"4", L"3", std::wstring(127, L'я')}));
}

TEST_F(Shapefiles, AreReadByThreadsAtOnce) {
  {
    // Row i has N = i and its point at x = i, so a reader can check each row by itself. The block
    // ends before the reading begins, which also closes the text file and puts its last lines on
    // disk.
    const auto points = createPoints(L"points", {makeField(L"N", qiroFieldTypeInteger)});
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    ASSERT_OK(points->Insert(VARIANT_TRUE, rows.out()));
    ASSERT_OK(points->CreateRowBuffer(row.out()));
    std::ofstream text(folder.path() / "points.csv");
    text << "N,X\n";
    for (int i = 0; i < 20000; ++i) {
      setValue(row.get(), L"Shape", pointAt(i, -i));
      setValue(row.get(), L"N", Variant(i));
      ASSERT_OK(rows->InsertRow(row.get(), nullptr));
      text << i << ",name" << i << "\n";
    }
    // The cursor may still hold rows back. This puts them into the table and tells whether that
    // failed.
    ASSERT_OK(rows->Flush());
  }
  ComPtr<IWorkspace> texts;
  ComPtr<ITable> text;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, texts.out()));
  ASSERT_OK(query<IFeatureWorkspace>(texts)->OpenTable(L"points.csv", text.out()));
  const auto points = open(L"points");
  std::atomic<int> wrong = 0;
  // Runs in several threads at once. Cursor, row and filter belong to the call; only the table and
  // the atomic counter are shared.
  const auto read = [&](ITable* table, int start) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    const std::wstring condition = L"N >= " + std::to_wstring(start);
    if (table->Search(where(condition.c_str()).get(), VARIANT_TRUE, rows.out()) != S_OK) ++wrong;
    int expected = start;
    // rows is still null if the search failed. That is counted above, and the check at the end
    // counts it once more.
    while (rows && rows->NextRow(row.out()) == S_OK) {
      if (valueOf(row.get(), L"N").lVal != expected) ++wrong;
      // Rows of the text file are no features. For them x keeps the expected value and the check
      // below passes, while a point must have its own number as x.
      double x = expected;
      if (const auto feature = query<IFeature>(row)) {
        ComPtr<IGeometry> shape;
        feature->get_Shape(shape.out());
        query<IPoint>(shape)->get_X(&x);
      }
      if (x != expected++) ++wrong;
    }
    // Each row moved expected on by one, so any other end means that rows were missing or came
    // twice.
    if (expected != 20000) ++wrong;
  };
  std::vector<std::thread> threads;
  // Even threads read the text file from 0 and 6000, odd ones the points from 3000 and 9000. So
  // two threads share each table and are at different places in it.
  for (int i = 0; i < 4; ++i) threads.emplace_back(read, i % 2 ? points.get() : text.get(), i * 3000);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST_F(Shapefiles, TellOthersWhereTheirShapesAre) {
  {
    const auto points = createPoints(L"points", {makeField(L"N", qiroFieldTypeInteger)});
    // A row without a shape must not count as a point at 0, 0. Otherwise the smallest x below
    // would be 0 and not 5.
    ASSERT_OK(insert(points.get(), {{L"N", Variant(1)}}));  // without a shape
    ASSERT_OK(insert(points.get(), {{L"Shape", pointAt(5, 50)}}));
  }
  // The header has the smallest x at byte 36 and the smallest y at 44. The .shx file begins with
  // the same header, so one number is checked in each.
  EXPECT_EQ(headerNumber("points.shp", 36), 5);
  EXPECT_EQ(headerNumber("points.shx", 44), 50);

  const auto field = shapeField(qiroGeometryPoint);
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  definition->put_GeometryType(qiroGeometryPoint);
  // Shapes have heights only if the field's definition says so, hence the definition that is put
  // in place of the one from shapeField.
  definition->put_HasZ(VARIANT_TRUE);
  query<IFieldEdit>(field)->putref_GeometryDef(query<IGeometryDef>(definition).get());
  ComPtr<IFeatureClass> heights;
  ASSERT_OK(workspace()->CreateFeatureClass(L"heights", makeFields({field}).get(), nullptr, nullptr,
                                            qiroFTSimple, L"Shape", L"", heights.out()));
  // The higher one comes first. A header that kept only the first height would say 70 twice, and
  // one that kept only the last 30 twice.
  for (const double z : {70.0, 30.0}) {
    const Variant shape = pointAt(1, 2);
    query<IZAware>(shape.punkVal)->put_ZAware(VARIANT_TRUE);
    query<IPoint>(shape.punkVal)->put_Z(z);
    ASSERT_OK(insert(query<ITable>(heights).get(), {{L"Shape", shape}}));
  }
  // The range of heights, smallest at 68 and largest at 76. The table is still open, so the header
  // must be up to date before it closes.
  EXPECT_EQ(headerNumber("heights.shp", 68), 30);
  EXPECT_EQ(headerNumber("heights.shp", 76), 70);
}

TEST_F(Shapefiles, NameTheSystemOfShapesWithHeights) {
  // The code that is given and the one that is read back: a system with heights is kept as its
  // horizontal part, so 4979 comes back as 4326.
  const std::pair<int, int> systems[] = {{4979, 4326}, {4937, 4258}, {7415, 28992}};
  for (const auto& [given, kept] : systems) {
    ComPtr<IFeatureClass> points;
    ComPtr<ISpatialReference> reference;
    std::int32_t code = 0;
    ASSERT_OK(workspace()->CreateFeatureClass((L"p" + std::to_wstring(given)).c_str(),
                                              makeFields({shapeField(qiroGeometryPoint, given)}).get(),
                                              nullptr, nullptr, qiroFTSimple, L"Shape", L"", points.out()));
    ASSERT_OK(query<IGeoDataset>(points)->get_SpatialReference(reference.out()));
    ASSERT_OK(reference->get_FactoryCode(&code));
    EXPECT_EQ(code, kept);
  }
}

TEST_F(Shapefiles, LeaveNoIndexThatNoLongerFits) {
  copyData("shapefiles/russian", folder.path());
  const auto touch = [&] {
    for (const char* ending : {"qix", "sbn", "sbx", "idm"})
      std::ofstream(folder.path() / (std::string("russian.") + ending)) << "old";
  };
  const auto towns = open(L"russian");
  // Only after the table is opened, so that the files go because of the writing and not because of
  // the opening.
  touch();
  ComPtr<IRow> row;
  ASSERT_OK(towns->GetRow(0, row.out()));
  ASSERT_OK(setValue(row.get(), L"price", Variant(1.0)));
  ASSERT_OK(row->Store());
  EXPECT_TRUE(FileExists(folder.file(L"russian.qix")));  // no shape has moved
  EXPECT_FALSE(FileExists(folder.file(L"russian.idm")));
  // Now a shape moves, and the indexes by place would send readers to where it was.
  ASSERT_OK(setValue(row.get(), L"Shape", pointAt(1, 1)));
  ASSERT_OK(row->Store());
  for (const wchar_t* ending : {L"qix", L"sbn", L"sbx"})
    EXPECT_FALSE(FileExists(folder.file(L"russian.") + ending));
}

TEST_F(Shapefiles, OpenUnderTheirNamesRenamedAndInCapitals) {
  copyData("shapefiles/russian", folder.path());
  for (const char* ending : {"shp", "shx", "dbf", "cpg"}) {
    std::string capitals = ending;
    for (char& c : capitals) c = static_cast<char>(std::toupper(c));
    std::filesystem::rename(folder.path() / (std::string("russian.") + ending),
                            folder.path() / ("TOWNS." + capitals));
  }
  {
    const auto towns = open(L"TOWNS");
    // Other letters and an ending lead to the same object, not to a second one that would write
    // into the same files.
    EXPECT_EQ(open(L"towns.shp"), towns);
    EXPECT_EQ(count(towns.get(), where(L"Название = 'Москва'").get()), 1);
    // Takes away the other row and leaves Москва, which must still be found after the renaming and
    // in the next block.
    ASSERT_OK(towns->DeleteSearchedRows(where(L"FID = 0").get()));
    ASSERT_OK(query<IDataset>(towns)->Rename(L"cities"));
    EXPECT_EQ(open(L"cities"), towns);
    BString name;
    ASSERT_OK(query<IDataset>(towns)->get_Name(name.out()));
    EXPECT_EQ(name.view(), L"cities.shp");
  }
  {
    // The first object is gone by now, so the new name has to be found on disk.
    const auto cities = open(L"cities");
    EXPECT_EQ(count(cities.get(), where(L"Название = 'Москва'").get()), 1);
    ASSERT_OK(cities->DeleteSearchedRows(nullptr));
    ASSERT_OK(query<IDataset>(cities)->Delete());
  }
  // Nothing may be left over, not even the small file that names the encoding.
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Shapefiles, TakeTheirPartsAlongInAnyLetters) {
  copyData("shapefiles/russian", folder.path());
  const auto call = [&](const char* part, const char* name) {
    std::filesystem::rename(folder.path() / part, folder.path() / name);
  };
  // On a file system that tells letters apart these no longer match the name of the table, and
  // must be found and moved with it even so.
  call("russian.shx", "RUSSIAN.SHX"), call("russian.cpg", "Russian.cpg");
  std::ofstream(folder.path() / "Russian.PRJ") << "GEOGCS[\"somewhere\"]";
  const auto russian = open(L"russian");
  ASSERT_OK(query<IDataset>(russian)->Rename(L"towns"));
  for (const wchar_t* const part : {L"towns.shx", L"towns.cpg", L"towns.prj"})
    EXPECT_TRUE(FileExists(folder.file(part))) << toUtf8(part);
  EXPECT_EQ(count(russian.get(), where(L"Название = 'Москва'").get()), 1);
  // Once more in other letters, this time for deleting. A part that was overlooked would stay in
  // the folder.
  call("towns.shx", "Towns.SHX"), call("towns.prj", "TOWNS.prj");
  ASSERT_OK(query<IDataset>(russian)->Delete());
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Shapefiles, ShareTheirNameWithOtherFiles) {
  copyData("shapefiles/russian", folder.path());
  // Left over from a table that is no longer there. If its .cpg stayed, the Russian texts would be
  // read as BIG5, and the search below would miss Москва.
  for (const char* left : {"towns.cpg", "towns.qix"}) std::ofstream(folder.path() / left) << "BIG5";
  // The .bil file uses the same name and owns the .prj beside it, so renaming and deleting the
  // table must leave that one alone.
  for (const char* of : {"towns.bil", "towns.prj"}) std::ofstream(folder.path() / of) << "raster";
  const auto russian = open(L"russian");
  ASSERT_OK(query<IDataset>(russian)->Rename(L"towns"));
  EXPECT_FALSE(FileExists(folder.file(L"towns.qix"))) << "it tells of shapes that are gone";
  EXPECT_EQ(count(russian.get(), where(L"Название = 'Москва'").get()), 1);
  ASSERT_OK(query<IDataset>(russian)->Delete());
  EXPECT_FALSE(FileExists(folder.file(L"towns.dbf")));
  EXPECT_TRUE(FileExists(folder.file(L"towns.prj"))) << "the raster needs it";
}

TEST_F(Shapefiles, AreToldApartByLetterCase) {
  copyData("shapefiles/russian", folder.path());
  copyData("shapefiles/western", folder.path());
  // Needs a file system on which A and a are two names.
  for (const char* ending : {".shp", ".shx", ".dbf", ".cpg"}) {
    std::filesystem::rename(folder.path() / (std::string("russian") + ending),
                            folder.path() / (std::string("A") + ending));
    std::filesystem::rename(folder.path() / (std::string("western") + ending),
                            folder.path() / (std::string("a") + ending));
  }
  const auto capital = open(L"A"), small = open(L"a");
  EXPECT_NE(capital, small);
  std::int32_t field = -1;
  // Only the Russian table has a price. That it is not found shows that a is the western one and
  // that the two were not mixed up.
  ASSERT_OK(small->FindField(L"price", &field));
  EXPECT_EQ(field, -1);
  // Neither takes the other's place, nor leaves the folder.
  for (const wchar_t* const name : {L"A", L"../out", L"in/out", L""})
    EXPECT_TRUE(FAILED(query<IDataset>(small)->Rename(name))) << narrow(name);
  EXPECT_EQ(open(L"A"), capital);
  EXPECT_EQ(open(L"a"), small);
}

TEST_F(Shapefiles, AreFoundInFoldersInOtherLetters) {
  ComPtr<IWorkspace> opened;
  ComPtr<ITable> towns;
  std::filesystem::create_directory(folder.path() / "out");
  copyData("shapefiles/russian", folder.path() / "out");
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.file(L"OUT").c_str(), 0, opened.out()));
  ASSERT_OK(query<IFeatureWorkspace>(opened)->OpenTable(L"russian.shp", towns.out()));
  EXPECT_EQ(count(towns.get()), 2);
}

TEST_F(Shapefiles, GetAndLoseFields) {
  copyData("shapefiles/russian", folder.path());
  const auto towns = open(L"russian");
  // The rows that are there get null for the new field, seen below as the dash before {1}.
  ASSERT_OK(towns->AddField(makeField(L"GlobalID", qiroFieldTypeString, 38).get()));
  ComPtr<IRow> row;
  ASSERT_OK(towns->GetRow(1, row.out()));
  ASSERT_OK(setValue(row.get(), L"GlobalID", Variant(L"{1}")));
  ASSERT_OK(row->Store());
  ComPtr<IFields> fields;
  ComPtr<IField> price;
  std::int32_t index = -1;
  ASSERT_OK(towns->get_Fields(fields.out()));
  ASSERT_OK(fields->FindField(L"price", &index));
  ASSERT_OK(fields->get_Field(index, price.out()));
  // Taking out a column moves what lies behind it in each row. The two checks below look at
  // columns that must keep their values.
  ASSERT_OK(towns->DeleteField(price.get()));
  EXPECT_EQ(valuesOf(towns.get(), L"GlobalID"), "- {1}");
  EXPECT_EQ(count(towns.get(), where(L"Название = 'Москва' AND big = -5").get()), 1);
  // Names of fields are compared without regard to letter case, so this one is taken by big.
  EXPECT_TRUE(FAILED(towns->AddField(makeField(L"BIG", qiroFieldTypeInteger).get())));
}

// Rows that somebody made, read or is about to insert while others change the fields: each value goes into its own field, or
// the row is refused.
TEST_F(Shapefiles, TakeRowsFromBeforeTheirFieldsChanged) {
  enum class Row { isMade, isRead, isInserted };
  struct Case {
    const char* name;
    Row row;
    const wchar_t* change;  // a field that goes, or else comes
    // What the columns num and behind hold afterwards, and a part of the message. An empty num
    // means that the column is gone and is not looked at; an empty refusal means that storing must
    // succeed.
    const char *num, *behind, *refusal;
  };
  // A new row is refused when a field it was made with is gone, even one that nobody set. A row
  // that was read is refused only over the field that was changed in it, so losing 'gone' does not
  // hinder it.
  for (const Case& each : {
           Case{"made, one more", Row::isMade, L"more", "1 4711", "2 -", ""},
           Case{"made, one less", Row::isMade, L"gone", "1", "2", "has no field 'gone' any more"},
           Case{"read, one more", Row::isRead, L"more", "4711", "2", ""},
           Case{"read, one less", Row::isRead, L"gone", "4711", "2", ""},
           Case{"read, its own gone", Row::isRead, L"num", "", "2", "has no field 'num' any more"},
           Case{"inserted, one more", Row::isInserted, L"more", "1 4711", "2 -", ""},
           Case{"inserted, one less", Row::isInserted, L"gone", "1", "2", "has no field 'gone' any more"},
       }) {
    SCOPED_TRACE(each.name);
    const auto lots = createPoints(
        L"lots", {makeField(L"gone", qiroFieldTypeInteger), makeField(L"num", qiroFieldTypeInteger),
                  makeField(L"behind", qiroFieldTypeInteger)});
    ASSERT_OK(insert(lots.get(), {{L"gone", 0}, {L"num", 1}, {L"behind", 2}}));
    ComPtr<IRow> row;
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> buffer;
    if (each.row == Row::isMade) {
      ASSERT_OK(lots->CreateRow(row.out()));
    }
    if (each.row == Row::isRead) {
      ASSERT_OK(lots->GetRow(0, row.out()));
    }
    if (each.row == Row::isInserted) {
      ASSERT_OK(lots->Insert(VARIANT_TRUE, rows.out()));
      ASSERT_OK(lots->CreateRowBuffer(buffer.out()));
    } else {
      // The same row seen through another interface, so that the value below is set in one way for
      // the three kinds.
      buffer = query<IRowBuffer>(row);
    }
    ASSERT_OK(setValue(buffer.get(), L"num", Variant(4711)));

    ComPtr<IFields> fields;
    ComPtr<IField> changed;
    std::int32_t index = -1;
    ASSERT_OK(lots->get_Fields(fields.out()));
    // Decides what happens: a field that is found is deleted, and one that is not, 'more', is
    // added.
    ASSERT_OK(fields->FindField(each.change, &index));
    if (index >= 0) {
      ASSERT_OK(fields->get_Field(index, changed.out()));
    }
    ASSERT_OK(changed ? lots->DeleteField(changed.get())
                      : lots->AddField(makeField(each.change, qiroFieldTypeDouble).get()));

    const HRESULT stored = rows ? rows->InsertRow(buffer.get(), nullptr) : row->Store();
    const std::string why = FAILED(stored) ? pendingError() : "";
    EXPECT_EQ(why.empty(), *each.refusal == 0) << why;
    // An empty refusal is found at place 0 in any text, so this line also holds when storing has
    // succeeded.
    EXPECT_NE(why.find(each.refusal), why.npos) << why;
    if (rows) {
      EXPECT_OK(rows->Flush());
    }
    if (*each.num) {
      EXPECT_EQ(valuesOf(lots.get(), L"num"), each.num);
    }
    EXPECT_EQ(valuesOf(lots.get(), L"behind"), each.behind);
    // Nobody may hold on to the old table, because the next case makes one with the same name.
    rows.reset(), row.reset(), buffer.reset();
    ASSERT_OK(query<IDataset>(lots)->Delete());
  }
}

// Another thread may change the fields between the look at them and the reading.
TEST_F(Shapefiles, AreReadByTheFieldsThatWereTold) {
  auto made = createPoints(L"lots",
                           {makeField(L"gone", qiroFieldTypeInteger), makeField(L"num", qiroFieldTypeInteger),
                            makeField(L"behind", qiroFieldTypeInteger)});
  ASSERT_OK(insert(made.get(), {{L"gone", 0}, {L"num", 1}, {L"behind", 2}}));
  // The table is let go before the same files are opened below without a workspace.
  made.reset();
  const auto lots = std::make_shared<store::ShapefileTable>((folder.path() / "lots").wstring(), L"lots",
                                                            store::RandomFile::Mode::write);
  // The fields as they are at this moment. The query keeps only a plain pointer to them, so told
  // must live as long as the query is used.
  const auto told = lots->info();
  const std::int32_t gone = told->find(L"gone"), num = told->find(L"num");
  store::RowQuery query;
  query.table = told.get();
  query.where = L"behind = 2";
  lots->deleteField(L"gone");
  // Without a list of fields the query means those in told, and one of them no longer exists. It
  // must fail instead of reading the bytes of another column.
  EXPECT_THROW(lots->read(query), Failure);
  // Limited to a field that is still there, the same query works. num is its place in told,
  // although the column has moved since.
  query.fields = {num};
  const auto rows = lots->read(query);
  ASSERT_TRUE(rows->next());
  EXPECT_EQ(rows->cell(num).integer, 1);
  // A field that was not asked for is null, and not what now lies at its old place.
  EXPECT_TRUE(rows->cell(gone).isNull());
}

// A process ended here, in a destructor.
TEST_F(Shapefiles, WhoseFilesOthersDeleteRefuseToMove) {
  const auto points = createPoints(L"points", {makeField(L"N", qiroFieldTypeInteger)});
  // Behind the back of the open table. The renaming must report the failure, and letting go of the
  // table at the end of the test meets the missing file again.
  std::filesystem::remove(folder.path() / "points.dbf");
  EXPECT_TRUE(FAILED(query<IDataset>(points)->Rename(L"places")));
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "places.dbf"));
}

// Random changes and questions, compared with a plain list.
TEST_F(Shapefiles, FindShapesByAreaWhateverChanges) {
  // A fixed seed, so that a failure comes again at the next run.
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(0, 100);
  const auto points = createPoints(L"points", {makeField(L"N", qiroFieldTypeInteger)});
  // The place in the list is the row's FID. Deleted rows stay as empty entries, because their
  // numbers are not given out again and the later ones would otherwise shift.
  std::vector<std::optional<std::pair<double, double>>> known;
  for (int round = 0; round < 40; ++round) {
    for (int i = 0; i < 25; ++i) {
      const double x = place(random), y = place(random);
      ASSERT_OK(insert(points.get(), {{L"Shape", pointAt(x, y)}}));
      known.emplace_back(std::pair(x, y));
    }
    const auto changed = static_cast<std::size_t>(random() % known.size());
    // The row may have been deleted in an earlier round, and GetRow would then fail.
    if (known[changed]) {
      ComPtr<IRow> row;
      ASSERT_OK(points->GetRow(static_cast<std::int32_t>(changed), row.out()));
      // Drawn into the list first and written from there, so both sides have the same point
      // whichever of the two numbers is drawn first.
      known[changed] = std::pair(place(random), place(random));
      ASSERT_OK(setValue(row.get(), L"Shape", pointAt(known[changed]->first, known[changed]->second)));
      ASSERT_OK(row->Store());
    }
    const auto removed = static_cast<std::size_t>(random() % known.size());
    // The row may be gone already. Deleting nothing is a success too.
    ASSERT_OK(points->DeleteSearchedRows(where((L"FID = " + std::to_wstring(removed)).c_str()).get()));
    known[removed].reset();
    // Only in rounds 0, 4, 8 and so on. The other rounds ask right after the changes, so answers
    // are checked with and without the pause.
    if (round % 4 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(25));  // time for an index
    for (int question = 0; question < 4; ++question) {
      const double x = place(random), y = place(random);
      std::string expected;
      for (std::size_t i = 0; i < known.size(); ++i) {
        if (known[i] && known[i]->first >= x && known[i]->first <= x + 20 && known[i]->second >= y &&
            known[i]->second <= y + 20)
          expected += (expected.empty() ? "" : " ") + std::to_string(i);
      }
      // Compared as text, so the rows must also come in the order of their numbers. The first
      // difference ends the test, before later changes hide its cause.
      ASSERT_EQ(valuesOf(points.get(), L"FID", within(x, y, x + 20, y + 20).get()), expected);
    }
  }
}

}  // namespace
}  // namespace qiro::test
