/*
 * Puts a prepared folder where another one is about to be deleted. Each Successor enters itself in
 * a variable of its thread, and the static methods, called by whoever deletes, look there whether
 * the folder is the awaited one. Only the innermost is asked; the destructor puts the outer one
 * back, so they must end in reverse order.
 */
#include "platform/os/successor.h"

#include <fcntl.h>
#include <stdio.h>

#include <utility>

#include "platform/os/filerights.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

thread_local Successor* waiting = nullptr;

// Whoever could work in the old folder can work in the new one, and with the files that it had already.
void takeRightsOfFolder(const fs::path& made, const fs::path& old) {
  const auto rights = rightsOf(old);
  if (!rights) return;  // a link to a folder is none
  for (const fs::path& file : unfinished::entriesOf(made))
    if (const auto before = rightsOf(old / file.filename())) takeRights(file, *before);
  // The folder comes last: its rights might keep this process from reaching the files in it.
  takeRights(made, *rights);
}

}  // namespace

Successor::Successor(fs::path made, fs::path place)
    : made_(std::move(made)), place_(std::move(place)), outer_(std::exchange(waiting, this)) {
  takeRightsOfFolder(made_, place_);
}
Successor::~Successor() { waiting = outer_; }

bool Successor::exchange() const {
  return ::renameat2(AT_FDCWD, made_.c_str(), AT_FDCWD, place_.c_str(), RENAME_EXCHANGE) == 0;
}

fs::path Successor::exchange(const fs::path& folder) {
  std::error_code ignored;
  const bool isAwaited = waiting && fs::equivalent(waiting->place_, folder, ignored);
  // After the exchange the old folder lies under the path made_, so that is the answer.
  return isAwaited && waiting->exchange() ? waiting->made_ : folder;
}

std::error_code Successor::moveAway(const fs::path& folder, const fs::path& aside) {
  std::error_code error, ignored;
  const bool isAwaited = waiting && fs::equivalent(waiting->place_, folder, ignored);
  if (isAwaited && waiting->exchange()) {
    fs::rename(waiting->made_, aside, error);
    // The old folder could not go aside, so a second exchange puts both back.
    if (error) waiting->exchange();
    return error;
  }
  fs::rename(folder, aside, error);
  if (!isAwaited || error) return error;
  // Without an exchange the place is empty for a moment between the two renames. If the second
  // fails, the old folder returns.
  fs::rename(waiting->made_, folder, error);
  if (error) fs::rename(aside, folder, ignored);
  return error;
}

}  // namespace qiro
