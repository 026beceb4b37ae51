// A script whose places have become others (IScriptCarrier::Move in platform/gp/carriedscripts.h).
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/gp/carriedscripts.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct MovedScript {
  struct Stays {
    String path;
    std::int32_t line = 0;
  };
  std::wstring text;
  std::vector<Stays> stays;             // places that cannot change
  std::int32_t addedAt = 0, added = 0;  // the first of the lines that are new, and their number
};

// `places`: the new ones by the old ones. `home`: the folder of the script's toolbox.
MovedScript movedScript(IScriptCarrier& carrier, const String& text,
                        const std::map<std::wstring, String>& places, const String& home);

}  // namespace qiro::consolidation
