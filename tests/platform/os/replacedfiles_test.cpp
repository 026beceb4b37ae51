// Who replaces a file leaves it as if he had written into it: several people of an office try.
#include "platform/com/answer.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/files.h"
#include "platform/os/newfile.h"
#include "platform/os/removedfolder.h"
#include "platform/os/successor.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/otherdisk.h"
#include "tests/support/otherpeople.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Something under the name "old", which is made and replaced.
struct Way {
  // Becomes part of the test's name, so it must be unique and hold only letters, digits and
  // underscores.
  const char* name;
  const char* file;
  DataKind kind;  // nothing: a plain file
  // Tells whether the replacement succeeded. The ways that make their own data ignore the source.
  bool (*replace)(const std::wstring& source, const std::wstring& file);
  bool writesInto = false;  // where a folder takes no second file
};
// Writes with size 7, where makeOld has used 3, so the new data differs from the old.
bool replaceShapes(const std::wstring&, const std::wstring& file) {
  return SUCCEEDED(
      answer([&] { replaceSized(Place::at(file.c_str(), L"", DataKind::features), DataKind::features, 7); }));
}
bool replaceRaster(const std::wstring&, const std::wstring& file) {
  const Place place = Place::at(file.c_str(), L"", DataKind::raster);
  ComPtr<IRasterDataset> saved;
  // Must begin before SaveAs and be finished after it: finish takes the result of saving, and what
  // it returns decides.
  ReplacedOutputs run(true);
  const HRESULT result = query<IRasterSaveAs>(relief())->SaveAs(
      place.name(), place.workspace().get(), file.ends_with(L"tif") ? L"TIFF" : L"BIL", nullptr, saved.out());
  return SUCCEEDED(run.finish(result, nullptr));
}
const Way kWays[] = {
    {"writeFileWhole", "old", DataKind::nothing,
     [](const std::wstring&, const std::wstring& file) { return writeFileWhole(file, "new"); }, true},
    {"CopyFileW", "old", DataKind::nothing,
     [](const std::wstring& source, const std::wstring& file) { return CopyFileW(source, file, false); },
     true},
    {"copyFile", "old", DataKind::nothing,
     [](const std::wstring& source, const std::wstring& file) {
       return SUCCEEDED(answer([&] { copyFile(source, file); }));
     }},
    {"NewFile", "old", DataKind::nothing,
     [](const std::wstring&, const std::wstring& file) {
       return SUCCEEDED(answer([&] {
         NewFile made(file);
         made.write("new");
         made.finish();
       }));
     }},
    {"shapefile", "old.shp", DataKind::features, &replaceShapes},
    {"shapefileWithoutEnding", "old", DataKind::features, &replaceShapes},
    {"raster", "old.tif", DataKind::raster, &replaceRaster},
    {"rasterWithHeader", "old.bil", DataKind::raster, &replaceRaster},
};

// The files belong to whoever runs this, so the tests choose the owner by calling it inside as().
void makeOld(const Way& way, const fs::path& folder) {
  const std::wstring file = (folder / way.file).wstring();
  if (way.kind == DataKind::nothing)
    ASSERT_TRUE(writeFileWhole(file, "old"));
  else
    writeSized(Place::at(file.c_str(), L"", way.kind), way.kind, 3);
}

struct Case {
  const char* name;
  const char* folder;  // what root does in the folder before Anna makes the data, and behind that
  const char* files;
  Person who;          // replaces it
  const char* rights;  // of all four then; null: refused, and all is as before
};
// Entries with d: are defaults, which new files in the folder inherit, and d:o::- shuts out all
// others. In kOffices the leading 2 of the mode hands the folder's group on to new files. Mode 711
// keeps those whom the list leaves out from listing the folder, so old* finds nothing for them and
// rightsTo gives -- there.
constexpr const char kShared[] =
    "chown 4712:4712 . && chmod 711 . && setfacl -m g:4711:rwx,d:g:4711:rwx,d:o::- .",
                     kOfTwo[] =
                         "chown 4712:4712 . && chmod 711 . && setfacl -m u:4713:rwx,d:u:4713:rwx,d:o::- .",
                     kOffices[] = "chgrp 4711 . && chmod 2775 .";
// The pairs stand for Anna, Ben, Cleo and the guest. With mode 664, the owner and both colleagues
// of group 4711 have rw and the guest has r-. In the first two cases the folder would allow a
// rename, yet the protected file must still be refused. In the closed one in a shared folder,
// chmod 600 also empties the list's mask, so its entries grant nothing.
const Case kCases[] = {
    {"own, protected", kOffices, "chmod 444 old*", kAnna, nullptr},
    {"a colleague's, protected", kOffices, "chmod 644 old*", kBen, nullptr},
    {"the group's", kOffices, "chmod 664 old*", kBen, "rw rw rw r-"},
    {"own, closed", kOffices, "chmod 600 old*", kAnna, "rw -- -- --"},
    {"shared by a list", kShared, "true", kBen, "rw rw rw --"},
    {"shared with one colleague by a list", kOfTwo, "true", kBen, "rw rw -- --"},
    {"closed in a shared folder", kShared, "chmod 600 old*", kAnna, "rw -- -- --"},
    {"come from elsewhere to a shared folder", kShared, "setfacl -b old* && chmod 666 old*", kBen,
     "rw rw rw --"},
    {"a user's, by root", kOffices, "chown 4712:4712 old* && chmod 644 old*", kRoot, "rw r- r- r-"},
};

// Commands that only set things up print nothing when they succeed, so callers compare the result
// with an empty text.
std::string in(const fs::path& folder, const std::string& command) {
  return answerOf("cd '" + folder.string() + "' && " + command);
}
// Access lists with numeric ids and checksums together: a refused replacement must change neither
// rights nor bytes.
std::string stateOf(const fs::path& folder) { return in(folder, "getfacl -n old* && cksum old*"); }

// Of Anna, Ben, Cleo and a guest, to all files of the data alike.
std::string rightsTo(const fs::path& folder) {
  // Each person tests all files in turn, and sort -u folds equal answers into one. A shapefile
  // whose parts all allow the same gives a single pair, while one part that differs adds another
  // and fails the comparison. tr turns each line end into a blank, hence the blank added to the
  // expected text. The guest, 4715, gets no groups at all.
  return in(folder, R"(for person in 4712 4713 4714 4715; do
    group=--groups=4711; [ $person != 4715 ] || group=--clear-groups
    setpriv --reuid $person --regid $person $group sh -c 'for file in old*; do
      [ -r $file ] && r=r || r=-; [ -w $file ] && w=w || w=-; echo $r$w; done' | sort -u | tr '\n' ' '; done)");
}

class ReplacedFiles : public ::testing::TestWithParam<Way> {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
    // The other people have to reach the source in this folder, which root has made.
    fs::permissions(others.path(), fs::perms::all);
    ASSERT_TRUE(writeFileWhole(source, "new"));
  }
  const TemporaryFolder others;
  const std::wstring source = others.file(L"source");
};
INSTANTIATE_TEST_SUITE_P(Ways, ReplacedFiles, ::testing::ValuesIn(kWays),
                         [](const auto& way) { return way.param.name; });

TEST_P(ReplacedFiles, AreForWhomTheyWere) {
  const Way& way = GetParam();
  for (const Case& each : kCases) {
    SCOPED_TRACE(each.name);
    const TemporaryFolder place;
    // The order counts: the folder's defaults and group must be set before the data is made in it,
    // or the files would not inherit them. The commands for the files come after that, and only
    // then is the state taken down for comparison.
    ASSERT_EQ(in(place.path(), each.folder), "");
    as(kAnna, [&] { makeOld(way, place.path()); });
    ASSERT_EQ(in(place.path(), each.files), "");
    const std::string before = stateOf(place.path());
    as(each.who,
       [&] { EXPECT_EQ(way.replace(source, (place.path() / way.file).wstring()), each.rights != nullptr); });
    if (each.rights)
      EXPECT_EQ(rightsTo(place.path()), std::string(each.rights) + " ") << stateOf(place.path());
    else
      EXPECT_EQ(stateOf(place.path()), before);
  }
}

// Ben may write into the files, with mode 666, but cannot add or rename anything in root's folder,
// with mode 755. Only a way that writes into the existing file can succeed, and the others must
// leave everything as it was.
TEST_P(ReplacedFiles, GetTheBytesWhereTheirFolderTakesNoOther) {
  const Way& way = GetParam();
  const TemporaryFolder place;
  makeOld(way, place.path());
  in(place.path(), "chmod 666 old* && chmod 755 .");
  const std::string before = stateOf(place.path());
  as(kBen, [&] { EXPECT_EQ(way.replace(source, (place.path() / way.file).wstring()), way.writesInto); });
  if (way.writesInto)
    EXPECT_EQ(in(place.path(), "cat old"), "new");
  else
    EXPECT_EQ(stateOf(place.path()), before);
}

// A document that is opened by a link is saved where that leads, also to another disk, or to a name that is not there yet.
TEST_P(ReplacedFiles, LieWhereTheirLinksLead) {
  const Way& way = GetParam();
  if (way.kind != DataKind::nothing) return;  // datasets are several files: a link among them gives way
  const TemporaryFolder place, near, far;
  const SmallDisk disk(far.path());
  for (const fs::path& goal : {near.path() / "there", far.path() / "there"}) {
    for (const bool isThere : {true, false}) {
      SCOPED_TRACE(goal.string() + (isThere ? "" : ", not there yet"));
      // Removes the link and not what it leads to, so the goal has to be removed separately.
      fs::remove(place.path() / "old");
      fs::remove(goal);
      if (isThere) {
        ASSERT_TRUE(writeFileWhole(goal.wstring(), "old"));
      }
      // The goal need not exist: in the second round the link leads nowhere until the way has made
      // the file.
      fs::create_symlink(goal, place.path() / "old");
      EXPECT_TRUE(way.replace(source, (place.path() / "old").wstring()));
      // cat adds no line end, so "new" runs straight into the listing's "there". The listing also
      // shows that no temporary file is left beside the goal. On the far disk a finished file
      // cannot be renamed over from the link's folder, as a rename does not cross file systems.
      EXPECT_EQ(in(place.path(), "readlink old && cat old && ls -A " + goal.parent_path().string()),
                goal.string() + "\nnewthere\n");
    }
  }
}

// As when a tool makes a geodatabase over a colleague's.
TEST(ReplacedFolders, AreForWhomTheyWereWithTheirFiles) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  const TemporaryFolder place;
  const fs::path old = place.path() / "old.gdb", made = place.path() / "made.gdb";
  ASSERT_EQ(in(place.path(), kOffices), "");
  // Writes the folder's own stem into rows, so the text tells later which of the two folders
  // stands there.
  const auto make = [](const fs::path& folder, mode_t mask) {
    ::umask(mask);
    fs::create_directory(folder);
    EXPECT_TRUE(writeFileWhole((folder / "rows").wstring(), folder.stem().string()));
  };
  as(kAnna, [&] { make(old, 002); });
  as(kBen, [&] {
    // With a mask of 022 the group cannot write to what Ben makes. The access checks below pass
    // only if the rights of the old folder are carried over.
    make(made, 022);
    // Built while the old folder is still there, as its rights cannot be read once it is taken
    // away. When the block has ended, the new folder must stand under the old name.
    const Successor successor(made, old);
    RemovedFolder().take(old);
  });
  EXPECT_EQ(in(old, "cat rows"), "made");
  for (const Person& each : {kAnna, kBen, kCleo})
    as(each, [&] {
      // access judges by the real ids of the process and not the effective ones, so as() has to
      // change those too.
      EXPECT_EQ(::access((old / "rows").c_str(), R_OK | W_OK), 0);
      EXPECT_EQ(::access(old.c_str(), W_OK | X_OK), 0);
    });
}

// Each new raster there has a file of a new name.
TEST(ReplacedRasters, OfAGeodatabaseAreForWhoeverWorksInIt) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  const TemporaryFolder place;
  const auto write = [&] {
    writeSized(Place::at((place.path() / "a.gdb" / "heights").wstring().c_str(), L""), DataKind::raster, 3);
  };
  ASSERT_EQ(in(place.path(), kOffices), "");
  as(kAnna, [&] {
    ::umask(002);
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ASSERT_OK(factory->Create(place.path().wstring().c_str(), L"a", nullptr, 0, nullptr));
    write();
  });
  // Writes the same raster again as a colleague, so its data comes into files that belong to Ben.
  as(kBen, write);
  as(kAnna, [&] {
    // Every file of the geodatabase is tried, as one that Anna could not write would stop her next
    // change.
    for (const auto& entry : fs::directory_iterator(place.path() / "a.gdb"))
      EXPECT_EQ(::access(entry.path().c_str(), R_OK | W_OK), 0) << entry.path();
  });
}

TEST_P(ReplacedFiles, AreReplacedOnADriveThatKnowsNoRights) {
  const Way& way = GetParam();
  const DiskWithoutOwners disk;
  if (disk.path().empty()) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  makeOld(way, disk.path());
  // Rights that such a drive cannot store must not make the replacement fail.
  EXPECT_TRUE(way.replace(source, (disk.path() / way.file).wstring()));
}

}  // namespace
}  // namespace qiro::test
