// Failures inside this library are thrown, and become a code with words at the interface.
//
//   HRESULT Table::RowCount(IQueryFilter* filter, std::int32_t* count) {
//     if (!count) return E_POINTER;
//     return answer([&] { *count = store_->count(queryOf(filter)); });
//   }
//   HRESULT get_Width(double* width) override { return answerValue(width_, width); }
#pragma once

#include <string>
#include <type_traits>

#include "platform/com/errorinfo.h"

namespace qiro {

struct Failure {
  HRESULT code = E_FAIL;
  std::wstring words;
};

// The code of the exception that is being handled; its words become the pending error information.
HRESULT answerException() noexcept;

// Runs the steps of an interface method. They may answer an HRESULT or nothing (S_OK).
template <class Steps>
HRESULT answer(Steps&& steps) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(steps())>) {
      steps();
      return S_OK;
    } else {
      return steps();
    }
  } catch (...) {
    return answerException();
  }
}

// Turns a failed call into a thrown failure; the words stay where the call left them.
inline void check(HRESULT code) {
  if (FAILED(code)) throw code;
}

constexpr VARIANT_BOOL toVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

// Answers a plain value through an interface method's out pointer.
template <class T, class V>
HRESULT answerValue(const V& value, T* out) {
  if (!out) return E_POINTER;
  *out = static_cast<T>(value);
  return S_OK;
}
inline HRESULT answerBool(bool value, VARIANT_BOOL* out) { return answerValue(toVariantBool(value), out); }

}  // namespace qiro
