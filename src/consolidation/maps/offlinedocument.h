// Map documents for small devices that work offline: they hold what such a device can show, and nothing else.
#pragma once

#include "src/consolidation/maps/documents.h"

namespace qiro::consolidation {

// Layers and tables that stay out are named at the end of the run. Which ones go in is said by the options:
// `networkOnly` layers of networks, `vectorOnly` all others. Layers that other data follows are copied last,
// when all else is there.
void packOfflineDocument(PackageRun& run, const String& document, const WithTools& tools);

}  // namespace qiro::consolidation
