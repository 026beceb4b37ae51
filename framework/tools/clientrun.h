// The run of a tool whose values a client has written, or a step of one.
#pragma once

#include <memory>
#include <optional>

#include "platform/geodatabase/clientwords.h"
#include "platform/gp/environment.h"
#include "platform/gp/toolbox.h"

namespace qiro {

class ClientRun {
 public:
  ClientRun(IGPTool* tool, IArray* parameters, IGPEnvironmentManager* settings);

  // What the tool has made is the client's to use.
  void succeeded();

 private:
  const ComPtr<IArray> parameters_;
  std::shared_ptr<ClientWords> words_;  // null for steps, and where no client has written anything
  std::optional<ClientWords::Part> part_;
};

}  // namespace qiro
