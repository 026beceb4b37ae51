#include <gtest/gtest.h>

#include "platform/datafiles/catalogpath.h"
#include "platform/text/relativepath.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

TEST(FileSystemPath, IsTakenApartAtEitherSeparator) {
  const struct {
    const wchar_t *path, *folder, *file, *base, *extension;
  } cases[] = {
      {L"/data/roads.shp", L"/data", L"roads.shp", L"roads", L".shp"},
      {L"C:\\x.y\\roads", L"C:\\x.y", L"roads", L"roads", L""},
      {L"C:\\a.b.c", L"C:\\", L"a.b.c", L"a.b", L".c"},
      {L"/roads", L"/", L"roads", L"roads", L""},
      {L"in_memory/.hidden", L"in_memory", L".hidden", L".hidden", L""},
      {L"roads", L"", L"roads", L"roads", L""},
      {L"/", L"", L"", L"", L""},  // nothing lies above: who goes up comes to an end
      {L"C:\\", L"", L"", L"", L""},
      {L"/city.pld/public.roads", L"/city.pld", L"public.roads", L"public.roads", L""},
  };
  for (const auto& c : cases) {
    const FileSystemPath path(c.path);
    EXPECT_EQ(path.GetPath(), c.folder);
    EXPECT_EQ(path.GetFile(), c.file);
    EXPECT_EQ(path.GetBaseName(), c.base);
    EXPECT_EQ(path.GetExtension(), c.extension);
  }
}

TEST(FileSystemPath, PartsAreReplacedAndAdded) {
  FileSystemPath path(L"C:\\data");
  path.AppendFile(L"roads");
  path.SetExtension(L"shp");
  path.SetBaseName(L"rivers");
  EXPECT_EQ(path, L"C:\\data\\rivers.shp");
  path.SetExtension(L".dbf");
  EXPECT_EQ(path, L"C:\\data\\rivers.dbf");
}

TEST(GPCatalogPath, KnowsWhereTheDatabaseBegins) {
  const struct {
    const wchar_t *path, *database, *inner;
  } cases[] = {
      {L"/d/City.GDB/transport/roads", L"/d/City.GDB", L"transport/roads"},
      {L"in_memory\\points", L"in_memory", L"points"},
      {L"/tmp/in_memory/a.shp", L"", L"/tmp/in_memory/a.shp"},
      {L"/d/x.gdbackup/a.shp", L"", L"/d/x.gdbackup/a.shp"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GPCatalogPath(c.path).GetDatabase(), c.database);
    EXPECT_EQ(GPCatalogPath(c.path).GetInnerPath(), c.inner);
  }
  EXPECT_EQ(GPCatalogPath(L"a.tif").GetExtension(), L"tif");
}

TEST(RelativePath, GoesThereAndBack) {
  const struct {
    const wchar_t *base, *path, *relative;
  } cases[] = {
      {L"/data/city", L"/data/city/a.shp", L".\\a.shp"},
      {L"/data/city/", L"/data/city/b/a.shp", L"b\\a.shp"},
      {L"/data/city", L"/data/a.shp", L"..\\a.shp"},
      {L"/data/city", L"/data/city", L"."},
      {L"C:\\data\\", L"c:\\data\\a.shp", L".\\a.shp"},
      {L"\\\\srv\\s\\a", L"\\\\srv\\s\\b", L"..\\b"},
      {L"/data/city", L"/data/city2/a", L"..\\city2\\a"},
  };
  for (const auto& c : cases) {
    String relative, full;
    EXPECT_TRUE(ConvertToRelativePath(c.base, c.path, relative));
    EXPECT_EQ(relative, c.relative);
    EXPECT_TRUE(ConvertToFullPath(c.base, relative, full));
    EXPECT_EQ(full.CompareNoCase(c.path), 0) << full.GetLength();
  }
}

TEST(RelativePath, LeavesTheResultWhenThereIsNoWay) {
  String result(L"as it was");
  EXPECT_FALSE(ConvertToRelativePath(L"C:\\data", L"D:\\data\\a", result));
  EXPECT_FALSE(ConvertToRelativePath(L"\\\\srv\\s", L"\\\\srv\\t\\a", result));
  EXPECT_FALSE(ConvertToRelativePath(L"/data", L"in_memory\\a", result));
  EXPECT_FALSE(ConvertToFullPath(L"/data", L"..\\..\\a", result));
  EXPECT_EQ(result, L"as it was");
}

// One that leads to this year's data may lead elsewhere next year, and stays as it is.
TEST(RelativePath, TakesLinksToTheFolderForTheFolder) {
  namespace fs = std::filesystem;
  const test::TemporaryFolder place;
  fs::create_directories(place.path() / "data/2025");
  fs::create_directory_symlink(place.path() / "data", place.path() / "link");
  fs::create_directory_symlink(place.path() / "data/2025", place.path() / "latest");
  fs::create_directory_symlink(place.path() / "data/2025", place.path() / "data/now");
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {{L"link/2025/a.csv", L"2025\\a.csv"},
                                                             {L"link/now/a.csv", L"now\\a.csv"},
                                                             {L"data/now/a.csv", L"now\\a.csv"},
                                                             {L"latest/a.csv", L"..\\latest\\a.csv"}};
  for (const auto& [path, relative] : cases) {
    String result;
    EXPECT_TRUE(ConvertToRelativePath(place.file(L"data").c_str(), place.file(path).c_str(), result));
    EXPECT_EQ(result, relative);
  }
}

}  // namespace
}  // namespace qiro
