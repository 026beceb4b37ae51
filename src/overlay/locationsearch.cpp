#include "src/overlay/locationsearch.h"

#include <algorithm>
#include <numeric>

namespace qiro {
namespace {

// Texts of the string table.
constexpr int kReadingSelecting = 5201, kProjectingSelecting = 5202, kReadingInput = 5203,
              kProjectingInput = 5204, kFinalSelection = 5205;

// Sorts `ids` and gives all lists the same order.
template <class... Lists>
void sortByIds(std::vector<std::int32_t>& ids, Lists&... lists) {
  if (std::ranges::is_sorted(ids)) return;
  std::vector<std::uint32_t> order(ids.size());
  std::iota(order.begin(), order.end(), 0U);
  std::ranges::sort(order, {}, [&](std::uint32_t i) { return ids[i]; });
  const auto arrange = [&](auto& list) {
    std::decay_t<decltype(list)> arranged;
    arranged.reserve(list.size());
    for (const std::uint32_t i : order) arranged.push_back(std::move(list[i]));
    list = std::move(arranged);
  };
  (arrange(lists), ...);
  arrange(ids);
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
  if (ofCentres_) relationship_.method = LocationMethod::intersect;
  surroundings_ = surroundingsOf(relationship_);
}

// As far as the relationship reaches from a box.
WKSEnvelope LocationSearch::reachOf(WKSEnvelope box) const {
  const double reach = std::max(relationship_.distance, 0.0) + relationship_.tolerance;
  box.Expand(reach, reach, false);
  return box;
}

void LocationSearch::run(bool allPairs) {
  allPairs_ = allPairs;
  readSelecting();
  const BoxIndex tree(boxes_);
  if (tree.all().IsEmpty()) return;
  WKSEnvelope reach = reachOf(tree.all());
  if (!area_.IsEmpty()) reach.Intersect(area_);
  if (reach.IsEmpty()) return;

  const PolygonGrid picture = pictureSelecting();
  std::vector<std::uint32_t> met;
  progress_.start(input_.isProjected() ? kProjectingInput : kReadingInput,
                  progress_.isShown() ? input_.count() : 0);
  input_.find(reach);
  while (input_.next()) {
    progress_.step();
    if (!area_.IsEmpty() && area_.Disjoint(input_.box())) continue;
    const std::uint32_t polygon = picture.around(reachOf(input_.box()));
    if (polygon != PolygonGrid::kUndecided) {
      if (polygon != PolygonGrid::kNone && surroundings_.inside)
        pairs_.push_back({input_.id(), ids_[polygon]});
      continue;
    }
    tree.find(reachOf(input_.box()), met);
    std::erase_if(met, [&](std::uint32_t i) { return !mayRelate(input_.box(), boxes_[i]); });
    if (!met.empty()) load(met);
    if (loadShapes_.points() >= limits_.load || candidates_.size() >= limits_.load) testLoad();
  }
  testLoad();
  std::ranges::sort(pairs_);
}

void LocationSearch::load(std::vector<std::uint32_t>& met) {
  if (ofCentres_) {
    inputShape_ = centreOf(input_.shape());
    const WKSEnvelope reach = reachOf(inputShape_.extent());
    std::erase_if(met, [&](std::uint32_t i) { return reach.Disjoint(boxes_[i]); });
    if (met.empty()) return;
  }
  for (const std::uint32_t i : met) candidates_.push_back({i, static_cast<std::uint32_t>(load_.size())});
  load_.push_back({input_.id()});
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
    ids_.push_back(selecting_.id());
    boxes_.push_back(selecting_.box());
    const bool fits = heldShapes_.points() < limits_.held;
    shapes_.push_back(fits ? heldShapes_.add(selecting_.shape()) : kNotHeld);
  }
  sortByIds(ids_, boxes_, shapes_);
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
  WKSEnvelope all;
  for (const Candidate& candidate : candidates_) all.Union(boxes_[candidate.selecting]);
  PolygonGrid picture(all, load_.size());
  for (std::uint32_t i = 0; i < load_.size(); ++i) {
    loadShapes_.read(i, inputShape_);
    picture.add(i, inputShape_);
  }
  return picture;
}

// What the boxes rule out already.
bool LocationSearch::mayRelate(const WKSEnvelope& input, const WKSEnvelope& selecting) const {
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
  if (candidates_.empty()) return;
  std::ranges::sort(candidates_, {},
                    [](const Candidate& each) { return std::pair(each.selecting, each.input); });
  const LocationProgress::Work reading = progress_.current();
  progress_.start(kFinalSelection, static_cast<std::int32_t>(candidates_.size()));
  const PolygonGrid picture = pictureLoad();
  std::vector<std::int32_t> toRead;
  for (auto from = candidates_.cbegin(), to = from; from != candidates_.cend(); from = to) {
    const std::uint32_t selecting = from->selecting;
    while (to != candidates_.cend() && to->selecting == selecting) ++to;
    const std::uint32_t polygon = picture.around(reachOf(boxes_[selecting]));
    if (polygon != PolygonGrid::kUndecided) {
      if (polygon != PolygonGrid::kNone && surroundings_.around) {
        load_[polygon].selected = true;
        pairs_.push_back({load_[polygon].id, ids_[selecting]});
      }
    } else if (shapes_[selecting] == kNotHeld) {
      toRead.push_back(ids_[selecting]);
    } else {
      heldShapes_.read(shapes_[selecting], selectingShape_);
      test(selectingShape_, {from, to});
    }
  }
  if (!toRead.empty()) selecting_.find(toRead);
  while (!toRead.empty() && selecting_.next()) {
    const auto place = std::ranges::lower_bound(ids_, selecting_.id());
    const auto selecting = static_cast<std::uint32_t>(place - ids_.begin());
    const auto [from, to] = std::ranges::equal_range(candidates_, selecting, {}, &Candidate::selecting);
    if (from != to) test(selecting_.shape(), {from, to});
  }
  load_.clear(), loadShapes_.clear(), candidates_.clear();
  progress_.resume(reading);
}

void LocationSearch::test(const Shape& selecting, std::span<const Candidate> candidates) {
  const SelectingShape shape(selecting, relationship_);
  for (const Candidate& candidate : candidates) {
    progress_.step();
    Input& input = load_[candidate.input];
    if (input.selected && !allPairs_) continue;
    loadShapes_.read(candidate.input, inputShape_);
    if (!shape.selects(inputShape_)) continue;
    input.selected = true;
    pairs_.push_back({input.id, ids_[candidate.selecting]});
  }
}

}  // namespace qiro
