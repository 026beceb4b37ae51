#include "platform/geodatabase/postgres/serverlocks.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace qiro::store::postgres {
namespace {

// The first of a lock's two numbers tells ours from those of others: "qiro" in letters.
constexpr const char* ours = "1903784559";

std::string keyOf(std::uint32_t table) {
  return std::string(ours) + ", " + std::to_string(static_cast<std::int32_t>(table));
}

// Most clients have a table for the moment of a look at it, or of proving that nobody else has it.
bool soon(std::unique_lock<std::mutex>& lock, const std::function<bool()>& isDone) {
  constexpr auto patience = std::chrono::seconds(3);
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!isDone()) {
    if (std::chrono::steady_clock::now() > end) return false;
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    lock.lock();
  }
  return true;
}

constexpr const char* claimKey = "hashtextextended(lower($1), 1903784559)";

}  // namespace

// After a connection was lost, a new one takes what the old one held.
Connection& ServerLocks::connection() {
  if (connection_ && connection_->wake()) return *connection_;
  connection_ = std::make_unique<Connection>(login_);
  excluded_.clear();
  std::erase_if(claims_, [&](const String& name) { return !takeName(name.view()); });
  for (auto& [table, held] : held_) {
    held.exclusive = false;
    if (held.shared > 0) take(table, "_shared");
  }
  return *connection_;
}

bool ServerLocks::take(std::uint32_t table, const char* kind) {
  return connection()
      .ask("SELECT pg_try_advisory_lock" + std::string(kind) + "(" + keyOf(table) + ")")[0]
      .truth(0);
}

bool ServerLocks::takeName(std::wstring_view name) {
  return connection_->ask(std::string("SELECT pg_try_advisory_lock(") + claimKey + ")", {name})[0].truth(0);
}

void ServerLocks::opened(std::uint32_t table) {
  const std::lock_guard lock(mutex_);
  // Whoever wants the whole workspace alone finds everybody here.
  for (const std::uint32_t each : {std::uint32_t{0}, table}) {
    Held& held = held_[each];
    if (held.shared > 0 || take(each, "_shared")) ++held.shared;
  }
}

void ServerLocks::closed(std::uint32_t table) {
  const std::lock_guard lock(mutex_);
  for (const std::uint32_t each : {std::uint32_t{0}, table}) {
    const auto held = held_.find(each);
    if (held == held_.end() || --held->second.shared > 0) continue;
    const bool wasExclusive = held->second.exclusive;
    held_.erase(held);
    std::erase_if(excluded_, [&](const auto& excluded) { return excluded.second == each; });
    if (!connection_ || !connection_->isFree()) continue;
    connection_->run("SELECT pg_advisory_unlock_shared(" + keyOf(each) + ")");
    if (wasExclusive) connection_->run("SELECT pg_advisory_unlock(" + keyOf(each) + ")");
  }
}

void ServerLocks::share(std::uint32_t table, std::wstring_view name) {
  const std::lock_guard lock(mutex_);
  // Another table may have the name by now, or this one another name. It may not be open here: then nobody
  // would end its share.
  const auto named = excluded_.extract(String(name));
  const auto isAlone = [&](std::uint32_t id) { return held_.contains(id) && held_.at(id).exclusive; };
  const std::uint32_t alone = named && !isAlone(table) ? named.mapped() : table;
  if (isAlone(alone)) {
    connection().run("SELECT pg_advisory_unlock(" + keyOf(alone) + ")");
    held_[alone].exclusive = false;
    if (held_[alone].shared == 0) held_.erase(alone);
    return;
  }
  Held& held = held_[table];
  if (held.shared == 0 && !take(table, "_shared")) {
    for (const LockInfo& holder : holdersHere(table, name)) refuse(holder);
  }
  held.shared = std::max(held.shared, 1);
}

void ServerLocks::exclude(std::uint32_t table, std::wstring_view name) {
  std::unique_lock lock(mutex_);
  if (held_[table].exclusive) return;
  if (!take(table, "") && !takeFromOthers(lock, table)) {
    for (const LockInfo& holder : holdersHere(table, name)) refuse(holder);
    throw Failure{HRESULT_FROM_WIN32(33), L"The schema of '" + std::wstring(name) + L"' cannot be locked."};
  }
  held_[table].exclusive = true;
  excluded_[String(name)] = table;
}

// Whoever waits at the server comes next: those who look at the table again and again do not come before him.
// The time may be over in the moment that the lock comes. A session would then have it without knowing: so a
// transaction waits, and the session takes what that has.
bool ServerLocks::waitFor(std::uint32_t table) {
  const std::string key = "(" + keyOf(table) + ")";
  try {
    connection().run("SET LOCAL lock_timeout = 200; SELECT pg_advisory_xact_lock" + key +
                     "; SELECT pg_advisory_lock" + key);
    return true;
  } catch (const Failure& failure) {
    if (failure.code != HRESULT_FROM_WIN32(33)) throw;
    return false;
  }
}

// Two who share a table and want it alone would wait for each other: meanwhile the own share is given up.
bool ServerLocks::takeFromOthers(std::unique_lock<std::mutex>& lock, std::uint32_t table) {
  const bool shares = held_[table].shared > 0;
  if (shares) connection().run("SELECT pg_advisory_unlock_shared(" + keyOf(table) + ")");
  const bool isTaken = soon(lock, [&] { return waitFor(table); });
  if (shares) take(table, "_shared");
  return isTaken;
}

void ServerLocks::refuse(const LockInfo& holder) {
  const std::wstring what =
      holder.table.empty() ? L"The geodatabase" : L"The schema of '" + holder.table + L"'";
  throw Failure{HRESULT_FROM_WIN32(33), what + L" is locked by " + holder.user + L"."};
}

void ServerLocks::refuseExcluded(std::uint32_t table, std::wstring_view name) {
  std::unique_lock lock(mutex_);
  std::optional<LockInfo> owner;
  const bool isFree = soon(lock, [&] {
    owner.reset();
    for (const LockInfo& holder : holdersHere(table, name)) {
      if (holder.exclusive) owner = holder;
    }
    return !owner;
  });
  if (!isFree) refuse(*owner);
}

std::vector<LockInfo> ServerLocks::holders(std::uint32_t table, std::wstring_view name) {
  const std::lock_guard lock(mutex_);
  std::vector<LockInfo> result = holdersHere(table, name);
  if (const auto own = held_.find(table); own != held_.end())
    result.push_back({connection().user(), std::wstring(name), own->second.exclusive});
  return result;
}

std::vector<LockInfo> ServerLocks::holdersHere(std::uint32_t table, std::wstring_view name) {
  std::vector<LockInfo> result;
  for (const AnswerRow row :
       connection().ask("SELECT a.usename, l.mode = 'ExclusiveLock' FROM pg_locks l "
                        "JOIN pg_stat_activity a USING (pid) WHERE locktype = 'advisory' "
                        "AND l.database = (SELECT oid FROM pg_database WHERE datname = current_database()) "
                        "AND objsubid = 2 AND classid = $1::oid AND objid = $2::oid AND granted "
                        "AND pid <> pg_backend_pid()",
                        {ours, table}))
    result.push_back({row.text(0), std::wstring(name), row.truth(1)});
  return result;
}

bool ServerLocks::isFree() {
  const std::lock_guard lock(mutex_);
  return held_.empty() && claims_.empty();
}

void ServerLocks::rest() {
  const std::lock_guard lock(mutex_);
  if (connection_ && connection_->isFree()) connection_->rest();
}

bool ServerLocks::claim(std::wstring_view name) {
  const std::lock_guard lock(mutex_);
  connection();
  if (claims_.contains(String(name)) || !takeName(name)) return false;
  claims_.insert(String(name));
  return true;
}

void ServerLocks::release(std::wstring_view name) {
  const std::lock_guard lock(mutex_);
  if (claims_.erase(String(name)) == 0 || !connection_ || !connection_->isFree()) return;
  try {
    connection_->ask(std::string("SELECT pg_advisory_unlock(") + claimKey + ")", {name});
  } catch (const Failure&) {
    // The connection is gone, and the claim with it.
  }
}

bool ServerLocks::isClaimed(std::wstring_view name) {
  const std::lock_guard lock(mutex_);
  Connection& own = connection();
  if (claims_.contains(String(name))) return true;
  const std::string key = std::string("(") + claimKey + ")";
  return !own.ask(
                 "SELECT FROM pg_locks WHERE locktype = 'advisory' AND objsubid = 1 AND granted AND "
                 "(classid::bigint << 32 | objid::bigint) = " +
                     key + " AND database = (SELECT oid FROM pg_database WHERE datname = current_database())",
                 {name})
              .empty();
}

}  // namespace qiro::store::postgres
