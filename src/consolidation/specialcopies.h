// Kinds of data that are neither rows of a geodatabase nor rasters.
#pragma once

#include "src/consolidation/packagerun.h"
#include "src/consolidation/source.h"

namespace qiro::consolidation {

// A table in a text file, with what describes its fields, into the target's common-data folder.
ComPtr<IDataset> copyTextTable(PackageRun& run, const Source& source, Target& target);

// Points made from the coordinates in a table: the table is copied, and the points are made from the copy.
// `fields` is told what they are called there.
ComPtr<IDataset> copyEventSource(PackageRun& run, const Source& source, NamesInCopy& fields);

// A shapefile, or the table of one, as files into the target's common-data folder, with the extent's features
// alone, or without any.
ComPtr<IDataset> copyShapefile(PackageRun& run, const Source& source, Target& target, NamesInCopy& fields);

}  // namespace qiro::consolidation
