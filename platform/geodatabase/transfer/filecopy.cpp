#include "platform/geodatabase/filecopy.h"

#include <algorithm>
#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/os/folderreading.h"
#include "platform/os/stagedfolder.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

std::wstring textOf(const fs::path& path) { return fromUtf8(path.string()); }

constexpr std::wstring_view kDatabaseEndings[] = {L".gpkg", L".geodatabase", L".sqlite"};
constexpr std::wstring_view kSideEndings[] = {L"-wal", L"-shm", L"-journal"};

bool isDatabase(std::wstring_view name) {
  return std::ranges::any_of(kDatabaseEndings, [&](std::wstring_view ending) {
    return name.size() > ending.size() && equalNoCase(name.substr(name.size() - ending.size()), ending);
  });
}

// What SQLite keeps beside a database belongs to that file alone.
bool isBesideDatabase(std::wstring_view name) {
  return std::ranges::any_of(kSideEndings, [&](std::wstring_view ending) {
    return name.ends_with(ending) && isDatabase(name.substr(0, name.size() - ending.size()));
  });
}

void copyDatabase(const fs::path& from, const fs::path& to) {
  try {
    store::Database(textOf(from), store::Database::Mode::open).copyTo(textOf(to));
  } catch (const Failure& failure) {
    // The name alone makes no database.
    if (failure.code != STG_E_INVALIDHEADER || isWorkspaceOpen(textOf(from))) throw;
    fs::copy_file(from, to, fs::copy_options::overwrite_existing);
  }
}

void copyEntry(const fs::directory_entry& entry, const fs::path& target);

// Databases first: what their rows need in the folder is there by then, and none of it goes while somebody
// copies.
void copyEntries(const fs::path& from, const fs::path& to) {
  const FolderReading reading(from);
  fs::create_directory(to, from);  // with its rights
  for (const bool databases : {true, false}) {
    for (const auto& entry : fs::directory_iterator(from)) {
      RunningTracker::goOn();
      const fs::path name = entry.path().filename();
      if (isDatabase(textOf(name)) == databases && !StagedFolder::isOne(name)) copyEntry(entry, to / name);
    }
  }
}

void copyEntry(const fs::directory_entry& entry, const fs::path& target) {
  const std::wstring name = textOf(target.filename());
  if (entry.is_symlink())
    fs::copy_symlink(entry.path(), target);
  else if (entry.is_directory())
    copyEntries(entry.path(), target);
  else if (entry.is_regular_file() && isDatabase(name))
    copyDatabase(entry.path(), target);
  else if (entry.is_regular_file() && !isBesideDatabase(name))
    copyFileIfThere(entry.path(), target);
}

fs::path withoutLastSeparator(const fs::path& path) {
  return path.has_filename() ? path : path.parent_path();
}

template <class Copy>
void orSayWhy(const fs::path& from, const fs::path& to, Copy copy) {
  try {
    copy();
  } catch (const fs::filesystem_error& error) {
    throw Failure{E_FAIL, L"'" + textOf(from) + L"' cannot be copied to '" + textOf(to) + L"': " +
                              fromUtf8(error.code().message())};
  }
}

}  // namespace

void copyFileIfThere(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::copy_file(from, to, error);
  if (error && (error != std::errc::no_such_file_or_directory || fs::exists(from)))
    throw fs::filesystem_error("", from, to, error);
}

void refuseCopyIntoItself(std::wstring_view source, std::wstring_view folder) {
  const fs::path from = fs::weakly_canonical(toSystemPath(source)),
                 to = fs::weakly_canonical(toSystemPath(folder));
  if (std::ranges::mismatch(from, to).in1 == from.end())
    throw Failure{E_INVALIDARG, L"'" + std::wstring(source) + L"' cannot be copied into itself."};
}

void copyFolder(std::wstring_view source, std::wstring_view target) {
  const fs::path from = withoutLastSeparator(toSystemPath(source)),
                 to = withoutLastSeparator(toSystemPath(target));
  const fs::path folder = to.has_parent_path() ? to.parent_path() : ".";
  orSayWhy(from, to, [&] {
    if (fs::exists(to)) throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(to) + L"' exists already."};
    refuseCopyIntoItself(textOf(from), textOf(folder));
    StagedFolder staged(textOf(folder));
    copyEntries(from, toSystemPath(staged.path()) / to.filename());
    staged.moveOut();
  });
}

void copyFile(std::wstring_view source, std::wstring_view target) {
  const fs::path from = toSystemPath(source), to = toSystemPath(target);
  orSayWhy(from, to, [&] {
    std::error_code error;
    if (fs::equivalent(from, to, error))
      throw Failure{E_INVALIDARG, L"The file '" + textOf(from) + L"' cannot be copied onto itself."};
    StagedFolder staged(textOf(to.has_parent_path() ? to.parent_path() : "."));
    const fs::path copy = toSystemPath(staged.path()) / to.filename();
    if (isDatabase(textOf(from)))
      copyDatabase(from, copy);
    else
      fs::copy_file(from, copy);
    if (isDatabase(textOf(to))) clearPlaceOfDatabase(textOf(to));
    fs::rename(copy, to);
  });
}

void clearPlaceOfDatabase(std::wstring_view file) {
  const fs::path place = toSystemPath(file);
  if (fs::is_regular_file(place)) {
    const Failure inUse{E_ACCESSDENIED, L"'" + textOf(place) + L"' is in use."};
    if (isWorkspaceOpen(textOf(place))) throw inUse;
    try {
      // Only who is alone with a file can take it out of this mode.
      if (!store::Database(textOf(place), store::Database::Mode::open).tryRun("PRAGMA journal_mode = DELETE"))
        throw inUse;
    } catch (const Failure& failure) {
      if (failure.code != STG_E_INVALIDHEADER) throw;
    }
  }
  for (const std::wstring_view ending : kSideEndings) fs::remove(place.string() + toUtf8(ending));
}

}  // namespace qiro
