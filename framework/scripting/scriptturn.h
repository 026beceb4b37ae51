// Turn: the threads of a script call the geoprocessor one after the other, as steps of the thread that started it.
// They share its transactions, its toolboxes and its pipe to the host. What a thread sets, and the messages of what it
// runs, are its own; the other settings are as the first thread has them.
//
//   const Turn turn;        // around every call
//
// Soon behind the last call of a script its layers have no file open: it may be a notebook that nobody touches for days.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "platform/os/workingthread.h"
#include "qiro/scripting/gpscriptbase.h"

namespace qiro {

class Turn {
 public:
  enum class Of : std::uint8_t { call, fork };
  explicit Turn(Of what = Of::call);
  ~Turn();
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  // The script ends on this thread. For others, which may go on until the process is gone, it is over: what they
  // used is taken apart meanwhile, and must not be touched.
  static void last();
  static const wchar_t* whyOver();  // null as long as it goes on

  // Before this thread forks, which may wait long for a tool of another one: the fork has a turn. One that only begins
  // another program needs none. Waits a moment, and is false as long as more of them may help.
  static bool awaitForFork(bool beginsProgram);
  static bool hasNone();  // a forked process that has no geoprocessor, and only objects of its parent

 private:
  const Of what_;
  std::optional<WorkFor> first_;  // on other threads
  ComPtr<GpScriptBase> script_;
};

}  // namespace qiro
