// On servers datasets are called "database.owner.name". Callers may leave out the database and the owner:
// then those of the connection are meant.
#pragma once

#include <algorithm>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

inline std::wstring fullNameOf(const store::WorkspaceStore& store, std::wstring_view name) {
  const store::ServerInfo* const server = store.server();
  const auto dots = std::ranges::count(name, L'.');
  if (!server || name.empty() || dots > 1) return std::wstring(name);
  return server->database + L"." + (dots == 0 ? server->owner + L"." : L"") + std::wstring(name);
}

}  // namespace qiro
