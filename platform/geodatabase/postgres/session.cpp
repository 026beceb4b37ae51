#include <algorithm>
#include <atomic>
#include <exception>

#include "platform/geodatabase/postgres/rowupdates.h"

namespace qiro::store::postgres {

Session::Session(const ServerLogin& login)
    : connection_(login), updates_(std::make_unique<RowUpdates>(*this)) {}
Session::~Session() = default;

void Session::enlist(UnsentRows& rows) {
  if (!unsent_.empty() && unsent_.back()->areNew() != rows.areNew()) settle();
  unsent_.push_back(&rows);
  rows.noteRun();
  noteAuthor(rows.author());
}

void Session::noteAuthor(const std::shared_ptr<Author>& author) {
  if (std::ranges::find(authors_, author) == authors_.end()) authors_.push_back(author);
}

void Session::tellAll(const std::exception_ptr& news) {
  for (const auto& author : authors_) author->hear(news);
}

void Session::beginLockPeriod() {
  static std::atomic<std::uint64_t> periods = 0;
  lockPeriod_ = ++periods;
  numbers_.forgetLocks();
}

void Session::push(Names names) {
  connection_.settle();  // somebody may be in the middle of a step
  const bool isOther = names == Names::users && usersLevel_ == 0;
  connection_.run((depth_ == 0 ? "BEGIN" : "SAVEPOINT level" + std::to_string(depth_)) +
                  (isOther ? "; " + connection_.asUser() : ""));
  if (depth_ == 0) beginLockPeriod(), numbers_.forget();
  ++depth_;
  if (isOther) usersLevel_ = depth_;
}

void Session::keep() {
  if (depth_ == 1) {
    // The end is when references are checked; a table with one that waits cannot get its key.
    if (!deferred_.empty())
      connection_.run(connection_.asUser() + "SET CONSTRAINTS ALL IMMEDIATE; " + Connection::asOurselves);
    buildIndexes();
    letGo(0);
    connection_.settle();
    // The server would answer the end of a failed transaction as if all were well.
    if (connection_.hasFailedTransaction()) {
      throw Failure{E_FAIL, L"Nothing of the transaction was kept, because a part of it has failed: " +
                                connection_.lastRefusal()};
    }
    // It would also answer so when a statement of the caller's has ended the transaction before.
    if (connection_.hasNoTransaction()) {
      throw Failure{E_FAIL,
                    L"A statement such as COMMIT or ROLLBACK has ended the transaction before its time. What "
                    L"went before a ROLLBACK is lost: use the workspace's own transactions."};
    }
    connection_.run(connection_.asUser() + "COMMIT");  // some triggers wait until now
  } else {
    // Outside of a caller's transaction rows stand for themselves: one without its reference is found here,
    // and not when all of them are kept.
    const bool isOfRows = usersLevel_ == depth_;
    connection_.run(std::string(isOfRows && isWriting_ ? "SET CONSTRAINTS ALL IMMEDIATE; " : "") +
                    (isOfRows ? Connection::asOurselves : "") +
                    ("RELEASE level" + std::to_string(depth_ - 1)));
  }
  if (usersLevel_ == depth_) usersLevel_ = 0;
  --depth_;
  if (depth_ == 0) deferred_.clear(), authors_.clear();
  for (Deferred& each : deferred_) {
    each.level = std::min(each.level, depth_);
    each.builtAt = std::min(each.builtAt, depth_);
  }
}

void Session::undo() {
  beginLockPeriod();
  if (usersLevel_ == depth_) usersLevel_ = 0;
  --depth_;
  std::erase_if(deferred_, [&](const Deferred& each) { return each.level > depth_; });
  for (Deferred& each : deferred_) {
    if (each.builtAt > depth_) each.builtAt = 0;
  }
  MomentaryTruth::forgetAll();
  if (connection_.isLost()) return;  // the server has undone it all
  const std::string level = "level" + std::to_string(depth_);
  connection_.run(depth_ == 0 ? "ROLLBACK" : "ROLLBACK TO " + level + "; RELEASE " + level);
}

void Session::begin() {
  flush();
  push();
}

void Session::commit() {
  if (depth() == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to commit."};
  settle();
  for (const auto& author : authors_)
    author->tell();  // who was not told of refused rows must not keep the rest
  keep();
}

void Session::rollback() {
  if (depth() == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to undo."};
  for (UnsentRows* rows : std::exchange(unsent_, {})) rows->abandon();
  if (depth() == 1)  // all of it is undone, as the caller wants
    for (const auto& author : std::exchange(authors_, {})) author->forget();
  if (!connection_.isLost()) {
    connection_.settle();
    letGo(0);
  }
  undo();
}

void Session::beginWriting() {
  if (inTransaction()) return;
  push();
  isWriting_ = true;
}

// Rows that the server refuses do not take the others with them.
void Session::flush() {
  settle();
  if (!std::exchange(isWriting_, false)) return;
  try {
    keep();
  } catch (...) {
    tellAll(std::current_exception());
    authors_.clear();
    undo();
  }
}

void Session::forget() {
  for (UnsentRows* rows : std::exchange(unsent_, {})) rows->abandon();
  tellAll(std::make_exception_ptr(
      Failure{STG_E_READFAULT, L"The connection to the " + connection_.server() +
                                   L" has ended: rows that were written last are not there."}));
  authors_.clear();
  deferred_.clear();
  isWriting_ = false;
  depth_ = usersLevel_ = 0;
}

void Session::together(const std::function<void()>& steps, Names names) {
  push(names);
  try {
    steps();
    keep();
  } catch (...) {
    undo();
    throw;
  }
}

void Session::settle() {
  while (!unsent_.empty()) {
    UnsentRows& first = *unsent_.front();
    const auto author = first.author();
    const UnsentRows::OnTheirWay undisturbed(first);
    try {
      first.send();  // and takes itself off the list
    } catch (...) {
      leave(first);
      first.abandon();
      author->hear(std::current_exception());
    }
  }
}

Answer Session::ask(const std::string& sql) {
  connection_.settle();
  if (depth_ == 0) {
    connection_.send(sql, nullptr);
    return connection_.receive();
  }
  connection_.send("SAVEPOINT asking; " + sql + "; RELEASE asking", nullptr);
  try {
    return connection_.receive();
  } catch (...) {
    if (!connection_.isLost()) connection_.run("ROLLBACK TO asking; RELEASE asking");
    throw;
  }
}

void Session::buildIndexes() {
  for (auto& [indexes, level, builtAt] : deferred_) {
    if (builtAt > 0) continue;
    // It may have another name by now, or be gone.
    const Answer found =
        connection_.ask("SELECT oid::regclass FROM pg_class WHERE oid = $1", {indexes.table});
    if (found.empty()) continue;
    letGo(indexes.table);
    const std::string table = found[0].utf8(0);
    std::string sql = "ALTER TABLE " + table + " ADD PRIMARY KEY (" + indexes.key + ")";
    if (!indexes.shape.empty()) sql += "; CREATE INDEX ON " + table + " USING gist (" + indexes.shape + ")";
    together([&] { connection_.run(sql); });
    builtAt = depth_;
  }
}

std::string Session::awaitedKey(std::uint32_t table) const {
  const auto found = std::ranges::find_if(
      deferred_, [&](const Deferred& each) { return each.indexes.table == table && each.builtAt == 0; });
  return found == deferred_.end() ? "" : found->indexes.key;
}

void Session::letGo(std::uint32_t table) {
  for (OpenRows* rows : std::vector(open_)) {
    if (table == 0 || rows->table() == table) rows->letGo();  // and leaves
  }
}

}  // namespace qiro::store::postgres
