/*
 * Checks whether a path belongs to a folder, once by where its links lead and once by its letters
 * alone. One table holds both answers for pairs of path and folder, and the links made before it
 * are what sets the answers apart. A second test sends thousands of steps up and back through the
 * same code and limits the time that this may take.
 */
#include "platform/os/canonicalpath.h"

#include <gtest/gtest.h>

#include <chrono>

#include "platform/os/files.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// What a path leads to counts, and what it says: each for its callers.
TEST(Paths, LieInAFolderByTheirLinksOrByTheirLetters) {
  const test::TemporaryFolder folder;
  const auto at = [&](const wchar_t* name) {
    return name[0] == L'/' ? std::wstring(name) : folder.file(name);
  };
  for (const wchar_t* const made : {L"data/roads", L"data2", L"keys"})
    ASSERT_TRUE(CreateDirectories(at(made)));
  fs::create_symlink(folder.path() / "keys", folder.path() / "data/out");
  fs::create_symlink(folder.path() / "data", folder.path() / "in");
  fs::create_symlink("loop", folder.path() / "data/loop");
  fs::create_symlink(folder.path() / "later", folder.path() / "data/nowhere");
  // The third value is the answer of liesIn, the fourth that of isWrittenIn. For data/out/a they
  // differ: out leads to keys, so the path lies there, though its letters say data.
  const struct {
    const wchar_t *path, *folder;
    bool leads, isWritten;
  } cases[] = {
      {L"data/roads/a.shp", L"data", true, true},
      {L"data/new/a.shp", L"data/", true, true},
      {L"data", L"data/", true, true},
      {L"data\\roads", L"data", true, true},
      {L"data2/a.shp", L"data", false, false},
      {L"data/..hidden", L"data", true, true},
      {L"data/../keys/a", L"data", false, false},
      {L"data", L"data/roads", false, false},
      {L"data/out/a", L"data", false, true},
      {L"data/out/a", L"keys", true, false},
      {L"in/roads", L"data", true, false},
      {L"data/loop/a", L"data", false, true},
      {L"data/nowhere", L"data", false, true},
      {L"/etc/passwd", L"/", true, true},
  };
  for (const auto& [path, around, leads, isWritten] : cases) {
    EXPECT_EQ(liesIn(at(path), at(around)), leads) << toUtf8(path) << " in " << toUtf8(around);
    EXPECT_EQ(isWrittenIn(at(path), at(around)), isWritten) << toUtf8(path) << " in " << toUtf8(around);
  }
  EXPECT_FALSE(liesIn(L"", L"/") || liesIn(L"/etc", L""));
  EXPECT_TRUE(liesBelow(at(L"in/roads"), at(L"data")));
  // The link leads to data itself, and a folder is not below itself, although liesIn counts it as
  // inside.
  EXPECT_FALSE(liesBelow(at(L"in"), at(L"data")));
}

// Strangers may write any path: it took 21 seconds to say that this one leads nowhere.
TEST(Paths, AreGoneThroughOnce) {
  // Steps above the root stay at the root, so thousands of them still end at /etc.
  std::wstring up, back = L"/";
  for (int i = 0; i < 4000; ++i) up += L"../";
  for (int i = 0; i < 800; ++i) back += L"a/../";
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_FALSE(liesIn(L"/tmp/" + up + L"etc", L"/tmp"));
  EXPECT_EQ(canonicalPath(back + L"etc"), L"/etc");
  EXPECT_EQ(canonicalPath(L"/tmp/" + up.substr(0, 3000) + L"etc"), L"/etc");
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
}

}  // namespace
}  // namespace qiro
