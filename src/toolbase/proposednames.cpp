#include "qiro/toolbase/proposednames.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/text/filesystempath.h"

namespace qiro {

struct ProposedNames::Known {
  std::mutex mutex;  // scripts of the run work on threads of their own
  std::vector<Place> places;
};

const OfCaller<ProposedNames::Known>& ProposedNames::ofCaller() {
  static const OfCaller<Known> known;
  return known;
}

ProposedNames::ProposedNames()
    : known_(ofCaller().get() ? ofCaller().shared() : std::make_shared<Known>()),
      scope_(ofCaller(), known_) {}

bool ProposedNames::areNone() const {
  const std::lock_guard lock(known_->mutex);
  return known_->places.empty();
}
bool ProposedNames::has(const Place& place) const {
  if (!place) return false;
  const std::lock_guard lock(known_->mutex);
  const String path = place.path();
  return std::ranges::any_of(known_->places, [&](const Place& proposed) {
    const String file = FileSystemPath(proposed.path()).GetFile();  // what has another name is not looked up
    return path.EndsWithNoCase(file.view()) && proposed == place;
  });
}

void ProposedNames::note(const Place& place) {
  Known* const known = ofCaller().get();
  if (!known || !place) return;
  const std::lock_guard lock(known->mutex);
  known->places.push_back(place);
}

}  // namespace qiro
