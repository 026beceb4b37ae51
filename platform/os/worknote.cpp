/*
 * Marks unfinished work by a file that its writer keeps under flock, so that the system frees the
 * lock when the writer dies. The constructor creates, locks and then checks the note, and
 * endAbandoned locks and checks in the same order; this settles the race between a new note and a
 * process clearing up. A note whose link count is 0 has lost that race.
 */
#include "platform/os/worknote.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

bool lock(int file, int how) {
  int result = 0;
  while ((result = ::flock(file, how)) != 0 && errno == EINTR) {
  }
  return result == 0;
}

// Somebody who found the note before it was locked has taken it for an abandoned one.
bool isStillThere(int file) {
  struct stat status = {};
  return fstat(file, &status) == 0 && status.st_nlink > 0;
}

std::string contentOf(int file) {
  std::string text;
  char part[4096];
  for (ssize_t got = 0; (got = ::read(file, part, sizeof part)) > 0;)
    text.append(part, static_cast<std::size_t>(got));
  return text;
}

}  // namespace

WorkNote::WorkNote(const fs::path& folder, std::string_view text) {
  static std::atomic<int> number = 0;
  constexpr int kAttempts = 100;  // others may remove the folder, or the note before it is locked
  // Each attempt takes a new number, so a name left by a dead process with the same id is passed
  // over. ENOENT means that the folder went after it was made; other errors would only repeat.
  for (int i = 0; i < kAttempts && file_ < 0; ++i) {
    std::error_code ignored;
    fs::create_directory(folder, ignored);
    path_ = folder / (std::to_string(getpid()) + "-" + std::to_string(++number));
    file_ = ::open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0666);
    if (file_ < 0 && errno != ENOENT && errno != EEXIST) break;
    // Where files cannot be locked, nobody takes a note for an abandoned one.
    if (file_ < 0 || !lock(file_, LOCK_EX) || isStillThere(file_)) continue;
    ::close(std::exchange(file_, -1));
  }
  if (file_ >= 0 && add(text)) return;
  // Kept before remove(), whose system calls may change errno.
  setLastError(static_cast<std::uint32_t>(errno));
  remove();
  throw Failure{lastErrorCode(),
                L"Nothing can be written into '" + fromUtf8(folder.parent_path().string()) + L"'."};
}

WorkNote::~WorkNote() { remove(); }

// Closing frees the lock but leaves the file. The destructor then deletes no note, and its rmdir
// fails on the folder that still holds this one.
void WorkNote::abandon() {
  if (file_ >= 0) ::close(std::exchange(file_, -1));
}

void WorkNote::remove() {
  if (file_ >= 0) ::unlink(path_.c_str()), ::close(file_);
  ::rmdir(path_.parent_path().c_str());  // fails while there are others
}

bool WorkNote::add(std::string_view text) {
  return ::write(file_, text.data(), text.size()) == static_cast<ssize_t>(text.size());
}

void WorkNote::endAbandoned(const fs::path& folder, const std::function<bool(const std::string&)>& end) {
  std::error_code error;
  std::vector<fs::path> notes;
  // Names are gathered first, because the loop below deletes from the same folder.
  for (const auto& entry : fs::directory_iterator(folder, error)) notes.push_back(entry.path());
  if (error) return;
  for (const fs::path& note : notes) {
    const int file = ::open(note.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) continue;
    // A flock belongs to the opened file, not the process, so notes that this process itself still
    // holds are skipped too. LOCK_NB keeps a busy writer from holding up the caller.
    if (lock(file, LOCK_EX | LOCK_NB) && isStillThere(file)) {
      const std::string text = contentOf(file);
      // An empty note names no work and goes without a question. When `end` answers false, the
      // note stays for a later call.
      if (text.empty() || end(text)) ::unlink(note.c_str());
    }
    ::close(file);
  }
  ::rmdir(folder.c_str());
}

}  // namespace qiro
