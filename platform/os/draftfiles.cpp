#include "platform/os/draftfiles.h"

#include <algorithm>
#include <fstream>
#include <iterator>

#include "platform/os/asidefiles.h"
#include "platform/os/leftstates.h"
#include "platform/os/twins.h"
#include "platform/os/unfinished.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using unfinished::entriesOf, unfinished::isThere;

// Called so as long as its files do not count.
constexpr const char *kDraft = "new", *kKept = "kept";

// Files that have come into the folder from a draft which does not count. What others have made of one stays.
void takeBack(const fs::path& folder, const fs::path& hidden) {
  std::error_code error;
  const LeftStates left(hidden);
  const std::vector<std::string> noted = left.names();
  // Notes are made before the first file comes. Without any, old data may look like the draft.
  const auto hasCome = [&](const fs::path& there, const fs::path& entry) {
    return !noted.empty() || fs::equivalent(there, entry, error);
  };
  for (const fs::path& entry : entriesOf(hidden / kDraft)) {
    const fs::path there = folder / entry.filename();
    const bool isNoted = std::ranges::count(noted, there.filename().string()) > 0;
    const bool isOfDraft = areTwins(there, entry) && (isNoted ? left.hold(there) : hasCome(there, entry));
    if (isOfDraft && !fs::remove(there, error) && error) refuseForRoom(there, error);
  }
}

bool saySame(const fs::path& one, const fs::path& other) {
  using Bytes = std::istreambuf_iterator<char>;
  const auto isFile = [](const fs::path& file) { return fs::is_regular_file(fs::symlink_status(file)); };
  if (!isFile(one) || !isFile(other) || fs::file_size(one) != fs::file_size(other)) return false;
  std::ifstream first(one, std::ios::binary), second(other, std::ios::binary);
  return first && second && std::equal(Bytes(first), Bytes(), Bytes(second), Bytes());
}

}  // namespace

DraftFiles::DraftFiles(const fs::path& folder) : folder_(folder), hidden_(folder) {
  std::error_code error;
  fs::create_directory(place(), error);
  if (!error) return;
  hidden_.remove();
  refuseForRoom(folder, error);
}
DraftFiles::~DraftFiles() { hidden_.remove(); }

fs::path DraftFiles::place() const { return hidden_.path() / kDraft; }
fs::path DraftFiles::placeOf(const fs::path& file) {
  for (fs::path folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
    if (HiddenFolder::isHolder(folder)) return folder.parent_path() / file.filename();
  return file;
}

void DraftFiles::refuseToChange(const fs::path& file) {
  throw Failure{HRESULT_FROM_WIN32(80), L"'" + fromUtf8(file.string()) +
                                            L"' exists already, and may belong to other data of that name."};
}

void DraftFiles::keep(const std::string& main, const std::vector<std::string>& mayChange) {
  AsideFiles::waitForOthers(folder_, main);
  if (isThere(folder_ / main)) refuseForRoom(folder_ / main, std::make_error_code(std::errc::file_exists));
  // What was the old data's, or left by it, has stepped aside: what lies there still is read by others.
  for (const fs::path& file : entriesOf(place())) {
    const fs::path there = folder_ / file.filename();
    if (!isThere(there)) continue;
    if (saySame(there, file))
      fs::remove(file);
    else if (std::ranges::count(mayChange, file.filename().string()) == 0)
      refuseToChange(there);
  }
  std::vector<fs::path> files = entriesOf(place());
  std::error_code error;
  // What lies beside a file has a longer name, and is there before it is missed.
  std::ranges::sort(files, std::greater{}, [&](const fs::path& file) {
    return std::pair(file.filename() != main, file.string().size());
  });
  note(main);
  AsideFiles::noteNew(folder_, files);
  try {
    for (const fs::path& file : files) {
      if (file.filename() != main) fs::remove(folder_ / file.filename(), error);
      put(file);
    }
    count();
  } catch (...) {
    takeBack(folder_, hidden_.path());
    throw;
  }
}

// Where there are no links a copy gets the place, and its state is the one that counts.
void DraftFiles::put(const fs::path& file) const {
  const std::string name = file.filename().string();
  putTwice(file, folder_ / name, [&](const fs::path& copy) {
    const LeftStates left(hidden_.path());
    if (std::ranges::count(left.names(), name) > 0) left.noteAs(name, copy);
    AsideFiles::noteNewAs(folder_ / name, copy);
  });
}

void DraftFiles::note(const std::string& main) const {
  for (const fs::path& file : entriesOf(place()))
    if (main.empty() || LeftStates::areOf(file, main)) LeftStates(hidden_.path()).note(file);
}

void DraftFiles::count() {
  std::error_code error;
  fs::rename(place(), hidden_.path() / kKept, error);
  if (error) refuseForRoom(folder_, error);
}

void DraftFiles::keepInsteadOf(const std::vector<std::string>& old, const std::string& main) {
  AsideFiles::Names names{.old = old};
  for (const fs::path& file : entriesOf(place())) {
    const std::string name = file.filename().string();
    const bool isOfOthers = isThere(folder_ / name) && std::ranges::count(old, name) == 0;
    (isOfOthers ? names.shared : names.mayCome).push_back(name);
  }
  std::ranges::partition(names.mayCome, [&](const std::string& name) { return name == main; });
  const bool isFree = std::ranges::count(old, main) == 0;
  const std::vector<std::string> mayChange = isFree ? std::vector<std::string>() : names.shared;
  AsideFiles aside(folder_, std::move(names));
  try {
    keep(main, mayChange);
  } catch (...) {
    aside.bringBack();
    throw;
  }
  aside.drop();
  std::vector<fs::path> kept;  // a run may have had something aside there before
  for (const fs::path& file : entriesOf(hidden_.path() / kKept)) kept.push_back(folder_ / file.filename());
  AsideFiles::noteNew(folder_, kept);
}

void DraftFiles::endAbandoned(const fs::path& folder, Tidying tidying) {
  HiddenFolder::abandoned(folder, tidying, [&](HiddenFolder& hidden) {
    if (!isThere(hidden.path() / kDraft) && !isThere(hidden.path() / kKept)) return;
    takeBack(folder, hidden.path());
    hidden.remove();
  });
}

}  // namespace qiro
