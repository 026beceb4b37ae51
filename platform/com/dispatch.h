// Late binding: members called by name, as script engines do.
#pragma once

#include "platform/com/comptr.h"
#include "platform/com/variant.h"

namespace qiro {

using DISPID = std::int32_t;
using MEMBERID = DISPID;
using HREFTYPE = DWORD;
using WORD = std::uint16_t;
using UINT = std::uint32_t;
using LPOLESTR = wchar_t*;

inline constexpr DISPID DISPID_VALUE = 0;
inline constexpr DISPID DISPID_UNKNOWN = -1;
inline constexpr DISPID DISPID_PROPERTYPUT = -3;
inline constexpr DISPID DISPID_NEWENUM = -4;

enum : WORD {
  DISPATCH_METHOD = 1,
  DISPATCH_PROPERTYGET = 2,
  DISPATCH_PROPERTYPUT = 4,
  DISPATCH_PROPERTYPUTREF = 8,
};

// Arguments stand in reverse order, the last one first; named ones lead.
struct DISPPARAMS {
  VARIANT* rgvarg = nullptr;
  DISPID* rgdispidNamedArgs = nullptr;
  UINT cArgs = 0;
  UINT cNamedArgs = 0;
};

struct EXCEPINFO {
  WORD wCode = 0;
  WORD wReserved = 0;
  BSTR bstrSource = nullptr;
  BSTR bstrDescription = nullptr;
  BSTR bstrHelpFile = nullptr;
  DWORD dwHelpContext = 0;
  void* pvReserved = nullptr;
  HRESULT (*pfnDeferredFillIn)(EXCEPINFO*) = nullptr;
  HRESULT scode = S_OK;
};

struct ITypeInfo : IUnknown {
  static constexpr GUID iid = "{00020401-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT GetRefTypeOfImplType(UINT index, HREFTYPE* type) = 0;
  virtual HRESULT GetRefTypeInfo(HREFTYPE type, ITypeInfo** info) = 0;
  // Names match without regard to case; DISP_E_UNKNOWNNAME.
  virtual HRESULT GetIDsOfNames(LPOLESTR* names, UINT count, MEMBERID* ids) = 0;
  // Calls the member on `instance`, a pointer of the interface described.
  virtual HRESULT Invoke(void* instance, MEMBERID id, WORD flags, DISPPARAMS* params, VARIANT* result,
                         EXCEPINFO* exception, UINT* argumentError) = 0;
};

struct ITypeLib : IUnknown {
  static constexpr GUID iid = "{00020402-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT GetTypeInfoOfGuid(REFGUID id, ITypeInfo** info) = 0;
};

struct IDispatch : IUnknown {
  static constexpr GUID iid = "{00020400-0000-0000-C000-000000000046}"_guid;
  virtual HRESULT GetTypeInfoCount(UINT* count) = 0;
  virtual HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** info) = 0;
  virtual HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) = 0;
  virtual HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                         EXCEPINFO* exception, UINT* argumentError) = 0;
};

struct IProvideClassInfo : IUnknown {
  static constexpr GUID iid = "{B196B283-BAB4-101A-B69C-00AA00341D07}"_guid;
  virtual HRESULT GetClassInfo(ITypeInfo** info) = 0;
};

// The registered type library; TYPE_E_LIBNOTREGISTERED for an unknown one.
HRESULT LoadRegTypeLib(REFGUID library, WORD major, WORD minor, LCID locale, ITypeLib** result);
// The type library inside a module's file; TYPE_E_CANTLOADLIBRARY for a file without one.
HRESULT LoadTypeLib(const wchar_t* path, ITypeLib** result);

}  // namespace qiro
