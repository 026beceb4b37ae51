// Whose rows are seen in a place: a server may show each of its users others of the same table.
#pragma once

#include "platform/geodatabase/place.h"

namespace qiro {

std::wstring readerAt(const Place& place);  // empty where everybody sees the same
bool isBeingChanged(const Place& place);    // by somebody else, on a server
std::wstring loginAt(const Place& place);   // empty for files

}  // namespace qiro
