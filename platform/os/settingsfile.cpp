/*
 * Turns a settings text into sections of lines, answers and changes values there, and writes the
 * text again. Parsing cuts the bytes into lines, and each either opens a section, becomes a name
 * with a value, or is kept word for word. The first section has no key and holds what comes before
 * any header, so searches for keys begin at the second. Keys and names are compared without regard
 * to case. Writing puts values into one uniform form, whatever quotes and blanks they were read
 * with.
 */
#include "platform/os/settingsfile.h"

#include <algorithm>
#include <charconv>

#include "platform/base/characters.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

// The reverse of takeQuoted. A backslash must be doubled, or C:\new would come back with a line
// end in place of \n; real line ends must be escaped because parse cuts the text at them.
std::wstring inQuotes(std::wstring_view text) {
  std::wstring result = L"\"";
  for (const wchar_t c : text) {
    if (c == L'"' || c == L'\\') result += L'\\';
    if (c == L'\n') {
      result += L"\\n";
    } else if (c == L'\r') {
      result += L"\\r";
    } else {
      result += c;
    }
  }
  return result + L'"';
}

// Takes a quoted text off the front of the rest of a line.
std::optional<std::wstring> takeQuoted(std::wstring_view& rest) {
  // Without an opening or a closing quote nothing is taken, and the rest stays as it was.
  if (!rest.starts_with(L'"')) return std::nullopt;
  std::wstring text;
  for (std::size_t i = 1; i < rest.size(); ++i) {
    if (rest[i] == L'"') {
      rest.remove_prefix(i + 1);
      return text;
    }
    // The letter after a backslash is consumed with it, so \" does not end the text, and \\n gives
    // a backslash and an n, not a line end.
    if (rest[i] == L'\\' && i + 1 < rest.size()) {
      const wchar_t c = rest[++i];
      text += c == L'n' ? L'\n' : c == L'r' ? L'\r' : c;
    } else {
      text += rest[i];
    }
  }
  return std::nullopt;
}

std::optional<SettingsValue> takeValue(std::wstring_view rest) {
  if (rest.starts_with(L'"')) {
    const std::optional<std::wstring> text = takeQuoted(rest);
    // Anything after the closing quote makes this no value.
    return text && rest.empty() ? std::optional<SettingsValue>(*text) : std::nullopt;
  }
  const std::string digits = toUtf8(rest);
  std::uint32_t number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  // The whole rest must be a number of 32 bits: '4x', '-1', nothing at all and 4294967296 are no
  // values, and their line is kept as it stands.
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  return number;
}

std::wstring_view trimmed(std::wstring_view text) {
  // For blanks alone begin is the size, and substr gives an empty view whatever the count wraps
  // to.
  const std::size_t begin = std::min(text.find_first_not_of(L" \t"), text.size());
  return text.substr(begin, text.find_last_not_of(L" \t") + 1 - begin);
}

// People leave out quotes and blanks: 'JobCount=4' is read as '"JobCount" = 4'.
SettingsFile::Line parseLine(const std::wstring& line) {
  const SettingsFile::Line kept{{}, std::nullopt, line};
  std::wstring_view rest = trimmed(line);
  if (rest.starts_with(L'#') || rest.starts_with(L';')) return kept;
  std::optional<std::wstring> name = takeQuoted(rest);
  // Searched for behind a quoted name, which may therefore hold a '=' itself; a bare name ends at
  // the first one.
  const std::size_t equals = rest.find(L'=');
  if (equals == std::wstring_view::npos) return kept;
  const std::wstring_view before = trimmed(rest.substr(0, equals));
  // After a quoted name only blanks may precede the '='; without one, something must stand there
  // as the name.
  if (name ? !before.empty() : before.empty()) return kept;
  auto value = takeValue(trimmed(rest.substr(equals + 1)));
  if (!value) return kept;
  return {name ? std::move(*name) : std::wstring(before), std::move(value), {}};
}

// The backslash has to follow right after the parent: 'A\B\C' is below 'A\B', but 'A\Bc' is not.
// Everything is below the empty key.
bool isBelow(std::wstring_view key, std::wstring_view parent) {
  return parent.empty() || (key.size() > parent.size() && key[parent.size()] == L'\\' &&
                            equalNoCase(key.substr(0, parent.size()), parent));
}

}  // namespace

void SettingsFile::parse(std::string_view bytes) {
  sections_ = {Section{}};
  while (!bytes.empty()) {
    // Cutting the bytes before they are converted is sound, as no longer UTF-8 sequence contains
    // the byte of a line end.
    const std::size_t end = std::min(bytes.find('\n'), bytes.size());
    std::wstring line = fromUtf8(bytes.substr(0, end));
    bytes.remove_prefix(std::min(end + 1, bytes.size()));
    if (line.ends_with(L'\r')) line.pop_back();
    const std::wstring_view header = trimmed(line);
    if (header.size() > 2 && header.front() == L'[' && header.back() == L']') {
      sections_.push_back({std::wstring(header.substr(1, header.size() - 2)), {}});
    } else if (!line.empty()) {
      sections_.back().lines.push_back(parseLine(line));
    }
  }
}

std::string SettingsFile::text() const {
  std::wstring text;
  for (const Section& section : sections_) {
    if (!section.key.empty()) text += (text.empty() ? L"[" : L"\n[") + section.key + L"]\n";
    for (const Line& line : section.lines) {
      if (!line.value) {
        text += line.kept;
      } else if (const auto* const number = std::get_if<std::uint32_t>(&*line.value)) {
        text += inQuotes(line.name) + L" = " + std::to_wstring(*number);
      } else {
        text += inQuotes(line.name) + L" = " + inQuotes(std::get<std::wstring>(*line.value));
      }
      text += L'\n';
    }
  }
  return toUtf8(text);
}

bool SettingsFile::hasKey(std::wstring_view key) const {
  return std::any_of(sections_.begin() + 1, sections_.end(), [&](const Section& section) {
    return equalNoCase(section.key, key) || isBelow(section.key, key);
  });
}

std::vector<std::wstring> SettingsFile::subkeys(std::wstring_view key) const {
  std::vector<std::wstring> names;
  for (std::size_t i = 1; i < sections_.size(); ++i) {
    if (!isBelow(sections_[i].key, key)) continue;
    // Skips the parent and its backslash, then takes one step: below 'A', both 'A\B' and 'A\B\C'
    // give 'B', which is listed once in its first spelling.
    const std::wstring rest = sections_[i].key.substr(key.empty() ? 0 : key.size() + 1);
    const std::wstring name = rest.substr(0, rest.find(L'\\'));
    const auto same = [&](const std::wstring& known) { return equalNoCase(known, name); };
    if (std::none_of(names.begin(), names.end(), same)) names.push_back(name);
  }
  return names;
}

SettingsFile::Section* SettingsFile::section(std::wstring_view key) {
  for (std::size_t i = 1; i < sections_.size(); ++i) {
    if (equalNoCase(sections_[i].key, key)) return &sections_[i];
  }
  return nullptr;
}

// The reference holds until another key is added or a text is parsed, since the sections may move
// then.
SettingsFile::Section& SettingsFile::addKey(std::wstring_view key) {
  if (Section* const known = section(key)) return *known;
  return sections_.emplace_back(Section{std::wstring(key), {}});
}

const SettingsValue* SettingsFile::find(std::wstring_view key, std::wstring_view name) const {
  const Section* const found = const_cast<SettingsFile*>(this)->section(key);
  if (!found) return nullptr;
  for (const Line& line : found->lines) {
    if (line.value && equalNoCase(line.name, name)) return &*line.value;
  }
  return nullptr;
}

void SettingsFile::set(std::wstring_view key, std::wstring_view name, SettingsValue value) {
  if (const SettingsValue* const known = find(key, name)) {
    // Changed in place, so the line keeps its position and the spelling of its name. The cast is
    // allowed because this object is not const.
    const_cast<SettingsValue&>(*known) = std::move(value);
  } else {
    addKey(key).lines.push_back({std::wstring(name), std::move(value), {}});
  }
}

bool SettingsFile::remove(std::wstring_view key, std::wstring_view name) {
  Section* const found = section(key);
  if (!found) return false;
  // Takes every line of that name, or a second one would show up after the first had gone. The
  // section stays even when empty, so hasKey still finds it.
  return std::erase_if(found->lines,
                       [&](const Line& line) { return line.value && equalNoCase(line.name, name); }) > 0;
}

}  // namespace qiro
