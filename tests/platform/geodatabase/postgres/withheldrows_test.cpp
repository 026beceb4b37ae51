// Triggers and rules that keep a statement from doing what it says. The server calls that a success.
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class WithheldRowsOnServer : public GeodatabaseOnServer {
 protected:
  // `other` is created as a child of t and then detached, so it has the same columns but its rows
  // do not count as rows of t, until a guard attaches it again. The guard comes last, so that the
  // rows 1 and 2 are in the table before it can withhold anything.
  ComPtr<ITable> open(const std::string& guard) {
    EXPECT_EQ(ask("SET client_min_messages = warning; DROP TABLE IF EXISTS t, other CASCADE; CREATE TABLE t "
                  "(id serial PRIMARY KEY, n int); CREATE TABLE other () INHERITS (t); ALTER TABLE other NO "
                  "INHERIT t; INSERT INTO t (n) VALUES (1), (2); " +
                  guard),
              "");
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(L"t", table.out()));
    return table;
  }
  // Runs `steps` for new rows with n above 5 and then drops the row by returning NULL. The steps
  // must end with their own semicolon and contain no single quote, as they stand inside a quoted
  // body.
  static std::string trigger(const std::string& steps) {
    return "CREATE OR REPLACE FUNCTION guard() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN " + steps +
           " RETURN NULL; END'; CREATE TRIGGER guard BEFORE INSERT ON t FOR EACH ROW WHEN (new.n > 5) EXECUTE "
           "FUNCTION guard()";
  }
  // ONLY keeps the rows of a child out of the first list. The bar divides the two tables: "1 2
  // 3|7" has the 7 in `other`, and "1 2|" has nothing there.
  std::string rows() {
    return ask(
        "SELECT (SELECT string_agg(n::text, ' ' ORDER BY n) FROM ONLY t), (SELECT string_agg(n::text, "
        "' ' ORDER BY n) FROM other)");
  }
};

TEST_F(WithheldRowsOnServer, NewOnesAreToldUnlessTheyAreElsewhere) {
  const std::string toOther = "INSERT INTO other VALUES (new.id, new.n)";
  // Each case inserts 3 and 7. The bare trigger drops the 7, which is then nowhere, so the author
  // is told. Where the 7 is sent to `other` it is not lost, and the insert counts as a success
  // although t does not have it. DO ALSO leaves both rows in both tables.
  const struct {
    std::string guard;
    bool isTold;
    const char* left;
  } cases[] = {
      {trigger(""), true, "1 2 3|"},
      {"CREATE RULE guard AS ON INSERT TO t DO INSTEAD NOTHING", true, "1 2|"},
      {"CREATE RULE guard AS ON INSERT TO t WHERE new.n > 5 DO INSTEAD NOTHING", true, "1 2 3|"},
      {"CREATE RULE guard AS ON INSERT TO t WHERE new.n > 5 DO INSTEAD " + toOther, false, "1 2 3|7"},
      {"CREATE RULE guard AS ON INSERT TO t DO ALSO " + toOther, false, "1 2 3 7|3 7"},
      {"ALTER TABLE other INHERIT t; " + trigger(toOther + ";"), false, "1 2 3|7"}};
  for (const auto& each : cases) {
    for (const bool wantsIds : {false, true}) {
      SCOPED_TRACE(each.guard + (wantsIds ? ", with ids" : ""));
      const auto table = open(each.guard);
      ComPtr<ICursor> inserts;
      ComPtr<IRowBuffer> buffer;
      ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
      ASSERT_OK(table->CreateRowBuffer(buffer.out()));
      bool isTold = false;
      for (const int n : {3, 7}) {
        Variant id;
        ASSERT_OK(setValue(buffer.get(), L"n", Variant(n)));
        // The results are gathered over both rows and the flush, since it does not matter which
        // call reports the loss.
        isTold |= FAILED(inserts->InsertRow(buffer.get(), wantsIds ? id.out() : nullptr));
      }
      isTold |= FAILED(inserts->Flush());
      EXPECT_EQ(isTold, each.isTold) << pendingError();
      EXPECT_EQ(rows(), each.left);
      pendingError();
    }
  }
}

// The trigger adds to an old row what a new one holds: the call fails, but nothing is lost.
TEST_F(WithheldRowsOnServer, TheMessageSaysWhatStays) {
  for (const bool inTransaction : {false, true}) {
    // The 3 is stored as usual. The 7 is withheld, but row 1 becomes 1 + 7 = 8, so the tables end
    // as "2 3 8|".
    const auto table = open(trigger("UPDATE t SET n = n + new.n WHERE id = 1;"));
    const auto transaction = query<IWorkspaceTransaction>(workspace);
    ComPtr<IRow> row;
    if (inTransaction) {
      ASSERT_OK(transaction->StartTransaction());
    }
    for (const int n : {3, 7}) {
      ASSERT_OK(table->CreateRow(row.out()));
      ASSERT_OK(setValue(row.get(), L"n", Variant(n)));
      const HRESULT stored = row->Store();
      EXPECT_EQ(FAILED(stored), n == 7);
    }
    const std::string words = pendingError();
    EXPECT_NE(words.find("and all other rows, are kept"), std::string::npos) << words;
    EXPECT_EQ(words.find("if the transaction is") != std::string::npos, inTransaction) << words;
    if (inTransaction) {
      // The failed store must not spoil the transaction: the 3 and the 8 are committed.
      ASSERT_OK(transaction->CommitTransaction());
    }
    EXPECT_EQ(rows(), "2 3 8|");
  }
}

// Whatever tells them apart.
TEST_F(WithheldRowsOnServer, ThoseToDeleteAreTold) {
  for (const std::string key : {"id serial PRIMARY KEY, n int", "id text PRIMARY KEY, n int", "n int"}) {
    SCOPED_TRACE(key);
    // The CASE has no ELSE, so it gives NULL for the row with n = 2, and that one is kept; the
    // other two could be deleted.
    ASSERT_EQ(
        ask("SET client_min_messages = warning; DROP TABLE IF EXISTS fixed; CREATE TABLE fixed (" + key +
            "); INSERT INTO fixed SELECT " + (key == "n int" ? "" : "n, ") +
            "n FROM generate_series(1, 3) n; CREATE OR REPLACE FUNCTION fix() RETURNS trigger LANGUAGE plpgsql AS "
            "'BEGIN RETURN CASE WHEN old.n <> 2 THEN old END; END'; CREATE TRIGGER fix BEFORE DELETE ON fixed FOR "
            "EACH ROW EXECUTE FUNCTION fix()"),
        "");
    ComPtr<ITable> table;
    ASSERT_OK(features->OpenTable(L"fixed", table.out()));
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(table->Update(where(L"n = 2").get(), VARIANT_TRUE, cursor.out()));
    ASSERT_OK(cursor->NextRow(row.out()));
    EXPECT_LT(cursor->DeleteRow(), 0);
    EXPECT_NE(pendingError().find("policy of the table keeps them"), std::string::npos);
    cursor.reset();
    // Without a filter all three rows are meant. The trigger would let 1 and 3 go, so the count of
    // 3 shows that their deletion was undone.
    EXPECT_LT(table->DeleteSearchedRows(nullptr), 0);
    EXPECT_NE(pendingError().find("policy of the table keeps them"), std::string::npos);
    EXPECT_EQ(ask("SELECT count(*) FROM fixed"), "3") << "all or nothing";
  }
}

TEST_F(WithheldRowsOnServer, ChangedOnesAreTold) {
  // Without a condition the rule stops the whole update. With it only the row with 1 is withheld,
  // and the 2 would become 9 if the rest were kept.
  for (const std::string condition : {"", " WHERE old.n = 1"}) {
    SCOPED_TRACE(condition);
    const auto table = open("CREATE RULE guard AS ON UPDATE TO t" + condition + " DO INSTEAD NOTHING");
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"n", Variant(9)));
    EXPECT_LT(table->UpdateSearchedRows(nullptr, buffer.get()), 0);
    EXPECT_NE(pendingError().find("a rule of the table keeps them"), std::string::npos);
    EXPECT_EQ(rows(), "1 2|") << "all or nothing";
  }
}

}  // namespace
}  // namespace qiro::test
