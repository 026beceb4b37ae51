// What it costs to read hosted layers: polygons that a service sends in batches, into a table, against
// ogr2ogr with the same features in a file; and rows read where they lie, against a plain cursor on their
// table.
#include <unistd.h>

#include <cmath>
#include <fstream>
#include <sstream>

#include "benchmarks/places.h"
#include "benchmarks/server.h"
#include "platform/geodatabase/tableview.h"
#include "platform/os/memoryshare.h"
#include "platform/os/utf8.h"
#include "qiro/server/hostedinputlayer.h"

namespace {

using namespace qiro;

// Times two ways to read a hosted layer and prints each as a ratio to a rival. For the download,
// polygons are written as ready replies and as one GeoJSON file; a local server sends the replies
// to the input layer, and ogr2ogr converts the file. For direct reading, a PostGIS table is read
// through a view and through a plain cursor. Both parts work in one temporary folder, which main
// removes at the end.
const int kPolygons = sized(100000, 2000);
const int kRows = sized(1000000, 1000);
constexpr int kCorners = 40;
// Has to equal the maxRecordCount in the layer's description, and kPolygons has to be a multiple
// of it: batches are always filled, so 3,000 polygons would become 4,000 and the check of the row
// count would fail.
constexpr int kBatch = 2000;
constexpr double kMostMemory = 100;  // MB

std::string feature(int id) {
  std::ostringstream text;
  // 17 digits bring a double back unchanged, so both readers get the same coordinates.
  text.precision(17);
  text << R"({"type":"Feature","id":)" << id << R"(,"geometry":{"type":"Polygon","coordinates":[[)";
  // 360 polygons to a row, one degree apart, and rows half a degree apart: id 361 is centred at
  // -178.9, -79.5. With half axes of 0.3 and 0.2 no two overlap.
  const double x = id % 360 - 180 + 0.1, y = id / 360 * 0.5 - 80;
  // Runs one step past the last corner; the remainder takes that step back to angle 0, so the ring
  // closes on exactly the same numbers.
  for (int i = 0; i <= kCorners; ++i) {
    const double angle = -2 * M_PI * (i % kCorners) / kCorners;
    text << (i ? ",[" : "[") << x + 0.3 * std::cos(angle) << "," << y + 0.2 * std::sin(angle) << "]";
  }
  text << R"(]]},"properties":{"id":)" << id << R"(,"name":"polygon )" << id << R"(","size":)" << id * 0.37
       << "}}";
  return text.str();
}

// A service whose replies lie ready in files.
class ReadyService {
 public:
  // All replies are written before the server starts, so making them is not part of the measured
  // time. Returns only once the server has written its `port` file, which layer() reads.
  explicit ReadyService(const std::filesystem::path& folder) : folder_(folder) {
    std::ofstream all(folder / "polygons.geojson");
    all << R"({"type":"FeatureCollection","features":[)";
    std::string ids, batches;
    for (int begin = 1; begin <= kPolygons; begin += kBatch) {
      const std::string file = (folder / ("batch" + std::to_string(begin))).string();
      std::ofstream batch(file);
      batch << R"({"objectIdFieldName":"id","features":[)";
      for (int id = begin; id < begin + kBatch; ++id) {
        const std::string one = feature(id);
        batch << (id > begin ? "," : "") << one;
        all << (id > 1 ? "," : "") << one;
        ids += (id > 1 ? "," : "") + std::to_string(id);
      }
      batch << "]}";
      batches += R"(,{"file":")" + file + R"("})";
    }
    all << "]}";
    std::ofstream(folder / "ids") << R"({"objectIds":[)" << ids << "]}";
    // The quotes are escaped because this JSON becomes the text of a string, `body`, within
    // answers.json.
    const std::string layer =
        R"({\"name\":\"polygons\",\"maxRecordCount\":2000,\"geometryType\":\"qiroGeometryPolygon\",)"
        R"(\"objectIdField\":\"id\",\"spatialReference\":{\"wkid\":4326},\"fields\":[)"
        R"({\"name\":\"id\",\"type\":\"qiroFieldTypeOID\"},{\"name\":\"name\",\"type\":\"qiroFieldTypeString\"},)"
        R"({\"name\":\"size\",\"type\":\"qiroFieldTypeDouble\"}]})";
    // The temporary stream closes at the end of the statement, so the file is complete when the
    // server starts. Under the query address the ids come first, then the batches in the order of
    // their ids.
    std::ofstream(folder / "answers.json")
        << R"({"/server/rest/services/P/FeatureServer/0":[{"body":")" << layer << R"("}],)"
        << R"("/server/rest/services/P/FeatureServer/0/query":[{"file":")" << (folder / "ids").string()
        << R"("})" << batches << "]}";
    program_ =
        ::popen(("exec python3 -B " LOOPBACK_SERVER " " + folder.string() + " 127.0.0.1").c_str(), "w");
    while (!std::filesystem::exists(folder / "port")) run("sleep 0.05");
  }
  // Closes the server's input and waits for it to exit, so the server has to end when its input
  // does.
  ~ReadyService() { ::pclose(program_); }
  std::wstring layer() const {
    std::string port;
    std::ifstream(folder_ / "port") >> port;
    return L"http://127.0.0.1:" + fromUtf8(port) + L"/server/rest/services/P/FeatureServer/0";
  }

 private:
  const std::filesystem::path folder_;
  std::FILE* program_;
};

// The most memory that the process has had since the last question, in MB.
double mostMemory() {
  std::ifstream status("/proc/self/status");
  double kilobytes = 0;
  for (std::string word; status >> word;) {
    if (word == "VmHWM:") status >> kilobytes;
  }
  // Writing 5 sets the peak back to the memory in use now, so the next call sees only what came
  // after this one.
  std::ofstream("/proc/self/clear_refs") << "5";
  return kilobytes / 1024;
}

void download(const std::filesystem::path& folder) {
  const ReadyService service(folder);
  const Place scratch(folder, L"scratch");
  // Called only to reset the peak, which would otherwise include the making of the replies.
  mostMemory();
  const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
  ComPtr<IRecordSet> records;
  std::int32_t rows = 0;
  const double ours = seconds([&] {
    need(layer->Initialize(service.layer().c_str(), nullptr, nullptr), "initialize");
    need(layer->SetScratchWorkspace(scratch.workspace.get()), "scratch");
    need(layer->GetRecordSet(nullptr, records.out()), "download");
  });
  const double memory = mostMemory();
  need(layer->GetRowCount(&rows), "count");
  need(rows == kPolygons ? S_OK : E_FAIL, "all rows");
  const double theirs = seconds([&] {
    run("ogr2ogr " + (folder / "theirs.gpkg").string() + " " + (folder / "polygons.geojson").string());
  });
  std::printf("%d polygons: %.2f s, ogr2ogr %.2f s; %.0f MB\n", kPolygons, ours, theirs, memory);
  std::printf("race hosted_download ratio %.2f goal 0.60\n", ours / theirs);
  std::printf("race hosted_memory ratio %.2f goal 1.00\n", memory / kMostMemory);
}

// Takes name and shape out of each row, so that their conversion counts too. Both the table and
// the view must have them at 1 and 3.
double readAll(ITable& table) {
  return seconds([&] {
    ComPtr<ICursor> rows;
    int count = 0;
    need(table.Search(nullptr, VARIANT_TRUE, rows.out()), "search");
    for (ComPtr<IRow> row; rows->NextRow(row.out()) == S_OK; ++count) {
      Variant name, shape;
      need(row->get_Value(1, name.out()), "name");
      need(row->get_Value(3, shape.out()), "shape");
    }
    need(count == kRows ? S_OK : E_FAIL, "all rows");
  });
}

void readDirectly(const std::filesystem::path& folder) {
  const Server server(folder);
  server.run(
      "CREATE TABLE places (id int PRIMARY KEY, name text, size float8, geom geometry(Point, 4326)); "
      "INSERT INTO places SELECT i, 'place ' || i, i * 0.37, ST_SetSRID(ST_MakePoint(i % 360 - 180, "
      "i / 10000.0), 4326) FROM generate_series(1, " +
      std::to_string(kRows) + ") i; VACUUM ANALYZE places");
  ComPtr<ITable> table;
  need(query<IFeatureWorkspace>(server.open())->OpenTable(L"places", table.out()), "open");
  TableView view;
  view.fields = {{L"id", L""}, {L"name", L"Name"}, {L"size", L""}};
  const auto shown = viewOf(*table, view);
  // The least of three rounds counts, and the two readers take turns, so a passing disturbance is
  // less likely to favour one of them.
  double plain = 1e9, ours = 1e9;
  for (int i = 0; i < 3; ++i)
    plain = std::min(plain, readAll(*table)), ours = std::min(ours, readAll(*shown));
  std::printf("%d rows as the layer shows them: %.2f s, a plain cursor %.2f s\n", kRows, ours, plain);
  std::printf("race hosted_direct ratio %.2f goal 1.10\n", ours / plain);
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / ("hosted" + std::to_string(::getpid()));
  std::filesystem::create_directory(folder);
  limitMemoryShare(16 << 20);  // as on the smallest machine: what a larger one has to spare does not count
  download(folder);
  readDirectly(folder);
  // The service and the database server are locals of the two functions above, so both are gone
  // before their folder is.
  std::filesystem::remove_all(folder);
}
