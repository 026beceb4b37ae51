// Scripts get the same answers in their own process and behind a host.
#include "tests/scripting/bothways.h"
#include "qiro/scripting/openrows.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include "qiro/scripting/openrows.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

using test::BothWays;
using test::Script;
using test::Session;

// Runs small scripts against the geoprocessor and checks what they were answered. The function run
// goes through the script given to it twice, alone and then behind a host, so a script must leave
// its data fit for the second pass. Calls through the Session leave lines such as
// "Exists(8:points, ) = 11:True" in the text that run returns: the number is the VARIANT type, "!"
// begins an error, and DATA stands for the test's folder. The tests make their data first, run the
// script, and then search that text or ask the database itself.
TEST_F(BothWays, ToolsGetWhatTheScriptGave) {
  const auto table = createPoints(L"points", 3);
  const std::string told = run([&](Session& s) {
    s.call(L"Tell", {at(L"city.gdb/points").c_str()});
    s.call(L"GetMessages");
    // The same tool with plain texts: the second argument is the place, the third the system and
    // the fourth the mode, as "place=1 2 3 4*" and "mode=loud*" show below.
    s.call(L"Tell", {L"#", L"1 2 3 4", L"4326", L"loud"});
    s.call(L"GetMessages");
    // Open data, a system, an envelope, and the result of another run.
    const auto box = create<IEnvelope>(CLSID_Envelope);
    box->PutCoords(1, 2, 3, 4);
    const auto system = spatialReferenceOf(4326);
    // Objects go in as IUnknown pointers, in the order of the tool's first three parameters. The
    // result is kept because it becomes an argument itself: its ReturnValue is the double 2.5,
    // told as "5:2.5", and handing the whole result over as the fourth argument gives "mode=2.5*".
    const Variant result =
        s.call(L"Tell", {Variant(query<IUnknown>(table).get()), Variant(query<IUnknown>(box).get()),
                         Variant(query<IUnknown>(system).get())});
    s.call(L"GetMessages");
    s.get(result, L"ReturnValue");
    s.get(result, L"Status");
    s.call(L"Tell", {L"", L"", L"", result});
    s.call(L"GetMessages");
    s.call(L"Tell", {L"", L"all of it"});  // no extent
    s.call(L"Tell", {at(L"city.gdb/lines").c_str()});
    // Its own progress bar stays the script's.
    s.call(L"SetProgressor", {L"step", L"Counting", Variant(0), Variant(10), Variant(1)});
    s.call(L"Tell");
    s.call(L"GetMessages");
    s.call(L"ResetProgressor");
  });
  // A star follows a value that the script gave. Here "in" has one, while "plain" is the mode that
  // the tool falls back to when nothing is said.
  EXPECT_HAS(told, "with progress in=DATA/city.gdb/points* place= system= mode=plain\n");
  EXPECT_HAS(told, "place=1 2 3 4* system=");
  EXPECT_HAS(told, "mode=loud*");
  EXPECT_HAS(told, ".ReturnValue = 5:2.5");
  EXPECT_HAS(told, "mode=2.5*");
  // The last call came while the script's own progressor was set, so the tool says "without
  // progress". The first call, made before there was such a bar, says "with progress".
  EXPECT_HAS(told, "without progress in= place= system= mode=plain\n");
}

// The script sets 3 Meters, and the messages of the tool tell of 3 Meters and then of 5. The
// setting is asked again after the tool has ended and must still be 3 Meters, so nothing that the
// tool's run used may leak back into the script. After ResetEnvironments the setting is VT_EMPTY,
// told as "0:".
TEST_F(BothWays, ToolsCallOthersWithTheirSettings) {
  const std::string told = run([&](Session& s) {
    s.put(L"XYTolerance", L"3 Meters");
    s.call(L"Within");
    s.call(L"GetMessages");
    s.call(L"XYTolerance");
    s.call(L"ResetEnvironments");
    s.call(L"XYTolerance");
  });
  EXPECT_HAS(told, "within 3 Meters\nthen 5 Meters\n");
  EXPECT_HAS(told, "XYTolerance() = 8:3 Meters\nResetEnvironments() = 0:\nXYTolerance() = 0:\n");
}

TEST_F(BothWays, TablesThatCannotBeReadSayWhy) {
  // The escape \xFC ends before the n, which is no hexadecimal digit, so a single byte FC goes
  // into the file. That byte occurs nowhere in UTF-8, so the file cannot be read as such.
  std::ofstream(toSystemPath(at(L"towns.csv"))) << "id,name\n1,M\xFCnchen\n";
  const std::string told = run([&](Session& s) {
    // All four ways into a table must fail with the same reason and the table's name, whether they
    // describe it, list its parts or read its rows.
    for (const wchar_t* const question : {L"Describe", L"ListFields", L"ListIndexes", L"SearchCursor"})
      s.call(question, {at(L"towns.csv").c_str()});
  });
  for (const char* const question : {"Describe", "ListFields", "ListIndexes", "SearchCursor"})
    EXPECT_HAS(told,
               question + std::string("(8:DATA/towns.csv, ) = ! 'DATA/towns.csv' has letters in an unknown"));
}

// The workspace is set on the test's thread, and the short name "points" is looked up on another
// one with the same object. The lambda writes isThere before join returns, so it can be read
// afterwards without a lock.
TEST_F(BothWays, NamesMeanTheSameInAllThreads) {
  createPoints(L"points", 1);
  Script gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  gp.put(L"workspace", at(L"city.gdb").c_str());
  bool isThere = false;
  std::thread([&] { isThere = gp.call(L"Exists", {L"points"}).boolean(); }).join();
  EXPECT_TRUE(isThere);
}

TEST_F(BothWays, ToolsNameTheirOutputs) {
  const std::string told = run([&](Session& s) {
    s.put(L"workspace", at(L"city.gdb").c_str());
    // "#" stands in the place of the output, so the script gives no name. The tool must still
    // return one, and it has to lie in the workspace set just before; only this beginning of the
    // path is checked.
    s.get(s.call(L"Make", {L"#"}), L"ReturnValue");
  });
  EXPECT_HAS(told, ".ReturnValue = 8:DATA/city.gdb/");
}

TEST_F(BothWays, SettingsHoldUntilTheyAreCleared) {
  createPoints(L"points", 1);
  const std::string told = run([&](Session& s) {
    s.call(L"Exists", {L"points"});
    s.put(L"workspace", at(L"city.gdb").c_str());
    s.call(L"Exists", {L"points"});
    s.call(L"ClearEnvironment", {L"workspace"});
    s.call(L"workspace");
    s.call(L"Exists", {L"points"});
    s.put(L"workspace", at(L"city.gdb").c_str());
    s.call(L"ResetEnvironments");
    s.call(L"Exists", {L"points"});
    s.put(L"autoCommit", L"often");
    // What a setting is at first, and not what an application has set.
    s.put(L"maintainAttachments", L"false");
    s.call(L"ClearEnvironment", {L"maintainAttachments"});
    s.call(L"maintainAttachments");
    s.put(L"randomGeneratorSeed", L"7");
    s.call(L"randomGenerator");
    s.call(L"ClearEnvironment", {L"randomGeneratorSeed"});
    s.call(L"randomGeneratorSeed");
  });
  EXPECT_HAS(told, "maintainAttachments() = 8:true");
  EXPECT_HAS(told, "Exists(8:points, ) = 11:True");
  // The two searches agree only if the text occurs once. Exists is asked four times: with no
  // workspace, with one, after ClearEnvironment and after ResetEnvironments. Only the second may
  // find the points, so a setting that outlived its clearing would give a second "True" and fail
  // here.
  EXPECT_EQ(told.find("Exists(8:points, ) = 11:True"), told.rfind("Exists(8:points, ) = 11:True"));
}

// Both places follow from scratchWorkspace. As that is the geodatabase DATA/city.gdb, the folder
// is DATA/scratch beside it and the database DATA/scratch/scratch.gdb within. Exists gets the very
// answer of scratchGDB, so the database must be there by the time its name is told.
TEST_F(BothWays, ScratchPlacesAreThereWhenAScriptAsks) {
  const std::string told = run([&](Session& s) {
    s.put(L"scratchWorkspace", at(L"city.gdb").c_str());
    s.call(L"scratchFolder");
    s.call(L"Exists", {s.call(L"scratchGDB")});
  });
  EXPECT_HAS(told, "scratchFolder() = 8:DATA/scratch\n");
  EXPECT_HAS(told, "Exists(8:DATA/scratch/scratch.gdb, ) = 11:True\n");
}

TEST_F(BothWays, SettingsTakeWhatHasAMeaning) {
  const auto box = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(box->PutCoords(1, 2, 3, 4));
  const Variant place(query<IUnknown>(box).get());
  // A setting with one value that it takes and the values that it must refuse. An empty list of
  // nonsense, as for processingServerPassword, leaves only the good value to be tried.
  struct Case {
    const wchar_t* setting;
    Variant good;
    std::vector<Variant> nonsense;
  };
  const std::vector<Case> cases = {
      {L"outputZFlag", L"enabled", {L"sometimes", L"true", Variant(1), place}},
      {L"outputMFlag", L"Same As Input", {L"yes"}},
      {L"resamplingMethod", L"cubic", {L"MAJORITY"}},
      {L"nodata", L"MAP_UP", {L"-9999"}},
      {L"compression", L"LERC 0.5", {L"100", L"ZIP"}},
      {L"parallelProcessingFactor", L"50%", {L"all", L"-1"}},
      {L"XYTolerance", L"3 Meters", {L"-3 Meters", L"3 Steps"}},
      {L"MResolution", L"0.5", {Variant(-1)}},
      {L"ZDomain", L"-10 100", {L"100 -10", L"low high", L"7"}},
      {L"randomGenerator", L"7 MERSENNE_TWISTER", {L"seven", L"7 DICE"}},
      {L"workspace", at(L"city.gdb").c_str(), {place}},
      {L"processingServerPassword", L"open", {}},
      // The register has names that hold these texts.
      {L"outputCoordinateSystem", L"EPSG:3857", {L"nan", L"3 Meters", Variant(2.5), L"WGS_1984", place}},
  };
  const std::string told = run([&](Session& s) {
    for (const auto& [setting, good, nonsense] : cases) {
      s.put(setting, good);
      // What the setting says once the good value is in. The test asks only that there is
      // something, and not that it equals good, so a setting may answer in a spelling of its own.
      const Variant held = s.call(setting);
      EXPECT_TRUE(held.isObject() || !held.text().IsEmpty()) << test::narrow(setting);
      for (const Variant& value : nonsense) {
        // Each wrong value is put twice: tryPut shows that the call fails, and s.put then sends it
        // through the session, whose text is searched below for the sentence about 'sometimes'.
        // Afterwards the setting must read as held, for a refused value may not disturb the one
        // before it.
        EXPECT_TRUE(FAILED(s.gp.tryPut(setting, value)))
            << test::narrow(setting) << " := " << test::narrow(value.text().view());
        s.put(setting, value);
        EXPECT_EQ(s.call(setting).text(), held.text());
      }
    }
  });
  EXPECT_HAS(told,
             "'sometimes' is no value for the environment setting outputZFlag. Use Same As Input, "
             "Enabled or Disabled.");
  EXPECT_HAS(told, "processingServerPassword() = 8:open");
}

TEST_F(BothWays, DataIsDescribed) {
  std::filesystem::create_directory(folder.path() / "new");
  createPoints(L"points", 2);
  createPoints(L"nothing", 0);
  createTable(L"plain", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)}));
  writeFileWhole(at(L"places.csv"), "name,size\na,1\n");
  const std::string told = run([&](Session& s) {
    const Variant database = s.call(L"Describe", {at(L"city.gdb").c_str()});
    s.get(database, L"DataElementType");
    s.list(s.get(database, L"Children"), L"Name");
    s.list(s.get(s.call(L"Describe", {folder.path().wstring().c_str()}), L"Children"), L"Name");
    s.get(s.call(L"Describe", {at(L"city.gdb/nothing").c_str()}), L"Extent");
    const Variant points = s.call(L"Describe", {at(L"city.gdb/points").c_str()});
    for (const wchar_t* const name : {L"ShapeType", L"Extent", L"IsArchived", L"GeometryStorage", L"Title",
                                      L"NoSuchThing", L"Children", L"HasZ", L"CatalogPath"})
      s.get(points, name);
    s.list(s.get(points, L"Fields"), L"Name");
    s.list(s.get(points, L"Indexes"), L"Name");
    s.get(s.get(points, L"SpatialReference"), L"FactoryCode");
    s.put(L"OverwriteOutput", Variant(true));
    const String all = at(L"city.gdb/points").c_str();
    // Two points have the extent 0 0 1 1. The clause keeps the one at 0 0, so the copy's extent is
    // 0 0 0 0 and cannot be mistaken for that of the whole class.
    const Variant copied = s.call(L"CopyFeatures_sample", {all, L"in_memory/first", L"NUM = 0"});
    s.get(s.call(L"Describe", {copied}), L"Extent");
    s.get(s.call(L"Describe", {s.call(L"CopyFeatures_sample", {all, at(L"new/made").c_str()})}), L"Name");
    // The copy holds just the point at 0 0. Of the two points one meets it, so the selection's
    // FIDSet is "1", the id of that row.
    const Variant selected = s.call(L"SelectByLocation_sample", {all, L"INTERSECT", copied});
    s.get(s.call(L"Describe", {selected}), L"FIDSet");
    // Before this line Extent is a text, "8:0 0 1 1"; with the version at 10.0 the same question
    // is answered with an object. Questions that expect the text must therefore stay above.
    s.put(L"ScriptVersion", Variant(10.0));
    s.get(s.call(L"Describe", {at(L"city.gdb/points").c_str()}), L"Extent");
    s.call(L"Describe", {at(L"city.gdb/lines").c_str()});
    s.call(L"Describe", {L""});
    s.list(s.call(L"ListFields", {at(L"city.gdb/points").c_str(), L"N*"}), L"Name");
    s.list(s.call(L"ListIndexes", {at(L"city.gdb/points").c_str()}), L"Name");
  });
  EXPECT_HAS(told, ".Name = 8:nothing");
  EXPECT_HAS(told, ".Name = 8:places.csv");
  EXPECT_HAS(told, ".Extent = 8:0 0 1 1");
  EXPECT_HAS(told, ".Extent = 8:0 0 0 0");  // of what a tool has made, not of its input
  EXPECT_HAS(told, ".FIDSet = 8:1");
  EXPECT_HAS(told, ".Name = 8:made\n");  // and not "made.shp": scripts call the next output so
  EXPECT_HAS(told, ".Extent = an object");
  EXPECT_HAS(told, "'DATA/city.gdb/lines' does not exist");
}

TEST_F(BothWays, RowsAreReadAndWritten) {
  createPoints(L"points", 4);
  const std::string told = run([&](Session& s) {
    const String points = at(L"city.gdb/points").c_str();
    // Tells NAME for the rows of a fresh SearchCursor. The first argument is the table, the second
    // the clause and the fifth the order, where "NUM D" sorts downwards. As each call opens a new
    // cursor, it shows what other cursors have written by then.
    const auto names = [&](std::vector<Variant> arguments) {
      s.list(s.call(L"SearchCursor", std::move(arguments)), L"NAME");
    };
    names({points});
    names({points, L"NUM > 0", L"", L"", L"NUM D; NAME"});
    // Two questions that must fail: one for a field that the table lacks, and one for a table that
    // is not there, "points" with a 2 behind it.
    names({points, L"NUMBER > 0"});
    names({points + L"2"});
    {
      // Two cursors are open on one table at the same time. No whole number is both below 2 and
      // above 1, so the row that the second one gives can never be the one where the first stands.
      Script rows(s.call(L"UpdateCursor", {points, L"NUM < 2"}));
      Script others(s.call(L"UpdateCursor", {points, L"NUM > 1", L"", L"", L"NUM D"}));
      Script row(rows.call(L"Next")), other(others.call(L"Next"));
      EXPECT_TRUE(FAILED(rows.tryCall(L"DeleteRow", {other.variant()})));  // that is not where it stands
      // The object id belongs to the database: a script can neither put another number there nor
      // make it null.
      EXPECT_TRUE(FAILED(row.tryPut(L"OBJECTID", Variant(77))));
      EXPECT_TRUE(FAILED(row.tryCall(L"SetNull", {L"OBJECTID"})));
    }
    {
      const Variant rows = s.call(L"InsertCursor", {points});
      const Variant row = s.callOf(rows, L"NewRow");
      s.putOf(row, L"NAME", L"new");
      // Among the values that fit stand some that do not: a word for a number, a field that is not
      // there, a text for a shape. None of them may spoil the row, for NUM must be 9 in the end:
      // the update cursor below finds the row by "NUM = 9".
      s.putOf(row, L"NUM", L"many");
      s.putOf(row, L"NUM", Variant(9));
      s.putOf(row, L"NUMBER", Variant(9));
      s.putOf(row, L"Shape", L"here");
      s.callOf(rows, L"InsertRow", {row});
      // An insert cursor is asked for things that belong to the other kinds, the next row and a
      // deletion, so that both passes meet such calls as well.
      s.callOf(rows, L"Next");
      s.callOf(rows, L"DeleteRow", {row});
    }
    names({points});
    {
      const Variant rows = s.call(L"UpdateCursor", {points, L"NUM = 9"});
      const Variant row = s.callOf(rows, L"Next");
      s.putOf(row, L"NAME", L"changed");
      // Takes away the very value by which the cursor chose this row. The row must still be
      // written, and is then found by "NUM IS NULL" with the name "changed".
      s.callOf(row, L"SetNull", {L"NUM"});
      s.callOf(row, L"IsNull", {L"NUM"});
      s.callOf(rows, L"UpdateRow", {row});
      names({points, L"NUM IS NULL"});
      s.callOf(rows, L"DeleteRow", {row});
      // The row has just been deleted, so this call and the UpdateRow below come for a row that is
      // gone. The table is listed once more after the block has let go of the cursor.
      s.callOf(rows, L"DeleteRow", {row});
      s.putOf(row, L"NAME", L"too late");
      s.callOf(rows, L"UpdateRow", {row});
      s.callOf(rows, L"NewRow");
      s.callOf(rows, L"Next");
    }
    names({points});
  });
  EXPECT_HAS(told, ".NAME = 8:changed");
  EXPECT_HAS(told, "is not valid: there is no field 'NUMBER'.\n");
  EXPECT_HAS(told, "points2' does not exist");
}

// Other programs make a table anew to change a column, and may put the others elsewhere. Rows that are sorted are chosen
// with the first one; those that a host has read ahead are read again when the script has changed something.
TEST_F(BothWays, RowsHaveTheFieldsThatTheirCursorHasTold) {
  const String lots = at(L"city.gdb/lots").c_str(), others = at(L"city.gdb/others").c_str();
  // Builds lots again with its columns in the given order: a new table takes the rows, the old one
  // is dropped, and the new one gets its name. The INSERT names its columns, so each value stays
  // with its own name whatever the order, and the ids are carried over too.
  const auto makeAnew = [&](const std::string& columns) {
    EXPECT_EQ(ask("CREATE TABLE n (OBJECTID INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, " + columns +
                  "); INSERT INTO n (OBJECTID, A, B) SELECT OBJECTID, A, B FROM lots; DROP TABLE lots; "
                  "ALTER TABLE n RENAME TO lots"),
              "");
  };
  createPoints(L"others", 1);
  createTable(L"lots", test::makeFields({test::makeField(L"A", qiroFieldTypeInteger),
                                         test::makeField(L"B", qiroFieldTypeInteger)}));
  // The recursion counts from 1 and ends at 20. Row i gets A = i and B = i + 1000, such as 3 and
  // 1003, so a reader that confuses the two columns is found out at any row.
  EXPECT_EQ(ask("WITH RECURSIVE n AS (SELECT 1 AS i UNION ALL SELECT i + 1 FROM n WHERE i < 20) "
                "INSERT INTO lots (A, B) SELECT i, i + 1000 FROM n"),
            "");
  // The last member holds one word for each pass of run. "20 20 " means that every row came both
  // times. With five rows read before the change, the script alone gets the other 15, while behind
  // a host it is refused. The sorted UpdateCursor is refused in both, even before its first row.
  const struct {
    const wchar_t *cursor, *order;
    int before;        // rows that have come when the others change the table
    const char* rest;  // alone, and behind a host
  } cases[] = {
      {L"SearchCursor", L"", 0, "20 20 "},
      {L"SearchCursor", L"", 5, "15 refused "},
      {L"SearchCursor", L"A", 0, "20 20 "},
      {L"UpdateCursor", L"", 0, "20 20 "},
      {L"UpdateCursor", L"A", 0, "refused refused "},
  };
  for (const auto& [cursor, order, before, expected] : cases) {
    std::string rest;
    run([&](Session& s) {
      Script rows(s.call(cursor, {lots, L"", L"", L"", order}));
      for (int i = 0; i < before; ++i) rows.call(L"Next");
      // Puts B before A while the cursor is open. A cursor that went on by the position of the
      // columns would now give B for A, and the sum checked in the loop would be wrong.
      makeAnew("B MEDIUMINT, A MEDIUMINT");
      {
        // Writes to another table, so that the script itself has changed something before it reads
        // on. Without this a host could go on giving the rows that it had read ahead, and the
        // change to lots would not show.
        Script changed(s.call(L"UpdateCursor", {others}));
        changed.call(L"UpdateRow", {Script(changed.call(L"Next")).variant()});
      }
      int count = 0;
      // Two things end the loop: a Next that fails, and one that succeeds without an object, after
      // the last row. The count holds only the rows that came after the change; the message
      // examined below tells the two ends apart.
      for (; SUCCEEDED(rows.tryCall(L"Next")) && rows.answer().isObject(); ++count) {
        Script row(rows.answer());
        EXPECT_EQ(row.get(L"B").integer(), row.get(L"A").integer() + 1000);
      }
      // At the plain end of the rows there is no such message, and then one more Next must
      // succeed: a cursor can be asked again past its last row.
      const bool isRefused = rows.thrown().Find(L"'lots' has other fields") >= 0;
      EXPECT_EQ(FAILED(rows.tryCall(L"Next")), isRefused);  // who goes on is refused again
      rest += isRefused ? "refused " : std::to_string(count) + " ";
      // Lets go of the cursor before the table is replaced again. The columns then go back to A,
      // B, because the second pass and the next case start from that order.
      rows = Script(Variant());
      makeAnew("A MEDIUMINT, B MEDIUMINT");
    });
    EXPECT_EQ(rest, expected) << test::narrow(cursor) << " " << test::narrow(order) << " " << before;
  }
}

// Doubles would round them.
TEST_F(BothWays, WholeNumbersKeepAllTheirDigits) {
  createPoints(L"points", 1);
  ask("ALTER TABLE points ADD COLUMN big INTEGER");
  const std::string told = run([&](Session& s) {
    Variant number;
    // This is 2 to the power of 53, plus 1, the first whole number that a double cannot hold: it
    // would turn into 9007199254740992. VT_I8 is type 20, so "20:" below shows that the number
    // also comes back as a whole one.
    number.vt = VT_I8, number.llVal = 9007199254740993;
    const Variant rows = s.call(L"UpdateCursor", {at(L"city.gdb/points").c_str()});
    const Variant row = s.callOf(rows, L"Next");
    s.putOf(row, L"big", number);
    s.callOf(rows, L"UpdateRow", {row});
    s.list(s.call(L"SearchCursor", {at(L"city.gdb/points").c_str()}), L"big");
  });
  EXPECT_HAS(told, ".big = 20:9007199254740993");
  EXPECT_EQ(ask("SELECT big FROM points"), "9007199254740993");
}

TEST_F(BothWays, ShapesWithoutHeightsStayWithoutWhereTheseAreOptional) {
  createPoints(L"points", 1);
  // In a GeoPackage a z of 2 means that heights are optional: a shape may have them or not. The
  // point made above has none, and the script only reads it and writes it back.
  ask("UPDATE gpkg_geometry_columns SET z = 2");
  run([&](Session& s) {
    const Variant rows = s.call(L"UpdateCursor", {at(L"city.gdb/points").c_str()});
    const Variant row = s.callOf(rows, L"Next");
    s.putOf(row, L"Shape", s.get(row, L"Shape"));
    s.callOf(rows, L"UpdateRow", {row});
  });
  // The 21 bytes are one for the byte order, four for the type and eight each for x and y. A
  // height added on the way would make 37 bytes in all.
  EXPECT_EQ(ask("SELECT length(Shape) FROM points"), "29") << "a head of 8 bytes, and a point of 21";
}

// A shape that cannot be read is no missing one; the rest of its row is there.
TEST_F(BothWays, ADamagedShapeIsAnError) {
  test::copyData("shapefiles/countries", folder.path());
  {
    // Opened for reading as well as writing, the file keeps its contents; for writing alone it
    // would be emptied first.
    std::fstream file(folder.path() / "countries.shp", std::ios::in | std::ios::out | std::ios::binary);
    // The file's head takes 100 bytes and the record's head 8, then come 4 for the shape's type
    // and 32 for its box: 100 + 8 + 4 + 32 = 144. The bytes written there are the little-endian
    // 2147483647, far more parts than the record can hold.
    file.seekp(144);  // how many parts the first polygon has
    file.write("\xff\xff\xff\x7f", 4);
  }
  const std::string told = run([&](Session& s) {
    Script rows(s.call(L"SearchCursor", {at(L"countries.shp").c_str()}));
    // Next must succeed although the shape is damaged; the error comes only when Shape is asked
    // for. The damage also stays with this row, for the one after it gives its shape as an object.
    const Variant row = rows.call(L"Next");
    s.get(row, L"FID");
    s.get(row, L"Shape");
    s.get(rows.call(L"Next"), L"Shape");
  });
  EXPECT_HAS(told, ".Shape = !");
  EXPECT_HAS(told, ".Shape = an object");
}

TEST_F(BothWays, DataAndToolsAreListed) {
  createPoints(L"points", 1);
  createPoints(L"wells", 1);
  createTable(L"plain", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)}));
  ComPtr<IFeatureClass> areas, inside;
  const auto polygons = test::makeFields(
      {test::makeField(L"OBJECTID", qiroFieldTypeOID), test::shapeField(qiroGeometryPolygon)});
  ASSERT_OK(features->CreateFeatureClass(L"areas", polygons.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", areas.out()));
  ComPtr<IFeatureDataset> dataset;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(4326).get(), dataset.out()));
  ASSERT_OK(dataset->CreateFeatureClass(L"stops", polygons.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                        L"", inside.out()));
  writeFileWhole(at(L"places.csv"), "name,size\na,1\n");
  // Makes a GeoTIFF of 4 by 3 cells with two bands, all cells 7. The corners 0 3 and 4 0 make each
  // cell 1 by 1. The program gdal_create must be on the path, otherwise the test ends here.
  ASSERT_EQ(std::system(("gdal_create -q -of GTiff -outsize 4 3 -bands 2 -burn 7 -a_ullr 0 3 4 0 '" +
                         (folder.path() / "dem.tif").string() + "'")
                            .c_str()),
            0);
  std::filesystem::create_directory(folder.path() / "more");
  const std::string told = run([&](Session& s) {
    s.call(L"ListTables");  // of no workspace
    // Needs no workspace setting, since the third argument says where to look. Of the three
    // classes at the top of the database, only points begins with p.
    s.texts(s.call(L"ListFeatureClasses", {L"p*", L"all", at(L"city.gdb").c_str()}));
    s.put(L"workspace", at(L"city.gdb").c_str());
    // All of these ask about the geodatabase. Patterns pay no heed to case, as "W*" finds wells.
    // The class stops lies in the dataset transport and is listed only when that is named. "round"
    // is no type of feature, so it brings an error and not an empty list.
    const std::vector<std::pair<const wchar_t*, std::vector<Variant>>> lists = {
        {L"ListFeatureClasses", {}},
        {L"ListFeatureClasses", {L"W*"}},
        {L"ListFeatureClasses", {L"", L"POLYGON"}},
        {L"ListFeatureClasses", {L"", L"polyline"}},
        {L"ListFeatureClasses", {L"", L"", L"transport"}},
        {L"ListFeatureClasses", {L"", L"round"}},
        {L"ListTables", {}},
        {L"ListTables", {L"*", L"dbase"}},
        {L"ListDatasets", {}},
        {L"ListDatasets", {L"", L"feature"}},
        {L"ListRasters", {}},
        {L"ListTools", {L"A*_sums"}},
        {L"ListEnvironments", {L"*Workspace"}},
        {L"ListToolboxes", {L"Sums*"}}};
    for (const auto& [name, arguments] : lists) s.texts(s.call(name, arguments));
    s.put(L"workspace", folder.path().wstring().c_str());
    for (const wchar_t* const name : {L"ListTables", L"ListWorkspaces", L"ListFeatureClasses"})
      s.texts(s.call(name));
    s.texts(s.call(L"ListFiles", {L"*.csv"}));
    // The bands that are listed are there.
    s.put(L"workspace", at(L"dem.tif").c_str());
    // A raster is the workspace here, so its bands are listed in place of files. The names must
    // also lead back to them: below, Band_2 exists and Band_3 does not, as the file has two.
    s.texts(s.call(L"ListRasters"));
    s.put(L"workspace", folder.path().wstring().c_str());
    for (const wchar_t* const name : {L"dem.tif/Band_2", L"dem.tif/Band_3"}) s.call(L"Exists", {name});
    const Variant band = s.call(L"Describe", {L"dem.tif/Band_2"});
    for (const wchar_t* const property : {L"Name", L"Width", L"Height"}) s.get(band, property);
    s.texts(s.call(L"ListWorkspaces", {L"", L"filegdb"}));
    s.texts(s.call(L"ListWorkspaces", {L"m*", L"folder"}));
    // The place does not exist. Setting it goes through, and it is the listing that says so.
    s.put(L"workspace", at(L"nowhere").c_str());
    s.call(L"ListFiles");
  });
  EXPECT_HAS(told, "8:DATA/city.gdb, ) = an object\n  points\n");
  EXPECT_HAS(told, "ListFeatureClasses() = an object\n  areas points wells\n");
  EXPECT_HAS(told, "ListFeatureClasses(8:W*, ) = an object\n  wells\n");
  EXPECT_HAS(told, "8:POLYGON, ) = an object\n  areas\n");
  EXPECT_HAS(told, "8:transport, ) = an object\n  stops\n");
  EXPECT_HAS(told, "8:round, ) = ! Feature type is invalid");
  EXPECT_HAS(told, "ListTables() = an object\n  plain\n");
  EXPECT_HAS(told, "ListTables() = an object\n  places.csv\n");
  EXPECT_HAS(told, "ListDatasets() = an object\n  transport\n");
  EXPECT_HAS(told, "ListFiles(8:*.csv, ) = an object\n  places.csv\n");
  EXPECT_HAS(told, "ListRasters() = an object\n  Band_1 Band_2\n");
  EXPECT_HAS(told, "Exists(8:dem.tif/Band_2, ) = 11:True");
  EXPECT_HAS(told, "Exists(8:dem.tif/Band_3, ) = 11:False");
  EXPECT_HAS(told, "8:filegdb, ) = an object\n  DATA/city.gdb\n");
  EXPECT_HAS(told, "8:folder, ) = an object\n  DATA/more\n");
  EXPECT_HAS(told, "ListTools(8:A*_sums, ) = an object");
  EXPECT_HAS(told, "The workspace to list does not exist.");
}

TEST_F(BothWays, NamesAreMadeForTheWorkspace) {
  createPoints(L"points", 1);
  // Stands in the way of the first scratch name. Without arguments CreateScratchName begins with
  // "xx" and a number; as xx0 is taken, it must go on to xx1.
  createPoints(L"xx0", 0);
  const std::string told = run([&](Session& s) {
    s.call(L"CreateUniqueName", {L"points"});  // where?
    s.put(L"workspace", at(L"city.gdb").c_str());
    // Six members get the same seven names, among them a blank, a leading digit, percent signs, a
    // dot and a word of SQL. A blank becomes an underscore, "a b" to "a_b", while "%place%" comes
    // back as it was.
    for (const wchar_t* const member : {L"ValidateFieldName", L"ValidateTableName", L"ParseFieldName",
                                        L"ParseTableName", L"QualifyFieldName", L"QualifyTableName"})
      for (const wchar_t* const name : {L"good", L"a b", L"1st", L"%place%", L"50%", L"main.lots", L"select"})
        s.call(member, {name});
    // "points" is taken and gets a number, points0, while "lines" is free and stays as it is.
    // %workspace% is replaced both as the place and within the name, so three ways of asking give
    // the same path. They can, because asking for a name creates nothing.
    s.call(L"CreateUniqueName", {L"points"});
    s.call(L"CreateUniqueName", {L"lines"});
    s.call(L"CreateUniqueName", {L"roads.shp", folder.path().wstring().c_str()});
    s.call(L"CreateUniqueName", {L"points", L"%workspace%"});
    s.call(L"CreateUniqueName", {L"%workspace%/points"});
    s.call(L"TestSchemaLock", {L"%workspace%/points"});
    s.call(L"CreateScratchName");
    // The number goes between the prefix and the suffix: "tmp" and "_old.dbf" give tmp0_old.dbf.
    // Without a suffix the type decides, and a FeatureClass in a folder becomes tmp0.shp.
    s.call(L"CreateScratchName", {L"tmp", L"_old.dbf", L"", folder.path().wstring().c_str()});
    s.call(L"CreateScratchName", {L"tmp", L"", L"FeatureClass", folder.path().wstring().c_str()});
  });
  EXPECT_HAS(told, "ValidateFieldName(8:good, ) = 8:good\n");
  EXPECT_HAS(told, "ValidateFieldName(8:a b, ) = 8:a_b\n");
  EXPECT_HAS(told, "ValidateTableName(8:good, ) = 8:good\n");
  EXPECT_HAS(told, "ValidateFieldName(8:%place%, ) = 8:%place%\n");
  EXPECT_HAS(told, "CreateUniqueName(8:points, ) = 8:DATA/city.gdb/points0\n");
  EXPECT_HAS(told, "CreateUniqueName(8:lines, ) = 8:DATA/city.gdb/lines\n");
  EXPECT_HAS(told, "CreateUniqueName(8:points, 8:%workspace%, ) = 8:DATA/city.gdb/points0\n");
  EXPECT_HAS(told, "CreateUniqueName(8:%workspace%/points, ) = 8:DATA/city.gdb/points0\n");
  EXPECT_HAS(told, "TestSchemaLock(8:%workspace%/points, ) = 8:TRUE\n");
  EXPECT_HAS(told, "CreateScratchName() = 8:DATA/city.gdb/xx1\n");
  EXPECT_HAS(told, "= 8:DATA/tmp0_old.dbf\n");
  EXPECT_HAS(told, "= 8:DATA/tmp0.shp\n");
}

TEST_F(BothWays, SettingsAndToolsAreTheScripts) {
  createPoints(L"points", 1);
  const std::string told = run([&](Session& s) {
    s.put(L"XYTolerance", L"3 Meters");
    s.put(L"OverwriteOutput", Variant(true));
    s.call(L"OverwriteOutput");
    // The settings travel through a file. They are saved with 3 Meters, reset and then loaded; the
    // empty answer in between proves that the value came from the file and had not simply stayed.
    s.call(L"SaveSettings", {at(L"script.settings").c_str()});
    s.call(L"ResetEnvironments");
    s.call(L"XYTolerance");
    s.call(L"LoadSettings", {at(L"script.settings").c_str()});
    s.call(L"XYTolerance");
    s.call(L"LoadSettings", {at(L"none.settings").c_str()});
    s.call(L"Usage", {L"Add_sums"});
    s.call(L"Usage", {L"Nothing_sums"});
    s.put(L"workspace", at(L"city.gdb").c_str());
    // The tool and its argument stand in one text. "points" is a short name that counts from the
    // workspace set just before, so the tool must tell of DATA/city.gdb/points.
    s.call(L"Command", {L"Tell_sums points"});
    s.call(L"GetParameterName", {L"Add_sums", Variant(2)});
    s.call(L"GetParameterName", {L"Add_sums", Variant(3)});
    // Nothing was handed to this script when it began, so the count is 0, and the question for
    // parameter 0 already lies past the end.
    s.call(L"ParameterCount");
    s.call(L"GetParameterAsText", {Variant(0)});
    s.put(L"Toolbox", L"sums");
    s.call(L"Toolbox");
    s.call(L"AddToolbox", {at(L"none.tbx").c_str()});
    s.get(s.call(L"GetInstallInfo"), L"Version");
    s.call(L"TestSchemaLock", {at(L"city.gdb").c_str()});
  });
  EXPECT_HAS(told, "Usage(8:Nothing_sums, ) = ! There is no tool");
  EXPECT_HAS(told, "in=DATA/city.gdb/points*");
  EXPECT_HAS(told, "OverwriteOutput() = 11:True");
  EXPECT_HAS(told,
             "XYTolerance() = 0:\nLoadSettings(8:DATA/script.settings, ) = 0:\nXYTolerance() = 8:3 Meters\n");
  EXPECT_HAS(told, "GetParameterName(8:Add_sums, 3:2, ) = 8:b\n");
  EXPECT_HAS(told, "ParameterCount() = 3:0\n");
  EXPECT_HAS(told, ".Version = 8:10.5\n");
}

// Runs its tests like the class above, but on a database server, so the SQL that they send with
// ask is that of PostgreSQL.
class BothWaysOnServer : public BothWays {
  test::Kind kind() const override { return test::Kind::server; }
};

// The server says "city.gis.copy", and scripts name the next output by what they have written.
TEST_F(BothWaysOnServer, ResultsAreCalledAsTheyWereWritten) {
  createPoints(L"points", 1);
  const std::string told = run([&](Session& s) {
    // Both passes write the same output. Without this the second one would meet the copy that the
    // first has left.
    s.put(L"OverwriteOutput", Variant(true));
    const Variant copied = s.call(L"CopyFeatures_sample", {path(L"points").c_str(), path(L"copy").c_str()});
    s.get(s.call(L"Describe", {copied}), L"BaseName");
  });
  EXPECT_HAS(told, ".BaseName = 8:copy\n");
}

// A server may refuse a row as late as in the end of the transaction.
TEST_F(BothWaysOnServer, TheEndOfACursorTellsOfRowsThatWereNotKept) {
  createPoints(L"points", 1);
  // The trigger raises an error for every new row, but being deferred it waits for the commit.
  // InsertRow therefore has nothing to report yet, and the refusal can come only when the cursor's
  // transaction ends.
  ask("CREATE FUNCTION refuse() RETURNS trigger AS $$ BEGIN RAISE 'Too late.'; END $$ LANGUAGE plpgsql; "
      "CREATE CONSTRAINT TRIGGER refuse AFTER INSERT ON points DEFERRABLE INITIALLY DEFERRED "
      "FOR EACH ROW EXECUTE FUNCTION refuse()");
  const std::string told = run([&](Session& s) {
    const Variant rows = s.call(L"InsertCursor", {path(L"points").c_str()});
    const Variant row = s.callOf(rows, L"NewRow");
    s.callOf(rows, L"InsertRow", {row});
    // Ends the cursor by a call that has an answer, and notes that under "release". Letting go of
    // the pointer alone would not do, as COM's Release gives back a count and no error.
    s.note(L"release", endRows(rows.object()));
  });
  EXPECT_HAS(told, "release: ! The database allows no such row. (Too late.)");
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "1");

  const std::string beforeATool = run([&](Session& s) {
    const Variant rows = s.call(L"InsertCursor", {path(L"points").c_str()});
    s.callOf(rows, L"InsertRow", {s.callOf(rows, L"NewRow")});
    // The cursor is still open with an unkept row when the tool is called. What cursors have
    // written has to be committed first; this fails, so the tool must not start and no table
    // "copy" may appear. The cursor still tells of the same error when it is ended afterwards.
    s.call(L"CopyFeatures_sample", {path(L"points").c_str(), path(L"copy").c_str()});
    s.note(L"release", endRows(rows.object()));
  });
  EXPECT_HAS(beforeATool,
             "What cursors have written cannot be kept: The database allows no such row. (Too late.)");
  EXPECT_HAS(beforeATool, "release: ! The database allows no such row. (Too late.)");
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname = 'copy'"), "0") << "the tool did not run";
}

}  // namespace
}  // namespace qiro
