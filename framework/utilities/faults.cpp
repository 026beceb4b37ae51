#include "framework/utilities/faults.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/text/stringtable.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

void setFault(IGPMessage* message, FaultCode code, std::initializer_list<FormatArg> inserts) {
  const auto edit = query<IGPMessageEdit>(message);
  const auto* const text = installedMessages().find(code);
  if (!edit) return;
  edit->put_Type(qiroGPMessageTypeError);
  edit->put_ErrorCode(code);
  edit->put_Description(formatAny(text ? *text : std::wstring(), inserts).c_str());
}

namespace {

String codesOf(IGPCodedValueDomain* choices) {
  constexpr std::int32_t most = 20;
  std::int32_t count = 0;
  if (!choices || FAILED(choices->get_CodeCount(&count)) || count > most) return {};
  String words;
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    choices->get_Name(i, name.out());
    words += (i == 0 ? L"" : i == count - 1 ? L" or " : L", ") + String(name.c_str());
  }
  return words;
}

String limitsOf(IGPRangeDomain* range) {
  ComPtr<IGPValue> least, most;
  if (!range || FAILED(range->get_MinValue(least.out())) || FAILED(range->get_MaxValue(most.out())))
    return {};
  const String low = told(least, &IGPValue::GetAsText), high = told(most, &IGPValue::GetAsText);
  if (low.IsEmpty()) return high.IsEmpty() ? String() : high + L" or less";
  return high.IsEmpty() ? low + L" or more" : low + L" to " + high;
}

}  // namespace

void nameChoices(IGPMessage* message, IGPDomain* domain) {
  String words = codesOf(query<IGPCodedValueDomain>(domain).get());
  if (words.IsEmpty()) words = limitsOf(query<IGPRangeDomain>(domain).get());
  if (words.IsEmpty()) return;
  const String fault = told(message, &IGPMessage::get_Description);
  query<IGPMessageEdit>(message)->put_Description((fault + L" Use " + words + L".").c_str());
}

String flawOfName(IGPUtilities& utilities, const String& path, bool isOfFeatures) {
  const KeptError quiet;
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  ComPtr<IGPMessage> message;
  BString text;
  if (SUCCEEDED(GPFunctionBase::TestTableName(&utilities, path, isOfFeatures, found.get()))) return {};
  if (SUCCEEDED(found->get_Message(0, message.out())) && message) message->get_Description(text.out());
  return text.c_str();
}

}  // namespace qiro
