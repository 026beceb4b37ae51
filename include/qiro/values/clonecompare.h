// Comparing and copying the objects that values hold.
#pragma once

#include "platform/com/clone.h"

namespace qiro {

// False when both are null, or when both can be cloned and `a` says that it equals `b`.
bool AreClonesDifferent(IUnknown* a, IUnknown* b);
template <class T, class U>
bool AreClonesDifferent(const ComPtr<T>& a, const ComPtr<U>& b) {
  return AreClonesDifferent(a.get(), b.get());
}

}  // namespace qiro
