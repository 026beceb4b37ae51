// A NetCDF file as a value that scripts and tools hand on.
#include "platform/com/clone.h"
#include "platform/gp/rastervalues.h"
#include "qiro/scripting/gpscriptbase.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// Makes two NetCDF files from one GeoTIFF, with two bands and with one, and wraps them as
// geoprocessing values. The tests follow such a value to its workspace, compare the dataset names
// listed there and open single rasters by name. They also check what is refused as a value.
class NetcdfValue : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    const auto both = relief({.bands = 2});
    save(both.get(), L"both.tif", L"TIFF");
    run("gdal_translate -q -of netCDF -co FORMAT=NC4 " + file("both.tif") + " " + file("two.nc"));
    run("gdal_translate -q -of netCDF -b 1 " + file("both.tif") + " " + file("one.nc"));
  }
  static std::string namesIn(IWorkspace& place) {
    ComPtr<IEnumDatasetName> names;
    std::string all;
    EXPECT_OK(place.get_DatasetNames(qiroDTAny, names.out()));
    for (ComPtr<IDatasetName> one; names->Next(one.out()) == S_OK;) {
      BString name;
      one->get_Name(name.out());
      all += toUtf8(name.view()) + " ";
    }
    return all;
  }
};

TEST_F(NetcdfValue, HoldsTheRastersOfItsFile) {
  ComPtr<IGPNetCDFWorkspace> value;
  ComPtr<INetCDFWorkspace> netcdf;
  ASSERT_OK(GpScriptBase::CreateGpNetCDFWorkspaceObj(folder.file(L"two.nc").c_str(), value.out()));
  // The workspace is asked of a clone, so the copy has to carry the file too.
  ASSERT_OK(cloneOf(value)->get_NetCDFWorkspace(netcdf.out()));
  // With several rasters each is listed as file:raster; a file with a single one, as below, goes
  // by its file name alone.
  EXPECT_EQ(namesIn(*query<IWorkspace>(netcdf)), "two.nc:Band1 two.nc:Band2 ");

  const auto rasters = query<IRasterFileWorkspace>(netcdf);
  ComPtr<IRasterDataset> band, same, other;
  ASSERT_OK(rasters->OpenRasterDataset(L"Band2", band.out()));
  ASSERT_OK(rasters->OpenRasterDataset(L"two.nc:Band2", same.out()));
  // one.nc lies in the same folder, but the workspace is the file two.nc and not the folder around
  // it.
  EXPECT_TRUE(FAILED(rasters->OpenRasterDataset(L"one.nc", other.out())));

  ASSERT_OK(GpScriptBase::CreateGpNetCDFWorkspaceObj(folder.file(L"one.nc").c_str(), value.out()));
  ASSERT_OK(value->get_NetCDFWorkspace(netcdf.out()));
  EXPECT_EQ(namesIn(*query<IWorkspace>(netcdf)), "one.nc ");
}

TEST_F(NetcdfValue, IsMadeOfNothingElse) {
  ASSERT_TRUE(writeFileWhole(folder.file(L"text.nc"), "no rasters"));
  ComPtr<IGPNetCDFWorkspace> value;
  // An existing raster of another format, an absent file, text under the right extension and a
  // single raster within a good file are all refused.
  for (const wchar_t* const other : {L"both.tif", L"missing.nc", L"text.nc", L"two.nc:Band1", L""}) {
    EXPECT_EQ(GpScriptBase::CreateGpNetCDFWorkspaceObj(folder.file(other).c_str(), value.out()), E_FAIL)
        << toUtf8(other);
    EXPECT_FALSE(value);
  }
}

}  // namespace
}  // namespace qiro::test
