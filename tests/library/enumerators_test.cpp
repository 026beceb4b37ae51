/*
 * Checks two enumerators over lists, one of interface pointers and one of strings. Both take hold
 * of the items when they are made, so the list or its strings may go afterwards. At the end both
 * answer S_FALSE with an empty result, and Reset starts them over.
 */
#include <gtest/gtest.h>

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"
#include "qiro/support/enumbstr.h"
#include "qiro/support/simpleenumerator.h"

namespace qiro {
namespace {

struct IEnumArray : IUnknown {
  static constexpr GUID iid = "{5A0C2D0E-7E7B-4C57-9B0C-0B6F3C7A1E21}"_guid;
  virtual HRESULT Next(IArray** array) = 0;
  virtual HRESULT Reset() = 0;
};

TEST(SimpleEnumerator, KeepsItsItemsWhateverBecomesOfTheList) {
  BaseArray<IArray*> items;
  ComPtr<IArray> first = create<IArray>(CLSID_Array);
  // The list takes over a reference, so a copy is detached into it and first keeps its own for the
  // comparison below.
  items.Add(ComPtr<IArray>(first).detach());
  items.Add(create<IArray>(CLSID_Array).detach());
  const auto enumerator = query<IEnumArray>(make<SimpleEnumerator<IEnumArray, IArray*>>(items));
  items.ReleaseAll();

  // A null pointer is refused without moving on: the first round still begins with the first item.
  EXPECT_EQ(enumerator->Next(nullptr), E_POINTER);
  for (int round = 0; round < 2; ++round) {
    ComPtr<IArray> item;
    EXPECT_EQ(enumerator->Next(item.out()), S_OK);
    EXPECT_EQ(item, first);
    EXPECT_EQ(enumerator->Next(item.out()), S_OK);
    EXPECT_TRUE(item);
    // Asks twice at the end, because the end must hold until Reset.
    for (int end = 0; end < 2; ++end) {
      EXPECT_EQ(enumerator->Next(item.out()), S_FALSE);
      EXPECT_FALSE(item);
    }
    enumerator->Reset();
  }
}

TEST(EnumBSTR, HandsOutNewCopies) {
  BaseArray<BSTR> texts;
  EXPECT_EQ(make<EnumBSTR>(texts)->Next(BString().out()), S_FALSE);

  BString source(L"roads");
  texts.Add(source.get());
  const auto enumerator = make<EnumBSTR>(texts);
  // Empties the string whose pointer the list was given. What comes out below has to be a copy
  // taken before.
  source.Empty();
  BString first, second;
  EXPECT_EQ(enumerator->Next(first.out()), S_OK);
  EXPECT_EQ(enumerator->Next(second.out()), S_FALSE);
  EXPECT_EQ(second.get(), nullptr);
  enumerator->Reset();
  EXPECT_EQ(enumerator->Next(second.out()), S_OK);
  EXPECT_EQ(first, L"roads");
  EXPECT_EQ(first, second);
  EXPECT_NE(first.get(), second.get());
}

}  // namespace
}  // namespace qiro
