// How tables tell the runs that change them (changedtables.h). Each open transaction of a workspace has a `Changes`: what
// is written there goes on to the one around it when it is kept, and is forgotten when it is undone. The runs that have
// begun since hear of it then.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/geodatabase/changedtables.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro {

class TableObject;
class WorkspaceObject;

class Changes {
 public:
  using Tables = std::map<String, std::wstring, LessNoCase>;  // names, by places

  // `outer`: of the transaction around it; null for none.
  explicit Changes(std::shared_ptr<Changes> outer);

  void end(bool keep);

  // The run has made the table of that name, or puts another one in its place: until it has succeeded the place is its own.
  static void noteOwn(WorkspaceObject& workspace, const std::wstring& name);

 private:
  friend class UnkeptRows;
  static void note(const std::shared_ptr<ChangedTables::Run>& run, std::shared_ptr<Changes> around,
                   const Tables& tables);

  enum class End : std::uint8_t { open, kept, undone };
  const std::shared_ptr<Changes> outer_;
  const std::shared_ptr<ChangedTables::Run> run_;
  Tables tables_;
  End end_ = End::open;
};

// The open transactions of a workspace.
class OpenChanges {
 public:
  using Thread = decltype(workingThread());

  void begin(Thread thread, int depth);
  // No transaction of this depth is open any more, nor what lay in it. The innermost comes first.
  std::vector<std::shared_ptr<Changes>> end(Thread thread, int depth);
  std::shared_ptr<Changes> innermost(Thread thread);  // null for none

 private:
  struct Level {
    int depth;
    std::shared_ptr<Changes> changes;
  };
  std::mutex mutex_;  // threads share the workspace
  std::map<Thread, std::vector<Level>> levels_;
};

// What a cursor has written and not flushed: it belongs to the transaction in which the first of it was written.
class UnkeptRows {
 public:
  void add(WorkspaceObject& workspace);
  void kept(WorkspaceObject& workspace, const std::wstring& name);

 private:
  struct Place {
    std::shared_ptr<ChangedTables::Run> run;
    std::shared_ptr<Changes> transaction;
  };
  std::optional<Place> place_;
};

// A change that counts at once, or with the transaction that is open.
void noteChange(TableObject& table);
void noteChange(WorkspaceObject& workspace, const std::wstring& name);  // also of a table that is gone

}  // namespace qiro
