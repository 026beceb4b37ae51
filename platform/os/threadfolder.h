// A current directory for one thread: work for another process is done where that process is.
#pragma once

namespace qiro {

// From now on the calling thread, and those that it starts, have a current directory of their own.
bool separateCurrentDirectory();

}  // namespace qiro
