#include "platform/datafiles/sharedfiles.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <fstream>
#include <span>
#include <string>
#include <string_view>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using Endings = std::span<const std::string_view>;

constexpr std::string_view kOfSystem[] = {".prj"}, kOfCells[] = {".hdr", ".clr", ".stx"},
                           kOfPlace[] = {".wld"}, kOfTiff[] = {".tfw"}, kOfJpeg[] = {".jgw"},
                           kOfLetters[] = {".cpg"}, kOfMap[] = {".ind"}, kMap[] = {".tab"};
constexpr std::string_view kOfTiles[] = {".idx", ".ppg", ".pjg", ".pjp", ".til",
                                         ".pzp", ".pzs", ".ptf", ".lrc"},
                           kTiles[] = {".mrf"};
constexpr std::pair<std::string_view, std::string_view> kPackings[] = {
    {"PNG", ".ppg"},     {"PPNG", ".ppg"}, {"JPEG", ".pjg"}, {"JPNG", ".pjp"}, {"NONE", ".til"},
    {"DEFLATE", ".pzp"}, {"ZSTD", ".pzs"}, {"TIF", ".ptf"},  {"LERC", ".lrc"},
};
// Some programs write cells into a file without an ending, and "a.hdr" beside it.
constexpr std::string_view kCells[] = {"", ".bil", ".bip", ".bsq", ".flt", ".dat", ".raw", ".bin"};
constexpr std::string_view kPictures[] = {".tif", ".tiff", ".jpg", ".jpeg", ".png",
                                          ".gif", ".bmp",  ".jp2", ".img",  ".asc"};
// Those that read a system file; the second ones when their header does not tell the system.
constexpr std::string_view kWithoutHeader[] = {".shp", ".asc", ".sdat"},
                           kWithHeader[] = {".bil", ".bip", ".bsq", ".flt"};
// Beside a shapefile a ".txt" mostly is a note for people: the letters of its ".cpg" are not that one's.
constexpr std::string_view kTexts[] = {".csv", ".tab", ".tsv", ".txt"}, kTables[] = {".shp", ".dbf"};
constexpr Endings kTextsWithLetters = Endings(kTexts).first(3);
constexpr std::string_view kShapes[] = {".shp"}, kTiff[] = {".tif", ".tiff"}, kJpeg[] = {".jpg", ".jpeg"};

// Indexes and documents that nothing else has, whatever lies there under the name.
constexpr std::string_view kOfShapefiles[] = {".shx", ".qix", ".sbn", ".sbx", ".shp.xml", ".dbf.xml"};
// What lies beside rasters and tables and is no data: others have no use for it.
constexpr std::string_view kBeside[] = {".aux", ".rrd", ".rde", ".ige", ".imd", ".rpb",
                                        ".ovr", ".msk", ".xml", ".pgw", ".bpw", ".gfw",
                                        ".j2w", ".igw", ".blw", ".bqw", ".idm", ".csvt"};
// What people write, pack and set up beside their data. It reads nothing there.
constexpr std::string_view kDocuments[] = {
    ".doc",  ".docx", ".odt", ".rtf", ".pdf", ".md",   ".htm", ".html", ".xls",  ".xlsx", ".ods",  ".ppt",
    ".pptx", ".odp",  ".msg", ".eml", ".zip", ".7z",   ".rar", ".gz",   ".tar",  ".lyr",  ".lyrx", ".qgs",
    ".qgz",  ".qml",  ".qlr", ".sld", ".mxd", ".aprx", ".log", ".bak",  ".json", ".py",   ".lnk",  ".url"};
// Files that name the raster which they belong to, and how they begin.
constexpr std::pair<std::string_view, std::string_view> kNaming[] = {{".aux", "EHFA_HEADER_TAG"},
                                                                     {".tab", "!table"}};

struct Reading {
  Endings files, readers;
};
constexpr Reading kReadings[] = {
    {kOfSystem, kShapes}, {kOfSystem, kCells}, {kOfSystem, kPictures},
    {kOfCells, kCells},   {kOfPlace, kCells},  {kOfPlace, kPictures},
    {kOfTiff, kTiff},     {kOfJpeg, kJpeg},    {kOfLetters, kTextsWithLetters},
    {kOfMap, kMap},       {kOfTiles, kTiles},
};

std::string withLetters(std::string_view text, int (*change)(int)) {
  std::string changed;
  for (const char letter : text) changed += static_cast<char>(change(static_cast<unsigned char>(letter)));
  return changed;
}

std::string endingOf(const fs::path& file) { return withLetters(file.extension().string(), std::tolower); }
std::wstring textOf(const fs::path& name) { return fromUtf8(name.string()); }
bool areAlike(const fs::path& one, const fs::path& other) { return equalNoCase(textOf(one), textOf(other)); }

// The dataset beside this one with one of the endings; empty for none.
fs::path neighbour(const fs::path& dataset, Endings endings, bool (*counts)(const fs::path&)) {
  for (const std::string_view ending : endings) {
    for (const std::string& written : {std::string(ending), withLetters(ending, std::toupper)}) {
      const fs::path other = fs::path(dataset).replace_extension(written);
      if (ending != endingOf(dataset) && counts(other)) return other;
    }
  }
  return {};
}

bool isThere(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(file, ignored) && !fs::is_directory(file, ignored);
}

// Some headers have a place for the system, and those who read them ask no other file.
bool isHeaderWithSystem(const fs::path& header) {
  std::string beginning(4, ' ');
  std::error_code ignored;
  return fs::is_regular_file(header, ignored) &&
         std::ifstream(header).read(beginning.data(), static_cast<std::streamsize>(beginning.size())) &&
         beginning == "ENVI";
}

// A dataset as it would be called in the letters of a file beside it: "A.tif" for "a.tif" and "A.tif.ovr", or "A.tfw".
fs::path inLettersOf(const fs::path& file, const fs::path& dataset) {
  const std::wstring name = textOf(dataset.filename()), written = textOf(file.filename());
  for (const std::size_t size : {name.size(), textOf(dataset.stem()).size()}) {
    const bool goesOn = written.size() > size && (written[size] == L'.' || written[size] == L'_');
    if (goesOn && equalNoCase(written.substr(0, size), name.substr(0, size)))
      return dataset.parent_path() / toUtf8(written.substr(0, size) + name.substr(size));
  }
  return dataset;
}

// A shapefile and its table are one dataset.
bool isOfDataset(const fs::path& file, const fs::path& dataset) {
  const auto isOfTable = [](const fs::path& one) { return std::ranges::count(kTables, endingOf(one)) > 0; };
  return areAlike(file, dataset.filename()) ||
         (areAlike(file.stem(), dataset.stem()) && isOfTable(file) && isOfTable(dataset));
}

// It describes data, and is none that could need others.
bool isDescription(const fs::path& file) {
  const std::string ending = endingOf(file);
  return std::ranges::count(kOfShapefiles, ending) > 0 || std::ranges::count(kBeside, ending) > 0 ||
         std::ranges::any_of(kReadings, [&](const Reading& reading) {
           return std::ranges::count(reading.files, ending) > 0;
         });
}

// Of what is not known here nobody can say what it reads. Pictures and cells have no letters, texts no place.
bool mayRead(const std::string& other, const fs::path& file) {
  const auto isOf = [ending = endingOf(other)](Endings endings) {
    return std::ranges::count(endings, ending) > 0;
  };
  if (isOf(kDocuments)) return false;
  const std::string read = endingOf(file);
  if (isOf(kTexts)) return read == kOfLetters[0] || read == kOfSystem[0];
  return read != kOfLetters[0] || !(isOf(kCells) || isOf(kPictures));
}

// Whatever else is called so and may read the file, known here or not.
bool mayBeOfOthers(const std::vector<std::string>& others, const fs::path& file) {
  return std::ranges::any_of(others, [&](const std::string& other) { return mayRead(other, file); });
}

// Whatever else is called so.
std::vector<std::string> othersOfName(const fs::path& dataset) {
  std::error_code unreadable;
  const auto names = FolderNames::in(dataset.has_parent_path() ? dataset.parent_path() : ".", unreadable);
  const std::string stem = dataset.stem().string();
  std::vector<std::string> others = names->filesBeginning(stem + ".");
  std::erase_if(others, [&](const std::string& file) {
    return !areAlike(fs::path(file).stem(), stem) || isOfDataset(file, dataset) || isDescription(file);
  });
  const bool isGrid = fs::exists(fs::path(dataset).replace_extension() / "hdr.adf", unreadable);  // a folder
  if (dataset.has_extension() && (isGrid || names->hasFileNoCase(stem))) others.push_back(stem);
  return others;
}

}  // namespace

bool isOfNamesake(const fs::path& dataset, const fs::path& file) {
  const fs::path other = inLettersOf(file, dataset);
  if (other == dataset) return false;
  const std::string ending = other.extension().string();
  return std::ranges::any_of(
      std::array{ending, withLetters(ending, std::tolower), withLetters(ending, std::toupper)},
      [&](const std::string& written) {
        std::error_code ignored;  // some drives tell no letters apart
        const fs::path namesake = fs::path(other).replace_extension(written);
        return isThere(namesake) && namesake != dataset && !fs::equivalent(namesake, dataset, ignored);
      });
}

bool isReadByOthers(const fs::path& dataset, const fs::path& file) {
  if (isOfNamesake(dataset, file)) return true;
  const fs::path written = inLettersOf(file, dataset);
  if (file.stem() != written.stem()) return false;
  const std::string ending = endingOf(file);
  const auto isBeside = [&](Endings others) { return !neighbour(written, others, isThere).empty(); };
  // What describes a table of texts describes all of that name, and a shapefile has its letters told alike.
  const bool isOfText = std::ranges::count(kTexts, endingOf(dataset)) > 0;
  if (isOfText && (isBeside(kTexts) || (ending == kOfLetters[0] && isBeside(kTables)))) return true;
  const bool isReadHere = std::ranges::any_of(kReadings, [&](const Reading& reading) {
    return std::ranges::count(reading.files, ending) > 0 && isBeside(reading.readers);
  });
  // More programs read places and systems than are known here.
  const bool isForAnything =
      ending == kOfPlace[0] || (ending == kOfSystem[0] && !isOfText && !readsSystemFile(dataset));
  return isReadHere || (isForAnything && mayBeOfOthers(othersOfName(dataset), file));
}

namespace {

// How a file of this kind begins, if it names the raster that it belongs to.
std::string_view beginningOfNaming(const fs::path& file) {
  const auto kind = std::ranges::find(kNaming, endingOf(file), [](const auto& each) { return each.first; });
  return kind == std::end(kNaming) ? std::string_view() : kind->second;
}
// What it says, in small letters; empty where it is a file of another kind.
std::string toldByNaming(const fs::path& file, const fs::path& dataset) {
  std::string bytes;
  const bool isNaming =
      readOwnFile(textOf(dataset), textOf(file), bytes) && bytes.starts_with(beginningOfNaming(file));
  return isNaming ? withLetters(bytes, std::tolower) : std::string();
}

// Whether the file is this dataset's alone, whatever else is called so.
bool isNobodyElses(const std::string& file, const fs::path& dataset) {
  const std::string whole = dataset.filename().string(), small = withLetters(file, std::tolower);
  const auto isEnd = [&](std::string_view ending) { return small.ends_with(ending); };
  return areAlike(file.substr(0, whole.size()), whole) || !beginningOfNaming(file).empty() ||
         std::ranges::any_of(kOfShapefiles, isEnd);
}

}  // namespace

std::vector<std::string> leftToNobody(const fs::path& dataset, const std::vector<std::string>& beside) {
  const fs::path folder = dataset.has_parent_path() ? dataset.parent_path() : ".";
  const auto isBeside = [&](const std::string& file) {
    return std::ranges::any_of(beside, [&](const std::string& name) { return areAlike(name, file); });
  };
  std::error_code unreadable;
  const auto names = FolderNames::in(folder, unreadable);
  const std::string name = withLetters(dataset.filename().string(), std::tolower);
  std::vector<std::string> left, ofOther;
  for (const char* const next : {".", "_"}) {
    for (const std::string& file : names->filesBeginning(dataset.stem().string() + next)) {
      if (isOfDataset(file, dataset)) return {};
      if (!isBeside(file)) continue;
      const bool isNaming = !beginningOfNaming(file).empty();
      const std::string told = isNaming ? toldByNaming(folder / file, dataset) : name;
      if (!told.empty()) (told.find(name) != told.npos ? left : ofOther).push_back(file);
    }
  }
  std::vector<std::string> others = othersOfName(dataset);
  std::erase_if(others, [&](const std::string& file) { return std::ranges::count(left, file) > 0; });
  if (others.empty()) std::ranges::move(ofOther, std::back_inserter(left));  // that one is gone, too
  std::erase_if(left, [&](const std::string& file) {
    return !isNobodyElses(file, dataset) && mayBeOfOthers(others, file);
  });
  return left;
}

bool canComeBeside(const fs::path& dataset, const fs::path& file) {
  // More programs read system files than are known here.
  return !isReadByOthers(dataset, file) && !(endingOf(file) == kOfSystem[0] && isThere(file));
}

std::vector<std::string_view> partsOfTiles(std::string_view packing) {
  std::vector<std::string_view> parts = {".idx"};
  for (const auto& [name, ending] : kPackings)
    if (name == packing) parts.push_back(ending);
  return parts;
}

bool isReadWith(const fs::path& dataset, const fs::path& file) {
  const std::string ending = endingOf(file);
  const auto isOneOf = [own = endingOf(dataset)](Endings readers) {
    return std::ranges::count(readers, own) > 0;
  };
  // Of pictures it is known that they bring their system, and of headers it is not believed.
  if (ending == kOfSystem[0]) return isOneOf(kWithoutHeader) || isOneOf(kWithHeader);
  bool isOfOthers = false;
  for (const auto& [files, readers] : kReadings) {
    if (std::ranges::count(files, ending) == 0) continue;
    if (isOneOf(readers)) return true;
    isOfOthers = true;
  }
  return !isOfOthers;
}

void refuseOtherHeader(const fs::path& dataset, const fs::path& comingFrom) {
  const auto nameOf = [](const fs::path& file) { return L"'" + fromUtf8(file.filename().string()) + L"'"; };
  for (const auto& [files, readers] : kReadings) {
    const fs::path reader = files[0] == kOfSystem[0] ? fs::path() : neighbour(dataset, readers, isThere);
    if (reader.empty()) continue;
    for (const std::string_view ending : files) {
      const fs::path own = fs::path(comingFrom).replace_extension(ending),
                     there = fs::path(dataset).replace_extension(ending);
      std::string now, before;
      if (!isThere(own) || !isThere(there)) continue;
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
  const std::string ending = endingOf(dataset);
  if (!isThere(dataset)) return false;
  if (std::ranges::count(kWithoutHeader, ending) > 0) return true;
  const fs::path own = dataset.string() + ".hdr", header = fs::path(dataset).replace_extension(".hdr");
  return std::ranges::count(kWithHeader, ending) > 0 && !isHeaderWithSystem(own) && isThere(header) &&
         !isHeaderWithSystem(header);
}

fs::path otherReaderOfSystemFile(const fs::path& dataset) {
  const fs::path other = neighbour(dataset, kWithoutHeader, readsSystemFile);
  return other.empty() ? neighbour(dataset, kWithHeader, readsSystemFile) : other;
}

}  // namespace qiro
