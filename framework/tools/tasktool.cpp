// A task: one tool with preset values, and what its user may change of them. Where there are choices, he
// picks one.
#include <map>

#include "framework/environment/setvalues.h"
#include "framework/tools/filetool.h"
#include "framework/tools/storedform.h"
#include "framework/tools/toolrun.h"
#include "framework/utilities/catalog.h"
#include "framework/utilities/meantvalue.h"
#include "framework/utilities/namedlayers.h"
#include "platform/carto/layer.h"
#include "platform/carto/relativesources.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/result.h"
#include "platform/gp/samerows.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// read() accepts this version alone, so it goes up with any change to the order or types in
// write().
constexpr short kVersion = 1;
constexpr std::int32_t kOutputsAreDerived = 1;

// What the task says of one parameter of its process.
struct Setting {
  std::int32_t answer = 0;  // 0: the preset value stays
  // The task's own form of the parameter, shown in place of that of the process. Null if the task
  // has none, as when only a layer was set.
  ComPtr<IGPParameter> parameter;
  // Names to pick from and the values behind them; chosenValue() turns one into the other before a
  // run.
  ComPtr<IGPDomain> choices;
  ComPtr<IUnknown> layer;
};

// The same data by its whole path; null for what is no name of data in the workspace.
ComPtr<IGPValue> inFull(const ComPtr<IGPValue>& value, const String& workspace, bool isOutput) {
  constexpr std::wstring_view kWithin = L"%workspace%/";
  const String text = textOf(value.get());
  const bool isWithin = !isOutput && text.StartsWithNoCase(kWithin);  // outputs go to its user's
  // With the workspace "/data/city.gdb", the input "%workspace%/roads" becomes
  // "/data/city.gdb/roads". An output written that way keeps its "%", is therefore no plain name
  // either, and stays as it is.
  const String words = isWithin ? workspace + L"/" + text.Mid(kWithin.size()) : text;
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> named;
  // A plain name such as "roads": no variable in it, no whole path, and not the name of a layer or
  // table that is known already, which would mean that one.
  const bool isName = !words.IsEmpty() && words.Find(L'%') < 0 && GPCatalogPath(words).IsRelative() &&
                      !knownLayer(words) && !knownTable(words);
  // An input has to exist in the workspace, or the text is left alone. An output need not exist
  // yet.
  if ((!isWithin && !isName) || (!isOutput && !existingName(words, workspace))) return nullptr;
  const String path = isOutput ? outputCatalogPath(words, workspace) : fullCatalogPath(words, workspace);
  // Null tells the caller that there is nothing to change.
  if (path == text) return nullptr;
  // Tried first; only without an answer here is a value made from the path alone.
  if (const auto rows = sameRowsAt(value, path)) return rows;
  check(value->get_DataType(type.out()));
  // Made by the value's own data type, so the parameter gets a value of the type it had.
  check(type->CreateValue(path, named.out()));
  return named;
}

// What a task presets lies in the workspace of its process; its user has another.
void nameInFull(IGPParameter& parameter, const String& workspace) {
  // Changes the parameter it is given, which is why get_ParameterInfo() passes a clone and not the
  // one that belongs to the process.
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  check(parameter.get_DataType(type.out()));
  check(parameter.get_Value(value.out()));
  // The same step serves the members of a value and, further down, the value as a whole.
  const auto change = [&](const ValuePart& part) {
    return inFull(part.value, workspace, isOutput(&parameter));
  };
  // If changeMembers() has dealt with the value, it is not named again as a whole.
  if (!value || !namesData(type.get()) || changeMembers(value.get(), change)) return;
  if (const auto named = change({value, type}))
    check(query<IGPParameterEdit>(&parameter)->putref_Value(named.get()));
}

// Stores a process and, by parameter name, what differs from it. What is shown to users, and what
// a run changes, are copies. Methods that give out stored state call ready() first, and those that
// change it call changed() first; a new method has to do the same.
class TaskTool final : public Object<FileTool, IGPTask, IGPTaskText> {
 public:
  using Object::Object;
  // Called here and not left to the base class: once this destructor is done, the members are gone
  // and a virtual call no longer reaches the read() and write() of this class.
  ~TaskTool() override { isGone(); }

  HRESULT get_Process(IMdProcess** process) override {
    return answer([&] { return ready(), process_.copyTo(process); });
  }
  HRESULT putref_Process(IMdProcess* process) override {
    // The settings stay, as they go by name: they hold for parameters of the new process with the
    // same names.
    return answer([&] { changed(), process_ = process; });
  }
  HRESULT get_Kind(std::int32_t* kind) override { return answerValue(kOutputsAreDerived, kind); }
  HRESULT get_IsPackaged(VARIANT_BOOL* packaged) override {
    return answer([&] { return ready(), answerValue(isPackaged_, packaged); });
  }
  HRESULT put_IsPackaged(VARIANT_BOOL packaged) override {
    return answer([&] { changed(), isPackaged_ = packaged; });
  }
  HRESULT get_Text(BSTR* text) override {
    return answer([&] { return ready(), answerText(text_.view(), text); });
  }
  HRESULT put_Text(const wchar_t* text) override {
    return answer([&] { changed(), text_ = text; });
  }

  HRESULT GetParameter(const wchar_t* name, std::int32_t* given, IGPParameter** parameter,
                       IGPDomain** choices) override {
    return answer([&] {
      // A name without a setting is no failure: it gives answer 0 and null for the rest.
      const Setting setting = find(name);
      RETURN_IF_FAILED(answerValue(setting.answer, given));
      RETURN_IF_FAILED(setting.parameter.copyTo(parameter));
      return setting.choices.copyTo(choices);
    });
  }
  HRESULT PutParameter(const wchar_t* name, std::int32_t given, IGPParameter* parameter,
                       IGPDomain* choices) override {
    return answer([&] {
      changed();
      Setting& setting = settings_[name];
      // The layer is not touched, so it outlasts a new answer.
      setting.answer = given, setting.parameter = parameter, setting.choices = choices;
    });
  }
  HRESULT get_Layer(const wchar_t* parameter, IUnknown** layer) override {
    return answer([&] { return find(parameter).layer.copyTo(layer); });
  }
  HRESULT putref_Layer(const wchar_t* parameter, IUnknown* layer) override {
    // This may make a setting with a layer only. Its parameter is null, so the user still sees
    // that of the process.
    return answer([&] { changed(), settings_[parameter].layer = layer; });
  }

  // Those that its user may change, and what comes out.
  HRESULT get_ParameterInfo(IArray** parameters) override {
    return answer([&] {
      const auto shown = create<IArray>(CLSID_Array);
      const String workspace = ownWorkspace();
      for (const auto& parameter : ownParameters()) {
        const Setting setting = find(nameOf(parameter.get()));
        // An own parameter with answer 0 is hidden and its preset value stays. With another answer
        // the own one is shown, and without an own one that of the process.
        if (setting.parameter && !setting.answer) continue;
        const auto copy = cloneOf(setting.parameter ? setting.parameter : parameter);
        // Without a workspace of its own the task leaves short names as they are.
        if (!workspace.IsEmpty()) nameInFull(*copy, workspace);
        check(shown->Add(copy.get()));
      }
      return shown.copyTo(parameters);
    });
  }
  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    return answer([&] {
      ComPtr<IGPTool> tool;
      ComPtr<IArray> values;
      ComPtr<IGPEnvironmentManager> settings;
      // A run works on a copy, so the values put in below do not become the presets of the task.
      const auto run = processForRun();
      check(run->get_Tool(tool.out()));
      check(run->get_Parameters(values.out()));
      check(run->get_EnvironmentManager(settings.out()));
      // Parameters that were not shown are not in this list and keep their preset values, as do
      // those given without a value.
      for (const auto& parameter : elementsOf<IGPParameter>(parameters))
        if (const auto value = chosenValue(parameter.get()))
          check(run->PutValue(nameOf(parameter.get()), value.get()));
      // A failed run returns here, and the caller's parameters stay untouched.
      RETURN_IF_FAILED(runTool(tool.get(), values.get(), cancel,
                               settingsWithin(environments, settings.get()).get(), messages));
      // The run wrote its results into the copied process, so they are carried back by name,
      // outputs only.
      for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
        ComPtr<IGPValue> made;
        if (!isOutput(parameter.get())) continue;
        check(run->GetValue(nameOf(parameter.get()), made.out()));
        if (made) check(GPFunctionBase::PackGPValue(made.get(), parameter.get()));
      }
      return S_OK;
    });
  }
  // Kept with what the task says of the parameter: the process has only its value.
  HRESULT SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) override {
    return answer([&] {
      // Comes before changed(), so that an unknown name throws while the task is still as it was.
      const auto own = ownParameter(parameter);
      changed();
      Setting& setting = settings_[parameter];
      // Answer 1 goes with the new copy because an own parameter with answer 0 would vanish from
      // get_ParameterInfo().
      if (!setting.parameter) setting.parameter = cloneOf(own), setting.answer = 1;
      return query<IGPParameterEdit3>(setting.parameter)->put_SymbologyLayer(layerFile);
    });
  }
  HRESULT GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) override {
    return answer([&] {
      const auto own = ownParameter(parameter);
      const Setting setting = find(parameter);
      return query<IGPParameter3>(setting.parameter ? setting.parameter : own)->get_SymbologyLayer(layerFile);
    });
  }

 private:
  // Empty where that of the session counts.
  String ownWorkspace() {
    ComPtr<IGPEnvironmentManager> settings;
    ready();
    if (process_) check(process_->get_EnvironmentManager(settings.out()));
    return settings ? GPFunctionBase::GetCurrentWorkspace(settings.get()) : String();
  }
  ArrayElements<IGPParameter> ownParameters() {
    ComPtr<IArray> parameters;
    ready();
    if (process_) check(process_->get_Parameters(parameters.out()));
    return elementsOf<IGPParameter>(parameters);
  }
  ComPtr<IGPParameter> ownParameter(const wchar_t* name) {
    for (const auto& own : ownParameters())
      if (nameOf(own.get()).CompareNoCase(name) == 0) return own;
    // Reached when the process has no such parameter, or when there is no process.
    throw E_INVALIDARG;
  }
  // Gives a copy and never adds an entry, unlike settings_[name], so that mere questions do not
  // change what is stored.
  Setting find(const String& name) {
    ready();
    const auto known = settings_.find(name);
    return known == settings_.end() ? Setting() : known->second;
  }
  ComPtr<IMdProcess> processForRun() {
    ready();
    if (!process_) throw Failure{E_FAIL, L"The task '" + tool_.name.str() + L"' has no tool to run."};
    return cloneOf(process_);
  }
  // What is chosen by its name is the value behind it.
  ComPtr<IGPValue> chosenValue(IGPParameter* parameter) {
    ComPtr<IGPValue> value;
    BString text;
    check(GPFunctionBase::UnpackGPValue(parameter, value.out()));
    // Looked up by the parameter's name. Without choices the value is used as given.
    const auto choices = find(nameOf(parameter)).choices;
    if (!value || !choices) return value;
    // A list of names is tried first. For a single value the query gives null, and its text is
    // looked up below.
    if (const auto several = chosenValues(*parameter, query<IGPMultiValue>(value), choices.get()))
      return several;
    check(value->GetAsText(text.out()));
    const auto chosen = codedValue(choices.get(), text.c_str());
    // What is not among the names counts as a value itself. If "Roads" stands for "/data/roads",
    // the text "Roads" gives that path, and an unlisted "Rivers" stays "Rivers".
    return chosen ? chosen : value;
  }
  // Null unless all of them are chosen by their names.
  ComPtr<IGPValue> chosenValues(IGPParameter& parameter, const ComPtr<IGPMultiValue>& names,
                                IGPDomain* choices) {
    ComPtr<IGPDataType> type;
    ComPtr<IGPValue> made;
    bool isAnyChosen = false;
    if (!names) return nullptr;
    // The type comes from the process's own parameter, as that one receives the list. An empty
    // text gives a new list without members.
    check(ownParameter(nameOf(&parameter))->get_DataType(type.out()));
    check(type->CreateValue(L"", made.out()));
    const auto values = query<IGPMultiValue>(made);
    if (!values) return nullptr;
    for (const ComPtr<IGPValue>& name : elementsOf(names)) {
      const auto chosen = codedValue(choices, textOf(name.get()));
      // One unlisted name drops the whole list, so names and values are never mixed in one result.
      if (!chosen) return nullptr;
      check(values->AddValue(chosen.get()));
      isAnyChosen = true;
    }
    // For an empty list this is null, and chosenValue() goes on with the value it was given.
    return isAnyChosen ? query<IGPValue>(values) : nullptr;
  }

  void read(IStream* content) override {
    short version = 0;
    std::int32_t count = 0;
    check(KelStreamRead(content, &version));
    if (version != kVersion)
      throw Failure{E_FAIL, L"The task '" + tool_.name.str() + L"' was made by a newer release."};
    check(KelStreamRead(content, &isPackaged_));
    check(ReadString(content, text_));
    check(LoadObject(process_, content));
    check(KelStreamRead(content, &count));
    // Emptied first, so that a second read leaves no settings of the first.
    settings_.clear();
    for (; count > 0; --count) {
      String name;
      check(ReadString(content, name));
      Setting& setting = settings_[name];
      check(KelStreamRead(content, &setting.answer));
      check(LoadObject(setting.parameter, content));
      check(LoadObject(setting.choices, content));
      check(LoadObject(setting.layer, content));
      findPaths(setting.parameter.get());
      findPaths(setting.choices.get());
      // write() saves the layer as it is, without a stored form, so its sources are set right
      // here, starting from the task's place in its folder.
      if (setting.layer) repointSources(setting.layer.get(), (folder() + L"/" + tool_.name).str());
    }
  }
  // Field for field in the order of read(), with the number of settings ahead of them so that
  // read() knows where to stop.
  void write(IStream* content) override {
    check(KelStreamWrite(content, kVersion));
    check(KelStreamWrite(content, isPackaged_));
    check(WriteString(content, text_));
    check(SaveObject(process_.get(), content, false));
    check(KelStreamWrite(content, static_cast<std::int32_t>(settings_.size())));
    for (const auto& [name, setting] : settings_) {
      check(WriteString(content, name));
      check(KelStreamWrite(content, setting.answer));
      // The stored form is a temporary that lives until the whole call is done, so its plain
      // pointer holds long enough. A setting without a parameter stores null.
      check(SaveObject(setting.parameter ? storedForm(setting.parameter).get() : nullptr, content, false));
      check(SaveObject(storedForm(setting.choices).get(), content, false));
      check(SaveObject(setting.layer.get(), content, false));
    }
  }

  ComPtr<IMdProcess> process_;
  // Names that differ only in letter case share one entry, just as ownParameter() finds them.
  std::map<String, Setting, LessNoCase> settings_;  // by the names of the process's parameters
  VARIANT_BOOL isPackaged_ = VARIANT_FALSE;
  String text_;
};

}  // namespace

ComPtr<FileTool> makeTaskTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool) {
  return make<TaskTool>(toolbox, std::move(tool));
}

}  // namespace qiro
