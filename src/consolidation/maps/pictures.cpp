/*
 * Gives every picture on the page a path that holds in the package. One function walks the page
 * and offers each path to a callback; the other supplies that callback, which tries in turn a
 * place that came already, a plain copy of a picture file, and a copy as raster data. Picture
 * files are known by their first bytes, not by their extension. A failure costs only the one
 * picture: it becomes a warning, and the document keeps the bare file name.
 */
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

// An XML document whose first element is a drawing. Before that it may say what it is, with notes and entities.
bool isDrawing(std::string_view text) {
  // Jumps from one opening bracket to the next until an element begins. In '<?xml?><!-- <b>
  // --><svg >' the declaration is passed, the note is skipped to its end so that the bracket
  // inside does not count, and 'svg' followed by a space answers true. For '<svgx>' the first
  // delimiter is at 4 instead of 3, so it is no drawing.
  const std::size_t first = text.find_first_not_of("\xEF\xBB\xBF \t\r\n");
  std::size_t at = first != text.npos && text[first] == '<' ? first : text.npos;
  while (at != text.npos) {
    const std::string_view rest = text.substr(at + 1);
    if (!rest.starts_with('?') && !rest.starts_with('!'))
      return rest.starts_with("svg") && rest.find_first_of(" \t\r\n>/") == 3;
    const std::size_t end = rest.starts_with("!--") ? text.find("-->", at) : at + 1;
    at = text.find('<', end);
  }
  return false;
}

// How files of pictures begin.
bool isPicture(const String& path) {
  using namespace std::string_view_literals;
  // The suffix keeps the full length of texts with zero bytes in them. As plain character
  // pointers, those that start with a zero would be empty, and every file would match.
  constexpr std::string_view kBeginnings[] = {
      "\x89PNG\r\n"sv,      "\xFF\xD8\xFF"sv,   "GIF8"sv,     "BM"sv,    "II*\0"sv, "MM\0*"sv,
      "\xD7\xCD\xC6\x9A"sv, "\0\0\0\x0CjP  "sv, "\1\0\0\0"sv, "%PDF-"sv, "%!PS"sv,  "\xC5\xD0\xD3\xC6"sv};
  if (fileSize(path.view()) <= 0) return false;  // a pipe would wait
  std::string bytes(4096, '\0');                 // drawings may begin with notes
  std::ifstream file(toSystemPath(path.view()), std::ios::binary);
  file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  // Cut to what was really read, which is nothing if the file does not open.
  const std::string_view read(bytes.data(), static_cast<std::size_t>(file.gcount()));
  return std::ranges::any_of(kBeginnings, [&](std::string_view start) { return read.starts_with(start); }) ||
         (read.starts_with("RIFF") && read.substr(8).starts_with("WEBP")) || isDrawing(read);
}

// Once for all that show it.
String packedPicture(PackageRun& run, const String& path) {
  // Different spellings of one path lead to the same entry. It is made only after the copy has
  // succeeded, and the copy refuses to overwrite an existing file.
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
    // Only one of the two can have given a path that is not empty, so whichever is used here
    // exists.
    check(picture ? picture->put_FilePath(now) : file->put_FilePath(now));
  }
}

void packPictures(PackageRun& run, IMapDocument& document) {
  eachPicture(document, [&](const String& path) {
    // Stands outside the try, so that a failure from here is not told as one of the picture.
    RunningTracker::goOn();
    try {
      if (const String there = placeThatCame(run, path); !there.IsEmpty()) return there;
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
