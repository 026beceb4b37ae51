// The fields of tables that are packed row by row.
#include "src/consolidation/packrows.h"

#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Packs one table with packRows inside a run of makePackage, then asks SQLite directly what stands
// in the written database, so a check covers the file itself and not how the program reads it.
// fieldsOf joins the column names with commas and adds a blank and the first row's values; the
// last test packs through pack() instead and counts shapes.
class PackedRows : public Packing {
 protected:
  // The fields of the copy, and the values of its first row.
  std::string fieldsOf(const ComPtr<ITable>& table, const ComPtr<IGPFieldInfo>& fields,
                       const Options& options) {
    EXPECT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
      Target& target = packageRun.targetOf(workspace);
      const auto copy =
          packRows(packageRun, target, {.source = table, .fields = fields, .name = target.freeName(L"copy")});
      EXPECT_TRUE(copy);
    }));
    const std::string ending =
        options.isOfflinePackage() ? "v105/city.geodatabase" : "v105/city.gdb/geodatabase.gpkg";
    return askSqlite((package / ending).string(),
                     "SELECT group_concat(name) FROM pragma_table_info(\"copy\")") +
           " " + askSqlite((package / ending).string(), "SELECT * FROM \"copy\" LIMIT 1");
  }
  ComPtr<ITable> tableWith(std::initializer_list<const wchar_t*> names, std::int32_t length = 50) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const wchar_t* const name : names)
      EXPECT_OK(fields->AddField(makeField(name, qiroFieldTypeString, length).get()));
    const auto table = createTable(L"notes", query<IFields>(fields));
    ComPtr<IRow> row;
    EXPECT_OK(table->CreateRow(row.out()));
    // Each value is the name of its own field, so after a renaming the copied row still tells
    // which field a value came from.
    for (const wchar_t* const name : names) EXPECT_OK(setValue(row.get(), name, Variant(name)));
    EXPECT_OK(row->Store());
    return table;
  }
};

TEST_F(PackedRows, HaveTheFieldsOfTheirView) {
  const auto table = tableWith({L"one", L"two", L"three"});
  const auto fields = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  ASSERT_OK(fields->AddField(L"one", L"first", VARIANT_TRUE, 0));
  ASSERT_OK(fields->AddField(L"two", L"two", VARIANT_FALSE, 0));
  // "one" comes back as "first", "two" is hidden by VARIANT_FALSE and drops out, and "three",
  // which the field info does not mention, stays as it is.
  EXPECT_EQ(fieldsOf(table, fields, {}), "OBJECTID,first,three 1|one|three");
}

TEST_F(PackedRows, OfOfflinePackagesHaveShortNamesOfTheirOwn) {
  const auto table =
      tableWith({L"population_of_the_year_two_thousand", L"population_of_the_year_two_times"}, 2000);
  Options options;
  options.offlineMode = options.convertAllData = true;
  // Both names share their first 28 letters. The first is cut there; the second would then be the
  // same, so it ends in "_1" within the same 28.
  EXPECT_EQ(fieldsOf(table, nullptr, options),
            "OBJECTID,population_of_the_year_two_t,population_of_the_year_two_1 "
            "1|population_of_the_year_two_thousand|population_of_the_year_two_times");
}

// A quarter of the world away from its zone a place has no coordinates.
TEST_F(PackedRows, InAnotherSystemStayWithoutAShapeThatHasNoPlace) {
  const auto points = createPoints(L"points", 3);
  ComPtr<IRow> row;
  ASSERT_OK(points->GetRow(2, row.out()));
  // The zone of 32633 has its middle at 15 degrees east, and 105 - 15 = 90. The row must stay, so
  // count(*) is 3 while count(Shape), which skips nulls, is 2.
  ASSERT_OK(setValue(row.get(), L"Shape", pointAt(105, 0)));
  ASSERT_OK(row->Store());
  Options options;
  options.offlineMode = options.convertAllData = true;
  options.spatialReference = spatialReferenceOf(32633);
  ASSERT_OK(pack({path(L"points")}, options));
  const std::string counted = "SELECT count(*), count(Shape) FROM points";
  EXPECT_EQ(askSqlite((package / "v105/city.geodatabase").string(), counted), "3|2");
  options.offlineMode = false;
  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({path(L"points")}, options));
  EXPECT_EQ(askSqlite((package / "v105/city.gdb/geodatabase.gpkg").string(), counted), "3|2");
}

}  // namespace
}  // namespace qiro::test
