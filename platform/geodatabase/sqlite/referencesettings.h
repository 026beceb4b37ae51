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
// They are those of one system: where others have given the table another, they say nothing. Files of earlier releases do
// not tell which: there the name means the one that stands around the query, and is nothing.
inline constexpr const char* kJoinedSettings =
    " LEFT JOIN qiro_references r ON r.table_name = g.table_name AND coalesce((SELECT of_system FROM qiro_references k "
    "WHERE k.rowid = r.rowid), g.srs_id) = g.srs_id";
inline constexpr const char* kSettingsColumns =
    "r.table_name, r.x_min, r.x_max, r.y_min, r.y_max, r.z_min, r.z_max, r.m_min, r.m_max, r.xy_resolution, "
    "r.z_resolution, r.m_resolution, r.xy_tolerance, r.z_tolerance, r.m_tolerance";

}  // namespace qiro::store
