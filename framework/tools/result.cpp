// What a run leaves: its status, the first output's value, and all messages.
#include "platform/gp/result.h"

#include <atomic>

#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

class Result final : public Object<IGeoProcessorResult, IGeoProcessorResultEdit, IGeoProcessorResultProcess> {
 public:
  HRESULT get_Status(std::int32_t* status) override { return status ? (*status = status_, S_OK) : E_POINTER; }
  HRESULT get_ReturnValue(VARIANT* value) override { return value_.copyTo(value); }
  HRESULT get_Tool(IGPTool** tool) override { return tool_.copyTo(tool); }
  HRESULT get_Parameters(IArray** parameters) override { return parameters_.copyTo(parameters); }
  HRESULT get_Messages(IGPMessages** messages) override { return messages_.copyTo(messages); }
  HRESULT put_Status(std::int32_t status) override { return status_ = status, S_OK; }
  HRESULT put_ReturnValue(const VARIANT& value) override { return value_ = Variant(value), S_OK; }
  HRESULT putref_Tool(IGPTool* tool) override { return tool_ = tool, S_OK; }
  HRESULT putref_Parameters(IArray* parameters) override { return parameters_ = parameters, S_OK; }
  HRESULT putref_Messages(IGPMessages* messages) override { return messages_ = messages, S_OK; }
  HRESULT get_Process(IMdProcess** process) override { return process_.copyTo(process); }
  HRESULT putref_Process(IMdProcess* process) override { return process_ = process, S_OK; }

 private:
  std::atomic<std::int32_t> status_ = 0;  // a running tool writes it last
  Variant value_;
  ComPtr<IGPTool> tool_;
  ComPtr<IArray> parameters_;
  ComPtr<IGPMessages> messages_;
  ComPtr<IMdProcess> process_;
};

const ClassRegistration registration =
    registerClass<Result>(CLSID_GeoProcessorResult, L"qiro.GeoProcessorResult");

}  // namespace
}  // namespace qiro
