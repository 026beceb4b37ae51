// Opened data that remembers which parameter of a tool it came from, and which layer: whoever computes with
// several inputs can tell them apart, and name them to the user.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

struct INameAndLabel : IUnknown {
  static constexpr GUID iid = "{33CC1D4B-0C07-11D4-9F68-00C04F8ED1D7}"_guid;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_Label(const wchar_t* label) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;    // of the parameter
  virtual HRESULT get_Label(BSTR* label) = 0;  // of the layer; empty for none
};

}  // namespace qiro
