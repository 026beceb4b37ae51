// Files that step aside or go, and processes that die meanwhile.
#include "platform/os/asidefiles.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <functional>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "tests/platform/os/poordrive.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// A child process puts files aside in a temporary folder and dies, then the parent tidies up after
// it and compares the whole folder with one string. Both work on the same files, but nothing that
// the child changes in memory comes back.
class Aside : public ::testing::Test {
 protected:
  void write(const std::string& name, const std::string& text) const {
    fs::create_directories((folder.path() / name).parent_path());
    std::ofstream(folder.path() / name) << text;
  }
  void dieAfter(const std::function<void()>& steps) const {
    const pid_t victim = fork();
    if (victim == 0) {
      steps();
      // Returning instead would let the child run the rest of the test beside its parent, in the
      // same folder.
      _exit(0);
    }
    int status = -1;
    waitpid(victim, &status, 0);
    ASSERT_EQ(status, 0);
  }
  // Tidies up first, so a call changes the folder and does not just look at it. Names with a
  // leading dot are listed too, so comparing the whole string also shows that no hidden folder was
  // left. A folder appears with nothing after its "=". Sorting is needed because
  // directory_iterator promises no order.
  std::string content() const {
    AsideFiles::endAbandoned(folder.path(), Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
    std::vector<std::string> found;
    for (const auto& entry : fs::directory_iterator(folder.path())) {
      std::string text;
      readFile(fromUtf8(entry.path().string()), text);
      found.push_back(entry.path().filename().string() + "=" + text);
    }
    std::ranges::sort(found);
    std::string all;
    for (const std::string& each : found) all += (all.empty() ? "" : " ") + each;
    return all;
  }

  const test::TemporaryFolder folder;
  const AsideFiles::Names roads = {{"roads.shp", "roads.dbf"}, {"roads.shp", "roads.dbf"}, {"roads.prj"}};
};

TEST_F(Aside, FilesOfTheDeadComeBackBesideWhatOthersHavePutThere) {
  for (const char* name : {"roads.shp", "roads.dbf", "roads.prj"}) write(name, "old");
  // The dead process has noted its half file as new, so tidying may delete it and put the old one
  // back.
  dieAfter([&] {
    const AsideFiles old(folder.path(), roads);
    write("roads.dbf", "half");
    AsideFiles::noteNew(folder.path(), {folder.path() / "roads.dbf"});
  });
  EXPECT_EQ(content(), "roads.dbf=old roads.prj=old roads.shp=old");
  dieAfter([&] { const AsideFiles old(folder.path(), roads); });
  // This file came after the death and no note speaks of it, so it keeps its name. The old set
  // then takes another name as a whole: if just the .dbf were renamed, the old roads.shp would
  // stand beside rows that are not its own.
  write("roads.dbf", "of others");
  EXPECT_EQ(content(),
            "roads.dbf=of others roads.prj=old roads_replaced.dbf=old roads_replaced.prj=old "
            "roads_replaced.shp=old");
}

TEST_F(Aside, FilesOfTheDeadComeBackBesideOthersWhateverTheyAreCalled) {
  write("roads.dbf", "old"), write("towns.dbf", "old");
  dieAfter([&] {
    const AsideFiles old(folder.path(), {{"roads.dbf", "towns.dbf"}, {"roads.dbf", "towns.dbf"}});
  });
  write("roads.dbf", "of others"), write("towns.dbf", "of others");
  EXPECT_EQ(content(),
            "roads.dbf=of others roads_replaced.dbf=old towns.dbf=of others towns_replaced.dbf=old");
}

// A copy that keeps its time goes into the very file that the dead one was writing.
TEST_F(Aside, RestoredFilesStayWhereAProcessDiedWhileItWrote) {
  for (const bool isRestored : {false, true}) {
    const fs::path file = folder.path() / "a.dbf";
    write("a.dbf", "old");
    dieAfter([&] {
      const AsideFiles old(folder.path(), {{"a.dbf"}, {"a.dbf"}});
      const AsideFiles::Writing writing(file, true);
      writing.begin();
      write("a.dbf", "half");
    });
    if (isRestored) {
      write("a.dbf", "backup");
      // A day earlier than the write, like a copy that brings its own time along. The ofstream
      // wrote into the file that was there, so the name cannot tell the backup from the half file
      // of the dead.
      fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(24));
    }
    EXPECT_EQ(content(), isRestored ? "a.dbf=backup a_replaced.dbf=old" : "a.dbf=old");
  }
}

// Anybody may make a folder of that name where he may write; one that he can write to is not believed.
TEST_F(Aside, FilesComeBackWhereAnotherUserHasTakenTheNameOfTheHiddenFolder) {
  const fs::path taken = folder.path() / (".replacing-" + std::to_string(geteuid()));
  fs::create_directory(taken);
  fs::permissions(taken, fs::perms::all);
  for (const char* name : {"roads.shp", "roads.dbf", "roads.prj"}) write(name, "old");
  dieAfter([&] { const AsideFiles old(folder.path(), roads); });
  EXPECT_FALSE(fs::exists(folder.path() / "roads.shp"));
  EXPECT_EQ(content(), taken.filename().string() + "= roads.dbf=old roads.prj=old roads.shp=old");
}

TEST_F(Aside, WhatIsDecidedTogetherStaysSo) {
  for (const bool isDecided : {false, true}) {
    for (const char* name : {"a.dbf", "b.dbf", "c.dbf"}) write(name, "old");
    dieAfter([&] {
      AsideFiles a(folder.path(), {{"a.dbf"}, {"a.dbf"}}), b(folder.path(), {{"b.dbf"}, {"b.dbf"}});
      const AsideFiles c(folder.path(), {{"c.dbf"}, {"c.dbf"}});
      for (const char* name : {"a.dbf", "b.dbf", "c.dbf"}) {
        write(name, "new");
        AsideFiles::noteNew(folder.path(), {folder.path() / name});
      }
      if (!isDecided) return;
      AsideFiles::decide({&a, &b});
      // The child dies after it has dropped b and not a, yet the decision holds for both; c took
      // no part in it and comes back old.
      b.drop();
    });
    EXPECT_EQ(content(), isDecided ? "a.dbf=new b.dbf=new c.dbf=old" : "a.dbf=old b.dbf=old c.dbf=old");
  }
}

// The child may make one change more in each round, 0, 1, 2 and so on, until it ends with status
// 0. However far it came, tidying must leave both files or neither.
TEST_F(Aside, DeletedFilesGoTogether) {
  const std::string all = "roads.dbf=old roads.shp=old";
  int deaths = 0, left = 0, status = -1;
  for (; status != 0; ++deaths) {
    ASSERT_LT(deaths, 100);
    for (const std::string& name : roads.old) write(name, "old");
    if (const pid_t victim = fork(); victim == 0) {
      test::poorDrive = {.folder = folder.path().string(), .changesUntilDeath = deaths};
      AsideFiles::remove(folder.path(), roads.old);
      _exit(0);
    } else {
      waitpid(victim, &status, 0);
    }
    const std::string found = content();
    EXPECT_TRUE(found == all || found.empty()) << found;
    left += found == all;
  }
  // More than two rounds must have kept both files, or the deaths would hardly have tried the
  // steps before the deletion is settled.
  EXPECT_GT(left, 2);
  EXPECT_EQ(content(), "");
}

// A folder that a stranger has packed brings what looks like the record of a dead run: he has made it up, has taken it
// from another folder of this user, or has changed the one that lay here.
enum class Record { madeUp, taken, changed };

class OfStrangers : public Aside, public ::testing::WithParamInterface<Record> {
 protected:
  // Answers where it lies now.
  fs::path bring(const std::string& file) const {
    const fs::path holder = folder.path() / (".replacing-" + std::to_string(geteuid()));
    if (GetParam() == Record::madeUp) {
      fs::create_directories(holder / "7-00000000-abcdef/old");
    } else {
      const test::TemporaryFolder other;
      const fs::path place = GetParam() == Record::taken ? other.path() : folder.path();
      std::ofstream(place / file) << "packed";
      dieAfter([&] { const AsideFiles old(place, {{file}, {file}}); });
      if (GetParam() == Record::taken)
        fs::copy(place / holder.filename(), holder, fs::copy_options::recursive);
    }
    // With locks out of the way, the record is what the iterator below meets first.
    fs::remove(holder / "locks");
    return *fs::directory_iterator(holder);
  }
};
INSTANTIATE_TEST_SUITE_P(Records, OfStrangers, ::testing::Values(Record::madeUp, Record::taken));
// A suite of its own, because the values are bound to the fixture's name and Record::changed is
// tried with links alone.
class LinksOfStrangers : public OfStrangers {};
INSTANTIATE_TEST_SUITE_P(Records, LinksOfStrangers,
                         ::testing::Values(Record::madeUp, Record::taken, Record::changed));

TEST_P(OfStrangers, RecordsDeleteNothing) {
  const fs::path record = bring("readme");
  write("readme", "packed"), write("thesis", "mine");
  // These entries claim readme and thesis as new files of the dead run, which tidying would
  // delete. The zero bytes are written as single characters, since a string literal would be cut
  // off at them.
  std::ofstream(record / "names") << "old readme" << '\0' << "new readme" << '\0' << "new thesis" << '\0';
  fs::create_directories(record / "states");
  std::ofstream(record / "states/readme").flush();
  fs::last_write_time(record / "states/readme", fs::last_write_time(folder.path() / "readme"));
  EXPECT_NE(content().find("readme=packed thesis=mine"), std::string::npos) << content();
}

TEST_P(LinksOfStrangers, BringNoFilesFromElsewhere) {
  const test::TemporaryFolder home;
  std::ofstream(home.path() / "key") << "secret";
  const fs::path record = bring("key");
  if (GetParam() == Record::madeUp) std::ofstream(record / "names") << "old key" << '\0';
  fs::remove_all(record / "old");
  // If tidying followed this link, key would come back from home and its text would turn up in the
  // listing.
  fs::create_symlink(home.path(), record / "old");
  EXPECT_EQ(content().find("secret"), std::string::npos) << content();
}

TEST_F(Aside, WriteProtectedFilesStay) {
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  for (const char* name : {"roads.shp", "roads.dbf"}) write(name, "old");
  fs::permissions(folder.path(), fs::perms(0777));
  // Renaming and deleting ask for rights on the folder, which are wide open here, so the system
  // itself would let roads.dbf go. The refusal has to come from the file's own mode, and roads.shp
  // must stay as well.
  fs::permissions(folder.path() / "roads.dbf", fs::perms(0444));
  if (user == 0) {
    ASSERT_EQ(seteuid(nobody), 0);  // root may write whatever the file says
  }
  EXPECT_THROW(AsideFiles(folder.path(), roads), Failure);
  EXPECT_THROW(AsideFiles::remove(folder.path(), roads.old), Failure);
  ASSERT_EQ(seteuid(user), 0);
  EXPECT_EQ(content(), "roads.dbf=old roads.shp=old");
}

}  // namespace
}  // namespace qiro
