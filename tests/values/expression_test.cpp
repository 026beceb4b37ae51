// Tables whose cells hold variables.
#include <gtest/gtest.h>

#include "tests/values/fixture.h"

namespace qiro {
namespace {

using namespace test;

class OneVariable final : public Object<IGPVariableManager> {
 public:
  // An unknown name is answered with S_FALSE and an untouched value, not with a failure, so
  // resolving can go on with the other cells.
  HRESULT FindVariable(const wchar_t* name, IGPValue** value) override {
    return String(name) == L"city" ? valueOf(L"GPString", L"Old Town").copyTo(value) : S_FALSE;
  }
  HRESULT putref_Enclosing(IGPVariableManager*) override { return E_NOTIMPL; }
  HRESULT Reset(std::int32_t) override { return E_NOTIMPL; }
};

TEST(Tables, FillTheVariablesOfTheirCellsIntoANewTable) {
  const auto values = query<IGPValue>(valueTable({L"GPString", L"GPLong"}, L"%city% 1;%other% #"));
  const auto texts = valueOf(L"GPDataTable", L"a %city%;%other%");
  // The value contains a space and is quoted to remain one cell, while the unknown %other% stays
  // as written. The second record of the data table has one cell for two columns, so its new text
  // gets "#" for the missing one.
  const struct {
    ComPtr<IGPValue> table;
    const wchar_t* before;
    const wchar_t* after;
  } cases[] = {{values, L"%city% 1;%other% #", L"'Old Town' 1;%other% #"},
               {texts, L"a %city%;%other%", L"a 'Old Town';%other% #"}};
  const auto variables = make<OneVariable>();
  for (const auto& c : cases) {
    const auto expression = query<IGPValueExpression>(c.table);
    ComPtr<IGPValue> resolved;
    ASSERT_EQ(expression->ResolveValue(variables.get(), resolved.out()), S_OK);
    EXPECT_EQ(textOf(resolved), c.after);
    // Resolving must leave the source table alone.
    EXPECT_EQ(textOf(c.table), c.before);
    VARIANT_BOOL before = VARIANT_TRUE, after = VARIANT_FALSE;
    expression->get_Resolved(&before);
    query<IGPValueExpression>(resolved)->get_Resolved(&after);
    EXPECT_FALSE(before);
    // The new table counts as resolved although %other% is still in it.
    EXPECT_TRUE(after);

    ComPtr<IStringArray> names;
    std::int32_t count = 0;
    ASSERT_EQ(expression->GetVariableNames(names.out()), S_OK);
    names->get_Count(&count);
    EXPECT_EQ(count, 2);
  }
}

}  // namespace
}  // namespace qiro
