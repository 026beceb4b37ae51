// SafeArray: a view of the array in a VARIANT, which stays the VARIANT's and locked meanwhile.
//
//   SafeArray ids(value);
//   const auto* const first = static_cast<const std::int32_t*>(ids.AccessData());
//   for (std::uint32_t i = 0; i < ids.GetCount(); ++i) use(first[i]);
//
// A VARIANT without an array is seen as an empty one.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

class SafeArray {
 public:
  explicit SafeArray(const VARIANT& source);
  virtual ~SafeArray();
  SafeArray(const SafeArray&) = delete;
  SafeArray& operator=(const SafeArray&) = delete;

  void* AccessData();  // null for an empty view; UnaccessData or the view's end takes it back
  void UnaccessData();
  std::uint32_t GetCount() const;  // of the first dimension
  VARTYPE GetType() const { return type_; }

 private:
  VARTYPE type_;
  SAFEARRAY* array_ = nullptr;
  int accesses_ = 0;
};

}  // namespace qiro
