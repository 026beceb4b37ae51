// Rows of a table or feature class on their way into a geodatabase of the package.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/gp/fieldvalues.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct TableToPack {
  ComPtr<ITable> source;
  ComPtr<IGPFieldInfo> fields = nullptr;  // which fields are seen, and under which names; null for all
  String name;                            // as Target::freeName gives it
  String featureDataset = {};             // that the source lies in; empty for none
  NamesInCopy* namesInCopy = nullptr;     // told here
};

// The features of a source that the options' extent asks for; null for all. Tables have no place: they come
// whole, and so do features that others need.
ComPtr<IQueryFilter> wantedRows(PackageRun& run, ITable& source);

// Only what the options ask for arrives: within the extent, without rows, with names that small devices read.
// Object ids stay, and so does all else that belongs to the table. Nothing is left behind by a copy that
// fails.
ComPtr<ITable> packRows(PackageRun& run, Target& target, const TableToPack& table);

}  // namespace qiro::consolidation
