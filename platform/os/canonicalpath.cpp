#include "platform/os/canonicalpath.h"

#include <algorithm>

#include "platform/os/files.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

std::wstring withoutEnd(std::wstring path) {
  while (path.size() > 1 && path.back() == L'/') path.pop_back();
  return path;
}

// Empty when it cannot be found out: a link leads to itself or to what is not there yet, or a folder may not be
// read.
std::wstring whereItLeads(std::wstring_view path) {
  std::error_code error, ignored;
  if (path.empty()) return {};
  const fs::path place = fs::absolute(toSystemPath(path), error);
  const fs::path found = error ? place : fs::weakly_canonical(place, error);
  if (error) return {};
  for (fs::path part = found; !fs::exists(part, ignored); part = part.parent_path())
    if (fs::is_symlink(part, ignored)) return {};
  return withoutEnd(fromUtf8(found.string()));
}

bool beginsWith(std::wstring_view path, std::wstring_view folder) {
  if (folder.empty() || !path.starts_with(folder)) return false;
  return path.size() == folder.size() || folder == L"/" || path[folder.size()] == L'/';
}

}  // namespace

std::wstring canonicalPath(std::wstring_view path) {
  std::error_code error;
  const fs::path place = toSystemPath(path);
  const fs::path canonical = fs::weakly_canonical(place, error);
  return withoutEnd(fromUtf8((error ? place : canonical).string()));
}

std::wstring plainPath(std::wstring_view path) {
  std::string plain = toUtf8(path);
  std::ranges::replace(plain, '\\', '/');
  return withoutEnd(fromUtf8(fs::path(plain).lexically_normal().string()));
}

bool liesIn(std::wstring_view path, std::wstring_view folder) {
  return beginsWith(whereItLeads(path), whereItLeads(folder));
}
bool liesBelow(std::wstring_view path, std::wstring_view folder) {
  return liesIn(path, folder) && !liesIn(folder, path);
}

bool isWrittenIn(std::wstring_view path, std::wstring_view folder) {
  return beginsWith(plainPath(path), plainPath(folder));
}

}  // namespace qiro
