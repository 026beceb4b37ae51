// The standard messages of tools, by their codes in the catalogue.
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/table.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// What the data layer answers for an output without rows.
constexpr HRESULT kEmptyOutput = static_cast<HRESULT>(0x80041964);
constexpr std::int32_t kEmptyOutputMessage = 117;
// Supplies only the wording, with the path in it; the warning still goes out under
// kEmptyOutputMessage.
constexpr std::int32_t kNamedEmptyOutput = 685;
constexpr wchar_t kSource[] = L"Qiro GeoProcessor";
constexpr GUID kErrorOrigin = "{371DD95A-3B31-4BCB-8429-51C0B7D404EE}"_guid;

// The utilities object also serves as error service, which is why the methods below can query it
// from the utilities they are given.
ComPtr<IGPErrorService> messageService() { return create<IGPErrorService>(CLSID_GPUtilities); }

// Steps over doubled percent signs. In "50%% of %d" the first sign is followed by another, so the
// search goes on behind the pair and finds %d; "50%%" alone has no directive. A single sign at the
// very end counts as one.
bool hasDirective(std::wstring_view format) {
  for (std::size_t at = format.find(L'%'); at != format.npos; at = format.find(L'%', at + 2)) {
    if (!format.substr(at + 1).starts_with(L'%')) return true;
  }
  return false;
}

// A text without directives goes through as it is, and the inserts are left out.
String filled(std::wstring_view format, std::span<const FormatArg> inserts) {
  return hasDirective(format) ? formatAny(format, inserts) : std::wstring(format);
}

// Without the service, or for a code it has no text for, the format is empty and so is the result.
String catalogueText(std::int32_t code, std::span<const FormatArg> inserts) {
  BString text;
  if (const auto service = messageService()) service->GetCodeText(code, text.out());
  return filled(text.view(), inserts);
}
template <class... Inserts>
String filledText(std::int32_t code, const Inserts&... inserts) {
  // The list lives until the call has returned, long enough for the span made from it.
  return catalogueText(code, std::initializer_list<FormatArg>{FormatArg(inserts)...});
}

// Fetches one row at most instead of counting. What is no table, or cannot be searched, does not
// count as empty, so doubt raises no warning.
bool hasNoRow(IUnknown* dataset) {
  const auto table = query<ITable>(dataset);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  return table && SUCCEEDED(table->Search(nullptr, VARIANT_TRUE, cursor.out())) &&
         cursor->NextRow(row.out()) == S_FALSE;
}

}  // namespace

HRESULT GPFunctionBase::CheckTrackCancel(ITrackCancel* cancel, IGPMessages*) {
  // Set beforehand, so a missing tracker means go on.
  VARIANT_BOOL goOn = VARIANT_TRUE;
  if (cancel) cancel->Continue(&goOn);
  if (goOn) return S_OK;
  RunningTracker::noteStop();
  return E_ABORT;
}

HRESULT GPFunctionBase::DialogStartup(ITrackCancel* cancel, IGPFunction*, IGPMessages* messages) {
  return CheckTrackCancel(cancel, messages);
}

// Makes an empty output a warning instead of a failure: kEmptyOutput comes back as S_OK. After a
// success the output is opened and looked at, as a tool may have written no rows without saying
// so. Other failures pass through unlooked at.
HRESULT GPFunctionBase::CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, IGPValue* output,
                                            IGPMessages* messages) {
  ComPtr<IUnknown> dataset;
  bool empty = hr == kEmptyOutput;
  if (SUCCEEDED(hr) && utilities && output && SUCCEEDED(utilities->OpenDataset(output, dataset.out()))) {
    empty = hasNoRow(dataset.get());
  }
  const auto service = query<IGPErrorService>(utilities);
  if (empty && service) service->AddByCode(qiroGPMessageTypeWarning, kEmptyOutputMessage, messages);
  return hr == kEmptyOutput ? S_OK : hr;
}

// The same for an output known by its path. With an empty path nothing is opened, and only the
// code can tell that the output is empty.
HRESULT GPFunctionBase::CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, const String& path,
                                            IGPMessages* messages) {
  ComPtr<IUnknown> dataset;
  bool empty = hr == kEmptyOutput;
  if (SUCCEEDED(hr) && utilities && !path.IsEmpty() &&
      SUCCEEDED(utilities->OpenDatasetFromPath(path, dataset.out()))) {
    empty = hasNoRow(dataset.get());
  }
  const auto service = query<IGPErrorService>(utilities);
  if (empty && service) service->AddByCode(qiroGPMessageTypeWarning, kEmptyOutputMessage, messages);
  return hr == kEmptyOutput ? S_OK : hr;
}

// Unlike the other two, this looks at the outputs whatever hr is, names each empty one in its own
// warning, and returns hr unchanged, kEmptyOutput included.
HRESULT GPFunctionBase::CheckForEmptyOutput(HRESULT hr, IGPUtilities* utilities, IArray* outputs,
                                            IGPMessages* messages) {
  const auto service = query<IGPErrorService>(utilities);
  for (const ComPtr<IGPValue>& output : elementsOf<IGPValue>(outputs)) {
    BString path;
    ComPtr<IUnknown> dataset;
    // An output that cannot be looked at is passed over, so that the rest still get their
    // warnings.
    if (!output || !service || FAILED(output->GetAsText(path.out()))) continue;
    if (FAILED(utilities->OpenDatasetFromPath(path, dataset.out())) || !hasNoRow(dataset.get())) continue;
    service->AddWithText(qiroGPMessageTypeWarning, kEmptyOutputMessage, filledText(kNamedEmptyOutput, path),
                         messages);
  }
  return hr;
}

// The answer is what the service makes of hr; without a service it is hr itself.
HRESULT GPFunctionBase::CheckForErrors(HRESULT hr, IGPMessages* messages) {
  const auto service = messageService();
  return service ? service->ReportHResult(hr, messages, nullptr) : hr;
}

// Whoever prints an error has one, so S_OK becomes E_FAIL. Other success codes such as S_FALSE go
// on as they are, and the text is not used.
HRESULT GPFunctionBase::PrintError(HRESULT hr, const String&, IGPMessages* messages) {
  return CheckForErrors(hr == S_OK ? E_FAIL : hr, messages);
}

HRESULT GPFunctionBase::GPChainOtherError(HRESULT hr, const String& text) {
  const auto recorder = create<IErrorRecorder>(CLSID_ErrorRecorder);
  return recorder ? recorder->Chain(hr, 0, kSource, kErrorOrigin, text) : hr;
}

// Replaces the message at the index instead of adding one, so the index has to be that of the
// parameter. A null or empty text leaves the wording to the catalogue.
HRESULT GPFunctionBase::ReplaceBadParameter(IGPMessages* messages, std::int32_t index, qiroGPMessageType type,
                                            std::int32_t code, const wchar_t* text) {
  const auto service = messageService();
  if (!service) return E_FAIL;
  return text && *text ? service->ReplaceWithText(type, code, text, index, messages)
                       : service->ReplaceByCode(type, code, index, messages);
}

// The text goes into the error chain even when there are no messages to put it in.
void GPFunctionBase::SetBadParameter(const String& text, std::int32_t index, IGPMessages* messages) {
  if (messages) ReplaceBadParameter(messages, index, qiroGPMessageTypeError, E_FAIL, text);
  GPChainOtherError(E_FAIL, text);
}

// There is no code here to look a text up by, so the message is built by hand. The chain gets
// S_FALSE, a success code, since a warning must not read as a failure.
void GPFunctionBase::SetWarningParameter(const String& text, std::int32_t index, IGPMessages* messages) {
  const auto message = messages ? create<IGPMessageEdit>(CLSID_GPMessage) : nullptr;
  if (message) {
    message->put_Type(qiroGPMessageTypeWarning);
    message->put_Description(text);
    messages->Replace(index, query<IGPMessage>(message).get());
  }
  GPChainOtherError(S_FALSE, text);
}

// The variants with a code only replace the message; they do not touch the error chain.
void GPFunctionBase::SetBadParameter(std::int32_t code, std::int32_t index, IGPMessages* messages,
                                     const String& text) {
  ReplaceBadParameter(messages, index, qiroGPMessageTypeError, code, text);
}
void GPFunctionBase::SetWarningParameter(std::int32_t code, std::int32_t index, IGPMessages* messages,
                                         const String& text) {
  ReplaceBadParameter(messages, index, qiroGPMessageTypeWarning, code, text);
}

// Here and in the three below, the code is used twice: to fetch the wording to be filled in and to
// mark the message.
void GPFunctionBase::BadParameter(const String& first, const String& second, std::int32_t index,
                                  IGPMessages* messages) {
  SetBadParameter(591, index, messages, filledText(591, first, second));
}
void GPFunctionBase::BadDomainMember(const String& text, std::int32_t index, IGPMessages* messages) {
  SetBadParameter(192, index, messages, filledText(192, text));
}
void GPFunctionBase::InputParameterNoExist(const String& text, IUnknown*, std::int32_t index,
                                           IGPMessages* messages) {
  SetBadParameter(110, index, messages, filledText(110, text));
}
void GPFunctionBase::ParameterEmpty(const String& text, std::int32_t index, IGPMessages* messages) {
  SetBadParameter(590, index, messages, filledText(590, text));
}

// The inserts go in the reverse order of the parameters: 2 given and 3 expected are filled in as
// 3, then 2.
HRESULT GPFunctionBase::BadParameterCount(std::int32_t given, std::int32_t expected) {
  return ChainMessageArgs(qiroGPMessageTypeError, 588, expected, given);
}

String GPFunctionBase::Formatted(const wchar_t* format, std::span<const FormatArg> inserts) {
  return format ? filled(format, inserts) : String();
}
// The text is filled in here, because the service takes it finished, with the code beside it.
HRESULT GPFunctionBase::AddFormatted(qiroGPMessageType type, std::int32_t code, IGPMessages* messages,
                                     std::span<const FormatArg> inserts) {
  const auto service = create<IGPErrorService>(CLSID_GPErrorService);
  return service ? service->AddWithText(type, code, catalogueText(code, inserts), messages) : E_FAIL;
}
HRESULT GPFunctionBase::SetFormatted(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                                     IGPMessages* messages, std::span<const FormatArg> inserts) {
  const auto service = create<IGPErrorService>(CLSID_GPErrorService);
  return service ? service->ReplaceWithText(type, code, catalogueText(code, inserts), index, messages)
                 : E_FAIL;
}
// Goes into the error chain, so it needs no messages object.
HRESULT GPFunctionBase::ChainFormatted(qiroGPMessageType type, std::int32_t code,
                                       std::span<const FormatArg> inserts) {
  const auto service = create<IGPErrorService>(CLSID_GPErrorService);
  return service ? service->Chain(type, code, catalogueText(code, inserts)) : E_FAIL;
}

}  // namespace qiro
