#include "qiro/toolbase/proposednames.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/replacement.h"
#include "platform/text/filesystempath.h"

namespace qiro {

static thread_local ProposedNames* innermost = nullptr;

ProposedNames::ProposedNames() : outer_(innermost), around_(ReplacingRun::current()) { innermost = this; }
ProposedNames::~ProposedNames() { innermost = outer_; }

std::shared_ptr<const void> ProposedNames::hold(const Place& place) const {
  const String path = place.path();
  const auto found = std::ranges::find_if(places_, [&](const auto& each) {
    const Place& proposed = each.first;
    const String file = FileSystemPath(proposed.path()).GetFile();  // what has another name is not looked up
    return path.EndsWithNoCase(file.view()) && proposed == place;
  });
  return found == places_.end() ? nullptr : found->second;
}

// Who cannot hold it will hear why when he writes there.
void ProposedNames::note(const Place& place) {
  const KeptError quiet;
  if (!innermost || !place || innermost->around_ != ReplacingRun::current()) return;
  answer([&] {
    if (auto held = holdPlace(place)) innermost->places_.emplace_back(place, std::move(held));
  });
}

}  // namespace qiro
