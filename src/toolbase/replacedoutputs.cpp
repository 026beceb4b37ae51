/*
 * Remembers what outputs have replaced during a run, and either lets the replacements stand or
 * brings the old data back. Each object makes itself the current one and puts the former one back
 * at its end, so they have to end in the reverse order of their making. One that works inside a
 * tool passes its replacements up when it succeeds; the one without a tool above it decides for
 * good.
 */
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

// tool_ is initialised from outer_, so outer_ has to be declared before it in the class.
ReplacedOutputs::ReplacedOutputs() : outer_(current()), tool_(outer_) { setCurrent(this); }
ReplacedOutputs::ReplacedOutputs(bool overwrite) : outer_(current()), overwrite_(overwrite) {
  setCurrent(this);
}

ReplacedOutputs::~ReplacedOutputs() {
  // finish empties the list, so this brings something back only when the object ends without it,
  // as after an early return.
  restore(nullptr);
  setCurrent(outer_);
}

void ReplacedOutputs::add(Replacement replacement) { replacements_.push_back(std::move(replacement)); }

void ReplacedOutputs::refuse(const std::wstring& why) {
  refused_ = why;
  // The refusal climbs to the outermost object, so that keep fails there too, even if a tool in
  // between ignored the failure.
  if (tool_) tool_->refuse(why);
}

// A tool may write twice to what it has made itself.
bool ReplacedOutputs::mayReplace(const Place& place) const {
  const auto isNew = [&](const Replacement& made) { return made.isNewAt(place); };
  return std::ranges::any_of(replacements_, isNew) || (tool_ ? tool_->mayReplace(place) : overwrite_);
}

HRESULT ReplacedOutputs::finish(HRESULT result, IGPMessages* messages) {
  if (SUCCEEDED(result))
    if (const HRESULT kept = keep(messages); FAILED(kept)) result = kept;
  const KeptError why;  // the tool failed
  restore(messages);
  return result;
}

HRESULT ReplacedOutputs::keep(IGPMessages* messages) {
  if (!refused_.empty()) return reportError(E_FAIL, refused_);
  if (!tool_)
    return Replacement::keepAll(replacements_, [&](const String& old) {
      if (messages) GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kDeletionFailed, messages, old);
    });
  // The exchange empties the own list first; the restore that follows in finish then finds nothing
  // to undo.
  for (Replacement& replacement : std::exchange(replacements_, {})) tool_->add(std::move(replacement));
  return S_OK;
}

void ReplacedOutputs::restore(IGPMessages* messages) {
  // The latest replacement is undone first, so that an earlier one finds its place as it left it.
  for (Replacement& replacement : std::views::reverse(replacements_)) {
    // Taken before bringBack, since that may change the name; the comparison below tells whether
    // it did.
    const String name = replacement.name();
    const bool isBack = SUCCEEDED(replacement.bringBack());
    if (!messages || (isBack && replacement.name() == name)) continue;
    const std::wstring now =
        isBack
            ? L"' is called '" + replacement.name().str() + L"' now: others have put something in its place."
            : L"' could not get its place back yet: it does when its workspace is opened next.";
    messages->AddWarning((L"The old output '" + name.str() + now).c_str());
  }
  replacements_.clear();
}

}  // namespace qiro
