// Selecting and deleting, as scripts do it: what was selected is deleted, wherever the data lies, and nothing
// of what came later.
#include <thread>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/result.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "platform/server/environment.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/support/latebound.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/environment.h"
#include "tests/support/scriptedlayers.h"

namespace qiro::test {
namespace {

// Selects rows with one tool, deletes, copies or reads them with others, and checks by the rows
// that are left which ones were meant. Many tests copy "all", six points, to "lots", select there
// with "near", and then change the workspace, the data or the layer before a further tool names
// the rows. open() and showNoted() add what an application would have: a table opened directly,
// and a joined layer that tools find by its name. open() needs openWorkspace() first. Layers and
// maps that a test registers outlive the object that registered them, so the test takes them away
// again.
class Selections : public ScriptedLayers {
 protected:
  ComPtr<ITable> open(const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(features->OpenTable(name, table.out()));
    return table;
  }
  // The layer "noted lots": those that have a note of their number.
  static ComPtr<IFeatureLayer> showNoted(const ComPtr<ITable>& lots, const ComPtr<ITable>& notes) {
    // The inner join on NUM hides a lot that has no note of its number. The layer is registered
    // through a temporary object and stays known after it, so the caller removes "noted lots" when
    // it is done.
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IRelationshipClass> related;
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(lots).get()));
    EXPECT_OK(query<ILayer>(layer)->put_Name(L"noted lots"));
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(notes).get(), L"NUM",
                                          query<IObjectClass>(lots).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftInnerJoin));
    create<IGPUtilities>(CLSID_GPUtilities)->AddLayer(query<ILayer>(layer).get());
    return layer;
  }
};

TEST_F(Selections, HoldForTheirDataAlone) {
  // The same steps run for a bare name, a full path, a shapefile with its ending, and data in
  // memory. The last is used while the workspace is a folder that has no such data.
  const struct {
    std::wstring workspace, words;
  } places[] = {{folder.file(L"city.gdb"), L"lots"},
                {folder.file(L"city.gdb"), folder.file(L"city.gdb/lots")},
                {folder.path().wstring(), L"lots.shp"},
                {folder.path().wstring(), folder.file(L"lots.shp")},
                {folder.file(L"elsewhere"), L"in_memory/lots"}};
  std::filesystem::create_directory(folder.path() / "elsewhere");
  // Whatever words the data was selected by, the selection is reached by this plain name, without
  // folder or ending.
  const Variant selected(L"lots");
  for (const auto& place : places) {
    const Variant lots(place.words.c_str()), all(folder.file(L"city.gdb/all").c_str()),
        near(folder.file(L"city.gdb/near").c_str());
    gp.put(L"workspace", place.workspace.c_str());
    call(L"CopyFeatures_sample", {all, lots});
    call(L"SelectByLocation_sample", {lots, L"INTERSECT", near});
    call(L"DeleteFeatures_sample", {selected});
    // "near" meets one of the six points, so five are left.
    EXPECT_EQ(rows(place.words), 5) << narrow(place.words);
    call(L"DeleteFeatures_sample", {selected});  // what was selected is gone, and so it says
    Variant told;
    gp.call(L"GetMessages", {}, told);
    // A selection whose rows are gone is still a selection, of none. Were it taken for no
    // selection, the second delete would have removed the other five rows.
    EXPECT_NE(told.text().view().find(L"0 of 5 rows"), std::wstring_view::npos) << narrow(told.text().view());
    call(L"CopyFeatures_sample", {selected, L"in_memory/none"});  // an empty copy is made with a warning
    gp.call(L"GetMessages", {Variant(1)}, told);
    EXPECT_NE(told.text().view().find(L"ClearSelection"), std::wstring_view::npos) << narrow(place.words);
    // New rows take the place of those among which something was selected.
    call(L"SelectByLocation_sample", {lots, L"WITHIN_A_DISTANCE", near, Variant(2)});
    // Writing the data anew ends the selection of two rows that was just made. Six rows come in,
    // and the delete that follows takes them all and not two.
    call(L"CopyFeatures_sample", {all, lots});
    EXPECT_EQ(rows(place.words), 6);
    call(L"DeleteFeatures_sample", {lots});
    EXPECT_EQ(rows(place.words), 0) << narrow(place.words);
  }
}

// The points lie at (0,0), (1,1) … and are chosen by their distance from the first one.
TEST_F(Selections, AreChosenAnewUnlessTheyAreToBeChanged) {
  // The distances from the first point are 0, 1.41, 2.83, 4.24 and so on, so 0 chooses one point,
  // 1.5 chooses two and 3 chooses three. For example, 3 and then 1.5 with "Subtract" leaves one of
  // three, and 0 and then 3 with "And" leaves the one that both have.
  const struct {
    // The selections made before the one that is tested, in their order. No selection differs from
    // an empty one: "And" with 3 gives three rows when nothing was selected before, but no rows
    // once "Subtract" has emptied a selection.
    std::vector<std::pair<double, const wchar_t*>> before;
    double distance;
    const wchar_t* kind;
    int selected;
  } cases[] = {{{{3, L""}}, 1.5, L"", 2},
               {{{3, L""}}, 1.5, L"New", 2},
               {{{3, L""}}, 1.5, L"and", 2},
               {{{3, L""}}, 1.5, L"Subtract", 1},
               {{{0, L""}}, 3, L"", 3},
               {{{0, L""}}, 3, L"And", 1},
               {{{0, L""}}, 3, L"Add", 3},
               {{{3, L""}}, 0, L"Add", 3},
               {{}, 3, L"And", 3},
               {{}, 3, L"Add", 3},
               // Of none that are selected.
               {{{0, L""}, {3, L"Subtract"}}, 3, L"And", 0},
               {{{0, L""}, {3, L"Subtract"}}, 3, L"Subtract", 0},
               {{{0, L""}, {3, L"Subtract"}}, 3, L"Add", 3},
               {{{0, L""}, {3, L"Subtract"}}, 3, L"", 3}};
  gp.put(L"workspace", path().c_str());
  const auto select = [&](const wchar_t* layer, double distance, const wchar_t* kind) {
    call(L"SelectByLocation_sample", {layer, L"WITHIN_A_DISTANCE", L"near", distance, kind});
  };
  for (const auto& each : cases) {
    // Written anew for each case, which ends the selection of the case before.
    call(L"CopyFeatures_sample", {L"all", L"lots"});
    for (const auto& [distance, kind] : each.before) select(L"lots", distance, kind);
    select(L"lots", each.distance, each.kind);
    // A copy takes just the selected rows, so its number of rows is the size of the selection.
    call(L"CopyFeatures_sample", {L"lots", L"copied"});
    EXPECT_EQ(rows(path(L"copied")), each.selected)
        << each.before.size() << " " << each.distance << narrow(each.kind);
  }
  // A path means all rows, whatever is selected.
  select(path(L"lots").c_str(), 3, L"And");
  call(L"CopyFeatures_sample", {L"lots", L"copied"});
  EXPECT_EQ(rows(path(L"copied")), 3);
  Variant result;
  // "Subtract" needs rows to take away from. A path brings no selection with it, so the call fails
  // although rows are selected under the name "lots"; "And" by the same path was accepted above.
  EXPECT_TRUE(
      FAILED(gp.call(L"SelectByLocation_sample",
                     {path(L"lots").c_str(), L"INTERSECT", L"near", Variant(), L"Subtract"}, result)));
  EXPECT_NE(gp.thrown().view().find(L"Nothing is selected in 'lots'"), std::wstring_view::npos)
      << narrow(gp.thrown().view());
}

// An application selects in a layer that no map has, then opens a map with another one of that name.
TEST_F(Selections, OfALayerWithoutAMapDoNotStandForThoseOfAMapThatIsOpenedLater) {
  openWorkspace();
  // Makes two layers that share a name and a table. They differ in the definition: the one for the
  // map shows only NUM 4 and 5.
  const auto lots = [&](const wchar_t* definition) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(open(L"all")).get()));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(definition));
    EXPECT_OK(query<ILayer>(layer)->put_Name(L"lots"));
    return query<ILayer>(layer);
  };
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto map = create<IMap>(CLSID_Map);
  call(L"SelectByLocation_sample",
       {Variant(query<IUnknown>(lots(L"")).get()), L"INTERSECT", path(L"near").c_str()});
  ASSERT_OK(map->AddLayer(lots(L"NUM > 3").get()));
  ASSERT_OK(utilities->putref_Map(map.get()));
  // The name has to mean the layer of the map, so rows 4 and 5 go. If the earlier selection
  // answered to it, row 0 would go instead.
  call(L"DeleteFeatures_sample", {L"lots"});
  // The map is known beyond the object that it was given to, so it is taken away before the test
  // ends.
  ASSERT_OK(utilities->putref_Map(nullptr));
  EXPECT_EQ(ask("SELECT group_concat(NUM) FROM \"all\""), "0,1,2,3");
}

// Whoever looks at the map selects there, and names its layer, whatever a tool has selected among rows of its own.
TEST_F(Selections, AreThoseOfTheOpenMapForWhoNamesItsLayer) {
  openWorkspace();
  const Variant near(path(L"near").c_str()), copy(path(L"copy").c_str());
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto map = create<IMap>(CLSID_Map);
  const auto shown = query<ILayerSelection>(layer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(open(L"all")).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"lots"));
  ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
  ASSERT_OK(create<IGPUtilitiesMap>(CLSID_GPUtilities)->putref_Map(map.get()));
  const Variant result = call(L"SelectByLocation_sample", {L"lots", L"INTERSECT", near});
  // A value with the name and the data of the map's layer, but with a condition of its own.
  // Selecting among its rows must leave the layer of the map alone.
  const auto made = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
  ComPtr<IGPValue> data;
  ASSERT_OK(dataTypeByName(L"DEFeatureClass")->CreateValue(path(L"all").c_str(), data.out()));
  ASSERT_OK(query<IGPLayer>(made)->put_NameString(L"lots"));
  ASSERT_OK(query<IGPLayer>(made)->putref_DataElement(query<IDataElement>(data).get()));
  ASSERT_OK(made->put_WhereClause(L"NUM < 4"));
  // The first round gives the result of the tool that selected in the map's layer, the second the
  // value made by hand. isOfMap tells whether the selection has to arrive in the layer of the map.
  for (const auto& [given, isOfMap] :
       {std::pair(result, true), {Variant(query<IUnknown>(made).get()), false}}) {
    ASSERT_OK(shown->Clear());
    call(L"SelectByLocation_sample", {given, L"WITHIN_A_DISTANCE", near, Variant(2)});
    EXPECT_EQ(told(layer, &ILayerSelectionUse::get_UsesLayerSelection) != VARIANT_FALSE, isOfMap);
    // The user selects NUM 3, 4 and 5 after the tool has chosen rows 0 and 1. In both rounds
    // "lots" must then give the user's rows and not those of the tool.
    ASSERT_OK(shown->SelectFeatures(where(L"NUM > 2").get(), qiroSelectionResultNew, VARIANT_FALSE));
    call(L"CopyFeatures_sample", {L"lots", copy});
    EXPECT_EQ(ask("SELECT group_concat(NUM) FROM copy"), "3,4,5");
  }
  ASSERT_OK(create<IGPUtilitiesMap>(CLSID_GPUtilities)->putref_Map(nullptr));
}

// Before rows were selected, by whatever way: as a name in a model, in a variable, as a text, or as data that was found.
TEST_F(Selections, CountForValuesThatWereMadeBefore) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto layerType = dataTypeByName(L"GPFeatureLayer");
  // The functions from here on make different kinds of value that mean "lots". The loop calls them
  // once the data is written and before rows of it are selected. The functions found and ofType
  // set the current workspace first, since a bare name has to be looked up somewhere.
  const auto named = [] {
    const auto value = create<IGPValue>(CLSID_GPFeatureLayer);
    ComPtr<IGPMessage> refusal;
    value->SetAsText(L"lots", refusal.out());
    return value;
  };
  const auto variable = [&] {
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(L"chosen"), made->putref_DataType(layerType.get()), made->putref_Value(named().get());
    return query<IGPValue>(made);
  };
  const auto text = [] {
    const auto made = create<IGPString>(CLSID_GPString);
    made->put_Value(L"lots");
    return query<IGPValue>(made);
  };
  const auto found = [&] {
    ComPtr<IGPValue> value;
    EXPECT_OK(utilities->put_CurrentWorkspace(path().c_str()));
    EXPECT_OK(utilities->MakeValueForType(L"lots", layerType.get(), value.out()));
    return value;
  };
  const auto ofType = [&] {
    ComPtr<IGPValue> value;
    EXPECT_OK(utilities->put_CurrentWorkspace(path().c_str()));
    EXPECT_OK(layerType->CreateValue(L"lots", value.out()));
    return value;
  };
  // The condition applies besides the selection: of the rows 0 and 1 only NUM 1 meets it, so one
  // row goes and five stay.
  const auto narrowed = [&] {
    const auto value = named();
    query<IGPFeatureLayer>(value)->put_WhereClause(L"NUM = 1");
    return value;
  };
  const struct {
    const char* name;
    std::function<ComPtr<IGPValue>()> make;
    int left;
  } cases[] = {{"name", named, 4},  {"variable", variable, 4},        {"text", text, 4},
               {"found", found, 4}, {"found by the type", ofType, 4}, {"with a condition", narrowed, 5}};
  gp.put(L"workspace", path().c_str());
  ASSERT_OK(geoprocessor->SetEnvironment(L"workspace", Variant(path().c_str())));
  const auto deleteRowsOf = [&](const ComPtr<IGPValue>& value) {
    // The value is put into a process as the object that it is. Passed as words it would be made
    // anew for the call, after the selection, and the test would show nothing about older values.
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ComPtr<IGPTool> tool;
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString told;
    const auto runs = query<IGeoProcessorImpl>(geoprocessor);
    EXPECT_OK(runs->FindTool(L"DeleteFeatures_sample", tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    EXPECT_OK(process->PutValue(L"in_features", value.get()));
    EXPECT_OK(runs->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out()));
    if (result) result->get_Messages(messages.out());
    if (messages) query<IGPMessage>(messages)->get_Description(told.out());
    return narrow(told.view());
  };
  // RemoveLayer is repeated for as long as it succeeds, because several layers may have the name
  // and one left from the round before could answer to it.
  for (const auto& [name, make, left] : cases) {
    while (utilities->RemoveLayer(L"lots") == S_OK) continue;
    call(L"CopyFeatures_sample", {all, L"lots"});
    // The order matters: the value is made first and the rows are selected after it.
    const auto value = make();
    call(L"SelectByLocation_sample", {L"lots", L"WITHIN_A_DISTANCE", near, Variant(2)});
    const std::string told = deleteRowsOf(value);
    EXPECT_EQ(rows(path(L"lots")), left) << name << ": " << told;
    // Rows 0 and 1 lie within the distance of 2, so the message says 2 of 6, or 1 of 6 where the
    // condition narrows them further.
    EXPECT_NE(told.find(left == 4 ? "2 of 6 rows of 'lots' are selected" : "1 of 6 rows"), std::string::npos)
        << name << ": " << told;
  }

  // A map is opened whose layer has the name.
  while (utilities->RemoveLayer(L"lots") == S_OK) continue;
  call(L"CopyFeatures_sample", {all, L"lots"});
  const auto before = named();
  openWorkspace();
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto map = create<IMap>(CLSID_Map);
  EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(open(L"lots")).get()));
  EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM > 3"));
  EXPECT_OK(query<ILayer>(layer)->put_Name(L"lots"));
  ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
  ASSERT_OK(query<IGPUtilitiesMap>(utilities)->putref_Map(map.get()));
  const std::string told = deleteRowsOf(before);
  ASSERT_OK(query<IGPUtilitiesMap>(utilities)->putref_Map(nullptr));
  // The layer shows NUM 4 and 5. These two go and four rows stay, though the value is older than
  // the map.
  EXPECT_EQ(rows(path(L"lots")), 4) << told;

  // Others in the map have it too, before and behind. A value that has found its data means the layer of this.
  ComPtr<IGPValue> ofData;
  ASSERT_OK(layerType->CreateValue(L"lots", ofData.out()));
  const auto crowded = create<IMap>(CLSID_Map);
  for (const wchar_t* const data : {L"all", L"lots", L"all"}) {
    const auto each = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(each->putref_FeatureClass(query<IFeatureClass>(open(data)).get()));
    EXPECT_OK(query<ILayerDefinition>(each)->put_DefinitionExpression(L"NUM < 1"));
    EXPECT_OK(query<ILayer>(each)->put_Name(L"lots"));
    ASSERT_OK(crowded->AddLayer(query<ILayer>(each).get()));
  }
  ASSERT_OK(query<IGPUtilitiesMap>(utilities)->putref_Map(crowded.get()));
  const std::string after = deleteRowsOf(ofData);
  ASSERT_OK(query<IGPUtilitiesMap>(utilities)->putref_Map(nullptr));
  // Each of the three layers shows just NUM 0. One row goes from the four of "lots", and "all"
  // keeps its six, although the layers on it were added first and last.
  EXPECT_EQ(rows(path(L"lots")), 3) << after;
  EXPECT_EQ(rows(path(L"all")), 6) << after;
}

// Rows of the new data are not those that were selected: nobody knows which ones are meant.
TEST_F(Selections, EndWhenAnotherProgramWritesTheirDataAnew) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  // The data is written anew by ogr2ogr, a process of its own: once into the GeoPackage and once
  // as a shapefile. The tools here can learn of that only from the data itself.
  const struct {
    std::wstring workspace;
    const wchar_t *words, *beside;
    std::string write;  // the name follows
  } places[] = {
      {path(), L"lots", L"beside", "ogr2ogr -update -overwrite " + file() + " " + file() + " all -nln "},
      {folder.path().wstring(), L"lots.shp", L"beside.shp",
       "cd " + folder.path().string() + " && ogr2ogr -overwrite . " + file() + " all -nln "}};
  for (const auto& place : places) {
    const Variant lots(place.words);
    const auto write = [&](const char* name) { ASSERT_EQ(std::system((place.write + name).c_str()), 0); };
    gp.put(L"workspace", place.workspace.c_str());
    call(L"CopyFeatures_sample", {all, lots});
    call(L"SelectByLocation_sample", {lots, L"INTERSECT", near});
    // In the GeoPackage this changes the same file, and in the folder it adds a neighbour. Neither
    // touches "lots", so the delete still takes its one selected row.
    write("beside");
    call(L"DeleteFeatures_sample", {lots});  // what is written beside them ends no selection
    EXPECT_EQ(rows(place.words), 5);

    call(L"SelectByLocation_sample", {lots, L"WITHIN_A_DISTANCE", near, Variant(2)});
    write("lots");
    Variant result;
    // The same call is made twice: a refusal must not end the selection, or the second try would
    // take all six rows.
    for (const auto& arguments : {std::vector<Variant>{lots}, {lots}}) {
      EXPECT_TRUE(FAILED(gp.call(L"DeleteFeatures_sample", arguments, result))) << narrow(place.words);
      EXPECT_NE(gp.thrown().view().find(L"was written anew since rows of it were selected"),
                std::wstring_view::npos)
          << narrow(gp.thrown().view());
    }
    EXPECT_EQ(rows(place.words), 6) << narrow(place.words);

    // Selecting again is the way out of the refusal. The new selection belongs to the new data,
    // and one of its six rows goes.
    call(L"SelectByLocation_sample", {lots, L"INTERSECT", near});  // in the new data
    call(L"DeleteFeatures_sample", {lots});
    EXPECT_EQ(rows(place.words), 5) << narrow(place.words);
    call(L"SelectByLocation_sample", {lots, L"WITHIN_A_DISTANCE", near, Variant(2)});
    write("lots");
    call(L"CopyFeatures_sample", {all, lots});  // a tool of ours: all rows are meant
    call(L"DeleteFeatures_sample", {lots});
    EXPECT_EQ(rows(place.words), 0) << narrow(place.words);
  }
}

// People keep a copy beside their data, which looks the same, and put other data in its place while nobody has it open.
TEST_F(Selections, MeanNoRowsOfOtherDataWhereTheirsIsGone) {
  const Variant lots(folder.file(L"lots.shp").c_str()), near(path(L"near").c_str());
  const std::string write = "ogr2ogr -overwrite . " + file() + " all -nln lots";
  const auto run = [&](const std::string& command) {
    ASSERT_EQ(std::system(("cd " + folder.path().string() + " && " + command).c_str()), 0);
  };
  // The data is written over in one step, or removed and then written. As the delete is tried
  // after every step, the second case meets first no data and then other data, and must fail both
  // times.
  for (const auto& steps : {std::vector<std::string>{write}, {"rm lots.*", write}}) {
    SCOPED_TRACE(steps.front());
    call(L"CopyFeatures_sample", {path(L"all").c_str(), lots});
    // The option -p keeps the times, and ${part#*.} cuts the name up to its first point, so
    // lots.shp becomes copy.shp. The copy has the content and times of the data that rows are
    // selected in, and must not be taken for it.
    run("for part in lots.*; do cp -p $part copy.${part#*.}; done");
    call(L"SelectByLocation_sample", {lots, L"INTERSECT", near});
    for (const std::string& step : steps) {
      run(step);
      Variant result;
      EXPECT_TRUE(FAILED(gp.call(L"DeleteFeatures_sample", {L"lots"}, result)));
    }
    // Six rows in both: neither the new data nor the copy has lost one.
    EXPECT_EQ(rows(folder.file(L"lots.shp")), 6);
    EXPECT_EQ(rows(folder.file(L"copy.shp")), 6);
  }
}

// A disk is away for a moment, while a dialog looks at the layer that it was given.
TEST_F(Selections, ComeBackWithTheirData) {
  openWorkspace();
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(open(L"all")).get()));
  EXPECT_OK(query<ILayer>(layer)->put_Name(L"chosen"));
  EXPECT_OK(query<ILayerSelection>(layer)->SelectFeatures(where(L"NUM > 3").get(), qiroSelectionResultNew,
                                                          VARIANT_FALSE));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  ComPtr<IGPValue> value;
  ComPtr<IFeatureClass> data;
  // The value is made while the file is still there and decoded while it is away.
  ASSERT_OK(dataTypeByName(L"GPFeatureLayer")->CreateValue(L"chosen", value.out()));
  std::filesystem::rename(file(), file() + ".away");
  // This failure must leave the layer and its selection as they are. The copy made after the file
  // is back still has the two rows 4 and 5, not six and not none.
  EXPECT_TRUE(FAILED(utilities->DecodeFeatureLayer(value.get(), data.out(), nullptr)));
  std::filesystem::rename(file() + ".away", file());
  call(L"CopyFeatures_sample", {L"chosen", L"in_memory/copied"});
  EXPECT_EQ(rows(L"in_memory/copied"), 2);
  EXPECT_OK(utilities->RemoveLayer(L"chosen"));
}

// Each night a copy of the same template is filled, and put in the place of yesterday's.
TEST_F(Selections, MeanNoRowsOfAnotherFileOfTheSameTemplate) {
  call(L"CopyFeatures_sample", {path(L"all").c_str(), path(L"lots").c_str()});
  // The two files hold the same bytes when the copy is made, so names, ids and values do not tell
  // them apart. It is the file itself that is another one.
  const std::string copy = "cp " + file() + " " + file() + ".new";
  ASSERT_EQ(std::system(copy.c_str()), 0);
  call(L"SelectByLocation_sample", {path(L"lots").c_str(), L"INTERSECT", path(L"near").c_str()});
  ASSERT_EQ(std::system(("mv " + file() + ".new " + file()).c_str()), 0);
  Variant result;
  // The selected id exists in the new file as well, so going by the id would delete a row that
  // nobody has chosen. The call has to fail, and six rows stay.
  EXPECT_TRUE(FAILED(gp.call(L"DeleteFeatures_sample", {L"lots"}, result)));
  EXPECT_EQ(rows(path(L"lots")), 6);
}

// None of them is there any more, and the new rows have smaller ids: nothing would be copied over last month's output.
TEST_F(Selections, AreNoEmptyOnesWhenNewDataHasOtherIds) {
  // Without a spatial index the table has no update triggers for it. Those of a GeoPackage call
  // functions such as ST_IsEmpty, which plain SQLite does not have, and the ids are changed by an
  // UPDATE below.
  const std::string make = "cd " + folder.path().string() + " && ogr2ogr -update -overwrite towns.gpkg " +
                           file() + " all -nln lots -lco FID=fid -lco SPATIAL_INDEX=NO";
  // The option -update needs a file that exists, so towns.gpkg is first made with "near" alone.
  ASSERT_EQ(
      std::system(("cd " + folder.path().string() + " && ogr2ogr towns.gpkg " + file() + " near").c_str()),
      0);
  ASSERT_EQ(std::system(make.c_str()), 0);
  // The ids now lie above 100, and so do those of the two rows that get selected. When the table
  // is made again its ids are small and no selected one is found: a selection read by ids alone
  // would be empty, with no sign that the data has changed.
  ASSERT_EQ(askSqlite((folder.path() / "towns.gpkg").string(), "UPDATE lots SET fid = fid + 100"), "");
  const Variant near(path(L"near").c_str()), out(path(L"out").c_str());
  call(L"CopyFeatures_sample", {path(L"all").c_str(), out});
  call(L"SelectByLocation_sample",
       {folder.file(L"towns.gpkg/lots").c_str(), L"WITHIN_A_DISTANCE", near, Variant(2)});
  ASSERT_EQ(std::system(make.c_str()), 0);
  Variant result;
  EXPECT_TRUE(FAILED(gp.call(L"CopyFeatures_sample", {L"lots", out}, result)));
  EXPECT_NE(gp.thrown().view().find(L"was written anew since rows of it were selected"),
            std::wstring_view::npos)
      << narrow(gp.thrown().view());
  // The output of the earlier copy is whole: the call has failed without writing over it.
  EXPECT_EQ(rows(path(L"out")), 6);
}

// Somebody looks there in between. In a GeoPackage of another program the rows alone tell that they are others.
TEST_F(Selections, MeanNoRowsThatComeIntoAnEmptiedTable) {
  const std::string towns = (folder.path() / "towns.gpkg").string();
  const std::string fill = "ogr2ogr -update -append " + towns + " " + file() + " all -nln lots";
  ASSERT_EQ(std::system(("ogr2ogr " + towns + " " + file() + " all -nln lots").c_str()), 0);
  call(L"CopyFeatures_sample", {path(L"near").c_str(), path(L"none").c_str(), L"NUM < 0"});
  // "none" is an empty copy, so selecting with it gives a selection that has no rows.
  for (const wchar_t* const selecting : {L"near", L"none"}) {
    call(L"SelectByLocation_sample",
         {folder.file(L"towns.gpkg/lots").c_str(), L"INTERSECT", path(selecting).c_str()});
    // Without its entry in sqlite_sequence the table counts from 1 again, so the rows that are
    // filled in get the ids of the deleted ones.
    ASSERT_EQ(askSqlite(towns, "DELETE FROM lots; DELETE FROM sqlite_sequence WHERE name = 'lots'"), "");
    call(L"CopyFeatures_sample", {L"lots", path(L"copy").c_str()});
    EXPECT_EQ(rows(path(L"copy")), 0);
    ASSERT_EQ(std::system(fill.c_str()), 0);
    Variant result;
    // Where a row had been selected the delete must fail, since the row with its id is another
    // one. Where none had been, the delete succeeds and takes nothing. Six rows are left either
    // way.
    EXPECT_EQ(FAILED(gp.call(L"DeleteFeatures_sample", {L"lots"}, result)),
              std::wstring_view(selecting) == L"near");
    EXPECT_EQ(askSqlite(towns, "SELECT count(*) FROM lots"), "6");
  }
}

// Changes the working folder, which the whole process shares, and puts it back at the end of the
// scope, also when an ASSERT leaves the test early.
struct CurrentFolder {
  explicit CurrentFolder(const std::filesystem::path& folder) { std::filesystem::current_path(folder); }
  ~CurrentFolder() { std::filesystem::current_path(before); }
  // Initialized before the body of the constructor runs, so it holds the folder from before the
  // change.
  std::filesystem::path before = std::filesystem::current_path();
};

// The name means what was selected last, or written last; in another workspace it means that one's own data, and
// what lies in the current folder by chance is never meant.
TEST_F(Selections, AreReachedByTheirNameThoughOtherDataIsCalledSo) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  const Variant elsewhere(folder.file(L"elsewhere").c_str());
  std::filesystem::create_directory(folder.path() / "elsewhere");
  const CurrentFolder current(folder.path());
  // This shapefile lies in the current folder. If the bare name led to it while another workspace
  // is set, copied() would give 6 instead of 1.
  call(L"CopyFeatures_sample", {all, folder.file(L"lots.shp").c_str()});
  gp.put(L"workspace", path().c_str());
  call(L"CopyFeatures_sample", {all, L"lots"});
  call(L"CopyFeatures_sample", {all, L"in_memory/lots"});
  // Looks the bare name up anew at each call: 1 means that the selection was found, and 6 that it
  // was data with nothing selected.
  const auto copied = [&] {
    call(L"CopyFeatures_sample", {L"lots", L"in_memory/copied"});
    return rows(L"in_memory/copied");
  };
  call(L"SelectByLocation_sample", {L"in_memory/lots", L"INTERSECT", near});
  EXPECT_EQ(copied(), 1);
  // The new folder has no data called "lots", so nothing there claims the name and it still means
  // the selection in memory.
  gp.put(L"workspace", elsewhere);
  EXPECT_EQ(copied(), 1);
  gp.put(L"workspace", folder.path().wstring().c_str());
  EXPECT_EQ(copied(), 6) << "the shapefile of this workspace";
  gp.put(L"workspace", path().c_str());
  EXPECT_EQ(copied(), 1) << "where the rows were selected";
  gp.put(L"workspace", (path() + L"/").c_str());
  std::thread([&] {
    EXPECT_EQ(copied(), 1) << "in whichever thread, and however its path is written";
  }).join();
  call(L"CopyFeatures_sample", {L"lots", folder.file(L"elsewhere/lots.shp").c_str()});
  EXPECT_EQ(copied(), 1) << "what is written elsewhere has a path";
  // The output is written under the bare name into the workspace, so from now on the name means
  // this data and no longer the selection.
  call(L"CopyFeatures_sample", {all, L"lots"});
  EXPECT_EQ(copied(), 6) << "what was written last";
}

// Without a workspace. It had selected in the first folder again.
TEST_F(Selections, AreMadeInEachFolderThatAScriptGoesTo) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  const CurrentFolder current(folder.path());
  const std::wstring places[] = {folder.file(L"east"), folder.file(L"west")};
  // With no workspace set, the bare name is looked up in the current folder, which the second loop
  // changes between two uses of the same word. If "lots" stayed with the first folder, the one
  // called west would keep its six rows.
  gp.put(L"workspace", L"");
  for (const std::wstring& place : places) {
    std::filesystem::create_directory(place);
    call(L"CopyFeatures_sample", {all, (place + L"/lots.shp").c_str()});
  }
  for (const std::wstring& place : places) {
    std::filesystem::current_path(place);
    call(L"SelectByLocation_sample", {L"lots", L"INTERSECT", near});
    call(L"DeleteFeatures_sample", {L"lots"});
  }
  for (const std::wstring& place : places) EXPECT_EQ(rows(place + L"/lots.shp"), 5) << narrow(place);
}

// By whichever of them rows were selected.
TEST_F(Selections, AreReachedByAllNamesOfTheirData) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  const struct {
    std::wstring place;
    std::vector<const wchar_t*> names;
  } places[] = {{folder.path().wstring(), {L"lots", L"lots.shp", L"LOTS.shp", L"./lots.shp", L".//Lots"}},
                {path(), {L"lots", L"LOTS", L"./lots"}}};
  for (const auto& [place, names] : places) {
    gp.put(L"workspace", place.c_str());
    call(L"CopyFeatures_sample", {all, L"lots"});
    // Each name is tried for selecting together with each for reading, which makes 25 pairs in the
    // folder and 9 in the GeoPackage. A single row in the copy shows that both names led to the
    // same selection.
    for (const wchar_t* const selected : names) {
      call(L"SelectByLocation_sample", {selected, L"INTERSECT", near});
      for (const wchar_t* const said : names) {
        call(L"CopyFeatures_sample", {said, L"in_memory/copied"});
        EXPECT_EQ(rows(L"in_memory/copied"), 1) << narrow(selected) << ", " << narrow(said);
        Variant isShapefile;
        gp.call(L"Exists", {said, L"ShapeFile"}, isShapefile);
        EXPECT_EQ(isShapefile.boolVal != VARIANT_FALSE, place != path()) << narrow(said);
      }
      // Ends the selection under the name that made it, so the next name begins without one.
      call(L"ClearSelection_management", {selected});
    }
  }

  // Now there is a second shapefile whose name is in capitals, which needs a file system that
  // tells the cases apart. The exact name then wins: LOTS is a file of its own with six rows, and
  // what is selected in lots does not count for it.
  for (const std::string ending : {".shp", ".shx", ".dbf"})
    std::filesystem::copy(folder.path() / ("lots" + ending), folder.path() / ("LOTS" + ending));
  gp.put(L"workspace", folder.path().wstring().c_str());
  for (const wchar_t* const selected : {L"lots", L"lots.shp"})
    for (const wchar_t* const other : {L"LOTS", L"LOTS.shp"}) {
      call(L"SelectByLocation_sample", {selected, L"INTERSECT", near});
      call(L"CopyFeatures_sample", {other, L"in_memory/copied"});
      EXPECT_EQ(rows(L"in_memory/copied"), 6)
          << "another file: " << narrow(selected) << ", " << narrow(other);
    }
}

// Their data is known by itself: what is written under the name that it had once is other data.
TEST_F(Selections, StayInDataThatIsRenamed) {
  const Variant all(path(L"all").c_str()), near(path(L"near").c_str());
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const std::wstring& lots :
       {std::wstring(L"in_memory/lots"), path(L"lots"), folder.file(L"lots.shp")}) {
    ComPtr<IUnknown> data;
    gp.put(L"workspace", FileSystemPath(lots.c_str()).GetPath());
    call(L"CopyFeatures_sample", {all, lots.c_str()});
    // The result is kept as a value: after the renaming it still has to lead to the one row that
    // was selected.
    const Variant selected = call(L"SelectByLocation_sample", {lots.c_str(), L"INTERSECT", near});
    ASSERT_OK(utilities->OpenDatasetFromPath(lots.c_str(), data.out()));
    // An application has a layer of its own there.
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<ISelectionSet> chosen;
    layer->putref_FeatureClass(query<IFeatureClass>(data).get());
    query<ILayer>(layer)->put_Name(L"chosen");
    // A second selection on the same data, NUM 3 to 5, which belongs to the layer of the
    // application. It has to follow the renaming as well.
    ASSERT_OK(query<ITable>(data)->Select(where(L"NUM > 2").get(), qiroSelectionTypeIDSet,
                                          qiroSelectionOptionNormal, nullptr, chosen.out()));
    query<ILayerSelection>(layer)->putref_SelectionSet(chosen.get());
    ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));

    // The object data stands for the renamed table from here on, while the next copy puts six new
    // rows under the old name.
    ASSERT_OK(query<IDataset>(data)->Rename(L"renamed"));
    call(L"CopyFeatures_sample", {all, lots.c_str()});
    const auto copied = [&](const Variant& words) {
      call(L"CopyFeatures_sample", {words, L"in_memory/copied"});
      return rows(L"in_memory/copied");
    };
    EXPECT_EQ(copied(L"lots"), 6) << "the name is that of the new data";
    EXPECT_EQ(copied(L"chosen"), 3) << narrow(lots);
    // The layer file is tried for the data on the disk, whose paths begin with a slash, and not
    // for the data in memory.
    if (lots.starts_with(L"/")) {
      ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"chosen.lyr").c_str()));
      EXPECT_EQ(copied(folder.file(L"chosen.lyr").c_str()), 3) << narrow(lots);
    }
    utilities->RemoveLayer(L"chosen");
    Variant told;
    gp.call(L"DeleteFeatures_sample", {selected}, told);
    gp.call(L"GetMessages", {}, told);
    std::int32_t left = 0;
    // Counts in the renamed data, through the object opened before: the selected row is gone and
    // five are left. The data that now has the old name keeps its six.
    query<ITable>(data)->RowCount(nullptr, &left);
    EXPECT_EQ(left, 5) << narrow(lots) << narrow(told.text().view());
    EXPECT_EQ(rows(lots), 6) << narrow(lots);
    query<IDataset>(data)->Delete();
  }
}

// Whoever has selected a few rows in an application's layer does not mean all new ones, whoever wrote them.
TEST_F(Selections, OfLayersOfAnApplicationNeverGrowToAllRowsOfNewData) {
  const Variant all(path(L"all").c_str()), chosen(L"chosen");
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const std::wstring& lots : {path(L"lots"), folder.file(L"lots.shp")}) {
    ComPtr<IUnknown> data;
    call(L"CopyFeatures_sample", {all, lots.c_str()});
    ASSERT_OK(utilities->OpenDatasetFromPath(lots.c_str(), data.out()));
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    layer->putref_FeatureClass(query<IFeatureClass>(data).get());
    query<ILayer>(layer)->put_Name(L"chosen");
    ASSERT_OK(query<ILayerSelection>(layer)->SelectFeatures(where(L"NUM > 2").get(), qiroSelectionResultNew,
                                                            VARIANT_FALSE));
    ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
    // Gives up the test's own reference before the data is written over; the layer stays
    // registered.
    data.reset();
    call(L"CopyFeatures_sample", {all, lots.c_str()});
    Variant result;
    // For a selection that a tool made by name, such a copy means that all rows count again. A
    // layer of an application has to refuse instead, or the three chosen rows would grow to six.
    EXPECT_TRUE(FAILED(gp.call(L"DeleteFeatures_sample", {chosen}, result))) << narrow(lots);
    EXPECT_NE(gp.thrown().view().find(L"Select them again"), std::wstring_view::npos)
        << narrow(gp.thrown().view());
    EXPECT_EQ(rows(lots), 6) << narrow(lots);
    // Clearing the selection says that all rows are meant, and the same delete then empties the
    // new data.
    call(L"ClearSelection_management", {chosen});
    call(L"DeleteFeatures_sample", {chosen});
    EXPECT_EQ(rows(lots), 0) << narrow(lots);
    utilities->RemoveLayer(L"chosen");
  }
}

// A layer is no name for new data.
TEST_F(Selections, AndTheirLayersTakeNoRowsWhenTheirDataIsDeleted) {
  const Variant all(path(L"all").c_str());
  // A shapefile made for the bare name would land in the current folder, so this is the folder of
  // the test. The check for "lots.shp" below is relative to it.
  const CurrentFolder current(folder.path());
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const std::wstring& lots :
       {std::wstring(L"in_memory/lots"), path(L"lots"), folder.file(L"lots.shp")}) {
    ComPtr<IUnknown> data;
    call(L"CopyFeatures_sample", {all, lots.c_str()});
    ASSERT_OK(utilities->OpenDatasetFromPath(lots.c_str(), data.out()));
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    layer->putref_FeatureClass(query<IFeatureClass>(data).get());
    query<ILayer>(layer)->put_Name(L"lots");
    ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
    // The layer stays registered while its data goes. Its name then belongs to a layer without
    // data and is not free for a new output, so the append has to fail and leave no new shapefile
    // behind.
    ASSERT_OK(query<IDataset>(data)->Delete());
    data.reset();
    Variant result;
    EXPECT_TRUE(FAILED(gp.call(L"Append_sample", {all, L"lots"}, result))) << narrow(lots);
    EXPECT_FALSE(std::filesystem::exists("lots.shp"));
    utilities->RemoveLayer(L"lots");
  }
}

// A path means the data, however it is written, and what is selected costs no open file.
TEST_F(Selections, AreReachedByTheNameOfTheirLayerUntilSomebodyEndsThem) {
  const std::wstring lots = folder.file(L"lots.shp");
  call(L"CopyFeatures_sample", {path(L"all").c_str(), lots.c_str()});
  call(L"SelectByLocation_sample", {lots.c_str(), L"INTERSECT", path(L"near").c_str()});
  call(L"CopyFeatures_sample",
       {path(L"all").c_str(), L"in_memory/copied"});  // whose result takes the other's place
  // The links in /proc/self/fd name the files that this process holds open. The prefix "lots."
  // covers the parts of the shapefile, whatever their endings.
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    // With an error code read_symlink does not throw when a descriptor has been closed in the
    // meantime. The path is then empty and does not match.
    std::error_code gone;
    const std::string open = std::filesystem::read_symlink(entry.path(), gone).string();
    EXPECT_FALSE(open.starts_with((folder.path() / "lots.").string())) << open;
  }
  const auto copied = [&](const std::wstring& words) {
    call(L"CopyFeatures_sample", {words.c_str(), L"in_memory/copied"});
    return rows(L"in_memory/copied");
  };
  EXPECT_EQ(copied(L"lots"), 1);
  // By its path the data has six rows; the selection of one belongs to the name alone.
  EXPECT_EQ(copied(lots), 6);
  EXPECT_EQ(copied(folder.path().wstring() + L"/./lots.shp"), 6);
  // Clearing by the path ends nothing. The message points to the name that the selection is kept
  // under, and the copy made after it still has one row.
  call(L"ClearSelection_management", {lots.c_str()});
  Variant told;
  gp.call(L"GetMessages", {1}, told);
  EXPECT_NE(told.text().view().find(L"under the name 'lots'"), std::wstring_view::npos)
      << narrow(told.text().view());
  EXPECT_EQ(copied(L"lots"), 1);
  call(L"ClearSelection_management", {L"lots"});
  gp.put(L"workspace", folder.path().wstring().c_str());
  EXPECT_EQ(copied(L"lots.shp"), 6);
}

// Ids of more than 32 bits, and views, which have none.
TEST_F(Selections, AreMadeInDataThatOtherProgramsHaveMade) {
  const Variant near(path(L"near").c_str());
  // The ids lie above 5,000,000,000, more than the 4,294,967,296 values that 32 bits can tell
  // apart. The table name "all" is a word of SQL and needs quotes, which have to pass both C++ and
  // the shell, hence the many backslashes.
  const std::string sql = "\"SELECT OBJECTID + 5000000000 AS fid, Shape, NUM FROM \\\"all\\\"\"";
  ASSERT_EQ(std::system(
                ("ogr2ogr " + (folder.path() / "big.gpkg").string() + " " + file() + " -nln big -sql " + sql)
                    .c_str()),
            0);
  // A view counts as a layer of a GeoPackage once it is entered in gpkg_contents and
  // gpkg_geometry_columns. The second entry is taken over from "near", whose rows the view shows.
  ask("CREATE VIEW shown AS SELECT * FROM near;"
      "INSERT INTO gpkg_contents(table_name, data_type, identifier, srs_id) VALUES('shown', 'features', 'shown', 4326);"
      "INSERT INTO gpkg_geometry_columns SELECT 'shown', column_name, geometry_type_name, srs_id, z, m FROM "
      "gpkg_geometry_columns WHERE table_name = 'near'");
  gp.put(L"workspace", path().c_str());
  call(L"SelectByLocation_sample", {folder.file(L"big.gpkg/big").c_str(), L"INTERSECT", L"shown"});
  Variant cursor, row;
  ASSERT_OK(gp.call(L"SearchCursor", {L"big"}, cursor));
  ASSERT_OK(LateBound(cursor).call(L"Next", {}, row));
  EXPECT_TRUE(row.isObject());
  ASSERT_OK(LateBound(cursor).call(L"Next", {}, row));
  EXPECT_FALSE(row.isObject()) << "one is selected";
  // Row and cursor are released before the tools below write to the data.
  row = cursor = Variant();
  Variant described, ids;
  ASSERT_OK(gp.call(L"Describe", {L"big"}, described));
  ASSERT_OK(LateBound(described).get(L"FIDSet", ids));
  // An id cut to 32 bits would be below 4.3 billion and fail here.
  EXPECT_GT(std::wcstoll(ids.text(), nullptr, 10), 5'000'000'000) << narrow(ids.text().view());
  gp.put(L"extent", L"-170 -80 170 80");  // selected rows in an area are found by their ids
  call(L"Append_sample", {L"big", path(L"all").c_str()});
  EXPECT_EQ(rows(path(L"all")), 7);
  call(L"DeleteFeatures_sample", {L"big"});
  EXPECT_EQ(rows(folder.file(L"big.gpkg/big")), 5);
  gp.put(L"extent", L"");
  call(L"CopyFeatures_sample", {L"shown", L"none", L"NUM > 0"});
  EXPECT_EQ(rows(path(L"none")), 0);
  Variant result;
  // Rows are selected by their ids, and the view has none, so selecting in it is refused. Above,
  // the view served as the layer to select with, which needs only its shapes.
  EXPECT_TRUE(FAILED(gp.call(L"SelectByLocation_sample", {L"shown", L"INTERSECT", near}, result)));
  EXPECT_NE(gp.thrown().view().find(L"has no object ids"), std::wstring_view::npos)
      << narrow(gp.thrown().view());
  // This breaks the index of "all", so steps that need the table belong before this line.
  ask("UPDATE rtree_all_Shape_node SET data = substr(data, 1, 200)");  // the extent cannot be read
  EXPECT_TRUE(
      FAILED(gp.call(L"SelectByLocation_sample", {path(L"all").c_str(), L"INTERSECT", near}, result)));
  EXPECT_NE(gp.thrown().view().find(L"is damaged"), std::wstring_view::npos) << narrow(gp.thrown().view());
}

TEST_F(Selections, EndWithTheRequestForWhichTheyWereMade) {
  // The object is older than the requests and is used inside and after them; what it finds depends
  // on the scope that is current.
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto isKnown = [&] {
    ComPtr<ILayer> layer;
    utilities->FindLayer(L"all", layer.out(), nullptr);
    return layer != nullptr;
  };
  {
    const ServerRequestScope request({});
    call(L"SelectByLocation_sample", {path(L"all").c_str(), L"INTERSECT", path(L"near").c_str()});
    EXPECT_TRUE(isKnown());
    // A request within another one sees nothing of the layers of the outer one. Once both have
    // ended, the layer is gone without a call of RemoveLayer.
    const ServerRequestScope other({});
    EXPECT_FALSE(isKnown());
  }
  EXPECT_FALSE(isKnown());
}

// What a layer shows of its join is what tools read; what they write goes to its own table.
TEST_F(Selections, OfAJoinedLayerAreWhatItShows) {
  openWorkspace();
  // The join pairs NUM 0 to 3, so the layer shows four of the six lots; 4 and 5 have no note.
  const auto notes = createPoints(L"notes", 4), lots = createPoints(L"lots", 6);
  const auto layer = showNoted(lots, notes);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  gp.put(L"workspace", path().c_str());
  const Variant shown(L"noted lots");

  call(L"CopyFeatures_sample", {shown, L"copy"});
  // Both tables have a field NAME. In the copy the one of the notes is called NAME_1.
  EXPECT_EQ(valuesOf(open(L"copy").get(), L"NAME_1"), valuesOf(notes.get(), L"NAME"));
  // A field of the joined table is written with the name of its table. Of p0 to p3 two are greater
  // than 'p1'.
  call(L"CopyFeatures_sample", {shown, L"few", L"notes.NAME > 'p1'"});
  EXPECT_EQ(rows(path(L"few")), 2);
  call(L"Near_sample", {shown, L"all", L"nearest"});
  EXPECT_EQ(rows(path(L"nearest")), 4);
  // From here on the first lot is hidden too, which leaves three. The steps below count on this
  // until the definition is taken away.
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"notes.NAME <> 'p0'"));
  call(L"CopyFeatures_sample", {shown, L"defined"});
  EXPECT_EQ(rows(path(L"defined")), 3);

  Variant cursor, row, value;
  ASSERT_OK(gp.call(L"SearchCursor", {shown, L"notes.NAME = 'p2'", L"", L"NUM"}, cursor));
  ASSERT_OK(LateBound(cursor).call(L"Next", {}, row));
  ASSERT_OK(LateBound(row).get(L"NUM", value));
  EXPECT_EQ(value.integer(), 2);
  cursor = row = Variant();
  ASSERT_OK(gp.call(L"UpdateCursor", {shown}, cursor));
  // At the end Next still answers S_OK, but with a row that is no object, so both have to be
  // asked.
  for (LateBound list(cursor); list.call(L"Next", {}, row) == S_OK && row.isObject();) {
    ASSERT_OK(LateBound(row).put(L"NAME", Variant(L"new")));
    ASSERT_OK(list.call(L"UpdateRow", {row}, value));
  }
  cursor = row = Variant();
  // The definition has kept the first lot from being changed, and the join the last two. NAME
  // without a table means the field of the lots; the names of the notes stay, and the conditions
  // below still use them.
  EXPECT_EQ(valuesOf(lots.get(), L"NAME"), "p0 new new new p4 p5");
  call(L"Append_sample", {L"near", shown});
  // The new row goes into the lots themselves, which makes seven; the delete by 'p3' then takes
  // one of them.
  EXPECT_EQ(rows(path(L"lots")), 7);
  call(L"DeleteFeatures_sample", {shown, L"notes.NAME = 'p3'"});
  EXPECT_EQ(rows(path(L"lots")), 6);
  call(L"CountFeatures_sample", {shown, L"notes.NAME", L"counts"});
  // The lot of p3 has been deleted and p0 is hidden by the definition, so two names are left to
  // count.
  EXPECT_EQ(valuesOf(open(L"counts").get(), L"VALUE"), "p1 p2");

  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"kept.lyr").c_str()));
  call(L"CopyFeatures_sample", {folder.file(L"kept.lyr").c_str(), L"kept", L"notes.NAME > 'p1'"});
  // The layer file has kept both the join and the definition: of p1 and p2, which are still shown,
  // one is greater than 'p1'.
  EXPECT_EQ(rows(path(L"kept")), 1);

  // Without the definition the layer shows every lot that has a note, also the one that was
  // appended. These go, and 4 and 5 stay.
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L""));
  call(L"DeleteFeatures_sample", {shown});
  EXPECT_EQ(valuesOf(lots.get(), L"NUM"), "4 5") << "those without a partner are not shown";
  utilities->RemoveLayer(L"noted lots");
}

// Other programs give such ids. They go row by row.
TEST_F(Selections, OfAJoinedLayerAreDeletedWhateverTheirIds) {
  openWorkspace();
  const auto notes = createPoints(L"notes", 4), lots = createPoints(L"lots", 6);
  // Ids above 3,000,000,000 do not fit into a signed 32-bit number, which ends at 2,147,483,647.
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE lots SET OBJECTID = OBJECTID + 3000000000"));
  const auto layer = showNoted(lots, notes);
  call(L"DeleteFeatures_sample", {L"noted lots", L"notes.NAME > 'p1'"});
  // Only the lots 2 and 3 have a note greater than 'p1'. The next call has no condition and takes
  // the remaining lots that are shown, 0 and 1.
  EXPECT_EQ(valuesOf(lots.get(), L"NUM"), "0 1 4 5");
  call(L"DeleteFeatures_sample", {L"noted lots"});
  EXPECT_EQ(valuesOf(lots.get(), L"NUM"), "4 5");
  create<IGPUtilities>(CLSID_GPUtilities)->RemoveLayer(L"noted lots");
}

// The join is no file of their folder.
TEST_F(Selections, OfJoinedShapefilesAreCopied) {
  for (const wchar_t* const name : {L"all", L"near"})
    call(L"CopyFeatures_sample", {path(name).c_str(), (folder.file(name) + L".shp").c_str()});
  const auto opened = [&](const wchar_t* name) {
    ComPtr<IUnknown> data;
    EXPECT_OK(
        create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(folder.file(name).c_str(), data.out()));
    return query<IObjectClass>(data);
  };
  const auto all = opened(L"all.shp"), near = opened(L"near.shp");
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IRelationshipClass> related;
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", near.get(), L"NUM", all.get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(all).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"joined files"));
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftInnerJoin));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  utilities->AddLayer(query<ILayer>(layer).get());
  call(L"CopyFeatures_sample", {L"joined files", path(L"copy").c_str()});
  // Just one of the six numbers in "all" has a partner in "near", and the inner join shows no
  // others.
  EXPECT_EQ(rows(path(L"copy")), 1);
  utilities->RemoveLayer(L"joined files");
}

TEST_F(Selections, InLayerFilesHideTheirFields) {
  openWorkspace();
  const auto lots = createPoints(L"lots", 2);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // The third argument hides the field. NUM is not mentioned here and stays visible.
  info->AddField(L"NAME", L"", VARIANT_FALSE, 0);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(lots).get()));
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(info.get()));
  const std::wstring file = folder.file(L"hidden.lyr");
  // The layer is not registered under a name: the tool gets the file alone, so the file has to say
  // which fields are hidden.
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), file.c_str()));
  call(L"CopyFeatures_sample", {file.c_str(), path(L"copy").c_str()});
  const auto copy = open(L"copy");
  // Starts at 0, so that the -1 expected below can only come from FindField.
  std::int32_t index = 0;
  copy->FindField(L"NAME", &index);
  EXPECT_EQ(index, -1);
  copy->FindField(L"NUM", &index);
  EXPECT_GE(index, 0);
}

// The table has shapes: it could be taken for a layer, which hides nothing.
TEST_F(Selections, InTableViewsOfFeaturesHideTheirFields) {
  openWorkspace();
  const auto view = create<IStandaloneTable>(CLSID_StandaloneTable);
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  info->AddField(L"NAME", L"", VARIANT_FALSE, 0);
  ASSERT_OK(view->putref_Table(createPoints(L"lots", 2).get()));
  ASSERT_OK(view->put_Name(L"lots to read"));
  ASSERT_OK(query<IFieldInfoHolder>(view)->putref_FieldInfo(info.get()));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  utilities->AddTable(view.get());
  call(L"CopyRows_sample", {L"lots to read", path(L"copy").c_str()});
  // The view hides NAME while it is read, and the copy made from it has no such field.
  for (const Variant& rows : {Variant(L"lots to read"), Variant(path(L"copy").c_str())}) {
    Variant row, value;
    ASSERT_OK(LateBound(call(L"SearchCursor", {rows})).call(L"Next", {}, row));
    // NUM is read first, which shows that the row can be read at all; the failure for NAME then
    // concerns that field.
    EXPECT_OK(LateBound(row).call(L"GetValue", {L"NUM"}, value));
    EXPECT_TRUE(FAILED(LateBound(row).call(L"GetValue", {L"NAME"}, value)));
  }
  utilities->RemoveLayer(L"lots to read");
}

// A file may also hold a group.
TEST_F(Selections, AreMadeInLayersOfFeaturesAlone) {
  openWorkspace();
  createPoints(L"lots", 2);
  const std::wstring file = folder.file(L"group.lyr"), lots = path(L"lots");
  ASSERT_OK(saveLayerFile(query<ILayer>(create<IGroupLayer>(CLSID_GroupLayer)).get(), file.c_str()));
  // The file is given once as the layer to select in and once as the layer to select with. Both
  // calls have to fail, with a message that names the file.
  for (const auto& [first, second] : {std::pair(file, lots), std::pair(lots, file)}) {
    Variant result;
    EXPECT_TRUE(
        FAILED(gp.call(L"SelectByLocation_sample", {first.c_str(), L"INTERSECT", second.c_str()}, result)));
    EXPECT_GE(gp.thrown().Find((L"'" + file + L"' is no layer of features").c_str()), 0);
  }
}

}  // namespace
}  // namespace qiro::test
