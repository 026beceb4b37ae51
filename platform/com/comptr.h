// ComPtr<T>: the one way to hold an interface pointer. It owns one reference.
//
//   ComPtr<ITable> table;
//   RETURN_IF_FAILED(workspace->OpenTable(name, table.out()));   // takes over the new reference
//   if (auto classes = query<IFeatureClass>(table)) …            // null when not offered
//   return table.copyTo(result);                                 // hands out one more reference
#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

#include "platform/com/unknown.h"

namespace qiro {

template <class T>
class ComPtr {
 public:
  ComPtr() = default;
  ComPtr(std::nullptr_t) {}
  ComPtr(T* object) : object_(object) { retain(); }
  ComPtr(const ComPtr& other) : object_(other.object_) { retain(); }
  ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::convertible_to<U*, T*> ComPtr(const ComPtr<U>& other) : object_(other.get()) { retain(); }
  ~ComPtr() { reset(); }

  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over a reference that the caller owns.
  static ComPtr attach(T* owned) {
    ComPtr result;
    result.object_ = owned;
    return result;
  }

  // Gives the reference to the caller.
  [[nodiscard]] T* detach() { return std::exchange(object_, nullptr); }

  void reset() {
    if (T* old = std::exchange(object_, nullptr)) old->Release();
  }

  // For a call that answers a new reference through a pointer; what was held is released first.
  T** out() {
    reset();
    return &object_;
  }
  void** outVoid() { return reinterpret_cast<void**>(out()); }

  // Hands out one more reference (or null); E_POINTER for a null `out`.
  template <class U>
  HRESULT copyTo(U** out) const {
    if (!out) return E_POINTER;
    *out = object_;
    retain();
    return S_OK;
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  friend bool operator==(const ComPtr& a, const ComPtr& b) { return a.object_ == b.object_; }
  friend bool operator==(const ComPtr& a, std::nullptr_t) { return a.object_ == nullptr; }

 private:
  void retain() const {
    if (object_) object_->AddRef();
  }

  T* object_ = nullptr;
};

// The object's interface T, or null when there is no object or it does not offer T.
template <class T, class U>
ComPtr<T> query(U* object) {
  ComPtr<T> result;
  if (object && FAILED(object->QueryInterface(T::iid, result.outVoid()))) return nullptr;
  return result;
}
template <class T, class U>
ComPtr<T> query(const ComPtr<U>& object) {
  return query<T>(object.get());
}

// Whether two pointers, of any interfaces, mean the same object. Two nulls do.
template <class T, class U>
bool isSameObject(T* a, U* b) {
  if (!a || !b) return !a && !b;
  return query<IUnknown>(a) == query<IUnknown>(b);
}
template <class T, class U>
bool isSameObject(const ComPtr<T>& a, const ComPtr<U>& b) {
  return isSameObject(a.get(), b.get());
}

}  // namespace qiro
