// Messages: those that a script adds, and those that its last run left.
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/os/files.h"
#include "platform/os/handle.h"
#include "platform/text/told.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/messagetexts.h"

namespace qiro {
namespace {

constexpr GUID kErrorOrigin = "{EFDDE95C-61FC-419D-BE35-E5F18C7DF160}"_guid;
// Types beside the three plain ones.
constexpr std::int32_t kUnlisted = 102, kCountsAsWarning = 200, kCallback = 666;

// Ranks a type as 2 for errors, 1 for warnings and 0 for everything else, unknown types included.
std::int32_t severityOf(std::int32_t type) {
  return type == qiroGPMessageTypeError                                 ? 2
         : type == qiroGPMessageTypeWarning || type == kCountsAsWarning ? 1
                                                                        : 0;
}

std::int32_t typeOf(IGPMessage* message) { return told(message, &IGPMessage::get_Type); }

// Decides whether a type belongs in a list filtered by severity. Types below the warning type
// match only 0. A type from there upwards that isn't known passes for every severity, so it is
// shown rather than lost, although severityOf ranks it 0.
bool isOfSeverity(std::int32_t type, std::int32_t wanted) {
  if (type == kUnlisted) return false;
  if (type < qiroGPMessageTypeWarning) return wanted == 0;
  const bool known =
      type == qiroGPMessageTypeWarning || type == qiroGPMessageTypeError || type == kCountsAsWarning;
  return !known || severityOf(type) == wanted;
}

// Appends one line for each matching message, in list order. An entry that is itself a list is
// opened in its place and its own description is not added, so the text holds only the innermost
// messages.
void collect(IGPMessages* messages, std::int32_t severity, String& text) {
  for (const ComPtr<IGPMessage>& message : elementsOf(messages)) {
    BString line;
    if (!message) continue;
    if (const auto inner = query<IGPMessages>(message)) {
      collect(inner.get(), severity, text);
    } else if (isOfSeverity(typeOf(message.get()), severity) &&
               SUCCEEDED(message->get_Description(line.out()))) {
      text += String(line.c_str()) + L"\n";
    }
  }
}

// Gives errors the code 1 and all other types 0, for messages that come without a code of their
// own.
std::int32_t plainCode(qiroGPMessageType type) { return type == qiroGPMessageTypeError ? 1 : 0; }

// Hands the message to the geoprocessor's callback sink and fails when the geoprocessor doesn't
// offer one. Neither the console nor the host's channel is used on this way.
HRESULT callBack(IGeoProcessorImpl* geoprocessor, IGPMessageEdit* message) {
  const auto sink = query<IGeoprocessorCallbackSink>(geoprocessor);
  return sink ? sink->AddCallbackMessage(query<IGPMessage>(message).get()) : E_FAIL;
}

// The message at an index of the last run's; null outside of the list.
ComPtr<IGPMessage> messageAt(IGPMessages* messages, std::int32_t index) {
  std::int32_t count = 0;
  ComPtr<IGPMessage> message;
  // The index is checked against the count before the call, so a negative index or one equal to
  // the count gives null.
  if (messages && SUCCEEDED(messages->get_Count(&count)) && index >= 0 && index < count)
    messages->get_Message(index, message.out());
  return message;
}

}  // namespace

// The common way out for messages that the script words itself. With a host, the message goes
// through the channel and nothing is written to the console here. Without one, it is written to
// the console first and then added to the geoprocessor, so the text has been printed even when the
// result is E_FAIL for want of a geoprocessor.
HRESULT GpScriptBase::deliver(qiroGPMessageType type, std::int32_t code, const wchar_t* text) {
  const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
  if (!message) return E_FAIL;
  message->put_Type(type);
  message->put_ErrorCode(code);
  message->put_Description(text);
  const auto made = query<IGPMessage>(message);
  if (m_messageChannel) return sendMessage(made.get());
  WriteConsoleMessage(made.get());
  return m_geoProcessor ? m_geoProcessor->AddMessage(made.get()) : E_FAIL;
}

HRESULT GpScriptBase::AddMessage(const wchar_t* text, std::int32_t code) {
  return deliver(qiroGPMessageTypeInformative, code, text);
}
HRESULT GpScriptBase::AddWarning(const wchar_t* text, std::int32_t code) {
  return deliver(qiroGPMessageTypeWarning, code, text);
}
HRESULT GpScriptBase::AddError(const wchar_t* text, std::int32_t code) {
  return deliver(qiroGPMessageTypeError, code, text);
}
// Passes on a message of the last run as the object it is, with its own type and code, by the same
// two ways as deliver.
HRESULT GpScriptBase::AddReturnMessage(std::int32_t index) {
  const auto message = messageAt(m_returnMessages.get(), index);
  if (!message) return E_FAIL;
  if (m_messageChannel) return sendMessage(message.get());
  WriteConsoleMessage(message.get());
  return m_geoProcessor ? m_geoProcessor->AddMessage(message.get()) : E_FAIL;
}

HRESULT GpScriptBase::AddCallbackMessage(const wchar_t* text) {
  const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
  if (!message) return E_FAIL;
  // The callback type is kept as a plain number and needs the cast to go through the typed setter.
  // No error code is set for it, unlike in AddCallbackError.
  message->put_Type(static_cast<qiroGPMessageType>(kCallback));
  message->put_Description(text);
  return callBack(m_geoProcessor.get(), message.get());
}
HRESULT GpScriptBase::AddCallbackError(const wchar_t* text) {
  const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
  if (!message) return E_FAIL;
  message->put_Type(qiroGPMessageTypeError);
  message->put_ErrorCode(1);
  message->put_Description(text);
  return callBack(m_geoProcessor.get(), message.get());
}
HRESULT GpScriptBase::AddNullMessage() { return callBack(m_geoProcessor.get(), nullptr); }

// Finishes the AddMessage family once the text has been generated. A failed generation is returned
// and nothing is delivered. S_FALSE is no failure, so an empty format still leads to a message
// with empty text.
HRESULT GpScriptBase::addGenerated(qiroGPMessageType type, std::int32_t code, HRESULT generated,
                                   const BString& text) {
  if (FAILED(generated)) return generated;
  // Only informative and error types are kept; any other type is delivered as a warning.
  const bool plain = type == qiroGPMessageTypeInformative || type == qiroGPMessageTypeError;
  return deliver(plain ? type : qiroGPMessageTypeWarning, code, text);
}
HRESULT GpScriptBase::AddMessage(qiroGPMessageType type, std::int32_t code) {
  BString text;
  // The text is generated while the arguments are evaluated. As addGenerated takes text by
  // reference, it sees the filled string whichever argument comes first.
  return addGenerated(type, code, GenerateMessage(type, code, text.out()), text);
}
HRESULT GpScriptBase::AddMessage1Args(qiroGPMessageType type, std::int32_t code, const wchar_t* argument) {
  BString text;
  return addGenerated(type, code, GenerateMessage1Args(type, code, argument, text.out()), text);
}
HRESULT GpScriptBase::AddMessage2Args(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                                      const wchar_t* second) {
  BString text;
  return addGenerated(type, code, GenerateMessage2Args(type, code, first, second, text.out()), text);
}

// A key says nothing about the code, so those are the plain ones.
HRESULT GpScriptBase::AddMessage(qiroGPMessageType type, const wchar_t* key) {
  BString text;
  return addGenerated(type, plainCode(type), GenerateMessage(type, key, text.out()), text);
}
HRESULT GpScriptBase::AddMessage1Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* argument) {
  BString text;
  return addGenerated(type, plainCode(type), GenerateMessage1Args(type, key, argument, text.out()), text);
}
HRESULT GpScriptBase::AddMessage2Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* first,
                                      const wchar_t* second) {
  BString text;
  return addGenerated(type, plainCode(type), GenerateMessage2Args(type, key, first, second, text.out()),
                      text);
}

// The type plays no part in finding a text by its code; it is there so that both ways of
// generating take the same leading arguments.
HRESULT GpScriptBase::GenerateMessage(qiroGPMessageType, std::int32_t code, BSTR* text) {
  const auto service = query<IGPErrorService>(m_utilities);
  return service ? service->GetCodeText(code, text) : E_FAIL;
}
HRESULT GpScriptBase::GenerateMessage1Args(qiroGPMessageType type, std::int32_t code, const wchar_t* argument,
                                           BSTR* text) {
  BString unfilled;
  // A failed lookup returns here, before the caller's text has been touched. Otherwise the text
  // found is only a format, and GeoprocessingUtil puts the argument in.
  RETURN_IF_FAILED(GenerateMessage(type, code, unfilled.out()));
  return GeoprocessingUtil::GenerateMessage1Args(unfilled, argument, text);
}
HRESULT GpScriptBase::GenerateMessage2Args(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                                           const wchar_t* second, BSTR* text) {
  BString unfilled;
  RETURN_IF_FAILED(GenerateMessage(type, code, unfilled.out()));
  return GeoprocessingUtil::GenerateMessage2Args(unfilled, first, second, text);
}

// Lookup by key goes through another interface of the same utilities object than lookup by code,
// and here the type is passed along with the key.
HRESULT GpScriptBase::GenerateMessage(qiroGPMessageType type, const wchar_t* key, BSTR* text) {
  const auto catalogue = query<IUtilityMessagesByKey>(m_utilities);
  return catalogue ? catalogue->GetKeyText(type, key, text) : E_FAIL;
}
HRESULT GpScriptBase::GenerateMessage1Args(qiroGPMessageType type, const wchar_t* key,
                                           const wchar_t* argument, BSTR* text) {
  BString unfilled;
  RETURN_IF_FAILED(GenerateMessage(type, key, unfilled.out()));
  return GeoprocessingUtil::GenerateMessage1Args(unfilled, argument, text);
}
HRESULT GpScriptBase::GenerateMessage2Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* first,
                                           const wchar_t* second, BSTR* text) {
  BString unfilled;
  RETURN_IF_FAILED(GenerateMessage(type, key, unfilled.out()));
  return GeoprocessingUtil::GenerateMessage2Args(unfilled, first, second, text);
}

// Before any run has left messages this fails, whereas the count, text, severity and code getters
// below answer S_OK with zero or null.
HRESULT GpScriptBase::GetReturnMessages(IGPMessages** messages) {
  if (!messages) return E_POINTER;
  return m_returnMessages ? m_returnMessages.copyTo(messages) : E_FAIL;
}
HRESULT GpScriptBase::get_MessageCount(std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = 0;
  return m_returnMessages ? m_returnMessages->get_Count(count) : S_OK;
}
HRESULT GpScriptBase::GetMessage(std::int32_t index, BSTR* text) {
  if (!text) return E_POINTER;
  *text = nullptr;
  if (!m_returnMessages) return S_OK;
  const auto message =
      index == -1 ? query<IGPMessage>(m_returnMessages) : messageAt(m_returnMessages.get(), index);
  return message ? message->get_Description(text) : E_FAIL;
}
HRESULT GpScriptBase::GetSeverity(std::int32_t index, std::int32_t* severity) {
  if (!severity) return E_POINTER;
  *severity = 0;
  if (!m_returnMessages) return S_OK;
  const auto message = messageAt(m_returnMessages.get(), index);
  // The severity is stored first and the comma then yields S_OK. For an index outside of the list
  // it keeps the 0 set above.
  return message ? (*severity = severityOf(typeOf(message.get())), S_OK) : E_FAIL;
}
HRESULT GpScriptBase::GetReturnCode(std::int32_t index, std::int32_t* code) {
  if (!code) return E_POINTER;
  *code = 0;
  if (!m_returnMessages) return S_OK;
  const auto message = messageAt(m_returnMessages.get(), index);
  return message ? message->get_ErrorCode(code) : E_FAIL;
}
// Returns the last run's text, either whole or narrowed to one severity. A severity of 0, a null
// one or one that isn't a number all give the whole text, so 0 doesn't select the informative
// messages alone.
HRESULT GpScriptBase::GetMessages(VARIANT* severity, BSTR* text) {
  if (!text) return E_POINTER;
  *text = nullptr;
  if (!m_returnMessages) return S_OK;
  const bool filtered =
      severity && SUCCEEDED(VariantChangeType(severity, severity, 0, VT_I4)) && severity->lVal != 0;
  if (!filtered) return GetMessage(-1, text);
  String all;
  collect(m_returnMessages.get(), severity->lVal, all);
  return answerText(all.view(), text);
}
HRESULT GpScriptBase::get_MaxSeverity(std::int32_t* severity) {
  return severity ? (*severity = InternalGetMaxSeverity(m_returnMessages.get()), S_OK) : E_POINTER;
}

// Looks only at the entries of the list itself and doesn't open lists within it, as collect does.
// A null or empty list gives 0, the same as one with nothing but informative messages.
std::int32_t GpScriptBase::InternalGetMaxSeverity(IGPMessages* messages) {
  std::int32_t count = 0, highest = 0;
  if (messages) messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i)
    highest = std::max(highest, severityOf(typeOf(messageAt(messages, i).get())));
  return highest;
}

// An error that says so itself gets no second "ERROR: ".
void GpScriptBase::WriteConsoleMessage(IGPMessage* message) {
  BString description;
  VARIANT_BOOL warning = VARIANT_FALSE, error = VARIANT_FALSE;
  if (!message || FAILED(message->get_Description(description.out()))) return;
  String text(description.c_str());
  message->IsWarning(&warning);
  message->IsError(&error);
  const bool prefixed = text.StartsWithNoCase(L"ERROR") || text.StartsWithNoCase(L"WARNING");
  // A warning reading "No rows" is written as "WARNING: No rows". If a message claims to be both,
  // the warning prefix wins.
  if (!prefixed && (warning || error)) text = (warning ? L"WARNING: " : L"ERROR: ") + text;
  const std::string bytes = toUtf8((text + L"\n").view());
  DWORD done = 0;
  // WriteFile may take only part of the bytes, as a pipe can, so the loop goes on from where the
  // last write stopped. A write that succeeds with 0 bytes ends it, since at would never advance.
  for (std::size_t at = 0; at < bytes.size(); at += done) {
    if (!WriteFile(standardOutput(), bytes.data() + at, static_cast<DWORD>(bytes.size() - at), &done) ||
        done == 0)
      return;
  }
}

// Lets the error service describe the code in a fresh list, then reads that list's description as
// one text. The messages of the last run are not changed.
HRESULT GpScriptBase::GenerateSystemErrors(HRESULT code, BSTR* text) {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  if (!messages || !service) return E_FAIL;
  service->ReportHResult(code, messages.get(), nullptr);
  return query<IGPMessage>(messages)->get_Description(text);
}

// When there is no recorder the code itself is returned, so the caller still sees the first
// failure and not one about recording it.
HRESULT GpScriptBase::ChainError(HRESULT code, const wchar_t* text) {
  const auto recorder = create<IErrorRecorder>(CLSID_ErrorRecorder);
  return recorder ? recorder->Chain(code, 0, L"Qiro GeoProcessor", kErrorOrigin, text) : code;
}

// Replaces the last run's messages with the given errors, so that the getters above report them,
// and returns result unchanged. This lets a caller fail and leave its reasons in one statement.
HRESULT GpScriptBase::failWithMessages(
    HRESULT result, std::initializer_list<std::pair<std::int32_t, const wchar_t*>> messages) {
  m_returnMessages = create<IGPMessages>(CLSID_GPMessages);
  const auto service = query<IGPErrorService>(m_utilities);
  for (const auto& [code, insert] : messages) {
    // Without the error service the new list stays empty, but the result is still handed back.
    if (service) service->AddWithInsert(qiroGPMessageTypeError, code, insert, m_returnMessages.get());
  }
  return result;
}

}  // namespace qiro
