// Values that are lists, as text: records between ";", their texts between blanks, in quotes where needed.
#pragma once

#include <vector>

#include "platform/text/texttools.h"

namespace qiro {

std::vector<String> recordsIn(const String& text);  // as they stand
std::vector<String> textsIn(const String& record);  // without their quotes
String recordOf(const std::vector<String>& texts);
String joinRecords(const std::vector<String>& records);

}  // namespace qiro
