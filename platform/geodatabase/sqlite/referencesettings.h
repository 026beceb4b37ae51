// Range, resolution and tolerance of the coordinates of a dataset, where they are not those that suit
// its coordinate system: the list of references that every GeoPackage has says nothing about them.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"

namespace qiro::store {

// `id` is the reference's in the list of references; it does not matter for null, which removes the settings.
void writeReferenceSettings(GeoPackageStore& store, std::wstring_view dataset, ISpatialReference* reference,
                            std::int32_t id);
// The reference with the settings of the dataset; itself when it has none of its own.
ComPtr<ISpatialReference> withReferenceSettings(GeoPackageStore& store, std::wstring_view dataset,
                                                const ComPtr<ISpatialReference>& reference);

}  // namespace qiro::store
