// Whether a file lies on a disk of this machine. What is not known may be a network, whose machines share no memory.
#pragma once

namespace qiro {

bool isOnLocalDisk(const char* file);

}  // namespace qiro
