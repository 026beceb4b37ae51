/*
 * Reads tables of numbered texts from files and keeps them until the process ends. The path of a
 * module's library is turned into the base name of its table files, and the table for that base is
 * loaded at the first request and shared from then on. A key is only another way to a number, so a
 * search by key ends in the search by id.
 */
#include "platform/text/stringtable.h"

#include <map>
#include <mutex>
#include <sstream>

#include "platform/os/files.h"
#include "platform/text/locale.h"

namespace qiro {
namespace {

std::wstring unescaped(std::wstring_view text) {
  std::wstring result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A backslash at the very end has nothing to escape and stays.
    if (text[i] != L'\\' || i + 1 == text.size()) {
      result += text[i];
      continue;
    }
    const wchar_t c = text[++i];
    // A character without a meaning of its own here stands for itself, which is also how a doubled
    // backslash becomes one.
    result += c == L'n' ? L'\n' : c == L't' ? L'\t' : c == L'r' ? L'\r' : c == L's' ? L' ' : c;
  }
  return result;
}

// "/lib/libtools.so" has its texts in "/lib/resources/tools.strings.…".
std::wstring tableBase(const std::wstring& library) {
  // Without a slash, npos + 1 wraps to 0 and the whole path is taken as the name.
  const std::size_t slash = library.rfind(L'/');
  std::wstring name = library.substr(slash + 1);
  if (name.starts_with(L"lib")) name.erase(0, 3);
  // Cuts from the first ".so", so a version behind it goes too: "tools.so.2" becomes "tools".
  name.erase(std::min(name.find(L".so"), name.size()));
  return library.substr(0, slash + 1) + L"resources/" + name + L".strings";
}

StringTable loadTable(const std::wstring& base) {
  StringTable table;
  const String language = QIROLocale::GetUILangIDString();
  // The user's language has to be loaded before English: load() keeps the texts that are there, so
  // English only fills the gaps.
  if (!language.IsEmpty()) table.load(base + L"." + language.str() + L".txt");
  table.load(base + L".en.txt");
  return table;
}

const StringTable& cachedTable(const std::wstring& base) {
  static std::mutex mutex;
  // The map is never deleted and its nodes do not move, so the references handed out stay valid
  // while other tables are added. The lock covers the loading too, so two threads cannot load the
  // same table at once.
  static auto* const tables = new std::map<std::wstring, StringTable>;
  const std::lock_guard lock(mutex);
  const auto found = tables->find(base);
  return found != tables->end() ? found->second : tables->emplace(base, loadTable(base)).first->second;
}

}  // namespace

bool StringTable::load(const std::wstring& path) {
  std::string bytes;
  if (!readFile(path, bytes)) return false;
  std::istringstream lines(bytes);
  for (std::string line; std::getline(lines, line);) {
    const std::size_t equals = line.find(" = ");
    if (line.starts_with('#') || equals == std::string::npos) continue;
    char* behind = nullptr;
    const auto id = static_cast<unsigned>(std::strtoul(line.c_str(), &behind, 10));
    // In "12 NAME = Text" the number ends at 2, the key begins at 3 and " = " is at 7, which gives
    // "NAME". In "12 = Text" the key would begin at 3, behind the " = " at 2, so there is none.
    const std::size_t key = static_cast<std::size_t>(behind - line.c_str()) + 1;
    if (key < equals) keys_.emplace(fromUtf8(std::string_view(line).substr(key, equals - key)), id);
    texts_.emplace(id, unescaped(fromUtf8(std::string_view(line).substr(equals + 3))));
  }
  return true;
}

const std::wstring* StringTable::find(unsigned id) const {
  const auto found = texts_.find(id);
  return found == texts_.end() ? nullptr : &found->second;
}

const std::wstring* StringTable::find(std::wstring_view key) const {
  const auto found = keys_.find(std::wstring(key));
  return found == keys_.end() ? nullptr : find(found->second);
}

const StringTable& stringTableOf(HINSTANCE module) {
  static const StringTable none;
  const std::wstring path = module ? modulePath(module) : std::wstring();
  return path.empty() ? none : cachedTable(tableBase(path));
}

const StringTable& installedMessages() {
  // Looked for once: the loader goes through all symbols, and each message asks.
  static const std::wstring self = modulePath(moduleOf(reinterpret_cast<const void*>(&installedMessages)));
  return cachedTable(self.substr(0, self.rfind(L'/') + 1) + L"resources/messages");
}

}  // namespace qiro
