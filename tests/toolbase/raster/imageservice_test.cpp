// The data behind image services, as the server that runs the tool knows it.
#include "platform/server/environment.h"
#include "platform/server/serverconnection.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

// All values go in as text, so a property of another kind has to be set apart, as the last but one
// test does with its Boolean.
ComPtr<IPropertySet> properties(std::initializer_list<std::pair<const wchar_t*, std::wstring>> texts) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& [name, text] : texts) set->SetProperty(name, Variant(std::wstring_view(text)));
  return set;
}

// One loopback server plays both the request's GIS site, under /gis, and its portal, under
// /portal; the second is a foreign server that the request does not name. The constructor merely
// fills in the request: it takes effect once a test opens a ServerRequestScope on it, so lookups
// can be tried without and with one.
class ImageServices : public Geodatabase {
 protected:
  ImageServices() {
    for (LoopbackServer* const each : {&server, &other}) each->answer("/gis/rest/services", {});
    const auto name = create<IServerConnectionName>(CLSID_ServerConnectionName);
    name->putref_ConnectionProperties(properties({{L"url", server.url(L"/gis/services")}}).get());
    request.context = query<IName>(name);
    request.properties =
        properties({{L"PortalUrl", server.url(L"/portal")}, {L"AdminUrl", server.url(L"/gis")}});
    request.token = L"annas";
  }
  // Folds the three outcomes into one text to compare: S_OK gives the path, S_FALSE "none" and
  // anything else "failure".
  std::string pathOf(const std::wstring& url) {
    BString path;
    const HRESULT result = GPFunctionBase::GetImageServiceDataPath(url.c_str(), path.out());
    return result == S_OK ? narrow(path.view()) : result == S_FALSE ? "none" : "failure";
  }

  LoopbackServer server, other{"127.0.0.2"};
  ServerRequest request;
};

TEST_F(ImageServices, AreFoundAtTheirServerOrPortal) {
  const std::wstring url = server.url(L"/gis/rest/services/Air/Photos/ImageServer");
  // What is no address of an image service comes back unchanged, even without a request.
  EXPECT_EQ(pathOf(L"/data/air.tif"), "/data/air.tif");
  EXPECT_EQ(pathOf(L"https://example.org/page"), "https://example.org/page");
  EXPECT_EQ(pathOf(url), "failure");  // outside of a server
  const ServerRequestScope scope(request);
  // Folder and service travel as one name, so the slash of Air/Photos is encoded as %2F; the last
  // part of the URL becomes the type.
  const char* const place = "/gis/rest/admin/serviceProperties name=Air%2FPhotos&type=ImageServer&f=json";
  server.answer(place, {.body = R"({"properties": {"Path": "/srv/air.tif"}})"});
  EXPECT_EQ(pathOf(url), "/srv/air.tif");
  // A path that is a number is no path, but no failure either.
  server.answer(place, {.body = R"({"properties": {"Path": 5}})"});
  EXPECT_EQ(pathOf(url), "none");

  // The portal knows services of other servers; a path counts if there is something.
  createPoints(L"points", 1);
  // With the server's own answer emptied, the path has to come from the portal.
  server.answer(place, {});
  const std::string points = narrow(path(L"points"));
  // The feature class exists and its path is returned; the same path with an "x" names nothing and
  // gives "none".
  for (const std::string& told : {points, points + "x"}) {
    server.answer("/portal/services/configuration",
                  {.body = "{\"properties\": {\"path\": \"" + told + "\"}}"});
    EXPECT_EQ(pathOf(url), told == points ? points : "none");
  }
}

TEST_F(ImageServices, KeepTheIdentityOfTheRequest) {
  const ServerRequestScope scope(request);
  // The portal exchanges the request's token for one that is meant for the other server.
  server.answer("/portal/serverToken", {.body = R"({"token": "forOther"})"});
  other.answer("/gis/rest/services/Photos/ImageServer", {});
  const auto serverName = create<IServerConnectionName>(CLSID_ServerConnectionName);
  const auto with = properties({{L"url", other.url(L"/gis/services")}});
  with->SetProperty(L"ConnectWithRequestIdentity", Variant(true));
  serverName->putref_ConnectionProperties(with.get());
  const auto service = create<IVQCServerObjectName>(CLSID_ServerObjectName);
  service->put_Name(L"Photos");
  service->put_Type(L"ImageServer");
  service->putref_ServerConnectionName(serverName.get());
  BString path;
  EXPECT_EQ(GPFunctionBase::GetImageServiceDataPath(query<IName>(service).get(), path.out(), true), S_FALSE);
  ComPtr<IPropertySet> after;
  Variant token;
  // The name is read back because the exchange is kept there: the new token is stored as
  // externalToken and the wish for the request's identity is gone.
  serverName->get_ConnectionProperties(after.out());
  EXPECT_OK(after->GetProperty(L"externalToken", token.out()));
  EXPECT_EQ(token.text(), L"forOther");
  EXPECT_TRUE(FAILED(after->GetProperty(L"ConnectWithRequestIdentity", token.out())));
  // The user's own token must not reach a server outside the request.
  EXPECT_EQ(other.received().find("annas"), std::string::npos);
}

TEST_F(ImageServices, AndItemsOfPortalsAreDownloaded) {
  const ServerRequestScope scope(request);
  server.answer("/portal/items/a1/file", {.body = "content", .headers = {{"Content-Type", "text/plain"}}});
  // The address names another host, yet the item a1 is fetched from the request's portal;
  // "content" has 7 bytes. Without an item after /items/ the download fails.
  EXPECT_OK(GPFunctionBase::Download(L"https://example.org/items/a1", folder.file(L"a1.txt").c_str()));
  EXPECT_EQ(std::filesystem::file_size(folder.path() / "a1.txt"), 7u);
  EXPECT_TRUE(FAILED(GPFunctionBase::Download(L"https://example.org/items/", folder.file(L"none").c_str())));
}

}  // namespace
}  // namespace qiro::test
