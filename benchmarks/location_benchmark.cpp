// Selects a million points that lie in 50 000 polygons, and compares with a plain program that reads the same
// file and uses GEOS's prepared polygons over its STR tree, and with what SpatiaLite needs for the same
// question with the file's spatial index. Each works on one thread: processor time is compared, which other
// programs on the machine disturb little.
#include <geos_c.h>
#include <sqlite3.h>
#include <sys/resource.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <random>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/variantvalue.h"
#include "qiro/overlay/selectbylocation.h"

using namespace qiro;

namespace {

// Builds a geodatabase of random points and polygons and measures three ways to find the points
// that lie in a polygon. Started without arguments or with a number of points, main creates the
// data and then starts this same program again with two arguments, a way and a folder. Such a run
// goes to runWay, which prints its processor time and count for runAlone to read back. SpatiaLite
// runs as a command of its own and is charged through the resource usage of child processes. The
// counts are printed side by side, so a disagreement shows.
constexpr int kCorners = 50;

ComPtr<IFeatureClass> createClass(IWorkspace* workspace, const wchar_t* name, qiroGeometryType type) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto add = [&](const wchar_t* field, qiroFieldType kind) {
    const auto made = create<IFieldEdit>(CLSID_Field);
    made->put_Name(field);
    made->put_Type(kind);
    // Only the geometry field needs a definition. Its spatial reference is the one that byLocation
    // passes to the selection.
    if (kind == qiroFieldTypeGeometry) {
      const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
      definition->put_GeometryType(type);
      definition->putref_SpatialReference(spatialReferenceOf(32633).get());
      made->putref_GeometryDef(query<IGeometryDef>(definition).get());
    }
    fields->AddField(query<IField>(made).get());
  };
  add(L"OBJECTID", qiroFieldTypeOID);
  add(L"Shape", qiroFieldTypeGeometry);
  ComPtr<IFeatureClass> made;
  need(query<IFeatureWorkspace>(ComPtr<IWorkspace>(workspace))
           ->CreateFeatureClass(name, query<IFields>(fields).get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                L"", made.out()),
       "create class");
  return made;
}

// Places anywhere in a square of 500 km; polygons cover about half of it.
void fill(IFeatureClass& features, int count, double radius) {
  // The count is the seed, so equal sizes give equal data on every run, while points and polygons,
  // whose counts differ, do not share a sequence.
  std::mt19937 random(static_cast<unsigned>(count));
  std::uniform_real_distribution<double> part(0, 500'000);
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeatureBuffer> buffer;
  need(features.Insert(VARIANT_TRUE, cursor.out()), "insert cursor");
  need(features.CreateFeatureBuffer(buffer.out()), "buffer");
  for (int i = 0; i < count; ++i) {
    const double x = 200'000 + part(random), y = 5'000'000 + part(random);
    Shape shape = Shape::point(x, y);
    // A radius of 0 keeps the point; anything larger replaces it with a polygon around the same
    // place.
    if (radius > 0) {
      shape = Shape(qiroGeometryPolygon);
      shape.beginPart();
      // One step more than there are corners closes the ring. The remainder makes k = 50 use the
      // angle of k = 0, so the last corner equals the first exactly, without the rounding error of
      // a full turn.
      for (int k = 0; k <= kCorners; ++k) {
        // The negative angle runs the ring clockwise. The reach swings between 0.8 and 1.2 of the
        // radius, five times around, so the polygon is not convex.
        const double angle = -2 * M_PI * (k % kCorners) / kCorners,
                     reach = radius * (1 + 0.2 * std::sin(5 * angle));
        shape.add({x + reach * std::cos(angle), y + reach * std::sin(angle)});
      }
    }
    // The one buffer serves every row; each shape replaces the one before.
    need(buffer->putref_Shape(makeGeometry(std::move(shape)).get()), "shape");
    need(cursor->InsertFeature(buffer.get(), nullptr), "insert");
  }
  // Rows may still be waiting in the insert cursor, and a failure to write them would surface
  // here.
  need(cursor->Flush(), "flush");
}

std::int32_t byLocation(const ComPtr<IFeatureClass>& points, const ComPtr<IFeatureClass>& polygons) {
  const auto layerOf = [](const ComPtr<IFeatureClass>& features) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    need(layer->putref_FeatureClass(features.get()), "layer");
    return query<ILayer>(layer);
  };
  ComPtr<ISelectionSet> found;
  std::int32_t count = 0;
  need(GP_SBL::SelectByLocation().SelectFeaturesFromLayer(
           layerOf(points).get(), layerOf(polygons).get(), false, 0, qiroSelectionResultNew, 0,
           spatialReferenceOf(32633).get(), found.out(), nullptr, nullptr),
       "select");
  need(found->get_Count(&count), "count");
  return count;
}

// The geometries of a table; the blob's header says how long it is.
template <class Use>
void readShapes(const std::string& file, const char* table, GEOSContextHandle_t engine, Use use) {
  sqlite3* database = nullptr;
  sqlite3_stmt* rows = nullptr;
  sqlite3_open(file.c_str(), &database);
  sqlite3_prepare_v2(database, (std::string("SELECT OBJECTID, Shape FROM ") + table).c_str(), -1, &rows,
                     nullptr);
  GEOSWKBReader* const reader = GEOSWKBReader_create_r(engine);
  constexpr std::size_t boxSizes[] = {0, 32, 48, 48, 64};
  while (sqlite3_step(rows) == SQLITE_ROW) {
    const auto* const blob = static_cast<const unsigned char*>(sqlite3_column_blob(rows, 1));
    // A GeoPackage blob starts with 8 bytes, then an optional box whose kind stands in bits 1 to 3
    // of the flags byte. Flags of 3 give kind 1, so the header takes 8 + 32 = 40 bytes and WKB
    // follows. The table covers kinds 0 to 4 only.
    const std::size_t header = 8 + boxSizes[blob[3] >> 1 & 7];
    // The callback takes ownership of the geometry: the one for points destroys it, the one for
    // polygons keeps it for the tree.
    use(sqlite3_column_int(rows, 0),
        GEOSWKBReader_read_r(engine, reader, blob + header,
                             static_cast<std::size_t>(sqlite3_column_bytes(rows, 1)) - header));
  }
  GEOSWKBReader_destroy_r(engine, reader);
  sqlite3_finalize(rows);
  sqlite3_close(database);
}

std::int32_t byPlainProgram(const std::string& file) {
  const GEOSContextHandle_t engine = GEOS_init_r();
  GEOSSTRtree* const tree = GEOSSTRtree_create_r(engine, 10);
  // All polygons go in before the first query, since an STR tree is built then and takes no more
  // items. The tree stores the prepared form, which refers to the polygon, so the polygon must
  // stay alive as well.
  readShapes(file, "polygons", engine, [&](int, GEOSGeometry* polygon) {
    GEOSSTRtree_insert_r(engine, tree, polygon,
                         const_cast<GEOSPreparedGeometry*>(GEOSPrepare_r(engine, polygon)));
  });
  struct Search {
    GEOSContextHandle_t engine;
    const GEOSGeometry* point;
    bool found;
  };
  std::vector<int> ids;
  readShapes(file, "points", engine, [&](int id, GEOSGeometry* point) {
    Search search{engine, point, false};
    // The tree finds polygons by box only, so each needs the exact test. A query cannot be stopped
    // early; once one polygon matches, the flag skips the costly test for the rest. The lambda
    // captures nothing, because GEOS wants a plain function pointer, and gets its state through
    // data.
    const auto test = [](void* polygon, void* data) {
      auto& asked = *static_cast<Search*>(data);
      if (!asked.found)
        asked.found =
            GEOSPreparedIntersects_r(asked.engine, static_cast<GEOSPreparedGeometry*>(polygon), asked.point);
    };
    GEOSSTRtree_query_r(engine, tree, point, test, &search);
    if (search.found) ids.push_back(id);
    GEOSGeom_destroy_r(engine, point);
  });
  return static_cast<std::int32_t>(ids.size());  // the process ends soon: nothing is freed
}

std::int32_t bySpatialite(const std::string& file) {
  // SQLite does not reorder a CROSS JOIN, so polygons form the outer loop and the index of the
  // points is searched with each one's box. DISTINCT counts a point once even where polygons
  // overlap.
  const std::string command =
      "spatialite -silent '" + file +
      "' \"SELECT count(DISTINCT r.id) FROM rtree_polygons_Shape q "
      "CROSS JOIN polygons a ON a.OBJECTID = q.id CROSS JOIN rtree_points_Shape r ON r.minx <= q.maxx "
      "AND r.maxx >= q.minx AND r.miny <= q.maxy AND r.maxy >= q.miny "
      "CROSS JOIN points p ON p.OBJECTID = r.id WHERE ST_Intersects(CastAutomagic(a.Shape), "
      "CastAutomagic(p.Shape))\"";
  std::FILE* const pipe = popen(command.c_str(), "r");
  // -1 stands for no answer, whether the command did not start or printed no number.
  int count = -1;
  if (pipe && std::fscanf(pipe, "%d", &count) != 1) count = -1;
  if (pipe) pclose(pipe);
  return count;
}

// User and system time together. For RUSAGE_CHILDREN the system counts only children that have
// ended and been waited for, so a pipe must be closed before the second reading.
double processorTime(int whose) {
  rusage used{};
  getrusage(whose, &used);
  const auto secondsOf = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
  return secondsOf(used.ru_utime) + secondsOf(used.ru_stime);
}

// Each way runs in a process of its own: memory that one has warmed up would help the next.
struct Result {
  double time = 0;
  int count = -1;
};
Result runAlone(const char* program, const char* way, const std::string& folder) {
  Result result;
  const std::string command = std::string(program) + " " + way + " " + folder;
  std::FILE* const pipe = popen(command.c_str(), "r");
  // The format must match what runWay prints: seconds, then the count.
  if (!pipe || std::fscanf(pipe, "%lf %d", &result.time, &result.count) != 2) need(E_FAIL, way);
  pclose(pipe);
  return result;
}

void takeBetter(Result& best, const Result& next) {
  // A count below 0 marks a result not yet filled; without that test the initial time of 0 could
  // never be beaten.
  if (best.count < 0 || next.time < best.time) best = next;
}

ComPtr<IWorkspace> openWorkspace(const std::filesystem::path& folder) {
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  need(factory->OpenFromFile((folder.wstring() + L"/city.gdb").c_str(), 0, workspace.out()), "open");
  return workspace;
}

int runWay(const std::string& way, const std::filesystem::path& folder) {
  const std::string file = (folder / "city.gdb" / "geodatabase.gpkg").string();
  int count = 0;
  // Opening the data counts for both ways; the start of the process does not.
  const double before = processorTime(RUSAGE_SELF);
  if (way == "plain") {
    count = byPlainProgram(file);
  } else {
    ComPtr<IFeatureClass> points, polygons;
    const auto workspace = query<IFeatureWorkspace>(openWorkspace(folder));
    need(workspace->OpenFeatureClass(L"points", points.out()), "points");
    need(workspace->OpenFeatureClass(L"polygons", polygons.out()), "polygons");
    count = byLocation(points, polygons);
  }
  return std::printf("%f %d\n", processorTime(RUSAGE_SELF) - before, count), 0;
}

}  // namespace

int main(int arguments, char** values) {
  // Two arguments mark a run started by runAlone, which must not create data of its own.
  if (arguments == 3) return runWay(values[1], values[2]);
  const int points = arguments > 1 ? std::atoi(values[1]) : sized(1'000'000, 2'000);
  const auto folder =
      std::filesystem::temp_directory_path() / ("location" + std::to_string(std::random_device()()));
  std::filesystem::create_directory(folder);
  need(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
           ->Create(folder.wstring().c_str(), L"city", nullptr, 0, nullptr),
       "create");
  {
    const auto workspace = openWorkspace(folder);
    fill(*createClass(workspace.get(), L"points", qiroGeometryPoint), points, 0);
    // The radius grows as the number of polygons shrinks, keeping their summed area the same. A
    // million points give 50,000 polygons of radius 900, about 0.52 of the square; 2,000 give 100
    // of radius 20,125 and the same share.
    fill(*createClass(workspace.get(), L"polygons", qiroGeometryPolygon), points / 20,
         900 * std::sqrt(1e6 / points));
  }
  Result ours, plain;
  for (int round = 0; round < 3;
       ++round) {  // the best of three: others take their share of the memory's speed
    // The two ways alternate, so a slow spell of the machine is likely to touch both.
    takeBetter(ours, runAlone(values[0], "ours", folder.string()));
    takeBetter(plain, runAlone(values[0], "plain", folder.string()));
  }
  Result spatialite;
  // The runs above are children too, so their time is taken off; SpatiaLite runs once only.
  const double before = processorTime(RUSAGE_CHILDREN);
  spatialite.count = bySpatialite((folder / "city.gdb" / "geodatabase.gpkg").string());
  spatialite.time = processorTime(RUSAGE_CHILDREN) - before;
  std::printf(
      "%d points in %d polygons: %.2f s, a plain program %.2f s, SpatiaLite %.2f s (%d, %d, %d found)\n",
      points, points / 20, ours.time, plain.time, spatialite.time, ours.count, plain.count, spatialite.count);
  std::printf("race location_plain ratio %.2f goal 1.20\n", ours.time / plain.time);
  std::printf("race location_spatialite ratio %.2f goal 0.50\n", ours.time / spatialite.time);
  std::filesystem::remove_all(folder);
}
