// What the stored value objects of this layer share: a version word in front of their stream,
// a dirty mark, and cloning by copy.
//
//   class Thing final : public Object<IThing, PersistentValue<Thing, CLSID_Thing>> {
//     HRESULT saveState(IStream*) const; HRESULT loadState(IStream*);
//     bool hasSameState(const Thing&) const;
#pragma once

#include <atomic>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {

template <class Self, const CLSID& kClassId>
class PersistentValue : public IClone, public IPersistStream {
 public:
  using Interfaces = InterfaceList<IClone, IPersistStream>;

  HRESULT Clone(IClone** clone) override {
    return answer([&] { return ComPtr<IClone>(make<Self>(self())).copyTo(clone); });
  }
  HRESULT Assign(IClone* source) override {
    auto* const other = dynamic_cast<Self*>(source);
    if (!other) return source ? E_INVALIDARG : E_POINTER;
    return answer([&] {
      if (other != &self()) self() = *other;
      return S_OK;
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!equal) return E_POINTER;
    const auto* const same = dynamic_cast<Self*>(other);
    *equal = same && self().hasSameState(*same) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = other == this ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  HRESULT GetClassID(CLSID* classId) override {
    if (!classId) return E_POINTER;
    *classId = kClassId;
    return S_OK;
  }
  HRESULT IsDirty() override { return std::atomic_ref<bool>(dirty_).load() ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(ReadVersion(stream));
    return answer([&] {
      // Read into a new object, so that a damaged stream leaves this one as it was.
      const ComPtr<Self> loaded = make<Self>();
      RETURN_IF_FAILED(loaded->loadState(stream));
      self() = std::move(*loaded);
      mark(false);
      return S_OK;
    });
  }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    RETURN_IF_FAILED(self().saveState(stream));
    if (clearDirty) mark(false);
    return S_OK;
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 protected:
  void setDirty() { mark(true); }

 private:
  Self& self() { return static_cast<Self&>(*this); }
  // Several threads may save one object.
  void mark(bool dirty) { std::atomic_ref<bool>(dirty_).store(dirty, std::memory_order_relaxed); }

  bool dirty_ = false;
};

}  // namespace qiro
