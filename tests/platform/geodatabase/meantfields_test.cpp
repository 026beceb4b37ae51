// Which field of a table that is there is meant by each field of a source whose rows go into it.
#include "platform/geodatabase/meantfield.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/text/objectstream.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using Source = std::vector<SourceField>;

// Belongs to the first table, number 0. Without a second name the field is called the same in a
// copy, so its list holds one name twice.
SourceField own(const wchar_t* name, const wchar_t* inCopy = nullptr) {
  return {{name, inCopy ? inCopy : name}, 0};
}
// Of one of several tables, with the name that a copy gives it which keeps the names of tables.
SourceField of(std::size_t table, const wchar_t* name, const wchar_t* inCopy, const wchar_t* withTable) {
  return {{name, inCopy, withTable}, table, withTable};
}

// Both tables have PIN and NAME, so a copy numbers those of the second: PIN_1 and NAME_1. A copy
// that keeps the names of tables puts them in front instead, as in owners_PIN.
Source joined(const wchar_t* table) {
  const std::wstring other(table);
  return {of(0, L"PIN", L"PIN", L"parcels_PIN"), of(0, L"NAME", L"NAME", L"parcels_NAME"),
          of(1, L"PIN", L"PIN_1", (other + L"_PIN").c_str()),
          of(1, L"NAME", L"NAME_1", (other + L"_NAME").c_str())};
}

TEST(MeantFields, LeadToOneFieldEach) {
  // The answer has one place for each source field, in the order of the source: the index of its
  // field in the target, or -1 for none. In the first case "city" finds "CITY" at 1 and "POP"
  // finds "Pop" at 0, hence {1, 0}.
  struct Case {
    const char* what;
    Source source;
    std::vector<const wchar_t*> target;
    std::vector<std::int32_t> places;
  };
  const Source owners = joined(L"owners"), zones = joined(L"zones");
  // Both inputs have the same names, but there is no name with a table to tell them apart: the
  // second is known by its number and by the names a copy gives it.
  const Source inputs = {own(L"PIN"), own(L"NAME"), {{L"PIN", L"PIN_1"}, 1}, {{L"NAME", L"NAME_1"}, 1}};
  const Source houses = {own(L"Haus.Nr", L"Haus_Nr"), own(L"Nr")};
  // In a copy "a b" becomes "a_b", so the field that had this name before has to be "a_b_1". The
  // name "a_b" thus means one field in the source and the other in the copy.
  const Source blanks = {own(L"a b", L"a_b"), own(L"a_b", L"a_b_1")};
  const Source blanksAndMore = {own(L"a b", L"a_b"), own(L"a_b", L"a_b_1"), own(L"c")};
  // No target field is given to two source fields, and doubt gives -1. With PIN_1 alone, the
  // joined PIN goes there; with PIN_2 beside it, either could be meant, so it goes nowhere. The
  // other names in the target count too: beside "a_b_1", "a_b" is the field "a b" of the source,
  // but beside "a b" it is the source's own "a_b".
  const Case cases[] = {
      {"other order, other letters", {own(L"city"), own(L"POP")}, {L"Pop", L"CITY"}, {1, 0}},
      {"a join into its first table", owners, {L"PIN", L"NAME"}, {0, 1, -1, -1}},
      {"a join into its copy", owners, {L"PIN", L"NAME", L"PIN_1", L"NAME_1"}, {0, 1, 2, 3}},
      {"a join into a copy with the names of tables",
       owners,
       {L"parcels_PIN", L"parcels_NAME", L"owners_PIN", L"owners_NAME"},
       {0, 1, 2, 3}},
      {"a copy that has lost a field", owners, {L"PIN", L"PIN_1", L"NAME_1"}, {0, -1, 1, 2}},
      {"one name with its table's", owners, {L"PIN", L"NAME", L"owners_NAME"}, {0, 1, -1, 2}},
      {"nobody knows whose numbers they are",
       zones,
       {L"PIN", L"NAME", L"PIN_1", L"NAME_1", L"PIN_2", L"NAME_2"},
       {0, 1, -1, -1}},
      {"a field that only the joined table has",
       {own(L"PIN"), of(1, L"PIN", L"PIN_1", L"taxes_PIN"), of(1, L"TAX", L"TAX", L"taxes_TAX")},
       {L"TAX", L"PIN"},
       {1, -1, 0}},
      {"two inputs", inputs, {L"PIN", L"NAME", L"PIN_1", L"NAME_1"}, {0, 1, 2, 3}},
      {"a dot belongs to the name", houses, {L"Nr"}, {-1, 0}},
      {"also alone", {own(L"Haus.Nr", L"Haus_Nr")}, {L"Nr"}, {-1}},
      {"into a copy without dots", houses, {L"Haus_Nr", L"Nr"}, {0, 1}},
      {"into one with them", houses, {L"Nr", L"Haus.Nr"}, {1, 0}},
      {"names that were corrected to the same", blanks, {L"a_b", L"a_b_1"}, {0, 1}},
      {"beside one that is not there", blanksAndMore, {L"a_b", L"a_b_1"}, {0, 1, -1}},
      {"names that need no correction there", blanks, {L"a_b", L"a b"}, {1, 0}},
      {"a word that copies cannot have", {own(L"order", L"order_")}, {L"order"}, {0}},
      {"names that were cut",
       {own(L"population_2020", L"population"), own(L"population_2021", L"populati_1")},
       {L"population", L"populati_1"},
       {0, 1}},
      {"one of them, nobody knows which",
       {own(L"population_2021", L"population")},
       {L"population", L"populati_1"},
       {-1}},
      {"two that the user calls alike", {own(L"PLACE"), own(L"PLACE", L"PLACE_1")}, {L"PLACE"}, {0, -1}},
      {"names that differ in their case alone", {own(L"Nr"), own(L"NR", L"NR_1")}, {L"NR", L"Nr"}, {1, 0}},
      {"nobody knows whose number it is behind a name that ends in one",
       {own(L"pop_2021"), of(1, L"pop_2021", L"pop_2021_1", L"owners_pop_2021")},
       {L"pop_2021", L"pop_2021_1", L"pop_2021_2"},
       {0, -1}},
      {"cut names with tables",
       {{{L"NAME", L"NAME", L"parcels_NA"}, 0, L"parcels.NAME"},
        {{L"NAME", L"NAME_1", L"owners_NAM"}, 1, L"owners.NAME"}},
       {L"owners_NAM", L"parcels_NA"},
       {1, 0}},
      {"a longer name that begins like a numbered one",
       {own(L"NAME"), of(1, L"NAME", L"NAME_1", L"owners_NAME")},
       {L"NAME", L"NAME_1", L"NAMING"},
       {0, 1}},
  };
  for (const Case& each : cases) {
    const auto target = create<IFieldsEdit>(CLSID_Fields);
    // Fields are added in the order of the list, so an index in it is also the place that
    // meantFields answers.
    for (const wchar_t* name : each.target)
      ASSERT_OK(target->AddField(makeField(name, qiroFieldTypeString).get()));
    EXPECT_EQ(meantFields(*query<IFields>(target), each.source), each.places) << each.what;
  }
}

// The id of a joined table is an attribute of the copy, called "OBJECTID_1": that of the copy is none of its kin.
TEST(MeantFields, AreNeitherIdsNorShapes) {
  // The places here are 0 for the id, 1 for the shape, and 2 and 3 for plain attributes.
  const auto target = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  makeField(L"OBJECTID_1", qiroFieldTypeInteger),
                                  makeField(L"Shape_1", qiroFieldTypeString)});
  // By its own name the joined OBJECTID would fit place 0, but that is the target's id, so the
  // name in the copy leads it to 2.
  const Source source = {of(1, L"OBJECTID", L"OBJECTID_1", L"owners_OBJECTID"), own(L"Shape", L"Shape_1")};
  EXPECT_EQ(meantFields(*target, source), (std::vector<std::int32_t>{2, 3}));
}

// A joined field has the whole name that its own table gives it, also when it comes from another process.
TEST(MeantField, IsCalledAsInItsOwnTable) {
  // Two fields are called NAME, so their table has to tell them apart. The first has a dot in its
  // own name, and the last a dot in the name of its table.
  const auto fields = makeFields({fieldInJoin(makeField(L"Haus.Nr", qiroFieldTypeString).get(), L"houses"),
                                  fieldInJoin(makeField(L"NAME", qiroFieldTypeString).get(), L"houses"),
                                  fieldInJoin(makeField(L"NAME", qiroFieldTypeString).get(), L"notes.csv")});
  ComPtr<IStream> stream;
  ComPtr<IFields> travelled;
  ASSERT_OK(CreateMemoryStream(stream.out()));
  ASSERT_OK(SaveObject(fields.get(), stream.get(), false));
  // Saving leaves the stream at its end; without going back to the start, loading would find
  // nothing to read.
  ASSERT_OK(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  ASSERT_OK(LoadObject(travelled, stream.get()));
  // The list that went through the stream has to give the same answers as the one it was made
  // from.
  for (const auto& list : {fields, travelled}) {
    EXPECT_EQ(meantField(*list, L"Haus.Nr"), 0);
    // What stands before the table's name does no harm, and the dot within "Haus.Nr" still belongs
    // to the field.
    EXPECT_EQ(meantField(*list, L"town.houses.Haus.Nr"), 0);
    EXPECT_EQ(meantField(*list, L"houses.NAME"), 1);
    // The table is "notes.csv", yet "notes" is enough to name it and to pass over the NAME of
    // houses at 1.
    EXPECT_EQ(meantField(*list, L"notes.NAME"), 2);
    // The part behind the dot is no name by itself, so "Nr" finds nothing, though "Haus.Nr" ends
    // in it.
    EXPECT_EQ(meantField(*list, L"Nr"), -1);
  }
}

}  // namespace
}  // namespace qiro::test
