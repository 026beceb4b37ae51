/*
 * Checks that what is written to a geodatabase is either saved whole or leaves no trace, whether
 * the work is undone, aborted, killed, out of space or shared by several writers. A test makes a
 * table of points, and where another process is needed it closes the workspace and forks, since an
 * open database connection must not be carried into a child. Where order matters, child and parent
 * keep in step through pipes. The child's verdict comes back as its exit code; then the parent
 * counts the rows and, for files, looks at the spatial index.
 */
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class EditingAFile : public Geodatabase {
 protected:
  // The row gets no shape, so the table grows by one and the spatial index does not. That is why
  // expectWhole is given the number from before.
  static void addRow(ITable* table, int number) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"NUM", Variant(number)));
    ASSERT_OK(row->Store());
  }
  // Runs steps in another process, on a geodatabase that this one has closed.
  template <class Steps>
  pid_t inAnotherProcess(Steps steps) {
    // Steps answer with a bool, since a failed expectation in the child would not reach the
    // parent's test.
    const pid_t child = fork();
    if (child != 0) return child;
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that fails leaves nobody waiting
    ComPtr<IWorkspace> opened;
    const bool open = factory->OpenFromFile(path().c_str(), 0, opened.out()) == S_OK;
    // Leaves at once, without the destructors and exit handlers that the child inherited from the
    // test and that are the parent's to run.
    _exit(open && steps(*opened) ? 0 : 1);
  }
  static int endOf(pid_t child) {
    // The raw status is 0 only for a normal exit with code 0, so a crash counts as a failure too.
    int status = -1;
    waitpid(child, &status, 0);
    return status;
  }
  // What only files have: a spatial index that triggers keep up.
  void expectWhole(const std::string& boxes) {
    if (onServer) return;
    EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
    EXPECT_EQ(ask("SELECT count(*) FROM rtree_points_Shape"), boxes);
    // The boxes can be right while a trigger is missing; then the index would go wrong with a
    // later edit.
    EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE type = 'trigger'"), "6");
  }
};

class Editing : public OfEveryKind<EditingAFile> {};
INSTANTIATE_FOR_KINDS(Editing);

TEST_P(Editing, SessionsAndOperationsSaveAndUndo) {
  const auto table = createPoints(L"points", 1);
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto numbersForOthers = [&] { return ask("SELECT \"NUM\" FROM points ORDER BY 1"); };

  ASSERT_OK(edit->StartEditing(VARIANT_TRUE));
  ASSERT_OK(edit->StartEditOperation());
  addRow(table.get(), 10);
  ASSERT_OK(edit->StopEditOperation());
  ASSERT_OK(edit->StartEditOperation());
  addRow(table.get(), 20);
  // Adding 20 and deleting 0 are one operation, so the abort takes back both and leaves the 10 of
  // the operation before.
  ASSERT_OK(table->DeleteSearchedRows(where(L"NUM = 0").get()));
  ASSERT_OK(edit->AbortEditOperation());
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 10");
  EXPECT_EQ(numbersForOthers(), "0");
  ASSERT_OK(edit->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(numbersForOthers(), "0\n10");

  ASSERT_OK(edit->StartEditing(VARIANT_FALSE));
  ASSERT_OK(edit->StartEditOperation());
  addRow(table.get(), 30);
  // Ends the session with an operation still open: 30 goes, and nothing is left for
  // StopEditOperation to stop.
  ASSERT_OK(edit->StopEditing(VARIANT_FALSE));
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 10");
  EXPECT_LT(edit->StopEditOperation(), 0);
}

TEST_P(Editing, AbortedLoadLeavesTableAndIndexAsTheyWere) {
  const auto table = createPoints(L"points", 5);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  for (int i = 0; i < 3000; ++i) {
    ASSERT_OK(buffer->put_Value(1, pointAt(i, i)));
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
    // Flushes at 0, 1000 and 2000, so the abort meets rows already sent as well as rows that may
    // still wait in the cursor.
    if (i % 1000 == 0) {
      ASSERT_OK(cursor->Flush());
    }
  }
  ASSERT_OK(transaction->AbortTransaction());
  // Let go only after the abort: the cursor must not write remaining rows now.
  cursor.reset();
  addRow(table.get(), 5);
  EXPECT_EQ(count(table.get()), 6);
  expectWhole("5");
}

TEST_P(Editing, SeveralProcessesInsertAtOnce) {
  createPoints(L"points", 0);
  closeWorkspace();
  const auto insert = [](IWorkspace& opened) {
    ComPtr<ITable> table;
    if (query<IFeatureWorkspace>(&opened)->OpenTable(L"points", table.out()) != S_OK) return false;
    for (int batch = 0; batch < 5; ++batch) {
      ComPtr<ICursor> cursor;
      ComPtr<IRowBuffer> buffer;
      table->CreateRowBuffer(buffer.out());
      table->Insert(batch % 2 ? VARIANT_TRUE : VARIANT_FALSE, cursor.out());
      for (int i = 0; i < 40; ++i) {
        buffer->put_Value(1, pointAt(i, batch));
        if (cursor->InsertRow(buffer.get(), nullptr) != S_OK) return false;
      }
      if (cursor->Flush() != S_OK) return false;
    }
    return true;
  };
  std::vector<pid_t> children;
  // All four are started before the first is waited for. 4 processes with 5 batches of 40 rows
  // make 800, and each row has a shape, hence 800 boxes too.
  for (int i = 0; i < 4; ++i) children.push_back(inAnotherProcess(insert));
  for (const pid_t child : children) EXPECT_EQ(endOf(child), 0);
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "800");
  expectWhole("800");
}

TEST_P(Editing, KilledWriterLeavesWhatWasSaved) {
  createPoints(L"points", 7);
  closeWorkspace();
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t child = inAnotherProcess([&](IWorkspace& opened) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    query<IFeatureWorkspace>(&opened)->OpenTable(L"points", table.out());
    table->CreateRowBuffer(buffer.out());
    table->Insert(VARIANT_TRUE, cursor.out());
    // Never flushed, so none of the 5000 rows counts as saved when the process is killed.
    for (int i = 0; i < 5000; ++i) cursor->InsertRow(buffer.get(), nullptr);
    if (write(ready[1], "x", 1) != 1) return false;
    pause();
    return true;
  });
  char mark = 0;
  // Waits until the rows are in; a kill before that would prove nothing.
  ASSERT_EQ(read(ready[0], &mark, 1), 1);
  kill(child, SIGKILL);
  endOf(child);
  openWorkspace();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  EXPECT_EQ(count(table.get()), 7);
  addRow(table.get(), 7);
  expectWhole("7");
}

TEST_F(EditingAFile, FullDiskIsToldAndLosesNothing) {
  createPoints(L"points", 2000)->AddField(makeField(L"NOTE", qiroFieldTypeXML).get());
  closeWorkspace();
  const pid_t child = inAnotherProcess([&](IWorkspace& opened) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    query<IFeatureWorkspace>(&opened)->OpenTable(L"points", table.out());
    table->CreateRowBuffer(buffer.out());
    buffer->put_Value(1, pointAt(1, 1));
    setValue(buffer.get(), L"NOTE", Variant(std::wstring(20'000, L'x').c_str()));
    table->Insert(VARIANT_TRUE, cursor.out());
    // No file may grow beyond this: to the writer it looks like a full disk.
    signal(SIGXFSZ, SIG_IGN);
    // Past the limit a write raises SIGXFSZ, which by default ends the process; ignored, it lets
    // the write fail with an error that can be told. The limit binds the child alone, so the
    // parent can write again afterwards. At 20,000 characters a row, some twenty rows reach it.
    const rlimit limit{400'000, 400'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    HRESULT result = S_OK;
    for (int i = 0; i < 3'000'000 && result == S_OK; ++i) result = cursor->InsertRow(buffer.get(), nullptr);
    if (result == S_OK) result = cursor->Flush();
    const bool told = FAILED(result) && !pendingError().empty();
    cursor.reset();
    // Rows inserted before the error must be gone too, not just the last one.
    if (!told || count(table.get()) != 2000) return false;

    const auto transaction = query<IWorkspaceTransaction>(&opened);
    table->Insert(VARIANT_TRUE, cursor.out());
    result = transaction->StartTransaction();
    for (int i = 0; i < 3'000'000 && result == S_OK; ++i) result = cursor->InsertRow(buffer.get(), nullptr);
    // Once the load has failed, going on must fail as well: a commit that succeeded here would
    // save half of it.
    return FAILED(result) && FAILED(cursor->InsertRow(buffer.get(), nullptr)) &&
           FAILED(transaction->CommitTransaction()) && count(table.get()) == 2000;
  });
  EXPECT_EQ(endOf(child), 0);
  openWorkspace();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  EXPECT_EQ(count(table.get()), 2000);
  addRow(table.get(), 1);
  expectWhole("2000");
}

TEST_P(Editing, SchemaLocksOfOtherProcessesCount) {
  createPoints(L"points", 1);
  closeWorkspace();
  int ready[2], done[2];
  ASSERT_EQ(pipe(ready), 0);
  ASSERT_EQ(pipe(done), 0);
  const pid_t child = inAnotherProcess([&](IWorkspace& opened) {
    ComPtr<ITable> table;
    char mark = 0;
    query<IFeatureWorkspace>(&opened)->OpenTable(L"points", table.out());
    const auto lock = query<ISchemaLock>(table);
    const bool locked = lock->ChangeSchemaLock(qiroExclusiveSchemaLock) == S_OK;
    // Tells the parent and waits for its answer. A failed lock is reported only at the end,
    // because a child that left before meeting would keep the parent waiting at its read.
    const auto meet = [&] { return write(ready[1], "x", 1) == 1 && read(done[0], &mark, 1) == 1; };
    return meet() && lock->ChangeSchemaLock(qiroSharedSchemaLock) == S_OK && meet() && locked;
  });
  char mark = 0;
  ASSERT_EQ(read(ready[0], &mark, 1), 1);
  openWorkspace();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  const auto lock = query<ISchemaLock>(table);
  EXPECT_LT(lock->ChangeSchemaLock(qiroExclusiveSchemaLock), 0);
  EXPECT_NE(pendingError().find("locked by"), std::string::npos);
  EXPECT_LT(table->AddField(makeField(L"NEW", qiroFieldTypeInteger).get()), 0);
  ComPtr<IEnumSchemaLockInfo> locks;
  ComPtr<ISchemaLockInfo> holder;
  BString user;
  ASSERT_OK(lock->GetCurrentSchemaLocks(locks.out()));
  ASSERT_OK(locks->Next(holder.out()));
  ASSERT_OK(holder->get_UserName(user.out()));
  EXPECT_FALSE(user.IsEmpty());

  // Having the table open is a lock too.
  ASSERT_EQ(write(done[1], "x", 1), 1);
  ASSERT_EQ(read(ready[0], &mark, 1), 1);
  // The child has gone down to a shared lock by now, and that is enough to refuse us.
  EXPECT_LT(lock->ChangeSchemaLock(qiroExclusiveSchemaLock), 0);
  ASSERT_EQ(write(done[1], "x", 1), 1);
  EXPECT_EQ(endOf(child), 0);
  EXPECT_OK(lock->ChangeSchemaLock(qiroExclusiveSchemaLock));  // whoever ended has no locks
  EXPECT_OK(table->AddField(makeField(L"NEW", qiroFieldTypeInteger).get()));
  EXPECT_OK(lock->ChangeSchemaLock(qiroSharedSchemaLock));
}

}  // namespace
}  // namespace qiro::test
