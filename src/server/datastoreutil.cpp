/*
 * Tells whether paths, names and layers lead to stores that are registered with a server, and
 * repoints those that lead to replicated stores to the server's copy. Work on a layer goes down
 * through its groups to the names of its tables, from a name to the text of its workspace, and
 * from that text to the stores, folders before databases. The functions that repoint return
 * S_FALSE when no replicated store fits and leave their subject as it was. The ones that test
 * answer false on any failure. Nothing is kept between calls.
 */
#include "qiro/server/datastoreutil.h"

#include <vector>

#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "src/server/connectionrecord.h"
#include "src/server/registeredstores.h"
#include "src/support/connectionkeywords.h"

namespace qiro::DataStoreUtil {
namespace {

using namespace ConnectionKeywords;

// What stands for the workspace of a name: its path, or the connection to its database.
struct Source {
  String text;
  bool isDatabase = false;
};

// The class of the workspace factory decides which text is taken: the connection string for a
// database connection, the path name for the rest. Empty text is a failure, because nothing can be
// looked up by it.
HRESULT sourceOf(IName* name, Source& source) {
  const auto workspace = query<IWorkspaceName2>(workspaceBehind(name));
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IUID> kind;
  if (!workspace || FAILED(workspace->get_WorkspaceFactory(factory.out())) || !factory ||
      FAILED(factory->get_ClassID(kind.out())) || !kind)
    return E_FAIL;
  source.isDatabase = guidOf(kind.get()) == CLSID_PldWorkspaceFactory;
  BString text;
  RETURN_IF_FAILED(source.isDatabase ? workspace->get_ConnectionString(text.out())
                                     : workspace->get_PathName(text.out()));
  source.text = text.c_str();
  return source.text.IsEmpty() ? E_FAIL : S_OK;
}

// A data layer, and a copy that shows what it showed.
struct Repointed {
  ComPtr<ILayer> layer, before;
};

// With the tables that are joined to it. A related one that the server does not open stays where it is: the layer
// shows the same without it.
HRESULT swizzleData(ILayer* layer, IDataLayer& data, IDiscoveryServerObjectAdmin* admin,
                    std::vector<Repointed>& done) {
  ComPtr<IName> name;
  if (FAILED(data.get_DataSourceName(name.out())) || !name) return E_FAIL;
  // The copy must be made before the first name changes. It is recorded even if repointing then
  // fails halfway, so SwizzleLayer can put back a layer that was only partly changed.
  done.push_back({layer, cloneOf(ComPtr<ILayer>(layer))});
  return repointNames(layer, [&](IName* table, qiroDataLink link) {
    const HRESULT result = SwizzleName(table, admin);
    // Only a related table may fail without harm; the failure of any other table is passed on and
    // undoes the whole layer.
    return FAILED(result) && link == qiroDataLinkRelate ? S_FALSE : result;
  });
}

// Goes through a group depth first and stops at the first child that fails. Layers finished by
// then stay in `done` for the caller to restore.
HRESULT swizzle(ILayer* layer, IDiscoveryServerObjectAdmin* admin, std::vector<Repointed>& done) {
  const auto group = query<ICompositeLayer>(layer);
  const auto data = query<IDataLayer>(layer);
  std::int32_t count = 0;
  if (group && FAILED(group->get_Count(&count))) return E_FAIL;
  // For a layer that is no group `count` stays 0 and the loop is skipped.
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> each;
    if (FAILED(group->get_Layer(i, each.out())) || !each || FAILED(swizzle(each.get(), admin, done)))
      return E_FAIL;
  }
  if (data) return swizzleData(layer, *data, admin, done);
  // An empty group succeeds; a layer that is neither a group nor a data layer fails.
  return group ? S_OK : E_FAIL;
}

// Sets `isComplete` for each store it reads, and stops with false at the first record that lacks
// something. With no file shares it leaves `isComplete` alone, so the caller has to start it as
// true.
bool isRegisteredFolder(const wchar_t* path, IDiscoveryServerObjectAdmin* admin, bool& isComplete) {
  RegisteredStores stores(admin, kFileShares);
  for (RegisteredStore store; stores.next(store);) {
    // A replicated store needs a client path, since the server's path alone does not say where the
    // clients keep their data.
    isComplete = store.hasInformation && !store.path.IsEmpty() && !store.kind.IsEmpty() &&
                 !(store.isReplicated() && store.clientPath.IsEmpty());
    if (!isComplete) return false;
    if (isWrittenIn(path, (store.clientPath.IsEmpty() ? store.path : store.clientPath).view())) return true;
  }
  return false;
}

bool isRegisteredDatabase(const wchar_t* text, IDiscoveryServerObjectAdmin* admin) {
  const auto connection = databaseConnection(text);
  // Text that makes no connection, such as a plain folder, cannot be a registered database, and
  // the stores need not be read.
  if (!connection) return false;
  RegisteredStores stores(admin, kEnterpriseDatabases);
  for (RegisteredStore store; stores.next(store);) {
    const bool isComplete = store.hasInformation && !store.connection.IsEmpty() && !store.kind.IsEmpty() &&
                            !(store.isReplicated() && store.clientConnection.IsEmpty());
    // As with folders, an incomplete record ends the search with false, and the stores behind it
    // are not compared.
    if (!isComplete) return false;
    const auto registered =
        databaseConnection(store.clientConnection.IsEmpty() ? store.connection : store.clientConnection);
    if (isSameDatabase(connection.get(), registered.get())) return true;
  }
  return false;
}

}  // namespace

HRESULT SwizzlePath(const wchar_t* path, IDiscoveryServerObjectAdmin* admin, BSTR* swizzled) {
  if (!path || !*path || !admin) return E_INVALIDARG;
  if (!swizzled) return E_POINTER;
  *swizzled = nullptr;
  RegisteredStore store;
  // Databases are tried only after S_FALSE from the folders; an error from the folder search is
  // returned at once. A folder keeps what follows the shared part of its path, while a database
  // connection is replaced as a whole.
  HRESULT result = findReplicatedFolder(admin, path, store);
  if (result == S_OK) return GetUpdatedWSPath(path, store.item.get(), swizzled);
  if (result == S_FALSE) result = findReplicatedDatabase(admin, databaseConnection(path).get(), store);
  return result == S_OK ? answerText(store.connection.view(), swizzled) : result;
}

HRESULT SwizzleName(IName* name, IDiscoveryServerObjectAdmin* admin) {
  if (!name || !admin) return E_INVALIDARG;
  Source source;
  BString other;
  RETURN_IF_FAILED(sourceOf(name, source));
  // `other` holds text only after S_OK. With S_FALSE the name stays as it is and the caller learns
  // that nothing was repointed.
  if (const HRESULT result = SwizzlePath(source.text, admin, other.out()); result != S_OK) return result;
  return repointName(name, [&](IWorkspaceName2& workspace) -> HRESULT {
    if (source.isDatabase) return workspace.put_ConnectionString(other);
    RETURN_IF_FAILED(workspace.putref_ConnectionProperties(nullptr));  // it says the old path
    return workspace.put_PathName(other);
  });
}

// All or nothing: either every layer below is dealt with, or the ones already changed are put back
// and the first failure is returned.
HRESULT SwizzleLayer(ILayer* layer, IDiscoveryServerObjectAdmin* admin) {
  if (!layer || !admin) return E_INVALIDARG;
  std::vector<Repointed> done;
  const HRESULT result = swizzle(layer, admin, done);
  if (SUCCEEDED(result)) return result;
  // A map is not left with some of its layers on the server's data.
  const KeptError kept;
  // The old state is assigned into the same layer objects, so whoever holds a pointer to one of
  // them sees it restored.
  for (const Repointed& each : done) query<IClone>(each.layer)->Assign(query<IClone>(each.before).get());
  return result;
}

// Reads the connection file, looks for a replicated database with that client connection and
// writes the server's connection over the same file. On S_FALSE the file is untouched.
HRESULT SwizzlePldFile(const wchar_t* connectionFile, IDiscoveryServerObjectAdmin* admin) {
  if (!connectionFile || !*connectionFile || !admin) return E_INVALIDARG;
  const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  if (!factory) return E_FAIL;
  ComPtr<IPropertySet> connection;
  RETURN_IF_FAILED(factory->ReadConnectionPropertiesFromFile(connectionFile, connection.out()));
  if (!connection) return E_FAIL;
  RegisteredStores stores(admin, kEnterpriseDatabases);
  for (RegisteredStore store; stores.next(store);) {
    // Both texts are needed: the clients' to recognise the connection, the server's to write in
    // its place.
    if (!store.isReplicated() || store.clientConnection.IsEmpty() || store.connection.IsEmpty()) continue;
    const auto registered = databaseConnection(store.clientConnection);
    if (!isSameDatabase(connection.get(), registered.get())) continue;
    const auto servers = databaseConnection(store.connection);
    // The first match decides, so later stores are not tried when its server text makes no
    // connection.
    if (!servers) return S_FALSE;
    return query<IConnectionFileWriter>(factory)->Write(servers.get(), connectionFile, VARIANT_TRUE, 0);
  }
  return S_FALSE;
}

// A group is registered only if each child is, at every depth. An empty group that holds no data
// of its own counts as registered, a layer that is neither group nor data does not.
bool IsRegisteredLayer(ILayer* layer, IDiscoveryServerObjectAdmin* admin) {
  if (!layer || !admin) return false;
  const auto group = query<ICompositeLayer>(layer);
  std::int32_t count = 0;
  if (group && FAILED(group->get_Count(&count))) return false;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> each;
    if (FAILED(group->get_Layer(i, each.out())) || !IsRegisteredLayer(each.get(), admin)) return false;
  }
  const auto data = query<IDataLayer>(layer);
  if (!data) return group != nullptr;
  if (!told(data, &IDataLayer::get_DataSourceName)) return false;
  // A relate leads away from what the layer shows.
  return SUCCEEDED(repointNames(layer, [&](IName* table, qiroDataLink link) {
    // The walk over the names is used here only to look: the callback changes none of them,
    // S_FALSE lets the walk go on, and E_FAIL makes the answer false.
    return link == qiroDataLinkRelate || IsRegisteredName(table, admin) ? S_FALSE : E_FAIL;
  }));
}

bool IsRegisteredName(IName* name, IDiscoveryServerObjectAdmin* admin) {
  Source source;
  // The order matters, since `source.text` is filled by sourceOf and read by the last test.
  return name && admin && SUCCEEDED(sourceOf(name, source)) && IsRegisteredPath(source.text, admin);
}

bool IsRegisteredPath(const wchar_t* text, IDiscoveryServerObjectAdmin* admin) {
  if (!text || !*text || !admin) return false;
  bool isComplete = true;
  // The folder search runs first and sets `isComplete` for the second half. If the first file
  // share has no kind, for example, `isComplete` becomes false, the databases are not asked, and
  // the answer is false.
  return isRegisteredFolder(text, admin, isComplete) || (isComplete && isRegisteredDatabase(text, admin));
}

bool HasManagedDatabase(IDiscoveryServerObjectAdmin* admin) {
  if (!admin) return false;
  RegisteredStores stores(admin, kEnterpriseDatabases);
  // The first store that says it is managed settles the answer. A store without information, or
  // with an `isManaged` that is missing or no boolean, ends the search with false.
  for (RegisteredStore store; stores.next(store);) {
    ComPtr<IPropertySet> information;
    Variant managed;
    store.item->get_Information(information.out());
    if (!information || FAILED(information->GetProperty(L"isManaged", managed.out())) ||
        managed.vt != VT_BOOL)
      return false;
    if (managed.boolean()) return true;
  }
  return false;
}

bool AreConnPropsEqual(IPropertySet* first, IPropertySet* second) {
  for (const wchar_t* const key : {c_server, L"PORT", L"SERVICE", c_database, c_version, c_user}) {
    BString a, b;
    // A property must be found in both sets or in neither, and then agree without regard to case.
    // If only one set has a PORT, the sets differ; if both lack it, both texts are empty and the
    // next key is compared.
    if (GetBstrProperty(first, key, a.out()) != GetBstrProperty(second, key, b.out()) ||
        a.CompareNoCase(b) != 0)
      return false;
  }
  // The server may stand in the instance, or in what the client makes an instance of.
  ConnectionPropertyRecord a, b;
  ReadConnectionProperties(first, nullptr, a);
  ReadConnectionProperties(second, nullptr, b);
  return a.instance.CompareNoCase(b.instance) == 0;
}

HRESULT GetUpdatedWSPath(const String& path, IDiscoveryDataSpaceItem* item, BSTR* updated) {
  if (!item || !updated) return E_POINTER;
  *updated = nullptr;
  return answer([&] {
    const RegisteredStore store = storeOf(item);
    // Must hold before the cut below, which uses the length of the client path as an offset into
    // the path.
    if (!isWrittenIn(path.view(), store.clientPath.view())) return E_INVALIDARG;
    // Both paths pass through plainPath so that the length fits the spelling that is cut. With
    // client path //pc/maps, 9 characters long, //pc/maps/roads/a.gdb leaves /roads/a.gdb, which
    // is then joined to the server's path and made plain again.
    const std::wstring rest = plainPath(path.view()).substr(plainPath(store.clientPath.view()).size());
    return answerText(plainPath(store.path.str() + L"/" + rest), updated);
  });
}

// A missing property and one whose value is not text both give false with a null `value`. After
// true the caller owns the string.
bool GetBstrProperty(IPropertySet* properties, const wchar_t* name, BSTR* value) {
  if (!value) return false;
  Variant found;
  *value = nullptr;
  return properties && SUCCEEDED(properties->GetProperty(name, found.out())) && found.isText() &&
         SUCCEEDED(answerText(found.text().view(), value));
}

}  // namespace qiro::DataStoreUtil
