// What another client does to a table while it is open here: the rows that were meant are changed, or their
// author is told, and no others change.
#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// What `expect` demands of a call that comes after the change. With right it succeeds and its
// effect is on o2, or on the new row x; with told it fails; with nothing it succeeds but finds no
// row to act on. With either the result is left open. In all but right, the tables must hold just
// what they held before the call.
enum class Outcome : std::uint8_t { right, told, either, nothing };
constexpr Outcome right = Outcome::right, told = Outcome::told, either = Outcome::either,
                  nothing = Outcome::nothing;

// Where `expect` is used the order is fixed: makeTables builds t and u anew, the objects are
// readied, the other client's SQL goes through ask, and only then is one of the objects used.
// seen() reads the tables before and after that use, so a change to a wrong row shows even where
// the call reports success.
class SameRowsOnServer : public GeodatabaseOnServer {
 protected:
  // Tables t and u are alike, and so are the ids of their rows; "mark" tells which is which. What is written
  // here has a 77.
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    // keep() returns NULL from a BEFORE trigger, which makes PostgreSQL skip the row without an
    // error. seen() looks for every ordinary table with a column mark, so it finds the rows under
    // whatever name or schema they have now. It sorts the marks and puts a sign behind those whose
    // row contains a 77: once o2 is stored with a = 77, the answer is "n1 n2 n3 o1 o2! o3". An
    // empty table yields NULL, which concat_ws leaves out.
    ASSERT_EQ(
        ask("CREATE SCHEMA aside; CREATE FUNCTION keep() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN "
            "RETURN NULL; END'; CREATE FUNCTION seen() RETURNS text LANGUAGE plpgsql AS $$ DECLARE t "
            "regclass; part text; list text := ''; BEGIN FOR t IN SELECT attrelid FROM pg_attribute JOIN "
            "pg_class c ON c.oid = attrelid AND relkind = 'r' WHERE attname = 'mark' LOOP EXECUTE "
            "format('SELECT string_agg(mark || CASE WHEN to_jsonb(x)::text LIKE ''%%77%%'' THEN ''!'' ELSE "
            "'''' END, '' '') FROM %s x', t) INTO part; list := concat_ws(' ', list, part); END LOOP; "
            "RETURN (SELECT string_agg(m, ' ' ORDER BY m) FROM regexp_split_to_table(trim(list), ' ') m); "
            "END $$"),
        "");
  }
  // `key` defines the first column. Each table counts for itself, so with a serial key both o2 and
  // n2 have id 2, and the id alone cannot tell which is meant. The names old and aside.t are
  // dropped too, since an earlier case may have left t there.
  void makeTables(const std::string& key) {
    const std::string columns = " (" + key + ", a int DEFAULT 0, b int DEFAULT 0, mark text); ";
    ASSERT_EQ(ask("SET client_min_messages = warning; DROP TABLE IF EXISTS t, u, old, aside.t CASCADE; "
                  "CREATE TABLE t" +
                  columns + "CREATE TABLE u" + columns +
                  "INSERT INTO t (mark) VALUES ('o1'), ('o2'), ('o3'); INSERT INTO u (mark) VALUES ('n1'), "
                  "('n2'), ('n3')"),
              "");
  }
  std::string seen() { return ask("SELECT seen()"); }

  ComPtr<ITable> open() {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(L"t", table.out()));
    return table;
  }
  static ComPtr<IRow> meantRow(ITable* table) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    EXPECT_OK(table->Search(where(L"mark = 'o2'").get(), VARIANT_FALSE, rows.out()));
    EXPECT_OK(rows->NextRow(row.out()));
    return row;
  }

  // Each begins with a table as it was opened, does `change` in its middle, and goes on at once.
  void expect(const std::string& use, const std::string& change, Outcome outcome) {
    SCOPED_TRACE(use + ", while another client does: " + change);
    // All that the use needs is made before the change, so that it acts on what it knew of the old
    // table. A table opened later would know the new one and prove nothing.
    const auto table = open();
    const auto row = meantRow(table.get());
    ComPtr<ISelectionSet> selection;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->Select(where(L"mark = 'o2'").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                            nullptr, selection.out()));
    if (use == "insert") {
      ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
      ASSERT_OK(table->CreateRowBuffer(buffer.out()));
      ASSERT_OK(setValue(buffer.get(), L"a", Variant(77)));
      ASSERT_OK(setValue(buffer.get(), L"mark", Variant(L"x")));
    }
    // Who only reads notices it a moment later.
    const std::string pause = use == "select" ? "; DO 'BEGIN PERFORM pg_sleep(0.3); END'" : "";
    // `before` means before the use: the other client's change is already in it. The pause is a DO
    // block because that returns no row, as SELECT pg_sleep would.
    const std::string before = ask(change + pause + "; SELECT seen()");
    ASSERT_EQ(before.find("ERROR"), std::string::npos) << before;
    std::string after = before;
    HRESULT result = S_OK;
    if (use == "store") {
      ASSERT_OK(setValue(row.get(), L"a", Variant(77)));
      result = row->Store();
      if (outcome == right) after.replace(after.find("o2"), 2, "o2!");
    } else if (use == "delete") {
      result = row->Delete();
      // The blank goes too, which works because o3 sorts behind o2: "n1 n2 n3 o1 o3" is left.
      if (outcome == right) after.erase(after.find("o2 "), 3);
    } else if (use == "select") {
      ComPtr<IRow> found;
      result = selection->Search(nullptr, VARIANT_FALSE, cursor.out());
      if (SUCCEEDED(result)) result = cursor->NextRow(found.out());
      // A row that comes must be o2 whatever the outcome, so even either does not admit a stranger
      // with the same id.
      if (result == S_OK) {
        EXPECT_EQ(valueOf(found.get(), L"mark").text(), L"o2");
      }
      if (outcome == nothing) {
        EXPECT_EQ(result, S_FALSE);
      }
    } else {
      // A refusal may come at once or only with the flush; both count as told.
      result = cursor->InsertRow(buffer.get(), nullptr);
      if (SUCCEEDED(result)) result = cursor->Flush();
      if (outcome == right) after += " x!";
    }
    if (outcome != either) {
      EXPECT_EQ(FAILED(result), outcome == told) << pendingError();
    }
    // This holds for failed calls as well: whoever is told must find nothing changed.
    EXPECT_EQ(seen(), after);
    pendingError();
  }
};

TEST_F(SameRowsOnServer, AreMeantWhateverOthersDo) {
  const std::string guard =
      "CREATE TRIGGER guard BEFORE UPDATE OR DELETE ON t FOR EACH ROW EXECUTE FUNCTION keep()";
  // In the third case b becomes 4 - id, that is 3, 2 and 1, and then the key: o2 has 2 in both
  // columns, but the numbers of o1 and o3 are exchanged, so old ids no longer name the same rows.
  // Where id 2 becomes 9, o2 lives on under another id: a store is told, while a delete by id 2
  // finds nothing to do.
  const struct {
    std::string change;
    Outcome store, remove, select, insert;
  } cases[] = {
      {"ALTER TABLE t RENAME TO old; ALTER TABLE u RENAME TO t", told, told, told, told},
      {"DROP TABLE t; ALTER TABLE u RENAME TO t", told, told, told, told},
      {"ALTER TABLE t DROP CONSTRAINT t_pkey; UPDATE t SET b = 4 - id; ALTER TABLE t ADD PRIMARY KEY (b)",
       told, told, told, told},
      // Rows are deleted by their ids alone: nobody needs to know the other fields, or the name.
      {"ALTER TABLE t SET SCHEMA aside", told, right, either, told},
      {"ALTER TABLE t RENAME TO old", told, right, either, told},
      {"ALTER TABLE t RENAME a TO c; ALTER TABLE t RENAME b TO a; ALTER TABLE t RENAME c TO b", told, right,
       either, told},
      {"ALTER TABLE t ALTER a TYPE bigint", told, right, either, told},
      {"ALTER TABLE t DROP a", told, right, either, told},
      {"ALTER TABLE t ADD more int", right, right, right, right},
      {"ALTER TABLE t DROP CONSTRAINT t_pkey", right, right, right, right},
      {"UPDATE t SET b = 5", right, right, right, right},
      {"DELETE FROM t WHERE id = 2", told, nothing, nothing, right},
      {"UPDATE t SET id = 9 WHERE id = 2", told, nothing, told, right},
      {guard, told, told, right, right}};
  for (const auto& each : cases) {
    const std::pair<const char*, Outcome> uses[] = {
        {"store", each.store}, {"delete", each.remove}, {"select", each.select}, {"insert", each.insert}};
    for (const auto& [use, outcome] : uses) {
      // Each use needs fresh tables, since the change before it may have renamed, moved or emptied
      // them.
      makeTables("id serial PRIMARY KEY");
      expect(use, each.change, outcome);
    }
  }
}

TEST_F(SameRowsOnServer, AreToldApartByOtherKeysToo) {
  // The marks of u become o1, o2 and o3, and its k is copied from t below, so the table that takes
  // the name t equals the old one field by field. A comparison of keys or contents would find an
  // o2 and change the wrong one; only the identity of the table gives the exchange away.
  const std::string swap =
      "ALTER TABLE t RENAME TO old; UPDATE u SET mark = replace(mark, 'n', 'o'); ALTER TABLE u "
      "RENAME TO t";
  for (const std::string key :
       {"k text PRIMARY KEY DEFAULT 'k' || floor(random() * 1e9)", "k int DEFAULT 1"}) {
    SCOPED_TRACE(key);
    for (const std::string use : {"store", "delete", "select"}) {
      makeTables(key);
      // The last character pairs the rows, o2 with n2.
      ASSERT_EQ(ask("UPDATE u SET k = t.k FROM t WHERE right(t.mark, 1) = right(u.mark, 1)"), "");
      expect(use, swap, told);
    }
  }
}

// A load that empties the table and counts its rows anew.
TEST_F(SameRowsOnServer, AreOthersWhenTheTableCountsAnew) {
  // RESTART IDENTITY sets the sequence of the serial column back, so p1, p2 and p3 get the ids 1,
  // 2 and 3 again. Name and columns stay the same and id 2 exists, but it is p2 now.
  const std::string change =
      "TRUNCATE t RESTART IDENTITY; INSERT INTO t (mark) VALUES ('p1'), ('p2'), ('p3')";
  for (const std::string use : {"store", "delete", "insert", "select"}) {
    makeTables("id serial PRIMARY KEY");
    expect(use, change, told);
  }
}

// A trigger that changes the row it keeps has handled the delete in its own way, so the call
// succeeds, unlike with one that merely returns NULL.
TEST_F(SameRowsOnServer, AreDeletedWhereATriggerMarksThem) {
  makeTables("id serial PRIMARY KEY");
  ASSERT_EQ(ask("CREATE FUNCTION retire() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN UPDATE t SET b = 9 "
                "WHERE id = OLD.id; RETURN NULL; END'; CREATE TRIGGER retire BEFORE DELETE ON t FOR EACH ROW "
                "EXECUTE FUNCTION retire()"),
            "");
  const auto table = open();
  EXPECT_OK(meantRow(table.get())->Delete());
  // Mark and b are joined: o10 is o1 with 0, o29 is o2 with 9, o30 is o3 with 0.
  EXPECT_EQ(ask("SELECT string_agg(mark || b, ' ' ORDER BY id) FROM t"), "o10 o29 o30");
}

// The ids of its rows are others then: they may stand in both.
TEST_F(SameRowsOnServer, AreSelectedAnewWhenATableGetsAPart) {
  makeTables("id serial PRIMARY KEY");
  const auto table = open();
  const auto row = meantRow(table.get());
  // A primary key does not extend to tables that inherit, so one id may occur in t and in part,
  // and a DELETE on t reaches the rows of both.
  ASSERT_EQ(ask("CREATE TABLE part () INHERITS (t)"), "");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // it is noticed then at the latest
  EXPECT_LT(row->Delete(), 0);
  EXPECT_OK(meantRow(open().get())->Delete());
  EXPECT_EQ(seen(), "n1 n2 n3 o1 o3");
}

// The rows of one cursor, and the connection that ends beneath them, are no business of the others.
TEST_F(SameRowsOnServer, EachAuthorHearsOfHisOwnRowsAndOnce) {
  makeTables("id serial PRIMARY KEY");
  // The rule is checked by the server, so a row with b = 9 gets past InsertRow, and its refusal is
  // due at the flush.
  ASSERT_EQ(ask("ALTER TABLE t ADD CHECK (b < 5)"), "");
  const auto table = open();
  const auto other = createPoints(L"points", 1);
  const auto insert = [&](ICursor* cursor, int b) {
    ComPtr<IRowBuffer> buffer;
    EXPECT_OK(table->CreateRowBuffer(buffer.out()));
    EXPECT_OK(setValue(buffer.get(), L"b", Variant(b)));
    return cursor->InsertRow(buffer.get(), nullptr);
  };
  ComPtr<ICursor> bad, good;
  ASSERT_OK(table->Insert(VARIANT_TRUE, bad.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, good.out()));
  ASSERT_OK(insert(bad.get(), 9));
  ASSERT_OK(insert(good.get(), 1));
  ComPtr<IRow> row;
  ASSERT_OK(other->GetRow(1, row.out()));
  ASSERT_OK(setValue(row.get(), L"NUM", Variant(5)));
  // This store must neither fail because of the pending 9 nor use up its error.
  EXPECT_OK(row->Store());
  EXPECT_OK(good->Flush());
  EXPECT_EQ(ask("SELECT count(*) FROM t"), "4");
  EXPECT_LT(bad->Flush(), 0);
  // The refused row went with its error, so a second flush has nothing to report.
  EXPECT_OK(bad->Flush());

  // Ends all other connections to this database and waits up to 5000 milliseconds for each.
  // bool_and over no rows is NULL, so the answer t also proves that there was a connection to end.
  const std::string end =
      "SELECT bool_and(pg_terminate_backend(pid, 5000)) FROM pg_stat_activity "
      "WHERE datname = current_database() AND pid <> pg_backend_pid()";
  ASSERT_EQ(ask(end), "t");
  EXPECT_OK(insert(good.get(), 2));  // nothing was lost
  // This time the 2 is still pending when the connection ends, so the flush has lost a row and
  // must say so.
  ASSERT_EQ(ask(end), "t");
  EXPECT_LT(good->Flush(), 0);
  EXPECT_OK(insert(good.get(), 4));
  EXPECT_OK(good->Flush());
  // The condition leaves out the zeros and the 1; neither the lost 2 nor the refused 9 may appear.
  EXPECT_EQ(ask("SELECT string_agg(b::text, ' ' ORDER BY b) FROM t WHERE b > 1"), "4");

  // Who keeps a transaction hears of what nobody was told.
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(insert(bad.get(), 9));
  // The cursor goes without a flush, so no call of its own is left to report the 9, and the commit
  // has to.
  bad.reset();
  EXPECT_LT(transaction->CommitTransaction(), 0);
}

TEST_F(SameRowsOnServer, WithoutAKeyStayTheSameWhenTheyChange) {
  makeTables("k int DEFAULT 1");
  const auto table = open();
  const auto row = meantRow(table.get());
  // The second store succeeds only if the row follows its own first change, since no key says
  // which one it is.
  for (const int value : {5, 77}) {
    ASSERT_OK(setValue(row.get(), L"a", Variant(value)));
    ASSERT_OK(row->Store());
  }
  EXPECT_EQ(seen(), "n1 n2 n3 o1 o2! o3");
  ASSERT_EQ(ask("UPDATE t SET b = 3"), "");
  EXPECT_LT(row->Delete(), 0);  // it holds something that nobody here has seen
  EXPECT_EQ(seen(), "n1 n2 n3 o1 o2! o3");
}

// Gives the rows of another cursor, and does something behind the last one.
class ThenOthers final : public Object<ICursor> {
 public:
  ThenOthers(ComPtr<ICursor> rows, std::function<void()> others)
      : rows_(std::move(rows)), others_(std::move(others)) {}
  HRESULT get_Fields(IFields** fields) override { return rows_->get_Fields(fields); }
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override {
    return rows_->FindField(name, index);
  }
  // S_FALSE marks the end, so `others_` runs when the reader has had all rows. Another call behind
  // the end would run it again.
  HRESULT NextRow(IRow** row) override {
    const HRESULT hr = rows_->NextRow(row);
    if (hr == S_FALSE) others_();
    return hr;
  }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT DeleteRow() override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return S_OK; }

 private:
  ComPtr<ICursor> rows_;
  std::function<void()> others_;
};

// A sort that noted only ids and read the rows a second time would meet the changed table. Ids,
// marks and order must be those of the first reading.
TEST_F(SameRowsOnServer, ComeInOrderWhateverOthersDoMeanwhile) {
  for (const char* const change :
       {"DELETE FROM t; INSERT INTO t (mark) VALUES ('n4')", "UPDATE t SET mark = 'n5'"}) {
    makeTables("id serial PRIMARY KEY");
    const auto table = open();
    const auto sort = create<ITableSort>(CLSID_TableSort);
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, rows.out()));
    ASSERT_OK(sort->putref_Table(table.get()));
    ASSERT_OK(sort->putref_Cursor(make<ThenOthers>(rows, [&] { EXPECT_EQ(ask(change), ""); }).get()));
    ASSERT_OK(sort->put_Fields(L"mark"));
    ASSERT_OK(sort->put_Ascending(L"mark", VARIANT_FALSE));
    ASSERT_OK(sort->Sort(nullptr));
    ASSERT_OK(sort->get_Rows(rows.out()));
    std::string came;
    while (rows->NextRow(row.out()) == S_OK) {
      std::int32_t id = 0;
      EXPECT_OK(row->get_OID(&id));
      came += std::to_string(id) + toUtf8(valueOf(row.get(), L"mark").text().view()) + " ";
    }
    EXPECT_EQ(came, "3o3 2o2 1o1 ") << change;
  }
}

TEST_F(SameRowsOnServer, MayReferToRowsThatComeLater) {
  // PostgreSQL checks such a reference at the end of the statement, so rows inserted together may
  // refer to each other in any order; alone, the first would fail.
  ASSERT_EQ(ask("CREATE TABLE tree (id serial PRIMARY KEY, n int UNIQUE, above int REFERENCES tree (n))"),
            "");
  ComPtr<ITable> tree;
  ComPtr<ICursor> inserts;
  ASSERT_OK(features->OpenTable(L"tree", tree.out()));
  ASSERT_OK(tree->Insert(VARIANT_TRUE, inserts.out()));
  // 1 refers to 5, which comes later, 5 to 6, and 6 to itself. 8 and 99 exist nowhere, so 3 and 4
  // are refused, and no other row depends on them.
  for (const auto& [n, above] : {std::pair(1, 5), {2, 1}, {3, 8}, {4, 99}, {5, 6}, {6, 6}}) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(tree->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"n", Variant(n)));
    ASSERT_OK(setValue(buffer.get(), L"above", Variant(above)));
    ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
  }
  EXPECT_LT(inserts->Flush(), 0);  // of the third and the fourth
  EXPECT_EQ(ask("SELECT string_agg(n::text, ' ' ORDER BY n) FROM tree"), "1 2 5 6");
}

}  // namespace
}  // namespace qiro::test
