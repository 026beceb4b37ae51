// The data that a layer or a joined table shows from now on: a copy in the package or, while a toolbox is
// made ready for a server, what the server has registered for it.
#pragma once

#include "src/consolidation/copydata.h"

namespace qiro::consolidation {

// `isKept`: it is the dataset itself.
Packed dataFor(PackageRun& run, const ComPtr<IDataset>& dataset);

}  // namespace qiro::consolidation
