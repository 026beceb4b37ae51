#include "platform/os/asidefiles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <iterator>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/os/descriptor.h"
#include "platform/os/draftfiles.h"
#include "platform/os/filecopying.h"
#include "platform/os/filenumber.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/leftstates.h"
#include "platform/os/smallletters.h"
#include "platform/os/twins.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using unfinished::isThere;

// The hidden folders in which this process has something aside, by the files whose state is noted there.
class Records {
 public:
  static Records& own() {
    static auto& only = *new Records;
    return only;
  }
  void add(const fs::path& folder, const std::vector<std::string>& mayCome, const fs::path& hidden) {
    const std::lock_guard lock(mutex_);
    const auto place = numberOfFile(folder);
    for (const std::string& name : mayCome)
      if (LeftStates::areOf(name, mayCome.front())) all_.emplace(Key{place, name}, hidden);
  }
  void remove(const fs::path& hidden) {
    const std::lock_guard lock(mutex_);
    std::erase_if(all_, [&](const auto& known) { return known.second == hidden; });
  }
  // That of what stepped aside last; empty for none.
  fs::path find(const fs::path& file) const {
    const std::lock_guard lock(mutex_);
    if (all_.empty()) return {};
    const fs::path folder = file.has_parent_path() ? file.parent_path() : ".";
    const auto behind = all_.upper_bound(Key{numberOfFile(folder), file.filename().string()});
    const auto last = behind == all_.begin() ? behind : std::prev(behind);
    const bool isIt = last != behind && last->first == Key{numberOfFile(folder), file.filename().string()};
    return isIt ? last->second : fs::path();
  }

 private:
  // Paths may call a folder by several names.
  using Key = std::pair<FileNumber, std::string>;
  mutable std::mutex mutex_;
  std::multimap<Key, fs::path> all_;
};

constexpr const char* kOld = "old";  // the files themselves
// Complete once it has its final name: from then on the old files come back.
constexpr const char *kNames = "names", *kUnfinishedNames = "names.part";
// The hidden folders whose names no longer count.
constexpr const char *kDecided = "decided", *kUnfinishedDecided = "decided.part";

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
  const std::string text = unfinished::textOf(entry / kNames);
  AsideFiles::Names names;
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
    keepWhatElseLiesThere();
    refuseProtected(folder, names_.old);
    fs::create_directory(place());
    for (const std::string& name : kept()) putTwice(folder_ / name, place() / name);
    writeNames(hidden_.path(), names_);
    Records::own().add(folder, names_.mayCome, hidden_.path());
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

// Who listed the old files may have missed one, or left out what is no part of them. What is new takes its name
// all the same.
void AsideFiles::keepWhatElseLiesThere() {
  if (names_.old.empty()) return;
  std::set<std::string> known;  // some disks tell no letter case apart
  for (const std::string& name : kept()) known.insert(inSmallLetters(name));
  for (const std::string& name : names_.mayCome)
    if (!known.contains(inSmallLetters(name)) && isThere(folder_ / name)) names_.shared.push_back(name);
}

fs::path AsideFiles::place() const { return hidden_.path() / kOld; }

void AsideFiles::await(const std::vector<std::string>& files) {
  const std::size_t known = names_.mayCome.size();
  std::ranges::copy_if(files, std::back_inserter(names_.mayCome), [&](const std::string& name) {
    return std::ranges::count(names_.mayCome, name) == 0 && !isThere(folder_ / name);
  });
  if (names_.mayCome.size() == known) return;
  writeNames(hidden_.path(), names_);
  Records::own().add(folder_, files, hidden_.path());
}

AsideFiles::~AsideFiles() { Records::own().remove(hidden_.path()); }

// Nothing comes in their place, so they need no second name: those that have not moved are where they were.
void AsideFiles::remove(const fs::path& folder, std::vector<std::string> files) {
  AsideFiles going(folder, HiddenFolder(folder), {std::move(files), {}, {}});
  try {
    refuseProtected(folder, going.names_.old);
    fs::create_directory(going.place());
    writeNames(going.hidden_.path(), going.names_);
    for (const std::string& name : going.names_.old) {
      if (!isThere(folder / name)) continue;
      if (fs::is_symlink(folder / name))
        putTwice(folder / name, going.place() / name), fs::remove(folder / name);
      else
        fs::rename(folder / name, going.place() / name);
    }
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
  Records::own().remove(hidden_.path());
  std::error_code ignored;
  fs::remove(hidden_.path() / kNames, ignored);  // first: this decides
  hidden_.remove();
}

// Whoever has taken the record away has ended the run.
void AsideFiles::refuseEnded() const {
  if (isThere(hidden_.path() / kNames)) return;
  const std::string& name = names_.mayCome.empty() ? names_.old.front() : names_.mayCome.front();
  throw Failure{E_FAIL, L"'" + fromUtf8((folder_ / name).string()) +
                            L"' cannot be kept: another program took this run for dead and has ended it."};
}

// Those that nothing gives way to get the rights of the main one: one that colleagues may not write to would keep them
// from replacing the dataset. What an earlier dataset has left says nothing of who may use the next one.
void AsideFiles::giveRights() const {
  if (names_.mayCome.empty()) return;
  const auto isMain = [main = inSmallLetters(names_.mayCome.front())](const std::string& name) {
    return LeftStates::areOf(inSmallLetters(name), main);
  };
  const auto main = std::ranges::find_if(names_.old, isMain);
  if (main == names_.old.end()) return;
  std::vector<std::string> made = names_.mayCome;
  std::ranges::copy(names_.shared, std::back_inserter(made));  // some are written anew
  for (const std::string& name : made)
    if (const auto rights = rightsBeside(place() / *main, place() / name))
      takeRights(folder_ / name, *rights);
}

std::vector<std::wstring> AsideFiles::newFiles() const {
  std::vector<std::wstring> files;
  for (const std::string& name : names_.mayCome) {
    const auto status = unfinished::statusOf(folder_ / name);
    if (status && S_ISREG(status->st_mode)) files.push_back(fromUtf8((folder_ / name).string()));
  }
  return files;
}

namespace {

// With what was deleted or renamed there.
void saveFolder(const fs::path& folder) { saveTogether({fromUtf8(folder.string())}); }

}  // namespace

// The new files are on the disk, then the decision, and then the old ones go.
void AsideFiles::drop() {
  refuseEnded();
  if (!isDecided_) giveRights();
  const auto files = isDecided_ ? std::vector<std::wstring>() : newFiles();
  requireSaved(files);
  std::error_code error;
  fs::remove(hidden_.path() / kNames, error);
  if (error) refuseForRoom(hidden_.path(), error);
  if (!files.empty()) saveFolder(hidden_.path());
  const LeftStates left(hidden_.path());
  std::vector<std::string> ours = left.names();
  std::erase_if(ours, [&](const std::string& name) { return !left.hold(folder_ / name); });
  clear();
  // A run around this one may have made room there before: it has to know them, as they go when it fails.
  for (const std::string& name : ours) noteNewAs(folder_ / name, folder_ / name);
}

void AsideFiles::decide(const std::vector<AsideFiles*>& together) {
  std::map<fs::path, std::vector<AsideFiles*>> places;
  for (AsideFiles* const each : together) places[each->hidden_.path().parent_path()].push_back(each);
  for (const auto& [place, all] : places) {
    if (all.size() == 1) continue;  // dropping it decides
    std::string text;
    std::vector<std::wstring> files;
    for (const AsideFiles* const each : all) {
      each->refuseEnded();
      each->giveRights();
      std::ranges::copy(each->newFiles(), std::back_inserter(files));
      text += each->hidden_.path().filename().string() + '\0';
    }
    requireSaved(files);
    const fs::path& last = all.front()->hidden_.path();
    writeAtOnce(last, kUnfinishedDecided, kDecided, text);
    saveFolder(last);
    for (AsideFiles* const each : all) each->isDecided_ = true;
  }
}

namespace {

// All that have a second name aside.
std::vector<std::string> keptOf(const AsideFiles::Names& names) {
  std::vector<std::string> all = names.old;
  all.insert(all.end(), names.shared.begin(), names.shared.end());
  return all;
}

// Whether others have put or changed something there. What younger runs have put there goes before this one's.
bool isTaken(const fs::path& folder, const fs::path& hidden, const AsideFiles::Names& names,
             const AsideFiles::Undecided& younger = {}) {
  const LeftStates left(hidden);
  const fs::path aside = hidden / kOld;
  const auto isOld = [&](const std::string& name) { return areTwins(folder / name, aside / name); };
  const auto lies = [&](const std::string& name) {
    return isThere(folder / name) && !younger.contains(name);
  };
  bool isOfRun = false;
  for (const std::string& name : left.names()) {
    if (!lies(name) || isOld(name)) continue;
    if (!left.hold(folder / name)) return true;
    isOfRun = true;
  }
  if (isOfRun) return false;  // with all that lies beside it
  const auto isOfOthers = [&](const std::string& name) { return lies(name) && !isOld(name); };
  return std::ranges::any_of(names.mayCome, isOfOthers) ||
         std::ranges::any_of(
             names.old, [&](const std::string& name) { return isThere(aside / name) && isOfOthers(name); });
}

}  // namespace

std::vector<std::string> AsideFiles::kept() const { return keptOf(names_); }
bool AsideFiles::isTakenByOthers() const { return isTaken(folder_, hidden_.path(), names_); }

// A run may replace its own output: then nobody needs what stepped aside last.
bool AsideFiles::isOfEarlierStep() const {
  for (const fs::path& other : HiddenFolder::all(folder_))
    if (other != hidden_.path() && std::ranges::any_of(names_.old, [&](const std::string& name) {
          return LeftStates(other).hold(place() / name);
        }))
      return true;
  return false;
}

// "roads.shp" comes back as "roads_replaced.shp", and what is called otherwise by its own name.
std::string AsideFiles::bringBackBeside() {
  if (names_.old.empty() || isOfEarlierStep()) return clear(), std::string();
  const std::vector<std::string> back = kept();
  const std::string& first = names_.mayCome.empty() ? back.front() : names_.mayCome.front();
  const std::string stem = first.substr(0, first.rfind('.'));
  std::string addition = "_replaced";
  const auto renamed = [&](const std::string& name) {
    const std::size_t end = name.starts_with(stem) ? stem.size() : std::min(name.find('.', 1), name.size());
    return folder_ / (name.substr(0, end) + addition + name.substr(end));
  };
  const auto isDone = [&](const std::string& name) { return areTwins(place() / name, renamed(name)); };
  const auto isTaken = [&](const std::string& name) { return isThere(renamed(name)) && !isDone(name); };
  for (int number = 2; std::ranges::any_of(back, isTaken); ++number)
    addition = "_replaced" + std::to_string(number);
  for (const std::string& name : back)
    if (isThere(place() / name) && !isDone(name)) putTwice(place() / name, renamed(name));
  clear();
  return addition_ = addition;
}

std::string AsideFiles::bringBack() {
  if (!isThere(hidden_.path() / kNames)) return hidden_.remove(), std::string();
  if (isTakenByOthers()) return bringBackBeside();
  std::vector<std::string> going = names_.mayCome;
  const std::vector<std::string> back = kept();
  std::ranges::copy_if(back, std::back_inserter(going),
                       [&](const std::string& name) { return isThere(place() / name); });
  // What is known to be of the run goes last: if this process dies here, the next one knows whose the rest is.
  for (const std::string& name : LeftStates(hidden_.path()).names()) {
    if (std::erase(going, name) > 0) going.push_back(name);
  }
  std::error_code error;
  for (const std::string& name : going) {
    if (!fs::is_directory(fs::symlink_status(folder_ / name, error))) fs::remove(folder_ / name, error);
    if (error && error != std::errc::no_such_file_or_directory) refuseForRoom(folder_ / name, error);
  }
  for (const std::string& name : back)
    if (isThere(place() / name)) putTwice(place() / name, folder_ / name);
  clear();
  return {};
}

namespace {

// The names of records that do not count any more, each between two zeros.
std::string decidedOf(const std::vector<fs::path>& records) {
  std::string decided(1, '\0');
  for (const fs::path& record : records) decided += unfinished::textOf(record / kDecided);
  return decided;
}
bool isNamed(const fs::path& record, const std::string& decided) {
  return decided.find('\0' + record.filename().string() + '\0') != std::string::npos;
}

// What a dead process had decided and not done yet. Its names go before the decision does: whoever finds
// names after this call may believe them.
void finishDecided(const fs::path& folder) {
  const std::vector<fs::path> records = HiddenFolder::all(folder);
  const std::string decided = decidedOf(records);
  for (const fs::path& record : records) {
    std::error_code error;
    if (isNamed(record, decided) && !fs::remove(record / kNames, error) && error)
      refuseForRoom(record / kNames, error);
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

// The oldest of them: what another run has made is not decided.
fs::path AsideFiles::placeOfOthers(const fs::path& folder, const std::string& name) {
  fs::path found;
  HiddenFolder::ofOthers(folder, [&](const fs::path& hidden) {
    if (isThere(hidden / kOld / name)) found = hidden / kOld;
  });
  return found;
}

// From the youngest on: what lay there before all of them counts.
AsideFiles::Undecided AsideFiles::undecidedElsewhere(const fs::path& folder) {
  std::vector<fs::path> records;
  HiddenFolder::ofOtherMachines(folder, [&](const fs::path& hidden) { records.push_back(hidden); });
  const std::string decided = decidedOf(records);
  Undecided found;
  for (const fs::path& hidden : records) {
    const Names names = readNames(hidden);
    if (isNamed(hidden, decided) || isTaken(folder, hidden, names, found)) continue;
    for (const std::string& name : names.mayCome) found[name] = hidden / kOld;
    for (const std::string& name : keptOf(names))
      if (isThere(hidden / kOld / name)) found[name] = hidden / kOld;
  }
  return found;
}

void AsideFiles::waitForOthers(const fs::path& folder, const std::string& name) {
  constexpr auto kPatience = std::chrono::seconds(20);
  const auto end = std::chrono::steady_clock::now() + kPatience;
  while (isReplacedByOthers(folder, name)) {
    if (RunningTracker::mustStop()) throw E_ABORT;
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

bool AsideFiles::isAwaited(const fs::path& file) { return !Records::own().find(file).empty(); }

void AsideFiles::noteNew(const fs::path& folder, const std::vector<fs::path>& files) {
  for (const fs::path& file : files) noteNewAs(folder / file.filename(), file);
}
void AsideFiles::noteNewAs(const fs::path& place, const fs::path& file) {
  const fs::path record = Records::own().find(place);
  if (!record.empty()) LeftStates(record).noteAs(place.filename().string(), file);
}

AsideFiles::Writing::Writing(const fs::path& file, bool isNew) {
  const fs::path record = Records::own().find(file);
  if (record.empty()) return;
  const LeftStates left(record);
  if (isNew) left.create(file);
  if (left.hold(file)) state_ = left.open(file);
}
AsideFiles::Writing::~Writing() {
  if (state_ >= 0) ::close(state_);
}
void AsideFiles::Writing::begin() const {
  if (state_ >= 0) LeftStates::markWriting(state_);
}
void AsideFiles::Writing::end(int file) const {
  if (state_ >= 0) LeftStates::put(state_, file);
}
void AsideFiles::Writing::end(const fs::path& file) const {
  if (state_ >= 0) end(Opened(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)).get());
}

void AsideFiles::endAbandoned(const fs::path& folder, Tidying tidying,
                              const std::function<bool(const Names&)>& mayComeBack) {
  DraftFiles::endAbandoned(folder, tidying);  // first: what came from there goes
  HiddenFolder::abandoned(folder, tidying, [&](HiddenFolder& hidden) {
    finishDecided(folder);
    if (!isThere(hidden.path() / kNames)) return hidden.remove();
    Names names = readNames(hidden.path());
    if (!mayComeBack(names)) return;
    AsideFiles old(folder, std::move(hidden), std::move(names));
    old.bringBack();
  });
}

}  // namespace qiro
