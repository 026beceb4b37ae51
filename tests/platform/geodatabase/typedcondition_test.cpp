// What a condition says of dates, GUIDs, truths and texts, in every store alike.
#include <ctime>

#include "platform/geodatabase/datasetcopy.h"
#include "tests/platform/geodatabase/sameinstores.h"

namespace qiro::test {
namespace {

// One table: on the server, copied into a geodatabase and into memory, and written by another program.
class TypedConditionsOnServer : public SameInStores {
 protected:
  // The user's clock shows another day than that of UTC.
  TypedConditionsOnServer() {
    // Half a day in seconds. Before noon UTC the zone is set 12 hours behind, after noon 12 hours
    // ahead: at 09:00 UTC the user's clock shows 21:00 of the day before, at 15:00 UTC 03:00 of
    // the next day. A "today" taken from UTC is thus wrong at any hour.
    constexpr std::time_t noon = 43'200;
    // POSIX counts the offset westward, so "+12" lies behind UTC and "-12" ahead of it.
    setenv("TZ", std::time(nullptr) % (2 * noon) < noon ? "WEST+12" : "EAST-12", 1);
    tzset();
  }
  ~TypedConditionsOnServer() override {
    unsetenv("TZ");
    tzset();
  }

  // Fills stores_ in a fixed order: server, geodatabase, memory, GeoPackage. Tests rely on it when
  // they take the front as the source of a copy or drop the last.
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    closeWorkspace();
    // ALTER DATABASE takes no expression as a name, hence the block that formats one. The setting
    // holds only for sessions begun later, so the workspace is closed before and opened again
    // after it.
    ASSERT_EQ(
        ask("DO $$ BEGIN EXECUTE format('ALTER DATABASE %I SET timezone = ''UTC''', current_database()); END $$"),
        "");
    // The serial id equals num, and the expected lists name rows by it. Row 6 is NULL in all other
    // columns, to show that no comparison finds it. Row 7 moves with the calendar, so conditions
    // that it could meet on some days add "num < 7". tz is ts read as UTC, so both name one moment
    // whatever zone the database has later.
    ASSERT_EQ(
        ask("CREATE TABLE events (id serial PRIMARY KEY, num int, d float8, t text, code char(4), day_text text, ts "
            "timestamp, tz timestamptz, day date, g uuid, g_text text, bo boolean); "
            "INSERT INTO events (num, d, t, code, day_text, ts, day, g, bo) VALUES "
            "(1, 0.5, 'tree', 'a', '2024/07/05', '2024-07-05', '2024-07-05', "
            "'6f9619ff-8b86-d011-b42d-00cf4fc964ff', true), "
            "(2, 1.5, 'trunk', 'b', '2024.7.6 8:30', '2024-07-05 08:30:15.5', '2024-07-05', "
            "'6f9619ff-8b86-d011-b42d-00cf4fc964fe', false), "
            "(3, 2.5, 'leaf', 'ab', '20240707', '2024-07-05 12:00', '2024-07-05', NULL, true), "
            "(4, 3.26, 'tr', 'a b', ' ', '2024-07-05 23:59:59.654321', '2024-07-05', NULL, false), "
            "(5, 4.5, '', NULL, NULL, '2024-07-06', '2024-07-06', NULL, NULL), "
            "(6, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL), "
            "(7, 9, 'now', NULL, NULL, '" +
            today() + " 03:00', '" + today() +
            "', NULL, NULL); "
            "UPDATE events SET tz = ts AT TIME ZONE 'UTC', g_text = g::text"),
        "");
    openWorkspace();
    add("on the server", *features, L"events");
    // Refers to the table itself and not to its entry in stores_, which grows below.
    const auto& source = *stores_.front().table;

    ComPtr<IWorkspace> file, memory, foreign;
    const auto files = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ASSERT_OK(files->Create(folder.path().wstring().c_str(), L"copy", nullptr, 0, nullptr));
    ASSERT_OK(files->OpenFromFile(folder.file(L"copy.gdb").c_str(), 0, file.out()));
    ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                  ->CreateNewScratchWorkspace(memory.out()));
    for (const auto& target : {file, memory}) copyTable(const_cast<ITable&>(source), L"events", *target);
    add("in a geodatabase", *query<IFeatureWorkspace>(file), L"events");
    add("in memory", *query<IFeatureWorkspace>(memory), L"events");

    const std::string other = (folder.path() / "other.gpkg").string();
    // PGTZ sets the zone of the session that ogr2ogr opens, so that tz is written by the clock of
    // UTC and not by that of the user set above.
    const std::string command =
        "PGTZ=UTC ogr2ogr -f GPKG " + other + " '" + onServer->forGdal() + "' events 2>&1";
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                  ->OpenFromFile(folder.file(L"other.gpkg").c_str(), 0, foreign.out()));
    add("written by another program", *query<IFeatureWorkspace>(foreign), L"events");
  }

  // By the user's clock.
  static std::string today() {
    // localtime follows the TZ that the constructor has set, which GoogleTest runs before SetUp.
    // Row 7 therefore gets the user's day.
    const std::time_t now = std::time(nullptr);
    char text[16];
    std::strftime(text, sizeof text, "%Y-%m-%d", std::localtime(&now));
    return text;
  }
};

// As psql shows and takes them.
TEST_F(TypedConditionsOnServer, KnowMomentsWithTheirZoneWhereverTheServerIs) {
  // The tables are let go before their workspace closes, and the zone changes before the next one
  // opens, since running sessions keep their old zone.
  stores_.clear(), closeWorkspace();
  ask("DO $$ BEGIN EXECUTE format('ALTER DATABASE %I SET timezone = ''Asia/Tokyo''', current_database()); END $$");
  openWorkspace();
  add("in Tokyo", *features, L"events");
  // A text without an offset is read in the server's zone when it meets tz: 21:00 in Tokyo is
  // 12:00 UTC, row 3. Beside ts and day an offset is reckoned to UTC: 14:00+02:00 is 12:00. Row 4
  // ends in .654321 and still lies within a bound of .654, as moments count to the millisecond.
  expect({
      {L"tz = '2024-07-05T12:00:00+00:00'", "3"},
      {L"tz = timestamp '2024-07-05 21:00:00+09'", "3"},
      {L"tz = '2024-07-05 21:00:00'", "3"},
      {L"tz < '2024-07-05 14:00:00+02:00'", "1 2"},
      {L"tz <= '2024-07-05 14:00:00+02:00'", "1 2 3"},
      {L"tz IN ('2024-07-05 08:30:15.5+00', '2024-07-06 00:00')", "2"},
      {L"tz BETWEEN '2024-07-05 08:00:00+00' AND '2024-07-05 23:59:59.654+00'", "2 3 4"},
      {L"ts = '2024-07-05 14:00:00+02:00'", "3"},
      {L"day < '2024-07-06 09:00:00+09'", "1 2 3 4"},
  });
}

TEST_F(TypedConditionsOnServer, CompareDatesAsMoments) {
  // A date without a time is its midnight, so BETWEEN up to 23:59:59 leaves out row 4, which is
  // 0.654 seconds later. '2024-07' serves as a bound and means the first of the month. NOT and <>
  // leave out row 6, as NULL is neither equal nor unequal.
  expect({
      {L"ts > '2024-07-05 12:00:00' AND ts < '2025-01-01'", "4 5"},
      {L"ts >= '2024-07-05 12:00:00' AND ts < '2024-07-06'", "3 4"},
      {L"ts < '2024-07-05 12:00:00'", "1 2"},
      {L"ts <= '2024-07-05 12:00:00'", "1 2 3"},
      {L"'2024-07-05 12:00:00' >= ts", "1 2 3"},
      {L"ts = '2024-07-05 12:00:00'", "3"},
      {L"ts IS '2024/7/5 12:00'", "3"},
      {L"ts = '2024-07-05T14:00:00+02:00' AND ts = '2024-07-05T14:00:00+0200'", "3"},
      {L"ts = '2024-07-05 8:30:15.5'", "2"},
      {L"ts <> '2024-07-05 12:00:00' AND num < 7", "1 2 4 5"},
      {L"NOT ts = '2024-07-05 12:00:00' AND num < 7", "1 2 4 5"},
      {L"NOT (ts > '2024-07-05 12:00:00')", "1 2 3"},
      {L"ts IN ('2024-07-05 12:00:00', timestamp '2024-07-06 00:00:00')", "3 5"},
      {L"ts NOT IN ('2024-07-05 12:00:00') AND num < 7", "1 2 4 5"},
      {L"ts BETWEEN '2024-07-05' AND '2024-07-05 23:59:59'", "1 2 3"},
      {L"ts BETWEEN '2024-07-05' AND '20240706'", "1 2 3 4 5"},
      {L"ts = timestamp '2024-07-05 23:59:59.654321'", "4"},
      {L"ts > timestamp '2024-07-05 23:59:59.654' AND num < 7", "5"},
      {L"ts >= '2024-07' AND ts < '2024-08'", "1 2 3 4 5"},
      {L"day = '2024-07-05' AND day < '2024-07-05 12:00'", "1 2 3 4"},
      {L"ts = tz", "1 2 3 4 5 7"},
      {L"ts = day", "1 5"},
      {L"ts LIKE '2024-07-05%'", "1 2 3 4"},
      {L"strftime('%H', ts) = '12' OR EXTRACT(HOUR FROM ts) = 8", "2 3"},
      {L"date(ts) = date '2024-07-05'", "1 2 3 4"},
      {L"ts = (SELECT max(ts) FROM events WHERE num < 5)", "4"},
      {L"ts IN (SELECT day FROM events)", "1 5"},
  });
}

TEST_F(TypedConditionsOnServer, CountInDaysByTheUsersClock) {
  // One is a day. Row 3 plus 1 is exactly 2024-07-06 12:00 and so not later than it; row 2 lies
  // 0.354 days after its midnight, below 0.4, and row 3 lies 0.5 after. Sums that leave the years
  // 1 to 9999 must still compare as earlier or later than every row instead of failing.
  expect({
      {L"ts > current_date - 30", "7"},
      {L"ts + 1 > '2024-07-06 12:00' AND num < 7", "4 5"},
      {L"ts - 0.5 = '2024-07-05'", "3"},
      {L"ts - day > 0.4 AND num < 7", "3 4"},
      {L"ts - '2024-07-05' = 1", "5"},
      {L"day = current_date", "7"},
      {L"day = date('now') OR strftime('%Y-%m-%d', 'now') = day_text", "7"},
      {L"ts >= current_timestamp + 2", ""},
      {L"ts > current_date - 999999 AND ts < date '9999-12-31' + 1 AND num < 7", "1 2 3 4 5"},
      {L"ts >= current_date + 9999999 OR ts <= current_date - 9999999", ""},
  });
}

TEST_F(TypedConditionsOnServer, RefuseWhatIsNoDate) {
  // Also the answer to '2024-07' after an equals sign: a month can bound a range but is no single
  // day.
  const char* const howWritten = "! Dates are written as 2024-07-05";
  expect({
      {L"ts > '01.01.2024'", "! '01.01.2024' is no date."},
      {L"ts > 5", howWritten},
      {L"ts = ''", howWritten},
      {L"ts = num", howWritten},
      {L"ts = '2024-07'", howWritten},
      {L"ts IN ('x')", howWritten},
      {L"ts BETWEEN 1 AND 5", howWritten},
      {L"ts * 2 > 5", "! only days can be added"},
      {L"d > avg(d)", "! is over the rows of a query"},
      {L"num = max(num)", "! is over the rows of a query"},
      {L"bo = 'maybe'", "! 'maybe' is neither true nor false"},
      {L"order > 5", "! \"order\""},
  });
  // The GeoPackage was added last, so it alone goes; the conditions above ran in it too.
  stores_.pop_back();  // has GUIDs as texts
  expect({{L"g = 'x'", "! 'x' is no GUID"}, {L"g = 5", "! 5 is no GUID"}});
}

TEST_F(TypedConditionsOnServer, ReadTextsBesideDatesRowByRow) {
  // The blank day_text of row 4 is passed over like NULL, while the words in t make the whole
  // condition fail. A text beside coalesce, max, nullif or CASE is read as a date where the other
  // side yields one: for row 6 coalesce gives 2020-01-01, the only moment before 2024.
  expect({
      {L"day_text >= date '2024-07-06'", "2 3"},
      {L"day_text = day", "1"},
      {L"t > date '2024-07-05'", "! is no date"},
      {L"coalesce(ts, '2020-01-01') < '2024-01-01'", "6"},
      {L"CASE WHEN num > 3 THEN ts ELSE day END = '2024-07-05'", "1 2 3"},
      {L"max(ts, '2024-07-05 12:00') = '2024-07-05 12:00'", "1 2 3"},
      {L"nullif(ts, '2024-07-05 12:00') IS NULL", "3 6"},
      {L"coalesce(ts, 'none') = 'none'", "6"},
      {L"CASE ts WHEN '2024-07-05 12:00' THEN 1 END = 1", "3"},
  });
}

TEST_F(TypedConditionsOnServer, CompareGuidsTruthsAndPartsOfTexts) {
  // The casts really cut and round: 'tree' and 'trunk' become 'tr', 3.26 becomes 3.3. Truths take
  // words and numbers alike, so 'no' and 1 together find each row but those with NULL.
  expect({
      {L"CAST(t AS VARCHAR(2)) = 'tr'", "1 2 4"},
      {L"CAST(d AS DECIMAL(10, 1)) = 3.3", "4"},
      {L"rowid = 3 OR oid = 4", "3 4"},
      {L"num = (SELECT max(num) FROM events)", "7"},
      {L"bo = 'true'", "1 3"},
      {L"bo <> 'False'", "1 3"},
      {L"bo IN ('no', 1)", "1 2 3 4"},
      {L"bo", "1 3"},
  });
  stores_.pop_back();  // has GUIDs as texts, and blanks behind them
  // char(4) pads 'a' to four places; the padding must count neither in = and LIKE nor when 'x' is
  // joined on. GUIDs match with or without braces and in either case, and LIKE sees them in braces
  // and capitals.
  expect({
      {L"code = 'a' OR code LIKE 'ab'", "1 3"},
      {L"code || 'x' = 'ax'", "1"},
      {L"g = '6f9619ff-8b86-d011-b42d-00cf4fc964ff'", "1"},
      {L"g <> '{6F9619FF-8B86-D011-B42D-00CF4FC964FF}'", "2"},
      {L"g IN ('6F9619FF-8B86-D011-B42D-00CF4FC964FE')", "2"},
      {L"g = g_text", "1 2"},
      {L"g LIKE '{6F%FE}'", "2"},
  });
}

// The clocks of a server in another zone than the user's, in a file.
TEST_F(TypedConditionsOnServer, KnowMomentsInCopies) {
  stores_.clear(), closeWorkspace();
  ask("DO $$ BEGIN EXECUTE format('ALTER DATABASE %I SET timezone = ''Asia/Tokyo''', current_database()); END $$");
  openWorkspace();
  ComPtr<IWorkspace> file;
  const auto files = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(files->Create(folder.path().wstring().c_str(), L"moments", nullptr, 0, nullptr));
  ASSERT_OK(files->OpenFromFile(folder.file(L"moments.gdb").c_str(), 0, file.out()));
  add("in Tokyo", *features, L"events");
  // Copied only after the server was reopened in Tokyo, so the file has to carry that zone along
  // for its moments.
  copyTable(*stores_.front().table, L"events", *file);
  add("its copy", *query<IFeatureWorkspace>(file), L"events");
  // Both stores must read 21:00 without an offset as Tokyo's clock, which is 12:00 UTC. Half a day
  // before that is midnight UTC, written here as 02:00+02. The BETWEEN has the same moment at both
  // ends, once in each way of writing, so a slip in either finds nothing.
  expect({
      {L"tz = '2024-07-05 21:00:00'", "3"},
      {L"tz = '2024-07-05 12:00:00+00'", "3"},
      {L"tz = '2024-07-05 14:00:00+02'", "3"},
      {L"tz - 0.5 = '2024-07-05 02:00:00+02'", "3"},
      {L"ts = '2024-07-05 12:00+00' AND coalesce(ts, tz) < '2024-07-05 14:00:01+02'", "3"},
      {L"tz BETWEEN '2024-07-05 21:00' AND '2024-07-05 12:00:00+00'", "3"},
      {L"tz IN ('2024-07-05 21:00', '2024-07-05 08:30:15.5+00')", "2 3"},
      {L"EXTRACT(HOUR FROM tz) = 21 AND num < 7", "3"},
  });
}

}  // namespace
}  // namespace qiro::test
