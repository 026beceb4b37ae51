/*
 * Asks a portal about items, services and tokens, and changes items there. The functions that ask
 * it go through `portal`, which picks address and login anew each time: those of the server
 * request in progress, or else those of the user signed in. `ask` sends a question and returns the
 * JSON, and `change` also demands that the portal confirms it. HostedFeatureServiceAdmin goes by
 * the caller's own connection instead. Results are null until an answer is there, and a Failure
 * thrown within `answer` becomes the returned code.
 */
#include "platform/server/portalhelper.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/server/environment.h"
#include "platform/server/http.h"
#include "platform/server/requests.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro::PortalHelper {
namespace {

using requests::parametersOf;

struct Portal {
  std::wstring url;
  ComPtr<IMessageConnection> connection;
};

// The result of GetProperty is not checked: a missing property leaves the text empty and ends in
// the same failure as missing properties.
std::wstring portalOfServer(const ServerRequest& request) {
  Variant url;
  if (request.properties) request.properties->GetProperty(L"PortalUrl", url.out());
  if (url.text().IsEmpty()) throw Failure{E_FAIL, L"The server belongs to no portal."};
  return url.text().str();
}

// The portal with the login of the one who asks it.
Portal portal() {
  // A request in progress goes first, so the portal sees the one who asks the server and not an
  // account signed in on the machine. Without "PortalUrl" it fails and does not fall back on the
  // signed-in portal.
  if (const ServerRequest* const request = ServerRequestScope::current())
    return {portalOfServer(*request), requests::connectionWith(request->token, request->referer)};
  const auto signedIn = create<IPortalConnection>(CLSID_PortalConnection);
  BString url, token, referer;
  check(signedIn->get_PortalUrl(url.out()));
  check(signedIn->GetToken(nullptr, token.out(), referer.out()));
  return {url.c_str(), requests::connectionWith(token.c_str(), referer.c_str())};
}

// The place is put straight behind the portal's address, with nothing between them. Each call
// makes a connection of its own.
ComPtr<IJSONObject> ask(const std::wstring& place, IRESTParameters* parameters = nullptr) {
  const Portal asked = portal();
  return requests::ask(*asked.connection, asked.url + place, parameters);
}

// The address of another server, as a question to the portal has it. One with a login in it is refused here.
std::wstring namedServer(const std::wstring& url) { return http::addressOf(url), url; }

// A null id is treated like an empty one.
std::wstring item(const wchar_t* id) { return requests::kItems + requests::pathPart(id ? id : L""); }

// What is asked in parameters and what in properties makes no difference on the way.
ComPtr<IRESTParameters> joined(IRESTParameters* parameters, IPropertySet* properties) {
  // Later values replace earlier ones of the same name: a caller's "f" wins over the json set
  // here, and a "folderId" of the properties over one in the parameters. Other properties are not
  // sent. With both arguments null, only f=json is left.
  const auto all = parametersOf({{L"f", L"json"}});
  std::int32_t count = 0;
  if (parameters) check(parameters->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name, value;
    check(parameters->GetParameter(i, name.out(), value.out()));
    check(all->AddText(name, value));
  }
  Variant folder;
  // A failure here just means that no folder is named, so it is not passed on.
  if (properties && SUCCEEDED(properties->GetProperty(L"folderId", folder.out())))
    check(all->AddText(L"folderId", folder.text()));
  return all;
}

// A change that the portal does not confirm was not made.
HRESULT change(const std::wstring& place, IRESTParameters* parameters) {
  const auto reply = ask(place, parameters);
  if (isTrueIn(reply.get(), L"success")) return S_OK;
  throw Failure{E_FAIL, L"The portal refuses to change its item: " +
                            (hasMember(reply.get(), L"error")
                                 ? textIn(objectIn(reply.get(), L"error").get(), L"message")
                                 : std::wstring(L"it gives no reason."))};
}

}  // namespace

HRESULT GetOwningSystemUrl(BSTR* url) {
  if (!url) return E_POINTER;
  *url = nullptr;
  // Only the address is used, but `portal` gets a login along with it, so a signed-in connection
  // that fails to give its token fails this, too.
  return answer([&] { return answerText(portal().url, url); });
}

// Success alone does not mean that there is an address: outside of a server request the answer is
// S_OK with a null text.
HRESULT GetPrivateServiceUrl(const wchar_t* url, BSTR* privateUrl) {
  if (!url || !privateUrl) return E_POINTER;
  *privateUrl = nullptr;
  // Only servers of a portal know addresses of their own; without one all are reached as everybody does.
  if (!ServerRequestScope::current()) return S_OK;
  return answer([&] {
    const auto reply =
        ask(requests::kPrivateUrl, parametersOf({{L"url", namedServer(url)}, {L"f", L"json"}}).get());
    return answerText(textIn(reply.get(), L"privateUrl"), privateUrl);
  });
}

// `user` may be null for callers who want the organisation alone; `organisation` may not. The name
// goes through a text of its own, so `user` is written only after GetUser succeeded.
HRESULT GetUserInfo(IServerEnvironment* environment, BSTR* user, BSTR* organisation) {
  if (!environment || !organisation) return E_POINTER;
  const auto request = query<IServerRequest>(environment);
  if (!request) return reportError(E_FAIL, L"The server does not say whose request it is.");
  BString name;
  RETURN_IF_FAILED(request->GetUser(name.out(), organisation));
  return user ? name.copyTo(user) : S_OK;
}

HRESULT GetServerToken(IRESTParameters* parameters, BSTR* token, BSTR* referer) {
  if (!parameters || !token || !referer) return E_POINTER;
  *token = *referer = nullptr;
  return answer([&] {
    const auto reply = ask(requests::kServerToken, parameters);
    const std::wstring given = textIn(reply.get(), L"token");
    // A reply without a token is a failure, so callers that get S_OK have one. An empty referer is
    // let through.
    if (given.empty()) throw Failure{E_FAIL, L"The portal gives no token for the server."};
    check(answerText(given, token));
    return answerText(textIn(reply.get(), L"referer"), referer);
  });
}

// Unlike in CreateServiceItem, the parameters are passed on as they are, without f=json being put
// in first.
HRESULT PortalSearch(IRESTParameters* parameters, IJSONObject** reply) {
  if (!reply) return E_POINTER;
  *reply = nullptr;
  return answer([&] { return ask(requests::kSearch, parameters).copyTo(reply); });
}

HRESULT CheckService(IRESTParameters* parameters, bool* exists) {
  if (!exists) return E_POINTER;
  return answer([&] {
    const auto reply = ask(requests::kCheckService, parameters);
    VARIANT_BOOL answered = VARIANT_FALSE, found = VARIANT_FALSE;
    check(reply->GetBoolean(L"exists", &answered, &found));
    // A missing "exists" must not be read as a no, or callers would take a name for free that
    // nobody has checked. `*exists` is untouched by a failure.
    if (!found) throw Failure{E_FAIL, L"The portal does not say whether there is such a service."};
    *exists = answered;
  });
}

// The reply is handed out without a look at "success", which UpdateItem and its like demand
// through `change`.
HRESULT CreateServiceItem(IRESTParameters* parameters, IPropertySet* properties, IJSONObject** reply) {
  if (!reply) return E_POINTER;
  *reply = nullptr;
  return answer(
      [&] { return ask(requests::kCreateService, joined(parameters, properties).get()).copyTo(reply); });
}

HRESULT GetItem(const wchar_t* itemId, IJSONObject** found) {
  if (!found) return E_POINTER;
  *found = nullptr;
  return answer([&] { return ask(item(itemId)).copyTo(found); });
}

HRESULT GetItemDataAsJSON(const wchar_t* itemId, IJSONObject** data) {
  if (!data) return E_POINTER;
  *data = nullptr;
  return answer([&] {
    const auto reply = ask(item(itemId) + requests::kItemData);
    VARIANT_BOOL answered = VARIANT_FALSE;
    check(reply->GetObject(L"data", data, &answered));
    // An item without "data" is a failure, not a success with a null object.
    if (!answered) throw Failure{E_FAIL, L"The portal does not say what the item holds."};
  });
}

// Uses the connection directly, since `ask` would read the reply as JSON, while here the content
// goes to the file as it comes.
HRESULT GetItemDataAsFile(const wchar_t* itemId, const wchar_t* path) {
  return answer([&] {
    const Portal asked = portal();
    return asked.connection->Download((asked.url + item(itemId) + requests::kItemFile).c_str(), path);
  });
}

HRESULT UpdateItem(const wchar_t* itemId, IRESTParameters* parameters, IPropertySet* properties) {
  return answer(
      [&] { return change(item(itemId) + requests::kUpdateItem, joined(parameters, properties).get()); });
}
HRESULT RefreshItem(const wchar_t* itemId) {
  return answer([&] { return change(item(itemId) + requests::kRefreshItem, nullptr); });
}
// Takes no parameters from the caller: f=json and a "folderId" from the properties are all that is
// joined.
HRESULT DeleteItem(const wchar_t* itemId, IPropertySet* properties) {
  return answer(
      [&] { return change(item(itemId) + requests::kDeleteItem, joined(nullptr, properties).get()); });
}

// Returns null when any step fails. The code from `answer` is dropped, and `configuration` is
// assigned in the last step, so there is no half-filled result. Callers have to test the pointer.
ComPtr<IJSONObject> GetServiceConfiguration(IVQCServerObjectName* service) {
  const KeptError kept;
  ComPtr<IJSONObject> configuration;
  answer([&] {
    BString name, type;
    ComPtr<IServerConnectionName> server;
    ComPtr<IPropertySet> properties;
    Variant url;
    check(service->get_Name(name.out()));
    check(service->get_Type(type.out()));
    check(service->get_ServerConnectionName(server.out()));
    if (server) check(server->get_ConnectionProperties(properties.out()));
    // The result is not checked, as with "PortalUrl": a missing address leaves `url` empty and
    // namedServer decides about it.
    if (properties) properties->GetProperty(L"url", url.out());
    const auto parameters = parametersOf({{L"serverUrl", namedServer(url.text().str())},
                                          {L"name", name.c_str()},
                                          {L"type", type.c_str()},
                                          {L"f", L"json"}});
    configuration = ask(requests::kConfiguration, parameters.get());
  });
  return configuration;
}

// The login is the one of the given connection, not that of `portal`. With kWholeReply a reply
// that holds an "error" comes back as a success, so the caller has to look into it.
HRESULT HostedFeatureServiceAdmin(const wchar_t* adminUrl, IMessageConnection* connection,
                                  IRESTParameters* parameters, IJSONObject** reply) {
  if (!connection) return E_POINTER;
  return connection->SendRequest(adminUrl, kWholeReply, parameters, reply);
}

}  // namespace qiro::PortalHelper
