// A member of an office overwrites a table of its group. All that others have tied to it stays.
#include <future>

#include "platform/com/losses.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "tests/support/busyclient.h"
#include "tests/support/officetable.h"

namespace qiro::test {
namespace {

// Tests lay out the table 'lots' with makeTable, have new rows put in its place through a NewData
// draft, and ask the server with SQL what has become of the table and of the things tied to it.
// Filling the draft and keeping it are separate steps, and both can end in a refusal. A flag set
// between them shows afterwards how far the last overwriting came.
class OverwritingOnServer : public OfficeTable {
 protected:
  // The flag goes down first, so an exception from NewData or from fill leaves it false, while one
  // from keep finds it true.
  void overwrite(const Lots& made) {
    isFilled_ = false;
    NewData data(lots(), DataKind::features, true);
    fill(data.draft(), made);
    isFilled_ = true;
    data.keep();
  }
  bool isFilled() const { return isFilled_; }  // the last one, before anything was refused

 private:
  bool isFilled_ = false;
};

// Each case ties something to 'lots', overwrites the table and asks whether the tie still works.
// The question often goes through the tied thing itself, because a view that merely exists could
// still show old rows or none.
TEST_F(OverwritingOnServer, KeepsWhatTheOfficeHasTiedToATable) {
  struct Case {
    const char* what;
    std::string setUp, question, answer;
    Lots lots = {};
  };
  // The default data are three rows with the ids 1 to 3, the names a to c, and pop 10, 20 and 30.
  // That gives the numbers that recur below: 6 for the ids, 60 for pop, 75 for the areas. An added
  // row gets the id 4, or 10 where the new data brought the ids 1, 5 and 9, since the counter has
  // to go on behind the largest. The deferred trigger leaves 2 signs, one for each old row that
  // was deleted.
  const Case cases[] = {
      {"nothing", "", "SELECT count(*), min(id), sum(pop), min(ST_GeometryType(geom)) FROM lots",
       "3|1|60|ST_Polygon"},
      {"a view of the key", "CREATE VIEW plan.ids AS SELECT id FROM lots", "SELECT sum(id) FROM plan.ids",
       "6"},
      {"a view of the shapes", "CREATE VIEW plan.shapes AS SELECT geom FROM lots",
       "SELECT sum(ST_Area(geom)) FROM plan.shapes", "75"},
      {"a materialized view", "CREATE MATERIALIZED VIEW plan.names AS SELECT name FROM lots",
       "REFRESH MATERIALIZED VIEW plan.names; SELECT max(name) FROM plan.names", "c"},
      {"a rule for rows", "ALTER TABLE lots ADD CONSTRAINT positive CHECK (pop >= 0)",
       "SELECT count(*) FROM pg_constraint WHERE conname = 'positive'", "1"},
      {"a reference",
       "CREATE TABLE signs (name text PRIMARY KEY); INSERT INTO signs VALUES ('a'), ('b'), ('c'), "
       "('old1'), ('old2'); ALTER TABLE lots ADD FOREIGN KEY (name) REFERENCES signs",
       "SELECT count(*) FROM pg_constraint WHERE conrelid = 'lots'::regclass AND contype = 'f'", "1"},
      {"a default", "ALTER TABLE lots ADD who text DEFAULT 'office'", "SELECT min(who) FROM lots", "office"},
      {"values that are unique", "ALTER TABLE lots ADD UNIQUE (name)",
       "INSERT INTO lots (name) VALUES ('d') ON CONFLICT "
       "(name) DO NOTHING RETURNING id",
       "4"},
      {"an index", "CREATE INDEX ON lots (lower(name))",
       "SELECT count(*) FROM pg_indexes WHERE tablename = 'lots'", "2"},
      {"comments", "COMMENT ON TABLE lots IS 'ours'; COMMENT ON COLUMN lots.pop IS 'people'",
       "SELECT split_part(obj_description('lots'::regclass), E'\\n', 1), split_part(col_description('lots'::regclass, 4), E'\\n', 1)",
       "ours|people"},
      {"a publication", "CREATE PUBLICATION news FOR TABLE lots",
       "SELECT count(*) FROM pg_publication_tables; DROP PUBLICATION news", "1"},
      {"types of its own",
       "ALTER TABLE lots ALTER name TYPE jsonb USING '1', ALTER pop TYPE numeric(9, 2)",
       "SELECT min(jsonb_typeof(name)), max(pop) FROM lots",
       "object|30.00",
       {{L"{}", L"{}", L"{}"}}},
      {"a trigger that fills a field",
       "ALTER TABLE lots ADD updated_at timestamptz; CREATE OR REPLACE FUNCTION noted() RETURNS trigger LANGUAGE plpgsql AS "
       "'BEGIN new.updated_at = now(); RETURN new; END'; CREATE TRIGGER noted BEFORE INSERT OR UPDATE ON lots FOR "
       "EACH ROW EXECUTE FUNCTION noted()",
       "UPDATE lots SET pop = 1; SELECT count(updated_at) FROM lots", "3"},
      {"a function of its rows",
       "CREATE FUNCTION plan.title(lots) RETURNS text LANGUAGE sql AS 'SELECT $1.name'",
       "SELECT max(plan.title(lots)) FROM lots", "c"},
      {"a key of the same name",
       "CREATE VIEW plan.ids AS SELECT id FROM lots",
       "SELECT sum(id) FROM plan.ids",
       "6",
       {{L"a", L"b", L"c"}, qiroFieldTypeString, 25832, L"id"}},
      {"its owner and rights", "",
       "SET ROLE " + office() +
           "; UPDATE lots SET pop = 7; SELECT count(*), pg_get_userbyid(relowner) = current_user FROM lots, pg_class WHERE oid = 'lots'::regclass GROUP BY 2",
       "3|t"},
      {"a view of fields that the new data lacks",
       "ALTER TABLE lots ADD street text DEFAULT NULL; UPDATE lots SET street = 'x'; CREATE VIEW plan.streets AS SELECT street FROM lots",
       "SELECT count(*), count(street) FROM plan.streets", "3|0"},
      {"a field that nobody needs",
       "ALTER TABLE lots ADD street text; UPDATE lots SET street = 'x'; ALTER TABLE lots ALTER street SET NOT NULL",
       "SELECT count(*) FROM information_schema.columns WHERE table_name = 'lots' AND column_name = 'street'",
       "0"},
      {"fields that are new or others", "ALTER TABLE lots DROP pop, ALTER name TYPE int USING 1",
       "SELECT sum(pop), max(name) FROM lots", "60|c"},
      {"numbers in place of yes and no",
       "ALTER TABLE lots ALTER name TYPE boolean USING true",
       "SELECT sum(name::int) FROM lots",
       "6",
       {{L"5", L"0", L"1"}, qiroFieldTypeSmallInteger}},
      {"large numbers",
       "ALTER TABLE lots ALTER pop TYPE bigint; CREATE VIEW plan.pops AS SELECT pop FROM lots",
       "SELECT sum(pop) FROM plan.pops", "60"},
      {"smaller numbers with a rule", "ALTER TABLE lots ALTER pop TYPE smallint, ADD CHECK (pop >= 0)",
       "SELECT min(pg_typeof(pop)::text), sum(pop) FROM lots", "smallint|60"},
      {"shapes that may have curves",
       "ALTER TABLE lots ALTER geom TYPE geometry(MultiSurface, 25832) USING ST_ForceCurve(ST_Multi(geom)); CREATE "
       "VIEW plan.shapes AS SELECT geom FROM lots",
       "SELECT min(GeometryType(geom)), sum(ST_Area(geom)) FROM plan.shapes", "MULTISURFACE|75"},
      {"more shapes",
       "ALTER TABLE lots ADD centre geometry(Point, 25832); UPDATE lots SET centre = ST_Centroid(geom)",
       "SELECT count(*), count(centre) FROM lots", "3|0"},
      {"keys among its own rows",
       "ALTER TABLE lots ADD UNIQUE (pop), ADD whole int REFERENCES lots (pop); UPDATE lots SET whole = 1",
       "SELECT count(*), count(whole) FROM lots", "3|0"},
      {"rows that stay, and lead to others that differ",
       "DELETE FROM lots; INSERT INTO lots VALUES (1, ST_ForcePolygonCCW(ST_MakeEnvelope(10, 0, 15, 5, 25832)), 'a', 2), (2, "
       "ST_MakeEnvelope(20, 0, 25, 5, 25832), 'old', 2); ALTER TABLE lots ADD FOREIGN KEY (pop) REFERENCES lots ON "
       "DELETE SET NULL",
       "SELECT string_agg(id || name || pop, ' ' ORDER BY id) FROM lots",
       "1a2 2b3 3c1",
       {.people = {2, 3, 1}}},
      {"a rule that notes new rows",
       "CREATE TABLE plan.notes (name text); GRANT ALL ON SCHEMA plan TO PUBLIC; GRANT ALL ON plan.notes TO PUBLIC; "
       "CREATE RULE notes AS ON INSERT TO lots DO ALSO INSERT INTO plan.notes VALUES (new.name)",
       "SELECT string_agg(name, '' ORDER BY name) FROM plan.notes", "abc"},
      {"a trigger that waits for the end, beside a new field",
       "CREATE TABLE signs (name text); GRANT ALL ON signs TO PUBLIC; CREATE OR REPLACE FUNCTION signed() RETURNS trigger "
       "LANGUAGE plpgsql AS 'BEGIN INSERT INTO signs VALUES (old.name); RETURN NULL; END'; CREATE CONSTRAINT TRIGGER "
       "signed AFTER DELETE ON lots DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION signed(); ALTER TABLE "
       "lots DROP pop",
       "SELECT count(*) FROM signs", "2"},
      {"a key that finds its own values",
       "ALTER TABLE lots DROP id; ALTER TABLE lots ADD id uuid PRIMARY KEY DEFAULT gen_random_uuid()",
       "SELECT count(DISTINCT id), max(name) FROM lots",
       "3|c",
       {.key = L"id"}},
      {"a key for which the new data has a field without values",
       "",
       "SELECT min(id), max(id), max(name) FROM lots",
       "1|3|c",
       {.ids = {0, 0, 0}}},
      {"a key with values of the new data, and who adds a row then",
       "",
       "INSERT INTO lots (name) VALUES ('d') RETURNING id",
       "10",
       {.ids = {1, 5, 9}}},
      {"an empty shape among polygons that a view shows",
       "CREATE VIEW plan.shapes AS SELECT geom FROM lots",
       "SELECT count(*), string_agg(ST_AsText(geom), '') FILTER (WHERE ST_IsEmpty(geom)) FROM plan.shapes",
       "3|POLYGON EMPTY",
       {.isLastEmpty = true}},
      {"names and an order of its own",
       "ALTER TABLE lots RENAME id TO gid; ALTER TABLE lots RENAME geom TO the_geom; ALTER TABLE lots ALTER name TYPE "
       "varchar(20) COLLATE \"C\"; ALTER TABLE lots OWNER TO " +
           member(),
       "SELECT max(gid), sum(ST_Area(the_geom)), min(pg_collation_for(name)) FROM lots", "3|75|\"C\""},
      {"a field that the server computes",
       "ALTER TABLE lots ADD twice int GENERATED ALWAYS AS (pop * 2) STORED", "SELECT sum(twice) FROM lots",
       "120"},
  };
  for (const Case& one : cases) {
    makeTable(one.setUp);
    // Views, keys and rights refer to a table by its oid and not by its name. The same number
    // afterwards means that the new rows came into the old table, and that no other table took its
    // name.
    const std::string number = ask("SELECT 'lots'::regclass::oid");
    EXPECT_OK(answer([&] { overwrite(one.lots); })) << one.what;
    EXPECT_EQ(ask(one.question), one.answer) << one.what;
    EXPECT_EQ(ask("SELECT 'lots'::regclass::oid"), number) << one.what;
    // pg_class also lists indexes and sequences, so one that kept the name of a draft would be
    // counted too.
    EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'draft%'"), "0") << one.what;
  }
}

// The old table is there, and somebody hears why.
TEST_F(OverwritingOnServer, RefusesWhatTheOfficeDoesNotAllow) {
  // The reason is looked for inside the message, so it holds just the part that names the
  // obstacle. A type that does not fit, an owner or a foreign key can be seen before any row is
  // written. A check, a trigger or a text that is too long shows only with the rows, and these
  // cases have isKnownBefore false.
  struct Case {
    std::string setUp, reason;
    Lots lots = {};
    bool isKnownBefore = true;  // anybody has filled the new table
  };
  // The server reports no error when a trigger returns NULL. 'sifted' silently drops the row with
  // pop 20, and 'kept' silently keeps the old rows, so both have to be noticed in another way. The
  // text of 30 letters cannot get a wider column, because PostgreSQL does not change the type of a
  // column that a view uses.
  const Case cases[] = {
      {"ALTER TABLE lots ADD CONSTRAINT small CHECK (pop < 30)",
       "violates check constraint \"small\"",
       {},
       false},
      {"CREATE OR REPLACE FUNCTION drops() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN IF new.pop = 20 THEN RETURN "
       "NULL; END IF; RETURN new; END'; CREATE TRIGGER sifted BEFORE INSERT ON lots FOR EACH ROW EXECUTE FUNCTION "
       "drops()",
       "'sifted'",
       {},
       false},
      {"CREATE OR REPLACE FUNCTION keeps() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NULL; END'; CREATE "
       "TRIGGER kept BEFORE DELETE ON lots FOR EACH ROW EXECUTE FUNCTION keeps()",
       "'kept'",
       {},
       false},
      {"CREATE VIEW plan.names AS SELECT name FROM lots",
       "value too long",
       {{std::wstring(30, L'x')}},
       false},
      {"CREATE VIEW plan.names AS SELECT name FROM lots",
       "'name' is character varying(20)",
       {{L"1"}, qiroFieldTypeInteger}},
      {"CREATE VIEW plan.names AS SELECT name FROM lots",
       "the view 'plan.names'",
       {{L"1"}, qiroFieldTypeInteger}},
      {"CREATE VIEW plan.shapes AS SELECT geom FROM lots",
       "the view 'plan.shapes'",
       {{L"a"}, qiroFieldTypeString, 4326}},
      {"CREATE TABLE signs (lot int REFERENCES lots)", "'public.signs' refers to its rows"},
      {"ALTER TABLE lots OWNER TO qiro; GRANT ALL ON lots TO PUBLIC", "it belongs to 'qiro'"},
      {"ALTER TABLE lots ENABLE ROW LEVEL SECURITY, FORCE ROW LEVEL SECURITY", "row security"},
  };
  for (const Case& one : cases) {
    makeTable(one.setUp);
    EXPECT_LT(answer([&] { overwrite(one.lots); }), 0) << one.setUp;
    const std::string told = pendingError();
    EXPECT_NE(told.find(one.reason), std::string::npos) << told;
    // overwrite raises the flag after fill, so a late refusal finds it true, and one that is known
    // before finds it false.
    EXPECT_EQ(isFilled(), !one.isKnownBefore) << one.setUp;
    // This holds for refusals out of keep as well: whatever it had begun has to be undone as a
    // whole.
    EXPECT_EQ(ask("SELECT string_agg(name, ' ' ORDER BY id) FROM lots"), "old1 old2") << one.setUp;
  }
}

// A transaction that has read a table holds an ACCESS SHARE lock on it until it ends, even when
// its SELECT is long over. That lock stands in the way of TRUNCATE and DROP TABLE, but not of
// DELETE and INSERT. Where the columns stay as they are, overwriting has to manage with what
// readers allow.
TEST_F(OverwritingOnServer, WaitsForNobodyWhoReads) {
  makeTable("");
  BusyClient reader(*onServer, "BEGIN; SELECT count(*) FROM lots");
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_OK(answer([&] { overwrite({}); }));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10));
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "3");
}

// Rows that somebody knows by their ids are others since.
TEST_F(OverwritingOnServer, LooksAgainWhereAColleagueIsQuicker) {
  makeTable("");
  auto& tables = dynamic_cast<store::SharedTables&>(dynamic_cast<WorkspaceObject&>(*workspace).store());
  // The colleague drops 'lots' 300 times and gives its name to an empty copy. COMMIT within the
  // loop shows each exchange to others at once, so the name can lead to another oid from one
  // moment to the next.
  auto colleague = std::async(std::launch::async, [&] {
    return ask(
        "DO $$ BEGIN FOR i IN 1..300 LOOP CREATE TABLE next (LIKE lots); DROP TABLE lots; "
        "ALTER TABLE next RENAME TO lots; COMMIT; END LOOP; END $$");
  });
  // A wait of zero seconds only asks whether the colleague is done, so replacing goes on for as
  // long as tables are exchanged. Should the assertion leave the loop early, the destructor of a
  // future from std::async still waits for its thread, which uses this fixture.
  while (colleague.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
    ASSERT_OK(answer([&] { tables.testReplacing(L"lots", L"draft"); }));
}

// A row, a cursor and a selection of the old table are still held when it is overwritten. New rows
// can have the ids of old ones, so going on quietly could change or return a row that has nothing
// to do with the one in hand. Each of the three has to refuse instead.
TEST_F(OverwritingOnServer, TellsWhoHasOldRowsInHand) {
  makeTable("");
  ComPtr<ITable> lots;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row, other;
  ComPtr<ISelectionSet> selected;
  ComPtr<ICursor> again;
  ASSERT_OK(features->OpenTable(L"lots", lots.out()));
  ASSERT_OK(lots->Select(where(L"pop = 1").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                         selected.out()));
  ASSERT_OK(lots->Search(nullptr, VARIANT_FALSE, rows.out()));
  // One of the two old rows is read here, so the cursor still has another to give when it is asked
  // again below.
  ASSERT_OK(rows->NextRow(row.out()));
  EXPECT_OK(answer([&] { overwrite({}); }));
  // Setting a value touches only the row in memory and still succeeds. The refusal is due when
  // Store wants to write it.
  ASSERT_OK(setValue(row.get(), L"pop", Variant(99)));
  EXPECT_LT(row->Store(), 0);
  EXPECT_NE(pendingError().find("was written anew"), std::string::npos);
  EXPECT_LT(rows->NextRow(other.out()), 0);
  EXPECT_NE(pendingError().find("was written anew"), std::string::npos);
  EXPECT_LT(selected->Search(nullptr, VARIANT_FALSE, again.out()), 0);
  EXPECT_NE(pendingError().find("was written anew since rows of it were selected"), std::string::npos);
  ASSERT_OK(features->OpenTable(L"lots", lots.out()));
  EXPECT_EQ(valuesOf(lots.get(), L"pop"), "10 20 30");
}

// Nobody knows what a draft is called.
TEST_F(OverwritingOnServer, MessagesCallNewDataByItsName) {
  makeTable("");
  // keep is not called, as only the message counts. The draft has a field 'pop' from fill, so
  // adding another must fail, and the message has to name public.lots, the table that the user
  // knows.
  NewData made(lots(), DataKind::features, true);
  fill(made.draft(), {});
  const auto table = query<ITable>(made.draft().open());
  EXPECT_LT(query<IClass>(table)->AddField(makeField(L"pop", qiroFieldTypeInteger).get()), 0);
  const std::string told = pendingError();
  EXPECT_NE(told.find("public.lots' has a field 'pop'"), std::string::npos) << told;
}

// Old photos must not hang on new rows that have their ids.
TEST_F(OverwritingOnServer, AttachmentsAreThoseOfTheNewData) {
  // Attachments have to come out the same on both ways of keeping new data. In the first case the
  // view ties the old table down, and its key goes on being called 'id'. In the second the key is
  // 'OBJECTID'. The relationship has to lead to whichever name the key has in the end.
  const std::pair<std::string, const char*> cases[] = {
      {"CREATE VIEW plan.ids AS SELECT id FROM lots", "id"},
      // Nothing hangs on this one: the new table gets its name.
      {"ALTER TABLE lots ALTER id DROP DEFAULT, ALTER id TYPE bigint, ALTER geom TYPE geometry(MultiPolygon, 25832) "
       "USING ST_Multi(geom), OWNER TO " +
           member() +
           "; DROP SEQUENCE lots_id_seq; ALTER TABLE lots RENAME id TO \"OBJECTID\"; ALTER TABLE lots RENAME "
           "geom TO \"Shape\"; GRANT ALL ON lots TO " +
           office(),
       "OBJECTID"}};
  for (const auto& [setUp, key] : cases) {
    makeTable(setUp);
    ComPtr<ITable> old;
    ASSERT_OK(features->OpenTable(L"lots", old.out()));
    ASSERT_OK(query<ITableAttachments>(old)->AddAttachments());
    // The old photo hangs on the row with the id 1. The new data has a row 1 too, which would
    // inherit the photo if the table of attachments simply stayed.
    ASSERT_EQ(ask("INSERT INTO \"lots__ATTACH\" VALUES (1, 1, 'text/plain', 'old', 1, 'a')"), "");
    {
      NewData made(lots(), DataKind::features, true);
      fill(made.draft(), {});
      ComPtr<IAttachmentManager> attachments;
      const auto table = query<ITableAttachments>(made.draft().open());
      const auto photo = create<IAttachment>(CLSID_Attachment);
      ASSERT_OK(query<IAttachmentEdit>(photo)->put_Name(L"new"));
      ASSERT_OK(query<IAttachmentEdit>(photo)->put_ContentType(L"text/plain"));
      ASSERT_OK(table->AddAttachments());
      ASSERT_OK(table->get_AttachmentManager(attachments.out()));
      ASSERT_OK(attachments->AddAttachment(2, photo.get(), nullptr));
      EXPECT_OK(answer([&] { made.keep(); })) << setUp;
    }
    // Asked in the role of the office, this also shows that the group may read the new
    // attachments, and not just the member who overwrote the table.
    EXPECT_EQ(ask("SET ROLE " + office() + "; SELECT \"REL_OBJECTID\", \"ATT_NAME\" FROM \"lots__ATTACH\""),
              "2|new");
    // Row 'b' has the id 2. Deleting it with plain SQL must take its photo along, so the tie has
    // to be in the server itself.
    EXPECT_EQ(ask("DELETE FROM lots WHERE name = 'b'; SELECT count(*) FROM \"lots__ATTACH\""), "0") << setUp;
    EXPECT_EQ(ask("SELECT name, primary_key FROM qiro_catalog.relationships"),
              std::string("lots__ATTACHREL|") + key);
    ASSERT_OK(query<ITableAttachments>(query<ITable>(lots().open()))->DeleteAttachments());
  }
}

TEST_F(OverwritingOnServer, WhatIsSaidOfFieldsIsThatOfTheNewDataBesideTheOfficesOwnWords) {
  // The lambda below captures nothing and reaches this vector only because it is static. A static
  // one keeps its contents when the test is repeated in one process, hence the clear.
  static std::vector<std::string> told;
  told.clear();
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(narrow(sentence)); });
  // Both old rows get 'x' from the default, and row 2 then gets a value of its own. Only that one
  // counts as lost, which gives the 'lost in 1 others' below.
  makeTable(
      "ALTER TABLE lots ADD street text DEFAULT 'x'; CREATE VIEW plan.streets AS SELECT street FROM lots; UPDATE lots "
      "SET street = 'y' WHERE id = 2; COMMENT ON COLUMN "
      "lots.name IS 'as in the register'");
  ComPtr<ITable> old;
  ASSERT_OK(features->OpenTable(L"lots", old.out()));
  // An alias is kept in the comment of its column, here beside the words of the office. The alias
  // and the metadata describe the old data and have to go with it, while the office's words stay.
  ASSERT_OK(query<IClassSchemaEdit>(old)->AlterFieldAliasName(L"name", L"Old"));
  ASSERT_OK(query<IMetadataAccess>(old)->put_Metadata(L"<metadata><title>Old</title></metadata>"));
  {
    NewData made(lots(), DataKind::features, true);
    fill(made.draft(), {});
    const auto table = query<IClassSchemaEdit>(made.draft().open());
    ASSERT_OK(table->AlterFieldAliasName(L"pop", L"People"));
    EXPECT_OK(answer([&] { made.keep(); }));
  }
  EXPECT_EQ(ask("SELECT col_description('lots'::regclass, 3), col_description('lots'::regclass, 4)"),
            "as in the register|qiro: {\"alias\":\"People\"}");
  EXPECT_EQ(ask("SELECT count(*) FROM qiro_catalog.metadata"), "0");
  ASSERT_EQ(told.size(), 1U);
  EXPECT_NE(told[0].find("lacks 'street', which others need"), std::string::npos) << told[0];
  EXPECT_NE(told[0].find("lost in 1 others"), std::string::npos) << told[0];
  Losses::tellThrough(nullptr);
}

// People fill a field that is in no new data.
TEST_F(OverwritingOnServer, RemarksStayInRowsThatAreTheSame) {
  static std::vector<std::string> told;
  told.clear();
  const Lots first{.names = {L"a", L"b", L"c", L"d"}, .people = {1, 2, 3, 4}};
  // Each tie is appended to the UPDATE and so begins with a semicolon. The trigger brings a second
  // field that the new data lacks, but the server fills it anew, so the message is still to be
  // about 'remark' alone.
  for (const char* const tie :
       {"", "; CREATE VIEW plan.remarks AS SELECT remark FROM lots",
        "; CREATE OR REPLACE FUNCTION noted() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN "
        "new.seen = now(); RETURN new; END'; ALTER TABLE lots ADD seen timestamptz; CREATE "
        "TRIGGER noted BEFORE INSERT OR UPDATE ON lots FOR EACH ROW EXECUTE FUNCTION noted()"}) {
    makeTable("");
    ASSERT_OK(answer([&] { overwrite(first); }));
    ASSERT_EQ(
        ask(std::string("ALTER TABLE lots ADD remark text DEFAULT 'none'; UPDATE lots SET remark = 'mine'") +
            tie),
        "");
    Losses::tellThrough([](const std::wstring& sentence) { told.push_back(narrow(sentence)); });
    Lots second = first;
    // Only the third row differs, with 30 in place of 3. It counts as a new row and gets the
    // default 'none', while the other three keep 'mine'.
    second.people = {1, 2, 30, 4};
    EXPECT_OK(answer([&] { overwrite(second); }));
    Losses::tellThrough(nullptr);
    EXPECT_EQ(ask("SELECT string_agg(remark || pop, ' ' ORDER BY id) FROM lots"), "mine1 mine2 none30 mine4")
        << tie;
    ASSERT_EQ(told.size(), 1U) << tie;
    EXPECT_NE(told[0].find("lacks 'remark', which others need"), std::string::npos) << told[0];
    EXPECT_NE(told[0].find("lost in 1 others"), std::string::npos) << told[0];
    told.clear();
  }
}

// Fields that nobody else needs go, also required ones. Who has filled them is told.
TEST_F(OverwritingOnServer, NamesTheFieldsThatAreGone) {
  static std::vector<std::string> told;
  told.clear();
  // 'code' is filled in both rows and 'remark' in row 1, while 'plan' is empty and 'twice' is
  // computed from pop. The message names the first two only, because nobody has entered anything
  // in the others. NOT NULL comes last, since the UPDATE has to fill the rows before.
  makeTable(
      "ALTER TABLE lots ADD code text, ADD remark text, ADD plan text, ADD twice int GENERATED ALWAYS AS (2 * pop) "
      "STORED; UPDATE lots SET code = 'c' || id, remark = CASE id WHEN 1 THEN 'mine' END; ALTER TABLE lots ALTER code "
      "SET NOT NULL");
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(narrow(sentence)); });
  EXPECT_OK(answer([&] { overwrite({}); }));
  Losses::tellThrough(nullptr);
  ASSERT_EQ(told.size(), 1U);
  EXPECT_NE(told[0].find("lacks 'code', 'remark': the fields are gone"), std::string::npos) << told[0];
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "3");
}

// Copies have the indexes and required fields of their sources. Nobody else needs them.
TEST_F(OverwritingOnServer, TakesOtherDataThanAnEarlierCopyHad) {
  makeTable("DROP TABLE lots");
  overwrite({});
  ASSERT_EQ(
      ask("ALTER TABLE lots ADD code text NOT NULL DEFAULT 'x'; ALTER TABLE lots ALTER code DROP DEFAULT, ALTER pop "
          "SET NOT NULL, ALTER name TYPE varchar(1); CREATE INDEX \"lots~code\" ON lots (code); CREATE UNIQUE INDEX \"lots~name\" ON lots (name)"),
      "");
  static std::string told;
  told.clear();
  Losses::tellThrough([](const std::wstring& sentence) { told += narrow(sentence); });
  // The new data breaks what the table demands by now: 'a' comes twice against the unique index,
  // 'bb' is longer than varchar(1), one pop has no value, and the required 'code' is absent. None
  // of this may stop the overwriting, but the lost uniqueness is told.
  EXPECT_OK(answer([&] { overwrite({.names = {L"a", L"a", L"bb"}, .people = {10, -1, 30}}); }));
  Losses::tellThrough(nullptr);
  EXPECT_NE(told.find("what kept them unique is gone: public.\"lots~name\""), told.npos) << told;
  // concat leaves out NULL, so the 'a' without a number is the row whose pop was given as -1.
  EXPECT_EQ(ask("SELECT string_agg(concat(name, pop), ' ' ORDER BY name, pop) FROM lots"), "a10 a bb30");

  makeTable("DROP TABLE lots");
  overwrite({.key = L"id"});
  ASSERT_EQ(ask("CREATE UNIQUE INDEX \"lots~name\" ON lots (name)"), "");
  // The table was made with 'id' as its key, which the ids 5, 5 and 7 can no longer be.
  EXPECT_OK(answer([&] { overwrite({.names = {L"a", L"a", L"b"}, .ids = {5, 5, 7}}); }));
  EXPECT_EQ(ask("SELECT string_agg(name || id, ' ' ORDER BY name) FROM lots"), "a5 a5 b7");

  // The number below is two to the 53rd plus one, which a float8 cannot hold: it would come back
  // as 9007199254740992. So the column has to take the type of the new data and not just its
  // values.
  ASSERT_EQ(ask("ALTER TABLE lots ALTER pop TYPE float8"), "");
  NewData data(lots(), DataKind::table, true);
  ComPtr<ITable> made;
  ComPtr<IRow> row;
  const auto fields = makeFields({makeField(L"number", qiroFieldTypeOID), largeNumberField(L"pop")});
  ASSERT_OK(query<IFeatureWorkspace>(data.draft().workspace())
                ->CreateTable(data.draft().name(), fields.get(), nullptr, nullptr, L"", made.out()));
  ASSERT_OK(made->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"pop", Variant(L"9007199254740993")));
  ASSERT_OK(row->Store());
  data.keep();
  EXPECT_EQ(ask("SELECT pop FROM lots"), "9007199254740993");
}

// Shapes without heights get some only where others need the column as it is.
TEST_F(OverwritingOnServer, InventsNoHeightsWithoutAWord) {
  static std::vector<std::string> told;
  told.clear();
  makeTable("DROP TABLE lots");
  overwrite({});
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(narrow(sentence)); });
  // The pass with the view has to be the second. The view stays, and PostgreSQL would then refuse
  // to change the type of the column. told is not cleared in between, so its size is 0 after the
  // first pass and 1 after the second.
  for (const char* const tie : {"", "; CREATE VIEW plan.shapes AS SELECT \"Shape\" FROM lots"}) {
    ASSERT_EQ(ask("ALTER TABLE lots ALTER \"Shape\" TYPE geometry(MultiPolygonZ, 25832) USING "
                  "ST_Force3D(\"Shape\")" +
                  std::string(tie)),
              "");
    EXPECT_OK(answer([&] { overwrite({.key = L"number"}); }));
    // ST_Zmflag gives 0 for flat shapes and 2 for those with Z. Without the view the column
    // becomes flat like the new data; with it the column keeps its Z.
    EXPECT_EQ(ask("SELECT count(*), max(ST_Zmflag(\"Shape\")) FROM lots"), *tie ? "3|2" : "3|0");
    EXPECT_EQ(told.size(), *tie ? 1U : 0U);
  }
  Losses::tellThrough(nullptr);
  ASSERT_FALSE(told.empty());
  EXPECT_NE(told[0].find("3 values of 'Shape' were without Z values, and given 0"), std::string::npos)
      << told[0];
}

// A colleague has a transaction open.
TEST_F(OverwritingOnServer, LeavesWritersTheTableWhileItWaits) {
  // In the first case row 1 has an uncommitted change, and nobody can delete it before that
  // transaction ends. In the second a field has to be dropped, which needs an ACCESS EXCLUSIVE
  // lock and conflicts even with a reader. A request for such a lock holds up everybody who queues
  // behind it, so simply waiting for it would also block the UPDATE below.
  const std::pair<const char*, const char*> cases[] = {
      {"", "BEGIN; UPDATE lots SET pop = 5 WHERE id = 1"},
      {"ALTER TABLE lots ADD street text", "BEGIN; SELECT count(*) FROM lots"}};  // a field that goes
  for (const auto& [setUp, statements] : cases) {
    makeTable(setUp);
    BusyClient colleague(*onServer, statements);
    auto overwriting = std::async(std::launch::async, [&] { return answer([&] { overwrite({}); }); });
    std::this_thread::sleep_for(std::chrono::seconds(2));  // it waits by now
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(ask("UPDATE lots SET pop = 6 WHERE id = 2"), "");
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10)) << statements;
    // The overwriting must still be waiting now, or the quick UPDATE would only show that nothing
    // was in its way.
    EXPECT_EQ(overwriting.wait_for(std::chrono::seconds(0)), std::future_status::timeout) << statements;
    colleague.end();
    EXPECT_OK(overwriting.get());
    // 'old2' sorts behind 'c', so this answer also shows that no old row is left, not even the one
    // just changed.
    EXPECT_EQ(ask("SELECT max(name) FROM lots"), "c");
  }
}

}  // namespace
}  // namespace qiro::test
