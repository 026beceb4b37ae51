// ServiceStatus: who wants to know how far a tool is that runs in a server. The server's configuration names
// the listener ("ProgressListener"), or else the setting of that name. Copies share it.
//
//   const ServiceStatus status(environments);
//   if (status.listener()) …
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/progresslistener.h"

namespace qiro {

class ServiceStatus {
 public:
  explicit ServiceStatus(IGPEnvironmentManager* environments);

  IProgressListener* listener() const { return listener_.get(); }  // null when nobody listens

 private:
  ComPtr<IProgressListener> listener_;
};

}  // namespace qiro
