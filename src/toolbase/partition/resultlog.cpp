/*
 * Collects a record for each partition done and writes them, with the messages so far, as one
 * UTF-8 text file. The whole file is rebuilt at each write, so writeNowAndThen skips writes that
 * come too soon after the last and notes that the file is behind. writeRest must therefore follow
 * the last partition to bring in what was skipped.
 */
#include "src/toolbase/partition/resultlog.h"

#include <ctime>
#include <utility>

#include "platform/os/handle.h"
#include "platform/os/process.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

std::wstring readableTime(std::int64_t secondsSince1970) {
  const std::time_t time = secondsSince1970;
  char text[32] = {};
  // ctime_r ends its text with a line break, which would split the record's line; a time it cannot
  // convert gives an empty text.
  std::wstring line = fromUtf8(ctime_r(&time, text) ? text : "");
  if (line.ends_with(L'\n')) line.pop_back();
  return line;
}

}  // namespace

// The folder is joined to the name as it stands, so it must end with its separator.
ResultLog::ResultLog(const String& jobFolder, const String& jobName)
    : path_(jobFolder + String::formatted(L"%s_%s_%s_%ld_result.txt", asFileName(jobName),
                                          timeStamp(std::time(nullptr)), GetComputerNameW(),
                                          GetCurrentProcessId())) {}

void ResultLog::add(std::int32_t partition, std::int32_t milliseconds) {
  records_.push_back({partition, std::time(nullptr), milliseconds});
}

void ResultLog::writeNowAndThen(IGPMessages* messages) {
  constexpr int kPart = 20;
  const auto start = std::chrono::steady_clock::now();
  isBehind_ = start < next_;
  if (isBehind_) return;
  write(messages);
  const auto end = std::chrono::steady_clock::now();
  // A write that took 50 milliseconds puts the next one off by 1000, which keeps writing below a
  // twentieth of the time.
  next_ = end + kPart * (end - start);
}

void ResultLog::writeRest(IGPMessages* messages) {
  if (std::exchange(isBehind_, false)) write(messages);
}

HRESULT ResultLog::write(IGPMessages* messages) const {
  if (!messages) return E_POINTER;
  std::wstring text = formatText(L"Number of partitions processed: %ld\r\n", std::ssize(records_));
  for (const Record& record : records_) {
    text += formatText(L"%s_%ld\t%ld\t%s\t%g\r\n", GetComputerNameW(), GetCurrentProcessId(),
                       record.partition, readableTime(record.end), record.milliseconds / 1000.0);
  }
  text += L"\r\n";
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPMessage> message;
    BString description;
    if (SUCCEEDED(messages->get_Message(i, message.out())) && message)
      message->get_Description(description.out());
    // A message that cannot be read leaves an empty line.
    text += std::wstring(description.view()) + L"\r\n";
  }
  // Not brought to the disk each time: that would take longer than many a partition.
  const HANDLE file = createFile(path_.view());
  if (file == INVALID_HANDLE_VALUE) return E_FAIL;
  const std::string bytes = toUtf8(text);
  DWORD done = 0;
  for (std::size_t at = 0; at < bytes.size(); at += done) {
    if (!WriteFile(file, bytes.data() + at, static_cast<DWORD>(bytes.size() - at), &done)) break;
  }
  CloseHandle(file);
  return S_OK;
}

}  // namespace qiro
