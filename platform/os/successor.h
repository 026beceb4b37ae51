// A folder that waits for the place of another one, and gets it as soon as this thread deletes that: in the same
// step where the disk can exchange folders, and else in the next.
//
//   const Successor successor(made, place);
//   … delete the folder at `place` …       // `made` lies there now
#pragma once

#include <filesystem>
#include <system_error>

namespace qiro {

class Successor {
 public:
  Successor(std::filesystem::path made, std::filesystem::path place);
  ~Successor();
  Successor(const Successor&) = delete;
  Successor& operator=(const Successor&) = delete;

  // For who deletes a folder: moves it away, and what waits for its place there. Else it stays where it is.
  static std::error_code moveAway(const std::filesystem::path& folder, const std::filesystem::path& aside);
  // The same without a place to go to: answers where the folder is now.
  static std::filesystem::path exchange(const std::filesystem::path& folder);

 private:
  bool exchange() const;
  std::filesystem::path made_, place_;
  Successor* outer_;
};

}  // namespace qiro
