// Relationship classes: kept in a workspace, or made for the moment.
#pragma once

#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

// A relationship class of a workspace; throws when there is none of the name.
ComPtr<IRelationshipClass> openRelationship(WorkspaceObject& workspace, std::wstring_view name);

// Those that a table takes part in.
std::vector<ComPtr<IRelationshipClass>> relationshipsOf(WorkspaceObject& workspace, std::wstring_view table,
                                                        qiroRelRole role);

}  // namespace qiro
