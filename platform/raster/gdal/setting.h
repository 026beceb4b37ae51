// A setting of the library below for this thread, as long as the object stands. What it sets up on the way keeps
// to it later; the copies that its helpers make of that do not.
#pragma once

#include <cpl_conv.h>

#include <optional>
#include <string>

namespace qiro::raster {

class Setting {
 public:
  // Without a value all stays as it is.
  Setting(const char* name, const char* value) : name_(name) {
    if (const char* const own = CPLGetThreadLocalConfigOption(name, nullptr)) before_ = own;
    if (value) CPLSetThreadLocalConfigOption(name, value);
  }
  ~Setting() { CPLSetThreadLocalConfigOption(name_, before_ ? before_->c_str() : nullptr); }
  Setting(const Setting&) = delete;
  Setting& operator=(const Setting&) = delete;

 private:
  const char* name_;
  std::optional<std::string> before_;
};

}  // namespace qiro::raster
