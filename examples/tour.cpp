// The tour: lists the sample toolbox, runs its tools on real data and reads their results, all through the
// object that scripts use; and shows how a wrong value and a cancelled run end.
//
//   tour DATA RESULTS     the folder of the sample data, and one for the results
#include <cstdio>
#include <filesystem>

#include "pictures.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "platform/text/stringarray.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/latebound.h"
#include "scripttool.h"

using namespace qiro;

namespace {

void print(const String& text) { std::printf("%s\n", toUtf8(text.view()).c_str()); }
void printTitle(const String& title) { print(L"\n== " + title); }

bool expect(bool fulfilled, const char* what) {
  if (!fulfilled) std::fprintf(stderr, "The tour did not go as it should: %s\n", what);
  return fulfilled;
}

String ask(LateBound object, const wchar_t* name, std::vector<Variant> arguments = {}) {
  Variant answer;
  object.call(name, std::move(arguments), answer);
  return answer.text();
}

std::vector<String> list(LateBound gp, const wchar_t* name, std::vector<Variant> arguments = {}) {
  std::vector<String> names;
  Variant answer, text;
  gp.call(name, std::move(arguments), answer);
  for (LateBound each(answer); each && each.call(L"Next", {}, text) == S_OK && !text.text().IsEmpty();)
    names.push_back(text.text());
  return names;
}

void listTools(LateBound gp) {
  printTitle(L"The tools of the sample toolbox");
  for (const String& name : list(gp, L"ListTools", {L"*_sample"})) print(L"  " + ask(gp, L"Usage", {name}));
}

bool run(LateBound gp, const wchar_t* tool, std::initializer_list<String> values) {
  String title(tool);
  std::vector<Variant> arguments;
  for (const String& value : values) {
    arguments.emplace_back(value);
    title += L" " + value;
  }
  printTitle(title);
  Variant result;
  const bool good = gp.call(tool, std::move(arguments), result) == S_OK;
  for (const String& message : DelimitedList(ask(gp, L"GetMessages").view(), L'\n')) print(L"  " + message);
  return good;
}

// The largest countries of a class, and where they are.
bool printLargest(LateBound gp, const wchar_t* countries) {
  printTitle(String(L"The largest of ") + countries);
  Variant rows, row, value, shape;
  if (FAILED(gp.call(L"SearchCursor", {countries, L"", L"", L"", L"area_km2 D"}, rows))) return false;
  for (int i = 0; i < 3; ++i) {
    if (FAILED(LateBound(rows).call(L"Next", {}, row)) || !row.isObject()) return false;
    LateBound country(row);
    country.get(L"geom", shape);
    country.get(L"name", value);
    print(L"  " + value.text() + L", around " + ask(LateBound(shape), L"Centroid"));
  }
  return true;
}

// Everything that lies in a folder: its tables, and the feature classes of the databases in it.
bool workThrough(LateBound gp, const String& folder) {
  printTitle(L"What lies in " + folder);
  std::size_t found = 0;
  const auto describe = [&](const String& name) {
    Variant data;
    gp.call(L"Describe", {name}, data);
    const String shapes = ask(LateBound(data), L"ShapeType");
    print(L"  " + name + L": " +
          (shapes.IsEmpty() ? String(L"Table") : shapes + L", " + ask(LateBound(data), L"Extent")));
    ++found;
  };
  gp.put(L"workspace", folder);
  for (const String& table : list(gp, L"ListTables")) describe(table);
  for (const String& database : list(gp, L"ListWorkspaces", {L"*.gpkg"})) {
    gp.put(L"workspace", database);
    for (const String& features : list(gp, L"ListFeatureClasses")) describe(features);
  }
  return found > 3;
}

// The data is packed and taken away; the work goes on with the package, which could lie on any machine.
bool workWithPackage(LateBound gp, const String& data, const String& results) {
  const String original = results + L"/original", package = results + L"/package";
  std::error_code error;
  std::filesystem::copy(toSystemPath(data.view()), toSystemPath(original.view()), error);
  printTitle(L"A package of " + original);
  const bool packed = !error && CreateDirectories(package.view()) &&
                      ConsolidateProjectClass().ConsolidateFolder(original, false, package, nullptr, false,
                                                                  false, L"", nullptr, nullptr) == S_OK;
  removeTree(original.view());
  return packed && run(gp, L"DescribeDataset_sample", {package + L"/africa.gpkg/countries"}) &&
         run(gp, L"CopyRaster_management", {package + L"/elevation.tif", results + L"/from_package.tif"});
}

bool tour(LateBound gp, const String& data, const String& results) {
  listTools(gp);
  bool good = expect(workThrough(gp, data), "lists");
  const String countries = data + L"/africa.gpkg/countries";
  gp.put(L"workspace", results + L"/tour.gdb");
  good &= expect(run(gp, L"DescribeDataset_sample", {countries}), "describe");
  good &= expect(run(gp, L"CountFeatures_sample", {countries, L"landlocked", L"landlocked_count"}), "count");
  good &= expect(!run(gp, L"CountFeatures_sample", {countries, L"colour", L"colours"}),
                 "a field that does not exist was accepted");

  // A folder takes shapefiles.
  good &= expect(run(gp, L"CopyFeatures_sample",
                     {data + L"/africa.gpkg/cities", results + L"/egypt.shp", L"country = 'Egypt'"}),
                 "a shapefile");

  // Into a system where areas are true, some of them together, and a few away again.
  gp.put(L"outputCoordinateSystem", L"6933");
  const struct {
    const wchar_t* tool;
    std::initializer_list<String> values;
  } copies[] = {
      {L"CopyFeatures_sample", {countries, L"inland", L"landlocked = 1"}},
      {L"CopyFeatures_sample", {countries, L"large", L"landlocked = 0 AND area_km2 > 1000000"}},
      {L"Append_sample", {L"inland", L"large"}},
      {L"DeleteFeatures_sample", {L"large", L"area_km2 < 100000"}},
      {L"DescribeDataset_sample", {L"large"}},
  };
  for (const auto& [tool, values] : copies) good &= expect(run(gp, tool, values), "copies");
  good &= expect(printLargest(gp, L"large"), "rows");

  // Two layers over each other: the countries cut by the zones of a map grid, and the areas of the pieces.
  const String zones = data + L"/africa.gpkg/utmzones";
  good &= expect(run(gp, L"Intersect_sample", {countries, zones, L"countries_by_zone"}), "intersect");
  good &= expect(run(gp, L"Tabulate_sample", {countries, zones, L"zone_areas"}), "tabulate");

  // What lies in or near a country, worked out zone by zone: by several processes, where the machine's
  // settings say so.
  good &= expect(run(gp, L"CopyFeatures_sample", {zones, L"zones"}), "copy the zones");
  gp.put(L"cartographicPartitions", L"zones");
  good &= expect(run(gp, L"Zones_sample", {countries, L"near_countries", L"20000"}), "work with partitions");
  gp.put(L"cartographicPartitions", L"");

  // A raster in three formats, and as a part of the geodatabase; where areas are true, as long as that is
  // set.
  const String elevation = data + L"/elevation.tif";
  for (const String& output : {results + L"/elevation.tif", results + L"/elevation.img",
                               results + L"/elevation.jp2", String(L"elevation")})
    good &= expect(run(gp, L"CopyRaster_management", {elevation, output}), "a raster");

  // How steep the land is, and what that looks like. In another system some rows of heights would stand there
  // twice, flat between them.
  const String slopes = results + L"/slopes.tif";
  gp.put(L"outputCoordinateSystem", L"");
  good &= expect(run(gp, L"Slope_raster", {elevation, slopes}), "slopes");

  // How steep it is low down and high up.
  const String belts = results + L"/belts.tif";
  good &= expect(run(gp, L"ReplaceValues_raster", {elevation, L"0 1000 1;1000 1300 2;1300 9000 3", belts}),
                 "belts of heights");
  good &= expect(run(gp, L"ZoneTable_raster", {belts, L"VALUE", slopes, L"steepness"}), "zones");
  gp.put(L"outputCoordinateSystem", L"6933");
  good &= expect(paintPictures(slopes, results), "pictures");

  const String cities = data + L"/africa.gpkg/cities";
  // A tool of one's own, in a toolbox file: a Python script does its work.
  const String script =
      fromUtf8(std::filesystem::absolute(toSystemPath(data.view()) / "../scripts/largestcities.py").string());
  Variant ignored;
  good &= expect(makeToolboxWithScript(results, script), "a toolbox file");
  gp.call(L"AddToolbox", {results + L"/Tour.tbx"}, ignored);
  good &= expect(run(gp, L"LargestCities_tour", {cities, L"Nigeria", L"1000000", L"nigerian_cities"}),
                 "a script");

  good &= expect(workWithPackage(gp, data, results), "a package");

  // The cities near an inland country's border or in it; what follows works on the selected ones.
  good &= expect(run(gp, L"SelectByLocation_sample", {cities, L"Within_A_Distance", L"inland", L"50000"}),
                 "select");
  good &= expect(run(gp, L"CopyFeatures_sample", {L"cities", L"inland_cities"}), "copy the selected ones");

  ComPtr<ITrackCancel> cancel;
  GpScriptBase::GetGpScriptBase()->GetTrackCancel(cancel.out());
  if (!cancel) return good;  // the host's matter, when there is one
  cancel->Cancel();
  return good &
         expect(!run(gp, L"CountFeatures_sample", {countries, L"name", L"names"}), "a cancelled run went on");
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return std::fprintf(stderr, "usage: tour DATA RESULTS\n"), 2;
  const String data(fromUtf8(argv[1]).c_str());
  // Outputs without a root go into the workspace.
  const String results(fromUtf8(std::filesystem::absolute(argv[2]).string()));
  const LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  const auto geodatabases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  if (!expect(gp && geodatabases, "the framework is not there") ||
      !expect(SUCCEEDED(geodatabases->Create(results, L"tour", nullptr, 0, nullptr)), "no geodatabase"))
    return 1;
  return tour(gp, data, results) ? 0 : 1;
}
