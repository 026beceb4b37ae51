/*
 * Finds the features near a query geometry: the closest one, a place to snap to, the ids within a
 * distance, or matches written as rows to a table. Boxes of added features go to a tree when only
 * the closest is wanted and to a bin index otherwise; what is added after finishing goes to a
 * plain list. A search offers candidates from all three to one LineSearch, which measures them
 * against the stored pieces. Create comes first, then the features, then FinishAdding. Searches
 * without a distance widen their radius until something is found, starting from what earlier
 * searches needed.
 */
#include "qiro/spatialindex/lineindex.h"

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/spatialindex/binindex2.h"
#include "src/spatialindex/binindexbuilder.h"
#include "src/spatialindex/linesearch.h"
#include "src/spatialindex/pagingquadtree.h"

namespace qiro {

using Geometry_index::BinIndexBuilder;
using Geometry_index::indexCall;
using Geometry_index::LineQuery;
using Geometry_index::LineSearch;
using Geometry_index::NearTable;
using Geometry_index::StoredPieces;

namespace {

// The input point is kept only if the near point has coordinates; otherwise the match goes without
// it and has a default place.
Geometry_index::NearMatch matchOf(double distance, std::int32_t id, IPoint* nearPoint, IPoint* inputPoint) {
  const auto place = NearTable::coordinatesOf(nearPoint);
  return {distance, id, place.value_or(WKSPoint()),
          place ? NearTable::coordinatesOf(inputPoint) : std::nullopt};
}

}  // namespace

// Boxes lead to keys, and keys to pieces. A key is the feature's own id as long as geometries are
// not kept; otherwise it is the number that `pieces` gives out.
class LineIndex::Impl {
 public:
  // Where the nearest match of a search goes.
  struct Answer {
    // The caller's variables. The point is handed over with its reference, which the caller has to
    // release.
    IPoint** point;
    std::int32_t* id;
    double *x, *y, *distance, *halfSize;
  };

  void create(std::int32_t value, const WKSEnvelope& extent);
  void add(std::int32_t id, IGeometry* geometry, std::int32_t& key);
  void finish();
  // Offers the pieces that may lie within the wanted distance.
  LineSearch search(LineQuery& query, const LineSearch::Wanted& wanted);
  bool closest(IGeometry* geometry, LineSearch::Wanted wanted, const Answer& answer);
  void setReach(IEnvelope* extent);
  bool writesRows() const { return rows.isOpen() && !closestOnly; }

  // Set by Create() before any feature comes, since they decide where boxes go and what a key
  // means.
  bool keepsGeometries = false, splitsLines = false, closestOnly = false;
  std::int32_t count = 0;
  StoredPieces pieces;
  ComPtr<ISpatialReference> reference;  // of the first feature
  // A step of 0 means that both have to be worked out by setReach().
  double step = 0, farthest = 0;        // of searches without a distance
  double lastDistance = 0;              // that one of them needed
  NearTable rows{NearTable::Columns::plain};

 private:
  struct Late {
    WKSEnvelope box;
    std::int32_t key;
  };

  struct TreePiece {
    std::int32_t key;
    std::uint32_t rank;    // in the order of the feature ids
    bool isFirst = false;  // nobody counts
  };
  // Flipping the top bit makes unsigned order follow signed order: -1 becomes 0x7FFFFFFF and 0
  // becomes 0x80000000, so -1 still comes first. The same flip leads back to the id.
  static constexpr std::uint32_t rankOf(std::int32_t id) {
    return static_cast<std::uint32_t>(id) ^ 0x80000000;
  }

  void addBox(std::int32_t id, std::int32_t key, const WKSEnvelope& box);
  void searchTree(LineSearch& search);

  // For searches that write no rows: it finds the nearest at once, however unevenly features are spread. Rows
  // come in the order of the bins.
  Geometry_index::Paging_quad_tree<Box<2>, TreePiece> tree_;
  std::shared_ptr<store::RandomFile> file_;
  std::optional<BinIndexBuilder> builder_;
  std::optional<BinIndex2> bins_;
  bool finished_ = false;
  std::vector<Late> late_;  // added after finishing
  WKSEnvelope lateExtent_, dataExtent_;
};

void LineIndex::Impl::create(std::int32_t value, const WKSEnvelope& extent) {
  // The tree needs no file and no bins, so the value and the extent are not used in this case.
  if (closestOnly) return;
  file_ = Geometry_index::namelessFile();
  builder_.emplace(file_, value, extent);
}

// The ids in the bin index are one more than the keys.
void LineIndex::Impl::addBox(std::int32_t id, std::int32_t key, const WKSEnvelope& box) {
  step = 0;  // the next search without a distance finds out again how far to go
  // Has to be tested first: after finishing, the tree is built and the builder is gone, so neither
  // can take another box.
  if (finished_) {
    late_.push_back({box, key});
    lateExtent_.Union(box);
  } else if (closestOnly) {
    tree_.add(PlanarMetric().boxOf({{box.XMin, box.YMin}, {box.XMax, box.YMax}}), {key, rankOf(id)});
  } else if (builder_) {
    builder_->AddFeature(key + 1, box);
  } else {
    throw Failure{E_FAIL, L"The index has to be created before features are added."};
  }
}

void LineIndex::Impl::add(std::int32_t id, IGeometry* geometry, std::int32_t& key) {
  // Counted before any test, so empty geometries and kinds that are refused are in the count too.
  ++count;
  const Shape* const shape = shapeOf(geometry);
  if (!shape) throw Failure{E_INVALIDARG, L"Geometries of this kind cannot be indexed."};
  if (!reference) geometry->get_SpatialReference(reference.out());
  key = id;
  // Such a feature succeeds with its own id as key but gets no box, so no search comes upon it.
  if (shape->isEmpty() || !PlanarMetric().takes(*shape)) return;
  dataExtent_.Union(shape->extent());
  // Lines are taken apart only for the tree, where each segment gets a tighter box than the whole
  // line would. Features added late stay whole, which keeps the list that every search may walk
  // through short.
  const bool isTakenApart = !finished_ && splitsLines && closestOnly && shape->hasParts() && !shape->isRing();
  if (!isTakenApart) {
    if (keepsGeometries) key = pieces.add(id, *shape);
    addBox(id, key, shape->extent());
    return;
  }
  // Starting with a part that cannot exist makes the first segment begin a new part.
  std::size_t vertex = 0, partBefore = SIZE_MAX;
  forEachPiece(*shape, [&](const Segment& segment, std::size_t part) {
    const std::size_t first = shape->parts[part].start;
    // Counts vertices within a part and jumps to its start when the part changes. For a part that
    // starts at 5 with a partEnd of 9, the segments get 5, 6 and 7; 5 is marked as the first and 7
    // as the last, because 7 + 2 reaches 9.
    vertex = part == std::exchange(partBefore, part) ? vertex + 1 : first;
    // Each segment gets a key of its own and overwrites the one before, so the caller is left with
    // that of the last segment.
    if (keepsGeometries) key = pieces.add(id, segment, vertex == first, vertex + 2 >= shape->partEnd(part));
    addBox(id, key, StoredPieces::Piece{.featureId = id, .isSegment = true, .segment = segment}.box());
  });
}

void LineIndex::Impl::finish() {
  // From here on new features go to the late list.
  finished_ = true;
  Geometry_index::Uncancelled tracker;
  tree_.build(tracker);
  if (!builder_) return;
  builder_->Finish();
  // The builder has to be done with the file and gone before the bins are opened on it.
  builder_.reset();
  bins_.emplace(file_);
  file_.reset();
}

// Walks the tree from the nearest box outwards. Every piece that is measured can lower the
// search's limit, so the reach is worked out again after each one and the walk can end early.
void LineIndex::Impl::searchTree(LineSearch& search) {
  const PlanarMetric metric;
  double reach = metric.reachOf(search.limit());
  const auto isLost = [&](double gap, std::uint64_t rank) {
    return search.isLost(gap, static_cast<std::int32_t>(rank ^ 0x80000000));
  };
  const auto consider = [&](const auto& entry, double gap) {
    // A piece that cannot win any more is passed over without measuring it; true lets the walk go
    // on to the next.
    if (isLost(gap, entry.piece.rank)) return true;
    const bool goesOn = search.consider(entry.piece.key);
    reach = metric.reachOf(search.limit());
    return goesOn;
  };
  tree_.nearestFirst(search.extent(), reach, consider, isLost);
}

// Each box was put into just one of the three stores, so all of them are asked, whichever way the
// index was made. Rows are begun before the first candidate and finished after the last.
LineSearch LineIndex::Impl::search(LineQuery& query, const LineSearch::Wanted& wanted) {
  LineSearch search(query, pieces, wanted);
  WKSEnvelope window = query.shape().extent();
  window.Expand(wanted.distance, wanted.distance, false);
  if (wanted.rows) wanted.rows->begin();
  searchTree(search);
  if (bins_) bins_->Search(window, [&](std::int32_t id) { return search.consider(id - 1); });
  // The common extent spares most queries the walk through the list, which is otherwise looked at
  // one by one.
  if (!window.Disjoint(lateExtent_)) {
    for (const Late& late : late_) {
      if (!window.Disjoint(late.box) && !search.consider(late.key)) break;
    }
  }
  if (!wanted.rows) return search;
  // The caller will come back with a larger radius, so nothing is written yet. The fresh search
  // has found nothing, and that is what makes the loop in SearchClosest() go on.
  if (wanted.goesOn && !wanted.rows->isFull()) return LineSearch(query, pieces, wanted);
  lastDistance = wanted.rows->farthestKept();
  wanted.rows->finish(wanted.inputId);
  return search;
}

// The answers are cleared first, so after false the caller finds no point, an id of -1 and zeros
// instead of leftovers.
bool LineIndex::Impl::closest(IGeometry* geometry, LineSearch::Wanted wanted, const Answer& answer) {
  *answer.point = nullptr;
  *answer.id = -1;
  *answer.x = *answer.y = *answer.distance = *answer.halfSize = 0;
  const Shape* const shape = shapeOf(geometry);
  if (!keepsGeometries || !shape || shape->isEmpty()) return false;
  return indexCall([&] {
    LineQuery from(*shape);
    // A box pass only measures how far to go, so it must not write rows.
    if (!wanted.isBoxPass && writesRows()) wanted.rows = &rows;
    const LineSearch found = search(from, wanted);
    if (!found.hasFound()) return false;
    const LineSearch::Match& best = found.best();
    // Only half the longer side is answered here: 5 for a box of 10 by 4. The id and the point
    // stay cleared.
    if (wanted.isBoxPass) {
      *answer.halfSize = best.box.MaxDimension() / 2;
      return true;
    }
    *answer.id = best.id;
    *answer.x = best.onFeature.X;
    *answer.y = best.onFeature.Y;
    *answer.distance = best.distance;
    // A query that is a point is answered by a copy of itself. For other queries a point is made
    // where they come closest to the feature, in the query's own reference.
    ComPtr<ISpatialReference> system;
    geometry->get_SpatialReference(system.out());
    *answer.point = from.isPoint() ? cloneOf(ComPtr<IPoint>(query<IPoint>(geometry))).detach()
                                   : makePoint(best.onQuery.X, best.onQuery.Y, system.get()).detach();
    return true;
  });
}

// Works out how searches without a distance grow. An extent of 300 by 400 has a diagonal of 500,
// which gives steps of 2.5 and a farthest radius of 502.5. The given extent is merged into that of
// the data for good, so it counts in later calls too.
void LineIndex::Impl::setReach(IEnvelope* extent) {
  constexpr double kSteps = 200;
  ComPtr<ISpatialReference> system = reference;
  if (!system && extent) query<IGeometry>(extent)->get_SpatialReference(system.out());
  const double tolerance = GetMinClusterTolerance(system.get());
  dataExtent_.Union(envelopeOf(extent));
  const double diagonal = std::hypot(dataExtent_.Width(), dataExtent_.Height());
  // When all the data lies within the tolerance, as with a single point, the diagonal may be 0;
  // the tolerance then keeps the step from vanishing.
  step = tolerance > diagonal ? tolerance : diagonal / kSteps;
  farthest = tolerance > diagonal ? 2 * tolerance : diagonal + step;
}

LineIndex::LineIndex() : impl_(std::make_unique<Impl>()) {}
LineIndex::~LineIndex() = default;

bool LineIndex::Create(std::int32_t value, bool keepGeometries, bool splitLines, IEnvelope* extent,
                       bool closestOnly) {
  // The flags come before create(), which looks at closestOnly.
  impl_->keepsGeometries = keepGeometries;
  impl_->splitsLines = splitLines;
  impl_->closestOnly = closestOnly;
  indexCall([&] { impl_->create(value, envelopeOf(extent)); });
  return true;
}

bool LineIndex::AddFeature(std::int32_t id, IGeometry* geometry) {
  std::int32_t key = 0;
  return AddFeatureEx(id, geometry, &key);
}

// Failures are answered with false, and then `key` is left untouched. It may be null.
bool LineIndex::AddFeatureEx(std::int32_t id, IGeometry* geometry, std::int32_t* key) {
  std::int32_t made = id;
  if (FAILED(answer([&] { impl_->add(id, geometry, made); }))) return false;
  if (key) *key = made;
  return true;
}

void LineIndex::FinishAdding() {
  indexCall([&] { impl_->finish(); });
}
std::int32_t LineIndex::GetCount() const { return impl_->count; }
void LineIndex::AddInputExtent(IEnvelope* extent) {
  indexCall([&] { impl_->setReach(extent); });
}

// An unknown key gives false and comes back as the feature id, which is right for an index that
// keeps no geometries. A segment fills the four numbers and leaves the geometry null, a whole
// feature does the reverse, so `segment` needs room for four.
bool LineIndex::GetGeometry(std::int32_t key, IGeometry** geometry, std::int32_t* featureId,
                            double* segment) {
  return indexCall([&] {
    *geometry = nullptr;
    *featureId = key;
    const StoredPieces::Piece* const piece = impl_->pieces.find(key);
    if (!piece) return false;
    *featureId = piece->featureId;
    if (piece->isSegment) {
      const Segment& ends = piece->segment;
      segment[0] = ends.from.X, segment[1] = ends.from.Y, segment[2] = ends.to.X, segment[3] = ends.to.Y;
    } else {
      *geometry = makeGeometry(impl_->pieces.shapeOf(*piece), impl_->reference.get()).detach();
    }
    return true;
  });
}

bool LineIndex::SearchClosest2(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId,
                               double distance, bool boxPass, double* halfSize, IPoint** point,
                               std::int32_t* nearId, double* nearX, double* nearY, double* nearDistance) {
  return impl_->closest(
      geometry, {.distance = distance, .inputId = inputId, .excludedId = excludedId, .isBoxPass = boxPass},
      {point, nearId, nearX, nearY, nearDistance, halfSize});
}

bool LineIndex::SearchClosest(IGeometry* geometry, std::int32_t inputId, std::int32_t excludedId,
                              double distance, bool adaptive, IPoint** point, std::int32_t* nearId,
                              double* nearX, double* nearY, double* nearDistance) {
  double halfSize = 0;
  LineSearch::Wanted wanted{.inputId = inputId, .excludedId = excludedId};
  const auto search = [&](double radius, bool boxPass) {
    wanted.distance = radius, wanted.isBoxPass = boxPass;
    return impl_->closest(geometry, wanted, {point, nearId, nearX, nearY, nearDistance, &halfSize});
  };
  // Only a negative distance together with `adaptive` starts the widening below; otherwise there
  // is a single search.
  if (distance >= 0 || !adaptive) return search(distance, false);
  // Also happens again after features were added, since each new box sets the step back to 0.
  if (impl_->step == 0) AddInputExtent(nullptr);
  const double step = impl_->step, farthest = impl_->farthest;

  // What is found within a radius is the nearest of all. Neighbours of a query have theirs about as far away.
  if (!impl_->writesRows() || impl_->rows.keepsNearest()) {
    // Starts at twice the distance needed last. With a step of 2.5 and a farthest radius of 502.5,
    // a last distance of 3 gives radii of 6, 12, 24 and so on. The lower bound matters for the
    // first search: from 0, doubling would never get anywhere.
    double radius = std::clamp(2 * impl_->lastDistance, step / 64, farthest);
    wanted.goesOn = radius < farthest;
    while (!search(radius, false)) {
      if (!wanted.goesOn) return false;
      // The radius lands exactly on the farthest one: 400 is followed by 502.5, not 800. That
      // turns goesOn off, so the last search writes what rows it has and the loop ends.
      radius = std::min(2 * radius, farthest);
      wanted.goesOn = radius < farthest;
    }
    // When rows are written, search() has noted the distance already.
    if (!impl_->writesRows()) impl_->lastDistance = *nearDistance;
    return true;
  }
  // Of all rows those are written that the radius holds: it grows in steps until something lies in it, and then
  // by half the size of that.
  constexpr int kMostSteps = 202;
  double radius = step;
  // The farthest radius is about 201 steps, so as a rule the radius ends the loop before the count
  // does.
  for (int i = 0; i < kMostSteps && farthest >= radius; ++i, radius += step) {
    // The box pass fills halfSize, which is read for the second radius before that search clears
    // it. With a radius of 5 and a box of 10 by 4, the rows are taken from within 10.
    if (search(radius, true) && search(radius + halfSize, false)) return true;
  }
  return false;
}

bool LineIndex::SnapClosest(IPoint* point, std::int32_t inputId, std::int32_t excludedId, double tolerance,
                            std::int32_t snapType, double* x, double* y) {
  const auto geometry = query<IGeometry>(point);
  const Shape* const shape = shapeOf(geometry.get());
  if (!impl_->keepsGeometries || !shape || shape->isEmpty()) return false;
  return indexCall([&] {
    // Snapping ends the output of rows, for the searches that follow as well.
    impl_->rows.close();
    LineQuery from(*shape);
    LineSearch search = impl_->search(from, {tolerance, inputId, excludedId, snapType});
    search.finish();
    // When nothing is near enough, the caller's coordinates stay as they were.
    if (search.hasFound()) *x = search.best().onFeature.X, *y = search.best().onFeature.Y;
    return search.hasFound();
  });
}

std::int32_t LineIndex::Search(IGeometry* geometry, std::int32_t id, double distance, IFIDSet** result) {
  *result = nullptr;
  // Without geometries there is no set at all, just null and 0; an empty query still gets an empty
  // set.
  if (!impl_->keepsGeometries) return 0;
  return indexCall([&] {
    const auto ids = create<IFIDSet>(CLSID_FIDSet);
    const Shape* const shape = shapeOf(geometry);
    if (shape && !shape->isEmpty()) {
      LineQuery from(*shape);
      // The id serves as both the input and the one to leave out, so a feature does not find
      // itself.
      LineSearch::Wanted wanted{distance, id, id};
      wanted.ids = ids.get();
      impl_->search(from, wanted);
    }
    std::int32_t count = 0;
    check(ids->Count(&count));
    *result = ComPtr<IFIDSet>(ids).detach();
    return count;
  });
}

// Once the table is open, closest searches write rows on their own, unless the index was created
// for the closest only.
void LineIndex::SetOutputTable(ITable* table, const wchar_t* nearClassName, double angleMinDistance,
                               std::int32_t matchesPerInput, std::int32_t commitInterval) {
  indexCall([&] {
    impl_->rows.open({table, nearClassName, angleMinDistance, matchesPerInput, commitInterval});
  });
}

void LineIndex::SetIds(const RowNumbers* inputs, const RowNumbers* features) {
  impl_->rows.setIds(inputs, features);
}

// The caller brings the angle, and the match has no input point.
void LineIndex::AddMatchedToOutputTableEx(std::int32_t inputId, std::int32_t nearId, double distance,
                                          double angle, double x, double y) {
  indexCall([&] { impl_->rows.write(inputId, {distance, nearId, {x, y}}, angle); });
}

void LineIndex::AddMatchedToOutputTable(IPoint* inputPoint, std::int32_t inputId, std::int32_t nearId,
                                        double distance, IPoint* nearPoint) {
  indexCall([&] { impl_->rows.write(inputId, matchOf(distance, nearId, nearPoint, inputPoint)); });
}

void LineIndex::AddMatchedPoint(double distance, std::int32_t inputId, std::int32_t nearId, IPoint* nearPoint,
                                IPoint* inputPoint) {
  indexCall([&] { impl_->rows.offer(inputId, matchOf(distance, nearId, nearPoint, inputPoint)); });
}

std::int32_t LineIndex::GetNumberOfMatched() const { return impl_->rows.rowsWritten(); }

}  // namespace qiro
