// The text of one field map: the output field (see fieldtext.h), the merge rule, the delimiter of joined
// texts, then for every input field its table, name, and first and last character:
//
//   NAME Name TEXT 50 0 0 FIRST '' /data/a.gdb/roads STREET -1 -1 /data/b.gdb/roads NAME 0 9
#pragma once

#include "platform/gp/fieldvalues.h"
#include "platform/text/string.h"

namespace qiro {

String textOfFieldMap(IGPFieldMap* map);
String outputNameOf(IGPFieldMap* map);  // without the copy of the field that the map would hand out
ComPtr<IGPFieldMap> fieldMapFromText(const String& record);  // null for a text that is no map

}  // namespace qiro
