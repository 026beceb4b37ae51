// Overlay: one run of the engine.
//
// Tiles divide the work, never the shapes: a tile owns the features of input 0 that begin in it (their lower
// left corner lies there) and reads of the other inputs what meets them. So nothing has to be joined later.
// What does not fit into memory at once is worked off in quarters of the tile.
#pragma once

#include "platform/topology/crossing.h"

namespace qiro::topology {

class Overlay {
 public:
  // `megabytes`: about what the features that are held at once may take.
  Overlay(const TE_GraphParams& params, std::int32_t megabytes, std::int32_t inputs, int keep,
          TE_Client& client);

  void run(std::int32_t level);

 private:
  WKSEnvelope extentOfFeatures();
  void workTile(const WKSEnvelope& area, int depth);
  void workQuarters(const WKSEnvelope& area, int depth);
  void overlay(std::vector<std::unique_ptr<Feature>>& features, const WKSEnvelope& area);
  void overlayAlone(Feature& feature);
  static bool reachesBeyond(const Feature& feature, const WKSEnvelope& area);
  bool beginsIn(const WKSEnvelope& box, const WKSEnvelope& area) const;
  void tellStep();

  WKSEnvelope extent_;
  std::size_t room_;  // in points
  TE_Client& client_;
  Features features_;
  Crossing crossing_;
  std::set<std::int32_t> huge_;  // features of input 0 that filled the room alone, and are worked off
  double done_ = 0;              // of the tile
};

}  // namespace qiro::topology
