// What a process knows about the partitions: which can be used, which lie near each other, and how far they
// are. It decides what a process takes next.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {

using PartitionStatus = GPPartitionFunction::PartitionStatus;
enum class PartitionProblem { none, invalidShape, overlap };

struct PartitionInfo {
  PartitionStatus status = PartitionStatus::notProcessed;
  PartitionProblem problem = PartitionProblem::none;
  std::vector<std::int32_t> neighbours;                      // also such as are not in the set
  std::int32_t waitingNeighbours = 0, neighboursInWork = 0;  // of the set

  bool isUsable() const { return problem == PartitionProblem::none; }
  bool isWaiting() const { return isUsable() && status == PartitionStatus::notProcessed; }
  bool isFree() const { return isWaiting() && neighboursInWork == 0; }
};
using PartitionSet = std::map<std::int32_t, PartitionInfo>;  // by object id

// The partitions that the filter selects, with all their neighbours in the class. Throws.
PartitionSet buildPartitionSet(IFeatureClass* partitions, IQueryFilter* selection, double distance);

// The only way to change one: its neighbours count it.
void putStatus(PartitionSet& set, std::int32_t id, PartitionStatus status);
// The free partition with the most neighbours that wait, so that processes spread out; chance decides
// between equal ones.
std::optional<std::int32_t> selectPreferredPartition(const PartitionSet& set);

// A warning for each partition that cannot be used.
void reportPartitionProblems(const PartitionSet& set, IGPMessages* messages);
// How many partitions of the set nobody worked on, because of their shapes: the output lacks what lies in
// them.
void reportMissingPartitions(const PartitionSet& set, IGPMessages* messages);
// An error for each partition that could not be done; E_FAIL when there is one.
HRESULT reportFailedPartitions(const PartitionSet& set, IGPMessages* messages);

}  // namespace qiro
