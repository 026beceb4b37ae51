#pragma once

#include "platform/com/comptr.h"
#include "platform/gp/value.h"

namespace qiro {

// Whether a value stands for another one of the kind, or for one that is not known yet.
template <class Kind>
bool standsFor(IGPValue* value) {
  const auto wrapped = query<IGPWrappedValue>(value);
  ComPtr<IGPValue> inner;
  return wrapped && SUCCEEDED(wrapped->get_Value(inner.out())) && (!inner || query<Kind>(inner));
}

}  // namespace qiro
