// One value against its parameter's rules, and a whole tool's validation into a caller's messages.
#include "platform/com/createinstance.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {
constexpr std::int32_t kErrors = 2;  // the severity of a list that holds an error
}

HRESULT GPFunctionBase::CheckRequired(qiroGPParameterType type, IGPValue* value, IGPMessage** message) {
  if (message) *message = nullptr;
  if (type != qiroGPParameterTypeRequired) return S_OK;
  // No value, or one whose IsEmpty leaves the flag alone, counts as empty, so a required parameter
  // without a value object fails.
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (value) value->IsEmpty(&empty);
  return empty ? E_FAIL : S_OK;
}

HRESULT GPFunctionBase::CheckRequired(IGPParameter* parameter, IGPValue* value, IGPMessage** message) {
  if (!parameter) return E_POINTER;
  qiroGPParameterType type = qiroGPParameterTypeRequired;
  RETURN_IF_FAILED(parameter->get_ParameterType(&type));
  return CheckRequired(type, value, message);
}

HRESULT GPFunctionBase::TestValue(IGPDataType* type, IGPDomain* domain, IGPValue* value,
                                  IGPMessage** message) {
  if (!type || !message) return E_POINTER;
  *message = nullptr;
  // Multivalue types pass here without a look at the value. Other types judge the value against
  // the domain and put their reason into message.
  return query<IGPMultiValueType>(type) ? S_OK : type->ValidateValue(value, domain, message);
}

HRESULT GPFunctionBase::TestParameterValue(IGPParameter* parameter, IGPValue* value, IGPMessage** message) {
  if (!parameter || !message) return E_POINTER;
  // Emptiness is settled first: a missing required value ends with E_FAIL and a null message,
  // before data type or domain are fetched.
  RETURN_IF_FAILED(CheckRequired(parameter, value, message));
  ComPtr<IGPDataType> type;
  ComPtr<IGPDomain> domain;
  parameter->get_DataType(type.out());
  parameter->get_Domain(domain.out());
  // A data type that could not be fetched is null here and makes TestValue answer E_POINTER; a
  // null domain is handed on.
  return TestValue(type.get(), domain.get(), value, message);
}

HRESULT GPFunctionBase::ValidateValues(IGPFunction* function, IArray* values,
                                       IGPEnvironmentManager* environments, IGPMessages* messages) {
  if (!function) return E_POINTER;
  ComPtr<IGPMessages> found;
  RETURN_IF_FAILED(function->Validate(values, VARIANT_FALSE, environments, found.out()));
  BString name;
  function->get_Name(name.out());
  if (!found) {
    AddMessageArgs(qiroGPMessageTypeError, 688, messages, name);
    return E_FAIL;
  }
  std::int32_t severity = 0;
  RETURN_IF_FAILED(found->get_MaxSeverity(&severity));
  // A list with warnings alone passes, and its messages are not handed to the caller.
  if (severity < kErrors) return S_OK;
  if (messages) {
    // The line that names the tool goes in ahead of the messages it sums up.
    AddMessageArgs(qiroGPMessageTypeError, 622, messages, name);
    messages->AddMessages(found.get());
  }
  // S_FALSE is a success code: a caller that looks for failures alone takes invalid values for
  // valid ones, so compare with S_OK.
  return S_FALSE;
}

HRESULT GPFunctionBase::InvalidValidate(IArray* parameters, IGPMessages** messages) {
  if (!messages) return E_POINTER;
  *messages = nullptr;
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  if (!list || !service) return E_FAIL;
  // Each parameter gets one error 584; without parameters the list comes back with no entries.
  for (std::int32_t i = 0; i < countOf(parameters); ++i)
    service->AddByCode(qiroGPMessageTypeError, 584, list.get());
  return list.copyTo(messages);
}

}  // namespace qiro
