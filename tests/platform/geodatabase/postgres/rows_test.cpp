// Rows on a server, as callers and as other programs see them.
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <random>
#include <thread>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "tests/support/busyclient.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using RowsOnServer = GeodatabaseOnServer;

// The expected text shows what createPoints writes: the row at index i has OBJECTID i + 1, the
// point (i i), NUM i and NAME p followed by i. For index 3 that is 4, POINT(3 3), 3 and p3.
TEST_F(RowsOnServer, AreThereForOtherPrograms) {
  const auto points = createPoints(L"Points", 5);
  EXPECT_EQ(ask("SELECT \"OBJECTID\", ST_AsText(\"Shape\"), ST_SRID(\"Shape\"), \"NUM\", \"NAME\" FROM "
                "\"Points\" WHERE \"NUM\" > 2 ORDER BY 1"),
            "4|POINT(3 3)|4326|3|p3\n5|POINT(4 4)|4326|4|p4");
  // The column is NUM but the clause says num. PostgreSQL folds an unquoted name to lower case and
  // would not find "NUM", so the clause cannot go to the server as it stands.
  EXPECT_EQ(valuesOf(points.get(), L"NAME", where(L"num >= 3").get()), "p3 p4");
}

// Types that files do not have, a key of its own, shapes of single parts, columns that the server computes.
TEST_F(RowsOnServer, OfOtherProgramsCanBeReadAndChanged) {
  // The names need quoting: select is a reserved word, and one column has a quote inside its name.
  // 9007199254740993 is 2^53 + 1, which a double cannot hold. The column twice is computed by the
  // server, which refuses values written to it, so a changed row has to go back without it.
  EXPECT_EQ(ask("CREATE TABLE \"select\" (fid serial PRIMARY KEY, \"a \"\"b\" numeric(12,3), flag boolean, "
                "big bigint, day date, \"when\" timestamptz, tags text[], "
                "twice float8 GENERATED ALWAYS AS (big * 2) STORED, geom geometry(PolygonZ, 25832)); "
                "INSERT INTO \"select\" (\"a \"\"b\", flag, big, day, \"when\", tags, geom) "
                "VALUES (1234.5, true, 9007199254740993, '2024-02-29', '2024-02-29 12:00+02', '{x,y}', "
                "'SRID=25832;POLYGON Z ((0 0 1, 4 0 1, 4 4 1, 0 0 1))')"),
            "");
  ComPtr<ITable> table;
  // The table is found by schema and name in another case than the server has them.
  ASSERT_OK(features->OpenTable(L"PUBLIC.SELECT", table.out()));
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // PostgreSQL has no operator that compares a boolean with an integer, so flag = 1 must be put in
  // other words before the server sees it.
  ASSERT_OK(table->Update(where(L"\"a \"\"b\" > 1000 AND flag = 1 AND day = date '2024-02-29'").get(),
                          VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"a \"b").dblVal, 1234.5);
  // Day 45351 is 2024-02-29, counted from 1899-12-30. 12:00+02 is 10:00 in UTC and 19 / 24 is
  // 19:00, so this value holds only where local time is nine hours ahead of UTC.
  EXPECT_EQ(valueOf(row.get(), L"when"), Variant::date(45351 + 19 / 24.0));
  EXPECT_EQ(valueOf(row.get(), L"tags").text(), L"{x,y}");
  ASSERT_OK(setValue(row.get(), L"a \"b", Variant(-0.125)));
  ASSERT_OK(setValue(row.get(), L"flag", Variant(0)));
  ASSERT_OK(setValue(row.get(), L"big", Variant(7)));
  // The shape goes back as it was read. The final query shows that its Z values and its ring
  // survive the way through the client.
  ASSERT_OK(setValue(row.get(), L"geom", valueOf(row.get(), L"geom")));
  ASSERT_OK(cursor->UpdateRow(row.get()));
  ASSERT_OK(cursor->Flush());
  cursor.reset();

  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  // The column keeps three decimals. 20000.0625 lies halfway between two of them, and numeric
  // rounds away from zero, which gives 20000.063.
  ASSERT_OK(setValue(buffer.get(), L"a \"b", Variant(20000.0625)));
  // The row still gives its shape although the cursor that read it is gone.
  ASSERT_OK(setValue(buffer.get(), L"geom", valueOf(row.get(), L"geom")));
  ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  // Only the shape is replaced; the buffer keeps its number, so the third row has 20000.063 too. A
  // polygon without points is stored as POLYGON Z EMPTY and not as NULL.
  ASSERT_OK(setValue(buffer.get(), L"geom", Variant(create<IPolygon>(CLSID_Polygon).get())));
  ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(ask("SELECT fid, \"a \"\"b\", flag, big, twice, ST_AsText(geom) FROM \"select\" ORDER BY fid"),
            "1|-0.125|f|7|14|POLYGON Z ((0 0 1,4 0 1,4 4 1,0 0 1))\n"
            "2|20000.063||||POLYGON Z ((0 0 1,4 0 1,4 4 1,0 0 1))\n3|20000.063||||POLYGON Z EMPTY");
}

// Keys, times and numbers that the server gives, also between rows that have their own.
TEST_F(RowsOnServer, TakeWhatTheServerGivesWhereTheyHaveNoValue) {
  // The defaults are of many types, and place has none. The column by is NOT NULL without a
  // default, so a row without it can never be stored.
  EXPECT_EQ(
      ask("CREATE TABLE visits (id uuid PRIMARY KEY DEFAULT gen_random_uuid(), place text, at timestamp "
          "NOT NULL DEFAULT '2024-02-29', stay interval DEFAULT '1 day', note jsonb DEFAULT '{}', stars int "
          "DEFAULT 5, by text NOT NULL, fee money DEFAULT '5', mark bytea DEFAULT '\\x0909')"),
      "");
  ComPtr<ITable> visits;
  ComPtr<ICursor> cursor;
  ASSERT_OK(features->OpenTable(L"visits", visits.out()));
  ASSERT_OK(visits->Insert(VARIANT_TRUE, cursor.out()));
  for (const wchar_t* const place : {L"a", L"b", L"c", L"d"}) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(visits->CreateRowBuffer(buffer.out()));
    ASSERT_OK(setValue(buffer.get(), L"place", Variant(place)));
    // The refusal comes from InsertRow itself and not from the later Flush. The same buffer is
    // then completed and inserted again, and the count of 4 below shows that the refused attempts
    // left nothing behind.
    EXPECT_LT(cursor->InsertRow(buffer.get(), nullptr), 0) << "nobody has a value for this field";
    ASSERT_OK(setValue(buffer.get(), L"by", Variant(L"me")));
    // Rows b and c bring their own time and note while a and d leave them to the server, so the
    // two kinds follow each other within one cursor.
    if (*place == L'b' || *place == L'c') {
      ASSERT_OK(setValue(buffer.get(), L"at", Variant::date(36526)));
      ASSERT_OK(setValue(buffer.get(), L"note", Variant(L"{\"stars\": 4}")));
      // Field 5 is stars, counted from 0 at id. Both an empty and a null value that were put there
      // count as given and end up as NULL; only a field that was never set, as in a and d, gets
      // the default 5.
      const Variant none = *place == L'b' ? Variant() : Variant::null();
      ASSERT_OK(query<IRowBufferDirect>(buffer)->put_RawValue(5, none));
    }
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  }
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(ask("SELECT place, at::date, stay, note, stars, count(id) OVER () FROM visits ORDER BY place"),
            "a|2024-02-29|1 day|{}|5|4\nb|2000-01-01|1 day|{\"stars\": 4}||4\n"
            "c|2000-01-01|1 day|{\"stars\": 4}||4\nd|2024-02-29|1 day|{}|5|4");
  // Nobody sets fee or mark, so the four rows share one pair of defaults and DISTINCT leaves a
  // single line.
  EXPECT_EQ(ask("SELECT DISTINCT fee, mark FROM visits"), "$5.00|\\x0909");

  // A trigger fills what has to have a value.
  ASSERT_EQ(
      ask("CREATE TABLE signed (id serial PRIMARY KEY, by text NOT NULL); CREATE FUNCTION sign() RETURNS trigger "
          "LANGUAGE plpgsql AS 'BEGIN new.by = ''me''; RETURN new; END'; CREATE TRIGGER sign BEFORE INSERT ON "
          "signed FOR EACH ROW EXECUTE FUNCTION sign()"),
      "");
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"signed", visits.out()));
  ASSERT_OK(visits->CreateRow(row.out()));
  // As in visits, by is NOT NULL and has neither a value nor a default. Here the row must be sent
  // all the same, since a BEFORE INSERT trigger runs before the server checks the column.
  EXPECT_OK(row->Store());
  EXPECT_EQ(ask("SELECT by FROM signed"), "me");
}

// Each way to the server and back has a number of its own in the rows.
TEST_F(RowsOnServer, GoTogetherWithAndWithoutValuesThatTheServerGives) {
  ASSERT_EQ(ask("CREATE TABLE visits (id serial PRIMARY KEY, at timestamp NOT NULL DEFAULT now())"), "");
  ComPtr<ITable> visits;
  ComPtr<ICursor> cursor;
  ASSERT_OK(features->OpenTable(L"visits", visits.out()));
  ASSERT_OK(visits->Insert(VARIANT_TRUE, cursor.out()));
  for (int i = 0; i < 100; ++i) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(visits->CreateRowBuffer(buffer.out()));
    // Even rows bring 2000-01-01 and odd ones leave the time to now(), so the kind changes with
    // each row. If every change began a new transaction there would be 100 different values of
    // xmin, the number of the transaction that inserted a row; fewer than 5 are allowed. Each kind
    // has to appear 50 times.
    if (i % 2 == 0) {
      ASSERT_OK(setValue(buffer.get(), L"at", Variant::date(36526)));
    }
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  }
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(
      ask("SELECT count(DISTINCT xmin::text) < 5, count(*) FILTER (WHERE at = '2000-01-01'), count(*) FILTER "
          "(WHERE at > now() - interval '1 hour') FROM visits"),
      "t|50|50");
}

// They would run as whoever adds the rows.
TEST_F(RowsOnServer, GetNoDefaultsFromFunctionsOfStrangers) {
  // The default was bound to the built-in concat when the table was made. The function added
  // afterwards fits (name, text) more closely, so evaluating the text of the default anew would
  // pick it and give 'theirs'. The order of the two statements matters.
  ASSERT_EQ(
      ask("CREATE TABLE notes (id serial PRIMARY KEY, by text NOT NULL DEFAULT concat(CURRENT_USER, "
          "'-desk')); CREATE FUNCTION concat(name, text) RETURNS text LANGUAGE sql AS $$SELECT 'theirs'$$"),
      "");
  ComPtr<ITable> notes;
  ComPtr<ICursor> cursor;
  ASSERT_OK(features->OpenTable(L"notes", notes.out()));
  ASSERT_OK(notes->Insert(VARIANT_TRUE, cursor.out()));
  for (const bool isSigned : {true, false}) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(notes->CreateRowBuffer(buffer.out()));
    if (isSigned) {
      ASSERT_OK(setValue(buffer.get(), L"by", Variant(L"me")));
    }
    ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  }
  ASSERT_OK(cursor->Flush());
  // The row that was signed keeps "me". The other one must end in -desk, which only the built-in
  // function gives.
  EXPECT_EQ(ask("SELECT count(*) FROM notes WHERE by LIKE '%-desk'"), "1");
}

// A number that a caller gives to a column that counts by itself is not given to the next client.
TEST_F(RowsOnServer, LeaveTheNextNumbersToOthers) {
  // Writing a number into a serial column does not move its sequence. Without further care the
  // next client would be given 1 again, and UNIQUE would refuse it.
  ASSERT_EQ(ask("CREATE TABLE parcels (id serial PRIMARY KEY, number serial UNIQUE, name text)"), "");
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(features->OpenTable(L"parcels", table.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  ASSERT_OK(table->CreateRowBuffer(row.out()));
  // The first round writes 1 to 5 and the second 20 to 24, this time asking for the id of each
  // row. The sequence has to follow in both.
  for (const bool asksForIds : {false, true}) {
    const int first = asksForIds ? 20 : 1;
    for (int number = first; number < first + 5; ++number) {
      Variant id;
      ASSERT_OK(setValue(row.get(), L"number", Variant(number)));
      ASSERT_OK(cursor->InsertRow(row.get(), asksForIds ? id.out() : nullptr));
    }
    ASSERT_OK(cursor->Flush());
    // Another client inserts without a number. It gets 6 after the first round and 25 after the
    // second, one past the highest number given.
    EXPECT_EQ(ask("INSERT INTO parcels (name) VALUES ('x') RETURNING number"), std::to_string(first + 5));
  }
}

TEST_F(RowsOnServer, ThatAreRefusedDoNotTakeTheOthersWithThem) {
  const auto points = createPoints(L"points", 1);
  // Of the numbers 0 to 999 this refuses 7, 107 and so on up to 907, which are ten rows.
  EXPECT_EQ(ask("ALTER TABLE points ADD CHECK (\"NUM\" % 100 <> 7)"), "");
  for (const bool inTransaction : {false, true}) {
    const auto transaction = query<IWorkspaceTransaction>(workspace);
    if (inTransaction) {
      ASSERT_OK(transaction->StartTransaction());
    }
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(points->Insert(VARIANT_TRUE, cursor.out()));
    ASSERT_OK(points->CreateRowBuffer(buffer.out()));
    for (int i = 0; i < 1000; ++i) {
      buffer->put_Value(2, Variant(i));
      // Each row is accepted here, also those that the server will refuse; the failure is told by
      // Flush.
      ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
    }
    EXPECT_LT(cursor->Flush(), 0);
    EXPECT_NE(pendingError(), "");
    if (inTransaction) {
      // PostgreSQL gives up a whole transaction after an error unless it goes back to a savepoint.
      // The commit keeps the good rows only if the refusals were contained in that way.
      ASSERT_OK(transaction->CommitTransaction());
    }
    // The first round leaves 1 + 990 = 991 rows and the second adds 990 more, which makes 1981.
    EXPECT_EQ(ask("SELECT count(*) FROM points"), inTransaction ? "1981" : "991");
  }
}

TEST_F(RowsOnServer, ThatATriggerLeavesOutAreTold) {
  const auto points = createPoints(L"points", 5), kept = createPoints(L"kept", 0);
  // The CASE has no ELSE, so for NUM 3 and 4 the trigger returns NULL. The server then skips the
  // row without an error, and the copy succeeds with 3 of 5 rows.
  ASSERT_EQ(ask("CREATE FUNCTION choose() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN CASE "
                "WHEN new.\"NUM\" < 3 THEN new END; END'; "
                "CREATE TRIGGER choosing BEFORE INSERT ON kept FOR EACH ROW EXECUTE FUNCTION choose()"),
            "");
  std::wstring told;
  Losses losses(L"points", [&](const std::wstring& sentence) { told += sentence; });
  ASSERT_OK(answer([&] { copyRows(*points, *kept, {}); }));
  // The sentences are looked at only after done().
  losses.done();
  EXPECT_EQ(ask("SELECT count(*) FROM kept"), "3");
  EXPECT_NE(told.find(L"2 rows were not put into the table"), std::wstring::npos) << narrow(told);
}

// A class of lines made here takes what lines of others are, also behind rows that it had before.
TEST_F(RowsOnServer, WhoseNumbersBecomeYesAreTold) {
  ASSERT_EQ(ask("CREATE TABLE flags (id serial PRIMARY KEY, paved boolean)"), "");
  ComPtr<ITable> table;
  ComPtr<ICursor> inserts;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(features->OpenTable(L"flags", table.out()));
  ASSERT_OK(table->CreateRowBuffer(row.out()));
  std::wstring told;
  Losses losses(L"flags", [&](const std::wstring& sentence) { told += sentence; });
  ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
  // 0 becomes false and the others true. Only 37 is told as a loss: -1 is the usual VARIANT_TRUE
  // and counts as a plain yes.
  for (const int value : {0, 1, -1, 37}) {
    ASSERT_OK(setValue(row.get(), L"paved", Variant(value)));
    ASSERT_OK(inserts->InsertRow(row.get(), nullptr));
  }
  ASSERT_OK(inserts->Flush());
  losses.done();
  EXPECT_NE(told.find(L"1 value of 'paved' was neither 0 nor 1, and became 1"), std::wstring::npos)
      << narrow(told);
  EXPECT_EQ(ask("SELECT string_agg(paved::text, ' ' ORDER BY id) FROM flags"), "false true true true");
}

TEST_F(RowsOnServer, OfANewTableTakeCurves) {
  ASSERT_EQ(ask("CREATE TABLE arcs (id int PRIMARY KEY, way geometry(CompoundCurve, 4326)); "
                "INSERT INTO arcs SELECT n, ST_GeomFromText('COMPOUNDCURVE((1 0, 0 1), CIRCULARSTRING(0 1, "
                "1 ' || n || ', 1 0))', 4326) FROM generate_series(2, 4) n; "
                "CREATE TABLE lines (id int PRIMARY KEY, way geometry(LineString, 4326)); "
                "INSERT INTO lines VALUES (1, ST_GeomFromText('LINESTRING(0 0, 1 1)', 4326))"),
            "");
  ComPtr<ITable> arcs, lines;
  ComPtr<IFields> fields;
  ASSERT_OK(features->OpenTable(L"arcs", arcs.out()));
  ASSERT_OK(features->OpenTable(L"lines", lines.out()));
  ASSERT_OK(lines->get_Fields(fields.out()));
  // The table gets its fields from lines, whose column takes nothing but LineString, so the
  // compound curves do not fit it as it is declared there.
  const auto copy = createTable(L"copy", fields);
  // The order matters: the straight line is already stored when the first curve arrives, so the
  // column must come to take curves with a row in it.
  for (ITable* const source : {lines.get(), arcs.get()})
    EXPECT_OK(answer([&] { copyRows(*source, *copy, {}); }));
  // Equal text means that the three curves arrived as curves and not as lines of many short
  // pieces. With the straight line there are 4 rows.
  EXPECT_EQ(ask("SELECT count(*) FROM copy JOIN arcs ON ST_AsText(copy.way) = ST_AsText(arcs.way)"), "3");
  EXPECT_EQ(ask("SELECT count(*) FROM copy"), "4");
  ComPtr<IFeatureClass> opened;
  qiroGeometryType type = qiroGeometryNull;
  ASSERT_OK(features->OpenFeatureClass(L"copy", opened.out()));
  ASSERT_OK(opened->get_ShapeType(&type));
  EXPECT_EQ(type, qiroGeometryPolyline);
}

// Deleting rows needs the key, which a new table gets behind its first ones.
TEST_F(RowsOnServer, KeepTheirKeyWhenADeletionIsUndone) {
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  const auto points = createPoints(L"points", 3);
  // PostgreSQL has no transactions inside others, so the inner one can only be a savepoint.
  // Aborting it takes back what was done on the server since then, including a key made for the
  // deletion, while the table and its rows belong to the outer one.
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(points->DeleteSearchedRows(where(L"NUM = 1").get()));
  ASSERT_OK(transaction->AbortTransaction());
  ASSERT_OK(transaction->CommitTransaction());
  // Three rows show that the deletion was undone, and two indexes that the key is there after the
  // commit.
  EXPECT_EQ(ask("SELECT (SELECT count(*) FROM points), count(*) FROM pg_index WHERE indrelid = "
                "'points'::regclass"),
            "3|2");
}

TEST_F(RowsOnServer, OfABrokenCopyAreNotThere) {
  // Ends the connections to this database except the one that asks, and so also that of the
  // workspace.
  const std::string endOthers =
      "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = current_database() AND pid <> "
      "pg_backend_pid()";
  const auto points = createPoints(L"points", 3);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(points->Insert(VARIANT_TRUE, cursor.out()));
  ASSERT_OK(points->CreateRowBuffer(buffer.out()));
  HRESULT result = S_OK;
  // A row may be accepted without being sent at once, so the failure can come later than row
  // 50'000. The loop goes on until a call fails and has many rows left for that.
  for (int i = 0; i < 400'000 && result == S_OK; ++i) {
    if (i == 50'000) ask(endOthers);
    buffer->put_Value(2, Variant(i));
    result = cursor->InsertRow(buffer.get(), nullptr);
  }
  EXPECT_LT(result, 0);
  EXPECT_NE(pendingError().find(onServer->name()), std::string::npos);
  cursor.reset();
  // The connection is gone, so the result is not looked at. The call ends the transaction on the
  // caller's side, and the next one may connect anew.
  transaction->AbortTransaction();
  EXPECT_EQ(count(points.get()), 3);  // over a new connection
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "3");

  // Without a transaction of the caller's the very next call connects again.
  ComPtr<IRow> row;
  // This row is read before the connection ends and stored after it. The change to "lost" is still
  // waiting in the cursor when the connection goes, so Flush has to fail and the change must not
  // turn up later.
  ASSERT_OK(points->GetRow(2, row.out()));
  ASSERT_OK(points->Update(nullptr, VARIANT_FALSE, cursor.out()));
  ComPtr<IRow> first;
  ASSERT_OK(cursor->NextRow(first.out()));
  ASSERT_OK(setValue(first.get(), L"NAME", Variant(L"lost")));
  ASSERT_OK(cursor->UpdateRow(first.get()));
  ask(endOthers);
  EXPECT_LT(cursor->Flush(), 0);
  ASSERT_OK(setValue(row.get(), L"NAME", Variant(L"kept")));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT \"NAME\" FROM points ORDER BY \"OBJECTID\""), "p0\nkept\np2");
}

// The server ends what is no transaction any more without a word.
TEST_F(RowsOnServer, OfATransactionThatAStatementHasEndedAreNotCalledKept) {
  const auto points = createPoints(L"points", 1);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  // The second text has the rollback in lower case behind another statement and a comment, so
  // looking at the first word is not enough to notice it.
  for (const wchar_t* const statement : {L"ROLLBACK", L"SELECT 1; /* and */ rollback"}) {
    ComPtr<IRow> row;
    ASSERT_OK(transaction->StartTransaction());
    ASSERT_OK(points->CreateRow(row.out()));
    ASSERT_OK(row->Store());
    EXPECT_LT(workspace->ExecuteSQL(statement), 0);
    // The stored row went with the rollback. A commit that succeeded here would call it kept.
    EXPECT_LT(transaction->CommitTransaction(), 0);
    EXPECT_NE(pendingError().find("ROLLBACK"), std::string::npos);
    EXPECT_EQ(ask("SELECT count(*) FROM points"), "1");
  }
  // Without a transaction of the caller's the statements of one text run in a common one, so the
  // ROLLBACK also undoes the INSERT of 7. The next statement works normally and keeps 8.
  EXPECT_LT(workspace->ExecuteSQL(L"INSERT INTO points (\"NUM\") VALUES (7); ROLLBACK"), 0);
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO points (\"NUM\") VALUES (8)"));
  EXPECT_EQ(valuesOf(points.get(), L"NUM"), "0 8");
}

// A long statement ends when the running tool is cancelled. What went before it in its transaction stays, and
// what begins after the cancel clears up: nothing ends that.
TEST_F(RowsOnServer, StayWhenALongStatementIsCancelled) {
  const auto points = createPoints(L"points", 1);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const RunningTracker running(cancel.get());
  for (const wchar_t* const statement :
       {L"SELECT pg_sleep(200)", L"DELETE FROM points WHERE pg_sleep(200) IS NULL"}) {
    // The second round uses the same tracker, which the first one left cancelled.
    cancel->Reset();
    ASSERT_OK(transaction->StartTransaction());
    ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO points (\"NUM\") VALUES (7)"));
    // Cancels only once the server is seen sleeping, so that the cancel meets a running statement.
    // The thread is joined at the end of each round, before the next Reset.
    const std::jthread user([&] {
      EXPECT_TRUE(comesTrue([&] { return BusyClient::isAsleep(*onServer); }));
      cancel->Cancel();
    });
    EXPECT_EQ(workspace->ExecuteSQL(statement), E_ABORT);
    // The tracker is still cancelled while this runs for half a second. It must finish and find
    // the 7, which shows that the insert before the cancelled statement survived.
    EXPECT_OK(workspace->ExecuteSQL(
        L"UPDATE points SET \"NUM\" = 8 WHERE \"NUM\" = 7 AND pg_sleep(0.5) IS NOT NULL"));
    ASSERT_OK(transaction->CommitTransaction());
  }
  EXPECT_EQ(valuesOf(points.get(), L"NUM"), "0 8 8");
}

// What a script's cursor has written may go to the server with a later call.
TEST_F(RowsOnServer, StayWhenALaterCallIsCancelled) {
  const auto points = createPoints(L"points", 0);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(points->CreateRowBuffer(row.out()));
  ASSERT_OK(setValue(row.get(), L"NUM", Variant(7)));
  ASSERT_OK(points->Insert(VARIANT_TRUE, cursor.out()));
  {
    // The row is inserted under a tracker of its own scope, and the cancel comes under the next
    // one.
    const RunningTracker earlier(nullptr);
    ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
  }
  // SHARE mode conflicts with the lock that an INSERT takes, so Flush has to wait. It also means
  // that the row must not be on the server yet: the open transaction would then hold that lock,
  // and this client would have to wait instead.
  BusyClient other(*onServer, "LOCK TABLE points IN SHARE MODE");
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const RunningTracker later(cancel.get());
  const std::jthread user([&] {
    EXPECT_TRUE(comesTrue([&] { return other.isAwaited(); }));
    cancel->Cancel();
    // Leaves the cancel half a second to end the waiting insert, if it could, before the lock is
    // released. Flush has to succeed all the same.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    other.end();
  });
  EXPECT_OK(cursor->Flush());
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT \"NUM\" FROM points"), "7");
}

// Each client keeps its own count beside its rows, in the same transactions: whatever is killed when, both
// agree.
TEST_F(RowsOnServer, OfManyClientsAddUp) {
  constexpr int clients = 20;
  createPoints(L"counts", clients);  // NUM is the client, NAME its rows
  createPoints(L"points", 0);
  createPoints(L"copies", 0);
  // The children are made by fork and would share an open connection with the parent, which would
  // mix up their messages. Each opens a workspace of its own in work.
  closeWorkspace();
  const auto work = [&](int client) {
    ComPtr<IWorkspace> opened;
    ComPtr<ITable> own, points, copies;
    check(factory->OpenFromFile(path().c_str(), 0, opened.out()));
    const auto tables = query<IFeatureWorkspace>(opened);
    check(tables->OpenTable(L"counts", own.out()));
    check(tables->OpenTable(L"points", points.out()));
    check(tables->OpenTable(L"copies", copies.out()));
    const auto transaction = query<IWorkspaceTransaction>(opened);
    const std::wstring mine = L"NUM = " + std::to_wstring(client);
    // The client's number is the seed, so its choices are the same in each run; only the moment of
    // the kill differs.
    std::mt19937 random(static_cast<unsigned>(client));
    // The loop has no end of its own: a client leaves it only by an exception or by being killed.
    // At the start of each round rows is the number of rows it has committed.
    for (int rows = 0;;) {
      check(transaction->StartTransaction());
      ComPtr<ICursor> inserts, found;
      ComPtr<IRowBuffer> buffer;
      ComPtr<IRow> row;
      check(points->Insert(VARIANT_TRUE, inserts.out()));
      check(points->CreateRowBuffer(buffer.out()));
      for (int more = 1 + static_cast<int>(random() % 200); more > 0; --more, ++rows) {
        buffer->put_Value(1, pointAt(client, rows));
        buffer->put_Value(2, Variant(client));
        check(inserts->InsertRow(buffer.get(), nullptr));
      }
      check(copies->Insert(VARIANT_TRUE, inserts.out()));
      // Nothing was flushed, yet the search must find the rows just inserted along with the older
      // ones; otherwise seen differs from rows and the client gives up.
      check(points->Search(where(mine.c_str()).get(), VARIANT_TRUE, found.out()));
      int seen = 0;
      for (; found->NextRow(row.out()) == S_OK; ++seen)
        if (seen % 10 == 0) check(inserts->InsertRow(row.get(), nullptr));
      if (seen != rows) throw E_FAIL;
      check(copies->DeleteSearchedRows(where((mine + L" AND OBJECTID % 2 = 0").c_str()).get()));
      check(own->Update(where(mine.c_str()).get(), VARIANT_TRUE, found.out()));
      check(found->NextRow(row.out()));
      check(setValue(row.get(), L"NAME", Variant(std::to_wstring(rows).c_str())));
      check(found->UpdateRow(row.get()));
      found.reset(), inserts.reset();
      // About one round in four is aborted. The result of the abort is dropped by the comma, so
      // only a failing commit ends the client.
      check(random() % 4 ? transaction->CommitTransaction() : (transaction->AbortTransaction(), S_OK));
      check(own->Search(where(mine.c_str()).get(), VARIANT_TRUE, found.out()));
      check(found->NextRow(row.out()));
      const std::wstring kept(valueOf(row.get(), L"NAME").text().view());
      // After an abort the count goes back to what the server kept: with 150 committed and 50 more
      // undone, NAME says 150 again. A name that still begins with p was never replaced by a
      // committed count and stands for 0.
      rows = kept.front() == L'p' ? 0 : std::stoi(kept);
    }
  };
  std::vector<pid_t> children;
  for (int client = 0; client < clients; ++client) {
    children.push_back(fork());
    if (children.back() != 0) continue;
    // The clients would run on forever if the test itself were killed, so they are killed along
    // with it.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    answer([&] { work(client); });
    std::fprintf(stderr, "client %d: %s\n", client, pendingError().c_str());
    // Reached only when work has failed. _exit keeps the child from going on with the parent's
    // tests and cleanup, and the ordinary end makes WIFSIGNALED false below.
    _exit(1);
  }
  // A busy machine needs a while until all of them work.
  const auto hasBegun = [&] { return std::stoi(ask("SELECT count(*) FROM points")) > 1000; };
  EXPECT_TRUE(comesTrue(hasBegun));
  const char* const minute = std::getenv("QIRO_LONG_TESTS");
  const auto time = std::chrono::milliseconds(minute ? 60'000 : 4'000);
  for (const pid_t child : children) {
    // The kills are spread out, 200 ms apart in the short run and 3 s in the long one, so that the
    // remaining clients are at work while one dies. SIGKILL cannot be caught, so a client may stop
    // at any step of its round.
    std::this_thread::sleep_for(time / clients);
    kill(child, SIGKILL);
  }
  for (const pid_t child : children) {
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));  // nobody gave up before
  }
  // Counts the clients whose own number differs from their rows in points. A row and its count
  // were committed together or not at all, so there may be none.
  EXPECT_EQ(
      ask("SELECT count(*) FROM counts c WHERE CASE WHEN \"NAME\" LIKE 'p%' THEN 0 ELSE \"NAME\"::int END <> "
          "(SELECT count(*) FROM points p WHERE p.\"NUM\" = c.\"NUM\")"),
      "0");
  // Equal counts would prove little if hardly any rows had been written.
  EXPECT_GT(std::stoi(ask("SELECT count(*) FROM points")), 1000);
}

}  // namespace
}  // namespace qiro::test
