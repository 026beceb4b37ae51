// A folder on a disk of another kind, as long as the object lives.
#pragma once

#include <sys/mount.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <utility>

#include "tests/support/environment.h"

namespace qiro::test {

// A folder as another machine sees it over a network: they share locks, and no memory.
class MountedFolder {
 public:
  MountedFolder(const std::filesystem::path& folder, std::filesystem::path place, const char* options = "")
      : place_(std::move(place)) {
    std::filesystem::create_directory(place_);
    isMounted_ =
        std::system(
            ("bindfs --enable-lock-forwarding --multithreaded -o direct_io,entry_timeout=0,attr_timeout=0 " +
             std::string(options) + " '" + folder.string() + "' '" + place_.string() + "' >/dev/null 2>&1")
                .c_str()) == 0;
  }
  ~MountedFolder() {
    if (isMounted_) answerOf("fusermount -u -z '" + place_.string() + "'");
  }
  MountedFolder(const MountedFolder&) = delete;
  MountedFolder& operator=(const MountedFolder&) = delete;

  bool isMounted() const { return isMounted_; }

 private:
  const std::filesystem::path place_;
  bool isMounted_ = false;
};

// A disk that is soon full. Only root can make one.
class SmallDisk {
 public:
  explicit SmallDisk(std::filesystem::path place) : place_(std::move(place)) {
    isMounted_ = ::mount("small", place_.c_str(), "tmpfs", 0, "size=8m") == 0;
  }
  ~SmallDisk() {
    if (isMounted_) ::umount2(place_.c_str(), MNT_DETACH);
  }
  SmallDisk(const SmallDisk&) = delete;
  SmallDisk& operator=(const SmallDisk&) = delete;

  bool isMounted() const { return isMounted_; }

 private:
  const std::filesystem::path place_;
  bool isMounted_ = false;
};

// The same folder on two machines. One process uses each side: the drives here know nobody smaller.
class SharedFolder {
 public:
  explicit operator bool() const { return one_.isMounted() && other_.isMounted(); }
  std::filesystem::path here() const { return folder_.path() / "here"; }
  std::filesystem::path there() const { return folder_.path() / "there"; }

  // Such drives hear a little later that a file was closed, also by who has died: until then its locks stand, and a
  // deleted one has another name.
  void hearWhatIsClosed() const {
    const std::string data = "'" + data_.path().string() + "'";
    for (int i = 0; i < 200; ++i) {
      if (answerOf("find /proc/[0-9]*/fd -lname " + data + "'/*' 2>/dev/null; find " + data +
                   " -name '.fuse_hidden*'")
              .empty())
        return;
      ::usleep(50'000);
    }
  }

 private:
  const TemporaryFolder folder_, data_;
  const MountedFolder one_{data_.path(), here()}, other_{data_.path(), there()};
};

// All files there have one owner and everybody may write them, as on disks of Windows.
//
//   const DiskWithoutOwners disk;
//   if (disk.path().empty()) GTEST_SKIP() << "passed over: no such disk can be mounted here";
class DiskWithoutOwners {
 public:
  DiskWithoutOwners() {
    std::filesystem::create_directory(folder_.path() / "data");
    std::filesystem::create_directory(folder_.path() / "disk");
    const std::string command = "bindfs --perms=0777 --force-user=nobody '" +
                                (folder_.path() / "data").string() + "' '" +
                                (folder_.path() / "disk").string() + "' >/dev/null 2>&1";
    if (std::system(command.c_str()) == 0) path_ = folder_.path() / "disk";
  }
  ~DiskWithoutOwners() {
    if (!path_.empty()) answerOf("fusermount -u -z '" + path_.string() + "'");
  }
  DiskWithoutOwners(const DiskWithoutOwners&) = delete;
  DiskWithoutOwners& operator=(const DiskWithoutOwners&) = delete;

  const std::filesystem::path& path() const { return path_; }  // empty where it cannot be mounted

 private:
  const TemporaryFolder folder_;
  std::filesystem::path path_;
};

}  // namespace qiro::test
