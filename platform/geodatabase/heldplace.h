// What a step of a run makes for a later one: nobody else replaces it as long as the answer lives.
//
//   const auto held = holdPlace(Place::at(L"towns.gdb/near", workspace));   // before the step that makes it
//   … the steps that make and read it, on this thread …
//
// Others who want the place wait, and are refused by its name after a while; so is who wants to hold it while others
// replace or hold it. In a geodatabase that is so for all who replace data, in a folder for those who hold places there
// as the same user.
#pragma once

#include <memory>

#include "platform/geodatabase/place.h"

namespace qiro {

std::shared_ptr<const void> holdPlace(const Place& place);

}  // namespace qiro
