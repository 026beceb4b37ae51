#include "src/consolidation/mentions.h"

#include <algorithm>
#include <cwctype>
#include <filesystem>

#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/bstring.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

constexpr std::size_t kNone = std::wstring::npos;

struct Found {
  std::wstring name;
  std::size_t place = kNone;
};

// What a text may mean by a path that begins there. Names may have blanks and brackets in them: what is there, up to the
// end of any word behind the first one, is meant. Else it goes up to its quote, or ends with the word.
std::vector<std::wstring> pathsAt(const std::wstring& text, std::size_t begin) {
  const std::size_t end = std::min(text.find_first_of(L"\"'<>|\r\n", begin), text.size());
  const std::size_t word = std::min(text.find_first_of(L" \t,;)]?#", begin), end) - begin;
  const std::wstring whole = text.substr(begin, end - begin);
  constexpr std::size_t kLongestName = 255;
  std::error_code ignored;
  for (std::wstring path = whole.substr(0, word + kLongestName); path.size() >= word;
       path.resize(path.find_last_of(L"/ \t,;.)]?#")))
    if (std::filesystem::exists(toUtf8(path), ignored)) return {path};
  return {whole, whole.substr(0, word)};
}

// The folders that data was taken from, also inside of longer words.
Found sourceIn(PackageRun& run, const std::wstring& text) {
  std::vector<std::wstring> places{run.inHand.toolboxFolder.str()};
  for (const auto& target : run.targets) {
    BString place;
    if (target.source()->get_PathName(place.out()) == S_OK) places.emplace_back(place.view());
  }
  const auto stays = [&](const std::wstring& path) { return staysWithServer(run, path); };
  for (const std::wstring& place : places)
    for (std::size_t at = place.size() < 4 ? kNone : text.find(place); at != kNone;
         at = text.find(place, at + 1))
      if (std::ranges::none_of(pathsAt(text, at), stays)) return {place, at};
  return {};
}

// Any other path, up to where it ends: in quotes, at a blank or a bracket. Addresses of the web are none.
Found pathIn(PackageRun& run, const std::wstring& text) {
  for (std::size_t at = text.find(L'/'); at != kNone; at = text.find(L'/', at)) {
    const std::size_t begin = text.find_first_not_of(L'/', at);
    const bool isAddress = at > 0 && text[at - 1] == L':' && begin != kNone && begin - at == 2;
    const bool isInWord = at > 0 && (std::iswalnum(static_cast<std::wint_t>(text[at - 1])) ||
                                     std::wstring_view(L".<_~%}").find(text[at - 1]) != kNone);
    if (!isAddress && !isInWord && begin != kNone)
      for (const std::wstring& path : pathsAt(text, begin - 1))
        if (path.find(L'/', 1) != kNone && isOfThisMachine(run, path)) return {path, at};
    at = isAddress || isInWord ? std::min(text.find_first_of(L"\"'<> \r\n", at), text.size())
                               : std::min(begin, text.size());
  }
  return {};
}

// Whole words, and none that everybody has.
Found ownerIn(PackageRun& run, const std::wstring& text) {
  const auto isLetter = [&](std::size_t at) {
    return at < text.size() && (std::iswalnum(static_cast<std::wint_t>(text[at])) || text[at] == L'_');
  };
  for (const std::wstring& name : {GetComputerNameW(), currentUser()}) {
    if (name.size() < 2 || name == L"root" || name == L"localhost" || run.tools.toldOwners.contains(name))
      continue;
    for (std::size_t at = text.find(name); at != kNone; at = text.find(name, at + 1)) {
      if ((at > 0 && isLetter(at - 1)) || isLetter(at + name.size())) continue;
      run.tools.toldOwners.insert(name);
      return {name, at};
    }
  }
  return {};
}

}  // namespace

bool isOfThisMachine(PackageRun& run, const String& path) {
  std::wstring place = path.str();
  while (place.ends_with(L'/')) place.pop_back();
  // Nothing lies below a folder that is not there. The text of a picture, "/9j/4AAQ…", seems to name thousands of them.
  if (!FileExists(place.substr(0, place.find(L'/', 1)))) return false;
  if (place.empty() || place.starts_with(L"/..") || run.folders.hold(path))
    return false;  // "here + '/../data'"
  for (const wchar_t* const shared : {L"/usr/", L"/etc/", L"/dev/", L"/proc/", L"/sys/", L"/bin/", L"/lib/"})
    if ((place + L"/").starts_with(shared)) return false;
  for (const wchar_t* const parent :
       {L"/home", L"/media", L"/mnt", L"/opt", L"/root", L"/run", L"/srv", L"/tmp", L"/var"})
    if (place == parent) return false;
  const bool isThere = FileExists(place) || GPCatalogPath(place).Exists();
  return isThere ? !staysWithServer(run, path) : isOfThisMachine(run, FileSystemPath(place).GetPath());
}

String pathOfThisMachineIn(PackageRun& run, const std::wstring& text) { return pathIn(run, text).name; }

Mention mentionIn(PackageRun& run, const std::wstring& text) {
  Found found = sourceIn(run, text);
  if (found.place == kNone) found = pathIn(run, text);
  if (found.place == kNone) found = ownerIn(run, text);
  if (found.place == kNone) return {};
  const auto lines = std::count(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(found.place), L'\n');
  return {found.name, static_cast<std::int32_t>(lines) + 1};
}

void warnOfMention(PackageRun& run, const String& what, const std::wstring& text) {
  if (const Mention mention = mentionIn(run, text); !mention.name.IsEmpty())
    warn(what + L" names '" + mention.name + L"', which is of this machine, and goes along as it is.");
}

void warnOfMentionsIn(PackageRun& run, const String& file) {
  constexpr std::uintmax_t kLargest = 4 << 20;  // what is larger is data
  std::error_code error;
  std::string text;
  const auto size = std::filesystem::file_size(toSystemPath(file.view()), error);
  if (error || size > kLargest || !readFile(file.view(), text)) return;
  if (formatOf(file.view()).kind == DataFormatKind::document) std::erase(text, '\0');  // letters of two bytes
  warnOfMention(run, L"The file '" + FileSystemPath(file).GetFile() + L"'", fromUtf8(text));
}

}  // namespace qiro::consolidation
