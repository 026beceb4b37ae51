#include "src/toolbase/partition/partitionrun.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/os/process.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/partition/partitionshape.h"

namespace qiro {
namespace {

// While others hold what is left: milliseconds. Each look keeps writers waiting, so those who have waited for long
// look less often.
constexpr DWORD kShortestPause = 20, kLongestPause = 500, kPartOfWait = 20;
constexpr std::int32_t kNoMemoryMessage = 426;

PartitionStatus statusAfter(HRESULT result) {
  if (SUCCEEDED(result)) return PartitionStatus::processed;
  if (result == E_OUTOFMEMORY) return PartitionStatus::outOfMemory;
  return result == E_ABORT ? PartitionStatus::notProcessed : PartitionStatus::failed;
}

}  // namespace

HRESULT PartitionRun::work(const Work& work) {
  const HRESULT result = takeAll(work);
  if (log_) log_->writeRest(settings_.messages);
  return result;
}

HRESULT PartitionRun::takeAll(const Work& work) {
  DWORD idleSince = GetTickCount();
  while (GPFunctionBase::CheckTrackCancel(settings_.cancel, settings_.messages) == S_OK) {
    const DWORD start = GetTickCount();
    const PartitionTable::Pick pick = table_.pick(set_, settings_.isShared, settings_.messages);
    if (!pick.id) {
      // Nobody goes home before the others have done theirs: one may die, and be the one that began the run.
      if (pick.waiting == 0 && pick.inWork == 0) return S_OK;
      const DWORD longest = pick.waiting > 0 ? kShortestPause : kLongestPause;
      Sleep(std::clamp((start - idleSince) / kPartOfWait, kShortestPause, longest));
      continue;
    }
    // Whatever happens to one partition, the others are done, and nobody waits for this one.
    const HRESULT result = answer([&] { return process(pick, work); });
    setCurrent(nullptr, -1);
    table_.finish(*pick.id, statusAfter(result));
    putStatus(set_, *pick.id, statusAfter(result));
    if (log_) {
      log_->add(*pick.id, static_cast<std::int32_t>(GetTickCount() - start));
      log_->writeNowAndThen(settings_.messages);
    }
    if (result == E_ABORT) return E_ABORT;
    idleSince = GetTickCount();
  }
  return E_ABORT;
}

HRESULT PartitionRun::process(const PartitionTable::Pick& pick, const Work& work) {
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  if (const auto utilities = query<IGPUtilities2>(service)) utilities->CleanUp();
  String text;
  text.FormatMessageW(322, resourceModule(), *pick.id, pick.waiting - 1);
  if (service) service->AddWithText(qiroGPMessageTypeInformative, 1, text, settings_.messages);

  const HRESULT result = answer([&]() -> HRESULT {
    ComPtr<IGeometry> shape = pick.shape;
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    if (settings_.reference && shape) {
      shape = partitionIn(settings_.reference.get(), shape.get(), table_.partitions());
      check(shape->IsEmpty(&isEmpty));
    }
    if (isEmpty) return S_OK;  // so far away that the map of the data ends before it: nothing lies there
    setCurrent(name_.get(), *pick.id);
    return work(query<IPolygon>(shape).get());
  });
  if (!service || SUCCEEDED(result) || result == E_ABORT) return result;
  if (result == E_OUTOFMEMORY) {
    service->AddByCode(qiroGPMessageTypeError, kNoMemoryMessage, settings_.messages);
  } else {
    service->ReportHResult(result, settings_.messages, nullptr);
  }
  return result;
}

void PartitionRun::setCurrent(IName* name, std::int32_t id) {
  if (settings_.cache) settings_.cache->SetCurrentPartition(name, id);
}

}  // namespace qiro
