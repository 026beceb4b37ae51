// What a selection by location says when it cannot be made, by its number in the message catalogue.
#pragma once

#include <string>

#include "platform/base/hresult.h"

namespace qiro {

enum class LocationMessage : std::int32_t {
  needsPolygons = 109,
  outOfMemory = 426,
  notSupported = 561,
  heightUnitsDiffer = 1060,
};

// Leaves the words where the caller of the library finds them, and answers `code`.
HRESULT refuse(LocationMessage message, HRESULT code = E_FAIL);
// A warning among the messages of the running tool, if there is one.
void warn(const std::wstring& text);

}  // namespace qiro
