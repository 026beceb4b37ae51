// Addresses of services, and the texts of connections that servers keep.
#pragma once

#include "platform/json/json.h"
#include "platform/text/bstring.h"

namespace qiro {

struct IDiscoveryDataSpaceItem;
struct IDiscoveryServerObjectAdmin;
struct IServerEnvironment;
struct IVQCServerConnection;
struct IVQCServerConnectionAdmin;

namespace ServiceUtilities {

// "https://example.org:6443/server/rest/services?f=json" is scheme, host, port, path and query, without the
// signs between them. A failure for an address that cannot be asked.
HRESULT ParseUrl(const wchar_t* url, BString& scheme, BString& host, BString& port, BString& path,
                 BString& query);
// The first part of a path and what follows: "server" and "rest/services".
HRESULT ParsePath(const wchar_t* path, BString& first, BString& rest);
// The same parts put together again.
BString BuildUrl(const wchar_t* scheme, const wchar_t* host, const wchar_t* port, const wchar_t* path,
                 const wchar_t* query);

// What a service's server says about itself: "owningSystemUrl". Null when it says nothing.
ComPtr<IJSONObject> GetRestInfoForService(const wchar_t* url);

// "DSID=…": a connection that names a registered data store instead of a place.
bool IsDSIDConnectionString(const BString& connection);
HRESULT GetUnmodifiedOleDBConnString(const BString& registered, BString& connection);
bool IsOleDBConnectionStringSame(const BString& a, const BString& b);

// The token and the referer of the request that this thread works on.
HRESULT GetCurrRequestIdentity(IServerEnvironment* environment, BSTR* token, BSTR* referer);
bool RunningInAHostedServer(IVQCServerConnectionAdmin* admin);  // in the one that keeps the portal's layers
HRESULT GetConnToMyHostingServer(IJSONObject* description, IVQCServerConnection** connection);
HRESULT GetManagedEgdbDataStoreItem(IDiscoveryServerObjectAdmin* admin, IDiscoveryDataSpaceItem** item);
HRESULT GetEgdbConnectionString(IDiscoveryDataSpaceItem* item, BSTR* connection);
HRESULT GetEgdbConnectionStringWithDSID(IDiscoveryDataSpaceItem* item, BSTR* connection);

}  // namespace ServiceUtilities
}  // namespace qiro
