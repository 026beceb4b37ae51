// A connection to one SQLite file, and its prepared statements. Failures are thrown with words.
//
//   Statement count = database.prepare("SELECT count(*) FROM " + identifier(name) + " WHERE code = ?");
//   count.bind(1, Cell::of(std::int64_t{7}));
//   if (count.step()) return count.integer(0);
//
// Values are always bound, never written into the text of a statement; names go through identifier().
#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/geodatabase/store/onecall.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/os/filenumber.h"
#include "platform/os/writewatch.h"

struct sqlite3;
struct sqlite3_mutex;
struct sqlite3_stmt;

namespace qiro::store {

class FileUsers;
class RandomFile;

class Statement {
 public:
  Statement() = default;
  Statement(sqlite3_stmt* statement, const std::wstring* file) : statement_(statement), file_(file) {}
  Statement(Statement&& other) noexcept;
  Statement& operator=(Statement&& other) noexcept;
  ~Statement();
  explicit operator bool() const { return statement_ != nullptr; }
  bool is(const sqlite3_stmt* statement) const { return statement_ == statement; }

  // Parameters count from 1. Texts and bytes must stay until the statement is reset or bound anew.
  Statement& bind(int parameter, const Cell& value);
  Statement& bind(int parameter, std::int64_t value);
  Statement& bind(int parameter, double value);
  Statement& bind(int parameter, std::wstring_view text);  // copied
  // Goes to the next row; false at the end, where the statement is ready to run again.
  bool step();
  // Runs a statement that answers no rows, and makes it ready to run again.
  void run();
  void reset();

  // Each question about a column takes SQLite's lock. Who asks for many has it before: that costs less.
  std::unique_ptr<sqlite3_mutex, void (*)(sqlite3_mutex*)> lock() const;
  // Columns count from 0. Cells are good until the next step.
  Cell cell(int column) const;
  std::int64_t integer(int column) const;
  double real(int column) const;
  std::wstring text(int column) const;
  bool isNull(int column) const;

 private:
  sqlite3_stmt* statement_ = nullptr;
  const std::wstring* file_ = nullptr;
};

// The lock of a connection that several threads share. Its holder may take it again, and step aside.
class ConnectionLock {
 public:
  void lock() { mutex_.lock(), ++levels_; }
  bool try_lock() { return mutex_.try_lock() && ++levels_; }
  void unlock() { --levels_, mutex_.unlock(); }
  // Lets others have it until one of them passes on, or for so long, however often the holder has taken it.
  // What was read before may be old.
  void stepAside(std::chrono::milliseconds longest);
  void passOn() { passedOn_.notify_all(); }

 private:
  std::recursive_mutex mutex_;
  std::condition_variable_any passedOn_;
  int levels_ = 0;
};

// Rows that a writer keeps back, to write many with one statement. Nobody notices: before any other statement
// is prepared or run they are in their table.
class HeldRows {
 public:
  virtual void write() = 0;
  virtual void drop() noexcept = 0;

 protected:
  ~HeldRows() = default;
};

// Another one after each write to a file, by anybody.
struct WriteMark {
  bool isOfLog = false;
  std::array<unsigned char, 16> bytes{};
  friend bool operator==(const WriteMark&, const WriteMark&) = default;
};

// Where threads share a connection, the caller of what says "locked" holds its lock (`guard`). All else takes the lock by
// itself, as `prepare` does, or needs none.
class Database {
 public:
  enum class Mode { open, create, memory };

  // An existing file opens for reading alone when it cannot be written. A forked process leaves its parent's connection
  // alone, and opens one of its own when it needs one; what lies in memory it has for itself.
  Database(std::wstring file, Mode mode);
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  const std::wstring& file() const { return file_; }
  bool readOnly() const;

  Statement prepare(std::string_view sql);
  // As prepare, for a statement with a condition from a caller: it can only read.
  Statement prepareReading(std::string_view sql);
  void run(std::string_view sql);     // locked; one statement or several
  bool tryRun(std::string_view sql);  // locked; false when others stand in the way
  [[noreturn]] void refuse() const;   // locked; throws what SQLite said last
  bool hasTable(std::string_view name);
  // Locked. Also to other letters of its name.
  void renameTable(const std::string& name, const std::string& newName);
  // Locked. For steps that write the statements in SQLite's own schema, as its documentation describes.
  void writeSchema(const std::function<void()>& steps);

  // From here on `rows` may be kept back, until somebody else uses the connection. Then they are written, and
  // it holds them no longer.
  void hold(HeldRows& rows);                                         // locked
  bool holds(const HeldRows& rows) const { return held_ == &rows; }  // locked
  // For who runs a statement that was prepared before.
  void writeHeldRows();
  void dropHeldRows();

  // Several threads may share a connection: whoever keeps state beside it holds this meanwhile.
  [[nodiscard]] std::unique_lock<ConnectionLock> guard() const { return std::unique_lock(lock_); }
  // Empty while another thread has it.
  [[nodiscard]] std::unique_lock<ConnectionLock> tryGuard() const {
    return std::unique_lock(lock_, std::try_to_lock);
  }
  // For a holder that waits for other threads: they may need the connection to get on.
  void stepAside(std::chrono::milliseconds longest = std::chrono::milliseconds(1)) const {
    lock_.stepAside(longest);
  }
  // For a holder who has ended what they wait for.
  void passOn() const { lock_.passOn(); }

  // Writes all that is committed into a new file, also while others write, and sees it onto the disk. Not for
  // a connection in a transaction.
  void copyTo(const std::wstring& file);
  // All that another one has, also what it has not committed yet, in place of what this one has.
  void fillFrom(Database& other);

  // For a look at what strangers have written: from now on statements fail that would take long, all together, or
  // make long values.
  void limitWork();

  // From now on 64 MB of pages stay in memory: for writes all over the file, as an index gets them when rows
  // change. A pass over a table is faster with the 8 MB that a connection begins with.
  void keepManyPages();
  // Up to 256 MB as long as the returned object stands: for reading all rows of a table in an order in which they do
  // not lie, where each page is met again and again.
  std::shared_ptr<void> keepAllPages();

  std::int64_t lastId() const;  // locked
  int changes() const;          // locked
  bool inTransaction() const;
  // Others of this process wait for who goes on: see FileUsers.
  void goOn();                // locked
  void comeToEnd(bool does);  // locked
  void commit();              // locked; refused, and undone, when the file was moved or replaced meanwhile
  bool isWrittenOver();       // since the transaction began
  // Tables were changed here: what others write next may be a file without them.
  void forgetTables() { known_.version = kUnknown; }  // locked
  // A statement of a caller's may have done so, and have begun a transaction, nobody knows when.
  void forgetState() { begun_.reset(), forgetTables(); }  // locked

  // In a file with a log readers keep the state in which they began. `noteState`: the first one is about to begin.
  // `isBehind`: others have written since.
  void noteState();       // locked
  bool isBehind() const;  // locked
  // Between the two all is read in one state of the file. Without a log others can commit nothing meanwhile.
  void beginLook();                                            // locked
  void endLook();                                              // locked
  bool isLooking() const { return static_cast<bool>(look_); }  // locked
  // Another one after every change of rows, here or, once changesOfOthers has looked, by others. That a transaction is undone
  // is one, too (`noteUndone`).
  struct RowState {
    std::int64_t others = -1, own = -1;
    friend bool operator==(const RowState&, const RowState&) = default;
  };
  RowState rowState() const;
  void noteUndone() { ++ownChanges_; }  // locked

  // Whether others have changed tables or rows since the last call, in this order.
  struct Changes {
    bool tables = false, rows = false;
  };
  Changes changesOfOthers();
  std::int64_t schemaVersion();  // locked; another one after every change of tables, by whomever
  // Whether it was looked just now, where that is dear: good enough for what tables are, not for their rows.
  bool hasJustLooked() const { return lastLook_.isRecent(); }  // locked

  // Whether the file that was opened still lies under its name.
  bool isInPlace() const;
  // Whether the file came with a log (SQLite's "-wal"): readers go on there while somebody writes.
  bool keepsLog() const;
  // Between uses. Where a file has a log, its last connection brings that into it: so this one ends until it is needed again,
  // unless somebody keeps statements of it.
  void rest();
  // Whether somebody has rows to commit, and waits for those who read the file without a log.
  bool isAwaited() const;

  // A file in a folder where SQLite cannot keep its side files is read as if nobody wrote to it. What was
  // read counts while this says so; changesOfOthers opens the file again.
  bool isAsOpened() const;

 private:
  static constexpr std::size_t kFewPages = 8 << 20, kManyPages = 64 << 20, kAllPages = 256 << 20;
  void keepPages(std::size_t most);
  void fitPages();

  // How a file that nobody should change looked when it was opened.
  struct Look {
    std::int64_t size = -1, time = 0;
    bool hasLog = false;
    friend bool operator==(const Look&, const Look&) = default;
  };
  Look look() const;
  static constexpr std::int64_t kUnknown = -1;
  struct Schema {                     // that SQLite has read
    std::int64_t version = kUnknown;  // also when tables were changed here since
    std::size_t tables = 0;           // a sum over them
  };
  static int readSchema(sqlite3* handle, Schema& schema);
  static sqlite3* openHandle(const std::string& name, int flags, int& result, Schema& schema);
  void open(Mode mode);
  void openFile(Mode mode);
  void begin(Mode mode);
  void close();
  void refuseMoved();
  bool isParents() const;
  void leaveToParent();
  void needOwnConnection();
  bool isKept() const;
  std::int64_t readDataVersion();
  void lookForWrites();
  bool learnTables();  // whether they may be others than before
  Statement tryPrepareReading(std::string_view sql);
  void fill(RandomFile& copy);
  bool isFileWhole(Database& helper);
  void copyBytes(RandomFile& copy);
  static int authorize(void* self, int action, const char* a, const char* b, const char* c, const char* d);

  std::wstring file_;
  mutable ConnectionLock lock_;
  sqlite3* handle_ = nullptr;
  std::shared_ptr<FileUsers> users_;    // of the file
  std::optional<unsigned> forks_;       // when it was opened; none for what lies in memory
  std::optional<Look> lookWhenOpened_;  // of a file that is read as if nobody wrote to it
  Statement dataVersion_, schemaVersion_;
  Statement look_;  // stands at a row as long as it goes on
  HeldRows* held_ = nullptr;
  std::int64_t knownData_ = 0;
  Schema known_;
  std::int64_t writesOfOthers_ = 0;
  std::int64_t ownChanges_ = 0;      // that the connection does not count
  std::optional<WriteMark> seen_;    // since then nothing was written
  std::optional<WriteMark> begun_;   // when the last transaction began
  std::optional<WriteWatch> watch_;  // since then
  OneCall::Look lastLook_;
  Changes news_;  // which changesOfOthers has not told yet
  bool isReadOnly_ = false;
  std::size_t pages_ = kFewPages;       // so many bytes of them stay in memory outside of transactions
  std::optional<std::uint32_t> state_;  // that is read: how many transactions the log's index has counted
  int workLeft_ = 2000;                 // in pieces, once it is limited
  FileNumber number_;                   // of the file that was opened
};

// Turns SQLite's last failure into a code and a sentence that names the file.
[[noreturn]] void throwSqliteFailure(sqlite3* handle, int result, const std::wstring& file);

}  // namespace qiro::store
