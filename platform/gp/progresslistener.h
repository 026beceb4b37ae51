// Hears how far a tool is that runs in a server. The server brings the class.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IProgressListener : IUnknown {
  static constexpr GUID iid = "{9CCC3FBD-E547-48D8-B8B7-FABCE8F07CE0}"_guid;
  // Where to tell it; S_OK when the listener takes the text.
  virtual HRESULT Initialise(const wchar_t* address) = 0;
};
inline constexpr CLSID CLSID_ProgressListener = "{D1324C1E-6E9B-47AB-BEBB-15C8B1856FDE}"_guid;

}  // namespace qiro
