#include "platform/server/serverconnection.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/os/utf8.h"
#include "platform/server/datastores.h"
#include "platform/server/environment.h"
#include "platform/server/http.h"
#include "platform/server/portalhelper.h"
#include "platform/server/requests.h"
#include "platform/server/serveradmin.h"
#include "platform/server/serviceutilities.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

struct Login {
  std::wstring token, referer;
};

bool isTrue(IPropertySet& properties, const wchar_t* name) {
  Variant value;
  return SUCCEEDED(properties.GetProperty(name, value.out())) && value.boolean();
}

// The address of the server itself: what people give is the one of its services.
std::wstring serverOf(IPropertySet& properties) {
  const std::wstring machine = connectionPart(properties, L"machine");
  std::wstring url = connectionPart(properties, L"url");
  if (url.empty() && machine.empty()) throw Failure{E_INVALIDARG, L"The connection names no server."};
  if (url.empty()) url = L"http://" + machine + L"/server";
  String server(fromUtf8(http::addressOf(url).text()));
  for (const wchar_t* const end : {L"/", L"/services", L"/rest"}) {
    if (server.EndsWithNoCase(end)) server = server.Left(server.GetLength() - String(end).GetLength());
  }
  return server.str();
}

Login tokenFor(const std::wstring& server, const std::wstring& user, const std::wstring& password) {
  const auto parameters = requests::parametersOf({{L"user", user}, {L"password", password}, {L"f", L"json"}});
  const auto reply =
      requests::ask(*requests::connectionWith(L"", L""), server + requests::kToken, parameters.get());
  const std::wstring token = textIn(reply.get(), L"token");
  if (token.empty())
    throw Failure{E_LOGIN_REFUSED, L"'" + server + L"' does not take the login of '" + user + L"'."};
  return {token, L""};
}

// A token of the portal's for one of its servers. It gives none for others.
Login tokenOfPortal(const std::wstring& server) {
  BString token, referer;
  const auto parameters = requests::parametersOf({{L"serverUrl", server}, {L"f", L"json"}});
  check(PortalHelper::GetServerToken(parameters.get(), token.out(), referer.out()));
  return {token.c_str(), referer.c_str()};
}

// The user's identity at the portal, if the server belongs to that one.
Login portalLogin(const std::wstring& server) {
  BString portal;
  const auto info = ServiceUtilities::GetRestInfoForService((server + requests::kServices).c_str());
  const std::wstring owner = textIn(info.get(), L"owningSystemUrl");
  if (owner.empty()) return {};
  check(PortalHelper::GetOwningSystemUrl(portal.out()));
  return http::addressOf(owner).isSameHost(http::addressOf(portal.c_str())) ? tokenOfPortal(server) : Login();
}

// As the one whose request this thread works on. The token that came with it is for the server that it came
// to.
Login requestersLogin(const std::wstring& server) {
  const ServerRequest* const request = ServerRequestScope::current();
  Variant own;
  if (!request) return {};
  if (request->properties) request->properties->GetProperty(L"AdminUrl", own.out());
  const bool isOwn = own.isText() && http::addressOf(own.text().view()).isSameHost(http::addressOf(server));
  return isOwn ? Login{request->token, request->referer} : tokenOfPortal(server);
}

Login loginTo(const std::wstring& server, IPropertySet& properties) {
  const std::wstring token = connectionPart(properties, L"externaltoken");
  const std::wstring user = connectionPart(properties, L"user");
  if (!token.empty()) return {token, connectionPart(properties, L"externalreferer")};
  if (!user.empty()) return tokenFor(server, user, connectionPassword(properties));
  if (isTrue(properties, L"ConnectWithRequestIdentity")) return requestersLogin(server);
  return isTrue(properties, L"UseSSOIdentityIfPortalOwned") ? portalLogin(server) : Login();
}

// The name of a connection that is open, or of one that can be opened.
class ServerConnectionName final : public Object<IServerConnectionName, IName> {
 public:
  ServerConnectionName() = default;
  ServerConnectionName(ComPtr<IPropertySet> properties, IVQCServerConnection* open)
      : properties_(std::move(properties)), open_(open) {}

  HRESULT get_ConnectionProperties(IPropertySet** properties) override {
    return properties_.copyTo(properties);
  }
  HRESULT putref_ConnectionProperties(IPropertySet* properties) override {
    properties_ = properties, open_ = nullptr;
    return S_OK;
  }
  HRESULT put_NameString(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR* text) override {
    return answer([&] { return answerText(properties_ ? serverOf(*properties_) : L"", text); });
  }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    return answer([&] {
      if (!open_ && !properties_) throw Failure{E_INVALIDARG, L"The connection names no server."};
      return (open_ ? open_ : openServer(*properties_)).copyTo(object);
    });
  }

 private:
  ComPtr<IPropertySet> properties_;
  ComPtr<IVQCServerConnection> open_;
};
const ClassRegistration nameClass =
    registerClass<ServerConnectionName>(CLSID_ServerConnectionName, L"qiro.ServerConnectionName");

class ServerConnection final
    : public Object<IVQCServerConnection, IVQCServerConnectionAdmin, IServerAdministration> {
 public:
  ServerConnection(std::wstring server, Login login, ComPtr<IPropertySet> properties)
      : server_(std::move(server)), login_(std::move(login)), properties_(std::move(properties)) {}

  HRESULT get_Name(IServerConnectionName** name) override {
    if (!name) return E_POINTER;
    return answer([&] { return make<ServerConnectionName>(properties_, this).copyTo(name); });
  }
  HRESULT get_Url(BSTR* url) override { return answerText(server_ + requests::kServices, url); }
  HRESULT get_MessageConnection(IMessageConnection** connection) override {
    if (!connection) return E_POINTER;
    return answer([&] { return newConnection().copyTo(connection); });
  }
  HRESULT get_ServerObjectAdmin(IUnknown** admin) override {
    if (!admin) return E_POINTER;
    return answer([&] { return makeServerAdmin(server_, newConnection()).copyTo(admin); });
  }

  HRESULT GetServiceProperties(const wchar_t* name, const wchar_t* type, IPropertySet** properties) override {
    if (!name || !type || !properties) return E_POINTER;
    *properties = nullptr;
    return answer([&] {
      const auto parameters = requests::parametersOf({{L"name", name}, {L"type", type}, {L"f", L"json"}});
      const auto reply =
          requests::ask(*newConnection(), server_ + requests::kServiceProperties, parameters.get());
      const auto its = objectIn(reply.get(), L"properties");
      return its ? requests::propertiesOf(*its).copyTo(properties) : S_OK;
    });
  }

  ComPtr<IMessageConnection> newConnection() const {
    const auto connection = requests::connectionWith(login_.token, login_.referer);
    check(connection->put_ServerUrl(server_.c_str()));
    return connection;
  }

 private:
  const std::wstring server_;
  const Login login_;
  const ComPtr<IPropertySet> properties_;
};

class ServerObject final : public Object<IServerObject> {
 public:
  ServerObject(std::wstring name, std::wstring type, std::wstring url, ComPtr<IJSONObject> description,
               ComPtr<IVQCServerConnection> server)
      : name_(std::move(name)),
        type_(std::move(type)),
        url_(std::move(url)),
        description_(std::move(description)),
        server_(std::move(server)) {}

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_Type(BSTR* type) override { return answerText(type_, type); }
  HRESULT get_Url(BSTR* url) override { return answerText(url_, url); }
  HRESULT get_Description(IJSONObject** description) override { return description_.copyTo(description); }
  HRESULT get_MessageConnection(IMessageConnection** connection) override {
    return server_->get_MessageConnection(connection);
  }

 private:
  const std::wstring name_, type_, url_;
  const ComPtr<IJSONObject> description_;
  const ComPtr<IVQCServerConnection> server_;
};

class ServerObjectName final : public Object<IVQCServerObjectName, IName> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name ? name : L"", S_OK; }
  HRESULT get_Type(BSTR* type) override { return answerText(type_, type); }
  HRESULT put_Type(const wchar_t* type) override { return type_ = type ? type : L"", S_OK; }
  HRESULT get_ServerConnectionName(IServerConnectionName** name) override { return server_.copyTo(name); }
  HRESULT putref_ServerConnectionName(IServerConnectionName* name) override { return server_ = name, S_OK; }

  HRESULT put_NameString(const wchar_t* text) override { return put_Name(text); }
  HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    return answer([&] {
      const auto server = openedServer();
      ComPtr<IMessageConnection> connection;
      BString services;
      check(server->get_Url(services.out()));
      check(server->get_MessageConnection(connection.out()));
      const std::wstring url = services.c_str() + place() + L"/" + requests::pathPart(type_);
      auto description = requests::ask(*connection, url);
      return make<ServerObject>(name_, type_, url, std::move(description), server).copyTo(object);
    });
  }

 private:
  ComPtr<IVQCServerConnection> openedServer() const {
    ComPtr<IUnknown> opened;
    const auto name = query<IName>(server_);
    if (!name) throw Failure{E_INVALIDARG, L"The service '" + name_ + L"' is named without its server."};
    check(name->Open(opened.out()));
    return query<IVQCServerConnection>(opened);
  }
  // "/folder/name": services may lie in folders.
  std::wstring place() const {
    std::wstring result;
    for (std::size_t begin = 0; begin <= name_.size();) {
      const std::size_t end = std::min(name_.find(L'/', begin), name_.size());
      result += L"/" + requests::pathPart(name_.substr(begin, end - begin));
      begin = end + 1;
    }
    return result;
  }

  std::wstring name_, type_;
  ComPtr<IServerConnectionName> server_;
};
class ImageServiceName final : public Object<IImageServiceName, IName> {
 public:
  HRESULT put_Url(const wchar_t* url) override {
    return answer([&] {
      const String text(url);
      const int services = text.FindNoCase(requests::kServices);
      const int type = text.FindNoCase(L"/ImageServer", std::max(services, 0));
      const int begin = services + String(requests::kServices).GetLength() + 1;
      if (services <= 0 || type <= begin)
        throw Failure{E_INVALIDARG, L"'" + text.str() + L"' is no address of an image service."};
      const auto properties = create<IPropertySet>(CLSID_PropertySet);
      check(properties->SetProperty(L"url", Variant(text.Left(services) + L"/services")));
      name_ = make<ServerObjectName>();
      name_->put_Name(text.Mid(begin, type - begin));
      name_->put_Type(L"ImageServer");
      name_->putref_ServerConnectionName(make<ServerConnectionName>(properties, nullptr).get());
      url_ = text.str();
    });
  }
  HRESULT get_ServerObjectName(IVQCServerObjectName** name) override { return name_.copyTo(name); }
  HRESULT get_HidesData(VARIANT_BOOL* hides) override { return answerValue(hidesData_, hides); }
  HRESULT put_HidesData(VARIANT_BOOL hides) override { return hidesData_ = hides, S_OK; }

  HRESULT put_NameString(const wchar_t* text) override { return put_Url(text); }
  HRESULT get_NameString(BSTR* text) override { return answerText(url_, text); }
  HRESULT Open(IUnknown** object) override { return name_ ? name_->Open(object) : E_FAIL; }

 private:
  std::wstring url_;
  ComPtr<ServerObjectName> name_;
  VARIANT_BOOL hidesData_ = VARIANT_FALSE;
};
const ClassRegistration imageNameClass =
    registerClass<ImageServiceName>(CLSID_ImageServiceName, L"qiro.ImageServiceName");

const ClassRegistration objectNameClass =
    registerClass<ServerObjectName>(CLSID_ServerObjectName, L"qiro.ServerObjectName");

}  // namespace

ComPtr<IVQCServerConnection> openServer(IPropertySet& properties) {
  const std::wstring server = serverOf(properties);
  const auto connection =
      make<ServerConnection>(server, loginTo(server, properties), sealedConnection(properties));
  requests::ask(*connection->newConnection(), server + requests::kServices);
  return connection;
}

}  // namespace qiro
