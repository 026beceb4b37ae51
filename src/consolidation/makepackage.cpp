/*
 * Runs the work of a driver between a fixed beginning and a fixed end, and turns what is thrown
 * into an HRESULT. makePackage starts with an empty PackageRun and new folders; addToPackage goes
 * on with the run that is there and puts the old state back on failure. Both hand their work to
 * finish and set isWhole as the last step, so that the destructor of TidyEnd knows whether to
 * close and tidy or to remove.
 */
#include "src/consolidation/makepackage.h"

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "src/consolidation/linkednames.h"
#include "src/consolidation/offlinepackage.h"
#include "src/consolidation/packagetracker.h"
#include "src/consolidation/relationships.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/toolboxes/tools.h"

namespace qiro::consolidation {
namespace {

// Geodatabases close before empty folders go, and the late warnings come last. The words of a failure stay.
class TidyEnd {
 public:
  explicit TidyEnd(PackageRun& run) : run_(run) {}
  ~TidyEnd() {
    {
      const KeptError kept;
      if (isWhole) {
        run_.targets.close();
        run_.folders.removeEmpty();
      } else {
        removeScripts(run_);
        run_.targets.remove();
        run_.folders.remove();
      }
    }
    const KeptError kept;
    run_.warnings.tell();
  }
  TidyEnd(const TidyEnd&) = delete;
  TidyEnd& operator=(const TidyEnd&) = delete;

  bool isWhole = false;  // else nothing is left: the next try finds the folder as this one did

 private:
  PackageRun& run_;
};

void finish(PackageRun& run, const std::function<void()>& work) {
  // The steps build on each other: copyToNames duplicates finished copies, so toolboxes are stored
  // and targets completed before it, and the folders are completed when nothing more is copied.
  work();
  storeToolboxes(run);
  run.targets.complete();
  copyToNames(run);
  run.folders.complete();
}

}  // namespace

HRESULT makePackage(PackageRun& run, const RunPlace& place, const Options& options,
                    const std::function<void()>& work) {
  return answer([&] {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    // Comes before the run is reset: a caller who has already cancelled keeps the last run as it
    // was.
    if (place.trackCancel && (place.trackCancel->Continue(&goOn) != S_OK || !goOn)) throw E_ABORT;
    run = PackageRun();
    run.options = options;
    // Made before the folders, so that a failure in making them is tidied too. Locals go in
    // reverse order: the kept workspaces and the running tracker are gone before its destructor
    // closes or removes anything.
    TidyEnd end(run);
    run.folders.make(place.packageFolder, place.withParts, place.names);
    const auto tracker = trackPackage(place.trackCancel, run.folders.package());
    std::optional<RunningTracker> running;
    if (tracker) running.emplace(tracker.get());
    run.tracker = tracker;
    const KeptWorkspaces kept;
    run.folders.takeUserFiles(place.extraFiles);
    RunningTracker::goOn();
    finish(run, [&] {
      work();
      copyRelationships(run);  // datasets that have some are not written anew
      if (run.options.offlineMode) finishOfflinePackage(run);
    });
    end.isWhole = true;
  });
}

HRESULT addToPackage(PackageRun& run, const std::function<void()>& work) {
  const PackageRun before = run;
  const HRESULT hr = answer([&] {
    TidyEnd end(run);
    run.folders.goOn();
    std::optional<RunningTracker> running;
    if (run.tracker) running.emplace(run.tracker.get());
    const KeptWorkspaces kept;
    finish(run, [&] {
      work();
      copyRelationships(run);
    });
    end.isWhole = true;
  });
  // Only now, after answer has returned: TidyEnd needs the changed run to know what to remove.
  if (FAILED(hr)) run = before;
  return hr;
}

}  // namespace qiro::consolidation
