// The stand-ins of this process on a server, by whatever login it comes.
#pragma once

#include <vector>

#include "platform/geodatabase/store/standin.h"

namespace qiro::store::postgres {

class StandIns {
 public:
  // An empty draft ends it. Answers the one before.
  static std::wstring put(const std::wstring& server, const StandIn& next);
  static std::vector<StandIn> on(const std::wstring& server);
};

}  // namespace qiro::store::postgres
