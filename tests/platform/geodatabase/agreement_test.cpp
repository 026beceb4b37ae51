// What a geodatabase remembers of its tables holds as long as the tables say the same: other programs change them.
#include <cstdlib>
#include <fstream>

#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/name.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Each test here builds the table "t" through the geodatabase, lets command-line programs or raw
// SQL change the file behind its back, and then checks what the geodatabase says of fields,
// domains, subtypes and rows. Mostly the workspace is closed before the change and opened after
// it, so that what it had noted of "t" meets a file that says something else. Other tests keep a
// table, a cursor or a row in hand across the change. Settings that the file still bears out have
// to survive, those that it contradicts have to give way, and what cannot be read or written has
// to fail with a message.
ComPtr<IDomain> codes(const wchar_t* name, int code, const wchar_t* words) {
  const auto domain = create<IDomain>(CLSID_CodedValueDomain);
  domain->put_Name(name), domain->put_FieldType(qiroFieldTypeInteger);
  query<ICodedValueDomain>(domain)->AddCode(Variant(code), words);
  return domain;
}

class Agreement : public Geodatabase {
 protected:
  // Points with whole numbers W, texts T, identifiers G, dates D and subtypes by S, and one row.
  ComPtr<ITable> makeTable() {
    // The default of W is 2 and the row gets 1 further down, so an answer of `told` shows which of
    // the two it took from where.
    const auto whole = makeField(L"W", qiroFieldTypeInteger);
    query<IFieldEdit>(whole)->putref_Domain(codes(L"Wholes", 1, L"one").get());
    query<IFieldEdit>(whole)->put_DefaultValue(Variant(2));
    const auto shape = shapeField(qiroGeometryPoint, 25832);
    const auto system = spatialReferenceOf(25832);
    ComPtr<IGeometryDef> definition;
    shape->get_GeometryDef(definition.out());
    // The tolerance has to be on the system before the definition takes it. `told` looks for
    // exactly this 0.5, which a double holds without rounding, to see whether the settings of the
    // system are still there.
    query<ISpatialReferenceTolerance>(system)->put_XYTolerance(0.5);
    query<IGeometryDefEdit>(definition)->putref_SpatialReference(system.get());
    // Tests below reach into rows and fields by number, so the order counts: OBJECTID 0, Shape 1,
    // W 2, T 3, G 4, D 5, S 6.
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shape, whole,
                    makeField(L"T", qiroFieldTypeString, 10), makeField(L"G", qiroFieldTypeGUID),
                    makeField(L"D", qiroFieldTypeDate), makeField(L"S", qiroFieldTypeSmallInteger)});
    ComPtr<IFeatureClass> made;
    ComPtr<IRow> row;
    EXPECT_OK(features->CreateFeatureClass(L"t", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    const auto subtypes = query<ISubtypes>(made);
    EXPECT_OK(subtypes->put_SubtypeFieldName(L"S"));
    EXPECT_OK(subtypes->AddSubtype(7, L"seven"));
    // 100,000 fits the 32 bits of W but not a column of 16 bits, which ends at 32,767. The case
    // that turns W into a smallint depends on it.
    EXPECT_OK(subtypes->put_DefaultValue(7, L"W", Variant(100'000)));
    // G and S get no value. That is why G reads "-" in the cases, and why a column computed as S +
    // 1 is empty too.
    EXPECT_OK(query<ITable>(made)->CreateRow(row.out()));
    EXPECT_OK(setValue(row.get(), L"Shape", pointAt(400000, 5600000)));
    EXPECT_OK(setValue(row.get(), L"W", Variant(1)));
    EXPECT_OK(setValue(row.get(), L"T", Variant(L"text")));
    EXPECT_OK(setValue(row.get(), L"D", Variant(L"2024-05-31 10:20:30")));
    EXPECT_OK(row->Store());
    return query<ITable>(made);
  }
  ComPtr<ITable> open(const wchar_t* name = L"t") {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
  // A line of a shell, where `sql` runs statements by a program that knows the functions of GeoPackages, `as` those that it
  // has itself, and `plain` those that need none. $F is the file, $A has an area.
  void elsewhere(const std::string& line) {
    const std::string areas = (folder.path() / "areas.csv").string();
    // The stream is a temporary: it is flushed and closed at the end of this statement, before the
    // shell reads the file.
    std::ofstream(areas) << "W,WKT\n1,\"POLYGON ((0 0,0 9,9 9,0 0))\"\n";
    // $how stays without quotes so that the shell splits it into "-dialect" and its value.
    // Statements run one by one, each in an ogrinfo of its own, and the first that fails ends the
    // line, so later ones do not work on a half-changed file. File names stand in single quotes
    // and may not contain one.
    const std::string command =
        "F='" + file() + "'; A='" + areas +
        "'; each() { how=$1; shift; for s; do ogrinfo -q $how \"$F\" -sql \"$s\" || exit; done; };"
        "sql() { each '-dialect SQLITE' \"$@\"; }; as() { each '-dialect OGRSQL' \"$@\"; };"
        "plain() { sqlite3 \"$F\" \"$@\"; }; areas() { ogr2ogr -update -overwrite \"$F\" \"$A\" -nln t "
        "-lco GEOMETRY_NAME=Shape -oo GEOM_POSSIBLE_NAMES=WKT -oo AUTODETECT_TYPE=YES \"$@\"; };"
        "{ " +
        line + "; } 2>&1 | grep -i error";
    // The status of a pipe is that of its last command. grep gives 0 when some line of the output
    // has "error" in it, so anything but 0 is the good end.
    EXPECT_NE(std::system(command.c_str()), 0) << line;
  }

  // "type/length, with a domain, default 2: 1.75"; of shapes "kind, tolerance".
  static std::string told(ITable* table, const wchar_t* name) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<IDomain> domain;
    ComPtr<IGeometryDef> shape;
    Variant value;
    qiroFieldType type{};
    VARIANT_BOOL editable = VARIANT_FALSE;
    std::int32_t length = 0, at = -1;
    table->get_Fields(fields.out()), fields->FindField(name, &at), fields->get_Field(at, field.out());
    if (!field) return "none";
    field->get_Type(&type), field->get_Length(&length), field->get_Domain(domain.out());
    field->get_DefaultValue(value.out()), field->get_GeometryDef(shape.out()), field->get_Editable(&editable);
    // Without a geometry definition it is a plain field. The number in front is the value of
    // qiroFieldType: W as it is made gives 1, T gives 4, D gives 5 and G gives 10. A length is
    // told for texts alone, hence "4/10: text" for T but "1 domain default 2: 1" for W.
    if (!shape)
      return std::to_string(type) + (type == qiroFieldTypeString ? "/" + std::to_string(length) : "") +
             (domain ? " domain" : "") + (value.isEmpty() ? "" : " default " + narrow(value.text().view())) +
             (editable ? "" : " fixed") + ": " + valuesOf(table, name);
    qiroGeometryType kind{};
    ComPtr<ISpatialReference> system;
    double tolerance = 0;
    shape->get_GeometryType(&kind), shape->get_SpatialReference(system.out());
    query<ISpatialReferenceTolerance>(system)->get_XYTolerance(&tolerance);
    // Any other tolerance is left out, so "4" means polygons whose system has lost the 0.5, and
    // "4, 0.5" polygons that kept it.
    return std::to_string(kind) + (tolerance == 0.5 ? ", 0.5" : "");
  }
  // Opens the table anew for the question. An empty text means that the table has no subtypes any
  // more.
  std::string subtypes() {
    BString field;
    EXPECT_OK(query<ISubtypes>(open())->get_SubtypeFieldName(field.out()));
    return narrow(field.view());
  }
};

TEST_F(Agreement, FieldsAreWhatTheFileSays) {
  struct Case {
    const char* line;
    // Pairs of a field and what `told` has to answer for it. A case lists just the fields that its
    // change is about.
    std::vector<std::pair<const wchar_t*, const char*>> fields;
  };
  // "true" changes nothing and gives the state to compare with. Type and default follow the
  // column: a new INTEGER column holding 5000000000, too much for 32 bits, reads as type 3 and has
  // no default, and DEFAULT 5 replaces our 2. The domain stays with the name W even when the
  // column is made anew. In a renaming, the settings go along with the column, so T ends up with
  // the domain of W. The tolerance survives a new table in the same system, 25832, but not a
  // change to 4326.
  const Case cases[] = {
      {"true",
       {{L"W", "1 domain default 2: 1"}, {L"Shape", "1, 0.5"}, {L"G", "10: -"}, {L"T", "4/10: text"}}},
      {"plain VACUUM; sql 'ALTER TABLE t RENAME TO u' 'ALTER TABLE u RENAME TO t'",
       {{L"W", "1 domain default 2: 1"}, {L"Shape", "1, 0.5"}, {L"G", "10: -"}}},
      {"as 'ALTER TABLE t ALTER COLUMN W TYPE float'; sql 'UPDATE t SET W = 1.75'",
       {{L"W", "3 domain default 2: 1.75"}, {L"G", "10: -"}, {L"D", "5: 2024-05-31 10:20:30"}}},
      {"as 'ALTER TABLE t ALTER COLUMN W TYPE text'; sql \"UPDATE t SET W = 'A-1'\"",
       {{L"W", "4/2147483647 domain: A-1"}}},  // the file still names one
      {"sql 'ALTER TABLE t DROP COLUMN W' 'ALTER TABLE t ADD COLUMN W INTEGER' 'UPDATE t SET W = 5000000000'",
       {{L"W", "3 domain: 5000000000"}}},
      {"sql 'ALTER TABLE t DROP COLUMN W' 'ALTER TABLE t ADD COLUMN W SMALLINT DEFAULT 5'",
       {{L"W", "0 domain default 5: 5"}}},
      {"as 'ALTER TABLE t ALTER COLUMN T TYPE varchar(40)' 'ALTER TABLE t ALTER COLUMN D TYPE text'; "
       "sql \"UPDATE t SET D = 'noon'\"",
       {{L"T", "4/40: text"}, {L"D", "4/2147483647: noon"}}},
      {"as 'ALTER TABLE t ALTER COLUMN T TYPE text'", {{L"T", "4/2147483647: text"}}},
      {"sql 'ALTER TABLE t RENAME COLUMN W TO X' 'ALTER TABLE t RENAME COLUMN T TO W' "
       "'ALTER TABLE t RENAME COLUMN X TO T'",
       {{L"W", "4/10: text"}, {L"T", "1 domain default 2: 1"}}},
      {"sql 'ALTER TABLE t DROP COLUMN W' 'ALTER TABLE t ADD COLUMN W MEDIUMINT AS (S + 1)'",
       {{L"W", "1 domain fixed: -"}}},
      {"sql 'CREATE TABLE c AS SELECT OBJECTID, Shape, W + 0.75 AS W, D FROM t' 'DROP TABLE t' "
       "'ALTER TABLE c RENAME TO t'",
       {{L"W", "3 domain: 1.75"}, {L"D", "5: 2024-05-31 10:20:30"}}},
      {"areas -nlt POLYGON -a_srs EPSG:25832", {{L"Shape", "4, 0.5"}}},
      {"areas -nlt POLYGON -a_srs EPSG:4326", {{L"Shape", "4"}}},
      {"sql 'UPDATE gpkg_geometry_columns SET srs_id = 4326'", {{L"Shape", "1"}}},
  };
  for (const Case& each : cases) {
    makeTable();
    closeWorkspace();
    elsewhere(each.line);
    openWorkspace();
    const auto table = open();
    for (const auto& [field, is] : each.fields) EXPECT_EQ(told(table.get(), field), is) << each.line;
    // The next round makes "t" and "Wholes" again, so both have to go. The table comes first,
    // because its field W uses the domain.
    ASSERT_OK(query<IDataset>(table)->Delete());
    ASSERT_OK(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Wholes")) << each.line;
  }
}

// Subtypes hold as long as S can carry their codes: as float it still can, as text or when dropped
// it cannot. A default of a subtype that no longer fits its own column does not take the subtypes
// away.
TEST_F(Agreement, SubtypesNeedTheirField) {
  const std::pair<const char*, const char*> cases[] = {
      {"true", "S"},
      {"as 'ALTER TABLE t ALTER COLUMN S TYPE float'", "S"},
      {"as 'ALTER TABLE t ALTER COLUMN W TYPE smallint'", "S"},  // the rule's 100,000 has no room there
      {"as 'ALTER TABLE t ALTER COLUMN S TYPE text'", ""},
      {"sql 'ALTER TABLE t DROP COLUMN S'", ""}};
  for (const auto& [line, field] : cases) {
    makeTable();
    closeWorkspace();
    elsewhere(line);
    openWorkspace();
    EXPECT_EQ(subtypes(), field) << line;
    ASSERT_OK(query<IDataset>(open())->Delete());
  }
}

TEST_F(Agreement, ListsAndDomainsFollow) {
  makeTable();
  closeWorkspace();
  elsewhere("areas -nlt POLYGON -a_srs EPSG:25832");
  openWorkspace();
  // The kind is asked of the list of names, without opening "t", so the list itself has to notice
  // that the points have become polygons.
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  qiroGeometryType kind{};
  ASSERT_OK(workspace->get_DatasetNames(qiroDTFeatureClass, names.out()));
  ASSERT_OK(names->Next(name.out()));
  ASSERT_OK(query<IFeatureClassName>(name)->get_ShapeType(&kind));
  EXPECT_EQ(kind, qiroGeometryPolygon);
  closeWorkspace();
  elsewhere("sql 'DROP TABLE t'");
  openWorkspace();
  // The table that used the domain was dropped by another program. The use noted for it must not
  // keep the domain from being deleted.
  EXPECT_OK(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Wholes"));
  makeTable();
  closeWorkspace();
  elsewhere("sql 'ALTER TABLE t DROP COLUMN W'");
  openWorkspace();
  // Here the table is still there and just the column is gone, which has to free the domain as
  // well.
  EXPECT_OK(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Wholes"));
}

// SQLite puts anything into a column of whole numbers.
TEST_F(Agreement, CellsThatTheirColumnDoesNotTakeAreNeverChangedInSilence) {
  makeTable();
  closeWorkspace();
  elsewhere("sql 'UPDATE t SET W = 1.75'");
  openWorkspace();
  const auto table = open();
  // The field is still one of whole numbers, yet the cell is told as it stands in the file,
  // neither cut to 1 nor rounded to 2.
  EXPECT_EQ(told(table.get(), L"W"), "1 domain default 2: 1.75");

  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  // Only T is set. W came along in the same row, and writing the row back must leave its 1.75
  // alone.
  ASSERT_OK(setValue(row.get(), L"T", Variant(L"new")));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  cursor.reset();
  EXPECT_EQ(ask("SELECT W, T FROM t"), "1.75|new");

  // From here on the workspace and `table` stay open during the changes.
  elsewhere("sql \"UPDATE t SET W = 'A'\"");
  // Fetching the row succeeds although W holds a text. The error comes when the value of field 2
  // itself is asked for, so the other fields remain usable.
  ASSERT_OK(table->GetRow(1, row.out()));
  Variant value;
  EXPECT_EQ(row->get_Value(2, value.out()), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(pendingError(), "'W' cannot be read in row 1 of 't': 'A' is no number.");
  // A row with a cell that cannot be read can still be stored: T is written, and the 'A' in W
  // stays.
  ASSERT_OK(setValue(row.get(), L"T", Variant(L"newer")));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT W, T FROM t"), "A|newer");

  elsewhere("sql 'UPDATE t SET D = 1720000000'");
  ASSERT_OK(table->GetRow(1, row.out()));
  // Field 5 is D. A bare number in it is refused rather than taken for some moment in time.
  EXPECT_EQ(row->get_Value(5, value.out()), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(pendingError(), "'D' cannot be read in row 1 of 't': '1720000000' is no date.");
}

// Plays another program that brings a domain of its own, "uses", and a title for the column. The
// UPDATE has no WHERE, and the test expects a single row in gpkg_data_columns, that of W. Its
// constraint_name is NULL at first, so the new domain exists but no column names it yet.
constexpr const char* kDomainOfOthers =
    "INSERT INTO gpkg_data_column_constraints (constraint_name, constraint_type, value, description) VALUES "
    "('uses', 'enum', '1', 'wood'); UPDATE gpkg_data_columns SET title = 'Use', constraint_name = NULL";

// The domain of W: "uses: wood".
std::string domainOfW(ITable* table) {
  // Field 2 is W in the order of `makeTable`. The first code is enough, since the domains in these
  // tests have one each.
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IDomain> domain;
  BString name, words;
  table->get_Fields(fields.out()), fields->get_Field(2, field.out()), field->get_Domain(domain.out());
  if (!domain) return "none";
  domain->get_Name(name.out()), query<ICodedValueDomain>(domain)->get_Name(0, words.out());
  return narrow(name.view()) + ": " + narrow(words.view());
}

TEST_F(Agreement, DomainsThatTheFileNamesWin) {
  const auto table = makeTable();
  const auto edit = query<IClassSchemaEdit>(table);
  const auto domains = query<IWorkspaceDomains>(workspace);
  // Opens the table for each question, so the answer reflects the file at that moment and not an
  // object made before the change.
  const auto now = [&] { return domainOfW(open().get()); };
  const std::string name = "UPDATE gpkg_data_columns SET constraint_name = 'uses'",
                    named = "SELECT title, constraint_name FROM gpkg_data_columns";
  EXPECT_EQ(ask(kDomainOfOthers), "");
  EXPECT_EQ(now(), "Wholes: one");  // a row that names none says nothing
  EXPECT_EQ(ask(name), "");
  EXPECT_EQ(now(), "uses: wood");

  ASSERT_OK(edit->AlterFieldAliasName(L"W", L"Whole"));
  // The words of the domain change between two changes of the alias. The second must neither put
  // back "wood" nor replace the title and the constraint that the others gave.
  EXPECT_EQ(ask("UPDATE gpkg_data_column_constraints SET description = 'forest'"), "");
  ASSERT_OK(edit->AlterFieldAliasName(L"W", L"Wholes"));
  EXPECT_EQ(ask(named), "Use|uses");
  EXPECT_EQ(now(), "uses: forest");
  // A domain set through the geodatabase takes the place of theirs, also in the file, where its
  // name is written in small letters. The title "Use" stays. When the file names "uses" again
  // afterwards, that wins once more.
  ASSERT_OK(edit->AlterDomain(L"W", codes(L"Others", 1, L"uno").get()));
  EXPECT_EQ(now(), "Others: uno");
  EXPECT_EQ(ask(named), "Use|others");
  EXPECT_EQ(ask(name), "");
  EXPECT_EQ(now(), "uses: forest");
  // Taking the domain away counts for one that the file named as well, and the old "Wholes" does
  // not come back.
  ASSERT_OK(edit->AlterDomain(L"W", nullptr));
  EXPECT_EQ(now(), "none");

  // Ours may be called like one of theirs, and changes by itself.
  ASSERT_OK(domains->AddDomain(codes(L"uses", 1, L"tree").get()));
  EXPECT_EQ(ask(name), "");
  ASSERT_OK(domains->AlterDomain(codes(L"uses", 1, L"bush").get()));
  EXPECT_EQ(now(), "uses: forest");
  // One line of answer shows that our "uses" neither overwrote their row nor put a second one
  // beside it under the same name.
  EXPECT_EQ(ask("SELECT value, description FROM gpkg_data_column_constraints WHERE constraint_name = 'uses'"),
            "1|forest");
}

// No CREATE and no ALTER tells of it.
TEST_F(Agreement, WhoHoldsATableIsToldWhatARowOfAListSays) {
  const auto held = makeTable();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // The cursor is opened before the change and is used again after it, so the new kind must not
  // break a loop that is under way.
  ASSERT_OK(held->Update(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(ask("UPDATE gpkg_geometry_columns SET geometry_type_name = 'GEOMETRY'"), "");
  openWorkspace();  // as for each path that somebody names
  EXPECT_EQ(told(open().get(), L"Shape"), std::to_string(qiroGeometryAny) + ", 0.5");
  // `held` was opened before the change and still has to tell the new kind, just like a table
  // opened now.
  EXPECT_EQ(told(held.get(), L"Shape"), std::to_string(qiroGeometryAny) + ", 0.5");
  ASSERT_OK(setValue(row.get(), L"T", Variant(L"new")));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
  cursor.reset();
  EXPECT_EQ(ask("SELECT T FROM t"), "new");
}

// There is no column for plain shapes beside curves: who writes the first one makes it one for all kinds.
TEST_F(Agreement, ShapesKeepTheirKindInColumnsThatTakeCurves) {
  // Compare the test above: GEOMETRY alone makes the field one of any kind. Here a row in
  // gpkg_extensions says that the column takes curves, which explains the wide type, so the kind
  // that the geodatabase noted, points, goes on to hold.
  makeTable();
  closeWorkspace();
  EXPECT_EQ(
      ask("UPDATE gpkg_geometry_columns SET geometry_type_name = 'GEOMETRY'; INSERT INTO gpkg_extensions "
          "VALUES ('t', 'Shape', 'gpkg_geom_COMPOUNDCURVE', 'none', 'read-write')"),
      "");
  openWorkspace();
  EXPECT_EQ(told(open().get(), L"Shape"), std::to_string(qiroGeometryPoint) + ", 0.5");
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  // The list of names has to come to the same answer as the opened table.
  ASSERT_OK(workspace->get_DatasetNames(qiroDTFeatureClass, names.out()));
  ASSERT_OK(names->Next(name.out()));
  qiroGeometryType kind{};
  EXPECT_OK(query<IFeatureClassName>(name)->get_ShapeType(&kind));
  EXPECT_EQ(kind, qiroGeometryPoint);
}

// Who stands in a table has its spatial index, which finds rows by the key that they had.
TEST_F(Agreement, RowsAreFoundByPlaceUnderAnotherKeyWhileALoopStandsInTheTable) {
  const auto held = makeTable();
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  std::int32_t found = 0;
  // This cursor is kept until the end of the test, so a loop stands in the old table while ogr2ogr
  // replaces it by one whose key is called gid.
  ASSERT_OK(held->Search(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  elsewhere("areas -nlt POLYGON -a_srs EPSG:25832 -lco FID=gid");
  openWorkspace();
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  // The box meets the triangle from areas.csv, for example at (5, 8), and is far from the old
  // point at (400000, 5600000). The one row found can therefore only be the new one.
  box->PutCoords(1, 1, 20, 20);
  filter->putref_Geometry(query<IGeometry>(box).get());
  filter->put_SpatialRel(qiroSpatialRelIntersects);
  EXPECT_OK(open()->RowCount(filter.get(), &found));
  EXPECT_EQ(found, 1);
}

TEST_F(Agreement, WhoHoldsARowWritesIntoTheFieldThatHeMeans) {
  const auto table = makeTable();
  ComPtr<IRow> row, made;
  ASSERT_OK(table->GetRow(1, row.out()));
  // `row` is read and `made` is begun while W exists, and both are stored after it is gone.
  ASSERT_OK(table->CreateRow(made.out()));
  // Without W the columns behind it move up: T goes from 3 to 2 and G from 4 to 3. Writing by the
  // old numbers would put the text for T into G, and the empty G in the answer below shows that
  // this does not happen.
  elsewhere("sql 'ALTER TABLE t DROP COLUMN W'");
  ASSERT_OK(setValue(row.get(), L"T", Variant(L"new")));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT T, G, D FROM t"), "new||2024-05-31T10:20:30.000Z");
  // Setting the value still works, as the row keeps the fields that it was read with. The refusal
  // comes from Store.
  ASSERT_OK(setValue(row.get(), L"W", Variant(3)));
  EXPECT_EQ(row->Store(), E_FAIL);
  EXPECT_EQ(pendingError(), "The table 't' has no field 'W' any more.");
  // Nobody set a value in `made`, but W has a default of 2. The new row is refused as a whole, and
  // the count below shows that no part of it was left behind.
  EXPECT_EQ(made->Store(), E_FAIL);
  EXPECT_EQ(pendingError(), "The table 't' has no field 'W' any more.");
  EXPECT_EQ(ask("SELECT count(*) FROM t"), "1");
}

// Earlier releases knew less of a table, and their files get the columns for it with their next change.
TEST_F(Agreement, FilesOfEarlierReleasesKeepTheirSettings) {
  makeTable();
  closeWorkspace();
  // Takes columns out of the geodatabase's own tables to get a file as an earlier release would
  // have left it. The workspace is closed meanwhile and has to find out on opening that they are
  // missing.
  EXPECT_EQ(ask("ALTER TABLE qiro_references DROP COLUMN of_system; ALTER TABLE qiro_fields DROP COLUMN "
                "declared_default; ALTER TABLE qiro_fields DROP COLUMN knows_zone"),
            "");
  openWorkspace();
  const auto table = open();
  // Reading has to do without the missing columns: tolerance, domain and default are told as
  // before.
  EXPECT_EQ(told(table.get(), L"Shape"), "1, 0.5");
  EXPECT_EQ(told(table.get(), L"W"), "1 domain default 2: 1");
  const auto system = spatialReferenceOf(25833);
  query<ISpatialReferenceTolerance>(system)->put_XYTolerance(0.5);
  // This is the change that brings the columns back. The new system gets the same tolerance of
  // 0.5, so `told` gives the same answer, and the SELECT below could not even run if of_system
  // were still missing.
  ASSERT_OK(query<IDatasetSchemaEdit>(table)->AlterSpatialReference(system.get()));
  EXPECT_EQ(told(table.get(), L"Shape"), "1, 0.5");
  EXPECT_EQ(ask("SELECT of_system FROM qiro_references"), "25833");
  EXPECT_EQ(told(table.get(), L"D"), "5: 2024-05-31 10:20:30");
}

}  // namespace
}  // namespace qiro::test
