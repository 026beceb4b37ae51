#include "src/consolidation/linkednames.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/files.h"
#include "platform/text/dataformats.h"
#include "platform/text/filesystempath.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;

// "trees.shp" is several files, and rasters have some beside them.
bool hasParts(const String& file) {
  const DataFormatKind kind = formatOf(file.view()).kind;
  return kind == DataFormatKind::features || kind == DataFormatKind::unknown;
}

void copyWithParts(const fs::path& copy, const fs::path& place) {
  const std::string own = copy.stem().string() + ".", other = place.stem().string() + ".";
  for (const auto& entry : fs::directory_iterator(copy.parent_path())) {
    const std::string name = entry.path().filename().string();
    const fs::path part = place.parent_path() / (other + name.substr(std::min(own.size(), name.size())));
    if (name.starts_with(own) && entry.is_regular_file() && !fs::exists(part))
      copyFile(fromUtf8(entry.path().string()), fromUtf8(part.string()));
  }
}

}  // namespace

bool noteName(PackageRun& run, const String& path, const String& copy) {
  const String place = run.folders.placeOf(path);
  if (place.IsEmpty() || place == copy || FileExists(place.view()) || !run.folders.hold(copy)) return false;
  if (FileSystemPath(place).GetExtension().CompareNoCase(FileSystemPath(copy).GetExtension()) != 0)
    return false;  // it was converted
  run.linkedNames.emplace(place.str(), copy);
  return true;
}

void copyToNames(PackageRun& run) {
  for (const auto& [name, copy] : run.linkedNames) {
    RunningTracker::goOn();
    const fs::path place = toSystemPath(name);
    if (fs::exists(place) || !FileExists(copy.view())) continue;
    const String folder = FileSystemPath(String(name)).GetPath();
    if (!CreateDirectories(folder.view()))
      throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
    DeleteFileW((folder + L"/" + kEmptyFolder).view());
    if (isFolder(copy.view()))
      copyFolder(copy.view(), name);
    else if (hasParts(copy))
      copyWithParts(toSystemPath(copy.view()), place);
    else
      copyFile(copy.view(), name);
  }
  run.linkedNames.clear();
}

}  // namespace qiro::consolidation
