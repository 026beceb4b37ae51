/*
 * Switches the delay of indexes in a workspace for as long as an object lives, and puts back the
 * former setting at the end. Workspaces that are no WorkspaceObject are left alone.
 */
#include "platform/geodatabase/lateindexes.h"

#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

store::WorkspaceStore* storeOf(IWorkspace& workspace) {
  auto* const own = dynamic_cast<WorkspaceObject*>(&workspace);
  return own ? &own->store() : nullptr;
}

}  // namespace

LateIndexes::LateIndexes(IWorkspace& workspace, bool late) : workspace_(&workspace) {
  auto* const store = storeOf(workspace);
  if (!store) return;
  wereLate_ = store->delayIndexes(late);
  // Where an outer object has the delay on already, others_ stays empty and make does nothing: the
  // outer one makes the indexes.
  if (late && !wereLate_) others_ = store->withoutIndex();
}
LateIndexes::~LateIndexes() {
  if (auto* const store = storeOf(*workspace_)) store->delayIndexes(wereLate_);
}

bool LateIndexes::areLate(IWorkspace& workspace) {
  auto* const store = storeOf(workspace);
  return store && store->delaysIndexes();
}

void LateIndexes::make() {
  if (auto* const store = storeOf(*workspace_); store && !wereLate_) store->makeIndexes(others_);
}

}  // namespace qiro
