#include "src/server/hosted/jsonmembers.h"

#include <type_traits>

#include "platform/com/errorinfo.h"

namespace qiro {
namespace {

template <class T>
bool isUsable(const T&) {
  return true;
}
bool isUsable(const BString& text) { return !text.IsEmpty(); }
template <class T>
bool isUsable(const ComPtr<T>& object) {
  return object != nullptr;
}

template <class T>
auto outOf(T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    return &value;
  } else {
    return value.out();
  }
}
template <class T>
auto inOf(const T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    return value;
  } else {
    return value.get();
  }
}

// A value of one kind, read and written with the operations for it.
template <class Value, class Get, class Add>
HRESULT copy(IJSONObject* preferred, IJSONObject* other, IJSONObject* target, const wchar_t* name, Get get,
             Add add) {
  Value values[2] = {};
  IJSONObject* const sources[] = {preferred, other};
  bool has[2] = {};
  for (int i = 0; i < 2; ++i) {
    if (!hasMember(sources[i], name)) continue;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (FAILED((sources[i]->*get)(name, outOf(values[i]), &found)) || !found) return E_FAIL;
    has[i] = isUsable(values[i]);
  }
  if (!has[0] && !has[1]) return S_FALSE;
  return (target->*add)(name, inOf(values[has[0] ? 0 : 1]));
}

}  // namespace

HRESULT CopyJsonMember(IJSONObject* first, IJSONObject* second, IJSONObject* target, const BString& name,
                       bool preferFirst, JsonKind kind) {
  const KeptError kept;
  IJSONObject* const preferred = preferFirst ? first : second;
  IJSONObject* const other = preferFirst ? second : first;
  const auto run = [&]<class Value>(Value, auto get, auto add) {
    return copy<Value>(preferred, other, target, name, get, add);
  };
  switch (kind) {
    case JsonKind::text:
      return run(BString(), &IJSONObject::GetText, &IJSONObject::AddText);
    case JsonKind::whole:
      return run(std::int32_t(), &IJSONObject::GetLong, &IJSONObject::AddLong);
    case JsonKind::real:
      return run(double(), &IJSONObject::GetDouble, &IJSONObject::AddDouble);
    case JsonKind::object:
      return run(ComPtr<IJSONObject>(), &IJSONObject::GetObject, &IJSONObject::AddObject);
    case JsonKind::array:
      return run(ComPtr<IJSONArray>(), &IJSONObject::GetArray, &IJSONObject::AddArray);
    case JsonKind::truth:
      return run(VARIANT_BOOL(), &IJSONObject::GetBoolean, &IJSONObject::AddBoolean);
  }
  return E_INVALIDARG;
}

}  // namespace qiro
