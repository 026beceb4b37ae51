// One tool on eight cores: the sample tool Zones over 256 partitions, shared out over eight processes,
// against eight bare ones, which do the same geometry work and write it, each into a geodatabase of its own,
// without claiming anything. Then what a run costs that has nothing to do.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/module.h"
#include "platform/os/process.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"

using namespace qiro;

namespace {

// Measures how well work on a square grid of partitions is shared out over processes. main makes
// the data and then, in each round, times the tool Zones_sample with workers and after it the bare
// processes. Those are this same program, started by runBare with the folder as its one argument:
// they draw partition numbers from a counter in a mapped file, compute each zone with zoneIn and
// write it. Between the runs shareWith rewrites the settings file that says how many processes the
// tool may use.
constexpr int kProcesses = 8, kCorners = 40;
const int kSide = sized(16, 2), kLines = sized(10000, 100);
// In metres, the unit of spatial reference 32633: partitions a kilometre wide and zones that reach
// 30 m from a line.
constexpr double kSize = 1000, kDistance = 30;

// OBJECTID comes first and Shape second, which gives the shape index 1 in a row; fill relies on
// that.
ComPtr<IFeatureClass> createClass(IWorkspace* workspace, const wchar_t* name, qiroGeometryType type) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto shapes = create<IGeometryDefEdit>(CLSID_GeometryDef);
  shapes->put_GeometryType(type);
  shapes->putref_SpatialReference(spatialReferenceOf(32633).get());
  for (const auto& [field, kind] :
       {std::pair{L"OBJECTID", qiroFieldTypeOID}, std::pair{L"Shape", qiroFieldTypeGeometry}}) {
    const auto made = create<IFieldEdit>(CLSID_Field);
    made->put_Name(field);
    made->put_Type(kind);
    if (kind == qiroFieldTypeGeometry) made->putref_GeometryDef(query<IGeometryDef>(shapes).get());
    fields->AddField(query<IField>(made).get());
  }
  ComPtr<IFeatureClass> made;
  need(query<IFeatureWorkspace>(workspace)->CreateFeatureClass(
           name, query<IFields>(fields).get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()),
       "a class");
  return made;
}

// Writes count features and asks next(i), from 0 on, for their shapes. Cursor and buffer last for
// one call, which ends with a flush: makeData writes all its lines in one go, while workBare calls
// this for each partition and so writes a zone out before it draws the next number.
template <class Next>
void fill(IFeatureClass* features, int count, Next next) {
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  const auto table = query<ITable>(features);
  need(table->CreateRowBuffer(row.out()), "a row");
  need(table->Insert(VARIANT_TRUE, cursor.out()), "inserting");
  for (int i = 0; i < count; ++i) {
    need(row->put_Value(1, Variant(static_cast<IUnknown*>(makeGeometry(next(i)).get()))), "a shape");
    need(cursor->InsertRow(row.get(), nullptr), "a row");
  }
  need(cursor->Flush(), "writing");
}

// Numbers run along x first. With a side of 16, partition 18 is in column 2 and row 1, so its
// lower corner is at 2000, 1000. i / kSide has to stay a division of integers to give the row.
Shape partition(int i) {
  const double x = i % kSide * kSize, y = i / kSide * kSize;
  return Shape::envelope({x, y, x + kSize, y + kSize});
}

// The class parts holds the grid for the tool, lines holds the work, and nothing stays empty for
// the runs that measure the overhead alone.
void makeData(const std::filesystem::path& folder) {
  const auto geodatabases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  need(geodatabases->Create(folder.wstring().c_str(), L"data", nullptr, 0, nullptr), "a geodatabase");
  need(geodatabases->OpenFromFile((folder / "data.gdb").wstring().c_str(), 0, workspace.out()), "opening");
  fill(createClass(workspace.get(), L"parts", qiroGeometryPolygon).get(), kSide * kSide, partition);
  // The fixed seed keeps the lines alike from run to run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, kSide * kSize), step(-15, 15);
  fill(createClass(workspace.get(), L"lines", qiroGeometryPolyline).get(), kLines, [&](int) {
    Shape line(qiroGeometryPolyline);
    line.parts.push_back({});
    WKSPoint at{place(random), place(random)};
    // The assignment yields the new point, so each corner starts from the one before, at most 15
    // away in x and in y. The random place itself is not stored as a corner.
    for (int i = 0; i < kCorners; ++i) line.xy.push_back(at = at + WKSPoint{step(random), step(random)});
    return line;
  });
  createClass(workspace.get(), L"nothing", qiroGeometryPolyline);
}

// Searches beyond the partition by the buffer distance, because a line outside can still reach in:
// one at x = 1020 lies past partition 0, which ends at 1000, but its zone goes back to 990. The
// merged zones are then cut to the partition, so that neighbours do not both write the same area.
Shape zoneIn(IFeatureClass* lines, const Shape& part) {
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  std::vector<Shape> zones;
  filter->putref_Geometry(makeGeometry(bufferedSharp(part, kDistance, 4)).get());
  filter->put_SpatialRel(qiroSpatialRelIntersects);
  need(lines->Search(filter.get(), VARIANT_TRUE, cursor.out()), "searching");
  while (cursor->NextFeature(feature.out()) == S_OK) {
    ComPtr<IGeometry> shape;
    feature->get_Shape(shape.out());
    zones.push_back(buffered(*shapeOf(shape.get()), kDistance));
  }
  return intersectionOf(unionOfAll(zones), part, 2);
}

// One of the bare processes: takes the next number from a counter that all share.
int workBare(const std::filesystem::path& folder) {
  const int file = ::open((folder / "counter").c_str(), O_RDWR);
  // MAP_SHARED lets the processes see each other's counting; with a private mapping each would
  // count for itself and do the whole grid. The file must already hold the four bytes, which
  // runBare sees to.
  void* const shared = ::mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (shared == MAP_FAILED) return 1;
  std::atomic_ref<int> next(*static_cast<int*>(shared));
  const auto geodatabases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureClass> lines;
  need(geodatabases->OpenFromFile((folder / "data.gdb").wstring().c_str(), 0, workspace.out()), "opening");
  need(query<IFeatureWorkspace>(workspace)->OpenFeatureClass(L"lines", lines.out()), "the lines");
  // The process id keeps the geodatabases of the processes apart. They stay in the folder until
  // main removes it.
  const std::wstring name = L"bare" + std::to_wstring(GetCurrentProcessId());
  ComPtr<IWorkspace> own;
  need(geodatabases->Create(folder.wstring().c_str(), name.c_str(), nullptr, 0, nullptr), "a geodatabase");
  need(geodatabases->OpenFromFile((folder / (name + L".gdb")).wstring().c_str(), 0, own.out()), "opening");
  const auto zones = createClass(own.get(), L"zones", qiroGeometryPolygon);
  // next++ reads and advances the counter in one atomic step, so no partition is done twice or
  // left out. A process stops at its first number past the end: after 256 partitions and eight
  // processes the counter stands at 264.
  for (int i; (i = next++) < kSide * kSide;) {
    fill(zones.get(), 1, [&](int) { return zoneIn(lines.get(), partition(i)); });
  }
  return 0;
}

void runBare(const std::filesystem::path& folder) {
  // Sets the counter back to 0 for each round. The temporary stream closes here, so the bytes are
  // in the file before the first process maps it.
  std::ofstream(folder / "counter").write("\0\0\0\0", 4);
  std::vector<DWORD> processes;
  for (int i = 0; i < kProcesses; ++i)
    processes.push_back(startProcess(modulePath(nullptr), {folder.wstring()}));
  // Waits for the processes in the order of their start, looking once a millisecond. One that has
  // ended meanwhile costs no further wait, so the loop is done soon after the last.
  for (const DWORD process : processes) {
    while (exitCodeOf(process) == STILL_ACTIVE) ::usleep(1000);
    need(exitCodeOf(process) == 0 ? S_OK : E_FAIL, "a bare process");
  }
}

// Replaces the whole file: 8 gives UseService = 1 and JobCount = 8, while 1 turns the service off.
// main points QIRO_CONFIG_HOME to this folder before a tool runs, so that these settings apply and
// not the user's own.
void shareWith(const std::filesystem::path& folder, int processes) {
  std::ofstream(folder / "machine.settings")
      << "[Software\\QIRO\\ZRM]\nUseService = " << (processes > 1) << "\nJobCount = " << processes
      << "\nJobDir = \"" << folder.string() << "\"\n";
}

// A run that fails yields no time: its messages go to the error output and the program ends with
// 1.
double secondsOfTool(const LateBound& gp, const wchar_t* features) {
  return seconds([&] {
    Variant result;
    LateBound tools(gp);
    if (tools.call(L"Zones_sample", {features, L"zones", kDistance}, result) == S_OK) return;
    tools.call(L"GetMessages", {}, result);
    std::fprintf(stderr, "%s\n", toUtf8(result.text().view()).c_str());
    std::exit(1);
  });
}

}  // namespace

int main(int argc, char** argv) {
  // One argument marks a bare process, so this has to come before any data is made.
  if (argc == 2) return workBare(argv[1]);
  std::string name = (std::filesystem::temp_directory_path() / "partitionsXXXXXX").string();
  // mkdtemp writes the letters that it chose over the X's in name itself, which therefore cannot
  // be const.
  const std::filesystem::path folder = ::mkdtemp(name.data());
  ::setenv("QIRO_CONFIG_HOME", folder.c_str(), 1);
  makeData(folder);
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  gp.put(L"workspace", String((folder / "data.gdb").wstring()));
  gp.put(L"cartographicPartitions", L"parts");
  // The runs write to the same output, zones, so each has to be allowed to replace that of the one
  // before.
  gp.put(L"overwriteOutput", true);

  double shared = 1e9, bare = 1e9;  // the best of four: other programs disturb
  for (int round = 0; round < 4; ++round) {
    shareWith(folder, kProcesses);
    shared = std::min(shared, secondsOfTool(gp, L"lines"));
    bare = std::min(bare, seconds([&] { runBare(folder); }));
  }
  // The settings of the last round still hold, so this run has its workers; shareWith has to come
  // between this and the next.
  const double emptyShared = secondsOfTool(gp, L"nothing");
  shareWith(folder, 1);
  const double emptyAlone = secondsOfTool(gp, L"nothing");
  std::printf("%d partitions, %d processes: %.2f s, bare %.2f s\n", kSide * kSide, kProcesses, shared, bare);
  // Spreads the run alone over the partitions: 0.512 s over 256 of them is 2.0 ms each.
  std::printf("with nothing to do: %.2f s with workers, %.2f s alone, %.1f ms a partition\n", emptyShared,
              emptyAlone, 1000 * emptyAlone / (kSide * kSide));
  std::printf("race partitions ratio %.2f goal 1.11\n", shared / bare);
  std::filesystem::remove_all(folder);
}
