// A connection with its transaction.
//
// Rows that were not sent yet and indexes that are built behind the rows wait in the session. Whoever reads
// or changes rows calls `settle` first: it sends the rows. The indexes come when the transaction ends, or
// with `buildIndexes` when somebody needs them.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/postgres/rownumbers.h"
#include "platform/os/workingthread.h"

namespace qiro::store::postgres {

class RowUpdates;

// Who writes rows: an insert cursor, or a thread that changes and deletes those of a table. Rows are sent
// when somebody needs that, and kept with those of others. What goes wrong with them their author hears, and
// is told at his next call, which then does nothing else.
class Author {
 public:
  void hear(std::exception_ptr news) {
    if (!news_) news_ = std::move(news);
  }
  void tell() {
    if (auto news = std::exchange(news_, nullptr)) std::rethrow_exception(news);
  }
  void forget() { news_ = nullptr; }

 private:
  std::exception_ptr news_;
};

class UnsentRows {
 public:
  explicit UnsentRows(bool areNew) : areNew_(areNew) {}
  bool areNew() const { return areNew_; }
  virtual const std::shared_ptr<Author>& author() const = 0;
  virtual void send() = 0;              // throws what the server says of them
  virtual void abandon() noexcept = 0;  // the transaction is undone

  // Around their way to the server: who cancels a call takes no rows along that earlier ones have written, as those of a
  // script's cursor are.
  class OnTheirWay {
   public:
    explicit OnTheirWay(const UnsentRows& rows) {
      if (rows.run_.lock() != RunningTracker::ofThread()) undisturbed_.emplace(nullptr);
    }

   private:
    std::optional<RunningTracker> undisturbed_;
  };
  void noteRun() { run_ = RunningTracker::ofThread(); }  // that writes them

 protected:
  ~UnsentRows() = default;

 private:
  const bool areNew_;
  std::weak_ptr<const void> run_;
};

// Rows that are read from a table. They keep the server from changing it, and end with their transaction.
class OpenRows {
 public:
  virtual void letGo() = 0;  // takes what is left and reads on from there
  std::uint32_t table() const { return table_; }
  bool isOfThisThread() const { return thread_ == workingThread() && forks_ == forksSoFar(); }
  virtual bool hasOwnConnection() const = 0;  // for as long as rows are left to come

 protected:
  explicit OpenRows(std::uint32_t table) : table_(table) {}
  ~OpenRows() = default;

 private:
  const std::uint32_t table_;
  const ThreadNumber thread_ = workingThread();
  const unsigned forks_ = forksSoFar();
};

// The key and the spatial index of a new table: they are made behind its rows.
struct NewIndexes {
  std::uint32_t table = 0;
  std::string key, shape;         // columns, quoted; no shape for a table without one
  std::vector<std::string> made;  // by their numbers, once they are there
};

class Session {
 public:
  explicit Session(const ServerLogin& login);
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  Connection& connection() { return connection_; }

  // Transactions that callers begin have levels. Writing outside of one begins a transaction by itself, which
  // `flush` keeps.
  int depth() const { return isWriting_ ? 0 : depth_; }
  bool inTransaction() const { return depth_ > 0; }
  // Another number when locks of the transaction may have gone, or this program has changed tables: what was
  // checked before counts no more.
  std::uint64_t lockPeriod() const { return lockPeriod_; }
  void beginLockPeriod();
  void begin();
  void commit();
  void rollback();
  void beginWriting();
  void flush();   // tells authors what goes wrong, and nobody else
  void forget();  // of a connection that is gone

  // Whose names statements mean. Rows are written with the user's: defaults and triggers need that.
  enum class Names : std::uint8_t { ours, users };

  // Runs steps that are done as a whole or not at all; a transaction that is open goes on after a failure.
  void together(const std::function<void()>& steps, Names names = Names::ours);
  // The same for steps that take longer than a call.
  void push(Names names = Names::ours);
  void keep();
  void undo();

  // A question in a savepoint of its own, sent as one message: a transaction goes on when it fails.
  Answer ask(const std::string& sql);

  void settle();  // as flush
  void buildIndexes();
  void enlist(UnsentRows& rows);  // new rows and changed ones do not wait side
                                  // by side: their order counts
  void leave(UnsentRows& rows) { std::erase(unsent_, &rows); }
  void noteAuthor(const std::shared_ptr<Author>& author);  // of rows that this transaction keeps
  RowUpdates& updates() { return *updates_; }
  RowNumbers& numbers() { return numbers_; }
  void defer(const NewIndexes& indexes) { deferred_.push_back({indexes, depth_, 0}); }
  std::string awaitedKey(std::uint32_t table) const;  // the column, where the table is still to get its key

  // Where a row without a key lies that a cursor has locked and is about to delete: the next deletion finds it there.
  void notePlace(std::int64_t row, std::string place) { place_ = {row, std::move(place)}; }
  std::string takePlace(std::int64_t row) {  // empty where nobody knows
    auto [of, place] = std::exchange(place_, {});
    return of == row ? place : "";
  }

  void enter(OpenRows& rows) { open_.push_back(&rows); }
  void leave(OpenRows& rows) { std::erase(open_, &rows); }

 private:
  struct Deferred {
    NewIndexes indexes;
    int level;    // of the transaction that made the table
    int builtAt;  // the level that made the indexes, and undoes them; 0 for none yet
  };

  void letGo(std::uint32_t table);  // its readers; those of all tables for 0

  Connection connection_;
  void tellAll(const std::exception_ptr& news);  // authors

  int depth_ = 0;  // of the transaction and its savepoints
  std::uint64_t lockPeriod_ = 0;
  int usersLevel_ = 0;  // that brought the user's names; 0 for none
  bool isWriting_ = false;
  std::vector<UnsentRows*> unsent_;
  std::vector<std::shared_ptr<Author>> authors_;  // who have written in the transaction
  std::unique_ptr<RowUpdates> updates_;
  RowNumbers numbers_{*this};
  std::vector<Deferred> deferred_;
  std::pair<std::int64_t, std::string> place_;
  std::vector<OpenRows*> open_;
};

}  // namespace qiro::store::postgres
