// Which date a text is, and which truth: the same on every road into a table, a condition or a parameter.
#include <map>

#include "framework/messages/runningmessages.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/os/utf8.h"
#include "platform/xml/serializer.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

// Puts the same texts through seven readers (a cursor, GPPerformCopy, a Variant conversion, a tool
// parameter, XML, a condition and a join) and compares each answer with the cell beside the text.
// The fixture works on two tables: texts holds the words, saying holds what they were read as.
// expectInTables has to run first, because the rows it leaves in both tables are what found and
// joined look up afterwards. A reader that refuses a text answers with an empty string, which
// equals refused, so one comparison serves both outcomes.
constexpr const char* refused = "";

// One row serves all readers, which may differ. "2024-07-05T08:30:15+02:00" is stored and found as
// 06:30:15, but a join pairs it with 08:30:15, its clock. "3/5/2013" is stored as 5 March, while a
// condition and a join find nothing for it.
struct Date {
  const wchar_t* text;
  const char* cell;         // what a field of dates has then
  bool isYearFirst = true;  // conditions and joins take no other
  const char* clock = "";   // what was written, where that is another hour than Greenwich's
};
// With slashes or hyphens the month stands before the day, with dots the day: 12/07/2024 is 7
// December, 5.3.2013 is 5 March. 13/07/2024 is refused and not turned round. A leap second rolls
// over into the next day, so 9999-12-31 23:59:60 is refused where 2016-12-31 23:59:60 is taken. A
// time without a day lands on 1899-12-30.
constexpr Date kDates[] = {
    {L"2024-07-05", "2024-07-05T00:00:00.000Z"},
    {L" 2024-07-05 ", "2024-07-05T00:00:00.000Z"},
    {L"2024/7/5", "2024-07-05T00:00:00.000Z"},
    {L"2024.07.05", "2024-07-05T00:00:00.000Z"},
    {L"20240705", "2024-07-05T00:00:00.000Z"},
    {L"20240705 8:30", "2024-07-05T08:30:00.000Z"},
    {L"2024-07-05T08:30", "2024-07-05T08:30:00.000Z"},
    {L"2024-07-05\t8:30:15", "2024-07-05T08:30:15.000Z"},
    {L"2024-07-05T08:30:15.123456", "2024-07-05T08:30:15.123Z"},
    {L"2024/7/5 8:30:15.5", "2024-07-05T08:30:15.500Z"},
    {L"2024-07-05T08:30:15Z", "2024-07-05T08:30:15.000Z"},
    {L"2024-07-05T08:30:15+02:00", "2024-07-05T06:30:15.000Z", true, "2024-07-05T08:30:15.000Z"},
    {L"2024/7/5 8:30 -0530", "2024-07-05T14:00:00.000Z", true, "2024-07-05T08:30:00.000Z"},
    {L"2024-07-05 8:30 PM", "2024-07-05T20:30:00.000Z"},
    {L"2024-07-05 12:05:00am", "2024-07-05T00:05:00.000Z"},
    {L"2016-12-31 23:59:60", "2017-01-01T00:00:00.000Z"},
    {L"3/5/2013", "2013-03-05T00:00:00.000Z", false},
    {L"3-5-13", "2013-03-05T00:00:00.000Z", false},
    {L"3/5/2013 1:30:15 PM", "2013-03-05T13:30:15.000Z", false},
    {L"12/07/2024", "2024-12-07T00:00:00.000Z", false},
    {L"5.3.2013", "2013-03-05T00:00:00.000Z", false},
    {L"13. 7. 2024 08:30", "2024-07-13T08:30:00.000Z", false},
    {L"99-12-31", "1999-12-31T00:00:00.000Z", false},
    {L"10:11", "1899-12-30T10:11:00.000Z", false},
    {L"13/07/2024", refused},
    {L"13-07-2024", refused},
    {L"13/07/2024 8:30", refused},
    {L"24-07-05", refused},
    {L"2024", refused},
    {L"202407", refused},
    {L"45443.5", refused},
    {L"20241305", refused},
    {L"20240705083015", refused},
    {L"2023-02-29", refused},
    {L"2024-07/05", refused},
    {L"2024-07-05 24:00", refused},
    {L"2024-07-05 13:30 PM", refused},
    {L"2024-07-05 +8:30", refused},
    {L"2024-07-05T08:30+2", refused},
    {L"10:11+02:00", refused},
    {L"2024-07-05 08:00-17:00", refused},
    {L"2024-07-05 08:30+02:60", refused},
    {L"9999-12-31 23:59-02:00", refused},
    {L"9999-12-31 23:59:60", refused},
    {L"5 Jul 2024", refused},
    {L" ", refused},
};

struct Truth {
  const wchar_t* text;
  const char* cell;
};
// Case and outer spaces do not count, and a number other than zero is true, so -1 and 2 both
// become 1. A blank text is refused and does not become false.
constexpr Truth kTruths[] = {
    {L"true", "1"},   {L" Yes ", "1"},     {L"T", "1"},     {L"on", "1"},
    {L"1", "1"},      {L"-1", "1"},        {L"2", "1"},     {L"false", "0"},
    {L"no", "0"},     {L"N", "0"},         {L"OFF", "0"},   {L"0.0", "0"},
    {L"ja", refused}, {L"maybe", refused}, {L" ", refused}, {L"2024-07-05", refused},
};

// As values show a cell: in whole seconds, and a time alone where there is no day.
std::string shown(std::string cell) {
  // A refused text has no cell. Without this return, resize would pad the empty string with null
  // characters and it would no longer equal a reader's empty answer.
  if (cell.empty()) return cell;
  // Cuts the fraction and the Z: "2024-07-05T08:30:15.123Z" becomes "2024-07-05T08:30:15", and
  // then the T gives way to a space.
  cell.resize(19);
  cell[10] = ' ';
  // Must come before the test for midnight, which would otherwise show the day 1899-12-30 for a
  // time of 00:00:00. "1899-12-30 10:11:00" becomes "10:11:00".
  if (cell.starts_with("1899-12-30 ")) return cell.substr(11);
  return cell.ends_with(" 00:00:00") ? cell.substr(0, 10) : cell;
}

class WrittenTexts : public Copies {
 protected:
  // A table of texts, and one with a field for what they say.
  void createTables(const std::string& type) {
    // Both tables have OBJECTID at 0 and their one other field at 1. put writes to index 1 and so
    // serves either of them.
    createTable(L"texts", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                      makeField(L"WORDS", qiroFieldTypeString, 40)}));
    createTable(L"said", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
    // The column is added by plain SQL with the workspace closed. The tables are opened after
    // that, so that they come with the field VALUE.
    closeWorkspace();
    ask("ALTER TABLE said ADD VALUE " + type);
    openWorkspace();
    texts = open(L"texts"), saying = open(L"said");
  }
  // Hands back the failure of put_Value or of Store, since a refusal is what some callers want. A
  // text refused by put_Value does not reach Store.
  static HRESULT put(ITable& table, const wchar_t* text) {
    ComPtr<IRow> row;
    EXPECT_OK(table.CreateRow(row.out()));
    RETURN_IF_FAILED(row->put_Value(1, Variant(text)));
    return row->Store();
  }
  // Copies all rows that texts holds at the moment, so a caller who wants to learn about one text
  // must have no others there. Whether it fails is for the caller to judge.
  HRESULT append() {
    BaseArray<FieldMapObject*> records;
    const AutoCleanupFieldMapObject cleanup(records);
    records.Add(
        new FieldMapObject(L"WORDS", 0, 1, 1, false, false, qiroGPFieldMapMergeRuleFirst, L"", -1, -1));
    return GPPerformCopy(nullptr, texts.get(), nullptr, nullptr, saying.get(), VARIANT_FALSE, 0, records,
                         false, messages.get(), environments.get(), nullptr, nullptr);
  }
  // The line break at the end makes the answer comparable with cells, where a break follows each
  // value.
  std::string said() const { return ask("SELECT VALUE FROM said ORDER BY OBJECTID") + "\n"; }

  // By a cursor and by Append.
  template <class Cases>
  void expectInTables(const Cases& cases) {
    std::string cells;
    for (const auto& each : cases) {
      SCOPED_TRACE(narrow(each.text));
      if (*each.cell) {
        cells += std::string(each.cell) + "\n";
        EXPECT_OK(put(*saying, each.text));
        continue;
      }
      // A refused text has to fail twice, by the cursor and by Append. The comparison of said()
      // behind the loop also shows that neither attempt left a row.
      EXPECT_LT(put(*saying, each.text), 0);
      // The message must quote the text as it was written, spaces included. The words behind "is
      // n" are left open, as dates and truths share this check.
      EXPECT_NE(pendingError().find("'" + narrow(each.text) + "' is n"), std::string::npos);
      EXPECT_OK(put(*texts, each.text));
      EXPECT_LT(append(), 0);
      // The refused text goes out again, or it would make the appends of the next texts fail, and
      // the big one below too.
      EXPECT_OK(texts->DeleteSearchedRows(nullptr));
    }
    EXPECT_EQ(said(), cells) << "by a cursor";
    // Empties the table so that the second comparison sees the rows of Append alone. Those rows
    // stay for the tests that call found and joined.
    EXPECT_OK(saying->DeleteSearchedRows(nullptr));
    for (const auto& each : cases) {
      if (*each.cell) put(*texts, each.text);
    }
    EXPECT_OK(append()) << told();
    EXPECT_EQ(said(), cells) << "by Append";
  }

  static std::string converted(const wchar_t* text, VARTYPE type) {
    Variant value(text);
    return SUCCEEDED(value.ChangeType(type)) ? narrow(value.text().view()) : "";
  }
  static std::string inParameter(const wchar_t* text, const wchar_t* type) {
    ComPtr<IGPValue> value;
    BString back;
    const HRESULT made = dataTypeByName(type)->CreateValue(text, value.out());
    return SUCCEEDED(made) && value && SUCCEEDED(value->GetAsText(back.out())) ? narrow(back.view()) : "";
  }
  // Writes a set with a string in it and then changes the type and the text in the document: for
  // VT_DATE, vt="8">here becomes vt="7">2024-07-05. The text goes in unescaped, so it must hold no
  // markup characters. Should the writer spell the element otherwise, find yields npos and replace
  // throws.
  static std::string inXml(const std::wstring& text, VARTYPE type) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"value", Variant(L"here"));
    String written;
    EXPECT_OK(objectToXml(set.get(), L"Settings", written));
    std::wstring document(written.view());
    const std::wstring before = L"vt=\"8\">here";
    document.replace(document.find(before), before.size(), L"vt=\"" + std::to_wstring(type) + L"\">" + text);
    ComPtr<IUnknown> read;
    Variant value;
    const bool isRead = SUCCEEDED(objectFromXml(document.c_str(), read.out())) &&
                        SUCCEEDED(query<IPropertySet>(read)->GetProperty(L"value", value.out()));
    return isRead ? narrow(value.text().view()) : "";
  }
  // The first value that a condition finds; nothing where it is refused.
  std::string found(const wchar_t* text) const {
    // The text stands between single quotes as it is, so a text with an apostrophe would need
    // doubling first.
    const std::wstring condition = std::wstring(L"VALUE = '") + text + L"'";
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    const bool isFound =
        SUCCEEDED(saying->Search(where(condition.c_str()).get(), VARIANT_FALSE, rows.out())) &&
        rows->NextRow(row.out()) == S_OK;
    // A refused condition may leave its error with the thread. It is cleared here so that a later
    // look at the pending error does not find it.
    SetErrorInfo(0, nullptr);
    return isFound ? narrow(valueOf(row.get(), L"VALUE").text().view()) : "";
  }
  // Texts with the dates that stand beside them when both tables are joined.
  std::map<std::wstring, std::string> joined() const {
    const auto relations = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> relation;
    ComPtr<ITable> both;
    ComPtr<ICursor> rows;
    EXPECT_OK(relations->OpenRelationshipClass(L"r", query<IObjectClass>(saying).get(), L"VALUE",
                                               query<IObjectClass>(texts).get(), L"WORDS", L"", L"",
                                               qiroRelCardinalityOneToMany, relation.out()));
    // A left outer join from texts keeps the texts without a partner. They come with an empty
    // VALUE and go into the map as "".
    EXPECT_OK(joinTables(texts.get(), relation.get(), qiroLeftOuterJoin, both.out()));
    EXPECT_OK(both->Search(nullptr, VARIANT_FALSE, rows.out()));
    std::map<std::wstring, std::string> dates;
    for (ComPtr<IRow> row; rows->NextRow(row.out()) == S_OK;) {
      const Variant date = valueOf(row.get(), L"said.VALUE");
      dates[valueOf(row.get(), L"texts.WORDS").text().str()] =
          date.isEmpty() ? "" : narrow(date.text().view());
    }
    return dates;
  }

  ComPtr<ITable> texts, saying;
};

TEST_F(WrittenTexts, AreTheSameDateOnEveryRoad) {
  createTables("DATETIME");
  expectInTables(kDates);
  for (const Date& each : kDates) {
    // A join compares the hour as written, so saying needs a row with that hour too: 08:30:15
    // beside the 06:30:15 that was stored for +02:00.
    if (*each.clock) put(*saying, fromUtf8(each.clock).c_str());
    // expectInTables took the refused texts out again. They return here so that the join is asked
    // about them as well and must find no partner.
    if (!*each.cell) put(*texts, each.text);
  }
  auto partners = joined();
  for (const Date& each : kDates) {
    SCOPED_TRACE(narrow(each.text));
    const std::string date = shown(each.cell);
    EXPECT_EQ(converted(each.text, VT_DATE), date);
    EXPECT_EQ(inParameter(each.text, L"GPDate"), date);
    // Texts that also read as numbers, such as "45443.5" or "20240705", are left out, because in
    // XML they would be taken for a date's number.
    if (converted(each.text, VT_R8).empty()) {  // documents have dates as numbers
      EXPECT_EQ(inXml(each.text, VT_DATE), date);
    }
    EXPECT_EQ(found(each.text), each.isYearFirst ? date : "");
    EXPECT_EQ(partners[each.text], !each.isYearFirst ? "" : *each.clock ? shown(each.clock) : date);
  }
}

TEST_F(WrittenTexts, AreTheSameTruthOnEveryRoad) {
  createTables("BOOLEAN");
  const RunningMessages running(messages.get());
  expectInTables(kTruths);
  // Append changes a number into a truth and says so. The accepted texts hold two numbers besides
  // 0 and 1, namely -1 and 2, and the message counts one.
  EXPECT_NE(told().find("1 value of 'VALUE' was neither 0 nor 1, and became 1"), std::string::npos) << told();
  for (const Truth& each : kTruths) {
    SCOPED_TRACE(narrow(each.text));
    const std::string cell = each.cell;
    // The same truth is spelled in three ways: "1" in a cell, "True" as the text of a value,
    // "true" in a parameter.
    const std::string word = cell.empty() ? "" : cell == "1" ? "True" : "False";
    EXPECT_EQ(converted(each.text, VT_BOOL), word);
    EXPECT_EQ(inXml(each.text, VT_BOOL), word);
    EXPECT_EQ(inParameter(each.text, L"GPBoolean"), cell.empty() ? "" : cell == "1" ? "true" : "false");
    EXPECT_EQ(found(each.text), cell);
  }
}

// So columns of files come that have digits alone.
TEST_F(WrittenTexts, AreDatesAlsoWhereTheyWereReadAsNumbers) {
  createTables("DATETIME");
  for (const auto& field : {makeField(L"WORDS", qiroFieldTypeInteger), largeNumberField(L"WORDS")}) {
    const std::wstring name = holdsLargeNumbers(field.get()) ? L"large" : L"numbers";
    // texts now points to the new table, which append() reads. The number field is at index 1
    // again, so put and the field map fit unchanged.
    texts = createTable(name.c_str(), makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), field}));
    EXPECT_OK(put(*texts, L"20240705"));
    EXPECT_OK(append()) << told();
    EXPECT_OK(put(*texts, L"2024"));
    // 20240705 still stands in front of 2024 in this table. As said() shows one row for each pass,
    // the failed append must leave nothing behind, not even the good row.
    EXPECT_LT(append(), 0);
  }
  EXPECT_EQ(said(), "2024-07-05T00:00:00.000Z\n2024-07-05T00:00:00.000Z\n");
}

// 1.250 beside 640 may be people: who appends them to numbers hears what became of them.
TEST_F(WrittenTexts, ThatMayBeThousandsBecomeDecimalsWithAWord) {
  createTables("DOUBLE");
  const RunningMessages running(messages.get());
  // None of these can be grouped thousands: 640 has no point, 0.125 begins with zero, 12.5 has one
  // digit behind the point and 1234.125 four before it. So no word is expected.
  for (const wchar_t* const text : {L"640", L"0.125", L"12.5", L"1234.125"}) EXPECT_OK(put(*texts, text));
  EXPECT_OK(append());
  EXPECT_EQ(told(), "");
  EXPECT_OK(put(*texts, L"1.250"));
  EXPECT_OK(append());
  // The four harmless texts are still in the table, which makes 1.250 the fifth row, and the count
  // stays at one.
  EXPECT_NE(told().find("1 value of 'WORDS' was read as decimals, and not as thousands: in row 5"),
            std::string::npos)
      << told();
}

class WrittenTextsOnServer : public Copies {
 protected:
  Kind kind() const override { return Kind::server; }
};

// A moment keeps its zone on the way, and a day is the one that is written.
TEST_F(WrittenTextsOnServer, AreWhatTheirColumnsHold) {
  ASSERT_EQ(
      ask("CREATE TABLE texts (id int PRIMARY KEY, at text, day text, paved text); "
          "INSERT INTO texts VALUES (1, '2024-07-05 08:30:15.5+02', '2016-12-31 23:59:60-08:00', 'yes'); "
          "CREATE TABLE said (id serial PRIMARY KEY, at timestamptz, day date, paved boolean)"),
      "");
  BaseArray<FieldMapObject*> records;
  const AutoCleanupFieldMapObject cleanup(records);
  // Field 0 is the id, which the server's serial column fills by itself. Fields 1 to 3 are at, day
  // and paved in both tables.
  for (const std::int32_t field : {1, 2, 3})
    records.Add(
        new FieldMapObject(L"", 0, field, field, false, false, qiroGPFieldMapMergeRuleFirst, L"", -1, -1));
  EXPECT_OK(GPPerformCopy(nullptr, open(L"texts").get(), nullptr, nullptr, open(L"said").get(), VARIANT_FALSE,
                          0, records, false, messages.get(), environments.get(), nullptr, nullptr))
      << told();
  // 08:30:15.5+02 is 06:30:15.5 in UTC. The day stays 2016-12-31, although 23:59:60-08:00 is
  // already 2017 in UTC.
  EXPECT_EQ(ask("SELECT at AT TIME ZONE 'UTC', day, paved FROM said"), "2024-07-05 06:30:15.5|2016-12-31|t");
}

}  // namespace
}  // namespace qiro::test
