/*
 * Checks how names for new toolboxes are found and how folders are told from files and
 * geodatabases or created. Each test gets a temporary folder of its own, and touch puts small
 * files in it that stand in the way.
 */
#include <fstream>

#include "qiro/utilities/toolboxfiles.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class ToolboxFiles : public ::testing::Test {
 protected:
  void touch(const char* name) { std::ofstream(folder.path() / name) << "x"; }
  TemporaryFolder folder;
};

TEST_F(ToolboxFiles, NewToolboxesTakeNoNameOfEitherKind) {
  String path;
  EXPECT_TRUE(GeoprocessingUtil::GenerateNewToolbox(folder.file(L"Tools"), path, true));
  EXPECT_EQ(path, folder.file(L"Tools.tbx"));
  touch("Tools.tbx");
  EXPECT_TRUE(GeoprocessingUtil::GenerateNewToolbox(folder.file(L"Tools"), path, false));
  // The number is shared by both endings: Tools.tbx blocks Tools.pyt as well, and Tools (2).pyt
  // then sends the next .tbx on to 3.
  EXPECT_EQ(path, folder.file(L"Tools (2).pyt"));
  touch("Tools (2).pyt");
  EXPECT_TRUE(GeoprocessingUtil::GenerateNewToolbox(folder.file(L"Tools"), path, true));
  EXPECT_EQ(path, folder.file(L"Tools (3).tbx"));
}

TEST_F(ToolboxFiles, OutputFoldersAreNeitherFilesNorGeodatabases) {
  touch("file");
  const auto isFolder = [&](const wchar_t* name) {
    return GeoprocessingUtil::EnsureFolderIsNotGDB(nullptr, folder.file(name).c_str());
  };
  EXPECT_TRUE(isFolder(L""));
  EXPECT_TRUE(isFolder(L"new"));
  EXPECT_FALSE(isFolder(L"new.GDB"));
  // A file that exists under the name rules it out, though the name has no ending.
  EXPECT_FALSE(isFolder(L"file"));
}

TEST_F(ToolboxFiles, CreatesAFolderAtOnceOrSaysWhy) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(GeoprocessingUtil::CreateDirectoryW(folder.file(L"a")), S_OK);
  EXPECT_EQ(GeoprocessingUtil::CreateDirectoryW(folder.file(L"a")), S_FALSE);
  EXPECT_EQ(GeoprocessingUtil::CreateDirectoryW(folder.file(L"no/a")), E_FAIL);
  touch("b");
  EXPECT_EQ(GeoprocessingUtil::CreateDirectoryW(folder.file(L"b")), E_FAIL);
  // The time covers the failing calls too, so none of them may wait long for a folder that cannot
  // come.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
}

}  // namespace
}  // namespace qiro::test
