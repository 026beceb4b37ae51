// LineIndex: which lines and areas lie nearest to a geometry, or within a distance of it.
//
//   LineIndex index;
//   if (!index.Create(0, true, true, extent, true)) …           // keep geometries, take lines apart
//   index.AddFeature(id, geometry);   …
//   index.FinishAdding();
//   index.AddInputExtent(extentOfTheInputs);                    // before searches without a distance
//   if (index.SearchClosest(geometry, inputId, -1, -1, true, place.out(), &id, &x, &y, &distance)) …
//
// Everything is measured in the coordinates as they come. Of matches at the same distance the smallest id
// wins. Features lie in temporary files without names, which vanish with the index; memory holds up to 64 MB
// of those looked at last. An index belongs to one thread at a time; several do not disturb each other.
//
// Create and AddFeature answer false when they fail, and leave the words pending. What else fails is thrown
// as a result code (HRESULT).
#pragma once

#include <cstdint>
#include <memory>

namespace qiro {

struct IEnvelope;
struct IFIDSet;
struct IGeometry;
struct IPoint;
struct ITable;
class RowNumbers;

class LineIndex {
 public:
  LineIndex();
  ~LineIndex();
  LineIndex(const LineIndex&) = delete;
  LineIndex& operator=(const LineIndex&) = delete;

  // `keepGeometries`: searches need them; without, only ids and boxes are indexed. `closestOnly`: searches
  // write no rows, and with `splitLines` lines are taken apart into their segments, which makes searches
  // fast; Search finds whole features only.
  bool Create(std::int32_t value, bool keepGeometries, bool splitLines, IEnvelope* extent, bool closestOnly);
  bool AddFeature(std::int32_t id, IGeometry* geometry);
  // `key`: of the feature's last piece, for GetGeometry.
  bool AddFeatureEx(std::int32_t id, IGeometry* geometry, std::int32_t* key);
  // Features may still be added afterwards; each of them is then looked at in every search.
  void FinishAdding();
  std::int32_t GetCount() const;  // of features given, in or not
  // How far searches without a distance go: as far as the features and all these extents reach.
  void AddInputExtent(IEnvelope* extent);
  // A whole feature, or the ends of a segment in `segment` (x, y, x, y) and null.
  bool GetGeometry(std::int32_t key, IGeometry** geometry, std::int32_t* featureId, double* segment);

  // The nearest feature within a distance, but the one to leave out. `point` is the place on the input, nearX
  // and nearY that on the feature. `inputId` goes into the table. In a box pass the first feature within the
  // distance ends the search, and only half the size of its box is answered.
  bool SearchClosest2(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId, double distance,
                      bool boxPass, double* halfSize, IPoint** point, std::int32_t* nearId, double* nearX,
                      double* nearY, double* nearDistance);
  // With `adaptive` and a negative distance: however far away it is.
  bool SearchClosest(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId, double distance,
                     bool adaptive, IPoint** point, std::int32_t* nearId, double* nearX, double* nearY,
                     double* nearDistance);
  // Up to three digits say what to snap to, tried from the left: 1 ends, 2 vertices, 3 edges; 0 takes areas
  // as well. Closes the table.
  bool SnapClosest(IPoint* point, std::int32_t inputId, std::int32_t excludedId, double tolerance,
                   std::int32_t snapType, double* x, double* y);
  // The ids of the features within a distance, without `id`; answers how many.
  std::int32_t Search(IGeometry* geometry, std::int32_t id, double distance, IFIDSet** result);

  // Searches write their matches into the table's fields IN_FID, NEAR_FID, NEAR_DIST, NEAR_X, NEAR_Y,
  // NEAR_ANGLE and NEAR_FC, as far as it has them: the `matchesPerInput` nearest, or all for 0. Null closes
  // the table. A row that cannot be written makes the next call throw, or the closing one.
  void SetOutputTable(ITable* table, const wchar_t* nearClassName, double angleMinDistance,
                      std::int32_t matchesPerInput, std::int32_t commitInterval);
  // As searches do: written at once, or kept for the end of the search among the nearest.
  void AddMatchedPoint(double distance, std::int32_t inputId, std::int32_t nearId, IPoint* nearPoint,
                       IPoint* inputPoint);
  void AddMatchedToOutputTableEx(std::int32_t inputId, std::int32_t nearId, double distance, double angle,
                                 double x, double y);
  void AddMatchedToOutputTable(IPoint* inputPoint, std::int32_t inputId, std::int32_t nearId, double distance,
                               IPoint* nearPoint);
  // Where features were given by numbers in place of their ids: the table gets these.
  void SetIds(const RowNumbers* inputs, const RowNumbers* features);
  std::int32_t GetNumberOfMatched() const;  // rows written since the table was set

 private:
  class Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace qiro
