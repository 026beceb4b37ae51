// The k nearest neighbours: which features lie nearest to a geometry, among more than memory holds.
//
//   KNN_index_planar index(nullptr, false);      // or KNN_index_geodesic: metres on the ellipsoid
//   index.add_feature(id, 0, geometry);   … index.finish_adding_features();
//   KNN_index_base::Iterator_short nearest;
//   index.search_neighbourhood(place, -1, -1, 10, 5000.0, nearest);
//   while (nearest.has_next()) use(nearest.next().id);
//
// A feature is known by an id and a part, both the caller's. Results come in order of distance, then part,
// then id. A planar index measures in the coordinates of its features and projects queries; a geodesic one
// projects everything into a geographic system, where edges are straight in longitude and latitude.
//
// An index takes some 50 MB of memory, however many features it has: they lie in temporary files without
// names, which vanish with it. It belongs to one thread at a time; several indexes do not disturb each
// other. All calls throw KNN_index_base::Exception.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/com/answer.h"
#include "platform/geodatabase/table.h"

namespace qiro {

class KNN_index_base {
 public:
  // Asked and told while an index works, at most four times a second. It outlives the index.
  class Progress {
   public:
    virtual bool is_cancelled() = 0;  // true ends the call that runs, with E_ABORT
    virtual void index_destroyed() = 0;
    virtual void report_progress(int count) = 0;  // features put in order so far

   protected:
    ~Progress() = default;
  };

  // E_ABORT: cancelled. E_FAIL: called in the wrong order. Else the code of what failed.
  struct Exception : Failure {};

  struct KNN_result_short {
    double distance;
    std::int32_t id;
    std::int32_t part;
  };
  struct KNN_result_long {
    double distance;
    std::int32_t id;
    std::int32_t part;
    double query_x, query_y;      // where the query is nearest to the feature
    double feature_x, feature_y;  // and the feature to the query
    double direction;  // from the one to the other in radians: planar from the x axis to the left, geodesic
                       // from north to the east; 0 where they meet
    std::int32_t query_part;    // of the query's parts; -1 when not known
    std::int32_t feature_part;  // the same; for points the number in the multipoint
  };

  // The results of one search; the next search with it replaces them.
  template <class Result>
  class Iterator {
   public:
    bool has_next() const { return next_ < results_.size(); }
    Result next() { return results_[next_++]; }

   private:
    friend class KNN_index_base;
    std::vector<Result> results_;
    std::size_t next_ = 0;
  };
  using Iterator_short = Iterator<KNN_result_short>;
  using Iterator_long = Iterator<KNN_result_long>;

  virtual ~KNN_index_base();
  KNN_index_base(const KNN_index_base&) = delete;
  KNN_index_base& operator=(const KNN_index_base&) = delete;
  virtual bool is_geodesic() const = 0;

  // Geometries without a place are left out. The first spatial reference becomes that of the index.
  void add_feature(std::int32_t id, std::int16_t part, IGeometry* geometry);
  void finish_adding_features();

  // The k features nearest to the query within a distance; all within it for a negative k. The feature `id`
  // is left out, with its part and the negative of it; -1: none. Answers how many were found.
  unsigned int search_neighbourhood(IGeometry* query, std::int32_t id, std::int16_t part, int k,
                                    double max_distance, Iterator_short& results);
  unsigned int search_neighbourhood(IGeometry* query, std::int32_t id, std::int16_t part, int k,
                                    double max_distance, Iterator_long& results);
  // Any k features within the distance. The filter, if given, leaves out those it answers true for; it gets
  // the part without its sign.
  using Filter = bool (*)(std::int32_t id, std::int16_t part, void* context);
  unsigned int search_neighbourhood_no_distance(IGeometry* query, Filter filter, void* context, int k,
                                                double max_distance, Iterator_short& results);

  // The part of a feature class that has to be added so that places inside `search_envelope` find their k
  // nearest features; null when it cannot be told. Needs no features in the index.
  ComPtr<IEnvelope> determine_search_extent_of_feature_class_for_knn(IFeatureClass* candidates,
                                                                     IQueryFilter* filter,
                                                                     IEnvelope* search_envelope,
                                                                     unsigned int k, double max_distance);

  // The bytes that a geometry is reckoned with: 256 a point.
  static unsigned int estimate_geometry_size(IGeometry* geometry);

 protected:
  class Impl;
  explicit KNN_index_base(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;

 private:
  struct Wanted;
  template <class Result>
  unsigned int search(IGeometry* query, const Wanted& wanted, Iterator<Result>& results);
};

// The second argument is kept for callers; there is one way to search.
class KNN_index_planar : public KNN_index_base {
 public:
  KNN_index_planar(Progress* progress, bool direct_search);
  bool is_geodesic() const override { return false; }
};

class KNN_index_geodesic : public KNN_index_base {
 public:
  KNN_index_geodesic(Progress* progress, bool direct_search);
  bool is_geodesic() const override { return true; }
  // Before the first feature, whose reference counts otherwise. Of a projected one the geographic system
  // below it is taken.
  virtual void set_working_spatial_reference(ISpatialReference* reference);
};

}  // namespace qiro
