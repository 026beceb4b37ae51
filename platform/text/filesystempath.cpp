/*
 * Takes paths apart and changes them as plain text. fileStart and extensionStart find the two
 * cuts, and the getters and setters for folder, name and extension build on these, so a change to
 * what counts as an extension reaches them together.
 */
#include "platform/text/filesystempath.h"

#include <algorithm>

#include "platform/os/files.h"

namespace qiro {
namespace {
constexpr std::wstring_view kSeparators = L"/\\";

// "/data/city.pld/public.roads": what stands before a dot in a server's database is an owner.
bool hasOwners(std::wstring_view folder) {
  constexpr std::wstring_view kConnection = L".pld";
  // Setting bit 0x20 lowers ASCII letters and leaves the dot as it is; the pattern must therefore
  // be in small letters.
  const auto same = [](wchar_t a, wchar_t b) { return (a | 0x20) == b; };
  const auto found = std::ranges::search(folder, kConnection, same);
  // A separator must follow directly. "/data/city.pld" itself is searched only in "/data/", so its
  // ending stays an extension.
  return !found.empty() && found.end() != folder.end() && kSeparators.find(*found.end()) != kSeparators.npos;
}
}  // namespace

std::size_t FileSystemPath::fileStart() const {
  const std::size_t separator = view().find_last_of(kSeparators);
  return separator == std::wstring_view::npos ? 0 : separator + 1;
}

std::size_t FileSystemPath::extensionStart() const {
  const std::size_t dot = view().rfind(L'.');
  // ".", ".." and hidden files have names, not extensions.
  const bool isName = dot == std::wstring_view::npos || dot <= fileStart();
  // Answering the length for "no extension" lets callers cut there without a special case.
  return isName || hasOwners(view().substr(0, fileStart())) ? view().size() : dot;
}

String FileSystemPath::GetPath(bool withSeparator) const {
  const std::size_t start = fileStart();
  if (start == 0) return {};
  // "/a" starts its file at 1 and "C:/a" at 3. There the separator belongs to the folder and stays
  // even when none is asked for, while "/data/a" gives "/data".
  const bool root = start == 1 || (start == 3 && view()[1] == L':');
  if (root && !withSeparator && start == view().size()) return {};  // who goes up comes to an end
  return view().substr(0, withSeparator || root ? start : start - 1);
}

String FileSystemPath::GetFile() const { return view().substr(fileStart()); }
String FileSystemPath::GetBaseName() const {
  return view().substr(fileStart(), extensionStart() - fileStart());
}

void FileSystemPath::SetBaseName(const wchar_t* name) {
  static_cast<String&>(*this) = Left(static_cast<int>(fileStart())) + name + GetExtension();
}

String FileSystemPath::GetExtension(bool withDot) const {
  const std::size_t dot = extensionStart();
  return dot == view().size() ? String() : String(view().substr(withDot ? dot : dot + 1));
}

void FileSystemPath::SetExtension(const wchar_t* extension) {
  String path = Left(static_cast<int>(extensionStart()));
  // Null or an empty text only removes the old extension.
  if (extension && *extension) {
    if (*extension != L'.') path += L'.';
    path += extension;
  }
  static_cast<String&>(*this) = path;
}

void FileSystemPath::AppendFile(const wchar_t* name) {
  if (!name || !*name) return;
  if (!IsEmpty() && kSeparators.find(view().back()) == std::wstring_view::npos) {
    // A backslash is added only where the path has one and no "/": "C:\data" gets "\", but "data"
    // and a mixed path get "/".
    const bool backslash =
        view().find(L'\\') != std::wstring_view::npos && view().find(L'/') == std::wstring_view::npos;
    *this += backslash ? L'\\' : L'/';
  }
  *this += name;
}

bool FileSystemPath::IsRelative() const {
  if (IsEmpty()) return true;
  // The colon alone decides, so "C:roads.shp" is not relative either.
  const bool drive = view().size() > 1 && view()[1] == L':';
  return !drive && kSeparators.find(view().front()) == std::wstring_view::npos;
}

bool FileSystemPath::Exists() const { return FileExists(view()); }
bool FileSystemPath::IsDirectory() const { return isFolder(view()); }

}  // namespace qiro
