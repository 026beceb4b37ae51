#include "platform/geodatabase/files/shapefileparts.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

void drop(const std::wstring& base, std::initializer_list<const wchar_t*> endings) {
  for (const wchar_t* ending : endings) {
    if (const std::wstring part = partOf(base, ending); isThere(part)) DeleteFileW(part);
  }
}

}  // namespace

bool isThere(const std::wstring& path) {
  std::string name = toUtf8(path);
  std::ranges::replace(name, '\\', '/');
  struct stat ignored;
  return ::stat(name.c_str(), &ignored) == 0;
}

std::wstring partOf(const std::wstring& base, const wchar_t* ending) {
  const std::wstring part = base + ending;
  if (isThere(part)) return part;
  std::wstring capitals = part;
  for (std::size_t i = base.size(); i < capitals.size(); ++i) capitals[i] = upperOf(capitals[i]);
  if (isThere(capitals)) return capitals;
  const std::wstring_view kind = ending;
  if (kind == L".shp" || (kind == L".dbf" && !isThere(partOf(base, L".shp")))) return part;
  const std::filesystem::path found = toSystemPath(part);
  const bool isIt = isThere(fromUtf8(found.string())) && !isOfNamesake(toUtf8(base + L".shp"), found);
  return isIt ? fromUtf8(found.string()) : part;
}

void dropShapeIndexes(const std::wstring& base) { drop(base, {L".sbn", L".sbx", L".qix"}); }
void dropAttributeIndexes(const std::wstring& base) { drop(base, {L".idm", L".ind"}); }

}  // namespace qiro::store
