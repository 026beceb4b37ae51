// What people mean by the signs in their text tables.
#include <fstream>

#include "platform/com/losses.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

struct Case {
  std::string lines;   // "|" ends each but the last
  const char* values;  // of the columns, one after the other: texts in quotes, numbers without
};

// Each test writes its text tables into a folder of its own and reads them through the same
// interfaces as any caller. What was taken for a number shows in the missing quotes: '1.234' is a
// text, 1.234 a number and 1234 a number whose point stood between thousands.
class TextTables : public ::testing::Test {
 protected:
  // A second table with the same name overwrites the first one's file, so tests that need two at
  // once give the other a name of its own.
  ComPtr<ITable> tableOf(const std::string& bytes, const wchar_t* name = L"table.csv") {
    // Binary, so that line ends and encodings reach the file as the test has them. The stream is a
    // temporary and closes with this statement, before the workspace looks for the file.
    std::ofstream(folder.path() / name, std::ios::binary) << bytes;
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
    EXPECT_OK(query<IFeatureWorkspace>(workspace)->OpenTable(name, table.out()));
    return table;
  }
  std::string valuesIn(const std::string& bytes, const wchar_t* name = L"table.csv") {
    const ComPtr<ITable> table = tableOf(bytes, name);
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    EXPECT_OK(table->get_Fields(fields.out()));
    EXPECT_OK(fields->get_FieldCount(&count));
    std::string result;
    names_.clear();
    // Field 0 is no column of the file, so the file's first column is field 1.
    for (std::int32_t i = 1; i < count; ++i) {
      ComPtr<IField> field;
      BString its;
      EXPECT_OK(fields->get_Field(i, field.out()));
      field->get_Name(its.out());
      names_ += (i > 1 ? " " : "") + narrow(its.view());
      result += (i > 1 ? "; " : "") + columnOf(*table, i);
    }
    return result;
  }
  // Searches anew for each column. An empty value gives - without quotes, which keeps it apart
  // from the text '-' that a file may contain.
  static std::string columnOf(ITable& table, std::int32_t field) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    std::string result;
    EXPECT_OK(table.Search(nullptr, VARIANT_TRUE, rows.out()));
    while (rows->NextRow(row.out()) == S_OK) {
      Variant value;
      EXPECT_OK(row->get_Value(field, value.out()));
      const std::string text = toUtf8(value.text().view());
      result += (result.empty() ? "" : " ") + (value.isEmpty()  ? "-"
                                               : value.isText() ? "'" + text + "'"
                                                                : text);
    }
    return result;
  }
  // A left outer join: each row of first stays, with empty fields where its k has no partner,
  // while rows of second that nobody asks for do not appear. Fields are then called by table and
  // column, as in other.csv.x.
  static ComPtr<ITable> joined(ITable& first, ITable& second) {
    ComPtr<IRelationshipClass> relationship;
    ComPtr<ITable> both;
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(&second).get(), L"k",
                                          query<IObjectClass>(&first).get(), L"k", L"", L"",
                                          qiroRelCardinalityOneToMany, relationship.out()));
    EXPECT_OK(joinTables(&first, relationship.get(), qiroLeftOuterJoin, both.out()));
    return both;
  }
  // Both coordinates are in the field k.
  static ComPtr<ITable> pointsOf(ITable& table) {
    // With k for both, a row whose k is 8.5 lies at (8.5, 8.5), so one number is enough to look
    // for it.
    ComPtr<IName> full;
    ComPtr<IUnknown> points;
    EXPECT_OK(query<IDataset>(&table)->get_FullName(full.out()));
    const auto fields = create<IPropertySet>(CLSID_PropertySet);
    for (const wchar_t* const coordinate : {L"XField", L"YField"})
      fields->SetProperty(coordinate, Variant(L"k"));
    const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
    name->putref_EventTableName(full.get());
    name->putref_EventProperties(fields.get());
    EXPECT_OK(query<IName>(name)->Open(points.out()));
    return query<ITable>(points);
  }
  static std::string rowsWhere(ITable& table, const wchar_t* field, const char* condition) {
    const auto filter = where(fromUtf8(condition).c_str());
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    // A condition may be refused by the search or only when the first row is fetched, and both
    // count. Finding no row is no refusal, as FAILED is true for errors alone. The comma drops the
    // text of the error: these tests compare only whether there was one.
    const bool isRefused =
        FAILED(table.Search(filter.get(), VARIANT_TRUE, rows.out())) || FAILED(rows->NextRow(row.out()));
    return isRefused ? pendingError(), "refused" : valuesOf(&table, field, filter.get());
  }
  // The last line gets no line end, so most tables here stop without one. A sign | cannot itself
  // be part of a value.
  static std::string linesOf(std::string text) {
    std::ranges::replace(text, '|', '\n');
    return text;
  }

  TemporaryFolder folder;
  std::string names_;  // of the columns that were read last
};

// 1.234 may be 1234 or a little more than 1, and its own column cannot tell. 9,5 can: one digit
// behind a comma is no group of thousands, so commas stand before decimals and 1.234 is 1234.
// Without such a witness, or with witnesses for both signs as in 48.12 beside 9,5, the doubtful
// column stays text.
TEST_F(TextTables, TellByAllColumnsWhichSignStandsBeforeDecimals) {
  const Case cases[] = {
      {"Ort;Einwohner;ha|A;1.234;9,5|B;567;30,25", "'A' 'B'; 1234 567; 9.5 30.25"},
      {"\"Ort\";\"Einwohner\";\"ha\"|\"A\";\"1.234\";\"9,5\"|\"B\";\"567\";\"30,25\"",
       "'A' 'B'; 1234 567; 9.5 30.25"},
      {"Ort\tEinwohner\tha|A\t1.234\t9,5|B\t567\t30,25", "'A' 'B'; 1234 567; 9.5 30.25"},
      {"Town\tPeople\tarea|A\t1,234\t9.5|B\t567\t30.25", "'A' 'B'; 1234 567; 9.5 30.25"},
      // Nothing, or as much as it, says the contrary.
      {"Ort;Einwohner|A;1.234|B;567", "'A' 'B'; '1.234' '567'"},
      {"Town\tPeople|A\t1,234", "'A'; '1,234'"},
      {"id;h|1;123.456|2;98.765", "1 2; '123.456' '98.765'"},
      {"Ort;lat;ha;Einwohner|A;48.123456;9,5;1.234", "'A'; 48.123456; 9.5; '1.234'"},
      {"Ort;lat;Einwohner|A;48.12;1.234|B;49.2;567", "'A' 'B'; 48.12 49.2; '1.234' '567'"},
      {"id;lat;h|1;48.12;123.456", "1; 48.12; 123.456"},
      {"id;ha;km|1;9,5;1,234", "1; 9.5; 1.234"},
      // Signs between thousands alone may be those of an address.
      {"Land;Einwohner;Haushalte|BY;1.234.567;1.234", "'BY'; '1.234.567'; '1.234'"},
      {"Land;Einwohner;Haushalte|BY;1.234.567;1.234|HB;569;1.234,5", "'BY' 'HB'; 1234567 569; 1234 1234.5"},
      {"host;ha;n|192.168.178.101;9,5;1.234|192.168.178.102;1,2;7",
       "'192.168.178.101' '192.168.178.102'; 9.5 1.2; 1234 7"},
      // Between commas a value with one may be a list.
      {"Town,m|A,1.234|B,7", "'A' 'B'; 1.234 7"},
      {"Town,People,lat|A,\"1,234\",9.5|B,567,7", "'A' 'B'; '1,234' '567'; 9.5 7"},
      {"Ort,Ew,ha|A,1.234,\"9,5\"", "'A'; '1.234'; '9,5'"},
  };
  for (const Case& each : cases) EXPECT_EQ(valuesIn(linesOf(each.lines)), each.values) << each.lines;
}

// Where 3,50 shows that commas stand before decimals, 1.1 and 1.10 are positions and 10.30 a time,
// so they stay texts. A column like 43.070321, with many digits behind its points, is still read
// as numbers, together with the 42.9 in it. Between commas it is the reverse: 1.1 is a number and
// "5,5" a text.
TEST_F(TextTables, HaveOneSignBeforeDecimals) {
  const Case cases[] = {
      {"Pos;Preis|1.1;3,50|1.10;980,00", "'1.1' '1.10'; 3.5 980"},
      {"Beginn;kg|10.30;5,5|11.45;6,5", "'10.30' '11.45'; 5.5 6.5"},
      {"dt;kg|-1.5;5,5|12345.5;6,5", "'-1.5' '12345.5'; 5.5 6.5"},
      {"lat;kg|43.070321;5,5|42.9;6,5|42.125437;7", "43.070321 42.9 42.125437; 5.5 6.5 7"},
      {"Pos;kg;Ew|1.1;5,5;1.250|1.2;6,5;640", "'1.1' '1.2'; 5.5 6.5; '1.250' '640'"},
      {"Pos,kg|1.1,\"5,5\"|1.2,\"6,5\"", "1.1 1.2; '5,5' '6,5'"},
  };
  for (const Case& each : cases) EXPECT_EQ(valuesIn(linesOf(each.lines)), each.values) << each.lines;
}

// As numbers, 2.10 would come before 2.9 and lose its zero, and the rooms 1E02 and 10E1 would both
// be 100. A zero at the end does not decide alone: 2.50 beside 3 and 12.75 is a number, and so is
// 2,50 beside 2,5, where a comma stands before the decimals.
TEST_F(TextTables, KeepWhatWasCountedOrNamed) {
  const Case cases[] = {
      {"Device,Version|A,2.9|B,2.10", "'A' 'B'; '2.9' '2.10'"},
      {"id,x|1,1.05|2,2.5|3,2.50", "1 2 3; '1.05' '2.5' '2.50'"},
      {"id,price|1,2.50|2,3|3,12.75", "1 2 3; 2.5 3 12.75"},
      {"id,x|1,7.0|2,7.25", "1 2; 7 7.25"},
      {"id;x|1;2,5|2;2,50", "1 2; 2.5 2.5"},
      {"Raum;m2|1E02;12,5|10E1;8,5", "'1E02' '10E1'; 12.5 8.5"},
      {"id,x|1,1e+05|2,2.5E-3", "1 2; 100000 0.0025"},
      {"id,x|1,2e3|2,0.5", "1 2; 2000 0.5"},
  };
  for (const Case& each : cases) EXPECT_EQ(valuesIn(linesOf(each.lines)), each.values) << each.lines;
}

// A blank between digits counts as a mark between thousands only where another value of the column
// has decimals: 1 050 is 1050 beside 120,5 but a text beside 120. One wrong group, as in 1 05,
// leaves the whole column as text, 120,5 included. A first line sep=; names the divider and is
// neither header nor row.
TEST_F(TextTables, HaveMarksBetweenThousandsWhereDecimalsAre) {
  // Two literals are broken behind their bytes for narrow spaces, as the digits of 050 would
  // otherwise be read as part of the escape before them.
  const Case cases[] = {
      {"Ort;kg|A;1 050|B;120,5|C;87", "'A' 'B' 'C'; 1050 120.5 87"},
      {"Ort;kg|A;1\xC2\xA0"
       "050,25|B;1\xE2\x80\xAF"
       "050",
       "'A' 'B'; 1050.25 1050"},
      {"Ort;kg|A;1'050.50|B;120", "'A' 'B'; 1050.5 120"},
      {"Ort,kg|A,\"1,050\"|B,120.5", "'A' 'B'; 1050 120.5"},
      {"Ort;kg|A;1.250,00|B;12500,50", "'A' 'B'; 1250 12500.5"},
      {"Ort;kg|A;1 05|B;120,5", "'A' 'B'; '1 05' '120,5'"},
      {"Ort;Ew|A;1 050|B;120", "'A' 'B'; '1 050' '120'"},
      {"Tel;n|777 123 456;1|112;2", "'777 123 456' '112'; 1 2"},
      {"Tel;n|777.123.456;1|112;2", "'777.123.456' '112'; 1 2"},
      {"id,near,x|1,\"102,109\",0.5|2,103,1.5", "1 2; '102,109' '103'; 0.5 1.5"},
      {"id;near|1;102,109,117|2;103", "1 2; '102,109,117' '103'"},
      {"Ort;kg|A;5.|B;1,250.5", "'A' 'B'; 5 1250.5"},
      {"sep=;|a;b|1;2,5", "1; 2.5"},
      {"SEP=;|a;b|1;2,5", "1; 2.5"},
      {"\"Sep=;\"|a;b|1;2,5", "1; 2.5"},
      {"sep=\"|1", "1"},
      {std::string("a;b|M\0ain;1|\"U\0lm\";2", 20), "'Main' 'Ulm'; 1 2"},
  };
  // The last case gives its length of 20, since a string made from the bare literal would end at
  // the first zero byte. Those bytes vanish from the values: M\0ain is read as Main.
  for (const Case& each : cases) EXPECT_EQ(valuesIn(linesOf(each.lines)), each.values) << each.lines;
}

// What copies a table, tells it.
TEST_F(TextTables, TellWhyTextsAreNoNumbers) {
  std::string told;
  const auto hear = [&](const std::wstring& sentence) { told += toUtf8(sentence); };
  // One text among nine numbers is told, one among eight is not, and neither are names like Ulm
  // beside a date. What is quoted from the file ends before a control character, with an ellipsis
  // in its place.
  const struct {
    const char *lines, *told;
  } cases[] = {
      {"id,x|1,1.9|2,1.10", "table.csv: 'x' is text, as 1.9 and 1.10 may have been counted."},
      {"id,x|1,-|2,3|3,4", "table.csv: 'x' is text, as '-' is no number."},
      {"id,x|1,3|2,\xE2\x80\x93|3,4", "table.csv: 'x' is text, as '\xE2\x80\x93' is no number."},
      {"x|1|2|3|4|5|6|7|8|9|k. A.", "table.csv: 'x' is text, as 'k. A.' is no number."},
      {"x|1|2|3|4|5|6|7|8|k. A.", ""},
      {"x|1|2|3|4|5|6|7|8|9|-\x1B[2J", "table.csv: 'x' is text, as '-\xE2\x80\xA6' is no number."},
      {"x;kg|10.30;9,5",
       "table.csv: 'x' is text, as 10.30 has a point, and the table has commas before decimals."},
      {"x;n|1.234;1|567;2", "table.csv: 'x' is text, as 1.234 may be another number, or none."},
      {"x;n|17.01.2026;1|-;2",
       "table.csv: 'x' is text, as 17.01.2026 is not written like 2026-01-17: conditions on a copy compare letters, not days."},
      {"x;n|2026-01-17;1|Ulm;2", ""},
      {"zip;street;n|01067;2 Long Lane;1|81667;7a;2", ""},
  };
  for (const auto& each : cases) {
    told.clear();
    const ComPtr<ITable> table = tableOf(linesOf(each.lines));
    Losses losses(L"table.csv", {}, hear);
    // Read twice on purpose: told is compared as a whole, so a sentence that came again with the
    // second reading would fail the test.
    columnOf(*table, 1), columnOf(*table, 1);
    losses.done();
    EXPECT_EQ(told, each.told) << each.lines;
  }
}

// A join has a name of its own, and so may points.
TEST_F(TextTables, AreNamedWhereTheyAreCopiedAsPartOfOthers) {
  const auto first = tableOf("k;x\n1;1.9\n2;1.10\n"), second = tableOf("k;x\n1;-\n2;3\n3;4\n", L"other.csv");
  std::string told;
  Losses losses(L"both", {}, [&](const std::wstring& sentence) { told += toUtf8(sentence) + "\n"; });
  // The - is what other.csv has in its first row, not an empty field. Its row with k = 3 has no
  // partner in the first table and is missing.
  EXPECT_EQ(valuesOf(joined(*first, *second).get(), L"other.csv.x"), "- 3");
  EXPECT_EQ(told,
            "both: 'x' of 'table.csv' is text, as 1.9 and 1.10 may have been counted.\n"
            "both: 'x' of 'other.csv' is text, as '-' is no number.\n");
  told.clear();
  // The listener for both is still alive and writes to the same string, so the comparison below
  // also shows that only the newer one is told.
  Losses ofPoints(L"points", {}, [&](const std::wstring& sentence) { told += toUtf8(sentence) + "\n"; });
  EXPECT_EQ(valuesOf(pointsOf(*first).get(), L"x"), "1.9 1.10");
  EXPECT_EQ(told, "points: 'x' of 'table.csv' is text, as 1.9 and 1.10 may have been counted.\n");
}

// A list that ends with 1.2 has numbers: they are no partners of 1.10.
TEST_F(TextTables, FindNoPartnerOfAnotherPosition) {
  const auto works = tableOf("k,x\n1.10,7\n1.1,8\n1.2,9\n2.0,10\n"),
             prices = tableOf("k,y\n1.1,3\n1.2,4\n2,5\n", L"other.csv");
  // In works, 1.1 beside 1.10 makes k a text, while in prices it is a number. Compared as numbers,
  // 1.10 would get the price of 1.1, which is 3; instead it gets none. 2.0 does find 2.
  EXPECT_EQ(valuesOf(joined(*works, *prices).get(), L"other.csv.y"), "- 3 4 5");
  EXPECT_EQ(valuesOf(joined(*prices, *works).get(), L"table.csv.x"), "8 9 10");
}

// Where all have two decimals they are numbers, which a text finds by what is written, or else by the number.
TEST_F(TextTables, FindWhatIsWrittenAlikeBeforeTheSameNumber) {
  const auto works = tableOf("k,x\n1.1,6\n1.10,7\n2.10,8\n2.0,9\n2.5,10\n"),
             prices = tableOf("k;y\n1.10;3\n2.10;4\n2.00;5\n2.50;6\n", L"other.csv");
  // 1.1 is written nowhere in prices, so it is looked up as a number and gets the 3 of 1.10; 2.0
  // finds 2.00 in the same way.
  EXPECT_EQ(valuesOf(joined(*works, *prices).get(), L"other.csv.y"), "3 3 4 5 6");
  // The other way round, 1.10 has two candidates, and the one written alike wins: 7, not the 6 of
  // 1.1.
  EXPECT_EQ(valuesOf(joined(*prices, *works).get(), L"table.csv.x"), "7 8 9 10");
}

// One row without coordinates makes texts of all others, and takes no place from them.
TEST_F(TextTables, HavePointsWhereverCoordinatesAreClear) {
  // The - makes k a text, so each coordinate is judged by itself. 3.512.345,5 has both signs and
  // 0,125 begins with a zero, which leaves one reading for each. 48,123 may be 48.123 or 48123, so
  // row 4 is at neither place, and the last two searches find nothing.
  const auto points = pointsOf(*tableOf("k;x\n8,5;1\n-;2\n3.512.345,5;3\n48,123;4\n0,125;5\n"));
  const auto around = [](double place) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    const WKSEnvelope box{place - 0.01, place - 0.01, place + 0.01, place + 0.01};
    filter->putref_Geometry(query<IGeometry>(makeEnvelope(box, nullptr)).get());
    filter->put_SpatialRel(qiroSpatialRelIntersects);
    return query<IQueryFilter>(filter);
  };
  std::string rows;
  for (const double place : {8.5, 3512345.5, 0.125, 48.123, 48123.0})
    rows += valuesOf(points.get(), L"x", around(place).get()) + ";";
  EXPECT_EQ(rows, "1;3;5;;;");
}

// Joined to another table or with another one joined to it, as by itself.
TEST_F(TextTables, HaveNoOrderOfDaysAmongTexts) {
  const ComPtr<ITable> other = tableOf("k;y\n1;7\n2;8\n", L"other.csv");
  // As letters, 18.01.2026 comes before 2026-01-15, so x >= '2026-01-15' would quietly find no
  // row. Hence order is refused, and so is equality with a day that is written differently from
  // the column. Allowed are equality in the same writing, LIKE, and comparisons with '' or a
  // blank, which only ask whether there is a value. 1.2.10 is no day and may be compared.
  const struct {
    const char *values, *condition, *rows;
  } cases[] = {
      {"17.01.2026|18.01.2026", "x >= '2026-01-15'", "refused"},
      {"17.01.2026|-|k. A.|18.01.2026", "x < '18.01.2026'", "refused"},
      {"17.01.2026|18.01.2026", "x BETWEEN '17.01.2026' AND '18.01.2026'", "refused"},
      {"17.01.2026|18.01.2026", "coalesce(x, '') > '17.01.2026'", "refused"},
      {"17.01.2026|18.01.2026", "max(x, '17.01.2026') <> ''", "refused"},
      {"17.01.2026|18.01.2026", "x = '2026-01-17'", "refused"},
      {"17.01.2026|18.01.2026", "'17/01/2026' = x", "refused"},
      {"17.01.2026|18.01.2026", "x = '17.1.2026'", "refused"},
      {"17.01.2026|18.01.2026", "x IN ('18.01.2026', '17.01.26')", "refused"},
      {"17.01.2026|18.01.2026", "x = '17.01.2026'", "1"},
      {"17.01.2026|18.01.2026", "x <> '' AND x LIKE '%.2026' AND x <> '-'", "1 2"},
      {"17.01.2026||18.01.2026", "x > '' AND x >= ' '", "1 3"},  // those that have one
      {"17. 1. 2026|18. 1. 2026", "x > '17. 1. 2026'", "refused"},
      {"17/01/2026|18/01/2026", "x > '17/01/2026'", "refused"},
      {"1/17/26|11/18/26", "x > '1/17/26'", "refused"},
      {"17.01.2026 10:30|18.01.2026 9:15", "x > '2026-01-17'", "refused"},
      // With the year first their letters have the order of days.
      {"2026/01/17|2026/01/18", "x > '2026/01/17'", "2"},
      {"2026/01/17|2026/01/18", "x > '2026-01-17'", "refused"},
      {"2026.01.17.|2026.01.18.", "x > '2026.1.17.'", "refused"},
      {"2026-01-17|2026-01-18", "x > '2026-01-17'", "2"},
      {"1.2.10|1.2.11", "x > '1.2.10'", "2"},
      {"Ulm|Au|17.01.2026", "x > 'Au'", "1"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(std::string(each.values) + " " + each.condition);
    std::string lines = "k;x\n1;";
    // Numbers the rows from 1 in k, so the expected rows can be named by it: a|b becomes 1;a and
    // 2;b. Afterwards row is how many there are.
    int row = 1;
    for (const char c : std::string(each.values))
      lines += c == '|' ? "\n" + std::to_string(++row) + ";" : std::string(1, c);
    const ComPtr<ITable> table = tableOf(lines + "\n");
    EXPECT_EQ(rowsWhere(*table, L"k", each.condition), each.rows);
    EXPECT_EQ(rowsWhere(*joined(*table, *other), L"table.csv.k", each.condition), each.rows);
    EXPECT_EQ(rowsWhere(*pointsOf(*table), L"k", each.condition), each.rows);
    // Here the table is the one joined to other, which has just the keys 1 and 2. A third row
    // would have no partner and drop out, so only tables of two rows give the same answer as
    // alone.
    if (row == 2) {
      EXPECT_EQ(rowsWhere(*joined(*other, *table), L"table.csv.k", each.condition), each.rows);
    }
  }
}

TEST_F(TextTables, AreNotSortedByTheLettersOfDaysInQueries) {
  // The order of letters is the order of days only with the year first, so ORDER BY is taken for
  // 2026/01/17 and refused for 17.01.2026.
  for (const bool hasOrder : {false, true}) {
    const ComPtr<ITable> table = tableOf(hasOrder ? "x;k\n2026/01/17;1\n" : "x;k\n17.01.2026;1\n");
    const auto query = create<IQueryFilter>(CLSID_QueryFilter);
    query->put_PostfixClause(L"ORDER BY x");
    ComPtr<ICursor> rows;
    EXPECT_EQ(SUCCEEDED(table->Search(query.get(), VARIANT_TRUE, rows.out())), hasOrder);
  }
}

TEST_F(TextTables, AreSortedByDaysAndNotByTheirLetters) {
  const ComPtr<ITable> other = tableOf("k;y\n1;7\n", L"other.csv");
  // In the first case the row without a day comes first, then January 2025, January 2026 and 5
  // February 2026; by letters, 5.2.2026 would be last only by chance and 17.01.2026 would precede
  // 31.01.2025. In the third, 17 and 31 can be no months, so the month stands first. The last
  // gives 231 whichever part is the month.
  const std::pair<const char*, const char*> cases[] = {
      {"17.01.2026;1|31.01.2025;2|;3|5.2.2026;4", "3214"},
      {"17/01/2026;1|31/01/2025;2|05/02/2026;3", "213"},
      {"1/17/26;1|1/31/25;2|2/5/26;3", "213"},
      {"2026/01/17;1|2025/01/31;2", "21"},
      {"01/02/2026;1|02/01/2025;2|01/01/2026;3", "231"},  // either may be the month
  };
  for (const auto& [lines, sorted] : cases) {
    const ComPtr<ITable> table = tableOf(linesOf("x;k|" + std::string(lines) + "|"));
    for (const ComPtr<ITable>& each : {table, joined(*table, *other)}) {
      const auto sorter = create<ITableSort>(CLSID_TableSort);
      ComPtr<ICursor> rows;
      ComPtr<IRow> row;
      sorter->putref_Table(each.get());
      sorter->put_Fields(each == table ? L"x" : L"table.csv.x");
      std::string found;
      EXPECT_OK(sorter->Sort(nullptr));
      for (sorter->get_Rows(rows.out()); rows && rows->NextRow(row.out()) == S_OK;) {
        Variant k;
        // Field 2 is k, behind x, in the join as well, where the fields of the first table come
        // first.
        EXPECT_OK(row->get_Value(2, k.out()));
        found += toUtf8(k.text().view());
      }
      EXPECT_EQ(found, sorted) << lines;
    }
  }
}

TEST_F(TextTables, LeaveAsTextsWhatWouldNotComeOutAsItWentIn) {
  // 01067 would lose its zero, +7 its sign, and the twenty digits are more than a double keeps.
  // The 9,5 beside each value settles the sign before decimals, so a value stays text for its own
  // sake and not for want of a witness.
  for (const char* const value :
       {"01067", "-01", "12345678901234567890", "+7", "9,5 ha", "12,5 %", "1'234", "-", "1.23.45",
        "05.07.2024", "05/07/2024", "2024-07-05", "NAN", "1,2,3", "0.123.456", "9,5,"})
    EXPECT_EQ(valuesIn("id;x;ha\n1;" + std::string(value) + ";9,5\n"),
              "1; '" + std::string(value) + "'; 9.5");
}

// Equal counts do not settle the divider: in the second case commas would also cut each line in
// two, yet the semicolon is taken, and 9,5 stays whole. A quote that is never closed is an
// ordinary letter, as in "Haus, and does not swallow the next lines. A title above the header is
// taken for the header, so the real names become the first row and their columns texts.
TEST_F(TextTables, AreCutWhereTheirLinesAreDividedAlike) {
  const Case cases[] = {
      {"\"Gemeinde\";\"Einwohner, insgesamt\";\"ha\"|\"A\";\"7\";\"9,5\"", "'A'; 7; 9.5"},
      {"Gemeinde;Fläche, ha|A;9,5|B;7,25", "'A' 'B'; 9.5 7.25"},
      {"Tiefe 0,5 m;Tiefe 1,0 m|8,1;9,4", "8.1; 9.4"},
      {"Name, Vorname;Ort, Kreis|Meyer, Anna;Ulm, BW", "'Meyer, Anna'; 'Ulm, BW'"},
      {"Name,Vorname\tOrt,Kreis|Meyer,Anna\tUlm,BW", "'Meyer,Anna'; 'Ulm,BW'"},
      {"Preis, EUR;Fläche, ha|12,50 EUR;9,5|13,50 EUR;8,25", "'12,50 EUR' '13,50 EUR'; 9.5 8.25"},
      {"id,lat;lon,name|1,48.1;9.2,Ulm", "1; '48.1;9.2'; 'Ulm'"},
      {"id,\"lat;lon\"|1,\"48.1;9.2\"", "1; '48.1;9.2'"},
      {"id,tags,n|1,a;b,2", "1; 'a;b'; 2"},
      {"ha|9,5|1,25", "9.5 1.25"},
      {"id;note|1;\"a;b|c\"|2;\"Haus|3;\"\"|4;x", "1 2 3 4; 'a;b\nc' '\"Haus' - 'x'"},
      {"People|1,234,567|567", "1234567 567"},
      {"Menge|9,5 kg|7,25 kg", "'9,5 kg' '7,25 kg'"},
      {"Bemerkung|Zaun defekt; Tor offen|Alles gut; nichts zu tun",
       "'Zaun defekt; Tor offen' 'Alles gut; nichts zu tun'"},
      {"Stand 2023|Ort; Ew; ha|A; 7; 9,5", "'Ort' 'A'; 'Ew' '7'; 'ha' '9,5'"},
      {"Gemeinden, Stand 2023|Ort;Ew;ha|A;1.234;9,5|B;7;1,5",
       "'Ort' 'A' 'B'; 'Ew' '1.234' '7'; 'ha' '9,5' '1,5'"},
  };
  for (const Case& each : cases) EXPECT_EQ(valuesIn(linesOf(each.lines)), each.values) << each.lines;
  EXPECT_EQ(valuesIn("a;b\tc;d\n1;2\t3;4\n", L"places.tab"), "'1;2'; '3;4'");
}

// Programs for statistics give each row a name, and the column of these none.
TEST_F(TextTables, HaveTheirNamesAboveTheRightColumns) {
  const Case cases[] = {
      {"\"town\",\"ha\"|\"1\",\"Ulm\",7|\"2\",\"Au\",9", "1 2; 'Ulm' 'Au'; 7 9"},
      {"town\tha|1\tUlm\t7", "1; 'Ulm'; 7"},
      {"id,street|1,Long Lane, Ulm", "1; 'Long Lane'; 'Ulm'"},
      {"OID;ha;HA;;ha_1;Field4;OID_1|1;2;3;4;5;6;7", "1; 2; 3; 4; 5; 6; 7"},
  };
  // With a name too few, town moves above the second column and the first gets Field1, while id
  // stays where it is and the third becomes Field3. In the last case HA equals ha but for case,
  // and HA_1 would equal ha_1, so it becomes HA_2. The nameless fourth would be Field4, which a
  // later column has, hence Field4_1.
  const char* const names[] = {"Field1 town ha", "Field1 town ha", "id street Field3",
                               "OID_2 ha HA_2 Field4_1 ha_1 Field4 OID_1"};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(valuesIn(linesOf(cases[i].lines)), cases[i].values);
    EXPECT_EQ(names_, names[i]);
  }
}

TEST_F(TextTables, MeanTheSameInEveryEncoding) {
  const std::string lines = "Ort\tEw\tha\r\nA\t1.234\t9,5\r\n\xC3\x84\t567\t3\r\n";
  std::string wide;
  // Low byte first, then a zero: this is UTF-16 only for characters below 256, which holds for
  // these lines, where \xC3\x84 is the one character U+00C4.
  for (const wchar_t c : fromUtf8(lines)) wide += static_cast<char>(c), wide += '\0';
  const struct {
    std::string bytes;
    const char* beside;  // in the file that names the encoding of this table or of a neighbour
  } cases[] = {
      {"\xFF\xFE" + wide, "1252"},
      {"\xFF\xFE" + wide + "\n", ""},  // added by a program that knows no wide letters
      {wide, "UTF-16"},
      {lines, "UTF-16"},
      {"\xEF\xBB\xBF" + lines, "1252"},
  };
  // The bytes outweigh the file beside them: a mark at the start wins over 1252, and plain UTF-8
  // is read as such though UTF-16 is claimed. Only the wide text without a mark needs that claim.
  for (const auto& each : cases) {
    std::ofstream(folder.path() / "table.cpg") << each.beside;
    EXPECT_EQ(valuesIn(each.bytes, L"table.txt"), "'A' '\xC3\x84'; 1234 567; 9.5 3") << each.beside;
    EXPECT_EQ(names_, "Ort Ew ha");
  }
}

// Of a block of the file, and longer than one.
TEST_F(TextTables, HaveLinesOfAnyLength) {
  const std::string longest(700'000, 'x');
  std::string text = "id;note\n", ids, notes;
  // Each quoted note contains a line end and a doubled quote, so a record runs over two lines and
  // "" must come out as one quote. Row 30 is a single long value without quotes.
  for (int i = 0; i < 60; ++i) {
    const std::string note =
        i == 30 ? longest : "\"" + std::string(9'999, 'a') + "\n\"\"" + std::to_string(i) + "\"";
    text += std::to_string(i) + ";" + note + "\n";
    ids += (i ? " " : "") + std::to_string(i);
    notes +=
        (i ? " '" : "'") + (i == 30 ? longest : std::string(9'999, 'a') + "\n\"" + std::to_string(i)) + "'";
  }
  text += "60;\"" + longest + "\n61;last\n";  // nothing closes it
  // EXPECT_TRUE rather than EXPECT_EQ, as a failure would otherwise print strings of about two
  // million characters. Row 60 keeps its opening quote as a letter, and 61 is still a row of its
  // own.
  EXPECT_TRUE(valuesIn(text) == ids + " 60 61; " + notes + " '\"" + longest + "' 'last'");
}

}  // namespace
}  // namespace qiro::test
