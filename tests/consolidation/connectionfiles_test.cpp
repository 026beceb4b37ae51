// Connection files that go along with a package.
#include "src/consolidation/connectionfiles.h"

#include "framework/messages/runningmessages.h"
#include "platform/geodatabase/connection.h"
#include "tests/consolidation/packing.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Gives each test a geodatabase on a server, reached through city.pld, and two empty folders:
// `release` for the copies and `other` for a second file of the same name.
class ConnectionsInPackage : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    std::filesystem::create_directories(folder.path() / "release");
    std::filesystem::create_directories(folder.path() / "other");
    createPoints(L"points", 2);
  }
  // Answers the sorted names in `release`, each followed by a space, or an empty text for an empty
  // folder.
  std::string names() const {
    return run("cd '" + (folder.path() / "release").string() + "' && ls | tr '\\n' ' '");
  }

  const String release = folder.file(L"release");
  // One object serves a whole test, as it has to remember which connection files it has copied
  // already.
  ConnectionFiles files;
};

TEST_F(ConnectionsInPackage, OnServerAreCopiedOnceAndUnderNamesOfTheirOwn) {
  const String copy = files.pathInPackage(path(L"points"), release);
  EXPECT_EQ(copy, release + L"/city.pld/points");
  // Another dataset of the same connection gets the same copy; pathInPackage adds the dataset's
  // name, copyOf does not.
  EXPECT_EQ(files.copyOf(path(L"lines"), release), release + L"/city.pld");
  ComPtr<IUnknown> points;
  EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(copy, points.out()));
  EXPECT_EQ(count(query<ITable>(points).get()), 2);
  // The content is the same but the path is another, so it counts as a file of its own and becomes
  // city1.pld.
  std::filesystem::copy(folder.path() / "city.pld", folder.path() / "other" / "city.pld");
  EXPECT_EQ(files.copyOf(folder.file(L"other/city.pld"), release), release + L"/city1.pld");
  EXPECT_EQ(names(), "city.pld city1.pld ");
}

TEST_F(ConnectionsInPackage, OnServerAreWrittenAnewWhereTheirFileIsGone) {
  std::filesystem::remove(folder.path() / "city.pld");
  // Without a workspace there is nothing to write the connection from. The failed call must also
  // leave no half-made file, which the next line checks.
  EXPECT_THROW(files.copyOf(path(), release), HRESULT);
  EXPECT_EQ(names(), "");
  // The open workspace still knows its connection, so the file can be written from that.
  EXPECT_EQ(files.copyOf(path(), release, workspace.get()), release + L"/city.pld");
}

// Whoever opens the package logs in with his own password: without one nobody can look there.
TEST_F(ConnectionsInPackage, OnServerLeadToDataThatNeedsALogin) {
  // Roles belong to the whole PostgreSQL server and not to one database, so the database's name
  // goes in to keep tests apart. For the same reason the role has to be dropped at the end.
  const std::string reader = "reader_" + onServer->name();
  onServer->ask("CREATE ROLE " + reader + " SUPERUSER LOGIN PASSWORD 'secretmark'");
  const auto connection = onServer->connection();
  // Only the user and the password change, so the new file leads to the same points under another
  // login.
  connection->SetProperty(L"USER", Variant(fromUtf8(reader).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"secretmark"));
  ASSERT_OK(create<IConnectionFileWriter>(CLSID_PldWorkspaceFactory)
                ->Write(connection.get(), folder.file(L"login.pld").c_str(), VARIANT_TRUE, 0));
  ComPtr<IUnknown> points;
  PackageRun packageRun;
  Options options;
  options.copyDataA = true;
  const auto package = folder.path() / "package";
  std::filesystem::create_directory(package);
  ASSERT_OK(
      packageRun.utilities->OpenDatasetFromPath(folder.file(L"login.pld/points").c_str(), points.out()));
  EXPECT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
    packageRun.packageItemName = L"town";
    const Packed packed = copyData(packageRun, query<IDataset>(points));
    // The copy keeps the file's name, and the dataset is named in full, with its database and
    // schema.
    EXPECT_TRUE(
        packed.path.EndsWithNoCase(L"/v105/login.pld/" + fromUtf8(onServer->name()) + L".public.points"));
  })) << pendingError();
  // Lets go of what was opened under the new role before that role is dropped.
  points.reset(), packageRun = {};
  onServer->ask("DROP ROLE " + reader);
}

TEST(ConnectionFile, GoesWithoutItsPassword) {
  const TemporaryFolder folder;
  const auto connection = create<IPropertySet>(CLSID_PropertySet);
  connection->SetProperty(L"SERVER", Variant(L"db.example.org"));
  connection->SetProperty(L"PASSWORD", Variant(L"secret"));
  connection->SetProperty(L"ACCESS_TOKEN", Variant(L"secret"));
  connection->SetProperty(L"URL", Variant(L"https://host/a?f=json&token=secret"));
  ASSERT_OK(create<IConnectionFileWriter>(CLSID_PldWorkspaceFactory)
                ->Write(connection.get(), folder.file(L"town.pld").c_str(), VARIANT_TRUE, 0));
  std::filesystem::create_directory(folder.path() / "release");
  std::string bytes;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    // Gathers messages only within this block, so the first message is the one from copying.
    const RunningMessages running(messages.get());
    EXPECT_TRUE(
        readFile(ConnectionFiles().copyOf(folder.file(L"town.pld"), folder.file(L"release")).view(), bytes));
  }
  EXPECT_NE(textOf(messages.get(), 0).find("town.pld' goes along without its password"), std::string::npos);
  EXPECT_NE(bytes.find("db.example.org"), std::string::npos);
  // The address stays up to its harmless part and loses only the token.
  EXPECT_NE(bytes.find("https://host/a?f=json"), std::string::npos);
  // The password, the access token and the token in the address share one word, so a single search
  // covers all three values.
  for (const char* const gone : {"PASSWORD", "secret"}) EXPECT_EQ(bytes.find(gone), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
