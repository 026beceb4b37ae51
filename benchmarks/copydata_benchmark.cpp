// Copies a whole geodatabase of 1 GB, of each kind, and compares with plain cp; both until the copy is on the
// disk. Then copies one class with its belongings into another kind of geodatabase, as it is and projected,
// and compares with copying its features alone.
#include <algorithm>
#include <cstdio>
#include <string>

#include "benchmarks/places.h"
#include "qiro/utilities/copydata.h"

using namespace qiro;

namespace {

namespace fs = std::filesystem;

ComPtr<IName> nameAt(const std::wstring& path) {
  ComPtr<IName> name;
  need(create<IGPUtilities>(CLSID_GPUtilities)->GetNameForPath(path.c_str(), name.out()), "name");
  return name;
}

// The source goes in twice, as a name object and as a path, and the target likewise. A null
// reference asks for no projection, so raceWithFeatures passes one only when it has a code.
void copyData(const std::wstring& from, const std::wstring& to, const ComPtr<IName>& target,
              ISpatialReference* reference = nullptr) {
  need(GeoprocessingUtil::CopyData(nameAt(from).get(), from.c_str(), nullptr, to.c_str(), target.get(),
                                   nullptr, L"", nullptr, false, false, reference, nullptr, nullptr, true,
                                   nullptr, nullptr, nullptr, nullptr),
       "CopyData");
}

void run(const std::string& command) { need(std::system(command.c_str()), command.c_str()); }

// The disk is shared with others: the best of three runs each, in turn.
void raceWithCp(const fs::path& source) {
  // Both copies lie beside the source, so they share its file system, and keep its extension:
  // city.gpkg gives plain.gpkg and ours.gpkg.
  const fs::path plain = source.parent_path() / ("plain" + source.extension().string()),
                 ours = source.parent_path() / ("ours" + source.extension().string());
  // Far above the seconds of a real run, so the first measurement replaces it.
  double cp = 1e9, copy = 1e9;
  // For a folder, find lists the folder and the files below it, so each gets its own sync; for a
  // single file it gives just that one.
  const auto sync = [](const fs::path& place) { run("sync $(find " + place.string() + ")"); };
  sync(source);  // or the disk would still be busy with it
  for (int i = 0; i < 3; ++i) {
    cp = std::min(cp, seconds([&] {
                    run("cp -r " + source.string() + " " + plain.string());
                    sync(plain);
                  }));
    // Has to go before the next round: cp -r into a folder that exists would put the copy inside
    // it. Removing is not timed.
    fs::remove_all(plain);
    copy = std::min(copy,
                    seconds([&] { copyData(source.wstring(), ours.wstring(), nameAt(source.wstring())); }));
    fs::remove_all(ours);
  }
  // Without the dot, so that .gdb gives the race name copydata_gdb.
  const std::string kind = source.extension().string().substr(1);
  std::printf("%s: cp and sync %.2f s, CopyData %.2f s\n", kind.c_str(), cp, copy);
  // CopyData's time over cp's: 3 s against 2 s would be 1.50, just at the goal.
  std::printf("race copydata_%s ratio %.2f goal 1.50\n", kind.c_str(), copy / cp);
}

// An empty code copies as it is; otherwise it is the number of a coordinate system, used as the
// setting for the engine and as a reference for CopyData. It is also part of the output names, so
// that the two calls from main can share one folder.
void raceWithFeatures(const fs::path& folder, const Place& source, const wchar_t* code) {
  const std::wstring kind = *code ? code : L"same";
  const Place plain(folder, (L"plain" + kind).c_str());
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  ComPtr<IGPEnvironment> system;
  need(environments->FindEnvironment(L"outputCoordinateSystem", system.out()), "setting");
  if (*code) need(environments->SetEnvironmentValue(system.get(), Variant(code)), "setting");
  const std::wstring from = source.path + L"/points";
  const double features = seconds([&] { copyByEngine(from, plain.path + L"/points", environments.get()); });

  ComPtr<IWorkspaceName> made;
  const std::wstring file = L"ours" + kind + L".gpkg";
  // Made before the clock starts, as the place for the features is, so that both sides time the
  // copying into a geodatabase that is already there.
  need(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
           ->Create(folder.wstring().c_str(), file.c_str(), nullptr, 0, made.out()),
       "create");
  const auto reference = *code ? spatialReferenceOf(std::stoi(code)) : nullptr;
  const double data = seconds([&] {
    copyData(from, folder.wstring() + L"/" + file + L"/points", query<IName>(made), reference.get());
  });
  std::printf("a million points, %ls: features alone %.2f s, CopyData %.2f s\n", kind.c_str(), features,
              data);
  std::printf("race copydata_points_%ls ratio %.2f goal 1.10\n", kind.c_str(), data / features);
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(1'000'000, 1'000);
  // The process number keeps runs at the same time out of each other's folder.
  const auto folder = fs::temp_directory_path() / ("copydata" + std::to_string(getpid()));
  fs::create_directory(folder);
  {
    const Place points(folder, L"points");
    fill(*points.createClass(L"points", qiroGeometryPoint), rows, false);
    raceWithFeatures(folder, points, L"");
    raceWithFeatures(folder, points, L"3857");
  }
  {
    // The block ends the life of this place before its file is measured and copied as a plain
    // file.
    const Place city(folder, L"city");
    fill(*city.createClass(L"blocks", qiroGeometryPolygon), rows, true);
  }
  const fs::path file = folder / "city.gdb" / "geodatabase.gpkg";
  std::printf("%.2f GB\n", static_cast<double>(fs::file_size(file)) / 1e9);
  raceWithCp(folder / "city.gdb");
  // The file inside the .gdb folder serves for the other two kinds as well, under another
  // extension. Each is removed after its race, so that at most one extra source takes up the disk.
  for (const char* const kind : {"city.gpkg", "city.geodatabase"}) {
    fs::copy_file(file, folder / kind);
    raceWithCp(folder / kind);
    fs::remove(folder / kind);
  }
  fs::remove_all(folder);
}
