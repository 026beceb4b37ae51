#include <thread>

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

}  // namespace
}  // namespace qiro::test
