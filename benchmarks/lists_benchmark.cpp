// What a script waits for lists of much data: 1000 feature classes, 10,000 tables and 10,000 shapefiles, in
// its own process and behind a host; and ten lists in a row.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "benchmarks/measure.h"
#include "framework/scripting/scripthost.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "qiro/support/latebound.h"

using namespace qiro;

namespace {

// Measures how long the scripting object takes to list the contents of large workspaces. main
// builds two GeoPackages and a folder of stub shapefiles, then calls measure twice: first in this
// process, then with a ScriptServer running and the environment set for it. Each list is walked
// name by name and its length checked, so a wrong count ends the program instead of giving a time.
const int kClasses = sized(1000, 10), kTables = sized(10000, 10);

struct Case {
  const char* name;
  const wchar_t* workspace;
  const wchar_t* member;
  int expected;
};

// Gives i the values 0 to count - 1: for 10 the condition is i < 9, so the last row made is 9. The
// first row comes without a test, so a count of 0 would still give one.
std::string numbers(int count) {
  return "WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < " +
         std::to_string(count - 1) + ") ";
}

double secondsFor(LateBound& gp, const Case& each, int times) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < times; ++i) {
    Variant list, name;
    int count = 0;
    need(gp.call(each.member, {}, list), toUtf8(gp.thrown().view()).c_str());
    // An empty name ends the list just as a result other than S_OK does.
    for (LateBound names(list); names.call(L"Next", {}, name) == S_OK && !name.text().IsEmpty();) ++count;
    need(count == each.expected ? S_OK : E_FAIL, each.name);
  }
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void measure(const char* where, double limit, const std::filesystem::path& folder) {
  const Case cases[] = {{"features", L"features.gpkg", L"ListFeatureClasses", kClasses},
                        {"tables", L"tables.gpkg", L"ListTables", kTables},
                        {"shapefiles", L"shapes", L"ListFeatureClasses", kTables}};
  // Made anew on each call, so the second one is created after main has set the environment.
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  for (const Case& each : cases) {
    gp.put(L"workspace", Variant(String(fromUtf8(folder.string())) + L"/" + each.workspace));
    // The single list runs first and so bears any cost of a first access; the other figure is the
    // total of ten lists, not their mean. The limit is only printed, never enforced.
    const double once = secondsFor(gp, each, 1), ten = secondsFor(gp, each, 10);
    std::printf("%s, %s: %.3f s (at most %.1f), ten in a row %.3f s\n", where, each.name, once, limit, ten);
  }
}

}  // namespace

int main() {
  const auto folder = std::filesystem::temp_directory_path() / ("qiro-lists-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder / "shapes");
  // The query prints SQL instead of running it. Doubled quotes become single ones in the output,
  // so i = 0 yields a table f0 and the value 'f0' in the inserts that register it.
  const std::string features =
      numbers(kClasses) +
      "SELECT 'CREATE TABLE f' || i || ' (fid INTEGER PRIMARY KEY, geom BLOB); INSERT INTO gpkg_contents "
      "(table_name, data_type, srs_id) VALUES (''f' || i || ''', ''features'', 4326); INSERT INTO "
      "gpkg_geometry_columns VALUES (''f' || i || ''', ''geom'', ''POINT'', 4326, 0, 0);' FROM n";
  const std::string tables =
      numbers(kTables) + "SELECT 'CREATE TABLE t' || i || ' (id INTEGER PRIMARY KEY);' FROM n";
  const auto factory = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  const auto make = [&](const char* file, const std::string& statements) {
    // The factory comes first, because the statements for features insert into gpkg_ tables that
    // must already exist.
    factory->Create(fromUtf8(folder.string()).c_str(), fromUtf8(file).c_str(), nullptr, 0, nullptr);
    const std::string path = (folder / file).string();
    // One sqlite3 writes the statements as text and a second runs them on the file. BEGIN and
    // COMMIT around them make one transaction of it, sparing a commit for each table. The status
    // returned is that of the second.
    return std::system(
        ("(echo 'BEGIN;'; sqlite3 :memory: \"" + statements + "\"; echo 'COMMIT;') | sqlite3 " + path)
            .c_str());
  };
  if (make("features.gpkg", features) || make("tables.gpkg", tables)) return 1;
  std::string shape(100, '\0');
  for (int i = 0; i < kTables; ++i)
    for (const char* const part : {".shp", ".shx", ".dbf"})
      std::ofstream(folder / "shapes" / ("s" + std::to_string(i) + part)) << shape;

  measure("here", 0.5, folder);
  const std::wstring pipe = fromUtf8((folder / "pipe").string());
  {
    // The server lives until the end of this block, so it is gone before the folder that holds its
    // pipe path is removed.
    const ScriptServer server(pipe, nullptr);
    setenv("GP_PIPE_NAME", toUtf8(pipe).c_str(), 1);
    setenv("GP_PROXY_OPS", "TRUE", 1);
    measure("host", 1, folder);
  }
  std::filesystem::remove_all(folder);
}
