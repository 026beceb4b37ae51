// How old data makes room for new (replacement.h). Each way is a file: what lies there steps aside (steppedaside.cpp), nothing
// lies there yet (awaiteddata.cpp), a whole geodatabase waits for the end (wholedatabase.cpp), or the name steps aside on a
// server (serverdraft.cpp). What dead runs have left is ended in deadruns.cpp.
#pragma once

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspace/asiderows.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/claimedplaces.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/asidefiles.h"

namespace qiro {

class Replacement::Old {
 public:
  virtual ~Old() = default;
  // Three steps to the end: the geodatabase notes that the new data counts, which is true once that is kept;
  // what knows no transactions is decided; and the old data goes, which may fail.
  virtual void note() {}
  virtual void decide() {}
  virtual bool clear() { return true; }
  virtual WorkspaceObject* workspace() const = 0;  // null for none
  virtual AsideFiles* files() { return nullptr; }  // of a folder
  virtual std::wstring bringBack() = 0;            // answers its name when others have its own by now
  virtual void giveUp() { bringBack(); }
  virtual bool isNewAt(const Place&) const { return false; }

  // Behind the decision. False when the old data could not go yet.
  bool end() {
    if (own_) own_->keepNew();
    return clear();
  }

 protected:
  std::optional<OwnPlace> own_;  // of old data that no transaction keeps
};

// Who works on a place keeps it by a lock, which may be lost with a connection. The record tells for sure.
void refuseEnded(store::WorkspaceStore& store, const AsideRow& row);
// A run may have decided, and left the rest to others, since the row was read.
void endAbandoned(WorkspaceObject& workspace, const AsideRow& row);
// Who has just got a place finds there what a dead run has left. Its old data would come back later, in place of what is
// made now.
void endAbandonedAt(WorkspaceObject& workspace, const std::wstring& place);

inline constexpr std::wstring_view kAsidePrefix = L"aside_";  // of names for what steps aside

// What lies in a folder under the name, whatever its letter case. Empty for nothing.
std::wstring nameLying(WorkspaceObject& workspace, const std::wstring& name);
// For what steps aside: beside the old data, on a server in the same schema.
std::wstring hiddenNameFor(store::WorkspaceStore& store, const std::wstring& name);
// On a server the name means the draft as long as the answer lives. What is open under the name is then something else.
std::shared_ptr<void> standIn(WorkspaceObject& workspace, const std::wstring& draft,
                              const std::wstring& name);

}  // namespace qiro
