/*
 * Tests text and object helpers, mostly with tables of given and expected values. Texts are
 * unquoted, split as paths, looked up by number and converted between wide characters and UTF-8.
 * Objects are copied or cloned through their stored state. The path tests work on real folders,
 * because the outcome depends on what exists there.
 */
#include "qiro/support/texthelpers.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/persistalternative.h"
#include "platform/com/propertyset.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

TEST(TextHelpers, StripsOneOuterPair) {
  // Blanks outside the pair go with it, those inside stay. The first bracket must be closed by the
  // last one: in (5');(b) it is closed earlier, so nothing changes, while in ('a)' b) the bracket
  // between quotes does not count. Without a pair, " ab " loses its blanks but the single letter
  // in " a " keeps them.
  const wchar_t* const cases[][2] = {{L" (a) ", L"a"},           {L"( a )", L" a "},      {L"((a))", L"(a)"},
                                     {L" a ", L" a "},           {L" ab ", L"ab"},        {L"()", L""},
                                     {L"(5');(b)", L"(5');(b)"}, {L"('a)' b)", L"'a)' b"}};
  for (const auto& [given, expected] : cases) {
    String text(given);
    GeoprocessingUtil::StripOuterChars(text, L'(', L')');
    EXPECT_EQ(text, expected);
  }
}

TEST(TextHelpers, KnowsWhichTextsNeedQuotes) {
  // An empty text needs quotes, and so does one with a blank or an apostrophe that no outer pair
  // encloses: (two words) is enclosed as a whole, (a) b is not.
  for (const wchar_t* text : {L"", L"two words", L"it's", L"(a) b", L"a) b"}) {
    EXPECT_TRUE(GeoprocessingUtil::NeedsQuote(text)) << String(text).GetLength();
  }
  for (const wchar_t* text : {L"word", L"(two words)", L"'two words'", L"\"two words\"", L"5\""}) {
    EXPECT_FALSE(GeoprocessingUtil::NeedsQuote(text)) << String(text).GetLength();
  }
}

// A folder that holds the database "city.gdb" and the folder "files".
class CatalogPaths : public testing::Test {
 protected:
  CatalogPaths() {
    CreateDirectories(root_.file(L"city.gdb"));
    CreateDirectories(root_.file(L"files"));
  }
  // Gives 0 for a path that could be taken apart and 1 for one that could not. The parts land in
  // the fixture's fields, so check them before the next call.
  std::int32_t parse(const std::wstring& path) {
    return GeoprocessingUtil::ParseCatalogPath(path.c_str(), database_, exists_, folder_, name_, container_,
                                               dataset_);
  }

  test::TemporaryFolder root_;
  const String rootPath_ = root_.path().wstring();
  FileSystemPath database_;
  bool exists_ = false;
  BString folder_, name_, container_, dataset_;
};

TEST_F(CatalogPaths, AreTakenApartAtTheDatabase) {
  EXPECT_EQ(parse(root_.file(L"city.gdb/transport/roads")), 0);
  // Speaks of the whole path: the database is there, roads in it is not.
  EXPECT_FALSE(exists_);
  EXPECT_EQ(database_, root_.file(L"city.gdb").c_str());
  EXPECT_EQ(folder_, rootPath_.c_str());
  EXPECT_EQ(dataset_, L"transport");
  EXPECT_EQ(name_, L"roads");

  // Just the first part below the database is the dataset. The rest becomes the name, joined by a
  // backslash: a/b/roads gives a and b\roads.
  EXPECT_EQ(parse(root_.file(L"city.gdb/a/b/roads")), 0);
  EXPECT_EQ(dataset_, L"a");
  EXPECT_EQ(name_, L"b\\roads");

  EXPECT_EQ(parse(root_.file(L"city.gdb")), 0);
  EXPECT_TRUE(exists_);
  EXPECT_EQ(name_, L"city.gdb");
}

TEST_F(CatalogPaths, WithoutADatabaseNameTheirContainer) {
  // Without a database the last folder is the container, and folder_ is the one above it.
  EXPECT_EQ(parse(root_.file(L"files/new.shp")), 0);
  EXPECT_EQ(container_, L"files");
  EXPECT_EQ(name_, L"new.shp");
  EXPECT_EQ(folder_, rootPath_.c_str());

  // A coverage that does not exist yet, and its arcs.
  EXPECT_EQ(parse(root_.file(L"files/soil/arc")), 0);
  EXPECT_EQ(dataset_, L"soil");
  // The folder takes the place of the database here, though its name has no .gdb.
  EXPECT_EQ(database_, root_.file(L"files").c_str());

  // The ending has to be .gdb exactly; a longer one that begins so is an ordinary name.
  EXPECT_EQ(parse(root_.file(L"files/old.gdbackup")), 0);
  EXPECT_EQ(name_, L"old.gdbackup");
  EXPECT_EQ(parse(L""), 1);
  EXPECT_EQ(parse(L"/nowhere/at/all/a"), 1);
}

TEST(TextHelpers, StandardPathsHaveBackslashes) {
  String result;
  // The slash at the end is dropped, the one at the start is kept.
  GeoprocessingUtil::StandardizeCatalogPath(L"/data/city.gdb/roads/", result);
  EXPECT_EQ(result, L"\\data\\city.gdb\\roads");
}

TEST(TextHelpers, TextsComeFromTheTableOfTheirModule) {
  // The address of a function leads to the module that contains it, so the texts come from the
  // library's table and not from that of the test program.
  const HINSTANCE library = moduleOf(reinterpret_cast<const void*>(&GeoprocessingUtil::NeedsQuote));
  EXPECT_EQ(String(214, library), L"Name starts with an invalid character");
  EXPECT_TRUE(String(999999, library).IsEmpty());
  String text;
  text.FormatMessageW(205, library, L"roads", 1000);
  EXPECT_EQ(text, L"roads exceeded transfer limit of 1000");
}

TEST(TextConversion, ConvertsOnDemandAndNeverFails) {
  // The literal is split because a hex escape takes in all hex digits that follow, and e is one.
  // The b's further down are set apart for the same reason.
  const char* const narrow =
      "Gr\xC3\xB6\xC3\x9F"
      "e \xF0\x9F\x8C\x8D";
  EXPECT_STREQ(TextConversion(L"Größe \U0001F30D").Narrow(), narrow);
  EXPECT_STREQ(TextConversion(narrow).Wide(), L"Größe \U0001F30D");
  // The byte FF cannot occur in UTF-8. It becomes the replacement character U+FFFD, and the
  // letters around it survive.
  EXPECT_STREQ(TextConversion("a\xFF"
                              "b")
                   .Wide(),
               L"a\xFFFD"
               L"b");
  // Null stays null and does not turn into an empty text.
  EXPECT_EQ(TextConversion(static_cast<const wchar_t*>(nullptr)).Narrow(), nullptr);
  EXPECT_EQ(TextConversion(static_cast<const char*>(nullptr)).Wide(), nullptr);
}

TEST(TextHelpers, RoundsHalvesAwayFromZero) {
  // Adding a half and rounding down would make -2 of -2.5, not -3. Values beyond 32 bits stop at
  // the limit, as 1e20 does.
  const double cases[][2] = {{2.5, 3}, {-2.5, -3}, {-0.4, 0}, {1e20, 2147483647}};
  for (const auto& [value, rounded] : cases) EXPECT_EQ(RoundHalfAway(value), rounded);
}

TEST(ObjectHelpers, CopyStateBetweenObjectsOfOneClass) {
  const auto source = create<IPropertySet>(CLSID_PropertySet),
             target = create<IPropertySet>(CLSID_PropertySet);
  source->SetProperty(L"name", Variant(L"roads"));
  ASSERT_EQ(AssignObjectState(source.get(), target.get()), S_OK);
  Variant name;
  target->GetProperty(L"name", name.out());
  EXPECT_EQ(name.text(), L"roads");

  // An object of another class is refused and keeps its own value.
  const auto other = makeUid(CLSID_Array);
  EXPECT_EQ(AssignObjectState(source.get(), other.get()), E_INVALIDARG);
  EXPECT_EQ(guidOf(other.get()), CLSID_Array);
  EXPECT_EQ(AssignObjectState(nullptr, target.get()), E_INVALIDARG);
}

// Stored by the second form alone.
constexpr CLSID CLSID_Note = "{5B0B6B0B-6E7B-4C55-8E0F-5B3E0B6A1F11}"_guid;
class Note final : public Object<IPersistAlternative> {
 public:
  HRESULT GetClassID(CLSID* classId) override { return *classId = CLSID_Note, S_OK; }
  HRESULT Load(IStream* stream) override { return KelStreamRead(stream, &number); }
  HRESULT Save(IStream* stream) override { return KelStreamWrite(stream, number); }
  std::int32_t number = 0;
};
// Ties the id that GetClassID gives to the class, so that a new Note can be made from the id
// alone.
const ClassRegistration notes = registerClass<Note>(CLSID_Note, L"test.Note");

TEST(ObjectHelpers, CloneWhatIsStoredByTheSecondForm) {
  const auto note = make<Note>();
  note->number = 7;
  ComPtr<IUnknown> clone;
  ASSERT_EQ(CloneObject(note.get(), clone.out()), S_OK);
  const auto copied = query<IPersistAlternative>(clone);
  ASSERT_TRUE(copied);
  // The cast holds because CLSID_Note is registered for this very class.
  EXPECT_EQ(static_cast<Note*>(copied.get())->number, 7);
}

TEST(ObjectHelpers, CloneWhatCanBeStored) {
  const auto source = makeUid(CLSID_Array);
  ComPtr<IUnknown> clone;
  ASSERT_EQ(CloneObject(source.get(), clone.out()), S_OK);
  EXPECT_FALSE(isSameObject(clone.get(), source.get()));
  EXPECT_EQ(guidOf(query<IUID>(clone).get()), CLSID_Array);

  const auto unstorable = create<IUnknown>(CLSID_ErrorRecorder);
  // A borrowed pointer without a reference of its own. A refused clone must leave it as it is.
  IUnknown* untouched = source.get();
  EXPECT_EQ(CloneObject(unstorable.get(), &untouched), E_INVALIDARG);
  EXPECT_EQ(untouched, source.get());
}

}  // namespace
}  // namespace qiro
