#include "src/consolidation/privateplaces.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/place.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

bool isPrivate(const std::wstring& path, const std::wstring& from) {
  const std::wstring place = canonicalPath(path), folder = canonicalPath(from);
  for (const wchar_t* const system :
       {L"/boot", L"/dev", L"/etc", L"/proc", L"/run/secrets", L"/run/user", L"/sys"})
    if (isWrittenIn(place, system) && !isWrittenIn(folder, system)) return true;
  const std::filesystem::path parts(toUtf8(place)), shared(toUtf8(folder));
  const auto [own, ignored] = std::ranges::mismatch(parts, shared);
  return std::any_of(own, parts.end(), [](const auto& part) { return part.native().starts_with('.'); });
}

namespace {

// The names of links in a folder that lead to private places.
const std::vector<String>& privateLinksIn(PackageRun& run, const String& folder, const String& home) {
  auto& known = run.tools.privateLinks;
  const auto [links, isNew] = known.try_emplace({home.str(), folder.str()});
  if (!isNew) return links->second;
  std::error_code error;
  const std::filesystem::path place = toSystemPath(folder.view());
  for (std::filesystem::directory_iterator entry(place, error), end; !error && entry != end;
       entry.increment(error))
    if (std::error_code ignored;
        entry->is_symlink(ignored) && isPrivate(fromUtf8(entry->path().string()), home.str()))
      links->second.emplace_back(fromUtf8(entry->path().filename().string()));
  return links->second;
}

// People keep layers and rasters in hidden folders too, and the system shows shares of others there. These are
// nobody's keys, unless a link makes them so: any file can be read as cells by a description beside the link.
bool isGeodata(const String& path) {
  const String database = GPCatalogPath(path).GetDatabase();
  const std::filesystem::path file = toSystemPath((database.IsEmpty() ? path : database).view());
  std::error_code ignored;
  if (std::filesystem::is_symlink(file, ignored)) return false;
  if (const DataFormatKind format = formatOf(database.view()).kind; !database.IsEmpty())
    return format == DataFormatKind::geodatabaseFolder || format == DataFormatKind::geodatabase;
  const DataKind kind = Place::at(path, L"").kind();
  return kind == DataKind::features || kind == DataKind::raster;
}

// Of who has written what is packed now: a toolbox or a map. Empty in a run of the user's own.
const String& homeOf(const PackageRun& run) {
  const String& ofToolbox = run.inHand.toolboxFolder;
  return ofToolbox.IsEmpty() ? run.inHand.documentFolder : ofToolbox;
}

// Files beside each other are one dataset, and all in a geodatabase's folder are one: "roads.dbf" may be a link
// where "roads.shp" is none. Empty when no part of it leads to a private place.
String privatePartOf(PackageRun& run, const String& path, const String& home) {
  const String database = GPCatalogPath(path).GetDatabase();
  const bool hasFolder = !database.IsEmpty() && isFolder(database.view());
  const FileSystemPath file(database.IsEmpty() ? path : database);
  const String folder = hasFolder ? database : String(file.GetPath());
  const String beginning = hasFolder ? String() : file.GetBaseName() + L".";
  if (folder.IsEmpty()) return {};
  for (const String& link : privateLinksIn(run, folder, home))
    if (link.StartsWithNoCase(beginning.view())) return folder + L"/" + link;
  return {};
}

}  // namespace

bool mayBring(PackageRun& run, const String& path) {
  const bool isOfToolbox = !run.inHand.toolboxFolder.IsEmpty();
  const String& home = homeOf(run);
  if (home.IsEmpty()) return true;  // the user's own run
  const auto [known, isNew] = run.tools.named.try_emplace({home.str(), path.str()});
  if (!isNew) return known->second;
  const String who = isOfToolbox ? L"The toolbox" : L"The map";
  known->second = !isPrivate(path.str(), home.str()) || isGeodata(path);
  if (!known->second)
    warn(who + L" names '" + path + L"', a private place of this machine. It does not come along: add it " +
         L"to the package's own files if it should.");
  else if (liesIn(path.view(), home.view()) || holdsHome(path))
    return true;
  else if (isOfToolbox ||
           isWrittenIn(path.view(), home.view()))  // data of maps lies anywhere, but links hide it
    tell(who + L" uses '" + path + L"' from outside of its folder: it comes along.");
  return known->second;
}

bool mayBringData(PackageRun& run, const String& path) {
  const String& home = homeOf(run);
  if (home.IsEmpty() || !mayBring(run, path)) return home.IsEmpty();
  const String part = privatePartOf(run, path, home);
  return part.IsEmpty() || mayBring(run, part);
}

bool holdsHome(const String& folder) {
  const char* const home = std::getenv("HOME");
  const std::wstring place = canonicalPath(folder.view());
  return place == L"/" || (home && *home && liesIn(fromUtf8(home), place));
}

}  // namespace qiro::consolidation
