// Looks workspaces up among the data stores of a server: the one that it is given, or the one that runs the
// process.
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/gp/registereddatabases.h"
#include "platform/gp/utilities.h"
#include "platform/os/canonicalpath.h"
#include "platform/server/serverconnection.h"
#include "platform/server/serviceutilities.h"
#include "qiro/server/datastoreutil.h"
#include "src/server/hosted/hostingserver.h"
#include "src/server/registeredstores.h"

namespace qiro {
namespace {

// Each question goes to the server in `admin_`, or to the process's own when none is set. The
// stores are listed anew on every call, so `admin_` is the only state, and a change in the
// server's registrations shows in the next answer.
class DataStoreLookup final : public Object<IDataStoreRegistry, IDataStoreLookup, IRegisteredDatabases> {
 public:
  HRESULT putref_Server(IUnknown* admin) override {
    // Null is accepted and brings back the process's own server. An object that is no server
    // administrator is refused with E_INVALIDARG, and `admin_` is then empty as well.
    admin_ = query<IDiscoveryServerObjectAdmin>(admin);
    return admin_ || !admin ? S_OK : E_INVALIDARG;
  }

  HRESULT get_IsAvailable(VARIANT_BOOL* available) override {
    const KeptError kept;
    const auto server = this->server();
    // Available means that a server was reached and that it lists its file shares. A failure of
    // either becomes the answer false, not an error.
    return answerBool(server && SUCCEEDED(RegisteredStores(server.get(), kFileShares).listing()), available);
  }
  HRESULT IsRegistered(IName* workspace, VARIANT_BOOL* registered) override {
    // Without a server the administrator is null, for which IsRegisteredName says false.
    return answerBool(DataStoreUtil::IsRegisteredName(workspace, server().get()), registered);
  }

  HRESULT get_Count(std::int32_t* databases) override {
    if (!databases) return E_POINTER;
    *databases = 0;
    const auto server = this->server();
    if (!server) return E_FAIL;
    RegisteredStores stores(server.get(), kEnterpriseDatabases);
    // Listing comes before the loop so that a server that fails to list gives its error and not a
    // count of 0.
    RETURN_IF_FAILED(stores.listing());
    for (RegisteredStore store; stores.next(store);) ++*databases;
    return S_OK;
  }

  HRESULT LookUp(IName* workspace, VARIANT_BOOL* registered, BSTR* clientConnection,
                 BSTR* serverConnection) override {
    if (!registered || !clientConnection || !serverConnection) return E_POINTER;
    *registered = VARIANT_FALSE, *clientConnection = *serverConnection = nullptr;
    RegisteredStore store;
    // S_FALSE, for a database that is not registered, must end here as well as errors do. The
    // outputs were cleared above, so the caller then reads false and two null texts.
    if (const HRESULT result = find(workspace, false, store); result != S_OK) return result;
    *registered = VARIANT_TRUE;
    RETURN_IF_FAILED(answerText(clientsText(store).view(), clientConnection));
    return answerText(store.connection.view(), serverConnection);
  }
  // Unlike LookUp this also accepts stores that only the server uses and the server's own
  // connection text. The answer is made from the item of the store, not from its connection texts.
  HRESULT LookUpForExternalizing(IName* workspace, VARIANT_BOOL* found, BSTR* connection) override {
    if (!found || !connection) return E_POINTER;
    *found = VARIANT_FALSE, *connection = nullptr;
    RegisteredStore store;
    if (const HRESULT result = find(workspace, true, store); result != S_OK) return result;
    *found = VARIANT_TRUE;
    return ServiceUtilities::GetEgdbConnectionStringWithDSID(store.item.get(), connection);
  }

  HRESULT LookUpFolder(const wchar_t* path, VARIANT_BOOL* registered, BSTR* clientPath,
                       BSTR* serverPath) override {
    if (!path || !registered || !clientPath || !serverPath) return E_POINTER;
    *registered = VARIANT_FALSE, *clientPath = *serverPath = nullptr;
    const auto server = this->server();
    if (!server) return E_FAIL;
    RegisteredStores stores(server.get(), kFileShares);
    RETURN_IF_FAILED(stores.listing());
    for (RegisteredStore store; stores.next(store);) {
      // A share without a client path is reached by both sides under one path, so that path is
      // compared and is also given out as the client's.
      const String& clients = store.clientPath.IsEmpty() ? store.path : store.clientPath;
      // A store without a server path has nothing to answer with and is passed over. The first
      // store that contains the path wins, in the order of the listing.
      if (store.path.IsEmpty() || !isWrittenIn(path, clients.view())) continue;
      *registered = VARIANT_TRUE;
      RETURN_IF_FAILED(answerText(clients.view(), clientPath));
      return answerText(store.path.view(), serverPath);
    }
    // An unregistered folder is S_OK with `registered` false, where LookUp returns S_FALSE for an
    // unregistered database.
    return S_OK;
  }

 private:
  // The server that was set goes first; the process's own is asked for again on each call.
  ComPtr<IDiscoveryServerObjectAdmin> server() const { return admin_ ? admin_ : adminOf(ownServer().get()); }

  // A shared database is reached by both sides in the same way.
  static const String& clientsText(const RegisteredStore& store) {
    return store.clientConnection.IsEmpty() ? store.connection : store.clientConnection;
  }

  // The database of a workspace, by the text of the clients; `orServers` takes the server's own as well.
  HRESULT find(IName* workspace, bool orServers, RegisteredStore& found) const {
    const auto name = workspaceBehind(workspace);
    const auto server = this->server();
    ComPtr<IPropertySet> connection;
    if (!name || !server) return E_FAIL;
    // A workspace whose connection properties cannot be read is an error, not an unregistered one.
    RETURN_IF_FAILED(name->get_ConnectionProperties(connection.out()));
    RegisteredStores stores(server.get(), kEnterpriseDatabases);
    RETURN_IF_FAILED(stores.listing());
    // Both sides are compared as connections and not as text, so the stored text is turned into
    // properties first.
    const auto leadsThere = [&](const String& text) {
      return isSameDatabase(connection.get(), databaseConnection(text).get());
    };
    for (RegisteredStore store; stores.next(store);) {
      // CompareNoCase gives 0 for equal texts. A store of the kind serverOnly is therefore skipped
      // for LookUp, which passes false, and kept for LookUpForExternalizing, which passes true.
      const bool isPublishers = store.kind.CompareNoCase(L"serverOnly") != 0 || orServers;
      if (store.connection.IsEmpty() || !isPublishers) continue;
      if (leadsThere(clientsText(store)) || (orServers && leadsThere(store.connection)))
        return found = store, S_OK;
    }
    // S_FALSE tells "looked and found none" apart from the failures above; both callers pass it
    // on.
    return S_FALSE;
  }

  // Null while the process's own server is to be used.
  ComPtr<IDiscoveryServerObjectAdmin> admin_;
};
const ClassRegistration registration =
    registerClass<DataStoreLookup>(CLSID_DataStoreRegistry, L"qiro.DataStoreRegistry");

}  // namespace
}  // namespace qiro
