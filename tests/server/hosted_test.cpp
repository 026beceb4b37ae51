// What stands around hosted layers: addresses, names, messages for the portal, and how a layer is told.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/os/utf8.h"
#include "platform/server/messageconnection.h"
#include "platform/text/errortext.h"
#include "qiro/server/inputlayers.h"
#include "qiro/server/portalerrors.h"
#include "qiro/server/serviceaddresses.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/jsonmembers.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using namespace HostedGPUtil;

// Returns an empty text for a code that has no message, so a failed call shows up as a difference
// in the comparisons.
std::string portalText(int code) {
  BString json;
  return SUCCEEDED(PortalErrorString(code, json.out())) ? narrow(json.view()) : "";
}

TEST(PortalErrors, AreJsonToTheBlank) {
  // Compared as text and not as parsed JSON, because the blanks differ from message to message: 5
  // has none before the colon after "code", 15 and 16 have one, and parsing would hide a change
  // there.
  EXPECT_EQ(portalText(5),
            R"({"code": 0, "messageCode": "GPEXT_005", "message": "Failed to access URL %1.", )"
            R"("params": {"url" : "%1"}})");
  // The first 52 characters end with the quote that opens the message, so everything before it is
  // fixed while its wording stays free.
  EXPECT_EQ(portalText(15).substr(0, 52), R"({"code" : 0, "messageCode": "GPEXT_015","message": ")");
  EXPECT_EQ(portalText(16),
            R"({"code" : 0, "messageCode":"GPEXT_016","message": "Invalid layer object.", "params":{}})");
  EXPECT_EQ(portalText(3).substr(portalText(3).find(", \"params")),
            R"(, "params": {"name" : "%1","propname" : "%2"}})");
  for (int code = 1; code <= 19; ++code) EXPECT_NO_THROW(parseJson(portalText(code))) << code;
  // These are the codes just outside 1 to 19. A failed call must leave the caller's pointer as it
  // was, which is why out starts as json's own string and is compared with it afterwards.
  for (const int code : {0, 20}) {
    BString json(L"kept");
    BSTR out = json.get();
    EXPECT_EQ(PortalErrorString(code, &out), E_FAIL);
    EXPECT_EQ(out, json.get());
    EXPECT_EQ(pendingError(), "Invalid portal error message code " + std::to_string(code) + ".");
  }
  // Whatever stands in names and errors, it stays JSON and comes out as it went in.
  const auto filled = parseJson(narrow(portalError(6, L"http://a/\"x\"\\%2", L"line\nbreak").view()));
  // The url ends in %2, which looks like the placeholder of a second value. Filling in the values
  // one after the other over the whole text could put the error into the url, so %2 has to
  // survive, as do the quotes, the backslash and the line break.
  const auto params = objectIn(filled.get(), L"params");
  EXPECT_EQ(textIn(params.get(), L"url"), L"http://a/\"x\"\\%2");
  EXPECT_EQ(textIn(params.get(), L"error"), L"line\nbreak");
}

TEST(PortalErrors, TellWhatWasPending) {
  BString text(L"before");
  // Drops what earlier calls left pending; otherwise the next line could find a text, and the
  // first report below could name it as its cause.
  takeErrorText();
  EXPECT_FALSE(GetComErrorText(text));
  EXPECT_EQ(text, L"before");
  EXPECT_EQ(ReportUrlAccessError(E_ABORT, L"http://a"), E_ABORT);
  EXPECT_EQ(ReportUrlAccessError(E_ABORT, L"http://b"), E_ABORT);
  EXPECT_EQ(pendingError(), "Accessing URL http://b failed with error Failed to access URL http://a..");
}

TEST(HostedServices, AreAdministeredBesideTheirAddress) {
  // In the first case admin goes in after rest, the layer number falls away and the host keeps its
  // capital. The second shows that the words of the path match in either case, come out in one
  // spelling, and lose the query. In the third, FeatureServerRoads must not be taken for the type,
  // which counts only as a whole part of the path.
  const struct {
    const wchar_t* url;
    const char* admin;
  } cases[] = {
      {L"https://H.org/s/rest/services/F/N/FeatureServer/0",
       "https://H.org/s/rest/admin/services/F/N/FeatureServer"},
      {L"https://h/s/REST/Services/N/featureserver?f=json",
       "https://h/s/rest/admin/services/N/FeatureServer"},
      {L"https://h/s/rest/services/F/FeatureServerRoads/FeatureServer",
       "https://h/s/rest/admin/services/F/FeatureServerRoads/FeatureServer"},
      {L"https://h/s/rest/services/F/N/MapServer", ""},
      {L"/rest/services/N/FeatureServer", ""},
  };
  for (const auto& each : cases) {
    BString found;
    const HRESULT result = HostedServiceAdminUrlFromRest(each.url, found.out());
    EXPECT_EQ(narrow(found.view()), each.admin) << narrow(each.url);
    // A refusal quotes the address as it was given, and a success must leave no error pending.
    EXPECT_EQ(pendingError(), FAILED(result) ? "Invalid layer URL " + narrow(each.url) + "." : "");
  }
  BString host;
  EXPECT_OK(GetHostnameFromUrl(L"https://GIS.Example.org:6443/x", host.out()));
  EXPECT_EQ(host, L"GIS.Example.org");
  EXPECT_EQ(GetHostnameFromUrl(L"file:///x", host.out()), E_FAIL);
  EXPECT_EQ(pendingError(), "Invalid layer URL file:///x.");
}

TEST(HostedServices, ComeApartAtTheirType) {
  const auto parts = [](const wchar_t* url, const wchar_t* types) {
    BString scheme, host, first, folder, name, type, rest;
    const HRESULT result = ParseVQCServiceUrl(url, types, scheme.out(), host.out(), first.out(), folder.out(),
                                              name.out(), type.out(), rest.out());
    std::string text = FAILED(result) ? "failure" : "";
    // The scheme is asked for but left out of the text. The parts are joined as host, first,
    // folder, name, type and rest, so an empty part still shows as a bar.
    for (const BString* const part : {&host, &first, &folder, &name, &type, &rest})
      text += "|" + toUtf8(part->view());
    return text;
  };
  const wchar_t* const types = L"FeatureServer MapServer";
  EXPECT_EQ(parts(L"http://h/a/rest/services/F/N/FeatureServer/0/query", types),
            "|h||F|N|FeatureServer|0/query");
  EXPECT_EQ(parts(L"http://h/a/rest/services/N/featureserver/0", types), "|h|||N|featureserver|0");
  // The part right before rest is not reported, but the one in front of it is: /o/a/rest gives o,
  // while /a/rest gives nothing.
  EXPECT_EQ(parts(L"http://h/o/a/rest/services/N/MapServer", types), "|h|o||N|MapServer|");
  EXPECT_EQ(parts(L"http://h/a/rest/services/ü x/FeatureServer?f=json", types), "|h|||ü x|FeatureServer|");
  EXPECT_EQ(parts(L"http://h/a//rest/services/N/FeatureServer/", types), "|h|||N|FeatureServer|");
  // GPServer is not among the types, so the call fails, yet the host is still handed out.
  EXPECT_EQ(parts(L"http://h/a/rest/services/N/GPServer", types), "failure|h|||||");
  EXPECT_EQ(parts(L"http://h/a/rest/services/N/GPServer", L""), "|h|||||");
  EXPECT_EQ(parts(L"http://h/a/b/c/d/e", types), "failure|h|||||");
  EXPECT_EQ(parts(L"nothing", types), "failure||||||");
}

class TableNames : public OfEveryKind<Geodatabase> {
 protected:
  std::wstring nameFor(const wchar_t* base) {
    BString name;
    EXPECT_OK(GetUniqueTableName(workspace.get(), base, name.out()));
    // Copied into a string of its own, because the view ends with the BString.
    return std::wstring(name.view());
  }
};
INSTANTIATE_FOR_KINDS(TableNames);

TEST_P(TableNames, AreFreeAndTaken) {
  const std::wstring first = nameFor(L"my-table [1]");
  EXPECT_EQ(first.find_first_of(L" -[]"), std::wstring::npos);
  // Creating a table under each name that was given makes the next request count on: first the
  // bare name, then _1, then _2.
  createPoints(first.c_str(), 0);
  EXPECT_EQ(nameFor(L"my-table [1]"), first + L"_1");
  createPoints((first + L"_1").c_str(), 0);
  EXPECT_EQ(nameFor(L"my-table [1]"), first + L"_2");
  EXPECT_TRUE(nameFor(L"").find(L"tmp") != std::wstring::npos);
  // Sixty times ü is 120 bytes in UTF-8. Even for so long a base the second name has to be the
  // whole first one plus _1, so the number must not cut into it.
  const std::wstring longest = nameFor(std::wstring(60, L'ü').c_str());
  createPoints(longest.c_str(), 0);
  EXPECT_EQ(nameFor(std::wstring(60, L'ü').c_str()), longest + L"_1");
  const std::wstring given = nameFor(L"roads");
  std::wstring other;  // for a request at the same time
  // No table was created for the name in given, yet another thread must not get it too: a name
  // counts as taken once it is handed out. The thread is joined at once, so the requests run one
  // after the other and other is complete when it is read.
  std::thread([&] { other = nameFor(L"roads"); }).join();
  EXPECT_EQ(other, given + L"_1");
}

TEST(JsonMembers, ComeFromTheOneWhoHasThem) {
  const auto first = parseJson(R"({"t": "a", "n": 1, "b": false, "wrong": {}})");
  const auto second = parseJson(R"({"t": "", "n": 2, "wrong": "x"})");
  const auto copied = [&](const wchar_t* name, bool preferFirst, JsonKind kind) {
    const auto target = create<IJSONObject>(CLSID_JSONObject);
    const HRESULT result =
        CopyJsonMember(first.get(), second.get(), target.get(), BString(name), preferFirst, kind);
    // S_OK and S_FALSE are both successes to SUCCEEDED, so the codes are compared one by one;
    // S_FALSE is what a member missing from both sources gives.
    return result == S_OK ? jsonText(*target) : result == S_FALSE ? "none" : "failure";
  };
  // The second source is preferred here, but its text is empty, so the value of the first is
  // taken. The false of b further down does count as a value.
  EXPECT_EQ(copied(L"t", false, JsonKind::text), R"({"t":"a"})");
  EXPECT_EQ(copied(L"n", false, JsonKind::whole), R"({"n":2})");
  EXPECT_EQ(copied(L"n", true, JsonKind::whole), R"({"n":1})");
  EXPECT_EQ(copied(L"b", false, JsonKind::truth), R"({"b":false})");
  // Expected to fail although the preferred source holds an object under this name; the other one
  // holds a text.
  EXPECT_EQ(copied(L"wrong", true, JsonKind::object), "failure");
  EXPECT_EQ(copied(L"missing", true, JsonKind::array), "none");
}

TEST(InputLayers, AreKnownByTheirMembers) {
  // A url wins over a featureCollection beside it, but an empty one does not count. A
  // layerDefinition is not enough alone: it passes with a featureSet that is an object, or with
  // fields and features, whose values may even be 1 and null.
  const struct {
    const char* json;
    int type;  // -1 for none
  } cases[] = {
      {R"({"url": "http://a", "featureCollection": {}})", UrlLayer},
      {R"({"url": ""})", -1},
      {R"({"featureCollection": {}})", FeatureCollectionLayer},
      {R"({"featureCollection": null, "fields": 1, "features": 1})", -1},
      {R"({"layerDefinition": {}, "featureSet": {}})", FeatureCollectionLayer},
      {R"({"layerDefinition": {}, "featureSet": 1})", -1},
      {R"({"layerDefinition": {}, "fields": 1, "features": null})", FeatureCollectionLayer},
      {R"({"layerDefinition": {}})", -1},
  };
  for (const auto& [json, expected] : cases) {
    // Starts at a value that is no layer type, so that a failed call is seen to leave it alone.
    auto type = static_cast<LayerType>(-1);
    const HRESULT result = GetLayerType(parseJson(json).get(), &type);
    EXPECT_EQ(type, expected) << json;
    EXPECT_EQ(result, expected < 0 ? E_FAIL : S_OK) << json;
    EXPECT_EQ(pendingError(), expected < 0 ? "Invalid layer object." : "") << json;
  }
}

TEST(InputLayers, BringTheirLoginAndRights) {
  const auto loginOf = [](const char* json) {
    const auto connection = create<IMessageConnection>(CLSID_MessageConnection);
    ComPtr<IPropertySet> properties;
    Variant token, referer;
    if (FAILED(SetupExtLayerConnection(parseJson(json).get(), connection.get())))
      return std::string("failure");
    connection->get_Properties(properties.out());
    // A referer without a token sets no properties at all, while a token without a referer is
    // enough for a login.
    if (!properties) return std::string("none");
    properties->GetProperty(L"externalToken", token.out());
    properties->GetProperty(L"externalReferer", referer.out());
    return narrow(token.text().view()) + "|" + narrow(referer.text().view());
  };
  EXPECT_EQ(loginOf(R"({"serviceToken": "t", "serviceReferer": "r"})"), "t|r");
  EXPECT_EQ(loginOf(R"({"serviceToken": "t"})"), "t|");
  EXPECT_EQ(loginOf(R"({"serviceReferer": "r"})"), "none");
  EXPECT_EQ(loginOf(R"({"serviceToken": {}})"), "failure");
  EXPECT_EQ(SetupExtLayerConnection(parseJson(R"({"serviceToken": "t"})").get(), nullptr), E_POINTER);

  const auto allows = [](const char* layer, const char* options) {
    // Only S_OK counts as permission; S_FALSE, though a success code, is taken as a refusal.
    return CheckLayerForExtract(parseJson(layer).get(), parseJson(options).get()) == S_OK;
  };
  // Saying nothing counts as permission, and extractData set to false takes it away.
  EXPECT_TRUE(allows("{}", "{}"));
  EXPECT_FALSE(allows("{}", R"({"extractData": false})"));
  EXPECT_TRUE(allows(R"({"capabilities": "Query,EXTRACT"})", R"({"extractData": true})"));
}

}  // namespace
}  // namespace qiro::test
