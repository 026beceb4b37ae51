// Folders of this user, hidden in another folder, for files that are on their way. Each belongs to one
// process and is locked as long as that lives; what the dead have left is found by `abandoned`. All are
// visited from the youngest to the oldest, as what stepped aside last is what lay there in the middle.
//
// Anybody may put something there, and who unpacks data of a stranger does it for him. So one counts
// whose name tells that it was made in this very place. All others, also those of a folder that was copied, stay as they
// are and mean nothing.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "platform/os/runlocks.h"
#include "platform/os/tidying.h"

namespace qiro {

class HiddenFolder {
 public:
  explicit HiddenFolder(const std::filesystem::path& holder);  // throws, with words, when none can be made
  HiddenFolder(HiddenFolder&& other) = default;
  ~HiddenFolder();  // it stays, and nobody's
  HiddenFolder& operator=(const HiddenFolder&) = delete;

  // While one stands, no other process of this user has one for the same holder. It is for short steps.
  class Turn {
   public:
    explicit Turn(const std::filesystem::path& holder);

   private:
    RunLock lock_;
  };

  // Whether an entry of a folder holds such folders: nobody needs what is in it.
  static bool isHolder(const std::filesystem::path& entry);

  // All that count.
  static std::vector<std::filesystem::path> all(const std::filesystem::path& holder);

  const std::filesystem::path& path() const { return path_; }
  void remove();

  // Calls `visit` with the folders that nobody works in, locked meanwhile.
  static void abandoned(const std::filesystem::path& holder, Tidying tidying,
                        const std::function<void(HiddenFolder&)>& visit);
  // The same with the paths of those in which another process works.
  using Visit = std::function<void(const std::filesystem::path&)>;
  static void ofOthers(const std::filesystem::path& holder, const Visit& visit);
  // And of those that another machine has made, or that nobody can tidy up: their runs may live or not.
  static void ofOtherMachines(const std::filesystem::path& holder, const Visit& visit);

 private:
  HiddenFolder() = default;
  void lockNew();
  void letGo();

  std::filesystem::path path_;
  RunLock lock_;
};

// "'roads.shp' cannot make room for new data: No space left on device."
[[noreturn]] void refuseForRoom(const std::filesystem::path& path, const std::error_code& error);

}  // namespace qiro
