/*
 * Drives a data table through a small derived class with a trivial record format, and through the
 * GPDataTable data type. Text enters by SetAsText, is cut into records at semicolons and goes
 * record by record to ParseRecordText; reading it back runs the other way through
 * FormatRecordText. Around that path the tests check the cell grid, copies, comparison, the XML
 * form and the binary stream, and then how the data type judges values and what its name object
 * opens.
 */
#include <gtest/gtest.h>

#include "platform/com/classid.h"
#include "platform/geodatabase/name.h"
#include "platform/text/variantvalue.h"
#include "qiro/values/gpdatatablebase.h"
#include "qiro/values/gpdatatabletypebase.h"
#include "tests/support/storedform.h"
#include "tests/values/fixture.h"

namespace qiro {
namespace {

using namespace test;

constexpr CLSID kTestTable = "{5C0B7B1E-2D0E-4B7D-9C39-6B0C1F3A7E02}"_guid;

// A record is one text in its second cell; "bad" is none.
class TestTable final : public Object<GPDataTableBase> {
 public:
  TestTable() : Object(kTestTable, L"TestTable") {}
  // Log of the two hooks below: the text of a SetAsText call is appended as it came, a metadata
  // change adds "!". A test can so see which hook ran and in what order.
  String told;

 protected:
  // The text "b" becomes the cells {null, b}. For "bad" the cells stay untouched and a failure
  // comes back, which stops a parse in the middle of a table.
  HRESULT ParseRecordText(std::int32_t, const String& text, IArray** cells) override {
    return text == L"bad" ? E_ACCESSDENIED : arrayOf({nullptr, valueOf(L"GPString", text)}).copyTo(cells);
  }
  HRESULT FormatRecordText(std::int32_t, IArray* cells, String& text) override {
    text = textOf(elementAt<IGPValue>(cells, 1));
    return S_OK;
  }
  void OnSetAsText(const String& text) override { told += text; }
  void OnMetadataChanged() override { told += L"!"; }
};

// The result and message of SetAsText are dropped, so a test that is about a failure has to call
// SetAsText itself.
ComPtr<TestTable> table(const wchar_t* text) {
  const auto made = make<TestTable>();
  ComPtr<IGPMessage> message;
  made->SetAsText(text, message.out());
  return made;
}

// This overload hides the helper of the same name that the using directive brings in. Hence the
// qualified call, here and wherever a plain IGPValue is read in these tests.
String textOf(const ComPtr<TestTable>& table) { return test::textOf(ComPtr<IGPValue>(table)); }

// Its own class reads it again.
TEST(DataTable, IsWrittenAsXmlUnderItsOwnType) {
  const auto known = registerClass<TestTable>(kTestTable, L"tests.TestTable");
  const XmlTypeRegistration type(L"TestTable", kTestTable);
  const auto made = table(L"one;two");
  const auto read = query<IGPDataTable>(throughXml(made->unknown()));
  // Another table class would also answer to IGPDataTable; the cast proves that the concrete class
  // came back.
  EXPECT_TRUE(dynamic_cast<TestTable*>(read.get()));
}

TEST(DataTable, GrowsWithTheCellsThatAreSet) {
  const auto made = make<TestTable>();
  const auto value = valueOf(L"GPString", L"x");
  // Indexes count from zero, so setting record 2, column 3 of an empty table makes 3 records of 4
  // columns, with null in the cells nobody set.
  EXPECT_EQ(made->SetValue(2, 3, value.get()), S_OK);
  std::int32_t columns = 0, records = 0;
  made->get_ColumnCount(&columns), made->get_RecordCount(&records);
  EXPECT_EQ(columns, 4);
  EXPECT_EQ(records, 3);
  ComPtr<IGPValue> cell = value;
  EXPECT_EQ(made->GetValue(0, 3, cell.out()), S_OK);
  EXPECT_FALSE(cell);
  EXPECT_EQ(made->GetValue(2, 3, cell.out()), S_OK);
  EXPECT_EQ(cell, value);
  // With 3 records and 4 columns, column 4 and record 3 are the first ones past the end. GetValue
  // refuses them, while SetValue grows the table and refuses negative indexes.
  for (const auto& [record, column] : {std::pair{2, 4}, {3, 0}, {-1, 0}, {0, -1}})
    EXPECT_EQ(made->GetValue(record, column, cell.out()), E_INVALIDARG);
  EXPECT_EQ(made->SetValue(-1, 0, nullptr), E_INVALIDARG);

  VARIANT_BOOL empty = VARIANT_TRUE;
  // Empty leaves the three records in place, so the table still counts as not empty; Clear is what
  // drops them.
  made->Empty(), made->IsEmpty(&empty), made->get_RecordCount(&records);
  EXPECT_FALSE(empty);
  EXPECT_EQ(records, 3);
  made->Clear(), made->IsEmpty(&empty), made->get_RecordCount(&records);
  EXPECT_TRUE(empty);
  EXPECT_EQ(records, 0);
}

TEST(DataTable, ReadsRecordsUntilOneDoesNotFit) {
  const auto made = table(L"(a b;c)");
  EXPECT_EQ(textOf(made), L"a b;c");
  EXPECT_EQ(made->told, L"(a b;c)");
  ComPtr<IGPMessage> message;
  BString description;
  // "d" is stored, "bad" fails and "e" is not reached. The code from ParseRecordText comes back
  // both as the result and in the message.
  EXPECT_EQ(made->SetAsText(L"d;bad;e", message.out()), E_ACCESSDENIED);
  EXPECT_EQ(errorOf(message), E_ACCESSDENIED);
  message->get_Description(description.out());
  EXPECT_EQ(description, L"Set as text failed");
  // The old records are gone, "d" stays, and the refused record remains as one that formats to an
  // empty text.
  EXPECT_EQ(textOf(made), L"d;");
}

TEST(DataTable, CopiesHaveListsOfTheirOwn) {
  const auto made = table(L"a;b");
  {
    // The block ends the copy's life before the original is read, so a list that was shared, or
    // released along with the copy, would show up in the text below.
    const auto copy = make<TestTable>(*made);
    copy->SetValue(0, 1, valueOf(L"GPString", L"other").get());
    copy->SetValue(5, 1, nullptr);
  }
  EXPECT_EQ(textOf(made), L"a;b");
}

TEST(DataTable, ComparesMetadataAsBytes) {
  // Only index 1 is written and the vector starts zeroed, so bytes(1) is {0, 1} and bytes(2) is
  // {0, 2}: the arrays differ in their last byte alone.
  const auto bytes = [](std::uint8_t last) {
    Variant value;
    value.vt = VT_ARRAY | VT_UI1, value.parray = SafeArrayCreateVector(VT_UI1, 0, 2);
    const std::int32_t index = 1;
    SafeArrayPutElement(value.parray, &index, &last);
    return value;
  };
  // The plain numbers 1 and 2 compare equal, as their value does not count outside a byte array.
  // An empty value against a number, or bytes against a number, does differ.
  const struct {
    Variant mine, theirs;
    bool equal;
  } cases[] = {
      {{}, {}, true},       {{}, 1, false}, {bytes(1), bytes(1), true}, {bytes(1), bytes(2), false},
      {bytes(1), 1, false}, {1, 2, true},
  };
  for (const auto& c : cases) {
    const auto a = table(L"a"), b = table(L"a");
    a->put_Metadata(c.mine), b->put_Metadata(c.theirs);
    EXPECT_EQ(areEqual(ComPtr<IGPValue>(a), ComPtr<IGPValue>(b)), c.equal);
  }
  const auto a = table(L"a"), b = table(L"a");
  b->put_AlwaysReset(VARIANT_FALSE);
  EXPECT_FALSE(areEqual(ComPtr<IGPValue>(a), ComPtr<IGPValue>(b)));
}

// The first version of the stream, without metadata: version, the base's version and flag, counts, cells.
TEST(DataTable, ReadsItsFirstVersionAndRefusesLaterOnes) {
  // Two cells are written whatever the counts claim, so a test can make the counts alone disagree
  // with the data.
  const auto streamed = [](short version, std::int32_t columns, std::int32_t records) {
    ComPtr<IStream> stream;
    CreateMemoryStream(stream.out());
    for (const short word : {version, short{1}, short{0}}) KelStreamWrite(stream.get(), word);
    KelStreamWrite(stream.get(), columns);
    KelStreamWrite(stream.get(), records);
    SaveObject(valueOf(L"GPString", L"a").get(), stream.get(), false);
    SaveObject(valueOf(L"GPString", L"b").get(), stream.get(), false);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    return stream;
  };
  const auto made = table(L"old");
  made->put_AlwaysReset(VARIANT_FALSE);
  EXPECT_EQ(made->Load(streamed(1, 2, 1).get()), S_OK);
  // "a" went to column 0, which FormatRecordText does not show, and "b" to column 1. Nothing of
  // "old" is left.
  EXPECT_EQ(textOf(made), L"b");
  VARIANT_BOOL reset = VARIANT_TRUE;
  made->get_AlwaysReset(&reset);
  EXPECT_FALSE(reset);
  EXPECT_EQ(made->Load(streamed(3, 2, 1).get()), E_FAIL);
  // The counts promise far more cells than the two in the stream, and Load has to end with an
  // error.
  EXPECT_EQ(made->Load(streamed(1, 2, 0x7FFFFFFF).get()), E_FAIL);
  // Records without columns hold nothing.
  EXPECT_EQ(made->Load(streamed(1, 0, 0x7FFFFFFF).get()), S_OK);
  EXPECT_EQ(textOf(made), L"");
}

TEST(DataTableType, TakesTablesWithRecords) {
  const auto made = type(L"GPDataTable");
  ComPtr<IGPMessage> message;
  ComPtr<IGPValue> value;
  ASSERT_EQ(made->CreateValue(L"(a 'b c';d)", value.out()), S_OK);
  EXPECT_EQ(test::textOf(value), L"a 'b c';d");
  EXPECT_EQ(made->ValidateValue(value.get(), nullptr, message.out()), S_OK);
  EXPECT_EQ(errorOf(message), 0);
  query<IGPDataTable>(value)->put_Metadata(Variant());
  // A table without records and a value of another type are both turned down. ValidateValue still
  // returns S_OK; the refusal is told by the message alone, with code 1.
  for (const auto& wrong :
       {query<IGPValue>(create<IGPDataTable>(CLSID_GPDataTable)), valueOf(L"GPLong", L"1")}) {
    EXPECT_EQ(made->ValidateValue(wrong.get(), nullptr, message.out()), S_OK);
    EXPECT_EQ(errorOf(message), 1);
  }
  EXPECT_EQ(made->ValidateDataType(type(L"GPDataTable").get(), message.out()), S_OK);
  EXPECT_EQ(errorOf(message), 0);
  EXPECT_EQ(made->ValidateDataType(type(L"GPLong").get(), message.out()), S_OK);
  EXPECT_EQ(errorOf(message), 1);
  const auto clone = query<IClone>(made);
  EXPECT_EQ(clone->Assign(query<IClone>(type(L"GPDataTable")).get()), S_OK);
  EXPECT_EQ(clone->Assign(query<IClone>(type(L"GPLong")).get()), E_INVALIDARG);
}

TEST(DataTableType, ItsNameOpensIt) {
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  ASSERT_EQ(type(L"GPDataTable")->get_FullName(name.out()), S_OK);
  EXPECT_EQ(name->Open(opened.out()), S_OK);
  EXPECT_EQ(dataTypeName(query<IGPDataType>(opened).get()), L"GPDataTable");
  const auto described = query<IGPName>(name);
  BString text;
  // S_FALSE is a success code, so a caller that tests for failure alone would not notice that the
  // name was left as it was.
  EXPECT_EQ(described->put_Name(L"other"), S_FALSE);
  described->get_Name(text.out());
  EXPECT_EQ(text, L"GPDataTable");
}

}  // namespace
}  // namespace qiro
