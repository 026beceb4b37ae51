// What says of an object that a background operation is using it: a flag of its own, or a mark among the
// objects that it carries for others.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IBackgroundUse : IUnknown {
  static constexpr GUID iid = "{7D1B6A52-4E0C-4B0D-9A57-6C3E1F2D8B01}"_guid;
  virtual HRESULT get_InUseInBackground(VARIANT_BOOL* used) = 0;
  virtual HRESULT put_InUseInBackground(VARIANT_BOOL used) = 0;
};
// The mark. CLSID_BackgroundUseMarker: IBackgroundUse
inline constexpr CLSID CLSID_BackgroundUseMarker = "{7D1B6A52-4E0C-4B0D-9A57-6C3E1F2D8B02}"_guid;

// Objects that an object carries for others.
struct IExtensionCollection : IUnknown {
  static constexpr GUID iid = "{7D1B6A52-4E0C-4B0D-9A57-6C3E1F2D8B03}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, IUnknown** element) = 0;
  virtual HRESULT Add(IUnknown* element) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
};

// An object that stands around another one.
struct IInnerObject : IUnknown {
  static constexpr GUID iid = "{7D1B6A52-4E0C-4B0D-9A57-6C3E1F2D8B04}"_guid;
  virtual HRESULT get_InnerObject(IUnknown** object) = 0;
};

}  // namespace qiro
