// Databases as people have them: names in their language, tables in parts, rules, no PostGIS.
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class HabitsOnServer : public GeodatabaseOnServer {
 protected:
  // Opens the same database with the login of the workspace, for tests that need calls of the
  // store itself.
  std::shared_ptr<store::WorkspaceStore> openStore() const {
    return store::openServerGeodatabase(loginOf(*onServer->connection())).store;
  }
};

TEST_F(HabitsOnServer, NamesHaveLettersOfAllLanguages) {
  ASSERT_EQ(ask("CREATE SCHEMA \"Ämter\"; CREATE TABLE \"Über\" (id serial PRIMARY KEY, n int)"), "");
  ComPtr<ITable> table;
  // The table is called Über. Upper and lower case must be matched for letters outside ASCII, too,
  // or it isn't found.
  ASSERT_OK(features->OpenTable(L"über", table.out()));
  const auto store = openStore();
  const auto uber = store->openTable(L"Über");
  uber->addIndex({L"Zähler", {L"n"}, false, true, {}});
  // The index was made as Zähler. When it is gone, the one of the primary key is left, hence the 1
  // below.
  uber->deleteIndex(L"ZÄHLER");
  EXPECT_EQ(ask("SELECT count(*) FROM pg_indexes WHERE tablename = 'Über'"), "1");
  const auto fields = makeFields({makeField(L"n", qiroFieldTypeInteger)});
  // The schema is found as Ämter in spite of the small letter, while the new table keeps its name
  // as it is written here.
  ASSERT_OK(features->CreateTable(L"ämter.Straßen", fields.get(), nullptr, nullptr, L"", table.out()));
  EXPECT_EQ(ask("SELECT schemaname FROM pg_tables WHERE tablename = 'Straßen'"), "Ämter");
  EXPECT_LT(query<IDataset>(table)->Rename(L"public.Straßen"), 0);  // it would stay in its schema
  // This differs from Über in case alone, so the name counts as taken.
  EXPECT_LT(features->CreateTable(L"ÜBER", fields.get(), nullptr, nullptr, L"", table.out()), 0);
}

TEST_F(HabitsOnServer, WhatADatabaseMissesForShapesIsNamed) {
  // Both extensions go in one statement, as postgis_raster depends on postgis.
  ASSERT_EQ(ask("DROP EXTENSION postgis_raster, postgis"), "");
  const auto fields = makeFields({shapeField(qiroGeometryPoint)});
  ComPtr<IFeatureClass> made;
  const auto make = [&] {
    return features->CreateFeatureClass(L"points", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                        L"", made.out());
  };
  // The workspace was opened while PostGIS was there, so it is opened again to meet the database
  // without it.
  closeWorkspace();
  openWorkspace();
  EXPECT_LT(make(), 0);
  EXPECT_NE(pendingError().find("CREATE EXTENSION postgis"), std::string::npos);
  // The workspace stays open this time: the same call must succeed as soon as the extension is
  // there, and find it in a schema of its own.
  ASSERT_EQ(ask("CREATE EXTENSION postgis SCHEMA gis"), "");
  EXPECT_OK(make());
}

TEST_F(HabitsOnServer, PartsOfTablesStayAndRulesComeAlong) {
  // The table part belongs to whole, and roads has a rule that writes each new n into log, too.
  // The table draft has the same columns as both and is to take their places.
  ASSERT_EQ(
      ask("CREATE TABLE whole (id int, n int) PARTITION BY LIST (n); CREATE TABLE part PARTITION OF whole "
          "FOR VALUES IN (1); INSERT INTO whole VALUES (1, 1); CREATE TABLE draft (id int, n int); CREATE "
          "TABLE roads (id int, n int); CREATE TABLE log (n int); CREATE RULE noted AS ON INSERT TO roads DO "
          "ALSO INSERT INTO log VALUES (new.n)"),
      "");
  const auto store = openStore();
  // A part that was replaced would take its rows out of whole. The store must refuse, name whole
  // in its message and leave the row where it is.
  EXPECT_LT(answer([&] { store->takePlace(L"draft", L"part", L""); }), 0);
  const std::string refusal = pendingError();
  EXPECT_NE(refusal.find("whole' refers to its rows"), std::string::npos) << refusal;
  EXPECT_EQ(ask("SELECT count(*) FROM whole"), "1");
  // This also shows that the refusal has left draft as it was. Afterwards the row (1, 7) put into
  // roads must bring 7 into log, which it does if the rule has come along to the new table.
  store->takePlace(L"draft", L"roads", L"");
  EXPECT_EQ(ask("INSERT INTO roads VALUES (1, 7); SELECT n FROM log"), "7");
}

TEST_F(HabitsOnServer, RowsThatACursorLocksMayBeReferredTo) {
  ASSERT_EQ(ask("CREATE TABLE towns (id int PRIMARY KEY, n int); INSERT INTO towns VALUES (1, 1); "
                "CREATE TABLE lots (town int REFERENCES towns)"),
            "");
  ComPtr<ITable> towns;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(features->OpenTable(L"towns", towns.out()));
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(towns->Update(nullptr, VARIANT_FALSE, rows.out()));
  // The row is locked from here to the end of the transaction.
  ASSERT_OK(rows->NextRow(row.out()));
  // The foreign key makes the server take a key share lock on the town. A lock FOR UPDATE would
  // block that, one FOR NO KEY UPDATE lets it pass. After half a second of waiting the answer
  // would hold an error.
  EXPECT_EQ(ask("SET lock_timeout = 500; INSERT INTO lots VALUES (1)"), "");
  // The counterpart: a change of the row itself has to run into the time-out, or the cursor would
  // have locked nothing.
  EXPECT_NE(ask("SET lock_timeout = 500; UPDATE towns SET n = 2"), "");
  ASSERT_OK(transaction->AbortTransaction());
}

}  // namespace
}  // namespace qiro::test
