// Many rasters in one geodatabase.
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/gp/utilities.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterworkspace.h"

using namespace qiro;

namespace {

// Measures how the copying of a raster catalog grows with its items. A catalog with a managed
// raster column is made in a temporary geodatabase and filled from one small GeoTIFF that is
// opened once; only the copy into a second table of the same workspace is timed.
ComPtr<IRasterCatalog> makeCatalog(IWorkspace& workspace) {
  const auto system = spatialReferenceOf(4326);
  const auto definition = create<IRasterDef>(CLSID_RasterDef);
  definition->put_IsManaged(VARIANT_TRUE);
  definition->putref_SpatialReference(system.get());
  const auto raster = create<IFieldEdit>(CLSID_Field);
  raster->put_Name(L"Raster");
  raster->put_Type(qiroFieldTypeRaster);
  raster->putref_RasterDef(definition.get());
  const auto fields = fieldsWith(qiroGeometryPolygon);
  query<IFieldsEdit>(fields)->AddField(query<IField>(raster).get());
  ComPtr<IRasterCatalog> catalog;
  need(query<IRasterWorkspaceEx>(&workspace)
           ->CreateRasterCatalog(L"sheets", fields.get(), L"Shape", L"Raster", L"", catalog.out()),
       "catalog");
  return catalog;
}

const GrowthRace copied("catalog_copied", 300, [](int size) {
  const auto folder = std::filesystem::temp_directory_path() / ("rasters" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const std::filesystem::path sheet = folder / "sheet.tif";
  // 10 by 10 pixels over 10 by 10 degrees, so one degree each. The exit status goes to need, which
  // stops the run if the tool is absent or fails.
  need(std::system(
           ("gdal_create -q -outsize 10 10 -burn 5 -a_srs EPSG:4326 -a_ullr 0 10 10 0 " + sheet.string())
               .c_str()),
       "gdal_create");
  // Declared outside the block, so that the workspace, the catalog and the raster are released
  // before the folder is removed, and the time outlives them.
  double time = 0;
  {
    const Place place(folder, L"many");
    const auto catalog = makeCatalog(*place.workspace);
    ComPtr<IUnknown> raster;
    need(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(sheet.wstring().c_str(), raster.out()),
         "sheet");
    for (int i = 0; i < size; ++i) {
      ComPtr<IRasterDataset> item;
      need(putCatalogItem({catalog.get(), -1, L"sheet", raster.get()}, item.out()), "item");
    }
    time = seconds([&] { copyTable(*query<ITable>(catalog), L"copies", *place.workspace); });
  }
  std::filesystem::remove_all(folder);
  return time;
});

}  // namespace
