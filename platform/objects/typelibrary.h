// Type libraries: what scripts can call by name. A layer describes a dual interface (one that
// extends IDispatch) in a table, beside the class that implements it:
//
//   constexpr TypeMember kMembers[] = {
//       methodOf<&IGpList::Next>(L"Next", 1),
//       methodOf<&IGpList::Find>(L"Find", 2, 1).says(L"The place of a name.", L"name, from"),
//       getterOf<&IGpList::get_Name>(L"Name", 3).says(L"What the list is called."),
//       putterOf<&IGpList::put_Name>(L"Name", 3),
//   };
//   const TypeRegistration registration = describeInterface<IGpList>(scriptingLibrary, kMembers, L"List");
//
// An object with a title stands in the reference of what scripts can use, with what its members say. `Find`
// can do without its last argument.
//
// LoadRegTypeLib and GetTypeInfoOfGuid find it from then on. Arguments are converted to the types
// of the method's parameters: numbers, VARIANT_BOOL, texts, VARIANTs, objects. A pointer at the end
// of a method's or getter's parameters is the result; one before the end is set through an argument
// that is passed by reference.
#pragma once

#include <cstring>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

#include "platform/com/dispatch.h"
#include "platform/text/variantvalue.h"

namespace qiro {

struct TypeLibraryId {
  GUID id;
  WORD major;
  WORD minor;
};

// The members of all objects that the geoprocessing library hands to scripts.
inline constexpr TypeLibraryId scriptingLibrary{"{C031A050-82C6-4F8F-8836-5692631CFFE6}"_guid, 10, 5};

struct TypeMember {
  // `arguments` has one entry for each parameter, null where an argument is left out; the last one
  // takes the result, if there is one. `refused` becomes the number of the parameter whose argument
  // does not fit; the method is then not called.
  using Call = HRESULT (*)(void* instance, VARIANT* const* arguments, int* refused);

  const wchar_t* name;
  DISPID id;
  WORD kind;       // DISPATCH_METHOD, …
  int parameters;  // without the result
  int optional;    // how many of them can be left out; before the value of a putter
  Call call;
  const wchar_t* words = L"";  // for people
  const wchar_t* takes = L"";  // the names of its parameters
  VARTYPE value = VT_EMPTY;    // what a putter is given

  constexpr TypeMember says(const wchar_t* sentence, const wchar_t* arguments = L"") const {
    TypeMember described = *this;
    described.words = sentence, described.takes = arguments;
    return described;
  }
};

struct DescribedObject {
  const wchar_t* title;
  std::vector<TypeMember> members;
};
// Those with a title, by it.
std::vector<DescribedObject> describedObjects(const TypeLibraryId& library);

// Keeps a description known for as long as this stands.
class TypeRegistration {
 public:
  TypeRegistration(const TypeLibraryId& library, REFIID interfaceId, std::span<const TypeMember> members,
                   const wchar_t* title = L"");
  ~TypeRegistration();
  TypeRegistration(const TypeRegistration&) = delete;
  TypeRegistration& operator=(const TypeRegistration&) = delete;

 private:
  GUID library_;
  IID interface_;
};

namespace latebinding {

template <class T>
constexpr VARTYPE typeOf() {
  if constexpr (std::is_enum_v<T> || std::is_same_v<T, std::int32_t>) return VT_I4;
  if constexpr (std::is_same_v<T, VARIANT_BOOL>) return VT_BOOL;
  if constexpr (std::is_same_v<T, std::int8_t>) return VT_I1;
  if constexpr (std::is_same_v<T, std::uint8_t>) return VT_UI1;
  if constexpr (std::is_same_v<T, std::uint16_t>) return VT_UI2;
  if constexpr (std::is_same_v<T, std::uint32_t>) return VT_UI4;
  if constexpr (std::is_same_v<T, std::int64_t>) return VT_I8;
  if constexpr (std::is_same_v<T, std::uint64_t>) return VT_UI8;
  if constexpr (std::is_same_v<T, float>) return VT_R4;
  if constexpr (std::is_same_v<T, double>) return VT_R8;
  if constexpr (std::is_same_v<T, BSTR> || std::is_same_v<T, const wchar_t*>) return VT_BSTR;
  if constexpr (std::is_pointer_v<T>) {
    using Target = std::remove_pointer_t<T>;
    if constexpr (std::is_base_of_v<IDispatch, Target>) return VT_DISPATCH;
    if constexpr (std::is_base_of_v<IUnknown, Target>) return VT_UNKNOWN;
  }
  return VT_EMPTY;
}

// The caller's own VARIANT, where one is passed by reference.
inline VARIANT* behind(VARIANT* given) {
  return given && given->vt == (VT_BYREF | VT_VARIANT) ? given->pvarVal : given;
}

HRESULT putThrough(VARIANT* reference, const VARIANT& value);
HRESULT objectOf(const VARIANT& given, REFIID id, void** object);

// One parameter during a call: takes the argument, passes it on, and hands back what the method
// set. This one is for numbers and texts that go in.
template <class P>
class Parameter {
  static_assert(typeOf<P>() != VT_EMPTY, "a parameter of this type cannot be called by name");

 public:
  HRESULT take(VARIANT* given) {
    value_.vt = typeOf<P>();
    return given ? VariantChangeType(&value_, given, VARIANT_ALPHABOOL, typeOf<P>()) : S_OK;
  }
  P pass() {
    if constexpr (typeOf<P>() == VT_BSTR) {
      if (!value_.bstrVal) value_.bstrVal = SysAllocString(L"");
      return value_.bstrVal;
    } else {
      P value;
      std::memcpy(&value, &value_.llVal, sizeof(value));
      return value;
    }
  }
  HRESULT handBack(VARIANT*) { return S_OK; }

 private:
  Variant value_;
};

template <>
class Parameter<bool> : public Parameter<VARIANT_BOOL> {
 public:
  bool pass() { return Parameter<VARIANT_BOOL>::pass() != VARIANT_FALSE; }
};

// An object that goes in.
template <class I>
requires std::is_base_of_v<IUnknown, I>
class Parameter<I*> {
 public:
  HRESULT take(VARIANT* given) { return given ? objectOf(*given, I::iid, object_.outVoid()) : S_OK; }
  I* pass() { return object_.get(); }
  HRESULT handBack(VARIANT*) { return S_OK; }

 private:
  ComPtr<I> object_;
};

// Any value; the method sees the caller's own.
template <>
class Parameter<VARIANT*> {
 public:
  HRESULT take(VARIANT* given) {
    value_ = given ? behind(given) : &missing_;
    return value_ ? S_OK : E_POINTER;
  }
  VARIANT* pass() { return value_; }
  HRESULT handBack(VARIANT*) { return S_OK; }

 private:
  Variant missing_ = Variant::missing();
  VARIANT* value_ = nullptr;
};
template <>
class Parameter<const VARIANT*> : public Parameter<VARIANT*> {};
template <>
class Parameter<const VARIANT&> : public Parameter<VARIANT*> {
 public:
  const VARIANT& pass() { return *Parameter<VARIANT*>::pass(); }
};
template <>
class Parameter<VARIANT> : public Parameter<const VARIANT&> {};

// A value that the method answers through a pointer.
template <class T>
class Answer {
  static_assert(typeOf<T>() != VT_EMPTY, "a result of this type cannot be answered by name");

 public:
  ~Answer() { taken(); }
  T* pass() { return &value_; }

 protected:
  // The value with its type; what is not taken by a caller is freed.
  Variant taken() {
    Variant result;
    const T value = std::exchange(value_, T{});
    result.vt = typeOf<T>();
    std::memcpy(&result.llVal, &value, sizeof(value));
    return result;
  }

 private:
  T value_{};
};
template <>
class Answer<VARIANT> {
 public:
  VARIANT* pass() { return &value_; }

 protected:
  Variant taken() { return std::move(value_); }

 private:
  Variant value_;
};

template <class T>
class Result : public Answer<T> {
 public:
  HRESULT take(VARIANT*) { return S_OK; }
  HRESULT handBack(VARIANT* result) {
    if (result) *result = this->taken().detach();
    return S_OK;
  }
};

template <class T>
requires(typeOf<T>() != VT_EMPTY) class Parameter<T*> : public Answer<T> {
 public:
  HRESULT take(VARIANT* given) { return given && !(given->vt & VT_BYREF) ? DISP_E_TYPEMISMATCH : S_OK; }
  HRESULT handBack(VARIANT* given) { return given ? putThrough(given, this->taken()) : S_OK; }
};

template <class P>
struct IsResult : std::false_type {};
template <class T>
struct IsResult<T*>
    : std::bool_constant<!std::is_const_v<T> && (std::is_same_v<T, VARIANT> || typeOf<T>() != VT_EMPTY)> {};

template <auto kMethod, bool kMayAnswer>
struct Caller;

template <class C, class... P, HRESULT (C::*kMethod)(P...), bool kMayAnswer>
struct Caller<kMethod, kMayAnswer> {
  using Types = std::tuple<P...>;
  static constexpr int kCount = sizeof...(P);

  template <std::size_t i>
  static constexpr bool isResult() {
    return kMayAnswer && i + 1 == sizeof...(P) && IsResult<std::tuple_element_t<i, Types>>::value;
  }
  static constexpr bool answers() {
    if constexpr (kCount == 0) {
      return false;
    } else {
      return isResult<sizeof...(P) - 1>();
    }
  }

  static constexpr VARTYPE lastType() { return typeOf<std::tuple_element_t<sizeof...(P) - 1, Types>>(); }

  template <std::size_t i>
  struct Place {
    using Type = std::tuple_element_t<i, Types>;
    using type =
        typename std::conditional_t<isResult<i>(), std::type_identity<Result<std::remove_pointer_t<Type>>>,
                                    std::type_identity<Parameter<Type>>>::type;
  };

  template <std::size_t... i>
  static HRESULT call(void* instance, [[maybe_unused]] VARIANT* const* arguments, int* refused,
                      std::index_sequence<i...>) {
    std::tuple<typename Place<i>::type...> places;
    HRESULT hr = S_OK;
    [[maybe_unused]] const auto check = [&](HRESULT answer, int number) {
      hr = answer;
      if (FAILED(answer)) *refused = number;
      return SUCCEEDED(answer);
    };
    if (!(check(std::get<i>(places).take(arguments[i]), static_cast<int>(i)) && ...)) return hr;
    // The interface or one that it extends: both begin at the same place.
    RETURN_IF_FAILED((static_cast<C*>(instance)->*kMethod)(std::get<i>(places).pass()...));
    static_cast<void>((check(std::get<i>(places).handBack(arguments[i]), static_cast<int>(i)) && ...));
    return hr;
  }
  static HRESULT call(void* instance, VARIANT* const* arguments, int* refused) {
    return call(instance, arguments, refused, std::make_index_sequence<sizeof...(P)>());
  }
};

template <auto kMethod, bool kMayAnswer>
constexpr TypeMember member(const wchar_t* name, DISPID id, WORD kind, int optional) {
  using Call = Caller<kMethod, kMayAnswer>;
  return {name, id, kind, Call::kCount - (Call::answers() ? 1 : 0), optional, &Call::call};
}

}  // namespace latebinding

// `optional`: how many of the last arguments can be left out. A VARIANT then says "missing", a
// text is empty, a number 0, an object null.
template <auto kMethod>
constexpr TypeMember methodOf(const wchar_t* name, DISPID id, int optional = 0) {
  return latebinding::member<kMethod, true>(name, id, DISPATCH_METHOD, optional);
}
template <auto kMethod>
constexpr TypeMember getterOf(const wchar_t* name, DISPID id, int optional = 0) {
  return latebinding::member<kMethod, true>(name, id, DISPATCH_PROPERTYGET, optional);
}
template <auto kMethod>
constexpr TypeMember putterOf(const wchar_t* name, DISPID id, int optional = 0) {
  TypeMember putter = latebinding::member<kMethod, false>(name, id, DISPATCH_PROPERTYPUT, optional);
  putter.value = latebinding::Caller<kMethod, false>::lastType();
  return putter;
}

template <class I>
TypeRegistration describeInterface(const TypeLibraryId& library, std::span<const TypeMember> members,
                                   const wchar_t* title = L"") {
  return TypeRegistration(library, I::iid, members, title);
}

}  // namespace qiro
