#include "platform/raster/gdal/foreigncells.h"

#include <cpl_minixml.h>
#include <cpl_string.h>
#include <gdal.h>
#include <hdf5.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/netcdfheader.h"
#include "platform/raster/gdal/setting.h"
#include "platform/raster/gdal/watchedfiles.h"

namespace qiro::raster {
namespace {

[[noreturn]] void refuse(const std::wstring& path) {
  throw Failure{E_ACCESSDENIED, L"'" + path + L"' takes its cells from another file. Open that one."};
}

// --- NetCDF: the newer kind is a tree of datasets, which may lie in any file

bool hasCellsElsewhere(hid_t dataset) {
  const hid_t made = H5Dget_create_plist(dataset);
  const bool has = made < 0 || H5Pget_external_count(made) != 0 || H5Pget_layout(made) == H5D_VIRTUAL;
  if (made >= 0) H5Pclose(made);
  return has;
}

// Ends the visit with 1 at the first link or dataset that leads out of the file.
herr_t lookAt(hid_t group, const char* name, const H5L_info_t* link, void*) {
  if (link->type != H5L_TYPE_HARD) return link->type != H5L_TYPE_SOFT;
  const hid_t object = H5Oopen(group, name, H5P_DEFAULT);
  if (object < 0) return 1;
  const bool leadsOut = H5Iget_type(object) == H5I_DATASET && hasCellsElsewhere(object);
  H5Oclose(object);
  return leadsOut;
}

// The tree may begin behind anything else, also behind what looks like the older kind: the library that reads it knows.
bool isTree(const std::string& file) {
  htri_t is = 0;
  H5E_BEGIN_TRY { is = H5Fis_hdf5(file.c_str()); }
  H5E_END_TRY
  return is > 0;
}

bool leadsOut(const std::string& tree) {
  herr_t found = 1;
  H5E_BEGIN_TRY {
    const hid_t file = H5Fopen(tree.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
    if (file >= 0) {
      found = H5Lvisit(file, H5_INDEX_NAME, H5_ITER_NATIVE, &lookAt, nullptr);
      H5Fclose(file);
    }
  }
  H5E_END_TRY
  return found != 0;
}

// --- MRF: a text that names the files with the cells, or places in the net

// Cells that are not packed can be any bytes, also those of a document that lies beside the raster.
bool isCalledAsCells(const std::wstring& file) {
  const std::wstring ending = fromUtf8(std::filesystem::path(toUtf8(file)).extension().string());
  constexpr std::wstring_view kOthers[] = {L".dat", L".bin", L".lerc", L".pjpeg"};
  return std::ranges::any_of(kOthers, [&](auto other) { return equalNoCase(other, ending); }) ||
         std::ranges::any_of(besideRasters(), [&](const SideFile& side) {
           return side.isRead && equalNoCase(side.ending, ending);
         });
}

void lookAtNames(const CPLXMLNode* node, const std::wstring& file, const std::wstring& path) {
  for (; node; node = node->psNext) {
    const bool isNamed = node->eType == CXT_Element || node->eType == CXT_Attribute;
    if (isNamed && EQUAL(node->pszValue, "CachedSource")) refuse(path);
    if (isNamed && (EQUAL(node->pszValue, "DataFile") || EQUAL(node->pszValue, "IndexFile"))) {
      const std::filesystem::path named = CPLGetXMLValue(node, "", "");
      const std::wstring beside =
          fromUtf8((std::filesystem::path(toUtf8(file)).parent_path() / named).string());
      if (named.has_parent_path() || !isCalledAsCells(beside) || !isOwnFile(file, beside)) refuse(path);
    }
    lookAtNames(node->psChild, file, path);
  }
}

}  // namespace

void refuseCellsElsewhere(const std::wstring& place, const std::wstring& path) {
  const std::string file = toUtf8(place);
  if (!isTree(file)) {  // the older kind has all in itself
    if (!hasOlderHeader(file, path)) throw Failure{E_INVALIDARG, L"'" + path + L"' is no NetCDF file."};
  } else if (leadsOut(file)) {
    throw Failure{E_ACCESSDENIED,
                  L"'" + path + L"' is damaged, or takes its cells from another file. Open that one."};
  }
}

void refuseNamesElsewhere(const std::wstring& file, const std::wstring& path) {
  constexpr std::size_t kMost = 16 << 20;
  std::string text;
  if (!readOwnFile(file, file, text, kMost)) throw Failure{E_FAIL, L"'" + path + L"' cannot be read."};
  if (text.find("<MRF_META") == std::string::npos) return;
  const Errors quiet;
  const std::unique_ptr<CPLXMLNode, void (*)(CPLXMLNode*)> tree(CPLParseXMLString(text.c_str()),
                                                                CPLDestroyXMLNode);
  lookAtNames(tree.get(), file, path);
}

void refuseForeignFinds(const std::wstring& file, const std::wstring& path, char** drivers) {
  const WatchedFiles watched(file);
  // Its ".aux.xml" may name anything for pyramids, which would be opened.
  const Setting alone("GDAL_PAM_ENABLED", "NO");
  std::wstring foreign;
  {
    const Errors quiet;
    const Dataset dataset(GDALOpenEx(watched.name().c_str(), GDAL_OF_RASTER, drivers, nullptr, nullptr));
    for (int band = 1; dataset && band <= GDALGetRasterCount(dataset.get()); ++band)
      GDALGetOverviewCount(GDALGetRasterBand(dataset.get(), band));
    char** const found = dataset ? GDALGetFileList(dataset.get()) : nullptr;
    for (char** name = found; foreign.empty() && name && *name; ++name) {
      const std::wstring place = watched.placeOf(*name);
      if (!isOwnFile(file, place) && FileExists(place)) foreign = place;
    }
    CSLDestroy(found);
  }
  if (foreign.empty()) foreign = watched.foreign();
  if (!foreign.empty())
    throw Failure{E_ACCESSDENIED,
                  L"'" + path + L"' cannot be opened: '" + foreign +
                      L"' would be read with it and does not belong to it. Put the file itself "
                      L"beside it, or take it away."};
}

}  // namespace qiro::raster
