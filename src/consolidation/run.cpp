/*
 * Carries a packaging run from start to end, either afresh (run) or as a further step on the same
 * session (goOn). Both do the caller's work, then the relationships, then store the toolboxes, and
 * complete targets and folders last. A TidyEnd on the stack closes up after success, or removes
 * scripts, targets and folders after a failure. Exceptions come out as an HRESULT.
 */
#include "src/consolidation/run.h"

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/keptworkspaces.h"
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
  explicit TidyEnd(Session& session) : session_(session) {}
  ~TidyEnd() {
    {
      const KeptError kept;
      if (isWhole) {
        session_.targets.close();
        session_.folders.removeEmpty();
      } else {
        removeScripts(session_);
        session_.targets.remove();
        session_.folders.remove();
      }
    }
    const KeptError kept;
    session_.warnings.tell();
  }
  TidyEnd(const TidyEnd&) = delete;
  TidyEnd& operator=(const TidyEnd&) = delete;

  bool isWhole = false;  // else nothing is left: the next try finds the folder as this one did

 private:
  Session& session_;
};

void finish(Session& session, const std::function<void()>& work) {
  work();
  storeToolboxes(session);
  session.targets.complete();
  session.folders.complete();
}

}  // namespace

HRESULT run(Session& session, const RunPlace& place, const Options& options,
            const std::function<void()>& work) {
  return answer([&] {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    // Asked before the session is reset, so a run that is cancelled here leaves the earlier
    // session as it was.
    if (place.trackCancel && (place.trackCancel->Continue(&goOn) != S_OK || !goOn)) throw E_ABORT;
    session = Session();
    session.options = options;
    // Stands before the folders are made, so that a failure there is tidied too. Being declared
    // first, it is destroyed last, after KeptWorkspaces and the running tracker are gone.
    TidyEnd end(session);
    session.folders.make(place.packageFolder, place.withParts, place.names);
    const auto tracker = trackPackage(place.trackCancel, session.folders.package());
    std::optional<RunningTracker> running;
    if (tracker) running.emplace(tracker.get());
    session.tracker = tracker;
    const KeptWorkspaces kept;
    session.folders.takeUserFiles(place.extraFiles);
    RunningTracker::goOn();
    finish(session, [&] {
      work();
      copyRelationships(session);  // datasets that have some are not written anew
      if (session.options.offlineMode) finishOfflinePackage(session);
    });
    end.isWhole = true;
  });
}

HRESULT goOn(Session& session, const std::function<void()>& work) {
  const Session before = session;
  const HRESULT hr = answer([&] {
    TidyEnd end(session);
    session.folders.goOn();
    std::optional<RunningTracker> running;
    if (session.tracker) running.emplace(session.tracker.get());
    const KeptWorkspaces kept;
    finish(session, [&] {
      work();
      copyRelationships(session);
    });
    end.isWhole = true;
  });
  // TidyEnd has by now cleaned up with the state of the failed attempt; only then does the session
  // return to what it was before the call.
  if (FAILED(hr)) session = before;
  return hr;
}

}  // namespace qiro::consolidation
