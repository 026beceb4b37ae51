// Many datasets in one geodatabase, many files in one folder.
#include <fstream>

#include "benchmarks/growth/changes.h"
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "benchmarks/server.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/lateindexes.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "qiro/support/latebound.h"

using namespace qiro;

namespace {

struct ScratchFolder {
  ScratchFolder() { std::filesystem::create_directory(path); }
  ~ScratchFolder() { std::filesystem::remove_all(path); }
  std::filesystem::path path = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
};

std::wstring nameOf(int number) { return L"places" + std::to_wstring(number); }

void make(const Place& place, int classes) {
  for (int i = 0; i < classes; ++i) place.createClass(nameOf(i).c_str(), qiroGeometryPoint);
}

// SQLite goes through its whole schema with each table, index and trigger that it makes, and reads all of it
// anew after a renaming: so these races are against SQLite alone. More than that is ours.
const GrowthRace created(
    "datasets_created", 100,
    [](int size) {
      const ScratchFolder folder;
      const Place place(folder.path, L"many");
      return seconds([&] { make(place, size); });
    },
    [](int size) {
      const ScratchFolder folder;
      RecordedChanges changes;
      const Place one(folder.path, L"one"), many(folder.path, L"many");
      make(one, 1);  // with the first class come lists that a geodatabase has once
      changes.record([&] { one.createClass(L"places1", qiroGeometryPoint); });
      return changes.timeOf(many, size, "places1");
    });

// As packages and copies of whole workspaces do it. SQLite looks through its whole schema for each table that it
// makes, and an index has three.
const GrowthRace copied(
    "datasets_copied", 80,
    [](int size) {
      const ScratchFolder folder;
      const Place from(folder.path, L"from"), to(folder.path, L"to");
      const auto source = from.createClass(L"source", qiroGeometryPoint);
      fill(*source, 10, false);
      return seconds([&] {
        LateIndexes indexes(*to.workspace);
        for (int i = 0; i < size; ++i) copyTable(*source, nameOf(i), *to.workspace);
        indexes.make();
      });
    },
    nullptr, 1.6);

// A script asks for each of them, and nobody else holds the geodatabase.
const GrowthRace asked("datasets_asked", 100, [](int size) {
  const ScratchFolder folder;
  std::wstring path;
  {
    const Place place(folder.path, L"many");
    make(place, size);
    path = place.path;
  }
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  return seconds([&] {
    for (int i = 0; i < size; ++i) {
      Variant there;
      need(gp.call(L"Exists", {(path + L"/" + nameOf(i)).c_str()}, there), "Exists");
      need(there.boolVal ? S_OK : E_FAIL, "there");
    }
  });
});

// Makes a place whose classes can be replaced, and a script that does it with copies of one of them.
struct Replacing {
  Replacing(const std::filesystem::path& folder, const wchar_t* name, int classes) : place(folder, name) {
    make(place, classes);
    fill(*place.createClass(L"source", qiroGeometryPoint), 10, false);
    gp.put(L"workspace", place.path.c_str());
    gp.put(L"overwriteoutput", true);
  }
  void replace(int number) {
    Variant result;
    need(gp.call(L"CopyFeatures_sample", {L"source", nameOf(number).c_str()}, result), "Copy Features");
  }
  Place place;
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

// A tenth of them is made anew.
const GrowthRace replaced(
    "datasets_replaced", 100,
    [](int size) {
      const ScratchFolder folder;
      Replacing many(folder.path, L"many", size);
      return seconds([&] {
        for (int i = 0; i < size / 10; ++i) many.replace(i);
      });
    },
    [](int size) {
      const ScratchFolder folder;
      RecordedChanges changes;
      Replacing one(folder.path, L"one", 2);
      const Replacing many(folder.path, L"many", size);
      one.replace(0);  // with the first one come lists that a geodatabase has once
      changes.record([&] { one.replace(1); });
      return changes.timeOf(many.place, size / 10, "places1");
    });

const GrowthRace onServer("datasets_on_server", 500, [](int size) {
  const ScratchFolder folder;
  const Server server(folder.path);
  server.run(
      "DO $$ BEGIN FOR i IN 0.." + std::to_string(size - 1) +
      " LOOP EXECUTE 'CREATE TABLE places' || i || ' (id serial PRIMARY KEY, name text)'; IF i % 500 = 0 "
      "THEN COMMIT; END IF; END LOOP; END $$");
  const auto workspace = query<IFeatureWorkspace>(server.open());
  return seconds([&] {
    for (int i = 0; i < size; ++i) {
      ComPtr<ITable> table;
      need(workspace->OpenTable(nameOf(i).c_str(), table.out()), "open");
    }
  });
});

const GrowthRace missing("files_missing", 1'200, [](int size) {
  const ScratchFolder folder;
  for (int i = 0; i < size; ++i) std::ofstream(folder.path / ("file" + std::to_string(i)));
  return seconds([&] {
    for (int i = 0; i < size; ++i)
      need(FileExists(folder.path.wstring() + L"/other" + std::to_wstring(i)) ? E_FAIL : S_OK, "missing");
  });
});

// Each of them gets a name that nothing has yet, where the others lie.
double namesTaken(const std::wstring& workspace, int size, void (*make)(const std::wstring& path)) {
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  return seconds([&] {
    for (int i = 0; i < size; ++i) {
      Variant name;
      need(gp.call(L"CreateScratchName", {L"", L"", L"FeatureClass", workspace.c_str()}, name), "name");
      make(name.text().str());
    }
  });
}
const GrowthRace namesInFolder("names_in_folder", 300, [](int size) {
  const ScratchFolder folder;
  return namesTaken(folder.path.wstring(), size,
                    [](const std::wstring& path) { std::ofstream(std::filesystem::path(path)) << "x"; });
});

const GrowthRace copiedFiles("files_copied", 100, [](int size) {
  const ScratchFolder folder;
  const Place place(folder.path, L"one");
  fill(*place.createClass(L"source", qiroGeometryPoint), 10, false);
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  std::filesystem::create_directory(folder.path / "copies");
  return seconds([&] {
    for (int i = 0; i < size; ++i) {
      Variant result;
      const std::wstring copy = folder.path.wstring() + L"/copies/" + nameOf(i) + L".shp";
      need(gp.call(L"CopyFeatures_sample", {(place.path + L"/source").c_str(), copy.c_str()}, result),
           "copy");
    }
  });
});

}  // namespace
