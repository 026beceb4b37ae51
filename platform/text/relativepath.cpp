/*
 * Converts paths between relative and absolute form by taking them apart into a root and a list of
 * names. Going relative, the names shared at the start are dropped, and each name left in the base
 * becomes a "..". Going absolute, the names of the relative path are added to those of the base.
 * Both conversions answer false and leave the result alone when no such path exists.
 */
#include "platform/text/relativepath.h"

#include <algorithm>
#include <vector>

#include "platform/os/canonicalpath.h"

namespace qiro {
namespace {

constexpr std::wstring_view kSeparators = L"/\\";

bool isSeparator(std::wstring_view text, std::size_t at) {
  return at < text.size() && kSeparators.find(text[at]) != std::wstring_view::npos;
}

// A path taken apart, without "." and "..".
struct Parts {
  std::wstring root;  // "/", "C:\" or "\\server\share\"; empty for a relative path
  // Views into the text that was passed in, which must outlive this object; the root is a copy.
  std::vector<std::wstring_view> names;
  // Once set it stays set, even if names follow: "/../a" counts as leading above the root.
  bool leadsAboveRoot = false;

  explicit Parts(std::wstring_view path) {
    const std::size_t start = rootLength(path);
    root = path.substr(0, start);
    // Completes a bare "C:" or "\\server\share", so that a root ends in a separator and names can
    // be appended directly.
    if (start > 1 && !isSeparator(root, start - 1)) root += L'\\';
    add(path.substr(start));
  }

  void add(std::wstring_view path) {
    while (!path.empty()) {
      const std::size_t end = std::min(path.find_first_of(kSeparators), path.size());
      const std::wstring_view name = path.substr(0, end);
      // Skips one separator; doubled ones yield empty names, which are dropped below.
      path.remove_prefix(std::min(end + 1, path.size()));
      if (name == L"..") {
        if (names.empty()) leadsAboveRoot = true;
        if (!names.empty()) names.pop_back();
      } else if (!name.empty() && name != L".") {
        names.push_back(name);
      }
    }
  }

  // "\\server\share\x" gives 15, "C:\a" 3, "C:" 2 and "/a" 1. "C:a" gives 0 and so counts as
  // relative.
  static std::size_t rootLength(std::wstring_view path) {
    if (path.starts_with(L"\\\\")) {
      const std::size_t share = path.find_first_of(kSeparators, 2);
      if (share == std::wstring_view::npos) return path.size();
      const std::size_t end = path.find_first_of(kSeparators, share + 1);
      return end == std::wstring_view::npos ? path.size() : end + 1;
    }
    if (path.size() > 1 && path[1] == L':') return isSeparator(path, 2) ? 3 : path.size() == 2 ? 2 : 0;
    return isSeparator(path, 0) ? 1 : 0;
  }
};

// Roots are drives and servers: letter case and the kind of separator say nothing.
bool sameRoot(std::wstring a, std::wstring b) {
  std::replace(a.begin(), a.end(), L'/', L'\\');
  std::replace(b.begin(), b.end(), L'/', L'\\');
  return equalNoCase(a, b);
}

// A path that comes to the folder by a link, as it is written through the folder itself. Links that lead to something in the
// folder stay: they may lead somewhere else next year.
String throughFolder(const String& folder, const String& path) {
  if (!folder.StartsWith(L"/") || !path.StartsWith(L"/") || isWrittenIn(path.view(), folder.view()))
    return path;
  const std::wstring base = canonicalPath(folder.view()), whole = plainPath(path.view());
  // Tries ever longer beginnings of the path. If "/link" leads to the folder "/data/maps", then
  // "/link/a.txt" becomes "/data/maps/a.txt"; what follows the match stays as written.
  for (std::size_t end = 0; end != whole.npos;) {
    end = whole.find(L'/', end + 1);
    if (canonicalPath(whole.substr(0, end)) == base)
      return folder + String(end == whole.npos ? std::wstring() : whole.substr(end));
  }
  return path;
}

}  // namespace

bool ConvertToRelativePath(const String& base, const String& path, String& result) {
  // Held in a variable because the parts below point into its text.
  const String seen = throughFolder(base, path);
  const Parts from(base.view()), to(seen.view());
  const bool usable = !from.leadsAboveRoot && !to.leadsAboveRoot && !from.root.empty();
  if (!usable || !sameRoot(from.root, to.root)) return false;
  // Names are compared exactly, unlike roots. From "C:\a\b" to "C:\a\c\d.txt" only "a" is shared,
  // which gives "..\c\d.txt".
  const auto [lastFrom, lastTo] =
      std::mismatch(from.names.begin(), from.names.end(), to.names.begin(), to.names.end());
  std::vector<std::wstring_view> way(static_cast<std::size_t>(from.names.end() - lastFrom), L"..");
  // A file directly in the base becomes ".\x.txt", and the base itself ".", so the result is not
  // empty.
  if (way.empty() && to.names.end() - lastTo <= 1) way.push_back(L".");
  way.insert(way.end(), lastTo, to.names.end());
  String relative;
  for (const std::wstring_view name : way) relative += (relative.IsEmpty() ? L"" : L"\\") + String(name);
  result = relative;
  return true;
}

bool ConvertToFullPath(const String& base, const String& path, String& result) {
  const bool absolute = Parts::rootLength(path.view()) > 0;
  Parts full(absolute ? path.view() : base.view());
  // A ".." in the path removes names of the base: "/maps/a" with "..\b" gives "/maps/b".
  if (!absolute) full.add(path.view());
  if (full.root.empty() || full.leadsAboveRoot) return false;
  // The root decides the separator for the whole result, whichever kind the inputs used.
  const wchar_t separator = full.root.back();
  String joined(full.root);
  for (std::size_t i = 0; i < full.names.size(); ++i) {
    if (i) joined += separator;
    joined += String(full.names[i]);
  }
  result = joined;
  return true;
}

}  // namespace qiro
