/*
 * Stands between a running tool and the caller's cancel tracker. Questions about cancelling go on
 * to the caller until one Continue says stop; that answer is then kept. The same calls serve as a
 * clock: when enough time has passed, the folder is measured and its size put behind the progress
 * message.
 */
#include "src/consolidation/packagetracker.h"

#include <chrono>
#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/told.h"
#include "qiro/support/library.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
constexpr auto kBetweenMeasures = std::chrono::seconds(1);
constexpr int kFirstUnit = 1705, kLastUnit = 1708;  // KB to TB

// What goes away meanwhile counts for nothing.
std::uint64_t bytesIn(const String& folder) {
  std::uint64_t total = 0;
  std::error_code error;
  // A folder that cannot be opened sets the error, and the sum stays 0.
  fs::recursive_directory_iterator entry(toSystemPath(folder.view()), error);
  while (!error && entry != fs::recursive_directory_iterator()) {
    std::error_code gone;
    // On failure file_size returns the largest number there is, which would ruin the sum.
    if (const auto bytes = entry->is_regular_file(gone) ? entry->file_size(gone) : 0; !gone) total += bytes;
    entry.increment(error);
  }
  return total;
}

class PackageTracker final : public Object<ITrackCancel, ICancelStatus> {
 public:
  PackageTracker(ITrackCancel* caller, const String& folder) : caller_(caller), folder_(folder) {
    caller->get_Progressor(progressor_.out());
    // Read once, before any size is shown; otherwise each size would be put behind the one before.
    message_ = told(progressor_, &IProgressor::get_Message);
  }
  // The last measure may be out of date by now, so the final size is shown here.
  ~PackageTracker() override { showSize(); }

  HRESULT Cancel() override { return caller_->Cancel(); }
  HRESULT Reset() override { return caller_->Reset(); }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    VARIANT_BOOL more = VARIANT_TRUE;
    // A failing call counts as cancelled too. Once set, the caller is not asked again, even after
    // Reset.
    if (!cancelled_) cancelled_ = caller_->Continue(&more) != S_OK || !more;
    if (goOn) *goOn = toVariantBool(!cancelled_);
    if (cancelled_) return S_FALSE;
    if (progressor_ && Clock::now() - measured_ >= kBetweenMeasures) showSize();
    return S_OK;
  }
  HRESULT get_Progressor(IProgressor** progressor) override { return caller_->get_Progressor(progressor); }
  HRESULT putref_Progressor(IProgressor* progressor) override {
    return caller_->putref_Progressor(progressor);
  }

  HRESULT get_Cancelled(VARIANT_BOOL* cancelled) override {
    VARIANT_BOOL more = VARIANT_TRUE;
    // A caller without ICancelStatus is asked through Continue instead.
    const auto status = query<ICancelStatus>(caller_);
    if (status && !cancelled_) return status->get_Cancelled(cancelled);
    if (!cancelled_) cancelled_ = caller_->Continue(&more) != S_OK || !more;
    return answerBool(cancelled_, cancelled);
  }

 private:
  void showSize() {
    if (!progressor_) return;
    const String size = textOfPackageSize(bytesIn(folder_));
    progressor_->put_Message(message_.IsEmpty() ? size : message_ + L" (" + size + L")");
    // Taken after the walk, so that a slow one is still followed by a full pause.
    measured_ = Clock::now();
  }

  const ComPtr<ITrackCancel> caller_;
  const String folder_;
  ComPtr<IProgressor> progressor_;
  String message_;
  bool cancelled_ = false;
  Clock::time_point measured_ = Clock::now();
};

}  // namespace

ComPtr<ITrackCancel> trackPackage(ITrackCancel* caller, const String& folder) {
  return caller ? make<PackageTracker>(caller, folder) : nullptr;
}

// Rounds down at each step: 12,345,678 bytes give 12,345 KB, then 12 MB, and 999 bytes give 0 KB.
// Beyond the last unit the count just grows; even the largest input leaves about 18 million there,
// which fits the cast.
String textOfPackageSize(std::uint64_t bytes) {
  std::uint64_t count = bytes / 1000;
  int unit = kFirstUnit;
  for (; count >= 1000 && unit < kLastUnit; ++unit) count /= 1000;
  return String::formatted(String(unit, resourceModule()), static_cast<std::int32_t>(count));
}

}  // namespace qiro::consolidation
