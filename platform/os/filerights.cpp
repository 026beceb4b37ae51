/*
 * Reads owner, group, mode and access lists of a file, and gives them to another one as far as the
 * system lets this process do so. Lists are kept as a map from text such as "user:1000" to
 * letters, so that entries can be changed before they become a list again. takeRights() goes from
 * owner to mode to list, since each step depends on what the one before has reached. New files for
 * copies start with narrow rights, unless the folder has a list for them.
 */
#include "platform/os/filerights.h"

#include <acl/libacl.h>
#include <fcntl.h>
#include <sys/acl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <sstream>

#include "platform/os/descriptor.h"
#include "platform/os/filecopying.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

using People = FileRights::People;

constexpr mode_t kLetters = 0777, kOfFolders = S_ISGID | S_ISVTX;
// Entries without a name: "user::rw-" is cut at its last colon, which leaves "user:" as the key.
const std::string kOwner = "user:", kGroup = "group:", kMask = "mask:", kOthers = "other:";

// To all but its owner.
bool isClosed(mode_t mode) { return (mode & (S_IRWXG | S_IRWXO)) == 0; }

// Takes the list over.
People peopleIn(acl_t list) {
  People people;
  char* const text = list ? ::acl_to_any_text(list, nullptr, '\n', TEXT_NUMERIC_IDS) : nullptr;
  std::istringstream lines(text ? text : "");
  for (std::string line; std::getline(lines, line);) {
    // The last colon parts who from letters: "user:1000:rw-" becomes "user:1000" and "rw-".
    const std::size_t end = line.rfind(':');
    people[line.substr(0, end)] = line.substr(end + 1);
  }
  if (text) ::acl_free(text);
  if (list) ::acl_free(list);
  return people;
}

People peopleOf(const fs::path& file) { return peopleIn(::acl_get_file(file.c_str(), ACL_TYPE_ACCESS)); }
People peopleForNew(const fs::path& folder) {
  return peopleIn(::acl_get_file(folder.c_str(), ACL_TYPE_DEFAULT));
}

// A drive may know no lists: a refusal is no failure.
template <class Put>
void putPeople(const People& people, Put put) {
  std::string text;
  for (const auto& [who, letters] : people) text += who + ':' + letters + '\n';
  acl_t list = ::acl_from_text(text.c_str());
  if (!list) return;
  // A list that names people is valid only with a mask. The one calculated here allows all that
  // its entries give, so it takes nothing away.
  if (!people.contains(kMask)) ::acl_calc_mask(&list);
  put(list);
  ::acl_free(list);
}

// Without a mask the mode says all.
bool areNamed(const People& people) { return people.contains(kMask); }

std::string lettersOf(mode_t mode) {
  // Looks at the lowest three bits alone, so callers shift the others down: 0640 >> 6 is 6, "rw-".
  return {mode & 4 ? 'r' : '-', mode & 2 ? 'w' : '-', mode & 1 ? 'x' : '-'};
}

// What the mask keeps people from would be theirs with another one.
void applyMask(People& people) {
  // Callers make sure that there is a mask, as an empty node has no value. With "r--" a group's
  // "rw-" becomes "r--"; owner and others are not under the mask.
  const std::string most = people.extract(kMask).mapped();
  for (auto& [who, letters] : people)
    for (std::size_t i = 0; i < most.size() && who != kOwner && who != kOthers; ++i)
      if (most[i] == '-') letters[i] = '-';
}

// The file has another owner or group than before, who go on by their names.
void nameFormer(People& people, const FileRights& old, const struct stat& now) {
  applyMask(people);
  if (now.st_uid != old.owner) people[kOwner + std::to_string(old.owner)] = lettersOf(old.mode >> 6);
  const bool isOfOldGroup = areNamed(old.people) && now.st_gid != old.group;
  // Where group and others may do the same, there is nothing to keep apart.
  if (!isOfOldGroup || people[kGroup] == people[kOthers]) return;
  // The old group goes on by its number, and the file's present group gets no more than others.
  // With old group 50, "r--" and others "---", group 50 keeps "r--" and the present one gets
  // "---".
  people[kGroup + std::to_string(old.group)] = people[kGroup];
  people[kGroup] = people[kOthers];
}

// The group keeps only letters that others have too: 0664 becomes 0644, and 0640 becomes 0600.
mode_t forOtherGroup(mode_t mode) { return mode & (~static_cast<mode_t>(S_IRWXG) | (mode & S_IRWXO) << 3); }

// Where there is a list, the mode has the letters of its mask in place of the group's.
mode_t modeWithoutList(const FileRights& rights) {
  if (!areNamed(rights.people)) return rights.mode;
  People people = rights.people;
  applyMask(people);
  mode_t group = 0;
  // One bit for each letter, from the left: "rw-" gives 1, 3, then 6, which is shifted into the
  // group's place as 060.
  for (const char letter : people[kGroup]) group = group << 1 | (letter != '-');
  return (rights.mode & ~static_cast<mode_t>(S_IRWXG)) | group << 3;
}

bool givesItsGroup(const fs::path& folder) {
  struct stat status {};
  return ::stat(folder.c_str(), &status) == 0 && (status.st_mode & S_ISGID) != 0;
}

bool hasRights(const struct stat& file) { return S_ISREG(file.st_mode) || S_ISDIR(file.st_mode); }

// Root gives all back, others what they may.
void takeOwner(int opened, const FileRights& rights, struct stat& now) {
  if (now.st_uid == rights.owner && now.st_gid == rights.group) return;
  // When both cannot be given, the group is tried alone; -1 leaves the owner as it is. The status
  // is read again afterwards, because mode and list depend on what was reached.
  if (::fchown(opened, rights.owner, rights.group) != 0)
    static_cast<void>(::fchown(opened, static_cast<uid_t>(-1), rights.group));
  ::fstat(opened, &now);
}

void takeMode(int opened, const FileRights& rights, const struct stat& now) {
  // If the file did not get the old group, that group's letters would go to strangers.
  const mode_t mode = rights.group == now.st_gid ? rights.mode : forOtherGroup(rights.mode);
  if (mode != (now.st_mode & (kLetters | kOfFolders))) static_cast<void>(::fchmod(opened, mode));
}

}  // namespace

std::optional<FileRights> rightsOf(const fs::path& file) {
  // Asks about the path itself: a link has no rights to pass on.
  struct stat status {};
  if (::lstat(file.c_str(), &status) != 0 || !hasRights(status)) return {};
  const bool isFolder = S_ISDIR(status.st_mode);
  return FileRights{status.st_uid, status.st_gid,
                    status.st_mode & (isFolder ? kLetters | kOfFolders : kLetters), peopleOf(file),
                    isFolder ? peopleForNew(file) : People()};
}

std::optional<FileRights> rightsOf(int opened) {
  struct stat status {};
  if (::fstat(opened, &status) != 0 || !S_ISREG(status.st_mode)) return {};
  return FileRights{
      status.st_uid, status.st_gid, status.st_mode & kLetters, peopleIn(::acl_get_fd(opened)), {}};
}

void takeRights(int opened, const FileRights& rights) {
  struct stat now {};
  if (::fstat(opened, &now) != 0 || !hasRights(now)) return;
  takeOwner(opened, rights, now);
  const bool hadList = areNamed(rights.people);
  People people = hadList ? rights.people : peopleIn(::acl_get_fd(opened));
  // The original had no list, but the file has one, as from its folder's default. That one stays
  // and decides instead of the mode, unless the original was closed to all but its owner.
  const bool isByFolder = !hadList && areNamed(people) && !isClosed(rights.mode);
  if (!isByFolder) takeMode(opened, rights, now);  // before the list, whose mask it would set
  if (!isByFolder && !hadList) return;
  if (now.st_uid != rights.owner || now.st_gid != rights.group) nameFormer(people, rights, now);
  putPeople(people, [&](acl_t list) { return ::acl_set_fd(opened, list); });
}

void takeRights(const fs::path& file, const FileRights& rights) {
  const Opened opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!opened) return;
  takeRights(opened.get(), rights);
  // The default list of a folder is set by path, because acl_set_fd reaches the access list alone.
  if (!rights.forNew.empty())
    putPeople(rights.forNew,
              [&](acl_t list) { return ::acl_set_file(file.c_str(), ACL_TYPE_DEFAULT, list); });
}

int makeFileForCopy(const fs::path& copy, const FileRights& original) {
  constexpr mode_t kOfNewFiles = 0666;
  // The owner can read and write in any case: an original with 0440 gives mode 0640 and narrow
  // 0600.
  const mode_t mode = modeWithoutList(original) | S_IRUSR | S_IWUSR, narrow = forOtherGroup(mode);
  const fs::path folder = copy.has_parent_path() ? copy.parent_path() : ".";
  // Where the folder has a default list, the system forms the rights from it and the mode asked
  // for, so the open asks for a wide one and the list limits it.
  const bool isByFolder = !isClosed(original.mode) && !peopleForNew(folder).empty();
  // Who opens it at once reads all that comes: its group is known only when it is there.
  const int file =
      ::open(copy.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, isByFolder ? mode | kOfNewFiles : narrow);
  struct stat made {};
  if (file < 0 || isByFolder || ::fstat(file, &made) != 0) return file;
  const bool isForGroup = made.st_gid == original.group || givesItsGroup(folder);
  // Unlike the mode given to open, this one is not cut by the umask, so it is set in both cases.
  static_cast<void>(::fchmod(file, isForGroup ? mode : narrow));
  return file;
}

std::optional<FileRights> rightsBeside(const fs::path& main, const fs::path& file) {
  const auto own = rightsOf(file);
  return own ? own : rightsOf(main);
}

bool writeFileBeside(const fs::path& main, const fs::path& file, std::string_view bytes) {
  // Read before writing: afterwards the file exists, and its own new rights would be found instead
  // of those of main.
  const auto rights = rightsBeside(main, file);
  if (!writeFileHere(fromUtf8(file.string()), bytes)) return false;
  if (rights) takeRights(file, *rights);
  return true;
}

}  // namespace qiro
