// Numbers for new rows of tables that give none.
//
// A transaction takes some at a time, and others go on behind them without waiting for its end: an advisory lock, which
// nobody waits for, tells how far its numbers go. It takes as many again as it has used: fewer are left over than there
// are rows, and where no other has come, the next transaction begins with those.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace qiro::store::postgres {

class Session;
struct ServerSchema;

class RowNumbers {
 public:
  explicit RowNumbers(Session& session) : session_(session) {}

  // So many can be used of a table without asking the server.
  std::int64_t left(const ServerSchema& table) const;
  std::int64_t use(const ServerSchema& table, std::int64_t count);  // of those; the first one

  // Takes `count` numbers or more, from `least` on.
  void take(const ServerSchema& table, std::int64_t count, std::int64_t least = 0);
  void goOnBehind(const ServerSchema& table, std::int64_t number);
  // For rows that bring their own numbers into a table without any: all others get greater ones from now on, though nobody
  // sees these rows yet, and nobody waits for their transaction. Answers why that cannot be; nothing when it is so.
  std::wstring takeFirst(const ServerSchema& table, std::int64_t last);
  bool areUnused(const ServerSchema& table);  // it has no rows
  void forgetLocks();                         // some may have gone
  void forget() { tables_.clear(); }

 private:
  struct Taken {
    std::int64_t next = 0, end = 0, used = 0;
  };

  Session& session_;
  std::map<std::uint32_t, Taken> tables_;
};

// A key that has reached the largest number of its type goes on with the negative ones, up to here.
std::int64_t endOfNumbers(const ServerSchema& table);
// The largest number of a row; 0 for who may not read them.
std::int64_t largestNumber(Session& session, const ServerSchema& table);

}  // namespace qiro::store::postgres
