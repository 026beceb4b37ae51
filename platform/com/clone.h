// Value semantics through an interface: copies, and comparison by content.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IClone : IUnknown {
  static constexpr GUID iid = "{9BFF8AEB-E415-11D0-943C-080009EEBECB}"_guid;
  // An independent deep copy of the same class.
  virtual HRESULT Clone(IClone** clone) = 0;
  // Makes this object a copy of `source`; E_INVALIDARG for an object of a foreign kind.
  virtual HRESULT Assign(IClone* source) = 0;
  virtual HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) = 0;
};

// A deep copy with the same interface, or null when there is no object or it cannot be cloned.
template <class T>
ComPtr<T> cloneOf(T* object) {
  ComPtr<IClone> copy;
  if (auto source = query<IClone>(object); !source || FAILED(source->Clone(copy.out()))) return nullptr;
  return query<T>(copy);
}
template <class T>
ComPtr<T> cloneOf(const ComPtr<T>& object) {
  return cloneOf(object.get());
}

// For lists and sets that are copied with what they hold: a copy of the object, or the object
// itself when it cannot be copied.
template <class T>
ComPtr<T> copyOrSame(T* object) {
  const ComPtr<T> copy = cloneOf(object);
  return copy ? copy : ComPtr<T>(object);
}
template <class T>
ComPtr<T> copyOrSame(const ComPtr<T>& object) {
  return copyOrSame(object.get());
}

// Whether two objects are equal by content, or, where they cannot tell, the same.
inline bool isEqualObject(IUnknown* a, IUnknown* b) {
  const auto first = query<IClone>(a);
  const auto second = query<IClone>(b);
  if (!first || !second) return isSameObject(a, b);
  VARIANT_BOOL equal = VARIANT_FALSE;
  return SUCCEEDED(first->IsEqual(second.get(), &equal)) && equal;
}

}  // namespace qiro
