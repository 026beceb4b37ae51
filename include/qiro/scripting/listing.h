// What scripts list: the datasets of a workspace or of a feature dataset, the entries of a folder.
//
//   StringArray names;
//   RETURN_IF_FAILED(listData({.path = L"/data/city.gdb", .kind = L"FEATURECLASS", .type = L"point"},
//   names));
#pragma once

#include "platform/text/stringarray.h"

namespace qiro {

struct Listing {
  String path;
  String kind;  // "FEATURECLASS", "TABLE", "DATASET", "RASTER", "FILE" or "WORKSPACE"
  String wildCard = L"*";
  String type = L"all";        // words of the kind; the first that is known counts
  double scriptVersion = 9.0;  // before 9.31 drawings that show as feature datasets are drawings too
};

// Names in the order in which they are found, full paths for workspaces.
HRESULT listData(const Listing& wanted, StringArray& names);

}  // namespace qiro
