// The names that are taken where new data is to lie, read at once: for who tries one name after another
// beside thousands.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "platform/geodatabase/place.h"
#include "platform/os/foldernames.h"

namespace qiro {

class TakenNames {
 public:
  explicit TakenNames(const Place& place);
  // What is not among them may be taken all the same: Place::isFree has the last word.
  bool has(const String& name) const;
  // Whether a name is taken by the number that stands between the two texts: "roads", 2, ".shp".
  std::vector<bool> numbers(const String& before, const String& after) const;

 private:
  std::shared_ptr<const FolderNames> files_;  // where files lie
  std::unordered_set<std::string> names_;     // in small letters
};

}  // namespace qiro
