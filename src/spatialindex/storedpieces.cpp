/*
 * Keeps features as records in one scratch array and the bytes of whole shapes, end to end, in
 * another; a key is the index of a record. A segment fits into its record, while a whole shape is
 * serialized and its record says where the bytes lie. The way back starts at find, shapeOf decodes
 * the bytes, and prepared keeps the decoded result in a cache under the same key.
 */
#include "src/spatialindex/storedpieces.h"

#include "platform/com/answer.h"
#include "platform/geometry/shapebuffer.h"

namespace qiro::Geometry_index {

WKSEnvelope StoredPieces::Piece::box() const {
  WKSEnvelope box;
  // A segment may run in any direction, so neither end can be taken for the lower corner.
  box.Union(segment.from.X, segment.from.Y);
  box.Union(segment.to.X, segment.to.Y);
  return box;
}

std::int32_t StoredPieces::add(const Piece& piece) {
  // Keys are signed 32-bit numbers and find takes negative ones for unknown, so the count must
  // stay within INT32_MAX.
  if (pieces_.size() >= INT32_MAX) throw Failure{E_FAIL, L"The index cannot hold more features."};
  pieces_.push_back(piece);
  return static_cast<std::int32_t>(pieces_.size() - 1);
}

std::int32_t StoredPieces::add(std::int32_t featureId, const Segment& segment, bool beginsLine,
                               bool endsLine) {
  return add({featureId, true, beginsLine, endsLine, segment});
}

std::int32_t StoredPieces::add(std::int32_t featureId, const Shape& shape) {
  const WKSEnvelope box = shape.extent();
  const std::string bytes = toShapeBuffer(shape, shapeExportAll);
  // Taken before the append, as the offset where these bytes begin: behind shapes of 100 and 60
  // bytes the next one lies at 160.
  const std::uint64_t place = shapes_.size();
  shapes_.append(bytes);
  return add({.featureId = featureId,
              .isSegment = false,
              .segment = {{box.XMin, box.YMin}, {box.XMax, box.YMax}},
              .place = place,
              .length = bytes.size()});
}

const StoredPieces::Piece* StoredPieces::find(std::int32_t key) {
  const std::span<const Piece> pieces = pieces_.read();
  return key >= 0 && static_cast<std::size_t>(key) < pieces.size() ? &pieces[static_cast<std::size_t>(key)]
                                                                   : nullptr;
}

Shape StoredPieces::shapeOf(const Piece& piece) {
  Shape shape;
  const std::span<const char> bytes = shapes_.read().subspan(piece.place, piece.length);
  if (!readShapeBuffer({bytes.data(), bytes.size()}, shape))
    throw Failure{E_FAIL, L"A stored shape is damaged."};
  return shape;
}

// The key must come from adding a whole shape: the result of find is used unchecked, and a segment
// has no bytes to decode.
PreparedPiece& StoredPieces::prepared(std::int32_t key) {
  return cache_.fetch(static_cast<std::uint64_t>(key), [&](std::size_t& bytes) {
    constexpr std::size_t kPiece = 1024, kVertex = 128;
    PreparedPiece piece(shapeOf(*find(key)));
    // An estimate that the cache counts against its limit: 1000 vertices make 1024 + 128 * 1000 =
    // 129024 bytes.
    bytes = kPiece + kVertex * piece.shape.size();
    return piece;
  });
}

}  // namespace qiro::Geometry_index
