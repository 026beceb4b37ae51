// Connections to databases, for those who show them, keep them or pass them on.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

// The texts of a connection, the password in the clear; empty for one that this user cannot read. With a
// login by the operating system there are neither user nor password. `isOSAuthentication` may be null.
HRESULT GetWorkspaceConnectionInfo(IWorkspace* workspace, String& server, String& instance, String& database,
                                   String& user, String& password, bool* isOSAuthentication);
HRESULT GetWorkspaceConnectionInfoEx(IPropertySet* properties, String& server, String& instance,
                                     String& database, String& user, String& password,
                                     bool* isOSAuthentication);

// Tells a connection object which parts (login, version, historical marker) the properties leave out.
HRESULT SetHiddenConnectionPropertiesFlags(IPropertySet* properties, IUnknown* target);

// Texts that only this user can read again. Empty for what cannot be turned.
void EncryptString(String text, String& result);
void DecryptString(String text, String& result);

}  // namespace qiro::GeoprocessingUtil
