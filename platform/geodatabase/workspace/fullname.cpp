/*
 * Splits dataset names into database, owner and name, and fills in what is left out to get the
 * full form. Dots alone do not settle the split, so partsOf tries several readings in a fixed
 * order and takes the first whose owner the store confirms: after the connection's own database,
 * then without a database, then with the text before the first dot as the database. Where none
 * fits, or there is no server, the name stays whole.
 */
#include "platform/geodatabase/workspace/fullname.h"

#include <optional>

#include "platform/com/answer.h"

namespace qiro {
namespace {

// A server has room for new names of the owners that it has.
bool hasOwner(store::WorkspaceStore& store, std::wstring_view owner) {
  if (equalNoCase(owner, store.server()->owner)) return true;
  try {
    // A made-up name puts the question to the store: E_INVALIDARG is taken to mean that there is
    // no such owner, and other failures go on to the caller.
    store.testNewName(std::wstring(owner) + L".a");
    return true;
  } catch (const Failure& failure) {
    if (failure.code != E_INVALIDARG) throw;
    return false;
  }
}

// For "owner.name".
std::optional<NameParts> ownedName(store::WorkspaceStore& store, std::wstring_view name) {
  // The shortest owner that exists wins: for "a.b.c" the loop asks for "a", then for "a.b".
  for (std::size_t dot = name.find(L'.'); dot != std::wstring_view::npos; dot = name.find(L'.', dot + 1)) {
    if (hasOwner(store, name.substr(0, dot)))
      return NameParts{L"", std::wstring(name.substr(0, dot)), std::wstring(name.substr(dot + 1))};
  }
  return {};
}

std::optional<NameParts> nameInDatabase(store::WorkspaceStore& store, std::wstring_view name,
                                        std::size_t dot) {
  auto result = dot < name.size() ? ownedName(store, name.substr(dot + 1)) : std::nullopt;
  if (result) result->database = name.substr(0, dot);
  return result;
}

}  // namespace

NameParts partsOf(store::WorkspaceStore& store, std::wstring_view name) {
  const store::ServerInfo* const server = store.server();
  const NameParts alone{L"", L"", std::wstring(name)};
  if (!server || name.find(L'.') == std::wstring_view::npos) return alone;
  // With the database "my.db", the name "my.db.ann.roads" starts with "my.db."; the dot at index 5
  // then leaves "ann.roads" for the search of the owner.
  const std::wstring own = server->database + L".";  // it may have dots too
  if (equalNoCase(name.substr(0, own.size()), own)) {
    if (auto parts = nameInDatabase(store, name, own.size() - 1)) return *parts;
  }
  if (auto parts = ownedName(store, name)) return *parts;
  return nameInDatabase(store, name, name.find(L'.')).value_or(alone);
}

std::wstring fullNameOf(store::WorkspaceStore& store, std::wstring_view name) {
  const store::ServerInfo* const server = store.server();
  if (!server || name.empty()) return std::wstring(name);
  const NameParts parts = partsOf(store, name);
  return (parts.database.empty() ? server->database : parts.database) + L"." +
         (parts.owner.empty() ? server->owner : parts.owner) + L"." + parts.name;
}

}  // namespace qiro
