/*
 * Gives COM objects their IDispatch side out of type libraries: names and calls go to an ITypeInfo
 * instead of being resolved here. GetIDsOfNames and Invoke both start with GetTypeInfo, which
 * looks up the interface in the primary library, then in the secondary one, and keeps the result
 * in the DispatchClass from GetClass. The mutex there guards the type info and the count of
 * objects that hold it; the last holder to go releases it. Apart from this, answerDispatch packs
 * an object into a VARIANT.
 */
#include "qiro/support/dispatch.h"

#include "platform/com/errorinfo.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

// Both libraries are asked for under this version. Only the primary one has a fallback, the type
// library inside the module's own file.
constexpr WORD kMajorVersion = 10;
constexpr WORD kMinorVersion = 5;

HRESULT loadOwnModule(ITypeLib** library) {
  const std::wstring path = modulePath(libraryModule());
  return path.empty() ? E_FAIL : LoadTypeLib(path.c_str(), library);
}

}  // namespace

HRESULT Dispatch::InternalQueryInterface(REFIID id, void** out) {
  // Without a coclass GetClassInfo would have nothing to describe, so the interface is denied from
  // the start.
  if (out && id == IProvideClassInfo::iid && GetClass().coclass == GUID_NULL) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return Implements::InternalQueryInterface(id, out);
}

void Dispatch::OnFinalRelease() {
  // An object that never got type info was not counted and must not lower the count.
  if (!holdsTypeInfo_) return;
  DispatchClass& type = GetClass();
  const std::lock_guard lock(type.mutex);
  if (--type.holders == 0) type.typeInfo.reset();
}

ITypeLib* Dispatch::primaryLibrary() {
  // A library once loaded is kept, while a failed attempt is repeated at the next call.
  if (!primary_ &&
      FAILED(LoadRegTypeLib(GetClass().library, kMajorVersion, kMinorVersion, 0, primary_.out())) &&
      FAILED(loadOwnModule(primary_.out()))) {
    return nullptr;
  }
  return primary_.get();
}

ITypeLib* Dispatch::secondaryLibrary() {
  const GUID& id = GetClass().secondaryLibrary;
  // GUID_NULL stands for a class without a second library; the result is then null, which describe
  // takes as nothing more to ask.
  if (!secondary_ && id != GUID_NULL &&
      FAILED(LoadRegTypeLib(id, kMajorVersion, kMinorVersion, 0, secondary_.out()))) {
    return nullptr;
  }
  return secondary_.get();
}

// What the libraries say about an interface or class.
HRESULT Dispatch::describe(REFGUID id, ITypeInfo** info) {
  ITypeLib* const primary = primaryLibrary();
  if (!primary) return E_FAIL;
  HRESULT result = primary->GetTypeInfoOfGuid(id, info);
  if (FAILED(result)) {
    // Without a secondary library the error of the primary one stands.
    if (ITypeLib* const secondary = secondaryLibrary()) result = secondary->GetTypeInfoOfGuid(id, info);
  }
  return result;
}

HRESULT Dispatch::GetTypeInfoCount(UINT* count) {
  if (!count) return E_POINTER;
  *count = 1;
  return S_OK;
}

HRESULT Dispatch::GetTypeInfo(UINT index, LCID, ITypeInfo** info) {
  if (index != 0) return DISP_E_BADINDEX;
  if (!info) return E_POINTER;
  *info = nullptr;
  DispatchClass& type = GetClass();
  const std::lock_guard lock(type.mutex);
  if (!type.typeInfo) {
    // The library describes a dual interface as the table of its methods; its partner is the
    // same interface as seen by late-bound callers.
    constexpr auto kDispatchPartner = static_cast<UINT>(-1);
    ComPtr<ITypeInfo> methods;
    RETURN_IF_FAILED(describe(type.dispatchInterface, methods.out()));
    HREFTYPE partner = 0;
    RETURN_IF_FAILED(methods->GetRefTypeOfImplType(kDispatchPartner, &partner));
    RETURN_IF_FAILED(methods->GetRefTypeInfo(partner, type.typeInfo.out()));
  }
  // An object counts once, however often it asks, to match the single decrement in OnFinalRelease.
  // Failures above return before this and count nothing.
  if (!std::exchange(holdsTypeInfo_, true)) ++type.holders;
  return type.typeInfo.copyTo(info);
}

HRESULT Dispatch::GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) {
  if (id != IID_NULL) return E_INVALIDARG;
  ComPtr<ITypeInfo> info;
  RETURN_IF_FAILED(GetTypeInfo(0, locale, info.out()));
  return info->GetIDsOfNames(names, count, ids);
}

HRESULT Dispatch::Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                         EXCEPINFO* exception, UINT* argumentError) {
  if (riid != IID_NULL) return E_INVALIDARG;
  ComPtr<ITypeInfo> info;
  RETURN_IF_FAILED(GetTypeInfo(0, locale, info.out()));
  // What is pending from before must not pass for the words of this call's failure.
  SetErrorInfo(0, nullptr);
  ComPtr<IUnknown> self;
  // The type info calls through the method table of the interface it describes, so it needs this
  // very pointer and not just any IUnknown of the object.
  RETURN_IF_FAILED(InternalQueryInterface(GetClass().dispatchInterface, self.outVoid()));
  return info->Invoke(self.get(), id, flags, params, result, exception, argumentError);
}

HRESULT Dispatch::GetClassInfo(ITypeInfo** info) {
  if (!info) return E_POINTER;
  *info = nullptr;
  return describe(GetClass().coclass, info);
}

HRESULT answerDispatch(IUnknown* object, VARIANT* result) {
  if (!result) return E_POINTER;
  // Releases the old value, so the VARIANT must be initialized. An object without IDispatch leaves
  // it empty, still with S_OK.
  VariantClear(result);
  if (auto callable = query<IDispatch>(object)) {
    result->vt = VT_DISPATCH;
    // The reference passes to the VARIANT, whose owner releases it.
    result->pdispVal = callable.detach();
  }
  return S_OK;
}

}  // namespace qiro
