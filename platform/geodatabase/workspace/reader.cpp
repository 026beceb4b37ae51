#include "platform/geodatabase/reader.h"

#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

std::wstring loginAt(const Place& place) {
  const auto workspace = place && !place.isInFolder() ? place.workspace() : nullptr;
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  const store::ServerInfo* const server = own ? own->store().server() : nullptr;
  return server ? server->user : std::wstring();
}

namespace {

template <class Answer>
Answer askServer(const Place& place, Answer (store::SharedTables::*question)(std::wstring_view)) {
  const auto workspace = place && !place.isInFolder() ? place.workspace() : nullptr;
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  auto* const tables = own ? dynamic_cast<store::SharedTables*>(&own->store()) : nullptr;
  return tables ? (tables->*question)(place.name().view()) : Answer();
}

}  // namespace

std::wstring readerAt(const Place& place) { return askServer(place, &store::SharedTables::readerOf); }
bool isBeingChanged(const Place& place) { return askServer(place, &store::SharedTables::isBeingChanged); }

}  // namespace qiro
