#include "platform/os/asidefiles.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <set>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Complete once it has its final name: from then on the old files come back.
constexpr const char *kNames = "names", *kUnfinishedNames = "names.part";

fs::path hiddenFolderOf(const fs::path& folder) {
  return folder / (".replacing-" + std::to_string(geteuid()));
}

// Somebody else may have put a folder or a link of that name there.
bool isOwnFolder(const fs::path& path) {
  struct stat status = {};
  return ::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
         (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
}

bool lock(int file, int how) {
  int result = 0;
  while ((result = ::flock(file, how)) != 0 && errno == EINTR) {
  }
  return result == 0;
}

int openFolder(const fs::path& path) {
  return ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

[[noreturn]] void refuse(const fs::path& path, const std::error_code& error) {
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(path.string()) + L"' cannot make room for new data: " +
                                    fromUtf8(error.message()) + L"."};
}

// The same file under another name, or a copy where there are no links. Never over a file that is there.
void putTwice(const fs::path& from, const fs::path& to) {
  std::error_code error;
  if (::linkat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0) return;
  if (errno == EEXIST) refuse(to, std::error_code(EEXIST, std::generic_category()));
  const fs::path part = to.string() + ".part";
  fs::copy(from, part, fs::copy_options::copy_symlinks | fs::copy_options::overwrite_existing, error);
  if (!error) fs::last_write_time(part, fs::last_write_time(from, error), error);
  if (!error) fs::rename(part, to, error);
  if (error) refuse(from, error);
}

void writeNames(const fs::path& entry, const AsideFiles::Names& names) {
  std::string text;
  for (const std::string& name : names.old) text += "old " + name + '\0';
  for (const std::string& name : names.mayCome) text += "new " + name + '\0';
  std::error_code error;
  if (!writeFileWhole(fromUtf8((entry / kUnfinishedNames).string()), text))
    refuse(entry, {static_cast<int>(lastError()), std::generic_category()});
  fs::rename(entry / kUnfinishedNames, entry / kNames, error);
  if (error) refuse(entry, error);
}

AsideFiles::Names readNames(const fs::path& entry) {
  std::string text;
  AsideFiles::Names names;
  const std::wstring list = fromUtf8((entry / kNames).string());
  readOwnFile(list, list, text);  // a pipe would wait for ever
  for (std::size_t at = 0, end = 0; (end = text.find('\0', at)) != std::string::npos; at = end + 1) {
    const std::string line = text.substr(at, end - at),
                      name = line.substr(std::min<std::size_t>(line.size(), 4));
    if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos) continue;
    (line.starts_with("old ") ? names.old : names.mayCome).push_back(name);
  }
  return names;
}

bool isAmong(const std::vector<std::string>& names, const std::string& name) {
  return std::ranges::find(names, name) != names.end();
}

// What this process has aside. Paths may call a folder by several names.
using FileId = std::pair<dev_t, ino_t>;
FileId idOf(int file) {
  struct stat status = {};
  return ::fstat(file, &status) == 0 ? FileId(status.st_dev, status.st_ino) : FileId();
}
struct OwnEntries {
  std::mutex mutex;
  std::set<FileId> ids;
};
OwnEntries& ownEntries() {
  static OwnEntries entries;
  return entries;
}

}  // namespace

AsideFiles::AsideFiles(const fs::path& folder, Names names) : folder_(folder), names_(std::move(names)) {
  const fs::path hidden = hiddenFolderOf(folder);
  constexpr int kAttempts = 100;  // others may remove the folder, or what is in it before it is locked
  std::error_code error(EACCES, std::generic_category());
  for (int i = 0; i < kAttempts && lock_ < 0; ++i) {
    if (::mkdir(hidden.c_str(), 0700) != 0 && errno != EEXIST)
      refuse(folder, {errno, std::generic_category()});
    if (!isOwnFolder(hidden)) refuse(hidden, error);
    std::string entry = (hidden / "XXXXXX").string();
    if (!::mkdtemp(entry.data())) {
      if (errno != ENOENT) refuse(folder, {errno, std::generic_category()});
      continue;
    }
    entry_ = entry;
    lock_ = openFolder(entry_);
    if (lock_ >= 0 && (!lock(lock_, LOCK_EX) || !fs::exists(entry_))) ::close(std::exchange(lock_, -1));
  }
  if (lock_ < 0) refuse(folder, error);
  {
    const std::lock_guard guard(ownEntries().mutex);
    ownEntries().ids.insert(idOf(lock_));
  }
  try {
    fs::create_directory(place());
    for (const std::string& name : names_.old) putTwice(folder_ / name, place() / name);
    writeNames(entry_, names_);
  } catch (const fs::filesystem_error& failed) {
    clear();
    refuse(folder, failed.code());
  } catch (...) {
    clear();
    throw;
  }
  for (const std::string& name : names_.old) {
    if (::unlink((folder_ / name).c_str()) == 0 || errno == ENOENT) continue;
    const std::error_code why(errno, std::generic_category());
    for (const std::string& gone : names_.old)
      if (!fs::exists(fs::symlink_status(folder_ / gone))) putTwice(place() / gone, folder_ / gone);
    clear();
    refuse(folder_ / name, why);
  }
}

AsideFiles::~AsideFiles() { letGo(); }

void AsideFiles::letGo() {
  if (lock_ < 0) return;
  const std::lock_guard guard(ownEntries().mutex);
  ownEntries().ids.erase(idOf(lock_));
  ::close(std::exchange(lock_, -1));
}

void AsideFiles::clear() {
  std::error_code ignored;
  fs::remove(entry_ / kNames, ignored);  // first: this decides
  fs::remove_all(entry_, ignored);
  fs::remove(entry_.parent_path(), ignored);  // fails while there are others
  letGo();
}

void AsideFiles::drop() {
  std::error_code error;
  fs::remove(entry_ / kNames, error);
  if (error) refuse(entry_, error);
  clear();
}

// What lies there now may be whole, and another program's: "roads.shp" becomes "roads_unfinished.shp".
void AsideFiles::keepWhatCame() {
  if (names_.mayCome.empty()) return;
  const std::string first = names_.mayCome.front(), stem = first.substr(0, first.rfind('.'));
  std::error_code error;
  const auto renamed = [&](const std::string& name, const std::string& addition) {
    return folder_ / (stem + addition + name.substr(stem.size()));
  };
  std::string addition = "_unfinished";
  for (int number = 2; fs::exists(fs::symlink_status(renamed(first, addition), error)); ++number)
    addition = "_unfinished" + std::to_string(number);
  for (const std::string& name : names_.mayCome) {
    const bool isNew = name.starts_with(stem) && fs::exists(folder_ / name, error) &&
                       !fs::equivalent(folder_ / name, place() / name, error);
    if (isNew) fs::rename(folder_ / name, renamed(name, addition), error);
  }
}

void AsideFiles::bringBack() {
  std::error_code error;
  std::set<std::string> going(names_.mayCome.begin(), names_.mayCome.end());
  going.insert(names_.old.begin(), names_.old.end());
  for (const std::string& name : going) {
    if (!fs::is_directory(fs::symlink_status(folder_ / name, error))) fs::remove(folder_ / name, error);
    if (error && error != std::errc::no_such_file_or_directory) refuse(folder_ / name, error);
  }
  for (const std::string& name : names_.old)
    if (fs::exists(fs::symlink_status(place() / name, error))) putTwice(place() / name, folder_ / name);
  clear();
}

bool AsideFiles::isReplacedByOthers(const fs::path& folder, const std::string& name) {
  const fs::path hidden = hiddenFolderOf(folder);
  if (!isOwnFolder(hidden)) return false;
  std::error_code error;
  const std::lock_guard guard(ownEntries().mutex);
  for (const auto& entry : fs::directory_iterator(hidden, error)) {
    const int file = isOwnFolder(entry.path()) ? openFolder(entry.path()) : -1;
    if (file < 0) continue;
    const bool lives = !ownEntries().ids.contains(idOf(file)) && !lock(file, LOCK_SH | LOCK_NB);
    ::close(file);
    if (lives && isAmong(readNames(entry.path()).mayCome, name)) return true;
  }
  return false;
}

void AsideFiles::endAbandoned(const fs::path& folder, const std::function<bool(const Names&)>& mayComeBack) {
  const fs::path hidden = hiddenFolderOf(folder);
  std::error_code error;
  if (!isOwnFolder(hidden)) return;
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(hidden, error)) entries.push_back(entry.path());
  for (const fs::path& entry : entries) {
    AsideFiles old;
    old.folder_ = folder, old.entry_ = entry;
    if (!isOwnFolder(entry) || (old.lock_ = openFolder(entry)) < 0) continue;
    if (!lock(old.lock_, LOCK_EX | LOCK_NB)) {  // its process lives, and may be this one
      ::close(std::exchange(old.lock_, -1));
      continue;
    }
    if (!fs::exists(entry / kNames, error)) {
      old.clear();
      continue;
    }
    old.names_ = readNames(entry);
    if (!mayComeBack(old.names_)) continue;
    old.keepWhatCame();
    old.bringBack();
  }
}

}  // namespace qiro
