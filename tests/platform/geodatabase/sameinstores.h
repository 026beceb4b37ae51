// A table with the same rows in several stores, where a condition finds the same ones. They are told by their field "num".
//
//   add("in memory", *place, L"towns");
//   expect({{L"zip = 01067", "1"}, {L"zip > 5", "! zip is a text"}});
#pragma once

#include "tests/support/geodatabase.h"

namespace qiro::test {

class SameInStores : public GeodatabaseOnServer {
 protected:
  struct Case {
    const wchar_t* condition;
    const char* found;  // the values of "num", or "! " and what the refusal says
  };
  struct Store {
    const char* name;
    ComPtr<ITable> table;
  };

  ComPtr<ITable> add(const char* name, IFeatureWorkspace& place, const wchar_t* table) {
    EXPECT_OK(place.OpenTable(table, stores_.emplace_back(name).table.out()));
    return stores_.back().table;
  }

  void expect(std::initializer_list<Case> cases) const {
    for (const Case& each : cases)
      for (const Store& store : stores_) {
        const std::string found = numbersIn(*store.table, each.condition);
        const bool isRight =
            *each.found == '!' ? found.find(each.found + 2) != found.npos : found == each.found;
        EXPECT_TRUE(isRight) << narrow(each.condition) << " " << store.name << "\n  finds " << found
                             << "\n  not   " << each.found;
      }
  }

  std::vector<Store> stores_;

 private:
  static std::string numbersIn(ITable& table, const wchar_t* condition) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    std::string found;
    std::int32_t field = -1;
    if (FAILED(table.FindField(L"num", &field)) || field < 0) table.FindField(L"towns.num", &field);
    if (FAILED(table.Search(where(condition).get(), VARIANT_TRUE, rows.out()))) return pendingError();
    HRESULT more = S_OK;
    while ((more = rows->NextRow(row.out())) == S_OK) {
      Variant number;
      EXPECT_OK(row->get_Value(field, number.out()));
      found += (found.empty() ? "" : " ") + narrow(number.text().view());
    }
    return more == S_FALSE ? found : pendingError();
  }
};

}  // namespace qiro::test
