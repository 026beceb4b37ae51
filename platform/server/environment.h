// The server that runs this process, and the request that a thread works on: a service host tells them, the
// library asks for them through the server environment.
//
//   ServerRequest request;
//   request.properties = …;                       // "AdminUrl", "PortalUrl"
//   request.token = …, request.organisation = …;  // as whom the client came
//   const ServerRequestScope scope(std::move(request));
//   … run the tool …
#pragma once

#include <memory>
#include <string>

#include "platform/com/caller.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/utilities.h"
#include "platform/os/lockholder.h"

namespace qiro {

struct ServerRequest {
  ComPtr<IName> context;            // opened it gives the server's own connection
  ComPtr<IPropertySet> properties;  // of the server
  std::wstring token, referer;      // of the request
  std::wstring user, organisation;  // whose it is; may be empty
};

// For the thread, and for all that work for it, until the end of the scope. While any request runs, a thread that has
// none is signed in nowhere.
class ServerRequestScope {
 public:
  explicit ServerRequestScope(ServerRequest request);
  ServerRequestScope(const ServerRequestScope&) = delete;
  ServerRequestScope& operator=(const ServerRequestScope&) = delete;

  static const ServerRequest* current();  // null outside of a server
  // There as long as somebody works on the thread's request; null for none.
  static std::shared_ptr<const void> life();

 private:
  const OfCaller<const ServerRequest>::Scope request_;
  const UnnamedPrograms unnamed_;
  const MadeTables made_;
};

// What the server environment offers beside IServerEnvironment and its properties (IPropertySet).
struct IServerRequest : IUnknown {
  static constexpr GUID iid = "{35C8F7A1-4E0B-4D96-A2B3-7F61D09C8E54}"_guid;
  virtual HRESULT GetIdentity(BSTR* token, BSTR* referer) = 0;  // a failure without a request
  virtual HRESULT GetUser(BSTR* user, BSTR* organisation) = 0;
};

// Where the user of a desktop has signed in. One for the process, in memory alone.
struct IPortalConnection : IUnknown {
  static constexpr GUID iid = "{A81D3E56-B07C-4F29-95E4-2C6F08B7D13A}"_guid;
  virtual HRESULT get_PortalUrl(BSTR* url) = 0;  // a failure: not signed in
  virtual HRESULT GetToken(const wchar_t* serverUrl, BSTR* token,
                           BSTR* referer) = 0;  // null for the portal's own
  virtual HRESULT SignIn(const wchar_t* portalUrl, const wchar_t* token, const wchar_t* referer) = 0;
  virtual HRESULT SignOut() = 0;
};
inline constexpr CLSID CLSID_PortalConnection = "{E4F90B62-173D-4C85-8AD6-B5920E7C4F31}"_guid;

}  // namespace qiro
