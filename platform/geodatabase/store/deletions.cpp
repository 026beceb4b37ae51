#include "platform/geodatabase/store/deletions.h"

#include <sys/mman.h>

namespace qiro::store {

// Forked processes count in the same memory.
DeletionCount& deletionsIn(const WorkspaceStore& workspace, const std::wstring& table) {
  constexpr std::size_t kCounts = 1024;
  static DeletionCount* const counts = [] {
    void* const shared = ::mmap(nullptr, kCounts * sizeof(DeletionCount), PROT_READ | PROT_WRITE,
                                MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return shared == MAP_FAILED ? new DeletionCount[kCounts]() : static_cast<DeletionCount*>(shared);
  }();
  return counts[std::hash<std::wstring>()(workspace.identity() + L"/" + table) % kCounts];
}

}  // namespace qiro::store
