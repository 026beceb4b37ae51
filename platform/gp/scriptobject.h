// The object that a script engine makes to run tools: everything goes by name, through IDispatch.
#pragma once

#include "platform/com/dispatch.h"

namespace qiro {

inline constexpr CLSID CLSID_GeoprocessorObject = "{3F7B1C92-5D0E-4A86-B3C1-9E4D7A2F6081}"_guid;

}  // namespace qiro
