// Metadata as it may travel: without folders, servers and users of this machine.
#pragma once

#include <string>

#include "platform/com/comptr.h"

namespace qiro::consolidation {

// A document, or a plain text such as a table's description, which goes as a whole when it names a place.
// Empty, after a warning, for a document that cannot be cleaned: nobody knows what it would tell.
std::wstring withoutPlaces(const std::wstring& note);

// What a copy says of itself.
void secureMetadata(IUnknown* copy);
// What the rasters in a copied geodatabase say, each in a file beside its own.
void secureRasterMetadata(const std::wstring& geodatabase);

}  // namespace qiro::consolidation
