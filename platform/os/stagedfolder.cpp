#include "platform/os/stagedfolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/asidefiles.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

namespace {

constexpr std::wstring_view kHidden = L".transfer-";

// A folder stays locked as long as its program works in it.
int lockFolder(const fs::path& folder, int how) {
  const int opened = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  if (opened < 0) return -1;
  while (::flock(opened, how) != 0) {
    if (errno == EINTR) continue;
    ::close(opened);
    return -1;
  }
  return opened;
}

// Where folders cannot be locked, all of them stay.
void removeAbandoned(const fs::path& folder) {
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(folder, ignored)) {
    if (!StagedFolder::isOne(entry.path())) continue;
    const int lock = lockFolder(entry.path(), LOCK_EX | LOCK_NB);
    if (lock < 0) continue;
    fs::remove_all(entry.path(), ignored);
    ::close(lock);
  }
}

}  // namespace

StagedFolder::StagedFolder(const std::wstring& folder) : folder_(folder) {
  removeAbandoned(toSystemPath(folder));
  while (true) {
    // In one step: who dies in between leaves nothing that the next one does not know.
    std::string name = (toSystemPath(folder) / (toUtf8(kHidden) + "XXXXXX")).string();
    if (!::mkdtemp(name.data())) {
      setLastError(static_cast<std::uint32_t>(errno));
      throw Failure{lastErrorCode(),
                    L"Nothing can be written into the folder '" + folder + L"': " + errorText(lastError())};
    }
    path_ = fromUtf8(name);
    lock_ = lockFolder(toSystemPath(path_), LOCK_EX);
    if (isFolder(path_)) return;
    // Somebody took it for an abandoned one before it was locked.
    if (lock_ >= 0) ::close(lock_);
  }
}

bool StagedFolder::isOne(const fs::path& entry) {
  return entry.filename().string().starts_with(toUtf8(kHidden));
}

// A link fails where a file of the name exists; renaming would replace it.
std::error_code StagedFolder::place(const fs::path& entry, const fs::path& target) {
  std::error_code error;
  fs::create_hard_link(entry, target, error);
  if (error && error != std::errc::file_exists && !fs::exists(target)) fs::rename(entry, target, error);
  return error;
}

StagedFolder::~StagedFolder() {
  removeTree(path_);
  if (lock_ >= 0) ::close(lock_);
}

void StagedFolder::moveOut() { moveOut(fs::path()); }
void StagedFolder::moveOutAs(const std::wstring& name) { moveOut(fs::path(toUtf8(name))); }

void StagedFolder::moveOut(const fs::path& name) {
  const fs::path folder = toSystemPath(folder_);
  std::vector<fs::path> moved;
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(toSystemPath(path_))) {
    const fs::path target = folder / (name.empty() ? entry.path().filename() : name);
    const std::string known = target.filename().string();
    AsideFiles::noteNew(folder, known);
    error = place(entry.path(), target);
    if (!error) {
      AsideFiles::noteNew(folder, known);
      moved.push_back(target);
      continue;
    }
    std::error_code ignored;
    for (const fs::path& each : moved) fs::remove(each, ignored);
    throw Failure{HRESULT_FROM_WIN32(80),
                  L"'" + fromUtf8(target.string()) + L"' cannot be written: " + fromUtf8(error.message())};
  }
}

}  // namespace qiro
