#include "platform/geodatabase/postgres/rownumbers.h"

#include <algorithm>
#include <limits>

#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/serverdialect.h"

namespace qiro::store::postgres {
namespace {

// One takes numbers at a time. That is over at once, whatever becomes of the transaction.
class Turn {
 public:
  Turn(Session& session, const std::string& table) : session_(session), keys_("(1903784560, " + table + ")") {
    session_.ask("SELECT pg_advisory_lock" + keys_);
  }
  ~Turn() {
    try {
      session_.ask("SELECT pg_advisory_unlock" + keys_);
    } catch (...) {  // the connection has gone, and the lock with it
    }
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

 private:
  Session& session_;
  const std::string keys_;
};

// False for who may not set it so far.
bool moveSequence(Session& session, const std::string& sequence, std::int64_t last) {
  try {
    session.ask(goOnBehind(sequence, last));
    const std::string place = "pg_sequence_last_value(" + literal(sequence) + ")";
    return session.ask("SELECT " + place + " >= " + std::to_string(last))[0].truth(0);
  } catch (const Failure&) {
    if (session.connection().isLost()) throw;
    return false;
  }
}

// Who writes to a table, or to a part of it, has this lock until his transaction ends. Maintenance has another one.
bool doOthersWrite(Session& session, const ServerSchema& table) {
  const Answer writers = session.ask(
      "WITH RECURSIVE parts AS (SELECT " + std::to_string(table.name.id) +
      "::oid AS part UNION SELECT inhrelid FROM pg_inherits, parts WHERE inhparent = part) SELECT FROM pg_locks, parts "
      "WHERE relation = part AND mode = 'RowExclusiveLock' AND granted AND pid IS DISTINCT FROM pg_backend_pid() AND "
      "database = (SELECT oid FROM pg_database WHERE datname = current_database()) LIMIT 1");
  return !writers.empty();
}

}  // namespace

std::int64_t largestNumber(Session& session, const ServerSchema& table) {
  if (!table.columns[static_cast<std::size_t>(table.info.oid)].mayRead) return 0;
  return session.ask("SELECT max(" + table.key.columns[0] + ") FROM " + table.name.quoted())[0].integer(0);
}

std::int64_t endOfNumbers(const ServerSchema& table) {
  const Form form = table.columns[static_cast<std::size_t>(table.info.oid)].form;
  return std::int64_t{1} << (form == Form::int2 ? 16 : form == Form::int4 ? 32 : 62);
}

std::int64_t RowNumbers::left(const ServerSchema& table) const {
  const auto found = tables_.find(table.name.id);
  return found == tables_.end() ? 0 : found->second.end - found->second.next;
}

std::int64_t RowNumbers::use(const ServerSchema& table, std::int64_t count) {
  Taken& taken = tables_[table.name.id];
  taken.used += count;
  return std::exchange(taken.next, taken.next + count);
}

void RowNumbers::take(const ServerSchema& table, std::int64_t count, std::int64_t least) {
  constexpr std::int64_t most = 1 << 18;
  const std::string id = std::to_string(static_cast<std::int32_t>(table.name.id));
  largestNumber(session_, table);  // who changes the table is waited for before others wait behind us
  const Turn turn(session_, id);
  // First the locks: whose lock has gone has his rows in the table. Others may lock single rows in the same way, alone.
  const Answer locks = session_.ask(
      "SELECT coalesce(max(objid::bigint) FILTER (WHERE pid <> pg_backend_pid()), 0), coalesce(max(objid::bigint) "
      "FILTER (WHERE pid = pg_backend_pid()), 0) FROM pg_locks WHERE locktype = 'advisory' AND objsubid = 2 AND "
      "mode = 'ShareLock' AND classid = " +
      std::to_string(table.name.id) +
      " AND database = (SELECT oid FROM pg_database WHERE datname = current_database())");
  const std::int64_t ofOthers = locks[0].integer(0), own = locks[0].integer(1);
  Taken& taken = tables_[table.name.id];
  taken.next = std::max({largestNumber(session_, table) + 1, ofOthers + 1, least, taken.next});
  if (taken.next + count > endOfNumbers(table))
    throw Failure{E_FAIL, L"'" + table.info.name + L"' has no more numbers for new rows."};
  const bool areEnough = taken.next + count <= own + 1;  // of those that were taken before
  taken.end = areEnough ? own + 1 : taken.next + std::max(count, std::min(taken.used, most));
  const std::int64_t last = std::min<std::int64_t>(taken.end - 1, std::numeric_limits<std::int32_t>::max());
  if (last > own)
    session_.ask("SELECT pg_try_advisory_xact_lock_shared(" + id + ", " + std::to_string(last) + ")");
}

bool RowNumbers::areUnused(const ServerSchema& table) {
  return table.columns[static_cast<std::size_t>(table.info.oid)].mayRead &&
         session_.ask("SELECT FROM " + table.name.quoted() + " LIMIT 1").empty();
}

// This transaction holds the table from now on, as all do who write there. Who comes behind the moved sequence gets greater
// numbers; who came before it is still seen by his lock, or has his rows in the table.
std::wstring RowNumbers::takeFirst(const ServerSchema& table, std::int64_t last) {
  const std::wstring others = L"others write there just now";
  const std::string& sequence = table.columns[static_cast<std::size_t>(table.info.oid)].sequence;
  const Turn turn(session_, std::to_string(static_cast<std::int32_t>(table.name.id)));
  session_.ask("LOCK TABLE " + table.name.quoted() + " IN ROW EXCLUSIVE MODE");
  const auto isFree = [&] { return !doOthersWrite(session_, table) && areUnused(table); };
  if (!isFree()) return others;
  if (!sequence.empty() && !moveSequence(session_, sequence, last))
    return L"you may not set the sequence there that far";
  if (!sequence.empty()) return isFree() ? std::wstring() : others;
  take(table, last);
  // Else others have some, and are still to write their rows.
  const bool isFirst = tables_[table.name.id].next == 1;
  goOnBehind(table, last);
  return isFirst ? std::wstring() : others;
}

void RowNumbers::forgetLocks() {
  for (auto& [id, taken] : tables_) taken.next = taken.end = 0;
}

void RowNumbers::goOnBehind(const ServerSchema& table, std::int64_t number) {
  Taken& taken = tables_[table.name.id];
  taken.next = std::max(taken.next, number + 1);
  taken.end = std::max(taken.end, taken.next);
}

}  // namespace qiro::store::postgres
