// Connections to databases: as properties, as text, as files.
#pragma once

#include "platform/com/propertyset.h"

namespace qiro {

struct IWorkspace;

// The one version that geodatabases on servers have. Connections may name it, or none.
inline constexpr const wchar_t* kDefaultVersion = L"DEFAULT";

enum class DbmsKind : std::int32_t {
  none = 0,
  db2 = 1,
  db2zos = 2,
  informix = 3,
  oracle = 4,
  postgresql = 5,
  sqlserver = 6,
  netezza = 7,
  teradata = 8,
  sqlite = 9,
  hana = 10,
  altibase = 11,
  dameng = 12,
};

struct IDatabaseConnectionInfo : IUnknown {
  static constexpr GUID iid = "{6557F590-8A8E-4F2C-A910-4EAC2785F986}"_guid;
  virtual HRESULT get_ConnectedDatabase(BSTR* database) = 0;
  virtual HRESULT get_ConnectedUser(BSTR* user) = 0;
  virtual HRESULT get_DbmsKind(std::int32_t* kind) = 0;
};
struct IDatabaseUserInfo : IUnknown {
  static constexpr GUID iid = "{2808CAD6-E0FA-4478-BE5B-0E645A2BC7ED}"_guid;
  virtual HRESULT get_ConnectedDatabase(BSTR* database) = 0;
  virtual HRESULT get_ConnectedUser(BSTR* user) = 0;
};
// Marks workspaces that have a database and a user name.
struct IDatabaseWorkspace : IUnknown {
  static constexpr GUID iid = "{18E2854E-EDC8-11D2-AAEF-00C04FA37849}"_guid;
};

// What a stored connection leaves out; true means "not stored".
struct IConnectionFlags : IUnknown {
  static constexpr GUID iid = "{5A35000F-E371-11D1-AA82-00C04FA33A15}"_guid;
  virtual HRESULT put_SkipLogin(VARIANT_BOOL skip) = 0;
  virtual HRESULT put_SkipVersion(VARIANT_BOOL skip) = 0;
  virtual HRESULT put_SkipHistoricalMarker(VARIANT_BOOL skip) = 0;
};
struct IConnectionFlagsSecond : IUnknown {
  static constexpr GUID iid = "{92F3FE0B-7A7B-11D3-80E8-00C04F686238}"_guid;
  virtual HRESULT put_SkipLogin(VARIANT_BOOL skip) = 0;
  virtual HRESULT put_SkipVersion(VARIANT_BOOL skip) = 0;
  virtual HRESULT put_SkipHistoricalMarker(VARIANT_BOOL skip) = 0;
};
struct IConnectionFlagsCompanion : IUnknown {
  static constexpr GUID iid = "{F2DCDCCB-186E-11D3-9F40-00C04F6BDDD9}"_guid;
  virtual HRESULT get_Companion(IUnknown** companion) = 0;
};

// Stands for a value that is protected in memory; asks give the value itself.
struct ISecuredValue : IUnknown {
  static constexpr GUID iid = "{68F0AB65-E2B7-40D8-AA3B-3B7764607DD3}"_guid;
  virtual HRESULT GetValue(VARIANT* value) = 0;
};

struct IConnectionFileWriter : IUnknown {
  static constexpr GUID iid = "{C05A09A8-8E2A-11D2-AD24-00C04FA33A15}"_guid;
  virtual HRESULT Write(IPropertySet* connection, const wchar_t* path, VARIANT_BOOL overwrite,
                        std::int32_t window) = 0;
};

// The texts of connections: "DATABASE=…;USER=…". Answered by factories of databases.
struct IWorkspaceFactoryConnectionText : IUnknown {
  static constexpr GUID iid = "{F173FC17-D63A-11D1-AA81-00C04FA33A15}"_guid;
  virtual HRESULT ToString(IPropertySet* connection, BSTR* text) = 0;
  virtual HRESULT FromString(const wchar_t* text, IPropertySet** connection) = 0;  // null for none
};
struct IWorkspaceFactoryOpenText : IUnknown {
  static constexpr GUID iid = "{D29CD15F-3014-11D4-8141-00C04F686238}"_guid;
  virtual HRESULT OpenFromString(const wchar_t* text, std::int32_t window, IWorkspace** workspace) = 0;
};

}  // namespace qiro
