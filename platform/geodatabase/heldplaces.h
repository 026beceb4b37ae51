// What a step of a run has made for a later one: until the end of the object nobody else replaces it.
//
//   HeldPlaces held;
//   held.hold(Place::at(L"towns.gdb/near", workspace));   // before the step that makes it
//   … the steps that make and read it …
//
// Others wait for a while, and are refused then, by name. In a geodatabase that holds for all who replace data, in a
// folder for those who hold places there as the same user.
#pragma once

#include <string>
#include <vector>

#include "platform/geodatabase/place.h"

namespace qiro {

class HeldPlaces {
 public:
  HeldPlaces();
  ~HeldPlaces();
  HeldPlaces(const HeldPlaces&) = delete;
  HeldPlaces& operator=(const HeldPlaces&) = delete;

  void hold(const Place& place);

 private:
  struct Held;
  std::vector<Held> held_;
};

}  // namespace qiro
