#include "platform/os/foldernames.h"

#include <dirent.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <deque>
#include <mutex>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "platform/base/characters.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// What tells one state of a folder from the next.
struct FolderState {
  dev_t device;
  ino_t number;
  // Nanoseconds since 1970. Programs that unpack or copy folders turn the first one back, and some systems
  // keep the second one as it is.
  std::int64_t namesChanged, changed;

  friend bool operator==(const FolderState&, const FolderState&) = default;

  // A change within the same tick of the clock that stamps files would leave no trace.
  bool isSettled() const { return hasFineTimes() || (isOver(namesChanged) && isOver(changed)); }

 private:
  static constexpr std::int64_t kSecond = 1'000'000'000, kHundredth = kSecond / 100;
  // By the clock that stamps those on disks.
  static std::int64_t since(std::int64_t time) {
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
    return now.tv_sec * kSecond + now.tv_nsec - time;
  }
  bool isOver(std::int64_t time) const { return since(time) > tickOf(time); }
  // Newer systems take a finer clock when somebody has looked at the folder since its last change, as has
  // been done here: then the next change has a time of its own too. Whoever does so is known by the first
  // time that the other clock has yet to reach.
  bool hasFineTimes() const {
    static std::atomic<dev_t> known = 0;
    const std::int64_t ahead = -since(changed);
    if (isOnDisk() && ahead > 0 && ahead < kHundredth) known = device;
    return known == device;
  }
  bool isOnDisk() const { return major(device) != 0; }  // others, of a network say, may have another clock
  std::int64_t tickOf(std::int64_t time) const {
    if (time % kSecond == 0) return 2 * kSecond;
    return isOnDisk() && time % kHundredth != 0 ? 0 : 2 * kHundredth;
  }
};

std::optional<FolderState> stateOf(const fs::path& folder) {
  struct stat found;
  if (::stat(folder.c_str(), &found) != 0) return {};
  const auto nanoseconds = [](const timespec& time) {
    return time.tv_sec * std::int64_t{1'000'000'000} + time.tv_nsec;
  };
  return FolderState{found.st_dev, found.st_ino, nanoseconds(found.st_mtim), nanoseconds(found.st_ctim)};
}

bool isPlain(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// Names are converted only where that can make a difference.
std::string smallLettersOf(std::string name) {
  if (isPlain(name)) {
    std::ranges::transform(name, name.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
    return name;
  }
  std::wstring text = fromUtf8(name);
  std::ranges::transform(text, text.begin(), lowerOf);
  return toUtf8(text);
}

// What was read of the folders that were asked about last.
class KnownFolders {
 public:
  using Names = std::shared_ptr<const FolderNames>;

  Names find(const FolderState& state) {
    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(folders_, state, &Folder::state);
    return known == folders_.end() ? nullptr : known->names;
  }
  void add(const FolderState& state, Names names) {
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
    Names names;
  };
  std::mutex mutex_;
  std::deque<Folder> folders_;
};

std::unique_ptr<DIR, int (*)(DIR*)> opened(const fs::path& folder, std::error_code& error) {
  DIR* const entries = ::opendir(folder.c_str());
  error = entries ? std::error_code() : std::error_code(errno, std::generic_category());
  return {entries, [](DIR* open) { return open ? ::closedir(open) : 0; }};
}

bool isFile(const fs::path& folder, const dirent& entry) {
  if (entry.d_type == DT_DIR) return false;
  std::error_code ignored;
  const bool mayBeFolder = entry.d_type == DT_LNK || entry.d_type == DT_UNKNOWN;
  return !mayBeFolder || !fs::is_directory(folder / entry.d_name, ignored);
}

}  // namespace

std::shared_ptr<const FolderNames> FolderNames::in(const fs::path& folder, std::error_code& error) {
  static auto& known = *new KnownFolders;  // outlives objects that are released at the very end
  error.clear();
  // What is read of a folder that may have changed just now is good for once.
  const auto state = stateOf(folder);
  const bool isSettled = state && state->isSettled();
  if (auto names = isSettled ? known.find(*state) : nullptr) return names;
  auto names = std::make_shared<const FolderNames>(folder, error);
  if (isSettled && !error) known.add(*state, names);
  return names;
}

FolderNames::FolderNames(const fs::path& folder, std::error_code& error) {
  const auto entries = opened(folder, error);
  while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr)
    entries_.push_back({entry->d_name, isFile(folder, *entry)});
}

const std::vector<std::wstring>& FolderNames::files() const {
  std::call_once(filesAsked_, [&] {
    for (const Entry& entry : entries_)
      if (entry.isFile) files_.push_back(fromUtf8(entry.name));
    std::ranges::sort(files_);
  });
  return files_;
}

const FolderNames::Entries& FolderNames::inSmallLetters() const {
  std::call_once(entryAsked_, [&] {
    inSmallLetters_.reserve(entries_.size());
    for (std::size_t i = 0; i < entries_.size(); ++i)
      inSmallLetters_.try_emplace(smallLettersOf(entries_[i].name), Found{i, false}).first->second.isFile |=
          entries_[i].isFile;
  });
  return inSmallLetters_;
}

const FolderNames::Found* FolderNames::find(const std::string& name) const {
  const Entries& entries = inSmallLetters();
  const auto found = entries.find(smallLettersOf(name));
  return found == entries.end() ? nullptr : &found->second;
}

std::string FolderNames::entryNoCase(const std::string& name) const {
  const Found* const found = find(name);
  return found ? entries_[found->first].name : std::string();
}
bool FolderNames::hasFileNoCase(const std::string& name) const {
  const Found* const found = find(name);
  return found && found->isFile;
}

FileNames fileNamesIn(const fs::path& folder, std::error_code& error) {
  const auto names = FolderNames::in(folder, error);
  return {names, &names->files()};
}

std::string entryNoCase(const fs::path& folder, const std::string& name) {
  std::error_code error;
  return FolderNames::in(folder, error)->entryNoCase(name);
}

std::error_code whyUnreadable(const fs::path& folder) {
  std::error_code error;
  opened(folder, error);
  return error;
}

}  // namespace qiro
