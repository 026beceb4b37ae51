/*
 * Gathers what GDAL reports on this thread into the object that stands, and throws it as a Failure
 * once a caller asks. The constructor pushes a handler and the destructor pops it, so objects must
 * end in the reverse order of their making. `tellProgress` lets a caller's function stop a long
 * call and remembers that for `fail`.
 */
#include "platform/raster/gdal/errors.h"

#include <cpl_error.h>

#include "platform/os/files.h"

namespace qiro::raster {

void takeError(int kind, int number, const char* text) {
  auto* const errors = static_cast<Errors*>(CPLGetErrorHandlerUserData());
  if (kind < (errors->strict_ ? CE_Warning : CE_Failure) || errors->failed_) return;
  // Places that a map does not have are no failure: who asked for them goes without, or says so himself.
  const std::string_view said = text;
  errors->failed_ = !said.starts_with("PROJ: ") && !said.starts_with("Too many points (");
  // Number and words are kept for ignored messages too; the next one replaces them, until a
  // failure sets `failed_` and holds them fast.
  errors->number_ = number;
  errors->words_ = text;
}

Errors::Errors(bool strict) : strict_(strict) {
  CPLPushErrorHandlerEx(
      [](CPLErr kind, CPLErrorNum number, const char* text) { takeError(kind, number, text); }, this);
}
Errors::Errors(const Progress& progress, bool strict) : Errors(strict) { progress_ = &progress; }
Errors::~Errors() { CPLPopErrorHandler(); }

void Errors::check(const std::wstring& what) const {
  if (failed_) fail(what);
}

void Errors::fail(const std::wstring& what) const {
  const HRESULT code = hasStopped_ || number_ == CPLE_UserInterrupt ? E_ABORT
                       : number_ == CPLE_OutOfMemory                ? E_OUTOFMEMORY
                                                                    : E_FAIL;
  throw Failure{code, words_.empty() ? what + L"." : what + L": " + fromUtf8(words_)};
}

int tellProgress(double done, const char*, void* arg) {
  auto& errors = *static_cast<Errors*>(arg);
  if (*errors.progress_ && !(*errors.progress_)(done)) errors.hasStopped_ = true;
  return !errors.hasStopped_;
}

}  // namespace qiro::raster
