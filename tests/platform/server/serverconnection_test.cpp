// Servers, their services and data stores, and the portal behind them, as the loopback server plays them.
#include "platform/server/serverconnection.h"

#include <gtest/gtest.h>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/os/files.h"
#include "platform/server/datastores.h"
#include "platform/server/environment.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/server/serviceutilities.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

ComPtr<IPropertySet> properties(std::initializer_list<std::pair<const wchar_t*, std::wstring>> texts) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& [name, text] : texts) set->SetProperty(name, Variant(std::wstring_view(text)));
  return set;
}

class Servers : public ::testing::Test {
 protected:
  Servers() {
    server.answer("/gis/rest/services", {.body = R"({"services": []})"});
    server.answer("/gis/rest/token", {.body = R"({"token": "forAnna"})"});
  }
  HRESULT open(const ComPtr<IPropertySet>& with) {
    ComPtr<IUnknown> opened;
    takeErrorText();
    const HRESULT code = factory->Open(with.get(), 0, opened.out());
    connection = query<IVQCServerConnection>(opened);
    return code;
  }
  std::string loginOfLast() const {
    const auto headers = server.requests().back().headers;
    const auto found = headers.find("Authorization");
    return found == headers.end() ? "" : found->second;
  }

  LoopbackServer server;
  ComPtr<IServerConnectionFactory> factory = create<IServerConnectionFactory>(CLSID_ServerConnectionFactory);
  ComPtr<IVQCServerConnection> connection;
};

TEST_F(Servers, OpenWithEachLogin) {
  const std::wstring url = server.url(L"/gis/services");
  EXPECT_EQ(open(properties({{L"url", url}})), S_OK);
  EXPECT_EQ(loginOfLast(), "");
  EXPECT_EQ(open(properties({{L"URL", url + L"/"}, {L"externaltoken", L"given"}})), S_OK);
  EXPECT_EQ(loginOfLast(), "Bearer given");
  EXPECT_EQ(open(properties(
                {{L"url", server.url(L"/gis/rest/services")}, {L"user", L"anna"}, {L"password", L"p&w"}})),
            S_OK);
  EXPECT_EQ(loginOfLast(), "Bearer forAnna");
  EXPECT_EQ(server.requests().at(2).form, "user=anna&password=p%26w&f=json");

  // The name of a connection opens it again, and shows nobody the password.
  ComPtr<IServerConnectionName> name;
  ComPtr<IPropertySet> kept;
  Variant password;
  connection->get_Name(name.out());
  name->get_ConnectionProperties(kept.out());
  kept->GetProperty(L"password", password.out());
  EXPECT_FALSE(password.isText());
  EXPECT_EQ(open(kept), S_OK);
  EXPECT_EQ(loginOfLast(), "Bearer forAnna");

  // Nor does it go to another server than the one that it was stored for.
  LoopbackServer other("127.0.0.2");
  other.answer("/gis/rest/token", {.body = R"({"token": "x"})"});
  const auto moved = cloneOf(kept);
  moved->SetProperty(L"url", Variant(std::wstring_view(other.url(L"/gis/services"))));
  EXPECT_EQ(open(moved), E_ACCESSDENIED);
  EXPECT_EQ(other.received(), "");

  server.answer("/gis/rest/token", {.body = R"({"error": {"code": 401, "message": "Wrong password"}})"});
  EXPECT_EQ(open(kept), E_LOGIN_REFUSED);
  EXPECT_EQ(open(properties({{L"user", L"anna"}})), E_INVALIDARG);
}

TEST_F(Servers, OpenFromFilesAndByTheirMachine) {
  const TemporaryFolder folder;
  const std::wstring path = folder.file(L"city.vqc");
  writeFileWhole(path, "url=" + toUtf8(server.url(L"/gis/services")) + "\nuser=anna\npassword=secret\n");
  ComPtr<IPropertySet> read;
  ASSERT_EQ(query<IServerConnectionFile>(factory)->Read(path.c_str(), read.out()), S_OK);
  EXPECT_EQ(open(read), S_OK);
  EXPECT_TRUE(
      FAILED(query<IServerConnectionFile>(factory)->Read(folder.file(L"none.vqc").c_str(), read.out())));

  server.answer("/server/rest/services", {});
  EXPECT_EQ(open(properties({{L"machine", server.url(L"").substr(7)}})), S_OK);
}

TEST_F(Servers, OpenTheirServices) {
  server.answer("/gis/rest/services/Stadt%20%231/Roads/GPServer", {.body = R"({"tasks": ["Buffer"]})"});
  ASSERT_EQ(open(properties({{L"url", server.url(L"/gis/services")}, {L"externaltoken", L"t"}})), S_OK);
  const auto name = create<IVQCServerObjectName>(CLSID_ServerObjectName);
  ComPtr<IServerConnectionName> serverName;
  connection->get_Name(serverName.out());
  name->putref_ServerConnectionName(serverName.get());
  name->put_Type(L"GPServer");
  const auto openService = [&](const wchar_t* text) {
    ComPtr<IUnknown> opened;
    name->put_Name(text);
    query<IName>(name)->Open(opened.out());
    return query<IServerObject>(opened);
  };
  const auto service = openService(L"Stadt #1/Roads");
  ASSERT_TRUE(service) << toUtf8(takeErrorText().view());
  ComPtr<IJSONObject> description;
  service->get_Description(description.out());
  EXPECT_TRUE(arrayIn(description.get(), L"tasks"));
  const std::size_t asked = server.requests().size();
  for (const wchar_t* const wrong : {L"", L"../admin", L"a//b", L"Roads"}) EXPECT_FALSE(openService(wrong));
  EXPECT_EQ(server.requests().size(), asked + 1);  // only the last one was a name
}

TEST_F(Servers, ListTheirDataStores) {
  server.answer("/gis/rest/admin/data/items", {.body = R"({"items": [{"path": "/enterpriseDatabases/city",
      "type": "database", "info": {"isManaged": true, "connectionString": "SERVER=db", "more": {}}}]})"});
  ASSERT_EQ(open(properties({{L"url", server.url(L"/gis/services")}, {L"externaltoken", L"t"}})), S_OK);
  ComPtr<IUnknown> opened;
  query<IVQCServerConnectionAdmin>(connection)->get_ServerObjectAdmin(opened.out());
  const auto admin = query<IDiscoveryServerObjectAdmin>(opened);
  ComPtr<IDiscoveryDataSpaceItem> item;
  ASSERT_EQ(ServiceUtilities::GetManagedEgdbDataStoreItem(admin.get(), item.out()), S_OK);
  EXPECT_EQ(server.requests().back().form, "parentPath=%2FenterpriseDatabases&f=json");
  BString text;
  EXPECT_EQ(ServiceUtilities::GetEgdbConnectionString(item.get(), text.out()), S_OK);
  EXPECT_EQ(text, L"SERVER=db");
  EXPECT_EQ(ServiceUtilities::GetEgdbConnectionStringWithDSID(item.get(), text.out()), S_OK);
  EXPECT_TRUE(ServiceUtilities::IsDSIDConnectionString(text));

  server.answer("/gis/rest/admin/data/items", {.body = R"({"items": []})"});
  EXPECT_TRUE(FAILED(admin->FindItem(L"/enterpriseDatabases/x", item.out())));
  server.answer("/gis/rest/admin/data/items", {});
  ComPtr<IEnumDataSpaceItem> items;
  EXPECT_TRUE(FAILED(admin->ItemsUnder(kFileShares, items.out())));
}

class Portals : public Servers {
 protected:
  ~Portals() override { signIn->SignOut(); }
  ComPtr<IPortalConnection> signIn = create<IPortalConnection>(CLSID_PortalConnection);
};

TEST_F(Portals, AreAskedAsWhoIsSignedIn) {
  BString url;
  EXPECT_EQ(PortalHelper::GetOwningSystemUrl(url.out()), E_LOGIN_REFUSED);
  EXPECT_NE(takeErrorText().Find(L"signed in"), -1);
  signIn->SignIn(server.url(L"/portal/").c_str(), L"annas", nullptr);
  EXPECT_EQ(PortalHelper::GetOwningSystemUrl(url.out()), S_OK);
  EXPECT_EQ(url, server.url(L"/portal").c_str());

  ComPtr<IJSONObject> found;
  server.answer("/portal/items/a1", {.body = R"({"title": "Roads"})"});
  EXPECT_EQ(PortalHelper::GetItem(L"a1", found.out()), S_OK);
  EXPECT_EQ(loginOfLast(), "Bearer annas");

  // Only an item that the portal calls empty is empty.
  server.answer("/portal/items/a1/data", {.body = R"({"data": null})"});
  EXPECT_EQ(PortalHelper::GetItemDataAsJSON(L"a1", found.out()), S_OK);
  EXPECT_FALSE(found);
  for (const char* const doubt : {"{}", R"({"data": 5})", "", "[]"}) {
    server.answer("/portal/items/a1/data", {.body = doubt});
    EXPECT_TRUE(FAILED(PortalHelper::GetItemDataAsJSON(L"a1", found.out()))) << doubt;
  }

  // Changes count when they are confirmed, and nothing without a name is changed.
  const std::size_t asked = server.requests().size();
  for (const wchar_t* const id : {L"", L".."}) EXPECT_TRUE(FAILED(PortalHelper::DeleteItem(id, nullptr)));
  EXPECT_EQ(server.requests().size(), asked);
  server.answer("/portal/items/a1/delete",
                {.body = R"({"success": false, "error": {"message": "Not yours"}})"});
  EXPECT_TRUE(FAILED(PortalHelper::DeleteItem(L"a1", nullptr)));
  EXPECT_NE(takeErrorText().Find(L"Not yours"), -1);
  server.answer("/portal/items/a1/delete", {.body = R"({"success": true})"});
  EXPECT_EQ(PortalHelper::DeleteItem(L"a1", properties({{L"folderId", L"f1"}}).get()), S_OK);
  EXPECT_EQ(server.requests().back().form, "f=json&folderId=f1");
}

TEST_F(Portals, GiveTokensForServersThatTheyKnow) {
  LoopbackServer other("127.0.0.2");
  server.answer("/portal/serverToken", {.body = R"({"token": "forOther"})"});
  signIn->SignIn(server.url(L"/portal").c_str(), L"annas", L"here");
  BString token, referer;
  EXPECT_EQ(signIn->GetToken(server.url(L"/x").c_str(), token.out(), referer.out()), S_OK);
  EXPECT_EQ(token, L"annas");
  EXPECT_EQ(signIn->GetToken(other.url(L"/x").c_str(), token.out(), referer.out()), S_OK);
  EXPECT_EQ(token, L"forOther");

  // The login of the portal opens its servers, and no others.
  const auto open = [&](const std::string& owner) {
    other.answer("/gis/rest/info", {.body = "{\"owningSystemUrl\": \"" + owner + "\"}"});
    other.answer("/gis/rest/services", {});
    const auto with = properties({{L"url", other.url(L"/gis/services")}});
    with->SetProperty(L"UseSSOIdentityIfPortalOwned", Variant(true));
    EXPECT_EQ(factory->Open(with.get(), 0, ComPtr<IUnknown>().out()), S_OK);
    return other.requests().back().headers.count("Authorization");
  };
  EXPECT_EQ(open("http://127.0.0.3/portal"), 0u);
  EXPECT_EQ(open(toUtf8(server.url(L"/portal"))), 1u);
  EXPECT_EQ(other.received().find("annas"), std::string::npos);
}

TEST_F(Portals, AreThoseOfTheServerInARequest) {
  const auto environment = create<IServerEnvironment>(CLSID_ServerEnvironment);
  ComPtr<IName> context;
  BString token, organisation;
  EXPECT_TRUE(environment->get_CurrentContext(context.out()) == S_OK && !context);
  EXPECT_TRUE(FAILED(PortalHelper::GetUserInfo(environment.get(), nullptr, organisation.out())));
  {
    ServerRequest request;
    request.properties = properties({{L"PortalUrl", server.url(L"/portal")}});
    request.token = L"bobs", request.organisation = L"org1";
    const ServerRequestScope scope(request);
    EXPECT_EQ(PortalHelper::GetUserInfo(environment.get(), nullptr, organisation.out()), S_OK);
    EXPECT_EQ(organisation, L"org1");
    bool exists = false;
    server.answer("/portal/services/check", {.body = R"({"exists": true})"});
    EXPECT_EQ(PortalHelper::CheckService(requests::parametersOf({{L"name", L"Roads"}}).get(), &exists), S_OK);
    EXPECT_TRUE(exists);
    EXPECT_EQ(loginOfLast(), "Bearer bobs");
  }
  EXPECT_TRUE(FAILED(ServiceUtilities::GetCurrRequestIdentity(environment.get(), token.out(), token.out())));
}

TEST(ServiceAddresses, ComeApartAndTogether) {
  BString scheme, host, port, path, query, first, rest;
  ASSERT_EQ(ServiceUtilities::ParseUrl(L"https://GIS.example.org:6443/server/rest/x?f=json", scheme, host,
                                       port, path, query),
            S_OK);
  EXPECT_EQ(ServiceUtilities::ParsePath(path, first, rest), S_OK);
  EXPECT_EQ(rest, L"rest/x");
  EXPECT_EQ(ServiceUtilities::BuildUrl(scheme, host, port, first, L""),
            L"https://gis.example.org:6443/server");
  EXPECT_TRUE(FAILED(ServiceUtilities::ParseUrl(L"file:///x", scheme, host, port, path, query)));
}

TEST(OleConnections, AreComparedByWhatTheyMean) {
  const struct {
    const wchar_t *a, *b;
    bool same;
  } cases[] = {
      {L"Provider=SQL;Data Source=srv;User ID=u;Password=a",
       L"data source = SRV ;provider=sql;user id=u;Password=b", true},
      {L"Provider=SQL;Data Source=srv", L"Provider=SQL;Data Source=srv2", false},
      {L"Provider=SQL;Data Source=srv", L"Provider=SQL;Data Source=srv;Initial Catalog=x", false},
      {L"Data Source=\"a;b\";Mode=r", L"Mode=r;Data Source='a;b'", true},
      {L"", L"", false},
  };
  for (const auto& [a, b, same] : cases)
    EXPECT_EQ(ServiceUtilities::IsOleDBConnectionStringSame(a, b), same) << toUtf8(a);
  BString plain;
  ServiceUtilities::GetUnmodifiedOleDBConnString(L"DSID=7;Provider=SQL", plain);
  EXPECT_EQ(plain, L"Provider=SQL");
}

}  // namespace
}  // namespace qiro::test
