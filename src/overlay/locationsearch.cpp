/*
 * Joins two sets of features in two stages: boxes and coarse polygon grids settle or drop what
 * they can, and exact tests decide the rest. The selecting side is read first into parallel lists
 * with an index over its boxes; the input side then streams past, and what stays open waits in a
 * load with its candidate pairs. A load is tested in rounds, which ask the index for more
 * candidates until its inputs are selected or have none left. Candidates and index refer to
 * features by position, so the lists must keep their order once the index is built.
 */
#include "src/overlay/locationsearch.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "platform/text/errortext.h"

namespace qiro {
namespace {

// Texts of the string table.
constexpr int kReadingSelecting = 5201, kProjectingSelecting = 5202, kReadingInput = 5203,
              kProjectingInput = 5204, kFinalSelection = 5205;

// Sorts `rows` and gives all lists the same order.
template <class... Lists>
void sortByRows(std::vector<RowNumber>& rows, Lists&... lists) {
  if (std::ranges::is_sorted(rows)) return;
  // Positions are sorted in place of the rows, so that one order serves all lists: rows 7, 3, 5
  // give the order 1, 2, 0.
  std::vector<std::uint32_t> order(rows.size());
  std::iota(order.begin(), order.end(), 0U);
  std::ranges::sort(order, {}, [&](std::uint32_t i) { return rows[i]; });
  const auto arrange = [&](auto& list) {
    std::decay_t<decltype(list)> arranged;
    arranged.reserve(list.size());
    for (const std::uint32_t i : order) arranged.push_back(std::move(list[i]));
    list = std::move(arranged);
  };
  (arrange(lists), ...);
  arrange(rows);
}

// A shape that no repair makes comparable takes no part: false, and its side names it.
bool isPossible(LocationSide& side, RowNumber row, auto step) {
  // Only E_FAIL is put down to the shape; any other result goes to check(), so a failure of
  // another kind does not pass for a damaged feature.
  const HRESULT result = answer(step);
  if (result != E_FAIL) return check(result), true;
  side.leaveOut(row, std::wstring(takeErrorText().view()));
  return false;
}

}  // namespace

LocationSearch::LocationSearch(LocationSide& input, LocationSide& selecting, const Relationship& relationship,
                               const WKSEnvelope& area, LocationProgress& progress,
                               const LocationLimits& limits)
    : input_(input),
      selecting_(selecting),
      relationship_(relationship),
      area_(area),
      progress_(progress),
      limits_(limits),
      heldShapes_(limits.held),
      loadShapes_(limits.load) {
  // Centres are found once and are points from then on.
  ofCentres_ = relationship.method == LocationMethod::haveTheirCenterIn;
  // The two calls below derive from the changed method, so this has to come before them.
  if (ofCentres_) relationship_.method = LocationMethod::intersect;
  surroundings_ = surroundingsOf(relationship_);
  converse_ = converseOf(relationship_);
}

// As far as the relationship reaches from a box.
WKSEnvelope LocationSearch::reachOf(WKSEnvelope box) const {
  // A negative distance does not shrink the box: with a tolerance of 0.01, a distance of -5 widens
  // it by 0.01 on each side, and 5 by 5.01.
  const double reach = std::max(relationship_.distance, 0.0) + relationship_.tolerance;
  box.Expand(reach, reach, false);
  return box;
}

void LocationSearch::run(bool allPairs) {
  allPairs_ = allPairs;
  readSelecting();
  tree_.emplace(boxes_);
  if (tree_->all().IsEmpty()) return;
  WKSEnvelope reach = reachOf(tree_->all());
  if (!area_.IsEmpty()) reach.Intersect(area_);
  // To find() an empty area means everywhere, so a reach that misses the area must end here, or
  // the whole input would be read.
  if (reach.IsEmpty()) return;

  const PolygonGrid picture = pictureSelecting();
  progress_.start(input_.isProjected() ? kProjectingInput : kReadingInput,
                  progress_.isShown() ? input_.count() : 0);
  input_.find(reach);
  while (input_.next()) {
    progress_.step();
    if (!area_.IsEmpty() && area_.Disjoint(input_.box())) continue;
    // The answer is a position in rows_ or one of two marks. Only undecided inputs go on to
    // load(); the others are paired or dropped here.
    const std::uint32_t polygon = picture.around(reachOf(input_.box()));
    if (polygon == PolygonGrid::kUndecided) {
      load({input_.box(), input_.number()});
    } else if (polygon != PolygonGrid::kNone && surroundings_.inside) {
      pairs_.push_back({input_.number(), rows_[polygon]});
    }
    if (loadShapes_.points() >= limits_.load || candidates_.size() >= limits_.load) testLoad();
  }
  testLoad();
  std::ranges::sort(pairs_);
}

// Walks the index from its start each time and skips the boxes asked about before, so the index
// must visit them in the same order for the same box. Without allPairs_ the first call collects up
// to 8 positions, the second up to 64. The box that finds the list full is not counted as asked,
// so the next call begins with it.
void LocationSearch::meet(Input& input) {
  met_.clear();
  std::uint32_t passed = 0;
  // visit() answers true when nothing stopped it, that is, when no box is left to ask about.
  input.isDone = tree_->visit(reachOf(input.box), [&](std::uint32_t i) {
    if (passed++ < input.asked) return true;
    if (!allPairs_ && met_.size() == input.most) return false;
    ++input.asked;
    if (!mayRelate(input.box, boxes_[i])) return true;
    if (!isSurelyNear(input.box, boxes_[i])) return met_.push_back(i), true;
    input.selected = true;
    pairs_.push_back({input.row, rows_[i]});
    return false;
  });
  input.most *= 8;
}

void LocationSearch::load(Input input) {
  if (ofCentres_) {
    if (tree_->visit(reachOf(input.box), [](std::uint32_t) { return false; }) || !input_.hasShape()) return;
    inputShape_ = centreOf(input_.shape());
    input.box = inputShape_.extent();
  }
  meet(input);
  if (input.selected || met_.empty() || !input_.hasShape()) return;
  // This is the number that the input gets when it is added below; load_ and loadShapes_ must grow
  // together for it to fit both.
  for (const std::uint32_t i : met_) candidates_.push_back({i, static_cast<std::uint32_t>(load_.size())});
  if (load_.size() == ShapePool::kMany) load_.reserve(limits_.load);  // as the pool does
  load_.push_back(input);
  loadShapes_.add(ofCentres_ ? inputShape_ : input_.shape());
}

void LocationSearch::readSelecting() {
  WKSEnvelope area = reachOf(input_.extent());
  if (area.IsEmpty()) return;
  if (!area_.IsEmpty()) area.Intersect(area_);
  if (area.IsEmpty()) return;
  progress_.start(selecting_.isProjected() ? kProjectingSelecting : kReadingSelecting,
                  progress_.isShown() ? selecting_.count() : 0);
  selecting_.find(area);
  while (selecting_.next()) {
    progress_.step();
    if (!area_.IsEmpty() && area_.Disjoint(selecting_.box())) continue;
    // Asked before adding, so the last shape held may go past the limit; after it only boxes are
    // kept. The shapes not held are checked when testCandidates() reads them.
    const bool fits = heldShapes_.points() < limits_.held;
    if (fits && !selecting_.hasShape()) continue;
    rows_.push_back(selecting_.number());
    boxes_.push_back(selecting_.box());
    shapes_.push_back(fits ? heldShapes_.add(selecting_.shape()) : kNotHeld);
  }
  // Has to happen before the index is built on these positions; testCandidates() also needs rows_
  // ascending for its lower_bound().
  sortByRows(rows_, boxes_, shapes_);
}

PolygonGrid LocationSearch::pictureSelecting() {
  if (!surroundings_.tell || selecting_.type() != qiroGeometryPolygon) return {};
  WKSEnvelope all;
  for (const WKSEnvelope& box : boxes_) all.Union(box);
  PolygonGrid picture(all, boxes_.size());
  for (std::uint32_t i = 0; i < boxes_.size(); ++i) {
    if (shapes_[i] == kNotHeld) {
      picture.addUnknown(boxes_[i]);
    } else {
      heldShapes_.read(shapes_[i], selectingShape_);
      picture.add(i, selectingShape_);
    }
  }
  return picture;
}

PolygonGrid LocationSearch::pictureLoad() {
  if (!surroundings_.tell || ofCentres_ || input_.type() != qiroGeometryPolygon) return {};
  // The grid will be asked about selecting boxes, so it spans these and not the inputs.
  WKSEnvelope all;
  for (const Candidate& candidate : candidates_) all.Union(boxes_[candidate.selecting]);
  PolygonGrid picture(all, load_.size());
  for (std::uint32_t i = 0; i < load_.size(); ++i) {
    loadShapes_.read(i, inputShape_);
    picture.add(i, inputShape_);
  }
  return picture;
}

// A shape touches every side of its box. So two are no farther apart than the ends of any two sides are.
bool LocationSearch::isSurelyNear(const WKSEnvelope& input, const WKSEnvelope& selecting) const {
  const bool counts = !allPairs_ && relationship_.method == LocationMethod::intersect &&
                      relationship_.distance >= 0 && relationship_.heightUnit == 0;
  if (!counts || (relationship_.distance == 0 && input.MaxDimension() + selecting.MaxDimension() > 0))
    return false;
  const auto cornerOf = [](const WKSEnvelope& box, int i) {
    // Corners run around the box, so i and i + 1, with 0 after 3, are the ends of one side.
    return WKSPoint{i == 1 || i == 2 ? box.XMax : box.XMin, i >= 2 ? box.YMax : box.YMin};
  };
  std::array<std::array<double, 4>, 4> squares;
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) {
      const WKSPoint way = cornerOf(input, i) - cornerOf(selecting, k);
      squares[i][k] = way.X * way.X + way.Y * way.Y;
    }
  }
  const double enough = relationship_.distance * relationship_.distance;
  for (int i = 0; i < 4; ++i) {
    for (int k = 0; k < 4; ++k) {
      const int a = (i + 1) % 4, b = (k + 1) % 4;
      // Points on two sides are never farther apart than the farthest ends. With distance 10,
      // boxes from 0,0 to 1,1 and from 5,0 to 6,1 have facing sides with squares of 16 and 17,
      // below 100, so they are near.
      if (std::max({squares[i][k], squares[i][b], squares[a][k], squares[a][b]}) <= enough) return true;
    }
  }
  return false;
}

// What the boxes rule out already.
bool LocationSearch::mayRelate(const WKSEnvelope& input, const WKSEnvelope& selecting) const {
  // The outer box is widened first, so that an inner one sticking out by no more than the
  // tolerance is not ruled out.
  const auto holds = [&](const WKSEnvelope& outer, const WKSEnvelope& inner) {
    return reachOf(outer).Contains(inner);
  };
  if (relationship_.distance < 0) return true;  // of the selecting box not all counts
  switch (relationship_.method) {
    case LocationMethod::contains:
    case LocationMethod::completelyContains:
    case LocationMethod::containsClementini:
      return holds(input, selecting);
    case LocationMethod::within:
    case LocationMethod::completelyWithin:
    case LocationMethod::withinClementini:
      return holds(selecting, input);
    case LocationMethod::identical:
      return holds(input, selecting) && holds(selecting, input);
    default:
      return true;
  }
}

void LocationSearch::testLoad() {
  if (candidates_.empty()) return load_.clear(), loadShapes_.clear();
  const LocationProgress::Work reading = progress_.current();
  PolygonGrid picture = pictureLoad();
  while (!candidates_.empty()) {
    testCandidates(picture);
    // The grid spans the selecting boxes of the first round only; later rounds bring others and do
    // without it.
    picture = {};
    candidates_.clear();
    for (std::uint32_t i = 0; i < load_.size(); ++i) {
      if (load_[i].selected || load_[i].isDone) continue;
      // meet() finds nothing only when it selects the input or has no boxes left, so the outer
      // loop can end once there are no candidates.
      meet(load_[i]);
      if (load_[i].selected) continue;
      for (const std::uint32_t selecting : met_) candidates_.push_back({selecting, i});
    }
  }
  load_.clear(), loadShapes_.clear();
  progress_.resume(reading);
}

void LocationSearch::testCandidates(const PolygonGrid& picture) {
  // Brings the candidates of one selecting feature together, so that its shape is made ready once
  // for all of them; equal_range() below relies on it too.
  std::ranges::sort(candidates_, {},
                    [](const Candidate& each) { return std::pair(each.selecting, each.input); });
  progress_.start(kFinalSelection, static_cast<std::int32_t>(candidates_.size()));
  std::vector<RowNumber> toRead;
  for (auto from = candidates_.cbegin(), to = from; from != candidates_.cend(); from = to) {
    const std::uint32_t selecting = from->selecting;
    while (to != candidates_.cend() && to->selecting == selecting) ++to;
    // The roles are turned here: the grid holds the inputs, and the answer is a position in load_.
    const std::uint32_t polygon = picture.around(reachOf(boxes_[selecting]));
    if (polygon != PolygonGrid::kUndecided) {
      if (polygon != PolygonGrid::kNone && surroundings_.around) {
        load_[polygon].selected = true;
        pairs_.push_back({load_[polygon].row, rows_[selecting]});
      }
    } else if (shapes_[selecting] == kNotHeld) {
      toRead.push_back(rows_[selecting]);
    } else {
      heldShapes_.read(shapes_[selecting], selectingShape_);
      test(selectingShape_, {from, to});
    }
  }
  if (!toRead.empty()) selecting_.find(toRead);
  while (!toRead.empty() && selecting_.next()) {
    const auto place = std::ranges::lower_bound(rows_, selecting_.number());
    const auto selecting = static_cast<std::uint32_t>(place - rows_.begin());
    const auto [from, to] = std::ranges::equal_range(candidates_, selecting, {}, &Candidate::selecting);
    if (from != to && selecting_.hasShape()) test(selecting_.shape(), {from, to});
  }
  testLarge();
}

// To make a shape ready costs as much as it is large, so it is done once for each large one.
bool LocationSearch::isLarge(const Candidate& candidate) const {
  // An input of 5000 points is large against a held shape of 200, but not against one of 6000. The
  // selecting shape must be held because testLarge() reads it from the pool.
  constexpr std::size_t kLarge = 1000;
  const std::size_t points = loadShapes_.points(candidate.input);
  const std::uint32_t selecting = shapes_[candidate.selecting];
  return converse_ && points > kLarge && selecting != kNotHeld && points > heldShapes_.points(selecting);
}

void LocationSearch::test(const Shape& selecting, std::span<const Candidate> candidates) {
  const RowNumber selectingRow = rows_[candidates.front().selecting];
  // Made ready at the first candidate that needs it, so not at all when each is large or already
  // selected.
  std::optional<SelectingShape> shape;
  for (const Candidate& candidate : candidates) {
    if (isLarge(candidate)) {
      large_.push_back(candidate);
      continue;
    }
    progress_.step();
    Input& input = load_[candidate.input];
    if (input.selected && !allPairs_) continue;
    if (!shape && !isPossible(selecting_, selectingRow, [&] { shape.emplace(selecting, relationship_); }))
      return;
    loadShapes_.read(candidate.input, inputShape_);
    bool isSelected = false;
    // A failure leaves isSelected false and costs this one pair; the loop goes on.
    isPossible(input_, input.row, [&] { isSelected = shape->selects(inputShape_); });
    if (!isSelected) continue;
    input.selected = true;
    pairs_.push_back({input.row, selectingRow});
  }
}

void LocationSearch::testLarge() {
  std::ranges::stable_sort(large_, {}, &Candidate::input);
  std::optional<SelectingShape> shape;
  std::uint32_t ready = kNotHeld;  // of the load
  for (const Candidate& candidate : large_) {
    progress_.step();
    Input& input = load_[candidate.input];
    if (input.selected && !allPairs_) continue;
    // The number changes even when the shape cannot be made ready, so a damaged input is not tried
    // again for each of its candidates.
    if (std::exchange(ready, candidate.input) != candidate.input) {
      shape.reset();
      loadShapes_.read(candidate.input, inputShape_);
      // The input stands in for the selecting shape, hence the converse relationship; the pair is
      // still noted with the input first.
      isPossible(input_, input.row, [&] { shape.emplace(inputShape_, *converse_); });
    }
    if (!shape) continue;
    heldShapes_.read(shapes_[candidate.selecting], selectingShape_);
    bool isSelected = false;
    const RowNumber selectingRow = rows_[candidate.selecting];
    isPossible(selecting_, selectingRow, [&] { isSelected = shape->selects(selectingShape_); });
    if (!isSelected) continue;
    input.selected = true;
    pairs_.push_back({input.row, selectingRow});
  }
  large_.clear();
}

}  // namespace qiro
