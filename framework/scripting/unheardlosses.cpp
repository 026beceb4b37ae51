#include "framework/scripting/unheardlosses.h"

#include <cstdio>
#include <utility>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/geoprocessor.h"
#include "platform/os/utf8.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/openrows.h"

namespace qiro {

void UnheardLosses::noteAnswer(const std::wstring& member, const Variant& answer) {
  IUnknown* const made = answer.object();
  if (made && (equalNoCase(member, L"InsertCursor") || equalNoCase(member, L"UpdateCursor")))
    writers_[made] = {};
  // A tool begins when all is kept that cursors have written.
  if (!writers_.empty() && query<IGeoProcessorResult>(made))
    for (auto& [cursor, writer] : writers_) writer.hasWritten = false;
}

void UnheardLosses::noteRow(IUnknown* cursor, const std::wstring& member) {
  const auto writer = writers_.find(cursor);
  if (writer == writers_.end() || (writer->second.hasWritten && writer->second.heard.IsEmpty())) return;
  for (const wchar_t* const step : {L"InsertRow", L"UpdateRow", L"DeleteRow"})
    if (equalNoCase(member, step)) writer->second = {.hasWritten = true, .heard = {}};
}

void UnheardLosses::noteHeard(const std::wstring& words) {
  constexpr int kRemembered = 10000;  // letters
  for (auto& [cursor, writer] : writers_)
    writer.heard = (writer.heard + L"\n" + words.c_str()).Right(kRemembered);
}

void UnheardLosses::end(IUnknown* cursor) {
  check(endRows(cursor));
  if (const auto writer = writers_.find(cursor); writer != writers_.end()) writer->second.hasWritten = false;
}

// Nobody misses what was written to data that has gone: functions that work in a temporary folder let go of their cursors behind
// that, and scripts that run once more when they have put a new copy in its place.
void UnheardLosses::drop(IUnknown* cursor) {
  const HRESULT ended = answer([&] { end(cursor); });
  const auto writer = writers_.extract(cursor);
  if (SUCCEEDED(ended)) return;
  String lost = takeErrorText();
  if (lost.IsEmpty()) lost = L"A cursor could not keep its rows.";
  std::fprintf(stderr, "%s\n", toUtf8(lost.view()).c_str());
  if (!writer || !writer.mapped().hasWritten || ended == E_REPLACED_BY_OTHERS) return;
  const bool isHeard = writer.mapped().heard.Find(lost.view()) >= 0 || words().Find(lost.view()) >= 0;
  if (!isHeard) words() += (words().IsEmpty() ? L"" : L"\n") + lost;
}

bool UnheardLosses::dropNext() {
  if (writers_.empty()) return false;
  return drop(writers_.begin()->first), true;
}

String UnheardLosses::take() { return std::exchange(words(), String()); }
void UnheardLosses::refuse() {
  const String lost = take();
  if (!lost.IsEmpty())
    throw Failure{E_FAIL, (L"Nothing was done, as a cursor could not keep its rows before: " + lost).str()};
}

}  // namespace qiro
