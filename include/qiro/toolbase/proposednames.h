// The places that were proposed for the outputs of a tool, where nobody had named them. Nothing lay there then, and nobody else
// puts anything there as long as they are held (heldplace.h): what lies there now was made since.
//
//   const ProposedNames proposed;                  // before its values are tested
//   … run the tool …
//   if (proposed.has(place)) …                     // none of what other tools make that it runs itself
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "platform/geodatabase/place.h"

namespace qiro {

class ReplacingRun;

class ProposedNames {
 public:
  ProposedNames();
  ~ProposedNames();
  ProposedNames(const ProposedNames&) = delete;
  ProposedNames& operator=(const ProposedNames&) = delete;

  bool has(const Place& place) const;
  static void note(const Place& place);  // by who proposes it; nothing happens where nobody asks

 private:
  ProposedNames* const outer_;
  const ReplacingRun* const around_;  // the tool itself has a run of its own
  std::vector<std::pair<Place, std::shared_ptr<const void>>> places_;
};

}  // namespace qiro
