// Which field of a table that is there is meant by each field of a source whose rows go into it.
#include "platform/geodatabase/meantfield.h"

#include "platform/com/createinstance.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

struct Case {
  std::vector<FieldOnItsWay> source;
  std::vector<const wchar_t*> target;
  std::vector<std::int32_t> places;
};

FieldOnItsWay own(const wchar_t* name, const wchar_t* inCopy = nullptr) {
  return {{name, inCopy ? inCopy : name}, 0};
}
// Of a join: with the names of all tables in a copy.
FieldOnItsWay of(std::size_t table, const wchar_t* name, const wchar_t* inCopy, const wchar_t* whole) {
  return {{name, inCopy, whole}, table};
}

TEST(MeantFields, LeadToOneFieldEach) {
  const std::vector<FieldOnItsWay> owners = {
      of(0, L"PIN", L"PIN", L"parcels_PIN"), of(0, L"NAME", L"NAME", L"parcels_NAME"),
      of(1, L"PIN", L"PIN_1", L"owners_PIN"), of(1, L"NAME", L"NAME_1", L"owners_NAME")};
  const Case cases[] = {
      {{own(L"city"), own(L"POP")}, {L"Pop", L"CITY"}, {1, 0}},
      {owners, {L"PIN", L"NAME"}, {0, 1, -1, -1}},
      {owners, {L"PIN", L"NAME", L"PIN_1", L"NAME_1"}, {0, 1, 2, 3}},
      {owners, {L"parcels_PIN", L"parcels_NAME", L"owners_PIN", L"owners_NAME"}, {0, 1, 2, 3}},
      {owners, {L"PIN", L"PIN_1", L"NAME_1"}, {0, -1, 1, 2}},
      {owners, {L"PIN", L"NAME", L"owners_NAME"}, {0, 1, -1, 2}},
      {owners, {L"PIN", L"NAME", L"PIN_1", L"NAME_1", L"PIN_2", L"NAME_2"}, {0, 1, -1, -1}},
      {{own(L"Haus.Nr", L"Haus_Nr"), own(L"Nr")}, {L"Nr"}, {-1, 0}},
      {{own(L"Haus.Nr", L"Haus_Nr")}, {L"Nr"}, {-1}},
      {{own(L"Haus.Nr", L"Haus_Nr"), own(L"Nr")}, {L"Haus_Nr", L"Nr"}, {0, 1}},
      {{own(L"a b", L"a_b"), own(L"a_b", L"a_b_1")}, {L"a_b", L"a_b_1"}, {0, 1}},
      {{own(L"a b", L"a_b"), own(L"a_b", L"a_b_1")}, {L"a_b", L"a b"}, {1, 0}},
      {{own(L"order", L"order_")}, {L"order"}, {0}},
      {{own(L"population_2020", L"population"), own(L"population_2021", L"populati_1")},
       {L"population", L"populati_1"},
       {0, 1}},
      {{own(L"population_2021", L"population")}, {L"population", L"populati_1"}, {-1}},
      {{own(L"Nr"), own(L"NR", L"NR_1")}, {L"NR", L"Nr"}, {1, 0}},
  };
  int number = 0;
  for (const Case& each : cases) {
    const auto target = create<IFieldsEdit>(CLSID_Fields);
    for (const wchar_t* name : each.target)
      ASSERT_OK(target->AddField(makeField(name, qiroFieldTypeString).get()));
    EXPECT_EQ(meantFields(*query<IFields>(target), each.source), each.places) << "case " << number;
    ++number;
  }
}

}  // namespace
}  // namespace qiro::test
