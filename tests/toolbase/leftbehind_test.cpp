// Data that is damaged, or gone but for what lay beside it: new data takes its place as if it were whole. GDAL's tools judge.
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspacefactories.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

std::string in(const TemporaryFolder& folder, const std::string& command) {
  return run("cd '" + folder.path().string() + "' && " + command);
}

struct Data {
  const char* name;
  const wchar_t* file;
  DataKind kind;
  int size;
  const char* leave;  // what lies beside it by and by, and that somebody deletes it
  const char* look;   // what others see
};
void PrintTo(const Data& data, std::ostream* stream) { *stream << data.name; }
constexpr char
    kBesideShapes[] =
        "for part in qix sbn sbx idm ind shp.xml dbf.xml; do echo '<old/>' > current.$part; done; "
        "echo 1252 > current.cpg; echo 'LOCAL_CS[\"elsewhere\"]' > current.prj; rm -f current.shp "
        "current.shx current.dbf",
    kBesideRaster[] =
        "gdaladdo -q -ro current.tif 2 && gdalinfo -stats current.tif >/dev/null && "
        "gdal_translate -q -ot Byte -mo INTERNAL_MASK_FLAGS_1=2 current.tif mask.tif && "
        "mv mask.tif current.tif.msk && rm -f mask.tif.aux.xml && echo '<old/>' > current.tif.xml && "
        "printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' | tee current.tfw > current.wld && rm current.tif";
const Data kData[] = {
    {"shapefile", L"current.shp", DataKind::features, 3, kBesideShapes,
     "ls -A && ogrinfo -al -ro current.shp"},
    {"table", L"current.dbf", DataKind::table, 3, kBesideShapes, "ls -A && ogrinfo -al -ro current.dbf"},
    {"raster", L"current.tif", DataKind::raster, 600, kBesideRaster, "ls -A && gdalinfo current.tif"}};

class LeftBehind : public ::testing::TestWithParam<Data> {
 protected:
  static Place at(const TemporaryFolder& folder, const std::wstring& name = GetParam().file) {
    return Place::at(folder.file(name).c_str(), L"", GetParam().kind);
  }
  static void write(const TemporaryFolder& folder) {
    writeSized(at(folder), GetParam().kind, GetParam().size);
  }
  static void replace(const TemporaryFolder& folder) {
    replaceSized(at(folder), GetParam().kind, GetParam().size);
  }
  static void rename(const TemporaryFolder& folder) {
    const Data& data = GetParam();
    const std::wstring other = L"next" + std::wstring(data.file).substr(7);
    writeSized(at(folder, other), data.kind, data.size);
    EXPECT_OK(query<IDataset>(at(folder, other).open())->Rename(data.file));
  }
  static std::string seenIn(const TemporaryFolder& folder) { return in(folder, GetParam().look); }
};
INSTANTIATE_TEST_SUITE_P(Kinds, LeftBehind, ::testing::ValuesIn(kData),
                         [](const auto& data) { return data.param.name; });

TEST_P(LeftBehind, DoesNotCountForTheNextDataOfItsName) {
  const TemporaryFolder clean;
  write(clean);
  const std::string wanted = seenIn(clean);
  for (const auto make : {&write, &replace, &rename}) {
    const TemporaryFolder folder;
    write(folder);
    in(folder, GetParam().leave);
    make(folder);
    EXPECT_EQ(seenIn(folder), wanted);
  }
}

TEST_P(LeftBehind, IsBackWhenItsRunFails) {
  const TemporaryFolder folder;
  write(folder);
  in(folder, GetParam().leave);
  const std::string before = in(folder, "cksum *");
  for (const HRESULT result : {E_FAIL, S_OK}) {
    ReplacedOutputs run(true);
    replace(folder);
    EXPECT_EQ(run.finish(result, nullptr), result);
    if (FAILED(result)) {
      EXPECT_EQ(in(folder, "cksum *"), before);
    }
  }
  const TemporaryFolder clean;
  write(clean);
  EXPECT_EQ(seenIn(folder), seenIn(clean));
}

// Nobody knows all that may be called so.
TEST_P(LeftBehind, StaysWhereItMayBelongToOthers) {
  const TemporaryFolder clean, folder;
  write(clean);
  in(folder,
     "for part in dwg wld clr sbn; do printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' > current.$part; done");
  const std::string others = "cksum current.dwg current.wld current.clr", before = in(folder, others);
  write(folder);
  EXPECT_EQ(in(folder, others), before);
  const std::string place = "gdalinfo current.tif 2>&1 | grep -A1 Origin || true";
  EXPECT_EQ(in(folder, place), in(clean, place));
}

// "sheet.wld" says where "sheet.jpg" lies, and would say it of "sheet.png", too.
TEST(WorldFiles, OfOtherPicturesStayAndMoveNoNewOne) {
  const auto picture = relief({.type = PixelU8, .noData = {}});
  const auto save = [&](const TemporaryFolder& folder, const wchar_t* name, const wchar_t* format) {
    ComPtr<IWorkspace> workspace;
    ComPtr<IRasterDataset> saved;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
    EXPECT_OK(query<IRasterSaveAs>(picture)->SaveAs(name, workspace.get(), format, nullptr, saved.out()));
  };
  const struct {
    const wchar_t *name, *format;
  } kPictures[] = {
      {L"sheet.png", L"PNG"}, {L"sheet.bmp", L"BMP"}, {L"sheet.gif", L"GIF"}, {L"sheet.tif", L"TIFF"}};
  for (const auto& [name, format] : kPictures) {
    SCOPED_TRACE(toUtf8(name));
    const std::string look = "gdalinfo " + toUtf8(name) + " | grep -A1 Origin";
    const TemporaryFolder alone, shared;
    save(alone, name, format);
    save(shared, L"sheet.jpg", L"JPEG");
    in(shared, "rm sheet.jpg.*; printf '7\\n0\\n0\\n-7\\n7000\\n7000\\n' > sheet.wld");
    const std::string other = in(shared, "cat sheet.wld; gdalinfo sheet.jpg");
    save(shared, name, format);
    EXPECT_EQ(in(shared, look), in(alone, look));
    EXPECT_EQ(in(shared, "cat sheet.wld; gdalinfo sheet.jpg"), other);
  }
}

TEST(DamagedData, GivesWayLikeWholeData) {
  for (const char* const damage : {"rm a.shx", "rm a.dbf", "truncate -s 50 a.shp", "truncate -s 0 a.shp",
                                   "truncate -s 20 a.dbf", "truncate -s 0 a.dbf"}) {
    for (const wchar_t* const name : {L"a", L"a.shp"}) {
      SCOPED_TRACE(std::string(damage) + ", output " + toUtf8(name));
      const TemporaryFolder folder;
      writeSized(Place::at(folder.file(L"a.shp").c_str(), L"", DataKind::features), DataKind::features, 3);
      const std::string names = in(folder, "ls -A");
      in(folder, damage);
      const std::string before = in(folder, "cksum *");
      for (const HRESULT result : {E_FAIL, S_OK}) {
        ReplacedOutputs run(true);
        replaceSized(Place::at(folder.file(name).c_str(), L"", DataKind::features), DataKind::features, 7);
        EXPECT_EQ(run.finish(result, nullptr), result);
        if (FAILED(result)) {
          EXPECT_EQ(in(folder, "cksum *"), before);
        }
      }
      EXPECT_EQ(in(folder, "ls -A"), names);
      EXPECT_NE(in(folder, "ogrinfo -al -so a.shp").find("Feature Count: 7"), std::string::npos);
    }
  }
}

}  // namespace
}  // namespace qiro::test
