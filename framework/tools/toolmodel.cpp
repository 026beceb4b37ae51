/*
 * Keeps a model as named variables and an ordered list of processes that share them, and copies,
 * stores and runs it. Variables are also entered as settings of the model, so that texts can name
 * them; byName_ serves the lookups and follows renames. Processes that are added, copied or loaded
 * have their variables exchanged for the model's own of the same names. A run puts the parameter
 * values into the variables, runs the processes in order, and takes the outputs out of the
 * variables again.
 */
#include "framework/tools/toolmodel.h"

#include <algorithm>

#include "framework/environment/setvalues.h"
#include "framework/scripting/endingtracker.h"
#include "framework/tools/claimednames.h"
#include "framework/tools/modelrun.h"
#include "framework/tools/process.h"
#include "framework/tools/storedform.h"
#include "framework/tools/toolrun.h"
#include "framework/utilities/layervalue.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/storagefolder.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "platform/text/objectstream.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr short kVersion = 1;

String nameOf(IGPVariable* variable) {
  BString name;
  check(variable->get_Name(name.out()));
  return name.c_str();
}

// A variable as a setting of its model: texts name both in the same way. It is not stored with the settings,
// nor copied with them.
class VariableSetting final : public Object<IGPEnvironment> {
 public:
  // name_ must be declared before variable_: members are initialized in that order, and the name
  // has to be read before the pointer is moved away. It stays as it is; after a rename
  // followNames() makes a new setting.
  explicit VariableSetting(ComPtr<IGPVariable> variable)
      : name_(nameOf(variable.get())), variable_(std::move(variable)) {}
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_DisplayName(BSTR* name) override { return get_Name(name); }
  // Asks the variable each time, so a text sees the value that an earlier step has put there.
  HRESULT get_Value(IGPValue** value) override {
    return GPFunctionBase::UnpackGPValue(variable_.get(), value);
  }
  HRESULT putref_Value(IGPValue* value) override { return variable_->putref_Value(value); }
  HRESULT get_DataType(IGPDataType** type) override { return variable_->get_DataType(type); }
  HRESULT get_Domain(IGPDomain** domain) override { return domain ? (*domain = nullptr, S_OK) : E_POINTER; }

 private:
  const String name_;
  const ComPtr<IGPVariable> variable_;
};

// Stands in a stored process for the variable of its name.
ComPtr<IGPVariable> nameOnly(IGPVariable* variable) {
  // Carries the name and the data type but no value, since the value is stored once, with the
  // variable itself.
  const auto reference = create<IGPVariable>(CLSID_GPVariable);
  ComPtr<IGPDataType> type;
  check(variable->get_DataType(type.out()));
  check(reference->put_Name(nameOf(variable)));
  check(reference->putref_DataType(type.get()));
  return reference;
}

}  // namespace

ToolModel::ToolModel() : settings_(create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager)) {}

ToolModel::ToolModel(const ToolModel& other)
    : Object(), settings_(settingsWithin(nullptr, other.settings_.get())) {
  // The variables are copied before the processes, so that ownOf() below finds the copies by name.
  // Otherwise the new model would take in the variables that the cloned processes bring, and the
  // copies would come too late.
  for (const auto& variable : other.variables_) check(AddVariable(copyOfVariable(variable.get()).get()));
  for (const auto& process : other.processes_) {
    processes_.push_back(cloneOf(process));
    exchangeVariables(processes_.back().get(), [&](IGPVariable* shared) { return ownOf(shared); });
  }
  forEachPart([](const ComPtr<IGPValue>& value) { keepLayerObject(value.get(), nullptr); });
}

HRESULT ToolModel::get_Processes(IEnumMdProcess** processes) {
  return answer([&] { return enumerate<IEnumMdProcess, IMdProcess>(processes_).copyTo(processes); });
}
HRESULT ToolModel::get_Variables(IEnumGPVariable** variables) {
  return answer([&] { return enumerate<IEnumGPVariable, IGPVariable>(variables_).copyTo(variables); });
}
HRESULT ToolModel::get_VariableManager(IGPVariableManager** manager) {
  // The manager is handed out with the current names: renames are followed first.
  return answer([&] { return followNames(), query<IGPVariableManager>(settings_).copyTo(manager); });
}
HRESULT ToolModel::GetVariable(const wchar_t* name, IGPVariable** variable) {
  return answer([&] { return find(name).copyTo(variable); });
}

ComPtr<IGPVariable> ToolModel::find(const wchar_t* name) {
  followNames();
  const auto place = byName_.find(String(name));
  return place == byName_.end() ? nullptr : place->second.variable;
}

// A name that is taken already stays with its first variable; then no setting is added either.
void ToolModel::enter(const ComPtr<IGPVariable>& variable) {
  const auto setting = make<VariableSetting>(variable);
  if (byName_.try_emplace(nameOf(variable.get()), variable, setting).second)
    check(settings_->AddEnvironment(setting.get()));
}

// Brings byName_ and the settings up to date after renames. All renamed entries are taken out
// before one is entered again: if "A" and "B" have swapped names, entering the first at once would
// meet the old entry of the other and be dropped.
void ToolModel::followNames() {
  const std::lock_guard lock(following_);
  // The count is taken before the names are looked at, so that a rename during the loop makes the
  // next call look again. While it has not changed, a lookup costs no walk through the variables.
  const auto renamed = GPVariableBase::countRenamed();
  if (renamed == renamed_) return;
  std::vector<ComPtr<IGPVariable>> others;
  for (auto place = byName_.begin(); place != byName_.end();) {
    const auto& [name, known] = *place;
    if (nameOf(known.variable.get()) == name) {
      ++place;
    } else {
      others.push_back(known.variable);
      check(settings_->Remove(known.setting.get()));
      place = byName_.erase(place);
    }
  }
  for (const auto& variable : others) enter(variable);
  renamed_ = renamed;
}

HRESULT ToolModel::AddVariable(IGPVariable* variable) {
  if (!variable) return E_POINTER;
  return answer([&] {
    const String name = nameOf(variable);
    if (name.IsEmpty()) throw Failure{E_INVALIDARG, L"A variable of a model needs a name."};
    // Names must be unique, since processes, parameters and stored models find variables by name
    // alone. find() also follows renames, so the check uses the names of now.
    if (find(name)) throw Failure{E_INVALIDARG, L"The model has a variable '" + name.str() + L"' already."};
    enter(variables_.emplace_back(variable));
  });
}

// A variable that the model does not know by name is added to it and is then its own.
ComPtr<IGPVariable> ToolModel::ownOf(IGPVariable* variable) {
  if (const auto known = find(nameOf(variable))) return known;
  check(AddVariable(variable));
  return ComPtr<IGPVariable>(variable);
}

HRESULT ToolModel::AddProcess(IMdProcess* process) {
  if (!process) return E_POINTER;
  return answer([&] {
    exchangeVariables(process, [&](IGPVariable* variable) {
      const auto own = ownOf(variable);
      // Unlike copying and loading, which exchange a variable of the same name without a word,
      // this refuses a different object: the caller would go on using a variable that the model
      // does not have. The process is not added then.
      if (!isSameObject(own.get(), variable))
        throw Failure{E_INVALIDARG, L"The model has another variable '" + nameOf(variable).str() + L"'."};
      return own;
    });
    processes_.emplace_back(process);
  });
}

// The order is the format, and load() must read the same: version, settings, variables with their
// symbology, processes, names. The counts go before their lists.
void ToolModel::save(IStream* stream) const {
  check(KelStreamWrite(stream, kVersion));
  check(SaveObject(storedForm(settingsWithin(nullptr, settings_.get())).get(), stream, false));
  check(KelStreamWrite(stream, static_cast<std::int32_t>(variables_.size())));
  for (const auto& variable : variables_) {
    BString symbology;
    check(query<IMdVariableSymbology>(variable)->get_SymbologyLayer(symbology.out()));
    check(SaveObject(storedForm(query<IGPValue>(variable)).get(), stream, false));
    check(WriteString(stream, StorageFolder::stored(symbology.c_str())));
  }
  check(KelStreamWrite(stream, static_cast<std::int32_t>(processes_.size())));
  for (const auto& process : processes_) {
    // The exchange is done on a clone, because the model's own process must keep its real
    // variables.
    const auto copy = cloneOf(process);
    exchangeVariables(copy.get(), nameOnly);
    check(SaveObject(copy.get(), stream, false));
  }
  saveNames(stream);
}

void ToolModel::load(IStream* stream) {
  short version = 0;
  std::int32_t count = 0;
  check(KelStreamRead(stream, &version));
  if (version != kVersion) throw Failure{E_FAIL, L"The model was made by a newer release."};
  // The settings are loaded before the variables because AddVariable enters each variable into
  // them; a manager loaded afterwards would lack these entries.
  check(LoadObject(settings_, stream));
  if (!settings_) throw E_FAIL;
  findPaths(settings_.get());
  check(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    ComPtr<IGPVariable> variable;
    String symbology;
    check(LoadObject(variable, stream));
    check(ReadString(stream, symbology));
    findPaths(query<IGPValue>(variable).get());
    check(AddVariable(variable.get()));
    check(query<IMdVariableSymbology>(variable)->put_SymbologyLayer(StorageFolder::found(symbology)));
  }
  check(KelStreamRead(stream, &count));
  for (; count > 0; --count) {
    ComPtr<IMdProcess> process;
    check(LoadObject(process, stream));
    if (!process) throw E_FAIL;
    // Turns the stored name-only references back into the model's variables. These must all be
    // loaded by now, or a reference without a value would be added as a variable.
    exchangeVariables(process.get(), [&](IGPVariable* variable) { return ownOf(variable); });
    processes_.push_back(process);
  }
  loadNames(stream);
}

// A value that was made from a name holds the path of the data that had it, and is stored so. But when the model runs,
// a step may have selected rows there, and a name means these.
void ToolModel::saveNames(IStream* stream) const {
  std::vector<String> names;
  // Names are matched to values only by their place in this walk, so saving and loading must visit
  // the parts in the same order.
  forEachPart([&](const ComPtr<IGPValue>& value) { names.push_back(saidNameOf(value.get())); });
  check(KelStreamWrite(stream, static_cast<std::int32_t>(names.size())));
  for (const String& name : names) check(WriteString(stream, name));
}

void ToolModel::loadNames(IStream* stream) {
  std::int32_t count = 0;
  if (FAILED(KelStreamRead(stream, &count))) return;  // of an older release
  std::vector<String> names;
  for (; count > 0; --count) check(ReadString(stream, names.emplace_back()));
  auto next = names.begin();
  forEachPart([&](const ComPtr<IGPValue>& value) {
    // Values beyond the end of the list keep what they have.
    if (next != names.end()) keepSaidName(value.get(), *next++);
  });
}

// Visits the single values: the members of a value that has them, otherwise the value itself. The
// callbacks of changeParts and changeMembers return each part as it was, so nothing is exchanged.
// A process value that is a variable is passed over, because its content is visited through
// variables_.
void ToolModel::forEachPart(const std::function<void(const ComPtr<IGPValue>&)>& visit) const {
  const auto visitParts = [&](const ComPtr<IGPValue>& value) {
    const auto visitOne = [&](const ValuePart& part) { return visit(part.value), part.value; };
    if (value && !query<IGPVariable>(value) && !changeMembers(value.get(), visitOne)) visit(value);
  };
  const auto visitHeld = [&](const ValuePart& held) { return visitParts(held.value), held.value; };
  for (const auto& variable : variables_) changeParts(query<IGPValue>(variable).get(), visitHeld);
  for (const auto& process : processes_) forEachValue(process.get(), visitParts);
}

HRESULT ToolModel::run(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                       IGPMessages* messages) {
  // The caller's settings and the model's are brought together for this run, and the variables are
  // entered into the result, since they are not copied along with the settings.
  const auto settings = settingsWithin(environments, settings_.get());
  for (const auto& variable : variables_)
    check(settings->AddEnvironment(make<VariableSetting>(variable).get()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    auto type = qiroGPParameterTypeRequired;
    check(parameter->get_ParameterType(&type));
    if (type == qiroGPParameterTypeDerived) continue;  // the model says where it writes
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    // Where others were selected in its layer since, a value means a copy of that: one for all steps.
    for (const ValuePart& part : membersOf(value.get())) layerAsMeant(part.value.get());
    // Parameters and variables are matched by the parameter's display name. One without a variable
    // is passed over, and an empty value leaves the variable as it is.
    if (const auto variable = variableOf(*parameter); variable && value)
      check(variable->putref_Value(value.get()));
  }
  claimNamesOfOutputs(processes_, settings.get());
  ModelRun run(parameters, processes_);
  // answer() turns a throw into a result, so that run.finish() below is reached after a failed
  // step too.
  const HRESULT hr = answer([&] {
    // Outputs are packed into the parameters only when all steps have succeeded.
    RETURN_IF_FAILED(runSteps(run, cancel, *settings, messages));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters))
      if (const auto made = isOutput(parameter.get()) ? valueFor(*parameter) : nullptr)
        check(GPFunctionBase::PackGPValue(made.get(), parameter.get()));
    return run.giveLastNames(parameters), S_OK;
  });
  std::vector<ComPtr<IGPValue>> outputs;
  // Collected after failures as well, because finish() is told the outputs together with the
  // result. An output without a variable is in the list as null.
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    if (isOutput(parameter.get())) outputs.push_back(valueFor(*parameter));
  run.finish(outputs, hr, messages);
  return hr;
}

// Runs the processes in the order in which they were added and stops at the first that fails;
// run.end() is then not called for it. Each process has its own settings within those of the run.
HRESULT ToolModel::runSteps(ModelRun& run, ITrackCancel* cancel, IGPEnvironmentManager& settings,
                            IGPMessages* messages) {
  // All steps share this one tracker; it is null when the caller gave none.
  const auto asked = cancel ? make<EndingTracker>(ComPtr<ITrackCancel>(cancel)) : nullptr;
  for (const auto& process : processes_) {
    ComPtr<IGPTool> tool;
    ComPtr<IArray> values;
    ComPtr<IGPEnvironmentManager> own;
    check(process->get_Tool(tool.out()));
    check(process->get_Parameters(values.out()));
    check(process->get_EnvironmentManager(own.out()));
    const auto around = settingsWithin(&settings, own.get());
    run.begin(values.get(), around.get());
    RETURN_IF_FAILED(runTool(tool.get(), values.get(), asked.get(), around.get(), messages));
    run.end();
  }
  return S_OK;
}

ComPtr<IGPVariable> ToolModel::variableOf(IGPParameter& parameter) {
  BString name;
  check(parameter.get_DisplayName(name.out()));
  return find(name);
}
// Null where the model has no variable for it.
ComPtr<IGPValue> ToolModel::valueFor(IGPParameter& parameter) {
  ComPtr<IGPValue> value;
  if (const auto variable = variableOf(parameter))
    check(GPFunctionBase::UnpackGPValue(variable.get(), value.out()));
  return value;
}

// Walks from the last step to the first, and into models that are steps themselves. `behind`
// counts the outer steps that come after: of three steps the third is visited with 0, the second
// with 1 and the first with 2.
void forEachStep(std::span<const ComPtr<IMdProcess>> steps,
                 const std::function<void(const ComPtr<IMdProcess>& step, std::size_t behind)>& visit) {
  std::vector<ComPtr<IGPTool>> seen;
  const std::function<void(const ComPtr<IMdProcess>&, std::size_t)> look = [&](const auto& step,
                                                                               std::size_t behind) {
    visit(step, behind);
    const auto tool = told(step, &IMdProcess::get_Tool);
    auto* const model = dynamic_cast<ToolOfModel*>(tool.get());
    // Each model is entered once. This also ends the walk when a model contains itself, directly
    // or through others.
    if (!model || std::ranges::find(seen, tool) != seen.end()) return;
    seen.push_back(tool);
    const auto inner = model->copyForRun();
    // Inner steps are visited in their own order and get the number of the outer step that they
    // belong to.
    for (const auto& each : elementsOf(told(inner, &IToolModel::get_Processes))) look(each, behind);
  };
  for (std::size_t behind = 0; behind < steps.size(); ++behind)
    look(steps[steps.size() - behind - 1], behind);
}

// Visits either the outputs or the other parameters, as areOutputs says; null parameters and those
// without a value are left out.
void forEachValue(IArray* parameters, bool areOutputs,
                  const std::function<void(IGPParameter& parameter, const ComPtr<IGPValue>& value)>& visit) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!parameter || isOutput(parameter.get()) != areOutputs) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (value) visit(*parameter, value);
  }
}

}  // namespace qiro
