#include "src/consolidation/swizzle.h"

#include <filesystem>

#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "qiro/server/connectionproperties.h"
#include "qiro/server/datastoreutil.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/scripts/programparts.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/warnings.h"
#include "src/server/registeredstores.h"

namespace qiro::consolidation {
namespace {

// Who logs in where. A database is registered for a login, not for all who know its name.
struct Login {
  explicit Login(IPropertySet* connection) {
    GeoprocessingUtil::GetWorkspaceConnectionInfoEx(connection, server, instance, database, user, password,
                                                    nullptr);
  }
  bool shares(String Login::*part, const Login& other) const {
    return (this->*part).CompareNoCase(other.*part) == 0;
  }
  friend bool operator==(const Login& a, const Login& b) {
    return a.shares(&Login::server, b) && a.shares(&Login::instance, b) && a.shares(&Login::database, b) &&
           a.shares(&Login::user, b) && a.password == b.password;
  }
  // Tables are called the same in one database, whoever logs in, and in one that the same user has elsewhere.
  bool knowsNamesOf(const Login& other) const {
    return shares(&Login::database, other) &&
           (shares(&Login::user, other) ||
            (shares(&Login::server, other) && shares(&Login::instance, other)));
  }
  String server, instance, database, user, password;
};

ComPtr<IPropertySet> clientsConnection(IDiscoveryDataSpaceItem* item) {
  const RegisteredStore store = storeOf(item);
  return databaseConnection(store.clientConnection.IsEmpty() ? store.connection : store.clientConnection);
}

bool isRegistered(const ServerStores& stores, IPropertySet* connection) {
  const Login wanted(connection);
  for (const auto& item : elementsOf<IDiscoveryDataSpaceItem>(stores.databases)) {
    const auto clients = item ? clientsConnection(item.get()) : nullptr;
    if (clients && Login(clients.get()) == wanted) return true;
  }
  return false;
}

// What the server calls the connection; the same where it says nothing else. Null when it does not know it.
ComPtr<IPropertySet> serversConnection(const ServerStores& stores, const ComPtr<IPropertySet>& connection) {
  if (!connection || !isRegistered(stores, connection.get())) return nullptr;
  const auto texts = create<IWorkspaceFactoryConnectionText>(CLSID_PldWorkspaceFactory);
  BString text, swizzled;
  if (!texts || FAILED(texts->ToString(connection.get(), text.out()))) return nullptr;
  const bool isKnown = stores.helper && SUCCEEDED(stores.helper->GetSwizzledConnString(
                                            text, BString(L"PLD"), swizzled.out(), nullptr));
  return isKnown && !swizzled.IsEmpty() ? databaseConnection(swizzled) : connection;
}

// Relative paths begin in the toolbox's folder.
String fullPath(const ServerStores& stores, const String& path) {
  const String database = GPCatalogPath(path).GetDatabase();
  const String inFolder = database.IsEmpty() ? path : database;
  const String below = stores.toolboxFolder + L"/";
  const bool isBelow = !stores.toolboxFolder.IsEmpty() && !FileExists(inFolder.view()) &&
                       FileExists((below + inFolder).view());
  return isBelow ? below + path : path;
}

// "owner.transport/owner.roads" is "transport/roads" in another database: its owner may be another one.
String withoutOwners(const String& inner) {
  String names;
  for (const String& part : DelimitedList(inner.view(), L'/'))
    names += L"/" + part.Mid(part.ReverseFind(L'.') + 1);
  return names;
}

// "town.owner.roads" is "owner.roads" where `connection` leads to a database with another name.
HRESULT dropDatabase(const ServerStores& stores, IDatasetName& dataset, IPropertySet* connection) {
  BString name;
  RETURN_IF_FAILED(dataset.get_Name(name.out()));
  const String full(name.c_str());
  const int end = full.Find(L'.');
  if (end < 0 || full.Find(L'.', end + 1) < 0) return S_OK;
  if (Login(connection).database.CompareNoCase(full.Left(end)) == 0) return S_OK;
  for (const auto& item : elementsOf<IDiscoveryDataSpaceItem>(stores.databases)) {
    const auto clients = item ? clientsConnection(item.get()) : nullptr;
    if (clients && Login(clients.get()).database.CompareNoCase(full.Left(end)) == 0)
      return dataset.put_Name(full.Mid(end + 1));
  }
  return S_OK;
}

// The connection file as the server needs it; empty when its database is not registered.
String serversConnectionFile(PackageRun& run, const String& file) {
  ServerStores& stores = run.stores;
  const std::wstring original = canonicalPath(file.view());
  if (const auto known = stores.connectionFiles.find(original); known != stores.connectionFiles.end())
    return known->second;
  const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  ComPtr<IPropertySet> connection;
  if (!factory || stores.toolboxFolder.IsEmpty() ||
      FAILED(factory->ReadConnectionPropertiesFromFile(file, connection.out())))
    return {};
  const auto servers = serversConnection(stores, connection);
  if (!servers) return {};
  const String target =
      isToolboxs(run, file) ? file : freeFile(stores.toolboxFolder, FileSystemPath(file).GetFile());
  // The writer replaces the file as a whole.
  if (FAILED(query<IConnectionFileWriter>(factory)->Write(servers.get(), target, VARIANT_TRUE, 0))) return {};
  stores.connectionFiles[original] = stores.connectionFiles[canonicalPath(target.view())] = target;
  if (Login(servers.get()).knowsNamesOf(Login(connection.get()))) stores.withSameNames.insert(target.str());
  return target;
}

// Who gets a folder may open what is in it.
void swizzleDocumentsAt(PackageRun& run, const String& path) {
  std::error_code ignored;
  if (isPlainFolder(path) && isToolboxs(run, path))
    for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(path.view()), ignored))
      swizzleIfDocument(run, fromUtf8(entry.path().string()));
  swizzleIfDocument(run, path);
}

}  // namespace

// Once, whoever names it, as connection files. One that cannot be changed stops nobody, and is told.
void swizzleIfDocument(PackageRun& run, const String& path) {
  const String kind = FileSystemPath(path).GetExtension();
  if (kind.CompareNoCase(L".lyr") != 0 && kind.CompareNoCase(L".mxd") != 0 &&
      kind.CompareNoCase(L".msd") != 0)
    return;
  if (!FileExists(path.view()) ||
      !run.stores.connectionFiles.emplace(canonicalPath(path.view()), path).second)
    return;
  const HRESULT changed = answer([&] { swizzleDocument(run, path); });
  if (changed == E_ABORT) throw changed;
  if (FAILED(changed)) warnOfLoss(L"'" + path + L"' still names its own data", changed);
}

bool isToolboxs(const PackageRun& run, const String& file) {
  const String& folder = run.stores.toolboxFolder;
  return !folder.IsEmpty() &&
         (liesIn(file.view(), folder.view()) || PackageFolders::isCommonData(file, folder));
}

std::optional<String> swizzledPath(PackageRun& run, const String& given) {
  if (given.IsEmpty()) return {};
  const KeptError quiet;
  const ServerStores& stores = run.stores;
  String path = fullPath(stores, given);
  path.Replace(L'\\', L'/');
  const auto end = static_cast<int>(endOfConnectionFile(path));
  if (end > 0 && path.Left(end).EndsWithNoCase(L".pld")) {
    const String file = serversConnectionFile(run, path.Left(end));
    const String inner = path.Mid(end);
    if (file.IsEmpty()) return {};
    return file + (stores.withSameNames.contains(file.str()) ? inner : withoutOwners(inner));
  }
  for (const auto& item : elementsOf<IDiscoveryDataSpaceItem>(stores.folders)) {
    BString servers;
    if (item && meansPathsOf(storeOf(item.get()), stores.hostName, path) &&
        SUCCEEDED(DataStoreUtil::GetUpdatedWSPath(path, item.get(), servers.out())))
      return String(servers.c_str());
  }
  swizzleDocumentsAt(run, path);
  return {};
}

String swizzledText(PackageRun& run, const String& text) {
  const auto endsInSlash = [](const String& path) {
    return path.EndsWithNoCase(L"/") || path.EndsWithNoCase(L"\\");
  };
  if (const int end = text.Find(L';'); end >= 0)
    return swizzledText(run, text.Left(end)) + L";" + swizzledText(run, text.Mid(end + 1));
  if (FileSystemPath(text).IsRelative()) {
    const String meant = textMeant(text, run.stores.toolboxFolder);
    meant == text ? swizzleIfDocument(run, fullPath(run.stores, text)) : swizzleDocumentsAt(run, meant);
    return text;
  }
  const auto servers = swizzledPath(run, text);
  // "/data/" has a name put behind it.
  return !servers ? text : endsInSlash(text) && !endsInSlash(*servers) ? *servers + L"/" : *servers;
}

bool swizzleWorkspace(PackageRun& run, IName* name, bool withConnections) {
  const KeptError quiet;
  const auto dataset = query<IDatasetName>(name);
  ComPtr<IWorkspaceName> shared;
  if (!dataset || FAILED(dataset->get_WorkspaceName(shared.out())) || !shared) return false;
  const auto workspace = cloneOf(shared);  // other names may have the same one
  BString path;
  auto type = qiroFileSystemWorkspace;
  check(workspace->get_PathName(path.out()));
  check(workspace->get_Type(&type));
  const auto servers = path.IsEmpty() ? std::optional<String>() : swizzledPath(run, path.c_str());
  bool isChanged = servers && SUCCEEDED(workspace->put_PathName(*servers));
  if (withConnections && type == qiroRemoteDatabaseWorkspace) {
    ComPtr<IPropertySet> connection;
    if (const HRESULT lost = workspace->get_ConnectionProperties(connection.out()); FAILED(lost))
      return warnOfLoss(L"'" + catalogPathOf(name) + L"' is named as before", lost), false;
    // A connection file that was changed says the server's connection already.
    if (const auto registered = serversConnection(run.stores, connection))
      isChanged = SUCCEEDED(workspace->putref_ConnectionProperties(registered.get()));
  }
  if (isChanged && type == qiroRemoteDatabaseWorkspace) {
    ComPtr<IPropertySet> connection;
    check(workspace->get_ConnectionProperties(connection.out()));
    check(dropDatabase(run.stores, *dataset, connection.get()));
  }
  return isChanged && SUCCEEDED(putWorkspace(*dataset, workspace.get()));
}

}  // namespace qiro::consolidation
