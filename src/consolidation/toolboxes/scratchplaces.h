// Where packaged tools write: in the scratch places of whoever runs them, under the names that their data
// had. "x/lots.shp" and "y/lots.shp" keep apart there.
//
//   places.of(L"/x/lots.shp", false);   // "%scratchFolder%/lots.shp"
//   places.of(L"/y/lots.shp", false);   // "%scratchFolder%/lots_1.shp"
#pragma once

#include <map>
#include <string>

#include "platform/text/string.h"

namespace qiro::consolidation {

class ScratchPlaces {
 public:
  // The same path has the same place each time.
  String of(const String& path, bool isInDatabase);
  // One that a tool says itself.
  void keep(const String& place) { places_.emplace(place.str(), place); }
  // By where the data was made before.
  const std::map<std::wstring, String>& all() const { return places_; }

 private:
  bool isTaken(const String& place) const;

  std::map<std::wstring, String> places_;
};

}  // namespace qiro::consolidation
