// Parameters, and what they hold: variables, domains and schemas.
#include <gtest/gtest.h>

#include "platform/com/classid.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/text/variantvalue.h"
#include "qiro/values/gpdomain.h"
#include "qiro/values/gpschemabase.h"
#include "qiro/values/gpvariablebase.h"
#include "tests/support/environment.h"
#include "tests/support/storedform.h"
#include "tests/values/fixture.h"

namespace qiro {
namespace {

using namespace test;

// Three interfaces of one object: whatever is set through edit is read through get and stored
// through stream. Members are initialised in the order of declaration, so edit has to come first.
struct Parameter {
  ComPtr<IGPParameterEdit3> edit = create<IGPParameterEdit3>(CLSID_GPParameter);
  ComPtr<IGPParameter3> get = query<IGPParameter3>(edit);
  ComPtr<IPersistStream> stream = query<IPersistStream>(edit);
};

// Reads the enumerator until Next returns something other than S_OK. A parameter that gives no
// enumerator yields an empty list.
std::vector<String> dependenciesOf(IGPParameter* parameter) {
  std::vector<String> found;
  ComPtr<IEnumBSTR> names;
  BString name;
  parameter->get_ParameterDependencies(names.out());
  while (names && names->Next(name.out()) == S_OK) found.emplace_back(name.c_str());
  return found;
}

TEST(Parameter, AManagedOneIsNeverAltered) {
  Parameter managed, plain;
  managed.edit->put_Altered(VARIANT_TRUE);
  EXPECT_FALSE(areEqual(managed.edit, plain.edit));
  // Managing the parameter also takes back the altered state set before. The two still differ, now
  // because one is managed and the other is not.
  managed.edit->put_Managed(VARIANT_TRUE);
  VARIANT_BOOL altered = VARIANT_TRUE;
  managed.get->get_Altered(&altered);
  EXPECT_FALSE(altered);
  EXPECT_FALSE(areEqual(managed.edit, plain.edit));
  plain.edit->put_Managed(VARIANT_TRUE);
  // Once both are managed they are equal, so nothing of the earlier altered state is left to
  // compare.
  EXPECT_TRUE(areEqual(managed.edit, plain.edit));
}

TEST(Parameter, IsEqualWhateverTheCaseOfItsNamesAndItsState) {
  Parameter a, b;
  a.edit->put_Name(L"In"), b.edit->put_Name(L"IN");
  a.edit->put_Category(L"x"), b.edit->put_Category(L"X");
  // Being disabled and having a dependency play no part in the comparison, unlike the value set
  // further down.
  a.edit->put_Enabled(VARIANT_FALSE);
  a.edit->AddDependency(L"other");
  EXPECT_TRUE(areEqual(a.edit, b.edit));
  a.edit->putref_Value(valueOf(L"GPLong", L"1").get());
  EXPECT_FALSE(areEqual(a.edit, b.edit));
  // Two separate objects with the same content: values are compared by what they hold, not by
  // identity.
  b.edit->putref_Value(valueOf(L"GPLong", L"1").get());
  EXPECT_TRUE(areEqual(a.edit, b.edit));
}

// Variables belong to their model: a copied list holds the same ones.
TEST(Parameter, AListOfVariablesIsCopied) {
  Parameter original;
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->putref_Value(valueOf(L"GPLong", L"1").get());
  // Setting a value marks the variable as modified.
  EXPECT_EQ(query<IPersistStream>(variable)->IsDirty(), S_OK);
  list->putref_MemberDataType(dataTypeByName(L"GPLong").get());
  list->AddValue(query<IGPValue>(variable).get());
  original.edit->putref_Value(query<IGPValue>(list).get());
  ComPtr<IGPValue> held, member;
  query<IGPParameter>(cloneOf(original.edit))->get_Value(held.out());
  ASSERT_TRUE(query<IGPMultiValue>(held));
  query<IGPMultiValue>(held)->get_Value(0, member.out());
  // The clone's list hands out the very same variable object, not a copy of it.
  EXPECT_TRUE(isSameObject(member, variable));

  const auto texts = create<IGPMultiValue>(CLSID_GPMultiValue),
             numbers = create<IGPMultiValue>(CLSID_GPMultiValue);
  texts->putref_MemberDataType(dataTypeByName(L"GPString").get());
  numbers->putref_MemberDataType(dataTypeByName(L"GPLong").get());
  // Both lists are empty, so the member type alone makes them different.
  EXPECT_FALSE(areEqual(texts, numbers));
}

TEST(Parameter, KeepsDependenciesInOrderAndIgnoresEmptyNames) {
  Parameter made;
  // An empty name is accepted without an error but not stored, and the parameter is not marked as
  // modified by it.
  EXPECT_EQ(made.edit->AddDependency(L""), S_OK);
  EXPECT_EQ(made.stream->IsDirty(), S_FALSE);
  // The repeated "b" is kept, since the list is neither sorted nor freed of duplicates.
  for (const wchar_t* name : {L"b", L"a", L"b"}) made.edit->AddDependency(name);
  EXPECT_EQ(made.stream->IsDirty(), S_OK);
  EXPECT_EQ(dependenciesOf(made.get.get()), (std::vector<String>{L"b", L"a", L"b"}));
  ComPtr<IEnumBSTR> own;
  made.get->get_ParameterDependencies(own.out());
  // The parameter gets an enumerator over its own names. Clearing the list before reading it could
  // lose them, so three names must still be there afterwards.
  made.edit->put_ParameterDependencies(own.get());
  EXPECT_EQ(dependenciesOf(made.get.get()).size(), 3U);
  made.edit->put_ParameterDependencies(nullptr);
  EXPECT_TRUE(dependenciesOf(made.get.get()).empty());
}

TEST(Parameter, CopiesShareTypesAndVariablesAlone) {
  Parameter made;
  const auto variable = query<IGPValue>(create<IGPVariable>(CLSID_GPVariable));
  // An ordinary value and a variable take opposite paths: the clone gets a value of its own with
  // the same text, but it shares the variable. The data type is shared in both cases.
  for (const auto& value : {valueOf(L"GPLong", L"1"), variable}) {
    const auto kind = type(L"GPLong");
    made.edit->putref_Value(value.get());
    made.edit->putref_DataType(kind.get());
    const auto copy = cloneOf(made.get);
    ComPtr<IGPValue> copied;
    ComPtr<IGPDataType> copiedKind;
    copy->get_Value(copied.out()), copy->get_DataType(copiedKind.out());
    EXPECT_EQ(textOf(copied), textOf(value));
    EXPECT_EQ(isSameObject(copied, value), value == variable);
    EXPECT_EQ(copiedKind, kind);
  }
}

// The first version ends after the default environment's name.
TEST(Parameter, ReadsItsFirstVersion) {
  Parameter made;
  // These four properties are set beforehand to show what Load does with those that the first
  // version lacks. The category keeps its value, while the layer is emptied, the order returns to
  // -1 and the parameter is no longer managed.
  made.edit->put_Category(L"kept");
  made.edit->put_DisplayOrder(7);
  made.edit->put_Managed(VARIANT_TRUE);
  made.edit->put_SymbologyLayer(L"gone");
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  // The writes below follow the order in which Load reads, and nothing in the stream names its
  // parts. Changing the order or the width of one of them would shift everything after it.
  KelStreamWrite(stream.get(), short{1});
  WriteString(stream.get(), L"name"), WriteString(stream.get(), L"shown");
  KelStreamWrite(stream.get(), std::int32_t{1});  // direction
  SaveObject(nullptr, stream.get(), false);       // data type
  for (const std::int32_t number : {2, 0}) KelStreamWrite(stream.get(), number);
  SaveObject(nullptr, stream.get(), false);  // domain
  KelStreamWrite(stream.get(), VARIANT_TRUE);
  SaveObject(valueOf(L"GPLong", L"5").get(), stream.get(), false);
  KelStreamWrite(stream.get(), CLSID_NULL);
  WriteString(stream.get(), L"workspace");
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ASSERT_EQ(made.stream->Load(stream.get()), S_OK);

  BString category, layer;
  std::int32_t order = 0;
  VARIANT_BOOL managed = VARIANT_TRUE;
  ComPtr<IGPDataType> kind;
  made.get->get_Category(category.out()), made.get->get_SymbologyLayer(layer.out());
  made.get->get_DisplayOrder(&order), made.get->get_Managed(&managed), made.get->get_DataType(kind.out());
  EXPECT_EQ(category, L"kept");
  EXPECT_EQ(layer, L"");
  EXPECT_EQ(order, -1);
  EXPECT_FALSE(managed);
  // A parameter that was stored without a type has its value's.
  EXPECT_EQ(dataTypeName(kind.get()), L"GPLong");
}

TEST(Variable, GivesCopiesOfItsValue) {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  ComPtr<IGPValue> first, second;
  // A variable without a value answers S_OK with a null pointer, so callers have to check the
  // pointer as well as the result.
  EXPECT_EQ(made->get_Value(first.out()), S_OK);
  EXPECT_FALSE(first);
  made->putref_Value(valueOf(L"GPLong", L"1").get());
  made->get_Value(first.out());
  // Changes the copy that was handed out. If it were the variable's own object, the second reading
  // would give 2.
  query<IGPLong>(first)->put_Value(2);
  made->get_Value(second.out());
  EXPECT_EQ(textOf(second), L"1");
}

TEST(Variable, GetsATypeWhenItWasStoredWithoutOne) {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  // Sends the variable through its stored form and asks the loaded object for its type; no type is
  // ever set on the one stored. Without a value the answer is GPVariant, with one it is the type
  // of that value.
  const auto typeAfterLoading = [&] {
    ComPtr<IGPDataType> kind;
    query<IGPVariable>(fromStoredForm(storedForm(made.get())))->get_DataType(kind.out());
    return dataTypeName(kind.get());
  };
  EXPECT_EQ(typeAfterLoading(), L"GPVariant");
  made->putref_Value(valueOf(L"GPLong", L"1").get());
  EXPECT_EQ(typeAfterLoading(), L"GPLong");
}

// Holds another value and hands it out itself, so that variables can hold variables.
class Holder final : public Object<GPVariableBase, IGPValue> {
 public:
  explicit Holder(ComPtr<IGPValue> held) : held_(std::move(held)) {}
  // Hands out the held object itself and not a copy, so the domain test can compare by identity.
  HRESULT get_Value(IGPValue** value) override { return held_.copyTo(value); }
  HRESULT get_DataType(IGPDataType** type) override { return GPVariableBase::get_DataType(type); }
  HRESULT GetClassID(CLSID*) override { return E_NOTIMPL; }
  HRESULT IsEmpty(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT Empty() override { return E_NOTIMPL; }
  HRESULT GetAsText(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetAsText(const wchar_t*, IGPMessage**) override { return E_NOTIMPL; }

 private:
  ComPtr<IGPValue> held_;
};

// Keeps the value that it was asked about.
class TestDomain final : public Object<GPDomain> {
 public:
  // Stores what UnpackValue finds behind the value and passes its result on.
  HRESULT MemberOf(IGPValue* value, IGPMessage**) override { return UnpackValue(value, asked.out()); }
  HRESULT Serialize(IXMLSerializeData*) override { return E_NOTIMPL; }
  HRESULT Deserialize(IXMLSerializeData*) override { return E_NOTIMPL; }
  HRESULT Assign(IClone*) override { return S_OK; }
  HRESULT IsEqual(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT Load(IStream*) override { return E_NOTIMPL; }
  HRESULT Save(IStream*, BOOL) override { return E_NOTIMPL; }
  // The last unpacked value, null if the variable held nothing.
  ComPtr<IGPValue> asked;
};

TEST(Domain, LooksBehindVariables) {
  const auto domain = make<TestDomain>();
  const auto plain = valueOf(L"GPLong", L"1");
  const auto holding = [](ComPtr<IGPValue> value) { return ComPtr<IGPValue>(make<Holder>(value)); };
  // No wrapper, one and two wrappers must all lead to the same object, so unpacking has to go on
  // until it meets a value that is no variable.
  for (const auto& value : {plain, holding(plain), holding(holding(plain))}) {
    EXPECT_EQ(domain->MemberOf(value.get(), nullptr), S_OK);
    EXPECT_EQ(domain->asked, plain);
  }
  // A variable that holds nothing is no error: the result is S_OK and the domain sees null.
  EXPECT_EQ(domain->MemberOf(holding(nullptr).get(), nullptr), S_OK);
  EXPECT_FALSE(domain->asked);
  // Nothing can be made of a domain that does not say its class.
  ComPtr<IClone> copy;
  EXPECT_EQ(domain->Clone(copy.out()), E_FAIL);
  EXPECT_FALSE(copy);
}

// The tests are about the helpers of the base class. The interface methods are stubs that make the
// class concrete, and the using declarations make the helpers public.
class TestSchema final : public Object<GPSchemaBase> {
 public:
  HRESULT GetClassID(CLSID*) override { return E_NOTIMPL; }
  HRESULT Clone(IClone**) override { return E_NOTIMPL; }
  HRESULT IsIdentical(IClone*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT UpdateSchema(IGPParameter*, IArray*, IGPEnvironmentManager*, const wchar_t*) override {
    return E_NOTIMPL;
  }
  using GPSchemaBase::CloneTable;
  using GPSchemaBase::GenerateDefaultOutputPath;
  using GPSchemaBase::UpdateDerivedOutputFromInput;
};

TEST(Schema, ACopiedElementKeepsItsPlace) {
  const auto target = create<IDataElement>(CLSID_DETable), source = create<IDataElement>(CLSID_DETable);
  source->put_CatalogPath(L"/data/a.gdb/source");
  query<IDETable>(source)->put_OIDFieldName(L"ID");
  // The source's properties come along, here the field name ID, but the path is the one passed in
  // and not that of the source.
  EXPECT_EQ(make<TestSchema>()->CloneTable(target.get(), source.get(), L"/data/b.gdb/copy"), S_OK);
  BString path, field;
  target->get_CatalogPath(path.out());
  query<IDETable>(target)->get_OIDFieldName(field.out());
  EXPECT_EQ(path, L"/data/b.gdb/copy");
  EXPECT_EQ(field, L"ID");
  EXPECT_EQ(make<TestSchema>()->CloneTable(nullptr, source.get(), L""), E_POINTER);
}

TEST(Schema, ADerivedOutputGetsACopyOfTheInput) {
  Parameter output;
  const auto input = valueOf(L"GPLong", L"1");
  EXPECT_EQ(make<TestSchema>()->UpdateDerivedOutputFromInput(output.get.get(), input.get()), S_OK);
  // The input is changed after the update, so an output that shared it would show 2.
  query<IGPLong>(input)->put_Value(2);
  ComPtr<IGPValue> value;
  output.get->get_Value(value.out());
  EXPECT_EQ(textOf(value), L"1");
}

TEST(Schema, AnOutputGetsAFreePathOfTheInputsType) {
  const TemporaryFolder folder;
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  const auto input = valueOf(L"DEShapefile", folder.file(L"roads.shp").c_str());
  const auto schema = make<TestSchema>();
  // The output parameter is new on each call while the schema and the environments are shared. A
  // path handed out by one call counts as taken in the next, so the order of the expectations
  // below matters.
  const auto pathFor = [&](qiroGPParameterType kind, const wchar_t* extension, HRESULT expected = S_OK) {
    Parameter output;
    ComPtr<IGPValue> value;
    output.edit->put_ParameterType(kind);
    output.edit->putref_DataType(type(L"DEFeatureClass").get());
    EXPECT_EQ(schema->GenerateDefaultOutputPath(L"Copy", environments.get(), output.get.get(), input.get(),
                                                extension, 0),
              expected);
    output.get->get_Value(value.out());
    return textOf(value);
  };
  // The name is built from the input's base name, an underscore, the given name and the input's
  // extension: roads.shp with "Copy" gives roads_Copy.shp.
  EXPECT_EQ(pathFor(qiroGPParameterTypeRequired, L""), folder.file(L"roads_Copy.shp").c_str());
  // The first path is taken by now, though nothing stands there.
  EXPECT_EQ(pathFor(qiroGPParameterTypeRequired, L""), folder.file(L"roads_Copy2.shp").c_str());
  // A given extension replaces the input's. With it the plain name is free again, so no number is
  // added.
  EXPECT_EQ(pathFor(qiroGPParameterTypeRequired, L"txt"), folder.file(L"roads_Copy.txt").c_str());
  // A blank extension means none at all, whereas an empty one takes the input's.
  EXPECT_EQ(pathFor(qiroGPParameterTypeRequired, L" "), folder.file(L"roads_Copy").c_str());
  // An optional output gets no path, and the call still returns S_OK.
  EXPECT_EQ(pathFor(qiroGPParameterTypeOptional, L""), L"");
}

}  // namespace
}  // namespace qiro
