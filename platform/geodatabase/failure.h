// Failures inside the geodatabase code are thrown, and become a code with words at the interface.
//
//   HRESULT Table::RowCount(IQueryFilter* filter, std::int32_t* count) {
//     if (!count) return E_POINTER;
//     return answer([&] { *count = store_->count(queryOf(filter)); });
//   }
#pragma once

#include <new>
#include <string>
#include <type_traits>

#include "platform/com/errorinfo.h"
#include "platform/text/format.h"

namespace qiro {

struct Failure {
  HRESULT code = E_FAIL;
  std::wstring words;
};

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
  } catch (const Failure& failure) {
    return reportError(failure.code, failure.words);
  } catch (const HRESULT code) {
    return code;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_UNEXPECTED;
  }
}

// Turns a failed call into a thrown failure; the words stay where the call left them.
inline void check(HRESULT code) {
  if (FAILED(code)) throw code;
}

}  // namespace qiro
