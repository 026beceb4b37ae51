// What an object says of itself, or nothing where it says nothing: numbers, texts and objects.
//
//   const String name = told(dataset, &IDataset::get_Name);
//   const auto color = told(marker, &IMarkerSymbol::get_Color);             // a ComPtr
//   const double to = told(renderer, &IClassBreaksRenderer::get_Break, 2);  // what a getter wants to know first
//
// The object may be null, and is asked for the getter's interface where it has another. Who has to know why
// nothing came calls the getter himself.
#pragma once

#include <tuple>
#include <type_traits>

#include "platform/com/comptr.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro {

template <class Interface, class... Arguments, class Object, class... Given>
auto told(const Object& object, HRESULT (Interface::*get)(Arguments...), const Given&... given) {
  // The getter's last argument points to what it hands out.
  using Value =
      std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments) - 1, std::tuple<Arguments...>>>;
  ComPtr<Interface> asked;
  if constexpr (std::is_convertible_v<Object, ComPtr<Interface>>)
    asked = object;
  else
    asked = query<Interface>(object);
  if constexpr (std::is_same_v<Value, BSTR>) {
    BString text;
    if (asked) (asked.get()->*get)(given..., text.out());
    return String(text.c_str());
  } else if constexpr (std::is_pointer_v<Value>) {
    ComPtr<std::remove_pointer_t<Value>> held;
    if (asked) (asked.get()->*get)(given..., held.out());
    return held;
  } else {
    Value value{};
    if (asked) (asked.get()->*get)(given..., &value);
    return value;
  }
}

}  // namespace qiro
