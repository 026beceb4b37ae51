#include "src/consolidation/toolboxes/outsidedata.h"

#include <set>

#include "platform/carto/layer.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/gp/result.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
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
  explicit OutsideData(const PackageRun& run) : run_(run) {}
  const std::set<std::wstring>& paths() const { return paths_; }

  void addToolbox(const String& path) {
    ComPtr<IUnknown> opened;
    ComPtr<IEnumGPTool> tools;
    check(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out()));
    if (const auto toolbox = query<IGPToolbox>(opened)) check(toolbox->get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) addTool(*tool);
  }
  void addResult(const String& path) {
    const ResultFile file(path);
    for (const auto& items : {file.layers, file.tables})
      for (const auto& item : elementsOf<IUnknown>(items)) addLayer(item.get());
    if (!file.toolbox().IsEmpty()) return;
    for (const auto& process : elementsOf<IMdProcess>(file.processes())) addProcess(*process);
  }

 private:
  void add(const String& path) {
    const String database = GPCatalogPath(path).GetDatabase();
    const String file = database.IsEmpty() ? path : database;
    if (FileSystemPath(file).IsRelative() || staysOutside(path) || !FileExists(file.view())) return;
    if (!isWrittenIn(canonicalPath(file.view()), canonicalPath(run_.sourceFolder.view())))
      paths_.insert(path.str());
  }
  void addValue(const ComPtr<IGPValue>& value) {
    const auto copy = value ? cloneOf(value) : nullptr;
    changePaths(
        copy.get(), [&](const String& path) { return add(path), NewPath{}; },
        [&](const String& text) { return add(text), text; });
  }
  void addParameters(IArray* parameters) {
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      auto direction = qiroGPParameterDirectionInput;
      check(parameter->get_Direction(&direction));
      if (direction == qiroGPParameterDirectionInput) addValue(told(parameter, &IGPParameter::get_Value));
    }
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
    const auto model = told(&tool, &IGPModelTool::get_Model);
    const auto process = told(&tool, &IGPTask::get_Process);
    if (model)
      for (const ModelValue& each : valuesIn(*model))
        if (!each.isOutput) addValue(each.value);
    if (process) addProcess(*process);
    add(told(&tool, &IGPScriptTool::get_FileName));
  }
  void addLayer(IUnknown* layer) {
    check(repointNames(layer, [&](IName* name, qiroDataLink) { return add(catalogPathOf(name)), S_FALSE; }));
    const auto members = query<ICompositeLayer>(layer);
    for (const ComPtr<ILayer>& member : elementsOf(members)) addLayer(member.get());
  }

  const PackageRun& run_;
  std::set<std::wstring> paths_;
};

}  // namespace

bool isToolFile(const String& path) { return path.EndsWithNoCase(L".tbx") || path.EndsWithNoCase(L".rlt"); }

void tellWhatStays(PackageRun& run, const String& file) {
  OutsideData data(run);
  const HRESULT hr =
      answer([&] { file.EndsWithNoCase(L".tbx") ? data.addToolbox(file) : data.addResult(file); });
  if (hr == E_ABORT) throw hr;
  const String name = FileSystemPath(file).GetFile();
  if (FAILED(hr)) warnOfLoss(L"What '" + name + L"' uses from outside of the folder", hr);
  for (const std::wstring& path : data.paths())
    warn(L"'" + name + L"' uses '" + path + L"' from outside of the folder, which does not come along.");
}

}  // namespace qiro::consolidation
