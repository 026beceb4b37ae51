/*
 * Keeps a folder from being removed while it is in use, by locks on one file in it. useFolder
 * takes a lock that several can hold and answers with the opened file; removeUnused asks for the
 * same bytes alone and gives up without them.
 */
#include "platform/os/usedfolder.h"

#include <fcntl.h>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/os/descriptor.h"
#include "platform/os/lockedfile.h"
#include "platform/os/removedfolder.h"

namespace qiro {
namespace {

constexpr Bytes kUse{0, 1};

}  // namespace

std::shared_ptr<const void> useFolder(const std::filesystem::path& folder, const char* file) {
  const auto use = std::make_shared<const LockedFile>(::open((folder / file).c_str(), O_RDONLY | O_CLOEXEC));
  // Only `taken` refuses use, while removal needs `got`. The place is checked after locking, as
  // the file may have been moved or replaced since it was opened.
  const bool isGoing = !*use || lockBytes(use->get(), kUse, LockedFor::several) == ByteLock::taken;
  return !isGoing && isStillAt(use->get(), folder / file) ? use : nullptr;
}

void removeUnused(const std::filesystem::path& folder, const char* file, const std::function<bool()>& mayGo) {
  const KeptError quiet;
  RemovedFolder removed;  // goes behind the file: some disks keep what is open
  const LockedFile opened(::open((folder / file).c_str(), O_RDWR | O_CLOEXEC));
  if (!opened || lockBytes(opened.get(), kUse) != ByteLock::got) return;
  answer([&] {
    if (isStillAt(opened.get(), folder / file) && mayGo()) removed.take(folder);
  });
}

}  // namespace qiro
