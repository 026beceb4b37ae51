// The folders and databases that a server knows as its own: what lies in them need not travel there.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/json/json.h"

namespace qiro {

struct IName;

inline constexpr const wchar_t* kFileShares = L"/fileShares";
inline constexpr const wchar_t* kEnterpriseDatabases = L"/enterpriseDatabases";

enum qiroDataItemKind : std::int32_t {
  qiroDataItemFolder = 1,
  qiroDataItemFileShare = 2,
  qiroDataItemDatabase = 3,
};

// A registered folder or database. Its information: "path" (the server's), "hostName",
// "dataStoreConnectionType"
// ("serverOnly", "shared" or "replicated"); of databases "connectionString" (the server's),
// "clientConnectionString" and "isManaged".
struct IDiscoveryDataSpaceItem : IUnknown {
  static constexpr GUID iid = "{19E4B7C3-6A0D-4F82-B5E9-D27C80A3F164}"_guid;
  virtual HRESULT get_Path(BSTR* path) = 0;                         // "/enterpriseDatabases/city"
  virtual HRESULT get_ClientPath(BSTR* path) = 0;                   // under which publishers reach a folder
  virtual HRESULT get_Information(IPropertySet** information) = 0;  // may be null
  virtual HRESULT get_Kind(qiroDataItemKind* kind) = 0;
};
struct IEnumDataSpaceItem : IUnknown {
  static constexpr GUID iid = "{82D5F03A-C41B-4E97-9A6D-5B0E73F8C2D1}"_guid;
  virtual HRESULT Next(IDiscoveryDataSpaceItem** item) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IDiscoveryServerObjectAdmin : IUnknown {
  static constexpr GUID iid = "{F5B81C6E-0D37-49A2-8C54-E96A7D10B3F8}"_guid;
  virtual HRESULT ItemsUnder(const wchar_t* path, IEnumDataSpaceItem** items) = 0;  // may be null
  virtual HRESULT FindItem(const wchar_t* path, IDiscoveryDataSpaceItem** item) = 0;
  virtual HRESULT get_HostingServer(IJSONObject** description) = 0;
};

// Where a service is published from.
struct ISDMapping : IUnknown {
  static constexpr GUID iid = "{A36F19D0-57E8-4C2B-91B4-08C5DE7A62F3}"_guid;
  virtual HRESULT get_PublishingServer(IUnknown** server) = 0;  // IServerHostName
};
struct IServerHostName : IUnknown {
  static constexpr GUID iid = "{58A48931-5E41-439A-A69F-065033D711B3}"_guid;
  virtual HRESULT get_HostName(BSTR* name) = 0;
};

// What the lookup of data stores (CLSID_DataStoreRegistry) offers beside IDataStoreRegistry.
struct IDataStoreLookup : IUnknown {
  static constexpr GUID iid = "{4D90E2B7-F861-4A3C-B7D5-29C0A6E14F83}"_guid;
  // Whose stores are looked up. Without one, those of the server that runs this process.
  virtual HRESULT putref_Server(IUnknown* admin) = 0;
  // For packages that name the server's stores by their ids.
  virtual HRESULT LookUpForExternalizing(IName* workspace, VARIANT_BOOL* found, BSTR* connection) = 0;
};

}  // namespace qiro
