// A hidden folder with links to all files of a raster, where one that lies beside it is written anew. Only
// whole does it take its place: a full disk or a death leaves the old one.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "platform/os/hiddenfolder.h"

namespace qiro::raster {

class Workshop {
 public:
  // `written`: ".ovr" begins anew, ".aux.xml" as it was.
  Workshop(const std::wstring& path, std::string written);
  ~Workshop();
  Workshop(const Workshop&) = delete;
  Workshop& operator=(const Workshop&) = delete;

  std::wstring raster() const;
  void deliver() const;  // with all closed; throws when the raster is another one by now

 private:
  void bringFilesElsewhere(const std::wstring& path);
  void bringFiles(const std::wstring& path, const std::filesystem::path& folder) const;

  std::filesystem::path raster_;
  std::string written_;
  std::filesystem::file_time_type state_;
  HiddenFolder folder_;
  std::optional<HiddenFolder> onThisMachine_;  // has the links where the raster's drive knows none
};

}  // namespace qiro::raster
