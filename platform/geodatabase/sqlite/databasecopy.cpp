// Copies of a whole database, which others may be writing meanwhile.
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <memory>
#include <optional>
#include <system_error>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/randomfile.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/filerights.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr std::int64_t kPlaceOfLog = 18;    // in the head: two bytes, 1 for none
constexpr std::int64_t kPart = 8 << 20;     // bytes between two questions whether to go on
constexpr std::int64_t kPiece = 128 << 10;  // stays in a core's cache; larger ones can take ten times as long

void copyPages(sqlite3* from, sqlite3* to, const std::wstring& file) {
  sqlite3_backup* const backup = sqlite3_backup_init(to, "main", from, "main");
  if (!backup) throwSqliteFailure(to, sqlite3_errcode(to), file);
  sqlite3_backup_step(backup, -1);
  if (const int result = sqlite3_backup_finish(backup); result != SQLITE_OK)
    throwSqliteFailure(to, result, file);
}

// For those who may use the original.
void makeFile(const std::wstring& original, const std::wstring& copy) {
  std::error_code missing;
  const auto rights = rightsOf(std::filesystem::canonical(toUtf8(original), missing));
  if (!rights) return;
  const int made = makeFileForCopy(toUtf8(copy), *rights);
  if (made >= 0) ::close(made);
}

// While it lives, all that a connection reads is of one state, whoever writes meanwhile.
class Reading {
 public:
  explicit Reading(Database& database, sqlite3* handle) : handle_(handle) {
    database.run("BEGIN");
    try {
      database.run("SELECT 1 FROM sqlite_schema");  // only now others are kept from changing the file
    } catch (...) {
      end();
      throw;
    }
  }
  ~Reading() { end(); }
  Reading(const Reading&) = delete;
  Reading& operator=(const Reading&) = delete;

 private:
  void end() { sqlite3_exec(handle_, "ROLLBACK", nullptr, nullptr, nullptr); }
  sqlite3* handle_;
};

void copyPages(sqlite3* from, const std::wstring& to) {
  constexpr int part = 4096;
  sqlite3* copy = nullptr;
  int result = sqlite3_open_v2(toUtf8(to).c_str(), &copy, SQLITE_OPEN_READWRITE, nullptr);
  const std::unique_ptr<sqlite3, int (*)(sqlite3*)> close(copy, sqlite3_close);
  // Nobody needs half a copy: it is synced once, when it is whole.
  if (result == SQLITE_OK)
    result =
        sqlite3_exec(copy, "PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF", nullptr, nullptr, nullptr);
  if (result != SQLITE_OK) throwSqliteFailure(copy, result, to);
  std::unique_ptr<sqlite3_backup, int (*)(sqlite3_backup*)> backup(
      sqlite3_backup_init(copy, "main", from, "main"), sqlite3_backup_finish);
  if (!backup) throwSqliteFailure(copy, sqlite3_errcode(copy), to);
  result = sqlite3_backup_step(backup.get(), part);
  RunningSteps steps(1 + sqlite3_backup_remaining(backup.get()) / part);
  for (; result == SQLITE_OK; result = sqlite3_backup_step(backup.get(), part)) steps.step();
  result = sqlite3_backup_finish(backup.release());
  if (result != SQLITE_OK) throwSqliteFailure(nullptr, result, to);
}

// Has the disk begin with what is written of a long copy. That alone takes a fifth as long as the copying, so
// a thread does it meanwhile, which knows nothing but the copy's file.
class SavedAlong {
 public:
  explicit SavedAlong(RandomFile& copy) : copy_(copy) {
    try {
      thread_ = std::thread([this] { saveOn(); });
    } catch (const std::system_error&) {
      // The user has no more threads: then all is saved with the file.
    }
  }
  ~SavedAlong() {
    upTo(kEnd);
    if (thread_.joinable()) thread_.join();
  }
  SavedAlong(const SavedAlong&) = delete;
  SavedAlong& operator=(const SavedAlong&) = delete;

  void upTo(std::int64_t written) {
    written_ = written;
    written_.notify_one();
  }

 private:
  static constexpr std::int64_t kEnd = -1;  // the rest is saved with the file

  void saveOn() {
    for (std::int64_t saved = 0, written; true; saved = written) {
      written_.wait(saved);
      if ((written = written_) == kEnd) return;
      copy_.beginSaving(saved, written - saved);
    }
  }

  RandomFile& copy_;
  std::atomic<std::int64_t> written_ = 0;
  std::thread thread_;
};

}  // namespace

void Database::copyTo(const std::wstring& file) {
  RunningTracker::goOn();
  const auto lock = guard();
  needOwnConnection();
  makeFile(file_, file);
  RandomFile copy(file, RandomFile::Mode::create);
  fill(copy);
  if (forks_)
    copy.write(kPlaceOfLog, std::string(2, 1));  // that the other file may have just now, and no copy
  if (!isAsOpened())
    throw Failure{HRESULT_FROM_WIN32(33),
                  L"The geodatabase '" + file_ + L"' was changed while it was copied."};
  copy.save();
}

// The file as it is goes much faster than its pages one by one.
void Database::fill(RandomFile& copy) {
  constexpr int attempts = 5;
  Database helper(file_, Mode::open);
  for (int i = 0; i < attempts; ++i) {
    const Reading state(*this, handle_);
    if (isFileWhole(helper)) return copyBytes(copy);
  }
  const Reading state(*this, handle_);
  copyPages(handle_, copy.path());
}

// Whether the file alone is the state that this connection reads. Then nobody changes it until that ends:
// without a log writers wait for readers; with one they write into the log, and what a reader must not see
// yet stays there.
//
// `helper` brings into the file what only the log has, which a connection that reads cannot do itself. That
// fails while others read an older state or write so fast that a newer one is there already.
bool Database::isFileWhole(Database& helper) {
  Statement journal = prepare("PRAGMA journal_mode");
  if (!journal.step() || journal.text(0) != L"wal") return true;
  int logged = -1, moved = -1;  // pages
  const int result =
      sqlite3_wal_checkpoint_v2(helper.handle_, "main", SQLITE_CHECKPOINT_PASSIVE, &logged, &moved);
  return result == SQLITE_OK && logged >= 0 && logged == moved;
}

// Reads by SQLite's own handle, which knows that nobody changes the file meanwhile.
void Database::copyBytes(RandomFile& copy) {
  Statement length =
      prepare("SELECT page_count * page_size FROM temp.pragma_page_count, temp.pragma_page_size");
  length.step();
  const std::int64_t size = length.integer(0);
  sqlite3_file* file = nullptr;
  sqlite3_file_control(handle_, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  const auto bytes = std::make_unique_for_overwrite<char[]>(kPiece);
  RunningSteps steps(static_cast<std::int32_t>(1 + size / kPart));
  std::optional<SavedAlong> saved;
  if (size > kPart) saved.emplace(copy);
  for (std::int64_t at = 0; at < size;) {
    const auto piece = std::min(kPiece, size - at);
    const int result = file->pMethods->xRead(file, bytes.get(), static_cast<int>(piece), at);
    if (result != SQLITE_OK) throwSqliteFailure(nullptr, result, file_);
    copy.write(at, {bytes.get(), static_cast<std::size_t>(piece)});
    at += piece;
    if (at % kPart != 0 && at != size) continue;
    if (saved) saved->upTo(at);
    steps.step();
  }
}

void Database::fillFrom(Database& other) {
  const auto lock = guard();
  const auto othersLock = other.guard();
  if (sqlite3_get_autocommit(other.handle_)) return copyPages(other.handle_, handle_, file_);
  // One that is being written cannot be copied, but written down as it is.
  sqlite3_int64 size = 0;
  unsigned char* const bytes = sqlite3_serialize(other.handle_, "main", &size, 0);
  if (!bytes) throwSqliteFailure(other.handle_, SQLITE_NOMEM, file_);
  sqlite3* opened = nullptr;
  const int result = sqlite3_open(":memory:", &opened);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> written(opened, sqlite3_close);
  if (result != SQLITE_OK) {
    sqlite3_free(bytes);
    throwSqliteFailure(opened, result, file_);
  }
  const int taken = sqlite3_deserialize(opened, "main", bytes, size, size, SQLITE_DESERIALIZE_FREEONCLOSE);
  if (taken != SQLITE_OK) throwSqliteFailure(opened, taken, file_);
  copyPages(opened, handle_, file_);
}

}  // namespace qiro::store
