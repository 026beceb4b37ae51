// A geodatabase is one file whenever nobody writes there: so it can be copied, put back, shared and killed over, and other
// programs read and write it as they do with any file of SQLite. Each case is a short story of programs and of what people do
// to the files meanwhile.
#include <fcntl.h>
#include <grp.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <map>
#include <sstream>

#include "platform/gp/scriptobject.h"
#include "platform/os/memoryshare.h"
#include "platform/os/withoutwaiting.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherdisk.h"
#include "tests/support/otherprogram.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Runs short stories against one geodatabase file and checks along the way what it holds. AreWhole
// splits a step into a name and an act, and gives it to a shell, to expectRest, or through tell to
// a process of that name, where Program::obey or the notebook's script carries it out. A process
// begins with its name's first step and keeps its cursors and its workspace between steps, so
// later steps meet what earlier ones left open. What the processes share is the folder under
// data(). A failed step ends the story, since the counts build on each other.
enum class Drive {
  local,
  ofAGroup,   // ann, bob and eve are users of one group, and its folder is theirs
  onNetwork,  // ann and bob are at machines of their own, which share no memory, and "host" where the disk is
  small,
};

struct Case {
  const char* name;
  Drive drive;
  // "ann adds 5": what a program does, which begins with its first step. "nora" has a notebook (tests/data/notebook.py).
  // "$ cp …": what somebody does in a shell.
  std::vector<const char*> story;
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

constexpr const char* kLogEnds =
    "$ test $(sqlite3 $FILE 'PRAGMA journal_mode; PRAGMA journal_mode = DELETE' | tr -d '\\n') = waldelete";

// 400 cities lie in city.gdb when a story begins. Numbers say how many there are, or how many are added.
const Case kCases[] = {
    {"ABackupIsCopiedOverWhatAnIdleProgramHasOpen",
     Drive::local,
     {"$ cp $FILE backup", "ann adds 7", "bob counts 407", "$ cp backup $FILE", "rests 400", "ann counts 400",
      "ann adds 2", "bob appends", "ann copies", "rests 802", "$ cp backup new && mv new $FILE",
      "ann counts 400", "bob copies", "ann adds 1", "rests 401"}},
    // SQLite counts the same there then, and would go on with the rows that it knows.
    {"YesterdaysFileIsPutBackOnANetworkAndWrittenAsOften",
     Drive::onNetwork,
     {"$ cp $FILE backup", "ann adds 1", "ann counts 401",
      "$ cp backup $FILE && sqlite3 $FILE 'DELETE FROM cities WHERE rowid = 400'", "ann counts 399",
      "ann adds 1", "rests 400"}},
    // The same steps build it each night: SQLite counts as many changes of tables, and would look for them on their old pages.
    {"ANewFileIsCopiedOverYesterdaysEachNight",
     Drive::local,
     {"$ for n in 9 200; do ogr2ogr $n.gpkg africa.gpkg cities -nln towns -limit $n && "
      "ogr2ogr -update $n.gpkg africa.gpkg cities -limit $n; done; cp 9.gpkg $FILE",
      "ann counts 9", "$ cp 200.gpkg $FILE", "ann adds 1", "rests 201", "ann counts 201", "$ cp 9.gpkg $FILE",
      "ann counts 9", "ann adds 1", "rests 10", "ann writes 3", "$ cp 200.gpkg $FILE", "ann leaves",
      "rests 200"}},
    {"WhatAWriterHasInHandDoesNotDestroyAFileThatIsCopiedOverHis",
     Drive::local,
     {"$ for n in 1 2; do cp $FILE $n && sqlite3 $n \"DELETE FROM cities WHERE rowid = $n\"; done; cp 1 $FILE",
      "ann writes 3", "$ cp 2 $FILE", "ann leaves", "$ cmp 2 $FILE", "ann counts 399", "ann writes 3",
      "$ touch $FILE", "ann leaves", "rests 402"}},
    {"YesterdaysFileIsPutBackBehindAKilledWriter",
     Drive::local,
     {"$ cp $FILE backup", "ann stores 50", "ann dies", "$ cp backup $FILE", "bob counts 400", "bob adds 1",
      "rests 401"}},
    {"YesterdaysFileIsPutBackBehindAKilledReader",
     Drive::local,
     {"$ cp $FILE backup", "ann adds 50", "ann reads 10", "ann dies", "$ cp backup $FILE", "bob counts 400",
      "rests 400"}},
    {"YesterdaysFileIsPutBackBesideALog",
     Drive::local,
     {"$ cp $FILE backup", "$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null", "ann stores 200",
      "ann dies", "$ test -s $FILE-wal && cp backup $FILE", "bob counts 400", "rests 400"}},
    {"ALogEndsWhileSomebodyBeginsToWriteThere",
     Drive::local,
     {"nora switches", "nora leaves", "$ test -s $FILE-wal", "bob counts 401", "ann adds 1", "rests 402"}},
    {"ItDoesSoWhereTheDiskIs",
     Drive::onNetwork,
     {"nora switches", "nora leaves", "$ test -s $FILE-wal", "bob counts 401", "ann adds 1", "rests 402"}},
    {"AKilledWriterLosesNothing",
     Drive::local,
     {"ann stores 50", "ann dies", "bob counts 450", "bob writes 50", "bob dies", "ann adds 1", "rests 451"}},
    {"WhoOnlyReadsLeavesNothing",
     Drive::local,
     {"ann counts 400", "rests 400", "ann reads 1", "ann leaves", "rests 400"}},
    {"AllWriteInTheFolderOfAGroup",
     Drive::ofAGroup,
     {"$ test $(stat -c %a $FILE) = 664", "bob counts 400", "bob adds 3", "ann adds 2", "bob copies",
      "ann appends", "rests 805"}},
    {"OldFilesAreReadByWhoMayNotWriteThem",
     Drive::ofAGroup,
     {"$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null", "$ chmod 644 $FILE", "bob counts 400",
      "$ ! test -e $FILE-wal", "ann adds 1", "bob counts 401", kLogEnds, "rests 401"}},
    {"AProtectedFileIsReadAndLaterWritten",
     Drive::ofAGroup,
     {"ann adds 1", "$ chmod a-w $FILE", "ann counts 401", "bob counts 401", "$ chmod u+w $FILE",
      "ann adds 1", "rests 402"}},
    {"AColleagueIsKilledWhoGivesNoRights",
     Drive::ofAGroup,
     {"eve writes 5", "eve dies", "ann copies", "bob adds 1", "rests 401"}},
    {"MachinesWriteAtOnce",
     Drive::onNetwork,
     {"ann begins 8", "host begins 8", "bob begins 8", "ann waits", "bob waits", "host waits", "rests 424",
      "ann counts 424", "bob counts 424"}},
    {"OldFilesLoseTheirLogOnANetwork",
     Drive::onNetwork,
     {"$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null", "bob counts 400", "ann adds 1",
      "rests 401"}},
    {"WhoMayNotWriteIsKilled",
     Drive::ofAGroup,
     {"$ chmod 644 $FILE", "bob reads 10", "bob dies", "rests 400", "ann copies", "rests 400"}},
    {"WhoMayNotWriteLeavesALogThatHasNoIndex",
     Drive::ofAGroup,
     {"$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null", "$ chmod 644 $FILE", "ann stores 50",
      "ann dies", "$ test -s $FILE-wal && rm $FILE-shm", "bob is refused", "ann adds 1", kLogEnds,
      "rests 451"}},
    {"WhoMayNotWriteReadsBesideAWriter",
     Drive::ofAGroup,
     {"$ chmod 644 $FILE", "ann writes 50", "bob counts 400", "ann leaves", "bob counts 450", "rests 450"}},
    {"ADriveWithoutSharedMemoryDoes",
     Drive::onNetwork,
     {"ann adds 2", "ann copies", "bob counts 402", "$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null",
      "bob counts 402", "ann adds 1", "rests 403"}},
    {"WhoMayNotWriteReadsWhatAKilledWriterHasLeft",
     Drive::ofAGroup,
     {"$ chmod 644 $FILE", "ann stores 50", "ann dies", "bob counts 450", "ann adds 1", "rests 451"}},
    {"TheLastOfSeveralLeavesOneFile",
     Drive::local,
     {"ann begins 20", "bob begins 20", "eve begins 20", "ann waits", "bob waits", "eve waits", "rests 460",
      "eve begins 9", "bob begins 9", "ann begins 9", "ann waits", "bob waits", "eve waits", "rests 487"}},
    {"MachinesWaitForALogWhereTheDiskIs",
     Drive::onNetwork,
     {"ann adds 1", "host writes 5", "ann begins 1", "$ sleep 0.5", "host leaves", "ann waits",
      "bob counts 407", "rests 407"}},
    {"AScriptStandsAtARow",
     Drive::local,
     {"ann writes 5", "bob reads 1", "eve sorts 1", "ann leaves", "$ ! test -e $FILE-wal", "bob leaves",
      "eve leaves", "rests 405"}},
    // Another program shows a layer. It keeps the log for as long as it runs, and the file has all that it has.
    {"AProgramShowsALayerWhileOthersWrite",
     Drive::local,
     {"ann writes 5",
      "$ mkfifo quit && ((sqlite3 $FILE 'SELECT count(*) FROM cities' '.shell touch shown' '.read quit'; rm quit) > "
      "/dev/null &)",
      "$ until test -e shown; do sleep 0.1; done", "ann leaves", "bob adds 2", "ann copies", "bob appends",
      "$ cp $FILE copy.gpkg && test $(sqlite3 copy.gpkg 'SELECT count(*) FROM cities') = 807",
      "$ echo > quit; while test -e quit; do sleep 0.1; done", "ann adds 1", "rests 808"}},
    {"ASearchWhoseFieldsOthersChangeBeforeItsFirstRowBeginsAnew",
     Drive::local,
     {"ann asks", "$ sqlite3 $FILE 'ALTER TABLE cities RENAME country TO land'", "ann meets lands",
      "ann leaves", "rests 400"}},
    {"ACopyInTheMidstOfALoopHasAllThatWasTold",
     Drive::local,
     {"$ cp $FILE backup", "ann stands", "ann adds 3",
      "$ cp $FILE copy && test $(sqlite3 copy \"$COUNT\") = 403", "ann adds 2",
      "$ cp $FILE copy && test $(sqlite3 copy \"$COUNT\") = 405", "$ cp backup $FILE", "bob counts 400",
      "ann adds 1", "ann leaves", "rests 401"}},
    {"ANotebookReadsTheFileAsAFileBetweenItsRows",
     Drive::local,
     {"nora adds 1", "nora looks", "ann adds 2", "nora looks", "nora adds 1", "bob stores 3", "bob leaves",
      "nora looks", "nora adds 1", "ann copies", "nora leaves", "rests 408"}},
    // Plain SQLite would take the log away under it, as it has lost its lock on the file.
    {"ANotebookDoesSoWhereItKeepsALog",
     Drive::local,
     {"$ sqlite3 $FILE 'PRAGMA journal_mode = WAL' > /dev/null", "nora looks", "nora adds 1", "nora looks",
      "bob counts 401", "nora adds 1", "nora looks", "ann adds 2", "nora adds 1", "bob counts 405",
      "nora leaves", "ann adds 1", kLogEnds, "rests 406"}},
    {"AnotherProgramStaysInItsReadAndIsNamed",
     Drive::local,
     {"nora reads", "eve is kept out", "eve leaves", "bob counts 400", "nora leaves", "rests 400",
      "ann adds 1", "rests 401"}},
    // Scripts make what does not exist, and would write over it.
    {"NobodySaysThatALockedTableDoesNotExist",
     Drive::local,
     {"nora locks", "bob cannot tell", "nora leaves", "ann counts 400", "rests 400"}},
    {"ASearchOfAProgramStandsAtARow",
     Drive::local,
     {"eve searches", "eve goes 1", "bob adds 1", "nora adds 1", "eve goes 399", "eve leaves", "rests 402"}},
    {"ASortedSearchWaitsForItsFirstRow",
     Drive::local,
     {"eve ranks", "bob adds 1", "nora adds 1", "eve goes 400", "eve leaves", "rests 402"}},
    // What a transaction changes stays in memory; what has no room there stands in the file, and its journal takes it back.
    {"ALargeTransactionStopsNoReaders",
     Drive::local,
     {"eve fills 12", "bob counts 400", "nora looks", "eve keeps", "eve leaves", "bob counts 412",
      "rests 412"}},
    {"ATransactionWithoutRoomHasTheFileForItself",
     Drive::local,
     {"eve has no room", "eve fills 12", "bob awaits 412", "$ sleep 0.5", "eve keeps", "eve leaves",
      "bob waits", "rests 412"}},
    {"WhoIsKilledThereLeavesAJournal",
     Drive::local,
     {"ann has no room", "ann fills 12", "$ test -s $FILE-journal", "ann dies", "bob counts 400",
      "rests 400"}},
    {"WhatAWriterWhereTheDiskIsHasLeftGoesOnANetwork",
     Drive::onNetwork,
     {"host stores 5", "host dies", "ann counts 405", "rests 405"}},
    {"AFullDiskCanBeRead",
     Drive::small,
     {"$ cat /dev/zero > ballast 2> /dev/null; true", "ann cannot store", "bob counts 400", "$ rm ballast",
      "ann adds 1", "rests 401"}},
};

struct Order {
  char text[60];
};

// One script, in a process of its own.
class Program {
 public:
  explicit Program(std::wstring place) : place_(std::move(place)) {}

  // Carries out one order. The branches are no alternatives: "begins 8" first lets the story go on
  // and then adds eight rows, and "counts 407" reads and then closes what it has opened. Where the
  // second word is no number, number is 0, and such orders are compared whole. "waits" has no
  // branch: it is answered when the program comes to it, thus after the work that it went on with
  // alone.
  void obey(const std::string& order, OtherProgram<Order>& self) {
    std::istringstream words(order);
    std::string verb;
    int number = 0;
    words >> verb >> number;
    // SetUp gives this order before the story begins. The 400 cities stay in africa.gpkg too,
    // which is why "appends" adds 400 later: 400 + 2 + 400 make the 802 of the first case.
    if (verb == "makes") {
      call(gp_, L"CreateFileGDB_management", {place_.c_str(), L"city"});
      call(gp_, L"CopyFeatures_sample", {given().c_str(), cities().c_str()});
    }
    // Has to come before the work. "bob awaits 412" needs rows that eve has not committed yet; if
    // the story waited for him, it would never come to "eve keeps".
    if (verb == "begins" || verb == "awaits") self.goOnAlone();
    // A cursor for each row, closed at once, while "writes" puts its rows through one cursor and
    // leaves it open: "adds 7" opens and ends seven. A failure ends the loop, so that one cause is
    // not told many times.
    if (verb == "adds" || verb == "begins")
      for (int i = 0; i < number && !::testing::Test::HasFailure(); ++i) write(1), cursor_.reset();
    if (verb == "writes") write(number);
    if (order == "is refused") {
      Variant refused;
      EXPECT_TRUE(FAILED(gp_.call(L"SearchCursor", {cities().c_str()}, refused)));
    }
    if (order == "is kept out") {
      const WithoutWaiting hurry;
      const std::string why = storeOne();
      EXPECT_NE(why.find("being read by another process"), why.npos) << why;
    }
    if (verb == "stores") store(number);
    if (order == "cannot store") store(1, false);
    if (order == "cannot tell") {
      const WithoutWaiting hurry;
      for (const wchar_t* const type : {L"", L"FeatureClass"}) {
        Variant exists;
        EXPECT_TRUE(FAILED(gp_.call(L"Exists", {cities().c_str(), type}, exists)));
        EXPECT_NE(gp_.thrown().view().find(L"is being"), std::wstring_view::npos)
            << narrow(gp_.thrown().view());
      }
    }
    if (verb == "appends") call(gp_, L"Append_sample", {given().c_str(), cities().c_str()});
    // The copy lies beside cities in the same geodatabase, and the process number in its name
    // keeps the copies of ann and bob apart. The file is written without a change in what "rests"
    // counts.
    if (verb == "copies")
      call(gp_, L"CopyFeatures_sample", {cities().c_str(), (cities() + std::to_wstring(::getpid())).c_str()});
    if (verb == "searches") {
      EXPECT_OK(table()->Search(nullptr, VARIANT_FALSE, rows_.out()));
    }
    if (verb == "ranks") rank();
    // Each NextRow has to give a row. "goes 1" and "goes 399" thus show that all 400 come, though
    // two were added between them; whether more would follow is not asked.
    if (verb == "goes") {
      ComPtr<IRow> row;
      for (int i = 0; i < number; ++i) EXPECT_EQ(rows_->NextRow(row.out()), S_OK) << i << pendingError();
    }
    if (order == "has no room") limitMemoryShare(40 << 10);
    if (verb == "fills") fill(number);
    // Commits what "fills" has begun, on the same workspace_. An order that drops the workspace in
    // between, such as "counts" of the same program, would leave nothing to commit.
    if (verb == "keeps") {
      EXPECT_OK(query<IWorkspaceTransaction>(workspace_)->CommitTransaction());
    }
    // "reads 10" stops after ten rows with the cursor in their midst. "counts" and "awaits" get a
    // limit of 1 << 20, over a million, and so run to the end: the number has to be that of all
    // rows.
    if (verb == "reads" || verb == "counts" || verb == "awaits") {
      EXPECT_EQ(read(verb == "reads" ? number : 1 << 20), number);
    }
    // standing_ is apart from cursor_, which "adds" and "counts" close: so ann can stand at a row,
    // add three and still stand there. "asks" takes no row yet, "stands" takes the first.
    if (verb == "asks" || verb == "stands") standing_.emplace(call(gp_, L"SearchCursor", {cities().c_str()}));
    if (verb == "stands") call(*standing_, L"Next");
    if (verb == "meets") {
      Variant land;
      EXPECT_OK(LateBound(call(*standing_, L"Next")).get(L"land", land));
    }
    if (verb == "sorts") {
      EXPECT_EQ(read(number, L"name A"), number);
    }
    // The cursor goes before the workspace. "counts" ends here too and leaves neither of them
    // open, whereas "reads", "writes" and "sorts" go on holding their cursor. Only these handles
    // end: the process lives on and takes further orders.
    if (verb == "counts" || verb == "awaits" || verb == "leaves") cursor_.reset(), workspace_.reset();
    if (verb == "leaves") standing_.reset(), rows_.reset();
  }

 private:
  static Variant call(LateBound& object, const wchar_t* name, std::vector<Variant> arguments = {}) {
    Variant answer;
    EXPECT_OK(object.call(name, std::move(arguments), answer)) << narrow(object.thrown().view());
    return answer;
  }
  std::wstring cities() const { return place_ + L"/city.gdb/cities"; }
  std::wstring given() const { return place_ + L"/africa.gpkg/cities"; }

  // The cursor stays open.
  void write(int rows) {
    cursor_.emplace(call(gp_, L"InsertCursor", {cities().c_str()}));
    for (int i = 0; i < rows; ++i) {
      LateBound row(call(*cursor_, L"NewRow"));
      EXPECT_OK(row.put(L"name", L"new"));
      call(*cursor_, L"InsertRow", {row.argument()});
    }
  }
  // Each row by itself, as programs do that are no scripts. They have the geodatabase open.
  ComPtr<ITable> table() {
    ComPtr<ITable> table;
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    // Only the first call opens it. Later ones take the table from the same workspace, which a
    // transaction needs: fill starts it, storeOne writes in it and "keeps" commits it.
    if (!workspace_) {
      EXPECT_OK(factory->OpenFromFile((place_ + L"/city.gdb").c_str(), 0, workspace_.out()));
    }
    EXPECT_OK(query<IFeatureWorkspace>(workspace_)->OpenTable(L"cities", table.out()));
    return table;
  }
  // Why it was refused; empty when it is stored.
  std::string storeOne(const std::wstring& name = L"") {
    ComPtr<IRow> row;
    EXPECT_OK(table()->CreateRow(row.out()));
    EXPECT_OK(setValue(row.get(), L"name", Variant(name.c_str())));
    // The added word keeps the reason from being empty where no error text is pending, since store
    // and fill take an empty string for success.
    return SUCCEEDED(row->Store()) ? "" : pendingError() + " refused";
  }
  void store(int rows, bool isStored = true) {
    for (int i = 0; i < rows; ++i) {
      const std::string why = storeOne();
      EXPECT_EQ(why.empty(), isStored) << why;
    }
  }
  // In a transaction, 1 MB each.
  void fill(int rows) {
    // Called for the workspace that it opens; the table is not needed. Nothing is committed here,
    // so the rows stay in the transaction until "keeps", or are lost with the process. 1 << 20
    // letters make up the 1 MB.
    table();
    ASSERT_OK(query<IWorkspaceTransaction>(workspace_)->StartTransaction());
    for (int i = 0; i < rows; ++i) EXPECT_EQ(storeOne(std::wstring(1 << 20, L'x')), "");
  }
  void rank() {
    const auto sorter = create<ITableSort>(CLSID_TableSort);
    ASSERT_OK(sorter->putref_Table(table().get()));
    ASSERT_OK(sorter->put_Fields(L"name"));
    ASSERT_OK(sorter->Sort(nullptr));
    ASSERT_OK(sorter->get_Rows(rows_.out()));
  }
  // The limit is compared first, so after the last wanted row no other is asked for: with "reads
  // 10" the cursor stays at the tenth of 400 rows and does not learn of an end.
  int read(int most, const wchar_t* order = L"") {
    cursor_.emplace(call(gp_, L"SearchCursor", {cities().c_str(), L"", L"", L"", order}));
    int rows = 0;
    while (rows < most && LateBound(call(*cursor_, L"Next"))) ++rows;
    return rows;
  }

  const std::wstring place_;
  LateBound gp_{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::optional<LateBound> cursor_, standing_;
  ComPtr<IWorkspace> workspace_;
  ComPtr<ICursor> rows_;  // of a program that is no script
};

// A process with pipes in both directions, which the programs that begin later do not have.
class Notebook {
 public:
  Notebook(const std::string& script, const std::string& file) {
    int orders[2], answers[2];
    EXPECT_EQ(::pipe2(orders, O_CLOEXEC) | ::pipe2(answers, O_CLOEXEC), 0);
    // The child gets its ends as input and output. dup2 makes copies without O_CLOEXEC, so these
    // two outlive execl while the four originals close. If Python cannot be started, _exit ends
    // the child without running the test's own cleanup there.
    process_ = ::fork();
    if (process_ == 0) {
      ::dup2(orders[0], 0), ::dup2(answers[1], 1);
      ::execl("/usr/bin/python3", "python3", script.c_str(), file.c_str(), nullptr);
      ::_exit(1);
    }
    ::close(orders[0]), ::close(answers[1]);
    orders_ = orders[1], answers_.reset(::fdopen(answers[0], "r"));
  }
  // A notebook is killed, not asked to close its file, so "nora leaves" is an abrupt end. waitpid
  // returns when the process is gone, and its locks with it, before the next step runs.
  ~Notebook() {
    ::kill(process_, SIGKILL), ::waitpid(process_, nullptr, 0);
    ::close(orders_);
  }
  Notebook(const Notebook&) = delete;
  Notebook& operator=(const Notebook&) = delete;

  // One line goes out and one comes back. Anything but "done" counts as failure, also the null of
  // fgets when the script has ended. The caller waits for the answer, so a notebook's step is over
  // before the story goes on.
  bool does(const std::string& step) const {
    char answer[16] = "";
    return ::write(orders_, (step + "\n").c_str(), step.size() + 1) > 0 &&
           std::fgets(answer, sizeof answer, answers_.get()) && std::string_view(answer) == "done\n";
  }

 private:
  pid_t process_ = 0;
  int orders_ = -1;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> answers_{nullptr, std::fclose};
};

class RestingFiles : public ::testing::TestWithParam<Case> {
 protected:
  using Actor = OtherProgram<Order>;

  void SetUp() override {
    const Drive drive = GetParam().drive;
    if (drive == Drive::ofAGroup && ::geteuid() != 0)
      GTEST_SKIP() << "passed over: only root can be several users";
    fs::create_directory(data());
    fs::permissions(folder_.path(), fs::perms(0755));
    if (drive == Drive::ofAGroup) {
      // The group may write, and the set-group-ID bit gives what is made there the folder's group
      // instead of its maker's own, so that bob may write what ann has made.
      ASSERT_EQ(::chown(data().c_str(), 0, kGroup), 0);
      ASSERT_EQ(::chmod(data().c_str(), 02775), 0);
    }
    // ann and bob each get a mount of data() under their own name, which begin looks for. "host"
    // gets none and so works on the disk itself.
    if (drive == Drive::onNetwork)
      for (const char* const machine : {"ann", "bob"}) {
        machines_.push_back(std::make_unique<MountedFolder>(data(), folder_.path() / machine));
        if (!machines_.back()->isMounted()) GTEST_SKIP() << "passed over: no drive can be mounted here";
      }
    // The small disk is mounted over data() itself, so it must stand before the sample is copied;
    // a file put there earlier would be hidden beneath it.
    if (drive == Drive::small && !small_.emplace(data()).isMounted())
      GTEST_SKIP() << "passed over: no drive can be mounted here";
    fs::copy_file(sampleData("africa.gpkg"), data() / "africa.gpkg");
    // ann makes the geodatabase and thus owns it. That is why "chmod 644" leaves her a writer and
    // makes bob, who has only the group's rights, a mere reader. Her process is already running
    // when the story begins.
    ASSERT_TRUE(tell("ann", "makes"));
  }

  fs::path data() const { return folder_.path() / "data"; }
  std::string file() const { return (data() / "city.gdb/geodatabase.gpkg").string(); }

  // Their numbers need no names.
  static constexpr gid_t kGroup = 61200;
  // This cannot be taken back, so it has to run in the program's own process. Each user has a
  // group of its own number, and kGroup besides. With umask 002 a file of mode 666 becomes 664,
  // which the group may write; eve's 022 makes it 644.
  static void become(const std::string& name) {
    const uid_t user = name == "ann" ? 61201 : name == "bob" ? 61202 : 61203;
    ASSERT_EQ(::setgroups(1, &kGroup) | ::setgid(user) | ::setuid(user), 0);
    ::unsetenv("QIRO_CONFIG_HOME");  // that of the tests' user
    ::umask(name == "eve" ? 022 : 002);
  }

  bool tell(const std::string& name, const std::string& what) {
    if (name == "nora") {
      if (what == "leaves") return notebook_.reset(), true;
      if (!notebook_) {
        copyData("notebook", folder_.path());
        notebook_.emplace((folder_.path() / "notebook.py").string(), file());
      }
      return notebook_->does(what);
    }
    auto& actor = actors_[name];
    if (!actor)
      actor = std::make_unique<Actor>(
          [this, name, program = std::shared_ptr<Program>()](const Order& order, Actor& self) mutable {
            // Made at the first order and not with the lambda, since begin may change the user,
            // which must happen in the actor's process and not in the test's. Later orders meet
            // the same program with all that it has open.
            if (!program) program = begin(name);
            program->obey(order.text, self);
          });
    Order order{};
    // order begins as all zeros and copy leaves the last one, so the text ends even where a longer
    // one is cut after 59 characters.
    what.copy(order.text, sizeof order.text - 1);
    return actor->does(order);
  }
  std::shared_ptr<Program> begin(const std::string& name) const {
    // Only a drive on a network has a folder of this name; elsewhere data() is used. The user is
    // changed before Program is made, so its geoprocessor begins with that user's rights.
    const fs::path machine = folder_.path() / name;
    if (GetParam().drive == Drive::ofAGroup) become(name);
    return std::make_shared<Program>((fs::exists(machine) ? machine : data()).wstring());
  }

  // Other programs find one whole file.
  void expectRest(const std::string& rows) const {
    // Listed first, because looking changes things: SQLite rolls back a journal that a killed
    // writer has left, and the last connection to close removes a log. Here a -wal, -shm or
    // -journal would still show.
    EXPECT_EQ(answerOf("ls '" + (data() / "city.gdb").string() + "'"), "geodatabase.gpkg\n");
    EXPECT_EQ(askSqlite(file(), "PRAGMA journal_mode; PRAGMA integrity_check; SELECT count(*) FROM cities"),
              "delete\nok\n" + rows);
    const std::string told = answerOf("ogrinfo -ro -so '" + file() + "' cities");
    EXPECT_NE(told.find("Feature Count: " + rows + "\n"), told.npos) << told.substr(0, 300);
  }

 private:
  // Members end in reverse order: first the actors and the notebook, then the mounted drives, at
  // last the folder. Programs must be gone before their drive is unmounted, and the drives before
  // the folder that they hang in.
  const TemporaryFolder folder_;
  std::vector<std::unique_ptr<MountedFolder>> machines_;
  std::optional<SmallDisk> small_;
  std::optional<Notebook> notebook_;
  std::map<std::string, std::unique_ptr<Actor>> actors_;

 protected:
  void end(const std::string& name) { actors_.erase(name); }
};

TEST_P(RestingFiles, AreWhole) {
  for (const std::string step : GetParam().story) {
    SCOPED_TRACE(step);
    const std::string who = step.substr(0, step.find(' ')), what = step.substr(who.size() + 1);
    // A shell step must print nothing, and "refused" is printed if its last part fails. So steps
    // send their output to /dev/null, and the one that fills the disk, where cat has to fail, ends
    // with "true".
    if (who == "$")
      EXPECT_EQ(answerOf("cd '" + data().string() + "' && FILE='" + file() +
                         "' COUNT='SELECT count(*) FROM cities' && " + what + " || echo refused"),
                "");
    else if (who == "rests")
      expectRest(what);
    else if (what == "dies")
      end(who);
    else
      ASSERT_TRUE(tell(who, what));
    if (HasFailure()) return;
  }
}
INSTANTIATE_TEST_SUITE_P(Cases, RestingFiles, ::testing::ValuesIn(kCases),
                         [](const auto& each) { return std::string(each.param.name); });

}  // namespace
}  // namespace qiro::test
