// Some shapes of a shapefile, by which it is recognised: other programs may copy other rows into the same
// files, and their numbers mean others then.
#pragma once

#include <vector>

#include "platform/geodatabase/files/shpfile.h"

namespace qiro::store {

class KnownShapes {
 public:
  // Whether they are still those that were there when somebody asked before, but for edits: most of them are
  // the same then. Costs next to nothing while the file does not change.
  bool areIn(const ShpFile& file);

 private:
  void take(const ShpFile& file);

  struct Shape {
    std::uint32_t number;
    std::string record;
  };
  std::vector<Shape> shapes_;
  ShpFile::State state_;
};

}  // namespace qiro::store
