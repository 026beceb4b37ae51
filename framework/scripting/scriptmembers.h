// Methods of the scripting object as members that scripts call: arguments and answers are converted as the
// method's own parameters say.
//
//   {L"ListTables", member<&GpScriptBase::ListTables>},
//   {L"OverwriteOutput", property<&GpScriptBase::get_OverwriteOutput, &GpScriptBase::put_OverwriteOutput>},
#pragma once

#include <vector>

#include "platform/com/answer.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/dispatch.h"

namespace qiro::members {

using Arguments = std::vector<Variant>;  // in the order of the call
using Call = HRESULT (*)(GpScriptBase& script, Arguments& arguments, VARIANT* result);

struct Description {
  const wchar_t* name;
  const wchar_t* takes;  // the names of its arguments, "[area]" where one can be left out; null for a value
  const wchar_t* words;
};
std::vector<Description> all();  // that scripts can call

// --- What goes in; arguments that are left out are empty, 0 or null ------------------------------------

// "maybe" is no flag, and must not pass for a false one.
template <class T>
T converted(const Arguments& given, std::size_t index, VARTYPE type, T VARIANT::*content, T missing) {
  const bool isGiven = index < given.size() && given[index].vt != VT_EMPTY && given[index].vt != VT_NULL &&
                       given[index].vt != VT_ERROR;
  if (!isGiven) return missing;
  Variant value(given[index]);
  if (SUCCEEDED(value.ChangeType(type))) return value.*content;
  const wchar_t* const wanted = type == VT_BOOL ? L"true or false" : L"a number";
  throw Failure{DISP_E_TYPEMISMATCH,
                L"'" + given[index].text().str() + L"' is given where " + wanted + L" is expected."};
}

inline void take(Arguments& given, std::size_t index, const wchar_t*& text) {
  const bool has = index < given.size() &&
                   SUCCEEDED(VariantChangeType(&given[index], &given[index], VARIANT_ALPHABOOL, VT_BSTR));
  text = has && given[index].bstrVal ? given[index].bstrVal : L"";
}
inline void take(Arguments& given, std::size_t index, std::int32_t& number) {
  number = converted(given, index, VT_I4, &VARIANT::lVal, std::int32_t{0});
}
inline void take(Arguments& given, std::size_t index, double& number) {
  number = converted(given, index, VT_R8, &VARIANT::dblVal, 0.0);
}
inline void take(Arguments& given, std::size_t index, VARIANT_BOOL& flag) {
  flag = converted(given, index, VT_BOOL, &VARIANT::boolVal, VARIANT_FALSE);
}
inline void take(Arguments& given, std::size_t index, VARIANT*& value) {
  value = index < given.size() ? &given[index] : nullptr;
}

// --- What comes out: the last parameter, where it is a pointer to something else than a VARIANT ----------

template <class T>
struct Answer {
  T value{};
  T* out() { return &value; }
  Variant variant() const { return Variant(value); }
};
template <>
struct Answer<VARIANT_BOOL> {
  VARIANT_BOOL value = VARIANT_FALSE;
  VARIANT_BOOL* out() { return &value; }
  Variant variant() const { return Variant(value != VARIANT_FALSE); }
};
template <>
struct Answer<BSTR> {
  BString value;
  BSTR* out() { return value.out(); }
  Variant variant() const { return Variant(value); }
};
template <class T>
struct Answer<T*> {
  ComPtr<T> value;
  T** out() { return value.out(); }
  // As an object that scripts can call, where it is one.
  Variant variant() const {
    Variant answer;
    answerDispatch(value.get(), &answer);
    return answer.isEmpty() ? Variant(query<IUnknown>(value).get()) : answer;
  }
};

template <class T>
constexpr bool isAnswer =
    std::is_pointer_v<T> && !std::is_same_v<T, VARIANT*> && !std::is_same_v<T, const wchar_t*>;

template <class... Parameters, class Method, std::size_t... kIndex>
HRESULT callWith(GpScriptBase& script, Method method, Arguments& given, VARIANT* result,
                 std::index_sequence<kIndex...>) {
  constexpr std::size_t kCount = sizeof...(Parameters);
  std::tuple<std::tuple_element_t<kIndex, std::tuple<Parameters...>>...> taken{};
  (take(given, kIndex, std::get<kIndex>(taken)), ...);
  if constexpr (sizeof...(kIndex) == kCount) {
    return (script.*method)(std::get<kIndex>(taken)...);
  } else {
    Answer<std::remove_pointer_t<std::tuple_element_t<kCount - 1, std::tuple<Parameters...>>>> answer;
    const HRESULT hr = (script.*method)(std::get<kIndex>(taken)..., answer.out());
    if (SUCCEEDED(hr) && result) answer.variant().copyTo(result);
    return hr;
  }
}

template <class Method, class... Parameters>
HRESULT call(GpScriptBase& script, Method method, Arguments& given, VARIANT* result) {
  constexpr std::size_t kCount = sizeof...(Parameters);
  constexpr bool answers = [] {
    if constexpr (kCount == 0)
      return false;
    else
      return isAnswer<std::tuple_element_t<kCount - 1, std::tuple<Parameters...>>>;
  }();
  return callWith<Parameters...>(script, method, given, result,
                                 std::make_index_sequence<kCount - (answers ? 1 : 0)>());
}

template <class... P>
HRESULT apply(GpScriptBase& script, HRESULT (GpScriptBase::*method)(P...), Arguments& given,
              VARIANT* result) {
  return call<decltype(method), P...>(script, method, given, result);
}
template <class... P>
HRESULT apply(GpScriptBase& script, HRESULT (GpScriptBase::*method)(P...) const, Arguments& given,
              VARIANT* result) {
  return call<decltype(method), P...>(script, method, given, result);
}

template <auto kMethod>
HRESULT member(GpScriptBase& script, Arguments& given, VARIANT* result) {
  return apply(script, kMethod, given, result);
}
// Read without an argument, written with one.
template <auto kGet, auto kPut>
HRESULT property(GpScriptBase& script, Arguments& given, VARIANT* result) {
  return given.empty() ? apply(script, kGet, given, result) : apply(script, kPut, given, nullptr);
}

}  // namespace qiro::members
