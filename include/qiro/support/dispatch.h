// Dispatch: the base of objects that scripts call by name. Their members stand in a type library
// (platform/objects/typelibrary.h); the class says which interface there is its own.
//
//   class GpThing final : public DispatchObject<IGpThing> {   // IGpThing extends IDispatch
//    public:
//     DispatchClass& GetClass() override { return s_class; }
//     static DispatchClass s_class;
//     …
//   };
//   DispatchClass GpThing::s_class{L"GpThing", scriptingLibrary.id, IGpThing::iid};
#pragma once

#include <mutex>

#include "platform/com/dispatch.h"
#include "qiro/support/unknown.h"

namespace qiro {

// What all objects of a class share; one static record a class.
struct DispatchClass {
  const wchar_t* name;
  GUID library;
  GUID dispatchInterface;
  GUID coclass = GUID_NULL;           // none: the object has no IProvideClassInfo
  GUID secondaryLibrary = GUID_NULL;  // asked for what `library` does not describe

  // The description of the dispatch interface, kept while an object uses it.
  std::mutex mutex = {};
  std::int32_t holders = 0;
  ComPtr<ITypeInfo> typeInfo = nullptr;
};

class Dispatch : public Implements<Unknown, IDispatch, IProvideClassInfo> {
 public:
  virtual DispatchClass& GetClass() = 0;

  HRESULT InternalQueryInterface(REFIID id, void** out) override;

  HRESULT GetTypeInfoCount(UINT* count) override;
  HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** info) override;
  HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override;
  HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override;
  HRESULT GetClassInfo(ITypeInfo** info) override;

 protected:
  ~Dispatch() override = default;
  void OnFinalRelease() override;

 private:
  HRESULT describe(REFGUID id, ITypeInfo** info);
  ITypeLib* primaryLibrary();
  ITypeLib* secondaryLibrary();

  bool holdsTypeInfo_ = false;
  ComPtr<ITypeLib> primary_;
  ComPtr<ITypeLib> secondary_;
};

// A late-bound object with a dual interface: one that extends IDispatch by methods of its own.
template <class Dual, class Base = Dispatch>
class DispatchObject : public Implements<Base, Dual> {
 public:
  using Implements<Base, Dual>::Implements;

  HRESULT GetTypeInfoCount(UINT* count) override { return Base::GetTypeInfoCount(count); }
  HRESULT GetTypeInfo(UINT index, LCID locale, ITypeInfo** info) override {
    return Base::GetTypeInfo(index, locale, info);
  }
  HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override {
    return Base::GetIDsOfNames(id, names, count, locale, ids);
  }
  HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override {
    return Base::Invoke(id, riid, locale, flags, params, result, exception, argumentError);
  }

 protected:
  ~DispatchObject() override = default;
};

// Hands an object to a script; an object that scripts cannot call, and none, come as an empty value.
HRESULT answerDispatch(IUnknown* object, VARIANT* result);

}  // namespace qiro
