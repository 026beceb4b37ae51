// What GDAL says on this thread while the object stands. Some failures, such as a full disk, are told only
// when a file is closed, and only here: close first, then `check`.
#pragma once

#include <atomic>
#include <string>

#include "platform/com/answer.h"
#include "platform/raster/rasterengine.h"

namespace qiro::raster {

class Errors {
 public:
  // `strict`: warnings count as failures.
  explicit Errors(bool strict = false);
  // For calls that get `tellProgress` and this object: what `progress` has stopped fails as cancelled.
  explicit Errors(const Progress& progress, bool strict = false);
  ~Errors();
  Errors(const Errors&) = delete;
  Errors& operator=(const Errors&) = delete;

  bool any() const { return failed_; }
  // Throws a Failure that begins with `what` ("'x.tif' cannot be written") when something went wrong.
  void check(const std::wstring& what) const;
  [[noreturn]] void fail(const std::wstring& what) const;

 private:
  friend void takeError(int kind, int number, const char* text);
  friend int tellProgress(double done, const char* words, void* errors);

  const Progress* progress_ = nullptr;
  std::atomic<bool> hasStopped_ = false;  // GDAL asks in any of its threads, and may say nothing in this one
  bool strict_;
  bool failed_ = false;
  int number_ = 0;
  std::string words_;  // of the first failure
};

int tellProgress(double done, const char* words, void* errors);

}  // namespace qiro::raster
