#include "qiro/values/clonecompare.h"

namespace qiro {

bool AreClonesDifferent(IUnknown* a, IUnknown* b) {
  if (!a || !b) return a != b;
  const auto first = query<IClone>(a), second = query<IClone>(b);
  VARIANT_BOOL equal = VARIANT_FALSE;
  return !first || !second || FAILED(first->IsEqual(second.get(), &equal)) || !equal;
}

}  // namespace qiro
