#include "platform/raster/gdal/errors.h"

#include <cpl_error.h>

#include "platform/os/files.h"

namespace qiro::raster {

void takeError(int kind, int number, const char* text) {
  auto* const errors = static_cast<Errors*>(CPLGetErrorHandlerUserData());
  if (kind < (errors->strict_ ? CE_Warning : CE_Failure) || errors->failed_) return;
  // A place that a map does not have is no failure: who asked for it goes without.
  if (std::string_view(text).starts_with("PROJ: ")) return;
  errors->failed_ = true;
  errors->number_ = number;
  errors->words_ = text;
}

Errors::Errors(bool strict) : strict_(strict) {
  CPLPushErrorHandlerEx(
      [](CPLErr kind, CPLErrorNum number, const char* text) { takeError(kind, number, text); }, this);
}
Errors::~Errors() { CPLPopErrorHandler(); }

void Errors::check(const std::wstring& what) const {
  if (failed_) fail(what);
}

void Errors::fail(const std::wstring& what) const {
  const HRESULT code = number_ == CPLE_UserInterrupt ? E_ABORT
                       : number_ == CPLE_OutOfMemory ? E_OUTOFMEMORY
                                                     : E_FAIL;
  throw Failure{code, words_.empty() ? what + L"." : what + L": " + fromUtf8(words_)};
}

}  // namespace qiro::raster
