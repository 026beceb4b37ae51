// Feature_index: features taken apart into points, edges and areas, each kind in a tree of its own, and the
// search for those nearest to a shape.
//
//   const auto index = Feature_index::planar();
//   index->add(featureOf(id, part), shape);   …
//   index->build(tracker);
//   const auto found = Found_features::make(10, maximumDistance);
//   index->search(shape, question, *found, tracker);
//
// Shapes and queries are in one coordinate system. A search measures pieces in the order of the gaps between
// their boxes and the query, and ends where no piece can be nearer than what was found.
#pragma once

#include <memory>

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/separation.h"
#include "platform/os/scratchfile.h"
#include "src/spatialindex/canceltracker.h"
#include "src/spatialindex/foundfeatures.h"

namespace qiro::Geometry_index {

// Where a feature is nearest to the query.
struct Nearness {
  WKSPoint onQuery, onFeature;
  std::int32_t queryPart = 0;
  std::int32_t featurePart = 0;  // of a point: its number in the multipoint, or -1
};

struct Question {
  std::function<bool(Feature)> excludes;       // may be empty
  bool anyWithin = false;                      // as many as asked for, not the nearest ones
  ScratchArray<Nearness>* nearness = nullptr;  // Found::detail is the position here; none when null
};

class Feature_index {
 public:
  static std::unique_ptr<Feature_index> planar();
  // On the ellipsoid of a geographic system.
  static std::unique_ptr<Feature_index> geodesic(std::shared_ptr<const CoordinateSystem> system);
  virtual ~Feature_index() = default;

  virtual void add(Feature feature, const Shape& shape) = 0;
  virtual void build(Cancel_tracker& tracker) = 0;
  virtual void search(const Shape& query, const Question& question, Found_features& found,
                      Cancel_tracker& tracker) = 0;
  virtual double direction(WKSPoint from, WKSPoint to) const = 0;
};

}  // namespace qiro::Geometry_index
