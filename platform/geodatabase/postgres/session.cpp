#include "platform/geodatabase/postgres/session.h"

#include <algorithm>
#include <exception>

namespace qiro::store::postgres {

void Session::push() {
  connection_.run(depth_ == 0 ? "BEGIN" : "SAVEPOINT level" + std::to_string(depth_));
  ++depth_;
}

void Session::keep() {
  if (depth_ == 1) {
    // The end is when references are checked; a table with one that waits cannot get its key.
    if (!deferred_.empty()) connection_.run("SET CONSTRAINTS ALL IMMEDIATE");
    buildIndexes();
    letGo();
  }
  connection_.run(depth_ == 1 ? "COMMIT" : "RELEASE level" + std::to_string(depth_ - 1));
  --depth_;
  for (Deferred& each : deferred_) each.level = std::min(each.level, depth_);
}

void Session::undo() {
  --depth_;
  std::erase_if(deferred_, [&](const Deferred& each) { return each.level > depth_; });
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
  keep();
}

void Session::rollback() {
  if (depth() == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to undo."};
  for (UnsentRows* rows : std::exchange(unsent_, {})) rows->abandon();
  if (!connection_.isLost()) letGo();
  undo();
}

void Session::beginWriting() {
  if (inTransaction()) return;
  push();
  isWriting_ = true;
}

// Rows that the server refuses do not take the others with them.
void Session::flush() {
  std::exception_ptr refusal;
  try {
    settle();
  } catch (...) {
    refusal = std::current_exception();
  }
  if (std::exchange(isWriting_, false)) {
    try {
      keep();
    } catch (...) {
      undo();
      throw;
    }
  }
  if (refusal) std::rethrow_exception(refusal);
}

void Session::forget() {
  for (UnsentRows* rows : std::exchange(unsent_, {})) rows->abandon();
  deferred_.clear();
  isWriting_ = false;
  depth_ = 0;
}

void Session::together(const std::function<void()>& steps) {
  push();
  try {
    steps();
    keep();
  } catch (...) {
    undo();
    throw;
  }
}

void Session::settle() {
  // Whoever sends takes itself off the list.
  while (!unsent_.empty()) unsent_.back()->send();
}

void Session::defer(std::uint32_t table, std::string indexes) {
  deferred_.push_back({table, std::move(indexes), depth_});
}
bool Session::isNew(std::uint32_t table) const {
  return std::ranges::find(deferred_, table, &Deferred::table) != deferred_.end();
}
void Session::buildIndexes() {
  for (const Deferred& each : std::exchange(deferred_, {})) together([&] { connection_.run(each.indexes); });
}

void Session::letGo() {
  for (OpenRows* rows : std::exchange(open_, {})) rows->letGo();
}

}  // namespace qiro::store::postgres
