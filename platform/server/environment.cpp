/*
 * Ties requests to the threads that work on them, and answers who is signed in and which server
 * runs the process. A ServerRequestScope hands its request to requestOfThread, where the server
 * environment reads context, identity and properties. The portal connection reads a login shared
 * by the whole process instead, guarded by one mutex, and refuses it while runningRequests is
 * above zero. So SignIn must come before a token can be had, and a request running anywhere in the
 * process hides the login without erasing it.
 */
#include "platform/server/environment.h"

#include <atomic>
#include <mutex>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/os/files.h"
#include "platform/server/http.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

const OfCaller<const ServerRequest> requestOfThread;
// Counted apart from requestOfThread because a thread without a request must learn of requests on
// other threads. It is atomic since changes to it do not take the mutex of the login.
std::atomic<int> runningRequests = 0;

// The deleter lowers the count when the last holder lets go, which may be later than the end of
// the scope and on another thread. With two requests running the count is 2; after one has ended
// it is 1, and the login stays refused.
std::shared_ptr<const ServerRequest> running(ServerRequest request) {
  ++runningRequests;
  return {new ServerRequest(std::move(request)), [](const ServerRequest* ended) {
            --runningRequests;
            delete ended;
          }};
}

// What every portal connection of the process shares.
struct SignIn {
  std::mutex mutex;
  std::wstring url, token, referer;
};
SignIn& signIn() {
  static SignIn one;
  return one;
}

class PortalConnection final : public Object<IPortalConnection> {
 public:
  HRESULT get_PortalUrl(BSTR* url) override {
    if (!url) return E_POINTER;
    return answer([&] { return answerText(current().url, url); });
  }
  HRESULT GetToken(const wchar_t* serverUrl, BSTR* token, BSTR* referer) override {
    if (!token || !referer) return E_POINTER;
    *token = *referer = nullptr;
    return answer([&] {
      // One copy serves the whole call, so the address compared and the token answered belong to
      // the same login even if another thread signs in meanwhile. When nobody is signed in, it
      // throws here before the portal is asked for anything.
      const Login own = current();
      if (!serverUrl || !*serverUrl || isPortals(own, serverUrl)) {
        check(answerText(own.token, token));
        return answerText(own.referer, referer);
      }
      // The portal's own token goes nowhere else: it gives one for each server that it knows.
      return PortalHelper::GetServerToken(
          requests::parametersOf({{L"serverUrl", serverUrl}, {L"f", L"json"}}).get(), token, referer);
    });
  }
  HRESULT SignIn(const wchar_t* portalUrl, const wchar_t* token, const wchar_t* referer) override {
    if (!portalUrl || !token || !*token) return E_INVALIDARG;
    return answer([&] {
      // Parsed before the lock is taken and before any field changes, so a failure here leaves the
      // earlier login as it was.
      const std::string url = http::addressOf(portalUrl).text();
      const std::lock_guard lock(signIn().mutex);
      // One slash at the end is dropped: a path "/portal/" is kept as "/portal".
      signIn().url = fromUtf8(url.ends_with('/') ? url.substr(0, url.size() - 1) : url);
      signIn().token = token;
      signIn().referer = referer ? referer : L"";
    });
  }
  HRESULT SignOut() override {
    const std::lock_guard lock(signIn().mutex);
    signIn().url.clear(), signIn().token.clear(), signIn().referer.clear();
    return S_OK;
  }

 private:
  struct Login {
    std::wstring url, token, referer;
  };
  // Copies the login under the lock, so that callers can go on to the network without holding it.
  static Login current() {
    const std::lock_guard lock(signIn().mutex);
    // Of a host: what is done for its clients must not be done as the host.
    if (signIn().url.empty() || runningRequests > 0)
      throw Failure{E_LOGIN_REFUSED, L"Nobody is signed in to a portal."};
    return {signIn().url, signIn().token, signIn().referer};
  }
  static bool isPortals(const Login& own, const wchar_t* url) {
    return http::addressOf(own.url).isSameHost(http::addressOf(url));
  }
};
const ClassRegistration registration =
    registerClass<PortalConnection>(CLSID_PortalConnection, L"qiro.PortalConnection");

}  // namespace

namespace {

// The server environment, which is the factory of connections to other servers too.
class ServerEnvironment final : public Object<IServerConnectionFactory, IServerConnectionFile,
                                              IServerEnvironment, IServerRequest, IPropertySet> {
 public:
  HRESULT Open(IPropertySet* properties, std::int32_t, IUnknown** connection) override {
    if (!properties || !connection) return E_POINTER;
    *connection = nullptr;
    return answer([&] { return openServer(*properties).copyTo(connection); });
  }
  HRESULT Read(const wchar_t* path, IPropertySet** properties) override {
    if (!path || !properties) return E_POINTER;
    *properties = nullptr;
    return answer([&] {
      std::string bytes;
      if (!readFile(path, bytes))
        throw Failure{lastErrorCode(), L"The connection file '" + std::wstring(path) + L"' cannot be read."};
      const auto read = connectionOf(fromUtf8(bytes));
      if (!read) throw Failure{STG_E_INVALIDHEADER, L"'" + std::wstring(path) + L"' is no connection file."};
      // The set remembers its file, so whoever gets it can tell where it was read from.
      check(read->SetProperty(L"ConnectionFile", Variant(path)));
      return read.copyTo(properties);
    });
  }

  HRESULT get_CurrentContext(IName** name) override {
    if (!name) return E_POINTER;
    *name = nullptr;
    // Outside of a request this succeeds with a null name, so callers must test the name and not
    // only the result.
    const auto* const request = requestOfThread.get();
    return request ? request->context.copyTo(name) : S_OK;
  }
  HRESULT GetIdentity(BSTR* token, BSTR* referer) override {
    if (!token || !referer) return E_POINTER;
    *token = *referer = nullptr;
    const auto* const request = requestOfThread.get();
    // A request without a token fails just as a missing request does, whereas GetUser fails only
    // when there is no request.
    if (!request || request->token.empty()) return E_FAIL;
    RETURN_IF_FAILED(answerText(request->token, token));
    return answerText(request->referer, referer);
  }
  HRESULT GetUser(BSTR* user, BSTR* organisation) override {
    if (!user || !organisation) return E_POINTER;
    *user = *organisation = nullptr;
    const auto* const request = requestOfThread.get();
    if (!request) return E_FAIL;
    RETURN_IF_FAILED(answerText(request->user, user));
    return answerText(request->organisation, organisation);
  }

  HRESULT GetProperty(const wchar_t* name, VARIANT* value) override {
    return properties() ? properties()->GetProperty(name, value) : E_FAIL;
  }
  // Callers can only read: the set belongs to the request, which other threads may be working on
  // too.
  HRESULT SetProperty(const wchar_t*, const VARIANT&) override { return E_ACCESSDENIED; }
  HRESULT RemoveProperty(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_Count(std::int32_t* count) override {
    return properties() ? properties()->get_Count(count) : answerValue(0, count);
  }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    return properties() ? properties()->GetAllProperties(names, values) : E_FAIL;
  }

 private:
  // Null in two cases, no request on this thread or a request without properties, so callers test
  // it first. The pointer is borrowed from the request and adds no reference.
  static IPropertySet* properties() {
    const auto* const request = requestOfThread.get();
    return request ? request->properties.get() : nullptr;
  }
};
const ClassRegistration environmentClass =
    registerClass<ServerEnvironment>(CLSID_ServerEnvironment, L"qiro.ServerEnvironment");

}  // namespace

// The request first moves into shared ownership, which raises the count, and only then is set for
// the thread. Portal logins are therefore refused before other code can see the request.
ServerRequestScope::ServerRequestScope(ServerRequest request)
    : request_(requestOfThread, running(std::move(request))) {}
// Holding the result keeps the request alive and counted, even after its scope has ended.
std::shared_ptr<const void> ServerRequestScope::life() { return requestOfThread.shared(); }
const ServerRequest* ServerRequestScope::current() { return requestOfThread.get(); }

}  // namespace qiro
