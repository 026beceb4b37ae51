// Cursors over chosen rows, whose table others fill anew before the first one is read.
#include "qiro/copying/objectids.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

// Runs twice, once with the table untouched and once with it refilled, so the same cursor is seen
// to give its row and to refuse it.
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
    // The cursor is open but no row is read yet, so the first NextRow has to notice that the
    // selected ids now mean other rows.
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
