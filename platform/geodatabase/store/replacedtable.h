// What a store answers about single rows of an open table when another table has taken its place: their ids
// mean other rows there.
#pragma once

#include "platform/com/answer.h"

namespace qiro::store {

[[noreturn]] inline void refuseReplaced(std::wstring_view table) {
  throw Failure{E_FAIL,
                L"'" + std::wstring(table) + L"' was written anew since it was opened. Open it again."};
}

// The same for who has selected the rows before. Without a name where nobody knows their table.
[[noreturn]] inline void refuseReplacedRows(std::wstring_view table) {
  const std::wstring data = table.empty() ? L"The data" : L"The data of '" + std::wstring(table) + L"'";
  throw Failure{E_FAIL, data + L" was written anew since rows of it were selected. Select them again."};
}

}  // namespace qiro::store
