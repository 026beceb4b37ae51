// Values on their way into other fields: cut, converted, merged, described, refused.
#include "qiro/copying/fieldrules.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

using Type = qiroFieldType;

// Checks what becomes of a value between an input field and an output field: it is merged with
// others, cut, converted, rounded, replaced by a default or refused. Most merging tests go through
// merged(), which builds a fresh pair of tables and calls GPPerformCopy with one record for each
// source field. Others write their tables with SQLite between closeWorkspace() and
// openWorkspace(), copy them, and read the file with SQLite again, so that the library's own
// reading cannot hide a changed digit. The last test asks CheckFieldConversionRules without
// copying anything.
class FieldTransfer : public Copies {
 protected:
  // One input row of the values, all merged by the rule into one output field; its value, or the codes.
  std::string merged(std::int32_t rule, Type from, std::initializer_list<Variant> values, Type to,
                     const wchar_t* delimiter = L"", std::int32_t start = -1, std::int32_t end = -1) {
    // A test may call this many times in one workspace, so each call takes a new number: the first
    // makes in1 and out1, the second in2 and out2.
    const auto table = std::to_wstring(++tables_);
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    fields->AddField(makeField(L"OBJECTID", qiroFieldTypeOID).get());
    // The sources are 50 wide and the output is 20 wide, so a text of 26 letters is stored in the
    // input and meets its limit in the copy.
    for (std::size_t i = 0; i < values.size(); ++i)
      fields->AddField(makeField((L"F" + std::to_wstring(i)).c_str(), from, 50).get());
    const auto input = createTable((L"in" + table).c_str(), query<IFields>(fields));
    const auto output =
        createTable((L"out" + table).c_str(),
                    makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"OUT", to, 20)}));
    ComPtr<IRow> row;
    EXPECT_OK(input->CreateRow(row.out()));
    // Field 0 is OBJECTID, so the counter is raised before use and the first value goes into field
    // 1.
    for (std::int32_t i = 0; const Variant& value : values) EXPECT_OK(row->put_Value(++i, value));
    EXPECT_OK(row->Store());

    // The guard is declared after the array and is therefore destroyed before it, while the array
    // still exists, on both ways out of this method.
    BaseArray<FieldMapObject*> records;
    const AutoCleanupFieldMapObject cleanup(records);
    // Each record names another source field, i + 1, but the same output field 1. This is what
    // makes the copy merge them: three values give the pairs 1 to 1, 2 to 1 and 3 to 1.
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(values.size()); ++i)
      records.Add(new FieldMapObject(L"F", 0, i + 1, 1, false, false, rule, delimiter, start, end));
    // Messages gather over the calls of a test; without this, codes() below would repeat the codes
    // of earlier failures.
    messages->Clear();
    const HRESULT copied =
        GPPerformCopy(nullptr, input.get(), nullptr, nullptr, output.get(), VARIANT_FALSE, 0, records, false,
                      messages.get(), environments.get(), nullptr, nullptr);
    // A refused copy must leave no row behind. The codes go into the result, so that a table of
    // cases can expect a failure in the same column as a value.
    if (FAILED(copied)) {
      EXPECT_EQ(count(output.get()), 0);
      return "failed " + codes();
    }
    return valuesOf(output.get(), L"OUT");
  }

 private:
  // GoogleTest makes a new fixture object for each test, so the numbers start again there and need
  // to be unique within one test alone.
  int tables_ = 0;
};

TEST_F(FieldTransfer, MergesByEveryRule) {
  const Variant none = Variant::null();
  // The lists do not own their values. Initializing the array with braces, as below, keeps the
  // values alive as long as the array; cases pushed into a vector would be left with dangling
  // lists.
  struct Case {
    std::int32_t rule;
    Type from;
    std::initializer_list<Variant> values;
    Type to;
    const char* result;
  };
  // Nulls are passed over: Count of 4, null, 9 is 2. The median of 4, 2, 9, 5 is taken from 2, 4,
  // 5, 9 as (4 + 5) / 2 = 4.5. The deviation divides by n - 1, so 1, 2, 3 give sqrt(2 / 2) = 1.
  // Texts compare by character code, which puts "B" before "a". Of nulls alone the mean is 0, but
  // the minimum is null, shown as "-".
  const Case cases[] = {
      {qiroGPFieldMapMergeRuleMin, qiroFieldTypeInteger, {4, 2, 9}, qiroFieldTypeInteger, "2"},
      {qiroGPFieldMapMergeRuleMax, qiroFieldTypeInteger, {4, none, 9}, qiroFieldTypeInteger, "9"},
      {qiroGPFieldMapMergeRuleMean, qiroFieldTypeInteger, {4, 2, 9}, qiroFieldTypeDouble, "5"},
      {qiroGPFieldMapMergeRuleMean, qiroFieldTypeInteger, {none, none}, qiroFieldTypeDouble, "0"},
      {qiroGPFieldMapMergeRuleMedian, qiroFieldTypeInteger, {4, 2, 9, 5}, qiroFieldTypeDouble, "4.5"},
      {qiroGPFieldMapMergeRuleSum, qiroFieldTypeInteger, {4, 2, 9}, qiroFieldTypeInteger, "15"},
      {qiroGPFieldMapMergeRuleMode, qiroFieldTypeInteger, {4, 9, 2, 9}, qiroFieldTypeInteger, "9"},
      {qiroGPFieldMapMergeRuleStdDev, qiroFieldTypeInteger, {1, 2, 3}, qiroFieldTypeDouble, "1"},
      {qiroGPFieldMapMergeRuleRange, qiroFieldTypeInteger, {4, 2, 9}, qiroFieldTypeInteger, "7"},
      {qiroGPFieldMapMergeRuleCount, qiroFieldTypeInteger, {4, none, 9}, qiroFieldTypeInteger, "2"},
      {qiroGPFieldMapMergeRuleFirst, qiroFieldTypeInteger, {none, 2, 9}, qiroFieldTypeInteger, "2"},
      {qiroGPFieldMapMergeRuleLast, qiroFieldTypeInteger, {4, 2, none}, qiroFieldTypeInteger, "2"},
      {qiroGPFieldMapMergeRuleMin, qiroFieldTypeString, {L"B", L"a"}, qiroFieldTypeString, "B"},
      {qiroGPFieldMapMergeRuleMax, qiroFieldTypeString, {L"B", L"a"}, qiroFieldTypeString, "a"},
      // One source stays what it is, except that it can be counted.
      {qiroGPFieldMapMergeRuleRange, qiroFieldTypeInteger, {4}, qiroFieldTypeInteger, "4"},
      {qiroGPFieldMapMergeRuleCount, qiroFieldTypeInteger, {none}, qiroFieldTypeInteger, "0"},
      // Texts are calculated with as long as they are numbers.
      {qiroGPFieldMapMergeRuleSum, qiroFieldTypeString, {L"4", L"5"}, qiroFieldTypeString, "9"},
      {qiroGPFieldMapMergeRuleMode,
       qiroFieldTypeString,
       {L"oak", L"oak"},
       qiroFieldTypeString,
       "failed 1156"},
      // All sources are null.
      {qiroGPFieldMapMergeRuleMin, qiroFieldTypeInteger, {none, none}, qiroFieldTypeInteger, "-"},
  };
  // The number of the rule is printed with a failure, as the results alone would not tell which
  // case it was.
  for (const Case& each : cases)
    EXPECT_EQ(merged(each.rule, each.from, each.values, each.to), each.result) << each.rule;
}

// A null takes its delimiter with it, wherever it stands: the results are neither "A//B" nor
// "/A/B".
TEST_F(FieldTransfer, JoinsWithTheDelimiterBetweenValuesOnly) {
  const Variant none = Variant::null();
  const auto join = [&](std::initializer_list<Variant> values, const wchar_t* delimiter) {
    return merged(qiroGPFieldMapMergeRuleJoin, qiroFieldTypeString, values, qiroFieldTypeString, delimiter);
  };
  EXPECT_EQ(join({L"A", none, L"B"}, L"/"), "A/B");
  EXPECT_EQ(join({none, L"A", L"B"}, L"/"), "A/B");
  EXPECT_EQ(join({L"A", L"B"}, L""), "AB");
}

TEST_F(FieldTransfer, CutsConvertsAndRefuses) {
  // With a single source the rule First has nothing to choose, so what is seen is the cut and the
  // conversion. The default of -1 for both ends means no cut.
  const auto first = [&](Type from, const Variant& value, Type to, std::int32_t start = -1,
                         std::int32_t end = -1) {
    return merged(qiroGPFieldMapMergeRuleFirst, from, {value}, to, L"", start, end);
  };
  // Positions count from 0 and the end is included: 2 to 4 of "abcdefgh" are c, d and e. An end of
  // -1 in the next line reaches to the last letter.
  EXPECT_EQ(first(qiroFieldTypeString, L"abcdefgh", qiroFieldTypeString, 2, 4), "cde");
  EXPECT_EQ(first(qiroFieldTypeString, L"abcdefgh", qiroFieldTypeString, 2, -1), "cdefgh");
  EXPECT_EQ(first(qiroFieldTypeString, L"12", qiroFieldTypeInteger), "12");
  EXPECT_EQ(first(qiroFieldTypeInteger, 12, qiroFieldTypeString), "12");
  // Nothing is written of a copy that meets a value that does not fit.
  EXPECT_EQ(first(qiroFieldTypeString, L"many", qiroFieldTypeInteger), "failed 1156");
  // A small integer ends at 32767. The number is refused as a whole, neither wrapped nor clipped
  // to the limit.
  EXPECT_EQ(first(qiroFieldTypeInteger, 70000, qiroFieldTypeSmallInteger), "failed 1156");
  EXPECT_EQ(first(qiroFieldTypeString, L"longer than twenty letters", qiroFieldTypeString), "failed 1156");
}

// Unlike the mean of numbers, which is 0 when all sources are null, the mean of dates stays null,
// since a 0 would be read as a real day.
TEST_F(FieldTransfer, FindsNoMeanDateOfNone) {
  EXPECT_EQ(merged(qiroGPFieldMapMergeRuleMean, qiroFieldTypeDate, {Variant::null(), Variant::null()},
                   qiroFieldTypeDate),
            "-");
}

TEST_F(FieldTransfer, KeepsLargeNumbersThatItMerges) {
  // The workspace is closed while SQLite writes to its file and opened afterwards, so that it
  // finds the new tables.
  closeWorkspace();
  askSqlite(
      file(),
      "CREATE TABLE a (id INTEGER PRIMARY KEY, x INTEGER, y INTEGER); "
      "INSERT INTO a VALUES (1, NULL, 9007199254740993); CREATE TABLE b (id INTEGER PRIMARY KEY, x INTEGER)");
  openWorkspace();
  BaseArray<FieldMapObject*> records;
  const AutoCleanupFieldMapObject cleanup(records);
  // Field 0 is id, so 1 and 2 are x and y. As x is null, First has to go on to y. Its value is
  // 2^53 + 1, which a double cannot hold: a detour through one would give 9007199254740992.
  for (const std::int32_t field : {1, 2})
    records.Add(
        new FieldMapObject(L"x", 0, field, 1, false, false, qiroGPFieldMapMergeRuleFirst, L"", -1, -1));
  ASSERT_OK(GPPerformCopy(nullptr, open(L"a").get(), nullptr, nullptr, open(L"b").get(), VARIANT_FALSE, 0,
                          records, false, messages.get(), environments.get(), nullptr, nullptr));
  closeWorkspace();
  EXPECT_EQ(askSqlite(file(), "SELECT x FROM b"), "9007199254740993");
}

// Of those that it chooses; who works one out has a clock.
TEST_F(FieldTransfer, KeepsTheZoneOfDatesThatItMerges) {
  createTable(L"merged",
              makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"AT", qiroFieldTypeDate)}));
  closeWorkspace();
  askSqlite(file(),
            "CREATE TABLE a (id INTEGER PRIMARY KEY, x DATETIME, y DATETIME); "
            "INSERT INTO a VALUES (1, '2024-07-01T10:00:00.000+02:00', '2024-07-02T10:00:00.000+02:00')");
  openWorkspace();
  // Ten o'clock at +02:00 is 08:00 in UTC. The rules that choose a source keep a zone and write
  // +00:00. The mean lies halfway between 08:00 on the first and on the second of July, at 20:00
  // on the first, and is written with Z.
  const std::pair<std::int32_t, const char*> cases[] = {
      {qiroGPFieldMapMergeRuleFirst, "2024-07-01T08:00:00.000+00:00"},
      {qiroGPFieldMapMergeRuleLast, "2024-07-02T08:00:00.000+00:00"},
      {qiroGPFieldMapMergeRuleMin, "2024-07-01T08:00:00.000+00:00"},
      {qiroGPFieldMapMergeRuleMax, "2024-07-02T08:00:00.000+00:00"},
      {qiroGPFieldMapMergeRuleMean, "2024-07-01T20:00:00.000Z"},
  };
  for (const auto& [rule, cell] : cases) {
    BaseArray<FieldMapObject*> records;
    const AutoCleanupFieldMapObject cleanup(records);
    for (const std::int32_t field : {1, 2})
      records.Add(new FieldMapObject(L"x", 0, field, 1, false, false, rule, L"", -1, -1));
    // Every rule writes into the same table. Without emptying it, the second case would read two
    // rows where one cell is expected.
    ASSERT_OK(open(L"merged")->DeleteSearchedRows(nullptr));
    ASSERT_OK(GPPerformCopy(nullptr, open(L"a").get(), nullptr, nullptr, open(L"merged").get(), VARIANT_FALSE,
                            0, records, false, messages.get(), environments.get(), nullptr, nullptr));
    EXPECT_EQ(ask("SELECT AT FROM merged"), cell) << rule;
  }
}

TEST_F(FieldTransfer, KeepsTheDigitsOfLargeNumbers) {
  closeWorkspace();
  askSqlite(
      file(),
      "CREATE TABLE texts (id INTEGER PRIMARY KEY, x TEXT); INSERT INTO texts VALUES (1, '9007199254740993');"
      "CREATE TABLE numbers (id INTEGER PRIMARY KEY, x INTEGER);"
      "CREATE TABLE doubles (id INTEGER PRIMARY KEY, x DOUBLE)");
  openWorkspace();
  // The order matters: this copy fills "numbers", which is the source of the next one. From text
  // to whole number nothing may be lost, so no code is expected.
  ASSERT_OK(copy(L"texts", inCity(L"numbers"), qiroCopyToTable)) << codes();
  EXPECT_EQ(codes(), "");
  // Here the target is a double, which cannot hold 2^53 + 1. The copy still succeeds, but must
  // tell of the rounding.
  ASSERT_OK(copy(L"numbers", inCity(L"doubles"), qiroCopyToTable)) << codes();
  EXPECT_NE(textOf(0).find("rounded to the digits of a double"), std::string::npos) << textOf(0);
  closeWorkspace();
  EXPECT_EQ(askSqlite(file(), "SELECT x FROM numbers"), "9007199254740993");
}

// Columns of whole numbers round and refuse, whatever their size.
TEST_F(FieldTransfer, PutsWholeNumbersIntoTheirColumns) {
  closeWorkspace();
  // 2.6 becomes 3, which has to be told. 1e19 lies beyond even 64 bits, which end near 9.22e18, so
  // the wide column must refuse it just as the narrow one does.
  askSqlite(
      file(),
      "CREATE TABLE halves (id INTEGER PRIMARY KEY, x DOUBLE); INSERT INTO halves VALUES (1, 2.6), (2, 3);"
      "CREATE TABLE huge (id INTEGER PRIMARY KEY, x DOUBLE); INSERT INTO huge VALUES (1, 1e19);"
      "CREATE TABLE small (id INTEGER PRIMARY KEY, x MEDIUMINT);"
      "CREATE TABLE large (id INTEGER PRIMARY KEY, x INTEGER)");
  openWorkspace();
  for (const wchar_t* const target : {L"small", L"large"}) {
    messages->Clear();
    ASSERT_OK(copy(L"halves", inCity(target), qiroCopyToTable)) << codes();
    EXPECT_NE(textOf(0).find("rounded"), std::string::npos) << textOf(0);
    EXPECT_EQ(valuesOf(open(target).get(), L"x"), "3 3") << narrow(target);
    messages->Clear();
    // A failed HRESULT is negative. The two rows of the copy before must be all that the target
    // holds afterwards.
    EXPECT_LT(copy(L"huge", inCity(target), qiroCopyToTable), 0) << narrow(target);
    EXPECT_EQ(codes(), "1156");
    EXPECT_EQ(count(open(target).get()), 2);
    ComPtr<IRow> row;
    // Setting a value on a row follows the same rules as a copy: 7.2 is rounded to 7 and 1e19
    // refused. Store() then writes the 7, so the refused value has not replaced the one set
    // before.
    ASSERT_OK(open(target)->GetRow(1, row.out()));
    ASSERT_OK(setValue(row.get(), L"x", Variant(7.2)));
    EXPECT_LT(setValue(row.get(), L"x", Variant(1e19)), 0);
    ASSERT_OK(row->Store());
  }
  closeWorkspace();
  // The first row has the 7 set by hand, the second the 3 from the copy. SQLite would show 7.0 if
  // a double had been stored without conversion.
  EXPECT_EQ(askSqlite(file(), "SELECT group_concat(x) FROM large"), "7,3");
}

TEST_F(FieldTransfer, LeavesMissingNumbersMissingInShapefiles) {
  const auto places = createPoints(L"places", 2);
  ComPtr<IRow> second;
  // The null has to be stored before the first copy; the 0 of the other point shows that the two
  // are told apart afterwards.
  ASSERT_OK(places->GetRow(2, second.out()));
  ASSERT_OK(setValue(second.get(), L"NUM", Variant::null()));
  ASSERT_OK(second->Store());
  const std::wstring path = folder.file(L"places.shp");
  // The second round appends to the file of the first, so the same two values are expected twice.
  // A null must survive both ways of writing.
  for (const char* const values : {"0 -", "0 - 0 -"}) {  // a new one, and one that is there
    ComPtr<IUnknown> copied;
    ASSERT_OK(copy(L"places", path)) << codes();
    ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), copied.out()));
    EXPECT_EQ(valuesOf(query<ITable>(copied).get(), L"NUM"), values);
  }
  EXPECT_EQ(codes(), "");
}

TEST_F(FieldTransfer, GivesMissingValuesTheDefaultsOfTheirSubtype) {
  // The input has STATE but leaves it null, and has no PAINT at all. Both kinds of missing value
  // have to be filled from the output's defaults.
  const auto input = createTable(
      L"in", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"KIND", qiroFieldTypeInteger),
                         makeField(L"STATE", qiroFieldTypeString, 20)}));
  const auto state = makeField(L"STATE", qiroFieldTypeString, 20),
             paint = makeField(L"PAINT", qiroFieldTypeString, 20);
  for (const auto& [field, value] : {std::pair(state, L"open"), std::pair(paint, L"grey")}) {
    ASSERT_OK(query<IFieldEdit>(field)->put_IsNullable(VARIANT_FALSE));
    ASSERT_OK(query<IFieldEdit>(field)->put_DefaultValue(Variant(value)));
  }
  const auto output =
      createTable(L"out", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                      makeField(L"KIND", qiroFieldTypeInteger), state, paint}));
  // One row of each kind, which become the subtypes 1 and 2 once the output has subtypes.
  for (const int kind : {1, 2}) {
    ComPtr<IRow> row;
    ASSERT_OK(input->CreateRow(row.out()));
    ASSERT_OK(row->put_Value(1, Variant(kind)));
    ASSERT_OK(row->Store());
  }
  ASSERT_OK(copy(L"in", inCity(L"out"), qiroCopyToTable)) << codes();
  EXPECT_EQ(valuesOf(output.get(), L"STATE"), "open open");
  // The first copy ran without subtypes and used the defaults of the fields. Now subtype 2 has its
  // own defaults while subtype 1 has none and falls back to those of the fields: the appended rows
  // get "open" and "closed", "grey" and "red".
  const auto subtypes = query<ISubtypes>(output);
  ASSERT_OK(subtypes->put_SubtypeFieldName(L"KIND"));
  for (const int code : {1, 2}) ASSERT_OK(subtypes->AddSubtype(code, std::to_wstring(code).c_str()));
  ASSERT_OK(subtypes->put_DefaultValue(2, L"STATE", Variant(L"closed")));
  ASSERT_OK(subtypes->put_DefaultValue(2, L"PAINT", Variant(L"red")));
  ASSERT_OK(copy(L"in", inCity(L"out"), qiroCopyToTable)) << codes();
  EXPECT_EQ(valuesOf(open(L"out").get(), L"STATE"), "open open open closed");
  EXPECT_EQ(valuesOf(open(L"out").get(), L"PAINT"), "grey grey grey red");

  // Who has none is left out, and does not get that of the row before.
  ASSERT_OK(query<IFieldEdit>(paint)->put_DefaultValue(Variant()));
  // PAINT still refuses null but has lost its default. Subtype 1 supplies "red" and subtype 2
  // nothing, so the second row is refused while the copy itself succeeds.
  const auto strict =
      query<ISubtypes>(createTable(L"strict", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                          makeField(L"KIND", qiroFieldTypeInteger), paint})));
  ASSERT_OK(strict->put_SubtypeFieldName(L"KIND"));
  for (const int code : {1, 2}) ASSERT_OK(strict->AddSubtype(code, std::to_wstring(code).c_str()));
  ASSERT_OK(strict->put_DefaultValue(1, L"PAINT", Variant(L"red")));
  EXPECT_OK(copy(L"in", inCity(L"strict"), qiroCopyToTable));
  EXPECT_EQ(valuesOf(open(L"strict").get(), L"PAINT"), "red");
  EXPECT_NE(told().find("1 of 2 rows were refused: The field 'PAINT' needs a value."), std::string::npos)
      << told();
}

TEST_F(FieldTransfer, KnowsWhichFieldsAMappingMayConnect) {
  // The text in why is looked for in the first message. An empty one is found in any text, so that
  // check passes for accepted cases, where the answer and the absence of codes decide.
  struct Case {
    Type from;
    qiroGPFieldMapMergeRule rule;
    Type to;
    const char* why;  // empty when accepted
  };
  // Both kinds of refusal have the code 278, so the text has to tell them apart: either the rule
  // does not suit the types, as with a sum of dates, or no rule could help, as with a text for a
  // shape.
  const Case cases[] = {
      {qiroFieldTypeInteger, qiroGPFieldMapMergeRuleSum, qiroFieldTypeDouble, ""},
      {qiroFieldTypeInteger, qiroGPFieldMapMergeRuleJoin, qiroFieldTypeInteger, "merge rule"},
      {qiroFieldTypeString, qiroGPFieldMapMergeRuleFirst, qiroFieldTypeDate, ""},
      {qiroFieldTypeString, qiroGPFieldMapMergeRuleFirst, qiroFieldTypeGeometry,
       "IN cannot be stored in the field OUT"},
      {qiroFieldTypeDate, qiroGPFieldMapMergeRuleSum, qiroFieldTypeInteger, "merge rule"},
      {qiroFieldTypeOID, qiroGPFieldMapMergeRuleFirst, qiroFieldTypeInteger, "merge rule"},
      {qiroFieldTypeGUID, qiroGPFieldMapMergeRuleLast, qiroFieldTypeGUID, ""},
      {qiroFieldTypeGUID, qiroGPFieldMapMergeRuleCount, qiroFieldTypeGUID, "merge rule"},
  };
  for (const Case& each : cases) {
    messages->Clear();
    const HRESULT answer = CheckFieldConversionRules(makeField(L"IN", each.from).get(), each.rule,
                                                     makeField(L"OUT", each.to).get(), messages.get());
    EXPECT_EQ(answer, *each.why ? E_FAIL : S_OK) << each.from << " " << each.rule;
    EXPECT_EQ(codes(), *each.why ? "278" : "");
    EXPECT_NE(textOf(0).find(each.why), std::string::npos) << textOf(0);
  }
}

}  // namespace
}  // namespace qiro::test
