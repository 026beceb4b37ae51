// Data that a server has already: what lies in its folders and databases is found and re-pointed and opens
// there, and nothing else is.
#include <gtest/gtest.h>

#include <filesystem>

#include "platform/carto/joins.h"
#include "platform/carto/map.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "platform/server/serveradmin.h"
#include "qiro/server/datastoreutil.h"
#include "qiro/server/swizzlehelper.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/swizzle.h"
#include "src/server/registeredstores.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

std::string quoted(const std::wstring& text) { return toUtf8(quotedJson(text)); }

// A server with its registered stores.
class StoreServer {
 public:
  StoreServer() { tell(); }
  void addFolder(const std::wstring& client, const std::wstring& own,
                 const std::wstring& kind = L"replicated", const std::wstring& host = L"") {
    // The first entry goes in without a comma and later ones with one before them, so the text is
    // a valid list once tell() puts brackets round it.
    folders_ += (folders_.empty() ? "" : ",") + std::string("{\"path\":\"/fileShares/x\",\"clientPath\":") +
                quoted(client) + ",\"info\":{\"path\":" + quoted(own) + ",\"hostName\":" + quoted(host) +
                ",\"dataStoreConnectionType\":" + quoted(kind) + "}}";
    tell();
  }
  void addDatabase(const std::wstring& client, const std::wstring& own,
                   const std::wstring& kind = L"replicated") {
    // The item's path is fixed, and it is what a store's id is made of for packages:
    // "DSID=/enterpriseDatabases/city". With isManaged false, no database that is added here
    // counts as managed.
    databases_ += (databases_.empty() ? "" : ",") +
                  std::string("{\"path\":\"/enterpriseDatabases/city\",\"type\":\"database\",\"info\":{") +
                  "\"clientConnectionString\":" + quoted(client) + ",\"connectionString\":" + quoted(own) +
                  ",\"isManaged\":false,\"dataStoreConnectionType\":" + quoted(kind) + "}}";
    tell();
  }

  // Must stay above admin, whose initializer asks it for its URL. The constructor's body runs
  // after all members are made, so tell() finds the two texts below ready although they are
  // declared last.
  LoopbackServer server;
  ComPtr<IDiscoveryServerObjectAdmin> admin =
      makeServerAdmin(server.url(L"/gis"), create<IMessageConnection>(CLSID_MessageConnection));

 private:
  void tell() {
    const std::string place = "/gis/rest/admin/data/items parentPath=%2F";
    server.answer(place + "fileShares&f=json", {.body = "{\"items\":[" + folders_ + "]}"});
    server.answer(place + "enterpriseDatabases&f=json", {.body = "{\"items\":[" + databases_ + "]}"});
  }
  std::string folders_, databases_;
};

// Puts the three outcomes into one text so that a table of cases can hold them: the new path for
// S_OK, "none" for S_FALSE and "failure" for any other result.
std::string swizzled(const StoreServer& stores, const std::wstring& path) {
  BString other;
  const HRESULT result = DataStoreUtil::SwizzlePath(path.c_str(), stores.admin.get(), other.out());
  return result == S_OK ? narrow(other.view()) : result == S_FALSE ? "none" : "failure";
}

TEST(DataStores, AreFoundByWhatLiesInThem) {
  StoreServer stores;
  // The closing slash must not be doubled and the blanks must stay: "/data/city.gdb" becomes
  // "/srv/d a t a/city.gdb".
  stores.addFolder(L"/data", L"/srv/d a t a/");
  stores.addFolder(L"/shared", L"/shared", L"shared");
  stores.addFolder(L"/Projects/", L"\\\\srv\\p");
  stores.addDatabase(L"SERVER=db;DATABASE=city;USER=anna", L"SERVER=inner;DATABASE=city;USER=gis");
  // Folders match by whole path parts after the path is tidied: "/data//./a/../city.gdb/" is
  // inside "/data", but "/data2" and "/data/../hr" are not. Case counts for folders, so "/DATA"
  // misses, but not for a server's name, so "SERVER=DB" finds "db". The password is left out of
  // the comparison, and VERSION=DEFAULT equals no version, while VERSION=x is another connection.
  // A shared folder is registered but has no other path to give.
  const struct {
    const wchar_t* path;
    const char* other;
    bool isRegistered;
  } cases[] = {
      {L"/data/city.gdb", "/srv/d a t a/city.gdb", true},
      {L"/data", "/srv/d a t a", true},
      {L"/data//./a/../city.gdb/", "/srv/d a t a/city.gdb", true},
      {L"\\data\\city.gdb", "/srv/d a t a/city.gdb", true},
      {L"/Projects/x.shp", "/srv/p/x.shp", true},
      {L"/data2/city.gdb", "none", false},
      {L"/data/../hr/pay.dbf", "none", false},
      {L"/DATA/city.gdb", "none", false},
      {L"/", "none", false},
      {L"/shared/x", "none", true},
      {L"SERVER=DB;DATABASE=city;USER=anna;PASSWORD=other", "SERVER=inner;DATABASE=city;USER=gis", true},
      {L"SERVER=db2;DATABASE=city;USER=anna", "none", false},
      {L"SERVER=db;DATABASE=city;USER=anna;VERSION=x", "none", false},
      {L"SERVER=db;DATABASE=city;USER=anna;VERSION=DEFAULT", "SERVER=inner;DATABASE=city;USER=gis", true},
  };
  for (const auto& [path, other, isRegistered] : cases) {
    EXPECT_EQ(swizzled(stores, path), other) << narrow(path);
    EXPECT_EQ(DataStoreUtil::IsRegisteredPath(path, stores.admin.get()), isRegistered) << narrow(path);
  }
  EXPECT_FALSE(DataStoreUtil::HasManagedDatabase(stores.admin.get()));

  // One that is registered by halves might have the data: nothing is said.
  stores.addFolder(L"", L"/srv/x");
  EXPECT_EQ(swizzled(stores, L"/data/city.gdb"), "/srv/d a t a/city.gdb");
  // The half entry could cover this path, so the answer is a failure and not S_FALSE.
  // IsRegisteredPath has just true and false to give and says false.
  EXPECT_EQ(swizzled(stores, L"/other"), "failure");
  EXPECT_FALSE(DataStoreUtil::IsRegisteredPath(L"/other", stores.admin.get()));
}

TEST(DataStores, TellDatabasesOfOneNameApart) {
  const auto same = [](const wchar_t* a, const wchar_t* b) {
    return DataStoreUtil::AreConnPropsEqual(connectionOf(a).get(), connectionOf(b).get());
  };
  const wchar_t* const first = L"DBCLIENT=postgresql;DB_CONNECTION_PROPERTIES=db1;DATABASE=city";
  EXPECT_TRUE(same(first, L"DBCLIENT=PostgreSQL;DB_CONNECTION_PROPERTIES=DB1;DATABASE=City"));
  EXPECT_TRUE(same(first, L"INSTANCE=pld:postgresql:db1;DATABASE=city"));
  EXPECT_FALSE(same(first, L"DBCLIENT=postgresql;DB_CONNECTION_PROPERTIES=db2;DATABASE=city"));
  EXPECT_FALSE(same(first, L"DBCLIENT=postgresql;DB_CONNECTION_PROPERTIES=db1;DATABASE=city;VERSION=v"));
  EXPECT_FALSE(same(L"SERVER=db;PORT=5432;DATABASE=city", L"SERVER=db;PORT=5433;DATABASE=city"));
}

// A geodatabase of the client's, and the server's copy of it with other names in it.
class RegisteredData : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"points", 5), createPoints(L"owners", 5);
    // The workspace is closed before its folder is copied and opened again afterwards, so the copy
    // is taken of a database that this fixture does not hold open.
    closeWorkspace();
    std::filesystem::create_directory(servers());
    std::filesystem::copy(folder.path() / "city.gdb", servers() / "city.gdb",
                          std::filesystem::copy_options::recursive);
    // Marks the rows of the copy: with NUM 0 a point is called "s0" on the server and stays "p0"
    // at the client's. The name that a layer shows therefore tells which of the two databases it
    // reads.
    askSqlite((servers() / "city.gdb/geodatabase.gpkg").string(),
              "UPDATE points SET NAME = 's' || NUM; UPDATE owners SET NAME = 'o' || NUM", "spatialite");
    openWorkspace();
  }
  // The server's folder lies inside the client's. A store registered for the whole client folder
  // therefore covers the server's copy as well, which matters where a test needs a path that is
  // not registered.
  std::filesystem::path servers() const { return folder.path() / "server"; }

  ComPtr<ILayer> layerOf(const wchar_t* name) {
    ComPtr<IFeatureClass> data;
    EXPECT_OK(features->OpenFeatureClass(name, data.out()));
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(data.get()));
    return query<ILayer>(layer);
  }
  static std::string shown(ILayer* layer) {
    ComPtr<IFeatureClass> data;
    query<IFeatureLayer>(layer)->get_FeatureClass(data.out());
    return data ? valuesOf(query<ITable>(data).get(), L"NAME") : "nothing";
  }
  // Stays -1 when the layer gives no selection set, so a lost selection is not mistaken for an
  // empty one.
  static std::int32_t selectedIn(ILayer* layer) {
    ComPtr<ISelectionSet> selection;
    std::int32_t size = -1;
    query<ILayerSelection>(layer)->get_SelectionSet(selection.out());
    if (selection) selection->get_Count(&size);
    return size;
  }

  StoreServer stores;
};

TEST_F(RegisteredData, IsShownByItsLayers) {
  const auto layer = layerOf(L"points"), neighbour = layerOf(L"points");
  // NUM runs from 0 to 4, so 3 and 4 are selected; the count of 2 further down shows that the
  // selection outlives the change of data.
  ASSERT_OK(query<ILayerSelection>(layer)->SelectFeatures(where(L"NUM > 2").get(), qiroSelectionResultNew,
                                                          VARIANT_FALSE));
  EXPECT_EQ(DataStoreUtil::SwizzleLayer(layer.get(), stores.admin.get()), S_FALSE);
  stores.addFolder(folder.path().wstring(), servers().wstring());
  EXPECT_TRUE(DataStoreUtil::IsRegisteredLayer(layer.get(), stores.admin.get()));
  ASSERT_OK(DataStoreUtil::SwizzleLayer(layer.get(), stores.admin.get()));
  EXPECT_EQ(shown(layer.get()), "s0 s1 s2 s3 s4");
  EXPECT_EQ(selectedIn(layer.get()), 2);
  EXPECT_EQ(shown(neighbour.get()), "p0 p1 p2 p3 p4");  // it came from the same workspace
}

TEST_F(RegisteredData, IsShownWithTheTablesThatAreJoinedToIt) {
  ComPtr<IWorkspace> elsewhere;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->OpenFromFile((servers() / "city.gdb").wstring().c_str(), 0, elsewhere.out()));
  const auto joined = [](const ComPtr<ILayer>& layer, const ComPtr<IFeatureWorkspace>& ofOwners) {
    ComPtr<ITable> own, owners;
    ComPtr<IRelationshipClass> related;
    EXPECT_OK(ofOwners->OpenTable(L"owners", owners.out()));
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(own.out()));
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(owners).get(), L"NUM",
                                          query<IObjectClass>(own).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
    return layer;
  };
  // Both layers show the client's points. The first takes its owners from the same database, the
  // second from the server's copy, so just one of its two tables is registered.
  const auto layer = joined(layerOf(L"points"), features),
             halfKnown = joined(layerOf(L"points"), query<IFeatureWorkspace>(elsewhere));
  // Registers the geodatabase and not its folder: the server's copy lies below that folder, and
  // registering the folder would make the second layer's owners registered too.
  stores.addFolder(folder.file(L"city.gdb"), (servers() / "city.gdb").wstring());
  EXPECT_TRUE(DataStoreUtil::IsRegisteredLayer(layer.get(), stores.admin.get()));
  EXPECT_FALSE(DataStoreUtil::IsRegisteredLayer(halfKnown.get(), stores.admin.get()));
  ASSERT_OK(DataStoreUtil::SwizzleLayer(layer.get(), stores.admin.get()));
  ComPtr<ITable> rows;
  ASSERT_OK(query<IDisplayTable>(layer)->get_DisplayTable(rows.out()));
  // The joined columns are qualified by their table. The "o" names exist in the server's owners
  // alone, so the join was led over together with the layer's own table.
  EXPECT_EQ(valuesOf(rows.get(), L"owners.NAME"), "o0 o1 o2 o3 o4");
}

TEST_F(RegisteredData, IsShownByAllLayersOfAGroupOrNone) {
  createPoints(L"clients", 1);  // the server has none of these
  stores.addFolder(folder.path().wstring(), servers().wstring());
  const auto first = layerOf(L"points"), second = layerOf(L"clients");
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  group->Add(first.get());
  EXPECT_OK(DataStoreUtil::SwizzleLayer(query<ILayer>(group).get(), stores.admin.get()));
  EXPECT_EQ(shown(first.get()), "s0 s1 s2 s3 s4");

  const auto other = create<IGroupLayer>(CLSID_GroupLayer);
  const auto third = layerOf(L"points");
  // The layer that can be led over comes first and the one that cannot comes second, so a failure
  // in the middle must not leave the group half on the server: both still show the client's "p"
  // names.
  other->Add(third.get());
  other->Add(second.get());
  EXPECT_TRUE(FAILED(DataStoreUtil::SwizzleLayer(query<ILayer>(other).get(), stores.admin.get())));
  EXPECT_EQ(shown(third.get()), "p0 p1 p2 p3 p4");
  EXPECT_EQ(shown(second.get()), "p0");
}

struct Publisher final : Object<ISDMapping, IServerHostName> {
  // The mapping names itself as the publishing server; the caller can ask that same object for
  // IServerHostName and gets "desk".
  HRESULT get_PublishingServer(IUnknown** server) override {
    return ComPtr<IUnknown>(unknown()).copyTo(server);
  }
  HRESULT get_HostName(BSTR* name) override { return answerText(L"desk", name); }
};

class Publishing : public ::testing::Test {
 protected:
  std::string ask(const wchar_t* text, SwizzleHelper::connStringType type = SwizzleHelper::fileConnection) {
    BString other;
    const HRESULT result = helper.GetSwizzledConnString(BString(text), type, other.out(), &storeType);
    return result == S_OK ? narrow(other.view()) : result == S_FALSE ? "none" : "failure";
  }
  HRESULT init(const StoreServer& stores) {
    return helper.InitForPublishing(nullptr, stores.admin.get(), make<Publisher>().get());
  }
  SwizzleHelper helper;
  SwizzleHelper::qiroDataStoreConnType storeType = SwizzleHelper::unknown;
};

TEST_F(Publishing, AsksTheServerOnceForEachText) {
  StoreServer stores;
  stores.addFolder(L"/data", L"/srv/data");
  // A store with a host name counts for the publisher on that host, whatever the case: "DESK"
  // suits the publisher's "desk" and "laptop" does not. A store without one, such as /data, is
  // found as well.
  stores.addFolder(L"/desk", L"/srv/desk", L"replicated", L"DESK");
  stores.addFolder(L"/lap", L"/srv/lap", L"replicated", L"laptop");
  // An entry without a client path is passed over here: "/other/x" below gets "none", where
  // SwizzlePath would give a failure.
  stores.addFolder(L"", L"/srv/all");
  stores.addFolder(L"/both", L"/srv/both", L"shared");
  stores.addDatabase(L"Provider=SQL;Data Source=desk", L"DSID=4;Provider=SQL;Data Source=srv");
  stores.addDatabase(L"SERVER=db;DATABASE=city", L"SERVER=127.0.0.1,1;DATABASE=city");
  EXPECT_EQ(helper.InitForPublishing(nullptr, stores.admin.get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(stores.server.requests().size(), 0u);
  ASSERT_OK(init(stores));
  EXPECT_EQ(ask(L"/data/x.gdb"), "/srv/data/x.gdb");
  EXPECT_EQ(storeType, SwizzleHelper::replicated);
  EXPECT_EQ(ask(L"Database=/data/x.gdb"), "DATABASE=/srv/data/x.gdb");
  EXPECT_EQ(ask(L"/desk/x"), "/srv/desk/x");
  // In turn: a store of another host, a shared store, a path of no store, one that leaves its
  // store through "..", and one with a drive letter, which is not below "/data".
  for (const wchar_t* const none : {L"/lap/x", L"/both/x", L"/other/x", L"/data/../x", L"C:/data/x"})
    EXPECT_EQ(ask(none), "none") << narrow(none);
  EXPECT_EQ(storeType, SwizzleHelper::unknown);
  // Neither the order of the keys nor the case of keys and values matters for the match. The
  // answer leaves out DSID=4, which the registered text carries in front.
  EXPECT_EQ(ask(L"data source=Desk;provider=sql", SwizzleHelper::oleConnection),
            "Provider=SQL;Data Source=srv");

  const wchar_t* const city = L"SERVER=DB;DATABASE=city;PASSWORD=hidden";
  EXPECT_EQ(ask(city, SwizzleHelper::pldConnection), "SERVER=127.0.0.1,1;DATABASE=city");
  // Counted after the first question, so the equal count below shows that the repeated one is
  // answered from memory, its store kind included.
  const std::size_t asked = stores.server.requests().size();
  EXPECT_EQ(ask(city, SwizzleHelper::pldConnection), "SERVER=127.0.0.1,1;DATABASE=city");
  EXPECT_EQ(storeType, SwizzleHelper::replicated);
  EXPECT_EQ(stores.server.requests().size(), asked);
  EXPECT_EQ(stores.server.received().find("hidden"), std::string::npos);

  // Another server knows nothing of the first one's stores.
  StoreServer other;
  // The same helper is started again. The texts it answered before have to be forgotten, or
  // "/data/x.gdb" and the city connection would still be led to the first server.
  ASSERT_OK(init(other));
  EXPECT_EQ(ask(L"/data/x.gdb"), "none");
  EXPECT_EQ(ask(city, SwizzleHelper::pldConnection), "none");
  ComPtr<IArray> folders, databases;
  EXPECT_OK(helper.GetReplicatedStores(folders.out(), databases.out()));
  EXPECT_EQ(countOf(folders.get()) + countOf(databases.get()), 0);

  other.server.answer("/gis/rest/admin/data/items parentPath=%2FfileShares&f=json", {.status = 500});
  EXPECT_EQ(init(other), E_FAIL);
  EXPECT_EQ(pendingError(), "Failed to get registered file data stores.");
}

TEST_F(Publishing, NamesStoresByTheirIdsForPackages) {
  StoreServer stores;
  stores.addFolder(L"/data", L"/srv/data");
  stores.addDatabase(L"SERVER=db;DATABASE=city", L"SERVER=inner;DATABASE=city");
  ASSERT_OK(helper.InitForExternalizing(nullptr, stores.admin.get()));
  // The direction is turned round here: the text is matched against the server's own connection
  // and not the client's, and the answer is the store's id. A text that is already an id gets
  // "none", and so does a path in a registered folder.
  EXPECT_EQ(ask(L"SERVER=inner;DATABASE=city", SwizzleHelper::pldConnection),
            "DSID=/enterpriseDatabases/city");
  EXPECT_EQ(ask(L"DSID=/enterpriseDatabases/city", SwizzleHelper::pldConnection), "none");
  EXPECT_EQ(ask(L"/data/x.gdb"), "none");
}

// Its file says the client's connection until it has been asked; the database may be called otherwise there.
TEST_F(Publishing, LeadsNamesToTheServersDatabase) {
  const TemporaryFolder folder;
  const std::wstring file = folder.file(L"town.pld");
  StoreServer stores;
  stores.addDatabase(L"SERVER=db;DATABASE=town", L"SERVER=127.0.0.1,1;DATABASE=city");
  ASSERT_OK(init(stores));
  ASSERT_OK(create<IConnectionFileWriter>(CLSID_PldWorkspaceFactory)
                ->Write(databaseConnection(L"SERVER=db;DATABASE=town").get(), file.c_str(), VARIANT_TRUE, 0));
  consolidation::PackageRun run;
  run.stores.helper = &helper;
  run.stores.toolboxFolder = folder.file(L"toolbox");
  std::filesystem::create_directory(folder.path() / "toolbox");
  ASSERT_OK(helper.GetReplicatedStores(run.stores.folders.out(), run.stores.databases.out()));
  const auto name = create<IDatasetName>(CLSID_FeatureClassName);
  ASSERT_OK(name->put_Name(L"town.anna.roads"));
  ASSERT_OK(name->putref_WorkspaceName(
      query<IWorkspaceName>(makeWorkspaceName(file, CLSID_PldWorkspaceFactory)).get()));
  const auto layer = create<ILayer>(CLSID_FeatureLayer);
  // The layer gets a clone, so leading name to the server further down does not touch the layer
  // before swizzleLayer does.
  ASSERT_OK(query<IDataLayer>(layer)->put_DataSourceName(cloneOf(query<IName>(name)).get()));
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"town.anna.roads.LANES > 2"));
  // Changes the name in place: its workspace gets the server's connection, and "town.anna.roads"
  // loses the database and becomes "anna.roads".
  ASSERT_TRUE(consolidation::swizzleWorkspace(run, query<IName>(name).get(), true));
  ComPtr<IWorkspaceName> workspace;
  BString connection, roads;
  ASSERT_OK(name->get_WorkspaceName(workspace.out()));
  ASSERT_OK(query<IWorkspaceName2>(workspace)->get_ConnectionString(connection.out()));
  ASSERT_OK(name->get_Name(roads.out()));
  EXPECT_EQ(narrow(connection.view()) + " " + narrow(roads.view()),
            "SERVER=127.0.0.1,1;DATABASE=city anna.roads");
  // A path in the connection file is led to a file of the same name in the toolbox folder, and its
  // last part keeps just the table: "town.anna.roads" ends as "roads".
  EXPECT_EQ(consolidation::swizzledPath(run, file + L"/town.anna.roads"),
            folder.file(L"toolbox/town.pld/roads"));
  consolidation::swizzleLayer(run, *layer);
  ASSERT_OK(query<ILayerDefinition>(layer)->get_DefinitionExpression(roads.out()));
  EXPECT_EQ(narrow(roads.view()).find("town"), std::string::npos) << narrow(roads.view());
}

// One real database, which client and server reach by different texts.
class RegisteredDatabase : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    createPoints(L"points", 3);
    const auto connection = onServer->connection();
    // The server's text has to be taken first, because the next line changes SERVER in the same
    // property set from which the client's text is then made.
    servers = connectionText(*connection);
    connection->SetProperty(L"SERVER", Variant(L"the.clients.name"));
    clients = connectionText(*connection);
    stores.addDatabase(clients, servers);
  }
  StoreServer stores;
  std::wstring clients, servers;
};

TEST_F(RegisteredDatabase, OpensOnServer) {
  const auto workspaceName = create<IWorkspaceName2>(CLSID_WorkspaceName);
  workspaceName->put_WorkspaceFactoryProgID(L"qiroDataSourcesGDB.PldWorkspaceFactory");
  workspaceName->put_ConnectionString(clients.c_str());
  const auto points = create<IDatasetName>(CLSID_FeatureClassName);
  points->put_Name(L"points");
  points->putref_WorkspaceName(workspaceName.get());
  EXPECT_TRUE(DataStoreUtil::IsRegisteredName(query<IName>(points).get(), stores.admin.get()));
  ASSERT_OK(DataStoreUtil::SwizzleName(query<IName>(points).get(), stores.admin.get()));
  ComPtr<IUnknown> opened;
  ASSERT_OK(query<IName>(points)->Open(opened.out()));
  EXPECT_EQ(valuesOf(query<ITable>(opened).get(), L"NAME"), "p0 p1 p2");

  // What the server does not have stays where it was.
  points->put_Name(L"none");
  // The call before has led the name to the server, so the client's workspace name is put back
  // before the case that fails. Afterwards it must be the very same object and not just an equal
  // one.
  points->putref_WorkspaceName(workspaceName.get());
  EXPECT_TRUE(FAILED(DataStoreUtil::SwizzleName(query<IName>(points).get(), stores.admin.get())));
  ComPtr<IWorkspaceName> after;
  points->get_WorkspaceName(after.out());
  EXPECT_TRUE(isSameObject(after, workspaceName));

  const std::wstring file = folder.file(L"city.pld");
  ASSERT_TRUE(writeFileWhole(file, toUtf8(clients)));
  ASSERT_OK(DataStoreUtil::SwizzlePldFile(file.c_str(), stores.admin.get()));
  ComPtr<IWorkspace> city;
  EXPECT_OK(create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)->OpenFromFile(file.c_str(), 0, city.out()));
  std::string kept;
  readFile(file, kept);
  // The first call rewrote the file where it lies. This one finds the server's connection in it,
  // which is no client's, and must answer S_FALSE without changing a byte.
  EXPECT_EQ(DataStoreUtil::SwizzlePldFile(file.c_str(), stores.admin.get()), S_FALSE);
  std::string still;
  readFile(file, still);
  EXPECT_EQ(kept, still);
}

// Their names follow from those of the tables that they are made of.
TEST_F(RegisteredDatabase, HasThePointsAndJoinsOfItsTablesOnServer) {
  const std::wstring toolbox = folder.file(L"toolbox");
  std::filesystem::create_directory(toolbox);
  // The tables of this test are opened by the server's text, so the database is registered once
  // more as shared, with the same text on both sides, next to the replicated entry from SetUp.
  stores.addDatabase(servers, servers, L"shared");
  SwizzleHelper helper;
  ASSERT_OK(helper.InitForPublishing(nullptr, stores.admin.get(), make<Publisher>().get()));
  consolidation::PackageRun run;
  run.stores.swizzling = true;
  run.stores.helper = &helper;
  run.stores.toolboxFolder = toolbox;
  ASSERT_OK(helper.GetReplicatedStores(run.stores.folders.out(), run.stores.databases.out()));

  const auto towns = createTable(L"towns", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}));
  const auto fields = create<IPropertySet>(CLSID_PropertySet);
  const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
  ComPtr<IName> table;
  ComPtr<IUnknown> events;
  ComPtr<ITable> points, joined;
  ComPtr<IRelationshipClass> related;
  for (const wchar_t* const axis : {L"XField", L"YField"}) fields->SetProperty(axis, Variant(L"NUM"));
  ASSERT_OK(query<IDataset>(towns)->get_FullName(table.out()));
  name->putref_EventTableName(table.get()), name->putref_EventProperties(fields.get());
  ASSERT_OK(query<IName>(name)->Open(events.out()));
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(points).get(), L"NUM",
                                        query<IObjectClass>(towns).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(joinTables(towns.get(), related.get(), qiroLeftOuterJoin, joined.out()));
  // Neither dataset is a stored table: one is computed from a table's fields, the other is two
  // tables joined. What copyData gives for them has to lie in the toolbox folder.
  for (const auto& made : {query<IDataset>(events), query<IDataset>(joined)}) {
    const auto there = consolidation::copyData(run, made).dataset;
    EXPECT_TRUE(catalogPathOf(there.get()).StartsWith(toolbox)) << narrow(catalogPathOf(there.get()).view());
  }
}

}  // namespace
}  // namespace qiro::test
