// The script's own progress. While the script has the progress bar, the tools that it runs do not move it.
#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

HRESULT GpScriptBase::GetTrackCancel(ITrackCancel** cancel) {
  if (!cancel) return E_POINTER;
  *cancel = nullptr;
  if (m_messageChannel) return S_FALSE;  // cancelling is the host's matter
  return m_geoProcessor ? m_geoProcessor->get_CancelTracker(cancel) : E_FAIL;
}

// Takes the progressor off the tracker and keeps it here, so that a tool asking the tracker finds
// none. ResetProgressor puts it back. S_FALSE means that there was none to take.
HRESULT GpScriptBase::takeProgressor() {
  ComPtr<ITrackCancel> tracker;
  GetTrackCancel(tracker.out());
  m_progressor = query<IProgressor>(tracker);
  if (!m_progressor) return S_FALSE;
  return tracker->putref_Progressor(nullptr), S_OK;
}

HRESULT GpScriptBase::SetProgressor(const wchar_t* type, const wchar_t* label, std::int32_t minimum,
                                    std::int32_t maximum, std::int32_t interval) {
  // The bar goes back to the tracker first. If it were still held here, takeProgressor would find
  // none there and would overwrite the one held.
  ResetProgressor();
  if (hasHost()) {
    std::uint32_t status = 0;
    m_operations->clear();
    m_operations->add(type), m_operations->add(label);
    for (const std::int32_t number : {minimum, maximum, interval}) m_operations->add(Variant(number));
    return askForStatus(PipeOperation::setProgressor, status);
  }
  if (takeProgressor() != S_OK) return S_FALSE;
  const String kind(type);
  if (kind.CompareNoCase(L"default") == 0) return m_progressor->put_Message(label), S_OK;
  const auto steps = kind.CompareNoCase(L"step") == 0 ? query<IStepProgressor>(m_progressor) : nullptr;
  if (!steps) return S_FALSE;
  // For 0, 100 and 5 the bar starts at 0, and each position of -1 moves it on by 5. The range is
  // set before the position, which has to lie in it.
  steps->put_MinRange(minimum);
  steps->put_MaxRange(maximum);
  steps->put_StepValue(interval);
  steps->put_Position(minimum);
  steps->put_Message(label);
  steps->Show();
  return S_OK;
}

HRESULT GpScriptBase::ResetProgressor() {
  if (hasHost()) {
    // This operation has no items, so its word goes alone, without a blob.
    m_operations->writeWord(static_cast<std::uint32_t>(PipeOperation::resetProgressor));
    return m_operations->readStatus() == 1 ? S_OK : E_FAIL;
  }
  if (!m_progressor) return S_FALSE;
  ComPtr<ITrackCancel> tracker;
  m_progressor->Hide();
  GetTrackCancel(tracker.out());
  // Given back before it is let go here, so that the tools find it again.
  if (tracker) tracker->putref_Progressor(m_progressor.get());
  m_progressor.reset();
  return S_OK;
}

HRESULT GpScriptBase::SetProgressorLabel(const wchar_t* label) {
  if (hasHost()) {
    std::uint32_t status = 0;
    m_operations->clear();
    m_operations->add(label);
    return askForStatus(PipeOperation::setProgressorLabel, status);
  }
  // A label alone is enough to take the bar, without SetProgressor before it.
  if (!m_progressor && takeProgressor() != S_OK) return S_FALSE;
  return m_progressor->put_Message(label), S_OK;
}

HRESULT GpScriptBase::SetProgressorPosition(std::int32_t position) {
  if (hasHost()) {
    m_operations->writeWord(static_cast<std::uint32_t>(PipeOperation::setProgressorPosition));
    // The number travels as an unsigned word: -1 goes as 0xFFFFFFFF.
    m_operations->writeWord(static_cast<std::uint32_t>(position));
    return m_operations->readStatus() == 1 ? S_OK : E_FAIL;
  }
  const auto steps = query<IStepProgressor>(m_progressor);
  if (!steps) return S_FALSE;
  // -1 asks for one step of the set size instead of a place.
  return position == -1 ? steps->Step() : steps->put_Position(position), S_OK;
}

}  // namespace qiro
