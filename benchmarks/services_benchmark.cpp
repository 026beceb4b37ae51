// What services cost beside the data itself.
#include <unistd.h>

#include <algorithm>
#include <string>

#include "benchmarks/places.h"
#include "platform/carto/layer.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/json/json.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "qiro/server/layerfiles.h"
#include "qiro/server/recordsets.h"

namespace {

using namespace qiro;

// Points with six attributes, as the value by which services give them to their clients.
class SentPoints {
 public:
  // The folder is named after the process alone, so two of these must not live at once: the second
  // would delete the files of the first. An old folder left under the same number is cleared away
  // first.
  explicit SentPoints(int count)
      : folder_(std::filesystem::temp_directory_path() / ("services" + std::to_string(getpid()))) {
    std::filesystem::remove_all(folder_);
    std::filesystem::create_directories(folder_);
    // Closed again at the end of the constructor; its files stay in the folder, where byOgr finds
    // them as source.gdb.
    const Place place(folder_, L"source");
    fill(*place.createClass(L"cities", qiroGeometryPoint), count, false);
    need(GPServerUtil::LoadRecordSet(valueOf(place.path + L"/cities").get(), nullptr, value_.out()), "load");
  }
  ~SentPoints() { std::filesystem::remove_all(folder_); }
  // A copy would name the same folder, and whichever went first would delete it for both.
  SentPoints(const SentPoints&) = delete;
  SentPoints& operator=(const SentPoints&) = delete;

  IGPValue* value() const { return value_.get(); }
  std::string file(const char* name) const { return (folder_ / name).string(); }
  // Changes into the folder first, so commands can use short relative names. The time includes
  // starting the shell and the programs.
  double byOgr(const std::string& command) const {
    const std::string line = "cd " + folder_.string() + " && " + command + " >/dev/null 2>&1";
    return seconds([&] { need(std::system(line.c_str()) == 0 ? S_OK : E_FAIL, command.c_str()); });
  }

 private:
  std::filesystem::path folder_;
  ComPtr<IGPValue> value_;
};

// A result as a file for viewers of maps.
void makeKmz() {
  const int count = sized(135000, 1000);
  const SentPoints points(count);
  ComPtr<ILayer> layer;
  ComPtr<IGPValue> file;
  const double ours = seconds([&] {
    // Making the layer counts towards our time, since the export needs a layer and the value is
    // only a set of records.
    need(GPServerUtil::CreateLayerFromRecordSet(query<IGPFeatureRecordSetLayer>(points.value()).get(),
                                                layer.out()),
         "layer");
    need(GPServerUtil::LayerToKML(layer.get(), nullptr, String(fromUtf8(points.file("cities.kmz"))),
                                  file.out()),
         "kmz");
  });
  // A KMZ is a zipped KML, so zip belongs to their time. The && makes a failure of either program
  // count as a failure of the whole command.
  const double theirs =
      points.byOgr("ogr2ogr -f KML doc.kml source.gdb/geodatabase.gpkg cities && zip -q doc.kmz doc.kml");
  std::printf("%d points as KMZ: %.2f s, ogr2ogr and zip %.2f s\n", count, ours, theirs);
  std::printf("race services_kmz ratio %.2f goal 0.40\n", ours / theirs);
}

void projectRecords() {
  const int count = sized(1000000, 1000);
  const SentPoints points(count);
  const double ours = seconds([&] {
    need(GPServerUtil::ProjectRecordSet(query<IGPRecordSet>(points.value()).get(),
                                        spatialReferenceOf(3857).get(), VARIANT_FALSE),
         "project");
  });
  // Starts from the same points in the geodatabase's file and writes a new one, reading and
  // writing included in the time.
  const double theirs =
      points.byOgr("ogr2ogr -t_srs EPSG:3857 projected.gpkg source.gdb/geodatabase.gpkg cities");
  std::printf("%d points projected: %.2f s, ogr2ogr %.2f s\n", count, ours, theirs);
  std::printf("race services_project ratio %.2f goal 0.20\n", ours / theirs);
}

// An object with many members, each found by its name.
void readJson() {
  constexpr int kMembers = 100000;
  // Seconds that count as a ratio of 1: a best time of 0.05 s gives 0.50.
  constexpr double kMost = 0.1;
  std::string text = "{";
  // 7919 shares no factor with 100000, so each number from 0 to 99999 comes exactly once, but out
  // of order: 0, 7919, 15838 and so on. The largest product is about 792 million and fits an int.
  for (int i = 0; i < kMembers; ++i)
    text += (i ? ",\"member" : "\"member") + std::to_string(i * 7919 % kMembers) + "\":" + std::to_string(i);
  text += "}";
  // Higher than any real time, so the first run replaces it. The best of five is kept, as the one
  // least disturbed by other work.
  double best = 1e9;
  for (int i = 0; i < 5; ++i) {
    best =
        std::min(best, seconds([&] {
                   const auto object = qiro::parseJson(text);
                   // Among the scrambled names this one occurs exactly once. Parsing and one
                   // search by name are measured together, and a member that is not found counts
                   // as a failure.
                   need(qiro::hasMember(object.get(), L"member99999") ? qiro::S_OK : qiro::E_FAIL, "reading");
                 }));
  }
  std::printf("%d members of a JSON object in %.3f s\n", kMembers, best);
  std::printf("race services_json ratio %.2f goal 1.00\n", best / kMost);
}

}  // namespace

// Each of the two that use SentPoints drops its folder before it returns, so the next can use the
// same name.
int main() {
  readJson();
  makeKmz();
  projectRecords();
}
