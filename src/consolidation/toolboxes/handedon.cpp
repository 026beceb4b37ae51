#include "src/consolidation/toolboxes/handedon.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/warnings.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

using Places = std::map<String, String, LessNoCase>;  // in the package: new ones by old ones

// Tools name their outputs in many ways: in models, tasks and defaults.
class ToolPlaces {
 public:
  ToolPlaces(PackageRun& run, const Places& places) : run_(run), places_(places) {}

  void change(IGPTool& tool) {
    RunningTracker::goOn();
    changeDefaults(tool);
    if (const auto model = query<IGPModelTool>(&tool)) changeModel(*model);
    if (const auto task = query<IGPTask>(&tool)) changeTask(*task);
    const TravellingFolder package(run_.folders.package());
    check(tool.Store());
  }
  void change(IMdProcess& process) {
    ComPtr<IArray> parameters;
    ComPtr<IGPEnvironmentManager> settings;
    check(process.get_Parameters(parameters.out()));
    check(process.get_EnvironmentManager(settings.out()));
    changeAll(parameters.get());
    changeSettings(settings.get());
  }

 private:
  void changeDefaults(IGPTool& tool) {
    ComPtr<IArray> parameters;
    const auto own = query<IGPToolParameters>(&tool);
    if (!own) return;
    check(tool.get_ParameterInfo(parameters.out()));
    changeAll(parameters.get());
    check(own->putref_Parameters(parameters.get()));
  }
  void changeModel(IGPModelTool& tool) {
    ComPtr<IToolModel> model;
    ComPtr<IEnumMdProcess> processes;
    ComPtr<IEnumGPVariable> variables;
    ComPtr<IGPVariableManager> settings;
    check(tool.get_Model(model.out()));
    check(model->get_Processes(processes.out()));
    check(model->get_Variables(variables.out()));
    check(model->get_VariableManager(settings.out()));
    for (const ComPtr<IMdProcess>& process : elementsOf(processes)) change(*process);
    for (const ComPtr<IGPVariable>& variable : elementsOf(variables))
      changeValue(query<IGPValue>(variable).get());
    changeSettings(query<IGPEnvironmentManager>(settings).get());
    check(tool.putref_Model(model.get()));
  }
  void changeTask(IGPTask& task) {
    ComPtr<IMdProcess> process;
    ComPtr<IArray> parameters;
    check(task.get_Process(process.out()));
    if (!process) return;
    change(*process);
    check(task.putref_Process(process.get()));
    check(process->get_Parameters(parameters.out()));
    for (const auto& ofProcess : elementsOf<IGPParameter>(parameters)) {
      std::int32_t given = 0;
      ComPtr<IGPParameter> parameter;
      ComPtr<IGPDomain> choices;
      const String name = nameOf(ofProcess.get());
      check(task.GetParameter(name, &given, parameter.out(), choices.out()));
      if (!parameter) continue;
      changeValue(told(parameter, &IGPParameter::get_Value).get());
      check(task.PutParameter(name, given, parameter.get(), choices.get()));
    }
  }
  void changeAll(IArray* parameters) {
    for (const auto& parameter : elementsOf<IGPParameter>(parameters))
      changeValue(told(parameter, &IGPParameter::get_Value).get());
  }
  void changeSettings(IGPEnvironmentManager* settings) {
    ComPtr<IArray> all;
    if (settings) check(settings->GetEnvironments(all.out()));
    for (const auto& setting : elementsOf<IGPEnvironment>(all)) {
      VARIANT_BOOL isSet = VARIANT_FALSE;
      if (const auto flag = query<IGPEnvironmentSetFlag>(setting)) check(flag->get_IsSet(&isSet));
      if (isSet) changeValue(told(setting, &IGPEnvironment::get_Value).get());
    }
  }
  void changeValue(IGPValue* value) {
    changePaths(value, [&](const String& path) {
      const auto now = places_.find(path);
      return NewPath{now == places_.end() ? String() : now->second};
    });
  }

  PackageRun& run_;
  const Places& places_;
};

// Where the tools of the package look for data that lies there here; empty where none does. One may ask for a whole
// workspace.
String placeAsked(const std::map<std::wstring, String>& asked, const std::wstring& path) {
  std::wstring rest;
  for (String place(path); place.GetLength() > 1; place = FileSystemPath(place).GetPath()) {
    const auto known = asked.find(place.str());
    const String found = known == asked.end() ? String() : known->second + rest.c_str();
    if (known != asked.end() && (rest.empty() || GPCatalogPath(found).Exists())) return found;
    rest = path.substr(FileSystemPath(place).GetPath().GetLength());
  }
  return {};
}

}  // namespace

String placeToBeMade(PackageRun& run, const String& path) {
  const String database = GPCatalogPath(path).GetDatabase();
  ComPtr<IUnknown> opened;
  if (database.IsEmpty() || database == path || !FileExists(database.view())) return {};
  if (FAILED(run.utilities->OpenDatasetFromPath(database, opened.out())) || !query<IWorkspace>(opened)) return {};
  Target& target = run.targetOf(query<IWorkspace>(opened));
  target.isNeeded = true;
  target.workspace();
  run.tools.awaited.insert(canonicalPath(path.view()));
  return target.workspacePath() + path.Mid(database.GetLength());
}

void joinPlaces(PackageRun& run, IMdProcess* process) {
  std::map<std::wstring, String> asked;
  std::set<std::wstring> withServer;
  Places places;
  for (const auto& [path, copy] : run.tools.data) asked.emplace(canonicalPath(path), copy);
  for (const std::wstring& path : run.tools.kept) withServer.insert(canonicalPath(path));
  for (const auto& [path, scratch] : run.tools.outputs.all()) {
    if (withServer.contains(path))
      warn(L"One tool makes '" + String(path) +
           L"', and another reads it. At the server the first writes to its scratch place, and the other reads what "
           L"the server has there.");
    const String place = placeAsked(asked, path);
    run.tools.awaited.erase(path);
    if (place.IsEmpty() || !run.folders.hold(place)) continue;
    places[scratch] = place;
    run.tools.writers.insert(place.Mid(run.folders.release().GetLength() + 1).str());
  }
  for (const std::wstring& path : run.tools.awaited)
    throw Failure{E_FAIL, L"'" + path + L"' does not exist or cannot be opened."};
  if (places.empty()) return;
  ToolPlaces all(run, places);
  for (const auto& known : run.tools.packedTools) all.change(*known.copy);
  if (process) all.change(*process);
}

}  // namespace qiro::consolidation
