// As long as it lives, a call's own settings are the script's: names without a folder are looked for in their
// workspace.
#pragma once

#include "qiro/scripting/gpscriptbase.h"

namespace qiro::scripting {

class SettingsOfCall {
 public:
  SettingsOfCall(GpScriptBase& script, IGPEnvironmentManager* settings) : script_(script) {
    script.get_EnvironmentManager(own_.out());
    isOther_ = own_ != settings;
    use(settings);
  }
  ~SettingsOfCall() { use(own_.get()); }
  SettingsOfCall(const SettingsOfCall&) = delete;
  SettingsOfCall& operator=(const SettingsOfCall&) = delete;

 private:
  void use(IGPEnvironmentManager* settings) const {
    if (isOther_) script_.ResetGeoProcessorOPs(settings), script_.ShareWorkspace();
  }

  GpScriptBase& script_;
  ComPtr<IGPEnvironmentManager> own_;
  bool isOther_ = false;
};

}  // namespace qiro::scripting
