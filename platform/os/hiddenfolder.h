// Folders of this user, hidden in another folder, for files that are on their way. Each belongs to one
// process and is locked as long as that lives; what the dead have left is found by `abandoned`. All are
// visited from the youngest to the oldest. Those of other users are not believed: anybody may put something
// there.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <utility>

namespace qiro {

class HiddenFolder {
 public:
  explicit HiddenFolder(const std::filesystem::path& holder);  // throws, with words, when none can be made
  HiddenFolder(HiddenFolder&& other) noexcept;
  ~HiddenFolder();  // it stays, and nobody's
  HiddenFolder& operator=(const HiddenFolder&) = delete;

  // While one stands, no other process of this user has one for the same holder. It is for short steps.
  class Turn {
   public:
    explicit Turn(const std::filesystem::path& holder);
    Turn(Turn&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
    ~Turn();
    Turn& operator=(const Turn&) = delete;

   private:
    int file_;
  };

  // Whether an entry of a folder holds such folders: nobody needs what is in it.
  static bool isHolder(const std::filesystem::path& entry);

  const std::filesystem::path& path() const { return path_; }
  void remove();

  // Calls `visit` with the folders that nobody works in, locked meanwhile.
  static void abandoned(const std::filesystem::path& holder, const std::function<void(HiddenFolder&)>& visit);
  // The same with the paths of those in which another process works.
  static void ofOthers(const std::filesystem::path& holder,
                       const std::function<void(const std::filesystem::path&)>& visit);

 private:
  HiddenFolder() = default;
  void letGo();
  [[noreturn]] void refuseUnlocked(const std::filesystem::path& holder);

  std::filesystem::path path_;
  int lock_ = -1;
};

// "'roads.shp' cannot make room for new data: No space left on device."
[[noreturn]] void refuseForRoom(const std::filesystem::path& path, const std::error_code& error);

// The same file under another name, or a copy where there are no links. Never over a file that is there. A
// link leads where it has led.
void putTwice(const std::filesystem::path& from, const std::filesystem::path& to);
// Whether one of the two was made of the other so.
bool areTwins(const std::filesystem::path& one, const std::filesystem::path& other);

}  // namespace qiro
