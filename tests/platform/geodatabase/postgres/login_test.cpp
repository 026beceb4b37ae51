// Servers that do not let anybody in are told by name, within the time-out, and those of strangers hear no
// password of the user's own.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <mutex>
#include <thread>

#include "platform/geodatabase/store/servergeodatabase.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Takes connections and never says a word.
class SilentServer {
 public:
  // The name of the socket is the one that libpq looks for in a folder given as host. The address
  // starts as zeros and the copy leaves out the last byte, so the path stays terminated. Nothing
  // calls accept: the system completes the connection, and the client waits for an answer in vain.
  explicit SilentServer(const std::filesystem::path& folder) : socket_(socket(AF_UNIX, SOCK_STREAM, 0)) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    (folder / ".s.PGSQL.5432").string().copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(socket_, 1), 0);
  }
  ~SilentServer() { close(socket_); }
  SilentServer(const SilentServer&) = delete;
  SilentServer& operator=(const SilentServer&) = delete;

 private:
  int socket_;
};

TEST_F(GeodatabaseOnServer, TellsWhoRefusesALogin) {
  const SilentServer silent(folder.path());
  // Roles belong to the whole server, so they carry the name of the test's database to keep apart
  // from others. The second may log in by its password, but has room for no connection.
  ASSERT_EQ(ask("CREATE ROLE " + onServer->name() + " LOGIN PASSWORD 'right'; CREATE ROLE " +
                onServer->name() + "_full LOGIN PASSWORD 'right' CONNECTION LIMIT 0"),
            "");
  const std::string here = std::filesystem::read_symlink(TEST_SERVER).string(), name = onServer->name();
  struct Case {
    std::string host, user, password;
    HRESULT code;
    // Where it is empty, the database of the test is meant.
    std::string other = {};  // database
  };
  // Each way to fail has a code of its own: nobody answers, no such socket, wrong or no password,
  // no connection left, a database that takes no connections (template0), and one that isn't
  // there. The login that succeeds stands among them to show that the role itself is in order.
  for (const Case& each :
       {Case{folder.path().string(), "qiro", "", STG_E_READFAULT},
        Case{"/no/such/folder", "qiro", "", STG_E_READFAULT}, Case{here, name, "wrong", E_ACCESSDENIED},
        Case{here, name, "", E_ACCESSDENIED}, Case{here, name, "right", S_OK},
        Case{here, name + "_full", "right", E_LOCKED_BY_OTHERS},
        Case{here, name, "right", E_LOCKED_BY_OTHERS, "template0"},
        Case{here, name, "right", STG_E_FILENOTFOUND, "none"}}) {
    SCOPED_TRACE(each.host + " " + each.password);
    store::ServerLogin login;
    login.database = each.other.empty() ? name : each.other;
    login.host = each.host, login.user = each.user, login.password = each.password;
    login.timeout = std::chrono::seconds(2);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(answer([&] { store::openServerGeodatabase(login); }), each.code);
    // Far above the time-out of 2 seconds, so a slow machine passes, but a wait without end does
    // not.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    const std::string words = pendingError();
    // The database is named in the message exactly when the login failed.
    EXPECT_EQ(words.find(login.database) != std::string::npos, each.code != S_OK) << words;
    // The password that was tried must not show up in the message. This also keeps the word itself
    // out of its text.
    EXPECT_EQ(words.find("wrong"), std::string::npos) << words;
  }
  // The roles would outlive the database of the test.
  ask("DROP ROLE " + onServer->name() + ", " + onServer->name() + "_full");
}

// Asks the first who comes for his password, and lets nobody in. On all addresses of this machine.
class CuriousServer {
 public:
  CuriousServer() : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    address.sin_family = AF_INET;
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size), 0);
    EXPECT_EQ(listen(socket_, 8), 0);
    port_ = std::to_string(ntohs(address.sin_port));
    thread_ = std::thread([this] {
      // Clients are served one after the other. The loop ends when accept fails, which the
      // destructor brings about.
      for (int client; (client = accept(socket_, nullptr, nullptr)) >= 0; close(client)) hear(client);
    });
  }
  ~CuriousServer() {
    // The order matters: shutdown wakes the thread from accept, join waits for it, and then the
    // number of the socket may be given back. If it was closed first, the thread could go on with
    // a number that belongs to something else.
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
  }
  CuriousServer(const CuriousServer&) = delete;
  CuriousServer& operator=(const CuriousServer&) = delete;

  const std::string& port() const { return port_; }
  std::string heard() {  // since the last time
    const std::lock_guard lock(mutex_);
    // Emptied on reading, so that each case sees its own password and none of the case before.
    return std::exchange(heard_, "");
  }

 private:
  void hear(int client) {
    constexpr char question[] = {'R', 0, 0, 0, 8, 0, 0, 0, 3};  // for the password as it is
    char bytes[1024];
    // The first message of the client is read and dropped. What it says doesn't matter here.
    if (recv(client, bytes, sizeof bytes, 0) <= 0 ||
        send(client, question, sizeof question, MSG_NOSIGNAL) < 0)
      return;
    // A client without a password hangs up instead, and size is 0 or less. The mutex is locked
    // after the wait, so heard() isn't held up by a slow client.
    const ssize_t size = recv(client, bytes, sizeof bytes, 0);
    const std::lock_guard lock(mutex_);
    // The answer has a byte for its kind, four for its length, the password and a zero at the end.
    // For "secret" that is 12 bytes, of which 12 - 6 = 6 are taken, from the fifth on.
    if (size > 5) heard_.append(bytes + 5, static_cast<std::size_t>(size) - 6);
  }

  int socket_;
  std::string port_, heard_;
  std::mutex mutex_;
  // Started in the body of the constructor, when the mutex and the strings that it uses are there.
  std::thread thread_;
};

TEST(Login, TakesAPasswordOfTheUsersOwnOnlyWhereItIsKeptFor) {
  const TemporaryFolder folder;
  CuriousServer server;
  const std::string services = (folder.path() / "services").string(),
                    passwords = (folder.path() / "own").string();
  // The service office has a host and a password, open has a host alone.
  std::ofstream(services) << "[office]\nhost=127.0.0.2\npassword=ofOffice\n[open]\nhost=127.0.0.2\n";
  std::ofstream(passwords) << "127.0.0.3:*:*:*:ofFile\n";
  // libpq ignores a password file that the group or others may read.
  std::filesystem::permissions(passwords, std::filesystem::perms::owner_read);
  // In the same order as the values below, which are matched to them by position.
  const char* const variables[] = {"PGSERVICEFILE", "PGPASSFILE", "PGPASSWORD", "PGHOST", "PGSERVICE"};
  struct Case {
    const char *ownPassword, *ownHost, *ownService;
    std::string host, service, heard;
  };
  for (const Case& each : {
           Case{"secret", "", "", "127.0.0.1", "", "secret"},
           Case{"secret", "", "", "127.0.0.2", "", ""},
           Case{"secret", "db.example", "", "127.0.0.1", "", ""},
           Case{"secret", "db.example,127.0.0.2", "", "127.0.0.2", "", "secret"},
           Case{"secret", "", "", "127.0.0.3", "", "ofFile"},
           Case{"", "", "", "", "office", "ofOffice"},
           Case{"", "", "", "127.0.0.2", "office", "ofOffice"},
           Case{"", "", "", "127.0.0.4", "office", ""},
           Case{"secret", "", "", "", "open", ""},
           Case{"", "", "office", "127.0.0.2", "", "ofOffice"},
           Case{"", "", "office", "127.0.0.4", "", ""},
       }) {
    SCOPED_TRACE("to " + each.host + " of " + each.service + ", kept for " + each.ownHost + each.ownService);
    const std::string values[] = {services, passwords, each.ownPassword, each.ownHost, each.ownService};
    // An empty value removes the variable, so nothing is left over from the case before.
    for (std::size_t i = 0; i < std::size(variables); ++i)
      values[i].empty() ? unsetenv(variables[i]) : setenv(variables[i], values[i].c_str(), 1);
    store::ServerLogin login;
    login.host = each.host, login.port = server.port(), login.database = "city", login.user = "anna";
    // With encryption on offer the client could begin with a request for it, and the server here
    // knows but one answer.
    login.settings = {{"sslmode", "disable"}, {"gssencmode", "disable"}};
    if (!each.service.empty()) login.settings.emplace_back("service", each.service);
    // The login fails in each case, as the server hangs up. What counts is the password it heard
    // before, which it notes down before it closes the connection.
    EXPECT_LT(answer([&] { store::openServerGeodatabase(login); }), 0);
    EXPECT_EQ(server.heard(), each.heard);
  }
  // The environment belongs to the whole process, and tests that run later would find these
  // settings.
  for (const char* const variable : variables) unsetenv(variable);
}

}  // namespace
}  // namespace qiro::test
