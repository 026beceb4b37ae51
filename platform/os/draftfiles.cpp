#include "platform/os/draftfiles.h"

#include <algorithm>

#include "platform/os/asidefiles.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Called so as long as its files do not count.
constexpr const char *kDraft = "new", *kKept = "kept";

// Files that have come into the folder from a draft which does not count.
void takeBack(const fs::path& folder, const fs::path& draft) {
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(draft, error)) {
    const fs::path there = folder / entry.path().filename();
    if (areTwins(there, entry.path())) fs::remove(there, error);
  }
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

void DraftFiles::keep(const std::string& main) {
  AsideFiles::waitForOthers(folder_, main);
  std::vector<fs::path> files;
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(place(), error)) files.push_back(entry.path());
  // What lies beside a file has a longer name, and is there before it is missed.
  std::ranges::sort(files, std::greater{}, [](const fs::path& file) { return file.string().size(); });
  try {
    for (const fs::path& file : files) {
      const fs::path target = folder_ / file.filename();
      if (file.filename() != main) fs::remove(target, error);
      putTwice(file, target);
    }
    const fs::path replaced = AsideFiles::placeOfNew(folder_, main);
    if (!replaced.empty()) fs::remove_all(replaced, error);  // of what the same run has put there before
    fs::rename(place(), replaced.empty() ? hidden_.path() / kKept : replaced, error);
    if (error) refuseForRoom(folder_, error);
  } catch (...) {
    takeBack(folder_, place());
    throw;
  }
}

void DraftFiles::keepInsteadOf(const std::vector<std::string>& old, const std::string& main) {
  AsideFiles::Names names{.old = old};
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(place(), ignored)) {
    const std::string name = entry.path().filename().string();
    const bool isOfOthers = fs::exists(folder_ / name, ignored) && std::ranges::count(old, name) == 0;
    (isOfOthers ? names.shared : names.mayCome).push_back(name);
  }
  AsideFiles aside(folder_, std::move(names));
  try {
    keep(main);
  } catch (...) {
    aside.bringBack();
    throw;
  }
  aside.drop();
  AsideFiles::noteNew(folder_, main);  // a run may have had something aside there before
}

void DraftFiles::endAbandoned(const fs::path& folder) {
  HiddenFolder::abandoned(folder, [&](HiddenFolder& hidden) {
    std::error_code error;
    const fs::path draft = hidden.path() / kDraft;
    if (!fs::exists(draft, error) && !fs::exists(hidden.path() / kKept, error)) return;
    takeBack(folder, draft);
    hidden.remove();
  });
}

}  // namespace qiro
