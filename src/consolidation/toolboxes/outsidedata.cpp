/*
 * Finds the data that a toolbox, script or stored result names outside of the packed folder, and
 * warns of each path. tellWhatStays chooses the reader by the file's ending; tools, parameters,
 * models, processes and layers are then followed down until their paths reach add or addText.
 * These fill two sets, one for what stays behind and one for whole paths that lead into the
 * folder. The warnings come after the reading, also when it failed halfway, but not when it was
 * aborted.
 */
#include "src/consolidation/toolboxes/outsidedata.h"

#include <set>

#include "platform/carto/layer.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/carriedscripts.h"
#include "platform/gp/result.h"
#include "platform/gp/valuetext.h"
#include "platform/json/textlist.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/models.h"
#include "src/consolidation/warnings.h"
#include "src/server/resultfile.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

// Goes through all that names data, and changes nothing.
class OutsideData {
 public:
  explicit OutsideData(PackageRun& run) : run_(run) {}
  const std::set<std::wstring>& paths() const { return paths_; }

  void addToolbox(const String& path) {
    ComPtr<IUnknown> opened;
    ComPtr<IEnumGPTool> tools;
    check(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out()));
    if (const auto toolbox = query<IGPToolbox>(opened)) check(toolbox->get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) addTool(*tool);
  }
  // Whole paths lead to this machine also where they name what came with the folder.
  void addScript(const String& path) {
    ComPtr<IJSONObject> places;
    check(create<IScriptCarrier>(CLSID_ScriptCarrier)->GetPlaces(path, places.out()));
    for (const String& found : textsIn(places.get(), L"found")) add(found);
    // What the script says goes through addText, so that whole paths into the folder are noticed,
    // too. The paths under "found" are only checked for lying outside.
    for (const auto& each : objectsIn(arrayIn(places.get(), L"said").get()))
      addText(textIn(each.get(), L"path"));
  }
  const std::set<std::wstring>& inside() const { return inside_; }
  // Layers and tables are read from every result, but processes only where it names no toolbox.
  void addResult(const String& path) {
    const ResultFile file(path);
    for (const auto& items : {file.layers, file.tables})
      for (const auto& item : elementsOf<IUnknown>(items)) addLayer(item.get());
    if (!file.toolbox().IsEmpty()) return;
    for (const auto& process : elementsOf<IMdProcess>(file.processes())) addProcess(*process);
  }

 private:
  // A table in a geodatabase is no file that could be looked for on the disk, so the geodatabase
  // stands for it: "d/t.gdb" for "d/t.gdb/roads".
  static String fileOf(const String& path) {
    const String database = GPCatalogPath(path).GetDatabase();
    return database.IsEmpty() ? path : database;
  }
  void add(const String& path) {
    const String file = fileOf(path);
    // Only what exists on this machine is worth a warning.
    if (FileSystemPath(file).IsRelative() || staysOutside(path) || !FileExists(file.view())) return;
    // Both sides are made canonical, since the same folder can be written in several ways and
    // would else seem to be outside. The set keeps the path as it was named, so two tables of one
    // geodatabase get a warning each.
    if (!isWrittenIn(canonicalPath(file.view()), canonicalPath(run_.sourceFolder.view())))
      paths_.insert(path.str());
  }
  // Values that name data are kept as seen from their toolbox. Texts lead to where they led here, also where they only
  // have a path in them: "--in=/data/roads.shp".
  void addText(const String& text) {
    const String path = FileSystemPath(text).IsRelative() ? pathOfThisMachineIn(run_, text.str()) : text;
    add(path);
    // Such a file has a counterpart in the copy, but the text goes on leading to the one here.
    // Only texts get into this set.
    if (!path.IsEmpty() && !placeInCopy(fileOf(path), run_.sourceFolder, run_.targetFolder).IsEmpty())
      inside_.insert(path.str());
  }
  void addValue(const ComPtr<IGPValue>& value) {
    // changePaths serves as a walk through the value here. It gets a clone, and the functions
    // answer with no new path and with the same text, so the stored value keeps its state.
    const auto copy = value ? cloneOf(value) : nullptr;
    changePaths(
        copy.get(), [&](const String& path) { return add(path), NewPath{}; },
        [&](const String& text) { return addText(text), text; });
  }
  void addParameters(IArray* parameters) {
    // Outputs are left out: what a tool writes does not have to come along.
    for (const auto& parameter : elementsOf<IGPParameter>(parameters))
      if (isInput(parameter.get())) addValue(told(parameter, &IGPParameter::get_Value));
  }
  void addProcess(IMdProcess& process) {
    ComPtr<IArray> parameters;
    check(process.get_Parameters(parameters.out()));
    addParameters(parameters.get());
  }
  void addTool(IGPTool& tool) {
    ComPtr<IArray> parameters;
    check(tool.get_ParameterInfo(parameters.out()));
    addParameters(parameters.get());
    // A tool is asked for a model, a process and a script file in turn, as its kind is not known
    // beforehand.
    const auto model = told(&tool, &IGPModelTool::get_Model);
    const auto process = told(&tool, &IGPTask::get_Process);
    if (model)
      for (const ModelValue& each : valuesIn(*model))
        if (!each.isOutput) addValue(each.value);
    if (process) addProcess(*process);
    add(told(&tool, &IGPScriptTool::get_FileName));
  }
  void addLayer(IUnknown* layer) {
    // The function only reads the path and answers S_FALSE, without giving the layer another name.
    check(repointNames(layer, [&](IName* name, qiroDataLink) { return add(catalogPathOf(name)), S_FALSE; }));
    const auto members = query<ICompositeLayer>(layer);
    // Groups are followed to any depth. A path that is met twice is still told once, as the sets
    // drop duplicates.
    for (const ComPtr<ILayer>& member : elementsOf(members)) addLayer(member.get());
  }

  PackageRun& run_;
  std::set<std::wstring> paths_, inside_;
};

// Toolboxes of Python count as scripts: addScript reads them, and the advice for their paths is to
// begin at __file__.
bool isScript(const String& path) {
  return path.EndsWithNoCase(L".py") || path.EndsWithNoCase(L".pyw") || path.EndsWithNoCase(L".pyt");
}

}  // namespace

// tellWhatStays takes each file that is neither a script nor a .tbx for a stored result, so
// another ending here needs a branch there, too.
bool isToolFile(const String& path) {
  return path.EndsWithNoCase(L".tbx") || path.EndsWithNoCase(L".rlt") || isScript(path);
}

void tellWhatStays(PackageRun& run, const String& file) {
  OutsideData data(run);
  const HRESULT hr = answer([&] {
    if (isScript(file))
      data.addScript(file);
    else if (file.EndsWithNoCase(L".tbx"))
      data.addToolbox(file);
    else
      data.addResult(file);
  });
  // An abort has to end the packing and must not turn into a warning. After other failures the
  // paths found until then are still told.
  if (hr == E_ABORT) throw hr;
  const String name = FileSystemPath(file).GetFile();
  if (FAILED(hr)) warnOfLoss(L"What '" + name + L"' uses from outside of the folder", hr);
  for (const std::wstring& path : data.paths())
    warn(L"'" + name + L"' uses '" + path + L"' from outside of the folder, which does not come along.");
  for (const std::wstring& path : data.inside())
    warn(L"'" + name + L"' names '" + path +
         L"' by its whole path, and does not look in the package. Have it begin at '" +
         (isScript(file) ? L"__file__" : kPackageWorkspace) + L"'.");
}

}  // namespace qiro::consolidation
