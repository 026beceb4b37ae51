// One process's part in a run over partitions: it takes one after the other until none is left.
#pragma once

#include <functional>
#include <optional>

#include "platform/geometry/geometry.h"
#include "src/toolbase/partition/machinesettings.h"
#include "src/toolbase/partition/partitiontable.h"
#include "src/toolbase/partition/resultlog.h"

namespace qiro {

struct PartitionRunSettings {
  ComPtr<ISpatialReference> reference;  // of the shapes that the work gets; null for as they are
  ITrackCancel* cancel = nullptr;
  IGPMessages* messages = nullptr;
  IOptimizerGeometryCache* cache = nullptr;
  bool isShared = false;  // others take partitions too
};

class PartitionRun {
 public:
  using Work = std::function<HRESULT(IPolygon*)>;

  PartitionRun(PartitionTable& table, PartitionSet& set, const PartitionRunSettings& settings)
      : table_(table), set_(set), settings_(settings), name_(table.fullName()) {}

  void keepLog(const String& jobFolder, const String& jobName) { log_.emplace(jobFolder, jobName); }

  // E_ABORT when cancelled. Throws when the table fails. Partitions whose work fails are no failure here.
  HRESULT work(const Work& work);

 private:
  HRESULT takeAll(const Work& work);
  HRESULT process(const PartitionTable::Pick& pick, const Work& work);
  void setCurrent(IName* name, std::int32_t id);

  PartitionTable& table_;
  PartitionSet& set_;
  PartitionRunSettings settings_;
  ComPtr<IName> name_;
  std::optional<ResultLog> log_;
};

}  // namespace qiro
