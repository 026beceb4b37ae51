/*
 * Finds the files of a dataset whatever letters their names have, and deletes indexes that no
 * longer fit. The quick way tries the ending in small letters and in capitals; partOf() goes on to
 * look for the name in other letters.
 */
#include "platform/geodatabase/files/shapefileparts.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/files.h"

namespace qiro::store {
namespace {

// Its ending in small letters, or in capitals; empty where there is neither.
std::wstring usualPartOf(const std::wstring& base, const wchar_t* ending) {
  std::wstring part = base + ending;
  if (isThere(part)) return part;
  // Only the ending changes: roads.shp becomes roads.SHP, and roads.Shp is not found here.
  for (std::size_t i = base.size(); i < part.size(); ++i) part[i] = upperOf(part[i]);
  return isThere(part) ? part : std::wstring();
}

void drop(const std::wstring& base, std::initializer_list<const wchar_t*> endings, bool inAnyLetters) {
  for (const wchar_t* ending : endings) {
    const std::wstring part = inAnyLetters ? partOf(base, ending) : usualPartOf(base, ending);
    if (!part.empty() && isThere(part)) DeleteFileW(part);
  }
}

}  // namespace

bool isThere(const std::wstring& path) {
  std::string name = toUtf8(path);
  // A path may come with backslashes: maps\roads.shp is looked up as maps/roads.shp.
  std::ranges::replace(name, '\\', '/');
  struct stat ignored;
  return ::stat(name.c_str(), &ignored) == 0;
}

std::wstring partOf(const std::wstring& base, const wchar_t* ending) {
  if (std::wstring usual = usualPartOf(base, ending); !usual.empty()) return usual;
  const std::wstring part = base + ending;
  const std::wstring_view kind = ending;
  // Shapes are not sought in other letters, which also ends the inner call after one step.
  if (kind == L".shp" || (kind == L".dbf" && !isThere(partOf(base, L".shp")))) return part;
  const std::filesystem::path found = toSystemPath(part);
  const bool isIt = isThere(fromUtf8(found.string())) && !isOfNamesake(toUtf8(base + L".shp"), found);
  // Where nothing is found the caller still gets a path, with the ending as he gave it.
  return isIt ? fromUtf8(found.string()) : part;
}

void dropShapeIndexes(const std::wstring& base, bool inAnyLetters) {
  drop(base, {L".sbn", L".sbx", L".qix"}, inAnyLetters);
}
void dropAttributeIndexes(const std::wstring& base, bool inAnyLetters) {
  drop(base, {L".idm", L".ind"}, inAnyLetters);
}

}  // namespace qiro::store
