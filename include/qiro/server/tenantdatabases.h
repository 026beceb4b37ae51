// The databases in which an organisation keeps the rows of its hosted layers.
//
//   ComPtr<IStringArray> names;
//   BString connection;
//   RETURN_IF_FAILED(HostedGPUtil::GetTenantDataSources(nullptr, names.out()));
//   RETURN_IF_FAILED(HostedGPUtil::GetTenantConnectionString(nullptr, L"managed", connection.out()));
//
// The organisation is that of the user whose request the thread works on. Without one it is the portal's own
// database, and a data source's name is its whole path.
#pragma once

#include "platform/com/array.h"
#include "platform/com/propertyset.h"

namespace qiro {

struct IServerEnvironment;

namespace HostedGPUtil {

// A null environment stands for the current one.
HRESULT GetTenantDataSources(IServerEnvironment* environment, IStringArray** dataSources);
HRESULT GetTenantConnectionString(IServerEnvironment* environment, const wchar_t* dataSource,
                                  BSTR* connectionString);
HRESULT GetTenantConnectionProperties(const wchar_t* tenant, const wchar_t* dataSource,
                                      IPropertySet** properties);

}  // namespace HostedGPUtil
}  // namespace qiro
