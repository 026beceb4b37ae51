// LineSearch: one search of a line index. It is asked about one piece after another that may be near,
// measures it, and keeps what was wanted: the nearest match, rows of a near table, or the ids of all matches.
#pragma once

#include <map>
#include <optional>

#include "src/spatialindex/neartable.h"
#include "src/spatialindex/storedpieces.h"

namespace qiro::Geometry_index {

// What is measured from, ready for many measurements.
class LineQuery {
 public:
  explicit LineQuery(const Shape& shape) : shape_(shape) {}

  const Shape& shape() const { return shape_; }
  bool isPoint() const { return shape_.type == qiroGeometryPoint; }
  // The query is A. Infinitely far beyond the limit.
  Separation to(const Segment& segment, double limit);
  Separation to(PreparedPiece& piece, double limit);
  // What lies in the box of it, and perhaps more.
  const Shape& around(const WKSEnvelope& box) { return cuts_.around(shape_, box); }

 private:
  MeasuredOutline<PlanarMetric>& outline();

  const Shape& shape_;
  std::optional<MeasuredOutline<PlanarMetric>> outline_;
  ShapeCuts cuts_;
};

class LineSearch {
 public:
  struct Wanted {
    double distance = 0;
    std::int32_t inputId = -1;
    std::int32_t excludedId = -1;
    std::int32_t snapType = 0;
    bool isBoxPass = false;     // the first match ends the search; of it only the box counts
    IFIDSet* ids = nullptr;     // when given, the ids of all whole features in reach go there
    NearTable* rows = nullptr;  // when given, all matches go there
    bool goesOn = false;  // a search that finds fewer than the table wants finds nothing: a wider one follows
  };
  struct Match {
    double distance = 0;
    std::int32_t id = -1;
    WKSPoint onQuery, onFeature;
    WKSEnvelope box;  // of the feature, or of what it shares with the query
    int rank = 0;     // of the digit that it was snapped by
  };

  LineSearch(LineQuery& query, StoredPieces& pieces, const Wanted& wanted);

  bool consider(std::int32_t key);                  // false: the search is over
  const Box<2>& extent() const { return extent_; }  // of the query
  double limit() const;                             // what is farther is of no interest
  // Whether a feature of this id, or a larger one, comes after the best one though it may be as near.
  bool isLost(double gapSquared, std::int32_t id) const;

  bool hasFound() const { return found_; }
  const Match& best() const { return best_; }
  // What a feature snaps to is known when all of its pieces have been looked at.
  void finish();

 private:
  std::optional<Match> matchOf(std::int32_t key, const StoredPieces::Piece& piece, double limit);
  std::optional<Match> snapped(const Shape& shape) const;
  std::optional<Match> snapped(const StoredPieces::Piece& segment);
  // `vertexNear(endsOnly)` finds the nearest vertex within the distance.
  template <class FindVertex>
  std::optional<Match> snapped(const Match& onEdge, FindVertex vertexNear) const;
  bool isBetter(const Match& match) const;
  void placeInShared(PreparedPiece& feature, Match& match) const;

  LineQuery& query_;
  StoredPieces& pieces_;
  Wanted wanted_;
  Box<2> extent_;
  bool found_ = false;
  Match best_;
  std::map<std::int32_t, Match> snaps_;  // by feature
};

}  // namespace qiro::Geometry_index
