// Fields that are chosen, renamed and merged on their way, and records for outputs that exist.
#include "src/outputs/fieldlists.h"
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

// All tests here read from one table, whose fields stand at OBJECTID 0, CITY 1, STATE 2 and POP 3.
// These are the numbers after the dot in the expected records, so a field added in between changes
// the expected texts.
class FieldRecords : public Outputs {
 protected:
  void SetUp() override {
    Outputs::SetUp();
    towns = createTable(
        L"towns",
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"CITY", qiroFieldTypeString, 20),
                    makeField(L"STATE", qiroFieldTypeString, 20), makeField(L"POP", qiroFieldTypeInteger)}));
  }

  ComPtr<ITable> towns;
};

TEST_F(FieldRecords, FollowTheFieldInfoOfAMapping) {
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  const auto mapping = query<IGPFieldInfoMapping>(info);
  // STATE and CITY share the target PLACE, and STATE comes first in the info although it stands
  // behind CITY in the table. The records follow the info: PLACE<0.2 before PLACE<0.1.
  info->AddField(L"STATE", L"PLACE", VARIANT_TRUE, 0);
  info->AddField(L"CITY", L"PLACE", VARIANT_TRUE, 0);
  // The last argument is 1 for this entry, and it comes back below as splitRuleSet of the third
  // record.
  info->AddField(L"POP", L"PEOPLE", VARIANT_TRUE, 1);
  info->AddField(L"OBJECTID", L"", VARIANT_TRUE, 0);
  // Positions in the mapping count the entries of the info from 0, so 1 is CITY, the second source
  // of PLACE. Rule, delimiter and text range are expected again in records[1].
  mapping->put_MergeRule(1, qiroGPFieldMapMergeRuleJoin);
  mapping->put_JoinDelimiter(1, L", ");
  mapping->put_TextRange(1, 2, 4);
  ComPtr<ITable> made;
  ASSERT_OK(GPFunctionBase::CreateTableFromStringWithMapping(
      utilities.get(), inCity(L"places").c_str(), GP_FIELD_MAPPING, 0, nullptr, arrayOf({towns}).get(),
      arrayOf({info}).get(), nullptr, nullptr, nullptr, made.out(), environments.get(), records, L""));
  EXPECT_EQ(fieldsOf(made.get()), "PLACE text 20, PEOPLE long");
  EXPECT_EQ(recordsOf(made.get()), "PLACE<0.2 PLACE<0.1 PEOPLE<0.3");
  // Three sources but two output fields: the merged ones keep a record each and point at the same
  // field.
  ASSERT_EQ(records.GetCount(), 3);
  EXPECT_EQ(records[1]->mergeRule, qiroGPFieldMapMergeRuleJoin);
  EXPECT_EQ(records[1]->joinDelimiter, L", ");
  EXPECT_EQ(records[1]->endTextPosition, 4);
  EXPECT_EQ(records[1]->sourceFieldName, L"CITY");
  EXPECT_TRUE(records[2]->splitRuleSet);
  // Position 2 is PEOPLE, behind the id and PLACE. The field has a new name, but its alias is
  // still that of the source.
  EXPECT_EQ(outputs::aliasOf(outputs::fieldsIn(outputs::fieldsOf(made.get()))[2].get()), L"POP");

  // Once the output is there, merged sources go on sharing their field; without a rule the second has none.
  for (const auto& [rule, places] : {std::pair{qiroGPFieldMapMergeRuleJoin, "PLACE<0.2 PLACE<0.1 PEOPLE<0.3"},
                                     std::pair{qiroGPFieldMapMergeRuleNone, "PLACE<0.2 PEOPLE<0.3"}}) {
    // The assignment below adds to records, so those of the creation or of the previous rule have
    // to go first.
    cleanup.FreeAll();
    // Nothing but the rule differs between the two passes; delimiter and range stay set, so the
    // missing second record for PLACE is due to the rule alone.
    mapping->put_MergeRule(1, rule);
    ASSERT_OK(GPFunctionBase::AssignMappingToOutput(utilities.get(), 1, query<IDataset>(made).get(),
                                                    GP_FIELD_MAPPING, arrayOf({towns}).get(),
                                                    arrayOf({info}).get(), nullptr, nullptr, records));
    EXPECT_EQ(recordsOf(made.get()), places);
  }
}

TEST_F(FieldRecords, MakeWholeNumbersWhereTheFieldInfoSaysSo) {
  // The fifth word in the second entry asks for a whole number. STATE is text in the source, yet
  // NR becomes long; CITY has no such word and stays text of 20.
  const wchar_t* const text = L"CITY CITY VISIBLE NONE;STATE NR VISIBLE NONE LONG";
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  BString kept;
  ASSERT_OK(query<IGPValue>(info)->SetAsText(text, nullptr));
  ASSERT_OK(query<IGPValue>(info)->GetAsText(kept.out()));
  // The text must come back letter for letter, or the wish for a whole number would be lost when
  // the info is kept as text.
  EXPECT_EQ(kept.view(), text);
  ComPtr<ITable> made;
  ASSERT_OK(GPFunctionBase::CreateTableFromStringWithMapping(
      utilities.get(), inCity(L"numbers").c_str(), GP_FIELD_MAPPING, 0, nullptr, arrayOf({towns}).get(),
      arrayOf({info}).get(), nullptr, nullptr, nullptr, made.out(), environments.get(), records, L""));
  EXPECT_EQ(fieldsOf(made.get()), "CITY text 20, NR long");
}

TEST_F(FieldRecords, PointAtTheFieldsThatAnExistingOutputHas) {
  // The names differ from those of towns in case, the order is another one, and there is no field
  // for STATE.
  createTable(L"old",
              makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"pop", qiroFieldTypeInteger),
                          makeField(L"city", qiroFieldTypeString, 20)}));
  ComPtr<ITable> opened;
  ASSERT_OK(GPFunctionBase::OpenTableFromString(utilities.get(), inCity(L"old").c_str(), GP_NO_FID,
                                                arrayOf({towns}).get(), nullptr, opened.out(), records));
  // The order is that of the source, CITY before POP, while the spelling is that of the output,
  // because recordsOf takes the names from there. STATE finds no field and doesn't show up.
  EXPECT_EQ(recordsOf(opened.get()), "city<0.1 pop<0.3");
  cleanup.FreeAll();
  // No field info is given this time, so the fields have to be matched by name and the result must
  // be the same as on opening.
  ASSERT_OK(GPFunctionBase::AssignMappingToOutput(utilities.get(), 1, query<IDataset>(opened).get(),
                                                  GP_FIELD_MAPPING, arrayOf({towns}).get(), nullptr, nullptr,
                                                  nullptr, records));
  EXPECT_EQ(recordsOf(opened.get()), "city<0.1 pop<0.3");
  ComPtr<ITable> missing;
  // A table that isn't there must give an error and leave the pointer empty, not make a new table.
  EXPECT_TRUE(
      FAILED(GPFunctionBase::OpenTableFromString(utilities.get(), inCity(L"none").c_str(), GP_NO_FID,
                                                 arrayOf({towns}).get(), nullptr, missing.out(), records)));
  EXPECT_FALSE(missing);
}

// They may say only that there is a field.
TEST_F(FieldRecords, FindTheFieldsOfAToolThatMakesThemItself) {
  ComPtr<IName> name;
  ComPtr<ITable> made;
  for (const wchar_t* const field : {L"STATE", L"POP"}) {
    // Both records claim field 1 of input 0, though STATE is 2 and POP is 3 in towns. What tells
    // them apart is the output name set on the next line; the claimed numbers must come back
    // untouched, as "STATE<0.1 POP<0.1".
    records.Add(new FieldMapObject(field, 0, 1, 0, false, false, 0, L"", -1, -1));
    records[records.GetCount() - 1]->outputFieldName = field;
  }
  ASSERT_OK(utilities->MakeTableName(inCity(L"made").c_str(), name.out()));
  ASSERT_OK(GPFunctionBase::CreateTableFromName(outputs::fieldsOf(towns.get()).get(),
                                                query<ITableName>(name).get(), made.out(), nullptr, records,
                                                nullptr));
  EXPECT_EQ(recordsOf(made.get()), "STATE<0.1 POP<0.1");
}

// Tables carry their domains: a field knows its domain by name, and the name may be taken elsewhere.
TEST_F(FieldRecords, GiveTablesTheirOwnDomains) {
  // Makes a new domain at each call, the same in name and type and different in its highest value.
  const auto domainWith = [](std::int32_t highest) {
    const auto domain = create<IDomain>(CLSID_RangeDomain);
    domain->put_Name(L"People");
    domain->put_FieldType(qiroFieldTypeInteger);
    query<IRangeDomain>(domain)->put_MinValue(Variant(0));
    query<IRangeDomain>(domain)->put_MaxValue(Variant(highest));
    return domain;
  };
  // The workspace has a People from 0 to 10 before the table is made, and the field below brings
  // one from 0 to 99. The ranges differ, so the field can't simply take the domain that is there.
  ASSERT_OK(query<IWorkspaceDomains>(workspace)->AddDomain(domainWith(10).get()));
  const auto field = makeField(L"POP", qiroFieldTypeInteger);
  query<IFieldEdit>(field)->putref_Domain(domainWith(99).get());
  const auto name = create<IDatasetName>(CLSID_TableName);
  ComPtr<IName> home;
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(home.out()));
  // The name is put together by hand to have a qualifier in it; the table that is made must be
  // called "people" without it.
  name->put_Name(L"main.people");
  name->putref_WorkspaceName(query<IWorkspaceName>(home).get());
  ComPtr<ITable> made;
  ASSERT_OK(GPFunctionBase::CreateTableFromName(makeFields({makeField(L"ID", qiroFieldTypeOID), field}).get(),
                                                query<ITableName>(name).get(), made.out(), nullptr, records,
                                                nullptr));
  ComPtr<IDomain> domain;
  BString text;
  // Position 1 is POP, as ID comes first.
  outputs::fieldsIn(outputs::fieldsOf(made.get()))[1]->get_Domain(domain.out());
  ASSERT_TRUE(domain);
  domain->get_Name(text.out());
  // The second domain gets a number behind its name, and the first one keeps "People".
  EXPECT_EQ(text, L"People_1");
  query<IDataset>(made)->get_Name(text.out());
  EXPECT_EQ(text, L"people");
}

// The name of the shape field has to stand as a word of its own, after a qualifier or inside a
// function as well, and in any case. "AREA" lacks it, and in LANDSHAPE_AREA it is merely the end
// of a longer word.
TEST(GeometryAttributes, AreToldByTheNameOfTheShapeField) {
  const std::pair<const wchar_t*, bool> names[] = {
      {L"shape_area", true},      {L"SHAPE.STArea()", true}, {L"ST_Length(SHAPE)", true},
      {L"owner.SHAPE_Len", true}, {L"AREA", false},          {L"LANDSHAPE_AREA", false}};
  for (const auto& [name, expected] : names) {
    EXPECT_EQ(GPFunctionBase::IsGeometryAttribute(makeField(name, qiroFieldTypeDouble).get(), L"SHAPE"),
              expected)
        << narrow(name);
  }
}

}  // namespace
}  // namespace qiro::test
