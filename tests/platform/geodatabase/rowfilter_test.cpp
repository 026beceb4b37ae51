#include "platform/geodatabase/store/rowfilter.h"

#include <gtest/gtest.h>

#include "platform/geodatabase/geometrydef.h"

namespace qiro::store {
namespace {

TEST(RowFilter, ChoosesAndOrdersRowsOfStoresWithoutADatabase) {
  TableInfo table;
  for (const wchar_t* name : {L"FID", L"POP", L"NAME"}) table.fields.emplace_back().name = name;
  table.fields[0].type = table.fields[1].type = qiroFieldTypeInteger;
  table.fields[2].type = qiroFieldTypeString;
  const struct {
    std::int64_t population;
    const char* name;
  } rows[] = {{5, "b"}, {9, "a"}, {1, "12"}, {7, "a"}};
  const struct {
    const wchar_t* where;
    const wchar_t* order;
    std::vector<std::int64_t> ids;
  } cases[] = {
      {L"pop > 1", L"ORDER BY NAME, POP DESC", {1, 3, 0}},
      {L"NAME LIKE 'A%'", L"ORDER BY POP", {3, 1}},
      {L"", L"ORDER BY FID DESC", {3, 2, 1, 0}},
      {L"POP = '7' OR NAME = 12", L"ORDER BY FID", {2, 3}},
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
                            : Cell::text(rows[id].name);
      };
      if (filter.passes(id, cellOf)) filter.note(id, cellOf);
    }
    EXPECT_EQ(filter.idsInOrder(), each.ids);
  }
  for (const wchar_t* const where : {L"AREA > 1", L"POP IN (SELECT POP FROM qiro_rows)"}) {
    RowQuery bad;
    bad.where = where;
    EXPECT_THROW(RowFilter(table, bad), Failure) << where;
  }
}

TEST(RowFilter, TakesConditionsOfAnyLengthAndRowsThatCannotBeRead) {
  TableInfo table;
  table.fields.emplace_back().name = L"POP";
  table.fields[0].type = qiroFieldTypeInteger;
  RowQuery query;
  for (int i = 0; i < 12'000; ++i) query.where += (i ? L" OR POP = " : L"POP = ") + std::to_wstring(2 * i);
  RowFilter filter(table, query);
  const auto passes = [&](std::int64_t value) {
    return filter.passes(1, [&](std::int32_t) {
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
