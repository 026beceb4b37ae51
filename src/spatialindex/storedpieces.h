// StoredPieces: the features of a line index, whole or taken apart into segments, by number.
//
//   const std::int32_t key = pieces.add(featureId, shape);
//   const StoredPieces::Piece* piece = pieces.find(key);
//   if (!piece->isSegment) use(pieces.prepared(key).outline);
//
// They lie in scratch files; shapes that were looked at stay prepared in memory, up to 64 MB of them.
#pragma once

#include "platform/geometry/measuredoutline.h"
#include "platform/geometry/planarmetric.h"
#include "src/spatialindex/geometrycache.h"
#include "src/spatialindex/shapecuts.h"

namespace qiro::Geometry_index {

struct PreparedPiece {
  explicit PreparedPiece(Shape given) : shape(std::move(given)), outline(PlanarMetric(), shape) {}

  Shape shape;
  MeasuredOutline<PlanarMetric> outline;
  ShapeCuts cuts;
};

class StoredPieces {
 public:
  struct Piece {
    std::int32_t featureId;
    bool isSegment, beginsLine = false, endsLine = false;
    Segment segment;  // of a whole shape: the corners of its box
    std::uint64_t place = 0;
    std::uint64_t length = 0;

    WKSEnvelope box() const;
  };

  std::int32_t add(std::int32_t featureId, const Shape& shape);
  // Which ends of the segment are ends of its line, too.
  std::int32_t add(std::int32_t featureId, const Segment& segment, bool beginsLine, bool endsLine);

  // Null for a key that was never given. Good until the next piece is added.
  const Piece* find(std::int32_t key);
  Shape shapeOf(const Piece& piece);
  // Good until the next call.
  PreparedPiece& prepared(std::int32_t key);

 private:
  std::int32_t add(const Piece& piece);

  ScratchArray<Piece> pieces_;
  ScratchArray<char> shapes_;
  Geometry_cache<PreparedPiece> cache_{64U << 20};
};

}  // namespace qiro::Geometry_index
