// Range, resolution and tolerance of the coordinates of a dataset, where they are not those that suit
// its coordinate system: the list of references that every GeoPackage has says nothing about them.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"

namespace qiro::store {

// `id` is the reference's in the list of references; it does not matter for null, which removes the settings.
void writeReferenceSettings(GeoPackageStore& store, std::wstring_view dataset, ISpatialReference* reference,
                            std::int32_t id);
// The reference with the settings of a dataset; itself when it has none of its own. The row has the columns
// below from `column` on, out of qiro_references, called r.
ComPtr<ISpatialReference> withReferenceSettings(const ComPtr<ISpatialReference>& reference, Statement& row,
                                                int column);
// Joins them to gpkg_geometry_columns, called g, as long as the table has the system for which they were set.
std::string joinedSettings(GeoPackageStore& store);
inline constexpr const char* kSettingsColumns =
    "r.table_name, r.x_min, r.x_max, r.y_min, r.y_max, r.z_min, r.z_max, r.m_min, r.m_max, r.xy_resolution, "
    "r.z_resolution, r.m_resolution, r.xy_tolerance, r.z_tolerance, r.m_tolerance";

}  // namespace qiro::store
