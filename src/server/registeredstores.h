// The folders and databases that a server has registered, and what lies in them.
//
// A path lies in a folder when it is written so (platform/os/canonicalpath.h): the folder may be on another machine. A
// connection leads to a database when it names the same server, database, version and
// user. Who names no version means the default one.
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/server/datastores.h"
#include "platform/text/string.h"

namespace qiro {

// What is registered about a store. Empty texts for what is not.
struct RegisteredStore {
  ComPtr<IDiscoveryDataSpaceItem> item;
  bool hasInformation = false;
  String kind;                          // "serverOnly", "shared" or "replicated"
  String clientPath, path, hostName;    // of folders
  String clientConnection, connection;  // of databases

  bool isReplicated() const { return kind.CompareNoCase(L"replicated") == 0; }
};
RegisteredStore storeOf(IDiscoveryDataSpaceItem* item);
// Whether a folder that is registered for one machine means this path of `host`. Paths on a network share are the
// same for all machines.
bool meansPathsOf(const RegisteredStore& store, const String& host, const String& path);

// One store after another; none where the server lists none.
class RegisteredStores {
 public:
  RegisteredStores(IDiscoveryServerObjectAdmin* admin, const wchar_t* path);
  HRESULT listing() const { return listing_; }
  bool next(RegisteredStore& store);

 private:
  ComPtr<IEnumDataSpaceItem> items_;
  HRESULT listing_;
};

// The replicated store that the server has in place of a path or a connection. S_FALSE when there is none; a
// failure for a store before it that is registered by halves.
HRESULT findReplicatedFolder(IDiscoveryServerObjectAdmin* admin, std::wstring_view path,
                             RegisteredStore& found);
HRESULT findReplicatedDatabase(IDiscoveryServerObjectAdmin* admin, IPropertySet* connection,
                               RegisteredStore& found);

bool isSameDatabase(IPropertySet* connection, IPropertySet* other);

// The connection that a text describes; null when it describes none.
ComPtr<IPropertySet> databaseConnection(const wchar_t* text);

}  // namespace qiro
