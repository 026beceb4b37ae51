/*
 * Copies plain files and lets new files take the place of old ones. putCopy() and takePlace() find
 * the true place behind links, give the new file the rights of the old one and rename it over
 * that. Where the folder takes no second file, writeInto() overwrites the old one's bytes instead.
 * Reasons for failures mostly come from errno by lastOne(), which has to be asked before another
 * call changes it.
 */
#include "platform/os/filecopying.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

namespace {

std::error_code lastOne() { return {errno, std::generic_category()}; }

// From where both are, and 0 at the end. Not every drive lets the system do it by itself.
ssize_t copyPiece(int from, int to) {
  // Without an offset both files move on by themselves, so the next call continues there. One call
  // sends 1 GiB at most.
  const ssize_t sent = ::sendfile(to, from, nullptr, 1 << 30);
  if (sent >= 0 || (errno != EINVAL && errno != ENOSYS)) return sent;
  std::array<char, 1 << 16> bytes;
  const ssize_t count = ::read(from, bytes.data(), bytes.size());
  // A write may take less than it was given: after 40000 of 65536 bytes the next one starts at
  // 40000. When the read failed, count is below 0 and goes back as it is.
  for (ssize_t done = 0; done < count;) {
    const ssize_t written = ::write(to, bytes.data() + done, static_cast<std::size_t>(count - done));
    if (written < 0) return written;
    done += written;
  }
  return count;
}

bool copyAll(int from, int to) {
  ssize_t count = 1;
  while (count > 0) count = copyPiece(from, to);
  return count == 0;
}

Opened openPlain(const fs::path& file, struct stat& status) {
  // O_NONBLOCK keeps a pipe without a writer from holding up the open; what is no plain file is
  // refused after it.
  Opened opened(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!opened || ::fstat(opened.get(), &status) != 0) return Opened(-1);
  if (S_ISREG(status.st_mode)) return opened;
  errno = ENOTSUP;
  return Opened(-1);
}

std::error_code copyNew(const fs::path& from, const fs::path& to, bool& isMade) {
  struct stat status = {};
  const Opened source = openPlain(from, status);
  if (!source) return lastOne();
  const auto rights = rightsOf(source.get());
  if (!rights) return lastOne();
  Opened target(makeFileForCopy(to, *rights));
  // Tells copyPlainFile() that the file is its own to remove. One that was there before makes the
  // exclusive open fail, and must stay.
  isMade = static_cast<bool>(target);
  // Network drives may say only at the end that they have no room.
  return target && copyAll(source.get(), target.get()) && ::close(target.release()) == 0 ? std::error_code()
                                                                                         : lastOne();
}

}  // namespace

std::error_code copyPlainFile(const fs::path& from, const fs::path& to) {
  bool isMade = false;
  std::error_code error = copyNew(from, to, isMade), ignored;
  // Until it goes, what it has written tells whether the disk is full.
  if (error == std::errc::io_error && fs::space(to.parent_path(), ignored).available == 0)
    error = std::make_error_code(std::errc::no_space_on_device);
  if (error && isMade) fs::remove(to, ignored);
  return error;
}

void keepTime(const fs::path& from, const fs::path& to) {
  std::error_code error;
  const auto time = fs::last_write_time(from, error);
  if (!error) fs::last_write_time(to, time, error);
}

// That nothing lies there yet is no error, since a new file may come.
fs::path placeToWrite(fs::path path, std::error_code& error) {
  error.clear();
  // The system is asked with the path as it was given: it follows no link that a stranger has put into a folder for all.
  if (::faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) != 0 && errno != ENOENT) error = lastOne();
  constexpr int kMostLinks = 40;  // somebody may make a ring of them meanwhile
  std::error_code missing;
  // A relative link counts from its own folder: /data/a that leads to ../b becomes /data/../b. An
  // absolute one replaces the whole path.
  for (int i = 0; !error && i < kMostLinks && fs::is_symlink(path, missing); ++i)
    path = path.parent_path() / fs::read_symlink(path, error);
  return path;
}

// The process number keeps processes apart, the counter the calls within one: roads.dbf becomes
// roads.dbf.812-0, then roads.dbf.812-1.
std::string nameBeside(const fs::path& place) {
  static std::atomic<unsigned> number = 0;
  constexpr std::size_t most = 200;  // of the 255 bytes that a name may have
  const std::string name = place.filename().string().substr(0, most);
  return place.parent_path() / (name + "." + std::to_string(::getpid()) + "-" + std::to_string(number++));
}

bool takesNoFile(const fs::path& place) {
  const fs::path folder = place.has_parent_path() ? place.parent_path() : ".";
  std::error_code ignored;
  return fs::is_regular_file(fs::symlink_status(place, ignored)) &&
         !isWritableFolder(fromUtf8(folder.string()));
}

std::error_code writeInto(const fs::path& place, std::uintmax_t size,
                          const std::function<bool(int file)>& write) {
  std::error_code unknown;
  // The old bytes give way, so their room counts too: 10 MB free and an old file of 4 MB have room
  // for 14 MB. This is asked before the first old byte is lost.
  const std::uintmax_t room = fs::space(place, unknown).available + fs::file_size(place, unknown);
  if (!unknown && room < size) return std::make_error_code(std::errc::no_space_on_device);
  Opened file(::open(place.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  // The file is not emptied when opened, so a shorter text leaves an old tail: of 100 old bytes
  // under 60 new ones, the cut takes the last 40.
  const bool isWritten = file && write(file.get()) &&
                         ::ftruncate(file.get(), static_cast<off_t>(size)) == 0 && ::fsync(file.get()) == 0;
  // Released first, or the destructor would close the same number again. A failing close counts as
  // a failed write.
  return isWritten && ::close(file.release()) == 0 ? std::error_code() : lastOne();
}

namespace {

std::error_code copyInto(const fs::path& from, const fs::path& place) {
  struct stat status = {};
  const Opened source = openPlain(from, status);
  if (!source) return lastOne();
  return writeInto(place, static_cast<std::uintmax_t>(status.st_size),
                   [&](int target) { return copyAll(source.get(), target); });
}

// Both lie on one disk.
std::error_code replace(const fs::path& made, const fs::path& place) {
  // Rights and saving come before the rename, because from then on others find the new file under
  // the old name.
  if (const auto rights = rightsOf(place)) {
    takeRights(made, *rights);
    if (!saveTogether({fromUtf8(made.string())}).empty())
      return {static_cast<int>(lastError()), std::generic_category()};
  }
  return ::rename(made.c_str(), place.c_str()) == 0 ? std::error_code() : lastOne();
}

}  // namespace

std::error_code putCopy(const fs::path& from, const fs::path& path) {
  std::error_code error, ignored;
  const fs::path place = placeToWrite(path, error);
  if (error) return error;
  if (takesNoFile(place)) return copyInto(from, place);
  // In the same folder, as a rename cannot lead to another disk.
  const fs::path copy = nameBeside(place);
  error = copyPlainFile(from, copy);
  if (!error) error = replace(copy, place);
  if (error) fs::remove(copy, ignored);
  return error;
}

std::error_code takePlace(const fs::path& made, const fs::path& path) {
  std::error_code error;
  const fs::path place = placeToWrite(path, error);
  if (!error) error = replace(made, place);
  // A link may have led to another disk, or into a folder that takes no second file.
  if (error != std::errc::cross_device_link && !(error && takesNoFile(place))) return error;
  // The copy is made beside the place, or written into the old file. The made file goes only when
  // that has succeeded, so its bytes are not lost by a failure.
  error = putCopy(made, place);
  if (!error) fs::remove(made, error);
  return error;
}

void requireSaved(const std::vector<std::wstring>& paths) {
  if (const std::wstring lost = saveTogether(paths); !lost.empty())
    throw Failure{lastErrorCode(), L"'" + lost + L"' cannot be saved: " + errorText(lastError())};
}

}  // namespace qiro
