// Opening raster files: with the drivers of their format and no others, together with what belongs to them.
//
// The library below reads what lies beside a raster, and what its texts name: masks and pyramids that are
// rasters themselves, of any kind and from anywhere. Files may come from strangers, so all of that is looked
// at before, and a raster that has something foreign is refused by that one's name.
#include <cpl_string.h>
#include <gdal.h>
#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>

#include "platform/base/characters.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/foreigncells.h"
#include "platform/raster/gdal/knownfiles.h"
#include "platform/raster/gdal/setting.h"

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
constexpr wchar_t kUnreadable[] = L"belongs to it and cannot be read. Make it readable, or take it away.";
constexpr wchar_t kNotOfOldPrograms[] = L"says that it is an IMAGINE file and is none. Take it away.";
constexpr wchar_t kOfOldPrograms[] = L".aux";
constexpr wchar_t kNoTiff[] = L"is no TIFF file, as masks and pyramids are.";

bool startsWithNoCase(std::wstring_view text, std::wstring_view start) {
  return text.size() >= start.size() && equalNoCase(text.substr(0, start.size()), start);
}
bool endsWithNoCase(std::wstring_view text, std::wstring_view end) {
  return text.size() >= end.size() && equalNoCase(text.substr(text.size() - end.size()), end);
}

bool isRasterBeside(std::wstring_view name) {
  return std::ranges::any_of(besideRasters(), [&](const SideFile& side) {
    return side.isRaster && endsWithNoCase(name, side.ending);
  });
}

// What drivers read by themselves because it is called like the raster. "a.jpg.ovr" is no part of "a.tif".
std::vector<std::wstring> namesReadWith(const fs::path& raster) {
  const std::wstring file = fromUtf8(raster.filename().string()), stem = fromUtf8(raster.stem().string());
  std::vector<std::wstring> names = worldFilesOf(file);
  for (const SideFile& side : besideRasters()) {
    if (!side.isRead) continue;
    names.push_back(file + std::wstring(side.ending));
    const bool isInPlace = !side.isBehindName && stem != file;
    if (isInPlace && qiro::isReadWith(raster, fs::path(raster).replace_extension(toUtf8(side.ending))))
      names.push_back(stem + std::wstring(side.ending));
  }
  return names;
}

// What a driver finds beside a raster, and which of it are rasters themselves.
class FilesBeside {
 public:
  explicit FilesBeside(const std::wstring& path)
      : path_(path), raster_(toUtf8(path)), read_(namesReadWith(raster_)) {
    // The folder of a geodatabase may have thousands of files, and another one after each that is written.
    std::error_code none;
    if (fs::exists(folder() / "geodatabase.gpkg", none))
      askForNames();
    else
      readFolder();
  }

  char** names() const { return names_.get(); }
  const std::vector<std::wstring>& rasters() const { return rasters_; }

 private:
  static bool isPlain(const fs::directory_entry& entry) {
    std::error_code error;
    return !entry.is_symlink(error) && entry.is_regular_file(error);
  }

  fs::path folder() const { return raster_.has_parent_path() ? raster_.parent_path() : "."; }

  bool isReadWith(std::wstring_view name) const {
    return std::ranges::any_of(read_, [&](const std::wstring& read) { return equalNoCase(read, name); });
  }

  // They keep statistics, systems and pyramids there; such a file has none of its own.
  bool isOfOldPrograms(std::wstring_view name) const {
    return endsWithNoCase(name, kOfOldPrograms) && !endsWithNoCase(path_, kOfOldPrograms);
  }

  void askForNames() {
    names_.add(raster_.filename().string());
    std::error_code none;
    for (const std::wstring& name : read_) {
      const fs::directory_entry entry(folder() / toUtf8(name), none);
      if (fs::exists(entry.symlink_status(none))) add(entry, toUtf8(name), name, true);
    }
    // Texts that came with a scene.
    for (const std::wstring_view ending : kOfScenes) {
      std::wstring capitals(ending);
      std::ranges::transform(capitals, capitals.begin(), upperOf);
      for (const std::string& written : {toUtf8(ending), toUtf8(capitals)}) {
        const std::string name = raster_.stem().string() + written;
        const fs::directory_entry entry(folder() / name, none);
        if (entry.is_regular_file(none)) add(entry, name, fromUtf8(name), true);
      }
    }
  }

  // All names that a driver may look for: a raster's metadata may be called quite differently. Of a folder
  // with very many files only those that are called like the raster.
  void readFolder() {
    constexpr std::size_t kMany = 1000;
    const std::string start = raster_.stem().string();
    const std::wstring stem = fromUtf8(start);
    const bool isAscii = stem.size() == start.size();
    std::size_t count = 0;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder(), error)) {
      const std::string& all = entry.path().native();
      const std::size_t at = all.rfind('/') + 1;
      // Most of thousands end here, before any text is made of them.
      if (count > kMany && isAscii && strncasecmp(all.c_str() + at, start.c_str(), start.size()) != 0)
        continue;
      const std::string file = all.substr(at);
      const std::wstring name = fromUtf8(file);
      const bool isNear = startsWithNoCase(name, stem);
      if (isNear || ++count <= kMany) add(entry, file, name, isNear);
    }
  }

  void add(const fs::directory_entry& entry, const std::string& file, const std::wstring& name, bool isNear) {
    if (isNear && isOfNamesake(raster_, entry.path())) return;
    if (isPlain(entry) || (isNear && isOwnFile(path_, fromUtf8(entry.path().string())))) {
      // Drivers take such a file for missing, and the raster lies nowhere then.
      if (isNear && isReadWith(name) && !isReadable(fromUtf8(entry.path().string())))
        refuse(path_, entry.path().string(), kUnreadable);
      names_.add(file);
      if (isNear && isReadWith(name) && (isRasterBeside(name) || isOfOldPrograms(name)))
        rasters_.push_back(fromUtf8(entry.path().string()));
    } else if (std::error_code error; isReadWith(name) && !entry.is_directory(error)) {
      refuse(path_, entry.path().string(), kElsewhere);
    }
  }

  const std::wstring& path_;
  fs::path raster_;
  std::vector<std::wstring> read_;  // if they are there
  Names names_;
  std::vector<std::wstring> rasters_;
};

// Texts of the raster may name a file with its pyramids, which is read, and written when there are new ones.
void refuseForeignPyramids(GDALDatasetH dataset, const std::wstring& path) {
  const fs::path raster = toUtf8(path);
  const Errors quiet;  // of the other texts, which are read here
  const char* const named = GDALGetMetadataItem(dataset, "OVERVIEW_FILE", "OVERVIEWS");
  if (!named) return;
  const std::wstring name = fromUtf8(fs::path(named).filename().string());
  const bool isOwn = startsWithNoCase(name, fromUtf8(raster.stem().string()) + L".") &&
                     (isRasterBeside(name) || endsWithNoCase(name, L".aux"));
  if (!isOwn || (fs::path(named).has_parent_path() && !isOwnFile(path, fromUtf8(named))))
    refuse(path, named, L"is named for its pyramids and does not belong to it.");
}

// Where the raster lies, as drivers get to know it. They must take that for this file and nothing else: most look only at
// how a name begins, which is the root of the disk, with a file that is there.
std::wstring placeForDrivers(const std::wstring& path) {
  const fs::path raster = fs::absolute(toUtf8(placeOfData(path)));
  std::error_code ignored;
  const fs::file_status status = fs::status(raster, ignored);
  if (!fs::exists(status)) throw Failure{STG_E_FILENOTFOUND, L"'" + path + L"' does not exist."};
  if (!fs::is_regular_file(status))
    throw Failure{E_ACCESSDENIED, L"'" + path + L"' cannot be opened: it is no plain file."};
  return fromUtf8(raster.string());
}

// Some take a name apart wherever they find their mark, and open what its parts say. There is no other way to write it.
void refuseMark(const std::wstring& mark, const std::wstring& place, const std::wstring& path) {
  if (place.find(mark) != std::wstring::npos)
    throw Failure{E_INVALIDARG, L"'" + path + L"' cannot be opened: with " + mark +
                                    L" in it, its name leads to other files. Rename the file or its folder."};
}

// The drivers that may read the file.
void listDrivers(const std::wstring& path, Names& drivers) {
  if (endsWithNoCase(path, kOfOldPrograms)) return drivers.add("HFA");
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
  const Setting checked("RAW_CHECK_FILE_SIZE", "YES");
  Dataset dataset = openAmong(beside, file, GDAL_OF_RASTER | access | GDAL_OF_VERBOSE_ERROR, drivers.get());
  if (!dataset || GDALGetRasterCount(dataset.get()) == 0) errors.fail(L"'" + path + L"' is no raster");
  return dataset;
}

// Pyramids and masks are opened by whatever driver knows them, and so is what older programs have left.
void lookAtRasterBeside(const std::wstring& other, const std::wstring& path) {
  if (!endsWithNoCase(other, kOfOldPrograms)) {
    if (!startsLikeTiff(other)) refuse(path, toUtf8(other), kNoTiff);
    openDataset(other, false);
    return;
  }
  constexpr std::string_view kMark("EHFA_HEADER_TAG\0", 16);
  char start[kMark.size()] = {};
  std::ifstream(toUtf8(other), std::ios::binary).read(start, sizeof start);
  if (!EQUALN(start, kMark.data(), kMark.size() - 1)) return;  // nobody reads it
  if (start[kMark.size() - 1] != 0) refuse(path, toUtf8(other), kNotOfOldPrograms);
  try {
    openDataset(other, false);
  } catch (const Failure& failure) {
    if (failure.code == E_ACCESSDENIED) throw;  // one that is damaged is passed over
  }
}

// The one question before any cells are read: is all that would be read with the raster its own?
void refuseForeignFiles(const std::wstring& place, const std::wstring& path, const Names& drivers,
                        const FilesBeside& beside) {
  for (const std::wstring& other : beside.rasters()) lookAtRasterBeside(other, path);
  if (drivers.has("netCDF")) return refuseCellsElsewhere(place, path);
  if (drivers.has("MRF")) refuseNamesElsewhere(place, path);
  // IMAGINE files name others for their cells and pyramids, in several ways.
  if (drivers.has("HFA")) refuseForeignFinds(place, path, drivers.get());
}

// --- Files with several rasters

// "/forecast/rain" is "forecast.rain": paths end at a slash.
std::wstring nameOfPart(std::string_view variable) {
  std::wstring name = fromUtf8(variable.substr(variable.starts_with('/') ? 1 : 0));
  std::ranges::replace(name, L'/', L'.');
  return name;
}

// The file lists them as texts for the driver. Which file they lie in is known better here.
std::vector<std::string> variablesOf(GDALDatasetH file) {
  std::vector<std::string> variables;
  const CSLConstList list = GDALGetMetadata(file, "SUBDATASETS");
  for (int i = 1;; ++i) {
    const std::string key = "SUBDATASET_" + std::to_string(i) + "_NAME";
    const char* const connection = CSLFetchNameValue(list, key.c_str());
    if (!connection) return variables;
    const std::string_view text = connection;  // NETCDF:"/data/climate.nc":rain
    const std::size_t end = text.rfind("\":");
    if (end != text.npos) variables.emplace_back(text.substr(end + 2));
  }
}

Dataset openFileOfSeveral(const std::wstring& place, const std::wstring& path) {
  Names drivers;
  drivers.add("netCDF");
  const FilesBeside beside(place);
  refuseForeignFiles(place, path, drivers, beside);
  const Errors errors;
  Dataset file(GDALOpenEx(toUtf8(place).c_str(), GDAL_OF_RASTER | GDAL_OF_READONLY | GDAL_OF_VERBOSE_ERROR,
                          drivers.get(), nullptr, beside.names()));
  if (!file) errors.fail(L"'" + path + L"' is no raster");
  refuseForeignPyramids(file.get(), place);
  return file;
}

Dataset openVariable(const std::string& variable, const std::wstring& place, const std::wstring& path) {
  refuseMark(L"\"", place, path);
  Names drivers;
  drivers.add("netCDF");
  Dataset dataset = open(path, "NETCDF:\"" + toUtf8(place) + "\":" + variable, false, drivers, nullptr);
  refuseForeignPyramids(dataset.get(), place);
  return dataset;
}

// One that is the only one in its file needs no name.
Dataset openInFile(const std::wstring& path, bool update) {
  if (update)
    throw Failure{E_ACCESSDENIED, L"'" + path + L"' is only read. Copy the raster, and change the copy."};
  const std::wstring name(partOfFile(path));
  const std::wstring place = placeForDrivers(std::wstring(fileOfRaster(path)));
  Dataset file = openFileOfSeveral(place, path);
  if (name.empty() && GDALGetRasterCount(file.get()) > 0) return file;
  std::wstring known;
  for (const std::string& variable : variablesOf(file.get())) {
    const std::wstring part = nameOfPart(variable);
    if (part == name) return openVariable(variable, place, path);
    known += (known.empty() ? L"'" : L", '") + std::wstring(fileOfRaster(path)) + L":" + part + L"'";
  }
  throw Failure{STG_E_FILENOTFOUND, known.empty()
                                        ? L"'" + path + L"' holds no raster."
                                        : L"'" + path + L"' is no raster. The file holds " + known + L"."};
}

}  // namespace

std::vector<std::wstring> namesInFile(const std::wstring& path) {
  std::vector<std::wstring> names;
  const Dataset file = openFileOfSeveral(placeForDrivers(path), path);
  for (const std::string& variable : variablesOf(file.get())) names.push_back(nameOfPart(variable));
  return names;
}

Dataset openDataset(const std::wstring& path, bool update) {
  if (path.starts_with(L"/vsimem/")) return openCheckedDataset(path, update);
  if (const RasterFormat* const format = rasterFormatOfFile(path); format && format->holdsSeveral())
    return openInFile(path, update);
  // The format is what the name says that was given; all else lies where that leads.
  Names drivers;
  listDrivers(path, drivers);
  const std::wstring place = placeForDrivers(path);
  if (drivers.has("MRF")) refuseMark(L":MRF:", place, path);
  const FilesBeside beside(place);
  refuseForeignFiles(place, path, drivers, beside);
  Dataset dataset = open(path, toUtf8(place), update, drivers, beside.names());
  refuseForeignPyramids(dataset.get(), place);
  return dataset;
}

Dataset openCheckedDataset(const std::wstring& path, bool update) {
  Names drivers;
  listDrivers(path, drivers);
  // Without their names, the library would read the whole folder.
  std::optional<FilesBeside> beside;
  if (!path.starts_with(L"/vsimem/")) beside.emplace(path);
  return open(path, toUtf8(path), update, drivers, beside ? beside->names() : nullptr);
}

}  // namespace qiro::raster
