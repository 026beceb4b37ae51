// A folder that goes in one step: who dies meanwhile leaves all of it or nothing. Some disks keep files that are
// still open beside the others; these go with the object, when nobody has them open any more.
#pragma once

#include <optional>

#include "platform/os/hiddenfolder.h"

namespace qiro {

class RemovedFolder {
 public:
  RemovedFolder() = default;
  ~RemovedFolder();
  RemovedFolder(const RemovedFolder&) = delete;
  RemovedFolder& operator=(const RemovedFolder&) = delete;

  void take(const std::filesystem::path& folder);  // throws, with words, when it stays

 private:
  std::optional<HiddenFolder> hidden_;
};

}  // namespace qiro
