// Metadata as it may travel: without folders, servers and users of this machine.
#pragma once

#include <string>

namespace qiro::consolidation {

// Empty, after a warning, for a document that cannot be cleaned: nobody knows what it would tell.
std::wstring withoutPlaces(const std::wstring& document);

}  // namespace qiro::consolidation
