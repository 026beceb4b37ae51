// The tools of a toolbox that a server will run: they are pointed at the server's own data, where they stand.
#include <set>

#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/choices.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/errortext.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/swizzle.h"
#include "src/consolidation/toolboxes/swizzledscripts.h"
#include "src/consolidation/toolboxes/toolsymbology.h"
#include "src/consolidation/toolcopies.h"
#include "src/utilities/report.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

class SwizzledTools {
 public:
  explicit SwizzledTools(PackageRun& run)
      : run_(run), scripts_(run, [this](const String& path) { changeOpened(path); }) {}

  // With the toolboxes that its scripts open.
  void changeToolbox(IGPToolbox& toolbox) {
    ComPtr<IEnumGPTool> tools;
    check(toolbox.get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) changeTool(tool);
  }

 private:
  void changeOpened(const String& path) {
    if (!opened_.insert(canonicalPath(path.view())).second) return;
    ComPtr<IUnknown> opened;
    if (FAILED(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out())))
      return warn(L"'" + path + L"' stays as it is, since it cannot be opened. " + takeErrorText());
    if (const auto toolbox = query<IGPToolbox>(opened)) changeToolbox(*toolbox);
  }

  // Tools that run each other come here more than once. Those of the installation have nobody's data.
  void changeTool(const ComPtr<IGPTool>& tool) {
    ComPtr<IGPToolbox> toolbox;
    BString path;
    for (const auto& known : seen_)
      if (isSameObject(known, tool)) return;
    seen_.push_back(tool);
    RunningTracker::goOn();
    check(tool->get_Toolbox(toolbox.out()));
    if (toolbox) check(toolbox->get_PathName(path.out()));
    if (path.IsEmpty()) return;
    if (query<IScriptFileToolbox>(toolbox)) return scripts_.changeFile(path.c_str());
    const auto model = query<IGPModelTool>(tool);
    const auto script = query<IGPScriptTool>(tool);
    const auto task = query<IGPTask>(tool);
    if (!isToolboxs(run_, path.c_str()))
      return warn(L"'" + String(path.c_str()) +
                  L"' lies outside of the toolbox's folder: its tools still name their own data.");
    changeDefaults(*tool);
    if (model) changeModel(*model);
    if (script) changeScript(*script, path.c_str());
    if (task) changeTask(*task);
    if (isInstalledOne(*tool))
      changeSymbologyOf(*tool, [&](const String& file) { return swizzledPath(run_, file).value_or(file); });
    check(tool->Store());
  }

  void changeDefaults(IGPTool& tool) {
    ComPtr<IArray> parameters;
    const auto own = query<IGPToolParameters>(&tool);
    if (!own) return;
    check(tool.get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) changeParameter(*parameter);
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
    for (const ComPtr<IMdProcess>& process : elementsOf(processes)) changeProcess(*process);
    for (const ComPtr<IGPVariable>& variable : elementsOf(variables)) {
      changeValue(query<IGPValue>(variable).get());
      if (const auto drawn = query<IMdVariableSymbology>(variable)) changeSymbology(*drawn, *drawn);
    }
    changeSettings(query<IGPEnvironmentManager>(settings).get());
    check(tool.putref_Model(model.get()));
  }

  void changeScript(IGPScriptTool& tool, const String& toolbox) {
    BString file, text, validation;
    const auto kept = query<IGPScriptText>(&tool);
    check(tool.get_FileName(file.out()));
    check(tool.get_ValidationScript(validation.out()));
    if (kept) check(kept->get_Text(text.out()));
    if (!file.IsEmpty()) scripts_.changeFile(file.c_str());
    const String newText = text.IsEmpty() ? String() : scripts_.changedText(toolbox, text.c_str());
    const String newValidation =
        validation.IsEmpty() ? String() : scripts_.changedText(toolbox, validation.c_str());
    if (!newText.IsEmpty()) check(kept->put_Text(newText));
    if (!newValidation.IsEmpty()) check(tool.put_ValidationScript(newValidation));
  }

  void changeTask(IGPTask& task) {
    check(task.put_IsPackaged(VARIANT_FALSE));
    check(query<IGPTaskText>(&task)->put_Text(L""));
    ComPtr<IMdProcess> process;
    ComPtr<IArray> parameters;
    check(task.get_Process(process.out()));
    if (!process) return;
    changeProcess(*process);
    check(task.putref_Process(process.get()));
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      check(parameter->get_Name(name.out()));
      changeUsersPart(task, name);
    }
  }

  // What the task's user may choose, and the layer that shows it.
  void changeUsersPart(IGPTask& task, const wchar_t* name) {
    std::int32_t given = 0;
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPDomain> choices;
    ComPtr<IUnknown> layer;
    check(task.GetParameter(name, &given, parameter.out(), choices.out()));
    check(task.get_Layer(name, layer.out()));
    if (parameter) changeParameter(*parameter);
    changeChoices(choices.get());
    if (parameter || choices) check(task.PutParameter(name, given, parameter.get(), choices.get()));
    if (const auto shown = query<ILayer>(layer)) swizzleLayer(run_, *shown);
  }

  void changeProcess(IMdProcess& process) {
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    ComPtr<IGPEnvironmentManager> settings;
    check(process.get_Tool(tool.out()));
    check(process.get_Parameters(parameters.out()));
    check(process.get_EnvironmentManager(settings.out()));
    if (tool) changeTool(tool);
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) changeParameter(*parameter);
    changeSettings(settings.get());
  }

  void changeParameter(IGPParameter& parameter) {
    ComPtr<IGPValue> value;
    ComPtr<IGPDomain> domain;
    check(parameter.get_Value(value.out()));
    check(parameter.get_Domain(domain.out()));
    changeValue(value.get());
    changeChoices(domain.get());
    const auto drawn = query<IGPParameter3>(&parameter);
    const auto edit = query<IGPParameterEdit3>(&parameter);
    if (drawn && edit) changeSymbology(*drawn, *edit);
  }

  void changeChoices(IGPDomain* domain) {
    for (const auto& value : choicesIn(domain)) changeValue(value.get());
  }

  void changeSettings(IGPEnvironmentManager* settings) {
    ComPtr<IArray> all;
    if (settings) check(settings->GetEnvironments(all.out()));
    for (const auto& setting : elementsOf<IGPEnvironment>(all)) {
      VARIANT_BOOL isSet = VARIANT_FALSE;
      ComPtr<IGPValue> value;
      if (const auto flag = query<IGPEnvironmentSetFlag>(setting)) check(flag->get_IsSet(&isSet));
      check(setting->get_Value(value.out()));
      if (isSet) changeValue(value.get());
    }
  }

  template <class Reader, class Writer>
  void changeSymbology(Reader& reader, Writer& writer) {
    BString file;
    check(reader.get_SymbologyLayer(file.out()));
    const auto servers = file.IsEmpty() ? std::nullopt : swizzledPath(run_, file.c_str());
    if (servers) check(writer.put_SymbologyLayer(*servers));
  }

  void changeValue(IGPValue* value) {
    changePaths(
        value, [&](const String& path) { return NewPath{swizzledPath(run_, path).value_or(L"")}; },
        [&](const String& text) { return swizzledText(run_, text); });
  }

  PackageRun& run_;
  SwizzledScripts scripts_;
  std::vector<ComPtr<IGPTool>> seen_;
  std::set<std::wstring> opened_;  // toolboxes
};

}  // namespace

void swizzleTaskToolbox(PackageRun& run, IGPToolbox& toolbox) { SwizzledTools(run).changeToolbox(toolbox); }

}  // namespace qiro::consolidation
