/*
 * Copies and moves files, folders and databases, and rewrites the notes kept in a geodatabase.
 * Copies are built in a staged folder first and get their final place only when complete, so a
 * failure while copying leaves nothing half done under the target's name. Databases go through the
 * database engine, other files are copied plainly, and the files beside a database are not copied
 * on their own. File system errors inside the copying functions become a Failure that names the
 * source and target of the whole job.
 */
#include "platform/geodatabase/filecopy.h"

#include <algorithm>
#include <filesystem>
#include <memory>

#include "platform/com/answer.h"
#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/os/folderreading.h"
#include "platform/os/stagedfolder.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

std::wstring textOf(const fs::path& path) { return fromUtf8(path.string()); }

std::error_code copyWithTime(const fs::path& from, const fs::path& to) {
  const std::error_code error = copyPlainFile(from, to);
  if (!error) keepTime(from, to);
  return error;
}

// The text of the exception is empty because orSayWhy builds its message from the error code
// alone.
void copyOrThrow(const fs::path& from, const fs::path& to) {
  if (const std::error_code error = copyWithTime(from, to)) throw fs::filesystem_error("", from, to, error);
}

void copyDatabase(const fs::path& from, const fs::path& to) {
  try {
    // Read through the engine rather than byte by byte, since changes that are committed may still
    // lie in a file beside the database.
    store::Database(textOf(from), store::Database::Mode::open).copyTo(textOf(to));
    keepTime(from, to);
  } catch (const Failure& failure) {
    // The name alone makes no database.
    if (failure.code != STG_E_INVALIDHEADER || isWorkspaceOpen(textOf(from))) throw;
    // Removes what the first attempt may have left, so that the plain copy starts from nothing.
    fs::remove(to);
    copyOrThrow(from, to);
  }
}

// Goes through a folder and all below it.
class FolderCopy {
 public:
  // `takes` is held by reference and must outlive the copy; an empty one takes everything.
  FolderCopy(const fs::path& from, const TakesEntry& takes) : from_(from), takes_(takes) {}

  void run(const fs::path& to) {
    to_ = to;
    copyEntries(from_, to);
  }

 private:
  // Databases first: what their rows need in the folder is there by then, and none of it goes while somebody
  // copies.
  void copyEntries(const fs::path& from, const fs::path& to) {
    const FolderReading reading(from);
    fs::create_directory(to, from);  // with its rights
    // A source folder without write permission would otherwise give a copy that cannot be filled:
    // rights of 0555 become 0755.
    fs::permissions(to, fs::perms::owner_all, fs::perm_options::add);
    // Canonical paths, so that isOpen recognises a folder that is reached again through a link.
    open_.push_back(fs::canonical(from));
    open_.push_back(fs::canonical(to));
    for (const bool databases : {true, false}) {
      for (const auto& entry : fs::directory_iterator(from)) {
        RunningTracker::goOn();
        const fs::path name = entry.path().filename();
        // takes_ gets the source path and the place below the root of the copy: with to_ '/t/copy'
        // and `to` '/t/copy/a', the entry 'x.txt' is asked for as 'a/x.txt'. A folder that is
        // refused takes all below it along. Each entry fits just one of the two passes.
        if (isDatabaseFile(textOf(name)) == databases && !HiddenFolder::isHolder(name) &&
            (!takes_ || takes_(entry.path(), (to / name).lexically_relative(to_))))
          copyEntry(entry, to / name);
      }
    }
    if (isGeodatabaseFolder(textOf(from))) requireWholeOnDisk(to);
    open_.resize(open_.size() - 2);
  }

  void copyEntry(const fs::directory_entry& entry, const fs::path& target) {
    const std::wstring name = textOf(target.filename());
    // Links are tested first, because is_directory and is_regular_file follow them. A link stays a
    // link when it leads nowhere or lies in a geodatabase; elsewhere its contents are copied. A
    // link back to a folder that is being copied matches no branch and is left out, which keeps
    // the descent from running in circles.
    if (entry.is_symlink() && (!entry.exists() || isInGeodatabase()))
      copyLink(entry.path(), target);
    else if (entry.is_directory() && !isOpen(entry.path()))
      copyEntries(entry.path(), target);
    else if (entry.is_regular_file() && isDatabaseFile(name))
      copyDatabase(entry.path(), target);
    else if (entry.is_regular_file() && !isBesideDatabase(name))
      copyFileIfThere(entry.path(), target);
  }

  // What it leads to comes along when it lies in the folder too.
  void copyLink(const fs::path& link, const fs::path& target) const {
    fs::copy_symlink(link, target);
    const fs::path from = fs::canonical(from_), place = fs::weakly_canonical(link);
    // Paths are compared part by part, not as text: with the source '/d/a', a place in '/d/ab' is
    // outside and is reported as a loss.
    if (std::ranges::mismatch(from, place).in1 != from.end())
      Losses::missing({L"the data that the link '" + textOf(link.filename()) + L"' leads to"});
  }

  bool isInGeodatabase() const {
    // Looks at all folders on the way down, so links deep below a geodatabase count as inside it
    // too.
    return std::ranges::any_of(open_,
                               [](const fs::path& folder) { return isGeodatabaseFolder(textOf(folder)); });
  }
  bool isOpen(const fs::path& folder) const { return std::ranges::count(open_, fs::canonical(folder)) > 0; }

  fs::path from_, to_;
  const TakesEntry& takes_;
  std::vector<fs::path> open_;  // the folders that are being copied, each with its copy
};

// For '/a/b/' filename() is empty and parent_path() is '/a/b'; without this step the copy would
// have no name and the wrong parent.
fs::path withoutLastSeparator(const fs::path& path) {
  return path.has_filename() ? path : path.parent_path();
}

// A Failure from within passes unchanged; only file system errors are reworded.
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
  const std::error_code error = copyWithTime(from, to);
  // A file may vanish between the listing and its copying, and is then passed over. The same error
  // with the source still there concerns the target, and is thrown.
  if (error && (error != std::errc::no_such_file_or_directory || fs::exists(from)))
    throw fs::filesystem_error("", from, to, error);
}

void requireWholeOnDisk(const fs::path& geodatabase) {
  // The folder itself is in the list, along with the regular files directly in it; subfolders are
  // not entered.
  std::vector<std::wstring> files = {textOf(geodatabase)};
  for (const auto& entry : fs::directory_iterator(geodatabase))
    if (entry.is_regular_file()) files.push_back(textOf(entry.path()));
  requireSaved(files);
}

void refuseCopyIntoItself(std::wstring_view source, std::wstring_view folder) {
  const fs::path from = fs::weakly_canonical(toSystemPath(source)),
                 to = fs::weakly_canonical(toSystemPath(folder));
  // All parts of the source matched, so the folder is the source or lies below it: '/d/a/b' is
  // refused for '/d/a', '/d/ab' is not.
  if (std::ranges::mismatch(from, to).in1 == from.end())
    throw Failure{E_INVALIDARG, L"'" + std::wstring(source) + L"' cannot be copied into itself."};
}

void copyFolder(std::wstring_view source, std::wstring_view target, const TakesEntry& takes) {
  const fs::path from = withoutLastSeparator(toSystemPath(source)),
                 to = withoutLastSeparator(toSystemPath(target));
  const fs::path folder = to.has_parent_path() ? to.parent_path() : ".";
  orSayWhy(from, to, [&] {
    if (fs::exists(to)) throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(to) + L"' exists already."};
    refuseCopyIntoItself(textOf(from), textOf(folder));
    StagedFolder staged(textOf(folder));
    const Losses losses(textOf(from));
    FolderCopy(from, takes).run(toSystemPath(staged.path()) / to.filename());
    // Reached only when the whole copy has succeeded.
    staged.moveOut();
  });
}

namespace {

// Goes through the entries of a folder and the places in another one that they would have. Folders that are
// in both become one; anything else whose name is there is `taken`.
void mergeEntries(const fs::path& from, const fs::path& to,
                  const std::function<void(const fs::path&, const fs::path&, bool taken)>& onEntry) {
  // Listed before the first call, because onEntry may move entries out of the folder, and a
  // directory iterator need not cope with that.
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(from)) entries.push_back(entry.path());
  for (const fs::path& entry : entries) {
    const fs::path target = to / entry.filename();
    // symlink_status does not follow links, so a link that leads nowhere also takes its name.
    const bool taken = fs::exists(fs::symlink_status(target));
    if (taken && fs::is_directory(fs::symlink_status(entry)) && fs::is_directory(target))
      mergeEntries(entry, target, onEntry);
    else
      onEntry(entry, target, taken);
  }
}

}  // namespace

void copyFolderInto(std::wstring_view source, std::wstring_view folder, SameNames taken,
                    const TakesEntry& takes) {
  const fs::path from = withoutLastSeparator(toSystemPath(source)),
                 to = withoutLastSeparator(toSystemPath(folder));
  orSayWhy(from, to, [&] {
    refuseCopyIntoItself(textOf(from), textOf(to));
    StagedFolder staged(textOf(to));
    const fs::path copy = toSystemPath(staged.path()) / "copy";
    const TakesEntry free = [&](const fs::path& entry, const fs::path& below) {
      // With `keep`, files whose names are there are not even copied to the staged folder. Folders
      // still pass, so that what is new in them can join the existing ones.
      const bool isThere = taken == SameNames::keep && !fs::is_directory(entry) && fs::exists(to / below);
      return !isThere && (!takes || takes(entry, below));
    };
    FolderCopy(from, free).run(copy);
    // A first walk that changes nothing: with `refuse`, a name found taken ends the job before any
    // entry is placed.
    mergeEntries(copy, to, [&](const fs::path&, const fs::path& target, bool isTaken) {
      if (isTaken && taken == SameNames::refuse)
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(target) + L"' exists already."};
    });
    std::vector<fs::path> placed;
    try {
      mergeEntries(copy, to, [&](const fs::path& entry, const fs::path& target, bool isTaken) {
        const std::error_code error = isTaken ? std::error_code() : StagedFolder::place(entry, target);
        // Somebody else was faster.
        if (isTaken || (error == std::errc::file_exists && taken == SameNames::keep)) return;
        if (error) throw fs::filesystem_error("", entry, target, error);
        // Only what this call has placed is taken back after a failure. If 'a' was there and 'a/x'
        // and 'b' were placed, those two go and 'a' stays. Errors in removing are ignored, so the
        // first failure is the one told.
        placed.push_back(target);
      });
    } catch (...) {
      std::error_code ignored;
      for (const fs::path& each : placed) fs::remove_all(each, ignored);
      throw;
    }
  });
}

void copyFile(std::wstring_view source, std::wstring_view target) {
  std::error_code error;
  const fs::path from = toSystemPath(source), to = placeToWrite(toSystemPath(target), error);
  orSayWhy(from, to, [&] {
    // Checked in here rather than where it arose, so that orSayWhy words it.
    if (error) throw fs::filesystem_error("", from, to, error);
    // This overload does not throw when the target is missing; what it leaves in `error` is
    // overwritten by takePlace.
    if (fs::equivalent(from, to, error))
      throw Failure{E_INVALIDARG, L"The file '" + textOf(from) + L"' cannot be copied onto itself."};
    StagedFolder staged(textOf(to.has_parent_path() ? to.parent_path() : "."));
    const fs::path copy = toSystemPath(staged.path()) / to.filename();
    if (isDatabaseFile(textOf(from)))
      copyDatabase(from, copy);
    else
      copyOrThrow(from, copy);
    // Done only once the copy is complete, so a failed copy leaves the old database untouched.
    // Files left beside the old one could otherwise be read as part of the new one.
    if (isDatabaseFile(textOf(to))) clearPlaceOfDatabase(textOf(to));
    if ((error = takePlace(copy, to))) throw fs::filesystem_error("", from, to, error);
  });
}

namespace {

// Null for another kind of file.
std::unique_ptr<store::Database> databaseIn(const fs::path& file) {
  try {
    // A missing file gives null as well.
    if (fs::exists(file)) return std::make_unique<store::Database>(textOf(file), store::Database::Mode::open);
  } catch (const Failure& failure) {
    if (failure.code != STG_E_INVALIDHEADER) throw;
  }
  return nullptr;
}

struct ColumnOfNotes {
  const char *table, *column;
};
// These names are joined into the SQL text, since tables and columns cannot be bound as
// parameters.
constexpr ColumnOfNotes kNotes[] = {
    {"gpkg_metadata", "metadata"}, {"gpkg_contents", "description"}, {"gpkg_data_columns", "description"}};

struct ChangedNote {
  ColumnOfNotes place;
  std::int64_t row;
  std::wstring text;
};

std::vector<ChangedNote> changedNotes(store::Database& database, const ChangeOfNote& change) {
  std::vector<ChangedNote> result;
  for (const ColumnOfNotes& place : kNotes) {
    // A geodatabase need not have all of these tables.
    if (!database.hasTable(place.table)) continue;
    // The condition passes over NULL as well as empty text, for a comparison with NULL is not
    // true.
    store::Statement row = database.prepare(std::string("SELECT rowid, ") + place.column + " FROM " +
                                            place.table + " WHERE " + place.column + " <> ''");
    while (row.step())
      if (std::wstring text = change(row.text(1)); text != row.text(1))
        result.push_back({place, row.integer(0), std::move(text)});
  }
  return result;
}

}  // namespace

bool changeNotes(std::wstring_view geodatabase, const ChangeOfNote& change) {
  const fs::path path = toSystemPath(geodatabase);
  const auto opened = databaseIn(fs::is_directory(path) ? path / "geodatabase.gpkg" : path);
  if (!opened) return false;
  const std::vector<ChangedNote> changed = changedNotes(*opened, change);
  // True tells that there is a database, not that a note was changed; nothing is written in this
  // case.
  if (changed.empty()) return true;
  // secure_delete overwrites removed content with zeros, and IMMEDIATE takes the write lock before
  // the first update.
  opened->run("PRAGMA secure_delete = ON; BEGIN IMMEDIATE");
  for (const auto& [place, row, text] : changed)
    opened->prepare(std::string("UPDATE ") + place.table + " SET " + place.column + " = ? WHERE rowid = ?")
        .bind(1, text)
        .bind(2, row)
        .run();
  // The checkpoint must follow the COMMIT, as it cannot run inside the transaction; TRUNCATE also
  // empties the log.
  opened->run("COMMIT; PRAGMA wal_checkpoint(TRUNCATE)");  // else the old ones stay in the file itself
  return true;
}

void clearPlaceOfDatabase(std::wstring_view file) {
  const fs::path place = toSystemPath(file);
  if (fs::is_regular_file(place)) {
    const Failure inUse{E_ACCESSDENIED, L"'" + textOf(place) + L"' is in use."};
    if (isWorkspaceOpen(textOf(place))) throw inUse;
    try {
      // Tests for other users without waiting: leaving WAL mode and the exclusive lock both fail
      // while another connection is using the database. The transaction changes nothing.
      constexpr const char* alone =
          "PRAGMA busy_timeout = 0; PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE; ROLLBACK";
      if (!store::Database(textOf(place), store::Database::Mode::open).tryRun(alone)) throw inUse;
    } catch (const Failure& failure) {
      if (failure.code != STG_E_INVALIDHEADER) throw;
    }
  }
  // Runs even without a main file, for leftovers may lie there alone; removing a missing file is
  // no error. The main file itself stays.
  for (const wchar_t* const ending : formatOf(file).beside) fs::remove(place.string() + toUtf8(ending));
}

void moveDatabase(std::wstring_view from, std::wstring_view to) {
  const fs::path source = toSystemPath(from), target = toSystemPath(to);
  if (fs::exists(target)) throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(target) + L"' exists already."};
  // The target does not exist here, so this only removes leftovers that would attach themselves to
  // the moved database.
  clearPlaceOfDatabase(textOf(target));
  fs::rename(source, target);
  for (const wchar_t* const ending : formatOf(from).beside) {
    const fs::path part = source.string() + toUtf8(ending);
    // The files beside it must take the new name too, or the database would be parted from changes
    // still held in them.
    if (fs::exists(part)) fs::rename(part, target.string() + toUtf8(ending));
  }
}

}  // namespace qiro
