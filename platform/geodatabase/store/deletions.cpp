/*
 * Keeps numbers about tables in one block of memory that processes share with those they fork. A
 * hash of workspace and table, modulo kCounts, gives the place in each array, so tables need no
 * registration, but may meet in one place.
 */
#include "platform/geodatabase/store/deletions.h"

#include <sys/mman.h>

namespace qiro::store {
namespace {

constexpr std::size_t kCounts = 1024;

struct Shared {
  DeletionCount deletions[kCounts];
  std::atomic<std::uint64_t> fillings[kCounts];  // a table's hash above a number that comes once
  std::atomic<std::uint64_t> lastFilling;
  std::atomic<std::int64_t> lastDeleted[kCounts];
};

// Forked processes count in the same memory.
Shared& shared() {
  // Made at the first call: only processes forked after it share the block.
  static Shared* const all = [] {
    void* const memory =
        ::mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    // Without the mapping, each process counts for itself.
    return memory == MAP_FAILED ? new Shared() : static_cast<Shared*>(memory);
  }();
  return *all;
}

std::size_t hashOf(const WorkspaceStore& workspace, const std::wstring& table) {
  return std::hash<std::wstring>()(workspace.identity() + L"/" + table);
}

constexpr std::uint64_t kNumbers = 0xffffffff;

}  // namespace

DeletionCount& deletionsIn(const WorkspaceStore& workspace, const std::wstring& table) {
  return shared().deletions[hashOf(workspace, table) % kCounts];
}

std::atomic<std::int64_t>& lastDeletedIn(const WorkspaceStore& workspace, const std::wstring& table) {
  return shared().lastDeleted[hashOf(workspace, table) % kCounts];
}

CountedFilling::CountedFilling(const WorkspaceStore& workspace, const std::wstring& table)
    : table_(hashOf(workspace, table)) {}

void CountedFilling::begin() const {
  // The upper half tells whose filling it is, the lower half its number.
  shared().fillings[table_ % kCounts] = (table_ & ~kNumbers) | (++shared().lastFilling & kNumbers);
}

std::int64_t CountedFilling::number() const {
  const std::uint64_t last = shared().fillings[table_ % kCounts];
  // Another table may have taken the place since; then the upper halves differ and the answer is
  // 0.
  const bool isIts = (last & ~kNumbers) == (table_ & ~kNumbers);
  return isIts ? static_cast<std::int64_t>(last & kNumbers) : 0;
}

}  // namespace qiro::store
