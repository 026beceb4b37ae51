// A handle holds the system's file number; for the files of this folder alone.
#pragma once

#include <cstdint>

#include "platform/os/handle.h"

namespace qiro {

inline HANDLE handleOf(int file) { return reinterpret_cast<HANDLE>(static_cast<std::intptr_t>(file)); }
inline int descriptorOf(HANDLE handle) { return static_cast<int>(reinterpret_cast<std::intptr_t>(handle)); }

}  // namespace qiro
