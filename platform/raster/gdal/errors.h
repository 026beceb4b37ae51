// What GDAL says on this thread while the object stands. Some failures, such as a full disk, are told only
// when a file is closed, and only here: close first, then `check`.
#pragma once

#include <string>

#include "platform/com/answer.h"

namespace qiro::raster {

class Errors {
 public:
  // `strict`: warnings count as failures.
  explicit Errors(bool strict = false);
  ~Errors();
  Errors(const Errors&) = delete;
  Errors& operator=(const Errors&) = delete;

  bool any() const { return failed_; }
  // Throws a Failure that begins with `what` ("'x.tif' cannot be written") when something went wrong.
  void check(const std::wstring& what) const;
  [[noreturn]] void fail(const std::wstring& what) const;

 private:
  friend void takeError(int kind, int number, const char* text);

  bool strict_;
  bool failed_ = false;
  int number_ = 0;
  std::string words_;  // of the first failure
};

}  // namespace qiro::raster
