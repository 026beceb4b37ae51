/*
 * Builds inputs, runs the functions that create outputs and turns what they made into text that a
 * test compares in one line. make and makeTable first free the shared records, then fill them
 * again and leave the code of the call in result. After that fieldsOf tells the schema, and
 * recordsOf tells which source field went to which output field. Neither of the two checks the
 * code, so a test may also look at a call that fails. SetUp has to come first, because it makes
 * the utilities and environments that these calls take.
 */
#include "tests/outputs/outputstest.h"

#include "src/outputs/fieldlists.h"

namespace qiro::test {

ComPtr<IArray> arrayOf(std::initializer_list<ComPtr<IUnknown>> elements) {
  auto array = create<IArray>(CLSID_Array);
  for (const auto& element : elements) array->Add(element.get());
  return array;
}

void Outputs::SetUp() {
  Geodatabase::SetUp();
  utilities = create<IGPUtilities>(CLSID_GPUtilities);
  environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  // A failure here keeps the test body from running, so the tests may use both pointers without
  // asking again.
  ASSERT_TRUE(utilities && environments);
}

ComPtr<IFeatureClass> Outputs::addFeatures(const wchar_t* name, std::initializer_list<ComPtr<IField>> fields,
                                           IFeatureDataset* dataset) {
  // EXPECT_OK is used because ASSERT_OK can't leave a function that returns a value; a failure is
  // reported and the caller still gets made.
  ComPtr<IFeatureClass> made;
  const auto list = makeFields(fields);
  EXPECT_OK(dataset ? dataset->CreateFeatureClass(name, list.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                                  L"", made.out())
                    : features->CreateFeatureClass(name, list.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                                   L"", made.out()));
  return made;
}

ComPtr<IFeatureClass> Outputs::make(const std::wstring& path,
                                    std::initializer_list<ComPtr<IFeatureClass>> inputs, GP_ATTRIBUTES mode,
                                    IFields* given) {
  const auto list = create<IArray>(CLSID_Array);
  for (const auto& input : inputs) list->Add(input.get());
  ComPtr<IFeatureClass> made;
  // The records of an earlier call go first, or recordsOf would mix them with those of this call.
  cleanup.FreeAll();
  result = GPFunctionBase::CreateFeatureClassFromString(
      utilities.get(), path.c_str(), mode, 0, nullptr, list.get(), nullptr, given, made.out(),
      static_cast<qiroGeometryType>(0), qiroFTSimple, environments.get(), records, L"", -1, -1, -1, true,
      nullptr);
  return made;
}

ComPtr<ITable> Outputs::makeTable(const std::wstring& path, std::initializer_list<ComPtr<ITable>> inputs,
                                  GP_ATTRIBUTES mode) {
  const auto list = create<IArray>(CLSID_Array);
  for (const auto& input : inputs) list->Add(input.get());
  ComPtr<ITable> made;
  cleanup.FreeAll();
  result =
      GPFunctionBase::CreateTableFromString(utilities.get(), path.c_str(), mode, 0, nullptr, list.get(),
                                            nullptr, nullptr, made.out(), environments.get(), records, L"");
  return made;
}

void Outputs::set(const wchar_t* name, const wchar_t* text) {
  ComPtr<IGPEnvironment> setting;
  // The assertions leave this helper, not the test that called it; the test goes on with the
  // setting unchanged.
  ASSERT_OK(environments->FindEnvironment(name, setting.out()));
  ASSERT_TRUE(setting) << narrow(name);
  ASSERT_OK(environments->SetEnvironmentValue(setting.get(), Variant(text)));
}

std::string Outputs::fieldsOf(IClass* table) {
  // Indexed by the number of the field type, so the order must be that of the enumeration: a type
  // of 1 reads "long".
  static constexpr const char* types[] = {"short", "long",  "single", "double", "text",     "date", "oid",
                                          "shape", "bytes", "raster", "guid",   "globalid", "xml"};
  std::string text;
  for (const auto& field : outputs::fieldsIn(outputs::fieldsOf(table))) {
    const auto type = outputs::typeOf(field);
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) continue;
    std::int32_t length = 0;
    field->get_Length(&length);
    text += (text.empty() ? "" : ", ") + narrow(outputs::nameOf(field).view()) + " " + types[type];
    if (type == qiroFieldTypeString) text += " " + std::to_string(length);
  }
  return text;
}

std::string Outputs::recordsOf(IClass* table) const {
  const auto fields = outputs::fieldsIn(outputs::fieldsOf(table));
  std::string text;
  for (const FieldMapObject* record : records) {
    // A record with -1 has no output field and is left out. Any other index that doesn't fit the
    // fields shows as "?" instead of reading past the end; CITY fed by field 1 of input 0 reads
    // "CITY<0.1".
    if (record->outputFieldIndex == -1) continue;
    const auto index = static_cast<std::size_t>(record->outputFieldIndex);
    text += (text.empty() ? "" : " ") +
            (index < fields.size() ? narrow(outputs::nameOf(fields[index]).view()) : std::string("?")) + "<" +
            std::to_string(record->inputIndex) + "." + std::to_string(record->sourceFieldIndex);
  }
  return text;
}

}  // namespace qiro::test
