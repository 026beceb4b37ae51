/*
 * Keeps a progressor in taken_ while a script shows its own progress, and hands it to the tracker
 * again at the end. Starting or setting a label takes it, moving works only on what is already
 * held, and giving back lets it go.
 */
#include "qiro/scripting/scriptprogress.h"

#include "platform/text/string.h"

namespace qiro {

HRESULT ScriptProgress::take(ITrackCancel* tracker) {
  taken_ = query<IProgressor>(tracker);
  return taken_ ? tracker->putref_Progressor(nullptr) : S_FALSE;
}

HRESULT ScriptProgress::start(ITrackCancel* tracker, const wchar_t* kind, const wchar_t* label,
                              const Range& range) {
  // Must come before take, which overwrites taken_: a progressor still held would otherwise never
  // return to its tracker.
  giveBack(tracker);
  if (take(tracker) != S_OK) return S_FALSE;
  if (String(kind).CompareNoCase(L"default") == 0) {
    taken_->put_Message(label);
    return S_OK;
  }
  const auto steps = String(kind).CompareNoCase(L"step") == 0 ? query<IStepProgressor>(taken_) : nullptr;
  if (!steps) return S_FALSE;
  steps->put_MinRange(range.minimum);
  steps->put_MaxRange(range.maximum);
  steps->put_StepValue(range.interval);
  steps->put_Position(range.minimum);
  steps->put_Message(label);
  steps->Show();
  return S_OK;
}

HRESULT ScriptProgress::setLabel(ITrackCancel* tracker, const wchar_t* label) {
  if (!taken_ && take(tracker) != S_OK) return S_FALSE;
  taken_->put_Message(label);
  return S_OK;
}

// A position of -1 advances by the interval set at the start. Nothing is taken here, so without an
// earlier start or label the answer is S_FALSE.
HRESULT ScriptProgress::moveTo(std::int32_t position) {
  const auto steps = query<IStepProgressor>(taken_);
  if (!steps) return S_FALSE;
  if (position == -1)
    steps->Step();
  else
    steps->put_Position(position);
  return S_OK;
}

HRESULT ScriptProgress::giveBack(ITrackCancel* tracker) {
  if (!taken_) return S_FALSE;
  taken_->Hide();
  // With no tracker the progressor is still hidden and released.
  if (tracker) tracker->putref_Progressor(taken_.get());
  taken_.reset();
  return S_OK;
}

}  // namespace qiro
