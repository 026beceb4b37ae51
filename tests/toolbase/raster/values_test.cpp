// Questions about raster outputs that need no file: cell sizes, extents, formats, NoData values, instances.
#include <array>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/outputs/rasters.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Gives raster helpers literal inputs and compares the answers with tables of expected values, so
// no raster has to be written. Parameters, environments and envelopes are built in memory, and
// results come back through a parameter, an out argument or the envelope passed in; boxOf and
// sizeIn make two of these comparable. A call that is expected to fail leaves an error behind,
// which pendingError takes up before the test goes on.
std::string boxOf(IEnvelope* extent) {
  const WKSEnvelope box = envelopeOf(extent);
  return narrow(String::formatted(L"%g %g %g %g", box.XMin, box.YMin, box.XMax, box.YMax).view());
}

double sizeIn(IArray* parameters, std::int32_t index) {
  ComPtr<IGPValue> value;
  GPFunctionBase::UnpackGPValue(parameters, index, value.out());
  return textOf(value).AsDouble();
}

// The expected defaults fit the larger of two quotients, the shorter side by 250 and the longer by
// 1000: max(0.08, 10) = 10 for 10000 by 20, max(10, 5) = 10 for 5000 by 2500. MAXOF leaves the
// choice to the extent, a number such as 30 overrides it, and an extent without width and height
// gives 0.
TEST(CellSizes, DefaultComesFromTheSettingOrTheExtent) {
  const struct {
    const wchar_t* extent;
    const wchar_t* setting;
    double size;
  } cases[] = {{L"0 0 10000 20", L"MAXOF", 10}, {L"0 0 5000 2500", L"MAXOF", 10},
               {L"0 0 300 0", L"MAXOF", 0.3},   {L"0 0 1 1", L"MAXOF", 0.004},
               {L"0 0 5000 2500", L"30", 30},   {L"7 7 7 7", L"MAXOF", 0}};
  for (const auto& test : cases) {
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"extent", L"GPExtent", valueOf(L"GPExtent", test.extent)),
         parameterOf(L"cell", L"analysis_cell_size", valueOf(L"analysis_cell_size", L""))});
    GetDefaultCellSize(parameters.get(), 0, 1, environments({{L"cellSize", test.setting}}).get());
    EXPECT_DOUBLE_EQ(sizeIn(parameters.get(), 1), test.size) << narrow(test.extent);
  }
}

TEST(CellSizes, TheUsersValueStays) {
  const auto cell = parameterOf(L"cell", L"analysis_cell_size", valueOf(L"analysis_cell_size", L"7"));
  // Both indexes lead to the same parameter, so reading index 1 shows whatever either call did to
  // it.
  const auto parameters = arrayOf<IGPParameter>({cell, cell});
  // Altered marks the value as the user's: neither the setting of 30 nor the cell of 30 by 20 may
  // replace the 7. Once the mark is taken back, the same UpdateCellSize writes 20, not 30.
  query<IGPParameterEdit>(cell)->put_Altered(VARIANT_TRUE);
  GetDefaultCellSize(parameters.get(), 0, 1, environments({{L"cellSize", L"30"}}).get());
  const auto size = create<IPnt>(CLSID_Pnt);
  size->SetCoords(30, 20);
  GPFunctionBase::UpdateCellSize(1, parameters.get(), nullptr, size.get(), nullptr, nullptr, nullptr);
  EXPECT_EQ(sizeIn(parameters.get(), 1), 7);
  query<IGPParameterEdit>(cell)->put_Altered(VARIANT_FALSE);
  GPFunctionBase::UpdateCellSize(1, parameters.get(), nullptr, size.get(), nullptr, nullptr, nullptr);
  EXPECT_EQ(sizeIn(parameters.get(), 1), 20);
}

TEST(Extents, MoveOutByHalfACell) {
  const auto extent = makeEnvelope({3, 4, 96, 57});
  // The mode works as two bits: 1 moves the lower left corner out, 2 the upper right one. Half of
  // the cell size 10 is 5, so 3 4 becomes -2 -1 and 96 57 becomes 101 62.
  const char* const expected[] = {"3 4 96 57", "-2 -1 96 57", "3 4 101 62", "-2 -1 101 62"};
  for (int mode = 0; mode < 4; ++mode) {
    double size = 0;
    ComPtr<IEnvelope> result;
    ASSERT_OK(GetCellsizeAndExtentBase(10, extent.get(), mode, environments().get(), &size, result.out()));
    EXPECT_EQ(boxOf(result.get()), expected[mode]);
    EXPECT_EQ(size, 10);
  }
  // A point has no cells to divide by.
  double size = 0;
  ComPtr<IEnvelope> none;
  EXPECT_EQ(GetCellsizeAndExtentBase(0, makeEnvelope({1, 1, 1, 1}).get(), 0, environments().get(), &size,
                                     none.out()),
            E_FAIL);
  pendingError();
}

TEST(Extents, HoldWholeCells) {
  const struct {
    WKSEnvelope extent;
    bool shift;
    HRESULT result;
    const char* box;
  } cases[] = {{{0, 0, 95, 42}, false, S_OK, "0 0 100 40"},
               {{5, 5, 5, 25}, false, S_OK, "5 5 15 25"},
               {{5, 5, 25, 25}, true, S_OK, "0 0 30 30"}};
  for (const auto& test : cases) {
    const auto extent = makeEnvelope(test.extent);
    EXPECT_EQ(SnapExtentToCell(extent.get(), {10, 10}, test.shift), test.result);
    EXPECT_EQ(boxOf(extent.get()), test.box);
  }
  EXPECT_EQ(SnapExtentToCell(nullptr, {10, 10}, false), E_POINTER);
  EXPECT_EQ(SnapExtentToCell(makeEnvelope({0, 0, 9, 9}).get(), {0, 0}, false), E_FAIL);
  pendingError();
}

TEST(OutputProperties, DescribeBandAndTable) {
  const auto describe = [](qiroFieldType type) {
    const auto element = create<IDERasterDataset>(CLSID_DERasterDataset);
    SetRasterOutputProperties(element.get(), makeEnvelope({0, 0, 1000, 500}).get(), 30, type, L"name");
    ComPtr<IArray> bands;
    query<IDataElement>(element)->get_Children(bands.out());
    return elementAt<IDERasterBand>(bands.get(), 0);
  };
  const auto text = describe(qiroFieldTypeString), real = describe(qiroFieldTypeDouble);
  std::int32_t columns = 0, rows = 0, kind = 0, fieldCount = 0;
  text->get_Width(&columns), text->get_Height(&rows), text->get_TableKind(&kind);
  // Sides are divided by the cell size and rounded to the nearest count: 1000 / 30 is 33.3 and
  // gives 33, 500 / 30 is 16.7 and gives 17.
  EXPECT_EQ(columns, 33);
  EXPECT_EQ(rows, 17);
  EXPECT_EQ(kind, 1);
  ComPtr<IFields> fields, none;
  query<IDETable>(text)->get_Fields(fields.out());
  fields->get_FieldCount(&fieldCount);
  EXPECT_EQ(fieldCount, 3);
  real->get_TableKind(&kind);
  query<IDETable>(real)->get_Fields(none.out());
  EXPECT_EQ(kind, 99);
  EXPECT_FALSE(none);
}

TEST(Formats, FollowFromPaths) {
  // Case does not matter, and a path without an extension gives GRID, as .jpeg does too. A web
  // address is judged by its scheme first, or y.tif would come out as TIFF.
  const std::pair<const wchar_t*, const char*> cases[] = {
      {L"/d/out", "GRID"},     {L"/d/a.TIF", "TIFF"},    {L"/d/a.dt1", "DTED"},
      {L"/d/a.toc", "RPFTOC"}, {L"/d/a.cache", "CACHE"}, {L"HTTPS://x/y.tif", "CACHE"},
      {L"/d/a.jpeg", "GRID"},  {L"/d/a.dat", "ENVI"}};
  for (const auto& [path, expected] : cases) {
    BString format;
    ASSERT_OK(GPFunctionBase::DeriveRasterFormat(path, format.out()));
    EXPECT_EQ(narrow(format.view()), expected) << narrow(path);
  }
}

TEST(Formats, StayWhereTheUserChoseOne) {
  // A chosen format is not simply final: TIFF stays for a bare name, .img and .toc, but .png and a
  // web address replace it. With nothing chosen the path alone decides.
  const struct {
    const wchar_t* chosen;
    const wchar_t* path;
    const wchar_t* expected;
  } cases[] = {
      {L"TIFF", L"a.img", L"TIFF"},       {L"", L"a.img", L"IMAGINE Image"}, {L"", L"out", L"GRID"},
      {L"TIFF", L"out", L"TIFF"},         {L"TIFF", L"a.toc", L"TIFF"},      {L"TIFF", L"a.png", L"PNG"},
      {L"TIFF", L"http://x/y", L"CACHE"}, {L"", L"a.data", L"ENVI"}};
  for (const auto& test : cases) {
    const auto parameters =
        arrayOf<IGPParameter>({parameterOf(L"format", L"GPString", valueOf(L"GPString", test.chosen))});
    ASSERT_OK(GPFunctionBase::UpdateRasterFormat(test.path, parameters.get(), 0));
    BString format;
    GPFunctionBase::GetBSTRValue(parameters.get(), 0, format.out());
    EXPECT_STREQ(format.c_str(), test.expected) << narrow(test.path);
  }
}

TEST(Formats, TellWhatTheyStore) {
  // A type that the format cannot hold is either widened, as S8 to S16 in TIFF and U1 to U8 in
  // GRID, or refused, which PixelUnknown stands for. Bands and colors can lead to a refusal too,
  // as for GIF and JPEG.
  const struct {
    const wchar_t* format;
    rstPixelType type, stored;
    std::int32_t bands = 1;
    VARIANT_BOOL colors = VARIANT_FALSE;
  } cases[] = {{L"TIFF", PixelS8, PixelS16},
               {L"TIFF", PixelU1, PixelU1},
               {L"GRID", PixelU1, PixelU8},
               {L"PNG", PixelU16, PixelU16},
               {L"PNG", PixelF32, PixelUnknown},
               {L"GIF", PixelU8, PixelUnknown, 3},
               {L"JPEG", PixelU8, PixelUnknown, 1, VARIANT_TRUE},
               {L"DTED", PixelS16, PixelS16},
               {L"BSQ", PixelF64, PixelF64},
               {L"RPFTOC", PixelU8, PixelUnknown}};
  for (const auto& test : cases) {
    rstPixelType stored = PixelUnknown;
    GPFunctionBase::CanCreateCopyAs(L"x", test.format, test.type, test.bands, test.colors, stored);
    EXPECT_EQ(stored, test.stored) << narrow(test.format);
  }
}

TEST(StorageSettings, ComeFromTheEnvironments) {
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  ASSERT_OK(GPFunctionBase::ApplyRasterGDBEnvironmentToRasterStorageDef(
      environments({{L"tileSize", L"256 128"},
                    {L"compression", L"LERC 0.001"},
                    {L"pyramid", L"PYRAMIDS 3 CUBIC DEFAULT 75 NO_SKIP"}})
          .get(),
      storage.get()));
  std::int32_t width = 0, compression = 0, quality = 0, levels = 0;
  rstResamplingTypes resampling = RSP_NearestNeighbor;
  BString options;
  storage->get_TileWidth(&width), storage->get_CompressionType(&compression);
  storage->get_CompressionQuality(&quality), storage->get_PyramidLevel(&levels);
  storage->get_PyramidResampling(&resampling), storage->get_CreationOptions(options.out());
  EXPECT_EQ(width, 256);
  EXPECT_EQ(compression, 12);
  // The quality for LERC is the reciprocal of the tolerance, 1 / 0.001 = 1000, while the creation
  // options keep the tolerance itself.
  EXPECT_EQ(quality, 1000);
  EXPECT_EQ(levels, 3);
  EXPECT_EQ(resampling, RSP_CubicConvolution);
  EXPECT_STREQ(options.c_str(), L"OPTIONS=LERC_PREC=0.001");
  // As coarse as can be told.
  GPFunctionBase::ApplyRasterGDBEnvironmentToRasterStorageDef(
      environments({{L"compression", L"LERC 5000"}}).get(), storage.get());
  storage->get_CompressionQuality(&quality);
  // 1 / 5000 is below 1 and no whole number above 0 can hold it, so the largest 32-bit value is
  // expected instead.
  EXPECT_EQ(quality, 2147483647);

  storage->put_CompressionType(qiroCompressionJPEG);
  EXPECT_EQ(GPFunctionBase::TestRasterGDBCompression(storage.get(), PixelS8), E_FAIL);
  EXPECT_NE(pendingError().find("Wrong type of compression."), std::string::npos);
  storage->put_CompressionType(qiroCompressionJPEG2000);
  EXPECT_OK(GPFunctionBase::TestRasterGDBCompression(storage.get(), PixelS16));
}

// Candidates are the ends of the type's range, the lower one first: -127 to 0 in S8 leaves both
// free and gets -128, 0 to 254 in U8 leaves only 255. For U32 the upper candidate is 2147483647,
// so 0 to 3e9 covers both and there is no value. U2 gets none even for 0 to 1.
TEST(NoDataValues, LieOutsideTheRange) {
  const struct {
    rstPixelType type;
    double smallest, largest;
    std::optional<double> value;
  } cases[] = {{PixelU8, 0, 255, std::nullopt},
               {PixelU8, 0, 254, 255},
               {PixelU8, 1, 255, 0},
               {PixelS8, -127, 0, -128},
               {PixelS16, -32768, 5, 32767},
               {PixelU32, 0, 9, 2147483647},
               {PixelU32, 0, 3e9, std::nullopt},
               {PixelS32, -2147483648.0, 2147483646, 2147483647},
               {PixelU2, 0, 1, std::nullopt},
               {PixelF64, 0, 1, -1.7976931348623157e308}};
  for (const auto& test : cases) {
    Variant value;
    EXPECT_EQ(NoDataValue(test.type, test.smallest, test.largest, value.out()), test.value.has_value());
    if (test.value) {
      EXPECT_EQ(value.number(), *test.value) << test.type;
    }
  }
  Variant value;
  // With true as the first argument 0 to 255 goes to S16, whose lowest value is free; U8 would
  // have none left, as the first row above shows.
  EXPECT_EQ(PixelTypeAndNoDataValue(true, 0, 255, value.out()), PixelS16);
  EXPECT_EQ(value.number(), -32768);
  EXPECT_EQ(PixelTypeAndNoDataValue(false, 0, 1, value.out()), PixelF32);
  EXPECT_EQ(GPFunctionBase::ParseIgnoreValueList(L"0;255"), Variant::array(std::array{0, 255}.data(), 2));
}

TEST(Instances, ComeFromTheFactor) {
  const auto processors = static_cast<std::int32_t>(std::thread::hardware_concurrency());
  // Fractions are rounded to the nearest count. The last row does so in whole numbers: with 5
  // processors 150% is 7.5, and (15 + 1) / 2 gives 8.
  const std::pair<const wchar_t*, std::int32_t> cases[] = {
      {L"", 0},    {L"0.5", 1},           {L"2.49", 2},
      {L" 3 ", 3}, {L"100%", processors}, {L"150%", (processors * 3 + 1) / 2}};
  for (const auto& [factor, count] : cases) {
    EXPECT_EQ(GPFunctionBase::GetNumberOfInstances(
                  environments({{L"parallelProcessingFactor", factor}}).get(), L"0", nullptr, nullptr),
              count)
        << narrow(factor);
  }
  for (const wchar_t* const wrong : {L"many", L"-1"}) {
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    // Without environments the second argument supplies the factor. Text that is no number and a
    // negative number both give -1 and a message that repeats them.
    EXPECT_EQ(GPFunctionBase::GetNumberOfInstances(nullptr, wrong, messages.get(), nullptr), -1);
    EXPECT_TRUE(summaryOf(messages.get(), 0).StartsWithNoCase((L"100/1490 " + std::wstring(wrong)).c_str()));
  }
}

}  // namespace
}  // namespace qiro::test
