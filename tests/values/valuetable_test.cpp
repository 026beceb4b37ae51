/*
 * Checks tables of values and the types that describe their columns, through text, records,
 * copies, stored documents and XML. Most tests build a table from column types and a text, change
 * it through its interface and read the whole table back as text. In that text semicolons part the
 * records, spaces part the cells, and # is an empty cell. Two small classes derived from the bases
 * let the tests call helpers meant for derived classes and copy by constructor. No test depends on
 * another, as each makes its own objects.
 */
#include <gtest/gtest.h>

#include "platform/com/classid.h"
#include "platform/geodatabase/name.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/serializer.h"
#include "qiro/values/gpvaluetablebase.h"
#include "qiro/values/gpvaluetabletypebase.h"
#include "tests/support/storedform.h"
#include "tests/values/fixture.h"

namespace qiro {
namespace {

using namespace test;

constexpr CLSID kTestTable = "{5C0B7B1E-2D0E-4B7D-9C39-6B0C1F3A7E01}"_guid;
constexpr DataTypeInfo kTestType{L"GPValueTable", L"Test Table", CLSID_GPValueTable, {}};

// The using declarations make these members of the base public, so that tests can call them
// directly.
class TestTable final : public Object<GPValueTableBase> {
 public:
  TestTable() : Object(kTestTable, L"GPValueTable") {}
  using GPValueTableBase::AddColumn;
  using GPValueTableBase::DeserializeDataTypes;
  using GPValueTableBase::DeserializeRecords;
  using GPValueTableBase::get_ColumnCount;
  using GPValueTableBase::GetRow;
  using GPValueTableBase::RemoveColumn;
  using GPValueTableBase::SerializeDataTypes;
  using GPValueTableBase::SerializeRecords;
};
class TestTableType final : public Object<GPValueTableTypeBase> {
 public:
  TestTableType() : Object(kTestType) {}
};

// Hides the function of the same name that the using directive brings in. That is why single
// values are read with test::textOf.
String textOf(IGPValueTable* table) { return test::textOf(query<IGPValue>(table)); }

// The message is read even when the call fails, because a failed text reports its error number
// there.
HRESULT setText(IGPValueTable* table, const wchar_t* text, std::int32_t* error = nullptr) {
  ComPtr<IGPMessage> message;
  const HRESULT hr = query<IGPValue>(table)->SetAsText(text, message.out());
  if (error) *error = errorOf(message);
  return hr;
}

TEST(ValueTable, HelpsDerivedClassesWithItsRecords) {
  const auto table = make<TestTable>();
  ComPtr<IArray> cells;
  std::int32_t count = 0;
  for (const wchar_t* const type : {L"GPString", L"GPLong"}) table->AddDataType(dataTypeByName(type).get());
  ASSERT_EQ(setText(table.get(), L"a 1;b 2"), S_OK);
  EXPECT_EQ(table->get_ColumnCount(&count), S_OK);
  EXPECT_EQ(count, 2);
  ASSERT_EQ(table->GetRow(1, cells.out()), S_OK);
  EXPECT_EQ(test::textOf(elementAt<IGPValue>(cells.get(), 1)), L"2");
  // Two records have the indexes 0 and 1, so 2 is the first one outside.
  EXPECT_EQ(table->GetRow(2, cells.out()), E_INVALIDARG);
  // Without its last cells a record is short, but whole again with new ones.
  EXPECT_EQ(table->RemoveColumn(1), S_OK);
  // The records now have one cell each, so column 1 cannot be set until AddColumn gives it back.
  // The old 1 and 2 do not return: the new cells are empty.
  EXPECT_EQ(table->SetValue(0, 1, nullptr), E_INVALIDARG);
  EXPECT_EQ(table->AddColumn(), S_OK);
  EXPECT_EQ(textOf(table.get()), L"a #;b #");
}

// A short record is filled up with empty cells, a lone # gives an empty table, and a semicolon at
// the end starts no further record. A cell that does not suit its column and a cell too many both
// give error 801.
TEST(ValueTable, ReadsWhatUsersType) {
  const struct {
    const wchar_t* text;
    const wchar_t* readsAs;
    std::int32_t error = 0;
  } cases[] = {
      {L"a 1;b 2", L"a 1;b 2"},
      {L" ( a 1 ) ", L"a 1"},
      {L"'b c' #", L"'b c' #"},
      {L"\"b c\" 7", L"'b c' 7"},
      {L"a", L"a #"},
      {L"#", L""},
      {L"# 3;", L"# 3"},
      // What was read before a record that does not fit stays.
      {L"a 1;b x", L"a 1", 801},
      {L"a 1;b 2 3", L"a 1", 801},
  };
  for (const auto& c : cases) {
    // The table starts with a record of its own, so each result also shows that the old content is
    // gone, even after a text that fails.
    const auto table = valueTable({L"GPString", L"GPLong"}, L"old 0");
    std::int32_t error = -1;
    EXPECT_EQ(SUCCEEDED(setText(table.get(), c.text, &error)), c.error == 0);
    EXPECT_EQ(error, c.error);
    EXPECT_EQ(textOf(table.get()), c.readsAs);
  }
  // With no columns a text is accepted and dropped; it does not count as a record with too many
  // cells.
  const auto withoutColumns = valueTable({});
  EXPECT_EQ(setText(withoutColumns.get(), L"a 1"), S_OK);
  EXPECT_EQ(textOf(withoutColumns.get()), L"");
}

TEST(ValueTable, AnyCellComesBackFromItsText) {
  const auto table = valueTable({L"GPString", L"GPString"});
  for (const wchar_t* text : {L"a;b", L"it's", L"'", L"(", L"x) (y", L"say \"x\"", L"'; '", L"\t"}) {
    const auto cell = valueOf(L"GPString", L"x");
    // The text is put into the cell directly, past the parser, so the table itself has to quote it
    // properly when it is written.
    query<IGPString>(cell)->put_Value(text);
    // The second cell shows where the first one ended: with wrong quoting it would be swallowed or
    // shifted.
    table->AddRecord(arrayOf({cell, valueOf(L"GPString", L"end")}).get());
  }
  const auto copy = valueTable({L"GPString", L"GPString"}, textOf(table.get()));
  EXPECT_TRUE(areEqual(copy, table));
  // Here a cell is itself a list or table whose text uses the same separators and quotes, so
  // quoting has to work on two levels.
  for (const wchar_t* kind : {L"GPMultiValue(GPString)", L"GPValueTable(GPString,GPLong)"}) {
    const auto lists = valueTable({kind, L"GPString"});
    lists->AddRecord(arrayOf({valueOf(kind, L"a;'b; c'"), valueOf(L"GPString", L"end")}).get());
    EXPECT_TRUE(areEqual(valueTable({kind, L"GPString"}, textOf(lists.get())), lists));
  }
}

TEST(ValueTable, RecordsKeepOneCellAColumn) {
  const auto table = valueTable({L"GPString"}, L"a;b");
  table->AddDataType(type(L"GPLong").get());
  // Of the three cells the first fits, the null one becomes an empty cell, and the third is
  // dropped because there are two columns.
  table->InsertRecord(1, arrayOf({valueOf(L"GPString", L"c"), nullptr, valueOf(L"GPLong", L"9")}).get());
  table->AddRecord(nullptr);
  EXPECT_EQ(textOf(table.get()), L"a #;c #;b #;# #");
  ComPtr<IGPValue> cell;
  ASSERT_EQ(table->GetValue(1, 1, cell.out()), S_OK);
  // An empty cell is still an object of its column's type, not null.
  EXPECT_TRUE(query<IGPLong>(cell));

  // The last record becomes "d 4". Removing the first column then takes the first cell of each
  // record, which leaves "#;#;#;4".
  table->ReplaceRecord(3, arrayOf({valueOf(L"GPString", L"d"), valueOf(L"GPLong", L"4")}).get());
  table->RemoveDataType(0);
  EXPECT_EQ(textOf(table.get()), L"#;#;#;4");
  // Four records and one column are left, so record 4 and column 1 are each just past the end.
  for (const auto& [record, column] : {std::pair{4, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
    EXPECT_TRUE(FAILED(table->GetValue(record, column, cell.out())));
    EXPECT_TRUE(FAILED(table->SetValue(record, column, nullptr)));
  }
}

// The cell is found by the value object that GetValue handed out. In the second column it is
// merely emptied, "b 2" becoming "b #"; in the first the whole record "a 1" goes. A value no
// longer in the table gives E_FAIL.
TEST(ValueTable, ARemovedValueTakesItsRecordOnlyFromTheFirstColumn) {
  const auto table = valueTable({L"GPString", L"GPLong"}, L"a 1;b 2");
  ComPtr<IGPValue> first, second;
  table->GetValue(0, 0, first.out());
  table->GetValue(1, 1, second.out());
  EXPECT_EQ(table->RemoveValue(second.get()), S_OK);
  EXPECT_EQ(textOf(table.get()), L"a 1;b #");
  EXPECT_EQ(table->RemoveValue(first.get()), S_OK);
  EXPECT_EQ(textOf(table.get()), L"b #");
  EXPECT_EQ(table->RemoveValue(first.get()), E_FAIL);
}

TEST(ValueTable, CopiesHaveListsOfTheirOwn) {
  const auto table = make<TestTable>();
  table->AddDataType(type(L"GPString").get());
  table->AddRecord(arrayOf({valueOf(L"GPString", L"a")}).get());
  {
    // The block releases the copy before the original is read, so a list shared by both would show
    // up in the text below.
    const auto copy = make<TestTable>(*table);
    copy->AddDataType(type(L"GPLong").get());
    copy->AddRecord(nullptr);
    EXPECT_EQ(textOf(copy.get()), L"a #;# #");
  }
  EXPECT_EQ(textOf(table.get()), L"a");
}

TEST(ValueTable, CopiesShareModelVariablesAlone) {
  const auto table = valueTable({L"GPString", L"GPString"}, L"a b");
  const auto variable = query<IGPValue>(create<IGPVariable>(CLSID_GPVariable));
  table->SetValue(0, 1, variable.get());
  const auto copy = cloneOf(table);
  for (std::int32_t column = 0; column < 2; ++column) {
    ComPtr<IGPValue> mine, theirs;
    table->GetValue(0, column, mine.out());
    copy->GetValue(0, column, theirs.out());
    // The plain string in column 0 is cloned, while the variable in column 1 is the same object in
    // both tables.
    EXPECT_EQ(isSameObject(mine, theirs), column == 1);
  }
}

TEST(ValueTable, AColumnThatAReleaseDoesNotKnowGoesWithItsCells) {
  const auto table = valueTable({L"GPString", L"GPDataTable", L"GPLong"}, L"a x 1;b # 2");
  // If the type went without its cells, the x would slide under GPLong. Both must go together for
  // "a x 1;b # 2" to read "a 1;b 2".
  const auto old = query<IGPValueTable>(fromStoredForm(storedForm(table.get(), qiroTellixVersion90)));
  ASSERT_TRUE(old);
  EXPECT_EQ(textOf(old.get()), L"a 1;b 2");
}

TEST(ValueTable, RecordsWithoutColumnsDoNotFillTheMemory) {
  const auto table = valueTable({L"GPString"}, L"a;b");
  table->RemoveDataType(0);
  EXPECT_EQ(textOf(table.get()), L";");
  Bytes bytes = storedForm(table.get());
  EXPECT_EQ(textOf(query<IGPValueTable>(fromStoredForm(bytes)).get()), L";");
  // The count of records is what stands last.
  bytes.back() = 0x7F;
  // Records without cells take no bytes of their own, so the end of the stream cannot stop a
  // reader that believes a huge count. It has to refuse the count itself.
  EXPECT_FALSE(fromStoredForm(bytes));
}

TEST(ValueTable, AnXmlThatCannotBeReadIsAFailure) {
  String xml;
  ASSERT_EQ(objectToXml(valueTable({L"GPString"}, L"a").get(), L"Table", xml), S_OK);
  for (const wchar_t* part :
       {L"ArrayOfGPDataTypeName\"", L"ArrayOfArrayOfGPValue\"", L"GPString\"", L"GPString<"}) {
    String damaged = xml;
    // Each part is spoilt alone in a fresh copy of the XML. The count must be above zero, or
    // nothing was damaged and the check below would prove nothing.
    ASSERT_GT(damaged.Replace(std::wstring_view(part), L"No" + std::wstring(part)), 0);
    ComPtr<IUnknown> object;
    EXPECT_TRUE(FAILED(objectFromXml(damaged, object.out())));
  }
}

TEST(ValueTable, DerivedClassesMayAskForNothing) {
  const auto table = make<TestTable>();
  EXPECT_EQ(table->SerializeDataTypes(nullptr), E_POINTER);
  EXPECT_EQ(table->SerializeRecords(nullptr), E_POINTER);
  EXPECT_EQ(table->DeserializeDataTypes(nullptr), E_POINTER);
  EXPECT_EQ(table->DeserializeRecords(nullptr), E_POINTER);
  EXPECT_EQ(table->get_ColumnCount(nullptr), E_POINTER);
  // The table has no record 0 either, so E_POINTER shows that the pointer is tested before the
  // index.
  EXPECT_EQ(table->GetRow(0, nullptr), E_POINTER);
}

TEST(ValueTableType, DescribesItsColumnsAndMakesTables) {
  const auto made = make<TestTableType>();
  made->AddDataType(type(L"GPString").get(), L"Name", 0, nullptr);
  made->AddDataType(type(L"GPLong").get(), L"Rank", 7, makeUid(CLSID_Array).get());
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(made->get_FullName(name.out()), S_OK);
  // The name goes through its stored form before it is opened, so the copy checked below has its
  // columns from the bytes alone.
  name = query<IName>(fromStoredForm(storedForm(name.get())));
  ASSERT_EQ(name->Open(opened.out()), S_OK);
  const auto copy = query<IGPValueTableType>(opened);
  for (IGPValueTableType* const table : {static_cast<IGPValueTableType*>(made.get()), copy.get()}) {
    BString label;
    std::int32_t first = 0, second = 0;
    ComPtr<IUID> control;
    table->get_Width(0, &first), table->get_Width(1, &second);
    table->get_DisplayName(1, label.out());
    table->get_ControlCLSID(1, control.out());
    // A width of 0 is answered as 20, while the 7 of the other column stays as given.
    EXPECT_EQ(first, 20);
    EXPECT_EQ(second, 7);
    EXPECT_EQ(label, L"Rank");
    EXPECT_EQ(guidOf(control.get()), CLSID_Array);
    EXPECT_TRUE(FAILED(table->get_Width(2, &first)));
    EXPECT_TRUE(FAILED(table->get_DisplayName(-1, label.out())));
  }
  ComPtr<IGPValue> value;
  ASSERT_EQ(made->CreateValue(L"a 1;b 2", value.out()), S_OK);
  EXPECT_EQ(test::textOf(value), L"a 1;b 2");
  EXPECT_TRUE(FAILED(made->CreateValue(L"a x", value.out())));
  // The variable held the table of the call before; a failed call must leave it null.
  EXPECT_FALSE(value);
  // The type that a table answers has its columns.
  ComPtr<IGPDataType> own;
  std::int32_t count = 0;
  ASSERT_EQ(query<IGPValue>(valueTable({L"GPLong", L"GPLong"}))->get_DataType(own.out()), S_OK);
  query<IGPValueTableType>(own)->get_Count(&count);
  EXPECT_EQ(count, 2);
}

TEST(ValueTableType, CopiesHaveColumnsOfTheirOwn) {
  const auto made = make<TestTableType>();
  made->AddDataType(type(L"GPString").get(), L"Name", 5, nullptr);
  const auto copy = make<TestTableType>(*made);
  copy->AddDataType(type(L"GPLong").get(), L"Rank", 5, nullptr);
  std::int32_t count = 0;
  made->get_Count(&count);
  EXPECT_EQ(count, 1);
  // Assigned columns come behind those that are there.
  EXPECT_EQ(copy->Assign(made.get()), S_OK);
  copy->get_Count(&count);
  // One column copied by the constructor, one added and one assigned make three, as Assign does
  // not clear the list first.
  EXPECT_EQ(count, 3);
}

TEST(ValueTableType, TestsTypesAndValuesColumnByColumn) {
  const auto made = make<TestTableType>();
  ComPtr<IGPMessage> message;
  EXPECT_EQ(made->ValidateDataType(type(L"GPLong").get(), message.out()), S_OK);
  // The call returns S_OK although the message bears an error, so callers have to read the message
  // too.
  EXPECT_EQ(errorOf(message), 1);
  made->AddDataType(type(L"GPLong").get(), L"Rank", 5, nullptr);
  EXPECT_EQ(made->ValidateDataType(type(L"GPLong").get(), message.out()), S_OK);
  EXPECT_EQ(errorOf(message), 0);
  made->AddDataType(type(L"GPString").get(), L"Name", 5, nullptr);
  // S_FALSE counts as success for SUCCEEDED, so a caller must compare with S_OK to notice the
  // mismatch.
  EXPECT_EQ(made->ValidateDataType(type(L"GPValueTable").get(), message.out()), S_FALSE);

  made->ValidateValue(query<IGPValue>(valueTable({L"GPLong", L"GPString"}, L"1 a;2 b;3 c")).get(), nullptr,
                      message.out());
  // The outcome is nested: one message for each of the three records, and in each of them one for
  // each of the two columns.
  const auto records = query<IGPMessages>(message);
  std::int32_t count = 0;
  ASSERT_TRUE(records);
  records->get_Count(&count);
  EXPECT_EQ(count, 3);
  ComPtr<IGPMessage> record;
  records->get_Message(2, record.out());
  query<IGPMessages>(record)->get_Count(&count);
  EXPECT_EQ(count, 2);
  VARIANT_BOOL wrong = VARIANT_TRUE;
  message->IsError(&wrong);
  EXPECT_FALSE(wrong);
  made->ValidateValue(query<IGPValue>(valueTable({L"GPDate", L"GPString"}, L"2001-02-03 a")).get(), nullptr,
                      message.out());
  message->IsError(&wrong);
  // The wrong date column is noted deep inside, yet the outermost message must answer that there
  // is an error.
  EXPECT_TRUE(wrong);
}

}  // namespace
}  // namespace qiro
