#include "framework/tools/runningsettings.h"

#include <utility>

#include "framework/utilities/gputilities.h"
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
  }
  script_.Exchange(run_->called_);
}
RunningSettings::ForCall::~ForCall() {
  if (!run_) return;
  script_.Exchange(run_->called_);
  create<IGPUtilities>(CLSID_GPUtilities)->put_CurrentWorkspace(workspace_);
}

}  // namespace qiro
