#include "platform/os/filerights.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

using Entry = FileRights::Entry;
using People = std::vector<Entry>;

constexpr const char *kList = "system.posix_acl_access", *kListForNew = "system.posix_acl_default";
constexpr std::uint32_t kVersion = 2;  // before the entries
constexpr std::uint32_t kNobody = 0xffffffff;
constexpr mode_t kLetters = 0777;
enum Who : std::uint16_t {
  owner = 1,
  person = 2,
  group = 4,
  otherGroup = 8,
  most = 16,
  others = 32
};  // in this order

std::string attributeOf(const std::filesystem::path& file, const char* name) {
  std::string bytes(1024, '\0');
  ssize_t size = ::lgetxattr(file.c_str(), name, bytes.data(), bytes.size());
  if (size < 0 && errno == ERANGE) {
    bytes.resize(1 << 16);
    size = ::lgetxattr(file.c_str(), name, bytes.data(), bytes.size());
  }
  bytes.resize(static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
  return bytes;
}

People peopleOf(const std::string& list, mode_t mode) {
  std::uint32_t version = 0;
  People people;
  if (list.size() > sizeof version) std::memcpy(&version, list.data(), sizeof version);
  if (version == kVersion) {
    people.resize((list.size() - sizeof version) / sizeof(Entry));
    std::memcpy(people.data(), list.data() + sizeof version, people.size() * sizeof(Entry));
  }
  if (people.size() < 3)
    people = {{Who::owner, static_cast<std::uint16_t>(mode >> 6 & 7), kNobody},
              {Who::group, static_cast<std::uint16_t>(mode >> 3 & 7), kNobody},
              {Who::others, static_cast<std::uint16_t>(mode & 7), kNobody}};
  return people;
}

std::string textOf(const People& people) {
  std::string list(sizeof kVersion + people.size() * sizeof(Entry), '\0');
  std::memcpy(list.data(), &kVersion, sizeof kVersion);
  std::memcpy(list.data() + sizeof kVersion, people.data(), people.size() * sizeof(Entry));
  return list;
}

std::uint16_t lettersOf(const People& people, Who who, std::uint32_t id = kNobody,
                        std::uint16_t otherwise = 0) {
  const auto entry =
      std::ranges::find_if(people, [&](const Entry& one) { return one.who == who && one.id == id; });
  return entry == people.end() ? otherwise : entry->letters;
}

// Nothing for who has no letters.
void put(People& people, Entry entry) {
  std::erase_if(people, [&](const Entry& one) { return one.who == entry.who && one.id == entry.id; });
  const bool isByName = entry.who == Who::person || entry.who == Who::otherGroup;
  if (isByName && entry.letters == 0) return;
  people.insert(std::ranges::upper_bound(people, entry.who, {}, &Entry::who), entry);
}

// The same people, where the file belongs to somebody else than the old one.
People peopleFor(const FileRights& rights, uid_t owner, gid_t group) {
  People people = rights.people;
  const std::uint16_t all = lettersOf(people, Who::others);
  if (owner == rights.owner && group == rights.group) return people;
  if (people.size() == 3) {
    if (group != rights.group)
      put(people, {Who::group, static_cast<std::uint16_t>(lettersOf(people, Who::group) & all), kNobody});
    return people;
  }
  const std::uint16_t limit = lettersOf(people, Who::most, kNobody, 7);
  for (Entry& entry : people)
    if (entry.who != Who::owner && entry.who != Who::others) entry.letters &= limit;
  if (owner != rights.owner) {
    put(people, {Who::person, lettersOf(people, Who::owner), rights.owner});
    put(people, {Who::person, 0, owner});
  }
  if (group != rights.group) {
    const std::uint16_t own = lettersOf(people, Who::otherGroup, group, all);
    put(people, {Who::otherGroup, lettersOf(people, Who::group), rights.group});
    put(people, {Who::otherGroup, 0, group});
    put(people, {Who::group, own, kNobody});
  }
  std::uint16_t any = 0;
  for (const Entry& entry : people)
    if (entry.who != Who::owner && entry.who != Who::others && entry.who != Who::most) any |= entry.letters;
  put(people, {Who::most, any, kNobody});
  return people;
}

mode_t modeOf(const People& people) {
  const std::uint16_t limit = lettersOf(people, Who::most, kNobody, 7);
  return static_cast<mode_t>(lettersOf(people, Who::owner) << 6 |
                             (lettersOf(people, Who::group) & limit) << 3 | lettersOf(people, Who::others));
}

}  // namespace

void FileRights::letOwnerWrite() {
  for (Entry& entry : people) entry.letters &= 6;
  people.front().letters = 6;
}

std::optional<FileRights> rightsOf(const std::filesystem::path& file) {
  struct stat status {};
  if (::lstat(file.c_str(), &status) != 0 || !(S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))) return {};
  FileRights rights{status.st_uid, status.st_gid, 0, peopleOf(attributeOf(file, kList), status.st_mode), {}};
  if (S_ISDIR(status.st_mode))
    rights.special = status.st_mode & (S_ISGID | S_ISVTX), rights.forNew = attributeOf(file, kListForNew);
  return rights;
}

void takeRights(int opened, const FileRights& rights) {
  struct stat now {};
  if (::fstat(opened, &now) != 0 || !(S_ISREG(now.st_mode) || S_ISDIR(now.st_mode))) return;
  if (now.st_uid != rights.owner || now.st_gid != rights.group) {
    if (::fchown(opened, rights.owner, rights.group) != 0 && now.st_gid != rights.group)
      static_cast<void>(::fchown(opened, static_cast<uid_t>(-1), rights.group));
    if (::fstat(opened, &now) != 0) return;
  }
  const People people = peopleFor(rights, now.st_uid, now.st_gid);
  const mode_t mode = modeOf(people) | rights.special;
  const bool hasList = ::fgetxattr(opened, kList, nullptr, 0) > 0;
  const mode_t before = now.st_mode & (kLetters | S_ISGID | S_ISVTX);
  if (!hasList && people.size() == 3 && mode == before) return;
  if (!(hasList || people.size() > 3) || mode != before) static_cast<void>(::fchmod(opened, mode));
  if (hasList || people.size() > 3) {
    const std::string list = textOf(people);
    static_cast<void>(::fsetxattr(opened, kList, list.data(), list.size(), 0));
  }
  if (S_ISDIR(now.st_mode) && !rights.forNew.empty())
    static_cast<void>(::fsetxattr(opened, kListForNew, rights.forNew.data(), rights.forNew.size(), 0));
}

void takeRights(const std::filesystem::path& file, const FileRights& rights) {
  const Opened opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (opened) takeRights(opened.get(), rights);
}

std::optional<FileRights> rightsBeside(const std::filesystem::path& main, const std::filesystem::path& file) {
  const auto own = rightsOf(file);
  return own ? own : rightsOf(main);
}

bool writeFileBeside(const std::filesystem::path& main, const std::filesystem::path& file,
                     std::string_view bytes) {
  const std::wstring name = fromUtf8(file.string());
  if (isLink(name) && !isOwnFile(fromUtf8(main.string()), name)) ::unlink(file.c_str());
  const auto rights = rightsBeside(main, file);
  if (!writeFileWhole(name, bytes)) return false;
  if (rights) takeRights(file, *rights);
  return true;
}

}  // namespace qiro
