// What a run remembers of the maps and layers that it has packed.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geodatabase/name.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct MapState {
  // Data that maps, layers and tools use, and what names it.
  struct Input {
    ComPtr<IUnknown> user;
    ComPtr<IName> name;
  };
  std::vector<Input> inputs;
  // By the places of tables (needs.h).
  struct Needs {
    std::set<std::wstring> whole, ids;
    bool allIds = false;          // a script asks by them
    std::set<std::wstring> told;  // that come whole in spite of an extent
  };
  Needs needs;
  std::map<std::wstring, String> pictures;  // where their copies are, by their own paths
  std::set<std::wstring> withImages;        // copies of tables that have got the images that they name
};

}  // namespace qiro::consolidation
