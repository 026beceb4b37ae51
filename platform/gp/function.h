// Tools: the interface through which the framework drives them, and the factories that name them.
#pragma once

#include "platform/com/classid.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/gp/parameter.h"

namespace qiro {

struct IName;

struct IGPFunction : IUnknown {
  static constexpr GUID iid = "{17E3A5B0-0F8C-4D1E-9B7A-2C3D4E5F6A01}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  // A fresh array of parameters at every call.
  virtual HRESULT get_ParameterInfo(IArray** parameters) = 0;
  virtual HRESULT get_DialogCLSID(IUID** dialog) = 0;
  virtual HRESULT get_FullName(IName** name) = 0;
  virtual HRESULT get_HelpFile(BSTR* file) = 0;
  virtual HRESULT get_HelpContext(std::int32_t* context) = 0;
  virtual HRESULT get_MetadataFile(BSTR* file) = 0;
  virtual HRESULT GetRenderer(IGPParameter* parameter, VARIANT* renderer) = 0;
  // One message a parameter, at its index.
  virtual HRESULT Validate(IArray* values, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                           IGPMessages** messages) = 0;
  virtual HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                          IGPMessages* messages) = 0;
};
struct IGPFunction2 : IGPFunction {
  using Base = IGPFunction;
  static constexpr GUID iid = "{17E3A5B0-0F8C-4D1E-9B7A-2C3D4E5F6A02}"_guid;
  virtual HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) = 0;
  virtual HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager* environments,
                                 IGPMessages* messages) = 0;
};

// The name of a tool, known before the tool is made.
struct IGPName : IUnknown {
  static constexpr GUID iid = "{17E3A5B0-0F8C-4D1E-9B7A-2C3D4E5F6A03}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT put_DisplayName(const wchar_t* name) = 0;
  virtual HRESULT get_Description(BSTR* text) = 0;
  virtual HRESULT put_Description(const wchar_t* text) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT put_Category(const wchar_t* category) = 0;
  virtual HRESULT get_Factory(IUnknown** factory) = 0;
  virtual HRESULT putref_Factory(IUnknown* factory) = 0;
};
struct IGPFunctionName : IUnknown {
  static constexpr GUID iid = "{4CDFD9F9-AE02-460E-AA27-8BD69E06956E}"_guid;
  virtual HRESULT get_HelpContext(std::int32_t* context) = 0;
  virtual HRESULT put_HelpContext(std::int32_t context) = 0;
  virtual HRESULT get_HelpFile(BSTR* file) = 0;
  virtual HRESULT put_HelpFile(const wchar_t* file) = 0;
};
// IGPName, IGPFunctionName, IName (opens to the tool), IPersistStream
inline constexpr CLSID CLSID_GPFunctionName = "{17E3A5B0-0F8C-4D1E-9B7A-2C3D4E5F6A04}"_guid;

// Makes the tools of one toolbox. Its class is registered in CATID_GPFunctionFactories.
struct IGPFunctionFactory : IUnknown {
  static constexpr GUID iid = "{669E0215-B827-4130-9014-DF1A53C68805}"_guid;
  virtual HRESULT get_CLSID(CLSID* classId) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Alias(BSTR* alias) = 0;
  // S_FALSE and null for a tool it does not have.
  virtual HRESULT GetFunction(const wchar_t* name, IGPFunction** function) = 0;
  virtual HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) = 0;
  virtual HRESULT GetFunctionNames(IArray** names) = 0;  // of IGPName
};
inline constexpr CATID CATID_GPFunctionFactories = "{17E3A5B0-0F8C-4D1E-9B7A-2C3D4E5F6A05}"_guid;

}  // namespace qiro
