/*
 * Holds what a run leaves, and lets a result that was handed out early turn into the finished one.
 * becomesWhenAsked() only notes the finished result and a function to call. The next getter goes
 * through now(), which calls that function, takes over the content and answers from a copy. The
 * mutex lets several threads ask at once, and one of them does the change.
 */
#include "framework/tools/result.h"

#include <mutex>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

class Result final : public Object<IGeoProcessorResult, IGeoProcessorResultEdit, IGeoProcessorResultProcess> {
 public:
  HRESULT get_Status(std::int32_t* status) override { return answerValue(now().status, status); }
  HRESULT get_ReturnValue(VARIANT* value) override { return now().value.copyTo(value); }
  HRESULT get_Tool(IGPTool** tool) override { return now().tool.copyTo(tool); }
  HRESULT get_Parameters(IArray** parameters) override { return now().parameters.copyTo(parameters); }
  HRESULT get_Messages(IGPMessages** messages) override { return now().messages.copyTo(messages); }
  HRESULT get_Process(IMdProcess** process) override { return now().process.copyTo(process); }

  HRESULT put_Status(std::int32_t status) override { return content_.status = status, S_OK; }
  HRESULT put_ReturnValue(const VARIANT& value) override { return content_.value = Variant(value), S_OK; }
  HRESULT putref_Tool(IGPTool* tool) override { return content_.tool = tool, S_OK; }
  HRESULT putref_Parameters(IArray* parameters) override { return content_.parameters = parameters, S_OK; }
  HRESULT putref_Messages(IGPMessages* messages) override { return content_.messages = messages, S_OK; }
  HRESULT putref_Process(IMdProcess* process) override { return content_.process = process, S_OK; }

  void becomes(const ComPtr<IGeoProcessorResult>& made, std::function<void()> finish) {
    const std::lock_guard lock(mutex_);
    made_ = made, finish_ = std::move(finish);
  }

 private:
  struct Content {
    std::int32_t status = 0;
    Variant value;
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    ComPtr<IGPMessages> messages;
    ComPtr<IMdProcess> process;
  };

  // Several may watch one run.
  Content now() {
    const std::lock_guard lock(mutex_);
    // Taking both members out makes the change happen once. The finishing function runs with the
    // mutex held, so it must not ask this same result for anything: std::mutex cannot be locked
    // twice by one thread.
    if (const auto made = std::exchange(made_, nullptr)) {
      answer(std::exchange(finish_, nullptr));
      // The finished result must be of this class too, or the cast throws. Its content is read as
      // it is at this moment, not as it was when becomes() was called.
      content_ = dynamic_cast<Result&>(*made).content_;
    }
    return content_;
  }

  std::mutex mutex_;
  Content content_;
  ComPtr<IGeoProcessorResult> made_;
  std::function<void()> finish_;
};

const ClassRegistration registration =
    registerClass<Result>(CLSID_GeoProcessorResult, L"qiro.GeoProcessorResult");

}  // namespace

void becomesWhenAsked(IGeoProcessorResult& begun, const ComPtr<IGeoProcessorResult>& made,
                      std::function<void()> finish) {
  dynamic_cast<Result&>(begun).becomes(made, std::move(finish));
}

}  // namespace qiro
