/*
 * Keeps a hidden folder with one empty file for each begun name, in its subfolder "begun". The
 * first add makes that folder and the end of the last name removes it, both under one mutex. After
 * a death, abandoned reads the names back from the notes.
 */
#include "platform/os/begunfiles.h"

#include "platform/os/files.h"
#include "platform/os/fileturn.h"
#include "platform/os/unfinished.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

fs::path notesIn(const HiddenFolder& folder) { return folder.path() / "begun"; }

}  // namespace

void BegunFiles::add(const std::string& name) {
  const std::lock_guard lock(mutex_);
  std::error_code error;
  if (!notes_) notes_.emplace(folder_);
  fs::create_directory(notesIn(*notes_), error);
  if (!makeUniqueFile(notesIn(*notes_) / name))
    refuseForRoom(folder_, {static_cast<int>(lastError()), std::generic_category()});
  names_.insert(name);
}

void BegunFiles::end(const std::string& name) noexcept {
  const std::lock_guard lock(mutex_);
  std::error_code ignored;
  // A name that was not added, or has ended already, changes nothing. Past this line notes_ is
  // set, as names_ is filled only after it.
  if (names_.erase(name) == 0) return;
  fs::remove(notesIn(*notes_) / name, ignored);
  if (!names_.empty()) return;
  notes_->remove();
  notes_.reset();
}

void BegunFiles::abandoned(const fs::path& folder, Tidying tidying,
                           const std::function<void(const std::vector<std::string>&)>& visit) {
  HiddenFolder::abandoned(folder, tidying, [&](HiddenFolder& hidden) {
    std::vector<std::string> names;
    for (const fs::path& note : unfinished::entriesOf(notesIn(hidden)))
      names.push_back(note.filename().string());
    if (!names.empty()) visit(names);
    hidden.remove();
  });
}

}  // namespace qiro
