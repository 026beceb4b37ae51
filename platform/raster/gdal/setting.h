// A setting of the library below for this thread, as long as the object stands. What it sets up on the way keeps
// to it later; the copies that its helpers make of that do not.
#pragma once

#include <optional>
#include <string>

namespace qiro::raster {

class Setting {
 public:
  Setting(const char* name, const char* value);  // without a value all stays as it is
  ~Setting();
  Setting(const Setting&) = delete;
  Setting& operator=(const Setting&) = delete;

 private:
  const char* name_;
  std::optional<std::string> before_;
};

}  // namespace qiro::raster
