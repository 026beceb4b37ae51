// The table that the processes of a run share: who does which partition, and how it ended.
//
// Each step is one transaction, so that two processes never choose by the same state. Whoever works on a
// partition holds a claim on it, which ends with its process: a partition in work without a claim was left by
// the dead. One process of a run, its keeper, gives such partitions back. That is the process that began the
// run; when it is gone, another one takes its place. So all go on until nothing is left or in work.
//
//   PartitionTable table(partitions, selection);
//   table.begin(cancel);                          // or, in a process that helps: table.join(run, set)
//   while (some wait or are in work) table.pick(set, …), table.finish(id, status);
//   table.end(set);                               // the keeper
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "src/toolbase/partition/partitionset.h"
#include "src/toolbase/partition/runrecord.h"

namespace qiro {

class PartitionTable {
 public:
  struct Pick {
    std::optional<std::int32_t> id;  // none is free now
    ComPtr<IGeometry> shape;
    std::int32_t waiting = 0;  // with the one picked
    std::int32_t inWork = 0;   // of other processes
  };

  // All members throw.
  PartitionTable(IFeatureClass* partitions, IQueryFilter* selection);
  ~PartitionTable();
  PartitionTable(const PartitionTable&) = delete;
  PartitionTable& operator=(const PartitionTable&) = delete;

  ComPtr<IName> fullName() const;
  IFeatureClass* partitions() const { return partitions_.get(); }
  // Whether other processes can work on it too: it has transactions, and no edits that others do not see.
  bool canBeShared() const;

  // Begins a run: nothing is done yet, and this process is the keeper. Refused while another run is at work
  // on one of these partitions; one that has done them all and is only going home is waited for.
  void begin(ITrackCancel* cancel);
  // Takes part in a run that another process has begun; when none is named, in the one that is there. Refused
  // when everybody in it has died.
  void join(const String& run, const PartitionSet& set);
  const String& run() const { return run_.id; }  // empty when only this process can know of it
  bool isKeeper() const { return isKeeper_; }

  // Lets another process be the keeper. The run goes on as long as this object is there, or a keeper.
  void handOver();
  bool isTakenOver() const;  // or done by now

  // Nobody shall work for the run any more. Partitions that the dead still held wait again.
  void end(PartitionSet& set);

  // Brings the set up to date and claims a partition; none when the run has ended. `spread`: other processes
  // share the work. Without them the caller notes in the set what he has done.
  Pick pick(PartitionSet& set, bool spread, IGPMessages* messages);
  void finish(std::int32_t id, PartitionStatus status);

 private:
  bool tryToBegin();  // false: another run is there, but no selected partition is in work
  bool hasRunEnded() const;
  bool isAlive(const RunRecord& run) const;
  void readStatuses(PartitionSet& set);
  bool hasChangedAround(const PartitionSet& set, std::int32_t id);
  template <class Visit>
  void forEachStatus(const String& clause, Visit visit);
  void readDeaths();
  void takeBackFromDead(PartitionSet& set, IGPMessages* messages);
  std::optional<std::int32_t> choose(const PartitionSet& set, bool spread);
  // Answers the row's shape.
  ComPtr<IGeometry> write(std::int32_t id, PartitionStatus status);

  bool claimRun();
  void endClaimsOfRun();
  bool claim(const String& name);
  bool isClaimed(const String& name) const;
  void endClaim(const String& name);
  String claimOf(std::int32_t id) const;
  String claimOfKeeper(const String& run) const;
  String claimOfBeginner(const String& run) const;

  ComPtr<IFeatureClass> partitions_;
  ComPtr<IQueryFilter> selection_;
  ComPtr<IWorkspace> workspace_;
  ComPtr<IWorkspaceTransaction> transactions_;  // null where there are none
  ComPtr<IWorkspaceClaims> claims_;
  ComPtr<IWorkspaceClaims> turns_;  // of servers, whose transactions go on side by side; null elsewhere
  String name_, idField_;
  std::int32_t status_ = -1, machine_ = -1;  // fields; the second may be missing
  RunRecords records_;
  RunRecord run_;
  bool isKeeper_ = false, isBeginner_ = false;
  bool knowsStatuses_ = false;
};

}  // namespace qiro
