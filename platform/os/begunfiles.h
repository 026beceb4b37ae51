// Files of a folder that a process has begun and that nobody names yet.
//
//   BegunFiles begun(folder);
//   begun.add("r1.tif");      // before it is made
//   begun.end("r1.tif");      // something names it now, or it is gone
//
// When the process dies in between, the next one of the same user finds the file among the `abandoned`.
#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/os/hiddenfolder.h"

namespace qiro {

class BegunFiles {
 public:
  explicit BegunFiles(std::filesystem::path folder) : folder_(std::move(folder)) {}

  void add(const std::string& name);
  void end(const std::string& name) noexcept;

  // Calls `visit` with the names that each dead process has left. They are forgotten when it returns.
  static void abandoned(const std::filesystem::path& folder, Tidying tidying,
                        const std::function<void(const std::vector<std::string>& names)>& visit);

 private:
  std::filesystem::path folder_;
  std::mutex mutex_;
  std::optional<HiddenFolder> notes_;  // with an empty file for each name; none while there are no names
  std::set<std::string> names_;
};

}  // namespace qiro
