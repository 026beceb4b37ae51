#include "framework/utilities/faults.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/text/stringtable.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

void setFault(IGPMessage* message, FaultCode code, std::initializer_list<FormatArg> inserts) {
  const auto edit = query<IGPMessageEdit>(message);
  const auto* const text = installedTable(L"messages").find(code);
  if (!edit) return;
  edit->put_Type(qiroGPMessageTypeError);
  edit->put_ErrorCode(code);
  edit->put_Description(formatAny(text ? *text : std::wstring(), inserts).c_str());
}

void nameChoices(IGPMessage* message, IGPDomain* domain) {
  constexpr std::int32_t most = 20;
  const auto choices = query<IGPCodedValueDomain>(domain);
  std::int32_t count = 0;
  BString told;
  if (!choices || FAILED(choices->get_CodeCount(&count)) || count < 1 || count > most) return;
  String words;
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    choices->get_Name(i, name.out());
    words += (i == 0 ? L" Use " : i == count - 1 ? L" or " : L", ") + String(name.c_str());
  }
  message->get_Description(told.out());
  query<IGPMessageEdit>(message)->put_Description((String(told.c_str()) + words + L".").c_str());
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
