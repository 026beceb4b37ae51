/*
 * Tells the user of rows that were left out and writes their ids to a temporary text file. The add
 * methods differ in their warning, and all of them end in list, which makes the file at its first
 * call.
 */
#include "src/copying/failedrows.h"

#include "platform/geodatabase/dataset.h"
#include "platform/os/files.h"
#include "platform/text/told.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum : std::int32_t { kFailedWithReason = 594, kListLiesAt = 595, kRefusesNull = 596, kFailed = 597 };
constexpr int kOutsideText = 5102;

}  // namespace

FailedRows::FailedRows(IDataset* input, IGPMessages* messages)
    : name_(told(input, &IDataset::get_Name)), messages_(messages) {
  // The name becomes part of a file name, where a slash would be read as a folder.
  name_.Replace(L'/', L'_');
}

void FailedRows::addFailed(std::int64_t id, const String& reason) {
  if (messages_ && reason.IsEmpty())
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kFailed, messages_, id);
  else if (messages_)
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kFailedWithReason, messages_, id, reason);
  list(id);
}

void FailedRows::addOutside(std::int64_t id) {
  // Once any problem has been listed, shapes out of range are only written to the file.
  if (any_) return list(id);
  addFailed(id, outside());
}

String FailedRows::outside() { return String(kOutsideText, resourceModule()); }

void FailedRows::addNull(std::int64_t id, const String& fields) {
  if (messages_)
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kRefusesNull, messages_, id, fields);
  list(id);
}

void FailedRows::list(std::int64_t id) {
  // The flag is set even if no file can be made, so that is tried once and later ids are dropped
  // without further messages.
  if (!std::exchange(any_, true)) {
    const std::wstring path = GetTempFileNameW(temporaryFolder(), (name_ + L"fid").view());
    if (!path.empty()) file_.reset(std::fopen(toSystemPath(path).c_str(), "w+"));
    if (file_ && messages_)
      GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kListLiesAt, messages_, path);
  }
  if (file_) std::fprintf(file_.get(), "%lld\n", static_cast<long long>(id));
}

}  // namespace qiro
