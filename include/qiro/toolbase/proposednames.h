// The places that were proposed for outputs which nobody had named. Nothing lay there then, and nobody else puts anything there
// as long as they are held (heldplace.h): what lies there now was made since.
//
//   const ProposedNames proposed;                  // from here on: by this thread, and by all that work for it
//   … run the tool …
//   if (const auto held = proposed.hold(place)) …  // not by one within it, which has its own
#pragma once

#include <memory>

#include "platform/com/caller.h"
#include "platform/geodatabase/place.h"

namespace qiro {

class ProposedNames {
 public:
  ProposedNames();

  bool areNone() const;
  std::shared_ptr<const void> hold(const Place& place) const;  // null where it was not proposed
  // By who proposes one. Nothing happens where nobody asks.
  static void note(const Place& place);

 private:
  struct Known;

  const std::shared_ptr<Known> known_;
  const OfCaller<Known>::Scope scope_;
};

}  // namespace qiro
