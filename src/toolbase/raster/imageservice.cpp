// Image services as inputs: the paths of the data behind them, and what portals keep as files.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/utilities.h"
#include "platform/raster/rasterutil.h"
#include "platform/server/portalhelper.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr const wchar_t* kType = L"ImageServer";
constexpr const wchar_t* kAsRequester = L"ConnectWithRequestIdentity";

// The server that runs this process, opened; null outside of one.
ComPtr<IUnknown> ownServer() {
  const auto environment = create<IServerEnvironment>(CLSID_ServerEnvironment);
  ComPtr<IName> context;
  ComPtr<IUnknown> opened;
  if (environment && SUCCEEDED(environment->get_CurrentContext(context.out())) && context)
    context->Open(opened.out());
  return opened;
}

// What the server knows of the service. False when it does not know it: then the portal may.
bool findAtServer(IServerAdministration& server, IVQCServerObjectName& service, String& path) {
  BString name;
  Variant value;
  ComPtr<IPropertySet> properties;
  if (FAILED(service.get_Name(name.out())) ||
      FAILED(server.GetServiceProperties(name, kType, properties.out())))
    return true;
  if (!properties) return false;
  if (properties->GetProperty(L"Path", value.out()) == S_OK && value.isText()) path = value.text();
  return true;
}

// The path that the portal tells counts only if there is something from here.
String findAtPortal(IVQCServerObjectName& service) {
  const auto configuration = PortalHelper::GetServiceConfiguration(&service);
  const String path = textIn(objectIn(configuration.get(), L"properties").get(), L"path");
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IUnknown> data;
  const bool isThere =
      !path.IsEmpty() && utilities && SUCCEEDED(utilities->OpenDatasetFromPath(path, data.out())) && data;
  return isThere ? path : String();
}

// Whoever opens the service later does so with the token that is open now, not as the one whose request it is
// then.
void keepIdentity(IVQCServerObjectName& service) {
  ComPtr<IServerConnectionName> server;
  ComPtr<IPropertySet> properties;
  Variant asRequester;
  if (FAILED(service.get_ServerConnectionName(server.out())) || !server ||
      FAILED(server->get_ConnectionProperties(properties.out())) || !properties ||
      FAILED(properties->GetProperty(kAsRequester, asRequester.out())) || !asRequester.boolean())
    return;
  const auto changed = cloneOf(properties);
  changed->RemoveProperty(kAsRequester);
  ComPtr<IUnknown> opened;
  ComPtr<IMessageConnection> connection;
  ComPtr<IPropertySet> login;
  if (const auto name = query<IName>(server)) name->Open(opened.out());
  if (const auto live = query<IVQCServerConnection>(opened)) live->get_MessageConnection(connection.out());
  if (connection) connection->get_Properties(login.out());
  for (const wchar_t* const part : {L"externalToken", L"externalReferer"}) {
    Variant value;
    if (login && SUCCEEDED(login->GetProperty(part, value.out()))) changed->SetProperty(part, value);
  }
  server->putref_ConnectionProperties(changed.get());
}

}  // namespace

HRESULT GPFunctionBase::GetImageServiceDataPath(IName* name, BSTR* dataPath, bool connect) {
  if (!name || !dataPath) return E_POINTER;
  ComPtr<IVQCServerObjectName> service = query<IVQCServerObjectName>(name);
  VARIANT_BOOL hidesData = VARIANT_FALSE;
  if (const auto image = query<IImageServiceName>(name)) {
    image->get_ServerObjectName(service.out());
    image->get_HidesData(&hidesData);
  }
  if (!service) return E_FAIL;
  if (connect) {
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(query<IName>(service)->Open(opened.out()));
  }
  const auto own = ownServer();
  if (!own) return E_FAIL;
  const KeptError kept;
  const auto server = query<IServerAdministration>(own);
  String path;
  if (server && !hidesData && !findAtServer(*server, *service, path)) path = findAtPortal(*service);
  if (!path.IsEmpty()) return answerText(path.view(), dataPath);
  if (connect) keepIdentity(*service);
  return S_FALSE;
}

HRESULT GPFunctionBase::GetImageServiceDataPath(const wchar_t* path, BSTR* dataPath) {
  if (!dataPath) return E_POINTER;
  const auto name =
      RasterUtil::IsImageServiceURL(path) ? create<IImageServiceName>(CLSID_ImageServiceName) : nullptr;
  const KeptError kept;
  if (name && SUCCEEDED(name->put_Url(path)))
    return GetImageServiceDataPath(query<IName>(name).get(), dataPath, false);
  return answerText(path ? path : L"", dataPath);
}

// The address of an item ends with its id.
HRESULT GPFunctionBase::Download(const wchar_t* url, const wchar_t* target) {
  const String text(url);
  const int slash = text.ReverseFind(L'/');
  return PortalHelper::GetItemDataAsFile(slash > 0 ? text.Mid(slash + 1) : text, target);
}

}  // namespace qiro
