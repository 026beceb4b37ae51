// What requests to servers and portals look like: the one place where addresses and names of their parts
// stand.
//
// All are posted as forms and answered with an object of JSON, with "error" for a failure. A login goes in
// the header "Authorization: Bearer TOKEN".
#pragma once

#include <string>

#include "platform/server/messageconnection.h"

namespace qiro::requests {

// Below the address of a server, "https://example.org/server":
inline constexpr const wchar_t* kServices =
    L"/rest/services";                                    // /NAME/TYPE below it → a service's description
inline constexpr const wchar_t* kInfo = L"/rest/info";    // → "owningSystemUrl": the server's portal
inline constexpr const wchar_t* kToken = L"/rest/token";  // "user", "password" → "token"
inline constexpr const wchar_t* kDataItems = L"/rest/admin/data/items";  // "parentPath" or "path" → "items"
inline constexpr const wchar_t* kServiceProperties =
    L"/rest/admin/serviceProperties";  // "name", "type" → "properties"
inline constexpr const wchar_t* kHostingServer =
    L"/rest/admin/hostingServer";  // that of the portal's layers: "url"
//   An item has "path", "clientPath", "type" ("folder", "fileShare", "database") and "info".

// Below the address of a portal:
inline constexpr const wchar_t* kSearch = L"/search";  // "q" → "results"
inline constexpr const wchar_t* kServerToken =
    L"/serverToken";  // "serverUrl", "expiration" → "token", "referer"
inline constexpr const wchar_t* kPrivateUrl = L"/privateUrl";        // "url" → "privateUrl", empty for none
inline constexpr const wchar_t* kCheckService = L"/services/check";  // "name", "type" → "exists"
inline constexpr const wchar_t* kCreateService = L"/services/create";  // … → "itemId", "serviceUrl"
inline constexpr const wchar_t* kConfiguration = L"/services/configuration";  // "serverUrl", "name", "type"
inline constexpr const wchar_t* kItems = L"/items/";   // /items/ID → the item, and below it:
inline constexpr const wchar_t* kItemData = L"/data";  // → "data", null for an item without
inline constexpr const wchar_t* kItemFile = L"/file";  // the same as it was stored
inline constexpr const wchar_t* kUpdateItem = L"/update";
inline constexpr const wchar_t* kRefreshItem = L"/refresh";
inline constexpr const wchar_t* kDeleteItem = L"/delete";

// A connection that logs in with a token; without one for an empty token.
ComPtr<IMessageConnection> connectionWith(const std::wstring& token, const std::wstring& referer);

// Sends what the parameters say, and "f=json" if they do not say how to answer. They may be null. Throws.
ComPtr<IJSONObject> ask(IMessageConnection& connection, const std::wstring& url,
                        IRESTParameters* parameters = nullptr);

// Parameters from names and texts: {{L"q", query}}.
ComPtr<IRESTParameters> parametersOf(std::initializer_list<std::pair<const wchar_t*, std::wstring>> texts);

// The members of an object, without those that are objects or arrays themselves.
ComPtr<IPropertySet> propertiesOf(IJSONObject& object);

// One part of an address, whatever letters it has. Throws for an empty one and for "." and "..".
std::wstring pathPart(const std::wstring& text);

}  // namespace qiro::requests
