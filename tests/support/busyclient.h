// Another client of a server that keeps what its statements took, such as a lock, until it is ended. Its session is
// at rest in the server by the time this is made, however slow the machine is.
//
//   BusyClient other(*onServer, "SELECT pg_advisory_lock(7)");
//   …
//   other.end();
#pragma once

#include <gtest/gtest.h>

#include <future>

#include "tests/support/await.h"
#include "tests/support/serverdatabase.h"

namespace qiro::test {

class BusyClient {
 public:
  BusyClient(const ServerDatabase& database, const std::string& statements)
      : database_(database), session_(std::async(std::launch::async, [this, statements] {
          return database_.ask(statements + "; SELECT pg_sleep(600)");
        })) {
    EXPECT_TRUE(comesTrue([&] { return isAsleep(database) || hasEnded(); }));
    EXPECT_FALSE(hasEnded()) << session_.get();
  }
  ~BusyClient() { end(); }
  BusyClient(const BusyClient&) = delete;
  BusyClient& operator=(const BusyClient&) = delete;

  void end() {
    if (!session_.valid()) return;
    database_.ask("SELECT pg_terminate_backend(pid) " + kSleepers);
    session_.get();
  }

  // Whether somebody waits for a lock by now, in this database: other tests have theirs on the same server.
  bool isAwaited() const {
    return database_.ask(
               "SELECT count(*) > 0 FROM pg_stat_activity WHERE wait_event_type = 'Lock' AND "
               "datname = current_database()") == "t";
  }

  // Whether a statement of any client has come to its pg_sleep().
  static bool isAsleep(const ServerDatabase& database) {
    return database.ask("SELECT count(*) > 0 " + kSleepers) == "t";
  }

 private:
  inline static const std::string kSleepers =
      "FROM pg_stat_activity WHERE wait_event = 'PgSleep' AND datname = current_database()";
  bool hasEnded() const { return session_.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }

  const ServerDatabase& database_;
  std::future<std::string> session_;
};

}  // namespace qiro::test
