// Servers and their services, opened by name, address or connection file.
//
//   ComPtr<IUnknown> connection, service;
//   const wchar_t* const address = L"https://example.org/server/services";
//   RETURN_IF_FAILED(OpenServerConnectionURL(address, L"anna", password, connection.out()));
//   RETURN_IF_FAILED(OpenGPServer(connection.get(), L"Roads/Network", service.out()));  // an IServerObject
//
// A failure leaves words that name the address, and hands nothing out.
#pragma once

#include "platform/geodatabase/name.h"

namespace qiro::GeoprocessingUtil {

// A connection file (.vqc), or the name of a machine.
HRESULT OpenServerConnectionLAN(const wchar_t* fileOrMachine, IUnknown** connection);

// `user` may also be "UseSSOIdentityIfPortalOwned" (the identity at the portal that the server belongs to),
// "checkForAuthentication" (no login: the server says whether it wants one), or "token=…" with the referer in
// place of the password.
HRESULT OpenServerConnectionURL(const wchar_t* url, const wchar_t* user, const wchar_t* password,
                                IUnknown** connection);

HRESULT OpenGPServer(IUnknown* connection, const wchar_t* service, IUnknown** opened);
HRESULT OpenMapServer(IUnknown* connection, const wchar_t* service, IUnknown** opened);
HRESULT GetMapServerNameObject(IUnknown* connection, const wchar_t* service, IName** name);

}  // namespace qiro::GeoprocessingUtil
