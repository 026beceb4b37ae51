// Whole runs, through the geoprocessor: alone, with workers, and with what can go wrong.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <future>
#include <limits>
#include <optional>
#include <thread>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/os/process.h"
#include "qiro/scripting/gpscriptbase.h"
#include "src/toolbase/partition/partitionrun.h"
#include "tests/support/await.h"
#include "tests/toolbase/partition/partitions.h"

namespace qiro::test {
namespace {

// Runs the tool Tally over grids of squares and compares three witnesses: the STATUS digits in the
// table, the lines that the tool wrote to its log, and the messages of the geoprocessor. Where
// timing matters, a test holds partitions with the trouble "gate", waits until enough processes
// have written that they began, and then lets them go with openGate(). The log grows over the runs
// of one test, so a second run raises the counts instead of starting them again. Later tests leave
// the geoprocessor aside and work with PartitionTable itself, in threads or in forked processes
// that can be killed.
class PartitionRuns : public Partitions {
 protected:
  bool tells(const std::string& words) { return messages().find(words) != std::string::npos; }
  // The run's partitions wait until so many processes have begun one, whichever is the fastest.
  HRESULT tallyWith(std::size_t count, int milliseconds, const wchar_t* trouble) {
    // The thread has to run beside tally(), which does not return while the gate is shut.
    // EXPECT_TRUE does not leave the lambda, so the gate opens even when too few processes came,
    // and the test fails instead of hanging. The jthread joins on return, while count is still
    // alive.
    std::jthread others([&, count] {
      EXPECT_TRUE(comesTrue([&] { return processes() >= count; })) << "only " << processes() << " took part";
      openGate();
    });
    return tally(milliseconds, trouble, -1);
  }
};

// Asks for more processes than it insists on: two must have begun before the gate opens, so the
// run is truly shared even on a slow machine.
TEST_F(PartitionRuns, SharesOutEachPartitionOnce) {
  constexpr int side = 10;
  createGrid(side);
  shareWith(8);
  ASSERT_EQ(tallyWith(2, 30, L"gate"), S_OK) << messages();
  const auto done = tallied();
  EXPECT_EQ(done.size(), std::size_t{side * side});
  for (const auto& [partition, each] : done) EXPECT_TRUE(each.begun == 1 && each.done == 1) << partition;
  EXPECT_EQ(metNeighbours(side), 0);
  // One digit for each row, so 100 squares give a hundred times '2'.
  EXPECT_EQ(statuses(), std::string(side * side, '2'));

  // A log for each process; the job files are gone.
  std::size_t logs = 0, lines = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path() / "jobs")) {
    ASSERT_TRUE(entry.path().string().ends_with("_result.txt")) << entry.path();
    std::ifstream text(entry.path());
    // Only lines with exactly three tabs count as the record of a partition; other lines in a log
    // do no harm. Over all logs there must be as many records as partitions in the tally.
    for (std::string line; std::getline(text, line);) lines += std::ranges::count(line, '\t') == 3;
    ++logs;
  }
  EXPECT_EQ(logs, processes());
  EXPECT_EQ(lines, done.size());
}

TEST_F(PartitionRuns, WorksAloneAndAgain) {
  createGrid(3);
  ASSERT_EQ(tally(0), S_OK) << messages();
  ASSERT_EQ(tally(0), S_OK) << messages();
  EXPECT_EQ(tallied().size(), 9U);
  // Partition 9 is the last square of the 3 by 3 grid. Its two ends show that the second run did
  // not pass over rows which the first had left as done.
  EXPECT_EQ(tallied()[9].done, 2);
  gp.put(L"cartographicPartitions", L"");
  ASSERT_EQ(tally(0), S_OK) << messages();
  // Work without partitions is tallied under -1, the number that the tool's CurrentPartition
  // starts with.
  EXPECT_EQ(tallied()[-1].done, 1);  // everything at once
  gp.put(L"cartographicPartitions", L"nowhere");
  EXPECT_NE(tally(0), S_OK);
  EXPECT_TRUE(tells("nowhere does not exist")) << messages();
}

// Other programs give such ids, and such names to them.
TEST_F(PartitionRuns, EndsWhateverTheIdsAre) {
  const auto grid = createGrid(1);
  // The rows below bring their own ids, zero and negative ones among them, and the table has to
  // keep these instead of numbering the rows itself.
  ASSERT_OK(query<ITableKeepIds>(grid)->BeginKeepObjectIDs(L""));
  // The squares start at 2000, 4000, 6000 and 8000 and are 1000 wide, so they neither overlap nor
  // touch, and only the ids can make trouble.
  for (double x = 2000; const int id : {0, -1, -2, INT32_MIN}) {
    addPartition(grid.get(), Shape::envelope({x, 0, x + 1000, 1000}), id);
    x += 2000;
  }
  // Renamed in the file itself, past the library. A name with a space works in SQL only where it
  // is quoted.
  askSqlite(file(), "ALTER TABLE parts RENAME COLUMN OBJECTID TO 'ID nr'");
  for (const int processes : {1, 3}) {
    if (processes > 1) shareWith(processes);
    ASSERT_EQ(tally(0), S_OK) << messages();
    const auto done = tallied();
    EXPECT_EQ(done.size(), 5U);
    // The first round works alone and leaves one end for each partition; the shared round adds
    // another to the same log, hence 2.
    for (const auto& [partition, each] : done) EXPECT_EQ(each.done, processes > 1 ? 2 : 1) << partition;
  }
}

TEST_F(PartitionRuns, DoesThoseOfAShapefileOnceToo) {
  ComPtr<IWorkspace> files;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  const auto parts = copyTable(*query<ITable>(createGrid(4)), L"parts", *files);
  gp.put(L"cartographicPartitions", folder.file(L"parts.shp").c_str());
  ASSERT_EQ(tally(0), S_OK) << messages();
  // The first run had to add the field, the second finds it there. Both must do all 16 partitions,
  // so the counts below are 2.
  ASSERT_EQ(tally(0), S_OK) << messages();  // by now there is a field STATUS
  const auto done = tallied();
  EXPECT_EQ(done.size(), 16U);
  for (const auto& [partition, each] : done) EXPECT_TRUE(each.begun == 2 && each.done == 2) << partition;
  EXPECT_EQ(count(parts.get(), where(L"STATUS = 2").get()), 16);
}

// The copy has the field STATUS of the runs, and no domain that tells so.
TEST_F(PartitionRuns, TakesCopiesOfUsedPartitionsAndAreasAlone) {
  ComPtr<IWorkspace> files;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  const auto grid = createGrid(2);
  ASSERT_EQ(tally(0), S_OK) << messages();
  copyTable(*query<ITable>(grid), L"used", *files);
  gp.put(L"cartographicPartitions", folder.file(L"used.shp").c_str());
  EXPECT_EQ(tally(0), S_OK) << messages();
  // Once as a square of the grid and once as its copy: both runs write to the same log, and
  // partition 1 has the same number in both.
  EXPECT_EQ(tallied()[1].done, 2);

  createPoints(L"wells", 2);
  gp.put(L"cartographicPartitions", L"wells");
  EXPECT_NE(tally(0), S_OK);
  EXPECT_TRUE(tells("Partitions are areas, and 'wells' has none")) << messages();
  createTable(L"notes", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  gp.put(L"cartographicPartitions", L"notes");
  EXPECT_NE(tally(0), S_OK);
  EXPECT_TRUE(tells("'notes' is no feature class")) << messages();  // the reason, whatever it is
}

// Codes from 0 to 4 are the usual ones.
TEST_F(PartitionRuns, LeavesAStatusOfTheUserAlone) {
  ComPtr<IWorkspace> files;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  const auto grid = createGrid(2);
  ASSERT_OK(grid->AddField(makeField(L"STATUS", qiroFieldTypeInteger).get()));
  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> row;
  ASSERT_OK(grid->Update(nullptr, VARIANT_FALSE, rows.out()));
  while (rows->NextFeature(row.out()) == S_OK) {
    // 3 is also a code that the runs use themselves, so the values in the rows cannot show whose
    // field it is.
    ASSERT_OK(setValue(row.get(), L"STATUS", 3));
    ASSERT_OK(rows->UpdateFeature(row.get()));
  }
  rows.reset();
  const auto copy = copyTable(*query<ITable>(grid), L"own", *files);
  for (const std::wstring& partitions : {std::wstring(L"parts"), folder.file(L"own.shp")}) {
    gp.put(L"cartographicPartitions", partitions.c_str());
    EXPECT_NE(tally(0), S_OK);
    EXPECT_TRUE(tells("a field STATUS of their own")) << messages();
  }
  // Being refused is not enough: the user's values must have outlived both attempts.
  EXPECT_EQ(statuses(), "3333");
  EXPECT_EQ(count(copy.get(), where(L"STATUS = 3").get()), 4);
}

// What crosses itself is left out, whoever lies beside it; what the map of the data cannot show has nothing on it.
TEST_F(PartitionRuns, GoesAroundShapesThatCannotBeUsed) {
  const auto grid = createGrid(2);
  Shape bow(qiroGeometryPolygon);
  bow.beginPart();
  // The edge from (500, 500) to (1500, 1500) and the one from (1500, 500) to (500, 1500) cross at
  // (1000, 1000), which makes a bow tie.
  for (const WKSPoint at : {WKSPoint{500, 500}, {1500, 1500}, {1500, 500}, {500, 1500}, {500, 500}})
    bow.add(at);
  addPartition(grid.get(), bow);
  // A square without a right end: its infinite coordinate has no place in any other map.
  addPartition(grid.get(), Shape::envelope({3000, 0, std::numeric_limits<double>::infinity(), 1000}));
  ASSERT_EQ(tally(0), S_OK) << messages();
  // The four squares of the grid are done although the bow was left out; the bow and the endless
  // square are the 2 of 6 in the message.
  EXPECT_EQ(tallied().size(), 4U);
  EXPECT_TRUE(tells("2 of 6 partitions were left out")) << messages();
}

// Partition 5 is the middle one of nine. Each trouble is tried alone and with workers, and the
// statuses show that one failure does not keep the other eight from being done.
TEST_F(PartitionRuns, TellsWhichPartitionFailed) {
  const struct {
    const wchar_t* trouble;
    char status;
    const char* words;
  } cases[] = {{L"failure", '4', "Partition 5 could not be done."},
               {L"failure", '4', "The map is upside down."},
               {L"memory", '3', "There was not enough memory for partition 5."}};
  createGrid(3);
  for (const int processes : {0, 3}) {
    if (processes) shareWith(processes);
    for (const auto& [trouble, status, words] : cases) {
      EXPECT_NE(tally(1, trouble, 5), S_OK);
      EXPECT_EQ(statuses(), std::string("2222") + status + "2222");
      // A worker's own words stand in its log.
      const bool isInLog = processes && words == cases[1].words;
      EXPECT_TRUE(isInLog || tells(words)) << messages();
    }
  }
  // Two, because the case "memory" ran once alone and once shared; the "failure" cases do not
  // count here.
  EXPECT_EQ(tallied()[5].outOfMemory, 2);
}

// Under "death" a worker kills itself as soon as it has written that it began, while the process
// of the test only waits for the gate. The dead worker still counts as one of the two that took
// part, so the gate opens after its death was certain to come.
TEST_F(PartitionRuns, DoesAgainWhatADeadWorkerLeft) {
  createGrid(4);
  shareWith(2);
  ASSERT_EQ(tallyWith(2, 0, L"death"), S_OK) << messages();
  EXPECT_EQ(statuses(), std::string(16, '2'));
  // Only ends are counted: a partition that a worker died on has one more beginning than ends.
  for (const auto& [partition, each] : tallied()) EXPECT_EQ(each.done, 1) << partition;
  EXPECT_TRUE(tells("died. The partition is done again.")) << messages();
  // 137 is 128 + 9, the usual way to tell that signal 9, SIGKILL, ended a process. The sentence
  // after it is what the tool wrote to stderr just before.
  EXPECT_TRUE(tells("ended before its time (137). It is dark in here.")) << messages();
}

TEST_F(PartitionRuns, ACancelLeavesNoProcess) {
  createGrid(6);
  shareWith(4);
  ComPtr<ITrackCancel> cancel;
  GpScriptBase::GetGpScriptBase()->GetTrackCancel(cancel.out());
  ASSERT_TRUE(cancel);
  std::atomic<bool> isOver = false;
  std::jthread user([&] {
    EXPECT_TRUE(comesTrue([&] { return processes() == 4; })) << "only " << processes() << " took part";
    cancel->Cancel();
    // The gate stays shut until tally() has returned. A run that waited for its partitions to
    // finish would never get there, and this would time out.
    EXPECT_TRUE(comesTrue([&] { return isOver.load(); })) << "the run waits for its partitions";
    openGate();
  });
  EXPECT_NE(tally(0, L"gate", -1), S_OK);
  isOver = true;
  // Joined here and not at the end of the test, as the thread still opens the gate and the checks
  // below should see a quiet state.
  user.join();
  for (const auto& [partition, each] : tallied()) EXPECT_EQ(each.done, 0) << partition;
  std::set<int> processes;
  tallied(&processes);
  // The test's own process took part in the run too, and it is of course still alive.
  processes.erase(getpid());
  // Signal 0 sends nothing and only asks whether the process exists. One that has ended but was
  // not waited for would still answer 0, so this also shows that the workers were collected.
  for (const int process : processes) EXPECT_EQ(kill(process, 0), -1) << process;
  EXPECT_EQ(statuses().find('1'), std::string::npos);  // theirs wait again
  // The script base keeps this object beyond the test, and a later run in this process would find
  // itself cancelled.
  cancel->Reset();
}

TEST_F(PartitionRuns, LeavesEverythingToWorkersWhenTold) {
  createGrid(3);
  shareWith(3);
  setting(L"DoNotProcessWhenShared", 1);
  // Every partition is held at the gate, so a return with S_OK means that the run was handed to
  // the workers and not waited for.
  ASSERT_EQ(tally(0, L"gate", -1), S_OK) << messages();
  EXPECT_NE(tally(0), S_OK);  // they are at it already
  EXPECT_TRUE(tells("Another run is at work on")) << messages();
  openGate();
  // Has to be awaited, since no call of this process ends together with the workers.
  EXPECT_TRUE(comesTrue([&] { return statuses() == "222222222"; })) << statuses();
  std::set<int> processes;
  for (const auto& [partition, each] : tallied(&processes)) EXPECT_EQ(each.begun, 1) << partition;
  EXPECT_FALSE(processes.contains(getpid()));

  // With a single job there are no workers to leave the work to, so this process must do it in
  // spite of the setting. That is the second end of partition 9.
  setting(L"JobCount", 1);  // nobody else is there
  ASSERT_EQ(tally(0), S_OK) << messages();
  EXPECT_EQ(tallied()[9].done, 2);
}

// Its partitions are done, but its last process has not ended yet.
TEST_F(PartitionRuns, WaitsForARunThatIsGoingHome) {
  const auto grid = createGrid(2);
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  // Optional, so that another thread can destroy the table, and with it end the run, at a moment
  // of its choice.
  std::optional<PartitionTable> earlier(std::in_place, grid.get(), nullptr);
  earlier->begin(nullptr);
  // The run stays open for 300 ms after tally() may have met it. With no partition of it in work,
  // tally() must wait for the end instead of refusing.
  std::thread end([&] { Sleep(300), earlier.reset(); });
  EXPECT_EQ(tally(0), S_OK) << messages();
  end.join();
  EXPECT_EQ(statuses(), "2222");
}

// Runs may go on side by side in one table if they have no row in common. low has rows 1 and 2,
// high has 3 and 4, and middle has 2 and 3, one from each of them.
TEST_F(PartitionRuns, KeepApartWhereTheyMeet) {
  const auto grid = createGrid(2);
  const auto selected = [](const wchar_t* condition) {
    auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    EXPECT_OK(filter->put_WhereClause(condition));
    return filter;
  };
  const auto begun = [](PartitionTable& table, ITrackCancel* cancel) {
    return answer([&] { table.begin(cancel); });
  };
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  PartitionTable low(grid.get(), selected(L"OBJECTID <= 2").get());
  PartitionTable middle(grid.get(), selected(L"OBJECTID IN (2, 3)").get());
  PartitionTable high(grid.get(), selected(L"OBJECTID > 2").get());
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  // Cancelled beforehand: begin() would otherwise wait for low and high, which live until the end
  // of this same test.
  ASSERT_OK(cancel->Cancel());
  EXPECT_OK(begun(low, nullptr));
  EXPECT_OK(begun(high, nullptr));
  EXPECT_EQ(begun(middle, cancel.get()), E_ABORT);  // would wait for the others
}

TEST_F(PartitionRuns, LeaveNothingToHelpersOfAnEarlierOne) {
  const auto grid = createGrid(2);
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  PartitionSet set = buildPartitionSet(grid.get(), nullptr, 0);
  PartitionTable earlier(grid.get(), nullptr), late(grid.get(), nullptr), next(grid.get(), nullptr);
  earlier.begin(nullptr);
  // late is a helper of the first run only. That run ends and another begins on the same rows
  // before late asks for work.
  late.join(earlier.run(), set);
  earlier.end(set);
  next.begin(nullptr);
  const PartitionTable::Pick pick = late.pick(set, true, nullptr);
  // No id and nothing waiting tells the helper to go home. Had it been given a partition here, it
  // would have done work of the next run with the settings of the earlier one.
  EXPECT_TRUE(!pick.id && pick.waiting == 0);
  EXPECT_EQ(next.pick(set, false, nullptr).id, 1);
  next.finish(1, PartitionStatus::processed);
}

TEST_F(PartitionRuns, WarnsOfShapesThatCannotBeUsed) {
  const auto grid = createGrid(2);
  addPartition(grid.get(), Shape::envelope({10000, 0, 11000, 1000}));
  addPartition(grid.get(), Shape::envelope({10000, 0, 11000, 1000}));  // the same again
  addPartition(grid.get(), Shape::envelope({20000, 0, 21000, 1000}));
  addPartition(grid.get(), Shape::envelope({20400, 400, 20600, 600}));  // within another
  Shape two = Shape::envelope({30000, 0, 31000, 1000});
  const Shape other = Shape::envelope({40000, 0, 41000, 1000});
  // A part is described by the index of its first point, so it must be added while xy still holds
  // only the points of the first square.
  two.parts.push_back({static_cast<std::uint32_t>(two.xy.size()), false});
  two.xy.insert(two.xy.end(), other.xy.begin(), other.xy.end());
  addPartition(grid.get(), two);
  ASSERT_EQ(tally(0), S_OK) << messages();
  // Partitions 5 to 8 stay at 0: the twins, the large square and the small one inside it. Number 9
  // consists of two squares far apart, which is allowed.
  EXPECT_EQ(statuses(), "222200002");
  for (const char* words : {"Partition 5 overlaps another partition", "Partition 6 overlaps",
                            "Partition 7 overlaps", "Partition 8 overlaps"})
    EXPECT_TRUE(tells(words)) << messages();
}

// The layer and its query live in this process: workers get them as a file.
TEST_F(PartitionRuns, KeepsToTheRowsOfALayer) {
  const auto grid = createGrid(4);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(grid.get()));
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"OBJECTID <= 8"));
  // A name that cannot serve as a file name as it stands: it has a path in it, and a colon.
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"../lower: half"));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  gp.put(L"cartographicPartitions", L"../lower: half");
  shareWith(4);
  setting(L"DoNotProcessWhenShared", 1);
  ASSERT_EQ(tally(5), S_OK) << messages();
  // Eight digits for sixteen rows: group_concat passes over NULL, and the rows outside the layer
  // have no status.
  EXPECT_TRUE(comesTrue([&] { return statuses() == "22222222"; })) << statuses();
  Sleep(200);  // would they go on?
  ASSERT_EQ(statuses(), "22222222");
  // The map is sorted by id, so its last key is the highest partition that anybody began.
  EXPECT_EQ(tallied().rbegin()->first, 8);
  utilities->RemoveLayer(L"../lower: half");
}

TEST_F(PartitionRuns, KeepsToTheRowsOfAJoin) {
  const auto grid = createGrid(2);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IRelationshipClass> relationship;
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(createPoints(L"towns", 3)).get(), L"NUM",
                                        query<IObjectClass>(grid).get(), L"OBJECTID", L"", L"",
                                        qiroRelCardinalityOneToOne, relationship.out()));
  ASSERT_OK(layer->putref_FeatureClass(grid.get()));
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(relationship.get(), qiroLeftInnerJoin));
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"towns.lyr").c_str()));
  gp.put(L"cartographicPartitions", folder.file(L"towns.lyr").c_str());
  ASSERT_EQ(tally(0), S_OK) << messages();
  // The inner join drops squares that have no town, so the partitions are the joined rows and not
  // all four of the class.
  EXPECT_EQ(tallied().size(), 2U);  // 1 and 2
}

TEST_F(PartitionRuns, NeedsAJobFolder) {
  createGrid(2);
  shareWith(2);
  setting(L"JobDir", folder.file(L"nothing"));
  // The folder was never made. The run has to find that out before it starts on anything, which is
  // why the tally must be empty.
  EXPECT_NE(tally(0), S_OK);
  EXPECT_TRUE(tells("nothing/' is missing or cannot be written.")) << messages();
  EXPECT_TRUE(tallied().empty());
}

// Workers would find other rows by such ids, or work on all.
class PartitionsOnServer : public Partitions {
 protected:
  Kind kind() const override { return Kind::server; }
};
TEST_F(PartitionsOnServer, AreNotSharedWhereSelectedRowsHaveNoLastingIds) {
  // The key of this table is a text, so its rows have no number of their own that another process
  // could rely on.
  onServer->ask(
      "CREATE TABLE wells (name text PRIMARY KEY, geom geometry(Point, 4326)); "
      "INSERT INTO wells VALUES ('a', 'SRID=4326;POINT(1 1)'), ('b', 'SRID=4326;POINT(2 2)')");
  const auto squares = create<IFeatureLayer>(CLSID_FeatureLayer),
             wells = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IFeatureClass> places;
  ASSERT_OK(features->OpenFeatureClass(L"wells", places.out()));
  ASSERT_OK(squares->putref_FeatureClass(createGrid(2).get()));
  ASSERT_OK(wells->putref_FeatureClass(places.get()));
  ASSERT_OK(query<ILayer>(squares)->put_Name(L"squares"));
  ASSERT_OK(query<ILayer>(wells)->put_Name(L"old wells"));
  for (const auto& layer : {squares, wells}) ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  gp.put(L"cartographicPartitions", L"squares");
  shareWith(2);
  // The layer goes in as the parameter "trouble". Tally knows no trouble of that name and does
  // nothing with it, but the run sees a layer among the tool's values.
  ASSERT_EQ(tally(0, L"old wells"), S_OK) << messages();
  EXPECT_EQ(messages().find("rows of 'old wells' are selected"), std::string::npos) << messages();
  ASSERT_OK(query<ILayerSelection>(wells)->SelectFeatures(where(L"name = 'b'").get(), qiroSelectionResultNew,
                                                          VARIANT_FALSE));
  // The run still succeeds with rows selected; only the message tells that it was not shared.
  ASSERT_EQ(tally(0, L"old wells"), S_OK) << messages();
  EXPECT_NE(messages().find("rows of 'old wells' are selected"), std::string::npos) << messages();
  for (const wchar_t* const name : {L"squares", L"old wells"}) utilities->RemoveLayer(name);
}

class PartitionTurns : public OfEveryKind<Partitions> {};
INSTANTIATE_FOR_KINDS(PartitionTurns);

// Four threads, each with a table and a set of its own, compete for 64 squares in every kind of
// geodatabase. This process began the run but takes no partition itself.
TEST_P(PartitionTurns, GiveEachPartitionOnce) {
  constexpr int side = 8;
  const auto grid = createGrid(side);
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  const PartitionSet set = buildPartitionSet(grid.get(), nullptr, 0);
  PartitionTable begun(grid.get(), nullptr);
  begun.begin(nullptr);
  begun.handOver();
  std::atomic<int> picks = 0;
  const auto help = [&] {
    PartitionTable table(grid.get(), nullptr);
    PartitionSet own = set;
    table.join(begun.run(), own);
    for (PartitionTable::Pick pick;;) {
      pick = table.pick(own, true, nullptr);
      // Finding nothing to take is no reason to leave. Squares beside one in work are free only
      // later, so a helper goes when none is waiting and none is in work, and asks again until
      // then.
      if (!pick.id && pick.waiting + pick.inWork == 0) return;
      if (!pick.id) continue;
      ++picks;
      table.finish(*pick.id, PartitionStatus::processed);
    }
  };
  std::vector<std::thread> helpers;
  for (int i = 0; i < 4; ++i) helpers.emplace_back([&] { EXPECT_OK(answer(help)); });
  for (std::thread& helper : helpers) helper.join();
  // Each successful pick counts once and is finished at once, so a sum above 64 would mean that a
  // partition was given out twice.
  EXPECT_EQ(picks, side * side);
}

// Other processes that take a partition and then end or wait. They exist before this one opens any file.
class SharedPartitions : public PartitionRuns {
 protected:
  void SetUp() override {
    for (auto& [process, order, reply] : others) {
      int toChild[2], fromChild[2];
      // A single | and not ||, so that both pipes are made and the sum is 0 only if both calls
      // succeeded.
      ASSERT_EQ(pipe(toChild) | pipe(fromChild), 0);
      process = fork();
      // The child never comes back from here, so it does not run the test a second time.
      if (process == 0) takeOne(toChild[0], fromChild[1]);
      order = toChild[1], reply = fromChild[0];
    }
    PartitionRuns::SetUp();
  }
  void TearDown() override {
    for (const auto& other : others) end(other);
    PartitionRuns::TearDown();
  }

  struct Other {
    pid_t process = 0;
    int order = -1, reply = -1;
  };
  // Life of a forked process: it sleeps until an order comes, either the word "run" for a whole
  // run of its own or the path of a geodatabase from which it takes one partition.
  [[noreturn]] void takeOne(int order, int reply) {
    char path[256] = {};
    // One byte less than the buffer, which is all zeros, so the text always has its end.
    if (::read(order, path, sizeof path - 1) <= 0) _exit(1);
    if (path == std::string_view("run")) {
      // The child was forked before SetUp(), so its geoprocessor has not been told about workspace
      // and partitions.
      gp.put(L"workspace", folder.file(L"city.gdb").c_str());
      gp.put(L"cartographicPartitions", L"parts");
      tally(0, L"gate", -1);
      // Reached only if the run returns by itself. The test looks for this file to tell a run that
      // gave up from one that is merely slow.
      std::ofstream(folder.path() / "ended.txt") << messages();
      _exit(1);
    }
    ComPtr<IWorkspace> shared;
    ComPtr<IFeatureClass> grid;
    create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
        ->OpenFromFile(std::filesystem::path(path).wstring().c_str(), 0, shared.out());
    query<IFeatureWorkspace>(shared)->OpenFeatureClass(L"parts", grid.out());
    PartitionTable table(grid.get(), nullptr);
    PartitionSet set = buildPartitionSet(grid.get(), nullptr, 0);
    table.join(L"", set);
    // One byte is enough, as the grids here have at most a few squares; -1 stands for no
    // partition.
    const char picked = static_cast<char>(table.pick(set, false, nullptr).id.value_or(-1));
    // Keeps the partition in hand until the process is killed. It must not return, or the
    // destructor of the table would give things back in good order.
    if (::write(reply, &picked, 1) == 1) pause();
    _exit(1);
  }
  // Waits for the answer, so when it returns the other process already holds the partition.
  int take(const Other& other) {
    const std::string path = (folder.path() / "city.gdb").string();
    char picked = 0;
    EXPECT_EQ(::write(other.order, path.c_str(), path.size()), static_cast<ssize_t>(path.size()));
    EXPECT_EQ(::read(other.reply, &picked, 1), 1);
    return picked;
  }
  // SIGKILL leaves the process no chance to tidy up, and waitpid makes sure that it is gone before
  // the test goes on.
  static void end(const Other& other) {
    kill(other.process, SIGKILL);
    waitpid(other.process, nullptr, 0);
  }

  std::array<Other, 2> others;
};

// Whoever keeps the run by then.
TEST_F(SharedPartitions, ASecondDeathEndsThePartition) {
  const auto grid = createGrid(2);
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  PartitionTable next(grid.get(), nullptr);
  std::optional<PartitionTable> first(std::in_place, grid.get(), nullptr);
  first->begin(nullptr);
  PartitionSet set = buildPartitionSet(grid.get(), nullptr, 0);
  // next joins while first is still there. It is the one that keeps the run alive after first is
  // gone, and it must still know of the first death.
  next.join(first->run(), set);
  ASSERT_EQ(take(others[0]), 1);
  EXPECT_FALSE(first->pick(set, false, nullptr).id);  // all others are its neighbours
  end(others[0]);
  // One death is forgiven: the partition is offered again, and putting it back as not processed
  // lets the second process have it.
  ASSERT_EQ(first->pick(set, false, nullptr).id, 1);
  first->finish(1, PartitionStatus::notProcessed);
  ASSERT_EQ(take(others[1]), 1);
  first.reset();
  end(others[1]);
  // After the second death partition 1 is given up and no longer blocks its neighbours, so 2 comes
  // next. The statuses then read 4 for the failed one, 1 for the one in work and 0 for the two
  // that wait.
  EXPECT_EQ(next.pick(set, false, nullptr).id, 2);
  EXPECT_EQ(set[1].status, PartitionStatus::failed);
  EXPECT_EQ(statuses(), "4100");
  next.finish(2, PartitionStatus::processed);
}

// Nothing is left to take, but the last partition of all is in the hands of the process that began the run.
TEST_F(SharedPartitions, HelpersStayUntilTheLastIsDone) {
  const auto grid = createGrid(1);
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(grid.get()));
  std::optional<PartitionTable> first(std::in_place, grid.get(), nullptr);
  first->begin(nullptr);
  ASSERT_EQ(take(others[0]), 1);
  PartitionSet set = buildPartitionSet(grid.get(), nullptr, 0);
  PartitionTable table(grid.get(), nullptr);
  table.join(first->run(), set);
  int done = 0;
  // With std::launch::async the work starts at once. A deferred call would not run before get(),
  // and wait_for would not report a timeout.
  std::future<HRESULT> helper = std::async(std::launch::async, [&] {
    PartitionRun run(table, set, {.reference = nullptr, .isShared = true});
    return answer([&] { return run.work([&](IPolygon*) { return ++done, S_OK; }); });
  });
  // The helper has nothing to take and must still be there after 300 ms, because the holder of the
  // last partition may die. It does so below, and the helper does the partition once.
  EXPECT_EQ(helper.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
  first.reset();
  end(others[0]);
  EXPECT_OK(helper.get());
  EXPECT_EQ(done, 1);
  EXPECT_EQ(statuses(), "2");
}

TEST_F(SharedPartitions, WorkersFinishWhatADeadStarterBegan) {
  createGrid(8);
  shareWith(4);
  ASSERT_EQ(::write(others[0].order, "run", 3), 3);
  const std::filesystem::path ended = folder.path() / "ended.txt";
  // Either four processes have begun or the starter has given up, so a failed start shows at once
  // and with its messages.
  EXPECT_TRUE(comesTrue([&] { return processes() == 4 || exists(ended); }));
  EXPECT_EQ(processes(), 4U) << std::ifstream(ended).rdbuf();
  // The starter dies before the gate opens, so every partition it or a worker holds is still
  // unfinished at that moment.
  end(others[0]);
  openGate();
  EXPECT_TRUE(comesTrue([&] { return statuses() == std::string(64, '2'); })) << statuses();
  for (const auto& [partition, each] : tallied()) EXPECT_GE(each.done, 1) << partition;
}

TEST_F(SharedPartitions, TwoRunsDoNotMeet) {
  ASSERT_OK(GPPartitionFunction::ModifyPartitionFcSchema(createGrid(2).get()));
  ASSERT_EQ(take(others[0]), 1);
  EXPECT_NE(tally(0), S_OK);
  EXPECT_TRUE(tells("Another run is at work on partition 1 of 'parts'.")) << messages();
  // The refused run must not have touched the row that the other process is working on.
  EXPECT_EQ(statuses().substr(0, 1), "1");
  end(others[0]);
  EXPECT_EQ(tally(0), S_OK) << messages();
}

}  // namespace
}  // namespace qiro::test
