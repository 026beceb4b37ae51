#include "qiro/server/serverservices.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr std::wstring_view kConnectionFile = L".vqc";
constexpr std::wstring_view kRest = L"rest/services";
constexpr std::wstring_view kToken = L"token=";

// Users who give the address for programs mean the server all the same.
String withoutRest(String url) {
  for (int at = url.FindNoCase(kRest); at >= 0; at = url.FindNoCase(kRest, at))
    url = url.Left(at) + L"services" + url.Mid(at + static_cast<int>(kRest.size()));
  return url;
}

HRESULT putText(IPropertySet& properties, const wchar_t* name, const wchar_t* text) {
  return text && *text ? properties.SetProperty(name, Variant(text)) : S_OK;
}

HRESULT putLogin(IPropertySet& properties, const String& user, const wchar_t* password) {
  for (const wchar_t* const keyword : {L"UseSSOIdentityIfPortalOwned", L"checkForAuthentication"}) {
    if (user.CompareNoCase(keyword) == 0) return properties.SetProperty(keyword, Variant(true));
  }
  if (user.IsEmpty()) return S_OK;
  const bool isToken = user.StartsWithNoCase(kToken);
  RETURN_IF_FAILED(
      isToken ? properties.SetProperty(L"externaltoken", Variant(user.Mid(static_cast<int>(kToken.size()))))
              : properties.SetProperty(L"user", Variant(user)));
  return putText(properties, isToken ? L"externalreferer" : L"password", password);
}

// The name of a service at the server that a connection leads to.
HRESULT nameService(IUnknown* connection, const wchar_t* service, const wchar_t* type, ComPtr<IName>& name) {
  if (!connection) return E_POINTER;
  const auto server = query<IVQCServerConnection>(connection);
  const auto named = create<IVQCServerObjectName>(CLSID_ServerObjectName);
  if (!server || !named) return E_FAIL;
  ComPtr<IServerConnectionName> serverName;
  RETURN_IF_FAILED(server->get_Name(serverName.out()));
  RETURN_IF_FAILED(named->put_Name(service));
  RETURN_IF_FAILED(named->put_Type(type));
  RETURN_IF_FAILED(named->putref_ServerConnectionName(serverName.get()));
  name = query<IName>(named);
  return name ? S_OK : E_FAIL;
}

HRESULT openService(IUnknown* connection, const wchar_t* service, const wchar_t* type, IUnknown** opened) {
  if (!opened) return E_POINTER;
  ComPtr<IName> name;
  RETURN_IF_FAILED(nameService(connection, service, type, name));
  return name->Open(opened);
}

}  // namespace

HRESULT OpenServerConnectionLAN(const wchar_t* fileOrMachine, IUnknown** connection) {
  const auto factory = create<IServerConnectionFactory>(CLSID_ServerConnectionFactory);
  if (!factory) return REGDB_E_CLASSNOTREG;
  const String text(fileOrMachine);
  ComPtr<IPropertySet> properties;
  if (text.FindNoCase(kConnectionFile) > 0) {
    const auto files = query<IServerConnectionFile>(factory);
    if (files && SUCCEEDED(files->Read(text, properties.out())))
      return factory->Open(properties.get(), 0, connection);
  }
  properties = create<IPropertySet>(CLSID_PropertySet);
  RETURN_IF_FAILED(properties->SetProperty(L"machine", Variant(text)));
  return factory->Open(properties.get(), 0, connection);
}

HRESULT OpenServerConnectionURL(const wchar_t* url, const wchar_t* user, const wchar_t* password,
                                IUnknown** connection) {
  const auto factory = create<IServerConnectionFactory>(CLSID_ServerConnectionFactory);
  if (!factory) return REGDB_E_CLASSNOTREG;
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  RETURN_IF_FAILED(properties->SetProperty(L"url", Variant(withoutRest(url))));
  RETURN_IF_FAILED(putLogin(*properties, user, password));
  return factory->Open(properties.get(), 0, connection);
}

HRESULT OpenGPServer(IUnknown* connection, const wchar_t* service, IUnknown** opened) {
  return openService(connection, service, L"GPServer", opened);
}
HRESULT OpenMapServer(IUnknown* connection, const wchar_t* service, IUnknown** opened) {
  return openService(connection, service, L"MapServer", opened);
}
HRESULT GetMapServerNameObject(IUnknown* connection, const wchar_t* service, IName** name) {
  if (!name) return E_POINTER;
  ComPtr<IName> named;
  RETURN_IF_FAILED(nameService(connection, service, L"MapServer", named));
  return named.copyTo(name);
}

}  // namespace qiro::GeoprocessingUtil
