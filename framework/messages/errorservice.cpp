#include "framework/messages/errorservice.h"

#include "framework/messages/runningmessages.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/format.h"
#include "platform/text/stringtable.h"

namespace qiro {
namespace {

constexpr GUID kErrorOrigin = "{371DD95A-3B31-4BCB-8429-51C0B7D404EE}"_guid;
constexpr wchar_t kSource[] = L"Qiro GeoProcessor";

const std::wstring* catalogueText(std::int32_t code) {
  return installedMessages().find(static_cast<unsigned>(code));
}
template <class... Inserts>
String filled(std::int32_t code, const Inserts&... inserts) {
  const auto* const text = catalogueText(code);
  return text ? formatAny(*text, std::initializer_list<FormatArg>{FormatArg(inserts)...}) : String();
}

// An error without words is as useless as none: the number at least is said.
String orNumber(const String& text, std::int32_t code) {
  return text.IsEmpty() ? String::formatted(L"Error %d.", code) : text;
}

ComPtr<IGPMessage> messageOf(qiroGPMessageType type, std::int32_t code, const String& text) {
  const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
  if (!message) return nullptr;
  message->put_Type(type);
  message->put_ErrorCode(code);
  message->put_Description(orNumber(text, code));
  return query<IGPMessage>(message);
}

String codeText(HRESULT code) {
  constexpr std::uint32_t kSystemErrors = 0x80070000;
  const auto bits = static_cast<std::uint32_t>(code);
  if (code == E_ABORT) return L"The operation was cancelled.";
  const std::wstring known = (bits & 0xFFFF0000) == kSystemErrors ? textOfCodedError(bits & 0xFFFF) : L"";
  if (!known.empty()) return known;
  return String::formatted(L"The operation failed with code 0x%08X.", bits);
}

// Who asks again and again, and reads no answers, is told each thing once.
bool isPending(const String& text) {
  ComPtr<IErrorInfo> error;
  if (GetErrorInfo(0, error.out()) != S_OK || !error) return false;
  SetErrorInfo(0, error.get());
  const auto texts = query<IErrorTextList>(error);
  std::int32_t count = 0;
  BString one;
  if (texts) texts->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    if (SUCCEEDED(texts->get_Text(i, one.out())) && one.view() == text.view()) return true;
  }
  return SUCCEEDED(error->GetDescription(one.out())) && one.view() == text.view();
}

}  // namespace

HRESULT ErrorService::GetCodeText(std::int32_t code, BSTR* text) {
  const auto* const found = catalogueText(code);
  const HRESULT hr = answerText(found ? std::wstring_view(*found) : std::wstring_view(), text);
  return FAILED(hr) || found ? hr : S_FALSE;
}

HRESULT ErrorService::GetKeyText(qiroGPMessageType, const wchar_t* key, BSTR* text) {
  if (!key) return E_POINTER;
  if (const auto* const found = installedMessages().find(std::wstring_view(key)))
    return answerText(*found, text);
  if (text) *text = nullptr;
  return reportError(E_INVALIDARG, L"No message has the key '" + std::wstring(key) + L"'.");
}

HRESULT ErrorService::AddByCode(qiroGPMessageType type, std::int32_t code, IGPMessages* messages) {
  return AddWithText(type, code, filled(code), messages);
}
HRESULT ErrorService::AddWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert,
                                    IGPMessages* messages) {
  return AddWithText(type, code, filled(code, insert), messages);
}
HRESULT ErrorService::AddWithInserts(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                                     const wchar_t* second, IGPMessages* messages) {
  return AddWithText(type, code, filled(code, first, second), messages);
}
HRESULT ErrorService::AddWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text,
                                  IGPMessages* messages) {
  IGPMessages* const list = RunningMessages::orRunning(messages);
  const auto message = messageOf(type, code, text);
  if (!list) return S_FALSE;
  return message ? list->Add(message.get()) : E_FAIL;
}

HRESULT ErrorService::ReplaceByCode(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                                    IGPMessages* messages) {
  return ReplaceWithText(type, code, filled(code), index, messages);
}
HRESULT ErrorService::ReplaceWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text,
                                      std::int32_t index, IGPMessages* messages) {
  if (!messages) return E_POINTER;
  const auto message = messageOf(type, code, text);
  return message ? messages->Replace(index, message.get()) : E_FAIL;
}

// Who reports without a list speaks to the user of the running tool, and to the caller.
HRESULT ErrorService::ReportByCode(qiroGPMessageType type, std::int32_t code) {
  return ReportText(type, code, filled(code));
}
HRESULT ErrorService::ReportWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert) {
  return ReportText(type, code, filled(code, insert));
}
HRESULT ErrorService::ReportText(qiroGPMessageType type, std::int32_t code, const String& text) {
  AddWithText(type, code, text, nullptr);
  if (!isPending(orNumber(text, code))) return Chain(type, code, text);
  return type == qiroGPMessageTypeError ? E_FAIL : S_FALSE;
}

HRESULT ErrorService::Chain(qiroGPMessageType type, std::int32_t code, const wchar_t* text) {
  const HRESULT hr = type == qiroGPMessageTypeError ? E_FAIL : S_FALSE;
  const auto recorder = create<IErrorRecorder>(CLSID_ErrorRecorder);
  if (recorder) recorder->Chain(hr, 0, kSource, kErrorOrigin, orNumber(text, code));
  return hr;
}

HRESULT ErrorService::ReportHResult(HRESULT code, IGPMessages* messages, IUnknown*) {
  if (SUCCEEDED(code)) return code;
  const String pending = takeErrorText();
  AddWithText(qiroGPMessageTypeError, code, pending.IsEmpty() ? codeText(code) : pending, messages);
  return code;
}

namespace {
class StandaloneErrorService final : public Object<ErrorService> {};
const ClassRegistration registration =
    registerClass<StandaloneErrorService>(CLSID_GPErrorService, L"qiro.GPErrorService");
}  // namespace

}  // namespace qiro
