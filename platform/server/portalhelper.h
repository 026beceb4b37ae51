// What a portal is asked. Which portal, and as whom, follows from where the process runs: in a server it is
// that server's, and the user is the one of the request; elsewhere it is where the user has signed in.
//
// A failure leaves words that name the address.
#pragma once

#include "platform/json/json.h"
#include "platform/server/messageconnection.h"

namespace qiro {

struct IServerEnvironment;
struct IVQCServerObjectName;

namespace PortalHelper {

HRESULT GetOwningSystemUrl(BSTR* url);  // a failure when the server belongs to no portal
HRESULT GetPrivateServiceUrl(const wchar_t* url, BSTR* privateUrl);  // empty when there is none
// The user and the organisation of the current request; the first may be null, both may be empty.
HRESULT GetUserInfo(IServerEnvironment* environment, BSTR* user, BSTR* organisation);
// "serverUrl", "expiration" (minutes). A failure for a server that the portal does not know.
HRESULT GetServerToken(IRESTParameters* parameters, BSTR* token, BSTR* referer);

HRESULT PortalSearch(IRESTParameters* parameters, IJSONObject** reply);  // "q": "id:X AND accountid:Y"
HRESULT CheckService(IRESTParameters* parameters, bool* exists);         // "name", "type"
HRESULT CreateServiceItem(IRESTParameters* parameters, IPropertySet* properties, IJSONObject** reply);

HRESULT GetItem(const wchar_t* itemId, IJSONObject** item);
HRESULT GetItemDataAsJSON(const wchar_t* itemId, IJSONObject** data);  // null for an item without data alone
HRESULT GetItemDataAsFile(const wchar_t* itemId, const wchar_t* path);
HRESULT UpdateItem(const wchar_t* itemId, IRESTParameters* parameters, IPropertySet* properties);
HRESULT RefreshItem(const wchar_t* itemId);
HRESULT DeleteItem(const wchar_t* itemId, IPropertySet* properties);
ComPtr<IJSONObject> GetServiceConfiguration(IVQCServerObjectName* service);  // null when it is unknown

// Hands out the whole reply, also one that holds an "error".
HRESULT HostedFeatureServiceAdmin(const wchar_t* adminUrl, IMessageConnection* connection,
                                  IRESTParameters* parameters, IJSONObject** reply);

}  // namespace PortalHelper
}  // namespace qiro
