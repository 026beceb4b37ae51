// Locks on schemas while other clients come and go.
#include <chrono>
#include <future>
#include <thread>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/store/servergeodatabase.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "tests/support/busyclient.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class LocksOnServer : public GeodatabaseOnServer {
 protected:
  // The two numbers of an advisory lock, as SQL: a fixed one and that of the table. The server
  // looks up the name when the statement runs, so it must belong to the table that is meant at
  // that moment.
  const std::string key = "1903784559, 'points'::regclass::oid::int";
  // Counts the exclusive locks of this kind in the current database, for any table. The view shows
  // locks of the whole server, hence the condition on the database. Locks that are still waited
  // for are counted as well.
  std::string heldAlone() {
    return ask(
        "SELECT count(*) FROM pg_locks WHERE locktype = 'advisory' AND mode = 'ExclusiveLock' AND classid = "
        "1903784559 AND database = (SELECT oid FROM pg_database WHERE datname = current_database())");
  }
};

// Whoever looks at a table for a moment is in nobody's way; who goes on holding it is named.
TEST_F(LocksOnServer, WaitForThoseWhoOnlyLook) {
  const auto points = createPoints(L"points", 1);
  const auto lock = query<ISchemaLock>(points);
  const std::string take = "SELECT pg_advisory_lock_shared(" + key + ")";
  {
    // The other client keeps its shared lock to the end of this block, longer than the call is
    // ready to wait.
    const BusyClient other(*onServer, take);
    EXPECT_LT(lock->ChangeSchemaLock(qiroExclusiveSchemaLock), 0);
    EXPECT_NE(pendingError().find("locked by qiro"), std::string::npos);
  }
  // This session sleeps for a second with the lock and gives it back when it ends. It runs beside
  // the test, and the loop below goes on until it is seen asleep or is through.
  const auto other = std::async(std::launch::async, [&] { return ask(take + "; SELECT pg_sleep(1)"); });
  // On a busy machine the short look may be over before it is seen.
  while (other.wait_for(std::chrono::seconds(0)) != std::future_status::ready &&
         !BusyClient::isAsleep(*onServer)) {
  }
  // The same call that failed above must now wait for the short look to end and then succeed.
  EXPECT_OK(lock->ChangeSchemaLock(qiroExclusiveSchemaLock));
  EXPECT_OK(lock->ChangeSchemaLock(qiroSharedSchemaLock));
}

// On a busy machine the time to wait is over while the lock is being given.
TEST_F(LocksOnServer, AreNotKeptByWhoHasGivenUpWaiting) {
  const auto points = createPoints(L"points", 1);
  const auto lock = query<ISchemaLock>(points);
  // The outcome depends on timing, so it is tried three times, but not after a failure.
  for (int round = 0; round < 3 && !HasFailure(); ++round) {
    BusyClient other(*onServer, "SELECT pg_advisory_lock_shared(" + key + ")");
    // The call blocks while the other client has its lock, so it runs in a thread of its own and
    // the test can act on the server meanwhile.
    auto own =
        std::async(std::launch::async, [&] { return lock->ChangeSchemaLock(qiroExclusiveSchemaLock); });
    std::string process;
    // Looks for the server process that waits for the lock. If the call returns before one is
    // seen, the loop ends, too, and the check below tells why.
    while (process.empty() && own.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
      process =
          ask("SELECT pid FROM pg_locks JOIN pg_stat_activity USING (pid) WHERE NOT granted AND "
              "locktype = 'advisory' AND datname = current_database()");
    ASSERT_FALSE(process.empty()) << pendingError();
    // The stopped process can't act on its time-out. Meanwhile the other client ends and the lock
    // becomes free for it, so that on waking after half a second it finds both at once: the lock
    // and the end of its time.
    answerOf("kill -STOP " + process);
    other.end();
    answerOf("sleep 0.5; kill -CONT " + process);
    EXPECT_OK(own.get());
    EXPECT_OK(lock->ChangeSchemaLock(qiroSharedSchemaLock));
    // A lock that was granted although the wait was given up would still be counted here.
    EXPECT_EQ(heldAlone(), "0");
  }
}

TEST_F(LocksOnServer, EndWhenAnotherTableHasTheName) {
  const auto points = createPoints(L"points", 1);
  const auto lock = query<ISchemaLock>(points);
  ASSERT_OK(lock->ChangeSchemaLock(qiroExclusiveSchemaLock));
  EXPECT_EQ(heldAlone(), "1");
  // The name now leads to another table with another number. A release that looked up the name
  // again would miss the lock that was taken, and the count below would stay 1.
  ASSERT_EQ(ask("ALTER TABLE points RENAME TO old; CREATE TABLE points (id int)"), "");
  ASSERT_OK(lock->ChangeSchemaLock(qiroSharedSchemaLock));
  EXPECT_EQ(heldAlone(), "0");
}

// Who has the name on the server's side is told to a new connection, too.
TEST_F(LocksOnServer, OfNamesAreTakenAgainWhenTheConnectionWasLost) {
  createPoints(L"points", 1);
  store::WorkspaceStore& store = dynamic_cast<WorkspaceObject&>(*workspace).store();
  ASSERT_TRUE(store.claim(L"output roads"));
  // Ends the session of the workspace, and with it the lock on the server that stood for the
  // claim.
  ask("SELECT count(pg_terminate_backend(pid)) FROM pg_stat_activity WHERE datname = current_database() AND "
      "pid <> pg_backend_pid()");
  const std::string left =
      "SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND pid <> pg_backend_pid()";
  // The server merely sends a signal to the sessions, so they may live on for a moment.
  ASSERT_TRUE(comesTrue([&] { return ask(left) == "0"; }));
  EXPECT_TRUE(store.isClaimed(L"output roads"));
  // The claim must be more than a note on the client's side: another session is refused the lock,
  // so a new connection holds it again.
  EXPECT_EQ(ask("SELECT pg_try_advisory_lock(hashtextextended('output roads', 1903784559))"), "f");
  store.releaseClaim(L"output roads");
  EXPECT_EQ(ask("SELECT pg_try_advisory_lock(hashtextextended('output roads', 1903784559))"), "t");
}

// Who reads a table waits once for somebody who changes it, and is told then.
TEST_F(LocksOnServer, OfThoseWhoChangeATableAreAwaitedOnce) {
  ASSERT_EQ(ask("CREATE TABLE roads (id serial PRIMARY KEY, name text)"), "");
  Variant host;
  onServer->connection()->GetProperty(L"SERVER", host.out());
  store::ServerLogin login;
  // The same server and database as those of the workspace, but with a short time-out that the
  // bound below can be reckoned from.
  login.host = narrow(host.text().view()), login.database = onServer->name(), login.user = "qiro";
  login.timeout = std::chrono::seconds(2);
  const auto opened = store::openServerGeodatabase(login).store;
  const auto open = opened->openTable(L"roads");
  // The open transaction holds the strongest lock on the table, which keeps out plain reading as
  // well.
  BusyClient other(*onServer, "BEGIN; ALTER TABLE roads ADD COLUMN more int");
  const auto start = std::chrono::steady_clock::now();
  for (int time = 0; time < 4; ++time) {
    // Counts at times 0 and 2 and reads at 1 and 3, so that both ways share the one wait.
    EXPECT_EQ(answer([&] { time % 2 ? (void)open->read({}) : (void)open->count({}); }),
              HRESULT_FROM_WIN32(33));
    EXPECT_NE(pendingError().find("somebody is changing the table"), std::string::npos);
  }
  // Four waits of 2 seconds each would take 8. Less than 4 means that the later calls were told at
  // once.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2 * login.timeout);
  other.end();
  // The refusal must not outlast its cause: when the change is over, the table can be read again.
  EXPECT_OK(answer([&] { open->count({}); }));
}

}  // namespace
}  // namespace qiro::test
