// On servers datasets are called "database.owner.name". Callers may leave out the database and the owner:
// then those of the connection are meant. Names may have dots of their own: what stands before one is an
// owner only where the database has it.
#pragma once

#include <string>
#include <string_view>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

struct NameParts {
  std::wstring database, owner, name;  // what the caller has left out is empty
};
NameParts partsOf(store::WorkspaceStore& store, std::wstring_view name);

std::wstring fullNameOf(store::WorkspaceStore& store, std::wstring_view name);

}  // namespace qiro
