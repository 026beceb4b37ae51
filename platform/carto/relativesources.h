// Layers and tables that are kept in a file beside their data find it again wherever both have gone.
#pragma once

#include <string>

#include "platform/com/comptr.h"

namespace qiro {

// Points each source that lay beside the file's old folder to what lies the same way beside `file` now. Where
// nothing does, the data stayed behind and the source is left alone.
void repointSources(IUnknown* layerOrTable, const std::wstring& file);

}  // namespace qiro
