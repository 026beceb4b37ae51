#include "qiro/server/swizzlehelper.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/utilities.h"
#include "platform/os/canonicalpath.h"
#include "platform/server/serviceutilities.h"
#include "platform/text/told.h"
#include "qiro/server/datastoreutil.h"
#include "src/server/registeredstores.h"

namespace qiro {
namespace {

constexpr const wchar_t* kPld = L"PLD";
constexpr const wchar_t* kPldFactory = L"qiroDataSourcesGDB.PldWorkspaceFactory";
constexpr const wchar_t* kPathPrefix = L"DATABASE=";

ComPtr<IDataStoreRegistry> lookupAt(IDiscoveryServerObjectAdmin* admin) {
  const auto registry = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  if (const auto lookup = query<IDataStoreLookup>(registry)) lookup->putref_Server(admin);
  return registry;
}

ComPtr<IName> workspaceName(IPropertySet* connection) {
  const auto name = create<IWorkspaceName>(CLSID_WorkspaceName);
  name->put_WorkspaceFactoryProgID(kPldFactory);
  name->putref_ConnectionProperties(connection);
  return query<IName>(name);
}

HRESULT arrayOf(const std::vector<ComPtr<IDiscoveryDataSpaceItem>>& items, IArray** array) {
  const auto list = create<IArray>(CLSID_Array);
  for (const auto& item : items) RETURN_IF_FAILED(list->Add(item.get()));
  return list.copyTo(array);
}

}  // namespace

SwizzleHelper::SwizzleHelper() : m_workspaces(create<ISet>(CLSID_Set)) {}

HRESULT SwizzleHelper::InitForPublishing(IVQCServerConnection* connection, IDiscoveryServerObjectAdmin* admin,
                                         ISDMapping* mapping) {
  return InitInternal(connection, admin, publishing, mapping);
}
HRESULT SwizzleHelper::InitForExternalizing(IVQCServerConnection* connection,
                                            IDiscoveryServerObjectAdmin* admin) {
  return InitInternal(connection, admin, externalizing, nullptr);
}

HRESULT SwizzleHelper::InitInternal(IVQCServerConnection* connection, IDiscoveryServerObjectAdmin* admin,
                                    swizzleHelperMode mode, ISDMapping* mapping) {
  m_connection = connection, m_admin = admin, m_mode = mode, m_mapping = mapping;
  // What another server said does not hold for this one.
  m_fileShares.clear(), m_databases.clear(), m_answers.clear();
  if ((mode == publishing) != (mapping != nullptr) || !admin) return E_INVALIDARG;
  RETURN_IF_FAILED(CacheDataStores());
  const auto registry = lookupAt(admin);
  VARIANT_BOOL available = VARIANT_FALSE;
  return registry && SUCCEEDED(registry->get_IsAvailable(&available)) && available ? S_OK : E_FAIL;
}

HRESULT SwizzleHelper::CacheDataStores() {
  RegisteredStores shares(m_admin.get(), kFileShares);
  if (FAILED(shares.listing())) return SetError(E_FAIL, L"Failed to get registered file data stores.");
  for (RegisteredStore store; shares.next(store);) {
    ComPtr<IPropertySet> information;
    store.item->get_Information(information.out());
    // One without a path of the publisher's would have everything in it.
    const bool isUsable = information && !store.path.IsEmpty() && !store.clientPath.IsEmpty();
    if (isUsable && GetStoreConnectionType(information.get()) == replicated)
      m_fileShares.push_back(store.item);
  }
  RegisteredStores databases(m_admin.get(), kEnterpriseDatabases);
  if (FAILED(databases.listing())) return SetError(E_FAIL, L"Failed to get registered egdb data stores.");
  for (RegisteredStore store; databases.next(store);) {
    ComPtr<IPropertySet> information;
    store.item->get_Information(information.out());
    if (!information) return E_UNEXPECTED;
    if (GetStoreConnectionType(information.get()) != serverOnly) m_databases.push_back(store.item);
  }
  return S_OK;
}

SwizzleHelper::qiroDataStoreConnType SwizzleHelper::GetStoreConnectionType(IPropertySet* information) {
  BString kind;
  GetStringProperty(information, cDataStoreConnectionType, kind.out());
  return kind.CompareNoCase(L"shared") == 0       ? shared
         : kind.CompareNoCase(L"serverOnly") == 0 ? serverOnly
         : kind.CompareNoCase(L"replicated") == 0 ? replicated
                                                  : unknown;
}

HRESULT SwizzleHelper::GetReplicatedStores(IArray** fileShareStores, IArray** databaseStores) {
  if (!fileShareStores || !databaseStores) return E_POINTER;
  RETURN_IF_FAILED(arrayOf(m_fileShares, fileShareStores));
  return arrayOf(m_databases, databaseStores);
}

HRESULT SwizzleHelper::GetSwizzledConnString(const BString& connection, connStringType type, BSTR* swizzled,
                                             qiroDataStoreConnType* storeType) {
  const wchar_t* const kind = type == pldConnection ? kPld : type == oleConnection ? cOLEDatabase : L"";
  return GetSwizzledConnString(connection, BString(kind), swizzled, storeType);
}

HRESULT SwizzleHelper::GetSwizzledConnString(const BString& connection, const BString& kind, BSTR* swizzled,
                                             qiroDataStoreConnType* storeType) {
  if (!swizzled) return E_POINTER;
  *swizzled = nullptr;
  if (storeType) *storeType = unknown;
  const bool isDatabase = kind.CompareNoCase(kPld) == 0;
  if (m_mode == externalizing && (!isDatabase || ServiceUtilities::IsDSIDConnectionString(connection)))
    return S_FALSE;

  const std::wstring key(connection.view());
  auto found = m_answers.find(key);
  if (found == m_answers.end()) {
    Answer answer;
    const HRESULT result = isDatabase                              ? swizzleDatabase(connection, answer)
                           : kind.CompareNoCase(cOLEDatabase) == 0 ? swizzleOle(connection, answer)
                                                                   : swizzlePath(connection, answer);
    if (result != S_OK) return result;
    found = m_answers.emplace(key, std::move(answer)).first;
  }
  if (storeType) *storeType = found->second.storeType;
  return answerText(found->second.connection, swizzled);
}

HRESULT SwizzleHelper::swizzleOle(const BString& connection, Answer& answer) {
  ComPtr<IDiscoveryDataSpaceItem> item;
  if (const HRESULT result = FindOledbStoreReplicated(connection, item.out()); result != S_OK) return result;
  BString plain;
  RETURN_IF_FAILED(ServiceUtilities::GetUnmodifiedOleDBConnString(storeOf(item.get()).connection, plain));
  answer = {plain.c_str(), replicated};
  return S_OK;
}

HRESULT SwizzleHelper::swizzleDatabase(const BString& connection, Answer& answer) {
  const auto properties = databaseConnection(connection);
  const auto registry = lookupAt(m_admin.get());
  const auto name = workspaceName(properties.get());
  if (!properties || !registry) return E_FAIL;
  VARIANT_BOOL registered = VARIANT_FALSE;
  BString clients, servers;
  if (m_mode == externalizing) {
    const auto lookup = query<IDataStoreLookup>(registry);
    if (!lookup) return E_FAIL;
    RETURN_IF_FAILED(lookup->LookUpForExternalizing(name.get(), &registered, servers.out()));
    answer = {servers.c_str(), unknown};
    return registered ? S_OK : S_FALSE;
  }
  RETURN_IF_FAILED(registry->LookUp(name.get(), &registered, clients.out(), servers.out()));
  if (!registered) return S_FALSE;
  answer = {servers.c_str(), clients.CompareNoCase(servers) == 0 ? shared : replicated};
  // The server's database may be out of reach from here: then nothing is kept open.
  const KeptError kept;
  ComPtr<IWorkspace> workspace;
  const auto factory = create<IWorkspaceFactoryOpenText>(CLSID_PldWorkspaceFactory);
  if (factory && SUCCEEDED(factory->OpenFromString(servers, 0, workspace.out())) && workspace)
    m_workspaces->Add(workspace.get());
  return S_OK;
}

HRESULT SwizzleHelper::swizzlePath(const BString& connection, Answer& answer) {
  String path(connection);
  const bool hasPrefix = path.StartsWithNoCase(kPathPrefix);
  if (hasPrefix) path = path.Mid(String(kPathPrefix).GetLength());
  ComPtr<IDiscoveryDataSpaceItem> item;
  BString updated;
  RETURN_IF_FAILED(FindFileShareStoreReplicated(path, item.out()));
  if (!item) return S_FALSE;
  RETURN_IF_FAILED(DataStoreUtil::GetUpdatedWSPath(path, item.get(), updated.out()));
  answer = {(hasPrefix ? kPathPrefix : L"") + std::wstring(updated.view()), replicated};
  return S_OK;
}

HRESULT SwizzleHelper::FindOledbStoreReplicated(const BString& connection, IDiscoveryDataSpaceItem** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  for (const auto& each : m_databases) {
    if (ServiceUtilities::IsOleDBConnectionStringSame(connection, storeOf(each.get()).clientConnection))
      return each.copyTo(item);
  }
  return S_FALSE;
}

HRESULT SwizzleHelper::FindFileShareStoreReplicated(const String& path, IDiscoveryDataSpaceItem** item) {
  if (!item) return E_POINTER;
  *item = nullptr;
  const std::wstring host = publishersHost();
  for (const auto& each : m_fileShares) {
    const RegisteredStore store = storeOf(each.get());
    if (meansPathsOf(store, host, path) && isWrittenIn(path.view(), store.clientPath.view()))
      return each.copyTo(item);
  }
  return S_OK;
}

// A path with the letter of a drive, as other systems have it.
bool SwizzleHelper::PathIsLocal(const String& path) {
  const std::wstring_view text = path.view();
  const auto isLetter = [](wchar_t c) { return (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z'); };
  return text.size() >= 3 && isLetter(text[0]) && text[1] == L':' && (text[2] == L'/' || text[2] == L'\\');
}

std::wstring SwizzleHelper::publishersHost() const {
  const auto server = told(m_mapping, &ISDMapping::get_PublishingServer);
  return told(server, &IServerHostName::get_HostName).str();
}

HRESULT SwizzleHelper::GetStringProperty(IPropertySet* information, const wchar_t* name, BSTR* value) {
  if (!value) return E_POINTER;
  return DataStoreUtil::GetBstrProperty(information, name, value) ? S_OK : E_FAIL;
}

HRESULT SwizzleHelper::SetError(HRESULT result, const wchar_t* description) {
  return reportError(result, description);
}

}  // namespace qiro
