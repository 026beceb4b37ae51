// Joins a million rows to 100,000 of another table and compares with SQLite's own LEFT JOIN, opens a document
// with 1,000 layers, and packs a map and compares with copying its data alone.
#include <sys/resource.h>

#include <algorithm>

#include "benchmarks/places.h"
#include "platform/carto/joins.h"
#include "platform/carto/map.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/joinedtable.h"
#include "qiro/consolidation/consolidateprojectclass.h"

using namespace qiro;

namespace {

namespace fs = std::filesystem;

// Races three map operations against a yardstick: reading a joined table against SQLite's LEFT
// JOIN, opening a document of many layers against a fixed time, and packing a map against copying
// its table. main fills one geodatabase with places and partners, and the three races use it in
// turn. Each figure is the best of several rounds, and the ratios are printed beside their goals
// without being enforced. Memory is read as the highest use so far, in megabytes, from a value
// that Linux gives in kilobytes.
long peakInMegabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss / 1024;
}

ComPtr<IRelationshipClass> byNumber(ITable* partner, ITable* host) {
  ComPtr<IRelationshipClass> relationship;
  // The partner is the origin and the host the destination, matched on NUM in both: one partner
  // row may serve many host rows.
  need(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
           ->OpenRelationshipClass(L"r", query<IObjectClass>(partner).get(), L"NUM",
                                   query<IObjectClass>(host).get(), L"NUM", L"", L"",
                                   qiroRelCardinalityOneToMany, relationship.out()),
       "relationship");
  return relationship;
}

void readAll(ITable& table, const wchar_t* field) {
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  std::int32_t index = -1;
  need(table.Search(nullptr, VARIANT_TRUE, rows.out()), "search");
  need(rows->FindField(field, &index), "field");
  while (rows->NextRow(row.out()) == S_OK) {
    Variant value;
    // Fetching the value makes the joined table deliver the partner's field, as the SQL query does
    // for its own.
    need(row->get_Value(index, value.out()), "value");
  }
}

void raceJoins(const Place& place, const ComPtr<ITable>& rows, const ComPtr<ITable>& partners) {
  ComPtr<ITable> joined;
  need(joinTables(rows.get(), byNumber(partners.get(), rows.get()).get(), qiroLeftOuterJoin, joined.out()),
       "join");
  const std::string file = fs::path(place.path + L"/geodatabase.gpkg").string();
  const std::string ask = "sqlite3 '" + file +
                          "' 'SELECT p.NAME FROM places r LEFT JOIN partners p ON p.NUM = r.NUM' > /dev/null";
  double ours = 1e9, theirs = 1e9;
  // The peak never falls, so the difference printed below is only what the join adds beyond all
  // earlier use; work that fits under the old peak shows as 0.
  const long before = peakInMegabytes();
  for (int i = 0; i < 3; ++i) {
    ours = std::min(ours, seconds([&] { readAll(*joined, L"partners.NAME"); }));
    // A status of 0 equals S_OK, so need also serves for a command. The time includes starting
    // sqlite3 and writing its output.
    theirs = std::min(theirs, seconds([&] { need(std::system(ask.c_str()), "sqlite3"); }));
  }
  std::printf("a million rows joined to 100,000: LEFT JOIN %.2f s, a joined table %.2f s and %ld MB more\n",
              theirs, ours, peakInMegabytes() - before);
  std::printf("race maps_join ratio %.2f goal 0.50\n", ours / theirs);
}

ComPtr<ILayer> layerOf(const ComPtr<ITable>& table) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  need(layer->putref_FeatureClass(query<IFeatureClass>(table).get()), "layer");
  return query<ILayer>(layer);
}
void writeMap(const fs::path& path, const ComPtr<ILayer>& layer, int copies) {
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  need(document->New(path.wstring().c_str()), "new");
  need(document->get_Map(0, map.out()), "map");
  // Each entry is a clone, so the map holds separate layers over the same table.
  for (int i = 0; i < copies; ++i) need(map->AddLayer(cloneOf(layer).get()), "add");
  need(document->Save(VARIANT_TRUE, VARIANT_FALSE), "save");
}

void timeOpening(const fs::path& folder, const ComPtr<ITable>& table) {
  writeMap(folder / "many.mxd", layerOf(table), sized(1000, 10));
  double best = 1e9;
  for (int i = 0; i < 5; ++i)
    best = std::min(
        best, seconds([&] {
          // A new document object each round, so none finds its layers already loaded in the
          // object.
          need(create<IMapDocument>(CLSID_MapDocument)->Open((folder / "many.mxd").wstring().c_str(), L""),
               "open");
        }));
  std::printf("a document with 1,000 layers opens in %.0f ms\n", best * 1000);
  // The yardstick is 50 ms: a best time of 60 ms gives a ratio of 1.20.
  std::printf("race maps_open ratio %.2f goal 1.00\n", best / 0.050);
}

void racePacking(const fs::path& folder, const ComPtr<ITable>& table) {
  writeMap(folder / "town.mxd", layerOf(table), 1);
  double packing = 1e9, copying = 1e9;
  for (int i = 0; i < 3; ++i) {
    const fs::path package = folder / "package";
    // Made and removed outside the measured time, so each round packs into an empty folder.
    fs::create_directory(package);
    packing =
        std::min(packing, seconds([&] {
                   // The session is created and destroyed inside the measured work, so whatever it
                   // does at its end counts too.
                   ConsolidateProjectClass session;
                   need(session.ConsolidateMap((folder / "town.mxd").wstring().c_str(), true, true,
                                               package.wstring().c_str(), nullptr, false, false, false, false,
                                               false, false, false, L"", nullptr, nullptr, nullptr),
                        "pack");
                 }));
    fs::remove_all(package);
    copying = std::min(copying, seconds([&] {
                         // Creating the target geodatabase is part of the copying time. It is
                         // removed after each round, so the next starts afresh.
                         const Place target(folder, L"copy");
                         copyTable(*table, L"places", *target.workspace);
                       }));
    fs::remove_all(folder / "copy.gdb");
  }
  std::printf("a map of a million places: packed %.2f s, its data copied %.2f s\n", packing, copying);
  std::printf("race maps_pack ratio %.2f goal 1.10\n", packing / copying);
}

}  // namespace

int main() {
  const fs::path folder = fs::temp_directory_path() / ("qiromaps" + std::to_string(getpid()));
  fs::create_directory(folder);
  {
    // The inner block lets go of the geodatabase before the folder is removed.
    const Place place(folder, L"data");
    const auto rows = place.createClass(L"places", qiroGeometryPoint);
    const auto partners = place.createClass(L"partners", qiroGeometryPoint);
    fill(*rows, sized(1'000'000, 1'000), false);
    fill(*partners, sized(100'000, 100), false);
    // Scatters the numbers so that neighbouring rows ask for distant partners: 1 becomes 7919, and
    // 13 becomes 102947 and so 2947. 7919 shares no factor with 100000, so numbers with different
    // remainders keep them different. Only places changes, and this must run after the fill and
    // before the join is read.
    need(place.workspace->ExecuteSQL(L"UPDATE places SET NUM = NUM * 7919 % 100000"),
         "numbers");  // all match
    raceJoins(place, rows, partners);
    // Opening uses the smaller table, packing the large one, whose data is what gets copied.
    timeOpening(folder, partners);
    racePacking(folder, rows);
  }
  fs::remove_all(folder);
}
