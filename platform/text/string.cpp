/*
 * Searches, compares, cuts and converts a text that is held as one std::wstring. Positions are int
 * outside and unsigned inside, so the searches pass through two small helpers that translate them.
 * Cutting ends in one method, Mid, which checks the range for its callers. Number parsing is left
 * to the standard library, and string tables and streams to the neighbouring modules.
 */
#include "platform/text/string.h"

#include <algorithm>
#include <charconv>
#include <cwchar>

#include "platform/base/characters.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/text/stringtable.h"

namespace qiro {
namespace {

int position(std::size_t found) { return found == std::wstring::npos ? -1 : static_cast<int>(found); }
// A negative start counts as 0. Cast as it is, it would become a huge position and nothing would
// be found.
std::size_t start(int from) { return static_cast<std::size_t>(std::max(from, 0)); }

}  // namespace

// Keys often begin alike, as paths do: letters are made small only where the texts differ.
bool LessNoCase::operator()(std::wstring_view a, std::wstring_view b) const {
  const auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(), sameNoCase);
  // A text that is the beginning of the other comes first: "road" against "Roads" leaves x at its
  // end and y at "s", so the answer is true. The other way round y is at its end and the answer is
  // false, as it is for equal texts.
  return y != b.end() && (x == a.end() || lowerOf(*x) < lowerOf(*y));
}

// FNV-1a, taking a whole character in each step instead of a byte. The product wraps at 32 bits,
// and null gives the same start value as an empty text.
std::uint32_t HashProc(const wchar_t* text) {
  std::uint32_t hash = 2166136261U;
  for (; text && *text; ++text) hash = (hash ^ static_cast<std::uint32_t>(*text)) * 16777619U;
  return hash;
}

int String::GetByteLength() const { return static_cast<int>(toUtf8(text_).size()); }

void String::TrimToByteLength(int most) {
  // The bytes are counted once and then lowered by those of each character removed. "aéb" has 4
  // bytes; for at most 2, "b" goes (3 left), then "é" (1 left), and "a" stays.
  for (int bytes = GetByteLength(); bytes > most && !text_.empty(); text_.pop_back()) {
    bytes -= static_cast<int>(toUtf8(view().substr(text_.size() - 1)).size());
  }
}

int String::Compare(const wchar_t* other) const { return text_.compare(other ? other : L""); }

int String::CompareNoCase(const wchar_t* other) const {
  const std::wstring_view that(other ? other : L"");
  // Equality is asked first because LessNoCase answers false both for equal and for greater texts.
  if (equalNoCase(text_, that)) return 0;
  return LessNoCase()(text_, that) ? -1 : 1;
}

bool String::StartsWithNoCase(std::wstring_view with) const {
  return text_.size() >= with.size() && equalNoCase(view().substr(0, with.size()), with);
}

bool String::EndsWithNoCase(std::wstring_view end) const {
  // The lengths are compared first: with a longer `end` the difference would wrap round and substr
  // would throw.
  return text_.size() >= end.size() && equalNoCase(view().substr(text_.size() - end.size()), end);
}

int String::Find(std::wstring_view what, int from) const { return position(text_.find(what, start(from))); }
int String::Find(wchar_t what, int from) const { return position(text_.find(what, start(from))); }

int String::FindNoCase(std::wstring_view what, int from) const {
  // A start behind the end would make an iterator outside the text. A start exactly at the end is
  // valid.
  if (start(from) > text_.size()) return -1;
  const auto found = std::search(text_.begin() + static_cast<std::ptrdiff_t>(start(from)), text_.end(),
                                 what.begin(), what.end(), sameNoCase);
  // An empty text is found where the search starts, even at the very end, so there the end
  // iterator is a hit and no failure.
  return found == text_.end() && !what.empty() ? -1 : static_cast<int>(found - text_.begin());
}

int String::ReverseFind(wchar_t what) const { return position(text_.rfind(what)); }
int String::FindOneOf(std::wstring_view characters) const {
  return position(text_.find_first_of(characters));
}

int String::FindWholeWord(std::wstring_view word, int from) const {
  // After a refused hit the search moves on by one character. For "road" in "roads road", the hit
  // at 0 has an "s" behind it and is refused; the one at 6 ends with the text and is the answer.
  for (int at = Find(word, from); at >= 0; at = Find(word, at + 1)) {
    const auto begin = static_cast<std::size_t>(at);
    const std::size_t end = begin + word.size();
    const bool standsAlone = (begin == 0 || !isLetterOrDigit(text_[begin - 1])) &&
                             (end >= text_.size() || !isLetterOrDigit(text_[end]));
    if (standsAlone) return at;
  }
  return -1;
}

// Mid takes a negative count as "to the end", so it is raised to 0 before it gets there.
String String::Left(int count) const { return Mid(0, std::max(count, 0)); }
// A count beyond the length gives the whole text, a negative one an empty text.
String String::Right(int count) const { return Mid(GetLength() - std::clamp(count, 0, GetLength())); }
String String::Mid(int from, int count) const {
  if (start(from) >= text_.size()) return {};
  return text_.substr(start(from), count < 0 ? std::wstring::npos : static_cast<std::size_t>(count));
}

int String::Replace(wchar_t from, wchar_t to) {
  int replaced = 0;
  for (wchar_t& c : text_) {
    if (c == from) c = to, ++replaced;
  }
  return replaced;
}

int String::Replace(std::wstring_view from, std::wstring_view to) {
  // An empty text would be found at `copied` again and again, and the loop would not end.
  if (from.empty()) return 0;
  int replaced = 0;
  std::wstring result;
  std::size_t copied = 0;
  // The search goes on behind the part just replaced, and what was put in is not searched again:
  // "aa" to "a" turns "aaa" into "aa" with one replacement.
  for (std::size_t at = text_.find(from); at != std::wstring::npos; at = text_.find(from, copied)) {
    result.append(text_, copied, at - copied).append(to);
    copied = at + from.size();
    ++replaced;
  }
  if (replaced) text_ = result.append(text_, copied);
  return replaced;
}

void String::TrimLeft() { text_.erase(text_.begin(), std::find_if_not(text_.begin(), text_.end(), isSpace)); }
void String::TrimRight() {
  while (!text_.empty() && isSpace(text_.back())) text_.pop_back();
}

void String::MakeLower() { std::transform(text_.begin(), text_.end(), text_.begin(), lowerOf); }
void String::MakeUpper() { std::transform(text_.begin(), text_.end(), text_.begin(), upperOf); }

std::int32_t String::AsLong() const {
  // What 32 bits cannot hold becomes their largest or smallest number.
  return static_cast<std::int32_t>(
      std::clamp<long>(std::wcstol(text_.c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
}
double String::AsDouble() const {
  // With a point, whatever the program's locale is.
  std::string number;
  for (const wchar_t c : text_) {
    if (number.empty() && isSpace(c)) continue;
    if (c <= L' ' || c > L'~') break;
    number += static_cast<char>(c);
  }
  // std::from_chars takes a minus sign but no plus.
  if (number.starts_with('+')) number.erase(0, 1);
  // "Information" begins with no number, though "inf" can be one.
  if (number.find_first_of("0123456789") > number.find_first_of("aAeEiInN")) return 0;
  double value = 0;
  // Reads as far as the characters make a number, so "12.5m" gives 12.5. On failure, also for a
  // number too large for a double, `value` keeps its 0.
  std::from_chars(number.data(), number.data() + number.size(), value);
  return value;
}

bool String::LoadStringW(unsigned id, HINSTANCE module) {
  const std::wstring* const text = stringTableOf(module).find(id);
  // A missing id empties the text instead of leaving the old one. Only the return value tells it
  // from an entry that is empty.
  text_ = text ? *text : L"";
  return text != nullptr;
}

HRESULT String::Write(IStream* stream) const { return WriteString(stream, c_str()); }
HRESULT String::Read(IStream* stream) { return ReadString(stream, *this); }

}  // namespace qiro
