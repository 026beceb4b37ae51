#include "qiro/toolbase/proposednames.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/text/filesystempath.h"

namespace qiro {

struct ProposedNames::Known {
  std::mutex mutex;  // scripts work on threads of their own
  std::vector<std::pair<Place, std::shared_ptr<const void>>> places;

  static const OfCaller<Known> ofCaller;
};
const OfCaller<ProposedNames::Known> ProposedNames::Known::ofCaller;

ProposedNames::ProposedNames() : known_(std::make_shared<Known>()), scope_(Known::ofCaller, known_) {}

bool ProposedNames::areNone() const {
  const std::lock_guard lock(known_->mutex);
  return known_->places.empty();
}
std::shared_ptr<const void> ProposedNames::hold(const Place& place) const {
  const std::lock_guard lock(known_->mutex);
  const String path = place.path();
  const auto found = std::ranges::find_if(known_->places, [&](const auto& each) {
    const Place& proposed = each.first;
    const String file = FileSystemPath(proposed.path()).GetFile();  // what has another name is not looked up
    return path.EndsWithNoCase(file.view()) && proposed == place;
  });
  return found == known_->places.end() ? nullptr : found->second;
}

// Who cannot hold it will hear why when he writes there.
void ProposedNames::note(const Place& place) {
  Known* const known = Known::ofCaller.get();
  const KeptError quiet;
  std::shared_ptr<const void> held;
  if (!known || !place || FAILED(answer([&] { held = holdPlace(place); })) || !held) return;
  const std::lock_guard lock(known->mutex);
  known->places.emplace_back(place, std::move(held));
}

}  // namespace qiro
