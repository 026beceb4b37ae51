// The settings of a call, tested and merged into the environment of the analysis.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;
using namespace GPEnvConstants;

namespace {

// In the order in which they are merged: a scratch workspace goes before the current one.
enum Setting : std::int32_t {
  // The numbers are used for arithmetic, so groups must stay together. MergeEnvrionment puts
  // kGrid1 to kGrid3 into m_toolValues 0 to 2 and kXYDomain to kMDomain into m_envObjects 1 to 3:
  // kZDomain, one after kXYDomain, goes to slot 2.
  kCoordinateSystem,
  kExtent,
  kScratchWorkspace,
  kWorkspace,
  kConfigKeyword,
  kGrid1,
  kGrid2,
  kGrid3,
  kXYDomain,
  kZDomain,
  kMDomain,
  kCompression,
  kPyramid,
  kStatistics,
  kTileSize,
  kSnapRaster,
};
// Entry i is the name of the Setting with number i. A new setting needs its place in both lists,
// or all later names are merged as the wrong setting.
constexpr const wchar_t* kSettings[] = {c_outputCoordinateSystem,
                                        c_extent,
                                        c_scratchWorkspace,
                                        c_workspace,
                                        c_configKeyword,
                                        c_spatialGrid1,
                                        c_spatialGrid2,
                                        c_spatialGrid3,
                                        c_XYDomain,
                                        c_ZDomain,
                                        c_MDomain,
                                        c_compression,
                                        c_pyramid,
                                        c_statistics,
                                        c_tileSize,
                                        c_snapRaster};

// Serves whatever has a get_Value. A missing holder, a failing call and an empty holder all give
// null, so callers need a single test.
template <class Holder>
ComPtr<IGPValue> valueOf(Holder* holder) {
  ComPtr<IGPValue> held, value;
  if (holder && SUCCEEDED(holder->get_Value(held.out())) && held)
    GPRasterFuncBase::GetGPValue(held.get(), nullptr, value.out());
  return value;
}

bool isCalled(IGPEnvironment& environment, const wchar_t* wanted) {
  BString name;
  return SUCCEEDED(environment.get_Name(name.out())) && name.CompareNoCase(wanted) == 0;
}

// A setting is merged only when both its number and the interface of its value fit, so at most one
// block runs for a call and the shared locals carry nothing over. A null value fits none of them,
// and the environment then keeps what it had.
void mergeStorage(std::int32_t setting, IGPValue* value, IRasterAnalysisEnvironment& environment) {
  std::int32_t first = 0, second = 0;
  VARIANT_BOOL flag = VARIANT_FALSE;
  BString text;
  if (const auto compression = query<IGPRasterGDBEnvCompression>(value);
      compression && setting == kCompression) {
    compression->get_Kind(&first), compression->get_Quality(&second);
    environment.PutCompression(first, second);
  }
  if (const auto pyramid = query<IGPRasterGDBEnvPyramid>(value); pyramid && setting == kPyramid) {
    pyramid->get_LevelCount(&first), pyramid->get_Resampling(&second), pyramid->get_SkipFirst(&flag);
    environment.PutPyramid(first, second, flag);
  }
  if (const auto statistics = query<IGPRasterStatisticsEnv>(value); statistics && setting == kStatistics) {
    statistics->get_Calculate(&flag), statistics->get_SkipX(&first), statistics->get_SkipY(&second);
    statistics->get_IgnoreValues(text.out());
    environment.PutStatistics(flag, first, second, text);
  }
  if (const auto tile = query<IGPRasterGDBEnvTileSize>(value); tile && setting == kTileSize) {
    tile->get_Width(&first), tile->get_Height(&second);
    environment.PutTileSize(first, second);
  }
}

}  // namespace

// Data that a setting names by an element or by its path alone; null for neither.
ComPtr<IDEGeoDataset> GPRasterFuncBase::namedData(IGPValue* value) {
  // An element is taken as it is; only other values go the longer way through their text.
  if (const auto element = query<IDEGeoDataset>(value)) return element;
  ComPtr<IDataElement> element;
  if (!isFilled(value) || FAILED(m_utilities->MakeDataElement(textOf(value), nullptr, element.out())))
    return nullptr;
  return query<IDEGeoDataset>(element);
}

// S_OK with null data means that the setting is blank, which is no error. Callers have to test the
// data as well as the result.
HRESULT GPRasterFuncBase::GetSettingData(IGPEnvironment* setting, IGPMessages* messages,
                                         IDEGeoDataset** data) {
  constexpr std::int32_t kNoDataset = 110;
  if (!data) return E_POINTER;
  *data = nullptr;
  const auto value = valueOf(setting);
  if (!isFilled(value.get())) return S_OK;
  if (const auto found = namedData(value.get())) return found.copyTo(data);
  const auto errors = query<IGPErrorService>(m_utilities);
  // The message is built in a list of its own, because ReportBadEnvDomain takes a finished message
  // and the service only writes into lists. It is the only one there, hence index 0.
  const auto reasons = create<IGPMessages>(CLSID_GPMessages);
  ComPtr<IGPMessage> reason;
  errors->AddWithInsert(qiroGPMessageTypeError, kNoDataset, textOf(value.get()), reasons.get());
  reasons->get_Message(0, reason.out());
  return ReportBadEnvDomain(setting, reason.get(), messages);
}

// Prepares the members that the merge writes to, then tests the known settings one by one and
// merges those that pass. A bad setting is reported and makes the result E_FAIL, but the loop goes
// on, so one call can tell of several bad settings.
HRESULT GPRasterFuncBase::ValidateEnvironment(IGPEnvironmentManager* environments, IGPMessages* messages,
                                              BString& workspacePath) {
  if (!environments) return E_POINTER;
  ComPtr<IArray> settings;
  BOOL workspaceSet = 0;
  HRESULT result = S_OK;
  // Objects of an earlier call would otherwise survive where a setting is missing this time.
  for (auto& object : m_envObjects) object.reset();
  m_inputTypeData = create<IArray>(CLSID_Array);
  m_envManager = environments;
  // The analysis environment is kept from one validation to the next until FinishExecute drops it.
  // What is not merged anew stays in it.
  if (!m_analysisEnvironment)
    m_analysisEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
  if (!m_inputTypeData || !m_analysisEnvironment) return E_FAIL;
  RETURN_IF_FAILED(environments->GetEnvironments(settings.out()));

  // The names make the outer loop because the order of the merge must not depend on the order in
  // the array. A scratch workspace is thus merged first even when the array holds it last.
  for (std::int32_t index = 0; index < std::ssize(kSettings); ++index) {
    for (const auto& setting : elementsOf<IGPEnvironment>(settings)) {
      if (!setting || !isCalled(*setting, kSettings[index])) continue;
      const auto value = valueOf(setting.get());
      ComPtr<IGPDomain> domain;
      ComPtr<IGPMessage> reason;
      // No value at all leaves the setting unmerged. A blank value is different: it skips the
      // domain but is merged, which clears or resets most settings.
      if (!value) continue;
      const bool filled = isFilled(value.get());
      if (filled) setting->get_Domain(domain.out());
      if (domain && domain->MemberOf(value.get(), reason.out()) != S_OK) {
        ReportBadEnvDomain(setting.get(), reason.get(), messages);
        result = E_FAIL;
        continue;
      }
      ComPtr<IDEGeoDataset> named;
      VARIANT_BOOL isRaster = VARIANT_TRUE;
      // A snap raster that is already an open dataset needs no search. Any other one must name
      // data that can be found, or GetSettingData reports it.
      if (index == kSnapRaster && !query<IGeoDataset>(value) &&
          FAILED(GetSettingData(setting.get(), messages, named.out()))) {
        result = E_FAIL;
        continue;
      }
      // isRaster starts as true and the call must succeed, so only a definite no is reported. A
      // blank snap raster has no named data and passes.
      if (named && SUCCEEDED(m_rasterHelper->IsRaster(named.get(), &isRaster)) && !isRaster) {
        constexpr std::int32_t kWrongType = 591;
        const auto reasons = create<IGPMessages>(CLSID_GPMessages);
        GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kWrongType, reasons.get(), textOf(value.get()),
                                       L"Raster Dataset");
        reasons->get_Message(0, reason.out());
        ReportBadEnvDomain(setting.get(), reason.get(), messages);
        result = E_FAIL;
        continue;
      }
      // A blank setting goes on as null, which MergeEnvrionment reads as a wish for the default: a
      // blank extent becomes the intersection of the inputs.
      MergeEnvrionment(index, filled ? setting.get() : nullptr, workspacePath, &workspaceSet);
      AddGoodErrorCode(messages);
    }
  }

  // Slot 0 is read after the loop, when the coordinate system has been merged. If none was given
  // it is null, and that removes the reference of an earlier call from the environment.
  const auto system = query<ISpatialReference>(m_envObjects[0]);
  m_analysisEnvironment->putref_OutSpatialReference(system.get());
  m_analysisEnvironment->put_Overwrite(
      GPFunctionBase::GetOverwriteOutputs(environments) ? qiroMayOverwrite : qiroMayNotOverwrite);
  return result;
}

// Puts one tested setting where the tool looks for it. A null environment stands for a blank
// setting. The flag workspaceSet must be the same variable through the whole loop, since the
// scratch workspace sets it and the current workspace reads it later.
HRESULT GPRasterFuncBase::MergeEnvrionment(std::int32_t index, IGPEnvironment* environment,
                                           BString& workspacePath, BOOL* workspaceSet) {
  if (!workspaceSet) return E_POINTER;
  const auto found = valueOf(environment);
  IGPValue* const value = isFilled(found.get()) ? found.get() : nullptr;
  // What a tool reads must not be written over, also where a setting names it.
  if (query<IDEGeoDataset>(value)) m_inputTypeData->Add(value);
  ComPtr<ISpatialReference> reference;
  BString text;
  switch (index) {
    case kCoordinateSystem:
      if (const auto holder = query<IGPSpatialReference>(value))
        holder->get_SpatialReference(reference.out());
      // Assigned without a condition, so a blank setting empties the slot.
      m_envObjects[0] = query<IUnknown>(reference);
      break;
    case kExtent:
      mergeExtent(value);
      break;
    case kScratchWorkspace:
      // Cleared first, so that a blank or unsuitable scratch workspace does not leave the output
      // workspace of an earlier call in force.
      m_analysisEnvironment->putref_OutWorkspace(nullptr);
      // The path is gathered in an empty text, because mergeWorkspace fills only empty ones and
      // the scratch workspace has to win over the path the caller brought.
      if (mergeWorkspace(value, text, true)) *workspaceSet = 1;
      if (!text.IsEmpty()) workspacePath = text;  // whatever the caller had there
      break;
    case kWorkspace:
      // Fills in only what the scratch workspace left open. If that was a geodatabase,
      // workspacePath already names it, but the flag is still 0, so a current workspace that is a
      // writable folder becomes the output workspace.
      mergeWorkspace(value, workspacePath, !*workspaceSet);
      break;
    case kConfigKeyword:
      // A blank keyword leaves the text empty, and the empty text then replaces the old keyword in
      // both places.
      if (const auto keyword = query<IGPString>(value)) keyword->get_Value(text.out());
      m_configKeyword = text.c_str();
      m_analysisEnvironment->put_ConfigKeyword(text);
      break;
    case kGrid1:
    case kGrid2:
    case kGrid3:
      if (const auto size = query<IGPDouble>(value)) size->get_Value(&m_toolValues[index - kGrid1]);
      break;
    case kXYDomain:
    case kZDomain:
    case kMDomain:
      m_envObjects[index - kXYDomain + 1] = query<IUnknown>(value);
      break;
    case kSnapRaster:
      // At most one of the two slots is filled: an open dataset goes into the first, data known by
      // an element or path into the second, which PrepareExecute opens later. Both are written
      // each time, so a blank setting clears both.
      if (const auto datasets = query<IAnalysisEnvironmentExtended>(m_analysisEnvironment)) {
        datasets->putref_SnapRaster(query<IGeoDataset>(value).get());
        datasets->putref_SnapRasterElement(query<IGeoDataset>(value) ? nullptr : namedData(value).get());
      }
      break;
    default:
      mergeStorage(index, value, *m_analysisEnvironment);
  }
  return S_OK;
}

void GPRasterFuncBase::mergeExtent(IGPValue* value) {
  qiroGPExtentEnum kind = qiroGPExtentGiven;
  ComPtr<IEnvelope> extent;
  if (const auto given = query<IGPExtent>(value)) {
    given->GetExtent(&kind, extent.out());
  } else if (query<IDEGeoDataset>(value)) {
    m_rasterHelper->GetExtent(value, nullptr, extent.out());
  }
  // Without a value there is no rectangle, and an extent that is left to the operation has none to
  // offer here either; both are handed on as the intersection.
  if (kind == qiroGPExtentOperation || !value) kind = qiroGPExtentIntersection;
  // SetExtent gets the address of this variant, so it has to be a local that lives through the
  // call. Where no rectangle was found, null is passed and the kind alone counts.
  const Variant content(extent.get());
  m_analysisEnvironment->SetExtent(kind, extent ? &content : nullptr, nullptr);
}

// True when the workspace is a folder that rasters can be written into, and has become that of the outputs.
bool GPRasterFuncBase::mergeWorkspace(IGPValue* value, BString& workspacePath, bool mayBecomeOutput) {
  const auto element = query<IDEWorkspace>(value);
  const String path = element                   ? pathOfWorkspace(element.get())
                      : query<IDEFolder>(value) ? textOf(value)
                                                : String();
  if (path.IsEmpty()) return false;
  // Noted before the tests below, so the path is kept even when the answer is false, as for a
  // geodatabase.
  if (workspacePath.IsEmpty()) workspacePath = BString(path);
  ComPtr<IWorkspace> folder;
  // The folder is opened last, only after its type and its write access are known to fit.
  if (!mayBecomeOutput || GEOUTIL_GetWorkspaceType(path) != qiroFileSystemWorkspace ||
      GEOUTIL_IsReadOnlyFolder(path) ||
      FAILED(GEOUTIL_OpenWorkspace(CLSID_RasterWorkspaceFactory, path, folder.out())))
    return false;
  return m_analysisEnvironment->putref_OutWorkspace(folder.get()) == S_OK;
}

}  // namespace qiro
