// RandomPoints: random places inside a polygon, along a polyline or in an envelope.
//
//   RandomGenerator random(seed);
//   RandomPoints places(&random);
//   places.PolygonSetup(shapeBuffer, 25);                       // 25 apart at least; 0 for any distance
//   const auto placed = places.CreateRandomPolygonPoints(1000, points);
//
// A setup, then one or more calls of the same kind; points of later calls keep their distance from earlier
// ones too. Shapes are shape records (platform/geometry/shapebuffer.h). Each call answers how many points it
// wrote, at most as many as were asked for, or -1 when memory ran out. The generator belongs to the caller.
#pragma once

#include <optional>
#include <vector>

#include "platform/geometry/pointset.h"
#include "platform/geometry/wks.h"
#include "platform/math/randomgenerator.h"

namespace qiro {

class RandomPoints {
 public:
  explicit RandomPoints(RandomGenerator* random) : random_(random) {}

  void PolygonSetup(const unsigned char* shape, double minDistance);
  std::int32_t CreateRandomPolygonPoints(std::int32_t count, WKSPoint* out);

  void PolylineSetup(double minDistance);
  // In order along the line; the distance is measured along it too.
  std::int32_t CreateRandomPolylinePoints(const unsigned char* shape, std::int32_t count, WKSPoint* out);

  void EnvelopeSetup(const WKSEnvelope& envelope, double minDistance);
  std::int32_t CreateRandomEnvelopePoints(std::int32_t count, WKSPoint* out);

  // As many as a density asks for, points for each unit of area or length, but no more than `most`.
  // `asked`, if given, learns the number without that limit.
  std::int32_t CreateRandomPolygonPoints(double density, std::int32_t most, WKSPoint* out,
                                         std::int32_t* asked);
  std::int32_t CreateRandomPolylinePoints(const unsigned char* shape, double density, std::int32_t most,
                                          WKSPoint* out, std::int32_t* asked);
  std::int32_t CreateRandomEnvelopePoints(double density, std::int32_t most, WKSPoint* out,
                                          std::int32_t* asked);

 private:
  void keepDistance(const WKSEnvelope& extent, double minDistance);
  // Whether a place is far enough from those taken; it is taken then.
  bool takes(WKSPoint at);

  RandomGenerator* random_;
  std::vector<double> positions_;    // rising; kept between calls for their memory
  std::vector<WKSPoint> triangles_;  // three corners each, covering the polygon
  double area_ = 0;                  // of the triangles
  WKSEnvelope extent_;
  double minDistance_ = 0;
  std::optional<PointSet> taken_;  // only where a distance is kept
};

}  // namespace qiro
