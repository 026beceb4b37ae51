// The root of all interfaces: identity, and shared ownership by counted references.
//
// Two pointers mean the same object when both, asked for IUnknown, give the same pointer.
// An interface that extends another one names it: `using Base = IPersist;`.
#pragma once

#include "platform/com/guid.h"

namespace qiro {

struct IUnknown {
  static constexpr GUID iid = "{00000000-0000-0000-C000-000000000046}"_guid;

  // E_POINTER for a null `out`; E_NOINTERFACE, and a null pointer, for an interface not offered.
  virtual HRESULT QueryInterface(REFIID id, void** out) = 0;
  virtual ULONG AddRef() = 0;
  virtual ULONG Release() = 0;

 protected:
  ~IUnknown() = default;
};

inline constexpr GUID IID_IUnknown = IUnknown::iid;

}  // namespace qiro
