// Rasters of a geodatabase on a server, held against what GDAL reads and what raster2pgsql writes there.
#include <algorithm>

#include "platform/geodatabase/place.h"
#include "platform/gp/scriptobject.h"
#include "platform/raster/rasterutil.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

class RastersOnServer : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  }
  static ComPtr<IRaster> open(const std::wstring& path) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    EXPECT_OK(RasterUtil::OpenRasterDataset(path.c_str(), dataset.out())) << narrow(path);
    if (dataset) {
      EXPECT_OK(dataset->CreateFullRaster(raster.out()));
    }
    return raster;
  }
  HRESULT save(IRaster* raster, const wchar_t* name, IRasterStorageDef* storage = nullptr) const {
    ComPtr<IRasterDataset> saved;
    return query<IRasterSaveAs>(raster)->SaveAs(name, workspace.get(), L"", storage, saved.out());
  }
  std::string forGdal(const std::string& table) const {
    return "\"" + onServer->forGdal() + " schema=public table=" + table + " mode=2\"";
  }
  std::string file(const std::string& name) const { return (folder.path() / name).string(); }
  static std::string checksums(const std::string& raster) {
    return run("gdalinfo -checksum " + raster + " | grep -E 'Checksum|NoData|^Origin|^Pixel Size|^Size is'");
  }

  static ::testing::AssertionResult says(const char* words) {
    const std::string error = pendingError();
    if (error.find(words) != std::string::npos) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure() << error;
  }

  ComPtr<IWorkspace> files;
};

struct Kind {
  const char *name, *options;
};
constexpr Kind kKinds[] = {{"1BB", "-scale 0 200 0 1 -co NBITS=1"},
                           {"2BUI", "-scale 0 200 0 3 -co NBITS=2"},
                           {"4BUI", "-scale 0 200 0 15 -co NBITS=4"},
                           {"8BSI", "-scale 0 200 0 255 -co PIXELTYPE=SIGNEDBYTE"},
                           {"8BUI", "-a_nodata 7"},
                           {"16BSI", "-ot Int16 -scale 0 200 -9000 9000 -a_nodata -9000"},
                           {"16BUI", "-ot UInt16 -scale 0 200 0 65000"},
                           {"32BSI", "-ot Int32 -scale 0 200 -2000000000 2000000000"},
                           {"32BUI", "-ot UInt32 -scale 0 200 0 4000000000"},
                           {"32BF", "-ot Float32 -scale 0 200 -1.5 2.5 -a_nodata nan"},
                           {"64BF", "-ot Float64 -scale 0 200 -1e300 1e300 -b 1 -b 1 -b 1"}};

// Each kind of cells goes there and back, and other programs read the same from the table as from the file.
TEST_F(RastersOnServer, AreThoseOfOtherPrograms) {
  const Relief bytes{.columns = 300, .rows = 270, .type = PixelU8, .noData = std::nullopt};
  ComPtr<IRasterDataset> made;
  ASSERT_OK(
      query<IRasterSaveAs>(relief(bytes))->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    const std::string name = std::string("k") + kind.name, source = name + ".tif";
    run("gdal_translate -q " + std::string(kind.options) + " " + file("relief.tif") + " " + file(source));
    const auto raster = open(folder.file(fromUtf8(source).c_str()));
    ASSERT_OK(save(raster.get(), fromUtf8(name).c_str()));
    EXPECT_EQ(checksums(forGdal(name)), checksums(file(source)));
    EXPECT_EQ(ask("SELECT pixel_types[1] FROM gis.raster_columns WHERE r_table_name = '" + name + "'"),
              kind.name);
    EXPECT_EQ(numbersOf(open(path(fromUtf8(name))).get()), numbersOf(raster.get()));
  }
}

// What raster2pgsql loads is a raster here too: listed, read by window, copied, renamed, replaced, deleted.
TEST_F(RastersOnServer, AreDatasetsLikeOthers) {
  ComPtr<IRasterDataset> made;
  const auto heights = relief({.columns = 300, .rows = 270});
  ASSERT_OK(query<IRasterSaveAs>(heights)->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  run("(raster2pgsql -s 32633 -t 64x50 -C -I -Y " + file("relief.tif") + " public.theirs 2>/dev/null) > " +
      file("load.sql"));
  run("psql \"" + onServer->forGdal().substr(3) + "\" -qX -v ON_ERROR_STOP=1 -f " + file("load.sql") + " >" +
      file("log"));
  const auto theirs = open(path(L"theirs"));
  ASSERT_TRUE(theirs);
  EXPECT_EQ(numbersOf(theirs.get()), numbersOf(heights.get()));
  const auto cells = cellsOf(theirs.get());
  std::int16_t some[12] = {}, same[12] = {};
  cells->read(0, {62, 48, 4, 3}, some);
  cellsOf(heights.get())->read(0, {62, 48, 4, 3}, same);
  EXPECT_TRUE(std::ranges::equal(some, same));

  ASSERT_OK(query<IMetadataAccess>(made)->put_Metadata(L"<metadata/>"));
  ASSERT_OK(query<IDataset>(made)->Copy(L"ours", workspace.get(), ComPtr<IDataset>().out()));
  BString document;
  ComPtr<IRasterDataset> ours;
  ASSERT_OK(RasterUtil::OpenRasterDataset(path(L"ours").c_str(), ours.out()));
  ASSERT_OK(query<IMetadataAccess>(ours)->get_Metadata(document.out()));
  EXPECT_STREQ(document.c_str(), L"<metadata/>");
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  std::string listed;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTRasterDataset, names.out()));
  for (BString text; names->Next(name.out()) == S_OK && SUCCEEDED(name->get_Name(text.out()));)
    listed += narrow(text.view().substr(text.view().rfind(L'.'))) + " ";
  EXPECT_EQ(listed, ".ours .theirs ");

  // A view shows the new raster, and nothing is left of the old one.
  EXPECT_EQ(ask("CREATE VIEW seen AS SELECT gis.st_width(rast) AS wide FROM ours"), "");
  ASSERT_OK(save(relief({.columns = 10}).get(), L"ours"));
  EXPECT_EQ(ask("SELECT wide FROM seen"), "10");
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "2");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(RasterUtil::OpenRasterDataset(path(L"theirs").c_str(), dataset.out()));
  ASSERT_OK(query<IDataset>(dataset)->Copy(L"back.tif", files.get(), ComPtr<IDataset>().out()));
  EXPECT_EQ(checksums(file("back.tif")), checksums(file("relief.tif")));
  ASSERT_OK(query<IDataset>(dataset)->Rename(L"hills"));
  EXPECT_EQ(numbersOf(open(path(L"hills")).get()).size(), 300u * 270);
  ASSERT_OK(query<IDataset>(dataset)->Delete());
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "1");
}

// Tools take rasters from the server and put them there, also in place of others; where a database cannot keep
// them, their validation says so.
TEST_F(RastersOnServer, ToolsWorkWithThem) {
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::string told;
  const auto slope = [&](const std::wstring& from, const std::wstring& to) {
    Variant result;
    const HRESULT hr = gp.call(L"Slope_raster", {Variant(from.c_str()), Variant(to.c_str())}, result);
    gp.call(L"GetMessages", {}, result);
    told = toUtf8(result.text().view());
    return hr;
  };
  gp.put(L"overwriteOutput", true);
  ASSERT_OK(save(relief({.columns = 300, .rows = 270}).get(), L"heights"));
  ASSERT_EQ(slope(path(L"heights"), folder.file(L"wanted.tif")), S_OK) << told;
  for (int run = 0; run < 2; ++run) ASSERT_EQ(slope(path(L"heights"), path(L"steep")), S_OK) << told;
  EXPECT_EQ(numbersOf(open(path(L"steep")).get()), numbersOf(open(folder.file(L"wanted.tif")).get()));
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "2");

  run("ogr2ogr -f GPKG " + file("other.gpkg") + " '{\"type\":\"Point\",\"coordinates\":[1,2]}'");
  EXPECT_TRUE(FAILED(slope(path(L"heights"), folder.file(L"other.gpkg") + L"/steep")));
  EXPECT_NE(told.find("other.gpkg"), std::string::npos) << told;
  EXPECT_EQ(told.find("Executing"), std::string::npos) << told;
}

// What cannot be kept is said in words, and nothing is half there.
TEST_F(RastersOnServer, SayWhatTheyLack) {
  ComPtr<IRasterDataset> made;
  ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  for (const auto& [options, words] :
       {std::pair("-ot Int64", "64 bits"), std::pair("-ot CFloat32", "cannot store such cells")}) {
    run("gdal_translate -q " + std::string(options) + " " + file("relief.tif") + " " + file("odd.tif"));
    EXPECT_TRUE(FAILED(save(open(folder.file(L"odd.tif")).get(), L"odd")));
    EXPECT_TRUE(says(words));
  }
  createPoints(L"wells", 1);
  EXPECT_TRUE(FAILED(save(relief().get(), L"wells")));
  EXPECT_TRUE(says("is no raster"));
  EXPECT_EQ(ask("DROP EXTENSION postgis_raster"), "");
  EXPECT_TRUE(FAILED(save(relief().get(), L"heights")));
  EXPECT_TRUE(says("CREATE EXTENSION postgis_raster"));
  const auto refused = Place::at(path(L"heights").c_str(), L"").refusal(DataKind::raster, true);
  ASSERT_TRUE(refused);
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'draft%'"), "0");
}

}  // namespace
}  // namespace qiro::test
