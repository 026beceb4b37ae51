// Opening raster files: with the drivers of their format and no others, together with what belongs to them.
//
// The library below reads what lies beside a raster, and what its texts name: masks and pyramids that are
// rasters themselves, of any kind and from anywhere. Files may come from strangers, so all of that is looked
// at before, and a raster that has something foreign is refused by that one's name.
#include <cpl_minixml.h>
#include <cpl_string.h>
#include <gdal.h>
#include <strings.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/characters.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/gdal/errors.h"

namespace qiro::raster {
namespace {

namespace fs = std::filesystem;

class Names {
 public:
  Names() = default;
  ~Names() { CSLDestroy(list_); }
  Names(const Names&) = delete;
  Names& operator=(const Names&) = delete;
  void add(const std::string& name) { list_ = CSLAddString(list_, name.c_str()); }
  bool has(const char* name) const { return CSLFindString(list_, name) >= 0; }
  char** get() const { return list_; }

 private:
  char** list_ = nullptr;
};

[[noreturn]] void refuse(const std::wstring& path, const std::string& file, const wchar_t* why) {
  throw Failure{E_ACCESSDENIED, L"'" + path + L"' cannot be opened: '" + fromUtf8(file) + L"' " + why};
}
constexpr wchar_t kElsewhere[] = L"is no file of its folder. Put the file itself there, or take it away.";
constexpr wchar_t kNoTiff[] = L"is no TIFF file, as masks and pyramids are.";

bool startsWithNoCase(std::wstring_view text, std::wstring_view start) {
  return text.size() >= start.size() && equalNoCase(text.substr(0, start.size()), start);
}
bool endsWithNoCase(std::wstring_view text, std::wstring_view end) {
  return text.size() >= end.size() && equalNoCase(text.substr(text.size() - end.size()), end);
}

bool isRasterBeside(std::wstring_view name) {
  return endsWithNoCase(name, L".msk") || endsWithNoCase(name, L".ovr");
}

// Whether drivers read a file by themselves because it is called like the raster.
bool isReadWith(const fs::path& raster, std::wstring_view name) {
  constexpr std::wstring_view kEndings[] = {
      L".aux.xml", L".aux", L".ovr", L".msk", L".hdr", L".prj", L".ige", L".rrd", L".rde", L".clr", L".stx",
      L".sta",     L".idx", L".ppg", L".pjg", L".pjp", L".til", L".pzp", L".pzs", L".ptf", L".lrc", L".wld"};
  if (!startsWithNoCase(name, fromUtf8(raster.stem().string()) + L".")) return false;
  const bool isPlace = endsWithNoCase(name, L"w") && name.size() - name.rfind(L'.') <= 6;  // ".tfw", ".tiffw"
  return isPlace ||
         std::ranges::any_of(kEndings, [&](std::wstring_view end) { return endsWithNoCase(name, end); });
}

// All names that a driver may look for: a raster's metadata may be called quite differently. Of a folder with
// very many files only those that are called like the raster.
void listBeside(const std::wstring& path, const fs::path& raster, Names& names,
                std::vector<std::wstring>& rasters) {
  constexpr std::size_t kMany = 1000;
  const std::string start = raster.stem().string();
  const std::wstring stem = fromUtf8(start);
  const bool isAscii = stem.size() == start.size();
  std::size_t count = 0;
  std::error_code error;
  for (const auto& entry :
       fs::directory_iterator(raster.has_parent_path() ? raster.parent_path() : ".", error)) {
    const std::string& all = entry.path().native();
    const std::size_t at = all.rfind('/') + 1;
    // Most of thousands end here, before any text is made of them.
    if (count > kMany && isAscii && strncasecmp(all.c_str() + at, start.c_str(), start.size()) != 0) continue;
    const std::string file = all.substr(at);
    const std::wstring name = fromUtf8(file);
    const bool isNear = startsWithNoCase(name, stem);
    if (!isNear && ++count > kMany) continue;
    const bool isPlain = !entry.is_symlink(error) && entry.is_regular_file(error);
    if (isPlain || (isNear && isOwnFile(path, fromUtf8(entry.path().string())))) {
      names.add(file);
      if (isNear && isRasterBeside(name) &&
          startsWithNoCase(name, fromUtf8(raster.filename().string()) + L"."))
        rasters.push_back(fromUtf8(entry.path().string()));
    } else if (isReadWith(raster, name) && !entry.is_directory(error)) {
      refuse(path, entry.path().string(), kElsewhere);
    }
  }
}

// Texts of the raster may name a file with its pyramids, which is read, and written when there are new ones.
void refuseForeignPyramids(GDALDatasetH dataset, const std::wstring& path, const fs::path& raster) {
  const char* const named = GDALGetMetadataItem(dataset, "OVERVIEW_FILE", "OVERVIEWS");
  if (!named) return;
  const std::wstring name = fromUtf8(fs::path(named).filename().string());
  const bool isOwn = startsWithNoCase(name, fromUtf8(raster.stem().string()) + L".") &&
                     (isRasterBeside(name) || endsWithNoCase(name, L".aux"));
  if (!isOwn || (fs::path(named).has_parent_path() && !isOwnFile(path, fromUtf8(named))))
    refuse(path, named, L"is named for its pyramids and does not belong to it.");
}

// An MRF file may name other files, or places in the net, that its cells are taken from.
void refuseForeignCells(const CPLXMLNode* node, const std::wstring& path) {
  for (; node; node = node->psNext) {
    const bool namesFile = node->eType == CXT_Element || node->eType == CXT_Attribute;
    if (namesFile && (EQUAL(node->pszValue, "CachedSource") || EQUAL(node->pszValue, "DataFile") ||
                      EQUAL(node->pszValue, "IndexFile"))) {
      const std::string file = CPLGetXMLValue(node, "", "");
      const fs::path beside = fs::path(toSystemPath(path)).parent_path() / file;
      if (EQUAL(node->pszValue, "CachedSource") || fs::path(file).has_parent_path() ||
          !isOwnFile(path, fromUtf8(beside.string())))
        throw Failure{E_ACCESSDENIED, L"'" + path + L"' takes its cells from another file. Open that one."};
    }
    refuseForeignCells(node->psChild, path);
  }
}
void refuseForeignCells(const std::wstring& path) {
  constexpr std::size_t kMost = 16 << 20;
  std::string text;
  if (!readOwnFile(path, path, text, kMost)) throw Failure{E_FAIL, L"'" + path + L"' cannot be read."};
  if (text.find("<MRF_META") == std::string::npos) return;
  const Errors quiet;
  const std::unique_ptr<CPLXMLNode, void (*)(CPLXMLNode*)> tree(CPLParseXMLString(text.c_str()),
                                                                CPLDestroyXMLNode);
  refuseForeignCells(tree.get(), path);
}

// The drivers that may read the file.
void listDrivers(const std::wstring& path, Names& drivers) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  if (format && format->driver) drivers.add(format->driver);
  if (format && *format->readers) drivers.add(format->readers);
  // A raster whose name has an extension of no format is stored like one without extension.
  if (!drivers.has("GTiff")) drivers.add("GTiff");
}

Dataset open(const std::wstring& path, const std::string& file, bool update, const Names& drivers,
             char** beside) {
  const Errors errors;
  const unsigned access = update ? GDAL_OF_UPDATE : GDAL_OF_READONLY;
  // Otherwise the cells that a cut file lacks are zeros.
  CPLSetThreadLocalConfigOption("RAW_CHECK_FILE_SIZE", "YES");
  Dataset dataset(GDALOpenEx(file.c_str(), GDAL_OF_RASTER | access | GDAL_OF_VERBOSE_ERROR, drivers.get(),
                             nullptr, beside));
  CPLSetThreadLocalConfigOption("RAW_CHECK_FILE_SIZE", nullptr);
  if (!dataset || GDALGetRasterCount(dataset.get()) == 0) errors.fail(L"'" + path + L"' is no raster");
  return dataset;
}

}  // namespace

Dataset openDataset(const std::wstring& path, bool update) {
  if (path.starts_with(L"/vsimem/")) return openCheckedDataset(path, update);
  Names drivers, beside;
  std::vector<std::wstring> rasters;
  // The format is what the name says that was given; all else lies where that leads.
  listDrivers(path, drivers);
  const std::wstring place = placeOfData(path);
  const fs::path raster = toUtf8(place);
  std::error_code ignored;
  if (fs::exists(raster, ignored) && !fs::is_regular_file(raster, ignored))
    throw Failure{E_ACCESSDENIED, L"'" + path + L"' cannot be opened: it is no plain file."};
  listBeside(place, raster, beside, rasters);
  if (drivers.has("MRF")) refuseForeignCells(place);
  for (const std::wstring& other : rasters) {
    if (!startsLikeTiff(other)) refuse(path, toUtf8(other), kNoTiff);
    openDataset(other, false);
  }
  Dataset dataset = open(path, raster.string(), update, drivers, beside.get());
  refuseForeignPyramids(dataset.get(), place, raster);
  return dataset;
}

Dataset openCheckedDataset(const std::wstring& path, bool update) {
  Names drivers;
  listDrivers(path, drivers);
  return open(path, toUtf8(path), update, drivers, nullptr);
}

}  // namespace qiro::raster
