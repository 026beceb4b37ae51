/*
 * Gives each object a PostgreSQL database of its own and speaks to it through the psql program.
 * The constructor copies the template "people" under a new name and fixes the database's settings,
 * and the destructor drops it. Each question starts a psql process of its own, so no session lasts
 * from one to the next. The server's folder and the program's path are looked up once and kept.
 */
#include "tests/support/serverdatabase.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <stdexcept>

#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/text/variantvalue.h"

namespace qiro::test {
namespace {

// The socket's folder: names of sockets must be short. Without a server no test goes on to what needs one.
const std::string& host() {
  static const std::string found = [] {
    std::error_code error;
    const auto folder = std::filesystem::read_symlink(TEST_SERVER, error);
    if (error) throw std::runtime_error("No server: tests/support/postgres start " TEST_SERVER);
    return folder.string();
  }();
  return found;
}

std::string run(const std::string& command) {
  std::string output;
  std::FILE* pipe = popen(command.c_str(), "r");
  // The exit status is not looked at; callers judge by the text.
  for (int c; pipe && (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  if (pipe) pclose(pipe);
  while (output.ends_with('\n')) output.pop_back();
  return output;
}

// The program itself: what stands in the path is a script that takes longer than most questions.
const std::string& program() {
  static const std::string found = run("pg_config --bindir") + "/psql";
  return found;
}

std::string psql(const std::string& database, const std::string& sql) {
  std::string quoted;
  for (const char c : sql) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
  // Errors are printed into the answer, so an empty one means that a statement without output went
  // through. The switches leave bare values without headings and ignore the user's own psql
  // settings.
  return run("LC_ALL=C.UTF-8 " + program() + " -h " + host() + " -U qiro -d " + database +
             " -qAtX -v ON_ERROR_STOP=1 -c '" + quoted + "' 2>&1");
}

}  // namespace

ServerDatabase::ServerDatabase() {
  static std::atomic<int> databases = 0;
  // The process number separates programs that run at once, the counter the objects within one:
  // process 812 makes test812_1, then test812_2.
  name_ = "test" + std::to_string(getpid()) + "_" + std::to_string(++databases);
  EXPECT_EQ(psql("postgres", "CREATE DATABASE " + name_ + " TEMPLATE people"), "");
  // Such settings hold for sessions that begin later, so they are made before anyone connects to
  // the new database.
  EXPECT_EQ(psql("postgres", "ALTER DATABASE " + name_ + " SET search_path = \"$user\", public, gis"), "");
  EXPECT_EQ(psql("postgres", "ALTER DATABASE " + name_ + " SET TimeZone = 'Asia/Tokyo'"), "");
}
// Without FORCE the server refuses while a session is still open.
ServerDatabase::~ServerDatabase() { psql("postgres", "DROP DATABASE " + name_ + " WITH (FORCE)"); }

ComPtr<IPropertySet> ServerDatabase::connection() const {
  auto connection = create<IPropertySet>(CLSID_PropertySet);
  connection->SetProperty(L"SERVER", Variant(fromUtf8(host()).c_str()));
  connection->SetProperty(L"DATABASE", Variant(fromUtf8(name_).c_str()));
  connection->SetProperty(L"USER", Variant(L"qiro"));
  return connection;
}

std::string ServerDatabase::ask(const std::string& sql) const { return psql(name_, sql); }

std::string ServerDatabase::forGdal() const { return "PG:host=" + host() + " user=qiro dbname=" + name_; }

}  // namespace qiro::test
