// The layers of a host whose numbers a script has: in results, and in what it was given. What no value of the script means
// any more is noted, for the host to let go of.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "platform/gp/travellinglayers.h"

namespace qiro {

class HostsLayers final : public TravellingLayers {
 public:
  HostsLayers();
  ComPtr<IUnknown> layerOf(std::int32_t number) override;
  bool takesWords() const override { return true; }

  // A new request begins. What it means is held until it has gone.
  void beginRequest();
  // "12;15", once there are some that were not held when the last request began; else empty.
  std::wstring takeForgotten();

 private:
  class Held;
  // Values may end on any thread, and after the channel.
  struct Numbers {
    std::mutex mutex;
    std::map<std::int32_t, int> held;  // by how many
    std::set<std::int32_t> forgotten;
  };
  const std::shared_ptr<Numbers> numbers_;
  std::set<std::int32_t> forgotten_;  // before the request
};

}  // namespace qiro
