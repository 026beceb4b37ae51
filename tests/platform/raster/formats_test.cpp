// Rasters in all formats: written here, read by gdalinfo, and read back cell by cell.
#include "platform/raster/formats.h"

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/sqlite/schemalocks.h"
#include "platform/os/utf8.h"
#include "platform/raster/formatlist.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterutil.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

struct FormatCase {
  const wchar_t* name;
  const wchar_t* format;
  const char* driver;
  rstPixelType type;
  std::optional<double> noData;
};
// GoogleTest finds this by argument type and describes a failing case with it; the bytes of the
// struct would be printed otherwise.
void PrintTo(const FormatCase& test, std::ostream* out) { *out << narrow(test.name); }

class Formats : public RasterFolderTest, public ::testing::WithParamInterface<FormatCase> {};

TEST_P(Formats, KeepCellsAndPlace) {
  const FormatCase& test = GetParam();
  Relief wanted{.type = test.type, .noData = test.noData};
  const auto raster = relief(wanted);
  const auto saved = save(raster.get(), test.name, test.format);
  ASSERT_TRUE(saved);
  // GDAL's own program is the witness that the file has the promised format, size and place; the
  // reading below then asks the same of the code under test.
  const std::string info = run("gdalinfo " + file(narrow(test.name)));
  EXPECT_NE(info.find(std::string("Driver: ") + test.driver + "/"), std::string::npos) << info;
  EXPECT_NE(info.find("Size is 60, 40"), std::string::npos) << info;
  EXPECT_NE(info.find("Origin = (500000.0"), std::string::npos) << info;

  const auto read = open(test.name);
  ASSERT_TRUE(read);
  EXPECT_EQ(numbersOf(read.get()), numbersOf(raster.get()));
  ComPtr<IEnvelope> extent, expected;
  ASSERT_OK(query<IRasterProps>(read)->get_Extent(extent.out()));
  ASSERT_OK(query<IRasterProps>(raster)->get_Extent(expected.out()));
  // gdalinfo has shown the upper left corner; the lower edge depends on the number and height of
  // the rows as well.
  EXPECT_NEAR(envelopeOf(extent.get()).YMin, envelopeOf(expected.get()).YMin, 1e-6);
  ComPtr<ISpatialReference> system;
  ASSERT_OK(query<IRasterProps>(read)->get_SpatialReference(system.out()));
  EXPECT_TRUE(isSameSystem(system.get(), spatialReferenceOf(32633).get()));
}

// Some formats have their cells in files beside the one that is named.
TEST_P(Formats, AreRenamedAndDeletedWhole) {
  const FormatCase& test = GetParam();
  const auto raster = relief({.type = test.type, .noData = test.noData});
  const auto saved = save(raster.get(), test.name, test.format);
  // `saved` goes on standing for the raster under its new name, since Delete is called on it. An
  // empty folder at the end shows that neither step left a side file behind.
  ASSERT_OK(query<IDataset>(saved)->Rename((std::wstring(L"b") + test.name).c_str()));
  EXPECT_EQ(numbersOf(open((std::wstring(L"b") + test.name).c_str()).get()), numbersOf(raster.get()));
  ASSERT_OK(query<IDataset>(saved)->Delete());
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// What a format cannot change in a file that is there must not pass for changed.
TEST_P(Formats, TellWhatTheyCannotChange) {
  const FormatCase& test = GetParam();
  // Saved without a no data value, so that one found later must come from the change.
  const auto saved = save(relief({.type = test.type, .noData = std::nullopt}).get(), test.name, test.format);
  const auto other = spatialReferenceOf(25833);
  const bool changed = SUCCEEDED(query<IDatasetSchemaEdit>(saved)->AlterSpatialReference(other.get()));
  const bool marked =
      SUCCEEDED(AlterRasterProperties(relief({.type = test.type, .noData = 5}).get(), saved.get()));
  pendingError();
  const auto properties = query<IRasterProps>(open(test.name));
  ComPtr<ISpatialReference> system;
  Variant noData;
  ASSERT_OK(properties->get_SpatialReference(system.out()));
  ASSERT_OK(properties->get_NoDataValue(noData.out()));
  // Success and failure are both allowed, but report and file must agree: if a call succeeded, the
  // file read anew shows the change, and if it failed, the file is as before.
  EXPECT_EQ(!isSameSystem(system.get(), spatialReferenceOf(32633).get()), changed);
  EXPECT_EQ(!noData.isEmpty(), marked);
}

// -1e30f is a float, for a cell of 32 bits could not hold the double -1e30 exactly. A.MRF repeats
// a.mrf in capitals, so that the files beside it are looked for in such letters too. The cases
// with nullopt are saved without a no data value.
INSTANTIATE_TEST_SUITE_P(All, Formats,
                         ::testing::Values(FormatCase{L"a.tif", L"TIFF", "GTiff", PixelS16, -9999},
                                           FormatCase{L"grid", L"GRID", "GTiff", PixelF32, -1e30f},
                                           FormatCase{L"a.img", L"IMAGINE Image", "HFA", PixelS16, -9999},
                                           FormatCase{L"a.crf", L"CACHE", "GTiff", PixelS16, -9999},
                                           FormatCase{L"a.bil", L"BIL", "ENVI", PixelS16, -9999},
                                           FormatCase{L"a.dat", L"ENVI", "ENVI", PixelF64, -9999},
                                           FormatCase{L"a.mrf", L"MRF", "MRF", PixelS16, -9999},
                                           FormatCase{L"A.MRF", L"MRF", "MRF", PixelS16, -9999},
                                           FormatCase{L"a.png", L"PNG", "PNG", PixelU8, std::nullopt},
                                           FormatCase{L"a.gif", L"GIF", "GIF", PixelU8, std::nullopt},
                                           FormatCase{L"a.bmp", L"BMP", "BMP", PixelU8, std::nullopt},
                                           FormatCase{L"a.jp2", L"JP2", "JP2OpenJPEG", PixelU16,
                                                      std::nullopt}));

TEST_F(RasterFolderTest, HasFilesOfRastersAtTheirOwnPath) {
  save(relief().get(), L"a.tif", L"TIFF");
  run("gdaladdo -q -ro " + file("a.tif") + " 2");
  const auto before = std::filesystem::current_path();
  // The raster is named relative to the current folder, and its files must be too. The current
  // folder belongs to the whole process, so it is put back before the check.
  std::filesystem::current_path(folder.path());
  const auto files = filesOfRaster(L"a.tif");
  std::filesystem::current_path(before);
  EXPECT_EQ(files, std::vector<std::wstring>({L"a.tif", L"a.tif.ovr"}));
}

TEST(RasterFiles, HaveNoEndingOfTheirFolder) {
  // The dot in town.2024 does not begin an extension, so dem has no world file. Of tif, the first
  // and last letter are kept and a w is added: tfw.
  EXPECT_EQ(worldFilesOf(L"/town.2024/dem"), std::vector<std::wstring>());
  EXPECT_EQ(worldFilesOf(L"/town.2024/dem.tif").front(), L"/town.2024/dem.tfw");
}

// Else their neighbours' files would wait for readers that nobody knows.
TEST(RasterFiles, AreKnownToThoseWhoAskWhatLiesBesideThem) {
  for (const RasterFormat& format : rasterFormats())
    if (*format.extension) {
      EXPECT_NE(formatOf(std::wstring(L"a.") + format.extension).reads, 0) << narrow(format.extension);
    }
}

// Who reads the file of a database's locks and closes it gives away those of this process.
TEST(RasterFiles, AreFoundWithoutALookIntoDatabases) {
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "city.gpkg-lock").string();
  store::SchemaLocks ours(file);
  ours.share(L"streets");
  EXPECT_FALSE(isRasterFile(fromUtf8(file)));
  const pid_t other = fork();
  // The child does not inherit the locks of its parent, so it asks as a stranger and ends with
  // what claim answers: 0 if the parent's lock still stands. _exit skips the destructors and exit
  // handlers that the child has from its parent.
  if (other == 0) _exit(store::SchemaLocks(file).claim(L"streets"));
  // -1 is not the status of a child that ended with 0, so a failed wait cannot pass for a lock
  // that was kept.
  int wasFree = -1;
  waitpid(other, &wasFree, 0);
  EXPECT_EQ(wasFree, 0);
}

}  // namespace
}  // namespace qiro::test
