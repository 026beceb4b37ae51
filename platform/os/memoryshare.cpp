/*
 * Works out the machine's share once, at the first call, and gives the smaller of it and the
 * current limit, which may be below 16 MB.
 */
#include "platform/os/memoryshare.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>

namespace qiro {
namespace {

std::size_t shareOfMachine() {
  constexpr std::size_t kLeast = 16 << 20, kMost = 1 << 30;
  const long pages = ::sysconf(_SC_PHYS_PAGES), size = ::sysconf(_SC_PAGESIZE);
  if (pages < 0 || size < 0) return kLeast;
  // Dividing first keeps the product small: 4 GB in pages of 4096 bytes are 1048576 pages, and
  // 65536 of them make 256 MB.
  return std::clamp(static_cast<std::size_t>(pages) / 16 * static_cast<std::size_t>(size), kLeast, kMost);
}

std::atomic<std::size_t> most = SIZE_MAX;

}  // namespace

std::size_t memoryShare() {
  static const std::size_t share = shareOfMachine();
  return std::min<std::size_t>(share, most);
}
void limitMemoryShare(std::size_t bytes) { most = bytes; }

}  // namespace qiro
