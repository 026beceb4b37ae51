// Object<…>: how a platform or framework class becomes an object. It names its interfaces once;
// reference counting and QueryInterface follow from the list.
//
//   class Fields final : public Object<IFields, IFieldsEdit, IClone> { … };
//   ComPtr<Fields> fields = make<Fields>();
//
// A base class of the library stands in the list like an interface: it lists what it implements
// as `using Interfaces = InterfaceList<…>` and leaves the three IUnknown methods to Object.
// Constructor arguments go to the first base. An object starts with one reference, its creator's.
#pragma once

#include <atomic>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/com/comptr.h"

namespace qiro {

template <class... I>
struct InterfaceList {};

namespace detail {

// Answers the interface `I` or one that it extends.
template <class I, class Holder>
bool answerInterface(Holder* holder, REFIID id, void** out) {
  if (id == I::iid) {
    *out = static_cast<I*>(holder);
    return true;
  }
  if constexpr (requires { typename I::Base; }) {
    static_assert(std::is_base_of_v<typename I::Base, I>);
    return answerInterface<typename I::Base>(static_cast<I*>(holder), id, out);
  } else {
    return false;
  }
}

template <class Holder, class... I>
bool answerList(Holder* holder, InterfaceList<I...>, REFIID id, void** out) {
  return (answerInterface<I>(holder, id, out) || ...);
}

template <class B, class Holder>
bool answerBase(Holder* holder, REFIID id, void** out) {
  if constexpr (requires { typename B::Interfaces; }) {
    return answerList(static_cast<B*>(holder), typename B::Interfaces{}, id, out);
  } else {
    return answerInterface<B>(holder, id, out);
  }
}

template <class I, class... More>
I* firstOf(InterfaceList<I, More...>);

template <class B>
struct FirstInterface {
  using type = B;
};
template <class B>
requires requires { typename B::Interfaces; }
struct FirstInterface<B> {
  using type = std::remove_pointer_t<decltype(firstOf(typename B::Interfaces{}))>;
};

}  // namespace detail

template <class First, class... More>
class Object : public First, public More... {
 public:
  Object() = default;
  template <class Arg, class... Args>
  requires(!std::is_base_of_v<Object, std::remove_cvref_t<Arg>>) explicit Object(Arg&& arg, Args&&... args)
      : First(std::forward<Arg>(arg), std::forward<Args>(args)...) {}

  // A copy is an object of its own: it starts with its creator's reference.
  Object(const Object& other) : First(other), More(other)... {}
  Object& operator=(const Object& other) {
    First::operator=(other);
    (static_cast<void>(More::operator=(other)), ...);
    return *this;
  }

  Object& operator=(Object&& other) {
    First::operator=(std::move(static_cast<First&>(other)));
    (static_cast<void>(More::operator=(std::move(static_cast<More&>(other)))), ...);
    return *this;
  }

  HRESULT QueryInterface(REFIID id, void** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (id == IUnknown::iid) {
      *out = unknown();
    } else if (!detail::answerBase<First>(this, id, out) &&
               !(detail::answerBase<More>(this, id, out) || ...) && !QueryExtra(id, out)) {
      return E_NOINTERFACE;
    }
    AddRef();
    return S_OK;
  }
  ULONG AddRef() override { return references_.fetch_add(1, std::memory_order_relaxed) + 1; }
  ULONG Release() override {
    const ULONG left = references_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }

  // The pointer that stands for this object's identity.
  IUnknown* unknown() {
    using Interface = typename detail::FirstInterface<First>::type;
    return static_cast<IUnknown*>(static_cast<Interface*>(static_cast<First*>(this)));
  }

 protected:
  virtual ~Object() = default;

  // For interfaces that an object offers only in some states. Sets `out` without a new reference.
  virtual bool QueryExtra(REFIID, void**) { return false; }

 private:
  std::atomic<ULONG> references_{1};
};

// A new object of class T, owned by the answer. Throws what its constructor throws.
template <class T, class... Args>
ComPtr<T> make(Args&&... args) {
  return ComPtr<T>::attach(new T(std::forward<Args>(args)...));
}

}  // namespace qiro
