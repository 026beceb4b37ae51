/*
 * Gives a SQLite connection functions for case, position and LIKE, and a collation, that work on
 * whole letters and know the case of those beyond ASCII. The callbacks take UTF-8 from SQLite;
 * take() cuts off one letter at a time and small() brings it to lower case for comparing. The
 * functions return without setting a result when an argument is NULL, which SQLite passes on as
 * NULL.
 */
#include "platform/geodatabase/sqlite/letterfunctions.h"

#include <sqlite3.h>

#include <cstring>
#include <optional>

#include "platform/base/characters.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/os/utf8.h"

namespace qiro::store {
std::string_view textOf(sqlite3_value* value) {
  // The text is asked for before its size, since this call may convert the value and so change the
  // number of bytes.
  const auto* const text = reinterpret_cast<const char*>(sqlite3_value_text(value));
  return text ? std::string_view(text, static_cast<std::size_t>(sqlite3_value_bytes(value)))
              : std::string_view();
}

namespace {

bool isNull(sqlite3_value* value) { return sqlite3_value_type(value) == SQLITE_NULL; }

// The next letter. Bytes that are no text stand for themselves.
wchar_t take(std::string_view& text) {
  // The text must not be empty. For the bytes C3 A9 the size is 2, the mask 1F leaves 3, and 3 <<
  // 6 | 29 gives E9, "é".
  const auto first = static_cast<unsigned char>(text.front());
  const std::size_t size = first < 0x80 ? 1 : first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
  wchar_t letter = size == 1 ? first : first & (0x7F >> size);
  std::size_t used = 1;
  // Stops at a byte that continues nothing, so a letter cut short does not swallow the next one.
  // At least one byte is used up each time, which lets the loops of the callers end.
  for (; used < size && used < text.size() && (text[used] & 0xC0) == 0x80; ++used)
    letter = letter << 6 | (text[used] & 0x3F);
  text.remove_prefix(used);
  return letter;
}

wchar_t small(wchar_t letter) {
  if (letter >= 0x80) return lowerOf(letter);
  return letter >= L'A' && letter <= L'Z' ? letter + (L'a' - L'A') : letter;
}

template <wchar_t (*change)(wchar_t)>
void inOtherCase(sqlite3_context* context, int, sqlite3_value** values) {
  if (isNull(values[0])) return;
  std::wstring text = fromUtf8(textOf(values[0]));
  for (wchar_t& letter : text) letter = change(letter);
  const std::string changed = toUtf8(text);
  // SQLITE_TRANSIENT makes SQLite copy the text, which is gone when this function returns.
  sqlite3_result_text64(context, changed.data(), changed.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// "%" stands for any letters, "_" for one. Who fails behind a "%" tries again one letter later. Nothing where a client
// has found two long texts for which that takes for ever.
std::optional<bool> isLike(std::string_view text, std::string_view pattern, wchar_t escape) {
  std::string_view textBehind, patternBehind;  // the last "%"
  bool isOpen = false;
  // For a text of 1000 bytes and a pattern of 10 this is 101000 steps. Without a current
  // ClientWords the loop goes on beyond it.
  const std::size_t most = 100 * (text.size() + pattern.size());
  for (std::size_t steps = 0; !text.empty(); ++steps) {
    if (steps == most && ClientWords::current()) return std::nullopt;
    std::string_view rest = pattern;
    wchar_t wanted = rest.empty() ? L'\0' : take(rest);
    // An escape at the very end of the pattern has nothing to escape and stands for itself.
    const bool isEscaped = escape && wanted == escape && !rest.empty();
    if (isEscaped) wanted = take(rest);
    if (wanted == L'%' && !isEscaped) {
      // Going back to the last "%" is enough, as an earlier one could not reach more. With "%bd"
      // and "abcbd" the try at the first "b" fails at "c"; the next ones start at "c" and then at
      // the second "b", which fits.
      isOpen = true;
      pattern = patternBehind = rest;
      textBehind = text;
      continue;
    }
    const wchar_t letter = take(text);
    // Without the test for an empty pattern, the '\0' that stands for its end would match a zero
    // letter in the text.
    if (!pattern.empty() && ((wanted == L'_' && !isEscaped) || small(wanted) == small(letter))) {
      pattern = rest;
      continue;
    }
    if (!isOpen) return false;
    take(textBehind);
    text = textBehind;
    pattern = patternBehind;
  }
  // The text is used up, so the rest of the pattern may hold nothing but "%". If "%" is the
  // escape, it stands for no letters here, and the pattern has to be used up too.
  return escape == L'%' ? pattern.empty() : pattern.find_first_not_of('%') == std::string_view::npos;
}

void like(sqlite3_context* context, int count, sqlite3_value** values) {
  for (int i = 0; i < count; ++i)
    if (isNull(values[i])) return;
  wchar_t escape = L'\0';
  if (count > 2) {
    std::string_view given = textOf(values[2]);
    if (!given.empty()) escape = take(given);
    if (!given.empty()) return sqlite3_result_error(context, "the escape of LIKE is one letter", -1);
  }
  // SQLite hands over the pattern first and the text second, the reverse of how LIKE is written.
  const auto answer = isLike(textOf(values[1]), textOf(values[0]), escape);
  if (!answer) return sqlite3_result_error(context, "a LIKE of two long texts takes too long", -1);
  sqlite3_result_int(context, *answer);
}

// SQLite's own compares each letter of one text with all of the other.
void positionIn(sqlite3_context* context, int, sqlite3_value** values) {
  if (isNull(values[0]) || isNull(values[1])) return;
  const std::string_view text = textOf(values[0]), wanted = textOf(values[1]);
  // Bytes may be searched as they are, since in UTF-8 no letter begins inside another. Case counts
  // here.
  const void* const found =
      wanted.empty() ? text.data() : memmem(text.data(), text.size(), wanted.data(), wanted.size());
  if (!found && !wanted.empty()) return sqlite3_result_int(context, 0);
  std::string_view before = text.substr(0, found ? static_cast<const char*>(found) - text.data() : 0);
  int position = 1;
  // Turns the byte offset into a count of letters from 1: "a" in "éa" is found at byte 2, behind
  // one letter, so the answer is 2. An empty wanted text gives 1.
  for (; !before.empty(); ++position) take(before);
  sqlite3_result_int(context, position);
}

int compareNoCase(void*, int sizeOfA, const void* bytesOfA, int sizeOfB, const void* bytesOfB) {
  std::string_view a(static_cast<const char*>(bytesOfA), static_cast<std::size_t>(sizeOfA));
  std::string_view b(static_cast<const char*>(bytesOfB), static_cast<std::size_t>(sizeOfB));
  while (!a.empty() && !b.empty()) {
    const wchar_t ofA = small(take(a)), ofB = small(take(b));
    if (ofA != ofB) return ofA < ofB ? -1 : 1;
  }
  // Where one text begins the other, the shorter comes first; 0 means that both ended together.
  return static_cast<int>(!a.empty()) - static_cast<int>(!b.empty());
}

}  // namespace

void registerLetterFunctions(sqlite3* handle) {
  // SQLITE_DETERMINISTIC lets indexes use these functions, SQLITE_INNOCUOUS lets views and
  // triggers do so under strict settings.
  constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  const auto add = [&](const char* name, int arguments,
                       void (*call)(sqlite3_context*, int, sqlite3_value**)) {
    sqlite3_create_function_v2(handle, name, arguments, flags, nullptr, call, nullptr, nullptr, nullptr);
  };
  add("qiro_lower", 1, inOtherCase<lowerOf>);
  add("qiro_upper", 1, inOtherCase<upperOf>);
  add("qiro_instr", 2, positionIn);
  add("qiro_like", 2, like);
  add("qiro_like", 3, like);
  // An index built with this collation is stored in its order, so a change to compareNoCase or
  // small() would no longer fit existing ones.
  sqlite3_create_collation_v2(handle, "qiro_nocase", SQLITE_UTF8, nullptr, compareNoCase, nullptr);
}

}  // namespace qiro::store
