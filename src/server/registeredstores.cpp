/*
 * Walks the folders and databases that a server has registered and finds the replicated one that
 * stands for a given path or connection. RegisteredStores lists the items, storeOf reads each into
 * plain texts, and findReplicated checks these and asks a test of its caller whether the store is
 * meant. Folders are compared by how the client's path is written, databases by their connection
 * properties.
 */
#include "src/server/registeredstores.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/datastoreutil.h"

namespace qiro {
namespace {

String wordIn(IPropertySet* information, const wchar_t* name) {
  BString text;
  DataStoreUtil::GetBstrProperty(information, name, text.out());
  return text.c_str();
}

// Goes through the stores up to the replicated one that is meant. What cannot be used is a failure: the
// server's data might lie in it.
template <class IsMeant>
HRESULT findReplicated(IDiscoveryServerObjectAdmin* admin, const wchar_t* path,
                       String RegisteredStore::*place, String RegisteredStore::*clientPlace,
                       RegisteredStore& found, IsMeant isMeant) {
  RegisteredStores stores(admin, path);
  for (RegisteredStore store; stores.next(store);) {
    // This comes before the question of the kind: without information nobody can tell whether the
    // store is replicated, so the search must not pass over it.
    if (!store.hasInformation) return E_UNEXPECTED;
    // The server's own place is required of stores of every kind, the client's place only of
    // replicated ones. A "shared" store without a client path is thus skipped, a replicated one
    // ends the search with E_FAIL.
    if ((store.*place).IsEmpty() || store.kind.IsEmpty()) return E_FAIL;
    if (!store.isReplicated()) continue;
    if ((store.*clientPlace).IsEmpty()) return E_FAIL;
    // The caller's store is written only on a match; with S_FALSE or a failure it stays as it was.
    if (isMeant(store)) return found = store, S_OK;
  }
  return S_FALSE;
}

}  // namespace

RegisteredStore storeOf(IDiscoveryDataSpaceItem* item) {
  RegisteredStore store;
  ComPtr<IPropertySet> information;
  BString clientPath;
  store.item = item;
  // The item is kept even here, and hasInformation stays false, which tells a store that could not
  // be read from one with empty texts.
  if (FAILED(item->get_Information(information.out())) || !information) return store;
  store.hasInformation = true;
  item->get_ClientPath(clientPath.out());
  store.clientPath = clientPath.c_str();
  store.kind = wordIn(information.get(), L"dataStoreConnectionType");
  store.path = wordIn(information.get(), L"path");
  store.hostName = wordIn(information.get(), L"hostName");
  store.connection = wordIn(information.get(), L"connectionString");
  store.clientConnection = wordIn(information.get(), L"clientConnectionString");
  return store;
}

bool meansPathsOf(const RegisteredStore& store, const String& host, const String& path) {
  // For "D:\data" the second character is a colon, so it has a drive. Such a path belongs to one
  // machine, and a store that names no host cannot claim it; a path without a drive it can.
  const bool hasDrive = path.GetLength() > 2 && path.GetAt(1) == L':';
  if (path.StartsWith(L"\\\\") || path.StartsWith(L"//")) return true;
  return store.hostName.IsEmpty() ? !hasDrive : store.hostName.CompareNoCase(host) == 0;
}

RegisteredStores::RegisteredStores(IDiscoveryServerObjectAdmin* admin, const wchar_t* path)
    : listing_(admin->ItemsUnder(path, items_.out())) {
  // Starts the enumeration at its first item, whatever position it was handed over in.
  if (items_) items_->Reset();
}

bool RegisteredStores::next(RegisteredStore& store) {
  ComPtr<IDiscoveryDataSpaceItem> item;
  // A failing enumerator ends the walk just like an exhausted one, and the store keeps its last
  // content.
  if (!items_ || items_->Next(item.out()) != S_OK || !item) return false;
  store = storeOf(item.get());
  return true;
}

HRESULT findReplicatedFolder(IDiscoveryServerObjectAdmin* admin, std::wstring_view path,
                             RegisteredStore& found) {
  return findReplicated(
      admin, kFileShares, &RegisteredStore::path, &RegisteredStore::clientPath, found,
      [&](const RegisteredStore& store) { return isWrittenIn(path, store.clientPath.view()); });
}

HRESULT findReplicatedDatabase(IDiscoveryServerObjectAdmin* admin, IPropertySet* connection,
                               RegisteredStore& found) {
  if (!connection) return S_FALSE;
  return findReplicated(admin, kEnterpriseDatabases, &RegisteredStore::connection,
                        &RegisteredStore::clientConnection, found, [&](const RegisteredStore& store) {
                          const auto registered = databaseConnection(store.clientConnection);
                          return isSameDatabase(connection, registered.get());
                        });
}

bool isSameDatabase(IPropertySet* connection, IPropertySet* other) {
  const auto withVersion = [](IPropertySet* given) {
    // The default version is set in a copy, so the caller's properties stay unchanged. With it, a
    // connection without VERSION equals one that names kDefaultVersion, if the rest agrees.
    const auto whole = cloneOf(ComPtr<IPropertySet>(given));
    if (wordIn(given, L"VERSION").IsEmpty()) check(whole->SetProperty(L"VERSION", Variant(kDefaultVersion)));
    return whole;
  };
  return connection && other &&
         DataStoreUtil::AreConnPropsEqual(withVersion(connection).get(), withVersion(other).get());
}

ComPtr<IPropertySet> databaseConnection(const wchar_t* text) {
  ComPtr<IPropertySet> connection;
  const auto texts = create<IWorkspaceFactoryConnectionText>(CLSID_PldWorkspaceFactory);
  // The answer of FromString is not passed on; callers look at whether a connection came out.
  if (texts && text && *text) texts->FromString(text, connection.out());
  return connection;
}

}  // namespace qiro
