/*
 * Answers questions about files from their names alone, with two tables: kFormats for data and
 * kSideFiles for what lies beside it. formatOf gives the row of a path's last ending, or kUnknown;
 * sideFileOf gives the row with the longest ending that fits, or null. The two meet in the bits of
 * Told: a side file concerns data when its tells and the data's reads share one. The tables are
 * constant, so references, pointers and spans into them stay valid.
 */
#include "platform/datafiles/dataformats.h"

#include <algorithm>

#include "platform/base/characters.h"

namespace qiro {
namespace {

using enum DataFormatKind;
using enum SideFile::Told;
using Endings = std::span<const wchar_t* const>;

// The rows of SQLite's files list these as beside, and isBesideDatabase searches the same array,
// so an entry added here is known both ways.
constexpr const wchar_t* kOfDatabase[] = {L"-wal", L"-shm", L"-journal", L"-lock"};
// A shapefile and its table are one dataset, whichever of them is named.
constexpr const wchar_t* kOfShapefile[] = {L".shp", L".shx", L".prj", L".cpg",     L".sbn",     L".sbx",
                                           L".qix", L".idm", L".ind", L".shp.xml", L".dbf.xml", L".dbf"};
// The cuts go by position: ".shp" has to stay first and ".dbf" last. Each then lists the other and
// all between them, but not itself. A new ending belongs in the middle.
constexpr Endings kBesideShapes = Endings(kOfShapefile).subspan(1),
                  kBesideRows = Endings(kOfShapefile).first(std::size(kOfShapefile) - 1);
constexpr const wchar_t* kOfText[] = {L".csvt", L".cpg", L".prj"};

// As bits, kOfPictures is 2 | 8 = 10 and kOfCells is 14. An ".hdr" tells cells, which is 4: a
// ".bil" takes it, as 14 & 4 is not zero, while a ".tif" with 10 | 16 = 26 passes it over.
constexpr std::uint16_t kOfPictures = system | place, kOfCells = system | place | cells,
                        kButLetters = anything & ~letters;

using namespace std::string_view_literals;
// Starts with a zero byte in them need the sv suffix, which takes the length from the literal.
// Made from a plain pointer, a view ends before the first zero: "II*\0" would have three bytes
// instead of four, and the start for shapes would be empty.
constexpr std::string_view kShapes[] = {"\0\0\x27\x0A"sv},
                           kRows[] = {"\x02", "\x03", "\x04", "\x05", "\x07", "\x30", "\x31",
                                      "\x32", "\x43", "\x63", "\x7B", "\x83", "\x87", "\x8B",
                                      "\x8C", "\x8E", "\xB3", "\xCB", "\xE5", "\xF5", "\xFB"},
                           kTiff[] = {"II*\0"sv, "MM\0*"sv, "II+\0"sv, "MM\0+"sv}, kJpeg[] = {"\xFF\xD8"},
                           kPng[] = {"\x89PNG"}, kGif[] = {"GIF8"}, kBmp[] = {"BM"},
                           kJpeg2000[] = {"\0\0\0\x0CjP"sv, "\xFF\x4F\xFF\x51"},
                           kImagine[] = {"EHFA_HEADER_TAG"}, kHeights[] = {"UHL", "VOL", "HDR"},
                           kTiled[] = {"<MRF_META"};

// formatOf takes the first row that fits, so a second one with the same ending would never be
// found, nor would an ending with two dots. Fields left out keep their defaults: rasters have the
// kind unknown, and without mayRead it is 0. So even a bare row such as ".pdf" says something: an
// ending that has no row falls to kUnknown, whose mayRead is anything.
constexpr DataFormat kFormats[] = {
    {.ending = L".gdb", .kind = geodatabaseFolder, .holdsSeveral = true},
    {.ending = L".gpkg", .kind = geodatabase, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".geodatabase", .kind = geodatabase, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".sqlite", .kind = database, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".db", .kind = database, .beside = kOfDatabase},
    {.ending = L".mdb", .kind = personalDatabase, .holdsSeveral = true},
    {.ending = L".pld", .kind = connection, .holdsSeveral = true, .namesPlaces = true},
    {.ending = L".vqc", .kind = connection, .namesPlaces = true},

    {.ending = L".shp",
     .kind = features,
     .beside = kBesideShapes,
     .reads = system,
     .mayRead = anything,
     .takesSystem = true,
     .starts = kShapes},
    {.ending = L".dbf",
     .kind = table,
     .beside = kBesideRows,
     .reads = letters,
     .mayRead = anything,
     .starts = kRows},
    {.ending = L".csv",
     .kind = textTable,
     .namesPlaces = true,
     .beside = kOfText,
     .reads = letters,
     .mayRead = letters},
    // Mostly a note for people: what lies beside it tells of other data.
    {.ending = L".txt", .kind = textTable, .namesPlaces = true, .beside = kOfText, .mayRead = letters},
    {.ending = L".tab",
     .kind = textTable,
     .beside = kOfText,
     .reads = letters | rowsOfMap,
     .mayRead = letters | rowsOfMap},
    {.ending = L".tsv", .reads = letters, .mayRead = letters},

    {.ending = L".mxd", .kind = document, .namesPlaces = true},
    {.ending = L".msd", .kind = document, .namesPlaces = true},
    {.ending = L".lyr", .kind = document, .namesPlaces = true},
    {.ending = L".vrt", .kind = mosaic, .namesPlaces = true},

    {.ending = L".py", .kind = program, .namesPlaces = true},
    {.ending = L".pyt", .kind = program, .namesPlaces = true},
    {.ending = L".js", .kind = program, .namesPlaces = true},
    {.ending = L".htm", .kind = program, .namesPlaces = true},
    {.ending = L".html", .kind = program, .namesPlaces = true},
    {.ending = L".xhtml", .kind = program, .namesPlaces = true},

    {.ending = L".tbx", .kind = note, .namesPlaces = true},  // its texts have a zero behind each letter
    {.ending = L".md", .kind = note, .namesPlaces = true},
    {.ending = L".xml", .kind = note, .namesPlaces = true},
    {.ending = L".ini", .kind = note, .namesPlaces = true},
    {.ending = L".cfg", .kind = note, .namesPlaces = true},
    {.ending = L".conf", .kind = note, .namesPlaces = true},
    {.ending = L".toml", .kind = note, .namesPlaces = true},
    {.ending = L".yml", .kind = note, .namesPlaces = true},
    {.ending = L".yaml", .kind = note, .namesPlaces = true},

    {.ending = L".gds", .kind = foreign, .holdsSeveral = true, .mayRead = anything},
    {.ending = L".json", .kind = foreign, .namesPlaces = true},
    {.ending = L".geojson", .kind = foreign},
    {.ending = L".kml", .kind = foreign},
    {.ending = L".kmz", .kind = foreign},
    {.ending = L".gml", .kind = foreign},
    {.ending = L".gpx", .kind = foreign},
    {.ending = L".fgb", .kind = foreign},
    {.ending = L".dxf", .kind = foreign, .mayRead = anything},
    {.ending = L".dwg", .kind = foreign, .mayRead = anything},
    {.ending = L".xls", .kind = foreign},
    {.ending = L".xlsx", .kind = foreign},
    {.ending = L".ods", .kind = foreign},
    {.ending = L".parquet", .kind = foreign},
    {.ending = L".zip", .kind = foreign},

    // Rasters. Pictures bring their system, mostly.
    {.ending = L".tif", .reads = kOfPictures | placeOfTiff, .mayRead = kButLetters, .starts = kTiff},
    {.ending = L".tiff", .reads = kOfPictures | placeOfTiff, .mayRead = kButLetters, .starts = kTiff},
    {.ending = L".jpg", .reads = kOfPictures | placeOfJpeg, .mayRead = kButLetters, .starts = kJpeg},
    {.ending = L".jpeg", .reads = kOfPictures | placeOfJpeg, .mayRead = kButLetters, .starts = kJpeg},
    {.ending = L".png", .reads = kOfPictures, .mayRead = kButLetters, .starts = kPng},
    {.ending = L".gif", .reads = kOfPictures, .mayRead = kButLetters, .starts = kGif},
    {.ending = L".bmp", .reads = kOfPictures, .mayRead = kButLetters, .starts = kBmp},
    {.ending = L".jp2", .reads = kOfPictures, .mayRead = kButLetters, .starts = kJpeg2000},
    {.ending = L".img", .reads = kOfPictures, .mayRead = kButLetters, .starts = kImagine},
    {.ending = L".dt0", .reads = kOfPictures, .mayRead = kButLetters, .starts = kHeights},
    {.ending = L".dt1", .reads = kOfPictures, .mayRead = kButLetters, .starts = kHeights},
    {.ending = L".dt2", .reads = kOfPictures, .mayRead = kButLetters, .starts = kHeights},
    {.ending = L".crf", .reads = kOfPictures, .mayRead = kButLetters, .starts = kTiff},
    {.ending = L".cache", .reads = kOfPictures, .mayRead = kButLetters, .starts = kTiff},
    {.ending = L".nc", .reads = kOfPictures, .mayRead = kButLetters},
    {.ending = L".toc", .reads = kOfPictures, .mayRead = kButLetters},
    {.ending = L".asc", .reads = kOfPictures, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".sdat", .reads = kOfPictures, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".bil", .reads = kOfCells, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".bip", .reads = kOfCells, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".bsq", .reads = kOfCells, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".flt", .reads = kOfCells, .mayRead = kButLetters, .takesSystem = true},
    {.ending = L".dat", .reads = kOfCells, .mayRead = kButLetters},
    {.ending = L".raw", .reads = kOfCells, .mayRead = kButLetters},
    {.ending = L".bin", .reads = kOfCells, .mayRead = kButLetters},
    {.ending = L".mrf", .reads = kOfPictures | tiles, .mayRead = kButLetters, .starts = kTiled},

    // What people write, pack and set up beside their data.
    {.ending = L".doc"},
    {.ending = L".docx"},
    {.ending = L".odt"},
    {.ending = L".rtf"},
    {.ending = L".pdf"},
    {.ending = L".ppt"},
    {.ending = L".pptx"},
    {.ending = L".odp"},
    {.ending = L".msg"},
    {.ending = L".eml"},
    {.ending = L".7z"},
    {.ending = L".rar"},
    {.ending = L".gz"},
    {.ending = L".tar"},
    {.ending = L".lyrx"},
    {.ending = L".qgs"},
    {.ending = L".qgz"},
    {.ending = L".qml"},
    {.ending = L".qlr"},
    {.ending = L".sld"},
    {.ending = L".aprx"},
    {.ending = L".log"},
    {.ending = L".bak"},
    {.ending = L".lnk"},
    {.ending = L".url"},
    // Indexes and notes that programs leave beside shapes.
    {.ending = L".ain"},
    {.ending = L".aih"},
    {.ending = L".atx"},
    {.ending = L".fbn"},
    {.ending = L".fbx"},
    {.ending = L".ixs"},
    {.ending = L".mxs"},
    {.ending = L".qpj"},
    {.ending = L".qmd"},
};
// For an ending without a row no bit can be ruled out. kCells has the bits of ".raw" but stands
// outside kFormats: formatOf cannot arrive at it, and callers get it from cellsWithoutEnding
// alone.
constexpr DataFormat kUnknown{.mayRead = anything}, kCells{.reads = kOfCells, .mayRead = kButLetters};

// The place of a row matters: besideRasters gives all those above ".tfw", so a row for any raster
// goes before it and the rest behind. For sideFileOf the order has no weight. A row without tells
// has details.
constexpr SideFile kSideFiles[] = {
    // Of rasters.
    {.ending = L".xml", .isBehindName = true},
    {.ending = kAttributeTable, .isBehindName = true},
    {.ending = L".vat.cpg", .isBehindName = true},
    {.ending = L".aux.xml", .isBehindName = true, .isRead = true},
    {.ending = L".ovr", .isBehindName = true, .isRead = true, .isRaster = true},
    {.ending = L".msk", .isBehindName = true, .isRead = true, .isRaster = true},
    {.ending = L".msk.ovr", .isBehindName = true, .isRead = true, .isRaster = true},

    {.ending = L".aux", .isRead = true},
    {.ending = L".hdr", .tells = cells, .isRead = true},
    {.ending = L".prj", .tells = system, .isRead = true},
    {.ending = L".wld", .tells = place, .isRead = true},
    {.ending = L".clr", .tells = cells, .isRead = true},
    {.ending = L".stx", .tells = cells, .isRead = true},
    {.ending = L".sta", .isRead = true},
    {.ending = L".ige", .isRead = true},
    {.ending = L".rrd", .isRead = true},
    {.ending = L".rde", .isRead = true},
    {.ending = L".idx", .tells = tiles, .isRead = true},
    {.ending = L".ppg", .tells = tiles, .isRead = true},
    {.ending = L".pjg", .tells = tiles, .isRead = true},
    {.ending = L".pjp", .tells = tiles, .isRead = true},
    {.ending = L".til", .tells = tiles, .isRead = true},
    {.ending = L".pzp", .tells = tiles, .isRead = true},
    {.ending = L".pzs", .tells = tiles, .isRead = true},
    {.ending = L".ptf", .tells = tiles, .isRead = true},
    {.ending = L".lrc", .tells = tiles, .isRead = true},

    // Of all else, and what is found by a raster's ending.
    {.ending = L".tfw", .tells = placeOfTiff},
    {.ending = L".jgw", .tells = placeOfJpeg},
    {.ending = L".pgw"},
    {.ending = L".bpw"},
    {.ending = L".gfw"},
    {.ending = L".j2w"},
    {.ending = L".igw"},
    {.ending = L".blw"},
    {.ending = L".bqw"},
    {.ending = L".imd"},
    {.ending = L".rpb"},

    {.ending = L".shx", .isOfShapes = true},
    {.ending = L".qix", .isOfShapes = true},
    {.ending = L".sbn", .isOfShapes = true},
    {.ending = L".sbx", .isOfShapes = true},
    {.ending = L".shp.xml", .isOfShapes = true},
    {.ending = L".dbf.xml", .isOfShapes = true},
    {.ending = L".idm"},
    {.ending = L".ind", .tells = rowsOfMap},
    {.ending = L".cpg", .tells = letters},
    {.ending = L".csvt"},
};

}  // namespace

std::span<const DataFormat> dataFormats() { return kFormats; }

const DataFormat& cellsWithoutEnding() { return kCells; }

std::span<const SideFile> sideFiles() { return kSideFiles; }
std::span<const SideFile> besideRasters() {
  // Found while compiling. Without a ".tfw" row, find would give the end of the table, and every
  // side file would count as one of rasters.
  constexpr auto kOthers = std::ranges::find(kSideFiles, std::wstring_view(L".tfw"), &SideFile::ending);
  return {kSideFiles, kOthers};
}

// For "a.tif" six names come back: "a.tfw", "a.TFW", "a.tifw", "a.TIFW", "a.wld" and "a.WLD". An
// ending of two letters gives one form twice, as ".nc" makes "ncw" by both rules, so the list may
// hold duplicates.
std::vector<std::wstring> worldFilesOf(const std::wstring& raster) {
  const std::size_t name = raster.rfind(L'/') + 1, dot = raster.rfind(L'.');
  std::vector<std::wstring> found;
  // A dot before the name belongs to a folder: in "/maps.v2/relief" it is at 5, and the name
  // begins at 9. Two letters at least have to follow the dot, as the short form takes the first
  // and the last.
  if (dot == std::wstring::npos || dot < name || raster.size() - dot < 3) return found;
  const std::wstring ending = raster.substr(dot + 1);
  for (std::wstring world :
       {std::wstring{ending.front(), ending.back(), L'w'}, ending + L'w', std::wstring(L"wld")}) {
    // The loop's world is a copy and can be changed in place; upperOf then works on what lowerOf
    // left.
    for (const auto change : {&lowerOf, &upperOf}) {
      std::ranges::transform(world, world.begin(), change);
      found.push_back(raster.substr(0, dot + 1) + world);
    }
  }
  return found;
}

const SideFile* sideFileOf(std::wstring_view path) {
  const SideFile* found = nullptr;  // the longest ending is meant: ".shp.xml"
  for (const SideFile& file : kSideFiles) {
    const std::size_t size = file.ending.size();
    // The size is compared first, or the subtraction would wrap and substr would throw. A path
    // that is nothing but an ending, such as ".prj", does not fit.
    const bool isOne = path.size() > size && equalNoCase(path.substr(path.size() - size), file.ending);
    // The search goes on after a hit: "roads.shp.xml" fits ".xml" first, with a size of 4, until
    // ".shp.xml" with 8 takes its place.
    if (isOne && (!found || found->ending.size() < size)) found = &file;
  }
  return found;
}

// Separators at the end are dropped first, so "city.gdb/" is the same as "city.gdb". An empty path
// is unknown.
const DataFormat& formatOf(std::wstring_view path) {
  while (path.size() > 1 && (path.back() == L'/' || path.back() == L'\\')) path.remove_suffix(1);
  // This stops at a dot or a separator, whichever comes last. In "/data/city.gdb/roads" it is the
  // slash before "roads", so the folder's ending is not taken for the dataset's.
  const std::size_t dot = path.find_last_of(L"./\\");
  const bool isNamed = dot != std::wstring_view::npos && dot > 0 && path[dot] == L'.' &&
                       path[dot - 1] != L'/' && path[dot - 1] != L'\\';  // ".gdb" is a hidden file
  if (!isNamed) return kUnknown;
  const auto found = std::ranges::find_if(
      kFormats, [&](const DataFormat& format) { return equalNoCase(format.ending, path.substr(dot)); });
  return found == std::end(kFormats) ? kUnknown : *found;
}

std::wstring withoutTableEnding(std::wstring_view name) {
  constexpr std::size_t kEnding = 4;
  // A name shorter than four letters is compared whole and fits neither ending. Of the 9 letters
  // of "roads.shp" 5 are kept. One ending goes at most: "a.shp.dbf" becomes "a.shp".
  const std::wstring_view ending = name.substr(name.size() - std::min(name.size(), kEnding));
  const bool isNamed = equalNoCase(ending, L".shp") || equalNoCase(ending, L".dbf");
  return std::wstring(name.substr(0, name.size() - (isNamed ? kEnding : 0)));
}

// What is left without the suffix must itself be named like a database: "city.gpkg-wal" counts,
// "notes-lock" does not. Letter case matters in the suffix, but not in the database's ending.
bool isBesideDatabase(std::wstring_view path) {
  return std::ranges::any_of(kOfDatabase, [&](std::wstring_view ending) {
    return path.ends_with(ending) && isDatabaseFile(path.substr(0, path.size() - ending.size()));
  });
}

}  // namespace qiro
