// Scripts whose data another program writes anew while they loop over it, select in it, or have forked: loopcases.py has
// the tables of cases, and prints what ends otherwise.
#include <algorithm>

#include "framework/scripting/scripttoolrun.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

class LoopCases : public ::testing::TestWithParam<Place> {
 protected:
  std::string run(const char* host) const {
    const char* const name = GetParam() == geodatabase ? "geodatabase"
                             : GetParam() == ofOthers  ? "others"
                             : GetParam() == shapefile ? "shapefile"
                                                       : "server";
    const TemporaryFolder folder;
    std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
    const auto database = GetParam() == onServer ? std::make_unique<ServerDatabase>() : nullptr;
    if (database) {
      EXPECT_OK(
          create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)
              ->Create(folder.path().wstring().c_str(), L"city", database->connection().get(), 0, nullptr));
    }
    const auto cases = std::filesystem::path(SCRIPT_CASES).parent_path() / "loopcases.py";
    return answerOf("cd " + folder.path().string() + " && PYTHONPATH=" + toUtf8(pythonFolder().view()) +
                    " timeout 250 " + host + " /usr/bin/env python3 " + cases.string() + " " + name +
                    " 2>&1 || echo ended with $?");
  }
};
INSTANTIATE_TEST_SUITE_P(Of, LoopCases, ::testing::Values(geodatabase, ofOthers, shapefile, onServer),
                         nameOfPlace);

TEST_P(LoopCases, EndAsTheyShould) { EXPECT_EQ(run(""), ""); }

// The host prints what a script says, and so the warnings of its cursors.
TEST_P(LoopCases, EndAsTheyShouldBehindAHost) {
  std::string told = run(SCRIPT_HOST);
  const auto take = [&told](std::string_view words) {
    int lines = 0;
    for (std::size_t at; (at = told.find(words)) != told.npos; ++lines)
      told.erase(at, told.find('\n', at) + 1 - at);
    return lines;
  };
  EXPECT_EQ(take("script: Rows of"), GetParam() == geodatabase || GetParam() == onServer ? 7 : 4);
  EXPECT_EQ(take("script: Others have deleted 250 of the 400 rows"), GetParam() == shapefile ? 0 : 1);
  EXPECT_EQ(told, "");
}

}  // namespace
}  // namespace qiro::test
