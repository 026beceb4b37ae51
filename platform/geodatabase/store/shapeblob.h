// GeoPackage geometry blobs: "GP", version, flags, reference id, envelope, then well-known binary.
// Read without decoding the geometry behind them.
#pragma once

#include <string>
#include <string_view>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

struct ShapeBlob {
  bool valid = false;
  bool empty = true;
  std::int32_t reference = 0;
  std::string_view wkb;

  // The envelope, from the header when it has one, else from the coordinates.
  Box box;
};
ShapeBlob readShapeBlob(std::string_view blob);

// The envelope of well-known binary; empty for an empty geometry or damaged bytes.
Box boxOfWkb(std::string_view wkb);

// Whether all coordinates that it announces are there.
bool isWholeWkb(std::string_view wkb);
// Whether a shape of a readable kind cannot be read since some of its vertices are no numbers.
bool lacksPlaces(std::string_view wkb);

// The header for a geometry: points go without an envelope, as their coordinates say it all.
void appendShapeHeader(std::string& blob, std::int32_t reference, const Box& box, bool withBox);

}  // namespace qiro::store
