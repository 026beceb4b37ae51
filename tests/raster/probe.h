// A raster tool whose records each test writes, with the base's operations open to it.
#pragma once

#include <gtest/gtest.h>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {

inline ComPtr<IDataElement> elementFor(REFCLSID kind, const std::wstring& at) {
  const auto element = create<IDataElement>(kind);
  element->put_CatalogPath(at.c_str());
  return element;
}

class OutputProbe final : public Object<GPRasterFuncBase> {
 public:
  using Interfaces = InterfaceList<IGPFunction>;
  explicit OutputProbe(std::vector<ParamRecord> records) : records_(std::move(records)) {
    m_paramRecords = records_.data();
    m_paramCount = static_cast<std::int32_t>(records_.size());
    m_analysisEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
    m_outputEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
  }
  ~OutputProbe() override { ClearGPRasterFuncBase(); }

  HRESULT Validate(IArray*, VARIANT_BOOL, IGPEnvironmentManager*, IGPMessages**) override { return S_OK; }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }
  HRESULT GetRenderer(IGPParameter*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT InitParamFromRecord(IGPParameterEdit*, ParamRecord*) override { return S_OK; }
  HRESULT QueryOutputPixelType(OutputParamExtra*, IArray*, VARIANT_BOOL* integer) override {
    return *integer = toVariantBool(makesIntegers), S_OK;
  }
  HRESULT MakeOperator(IRasterAnalysisPrivate**) override { return E_NOTIMPL; }
  HRESULT UpdateParams(IArray*, IGPMessages*) override { return S_OK; }
  HRESULT ValidateParams(IArray*, IGPMessages*) override { return S_OK; }

  using GPRasterFuncBase::BlockRepresentationFieldsInDomain;
  using GPRasterFuncBase::CheckAdditionalFileExist;
  using GPRasterFuncBase::CheckOutputIsSameAsInput;
  using GPRasterFuncBase::CollectInputDETypeData;
  using GPRasterFuncBase::ConnectOutFCToDEFC;
  using GPRasterFuncBase::ConnectOutRDSToDERDS;
  using GPRasterFuncBase::ConnectOutTableToDETable;
  using GPRasterFuncBase::GetDefaultOutputWorkspaceInfo;
  using GPRasterFuncBase::GetExtent;
  using GPRasterFuncBase::GetOutParamExtraxFromIndex;
  using GPRasterFuncBase::GetOutputRasterNameLenLimit;
  using GPRasterFuncBase::GetSpatialReference;
  using GPRasterFuncBase::GetZoneField;
  using GPRasterFuncBase::HasZs;
  using GPRasterFuncBase::m_analysisEnvironment;
  using GPRasterFuncBase::m_envManager;
  using GPRasterFuncBase::m_inputTypeData;
  using GPRasterFuncBase::m_outputEnvironment;
  using GPRasterFuncBase::m_outputStackMode;
  using GPRasterFuncBase::m_paramValues;
  using GPRasterFuncBase::m_validatingFromExecute;
  using GPRasterFuncBase::MakeFieldCodedValueDomain;
  using GPRasterFuncBase::SendF2RCallbackParamsToOp;
  using GPRasterFuncBase::SetMultiRasterDomain;
  using GPRasterFuncBase::SetOutDETableProps;
  using GPRasterFuncBase::SetOutputParamBandCount;
  using GPRasterFuncBase::SetOutputParamProps;
  using GPRasterFuncBase::SetOutputParamRecords;
  using GPRasterFuncBase::SetSameOutBandProps;
  using GPRasterFuncBase::UpdateAnalysisCellSize;
  using GPRasterFuncBase::UpdateDefaultOutputName;
  using GPRasterFuncBase::UpdateDefaultOutputName2;
  using GPRasterFuncBase::UpdateExtent;
  using GPRasterFuncBase::UpdateField;
  using GPRasterFuncBase::UpdateGeoTransform;
  using GPRasterFuncBase::UpdateNumberOfBands;
  using GPRasterFuncBase::UpdateSpatialReference;
  using GPRasterFuncBase::ValidateDEExtension;
  using GPRasterFuncBase::ValidateDomain;
  using GPRasterFuncBase::ValidateEnvironment;
  using GPRasterFuncBase::ValidateExistence;

  bool makesIntegers = false;

 private:
  std::vector<ParamRecord> records_;
};

inline ComPtr<IGPParameter> altered(const ComPtr<IGPParameter>& parameter) {
  query<IGPParameterEdit>(parameter)->put_Altered(VARIANT_TRUE);
  return parameter;
}
inline std::string shownBy(const ComPtr<IArray>& parameters, std::int32_t index) {
  ComPtr<IGPValue> value;
  GPFunctionBase::UnpackGPValue(parameters.get(), index, value.out());
  return narrow(textOf(value).view());
}

// "OID:6 zone:4": the names and types of fields.
inline std::string summaryOf(IUnknown* rows) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  std::string text;
  if (const auto element = query<IDETable>(rows)) element->get_Fields(fields.out());
  if (const auto table = query<IClass>(rows)) table->get_Fields(fields.out());
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    fields->get_Field(i, field.out());
    field->get_Name(name.out()), field->get_Type(&type);
    text += (i ? " " : "") + narrow(name.view()) + ":" + std::to_string(type);
  }
  return text;
}

}  // namespace qiro::test
