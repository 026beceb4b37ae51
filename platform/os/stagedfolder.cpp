/*
 * Gives finished entries of a hidden folder their places in the folder around it, and takes all of
 * them back when one fails. The constructor ends what abandoned drafts have left before files_
 * makes its own; moveOut then calls place for each entry and remembers the targets.
 */
#include "platform/os/stagedfolder.h"

#include <vector>

#include "platform/com/answer.h"
#include "platform/os/asidefiles.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

fs::path readyFolder(const std::wstring& folder) {
  const fs::path place = toSystemPath(folder);
  DraftFiles::endAbandoned(place, Tidying::ofAll);
  return place;
}

}  // namespace

StagedFolder::StagedFolder(const std::wstring& folder)
    : folder_(folder), files_(readyFolder(folder)), path_(fromUtf8(files_.place().string())) {}

// A link fails where a file of the name exists; renaming would replace it.
std::error_code StagedFolder::place(const fs::path& entry, const fs::path& target) {
  std::error_code error;
  fs::create_hard_link(entry, target, error);
  // Folders cannot have hard links, and some disks make none at all. Then the entry is renamed,
  // but only while nothing has the name.
  if (error && error != std::errc::file_exists && !fs::exists(target)) fs::rename(entry, target, error);
  return error;
}

void StagedFolder::moveOut() { moveOut(fs::path()); }
void StagedFolder::moveOutAs(const std::wstring& name) { moveOut(fs::path(toUtf8(name))); }

void StagedFolder::moveOut(const fs::path& name) {
  const fs::path folder = toSystemPath(folder_);
  std::vector<fs::path> moved;
  files_.note();
  try {
    for (const auto& entry : fs::directory_iterator(files_.place())) {
      // With a name given, a second entry would meet the target of the first, get file_exists and
      // undo both.
      const fs::path target = folder / (name.empty() ? entry.path().filename() : name);
      if (const std::error_code error = place(entry.path(), target))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + fromUtf8(target.string()) + L"' cannot be written: " +
                                                  fromUtf8(error.message())};
      moved.push_back(target);
    }
    AsideFiles::noteNew(folder, moved);
    files_.count();
  } catch (...) {
    // Only targets that this call has made are in `moved`, so a file that was there before stays.
    std::error_code ignored;
    for (const fs::path& each : moved) fs::remove_all(each, ignored);
    throw;
  }
}

}  // namespace qiro
