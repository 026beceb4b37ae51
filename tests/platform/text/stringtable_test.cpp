#include "platform/text/stringtable.h"

#include <gtest/gtest.h>

#include "platform/os/files.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

TEST(StringTable, FallsBackTextByText) {
  const test::TemporaryFolder folder;
  writeFileWhole(folder.file(L"de"),
                 "# Texte\n1 = \\sGr\xC3\xBC\xC3\x9F"
                 "e\\n\n");
  writeFileWhole(folder.file(L"en"), "1 = Greetings\n2 = a = b\\\\c\n");
  StringTable table;
  EXPECT_TRUE(table.load(folder.file(L"de")));
  EXPECT_TRUE(table.load(folder.file(L"en")));
  EXPECT_FALSE(table.load(folder.file(L"fr")));
  ASSERT_EQ(table.size(), 2U);
  EXPECT_EQ(*table.find(1), L" Grüße\n");
  EXPECT_EQ(*table.find(2), L"a = b\\c");
  EXPECT_EQ(table.find(3), nullptr);
}

}  // namespace
}  // namespace qiro
