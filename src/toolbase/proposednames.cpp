/*
 * Keeps places held that tools have proposed as outputs, for as long as a ProposedNames object
 * lives. The objects form a stack per thread: the constructor puts itself on top and the
 * destructor restores the one before, so they must end in reverse order.
 */
#include "qiro/toolbase/proposednames.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/replacement.h"

namespace qiro {

static thread_local ProposedNames* innermost = nullptr;

ProposedNames::ProposedNames() : outer_(innermost), around_(ReplacingRun::current()) { innermost = this; }
ProposedNames::~ProposedNames() { innermost = outer_; }

bool ProposedNames::has(const Place& place) const {
  return std::ranges::any_of(places_, [&](const auto& proposed) { return proposed.first == place; });
}

// Who cannot hold it will hear why when he writes there.
void ProposedNames::note(const Place& place) {
  const KeptError quiet;
  // Places noted under another replacing run than the object began in are not kept.
  if (!innermost || !place || innermost->around_ != ReplacingRun::current()) return;
  answer([&] {
    if (auto held = holdPlace(place)) innermost->places_.emplace_back(place, std::move(held));
  });
}

}  // namespace qiro
