// Tools that delete their output first and write to its path then, over a table of an office on a server: others go
// on with the old one until the tool has succeeded.
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transaction.h"
#include "platform/gp/utilities.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/killedchild.h"
#include "tests/support/officetable.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Plays a tool that deletes its output and writes to the same path while a ReplacedOutputs object
// is alive, and checks that the old table on the server stays in use until finish. Two views are
// compared throughout: found looks through Place, as the tool does, and seen asks the server in
// SQL, as others do. The ReplacedOutputs has to exist before deleteOutput is called, and finish
// then either puts the new table in place or brings back the old one. Afterwards drafts shows
// whether working tables are left.
class StandingOutputsOnServer : public OfficeTable {
 protected:
  HRESULT deleteOutput(IGPMessages* messages = nullptr) const { return deleteOutput(lots(), messages); }
  static HRESULT deleteOutput(const Place& place, IGPMessages* messages = nullptr) {
    const auto output = create<IDataElement>(CLSID_DEFeatureClass);
    output->put_CatalogPath(place.path());
    return GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE,
                                        create<IGPUtilities>(CLSID_GPUtilities).get(), messages);
  }
  // The schema of this system, with something that is kept there.
  void makeOwnTables() const {
    ComPtr<ITable> old;
    ASSERT_OK(features->OpenTable(L"lots", old.out()));
    ASSERT_OK(query<ITableAttachments>(old)->AddAttachments());
  }
  // In another thread, as some tools do.
  void write(const Lots& rows = {}) const {
    // The output was deleted in the calling thread, so the new table must find its way to the
    // draft from another one too. The join makes the rows complete before the next step looks at
    // them.
    std::thread([&] { EXPECT_OK(answer([&] { fill(lots(), rows); })); }).join();
  }
  void rewrite(const std::wstring& name) const {
    ASSERT_OK(deleteOutput());
    write({.names = {name}});
  }
  // -1 for none: what the tool finds at its path.
  std::int32_t found() const { return lots().existing() ? count(query<ITable>(lots().open()).get()) : -1; }
  // What others see: the names of the lots, and whose they are.
  std::string seen() const {
    // Gives the names in the order of their ids and then t if the office's role owns the table, as
    // in "old1 old2|t". A replacement made by a member must not change the owner.
    return ask("SELECT string_agg(name, ' ' ORDER BY id), (SELECT pg_get_userbyid(relowner) = '" + office() +
               "' FROM pg_class WHERE oid = 'lots'::regclass) FROM lots");
  }
  // Counts ordinary tables whose names begin with aside or draft; 0 means that a run has left
  // nothing behind.
  std::string drafts() const {
    return ask("SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relname ~ '^(aside|draft)'");
  }
};

TEST_F(StandingOutputsOnServer, TakeThePlaceOfTheOfficesTableWhenTheToolHasSucceeded) {
  struct Case {
    const char* what;
    std::function<void()> work;
    std::string seen;
    HRESULT result = S_OK;
    bool hasAttachments = false;  // the old table has them, and keeps them
  };
  // Runs the steps as a piece of the outer run and lets only that piece fail. What the outer run
  // wrote before must survive, so "first" is found again after "second" is undone.
  const auto fails = [&](const std::function<void()>& steps) {
    ReplacedOutputs piece;
    steps();
    EXPECT_EQ(piece.finish(E_FAIL, nullptr), E_FAIL);
  };
  const Case cases[] = {
      {"written", [&] { rewrite(L"new"); }, "new|t"},
      {"the tool fails", [&] { rewrite(L"new"); }, "old1 old2|t", E_FAIL, true},
      {"written twice", [&] { rewrite(L"first"), rewrite(L"new"); }, "new|t"},
      {"the second piece fails",
       [&] {
         rewrite(L"first");
         fails([&] { rewrite(L"second"); });
         EXPECT_EQ(found(), 1);
       },
       "first|t"},
      {"the tool looks",
       [&] {
         EXPECT_EQ(found(), 2);
         ASSERT_OK(deleteOutput());
         // The tool must see its output as gone, although others still read two rows from it.
         // After the next write it finds 3 rows, and after another deletion none again.
         EXPECT_EQ(found(), -1);
         write();
         EXPECT_EQ(found(), 3);
         ASSERT_OK(deleteOutput());
         EXPECT_EQ(found(), -1);
         write({.names = {L"new"}});
       },
       "new|t"},
      {"a tool in the tool",
       [&] {
         ASSERT_OK(deleteOutput());
         ReplacedOutputs inner(true);
         NewData made(lots(), DataKind::features, true);
         fill(made.draft(), {.names = {L"inner"}}), made.keep();
         // Success of the inner tool must not publish anything yet: the check after the work still
         // expects the old rows, and only the outer finish brings "inner" to light.
         EXPECT_OK(inner.finish(S_OK, nullptr));
         EXPECT_EQ(found(), 1);
       },
       "inner|t"},
      {"a table gets the name",
       [&] {
         fill(lots().called(L"public.scratch"), {.names = {L"new"}});
         // The table is written under another name first and gets the output's name only after the
         // deletion. The renaming has to lead to the draft just as writing does.
         ASSERT_OK(deleteOutput());
         ASSERT_OK(query<IDataset>(lots().called(L"public.scratch").open())->Rename(L"public.lots"));
         EXPECT_EQ(found(), 1);
       },
       "new|t"},
      {"with attachments of its own",
       [&] {
         rewrite(L"new");
         const auto made = query<ITableAttachments>(lots().open());
         VARIANT_BOOL has = VARIANT_TRUE;
         EXPECT_OK(made->get_HasAttachments(&has));
         // The new table starts without the attachments of the old one. Adding, deleting and
         // adding again ends with them present, which is what must reach the office's table.
         EXPECT_FALSE(has);
         ASSERT_OK(made->AddAttachments());
         ASSERT_OK(made->DeleteAttachments());
         ASSERT_OK(made->AddAttachments());
       },
       "new|t", S_OK, true},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.what);
    // CASCADE takes the view of the round before along. The tables go by plain SQL here, so the
    // rows about their relationships are deleted separately.
    ask("DROP TABLE IF EXISTS lots, \"lots__ATTACH\" CASCADE; DELETE FROM qiro_catalog.relationships");
    // The comment and the view are tied to the old table by others and have to survive the
    // replacement. The view must then show the new row: it counts 1 after success and 2 after a
    // failure.
    makeTable("COMMENT ON TABLE lots IS 'ours'; CREATE VIEW plan.names AS SELECT name FROM lots");
    makeOwnTables();
    ReplacedOutputs run(true);
    one.work();
    EXPECT_EQ(seen(), "old1 old2|t") << "others use the old one";
    EXPECT_EQ(run.finish(one.result, nullptr), one.result) << pendingError();
    EXPECT_EQ(seen(), one.seen);
    EXPECT_EQ(ask("SELECT split_part(obj_description('lots'::regclass), E'\n', 1), count(*) FROM plan.names"),
              "ours|" + std::string(one.result == S_OK ? "1" : "2"));
    EXPECT_EQ(ask("SELECT count(*) FROM pg_tables WHERE tablename = 'lots__ATTACH'"),
              one.hasAttachments ? "1" : "0");
    EXPECT_EQ(drafts(), "0");
  }
}

TEST_F(StandingOutputsOnServer, MayBeCalledAsNoNewTableIs) {
  makeTable("ALTER TABLE lots RENAME TO \"Zonen Neu\"");
  // Deletes and creates under the same name. Zonen Neu is accepted because the old table bears
  // that name already, while Zonen Alt, which no table has, is refused as a name for a new one.
  const auto make = [&](const wchar_t* name) {
    const Place place = lots().called(name);
    EXPECT_OK(deleteOutput(place));
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 25832)});
    ComPtr<IFeatureClass> made;
    return GPFunctionBase::CreateFeatureClass(
        nullptr, nullptr, query<IFeatureWorkspace>(place.workspace()).get(), place.name(), fields.get(),
        qiroFTSimple, L"Shape", L"", made.out(), false, nullptr);
  };
  ReplacedOutputs run(true);
  EXPECT_OK(make(L"public.Zonen Neu"));
  EXPECT_LT(make(L"public.Zonen Alt"), 0);
  EXPECT_OK(run.finish(S_OK, nullptr));
  EXPECT_EQ(ask("SELECT count(*) FROM \"Zonen Neu\""), "0");
}

// What nobody has tied anything to is replaced as a whole. In a transaction of the tool's user others would wait for its
// end: there the old table gets the new rows.
TEST_F(StandingOutputsOnServer, HaveTheirOwnFieldsInPlaceOfAPlainTable) {
  const Place plain = lots().called(L"public.plain");
  for (const auto& [inTransaction, type] : {std::pair(true, "bigint"), {false, "integer"}}) {
    ask("DROP TABLE IF EXISTS plain");
    fill(plain, {});
    // A table made by fill has integer here, so the type of pop tells at the end whether the old
    // table was filled anew or replaced.
    ask("ALTER TABLE plain ALTER pop TYPE bigint");
    Transaction users;
    if (inTransaction) users = Transaction(plain.workspace().get());
    ReplacedOutputs run(true);
    ASSERT_OK(deleteOutput(plain));
    fill(plain, {.names = {L"new"}});
    EXPECT_OK(run.finish(S_OK, nullptr));
    // The timeout turns waiting for a lock into an error instead of a test that hangs. Before the
    // commit others still count the 3 old rows.
    EXPECT_EQ(ask("SET lock_timeout = '5s'; SELECT count(*) FROM plain"), inTransaction ? "3" : "1");
    users.commit();
    EXPECT_EQ(ask("SELECT DISTINCT pg_typeof(pop) FROM plain"), type);
  }
}

// As when a tool has deleted its output and made nothing.
TEST_F(StandingOutputsOnServer, GoWhereTheToolHasDeletedTheNewTableToo) {
  makeTable("");
  ReplacedOutputs run(true);
  rewrite(L"new");
  EXPECT_OK(query<IDataset>(lots().open())->Delete());
  EXPECT_EQ(found(), -1);
  EXPECT_EQ(seen(), "old1 old2|t");
  EXPECT_OK(run.finish(S_OK, nullptr));
  // The run has succeeded with no new table, so the old one goes as well. to_regclass gives null
  // for a missing name, where a cast to regclass would raise an error.
  EXPECT_EQ(ask("SELECT to_regclass('lots') IS NULL"), "t");
  EXPECT_EQ(drafts(), "0");
}

// The table that was to have the name is perhaps its user's.
TEST_F(StandingOutputsOnServer, OfARunThatFailsOrDiesHaveTheirEarlierNamesAgain) {
  closeWorkspace();
  makeTable("");
  fill(lots().called(L"public.scratch"), {.names = {L"new"}});
  const auto work = [&] {
    auto run = std::make_unique<ReplacedOutputs>(true);
    EXPECT_OK(deleteOutput());
    EXPECT_OK(query<IDataset>(lots().called(L"public.scratch").open())->Rename(L"public.lots"));
    return run;
  };
  EXPECT_EQ(work()->finish(E_FAIL, nullptr), E_FAIL);
  EXPECT_EQ(ask("SELECT name FROM scratch"), "new");
  // Braces are needed: with parentheses this would declare a variable called work. The temporary
  // ends with the statement, and so the child is dead before the next line looks.
  KilledChild{work};
  EXPECT_EQ(found(), 2);
  EXPECT_EQ(ask("SELECT name FROM scratch"), "new");
  EXPECT_EQ(drafts(), "0");
}

TEST_F(StandingOutputsOnServer, AreRefusedBeforeTheWorkWhereTheOldTableCannotGo) {
  makeTable("CREATE TABLE signs (lot int REFERENCES lots)");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  ReplacedOutputs run(true);
  // The foreign key of signs is found at the deletion already, before a tool has spent time on its
  // work, and the old rows stay where they are.
  EXPECT_LT(deleteOutput(messages.get()), 0);
  EXPECT_GE(summaryOf(messages.get(), 1).Find(L"'public.signs' refers to its rows"), 0);
  EXPECT_EQ(found(), 2);
}

TEST_F(StandingOutputsOnServer, TakeThePlaceOfNoViewThatOthersHaveMadeMeanwhile) {
  makeTable("");
  ReplacedOutputs run(true);
  rewrite(L"new");
  // The name now belongs to a view over the renamed old table. finish must fail even though the
  // tool succeeded, keep the view with its 2 rows and clear away its own draft.
  ASSERT_EQ(
      ask("ALTER TABLE lots RENAME TO signs; CREATE VIEW lots AS SELECT * FROM signs; GRANT SELECT ON lots TO PUBLIC"),
      "");
  EXPECT_LT(run.finish(S_OK, nullptr), 0);
  const std::string told = pendingError();
  EXPECT_NE(told.find("made by another program meanwhile"), std::string::npos) << told;
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "2");
  EXPECT_EQ(drafts(), "0");
}

// SQL would change the old rows.
TEST_F(StandingOutputsOnServer, AreNotNamedInSqlBeforeTheEnd) {
  makeTable("CREATE TABLE signs (note text)");
  ReplacedOutputs run(true);
  rewrite(L"new");
  const auto member = lots().workspace();
  // Unquoted names are folded to lower case, so Lots is the table in question. The statement below
  // passes, since there the name is only a string literal.
  EXPECT_LT(member->ExecuteSQL(L"DELETE FROM public.Lots"), 0);
  EXPECT_NE(pendingError().find("'lots'"), std::string::npos);
  EXPECT_OK(member->ExecuteSQL(L"SELECT 'lots', count(*) FROM pg_class"));
  EXPECT_OK(run.finish(S_OK, nullptr));
  EXPECT_OK(member->ExecuteSQL(L"DELETE FROM public.lots"));
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "0");
}

// A draft is left until its maker comes, or a process that helped has finished it.
TEST_F(StandingOutputsOnServer, OfADeadRunLeaveTheOldTableAlone) {
  closeWorkspace();
  for (const bool isHelped : {false, true}) {
    makeTable("");
    const auto work = [&] {
      auto run = std::make_unique<ReplacedOutputs>(true);
      rewrite(L"new");
      return run;
    };
    KilledChild starter(work);
    EXPECT_EQ(seen(), "old1 old2|t");
    if (isHelped) {
      const auto helped = Replacement::helpWith(lots());
      const auto output = query<ITable>(lots().open());
      EXPECT_EQ(valuesOf(output.get(), L"name"), "new");
      starter.kill();
      // The starter is dead, but the draft must stay as long as the helper has not finished it.
      EXPECT_EQ(drafts(), "1");
      Replacement::keepAbandoned(lots());
    }
    starter.kill();
    // found comes first because looking at the path through Place is what settles a dead run; the
    // SQL in seen and drafts would only report what is there.
    EXPECT_EQ(found(), isHelped ? 1 : 2);
    EXPECT_EQ(seen(), isHelped ? "new|t" : "old1 old2|t");
    EXPECT_EQ(drafts(), "0");
  }
}

// Only its maker may drop a draft.
TEST_F(StandingOutputsOnServer, OfADeadColleagueAreInNobodysWay) {
  const std::string colleague = office() + "_colleague";
  makeTable("CREATE ROLE " + colleague + " LOGIN PASSWORD 'secret' IN ROLE " + office());
  makeOwnTables();
  closeWorkspace();
  // The dead run belongs to the office's own role, so the colleague who works next is not the
  // maker of the draft it leaves.
  KilledChild{[&] {
    auto run = std::make_unique<ReplacedOutputs>(true);
    rewrite(L"dead");
    return run;
  }};
  EXPECT_EQ(drafts(), "1");
  {
    const Place place = lotsFor(colleague);
    ReplacedOutputs run(true);
    EXPECT_OK(deleteOutput(place)) << pendingError();
    fill(place, {.names = {L"new"}});
    EXPECT_OK(run.finish(S_OK, nullptr)) << pendingError();
  }
  // The colleague wrote the rows, yet the table still belongs to the office. The dead draft goes
  // only when its maker looks, which found does on the next line.
  EXPECT_EQ(seen(), "new|t");
  EXPECT_EQ(found(), 1);
  EXPECT_EQ(drafts(), "0");
  // A role that still owns something or holds privileges cannot be dropped, so these go first.
  ask("DROP OWNED BY " + colleague + "; DROP ROLE " + colleague);
}

}  // namespace
}  // namespace qiro::test
