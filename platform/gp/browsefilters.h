// Class ids of the filters for choosing data. Dialogs bring the classes with them: without one the
// lists of filters stay empty.
#pragma once

#include <initializer_list>

#include "platform/com/array.h"

namespace qiro::qiroForwardDeclare {

inline constexpr CLSID CLSID_GxFilterLayers = "{5D0E3F2A-7C1B-4B8E-9A6D-1F2E3C4B5A01}"_guid;
inline constexpr CLSID CLSID_GxFilterFeatureClasses = "{5D0E3F2A-7C1B-4B8E-9A6D-1F2E3C4B5A02}"_guid;
inline constexpr CLSID CLSID_GxFilterTables = "{5D0E3F2A-7C1B-4B8E-9A6D-1F2E3C4B5A03}"_guid;
inline constexpr CLSID CLSID_GxFilterRelationshipClasses = "{5D0E3F2A-7C1B-4B8E-9A6D-1F2E3C4B5A04}"_guid;
inline constexpr CLSID CLSID_GxFilterRasterCatalogDatasets = "{5D0E3F2A-7C1B-4B8E-9A6D-1F2E3C4B5A05}"_guid;

}  // namespace qiro::qiroForwardDeclare

namespace qiro {

// An array of one filter of each class; null when one of them cannot be made.
HRESULT makeBrowseFilters(std::initializer_list<CLSID> classes, IArray** filters);

}  // namespace qiro
