// How tables tell the runs that change them (changedtables.h). Each open transaction of a workspace has a `Changes`: what
// is written there goes on to the one around it when it is kept, and is forgotten when it is undone. The runs that have
// begun since hear of it then.
//
// What happens first in a place says what it is to a run: where a table was made nothing lay before, so whatever is written
// to it later is no change. What replaces old data is one as soon as the old data cannot come back any more (OwnPlace).
#pragma once

#include <map>
#include <optional>

#include "platform/geodatabase/changedtables.h"
#include "platform/text/string.h"

namespace qiro {

class TableObject;
class WorkspaceObject;

class Changes {
 public:
  using Tables = std::map<String, std::wstring, LessNoCase>;  // names, by places; empty ones of new tables

  // `outer`: of the transaction around it; null for none.
  explicit Changes(std::shared_ptr<Changes> outer);

  void end(bool keep);
  bool isUndone() const;  // by itself, or with one around it
  // Of a table that was there before the transaction, and has another name.
  bool areBeside(WorkspaceObject& workspace, std::wstring_view name) const;

  static void note(const std::shared_ptr<ChangedTables::Run>& run, std::shared_ptr<Changes> around,
                   const Tables& tables);

 private:
  enum class End : std::uint8_t { open, kept, undone };
  const std::shared_ptr<Changes> outer_;
  const std::shared_ptr<ChangedTables::Run> run_;
  Tables tables_;
  End end_ = End::open;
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

// Of old data that waits aside. Until it is decided what becomes of that, the run that replaces it may write there what it
// likes, and nobody else has to know.
class OwnPlace {
 public:
  OwnPlace(ComPtr<WorkspaceObject> workspace, std::wstring name);
  ~OwnPlace();
  OwnPlace(const OwnPlace&) = delete;
  OwnPlace& operator=(const OwnPlace&) = delete;

  void keepNew();  // the old data goes

 private:
  void end();

  const ComPtr<WorkspaceObject> workspace_;
  const std::wstring name_;
  std::shared_ptr<ChangedTables::Run> run_;
};

// A change that counts at once, or with the transaction that is open.
void noteChange(TableObject& table);
void noteChange(WorkspaceObject& workspace, const std::wstring& name);  // also of a table that is gone
void noteNewTable(WorkspaceObject& workspace, const std::wstring& name);

}  // namespace qiro
