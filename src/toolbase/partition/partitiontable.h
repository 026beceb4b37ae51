// The table that the processes of a run share: who does which partition, and how it ended.
//
// Each step is one transaction, so that two processes never choose by the same state. Whoever works on a
// partition holds a claim on it, which ends with its process: a partition in work without a claim was left by
// the dead. One process of a run, its keeper, gives such partitions back, and goes on until all are done.
// That is the process that began the run; when it is gone, another one takes its place.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "src/toolbase/partition/partitionset.h"

namespace qiro {

class PartitionTable {
 public:
  struct Pick {
    std::int32_t id = -1;  // none is free now
    ComPtr<IGeometry> shape;
    std::int32_t waiting = 0;  // with the one picked
    std::int32_t inWork = 0;   // of other processes
  };

  // All members throw.
  PartitionTable(IFeatureClass* partitions, IQueryFilter* selection);
  ~PartitionTable();
  PartitionTable(const PartitionTable&) = delete;
  PartitionTable& operator=(const PartitionTable&) = delete;

  // Whether other processes can work on it too: it has transactions, and no edits that others do not see.
  bool canBeShared() const;

  // Begins a run: nothing is done yet, and this process is the keeper. Refused while another run is at work
  // on these partitions; one that has done them all and is only going home is waited for.
  void reset();
  bool isKeeper() const { return isKeeper_; }
  void becomeKeeper(const PartitionSet& set);  // when nobody is

  // Brings the set up to date and claims a partition. `spread`: other processes share the work.
  Pick pick(PartitionSet& set, bool spread, IGPMessages* messages);
  void finish(std::int32_t id, PartitionStatus status);

 private:
  bool tryReset();  // false: another run is there, but no partition is in work
  void readStatuses(PartitionSet& set);
  void takeBackFromDead(PartitionSet& set, IGPMessages* messages);
  std::int32_t choose(const PartitionSet& set, bool spread);
  // Answers the row's shape.
  ComPtr<IGeometry> write(std::int32_t id, PartitionStatus status);

  bool claim(const String& name);
  bool isClaimed(const String& name);
  void endClaim(const String& name);
  String claimOf(std::int32_t id) const;
  String claimOfRun(std::int32_t firstId) const;

  ComPtr<IFeatureClass> partitions_;
  ComPtr<IQueryFilter> selection_;
  ComPtr<IWorkspace> workspace_;
  ComPtr<IWorkspaceTransaction> transactions_;  // null where there are none
  ComPtr<IWorkspaceClaims> claims_;
  String name_, idField_, runClaim_;
  std::int32_t status_ = -1, machine_ = -1;  // fields; the second may be missing
  bool isKeeper_ = false;
  std::map<std::int32_t, int> deaths_;
};

}  // namespace qiro
