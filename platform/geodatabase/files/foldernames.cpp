#include "platform/geodatabase/files/foldernames.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <optional>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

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

std::optional<FolderState> stateOf(const std::filesystem::path& folder) {
  struct stat found;
  if (::stat(folder.c_str(), &found) != 0) return {};
  return FolderState{found.st_dev, found.st_ino,
                     found.st_mtim.tv_sec * std::int64_t{1'000'000'000} + found.st_mtim.tv_nsec};
}

FileNames read(const std::filesystem::path& folder) {
  std::vector<std::wstring> names;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
    std::error_code ignored;
    if (!entry.is_directory(ignored)) names.push_back(fromUtf8(entry.path().filename().string()));
  }
  if (error)
    throw Failure{E_ACCESSDENIED, L"The folder '" + fromUtf8(folder.string()) + L"' cannot be read: " +
                                      fromUtf8(error.message())};
  std::ranges::sort(names);
  return std::make_shared<const std::vector<std::wstring>>(std::move(names));
}

// The folder that was read last; the one before it is forgotten.
std::mutex mutex;
std::optional<FolderState> knownState;
FileNames knownNames;

}  // namespace

FileNames fileNamesIn(const std::wstring& folder) {
  const std::filesystem::path path = toSystemPath(folder);
  const auto before = stateOf(path);
  {
    const std::lock_guard lock(mutex);
    if (before && knownState == before) return knownNames;
  }
  const bool settled = before && before->isSettled();  // before the folder is read
  FileNames names = read(path);
  if (settled) {
    const std::lock_guard lock(mutex);
    knownState = before, knownNames = names;
  }
  return names;
}

}  // namespace qiro::store
