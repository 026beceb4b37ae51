#include "qiro/scripting/pipeframing.h"

namespace qiro {
namespace {

// Until everything is there. Reads that deliver nothing are repeated while the pipe stands.
bool readAll(HANDLE pipe, unsigned char* buffer, std::uint32_t size) {
  while (size > 0) {
    DWORD done = 0;
    if (!ReadFile(pipe, buffer, size, &done)) return false;
    buffer += done, size -= done;
  }
  return true;
}

std::uint32_t readWord(HANDLE pipe) {
  std::uint32_t word = 0;
  return readAll(pipe, reinterpret_cast<unsigned char*>(&word), sizeof(word)) ? word : 0;
}

}  // namespace

std::uint32_t GeoprocessingUtil::ReadReturnType(HANDLE pipe) { return readWord(pipe); }
std::uint32_t GeoprocessingUtil::ReadBlobSize(HANDLE pipe) { return readWord(pipe); }
bool GeoprocessingUtil::ReadBlobMemory(HANDLE pipe, unsigned char* buffer, std::uint32_t size) {
  return readAll(pipe, buffer, size);
}

// Nothing has to be flushed first: a pipe here keeps its order and holds nothing back.
bool GeoprocessingUtil::WriteBlobMemory(HANDLE pipe, const unsigned char* buffer, std::uint32_t size) {
  while (size > 0) {
    DWORD done = 0;
    if (!WriteFile(pipe, buffer, size, &done)) return false;
    buffer += done, size -= done;
  }
  return true;
}

}  // namespace qiro
