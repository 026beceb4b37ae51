// The names that were proposed for outputs which nobody had named, during a run and all that it starts. Nothing lay there
// then: what does now was made for the run.
//
//   const ProposedNames proposed;    // as long as the run lasts; one within another has the same names
//   …
//   if (proposed.has(place)) …
#pragma once

#include <memory>

#include "platform/com/caller.h"
#include "platform/geodatabase/place.h"

namespace qiro {

class ProposedNames {
 public:
  ProposedNames();

  bool areNone() const;
  bool has(const Place& place) const;
  // By who proposes one. Nothing outside of all runs.
  static void note(const Place& place);

 private:
  struct Known;
  static const OfCaller<Known>& ofCaller();

  const std::shared_ptr<Known> known_;
  const OfCaller<Known>::Scope scope_;
};

}  // namespace qiro
