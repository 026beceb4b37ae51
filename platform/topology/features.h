// The features of an overlay, as its client brings them.
//
//   features.find(1, box);
//   while (features.next(1)) {
//     auto feature = features.load(1);                    // its shape, only when it is needed
//     if (const Operand* ready = features.ready(*feature)) …
//   }
#pragma once

#include <deque>
#include <set>

#include "platform/topology/engine.h"
#include "platform/topology/operand.h"

namespace qiro::topology {

// A call of the client has failed: it ends the run.
struct ClientFailure {
  HRESULT code;
};
inline void checkClient(HRESULT code) {
  if (FAILED(code)) throw ClientFailure{code};
}

struct Feature : TE_Feature {
  WKSEnvelope box;
  std::shared_ptr<const Operand> operand;  // see Features::ready
  bool leftOut = false;
};

class Features {
 public:
  // `room`: the points of large features that are kept for the tiles to come.
  Features(TE_Client& client, const SetOperations& sets, std::size_t room)
      : client_(client), sets_(sets), room_(room) {}

  void find(std::int32_t input, const WKSEnvelope& box);
  bool next(std::int32_t input);
  const WKSEnvelope& box() const { return box_; }  // of the one found last
  std::unique_ptr<Feature> load(std::int32_t input);

  // The feature's geometry, checked and made once. A polygon that crosses itself is repaired, and the client
  // told; null for a feature of which nothing is left.
  const Operand* ready(Feature& feature);

 private:
  void repair(Feature& feature, const std::wstring& fault);
  void keep(const Feature& feature);

  TE_Client& client_;
  const SetOperations& sets_;
  std::size_t room_;
  std::deque<Feature> kept_;  // the latest last
  std::size_t keptPoints_ = 0;
  std::int32_t id_ = 0;
  WKSEnvelope box_;
  std::set<std::pair<std::int32_t, std::int32_t>> told_;  // tiles may meet a feature again
};

}  // namespace qiro::topology
