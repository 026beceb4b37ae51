/*
 * Keeps the SAFEARRAY of a VARIANT locked while the wrapper lives, and counts data accesses so
 * that the destructor can end those still open before it unlocks. Without an array, access gives
 * null and the count is 0.
 */
#include "qiro/support/safearray.h"

namespace qiro {

SafeArray::SafeArray(const VARIANT& source) : type_(source.vt) {
  if (!(type_ & VT_ARRAY)) return;
  // With VT_BYREF the VARIANT points to the array's pointer, and either may be null.
  SAFEARRAY* const array = !(type_ & VT_BYREF) ? source.parray : source.pparray ? *source.pparray : nullptr;
  if (array && SUCCEEDED(SafeArrayLock(array))) array_ = array;
}

SafeArray::~SafeArray() {
  while (accesses_ > 0) UnaccessData();
  if (array_) SafeArrayUnlock(array_);
}

void* SafeArray::AccessData() {
  void* data = nullptr;
  if (!array_ || FAILED(SafeArrayAccessData(array_, &data))) return nullptr;
  ++accesses_;
  return data;
}

void SafeArray::UnaccessData() {
  if (accesses_ == 0) return;
  --accesses_;
  SafeArrayUnaccessData(array_);
}

std::uint32_t SafeArray::GetCount() const {
  std::int32_t first = 0, last = -1;
  if (!array_ || FAILED(SafeArrayGetLBound(array_, 1, &first)) ||
      FAILED(SafeArrayGetUBound(array_, 1, &last)))
    return 0;
  // Bounds are inclusive: 0 to 4 makes 5, and 0 to -1 makes 0.
  return static_cast<std::uint32_t>(last - first + 1);
}

}  // namespace qiro
