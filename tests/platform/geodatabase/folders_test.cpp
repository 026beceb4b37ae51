// Shapefiles and text tables: what other programs wrote comes out as it went in, what we write other
// programs read, and damaged files say so.
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <set>
#include <thread>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/files/tablelock.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using namespace test;

// Runs the drivers for shapefiles and text tables against real files in a temporary folder that
// the tests write, change, cut short or have other programs change. A test makes a table through a
// workspace, lets go of it and opens it again, so that what it reads comes from the files and not
// from objects still in memory. The folder is the only state the helpers share, and forked
// children work on the same files as their parent. Failures in a child stay in the child, so
// children report through their exit status. Tests of refusals also read pendingError(), to see
// that the text names what was wrong.
class Folders : public ::testing::Test {
 protected:
  // EXPECT and not ASSERT, because a function that returns a value cannot use ASSERT. A failed
  // opening is recorded and the test goes on with whatever the workspace pointer then holds.
  ComPtr<IFeatureWorkspace> open(REFCLSID factory, const std::wstring& path) {
    ComPtr<IWorkspace> workspace;
    EXPECT_OK(create<IWorkspaceFactory>(factory)->OpenFromFile(path.c_str(), 0, workspace.out()));
    return query<IFeatureWorkspace>(workspace);
  }
  // Goes through the factory at every call. Tests call it again rather than keep the result when
  // they want the folder seen as a newcomer sees it.
  ComPtr<IFeatureWorkspace> shapefiles() {
    return open(CLSID_ShapefileWorkspaceFactory, folder.path().wstring());
  }
  // NAME_OF_STREET has 14 letters and a dBASE field name has room for ten, so the file calls it
  // NAME_OF_ST. The other tests use that short name. The width of 20 matters to the tests that
  // write names too long for it.
  ComPtr<ITable> createRoads(const ComPtr<IFeatureWorkspace>& workspace) {
    ComPtr<IFeatureClass> roads;
    EXPECT_OK(workspace->CreateFeatureClass(
        L"roads.shp",
        makeFields({shapeField(qiroGeometryPolyline), makeField(L"NAME_OF_STREET", qiroFieldTypeString, 20),
                    makeField(L"LENGTH", qiroFieldTypeDouble), makeField(L"LANES", qiroFieldTypeInteger),
                    makeField(L"BUILT", qiroFieldTypeDate)})
            .get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", roads.out()));
    return query<ITable>(roads);
  }
  // The line runs from (0, 1) to (length, 1), so the greatest x of its extent is the length
  // itself. Tests rely on this to tell from a shape which row it belongs to.
  static Variant line(double length) {
    const auto points = create<IPointCollection>(CLSID_Polyline);
    for (const double x : {0.0, length}) {
      const auto point = create<IPoint>(CLSID_Point);
      point->PutCoords(x, 1);
      points->AddPoint(point.get());
    }
    return Variant(query<IUnknown>(points).get());
  }
  // Writes the length twice, as the end of the shape and as the field LENGTH, so both can be
  // compared later. A failing ASSERT leaves only this helper and not the test that called it;
  // children therefore ask HasFailure() afterwards.
  static void insert(ITable* table, const wchar_t* name, double length, std::int32_t lanes) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"Shape", line(length)));
    ASSERT_OK(setValue(row.get(), L"NAME_OF_ST", Variant(name)));
    ASSERT_OK(setValue(row.get(), L"LENGTH", Variant(length)));
    ASSERT_OK(setValue(row.get(), L"LANES", Variant(lanes)));
    ASSERT_OK(row->Store());
  }
  static double xMax(ITable* table) {
    ComPtr<IEnvelope> extent;
    double low = 0, x = 0, y = 0;
    EXPECT_OK(query<IGeoDataset>(table)->get_Extent(extent.out()));
    // The order is least x, least y, greatest x, greatest y. Both least values go into the same
    // variable because nobody needs them.
    extent->QueryCoords(&low, &low, &x, &y);
    return x;
  }
  void corrupt(const wchar_t* file, std::uintmax_t size) {
    std::filesystem::resize_file(toSystemPath(folder.file(file)), size);
  }
  TemporaryFolder folder;
};

TEST_F(Folders, HoldAKilledRenamingWholeOrNotAtAll) {
  createRoads(shapefiles());
  std::string name = "roads";
  const auto names = [&] {
    ComPtr<IFeatureClass> any;
    // Who comes next sees to what the dead have left.
    shapefiles()->OpenFeatureClass(L"roads.shp", any.out());
    // Opening roads.shp may fail here, as the table may be called ways by now. The error is taken
    // so that it is not left for what follows.
    pendingError();
    std::set<std::string> found;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
      if (entry.is_regular_file()) found.insert(entry.path().filename());
    return found;
  };
  const std::size_t files = names().size();
  std::set<int> ends;
  for (int moment = 1; moment <= 30; ++moment) {
    // The next name depends on what was found on the disk, not on the number of the round: a
    // renaming that was undone is tried again in the same direction.
    const std::string next = name == "roads" ? "ways" : "roads";
    const pid_t victim = fork();
    if (victim == 0) {
      ComPtr<IFeatureClass> table;
      shapefiles()->OpenFeatureClass(fromUtf8(name + ".shp").c_str(), table.out());
      // The first pair is the interval and stays zero, so the timer fires once. It is set only
      // after the table is open, so that the time counts from the beginning of the renaming.
      const itimerval killed{{}, {0, moment * 100}};
      setitimer(ITIMER_REAL, &killed, nullptr);
      // _exit runs no destructors, so the child's copy of the fixture is not torn down while the
      // parent still works in the folder.
      _exit(query<IDataset>(table)->Rename(fromUtf8(next).c_str()) == S_OK ? 0 : 1);
    }
    int status = 0;
    waitpid(victim, &status, 0);
    // The raw status is kept. For a process ended by a signal without a core dump it equals the
    // signal's number, and for one that ended by itself with 1 it is 256, so the two cannot be
    // confused.
    ends.insert(status);
    const auto found = names();
    name = found.contains("roads.shp") ? "roads" : "ways";
    // More files would be something left over from the killed renaming, fewer would be a part of
    // the table that was lost.
    EXPECT_EQ(found.size(), files) << "killed at " << moment;
    for (const std::string& file : found) EXPECT_TRUE(file.starts_with(name + ".")) << file << moment;
  }
  // At least one child must really have been killed. If all had finished in time, the rounds would
  // have shown nothing about interrupted renamings.
  EXPECT_TRUE(ends.contains(SIGALRM));
}

TEST_F(Folders, TakeNoEndingForAName) {
  for (const wchar_t* const name : {L".shp", L".dbf"})
    EXPECT_TRUE(FAILED(query<INewTableNames>(shapefiles())->TestNewName(name)));
  pendingError();
}

// Looks up names one by one and expects only those of whole datasets, spelled as on the disk.
// ROADS.Shp finds roads.shp, but roads.dbf is only a part of that shapefile, and lanes.dbf is a
// table because no shapefile stands beside it.
TEST_F(Folders, KnowByNameWhatTheyList) {
  const auto workspace = shapefiles();
  createRoads(workspace);
  const auto copyRows = [&](const wchar_t* file) {
    std::filesystem::copy_file(toSystemPath(folder.file(L"roads.dbf")), toSystemPath(folder.file(file)));
  };
  copyRows(L"lanes.dbf");
  // The same rows under a name that belongs to the file heights beside it, so they must not pass
  // for a table of their own.
  copyRows(L"heights.vat.dbf");
  std::ofstream(toSystemPath(folder.file(L"heights"))) << "a raster";
  // A folder with the ending of a shapefile, to see that the ending alone is not enough.
  std::filesystem::create_directory(toSystemPath(folder.file(L"old.shp")));
  struct Case {
    const wchar_t *name, *found;
  };
  // A null in the second place means that the name must not be found. "./roads.shp" leads to a
  // file that is there, but it is a path and not a name.
  for (const auto& [name, found] : {Case{L"roads.shp", L"roads.shp"},
                                    {L"ROADS.Shp", L"roads.shp"},
                                    {L"Lanes.dbf", L"lanes.dbf"},
                                    {L"roads.dbf", nullptr},
                                    {L"heights.vat.dbf", nullptr},
                                    {L"old.shp", nullptr},
                                    {L"heights", nullptr},
                                    {L"./roads.shp", nullptr},
                                    {L"none.shp", nullptr}}) {
    ComPtr<IDatasetName> known;
    BString text;
    query<IWorkspaceNames>(workspace)->GetName(qiroDTAny, name, known.out());
    ASSERT_EQ(known != nullptr, found != nullptr) << toUtf8(name);
    if (!known) continue;
    EXPECT_OK(known->get_Name(text.out()));
    EXPECT_STREQ(text.c_str(), found);
  }
}

// Changes rows, closes the table and reads it again. Numbers of rows hold while the table is open
// and are given anew once the places of deleted rows are gone: 0 3 4 become 0 1 2.
TEST_F(Folders, AShapefileKeepsItsRowsThroughChanges) {
  {
    const auto workspace = shapefiles();
    const auto roads = createRoads(workspace);
    ASSERT_TRUE(roads);
    for (int i = 0; i < 5; ++i)
      insert(roads.get(), i == 3 ? L"Große Straße" : L"Main", 0.1 * i + 1e-9, -2000000000 + i);
    // LANES runs from -2000000000 to -1999999996, and only the rows with i = 3 and i = 4 lie above
    // the limit. Numbers of ten digits and a sign show that the column is wide enough for them.
    EXPECT_EQ(count(roads.get(), where(L"LANES > -1999999998").get()), 2);
    EXPECT_OK(roads->DeleteSearchedRows(where(L"FID = 1 OR FID = 2").get()));
    // The rows that are left keep their numbers for now. The GetRow(4) and GetRow(3) below depend
    // on it.
    EXPECT_EQ(valuesOf(roads.get(), L"FID"), "0 3 4");

    ComPtr<IRow> row;
    ASSERT_OK(roads->GetRow(4, row.out()));
    ASSERT_OK(setValue(row.get(), L"NAME_OF_ST", Variant(L"Last")));
    // This moment is already one o'clock on 6 July in Greenwich. The file must keep the day that
    // was written, 5 July, as the search for BUILT below checks.
    ASSERT_OK(setValue(row.get(), L"BUILT", Variant(L"2024-07-05T20:00:00-05:00")));
    EXPECT_OK(row->Store());
    ASSERT_OK(roads->GetRow(3, row.out()));
    // A hundred letters do not fit into 20. Whether the value or the storing is refused is left
    // open, but one of them must be.
    EXPECT_TRUE(FAILED(setValue(row.get(), L"NAME_OF_ST", Variant(std::wstring(100, L'x').c_str()))) ||
                FAILED(row->Store()));
  }
  const auto workspace = shapefiles();  // the deleted rows' places are gone
  ComPtr<ITable> roads;
  ASSERT_OK(workspace->OpenTable(L"roads", roads.out()));
  EXPECT_EQ(valuesOf(roads.get(), L"FID"), "0 1 2");
  // The row was number 3 before the table was closed. Finding it also shows that letters beyond
  // ASCII survive the file and can be searched for.
  EXPECT_EQ(valuesOf(roads.get(), L"FID", where(L"NAME_OF_ST = 'Große Straße'").get()), "1");
  EXPECT_EQ(valuesOf(roads.get(), L"FID", where(L"NAME_OF_ST = 'Last'").get()), "2");
  EXPECT_EQ(valuesOf(roads.get(), L"FID", where(L"BUILT = '2024-07-05'").get()), "2");  // not Greenwich's
  EXPECT_EQ(valuesOf(roads.get(), L"LANES"), "-2000000000 -1999999997 -1999999996");
  ComPtr<ISpatialReference> reference;
  std::int32_t code = 0;
  query<IGeoDataset>(roads)->get_SpatialReference(reference.out());
  reference->get_FactoryCode(&code);
  EXPECT_EQ(code, 4326);
}

// Writes a point with a measure, once without and once with a height, since shapefiles have a kind
// of shape for each. With a height the measure stands behind it in the record, so the second round
// shows that it is read from the right place.
TEST_F(Folders, AShapefileKeepsHeightsAndMeasures) {
  for (const bool z : {false, true}) {
    const wchar_t* name = z ? L"both" : L"measured";
    {
      const auto field = shapeField(qiroGeometryPoint);
      const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
      definition->put_GeometryType(qiroGeometryPoint);
      definition->put_HasZ(z ? VARIANT_TRUE : VARIANT_FALSE);
      definition->put_HasM(VARIANT_TRUE);
      query<IFieldEdit>(field)->putref_GeometryDef(query<IGeometryDef>(definition).get());
      ComPtr<IFeatureClass> points;
      ComPtr<IRow> row;
      ASSERT_OK(shapefiles()->CreateFeatureClass(name, makeFields({field}).get(), nullptr, nullptr,
                                                 qiroFTSimple, L"Shape", L"", points.out()));
      const Variant shape = pointAt(1, 2);
      // The variant holds a pointer to the point, so what is set through these interfaces reaches
      // the very object that is stored below.
      query<IMAware>(shape.punkVal)->put_MAware(VARIANT_TRUE);
      query<IPoint>(shape.punkVal)->put_M(7.5);
      if (z) query<IZAware>(shape.punkVal)->put_ZAware(VARIANT_TRUE);
      if (z) query<IPoint>(shape.punkVal)->put_Z(3);
      ASSERT_OK(query<ITable>(points)->CreateRow(row.out()));
      ASSERT_OK(setValue(row.get(), L"Shape", shape));
      ASSERT_OK(row->Store());
    }
    ComPtr<ITable> points;
    ComPtr<IRow> row;
    double height = 0, measure = 0;
    ASSERT_OK(shapefiles()->OpenTable(name, points.out()));
    ASSERT_OK(points->GetRow(0, row.out()));
    const Variant shape = valueOf(row.get(), L"Shape");
    query<IPoint>(shape.punkVal)->get_M(&measure);
    EXPECT_EQ(measure, 7.5);
    if (z) query<IPoint>(shape.punkVal)->get_Z(&height);
    EXPECT_EQ(height, z ? 3 : 0);
  }
}

// The rows go in with LANES 9, 8, 7 and must come out as 7, 8, 9. The blank before Main must
// survive, too: dBASE fills texts up with blanks at their end, and only those may be taken away.
TEST_F(Folders, AShapefileSortsByFields) {
  const auto roads = createRoads(shapefiles());
  for (int i = 1; i <= 3; ++i) insert(roads.get(), L" Main", i, 10 - i);
  const auto sort = create<ITableSort>(CLSID_TableSort);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  sort->putref_Table(roads.get());
  sort->put_Fields(L"LANES");
  ASSERT_OK(sort->Sort(nullptr));
  ASSERT_OK(sort->get_Rows(rows.out()));
  std::string found;
  while (rows->NextRow(row.out()) == S_OK) {
    found += narrow(valueOf(row.get(), L"NAME_OF_ST").text().view()) +
             narrow(valueOf(row.get(), L"LANES").text().view());
  }
  EXPECT_EQ(found, " Main7 Main8 Main9");
}

// The name is the value that cannot be written, while the new shape and the new LENGTH are good.
// Neither may have reached the files when the update fails, so both are looked at afterwards.
TEST_F(Folders, AChangeThatFailsLeavesAShapefilesRowAsItWas) {
  const auto roads = createRoads(shapefiles());
  insert(roads.get(), L"Main", 1, 1);
  ComPtr<IRowBuffer> change;
  ASSERT_OK(roads->CreateRowBuffer(change.out()));
  ASSERT_OK(setValue(change.get(), L"Shape", line(7)));
  ASSERT_OK(setValue(change.get(), L"LENGTH", Variant(7.0)));
  // Twenty letters, but too many bytes.
  ASSERT_OK(setValue(change.get(), L"NAME_OF_ST", Variant(std::wstring(20, L'\U0001F6E3').c_str())));
  // Each of the twenty letters takes four bytes in UTF-8, 80 in all for a field of 20. Setting the
  // value succeeds, and only the writing finds out.
  EXPECT_TRUE(FAILED(roads->UpdateSearchedRows(nullptr, change.get())));
  EXPECT_EQ(valuesOf(roads.get(), L"LENGTH"), "1");
  EXPECT_EQ(xMax(roads.get()), 1);
}

// An extent that only grows would pass the first check and fail the others. It goes from 9 to 5
// when the longest line is deleted, and to 2 when the line of 5 is shortened, since the row left
// beside it ends at 1.
TEST_F(Folders, AShapefileKnowsItsExtentAfterChanges) {
  const auto roads = createRoads(shapefiles());
  for (const double length : {1, 5, 9}) insert(roads.get(), L"Main", length, 1);
  EXPECT_EQ(xMax(roads.get()), 9);
  ASSERT_OK(roads->DeleteSearchedRows(where(L"LENGTH = 9").get()));
  EXPECT_EQ(xMax(roads.get()), 5);
  ComPtr<IRow> row;
  ASSERT_OK(roads->GetRow(1, row.out()));
  ASSERT_OK(setValue(row.get(), L"Shape", line(2)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(xMax(roads.get()), 2);
}

// Four children add a hundred rows each at the same time. A row written over another's, or a count
// or extent that forgets what others added, shows in the totals: 400 rows, four of them with LANES
// 99, and lines up to 1 + 99 = 100.
TEST_F(Folders, SeveralProcessesAddRowsToAShapefile) {
  ASSERT_TRUE(createRoads(shapefiles()));
  std::vector<pid_t> children;
  for (int child = 0; child < 4; ++child) {
    const pid_t id = fork();
    if (id != 0) {
      children.push_back(id);
      continue;
    }
    // The child opens the table itself, after the fork, so it shares no open table with its parent
    // or its siblings.
    ComPtr<ITable> roads;
    shapefiles()->OpenTable(L"roads", roads.out());
    for (int i = 0; roads && i < 100; ++i) insert(roads.get(), L"Main", 1 + i, i);
    // The parent cannot see failures recorded in the child, so they are turned into the exit
    // status.
    _exit(roads && !HasFailure() ? 0 : 1);
  }
  for (const pid_t child : children) {
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  ComPtr<ITable> roads;
  ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
  EXPECT_EQ(count(roads.get()), 400);
  EXPECT_EQ(count(roads.get(), where(L"LANES = 99").get()), 4);
  EXPECT_EQ(xMax(roads.get()), 100);
}

// Follows a lock from refused, through exclusive, to shared. The holder may go on writing rows and
// adding fields, while others wait until it steps down to a shared lock.
TEST_F(Folders, TheSchemaOfAShapefileIsLockedForOnesself) {
  const auto roads = createRoads(shapefiles());
  const auto schema = query<ISchemaLock>(roads);
  // Makes a second lock on the same file and asks to have it alone, which fails as long as
  // somebody else holds a share. The lock is a temporary and is gone again when the answer is
  // there.
  const auto isFree = [&] { return store::TableLock(folder.file(L"roads.dbf")).takeAlone(); };
  {
    const store::TableLock other(folder.file(L"roads.dbf"));  // as another program has it
    EXPECT_TRUE(FAILED(schema->ChangeSchemaLock(qiroExclusiveSchemaLock)));
  }
  ASSERT_OK(schema->ChangeSchemaLock(qiroExclusiveSchemaLock));
  insert(roads.get(), L"Main", 7, 1);
  ASSERT_OK(roads->AddField(makeField(L"MORE", qiroFieldTypeInteger).get()));  // takes and leaves the lock
  std::atomic<bool> opened = false;
  // The constructor is what waits: opened becomes true only when the lock has been granted. The
  // flag is atomic because two threads use it.
  std::thread other([&] {
    const store::TableLock waits(folder.file(L"roads.dbf"));
    opened = true;
  });
  // Gives the thread time to arrive at the lock. AddField above has taken and left the lock by
  // now, and that must not have ended the one asked for through the schema.
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_FALSE(opened);
  ASSERT_OK(schema->ChangeSchemaLock(qiroSharedSchemaLock));
  // Returns only if the shared lock lets the other one in.
  other.join();
  // The thread's lock ended with the thread, so what still keeps the table from being free is the
  // share of the open table itself.
  EXPECT_FALSE(isFree());
}

// What another program made meanwhile went when the old rows came back, and had been told as a success.
TEST_F(Folders, TheNameOfWhatStepsAsideIsNotFreeForOthers) {
  insert(createRoads(shapefiles()).get(), L"Main", 7, 1);
  // The child writes a byte when the old table has stepped aside, and the parent waits for it.
  // Otherwise the parent might try the name before the replacement has begun.
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t replacing = fork();
  if (replacing == 0) {
    ComPtr<ITable> roads;
    Replacement replacement;
    shapefiles()->OpenTable(L"roads", roads.out());
    const bool begun = SUCCEEDED(replacement.begin(query<IDataset>(roads).get()));
    roads.reset();
    if (write(ready[1], "x", 1) != 1) _exit(2);
    // In this time the parent tries to make a table of the same name, and must be refused.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    // The table made here is empty, so the row with LENGTH 7 that is found at the end can only be
    // the old one that bringBack() returned.
    const bool made = createRoads(shapefiles()) && !HasFailure();  // for itself the name is free
    _exit(begun && made && SUCCEEDED(replacement.bringBack()) ? 0 : 1);
  }
  char byte = 0;
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  ComPtr<IFeatureClass> made;
  EXPECT_TRUE(
      FAILED(shapefiles()->CreateFeatureClass(L"roads.shp", makeFields({shapeField(qiroGeometryPoint)}).get(),
                                              nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out())));
  int status = -1;
  waitpid(replacing, &status, 0);
  EXPECT_EQ(status, 0);
  ComPtr<ITable> roads;
  ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
  EXPECT_EQ(valuesOf(roads.get(), L"LENGTH"), "7");
}

// Without its system a shapefile would lie elsewhere, and without its encoding texts would say something else.
TEST_F(Folders, ShapefilesAreRefusedWhenWhatBelongsToThemCannotBeRead) {
  namespace fs = std::filesystem;
  createRoads(shapefiles());
  // Other users must be able to enter the folder, or the opening would fail for that reason and
  // not because of the one file.
  fs::permissions(folder.path(), fs::perms(0755));
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  for (const char* const name : {"roads.prj", "roads.cpg"}) {
    // First without any rights, then readable again. The second round shows that nothing but the
    // rights made the opening fail, and leaves the file in order for the next name.
    for (const int rights : {0000, 0644}) {
      fs::permissions(folder.path() / name, fs::perms(rights));
      ComPtr<ITable> roads;
      ASSERT_EQ(seteuid(user == 0 ? nobody : user), 0);  // root may read whatever the file says
      const HRESULT opened = shapefiles()->OpenTable(L"roads", roads.out());
      // Goes back before anything is checked, so that the permissions of the next round are set by
      // the owner of the files.
      ASSERT_EQ(seteuid(user), 0);
      EXPECT_EQ(FAILED(opened), rights == 0) << name;
      EXPECT_EQ(pendingError().find(name) != std::string::npos, rights == 0) << name;
    }
  }
}

// Deleted rows leave their places with the last user of the table, in files that are written anew.
TEST_F(Folders, PackingThatIsCutShortMixesNoRows) {
  // LANES and the end of the line are the same number in every row written here. A row whose shape
  // comes from before a packing and whose values come from after it would have two different
  // numbers.
  insert(createRoads(shapefiles()).get(), L"Main", 1, 1);
  for (int round = 0; round < 12; ++round) {
    const pid_t packer = fork();
    // An endless loop that only the kill below ends. Each pass adds a row with the next number,
    // deletes those before it and lets go of the table, so with 1 in the table it adds 2 and
    // deletes 1.
    while (packer == 0) {
      ComPtr<ITable> roads;
      shapefiles()->OpenTable(L"roads", roads.out());
      const std::string all = valuesOf(roads.get(), L"LANES");
      // With a single value there is no blank, and rfind gives npos. Adding one makes that 0, so
      // the whole text is taken.
      const int last = std::stoi(all.substr(all.rfind(' ') + 1));
      insert(roads.get(), L"Main", last + 1, last + 1);
      roads->DeleteSearchedRows(where((L"LANES <= " + std::to_wstring(last)).c_str()).get());
    }
    // From 20 to 38.7 milliseconds over the twelve rounds, so that the kill falls on different
    // steps of the child's work.
    usleep(static_cast<useconds_t>(20000 + 1700 * round));
    // Waiting makes sure that the child is really gone, and with it whatever it held of the files,
    // before the table is opened.
    kill(packer, SIGKILL), waitpid(packer, nullptr, 0);
    ComPtr<ITable> roads;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
    ASSERT_OK(roads->Search(nullptr, VARIANT_FALSE, rows.out()));
    int found = 0;
    for (; rows->NextRow(row.out()) == S_OK; ++found) {
      ComPtr<IEnvelope> extent;
      double low = 0, x = 0, y = 0;
      ASSERT_OK(query<IGeometry>(valueOf(row.get(), L"Shape").object())->get_Envelope(extent.out()));
      extent->QueryCoords(&low, &low, &x, &y);
      EXPECT_EQ(x, valueOf(row.get(), L"LANES").number());
    }
    // The child adds before it deletes, so there is a row at every moment and an empty table would
    // mean a loss.
    EXPECT_GT(found, 0);
  }
}

// A shapefile holds shapes of one kind, but the class it is copied from allows any. The kind must
// come from the shapes that are there, here a single line.
TEST_F(Folders, AClassOfAnyShapesBecomesAShapefileOfItsKind) {
  ComPtr<IWorkspace> memory;
  ComPtr<IFeatureClass> any;
  ComPtr<IDataset> copy;
  ASSERT_OK(
      create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)->OpenFromFile(L"in_memory", 0, memory.out()));
  ASSERT_OK(query<IFeatureWorkspace>(memory)->CreateFeatureClass(
      L"any", makeFields({shapeField(qiroGeometryAny)}).get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
      any.out()));
  ComPtr<IRow> row;
  ASSERT_OK(query<ITable>(any)->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"Shape", line(4)));
  ASSERT_OK(row->Store());
  ASSERT_OK(query<IDataset>(any)->Copy(L"lines", query<IWorkspace>(shapefiles()).get(), copy.out()));
  auto kind = qiroGeometryNull;
  query<IFeatureClass>(copy)->get_ShapeType(&kind);
  EXPECT_EQ(kind, qiroGeometryPolyline);
  EXPECT_EQ(xMax(query<ITable>(copy).get()), 4);
  // The class lies in memory and not in the folder, so it is taken away here and not with the
  // files.
  EXPECT_OK(query<IDataset>(any)->Delete());
}

// The lines start at x = 0 and end at 1, 2, 3 and 4, all at y = 1. The box begins at x = 2.5, so
// only the last two reach it, and the clause turns their order round.
TEST_F(Folders, ASpatialFilterFindsShapesOfAShapefile) {
  const auto roads = createRoads(shapefiles());
  for (int i = 1; i <= 4; ++i) insert(roads.get(), L"Main", i, i);
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  box->PutCoords(2.5, 0, 9, 2);
  filter->putref_Geometry(query<IGeometry>(box).get());
  filter->put_SpatialRel(qiroSpatialRelIntersects);
  filter->put_PostfixClause(L"ORDER BY LANES DESC");
  EXPECT_EQ(valuesOf(roads.get(), L"LANES", filter.get()), "4 3");
}

TEST_F(Folders, DamagedFilesAreRefusedWithTheirName) {
  // Each number says how many bytes are cut from the end. The index has eight bytes for each
  // shape, so cutting eight takes exactly one entry and leaves the others whole. The last case is
  // larger than the file and leaves it empty.
  const struct {
    const wchar_t* file;
    int cut;
  } cases[] = {
      {L"roads.shp", 40}, {L"roads.shx", 8}, {L"roads.dbf", 30}, {L"roads.dbf", 400}, {L"roads.shp", 100000}};
  for (const auto& c : cases) {
    {
      // The inner block lets go of the table before its file is cut, so nothing is written to it
      // afterwards.
      const auto roads = createRoads(shapefiles());
      for (int i = 0; i < 3; ++i) insert(roads.get(), L"Main", 1 + i, i);
    }
    const auto size = static_cast<std::uintmax_t>(fileSize(folder.file(c.file)));
    corrupt(c.file,
            size > static_cast<std::uintmax_t>(c.cut) ? size - static_cast<std::uintmax_t>(c.cut) : 0);
    ComPtr<ITable> roads;
    EXPECT_TRUE(FAILED(shapefiles()->OpenTable(L"roads", roads.out())));
    EXPECT_NE(pendingError().find("roads."), std::string::npos);
    // All parts go, so that createRoads can make the table again for the next case.
    for (const wchar_t* ending : {L"shp", L"shx", L"dbf", L"prj", L"cpg"})
      DeleteFileW(folder.file(L"roads.") + ending);
  }
}

// ogr2ogr -overwrite puts new files there while a layer holds the old ones.
TEST_F(Folders, WhoOpensATableGetsTheFilesThatAreThere) {
  // Stays open to the end of the test. The new files have a field NAME that the held table lacks,
  // so an answer taken from the old one would be noticed.
  const auto held = createRoads(shapefiles());
  insert(held.get(), L"Old", 1, 1);
  std::ofstream(folder.path() / "new.csv") << "NAME,NR\nfirst,1\nsecond,2\n";
  const std::string at = folder.path().string();
  ASSERT_EQ(std::system(("ogr2ogr -overwrite -nln roads " + at + " " + at + "/new.csv 2>/dev/null").c_str()),
            0);
  ComPtr<ITable> roads;
  ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
  EXPECT_EQ(valuesOf(roads.get(), L"NAME"), "first second");
}

// ogrinfo writes wider rows into the same file.
TEST_F(Folders, RowsAreNotWrittenWhereTheyWereBeforeOthersAddedAField) {
  auto roads = createRoads(shapefiles());
  for (int i = 0; i < 3; ++i) insert(roads.get(), L"Main", 1 + i, i);
  const std::string file = folder.path().string() + "/roads.shp";
  ASSERT_EQ(std::system(("ogrinfo -q " + file + " -sql 'ALTER TABLE roads ADD COLUMN MORE TEXT'").c_str()),
            0);
  ComPtr<IRow> row;
  // The open table still reckons with the old, narrower rows, so a mark for a deleted row would
  // land inside another row. It must refuse, and the three rows read after opening again show that
  // nothing was written.
  EXPECT_TRUE(FAILED(roads->DeleteSearchedRows(nullptr)));
  EXPECT_TRUE(FAILED(roads->GetRow(1, row.out())));
  EXPECT_NE(pendingError().find("Open it again"), std::string::npos);
  ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
  EXPECT_EQ(valuesOf(roads.get(), L"LANES"), "0 1 2");
  ASSERT_OK(roads->GetRow(1, row.out()));
  EXPECT_OK(row->Delete());
  EXPECT_EQ(count(roads.get()), 2);
}

// A dBASE header keeps the length of a row in two bytes, at most 65535. With one byte for the
// deletion mark, 258 fields of 254 make 65533 and still fit, while 259 make 65787.
TEST_F(Folders, FieldsThatAFileHasNoRoomForAreRefused) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (int i = 0; i < 259; ++i)
    fields->AddField(makeField((L"F" + std::to_wstring(i)).c_str(), qiroFieldTypeString, 254).get());
  ComPtr<ITable> wide;
  EXPECT_TRUE(FAILED(shapefiles()->CreateTable(L"wide.dbf", query<IFields>(fields).get(), nullptr, nullptr,
                                               L"", wide.out())));
  EXPECT_NE(pendingError().find("259 fields"), std::string::npos);
  // The refusal must not leave a file that was begun.
  EXPECT_FALSE(FileExists(folder.file(L"wide.dbf")));
}

// As spreadsheets save them: wide letters with a mark, or those of a code page that nobody names.
TEST_F(Folders, ATextTableIsReadInItsEncoding) {
  using namespace std::string_literals;
  const auto put = [&](const char* name, const std::string& bytes) {
    std::ofstream(folder.path() / name, std::ios::binary) << bytes;
  };
  // The ending s keeps the zeros inside, where a plain literal would end at the first. The literal
  // is split before the 1 because \0 followed by a digit would be read as one octal number.
  put("wide.txt",
      "\xFF\xFEi\0d\0,\0n\0\n\0"
      "1\0,\0K\0\xF6\0l\0n\0\n\0"s);
  // The same with the high byte first. \000 is written out in three digits, so that the 1 after it
  // is a letter of its own.
  put("plain.txt",
      "\xFE\xFF\0i\0,\0n\0\r\0\n"
      "\0001\0,\0B\0\r\0\n"s);
  put("western.csv", "id,n\n1,K\xF6ln\n");
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> table;
  ASSERT_OK(workspace->OpenTable(L"wide.txt", table.out()));
  ComPtr<IRow> row;
  ASSERT_OK(table->GetRow(0, row.out()));
  EXPECT_EQ(valueOf(row.get(), L"n").text().view(), L"K\u00F6ln");
  ASSERT_OK(workspace->OpenTable(L"plain.txt", table.out()));
  EXPECT_EQ(valuesOf(table.get(), L"n"), "B");
  // A lone F6 is not valid UTF-8, and nothing names another encoding. The table is refused rather
  // than read with wrong letters, until the .cpg file below names the code page.
  EXPECT_TRUE(FAILED(workspace->OpenTable(L"western.csv", table.out())));
  EXPECT_NE(pendingError().find("unknown encoding"), std::string::npos);
  put("western.cpg", "CP1252");
  ASSERT_OK(workspace->OpenTable(L"western.csv", table.out()));
  ASSERT_OK(table->GetRow(0, row.out()));
  EXPECT_EQ(valueOf(row.get(), L"n").text().view(), L"K\u00F6ln");
  ASSERT_OK(query<IDataset>(table)->Rename(L"places"));
  ASSERT_OK(workspace->OpenTable(L"places.csv", table.out()));
  // No other table uses western.cpg, so it must have gone along with the renaming.
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "western.cpg"));
}

// What tells the letters of a table beside it, too, is there under both names.
TEST_F(Folders, RenamedTextTablesAreReadAsBefore) {
  std::ofstream(folder.path() / "towns.csv") << "n\nK\xF6ln\n";
  std::ofstream(folder.path() / "towns.cpg") << "1252";
  // An empty file is enough, as only its being there counts: towns.cpg now belongs to two tables
  // and must stay when one of them is renamed.
  std::ofstream(folder.path() / "towns.dbf");
  const auto texts = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> towns;
  ASSERT_OK(texts->OpenTable(L"towns.csv", towns.out()));
  ASSERT_OK(query<IDataset>(towns)->Rename(L"places"));
  ASSERT_OK(texts->OpenTable(L"places.csv", towns.out()));
  ComPtr<IRow> row;
  ASSERT_OK(towns->GetRow(0, row.out()));
  EXPECT_EQ(valueOf(row.get(), L"n").text().view(), L"K\u00F6ln");
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "towns.cpg"));
}

// ".cpg" tells the letters of both. Copying "towns.csv" to "towns.dbf" is usual.
TEST_F(Folders, TextTablesAreReadAsBeforeBesideNewTablesOfTheirName) {
  std::ofstream(folder.path() / "towns.csv") << "n\nK\xF6ln\n";
  std::ofstream(folder.path() / "towns.cpg") << "1252";
  const auto texts = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  // Opens the table anew at each call, so the letters are read with the .cpg file as it is at that
  // moment.
  const auto nameIn = [](const ComPtr<IFeatureWorkspace>& workspace, const wchar_t* table) {
    ComPtr<ITable> towns;
    ComPtr<IRow> row;
    EXPECT_OK(workspace->OpenTable(table, towns.out()));
    EXPECT_OK(towns->GetRow(0, row.out()));
    return std::wstring(valueOf(row.get(), L"n").text().view());
  };
  // Makes towns.dbf twice, by copying straight to its name and by way of a draft that is kept at
  // the end. Both ways must leave the encoding of towns.csv as it is.
  for (const bool isAsToolsDoIt : {false, true}) {
    ComPtr<ITable> towns;
    ASSERT_OK(texts->OpenTable(L"towns.csv", towns.out()));
    if (isAsToolsDoIt) {
      NewData made(Place::at(folder.file(L"towns.dbf").c_str(), L"", DataKind::table), DataKind::table,
                   false);
      copyTable(*towns, made.draft().name().view(), *made.draft().workspace());
      made.keep();
    } else {
      copyTable(*towns, L"towns.dbf", *query<IWorkspace>(shapefiles()));
    }
    EXPECT_EQ(nameIn(shapefiles(), L"towns.dbf"), L"K\u00F6ln");
    EXPECT_EQ(nameIn(texts, L"towns.csv"), L"K\u00F6ln");
    ASSERT_OK(shapefiles()->OpenTable(L"towns.dbf", towns.out()));
    ASSERT_OK(query<IDataset>(towns)->Delete());
    // Deleting the table must not take along towns.cpg, without which the text table could no
    // longer be read.
    EXPECT_EQ(nameIn(texts, L"towns.csv"), L"K\u00F6ln");
  }
}

// Next month's names are longer, and the table that came from this month's file takes them. dBASE files stay narrow.
TEST_F(Folders, TextsOfAFileHaveRoomInAGeodatabase) {
  // The longest name in the file has three letters. In a geodatabase the field must take 300, but
  // a dBASE file pads every row to the full width, so there the column should be as narrow as its
  // texts.
  std::ofstream(folder.path() / "towns.csv") << "name,pop\nEms,7\n";
  ComPtr<ITable> towns;
  ComPtr<IRow> row;
  ASSERT_OK(
      open(CLSID_TextFileWorkspaceFactory, folder.path().wstring())->OpenTable(L"towns.csv", towns.out()));
  const auto memory = query<IWorkspace>(open(CLSID_InMemoryWorkspaceFactory, L"in_memory"));
  const auto kept = copyTable(*towns, L"towns_with_room", *memory);
  ASSERT_OK(kept->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"name", Variant(std::wstring(300, L'x').c_str())));
  EXPECT_OK(row->Store());
  copyTable(*towns, L"towns.dbf", *query<IWorkspace>(shapefiles()));
  // A single text of 254 letters would already make the file larger than this.
  EXPECT_LT(std::filesystem::file_size(folder.path() / "towns.dbf"), 200);
  copyTable(*kept, L"longer.dbf", *query<IWorkspace>(shapefiles()));
  // The table has two rows by now, so a wide column counts twice.
  EXPECT_GT(std::filesystem::file_size(folder.path() / "longer.dbf"), 500);
  row.reset();
  EXPECT_OK(query<IDataset>(kept)->Delete());
}

// The file has a quoted value that goes over two lines, an empty line and a last line without an
// end. The value keeps its line end as written, the empty line makes no row, and Trier is still
// read.
TEST_F(Folders, LinesOfTextTablesEndInEveryWay) {
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  for (const std::string end : {"\n", "\r\n", "\r"}) {
    std::ofstream(folder.path() / "towns.csv", std::ios::binary)
        << "name,pop" << end << "Mainz,50" << end << "\"Bad" << end << "Ems\",7" << end << end << "Trier,9";
    ComPtr<ITable> towns;
    ASSERT_OK(workspace->OpenTable(L"towns.csv", towns.out()));
    EXPECT_EQ(valuesOf(towns.get(), L"pop"), "50 7 9");
    EXPECT_EQ(valuesOf(towns.get(), L"name"), "Mainz Bad" + end + "Ems Trier");
  }
}

// A quote opens a value only at its beginning, blanks aside. The one in 5" pipe is a letter; were
// it an opening quote, it would swallow the separator behind it. Inside quotes, two stand for one,
// and separators and line ends belong to the value.
TEST_F(Folders, QuotesStandAroundWholeValuesOfTextTables) {
  std::ofstream(folder.path() / "pipes.csv")
      << "name;NUM\n5\" pipe;1\n\"6\"\" pipe\";2\n \"7;\n8\";3\n9\" pipe;4\n";
  ComPtr<ITable> pipes;
  ASSERT_OK(
      open(CLSID_TextFileWorkspaceFactory, folder.path().wstring())->OpenTable(L"pipes.csv", pipes.out()));
  EXPECT_EQ(valuesOf(pipes.get(), L"NUM"), "1 2 3 4");
  EXPECT_EQ(valuesOf(pipes.get(), L"name"), "5\" pipe 6\" pipe 7;\n8 9\" pipe");
}

// The first file has a comma only in a value and none in its first line, so tabs separate. The
// second has both in its first line, and there the comma wins. With the wrong separator there
// would be no field NUM.
TEST_F(Folders, TabsSeparateValuesWhereNothingElseDoes) {
  std::ofstream(folder.path() / "tabs.csv") << "name\tNUM\nA, B\t1\n";
  std::ofstream(folder.path() / "commas.csv") << "a\tname,NUM\nC,1\n";
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  for (const wchar_t* const name : {L"tabs.csv", L"commas.csv"}) {
    ComPtr<ITable> table;
    ASSERT_OK(workspace->OpenTable(name, table.out()));
    EXPECT_EQ(valuesOf(table.get(), L"NUM"), "1");
  }
}

// The ending suggests values separated by tabs, but this file only describes a table whose rows
// are elsewhere. It must be refused with that reason instead of being shown as rows of nonsense.
TEST_F(Folders, ATextTableHasRows) {
  std::ofstream(folder.path() / "map.tab") << "!table\n!version 300\n\nDefinition Table\n";
  ComPtr<ITable> table;
  EXPECT_TRUE(FAILED(
      open(CLSID_TextFileWorkspaceFactory, folder.path().wstring())->OpenTable(L"map.tab", table.out())));
  EXPECT_NE(pendingError().find("map.tab' describes other files"), std::string::npos);
}

TEST_F(Folders, EachColumnOfATextTableIsFoundByAName) {
  // Names that differ only in case count as the same, so Sum becomes Sum_1. A column called oid
  // gets a number as well, and one without a name is called after its place, counted from 1.
  std::ofstream(folder.path() / "sums.csv") << "sum,Sum,oid,,true\n1,2,3,4,5\n";
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> sums;
  ASSERT_OK(workspace->OpenTable(L"sums.csv", sums.out()));
  const wchar_t* const names[] = {L"sum", L"Sum_1", L"oid_1", L"Field4", L"true"};
  for (int i = 0; i < 5; ++i) {
    // The quotes make sum and true names of fields, where they could otherwise be read as words of
    // the query.
    const std::wstring condition = L"\"" + std::wstring(names[i]) + L"\" = " + std::to_wstring(i + 1);
    EXPECT_EQ(valuesOf(sums.get(), names[i], where(condition.c_str()).get()), std::to_string(i + 1));
  }
}

TEST_F(Folders, BlanksBesideSeparatorsBelongToNoValue) {
  std::ofstream(folder.path() / "towns.csv") << "name, pop ,note\nMainz, 50, \" a \"\nBad Ems , 7,\"b\" \n";
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> towns;
  ASSERT_OK(workspace->OpenTable(L"towns.csv", towns.out()));
  EXPECT_EQ(valuesOf(towns.get(), L"name", where(L"pop > 40").get()), "Mainz");
  // The values are " a " and "b" with a blank between them. Blanks inside quotes are kept, and the
  // one after the closing quote is dropped.
  EXPECT_EQ(valuesOf(towns.get(), L"note", where(L"name = 'Bad Ems' OR note = ' a '").get()), " a  b");
}

// Read as numbers, the codes would lose their blanks and zeros and the others their plus signs, so
// both columns must stay texts.
TEST_F(Folders, QuotedCodesWithBlanksOrSignsAreTexts) {
  std::ofstream(folder.path() / "codes.csv") << "code,sign\n\" 007\",+7\n\" 12\",+8\n";
  ComPtr<ITable> codes;
  ASSERT_OK(
      open(CLSID_TextFileWorkspaceFactory, folder.path().wstring())->OpenTable(L"codes.csv", codes.out()));
  EXPECT_EQ(valuesOf(codes.get(), L"code"), " 007  12");
  EXPECT_EQ(valuesOf(codes.get(), L"sign"), "+7 +8");
}

// A minute for 4,000 of one name would keep a service busy.
TEST_F(Folders, ATextTableMayHaveManyColumnsOfOneName) {
  const auto timeFor = [&](const char* file, int columns, const std::function<std::string(int)>& name) {
    std::ofstream text(folder.path() / file);
    for (int i = 0; i < columns; ++i) text << (i ? "," : "") << name(i);
    // One value is enough for the row, as only the columns matter. The file is closed before the
    // clock starts, so all of it is on the disk.
    text << "\n1\n", text.close();
    const auto begin = std::chrono::steady_clock::now();
    ComPtr<ITable> table;
    std::int32_t last = -1;
    EXPECT_OK(open(CLSID_TextFileWorkspaceFactory, folder.path().wstring())
                  ->OpenTable(fromUtf8(file).c_str(), table.out()));
    EXPECT_OK(table->FindField(fromUtf8("a_" + std::to_string(columns - 1)).c_str(), &last));
    // The last column has the index columns - 1 among those of the file, and the field with the
    // row's number stands before them all.
    EXPECT_EQ(last, columns);
    return std::chrono::steady_clock::now() - begin;
  };
  // The columns become a, a_1, a_2 and so on. Trying every number from 1 for each of them would
  // take about 200 million attempts.
  EXPECT_LT(timeFor("same.csv", 20000, [](int) { return "a"; }), std::chrono::seconds(20));
  // Here the names differ, but look like those given to repeated ones. They must be kept as they
  // are, and just as quickly.
  EXPECT_LT(timeFor("others.csv", 60000, [](int i) { return "a_" + std::to_string(i); }),
            std::chrono::seconds(20));
}

TEST_F(Folders, ATextTableFindsTypesAndQuotedValues) {
  std::ofstream(folder.path() / "places.csv") << "\xEF\xBB\xBF"
                                                 "code,name,count,share\r\n007,\"Saint \"\"A\"\", "
                                                 "the\nsecond\",3,0.5\r\n\r\n008,Bern,,1\n12,Köln,-4,2e3";
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> places;
  ASSERT_OK(workspace->OpenTable(L"places.csv", places.out()));
  EXPECT_EQ(count(places.get()), 3);
  // The leading zeros of two values make the whole column text, including the 12 that could be a
  // number.
  EXPECT_EQ(valuesOf(places.get(), L"code"), "007 008 12");
  EXPECT_EQ(valuesOf(places.get(), L"name", where(L"\"count\" = 3").get()), "Saint \"A\", the\nsecond");
  EXPECT_EQ(valuesOf(places.get(), L"share", where(L"\"count\" IS NOT NULL").get()), "0.5 2000");
  ComPtr<ICursor> cursor;
  // A text table cannot be changed, but it may say so when the insertion is asked for or only when
  // rows are deleted.
  EXPECT_TRUE(FAILED(places->Insert(VARIANT_TRUE, cursor.out())) ||
              FAILED(places->DeleteSearchedRows(nullptr)));
}

// A log may grow while it is read; what was written anew is another table.
TEST_F(Folders, ATextTableHasTheRowsThatItsFileHasNow) {
  const auto write = [&](const std::string& text, std::ios::openmode how = std::ios::trunc) {
    std::ofstream(folder.path() / "towns.csv", std::ios::out | how) << text;
  };
  write("name,size\nKleinhausen,1\nGrosshausen,2\n");
  const auto workspace = open(CLSID_TextFileWorkspaceFactory, folder.path().wstring());
  ComPtr<ITable> towns;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<ISelectionSet> selection;
  ASSERT_OK(workspace->OpenTable(L"towns.csv", towns.out()));
  ASSERT_OK(towns->Select(where(L"size = 2").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                          nullptr, selection.out()));
  ASSERT_OK(towns->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  write("Neuhausen,3\n", std::ios::app);
  // The cursor began before the file grew, and must still go on with the second row of old.
  EXPECT_OK(cursor->NextRow(row.out()));
  EXPECT_EQ(valueOf(row.get(), L"name").text(), L"Grosshausen");
  EXPECT_EQ(valuesOf(towns.get(), L"size"), "1 2 3");
  // Rows added at the end do not move those before them, so the selection stays valid.
  EXPECT_OK(selection->Search(nullptr, VARIANT_TRUE, cursor.out()));

  std::string more;  // than is read at once
  // Twelve bytes for each row make 240,000 in all, so the cursor still has to read from the file
  // after it has been written anew.
  for (int i = 0; i < 20'000; ++i) more += "Althausen,4\n";
  write(more, std::ios::app);
  ASSERT_OK(towns->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  write("size,what,name\n10,village,Au\n20,village,Ou\n30,village,Iu\n40,village,Eu\n50,village,Uu\n");
  HRESULT next = S_OK;
  while (next == S_OK) next = cursor->NextRow(row.out());
  // The cursor may still give rows it had already read, but must then fail. Ending as if there
  // were no more rows would hide that the rest is gone, and going on would mix two tables.
  EXPECT_TRUE(FAILED(next));
  // The failure lasts: asking again must not continue somewhere in the new file.
  EXPECT_TRUE(FAILED(cursor->NextRow(row.out())));
  // The table itself goes with the file, though its columns now have another order and there is a
  // new one.
  EXPECT_EQ(valuesOf(towns.get(), L"name"), "Au Ou Iu Eu Uu");
  EXPECT_EQ(valuesOf(towns.get(), L"size", where(L"what = 'village'").get()), "10 20 30 40 50");
  // The selection holds rows of the old file, and the same numbers would now stand for others.
  EXPECT_TRUE(FAILED(selection->Search(nullptr, VARIANT_TRUE, cursor.out())));
}

TEST_F(Folders, RowsThatAnotherProcessHasMovedAreStillTheSame) {
  int ready[2], done[2];
  // One pipe for each direction: the child starts when the parent holds a row, and the parent goes
  // on when the child has changed all of them.
  ASSERT_EQ(pipe(ready) | pipe(done), 0);
  const auto waitFor = [](int from) {
    char byte = 0;
    return ::read(from, &byte, 1) == 1;
  };
  // Forked before the files exist and before the parent opens anything, so the child has nothing
  // of the parent's table.
  const pid_t other = fork();
  if (other == 0) {
    ComPtr<ITable> roads;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    if (!waitFor(ready[0])) _exit(1);
    shapefiles()->OpenTable(L"roads", roads.out());
    roads->Update(nullptr, VARIANT_FALSE, cursor.out());
    while (cursor->NextRow(row.out()) == S_OK) {
      setValue(row.get(), L"Shape", line(1000 + valueOf(row.get(), L"LENGTH").number()));
      cursor->UpdateRow(row.get());
    }
    cursor->Flush();
    if (::write(done[1], "x", 1) != 1) _exit(1);
    // Keeps the child and its open table alive until it is killed, so the parent stores its row
    // while another process still uses the files.
    pause();
  }
  // Made by another program: nothing of ours is in its files yet.
  ASSERT_EQ(
      std::system(("printf 'WKT,LENGTH,LANES\n' > " + folder.path().string() +
                   "/roads.csv; for i in 1 2 3 4 5 6 7 8; "
                   "do printf '\"LINESTRING(0 1,%d 1)\",%d,1\n' $i $i; done >> " +
                   folder.path().string() + "/roads.csv; ogr2ogr -oo AUTODETECT_TYPE=YES " +
                   folder.path().string() + "/roads.shp " + folder.path().string() + "/roads.csv 2>/dev/null")
                      .c_str()),
      0);
  ComPtr<ITable> roads;
  ComPtr<IRow> row;
  ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
  // Taken before the other process changes anything. Row 3 is the fourth, with LENGTH 4, and
  // storing it later must reach that same row.
  ASSERT_OK(roads->GetRow(3, row.out()));
  ASSERT_TRUE(::write(ready[1], "x", 1) == 1 && waitFor(done[0]));
  EXPECT_OK(setValue(row.get(), L"LANES", Variant(7)));
  EXPECT_OK(row->Store());
  EXPECT_EQ(valuesOf(roads.get(), L"LENGTH", where(L"LANES = 7").get()), "4");
  // The eighth line now ends at 1000 + 8. The parent must see what the child wrote, not the extent
  // from when it opened the table.
  EXPECT_EQ(xMax(roads.get()), 1008);
  kill(other, SIGKILL);
  waitpid(other, nullptr, 0);
}

// Replaces a line of two points by one of a thousand, then writes that one three times more. The
// first time needs new room, but afterwards the file must not grow with each writing.
TEST_F(Folders, ShapesThatAreWrittenAgainDoNotMakeTheirFileGrow) {
  insert(createRoads(shapefiles()).get(), L"Main", 7, 1);
  const auto zigzag = create<IPointCollection>(CLSID_Polyline);
  for (int i = 0; i < 1000; ++i) {
    const auto point = create<IPoint>(CLSID_Point);
    point->PutCoords(i, i % 2);
    zigzag->AddPoint(point.get());
  }
  std::uintmax_t size = 0;
  for (int time = 0; time < 4; ++time) {
    ComPtr<ITable> roads;
    ComPtr<IRow> row;
    ASSERT_OK(shapefiles()->OpenTable(L"roads", roads.out()));
    ASSERT_OK(roads->GetRow(0, row.out()));
    ASSERT_OK(setValue(row.get(), L"Shape", Variant(query<IUnknown>(zigzag).get())));
    ASSERT_OK(row->Store());
    // Row and table are let go before the size is taken, so that it is the size the file has when
    // nobody uses it.
    row.reset(), roads.reset();
    if (time == 0) size = std::filesystem::file_size(folder.path() / "roads.shp");
  }
  EXPECT_LE(std::filesystem::file_size(folder.path() / "roads.shp"), size);
}

}  // namespace
}  // namespace qiro
