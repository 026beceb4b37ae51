// The exported class: what its drivers refuse, and what a staged service is given.
#include "qiro/consolidation/consolidateprojectclass.h"

#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

// Each test gets a fresh driver object and three empty arrays. The tests call one entry of the
// driver, then check both the HRESULT and what lies in the package folder, since a refusal must
// leave nothing behind.
class Drivers : public Packing {
 protected:
  // This overload throws if the folder itself is gone, so a driver that deleted it would fail the
  // test too.
  bool isEmpty() const { return std::filesystem::is_empty(package); }
  HRESULT stage(const std::wstring& source, IPropertySet* service) {
    return packing.StageImageService(source.c_str(), true, true, package.wstring().c_str(), L"", nullptr,
                                     static_cast<qiroTellixVersion>(5), service, sources.out(), staged.out(),
                                     kept.out());
  }
  ConsolidateProjectClass packing;
  ComPtr<IArray> sources, staged, kept;
};

TEST_F(Drivers, RefuseWhatIsMissingBeforeAnyFolderIsMade) {
  const String place = package.wstring();
  EXPECT_EQ(packing.ConsolidateLayers(nullptr, true, true, place, nullptr, false, false, false, false, L"",
                                      false, nullptr, nullptr),
            E_POINTER);
  EXPECT_EQ(packing.ConsolidateMap(L"/none.mxd", true, true, place, nullptr, false, false, true, true, false,
                                   false, false, L"olm", nullptr, nullptr, nullptr),
            STG_E_FILENOTFOUND);
  EXPECT_EQ(pendingError(), "The map document '/none.mxd' cannot be used: there is no such file.");
  // Here the property set is there and the raster is not; two lines on it is the other way round,
  // so each refusal has one cause.
  EXPECT_EQ(stage(path(L"nothing"), create<IPropertySet>(CLSID_PropertySet).get()), STG_E_FILENOTFOUND);
  createPoints(L"points", 1);
  EXPECT_EQ(stage(path(L"points"), nullptr), E_INVALIDARG);
  // Checked once at the end, this covers all the refused calls above.
  EXPECT_TRUE(isEmpty());
}

TEST_F(Drivers, StopAtOnceWhenCancelled) {
  createPoints(L"points", 1);
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  // Cancelling before the call keeps the outcome free of timing: the driver has to notice it
  // before it writes.
  ASSERT_OK(cancel->Cancel());
  EXPECT_EQ(
      packing.ConsolidateFolder((folder.path() / "city.gdb").wstring().c_str(), false,
                                package.wstring().c_str(), nullptr, false, false, L"", nullptr, cancel.get()),
      E_ABORT);
  EXPECT_TRUE(isEmpty());
}

TEST_F(Drivers, StageTheRasterOfAnImageService) {
  std::filesystem::copy(sampleData("elevation.tif"), folder.path() / "elevation.tif");
  const auto service = create<IPropertySet>(CLSID_PropertySet);
  ASSERT_OK(stage(folder.file(L"elevation.tif"), service.get()));
  // With the source gone, the staged name can only open if it leads to the copy.
  std::filesystem::remove(folder.path() / "elevation.tif");
  EXPECT_EQ(countOf(sources.get()), 1);
  EXPECT_EQ(countOf(kept.get()), 0);
  const auto copy = elementAt<IName>(staged.get(), 0);
  ComPtr<IUnknown> raster;
  ASSERT_TRUE(copy);
  EXPECT_OK(copy->Open(raster.out()));
  EXPECT_TRUE(catalogPathOf(copy.get()).StartsWith((package / "cd").wstring()));
  // The find command prints nothing without a match, so any output means that the file lies
  // somewhere below the package.
  EXPECT_NE(run("find '" + package.string() + "' -name auxfilesinfo.xml"), "");
}

}  // namespace
}  // namespace qiro::test
