// Whether the inputs of a tool are there, and its outputs have a place that is free or may be taken. Nothing
// is deleted here: an old output stays until the new one is whole.
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"
#include "src/toolbase/outputrules.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {

using namespace rastertools;

// One parameter while it is tested. Each step answers S_OK, or what it has reported.
class GPRasterFuncBase::ExistenceTest {
 public:
  // The record is dereferenced at once, so the index must have one; ValidateExistence checks that
  // first. The value is unpacked here and shared by all steps, together with the note whether it
  // is derived.
  ExistenceTest(GPRasterFuncBase& tool, std::int32_t index, IArray* parameters, IGPMessages* messages)
      : tool_(tool),
        index_(index),
        record_(*tool.recordAt(index)),
        parameters_(parameters),
        messages_(messages) {
    UnpackGPValue(parameters, index, &derived_, value_.out());
    element_ = query<IDataElement>(value_);
    isRunning_ = tool.m_validatingFromExecute != 0;
  }

  IDataElement* element() const { return element_.get(); }

  // An output that lies nowhere goes into the workspace of the call.
  void moveIntoWorkspace(IGPEnvironmentManager* environments) {
    const String path = pathOf(element_.get());
    const auto data = query<IGPUtilitiesData>(tool_.m_utilities);
    ComPtr<IName> parent;
    BString whole;
    // A path that is an address, or for which an object is found, already lies somewhere and is
    // left alone.
    if (isAddress(path) || containerOf(path)) return;
    if (data->QualifyPath(path, whole.out()) != S_OK || whole.IsEmpty()) whole = BString(path);
    // The second chance to stay: the qualified path has a container, or a name for its parent can
    // be made.
    if (containerOf(whole.c_str()) || SUCCEEDED(tool_.CreateParentFromCatalogPath(whole, parent.out(), true)))
      return;

    if (GPCatalogPath inWorkspace(GPFunctionBase::GetCurrentWorkspace(environments));
        !inWorkspace.IsEmpty()) {
      if (query<IDEFile>(element_) && !inWorkspace.GetDatabase().IsEmpty())
        inWorkspace = String(currentDirectory());  // no geodatabase takes files
      // Only the file part is kept: with the current workspace C:\work the output dem becomes
      // C:\work\dem.
      inWorkspace.AppendFile(GPCatalogPath(whole.c_str()).GetFile());
      element_->put_CatalogPath(inWorkspace);
      return;
    }
    // Without a current workspace the output workspace of the analysis serves, and the path is
    // written back only if that changed it.
    ComPtr<IWorkspace> workspace;
    FileSystemPath full;
    tool_.m_analysisEnvironment->get_OutWorkspace(workspace.out());
    tool_.CreateFullPath(workspace.get(), BString(path), full);
    if (full.CompareNoCase(whole) != 0) element_->put_CatalogPath(full);
  }

  // Lists come first, as they have rules of their own. Values that are neither data, layers nor
  // table views need not exist and pass. For an output a clash with another one is told first, its
  // place is tested only before a run, and then comes what already lies there.
  HRESULT run() {
    if (const auto list = query<IGPMultiValue>(value_)) return testList(*list);
    if (!element_ && !layerOf(value_.get()) && !query<IGPTableView>(value_)) return S_OK;
    if (record_.direction == qiroGPParameterDirectionInput) return testInput();
    RETURN_IF_FAILED(testOtherOutputs());
    if (isRunning_) RETURN_IF_FAILED(testPlace());
    return testOutput();
  }

 private:
  ComPtr<IUnknown> containerOf(const String& path) {
    ComPtr<IUnknown> container;
    tool_.m_utilities->GetObjectForPath(path, container.out());
    return container;
  }

  // The members of a list of rasters are opened when it comes to it.
  HRESULT testList(IGPMultiValue& list) {
    ComPtr<IGPDataType> type;
    ComPtr<IGeoDataset> raster;
    BString bad;
    list.get_MemberDataType(type.out());
    // Before a run a list is not opened at all, and lists of other kinds of data pass untested.
    if (!isRunning_ || !query<IGPGSXGeoDataType>(type)) return S_OK;
    tool_.GetGPMultiRaster(&list, raster.out(), nullptr, nullptr, bad.out());
    if (raster) return S_OK;
    // If one member is to blame it is named; otherwise the text of the whole list is reported.
    return bad.IsEmpty() ? tool_.ReportInputNoExist(&record_, BString(textOf(value_.get())), messages_)
                         : tool_.ReportInvalidMultiInputItem(&record_, bad, messages_);
  }

  HRESULT testInput() {
    const bool isComing = derived_ && !isRunning_;  // another tool of a model makes it
    // The cheaper questions come first, so a layer is asked for its raster only when nothing was
    // found by the value itself.
    if (isComing || exists() || layerHasRaster()) return S_OK;
    // A layer that is no raster layer, and comes without an element, is let through even though it
    // was not found.
    if (!element_ && !query<IGPTableView>(value_) && !layerOf<IGPRasterLayer>(value_.get())) return S_OK;
    const String name = element_ ? pathOf(element_.get()) : textOf(value_.get());
    return tool_.ReportInputNoExist(&record_, BString(name), messages_);
  }

  bool exists() {
    VARIANT_BOOL found = VARIANT_FALSE;
    // A band is looked up by its path through another helper than all other values.
    if (query<IDERasterBand>(element_))
      return SUCCEEDED(tool_.m_dataHelper->Exists(pathOf(element_.get()), element_.get(), &found)) && found;
    return tool_.m_utilities->Exists(value_.get(), &found) == S_OK && found;
  }
  // A layer may carry its raster with it. Then the input counts as present even though its data
  // was not found.
  bool layerHasRaster() {
    const auto layer = layerOf<IGPRasterLayer>(value_.get());
    ComPtr<IUnknown> own;
    ComPtr<IRaster> raster;
    if (!layer || FAILED(layer->get_Layer(own.out())) || !own) return false;
    return SUCCEEDED(tool_.m_rasterHelper->GetRasterOfLayer(layer.get(), raster.out())) && raster;
  }

  HRESULT testPlace() {
    const auto layer = layerOf(value_.get());
    BString name;
    if (layer && !element_) layer->get_NameString(name.out());
    const String path = element_ ? pathOf(element_.get()) : String(name.c_str());
    const BString parent(tool_.GetParentFromString(path, false, false));
    // A layer name without a folder, such as roads, equals its own file part and is no path, so it
    // needs no container. An element counts as a path in any case.
    const bool isPath = element_ || GPCatalogPath(path).GetFile().CompareNoCase(path) != 0;
    const auto container = containerOf(path);
    // A place is missing only when neither a container nor a workspace name for the element can be
    // had.
    if (isPath && !container && !hasWorkspaceName())
      return tool_.ReportWorkspaceNoExist(&record_, parent, messages_);
    const bool isFolder = container && GEOUTIL_GetWorkspaceType(parent) == qiroFileSystemWorkspace;
    // A raster catalog lives in a geodatabase, so a plain folder is refused for it.
    return isFolder && query<IDERasterCatalog>(value_)
               ? tool_.ReportInvalidRCWorkspace(&record_, parent, messages_)
               : S_OK;
  }
  bool hasWorkspaceName() {
    BOOL inDatabase = 0;
    BString path;
    ComPtr<IName> workspace;
    return element_ &&
           SUCCEEDED(tool_.GetOutDEWorkspaceInfo(element_.get(), &inDatabase, path, workspace.out())) &&
           workspace;
  }

  // The second output of a tool would replace its first one.
  HRESULT testOtherOutputs() {
    const Place place = placeOfValue(*tool_.m_utilities, value_.get());
    // Only earlier parameters are compared, so a clash is told once and at the later output: if 2
    // and 4 share a place, the test of 4 reports it. A value without a place skips the loop.
    for (std::int32_t i = 0; place && i < index_; ++i) {
      ComPtr<IGPValue> other;
      const ParamRecord& record = *tool_.recordAt(i);
      // Inputs are no concern here, and derived outputs are not given a place by the user.
      if (record.direction != qiroGPParameterDirectionOutput ||
          record.parameterType == qiroGPParameterTypeDerived)
        continue;
      UnpackGPValue(parameters_, i, nullptr, other.out());
      if (placeOfValue(*tool_.m_utilities, other.get()) != place) continue;
      return refuse(L"Another output has the same place.");
    }
    return S_OK;
  }

  // Names the parameter as the user sees it, or by its plain name where it has no other. The
  // answer is E_FAIL, so the steps can return it directly.
  HRESULT refuse(const String& why) {
    constexpr std::int32_t kUnusableName = 864;
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kUnusableName, messages_,
                                   record_.displayName ? record_.displayName : record_.name, why);
    return E_FAIL;
  }

  // Sorts outputs into new ones and those that replace something. Both ways end in a refusal, a
  // warning or S_OK.
  HRESULT testOutput() {
    VARIANT_BOOL found = VARIANT_FALSE;
    std::int32_t overwrite = qiroMayNotOverwrite;
    if (tool_.m_utilities->Exists(value_.get(), &found) != S_OK)
      return tool_.ReportInvalidParameter(&record_, value_.get(), messages_);
    // An item of a catalog is treated as existing even if the search found nothing, because it is
    // replaced by other rules than a dataset.
    const bool isItem = element_ && tool_.isItemOfCatalog(pathOf(element_.get()));
    if (!element_ || !(found || isItem)) return testNew();
    // Asked before the right to overwrite, so that this right does not get round a failure here.
    const HRESULT same = tool_.CheckOutputIsSameAsInput(index_, value_.get(), messages_);
    if (FAILED(same) || GPFunctionBase::IsCloudRasterDataset(value_.get())) return same;
    tool_.m_analysisEnvironment->get_Overwrite(&overwrite);
    // The setting starts as not allowed, so if it cannot be read the old output stays.
    if (overwrite != qiroMayOverwrite) return tool_.ReportOutputExist(&record_, element_.get(), messages_);
    return testReplacement(isItem);
  }

  // Not every geodatabase keeps rasters. That is told before the work.
  HRESULT testNew() {
    if (!query<IDERasterDataset>(element_)) return S_OK;
    const Place place = placeOfValue(*tool_.m_utilities, value_.get());
    // Folders and unknown places raise no fault here; only a place in a geodatabase is asked
    // whether it takes a raster.
    const auto fault = !place || place.isInFolder() ? std::nullopt : place.refusal(DataKind::raster, true);
    // Of all faults only a bad name is told at this point; others pass.
    return fault && fault->reason == Fault::badName
               ? OutputRules(*tool_.m_utilities, messages_, place.path()).tell(*fault)
               : S_OK;
  }

  // An item of a raster catalog is a row, which gets another raster.
  HRESULT testReplacement(bool isItem) {
    ComPtr<IUnknown> old;
    const Place place = placeOfValue(*tool_.m_utilities, value_.get());
    // The result is not looked at: data that cannot be opened leaves old null, and the last test
    // then lets it pass.
    tool_.m_utilities->OpenDataset(value_.get(), old.out());
    // It may be overwritten: what is in the way is something else.
    const auto fault = isItem ? std::nullopt : place.refusal(kindOfElement(element_.get()), true);
    // The sentence depends on the fault: another kind of data gets its own wording, the fault's
    // own words are used where it has some, and a plain notice fills in for the rest.
    if (fault)
      return refuse(fault->reason == Fault::otherKind ? L"'" + fault->subject + L"' is something else."
                    : fault->words.IsEmpty()          ? L"'" + fault->subject + L"' is in the way."
                                                      : fault->words);
    // While a dialog is still open this is only a warning, since nothing is replaced yet.
    if (!isRunning_) return tool_.ReportOutputExistWarning(&record_, element_.get(), messages_);
    // The rules get no messages here, so that the failure is told once, by the report for this
    // parameter.
    return old && FAILED(OutputRules(*tool_.m_utilities, nullptr, place.path()).testOld(old.get()))
               ? tool_.ReportDeleteOutputFail(&record_, element_.get(), messages_)
               : S_OK;
  }

  GPRasterFuncBase& tool_;
  std::int32_t index_;
  // A reference into the records of the tool, so a test must not outlive them; ValidateExistence
  // keeps it on the stack.
  const ParamRecord& record_;
  IArray* parameters_;
  IGPMessages* messages_;
  ComPtr<IGPValue> value_;
  ComPtr<IDataElement> element_;  // null for values of other kinds
  // Set while the value is unpacked. Outside a run it excuses an input that does not exist yet.
  VARIANT_BOOL derived_ = VARIANT_FALSE;
  bool isRunning_;  // the tool starts as soon as all is well
};

// Runs the whole test for one parameter. Derived parameters are left out, since the tool decides
// on them itself.
HRESULT GPRasterFuncBase::ValidateExistence(std::int32_t index, IGPValue*, IArray* values, IArray* parameters,
                                            IGPMessages* messages, BOOL mayFix,
                                            IGPEnvironmentManager* environments) {
  const ParamRecord* const record = recordAt(index);
  if (!record) return E_FAIL;
  if (record->parameterType == qiroGPParameterTypeDerived) return S_OK;
  ExistenceTest test(*this, index, parameters, messages);
  if (test.element()) {
    const bool isOutput = record->direction == qiroGPParameterDirectionOutput;
    // Has to come before the extension and the existence are tested, because it may change the
    // path they look at. A path that the user altered is not moved.
    if (isOutput && mayFix && !IsAltered(parameters, index)) test.moveIntoWorkspace(environments);
    const HRESULT hr = ValidateDEExtension(index, values, parameters, mayFix, messages);
    // S_FALSE ends the test too, not just a failure.
    if (hr != S_OK) return hr;
  }
  return test.run();
}

// Warns when a projection file with the name of the output already lies in its folder, as it would
// then stand beside the new data.
HRESULT GPRasterFuncBase::CheckAdditionalFileExist(std::int32_t index, IDEGeoDataset* output,
                                                   IGPMessages* messages) {
  if (!output || !messages) return E_POINTER;
  const ParamRecord* const record = recordAt(index);
  VARIANT_BOOL isRaster = VARIANT_FALSE;
  BString name, format;
  ComPtr<IWorkspace> workspace;
  if (!record) return S_OK;
  m_rasterHelper->IsRaster(output, &isRaster);
  const HRESULT hr = isRaster ? GetRasterFileInfo(output, name, format, workspace.out())
                              : GetFeatureFileInfo(output, name, workspace.out());
  // Whatever cannot be determined gives no warning. The GRID format is left out, and so is any
  // workspace that is not a folder.
  if (FAILED(hr) || format.CompareNoCase(L"GRID") == 0 ||
      GEOUTIL_GetWorkspaceType(workspace.get()) != qiroFileSystemWorkspace)
    return S_OK;
  FileSystemPath projection(GEOUTIL_GetWorkspacePathName(workspace.get(), false));
  projection.AppendFile(name);
  // The extension is replaced, not added: for dem.tif the file looked for is dem.prj.
  projection.SetExtension(L".prj");
  if (!projection.Exists()) return S_OK;
  return ReportPrjFileExistsWarning(record, BString(pathOf(query<IDataElement>(output).get())), messages);
}

}  // namespace qiro
