// A tool with its own parameters and settings, ready to run, to keep, or to be handed to another process.
//
// What is stored is the tool's name, the values and the messages: whoever loads it finds the tool among its
// own, or in the toolbox file that it came from. It is looked for when somebody asks for it, so that
// processes can be read, and copied, without their tools. Where there is none, the process tells all the same
// what was run, and with what, and is stored as it was: the tool may come back.
#include "framework/tools/process.h"

#include <vector>

#include "framework/parameters/givenoutputs.h"
#include "framework/tools/storedform.h"
#include "framework/tools/toolboxes.h"
#include "framework/tools/toolboxfile.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/messages.h"
#include "platform/gp/storagefolder.h"
#include "platform/gp/valuetext.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// A parameter as it is stored.
struct KeptValue {
  String name;
  qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
  VARIANT_BOOL altered = VARIANT_FALSE;
  ComPtr<IGPValue> value;

  HRESULT take(IGPParameter* parameter) {
    BString own;
    RETURN_IF_FAILED(parameter->get_Name(own.out()));
    name = own.c_str();
    RETURN_IF_FAILED(parameter->get_Direction(&direction));
    RETURN_IF_FAILED(parameter->get_Altered(&altered));
    return parameter->get_Value(value.out());
  }
  HRESULT give(IGPParameterEdit* parameter) const {
    // The flag goes last, so that the kept one stands whatever putref_Value makes of it.
    // PutValue() keeps the same order.
    RETURN_IF_FAILED(parameter->putref_Value(value.get()));
    return parameter->put_Altered(altered);
  }
  HRESULT save(IStream* stream) const {
    // load() reads name, direction, flag and value in this very order; a change to one of the two
    // alone makes the rest of the stream unreadable.
    RETURN_IF_FAILED(WriteString(stream, name));
    RETURN_IF_FAILED(KelStreamWrite(stream, direction));
    RETURN_IF_FAILED(KelStreamWrite(stream, altered));
    return SaveObject(storedForm(value).get(), stream, false);
  }
  HRESULT load(IStream* stream) {
    RETURN_IF_FAILED(ReadString(stream, name));
    RETURN_IF_FAILED(KelStreamRead(stream, &direction));
    RETURN_IF_FAILED(KelStreamRead(stream, &altered));
    RETURN_IF_FAILED(LoadObject(value, stream));
    return findPaths(value.get()), S_OK;
  }
  // Its tool may have lost a parameter that nobody uses.
  bool isGiven() const { return altered && isFilled(value.get()); }
  // For a tool that is not there to say its parameters, nor which of them it needs.
  ComPtr<IGPParameterEdit> asParameter() const {
    const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
    ComPtr<IGPDataType> type;
    check(parameter->put_Name(name));
    check(parameter->put_DisplayName(name));
    check(parameter->put_Direction(direction));
    check(parameter->put_ParameterType(qiroGPParameterTypeOptional));
    // A missing value, or one that does not tell its type, leaves the parameter without a data
    // type. The type is set before give() brings the value.
    if (value && SUCCEEDED(value->get_DataType(type.out()))) check(parameter->putref_DataType(type.get()));
    check(give(parameter.get()));
    return parameter;
  }
};

class Process final : public Object<IMdProcess, IMdProcessElement, IMdProcessMessages, IMdProcessText,
                                    IMdProcessToolReplace, PersistentValue<Process, CLSID_MdProcess>> {
 public:
  Process() = default;
  // toolName_ stays empty here, so isNamed() is false and ready() returns at once: nothing is
  // looked for, even when the tool is null.
  Process(IGPTool* tool, IArray* parameters, IGPMessages* messages, IGPEnvironmentManager* environments)
      : tool_(tool), parameters_(parameters), environments_(environments), messages_(messages) {}
  // A copy has values of its own, but for the variables of a model, which are shared.
  Process(const Process& other) : Object() { *this = other; }
  Process& operator=(const Process& other) {
    if (this == &other) return *this;
    name_ = other.name_, text_ = other.text_, toolName_ = other.toolName_;
    tool_ = other.tool_, unread_ = other.unread_;
    // The assignment above copied only the pointers. Each value is now replaced by a copy, but a
    // variable is left as it is, so that both processes go on pointing to the same one.
    for (KeptValue& kept : unread_)
      if (!query<IGPVariable>(kept.value)) kept.value = copyOrSame(kept.value);
    parameters_ = cloneOf(other.parameters_);
    environments_ = cloneOf(other.environments_);
    messages_ = cloneOf(other.messages_);
    return *this;
  }

  HRESULT get_Tool(IGPTool** tool) override {
    return tool ? answer([&] { return lookAgain().ready(), tool_.copyTo(tool); }) : E_POINTER;
  }
  HRESULT putref_Tool(IGPTool* tool) override {
    // The old name is forgotten with the old tool, or lookAgain() could bring that one back. The
    // parameters start as the new tool gives them; with null the process has neither tool nor
    // parameters.
    tool_ = tool, toolName_ = {};
    unread_.clear(), parameters_.reset();
    return tool ? tool->get_ParameterInfo(parameters_.out()) : S_OK;
  }
  HRESULT ReplaceTool(IGPTool* tool, VARIANT_BOOL keepValues) override {
    return answer([&] {
      // Taken before putref_Tool(), which empties both places. The values return by name, without
      // regard to case: a kept 'Beds' fills a parameter 'beds', and one that the new tool does not
      // have is dropped.
      const std::vector<KeptValue> values = keepValues ? keptValues() : std::vector<KeptValue>();
      check(putref_Tool(tool));
      for (const KeptValue& value : values)
        if (const auto own = query<IGPParameterEdit>(find(value.name))) check(value.give(own.get()));
    });
  }
  HRESULT get_Parameters(IArray** parameters) override {
    return parameters ? answer([&] { return ready(), parameters_.copyTo(parameters); }) : E_POINTER;
  }
  HRESULT GetValue(const wchar_t* name, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    return answer([&] {
      const auto parameter = ready().find(name);
      return parameter ? parameter->get_Value(value) : E_INVALIDARG;
    });
  }
  HRESULT PutValue(const wchar_t* name, IGPValue* value) override {
    return answer([&] {
      const auto edit = query<IGPParameterEdit>(ready().find(name));
      if (!edit) return E_INVALIDARG;
      RETURN_IF_FAILED(edit->putref_Value(value));
      // Null takes the value away, and the parameter then counts as not given.
      return edit->put_Altered(value ? VARIANT_TRUE : VARIANT_FALSE);
    });
  }
  HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments) override {
    return environments_.copyTo(environments);
  }
  HRESULT putref_EnvironmentManager(IGPEnvironmentManager* environments) override {
    return environments_ = environments, S_OK;
  }
  HRESULT get_Messages(IGPMessages** messages) override { return messages_.copyTo(messages); }
  HRESULT putref_Messages(IGPMessages* messages) override { return messages_ = messages, S_OK; }

  HRESULT get_Text(BSTR* text) override { return answerText(text_.view(), text); }
  HRESULT put_Text(const wchar_t* text) override { return text_ = text, S_OK; }

  // Its tool's, when it has no name of its own.
  HRESULT get_Name(BSTR* name) override {
    return answer([&] {
      // The order of the test matters: with a name of its own the process answers without looking
      // for its tool. With neither a name nor a tool the answer is empty text.
      return name_.IsEmpty() && ready().tool_ ? tool_->get_DisplayName(name) : answerText(name_.view(), name);
    });
  }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT Validate(VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override {
    return answer([&] {
      if (!ready().tool_) return E_FAIL;
      return tool_->Validate(parameters_.get(), updateValues, environments, messages);
    });
  }

  HRESULT saveState(IStream* stream) {
    return answer([&] {
      if (!tool_ && !isNamed()) return E_FAIL;
      const ToolReference tool = storedTool();
      // Neither storedTool() nor keptValues() calls ready(), so a process that was read can be
      // stored again without a search for its tool. What follows is written in the order in which
      // loadState() reads it.
      const auto values = keptValues();
      RETURN_IF_FAILED(WriteString(stream, tool.installed));
      RETURN_IF_FAILED(WriteString(stream, StorageFolder::stored(tool.toolbox)));
      RETURN_IF_FAILED(WriteString(stream, tool.name));
      RETURN_IF_FAILED(WriteString(stream, name_));
      RETURN_IF_FAILED(SaveObject(storedForm(environments_).get(), stream, false));
      RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(values.size())));
      for (const KeptValue& value : values) RETURN_IF_FAILED(value.save(stream));
      RETURN_IF_FAILED(WriteString(stream, text_));
      return SaveObject(messages_.get(), stream, false);
    });
  }
  HRESULT loadState(IStream* stream) {
    std::int32_t count = 0;
    RETURN_IF_FAILED(ReadString(stream, toolName_.installed));
    RETURN_IF_FAILED(ReadString(stream, toolName_.toolbox));
    RETURN_IF_FAILED(ReadString(stream, toolName_.name));
    RETURN_IF_FAILED(ReadString(stream, name_));
    toolName_.toolbox = StorageFolder::found(toolName_.toolbox);
    RETURN_IF_FAILED(LoadObject(environments_, stream));
    findPaths(environments_.get());
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    // The count that saveState() wrote says how many follow. The values go to unread_ and wait
    // there for ready(); a count of zero or less reads none.
    for (; count > 0; --count) RETURN_IF_FAILED(unread_.emplace_back().load(stream));
    RETURN_IF_FAILED(ReadString(stream, text_));
    return LoadObject(messages_, stream);
  }
  bool hasSameState(const Process& other) const {
    return tool_ == other.tool_ && toolName_ == other.toolName_ &&
           isEqualObject(parameters_.get(), other.parameters_.get());
  }

  ComPtr<IArray> parametersOfRun() {
    ComPtr<IArray> own;
    ready();
    if (const KeptError quiet; !tool_ || FAILED(tool_->get_ParameterInfo(own.out()))) own.reset();
    // Values are matched by position below, so both lists must have the same length. With 4
    // parameters in the tool and 3 in the process, the run gets the process's own array.
    if (countOf(own.get()) != countOf(parameters_.get())) return parameters_;  // as the run will say
    for (std::int32_t i = 0; i < countOf(own.get()); ++i) {
      const auto given = elementAt<IGPParameter>(parameters_.get(), i);
      const auto parameter = elementAt<IGPParameterEdit>(own.get(), i);
      ComPtr<IGPValue> plain;
      check(GPFunctionBase::UnpackGPValue(givenValueOf(given.get()).get(), plain.out()));
      check(parameter->putref_Value(plain.get()));
      check(parameter->put_Altered(told(given, &IGPParameter::get_Altered)));
    }
    return own;
  }
  // Goes by position, so ofRun must be in the order of parameters_, as parametersOfRun() leaves
  // it. There is no ready() here: this belongs after that call.
  void takeOutputs(IArray* ofRun) {
    for (std::int32_t i = 0; i < countOf(ofRun); ++i) {
      const auto parameter = elementAt<IGPParameter>(parameters_.get(), i);
      // Read before PackGPValue puts the made value into the parameter, since noteMade() needs
      // what was there before.
      const auto given = givenValueOf(parameter.get());
      ComPtr<IGPValue> made;
      if (!isOutput(parameter.get())) continue;
      GPFunctionBase::UnpackGPValue(ofRun, i, made.out());
      if (!made || FAILED(GPFunctionBase::PackGPValue(made.get(), parameter.get()))) continue;
      if (!query<IGPVariable>(given)) noteMade(parameter.get(), given);
    }
  }

  void exchange(const VariableExchange& exchange) {
    for (KeptValue& kept : unread_) kept.value = exchangeVariables(kept.value, exchange);
    for (const auto& parameter : elementsOf<IGPParameter>(parameters_)) {
      ComPtr<IGPValue> value;
      check(parameter->get_Value(value.out()));
      if (value)
        check(query<IGPParameterEdit>(parameter)->putref_Value(exchangeVariables(value, exchange).get()));
    }
  }
  void forEachValue(const std::function<void(const ComPtr<IGPValue>&)>& visit) const {
    for (const KeptValue& kept : keptValues()) visit(kept.value);
  }

 private:
  bool isNamed() const { return !toolName_.installed.IsEmpty() || !toolName_.toolbox.IsEmpty(); }
  // Whether the tool is not what the process names: that is away, and another one or none is there.
  bool isStandIn(const ComPtr<IGPTool>& tool) const {
    ComPtr<IGPToolbox> toolbox;
    BString path;
    if (!tool || !isNamed()) return false;
    check(tool->get_Toolbox(toolbox.out()));
    if (toolbox) check(toolbox->get_PathName(path.out()));
    return !toolbox || (path.IsEmpty() && !toolName_.toolbox.IsEmpty());
  }
  Process& lookAgain() {
    if (!isStandIn(tool_)) return *this;
    const auto tool = findTool(toolName_);
    if (!tool || isStandIn(tool)) return *this;
    // Reached only when the named tool is there again. The values go back to unread_ first, since
    // keptValues() reads them from parameters_; with tool_ null, the next ready() searches once
    // more and gives them to what it finds.
    unread_ = keptValues();
    tool_.reset(), parameters_.reset();
    return *this;
  }
  ToolReference storedTool() const {
    if (tool_ && !isStandIn(tool_)) return referenceTo(tool_.get());
    ToolReference away = toolName_;
    // Who gets the package may have the toolbox, and puts it there.
    if (TravellingFolder::isSaved() && !away.toolbox.IsEmpty())
      away.toolbox = StorageFolder::current() + L"/" + FileSystemPath(away.toolbox).GetFile();
    return away;
  }

  // Looks for the tool of a process that was read, and gives it the values.
  Process& ready() {
    if (tool_ || !isNamed()) return *this;
    const auto tool = findTool(toolName_);
    // Everything is built in locals and put into the process at the end. If giveValues() refuses,
    // unread_ is still whole and tool_ still null, so the next call tries again.
    const std::vector<KeptValue> values = unread_;
    ComPtr<IArray> parameters;
    if (!tool) {
      parameters = create<IArray>(CLSID_Array);
      for (const KeptValue& value : values) check(parameters->Add(value.asParameter().get()));
      tool_ = missingTool(toolName_);
    } else {
      check(tool->get_ParameterInfo(parameters.out()));
      giveValues(values, parameters.get());
      tool_ = tool;
    }
    parameters_ = parameters;
    unread_.clear();
    return *this;
  }
  void giveValues(const std::vector<KeptValue>& values, IArray* parameters) const {
    // The first value speaks for all. Without names only the position is left to go by, so three
    // values for four parameters are refused.
    const bool hasNames = values.empty() || !values.front().name.IsEmpty();
    const Failure refusal{E_FAIL, L"The tool '" + toolName_.label().str() + L"' has other parameters here."};
    if (!hasNames && std::ssize(values) != countOf(parameters)) throw refusal;
    std::int32_t index = 0;
    for (const KeptValue& value : values) {
      const auto parameter =
          hasNames ? find(value.name, parameters) : elementAt<IGPParameter>(parameters, index++);
      const auto edit = query<IGPParameterEdit>(parameter);
      // Only a value that was given is missed. One that is unaltered or empty is dropped without a
      // word.
      if (!edit && value.isGiven()) throw refusal;
      if (edit) check(value.give(edit.get()));
    }
  }
  std::vector<KeptValue> keptValues() const {
    std::vector<KeptValue> values = unread_;
    for (const auto& parameter : elementsOf<IGPParameter>(parameters_))
      check(values.emplace_back().take(parameter.get()));
    return values;
  }
  ComPtr<IGPParameter> find(const wchar_t* name) const { return find(name, parameters_.get()); }
  static ComPtr<IGPParameter> find(const wchar_t* wanted, IArray* parameters) {
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      if (parameter && SUCCEEDED(parameter->get_Name(name.out())) && name.CompareNoCase(wanted) == 0)
        return parameter;
    }
    return nullptr;
  }

  String name_, text_;
  // Filled by loadState() and kept after the tool was found, for isStandIn() and storedTool().
  // putref_Tool() empties it.
  ToolReference toolName_;
  ComPtr<IGPTool> tool_;  // null until somebody asks for the tool of a process that was read
  ComPtr<IArray> parameters_;
  std::vector<KeptValue> unread_;  // what they will hold
  ComPtr<IGPEnvironmentManager> environments_;
  ComPtr<IGPMessages> messages_;
};

const ClassRegistration registration = registerClass<Process>(CLSID_MdProcess, L"qiro.MdProcess");

}  // namespace

void exchangeVariables(IMdProcess* process, const VariableExchange& exchange) {
  if (auto* const own = dynamic_cast<Process*>(process)) own->exchange(exchange);
}

void forEachValue(IMdProcess* process, const std::function<void(const ComPtr<IGPValue>&)>& visit) {
  if (const auto* const own = dynamic_cast<Process*>(process)) own->forEachValue(visit);
}

ComPtr<IArray> parametersOfRun(IMdProcess& call) {
  if (auto* const own = dynamic_cast<Process*>(&call)) return own->parametersOfRun();
  // A process of another class gives its own parameters, so the run works on those directly;
  // accordingly takeOutputs() does nothing for it.
  return told(&call, &IMdProcess::get_Parameters);
}

void takeOutputs(IMdProcess& call, IArray* ofRun) {
  if (auto* const own = dynamic_cast<Process*>(&call)) own->takeOutputs(ofRun);
}

ComPtr<IMdProcess> processOfRun(IGPTool* tool, IArray* parameters, IGPMessages* messages,
                                IGPEnvironmentManager* settings) {
  return make<Process>(tool, parameters, messages, settings);
}

}  // namespace qiro
