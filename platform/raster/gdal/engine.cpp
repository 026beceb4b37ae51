// The library behind `engine`: it alone uses GDAL. Only the drivers of the table of formats are known to it.
#include "platform/raster/rasterengine.h"

#include <cpl_vsi.h>
#include <gdal.h>
#include <gdal_frmts.h>
#include <ogr_srs_api.h>

#include <array>

#include "platform/com/answer.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geometry/projfiles.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/description.h"
#include "platform/raster/gdal/ownparts.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/gdal/watchedfiles.h"
#include "platform/raster/gdal/writing.h"

namespace qiro::raster {
namespace {

constexpr GIntBig kBlockMemory = 128 << 20;

// A view as a source like any other: read() takes the cells from the view's dataset in the type of
// the layout, and dataset() lends that same dataset to code that works with GDAL itself. This
// object keeps it alive.
class ViewCells final : public CellSource, public DatasetSource {
 public:
  explicit ViewCells(const View& view)
      : layout_(view.layout), isComputed_(raster::isComputed(*view.source)), dataset_(datasetOfView(view)) {}
  const Layout& layout() const override { return layout_; }
  GDALDatasetH dataset() const override { return dataset_.get(); }
  bool isComputed() const override { return isComputed_; }
  void read(std::int32_t band, const Window& window, void* cells) override {
    readCells(dataset_.get(), band, window, layout_.type, cells);
  }

 private:
  Layout layout_;
  const bool isComputed_;
  std::shared_ptr<void> dataset_;
};

// Some formats have such things from the raster that they are made of, and answer success to every change.
[[noreturn]] void refuseChange(const std::wstring& path, const std::wstring& what) {
  throw Failure{E_ACCESSDENIED, L"'" + path + L"' cannot get " + what + L". Save the raster anew."};
}

// The corner of its cells, and their sides; where nothing is said, numbers of columns and rows.
std::array<double, 6> placeOf(const std::wstring& path) {
  std::array<double, 6> place = {};
  GDALGetGeoTransform(openCheckedDataset(path, false).get(), place.data());
  return place;
}

class GdalEngine final : public Engine {
 public:
  GdalEngine() {
    keepOthersToFilesOfProj();  // files beside a raster may name the grid of its datum
    OSRCleanup();  // who has used GDAL here before would close grids that others have opened by now
    // Has to come before the drivers: once they are registered the count is no longer 0 and the
    // cache would keep its usual size.
    if (GDALGetDriverCount() == 0) GDALSetCacheMax64(kBlockMemory);  // else it is also somebody else's memory
    for (const auto registerDriver :
         {GDALRegister_VRT, GDALRegister_GTiff, GDALRegister_HFA, GDALRegister_BMP, GDALRegister_GIF,
          GDALRegister_PNG, GDALRegister_JPEG, GDALRegister_JP2OpenJPEG, GDALRegister_ENVI, GDALRegister_EHdr,
          GDALRegister_mrf, GDALRegister_DTED, GDALRegister_netCDF, GDALRegister_MEM}) {
      registerDriver();
    }
    WatchedFiles::prepare();
  }

  std::shared_ptr<RasterFile> open(const std::wstring& path) override { return openFile(path); }
  std::vector<std::wstring> rastersIn(const std::wstring& file) override { return namesInFile(file); }
  std::shared_ptr<RasterFile> placed(const std::shared_ptr<CellSource>& source, const CellGrid& grid,
                                     const std::vector<std::int32_t>& columns) override {
    return placedCells(source, grid, columns);
  }
  std::shared_ptr<CellSource> evaluate(const View& view) override {
    return std::make_shared<ViewCells>(view);
  }

  void burn(const CellGrid& grid, std::span<const NumberedShape> shapes, std::int32_t* cells) override {
    // Without `raster::` the name would mean this method, which would call itself without end.
    raster::burn(grid, shapes, cells);
  }

  void create(const TargetFile& file, const Layout& layout) override { createFile(file, layout); }
  std::vector<std::wstring> save(const View& view, const TargetFile& file, const Extras& extras,
                                 const Progress& progress) override {
    return saveFile(view, file, extras, progress);
  }

  void copyFile(const std::wstring& from, const std::wstring& to, const Progress& progress) override {
    raster::copyFile(from, to, progress);
  }
  bool namesParts(const std::wstring& path) override { return raster::namesParts(path); }
  std::wstring cellsNamedBy(const std::wstring& path) override {
    return namesParts(path) ? raster::cellsNamedBy(openDataset(path, false).get()) : std::wstring();
  }
  bool renameWithParts(const std::wstring& from, const std::wstring& to) override {
    return raster::renameWithParts(from, to);
  }
  std::vector<std::wstring> complete(const std::wstring& copy, const std::wstring& original) override {
    return completeCopy(copy, original);
  }

  std::vector<std::wstring> saidInFilesAlone(const std::wstring& path) override {
    return raster::saidInFilesAlone(path);
  }

  void keepPlaceBeside(const std::wstring& worldFile, const std::wstring& path) override {
    const std::filesystem::path file(toUtf8(path));
    const std::filesystem::path there = file.parent_path() / toSystemPath(worldFile).filename();
    // Read before the world file is copied, as this is the place that the raster has without it.
    std::array<double, 6> place = placeOf(path);
    // Throws when a file of that name lies there already, so the removal below takes away nothing
    // but the copy.
    std::filesystem::copy_file(toSystemPath(worldFile), there);
    // The raster is opened anew with the world file beside it: if the place differs now, it was
    // taken from there.
    const bool hasMoved = placeOf(path) != place;
    std::filesystem::remove(there);
    const std::string ending = file.extension().string();
    // The first and last letter of the ending and a w: .tif gives tfw, .jpeg gives jgw. The file
    // written under this ending holds the place from before the copy.
    if (hasMoved)
      GDALWriteWorldFile(file.c_str(), (std::string{ending[1], ending.back(), 'w'}).c_str(), place.data());
  }
  void putExtras(const std::wstring& path, const Extras& extras) override {
    changeFile(path, [&](GDALDatasetH dataset) { raster::putExtras(dataset, extras); });
    // Opened anew to see what has reached the file. The test is whether there are colours, not
    // which, and it is left out if none were to be put.
    if (!extras.colors.empty() && openFile(path)->extras().colors.empty()) refuseChange(path, L"colours");
  }
  void putNoData(const std::wstring& path, std::optional<double> noData) override {
    changeFile(path, [&](GDALDatasetH dataset) {
      for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
        const GDALRasterBandH band = GDALGetRasterBand(dataset, number);
        noData ? GDALSetRasterNoDataValue(band, *noData) : GDALDeleteRasterNoDataValue(band);
      }
    });
    // Looks at whether there is a value, not at which: one has to be there after it was put, and
    // none after it was deleted.
    if (openFile(path)->layout().noData.has_value() != noData.has_value())
      refuseChange(path, L"another NoData value");
  }
  void putSystem(const std::wstring& path, const CoordinateSystem* system) override {
    const auto old = openFile(path)->layout().system;
    // Nothing to do if neither has a system or both have the same. An old system and a null one go
    // on, as the old one is then to be removed.
    if (old == nullptr ? !system : system && old->sameAs(*system)) return;
    const std::filesystem::path file(toUtf8(path));
    if (readsSystemFile(file)) refuseOtherSystem(file, system ? system->wkt2() : std::string());
    changeFile(path, [&](GDALDatasetH dataset) {
      // The empty text takes the system away. The text from wkt2() lives until the call is over,
      // so its pointer may be handed on.
      GDALSetProjection(dataset, system ? system->wkt2().c_str() : "");
    });
    const auto now = openFile(path)->layout().system;
    // Asks whether the old state is still there, not whether the new one is: a format that writes
    // the system in its own way passes, and one that has ignored the change does not.
    if (old == nullptr ? !now : now && old->sameAs(*now)) refuseChange(path, L"another coordinate system");
  }
  void buildPyramids(const std::wstring& path, const Pyramids& pyramids, const Progress& progress) override {
    raster::buildPyramids(path, pyramids, progress);
  }
  void computeStatistics(const std::wstring& path, const StatisticsRequest& request,
                         const Progress& progress) override {
    raster::computeStatistics(path, request, progress);
  }
  void putStatistics(const std::wstring& path,
                     const std::vector<std::optional<BandStatistics>>& statistics) override {
    raster::putStatistics(path, statistics);
  }
  void removeFromMemory(const std::wstring& path) override {
    VSIUnlink(toUtf8(path).c_str());
    // These endings go behind the whole name, not in place of its own. Results are not looked at,
    // so a side file that does not exist does no harm.
    for (const SideFile& side : besideRasters())
      if (side.isBehindName) VSIUnlink((toUtf8(path) + toUtf8(side.ending)).c_str());
  }
};

}  // namespace
}  // namespace qiro::raster

// The caller owns the engine, which nothing here deletes. C linkage keeps the name as it is
// written, so that it can be looked up in the library, and the attribute exports it even where
// symbols are hidden by default.
extern "C" __attribute__((visibility("default"))) qiro::raster::Engine* qiroMakeRasterEngine() {
  return new qiro::raster::GdalEngine();
}
