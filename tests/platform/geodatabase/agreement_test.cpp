// What a geodatabase remembers of its tables holds as long as the tables say the same: other programs change them.
#include <cstdlib>

#include "platform/geodatabase/dataset.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Agreement : public Geodatabase {
 protected:
  void makeTable() {
    const auto whole = makeField(L"W", qiroFieldTypeInteger), text = makeField(L"T", qiroFieldTypeString, 10);
    const auto domain = create<IDomain>(CLSID_CodedValueDomain);
    domain->put_Name(L"Wholes"), domain->put_FieldType(qiroFieldTypeInteger);
    query<ICodedValueDomain>(domain)->AddCode(Variant(1), L"one");
    query<IFieldEdit>(whole)->putref_Domain(domain.get());
    query<IFieldEdit>(whole)->put_DefaultValue(Variant(2));
    const auto shape = shapeField(qiroGeometryPoint, 25832);
    ComPtr<IGeometryDef> definition;
    ComPtr<IFeatureClass> made;
    ComPtr<IRow> row;
    shape->get_GeometryDef(definition.out());
    const auto system = spatialReferenceOf(25832);
    query<ISpatialReferenceTolerance>(system)->put_XYTolerance(0.5);
    query<IGeometryDefEdit>(definition)->putref_SpatialReference(system.get());
    const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shape, whole, text,
                                    makeField(L"G", qiroFieldTypeGUID), makeField(L"D", qiroFieldTypeDate)});
    ASSERT_OK(features->CreateFeatureClass(L"t", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    ASSERT_OK(query<ITable>(made)->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"Shape", pointAt(400000, 5600000)));
    ASSERT_OK(setValue(row.get(), L"W", Variant(1)));
    ASSERT_OK(setValue(row.get(), L"T", Variant(L"text")));
    ASSERT_OK(setValue(row.get(), L"D", Variant(L"2024-05-31 10:20:30")));
    ASSERT_OK(row->Store());
  }

  // "type length, with a domain, default 2: 1.75"; of shapes "kind, tolerance".
  static std::string told(ITable* table, const wchar_t* name) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<IDomain> domain;
    ComPtr<IGeometryDef> shape;
    Variant value;
    qiroFieldType type{};
    std::int32_t length = 0, at = -1;
    table->get_Fields(fields.out()), fields->FindField(name, &at), fields->get_Field(at, field.out());
    if (!field) return "none";
    field->get_Type(&type), field->get_Length(&length), field->get_Domain(domain.out());
    field->get_DefaultValue(value.out()), field->get_GeometryDef(shape.out());
    if (!shape)
      return std::to_string(type) + (type == qiroFieldTypeString ? "/" + std::to_string(length) : "") +
             (domain ? " domain" : "") + (value.isEmpty() ? "" : " default " + narrow(value.text().view())) +
             ": " + valuesOf(table, name);
    qiroGeometryType kind{};
    ComPtr<ISpatialReference> system;
    double tolerance = 0;
    shape->get_GeometryType(&kind), shape->get_SpatialReference(system.out());
    query<ISpatialReferenceTolerance>(system)->get_XYTolerance(&tolerance);
    return std::to_string(kind) + (tolerance == 0.5 ? ", 0.5" : "");
  }
};

TEST_F(Agreement, FieldsAreWhatTheFileSays) {
  struct Case {
    const char* sql;  // of another program that knows the functions of GeoPackage
    const wchar_t* field;
    const char* is;
  };
  constexpr Case cases[] = {
      {"SELECT 1", L"W", "1 domain default 2: 1"},
      {"SELECT 1", L"Shape", "1, 0.5"},
      {"ALTER TABLE t DROP COLUMN W; ALTER TABLE t ADD COLUMN W REAL; UPDATE t SET W = 1.75", L"W",
       "3 domain: 1.75"},
      {"ALTER TABLE t DROP COLUMN W; ALTER TABLE t ADD COLUMN W TEXT; UPDATE t SET W = 'A-1'", L"W",
       "4/2147483647: A-1"},
      {"ALTER TABLE t DROP COLUMN W; ALTER TABLE t ADD COLUMN W INTEGER; UPDATE t SET W = 5000000000", L"W",
       "3 domain: 5000000000"},
      {"ALTER TABLE t DROP COLUMN W; ALTER TABLE t ADD COLUMN W SMALLINT DEFAULT 5", L"W",
       "0 domain default 5: 5"},
      {"ALTER TABLE t DROP COLUMN T; ALTER TABLE t ADD COLUMN T TEXT(40)", L"T", "4/40: -"},
      {"ALTER TABLE t DROP COLUMN G; ALTER TABLE t ADD COLUMN G TEXT(38)", L"G", "10: -"},
      {"ALTER TABLE t RENAME COLUMN W TO X; ALTER TABLE t RENAME COLUMN T TO W", L"W", "4/10: text"},
      {"CREATE TABLE c AS SELECT OBJECTID, Shape, W + 0.75 AS W, D FROM t; DROP TABLE t; ALTER TABLE c RENAME TO t",
       L"W", "3 domain: 1.75"},
      {"CREATE TABLE c AS SELECT OBJECTID, Shape, W + 0.75 AS W, D FROM t; DROP TABLE t; ALTER TABLE c RENAME TO t",
       L"D", "5: 2024-05-31 10:20:30"},
      {"UPDATE gpkg_geometry_columns SET geometry_type_name = 'MULTIPOLYGON'", L"Shape", "4, 0.5"},
      {"UPDATE gpkg_geometry_columns SET srs_id = 4326", L"Shape", "1"},
  };
  for (const Case& each : cases) {
    makeTable();
    closeWorkspace();
    std::string sql = each.sql;
    for (std::size_t end = 0; end != std::string::npos; sql.erase(0, end + 2)) {
      end = sql.find("; ");
      const std::string command =
          "ogrinfo -q '" + file() + "' -sql \"" + sql.substr(0, end) + "\" >/dev/null";
      ASSERT_EQ(std::system(command.c_str()), 0) << sql;
      if (end == std::string::npos) break;
    }
    openWorkspace();
    ComPtr<ITable> table;
    ASSERT_OK(features->OpenTable(L"t", table.out()));
    EXPECT_EQ(told(table.get(), each.field), each.is) << each.sql;
    ASSERT_OK(query<IDataset>(table)->Delete());
    ASSERT_OK(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Wholes"));
  }
}

}  // namespace
}  // namespace qiro::test
