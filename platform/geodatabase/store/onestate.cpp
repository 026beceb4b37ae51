/*
 * Keeps the states of a thread as a chain through outer_ and puts what is to be shared into the
 * innermost.
 */
#include "platform/geodatabase/onestate.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace qiro {
namespace {
thread_local OneState* innermost = nullptr;
}  // namespace

OneState::OneState(bool isKept) : outer_(innermost), isKept_(isKept) {
  innermost = this;
  if (!isKept)
    for (OneState* each = outer_; each; each = each->outer_) each->states_.clear();
}
OneState::~OneState() {
  // From here on isKept() speaks of the outer state; where that keeps nothing, states_ ends here.
  innermost = outer_;
  // What belongs to a larger look goes on with it.
  if (isKept()) std::ranges::move(states_, std::back_inserter(outer_->states_));
}

bool OneState::isKept() { return innermost && innermost->isKept_; }
void OneState::keep(std::shared_ptr<void> state) { innermost->states_.push_back(std::move(state)); }

}  // namespace qiro
