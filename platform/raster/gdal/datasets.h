// GDAL's datasets behind raster files, views and computed cells.
#pragma once

#include <memory>

#include "platform/raster/rasterengine.h"

namespace qiro::raster {

using DatasetHandle = void*;  // GDALDatasetH
struct CloseDataset {
  void operator()(DatasetHandle dataset) const;
};
using Dataset = std::unique_ptr<void, CloseDataset>;

std::int32_t dataTypeOf(rstPixelType type);  // a GDALDataType

// Every source that this library makes has a dataset behind it.
class DatasetSource {
 public:
  virtual ~DatasetSource() = default;
  virtual DatasetHandle dataset() const = 0;
  // A file as it lies there, which `dataset` may show otherwise; null for all that is no file.
  virtual DatasetHandle stored() const { return nullptr; }
  // A rotated file before it was turned to the north; null for all others. Who computes cells looks them up
  // there: cells that are turned and then projected would be those of their neighbours.
  virtual DatasetHandle unturned() const { return nullptr; }
  // Whether cells of it come from elsewhere than files: from a database above all, where a thread may have a
  // transaction.
  virtual bool isComputed() const { return false; }
};

// A dataset that lies on the grid and in the system of its layout, whatever the file says: rotated rasters
// are turned, signed bytes become numbers. Throws when it cannot be opened.
std::shared_ptr<RasterFile> openFile(const std::wstring& path);
// The file as it is. Throws also when something that does not belong to the raster would be read with it.
Dataset openDataset(const std::wstring& path, bool update);
// The rasters of a file that holds several.
std::vector<std::wstring> namesInFile(const std::wstring& path);
// The same for a place where nobody but this process puts files.
Dataset openCheckedDataset(const std::wstring& path, bool update);

bool isComputed(const CellSource& source);  // as its dataset says, or as it has none

// A dataset that asks the source for its cells.
Dataset computed(std::shared_ptr<CellSource> source);
// The source's own dataset, or one that asks the source for its cells; it lives as long as the answer.
std::shared_ptr<void> datasetOf(const std::shared_ptr<CellSource>& source);

// Reads a window as the type given, which cells of few bits share with whole bytes.
void readCells(DatasetHandle dataset, std::int32_t band, const Window& window, rstPixelType type,
               void* cells);

void putLayout(DatasetHandle dataset, const Layout& layout);  // place, system and NoData value
void putExtras(DatasetHandle dataset, const Extras& extras);

// Of bands, which are GDALRasterBandHs.
bool isSignedByte(void* band);
bool needsDoubles(void* band);  // numbers that those of 32 bits, which the library below likes, cannot hold

bool hasSeveralNoData(DatasetHandle dataset);  // formats such as IMAGINE have a value for each band
// Whether the file has a mask of its own, beside all bands: neither a NoData value nor an alpha band.
bool hasMask(DatasetHandle dataset);

}  // namespace qiro::raster
