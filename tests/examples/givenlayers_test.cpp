// Two layers of one name, given to script tools that hand them on to others: each tool works on the rows that were
// selected for it, and no others go.
#include <fstream>

#include "framework/utilities/givenlayers.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/text/told.h"
#include "qiro/support/latebound.h"
#include "tests/support/environment.h"
#include "tests/support/scriptedlayers.h"

namespace qiro::test {
namespace {

// Each hands on what it was given until nothing is left of the way, then deletes it. On the way it ends what its caller
// has selected, and selects other data of the same name.
constexpr char kToolbox[] = R"py(import tovask
toolbox = {"label": "Given", "alias": "given"}
tools = [
    {"name": "Remove", "label": "Remove", "parameters": [
        {"name": "layer", "type": "GPFeatureLayer"}, {"name": "way", "type": "GPString"}]},
    {"name": "RemoveAll", "label": "Remove All", "parameters": [
        {"name": "layers", "type": "GPMultiValue(GPFeatureLayer)"}, {"name": "way", "type": "GPString"}]},
    {"name": "RemoveNamed", "label": "Remove Named", "parameters": [
        {"name": "text", "type": "GPString"}, {"name": "way", "type": "GPString"}]},
    {"name": "Select", "label": "Select", "parameters": [
        {"name": "selected", "type": "GPFeatureLayer", "need": "Derived", "direction": "Output"}]},
    {"name": "Hand", "label": "Hand", "parameters": [
        {"name": "data", "type": "DEFeatureClass", "need": "Derived", "direction": "Output"},
        {"name": "layer", "type": "GPFeatureLayer", "need": "Optional"},
        {"name": "word", "need": "Optional"}]}]
here = tovask.env.packageWorkspace

def Hand():
    layer, word = tovask.GetParameterAsText(1), tovask.GetParameterAsText(2)
    if word == "write":
        with tovask.InsertCursor(tovask.env.workspace + "/lots") as rows: rows.InsertRow(rows.NewRow())
    tovask.SetParameterAsText(0, word if word == "lots" else layer or "lots")

def Select():
    tovask.SelectByLocation_sample(here + "/third/lots.shp", "INTERSECT", here + "/near.shp")
    tovask.SetParameterAsText(0, "lots")

def Remove():
    tovask.ClearSelection_management("lots")
    tovask.SelectByLocation_sample(here + "/third/lots.shp", "INTERSECT", here + "/near.shp")
    layer, way = tovask.GetParameterAsText(0), tovask.GetParameterAsText(1).split()
    if way[0] == "tool":
        return tovask.DeleteFeatures_sample(layer)
    if way[0] == "rows":
        rows = tovask.UpdateCursor(layer)
        for row in rows: rows.DeleteRow(row)
        return
    tovask.AddToolbox(here + "/Given.pyt")
    if way[0] == "list":
        tovask.RemoveAll_given([layer], " ".join(way[1:]))
    else:
        tovask.RemoveNamed_given(layer, " ".join(way[1:]))
RemoveAll = RemoveNamed = Remove
)py";

// Sets up what the tests and the Python tools share: the toolbox, near.shp beside it, and three
// folders whose copies of the rows are all files called lots.shp. A layer selected from one of
// them is called lots as well, so the name alone does not tell which data is meant. The tests
// therefore count the rows left in the folders to see which layer a tool really worked on.
class GivenLayersOfScripts : public ScriptedLayers {
 protected:
  void SetUp() override {
    ScriptedLayers::SetUp();
    // The stream is a temporary that closes at the end of this statement, so the whole text is on
    // disk before AddToolbox reads it below.
    std::ofstream(folder.path() / "Given.pyt") << kToolbox;
    for (const char* const place : {"first", "second", "third"})
      std::filesystem::create_directory(folder.path() / place);
    // The tools look for near.shp beside Given.pyt, so the copy has to lie in this folder; the
    // selections of the tests use the same file.
    call(L"CopyFeatures_sample", {path(L"near").c_str(), folder.file(L"near.shp").c_str()});
    call(L"AddToolbox", {folder.file(L"Given.pyt").c_str()});
  }
  std::wstring lots(const wchar_t* place) { return folder.file(place) + L"/lots.shp"; }
  // What is selected lies within the distance of 0, 0.
  Variant selected(const wchar_t* place, double distance) {
    // The rows are copied anew, so what an earlier call deleted in this folder no longer counts.
    // Of the six rows of an untouched copy, a distance of 0.5 selects one and 3.5 selects three.
    call(L"CopyFeatures_sample", {path(L"all").c_str(), lots(place).c_str()});
    return call(L"SelectByLocation_sample", {lots(place).c_str(), L"WITHIN_A_DISTANCE",
                                             folder.file(L"near.shp").c_str(), Variant(distance)});
  }
  int rowsIn(const wchar_t* place) { return rows(lots(place)); }
};

// What a script selects or ends for itself is its own matter: the name goes on meaning what it meant to the caller. What
// it hands out has the name from then on.
TEST_F(GivenLayersOfScripts, StayTheSameThroughAllTools) {
  call(L"CopyFeatures_sample", {path(L"all").c_str(), lots(L"third").c_str()});
  // The order matters: second is selected last, so lots means that layer from here on, and first
  // can be reached by its Variant alone.
  const Variant first = selected(L"first", 0.5);
  selected(L"second", 3.5);
  // Remove gets the layer, drops "named" from the way and hands the layer as plain text to
  // RemoveNamed, which sees "tool" and calls DeleteFeatures. The one selected row of first goes, 6
  // - 1 = 5, although lots meant second to the caller and third inside the script.
  call(L"Remove_given", {first, L"named tool"});
  EXPECT_EQ(rowsIn(L"first"), 5);
  EXPECT_EQ(rowsIn(L"second"), 6);
  // Here the way leads through the list of RemoveAll and ends in an UpdateCursor, which has to
  // walk the three selected rows and no others: 6 - 3 = 3.
  call(L"Remove_given", {L"lots", L"list rows"});  // the one that was selected last
  EXPECT_EQ(rowsIn(L"first"), 5);
  EXPECT_EQ(rowsIn(L"second"), 3);
  EXPECT_EQ(rowsIn(L"third"), 6);
  // Unlike the selections inside Remove, this one leaves the script as an output parameter, so
  // lots changes its meaning for the caller: the next call takes one row from third and none from
  // second.
  call(L"Select_given", {});
  call(L"DeleteFeatures_sample", {L"lots"});
  EXPECT_EQ(rowsIn(L"second"), 3);
  EXPECT_EQ(rowsIn(L"third"), 5);
}

// Both records hold a layer called lots, so a text made of the names would read the same in both
// cells and could not lead back to two objects.
TEST_F(GivenLayersOfScripts, HaveTextsOfTheirOwnInTheCellsOfTables) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto table = create<IGPValueTable>(CLSID_GPValueTable);
  ComPtr<ILayer> layers[2];
  ASSERT_OK(table->AddDataType(dataTypeByName(L"GPFeatureLayer").get()));
  for (int i = 0; i < 2; ++i) {
    const auto record = create<IArray>(CLSID_Array);
    ComPtr<IGPValue> value;
    // FindMapLayer goes by the name, which means the layer selected last, so it has to be asked in
    // the same turn; after the loop both entries would be the layer of second.
    selected(i == 0 ? L"first" : L"second", 0.5);
    ASSERT_OK(utilities->FindMapLayer(L"lots", layers[i].out()));
    ASSERT_OK(query<IGPUtilitiesMap>(utilities)->MakeValueFromLayer(layers[i].get(), value.out()));
    ASSERT_OK(record->Add(value.get()));
    ASSERT_OK(table->AddRecord(record.get()));
  }
  GivenLayers given;
  // The finds below are static calls that are not handed this object, so part stays in scope until
  // the last of them.
  const GivenLayers::Part part(&given);
  const std::wstring text(given.textFor(query<IGPValue>(table)).view());
  const auto end = text.find(L';');
  // Without this stop a missing separator would go unnoticed at first: npos + 1 wraps round to 0,
  // and both halves would be the whole text.
  ASSERT_NE(end, std::wstring::npos) << narrow(text);
  EXPECT_TRUE(isSameObject(GivenLayers::find(text.substr(0, end).c_str()).get(), layers[0].get()))
      << narrow(text);
  EXPECT_TRUE(isSameObject(GivenLayers::find(text.substr(end + 1).c_str()).get(), layers[1].get()))
      << narrow(text);
}

// The end of one brings no older one back.
TEST_F(GivenLayersOfScripts, AreNotFoundByTheirNameOnceThatHasEnded) {
  // Declarators are evaluated from left to right, so second is the later one and the one that
  // ClearSelection ends by name.
  const Variant first = selected(L"first", 0.5), second = selected(L"second", 3.5);
  Variant ignored;
  call(L"ClearSelection_management", {L"lots"});
  // Asked through gp.call, whose HRESULT can be expected to fail. Were the name to fall back to
  // first, the call would succeed and take a row there.
  EXPECT_TRUE(FAILED(gp.call(L"DeleteFeatures_sample", {L"lots"}, ignored)));
  EXPECT_EQ(rowsIn(L"first"), 6);
  EXPECT_EQ(rowsIn(L"second"), 6);
  // The Variant still leads to its layer after the name has ended, and its one selected row goes.
  call(L"DeleteFeatures_sample", {first});
  EXPECT_EQ(rowsIn(L"first"), 5);
}

// As steps of a stored model have them when its map is closed, and tools make them beside an open one of the name.
TEST_F(GivenLayersOfScripts, AreMadeOfValuesWhoseRowsNoMapHas) {
  // The first turn runs before any layer called lots has been added; the second adds one without a
  // where clause, which must not be taken for the stored value.
  for (const bool isNameKnown : {false, true}) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IUnknown> data;
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(path(L"all").c_str(), data.out()));
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(data).get()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(L"lots"));
    if (isNameKnown) create<IGPUtilities>(CLSID_GPUtilities)->AddLayer(query<ILayer>(layer).get());
    GivenLayers given;
    const GivenLayers::Part part(&given);
    // Both kinds are filled through IGPTableView, so one body checks layers and table views alike.
    for (const CLSID& kind : {CLSID_GPFeatureLayer, CLSID_GPTableView}) {
      const auto stored = create<IGPTableView>(kind);
      ComPtr<IGPValue> element;
      ASSERT_OK(dataTypeByName(L"DEFeatureClass")->CreateValue(path(L"all").c_str(), element.out()));
      ASSERT_OK(stored->put_NameString(L"lots"));
      ASSERT_OK(stored->putref_DETable(query<IDETable>(element).get()));
      // The clause tells the layers apart: the one added above shows all rows, so finding it by
      // its name would fail the check of where below.
      ASSERT_OK(stored->put_WhereClause(L"NUM < 2"));
      const auto shown = create<IGPFieldInfo>(CLSID_GPFieldInfo);
      ASSERT_OK(shown->AddField(L"NAME", L"NAME", VARIANT_FALSE, 0));
      ASSERT_OK(stored->putref_FieldInfo(shown.get()));
      const auto found = GivenLayers::find(given.textFor(query<IGPValue>(stored)));
      ASSERT_TRUE(found);
      EXPECT_EQ(rowsOf(found.get()).where, L"NUM < 2");
      // Compared by content and not by identity, as the layer that is found may hold a field info
      // of its own.
      EXPECT_TRUE(isEqualObject(told(found, &IFieldInfoHolder::get_FieldInfo).get(), shown.get()));
    }
  }
}

TEST_F(GivenLayersOfScripts, AreNoTablesThatAreCalledLikeThem) {
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto map = create<IMap>(CLSID_Map);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
  ComPtr<ITable> all, near;
  // Four things answer to lots in this test: this shapefile, the feature class in the workspace,
  // the layer of the map over all, and its table over near. The row counts show which of them a
  // call has changed.
  call(L"CopyFeatures_sample", {path(L"all").c_str(), lots(L"third").c_str()});
  call(L"CopyFeatures_sample", {path(L"all").c_str(), path(L"lots").c_str()});
  gp.put(L"workspace", path().c_str());
  openWorkspace();
  ASSERT_OK(features->OpenTable(L"all", all.out()));
  ASSERT_OK(features->OpenTable(L"near", near.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(all).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"lots"));
  ASSERT_OK(table->putref_Table(near.get()));
  ASSERT_OK(table->put_Name(L"lots"));
  ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table.get()));
  ASSERT_OK(utilities->putref_Map(map.get()));
  // The definition stands in for a selection: NUM < 1 leaves one row to delete, so all goes from 6
  // to 5 while near keeps its row.
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM < 1"));
  call(L"DeleteFeatures_sample", {L"lots"});
  EXPECT_EQ(rows(path(L"all")), 5);
  // With NUM 0 gone, the wider definition covers the rows 1 and 2, and the cursor in Remove takes
  // all from 5 to 3.
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM < 3"));
  call(L"Remove_given", {L"lots", L"rows"});
  EXPECT_EQ(rows(path(L"all")), 3);
  // With no layer given, the script sets the bare word lots on an output of type DEFeatureClass,
  // and that has to become the data in the workspace, not the layer of the map.
  EXPECT_EQ(call(L"Hand_given", {}).text(), path(L"lots").c_str());
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Remove(table.get()));
  EXPECT_EQ(call(L"Hand_given", {L"lots"}).text(), L"lots") << "as it was given";
  EXPECT_EQ(call(L"Hand_given", {selected(L"third", 0.5), L"lots"}).text(), path(L"lots").c_str())
      << "neither the layer of the map nor that which the script has as lots_1";
  // The same layer goes in as two calls before, but the script has written to the lots of the
  // workspace in between, and now the output is that data.
  EXPECT_EQ(call(L"Hand_given", {L"lots", L"write"}).text(), path(L"lots").c_str());
  ASSERT_OK(utilities->putref_Map(nullptr));
  EXPECT_EQ(rows(path(L"near")), 1);
  // The six rows copied at the start and the one that Hand inserted for "write"; neither deletion
  // by name has reached this data.
  EXPECT_EQ(rows(path(L"lots")), 7);
}

}  // namespace
}  // namespace qiro::test
