// Which program keeps others waiting, so that its user can end it: "python3 (4711)", with the number of its
// process.
//
//   throw Failure{E_ACCESSDENIED, L"'" + path + L"' is in use by " + lockHolder(path, 0)};
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/com/caller.h"

namespace qiro {

// The other process that has locked the byte of a file, for itself alone or with others. Empty when there is none, or when it
// belongs to another user. Looks at all that processes have open: for those who have waited in vain.
std::wstring lockHolder(std::wstring_view file, std::int64_t byte, bool isAlone = true);
// The same by the number of the process, or 0; also one that shares the byte with others.
std::int32_t lockingProcess(std::wstring_view file, std::int64_t byte, bool isAlone);

// While one lives, its thread is told no names: what it does is for clients, who see its messages.
class UnnamedPrograms {
 public:
  UnnamedPrograms();

 private:
  const OfCaller<const bool>::Scope scope_;
};

}  // namespace qiro
