// A run that replaces files of a folder and dies or fails while others go on: nobody's data goes, neither the
// old nor what others have put in its place.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/killedchild.h"
#include "tests/support/messages.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// A dataset has a size that tells who wrote it: the old one 3, those of the run 7 and 9, and that of others 2.
struct Sort {
  const char *name, *file;
  DataKind kind;
  const char *writeAnew, *edit;  // commands for their file $T in place of ours, $F
  int added;                     // by editing
};
void PrintTo(const Sort& sort, std::ostream* stream) { *stream << sort.name; }
constexpr Sort kSorts[] = {
    {"Shapefile", "roads.shp", DataKind::features, "ogr2ogr -overwrite $F $T", "ogr2ogr -append $F $T", 2},
    {"Table", "roads.dbf", DataKind::table, "ogr2ogr -overwrite $F $T", "ogr2ogr -append $F $T", 2},
    {"Raster", "roads.tif", DataKind::raster, "gdal_translate -q $T $F", "gdal_edit.py -mo EDITED=yes $F", 0},
};

class FolderRecovery : public RasterFolderTest, public ::testing::WithParamInterface<Sort> {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    fs::create_directory(folder.path() / "theirs");
    write(Place::at(folder.file(L"theirs/" + widened(GetParam().file)).c_str(), L"", GetParam().kind), 2);
  }
  static std::wstring widened(const std::string& text) { return {text.begin(), text.end()}; }
  Place place() const {
    return Place::at(folder.file(widened(GetParam().file)).c_str(), L"", GetParam().kind);
  }
  static void write(const Place& place, int size) { writeSized(place, GetParam().kind, size); }
  void replace(int size) const { replaceSized(place(), GetParam().kind, size); }
  int sizeOf(const std::string& stem) const {
    const std::wstring file = widened(stem + fs::path(GetParam().file).extension().string());
    return test::sizeOf(Place::at(folder.file(file).c_str(), L""));
  }

  // The moments at which a run can end.
  enum Moment { begun, half, whole, twice };
  std::unique_ptr<ReplacedOutputs> workUntil(Moment moment) const {
    auto run = std::make_unique<ReplacedOutputs>(true);
    if (moment == begun || moment == half) {
      Replacement old;
      EXPECT_OK(old.begin(query<IDataset>(place().open()).get()));
      run->add(std::move(old));
      if (moment == half) write(place(), 7);
    }
    for (const int size : {7, 9}) {
      if (moment != twice && (moment != whole || size == 9)) continue;
      ReplacedOutputs step;
      replace(size);
      EXPECT_OK(step.finish(S_OK, nullptr));
    }
    return run;
  }
  void killAt(Moment moment) const {
    KilledChild([&] { return workUntil(moment); });
  }

  struct Others {
    std::string command;
    int there, replaced;  // sizes in the end
  };
  // What they can do after each moment. Programs that take long do it once.
  std::vector<Others> othersAfter(Moment moment) const {
    const Others idle{"true", 3, -1}, anew{GetParam().writeAnew, 2, 3},
        copy{"cp $(dirname $T)/roads.* $(dirname $F)", 2, 3}, remove{"rm -f $(dirname $F)/roads.*", 3, -1},
        edit{GetParam().edit, 7 + GetParam().added, 3};
    switch (moment) {
      case begun:
        return {idle, copy};
      case half:
        return {idle, anew, remove};
      case whole:
        return {idle, edit, copy};
      case twice:
        return {idle, copy, remove};
    }
    return {};
  }
  void act(const Others& others) const {
    const std::string ours = file(GetParam().file), theirs = file(std::string("theirs/") + GetParam().file);
    run("F='" + ours + "' T='" + theirs + "'; " + others.command);
  }
  void expectEnd(const Others& others, const std::string& when) {
    SCOPED_TRACE(when + ", others: " + others.command);
    EXPECT_EQ(sizeOf("roads"), others.there);
    EXPECT_EQ(sizeOf("roads_replaced"), others.replaced);
    EXPECT_EQ(sizeOf("roads_replaced2"), -1);
    replace(4);
    EXPECT_EQ(sizeOf("roads"), 4) << "the next run succeeds";
    run("rm -f " + file("roads") + "*");
    EXPECT_EQ(run("ls -A " + folder.path().string()), "theirs\n") << "nothing is left";
  }
};
INSTANTIATE_TEST_SUITE_P(Sorts, FolderRecovery, ::testing::ValuesIn(kSorts),
                         [](const auto& sort) { return sort.param.name; });

TEST_P(FolderRecovery, LosesNothingWhenARunIsKilled) {
  for (const Moment moment : {begun, half, whole, twice})
    for (const Others& others : othersAfter(moment)) {
      write(place(), 3);
      killAt(moment);
      act(others);
      expectEnd(others, "killed at " + std::to_string(moment));
    }
}

TEST_P(FolderRecovery, LosesNothingWhenARunFails) {
  for (const Moment moment : {half, whole, twice})
    for (const Others& others : othersAfter(moment)) {
      write(place(), 3);
      auto run = workUntil(moment);
      const auto messages = create<IGPMessages>(CLSID_GPMessages);
      act(others);
      EXPECT_EQ(run->finish(E_FAIL, messages.get()), E_FAIL);
      EXPECT_EQ(textOf(messages.get(), 0).find("roads_replaced") != std::string::npos, others.replaced != -1);
      run.reset();
      expectEnd(others, "failed at " + std::to_string(moment));
    }
}

// Other programs may make two datasets whose names differ by letter case alone. One of them is replaced.
TEST_P(FolderRecovery, LeavesItsNamesakeInOtherLetters) {
  const std::string ours = folder.path().string();
  for (const HRESULT result : {E_FAIL, S_OK})
    for (const Moment moment : {begun, whole, twice}) {
      SCOPED_TRACE(std::to_string(moment) + (result == S_OK ? " succeeds" : " fails"));
      write(place(), 3);
      run("for f in " + ours + "/theirs/*; do cp $f " + ours + "/ROADS.${f#*/roads.}; done");
      EXPECT_EQ(workUntil(moment)->finish(result, nullptr), result);
      EXPECT_EQ(sizeOf("ROADS"), 2);
      EXPECT_EQ(sizeOf("roads"), result == E_FAIL ? 3 : moment == begun ? 2 : moment == whole ? 7 : 9);
      run("rm -f " + ours + "/*.*");
    }
}

// Another program has looked at the folder before, and writes the same dataset when the run is dead.
TEST_P(FolderRecovery, LeavesNothingToWhoIsAlreadyThere) {
  write(place(), 3);
  const auto held = place().workspace();
  killAt(whole);
  ReplacedOutputs run(true);
  replace(4);
  EXPECT_OK(run.finish(S_OK, nullptr));
  Replacement::endAbandoned(held.get(), Tidying::ofAll);
  EXPECT_EQ(sizeOf("roads"), 4);
  EXPECT_EQ(sizeOf("roads_replaced"), -1);
}

TEST_P(FolderRecovery, ReplacesItsNamesakeInOtherLettersWhole) {
  if (GetParam().kind == DataKind::raster) GTEST_SKIP() << "its new file has the old one's letters";
  write(place(), 3);
  const std::string ending = fs::path(GetParam().file).extension();
  const Place other = Place::at(folder.file(widened("ROADS" + ending)).c_str(), L"", GetParam().kind);
  KilledChild([&] {
    auto run = std::make_unique<ReplacedOutputs>(true);
    NewData made(other, GetParam().kind, true);
    write(made.draft(), 7), made.keep();
    return run;
  });
  EXPECT_EQ(sizeOf("roads"), 3);
  EXPECT_EQ(run("ls -A " + folder.path().string() + " | grep -i '^roads.*" + ending + "$'"),
            GetParam().file + std::string("\n"));
}

// A later step may change what an earlier one has kept.
TEST_P(FolderRecovery, TakesBackRastersThatWereChangedInPlace) {
  if (GetParam().kind != DataKind::raster) GTEST_SKIP() << "tables are changed by cursors";
  write(place(), 3);
  const auto run = workUntil(whole);
  ASSERT_OK(
      query<IDatasetSchemaEdit>(place().open())->AlterSpatialReference(spatialReferenceOf(25833).get()));
  EXPECT_EQ(run->finish(E_FAIL, nullptr), E_FAIL);
  EXPECT_EQ(sizeOf("roads"), 3);
  EXPECT_EQ(sizeOf("roads_replaced"), -1);
}

// A program that has only just found a file must not miss it a moment later.
TEST_P(FolderRecovery, ShowsReadersTheOldOrTheNew) {
  if (GetParam().kind == DataKind::raster) GTEST_SKIP() << "a raster is missed for a moment";
  write(place(), 3);
  const pid_t writer = ::fork();
  if (writer == 0) {
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (int i = 0; i < 60; ++i) replace(3 + i % 2);
    ::_exit(0);
  }
  for (int status = 0; ::waitpid(writer, &status, WNOHANG) == 0;) {
    const int size = sizeOf("roads");
    ASSERT_TRUE(size == 3 || size == 4) << size;
  }
}

// The old data is aside as long as tools write to its place.
TEST_P(FolderRecovery, ShowsReadersTheOldWhileNothingNewIsThere) {
  if (GetParam().kind == DataKind::raster) GTEST_SKIP() << "a raster is missed until then";
  write(place(), 3);
  KilledChild writer([&] { return workUntil(begun); });
  EXPECT_FALSE(fs::exists(file(GetParam().file)));
  EXPECT_EQ(sizeOf("roads"), 3);
  writer.kill();
  EXPECT_EQ(sizeOf("roads"), 3);
}

}  // namespace
}  // namespace qiro::test
