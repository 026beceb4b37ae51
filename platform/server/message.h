// What a server answers to a request of the older kind: a result, or a failure with its words.
#pragma once

#include "platform/com/errorinfo.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

struct IMessage : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B540}"_guid;
  virtual HRESULT get_ResultCode(HRESULT* code) = 0;
  virtual HRESULT get_ErrorInfo(IErrorInfo** error) = 0;  // may be null
  virtual HRESULT get_Parameters(IXMLSerializeData** parameters) = 0;
};

}  // namespace qiro
