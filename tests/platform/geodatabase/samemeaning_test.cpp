// A condition finds the same rows in a file and on a server.
#include <random>

#include "platform/geodatabase/store/conditionfunctions.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Conditions whose parts have types that fit, over the fields NUM, VAL, NAME and DAY.
class TypedConditions {
 public:
  // Case 11 is the default. At depth 0 only the cases 0 to 8 can come, and these then hold no
  // further condition; the cases above them reach truth() again with a smaller depth, so the text
  // has an end. A new case that goes deeper needs a number of 9 or more, and the limit 19 has to
  // grow with it.
  std::wstring truth(int depth) {
    switch (below(depth > 0 ? 19 : 9)) {
      case 12:
        return any() + pick({L" IN ", L" NOT IN "}) + L"(SELECT " + any() + rows(depth) + L")";
      // Both sides may differ in type, so only =, <> and IS stand here: an order between a text
      // and a number is refused, as OfConditionsInAFile shows with NAME < (SELECT max(NUM) FROM
      // things). Case 18 has the orders, with sides that fit.
      case 13:
        return any() + pick({L" = ", L" <> ", L" IS "}) + L"(SELECT " + pick({L"max(", L"min(", L"count("}) +
               any() + L")" + rows(depth) + L")";
      case 14:
        // Of numbers alone: on a server the rows of a query have one type.
        return number(depth) + L" IN (SELECT abs(" + number(depth - 1) + L")" + rows(depth) + L")";
      case 15:
        return L"EXISTS (SELECT *" + rows(depth) + L")";
      case 16:
        return L"DAY " +
               pick(
                   {L"IN (SELECT DAY", L"NOT IN (SELECT DAY", L"< (SELECT max(DAY)", L"= (SELECT min(DAY)"}) +
               rows(depth) + L")";
      case 18:
        return pick({L"NUM < (SELECT max(VAL)", L"VAL >= (SELECT min(NUM + 1)", L"ONE > (SELECT count(NAME)",
                     L"NAME < (SELECT max(upper(NAME))", L"upper(NAME) >= (SELECT min(NAME)"}) +
               rows(depth) + L")";
      // Any value may stand as a truth here. SQLite goes by the number a text begins with, so '2'
      // is true and 'ab' is not, while PostgreSQL wants a boolean.
      case 17:
        return L"(" + any() + pick({L"", L" IS TRUE", L" IS NOT TRUE", L" IS FALSE", L" = TRUE"}) + L")";
      case 8:
        return pick({L"NAME", L"NUM", L"VAL", L"'2'", L"upper(NAME)"}) + pick({L" = ", L" <> ", L" IS "}) +
               pick({L"2", L"'1'", L"NAME", L"NUM", L"(NUM + 1)", L"(VAL * 2)"});
      case 0:
        return number(depth) + pick({L" = ", L" <> ", L" < ", L" <= ", L" > ", L" >= "}) + number(depth);
      case 1:
        return text(depth) + pick({L" = ", L" <> ", L" < ", L" IS ", L" IS NOT "}) + text(depth);
      case 2:
        // 'a\%' tells the dialects apart. SQLite has no escape unless one is named, so it finds
        // the name a\x; PostgreSQL's own LIKE takes the backslash as an escape and would find a%
        // instead.
        return text(depth) + pick({L" LIKE ", L" NOT LIKE "}) +
               pick({L"'a%'", L"'%B%'", L"'_b'", L"'a\\%'", L"'a!_%' ESCAPE '!'"});
      // SQLite takes IN () as a list that holds nothing; PostgreSQL has no such form.
      case 3:
        return number(depth) + pick({L" IN (1, 2)", L" NOT IN (0, 3)", L" IN ()", L" BETWEEN 1 AND 3"});
      case 4:
        return pick({L"NUM", L"NAME", L"DAY", L"VAL"}) + pick({L" IS NULL", L" IS NOT NULL"});
      case 5:
        return L"DAY" + pick({L" < ", L" = ", L" >= ", L" <> "}) +
               pick({L"date '2024-01-03'", L"timestamp '2024-01-02 12:00:00'"});
      case 6:
        return L"DAY IN (date '2024-01-01', date '2024-01-02')";
      case 7:
        return L"NAME " + pick({L"GLOB 'a*'", L"GLOB '[ab]?'", L"COLLATE NOCASE = 'AB'"});
      case 9:
        return L"NOT (" + truth(depth - 1) + L")";
      case 10:
        return L"(" + truth(depth - 1) + L" OR " + truth(depth - 1) + L")";
      default:
        return truth(depth - 1) + L" AND " + truth(depth - 1);
    }
  }

 private:
  std::wstring any() {
    return pick({L"NUM", L"VAL", L"ONE", L"NAME", L"upper(NAME)", L"(NUM + 1)", L"(VAL * 2)", L"2", L"'2'",
                 L"CAST(NUM AS TEXT)"});
  }
  std::wstring plain() { return pick({L"NUM", L"VAL", L"ONE", L"(NUM + 1)", L"(VAL * 2)", L"2"}); }
  // What stands behind the columns of a query; it may go with the row outside.
  std::wstring rows(int depth) {
    // With a condition of its own the query calls its table t, so that "things." still means the
    // row outside. Without one the inner table hides the outer, and the names in truth() are those
    // of the inner rows. Callers need a depth above 0, since truth() gets one less.
    const std::wstring own =
        pick({L"NUM = things.NUM", L"NAME < things.NAME", L"VAL IN (things.NUM, 1)", L""});
    return own.empty() ? L" FROM things WHERE " + truth(depth - 1) : L" FROM things t WHERE t." + own;
  }
  // As in truth(), the cases that can come at depth 0 are the plain ones, here 0 to 3, and the
  // others go down by one. Case 11 is the default.
  std::wstring number(int depth) {
    switch (below(depth > 0 ? 16 : 4)) {
      case 14:
        return pick({L"floor(", L"ceil(", L"trunc(", L"sign(", L"abs(", L"round(", L"sqrt(", L"length("}) +
               any() + L")";
      case 15:
        return below(2)
                   ? pick({L"mod(", L"instr("}) + any() + L", " + any() + L")"
                   : pick({L"coalesce(", L"nullif(", L"min(", L"max("}) + plain() + L", " + plain() + L")";
      case 12:
        return L"(0 + (" + truth(depth - 1) + L"))";  // which may be a text
      case 13:
        return L"(SELECT " +
               pick({L"max(NUM)", L"avg(VAL)", L"sum(NUM) / 2", L"sum(VAL) / count(*)",
                     L"count(DISTINCT NAME)"}) +
               rows(depth) + L")";
      case 0:
        return L"NUM";
      case 1:
        return L"VAL";
      case 2:
        return std::to_wstring(below(5));
      case 3:
        return L"-1.5";
      case 4:
        return L"(" + number(depth - 1) + pick({L" + ", L" - ", L" * "}) + number(depth - 1) + L")";
      case 5:
        // The divisor is 0, 1 or 2. By 0 SQLite gives null, where PostgreSQL stops with an error.
        return pick({L"NUM / ", L"VAL / ", L"NUM % ", L"VAL % "}) + std::to_wstring(below(3));
      case 6:
        return pick({L"abs(", L"round(", L"-(", L"floor("}) + number(depth - 1) + L")";
      case 7:
        return L"coalesce(" + number(depth - 1) + L", " + number(depth - 1) + L")";
      case 8:
        return L"length(" + text(depth - 1) + L")";
      case 9:
        // With two values SQLite's min and max are null as soon as one of them is; PostgreSQL's
        // LEAST and GREATEST pass over nulls.
        return pick({L"min(", L"max("}) + number(depth - 1) + L", " + number(depth - 1) + L")";
      case 10:
        // SQLite cuts off what is behind the point, so -1.5 becomes -1; PostgreSQL rounds it to
        // -2.
        return L"CAST(" + number(depth - 1) + L" AS INTEGER)";
      default:
        return L"CASE WHEN " + truth(depth - 1) + L" THEN " + number(depth - 1) + L" ELSE " +
               number(depth - 1) + L" END";
    }
  }
  std::wstring text(int depth) {
    switch (below(depth > 0 ? 8 : 3)) {
      case 0:
      case 1:
        return L"NAME";
      case 2:
        return pick({L"'ab'", L"'B'", L"''"});
      case 3:
        return pick({L"upper(", L"lower(", L"trim("}) + text(depth - 1) + L")";
      case 4:
        return L"(" + text(depth - 1) + L" || " + text(depth - 1) + L")";
      case 5:
        return L"substr(" + text(depth - 1) + L", " + std::to_wstring(1 + below(3)) + L", 1)";
      case 6:
        return L"replace(" + text(depth - 1) + L", 'a', 'x')";
      default:
        return L"CAST(NUM AS TEXT)";
    }
  }
  std::wstring pick(std::initializer_list<const wchar_t*> list) {
    return list.begin()[below(static_cast<int>(list.size()))];
  }
  // Gives 0 to limit - 1. The limit must be at least 1, so a list given to pick() may not be
  // empty.
  int below(int limit) { return std::uniform_int_distribution(0, limit - 1)(random_); }

  // The seed is fixed so that a failing condition comes again in the next run. One more call of
  // below(), or another limit, changes the conditions that follow.
  std::mt19937 random_{2024};
};

// Holds the same table twice, once in a scratch workspace and once on the server. Answers are
// compared by OBJECTID, so both stores must number the rows alike, which is why fill() makes them
// in one fixed order.
class SameMeaningOnServer : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    ComPtr<IWorkspace> memory;
    ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                  ->CreateNewScratchWorkspace(memory.out()));
    inFile = fill(query<IFeatureWorkspace>(memory).get()), there = fill(features.get());
  }
  // Must begin with "refused" like the other refusal, since OfNestedCallsHasAnEnd accepts either,
  // and must differ from it, since OfEachFunctionInAFile skips this one alone.
  static constexpr const char* kUnknown = "refused, since servers do not have it";
  // The ids of the rows that a condition finds.
  static std::string found(ITable* table, const std::wstring& condition) {
    const auto filter = where(condition.c_str());
    std::int32_t rows = -1;
    // The count comes first, to turn a refusal into a word before any ids are read. Two stores
    // that both refuse a condition thus give equal answers.
    if (FAILED(table->RowCount(filter.get(), &rows)))
      return pendingError().find("has no meaning on a server") != std::string::npos ? kUnknown : "refused";
    return valuesOf(table, L"OBJECTID", filter.get());
  }
  static ComPtr<ITable> fill(IFeatureWorkspace* place) {
    ComPtr<ITable> table;
    EXPECT_OK(place->CreateTable(
        L"things",
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"NUM", qiroFieldTypeInteger),
                    makeField(L"VAL", qiroFieldTypeDouble), makeField(L"NAME", qiroFieldTypeString, 20),
                    makeField(L"DAY", qiroFieldTypeDate), makeField(L"ONE", qiroFieldTypeSingle)})
            .get(),
        nullptr, nullptr, L"", table.out()));
    const wchar_t* const names[] = {L"ab",  L"Ab",   L"b", L"",       L"a%",
                                    L"a_c", L"a\\x", L"2", L"Zürich", L"ZÜRICH"};
    ComPtr<IRow> row;
    // Each field stays unset at the multiples of a number of its own, so nulls meet in changing
    // combinations, and row 0 has no value but its id. Row 7 gets NUM 3, VAL -1, NAME "2" and ONE
    // 0.1, but no DAY, since 7 % 7 is 0. The positions are those of makeFields, with OBJECTID at
    // 0.
    for (int i = 0; i < 60; ++i) {
      EXPECT_OK(table->CreateRow(row.out()));
      if (i % 5) row->put_Value(1, Variant(i % 4));
      if (i % 6) row->put_Value(2, Variant(i % 7 / 2.0 - 1));
      if (i % 9) row->put_Value(3, Variant(names[i % 10]));
      if (i % 7) row->put_Value(4, Variant::date(45292 + i % 5 / 2.0));
      // Neither 0.1 nor 0.2 is the same number in single and in double precision, which the
      // conditions on ONE rely on.
      if (i % 8) row->put_Value(5, Variant(i % 3 / 10.0));
      EXPECT_OK(row->Store());
    }
    return table;
  }

  ComPtr<ITable> inFile, there;
};

// Whatever it is given: a text in place of a number, a number in place of a text, a date, nothing.
TEST_F(SameMeaningOnServer, OfEachFunctionInAFile) {
  const std::vector<const wchar_t*> values = {L"NUM", L"VAL",   L"ONE", L"NAME", L"DAY",
                                              L"'5'", L"'2.5'", L"'x'", L"1.5",  L"coalesce(NUM, NAME)"};
  // A number is a day of thousands of years ago.
  const std::vector<const wchar_t*> dates = {L"DAY", L"NAME || 'x'"};
  // The question about the point must stay the last, because expectSame drops the last one for
  // sums. It tells 2 from 2.0, which are equal as numbers but not as texts.
  const std::vector<const wchar_t*> questions = {L" IS NULL", L" > 1", L" = '2'", L" / 2 = 1",
                                                 L" || '' LIKE '%.%'"};
  std::size_t asked = 0;
  const auto expectSame = [&](const std::wstring& value) {
    // Of texts that are no numbers a file's sum is "0.0".
    const std::size_t count = value.starts_with(L"(SELECT sum(") ? questions.size() - 1 : questions.size();
    for (std::size_t i = 0; i < count; ++i) {
      // The server is asked first, since a function it does not have leaves nothing to compare.
      // Those answers are not counted in asked.
      const std::string answer = found(there.get(), value + questions[i]);
      if (answer == kUnknown) continue;
      ++asked;
      EXPECT_EQ(answer, found(inFile.get(), value + questions[i])) << narrow(value + questions[i]);
    }
  };
  for (const store::ConditionFunction& function : store::conditionFunctions()) {
    const std::wstring name(function.name);
    // Those that no caller can write, and those of shapes. No text on a server has the character 0.
    if (name.find(L' ') != name.npos || name.starts_with(L"st_") || name == L"char") continue;
    const bool isOfDates = function.first == store::Takes::clock || name == L"strftime";
    // A function over rows cannot stand in a WHERE by itself, so it gets a query around it: sum
    // and NUM become (SELECT sum(NUM) FROM things). expectSame knows sums by just this beginning.
    const std::wstring before = (function.isOverRows ? L"(SELECT " : L"") + name + L"(";
    const std::wstring behind = function.isOverRows ? L") FROM things)" : L")";
    for (const std::wstring value : isOfDates ? dates : values) {
      if (name == L"strftime") expectSame(before + L"'%Y', " + value + behind);
      if (name != L"strftime" && function.fewest < 2 && function.most > 0)
        expectSame(before + value + behind);
      for (const std::wstring other : {L"2", L"NUM", L"'a'", L"NAME", L"1.5"}) {
        if (isOfDates || function.most < 2) break;
        if (function.fewest < 3) expectSame(before + value + L", " + other + behind);
        // The third value is tried where a function takes three at the most. One that needs all
        // three gets this form alone, as the two conditions above keep the shorter ones away.
        if (function.most == 3 && other != L"NAME")
          expectSame(before + value + L", " + other + L", 1" + behind);
      }
    }
  }
  // Keeps the test from passing with nearly everything skipped as unknown to the server.
  EXPECT_GT(asked, 2000u);
}

TEST_F(SameMeaningOnServer, TablesOfTwoOwnersAreToldApart) {
  ask("CREATE SCHEMA other"), ask("CREATE TABLE other.things AS SELECT 1 AS id, 2 AS \"NUM\"");
  const std::string two = found(inFile.get(), L"NUM = 2");
  // The one row of other.things has NUM 2, so the condition holds for the rows outside whose NUM
  // is 2. Were the owners dropped, both sides would name the same field and every row would be
  // found.
  for (const wchar_t* const field : {L"public.things.NUM", L"public.things.\"NUM\""})
    EXPECT_EQ(found(there.get(), L"EXISTS (SELECT * FROM other.things WHERE other.things.NUM = " +
                                     std::wstring(field) + L")"),
              two);
}

// A value stands several times in what the server is asked.
TEST_F(SameMeaningOnServer, OfNestedCallsHasAnEnd) {
  for (const wchar_t* const call : {L"power(", L"min(", L"coalesce("}) {
    std::wstring value = L"NUM";
    // Builds power(power(NUM, NAME), 1.5) and so on, 60 calls deep. If each call wrote its value
    // just twice, NUM would stand there 2^60 times, so a refusal is what is expected here.
    for (int i = 0; i < 60; ++i) value = call + value + (i % 2 ? L", 1.5)" : L", NAME)");
    EXPECT_EQ(found(there.get(), value + L" = 1").find("refused"), 0u) << narrow(call);
  }
}

TEST_F(SameMeaningOnServer, OfConditionsInAFile) {
  const auto expectSame = [&](const std::wstring& text) {
    const auto filter = where(text.c_str());
    EXPECT_EQ(valuesOf(there.get(), L"OBJECTID", filter.get()),
              valuesOf(inFile.get(), L"OBJECTID", filter.get()))
        << narrow(text);
  };
  // Many of these turn on a rule of SQLite that the server has to follow. '7' counts as a whole
  // number, so '7' / 2 / 2 is 3 / 2 and then 1, while '7.0' / 2 is 3.5. A shift by -1 goes the
  // other way, so NUM << -1 = 1 holds for 2 and 3.
  for (const wchar_t* const text :
       {L"NUM", L"NOT NUM AND VAL > 0", L"1", L"NUM LIKE '1%'", L"NUM = '2'", L"length(NUM) = 1",
        L"NUM = TRUE", L"NUM IS TRUE", L"VAL IS NOT TRUE", L"NAME IS FALSE", L"(NUM > 1) IS TRUE",
        L"NAME = TRUE", L"NUM + TRUE = 2", L"NAME", L"NOT NAME OR DAY", L"coalesce(NAME, NUM)",
        L"CASE WHEN NAME THEN 1 END IS NULL", L"EXISTS (SELECT * FROM things t WHERE NAME AND TRUE)",
        L"strftime('%Y', DAY) = '2024'", L"EXTRACT(YEAR FROM DAY) = 2024", L"EXTRACT(DAY FROM DAY) < 3",
        L"SUBSTRING(NAME FROM 2 FOR 1) = 'a'", L"date(DAY) = '2024-01-02'", L"DAY < CURRENT_TIMESTAMP",
        L"substr(NAME, -1) = 'b'", L"hex(NAME) = '6162'", L"things.NUM IS 2", L"NAME IN (2, 'b')",
        L"NUM IN ('1', 3)", L"NAME BETWEEN '1' AND 'b'", L"NUM BETWEEN '1' AND '2'",
        L"NUM = (SELECT max(NUM) FROM things)",
        L"EXISTS (SELECT * FROM Things t WHERE t.num > things.NUM + 2)",
        L"NUM IN (SELECT NUM FROM things GROUP BY NUM HAVING count(*) > 14)",
        L"NUM IN (SELECT count(*) FROM things GROUP BY VAL HAVING sum(VAL) / count(*) > 0)",
        L"NAME IN (SELECT DISTINCT NAME FROM things ORDER BY NAME DESC LIMIT 3)",
        L"NAME = (SELECT NUM FROM things WHERE NUM > 1 ORDER BY OBJECTID)",
        // letters in the order of their numbers, whatever the database's is
        L"NAME < 'a'", L"NAME BETWEEN 'A' AND 'a_'",
        L"NAME = (SELECT min(NAME) FROM things WHERE NAME > '3')",
        // what is too large, or has no value
        L"NUM * 3000000000 > 1 AND NUM + 2147483647 > 2147483648",
        L"NUM * 2 / 3 = 1 OR (CASE WHEN NUM = 1 THEN NUM * 7 ELSE 0 END) / 2 = 3",
        L"CAST(NAME AS INTEGER) = 2", L"CAST(NAME AS REAL) = 0", L"CAST(VAL * 1e30 AS INTEGER) > 0",
        L"sqrt(VAL) > 0.5 OR acos(NUM) IS NULL", L"ln(NUM) >= 0", L"power(NUM, -1) > 0.4",
        L"exp(NUM * 1000) > 5", L"VAL * 1e308 * VAL * 1e10 > 5", L"VAL * VAL / 1e-308 / 1e-10 > 5",
        L"VAL * 1e-200 * 1e-200 = 0",
        // numbers of single precision
        L"ONE = 0.1", L"ONE IN (0.1, 0.2)", L"ONE IN (0, 0.2)", L"ONE BETWEEN 0.1 AND 0.2",
        L"coalesce(ONE, 0.1) = 0.1", L"ONE * 1 = 0.1", L"round(ONE, 3) IN (0.1, 0.2)",
        // texts in place of numbers, and numbers in place of texts
        L"NAME + 1 = 3", L"NAME * 2 >= 4", L"-NAME = -2", L"NAME % 2 = 0 AND NAME & 2 = 2", L"abs(NAME) = 2",
        L"NAME / 4 = 0 OR (NAME + 1.5) / 7 = 0.5", L"NAME * NAME / 3 = 1", L"'7.0' / 2 = 3.5",
        L"'7' / 2 / 2 = 1", L"(CASE WHEN NUM > 1 THEN NAME END) / 4 = 0", L"1.5 / NAME = 0.75",
        L"(NUM > 1) + (VAL > 0) = 2", L"(NUM > 1) = 1", L"VAL || '' = '0.5'", L"VAL || '' = '1.0'",
        L"CAST(VAL AS TEXT) = '-1.0'", L"NUM || NAME = '22'", L"length(VAL) = 3",
        L"VAL * 1e20 || '' = '1.0e+20'", L"VAL * 3e-7 || '' = '1.5e-07'",
        // dates beside texts
        L"DAY < '2024-01-02'", L"DAY >= '2024-01-02'", L"DAY < '2024-01'",
        L"DAY BETWEEN '2024-01-01' AND '2024-01-02'", L"DAY IN ('2024-01-01 12:00', '2024-1-2')",
        L"'2024-01-03' < DAY", L"DAY = '2024-01-02'", L"DAY <= '2024-01-02'", L"DAY > '2024-01-02 12:00'",
        L"DAY = '2024-01-02T00:00:00.000Z'", L"DAY LIKE '2024-01-02%'", L"length(DAY) > 10",
        L"CAST(DAY AS INTEGER) = 2024",
        // letter case beyond A to Z
        L"NAME LIKE 'zÜ%'", L"NAME LIKE '_ü%h'", L"lower(NAME) = 'zürich'", L"upper(NAME) = 'ZÜRICH'",
        L"NAME COLLATE NOCASE = 'zürich'", L"NAME LIKE 'A!_c' ESCAPE '!'", L"NAME LIKE '%r%i%H%'",
        // a whole number in one row, and another in the next
        L"NAME = coalesce(NUM, VAL)", L"coalesce(NUM, VAL) || '' IN ('2', '1.0')",
        L"NAME IN (SELECT CASE WHEN NUM = 2 THEN NUM ELSE VAL END FROM things)",
        // a number in one row and a text in the next
        L"coalesce(NAME, 0) = 0", L"coalesce(NAME, 0) <> 0", L"coalesce(NAME, 0) = 2",
        L"coalesce(NUM, 'x') IN ('2')", L"coalesce(NUM, NAME) IN (SELECT '2' FROM things)",
        L"coalesce(NUM, 'none') = 'none'", L"coalesce(NUM, NAME) IN (2, 'b')",
        L"coalesce(VAL, NAME, DAY) = 0.5", L"coalesce(DAY, 'x') > '2024-01-03'",
        L"CASE WHEN NUM > 1 THEN NAME ELSE NUM END = 1",
        L"CASE NUM WHEN '1' THEN 1 WHEN 2 THEN 'c' END IS NULL", L"coalesce(NUM, NAME) || '' = '2'",
        L"coalesce(NUM, NAME) IN ('1', 2)", L"coalesce(NUM, 'x') LIKE 'X'",
        L"coalesce(coalesce(NUM, 'x'), 1) = 'x' OR NOT coalesce(NAME, 0) = 'b'",
        // kinds, parts of texts, bits
        L"typeof(NUM) = 'integer'", L"typeof(VAL) = 'real'", L"typeof(NAME) = 'null'",
        L"typeof(DAY) = 'text'", L"substr(NAME, NUM - 2) = 'b'", L"substr(NAME, 2, -1) = 'a'",
        L"substr(NAME, -2, 1) = 'a'", L"substr(NAME, 0, 2) = 'a'", L"substr(NAME, -9, 8) = 'a'",
        L"NUM << 1 = 4", L"NUM << 70 = 0", L"NUM << -1 = 1", L"-NUM >> 1 = -1", L"-NUM >> 99 = -1"})
    expectSame(text);
  // SQLite itself compares values of any types without an error, so in a file too these refusals
  // have to come from a check of the condition. The border is narrow: NUM IN ('1', 3) passes
  // above, and 'b' in the same list does not.
  const std::pair<const wchar_t*, const char*> refused[] = {
      {L"NUM IN (SELECT DAY FROM things)", "is a date"},
      {L"DAY > (SELECT max(VAL) FROM things)", "is a date"},
      {L"NUM IN ('1', 'b', 3)", "'b' is no number"},
      {L"NUM BETWEEN '1' AND 'b'", "'b' is no number"},
      {L"NAME BETWEEN 1 AND 'b'", "NAME is a text"},
      {L"NAME < (SELECT max(NUM) FROM things)", "NAME is a text"},
  };
  for (const auto& [text, words] : refused) {
    for (ITable* const table : {there.get(), inFile.get()}) {
      ComPtr<ICursor> cursor;
      EXPECT_NE(table->Search(where(text).get(), VARIANT_TRUE, cursor.out()), S_OK) << narrow(text);
      EXPECT_NE(pendingError().find(words), std::string::npos) << narrow(text);
    }
  }
  const auto ordered = where(L"NUM > 0");
  // Names repeat, so OBJECTID settles the order among equals. Nulls matter too: going down, SQLite
  // puts them last and PostgreSQL, unless told otherwise, first.
  ordered->put_PostfixClause(L"ORDER BY NAME DESC, OBJECTID");
  EXPECT_EQ(valuesOf(there.get(), L"OBJECTID", ordered.get()),
            valuesOf(inFile.get(), L"OBJECTID", ordered.get()));
  TypedConditions conditions;
  for (int i = 0; i < 3000; ++i) {
    expectSame(conditions.truth(3));
    // Ends at the first difference instead of printing up to 3000. A failure in the lists above
    // ends the loop as well, after one condition.
    if (HasFailure()) return;
  }
}

}  // namespace
}  // namespace qiro::test
