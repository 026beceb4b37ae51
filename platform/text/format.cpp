/*
 * Fills typed arguments into printf-like formats ("%5.2f") and into messages with numbered inserts
 * ("%1"). formatWith and formatMessageWith walk the text and hand each place to formatOne, which
 * looks at the argument's own kind before a value reaches snprintf; a directive that does not fit
 * therefore changes the look, not the type that is read. formatAny chooses between the two by the
 * first percent sign that is not doubled.
 */
#include "platform/text/format.h"

#include <charconv>
#include <clocale>
#include <cstdio>
#include <cstring>
#include <cwchar>

namespace qiro {
namespace {

// One "%…" of a format, taken apart.
struct Directive {
  std::wstring flags;
  // -1 means "not given", which keeps "%f" apart from "%.0f".
  int width = -1;
  int precision = -1;
  bool wide64 = false;
  wchar_t kind = 0;
};

int readNumber(std::wstring_view text, std::size_t& at) {
  int value = -1;
  // The bound is tested before each digit, so the value ends at 999999 at most and cannot
  // overflow. Without a digit the answer is -1.
  while (at < text.size() && text[at] >= L'0' && text[at] <= L'9' && value < 100000) {
    value = (value < 0 ? 0 : value * 10) + static_cast<int>(text[at++] - L'0');
  }
  return value;
}

// Reads behind the "%"; false when it is no directive.
bool readDirective(std::wstring_view text, std::size_t& at, Directive& result) {
  // `at` moves only on success, so a caller can go on right behind the percent sign. `result` may
  // be half filled after a failure and must not be used then.
  std::size_t i = at;
  while (i < text.size() && std::wcschr(L"-+ #0", text[i]) && text[i]) result.flags += text[i++];
  result.width = readNumber(text, i);
  if (i < text.size() && text[i] == L'.') {
    ++i;
    result.precision = readNumber(text, i);
    // A dot without digits asks for precision 0, as in printf.
    if (result.precision < 0) result.precision = 0;
  }
  if (text.substr(i).starts_with(L"I64")) {
    result.wide64 = true;
    i += 3;
  }
  int longs = 0;
  while (i < text.size() && std::wcschr(L"hlwzL", text[i]) && text[i]) longs += text[i++] == L'l';
  // "I64" or two "l" ask for 64 bits; the other size letters are read over without effect.
  result.wide64 = result.wide64 || longs > 1;
  // wcschr also finds the zero that ends its list, so a zero character in the text has to be ruled
  // out separately.
  if (i >= text.size() || !std::wcschr(L"diuxXoeEfFgGscSC", text[i]) || !text[i]) return false;
  result.kind = text[i];
  at = i + 1;
  return true;
}

bool isIntegerKind(wchar_t kind) { return std::wcschr(L"diuxXo", kind) != nullptr; }
bool isRealKind(wchar_t kind) { return std::wcschr(L"eEfFgG", kind) != nullptr; }

// The size comes from the caller, to match the value that is really passed, and not from the
// format's own size letters.
std::string narrowFormat(const Directive& directive, const char* size, char kind) {
  std::string format = "%";
  for (const wchar_t flag : directive.flags) format += static_cast<char>(flag);
  if (directive.width >= 0) format += std::to_string(directive.width);
  if (directive.precision >= 0) format += "." + std::to_string(directive.precision);
  return format + size + kind;
}

template <class T>
std::wstring printed(const std::string& format, T value) {
  // The first call only measures. The second may write one character more than the text's size, as
  // its closing zero falls on the one that std::string keeps there.
  const int length = std::snprintf(nullptr, 0, format.c_str(), value);
  std::string text(static_cast<std::size_t>(length < 0 ? 0 : length), '\0');
  std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
  // Texts made here end up in SQL, XML and files: a point, whatever the program's locale is.
  if (const char* point = std::localeconv()->decimal_point; std::is_floating_point_v<T> && *point != '.') {
    // This has to come before the widening below, which goes byte by byte and would tear a point
    // of several bytes apart.
    if (const std::size_t at = text.find(point); at != std::string::npos)
      text.replace(at, std::strlen(point), ".");
  }
  return std::wstring(text.begin(), text.end());
}

// Fills up with blanks only, whatever a "0" flag says, and never shortens a text.
std::wstring padded(std::wstring text, const Directive& directive) {
  const auto width = static_cast<std::size_t>(directive.width < 0 ? 0 : directive.width);
  if (text.size() >= width) return text;
  const std::wstring blanks(width - text.size(), L' ');
  return directive.flags.find(L'-') == std::wstring::npos ? blanks + text : text + blanks;
}

std::wstring formatInteger(const Directive& directive, const FormatArg& arg) {
  const std::int64_t value = arg.integer();
  // Unsigned forms show the argument's own bits, not those of a longer one.
  const bool unsignedKind = directive.kind != L'd' && directive.kind != L'i';
  const auto bits = static_cast<std::uint64_t>(value);
  // With a value of -1 from a four-byte argument "%x" gives "ffffffff", while "%llx" gives sixteen
  // "f".
  const std::uint64_t shown = arg.bytes() < 8 && !directive.wide64 ? bits & 0xFFFFFFFFU : bits;
  return printed(narrowFormat(directive, "ll", static_cast<char>(directive.kind)),
                 static_cast<long long>(unsignedKind ? static_cast<std::int64_t>(shown) : value));
}

std::wstring plain(const FormatArg& arg) {
  switch (arg.kind()) {
    case FormatArg::Kind::integer:
      return std::to_wstring(arg.integer());
    case FormatArg::Kind::real: {
      char buffer[64];
      // Without a precision to_chars writes the shortest digits that read back as the same double,
      // 0.1 as "0.1", and pays no heed to the locale.
      const auto end = std::to_chars(buffer, buffer + sizeof buffer, arg.real());
      return std::wstring(buffer, end.ptr);
    }
    default:
      return std::wstring(arg.text());
  }
}

// An argument is written as the directive asks when it can be, else by its own kind.
std::wstring formatOne(const Directive& directive, const FormatArg& arg) {
  const bool number = arg.kind() != FormatArg::Kind::text;
  if (isIntegerKind(directive.kind) && arg.kind() == FormatArg::Kind::integer)
    return formatInteger(directive, arg);
  if (isRealKind(directive.kind) && number) {
    const double value =
        arg.kind() == FormatArg::Kind::real ? arg.real() : static_cast<double>(arg.integer());
    return printed(narrowFormat(directive, "", static_cast<char>(directive.kind)), value);
  }
  if ((directive.kind == L'c' || directive.kind == L'C') && arg.kind() == FormatArg::Kind::integer) {
    return padded(std::wstring(1, static_cast<wchar_t>(arg.integer())), directive);
  }
  // Texts come here, and so do numbers that do not fit the directive: 2.5 under "%d" is written as
  // "2.5", still padded to the width.
  std::wstring text = plain(arg);
  // Precision cuts texts alone: "%.2s" makes "ab" of "abc" but leaves the number 123 whole.
  if (!number && directive.precision >= 0 && text.size() > static_cast<std::size_t>(directive.precision)) {
    text.resize(static_cast<std::size_t>(directive.precision));
  }
  return padded(std::move(text), directive);
}

// Behind an insert's number may stand how to write it, between exclamation marks.
Directive readInsertForm(std::wstring_view format, std::size_t& at) {
  Directive directive;
  directive.kind = L's';
  // Without a valid form the insert is written as by "%s", and `at` stays, so the mark is printed
  // as part of the sentence.
  if (at >= format.size() || format[at] != L'!') return directive;
  const std::size_t end = format.find(L'!', at + 1);
  if (end == std::wstring_view::npos) return directive;
  // The form has no percent sign of its own: "%1!5.2f!" gives "5.2f", which must be used up to its
  // end to count.
  const std::wstring_view form = format.substr(at + 1, end - at - 1);
  Directive given;
  std::size_t inside = 0;
  // Anything else is the sentence going on: "Stop %1! Now!"
  if (!readDirective(form, inside, given) || inside != form.size()) return directive;
  at = end + 1;
  return given;
}

}  // namespace

std::wstring formatWith(std::wstring_view format, std::span<const FormatArg> args) {
  std::wstring result;
  std::size_t next = 0;
  for (std::size_t i = 0; i < format.size();) {
    if (format[i] != L'%') {
      result += format[i++];
      continue;
    }
    const std::size_t begin = i++;
    Directive directive;
    if (i < format.size() && format[i] == L'%') {
      result += format[i++];
    } else if (readDirective(format, i, directive)) {
      // A text that is given nothing to fill in stands as it is ("50% done").
      if (args.empty()) result += format.substr(begin, i - begin);
      // Arguments are taken in order, and a directive beyond the last one leaves nothing: "%d-%d"
      // with 7 alone gives "7-".
      if (next < args.size()) result += formatOne(directive, args[next]);
      ++next;
    } else {
      // `i` already stands behind the percent sign, so the characters after it are copied as
      // ordinary text.
      result += L'%';
    }
  }
  return result;
}

std::wstring formatMessageWith(std::wstring_view format, std::span<const FormatArg> args) {
  std::wstring result;
  for (std::size_t i = 0; i < format.size();) {
    // A percent sign at the very end has nothing behind it to read and is copied.
    if (format[i] != L'%' || i + 1 >= format.size()) {
      result += format[i++];
      continue;
    }
    const wchar_t next = format[++i];
    if (next >= L'1' && next <= L'9') {
      const auto number = static_cast<std::size_t>(next - L'0');
      ++i;
      std::size_t index = number;
      // Two digits at most make a number: "%123" is insert 12 and then a "3".
      if (i < format.size() && format[i] >= L'0' && format[i] <= L'9') {
        index = number * 10 + static_cast<std::size_t>(format[i++] - L'0');
      }
      const Directive directive = readInsertForm(format, i);
      // The first digit is 1 to 9, so `index - 1` cannot wrap below zero. An insert without an
      // argument is written as nothing.
      if (index <= args.size()) result += formatOne(directive, args[index - 1]);
    } else if (next == L'n') {
      result += L'\n';
      ++i;
    } else {
      // "%%" is a percent sign; any other character stands for itself behind its own.
      if (next != L'%') result += L'%';
      result += next;
      ++i;
    }
  }
  return result;
}

std::wstring formatAny(std::wstring_view format, std::span<const FormatArg> args) {
  for (std::size_t i = 0; i + 1 < format.size(); ++i) {
    if (format[i] != L'%') continue;
    // Both characters are skipped, or the second could be taken for the start of an insert, as in
    // "%%1".
    if (format[i + 1] == L'%') {
      ++i;
      continue;
    }
    // A digit is an insert's number unless a directive's letter follows it: "%1" and "%1.shp", but
    // not "%5d" and "%5.2f".
    std::size_t at = i + 1;
    Directive directive;
    const bool digit = format[at] >= L'1' && format[at] <= L'9';
    const std::size_t behind = std::min(format.find_first_not_of(L"0123456789", at), format.size());
    // A dot counts as punctuation unless a digit follows. Without this test "%1.shp" would be read
    // as the directive "%1.s" and the text "hp".
    const bool fullStop =
        format.substr(behind).starts_with(L'.') && format.find_first_of(L"0123456789", behind) != behind + 1;
    // "%1 of %2" is numbered because a blank behind the width ends the directive without a letter;
    // "%5d" is a complete directive and is not.
    const bool numbered = digit && (fullStop || !readDirective(format, at, directive));
    // The first such place decides for the whole format, so the two styles cannot be mixed in one
    // text.
    return numbered ? formatMessageWith(format, args) : formatWith(format, args);
  }
  // Nothing is left to fill in, but "%%" still has to become "%".
  return formatWith(format, args);
}

}  // namespace qiro
