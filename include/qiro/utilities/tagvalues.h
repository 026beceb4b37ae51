// Values in texts such as "name = roads; version=2", where blanks and semicolons separate the entries.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

// Looks for a tag from `tagPos` on: where it stands, and where its value starts; both -1 when it is not
// there. Letter case counts.
void FindTag(const String& text, const String& tag, int& tagPos, int& valuePos);

// One value, up to the next blank or semicolon; empty for a missing tag. `pos`: where to search from, then
// where the value ended, -1 at the end of the text. Letter case does not count.
void FindTagValue(int& pos, const String& text, const String& tag, String& value);

// The values of several tags. A value reaches to the next of the tags, so it may hold blanks. Values of
// missing tags stay as they are.
void FindTagValues(const String& text, const std::vector<String>& tags, std::vector<String>& values);

}  // namespace qiro::GeoprocessingUtil
