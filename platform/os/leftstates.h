// In which state a run has left its files, so that those which others have changed or put there since are
// told from them. It is kept in a hidden folder: for each file a link, by which its number in the file system
// is not given to another one, and an empty file that has the same time of change, and a mark while the file
// is being written. The disk keeps times in the order in which they were set, also when the power goes.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qiro {

class LeftStates {
 public:
  explicit LeftStates(std::filesystem::path hidden) : hidden_(std::move(hidden)) {}

  // Whether a file of a dataset tells who has written that. All others are written anew as a whole, also by
  // programs that change nothing else.
  static bool areOf(const std::filesystem::path& file, const std::filesystem::path& main);

  void note(const std::filesystem::path& file) const;  // under its own name; folders are not noted
  void noteAs(const std::string& name, const std::filesystem::path& file) const;  // one that is to get it
  std::vector<std::string> names() const;
  // Whether the file is the one that was noted under its name, and nobody has changed it since.
  bool hold(const std::filesystem::path& file) const;

  // Makes a new file that is known from the beginning. Nothing happens where there is one.
  void create(const std::filesystem::path& file) const;
  // For who changes the file often: what keeps its state, or -1, and what is done with that before a change
  // and behind.
  int open(const std::filesystem::path& file) const;
  static void markWriting(int state);
  static void put(int state, int file);

 private:
  std::filesystem::path stateOf(const std::string& name) const { return hidden_ / "states" / name; }
  std::filesystem::path linkOf(const std::string& name) const { return hidden_ / "came" / name; }
  int openNew(const std::string& name) const;

  std::filesystem::path hidden_;
};

}  // namespace qiro
