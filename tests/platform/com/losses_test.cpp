/*
 * Checks how losses in a copy are gathered and told. A Losses object is the current list while it
 * lives, and the static calls reach it without being handed it. Missing things are told at once,
 * while counted values wait for done(). Lists can be nested, and the inner one decides where
 * sentences go or passes them outward.
 */
#include "platform/com/losses.h"

#include <gtest/gtest.h>

namespace qiro {
namespace {

using Sentences = std::vector<std::wstring>;

TEST(Losses, AreToldOnceAndCountedValuesAtTheEnd) {
  Sentences told;
  const auto hear = [&](const std::wstring& sentence) { told.push_back(sentence); };
  // No list exists yet, so this sentence reaches nobody.
  Losses::tell(L"nobody copies");
  Losses losses(L"roads", hear);
  std::int64_t row = 7;
  // The function is asked when a kind of loss first occurs and not again: the first 'name' takes
  // 7, its two repeats take nothing, and the passed-over row gets 8.
  const Losses::Row at([&] { return row++; });
  Losses::missing({L"the trigger 'noted'", L"the domain 'surface'"});
  {
    // A list of the same name without a listener joins the outer one: the repeated missing things
    // are not told again, and its one value and the two below make 3.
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
    // This list ends without done(), so its count is dropped. The outer list is then current again
    // and puts its own name before the next sentence.
    const Losses failed(L"roads", hear);
    Losses::count(L"name", L"cut to 254 bytes");
  }
  EXPECT_TRUE(told.empty());
  Losses::tell(L"the copy is smaller");
  EXPECT_EQ(told, Sentences{L"towns.gpkg: the copy is smaller."});
}

// Who has losses told to nobody, for a look at the data, has no notes told to the running tool.
TEST(Losses, TellNotesWhereTheirListDoes) {
  static Sentences common;
  Sentences losses, notes;
  const auto to = [](Sentences& list) {
    return [&list](const std::wstring& sentence) { list.push_back(sentence); };
  };
  const auto say = [] {
    Losses::note(L"'kg' is text"), Losses::tell(L"it is smaller"), Losses::note(L"'kg' is text");
  };
  Losses::tellThrough([](const std::wstring&) {},
                      [](const std::wstring& sentence) { common.push_back(sentence); });
  {
    // There is a listener for losses but none for notes, so the notes are dropped and do not go to
    // the common one.
    const Losses look(L"look", to(losses));
    say();
  }
  {
    const Losses copy(L"copy", to(losses), to(notes));
    say();
  }
  {
    // Without listeners of its own, this list uses those of tellThrough: the loss goes to the
    // empty function, the note to common, once although it is said twice.
    const Losses below(L"below");
    say();
  }
  // The setting outlives the lists, so it is taken back before the test ends.
  Losses::tellThrough(nullptr);
  EXPECT_EQ(losses, Sentences({L"look: it is smaller.", L"copy: it is smaller."}));
  EXPECT_EQ(notes, Sentences({L"copy: 'kg' is text."}));
  EXPECT_EQ(common, Sentences({L"below: 'kg' is text."}));
}

}  // namespace
}  // namespace qiro
