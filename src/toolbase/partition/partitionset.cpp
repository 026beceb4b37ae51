/*
 * Works out which partitions a run covers, which lie near each other, and which cannot be used
 * because of their shapes. buildPartitionSet fills the set once; after that putStatus has to carry
 * each change of status, because it also keeps the neighbour counts that selectPreferredPartition
 * compares. The report functions read the finished set and turn problems and failures into
 * messages.
 */
#include "src/toolbase/partition/partitionset.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/boxindex.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/spatialreference.h"
#include "qiro/support/library.h"
#include "src/toolbase/partition/partitionshape.h"

namespace qiro {
namespace {

// A row as read, before it is known whether it belongs to the run. The geometry may be null, and
// isValid is then false.
struct Partition {
  std::int32_t id = 0;
  ComPtr<IGeometry> geometry;
  bool isValid = false;
};

// Gives 0 when there is no spatial reference or it has no precision; overlap then takes any common
// inside as an overlap.
double toleranceOf(IFeatureClass* partitions) {
  const auto dataset = query<IGeoDataset>(partitions);
  if (!dataset) throw Failure{E_FAIL, L"The partitions have no place on the map."};
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL precise = VARIANT_FALSE;
  double tolerance = 0;
  check(dataset->get_SpatialReference(reference.out()));
  if (reference) reference->HasXYPrecision(&precise);
  if (const auto holder = query<ISpatialReferenceTolerance>(reference); holder && precise)
    holder->get_XYTolerance(&tolerance);
  return tolerance;
}

// A simple polygon; it may have islands and holes.
bool isValidPartition(IGeometry* geometry) {
  VARIANT_BOOL empty = VARIANT_TRUE, simple = VARIANT_FALSE;
  auto type = qiroGeometryNull;
  if (!geometry || FAILED(geometry->IsEmpty(&empty)) || empty) return false;
  if (FAILED(geometry->get_GeometryType(&type)) || type != qiroGeometryPolygon) return false;
  const auto topology = query<ITopologicalOperator>(geometry);
  return topology && SUCCEEDED(topology->get_IsSimple(&simple)) && simple;
}

// The loop ends on any result but S_OK. The check after it tells the plain end of the rows from a
// failing cursor, which throws, so a partial read is not taken for a full one.
template <class Visit>
void forEachRow(IFeatureClass* partitions, IQueryFilter* filter, Visit visit) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  check(BuildCursor(query<ITable>(partitions).get(), filter, 3, nullptr, nullptr, cursor.out()));
  HRESULT result = S_OK;
  while ((result = cursor->NextRow(row.out())) == S_OK) {
    std::int32_t id = 0;
    check(row->get_OID(&id));
    visit(id, row.get());
  }
  check(result);
}

// As they are compared: an area across 180 degrees is the one that is meant.
std::vector<Partition> readAll(IFeatureClass* partitions) {
  std::vector<Partition> all;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(query<IFilterExtended>(filter)->put_FilterTolerance(kAsCompared));
  forEachRow(partitions, filter.get(), [&](std::int32_t id, IRow* row) {
    Partition partition{id, shapeIn(*query<IFeature>(row)), false};
    partition.isValid = isValidPartition(partition.geometry.get());
    all.push_back(std::move(partition));
  });
  return all;
}

// Envelopes are asked for when there is a shape that is not empty; other partitions keep the box
// as constructed, so that boxes and partitions share their indexes.
WKSEnvelope boxOf(const Partition& partition) {
  WKSEnvelope box;
  ComPtr<IEnvelope> envelope;
  if (partition.geometry && !shapeOf(partition.geometry.get())->isEmpty() &&
      SUCCEEDED(partition.geometry->get_Envelope(envelope.out())))
    envelope->QueryWKSCoords(&box);
  return box;
}

// Strict comparisons: boxes that merely share an edge, such as 0 to 10 and 10 to 20 in x, do not
// meet. This cheap test spares neighbours side by side the exact one.
bool insidesMeet(const WKSEnvelope& a, const WKSEnvelope& b) {
  return a.XMin < b.XMax && b.XMin < a.XMax && a.YMin < b.YMax && b.YMin < a.YMax;
}

// Whether their insides meet. What is thinner than the tolerance is a border that both share.
bool overlap(const PreparedShape& prepared, const Shape& a, const Shape& b, double tolerance) {
  // The T in first place asks that the two interiors intersect; the other eight places may be
  // anything.
  if (!prepared.relatedByPattern(b, "T********")) return false;
  // Shrinking takes the tolerance off each side. At 0.001 a common strip 0.0015 wide vanishes and
  // is no overlap, while one 0.01 wide leaves something and is.
  return tolerance <= 0 || !buffered(intersectionOf(a, b, 2), -tolerance).isEmpty();
}

}  // namespace

PartitionSet buildPartitionSet(IFeatureClass* partitions, IQueryFilter* selection, double distance) {
  const double tolerance = toleranceOf(partitions);
  // Neighbours are found even with a distance of 0: at a tolerance of 0.001 the reach is then 0.1,
  // enough to bridge small gaps between partitions that should touch.
  const double reach = std::max(distance, 100 * tolerance);
  // All rows are read even when there is a selection, so neighbours and overlaps outside the
  // selection are seen too.
  const std::vector<Partition> all = readAll(partitions);
  PartitionSet set;
  if (selection) {
    // Naming the key is enough to create an entry with default values.
    forEachRow(partitions, selection, [&](std::int32_t id, IRow*) { set[id]; });
  } else {
    for (const Partition& partition : all) set[partition.id];
  }

  std::vector<WKSEnvelope> boxes;
  for (const Partition& partition : all) boxes.push_back(boxOf(partition));
  const BoxIndex index(boxes);
  std::vector<std::uint32_t> found;
  for (std::size_t i = 0; i < all.size(); ++i) {
    const auto entry = set.find(all[i].id);
    if (entry == set.end()) continue;
    PartitionInfo& info = entry->second;
    if (!all[i].isValid) {
      info.problem = PartitionProblem::invalidShape;
      continue;
    }
    const Shape& shape = *shapeOf(all[i].geometry.get());
    const PreparedShape prepared(shape);
    const WKSEnvelope& box = boxes[i];
    found.clear();
    // The grown box gives candidates, the partition itself among them; isWithin then measures the
    // true distance between the shapes.
    index.find({box.XMin - reach, box.YMin - reach, box.XMax + reach, box.YMax + reach}, found);
    for (const std::uint32_t other : found) {
      if (other == i || !all[other].isValid) continue;
      const Shape& near = *shapeOf(all[other].geometry.get());
      if (!prepared.isWithin(near, reach)) continue;
      // An overlapping partition is still listed as a neighbour, and the search goes on after an
      // overlap, so the list is complete for valid shapes.
      info.neighbours.push_back(all[other].id);
      if (insidesMeet(box, boxes[other]) && overlap(prepared, shape, near, tolerance))
        info.problem = PartitionProblem::overlap;
    }
  }
  // Neighbours outside the set are not part of this run, so they stay in the list but do not count
  // as waiting.
  for (auto& [id, partition] : set)
    partition.waitingNeighbours = static_cast<std::int32_t>(
        std::ranges::count_if(partition.neighbours, [&](std::int32_t other) { return set.contains(other); }));
  return set;
}

// The id should be one of the set, since the lookup would otherwise create an entry. Counts of the
// neighbours change by the difference between old and new status, so setting the same status again
// changes nothing.
void putStatus(PartitionSet& set, std::int32_t id, PartitionStatus status) {
  PartitionInfo& partition = set[id];
  for (const std::int32_t other : partition.neighbours) {
    const auto neighbour = set.find(other);
    if (neighbour == set.end()) continue;
    const auto count = [&](PartitionStatus counted) {
      // From notProcessed to beingProcessed this gives 0 - 1 = -1 for the waiting count and 1 - 0
      // = +1 for the one in work.
      return (status == counted) - (partition.status == counted);
    };
    neighbour->second.waitingNeighbours += count(PartitionStatus::notProcessed);
    neighbour->second.neighboursInWork += count(PartitionStatus::beingProcessed);
  }
  // Stored last, because the differences above need the old status.
  partition.status = status;
}

// Takes a free partition with the most waiting neighbours, or nothing when none is free. With
// scores 2, 3, 3, 1 the first 3 replaces the 2, the second 3 takes over about half of the time,
// and the 1 is skipped. The chance in ties helps processes that look at the same set to choose
// differently.
std::optional<std::int32_t> selectPreferredPartition(const PartitionSet& set) {
  std::optional<std::int32_t> choice;
  // Below any count, so that a free partition without waiting neighbours can still be chosen.
  std::int32_t best = -1;
  for (const auto& [id, partition] : set) {
    const std::int32_t score = partition.waitingNeighbours;
    if (!partition.isFree() || score < best) continue;
    if (score > best || std::rand() > RAND_MAX / 2) choice = id;
    best = score;
  }
  return choice;
}

void reportPartitionProblems(const PartitionSet& set, IGPMessages* messages) {
  if (!messages) return;
  for (const auto& [id, partition] : set) {
    if (partition.isUsable()) continue;
    const int text = partition.problem == PartitionProblem::invalidShape ? 320 : 321;
    messages->AddWarning(String::formatted(String(text, resourceModule()), id));
  }
}

// One warning with the total, beside the one for each partition from reportPartitionProblems; it
// is left out when no partition is missing.
void reportMissingPartitions(const PartitionSet& set, IGPMessages* messages) {
  const auto missing = std::ranges::count_if(set, [](const auto& entry) { return !entry.second.isUsable(); });
  if (missing == 0 || !messages) return;
  messages->AddWarning(String::formatted(
      L"%d of %d partitions were left out because of their shapes: the output lacks what lies "
      L"in them.",
      static_cast<std::int32_t>(missing), static_cast<std::int32_t>(set.size())));
}

// Answers E_FAIL when at least one partition failed or ran out of memory, even without messages to
// write to. Those still notProcessed, as after a cancelled run, are not counted as failures.
HRESULT reportFailedPartitions(const PartitionSet& set, IGPMessages* messages) {
  HRESULT result = S_OK;
  for (const auto& [id, partition] : set) {
    const bool isOutOfMemory = partition.status == PartitionStatus::outOfMemory;
    if (!isOutOfMemory && partition.status != PartitionStatus::failed) continue;
    result = E_FAIL;
    const wchar_t* const text =
        isOutOfMemory ? L"There was not enough memory for partition %d." : L"Partition %d could not be done.";
    if (messages) messages->AddError(E_FAIL, String::formatted(text, id));
  }
  return result;
}

}  // namespace qiro
