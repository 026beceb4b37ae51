// Results of tools in packages: the same tool runs on the same data where nothing of the old place is left.
#include <cstdlib>
#include <fstream>

#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/layerobjects.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "qiro/support/switchdir.h"
#include "src/consolidation/maps/toolboxstate.h"
#include "src/consolidation/taskservices.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/server/resultfile.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Packs results of tool runs, and maps that hold such processes and toolboxes, then opens the
// packages again, often after moving them or deleting the source data, to see what they name and
// whether they still work. The fixture carries the common path: a process is built from parameter
// texts, run into a result, packed into the folder package and read back from the .rlt file. Tests
// with layers hand their map to the geoprocessing utilities before the run, because layer names
// are looked up there, and take it out at the end. A few small COM classes are registered for
// single tests.
class PackedResults : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    createPoints(L"points", 5);
  }
  // The name carries the alias of the toolbox behind an underscore, as in CopyFeatures_sample.
  // Parameters that are not listed keep what the new process gave them. The checks here and in the
  // other helpers are EXPECT, since ASSERT can only be used in functions that return void.
  ComPtr<IMdProcess> processOf(const wchar_t* name,
                               std::initializer_list<std::pair<const wchar_t*, String>> values) {
    ComPtr<IGPTool> tool;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(geoprocessor->FindTool(name, tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    for (const auto& [parameter, text] : values) give(process, parameter, text);
    return process;
  }
  // Lets the parameter's own data type make the value from the text, so the process gets what the
  // tool declares and not a bare string. Names are compared without regard to case, and a name
  // that no parameter has changes nothing and fails nothing.
  void give(const ComPtr<IMdProcess>& process, const wchar_t* name, const String& text) {
    ComPtr<IArray> parameters;
    EXPECT_OK(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString own;
      ComPtr<IGPDataType> type;
      ComPtr<IGPValue> value;
      parameter->get_Name(own.out());
      if (own.CompareNoCase(name) != 0) continue;
      EXPECT_OK(parameter->get_DataType(type.out()));
      EXPECT_OK(type->CreateValue(text, value.out()));
      EXPECT_OK(process->PutValue(name, value.get()));
    }
  }
  // A failed run is reported here but does not end the test, so a caller that goes on to use the
  // result first checks that there is one.
  ComPtr<IGeoProcessorResult> resultOf(const ComPtr<IMdProcess>& process) {
    ComPtr<IGeoProcessorResult> result;
    EXPECT_OK(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out()));
    return result;
  }
  static String textAt(const ComPtr<IMdProcess>& process, const wchar_t* name) {
    ComPtr<IGPValue> value;
    EXPECT_OK(process->GetValue(name, value.out()));
    return textOf(value.get());
  }
  // Gives only the first process and drops the layers and tables; tests that need those unpack the
  // file themselves.
  ComPtr<IMdProcess> unpacked(const std::filesystem::path& file) {
    ComPtr<IArray> processes, layers, tables;
    EXPECT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(file.wstring().c_str(), processes.out(),
                                                           layers.out(), tables.out()));
    return elementAt<IMdProcess>(processes.get(), 0);
  }

  ComPtr<IGeoProcessorImpl> geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
};

// What a tool hands on names the data that it was made from, and a folder may be all that its user has.
TEST_F(PackedResults, TellNothingOfTheirMachine) {
  const auto home = folder.path() / "home";
  std::filesystem::create_directory(home);
  // The text inside the file is what gets looked for later, so a copy would be noticed under
  // another file name too.
  std::ofstream(home / "diary.txt") << "private";
  const char* const before = std::getenv("HOME");
  // Copied into a string at once, because setenv may make the pointer from getenv invalid.
  const std::string kept = before ? before : "";
  // The first run hands on a layer of the data that it selects from. The second has the home
  // folder itself as an input, where packing the input as it stands would take the diary along.
  for (const auto& process :
       {processOf(L"SelectByLocation_sample", {{L"in_layer", folder.file(L"city.gdb/points")},
                                               {L"relationship", L"INTERSECT"},
                                               {L"selecting_features", folder.file(L"city.gdb/points")}}),
        processOf(L"CreateFileGDB_management",
                  {{L"out_folder_path", String(home.wstring())}, {L"out_name", L"made"}})}) {
    const auto result = resultOf(process);
    ASSERT_TRUE(result);
    setenv("HOME", home.c_str(), 1);
    ConsolidateProjectClass packing;
    const HRESULT hr = packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr,
                                                 false, false, false, L"", nullptr, nullptr, nullptr);
    // Put back before the result is checked: a failing ASSERT leaves the test at once, and HOME
    // would stay changed for the tests that follow in this process.
    setenv("HOME", kept.c_str(), 1);
    ASSERT_OK(hr) << pendingError();
    EXPECT_FALSE(holds("qirotest"));
    EXPECT_FALSE(holds("private"));
    // Emptied between the rounds, so that what is found in the package belongs to the process at
    // hand.
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  }
}

// Packs a copy with a condition, moves the package, deletes the source and runs the unpacked
// process again. It can only succeed on the data inside the package.
TEST_F(PackedResults, RunAgainWhereTheirDataHasGone) {
  const String points = folder.file(L"city.gdb/points");
  const auto process = processOf(
      L"CopyFeatures_sample",
      {{L"in_features", points}, {L"out_features", folder.file(L"city.gdb/copy")}, {L"where", L"NUM > 2"}});
  const auto result = resultOf(process);
  ASSERT_TRUE(result);
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  EXPECT_EQ(textAt(process, L"in_features"), points) << "the result itself stays as it was";
  EXPECT_FALSE(holds(folder.path().string()));

  // The new name has a space in it, so paths made from it must cope with one. Moving the package
  // and deleting the geodatabase leaves neither old place to fall back on.
  const auto elsewhere = folder.path() / "else where";
  std::filesystem::rename(package, elsewhere);
  std::filesystem::remove_all(folder.path() / "city.gdb");
  const auto again = unpacked(elsewhere / "v105" / "Copy_Features.rlt");
  ASSERT_TRUE(again);
  // The path has to follow the package to its new folder, so it cannot have been stored as the
  // place where the package was written.
  EXPECT_TRUE(String(textAt(again, L"in_features")).StartsWith(elsewhere.wstring()))
      << narrow(textAt(again, L"in_features").view());
  const auto before = std::filesystem::current_path();
  // The same file is opened by two relative names, once from its own folder and once from the
  // folder above. Both must lead to the same data path as the absolute name did, whatever the
  // current directory is.
  for (const auto& [here, file] :
       {std::pair{elsewhere / "v105", "Copy_Features.rlt"}, std::pair{elsewhere, "v105/Copy_Features.rlt"}}) {
    std::filesystem::current_path(here);
    EXPECT_EQ(textAt(unpacked(file), L"in_features"), textAt(again, L"in_features")) << file;
  }
  // The current directory belongs to the whole process, so it is put back before anything else
  // runs.
  std::filesystem::current_path(before);
  give(again, L"out_features", folder.file(L"again.shp"));
  ASSERT_TRUE(resultOf(again));
  // NUM counts from 0, so of the five points only those with 3 and 4 meet NUM > 2. A count of 5
  // would mean that the condition was lost on the way. The rows are counted by ogrinfo, apart from
  // the tools under test.
  EXPECT_NE(run("ogrinfo -ro -so '" + folder.path().string() + "/again.shp' again").find("Feature Count: 2"),
            std::string::npos);
}

// A geodatabase does not take every name that a shapefile has for its fields.
TEST_F(PackedResults, NameFieldsAsThePackedDataDoes) {
  ASSERT_TRUE(resultOf(processOf(L"CopyFeatures_sample", {{L"in_features", path(L"points")},
                                                          {L"out_features", folder.file(L"dots.shp")}})));
  const std::string place = folder.path().string();
  // The tools only copy NUM as it is, so ogr2ogr gives the field a name with a hyphen, which a
  // shapefile can hold and a geodatabase cannot.
  run("ogr2ogr '" + place + "/lots.shp' '" + place + "/dots.shp' -sql 'SELECT NUM AS \"NUM-A\" FROM dots'");
  const auto result = resultOf(processOf(L"CopyFeatures_sample", {{L"in_features", folder.file(L"lots.shp")},
                                                                  {L"out_features", folder.file(L"new.shp")},
                                                                  {L"where", L"\"NUM-A\" > 2"}}));
  ASSERT_TRUE(result);
  ConsolidateProjectClass packing;
  // Of the calls that pack a result, this is the one with true as its eighth argument. The
  // shapefile's field then gets a name that a geodatabase takes.
  ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, true, L"", nullptr, nullptr, nullptr))
      << pendingError();
  const auto again = unpacked(package / "v105" / "Copy_Features.rlt");
  // The condition has to change together with the field: "NUM-A" becomes "NUM_A", while the quotes
  // and the comparison stay. With the old name the run below would ask for a field that the packed
  // data does not have.
  EXPECT_EQ(narrow(textAt(again, L"where").view()), R"("NUM_A" > 2)");
  give(again, L"out_features", folder.file(L"again.shp"));
  EXPECT_TRUE(resultOf(again));
}

// A layer of the open map goes along as a layer, with its data; the map keeps its own.
TEST_F(PackedResults, HaveTheLayersOfTheMapThatTheyName) {
  const auto map = create<IMap>(CLSID_Map);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(folder.file(L"city.gdb/points"))).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"Dots"));
  ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
  // From here on the text Dots can be resolved to the layer, so this has to come before the run.
  ASSERT_OK(utilities->putref_Map(map.get()));
  const auto result = resultOf(processOf(
      L"CopyFeatures_sample", {{L"in_features", L"Dots"}, {L"out_features", folder.file(L"city.gdb/copy")}}));
  ConsolidateProjectClass packing;
  const HRESULT packed =
      packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false, false,
                                false, L"", nullptr, nullptr, nullptr);
  // Does not end the test on failure, so that the map is still taken out of the utilities on the
  // next line.
  EXPECT_OK(packed) << pendingError();
  ASSERT_OK(utilities->putref_Map(nullptr));
  EXPECT_FALSE(holds(folder.path().string()));
  BString name;
  // Packing gives the layer a longer name in the package, and none of that may show on the layer
  // in the open map.
  query<ILayer>(layer)->get_Name(name.out());
  EXPECT_EQ(name, L"Dots");

  const auto elsewhere = folder.path() / "far";
  std::filesystem::rename(package, elsewhere);
  // The fixture lets go of its own workspace and features before their geodatabase is deleted.
  workspace.reset(), features.reset();
  std::filesystem::remove_all(folder.path() / "city.gdb");
  ComPtr<IArray> processes, layers, tables;
  ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(
      (elsewhere / "v105" / "Copy_Features.rlt").wstring().c_str(), processes.out(), layers.out(),
      tables.out()));
  // The packed layer comes back inside a group, and the value names it through that group: Dots
  // turns into package\Dots.
  EXPECT_EQ(textAt(elementAt<IMdProcess>(processes.get(), 0), L"in_features"), L"package\\Dots");
  ComPtr<ILayer> dots;
  VARIANT_BOOL valid = VARIANT_FALSE;
  // The first element is the group, so the layer itself is its member 0.
  ASSERT_OK(elementAt<ICompositeLayer>(layers.get(), 0)->get_Layer(0, dots.out()));
  // The geodatabase that the layer showed is deleted by now, so it can only be valid through the
  // data in the moved package.
  ASSERT_OK(dots->get_Valid(&valid));
  EXPECT_TRUE(valid);
}

// A layer in a group may be called with that, and is found by its value where the package is opened.
TEST_F(PackedResults, FindTheirLayersInGroups) {
  // The run sees map, while there plays the map into which somebody opens the package.
  const auto map = create<IMap>(CLSID_Map), there = create<IMap>(CLSID_Map);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(folder.file(L"city.gdb/points"))).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"Dots"));
  ASSERT_OK(query<ILayer>(group)->put_Name(L"Town"));
  ASSERT_OK(group->Add(query<ILayer>(layer).get()));
  ASSERT_OK(map->AddLayer(query<ILayer>(group).get()));
  ASSERT_OK(utilities->putref_Map(map.get()));
  const auto result = resultOf(processOf(
      L"CopyFeatures_sample", {{L"in_features", L"Town\\Dots"}, {L"out_features", folder.file(L"new.shp")}}));
  ConsolidateProjectClass packing;
  const HRESULT packed =
      packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false, false,
                                false, L"", nullptr, nullptr, nullptr);
  EXPECT_OK(packed) << pendingError();
  // With the first map gone, the search further down cannot end at the original layer.
  ASSERT_OK(utilities->putref_Map(nullptr));
  ComPtr<IArray> processes, layers, tables;
  ComPtr<ILayer> found;
  BString name;
  ASSERT_OK(
      GeoprocessingUtil::UnpackGeoprocessingResult((package / "v105" / "Copy_Features.rlt").wstring().c_str(),
                                                   processes.out(), layers.out(), tables.out()));
  const String text = textAt(elementAt<IMdProcess>(processes.get(), 0), L"in_features");
  // The group of the package is put in front and the old path is kept whole, so Town\Dots becomes
  // package\Town\Dots.
  EXPECT_EQ(narrow(text.view()), "package\\Town\\Dots");
  // The outermost group is added, not the layer alone, because the value spells the path from that
  // group down.
  ASSERT_OK(there->AddLayer(elementAt<ILayer>(layers.get(), 0).get()));
  ASSERT_OK(utilities->putref_Map(there.get()));
  // The returned code is not looked at; whether found was filled tells the outcome.
  packageRun.utilities->FindMapLayer(text, found.out());
  // Taken out before the checks on found, any of which may end the test and would leave the map
  // behind.
  ASSERT_OK(utilities->putref_Map(nullptr));
  ASSERT_TRUE(found);
  ASSERT_OK(found->get_Name(name.out()));
  EXPECT_EQ(name, L"Dots");
}

// Layers of one name in two groups, and one that no map has: each shows its own rows where the package is
// opened.
TEST_F(PackedResults, TellTheirLayersApart) {
  // Seven rows here against five in points, so a row count tells which of two layers with the same
  // name was found.
  createPoints(L"springs", 7);
  const auto map = create<IMap>(CLSID_Map);
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  // An empty condition shows all rows. The layer is returned without being in any map; the caller
  // decides whether it gets into one.
  const auto layerOf = [&](const wchar_t* name, const wchar_t* data, const wchar_t* condition) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(path(data))).get()));
    EXPECT_OK(query<ILayer>(layer)->put_Name(name));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(condition));
    return query<ILayer>(layer);
  };
  // Gives A\Dots with the rows of points and B\Dots with those of springs. The name Dots alone
  // would not tell them apart.
  for (const auto& [name, data] : {std::pair{L"A", L"points"}, {L"B", L"springs"}}) {
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    ASSERT_OK(query<ILayer>(group)->put_Name(name));
    ASSERT_OK(group->Add(layerOf(L"Dots", data, L"").get()));
    ASSERT_OK(map->AddLayer(query<ILayer>(group).get()));
  }
  ASSERT_OK(utilities->putref_Map(map.get()));
  const auto process = processOf(
      L"SelectByLocation_sample",
      {{L"in_layer", L"B\\Dots"}, {L"relationship", L"INTERSECT"}, {L"selecting_features", L"A\\Dots"}});
  // Only the output is given as text. The input is a layer outside the map, which has no path to
  // write, so its value is made from the layer object below.
  const auto copying = processOf(L"CopyFeatures_sample", {{L"out_features", folder.file(L"new.shp")}});
  ComPtr<IGPValue> loose;
  ASSERT_OK(create<IGPLayerObjects>(CLSID_GPUtilities)
                ->MakeValueOfLayer(layerOf(L"Loose", L"springs", L"NUM > 4").get(), loose.out()));
  ASSERT_OK(copying->PutValue(L"in_features", loose.get()));
  // Runs and packs a process, opens the package in a map of its own, looks up the layer by the
  // text of one parameter and counts its rows under its definition. It gives -1 when no layer is
  // found, which no row count can be mistaken for. On entry the utilities must hold the original
  // map, as the run resolves its names there.
  const auto rowsElsewhere = [&](const ComPtr<IMdProcess>& packed, const wchar_t* parameter) {
    const auto result = resultOf(packed);
    // Without this a .rlt file from the call before could be the one that the search below comes
    // upon.
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ConsolidateProjectClass packing;
    ComPtr<IArray> processes, layers, tables;
    ComPtr<ILayer> found;
    EXPECT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                        false, false, L"", nullptr, nullptr, nullptr));
    std::filesystem::path file;
    for (const auto& entry : std::filesystem::directory_iterator(package / "v105"))
      if (entry.path().extension() == ".rlt") file = entry.path();
    EXPECT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(file.wstring().c_str(), processes.out(),
                                                           layers.out(), tables.out()));
    const auto there = create<IMap>(CLSID_Map);
    EXPECT_OK(there->AddLayer(elementAt<ILayer>(layers.get(), 0).get()));
    EXPECT_OK(utilities->putref_Map(there.get()));
    packageRun.utilities->FindMapLayer(textAt(elementAt<IMdProcess>(processes.get(), 0), parameter),
                                       found.out());
    // Goes back to the original map, as the next call runs a process that names layers in it.
    EXPECT_OK(utilities->putref_Map(map.get()));
    return found ? count(query<ITable>(dataOf(found.get())).get(), where(definitionOf(found.get())).get())
                 : -1;
  };
  EXPECT_EQ(rowsElsewhere(process, L"selecting_features"),
            count(query<ITable>(dataset(path(L"points"))).get()));
  EXPECT_EQ(rowsElsewhere(process, L"in_layer"), 7);
  // Of the springs with NUM 0 to 6 only 5 and 6 are above 4. Seven rows would mean that the layer
  // had lost its condition, and -1 that it was not found.
  EXPECT_EQ(rowsElsewhere(copying, L"in_features"), 2);
  ASSERT_OK(utilities->putref_Map(nullptr));
  packageRun.utilities->RemoveLayer(L"Dots");  // the process goes on to know the one with selected rows
}

// A path stays one, and what shows its data in the map goes along, also where the data itself stays.
TEST_F(PackedResults, BringTheLayersThatShowTheirData) {
  const auto map = create<IMap>(CLSID_Map);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto points = dataset(folder.file(L"city.gdb/points"));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(points).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"Dots"));
  ASSERT_OK(group->Add(query<ILayer>(layer).get()));
  ASSERT_OK(map->AddLayer(query<ILayer>(group).get()));
  // The same data is shown twice, by a layer inside a group and by a table, and both are expected
  // in the file.
  ASSERT_OK(table->putref_Table(query<ITable>(points).get()));
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table.get()));
  ASSERT_OK(utilities->putref_Map(map.get()));
  // The input is the path of the data, not the name of a layer, so the run itself never mentions
  // Dots.
  const auto result =
      resultOf(processOf(L"CopyFeatures_sample",
                         {{L"in_features", path(L"points")}, {L"out_features", folder.file(L"new.shp")}}));
  ConsolidateProjectClass packing, saving;
  const HRESULT packed =
      packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false, false,
                                false, L"", nullptr, nullptr, nullptr);
  EXPECT_OK(packed) << pendingError();
  EXPECT_OK(saving.SaveResult(result.get(), folder.file(L"run.rlt"))) << pendingError();
  ASSERT_OK(utilities->putref_Map(nullptr));
  // Both files must bring the layer and the table, and differ in where the data lies: inside the
  // package after packing, in the original geodatabase after saving.
  for (const auto& [file, data] :
       {std::pair{package / "v105" / "Copy_Features.rlt", package / "v105/city.gdb/points"},
        std::pair{folder.path() / "run.rlt", folder.path() / "city.gdb/points"}}) {
    ComPtr<IArray> processes, layers, tables;
    ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(file.wstring().c_str(), processes.out(),
                                                           layers.out(), tables.out()));
    // The value is still a path. It is not turned into package\Dots just because a layer for that
    // data came along.
    EXPECT_EQ(textAt(elementAt<IMdProcess>(processes.get(), 0), L"in_features"), data.wstring());
    ComPtr<ILayer> dots;
    BString name;
    EXPECT_EQ(countOf(tables.get()), 1) << file;
    // An ASSERT, since the next line takes element 0 and would have nothing to take from an empty
    // list.
    ASSERT_EQ(countOf(layers.get()), 1) << file;
    ASSERT_OK(elementAt<ICompositeLayer>(layers.get(), 0)->get_Layer(0, dots.out()));
    ASSERT_OK(dots->get_Name(name.out()));
    EXPECT_EQ(name, L"Dots");
  }
}

// What draws the outputs of a run goes along and is known by their parameters: layers of rasters, and those in which the
// run has selected something.
TEST_F(PackedResults, BringTheLayersOfTheirOutputs) {
  const auto map = create<IMap>(CLSID_Map);
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto dots = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(dots->putref_FeatureClass(query<IFeatureClass>(dataset(path(L"points"))).get()));
  ASSERT_OK(query<ILayer>(dots)->put_Name(L"Dots"));
  ASSERT_OK(map->AddLayer(query<ILayer>(dots).get()));
  ASSERT_OK(utilities->putref_Map(map.get()));
  // Both runs come before the raster layer is made, as that layer needs the file copy.tif, which
  // the first run writes. When packing starts, the map has a layer for the output of each run.
  const auto copied = resultOf(processOf(L"CopyRaster_management",
                                         {{L"in_raster", sampleData("elevation.tif").wstring().c_str()},
                                          {L"out_raster", folder.file(L"copy.tif")}})),
             selected = resultOf(processOf(L"SelectByLocation_sample", {{L"in_layer", L"Dots"},
                                                                        {L"relationship", L"INTERSECT"},
                                                                        {L"selecting_features", L"Dots"}}));
  const auto cells = create<IRasterLayer>(CLSID_RasterLayer);
  ASSERT_OK(cells->CreateFromFilePath(folder.file(L"copy.tif").c_str()));
  ASSERT_OK(query<ILayer>(cells)->put_Name(L"Heights"));
  ASSERT_OK(map->AddLayer(query<ILayer>(cells).get()));
  for (const auto& [result, wanted] :
       {std::pair{copied, "out_raster: Heights"}, {selected, "out_layer: Dots"}}) {
    ConsolidateProjectClass packing;
    std::string layers;
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                        false, false, L"", nullptr, nullptr, nullptr))
        << pendingError();
    // The name of the result file depends on the tool, so it is found by its extension.
    for (const auto& entry : std::filesystem::directory_iterator(package / "v105")) {
      if (entry.path().extension() != ".rlt") continue;
      // Read straight from the file, as these sets are keyed in two levels: first by process, then
      // by the name of the parameter, with the layer as the value.
      const auto outputs = ResultFile(entry.path().wstring()).properties(L"OutputLayers");
      for (const auto& [process, parameters] : consolidation::objectsIn(outputs.get()))
        for (const auto& [name, layer] : consolidation::objectsIn(query<IPropertySet>(parameters).get()))
          layers += narrow(name.view()) + ": " + narrow(nameOfLayer(layer.get()).view());
    }
    // The entries are joined without anything between them, so a second layer, or one under
    // another parameter, would break the match as surely as a missing one.
    EXPECT_EQ(layers, wanted);
  }
  ASSERT_OK(utilities->putref_Map(nullptr));
  // The selection leaves a layer called Dots known to the process, where a later test that uses
  // this name would meet it.
  packageRun.utilities->RemoveLayer(L"Dots");
}

// Saved beside its data, a result names it where it lies; a file of another kind at the path stays, and so does another
// result.
TEST_F(PackedResults, SavedOnesLeaveTheDataWhereItIs) {
  const String points = folder.file(L"city.gdb/points");
  const auto result = resultOf(processOf(
      L"CopyFeatures_sample", {{L"in_features", points}, {L"out_features", folder.file(L"copy.shp")}}));
  // Lies at the very path that the first save is given, and must come through with its text
  // unchanged.
  ASSERT_TRUE(writeFileWhole(folder.file(L"run.txt"), "notes"));
  ConsolidateProjectClass packing;
  {
    // The names given to SaveResult are relative and are meant to be taken from this folder. The
    // block ends the switch before the checks.
    const GPSwitchDir here(folder.path().wstring().c_str());
    ASSERT_OK(packing.SaveResult(result.get(), L"run.txt")) << pendingError();
    // The first save turned run.txt into run.rlt. If .2 were replaced in the same way, this one
    // would land on run.rlt too, so it has to become run.2.rlt.
    ASSERT_OK(packing.SaveResult(result.get(), L"run.2")) << pendingError();
  }
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "run.2.rlt"));
  EXPECT_EQ(textAt(unpacked(folder.path() / "run.rlt"), L"in_features"), points);
  std::string notes;
  ASSERT_TRUE(readFile(folder.file(L"run.txt"), notes));
  EXPECT_EQ(notes, "notes");
}

// A map document keeps a list of processes beside its layers. They travel with it only when asked
// for, and then name the packed data.
TEST_F(PackedResults, GoAlongWithTheirMap) {
  const auto map = create<IMapDocument>(CLSID_MapDocument);
  const std::wstring document = folder.file(L"town.mxd");
  ASSERT_OK(map->New(document.c_str()));
  // Saved first, so that there is a document on disk for writeToolboxState to write to.
  ASSERT_OK(map->Save(VARIANT_TRUE, VARIANT_FALSE));
  consolidation::ToolboxState state{create<IArray>(CLSID_Array), "", create<IArray>(CLSID_Array)};
  // The process is stored without having been run, so new.shp does not exist when the map is
  // packed.
  ASSERT_OK(state.results->Add(processOf(L"CopyFeatures_sample", {{L"in_features", path(L"points")},
                                                                  {L"out_features", folder.file(L"new.shp")}})
                                   .get()));
  consolidation::writeToolboxState(document, state);
  for (const bool withTools : {false, true}) {
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ConsolidateProjectClass packing;
    // The ninth argument decides about the processes. Packing leaves the original document as it
    // was, so the second round starts from the same list.
    ASSERT_OK(packing.ConsolidateMap(document.c_str(), true, true, package.wstring().c_str(), nullptr, false,
                                     false, false, withTools, false, false, false, L"", nullptr, nullptr,
                                     nullptr));
    EXPECT_FALSE(holds(folder.path().string()));
    const auto copy = package / "v105" / "town.mxd";
    ASSERT_TRUE(consolidation::readToolboxState(copy.wstring(), state));
    // Without the tools the list must come back empty, not with processes that still name the old
    // place.
    ASSERT_EQ(countOf(state.results.get()), withTools ? 1 : 0);
    if (!withTools) continue;
    EXPECT_EQ(textAt(elementAt<IMdProcess>(state.results.get(), 0), L"in_features"),
              (package / "v105/city.gdb/points").wstring());
  }
}

// The toolboxes that a map's user has added: his own come along and run, those of the installation stay, and
// one that is gone does not keep the map back.
TEST_F(PackedResults, BringTheToolboxesOfTheirMap) {
  const auto map = create<IMapDocument>(CLSID_MapDocument);
  const std::wstring document = folder.file(L"town.mxd");
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPTool> copying, tool;
  ComPtr<IGPToolbox> installed;
  ASSERT_OK(map->New(document.c_str()));
  ASSERT_OK(map->Save(VARIANT_TRUE, VARIANT_FALSE));
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  // The installed toolbox is reached through a tool known to be in it, so no path of the
  // installation has to be written here.
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(copying->get_Toolbox(installed.out()));
  consolidation::ToolboxState state{create<IArray>(CLSID_Array), "block", create<IArray>(CLSID_Array)};
  // The state keeps name objects and not toolboxes, which is why an entry can outlive the file it
  // stands for.
  const auto add = [&](const ComPtr<IGPToolbox>& toolbox) {
    ComPtr<IName> name;
    EXPECT_OK(query<IDataset>(toolbox)->get_FullName(name.out()));
    EXPECT_OK(state.toolboxes->Add(name.get()));
  };
  // The order matters below: the installed toolbox goes first, then Town, then Gone.
  add(installed);
  for (const wchar_t* const name : {L"Town", L"Gone"}) {
    ComPtr<IGPToolbox> own;
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, name, own.out()));
    ASSERT_OK(own->CreateTool(qiroGPToolKindModel, L"Copy", L"", L"", L"", nullptr, nullptr));
    add(own);
  }
  consolidation::writeToolboxState(document, state);
  // Deleted only after its name is in the document, which leaves an entry that cannot be opened.
  std::filesystem::remove(folder.path() / "Gone.tbx");

  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap(document.c_str(), true, true, package.wstring().c_str(), nullptr, false,
                                   false, true, false, false, false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  const auto elsewhere = folder.path() / "else where";
  std::filesystem::rename(package, elsewhere);
  // With the user's own file deleted, Town can only be opened from the moved package.
  std::filesystem::remove(folder.path() / "Town.tbx");
  ASSERT_TRUE(consolidation::readToolboxState((elsewhere / "v105/town.mxd").wstring(), state));
  // Three names went in and Gone drops out. The other two keep their order, so 0 is the installed
  // toolbox and 1 is Town.
  ASSERT_EQ(countOf(state.toolboxes.get()), 2);
  // The text between the two lists has to come through packing unchanged.
  EXPECT_EQ(state.block, "block");
  ComPtr<IUnknown> first, second;
  BString place;
  ASSERT_OK(elementAt<IName>(state.toolboxes.get(), 0)->Open(first.out())) << pendingError();
  ASSERT_OK(query<IGPToolbox>(first)->OpenTool(L"CopyFeatures", tool.out()));
  EXPECT_TRUE(tool);
  ASSERT_OK(elementAt<IName>(state.toolboxes.get(), 1)->Open(second.out())) << pendingError();
  ASSERT_OK(query<IGPToolbox>(second)->get_PathName(place.out()));
  EXPECT_EQ(place.view(), (elsewhere / "v105/Town.tbx").wstring());
  ASSERT_OK(query<IGPToolbox>(second)->OpenTool(L"Copy", tool.out()));
  EXPECT_TRUE(tool);
}

// Claims to be an installed extension whose folder the test chooses. The folder is static because
// the object is made through its registered class, not by the test.
struct Extension final : Object<IInstalledExtension> {
  inline static std::wstring folder;
  HRESULT get_Name(BSTR* name) override { return answerText(L"Extension", name); }
  HRESULT get_InstallFolder(BSTR* out) override { return answerText(folder, out); }
};

// A map that goes without its user's toolboxes has those that were installed.
TEST_F(PackedResults, NameInstalledToolboxesInsteadOfThoseOfTheirMap) {
  const auto extension = registerClass<Extension>("{5C7C1A0E-60B5-4B0C-8C1B-0D1E5F2A7B91}"_guid,
                                                  L"test.PackedExtension", {CATID_InstalledExtensions});
  // Set before anything is packed, as get_InstallFolder gives whatever stands here at the time of
  // the call.
  Extension::folder = folder.file(L"extension");
  const auto map = create<IMapDocument>(CLSID_MapDocument);
  const std::wstring document = folder.file(L"town.mxd"),
                     installed = Extension::folder + L"/Vorlex/Toolboxes";
  consolidation::ToolboxState state{create<IArray>(CLSID_Array), "", create<IArray>(CLSID_Array)};
  ASSERT_OK(map->New(document.c_str()));
  ASSERT_OK(map->Save(VARIANT_TRUE, VARIANT_FALSE));
  // The folder has to exist before a toolbox can be created in it.
  std::filesystem::create_directories(installed);
  for (const auto& [place, name] : {std::pair{folder.path().wstring(), L"Own"}, {installed, L"Garden"}}) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IName> fullName;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(place.c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, name, toolbox.out()));
    ASSERT_OK(query<IDataset>(toolbox)->get_FullName(fullName.out()));
    // Only Own is written into the map. Garden merely lies in the extension's folder, and nothing
    // in the document mentions it.
    if (place != installed) state.toolboxes->Add(fullName.get());
  }
  consolidation::writeToolboxState(document, state);
  ConsolidateProjectClass packing;
  // The eighth argument is false here, so the user's toolboxes stay behind; in the test before it
  // was true.
  ASSERT_OK(packing.ConsolidateMap(document.c_str(), true, true, package.wstring().c_str(), nullptr, false,
                                   false, false, false, false, false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  ASSERT_TRUE(consolidation::readToolboxState((package / "v105/town.mxd").wstring(), state));
  // The one entry left has to be Garden, since the document held Own alone. It is opened from
  // where the extension has it, not from a copy in the package.
  ASSERT_EQ(countOf(state.toolboxes.get()), 1);
  ComPtr<IUnknown> opened;
  BString path;
  ASSERT_OK(elementAt<IName>(state.toolboxes.get(), 0)->Open(opened.out())) << pendingError();
  ASSERT_OK(query<IGPToolbox>(opened)->get_PathName(path.out()));
  EXPECT_EQ(path.view(), installed + L"/Garden.tbx");
}

inline constexpr CLSID kMakers = "{00000003-58C7-4E0C-8A5B-53B6A0D7C9A3}"_guid;

// Makes a geodatabase in its own words for that.
class Maker final : public Object<GPFunctionBase> {
 public:
  explicit Maker(const wchar_t* name)
      : Object(name, kMakers), isPersonal_(String(name).Find(L"Personal") > 0) {}
  // Both tools have two texts in the same order, folder and then name. Only the parameter names
  // differ, by the prefix mdb_.
  HRESULT get_ParameterInfo(IArray** parameters) override {
    return arrayOf<IGPParameter>({parameterOf(isPersonal_ ? L"mdb_folder" : L"folder", L"GPString", nullptr),
                                  parameterOf(isPersonal_ ? L"mdb_name" : L"name", L"GPString", nullptr)})
        .copyTo(parameters);
  }
  // Succeeds without making anything. The test needs a result to pack, not a geodatabase.
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }

 private:
  const bool isPersonal_;
};
// Offers the two tools to the geoprocessor. Its alias is the part behind the underscore when one
// is looked up, as in CreatePersonalGDB_makers.
struct Makers final : Object<IGPFunctionFactory> {
  static constexpr const wchar_t* kNames[] = {L"CreatePersonalGDB", L"CreateFileGDB"};
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kMakers, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Makers", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"makers", alias); }
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    for (const wchar_t* const own : kNames)
      if (String(name).CompareNoCase(own) == 0) return ComPtr<IGPFunction>(make<Maker>(own)).copyTo(function);
    // A name that is not among its own is no error: the caller gets S_FALSE and a null function.
    return S_FALSE;
  }
  // Does not check the name against kNames. The name object refers back to this factory, which is
  // how a function is reached from it.
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override {
    const auto list = create<IArray>(CLSID_Array);
    for (const wchar_t* const own : kNames) {
      ComPtr<IGPName> name;
      GetFunctionName(own, name.out());
      list->Add(name.get());
    }
    return list.copyTo(names);
  }
};

// Nobody makes personal geodatabases any more. The other tool takes the same values, under other names.
TEST_F(PackedResults, MakeFileGeodatabasesWherePersonalOnesWereMade) {
  const auto registration = registerClass<Makers>(kMakers, L"test.Makers", {CATID_GPFunctionFactories});
  // The texts are no real paths; they only have to be recognised again under the other tool's
  // parameter names.
  const auto result =
      resultOf(processOf(L"CreatePersonalGDB_makers", {{L"mdb_folder", L"here"}, {L"mdb_name", L"town"}}));
  ASSERT_TRUE(result) << pendingError();
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  ComPtr<IGPTool> tool;
  BString name;
  std::filesystem::path file;
  for (const auto& entry : std::filesystem::directory_iterator(package / "v105"))
    if (entry.path().extension() == ".rlt") file = entry.path();
  const auto again = unpacked(file);
  ASSERT_OK(again->get_Tool(tool.out()));
  ASSERT_OK(tool->get_Name(name.out()));
  // The tool itself is exchanged, and the values move with it: here from mdb_folder to folder,
  // town from mdb_name to name.
  EXPECT_EQ(name, L"CreateFileGDB");
  EXPECT_EQ(textAt(again, L"folder"), L"here");
  EXPECT_EQ(textAt(again, L"name"), L"town");
}

// Places layers by paths with backslashes and writes the resulting tree as text, with the members
// of a group in brackets.
TEST(LayerGroups, AreFoundByTheirNames) {
  const auto list = create<IArray>(CLSID_Array);
  // Results comes back in capitals and again after Towns, so groups must be found without regard
  // to case and also when they are not the last in the list.
  for (const wchar_t* const path :
       {L"Results\\Roads", L"Towns", L"RESULTS\\Water\\Rivers", L"Results\\Lakes"})
    consolidation::placeInGroups(path, *create<ILayer>(CLSID_FeatureLayer), nullptr, *list);
  // A std::function, because the lambda calls itself for the members of a group and a lambda held
  // by auto could not name itself.
  const std::function<std::string(ILayer*)> told = [&](ILayer* layer) {
    BString name;
    std::int32_t count = 0;
    layer->get_Name(name.out());
    std::string all = narrow(name.view());
    const auto group = query<ICompositeLayer>(layer);
    // Only a group answers to ICompositeLayer. For a plain layer count stays 0, so the loop below
    // never touches the null pointer.
    if (group) group->get_Count(&count), all += "(";
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> member;
      group->get_Layer(i, member.out());
      all += (i ? " " : "") + told(member.get());
    }
    return all + (group ? ")" : "");
  };
  std::string all;
  for (const auto& layer : elementsOf<ILayer>(list)) all += told(layer.get()) + ";";
  // Results keeps its first spelling and takes its members in the order they came: Roads, the new
  // group Water with Rivers, then Lakes. Towns stays second at the top, and no second group
  // appears for RESULTS.
  EXPECT_EQ(all, "Results(Roads Water(Rivers) Lakes);Towns;");
}

}  // namespace
}  // namespace qiro::test
