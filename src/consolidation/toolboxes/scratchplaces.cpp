#include "src/consolidation/toolboxes/scratchplaces.h"

#include <algorithm>

#include "platform/datafiles/catalogpath.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/packagetokens.h"

namespace qiro::consolidation {

String ScratchPlaces::of(const String& path, bool isInDatabase) {
  const auto [known, isNew] = places_.emplace(canonicalPath(path.view()), String());
  if (!isNew) return known->second;
  GPCatalogPath place(isInDatabase ? kScratchGDB : kScratchFolder);
  // On a server tables are called with their owner: no file takes "public.lots".
  const String name = GPCatalogPath(path).GetFile();
  place.AppendFile(isInDatabase ? name.Mid(name.ReverseFind(L'.') + 1) : name);
  FileSystemPath free(place);
  const String base = free.GetBaseName();
  for (int i = 1; isTaken(free); ++i) free.SetBaseName(String::formatted(L"%s_%d", base, i));
  return known->second = free;
}

// Files of one name share what lies beside them, whatever their endings.
bool ScratchPlaces::isTaken(const String& place) const {
  const auto nameOf = [](const FileSystemPath& path) { return path.GetPath() + L"/" + path.GetBaseName(); };
  return std::ranges::any_of(places_, [&](const auto& known) {
    return !known.second.IsEmpty() && nameOf(known.second).CompareNoCase(nameOf(place)) == 0;
  });
}

}  // namespace qiro::consolidation
