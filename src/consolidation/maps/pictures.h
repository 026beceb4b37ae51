// The pictures on the page of a document come along, and it finds them in the package.
#pragma once

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// A document may come from somebody else and name any file of this machine: only files that are pictures are
// copied. What is missing or none is named in a warning, and the others go on.
void packPictures(PackageRun& run, IMapDocument& document);

// Calls `change` for the path of each picture; an empty answer leaves it.
void eachPicture(IMapDocument& document, const std::function<String(const String& path)>& change);

}  // namespace qiro::consolidation
