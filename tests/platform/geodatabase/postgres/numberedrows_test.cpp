// Rows of tables with a whole number as their key that nothing gives: others go on writing meanwhile.
#include <thread>

#include "platform/os/utf8.h"
#include "tests/support/busyclient.h"
#include "tests/support/officetable.h"

namespace qiro::test {
namespace {

class NumberedRowsOnServer : public OfficeTable {
 protected:
  // Goes through the workspace of the given place, so the table is used with the rights of that
  // connection.
  static ComPtr<ITable> openSigns(const Place& lots) {
    ComPtr<ITable> table;
    check(query<IFeatureWorkspace>(lots.workspace())->OpenTable(L"public.signs", table.out()));
    return table;
  }
  // Adds a sign for each letter; tells the numbers that it has heard.
  struct Signs {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;

    explicit Signs(const ComPtr<ITable>& signs) : table(signs) {
      check(table->Insert(VARIANT_TRUE, cursor.out()));
      check(table->CreateRowBuffer(row.out()));
    }
    // One buffer serves for all rows, and the name is set anew each time. Without a wish for the
    // number InsertRow gets null, and the row may wait for Flush. The result reads like "2a 3b ",
    // with a space at the end, and is empty if no numbers were asked for.
    std::string add(const std::wstring& text, bool asksForIds) {
      std::string heard;
      for (const wchar_t letter : text) {
        Variant id;
        check(setValue(row.get(), L"name", Variant(std::wstring(1, letter).c_str())));
        check(cursor->InsertRow(row.get(), asksForIds ? id.out() : nullptr));
        if (asksForIds) heard += std::to_string(id.lVal) + static_cast<char>(letter) + " ";
      }
      return heard;
    }
  };
  // Makes the table anew with the one row (1, 'old'), so the first free number is 2. The member
  // may read, add rows and change the name, but not the id. What is in more runs last, after the
  // grants, and can take them back. Notices are turned off, because the answer has to be empty.
  void makeSigns(const std::string& more = "") {
    ASSERT_EQ(
        ask("SET client_min_messages = error; DROP TABLE IF EXISTS signs; CREATE TABLE signs (id int PRIMARY KEY, name text UNIQUE); "
            "INSERT INTO signs VALUES (1, 'old'); GRANT SELECT, INSERT (id, name), UPDATE (name) ON signs TO " +
            member() + "; " + more),
        "");
  }
  // Reads like "2a 3b", without a space at the end. Names such as 'old2' are not left out.
  std::string signs() const {
    return ask("SELECT string_agg(id || name, ' ' ORDER BY id) FROM signs WHERE name <> 'old'");
  }
};

// Who may add rows and change one column alone adds them, too.
TEST_F(NumberedRowsOnServer, KeepNobodyFromWriting) {
  // A statement that has to wait longer than this for a lock answers with an error, and the answer
  // is no longer empty.
  const auto ofOthers = [&](const std::string& sql) { return ask("SET lock_timeout = '2s'; " + sql); };
  for (const bool asksForIds : {false, true}) {
    makeSigns();
    Signs own(openSigns(lots()));
    const std::string heard = own.add(L"abc", asksForIds);
    // The cursor has added its rows and not been flushed yet. At this point others must be able to
    // add, change and delete rows.
    EXPECT_EQ(ofOthers("INSERT INTO signs VALUES (50, 'x'); UPDATE signs SET name = 'new' WHERE id = 1; "
                       "DELETE FROM signs WHERE id = 1"),
              "");
    EXPECT_OK(own.cursor->Flush());
    // With numbers asked for, the rows have theirs before the others come: 2a 3b 4c, then 50x.
    // Without, the rows are numbered later, behind the 50.
    EXPECT_EQ(signs(), asksForIds ? heard + "50x" : "50x 51a 52b 53c");
  }
}

// A number that somebody has used between count and arrival, also one that the user cannot see.
TEST_F(NumberedRowsOnServer, GetAnotherNumberWhereOthersHaveUsedTheirs) {
  for (const bool isHidden : {false, true}) {
    // The member sees the row 1 alone, so 2 looks free to him, though the numbers up to 40 are
    // taken.
    makeSigns(
        isHidden
            ? "INSERT INTO signs SELECT n, 'hidden' || n FROM generate_series(2, 40) n; ALTER TABLE signs "
              "ENABLE ROW LEVEL SECURITY; CREATE POLICY own ON signs USING (name NOT LIKE 'hidden%')"
            : "");
    const auto table = openSigns(lots());
    Signs own(table);
    std::string heard;
    const auto transaction = query<IWorkspaceTransaction>(lots().workspace());
    if (!isHidden) {  // counted in a transaction, and then somebody comes
      ASSERT_OK(transaction->StartTransaction());
      EXPECT_EQ(own.add(L"a", true), "2a ");
      // The numbers right behind the 2 are gone now, so b must get 5 instead of the 3 that would
      // be next.
      EXPECT_EQ(ask("INSERT INTO signs VALUES (3, 'x'), (4, 'y')"), "");
    }
    heard = own.add(L"bc", true);
    own.add(L"def", false);
    EXPECT_OK(own.cursor->Flush());
    if (!isHidden) {
      ASSERT_OK(transaction->CommitTransaction());
      EXPECT_EQ(signs(), "2a 3x 4y 5b 6c 7d 8e 9f");
      EXPECT_EQ(heard, "5b 6c ");
    } else {
      // All five have gone behind the hidden rows. There is no a in this run, as it is added in
      // the other one.
      EXPECT_EQ(ask("SELECT count(*), string_agg(name, '' ORDER BY id) FROM signs WHERE id > 40"), "5|bcdef");
    }
  }
}

// Who may add rows and see none adds them behind those that are there, and leaves no numbers out each time.
TEST_F(NumberedRowsOnServer, OfWhoMayOnlyAddThemArrive) {
  // Taking SELECT from the member and from PUBLIC leaves no way to ask for the greatest number,
  // which is 30.
  makeSigns(
      "INSERT INTO signs SELECT n, 'old' || n FROM generate_series(2, 30) n; REVOKE ALL ON signs FROM " +
      member() + "; REVOKE SELECT ON signs FROM PUBLIC; GRANT INSERT ON signs TO " + member());
  // Each text has a cursor of its own, so each time the end of the numbers has to be found anew.
  // The 3 + 1 + 1 + 1 + 2 = 8 rows must still fill 31 to 38 without a gap.
  for (const std::wstring text : {L"abc", L"d", L"e", L"f", L"gh"}) {
    Signs own(openSigns(lots()));
    own.add(text, false);
    EXPECT_OK(own.cursor->Flush());
  }
  EXPECT_EQ(signs().substr(signs().find("31")), "31a 32b 33c 34d 35e 36f 37g 38h");
}

// Programs may lock what they like by the number of a table and another one.
TEST_F(NumberedRowsOnServer, DoNotGoOnBehindLocksOfOtherPrograms) {
  makeSigns();
  // Held as long as this client lives, that is, to the end of the test. The rows must neither wait
  // for it nor take it for a sign that numbers are in use.
  const BusyClient colleague(*onServer, "SELECT pg_advisory_lock('signs'::regclass::oid::int, -5)");
  Signs own(openSigns(lots()));
  own.add(L"ab", false);
  EXPECT_OK(own.cursor->Flush());
  EXPECT_EQ(signs(), "2a 3b");
}

// In a long run, of which the server has a part when somebody comes, no numbers are left out.
TEST_F(NumberedRowsOnServer, GoOnBehindThoseOfOthers) {
  // All rows of the run have the same name, which the constraint would refuse.
  makeSigns("ALTER TABLE signs DROP CONSTRAINT signs_name_key");
  Signs own(openSigns(lots()));
  check(setValue(own.row.get(), L"name", Variant(std::wstring(200, L'x').c_str())));
  for (int i = 0; i < 3000; ++i) {
    ASSERT_OK(own.cursor->InsertRow(own.row.get(), nullptr));
    // The run would go from 2 to 3001, so the number 2900 lies on its way.
    if (i == 1500) {
      EXPECT_EQ(ask("INSERT INTO signs VALUES (2900, 'theirs')"), "");
    }
  }
  EXPECT_OK(own.cursor->Flush());
  // There are 1 + 3000 + 1 rows. The second value is 0 if the numbers behind 2900 have no gap:
  // with 102 rows there, the greatest is 3002, and 3002 - 2900 - 102 = 0.
  EXPECT_EQ(ask("SELECT count(*), max(id) - 2900 - count(*) FILTER (WHERE id > 2900) FROM signs"), "3002|0");
}

// Also where both have taken many, and where the first one gives up.
TEST_F(NumberedRowsOnServer, DoNotWaitForThoseOfAnother) {
  // Both writers run in this one thread. If the second waited for the transaction of the first,
  // neither would ever go on, so the wait ends with an error.
  ASSERT_EQ(ask("ALTER ROLE " + member() + " SET lock_timeout = '5s'"), "");
  for (const bool isKept : {true, false}) {
    makeSigns("ALTER TABLE signs DROP CONSTRAINT signs_name_key");
    const auto transaction = query<IWorkspaceTransaction>(workspace);
    ComPtr<ITable> table;
    ASSERT_OK(features->OpenTable(L"signs", table.out()));
    ASSERT_OK(transaction->StartTransaction());
    {
      // The first writes within the open transaction of the workspace, the second through another
      // connection, and they take turns. Few rows with numbers asked for and many without
      // alternate, so both ways of numbering meet the other writer.
      Signs first(table), second(openSigns(lots()));
      std::string heard;
      for (int round = 0; round < 5; ++round) {
        heard += first.add(L"abc", true);
        first.add(std::wstring(500, L'd'), false);
        second.add(L"xyz", round % 2 == 0);
        second.add(std::wstring(500, L'u'), false);
        ASSERT_OK(second.cursor->Flush());
      }
      ASSERT_OK(first.cursor->Flush());
      EXPECT_EQ(isKept ? transaction->CommitTransaction() : transaction->AbortTransaction(), S_OK);
      if (isKept) {
        // The numbers told while the other was writing must be those that the rows have in the
        // end. The names a, b and c come from the first writer alone.
        EXPECT_EQ(ask("SELECT string_agg(id || name, ' ' ORDER BY id) || ' ' FROM signs WHERE name IN "
                      "('a', 'b', 'c')"),
                  heard);
      }
    }
    // Each writer adds 5 * 503 = 2515 rows. With the old one that makes 5031, or 2516 if the first
    // gave up. Numbers may be left out here, but not without limit: the greatest stays below
    // 15000.
    EXPECT_EQ(ask("SELECT count(*), max(id) < 15000 FROM signs"),
              std::to_string(1 + 5 * 503 * (isKept ? 2 : 1)) + "|t");
  }
}

// A trigger may give them, or do something else. The row tells which number it got.
TEST_F(NumberedRowsOnServer, HaveTheNumberThatATriggerGives) {
  // The quotes are doubled because the steps stand within the quoted body of the function. The
  // first trigger leaves the number alone, the second replaces it, and the third gives one where
  // none has come. That the third also begins at 100 means that its rows must arrive without a
  // number.
  const struct {
    const char* steps;
    const char* numbers;
  } cases[] = {{"new.name = upper(new.name)", "2A 3B 4C 5D 6E"},
               {"new.id = nextval(''own'')", "100a 101b 102c 103d 104e"},
               {"new.id = coalesce(new.id, nextval(''own''))", "100a 101b 102c 103d 104e"}};
  for (const auto& each : cases) {
    for (const bool asksForIds : {true, false}) {
      SCOPED_TRACE(std::string(each.steps) + (asksForIds ? ", with ids" : ""));
      makeSigns(
          std::string(
              "DROP SEQUENCE IF EXISTS own; CREATE SEQUENCE own START 100; GRANT USAGE ON own TO PUBLIC; "
              "CREATE OR REPLACE FUNCTION sign() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN ") +
          each.steps +
          "; RETURN new; END'; CREATE TRIGGER sign BEFORE INSERT ON signs FOR EACH ROW EXECUTE FUNCTION sign()");
      Signs own(openSigns(lots()));
      const std::string heard = own.add(L"abc", asksForIds);
      own.add(L"de", false);
      EXPECT_OK(own.cursor->Flush());
      const std::string there = signs();
      EXPECT_EQ(there, each.numbers);
      // Compared without regard to case, since heard has the letter that was sent and the first
      // trigger makes it a capital. The rows d and e come later, so heard is the beginning of the
      // whole. Without ids it is empty.
      for (std::size_t i = 0; i < heard.size(); ++i)
        EXPECT_EQ(std::tolower(heard[i]), std::tolower(there[i]));
    }
  }
}

// A row with a name that is there is refused, whatever its number; the others come.
TEST_F(NumberedRowsOnServer, AreRefusedForOtherValues) {
  // Of the five names b and d are taken. Another number wouldn't help them, so they must not be
  // tried on and on.
  makeSigns("INSERT INTO signs VALUES (7, 'b'), (8, 'd')");
  Signs own(openSigns(lots()));
  own.add(L"abcde", false);
  EXPECT_LT(own.cursor->Flush(), 0);
  // One of the two refused rows is described, the other is counted.
  EXPECT_NE(pendingError().find("So it is with 1 other"), std::string::npos);
  EXPECT_EQ(ask("SELECT string_agg(name, '' ORDER BY name) FROM signs WHERE id > 8"), "ace");
}

// The server has room for some thousand locks.
TEST_F(NumberedRowsOnServer, NeedFewLocksHoweverManyAreRefused) {
  makeSigns("INSERT INTO signs VALUES (2, 'x')");
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"signs", table.out()));
  ASSERT_OK(transaction->StartTransaction());
  {
    Signs own(table);
    for (int i = 0; i < 100; ++i) {
      ASSERT_OK(setValue(own.row.get(), L"name", Variant(std::to_wstring(i).c_str())));
      // Asking for the number sends the row at once, so that the refusal of the next line comes
      // from that call and not from Flush.
      ASSERT_OK(own.cursor->InsertRow(own.row.get(), Variant().out()));
      // The same name once more. The transaction must survive this a hundred times, as the good
      // rows are to be committed in the end.
      EXPECT_LT(own.cursor->InsertRow(own.row.get(), Variant().out()), 0);
      pendingError();
    }
    // Counted while the transaction is open, since locks that belong to it would go with its end.
    // Advisory locks made of two numbers have objsubid 2. After 100 rows added and 100 refused
    // there must be fewer than 20.
    EXPECT_LT(
        std::stoi(ask("SELECT count(*) FROM pg_locks JOIN pg_database d ON d.oid = database WHERE datname = "
                      "current_database() AND locktype = 'advisory' AND objsubid = 2")),
        20);
  }
  ASSERT_OK(transaction->CommitTransaction());
  // The two rows from the start and 100 new ones. Refused rows may use up numbers, but the
  // greatest stays below 400.
  EXPECT_EQ(ask("SELECT count(*), max(id) < 400 FROM signs"), "102|t");
}

TEST_F(NumberedRowsOnServer, OfManyWritersAllArrive) {
  constexpr int writers = 4, rounds = 15;
  makeSigns("ALTER TABLE signs DROP CONSTRAINT signs_name_key");
  std::atomic<bool> isOver = false;
  // Takes the next number without any agreement with the writers, so it keeps getting in their
  // way. If it comes too late itself, its row is dropped.
  std::jthread stranger([&] {
    while (!isOver) ask("INSERT INTO signs SELECT max(id) + 1, 'x' FROM signs ON CONFLICT DO NOTHING");
  });
  {
    // The threads are joined at the end of this block, so the stranger goes on until the last
    // writer is done.
    std::vector<std::jthread> all;
    for (int writer = 0; writer < writers; ++writer)
      all.emplace_back([&, writer] {
        // The writers 1 and 3 share one place, 0 and 2 open one each. So they meet both within a
        // connection and between several.
        const auto table = openSigns(writer % 2 ? lots() : Place::at(path(L"public.lots").c_str(), L""));
        for (int round = 0; round < rounds; ++round) {
          Signs own(table);
          // Every third round asks for the numbers, the others leave them to Flush.
          own.add(L"abcdefgh", round % 3 == 0);
          EXPECT_OK(own.cursor->Flush());
        }
      });
  }
  // Has to be set before the test ends: the stranger is joined then and would otherwise never
  // stop.
  isOver = true;
  // 4 * 15 * 8 = 480 rows. The letters a to h don't include the x of the stranger, so the two can
  // be told apart.
  EXPECT_EQ(ask("SELECT count(*) FROM signs WHERE name <> 'old' AND name <> 'x'"),
            std::to_string(writers * rounds * 8));
}

}  // namespace
}  // namespace qiro::test
