#include "platform/com/losses.h"

#include <gtest/gtest.h>

namespace qiro {
namespace {

using Sentences = std::vector<std::wstring>;

TEST(Losses, AreToldOnceAndCountedValuesAtTheEnd) {
  Sentences told;
  const auto hear = [&](const std::wstring& sentence) { told.push_back(sentence); };
  Losses::tell(L"nobody copies");
  Losses losses(L"roads", hear);
  std::int64_t row = 7;
  const Losses::Row at([&] { return row++; });
  Losses::missing({L"the trigger 'noted'", L"the domain 'surface'"});
  {
    Losses same(L"roads");
    Losses::missing({L"the trigger 'noted'", L"the domain 'surface'"});
    Losses::count(L"name", L"cut to 254 bytes");
    same.done();
  }
  for (int i = 0; i < 2; ++i) Losses::count(L"name", L"cut to 254 bytes");
  Losses::countRow(L"passed over");
  ASSERT_EQ(told, Sentences{L"roads: the copy does not have the trigger 'noted', the domain 'surface'."});
  losses.done();
  EXPECT_EQ(Sentences(told.begin() + 1, told.end()),
            (Sentences{L"roads: 3 values of 'name' were cut to 254 bytes: the first time in row 7.",
                       L"roads: 1 row was passed over: in row 8."}));
}

TEST(Losses, OfACopyThatFailsAreNotCounted) {
  Sentences told;
  const auto hear = [&](const std::wstring& sentence) { told.push_back(sentence); };
  const Losses whole(L"towns.gpkg", hear);
  {
    const Losses failed(L"roads", hear);
    Losses::count(L"name", L"cut to 254 bytes");
  }
  EXPECT_TRUE(told.empty());
  Losses::tell(L"the copy is smaller");
  EXPECT_EQ(told, Sentences{L"towns.gpkg: the copy is smaller."});
}

}  // namespace
}  // namespace qiro
