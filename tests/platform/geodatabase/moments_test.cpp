// A date keeps its clock, and its zone where it has one, on all roads between servers and files; and "now" is a moment.
#include <ctime>
#include <fstream>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

// The fixture's own server is in Berlin.
class MomentsOnServer : public GeodatabaseOnServer {
 protected:
  // The zone that setUser() sets belongs to the whole process, so it is taken back here, also
  // after a test that stopped half-way.
  ~MomentsOnServer() override { setUser(nullptr); }

  // PostgreSQL gives a database's new TimeZone to sessions that begin later. So the workspace on
  // the first server is closed and opened again around the change, and the second server gets its
  // zone before its workspace is opened. In the end workspace is in Berlin, greenwich on a server
  // in UTC, and geodatabase takes the copies in files.
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    closeWorkspace();
    setZone(*onServer, "Europe/Berlin");
    openWorkspace();
    setZone(inGreenwich, "UTC");
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"greenwich", inGreenwich.connection().get(),
                              0, nullptr));
    ASSERT_OK(factory->OpenFromFile(folder.file(L"greenwich.pld").c_str(), 0, greenwich.out()));
    const auto files = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ASSERT_OK(files->Create(folder.path().wstring().c_str(), L"copies", nullptr, 0, nullptr));
    geodatabase = openCopies();
  }
  ComPtr<IWorkspace> openCopies() {
    ComPtr<IWorkspace> opened;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                  ->OpenFromFile(folder.file(L"copies.gdb").c_str(), 0, opened.out()));
    return opened;
  }

  // The zone of the user's own clock.
  static void setUser(const char* zone) {
    // tzset() makes the C library take up the changed variable. Null removes it, which leaves the
    // machine's own zone.
    zone ? setenv("TZ", zone, 1) : unsetenv("TZ");
    tzset();
  }
  static void setZone(const ServerDatabase& server, const std::string& zone) {
    EXPECT_EQ(server.ask("ALTER DATABASE " + server.name() + " SET TimeZone = '" + zone + "'"), "");
  }

  static ComPtr<ITable> open(IWorkspace& place, const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(query<IFeatureWorkspace>(&place)->OpenTable(name, table.out()));
    return table;
  }
  // What ogr2ogr makes of a table on a server: its cells end with Z, or with the zone where that is another one.
  ComPtr<IWorkspace> writtenByOthers(const std::string& table, const ServerDatabase& server) {
    ComPtr<IWorkspace> made;
    // The file bears the name of the server's database, so files from both servers can lie side by
    // side, and a test can find one again to look inside.
    const std::string file = (folder.path() / (server.name() + ".gpkg")).string();
    runOgr("-f GPKG " + file + " '" + server.forGdal() + "' " + table);
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                  ->OpenFromFile(fromUtf8(file).c_str(), 0, made.out()));
    return made;
  }
  static void runOgr(const std::string& arguments) {
    const std::string command = "ogr2ogr " + arguments + " 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
  }
  // As a record set travels.
  static ComPtr<ITable> inStream(ITable& table) {
    // Brings the record set into its stored form and makes another one from that, so the table
    // returned is the one that arrived and not the source.
    const auto records = create<IRecordSetInit>(CLSID_RecordSet);
    ComPtr<ITable> arrived;
    EXPECT_OK(records->SetSourceTable(&table, nullptr));
    EXPECT_OK(query<IRecordSet>(fromStoredForm(storedForm(records.get())))->get_Table(arrived.out()));
    return arrived;
  }
  std::string copiesFile() const { return (folder.path() / "copies.gdb" / "geodatabase.gpkg").string(); }

  // As Greenwich's clock shows them.
  std::string moments(const std::string& table) const {
    // The server turns each moment into UTC before it becomes text, so the answer does not depend
    // on the session's zone and can be compared with kAsRead.
    return ask("SELECT string_agg(to_char(at AT TIME ZONE 'UTC', 'DD HH24:MI'), ', ' ORDER BY id) FROM " +
               table);
  }

  // Declared before the workspaces and so destroyed after them: the database is still there while
  // its workspace closes.
  ServerDatabase inGreenwich;
  ComPtr<IWorkspace> greenwich, geodatabase;
};

// In Berlin one hour of 27 October comes twice.
constexpr const char* kReadings =
    "CREATE TABLE readings (id int PRIMARY KEY, at timestamptz); INSERT INTO readings VALUES "
    "(1, '2024-07-01 08:00+00'), (2, '2024-10-27 00:00+00'), (3, '2024-10-27 00:30+00'), "
    "(4, '2024-10-27 01:00+00'), (5, '2024-10-27 01:30+00')";
// Berlin's clock goes back at 01:00 UTC, so rows 2 and 4 both show 02:00 there, and rows 3 and 5
// both 02:30. A road that carried the clock alone could not tell them apart, and would bring two
// of them an hour off.
constexpr const char* kAsRead = "01 08:00, 27 00:00, 27 00:30, 27 01:00, 27 01:30";

// Sends the five moments down seven roads and looks at three ends of each: a table made new, rows
// appended to an old table, and an old table that is replaced.
TEST_F(MomentsOnServer, StayTheSameOnEveryRoadToAnotherServer) {
  ASSERT_EQ(inGreenwich.ask(kReadings), "");
  ASSERT_EQ(ask(kReadings), "");
  const auto source = open(*greenwich, L"readings"), own = open(*workspace, L"readings");
  const auto others = writtenByOthers("readings", inGreenwich),
             inBerlin = writtenByOthers("readings", *onServer);
  const auto written = open(*others, L"readings");
  // Set before the road opens the table again below, so that one comes with an alias beside the
  // zones in its cells.
  ASSERT_OK(query<IClassSchemaEdit>(open(*inBerlin, L"readings"))->AlterFieldAliasName(L"at", L"Read at"));
  struct Road {
    const char* what;
    ComPtr<ITable> table;
    const char* newType;  // of a new table at its end
  };
  const Road roads[] = {
      {"within a database", own, "timestamp with time zone"},
      {"from another server", source, "timestamp with time zone"},
      {"over a geodatabase", copyTable(*source, L"copy", *geodatabase), "timestamp with time zone"},
      {"in a stream", inStream(*source), "timestamp with time zone"},
      {"from a GeoPackage of others", written, "timestamp without time zone"},
      {"from one with zones, and an alias that was set here", open(*inBerlin, L"readings"),
       "timestamp without time zone"},
      {"over a copy of that", copyTable(*written, L"others", *geodatabase), "timestamp without time zone"},
  };
  for (const Road& road : roads) {
    SCOPED_TRACE(road.what);
    // Each road starts with the same tables. DROP TABLE IF EXISTS gives notices on tables that are
    // not there, so the answer is searched for an error and not compared with an empty one.
    ASSERT_EQ(
        ask("DROP TABLE IF EXISTS made, old, kept; CREATE TABLE old (id int PRIMARY KEY, at timestamptz); "
            "CREATE TABLE kept (id int PRIMARY KEY, at timestamptz); INSERT INTO kept VALUES (9, now())")
            .find("ERROR"),
        std::string::npos);
    copyTable(*road.table, L"made", *workspace);
    // The new column's type follows from what the source knows of its dates. The moments
    // themselves are checked in old and kept, whose columns had a zone before.
    EXPECT_EQ(ask("SELECT DISTINCT pg_typeof(at) FROM made"), road.newType);
    copyRows(*road.table, *open(*workspace, L"old"), {});
    EXPECT_EQ(moments("old"), kAsRead) << "appended";
    // The rows are written under the draft's name in the draft's workspace, and keep() puts them
    // in the old table's place. Row 9 stood in kept before; if it were left, it would show up as a
    // sixth moment.
    NewData over(Place::at(path(L"public.kept").c_str(), L"", DataKind::table), DataKind::table, true);
    copyTable(*road.table, over.draft().name().view(), *over.draft().workspace());
    over.keep();
    EXPECT_EQ(moments("kept"), kAsRead) << "over an old table";
  }
}

// The same kind of file as on the road from a GeoPackage of others, but this column has no zone:
// 08:00Z arrives as 08:00 and is not turned into Berlin's 10:00.
TEST_F(MomentsOnServer, AreClocksWhereTheirTableHasClocks) {
  ASSERT_EQ(inGreenwich.ask(kReadings), "");
  ASSERT_EQ(ask("CREATE TABLE old (id int PRIMARY KEY, at timestamp)"), "");
  copyRows(*open(*writtenByOthers("readings", inGreenwich), L"readings"), *open(*workspace, L"old"), {});
  EXPECT_EQ(ask("SELECT at FROM old WHERE id = 1"), "2024-07-01 08:00:00");
}

// Whoever writes back the clock that he has read changes nothing. Another one is the server's, when it gets there, and
// a text with a Z is Greenwich's, as everywhere.
TEST_F(MomentsOnServer, StayInTablesThatAreEdited) {
  ASSERT_EQ(ask(kReadings), "");
  const auto readings = open(*workspace, L"readings");
  const auto copy = copyTable(*readings, L"copy", *geodatabase);
  for (ITable* const table : {readings.get(), copy.get()}) {
    for (std::int32_t id = 1; id <= 5; ++id) {
      ComPtr<IRow> row;
      ASSERT_OK(table->GetRow(id, row.out()));
      // Row 1 gets 11:00 on Berlin's summer clock, which is 09:00 in Greenwich. Row 2 gets its old
      // moment, written with a Z. Rows 3 to 5 get back what was read from them, although 02:30
      // alone could mean row 3 as well as row 5.
      const Variant clock = id == 1   ? Variant(L"2024-07-01 11:00:00")
                            : id == 2 ? Variant(L"2024-10-27T00:00:00Z")
                                      : valueOf(row.get(), L"at");
      ASSERT_OK(setValue(row.get(), L"at", clock));
      ASSERT_OK(row->Store());
    }
    // Row 2 lies just on the bound and counts; row 3 is half an hour later, and does not.
    EXPECT_EQ(valuesOf(table, L"id", where(L"at <= '2024-10-27T00:00:00Z'").get()), "1 2");
  }
  ASSERT_EQ(ask("CREATE TABLE old (id int PRIMARY KEY, at timestamptz)"), "");
  // moments() asks the server, so the edited copy is appended to a table there and compared in the
  // same way.
  copyRows(*copy, *open(*workspace, L"old"), {});
  for (const char* const table : {"readings", "old"})
    EXPECT_EQ(moments(table), "01 09:00, 27 00:00, 27 00:30, 27 01:00, 27 01:30") << table;
}

// They come as no value, which leaves them alone, and takes others away.
TEST_F(MomentsOnServer, StayWhereTheCalendarOfCellsEnds) {
  const std::string rows = "SELECT at, clock, day FROM leases ORDER BY id";
  ASSERT_EQ(
      ask("CREATE TABLE leases (id int PRIMARY KEY, at timestamptz, clock timestamp, day date); INSERT INTO "
          "leases VALUES (1, 'infinity', 'infinity', 'infinity'), (2, '-infinity', '-infinity', '-infinity'), "
          "(3, '0044-03-15 BC', '0044-03-15 BC', '0044-03-15 BC'), (4, now(), now(), now())"),
      "");
  const std::string before = ask(rows);
  const auto leases = open(*workspace, L"leases");
  for (std::int32_t id = 1; id <= 4; ++id) {
    ComPtr<IRow> row;
    ASSERT_OK(leases->GetRow(id, row.out()));
    // Rows 1 to 3 write back what they gave, and row 4 is told to lose its values. Writing back no
    // value must not count as a change where none was read, but must clear a date that was there.
    for (const wchar_t* const field : {L"at", L"clock", L"day"})
      ASSERT_OK(setValue(row.get(), field, id == 4 ? Variant::null() : valueOf(row.get(), field)));
    ASSERT_OK(row->Store());
  }
  // Row 4 is the last line. The text up to the last line break has to be as before, and three
  // empty cells follow it.
  EXPECT_EQ(ask(rows), before.substr(0, before.rfind('\n') + 1) + "||");

  // Copies have them all the same.
  ASSERT_EQ(ask("DELETE FROM leases WHERE id = 4; ALTER TABLE leases ALTER day SET NOT NULL"), "");
  // The table is opened anew, as its columns have changed. Its dates still come as no value, now
  // also from a column that allows none, and the copy has to take the three rows.
  EXPECT_EQ(count(copyTable(*open(*workspace, L"leases"), L"leases", *geodatabase).get()), 3);
}

// Also where other programs have written the file: some cells there know no zone, others one beside Greenwich's.
TEST_F(MomentsOnServer, StayInFilesOfOthersThatAreEdited) {
  ASSERT_EQ(ask(kReadings), "");
  // The server puts its own clock into the column without a zone, so row 1 has 10:00 with +02:00
  // in one cell and a plain 10:00 in the other.
  ASSERT_EQ(ask("ALTER TABLE readings ADD clock timestamp; UPDATE readings SET clock = at"), "");
  const auto others = writtenByOthers("readings", *onServer);
  const std::string file = (folder.path() / (onServer->name() + ".gpkg")).string();
  const std::string before = askSqlite(file, "SELECT id, at, clock FROM readings");
  // Makes sure that the file has both forms of cell; without them the comparison at the end would
  // show little.
  EXPECT_NE(before.find("+02:00|2024-07-01T10:00:00.000\n"), std::string::npos) << before;
  const auto readings = open(*others, L"readings");
  for (std::int32_t id = 1; id <= 5; ++id) {
    ComPtr<IRow> row;
    ASSERT_OK(readings->GetRow(id, row.out()));
    for (const wchar_t* const field : {L"at", L"clock"})
      ASSERT_OK(setValue(row.get(), field, valueOf(row.get(), field)));
    ASSERT_OK(row->Store());
  }
  // Compared as text, so a cell that kept its moment but is written in another way, with Z in
  // place of +02:00, would count as changed too.
  EXPECT_EQ(askSqlite(file, "SELECT id, at, clock FROM readings"), before);
}

// These do not say which dates are moments, until a table is added.
TEST_F(MomentsOnServer, AreAddedToFilesOfEarlierReleasesWhoseDatesStayClocks) {
  ASSERT_EQ(ask(kReadings), "");
  const auto fields = makeFields({makeField(L"id", qiroFieldTypeOID), makeField(L"at", qiroFieldTypeDate)});
  ComPtr<ITable> clocks;
  ComPtr<IRow> row;
  ASSERT_OK(query<IFeatureWorkspace>(geodatabase)
                ->CreateTable(L"clocks", fields.get(), nullptr, nullptr, L"", clocks.out()));
  ASSERT_OK(clocks->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"at", Variant(L"2024-07-01 10:00:00")));
  ASSERT_OK(row->Store());
  // What was opened from the file is let go before the file is changed from outside.
  row.reset(), clocks.reset(), geodatabase.reset();
  // Without this column the file is like those of earlier releases. Its cell ends with Z although
  // a plain clock was written, so the cell alone does not tell a moment from a clock.
  ASSERT_EQ(askSqlite(copiesFile(), "ALTER TABLE qiro_fields DROP COLUMN knows_zone; SELECT at FROM clocks"),
            "2024-07-01T10:00:00.000Z");
  geodatabase = openCopies();
  const auto copy = copyTable(*open(*workspace, L"readings"), L"copy", *geodatabase);
  ASSERT_EQ(
      ask("CREATE TABLE old (id int PRIMARY KEY, at timestamptz); CREATE TABLE once (LIKE old INCLUDING ALL)"),
      "");
  copyRows(*copy, *open(*workspace, L"old"), {});
  copyRows(*open(*geodatabase, L"clocks"), *open(*workspace, L"once"), {});
  EXPECT_EQ(moments("old"), kAsRead);
  // The clock of 10:00 is taken as Berlin's, which is 08:00 in Greenwich. Had the new table made
  // moments of the old dates, the Z would have counted and the answer would be 10:00.
  EXPECT_EQ(moments("once"), "01 08:00");
}

TEST_F(MomentsOnServer, AreReadByOtherProgramsInCopies) {
  ASSERT_EQ(ask(kReadings), "");
  copyTable(*open(*workspace, L"readings"), L"copy", *geodatabase);
  runOgr("-nln back '" + onServer->forGdal() + "' " + copiesFile() + " copy");
  EXPECT_EQ(moments("back"), kAsRead);
}

TEST_F(MomentsOnServer, AreComparedWithNowWhereverTheUserIs) {
  // One lease ended 20 minutes ago, the other ends in 20 minutes. An error of an hour carries one
  // of them across the present: an hour too late puts lease 1 in the future, an hour too early
  // puts lease 2 in the past.
  const std::string make =
      "CREATE TABLE leases (id int PRIMARY KEY, ends timestamptz, clock timestamp, words text); INSERT INTO "
      "leases SELECT n, t, t, to_char(t AT TIME ZONE 'UTC', 'YYYY-MM-DD HH24:MI+00') FROM (VALUES "
      "(1, now() - interval '20 min'), (2, now() + interval '20 min')) lease (n, t)";
  ASSERT_EQ(inGreenwich.ask(make), "");
  ASSERT_EQ(ask(make), "");
  struct Store {
    const char* name;
    ComPtr<ITable> table;
  };
  // The order counts: the loop below takes the first two as servers and the others as files.
  const Store stores[] = {
      {"in Berlin", open(*workspace, L"leases")},
      {"in Greenwich", open(*greenwich, L"leases")},
      {"in a copy", copyTable(*open(*workspace, L"leases"), L"leases", *geodatabase)},
      {"written by another program", open(*writtenByOthers("leases", inGreenwich), L"leases")},
  };
  struct Case {
    const wchar_t* condition;
    const char* found;
    bool isForServers = false;  // whose clocks have a zone
  };
  // Numbers count days, so current_timestamp - 0.5 is twelve hours ago and finds both leases. With
  // two arguments, max() takes the later value and min() the earlier one, as in SQLite.
  constexpr Case cases[] = {
      {L"ends < current_timestamp", "1"},
      {L"ends > 'now'", "2"},
      {L"NOT ends >= current_timestamp", "1"},
      {L"ends + 1 < current_timestamp + 1", "1"},
      {L"current_timestamp - ends > 0", "1"},
      {L"coalesce(ends, '2024-01-01') < current_timestamp", "1"},
      {L"coalesce(ends, '2024-01-01 12:00+00') < current_timestamp", "1"},
      {L"max(ends, '2024-01-01 12:00+00') < current_timestamp", "1"},
      {L"min(ends, current_timestamp) = ends", "1"},
      {L"ends BETWEEN '2024-07-01' AND current_timestamp", "1"},
      {L"ends IN (SELECT ends FROM leases) AND ends > current_timestamp - 0.5", "1 2"},
      {L"words < current_timestamp", "1"},
      {L"clock < current_timestamp", "1", true},
      {L"clock + 1 < current_timestamp + 1", "1", true},
  };
  // The tables stay open while the user moves, so a zone remembered from their opening would show
  // up here.
  for (const char* const zone : {"UTC", "Europe/Berlin", "America/Los_Angeles", "Asia/Kolkata"}) {
    setUser(zone);
    for (const Store& store : stores)
      for (const Case& each : cases) {
        if (each.isForServers && &store >= &stores[2]) continue;
        EXPECT_EQ(valuesOf(store.table.get(), L"id", where(each.condition).get()), each.found)
            << narrow(each.condition) << " " << store.name << ", for a user in " << zone;
      }
  }
}

TEST_F(MomentsOnServer, AreReadWhateverTheUsersSqlHasSet) {
  ASSERT_EQ(ask(kReadings), "");
  const auto readings = open(*workspace, L"readings");
  const std::string clocks = valuesOf(readings.get(), L"at");
  const auto transactions = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transactions->StartTransaction());
  // PostgreSQL then writes 01.07.2024 in place of 2024-07-01. The setting is made within the
  // transaction, so undoing that takes it back as well.
  ASSERT_OK(workspace->ExecuteSQL(L"SET DateStyle = 'German'"));
  EXPECT_EQ(valuesOf(readings.get(), L"at"), clocks);
  ASSERT_OK(transactions->AbortTransaction());
}

// Also where ogr2ogr has written the file: in Greenwich the server's clocks are those of GeoPackages.
TEST_F(MomentsOnServer, MeanTheSameInAFile) {
  // A third zone, that of neither server, so a user's clock taken for a server's would show.
  setUser("America/Los_Angeles");
  // Rows lie 90 minutes apart, and two in three are moved on by 183 or 366 days. Row 15 is not
  // moved: 22.5 hours after 13:30 it stands at 12:00 in Berlin on 1 July 2024, just the moment
  // that literals below name. Row 41 has no values, and row 42 has one on either side of now.
  const std::string make =
      "CREATE TABLE readings (id int PRIMARY KEY, at timestamptz, clock timestamp); INSERT INTO readings "
      "SELECT n, t, t AT TIME ZONE 'UTC' FROM generate_series(1, 40) n, LATERAL (SELECT timestamptz "
      "'2024-06-30 13:30+02' + n * interval '1 hour 30 min' + (n % 3) * interval '183 days' AS t) t; "
      "INSERT INTO readings VALUES (41, NULL, NULL), (42, now() - interval '2 days', now() + interval '2 days')";
  ASSERT_EQ(ask(make), "");
  ASSERT_EQ(inGreenwich.ask(make), "");
  const auto inBerlin = open(*workspace, L"readings");
  const std::pair<ComPtr<ITable>, ComPtr<ITable>> pairs[] = {
      {inBerlin, copyTable(*inBerlin, L"readings", *geodatabase)},
      {open(*greenwich, L"readings"), open(*writtenByOthers("readings", inGreenwich), L"readings")}};
  // There are no fixed answers here: what the server finds is what the file has to find for the
  // same condition.
  const auto expectSame = [&](const std::wstring& condition) {
    const auto filter = where(condition.c_str());
    for (const auto& [there, inFile] : pairs)
      EXPECT_EQ(valuesOf(inFile.get(), L"id", filter.get()), valuesOf(there.get(), L"id", filter.get()))
          << narrow(condition) << (&there == &pairs[0].first ? ", a copy" : ", written by ogr2ogr");
  };
  // Nine values, six signs and eleven others make 594 conditions for each pair. One moment comes
  // in three spellings, 10:00+00, 03:00-07:00 and 10:00:00Z. IS is true for two missing values, as
  // in row 41, where = gives no answer.
  for (const wchar_t* const value :
       {L"at", L"clock", L"at + 1", L"(at - 0.5)", L"coalesce(at, clock)", L"coalesce(at, '2024-07-01')",
        L"max(at, '2024-07-01 12:00')", L"max(at, '2024-07-01 12:00+00')", L"CASE WHEN id > 9 THEN at END"})
    for (const wchar_t* const sign : {L" < ", L" <= ", L" = ", L" <> ", L" > ", L" IS "})
      for (const wchar_t* const other :
           {L"'2024-07-01 12:00'", L"'2024-07-01 10:00+00'", L"'2024-07-01T03:00-07:00'",
            L"'2024-07-01T10:00:00Z'", L"'2024-07-01'", L"current_timestamp", L"current_date", L"'now'",
            L"current_timestamp - 500", L"clock", L"at"})
        expectSame(std::wstring(value) + sign + other);
  // Some of these treat a date as the text of a cell, such as 2024-07-01T10:00:00.000Z with its 24
  // characters. The server has to answer them as the file does, though it stores no such text.
  for (const wchar_t* const condition :
       {L"at LIKE '2024-07-01T1%'", L"length(at) = 24", L"at || 'x' > '2024-07-02'", L"typeof(at) = 'text'",
        L"coalesce(at, 'none') = 'none'", L"at BETWEEN '2024-07-01 12:00' AND current_timestamp - 700",
        L"at NOT IN ('2024-07-01 12:00', '2024-07-02 00:00+00')", L"at - clock > 0.05", L"time(at) < '12'",
        L"current_timestamp - at > 700", L"at - '2024-07-01 10:00+00' < 1", L"date(at + 1) = '2024-07-02'",
        L"at = (SELECT max(at) FROM readings WHERE id < 30)", L"at IN (SELECT clock FROM readings)"})
    expectSame(condition);
}

// The user's day, also where the server has another one.
TEST_F(MomentsOnServer, AreOfTheUsersDay) {
  setUser("Europe/Berlin");
  const std::time_t now = std::time(nullptr);
  std::tm midnight = *std::localtime(&now);
  midnight.tm_hour = midnight.tm_min = midnight.tm_sec = 0;
  // Lets mktime() find out whether summer time holds at midnight, which can differ from now on the
  // day of a change.
  midnight.tm_isdst = -1;
  // Seconds since 1970 mean the same on a server in any zone, so the leases lie a minute on either
  // side of Berlin's midnight. In summer that is 22:00 in Greenwich: at noon, both would lie
  // before the server's own day, and both would be found.
  const std::string began = "to_timestamp(" + std::to_string(std::mktime(&midnight)) + ")";
  ASSERT_EQ(inGreenwich.ask(
                "CREATE TABLE leases (id int PRIMARY KEY, ends timestamptz); INSERT INTO leases VALUES (1, " +
                began + " - interval '1 min'), (2, " + began + " + interval '1 min')"),
            "");
  const auto leases = open(*greenwich, L"leases");
  const auto copy = copyTable(*leases, L"leases", *geodatabase);
  for (ITable* const table : {leases.get(), copy.get()})
    EXPECT_EQ(valuesOf(table, L"id", where(L"ends < current_date").get()), "1");
}

// GDAL's filters on times find no day that stands alone in such a column.
TEST_F(MomentsOnServer, HaveATimeAlsoWhenTheyCameAsDays) {
  ComPtr<IWorkspace> files;
  // The stream is a temporary and closes at the end of this statement, so the file is complete
  // before it is opened.
  std::ofstream(folder.path() / "plan.csv") << "num,day\n1,2024/07/05\n2,2023-01-01\n";
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  const auto plan = open(*files, L"plan.csv");
  for (const wchar_t* const condition :
       {L"EXTRACT(YEAR FROM day) = 2024", L"date(day) = '2024-07-05'", L"strftime('%Y', day) = '2024'"})
    EXPECT_EQ(valuesOf(plan.get(), L"num", where(condition).get()), "1") << narrow(condition);

  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  // The cast gives the new table a real date field, which holds a day without a time.
  runOgr("-f 'ESRI Shapefile' -sql 'SELECT CAST(day AS DATE) AS day FROM plan' " +
         (folder.path() / "days.dbf").string() + " " + (folder.path() / "plan.csv").string());
  copyTable(*open(*files, L"days.dbf"), L"days", *geodatabase);
  geodatabase.reset();
  // The copy has to add midnight and a Z to the day. Cells in this form sort as text in the order
  // of time, so min() finds the earliest.
  EXPECT_EQ(askSqlite(copiesFile(), "SELECT min(day) FROM days"), "2023-01-01T00:00:00.000Z");
}

}  // namespace
}  // namespace qiro::test
