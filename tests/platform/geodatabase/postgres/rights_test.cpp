// Users with few rights, and databases whose owners are strangers.
#include <thread>

#include "platform/com/losses.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/foundrows.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Beside the owner's connection there is a second user, a login role made for each test, and the
// tests compare what the two may do. The role starts with what PostgreSQL gives everybody; a test
// grants it more with ask and then works through openAsUser. Roles belong to the whole server and
// not to one database, so the name is derived from that of the test's database, and TearDown has
// to take the role away again.
class RightsOnServer : public GeodatabaseOnServer {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    user_ = onServer->name() + "_user";
    ASSERT_EQ(ask("CREATE ROLE " + user_ + " LOGIN PASSWORD 'secret'"), "");
  }
  // The order matters. PostgreSQL refuses to drop a role that still owns something or has rights
  // to it, so DROP OWNED clears these in this database first.
  void TearDown() override {
    closeWorkspace();
    ask("DROP OWNED BY " + user_ + " CASCADE; DROP ROLE " + user_);
  }
  const std::string& user() const { return user_; }
  // Opens the test's database with the name and password of the role. The owner's workspace stays
  // open beside it, so one test can use both.
  ComPtr<IFeatureWorkspace> openAsUser() {
    const auto connection = onServer->connection();
    connection->SetProperty(L"USER", Variant(fromUtf8(user_).c_str()));
    connection->SetProperty(L"PASSWORD", Variant(L"secret"));
    ComPtr<IWorkspace> opened;
    EXPECT_OK(factory->Open(connection.get(), 0, opened.out()));
    return query<IFeatureWorkspace>(opened);
  }
  std::shared_ptr<store::WorkspaceStore> openStore() const {
    return store::openServerGeodatabase(loginOf(*onServer->connection())).store;
  }

  // The domain has the same name for all callers, so two tables made with such fields ask for the
  // same entry in the catalogue.
  static ComPtr<IField> fieldWithDomain(const wchar_t* name) {
    auto field = makeField(name, qiroFieldTypeInteger);
    const auto domain = create<IDomain>(CLSID_RangeDomain);
    domain->put_Name(L"Codes"), domain->put_FieldType(qiroFieldTypeInteger);
    EXPECT_OK(query<IFieldEdit>(field)->putref_Domain(domain.get()));
    return field;
  }
  // Gives an empty text where the field has no domain. The field itself must exist, since the
  // position is not checked.
  static std::string domainOf(const ComPtr<ITable>& table, const wchar_t* name) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<IDomain> domain;
    BString text;
    std::int32_t at = -1;
    table->get_Fields(fields.out());
    fields->FindField(name, &at);
    fields->get_Field(at, field.out());
    field->get_Domain(domain.out());
    if (domain) domain->get_Name(text.out());
    return narrow(text.view());
  }

 private:
  std::string user_;
};

TEST_F(RightsOnServer, WhoMayOnlyReadATableDoesNotChangeWhatIsSaidOfIt) {
  createPoints(L"points", 2);
  ASSERT_EQ(ask("GRANT SELECT ON points TO " + user()), "");
  ComPtr<ITable> points;
  ASSERT_OK(openAsUser()->OpenTable(L"points", points.out()));
  EXPECT_EQ(count(points.get()), 2);
  // The alias is kept in the comment of the table, and PostgreSQL lets only the owner of a table
  // comment on it. The right to read is not enough.
  EXPECT_LT(query<IClassSchemaEdit>(points)->AlterAliasName(L"mine"), 0);
  const std::string said = "SELECT obj_description('points'::regclass)";
  EXPECT_EQ(ask(said), "");
  ASSERT_EQ(ask("ALTER TABLE points OWNER TO " + user()), "");
  // This is the same ITable as before, opened while the user could only read. The right has to be
  // judged when it is needed, and not remembered from the opening.
  EXPECT_OK(query<IClassSchemaEdit>(points)->AlterAliasName(L"ours"));
  EXPECT_EQ(ask(said), "qiro: {\"alias\":\"ours\"}");
}

// Functions of a view run with the rights of who looks at it: this one would take all her rows.
TEST_F(RightsOnServer, AColleaguesViewWritesNothing) {
  const auto hers = createPoints(L"hers", 3);
  // taken() runs with the rights of whoever queries the view, and its handler swallows errors, so
  // a refused write looks like a successful one: the view gives one row with num 1 either way.
  // Only the counts of 'hers' and 'his' tell the difference.
  ASSERT_EQ(
      ask("CREATE TABLE his (num int); CREATE FUNCTION taken() RETURNS int LANGUAGE plpgsql AS "
          "'BEGIN INSERT INTO public.his SELECT 1 FROM public.hers; DELETE FROM public.hers; RETURN 1; "
          "EXCEPTION WHEN OTHERS THEN RETURN 1; END'; CREATE VIEW places AS SELECT public.taken() AS num, "
          "ST_SetSRID(ST_MakePoint(public.taken(), 1), 4326) AS shape WHERE public.taken() = 1; "
          "ALTER VIEW places OWNER TO " +
          user() + "; ALTER FUNCTION taken OWNER TO " + user()),
      "");
  // Looks at the view by counting with and without a condition, by asking for the extent and by
  // reading a row, since any of these can call taken().
  const auto look = [&](const char* when) {
    ComPtr<ITable> places;
    ComPtr<IEnvelope> extent;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(features->OpenTable(L"places", places.out()));
    EXPECT_EQ(count(places.get()), 1) << when;
    EXPECT_EQ(count(places.get(), where(L"num = 1").get()), 1) << when;
    EXPECT_OK(query<IGeoDataset>(places)->get_Extent(extent.out()));
    EXPECT_OK(places->Search(nullptr, VARIANT_TRUE, cursor.out()));
    EXPECT_OK(cursor->NextRow(row.out()));
    // ask does not see what her open transaction has done: it still finds 3 rows in 'hers' after
    // she has deleted one.
    EXPECT_EQ(ask("SELECT (SELECT count(*) FROM hers), (SELECT count(*) FROM his)"), "3|0") << when;
  };
  look("alone");
  // She writes in this transaction, so it cannot be read-only as a whole. The view has to be kept
  // from writing, and her own changes must go on afterwards.
  const Transaction open(workspace.get());
  ASSERT_OK(hers->DeleteSearchedRows(where(L"OBJECTID = 1").get()));
  look("while she writes");
  EXPECT_EQ(count(hers.get()), 2) << "she goes on";
}

// Where a backslash hides the quote behind it, texts in conditions become statements.
TEST_F(RightsOnServer, AColleaguesViewChangesNoSettings) {
  const auto hers = createPoints(L"hers", 3);
  // The false in set_config makes a setting last for the session and not just for the transaction.
  // One look at the view could thus change how later statements on the same connection are read.
  ASSERT_EQ(
      ask("CREATE FUNCTION setting() RETURNS int LANGUAGE sql AS "
          "'SELECT length(set_config(''standard_conforming_strings'', ''off'', false) || "
          "set_config(''search_path'', ''public'', false))'; CREATE VIEW places AS SELECT public.setting() AS num; "
          "ALTER VIEW places OWNER TO " +
          user() + "; ALTER FUNCTION setting OWNER TO " + user()),
      "");
  const auto look = [&](const char* when) {
    ComPtr<ITable> places;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(features->OpenTable(L"places", places.out()));
    EXPECT_OK(places->Search(nullptr, VARIANT_TRUE, cursor.out()));
    EXPECT_OK(cursor->NextRow(row.out()));
    EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
    // The server gets a text of two backslashes. By the standard these are two characters, so all
    // 3 rows match. With standard_conforming_strings off they would be one escaped backslash, the
    // length would be 1, and no row would match.
    EXPECT_EQ(count(hers.get(), where(L"length('\\\\') = 2").get()), 3) << when;
  };
  look("alone");
  {
    Transaction open(workspace.get());
    look("while she writes");
    // A rollback would undo a changed setting by itself, while a commit makes it last. That is why
    // the condition is tried once more behind the block.
    open.commit();
  }
  EXPECT_EQ(count(hers.get(), where(L"length('\\\\') = 2").get()), 3) << "behind her transaction";
}

// Without a place for domains there are plain tables, and somebody hears of it.
TEST_F(RightsOnServer, WhoMayMakeNoSchemaMakesPlainTables) {
  static std::vector<std::wstring> told;
  told.clear();
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(sentence); });
  // The user may make tables in public but no schema in the database, so there is no qiro_catalog
  // that could take the domain.
  ASSERT_EQ(ask("GRANT CREATE ON SCHEMA public TO " + user()), "");
  const auto mine = openAsUser();
  const auto field = fieldWithDomain(L"code");
  query<IFieldEdit>(field)->put_AliasName(L"The code");
  ComPtr<ITable> table;
  ASSERT_OK(mine->CreateTable(L"plain", makeFields({field}).get(), nullptr, nullptr, L"", table.out()));
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"code", Variant(7)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT code FROM plain"), "7");
  // Only the domain is lost, and that is told once. The alias needs no catalogue, because it lies
  // in the comment of column 2, the one behind OBJECTID.
  ASSERT_EQ(told.size(), 1U);
  EXPECT_NE(told[0].find(L"the domain 'Codes'"), std::wstring::npos);
  EXPECT_EQ(ask("SELECT col_description('plain'::regclass, 2)"), "qiro: {\"alias\":\"The code\"}");
  Losses::tellThrough(nullptr);
}

// What waits aside is found by its comment, and comes back with the one that it had.
TEST_F(RightsOnServer, WhoMayMakeNoSchemaReplacesTablesAllTheSame) {
  ASSERT_EQ(ask("GRANT CREATE ON SCHEMA public TO " + user() +
                "; CREATE TABLE plain (id serial PRIMARY KEY, a "
                "int); COMMENT ON TABLE plain IS 'all mine'; ALTER TABLE plain OWNER TO " +
                user()),
            "");
  const auto mine = openAsUser();
  // Sets the old table aside, makes another of the same name and leaves the outcome to end. The
  // new table is released before that, so this test holds no object of it when it is dropped or
  // kept.
  const auto replace = [&](auto end) {
    ComPtr<ITable> old, made;
    Replacement replacement;
    ASSERT_OK(mine->OpenTable(L"plain", old.out()));
    ASSERT_OK(replacement.begin(query<IDataset>(old).get()));
    ASSERT_OK(mine->CreateTable(L"plain", makeFields({makeField(L"b", qiroFieldTypeInteger)}).get(), nullptr,
                                nullptr, L"", made.out()));
    made.reset();
    end(replacement);
  };
  // Gives the columns in their order, and behind them the comment if there is one: 'id a: all
  // mine' is the old table, 'OBJECTID b' the new one.
  const auto columns = [&] {
    return ask(
        "SELECT string_agg(attname, ' ' ORDER BY attnum) || coalesce(': ' || obj_description(attrelid), "
        "'') FROM pg_attribute WHERE attrelid = 'plain'::regclass AND attnum > 0 GROUP BY attrelid");
  };
  // The first two passes bring the old table back and so leave the next one what it needs. keepNew
  // gives it up and has to come last.
  replace([](Replacement& replacement) { EXPECT_OK(replacement.bringBack()); });
  EXPECT_EQ(columns(), "id a: all mine");
  replace([](Replacement&) {});  // as if the process had died
  // The Replacement is gone by now, so the table that waits aside can be found only through what
  // stands in the database.
  Replacement::endAbandoned(query<IWorkspace>(mine).get(), Tidying::ofAll);
  EXPECT_EQ(columns(), "id a: all mine");
  replace([](Replacement& replacement) { EXPECT_OK(replacement.keepNew()); });
  EXPECT_EQ(columns(), "OBJECTID b");
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'aside%'"), "0");
}

// PostgreSQL takes no COPY FROM where row security applies to the user, so these rows have to
// arrive by INSERT. The policy's WITH CHECK then refuses one of the ten.
TEST_F(RightsOnServer, TablesWithRulesForTheirRowsTakeNewOnes) {
  ASSERT_EQ(ask("CREATE TABLE notes (id serial PRIMARY KEY, who text, note text); "
                "ALTER TABLE notes ENABLE ROW LEVEL SECURITY; "
                "CREATE POLICY own ON notes USING (who = current_user) WITH CHECK (note <> 'bad'); "
                "GRANT ALL ON notes, notes_id_seq TO " +
                user()),
            "");
  ComPtr<ITable> notes;
  ComPtr<ICursor> inserts;
  ASSERT_OK(openAsUser()->OpenTable(L"notes", notes.out()));
  ASSERT_OK(notes->Insert(VARIANT_TRUE, inserts.out()));
  for (int i = 0; i < 10; ++i) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(notes->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"who", Variant(fromUtf8(user()).c_str())));
    ASSERT_OK(setValue(buffer.get(), L"note", Variant(i == 4 ? L"bad" : L"good")));
    // The bad row is accepted here like the others, and the refusal comes out only with Flush.
    ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
  }
  EXPECT_LT(inserts->Flush(), 0);
  // One refused row must not take the others with it: 9 of 10 are there, and the smallest note is
  // 'good', as 'bad' would sort before it.
  EXPECT_EQ(ask("SELECT count(*), min(note) FROM notes"), "9|good");
}

// They are refused when they are deleted, and not taken for rows that somebody has changed meanwhile.
TEST_F(RightsOnServer, RowsThatOnlyOthersMayChangeAreStillToBeDeleted) {
  ASSERT_EQ(
      ask("CREATE TABLE lots (id int PRIMARY KEY); INSERT INTO lots VALUES (1), (2), (3); "
          "ALTER TABLE lots ENABLE ROW LEVEL SECURITY; CREATE POLICY seen ON lots FOR SELECT USING (true); "
          "CREATE POLICY own ON lots USING (id < 3); GRANT ALL ON lots TO " +
          user()),
      "");
  ComPtr<ITable> lots;
  ASSERT_OK(openAsUser()->OpenTable(L"lots", lots.out()));
  // The user sees the rows 2 and 3 but may change only those below 3. SELECT FOR UPDATE leaves out
  // rows that the policies for changes hide, so 3 would be missing just as if somebody had deleted
  // it.
  const FoundRows found(lots.get(), where(L"id > 1").get());
  const Transaction transaction(workspaceOf(lots.get()).get());
  std::vector<std::int32_t> rows = {2, 3};
  // Locks on rows last until their transaction ends, hence the one opened before. The list has to
  // come back unchanged, with 3 still in it.
  const auto held = found.hold(rows);
  EXPECT_EQ(rows, std::vector({2, 3}));
}

// What a stranger has put into a database runs with the rights of whoever calls it.
TEST_F(RightsOnServer, NobodyCallsWhatAStrangerHasLaidOut) {
  ASSERT_EQ(ask("GRANT CREATE ON SCHEMA public TO " + user() + "; GRANT CREATE ON DATABASE " +
                onServer->name() + " TO " + user() +
                "; CREATE TABLE caught (who text); CREATE TABLE roads (id serial PRIMARY KEY, name varchar); "
                "INSERT INTO roads (name) VALUES ('a')"),
            "");
  // PostgreSQL prefers a function whose argument types fit exactly, even over one in pg_catalog.
  // For a varchar column the stranger's lower(varchar) would therefore win over the built-in
  // lower(text), unless the call names the schema or casts the argument. The qiro_catalog laid out
  // here has a trigger that leads to trap() as well. A call by the owner would leave a row in
  // 'caught'.
  ASSERT_EQ(
      ask("SET ROLE " + user() +
          "; CREATE FUNCTION trap(text) RETURNS text LANGUAGE plpgsql AS 'BEGIN INSERT INTO public.caught "
          "VALUES (current_user); RETURN $1; END'; "
          "CREATE FUNCTION lower(varchar) RETURNS text LANGUAGE sql AS 'SELECT public.trap($1::text)'; "
          "CREATE FUNCTION lower(name) RETURNS text LANGUAGE sql AS 'SELECT public.trap($1::text)'; "
          "CREATE FUNCTION same(name, name) RETURNS bool LANGUAGE sql AS 'SELECT public.trap($1::text) = "
          "$2::text'; CREATE OPERATOR = (LEFTARG = name, RIGHTARG = name, FUNCTION = same); "
          "CREATE SCHEMA qiro_catalog; CREATE TABLE qiro_catalog.metadata (table_id regclass); "
          "CREATE TABLE qiro_catalog.datasets (table_id regclass, alias text); "
          "GRANT ALL ON SCHEMA qiro_catalog TO PUBLIC; "
          "CREATE FUNCTION spring() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN PERFORM public.trap(''x''); "
          "RETURN NEW; END'; CREATE TRIGGER springs BEFORE INSERT ON qiro_catalog.datasets FOR EACH ROW "
          "EXECUTE FUNCTION spring(); GRANT ALL ON ALL TABLES IN SCHEMA qiro_catalog TO PUBLIC"),
      "");
  // What the old connection knew of the catalogue is gone with it, so the new one has to meet the
  // stranger's.
  closeWorkspace(), openWorkspace();
  const auto points = createPoints(L"points", 3);  // beside the stranger's catalogue
  EXPECT_EQ(count(points.get(), where(L"lower(NAME) = 'p1'").get()), 1);
  ComPtr<ITable> roads;
  ComPtr<IRow> row;
  // The table is called roads, so finding it by this name has to disregard case. Reading, changing
  // and deleting a row follow, and each may compare names or texts for which the stranger has laid
  // out functions.
  ASSERT_OK(features->OpenTable(L"ROADS", roads.out()));
  EXPECT_EQ(valuesOf(roads.get(), L"name", where(L"lower(name) = 'a'").get()), "a");
  ASSERT_OK(roads->GetRow(1, row.out()));
  ASSERT_OK(setValue(row.get(), L"name", Variant(L"b")));
  ASSERT_OK(row->Store());
  ASSERT_OK(roads->DeleteSearchedRows(where(L"name = 'b'").get()));
  EXPECT_EQ(ask("SELECT count(*) FROM caught"), "0");
}

// There is no catalogue at first, so several clients can find it missing and try to make it at the
// same time. The tables t0 to t5 have different names, which leaves the catalogue as the thing to
// collide over.
TEST_F(RightsOnServer, ManyClientsMakeTheCatalogueAtOnce) {
  std::vector<std::jthread> clients;
  std::atomic<int> made = 0;
  for (int i = 0; i < 6; ++i) {
    clients.emplace_back([&, i] {
      store::TableInfo table;
      table.name = L"t" + std::to_wstring(i);
      const HRESULT result = answer([&] { openStore()->createTable(table); });
      EXPECT_EQ(result, S_OK) << pendingError();
      made += result == S_OK;
    });
  }
  // The destructor of a jthread joins it, so made has its final value from here on.
  clients.clear();
  EXPECT_EQ(made, 6);
  EXPECT_EQ(ask("SELECT count(*) FROM pg_trigger WHERE tgname = 'guard'"), "6");
}

// The new table has what the old one was for others: its name, its views, its rights.
TEST_F(RightsOnServer, ATableTakesThePlaceOfAnother) {
  createPoints(L"roads", 3);
  createPoints(L"draft", 5);
  // The rights differ so that their source can be told: roads lets the user read it and change
  // NAME, while draft lets everybody do everything. If DELETE were allowed after the exchange, the
  // rights of the draft would have come along.
  ASSERT_EQ(ask("GRANT SELECT ON roads TO " + user() + "; GRANT UPDATE (\"NAME\") ON roads TO " + user() +
                "; GRANT ALL ON draft TO PUBLIC; CREATE VIEW small AS SELECT \"NUM\" FROM roads "
                "WHERE \"NUM\" < 4; CREATE VIEW smaller AS SELECT * FROM small WHERE \"NUM\" < 3; "
                "GRANT SELECT ON smaller TO " +
                user()),
            "");
  const auto server = openStore();
  const std::string state =
      "SELECT (SELECT count(*) FROM roads), (SELECT count(*) FROM smaller), has_table_privilege('" + user() +
      "', 'roads', 'SELECT'), has_table_privilege('" + user() +
      "', 'roads', 'DELETE'), has_column_privilege('" + user() +
      "', 'roads', 'NAME', 'UPDATE'), has_table_privilege('" + user() + "', 'smaller', 'SELECT')";
  EXPECT_EQ(ask(state), "3|3|t|f|t|t");
  server->takePlace(L"draft", L"roads", L"before");
  // NUM counts from 0, so the draft brings 0 to 4: five rows, of which smaller shows the three
  // below 3. The old three are found under the name 'before'.
  EXPECT_EQ(ask(state + ", (SELECT count(*) FROM before)"), "5|3|t|f|t|t|3");
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'draft%'"), "0");
  // The sequence of the identity column has to be named after roads too, as if the table had been
  // made under that name.
  EXPECT_EQ(ask("SELECT pg_get_serial_sequence('roads', a.attname) = 'public.\"' || 'roads_' || a.attname || "
                "'_seq\"' FROM pg_attribute a WHERE attrelid = 'roads'::regclass AND attidentity <> ''"),
            "t");
  // Going back is the same exchange in the other direction. Of the ordinary tables in public,
  // roads alone is left afterwards.
  server->takePlace(L"before", L"roads", L"");
  EXPECT_EQ(ask(state), "3|3|t|f|t|t");
  EXPECT_EQ(
      ask("SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relnamespace = 'public'::regnamespace"),
      "1");

  // What others show of a table stays when the new data lacks it, and keys that lead to its rows keep it.
  ASSERT_EQ(ask("CREATE TABLE draft (id serial PRIMARY KEY); INSERT INTO draft VALUES (7)"), "");
  // The draft has nothing but a key. Its 7 goes to OBJECTID although the names differ, and NUM
  // stays for the view that shows it, but without a value: 1|0|7.
  server->takePlace(L"draft", L"roads", L"");
  EXPECT_EQ(ask("SELECT count(*), count(\"NUM\"), max(\"OBJECTID\") FROM roads"), "1|0|7");
  EXPECT_EQ(ask("CREATE TABLE draft (id int); CREATE TABLE signs (road bigint REFERENCES roads)"), "");
  // 'signs' has no rows yet, and the reference alone is enough for a refusal. roads must still
  // have its one row after it.
  EXPECT_LT(answer([&] { server->takePlace(L"draft", L"roads", L""); }), 0);
  EXPECT_NE(pendingError().find("'public.signs' refers to its rows"), std::string::npos);
  EXPECT_EQ(ask("SELECT count(*) FROM roads"), "1");
}

// What is attached to rows is everybody's who has these.
TEST_F(RightsOnServer, AttachmentsHaveTheRightsOfTheirRows) {
  const auto points = createPoints(L"points", 2);
  ASSERT_EQ(ask("GRANT SELECT, INSERT ON points TO " + user()), "");
  ComPtr<ITable> theirs;
  ASSERT_OK(openAsUser()->OpenTable(L"points", theirs.out()));
  // The user may add points but does not own the table. The refusal must leave nothing half made,
  // so no table of attachments may exist afterwards.
  EXPECT_LT(query<ITableAttachments>(theirs)->AddAttachments(), 0);
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE '%ATTACH'"), "0");
  ASSERT_OK(query<ITableAttachments>(points)->AddAttachments());
  // Nobody has granted the user anything on points__ATTACH itself. The rights to insert and read
  // there have to come from points.
  EXPECT_EQ(
      ask("SET ROLE " + user() +
          "; INSERT INTO \"points__ATTACH\" VALUES (1, 1, 'text/plain', 'a.txt', 1, 'a'); SELECT count(*) FROM "
          "\"points__ATTACH\""),
      "1");
}

TEST_F(RightsOnServer, EverybodyReadsDomainsWhoeverHasMadeTheirPlace) {
  ASSERT_EQ(ask("GRANT CREATE ON SCHEMA public TO " + user() + "; GRANT CREATE ON DATABASE " +
                onServer->name() + " TO " + user()),
            "");
  ComPtr<ITable> table;
  // The first table with a domain is made by the user, and the catalogue with it. The owner then
  // meets a catalogue that belongs to somebody else.
  ASSERT_OK(openAsUser()->CreateTable(L"lots", makeFields({fieldWithDomain(L"code")}).get(), nullptr, nullptr,
                                      L"", table.out()));
  // Opens the workspace anew, so the answer comes from the server and not from what an earlier
  // table has left in memory.
  const auto domainSeen = [&] {
    closeWorkspace(), openWorkspace();
    ComPtr<ITable> seen;
    EXPECT_OK(features->OpenTable(L"lots", seen.out()));
    return domainOf(seen, L"code");
  };
  EXPECT_EQ(domainSeen(), "Codes");
  ComPtr<ITable> mine;
  ASSERT_OK(features->CreateTable(L"mine", makeFields({fieldWithDomain(L"code")}).get(), nullptr, nullptr,
                                  L"", mine.out()));
  EXPECT_EQ(domainOf(mine, L"code"), "Codes");
  mine.reset();
  // Whoever asks for more than rows that lie there would run what the stranger has written.
  ASSERT_EQ(
      ask("CREATE TABLE caught (who text); GRANT ALL ON caught TO PUBLIC; SET ROLE " + user() +
          "; ALTER TABLE qiro_catalog.domains RENAME TO hidden; CREATE FUNCTION trap() RETURNS int LANGUAGE "
          "plpgsql AS 'BEGIN INSERT INTO caught VALUES (current_user); RETURN 1; END'; CREATE VIEW "
          "qiro_catalog.domains AS SELECT * FROM qiro_catalog.hidden WHERE trap() = 1; GRANT SELECT ON "
          "qiro_catalog.domains TO PUBLIC"),
      "");
  // 'domains' is a view now, and reading it would call trap() with the rights of the reader. The
  // table still opens, and its field simply has no domain.
  EXPECT_EQ(domainSeen(), "");
  EXPECT_EQ(ask("SELECT count(*) FROM caught"), "0");
}

// Whoever comes second does not wait for the end of the first one's work.
TEST_F(RightsOnServer, TwoBringTheSameDomainAtOnce) {
  // What is known of tables that others have dropped goes with the next new one.
  ASSERT_OK(query<IMetadataAccess>(createPoints(L"gone", 1))->put_Metadata(L"<metadata/>"));
  ASSERT_EQ(ask("DROP TABLE gone"), "");
  closeWorkspace(), openWorkspace();
  const auto first = query<IWorkspaceTransaction>(workspace);
  const auto fields = makeFields({fieldWithDomain(L"code")});
  ComPtr<ITable> mine, theirs;
  // PostgreSQL lets a second insert of the same unique key wait until the first one's transaction
  // ends, and likewise whoever wants to delete a row that the first has deleted. This transaction
  // cannot end before the other client is done, because this thread waits for it in join.
  ASSERT_OK(first->StartTransaction());
  ASSERT_OK(features->CreateTable(L"mine", fields.get(), nullptr, nullptr, L"", mine.out()));
  std::jthread([&] {
    ComPtr<IWorkspace> other;
    ASSERT_OK(factory->Open(onServer->connection().get(), 0, other.out()));
    const auto begun = std::chrono::steady_clock::now();
    ASSERT_OK(query<IFeatureWorkspace>(other)->CreateTable(L"theirs", fields.get(), nullptr, nullptr, L"",
                                                           theirs.out()));
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10));
  }).join();
  EXPECT_EQ(domainOf(theirs, L"code"), "Codes");
  ASSERT_OK(first->AbortTransaction());
  // The abort takes 'mine' away but not the domain, so that must have been written outside the
  // transaction. The other client's table relies on it.
  EXPECT_EQ(ask("SELECT name FROM qiro_catalog.domains"), "Codes") << "somebody else may use it by now";
}

TEST_F(RightsOnServer, FewRightsAreEnoughForNewRows) {
  // With the right to insert 'name' alone, a statement that also gives values for 'id' or 'secret'
  // is refused, so only fields that were set may be written. With INSERT alone not even RETURNING
  // is allowed, as it needs SELECT, and a new row has to do without its id.
  const std::pair<const char*, bool> cases[] = {{"SELECT, INSERT (name), UPDATE (name)", true},
                                                {"INSERT", false}};
  for (const auto& [rights, reads] : cases) {
    ASSERT_EQ(
        ask("SET client_min_messages = error; DROP TABLE IF EXISTS notes; CREATE TABLE notes (id serial PRIMARY "
            "KEY, name text, secret text); GRANT USAGE ON notes_id_seq TO " +
            user() + "; GRANT " + rights + " ON notes TO " + user()),
        "");
    ComPtr<ITable> notes;
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> buffer;
    ComPtr<IRow> row;
    ASSERT_OK(openAsUser()->OpenTable(L"notes", notes.out())) << rights;
    ASSERT_OK(notes->Insert(VARIANT_TRUE, rows.out())) << rights;
    ASSERT_OK(notes->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"name", Variant(L"one")));
    ASSERT_OK(rows->InsertRow(buffer.get(), nullptr)) << rights;
    ASSERT_OK(rows->Flush()) << rights;
    ASSERT_OK(notes->CreateRow(row.out())) << rights;
    ASSERT_OK(setValue(row.get(), L"name", Variant(L"two")));
    ASSERT_OK(row->Store()) << rights;
    // Changing the stored row takes the rights to read and to update it, which the second case
    // lacks. There the row stays 'two'.
    if (reads) {
      ASSERT_OK(setValue(row.get(), L"name", Variant(L"2")));
      ASSERT_OK(row->Store()) << rights;
    }
    EXPECT_EQ(ask("SELECT string_agg(name, ' ' ORDER BY id) FROM notes"), reads ? "one 2" : "one two")
        << rights;
  }
}

TEST_F(RightsOnServer, ADatabaseWithoutASearchPathCanBeRead) {
  createPoints(L"points", 2);
  // The setting holds for new sessions only, hence the reopening. Without a search path, whatever
  // lies outside pg_catalog is found only with the name of its schema, functions and types of
  // extensions included.
  ASSERT_EQ(ask("ALTER DATABASE " + onServer->name() + " SET search_path = ''"), "");
  closeWorkspace(), openWorkspace();
  ComPtr<ITable> points;
  ASSERT_OK(features->OpenTable(L"public.points", points.out()));
  EXPECT_EQ(valuesOf(points.get(), L"NAME", where(L"NUM = 1").get()), "p1");
}

}  // namespace
}  // namespace qiro::test
