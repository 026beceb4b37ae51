/*
 * Finds out whether the code runs inside a server, and settles from that which server is to host
 * outputs and which token requests to it carry. GetCurrentServerEnvironment is the basis:
 * ownServer opens the context found through it, and hostingServer goes on from there to the
 * hosting server. SetRequestToken asks the same question to choose between two sources of a token,
 * and then puts address and login on the caller's connection. It has to run before requests are
 * sent through that connection.
 */
#include "src/server/hosted/hostingserver.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/server/environment.h"
#include "platform/server/http.h"
#include "platform/server/portalhelper.h"
#include "platform/server/serviceutilities.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

struct Identity {
  BString token, referer;
};

// Compares hosts, not whole addresses. If the environment has no AdminUrl, or one that is not
// text, the answer is no and a token is asked for instead.
bool isOwnServer(IServerEnvironment& environment, const wchar_t* url) {
  Variant own;
  const auto properties = query<IPropertySet>(&environment);
  return properties && SUCCEEDED(properties->GetProperty(L"AdminUrl", own.out())) && own.isText() &&
         http::addressOf(own.text().view()).isSameHost(http::addressOf(url));
}

Identity identityInServer(IServerEnvironment& environment, const wchar_t* url, std::int32_t minutes) {
  Identity identity;
  BString tenant;
  check(PortalHelper::GetUserInfo(&environment, nullptr, tenant.out()));
  // The identity of the current request is used again if there is no tenant, the address is on
  // this server and the identity can be had. If one of these does not hold, the portal is asked
  // for a token for this address.
  if (tenant.IsEmpty() && isOwnServer(environment, url) &&
      SUCCEEDED(ServiceUtilities::GetCurrRequestIdentity(&environment, identity.token.out(),
                                                         identity.referer.out())))
    return identity;
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  check(parameters->AddText(L"serverUrl", url));
  check(parameters->AddText(L"f", L"json"));
  check(parameters->AddLong(L"expiration", minutes));
  check(PortalHelper::GetServerToken(parameters.get(), identity.token.out(), identity.referer.out()));
  return identity;
}

// The portal's own token is for the portal alone: for other servers it gives one, if it knows them.
Identity identityAtDesk(const wchar_t* url) {
  Identity identity;
  const auto portal = create<IPortalConnection>(CLSID_PortalConnection);
  check(portal->GetToken(url, identity.token.out(), identity.referer.out()));
  return identity;
}

}  // namespace

HRESULT GetCurrentServerEnvironment(IServerEnvironment** environment) {
  if (!environment) return E_POINTER;
  *environment = nullptr;
  const auto own = create<IServerEnvironment>(CLSID_ServerEnvironment);
  ComPtr<IName> context;
  if (!own) return E_POINTER;
  RETURN_IF_FAILED(own->get_CurrentContext(context.out()));
  // An environment without a context means that the code is not running in a server, which callers
  // learn from the failure.
  return context ? own.copyTo(environment) : E_POINTER;
}

ComPtr<IVQCServerConnection> ownServer() {
  ComPtr<IServerEnvironment> environment;
  ComPtr<IName> context;
  ComPtr<IUnknown> opened;
  // Compared with S_OK, so that another success code, which may come without an object, also
  // counts as not opened.
  if (FAILED(GetCurrentServerEnvironment(environment.out())) ||
      FAILED(environment->get_CurrentContext(context.out())) || context->Open(opened.out()) != S_OK)
    return nullptr;
  return query<IVQCServerConnection>(opened);
}

ComPtr<IDiscoveryServerObjectAdmin> adminOf(IVQCServerConnection* server) {
  return query<IDiscoveryServerObjectAdmin>(told(server, &IVQCServerConnectionAdmin::get_ServerObjectAdmin));
}

// Throws where there is no server to ask, so callers need answer or a handler of their own. A
// server that is itself hosted is its own hosting server; otherwise its admin describes the one to
// connect to.
ComPtr<IVQCServerConnection> hostingServer() {
  const auto own = ownServer();
  const auto admin = adminOf(own.get());
  if (!admin) throw E_FAIL;
  if (ServiceUtilities::RunningInAHostedServer(query<IVQCServerConnectionAdmin>(own).get())) return own;
  ComPtr<IJSONObject> description;
  ComPtr<IVQCServerConnection> hosting;
  check(admin->get_HostingServer(description.out()));
  check(ServiceUtilities::GetConnToMyHostingServer(description.get(), hosting.out()));
  return hosting;
}

HRESULT SetRequestToken(const wchar_t* url, std::int32_t minutes, IMessageConnection* connection) {
  if (!url || !connection) return E_POINTER;
  return answer([&] {
    ComPtr<IServerEnvironment> environment;
    const bool inServer = SUCCEEDED(GetCurrentServerEnvironment(environment.out()));
    // `minutes` matters in a server alone; at a desk the portal connection sets the lifetime.
    const Identity identity = inServer ? identityInServer(*environment, url, minutes) : identityAtDesk(url);
    // Checked before the connection is touched, so a failure here leaves its earlier address and
    // login as they were.
    if (identity.token.IsEmpty()) throw E_FAIL;
    const auto login = create<IPropertySet>(CLSID_PropertySet);
    // HostedGPFeatureOutput::refused reads the token back under this name to keep it out of
    // messages, so both places have to change together.
    check(login->SetProperty(L"externalToken", Variant(identity.token)));
    if (!identity.referer.IsEmpty()) check(login->SetProperty(L"externalReferer", Variant(identity.referer)));
    check(connection->put_ServerUrl(url));
    return connection->putref_Properties(login.get());
  });
}

}  // namespace qiro
