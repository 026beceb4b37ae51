// Where things lie in the package of a toolbox with scripts: as they lie here, so that whatever a script makes
// of a path leads to the same thing.
//
//   KeptPlaces places;
//   places.keep(L"/town/tools", L"/package/v105");            // the folder that the package stands for
//   places.of(L"/town/tools/shp/lots.shp");   // "/package/v105/shp/lots.shp"
//   places.of(L"/town/data/city.gdb");        // "/package/v105/data/city.gdb"
//   places.of(L"/town");                      // empty: it holds more than the package
#pragma once

#include <map>
#include <string>

#include "platform/text/string.h"

namespace qiro::consolidation {

// The places of one run. A folder beside the toolbox's own, or one that lies elsewhere on the disk, has its name
// in the package, and a number when that is taken.
class KeptPlaces {
 public:
  // The first toolbox decides (rootOf, scripts/program.h); those that its tools use lie elsewhere.
  void keep(const String& root, const String& release);
  bool areKept() const { return !home_.empty(); }
  // Empty while nothing is kept, and for folders of everybody.
  String of(const String& path);

 private:
  std::wstring home_, release_;
  std::map<std::wstring, std::wstring> places_;  // by the folders that lie elsewhere
};

}  // namespace qiro::consolidation
