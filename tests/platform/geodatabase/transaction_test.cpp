#include "platform/geodatabase/transaction.h"

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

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

TEST_P(Transactions, KeepWhatIsCommittedAndUndoTheRest) {
  {
    Transaction outer(workspace.get());
    add();
    {
      const Transaction given(workspace.get());  // up
      add();
    }
    EXPECT_EQ(count(roads.get()), 1);
    Transaction moved = std::move(outer);
    EXPECT_FALSE(outer.isOpen());  // NOLINT: that is what it promises
    inTransaction(workspace.get(), [&] { add(); });
    moved.commit();
    moved.commit();  // has ended
  }
  EXPECT_EQ(count(roads.get()), 2);
  Transaction again(workspace.get());
  add();
  again = {};
  EXPECT_EQ(count(roads.get()), 2);
  EXPECT_FALSE(isInside());
  EXPECT_FALSE(Transaction(nullptr).isOpen());
}

TEST_P(Transactions, ThatAreUndoneLeaveTheReason) {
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
  EXPECT_EQ(counted->CommitTransaction(), E_UNEXPECTED);
  EXPECT_EQ(counted->AbortTransaction(), E_UNEXPECTED);
  outer.undo();
  EXPECT_FALSE(isInside());
  Transaction next(workspace.get());
  add();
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
  EXPECT_OK(edit->AbortEditOperation());
  EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
  EXPECT_FALSE(isInside());
  EXPECT_EQ(count(roads.get()), 1);
}

INSTANTIATE_FOR_KINDS(Transactions);

// Somebody may have rows in hand that were new in it.
TEST_F(Geodatabase, GivesNewRowsNoIdsOfThoseThatWereUndone) {
  const auto table = createPoints(L"points", 3);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ComPtr<IRow> gone, made;
  std::int32_t id = 0, next = 0;
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(table->CreateRow(gone.out()));
  ASSERT_OK(gone->Store());
  ASSERT_OK(gone->get_OID(&id));
  ASSERT_OK(transaction->AbortTransaction());
  ASSERT_OK(table->CreateRow(made.out()));
  ASSERT_OK(made->Store());
  ASSERT_OK(made->get_OID(&next));
  EXPECT_GT(next, id);
  gone->Delete();
  EXPECT_EQ(count(table.get()), 4);
}

}  // namespace
}  // namespace qiro::test
