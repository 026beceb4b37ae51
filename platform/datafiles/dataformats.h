// What the ending of a name says about the file or folder. Whoever lists, opens, makes, copies, packs or deletes data by
// its name asks here; a new kind of file is a row in dataformats.cpp.
//
//   if (formatOf(L"/data/city.gpkg").holdsSeveral) …              // "/data/city.gpkg/roads" leads into it
//   for (const wchar_t* const ending : formatOf(file).beside) …   // "-wal", "-shm", …
//   if (formatOf(L"a.bil").reads & sideFileOf(L"a.hdr")->tells) …  // what "a.hdr" tells is read with "a.bil"
//
// To whom a file of a folder belongs, of all that lie there, sharedfiles.h knows.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qiro {

enum class DataFormatKind : std::uint8_t {
  unknown,  // also rasters (platform/raster/formats.h), and what is no data at all
  geodatabaseFolder,
  geodatabase,  // one file, for geodata alone
  database,     // SQLite's too, but other programs keep all sorts of things under such names
  personalDatabase,
  connection,  // to a server; it may hold a password
  features,
  table,
  textTable,
  document,  // a map or layer: it names the data that it shows
  mosaic,    // a raster that is made of other files
  program,   // scripts and pages
  note,      // what people or programs read as text
  foreign    // data that is read by other programs alone
};

// A file that lies beside data and has its name.
struct SideFile {
  // What it tells to all data of its name that has a use for it.
  enum Told : std::uint16_t {
    details = 1 << 0,  // of one: pyramids, statistics, indexes
    system = 1 << 1,
    cells = 1 << 2,  // how they lie in a file that holds nothing else
    place = 1 << 3,
    placeOfTiff = 1 << 4,
    placeOfJpeg = 1 << 5,
    letters = 1 << 6,
    rowsOfMap = 1 << 7,
    tiles = 1 << 8,  // of an ".mrf", and where each of them is
    anything = 0xFFFF
  };

  std::wstring_view ending;
  Told tells = details;
  bool isBehindName =
      false;  // "relief.tif.ovr": every raster may have it. Others take the place of the ending, too.
  bool isRead = false;      // with the raster, by whoever reads that
  bool isRaster = false;    // itself: pyramids and masks
  bool isOfShapes = false;  // an index or a document that nothing but a shapefile has
};

struct DataFormat {
  std::wstring_view ending = {};  // ".gpkg"; empty for all that is not known
  DataFormatKind kind = DataFormatKind::unknown;
  bool holdsSeveral = false;  // datasets, and paths lead on into it
  bool namesPlaces = false;   // it may name files of this machine, servers or addresses
  // What belongs to it: ".shx" takes the place of the ending, "-wal" stands behind the whole name.
  std::span<const wchar_t* const> beside = {};
  std::uint16_t reads = 0;    // of what files beside it tell
  std::uint16_t mayRead = 0;  // as far as is known here: some endings have many meanings
  bool takesSystem = false;   // from beside it, and has none of its own
  // The first bytes of such a file, which one that is cut off still has; empty where they are not known.
  std::span<const std::string_view> starts = {};

  bool isSqlite() const { return kind == DataFormatKind::geodatabase || kind == DataFormatKind::database; }
};

std::span<const SideFile> sideFiles();
// Null for data, and for all that is not known.
const SideFile* sideFileOf(std::wstring_view path);
// Those of rasters, without what is called by the raster's own ending.
std::span<const SideFile> besideRasters();
// Files that may tell where a raster lies, in small and in large letters: "a.tfw", "a.tifw", "a.wld". Not every program
// asks them when the raster itself tells.
std::vector<std::wstring> worldFilesOf(const std::wstring& raster);
// What comes with the scenes of satellites, and stands behind the name without its ending.
inline constexpr std::wstring_view kOfScenes[] = {L".imd", L".rpb", L"_rpc.txt", L".tab"};
inline constexpr std::wstring_view kAttributeTable = L".vat.dbf";  // of a raster, and no table of its folder

std::span<const DataFormat> dataFormats();
// Some programs write cells into a file without an ending, and "a.hdr" beside it. No name says that of a file.
const DataFormat& cellsWithoutEnding();

// By its last part alone; letter case does not count.
const DataFormat& formatOf(std::wstring_view path);

// The name of a shapefile or dBASE table without ".shp" or ".dbf": in a folder "roads" is "roads.shp".
std::wstring withoutTableEnding(std::wstring_view name);

inline bool isGeodatabaseFolder(std::wstring_view path) {
  return formatOf(path).kind == DataFormatKind::geodatabaseFolder;
}

// SQLite's files: whoever copies, moves, deletes or reads them as plain ones asks first. The name alone says so;
// a database may turn out to be another kind of file.
inline bool isDatabaseFile(std::wstring_view path) { return formatOf(path).isSqlite(); }
// While a database is in use, or since a program died: what waits to be written, the way back, and locks.
bool isBesideDatabase(std::wstring_view path);

}  // namespace qiro
