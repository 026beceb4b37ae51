// A server that takes every word and answers none, as one whose machine has stopped does.
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "platform/com/runningtracker.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Stands between clients and the server, and passes on what both say until it is silent.
class Relay {
 public:
  // Both paths are folders, and kName is the socket file that PostgreSQL clients look for in a
  // folder when the port is 5432. A client that is given `folder` as its server therefore reaches
  // the relay.
  Relay(const std::string& folder, const std::string& server) : server_(server + kName) {
    const sockaddr_un own = addressOf(folder + kName);
    EXPECT_EQ(::bind(listening_, reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
    EXPECT_EQ(::listen(listening_, 9), 0);
  }
  // The thread must have ended before the sockets are closed, since it reads and writes them. It
  // sees the stop soon, as poll waits 10 milliseconds at most. The listening socket is the first
  // of the ends and is closed with them.
  ~Relay() {
    thread_.request_stop();
    thread_.join();
    for (const pollfd& each : ends_) ::close(each.fd);
  }
  // The sockets stay open, so a client sees no end of the connection, just no answer.
  void fallSilent() { isSilent_ = true; }

 private:
  static constexpr const char* kName = "/.s.PGSQL.5432";
  static sockaddr_un addressOf(const std::string& path) {
    sockaddr_un address{AF_UNIX, {}};
    std::strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    return address;
  }

  // The first end listens; behind it two and two belong together.
  void work(const std::stop_token& stop) {
    char bytes[8192];
    while (!stop.stop_requested()) {
      ::poll(ends_.data(), isSilent_ ? 0 : ends_.size(), 10);
      for (std::size_t i = 1; i < ends_.size() && !isSilent_; ++i) {
        if (ends_[i].revents == 0) continue;
        const ssize_t size = ::read(ends_[i].fd, bytes, sizeof bytes);
        // An odd index has its partner behind it, an even one before it: 3 and 4 belong together.
        const int other = ends_[i % 2 == 1 ? i + 1 : i - 1].fd;
        // When one side has ended or the other takes no more, the partner is shut down, so that it
        // learns of the end.
        if (size <= 0 || ::write(other, bytes, static_cast<std::size_t>(size)) != size)
          ::shutdown(other, SHUT_RDWR), ends_[i].events = 0;
      }
      if (isSilent_ || !(ends_[0].revents & POLLIN)) continue;
      const sockaddr_un there = addressOf(server_);
      // The client's end must come first and the server's right behind it, or the pairs would no
      // longer fit.
      ends_.push_back({::accept(listening_, nullptr, nullptr), POLLIN, 0});
      ends_.push_back({::socket(AF_UNIX, SOCK_STREAM, 0), POLLIN, 0});
      EXPECT_EQ(::connect(ends_.back().fd, reinterpret_cast<const sockaddr*>(&there), sizeof there), 0);
    }
  }

  const std::string server_;
  const int listening_ = ::socket(AF_UNIX, SOCK_STREAM, 0);
  std::vector<pollfd> ends_{{listening_, POLLIN, 0}};
  std::atomic<bool> isSilent_ = false;
  // Declared last, because the thread starts at once and uses the members above.
  std::jthread thread_{[this](const std::stop_token& stop) { work(stop); }};
};

using SilentOnServer = GeodatabaseOnServer;

TEST_F(SilentOnServer, IsNotWaitedForAfterACancel) {
  const auto connection = onServer->connection();
  Variant server;
  ASSERT_OK(connection->GetProperty(L"SERVER", server.out()));
  Relay relay(folder.path().string(), narrow(server.text().view()));
  ASSERT_OK(connection->SetProperty(L"SERVER", Variant(folder.path().wstring().c_str())));
  ComPtr<IWorkspace> opened;
  ASSERT_OK(factory->Open(connection.get(), 0, opened.out()));
  // Shows that the relay passes words on, so that the failure below is due to the silence.
  ASSERT_OK(opened->ExecuteSQL(L"SELECT 1"));

  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const RunningTracker running(cancel.get());
  relay.fallSilent();
  const std::jthread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    cancel->Cancel();
  });
  // Nothing comes back through the relay any more, so the call can end in time only if the client
  // gives up by itself after the cancel.
  EXPECT_EQ(opened->ExecuteSQL(L"SELECT 1"), E_ABORT);
}

}  // namespace
}  // namespace qiro::test
