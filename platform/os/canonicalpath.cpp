/*
 * Brings paths to one text and compares them part by part. canonicalPath, liesIn and liesBelow ask
 * the disk where links lead; plainPath and isWrittenIn go by the letters alone. The texts lose
 * their slashes at the end, except the root's, so that equal places have equal texts.
 */
#include "platform/os/canonicalpath.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>

#include "platform/os/files.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

struct Free {
  void operator()(char* text) const { std::free(text); }
};
using Real = std::unique_ptr<char, Free>;

std::wstring withoutEnd(std::wstring path) {
  while (path.size() > 1 && path.back() == L'/') path.pop_back();
  return path;
}

struct Way {
  fs::path end;          // canonical as far as something is there, then as it is written
  bool isKnown = false;  // no link leads to itself or to what is not there yet, and all folders may be read
};

// In one pass: each part is looked at once.
Way followed(const fs::path& place) {
  // realpath refuses paths of this length, so the path stays as written and counts as unknown.
  if (place.native().size() >= PATH_MAX) return {place};
  if (const Real whole(::realpath(place.c_str(), nullptr)); whole) return {whole.get(), true};
  Way way{place.is_absolute() ? "/" : fs::path(), true};
  std::string there = place.is_absolute() ? "/" : ".";
  // With only "/data" on the disk, "/data/new/x.tif" gets as far as "/data" and stops at "new";
  // the loop below then appends "new" and "x.tif" as written.
  auto part = place.begin();
  for (; part != place.end(); ++part) {
    struct stat ignored;
    const std::string next = there + "/" + part->string();
    const Real real(::realpath(next.c_str(), nullptr));
    if (!real) {
      // When lstat does find the name, it is a link that leads nowhere or in a circle, and the
      // place stays unknown. Only a name that is really missing is known to be new.
      way.isKnown = ::lstat(next.c_str(), &ignored) != 0 && (errno == ENOENT || errno == ENOTDIR);
      break;
    }
    way.end = there = real.get();
  }
  for (; part != place.end(); ++part) way.end /= *part;
  way.end = way.end.lexically_normal();
  return way;
}

// Empty when it cannot be found out.
std::wstring whereItLeads(std::wstring_view path) {
  std::error_code error;
  const fs::path place = path.empty() ? fs::path() : fs::absolute(toSystemPath(path), error);
  const Way way = place.empty() || error ? Way() : followed(place);
  return way.isKnown ? withoutEnd(fromUtf8(way.end.string())) : std::wstring();
}

bool beginsWith(std::wstring_view path, std::wstring_view folder) {
  // An empty folder is one that could not be found out, and each path would begin with it.
  if (folder.empty() || !path.starts_with(folder)) return false;
  return path.size() == folder.size() || folder == L"/" || path[folder.size()] == L'/';
}

}  // namespace

std::wstring canonicalPath(std::wstring_view path) {
  return withoutEnd(fromUtf8(followed(toSystemPath(path)).end.string()));
}

std::wstring plainPath(std::wstring_view path) {
  std::string plain = toUtf8(path);
  std::ranges::replace(plain, '\\', '/');
  return withoutEnd(fromUtf8(fs::path(plain).lexically_normal().string()));
}

std::wstring wholePath(std::wstring_view path) {
  return path.empty() ? std::wstring() : plainPath(fromUtf8(fs::absolute(toSystemPath(path)).string()));
}

bool liesIn(std::wstring_view path, std::wstring_view folder) {
  return beginsWith(whereItLeads(path), whereItLeads(folder));
}
bool liesBelow(std::wstring_view path, std::wstring_view folder) {
  // Two ways to the same place lie in each other, which rules out the folder itself.
  return liesIn(path, folder) && !liesIn(folder, path);
}

bool isWrittenIn(std::wstring_view path, std::wstring_view folder) {
  return beginsWith(plainPath(path), plainPath(folder));
}

}  // namespace qiro
