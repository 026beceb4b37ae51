// A note that a process leaves while it does something that must not stay half done. It is locked as long as
// the process works: whoever comes across a note that is free knows that its writer died, and ends the work.
//
//   WorkNote note(folder, "what is being done");
//   …
//   note.add("how far it came");             // the note goes with its object
//
//   WorkNote::endAbandoned(folder, [](const std::string& text) { …; return true; });   // true: it is done
//
// Notes lie in a hidden folder of their own, which appears with the first and goes with the last.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace qiro {

class WorkNote {
 public:
  // Throws when it cannot be written.
  WorkNote(const std::filesystem::path& folder, std::string_view text);
  ~WorkNote();
  WorkNote(const WorkNote&) = delete;
  WorkNote& operator=(const WorkNote&) = delete;

  bool add(std::string_view text);  // false when the disk is full
  void abandon();                   // the work could not be ended: it is left to whoever comes next

  static void endAbandoned(const std::filesystem::path& folder,
                           const std::function<bool(const std::string& text)>& end);

 private:
  void remove();

  std::filesystem::path path_;
  int file_ = -1;
};

}  // namespace qiro
