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

std::wstring readerAt(const Place& place) {
  if (!place || place.isInFolder()) return {};
  const auto workspace = place.workspace();
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  auto* const tables = own ? dynamic_cast<store::SharedTables*>(&own->store()) : nullptr;
  return tables ? tables->readerOf(place.name().view()) : std::wstring();
}

}  // namespace qiro
