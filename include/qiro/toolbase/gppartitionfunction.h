// GPPartitionFunction: lets a tool do its work partition by partition, on all cores of the machine. The
// partitions are polygons of a feature class, which the setting "cartographicPartitions" names; without it
// the work is done once, over everything.
//
//   class Simplify final : public Object<GPFunctionBase>, GPPartitionFunction {
//     HRESULT Execute(IArray* values, ITrackCancel* cancel, …) override {
//       … open the inputs; make the output, or open it when IsRunningAsService() …
//       return ExecuteForPartitions(distance, reference, {…}, L"Simplify_mytools", values, cancel, …);
//     }
//     HRESULT ProcessPartition(IPolygon* partition, double distance, …) override;   // the work
//     HRESULT OnOutOfMemory() override;
//
// Where the machine's settings say so (Software\QIRO\ZRM: "UseService" = 1, "JobDir", "JobCount"), worker
// processes run the same tool with the same values and take partitions too. No two neighbours are in work at
// the same time. A partition whose process died is done again: write its results in one short transaction,
// and remove first what an earlier try has left. examples/toolbox/zones.cpp is such a tool.
#pragma once

#include <vector>

#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"

namespace qiro {

struct IOptimizerGeometryCache;
struct IPolygon;

class GPPartitionFunction {
 public:
  // What the field STATUS of a partition says; null is the first one.
  enum class PartitionStatus : std::int32_t {
    notProcessed = 0,
    beingProcessed = 1,
    processed = 2,
    outOfMemory = 3,
    failed = 4,
  };

  GPPartitionFunction();
  GPPartitionFunction(const GPPartitionFunction&) = default;
  GPPartitionFunction& operator=(const GPPartitionFunction&) = default;
  virtual ~GPPartitionFunction() = default;

  // The tool's work. Null and 0 for everything at once.
  virtual HRESULT ProcessPartition(IPolygon* partition, double distance, IGPMessages* messages,
                                   ITrackCancel* cancel, std::vector<Variant> arguments) = 0;
  // Called when that ran out of memory; the answer is not looked at.
  virtual HRESULT OnOutOfMemory() = 0;

  // Gives the class the field STATUS with its list of values.
  static HRESULT ModifyPartitionFcSchema(IFeatureClass* partitions);

 protected:
  // `distance`: so far around a partition does its work look. Partitions come in the system `reference`.
  // `jobName`: the tool, as it is called by name. `arguments` go to every call of the work. Answers a failure
  // that the messages explain when a partition could not be done. The cache, when there is one, is told which
  // partition is in work.
  HRESULT ExecuteForPartitions(double distance, ISpatialReference* reference, std::vector<Variant> arguments,
                               const String& jobName, IArray* values, ITrackCancel* cancel,
                               IGPEnvironmentManager* environments, IGPMessages* messages,
                               IOptimizerGeometryCache* cache);
  // The value of the setting; null when it is empty.
  HRESULT GetPartitionValue(IGPEnvironmentManager* environments, IGPValue** value);
  // Whether another process has begun this run, and made the output.
  bool IsRunningAsService();

 private:
  std::vector<std::uint32_t> workers_;  // the processes that were started here
  ComPtr<IGPUtilities2> utilities_;
};

// Writes down who has the class, and its feature dataset, locked.
HRESULT ReportSchemaLocks(IFeatureClass* featureClass, IGPMessages* messages);
// A partition with what lies around it, its corners kept sharp.
HRESULT BuildBufferedPartition(IPolygon* partition, double distance, IPolygon** buffered);

}  // namespace qiro
