// Files that may hold several rasters, as GDAL and other programs write them.
#include <filesystem>
#include <fstream>

#include "platform/raster/rasterutil.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// The tests make files in the fixture's folder with the GDAL tools, then look at them through the
// workspace alone: by what it lists and by why it refuses to open something. Both helpers ask the
// workspace anew at each call, so a test may change the files between two calls and compare.
class NetcdfFiles : public RasterFolderTest {
 protected:
  // Joins the names with one space, in the order in which the workspace hands them out. The
  // expected texts therefore fix the order too. An empty folder gives an empty text.
  std::string names() {
    ComPtr<IEnumDataset> rasters;
    std::string all;
    EXPECT_OK(workspace->get_Datasets(qiroDTRasterDataset, rasters.out()));
    for (ComPtr<IDataset> raster; rasters->Next(raster.out()) == S_OK;) {
      BString name;
      raster->get_Name(name.out());
      all += (all.empty() ? "" : " ") + narrow(name.view());
    }
    return all;
  }
  // A raster that opens after all fails the test here, but the test goes on with whatever text is
  // pending.
  std::string whyNot(const std::wstring& name) {
    ComPtr<IRasterDataset> dataset;
    EXPECT_TRUE(
        FAILED(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(name.c_str(), dataset.out())));
    return pendingError();
  }
};

TEST_F(NetcdfFiles, HoldRastersByTheirNames) {
  const auto both = relief({.bands = 2});
  save(both.get(), L"both.tif", L"TIFF");
  // A file with one band goes by its own name. With two, each band is a variable and is listed as
  // file, colon and variable.
  run("gdal_translate -q -of netCDF -b 1 " + file("both.tif") + " " + file("one.nc"));
  run("gdal_translate -q -of netCDF -co FORMAT=NC4 " + file("both.tif") + " " + file("two.nc"));
  EXPECT_EQ(names(), "both.tif one.nc two.nc:Band1 two.nc:Band2");
  EXPECT_EQ(numbersOf(open(L"one.nc").get()), numbersOf(both.get()));
  EXPECT_EQ(numbersOf(open(L"two.nc:Band2").get()), numbersOf(both.get(), 1));

  // Starts at 0, so a call that fails and sets nothing cannot pass for the code of UTM zone 33
  // north.
  std::int32_t code = 0;
  ComPtr<ISpatialReference> system;
  ASSERT_OK(query<IGeoDataset>(open(L"two.nc:Band1"))->get_SpatialReference(system.out()));
  system->get_FactoryCode(&code);
  EXPECT_EQ(code, 32633);
  // The name of the file alone does not say which raster is meant. The message has to list them:
  // the comma after Band1 shows that another name follows.
  const std::string why = whyNot(L"two.nc");
  EXPECT_NE(why.find("two.nc:Band1', '"), std::string::npos) << why;
  EXPECT_NE(whyNot(L"two.nc:Band3").find("Band3"), std::string::npos);

  // It is one file, of which nothing goes alone.
  ComPtr<IRasterDataset> band;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"two.nc:Band1", band.out()));
  EXPECT_TRUE(FAILED(query<IDataset>(band)->Delete()));
  EXPECT_TRUE(FAILED(query<IDataset>(band)->Rename(L"other.nc")));
  EXPECT_EQ(names(), "both.tif one.nc two.nc:Band1 two.nc:Band2");
}

// A number of the header that is far too large made the program end, or take all memory.
TEST_F(NetcdfFiles, AnnounceNoMoreThanTheyHave) {
  save(relief().get(), L"map.tif", L"TIFF");
  for (const char* const format : {"NC", "NC2"}) {
    run(std::string("gdal_translate -q -of netCDF -co FORMAT=") + format + " " + file("map.tif") + " " +
        file("a.nc"));
    EXPECT_EQ(numbersOf(open(L"a.nc").get()), numbersOf(open(L"map.tif").get()));
    std::ifstream in(file("a.nc"), std::ios::binary);
    const std::string whole{std::istreambuf_iterator<char>(in), {}};
    // Numbers in this header have four bytes, the highest first. Byte 12 begins the count of
    // dimensions, and the four bytes before "CF-1.5" are the length of that text. With 0x7F in its
    // first byte the length 6 becomes 2130706438.
    const std::size_t dimensions = 12, letters = whole.find("CF-1.5") - 4;
    for (const std::size_t number : {dimensions, letters}) {
      // Starts from the whole file each time, so that just one number is wrong.
      std::string damaged = whole;
      damaged[number] = 0x7F;
      std::ofstream(file("a.nc"), std::ios::binary) << damaged;
      EXPECT_NE(whyNot(L"a.nc").find("damaged"), std::string::npos) << number;
      EXPECT_EQ(names(), "map.tif");  // the folder is listed
    }
    std::filesystem::remove(file("a.nc"));
  }
}

// Each takes its cells from another file, in a way of its own.
TEST_F(NetcdfFiles, ShowNothingOfOtherFiles) {
  for (const char* const name : {"external", "linked", "virtual"})
    copyData(std::string("netcdf/") + name, folder.path());
  for (const wchar_t* const name : {L"external.nc", L"linked.nc", L"virtual.nc"}) {
    // Naming the variable must not lead past the check that the name of the file meets.
    for (const std::wstring& part : {std::wstring(name), std::wstring(name) + L":v"})
      EXPECT_NE(whyNot(part).find("takes its cells from another file"), std::string::npos) << narrow(part);
  }
}

}  // namespace
}  // namespace qiro::test
