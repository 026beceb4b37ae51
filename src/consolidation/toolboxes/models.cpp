/*
 * Packs the model of a tool and gives it back to the tool. The processes go first: each packs the
 * variables that it fills under its own settings, and adds the places that it writes to
 * run.inHand.madeHere for those that follow. Then the variables get their new values, the texts
 * about fields are taken over, and the settings are packed at the end. Nested models are searched
 * for the places that they write, with the help of valuesIn.
 */
#include "src/consolidation/toolboxes/models.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/result.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/toolboxes/steplayers.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolboxes/values.h"

namespace qiro::consolidation {

// Values are handed out as the parameters hold them: one may be null, or a variable that is not
// unpacked. The first flag holds for each output, the second only for outputs that are not
// derived.
std::vector<ModelValue> valuesIn(IToolModel& model) {
  std::vector<ModelValue> values;
  ComPtr<IEnumMdProcess> processes;
  check(model.get_Processes(processes.out()));
  for (const ComPtr<IMdProcess>& process : elementsOf(processes)) {
    ComPtr<IArray> parameters;
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      ComPtr<IGPValue> value;
      check(parameter->get_Value(value.out()));
      const bool isDerived = told(parameter, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived;
      values.push_back({value, isOutput(parameter.get()), isOutput(parameter.get()) && !isDerived});
    }
  }
  return values;
}

namespace {

// What its caller fills: the names that a model's variables have, too.
std::set<String, LessNoCase> givenNames(IGPTool& tool) {
  std::set<String, LessNoCase> names;
  ComPtr<IArray> parameters;
  check(tool.get_ParameterInfo(parameters.out()));
  // Derived parameters do not count, since no caller fills them: where they lie is up to the
  // model.
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    if (told(parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived)
      names.insert(told(parameter, &IGPParameter::get_DisplayName));
  return names;
}

// Where a model writes that a process runs, and those that it runs itself. A place that its caller says is known from
// the process.
void addWritten(const ComPtr<IGPTool>& tool, std::set<std::wstring>& places,
                std::vector<ComPtr<IGPTool>>& seen) {
  ComPtr<IToolModel> model;
  ComPtr<IEnumMdProcess> processes;
  const auto own = query<IGPModelTool>(tool);
  // Models can run each other, so each is entered once; what is no model ends the walk here.
  if (!own || std::ranges::any_of(seen, [&](const auto& known) { return isSameObject(known, tool); })) return;
  seen.push_back(tool);
  check(own->get_Model(model.out()));
  const auto given = givenNames(*tool);
  for (const ModelValue& each : valuesIn(*model)) {
    const auto variable = query<IGPVariable>(each.value);
    if (!each.isOutput || !each.value || given.contains(told(variable, &IGPVariable::get_Name))) continue;
    if (const std::wstring place = placeOf(each.value); !place.empty()) places.insert(place);
  }
  check(model->get_Processes(processes.out()));
  for (const ComPtr<IMdProcess>& process : elementsOf(processes))
    addWritten(told(process, &IMdProcess::get_Tool), places, seen);
}

// Where data is found with what its text leaves to the model's settings, it comes along; else they stay as
// they are.
ComPtr<IGPValue> packGiven(PackageRun& run, const ComPtr<IGPValue>& value) {
  if (isOpen(run, value)) return packOpenValue(run, value);
  const auto filled = withVariables(run, value);
  const bool isItself = isSameObject(filled, value);
  // A value with nothing to fill in is packed even if its data is missing. One that was filled is
  // packed only if its data exists; otherwise the old value goes back with its text unfilled.
  return isItself || exists(run, filled) ? packValue(run, filled, {.mayBeMissing = true}) : value;
}

ComPtr<IGPValue> packVariable(PackageRun& run, IGPVariable& variable, const ComPtr<IGPValue>& value,
                              bool isMade) {
  BString name;
  check(variable.get_Name(name.out()));
  // These names come before all else, whether a process fills the variable or not.
  if (run.inHand.outputPlaces.contains(name.c_str())) return scratchPlaceLike(value);
  return isMade ? inScratchPlace(run, value) : packGiven(run, value);
}

// The variables that a process fills, packed while its settings say where their names lie.
using MadeVariables = std::map<IUnknown*, ComPtr<IGPValue>>;
void packMade(PackageRun& run, IMdProcess& process, MadeVariables& made) {
  ComPtr<IArray> parameters;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    const auto variable = query<IGPVariable>(told(parameter, &IGPParameter::get_Value));
    if (!variable || !isOutput(parameter.get())) continue;
    check(GPFunctionBase::UnpackGPValue(variable.get(), value.out()));
    // The key is the variable's IUnknown, which COM keeps the same for one object, so
    // packVariables finds it again by another interface. Keys own nothing: the model holds its
    // variables meanwhile.
    if (value) made[query<IUnknown>(variable).get()] = packVariable(run, *variable, value, true);
  }
}

// What their texts say of fields is taken over when the variables are packed, too.
std::vector<FieldTexts> packProcesses(PackageRun& run, IToolModel& model, MadeVariables& variables) {
  std::vector<FieldTexts> texts;
  ComPtr<IEnumMdProcess> processes;
  check(model.get_Processes(processes.out()));
  for (const ComPtr<IMdProcess>& process : elementsOf(processes)) {
    ComPtr<IGPEnvironmentManager> settings;
    std::set<std::wstring> made, written;
    std::vector<ComPtr<IGPTool>> seen;
    RunningTracker::goOn();
    // Asked before the tool is packed, while its values still name the places that they had.
    addWritten(told(process, &IMdProcess::get_Tool), written, seen);
    check(process->get_EnvironmentManager(settings.out()));
    {
      const WithSettings here(run, settings.get());
      // The texts are read while the values name the old data, so this has to stand before the
      // packing below.
      texts.emplace_back(run, *process);
      packToolOf(run, *process);
      packMade(run, *process, variables);
      made = packValuesOf(run, *process, ProcessUse::Runs);
      markAltered(*process, false);
    }
    // Added only after the process is packed: its places count as made for later processes, not
    // for itself.
    run.inHand.madeHere.merge(made);
    run.inHand.madeHere.merge(written);
  }
  return texts;
}

// They may name each other: none has its new value before all are packed.
void packVariables(PackageRun& run, IToolModel& model, const MadeVariables& made) {
  ComPtr<IEnumGPVariable> variables;
  std::vector<std::pair<ComPtr<IGPVariable>, ComPtr<IGPValue>>> values;
  check(model.get_Variables(variables.out()));
  for (const ComPtr<IGPVariable>& variable : elementsOf(variables)) {
    ComPtr<IGPValue> value;
    BString drawn;
    const auto symbology = query<IMdVariableSymbology>(variable);
    check(symbology->get_SymbologyLayer(drawn.out()));
    if (!drawn.IsEmpty()) check(symbology->put_SymbologyLayer(packSymbology(run, drawn.c_str())));
    check(GPFunctionBase::UnpackGPValue(variable.get(), value.out()));
    const auto known = made.find(query<IUnknown>(variable).get());
    const bool isMade = known != made.end();
    // What a process fills was packed under that process's settings and is taken from there;
    // packed again here it would be read under those of the model. Variables without a value stay
    // as they are.
    if (value)
      values.emplace_back(variable, isMade ? known->second : packVariable(run, *variable, value, false));
  }
  for (const auto& [variable, value] : values) check(variable->putref_Value(value.get()));
}

}  // namespace

void packModel(PackageRun& run, IGPModelTool& tool) {
  ComPtr<IToolModel> model;
  ComPtr<IGPVariableManager> variables;
  check(tool.get_Model(model.out()));
  check(model->get_VariableManager(variables.out()));
  const auto settings = query<IGPEnvironmentManager>(variables);
  MadeVariables made;
  // Both are read from the model while nothing in it is changed yet, and are there for all that is
  // packed below.
  run.inHand.openVariables = openVariables(*query<IGPTool>(&tool), *model);
  run.inHand.stepLayers = layersOfSteps(*model);
  const WithSettings here(run, settings.get());
  std::vector<FieldTexts> texts = packProcesses(run, *model, made);
  packVariables(run, *model, made);
  // Inputs of a process can be variables, whose new values are there only after packVariables.
  // Taken over earlier, the texts would still meet the old data.
  for (FieldTexts& each : texts) each.takeOver();
  // Until here the settings tell where the names in values lie, so their own values are changed
  // last.
  if (settings) packSettings(run, *settings);
  check(tool.putref_Model(model.get()));
}

}  // namespace qiro::consolidation
