// The python3 with which scripts run: startProcess(L"/usr/bin/env", {…, pythonProgram(), script}).
#pragma once

#include <string>

namespace qiro {

// Some systems have a script in its place that looks for the right one, which takes longer than most tools do:
// it is asked once. "python3" where there is no such script.
std::wstring pythonProgram();

}  // namespace qiro
