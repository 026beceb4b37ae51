// A server that crashes and comes back: whatever fails meanwhile names it.
#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/geodatabase/replacement.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// A server of its own: the others would miss theirs.
class CrashOnServer : public ::testing::Test {
 protected:
  // The link lies in folder_, which as a member is made before this body runs and removed after
  // the destructor's body, so the stop command still finds it.
  CrashOnServer() { run(script() + " start " + link()); }
  ~CrashOnServer() override { run(script() + " stop " + link()); }

  static void run(const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; }
  static std::string script() { return std::string(TEST_DATA) + "/../support/postgres"; }
  std::string link() const { return (folder_.path() / "server").string(); }
  // The link's target serves as the host, for psql as well as for the SERVER property.
  std::string host() const { return std::filesystem::read_symlink(link()).string(); }

  ComPtr<IWorkspace> open() const {
    const auto connection = create<IPropertySet>(CLSID_PropertySet);
    connection->SetProperty(L"SERVER", Variant(fromUtf8(host()).c_str()));
    connection->SetProperty(L"DATABASE", Variant(L"template1"));
    connection->SetProperty(L"USER", Variant(L"qiro"));
    ComPtr<IWorkspace> workspace;
    EXPECT_OK(
        create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)->Open(connection.get(), 0, workspace.out()));
    return workspace;
  }
  // One process of the server dies, and all begin anew. The tests' servers write to the disk when they are
  // told.
  void crash() const {
    const std::string psql = "psql -h " + host() + " -U qiro -d template1 -qX -c ";
    // Without this, a table created just before could be lost in the crash, and later questions
    // about it would fail for the wrong reason.
    run(psql + "CHECKPOINT");
    // COPY TO PROGRAM hands the id of one of the program's sessions to kill -9 on the server.
    // PostgreSQL then ends all other sessions too, including this psql, so its failure is expected
    // and "|| true" hides it from run().
    run(psql +
        "\"COPY (SELECT pid FROM pg_stat_activity WHERE application_name = 'qiro' LIMIT 1) TO PROGRAM "
        "'xargs kill -9'\" 2>/dev/null || true");
  }

 private:
  TemporaryFolder folder_;
};

TEST_F(CrashOnServer, IsToldByName) {
  const auto workspace = open();
  ASSERT_TRUE(workspace);
  const auto features = query<IFeatureWorkspace>(workspace);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(features->CreateTable(L"things", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get(),
                                  nullptr, nullptr, L"", table.out()));
  // The connection is lost once inside a transaction and once outside.
  for (const bool inTransaction : {true, false}) {
    if (inTransaction) {
      ASSERT_OK(transaction->StartTransaction());
    }
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    ASSERT_OK(table->CreateRowBuffer(buffer.out()));
    // The cursor was opened with buffering, so the failure is expected only at Flush, after the
    // crash.
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
    crash();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_LT(cursor->Flush(), 0);
    std::string words = pendingError();
    EXPECT_NE(words.find("template1"), std::string::npos) << words;
    cursor.reset();
    if (inTransaction) transaction->AbortTransaction();
    pendingError();
    std::int32_t rows = -1;
    // The server needs time to recover. Until it answers, each failure must name the database, and
    // after 100 seconds the test gives up.
    while (table->RowCount(nullptr, &rows) != S_OK) {
      words = pendingError();
      EXPECT_NE(words.find("template1"), std::string::npos) << words;
      ASSERT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(100));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    // The row was never flushed successfully, so none may have arrived.
    EXPECT_EQ(rows, 0);
  }
}

// What a run has made cannot be kept then. The run hears of it, and the program goes on.
TEST_F(CrashOnServer, EndsWhatARunKeepsWithoutTheProgram) {
  const auto workspace = open();
  ASSERT_TRUE(workspace);
  const auto fields = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
  // Within this test the name hides the create template used in open(). It returns the result
  // unchecked, so it can be tried again and again.
  const auto create = [&] {
    ComPtr<ITable> table;
    return query<IFeatureWorkspace>(workspace)->CreateTable(L"things", fields.get(), nullptr, nullptr, L"",
                                                            table.out());
  };
  {
    Replacement run;
    ASSERT_OK(run.beginAll(workspace.get(), L"things"));
    ASSERT_OK(run.claimName());
    ASSERT_OK(create());
    crash();
    // The new table cannot be kept, as the session that made it is gone.
    EXPECT_LT(run.keepNew(), 0);
    pendingError();
    // The result is not checked, since the server may still be recovering.
    run.bringBack();
    pendingError();
  }
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(100);
  // This succeeds only once the server is back and the first run's table is gone; a leftover would
  // keep the name until time runs out.
  HRESULT made = create();
  for (; made != S_OK && std::chrono::steady_clock::now() < end; made = create()) {
    pendingError();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  EXPECT_EQ(made, S_OK);
  Replacement next;  // the name is free again
  // A claim that outlived the first run would make claimName fail here.
  ASSERT_OK(next.beginAll(workspace.get(), L"things"));
  EXPECT_OK(next.claimName());
  EXPECT_OK(next.bringBack());
}

}  // namespace
}  // namespace qiro::test
