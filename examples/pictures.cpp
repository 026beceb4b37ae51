/*
 * Paints a raster of slopes in three ways, as classes, as zones and stretched, and saves each
 * picture as a PNG in the folder. The three steps share one renderer variable, so each has to save
 * before the next one fills it again. The zones are not stored anywhere: SlopeZones computes them
 * from the slopes whenever the renderer reads cells. A step that fails skips those behind it and
 * makes the result false; pictures saved before it stay.
 */
#include "pictures.h"

#include <cmath>
#include <cstdio>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/raster/cells.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/variantvalue.h"
#include "qiro/raster/gprarenderer.h"

using namespace qiro;

namespace {

// Slopes in steps of 10 degrees: cells that are computed while they are read.
class SlopeZones final : public raster::CellSource {
 public:
  // The layout is read through slopes_, since the parameter has been moved from by then. This
  // needs slopes_ to be declared before layout_.
  explicit SlopeZones(std::shared_ptr<raster::CellSource> slopes)
      : slopes_(std::move(slopes)), layout_(slopes_->layout()) {
    // The type has to be that of the numbers read() writes. Slopes are not negative, so -1 cannot
    // be mistaken for a zone.
    layout_.type = PixelF64;
    layout_.noData = -1;
  }
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& window, void* cells) override {
    auto* const zones = static_cast<double*>(cells);
    raster::readNumbers(*slopes_, band, window, zones);
    const auto missing = slopes_->layout().noData;
    // A slope of 37.5 falls into zone 30: floor(3.75) * 10. Missing cells are sorted out first, or
    // their mark would be rounded to a zone of its own. Where the slopes have no such mark, the
    // comparison is false for all cells.
    for (std::size_t i = 0; i < window.cells(); ++i)
      zones[i] = zones[i] == missing ? *layout_.noData : std::floor(zones[i] / 10) * 10;
  }

 private:
  std::shared_ptr<raster::CellSource> slopes_;
  raster::Layout layout_;
};

ComPtr<IRaster> open(const String& path) {
  ComPtr<IRasterDataset> dataset;
  ComPtr<IRaster> raster;
  check(RasterUtil::OpenRasterDataset(path, dataset.out()));
  check(dataset->CreateFullRaster(raster.out()));
  return raster;
}

void save(const Variant& renderer, const wchar_t* name, IWorkspace* folder) {
  ComPtr<IRaster> picture;
  ComPtr<IRasterDataset> saved;
  check(query<IRasterPicture>(renderer.object())->get_Picture(picture.out()));
  check(query<IRasterSaveAs>(picture)->SaveAs(name, folder, L"PNG", nullptr, saved.out()));
  std::printf("  %s\n", toUtf8(name).c_str());
}

void printClasses(IRasterClassifiedRenderer* classes) {
  // The renderer is asked for its count, so nothing here relies on the number of classes that was
  // wished for.
  std::int32_t count = 0;
  check(classes->get_ClassCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString label;
    check(classes->get_Label(i, label.out()));
    std::printf("    %s\n", toUtf8(label.view()).c_str());
  }
}

}  // namespace

bool paintPictures(const String& path, const String& folderPath) {
  std::printf("\n== Pictures of %s\n", toUtf8(path.view()).c_str());
  const HRESULT hr = answer([&] {
    ComPtr<IWorkspace> folder;
    check(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)->OpenFromFile(folderPath, 0, folder.out()));
    const auto slopes = open(path);
    GPRARenderer renderers;
    Variant renderer;
    check(renderers.GetClassifiedSymbology(slopes.get(), L"Slope", renderer.out(), false, 6,
                                           CLSID_NaturalBreaks));
    save(renderer, L"classes.png", folder.get());
    printClasses(query<IRasterClassifiedRenderer>(renderer.object()).get());

    const auto zones = rasterOf(std::make_shared<SlopeZones>(cellsOf(slopes.get())));
    // Zones are multiples of 10, and -1 where cells are missing, so they lose nothing as whole
    // numbers. The type has to be set before the renderer looks for the different values.
    check(query<IRasterProps>(zones)->put_PixelType(PixelS16));
    check(renderers.GetUniqueSymbology(zones.get(), L"Default Random", renderer.out(), false, nullptr));
    save(renderer, L"zones.png", folder.get());

    check(renderers.GetStretchSymbology(slopes.get(), L"Spectrum", renderer.out(),
                                        qiroRasterStretchPercentClip, false));
    save(renderer, L"stretched.png", folder.get());
  });
  return SUCCEEDED(hr);
}
