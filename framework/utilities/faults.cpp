#include "framework/utilities/faults.h"

#include "platform/text/stringtable.h"

namespace qiro {

void setFault(IGPMessage* message, FaultCode code, std::initializer_list<FormatArg> inserts) {
  const auto edit = query<IGPMessageEdit>(message);
  const auto* const text = installedTable(L"messages").find(code);
  if (!edit) return;
  edit->put_Type(qiroGPMessageTypeError);
  edit->put_ErrorCode(code);
  edit->put_Description(formatAny(text ? *text : std::wstring(), inserts).c_str());
}

}  // namespace qiro
