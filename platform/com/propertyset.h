// Named values, kept in order of addition. Names match without regard to case.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IPropertySet : IUnknown {
  static constexpr GUID iid = "{588E5A10-D09B-11D1-AA7C-00C04FA33A15}"_guid;
  // A failure and VT_EMPTY for a name that is not set.
  virtual HRESULT GetProperty(const wchar_t* name, VARIANT* value) = 0;
  virtual HRESULT SetProperty(const wchar_t* name, const VARIANT& value) = 0;
  virtual HRESULT RemoveProperty(const wchar_t* name) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  // Two arrays of the same length: texts (VT_BSTR) and values (VT_VARIANT).
  virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) = 0;
};

// IPropertySet, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_PropertySet = "{588E5A11-D09B-11D1-AA7C-00C04FA33A15}"_guid;

}  // namespace qiro
