// The script's own progress. A script with a host shows it there, whoever does its work.
#include "qiro/scripting/gpscriptbase.h"

namespace qiro {
namespace {

// Also a host that does no work for the script shows its progress: it is asked nothing else.
HRESULT resultOf(PipeChannel& host) {
  // The host answers with one word: 1 is success, 2 is S_FALSE, and any other value counts as
  // failure.
  const std::uint32_t status = host.readWord();
  return status == 1 ? S_OK : status == 2 ? S_FALSE : E_FAIL;
}

// Writes the operation first, then its numbers as bare words, and reads the answer last. The
// answer must be read before the next question, or that one would get this one's status.
HRESULT askWithNumbers(PipeChannel& host, PipeOperation operation,
                       std::initializer_list<std::int32_t> words) {
  host.writeWord(static_cast<std::uint32_t>(operation));
  for (const std::int32_t word : words) host.writeWord(static_cast<std::uint32_t>(word));
  return resultOf(host);
}

}  // namespace

// Success alone doesn't mean there is a tracker: with a host the result is S_FALSE and the pointer
// stays null.
HRESULT GpScriptBase::GetTrackCancel(ITrackCancel** cancel) {
  if (!cancel) return E_POINTER;
  *cancel = nullptr;
  if (m_messageChannel) return S_FALSE;  // cancelling is the host's matter
  return m_geoProcessor ? m_geoProcessor->get_CancelTracker(cancel) : E_FAIL;
}

// Drops the result of GetTrackCancel, so a caller learns of a missing tracker only by the null
// pointer.
ComPtr<ITrackCancel> GpScriptBase::tracker() {
  ComPtr<ITrackCancel> cancel;
  GetTrackCancel(cancel.out());
  return cancel;
}

HRESULT GpScriptBase::SetProgressor(const wchar_t* type, const wchar_t* label, std::int32_t minimum,
                                    std::int32_t maximum, std::int32_t interval) {
  if (!m_messageChannel) return m_progress.start(tracker().get(), type, label, {minimum, maximum, interval});
  // Ends the earlier progress first. Its answer is read inside the call, so the pipe is free for
  // the question below, and a failure there doesn't stop the new progressor.
  ResetProgressor();
  m_messageChannel->clear();
  m_messageChannel->add(type), m_messageChannel->add(label);
  // The numbers follow type and label in the order minimum, maximum, interval. The values carry no
  // names, so this order is part of the agreement with the host.
  for (const std::int32_t number : {minimum, maximum, interval}) m_messageChannel->add(Variant(number));
  return m_messageChannel->ask(PipeOperation::setProgressor) ? resultOf(*m_messageChannel) : E_FAIL;
}

HRESULT GpScriptBase::ResetProgressor() {
  return m_messageChannel ? askWithNumbers(*m_messageChannel, PipeOperation::resetProgressor, {})
                          : m_progress.giveBack(tracker().get());
}

HRESULT GpScriptBase::SetProgressorLabel(const wchar_t* label) {
  if (!m_messageChannel) return m_progress.setLabel(tracker().get(), label);
  m_messageChannel->clear();
  m_messageChannel->add(label);
  return m_messageChannel->ask(PipeOperation::setProgressorLabel) ? resultOf(*m_messageChannel) : E_FAIL;
}

// Without a host, a position of -1 means one step forward; with one, the number is sent as it is.
HRESULT GpScriptBase::SetProgressorPosition(std::int32_t position) {
  return m_messageChannel
             ? askWithNumbers(*m_messageChannel, PipeOperation::setProgressorPosition, {position})
             : m_progress.moveTo(position);
}

}  // namespace qiro
