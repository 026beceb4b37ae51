#include "platform/raster/gdal/knownfiles.h"

#include <cpl_string.h>
#include <gdal_priv.h>

#include "platform/os/utf8.h"
#include "platform/raster/formats.h"

namespace qiro::raster {
namespace {

// Where a dataset keeps the names of the files beside it.
struct KnownFiles : GDALDataset {
  static GDALDefaultOverviews& of(GDALDataset& dataset) { return dataset.*&KnownFiles::oOvManager; }
};

}  // namespace

// The driver of TIFF files believes a single name. Given more, it reads the folder itself as soon as somebody asks for
// texts, and follows links and waits for pipes. So it is opened with one, and gets the others before anybody asks.
Dataset openAmong(char** names, const std::string& file, unsigned flags, char** drivers) {
  const bool getsNamesLater = names && startsLikeTiff(fromUtf8(file));
  std::string own = CPLGetFilename(file.c_str());
  char* alone[] = {own.data(), nullptr};
  Dataset dataset(GDALOpenEx(file.c_str(), flags, drivers, nullptr, getsNamesLater ? alone : names));
  if (dataset && getsNamesLater)
    KnownFiles::of(*GDALDataset::FromHandle(dataset.get())).TransferSiblingFiles(CSLDuplicate(names));
  return dataset;
}

}  // namespace qiro::raster
