// Locks on schemas that other clients see, as advisory locks of the server. Whoever has a table open shares
// its lock, whoever changes its schema takes it alone. They belong to a connection of their own: what a
// client that dies held is free at once.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "platform/geodatabase/postgres/connection.h"
#include "platform/text/string.h"

namespace qiro::store::postgres {

class ServerLocks {
 public:
  explicit ServerLocks(const ServerLogin& login) : login_(login) {}

  // The table's number on the server; 0 stands for the whole workspace.
  void opened(std::uint32_t table);  // a table can be read while its schema changes: then without a lock
  void closed(std::uint32_t table);
  void share(std::uint32_t table, std::wstring_view name);  // throws when another client has it for itself
  // These wait a while for other clients, and throw when they go on holding it: `exclude` for those who have
  // it open, `refuseExcluded` for one who has it alone.
  void exclude(std::uint32_t table, std::wstring_view name);
  void refuseExcluded(std::uint32_t table, std::wstring_view name);
  std::vector<LockInfo> holders(std::uint32_t table, std::wstring_view name);

  bool isFree();  // nothing is held
  void rest();    // until something is

  bool claim(std::wstring_view name);  // false when it is taken, here or elsewhere
  void release(std::wstring_view name);
  bool isClaimed(std::wstring_view name);

 private:
  struct Held {
    int shared = 0;
    bool exclusive = false;
  };
  // These need the lock that the caller has taken.
  Connection& connection();
  bool take(std::uint32_t table, const char* kind);
  bool takeName(std::wstring_view name);
  bool waitFor(std::uint32_t table);
  bool takeFromOthers(std::unique_lock<std::mutex>& lock, std::uint32_t table);  // once they let go of it
  [[noreturn]] void refuse(const LockInfo& holder);
  std::vector<LockInfo> holdersHere(std::uint32_t table, std::wstring_view name);

  const ServerLogin& login_;
  std::mutex mutex_;
  std::unique_ptr<Connection> connection_;
  std::map<std::uint32_t, Held> held_;
  std::map<String, std::uint32_t, LessNoCase> excluded_;  // tables by the names that they were locked with
  std::set<String, LessNoCase> claims_;
};

}  // namespace qiro::store::postgres
