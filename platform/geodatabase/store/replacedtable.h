// What a store answers about single rows of an open table when another table has taken its place: their ids
// mean other rows there.
#pragma once

#include "platform/com/answer.h"

namespace qiro::store {

[[noreturn]] inline void refuseReplaced(std::wstring_view table) {
  throw Failure{E_FAIL,
                L"'" + std::wstring(table) + L"' was written anew since it was opened. Open it again."};
}

}  // namespace qiro::store
