// What a base class answers, and more: `using Interfaces = ExtendedInterfaces<Base, IMore>;`
#pragma once

#include "platform/com/object.h"

namespace qiro {

template <class... I, class... More>
InterfaceList<I..., More...> extended(InterfaceList<I...>, InterfaceList<More...>);

template <class Base, class... More>
using ExtendedInterfaces = decltype(extended(typename Base::Interfaces{}, InterfaceList<More...>{}));

}  // namespace qiro
