// Requests to portals and servers.
//
//   const auto connection = create<IMessageConnection>(CLSID_MessageConnection);
//   const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
//   parameters->AddText(L"f", L"json");
//   ComPtr<IJSONObject> reply;
//   RETURN_IF_FAILED(connection->SendRequest(L"https://example.org/roads/0", 0, parameters.get(),
//   reply.out()));
//
// A failure leaves words that name the address, without what stands behind its "?". So does a reply that is
// no JSON, and one that holds an "error" without saying "success" too: services report with status 200 that
// they failed. Addresses are of http and https only, certificates must be right, and a login goes to the host
// that it was meant for, never to the one that a redirect names.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>

#include "platform/com/propertyset.h"
#include "platform/json/json.h"
#include "platform/server/http.h"

namespace qiro {

// What a request says, name by name. Adding a name that is there replaces its value.
struct IRESTParameters : IUnknown {
  static constexpr GUID iid = "{0E1C6A35-72B4-4F0D-B9A8-5D3E9F1746C2}"_guid;
  virtual HRESULT AddText(const wchar_t* name, const wchar_t* value) = 0;
  virtual HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) = 0;
  virtual HRESULT AddLong(const wchar_t* name, std::int32_t value) = 0;
  virtual HRESULT AddObject(const wchar_t* name, IJSONObject* value) = 0;  // as it is when it is sent
  virtual HRESULT AddArray(const wchar_t* name, IJSONArray* value) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT GetParameter(std::int32_t index, BSTR* name, BSTR* value) = 0;  // the text that is sent
};
inline constexpr CLSID CLSID_RESTParameters = "{1771EEAE-2F4B-4808-8703-C201AABFCFB0}"_guid;

// The answer of Download when the server wants another login than it got.
inline constexpr HRESULT E_LOGIN_REFUSED = static_cast<HRESULT>(0x80040202);

// The answer to a request whose reply is longer than can be held.
inline constexpr HRESULT E_REPLY_TOO_LONG = static_cast<HRESULT>(0x80040203);

// Flags of requests. All are sent alike.
inline constexpr std::int32_t kDescription = 1;
inline constexpr std::int32_t kWholeReply = 2;  // a reply that holds an "error" is handed out, too
inline constexpr std::int32_t kManyRows = 4;    // the reply's "features" stay text until they are read
inline constexpr std::int32_t kManyIds = 8;     // and these its "objectIds"

// What strangers may have downloaded.
struct DownloadLimits {
  std::uint64_t mostBytes = std::numeric_limits<std::uint64_t>::max();  // unpacked, as they are written
  std::function<bool(const http::Address& address)> mayBeInner;  // see http::Request; none: anything may
};

struct IMessageConnection : IUnknown {
  static constexpr GUID iid = "{6D27B0C4-1E98-4A53-8F7B-C94A0E35D216}"_guid;
  // "externalToken" and "externalReferer" go with every request. Null for none.
  virtual HRESULT get_Properties(IPropertySet** properties) = 0;
  virtual HRESULT putref_Properties(IPropertySet* properties) = 0;
  // Seconds for a whole request, 300 at first. 60 seconds without a byte end it in any case.
  virtual HRESULT get_Timeout(std::int32_t* seconds) = 0;
  virtual HRESULT put_Timeout(std::int32_t seconds) = 0;

  // The address as it will be asked; empty for one that stays as it is. A failure for one that cannot be
  // asked.
  virtual HRESULT RewriteUrl(const wchar_t* url, BSTR* rewritten) = 0;
  // The server that the login is meant for. Without one it goes to every address that is asked.
  virtual HRESULT put_ServerUrl(const wchar_t* url) = 0;

  // `parameters` may be null.
  virtual HRESULT SendRequest(const wchar_t* url, std::int32_t flags, IRESTParameters* parameters,
                              IJSONObject** reply) = 0;
  // Writes the file when all of it is there; until then an old one stays.
  virtual HRESULT Download(const wchar_t* url, const wchar_t* path) = 0;
  virtual HRESULT LimitDownloads(const DownloadLimits& limits) = 0;
  // Another login after E_LOGIN_REFUSED: a property set, or a connection that has one.
  virtual HRESULT putref_Login(IUnknown* login) = 0;
};
inline constexpr CLSID CLSID_MessageConnection = "{97439730-B15C-4E9A-A514-DE7DC3CF9251}"_guid;

}  // namespace qiro
