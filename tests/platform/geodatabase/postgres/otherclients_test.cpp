// Tables that other programs have made, and change while they are open here.
#include <thread>

#include "platform/com/losses.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Runs the table interfaces against a live PostgreSQL server while plain SQL creates, alters or
// fills the same tables from outside. A typical test prepares tables through ask(), opens one with
// open(), reads or writes through cursors and rows, and then lets ask() compare what the server
// holds, with columns joined by "|" and rows by line ends. Insert and update cursors may keep rows
// back, so a test calls Flush() before it asks the server about them. The tests share the
// fixture's workspace, whose transactions and failures therefore matter to whichever object uses
// it next.
class OtherClientsOnServer : public GeodatabaseOnServer {
 protected:
  // A failed open is recorded but does not end the test, because googletest's fatal assertions
  // cannot be used in a function that returns a value. Callers get the pointer either way.
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
  // Answers the new row's id when it is asked for, else 0.
  static std::int64_t add(ICursor* inserts, ITable* table, const wchar_t* field, const Variant& value,
                          bool wantsId = false) {
    ComPtr<IRowBuffer> buffer;
    Variant id;
    EXPECT_OK(table->CreateRowBuffer(buffer.out()));
    EXPECT_OK(setValue(buffer.get(), field, value));
    // A null id pointer tells the cursor that nobody waits for the key. Tests use both forms,
    // since a row whose id is wanted must be known to the server at once, while others can wait
    // for Flush().
    EXPECT_OK(inserts->InsertRow(buffer.get(), wantsId ? id.out() : nullptr));
    return wantsId ? id.integer() : 0;
  }
};

// The rows that came before are good; the failure belongs to who reads, not to who uses the connection next.
TEST_F(OtherClientsOnServer, ReadersTellTheirOwnFailures) {
  const auto points = createPoints(L"points", 1);
  // Only n = 700 divides by zero, so the server delivers good rows first and fails in the middle
  // of the result, not when the search begins.
  ASSERT_EQ(ask("CREATE VIEW odd AS SELECT n, 1 / (n - 700) AS part FROM generate_series(1, 1000) n"), "");
  const auto odd = open(L"odd");
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(odd->Search(nullptr, VARIANT_TRUE, rows.out()));
  // One row is fetched here and the rest stay unread, so the view's query is still under way when
  // the next lines write to points.
  ASSERT_OK(rows->NextRow(row.out()));
  ASSERT_OK(points->CreateRow(row.out()));
  ASSERT_OK(row->Store());
  EXPECT_EQ(count(points.get()), 2);
  // Starts at 1 for the row that was read before the store.
  int seen = 1;
  HRESULT next = S_OK;
  while ((next = rows->NextRow(row.out())) == S_OK) ++seen;
  // A failure is a negative HRESULT. The normal end of rows is a positive code, which would stop
  // the loop as well but must not be taken for this result.
  EXPECT_LT(next, 0) << "after " << seen << " rows";
  EXPECT_NE(pendingError().find("division by zero"), std::string::npos);
  // PostgreSQL gives up a whole transaction after an error unless a savepoint catches it. That the
  // commit works and two points remain, one from createPoints and one stored here, shows that the
  // reader's failure did not reach the writer.
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "2");
}

TEST_F(OtherClientsOnServer, ColumnsThatChangeMeanwhileAreToldByName) {
  // Table t is the pattern that each case copies. The empty copy exists only so that the first
  // DROP TABLE in the loop has something to drop.
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, a int, b int, c text); "
                "INSERT INTO t (a, b, c) SELECT 1, 2, 'x' FROM generate_series(1, 3); CREATE TABLE copy ()"),
            "");
  // In all three cases a column called a still exists afterwards, so looking for the name is not
  // enough. The first case puts the old b in its place, the second keeps the column but changes
  // its type, and the third makes a new column with the same name and type.
  const struct {
    const char* change;
    const char* field;
  } cases[] = {{"ALTER TABLE copy DROP a; ALTER TABLE copy RENAME b TO a", "'a'"},
               {"ALTER TABLE copy ALTER a TYPE real", "'a'"},
               {"ALTER TABLE copy DROP a; ALTER TABLE copy ADD a int", "'a'"}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.change);
    ASSERT_EQ(
        ask("DROP TABLE copy; CREATE TABLE copy (LIKE t INCLUDING ALL); INSERT INTO copy SELECT * FROM t"),
        "");
    const auto table = open(L"copy");
    ComPtr<ICursor> inserts, updates, reads;
    ComPtr<IRow> row;
    ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
    ASSERT_OK(table->Update(nullptr, VARIANT_FALSE, updates.out()));
    // The row and the buffer below are filled while the old columns are still valid, so both carry
    // knowledge that the ALTER TABLE makes stale.
    ASSERT_OK(updates->NextRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"a", Variant(7)));
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"a", Variant(8)));
    // ALTER TABLE needs the table for itself and would wait for a cursor that is still reading it,
    // so the update cursor goes first. The row outlives it and is stored on its own.
    updates.reset();
    ASSERT_EQ(ask(each.change), "");
    EXPECT_LT(row->Store(), 0);
    EXPECT_NE(pendingError().find(each.field), std::string::npos);
    const HRESULT inserted = inserts->InsertRow(buffer.get(), nullptr);
    // The refusal may come when the row is handed over or only when held rows are sent. If
    // InsertRow fails, Flush is not called.
    EXPECT_TRUE(FAILED(inserted) || FAILED(inserts->Flush()));
    EXPECT_NE(pendingError().find(each.field), std::string::npos);
    // Neither the 7 of the row nor the 8 of the buffer may have arrived. The test on c also
    // catches values that slipped into a neighbouring column.
    EXPECT_EQ(ask("SELECT count(*) FROM copy WHERE a IN (7, 8) OR c <> 'x'"), "0");
    inserts.reset();
    // A new cursor knows the new columns.
    ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, reads.out()));
    ASSERT_OK(reads->NextRow(row.out()));
    // In the first and third cases c moves from fourth to third place among the columns. Reading
    // 'x' from it shows that positions were looked up anew, although the table object is the one
    // opened before the change.
    EXPECT_EQ(valueOf(row.get(), L"c").text(), L"x");
  }
}

// Half of the old table and half of the new one are none.
TEST_F(OtherClientsOnServer, ATableThatOthersReplaceMeanwhileOpensWhole) {
  const std::string make = "CREATE TABLE t (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, a text)";
  ASSERT_EQ(ask(make), "");
  std::atomic<bool> isOver = false;
  // Declared after isOver and make, so it is destroyed before them, and its destructor joins. An
  // assertion that leaves the test early therefore waits for the thread while the variables it
  // uses still exist.
  const std::jthread other([&] {
    // DROP and CREATE are committed together, 1500 times over. Seen from any other session, a
    // table t exists at every moment, so an open that fails or finds no table is an error of the
    // reader.
    EXPECT_EQ(ask("DO $$ BEGIN FOR i IN 1..1500 LOOP DROP TABLE t; " + make + "; COMMIT; END LOOP; END $$"),
              "");
    // Set even if the statement failed, because EXPECT_EQ goes on; otherwise the loop below would
    // never end.
    isOver = true;
  });
  while (!isOver) {
    const auto table = open(L"t");
    ASSERT_TRUE(table);
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    table->get_Fields(fields.out());
    fields->get_FieldCount(&count);
    // The columns are id and a. Any other number means that the description was put together from
    // two different tables.
    ASSERT_EQ(count, 2);
  }
}

TEST_F(OtherClientsOnServer, FieldsWhoseNamesDifferInLetterCaseAreTwo) {
  // PostgreSQL folds unquoted names to lower case, so "Name" and name are two columns. The rows
  // hold the values crosswise: in row 1 only "Name" is 'a', in row 2 only name is. Confusing the
  // fields thus gives the wrong id.
  ASSERT_EQ(
      ask("CREATE TABLE t (id serial PRIMARY KEY, \"Name\" text, name text); INSERT INTO t (\"Name\", name) "
          "VALUES ('a', 'b'), ('b', 'a')"),
      "");
  const auto table = open(L"t");
  EXPECT_EQ(valuesOf(table.get(), L"id", where(L"name = 'a'").get()), "2");
  EXPECT_EQ(valuesOf(table.get(), L"id", where(L"\"Name\" = 'a'").get()), "1");
  // Must drop the lower-case column alone; a search that ignores case could meet "Name" first.
  ASSERT_OK(table->DeleteField(makeField(L"name", qiroFieldTypeString).get()));
  // Dropped columns stay in pg_attribute with a mark, and system columns have negative numbers, so
  // both are filtered out.
  EXPECT_EQ(ask("SELECT string_agg(attname, ' ' ORDER BY attnum) FROM pg_attribute "
                "WHERE attrelid = 't'::regclass AND attnum > 0 AND NOT attisdropped"),
            "id Name");
}

// Rows that no object id tells apart are selected, changed and deleted all the same, and no others.
TEST_F(OtherClientsOnServer, RowsWithOtherKeysAreSelectedChangedAndDeleted) {
  // The kinds of keys differ in what can go wrong: the text key holds a quote, a backslash, a
  // comma and a brace, which have a meaning in array literals; large starts at 5000000000, beyond
  // 32 bits; pairs needs two columns; nokey has none; shown is a view; parent and child repeat
  // each other's ids.
  const struct {
    const char *name, *make, *rows;
  } cases[] = {
      {"uuids", "CREATE TABLE uuids (key uuid PRIMARY KEY DEFAULT gen_random_uuid(), n int)", "uuids"},
      {"texts",
       "CREATE TABLE texts (key text PRIMARY KEY DEFAULT '\"a\\,{' || clock_timestamp()::text, n int)",
       "texts"},
      {"pairs",
       "CREATE TABLE pairs (a int DEFAULT 1, at timestamptz DEFAULT clock_timestamp(), n int, "
       "PRIMARY KEY (a, at))",
       "pairs"},
      {"large",
       "CREATE TABLE large (id bigint GENERATED ALWAYS AS IDENTITY (START 5000000000) PRIMARY KEY, n int)",
       "large"},
      {"nokey", "CREATE TABLE nokey (n int, at timestamptz DEFAULT clock_timestamp())", "nokey"},
      {"shown",
       "CREATE TABLE base (id serial PRIMARY KEY, n int); CREATE VIEW shown AS SELECT n, id FROM base",
       "shown"},
      {"parent",
       "CREATE TABLE parent (id int PRIMARY KEY, n int); "
       "CREATE TABLE child (PRIMARY KEY (id)) INHERITS (parent); INSERT INTO child VALUES (1, 1), (2, 2)",
       "child"}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    const std::string name = each.name;
    ASSERT_EQ(ask(each.make), "");
    // The child already holds (1, 1) and (2, 2). With these rows parent shows n from 1 to 5, but
    // ids 1 and 2 occur twice, as a primary key does not reach across inheritance. The rows with n
    // = 2 and n = 4 both have id 2.
    if (name == "parent") {
      ASSERT_EQ(ask("INSERT INTO parent VALUES (1, 3), (2, 4), (3, 5)"), "");
    } else {
      for (int i = 1; i <= 5; ++i)
        ASSERT_EQ(ask("INSERT INTO " + name + " (n) VALUES (" + std::to_string(i) + ")"), "");
    }
    const auto table = open(std::wstring(name.begin(), name.end()).c_str());
    ComPtr<ISelectionSet> selection;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    std::int32_t selected = 0;
    ASSERT_OK(table->Select(where(L"n IN (2, 4)").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                            nullptr, selection.out()));
    EXPECT_OK(selection->get_Count(&selected));
    EXPECT_EQ(selected, 2);
    ASSERT_OK(selection->Search(nullptr, VARIANT_FALSE, rows.out()));
    int sum = 0;
    while (rows->NextRow(row.out()) == S_OK) sum += valueOf(row.get(), L"n").integer();
    // The sum tells which two rows were selected, 2 + 4, and not just that there are two. Finding
    // them by id alone would fetch wrong rows in parent.
    EXPECT_EQ(sum, 6);
    // In parent, a deletion by id would also take the row with n = 4, which shares id 2 with this
    // one.
    ASSERT_OK(table->DeleteSearchedRows(where(L"n = 2").get()));
    ASSERT_OK(table->Update(where(L"n > 3").get(), VARIANT_FALSE, rows.out()));
    while (rows->NextRow(row.out()) == S_OK) {
      // The new values 40 and 50 still satisfy n > 3, so a cursor that met its own changes would
      // multiply them again.
      ASSERT_OK(setValue(row.get(), L"n", Variant(valueOf(row.get(), L"n").integer() * 10)));
      ASSERT_OK(rows->UpdateRow(row.get()));
    }
    ASSERT_OK(rows->Flush());
    // Row 2 is deleted, 4 and 5 are multiplied by ten, and 1 and 3 are untouched. For parent the
    // query includes the rows of child.
    EXPECT_EQ(ask("SELECT string_agg(n::text, ' ' ORDER BY n) FROM " + name), "1 3 40 50");
  }
}

TEST_F(OtherClientsOnServer, NewRowsOfAViewGetTheDefaultsOfItsTable) {
  ASSERT_EQ(
      ask("CREATE TABLE base (id serial PRIMARY KEY, n int, kind text DEFAULT 'new'); CREATE VIEW shown AS "
          "SELECT * FROM base"),
      "");
  const auto shown = open(L"shown");
  ComPtr<ICursor> inserts;
  ASSERT_OK(shown->Insert(VARIANT_TRUE, inserts.out()));
  // Only n is given. The server fills in a default just for columns that an INSERT leaves out, so
  // id and kind must not be sent as NULL; a view itself shows no defaults that could hint at this.
  add(inserts.get(), shown.get(), L"n", Variant(5));
  ASSERT_OK(inserts->Flush());
  EXPECT_EQ(ask("SELECT * FROM base"), "1|5|new");
}

// What only the server can read goes there as a text.
TEST_F(OtherClientsOnServer, NewRowsHaveValuesOfAnyType) {
  // The texts are already in the form in which the server prints these types, so the comparison
  // below can expect exactly what was written.
  const std::pair<const char*, const wchar_t*> cases[] = {
      {"mood", L"happy"}, {"int[]", L"{1,2}"}, {"inet", L"10.0.0.1/8"}, {"int4range", L"[1,5)"}};
  ASSERT_EQ(ask("CREATE TYPE mood AS ENUM ('sad', 'happy')"), "");
  for (const auto& [type, value] : cases) {
    SCOPED_TRACE(type);
    ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, v " + std::string(type) + ")"), "");
    const auto table = open(L"t");
    ComPtr<ICursor> inserts;
    ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
    // A null comes first, so the column's type has to be right even for a row without a value. It
    // counts in count(*) but not in count(v), which gives 3 and 2.
    add(inserts.get(), table.get(), L"v", Variant::null());
    // Once without and once with a wanted id, so that both ways of inserting carry the text to a
    // column of this type.
    for (const bool wantsId : {false, true}) add(inserts.get(), table.get(), L"v", Variant(value), wantsId);
    ASSERT_OK(inserts->Flush());
    EXPECT_EQ(ask("SELECT count(*), count(v), max(v::text) FROM t"), "3|2|" + narrow(value));
    // The next case makes t again with another type for v. DROP TABLE also has to get its lock
    // although the table object and the cursor are still there.
    EXPECT_EQ(ask("DROP TABLE t"), "");
  }
}

TEST_F(OtherClientsOnServer, ViewsAreWrittenByTheirRules) {
  // The insert rule has no RETURNING clause, and PostgreSQL refuses INSERT ... RETURNING on a view
  // with such a rule.
  ASSERT_EQ(ask("CREATE TABLE base (id serial PRIMARY KEY, n int); INSERT INTO base (n) VALUES (1); "
                "CREATE VIEW shown AS SELECT id, n FROM base; "
                "CREATE RULE a AS ON INSERT TO shown DO INSTEAD INSERT INTO base (n) VALUES (new.n); "
                "CREATE RULE b AS ON UPDATE TO shown DO INSTEAD UPDATE base SET n = new.n WHERE id = old.id"),
            "");
  const auto shown = open(L"shown");
  ComPtr<ICursor> inserts, updates;
  ComPtr<IRow> row;
  ASSERT_OK(shown->Update(nullptr, VARIANT_FALSE, updates.out()));
  ASSERT_OK(updates->NextRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"n", Variant(7)));
  ASSERT_OK(updates->UpdateRow(row.get()));
  ASSERT_OK(updates->Flush());
  ASSERT_OK(shown->Insert(VARIANT_TRUE, inserts.out()));
  // Asks for the id although the rule cannot return one. The test does not look at the answer;
  // what counts is that the insert succeeds and the row arrives.
  add(inserts.get(), shown.get(), L"n", Variant(8), true);
  ASSERT_OK(inserts->Flush());
  EXPECT_EQ(ask("SELECT string_agg(n::text, ' ' ORDER BY id) FROM base"), "7 8");
}

// The keys of parent and child are the same, and times are finer here than in a copy.
TEST_F(OtherClientsOnServer, CopiesHaveAllRowsWhoseKeysAreTheSameThere) {
  // Parent shows the ids 1, 2, 1, 2. The four times are one microsecond apart, so they become
  // equal when stored less finely. Either way a copy that insisted on unique keys would lose rows.
  ASSERT_EQ(ask("CREATE TABLE parent (id int PRIMARY KEY); CREATE TABLE child () INHERITS (parent); "
                "INSERT INTO parent VALUES (1), (2); INSERT INTO child VALUES (1), (2); "
                "CREATE TABLE times (at timestamptz PRIMARY KEY); "
                "INSERT INTO times SELECT '2020-01-01'::timestamptz + n * interval '1 us' FROM "
                "generate_series(1, 4) n"),
            "");
  for (const wchar_t* const name : {L"parent", L"times"}) {
    // The copy goes into the same workspace, so its name needs the suffix.
    const auto copy = copyTable(*open(name), std::wstring(name) + L"_copy", *workspace);
    ASSERT_TRUE(copy);
    EXPECT_EQ(count(copy.get()), 4);
  }
}

TEST_F(OtherClientsOnServer, OneOfTwoRowsThatHoldTheSameIsNotDeletedAlone) {
  // No key and no other column tells the two rows with 1 apart.
  ASSERT_EQ(ask("CREATE TABLE twins (n int); INSERT INTO twins VALUES (1), (1), (2)"), "");
  const auto twins = open(L"twins");
  ComPtr<IRow> row;
  ComPtr<ICursor> rows;
  ASSERT_OK(twins->Search(where(L"n = 1").get(), VARIANT_FALSE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  // Deleting by content would remove both rows, so the call has to fail and leave all three in
  // place.
  EXPECT_LT(row->Delete(), 0);
  EXPECT_EQ(ask("SELECT count(*) FROM twins"), "3");
}

// Whoever gives the keys: the same rows are there for callers who ask for their ids, and for those who do
// not.
TEST_F(OtherClientsOnServer, KeysAreTheServersToGive) {
  // next_key() doubles the sequence's value, so keys cannot be foretold by counting on from the
  // last one. The trigger sets id itself, whatever the client has sent.
  ASSERT_EQ(
      ask("CREATE SEQUENCE common START 10; CREATE FUNCTION next_key() RETURNS int LANGUAGE sql AS 'SELECT "
          "nextval(''common'')::int * 2'; CREATE FUNCTION give_key() RETURNS trigger LANGUAGE plpgsql AS "
          "'BEGIN NEW.id := nextval(''common''); RETURN NEW; END'"),
      "");
  // Here the key comes from a shared sequence, a function, an identity column that refuses given
  // values, a small sequence, nobody at all, or a trigger. For plain, the program has to find a
  // free number itself.
  const struct {
    const char *name, *key, *after;
  } cases[] = {{"shared", "int PRIMARY KEY DEFAULT nextval('common')", ""},
               {"made", "int PRIMARY KEY DEFAULT next_key()", ""},
               {"always", "int GENERATED ALWAYS AS IDENTITY PRIMARY KEY", ""},
               {"small", "smallserial PRIMARY KEY", ""},
               {"plain", "int PRIMARY KEY", ""},
               {"triggered", "int PRIMARY KEY",
                "CREATE TRIGGER gives BEFORE INSERT ON triggered FOR EACH ROW EXECUTE FUNCTION give_key()"}};
  for (const auto& each : cases) {
    const std::string name = each.name;
    SCOPED_TRACE(name);
    // The trigger's statement stands behind CREATE TABLE, because it needs the table to exist.
    ASSERT_EQ(ask("CREATE TABLE " + name + " (id " + each.key + ", n int); " + each.after), "");
    const auto table = open(std::wstring(name.begin(), name.end()).c_str());
    ComPtr<ICursor> inserts;
    std::string told;
    ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
    for (int n = 0; n < 40; ++n) {
      // Rows with even n ask for their id and rows with odd n do not, so the two ways of inserting
      // alternate on one cursor and must not mix up keys or order.
      const std::int64_t id = add(inserts.get(), table.get(), L"n", Variant(n), n % 2 == 0);
      // Collects pairs such as "12=4" for id 12 and n 4 in the order of n, the form that
      // string_agg yields below.
      if (n % 2 == 0) told += (told.empty() ? "" : " ") + std::to_string(id) + "=" + std::to_string(n);
      if (n == 20) {
        // Held rows must arrive before the other client inserts: for plain it takes max(id) + 1,
        // which is right only if all earlier rows are visible. The 19 rows that follow must then
        // avoid the key it took.
        ASSERT_OK(inserts->Flush());
        ASSERT_EQ(ask("INSERT INTO " + name +
                      (name == "plain" ? " SELECT max(id) + 1, 100 FROM plain" : " (n) VALUES (100)")),
                  "");
      }
    }
    ASSERT_OK(inserts->Flush());
    // The other client's row has n = 100, which is even too, so it is left out explicitly. Each id
    // that was told must belong to the very row it was told for.
    EXPECT_EQ(ask("SELECT string_agg(id || '=' || n, ' ' ORDER BY n) FROM " + name +
                  " WHERE n % 2 = 0 AND n < 100"),
              told);
    // 40 rows from the cursor and one from the other client.
    EXPECT_EQ(ask("SELECT count(*) FROM " + name), "41");
  }
}

TEST_F(OtherClientsOnServer, ShapesOfFilesFitUndeclaredColumns) {
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, geom geometry)"), "");
  const auto table = open(L"t");
  // The column names neither a kind of shape nor a system, so both are accepted. An envelope must
  // arrive as an area: 4 by 4 gives 16, while the point gives 0.
  for (const Shape& each : {Shape::point(1, 2), Shape::envelope({0, 0, 4, 4})}) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(
        setValue(row.get(), L"geom", Variant(static_cast<IUnknown*>(makeGeometry(each, nullptr).get()))));
    ASSERT_OK(row->Store());
  }
  EXPECT_EQ(ask("SELECT string_agg(ST_Area(geom)::text, ' ' ORDER BY id) FROM t"), "0 16");
}

// Four clients move money between accounts: none is made, none is lost.
TEST_F(OtherClientsOnServer, RowsThatAnUpdateCursorReadsWaitForTheirTransaction) {
  ASSERT_EQ(
      ask("CREATE TABLE accounts (id int PRIMARY KEY, money int); INSERT INTO accounts SELECT n, 100 FROM "
          "generate_series(1, 3) n"),
      "");
  const auto accounts = open(L"accounts");
  // These threads join when they are destroyed. The counter moved is declared after them and would
  // go first, hence the explicit clear() further down.
  std::vector<std::jthread> clients;
  std::atomic<int> moved = 0;
  for (int client = 0; client < 4; ++client) {
    clients.emplace_back([&, client] {
      const auto transaction = query<IWorkspaceTransaction>(workspace);
      for (int i = 0; i < 30; ++i) {
        if (FAILED(transaction->StartTransaction())) return;
        // The pairs go round in a circle: client 0 moves from 1 to 2, then 2 to 3, then 3 to 1.
        // Clients 0 to 2 start at different places, and client 3 follows the same pairs as client
        // 0, so they meet on the same rows.
        const int from = 1 + (client + i) % 3, to = 1 + (client + i + 1) % 3;
        const std::wstring both = L"id IN (" + std::to_wstring(from) + L", " + std::to_wstring(to) + L")";
        ComPtr<ICursor> rows;
        ComPtr<IRow> row;
        // The rows must be locked as they are read. If two clients both read 100 and each wrote
        // 99, one withdrawal would vanish while both deposits counted.
        bool isWhole = SUCCEEDED(accounts->Update(where(both.c_str()).get(), VARIANT_FALSE, rows.out()));
        while (isWhole && rows->NextRow(row.out()) == S_OK) {
          const int change = valueOf(row.get(), L"id").integer() == from ? -1 : 1;
          // The first failure ends the loop, and the transaction is then aborted, so a withdrawal
          // without its deposit is not kept.
          isWhole = SUCCEEDED(setValue(row.get(), L"money",
                                       Variant(valueOf(row.get(), L"money").integer() + change))) &&
                    SUCCEEDED(rows->UpdateRow(row.get()));
        }
        // The cursor is let go before the transaction ends in either way.
        rows.reset();
        if (isWhole && SUCCEEDED(transaction->CommitTransaction()))
          ++moved;
        else
          transaction->AbortTransaction();
      }
    });
  }
  // Joins all clients, so the checks see the final state.
  clients.clear();
  // Some of the 120 moves may fail, for example when two clients wait for each other. But the sum
  // would also be 300 if nothing had moved, so a fair number must succeed.
  EXPECT_GT(moved, 20);
  EXPECT_EQ(ask("SELECT sum(money) FROM accounts"), "300");
}

TEST_F(OtherClientsOnServer, ShapesOfAnUndeclaredColumnKeepTheirSystemAndHeight) {
  // Three of the four shapes have SRID 4326, one has 25832, and only the second has a height. The
  // column itself declares none of this.
  ASSERT_EQ(
      ask("CREATE TABLE t (id serial PRIMARY KEY, note text, geom geometry); INSERT INTO t (geom) VALUES "
          "('SRID=4326;POINT(9 50)'), ('SRID=4326;POINT Z (10 51 7)'), ('SRID=25832;POINT(500000 5538630)'), "
          "('SRID=4326;POLYGON((0 0, 4 0, 4 4, 0 0))')"),
      "");
  const auto table = open(L"t");
  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> feature;
  ASSERT_OK(query<IFeatureClass>(table)->Update(nullptr, VARIANT_FALSE, rows.out()));
  while (rows->NextFeature(feature.out()) == S_OK) {
    ComPtr<IGeometry> shape;
    ComPtr<IEnvelope> box;
    double x = 0;
    ASSERT_OK(feature->get_ShapeCopy(shape.out()));
    ASSERT_OK(shape->get_Envelope(box.out()));
    ASSERT_OK(box->get_XMin(&x));
    EXPECT_LT(x, 11);  // all in the system that most of them have
    // Each shape is written back just as it was handed out. The third was converted for reading,
    // yet its row must keep its own system, and the second must keep its Z.
    ASSERT_OK(feature->putref_Shape(shape.get()));
    ASSERT_OK(rows->UpdateFeature(feature.get()));
  }
  ASSERT_OK(rows->Flush());
  // The middle value is empty for points, since a point has no boundary to take a vertex from.
  // ST_Zmflag answers 2 for a shape with Z and 0 for a flat one.
  EXPECT_EQ(ask("SELECT ST_SRID(geom), round(ST_X(ST_PointN(ST_Boundary(ST_Envelope(geom)), 1))), "
                "ST_Zmflag(geom) FROM t WHERE id IN (2, 3) ORDER BY id"),
            "4326||2\n25832||0");
}

// The one point in another system comes behind more rows than opening looks at.
TEST_F(OtherClientsOnServer, ShapesOfAnUndeclaredColumnAreFoundWhereTheyLie) {
  // The first 10100 points lie at y = 20 with x up to 10.1. The last one has coordinates in the
  // hundred thousands and millions, and lies near x = 9, y = 50 in the system of the others.
  ASSERT_EQ(
      ask("CREATE TABLE t (id serial PRIMARY KEY, geom geometry); CREATE INDEX ON t USING gist (geom); "
          "INSERT INTO t (geom) SELECT ST_SetSRID(ST_MakePoint(n * 0.001, 20), 4326) FROM "
          "generate_series(1, 10100) n; INSERT INTO t (geom) VALUES ('SRID=25832;POINT(500000 5538630)')"),
      "");
  const auto table = open(L"t");
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(filter->putref_Geometry(query<IGeometry>(makeEnvelope({8.9, 49, 9.1, 51}, nullptr)).get()));
  ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
  // The filter's box covers y from 49 to 51, where only the odd point lies. Comparing its raw
  // coordinates with the box would find nothing.
  EXPECT_EQ(count(table.get(), query<IQueryFilter>(filter).get()), 1);
  ComPtr<IEnvelope> envelope;
  double top = 0;
  ASSERT_OK(query<IGeoDataset>(table)->get_Extent(envelope.out()));
  ASSERT_OK(envelope->get_YMax(&top));
  // Without the odd point the top would be 20, and with its unconverted coordinates it would be
  // 5538630.
  EXPECT_NEAR(top, 50, 0.01);
}

TEST_F(OtherClientsOnServer, DefaultsAndTriggersFindTheirUsersNamesAndTimes) {
  // The function names log without a schema, and now() becomes a timestamp without zone. Both
  // depend on settings of the session that inserts, its search path and its time zone, which must
  // therefore fit those that ask() has.
  ASSERT_EQ(ask("CREATE TABLE log (n int); CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN "
                "INSERT INTO log VALUES (NEW.n); RETURN NEW; END'; "
                "CREATE TABLE t (id serial PRIMARY KEY, n int, made timestamp DEFAULT now()); "
                "CREATE TRIGGER notes AFTER INSERT OR UPDATE ON t FOR EACH ROW EXECUTE FUNCTION note()"),
            "");
  const auto table = open(L"t");
  ComPtr<ICursor> inserts;
  ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
  add(inserts.get(), table.get(), L"n", Variant(5));
  add(inserts.get(), table.get(), L"n", Variant(6), true);
  ASSERT_OK(inserts->Flush());
  // A session in another time zone would as a rule store a time outside this hour, either too
  // early or in the future.
  EXPECT_EQ(ask("SELECT count(*) FROM t WHERE made BETWEEN now()::timestamp - interval '1 hour' AND "
                "now()::timestamp"),
            "2");
  EXPECT_EQ(ask("SELECT string_agg(n::text, ' ' ORDER BY n) FROM log"), "5 6");
}

TEST_F(OtherClientsOnServer, NumbersBeyondTheirFieldAreRefused) {
  ASSERT_EQ(
      ask("CREATE TABLE t (id serial PRIMARY KEY, whole int, large bigint, single real, exact numeric)"), "");
  const auto table = open(L"t");
  const double endless = std::numeric_limits<double>::infinity();
  // An int ends at 2147483647, a bigint near 9.2e18 and a real near 3.4e38. Infinity has no place
  // in a bigint at all.
  const std::pair<const wchar_t*, double> refused[] = {
      {L"whole", 3e9}, {L"large", 1e30}, {L"large", endless}, {L"single", 1e300}};
  for (const auto& [field, value] : refused) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    const HRESULT put = setValue(row.get(), field, Variant(value));
    // The value may be refused when it is set or when the row is stored; the second is tried only
    // if the first let it pass.
    EXPECT_TRUE(FAILED(put) || FAILED(row->Store())) << narrow(field);
  }
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  // Unlike the columns above, numeric can hold infinity, so this value must not be refused with
  // them.
  ASSERT_OK(setValue(row.get(), L"exact", Variant(endless)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT exact FROM t"), "Infinity");  // and none of the others is there
}

// The server's numbers and times are finer than those that callers see.
TEST_F(OtherClientsOnServer, ValuesThatAreWrittenBackAsTheyWereReadStayWhatTheyWere) {
  // 9007199254740993 is 2^53 + 1, the first whole number that a double cannot hold. The numeric
  // has 23 decimal places, and the times have microseconds, one of them before 1970.
  ASSERT_EQ(ask("CREATE TABLE fine (id serial PRIMARY KEY, big bigint, exact numeric, at timestamptz, plain "
                "timestamp); INSERT INTO fine (big, exact, at, plain) VALUES (9007199254740993, "
                "0.12345678901234567890123, '2024-02-29 10:20:30.123456Z', '1969-02-28 10:20:30.123456')"),
            "");
  const std::string before = ask("SELECT * FROM fine");
  const auto fine = open(L"fine");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(fine->Update(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  // Every field is set to what the caller was shown, which may be coarser than what the server
  // has. Such a value has to count as unchanged, or the rounded one would replace the original.
  for (const wchar_t* const field : {L"big", L"exact", L"at", L"plain"})
    ASSERT_OK(setValue(row.get(), field, valueOf(row.get(), field)));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(ask("SELECT * FROM fine"), before);
  // The counterpart: values that really differ are written, through the same row and cursor that
  // have already done one update.
  ASSERT_OK(setValue(row.get(), L"big", Variant(7)));
  ASSERT_OK(setValue(row.get(), L"exact", Variant(0.5)));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(ask("SELECT big, exact FROM fine"), "7|0.5");
}

TEST_F(OtherClientsOnServer, NewRowsHaveIdsWhateverTheServerCountsTo) {
  // After setval the next key is 3000000001, which exceeds a 32-bit signed integer. The expected
  // text is what setval itself returns.
  ASSERT_EQ(
      ask("CREATE TABLE old (id bigserial PRIMARY KEY, n int); SELECT setval('old_id_seq', 3000000000)"),
      "3000000000");
  const auto old = open(L"old");
  ComPtr<IRow> row;
  ASSERT_OK(old->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"n", Variant(1)));
  ASSERT_OK(row->Store());
  std::int32_t id = 0;
  // get_OID fills 32 bits and cannot hold the server's key. The number only has to lead GetRow
  // back to the same row, which the update below confirms.
  ASSERT_OK(row->get_OID(&id));
  ASSERT_OK(old->GetRow(id, row.out()));
  ASSERT_OK(setValue(row.get(), L"n", Variant(2)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT id, n FROM old"), "3000000001|2");
}

TEST_F(OtherClientsOnServer, ShapesBringTheirSystemIntoAColumnThatHasNone) {
  // bare declares nothing about its shapes; half declares that they are points but not their
  // system.
  ASSERT_EQ(ask("CREATE TABLE bare (id serial PRIMARY KEY, g geometry); CREATE TABLE half (id serial PRIMARY "
                "KEY, g geometry(Point))"),
            "");
  const auto points = createPoints(L"points", 2);
  for (const wchar_t* const name : {L"bare", L"half"}) {
    const auto target = open(name);
    ComPtr<IRow> row;
    ASSERT_OK(target->CreateRow(row.out()));
    ASSERT_OK(query<IFeature>(row)->putref_Shape(
        makeGeometry(Shape::point(7, 8), spatialReferenceOf(3035).get()).get()));
    ASSERT_OK(row->Store());
    // The SRID comes from the shape that was stored, and the coordinates stay 7 and 8: nothing is
    // converted, as the column has no system to convert to.
    EXPECT_EQ(ask("SELECT ST_SRID(g), ST_AsText(g) FROM " + narrow(name)), "3035|POINT(7 8)");
  }
}

TEST_F(OtherClientsOnServer, ARowWhoseReferenceWaitsDoesNotTakeTheOthersWithIt) {
  // A deferred reference is checked at commit and not at the INSERT, so the faulty row is noticed
  // only after all rows sent with it have been accepted.
  ASSERT_EQ(
      ask("CREATE TABLE towns (id int PRIMARY KEY); INSERT INTO towns VALUES (1); CREATE TABLE lots (id "
          "serial PRIMARY KEY, town int REFERENCES towns DEFERRABLE INITIALLY DEFERRED)"),
      "");
  const auto lots = open(L"lots");
  ComPtr<ICursor> inserts;
  ASSERT_OK(lots->Insert(VARIANT_TRUE, inserts.out()));
  // Only the row with i = 40 points to town 2, which does not exist. add() expects every InsertRow
  // to succeed, so the failure may show itself in Flush() at the earliest.
  for (int i = 0; i < 100; ++i) add(inserts.get(), lots.get(), L"town", Variant(i == 40 ? 2 : 1));
  EXPECT_LT(inserts->Flush(), 0);
  EXPECT_NE(pendingError().find("town"), std::string::npos);
  // The 99 good rows must be there even if they were sent together with the bad one and failed
  // with it at first.
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "99");

  const auto transaction = query<IWorkspaceTransaction>(workspace);  // here the town may still come
  ASSERT_OK(transaction->StartTransaction());
  // The same cursor goes on after its failure. Within the caller's transaction, Flush() must not
  // force the check, since town 3 is added only afterwards.
  add(inserts.get(), lots.get(), L"town", Variant(3));
  ASSERT_OK(inserts->Flush());
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO towns VALUES (3)"));
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT count(*) FROM lots"), "100");
}

TEST_F(OtherClientsOnServer, WhatACallerSetsEndsWithHisCall) {
  ASSERT_EQ(ask("CREATE TABLE seen (id serial PRIMARY KEY, zone text DEFAULT current_setting('TimeZone'))"),
            "");
  // The first row records the time zone before anyone changes it, as the measure for the later
  // ones.
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO seen DEFAULT VALUES"));
  // Each setting would show in the next insert if it lasted: another zone in the row, a refused
  // write, or a role that may read but not insert.
  for (const wchar_t* const statement :
       {L"SET TimeZone = 'Asia/Tokyo'", L"SET default_transaction_read_only = on",
        L"SET ROLE pg_read_all_data"}) {
    ASSERT_OK(workspace->ExecuteSQL(statement));
    EXPECT_OK(workspace->ExecuteSQL(L"INSERT INTO seen DEFAULT VALUES")) << narrow(statement);
  }
  // One row from before the loop and three from within it, all with the same zone.
  EXPECT_EQ(ask("SELECT count(*), count(DISTINCT zone) FROM seen"), "4|1");
}

TEST_F(OtherClientsOnServer, CopiesHearOfDatesThatHaveNoPlace) {
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, until timestamp); "
                "INSERT INTO t (until) VALUES ('infinity'), ('2024-02-29'), (NULL)"),
            "");
  std::vector<std::wstring> told;
  // The object is not passed to valuesOf(); it hears of losses while it exists, so it has to be
  // made before the reading starts.
  Losses losses(L"t", [&](const std::wstring& sentence) { told.push_back(sentence); });
  valuesOf(open(L"t").get(), L"until");
  losses.done();
  // Only 'infinity' is a loss. The ordinary date and the NULL are read as they are and must not be
  // counted.
  ASSERT_EQ(told.size(), 1U);
  EXPECT_TRUE(told[0].starts_with(L"t: 1 value of 'until' was infinite")) << narrow(told[0]);
}

TEST_F(OtherClientsOnServer, TextsOfAFieldThatWasWidenedElsewhereMayBeLonger) {
  const auto points = createPoints(L"points", 1);  // NAME has 40 letters
  ASSERT_EQ(ask("ALTER TABLE points ALTER \"NAME\" TYPE varchar(80)"), "");
  // Gives the open table time to notice that its column has changed.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  ComPtr<IRow> row;
  ASSERT_OK(points->GetRow(1, row.out()));
  // 70 letters are too many for the old width of 40 and fit the new one of 80, so a check against
  // the remembered width would refuse them.
  ASSERT_OK(setValue(row.get(), L"NAME", Variant(std::wstring(70, L'x').c_str())));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT length(\"NAME\") FROM points"), "70");
}

TEST_F(OtherClientsOnServer, IndexesOfOthersStay) {
  const auto points = createPoints(L"points", 0);
  // Neither index comes from this program: one lies on the shapes, the other is unique. They exist
  // before the insert cursor is opened.
  ASSERT_EQ(ask("CREATE INDEX theirs ON points USING gist (\"Shape\"); CREATE UNIQUE INDEX alone ON points "
                "(\"NUM\")"),
            "");
  ComPtr<ICursor> inserts;
  ASSERT_OK(points->Insert(VARIANT_TRUE, inserts.out()));
  // Enough rows for a load in bulk, where dropping indexes and building them again would pay off.
  // Those that others have made must not be lost by it.
  for (int i = 0; i < 20'000; ++i) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(points->CreateRowBuffer(buffer.out()));
    buffer->put_Value(2, Variant(i));
    ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
  }
  ASSERT_OK(inserts->Flush());
  // The four are theirs, alone and the two that the table had before.
  EXPECT_EQ(ask("SELECT count(*), bool_or(relname = 'theirs') FROM pg_index "
                "JOIN pg_class ON indexrelid = pg_class.oid WHERE indrelid = 'points'::regclass"),
            "4|t");
}

TEST_F(OtherClientsOnServer, IndexesOfExpressionsKeepTheirFieldsToThemselves) {
  ASSERT_EQ(
      ask("CREATE TABLE t (id int PRIMARY KEY, name text, city text); CREATE UNIQUE INDEX u ON t (lower(city), "
          "name); CREATE TABLE bare (name text, city text); CREATE UNIQUE INDEX v ON bare (lower(city), name)"),
      "");
  // Writes each index as its name and its fields in order, with "()" for a field whose name is
  // empty. The cast to a reference throws if the table is of another class.
  const auto indexesOf = [&](const wchar_t* name) {
    const auto table = open(name);
    std::string all;
    for (const store::IndexInfo& index : dynamic_cast<TableObject&>(*table).store().indexes()) {
      all += narrow(index.name) + ":";
      for (const std::wstring& field : index.fields) all += " " + (field.empty() ? "()" : narrow(field));
      all += "; ";
    }
    return all;
  };
  // The expression lower(city) keeps its place without a name. If it were simply left out, u would
  // look like a unique index on name alone, although names may repeat in different cities.
  EXPECT_EQ(indexesOf(L"t"), "t_pkey: id; u: () name; ");
  EXPECT_EQ(indexesOf(L"bare"), "v: () name; ");
}

TEST_F(OtherClientsOnServer, ManyOpenSearchesShareFewConnections) {
  const auto points = createPoints(L"points", 1000);
  std::vector<ComPtr<ICursor>> searches(60);
  ComPtr<IRow> row;
  // Each search reads one row and stays open, so all 60 are unfinished at the same time.
  for (auto& search : searches) {
    ASSERT_OK(points->Search(nullptr, VARIANT_TRUE, search.out()));
    ASSERT_OK(search->NextRow(row.out()));
  }
  // Counts all sessions in this database, the asking one included, so with one connection per
  // search it would exceed 60.
  EXPECT_LT(std::stoi(ask("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database()")), 20);
  for (auto& search : searches) {
    // Starts at 1 for the row read above. Exactly 1000 per search shows that searches sharing a
    // connection neither lose rows nor take each other's.
    int rows = 1;
    while (search->NextRow(row.out()) == S_OK) ++rows;
    EXPECT_EQ(rows, 1000);
  }
}

// The spatial index tells where to look. It rounds, and has what others have deleted or put elsewhere.
TEST_F(OtherClientsOnServer, TheExtentIsThatOfTheShapesThatAreThere) {
  // Point n lies at (0.1 * n, -0.3 * n), so 100 points span x from 0.1 to 10 and y from -30 to
  // -0.3.
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, shape gis.geometry(Point, 4326)); "
                "CREATE INDEX ON t USING gist (shape); INSERT INTO t (shape) SELECT "
                "gis.ST_SetSRID(gis.ST_MakePoint(0.1 * n, -0.3 * n), 4326) FROM generate_series(1, 100) n"),
            "");
  // Opens the table anew on each call and answers the left, bottom, right and top sides, in this
  // order.
  const auto extent = [&](const wchar_t* table = L"t") {
    ComPtr<IEnvelope> envelope;
    double sides[4] = {};
    EXPECT_OK(query<IGeoDataset>(open(table))->get_Extent(envelope.out()));
    envelope->QueryCoords(&sides[0], &sides[1], &sides[2], &sides[3]);
    return std::vector<double>(sides, sides + 4);
  };
  // Compared exactly: boxes in a GiST index are kept in single precision and come out slightly too
  // large, so the sides must be taken from the shapes themselves.
  EXPECT_EQ(extent(), (std::vector<double>{0.1, -30, 10, -0.3}));
  // The index keeps entries of deleted rows until a vacuum. Only points up to n = 50 count now,
  // which gives 5 on the right and -15 at the bottom.
  ASSERT_EQ(ask("DELETE FROM t WHERE id > 50"), "");
  EXPECT_EQ(extent(), (std::vector<double>{0.1, -15, 5, -0.3}));
  // A child table does not inherit the index, yet its rows belong to t. Looking only into the
  // index of t would miss the point at (50, 50).
  ASSERT_EQ(ask("CREATE TABLE more () INHERITS (t); INSERT INTO more (shape) VALUES "
                "(gis.ST_SetSRID(gis.ST_MakePoint(50, 50), 4326))"),
            "");
  EXPECT_EQ(extent(), (std::vector<double>{0.1, -15, 50, 50}));

  // Without an index it is known as long as nobody writes, this program in a transaction included.
  ASSERT_EQ(
      ask("CREATE TABLE plain (id serial PRIMARY KEY, shape gis.geometry(Point, 4326)); INSERT INTO plain (shape) "
          "SELECT gis.ST_SetSRID(gis.ST_MakePoint(n, n), 4326) FROM generate_series(1, 100) n"),
      "");
  const auto plain = open(L"plain");
  // Asked twice, so that the second answer may come from what is remembered of the first.
  for (int times = 0; times < 2; ++times) EXPECT_EQ(extent(L"plain"), (std::vector<double>{1, 1, 100, 100}));
  // Point 100 moves inwards to (7, 7), so 99 is now the farthest. A remembered extent must give
  // way to a write from another client.
  ASSERT_EQ(ask("UPDATE plain SET shape = gis.ST_SetSRID(gis.ST_MakePoint(7, 7), 4326) WHERE id = 100"), "");
  EXPECT_EQ(extent(L"plain"), (std::vector<double>{1, 1, 99, 99}));
  {
    // Leaves its scope without a commit, so the deletion is taken back at the closing brace.
    const Transaction undone(workspace.get());
    ASSERT_OK(plain->DeleteSearchedRows(where(L"id > 50").get()));
    EXPECT_EQ(extent(L"plain"), (std::vector<double>{1, 1, 50, 50}));
  }
  // The extent seen within the transaction, up to 50, must not be remembered beyond it.
  EXPECT_EQ(extent(L"plain"), (std::vector<double>{1, 1, 99, 99}));
}

TEST_F(OtherClientsOnServer, GeographiesAreFoundByTheirIndex) {
  // 359 values of x and, in steps of 2, 81 values of y.
  ASSERT_EQ(ask("CREATE TABLE places (id serial PRIMARY KEY, at geography(Point)); "
                "INSERT INTO places (at) SELECT ST_MakePoint(x, y)::geography "
                "FROM generate_series(-179, 179) x, generate_series(-80, 80, 2) y; "
                "CREATE INDEX ON places USING gist (at); ANALYZE places"),
            "");
  const auto places = open(L"places");
  // The first box holds x = 10, 11, 12 and y = 50, 52, 54, thus 9 points. The last holds only y =
  // 60 with x from -100 to 60, thus 161. Edges of a geography follow great circles, which between
  // such distant corners bend far towards the pole, so the box has to be treated as flat.
  for (const auto& [box, rows] : {std::pair(WKSEnvelope{9.5, 49.5, 12.5, 54.5}, 9),
                                  std::pair(WKSEnvelope{-180, -90, 180, 90}, 359 * 81),
                                  std::pair(WKSEnvelope{-100, 59.9, 60, 60.1}, 161)}) {
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    ASSERT_OK(filter->putref_Geometry(query<IGeometry>(makeEnvelope(box, nullptr)).get()));
    ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
    EXPECT_EQ(count(places.get(), query<IQueryFilter>(filter).get()), rows);
  }
}

TEST_F(OtherClientsOnServer, TheDatabasesNameMayHaveDots) {
  // Full table names are parted by dots too, so a name cut at its first dots would yield a wrong
  // database and schema.
  const std::string name = "My.DB." + onServer->name();
  ASSERT_EQ(ask("CREATE DATABASE \"" + name + "\" TEMPLATE people"), "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"DATABASE", Variant(fromUtf8(name).c_str()));
  ComPtr<IWorkspace> opened;
  ComPtr<ITable> roads;
  BString full;
  ASSERT_OK(factory->Open(connection.get(), 0, opened.out()));
  const auto tables = query<IFeatureWorkspace>(opened);
  const std::wstring wanted = fromUtf8(name) + L".public.roads";
  const auto fields = makeFields({makeField(L"n", qiroFieldTypeInteger)});
  ASSERT_OK(tables->CreateTable(wanted.c_str(), fields.get(), nullptr, nullptr, L"", roads.out()));
  // The name that a table tells must be the one it was created with and, as the next step shows,
  // must open it again.
  ASSERT_OK(query<IDataset>(roads)->get_Name(full.out()));
  EXPECT_EQ(full.view(), wanted);
  EXPECT_OK(tables->OpenTable(full, roads.out()));
  // The workspace and the table are still open here; FORCE ends their connections, which would
  // otherwise keep the database from being dropped.
  ask("DROP DATABASE \"" + name + "\" WITH (FORCE)");
}

TEST_F(OtherClientsOnServer, TablesOfOgr2ogrAreReadAndChanged) {
  createPoints(L"points", 3);
  // The options vary what has to be recognised: a 64-bit key called gid, a column open to any kind
  // of shape, and geography in place of geometry.
  for (const std::string options :
       {"-lco FID=gid -lco FID64=YES", "-nlt GEOMETRY", "-lco GEOM_TYPE=geography"}) {
    SCOPED_TRACE(options);
    // Reads points from the test database and writes theirs into the same one; -overwrite replaces
    // the table of the previous round. The program must be installed where the tests run.
    const std::string program = "ogr2ogr -f PostgreSQL -overwrite -nln theirs " + options + " '" +
                                onServer->forGdal() + "' '" + onServer->forGdal() + "' points 2>&1";
    ASSERT_EQ(std::system(program.c_str()), 0);
    const auto theirs = open(L"theirs");
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    // ogr2ogr turns column names into lower case by default, hence num and name.
    ASSERT_OK(theirs->Update(where(L"num = 1").get(), VARIANT_FALSE, rows.out()));
    ASSERT_OK(rows->NextRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"name", Variant(L"changed")));
    ASSERT_OK(query<IFeature>(row)->putref_Shape(makeGeometry(Shape::point(7, 8), nullptr).get()));
    ASSERT_OK(rows->UpdateRow(row.get()));
    ASSERT_OK(rows->Flush());
    ASSERT_OK(theirs->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"num", Variant(9)));
    ASSERT_OK(row->Store());
    // The name of the shape column depends on the options, so it is looked up by its type, which
    // lives in the schema gis.
    const std::string shape =
        ask("SELECT column_name FROM information_schema.columns WHERE table_name = 'theirs' AND "
            "udt_schema = 'gis'");
    // The row with num 9 was stored with nothing else set, so its name and shape are empty.
    EXPECT_EQ(ask("SELECT num, name, ST_AsText(" + shape + ") FROM theirs ORDER BY num"),
              "0|p0|POINT(0 0)\n1|changed|POINT(7 8)\n2|p2|POINT(2 2)\n9||");
  }
}

TEST_F(OtherClientsOnServer, NamesThatOthersGiveAreFound) {
  ASSERT_EQ(ask("CREATE TABLE \"a/b\" (id serial PRIMARY KEY); INSERT INTO \"a/b\" DEFAULT VALUES"), "");
  EXPECT_EQ(count(open(L"a/b").get()), 1);
  // Every table has these columns already: tools ask for other names.
  ComPtr<IFields> fixed;
  // xmin is a system column of every PostgreSQL table, and CREATE TABLE refuses it as a name. The
  // checker must therefore offer another one, with which createTable succeeds.
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ASSERT_OK(checker->putref_ValidateWorkspace(workspace.get()));
  ASSERT_OK(
      checker->Validate(makeFields({makeField(L"xmin", qiroFieldTypeInteger)}).get(), nullptr, fixed.out()));
  EXPECT_TRUE(createTable(L"sides", fixed));

  // A table that is made anew is another one.
  ASSERT_EQ(ask("CREATE TABLE t (id serial PRIMARY KEY, old int)"), "");
  // Stays open while its table is dropped and made again, so what is known of the old t is still
  // around when the name is opened next.
  const auto old = open(L"t");
  ASSERT_EQ(
      ask("DROP TABLE t; CREATE TABLE t (id serial PRIMARY KEY, new int); INSERT INTO t (new) VALUES (5)"),
      "");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  const auto anew = open(L"t");
  ASSERT_TRUE(anew);
  // The column new exists only in the second table, so the value cannot be read with the
  // description of the first.
  EXPECT_EQ(valuesOf(anew.get(), L"new"), "5");
  ASSERT_EQ(ask("DROP TABLE t; CREATE TABLE t (id serial PRIMARY KEY, new int)"), "");
  // Asked without a pause after the third table was made, so the answer has to come from the
  // server and not from what was known a moment ago.
  EXPECT_TRUE(isReplaced(query<IUnknown>(anew).get(), true)) << "who adds rows asks at once";
}

}  // namespace
}  // namespace qiro::test
