#include "platform/geodatabase/targetnames.h"

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using NamesOfATarget = Geodatabase;

TEST_F(NamesOfATarget, FitWithTheirNumbersBehindThem) {
  createPoints(L"roads", 1);
  TargetNames names(*workspace);
  const std::wstring longest(128, L'a');
  EXPECT_EQ(names.takeFree(L"Roads"), L"Roads_1");
  EXPECT_EQ(names.takeFree(longest), longest);
  EXPECT_EQ(names.takeFree(longest), longest.substr(2) + L"_1");
}

}  // namespace
}  // namespace qiro::test
