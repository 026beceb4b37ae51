// Image services with what they use beside their raster.
#include <fstream>

#include "platform/xml/serializer.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Stages an image service whose settings name an elevation raster, a web image and three type
// files, then reads back the record that tells where each file went.
TEST_F(Packing, ImageServicesBringTheirFiles) {
  ComPtr<IRasterDataset> saved;
  for (const wchar_t* const name : {L"image", L"heights"})
    ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(name, workspace.get(), L"", nullptr, saved.out()));
  // The last raster saved is released before staging reads the workspace.
  saved.reset();
  for (const char* const place : {"a/conf", "b/conf"}) {
    fs::create_directories(folder.path() / place);
    // Each file holds the name of its own folder, so that the copies can be told apart later
    // although both are called types.xml.
    std::ofstream(folder.path() / place / "types.xml") << place;
  }
  const auto service = create<IPropertySet>(CLSID_PropertySet);
  const auto set = [&](const wchar_t* name, const std::wstring& value) {
    service->SetProperty(name, Variant(std::wstring_view(value)));
  };
  set(L"DEM", path(L"heights"));
  set(L"ReferenceImage", L"https://example.org/image");
  set(L"RasterTypes", folder.file(L"a/conf/types.xml") + L", " + folder.file(L"b/conf/../conf/types.xml") +
                          L"," + folder.file(L"missing.xml"));
  ComPtr<IArray> sources, staged, kept;
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.StageImageService(path(L"image").c_str(), true, true, package.wstring(), L"", nullptr,
                                      static_cast<qiroTellixVersion>(5), service.get(), sources.out(),
                                      staged.out(), kept.out()));
  std::int32_t count = 0;
  ASSERT_OK(staged->get_Count(&count));
  // The image and its DEM. The reference image is a web address and is not staged.
  EXPECT_EQ(count, 2);

  std::string record, first, second;
  const fs::path files = package / "auxconfigfiles";
  ASSERT_TRUE(readFile((files / "auxfilesinfo.xml").wstring(), record));
  EXPECT_TRUE(readFile((files / "conf/types.xml").wstring(), first));
  EXPECT_TRUE(readFile((files / "conf1/types.xml").wstring(), second));
  // Both sources are in a folder called conf. The second copy goes to conf1 instead of replacing
  // the first, and the joined contents prove which is which.
  EXPECT_EQ(first + second, "a/confb/conf");
  ComPtr<IUnknown> read;
  ASSERT_OK(objectFromXmlBytes(record, read.out()));
  const auto valueOf = [&](const std::wstring& name) {
    Variant value;
    query<IPropertySet>(read)->GetProperty(name.c_str(), value.out());
    return narrow(value.text().view());
  };
  // The key is the path just as the setting wrote it, ".." included, and the value is relative to
  // auxconfigfiles with a backslash. A file that does not exist keeps its own path as its value.
  EXPECT_EQ(valueOf(folder.file(L"a/conf/types.xml")), "conf\\types.xml");
  EXPECT_EQ(valueOf(folder.file(L"b/conf/../conf/types.xml")), "conf1\\types.xml");
  EXPECT_EQ(valueOf(folder.file(L"missing.xml")), narrow(folder.file(L"missing.xml")));
  EXPECT_EQ(valueOf(L"StagedLocation"), package.string());
  EXPECT_EQ(valueOf(L"SDHasSRC") + valueOf(L"SDHasDEM") + valueOf(L"SDHasRefIMG"), "truetruefalse");
  // Looks at the raw bytes, because the property set read back does not show this name.
  EXPECT_NE(record.find("AuxFilesInfo"), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
