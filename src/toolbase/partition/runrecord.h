// What a geodatabase keeps of a run over partitions as long as that goes on, for all its processes: which
// partitions it has, and how many processes have died over each. Whoever does not find the record of his run
// any more has nothing left to do.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

struct RunRecord {
  String id;                                    // no two runs have the same
  std::map<std::int32_t, std::int32_t> deaths;  // by partition, with those that are 0

  bool meets(const RunRecord& other) const;  // in a partition
};

// The records of all runs over a table. All members throw.
class RunRecords {
 public:
  // A workspace that keeps none has none.
  RunRecords(IWorkspace* workspace, const String& table);

  std::vector<RunRecord> all() const;
  std::optional<RunRecord> find(const String& id) const;
  bool contains(const String& id) const;  // the same without reading it
  void keep(const RunRecord& record);
  void remove(const String& id);

 private:
  std::vector<String> ids() const;

  ComPtr<IWorkspaceKeptProperties> kept_;
  String table_;
};

String newRunId();

// The run that this process was started for; empty when it was not started for one.
const String& runOfThisProcess();
void setRunOfThisProcess(const String& id);

}  // namespace qiro
