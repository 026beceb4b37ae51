#include "platform/os/foldernames.h"

#include <dirent.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <mutex>
#include <optional>
#include <ranges>

#include "platform/base/characters.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// What tells one state of a folder from the next.
struct FolderState {
  dev_t device;
  ino_t number;
  std::int64_t changed;  // nanoseconds since 1970

  friend bool operator==(const FolderState&, const FolderState&) = default;

  // A change within the same tick of the file system's clock would leave no trace.
  bool isSettled() const {
    constexpr std::int64_t kTick = 20'000'000, kCoarseTick = 2'000'000'000, kSecond = 1'000'000'000;
    const std::int64_t now =
        std::chrono::system_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
    return now - changed > (changed % kSecond == 0 ? kCoarseTick : kTick);
  }
};

std::optional<FolderState> stateOf(const fs::path& folder) {
  struct stat found;
  if (::stat(folder.c_str(), &found) != 0) return {};
  return FolderState{found.st_dev, found.st_ino,
                     found.st_mtim.tv_sec * std::int64_t{1'000'000'000} + found.st_mtim.tv_nsec};
}

std::wstring lower(std::wstring text) {
  std::ranges::transform(text, text.begin(), lowerOf);
  return text;
}

struct Names {
  FileNames files;
  std::vector<std::pair<std::wstring, std::string>> entries;  // small letters, and as they are; sorted
};

std::shared_ptr<const Names> read(const fs::path& folder, std::error_code& error) {
  std::vector<std::wstring> files;
  const auto names = std::make_shared<Names>();
  for (const auto& entry : fs::directory_iterator(folder, error)) {
    std::error_code ignored;
    const std::string name = entry.path().filename().string();
    std::wstring text = fromUtf8(name);
    names->entries.emplace_back(lower(text), name);
    if (!entry.is_directory(ignored)) files.push_back(std::move(text));
  }
  std::ranges::sort(names->entries);
  std::ranges::sort(files);
  names->files = std::make_shared<const std::vector<std::wstring>>(std::move(files));
  return names;
}

// The folders that were read last.
class KnownFolders {
 public:
  std::shared_ptr<const Names> find(const FolderState& state) {
    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(folders_, state, &Folder::state);
    return known == folders_.end() ? nullptr : known->names;
  }
  void add(const FolderState& state, std::shared_ptr<const Names> names) {
    constexpr std::size_t kMost = 4;
    const std::lock_guard lock(mutex_);
    std::erase_if(folders_, [&](const Folder& old) {
      return old.state.number == state.number && old.state.device == state.device;
    });
    folders_.push_front({state, std::move(names)});
    if (folders_.size() > kMost) folders_.pop_back();
  }

 private:
  struct Folder {
    FolderState state;
    std::shared_ptr<const Names> names;
  };
  std::mutex mutex_;
  std::deque<Folder> folders_;
};
KnownFolders& knownFolders() {
  static auto& folders = *new KnownFolders;  // outlives objects that are released at the very end
  return folders;
}

// Null for a folder that may have changed just now: then what is read is good for once.
std::shared_ptr<const Names> settledNames(const fs::path& folder) {
  const auto state = stateOf(folder);
  if (!state) return nullptr;
  if (auto names = knownFolders().find(*state)) return names;
  std::error_code error;
  if (!state->isSettled()) return nullptr;
  auto names = read(folder, error);
  if (error) return nullptr;
  knownFolders().add(*state, names);
  return names;
}

bool isPlain(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// Names are converted only where that can make a difference.
std::string findByReading(const fs::path& folder, const std::string& name) {
  const bool plain = isPlain(name);
  const std::wstring wanted = fromUtf8(name);
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.c_str()), ::closedir);
  while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr) {
    const char* const other = entry->d_name;
    if (plain && isPlain(other) ? ::strcasecmp(other, name.c_str()) == 0
                                : equalNoCase(fromUtf8(other), wanted))
      return other;
  }
  return {};
}

}  // namespace

FileNames fileNamesIn(const fs::path& folder, std::error_code& error) {
  error.clear();
  if (const auto names = settledNames(folder)) return names->files;
  return read(folder, error)->files;
}

std::string entryNoCase(const fs::path& folder, const std::string& name) {
  const auto names = settledNames(folder);
  if (!names) return findByReading(folder, name);
  const std::wstring wanted = lower(fromUtf8(name));
  const auto found =
      std::ranges::lower_bound(names->entries, wanted, {}, &std::pair<std::wstring, std::string>::first);
  return found != names->entries.end() && found->first == wanted ? found->second : std::string();
}

}  // namespace qiro
