// A program that answers questions, each a line, for as long as this stands. Its standard input is a socket:
// the questions come from there, and the answers go back the same way.
//
//   ChildTalk reader(L"/usr/bin/env", {L"python3", script});
//   if (reader.ask(question, answer)) …
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/os/handle.h"

namespace qiro {

class ChildTalk {
 public:
  ChildTalk(std::wstring_view program, const std::vector<std::wstring>& arguments);
  ~ChildTalk();  // the program finds the end of its input, and goes
  ChildTalk(const ChildTalk&) = delete;
  ChildTalk& operator=(const ChildTalk&) = delete;

  // False when the program has gone, or never came. Throws when the running tool is cancelled: the program is
  // ended then, and answers nothing more.
  bool ask(std::string_view question, std::string& answer);
  // Ends the talk, and waits until the program has gone.
  DWORD exitCode();

 private:
  void waitForAnswer();

  HANDLE talk_ = INVALID_HANDLE_VALUE;
  DWORD process_ = 0;
  std::string read_;  // behind the last answer
};

}  // namespace qiro
