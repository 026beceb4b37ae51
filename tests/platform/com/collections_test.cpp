// The collection objects: what they hold, their copies, and their streams.
#include <gtest/gtest.h>

#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

// A set of properties with a value of each kind, another set among them.
ComPtr<IPropertySet> sampleProperties(const wchar_t* database) {
  auto outer = create<IPropertySet>(CLSID_PropertySet);
  auto inner = create<IPropertySet>(CLSID_PropertySet);
  // The name is in capitals here and in small letters where a test changes it, which works because
  // names are compared without regard to case.
  inner->SetProperty(L"DATABASE", Variant(database));
  outer->SetProperty(L"Connection", Variant(inner.get()));
  outer->SetProperty(L"Size", Variant(2.5));
  // Null is a value that the set holds, unlike a name that was never set, for which GetProperty
  // fails.
  outer->SetProperty(L"Owner", Variant::null());
  return outer;
}

Variant valueOf(const ComPtr<IPropertySet>& properties, const wchar_t* name) {
  Variant value;
  // The result is dropped, so a name that is not in the set shows in the returned value alone.
  properties->GetProperty(name, value.out());
  return value;
}

template <class T>
bool areEqual(const ComPtr<T>& a, const ComPtr<T>& b) {
  return isEqualObject(a.get(), b.get());
}

template <class T>
ComPtr<T> throughStream(const ComPtr<T>& object) {
  ComPtr<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(SaveObject(object.get(), stream.get(), false), S_OK);
  // Saving leaves the position behind the last byte, and without going back to the start the load
  // would find nothing to read.
  EXPECT_EQ(stream->Seek(0, STREAM_SEEK_SET, nullptr), S_OK);
  ComPtr<T> loaded;
  EXPECT_EQ(LoadObject(loaded, stream.get()), S_OK);
  return loaded;
}

TEST(Collections, ComeBackFromStreamsAndCopiesEqual) {
  const auto texts = create<IStringArray>(CLSID_StrArray);
  texts->Add(L"roads");
  texts->Add(L"");
  const auto array = create<IArray>(CLSID_Array);
  array->Add(texts.get());
  // A null element counts as a place of its own and must come back as one, among elements of
  // different classes.
  array->Add(nullptr);
  array->Add(makeUid(CLSID_Array).get());
  array->Add(sampleProperties(L"cities").get());
  for (const auto& other : {throughStream(array), cloneOf(array)}) {
    EXPECT_TRUE(areEqual(array, other));
    // The copy must hold its own string array. If it shared the one in the original, adding "more"
    // would change both and they would still be equal.
    EXPECT_NE(elementAt<IStringArray>(other.get(), 0), texts);
    elementAt<IStringArray>(other.get(), 0)->Add(L"more");
    EXPECT_FALSE(areEqual(array, other));
  }
}

TEST(PropertySet, CopiesNestedSetsToo) {
  const auto properties = sampleProperties(L"cities");
  const auto copy = cloneOf(properties);
  EXPECT_TRUE(areEqual(properties, copy));
  // "database" has to replace "DATABASE" and not become a second entry, or the copy would differ
  // from a fresh sample with "rivers". The original still has "cities", so the nested set was
  // copied too.
  query<IPropertySet>(valueOf(copy, L"Connection").object())->SetProperty(L"database", Variant(L"rivers"));
  EXPECT_FALSE(areEqual(properties, copy));
  EXPECT_TRUE(areEqual(copy, sampleProperties(L"rivers")));
}

TEST(PropertySet, KeepsTheOrderAndTheValuesThemselves) {
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  {
    // The number lives until the end of this block. The set is given a reference to it and must
    // store the value itself, since the reference points nowhere afterwards.
    Variant number(7);
    VARIANT reference;
    reference.vt = VT_BYREF | VT_VARIANT;
    reference.pvarVal = &number;
    EXPECT_EQ(properties->SetProperty(L"b", reference), S_OK);
  }
  properties->SetProperty(L"a", Variant(L"x"));
  // "B" means the entry "b": the value becomes 8, while the place before "a" and the first
  // spelling stay, as the arrays show below.
  properties->SetProperty(L"B", Variant(8));
  EXPECT_EQ(valueOf(properties, L"b"), Variant(8));
  Variant missing;
  EXPECT_TRUE(FAILED(properties->GetProperty(L"c", missing.out())));

  Variant names, values;
  ASSERT_EQ(properties->GetAllProperties(names.out(), values.out()), S_OK);
  // Names and values are parallel arrays, so the same index leads to both halves of a property.
  std::int32_t first = 0;
  BString name;
  Variant value;
  EXPECT_EQ(SafeArrayGetElement(names.parray, &first, name.out()), S_OK);
  EXPECT_EQ(SafeArrayGetElement(values.parray, &first, value.out()), S_OK);
  EXPECT_EQ(name, L"b");
  EXPECT_EQ(value, Variant(8));
}

TEST(Set, HoldsEachObjectOnceInOrder) {
  const auto set = create<ISet>(CLSID_Set);
  const auto first = create<IArray>(CLSID_Array);
  const auto second = create<IArray>(CLSID_Array);
  set->Add(first.get());
  set->Add(second.get());
  // The same object through another interface is not a second member; identity decides, not the
  // pointer handed in.
  set->Add(query<IClone>(first).get());
  ComPtr<IUnknown> object;
  EXPECT_EQ(set->Next(object.out()), S_OK);
  EXPECT_TRUE(isSameObject(object, first));
  // The object removed has already been passed. The walk must step back with it, or it would skip
  // the second object and report the end.
  EXPECT_EQ(set->Remove(first.get()), S_OK);
  EXPECT_EQ(set->Next(object.out()), S_OK);
  EXPECT_TRUE(isSameObject(object, second));
  // At the end Next gives S_FALSE, which is a success code, and clears the pointer, so a loop must
  // compare with S_OK.
  EXPECT_EQ(set->Next(object.out()), S_FALSE);
  EXPECT_FALSE(object);
  EXPECT_TRUE(areEqual(set, cloneOf(set)));
}

TEST(Uid, TakesIdentifiersAndNames) {
  const auto uid = makeUid(CLSID_Set);
  // A class name works in place of an identifier, and in small letters.
  EXPECT_EQ(uid->put_Value(Variant(L"qiro.array")), S_OK);
  EXPECT_EQ(guidOf(uid.get()), CLSID_Array);
  // Text that is refused leaves the identifier set before, so a failed call does not empty the
  // object.
  EXPECT_TRUE(FAILED(uid->put_Value(Variant(L"{no identifier}"))));
  EXPECT_EQ(guidOf(uid.get()), CLSID_Array);
}

}  // namespace
}  // namespace qiro
