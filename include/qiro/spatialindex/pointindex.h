// PointIndex: which of many points lie near to a geometry.
//
//   PointIndex index(count, extent);
//   index.AddFeature(id, point);   …
//   index.AddInputExtent(extentOfTheInputs);                    // before searches without a distance
//   if (index.SearchClosest(geometry, inputId, -1, -1, -1, true, place.out(), &id, &x, &y, &z, …)) …
//
// Everything is measured in the coordinates as they come. Of points at the same distance the one with the
// smaller z distance wins, where that counts, then the smaller id. Points may be added at any time; they lie
// in temporary files without names, which vanish with the index. An index belongs to one thread at a time.
//
// The id to leave out may be one that no point has. Z distances count with a tolerance above -1: what is
// farther up or down is not found. A radius of -0.5 or less looks through all points, but a distance still
// has to be within its absolute value.
//
// AddFeature answers false when it fails, and leaves the words pending. What else fails is thrown as a result
// code (HRESULT).
#pragma once

#include <cstdint>
#include <memory>

#include "qiro/support/basearray.h"

namespace qiro {

struct IEnvelope;
struct IGeometry;
struct IPoint;
struct ITable;

struct PointIndexRec {
  double x, y, z;
  std::int32_t id;
  std::int32_t next;  // the index's own; 0 in results
};

class PointIndex {
 public:
  // Deletes what a search has put into an array.
  class AutoCleanupPointIndexRec {
   public:
    explicit AutoCleanupPointIndexRec(BaseArray<PointIndexRec*>& records) : records_(records) {}
    ~AutoCleanupPointIndexRec() { FreeAll(); }
    AutoCleanupPointIndexRec(const AutoCleanupPointIndexRec&) = delete;
    AutoCleanupPointIndexRec& operator=(const AutoCleanupPointIndexRec&) = delete;
    void FreeAll() {
      for (const PointIndexRec* const record : records_) delete record;
      records_.RemoveAll();
    }

   private:
    BaseArray<PointIndexRec*>& records_;
  };

  // About as many points as `capacity`, most of them in the extent: searches are fast there. The envelope
  // grows with the extents that are added.
  PointIndex(std::int32_t capacity, IEnvelope* extent);
  ~PointIndex();
  PointIndex(const PointIndex&) = delete;
  PointIndex& operator=(const PointIndex&) = delete;

  bool AddFeature(std::int32_t id, IPoint* point);
  // How far searches without a distance go: as far as the points' and all these extents reach.
  void AddInputExtent(IEnvelope* extent);

  // Appends the points within a radius; those of an envelope are the ones that may be, not measured. The
  // caller deletes them.
  std::int32_t Search(IPoint* point, std::int32_t excludedId, double radius,
                      BaseArray<PointIndexRec*>& result);
  std::int32_t SearchEnvelope(IEnvelope* envelope, std::int32_t excludedId, double radius,
                              BaseArray<PointIndexRec*>& result);

  // The numbers without a name are kept for callers.
  bool SnapClosest(IPoint* point, std::int32_t, std::int32_t excludedId, double radius, std::int32_t,
                   double* x, double* y);
  // The nearest point. `location` is the place on the input, null for a point inside an area.
  bool SearchClosest2(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId, double radius,
                      double zTolerance, IPoint** location, std::int32_t* nearId, double* x, double* y,
                      double* z, double* distance, double* zDistance);
  // With `closestOnly` and a negative radius: however far away it is. No rows are written then.
  bool SearchClosest(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId, double radius,
                     double zTolerance, bool closestOnly, IPoint** location, std::int32_t* nearId, double* x,
                     double* y, double* z, double* distance, double* zDistance);

  // SearchClosest2 writes all points within the radius into the table's fields IN_FID, NEAR_FID, NEAR_DIST,
  // NEAR_ZDIST, NEAR_X, NEAR_Y, NEAR_Z, NEAR_ANGLE and NEAR_FC, as far as it has them: the `keptCount`
  // nearest, or all for 0; with `closestOnly` none. Null closes the table. A row that cannot be written makes
  // the next call throw, or the closing one.
  void SetOutputTable(ITable* table, const wchar_t* nearClassName, double angleDistance, bool closestOnly,
                      std::int32_t keptCount, std::int32_t commitInterval);
  void AddMatchedPoint(double distance, double zDistance, std::int32_t inputId, std::int32_t nearId, double x,
                       double y, double z, bool testsZ, IPoint* location);
  void AddMatchedToOutputTable(IPoint* location, std::int32_t inputId, std::int32_t nearId, double distance,
                               double zDistance, double x, double y, double z);
  void AddMatchedToOutputTableEx(std::int32_t inputId, std::int32_t nearId, double distance, double zDistance,
                                 double angle, double x, double y, double z);
  std::int32_t GetNumberOfMatched() const;  // rows written since the table was set

 private:
  class Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace qiro
