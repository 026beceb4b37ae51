// Cursors over chosen rows, whose table others fill anew before the first one is read.
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/keptids.h"
#include "qiro/copying/objectids.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

// Its new rows have the ids of the old ones.
void refill(Jobs& jobs, int first) {
  ComPtr<IWorkspace> memory;
  EXPECT_OK(
      create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)->OpenFromFile(L"in_memory", 0, memory.out()));
  const auto source = copyTable(*jobs.table(), L"delivery", *memory, {.schemaOnly = true});
  EXPECT_OK(jobs.table()->DeleteSearchedRows(nullptr));
  jobs.together([&] {
    EXPECT_TRUE(KeptIds::areFree(*source, nullptr, {}, *jobs.table()));
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    EXPECT_OK(jobs.table()->CreateRowBuffer(row.out()));
    const KeptIds ids(*jobs.table());
    EXPECT_OK(jobs.table()->Insert(VARIANT_TRUE, rows.out()));
    for (int number = 0; number < kJobs; ++number) {
      EXPECT_OK(setValue(row.get(), L"NUM", Variant(first + number)));
      EXPECT_OK(query<IRowBufferDirect>(row)->put_ObjectID(number + 1));
      EXPECT_OK(rows->InsertRow(row.get(), nullptr));
    }
    EXPECT_OK(rows->Flush());
  });
}

TEST(ChosenRows, AreReadAsLongAsTheirIdsMeanThem) {
  for (const bool isRefilled : {false, true}) {
    Jobs jobs(geodatabase);
    ComPtr<ISelectionSet> chosen;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ASSERT_OK(jobs.table()->Select(where(L"NUM < 3").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                                   nullptr, chosen.out()));
    ASSERT_OK(GetTableSearchCursor(jobs.table(), where(L"NUM > 0").get(), idSetOf(chosen.get()).get(),
                                   VARIANT_FALSE, rows.out()));
    if (isRefilled) jobs.elsewhere(refill, 20);
    const HRESULT next = rows->NextRow(row.out());
    EXPECT_EQ(FAILED(next), isRefilled);
    if (isRefilled)
      EXPECT_NE(pendingError().find("was written anew since rows of it were selected"), std::string::npos);
    else
      EXPECT_EQ(valueOf(row.get(), L"NUM").integer(), 1);
  }
}

}  // namespace
}  // namespace qiro::test
