// Conditions as trees: what is understood, what is refused, and that what is written means the same.
#include "platform/geodatabase/condition.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/com/answer.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/store/conditioncost.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// The condition in its own language again, or the words of the refusal.
std::string rewritten(std::wstring_view text) {
  try {
    return sqlOf(parsedCondition(text), Dialect());
  } catch (const Failure& failure) {
    // Only what follows the last "valid: " is kept, seven characters after the place where that
    // begins. The "! " in front lets one table of cases hold both rewritten conditions and
    // refusals.
    return "! " + toUtf8(failure.words.substr(failure.words.rfind(L"valid: ") + 7));
  }
}

// The first group of cases shows what a tree no longer knows: brackets, backticks and double
// quotes all come back as double quotes, needless parentheses vanish, and NOT LIKE or NOT BETWEEN
// becomes a NOT around the plain operation. Parentheses that carry meaning stay, as in a - -1 - (2
// - 3). The second group is refused, with positions that count characters from 1: in 'a b' the b
// is at character 3.
TEST(Condition, IsUnderstood) {
  const struct {
    const wchar_t* text;
    const char* written;
  } cases[] = {
      {L"  \n", ""},
      {L"POP>5 and [my field]<>`x` Or \"a\"\"b\" == 'it''s; -- no'",
       R"("POP" > 5 AND "my field" <> "x" OR "a""b" = 'it''s; -- no')"},
      {L"a = 1 AND (b = 2 OR c = 3)", R"("a" = 1 AND ("b" = 2 OR "c" = 3))"},
      {L"((a)) NOT LIKE 'x!%%' ESCAPE '!'", R"(NOT "a" LIKE 'x!%%' ESCAPE '!')"},
      {L"a NOT BETWEEN 1 AND 2 AND b", R"(NOT "a" BETWEEN 1 AND 2 AND "b")"},
      {L"OBJECTID IN ()", R"("OBJECTID" IN ())"},
      {L"NOT a.b IS NOT NULL", R"(NOT (NOT "a"."b" IS NULL))"},
      {L"a - -1 - (2 - 3)", R"("a" - -1 - (2 - 3))"},
      {L"-(-.5e-3)", R"(-(-.5e-3))"},
      {L"Date >= date '2024-02-03'", R"("Date" >= timestamp '2024-02-03T00:00:00.000Z')"},
      {L"CASE left WHEN 1 THEN 'a' ELSE 'b' END || 'c'",
       R"(CASE "left" WHEN 1 THEN 'a' ELSE 'b' END || 'c')"},
      {L"iif(a, Substring(b, 1, 2), CAST(c AS varchar(20)))",
       R"(CASE WHEN "a" THEN substr("b", 1, 2) ELSE substr(CAST("c" AS TEXT), 1, 20) END)"},
      {L"a = (select max(x) from t) or exists (select * from \"T 2\" u join v on u.i = v.i where v.i = a "
       L"limit 1)",
       R"("a" = (SELECT max("x") FROM "t") OR EXISTS (SELECT * FROM "T 2" AS "u", "v" )"
       R"(WHERE "u"."i" = "v"."i" AND "v"."i" = "a" LIMIT 1))"},
      {L"Größe > 1", "\"Größe\" > 1"},

      {L"a = 1; DROP TABLE t", "! it is more than one expression."},
      {L"a = 1 -- rest", "! it has a comment."},
      {L"a = ?", "! it has a parameter."},
      {L"a = ", "! a value is missing at its end."},
      {L"a = 1 AND OR b", "! a value is missing before 'OR' at character 11."},
      {L"1=1) OR (1=1", "! ')' at character 4 does not belong there."},
      {L"(a = 1", "! ) is missing at its end."},
      {L"a b", "! 'b' at character 3 does not belong there."},
      {L"a = 'open", "! the quote at character 5 is not closed."},
      {L"12ab = 1", "! '12a' at character 1 is neither a number nor a name."},
      {L"pg_sleep(9) = 1", "! there is no function 'pg_sleep'."},
      {L"load_extension('x')", "! there is no function 'load_extension'."},
      {L"d = date '2024-13-01'",
       "! the date ''2024-13-01'' at character 10 is not written as yyyy-mm-dd hh:mm:ss."},
      {L"a IN (SELECT b FROM t UNION SELECT 1)", "! ) is missing before 'UNION' at character 23."},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(rewritten(each.text), each.written);
  }
  // Each text nests 100'000 levels in another way: parentheses, prefix signs, a sum whose left
  // operand is always the sum before it, and NOT. A parser that calls itself for each level would
  // run out of stack, so the refusal has to come from a limit on depth.
  const std::wstring open(100'000, L'('), minus(100'000, L'~');
  std::wstring sum = L"1", nots;
  for (int i = 0; i < 100'000; ++i) sum += L"+1", nots += L"NOT ";
  // The last text opens its parentheses behind an operator, so the limit has to hold for a right
  // operand too.
  for (const std::wstring& deep : {open, minus, sum, nots, L"a = " + open})
    EXPECT_EQ(rewritten(deep), "! it is nested too deeply.");
}

// An order is written with its place for nulls even if none was given: the descending NAME gets
// NULLS LAST and the ascending "a b" gets NULLS FIRST. The third term keeps the NULLS LAST it came
// with, although it ascends.
TEST(Condition, UnderstandsOrders) {
  const auto order = [](std::wstring_view text) { return sqlOf(parsedOrder(text), Dialect()); };
  EXPECT_EQ(order(L""), "");
  EXPECT_EQ(order(L"order by NAME desc, [a b] collate nocase, c/2 nulls last"),
            R"(ORDER BY "NAME" DESC NULLS LAST, "a b" COLLATE NOCASE NULLS FIRST, "c" / 2 NULLS LAST)");
  // A bare name, an order without terms, a second statement and a trailing LIMIT each have to
  // throw, so that nothing but terms can ride along in an order.
  for (const wchar_t* const bad : {L"NAME", L"ORDER BY", L"ORDER BY a; DELETE FROM t", L"ORDER BY a LIMIT 1"})
    EXPECT_THROW(order(bad), Failure) << toUtf8(bad);
}

// Long lists of ids and long chains are usual.
TEST(Condition, TakesLongLists) {
  std::wstring ids = L"ID IN (0", chain = L"ID = 0";
  for (int i = 1; i < 200'000; ++i) {
    ids += L"," + std::to_wstring(i);
    chain += L" OR ID = " + std::to_wstring(i);
  }
  // The parts are the column and the numbers 0 to 199'999, which makes 200'001.
  EXPECT_EQ(parsedCondition(ids + L")").parts.size(), 200'001u);
  // A chain of OR is one node with 200'000 comparisons side by side. Were it nested pair by pair
  // like the sum in IsUnderstood, it would meet the limit on depth.
  EXPECT_EQ(parsedCondition(chain).parts.size(), 200'000u);
}

using Random = std::mt19937;
// Gives 0 to limit - 1. The limit must be at least 1, as the distribution needs a range that is
// not reversed.
int below(Random& random, int limit) { return std::uniform_int_distribution(0, limit - 1)(random); }

// Any tree that a condition can have.
class RandomTrees {
 public:
  // Keeps a reference to the caller's generator, which must outlive this object and moves on with
  // each tree.
  explicit RandomTrees(Random& random) : random_(random) {}

  // At depth 0 only the six kinds without children can be drawn, which ends the recursion. Above
  // that 14 numbers are drawn, and 11 to 13 all fall to the default case, so operations come up
  // more often than any other kind.
  Expression make(int depth) {
    Expression result;
    const int kind = depth <= 0 ? below(random_, 6) : below(random_, 14);
    // Appends children that are one level shallower, after those that result has already.
    const auto parts = [&](int count) {
      for (int i = 0; i < count; ++i) result.parts.push_back(make(depth - 1));
    };
    switch (kind) {
      case 0:
        result.kind = Expression::Kind::null;
        break;
      case 1:
        result.kind = Expression::Kind::truth, result.text = pick({L"TRUE", L"FALSE"});
        break;
      case 2:
        result.kind = Expression::Kind::number, result.text = pick({L"0", L"17", L"2.5", L".5", L"1e-3"});
        break;
      case 3:
        // Texts that go wrong if quoting is careless: quotes of both sorts, a backslash, a line
        // break and the two dashes that begin a comment outside of quotes.
        result.kind = Expression::Kind::text,
        result.text = pick({L"", L"it's", L"'", L"\"", L"\\", L"é--", L"\n"});
        break;
      case 4:
        // Written in full down to milliseconds and Z, the form in which dates are written in the
        // cases of IsUnderstood.
        result.kind = Expression::Kind::date, result.text = L"2024-05-31T10:20:30.123Z";
        break;
      case 5:
        result.kind = Expression::Kind::column;
        // A keyword, a quote inside the name and a blank are names only while they stand in
        // quotes.
        result.name = {pick({L"a", L"select", L"a\"b", L"ä ö", L"date"})};
        // One column in three is qualified, with the table in front, as in "t"."a".
        if (below(random_, 3) == 0) result.name.insert(result.name.begin(), L"t");
        break;
      case 6:
        result.kind = Expression::Kind::call, result.text = pick({L"upper", L"abs"}), parts(1);
        break;
      case 7:
        result.kind = Expression::Kind::cast, result.type = static_cast<CastType>(below(random_, 4)),
        parts(1);
        break;
      case 8:
        // Two to five parts: a CASE needs a WHEN and a THEN at least, and an odd count leaves one
        // over for ELSE.
        result.kind = Expression::Kind::choice, parts(2 + below(random_, 4));
        break;
      case 9:
        // One part more than a choice needs, for the value that is compared with each WHEN: three
        // to five.
        result.kind = Expression::Kind::match, parts(3 + below(random_, 3));
        break;
      case 10:
        result.kind = Expression::Kind::query, result.query.push_back(query(depth - 1));
        break;
      default:
        result.kind = Expression::Kind::operation;
        // The draw ends below Operator::distinct, so neither that operator nor one numbered after
        // it is made here.
        result.operation = static_cast<Operator>(below(random_, static_cast<int>(Operator::distinct)));
        if (result.operation == Operator::exists || result.operation == Operator::inQuery) {
          // The comparison counts as a number: one operand for inQuery, none for exists. The query
          // follows as the last part in both.
          parts(result.operation == Operator::inQuery);
          result.parts.emplace_back().kind = Expression::Kind::query;
          result.parts.back().query.push_back(query(depth - 1));
        } else {
          parts(operandsOf(result.operation));
        }
        // IS NULL is an operation of its own.
        if (result.operation == Operator::same && result.parts[1].kind == Expression::Kind::null)
          result.operation = Operator::equal;
    }
    return result;
  }

 private:
  // How many parts an operation takes so that it can be written and parsed again. Where the number
  // may vary it is drawn, so calling this moves the generator on.
  int operandsOf(Operator operation) {
    switch (operation) {
      case Operator::no:
      case Operator::isNull:
      case Operator::minus:
      case Operator::bitNot:
      case Operator::noCase:
      case Operator::binary:
        return 1;
      case Operator::between:
        return 3;
      case Operator::anyOf:
      case Operator::allOf:
      case Operator::like:
        // Two or three: a third part of LIKE is its ESCAPE, and chains of AND and OR hold their
        // terms side by side.
        return 2 + below(random_, 2);
      case Operator::inList:
        // One to four, counting the value that is looked for. With one part the list is empty, as
        // in "OBJECTID" IN ().
        return 1 + below(random_, 4);
      default:
        return 2;
    }
  }
  // Hands its depth on undiminished, so the recursion ends only because make calls it with one
  // level less.
  Query query(int depth) {
    Query result;
    result.distinct = below(random_, 2) == 0;
    for (int i = below(random_, 3); i > 0; --i) result.columns.push_back(make(depth));
    // The alias may be absent or a keyword. An unquoted left after a table would begin a join.
    for (int i = below(random_, 3); i > 0; --i) result.from.push_back({{L"t"}, pick({L"", L"left", L"u"})});
    if (below(random_, 2) == 0) result.where = make(depth);
    // HAVING is made only together with a group, and OFFSET below only together with a limit.
    if (below(random_, 3) == 0) result.groups.push_back(make(depth)), result.having = make(depth);
    if (below(random_, 3) == 0)
      result.order.push_back({make(depth), below(random_, 2) == 0, below(random_, 2) == 0});
    if (below(random_, 3) == 0) result.limit = below(random_, 9), result.offset = 2;
    return result;
  }
  // The list must not be empty. The pointers lead to literals, so they stay good after the list is
  // gone.
  const wchar_t* pick(std::initializer_list<const wchar_t*> texts) {
    return texts.begin()[below(random_, static_cast<int>(texts.size()))];
  }

  Random& random_;
};

TEST(Condition, IsTheSameTreeWhenWrittenAndParsed) {
  Random random(7);
  RandomTrees trees(random);
  for (int i = 0; i < 20'000; ++i) {
    // Compares trees and not texts: parentheses may be written as the writer likes, as long as the
    // parser finds the same structure again. The seed is fixed, so a failure comes back on the
    // next run.
    const Expression tree = trees.make(4);
    const std::string text = sqlOf(tree, Dialect());
    ASSERT_EQ(parsedCondition(fromUtf8(text)), tree) << text;
  }
}

// What SQLite makes of a condition, as a text.
std::string evaluated(Database& database, const std::string& condition) {
  // quote() keeps the type in the result: the number 1 gives 1, the text '1' gives '1' with its
  // quotes, and null gives the word NULL. Without it, results of different types could look equal.
  Statement statement = database.prepareReading("SELECT quote(" + condition + ")");
  return statement.step() ? toUtf8(statement.text(0)) : "";
}

// Operators without parentheses hold their operands as SQLite has it, in every form that is written.
TEST(Condition, MeansWhatItsTextMeans) {
  Random random(11);
  Database database(L"", Database::Mode::memory);
  // The draw below counts on exactly 21 entries here.
  const std::vector<std::string> infixes = {
      "+",  "-", "*",  "/", "%",  "||",  "&",  "|",  "<<",     ">>",  "<",
      "<=", ">", ">=", "=", "<>", "AND", "OR", "IS", "IS NOT", "LIKE"};
  for (int i = 0; i < 20'000; ++i) {
    std::string text;
    // Two to seven terms, of the numbers 0 to 3. Small numbers make comparisons come out both ways
    // and let divisions by zero give null.
    for (int terms = 2 + below(random, 6); terms > 0; --terms) {
      constexpr const char* before[] = {"", "", "", "", "NOT ", "-", "~"};
      text += before[below(random, 7)] + std::to_string(below(random, 4));
      if (below(random, 8) == 0) text += below(random, 2) == 0 ? " NOT IN (1, 2)" : " BETWEEN 1 AND 2";
      // The blanks matter: a minus before the term -1 would otherwise become two dashes and begin
      // a comment.
      if (terms > 1) text += " " + infixes[static_cast<std::size_t>(below(random, 21))] + " ";
    }
    // SQLite evaluates the raw text as well, so its own precedence is the measure. If the parser
    // grouped 1 - 2 - 3 as 1 - (2 - 3), the values would be 2 and -4.
    const std::string written = sqliteCondition(fromUtf8(text), {});
    ASSERT_EQ(evaluated(database, written), evaluated(database, text)) << text << "\n" << written;
  }
}

// Views of strangers can ask for the date of any number.
TEST(Condition, HasNoDateOutsideOfAllYears) {
  Database database(L"", Database::Mode::memory);
  // Too large in different ways: two exceed any 64-bit integer, the third fits but cannot be
  // multiplied any more, and the last overflows once its days become milliseconds, at about
  // -5.2e21.
  for (const std::string number : {"-1e308", "1e308", "9000000000000000000", "-60000000000000"})
    EXPECT_EQ(evaluated(database, "qiro_date(" + number + ") IS NULL"), "1") << number;
  EXPECT_EQ(evaluated(database, "qiro_date(0)"), "'1899-12-30T00:00:00.000Z'");
}

// A client of a service must not keep it busy with a few letters.
TEST(Condition, OfAClientCostsLittle) {
  // Only E_ACCESSDENIED counts as refused for cost. A costly example with an error of syntax would
  // give false and fail the test instead of passing for the wrong reason.
  const auto isRefused = [](const std::wstring& condition) {
    try {
      refuseCostly(parsedCondition(condition));
      return false;
    } catch (const Failure& failure) {
      return failure.code == E_ACCESSDENIED;
    }
  };
  // Two times hex( around NAME gives hex(hex(NAME)). With an empty before it makes a list or a
  // chain.
  const auto repeated = [](int times, const std::wstring& before, const std::wstring& middle,
                           const std::wstring& after) {
    std::wstring text;
    for (int i = 0; i < times; ++i) text += before;
    text += middle;
    for (int i = 0; i < times; ++i) text += after;
    return text;
  };
  // Long but cheap: the work grows with the length of the condition, and the nested replace puts
  // one letter in place of two, so its text does not grow.
  for (const std::wstring& harmless :
       {std::wstring(L"NAME LIKE upper('Lag%') AND POP > 1000 OR length(hex(SHAPE)) > 100"),
        L"POP IN (1" + repeated(50000, L"", L"", L", 12345") + L")",
        repeated(20, L"replace(", L"NAME", L", 'ae', 'ä')") + L" = 'x'",
        std::wstring(L"upper(NAME) LIKE '%' || CODE || '%' AND instr(NAME, CODE) > 0"),
        L"POP = 1" + repeated(300, L"", L"", L" OR NAME LIKE 'Abidjan%'"),
        repeated(30, L"", L"NAME", L" || ', ' || NAME") + L" > 'A'"})
    EXPECT_FALSE(isRefused(harmless)) << toUtf8(harmless.substr(0, 200));
  // Short texts with much work: each hex doubles its text, so 26 of them make 2^26 or 67'108'864
  // times the length, and ten replaces by ten letters each make 10^10 letters from one. Several
  // differ from a harmless example only in number, such as 100 joined names against 30, so they
  // hold the limits from both sides.
  for (const std::wstring& costly :
       {L"length(" + repeated(26, L"hex(", L"NAME", L")") + L") > 0",
        L"length(" + repeated(10, L"replace(", L"'a'", L", 'a', 'aaaaaaaaaa')") + L") > 0",
        std::wstring(L"length(replace(NAME, 'a', NAME)) > 0"),
        L"NAME LIKE '%" + std::wstring(2000, L'a') + L"b'",
        std::wstring(L"length(replace(NAME, CODE, 'b')) > 0"),
        L"POP = 1" + repeated(20, L"", L"", L" OR NAME LIKE '%' || CODE"),
        repeated(3000, L"", L"POP > 1", L" OR POP + 1 > 2"),
        L"CASE WHEN 1 THEN " + repeated(100, L"", L"NAME", L" || NAME") + L" END > 'A'"})
    EXPECT_TRUE(isRefused(costly)) << toUtf8(costly.substr(0, 200));
}

// How much two texts of a table have in common is known only when they are compared.
TEST(Condition, OfAClientEndsWhereLongTextsAreComparedForEver) {
  Database database(L"", Database::Mode::memory);
  // The pattern is the first argument of qiro_like and the text the second, the other way round
  // than in this lambda. Neither may have a single quote.
  const auto found = [&](const std::string& text, const std::string& pattern) {
    return evaluated(database, "qiro_like('" + pattern + "', '" + text + "')");
  };
  // The b is never found, so a plain search tries about 3'000 starts with 3'000 letters each, some
  // nine million comparisons.
  const std::string text(6000, 'a'), wanted = "%" + std::string(3000, 'a') + "b";
  const std::string none = found("a", "b"), one = found("a", "A");
  EXPECT_EQ(found(text, wanted), none);
  // While this object lives the work is limited: the same call ends normally above it and throws
  // below it. It lasts to the end of the test, so the later calls have to pass under the limit.
  const ClientWords::Part client(std::make_shared<ClientWords>());
  EXPECT_ANY_THROW(found(text, wanted));
  // A text twice as long is still fine, as 12'000 starts with 90 letters are only about a million
  // comparisons.
  EXPECT_EQ(found(text + text, "%" + std::string(90, 'a') + "b"), none);
  EXPECT_EQ(found(text + "b", "%" + text + "B%"), one);
  // qiro_instr has to agree with instr of SQLite, also in counting characters and not bytes:
  // 'land' is at 2 in 'Åland', though the first letter takes two bytes in UTF-8.
  for (const char* const arguments :
       {"'Åland', 'land'", "'Åland', 'x'", "'Åland', ''", "'', ''", "'', 'a'", "12345, 34", "NULL, 'a'"})
    EXPECT_EQ(evaluated(database, std::string("qiro_instr(") + arguments + ")"),
              evaluated(database, std::string("instr(") + arguments + ")"))
        << arguments;
}

// Whatever comes from outside is refused with words, or becomes SQL without an error of syntax.
TEST(Condition, IsRefusedOrWellFormedWhateverStandsInIt) {
  Random random(13);
  Database database(L"", Database::Mode::memory);
  const std::vector<std::wstring> pieces = {
      L"a",    L"b.c",    L"'x'",  L"'",   L"\"q\"",   L"\"",     L"[",     L"]",      L"(",    L")",
      L"(",    L")",      L",",    L"1",   L".",       L"e5",     L"=",     L"<",      L">",    L"-",
      L"--",   L"/*",     L";",    L"NOT", L"AND",     L"OR",     L"IN",    L"LIKE",   L"IS",   L"NULL",
      L"CASE", L"WHEN",   L"THEN", L"END", L"SELECT",  L"FROM t", L"WHERE", L"EXISTS", L"CAST", L"AS INT",
      L"date", L"count(", L"max(", L"*",   L"COLLATE", L"NOCASE", L"?",     L"\0"};
  int good = 0;
  for (int i = 0; i < 200'000; ++i) {
    std::wstring text;
    // One to nine pieces. About one in five has no blank behind it, so that pieces also grow
    // together into new words and signs.
    for (int words = 1 + below(random, 9); words > 0; --words)
      text += pieces[static_cast<std::size_t>(below(random, static_cast<int>(pieces.size())))] +
              (below(random, 5) ? L" " : L"");
    std::string written;
    try {
      written = sqliteCondition(text, {});
    } catch (const Failure& failure) {
      ASSERT_FALSE(failure.words.empty());
      continue;
    }
    ++good;
    try {
      // An empty condition is left out, as WHERE () would be an error of syntax by itself. The
      // statement is only prepared, which is enough to have it parsed.
      if (!written.empty()) database.prepareReading("SELECT 1 WHERE (" + written + ")");
    } catch (const Failure& failure) {
      // The database has no tables, so complaints about unknown names are expected. Only an error
      // of syntax shows that the writer went wrong.
      ASSERT_EQ(failure.words.find(L"syntax error"), std::wstring::npos) << toUtf8(text) << "\n" << written;
    }
  }
  // Were nearly everything refused, the loop would pass without having tested any SQL.
  EXPECT_GT(good, 1000);
}

}  // namespace
}  // namespace qiro::store
