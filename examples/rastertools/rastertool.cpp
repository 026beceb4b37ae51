#include "rastertool.h"

#include "operators.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/domain.h"
#include "platform/gp/valuetext.h"
#include "platform/raster/analysisutil.h"
#include "platform/text/numbers.h"
#include "qiro/support/gpenvconstants.h"

namespace rastertools {
namespace {

ComPtr<IGPEnvironment> settingOf(IGPEnvironmentManager* environments, const wchar_t* name) {
  ComPtr<IGPEnvironment> setting;
  if (environments) environments->FindEnvironment(name, setting.out());
  return setting;
}

qiroGPMessageType typeOf(const ComPtr<IGPMessage>& message) { return told(message, &IGPMessage::get_Type); }

// The first error of a list, else its first warning; null when all is well.
ComPtr<IGPMessage> worstOf(IGPMessages* messages) {
  ComPtr<IGPMessage> worst;
  for (const ComPtr<IGPMessage>& message : elementsOf(messages)) {
    if (typeOf(message) > typeOf(worst)) worst = message;
  }
  return worst;
}

// Operations that look at one parameter add what they find; a validation has one message a parameter, the
// first of the worst.
template <class Check>
void checkInto(IGPMessages* messages, std::int32_t index, Check check) {
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  if (!found) return;
  check(found.get());
  ComPtr<IGPMessage> known;
  messages->get_Message(index, known.out());
  const auto worst = worstOf(found.get());
  if (typeOf(worst) > typeOf(known)) messages->Replace(index, worst.get());
}

}  // namespace

ParamRecord inputRaster() {
  return {.name = L"in_raster",
          .dataTypeName = L"GPGSXGeoData",
          .displayName = L"Input Raster",
          .dataTypeIID = &IGPGSXGeoDataType::iid};
}
ParamRecord outputRaster() {
  return {.name = L"out_raster",
          .dataTypeName = L"DERasterDataset",
          .displayName = L"Output Raster",
          .direction = qiroGPParameterDirectionOutput,
          .dataTypeCLSID = &CLSID_DERasterDatasetType};
}

RasterTool::RasterTool(const wchar_t* name, std::vector<ParamRecord> records,
                       const std::vector<ToolOutput>& outputs)
    : records_(std::move(records)) {
  m_paramRecords = records_.data();
  m_paramCount = static_cast<std::int32_t>(records_.size());
  for (ParamRecord& one : records_) {
    one.dataType = dataTypeByName(one.dataTypeName);
    if (query<IGPGSXGeoDataType>(one.dataType) || query<IGPRasterDataType>(one.dataType))
      one.domain = create<IGPDomain>(CLSID_GPGSXGeoDataDomain);
    check(CreateDefaultGPValue(&one));
  }
  for (const ToolOutput& output : outputs) SetOutputParamRecords(output.parameter, name, output.code);
  check(Create(name, CLSID_RasterToolbox, 0, nullptr));
}
RasterTool::~RasterTool() { ClearGPRasterFuncBase(); }

void RasterTool::allow(std::int32_t index, std::initializer_list<const wchar_t*> keywords) {
  const auto domain = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  for (const wchar_t* keyword : keywords) check(domain->AddStringCode(keyword, keyword));
  record(index).domain = query<IGPDomain>(domain);
}

HRESULT RasterTool::GetRenderer(IGPParameter*, VARIANT* renderer) {
  return renderer ? (VariantInit(renderer), S_OK) : E_POINTER;
}

HRESULT RasterTool::InitParamFromRecord(IGPParameterEdit* parameter, ParamRecord* from) {
  parameter->put_Name(from->name);
  parameter->put_DisplayName(from->displayName ? from->displayName : from->name);
  parameter->put_Direction(static_cast<qiroGPParameterDirection>(from->direction));
  parameter->put_ParameterType(static_cast<qiroGPParameterType>(from->parameterType));
  parameter->put_DisplayOrder(from->displayOrder);
  parameter->putref_DataType(from->dataType.get());
  parameter->putref_Domain(cloneOf(from->domain).get());
  if (from->environment) parameter->put_DefaultEnvironmentName(from->environment);
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    if (from->dependencyMask >> i & 1) parameter->AddDependency(record(i).name);
  }
  return parameter->putref_Value(cloneOf(from->defaultValue).get());
}

HRESULT RasterTool::QueryOutputPixelType(OutputParamExtra*, IArray*, VARIANT_BOOL* integer) {
  return answerBool(false, integer);
}

HRESULT RasterTool::MakeOperator(IRasterAnalysisPrivate** rasterOp) {
  settings_ = make<OperatorSettings>();
  return settings_.copyTo(rasterOp);
}

void RasterTool::readValues(IArray* parameters) {
  m_paramValues = create<IArray>(CLSID_Array);
  for (std::int32_t i = 0; m_paramValues && i < m_paramCount; ++i) {
    ComPtr<IGPValue> value;
    UnpackGPValue(parameters, i, nullptr, value.out());
    m_paramValues->Add(value.get());
  }
}

// A raster lends the size that its cells have in the system of the output.
HRESULT RasterTool::mergeCellSize(IArray* parameters, IGPEnvironmentManager* environments,
                                  IGPMessages* messages) {
  const auto setting = settingOf(environments, GPEnvConstants::c_cellSize);
  ComPtr<IGPValue> value;
  ComPtr<IArray> inputs;
  ComPtr<ISpatialReference> reference;
  ComPtr<IDEGeoDataset> gone;
  double size = 0;
  if (setting) setting->get_Value(value.out());
  if (!isFilled(value.get())) return S_OK;
  CollectionInputGeos(parameters, -1, inputs.out(), false);
  DetermineSpatialReference(inputs.get(), m_analysisEnvironment.get(), reference.out());
  if (m_rasterHelper->GetCellSize(value.get(), reference.get(), &size) != S_OK)
    return GetSettingData(setting.get(), messages, gone.out());
  const Variant given(size);
  if (size > 0) return m_analysisEnvironment->SetCellSize(qiroGivenSetting, &given);
  const bool smallest = textOf(value.get()).CompareNoCase(L"MINOF") == 0;
  return m_analysisEnvironment->SetCellSize(smallest ? qiroSmallestCellSize : qiroLargestCellSize, nullptr);
}

HRESULT RasterTool::mergeMask(IGPEnvironmentManager* environments, IGPMessages* messages) {
  ComPtr<IDEGeoDataset> mask;
  RETURN_IF_FAILED(
      GetSettingData(settingOf(environments, GPEnvConstants::c_mask).get(), messages, mask.out()));
  return query<IAnalysisEnvironmentExtended>(m_analysisEnvironment)->putref_MaskElement(mask.get());
}

HRESULT RasterTool::settleCells(IArray* parameters, IGPEnvironmentManager* environments,
                                IGPMessages* messages) {
  workspace_ = BString();
  m_analysisEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
  if (!m_analysisEnvironment) return E_FAIL;
  const HRESULT valid = ValidateEnvironment(environments, messages, workspace_);
  const HRESULT sized = mergeCellSize(parameters, environments, messages);
  const HRESULT masked = mergeMask(environments, messages);
  CreateOutputEnvironment(parameters, nullptr);
  UpdateOutputEnvironment(parameters);
  return FAILED(valid) ? valid : FAILED(sized) ? sized : masked;
}

HRESULT RasterTool::UpdateParams(IArray* parameters, IGPMessages*) {
  if (m_validatingFromExecute) return S_OK;  // outputs have their names by now
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    // Who leaves out an optional output wants none.
    if (record(i).direction == qiroGPParameterDirectionOutput &&
        record(i).parameterType != qiroGPParameterTypeOptional)
      UpdateDefaultOutputName(i, m_paramValues.get(), parameters, workspace_, m_envManager.get());
  }
  return S_OK;
}

HRESULT RasterTool::validateOne(std::int32_t index, IArray* parameters, IGPMessages* messages) {
  const ParamRecord& own = record(index);
  const auto value = elementAt<IGPValue>(m_paramValues.get(), index);
  if (own.parameterType == qiroGPParameterTypeDerived) return S_OK;
  if (!isFilled(value.get()))
    return own.parameterType == qiroGPParameterTypeRequired ? ReportEmptyParameter(&own, messages) : S_OK;
  const HRESULT exists = ValidateExistence(index, value.get(), m_paramValues.get(), parameters, messages,
                                           !m_validatingFromExecute, m_envManager.get());
  const HRESULT fits = FAILED(exists) ? exists : ValidateDomain(index, value.get(), parameters, messages, 1);
  // Words that say no number, or no cell size, come as they were given.
  const bool isUnread = query<IGPString>(value) && !query<IGPString>(own.defaultValue);
  return fits == S_OK && isUnread ? ReportBadParameterType(&own, messages) : fits;
}

HRESULT RasterTool::ValidateParams(IArray* parameters, IGPMessages* messages) {
  for (std::int32_t i = 0; i < m_paramCount; ++i)
    checkInto(messages, i, [&](IGPMessages* found) { validateOne(i, parameters, found); });
  return S_OK;
}

HRESULT RasterTool::Validate(IArray* parameters, VARIANT_BOOL updateValues,
                             IGPEnvironmentManager* environments, IGPMessages** messages) {
  if (!parameters || !messages) return E_POINTER;
  *messages = nullptr;
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  const auto ofSettings = create<IGPMessages>(CLSID_GPMessages);
  if (!list || !ofSettings) return E_FAIL;
  RETURN_IF_FAILED(CheckParameterCount(parameters, ofSettings.get()));
  for (std::int32_t i = 0; i < m_paramCount; ++i) RETURN_IF_FAILED(AddGoodErrorCode(list.get()));

  readValues(parameters);
  settleCells(parameters, environments, ofSettings.get());
  // Runs update them, too: a tool's cell size and extent parameters settle where its cells lie.
  if (updateValues || m_validatingFromExecute) {
    UpdateParams(parameters, list.get());
    readValues(parameters);
  }
  ValidateParams(parameters, list.get());
  SetOutputParamBandCount(parameters);
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    if (record(i).direction != qiroGPParameterDirectionOutput) continue;
    checkInto(list.get(), i, [&](IGPMessages* found) { SetOutputParamProps(i, m_paramValues.get(), found); });
  }
  if (const auto worst = worstOf(ofSettings.get())) list->Add(worst.get());
  return list.copyTo(messages);
}

HRESULT RasterTool::produce() {
  const auto output = elementAt<IDERasterDataset>(m_paramValues.get(), firstOutput());
  auto cells = masked(compute(), m_analysisEnvironment.get());
  if (!settings_->isInteger.empty() && settings_->isInteger.front()) cells = wholeNumbers(std::move(cells));
  return ConnectOutRasterToDERasterDataset2(query<IGeoDataset>(rasterOf(cells)).detach(), output.get());
}

std::int32_t RasterTool::firstOutput() {
  std::int32_t index = -1;
  check(GetOutputParamIndex(0, index));
  return index;
}

// Mostly an input cannot be read: then opening it tells why.
HRESULT RasterTool::explainMissingCells() {
  std::int32_t kind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent;
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    ComPtr<IGeoDataset> input;
    if (record(i).dataTypeIID && *record(i).dataTypeIID == IGPGSXGeoDataType::iid)
      RETURN_IF_FAILED(GetGeoDataset(i, input.out()));
  }
  m_analysisEnvironment->GetCellSize(&kind, &size);
  m_analysisEnvironment->GetExtent(&kind, extent.out());
  if (const WKSEnvelope box = envelopeOf(extent.get()); size > 0 && !box.IsEmpty())
    return reportError(E_INVALIDARG,
                       String::formatted(L"No raster can have cells of the size %s in an extent "
                                         L"of %s by %s. Change the cell size or the extent.",
                                         ToString(size), ToString(box.Width()), ToString(box.Height()))
                           .view());
  return reportError(E_INVALIDARG,
                     L"Neither the inputs nor the settings tell extent and cell size of the output.");
}

// These tools work on one band, which of several is the first.
void RasterTool::tellBands(IGPMessages* messages) {
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    const auto input = elementAt<IGPValue>(m_paramValues.get(), i);
    ComPtr<IDERasterBand> first;
    std::int32_t count = 0;
    if (record(i).direction != qiroGPParameterDirectionInput || !isFilled(input.get()) ||
        FAILED(GetBandCount(input.get(), &count)) || count < 2 ||
        FAILED(m_rasterHelper->GetBand(input.get(), first.out())) || !first)
      continue;
    const String path = told(first, &IDataElement::get_CatalogPath);
    messages->AddMessage(
        String::formatted(L"Of %d bands '%s' is used. Another one is named like '%s/Band_2'.", count, path,
                          path.Left(path.ReverseFind(L'/')))
            .c_str());
  }
}

HRESULT RasterTool::run(IArray* parameters, IGPEnvironmentManager* environments, IGPMessages* messages) {
  RETURN_IF_FAILED(ValidateFromExecute(parameters, environments, messages));
  // What the outputs were shown to be is what is computed.
  RETURN_IF_FAILED(m_analysisEnvironment->CopySettings(m_outputEnvironment.get()));
  if (!cellsOfEnvironment(m_analysisEnvironment.get())) return explainMissingCells();
  tellBands(messages);
  ComPtr<IRasterAnalysisPrivate> rasterOp;
  RETURN_IF_FAILED(MakeOperator(rasterOp.out()));
  RETURN_IF_FAILED(PrepareExecute(rasterOp.get()));
  return produce();
}

HRESULT RasterTool::Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                            IGPMessages* messages) {
  HRESULT hr = DialogStartup(cancel, messages);
  if (SUCCEEDED(hr)) hr = answer([&] { return run(parameters, environments, messages); });
  return FinishExecute(hr);
}

}  // namespace rastertools
