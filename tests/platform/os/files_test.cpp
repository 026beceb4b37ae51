/*
 * Runs the file functions against the real file system: finding, saving, copying, moving and
 * reading. Each test works in a temporary folder of its own and judges by what the calls answer
 * and what is there afterwards. The last error is shared between calls, so it is read before
 * another call can change it. The test of copying also changes the user of the process and has to
 * change back before it looks at the results.
 */
#include "platform/os/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/support/environment.h"
#include "tests/support/fulldisk.h"

namespace qiro {
namespace {

TEST(Files, AreFoundWithEitherSeparatorAndAnyCase) {
  const test::TemporaryFolder folder;
  ASSERT_TRUE(CreateDirectories(folder.file(L"Data\\Städte")));
  ASSERT_TRUE(writeFileWhole(folder.file(L"Data/Städte/Roads.TXT"), "abc"));
  EXPECT_TRUE(FileExists(folder.file(L"data\\Städte\\roads.txt")));
  EXPECT_EQ(fileSize(folder.file(L"DATA/Städte/ROADS.txt")), 3);
  // A new file keeps the case that it is given, in the folder that is there.
  ASSERT_TRUE(writeFileWhole(folder.file(L"data/New.txt"), ""));
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "Data" / "New.txt"));
}

TEST(Files, AreSavedTogetherOrNamed) {
  const test::TemporaryFolder folder;
  const std::wstring a = folder.file(L"a"), missing = folder.file(L"missing");
  ASSERT_TRUE(writeFileWhole(a, "new"));
  EXPECT_EQ(saveTogether({a}), L"");
  EXPECT_EQ(lastError(), 0u);
  std::vector<std::wstring> many(100, a);
  // Two of the 100 names are missing, and the answer must be the first of them in the list,
  // whichever failure is met first.
  many[60] = missing, many[90] = folder.file(L"missing, too");
  EXPECT_EQ(saveTogether(many), missing);
  EXPECT_EQ(lastError(), static_cast<std::uint32_t>(ENOENT));
  EXPECT_EQ(saveTogether({}), L"");
}

TEST(Files, TakeThePlaceOfNoDevice) {
  const test::TemporaryFolder folder;
  const std::wstring pipe = folder.file(L"pipe");
  ASSERT_EQ(::mkfifo((folder.path() / "pipe").c_str(), 0600), 0);
  // Opening a pipe to write would wait for a reader, and a rename would put a plain file in its
  // place; neither may happen.
  EXPECT_FALSE(writeFileWhole(pipe, "new"));
  EXPECT_TRUE(std::filesystem::is_fifo(folder.path() / "pipe"));
}

TEST(Files, CopyAndMoveRespectWhatStands) {
  const test::TemporaryFolder folder;
  const std::wstring a = folder.file(L"a"), b = folder.file(L"b");
  ASSERT_TRUE(writeFileWhole(a, "new") && writeFileWhole(b, "old"));
  EXPECT_FALSE(CopyFileW(a, b, true));
  EXPECT_FALSE(MoveFileW(a, b));
  std::string bytes;
  ASSERT_TRUE(readFile(b, bytes));
  EXPECT_EQ(bytes, "old");
  EXPECT_TRUE(CopyFileW(a, b, false));
  ASSERT_TRUE(readFile(b, bytes));
  EXPECT_EQ(bytes, "new");
  EXPECT_FALSE(RemoveDirectoryW(folder.path().wstring()));
  EXPECT_FALSE(CopyFileW(folder.file(L"none"), b, false));
  EXPECT_EQ(errorText(lastError()), errorText(ENOENT));
  ASSERT_TRUE(writeFileWhole(a, std::string(1000, 'a')));
  {
    // The copy needs 1000 bytes and cannot get them, so it breaks off midway; what it had begun
    // must not stay.
    const test::FullDisk full(500);
    EXPECT_FALSE(CopyFileW(a, folder.file(L"half"), true));
  }
  EXPECT_FALSE(FileExists(folder.file(L"half")));
  setLastError(EACCES);
  EXPECT_EQ(lastErrorCode(), E_ACCESSDENIED);
  setLastError(ENOMEM);
  EXPECT_EQ(lastErrorCode(), HRESULT_FROM_WIN32(8));
}

// Old files are written over wherever their user may: behind links, in folders that take no others, and by copies that
// he may not read himself.
TEST(Files, AreCopiedOverAllThatMayBeWritten) {
  const test::TemporaryFolder folder;
  const std::filesystem::path place = folder.path(), closed = place / "closed";
  // Linux allows 255 bytes for a name, so a temporary name beside this one has room for just 5
  // more.
  const std::wstring a = folder.file(L"a"), longName = folder.file(std::wstring(250, L'b').c_str());
  constexpr uid_t nobody = 65534;
  const uid_t user = geteuid();
  std::filesystem::create_directory(closed);
  std::filesystem::create_symlink("later", place / "link");
  ASSERT_TRUE(writeFileWhole(a, "new") && writeFileWhole(longName, "old") &&
              writeFileWhole((closed / "b").wstring(), "old"));
  // No new file can be made in this folder now, so b can only be written in place.
  ASSERT_EQ(::chmod(closed.c_str(), 0555), 0);
  if (user == 0) {  // root may do everything
    for (const auto& entry : std::filesystem::recursive_directory_iterator(place))
      ASSERT_EQ(::lchown(entry.path().c_str(), nobody, nobody), 0);
    ASSERT_EQ(::chown(place.c_str(), nobody, nobody), 0);
    ASSERT_EQ(::chown((place / "a").c_str(), 0, 0), 0);
    // Lets group and others read, but not the owner. The user nobody can thus read a, while a copy
    // of his own that took over this mode would shut him out.
    ASSERT_EQ(::chmod((place / "a").c_str(), 0044), 0);
    ASSERT_EQ(seteuid(nobody), 0);
  }
  const bool isLong = CopyFileW(a, longName, false), isLinked = CopyFileW(a, folder.file(L"link"), false),
             isClosed = CopyFileW(a, (closed / "b").wstring(), false);
  // Comes before the checks, so that a failed one does not leave the other tests running as
  // nobody.
  ASSERT_EQ(seteuid(user), 0);
  EXPECT_TRUE(isLong && isLinked && isClosed) << isLong << isLinked << isClosed;
  for (const std::wstring& each : {longName, folder.file(L"later"), (closed / "b").wstring()}) {
    std::string bytes;
    EXPECT_TRUE(readFile(each, bytes));
    EXPECT_EQ(bytes, "new");
  }
  // Gives the right to write back, without which b could not be deleted along with the folder.
  ASSERT_EQ(::chmod(closed.c_str(), 0755), 0);
}

// A toolbox of which half could be read must not count as a short one, and one that is a pipe holds nobody
// up.
TEST(Files, AreReadWholeOrNotAtAll) {
  const test::TemporaryFolder folder;
  const std::wstring pipe = folder.file(L"town.tbx"), file = folder.file(L"b");
  std::string bytes;
  const std::string all(100'000, 'x');
  ASSERT_TRUE(writeFileWhole(file, all));
  EXPECT_TRUE(readFile(file, bytes));
  EXPECT_EQ(bytes, all);
  EXPECT_TRUE(readFile(L"/proc/self/status", bytes));  // says that it has no bytes
  EXPECT_NE(bytes, "");
  ASSERT_EQ(::mkfifo(toUtf8(pipe).c_str(), 0600), 0);
  EXPECT_FALSE(readFile(L"/proc/self/mem", bytes));  // its first bytes cannot be read
  // This one never ends, so reading until the end would never come back.
  EXPECT_FALSE(readFile(L"/dev/zero", bytes));
  EXPECT_FALSE(readFile(folder.path().wstring(), bytes));
  EXPECT_FALSE(readFile(pipe, bytes));
}

}  // namespace
}  // namespace qiro
