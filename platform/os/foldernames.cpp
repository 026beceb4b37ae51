/*
 * Reads the names in a folder once and answers questions about them without regard to letter case.
 * FolderNames::in gives out shared lists and keeps a few of them for as long as the folder's
 * FileState stays the same. A list builds its sorted files and its hash chains when they are first
 * asked for, under call_once, because several threads may hold the same list. The free functions
 * at the end are short ways to such a list.
 */
#include "platform/os/foldernames.h"

#include <dirent.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <deque>
#include <mutex>
#include <string_view>
#include <utility>

#include "platform/os/filestate.h"
#include "platform/os/smallletters.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Most names are in small letters already, and need no room.
std::string_view smallNameOf(const std::string& name, std::string& room) {
  // Any byte beyond ASCII also counts as not small, since a capital may be in it. The answer
  // points into name or room, so it holds only until room is used again.
  const bool isSmall =
      std::ranges::none_of(name, [](char c) { return (c >= 'A' && c <= 'Z') || (c & 0x80) != 0; });
  if (isSmall) return name;
  return room = inSmallLetters(name);
}

std::size_t chainOf(std::string_view smallName, std::size_t chains) {
  // The mask works as a remainder only while chains is a power of two, which chain() sees to.
  return std::hash<std::string_view>()(smallName) & (chains - 1);
}

// What was read of the folders that were asked about last.
class KnownFolders {
 public:
  using Names = std::shared_ptr<const FolderNames>;

  Names find(const FileState& state) {
    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(folders_, state, &Folder::state);
    return known == folders_.end() ? nullptr : known->names;
  }
  void add(const FileState& state, Names names) {
    constexpr std::size_t kMost = 4;
    const std::lock_guard lock(mutex_);
    // An older state of the same folder will not be asked for again and would only take up a
    // place. Beyond 4 folders the one added longest ago goes; whoever still holds its names keeps
    // them alive.
    std::erase_if(folders_, [&](const Folder& old) {
      return old.state.number == state.number && old.state.device == state.device;
    });
    folders_.push_front({state, std::move(names)});
    if (folders_.size() > kMost) folders_.pop_back();
  }

 private:
  struct Folder {
    FileState state;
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
  // The entry's type spares a look at each file. Only a link or an unknown type needs one: a link
  // to a folder is no file, one that leads nowhere counts as a file.
  const bool mayBeFolder = entry.d_type == DT_LNK || entry.d_type == DT_UNKNOWN;
  return !mayBeFolder || !fs::is_directory(folder / entry.d_name, ignored);
}

}  // namespace

std::shared_ptr<const FolderNames> FolderNames::in(const fs::path& folder, std::error_code& error) {
  static auto& known = *new KnownFolders;  // outlives objects that are released at the very end
  error.clear();
  // What is read of a folder that may have changed just now is good for once.
  const auto state = FileState::of(folder);
  // The state was taken before the reading. If the folder changes meanwhile, the list is kept
  // under the old state and is not found for the new one.
  const bool isSettled = state && state->isSettled();
  if (auto names = isSettled ? known.find(*state) : nullptr) return names;
  auto names = std::make_shared<const FolderNames>(folder, error);
  if (isSettled && !error) known.add(*state, names);
  // Never null: a folder that cannot be read gives an empty list and the error, so callers use the
  // answer unchecked.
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

void FolderNames::chain() const {
  // Each chain starts with the index of an entry, and entries_.size() marks its end. 5 entries get
  // 8 chains; an empty folder gets one, which ends at once.
  chains_.assign(std::bit_ceil(entries_.size() + 1), entries_.size());
  next_.resize(entries_.size());
  std::string room;
  for (std::size_t i = entries_.size(); i-- > 0;) {  // so that the first is found first
    next_[i] = std::exchange(chains_[chainOf(smallNameOf(entries_[i].name, room), chains_.size())], i);
  }
}

const FolderNames::Entry* FolderNames::find(const std::string& name, bool mustBeFile) const {
  std::call_once(entryAsked_, [&] { chain(); });
  const std::string wanted = inSmallLetters(name);
  std::string room;
  // A chain may also hold other names, so each is compared. Where a file must be found, a folder
  // of that name is passed over and the search goes on.
  for (std::size_t i = chains_[chainOf(wanted, chains_.size())]; i < entries_.size(); i = next_[i])
    if ((entries_[i].isFile || !mustBeFile) && smallNameOf(entries_[i].name, room) == wanted)
      return &entries_[i];
  return nullptr;
}

std::string FolderNames::entryNoCase(const std::string& name) const {
  const Entry* const found = find(name, false);
  return found ? found->name : std::string();
}
bool FolderNames::hasFileNoCase(const std::string& name) const { return find(name, true); }

std::vector<std::string> FolderNames::filesBeginning(const std::string& start) const {
  // The names come back in their own spelling and in the folder's order. An empty start fits all
  // files.
  const std::string wanted = inSmallLetters(start);
  std::vector<std::string> found;
  std::string room;
  for (const Entry& entry : entries_)
    if (entry.isFile && smallNameOf(entry.name, room).starts_with(wanted)) found.push_back(entry.name);
  return found;
}

void FolderNames::eachFileNoCase(const std::function<void(std::string_view)>& visit) const {
  std::string room;
  for (const Entry& entry : entries_)
    if (entry.isFile) visit(smallNameOf(entry.name, room));
}

FileNames fileNamesIn(const fs::path& folder, std::error_code& error) {
  const auto names = FolderNames::in(folder, error);
  // The list is handed out together with the pointer to its files, which lasts only as long as the
  // list does.
  return {names, &names->files()};
}

std::string entryNoCase(const fs::path& folder, const std::string& name) {
  std::error_code error;
  // A folder that cannot be read answers like one without the name: with an empty text.
  return FolderNames::in(folder, error)->entryNoCase(name);
}

std::error_code whyUnreadable(const fs::path& folder) {
  std::error_code error;
  // Only the error is wanted; the folder is closed again at once.
  opened(folder, error);
  return error;
}

}  // namespace qiro
