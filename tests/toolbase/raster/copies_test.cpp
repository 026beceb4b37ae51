// Rasters made at paths: empty ones of a size or of another raster's shape, and complete copies.
#include <filesystem>

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/rasterutil.h"
#include "qiro/outputs/rasters.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// The tests expect this where a dataset already has the name. It differs from the E_FAIL of other
// failures.
constexpr HRESULT kExists = detail::code(0x80040303);

// A missing dataset gives \"none\", so a comparison fails with a readable text instead of a crash.
// Eight digits show northings of seven digits in full.
std::string extentOf(const ComPtr<IRasterDataset>& dataset) {
  ComPtr<IEnvelope> extent;
  if (!dataset || FAILED(query<IGeoDataset>(dataset)->get_Extent(extent.out()))) return "none";
  const WKSEnvelope box = envelopeOf(extent.get());
  return narrow(String::formatted(L"%.8g %.8g %.8g %.8g", box.XMin, box.YMin, box.XMax, box.YMax).view());
}

// The cells of another raster times two.
struct Doubled final : raster::CellSource {
  explicit Doubled(std::shared_ptr<raster::CellSource> cells) : source(std::move(cells)) {}
  const raster::Layout& layout() const override { return source->layout(); }
  // The source fills the buffer first and the cells are then doubled in place. The buffer is taken
  // for 16 bit signed numbers without asking the layout, so only sources of that type may be
  // wrapped.
  void read(std::int32_t band, const raster::Window& window, void* cells) override {
    source->read(band, window, cells);
    auto* const numbers = static_cast<std::int16_t*>(cells);
    for (std::size_t at = 0; at < window.cells(); ++at)
      numbers[at] = static_cast<std::int16_t>(numbers[at] * 2);
  }
  std::shared_ptr<raster::CellSource> source;
};

class RasterCopies : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    utilities = create<IGPUtilities>(CLSID_GPUtilities);
  }
  // Names in in_memory/ are complete paths already. All others are put into the folder of the
  // test.
  std::wstring pathOf(std::wstring_view name) const {
    return name.starts_with(L"in_memory/") ? std::wstring(name) : folder.file(std::wstring(name).c_str());
  }
  // This makes a dataset of the raster's shape without its cells, which fillRaster has to add. The
  // function convert below copies both at once.
  HRESULT createLike(IRaster* raster, const wchar_t* name, ComPtr<IRasterDataset>& made,
                     const wchar_t* format = nullptr, bool expandColors = false) {
    return GPFunctionBase::CreateRasterDatasetFromRaster(utilities.get(), pathOf(name).c_str(), raster, L"",
                                                         false, expandColors, environments().get(),
                                                         made.out(), false, format, nullptr);
  }
  HRESULT convert(IRaster* raster, const wchar_t* name, ComPtr<IRasterDataset>& made,
                  std::initializer_list<std::pair<const wchar_t*, const wchar_t*>> settings = {}) {
    return GPFunctionBase::ConvertRasterDatasetToRasterDataset(utilities.get(), pathOf(name).c_str(), raster,
                                                               environments(settings).get(), L"", made.out(),
                                                               -1, nullptr, nullptr, nullptr);
  }
  // The result is -1 when the band, its statistics or their maximum is missing, so the tests read
  // -1 as \"no statistics\". This works only with bands whose real maximum is another number.
  static double maximumOf(const ComPtr<IRasterDataset>& dataset, std::int32_t index) {
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    double maximum = -1;
    query<IRasterBandCollection>(dataset)->Item(index, band.out());
    if (band && SUCCEEDED(band->get_Statistics(statistics.out())) && statistics)
      statistics->get_Maximum(&maximum);
    return maximum;
  }

  ComPtr<IGPUtilities> utilities;
};

// The origin is the lower left corner in all formats and places.
TEST_F(RasterCopies, AreMadeEmptyWhereTheyAreWanted) {
  const auto origin = makePoint(500000, 5398800);
  std::filesystem::create_directory(folder.path() / "a.gdb");  // takes nobody's name
  // The names on disk differ only in their endings, and each raster is made while the earlier ones
  // are still there. None of them may count as taken because of another.
  for (const wchar_t* const name : {L"a.tif", L"a", L"a.img", L"a.png", L"a.crf", L"in_memory/a",
                                    L"in_memory/a.crf", L"in_memory/a.png"}) {
    ComPtr<IRasterDataset> dataset, none;
    rstPixelType type = PixelUnknown;
    const auto make = [&](ComPtr<IRasterDataset>& made) {
      return GPFunctionBase::CreateRasterDatasetFromStringEx(
          utilities.get(), pathOf(name).c_str(), 30, L"16_BIT_UNSIGNED", spatialReferenceOf(32633).get(), 1,
          environments().get(), &type, made.out(), origin.get(), 40, 60);
    };
    ASSERT_OK(make(dataset)) << narrow(name);
    // The last two arguments of the call are rows and columns: 60 columns of 30 reach from 500000
    // to 501800, and 40 rows from 5398800 to 5400000. Swapped, they would give 501200 and 5400600.
    EXPECT_EQ(extentOf(dataset), "500000 5398800 501800 5400000") << narrow(name);
    EXPECT_EQ(type, PixelU16);
    EXPECT_EQ(make(none), kExists) << narrow(name);
    // What is made in memory is not in the folder of the test, so it is deleted one by one.
    if (std::wstring_view(name).starts_with(L"in_memory")) {
      EXPECT_OK(query<IDataset>(dataset)->Delete());
    }
  }
}

TEST_F(RasterCopies, TakeTheShapeOfARasterAndNoPlaceOfAnother) {
  const auto heights = relief({.type = PixelU8, .noData = std::nullopt});
  save(heights.get(), L"a.img", L"IMAGINE Image");
  ComPtr<IRasterDataset> made;
  // In this format the name \"a\" means a.img, which is there already. The call must refuse it and
  // leave the 60 * 40 = 2400 cells of the old file as they are.
  EXPECT_EQ(createLike(relief({.columns = 3}).get(), L"a", made, L"IMAGINE Image"), kExists);
  EXPECT_EQ(numbersOf(open(L"a.img").get()).size(), 2400u);
  for (const wchar_t* const name : {L"b.tif", L"b.png", L"b.crf", L"in_memory/b"}) {
    ASSERT_OK(createLike(heights.get(), name, made));
    EXPECT_EQ(extentOf(made), "500000 5398800 501800 5400000") << narrow(name);
    ASSERT_OK(fillRaster(heights.get(), made.get(), 1, nullptr));
    ComPtr<IRaster> filled;
    ASSERT_OK(made->CreateFullRaster(filled.out()));
    EXPECT_EQ(numbersOf(filled.get()), numbersOf(heights.get())) << narrow(name);
  }
  // After the loop made is the last raster, the one in memory.
  ASSERT_OK(query<IDataset>(made)->Delete());
}

// Statistics go along with the cells that they are of, and with no others.
TEST_F(RasterCopies, KeepTheStatisticsOfEqualCells) {
  save(relief().get(), L"heights.tif", L"TIFF");
  // The first band is written three times, and -scale_2 turns all cells of the second into -9999,
  // so that one band has nothing to count.
  run("gdal_translate -q -b 1 -b 1 -b 1 -scale_2 0 1 -9999 -9999 " + file("heights.tif") + " " +
      file("bands.tif"));
  // With -stats the numbers are worked out and kept with the file. Without this step the source
  // would have none to hand on.
  run("gdalinfo -stats " + file("bands.tif"));
  const auto bands = open(L"bands.tif");
  ComPtr<IRasterDataset> source, copy, doubled;
  ASSERT_OK(bands->get_RasterDataset(source.out()));
  ASSERT_EQ(maximumOf(source, 1), -1);  // all of its cells are missing
  ASSERT_OK(convert(bands.get(), L"copy.tif", copy, {{L"pyramid", L"NONE"}}));
  // Band 1 compares -1 with -1: a band without statistics must not get those of its neighbor.
  for (std::int32_t band = 0; band < 3; ++band) EXPECT_EQ(maximumOf(copy, band), maximumOf(source, band));

  // The new raster takes its properties from bands but its cells from Doubled. Statistics copied
  // along with the properties would be wrong by half, so none are expected.
  const auto twice = rasterOf(std::make_shared<Doubled>(cellsOf(bands.get())), bands.get());
  ASSERT_OK(convert(twice.get(), L"doubled.tif", doubled, {{L"pyramid", L"NONE"}}));
  EXPECT_EQ(maximumOf(doubled, 0), -1);
}

// JPEG is asked about the cells that the format stores: bits are bytes in some.
TEST_F(RasterCopies, AreRefusedWhereJpegCannotHoldThem) {
  // One bit cells pass in the grid, which stores them as bytes, and fail in TIFF, which keeps them
  // as bits. Two bands and floating point numbers are refused as well.
  const struct {
    const wchar_t* name;
    rstPixelType type;
    std::int32_t bands;
    bool fits;
  } cases[] = {{L"a.tif", PixelU8, 3, true},
               {L"a", PixelU1, 1, true},
               {L"a.tif", PixelU1, 1, false},
               {L"a.tif", PixelU8, 2, false},
               {L"a.tif", PixelF32, 1, false}};
  for (const auto& test : cases) {
    ComPtr<IRasterDataset> made;
    const auto raster = relief({.bands = test.bands, .type = test.type, .noData = std::nullopt});
    EXPECT_EQ(SUCCEEDED(convert(raster.get(), test.name, made, {{L"compression", L"JPEG 80"}})), test.fits)
        << test.type << " " << test.bands;
    // The message must be there exactly when the case fails, so a refusal for some other reason
    // does not pass for this one.
    EXPECT_EQ(pendingError().find("JPEG compression") != std::string::npos, !test.fits);
  }
}

TEST_F(RasterCopies, TellTheirNameFormatAndWorkspace) {
  const struct {
    const wchar_t* name;
    const wchar_t* format;
    HRESULT result;
  } cases[] = {{L"a.tif", L"TIFF", S_OK},
               {L"a", L"GRID", S_OK},
               {L"a.img", L"IMAGINE Image", S_OK},
               {L"a.png", L"GRID", E_FAIL},
               {L"none.tif", L"", E_FAIL}};
  for (const auto& test : cases) {
    const auto element = create<IDEGeoDataset>(CLSID_DERasterDataset);
    ComPtr<IRasterDataset> made;
    ComPtr<IWorkspace> place;
    BString name, format;
    // A case without a format makes no raster first, so its path leads to nothing.
    if (*test.format) {
      ASSERT_OK(convert(relief({.type = PixelU8, .noData = std::nullopt}).get(), test.name, made));
    }
    query<IDataElement>(element)->put_CatalogPath(pathOf(test.name).c_str());
    EXPECT_EQ(GetRasterFileInfo(element.get(), utilities.get(), name, format, place.out()), test.result)
        << narrow(test.name);
    // The name comes back in every case, even where the call fails. The workspace is given
    // wherever a raster was made, also for a.png, whose result is E_FAIL.
    EXPECT_STREQ(name.c_str(), test.name);
    EXPECT_EQ(format.view(), test.format);
    EXPECT_EQ(place != nullptr, *test.format != 0);
  }
}

}  // namespace
}  // namespace qiro::test
