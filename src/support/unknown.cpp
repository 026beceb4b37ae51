#include "qiro/support/unknown.h"

#include "platform/com/createinstance.h"

namespace qiro {
namespace {

// An object of its own that speaks for another one and keeps it alive. Asked for any interface,
// it answers with the owner's.
template <class I>
class TearOff : public Object<I> {
 public:
  explicit TearOff(Unknown* owner) : owner_(owner) {}
  HRESULT QueryInterface(REFIID id, void** out) override { return owner_->InternalQueryInterface(id, out); }

 protected:
  ComPtr<Unknown> owner_;
};

class ErrorInfoImpl final : public TearOff<ISupportErrorInfo> {
 public:
  using TearOff::TearOff;
  HRESULT InterfaceSupportsErrorInfo(REFIID) override { return S_OK; }
};

class ClassIDImpl final : public TearOff<IClassID> {
 public:
  using TearOff::TearOff;
  HRESULT GetClassID(CLSID* classId) override { return classId ? owner_->QueryClassID(classId) : E_POINTER; }
  HRESULT GetProgID(BSTR* progId) override {
    if (!progId) return E_POINTER;
    *progId = nullptr;
    CLSID classId = CLSID_NULL;
    if (FAILED(GetClassID(&classId))) return E_FAIL;
    wchar_t* name = nullptr;
    RETURN_IF_FAILED(ProgIDFromCLSID(classId, &name));
    *progId = SysAllocString(name);
    CoTaskMemFree(name);
    return *progId ? S_OK : E_OUTOFMEMORY;
  }
};

template <class T>
HRESULT answerTearOff(Unknown* owner, void** out) {
  auto* const made = new (std::nothrow) T(owner);
  *out = made;
  return made ? S_OK : E_OUTOFMEMORY;
}

}  // namespace

HRESULT Unknown::InternalQueryInterface(REFIID id, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (id == IUnknown::iid) {
    *out = static_cast<IUnknown*>(this);
    InternalAddRef();
    return S_OK;
  }
  if (id == ISupportErrorInfo::iid && SupportsErrorInfo()) return answerTearOff<ErrorInfoImpl>(this, out);
  if (id == IClassID::iid) return answerTearOff<ClassIDImpl>(this, out);
  return E_NOINTERFACE;
}

ULONG Unknown::InternalAddRef() { return references_.fetch_add(1, std::memory_order_relaxed) + 1; }

ULONG Unknown::InternalRelease() {
  const ULONG left = references_.fetch_sub(1, std::memory_order_acq_rel) - 1;
  if (left == 0) {
    OnFinalRelease();
    delete this;
  }
  return left;
}

}  // namespace qiro
