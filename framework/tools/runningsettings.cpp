/*
 * Lends the settings of a run to the scripts that are called during it. Each RunningSettings puts
 * itself on top of a chain kept per thread, so they must end on the same thread in reverse order.
 * A ForCall takes the innermost one, swaps settings with its script, and swaps back when it ends.
 */
#include "framework/tools/runningsettings.h"

#include <utility>

#include "framework/environment/setvalues.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"

namespace qiro {
namespace {
thread_local RunningSettings* innermost = nullptr;
}  // namespace

RunningSettings::RunningSettings(IGPEnvironmentManager* environments)
    : environments_(environments), outer_(std::exchange(innermost, this)) {}
RunningSettings::~RunningSettings() { innermost = outer_; }

RunningSettings::ForCall::ForCall(GpScriptBase& script)
    : run_(innermost && innermost->environments_ ? innermost : nullptr), script_(script) {
  if (!run_) return;
  workspace_ = currentWorkspace();
  if (!run_->called_.settings) {
    run_->called_.settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    run_->called_.settings->putref_Parent(run_->environments_);
    answer([&] {
      auto own = settingsOfRun(run_->environments_);
      check(takeFlags(run_->environments_, own.get()));
      run_->loaded_ = std::move(own);
    });
  }
  exchange();
}
void RunningSettings::ForCall::exchange() {
  script_.Exchange(run_->called_);
  const auto geoprocessor = query<IGeoprocessorExecution>(script_.GetGeoProcessor());
  ComPtr<IGPEnvironmentManager> shared;
  if (!geoprocessor || !run_->loaded_) return;
  script_.GetGeoProcessor()->get_EnvironmentManager(shared.out());
  geoprocessor->putref_EnvironmentManager(run_->loaded_.get());
  run_->loaded_ = std::move(shared);
}
RunningSettings::ForCall::~ForCall() {
  if (!run_) return;
  // The same swap again: the script gets back what it had, and run_ keeps the settings for the
  // next call. The workspace noted at the start is restored afterwards.
  exchange();
  create<IGPUtilities>(CLSID_GPUtilities)->put_CurrentWorkspace(workspace_);
}

}  // namespace qiro
