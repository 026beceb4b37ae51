#include "qiro/toolbase/gppartitionfunction.h"

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <memory>
#include <new>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/helpedoutputs.h"
#include "src/toolbase/partition/jobfile.h"
#include "src/toolbase/partition/partitionrun.h"
#include "src/toolbase/partition/statusfield.h"
#include "src/toolbase/partition/workers.h"

namespace qiro {
namespace {

constexpr DWORD kPause = 10;  // milliseconds
enum : std::int32_t { kNoPartitions = 1230, kNoFeatureClass = 1231 };

struct Partitions {
  ComPtr<IFeatureClass> features;  // null: everything at once
  ComPtr<IQueryFilter> selection;
};

HRESULT refuse(std::int32_t code, IGPValue* value, IGPMessages* messages, HRESULT result) {
  BString text;
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  value->GetAsText(text.out());
  if (service) service->AddWithInsert(qiroGPMessageTypeError, code, text, messages);
  if (service && code == kNoFeatureClass) service->ReportHResult(result, messages, nullptr);
  return result;
}

// How far the run is stands in the partitions' own table, also where a join chooses among them.
void leaveJoin(Partitions& partitions) {
  const auto own = query<IFeatureClass>(firstTableOf(partitions.features.get()));
  if (!own || isSameObject(own, partitions.features)) return;
  ComPtr<ISelectionSet> shown;
  check(partitions.features->Select(partitions.selection.get(), qiroSelectionTypeIDSet,
                                    qiroSelectionOptionNormal, nullptr, shown.out()));
  partitions.selection = create<IQueryFilter>(CLSID_QueryFilter);
  check(query<IFilterFIDSet>(partitions.selection)->putref_FIDSet(idSetOf(shown.get()).get()));
  partitions.features = own;
}

// Those who take part in a run do not ask whether its partitions exist.
HRESULT openPartitions(IGPValue* value, bool isBegunHere, IGPMessages* messages, Partitions& partitions) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  VARIANT_BOOL exists = VARIANT_TRUE;
  if (!value) return S_OK;
  if (!utilities) return E_FAIL;
  if (isBegunHere) RETURN_IF_FAILED(utilities->Exists(value, &exists));
  if (!exists) return refuse(kNoPartitions, value, messages, E_FAIL);
  const HRESULT opened =
      utilities->DecodeFeatureLayer(value, partitions.features.out(), partitions.selection.out());
  if (FAILED(opened)) return refuse(kNoFeatureClass, value, messages, opened);
  return answer([&] { leaveJoin(partitions); });
}

// A line or a point would stand for the whole extent, each of them.
void checkAreAreas(IFeatureClass* partitions) {
  auto type = qiroGeometryNull;
  check(partitions->get_ShapeType(&type));
  if (type == qiroGeometryPolygon || type == qiroGeometryAny) return;
  throw Failure{E_INVALIDARG, L"Partitions are areas, and '" + told(partitions, &IDataset::get_Name).str() +
                                  L"' has none."};
}

// Without partitions the output would be empty, and take the place of an earlier one.
void checkIsUsable(const PartitionSet& set, IFeatureClass* partitions) {
  if (std::ranges::any_of(set, [](const auto& each) { return each.second.isUsable(); })) return;
  const std::wstring name = told(partitions, &IDataset::get_Name).str();
  throw Failure{E_INVALIDARG, set.empty() ? L"'" + name + L"' holds no partitions."
                                          : L"No partition of '" + name +
                                                L"' can be worked on: their shapes are damaged or overlap."};
}

HRESULT refuseJobFolder(const String& folder, IGPMessages* messages) {
  const String words =
      folder.IsEmpty() ? String(L"The setting JobDir names no folder for the jobs of worker processes.")
                       : String::formatted(L"The job folder '%s' is missing or cannot be written.", folder);
  if (messages) messages->AddError(E_ACCESSDENIED, words);
  return reportError(E_ACCESSDENIED, words.view());
}

// What a tool has called the run with.
struct Call {
  double distance;
  ISpatialReference* reference;
  const String& jobName;
  IArray* values;
  ITrackCancel* cancel;
  IGPEnvironmentManager* environments;
  IGPMessages* messages;
  IOptimizerGeometryCache* cache;
};

// The call's distance is one of its coordinate system; the partitions may have another.
double distanceOnPartitions(IFeatureClass* partitions, const Call& call) {
  constexpr double kEarthRadius = 6371000, kWidestParallel = 0.1;  // the cosine of 84 degrees
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  const auto dataset = query<IGeoDataset>(partitions);
  if (dataset) dataset->get_SpatialReference(reference.out()), dataset->get_Extent(extent.out());
  const auto from = coordinateSystemOf(call.reference), to = coordinateSystemOf(reference.get());
  if (!from || !to) return call.distance;
  const auto isGeographic = [](const auto& system) {
    return system->kind() == CoordinateSystem::Kind::geographic;
  };
  if (isGeographic(from) && isGeographic(to)) return call.distance * from->unit() / to->unit();
  const double metres = call.distance * from->unit() * (isGeographic(from) ? kEarthRadius : 1);
  if (!isGeographic(to)) return metres / to->unit();
  // Degrees are narrowest where the partitions lie farthest from the equator.
  const WKSEnvelope box = envelopeOf(extent.get());
  const double latitude = std::max(std::abs(box.YMin), std::abs(box.YMax)) * to->unit();
  return metres / kEarthRadius / to->unit() / std::max(std::cos(latitude), kWidestParallel);
}

// Why this process has to do everything itself; empty when others can help.
String whyAlone(const PartitionTable& table, IArray* values) {
  if (!table.canBeShared()) return L"other processes cannot work on the partitions while this one does";
  return whyOnlyHere(values);
}

// The job file is there as long as the answer; null when nobody can help. Throws when it cannot be written.
std::unique_ptr<JobFile> startWorkers(const Call& call, const MachineSettings& settings,
                                      const PartitionTable& table, Workers& workers) {
  const String reason = whyAlone(table, call.values);
  if (!reason.IsEmpty()) {
    if (call.messages) call.messages->AddWarning(L"No worker processes were started: " + reason + L".");
    return nullptr;
  }
  try {
    const PartitionJob job = jobForOthers({ComPtr<IGPEnvironmentManager>(call.environments), call.jobName,
                                           ComPtr<IArray>(call.values), table.run()},
                                          settings.jobFolder);
    auto file = std::make_unique<JobFile>(job, settings.jobFolder);
    workers.start(settings.processes - 1, file->ownCopy(), call.messages);
    file->removeOwnCopy();
    return file;
  } catch (...) {
    const HRESULT failure = answerException();
    if (call.messages) call.messages->AddError(failure, L"Failed to dump job in shared folder.");
    throw failure;
  }
}

// Waits until a worker keeps the run. False when all have ended before one did. Throws.
bool leaveToWorkers(PartitionTable& table, Workers& workers, const Call& call) {
  table.handOver();
  while (!table.isTakenOver()) {
    if (!workers.areRunning()) return false;
    check(GPFunctionBase::CheckTrackCancel(call.cancel, call.messages));
    Sleep(kPause);
  }
  if (call.messages)
    call.messages->AddWarning(L"Registry key set to not do any processing when ZRM services are used.");
  workers.leaveAlone();
  return true;
}

// There an output takes its place when this call ends, and workers would lose sight of it.
bool isOutputOnServer(IArray* values) {
  return std::ranges::any_of(HelpedOutputs::placesOf(values), [](const Place& output) {
    qiroWorkspaceType type = qiroFileSystemWorkspace;
    const auto workspace = output.workspace();
    return workspace && SUCCEEDED(workspace->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
  });
}

// This process's part in a run that has begun, until nothing is left to do. Throws.
HRESULT takePart(PartitionTable& table, PartitionSet& set, const Call& call, const MachineSettings& settings,
                 Workers& workers, const PartitionRun::Work& work) {
  std::unique_ptr<JobFile> job;
  if (settings.useService && !isWorker()) job = startWorkers(call, settings, table, workers);
  if (settings.onlyWorkers && !settings.actLikeService && workers.areThere() &&
      !isOutputOnServer(call.values) && leaveToWorkers(table, workers, call))
    return S_OK;
  PartitionRun run(table, set,
                   {.reference = ComPtr<ISpatialReference>(call.reference),
                    .cancel = call.cancel,
                    .messages = call.messages,
                    .cache = call.cache,
                    .isShared = settings.useService || settings.actLikeService || isWorker()});
  if (settings.useService) run.keepLog(settings.jobFolder, call.jobName);
  RETURN_IF_FAILED(run.work(work));
  job.reset();
  return workers.wait(call.cancel, call.messages);
}

// Throws.
HRESULT runOver(const Partitions& partitions, const Call& call, const MachineSettings& settings,
                bool isBegunHere, Workers& workers, const PartitionRun::Work& work) {
  if (isBegunHere) checkAreAreas(partitions.features.get());
  PartitionSet set = buildPartitionSet(partitions.features.get(), partitions.selection.get(),
                                       distanceOnPartitions(partitions.features.get(), call));
  reportPartitionProblems(set, call.messages);
  if (isBegunHere) {
    checkIsUsable(set, partitions.features.get());
    checkStatusFields(partitions.features.get());
    check(GPPartitionFunction::ModifyPartitionFcSchema(partitions.features.get()));
  }
  PartitionTable table(partitions.features.get(), partitions.selection.get());
  if (isBegunHere) {
    if (call.messages)
      call.messages->AddMessage(L"How far the run is stands in the partitions' field STATUS.");
    table.begin(call.cancel);
  } else {
    table.join(runOfThisProcess(), set);
  }

  const HRESULT result = answer([&] { return takePart(table, set, call, settings, workers, work); });
  workers.kill();  // those that a failure or a cancel has left
  if (FAILED(result)) {
    // Others go on without a helper, but not without the process that began the run.
    if (isBegunHere) answer([&] { table.end(set); });
    return result;
  }
  if (table.isKeeper()) {
    table.end(set);
    RETURN_IF_FAILED(reportFailedPartitions(set, call.messages));
    // The process that began the run may be dead, and its outputs are whole now.
    const bool isHelped = !isBegunHere;
    for (const Place& output : isHelped ? HelpedOutputs::placesOf(call.values) : std::vector<Place>())
      Replacement::keepAbandoned(output);
  }
  if (isBegunHere) reportMissingPartitions(set, call.messages);
  return S_OK;
}

}  // namespace

GPPartitionFunction::GPPartitionFunction() : utilities_(create<IGPUtilities2>(CLSID_GPUtilities)) {}

HRESULT GPPartitionFunction::GetPartitionValue(IGPEnvironmentManager* environments, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPValue> found;
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (!environments || !utilities_) return S_OK;
  if (FAILED(utilities_->GetEnvironmentValue(environments, GPEnvConstants::c_cartographicPartitions,
                                             found.out())) ||
      !found || FAILED(found->IsEmpty(&empty)) || empty)
    return S_OK;
  return found.copyTo(value);
}

bool GPPartitionFunction::IsRunningAsService() {
  return MachineSettings::read().actLikeService || isWorker();
}

HRESULT GPPartitionFunction::ExecuteForPartitions(double distance, ISpatialReference* reference,
                                                  std::vector<Variant> arguments, const String& jobName,
                                                  IArray* values, ITrackCancel* cancel,
                                                  IGPEnvironmentManager* environments, IGPMessages* messages,
                                                  IOptimizerGeometryCache* cache) {
  const auto work = [&](IPolygon* partition, double around) -> HRESULT {
    try {
      return ProcessPartition(partition, around, messages, cancel, arguments);
    } catch (const std::bad_alloc&) {
      std::fesetenv(FE_DFL_ENV);
      OnOutOfMemory();
      return E_OUTOFMEMORY;
    } catch (...) {
      std::fesetenv(FE_DFL_ENV);
      return answerException();
    }
  };

  ComPtr<IGPValue> value;
  Partitions partitions;
  const MachineSettings settings = MachineSettings::read();
  const bool isBegunHere = !IsRunningAsService();
  if (const HRESULT found = GetPartitionValue(environments, value.out()); FAILED(found)) {
    if (messages) messages->AddError(found, L"Get partition value failed.");
    return found;
  }
  RETURN_IF_FAILED(openPartitions(value.get(), isBegunHere, messages, partitions));
  if (!partitions.features) return work(nullptr, 0);
  if (settings.useService && !isWorker() && !isWritableFolder(settings.jobFolder.view()))
    return refuseJobFolder(settings.jobFolder, messages);

  Workers workers(workers_);
  const Call call{distance, reference, jobName, values, cancel, environments, messages, cache};
  return answer([&] {
    return runOver(partitions, call, settings, isBegunHere, workers,
                   [&](IPolygon* partition) { return work(partition, distance); });
  });
}

}  // namespace qiro
