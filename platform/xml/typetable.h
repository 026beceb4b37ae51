// The classes that XML type names stand for. For the files of this folder.
#pragma once

#include <string>

#include "platform/com/guid.h"

namespace qiro {

// "ArrayOf…" is the class of lists when it has none of its own. An empty namespace is this system's.
// Loads the installed components when the name is not known yet.
HRESULT classOfXmlType(std::wstring typeNamespace, const std::wstring& name, CLSID& classId);

}  // namespace qiro
