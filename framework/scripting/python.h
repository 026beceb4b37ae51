// The Python with which scripts run: startProcess(L"/usr/bin/env", {…, pythonProgram(), script}).
#pragma once

#include <memory>
#include <string>

#include "platform/com/caller.h"

namespace qiro {

// That of the script for which this thread works, or which this process is: what can be imported there can be in the tools
// that it calls. Else the first python3 of PATH. Some systems have a script in its place that looks for the right one,
// which takes longer than most tools do: it is asked once. "python3" where there is no such script.
std::wstring pythonProgram();

void setPythonOfProcess(std::wstring program);

// While one lives, its thread works for a script that `program` runs. Null stands for the caller's.
class PythonOfScript {
 public:
  explicit PythonOfScript(std::shared_ptr<const std::wstring> program);

 private:
  const OfCaller<const std::wstring>::Scope scope_;
};

}  // namespace qiro
