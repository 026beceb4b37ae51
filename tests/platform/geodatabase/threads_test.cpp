#include <atomic>
#include <chrono>
#include <semaphore>
#include <thread>

#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/transaction.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Threads : public Geodatabase {};

TEST_F(Threads, ShareAWorkspace) {
  createPoints(L"points", 100);
  const auto work = [&](int thread) {
    ComPtr<ITable> table;
    if (features->OpenTable(L"points", table.out()) != S_OK) return;
    for (int i = 0; i < 30; ++i) {
      ComPtr<IRow> row;
      table->CreateRow(row.out());
      row->put_Value(1, pointAt(thread, i));
      EXPECT_OK(row->Store());
      ComPtr<ICursor> cursor;
      ComPtr<IRow> read;
      EXPECT_OK(table->Search(where(L"NUM < 50").get(), VARIANT_TRUE, cursor.out()));
      int rows = 0;
      while (cursor->NextRow(read.out()) == S_OK) ++rows;
      EXPECT_EQ(rows, 50);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  EXPECT_EQ(count(table.get()), 220);
}

// Another tool need not wait for a script that works on the row of an update cursor: that stands in no state of the file.
TEST_F(Threads, DoNotWaitForRowsThatAScriptChanges) {
  const auto table = createPoints(L"points", 5);
  const SlowCaller slow;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(where(L"NUM > 0").get(), VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  const auto begun = std::chrono::steady_clock::now();
  std::jthread([&] {
    for (int run = 0; run < 5; ++run) {
      Transaction undone(workspace.get());
      createPoints(L"others", 1);
    }
  }).join();
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(4));  // a second each
  ASSERT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"NUM").integer(), 2);
}

// Rows of cursors wait in one transaction for all threads. A rule that undoes that stands for a full disk.
TEST_F(Threads, HearThatAnotherOneHasLostTheirRows) {
  const auto table = createPoints(L"points", 5);
  const auto storedNumber = [&](int number) {
    ComPtr<IRow> row;
    EXPECT_OK(table->CreateRow(row.out()));
    EXPECT_OK(row->put_Value(2, Variant(number)));
    return row->Store();
  };
  closeWorkspace();
  ask("CREATE TRIGGER rule BEFORE INSERT ON points WHEN NEW.NUM = 13 BEGIN SELECT RAISE(ROLLBACK, 'no'); END");
  openWorkspace();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(where(L"NUM = 0").get(), VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  ASSERT_OK(row->put_Value(2, Variant(7)));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  std::jthread([&] {
    EXPECT_LT(storedNumber(13), 0);
    EXPECT_OK(storedNumber(14)) << "who has heard goes on";
  }).join();
  EXPECT_LT(cursor->Flush(), 0);
  EXPECT_OK(storedNumber(15));
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 1 2 3 4 14 15");
}

// Nobody needs the rows that a third one is reading, and he reads on where he was.
TEST_F(Threads, WaitForTheEndOfATransactionAlone) {
  using namespace std::chrono_literals;
  const auto table = createPoints(L"points", 100);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> read;
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(read.out()));
  // Who waited for the reader would need a second and more each time; a busy machine leaves time in one of them.
  auto shortest = std::chrono::steady_clock::duration::max();
  for (int round = 0; round < 20 && shortest > 900ms; ++round) {
    std::binary_semaphore isEditing(0);
    std::jthread editor([&] {
      const auto transaction = query<IWorkspaceTransaction>(workspace);
      EXPECT_OK(transaction->StartTransaction());
      isEditing.release();
      std::this_thread::sleep_for(50ms);
      EXPECT_OK(transaction->CommitTransaction());
    });
    isEditing.acquire();
    std::jthread([&] {
      const auto start = std::chrono::steady_clock::now();
      ComPtr<IRow> row;
      EXPECT_OK(table->CreateRow(row.out()));
      EXPECT_OK(row->Store());
      shortest = std::min(shortest, std::chrono::steady_clock::now() - start);
    }).join();
  }
  EXPECT_LT(shortest, 900ms);
  int rows = 1;
  while (cursor->NextRow(read.out()) == S_OK) ++rows;
  EXPECT_EQ(rows, 100);
}

// The end of one session leaves the next one whole, which may have begun at that moment.
TEST_F(Threads, EditInTurn) {
  const auto table = createPoints(L"points", 0);
  const auto edit = query<IWorkspaceEdit>(workspace);
  std::atomic<int> rows = 0;
  const auto work = [&] {
    for (int i = 0; i < 50; ++i) {
      ComPtr<IRow> row;
      const HRESULT begun = edit->StartEditing(VARIANT_TRUE);
      if (begun == E_UNEXPECTED) continue;  // another one edits
      ASSERT_OK(begun);
      ASSERT_OK(table->CreateRow(row.out()));
      ASSERT_OK(row->Store());
      ASSERT_OK(edit->StopEditing(VARIANT_TRUE));
      ++rows;
    }
  };
  { const std::jthread first(work), second(work), third(work); }
  EXPECT_EQ(count(table.get()), rows);
}

class ThreadsOnServer : public GeodatabaseOnServer {};

// A user edits while a tool of the application does.
TEST_F(ThreadsOnServer, EditInSessionsOfTheirOwn) {
  const auto table = createPoints(L"points", 0);
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto beginWith = [&](int number) {
    ComPtr<IRow> row;
    EXPECT_OK(edit->StartEditing(VARIANT_TRUE));
    EXPECT_OK(edit->StartEditOperation());
    EXPECT_OK(table->CreateRow(row.out()));
    EXPECT_OK(setValue(row.get(), L"NUM", Variant(number)));
    EXPECT_OK(row->Store());
  };
  beginWith(1);
  std::jthread([&] {
    beginWith(2);
    EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
  }).join();
  EXPECT_EQ(ask("SELECT \"NUM\" FROM points"), "2");
  EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(ask("SELECT \"NUM\" FROM points ORDER BY 1"), "1\n2");
}

}  // namespace
}  // namespace qiro::test
