/*
 * Wraps the result of a tool run in an object that scripts reach through IDispatch, and that still
 * answers the geoprocessor's own result interfaces. Those calls go straight to the wrapped result,
 * so the wrapper holds no copy of status, messages or parameters. What scripts call rests on the
 * same answers: messages and single outputs become text, and the outputs are picked out of the
 * parameters anew at each call. The member table gives the interface's methods the names and
 * dispatch ids that scripts use.
 */
#include "framework/scripting/scriptresult.h"

#include "platform/com/answer.h"
#include "platform/gp/valuetext.h"
#include "platform/objects/typelibrary.h"
#include "qiro/support/dispatch.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

struct IScriptResult : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{0B6A1F52-3C0E-4E57-9E0A-5D1C7A2F8E0A}"_guid;
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT get_ResultStatus(std::int32_t* status) = 0;
  virtual HRESULT GetMessages(BSTR* text) = 0;
  virtual HRESULT get_OutputCount(std::int32_t* count) = 0;
  virtual HRESULT GetOutput(std::int32_t index, BSTR* text) = 0;
};
// DISPID_VALUE makes ReturnValue the default member: Automation takes it where the object itself
// is used as a value.
constexpr TypeMember kMembers[] = {
    getterOf<&IScriptResult::get_Value>(L"ReturnValue", DISPID_VALUE)
        .says(L"The output; of several outputs one text with \"; \" between them."),
    getterOf<&IScriptResult::get_ResultStatus>(L"Status", 1)
        .says(L"0 after success, 1 where the tool has warned, else the code of the failure."),
    methodOf<&IScriptResult::GetMessages>(L"GetMessages", 2).says(L"The messages of the run."),
    getterOf<&IScriptResult::get_OutputCount>(L"OutputCount", 3).says(L"How many outputs there are."),
    methodOf<&IScriptResult::GetOutput>(L"GetOutput", 4)
        .says(L"An output as text, a path for data; the first is 0.", L"index"),
};
const TypeRegistration members =
    describeInterface<IScriptResult>(scriptingLibrary, kMembers, L"Result of a tool");

class ScriptResult final
    : public DispatchObject<IScriptResult,
                            Implements<Dispatch, IGeoProcessorResult, IGeoProcessorResultProcess>> {
 public:
  explicit ScriptResult(ComPtr<IGeoProcessorResult> result) : result_(std::move(result)) {}
  DispatchClass& GetClass() override {
    static DispatchClass type{L"Result", scriptingLibrary.id, IScriptResult::iid};
    return type;
  }

  HRESULT get_Status(std::int32_t* status) override { return result_->get_Status(status); }
  HRESULT get_ReturnValue(VARIANT* value) override { return result_->get_ReturnValue(value); }
  HRESULT get_Tool(IGPTool** tool) override { return result_->get_Tool(tool); }
  HRESULT get_Parameters(IArray** parameters) override { return result_->get_Parameters(parameters); }
  HRESULT get_Messages(IGPMessages** messages) override { return result_->get_Messages(messages); }

  HRESULT get_Process(IMdProcess** process) override { return held()->get_Process(process); }
  HRESULT putref_Process(IMdProcess* process) override { return held()->putref_Process(process); }

  HRESULT get_Value(VARIANT* value) override { return get_ReturnValue(value); }
  HRESULT get_ResultStatus(std::int32_t* status) override { return get_Status(status); }
  // The collection of messages is itself asked for as one IGPMessage, whose description is the
  // text of the whole run. Where there is none, the script gets an empty text and no failure.
  HRESULT GetMessages(BSTR* text) override {
    ComPtr<IGPMessages> messages;
    result_->get_Messages(messages.out());
    const auto all = query<IGPMessage>(messages);
    return all ? all->get_Description(text) : answerText({}, text);
  }
  HRESULT get_OutputCount(std::int32_t* count) override {
    return answerValue(static_cast<std::int32_t>(outputs().size()), count);
  }
  HRESULT GetOutput(std::int32_t index, BSTR* text) override {
    const auto all = outputs();
    ComPtr<IGPValue> value;
    // With two outputs, 0 and 1 pass, while -1 and 2 end here with E_INVALIDARG. An output that
    // merely has no value is no failure: it becomes an empty text below.
    if (index < 0 || static_cast<std::size_t>(index) >= all.size()) return E_INVALIDARG;
    GPFunctionBase::UnpackGPValue(all[static_cast<std::size_t>(index)].get(), value.out());
    return value ? value->GetAsText(text) : answerText({}, text);
  }

 private:
  ComPtr<IGeoProcessorResultProcess> held() const { return query<IGeoProcessorResultProcess>(result_); }
  // Keeps the order of the parameters but counts outputs only: of input, output, input, output,
  // GetOutput(1) means the fourth. OutputCount uses the same list, so its number and the valid
  // indexes agree.
  std::vector<ComPtr<IGPParameter>> outputs() const {
    std::vector<ComPtr<IGPParameter>> found;
    ComPtr<IArray> parameters;
    result_->get_Parameters(parameters.out());
    for (const auto& parameter : elementsOf<IGPParameter>(parameters))
      if (isOutput(parameter.get())) found.push_back(parameter);
    return found;
  }

  ComPtr<IGeoProcessorResult> result_;
};

}  // namespace

// No result gives no object. So result_ is never null inside a ScriptResult, and its methods use
// it without a check.
ComPtr<IDispatch> scriptResultOf(ComPtr<IGeoProcessorResult> result) {
  return result ? query<IDispatch>(make<ScriptResult>(std::move(result))) : nullptr;
}

}  // namespace qiro
