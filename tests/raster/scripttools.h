// The sample raster tools as scripts call them, in a folder of rasters.
#pragma once

#include "platform/gp/scriptobject.h"
#include "platform/raster/rasterutil.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {

class RasterTools : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
  }
  HRESULT tool(const wchar_t* name, std::initializer_list<Variant> values) {
    Variant result;
    const HRESULT hr = gp.call(name, values, result);
    gp.call(L"GetMessages", {}, result);
    messages = toUtf8(result.text().view());
    return hr;
  }
  std::vector<double> cellsOf(const char* name) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    EXPECT_EQ(RasterUtil::OpenRasterDataset(fromUtf8(file(name)).c_str(), dataset.out()), S_OK);
    if (!dataset) return {};
    dataset->CreateFullRaster(raster.out());
    return numbersOf(raster.get());
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::string messages;
};

}  // namespace qiro::test
