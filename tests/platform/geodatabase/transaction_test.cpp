/*
 * Checks that nested transactions on one workspace keep or undo exactly the rows they should.
 * Transaction objects undo what was not committed when they go out of scope, while the COM
 * interface begins and ends transactions by plain calls; edit sessions and operations join the
 * same nesting. The tests mix these, end them in and out of order, and then count rows and ask
 * whether anything is still open. The last two tests look at what objects in hand, such as rows,
 * tables and cursors, mean after an undo.
 */
#include "platform/geodatabase/transaction.h"

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The table starts empty in each test, so its count is the number of added rows that were kept.
class Transactions : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    roads = createTable(L"roads", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                              makeField(L"NAME", qiroFieldTypeString, 20)}));
  }
  void add() {
    ComPtr<IRow> row;
    ASSERT_OK(roads->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
  bool isInside() const {
    VARIANT_BOOL inside = VARIANT_FALSE;
    EXPECT_OK(query<IWorkspaceTransaction>(workspace)->get_InTransaction(&inside));
    return inside != VARIANT_FALSE;
  }

  ComPtr<ITable> roads;
};

// The row of outer and that of inTransaction stay, which makes 2; the one of given is undone with
// it.
TEST_P(Transactions, KeepWhatIsCommittedAndUndoTheRest) {
  {
    Transaction outer(workspace.get());
    add();
    {
      const Transaction given(workspace.get());  // up
      add();
    }
    EXPECT_EQ(count(roads.get()), 1);
    // The moved one now owns the transaction. The end of outer must not undo it a second time.
    Transaction moved = std::move(outer);
    EXPECT_FALSE(outer.isOpen());  // NOLINT: that is what it promises
    inTransaction(workspace.get(), [&] { add(); });
    moved.commit();
    moved.commit();  // has ended
  }
  EXPECT_EQ(count(roads.get()), 2);
  Transaction again(workspace.get());
  add();
  // Assigning an empty transaction ends the one held before, and undoes it as its destructor
  // would.
  again = {};
  EXPECT_EQ(count(roads.get()), 2);
  EXPECT_FALSE(isInside());
  EXPECT_FALSE(Transaction(nullptr).isOpen());
}

TEST_P(Transactions, ThatAreUndoneLeaveTheReason) {
  // The failure passes through inTransaction, which undoes the row, and answer turns it into a
  // result. Undoing must not wipe out the message on its way.
  const HRESULT failed = answer([&] {
    inTransaction(workspace.get(), [&] {
      add();
      throw Failure{E_ACCESSDENIED, L"The road is closed."};
    });
  });
  EXPECT_EQ(failed, E_ACCESSDENIED);
  EXPECT_EQ(pendingError(), "The road is closed.");
  EXPECT_EQ(count(roads.get()), 0);
  EXPECT_FALSE(isInside());
}

// Whoever comes too late with his own ends nothing of others, and hears that it is gone.
TEST_P(Transactions, AreEndedByTheirOwnersAlone) {
  const auto counted = query<IWorkspaceTransaction>(workspace);
  Transaction outer(workspace.get());
  add();
  Transaction inner(workspace.get());
  add();
  // The innermost transaction belongs to inner, and nobody has called StartTransaction: the
  // interface has nothing of its own to end.
  EXPECT_EQ(counted->CommitTransaction(), E_UNEXPECTED);
  EXPECT_EQ(counted->AbortTransaction(), E_UNEXPECTED);
  outer.undo();
  EXPECT_FALSE(isInside());
  Transaction next(workspace.get());
  add();
  // Undoing outer took inner along. Its late commit must not hit next, which now stands in the
  // same place, so it fails.
  EXPECT_EQ(answer([&] { inner.commit(); }), E_UNEXPECTED);
  next.undo();
  EXPECT_EQ(count(roads.get()), 0);

  // What is kept with an outer one is kept.
  outer = Transaction(workspace.get());
  inner = Transaction(workspace.get());
  ASSERT_OK(counted->StartTransaction());
  add();
  outer.commit();
  EXPECT_FALSE(isInside());
  // Outer has already kept these rows, so this commit has nothing left to do and does not throw,
  // unlike the one after an undo.
  inner.commit();
  EXPECT_EQ(counted->CommitTransaction(), E_UNEXPECTED);
  EXPECT_EQ(count(roads.get()), 1);
}

// An edit operation cannot be undone below a tool that still writes, and can when that is done.
TEST_P(Transactions, OfToolsLeaveTheEditOperationAroundThemWhole) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_OK(edit->StartEditing(VARIANT_TRUE));
  ASSERT_OK(edit->StartEditOperation());
  add();
  ASSERT_OK(edit->StopEditOperation());
  ASSERT_OK(edit->StartEditOperation());
  Transaction tool(workspace.get());
  add();
  EXPECT_EQ(edit->AbortEditOperation(), E_UNEXPECTED);
  tool.commit();
  // The tool's commit kept its row only within the operation. Aborting takes that row back, and
  // the one of the first operation stays.
  EXPECT_OK(edit->AbortEditOperation());
  EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
  EXPECT_FALSE(isInside());
  EXPECT_EQ(count(roads.get()), 1);
}

// A tool edits behind the beginning of its output, and fails: with that its edits end, and nobody else's.
TEST_P(Transactions, EndTheEditsWithinThem) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto failAsTool = [&] {
    const Transaction output(workspace.get());
    // The result is not looked at: on the second call a session is already open.
    edit->StartEditing(VARIANT_TRUE);
    EXPECT_OK(edit->StartEditOperation());
    add();
  };
  failAsTool();
  ASSERT_OK(edit->StartEditing(VARIANT_TRUE));
  add();
  failAsTool();
  // The tool's operation ended with its output, so none is left to abort. The session around it
  // and its row are still there.
  EXPECT_EQ(edit->AbortEditOperation(), E_UNEXPECTED);
  EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
  EXPECT_FALSE(isInside());
  EXPECT_EQ(count(roads.get()), 1);
}

INSTANTIATE_FOR_KINDS(Transactions);

// Somebody may have rows in hand that were new in it.
TEST_F(Geodatabase, GivesNewRowsNoIdsOfThoseThatWereUndone) {
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  for (const int before : {0, 3})
    for (const int undone : {1, 120})
      for (const bool isRenamed : {false, true}) {
        // Each combination gets a table of its own: 3 rows before, 120 undone and a rename give
        // points3241.
        const std::wstring name = L"points" + std::to_wstring(before * 1000 + undone * 2 + isRenamed);
        const auto table = createPoints(name.c_str(), before);
        const auto insert = [&](int rows) {
          ComPtr<ICursor> cursor;
          ComPtr<IRowBuffer> row;
          Variant id;
          EXPECT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
          EXPECT_OK(table->CreateRowBuffer(row.out()));
          for (int i = 0; i < rows; ++i) EXPECT_OK(cursor->InsertRow(row.get(), id.out()));
          return id.integer();
        };
        ComPtr<IRow> gone;
        ASSERT_OK(transaction->StartTransaction());
        const std::int32_t last = insert(undone);
        ASSERT_OK(table->GetRow(last, gone.out()));
        if (isRenamed) {
          ASSERT_OK(query<IDataset>(table)->Rename((name + L"b").c_str()));
        }
        ASSERT_OK(transaction->AbortTransaction());
        EXPECT_GT(insert(1), last) << narrow(name);
        // The row in hand is no longer in the table. Had its id been given out again, this would
        // delete the new row and the count would fall short.
        gone->Delete();
        EXPECT_EQ(count(table.get()), before + 1) << narrow(name);
      }
}

TEST_F(Geodatabase, KnowsATableBehindAnUndoneNewName) {
  const auto lots = createPoints(L"lots", 3);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ComPtr<ICursor> rows;
  // Opened before the rename, this cursor must still find the 3 rows of lots after another table
  // has taken the undone name.
  ASSERT_OK(lots->Search(nullptr, VARIANT_TRUE, rows.out()));
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(query<IDataset>(lots)->Rename(L"plots"));
  ASSERT_OK(transaction->AbortTransaction());
  const auto plots = createPoints(L"plots", 4);
  EXPECT_EQ(count(lots.get()), 3);
  EXPECT_EQ(count(plots.get()), 4);
  ComPtr<IRow> row;
  int met = 0;
  while (rows->NextRow(row.out()) == S_OK) ++met;
  EXPECT_EQ(met, 3);
}

}  // namespace
}  // namespace qiro::test
