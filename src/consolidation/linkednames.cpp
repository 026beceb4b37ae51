/*
 * Remembers, while data is packed, which paths in the package still lack a copy, and fills them at
 * the end. noteName and noteFolder write into linkedNames and foldersByName of the run;
 * copyToNames works through both and then empties them. The order there matters: the warning about
 * data that is there twice looks at what lies on disk, so it has to follow the copying, and the
 * times of the folders are set after both.
 */
#include "src/consolidation/linkednames.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;

// "trees.shp" is several files, and rasters have some beside them.
bool hasParts(const String& file) {
  const DataFormatKind kind = formatOf(file.view()).kind;
  return kind == DataFormatKind::features || kind == DataFormatKind::unknown;
}

void copyWithParts(const fs::path& copy, const fs::path& place) {
  // From "trees_1.shp" to "trees.shp", own is "trees_1." and other is "trees.", so
  // "trees_1.shp.xml" becomes "trees.shp.xml". The dot at the end keeps "trees_10.dbf" out.
  const std::string own = copy.stem().string() + ".", other = place.stem().string() + ".";
  for (const auto& entry : fs::directory_iterator(copy.parent_path())) {
    const std::string name = entry.path().filename().string();
    // The name is cut before starts_with has tested it, and substr throws for a start past the
    // end: hence the min for names shorter than own.
    const fs::path part = place.parent_path() / (other + name.substr(std::min(own.size(), name.size())));
    if (name.starts_with(own) && entry.is_regular_file() && !fs::exists(part))
      copyFile(fromUtf8(entry.path().string()), fromUtf8(part.string()));
  }
}

}  // namespace

void noteFolder(PackageRun& run, const String& folder) {
  if (const String place = run.folders.placeOf(folder); !place.IsEmpty())
    run.foldersByName.emplace(folder.str(), place);
}

bool noteName(PackageRun& run, const String& path, const String& copy) {
  const String place = run.folders.placeOf(path);
  if (isFolder(path.view())) noteFolder(run, path);  // a geodatabase
  // Nothing is left to do where the path leads nowhere in the package, where the copy already lies
  // there, or where a file does.
  if (place.IsEmpty() || place == copy || FileExists(place.view()) || !run.folders.hold(copy)) return false;
  if (FileSystemPath(place).GetExtension().CompareNoCase(FileSystemPath(copy).GetExtension()) != 0)
    return false;  // it was converted
  run.linkedNames.emplace(place.str(), copy);
  return true;
}

namespace {

bool haveInCommon(const String& place, const String& other) {
  std::error_code ignored;
  // Compares the first level alone. A folder that cannot be opened counts as empty.
  for (const auto& entry : fs::directory_iterator(toSystemPath(place.view()), ignored))
    if (const fs::path name = entry.path().filename();
        name != toUtf8(kEmptyFolder) && fs::exists(toSystemPath(other.view()) / name, ignored))
      return true;
  return false;
}

void tellOfDataThatIsThereTwice(const PackageRun& run) {
  std::map<std::wstring, std::wstring> first;  // by where the folder lies without links
  std::set<std::wstring> told;
  for (const auto& [folder, place] : run.foldersByName) {  // those around others come before them
    const auto [known, isNew] = first.try_emplace(canonicalPath(folder), folder);
    const String& other = run.foldersByName.at(known->second);
    if (isNew || place == other) continue;  // "town//data" is no link
    // Once a folder is told of, those below it are marked without words of their own, and so are
    // those below them: one link gives one warning, however deep the tree is.
    if (told.contains(FileSystemPath(String(folder)).GetPath().str())) {
      told.insert(folder);
    } else if (haveInCommon(place, other)) {
      told.insert(folder);
      warn(L"'" + folder + L"' and '" + known->second +
           L"' are one folder here, by a link. Packages have no links: the data is there twice.");
    }
  }
}

}  // namespace

void copyToNames(PackageRun& run) {
  for (const auto& [name, copy] : run.linkedNames) {
    RunningTracker::goOn();
    const fs::path place = toSystemPath(name);
    // The place may have been filled since it was noted, and a copy may be gone: neither is an
    // error.
    if (fs::exists(place) || !FileExists(copy.view())) continue;
    const String folder = FileSystemPath(String(name)).GetPath();
    if (!CreateDirectories(folder.view()))
      throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
    // The marker of an empty folder goes, as data comes in now. That there may be none does not
    // matter, so the result is not looked at.
    DeleteFileW((folder + L"/" + kEmptyFolder).view());
    if (isFolder(copy.view()))
      copyFolder(copy.view(), name);
    else if (hasParts(copy))
      copyWithParts(toSystemPath(copy.view()), place);
    else
      copyFile(copy.view(), name);
  }
  run.linkedNames.clear();
  tellOfDataThatIsThereTwice(run);
  // Files that are put into a folder change its time, so this waits until the copying is over.
  for (const auto& [folder, place] : run.foldersByName)
    keepTime(toSystemPath(folder), toSystemPath(place.view()));
  run.foldersByName.clear();
}

}  // namespace qiro::consolidation
