// Servers that do not let anybody in are told by name, within the time-out.
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>

#include "platform/geodatabase/workspace/servergeodatabase.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Takes connections and never says a word.
class SilentServer {
 public:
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
  ASSERT_EQ(ask("CREATE ROLE " + onServer->name() + " LOGIN PASSWORD 'right'"), "");
  const std::string here = std::filesystem::read_symlink(TEST_SERVER).string(), name = onServer->name();
  struct Case {
    std::string host, user, password;
    HRESULT code;
  };
  for (const Case& each :
       {Case{folder.path().string(), "qiro", "", STG_E_READFAULT},
        Case{"/no/such/folder", "qiro", "", STG_E_READFAULT}, Case{here, name, "wrong", E_ACCESSDENIED},
        Case{here, name, "", E_ACCESSDENIED}, Case{here, name, "right", S_OK}}) {
    SCOPED_TRACE(each.host + " " + each.password);
    store::ServerLogin login;
    login.host = each.host, login.database = name, login.user = each.user, login.password = each.password;
    login.timeout = std::chrono::seconds(2);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(answer([&] { store::openServerGeodatabase(login); }), each.code);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    const std::string words = pendingError();
    EXPECT_EQ(words.find(name) != std::string::npos, each.code != S_OK) << words;
    EXPECT_EQ(words.find("wrong"), std::string::npos) << words;
  }
  ask("DROP ROLE " + onServer->name());
}

}  // namespace
}  // namespace qiro::test
