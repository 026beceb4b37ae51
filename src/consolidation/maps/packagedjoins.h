// Joins and relates of layers and tables, made again between the copies in the package.
//
// Tables that are joined in or related are copied like any other data; one that has tables joined to it comes
// with them. Keys follow the names of the copied fields. A join that cannot be made again fails: the layer
// would lose its values.
#pragma once

#include "platform/carto/joins.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The table that a layer or standalone table shows; null without data.
ComPtr<ITable> shownTable(IUnknown* layer);

// `copy` shows the copied data already. It gets the joins of `source`, in the order in which they were made. False
// when one of their tables is private: without its fields nothing is shown as it was.
bool packJoins(PackageRun& run, IUnknown* source, IUnknown* copy);
// And its relates: those that begin at the layer's own data or at a table that is joined to it.
void packRelates(PackageRun& run, IUnknown* source, IUnknown* copy);

}  // namespace qiro::consolidation
