/*
 * Translates between the addresses and the paths of a published folder, and places new files in a
 * folder that has other writers. An address loses its prefix, is unescaped and joined to the
 * folder, and only the result is tested for lying below it. The other way, a path is brought into
 * canonical form before it is cut and escaped. New files are written in a staged folder and
 * renamed there until they can move out together.
 */
#include "src/server/publishedfolder.h"

#include <filesystem>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/server/http.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// What follows behind an address, without the separator; none when the text lies elsewhere.
std::optional<String> restBehind(const String& text, const String& address) {
  const std::size_t length = address.view().size();
  if (address.IsEmpty() || !text.view().starts_with(address.view())) return std::nullopt;
  if (text.view().size() == length) return String();
  // The prefix must end at a separator: behind "/plans" the text "/plans/a.pdf" leaves "a.pdf",
  // but "/plans2/a.pdf" leaves nothing.
  if (text.view()[length] != L'/') return std::nullopt;
  return String(text.view().substr(length + 1));
}

// The value of a hexadecimal digit, -1 for other characters. Setting the bit 0x20 makes capitals
// small: 'B' is 0x42 and becomes 0x62, 'b', which gives 11.
int digit(char letter) {
  const char small = static_cast<char>(letter | 0x20);
  return letter >= '0' && letter <= '9' ? letter - '0' : small >= 'a' && small <= 'f' ? small - 'a' + 10 : -1;
}

// Of the names that wait in the folder beside.
bool isAnyTaken(const StagedFolder& staged, const String& folder) {
  std::error_code error;
  // One name in use is enough, even that of a side file, as all staged files move under the same
  // base name.
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(staged.path())))
    if (std::filesystem::exists(toSystemPath(folder.view()) / entry.path().filename(), error)) return true;
  return false;
}

// Side files begin as their file does: "plan.tif", "plan.tif.aux.xml", "plan.tfw".
void renameAll(const StagedFolder& staged, const String& name, const String& next) {
  const std::string before = toUtf8(name.view()), after = toUtf8(next.view());
  // Collected before the first rename: an iterator may miss entries, or meet them twice, when its
  // folder changes under it.
  std::vector<std::filesystem::path> entries;
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(staged.path())))
    entries.push_back(entry.path());
  for (const auto& entry : entries) {
    const std::string own = entry.filename().string();
    // Only the beginning is exchanged: from "plan" to "plan1", "plan.tif.aux.xml" becomes
    // "plan1.tif.aux.xml".
    if (own.starts_with(before))
      std::filesystem::rename(entry, entry.parent_path() / (after + own.substr(before.size())));
  }
}

}  // namespace

// Works on the bytes of UTF-8, since one letter may take several escapes, as in "%C3%A4". There is
// a single pass: "%2520" gives "%20", not a blank. A percent sign without two hexadecimal digits
// behind it stays, as in "50%".
String unescapedPath(const String& text) {
  const std::string utf8 = toUtf8(text.view());
  std::string plain;
  for (std::size_t i = 0; i < utf8.size(); ++i) {
    const bool isEscape =
        utf8[i] == '%' && i + 2 < utf8.size() && digit(utf8[i + 1]) >= 0 && digit(utf8[i + 2]) >= 0;
    plain += isEscape ? static_cast<char>(digit(utf8[i + 1]) * 16 + digit(utf8[i + 2])) : utf8[i];
    if (isEscape) i += 2;
  }
  return fromUtf8(plain);
}

String escapedPath(const String& path) {
  std::string address;
  for (const std::filesystem::path& part : std::filesystem::path(toUtf8(path.view()))) {
    if (!address.empty()) address += '/';
    address += http::escaped(part.string());
  }
  return fromUtf8(address);
}

String fileNameIn(const String& addressOrPath) {
  std::wstring_view text = addressOrPath.view();
  // The query goes first, because it may contain slashes itself. In a path both characters stay,
  // as they can belong to a file's name.
  if (isAddress(addressOrPath)) text = text.substr(0, text.find_first_of(L"?#"));
  // Without any separator find_last_of gives npos, and npos + 1 is 0: the whole text is the name.
  const String name(text.substr(text.find_last_of(L"/\\") + 1));
  return isAddress(addressOrPath) ? unescapedPath(name) : name;
}

PublishedFolder::PublishedFolder(const String& address, const String& path) : address_(address), path_(path) {
  // restBehind expects the separator behind the prefix, so the prefix must not end with one.
  while (!address_.IsEmpty() && address_.view().back() == L'/')
    address_ = address_.view().substr(0, address_.view().size() - 1);
}

// Ignores case, while pathOf does not: true here is no promise that pathOf finds a path.
bool PublishedFolder::hasAddress(const String& address) const {
  String lower = address, own = address_;
  lower.MakeLower(), own.MakeLower();
  return restBehind(lower, own).has_value();
}

std::optional<String> PublishedFolder::pathOf(const String& address) const {
  const auto rest = restBehind(address, address_);
  if (!rest || path_.IsEmpty()) return std::nullopt;
  FileSystemPath path(path_);
  path.AppendFile(unescapedPath(*rest));
  // Tested only after unescaping and joining, since "%2E%2E/" turns into "../" only then.
  if (!liesBelow(path.view(), path_.view()))
    throw Failure{E_INVALIDARG, L"'" + address.str() + L"' names nothing that the service publishes."};
  return path;
}

std::optional<String> PublishedFolder::addressOf(const String& path) const {
  if (address_.IsEmpty() || !liesBelow(path.view(), path_.view())) return std::nullopt;
  const std::wstring place = canonicalPath(path.view()), folder = canonicalPath(path_.view());
  // Cuts the folder and its separator: behind "/data" the rest begins at 6, behind the root at 1,
  // as the root is its own separator.
  return address_ + L"/" + escapedPath(place.substr(folder == L"/" ? 1 : folder.size() + 1));
}

String placeFile(const String& folder, const String& baseName, const String& extension,
                 const std::function<void(const String& path)>& write) {
  const String ending = extension.IsEmpty() ? String() : L"." + extension;
  StagedFolder staged(folder.str());
  FileSystemPath written(staged.path());
  written.AppendFile(baseName + ending);
  write(written);
  String name = baseName;
  for (int number = 1;; ++number) {
    if (!isAnyTaken(staged, folder)) {
      try {
        staged.moveOut();
        FileSystemPath placed(folder);
        placed.AppendFile(name + ending);
        return placed;
      } catch (...) {
        if (!isAnyTaken(staged, folder)) throw;  // else somebody else was faster
      }
    }
    // Numbers are put behind the first name, not the last one tried: "plan", "plan1", "plan2". The
    // staged files still bear the last name, so renameAll needs both.
    const String next = String::formatted(L"%s%d", baseName, number);
    renameAll(staged, name, next);
    name = next;
  }
}

}  // namespace qiro
