// Some shapes of a shapefile, by which it is recognised: other programs may copy other rows into the same
// files, and their numbers mean others then.
#pragma once

#include <vector>

#include "platform/geodatabase/files/shpfile.h"

namespace qiro::store {

class KnownShapes {
 public:
  // Whether they are still there, but for edits: most of them are the same then. Costs next to nothing while
  // nobody else changes the file.
  bool areIn(const ShpFile& file) const;
  void learn(const ShpFile& file);  // those that are there now

  // After own changes, which began when the shapes were there; those that changed are known no more.
  void written(const ShpFile& file);
  void forget(std::uint32_t first, std::uint32_t end);

 private:
  struct Shape {
    std::uint32_t number;
    std::string record;
  };
  std::vector<Shape> shapes_;
  ShpFile::State state_;
};

}  // namespace qiro::store
