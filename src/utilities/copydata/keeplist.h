// Reduces the copy of a feature dataset to what its caller keeps and what that is related to.
#pragma once

#include "src/utilities/copydata/datasetlists.h"

namespace qiro {

struct KeepList {
  IArray* names = nullptr;
  IWorkspace* source = nullptr;
  bool extractRasterContainers = false;
  bool networksMayStay = false;  // the target takes networks whose parts are not kept
};

// `whole` is cleared when the copy must go by way of an extraction, and set when it must not. Terrains,
// networks and fabrics are of one piece: with one of them inside, nothing is taken out.
void reduceToKept(IEnumNameMapping& mappings, const KeepList& keep, bool& whole);

}  // namespace qiro
