// What packages cost: trimming a million points beside ogr2ogr, a package of twice as many datasets, and packages of
// folders beside cp.
#include <filesystem>
#include <fstream>
#include <string>

#include "benchmarks/measure.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/geometry.h"
#include "platform/text/variantvalue.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/makepackage.h"
#include "src/consolidation/offlinepackage.h"

using namespace qiro;
using namespace qiro::consolidation;

namespace {

namespace fs = std::filesystem;

// Builds test data in a folder under the temporary directory, times the consolidation code on it,
// and prints a ratio and a goal for each race. The three races make their own geodatabases through
// newGeodatabase and fill them through newPoints, outside the measured time, so none needs the
// result of another. Trimming and folders are set against a plain program that does the same work,
// while datasets are set against a package of double the size. Data counts as written once sync
// has returned in the trimming and folder races. main picks the races from its second argument and
// removes the folder at the end.
ComPtr<IField> field(const wchar_t* name, qiroFieldType type, std::int32_t length = 0) {
  const auto made = create<IFieldEdit>(CLSID_Field);
  made->put_Name(name);
  made->put_Type(type);
  // A length of 0, the default, means that none is set; newPoints passes 60 for its two text
  // fields.
  if (length) made->put_Length(length);
  // The geometry field carries the kind of shape and the spatial reference of the class: points in
  // degrees, which suits the coordinates from newPoints.
  if (type == qiroFieldTypeGeometry) {
    const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
    definition->put_GeometryType(qiroGeometryPoint);
    definition->putref_SpatialReference(spatialReferenceOf(4326).get());
    made->putref_GeometryDef(query<IGeometryDef>(definition).get());
  }
  return query<IField>(made);
}

// Create gets the folder and the bare name, and the result is then opened by its path: the name
// source is opened as source.gdb inside the folder.
ComPtr<IFeatureWorkspace> newGeodatabase(const fs::path& folder, const wchar_t* name) {
  ComPtr<IWorkspace> workspace;
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  need(factory->Create(folder.wstring().c_str(), name, nullptr, 0, nullptr), "create");
  need(factory->OpenFromFile((folder.wstring() + L"/" + name + L".gdb").c_str(), 0, workspace.out()), "open");
  return query<IFeatureWorkspace>(workspace);
}

// Makes a point class and fills it through one insert cursor and one row buffer that serves for
// all rows. The values go to indexes 1 to 5 in the order of this field list, with the shape at 1,
// so a field put in between here shifts the numbers below.
ComPtr<ITable> newPoints(IFeatureWorkspace& workspace, const std::wstring& name, int rows) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const auto& each : {field(L"Shape", qiroFieldTypeGeometry), field(L"NUM", qiroFieldTypeInteger),
                           field(L"NAME", qiroFieldTypeString, 60), field(L"SIZE", qiroFieldTypeDouble),
                           field(L"NOTE", qiroFieldTypeString, 60)})
    fields->AddField(each.get());
  ComPtr<IFeatureClass> made;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  need(workspace.CreateFeatureClass(name.c_str(), query<IFields>(fields).get(), nullptr, nullptr,
                                    qiroFTSimple, L"Shape", L"", made.out()),
       "class");
  const auto table = query<ITable>(made);
  need(table->Insert(VARIANT_TRUE, cursor.out()), "insert cursor");
  need(table->CreateRowBuffer(buffer.out()), "buffer");
  // A fixed seed places the points alike in each run, so that times from different runs can be
  // compared.
  std::srand(1);
  for (int i = 0; i < rows; ++i) {
    // rand() / RAND_MAX spans 0 to 1, so x runs from -179 to 179 and y from -80 to 80, valid
    // degrees clear of the poles. The double factor comes first, which keeps the division from
    // being one of integers.
    const auto point =
        makeGeometry(Shape::point(358.0 * std::rand() / RAND_MAX - 179, 160.0 * std::rand() / RAND_MAX - 80));
    const std::wstring text = L"place number " + std::to_wstring(i);
    buffer->put_Value(1, Variant(static_cast<IUnknown*>(point.get())));
    buffer->put_Value(2, Variant(i));
    buffer->put_Value(3, Variant(text.c_str()));
    buffer->put_Value(4, Variant(i * 1.5));
    buffer->put_Value(5, Variant((text + L" and what is to be said of it").c_str()));
    need(cursor->InsertRow(buffer.get(), nullptr), "insert");
  }
  // The races read the geodatabase with other programs too, such as ogr2ogr and cp, so the rows
  // have to be out of the cursor before the table is returned.
  need(cursor->Flush(), "flush");
  return table;
}

// ogr2ogr must go first, because trimDataset takes SIZE and NOTE out of the source itself and
// would leave less to read. Both sides keep NUM and NAME, and both times include the sync of the
// file that was written.
void raceTrimming(const fs::path& folder, int rows) {
  const auto workspace = newGeodatabase(folder, L"source");
  const auto points = newPoints(*workspace, L"points", rows);
  const fs::path file = folder / "source.gdb" / "geodatabase.gpkg";
  const std::string command = "ogr2ogr -select NUM,NAME " + (folder / "plain.gpkg").string() + " " +
                              file.string() + " points && sync " + (folder / "plain.gpkg").string();
  const double plain = seconds([&] { need(std::system(command.c_str()), "ogr2ogr"); });
  PackageRun packageRun;
  packageRun.options.deleteFields = true;
  const double ours = seconds([&] {
    trimDataset(packageRun, *query<IDataset>(points), {L"SIZE", L"NOTE"});
    need(std::system(("sync " + file.string()).c_str()), "sync");
  });
  std::printf("%d points: ogr2ogr -select %.1f s, trimmed %.1f s\n", rows, plain, ours);
  // Below 1 trimming in place is quicker: if ogr2ogr takes 10 s, the goal allows 3.5 s.
  std::printf("race package_trim ratio %.2f goal 0.35\n", ours / plain);
}

// Opens t0 to t(count - 1) in the source, which must hold at least that many. The folder is named
// after the count, so the two packages of raceDatasets stay apart, and a fresh PackageRun carries
// nothing over from one to the other.
double packDatasets(const fs::path& folder, const std::wstring& source, int count) {
  const fs::path package = folder / ("package" + std::to_string(count));
  fs::create_directory(package);
  PackageRun packageRun;
  return seconds([&] {
    // The copying is handed over as a function that makePackage is to call. It shares packageRun
    // by reference, which also supplies the utilities that open the datasets, so opening them
    // counts in the time.
    need(makePackage(packageRun, {package.wstring()}, {},
                     [&] {
                       for (int i = 0; i < count; ++i) {
                         ComPtr<IUnknown> dataset;
                         need(packageRun.utilities->OpenDatasetFromPath(
                                  (source + L"/t" + std::to_wstring(i)).c_str(), dataset.out()),
                              "open");
                         copyData(packageRun, query<IDataset>(dataset));
                       }
                     }),
         "package");
  });
}

// Five rows a class keep the rows cheap, so that the cost of a dataset as such shows. The smaller
// package takes the first half of the classes, the larger one all of them.
void raceDatasets(const fs::path& folder, int count) {
  const auto workspace = newGeodatabase(folder, L"many");
  for (int i = 0; i < 2 * count; ++i) newPoints(*workspace, L"t" + std::to_wstring(i), 5);
  const std::wstring source = (folder / "many.gdb").wstring();
  // A time in step with the number would give a ratio of 2, one that grows with its square 4. With
  // 3 s and 7.2 s it is 2.40, within the goal.
  const double some = packDatasets(folder, source, count), twice = packDatasets(folder, source, 2 * count);
  std::printf("%d datasets %.1f s, twice as many %.1f s\n", count, some, twice);
  // SQLite looks through its whole schema for each table that it makes, three for an index.
  std::printf("race package_datasets ratio %.2f goal 2.60\n", twice / some);
}

// Both until the copy is on the disk, which others use too: the best of three runs each, in turn.
void raceFolder(const fs::path& folder, const fs::path& source, const char* name) {
  const std::string to = (folder / "copy").string();
  // Each run starts with an empty target. Making and removing it stays outside the time.
  const auto measured = [&](const auto& copy) {
    fs::create_directory(to);
    const double time = seconds([&] {
      copy();
      // find names the files and folders of the copy, so sync waits for those and not for whatever
      // else is being written on the machine.
      need(std::system(("sync $(find " + to + ")").c_str()), "sync");
    });
    fs::remove_all(to);
    return time;
  };
  double plain = 1e9, ours = 1e9;
  for (int i = 0; i < 3; ++i) {
    // The target exists already, so cp puts the folder beneath it, as copy/files.
    plain = std::min(
        plain, measured([&] { need(std::system(("cp -r " + source.string() + " " + to).c_str()), "cp"); }));
    ours = std::min(ours, measured([&] {
                      need(ConsolidateProjectClass().ConsolidateFolder(source.wstring().c_str(), false,
                                                                       fs::path(to).wstring(), nullptr, false,
                                                                       false, L"", nullptr, nullptr),
                           "package");
                    }));
  }
  std::printf("%s: cp -r %.2f s, packaged %.2f s\n", name, plain, ours);
  std::printf("race package_%s ratio %.2f goal 1.50\n", name, ours / plain);
}

// Many small files first, then one large geodatabase. At 100 percent that is 10,000 files of 1,000
// bytes, a hundred to a folder, so that file 250 becomes files/2/250.txt, and after them 8,000,000
// points.
void raceFolders(const fs::path& folder, int size) {
  const fs::path files = folder / "files", data = folder / "data";
  fs::create_directory(files), fs::create_directory(data);
  for (int i = 0; i < 100 * size; ++i) {
    const fs::path place = files / std::to_string(i / 100);
    // Runs for each file; where the folder is there already, create_directory leaves it as it is
    // and does not throw.
    fs::create_directory(place);
    std::ofstream(place / (std::to_string(i) + ".txt")) << std::string(1000, 'x');
  }
  raceFolder(folder, files, "files");
  // Neither the workspace nor the table is kept, so these references are released before the
  // folder is copied.
  newPoints(*newGeodatabase(data, L"large"), L"points", 80'000 * size);
  raceFolder(folder, data, "geodatabase");
}

}  // namespace

// package_benchmark [PERCENT [datasets|folders]]
int main(int count, char** arguments) {
  // At 100 this means 1,000,000 points to trim and packages of 1,000 and 2,000 datasets.
  const int size = count > 1 ? std::atoi(arguments[1]) : sized(100, 1);  // in percent
  const auto folder = fs::temp_directory_path() / ("package" + std::to_string(getpid()));
  fs::create_directory(folder);
  // Without a second argument the three races run in turn. Trimming cannot be picked by itself,
  // and an unknown word runs none.
  const std::string_view only = count < 3 ? "" : arguments[2];
  if (only.empty()) raceTrimming(folder, 10'000 * size);
  if (only.empty() || only == "datasets") raceDatasets(folder, 10 * size);
  if (only.empty() || only == "folders") raceFolders(folder, size);
  fs::remove_all(folder);
}
