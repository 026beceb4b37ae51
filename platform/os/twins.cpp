/*
 * Gives a file a second name and later tells whether two names belong together. putTwice tries a
 * rewritten link, then a hard link, then a copy that gets its name only when it is whole. areTwins
 * checks for the traces of these three ways: the same goal, the same inode, or equal size with
 * equal time or bytes.
 */
#include "platform/os/twins.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <vector>

#include "platform/os/filecopying.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/hiddenfolder.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

bool isLink(const fs::path& file) {
  const auto status = unfinished::statusOf(file);
  return status && S_ISLNK(status->st_mode);
}
fs::path folderOf(const fs::path& file) { return fs::absolute(file).lexically_normal().parent_path(); }
fs::path goalOf(const fs::path& link) { return (folderOf(link) / fs::read_symlink(link)).lexically_normal(); }

// A relative link says the way from its own folder.
bool putLinkTwice(const fs::path& from, const fs::path& to) {
  // Within one folder, or with an absolute goal, the link's text stays right, and putTwice can go
  // on with the link itself.
  if (folderOf(from) == folderOf(to) || !isLink(from) || fs::read_symlink(from).is_absolute()) return false;
  // A link "/a/x" to "../c/f" means "/c/f"; made again as "/a/b/y" it must say "../../c/f".
  const fs::path way = goalOf(from).lexically_relative(folderOf(to));
  if (::symlink(way.c_str(), to.c_str()) != 0) refuseForRoom(to, {errno, std::generic_category()});
  return true;
}

// What comes out of a hidden folder is copied there: half of it goes with that when its process dies.
fs::path placeOfCopy(const fs::path& from, const fs::path& to) {
  const std::string way = folderOf(from).lexically_relative(folderOf(to)).string();
  // From "/d/.h/x" to "/d/x" the way is ".h", and the copy grows in the hidden folder. From "/d/x"
  // to "/d/.h/x" it is "..", and it grows beside the target, again in the hidden one.
  return (way.starts_with("..") ? to : from).string() + ".part";
}

// Somebody may have made a file of the name while this was copied. Not all disks can tell.
bool renameToFree(const fs::path& from, const fs::path& to) {
  return ::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0 ||
         (errno == EINVAL && ::rename(from.c_str(), to.c_str()) == 0);
}

std::error_code copyExactly(const fs::path& from, const fs::path& to) {
  const std::error_code error = copyPlainFile(from, to);
  const auto rights = error ? std::nullopt : rightsOf(from);
  if (rights) takeRights(to, *rights);
  // With the time kept, isCopy knows the copy without reading it.
  if (!error) keepTime(from, to);
  return error;
}

std::error_code copyAs(const fs::path& from, const fs::path& to, const CopyMade& made) {
  const fs::path part = placeOfCopy(from, to);
  std::error_code error, ignored;
  // An earlier run may have left a part of this name.
  fs::remove(part, ignored);
  if (isLink(from))
    fs::copy_symlink(from, part, error);
  else
    error = copyExactly(from, part);
  if (!error && made) made(part);
  if (!error && !renameToFree(part, to)) error = {errno, std::generic_category()};
  if (error) fs::remove(part, ignored);
  return error;
}

bool haveSameBytes(const fs::path& one, const fs::path& other) {
  std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
  std::vector<char> left(1 << 16), right(left.size());
  // A file of 70000 bytes takes two rounds, 65536 and 4464; the short read ends the loop with eof
  // set. A file that cannot be opened never gets eof and so equals nothing.
  while (a && b) {
    a.read(left.data(), std::ssize(left)), b.read(right.data(), std::ssize(right));
    if (a.gcount() != b.gcount() || !std::equal(left.begin(), left.begin() + a.gcount(), right.begin()))
      return false;
  }
  return a.eof() && b.eof();
}

// Not everybody may set times everywhere. Then the copy is younger, and its bytes tell.
bool isCopy(const fs::path& one, const struct stat& a, const fs::path& other, const struct stat& b) {
  if (!S_ISREG(a.st_mode) || !S_ISREG(b.st_mode) || a.st_size != b.st_size) return false;
  if (a.st_mtim.tv_sec == b.st_mtim.tv_sec && a.st_mtim.tv_nsec == b.st_mtim.tv_nsec) return true;
  // With different times, a file that has further names is no copy, whatever its bytes are.
  return a.st_nlink == 1 && b.st_nlink == 1 && haveSameBytes(one, other);
}

}  // namespace

void putTwice(const fs::path& from, const fs::path& to, const CopyMade& made) {
  if (putLinkTwice(from, to)) return;
  // Without AT_SYMLINK_FOLLOW a link gets the second name itself, not the file that it leads to.
  if (::linkat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0) return;
  // A taken name must not lead to the copy; other errors, such as two different disks, may.
  if (errno == EEXIST) refuseForRoom(to, {EEXIST, std::generic_category()});
  if (const std::error_code error = copyAs(from, to, made)) refuseForRoom(from, error);
}

bool areTwins(const fs::path& one, const fs::path& other) {
  const auto a = unfinished::statusOf(one), b = unfinished::statusOf(other);
  if (!a || !b) return false;
  if (a->st_dev == b->st_dev && a->st_ino == b->st_ino) return true;
  // Their texts may differ, since putLinkTwice rewrites them for another folder.
  if (S_ISLNK(a->st_mode) && S_ISLNK(b->st_mode)) return goalOf(one) == goalOf(other);
  return isCopy(one, *a, other, *b);
}

}  // namespace qiro
