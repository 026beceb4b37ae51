/*
 * Checks SQL conditions and orders on rows that are handed in as cells, with no database behind
 * them. A RowFilter is built from a TableInfo and a RowQuery, and throws Failure there for what it
 * cannot work out. The tests then go through the ids one by one: passes() fetches cells through a
 * callback, note() remembers an id that has passed, and idsInOrder() gives the remembered ones
 * sorted. ids() tells beforehand between which ids a row can pass at all.
 */
#include "platform/geodatabase/store/rowfilter.h"

#include <gtest/gtest.h>

#include "platform/geodatabase/geometrydef.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

TEST(RowFilter, ChoosesAndOrdersRowsOfStoresWithoutADatabase) {
  TableInfo table;
  table.name = L"towns.dbf";
  for (const wchar_t* name : {L"FID", L"POP", L"NAME", L"HA"}) table.fields.emplace_back().name = name;
  table.fields[0].type = table.fields[1].type = qiroFieldTypeInteger;
  table.fields[2].type = qiroFieldTypeString;
  table.fields[3].type = qiroFieldTypeDouble;
  const struct {
    std::int64_t population;
    const char* name;
  } rows[] = {{5, "b"}, {9, "a"}, {1, "12"}, {7, "a"}};
  // The ids are the places of the rows above, from 0. In the first case POP > 1 leaves 0, 1 and 3;
  // both rows named a come before b, and 9 before 7 among them: 1, 3, 0. Values compare across
  // types too: '7' finds row 3, and 12 finds the row named "12".
  const struct {
    const wchar_t* where;
    const wchar_t* order;
    std::vector<std::int64_t> ids;
  } cases[] = {
      {L"pop > 1", L"ORDER BY NAME, POP DESC", {1, 3, 0}},
      {L"NAME LIKE 'A%'", L"ORDER BY POP", {3, 1}},
      {L"", L"ORDER BY FID DESC", {3, 2, 1, 0}},
      {L"POP = '7' OR NAME = 12", L"ORDER BY FID", {2, 3}},
      {L"POP / HA < 1 AND POP / HA > 0.6", L"ORDER BY POP / HA", {3, 1}},  // 9 by 10, and 7 by 10
      {L"Towns.POP = 7 OR \"towns.dbf\".NAME = 'b'", L"ORDER BY towns.FID", {0, 3}},
  };
  for (const auto& each : cases) {
    RowQuery query;
    query.where = each.where;
    query.order = each.order;
    RowFilter filter(table, query);
    for (std::int64_t id = 0; id < 4; ++id) {
      const auto cellOf = [&](std::int32_t field) {
        return field == 0   ? Cell::of(id)
               : field == 1 ? Cell::of(rows[id].population)
               : field == 2
                   ? Cell::text(rows[id].name)
                   : Cell::of(std::int64_t{10});  // as files have whole numbers, whatever their field is
      };
      if (filter.passes(id, cellOf)) filter.note(id, cellOf);
    }
    EXPECT_EQ(filter.idsInOrder(), each.ids);
  }
  // A field that the table lacks, another table's name and subqueries are refused by the
  // constructor, before any cell is asked for.
  for (const wchar_t* const where :
       {L"AREA > 1", L"roads.POP > 1", L"POP > (SELECT avg(POP))", L"POP IN (SELECT POP FROM qiro_rows)"}) {
    RowQuery bad;
    bad.where = where;
    EXPECT_THROW(RowFilter(table, bad), Failure) << where;
  }
}

// Ids that other programs write as 420100000000000025.00 are rows' values with all digits, beside ordinary decimals.
TEST(RowFilter, FindsLongNumbersByAllTheirDigits) {
  TableInfo table;
  table.fields.emplace_back().name = L"K";
  table.fields[0].type = qiroFieldTypeDouble;
  // At this size doubles lie 64 apart, so the numbers that end in 25 and 24 would be the same
  // double. They can be told apart only as whole numbers, though the field's type is double.
  const Cell values[] = {Cell::of(std::int64_t{420'100'000'000'000'025}), Cell::of(12.5),
                         Cell::of(std::int64_t{420'100'000'000'000'024}), Cell::of(std::int64_t{60})};
  const struct {
    const wchar_t* where;
    std::vector<std::int64_t> ids;
  } cases[] = {
      {L"K = 420100000000000025", {0}},
      {L"K = 420100000000000025.00", {0}},
      {L"K = '420100000000000025'", {0}},
      {L"K IN (420100000000000024, 12.50)", {1, 2}},
      {L"K > 420100000000000024", {0}},
      {L"K > 1000", {2, 0}},
      {L"K = 12.50 OR K = 60", {1, 3}},
      {L"K / 100 = 0.6 OR K / 100000000000000000 > 4.2", {3, 2, 0}},
      {L"K / 100000000000000000.0 > 4.2", {2, 0}},
      {L"K / 100000000000000000 > 4", {2, 0}},  // a fraction above
  };
  for (const auto& each : cases) {
    RowQuery query;
    query.where = each.where;
    query.order = L"ORDER BY K";
    RowFilter filter(table, query);
    for (std::int64_t id = 0; id < std::ssize(values); ++id) {
      const auto cellOf = [&](std::int32_t) { return values[id]; };
      if (filter.passes(id, cellOf)) filter.note(id, cellOf);
    }
    EXPECT_EQ(filter.idsInOrder(), each.ids) << toUtf8(each.where);
  }
}

// Files are read from the first to the last row that may pass.
TEST(RowFilter, KnowsTheIdsThatMayPass) {
  TableInfo table;
  for (const wchar_t* name : {L"FID", L"NUM"}) table.fields.emplace_back().name = name;
  table.fields[0].type = qiroFieldTypeOID;
  table.fields[1].type = qiroFieldTypeInteger;
  table.oid = 0;
  // The range may be too wide but not too narrow. AND narrows it: 3 to 5 together with FID > 4
  // gives 4 to 5. OR spans both sides, gaps included: 3 to 4 or 7.5 gives 3 to 7.5. Here 0 and 9
  // stand for no bound on that side.
  const struct {
    const wchar_t* where;
    double first, last;
  } cases[] = {
      {L"FID >= 5 AND fid < 8 AND NUM = 1", 5, 8},
      {L"\"FID\" BETWEEN 3 AND 4 OR FID = 7.5", 3, 7.5},
      {L"6 > FID AND 2 <= FID", 2, 6},
      {L"FID IN (9, 4, 6)", 4, 9},
      {L"(FID = 3 OR FID = 5) AND FID > 4", 4, 5},
      {L"FID IN (2, NUM)", 0, 9},
      {L"FID = 3 OR NUM = 1", 0, 9},
      {L"NOT FID < 3", 0, 9},
      {L"FID + 1 = 3", 0, 9},
      {L"FID = '3'", 3, 3},
  };
  for (const auto& each : cases) {
    RowQuery query;
    query.where = each.where;
    RowFilter filter(table, query);
    const IdRange ids = filter.ids();
    // An open side may reach beyond the ten ids tried below, so both ends are cut to 0 and 9
    // before they are compared.
    EXPECT_EQ(std::max(ids.first, 0.0), each.first) << toUtf8(each.where);
    EXPECT_EQ(std::min(ids.last, 9.0), each.last) << toUtf8(each.where);
    for (std::int64_t id = 0; id < 10; ++id) {
      const bool passes = filter.passes(id, [&](std::int32_t field) { return Cell::of(field ? 1 : id); });
      // On bools, "less or equal" means "implies": an id that passes must lie in the range, while
      // one in the range may fail, as 8 does in the first case.
      EXPECT_LE(passes, id >= ids.first && id <= ids.last) << toUtf8(each.where) << " " << id;
    }
  }
}

TEST(RowFilter, TakesConditionsOfAnyLengthAndRowsThatCannotBeRead) {
  TableInfo table;
  table.fields.emplace_back().name = L"POP";
  table.fields[0].type = qiroFieldTypeInteger;
  RowQuery query;
  // The numbers are the even ones from 0 to 23998, so 23998 matches the last part alone and the
  // odd 23999 matches none.
  for (int i = 0; i < 12'000; ++i) query.where += (i ? L" OR POP = " : L"POP = ") + std::to_wstring(2 * i);
  RowFilter filter(table, query);
  const auto passes = [&](std::int64_t value) {
    return filter.passes(1, [&](std::int32_t) {
      // What the callback throws has to come out of passes(), and the same filter has to answer
      // rightly for the rows asked afterwards.
      if (value < 0) throw Failure{E_FAIL, L"The file is cut."};
      return Cell::of(value);
    });
  };
  EXPECT_TRUE(passes(23'998));
  EXPECT_THROW(passes(-1), Failure);
  EXPECT_FALSE(passes(23'999));
  EXPECT_TRUE(passes(0));
}

}  // namespace
}  // namespace qiro::store
