#include "platform/os/foldernames.h"

#include <dirent.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <time.h>

#include <algorithm>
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
  std::int64_t changed;  // nanoseconds since 1970

  friend bool operator==(const FolderState&, const FolderState&) = default;

  // A change within the same tick of the clock that stamps files would leave no trace.
  bool isSettled() const {
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now);  // the one that stamps those on disks
    return now.tv_sec * kSecond + now.tv_nsec - changed > tick();
  }

 private:
  static constexpr std::int64_t kSecond = 1'000'000'000, kHundredth = kSecond / 100;
  std::int64_t tick() const {
    if (changed % kSecond == 0) return 2 * kSecond;
    const bool isOnDisk = major(device) != 0;  // others, of a network say, may have another clock
    return isOnDisk && changed % kHundredth != 0 ? 0 : 2 * kHundredth;
  }
};

std::optional<FolderState> stateOf(const fs::path& folder) {
  struct stat found;
  if (::stat(folder.c_str(), &found) != 0) return {};
  return FolderState{found.st_dev, found.st_ino,
                     found.st_mtim.tv_sec * std::int64_t{1'000'000'000} + found.st_mtim.tv_nsec};
}

bool isPlain(std::string_view name) {
  return std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// Names are converted only where that can make a difference.
std::string inSmallLetters(std::string name) {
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
template <class Names>
class KnownFolders {
 public:
  using Read = std::shared_ptr<const Names> (*)(const fs::path& folder, std::error_code& error);

  static std::shared_ptr<const Names> namesIn(const fs::path& folder, Read read, std::error_code& error) {
    static auto& known = *new KnownFolders;  // outlives objects that are released at the very end
    // What is read of a folder that may have changed just now is good for once.
    const auto state = stateOf(folder);
    const bool isSettled = state && state->isSettled();
    auto names = isSettled ? known.find(*state) : nullptr;
    if (names) return names;
    names = read(folder, error);
    if (isSettled && !error) known.add(*state, names);
    return names;
  }

 private:
  struct Folder {
    FolderState state;
    std::shared_ptr<const Names> names;
  };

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

  std::mutex mutex_;
  std::deque<Folder> folders_;
};

std::shared_ptr<const std::vector<std::wstring>> readFiles(const fs::path& folder, std::error_code& error) {
  std::vector<std::wstring> files;
  for (const auto& entry : fs::directory_iterator(folder, error)) {
    std::error_code ignored;
    if (!entry.is_directory(ignored)) files.push_back(fromUtf8(entry.path().filename().string()));
  }
  std::ranges::sort(files);
  return std::make_shared<const std::vector<std::wstring>>(std::move(files));
}

using Entries = std::unordered_map<std::string, std::string>;  // by their names in small letters

std::shared_ptr<const Entries> readEntries(const fs::path& folder, std::error_code& error) {
  const auto names = std::make_shared<Entries>();
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.c_str()), ::closedir);
  if (!entries) error.assign(errno, std::generic_category());
  while (const dirent* const entry = entries ? ::readdir(entries.get()) : nullptr)
    names->try_emplace(inSmallLetters(entry->d_name), entry->d_name);
  return names;
}

}  // namespace

FileNames fileNamesIn(const fs::path& folder, std::error_code& error) {
  error.clear();
  return KnownFolders<std::vector<std::wstring>>::namesIn(folder, &readFiles, error);
}

std::string entryNoCase(const fs::path& folder, const std::string& name) {
  std::error_code error;
  const auto names = KnownFolders<Entries>::namesIn(folder, &readEntries, error);
  const auto found = names->find(inSmallLetters(name));
  return found == names->end() ? std::string() : found->second;
}

}  // namespace qiro
