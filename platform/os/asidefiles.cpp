#include "platform/os/asidefiles.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <set>
#include <thread>

#include "platform/com/answer.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Complete once it has its final name: from then on the old files come back.
constexpr const char *kNames = "names", *kUnfinishedNames = "names.part";
constexpr const char* kNew = "came";  // what the same process has put there instead

void writeNames(const fs::path& entry, const AsideFiles::Names& names) {
  std::string text;
  for (const std::string& name : names.old) text += "old " + name + '\0';
  for (const std::string& name : names.mayCome) text += "new " + name + '\0';
  std::error_code error;
  if (!writeFileWhole(fromUtf8((entry / kUnfinishedNames).string()), text))
    refuseForRoom(entry, {static_cast<int>(lastError()), std::generic_category()});
  fs::rename(entry / kUnfinishedNames, entry / kNames, error);
  if (error) refuseForRoom(entry, error);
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

}  // namespace

AsideFiles::AsideFiles(const fs::path& folder, Names names)
    : folder_(folder), hidden_(folder), names_(std::move(names)) {
  try {
    fs::create_directory(place());
    for (const std::string& name : names_.old) putTwice(folder_ / name, place() / name);
    writeNames(hidden_.path(), names_);
  } catch (const fs::filesystem_error& failed) {
    clear();
    refuseForRoom(folder, failed.code());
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
    refuseForRoom(folder_ / name, why);
  }
}

AsideFiles::AsideFiles(const fs::path& folder, HiddenFolder hidden, Names names)
    : folder_(folder), hidden_(std::move(hidden)), names_(std::move(names)) {}

void AsideFiles::clear() {
  std::error_code ignored;
  fs::remove(hidden_.path() / kNames, ignored);  // first: this decides
  hidden_.remove();
}

void AsideFiles::drop() {
  std::error_code error;
  fs::remove(hidden_.path() / kNames, error);
  if (error) refuseForRoom(hidden_.path(), error);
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
  const auto isIn = [&](const fs::path& known, const std::string& name) {
    return fs::exists(folder_ / name, error) && fs::equivalent(folder_ / name, known / name, error);
  };
  const auto isOfRun = [&](const std::string& name) { return isIn(hidden_.path() / kNew, name); };
  const bool wasBegun =
      fs::is_directory(hidden_.path() / kNew, error) && fs::is_empty(hidden_.path() / kNew, error);
  if (wasBegun || std::ranges::any_of(names_.mayCome, isOfRun)) return;  // and so is what lies beside it
  if (names_.old.empty()) return names_.mayCome.clear();                 // nothing needs their names
  for (const std::string& name : names_.mayCome) {
    if (name.starts_with(stem) && fs::exists(folder_ / name, error) && !isIn(place(), name))
      fs::rename(folder_ / name, renamed(name, addition), error);
  }
}

void AsideFiles::bringBack() {
  std::error_code error;
  std::set<std::string> going(names_.mayCome.begin(), names_.mayCome.end());
  going.insert(names_.old.begin(), names_.old.end());
  for (const std::string& name : going) {
    if (!fs::is_directory(fs::symlink_status(folder_ / name, error))) fs::remove(folder_ / name, error);
    if (error && error != std::errc::no_such_file_or_directory) refuseForRoom(folder_ / name, error);
  }
  for (const std::string& name : names_.old)
    if (fs::exists(fs::symlink_status(place() / name, error))) putTwice(place() / name, folder_ / name);
  clear();
}

namespace {

bool isReplacedByOthers(const fs::path& folder, const std::string& name) {
  bool found = false;
  HiddenFolder::ofOthers(folder, [&](const fs::path& hidden) {
    found = found || std::ranges::count(readNames(hidden).mayCome, name) > 0;
  });
  return found;
}

}  // namespace

void AsideFiles::waitForOthers(const fs::path& folder, const std::string& name) {
  constexpr auto kPatience = std::chrono::seconds(20);
  const auto end = std::chrono::steady_clock::now() + kPatience;
  while (isReplacedByOthers(folder, name)) {
    if (std::chrono::steady_clock::now() > end)
      throw Failure{HRESULT_FROM_WIN32(33), L"'" + fromUtf8((folder / name).string()) +
                                                L"' is just being replaced by another program."};
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

HiddenFolder::Turn AsideFiles::turnFor(const fs::path& folder, const std::string& name) {
  while (true) {
    waitForOthers(folder, name);  // who works there may need a turn too
    HiddenFolder::Turn turn(folder);
    if (!isReplacedByOthers(folder, name)) return turn;
  }
}

fs::path AsideFiles::placeOfNew(const fs::path& folder, const std::string& name) {
  fs::path place;
  HiddenFolder::ofThisProcess(folder, [&](const fs::path& hidden) {
    if (place.empty() && std::ranges::count(readNames(hidden).mayCome, name) > 0) place = hidden / kNew;
  });
  return place;
}

void AsideFiles::noteNew(const fs::path& folder, const std::string& name) {
  const fs::path place = placeOfNew(folder, name);
  std::error_code error;
  if (place.empty()) return;
  fs::create_directory(place, error);
  fs::remove(place / name, error);
  fs::create_hard_link(folder / name, place / name, error);
}

void AsideFiles::endAbandoned(const fs::path& folder, const std::function<bool(const Names&)>& mayComeBack) {
  DraftFiles::endAbandoned(folder);  // first: what came from there goes
  HiddenFolder::abandoned(folder, [&](HiddenFolder& hidden) {
    if (!fs::exists(hidden.path() / kNames)) return hidden.remove();
    Names names = readNames(hidden.path());
    if (!mayComeBack(names)) return;
    AsideFiles old(folder, std::move(hidden), std::move(names));
    old.keepWhatCame();
    old.bringBack();
  });
}

}  // namespace qiro
