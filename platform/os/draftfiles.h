// New files of a folder that nobody sees before they are whole.
//
//   DraftFiles made(folder);
//   … write into made.place() under their final names …
//   made.keep("roads.dbf");      // all of them lie in the folder now; without it they go
//
// When the process dies before `keep` has ended, the next one of the same user that looks at the folder
// removes what has come into it.
#pragma once

#include <string>
#include <vector>

#include "platform/os/hiddenfolder.h"

namespace qiro {

class DraftFiles {
 public:
  explicit DraftFiles(const std::filesystem::path& folder);
  ~DraftFiles();
  DraftFiles(const DraftFiles&) = delete;
  DraftFiles& operator=(const DraftFiles&) = delete;

  std::filesystem::path place() const;
  // Where a file that is written there is to lie; its own path for all others.
  static std::filesystem::path placeOf(const std::filesystem::path& file);
  // Throws, with none of them there, when the name of `main` is taken, or that of another one by a file that says
  // something else. One that says the same stays. `mayChange` are files that old data of that name had together with others.
  void keep(const std::string& main, const std::vector<std::string>& mayChange = {});
  // The same, and files that are there go in the same step: so a dataset gets another name, with its files
  // put here under their new names (putTwice).
  void keepInsteadOf(const std::vector<std::string>& old, const std::string& main);

  // For who gives them their places himself: what they are like before, and that all are there.
  void note(const std::string& main = "") const;
  void count();

  // Throws: the file belongs to others, or nobody knows.
  [[noreturn]] static void refuseToChange(const std::filesystem::path& file);

  static void endAbandoned(const std::filesystem::path& folder, Tidying tidying);

 private:
  void put(const std::filesystem::path& file) const;

  std::filesystem::path folder_;
  HiddenFolder hidden_;
};

}  // namespace qiro
