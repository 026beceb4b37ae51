/*
 * Prepares runs of a tally tool over a grid of partitions and works out from its log what happened
 * in them. SetUp names the workspace and the partitions and turns the sharing settings off; a test
 * then makes the grid, may call shareWith, and starts the run with tally. The other functions read
 * the log afterwards, where each line holds an event, a partition, a process and a time.
 */
#include "tests/toolbase/partition/partitions.h"

#include <cstdlib>
#include <fstream>

#include "platform/os/registry.h"

namespace qiro::test {
namespace {

// Set while the program's statics are initialised, before any test runs. No assertion can be made
// here, so SetUp checks the result.
const bool isToolboxNamed = ::setenv("QIRO_TOOLBOXES", TALLY_TOOLBOX, 1) == 0;

void write(const wchar_t* name, DWORD type, const void* data, std::size_t bytes) {
  HKEY key = nullptr;
  ASSERT_EQ(RegCreateKeyW(HKEY_LOCAL_MACHINE, L"Software\\QIRO\\ZRM", &key), 0);
  EXPECT_EQ(RegSetValueExW(key, name, 0, type, data, static_cast<DWORD>(bytes)), 0);
  RegCloseKey(key);
}

}  // namespace

void Partitions::SetUp() {
  Geodatabase::SetUp();
  ASSERT_TRUE(isToolboxNamed);
  // The settings lie in the registry and not in the fixture, so what an earlier test set would
  // otherwise still hold.
  for (const wchar_t* name : {L"UseService", L"ActLikeService", L"DoNotProcessWhenShared"}) setting(name, 0);
  gp.put(L"workspace", path().c_str());
  gp.put(L"cartographicPartitions", L"parts");
}

void Partitions::setting(const wchar_t* name, std::int32_t value) {
  write(name, REG_DWORD, &value, sizeof value);
}
void Partitions::setting(const wchar_t* name, const std::wstring& value) {
  // The size of a REG_SZ value is in bytes and includes the closing null.
  write(name, REG_SZ, value.c_str(), (value.size() + 1) * sizeof(wchar_t));
}
void Partitions::shareWith(int processes) {
  setting(L"UseService", 1);
  setting(L"JobCount", processes);
  setting(L"JobDir", folder.path().wstring() + L"/jobs");
  std::filesystem::create_directory(folder.path() / "jobs");
}

ComPtr<IFeatureClass> Partitions::createGrid(int side) {
  ComPtr<IFeatureClass> grid;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 6933)});
  EXPECT_OK(features->CreateFeatureClass(L"parts", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", grid.out()));
  for (int i = 0; i < side * side; ++i) {
    // Whole-number division gives the row: with side 3, i = 5 lies at x = 2000, y = 1000.
    // metNeighbours relies on this order.
    const double x = i % side * 1000, y = i / side * 1000;
    addPartition(grid.get(), Shape::envelope({x, y, x + 1000, y + 1000}));
  }
  return grid;
}
void Partitions::addPartition(IFeatureClass* partitions, Shape shape, std::optional<std::int32_t> id) {
  ComPtr<IFeature> row;
  ASSERT_OK(partitions->CreateFeature(row.out()));
  if (id) setValue(row.get(), L"OBJECTID", Variant(*id));
  ASSERT_OK(row->putref_Shape(makeGeometry(std::move(shape)).get()));
  ASSERT_OK(row->Store());
}

HRESULT Partitions::tally(int milliseconds, const wchar_t* trouble, int partition) {
  Variant result;
  return gp.call(L"Tally_partitiontest", {log.c_str(), milliseconds, trouble, partition}, result);
}
void Partitions::openGate() { std::ofstream(std::filesystem::path(log + L".open")); }
std::size_t Partitions::processes() {
  std::set<int> all;
  tallied(&all);
  return all.size();
}
std::string Partitions::messages() {
  Variant text;
  gp.call(L"GetMessages", {}, text);
  return narrow(text.text().view());
}

std::map<int, Partitions::Tallied> Partitions::tallied(std::set<int>* processes) {
  std::map<int, Tallied> result;
  std::ifstream lines(std::filesystem::path{log});
  std::string what;
  int partition = 0, process = 0;
  for (std::int64_t time = 0; lines >> what >> partition >> process >> time;) {
    Tallied& each = result[partition];
    // Any word other than "begin" and "end" counts as out of memory. A log that cannot be opened
    // gives an empty map.
    ++(what == "begin" ? each.begun : what == "end" ? each.done : each.outOfMemory);
    if (processes) processes->insert(process);
  }
  return result;
}

int Partitions::metNeighbours(int side) {
  std::multimap<std::int64_t, std::pair<std::string, int>> events;  // by time
  std::ifstream lines(std::filesystem::path{log});
  std::string what;
  int partition = 0, process = 0, met = 0;
  for (std::int64_t time = 0; lines >> what >> partition >> process >> time;)
    events.emplace(time, std::pair{what, partition - 1});
  std::set<int> inWork;
  for (const auto& [time, event] : events) {
    const int at = event.second;
    // Running out of memory ends the work on a partition just as "end" does.
    if (event.first != "begin") {
      inWork.erase(at);
      continue;
    }
    // Compares column and row, as numbers alone mislead: with side 3, 0 and 4 touch at a corner,
    // while 2 and 3 do not touch. The new partition is inserted afterwards, so that it does not
    // meet itself.
    for (const int other : inWork)
      met += std::abs(at % side - other % side) <= 1 && std::abs(at / side - other / side) <= 1;
    inWork.insert(at);
  }
  return met;
}

}  // namespace qiro::test
