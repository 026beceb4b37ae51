#include "src/consolidation/maps/pictures.h"

#include <fstream>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// How files of pictures begin.
bool isPicture(const String& path) {
  using namespace std::string_view_literals;
  constexpr std::string_view kBeginnings[] = {
      "\x89PNG\r\n"sv, "\xFF\xD8\xFF"sv,     "GIF8"sv,           "BM"sv,      "II*\0"sv,
      "MM\0*"sv,       "\xD7\xCD\xC6\x9A"sv, "\0\0\0\x0CjP  "sv, "\1\0\0\0"sv};
  if (fileSize(path.view()) <= 0) return false;  // a pipe would wait
  char bytes[12] = {};
  std::ifstream file(toSystemPath(path.view()), std::ios::binary);
  file.read(bytes, sizeof bytes);
  const std::string_view read(bytes, static_cast<std::size_t>(file.gcount()));
  return std::ranges::any_of(kBeginnings, [&](std::string_view start) { return read.starts_with(start); }) ||
         (read.starts_with("RIFF") && read.ends_with("WEBP"));
}

// Once for all that show it, and not at all when it came with its folder.
String packedPicture(PackageRun& run, const String& path) {
  if (const String there = placeInCopy(path, run.sourceFolder, run.targetFolder);
      !there.IsEmpty() && FileExists(there.view()))
    return there;
  const std::wstring place = canonicalPath(path.view());
  if (const auto known = run.maps.pictures.find(place); known != run.maps.pictures.end())
    return known->second;
  const String target = freeFile(run.folders.commonData(), FileSystemPath(path).GetFile());
  if (!CopyFileW(path.view(), target.view(), true)) throw Failure{lastErrorCode(), errorText(lastError())};
  return run.maps.pictures[place] = target;
}

// Null for a path that leads to no raster: any text file would be a table.
ComPtr<IDataset> rasterAt(PackageRun& run, const String& path) {
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  run.utilities->OpenDatasetFromPath(path, opened.out());
  return query<IDataset>(query<IRasterDataset>(opened));
}

}  // namespace

void eachPicture(IMapDocument& document, const std::function<String(const String& path)>& change) {
  ComPtr<IUnknown> page;
  check(document.get_PageLayout(page.out()));
  const auto elements = query<IElementContainer>(page);
  if (elements) check(elements->Reset());
  for (const ComPtr<IPageElement>& element : elementsOf(elements)) {
    BString path;
    const auto picture = query<IPictureElement>(element);
    const auto file = picture ? nullptr : query<IFilePathElement>(element);
    if (picture) check(picture->get_FilePath(path.out()));
    if (file) check(file->get_FilePath(path.out()));
    const String now = path.IsEmpty() ? String() : change(path.c_str());
    if (now.IsEmpty()) continue;
    check(picture ? picture->put_FilePath(now) : file->put_FilePath(now));
  }
}

void packPictures(PackageRun& run, IMapDocument& document) {
  eachPicture(document, [&](const String& path) {
    RunningTracker::goOn();
    try {
      if (!mayBring(run, path)) return FileSystemPath(path).GetFile();
      if (isPicture(path)) return packedPicture(run, path);
      const auto dataset = rasterAt(run, path);
      if (!dataset) throw Failure{E_FAIL, L"It is no picture, or not there."};
      const Packed packed = copyData(run, dataset);
      return packed.dataset ? catalogPathOf(packed.dataset.get()) : String();
    } catch (const Failure& failure) {
      report(qiroGPMessageTypeWarning, kNotEverythingPackaged,
             L"The picture '" + path + L"' of the document stays behind. " + String(failure.words));
      return FileSystemPath(path).GetFile();  // the document tells no folder of this machine
    }
  });
}

}  // namespace qiro::consolidation
