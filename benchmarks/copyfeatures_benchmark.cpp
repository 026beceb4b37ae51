// Copies a million points with six attributes, and half a million polygons of fifty vertices, from one
// geodatabase into a new feature class of another through the whole copy engine, and compares with what
// SQLite needs for the same by itself: INSERT … SELECT of the rows, then of the spatial index. Prints
// the times and their ratios; below 1 we are faster. Beside it stands what a bare loop needs that reads each
// row from SQLite and hands it back to it, without any spatial index: no copy that goes row by row can be
// faster. Then the same with a projection, beside what projecting the bare coordinates takes.
#include <sqlite3.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "benchmarks/places.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/gp/environment.h"
#include "platform/gp/geoprocessor.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/copyfeatures.h"

using namespace qiro;

namespace {

void run(sqlite3* database, const std::string& sql) {
  need(sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr), sql.c_str());
}

double rowsAlone(const Place& source, const std::filesystem::path& target, const std::string& name) {
  sqlite3 *from = nullptr, *to = nullptr;
  sqlite3_stmt *read = nullptr, *write = nullptr;
  need(sqlite3_open((std::filesystem::path(source.path) / "geodatabase.gpkg").c_str(), &from), "open");
  need(sqlite3_open(target.c_str(), &to), "open");
  need(sqlite3_prepare_v2(from, ("SELECT * FROM " + name).c_str(), -1, &read, nullptr), "read");
  run(to, "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -8192");
  run(to, "CREATE TABLE copy (id INTEGER PRIMARY KEY AUTOINCREMENT, a, b, c, d, e, f, g)");
  need(sqlite3_prepare_v2(to, "INSERT INTO copy VALUES (?, ?, ?, ?, ?, ?, ?, ?)", -1, &write, nullptr),
       "write");
  const double time = seconds([&] {
    run(to, "BEGIN");
    while (sqlite3_step(read) == SQLITE_ROW) {
      for (int i = 0; i < 8; ++i) sqlite3_bind_value(write, i + 1, sqlite3_column_value(read, i));
      sqlite3_step(write);
      need(sqlite3_reset(write), "insert");
    }
    run(to, "COMMIT");
  });
  sqlite3_finalize(read), sqlite3_finalize(write);
  sqlite3_close(from), sqlite3_close(to);
  return time;
}

double projectingAlone(int rows, bool polygons) {
  const auto from = CoordinateSystem::fromCode(4326), to = CoordinateSystem::fromCode(3857);
  Shape shape = polygons ? ringAround(10, 50) : Shape::point(10, 50);
  return seconds([&] {
    for (int i = 0; i < rows; ++i) {
      Shape copy = shape;
      transformed(copy, *from, *to);
    }
  });
}

void compare(const std::filesystem::path& folder, const wchar_t* name, int rows, bool polygons) {
  const qiroGeometryType type = polygons ? qiroGeometryPolygon : qiroGeometryPoint;
  const Place source(folder, (std::wstring(name) + L"1").c_str()),
      ours(folder, (std::wstring(name) + L"2").c_str()), plain(folder, (std::wstring(name) + L"3").c_str());
  fill(*source.createClass(name, type), rows, polygons);
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  const std::wstring from = source.path + L"/" + name, to = ours.path + L"/" + name;
  const double engine = seconds([&] { copyByEngine(from, to, environments.get()); });
  const double sqlite = bySqlite(source, plain, name, type);
  const double rowByRow = rowsAlone(source, folder / "rows.sqlite", std::filesystem::path(name).string());

  ComPtr<IGPEnvironment> system;
  need(environments->FindEnvironment(L"outputCoordinateSystem", system.out()), "setting");
  need(environments->SetEnvironmentValue(system.get(), Variant(L"3857")), "setting");
  const double projected = seconds([&] { copyByEngine(from, to + L"_3857", environments.get()); });
  const double bare = projectingAlone(rows, polygons);
  std::printf(
      "%d %ls\n  engine          %6.2f s\n  INSERT … SELECT %6.2f s\n  ratio           %6.2f\n"
      "  rows alone      %6.2f s\n"
      "  with projection %6.2f s, %.2f s more; the coordinates alone take %.2f s\n",
      rows, name, engine, sqlite, engine / sqlite, rowByRow, projected, projected - engine, bare);
  std::filesystem::remove(folder / "rows.sqlite");
  std::printf("race copy_%ls ratio %.2f goal %.2f\n", name, engine / sqlite, polygons ? 0.5 : 0.25);
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(1'000'000, 1'000);
  const auto folder = std::filesystem::temp_directory_path() / ("copyfeatures" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  compare(folder, L"points", rows, false);
  compare(folder, L"polygons", rows / 2, true);
  std::filesystem::remove_all(folder);
}
