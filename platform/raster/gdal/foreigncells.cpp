#include "platform/raster/gdal/foreigncells.h"

#include <hdf5.h>

#include <fstream>

#include "platform/com/answer.h"
#include "platform/os/utf8.h"

namespace qiro::raster {
namespace {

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

bool leadsOut(const std::string& path) {
  herr_t found = 1;
  H5E_BEGIN_TRY {
    const hid_t file = H5Fopen(path.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
    if (file >= 0) {
      found = H5Lvisit(file, H5_INDEX_NAME, H5_ITER_NATIVE, &lookAt, nullptr);
      H5Fclose(file);
    }
  }
  H5E_END_TRY
  return found != 0;
}

}  // namespace

void refuseCellsElsewhere(const std::wstring& file, const std::wstring& path) {
  const std::string place = toUtf8(file);
  char start[4] = {};
  std::ifstream(place, std::ios::binary).read(start, sizeof start);
  const std::string_view mark(start, 4);
  if (mark.starts_with("CDF")) return;  // the older kind has all in itself
  if (mark != "\x89HDF") throw Failure{E_INVALIDARG, L"'" + path + L"' is no NetCDF file."};
  if (leadsOut(place))
    throw Failure{E_ACCESSDENIED,
                  L"'" + path + L"' is damaged, or takes its cells from another file. Open that one."};
}

}  // namespace qiro::raster
