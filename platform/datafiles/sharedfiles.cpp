#include "platform/datafiles/sharedfiles.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <fstream>
#include <iomanip>
#include <string>
#include <string_view>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Files that name the raster which they belong to, and how they begin.
constexpr std::pair<std::string_view, std::string_view> kNaming[] = {{".aux", "EHFA_HEADER_TAG"},
                                                                     {".tab", "!table"}};

std::string withLetters(std::string_view text, int (*change)(int)) {
  std::string changed;
  for (const char letter : text) changed += static_cast<char>(change(static_cast<unsigned char>(letter)));
  return changed;
}

std::string endingOf(const fs::path& file) { return withLetters(file.extension().string(), std::tolower); }
std::wstring textOf(const fs::path& name) { return fromUtf8(name.string()); }
bool areAlike(const fs::path& one, const fs::path& other) { return equalNoCase(textOf(one), textOf(other)); }

const DataFormat& formatOf(const fs::path& dataset) {
  return dataset.has_extension() ? qiro::formatOf(textOf(dataset)) : cellsWithoutEnding();
}
SideFile::Told toldBy(const fs::path& file) {
  const SideFile* const side = sideFileOf(textOf(file));
  return side ? side->tells : SideFile::details;
}
bool isOfTable(const DataFormat& format) {
  return format.kind == DataFormatKind::features || format.kind == DataFormatKind::table;
}
// A table of texts has letters, and no place.
bool isOfText(const fs::path& dataset) {
  const DataFormat& format = formatOf(dataset);
  return (format.mayRead & SideFile::letters) != 0 && (format.mayRead & SideFile::place) == 0;
}

bool isThere(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(file, ignored) && !fs::is_directory(file, ignored);
}

// The file as it lies there: programs write endings and whole names in any letters.
fs::path asItLies(const fs::path& file) { return isThere(file) ? file : toSystemPath(textOf(file)); }
fs::path besideAs(const fs::path& dataset, std::string_view ending) {
  return asItLies(fs::path(dataset).replace_extension(ending));
}

// Whoever writes it, a coordinate system begins with what it is: "PROJCS[", "GEOGCRS[", "Projection UTM". Another file of
// the ending is the project of some program.
bool isProject(const fs::path& systemFile) {
  constexpr std::string_view kKinds[] = {"PROJECTION", "EPSG", "+PROJ", "+INIT"};
  std::error_code ignored;
  std::string word;
  const bool tellsAnything =
      fs::is_regular_file(systemFile, ignored) && std::ifstream(systemFile) >> std::setw(32) >> word;
  if (!tellsAnything || word.front() == '\0') return false;  // a power failure leaves zeros
  word = withLetters(word.substr(0, word.find_first_of("[(:=")), std::toupper);
  return !word.ends_with("CS") && !word.ends_with("CRS") && std::ranges::count(kKinds, word) == 0;
}

bool startsLike(const fs::path& file, std::string_view mark) {
  std::string beginning(mark.size(), ' ');
  std::error_code ignored;
  return fs::is_regular_file(file, ignored) &&
         std::ifstream(file).read(beginning.data(), static_cast<std::streamsize>(beginning.size())) &&
         beginning == mark;
}

// Some headers have a place for the system, and those who read them ask no other file.
bool isHeaderWithSystem(const fs::path& header) { return startsLike(header, "ENVI"); }

// Files that only have the ending of one beside data: projects, pictures with a wide range of light, and fonts for drawings.
bool isOfOtherPrograms(const fs::path& file) {
  const std::string ending = endingOf(file);
  return (ending == ".prj" && isProject(file)) || (ending == ".hdr" && startsLike(file, "#?")) ||
         (ending == ".shx" && startsLike(file, "AutoCAD"));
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
  return areAlike(file, dataset.filename()) ||
         (areAlike(file.stem(), dataset.stem()) && isOfTable(formatOf(file)) && isOfTable(formatOf(dataset)));
}

// Of what is not known here nobody can say what it reads.
bool mayRead(const std::string& other, const fs::path& file) {
  return (formatOf(other).mayRead & toldBy(file)) != 0;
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
    return !areAlike(fs::path(file).stem(), stem) || isOfDataset(file, dataset) || sideFileOf(textOf(file));
  });
  const bool isGrid = fs::exists(fs::path(dataset).replace_extension() / "hdr.adf", unreadable);  // a folder
  if (dataset.has_extension() && (isGrid || names->hasFileNoCase(stem))) others.push_back(stem);
  return others;
}

// The first of them in the same letters, of which this is so; empty for none.
template <class IsMeant>
fs::path firstOther(const fs::path& dataset, IsMeant isMeant) {
  for (const std::string& name : othersOfName(dataset)) {
    const fs::path other = fs::path(dataset).replace_filename(name);
    if (other.stem() == dataset.stem() && isThere(other) && isMeant(other)) return other;
  }
  return {};
}
// Cells without an ending may have a dot in their name: "relief.5m".
fs::path otherReader(const fs::path& dataset, SideFile::Told told) {
  const fs::path cells = fs::path(dataset).replace_extension();
  if (dataset.has_extension() && (cellsWithoutEnding().reads & told) != 0 && isThere(cells)) return cells;
  return firstOther(dataset, [told](const fs::path& other) { return (formatOf(other).reads & told) != 0; });
}

// Where a picture lies is said beside it when it cannot say so itself, and then its system is, too.
bool hasPlaceBeside(const fs::path& picture) {
  return std::ranges::any_of(worldFilesOf(textOf(picture)),
                             [](const std::wstring& world) { return isThere(toSystemPath(world)); });
}

// Who writes a table of shapes as text puts their system and the types of its columns beside it.
bool isSystemOfText(const fs::path& dataset, const fs::path& file) {
  return toldBy(file) == SideFile::system && isThere(besideAs(dataset, ".csvt")) &&
         (isOfText(dataset) || !firstOther(dataset, isOfText).empty());
}

// Cells that begin anyhow have a header beside them.
bool hasHeader(const fs::path& cells) {
  return isThere(besideAs(cells, ".hdr")) || isThere(asItLies(cells.string() + ".hdr"));
}

}  // namespace

bool isOnlyCalledLikeData(const fs::path& file) {
  std::error_code ignored;
  if (!fs::is_regular_file(file, ignored)) return false;
  std::array<char, 16> start = {};
  std::ifstream bytes(file, std::ios::binary);
  bytes.read(start.data(), start.size());
  const std::string_view read(start.data(), static_cast<std::size_t>(bytes.gcount()));
  const auto isLike = [&](const DataFormat& format) {
    return std::ranges::any_of(format.starts, [&](std::string_view mark) {
      return mark.substr(0, read.size()) == read.substr(0, mark.size());
    });
  };
  const auto isOfRasters = [](const DataFormat& format) { return (format.reads & SideFile::place) != 0; };
  const DataFormat& format = formatOf(file);
  const bool isZero = read.starts_with('\0');  // a power failure leaves that, and a disk image may begin so
  if (!isOfRasters(format)) return !format.starts.empty() && !isZero && !isLike(format);
  const bool isRaw = (format.reads & SideFile::cells) != 0;
  // Rasters are read by what they are, whatever their ending.
  return (isRaw || !format.starts.empty()) && !hasHeader(file) &&
         std::ranges::none_of(dataFormats(),
                              [&](const DataFormat& other) { return isOfRasters(other) && isLike(other); });
}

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
  const DataFormat& own = formatOf(dataset);
  const SideFile::Told told = toldBy(file);
  if (isOfOtherPrograms(file)) return true;
  // What describes a table of texts describes all of that name.
  if (isOfText(dataset) && !firstOther(written, isOfText).empty()) return true;
  if (told == SideFile::details) return false;  // of one dataset alone; folders may be large
  if (!otherReader(written, told).empty()) return true;
  // More programs read places and systems than are known here.
  if (told != SideFile::place && told != SideFile::system) return false;
  std::vector<std::string> others = othersOfName(dataset);
  // A script is called like the shapes that it makes, too: what nobody here knows does not keep their own system from them.
  if (told == SideFile::system && own.takesSystem)
    std::erase_if(others, [](const std::string& other) { return formatOf(other).ending.empty(); });
  return (!isOfText(dataset) && isSystemOfText(written, file)) || mayBeOfOthers(others, file);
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
  const std::string whole = dataset.filename().string();
  const SideFile* const side = sideFileOf(textOf(file));
  return areAlike(file.substr(0, whole.size()), whole) || !beginningOfNaming(file).empty() ||
         (side && side->isOfShapes);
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
    // New shapes need the place for their own system.
    const bool isNeeded = formatOf(dataset).kind != DataFormatKind::features && isSystemOfText(dataset, file);
    return (!isNobodyElses(file, dataset) && mayBeOfOthers(others, file)) || isNeeded ||
           isOfOtherPrograms(folder / file);
  });
  return left;
}

bool canComeBeside(const fs::path& dataset, const fs::path& file) {
  // More programs read system files than are known here.
  return !isReadByOthers(dataset, file) && !(toldBy(file) == SideFile::system && isThere(file));
}

bool isReadWith(const fs::path& dataset, const fs::path& file) {
  const DataFormat& own = formatOf(dataset);
  const SideFile::Told told = toldBy(file);
  // Of pictures it is known that they bring their system, and of headers it is not believed.
  if (told == SideFile::system)
    return own.takesSystem || (isOfText(dataset) && isSystemOfText(dataset, file));
  return told == SideFile::details || (own.reads & told) != 0;
}

void refuseOtherHeader(const fs::path& dataset, const fs::path& comingFrom) {
  const auto nameOf = [](const fs::path& file) { return L"'" + fromUtf8(file.filename().string()) + L"'"; };
  for (const SideFile& side : sideFiles()) {
    if (side.tells == SideFile::details || side.tells == SideFile::system) continue;
    const std::string ending = toUtf8(side.ending);
    const fs::path own = besideAs(comingFrom, ending), there = besideAs(dataset, ending);
    if (!isThere(own) || !isThere(there) || isOfNamesake(dataset, there)) continue;
    const fs::path reader = otherReader(dataset, side.tells);
    std::string now, before;
    const bool isSame = readFile(textOf(own), now) && readFile(textOf(there), before) && now == before;
    if (!reader.empty() && !isSame)
      throw Failure{E_ACCESSDENIED, nameOf(dataset) + L" and " + nameOf(reader) + L" would both read " +
                                        nameOf(there) +
                                        L", and differ in it. Give one of them another name."};
  }
}

bool readsSystemFile(const fs::path& dataset) {
  const DataFormat& own = formatOf(dataset);
  if (!own.takesSystem || !isThere(dataset)) return false;
  if ((own.reads & SideFile::cells) == 0) return true;
  const fs::path header = besideAs(dataset, ".hdr");
  return !isHeaderWithSystem(dataset.string() + ".hdr") && isThere(header) && !isHeaderWithSystem(header);
}

fs::path otherReaderOfSystemFile(const fs::path& dataset) { return firstOther(dataset, readsSystemFile); }

fs::path systemFileBeside(const fs::path& dataset) {
  const fs::path file = besideAs(dataset, ".prj");
  return isThere(file) && !isOfNamesake(dataset, file) ? file : fs::path();
}

bool mayChangeSystemFile(const fs::path& dataset) {
  const auto mayNeed = [&](const std::string& other) {
    const DataFormat& format = formatOf(other);
    const bool isKnown = (format.reads & SideFile::system) != 0;
    return (format.mayRead & SideFile::system) != 0 &&
           (!isKnown || hasPlaceBeside(dataset.parent_path() / other));
  };
  return !isOfOtherPrograms(systemFileBeside(dataset)) &&
         std::ranges::none_of(othersOfName(dataset), mayNeed);
}

}  // namespace qiro
