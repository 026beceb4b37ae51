/*
 * Holds a SQLite file in memory while its writes end within 4 MB, then moves it to a file of the
 * system. Each object is itself the table of methods that SQLite calls, so `pMethods` leads to the
 * bytes as well, and the functions in the table reach them through `of`. The first write past the
 * limit opens the system's file over the same sqlite3_file, whose own methods SQLite calls from
 * then on. An object closed before that may wait as the spare for the next open.
 */
#include "platform/geodatabase/sqlite/undofile.h"

#include <sqlite3.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

namespace qiro::store {
namespace {

constexpr sqlite3_int64 kRoom = 4 << 20;

class UndoFile : public sqlite3_io_methods {
 public:
  static UndoFile* open(int flags);

 private:
  UndoFile();
  static void end(UndoFile* file);
  static UndoFile& of(sqlite3_file* file) {
    return *static_cast<UndoFile*>(const_cast<sqlite3_io_methods*>(file->pMethods));
  }
  int write(const void* data, int count, sqlite3_int64 offset);
  int read(void* data, int count, sqlite3_int64 offset) const;
  int moveTo(sqlite3_file* file) const;

  std::vector<char> bytes_;
  int flags_ = 0;

  // The last one that ended waits here with its memory for the next: each statement may want one, and the system
  // would take the memory back and give it again every time.
  static constexpr std::size_t kMostKept = 1 << 20;
  static std::atomic<UndoFile*> spare_;
};
std::atomic<UndoFile*> UndoFile::spare_;

UndoFile* UndoFile::open(int flags) {
  // Takes the spare out in one step, so that two threads cannot get the same one.
  UndoFile* const spare = spare_.exchange(nullptr);
  UndoFile* const file = spare ? spare : new UndoFile;
  file->flags_ = flags;
  return file;
}

void UndoFile::end(UndoFile* file) {
  file->bytes_.clear();
  // The exchange leaves this one as the spare and yields the one before it, or null, to be
  // deleted. One with more than 1 MB of memory is deleted itself.
  delete (file->bytes_.capacity() > kMostKept ? file : spare_.exchange(file));
}

int UndoFile::write(const void* data, int count, sqlite3_int64 offset) {
  const auto end = static_cast<std::size_t>(offset + count);
  try {
    // Growing fills a gap before `offset` with zeros. A write within the old size leaves the size
    // as it is.
    if (end > bytes_.size()) bytes_.resize(end);
  } catch (const std::bad_alloc&) {
    return SQLITE_NOMEM;
  }
  std::memcpy(bytes_.data() + offset, data, static_cast<std::size_t>(count));
  return SQLITE_OK;
}

// What was never written reads as zeros.
int UndoFile::read(void* data, int count, sqlite3_int64 offset) const {
  // With 100 bytes here, a read of 40 at 80 copies 20, leaves 20 zeros and reports a short read.
  // At 200 the difference is negative and becomes 0.
  const auto there = std::clamp<sqlite3_int64>(static_cast<sqlite3_int64>(bytes_.size()) - offset, 0, count);
  std::memset(data, 0, static_cast<std::size_t>(count));
  if (there > 0) std::memcpy(data, bytes_.data() + offset, static_cast<std::size_t>(there));
  return there == count ? SQLITE_OK : SQLITE_IOERR_SHORT_READ;
}

// The system takes less than 128 KB at once.
int UndoFile::moveTo(sqlite3_file* file) const {
  constexpr std::size_t most = 1 << 16;
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  // This builds the system's own state in `file`, which needs the size that the default VFS asks
  // for, and replaces `pMethods`. The caller must hold this object by then.
  int result = system->xOpen(system, nullptr, file, flags_, nullptr);
  for (std::size_t done = 0; done < bytes_.size() && result == SQLITE_OK; done += most) {
    const auto count = static_cast<int>(std::min(most, bytes_.size() - done));
    result = file->pMethods->xWrite(file, bytes_.data() + done, count, static_cast<sqlite3_int64>(done));
  }
  return result;
}

UndoFile::UndoFile() : sqlite3_io_methods{} {
  // With version 1 SQLite does not look for the later methods, for shared memory and mapping,
  // which stay null.
  iVersion = 1;
  xWrite = [](sqlite3_file* file, const void* data, int count, sqlite3_int64 offset) {
    if (offset + count <= kRoom) return of(file).write(data, count, offset);
    std::unique_ptr<UndoFile> kept(&of(file));  // whose place the system's file takes
    const int result = kept->moveTo(file);
    // These are the system's methods by now. On return `kept` deletes this object, whose bytes
    // have all been copied.
    if (result == SQLITE_OK) return file->pMethods->xWrite(file, data, count, offset);
    // The statement fails, and is undone with what is here.
    if (file->pMethods) file->pMethods->xClose(file);
    // Without the release `kept` would delete the bytes that SQLite still has to read.
    file->pMethods = kept.release();
    return result;
  };
  xRead = [](sqlite3_file* file, void* data, int count, sqlite3_int64 offset) {
    return of(file).read(data, count, offset);
  };
  xTruncate = [](sqlite3_file* file, sqlite3_int64 size) {
    auto& bytes = of(file).bytes_;
    bytes.resize(std::min(bytes.size(), static_cast<std::size_t>(size)));
    return SQLITE_OK;
  };
  xFileSize = [](sqlite3_file* file, sqlite3_int64* size) {
    *size = static_cast<sqlite3_int64>(of(file).bytes_.size());
    return SQLITE_OK;
  };
  xClose = [](sqlite3_file* file) {
    end(&of(file));
    file->pMethods = nullptr;
    return SQLITE_OK;
  };
  // Nobody else ever sees it.
  xSync = [](sqlite3_file*, int) { return SQLITE_OK; };
  xLock = xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; };
  xCheckReservedLock = [](sqlite3_file*, int* isLocked) { return *isLocked = 0, SQLITE_OK; };
  xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; };
  xSectorSize = xDeviceCharacteristics = [](sqlite3_file*) { return 0; };
}

}  // namespace

void keepUndoInMemory(sqlite3_file* file, int flags) { file->pMethods = UndoFile::open(flags); }

}  // namespace qiro::store
