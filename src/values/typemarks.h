// The families of data types that parameters of layers and table views take, and values that stand for
// others.
#pragma once

#include "platform/com/comptr.h"
#include "platform/gp/datatype.h"

namespace qiro {

inline constexpr IID kTypeForGroups = IGPCompositeLayerType::iid;
inline constexpr IID kTypeForFeatureLayers = IGPFeatureLayerType::iid;
inline constexpr IID kTypeForTableViews = IGPTableViewType::iid;
inline constexpr IID kSecondTypeForTableViews = IDETableType::iid;
inline constexpr IID kFeatureClassType = IGPShapeFileType::iid;
inline constexpr IID kTypeForLayersAndTables = IDELayerType::iid;

// Whether a value stands for another one of the kind, or for one that is not known yet.
template <class Kind>
bool standsFor(IGPValue* value) {
  const auto wrapped = query<IGPWrappedValue>(value);
  ComPtr<IGPValue> inner;
  return wrapped && SUCCEEDED(wrapped->get_Value(inner.out())) && (!inner || query<Kind>(inner));
}

}  // namespace qiro
