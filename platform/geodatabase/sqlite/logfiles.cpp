// Each open file of SQLite is a set of functions and what they know. Those of a database and of its log are
// exchanged here for a few of ours, which call them.
//
// What waits in a log never counts yet: the page that ends a transaction goes to the system with all before
// it, and its failure is SQLite's to tell. What is left of a transaction that was undone is dropped while
// nobody else may write.
#include "platform/geodatabase/sqlite/logfiles.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/geodatabase/sqlite/undofile.h"

namespace qiro::store {
namespace {

constexpr sqlite3_int64 kHead = 24;  // before each page in the log
constexpr std::size_t kRoom = 1 << 17;

struct OwnMethods : sqlite3_io_methods {
  explicit OwnMethods(const sqlite3_io_methods& its) : sqlite3_io_methods(its), system(its) {}
  const sqlite3_io_methods& system;
};

template <class Methods>
Methods& of(sqlite3_file* file) {
  return *static_cast<Methods*>(const_cast<sqlite3_io_methods*>(file->pMethods));
}

struct Log;

struct DatabaseFile : OwnMethods {
  explicit DatabaseFile(const sqlite3_io_methods& its);
  Log* log = nullptr;
};

struct Log : OwnMethods {
  Log(sqlite3_file* itself, DatabaseFile& database);

  int write(const void* data, int count, sqlite3_int64 offset);
  int read(void* data, int count, sqlite3_int64 offset);
  int flush();
  void drop() { size_ = 0, failure_ = SQLITE_OK; }
  // While a checkpoint copies pages from here into the database they stay as they are.
  void copies(bool begins) { size_ = 0, isCopied_ = begins; }

  DatabaseFile& database;

 private:
  int readAhead(void* data, int count, sqlite3_int64 offset);
  bool holds(sqlite3_int64 offset, int count) const {
    return offset >= start_ && offset + count <= start_ + static_cast<sqlite3_int64>(size_);
  }

  sqlite3_file* file_;
  std::unique_ptr<char[]> bytes_{new char[kRoom]};  // that wait to be written, or were read ahead
  std::size_t size_ = 0;
  sqlite3_int64 start_ = 0;       // of them in the file
  sqlite3_int64 end_ = -1;        // of what was asked for last
  bool isHeadLast_ = false;       // the head of a page was written last
  bool endsTransaction_ = false;  // that page
  bool isCopied_ = false;
  int failure_ = SQLITE_OK;  // something of this transaction is lost: it cannot end well
  sqlite3_int64 lost_ = 0;   // from here on, then
};

int Log::flush() {
  const int count = static_cast<int>(std::exchange(size_, 0));
  if (count > 0 && failure_ == SQLITE_OK) {
    failure_ = system.xWrite(file_, bytes_.get(), count, start_);
    lost_ = start_;
  }
  return failure_;
}

// New pages follow each other, each behind its head. Whatever else is written goes to the system at once.
int Log::write(const void* data, int count, sqlite3_int64 offset) {
  const bool isPage = std::exchange(isHeadLast_, false) && offset == end_;
  const bool isHead = !isPage && count == kHead && offset == end_;
  end_ = offset + count;
  if (!isPage && !isHead) return flush() == SQLITE_OK ? system.xWrite(file_, data, count, offset) : failure_;

  const auto length = static_cast<std::size_t>(count);
  if (size_ + length > kRoom && flush() != SQLITE_OK) return failure_;
  if (size_ == 0) start_ = offset;
  std::memcpy(bytes_.get() + size_, data, length);
  size_ += length;
  if (isPage) return endsTransaction_ ? flush() : failure_;
  // The last page of a transaction tells the size of the database.
  constexpr unsigned char none[4] = {};
  endsTransaction_ = std::memcmp(static_cast<const char*>(data) + 4, none, sizeof none) != 0;
  isHeadLast_ = true;
  return failure_;
}

int Log::read(void* data, int count, sqlite3_int64 offset) {
  if (isCopied_) return readAhead(data, count, offset);
  const bool waits = offset + count > start_ && offset < start_ + static_cast<sqlite3_int64>(size_);
  end_ = -1;  // what is written next may stand anywhere
  if (size_ > 0 && waits) flush();
  if (failure_ != SQLITE_OK && offset + count > lost_) return failure_;  // what stands there is of earlier
  return system.xRead(file_, data, count, offset);
}

int Log::readAhead(void* data, int count, sqlite3_int64 offset) {
  const bool follows = offset == std::exchange(end_, offset + count) + kHead;
  if (!holds(offset, count) && follows) {
    sqlite3_int64 length = 0;
    if (const int result = system.xFileSize(file_, &length); result != SQLITE_OK) return result;
    start_ = offset;
    size_ = static_cast<std::size_t>(std::clamp<sqlite3_int64>(length - offset, 0, kRoom));
    const int result = system.xRead(file_, bytes_.get(), static_cast<int>(size_), offset);
    if (result != SQLITE_OK) size_ = 0;
  }
  if (!holds(offset, count)) return system.xRead(file_, data, count, offset);
  std::memcpy(data, bytes_.get() + (offset - start_), static_cast<std::size_t>(count));
  return SQLITE_OK;
}

Log::Log(sqlite3_file* itself, DatabaseFile& its)
    : OwnMethods(*itself->pMethods), database(its), file_(itself) {
  xWrite = [](sqlite3_file* file, const void* data, int count, sqlite3_int64 offset) {
    return of<Log>(file).write(data, count, offset);
  };
  xRead = [](sqlite3_file* file, void* data, int count, sqlite3_int64 offset) {
    return of<Log>(file).read(data, count, offset);
  };
  xTruncate = [](sqlite3_file* file, sqlite3_int64 size) {
    const int result = of<Log>(file).flush();
    return result == SQLITE_OK ? of<Log>(file).system.xTruncate(file, size) : result;
  };
  xSync = [](sqlite3_file* file, int flags) {
    const int result = of<Log>(file).flush();
    return result == SQLITE_OK ? of<Log>(file).system.xSync(file, flags) : result;
  };
  xFileSize = [](sqlite3_file* file, sqlite3_int64* size) {
    const int result = of<Log>(file).flush();
    return result == SQLITE_OK ? of<Log>(file).system.xFileSize(file, size) : result;
  };
  xClose = [](sqlite3_file* file) {
    const std::unique_ptr<Log> log(&of<Log>(file));
    log->database.log = nullptr;
    return log->system.xClose(file);
  };
}

int lockIndex(sqlite3_file* file, int first, int count, int flags) {
  const auto& database = of<DatabaseFile>(file);
  constexpr int writersLock = 0, givesBack = SQLITE_SHM_UNLOCK | SQLITE_SHM_EXCLUSIVE;
  if (database.log && first == writersLock && flags == givesBack) database.log->drop();
  return database.system.xShmLock(file, first, count, flags);
}

DatabaseFile::DatabaseFile(const sqlite3_io_methods& its) : OwnMethods(its) {
  xShmLock = lockIndex;
  xFileControl = [](sqlite3_file* file, int what, void* argument) {
    const auto& database = of<DatabaseFile>(file);
    if (database.log && (what == SQLITE_FCNTL_CKPT_START || what == SQLITE_FCNTL_CKPT_DONE))
      database.log->copies(what == SQLITE_FCNTL_CKPT_START);
    return database.system.xFileControl(file, what, argument);
  };
  xClose = [](sqlite3_file* file) {
    const std::unique_ptr<DatabaseFile> database(&of<DatabaseFile>(file));
    return database->system.xClose(file);
  };
}

sqlite3_vfs* systemFiles() {
  static sqlite3_vfs* const files = [] {
    sqlite3_vfs* const found = sqlite3_vfs_find(nullptr);
    lockByOpening(*found);
    return found;
  }();
  return files;
}

int openFile(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* result) {
  if (flags & SQLITE_OPEN_SUBJOURNAL) return keepUndoInMemory(file, flags), SQLITE_OK;
  const int opened = systemFiles()->xOpen(systemFiles(), name, file, flags, result);
  if (opened != SQLITE_OK) return opened;
  if (flags & SQLITE_OPEN_MAIN_DB) {
    file->pMethods = new DatabaseFile(*file->pMethods);
  } else if (flags & SQLITE_OPEN_WAL) {
    auto& database = of<DatabaseFile>(sqlite3_database_file_object(name));
    file->pMethods = database.log = new Log(file, database);
  }
  return SQLITE_OK;
}

}  // namespace

std::optional<std::uint32_t> transactionsInLog(sqlite3* database) {
  constexpr int kIndexPart = 32768;
  constexpr std::size_t kCounter = 8;  // behind the version of the index
  sqlite3_file* file = nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  const bool isOurs = file && file->pMethods && file->pMethods->xShmLock == lockIndex;
  if (!isOurs || !of<DatabaseFile>(file).log) return {};
  volatile void* index = nullptr;
  if (file->pMethods->xShmMap(file, 0, kIndexPart, 0, &index) != SQLITE_OK || !index) return {};
  return *reinterpret_cast<volatile std::uint32_t*>(static_cast<volatile char*>(index) + kCounter);
}

const char* filesWithGatheredLogs() {
  static sqlite3_vfs files = [] {
    sqlite3_vfs own = *systemFiles();
    own.zName = "qiro";
    own.xOpen = openFile;
    return own;
  }();
  static const int registered = sqlite3_vfs_register(&files, 0);
  return registered == SQLITE_OK ? files.zName : nullptr;
}

}  // namespace qiro::store
