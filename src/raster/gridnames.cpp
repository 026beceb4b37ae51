// The rules for names of grids: short, without blanks, and shorter still where a raster of several bands
// becomes a stack of grids.
#include "src/raster/gridnames.h"

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/gpenvconstants.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// Other values of m_outputStackMode leave the answer to the bands and place of the output.
enum StackMode : std::int32_t { kNeverStack = 0, kAlwaysStack = 4 };
constexpr std::int32_t kBandsOfInputs = 4;  // the first digit of an output's code

bool isRaster(IGPValue* value) { return query<IDERasterDataset>(value) || layerOf<IGPRasterLayer>(value); }

bool isFolder(IGPValue* workspace) {
  // Starts as a type that is no file system, so a value that is no workspace element does not pass
  // for a folder.
  qiroWorkspaceType type = qiroInMemoryWorkspace;
  if (const auto element = query<IDEWorkspace>(workspace)) element->get_WorkspaceType(&type);
  return query<IDEFolder>(workspace) || type == qiroFileSystemWorkspace;
}

// The workspace that a call's settings give to outputs; null for none.
ComPtr<IGPValue> workspaceOf(IGPEnvironmentManager* environments) {
  // The scratch workspace is asked first, and the current one only if that is missing or empty.
  for (const wchar_t* const name : {GPEnvConstants::c_scratchWorkspace, GPEnvConstants::c_workspace}) {
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPValue> held, value;
    if (environments) environments->FindEnvironment(name, setting.out());
    if (setting) setting->get_Value(held.out());
    if (held) GPRasterFuncBase::GetGPValue(held.get(), nullptr, value.out());
    if (isFilled(value.get())) return value;
  }
  return nullptr;
}

}  // namespace

// A fixed mode decides at once. Otherwise the output must be a raster of two or more bands, lie
// outside a database and have the grid format. Too few bands or no raster is a plain no with S_OK,
// not a failure.
HRESULT GPRasterFuncBase::IsOutputStack(std::int32_t index, IArray* values, VARIANT_BOOL* isStack) {
  if (!values || !isStack) return E_POINTER;
  if (m_outputStackMode == kNeverStack || m_outputStackMode == kAlwaysStack)
    return answerBool(m_outputStackMode == kAlwaysStack, isStack);
  ComPtr<IGPValue> value;
  ComPtr<IDataElement> element;
  ComPtr<IName> workspace;
  std::int32_t bands = 0;
  BOOL inDatabase = 0;
  BString path, format;
  *isStack = VARIANT_FALSE;
  UnpackGPValue(values, index, nullptr, value.out());
  if (!isRaster(value.get()) || FAILED(GetBandCount(value.get(), &bands)) || bands < 2) return S_OK;
  element = query<IDataElement>(value);
  // A layer is no data element itself, so the one it shows is used to find the workspace.
  if (const auto layer = layerOf(value.get()); layer && !element) layer->get_DataElement(element.out());
  const bool isGrid = SUCCEEDED(GetOutDEWorkspaceInfo(element.get(), &inDatabase, path, workspace.out())) &&
                      !inDatabase && SUCCEEDED(GetOutputRasterFormat(path, format, workspace.get())) &&
                      GEOUTIL_IsQiroRasterFormat(format);
  return answerBool(isGrid, isStack);
}

// Answers 9 for a stack and 13 for a single grid, trying the output first and the input second.
HRESULT GPRasterFuncBase::GetOutputRasterNameLenLimit(std::int32_t outputIndex, IArray* parameters,
                                                      IGPValue* input, std::int32_t* limit) {
  if (!limit) return E_POINTER;
  const OutputParamExtra* const extra = GetOutParamExtraxFromIndex(outputIndex);
  std::int32_t bands = 0;
  bool isStack = false;
  // These two tools go by the full test of IsOutputStack, which also looks at the format. For
  // others, several bands and a folder as workspace are enough.
  if (extra && isOneOf(extra->toolName, {L"AreaSolarRadiation", L"SolarRadiationGraphics"})) {
    VARIANT_BOOL answer = VARIANT_FALSE;
    isStack = SUCCEEDED(IsOutputStack(outputIndex, parameters, &answer)) && answer;
  } else if (m_outputStackMode != kNeverStack) {
    ComPtr<IGPValue> output;
    UnpackGPValue(parameters, outputIndex, nullptr, output.out());
    if (isRaster(output.get())) GetBandCount(output.get(), &bands);
    isStack =
        m_outputStackMode == kAlwaysStack || (bands > 1 && isFolder(workspaceOf(m_envManager.get()).get()));
  }
  // The output may not tell its bands yet. Where its code says they follow the inputs, the input
  // is counted instead: three bands give the limit 9, one band gives 13. This applies even in the
  // mode that never stacks.
  if (!isStack && extra && extra->precisionDigits[0] == kBandsOfInputs && isRaster(input)) {
    GetBandCount(input, &bands);
    isStack = bands > 1;
  }
  return *limit = isStack ? kStackNameLimit : kGridNameLimit, S_OK;
}

// Checks only the base name of the path, first for blanks and then for length, and so reports one
// problem at a time.
HRESULT GPRasterFuncBase::checkGridName(std::int32_t index, const BString& path, IArray* values,
                                        IGPMessages* messages) {
  VARIANT_BOOL isStack = VARIANT_FALSE;
  // When IsOutputStack cannot answer, the band count of the output decides. An output without
  // extra data then passes unchecked.
  if (IsOutputStack(index, values, &isStack) != S_OK) {
    OutputParamExtra* const extra = GetOutParamExtraxFromIndex(index);
    std::int32_t bands = 1;
    if (!extra) return S_OK;
    RETURN_IF_FAILED(GetOutputBandCount(extra, values, &bands));
    isStack = toVariantBool(bands > 1);
  }
  const std::int32_t limit = isStack ? kStackNameLimit : kGridNameLimit;
  const String name = GPCatalogPath(path.c_str()).GetBaseName();
  if (name.Find(L' ') >= 0) return ReportInvalidOutputGridSpace(recordAt(index), path, messages);
  // The limit itself is still allowed. A name of 12 bytes passes as a single grid, where 13 is the
  // limit, but not as a stack, where it is 9.
  return name.GetByteLength() > limit ? ReportInvalidOutputGridLength(recordAt(index), path, limit, messages)
                                      : S_OK;
}

}  // namespace qiro
