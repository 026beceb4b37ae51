// Deliveries of rows that the table has already, all of them or some.
#include "platform/geodatabase/idset.h"
#include "qiro/copying/objectids.h"
#include "tests/copying/copytest.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using RefusedRows = OfEveryKind<Copies>;
// Runs the tests of this fixture once for each kind of storage. The two fixtures further down are
// bound to one kind each, since their triggers are written in the language of that database.
INSTANTIATE_FOR_KINDS(RefusedRows);

TEST_P(RefusedRows, AreCountedAndAllOfThemAreAFailure) {
  createPoints(L"delivery", 20), createPoints(L"target", 0);
  // The index is made past the workspace, which is therefore closed before and opened again after.
  closeWorkspace();
  ASSERT_EQ(ask("CREATE UNIQUE INDEX names ON target (\"NAME\")"), "");
  openWorkspace();
  EXPECT_OK(copy(L"delivery", inCity(L"target"))) << told();
  EXPECT_EQ(told().find("refused"), std::string::npos) << told();

  // Less than 0 means a real failure; a success code such as S_FALSE would not do.
  EXPECT_LT(copy(L"delivery", inCity(L"target")), 0);
  EXPECT_NE(told().find("has refused all rows (20)"), std::string::npos) << told();
  EXPECT_EQ(ask("SELECT count(*) FROM target"), "20");

  closeWorkspace();
  // NUM runs from 0 to 19, so this deletes 0, 4, 8, 12 and 16. Of the next delivery 5 rows find
  // their place and 15 are refused, which makes 20 again.
  ask("DELETE FROM target WHERE \"NUM\" % 4 = 0");
  openWorkspace();
  // Lets the text below come from this copy alone, and not from the one that failed before.
  messages->Clear();
  EXPECT_OK(copy(L"delivery", inCity(L"target")));
  EXPECT_NE(told().find("15 of 20 rows were refused"), std::string::npos) << told();
  EXPECT_EQ(ask("SELECT count(*) FROM target"), "20");
}

// RAISE(FAIL) lets a row stay that it refuses: it came twice, the second time as one that was tried again.
using CopiesInFiles = OfEveryKind<Copies>;
INSTANTIATE_TEST_SUITE_P(Kinds, CopiesInFiles, ::testing::Values(Kind::file));
TEST_P(CopiesInFiles, HaveNoRowsThatATriggerHasRefused) {
  createPoints(L"delivery", 20), createPoints(L"target", 0);
  closeWorkspace();
  // An AFTER trigger runs when the row is already in the table, and FAIL does not take back what
  // the statement has done so far. The copy has to remove the row itself.
  ASSERT_EQ(
      ask("CREATE TRIGGER no_fives AFTER INSERT ON target WHEN NEW.NUM = 5 BEGIN SELECT RAISE(FAIL, 'no'); END"),
      "");
  openWorkspace();
  EXPECT_OK(copy(L"delivery", inCity(L"target"))) << told();
  EXPECT_NE(told().find("1 of 20 rows were refused"), std::string::npos) << told();
  // The sum counts the rows with NUM 5, as SQLite's comparisons give 0 or 1.
  EXPECT_EQ(ask("SELECT count(*), sum(NUM = 5) FROM target"), "19|0");
}

// A trigger that leaves all rows out refuses them; one that does something with them has its own way.
TEST_P(CopiesInFiles, FailWhereTheTableLeavesOutAllRows) {
  createPoints(L"delivery", 3);
  // The delivery has NUM 0, 1 and 2. The first trigger skips all three without doing anything,
  // which is a failure; the second lets 1 through; the third also stores none, but changes the
  // table instead.
  const struct {
    const char *rows, *steps;
    bool isFailure;
  } cases[] = {{"1", "", true}, {"NEW.NUM <> 1", "", false}, {"1", "UPDATE target SET NUM = 9;", false}};
  for (const auto& each : cases) {
    SCOPED_TRACE(std::string(each.rows) + each.steps);
    // The one row in the target gives the UPDATE of the third case something to change.
    const auto target = createPoints(L"target", 1);
    ASSERT_EQ(ask(std::string("CREATE TRIGGER guard BEFORE INSERT ON target WHEN ") + each.rows + " BEGIN " +
                  each.steps + " SELECT RAISE(IGNORE); END"),
              "");
    messages->Clear();
    EXPECT_EQ(FAILED(copy(L"delivery", inCity(L"target"))), each.isFailure) << told();
    pendingError();
    // The trigger goes with its table, so the next case can use both names again.
    ASSERT_OK(query<IDataset>(target)->Delete());
  }
}

using CopiesOnServer = OfEveryKind<Copies>;
INSTANTIATE_TEST_SUITE_P(Kinds, CopiesOnServer, ::testing::Values(Kind::server));

TEST_P(CopiesOnServer, DoubleNoTableThatIsNamedByAnotherLogin) {
  createPoints(L"places", 3);
  ASSERT_OK(
      factory->Create(folder.path().wstring().c_str(), L"other", onServer->connection().get(), 0, nullptr));
  // The second connection file is made from the same properties, so its "places" is the very table
  // that is read. Appending it to itself would give 6 rows.
  EXPECT_LT(copy(L"places", folder.file(L"other.pld/places")), 0);
  EXPECT_EQ(codes(), "572");
  EXPECT_EQ(ask("SELECT count(*) FROM places"), "3");
}

// A trigger or rule that leaves all rows out refuses them; one that does something with them has its own way.
TEST_P(CopiesOnServer, FailWhereTheTableLeavesOutAllRows) {
  createPoints(L"delivery", 3);
  // A trigger drops a row by returning NULL, and the empty text stands for a rule instead. Only
  // the first two cases lose the rows without any effect; the others store one row, change the
  // target or write elsewhere.
  const struct {
    const char* guard;
    bool isFailure;
  } cases[] = {{"BEGIN RETURN NULL; END", true},
               {"", true},
               {"BEGIN RETURN CASE WHEN new.\"NUM\" = 1 THEN new END; END", false},
               {"BEGIN UPDATE target SET \"NUM\" = 9; RETURN NULL; END", false},
               {"BEGIN INSERT INTO far VALUES (new.\"NUM\"); RETURN NULL; END", false}};
  // The foreign table leads back into this same database over a connection of its own, so what the
  // trigger writes there happens outside the session that copies.
  ASSERT_EQ(
      ask("CREATE TABLE near (num int); CREATE EXTENSION postgres_fdw; CREATE SERVER office FOREIGN DATA WRAPPER "
          "postgres_fdw OPTIONS (host '" +
          ask("SHOW unix_socket_directories") + "', dbname '" + onServer->name() +
          "'); CREATE USER MAPPING FOR PUBLIC SERVER office OPTIONS (user 'qiro'); CREATE FOREIGN TABLE far "
          "(num int) SERVER office OPTIONS (table_name 'near')"),
      "");
  for (const auto& each : cases) {
    SCOPED_TRACE(each.guard);
    // Takes the trigger or rule of the case before along with the table.
    ask("DROP TABLE IF EXISTS target");
    const std::string guard =
        *each.guard
            ? std::string("CREATE OR REPLACE FUNCTION guard() RETURNS trigger LANGUAGE plpgsql AS '") +
                  each.guard +
                  "'; CREATE TRIGGER guard BEFORE INSERT ON target FOR EACH ROW EXECUTE FUNCTION guard()"
            : "CREATE RULE guard AS ON INSERT TO target DO INSTEAD NOTHING";
    // CREATE TABLE AS takes over columns and rows but no keys, so the primary key is added. The
    // row with NUM 0 is there for the UPDATE to change.
    ASSERT_EQ(
        ask("CREATE TABLE target AS SELECT * FROM delivery WHERE \"NUM\" = 0; ALTER TABLE target ADD PRIMARY KEY "
            "(\"OBJECTID\"); " +
            guard),
        "");
    messages->Clear();
    const HRESULT copied = copy(L"delivery", inCity(L"target"));
    EXPECT_EQ(FAILED(copied), each.isFailure) << told();
    // The reason is expected in the cases that succeed too, as rows are left out there as well.
    EXPECT_NE(told().find("a trigger or rule of its own has decided so"), std::string::npos) << told();
    pendingError();
  }
  // Once for each delivered row: trying the rows a second time would let the trigger write again
  // and give 6.
  EXPECT_EQ(ask("SELECT count(*) FROM near"), "3");
}

// A selection that finds nothing: in rows that only a number of ours tells apart, and among ids like those that mean none.
TEST_P(CopiesOnServer, FindNothingWhereNothingIsSelected) {
  // The table "plain" has no key and "seen" is a view on it, while "below" has the real ids -1 and
  // 0.
  ASSERT_EQ(
      ask("CREATE TABLE plain (name text); INSERT INTO plain VALUES ('a'); CREATE VIEW seen AS TABLE plain;"
          "CREATE TABLE below (id int PRIMARY KEY, name text); INSERT INTO below VALUES (-1, 'a'), (0, 'a')"),
      "");
  for (const wchar_t* const name : {L"plain", L"seen", L"below"}) {
    ComPtr<ISelectionSet> none;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    const auto table = open(name);
    ASSERT_OK(table->Select(where(L"name = 'b'").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                            nullptr, none.out()));
    // An empty set of ids has to mean no rows. Taken for no restriction, or replaced by an id such
    // as -1, it would bring up rows named 'a'.
    ASSERT_OK(
        GetTableSearchCursor(table.get(), nullptr, idSetOf(none.get()).get(), VARIANT_FALSE, rows.out()));
    EXPECT_EQ(rows->NextRow(row.out()), S_FALSE) << pendingError();
  }
}

}  // namespace
}  // namespace qiro::test
