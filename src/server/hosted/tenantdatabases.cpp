/*
 * Finds the databases that a tenant may use and gives out their names or connections. The tenant
 * comes from the server environment or straight from the caller, and an empty one means a server
 * without tenants. GetTenantDataSources lists names; the two connection functions go through
 * findDatabase, which gets the item from findItem and asks for its connection string. Failures are
 * thrown inside and become results in answer.
 */
#include "qiro/server/tenantdatabases.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/workspace.h"
#include "platform/server/portalhelper.h"
#include "platform/server/serviceutilities.h"
#include "platform/text/bstring.h"
#include "qiro/support/library.h"
#include "src/server/hosted/hostingserver.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kTenantWithoutDatabase = 210;
constexpr int kNoDatabase = 248;

// The two texts lie in different modules: the general one in the resources, the one that names
// tenant and data source in the library. An empty tenant gets the general one.
[[noreturn]] void refuse(const std::wstring& tenant, const std::wstring& dataSource) {
  String words(kNoDatabase, resourceModule());
  if (!tenant.empty()) words.FormatMessageW(kTenantWithoutDatabase, libraryModule(), tenant, dataSource);
  throw Failure{E_FAIL, words.str()};
}

std::wstring tenantOf(IServerEnvironment* environment) {
  ComPtr<IServerEnvironment> current(environment);
  BString tenant;
  // A caller without an environment gets the one that is current for the call.
  if (!current) check(GetCurrentServerEnvironment(current.out()));
  check(PortalHelper::GetUserInfo(current.get(), nullptr, tenant.out()));
  return tenant.c_str();
}

bool isDatabase(IDiscoveryDataSpaceItem& item) {
  auto kind = qiroDataItemFolder;
  // An item whose kind cannot be read counts as no database.
  return SUCCEEDED(item.get_Kind(&kind)) && kind == qiroDataItemDatabase;
}

// A name comes from a service's reply: it must not lead to the databases of others.
bool isPlainName(const std::wstring& name) {
  // An empty name passes: findItem then looks at the tenant's folder itself, and its check of the
  // kind decides.
  return name != L"." && name != L".." && name.find_first_of(L"/\\") == std::wstring::npos;
}

std::wstring folderOf(const std::wstring& tenant) { return kEnterpriseDatabases + (L"/" + tenant); }

// Three ways lead to an item: by tenant and name below the tenant's folder, by dataSource as the
// whole path on a hosted server, or else to the managed store of the hosting server. Whichever it
// was, the result must be a database.
ComPtr<IDiscoveryDataSpaceItem> findItem(const std::wstring& tenant, const std::wstring& dataSource) {
  const auto admin = adminOf(ownServer().get());
  if (!admin) throw E_FAIL;
  ComPtr<IDiscoveryDataSpaceItem> item;
  if (!tenant.empty()) {
    // Must come before the path is put together, since a name like "../other" would lead out of
    // the tenant's folder.
    if (!isPlainName(tenant) || !isPlainName(dataSource)) refuse(tenant, dataSource);
    const std::wstring path = folderOf(tenant) + (dataSource.empty() ? L"" : L"/" + dataSource);
    admin->FindItem(path.c_str(), item.out());
  } else if (ServiceUtilities::RunningInAHostedServer(nullptr)) {
    admin->FindItem(dataSource.c_str(), item.out());
  } else {
    check(ServiceUtilities::GetManagedEgdbDataStoreItem(adminOf(hostingServer().get()).get(), item.out()));
  }
  // The results of FindItem are not looked at above, so a search that found nothing is refused
  // here.
  if (!item || !isDatabase(*item)) refuse(tenant, dataSource);
  return item;
}

BString findDatabase(const std::wstring& tenant, const std::wstring& dataSource) {
  const auto item = findItem(tenant, dataSource);
  BString connection, id;
  check(ServiceUtilities::GetEgdbConnectionString(item.get(), connection.out()));
  // Only a hosted server without a tenant needs more than the plain connection string; it gets
  // "id;connection".
  if (!tenant.empty() || !ServiceUtilities::RunningInAHostedServer(nullptr)) return connection;
  // The hosting server names its store by the id, too.
  check(ServiceUtilities::GetEgdbConnectionStringWithDSID(item.get(), id.out()));
  return BString(String(id.view()) + L";" + String(connection.view()));
}

std::vector<std::wstring> namesOf(const std::wstring& tenant) {
  std::vector<std::wstring> names;
  ComPtr<IEnumDataSpaceItem> items;
  // The closing slash keeps tenant "a1" from matching the items of "a10", and leaves the bare name
  // when it is cut off.
  const std::wstring place = folderOf(tenant) + L"/";
  const auto admin = adminOf(ownServer().get());
  if (!admin) throw E_FAIL;
  if (isPlainName(tenant)) admin->ItemsUnder(folderOf(tenant).c_str(), items.out());
  for (const ComPtr<IDiscoveryDataSpaceItem>& item : elementsOf(items)) {
    BString path;
    check(item->get_Path(path.out()));
    if (isDatabase(*item) && path.view().starts_with(place))
      names.emplace_back(path.view().substr(place.size()));
  }
  return names;
}

}  // namespace

HRESULT GetTenantDataSources(IServerEnvironment* environment, IStringArray** dataSources) {
  if (!dataSources) return E_POINTER;
  *dataSources = nullptr;
  return answer([&] {
    const auto found = create<IStringArray>(CLSID_StrArray);
    if (!found) throw E_OUTOFMEMORY;
    const std::wstring tenant = tenantOf(environment);
    if (!tenant.empty()) {
      const std::vector<std::wstring> names = namesOf(tenant);
      // No names at all is an error to the caller, not an empty list.
      if (names.empty()) refuse(L"", L"");
      for (const std::wstring& name : names) check(found->Add(name.c_str()));
    } else {
      ComPtr<IDiscoveryDataSpaceItem> item;
      BString path;
      const auto admin = adminOf(hostingServer().get());
      if (FAILED(ServiceUtilities::GetManagedEgdbDataStoreItem(admin.get(), item.out()))) refuse(L"", L"");
      check(item->get_Path(path.out()));
      // Without a tenant the list has one entry, the full path of the managed store rather than a
      // bare name.
      check(found->Add(path));
    }
    return found.copyTo(dataSources);
  });
}

HRESULT GetTenantConnectionString(IServerEnvironment* environment, const wchar_t* dataSource,
                                  BSTR* connectionString) {
  if (!connectionString) return E_POINTER;
  *connectionString = nullptr;
  return answer([&] {
    // A null dataSource becomes empty, as constructing a std::wstring from null is not allowed.
    return findDatabase(tenantOf(environment), dataSource ? dataSource : L"").copyTo(connectionString);
  });
}

// Here the caller says which tenant is meant, and no environment is asked. Null for tenant or
// dataSource counts as empty.
HRESULT GetTenantConnectionProperties(const wchar_t* tenant, const wchar_t* dataSource,
                                      IPropertySet** properties) {
  if (!properties) return E_POINTER;
  *properties = nullptr;
  return answer([&] {
    const BString connection = findDatabase(tenant ? tenant : L"", dataSource ? dataSource : L"");
    const auto factory = create<IWorkspaceFactoryConnectionText>(CLSID_PldWorkspaceFactory);
    return factory ? factory->FromString(connection, properties) : E_FAIL;
  });
}

}  // namespace qiro::HostedGPUtil
