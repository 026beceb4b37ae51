#include "toldfailure.h"

#include <algorithm>
#include <sstream>

#include "platform/base/characters.h"
#include "platform/os/files.h"
#include "platform/text/string.h"

using namespace qiro;

namespace {

constexpr std::size_t kNone = std::wstring_view::npos;

enum class Places : bool { leave, stay };

// Python tells a place so: File "/tools/garden.pyt", line 12, in Plant. The source behind it stands further to the right. An
// error that has come through several tools has the words of the inner ones within its own.
std::wstring withoutSource(std::wstring_view words, Places places) {
  std::wistringstream lines{std::wstring(words)};
  std::wstring told;
  std::size_t source = kNone;  // where its lines begin; behind a place alone
  for (std::wstring line; std::getline(lines, line);) {
    const std::size_t place = line.find(L"File \""), indent = line.find_first_not_of(L" |");
    if (place != kNone && line.find(L"\", line ", place) != kNone) {
      const std::size_t before = line.find_last_not_of(L" |", place - std::min<std::size_t>(place, 1)) + 1;
      source = place - std::min(before, place) + 1;
      if (places == Places::leave) line.resize(std::min(before, place));
    } else if (source != kNone && indent >= source) {
      continue;
    } else {
      source = kNone;
    }
    constexpr std::wstring_view kBeginning = L"Traceback (most recent call last):";
    if (places == Places::leave && line.ends_with(kBeginning)) line.resize(line.size() - kBeginning.size());
    if (!line.empty()) told += (told.empty() ? L"" : L"\n") + line;
  }
  return told;
}

// Not in "km/h", "https://", "+/-5", "'/'" and "here / there".
bool beginsPath(std::wstring_view words, std::size_t at) {
  const wchar_t before = at == 0 ? L' ' : words[at - 1],
                behind = at + 1 < words.size() ? words[at + 1] : L' ';
  return words[at] == L'/' && !isLetterOrDigit(before) && std::wstring_view(L"/._-+").find(before) == kNone &&
         std::wstring_view(L"/'\"").find(behind) == kNone && !isSpace(behind);
}

// Where a text in quotes ends, which may have apostrophes of its own.
std::size_t endOfQuoted(std::wstring_view words, std::size_t begin) {
  const wchar_t quote = words[begin - 1];
  std::size_t end = words.find(quote, begin);
  while (end != kNone && end + 1 < words.size() && isLetterOrDigit(words[end + 1]))
    end = words.find(quote, end + 1);
  return std::min(end, words.find(L'\n', begin));
}

// Behind the last folder of a path. Without quotes it may have blanks, too: then its folders are there.
std::size_t endOfFolders(std::wstring_view words, std::size_t begin) {
  const std::wstring_view before = words.substr(0, begin);
  if (before.ends_with(L'\'') || before.ends_with(L'"'))
    return words.substr(0, endOfQuoted(words, begin)).rfind(L'/') + 1;
  std::size_t last = words.substr(0, words.find_first_of(L" '\"\n,;()", begin)).rfind(L'/');
  for (std::size_t next = words.find(L'/', begin + 1);
       next != kNone && isFolder(words.substr(begin, next - begin)); next = words.find(L'/', next + 1))
    last = std::max(last, next);
  return last + 1;
}

std::wstring withoutFolders(std::wstring_view words) {
  std::wstring told;
  for (std::size_t at = 0; at < words.size();)
    if (beginsPath(words, at))
      at = endOfFolders(words, at);
    else
      told += words[at++];
  return told;
}

}  // namespace

std::wstring toldToClient(std::wstring_view words) {
  constexpr std::size_t kLongest = 10'000;  // what he has sent himself may be as long as he likes
  String told(withoutSource(words.substr(0, kLongest), Places::leave));
  told.Replace(L"file:///", L"/");  // addresses of files
  return withoutFolders(told.view());
}
std::wstring withoutSource(std::wstring_view words) { return withoutSource(words, Places::stay); }
