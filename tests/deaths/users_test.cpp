// Many programs store rows in one geodatabase, ours and others, and are killed at any moment. Each row that somebody was
// told as stored is there.
//
//   deaths_tests --gtest_filter=Users.* SECONDS SEED      3 seconds, when nothing is said
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "tests/support/arguments.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Lets six processes store numbered rows in one table at once, kills them at random moments and
// then looks for losses. A child notes a number in the file `told` once its store has succeeded,
// and goes on until it is killed or refused. The parent replaces each child that it kills until
// the time is over; then each line of `told` must be in the table.
class Users : public Geodatabase {
 protected:
  std::filesystem::path told() const { return folder.path() / "told"; }

  // Every third one is SQLite alone.
  bool store(int user, int number) {
    if (user % 3 == 0)
      return askSqlite(file(), "INSERT INTO jobs (NUM) VALUES (" + std::to_string(number) + ")").empty();
    ComPtr<ITable> jobs;
    ComPtr<IRow> row;
    return SUCCEEDED(features->OpenTable(L"jobs", jobs.out())) && SUCCEEDED(jobs->CreateRow(row.out())) &&
           SUCCEEDED(setValue(row.get(), L"NUM", Variant(number))) && SUCCEEDED(row->Store());
  }
  pid_t begin(int user) {
    const pid_t child = ::fork();
    if (child != 0) return child;
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (user % 3 != 0) openWorkspace();
    // The store comes before the note: a kill between the two leaves a row that nobody was told
    // of, which the test allows. User 2 counts from 20000, user 3 from 30000, so numbers differ
    // while no process stores more than 10000 rows.
    for (int number = user * 10'000; store(user, number); ++number)
      std::ofstream(told(), std::ios::app) << std::to_string(number) + "\n";
    // No row has this text as its number, so a refusal fails the final check and shows its error
    // there.
    std::ofstream(told(), std::ios::app) << "refused: " + pendingError() + "\n";
    ::_exit(1);
  }
  static void end(pid_t user) { ::kill(user, SIGKILL), ::waitpid(user, nullptr, 0); }
};

TEST_F(Users, FindWhatTheyWereToldAsStored) {
  std::mt19937 chance(static_cast<unsigned>(argument(1, 1)));
  ComPtr<ITable> made;
  ASSERT_OK(features->CreateTable(L"jobs", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get(),
                                  nullptr, nullptr, L"", made.out()));
  made.reset();
  // An SQLite connection must not be carried through a fork, so the parent closes its own first.
  closeWorkspace();
  std::vector<pid_t> users;
  int begun = 0;
  while (begun < 6) users.push_back(begin(++begun));
  const auto last = std::chrono::steady_clock::now() + std::chrono::duration<double>(argument(0, 3));
  while (std::chrono::steady_clock::now() < last) {
    std::this_thread::sleep_for(std::chrono::milliseconds(chance() % 300));
    pid_t& user = users[chance() % users.size()];
    end(user), user = begin(++begun);
  }
  for (const pid_t user : users) end(user);

  std::set<std::string> there;
  std::istringstream stored(askSqlite(file(), "SELECT NUM FROM jobs"));
  for (std::string number; std::getline(stored, number);) there.insert(number);
  int count = 0;
  std::ifstream numbers(told());
  for (std::string number; std::getline(numbers, number); ++count)
    EXPECT_TRUE(there.contains(number)) << number;
  EXPECT_GT(count, 0);
  EXPECT_EQ(askSqlite(file(), "PRAGMA integrity_check"), "ok");
}

}  // namespace
}  // namespace qiro::test
