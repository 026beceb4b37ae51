// Rasters that GDAL's programs made, copied by every road into every kind of place, and read by gdalinfo:
// what the copy does not say must have been told.
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/com/losses.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// One case: the source goes through a VRT, whose text may be changed, and gdal_translate with the
// options makes the foreign raster from it. An empty `told` means that no copy may lose or report
// anything; otherwise a copy may either keep what is compared or report a loss in a sentence that
// contains these words.
struct Foreign {
  const char* name;
  const char* options;     // of gdal_translate, from a VRT of the source
  const char* mark = "";   // behind this element of the VRT …
  const char* words = "";  // … these are inserted
  const char* told = "";   // of what some copies have no room for
};
void PrintTo(const Foreign& test, std::ostream* out) { *out << test.name << " " << test.options; }

constexpr const char* kTable =
    "<GDALRasterAttributeTable><FieldDefn index=\"0\"><Name>Value</Name><Type>0</Type><Usage>5</Usage>"
    "</FieldDefn><FieldDefn index=\"1\"><Name>Owner</Name><Type>2</Type><Usage>0</Usage></FieldDefn>"
    "<Row index=\"0\"><F>1</F><F>Maria</F></Row></GDALRasterAttributeTable>";

// corner.tif gets 60 by 40 cells over 60 by 40 degrees from 0, 0: cells of size 1 at the origin,
// which differ from no place at all just in the sign of the row step. long.tif ranges across 2^53
// = 9007199254740992, beyond which a double cannot hold odd numbers. For rotated.tif, the new
// coefficients fill the first GeoTransform element, and the old ones are left in a second.
constexpr Foreign kForeign[] = {
    {"points.tif",
     "-a_srs EPSG:32633 -gcp 0 0 500000 5400000 -gcp 60 0 501800 5400300 -gcp 0 40 500200 5398800", "", "",
     "control points"},
    {"rotated.tif", "", "<GeoTransform", "500000, 25, 10, 5400000, 10, -25</GeoTransform><GeoTransform>",
     "direction of its rows"},
    {"south.tif", "-a_ullr 500000 5398800 501800 5400000 -mask mask,1 -a_nodata none", "band=\"1\"",
     "<NoDataValue>150</NoDataValue>"},
    {"east.tif", "-a_ullr 501800 5400000 500000 5398800", "", "", "direction of its rows"},
    {"corner.tif", "-a_srs EPSG:4326 -a_ullr 0 0 60 -40"},  // it looks nearly like none
    {"shift.tif", "-a_srs '+proj=tmerc +lon_0=15 +ellps=bessel +towgs84=598,73,418,0.2,0,-2.4,6.7'", "", "",
     "datum shift"},
    {"earth.tif", "-a_srs EPSG:8857", "", "", "the coordinate system"},
    {"heights.tif", "-a_srs EPSG:25833+5783"},
    {"point.tif", "-mo AREA_OR_POINT=Point"},
    {"texts.tif", "-mo OWNER=Maria -mo 'NOTE=a=b'", "band=\"1\"",
     "<Metadata><MDI key=\"SEASON\">summer</MDI></Metadata>"},
    {"names.tif", "", "band=\"1\"",
     "<Description>use</Description><UnitType>m</UnitType><Offset>5</Offset><Scale>0.5</Scale>"
     "<CategoryNames><Category>water</Category><Category>wood</Category></CategoryNames>"},
    {"colors.tif", "", "band=\"1\"",
     "<ColorInterp>Palette</ColorInterp><ColorTable><Entry c1=\"1\" c2=\"2\" c3=\"3\" c4=\"255\"/>"
     "<Entry c1=\"9\" c2=\"8\" c3=\"7\" c4=\"255\"/></ColorTable>"},
    {"clear.png", "-of PNG -scale 0 200 0 1", "band=\"1\"",
     "<ColorInterp>Palette</ColorInterp><ColorTable><Entry c1=\"1\" c2=\"2\" c3=\"3\" c4=\"0\"/>"
     "<Entry c1=\"9\" c2=\"8\" c3=\"7\" c4=\"100\"/></ColorTable>"},
    {"signed.tif", "-co PIXELTYPE=SIGNEDBYTE -mask mask,1 -a_nodata none", "band=\"1\"",
     "<NoDataValue>150</NoDataValue>"},
    {"long.tif", "-ot Int64 -scale 0 200 9007199254740000 9007199254742001", "", "", "large whole numbers"},
    {"bands.tif", "-b 1 -b 1 -b 1 -b 1 -colorinterp blue,green,red,undefined -co PHOTOMETRIC=MINISBLACK", "",
     "", "opacity of its bands"},
    {"picture.tif", "-co COMPRESS=JPEG"},
    {"picture.jpg", "-of JPEG"},
    {"packed.tif", "-ot Float32 -co COMPRESS=LERC -co MAX_Z_ERROR=3"},
    {"bits.tif", "-scale 0 200 0 1 -co NBITS=1"},
    {"masked.tif", "-mask mask,1 -a_nodata none", "band=\"1\"", "<NoDataValue>150</NoDataValue>"},
    {"spilled.img", "-of HFA -co USE_SPILL=YES"},
    {"place.bmp", "-of BMP -co WORLDFILE=YES"},
    {"rows.bil", "-of EHdr"},
};

class Copies : public RasterFolderTest, public ::testing::WithParamInterface<Foreign> {
 protected:
  // Makes the foreign raster in steps that build on each other: source.tif, a VRT that describes
  // it, the changed VRT, the raster itself, and then what needs a finished raster, pyramids or an
  // attribute table. A geodatabase follows as the target of one copy, and from the last line on,
  // reported losses gather in `told`.
  void SetUp() override {
    RasterFolderTest::SetUp();
    const Foreign& test = GetParam();
    std::filesystem::create_directory(file("work"));
    save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"source.tif", L"TIFF");
    run("gdal_translate -q -of VRT " + file("source.tif") + " " + file("work/source.vrt"));
    std::ifstream in(file("work/source.vrt"));
    std::string text{std::istreambuf_iterator<char>(in), {}};
    if (*test.mark) {
      // The words go behind the end of the tag that holds the mark: for band="1" that is the
      // opening tag of the first band, so they become its first children. The mark must occur in
      // the VRT.
      const std::size_t at = text.find('>', text.find(test.mark));
      text.insert(at + 1, test.words);
    }
    // The temporary stream is closed at the end of the statement, so gdal_translate reads the
    // whole text.
    std::ofstream(file("work/source.vrt")) << text;
    run("gdal_translate -q " + std::string(test.options) + " " + file("work/source.vrt") + " " +
        file(test.name));
    if (std::string_view(test.name) == "spilled.img") run("gdaladdo -q " + file(test.name) + " 2");
    if (std::string_view(test.name) == "names.tif") putTable(file(test.name) + ".aux.xml");
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"copies", nullptr, 0, nullptr));
    ASSERT_OK(factory->OpenFromFile((folder.path() / "copies.gdb").wstring().c_str(), 0, geodatabase.out()));
    Losses::tellThrough([](const std::wstring& sentence) { told += toUtf8(sentence) + "\n"; });
  }
  // Puts the table into the band element of the side file, just before it ends. gdal_translate
  // must have written that element already, or the assertion stops here.
  static void putTable(const std::string& path) {
    std::ifstream in(path);
    std::string text{std::istreambuf_iterator<char>(in), {}};
    const std::size_t at = text.find("</PAMRasterBand>");
    ASSERT_NE(at, std::string::npos) << text;
    std::ofstream(path) << text.insert(at, kTable);
  }

  // What gdalinfo says of a raster, line by line, but for how it is stored.
  static std::multiset<std::string> sayingsOf(const std::string& path, bool ofWhole) {
    std::istringstream info(run("gdalinfo -checksum " + path));
    std::multiset<std::string> all;
    std::string line;
    bool isText = false;
    while (std::getline(info, line)) {
      const std::size_t start = line.find_first_not_of(' ');
      if (start == std::string::npos || line.find("<GDAL") != std::string::npos) continue;
      const std::string words = line.substr(start);
      const auto has = [&](std::initializer_list<const char*> parts) {
        return std::ranges::any_of(parts,
                                   [&](const char* part) { return words.find(part) != std::string::npos; });
      };
      // A heading or a new band begins a section. Image Structure Metadata: ends in Metadata: too,
      // but it tells of compression and the like, which may differ in a copy, and so it is left
      // out.
      if (words.ends_with(":") || words.starts_with("Band "))
        isText = has({"Metadata:", "Categories:"}) && !has({"Image Structure"});
      // The line in the example becomes "Band 1 ColorInterp=Blue"; block size and cell type are
      // not compared.
      if (has({"=Red", "=Green", "=Blue", "=Alpha"}))  // "Band 1 Block=60x40 Type=Byte, ColorInterp=Blue"
        all.insert(words.substr(0, words.find(" Block")) + words.substr(words.rfind(' ')));
      // Counts for the whole raster alone, since a part has other checksums. A rotated raster has
      // its coefficients in two lines, and the condition with the 5 takes the second, such as
      // "5400000, 10, -25".
      const bool isPlace =
          has({"Checksum", "->", "AREA_OR_POINT=Point", "Origin =", "Pixel Size", "GeoTransform"}) ||
          (words.starts_with("5") && words.find(", 10, ") != std::string::npos);
      // A digit first and a colon later mark the entries of color tables and categories, such as
      // "0: 1,2,3,255".
      const bool isOfBand =
          has({"VERTCRS", "axis translation", "Offset:", "Unit Type", "Description =", "<F>"}) ||
          (std::isdigit(words[0]) && words.find(": ") != std::string::npos);
      if ((ofWhole && isPlace) || isOfBand ||
          (isText && has({"="}) && !has({"AREA_OR_POINT", "STATISTICS", "LAYER_TYPE"})))
        all.insert(words);
    }
    return all;
  }

  // Compares what gdalinfo says of the copy with what it says of the foreign raster. Lines that
  // the copy adds do no harm; lines that it lacks do, unless a loss was reported. Then the missing
  // lines are not judged, but the report has to contain the words of the case.
  void expectAllSaid(IRasterDataset* copy, const std::string& road, bool ofWhole) {
    BString path;
    ASSERT_TRUE(copy) << road;
    ASSERT_OK(copy->get_CompletePath(path.out()));
    auto& before = sayings[ofWhole];
    if (before.empty()) before = sayingsOf(file(GetParam().name), ofWhole);
    const auto after = sayingsOf(toUtf8(path.view()), ofWhole);
    std::string gone;
    for (const std::string& line : before) {
      if (!after.contains(line)) gone += line + "\n";
    }
    if (told.empty()) {
      EXPECT_EQ(gone, "") << road;
    } else {
      EXPECT_TRUE(*GetParam().told && told.find(GetParam().told) != std::string::npos) << road << told;
    }
    // Otherwise the next copy would be excused by the report of this one.
    told.clear();
  }

  // Ends the collecting, so that losses in other tests do not run into `told`.
  void TearDown() override { Losses::tellThrough(nullptr); }
  static bool hasPyramids(IUnknown* dataset) {
    VARIANT_BOOL present = VARIANT_FALSE;
    EXPECT_OK(query<IRasterPyramid>(dataset)->get_IsPresent(&present));
    return present != VARIANT_FALSE;
  }

  ComPtr<IWorkspace> geodatabase;
  std::map<bool, std::multiset<std::string>> sayings;  // of the foreign raster
  // Static, since the lambda in SetUp captures nothing; it outlives a test, which therefore clears
  // it first.
  static inline std::string told;
};

TEST_P(Copies, SayAllOrTellIt) {
  told.clear();
  ComPtr<IRasterDataset> source, saved;
  ComPtr<IDataset> copy;
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(fromUtf8(GetParam().name).c_str(),
                                                                      source.out()));
  const std::wstring ending = std::filesystem::path(GetParam().name).extension().wstring();
  // The same format, then TIFF, then HFA; the digits keep the names apart when the foreign raster
  // is itself a .tif or .img.
  for (const std::wstring& name :
       {L"copy" + ending, std::wstring(L"copy2.tif"), std::wstring(L"copy3.img")}) {
    ASSERT_OK(query<IDataset>(source)->Copy(name.c_str(), nullptr, copy.out()));
    expectAllSaid(query<IRasterDataset>(copy).get(), "copied as " + toUtf8(name), true);
    EXPECT_EQ(hasPyramids(copy.get()), hasPyramids(source.get())) << toUtf8(name);
  }
  ASSERT_OK(query<IDataset>(source)->Copy(L"inside", geodatabase.get(), copy.out()));
  EXPECT_EQ(hasPyramids(copy.get()), hasPyramids(source.get()));
  expectAllSaid(query<IRasterDataset>(copy).get(), "copied into a geodatabase", true);
  ComPtr<IRaster> raster;
  ASSERT_OK(source->CreateFullRaster(raster.out()));
  expectAllSaid(save(raster.get(), L"saved.tif", L"TIFF").get(), "saved", true);
  // A part of the cells, which stand for the same.
  ComPtr<IEnvelope> extent;
  ASSERT_OK(query<IRasterProps>(raster)->get_Extent(extent.out()));
  WKSEnvelope box = envelopeOf(extent.get());
  std::int32_t rows = 0;
  ASSERT_OK(query<IRasterProps>(raster)->get_Height(&rows));
  // Cuts the ten lowest rows off without changing the size of the cells: with 40 rows over 1200
  // units, YMin rises by 300, and the 30 rows left are still 30 units high. Extent and height have
  // to change together, else the cells would be stretched.
  box.YMin += (box.YMax - box.YMin) * 10 / rows;
  ASSERT_OK(query<IRasterProps>(raster)->put_Height(rows - 10));
  ASSERT_OK(query<IRasterProps>(raster)->putref_Extent(makeEnvelope(box).get()));
  expectAllSaid(save(raster.get(), L"part.tif", L"TIFF").get(), "a part", false);
}

INSTANTIATE_TEST_SUITE_P(OfForeignRasters, Copies, ::testing::ValuesIn(kForeign));

}  // namespace
}  // namespace qiro::test
