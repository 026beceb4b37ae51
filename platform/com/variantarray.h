// A list of plain values, such as the arguments of a tool. CLSID_VariantArray: IVariantArray
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IVariantArray : IUnknown {
  static constexpr GUID iid = "{2D3A9C51-6B0E-4F7D-9C82-A1E5B7D3F064}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, VARIANT* value) = 0;
  virtual HRESULT Add(const VARIANT& value) = 0;
  virtual HRESULT RemoveAll() = 0;
};
inline constexpr CLSID CLSID_VariantArray = "{7E1B4D08-35C9-4A62-8F10-C6D2E9A3B571}"_guid;

}  // namespace qiro
