#include "platform/geodatabase/sqlite/gatheredlog.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/geodatabase/sqlite/ownmethods.h"

namespace qiro::store {
namespace {

constexpr sqlite3_int64 kHead = 24;  // before each page in the log
constexpr int kHeadOfLog = 32;       // before all pages

class Log final : public OwnMethods<sqlite3_io_methods>, public GatheredLog {
 public:
  Log(sqlite3_file* itself, bool isMade, GatheredLog*& place, std::function<bool()> isUntouched);

  int write(const void* data, int count, sqlite3_int64 offset);
  int read(void* data, int count, sqlite3_int64 offset);
  int flush();
  int sync(int flags);
  void drop() override { size_ = 0, failure_ = SQLITE_OK; }
  void copies(bool begins) override { size_ = 0, isCopied_ = begins; }

 private:
  int readAhead(void* data, int count, sqlite3_int64 offset);
  bool holds(sqlite3_int64 offset, int count) const {
    return offset >= start_ && offset + count <= start_ + static_cast<sqlite3_int64>(size_);
  }

  static constexpr std::size_t kRoom = 1 << 17;

  sqlite3_file* const file_;
  GatheredLog*& place_;
  const std::function<bool()> isUntouched_;
  std::unique_ptr<char[]> bytes_{new char[kRoom]};  // that wait to be written, or were read ahead
  std::size_t size_ = 0;
  sqlite3_int64 start_ = 0;       // of them in the file
  sqlite3_int64 end_ = -1;        // of what was asked for last
  bool isHeadLast_ = false;       // the head of a page was written last
  bool endsTransaction_ = false;  // that page
  bool isCopied_ = false;
  bool isMade_;
  bool isNew_ = false;       // and nobody has written before the last call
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

// An old log that is begun anew must not be read on behind its new beginning, so SQLite waits for the disk there. In a new
// one nothing counts without its beginning.
int Log::sync(int flags) {
  const int result = flush();
  return result != SQLITE_OK || std::exchange(isNew_, false) ? result : system.xSync(file_, flags);
}

// New pages follow each other, each behind its head. Whatever else is written goes to the system at once.
int Log::write(const void* data, int count, sqlite3_int64 offset) {
  isNew_ = std::exchange(isMade_, false) && offset == 0 && count == kHeadOfLog && isUntouched_();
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

Log::Log(sqlite3_file* itself, bool isMade, GatheredLog*& place, std::function<bool()> isUntouched)
    : OwnMethods(*itself->pMethods),
      file_(itself),
      place_(place),
      isUntouched_(std::move(isUntouched)),
      isMade_(isMade) {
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
  xSync = [](sqlite3_file* file, int flags) { return of<Log>(file).sync(flags); };
  xFileSize = [](sqlite3_file* file, sqlite3_int64* size) {
    const int result = of<Log>(file).flush();
    return result == SQLITE_OK ? of<Log>(file).system.xFileSize(file, size) : result;
  };
  xClose = [](sqlite3_file* file) {
    const std::unique_ptr<Log> log(&of<Log>(file));
    log->place_ = nullptr;
    return log->system.xClose(file);
  };
}

}  // namespace

void GatheredLog::begin(sqlite3_file* opened, bool isMade, GatheredLog*& place,
                        std::function<bool()> isUntouched) {
  auto* const log = new Log(opened, isMade, place, std::move(isUntouched));
  opened->pMethods = log;
  place = log;
}

}  // namespace qiro::store
