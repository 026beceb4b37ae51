// The relationships that ask for the nearest selecting feature, or for those within a distance on the
// ellipsoid.
//
//   const NearestPairs found = findNearest(input, selecting, {LocationMethod::closest, 500}, {}, progress);
//
// The selecting features lie in a nearest-neighbour index, the input features stream past it.
#pragma once

#include "src/overlay/locationprogress.h"
#include "src/overlay/locationside.h"
#include "src/overlay/relationship.h"

namespace qiro {

struct NearestRelationship {
  LocationMethod method;
  double distance = 0;  // in the unit of the reference, metres for a geographic one; Closest takes 0 for any
  bool allPairs = false;  // each selecting feature within the distance, or one for an input feature
};

struct NearestPairs {
  std::vector<RelatedRows> pairs;  // by input feature, the nearest first
  std::vector<double> distances;   // of each, in the same unit
};

bool asksForNearest(const Relationship& relationship);

NearestPairs findNearest(LocationSide& input, LocationSide& selecting,
                         const NearestRelationship& relationship, const WKSEnvelope& area,
                         ISpatialReference* reference, LocationProgress& progress);

}  // namespace qiro
