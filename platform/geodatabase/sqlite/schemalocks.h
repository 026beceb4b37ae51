// Schema locks between processes, as locks of the operating system on a file beside the geodatabase: a
// byte stands for each table. Whoever has a table open shares its byte, whoever changes its schema
// takes it alone. What a process that dies held is free at once.
//
// The file appears with the first lock and goes with the last process. Where it cannot be written there
// are no locks, and nothing to change either. Locks belong to one opening of it for the whole process, which
// nobody else closes: whoever reads or copies the file takes none away, and a forked child begins without.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/bytelocks.h"
#include "platform/text/string.h"

namespace qiro::store {

class SchemaLocks {
 public:
  // An empty name makes no locks: workspaces in memory belong to one process.
  explicit SchemaLocks(std::string file) : name_(std::move(file)) {}
  ~SchemaLocks();
  SchemaLocks(const SchemaLocks&) = delete;
  SchemaLocks& operator=(const SchemaLocks&) = delete;

  // A table can be read while its schema changes: then it is open without a lock.
  void opened(std::wstring_view table);
  // Throws when another process has the table for itself.
  void share(std::wstring_view table);
  void release(std::wstring_view table);
  // Throws with the holder's name when another process has the table open.
  void exclude(std::wstring_view table);
  // Takes a name that is no table's alone; false when it is taken, here or elsewhere. Throws when nothing can be locked.
  bool claim(std::wstring_view name);
  // Throws when another process has the table for itself.
  void refuseExcluded(std::wstring_view table);
  std::vector<LockInfo> holders(std::wstring_view table);
  bool isHeld(std::wstring_view table);  // the same without names
  // Leaves no trace where nothing is locked; the next lock opens the file again.
  void closeUnused();

 private:
  class Opening;

  bool open();
  void needOpen();
  bool set(std::wstring_view table, std::optional<LockedFor> whom);
  bool isHeldHere(std::wstring_view table);
  // Another process's lock that stands in the way of one of this kind.
  std::optional<LockInfo> otherHolder(std::wstring_view table, LockedFor whom);
  [[noreturn]] void refuse(const LockInfo& holder);

  std::string name_;
  std::shared_ptr<Opening> file_;
  std::map<String, LockedFor, LessNoCase> own_;  // tables and the locks on them
};

}  // namespace qiro::store
