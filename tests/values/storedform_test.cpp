// Every class of parameters, variables, domains, schemas and tables through copies, streams of each
// document release, XML, and damage.
#include "tests/support/storedform.h"

#include <gtest/gtest.h>

#include "platform/com/classid.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/domain.h"
#include "platform/text/variantvalue.h"
#include "tests/values/fixture.h"

namespace qiro {
namespace {

using namespace test;

// The texts are awkward on purpose: the first label holds a semicolon and apostrophes, and the
// second code is a number with an empty label.
ComPtr<IUnknown> codes() {
  const auto domain = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  domain->AddStringCode(L"ALL", L"everything; 'all'");
  domain->AddCode(valueOf(L"GPLong", L"7").get(), L"");
  return domain;
}

// Only the minimum is set, so the stored form has to cope with a maximum that was never given.
ComPtr<IUnknown> range() {
  const auto domain = create<IGPRangeDomain>(CLSID_GPRangeDomain);
  domain->putref_MinValue(valueOf(L"GPDouble", L"0.5").get());
  return domain;
}

ComPtr<IUnknown> schema() {
  const auto made = create<IGPSchema>(CLSID_GPSchema);
  made->put_CloneDependency(VARIANT_TRUE);
  return made;
}

// The value is a GPLong while the data type is GPDouble. A reader that took the one from the other
// would come back with different bytes.
ComPtr<IUnknown> variable() {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  made->put_Name(L"Größe");
  made->putref_Value(valueOf(L"GPLong", L"12").get());
  made->putref_DataType(type(L"GPDouble").get());
  made->put_Derived(VARIANT_TRUE);
  return made;
}

// Three records: the second has a quoted cell with the record separator in it and an empty last
// cell, the third an empty first cell.
ComPtr<IUnknown> table() { return valueTable({L"GPString", L"GPLong"}, L"a 1;'b; c' #;# 3"); }

// Just two cells are set, the farther one first, and they are of different types. The cells
// between them are never written.
ComPtr<IUnknown> dataTable() {
  const auto made = create<IGPDataTable>(CLSID_GPDataTable);
  made->SetValue(1, 2, valueOf(L"GPString", L"x y").get());
  made->SetValue(0, 0, valueOf(L"GPDouble", L"1.5").get());
  made->put_Metadata(Variant(L"about"));
  made->put_AlwaysReset(VARIANT_FALSE);
  return made;
}

// Sets the simple properties together with the objects that a parameter holds: type, value,
// domain, control and schema. Value and domain come from the builders above, so their awkward
// texts are stored nested as well.
ComPtr<IUnknown> parameter() {
  const auto made = create<IGPParameterEdit3>(CLSID_GPParameter);
  made->put_Name(L"in_table");
  made->put_DisplayName(L"Input table");
  made->put_Category(L"Data");
  made->put_Direction(qiroGPParameterDirectionOutput);
  made->put_ParameterType(qiroGPParameterTypeDerived);
  made->putref_DataType(type(L"GPValueTable").get());
  made->putref_Value(query<IGPValue>(table()).get());
  made->putref_Domain(query<IGPDomain>(codes()).get());
  made->AddDependency(L"one");
  made->AddDependency(L"two");
  // The same name goes in a second time, behind another one, so that order and repetition take
  // part in the comparison.
  made->AddDependency(L"one");
  made->put_Enabled(VARIANT_FALSE);
  made->put_ControlCLSID(makeUid(CLSID_Array).get());
  made->put_DefaultEnvironmentName(L"workspace");
  made->put_DisplayOrder(3);
  made->put_Altered(VARIANT_TRUE);
  made->putref_Schema(create<IGPSchema>(CLSID_GPSchema).get());
  made->put_SymbologyLayer(L"roads.lyr");
  return made;
}

// What is stored here is the name object of a data type, not the type itself.
ComPtr<IUnknown> typeName(const wchar_t* name) {
  ComPtr<IName> made;
  type(name)->get_FullName(made.out());
  return made;
}

// The columns of the member go with the list.
ComPtr<IUnknown> listOfTables() {
  const auto table = create<IGPValueTableType>(CLSID_GPValueTableType);
  table->AddDataType(dataTypeByName(L"Field").get(), L"Sort field", 30, nullptr);
  const auto list = create<IGPMultiValueType>(CLSID_GPMultiValueType);
  list->putref_MemberDataType(query<IGPDataType>(table).get());
  ComPtr<IName> name;
  query<IGPDataType>(list)->get_FullName(name.out());
  return name;
}

// An older release knows the list, and not what is in it.
ComPtr<IUnknown> listOfDataTables() {
  const auto list = create<IGPMultiValueType>(CLSID_GPMultiValueType);
  list->putref_MemberDataType(dataTypeByName(L"GPDataTable").get());
  ComPtr<IName> name;
  query<IGPDataType>(list)->get_FullName(name.out());
  return name;
}

// The same column as in listOfTables, but with a control and without a list around it.
ComPtr<IUnknown> tableWithControl() {
  const auto table = create<IGPValueTableType>(CLSID_GPValueTableType);
  table->AddDataType(dataTypeByName(L"Field").get(), L"Sort field", 30, makeUid(CLSID_Array).get());
  ComPtr<IName> name;
  query<IGPDataType>(table)->get_FullName(name.out());
  return name;
}

// Whose type and value lose the same column where a release knows no data tables.
ComPtr<IUnknown> parameterOfDataTables() {
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  for (const wchar_t* const name : {L"GPString", L"GPDataTable", L"GPLong"})
    columns->AddDataType(type(name).get(), name, 30, nullptr);
  // The data table stands in the middle, so that its loss moves the column behind it: a cell left
  // over would then meet the wrong type.
  const auto table = valueTable({L"GPString", L"GPDataTable", L"GPLong"}, L"a b 1;c d 2");
  const auto made = create<IGPParameterEdit3>(CLSID_GPParameter);
  made->put_Name(L"tables");
  made->putref_DataType(query<IGPDataType>(columns).get());
  made->putref_Value(query<IGPValue>(table).get());
  return made;
}

// The maker is a plain function pointer, so each test builds a fresh object and the lambdas in the
// list below must not capture anything.
struct Case {
  const char* name;
  ComPtr<IUnknown> (*make)();
  qiroTellixVersion since = qiroTellixVersion80;  // older documents hold nothing in its place
  // False demands that the XML round trip differs from the stored form. If the XML comes to hold
  // everything, the test fails until this flag is changed.
  bool isWholeInXml = true;
};
// GoogleTest prints the parameter with this when a test fails; without it the output would be a
// dump of bytes.
std::ostream& operator<<(std::ostream& out, const Case& c) { return out << c.name; }

class StoredForm : public ::testing::TestWithParam<Case> {};

TEST_P(StoredForm, ComesBackFromEveryRelease) {
  const auto object = GetParam().make();
  ASSERT_TRUE(object);
  // Goes up number by number, so each release in the range is tried, the first and the current one
  // included.
  for (int release = qiroTellixVersion80; release <= qiroTellixVersionCurrent; ++release) {
    const auto version = static_cast<qiroTellixVersion>(release);
    const Bytes bytes = storedForm(object.get(), version);
    HRESULT hr = S_OK;
    // S_OK with no object is a proper answer: the document holds nothing in that place. The result
    // code tells this from a failed read.
    const auto copy = fromStoredForm(bytes, &hr);
    ASSERT_EQ(hr, S_OK) << "release " << release;
    // A data table, known since 93, must come back empty from release 92 and as an object from 93
    // on.
    ASSERT_EQ(static_cast<bool>(copy), version >= GetParam().since) << "release " << release;
    if (!copy) continue;
    // Compares with the bytes of the same release and not with the object, since an older release
    // may drop parts. What it did keep must be written again without change.
    EXPECT_EQ(storedForm(copy.get(), version), bytes) << "release " << release;
  }
}

TEST(StoredTables, StayUsableWhereAReleaseKnowsNoDataTables) {
  for (int release = qiroTellixVersion80; release <= qiroTellixVersionCurrent; ++release) {
    const auto bytes = storedForm(parameterOfDataTables().get(), static_cast<qiroTellixVersion>(release));
    const auto read = query<IGPParameter>(fromStoredForm(bytes));
    ASSERT_TRUE(read) << release;
    ComPtr<IGPMessage> outcome;
    ComPtr<IGPValue> value;
    ComPtr<IGPDataType> type;
    read->get_Value(value.out()), read->get_DataType(type.out());
    // Before 93 the middle column goes with its cells: "a b 1;c d 2" reads "a 1;c 2".
    EXPECT_EQ(textOf(value.get()), release < qiroTellixVersion93 ? L"a 1;c 2" : L"a b 1;c d 2");
    // The type has to lose the same column as the value. If just one of them did, the columns
    // would no longer match here.
    ASSERT_EQ(type->ValidateValue(value.get(), nullptr, outcome.out()), S_OK);
    // Starts as true, so a call that leaves it unset fails the test.
    VARIANT_BOOL error = VARIANT_TRUE;
    outcome->IsError(&error);
    EXPECT_FALSE(error) << release;
    EXPECT_TRUE(areEqual(query<IUnknown>(cloneOf(value)), query<IUnknown>(value)));
  }
}

TEST_P(StoredForm, ComesBackFromXmlAndFromACopy) {
  const auto object = GetParam().make();
  const Bytes bytes = storedForm(object.get());
  const auto read = throughXml(object.get());
  EXPECT_EQ(storedForm(read.get()) == bytes, GetParam().isWholeInXml);
  // Ends the test for objects that cannot be cloned. Checks that do not concern copies belong
  // above this line.
  if (!query<IClone>(object)) return;
  const auto copy = cloneOf(object);
  ASSERT_TRUE(copy);
  EXPECT_FALSE(isSameObject(copy, object));
  EXPECT_EQ(storedForm(copy.get()), bytes);
  EXPECT_TRUE(areEqual(copy, object));
  // An object that is assigned to itself stays what it is.
  EXPECT_EQ(query<IClone>(object)->Assign(query<IClone>(object).get()), S_OK);
  // An Assign that cleared its target before reading the source would lose everything here, as
  // both are one object.
  EXPECT_EQ(storedForm(object.get()), bytes);
}

TEST_P(StoredForm, DamageIsHarmless) { expectDamageIsHarmless(storedForm(GetParam().make().get())); }

TEST_P(StoredForm, FailedWritesAreTold) { expectFailedWritesAreTold(GetParam().make().get()); }

// Each case runs through all tests of the fixture. Its name becomes part of the test name, so it
// must be unique and made of letters, digits and underscores. The list of data tables keeps the
// default release although its member is newer, because the list itself still comes back.
INSTANTIATE_TEST_SUITE_P(
    Values, StoredForm,
    ::testing::Values(Case{"Parameter", &parameter}, Case{"Variable", &variable},
                      Case{"Schema", &schema, qiroTellixVersion92, false}, Case{"CodedValueDomain", &codes},
                      Case{"RangeDomain", &range}, Case{"ValueTable", &table},
                      Case{"DataTable", &dataTable, qiroTellixVersion93},
                      Case{"ValueTableTypeName", [] { return typeName(L"GPValueTable"); }},
                      Case{"ListOfTablesTypeName", &listOfTables},
                      Case{"ListOfDataTablesTypeName", &listOfDataTables},
                      Case{"TableWithControlTypeName", &tableWithControl},
                      Case{"DataTableTypeName", [] { return typeName(L"GPDataTable"); },
                           qiroTellixVersion93}),
    [](const auto& test) { return test.param.name; });

}  // namespace
}  // namespace qiro
