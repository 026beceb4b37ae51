#include "qiro/toolbase/replacedoutputs.h"

#include <algorithm>
#include <ranges>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/messages.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum : std::int32_t { kDeletionFailed = 601 };

}  // namespace

ReplacedOutputs::ReplacedOutputs(std::optional<bool> overwrite)
    : outer_(dynamic_cast<ReplacedOutputs*>(current())), overwrite_(overwrite) {
  setCurrent(this);
}

ReplacedOutputs::~ReplacedOutputs() {
  restore(nullptr);
  setCurrent(outer_);
}

void ReplacedOutputs::add(Replacement replacement) {
  const std::lock_guard lock(mutex_);
  replacements_.push_back(std::move(replacement));
}

// A tool may write twice to what it has made itself.
bool ReplacedOutputs::mayReplace(const Place& place) const {
  {
    const std::lock_guard lock(mutex_);
    if (std::ranges::any_of(replacements_, [&](const Replacement& made) { return made.isNewAt(place); }))
      return true;
  }
  return overwrite_ ? *overwrite_ : !outer_ || outer_->mayReplace(place);
}

HRESULT ReplacedOutputs::finish(HRESULT result, IGPMessages* messages) {
  if (SUCCEEDED(result) && !outer_) {
    if (const HRESULT kept = discard(messages); FAILED(kept)) result = kept;
    if (SUCCEEDED(result)) whenBack_.clear();
  } else if (SUCCEEDED(result)) {
    for (Replacement& replacement : std::exchange(replacements_, {})) outer_->add(std::move(replacement));
    for (auto& step : std::exchange(whenBack_, {})) whenBack(std::move(step));
  }
  const KeptError why;  // the tool failed
  restore(messages);
  return result;
}

void ReplacedOutputs::whenBack(std::function<void()> step) {
  if (!outer_) return;
  const std::lock_guard lock(outer_->mutex_);
  outer_->whenBack_.push_back(std::move(step));
}

HRESULT ReplacedOutputs::discard(IGPMessages* messages) {
  return Replacement::keepAll(replacements_, [&](const String& old) {
    if (messages) GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kDeletionFailed, messages, old);
  });
}

void ReplacedOutputs::restore(IGPMessages* messages) {
  for (Replacement& replacement : std::views::reverse(replacements_))
    if (FAILED(replacement.bringBack()) && messages)
      messages->AddWarning((L"The old output '" + replacement.name() +
                            L"' could not get its place back yet: it does when its workspace is opened next.")
                               .c_str());
  replacements_.clear();
  const auto steps = std::exchange(whenBack_, {});
  for (const auto& step : std::views::reverse(steps)) step();
}

}  // namespace qiro
