#include "platform/os/successor.h"

#include <fcntl.h>
#include <stdio.h>

#include <utility>

namespace qiro {
namespace {

namespace fs = std::filesystem;

thread_local Successor* waiting = nullptr;

}  // namespace

Successor::Successor(fs::path made, fs::path place)
    : made_(std::move(made)), place_(std::move(place)), outer_(std::exchange(waiting, this)) {}
Successor::~Successor() { waiting = outer_; }

std::error_code Successor::moveAway(const fs::path& folder, const fs::path& aside) {
  std::error_code error, ignored;
  const bool isAwaited = waiting && fs::equivalent(waiting->place_, folder, ignored);
  const bool isExchanged = isAwaited && ::renameat2(AT_FDCWD, waiting->made_.c_str(), AT_FDCWD,
                                                    folder.c_str(), RENAME_EXCHANGE) == 0;
  fs::rename(isExchanged ? waiting->made_ : folder, aside, error);
  if (isAwaited && !isExchanged && !error) fs::rename(waiting->made_, folder, ignored);
  return error;
}

}  // namespace qiro
