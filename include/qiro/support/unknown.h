// Unknown: the base of the library's own objects. It counts references and answers for the
// interfaces of the whole object in one place, so that a class adds its interfaces to those of
// its base.
//
//   class Names final : public Implements<Unknown, IEnumName> {
//     const wchar_t* GetClassNameW() override { return L"Names"; }
//     …
//   };
//   ComPtr<Names> names = make<Names>();
//
// An object starts with one reference, its creator's. References may be taken and dropped on any
// thread.
#pragma once

#include <atomic>
#include <utility>

#include "platform/com/classid.h"
#include "platform/com/errorinfo.h"
#include "platform/com/object.h"

namespace qiro {

// What every interface of an object hands its three IUnknown calls to.
struct IQIROInternalUnknown : IUnknown {
  virtual HRESULT InternalQueryInterface(REFIID id, void** out) = 0;
  virtual ULONG InternalAddRef() = 0;
  virtual ULONG InternalRelease() = 0;
};

class UnknownErrorBase {
 public:
  // Whether the object offers ISupportErrorInfo, for all its interfaces.
  virtual bool SupportsErrorInfo() { return false; }

 protected:
  ~UnknownErrorBase() = default;
};

class Unknown : public IQIROInternalUnknown, public UnknownErrorBase {
 public:
  Unknown() = default;
  Unknown(const Unknown&) = delete;
  Unknown& operator=(const Unknown&) = delete;

  // Answers IUnknown, and objects of their own for IClassID and ISupportErrorInfo. A class that
  // overrides this answers for its own interfaces and passes every other id on.
  HRESULT InternalQueryInterface(REFIID id, void** out) override;
  ULONG InternalAddRef() final;
  ULONG InternalRelease() final;

  HRESULT QueryInterface(REFIID id, void** out) override { return InternalQueryInterface(id, out); }
  ULONG AddRef() override { return InternalAddRef(); }
  ULONG Release() override { return InternalRelease(); }

  virtual const wchar_t* GetClassNameW() { return L"Unknown"; }
  // The id that IClassID answers; left as it is by a class that has none.
  virtual HRESULT QueryClassID(CLSID*) { return S_OK; }

 protected:
  virtual ~Unknown() = default;
  // Called once, when the last reference is gone and the object still whole.
  virtual void OnFinalRelease() {}

 private:
  std::atomic<ULONG> references_{1};
};

// `Base` (Unknown or a class on it) with more interfaces.
template <class Base, class... I>
class Implements : public Base, public I... {
 public:
  using Base::Base;

  HRESULT InternalQueryInterface(REFIID id, void** out) override {
    if (!out) return E_POINTER;
    if (id == IUnknown::iid || !(detail::answerInterface<I>(this, id, out) || ...)) {
      return Base::InternalQueryInterface(id, out);
    }
    this->InternalAddRef();
    return S_OK;
  }

  HRESULT QueryInterface(REFIID id, void** out) override { return this->InternalQueryInterface(id, out); }
  ULONG AddRef() override { return this->InternalAddRef(); }
  ULONG Release() override { return this->InternalRelease(); }

 protected:
  ~Implements() override = default;
};

}  // namespace qiro
