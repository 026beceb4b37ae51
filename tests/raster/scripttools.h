// The sample raster tools as scripts call them, in a folder of rasters.
#pragma once

#include "platform/gp/scriptobject.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/numbers.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {

// Runs tools through the late-bound geoprocessor, as a script would. Relative names lead into the
// test's own folder, and outputs may replace each other there. Tests call tool(), look at messages
// if it fails, and read the saved cells with cellsOf().
class RasterTools : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
  }
  // The messages are fetched by a second call right after the run, so they belong to the latest
  // tool; the result of the run itself is what is returned.
  HRESULT tool(const wchar_t* name, std::initializer_list<Variant> values) {
    Variant result;
    const HRESULT hr = gp.call(name, values, result);
    gp.call(L"GetMessages", {}, result);
    messages = toUtf8(result.text().view());
    return hr;
  }
  // Opens the file anew each time, so that it sees what was saved. A raster that cannot be opened
  // fails the test and gives no cells.
  std::vector<double> cellsOf(const char* name, std::int32_t band = 0) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    EXPECT_EQ(RasterUtil::OpenRasterDataset(fromUtf8(file(name)).c_str(), dataset.out()), S_OK);
    if (!dataset) return {};
    dataset->CreateFullRaster(raster.out());
    return numbersOf(raster.get(), band);
  }

  // Words for gdalwarp that put its result into the cells of a raster.
  std::string onCellsOf(const wchar_t* name) {
    // Indexed by the pixel type, so the order has to follow that enumeration.
    constexpr const char* kTypes[] = {"Byte",  "Byte",   "Byte",  "Byte",    "Int16",  "UInt16",
                                      "Int16", "UInt32", "Int32", "Float32", "Float64"};
    const auto properties = query<IRasterProps>(open(name));
    ComPtr<IEnvelope> extent;
    Variant noData;
    std::int32_t columns = 0, rows = 0;
    rstPixelType type = PixelUnknown;
    properties->get_Extent(extent.out()), properties->get_NoDataValue(noData.out());
    properties->get_Width(&columns), properties->get_Height(&rows), properties->get_PixelType(&type);
    const WKSEnvelope box = envelopeOf(extent.get());
    char words[300];
    // Seventeen digits carry a double through text without loss, which keeps the cells exactly
    // aligned.
    std::snprintf(words, sizeof words, " -te %.17g %.17g %.17g %.17g -ts %d %d -ot %s ", box.XMin, box.YMin,
                  box.XMax, box.YMax, columns, rows, kTypes[type]);
    return noData.isEmpty() ? words
                            : words + ("-dstnodata " + toUtf8(ToString(noData.number()).view())) + " ";
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::string messages;
};

}  // namespace qiro::test
