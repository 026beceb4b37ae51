// SwizzleHelper: what a server calls the data that a package or service refers to, for one run of publishing.
//
//   SwizzleHelper helper;
//   RETURN_IF_FAILED(helper.InitForPublishing(connection, admin, mapping));
//   for (each connection) if (helper.GetSwizzledConnString(text, kind, servers.out(), &store) == S_OK) …
//
// The server's stores are listed once, and each text is looked up once: the helper remembers its answers.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/com/array.h"
#include "platform/server/datastores.h"
#include "platform/server/serverconnection.h"
#include "platform/text/bstring.h"

namespace qiro {

class SwizzleHelper {
 public:
  enum swizzleHelperMode : std::int32_t { publishing = 0, externalizing = 1 };
  enum connStringType : std::int32_t {
    pldConnection = 0,
    oleConnection = 1,
    fileConnection = 2,
    otherConnection = 3
  };
  enum qiroDataStoreConnType : std::int32_t { serverOnly = 0, shared = 1, replicated = 2, unknown = 3 };

  SwizzleHelper();
  virtual ~SwizzleHelper() = default;
  SwizzleHelper(const SwizzleHelper&) = default;
  SwizzleHelper& operator=(const SwizzleHelper&) = default;

  swizzleHelperMode get_Mode() const { return m_mode; }
  HRESULT InitForPublishing(IVQCServerConnection* connection, IDiscoveryServerObjectAdmin* admin,
                            ISDMapping* mapping);
  // For packages that name the server's databases by their ids.
  HRESULT InitForExternalizing(IVQCServerConnection* connection, IDiscoveryServerObjectAdmin* admin);

  HRESULT GetReplicatedStores(IArray** fileShareStores, IArray** databaseStores);

  // S_FALSE and null for what no store has. `storeType` may be null.
  HRESULT GetSwizzledConnString(const BString& connection, connStringType type, BSTR* swizzled,
                                qiroDataStoreConnType* storeType);
  // By the kind of workspace: "PLD", "OLE Database"; any other is a path, also as "DATABASE=PATH".
  HRESULT GetSwizzledConnString(const BString& connection, const BString& kind, BSTR* swizzled,
                                qiroDataStoreConnType* storeType);

 protected:
  static constexpr const wchar_t* cHostName = L"hostName";
  static constexpr const wchar_t* cOLEDatabase = L"OLE Database";
  static constexpr const wchar_t* cDataStoreConnectionType = L"dataStoreConnectionType";

  HRESULT InitInternal(IVQCServerConnection* connection, IDiscoveryServerObjectAdmin* admin,
                       swizzleHelperMode mode, ISDMapping* mapping);
  HRESULT CacheDataStores();
  qiroDataStoreConnType GetStoreConnectionType(IPropertySet* information);
  HRESULT FindOledbStoreReplicated(const BString& connection, IDiscoveryDataSpaceItem** item);
  HRESULT FindFileShareStoreReplicated(const String& path, IDiscoveryDataSpaceItem** item);
  bool PathIsLocal(const String& path);
  HRESULT GetStringProperty(IPropertySet* information, const wchar_t* name, BSTR* value);
  HRESULT SetError(HRESULT result, const wchar_t* description);

 private:
  struct Answer {
    std::wstring connection;
    qiroDataStoreConnType storeType = unknown;
  };
  // Each gives S_FALSE where no store has the data.
  HRESULT swizzleOle(const BString& connection, Answer& answer);
  HRESULT swizzleDatabase(const BString& connection, Answer& answer);
  HRESULT swizzlePath(const BString& connection, Answer& answer);
  std::wstring publishersHost() const;

  ComPtr<IVQCServerConnection> m_connection;
  ComPtr<IDiscoveryServerObjectAdmin> m_admin;
  ComPtr<ISDMapping> m_mapping;
  swizzleHelperMode m_mode = publishing;
  std::vector<ComPtr<IDiscoveryDataSpaceItem>> m_fileShares;  // replicated ones
  std::vector<ComPtr<IDiscoveryDataSpaceItem>> m_databases;   // all but those of the server alone
  std::map<std::wstring, Answer> m_answers;                   // by the exact text
  ComPtr<ISet> m_workspaces;                                  // stay open as long as the helper
};

}  // namespace qiro
