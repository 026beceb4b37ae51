// The frame of what a script and its host say to each other over a pipe: 4-byte words, and blobs with their
// size in front. A wait for an answer has no time-out, and ends when the pipe breaks.
#pragma once

#include <cstdint>

#include "platform/os/handle.h"

namespace qiro::GeoprocessingUtil {

std::uint32_t ReadReturnType(HANDLE pipe);  // 0 when the pipe fails
std::uint32_t ReadBlobSize(HANDLE pipe);    // 0 when the pipe fails
bool ReadBlobMemory(HANDLE pipe, unsigned char* buffer, std::uint32_t size);
bool WriteBlobMemory(HANDLE pipe, const unsigned char* buffer, std::uint32_t size);

}  // namespace qiro::GeoprocessingUtil
