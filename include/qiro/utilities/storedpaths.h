// The data paths inside parameter values, as tools, models and packages are stored with them: relative to
// the folder that these lie in, so that both can move together.
//
//   ConvertToRelativePath(L"/projects/town", value);   // "/projects/town/data/roads.shp" is ".\data\roads.shp"
//   ConvertToFullPath(L"/home/ann/town", value);       // and now "/home/ann/town/data/roads.shp"
//
// Values inside lists, tables, layers and variables are changed with them. What has no other form stays as
// it is.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

void ConvertToRelativePath(const String& base, IGPValue* value);
// Only paths that begin with "./", "../" or the same with "\" count as relative.
void ConvertToFullPath(const String& base, IGPValue* value);

// Whether the data at a path is referred to where it lies, because a server knows the place as its own: its
// path is stored as it is.
bool DataByReferenceByLocation(String path);

// Hands the environment's "workspace" to the utilities object: names without a folder are looked for there.
void UpdateCurrentWorkspace(IGPEnvironmentManager* environments, IGPUtilities* utilities);

}  // namespace qiro::GeoprocessingUtil
