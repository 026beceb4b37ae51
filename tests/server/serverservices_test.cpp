// Which server is opened, as whom, by what users write.
#include "qiro/server/serverservices.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

TEST(ServerServices, AnswerOnceTheyAreOpen) {
  LoopbackServer server;
  server.answer("/gis/rest/services", {});
  server.answer("/gis/rest/services/Roads/GPServer", {.body = R"({"tasks": []})"});
  ComPtr<IUnknown> connection, service;
  ASSERT_OK(GeoprocessingUtil::OpenServerConnectionURL(server.url(L"/gis/rest/services").c_str(), L"token=t",
                                                       nullptr, connection.out()));
  ASSERT_OK(GeoprocessingUtil::OpenGPServer(connection.get(), L"Roads", service.out()));
  EXPECT_TRUE(query<IServerObject>(service));
  EXPECT_TRUE(FAILED(GeoprocessingUtil::OpenMapServer(connection.get(), L"Roads", service.out())));
  ComPtr<IName> name;
  EXPECT_OK(GeoprocessingUtil::GetMapServerNameObject(connection.get(), L"Roads", name.out()));
  EXPECT_EQ(GeoprocessingUtil::OpenGPServer(nullptr, L"Roads", service.out()), E_POINTER);
  EXPECT_EQ(GeoprocessingUtil::OpenGPServer(name.get(), L"Roads", service.out()), E_FAIL);
}

// Notes with which properties connections are opened.
struct Factory final : Object<IServerConnectionFactory, IServerConnectionFile> {
  inline static std::string asked;
  HRESULT Open(IPropertySet* properties, std::int32_t, IUnknown**) override {
    Variant names, values;
    std::int32_t last = -1;
    properties->GetAllProperties(names.out(), values.out());
    SafeArrayGetUBound(names.parray, 1, &last);
    for (std::int32_t i = 0; i <= last; ++i) {
      BString name;
      Variant value;
      SafeArrayGetElement(names.parray, &i, name.out());
      SafeArrayGetElement(values.parray, &i, value.out());
      asked += (asked.empty() ? "" : " ") + narrow(name.view()) + "=" + narrow(value.text().view());
    }
    return E_ABORT;
  }
  HRESULT Read(const wchar_t* path, IPropertySet** properties) override {
    if (std::wstring(path).starts_with(L"broken")) return E_FAIL;
    const auto read = create<IPropertySet>(CLSID_PropertySet);
    read->SetProperty(L"file", Variant(path));
    return read.copyTo(properties);
  }
};

TEST(ServerServices, OpenWhatUsersWrite) {
  const auto registration = registerClass<Factory>(CLSID_ServerConnectionFactory, L"test.Factory");
  ComPtr<IUnknown> connection;
  for (const auto& [text, asked] : {std::pair(L"city.VQC", "file=city.VQC"),
                                    {L"gis1", "machine=gis1"},
                                    {L".vqc", "machine=.vqc"},
                                    {L"broken.vqc", "machine=broken.vqc"}}) {
    Factory::asked.clear();
    EXPECT_EQ(GeoprocessingUtil::OpenServerConnectionLAN(text, connection.out()), E_ABORT);
    EXPECT_EQ(Factory::asked, asked);
  }
  const struct {
    const wchar_t *url, *user, *password;
    const char* asked;
  } cases[] = {
      {L"http://a/s/REST/services", L"anna", L"p", "url=http://a/s/services user=anna password=p"},
      {L"http://a/s", L"anna", L"", "url=http://a/s user=anna"},
      {L"http://a/s", nullptr, L"p", "url=http://a/s"},
      {L"http://a/s", L"usessoidentityifportalowned", L"p",
       "url=http://a/s UseSSOIdentityIfPortalOwned=True"},
      {L"http://a/s", L"CheckForAuthentication", nullptr, "url=http://a/s checkForAuthentication=True"},
      {L"http://a/s", L"TOKEN=abc", L"ref", "url=http://a/s externaltoken=abc externalreferer=ref"},
      {L"http://a/s", L"token=abc", nullptr, "url=http://a/s externaltoken=abc"},
  };
  for (const auto& [url, user, password, asked] : cases) {
    Factory::asked.clear();
    EXPECT_EQ(GeoprocessingUtil::OpenServerConnectionURL(url, user, password, connection.out()), E_ABORT);
    EXPECT_EQ(Factory::asked, asked);
  }
}

}  // namespace
}  // namespace qiro::test
