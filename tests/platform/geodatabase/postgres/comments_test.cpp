// What is known of tables here stands in their comments; who may change what others have made.
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Checks that aliases, domains, default values and metadata stay with their tables and fields, and
// that a user without rights changes nothing. The tests set these through the interfaces, then
// alter the database from outside by SQL, by a dump restored elsewhere or as another role, and
// read them again. Roles and databases belong to the whole server and not to the test's database,
// so their names are built from its name, and the tests drop them at their end.
class CommentsOnServer : public GeodatabaseOnServer {
 protected:
  // A missing field is recorded as a failure and gives null, so callers that use the result at
  // once need the field to exist.
  static ComPtr<IField> fieldOf(ITable* table, const wchar_t* name) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    std::int32_t at = -1;
    EXPECT_OK(table->get_Fields(fields.out()));
    EXPECT_OK(fields->FindField(name, &at));
    EXPECT_GE(at, 0) << narrow(name);
    if (at >= 0) check(fields->get_Field(at, field.out()));
    return field;
  }
  // The text is copied out, since the BString it is viewed in ends with this function.
  static std::wstring aliasOf(ITable* table, const wchar_t* name) {
    BString alias;
    EXPECT_OK(fieldOf(table, name)->get_AliasName(alias.out()));
    return std::wstring(alias.view());
  }
  ComPtr<IDomain> addDomain(const wchar_t* name) {
    const auto domain = create<IDomain>(CLSID_CodedValueDomain);
    EXPECT_OK(domain->put_Name(name));
    EXPECT_OK(domain->put_FieldType(qiroFieldTypeString));
    EXPECT_OK(query<IWorkspaceDomains>(workspace)->AddDomain(domain.get()));
    return domain;
  }
};

// Others rename fields, make new ones of the old names, and restore a part of the database elsewhere.
TEST_F(CommentsOnServer, AliasesDomainsAndDefaultsStayWithTheirFields) {
  const auto points = createPoints(L"points", 2);
  const auto domain = addDomain(L"Kinds");
  createPoints(L"others", 1);
  const auto edit = query<IClassSchemaEdit>(points);
  ASSERT_OK(edit->AlterAliasName(L"Places"));
  // The quotes and the line break must survive being written into an SQL comment and read back.
  ASSERT_OK(edit->AlterFieldAliasName(L"NAME", L"The 'name'\nof it"));
  ASSERT_OK(edit->AlterDomain(L"NAME", domain.get()));
  ASSERT_OK(edit->AlterDefaultValue(L"NUM", Variant(7)));
  const auto store = store::openServerGeodatabase(loginOf(*onServer->connection())).store;
  store->putMetadata(L"points", L"<of>points</of>");
  store->putMetadata(L"others", L"<of>others</of>");
  // Everything set so far was set under the old name and has to move along to places.
  store->rename(L"points", qiroDTTable, L"places");
  const std::string reader = onServer->name() + "_reader", copy = onServer->name() + "_copy";
  // PostgreSQL ties a column's comment to the column's number, not its name. So the alias goes on
  // with title, and the new NAME starts with none.
  ASSERT_EQ(ask("ALTER TABLE places RENAME \"NAME\" TO title; ALTER TABLE "
                "places ADD \"NAME\" text; CREATE ROLE " +
                reader + "; GRANT pg_read_all_data TO " + reader),
            "");
  // CREATE DATABASE cannot run in a transaction block, which several statements sent as one text
  // would form. template0 is the pristine template, so the restored objects meet none that were
  // added to template1.
  ASSERT_EQ(ask("CREATE DATABASE " + copy + " TEMPLATE template0"), "");
  Variant host;
  const auto connection = onServer->connection();
  ASSERT_OK(connection->GetProperty(L"SERVER", host.out()));
  const std::string where = " -h " + narrow(host.text().view()) + " -U qiro ";
  // The dump is made with the rights of a role that may only read, and leaves out the table
  // others. ON_ERROR_STOP makes psql fail at the first statement that cannot be restored.
  ASSERT_EQ(std::system(("pg_dump" + where + "--role=" + reader + " -T others " + onServer->name() +
                         " | psql" + where + "-q -v ON_ERROR_STOP=1 " + copy + " >/dev/null")
                            .c_str()),
            0);
  connection->SetProperty(L"DATABASE", Variant(fromUtf8(copy).c_str()));
  ComPtr<IWorkspace> restored;
  ASSERT_OK(factory->Open(connection.get(), 0, restored.out()));
  // The same must hold in the original and in the restored copy.
  for (const auto& each : {features, query<IFeatureWorkspace>(restored)}) {
    ComPtr<ITable> places;
    BString alias;
    ASSERT_OK(each->OpenTable(L"places", places.out()));
    ASSERT_OK(query<IObjectClass>(places)->get_AliasName(alias.out()));
    EXPECT_EQ(alias.view(), L"Places");
    EXPECT_EQ(aliasOf(places.get(), L"title"), L"The 'name'\nof it");
    // A field without an alias answers with its own name.
    EXPECT_EQ(aliasOf(places.get(), L"NAME"), L"NAME");
    ComPtr<IDomain> own, none;
    ASSERT_OK(fieldOf(places.get(), L"title")->get_Domain(own.out()));
    EXPECT_TRUE(own);
    fieldOf(places.get(), L"NAME")->get_Domain(none.out());
    EXPECT_FALSE(none);
    Variant value;
    ASSERT_OK(fieldOf(places.get(), L"NUM")->get_DefaultValue(value.out()));
    EXPECT_EQ(value.integer(), 7);
  }
  // The domain is still used by the renamed field title, so it cannot be deleted, even when asked
  // for in other letter case.
  EXPECT_LT(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"kinds"), 0);
  const auto storeOfCopy = store::openServerGeodatabase(loginOf(*connection)).store;
  EXPECT_EQ(storeOfCopy->metadata(L"places"), L"<of>points</of>");
  EXPECT_EQ(store->metadata(L"places"), L"<of>points</of>");
  restored.reset();
  // FORCE ends sessions still open on the copy, which would otherwise prevent the drop.
  ask("DROP DATABASE " + copy + " WITH (FORCE)");
  ask("DROP OWNED BY " + reader + "; DROP ROLE " + reader);
}

TEST_F(CommentsOnServer, SpoiledOnesAreOnlyComments) {
  createPoints(L"points", 2);
  // The table's comment breaks off in the middle of its JSON, and opening must still succeed. The
  // column's comment has a line by somebody else before the one that is read here.
  ASSERT_EQ(
      ask("COMMENT ON TABLE points IS 'qiro: {\"alias\":'; COMMENT ON COLUMN points.\"NAME\" IS E'mine\\nqiro: "
          "{\"alias\":\"Theirs\"}'"),
      "");
  ComPtr<ITable> points;
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  EXPECT_EQ(aliasOf(points.get(), L"NAME"), L"Theirs");
  // An alias equal to the field's name is no alias, so the line for it goes, and the other line,
  // mine, stays as it was.
  ASSERT_OK(query<IClassSchemaEdit>(points)->AlterFieldAliasName(L"NAME", L"NAME"));
  EXPECT_EQ(ask("SELECT col_description('points'::regclass, attnum) FROM pg_attribute WHERE attrelid = "
                "'points'::regclass AND attname = 'NAME'"),
            "mine");
}

TEST_F(CommentsOnServer, WhoMayOnlyReadIsToldThatHeChangesNothing) {
  createPoints(L"points", 1);
  addDomain(L"Kinds");
  ComPtr<IFeatureDataset> dataset;
  ASSERT_OK(features->CreateFeatureDataset(L"roads", spatialReferenceOf(4326).get(), dataset.out()));
  const std::string reader = onServer->name() + "_reader";
  ASSERT_EQ(ask("CREATE ROLE " + reader + " LOGIN PASSWORD 'secret'; GRANT SELECT ON points TO " + reader),
            "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"USER", Variant(fromUtf8(reader).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"secret"));
  {
    // Both references end with this block, before the role they were opened with is dropped.
    ComPtr<IWorkspace> opened;
    ComPtr<IFeatureDataset> seen;
    ASSERT_OK(factory->Open(connection.get(), 0, opened.out()));
    EXPECT_LT(query<IWorkspaceDomains>(opened)->DeleteDomain(L"Kinds"), 0);
    ASSERT_OK(query<IFeatureWorkspace>(opened)->OpenFeatureDataset(L"roads", seen.out()));
    EXPECT_LT(query<IDataset>(seen)->Rename(L"streets"), 0);
  }
  // Asked with the fixture's own login: one domain and the old name roads are still there.
  EXPECT_EQ(
      ask("SELECT (SELECT count(*) FROM qiro_catalog.domains), name FROM qiro_catalog.feature_datasets"),
      "1|roads");
  // A role that still holds rights, here SELECT on points, cannot be dropped, so DROP OWNED takes
  // them away first.
  ask("DROP OWNED BY " + reader + "; DROP ROLE " + reader);
}

}  // namespace
}  // namespace qiro::test
