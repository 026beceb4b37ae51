#include "platform/os/asidefiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <iterator>
#include <map>
#include <sstream>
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
// The hidden folders whose names no longer count.
constexpr const char *kDecided = "decided", *kUnfinishedDecided = "decided.part";

bool isThere(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(fs::symlink_status(file, ignored));
}

// Who may write to the folder could do away with them all the same, but their owner wants them to stay.
void refuseProtected(const fs::path& folder, const std::vector<std::string>& files) {
  for (const std::string& name : files) {
    const fs::path file = folder / name;
    if (::faccessat(AT_FDCWD, file.c_str(), W_OK, AT_EACCESS | AT_SYMLINK_NOFOLLOW) != 0 && errno == EACCES)
      throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(file.string()) + L"' is write-protected."};
  }
}

void writeAtOnce(const fs::path& entry, const char* part, const char* whole, const std::string& text) {
  std::error_code error;
  if (!writeFileWhole(fromUtf8((entry / part).string()), text))
    refuseForRoom(entry, {static_cast<int>(lastError()), std::generic_category()});
  fs::rename(entry / part, entry / whole, error);
  if (error) refuseForRoom(entry, error);
}

void writeNames(const fs::path& entry, const AsideFiles::Names& names) {
  std::string text;
  for (const std::string& name : names.old) text += "old " + name + '\0';
  for (const std::string& name : names.mayCome) text += "new " + name + '\0';
  for (const std::string& name : names.shared) text += "two " + name + '\0';
  writeAtOnce(entry, kUnfinishedNames, kNames, text);
}

bool isPlainName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

AsideFiles::Names readNames(const fs::path& entry) {
  std::string text;
  AsideFiles::Names names;
  const std::wstring list = fromUtf8((entry / kNames).string());
  readOwnFile(list, list, text);  // a pipe would wait for ever
  for (std::size_t at = 0, end = 0; (end = text.find('\0', at)) != std::string::npos; at = end + 1) {
    const std::string line = text.substr(at, end - at),
                      name = line.substr(std::min<std::size_t>(line.size(), 4));
    if (!isPlainName(name)) continue;
    const bool isOld = line.starts_with("old "), isShared = line.starts_with("two ");
    (isOld ? names.old : isShared ? names.shared : names.mayCome).push_back(name);
  }
  return names;
}

}  // namespace

AsideFiles::AsideFiles(const fs::path& folder, Names names)
    : folder_(folder), hidden_(folder), names_(std::move(names)) {
  try {
    refuseProtected(folder, names_.old);
    fs::create_directory(place());
    for (const std::string& name : kept()) putTwice(folder_ / name, place() / name);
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
      if (!isThere(folder_ / gone)) putTwice(place() / gone, folder_ / gone);
    clear();
    refuseForRoom(folder_ / name, why);
  }
}

AsideFiles::AsideFiles(const fs::path& folder, HiddenFolder hidden, Names names)
    : folder_(folder), hidden_(std::move(hidden)), names_(std::move(names)) {}

// Nothing comes in their place, so they need no second name: those that have not moved are where they were.
void AsideFiles::remove(const fs::path& folder, std::vector<std::string> files) {
  AsideFiles going(folder, HiddenFolder(folder), {std::move(files), {}, {}});
  try {
    refuseProtected(folder, going.names_.old);
    fs::create_directory(going.place());
    writeNames(going.hidden_.path(), going.names_);
    for (const std::string& name : going.names_.old)
      if (isThere(folder / name)) fs::rename(folder / name, going.place() / name);
  } catch (const fs::filesystem_error& failed) {
    going.bringBack();
    throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(failed.path1().string()) + L"' cannot be deleted: " +
                                      fromUtf8(failed.code().message()) + L"."};
  } catch (...) {
    going.clear();
    throw;
  }
  going.drop();
}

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

void AsideFiles::decide(const std::vector<AsideFiles*>& together) {
  std::map<fs::path, std::vector<AsideFiles*>> places;
  for (AsideFiles* const each : together) places[each->hidden_.path().parent_path()].push_back(each);
  for (const auto& [place, all] : places) {
    std::string text;
    for (const AsideFiles* const each : all) text += each->hidden_.path().filename().string() + '\0';
    if (all.size() > 1) writeAtOnce(all.front()->hidden_.path(), kUnfinishedDecided, kDecided, text);
  }
}

// All that have a second name aside.
std::vector<std::string> AsideFiles::kept() const {
  std::vector<std::string> all = names_.old;
  all.insert(all.end(), names_.shared.begin(), names_.shared.end());
  return all;
}

// Whether another program has put something there since this process began: it may be whole.
bool AsideFiles::isTakenByOthers() const {
  std::error_code error;
  const fs::path came = hidden_.path() / kNew;
  if (fs::is_directory(came, error) && fs::is_empty(came, error)) return false;  // begun, and so is all of it
  const auto isIn = [&](const fs::path& known, const std::string& name) {
    return areTwins(folder_ / name, known / name);
  };
  const auto& [old, mayCome, shared] = names_;
  if (std::ranges::any_of(mayCome, [&](const std::string& name) { return isIn(came, name); })) return false;
  const auto isOfOthers = [&](const std::string& name) {
    return isThere(folder_ / name) && !isIn(place(), name);
  };
  return std::ranges::any_of(mayCome, isOfOthers) || std::ranges::any_of(old, [&](const std::string& name) {
           return isThere(place() / name) && isOfOthers(name);
         });
}

// "roads.shp" comes back as "roads_replaced.shp".
void AsideFiles::bringBackBeside() {
  const std::vector<std::string> back = kept();
  const std::string& first = names_.mayCome.empty() ? back.front() : names_.mayCome.front();
  const std::string stem = first.substr(0, first.rfind('.'));
  std::string addition = "_replaced";
  const auto renamed = [&](const std::string& name) {
    return folder_ / (name.starts_with(stem) ? stem + addition + name.substr(stem.size()) : name);
  };
  const auto isTaken = [&](const std::string& name) { return isThere(renamed(name)); };
  for (int number = 2; std::ranges::any_of(back, isTaken); ++number)
    addition = "_replaced" + std::to_string(number);
  for (const std::string& name : back)
    if (isThere(place() / name)) putTwice(place() / name, renamed(name));
  clear();
}

void AsideFiles::bringBack() {
  std::vector<std::string> going = names_.mayCome;
  const std::vector<std::string> back = kept();
  std::ranges::copy_if(back, std::back_inserter(going),
                       [&](const std::string& name) { return isThere(place() / name); });
  // What is known to be of this process goes last: if it dies here, the next one knows whose the rest is.
  std::error_code error;
  for (const auto& came : fs::directory_iterator(hidden_.path() / kNew, error)) {
    const std::string name = came.path().filename();
    if (!areTwins(folder_ / name, came.path())) continue;
    std::erase(going, name);
    going.push_back(name);
  }
  for (const std::string& name : going) {
    if (!fs::is_directory(fs::symlink_status(folder_ / name, error))) fs::remove(folder_ / name, error);
    if (error && error != std::errc::no_such_file_or_directory) refuseForRoom(folder_ / name, error);
  }
  for (const std::string& name : back)
    if (isThere(place() / name)) putTwice(place() / name, folder_ / name);
  clear();
}

namespace {

// What a dead process had decided and not done yet. Its names go before the decision does: whoever finds
// names after this call may believe them.
void finishDecided(const fs::path& hidden) {
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(hidden, error)) {
    std::string text, name;
    const std::wstring list = fromUtf8((entry.path() / kDecided).string());
    readOwnFile(list, list, text);
    for (std::istringstream names(text); std::getline(names, name, '\0');)
      if (isPlainName(name)) fs::remove(hidden / name / kNames, error);
  }
}

bool isReplacedByOthers(const fs::path& folder, const std::string& name) {
  bool found = false;
  HiddenFolder::ofOthers(folder, [&](const fs::path& hidden) {
    const AsideFiles::Names names = readNames(hidden);
    found = found || std::ranges::count(names.mayCome, name) > 0 || std::ranges::count(names.old, name) > 0;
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
    finishDecided(hidden.path().parent_path());
    if (!fs::exists(hidden.path() / kNames)) return hidden.remove();
    Names names = readNames(hidden.path());
    if (!mayComeBack(names)) return;
    AsideFiles old(folder, std::move(hidden), std::move(names));
    if (!old.isTakenByOthers()) return old.bringBack();
    if (old.names_.old.empty()) return old.clear();
    old.bringBackBeside();
  });
}

}  // namespace qiro
