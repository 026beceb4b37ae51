/*
 * Tells which files beside a dataset are also read by another dataset of the same name. A table
 * pairs the endings of such files with the endings of their readers, and the disk is asked which
 * readers are there. On this rest the answers whether a file is shared, may be put there, or would
 * clash with a differing one. System files get a closer look, since for some datasets it depends
 * on the header whether they are read at all.
 */
#include "platform/os/sharedfiles.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <span>
#include <string>
#include <string_view>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using Endings = std::span<const std::string_view>;

constexpr std::string_view kOfSystem[] = {".prj"}, kOfCells[] = {".hdr", ".clr", ".stx"},
                           kOfPlace[] = {".wld"}, kOfTiff[] = {".tfw"}, kOfJpeg[] = {".jgw"};
constexpr std::string_view kCells[] = {".bil", ".bip", ".bsq", ".flt", ".dat", ".raw", ".bin"};
constexpr std::string_view kPictures[] = {".tif", ".tiff", ".jpg", ".jpeg", ".png",
                                          ".gif", ".bmp",  ".jp2", ".img",  ".asc"};
// Those that read a system file; the second ones when their header does not tell the system.
constexpr std::string_view kWithoutHeader[] = {".shp", ".asc", ".sdat"},
                           kWithHeader[] = {".bil", ".bip", ".bsq", ".flt"};
constexpr std::string_view kTexts[] = {".csv", ".txt", ".tab", ".tsv"}, kTables[] = {".shp", ".dbf"};
constexpr std::string_view kShapes[] = {".shp"}, kTiff[] = {".tif", ".tiff"}, kJpeg[] = {".jpg", ".jpeg"};

struct Reading {
  Endings files, readers;
};
// Each row says that datasets with the second endings read the files with the first. For
// 'roads.tif' and 'roads.prj', the first row asks for a 'roads.shp' beside them.
constexpr Reading kReadings[] = {
    {kOfSystem, kShapes}, {kOfSystem, kCells},   {kOfSystem, kPictures}, {kOfCells, kCells},
    {kOfPlace, kCells},   {kOfPlace, kPictures}, {kOfTiff, kTiff},       {kOfJpeg, kJpeg},
};

std::string withLetters(std::string_view text, int (*change)(int)) {
  std::string changed;
  // The letter functions are undefined for negative values, which a plain char may have beyond
  // ASCII, hence the cast.
  for (const char letter : text) changed += static_cast<char>(change(static_cast<unsigned char>(letter)));
  return changed;
}

// The dataset beside this one with one of the endings; empty for none.
fs::path neighbour(const fs::path& dataset, Endings endings, bool (*counts)(const fs::path&)) {
  for (const std::string_view ending : endings) {
    // All small and all capital letters are tried, for disks that tell them apart: 'roads.SHP' is
    // found there, 'roads.Shp' is not.
    for (const std::string& written : {std::string(ending), withLetters(ending, std::toupper)}) {
      const fs::path other = fs::path(dataset).replace_extension(written);
      // The dataset's own ending is passed over in either case, or it would count as its own
      // neighbour. '.tif' and '.tiff' are still two.
      if (ending != withLetters(dataset.extension().string(), std::tolower) && counts(other)) return other;
    }
  }
  return {};
}

bool isThere(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(file, ignored);
}

// Some headers have a place for the system, and those who read them ask no other file.
bool isHeaderWithSystem(const fs::path& header) {
  std::string beginning(4, ' ');
  std::error_code ignored;
  return fs::is_regular_file(header, ignored) &&
         std::ifstream(header).read(beginning.data(), static_cast<std::streamsize>(beginning.size())) &&
         beginning == "ENVI";
}

}  // namespace

bool isReadByOthers(const fs::path& dataset, const fs::path& file) {
  // Only the last ending is cut off: 'roads.shp.xml' has the stem 'roads.shp' and does not belong
  // to 'roads'.
  if (file.stem() != dataset.stem()) return false;
  const std::string ending = withLetters(file.extension().string(), std::tolower);
  const std::string own = withLetters(dataset.extension().string(), std::tolower);
  // What describes a table of texts describes all of that name, and a shapefile has its letters told alike.
  const bool isOfText = std::ranges::count(kTexts, own) > 0;
  if (isOfText && !neighbour(dataset, kTexts, isThere).empty()) return true;
  if (isOfText && ending == ".cpg" && !neighbour(dataset, kTables, isThere).empty()) return true;
  return std::ranges::any_of(kReadings, [&](const Reading& reading) {
    return std::ranges::count(reading.files, ending) > 0 &&
           !neighbour(dataset, reading.readers, isThere).empty();
  });
}

std::vector<std::string> leftToNobody(const fs::path& dataset, std::vector<std::string> left) {
  const auto isCalledSo = [&](const fs::path& file) { return file.stem() == dataset.stem(); };
  // Spares a walk through the folder when no name in the list could be dropped.
  if (std::ranges::none_of(left, isCalledSo)) return left;
  std::error_code error;
  for (fs::directory_iterator entry(dataset.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const fs::path name = entry->path().filename();
    std::error_code ignored;
    // A file of the same stem that is not in the list may need those that are. So with 'roads.prj'
    // in the list and a 'roads.xml' only in the folder, all names with the stem 'roads' leave the
    // list; names with other stems stay. Folders do not count.
    if (!isCalledSo(name) || std::ranges::count(left, name.string()) > 0 || entry->is_directory(ignored))
      continue;
    std::erase_if(left, isCalledSo);
    return left;
  }
  return left;
}

bool canComeBeside(const fs::path& dataset, const fs::path& file) {
  // More programs read system files than are known here.
  const bool isSystem = withLetters(file.extension().string(), std::tolower) == kOfSystem[0];
  return !isReadByOthers(dataset, file) && !(isSystem && isThere(file));
}

void refuseOtherHeader(const fs::path& dataset, const fs::path& comingFrom) {
  const auto nameOf = [](const fs::path& file) { return L"'" + fromUtf8(file.filename().string()) + L"'"; };
  for (const auto& [files, readers] : kReadings) {
    // System files are left out here; canComeBeside does not let them replace one that is there.
    const fs::path reader = files[0] == kOfSystem[0] ? fs::path() : neighbour(dataset, readers, isThere);
    if (reader.empty()) continue;
    for (const std::string_view ending : files) {
      const fs::path own = fs::path(comingFrom).replace_extension(ending),
                     there = fs::path(dataset).replace_extension(ending);
      std::string now, before;
      // Only a file that comes along and meets one already there can clash.
      if (!isThere(own) || !isThere(there)) continue;
      // One that cannot be read counts as different, so the refusal also covers what could not be
      // compared.
      if (readFile(fromUtf8(own.string()), now) && readFile(fromUtf8(there.string()), before) &&
          now == before)
        continue;
      throw Failure{E_ACCESSDENIED, nameOf(dataset) + L" and " + nameOf(reader) + L" would both read " +
                                        nameOf(there) +
                                        L", and differ in it. Give one of them another name."};
    }
  }
}

bool readsSystemFile(const fs::path& dataset) {
  const std::string ending = withLetters(dataset.extension().string(), std::tolower);
  // neighbour passes in names it has merely put together, so the file itself must be there first.
  if (!isThere(dataset)) return false;
  if (std::ranges::count(kWithoutHeader, ending) > 0) return true;
  // Two headers are possible: 'roads.bil.hdr' and 'roads.hdr'. If either begins with ENVI, the
  // system file is not read. Otherwise 'roads.hdr' must exist: 'roads.bil' without it gives false.
  const fs::path own = dataset.string() + ".hdr", header = fs::path(dataset).replace_extension(".hdr");
  return std::ranges::count(kWithHeader, ending) > 0 && !isHeaderWithSystem(own) && isThere(header) &&
         !isHeaderWithSystem(header);
}

fs::path otherReaderOfSystemFile(const fs::path& dataset) {
  // Those that need no header are asked first; the result is empty when neither kind is there.
  const fs::path other = neighbour(dataset, kWithoutHeader, readsSystemFile);
  return other.empty() ? neighbour(dataset, kWithHeader, readsSystemFile) : other;
}

}  // namespace qiro
