#include "platform/geodatabase/table/toldnumbers.h"

#include <utility>

#include "platform/com/answer.h"
#include "platform/geodatabase/store/onecall.h"

namespace qiro {

// Who asks twice in a call may have made his plan by the first answer: both must hold.
void ToldNumbers::tell(const Table& now) {
  const unsigned call = store::OneCall::number();
  const std::lock_guard lock(mutex_);
  if (told_.call != call) told_ = {nullptr, call};
  if (told_.table && !told_.isOwnChange && !now->hasNumbersOf(*told_.table)) told_.isContradicted = true;
  told_.table = now;
}

void ToldNumbers::forget(bool stay) {
  const std::lock_guard lock(mutex_);
  const unsigned call = store::OneCall::number();
  if (!stay || told_.call != call) told_ = {nullptr, call};
  told_.isOwnChange = true;
}

void ToldNumbers::need(const Table& now) {
  {
    const std::lock_guard lock(mutex_);
    if (!told_.table || told_.call != store::OneCall::number()) return;
    // Where the caller has undone his own changes, fields behind the others have gone.
    const bool areSame =
        now->hasNumbersOf(*told_.table) || (told_.isOwnChange && told_.table->hasNumbersOf(*now));
    if (areSame) told_.table = now;
    // Somebody may pass over the refusal, as who counts rows for the progress. The copy must not go on.
    if (!areSame && !told_.isOwnChange) told_.isContradicted = true;
    if (areSame && !told_.isContradicted) return;
  }
  throw Failure{E_FAIL, L"Others have changed the fields of '" + now->name +
                            L"' just now. Do again what was begun with it."};
}

}  // namespace qiro
