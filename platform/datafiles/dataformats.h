// What the ending of a name says about the file or folder. Whoever lists, opens, makes, copies, packs or
// deletes data by its name asks here; a new kind of file is a row in dataformats.cpp.
//
//   if (formatOf(L"/data/city.gpkg").holdsSeveral) …          // "/data/city.gpkg/roads" leads into it
//   for (const wchar_t* const ending : formatOf(file).beside) …   // "-wal", "-shm", …
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace qiro {

enum class DataFormatKind : std::uint8_t {
  unknown,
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

struct DataFormat {
  std::wstring_view ending;  // ".gpkg"; empty for all that is not known
  DataFormatKind kind = DataFormatKind::unknown;
  bool holdsSeveral = false;  // datasets, and paths lead on into it
  bool namesPlaces = false;   // it may name files of this machine, servers or addresses
  // What belongs to it: ".shx" takes the place of the ending, "-wal" stands behind the whole name.
  std::span<const wchar_t* const> beside = {};

  bool isSqlite() const { return kind == DataFormatKind::geodatabase || kind == DataFormatKind::database; }
};

// What belongs to a raster and has its name.
struct RasterSideFile {
  std::wstring_view ending;
  bool isBehindName =
      false;  // "relief.tif.ovr": every raster may have it. Others take the place of the ending, too.
  bool isRead = false;    // with the raster, by whoever reads that
  bool isRaster = false;  // itself: pyramids and masks
};
std::span<const RasterSideFile> besideRasters();
inline constexpr std::wstring_view kAttributeTable = L".vat.dbf";  // of a raster, and no table of its folder

std::span<const DataFormat> dataFormats();

// By its last part alone; letter case does not count.
const DataFormat& formatOf(std::wstring_view path);

inline bool isGeodatabaseFolder(std::wstring_view path) {
  return formatOf(path).kind == DataFormatKind::geodatabaseFolder;
}

// SQLite's files: whoever copies, moves, deletes or reads them as plain ones asks first. The name alone says so;
// a database may turn out to be another kind of file.
inline bool isDatabaseFile(std::wstring_view path) { return formatOf(path).isSqlite(); }
// While a database is in use, or since a program died: what waits to be written, the way back, and locks.
bool isBesideDatabase(std::wstring_view path);

}  // namespace qiro
