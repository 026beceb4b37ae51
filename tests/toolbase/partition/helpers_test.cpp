// What is exported beside the runs: columns of text, reports of locks, partitions with what lies around them.
#include "platform/geometry/operations.h"
#include "qiro/toolbase/gppartitionfunction.h"
#include "qiro/toolbase/textcolumn.h"
#include "tests/support/messages.h"
#include "tests/toolbase/partition/partitions.h"

namespace qiro::test {
namespace {

// Each column is one wider than its longest text. The spare blank stands behind a left column and
// before a right one, so "x " and "  10" make "x   10". Centring "a" in four places puts the odd
// blank behind it. Columns of unequal length give no lines at all.
TEST(TextColumn, StandsBesideOthers) {
  const struct {
    std::vector<TextColumn> columns;
    std::vector<String> lines;
  } cases[] = {
      {{{TextColumn::kLeft, {L"x", L"y"}}, {TextColumn::kRight, {L"10", L"200"}}}, {L"x   10", L"y  200"}},
      {{{TextColumn::kCentred, {L"a", L"abc"}}}, {L" a  ", L"abc "}},
      {{{TextColumn::kRight, {L"a", L"abc"}}}, {L"   a", L" abc"}},
      {{{TextColumn::kLeft, {L"a", L"b"}}, {TextColumn::kLeft, {L"a", L"b", L"c"}}}, {}},
      {{}, {}},
  };
  for (const auto& [columns, lines] : cases) {
    std::vector<String> output;
    TextColumn::GetLines(columns, output);
    EXPECT_EQ(output, lines);
  }
}

class PartitionHelpers : public Partitions {};

TEST_F(PartitionHelpers, TellWhoHoldsLocks) {
  const auto grid = createGrid(1);
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  ASSERT_OK(query<ISchemaLock>(grid)->ChangeSchemaLock(qiroExclusiveSchemaLock));
  ASSERT_OK(ReportSchemaLocks(grid.get(), list.get()));
  EXPECT_NE(textOf(list.get(), 0).find(" has exclusive lock on parts"), std::string::npos);
  ASSERT_OK(query<ISchemaLock>(grid)->ChangeSchemaLock(qiroSharedSchemaLock));
  ASSERT_OK(ReportSchemaLocks(grid.get(), list.get()));
  // The second report is added behind the first, so it is read at index 1.
  EXPECT_NE(textOf(list.get(), 1).find(" has shared lock on parts"), std::string::npos);
}

TEST_F(PartitionHelpers, GrowPartitionsWithSharpCorners) {
  const auto square = query<IPolygon>(makeGeometry(Shape::envelope({0, 0, 1000, 1000})));
  ComPtr<IPolygon> around;
  ASSERT_OK(BuildBufferedPartition(square.get(), 100, around.out()));
  // The square grows by 100 on both sides, 1000 + 2 * 100 = 1200. Rounded corners would miss this
  // area by thousands.
  EXPECT_NEAR(areaOf(*shapeOf(query<IGeometry>(around).get())), 1200 * 1200, 1e-6);
  // A distance of 0 hands back the same object and no copy, so a change to the result would also
  // change the input.
  ASSERT_OK(BuildBufferedPartition(square.get(), 0, around.out()));
  EXPECT_EQ(around.get(), square.get());
}

}  // namespace
}  // namespace qiro::test
