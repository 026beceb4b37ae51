// Results of tools that worked on layers and tables of maps: where their package is opened they work on the same
// ones, whatever else is called so there.
#include "platform/carto/joins.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "src/consolidation/maps/toolboxstate.h"
#include "tests/consolidation/packing.h"
#include "tests/support/storedform.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// The tests here share one path: open() makes a map current, copying() builds a process that names
// a layer or table of it, runAgain() runs that process, returns a text of the copied rows and
// keeps the result in last. packLast() or packTask() then packs it, takeSourcesAway() removes the
// original data, and opened() unpacks the package into a map so that the same text can be asked
// for again.
class MapResults : public Packing {
 protected:
  // The three get different numbers, so that the text of a copy tells which of them was read.
  // Mostly "others" serves as the wrong data that a mixed-up name would lead to.
  void SetUp() override {
    Packing::SetUp();
    createPoints(L"points", 5), createPoints(L"springs", 4), createPoints(L"others", 9);
  }
  // The open map is let go before the base class cleans up, because its layers still refer to the
  // data of the test.
  void TearDown() override {
    open(nullptr);
    Packing::TearDown();
  }
  // Null leaves no map open. The assertion ends only this method when it fails; the calling test
  // goes on.
  void open(const ComPtr<IMap>& map) { ASSERT_OK(utilities->putref_Map(map.get())); }

  // Of the town, or of somebody else's geodatabase: "there.gdb/points".
  ComPtr<IDataset> data(const std::wstring& name) {
    // A slash decides: "points" goes through path(), while "there.gdb/points" is taken as a path
    // below the test folder. Names without a geodatabase must therefore hold no slash.
    return dataset(name.find(L'/') == name.npos ? path(name) : folder.file(name));
  }
  // The name is independent of the data, so layers of one name can stand for different rows in
  // different maps. An empty definition leaves all rows in the layer.
  ComPtr<ILayer> layer(const wchar_t* name, const wchar_t* rows, const wchar_t* definition = L"") {
    const auto made = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(query<ILayer>(made)->put_Name(name));
    EXPECT_OK(made->putref_FeatureClass(query<IFeatureClass>(data(rows)).get()));
    EXPECT_OK(query<ILayerDefinition>(made)->put_DefinitionExpression(definition));
    return query<ILayer>(made);
  }
  ComPtr<IStandaloneTable> table(const wchar_t* name, const wchar_t* rows) {
    const auto made = create<IStandaloneTable>(CLSID_StandaloneTable);
    EXPECT_OK(made->putref_Table(query<ITable>(data(rows)).get()));
    EXPECT_OK(made->put_Name(name));
    return made;
  }
  // Where the town's data lay there is nothing, as on another machine.
  void takeSourcesAway() {
    // Everything that holds the geodatabase is released before its folder is renamed: the map with
    // its layers, the workspace, the features and the last result. A test that needs a map
    // afterwards has to open one again.
    open(nullptr);
    workspace.reset(), features.reset(), last.reset();
    packageRun = {};
    // The copy in there.gdb is made on the first call and kept, so later rounds of a loop skip it.
    // It gives other maps something to show while city.gdb is absent.
    fs::rename(folder.path() / "city.gdb", folder.path() / "away");
    if (!fs::exists(folder.path() / "there.gdb"))
      fs::copy(folder.path() / "away", folder.path() / "there.gdb", fs::copy_options::recursive);
  }
  // Each takeSourcesAway() needs this before the next one, and before layers are made from the
  // town again: the rename there throws when city.gdb is not in its place.
  void bringSourcesBack() { fs::rename(folder.path() / "away", folder.path() / "city.gdb"); }

  // Changes the layer it is given and returns it, so that calls can be nested in mapOf(). What was
  // selected before is replaced.
  static ComPtr<ILayer> selected(const ComPtr<ILayer>& layer, const wchar_t* clause) {
    ComPtr<ITable> rows;
    ComPtr<ISelectionSet> chosen;
    // The rows are selected in the display table, which includes joined fields. That is why a
    // clause for a joined layer can say "points.NUM > 3".
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(rows.out()));
    EXPECT_OK(rows->Select(where(clause).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                           chosen.out()));
    // Until it is set here the selection belongs to no layer; Select() alone would change nothing
    // in what a tool reads.
    EXPECT_OK(query<ILayerSelection>(layer)->putref_SelectionSet(chosen.get()));
    return layer;
  }
  // The other table is the origin and the layer's present rows are the destination, matched where
  // NUM is equal. The outer join keeps layer rows that find no partner, so a join adds fields
  // without dropping rows.
  ComPtr<ILayer> joined(const ComPtr<ILayer>& layer, const wchar_t* data) {
    ComPtr<ITable> rows;
    ComPtr<IRelationshipClass> relationship;
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(rows.out()));
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(dataset(path(data))).get(), L"NUM",
                                          query<IObjectClass>(rows).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToOne, relationship.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(relationship.get(), qiroLeftOuterJoin));
    return layer;
  }
  // Empty lists are of use too: they give a map that knows none of the names, either to unpack
  // into or to be open in place of the right one.
  static ComPtr<IMap> mapOf(std::initializer_list<ComPtr<ILayer>> layers,
                            std::initializer_list<ComPtr<IStandaloneTable>> tables) {
    const auto map = create<IMap>(CLSID_Map);
    for (const auto& each : layers) EXPECT_OK(map->AddLayer(each.get()));
    for (const auto& each : tables) EXPECT_OK(query<IStandaloneTableCollection>(map)->Add(each.get()));
    return map;
  }

  // "T" is given to the tool that copies rows, all others to that which copies features.
  ComPtr<IMdProcess> copying(const wchar_t* name) {
    // Only the text of the name is handed to the process. What it can mean depends on the map that
    // is open at the time of the call, so open() has to come first where a layer is meant. Paths
    // of feature classes are accepted as well.
    ComPtr<IGPTool> tool;
    // The whole name is compared, so a path that merely contains a T still goes to the tool that
    // copies features.
    const bool isTable = std::wstring(name) == L"T";
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(geoprocessor->FindTool(isTable ? L"CopyRows_sample" : L"CopyFeatures_sample", tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    EXPECT_OK(process->PutValue(isTable ? L"in_rows" : L"in_features",
                                valueOf(isTable ? L"GPTableView" : L"GPFeatureLayer", name).get()));
    return process;
  }
  // What GDAL finds in the copy.
  std::string runAgain(const ComPtr<IMdProcess>& process) {
    // Returns a text that can be compared between runs, and sets last as a side effect. A failed
    // run gives its error as the text and leaves last null, so packLast() needs a run that
    // succeeded.
    ComPtr<IGPValue> isTable;
    ComPtr<IGeoProcessorResult> result;
    const auto place = folder.path() / "made";
    // ogrinfo lists everything it finds in this folder, so a file left by an earlier run would
    // show up in the text of this one.
    fs::remove_all(place), fs::create_directory(place);
    // The process itself tells which tool it has: only the one that copies rows answers for
    // in_rows. This also works for processes that come out of a package, where the name is not at
    // hand.
    const bool rows = process->GetValue(L"in_rows", isTable.out()) == S_OK;
    const auto output = valueOf(rows ? L"DETable" : L"DEFeatureClass",
                                (place / (rows ? "made.dbf" : "made.shp")).wstring().c_str());
    // The output is set anew each time, so an unpacked process does not write to the place it was
    // packed with.
    EXPECT_OK(process->PutValue(rows ? L"out_table" : L"out_features", output.get()));
    last = nullptr;
    if (FAILED(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out())))
      return "failed: " + pendingError();
    last = result;
    // The filter keeps the count and the attribute lines, such as "  NUM (Integer) = 3", and drops
    // headers that depend on the place or the format. Geometry is left out, so two copies are
    // equal when their rows are.
    return test::run("ogrinfo -ro -al -nomd -geom=NO '" + place.string() +
                     "' | grep -E '^(Feature Count| +[A-Za-z_]+ \\()'");
  }
  void packLast(const fs::path& into) {
    fs::create_directories(into);
    ConsolidateProjectClass packing;
    ASSERT_OK(packing.ConsolidateResult(last.get(), true, true, into.wstring().c_str(), nullptr, false, false,
                                        false, L"", nullptr, nullptr, nullptr))
        << pendingError();
  }
  void packTask(const ComPtr<IMdProcess>& process, const fs::path& into) {
    packTool(qiroGPToolKindTask, into, [&](const ComPtr<IGPTool>& task) {
      ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    });
  }
  // Builds a toolbox with a single tool named Job, lets the caller fill it, stores it and packs
  // the whole toolbox. The folder in into is created with its parents, so callers may name one
  // that does not exist yet.
  void packTool(qiroGPToolKind kind, const fs::path& into,
                const std::function<void(const ComPtr<IGPTool>&)>& fill) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    fs::create_directories(into);
    // A loop comes here several times and the toolbox has the same name each time, so the one from
    // the round before is removed. Where there is none, this does nothing.
    fs::remove(folder.path() / "Town.tbx");
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()));
    ASSERT_OK(toolbox->CreateTool(kind, L"Job", L"", L"", L"", nullptr, tool.out()));
    // The caller's part comes between creating and storing, since what is set after Store() would
    // not be in the toolbox that is packed. An assertion that fails in the callback ends the
    // callback alone.
    fill(tool);
    ASSERT_OK(tool->Store());
    const auto set = create<ISet>(CLSID_Set);
    set->Add(toolbox.get());
    ConsolidateProjectClass packing;
    ASSERT_OK(packing.ConsolidateToolboxes(set.get(), true, true, into.wstring().c_str(), nullptr, false, L"",
                                           nullptr, nullptr, nullptr))
        << pendingError();
  }
  // As an application opens it: the layers and tables go into the map.
  static ComPtr<IMdProcess> opened(const fs::path& in, const ComPtr<IMap>& map) {
    // One result file is expected in the package. With several, each would replace the arrays of
    // the one before, and the last one read would count.
    ComPtr<IArray> processes, layers, tables;
    for (const auto& entry : fs::directory_iterator(in / "v105"))
      if (entry.path().extension() == ".rlt") {
        EXPECT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(entry.path().wstring().c_str(),
                                                               processes.out(), layers.out(), tables.out()));
      }
    // The map need not be the open one. Unpacking gives the layers as objects, and adding them
    // here is what makes them findable by name once that map is opened.
    for (const auto& each : elementsOf<ILayer>(layers)) EXPECT_OK(map->AddLayer(each.get()));
    for (const auto& each : elementsOf<IStandaloneTable>(tables))
      EXPECT_OK(query<IStandaloneTableCollection>(map)->Add(each.get()));
    return elementAt<IMdProcess>(processes.get(), 0);
  }

  ComPtr<IGeoProcessorImpl> geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  // The map set through this object counts beyond it: other utilities objects that the tests
  // create find layers in the same open map.
  ComPtr<IGPUtilitiesMap> utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  // Set by runAgain() or by a test that runs a tool itself, and read by packLast().
  ComPtr<IGeoProcessorResult> last;
};

// Results, and tasks whose toolboxes are opened by one.
TEST_F(MapResults, WorkOnTheirOwnDataInOtherMaps) {
  // Two packages are made from maps that use the same names for different data, points and
  // springs. Each case has its own way of limiting or extending the rows: a definition, a
  // selection, a join or a plain table.
  for (const auto& [name, isTask] : {std::pair{L"T", false},
                                     {L"Dots", false},
                                     {L"Some", false},
                                     {L"Joined", false},
                                     {L"T", true},
                                     {L"Some", true},
                                     {L"Joined", true}}) {
    SCOPED_TRACE(narrow(name) + (isTask ? " of a task" : ""));
    std::string made[2];
    fs::remove_all(folder.path() / "a"), fs::remove_all(folder.path() / "b");
    const wchar_t* const data[] = {L"points", L"springs"};
    for (int i = 0; i < 2; ++i) {
      // The map of the second round replaces that of the first while the names stay equal. A
      // process that kept just its name would read springs for both.
      open(mapOf({layer(L"Dots", data[i], L"NUM > 0"), selected(layer(L"Some", data[i]), L"NUM > 1"),
                  joined(layer(L"Joined", data[i]), L"others")},
                 {table(L"T", data[i])}));
      const auto process = copying(name);
      // The run comes before the packing for two reasons: its text is what the unpacked process
      // has to give later, and packLast() packs the result that it leaves.
      made[i] = runAgain(process);
      const auto into = folder.path() / (i ? "b" : "a") / "package";
      // Both packages lie in a folder called "package", so the name of the folder cannot tell
      // their layers apart once they are in one map.
      isTask ? packTask(process, into) : packLast(into);
    }
    // Were the two texts equal, a mix-up of the packages would go unnoticed in the comparisons
    // below.
    EXPECT_NE(made[0], made[1]);
    takeSourcesAway();
    constexpr const wchar_t* kOthers = L"there.gdb/others";
    // The map that receives the packages already uses every one of the names, for rows of
    // "others". Finding a layer by its name alone would give nine-row data and a different text.
    const auto there = mapOf({layer(L"Dots", kOthers), layer(L"Some", kOthers), layer(L"Joined", kOthers)},
                             {table(L"T", kOthers)});
    open(there);
    // Both are opened before either runs. The first process thus runs while the map also holds the
    // layers of the second, which have the same names.
    const auto first = opened(folder.path() / "a" / "package", there),
               second = opened(folder.path() / "b" / "package", there);
    EXPECT_EQ(runAgain(first), made[0]);
    EXPECT_EQ(runAgain(second), made[1]);
    EXPECT_EQ(runAgain(opened(folder.path() / "a" / "package", mapOf({}, {}))), made[0])
        << "its layers are in no open map";
    bringSourcesBack();
  }
}

// The map is packed from disk: the program has another one open, or none.
TEST_F(MapResults, GoAlongWithMapsThatAreNotOpen) {
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  const std::wstring file = folder.file(L"town.mxd");
  ASSERT_OK(document->New(file.c_str()));
  ASSERT_OK(document->get_Map(0, map.out()));
  // Three layers read points, while the table added next reads springs, so that the outputs differ
  // between the names.
  for (const auto& each :
       {layer(L"Dots", L"points", L"NUM > 0"), selected(layer(L"Some", L"points"), L"NUM > 1"),
        joined(layer(L"Joined", L"points"), L"others")})
    ASSERT_OK(map->AddLayer(each.get()));
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table(L"T", L"springs").get()));
  // The document is saved before the state is written, since writeToolboxState() is given the path
  // of the file and not the document.
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  open(map);
  std::vector<std::string> made;
  consolidation::ToolboxState state{create<IArray>(CLSID_Array), "", create<IArray>(CLSID_Array)};
  // Each name puts two processes into the state, one made while the map is open and one made
  // without it. The order is therefore Dots at 0 and 1, Some at 2 and 3, Joined at 4 and 5, T at 6
  // and 7.
  for (const wchar_t* const name : {L"Dots", L"Some", L"Joined", L"T"}) {
    const auto process = copying(name);
    made.push_back(runAgain(process));
    ASSERT_OK(state.results->Add(process.get()));
    open(nullptr);  // the next one has the name alone
    ASSERT_OK(state.results->Add(copying(name).get()));
    // Both processes of a name should give the same rows in the end, so the expected text is
    // entered twice and the places in made match those in the results.
    made.push_back(made.back());
    open(map);
  }
  consolidation::writeToolboxState(file, state);
  open(nullptr);
  for (const bool isOtherOpen : {false, true}) {
    // The other map has its own Dots and T, with rows of "others". If packing looked names up in
    // the open map rather than in the one on disk, these would be taken.
    if (isOtherOpen) open(mapOf({layer(L"Dots", L"others")}, {table(L"T", L"others")}));
    fs::remove_all(package), fs::create_directory(package);
    ConsolidateProjectClass packing;
    ASSERT_OK(packing.ConsolidateMap(file.c_str(), true, true, package.wstring().c_str(), nullptr, false,
                                     false, false, true, false, false, false, L"", nullptr, nullptr,
                                     nullptr));
    takeSourcesAway();
    const auto copy = (package / "v105" / "town.mxd").wstring();
    const auto packed = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> there;
    ASSERT_OK(packed->Open(copy.c_str(), L""));
    ASSERT_OK(packed->get_Map(0, there.out()));
    // takeSourcesAway() has closed whatever was open, so the packed map is opened before its
    // processes run. Those that were stored with a name alone need it to find their layer.
    open(there);
    // The state is replaced by the one in the copy. From here on state.results holds the packed
    // processes; the file they came from keeps its own for the second round.
    ASSERT_TRUE(consolidation::readToolboxState(copy, state));
    std::size_t at = 0;
    for (const auto& process : elementsOf<IMdProcess>(state.results))
      EXPECT_EQ(runAgain(process), made.at(at++)) << at;
    // at() already throws when there are more processes than expected. This catches the opposite,
    // a package that lost some.
    EXPECT_EQ(at, made.size());
    // Now the name Some leads to wrong rows and T to nothing. The processes at 2 and 6, which were
    // made while their map was open, have to keep to their own layer and table.
    open(mapOf({layer(L"Some", L"there.gdb/others")}, {}));
    EXPECT_EQ(runAgain(elementAt<IMdProcess>(state.results.get(), 2)), made[2]) << "selected rows";
    EXPECT_EQ(runAgain(elementAt<IMdProcess>(state.results.get(), 6)), made[6]) << "a table";
    open(nullptr);
    bringSourcesBack();
  }
}

// A map that is closed takes its layers along, also those in which a tool has selected something. What has a layer
// still means it.
TEST_F(MapResults, HaveLayersWhoseNamesEndWithTheirMap) {
  // In the first two cases another map or none takes the place of the open one. In closedDocument
  // the map stays set while its document closes, and in removed the map stays open but loses the
  // layer and the table.
  enum class End { anotherMap, noMap, closedDocument, removed };
  for (const End end : {End::anotherMap, End::noMap, End::closedDocument, End::removed}) {
    SCOPED_TRACE(static_cast<int>(end));
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    const auto dots = layer(L"Dots", L"points", L"NUM > 2");
    const auto rows = table(L"T", L"points");
    ComPtr<IMap> map;
    ComPtr<ILayer> found;
    ComPtr<IStandaloneTable> foundTable;
    ASSERT_OK(document->New(folder.file(L"town.mxd").c_str()));
    ASSERT_OK(document->get_Map(0, map.out()));
    ASSERT_OK(map->AddLayer(dots.get()));
    ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(rows.get()));
    open(map);
    // A second utilities object is told of the layer and the table directly. They are then known
    // by name from there as well as from the map, and both ways have to end together.
    const auto names = create<IGPUtilities>(CLSID_GPUtilities);
    ASSERT_OK(names->AddLayer(dots.get()));
    ASSERT_OK(names->AddTable(rows.get()));
    // Made while the map is open, so that the process can hold the layer itself. That is what lets
    // it run at the end, when the name is no longer found.
    const auto process = copying(L"Dots");
    const std::string made = runAgain(process);
    if (end == End::anotherMap) open(mapOf({}, {}));
    if (end == End::noMap) open(nullptr);
    if (end == End::closedDocument) {
      ASSERT_OK(document->Close());
    }
    if (end == End::removed) {
      ASSERT_OK(map->DeleteLayer(dots.get()));
      ASSERT_OK(query<IStandaloneTableCollection>(map)->Remove(rows.get()));
    }
    // Not finding a name is no error: the call succeeds and leaves the pointer null, which is why
    // success and result are checked apart.
    ASSERT_OK(names->FindMapLayer(L"Dots", found.out()));
    ASSERT_OK(names->FindMapTable(L"T", foundTable.out()));
    EXPECT_FALSE(found);
    EXPECT_FALSE(foundTable);
    EXPECT_EQ(runAgain(process), made);
    open(nullptr);
  }
}

// Raster tools look behind the file of a layer, and note the data there.
TEST_F(MapResults, BringWhatALayerFileJoins) {
  // The tool is given just the path of a layer file. The points and the table joined to them are
  // named inside that file, so the package has to follow it to bring them.
  const std::wstring lots = folder.file(L"lots.lyr"), made = folder.file(L"made.dbf");
  ComPtr<IGPTool> tool;
  const auto zones = create<IMdProcess>(CLSID_MdProcess);
  // A raster of 9 by 9 cells, all with the value 1. Its corners run from 0 to 9 both ways, so a
  // cell is one degree wide.
  run("gdal_create -of GTiff -outsize 9 9 -burn 1 -a_srs EPSG:4326 -a_ullr 0 9 9 0 '" +
      folder.path().string() + "/ones.tif'");
  ASSERT_OK(saveLayerFile(joined(layer(L"Lots", L"points"), L"others").get(), lots.c_str()));
  ASSERT_OK(geoprocessor->FindTool(L"ZoneTable_raster", tool.out()));
  ASSERT_OK(zones->putref_Tool(tool.get()));
  // The zone field "others.NUM" exists only through the join. If the unpacked layer had lost its
  // join, the second run would fail for want of that field.
  for (const auto& [name, type, text] : {std::tuple{L"in_zone_data", L"DELayer", lots},
                                         {L"zone_field", L"Field", std::wstring(L"others.NUM")},
                                         {L"in_value_raster", L"DERasterDataset", folder.file(L"ones.tif")},
                                         {L"out_table", L"DETable", made}})
    ASSERT_OK(zones->PutValue(name, valueOf(type, text.c_str()).get()));
  ASSERT_OK(geoprocessor->Run(zones.get(), nullptr, nullptr, VARIANT_FALSE, last.out())) << pendingError();
  packLast(package);
  const auto again = opened(package, mapOf({}, {}));
  // The second run writes beside the first, as made.dbf is already there.
  ASSERT_OK(again->PutValue(L"out_table", valueOf(L"DETable", folder.file(L"again.dbf").c_str()).get()));
  EXPECT_OK(geoprocessor->Run(again.get(), nullptr, nullptr, VARIANT_FALSE, last.out())) << pendingError();
}

// A step that copies the layer takes what an earlier one has selected there, and not what was selected before.
TEST_F(MapResults, HaveLayersInWhichModelsSelect) {
  ComPtr<IGPTool> selecting;
  // The layer starts with a selection of its own, NUM > 3. It must not decide the outcome, since
  // the first step of the model makes a new one.
  open(mapOf({selected(joined(layer(L"Lots", L"points"), L"others"), L"points.NUM > 3")}, {}));
  ASSERT_OK(geoprocessor->FindTool(L"SelectByLocation_sample", selecting.out()));
  packTool(qiroGPToolKindModel, package, [&](const ComPtr<IGPTool>& tool) {
    ComPtr<IToolModel> model;
    const auto first = create<IMdProcess>(CLSID_MdProcess), second = copying(L"Lots");
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    ASSERT_OK(first->putref_Tool(selecting.get()));
    for (const auto& [name, type, text] : {std::tuple{L"in_layer", L"GPFeatureLayer", std::wstring(L"Lots")},
                                           {L"relationship", L"GPString", std::wstring(L"INTERSECT")},
                                           {L"selecting_features", L"GPFeatureLayer", path(L"springs")}})
      ASSERT_OK(first->PutValue(name, valueOf(type, text.c_str()).get()));
    // The output is a variable with a name and a type but no value. The tool gets a parameter of
    // the same name, and runAgain() supplies the path when it runs.
    made->put_Name(L"out_features"), made->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
    ASSERT_OK(second->PutValue(L"out_features", query<IGPValue>(made).get()));
    query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"out_features", L"DEFeatureClass", nullptr,
                                           qiroGPParameterTypeRequired, qiroGPParameterDirectionOutput)})
            .get());
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    // The order matters: the copying step has to follow the selecting one, whose effect on the
    // shared layer it reads.
    for (const auto& step : {first, second}) ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(step.get()));
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  });
  const auto there = mapOf({}, {});
  const auto process = opened(package, there);
  open(there);
  // Four, the number given for springs, is what the first step selects among the five points. Five
  // would mean that the whole layer was copied.
  EXPECT_TRUE(runAgain(process).starts_with("Feature Count: 4\n"));
}

// With all that is in it, also where another map has its name.
TEST_F(MapResults, HaveGroupsOfLayersWhole) {
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(query<ILayer>(group)->put_Name(L"Town"));
  ASSERT_OK(group->Add(layer(L"Dots", L"points", L"NUM > 2").get()));
  ASSERT_OK(group->Add(layer(L"Joined", L"springs").get()));
  open(mapOf({query<ILayer>(group)}, {}));
  // A layer in a group is named by the way to it, with a backslash after each group.
  const auto process = copying(L"Town\\Dots");
  // This run with a single layer is there to get a result. Its process is then given the whole
  // group as input and put back into the result, which is packed without running again.
  runAgain(process);
  ComPtr<IGPValue> whole;
  ASSERT_OK(create<IGPLayerObjects>(CLSID_GPUtilities)
                ->MakeValueOfLayer(query<IUnknown>(group).get(), whole.out()));
  ASSERT_OK(process->PutValue(L"in_features", whole.get()));
  ASSERT_OK(query<IGeoProcessorResultProcess>(last)->putref_Process(process.get()));
  packLast(package);
  takeSourcesAway();
  const auto there = mapOf({}, {});
  open(there);
  const auto again = opened(package, there);
  ComPtr<IGPValue> value;
  ComPtr<ILayer> meant;
  ASSERT_OK(again->GetValue(L"in_features", value.out()));
  // Unpacked layers stand under the name of the package's folder, so "Town" has become
  // "package\Town". This keeps it apart from a Town that the map may already have.
  EXPECT_EQ(narrow(textOf(value).view()), "package\\Town");
  EXPECT_TRUE(query<IGPCompositeLayer>(value));
  ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->DecodeLayer(value.get(), meant.out()));
  std::string members;
  // Lists the members in order, each as its name, a space and its definition. Joined has no
  // definition, hence the space before its semicolon.
  for (const ComPtr<ILayer>& member : elementsOf(query<ICompositeLayer>(meant)))
    members +=
        narrow(nameOfLayer(member.get()).view()) + " " + narrow(definitionOf(member.get()).view()) + ";";
  EXPECT_EQ(members, "Dots NUM > 2;Joined ;");
}

// Outside of their group there may be one of that name, with the same data and other rows selected.
TEST_F(MapResults, StoredValuesMeanTheLayerInItsGroup) {
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(query<ILayer>(group)->put_Name(L"In"));
  const auto inner = layer(L"Dots", L"points");
  ASSERT_OK(group->Add(inner.get()));
  // The layer outside the group is added first and has the same name and data. A search that
  // ignored the group could stop there and copy just its selected rows.
  open(mapOf({selected(layer(L"Dots", L"points"), L"NUM < 2"), query<ILayer>(group)}, {}));
  const auto process = copying(L"In\\Dots");
  const std::string made = runAgain(process);
  ComPtr<IGPValue> value;
  ASSERT_OK(process->GetValue(L"in_features", value.out()));
  // The value goes through its stored form and comes back as another object. It has to find its
  // layer from what was stored, and here the name and the data fit two layers.
  value = query<IGPValue>(fromStoredForm(storedForm(value.get())));
  ASSERT_OK(process->PutValue(L"in_features", value.get()));
  EXPECT_EQ(runAgain(process), made);
  // The selection is made on the layer object in the map, after the value was restored. One row in
  // the copy shows that the value leads to that very layer and not to a copy of its earlier state.
  selected(inner, L"NUM = 3");
  EXPECT_TRUE(runAgain(process).starts_with("Feature Count: 1\n"));
}

// Layers stand in their package as they stand in the map.
TEST_F(MapResults, KeepTheGroupsAroundTheirLayers) {
  const auto outer = create<IGroupLayer>(CLSID_GroupLayer), inner = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(query<ILayer>(outer)->put_Name(L"In"));
  ASSERT_OK(query<ILayer>(inner)->put_Name(L"Deep"));
  ASSERT_OK(inner->Add(layer(L"Dots", L"points").get()));
  ASSERT_OK(outer->Add(query<ILayer>(inner).get()));
  for (const bool isTask : {false, true}) {
    SCOPED_TRACE(isTask);
    // Results and tasks go to different places, but the last folder is "package" both times
    // because its name becomes part of the layer's path below.
    const auto into = folder.path() / (isTask ? "task" : "result") / "package";
    // Opened anew in each round, since the one before ended with the unpacked map open.
    open(mapOf({query<ILayer>(outer)}, {}));
    const auto process = copying(L"In\\Deep\\Dots");
    runAgain(process);
    isTask ? packTask(process, into) : packLast(into);
    const auto there = mapOf({}, {});
    opened(into, there);
    open(there);
    ComPtr<ILayer> found;
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->FindMapLayer(L"package\\In\\Deep\\Dots", found.out()));
    EXPECT_TRUE(found);
  }
}

// Also their toolboxes: those of the folder are the ones that came with it.
TEST_F(MapResults, GoAlongWithTheFolderOfTheirMap) {
  const auto town = folder.path() / "town", elsewhere = folder.path() / "elsewhere";
  fs::create_directories(town / "tools");
  // The geodatabase is closed before its files are copied.
  closeWorkspace();
  fs::copy(folder.path() / "city.gdb", town / "own.gdb", fs::copy_options::recursive);
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  const std::wstring file = (town / "town.mxd").wstring();
  ASSERT_OK(document->New(file.c_str()));
  ASSERT_OK(document->get_Map(0, map.out()));
  ASSERT_OK(map->AddLayer(selected(layer(L"Some", L"town/own.gdb/points"), L"NUM > 1").get()));
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  open(map);
  std::vector<std::string> made;
  consolidation::ToolboxState state{create<IArray>(CLSID_Array), "", create<IArray>(CLSID_Array)};
  // Three inputs in different positions: a layer of the map, data inside the folder that will be
  // packed, and data outside it.
  for (const std::wstring& name :
       {std::wstring(L"Some"), folder.file(L"town/own.gdb/points"), folder.file(L"city.gdb/springs")}) {
    const auto process = copying(name.c_str());
    made.push_back(runAgain(process));
    ASSERT_OK(state.results->Add(process.get()));
  }
  // One toolbox lies within the folder, in tools, and one beside it. The first should keep its
  // place and the second has to be fetched.
  for (const auto& place : {town / "tools", folder.path()}) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IName> name;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(place.wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(place == folder.path() ? L"Far" : L"Near",
                                                                 L"own", toolbox.out()));
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Copy", L"", L"", L"", nullptr, nullptr));
    ASSERT_OK(query<IDataset>(toolbox)->get_FullName(name.out()));
    ASSERT_OK(state.toolboxes->Add(name.get()));
  }
  consolidation::writeToolboxState(file, state);
  // State, map and document are let go before the folder is packed and later deleted. The map
  // pointer is used again for the packed document.
  state = {}, map.reset(), open(nullptr);
  ASSERT_OK(document->Close());

  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(town.wstring().c_str(), false, package.wstring(), nullptr, false, false,
                                      L"", nullptr, nullptr));
  takeSourcesAway();
  fs::remove_all(town), fs::remove(folder.path() / "Far.tbx");
  EXPECT_FALSE(holds(folder.path().string()));
  // The package is moved after it is made, so its documents can find their data only from where
  // they stand themselves.
  fs::rename(package, elsewhere);
  const auto packed = create<IMapDocument>(CLSID_MapDocument);
  ASSERT_OK(packed->Open((elsewhere / "town.mxd").wstring().c_str(), L""));
  ASSERT_OK(packed->get_Map(0, map.out()));
  open(map);
  ASSERT_TRUE(consolidation::readToolboxState((elsewhere / "town.mxd").wstring(), state));
  std::vector<std::string> again;
  for (const auto& process : elementsOf<IMdProcess>(state.results)) again.push_back(runAgain(process));
  EXPECT_EQ(again, made);
  std::string toolboxes;
  for (const auto& name : elementsOf<IName>(state.toolboxes)) {
    ComPtr<IUnknown> opened;
    ComPtr<IGPTool> tool;
    BString path;
    ASSERT_OK(name->Open(opened.out()));
    ASSERT_OK(query<IGPToolbox>(opened)->get_PathName(path.out()));
    EXPECT_OK(query<IGPToolbox>(opened)->OpenTool(L"Copy", tool.out()));
    // The part of the path up to the new folder is cut off, which leaves for instance
    // "/tools/Near.tbx".
    toolboxes += narrow(path.view()).substr(elsewhere.string().size()) + " ";
  }
  // The order is that in which they were added. Far.tbx came from outside and now lies at the top
  // of the package.
  EXPECT_EQ(toolboxes, "/tools/Near.tbx /Far.tbx ");
  // Two files in all: no toolbox was brought a second time under another name.
  EXPECT_EQ(test::run("find '" + elsewhere.string() + "' -name '*.tbx' | wc -l"), "2\n");
}

}  // namespace
}  // namespace qiro::test
