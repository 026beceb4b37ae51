// What the tests of outputs share: a geodatabase with inputs, places for outputs, and schemas as text.
#pragma once

#include "platform/com/array.h"
#include "platform/gp/environment.h"
#include "qiro/outputs/outputs.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class Outputs : public Geodatabase {
 protected:
  void SetUp() override;

  ComPtr<IFeatureClass> addFeatures(const wchar_t* name, std::initializer_list<ComPtr<IField>> fields,
                                    IFeatureDataset* dataset = nullptr);
  // A feature class made from inputs; the code and the records stay in `result` and `records`.
  ComPtr<IFeatureClass> make(const std::wstring& path, std::initializer_list<ComPtr<IFeatureClass>> inputs,
                             GP_ATTRIBUTES mode = GP_ALL, IFields* given = nullptr);
  ComPtr<ITable> makeTable(const std::wstring& path, std::initializer_list<ComPtr<ITable>> inputs,
                           GP_ATTRIBUTES mode = GP_ALL);
  void set(const wchar_t* setting, const wchar_t* text);
  std::wstring inCity(const wchar_t* name) const { return folder.file(L"city.gdb") + L"/" + name; }

  // "NAME text 40, POP long": the fields in their order, but for the id and the shape.
  static std::string fieldsOf(IClass* table);
  // "POP<0.3 -<0.2": for every record the output field, the input and its field.
  std::string recordsOf(IClass* table) const;

  ComPtr<IGPUtilities> utilities;
  ComPtr<IGPEnvironmentManager> environments;
  BaseArray<FieldMapObject*> records;
  AutoCleanupFieldMapObject cleanup{records};
  HRESULT result = S_OK;
};

ComPtr<IArray> arrayOf(std::initializer_list<ComPtr<IUnknown>> elements);

}  // namespace qiro::test
