/*
 * Looks at the journal beside a SQLite file and throws if it is no plain file or names a file that
 * is not the database's own. refuseForeignJournal() finds the journal, and namedBy() reads the
 * name from its end. It has to run before SQLite opens the database, because opening plays the
 * journal back.
 */
#include "platform/geodatabase/sqlite/journal.h"

#include <sys/stat.h>

#include <array>
#include <filesystem>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

// The end of a journal that names another: the name, its length, a sum, and these eight bytes.
constexpr std::string_view kMark = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
constexpr std::size_t kEnd = 16;

std::string namedBy(const std::string& journal, std::streamoff size) {
  std::ifstream file(journal, std::ios::binary);
  std::array<char, kEnd> end{};
  file.seekg(size - static_cast<std::streamoff>(kEnd)).read(end.data(), kEnd);
  if (!file || std::string_view(end.data() + 8, 8) != kMark) return {};
  std::uint32_t length = 0;
  // The length has its highest byte first: 0, 0, 1, 2 gives 258.
  for (std::size_t i = 0; i < 4; ++i) length = length << 8 | static_cast<unsigned char>(end[i]);
  // In a file of 100 bytes a length of 84 just fits; 85 would start before the file.
  if (length > 4096 || length + kEnd > static_cast<std::size_t>(size))
    return {};  // SQLite takes no longer ones
  std::string name(length, '\0');
  file.seekg(size - static_cast<std::streamoff>(kEnd + length)).read(name.data(), length);
  return name.c_str();  // up to the first zero, as SQLite reads it
}

}  // namespace

void refuseForeignJournal(const std::wstring& database) {
  const std::wstring place = placeOfData(database);  // where SQLite looks
  const std::string journal = toUtf8(place) + "-journal";
  struct stat status;
  // lstat looks at a link itself, so a link is refused below.
  if (::lstat(journal.c_str(), &status) != 0) return;
  const auto refuse = [&](const std::wstring& why) {
    throw Failure{E_ACCESSDENIED,
                  L"'" + database + L"' cannot be opened: '" + fromUtf8(journal) + L"' " + why};
  };
  if (!S_ISREG(status.st_mode)) refuse(L"is no file of its folder.");
  if (status.st_size < static_cast<std::streamoff>(kEnd)) return;
  const std::filesystem::path named = namedBy(journal, status.st_size);
  // For a.gpkg the name must begin with "a.gpkg-mj" and lie in the same folder.
  const std::string own = std::filesystem::path(toUtf8(place)).filename().string() + "-mj";
  if (!named.empty() &&
      (!named.filename().string().starts_with(own) || !isSameFolder(place, fromUtf8(named.string()))))
    refuse(L"names '" + fromUtf8(named.string()) + L"', which does not belong to it.");
}

}  // namespace qiro::store
