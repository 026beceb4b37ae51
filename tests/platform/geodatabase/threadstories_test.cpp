// Threads that open the same geodatabase are among themselves what programs are. Each case is a short story of some, told one
// step after the other: in a folder, where writers have a log, and on a drive of other machines, where they have none.
#include <chrono>
#include <future>
#include <map>
#include <mutex>
#include <queue>
#include <sstream>
#include <thread>

#include "platform/geodatabase/transaction.h"
#include "platform/os/workingthread.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherdisk.h"

namespace qiro::test {
namespace {

// Each step is a name, a blank and what that one does: tell splits it at the first blank, so "ann
// adds 5" becomes "ann" and "adds 5".
struct Case {
  const char* name;
  std::vector<const char*> story;  // 10 points lie in the geodatabase when it begins
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

// A "goes" step is left running and needs a "waits" of the same actor later on; the test waits for
// the other steps before it tells the next. The counts add up from the 10 points at the start:
// three times 20 more make 70, and 5 and 1 of ann with 3 of bob make 19.
const Case kCases[] = {
    {"OthersSeeWhatIsCommitted",
     {"ann begins", "ann adds 5", "ann counts 15", "bob counts 10", "bob copies 10", "ann commits",
      "bob counts 15", "bob copies 15"}},
    {"OthersNeverSeeWhatIsUndone",
     {"ann begins", "ann adds 5", "bob counts 10", "ann undoes", "bob counts 10"}},
    {"ATableIsMadeAnew",
     {"ann begins", "ann makes 7", "bob counts 10", "bob copies 10", "ann commits", "bob counts 7",
      "bob adds 1", "ann counts 8"}},
    {"WhoWorksForAnotherSeesHisRows",
     {"ann begins", "ann adds 5", "bob helps 15", "bob counts 10", "ann commits"}},
    {"AllWriteAtOnce",
     {"ann goes 20", "bob goes 20", "eve goes 20", "ann waits", "bob waits", "eve waits", "ann counts 70"}},
    {"WhoWritesWaitsForAnOther",
     {"ann begins", "ann adds 5", "bob goes 3", "ann rests 300", "ann adds 1", "ann commits", "bob waits",
      "bob counts 19"}},
    {"WhoWouldWaitForHimselfIsTold",
     {"ann opens", "bob borrows", "bob begins", "bob cannot add", "bob undoes", "bob adds 1",
      "ann counts 11"}},
    {"OneOfTwoWhoWaitForEachOtherIsTold",
     {"ann begins", "bob begins elsewhere", "ann goes elsewhere or yields", "bob goes or yields", "ann waits",
      "bob waits", "one has yielded"}},
    {"ANewThreadFindsNothingOfAnEndedOne",
     {"ann begins", "ann adds 5", "eve borrows", "ann ends", "bob counts 10", "ann counts 10", "eve undoes",
      "ann counts 10"}},
};

constexpr std::chrono::seconds kPatience(20);  // less than writers have for each other

// A thread that does one thing after the other, as it is told.
class Actor {
 public:
  Actor() : thread_([this](const std::stop_token& end) { work(end); }) {}
  // The future hands on what the step throws. Dropping it does not wait for the step, so whoever
  // needs the result must call get.
  std::future<void> does(std::function<void()> steps) {
    std::packaged_task<void()> task(std::move(steps));
    auto done = task.get_future();
    const std::lock_guard lock(mutex_);
    tasks_.push(std::move(task));
    awaken_.notify_one();
    return done;
  }

  ComPtr<IWorkspace> workspace;  // that it keeps
  // The step begun by "goes". A get empties it, so one "waits" belongs to one "goes".
  std::future<void> going;

 private:
  void work(const std::stop_token& end) {
    // After a request to stop, this wait still answers true while tasks are left. The thread thus
    // finishes its queue before it ends.
    for (std::unique_lock lock(mutex_); awaken_.wait(lock, end, [&] { return !tasks_.empty(); });) {
      auto task = std::move(tasks_.front());
      tasks_.pop();
      // The step runs without the lock, or the test could not queue anything while an actor is
      // busy.
      lock.unlock();
      task();
      lock.lock();
    }
    // The actor lets go of its workspace in its own thread, before the join in the destructor
    // returns.
    workspace.reset();
  }
  std::mutex mutex_;
  std::condition_variable_any awaken_;
  std::queue<std::packaged_task<void()>> tasks_;
  // Declared last, so that the lock and the queue exist before the thread starts, and so that it
  // is stopped and joined before they are destroyed.
  std::jthread thread_;
};

// The test's own thread reads the story and hands the steps out through tell; obey carries them
// out in the thread of an actor. The flag chooses whether the actors reach the folder directly or
// through a mounted drive.
class ThreadStories : public Geodatabase,
                      public ::testing::WithParamInterface<std::tuple<Case, bool /* mounted */>> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"points", 10);
    // The fixture keeps no workspace open, so that the actors alone decide who has the file.
    closeWorkspace();
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
    seen_ = folder.path();
    if (!std::get<1>(GetParam())) return;
    seen_ += "-mounted";
    mounted_ = std::make_unique<MountedFolder>(folder.path(), seen_);
    if (!mounted_->isMounted()) GTEST_SKIP() << "passed over: no drive can be mounted here";
  }
  void TearDown() override {
    // Ends the threads and their workspaces first: the drive must no longer be in use when it
    // goes, and the checks below look at a file that the actors have left.
    actors_.clear();
    if (mounted_) mounted_.reset(), std::filesystem::remove(seen_);
    // The last of them has left one file.
    EXPECT_EQ(ask("PRAGMA journal_mode; PRAGMA integrity_check"), "delete\nok");
    EXPECT_FALSE(std::filesystem::exists(file() + "-wal"));
  }

  // Makes an actor when its name is first met. Only the test's thread comes here, so the map needs
  // no lock.
  Actor& actor(const std::string& name) {
    auto& known = actors_[name];
    if (!known) known = std::make_unique<Actor>();
    return *known;
  }

  ComPtr<IWorkspace> opened(const wchar_t* name = L"city.gdb") const {
    ComPtr<IWorkspace> found;
    EXPECT_OK(factory->OpenFromFile((seen_.wstring() + L"/" + name).c_str(), 0, found.out()));
    return found;
  }
  // Opens the workspace anew in the calling thread and does not take the one the actor keeps. That
  // makes a borrowed transaction foreign to the borrower's own writes.
  ComPtr<ITable> points() const {
    ComPtr<ITable> table;
    EXPECT_OK(query<IFeatureWorkspace>(opened())->OpenTable(L"points", table.out()));
    return table;
  }
  // Hands a refusal back instead of reporting it, since some stories expect one. It may come from
  // either call.
  static HRESULT add(ITable* table) {
    ComPtr<IRow> row;
    const HRESULT made = table->CreateRow(row.out());
    return SUCCEEDED(made) ? row->Store() : made;
  }
  void makeAnew(int rows) {
    ASSERT_OK(query<IDataset>(points())->Delete());
    // createPoints takes no workspace, so the fixture's members are lent to this thread for a
    // while. No other step may use them meanwhile.
    workspace = opened(), features = query<IFeatureWorkspace>(workspace);
    createPoints(L"points", rows);
    closeWorkspace();
  }
  HRESULT makeElsewhere() const {
    ComPtr<ITable> made;
    const auto fields = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
    return query<IFeatureWorkspace>(opened(L"other.gdb"))
        ->CreateTable(L"made", fields.get(), nullptr, nullptr, L"", made.out());
  }
  // Writes where the other one has a transaction. Who is refused undoes his own, so that the other one goes on.
  void goOrYield(Actor& self, bool isElsewhere) {
    const auto transaction = query<IWorkspaceTransaction>(self.workspace);
    const auto begun = std::chrono::steady_clock::now();
    // Ann holds city.gdb and wants other.gdb, bob the reverse. The one who is refused aborts,
    // which frees the file that the other's write is waiting for.
    if (SUCCEEDED(isElsewhere ? makeElsewhere() : add(points().get()))) {
      EXPECT_OK(transaction->CommitTransaction());
    } else {
      expectOwnProgramNamed();
      EXPECT_OK(transaction->AbortTransaction());
      ++yielded_;
    }
    self.workspace.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - begun, kPatience);
  }
  static void expectOwnProgramNamed() {
    const std::string why = pendingError();
    EXPECT_NE(why.find("of this program"), why.npos) << why;
  }
  int copied() const {
    static std::atomic<int> copies = 0;
    ComPtr<IDataset> copy;
    // The counter runs on through all stories and threads, so no copy meets a name that is taken.
    // A failed copy gives -1, which no count equals.
    const std::wstring name = L"copy" + std::to_wstring(++copies);
    const auto target = opened(L"other.gdb");
    EXPECT_OK(query<IDataset>(points())->Copy(name.c_str(), target.get(), copy.out()));
    return copy ? count(query<ITable>(copy).get()) : -1;
  }

  void obey(Actor& self, const std::string& what) {
    std::istringstream words(what);
    std::string verb, place;
    int number = 0;
    words >> verb;
    // In "begins elsewhere" no number can be read; the stream is cleared and the word becomes the
    // place. For "begins" alone the place stays empty.
    if (!(words >> number)) words.clear(), words >> place;
    const auto transaction = query<IWorkspaceTransaction>(self.workspace);
    if (verb == "opens") self.workspace = opened();
    if (verb == "begins") {
      if (!self.workspace) self.workspace = opened(place.empty() ? L"city.gdb" : L"other.gdb");
      // Asked anew, because the workspace may have been opened only after the query above.
      EXPECT_OK(query<IWorkspaceTransaction>(self.workspace)->StartTransaction());
    }
    if (verb == "commits" || verb == "undoes") {
      EXPECT_OK(verb == "commits" ? transaction->CommitTransaction() : transaction->AbortTransaction());
      self.workspace.reset();
    }
    if (verb == "rests") std::this_thread::sleep_for(std::chrono::milliseconds(number));
    if (verb == "makes") makeAnew(number);
    if (verb == "counts") {
      EXPECT_EQ(count(points().get()), number);
    }
    if (verb == "copies") {
      EXPECT_EQ(copied(), number);
    }
    if (what.ends_with("or yields")) goOrYield(self, place == "elsewhere");
    // "goes or yields" comes here too, but with the number 0, and adds nothing.
    if (verb == "adds" || verb == "goes") {
      for (int i = 0; i < number; ++i) EXPECT_OK(add(points().get()));
    }
    // Bob began in the workspace borrowed from ann and now writes through one of his own. He would
    // wait for a transaction that only he can end, so he must be refused soon.
    if (verb == "cannot") {
      const auto begun = std::chrono::steady_clock::now();
      EXPECT_LT(add(points().get()), 0);
      expectOwnProgramNamed();
      EXPECT_LT(std::chrono::steady_clock::now() - begun, kPatience) << "nothing to wait for";
    }
  }

  void tell(const std::string& name, const std::string& what) {
    if (what == "has yielded") {
      EXPECT_EQ(yielded_, 1);
      return;
    }
    Actor& self = actor(name);
    Actor& ann = actor("ann");
    if (what == "borrows") {
      self.workspace = ann.workspace;
    } else if (what == "ends") {
      // Joins the thread. The next mention of the name starts a new one, while a workspace that
      // somebody borrowed lives on.
      actors_.erase(name);
    } else if (what == "waits") {
      self.going.get();
    } else if (what.starts_with("goes")) {
      // The step is copied, since its text is gone from the loop of the test before the task has
      // to run.
      self.going = self.does([=, this, &self] { obey(self, what); });
    } else if (what.starts_with("helps")) {
      ThreadNumber other = 0;
      // The number must be asked for in ann's own thread. Bob then works under it until steps goes
      // out of scope, and after that counts 10 again.
      ann.does([&] { other = workingThread(); }).get();
      self.does([&] {
            const WorkFor steps(other);
            EXPECT_EQ(count(points().get()), std::stoi(what.substr(what.find(' '))));
          })
          .get();
    } else {
      // Who is going has a step of his own in hand: the story goes on beside it.
      if (what.starts_with("rests")) return obey(self, what);
      self.does([&] { obey(self, what); }).get();
    }
  }

 private:
  std::filesystem::path seen_;
  std::unique_ptr<MountedFolder> mounted_;
  std::map<std::string, std::unique_ptr<Actor>> actors_;
  // Atomic because two actors may yield at once. It is read after both have been waited for.
  std::atomic<int> yielded_ = 0;
};

TEST_P(ThreadStories, AreThoseOfPrograms) {
  for (const std::string step : std::get<0>(GetParam()).story) {
    SCOPED_TRACE(step);
    const std::size_t blank = step.find(' ');
    tell(step.substr(0, blank), step.substr(blank + 1));
    // Later steps build on earlier ones, so a story stops at its first failure.
    if (HasFailure()) return;
  }
}
INSTANTIATE_TEST_SUITE_P(Cases, ThreadStories,
                         ::testing::Combine(::testing::ValuesIn(kCases), ::testing::Bool()),
                         [](const auto& each) {
                           return std::string(std::get<0>(each.param).name) +
                                  (std::get<1>(each.param) ? "OnADrive" : "InAFolder");
                         });

}  // namespace
}  // namespace qiro::test
