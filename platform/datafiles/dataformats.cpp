#include "platform/datafiles/dataformats.h"

#include <algorithm>

#include "platform/base/characters.h"

namespace qiro {
namespace {

using enum DataFormatKind;
using Endings = std::span<const wchar_t* const>;

constexpr const wchar_t* kOfDatabase[] = {L"-wal", L"-shm", L"-journal", L"-lock"};
// A shapefile and its table are one dataset, whichever of them is named.
constexpr const wchar_t* kOfShapefile[] = {L".shp", L".shx", L".prj", L".cpg",     L".sbn",     L".sbx",
                                           L".qix", L".idm", L".ind", L".shp.xml", L".dbf.xml", L".dbf"};
constexpr Endings kBesideShapes = Endings(kOfShapefile).subspan(1),
                  kBesideRows = Endings(kOfShapefile).first(std::size(kOfShapefile) - 1);
constexpr const wchar_t* kOfText[] = {L".csvt", L".cpg", L".prj"};

constexpr DataFormat kFormats[] = {
    {.ending = L".gdb", .kind = geodatabaseFolder, .holdsSeveral = true},
    {.ending = L".gpkg", .kind = geodatabase, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".geodatabase", .kind = geodatabase, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".sqlite", .kind = database, .holdsSeveral = true, .beside = kOfDatabase},
    {.ending = L".db", .kind = database, .beside = kOfDatabase},
    {.ending = L".mdb", .kind = personalDatabase, .holdsSeveral = true},
    {.ending = L".pld", .kind = connection, .holdsSeveral = true, .namesPlaces = true},
    {.ending = L".vqc", .kind = connection, .namesPlaces = true},

    {.ending = L".shp", .kind = features, .beside = kBesideShapes},
    {.ending = L".dbf", .kind = table, .beside = kBesideRows},
    {.ending = L".csv", .kind = textTable, .namesPlaces = true, .beside = kOfText},
    {.ending = L".txt", .kind = textTable, .namesPlaces = true, .beside = kOfText},
    {.ending = L".tab", .kind = textTable, .beside = kOfText},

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

    {.ending = L".gds", .kind = foreign, .holdsSeveral = true},
    {.ending = L".json", .kind = foreign, .namesPlaces = true},
    {.ending = L".geojson", .kind = foreign},
    {.ending = L".kml", .kind = foreign},
    {.ending = L".kmz", .kind = foreign},
    {.ending = L".gml", .kind = foreign},
    {.ending = L".gpx", .kind = foreign},
    {.ending = L".fgb", .kind = foreign},
    {.ending = L".dxf", .kind = foreign},
    {.ending = L".dwg", .kind = foreign},
    {.ending = L".xls", .kind = foreign},
    {.ending = L".xlsx", .kind = foreign},
    {.ending = L".ods", .kind = foreign},
    {.ending = L".parquet", .kind = foreign},
    {.ending = L".zip", .kind = foreign},
};
constexpr DataFormat kUnknown;

constexpr RasterSideFile kBesideRasters[] = {
    {.ending = L".xml", .isBehindName = true},
    {.ending = kAttributeTable, .isBehindName = true},
    {.ending = L".vat.cpg", .isBehindName = true},
    {.ending = L".aux.xml", .isBehindName = true, .isRead = true},
    {.ending = L".ovr", .isBehindName = true, .isRead = true, .isRaster = true},
    {.ending = L".msk", .isBehindName = true, .isRead = true, .isRaster = true},
    {.ending = L".msk.ovr", .isBehindName = true, .isRead = true, .isRaster = true},

    {.ending = L".aux", .isRead = true},
    {.ending = L".hdr", .isRead = true},
    {.ending = L".prj", .isRead = true},
    {.ending = L".wld", .isRead = true},
    {.ending = L".clr", .isRead = true},
    {.ending = L".stx", .isRead = true},
    {.ending = L".sta", .isRead = true},
    {.ending = L".ige", .isRead = true},
    {.ending = L".rrd", .isRead = true},
    {.ending = L".rde", .isRead = true},
    {.ending = L".idx", .isRead = true},
    {.ending = L".ppg", .isRead = true},
    {.ending = L".pjg", .isRead = true},
    {.ending = L".pjp", .isRead = true},
    {.ending = L".til", .isRead = true},
    {.ending = L".pzp", .isRead = true},
    {.ending = L".pzs", .isRead = true},
    {.ending = L".ptf", .isRead = true},
    {.ending = L".lrc", .isRead = true},
};

}  // namespace

std::span<const DataFormat> dataFormats() { return kFormats; }

std::span<const RasterSideFile> besideRasters() { return kBesideRasters; }

const DataFormat& formatOf(std::wstring_view path) {
  while (path.size() > 1 && (path.back() == L'/' || path.back() == L'\\')) path.remove_suffix(1);
  const std::size_t dot = path.find_last_of(L"./\\");
  const bool isNamed = dot != std::wstring_view::npos && dot > 0 && path[dot] == L'.' &&
                       path[dot - 1] != L'/' && path[dot - 1] != L'\\';  // ".gdb" is a hidden file
  if (!isNamed) return kUnknown;
  const auto found = std::ranges::find_if(
      kFormats, [&](const DataFormat& format) { return equalNoCase(format.ending, path.substr(dot)); });
  return found == std::end(kFormats) ? kUnknown : *found;
}

bool isBesideDatabase(std::wstring_view path) {
  return std::ranges::any_of(kOfDatabase, [&](std::wstring_view ending) {
    return path.ends_with(ending) && isDatabaseFile(path.substr(0, path.size() - ending.size()));
  });
}

}  // namespace qiro
