// Servers and their services.
//
//   ComPtr<IUnknown> connection, service;
//   const auto factory = create<IServerConnectionFactory>(CLSID_ServerConnectionFactory);
//   RETURN_IF_FAILED(factory->Open(properties, 0, connection.out()));   // "url", and "user" with "password"
//
//   const auto name = create<IVQCServerObjectName>(CLSID_ServerObjectName);
//   name->put_Name(L"Roads"), name->put_Type(L"GPServer"), name->putref_ServerConnectionName(…);
//   RETURN_IF_FAILED(query<IName>(name)->Open(service.out()));
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/json/json.h"
#include "platform/server/messageconnection.h"

namespace qiro {

// Properties of a connection: "machine" or "url" ("https://example.org/server/services"); "user" and
// "password", or "externaltoken" and "externalreferer"; "UseSSOIdentityIfPortalOwned",
// "ConnectWithRequestIdentity" and "checkForAuthentication" (true). Names match without regard to case.
struct IServerConnectionFactory : IUnknown {
  static constexpr GUID iid = "{6047C9FC-2D91-420A-A5A2-EB36B7E2FEA2}"_guid;
  virtual HRESULT Open(IPropertySet* properties, std::int32_t window, IUnknown** connection) = 0;
};
// Connection files (.vqc) hold the same, a line for each property, the password encrypted for its user.
struct IServerConnectionFile : IUnknown {
  static constexpr GUID iid = "{0264CA94-B0EB-435F-9D3A-5FCC5DA0FBAE}"_guid;
  virtual HRESULT Read(const wchar_t* path, IPropertySet** properties) = 0;
};
// IServerConnectionFactory, IServerConnectionFile. It is the class of the server environment, too.
inline constexpr CLSID CLSID_ServerConnectionFactory = "{7932A86E-F371-4C64-AB84-9E83DDA2581B}"_guid;

// The name of a connection; opened it gives the connection anew.
struct IServerConnectionName : IUnknown {
  static constexpr GUID iid = "{298CCE6A-4D86-40EE-8F4A-BEBC419B9A4D}"_guid;
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
  virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};
inline constexpr CLSID CLSID_ServerConnectionName = "{3B5D0C1F-84E2-4B7A-9C36-A1F60D72E958}"_guid;

struct IVQCServerConnection : IUnknown {
  static constexpr GUID iid = "{6921C52D-0D14-4D2C-8A80-A7873C1306EA}"_guid;
  virtual HRESULT get_Name(IServerConnectionName** name) = 0;
  virtual HRESULT get_Url(BSTR* url) = 0;  // the one under which the services are
  // A new connection for requests, with the login.
  virtual HRESULT get_MessageConnection(IMessageConnection** connection) = 0;
};
// Of connections that may administer the server.
struct IVQCServerConnectionAdmin : IUnknown {
  static constexpr GUID iid = "{C7A2E410-5B93-4D6F-8E01-3F9D5A7B26C8}"_guid;
  virtual HRESULT get_ServerObjectAdmin(IUnknown** admin) = 0;  // IDiscoveryServerObjectAdmin
};

struct IServerAdministration : IUnknown {
  static constexpr GUID iid = "{7E5A09D4-C3B8-4162-9F0E-84D1B27C6A35}"_guid;
  // As the service was set up: "Path" of the data. Null when the server has no such service.
  virtual HRESULT GetServiceProperties(const wchar_t* name, const wchar_t* type,
                                       IPropertySet** properties) = 0;
};

// The name of a service. Also an IName: opened it gives an IServerObject.
struct IVQCServerObjectName : IUnknown {
  static constexpr GUID iid = "{4B815919-7659-4A55-8608-26EB7D6B24F2}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Type(BSTR* type) = 0;  // "GPServer", "MapServer", "ImageServer"
  virtual HRESULT put_Type(const wchar_t* type) = 0;
  virtual HRESULT get_ServerConnectionName(IServerConnectionName** name) = 0;
  virtual HRESULT putref_ServerConnectionName(IServerConnectionName* name) = 0;
};
// IVQCServerObjectName, IName
inline constexpr CLSID CLSID_ServerObjectName = "{6C22971C-D450-4B4D-9422-EE96A40FACC5}"_guid;

// An image service by its address. Also an IName: opened it gives the service.
struct IImageServiceName : IUnknown {
  static constexpr GUID iid = "{D2604B8F-9A17-4E3C-B5F8-7C01E9A364D0}"_guid;
  virtual HRESULT put_Url(const wchar_t* url) = 0;  // ".../rest/services/Folder/Name/ImageServer"
  virtual HRESULT get_ServerObjectName(IVQCServerObjectName** name) = 0;
  // Whether nobody shall look for the data behind the service.
  virtual HRESULT get_HidesData(VARIANT_BOOL* hides) = 0;
  virtual HRESULT put_HidesData(VARIANT_BOOL hides) = 0;
};
// IImageServiceName, IName
inline constexpr CLSID CLSID_ImageServiceName = "{50C7F9E3-2B6D-4A81-8E94-D3F51A07C2B6}"_guid;

// A connection to the server that the properties name, when it answers and takes the login. Throws.
ComPtr<IVQCServerConnection> openServer(IPropertySet& properties);

// A service that answers.
struct IServerObject : IUnknown {
  static constexpr GUID iid = "{E90B36D7-2C4A-4815-A7F3-60D8B1C5492E}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Type(BSTR* type) = 0;
  virtual HRESULT get_Url(BSTR* url) = 0;
  virtual HRESULT get_Description(IJSONObject** description) = 0;  // as the service described itself
  virtual HRESULT get_MessageConnection(IMessageConnection** connection) = 0;
};

}  // namespace qiro
