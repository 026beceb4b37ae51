// Copies of geodatabases as whole files, while others use them.
#include "platform/geodatabase/filecopy.h"

#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>
#include <fstream>
#include <set>
#include <thread>

#include "platform/com/answer.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/stagedfolder.h"
#include "platform/os/utf8.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherpeople.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;
using store::Database;

// Names given to path(), ask() and copy() are relative to the folder of the test, which is new for
// each test. ask() goes through askSqlite(), while copy() runs the code under test in this
// process, so locks of this process and of others both come into play.
class FileCopy : public ::testing::Test {
 protected:
  std::string path(const char* name) const { return (folder.path() / name).string(); }
  std::string ask(const char* name, const std::string& sql) const { return askSqlite(path(name), sql); }
  // 20,000 accounts in 20 MB, so that a copy takes its time; all they have is always 0 together.
  void makeAccounts(const std::string& journal) {
    EXPECT_EQ(
        ask("bank.gpkg", "PRAGMA journal_mode = " + journal +
                             "; CREATE TABLE accounts (id INTEGER PRIMARY KEY, has INTEGER, notes BLOB);"
                             "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000) "
                             "INSERT INTO accounts SELECT i, 0, randomblob(1000) FROM n"),
        journal);
  }
  // The failure's words, or nothing.
  std::string copy(const char* from, const char* to) {
    // Only a Failure becomes text. An exception of another type passes through and fails the test
    // by itself.
    try {
      copyFile(folder.file(fromUtf8(from)), folder.file(fromUtf8(to)));
      return "";
    } catch (const Failure& failure) {
      return narrow(failure.words);
    }
  }
  TemporaryFolder folder;
};

// Another process moves money between accounts all over the file, as fast as it can.
class Bank {
 public:
  // In the child fork() gives 0 and the constructor goes on to become the shell; in the parent
  // process_ is the id of the child and the constructor is done.
  explicit Bank(const std::string& file) : process_(fork()) {
    if (process_ != 0) return;
    // A process group of its own lets the destructor end the shell together with the programs of
    // its pipe.
    setpgid(0, 0);
    // Each transaction takes 1 from account 1 and gives it to one other: random() % 19999 without
    // its sign is 0 to 19998, so the id is 2 to 20000. After three commits account 1 has -3 and
    // the sum is still 0. The new notes make sure that pages all over the file are written.
    // Through .timeout the program waits up to 30 seconds for a lock before it reports an error,
    // which would go to the log.
    const std::string command =
        "(echo .timeout 30000; echo 'PRAGMA synchronous = OFF;'; yes 'BEGIN IMMEDIATE; "
        "UPDATE accounts SET has = has - 1 WHERE id = 1; "
        "UPDATE accounts SET has = has + 1, notes = randomblob(1000) WHERE id = 2 + abs(random() % 19999); "
        "COMMIT;') | sqlite3 " +
        file + " >" + file + ".log 2>&1";
    // execl() returns only when it fails. The child then leaves by _Exit(), without running
    // destructors or exit handlers it has inherited from the test program.
    execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    std::_Exit(1);
  }
  // The negative number addresses the whole group. Only the shell is a child of this process, so
  // it is the one to wait for.
  ~Bank() { kill(-process_, SIGKILL), waitpid(process_, nullptr, 0); }

 private:
  pid_t process_;
};

// Runs each test once per journal mode, because unfinished or recent changes lie in different
// files: the old pages in a journal with "delete", the new ones in a log with "wal".
class CopyOfBusyFile : public FileCopy, public ::testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Journals, CopyOfBusyFile, ::testing::Values("wal", "delete"),
                         [](const auto& journal) { return std::string(journal.param); });

TEST_P(CopyOfBusyFile, IsOfOneMoment) {
  makeAccounts(GetParam());
  auto bank = std::make_unique<Bank>(path("bank.gpkg"));
  // Only copies that show a transfer count towards the ten. If four copies show 0, 0, 120 and 300
  // transfers, copies goes 0, 0, 1, 2, and from the second counted one on each must show more than
  // the one before it, so a stale copy fails.
  for (int copies = 0, before = 0; copies < 10;) {
    ASSERT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
    // A copy with pages of two moments would have one half of a transfer without the other, and a
    // sum other than 0, or a broken tree that integrity_check finds.
    ASSERT_EQ(ask("copy.gpkg", "PRAGMA integrity_check; SELECT count(*), sum(has) FROM accounts"),
              "ok\n20000|0");
    // Account 1 loses 1 per transaction, so its debt is the number of transactions the copy
    // contains.
    const int moved = -std::stoi(ask("copy.gpkg", "SELECT has FROM accounts WHERE id = 1"));
    EXPECT_TRUE(moved > before || copies == 0);
    copies += moved > 0;  // the other process takes a while to begin
    before = moved;
  }
  bank.reset();  // most likely in the middle of a transaction
  // Now nobody is left to finish or take back what the killed program had begun; the copy must
  // still hold whole transactions only.
  EXPECT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
  EXPECT_EQ(ask("copy.gpkg", "PRAGMA integrity_check; SELECT sum(has) FROM accounts"), "ok\n0");
  std::ifstream log(path("bank.gpkg.log"));
  // The log takes both output and errors of sqlite3, so a transaction that was refused because of
  // the copying would have left its message here.
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(log), {}), "");  // nobody was turned away
}

// What this process has not committed yet is in no copy, and stays locked for others.
TEST_P(CopyOfBusyFile, LeavesItsOwnWritersAlone) {
  makeAccounts(GetParam());
  Database writer(folder.file(L"bank.gpkg"), Database::Mode::open);
  // Takes the write lock and deletes the ids 1 to 9, not committed yet.
  writer.run("BEGIN IMMEDIATE; DELETE FROM accounts WHERE id < 10");
  EXPECT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
  EXPECT_EQ(ask("copy.gpkg", "SELECT count(*) FROM accounts"), "20000");
  // This sqlite3 has no timeout, so it reports the lock immediately instead of waiting. Closing
  // any descriptor of a file drops all POSIX locks the process has on it; had the copying done
  // that to the writer, this DELETE would succeed and print nothing.
  EXPECT_NE(answerOf("sqlite3 '" + path("bank.gpkg") + "' 'DELETE FROM accounts'"), "");  // at once
  writer.run("COMMIT");
  // The writer's transaction has survived the copying: its COMMIT works, and the new copy lacks
  // the 9 rows, 20000 - 9 = 19991.
  EXPECT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
  EXPECT_EQ(ask("copy.gpkg", "SELECT count(*) FROM accounts"), "19991");
}

// While somebody reads an older state, the newest one stays in the log.
TEST_F(FileCopy, HasWhatOnlyTheLogHas) {
  makeAccounts("wal");
  Database reader(folder.file(L"bank.gpkg"), Database::Mode::open);
  // BEGIN alone reads nothing yet; it is the SELECT that fixes the state this connection sees.
  // Until it ends, a checkpoint cannot carry later changes over into the database file, so a copy
  // of that file without its log would still count 20000.
  reader.run("BEGIN; SELECT count(*) FROM accounts");
  ask("bank.gpkg", "DELETE FROM accounts WHERE id < 10");
  EXPECT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
  EXPECT_EQ(ask("copy.gpkg", "PRAGMA integrity_check; SELECT count(*) FROM accounts"), "ok\n19991");
}

// A program that died in the middle of writing left the way back. Who may not write cannot go it.
TEST_F(FileCopy, HasNoHalfTransactions) {
  makeAccounts("delete");
  const fs::path dead = path("dead");
  fs::create_directory(dead);
  {
    Database writer(folder.file(L"bank.gpkg"), Database::Mode::open);
    // With a cache of 10 pages SQLite must write changed pages to the file long before a commit.
    // So the file has some accounts with 1 and others with 0, and the journal has the old pages.
    writer.run("PRAGMA synchronous = OFF; PRAGMA cache_size = 10; BEGIN; UPDATE accounts SET has = 1");
    // Taken while the transaction is still open, these two files are what a crash would have left.
    for (const char* name : {"bank.gpkg", "bank.gpkg-journal"}) fs::copy_file(path(name), dead / name);
  }
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  // Sets the rights first and changes the user after that, since the other user could not change
  // the rights of these files. For the same reason the test goes back to its own user before it
  // calls this again. The outer folder is opened to all so that the other user gets as far as
  // "dead". The result is that of seteuid(), 0 for success.
  const auto allow = [&](bool writing) {
    fs::permissions(folder.path(), fs::perms(0755));
    fs::permissions(dead / "bank.gpkg", fs::perms(writing ? 0644 : 0444));
    fs::permissions(dead, fs::perms(writing ? 0755 : 0555));
    return seteuid(writing || user != 0 ? user : nobody);  // root may write whatever the folder says
  };
  ASSERT_EQ(allow(false), 0);
  // Opening has to play the journal back, which means writing to the file. Refusal is right here:
  // reading on without it would show half a transaction.
  EXPECT_THROW(Database(folder.file(L"dead/bank.gpkg"), Database::Mode::open), Failure);
  ASSERT_EQ(seteuid(user), 0);
  ASSERT_EQ(allow(true), 0);
  // With the rights back, the unfinished UPDATE is undone for the copy: the sum is 0, not the
  // number of accounts that had been reached.
  EXPECT_EQ(copy("dead/bank.gpkg", "copy.gpkg"), "");
  EXPECT_EQ(ask("copy.gpkg", "PRAGMA integrity_check; SELECT sum(has) FROM accounts"), "ok\n0");
}

TEST_F(FileCopy, ThatFailsLeavesNothing) {
  makeAccounts("delete");
  // EXPECT_EXIT runs this in a child process, so the limit and the ignored signal do not stay with
  // the tests that follow.
  const auto copyOnFullDisk = [&] {
    std::signal(SIGXFSZ,
                SIG_IGN);  // no file may grow beyond a limit: to the writer it looks like a full disk
    // The original has about 20 MB, so writing fails after some 4 MB, in the middle of the copy.
    const rlimit limit{4'000'000, 4'000'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    // The exit code is 0 when the copy reported a failure and 1 when it claimed success.
    std::_Exit(copy("bank.gpkg", "copy.gpkg").empty() ? 1 : 0);
  };
  EXPECT_EXIT(copyOnFullDisk(), ::testing::ExitedWithCode(0), "");
  // The one entry left is bank.gpkg: no partial copy, no temporary file beside it.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST_F(FileCopy, IsForThoseWhoMayUseTheOriginal) {
  makeAccounts("delete");
  // Octal modes of the original and of its copy. An original that its owner can only read, 0400,
  // gives a copy the owner can write, 0600, but nobody else gains anything; 0664 stays as it is.
  // The copy is removed after each round so that the next one does not meet its rights.
  for (const auto& [original, its] : {std::pair(0400, 0600), std::pair(0664, 0664)}) {
    fs::permissions(path("bank.gpkg"), fs::perms(original));
    EXPECT_EQ(copy("bank.gpkg", "copy.gpkg"), "");
    EXPECT_EQ(fs::status(path("copy.gpkg")).permissions(), fs::perms(its));
    fs::remove(path("copy.gpkg"));
  }
}

// Ben of the office copies a file, and a geodatabase. His neighbours are those of his usual group.
TEST_F(FileCopy, ShowsNothingToTheCopiersOwnGroup) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  // Three ways in which a folder decides on new files: by the group of whoever creates them, by
  // the group of the folder through the setgid bit, and by a default list that names group 4711.
  constexpr const char kPlain[] = "chown 4713:4713 to", kOffices[] = "chgrp 4711 to && chmod 2775 to",
                       kListed[] = "setfacl -m u:4713:rwx,d:g::-,d:g:4711:rwx,d:o::- to";
  // "rw --" means that the colleague may read and write and the neighbour neither. In the first
  // case a plain new file would get group 4713, and mode 660 would open it to the neighbours, so
  // the group must get nothing. In the case with a list, the group bits of the mode are really the
  // mask of the list and show rw although the group has no rights; copying the mode alone would
  // give them away.
  const struct {
    const char *name, *folder, *original;
    const char* rights;  // of a colleague and of a neighbour to the copy
  } cases[] = {
      {"the office's alone", kPlain, "chgrp 4711 * && chmod 660", "-- --"},
      {"the office's alone, to read", kPlain, "chgrp 4711 * && chmod 640", "-- --"},
      {"for all to read", kPlain, "chgrp 4711 * && chmod 664", "r- r-"},
      {"for all", kPlain, "chgrp 4711 * && chmod 666", "rw rw"},
      {"his group's", kPlain, "chgrp 4713 * && chmod 660", "-- rw"},
      {"his by a list, and not his group's", kPlain, "chgrp 4713 * && setfacl -m u:4713:rw,g::-,o::-",
       "-- --"},
      {"within the office", kOffices, "chgrp 4711 * && chmod 660", "rw --"},
      {"his own, to the office", kOffices, "chown 4713:4713 * && chmod 660", "rw --"},
      {"his own and closed, to the office", kOffices, "chown 4713:4713 * && chmod 600", "-- --"},
      {"to a folder with a list", kListed, "chgrp 4711 * && chmod 660", "rw --"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    const TemporaryFolder place;
    const auto in = [&](const std::string& command) {
      return answerOf("cd '" + place.path().string() + "' && " + command);
    };
    // The order counts: the shell expands * before "to" exists, so the rights of the original go
    // to the two files only, and the folder gets its own afterwards. Any message of a failed
    // command makes the answer differ from "".
    ASSERT_EQ(in("echo text >a.txt && sqlite3 a.gpkg 'CREATE TABLE t (a)' && " + std::string(each.original) +
                 " * && chmod 755 . && mkdir to && " + each.folder),
              "");
    as(kBen, [&] {
      for (const wchar_t* const name : {L"a.txt", L"a.gpkg"})
        copyFile(place.path().wstring() + L"/" + name, place.path().wstring() + L"/to/" + name);
    });
    // The colleague is user 4712 with 4711 as a further group, the neighbour user 4799 with group
    // 4713 only. $who is left unquoted to fall apart into the options of setpriv, and $0 is the
    // file name passed to the inner shell. Each of the two prints its pair and a space, hence the
    // space after the expected rights.
    for (const char* const name : {"a.txt", "a.gpkg"})
      EXPECT_EQ(
          in("for who in '4712 --regid 4712 --groups 4711' '4799 --regid 4713 --clear-groups'; do setpriv --reuid "
             "$who sh -c '[ -r to/$0 ] && r=r || r=-; [ -w to/$0 ] && w=w || w=-; echo -n \"$r$w \"' " +
             std::string(name) + "; done"),
          std::string(each.rights) + " ")
          << in("getfacl -n to/" + std::string(name));
  }
}

// What links lead to goes along, and a circle of links ends. A stranger's geodatabase gets nothing by them.
TEST_F(FileCopy, OfAFolderHasWhatItsLinksLeadTo) {
  const auto write = [&](const char* name) { std::ofstream(path(name)) << name; };
  for (const char* name : {"far", "maps", "maps/a", "maps/a/b", "maps/towns.gdb"})
    fs::create_directory(path(name));
  for (const char* name : {"far/secret.txt", "maps/plan.txt", "maps/a/notes.txt"}) write(name);
  // Of these links, "linked" and "one.txt" lead out of the copied folder and must arrive as a real
  // folder and file. "round" leads to maps and "again" to maps/a, both above themselves, and are
  // left out. The one in towns.gdb stays a link, so the text of the secret is not in the copy, and
  // so does "dead", which has no target.
  fs::create_symlink("../far", path("maps/linked"));
  fs::create_symlink("../far/secret.txt", path("maps/one.txt"));
  fs::create_symlink("../..", path("maps/a/b/round"));
  fs::create_symlink("../a", path("maps/a/again"));
  fs::create_symlink("../../far/secret.txt", path("maps/towns.gdb/x.tif"));
  fs::create_symlink("nowhere", path("maps/dead"));
  copyFolder(folder.file(L"maps"), folder.file(L"copy"));
  std::set<std::string> files;
  // The iterator does not go through links to folders, and "@" marks what is still a link. So
  // "linked/secret.txt" in the result proves that the folder itself was copied.
  for (const auto& entry : fs::recursive_directory_iterator(path("copy")))
    files.insert(entry.path().lexically_relative(path("copy")).string() + (entry.is_symlink() ? "@" : ""));
  EXPECT_EQ(files, (std::set<std::string>{"a", "a/b", "a/notes.txt", "dead@", "linked", "linked/secret.txt",
                                          "one.txt", "plan.txt", "towns.gdb", "towns.gdb/x.tif@"}));
}

TEST_F(FileCopy, OfAFolderKeepsNamesakesInOtherLettersApart) {
  fs::create_directory(path("maps"));
  // Each database holds its own spelling, so a copy taken from a namesake shows in the text, not
  // just in a missing file.
  for (const char* name : {"towns", "Towns", "TOWNS"})
    ask(("maps/" + std::string(name) + ".gpkg").c_str(),
        "CREATE TABLE names (name); INSERT INTO names VALUES ('" + std::string(name) + "')");
  copyFolder(folder.file(L"maps"), folder.file(L"copy"));
  for (const char* name : {"towns", "Towns", "TOWNS"})
    EXPECT_EQ(ask(("copy/" + std::string(name) + ".gpkg").c_str(), "SELECT name FROM names"), name);
}

TEST_F(FileCopy, IntoAFolderTakesNoNameFromOthers) {
  const auto write = [&](const std::string& name, const char* text) {
    std::ofstream(path(name.c_str())) << text;
  };
  const auto read = [&](const char* name) {
    std::ifstream file(path(name));
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  for (const char* name : {"from", "from/sub", "to", "to/sub"}) fs::create_directory(path(name));
  for (const char* name : {"a", "sub/b", "sub/c", "skipped"}) write("from/" + std::string(name), "new");
  write("to/sub/b", "old");
  // Only sub/b is in both folders, yet "a" must not arrive either: one name already taken refuses
  // the whole copy.
  EXPECT_THROW(copyFolderInto(folder.file(L"from"), folder.file(L"to"), SameNames::refuse), Failure);
  EXPECT_FALSE(fs::exists(path("to/a")));
  // The filter's second argument is the path relative to the source. With SameNames::keep the file
  // in the target wins, so to/sub/b still says "old".
  copyFolderInto(folder.file(L"from"), folder.file(L"to"), SameNames::keep,
                 [](const fs::path&, const fs::path& below) { return below != "skipped"; });
  EXPECT_EQ(read("to/a") + read("to/sub/b") + read("to/sub/c"), "newoldnew");
  // The four are a, sub, sub/b and sub/c; "skipped" or a leftover of the copying would make it
  // more.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(path("to")), {}), 4);
  // A target within its own source is refused.
  EXPECT_THROW(copyFolderInto(folder.file(L"from"), folder.file(L"from/sub"), SameNames::keep), Failure);
}

// One of its folders lets nobody write: what had its place already goes again.
TEST_F(FileCopy, IntoAFolderIsAllOrNothing) {
  for (const char* name : {"from", "from/sub", "to", "to/sub"}) fs::create_directory(path(name));
  for (const char* name : {"a", "b", "c", "sub/d", "e", "f", "g"})
    std::ofstream(path(("from/" + std::string(name)).c_str())) << name;
  fs::permissions(folder.path(), fs::perms(0755));
  fs::permissions(path("to"), fs::perms(0777));
  // Only sub/d cannot be placed. The other six files can, so some may already be in "to" when the
  // failure comes.
  fs::permissions(path("to/sub"), fs::perms(0555));
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  ASSERT_EQ(seteuid(user == 0 ? nobody : user), 0);  // root may write whatever the folder says
  EXPECT_THROW(copyFolderInto(folder.file(L"from"), folder.file(L"to"), SameNames::refuse), Failure);
  ASSERT_EQ(seteuid(user), 0);
  // Just the empty "sub" that was there before.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(path("to")), {}), 1);
}

// What a killed program has left the next one removes, also outside of its hidden folder when not all was
// there; what the living have stays.
TEST_F(FileCopy, TidiesUpBehindTheDead) {
  const pid_t dead = fork();
  if (dead == 0) {
    StagedFolder staged(folder.path().wstring());
    for (const char* const name : {"roads.shp", "roads.dbf"})
      std::ofstream(fs::path(staged.path()) / name) << name;
    StagedFolder::place(fs::path(staged.path()) / "roads.shp", folder.path() / "roads.shp");
    // _Exit() runs no destructor, so the staged folder stays behind as if the program had been
    // killed, with roads.shp placed and roads.dbf not.
    std::_Exit(0);
  }
  waitpid(dead, nullptr, 0);
  ASSERT_TRUE(fs::exists(path("roads.shp")));
  // Creating a StagedFolder does the tidying. The second one is made while the first is alive and
  // must leave it in place.
  const StagedFolder living(folder.path().wstring()), another(folder.path().wstring());
  EXPECT_FALSE(fs::exists(path("roads.shp")));
  EXPECT_TRUE(fs::exists(living.path()) && fs::exists(another.path()));
  const fs::path hidden = fs::path(living.path()).parent_path().parent_path();
  EXPECT_EQ(std::distance(fs::directory_iterator(hidden), {}), 3) << "two folders and their locks";
}

// Others find new geodatabases that are ready, or none.
TEST_F(FileCopy, NewGeodatabasesAreWholeWhoeverDies) {
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  for (int round = 0; round < 10; ++round) {
    const pid_t maker = fork();
    // In the child maker is 0 and the loop runs until the process is killed; in the parent the
    // condition is false at once.
    for (int i = 0; maker == 0; ++i) {
      const std::wstring name = std::to_wstring(round) + L"_" + std::to_wstring(i);
      factory->Create(folder.path().wstring().c_str(), name.c_str(), nullptr, 0, nullptr);
    }
    // Waits for the first geodatabase of this round, then for 0 to 9 ms more, so that the kills
    // hit the creation at different points.
    EXPECT_TRUE(comesTrue([&] { return fs::exists(path((std::to_string(round) + "_0.gdb").c_str())); }));
    usleep(static_cast<useconds_t>(1000 * round));
    kill(maker, SIGKILL), waitpid(maker, nullptr, 0);
  }
  for (const auto& entry : fs::directory_iterator(folder.path())) {
    if (entry.path().extension() != ".gdb") continue;
    const std::string file = entry.path().filename().string() + "/geodatabase.gpkg";
    // A folder that already has its final name must contain a database in which the entry for
    // qiro_fields has been written.
    EXPECT_EQ(ask(file.c_str(), "SELECT count(*) FROM gpkg_contents WHERE table_name = 'qiro_fields'"), "1");
  }
}

}  // namespace
}  // namespace qiro::test
