// Columns whose values other programs see otherwise: behind domains, in the zone of their user, as amounts.
#include "platform/geodatabase/transfer/copiedrows.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Checks that columns of less usual PostgreSQL types can be searched, read and written through the
// table interfaces. The tests create their tables with plain SQL through ask(), open them with
// open() and work on them with rows, cursors or conditions. Where they write, they read the result
// back with SQL, so that a mistake made alike in reading and in writing cannot cancel itself out.
// Set-up commands are compared with an empty text, which any output would break.
class ColumnTypesOnServer : public GeodatabaseOnServer {
 protected:
  // A failed opening is recorded and gives a null pointer, because ASSERT cannot be used in a
  // function that returns a value.
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
};

TEST_F(ColumnTypesOnServer, DomainsOfDomainsAreWhatLiesBehindThem) {
  // Each type is two domains deep: price is amount is int, city is word is varchar(12), home is
  // spot is a point geometry. The default 7 and NOT NULL come from the inner domain, the check
  // from the outer one.
  ASSERT_EQ(
      ask("CREATE DOMAIN amount AS int DEFAULT 7 NOT NULL; CREATE DOMAIN price AS amount CHECK (value > "
          "0); CREATE DOMAIN word AS varchar(12); CREATE DOMAIN city AS word; CREATE DOMAIN spot AS "
          "gis.geometry(Point, 4326); CREATE DOMAIN home AS spot; CREATE TABLE t (id serial PRIMARY KEY, "
          "cost price, town city, at home); INSERT INTO t (cost, town, at) VALUES (3, 'Ulm', "
          "'SRID=4326;POINT(9 48)')"),
      "");
  const auto table = open(L"t");
  qiroGeometryStorage storage{};
  ASSERT_TRUE(query<IGeometryStorage>(table));
  ASSERT_OK(query<IGeometryStorage>(table)->get_StorageKind(&storage));
  EXPECT_EQ(storage, qiroStoragePostGIS);
  EXPECT_EQ(valuesOf(table.get(), L"cost", where(L"cost = 3 AND town = 'Ulm'").get()), "3");
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  std::int32_t at = -1, length = 0;
  ASSERT_OK(table->get_Fields(fields.out()));
  ASSERT_OK(fields->FindField(L"town", &at));
  ASSERT_OK(fields->get_Field(at, field.out()));
  ASSERT_OK(field->get_Length(&length));
  // The length comes from varchar(12), two levels below the column's own type.
  EXPECT_EQ(length, 12);
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"town", Variant(L"Bonn")));
  ASSERT_OK(row->Store());
  // This second Store changes the row that the first one inserted. Its id is 2, as the set-up's
  // row took 1, and its cost was never set, so it holds the domain's default 7.
  ASSERT_OK(setValue(row.get(), L"town", Variant(L"Köln")));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT cost, town FROM t WHERE id = 2"), "7|Köln");
}

// Views, defaults, conditions and other programs agree with what callers read and write.
TEST_F(ColumnTypesOnServer, TimesAreThoseOfTheUsersZone) {
  ASSERT_EQ(
      ask("CREATE TABLE t (at timestamptz PRIMARY KEY, n int, plain timestamp DEFAULT now()); INSERT INTO "
          "t VALUES ('2024-07-05 12:00+09', 1); CREATE VIEW shown AS SELECT n, at::date AS day FROM t"),
      "");
  const auto table = open(L"t");
  EXPECT_EQ(valuesOf(open(L"shown").get(), L"n", where(L"day = date '2024-07-05'").get()), "1");
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(where(L"at = date '2024-07-05 12:00:00'").get(), VARIANT_FALSE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  // Dates count days from 30 December 1899, so 45478.5 is noon on 5 July 2024. The same moment
  // read in UTC would be 03:00, or 45478.125.
  EXPECT_EQ(valueOf(row.get(), L"at"), Variant::date(45478.5));
  ASSERT_OK(setValue(row.get(), L"n", Variant(2)));
  // The time is also the primary key, so a shift by the zone on its way back would miss the row or
  // move it. The last check would show either.
  ASSERT_OK(rows->UpdateRow(row.get()));
  ASSERT_OK(rows->Flush());
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"at", Variant::date(45479.5)));
  ASSERT_OK(setValue(row.get(), L"n", Variant(3)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT string_agg(n || ' ' || at, ', ' ORDER BY n) FROM t"),
            "2 2024-07-05 12:00:00+09, 3 2024-07-06 12:00:00+09");
}

// The operators that mind no letter case are in the extension's schema.
TEST_F(ColumnTypesOnServer, TextsWithoutLetterCaseAreFoundInAny) {
  ASSERT_EQ(
      ask("CREATE SCHEMA aside; CREATE EXTENSION citext SCHEMA aside; CREATE TABLE t (id serial PRIMARY KEY, "
          "name aside.citext); INSERT INTO t (name) VALUES ('Oak'), ('elm'), ('ASH'), (NULL); CREATE INDEX ON t "
          "(name)"),
      "");
  const auto table = open(L"t");
  // The ids are 1 Oak, 2 elm, 3 ASH and 4 NULL. With <> the NULL row drops out, while IS NOT
  // counts NULL as different and keeps it. BETWEEN 'a' AND 'F' finds elm and ASH only without
  // letter case: by character codes 'a' comes after 'F', and the range would be empty.
  for (const auto& [condition, ids] : std::initializer_list<std::pair<const wchar_t*, const char*>>{
           {L"name = 'oak'", "1"},
           {L"name <> 'OAK'", "2 3"},
           {L"'Elm' = name", "2"},
           {L"name IS NOT 'oak'", "2 3 4"},
           {L"name IN ('ELM', 'ash')", "2 3"},
           {L"name > 'B'", "1 2"},
           {L"name BETWEEN 'a' AND 'F'", "2 3"},
           {L"upper(name) = 'OAK' OR name LIKE 'as%'", "1 3"}})
    EXPECT_EQ(valuesOf(table.get(), L"id", where(condition).get()), ids) << narrow(condition);
}

TEST_F(ColumnTypesOnServer, AmountsAndServerNumbersAreNumbers) {
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, cost money, about oid); INSERT INTO t (cost, about) "
                "VALUES (1234.5, 4000000000)"),
            "");
  const auto table = open(L"t");
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  // PostgreSQL has no operator that compares money with a plain number, so this condition cannot
  // go to the server as it stands.
  ASSERT_OK(table->Update(where(L"cost > 1000 AND about = 4000000000").get(), VARIANT_FALSE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"cost").dblVal, 1234.5);
  // 4,000,000,000 is beyond a signed 32-bit integer, which ends at 2,147,483,647, so the number is
  // read as a double.
  EXPECT_EQ(valueOf(row.get(), L"about").dblVal, 4e9);
  ASSERT_OK(setValue(row.get(), L"cost", Variant(0.25)));
  ASSERT_OK(rows->UpdateRow(row.get()));
  ASSERT_OK(rows->Flush());
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"cost", Variant(7.5)));
  ASSERT_OK(setValue(row.get(), L"about", Variant(5)));
  ASSERT_OK(row->Store());
  // The cast to numeric drops the currency sign, whose form depends on the server's locale. The
  // two decimals of money remain, hence 7.50.
  EXPECT_EQ(ask("SELECT cost::numeric, about FROM t ORDER BY id"), "0.25|4000000000\n7.50|5");
}

// Tables of older programs say by rules what their shapes are like.
TEST_F(ColumnTypesOnServer, ShapesFollowRulesInPlaceOfATypeAndGetTheHeightsOfTheirColumn) {
  // The last argument, false, makes AddGeometryColumn keep a plain geometry type and state SRID,
  // type and dimension as CHECK constraints. PERFORM drops its result, so the answer stays empty.
  ASSERT_EQ(
      ask("SET client_min_messages = error; CREATE TABLE old (id serial PRIMARY KEY); DO $$ BEGIN PERFORM "
          "AddGeometryColumn('public', 'old', 'geom', 25832, 'POLYGON', 2, false); END $$; CREATE TABLE high (id "
          "serial PRIMARY KEY, geom geometry(GeometryZ, 25832)); CREATE TABLE many (id serial PRIMARY KEY, geom "
          "geometry(Geometry, 25832)); INSERT INTO many (geom) VALUES ('SRID=25832;GEOMETRYCOLLECTION(POINT(1 2), "
          "LINESTRING(3 4, 5 6))')"),
      "");
  ComPtr<IGeometryDef> definition;
  ComPtr<ISpatialReference> reference;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  std::int32_t code = 0;
  const auto old = open(L"old");
  ASSERT_OK(old->get_Fields(fields.out()));
  ASSERT_OK(fields->get_Field(1, field.out()));
  ASSERT_OK(field->get_GeometryDef(definition.out()));
  qiroGeometryType type = qiroGeometryAny;
  ASSERT_OK(definition->get_GeometryType(&type));
  ASSERT_OK(definition->get_SpatialReference(reference.out()));
  ASSERT_OK(reference->get_FactoryCode(&code));
  EXPECT_EQ(type, qiroGeometryPolygon);
  EXPECT_EQ(code, 25832);
  const auto put = [&](const ComPtr<ITable>& table, const Variant& shape) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"geom", shape));
    ASSERT_OK(row->Store());
  };
  // The envelope comes without a spatial reference, but the constraints take only polygons of SRID
  // 25832, so both must be supplied on the way to the server.
  put(old, Variant(static_cast<IUnknown*>(makeGeometry(Shape::envelope({0, 0, 1, 1}), nullptr).get())));
  EXPECT_EQ(ask("SELECT ST_AsEWKT(geom) LIKE 'SRID=25832;POLYGON%' FROM old"), "t");
  // The source shapes have no heights and the target column takes only shapes with Z, so heights
  // must be added, also to the parts inside the collection.
  EXPECT_OK(answer([&] { copyRows(*open(L"many"), *open(L"high"), {}); }));
  EXPECT_EQ(ask("SELECT ST_AsText(ST_Force2D(geom)), ST_NDims(geom) FROM high"),
            "GEOMETRYCOLLECTION(POINT(1 2),LINESTRING(3 4,5 6))|3");
}

TEST_F(ColumnTypesOnServer, RowsAreDeletedByKeysThatAreArrays) {
  ASSERT_EQ(ask("CREATE TABLE t (k int[] PRIMARY KEY, n int); INSERT INTO t VALUES ('{1,2}', 1), ('{3}', 2)"),
            "");
  // Only the whole array {1,2} names the row to delete; {3} must stay.
  ASSERT_OK(open(L"t")->DeleteSearchedRows(where(L"n = 1").get()));
  EXPECT_EQ(ask("SELECT k FROM t"), "{3}");
}

}  // namespace
}  // namespace qiro::test
