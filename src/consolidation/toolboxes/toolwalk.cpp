/*
 * Visits the places in a tool where values, layer files, layers and other tools are named, and
 * hands each to changeValue(), changedFile(), changeLayer() or meetTool(). changeTool() starts
 * with the defaults and goes on into a model or a task; both lead to changeProcess(), and from
 * there to parameters, choices and settings. Objects are changed in place, and the owner then gets
 * its array, model or process put back.
 */
#include "src/consolidation/toolboxes/toolwalk.h"

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/gp/choices.h"
#include "platform/gp/valuetext.h"

namespace qiro::consolidation {

// The defaults are visited for tools of every kind, so a script tool has only those changed.
void ToolWalk::changeTool(IGPTool& tool) {
  changeDefaults(tool);
  if (const auto model = query<IGPModelTool>(&tool)) changeModel(*model);
  if (const auto task = query<IGPTask>(&tool)) changeTask(*task);
}

void ToolWalk::changeDefaults(IGPTool& tool) {
  ComPtr<IArray> parameters;
  const auto own = query<IGPToolParameters>(&tool);
  if (!own) return;
  check(tool.get_ParameterInfo(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) changeParameter(*parameter);
  // Hands back the same array, now with changed elements, so that the tool takes note of them. A
  // tool without this interface was left before anything was read.
  check(own->putref_Parameters(parameters.get()));
}

void ToolWalk::changeModel(IGPModelTool& tool) {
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
    // A variable that is no value leads to a call with null, so changeValue() has to bear that.
    changeValue(query<IGPValue>(variable).get());
    // One interface both reads and writes the layer file of a variable, so it stands for reader
    // and writer alike.
    if (const auto drawn = query<IMdVariableSymbology>(variable)) changeSymbology(*drawn, *drawn);
  }
  changeSettings(query<IGPEnvironmentManager>(settings).get());
  check(tool.putref_Model(model.get()));
}

// A task without a process has nothing to visit. The process is put back before the parts for the
// user are changed, as those are written to the task one by one, by the names of the process's
// parameters.
void ToolWalk::changeTask(IGPTask& task) {
  ComPtr<IMdProcess> process;
  ComPtr<IArray> parameters;
  check(task.get_Process(process.out()));
  if (!process) return;
  changeProcess(*process);
  check(task.putref_Process(process.get()));
  check(process->get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    changeUsersPart(task, nameOf(parameter.get()));
}

// What the task's user may choose, and the layer that shows it.
void ToolWalk::changeUsersPart(IGPTask& task, const wchar_t* name) {
  // Read only to be handed back unchanged, because PutParameter() writes it together with the
  // parameter and its choices.
  std::int32_t given = 0;
  ComPtr<IGPParameter> parameter;
  ComPtr<IGPDomain> choices;
  ComPtr<IUnknown> layer;
  check(task.GetParameter(name, &given, parameter.out(), choices.out()));
  check(task.get_Layer(name, layer.out()));
  if (parameter) changeParameter(*parameter);
  changeChoices(choices.get());
  // Both are changed before this one call writes them. Where the task has neither there is nothing
  // to put; the layer is changed in place and needs no call.
  if (parameter || choices) check(task.PutParameter(name, given, parameter.get(), choices.get()));
  if (const auto shown = query<ILayer>(layer)) changeLayer(*shown);
}

void ToolWalk::changeProcess(IMdProcess& process) {
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ComPtr<IGPEnvironmentManager> settings;
  check(process.get_Tool(tool.out()));
  check(process.get_Parameters(parameters.out()));
  check(process.get_EnvironmentManager(settings.out()));
  // The tool is only announced, not entered: whether to go on into it is up to meetTool().
  if (tool) meetTool(tool);
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) changeParameter(*parameter);
  changeSettings(settings.get());
}

// Value and domain may both be null and are passed on so. The layer file is visited only if the
// parameter can be read and written through the newer interfaces.
void ToolWalk::changeParameter(IGPParameter& parameter) {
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

void ToolWalk::changeChoices(IGPDomain* domain) {
  for (const auto& value : choicesIn(domain)) changeValue(value.get());
}

void ToolWalk::changeSettings(IGPEnvironmentManager* settings) {
  ComPtr<IArray> all;
  if (settings) check(settings->GetEnvironments(all.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(all)) {
    VARIANT_BOOL isSet = VARIANT_FALSE;
    ComPtr<IGPValue> value;
    // Without a flag isSet stays false, so variables of a model are passed over here;
    // changeModel() has visited them in its own loop.
    if (const auto flag = query<IGPEnvironmentSetFlag>(setting)) check(flag->get_IsSet(&isSet));
    check(setting->get_Value(value.out()));
    if (isSet) changeValue(value.get());
  }
}

// Reader and writer are two types because a parameter has separate interfaces for them. An empty
// name is never given to changedFile(), and a name that comes back the same is not written.
template <class Reader, class Writer>
void ToolWalk::changeSymbology(Reader& reader, Writer& writer) {
  BString file;
  check(reader.get_SymbologyLayer(file.out()));
  const String old = file.c_str(), changed = old.IsEmpty() ? old : changedFile(old);
  if (changed != old) check(writer.put_SymbologyLayer(changed));
}

}  // namespace qiro::consolidation
