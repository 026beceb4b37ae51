#include "qiro/toolbase/replacedoutputs.h"

#include <ranges>

#include "platform/com/errorinfo.h"
#include "platform/gp/messages.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum : std::int32_t { kDeletionFailed = 601 };

}  // namespace

ReplacedOutputs::ReplacedOutputs() : outer_(dynamic_cast<ReplacedOutputs*>(current())) { setCurrent(this); }

ReplacedOutputs::~ReplacedOutputs() {
  restore(nullptr);
  setCurrent(outer_);
}

HRESULT ReplacedOutputs::setAside(IDataset* dataset) {
  Replacement replacement;
  RETURN_IF_FAILED(replacement.begin(dataset));
  replacements_.push_back(std::move(replacement));
  return S_OK;
}

HRESULT ReplacedOutputs::finish(HRESULT result, IGPMessages* messages) {
  const KeptError kept;  // why the tool failed
  if (FAILED(result)) {
    restore(messages);
  } else if (outer_) {
    std::ranges::move(replacements_, std::back_inserter(outer_->replacements_));
    replacements_.clear();
  } else {
    discard(messages);
  }
  return result;
}

void ReplacedOutputs::discard(IGPMessages* messages) {
  for (Replacement& replacement : replacements_)
    if (FAILED(replacement.keepNew()) && messages)
      GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kDeletionFailed, messages, replacement.name());
  replacements_.clear();
}

void ReplacedOutputs::restore(IGPMessages* messages) {
  for (Replacement& replacement : std::views::reverse(replacements_))
    if (FAILED(replacement.bringBack()) && messages)
      messages->AddWarning((L"The old output '" + replacement.name() +
                            L"' could not get its place back yet: it does when its workspace is opened next.")
                               .c_str());
  replacements_.clear();
}

}  // namespace qiro
