// Addresses of services taken apart, and names for the tables that their rows are fetched into.
//
//   https://example.org/server/rest/services/Roads/Network/FeatureServer/0
#pragma once

#include "platform/geodatabase/workspace.h"

namespace qiro::HostedGPUtil {

// A failure for what is no address leaves "Invalid layer URL …".
HRESULT GetHostnameFromUrl(const wchar_t* url, BSTR* host);  // as it is written
// The address under which a hosted feature service is administered.
HRESULT HostedServiceAdminUrlFromRest(const wchar_t* url, BSTR* adminUrl);

// `serviceTypes` is a text with all types that are meant: "FeatureServer MapServer". Each out may be null,
// and is only written for a part that is there; what stands before the one that is missing has been written
// after a failure. `firstPart` is what stands before the server's name, if something does.
HRESULT ParseVQCServiceUrl(const wchar_t* url, const wchar_t* serviceTypes, BSTR* scheme, BSTR* host,
                           BSTR* firstPart, BSTR* folder, BSTR* serviceName, BSTR* serviceType,
                           BSTR* remainder);

// A name like `baseName` that the workspace takes and no table has. Nobody else who asks gets it.
HRESULT GetUniqueTableName(IWorkspace* workspace, const wchar_t* baseName, BSTR* tableName);

}  // namespace qiro::HostedGPUtil
