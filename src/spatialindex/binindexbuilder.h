// BinIndexBuilder: writes the boxes of many features as a bin index file (bingrid.h).
//
//   BinIndexBuilder builder(file, 0, extent);
//   builder.AddFeature(id, box);   …
//   builder.Finish();
//
// Entries wait in scratch files; memory does not grow with them. All calls throw a Failure, for a full disk
// too.
#pragma once

#include "platform/geodatabase/vfile.h"
#include "platform/os/scratchfile.h"
#include "src/spatialindex/bingrid.h"

namespace qiro::Geometry_index {

// A new file that its name has been taken from: a killed process leaves nothing.
std::shared_ptr<store::RandomFile> namelessFile();

class BinIndexBuilder {
 public:
  // The file is empty. `value` is kept in its header. The extent grows with what is added.
  BinIndexBuilder(std::shared_ptr<store::RandomFile> file, std::int32_t value, const WKSEnvelope& extent)
      : file_(std::move(file)), value_(value), extent_(extent) {}

  // An empty box is nowhere, and left out.
  void AddFeature(std::int32_t id, const WKSEnvelope& box);
  void Finish();

 private:
  struct Added {
    WKSEnvelope box;
    std::int32_t id;
  };

  std::shared_ptr<store::RandomFile> file_;
  std::int32_t value_;
  WKSEnvelope extent_;
  ScratchArray<Added> added_;
};

}  // namespace qiro::Geometry_index
