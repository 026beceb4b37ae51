#include "platform/os/usedfolder.h"

#include <fcntl.h>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/os/bytelocks.h"
#include "platform/os/descriptor.h"
#include "platform/os/removedfolder.h"

namespace qiro {
namespace {

constexpr Bytes kUse{0, 1};

class Use {
 public:
  explicit Use(const std::filesystem::path& file) : file_(::open(file.c_str(), O_RDONLY | O_CLOEXEC)) {
    const bool isGoing = !file_ || lockBytes(file_.get(), kUse, LockedFor::several) == ByteLock::taken;
    isThere_ = !isGoing && isStillAt(file_.get(), file);
  }
  ~Use() {
    if (file_) unlockBytes(file_.get());
  }
  bool isThere() const { return isThere_; }

 private:
  const Opened file_;
  bool isThere_ = false;
};

}  // namespace

std::shared_ptr<const void> useFolder(const std::filesystem::path& folder, const char* file) {
  const auto use = std::make_shared<Use>(folder / file);
  return use->isThere() ? use : nullptr;
}

void removeUnused(const std::filesystem::path& folder, const char* file, const std::function<bool()>& mayGo) {
  const KeptError quiet;
  RemovedFolder removed;  // goes behind the file: some disks keep what is open
  const Opened opened(::open((folder / file).c_str(), O_RDWR | O_CLOEXEC));
  if (!opened || lockBytes(opened.get(), kUse) != ByteLock::got) return;
  answer([&] {
    if (isStillAt(opened.get(), folder / file) && mayGo()) removed.take(folder);
  });
}

}  // namespace qiro
