// What arrives at a tool: the rows of layers, data of the right kind, numbers, fields, settings in paths.
#include <fstream>
#include <functional>
#include <thread>

#include "framework/utilities/givenlayers.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/map.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/result.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tables.h"
#include "platform/text/told.h"
#include "qiro/support/latebound.h"
#include "qiro/support/switchdir.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::parameterOf;

// Given hands this id to its base, GivenToolbox answers it in get_CLSID, and the registration puts
// the class under it. One constant keeps the three alike.
constexpr CLSID kToolbox = "{0D3E6E1B-58C7-4E0C-8A5B-53B6A0D7C912}"_guid;

// A tool whose parameters and work are the test's own.
struct Given final : Object<GPFunctionBase> {
  Given() : Object(L"Given", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override { return parameters().copyTo(out); }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager* environments, IGPMessages*) override {
    // The comma joins the void call and the answer. Execute reports success whatever work has
    // found, so a tool body shows failure through its own EXPECT lines or through what it leaves
    // in the test's variables, not through the HRESULT of the run.
    return work(values, environments), S_OK;
  }
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager*) override {
    // Calling an empty std::function throws std::bad_function_call, hence the test for the tests
    // that set no update.
    if (update) update(values);
    return S_OK;
  }
  // These three are static because the toolbox makes a new Given for each request, so a test never
  // holds the instance that is run. They outlive the test that set them, while their lambdas
  // mostly capture that test's locals by reference. A test therefore sets parameters and work
  // before its first run, and one that sets update puts it back to nullptr, as no SetUp does so.
  static inline std::function<ComPtr<IArray>()> parameters;
  static inline std::function<void(IArray*, IGPEnvironmentManager*)> work;
  static inline std::function<void(IArray*)> update;  // none for most tests
};

// Offers the one tool of these tests. Its name and the toolbox's alias, joined by an underscore,
// give the "Given_test" by which the tests run and find it.
class GivenToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Given", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"test", alias); }
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    // For another name the answer is S_FALSE with a null function, which says that there is none
    // without being an error; the pointer was cleared above for that case.
    return String(name) == L"Given" ? ComPtr<IGPFunction>(make<Given>()).copyTo(function) : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t*, IGPName** name) override { return *name = nullptr, S_FALSE; }
  // An empty array, not null: who lists the toolbox finds no names in it, and the tests ask for
  // their tool by name.
  HRESULT GetFunctionNames(IArray** names) override { return create<IArray>(CLSID_Array).copyTo(names); }
};
// Being at namespace scope, this registers the toolbox while the program starts, so it is there
// before the first test looks for the tool.
const ClassRegistration registration =
    registerClass<GivenToolbox>(kToolbox, L"test.Given", {CATID_GPFunctionFactories});

// Runs the tool Given through the geoprocessor and looks at what its body gets. A test sets
// Given::parameters and Given::work, calls run with texts or value objects, and then compares what
// work has written into the test's own variables. The error text that run answers shows what was
// refused before or during the work.
class ToolValues : public test::Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    // With city.gdb as the workspace a bare name such as "points" means the table of that name
    // there, which the tests rely on when they give no path.
    geoprocessor->SetEnvironment(L"workspace", Variant(gdb().c_str()));
  }
  std::wstring gdb() const { return folder.file(L"city.gdb"); }

  // Runs the tool with one parameter of a type; answers its first error, or nothing.
  std::string run(ComPtr<IGPParameter> parameter, const Variant& value) {
    // The parameter is captured by value and cloned at each request, so nothing that a run puts
    // into its parameters is still there in the next one, and the lambda may be used after this
    // call, as tests do that run the same tool from a script.
    Given::parameters = [parameter] { return test::arrayOf<IGPParameter>({cloneOf(parameter)}); };
    return run({value});
  }
  // Gives the values by position to whatever Given::parameters holds already. Tests with several
  // parameters set that first; the overload for one parameter sets it and ends here too.
  std::string run(const std::vector<Variant>& values) {
    const auto list = create<IVariantArray>(CLSID_VariantArray);
    for (const Variant& value : values) list->Add(value);
    ComPtr<IGeoProcessorResult> result;
    const HRESULT hr = geoprocessor->Execute(L"Given_test", list.get(), nullptr, result.out());
    // The messages are taken before the outcome is looked at, so they can be read after a
    // successful run too, as for its warnings. This needs a result from Execute even where it
    // fails.
    result->get_Messages(messages.out());
    if (SUCCEEDED(hr)) return "";
    // Message 1 is the second one, as the count begins at 0: a run that fails is taken to have
    // said one thing before its error.
    return test::narrow(test::summaryOf(messages.get(), 1).view());
  }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPMessages> messages;  // of the last run
};

// Of a file itself raster tools would learn neither extent nor system.
TEST_F(ToolValues, AreTheLayersOfLayerFilesForToolsThatAskThem) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 5)).get());
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"points.lyr").c_str()));
  const auto heights = create<IRasterLayer>(CLSID_RasterLayer);
  // Four columns and three rows over x from 0 to 4 and y from 0 to 3, which makes cells of 1 by 1
  // and an extent that is not empty.
  test::run("gdal_create -q -outsize 4 3 -a_ullr 0 3 4 0 " + (folder.path() / "heights.tif").string());
  ASSERT_OK(heights->CreateFromFilePath(folder.file(L"heights.tif").c_str()));
  ASSERT_OK(saveLayerFile(query<ILayer>(heights).get(), folder.file(L"heights.lyr").c_str()));
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(group->Add(query<ILayer>(layer).get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(group).get(), folder.file(L"group.lyr").c_str()));
  ComPtr<IEnvelope> extent;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    // The value that arrives is itself asked for its extent, without a detour through the
    // utilities, since that is what a tool does that treats its input as a description of data.
    extent = told(value, &IDEGeoDataset::get_Extent);
  };
  const std::wstring points = folder.file(L"points.lyr");
  const std::pair<const wchar_t*, Variant> cases[] = {
      {L"GPGSXGeoData", points.c_str()},
      {L"GPGSXGeoData", test::valueOf(L"GPFeatureLayer", points.c_str()).get()},  // as models hand it on
      {L"GPRasterLayer", folder.file(L"heights.lyr").c_str()},
      {L"GPGroupLayer", folder.file(L"group.lyr").c_str()}};  // around its layers
  for (const auto& [type, value] : cases) {
    // Cleared before each run, or the extent of the case before would hide that this one has
    // brought none.
    extent.reset();
    EXPECT_EQ(run(parameterOf(L"in", type, nullptr), value), "");
    EXPECT_FALSE(envelopeOf(extent.get()).IsEmpty()) << test::narrow(type);
  }
}

// A layer shows the rows of its definition; of them count those that are selected, be they none.
TEST_F(ToolValues, AreTheRowsThatALayerShows) {
  const auto table = createPoints(L"points", 5);
  // Answers a set of the rows that meet a clause, but puts it nowhere: the same lambda serves for
  // the definition of a layer and for what is selected in it.
  const auto select = [&](const wchar_t* clause) {
    ComPtr<ISelectionSet> set;
    EXPECT_OK(table->Select(test::where(clause).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                            nullptr, set.out()));
    return set;
  };
  // The five rows have NUM 0 to 4. So "NUM < 2" shows two; "NUM < 3" with "NUM > 1" selected
  // leaves the row with 2; "NUM < 2" with "NUM > 2" selected has nothing in common and leaves 0.
  // The case of NUM = 99 tells an empty selection, which gives 0 rows, from none at all, which
  // gives 5.
  const struct {
    const wchar_t *defined, *selected;
    int rows;
  } cases[] = {{nullptr, nullptr, 5},
               {L"NUM < 2", nullptr, 2},
               {nullptr, L"NUM = 99", 0},
               {L"NUM < 3", L"NUM > 1", 1},
               {L"NUM < 2", L"NUM > 2", 0}};
  // No count can be -1, so a run that never gets to its work does not pass for one that has found
  // no rows.
  int rows = -1;
  ComPtr<IGPValue> result;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<ITable> data;
    ComPtr<IQueryFilter> filter;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    // Table and filter belong together: the restriction to definition and selection may be in
    // either, so the rows are counted with both.
    EXPECT_OK(utilities->DecodeTableView(value.get(), data.out(), filter.out()));
    rows = test::count(data.get(), filter.get());
    // Made while the run goes on and kept beyond it; further down it is given to another run after
    // the selection has changed.
    result = test::valueOf(L"GPFeatureLayer", L"shown");
  };
  for (const auto& c : cases) {
    // Layer and map are made anew for each case, so neither definition nor selection is carried
    // over from the one before.
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    layer->putref_FeatureClass(query<IFeatureClass>(table).get());
    query<ILayer>(layer)->put_Name(L"shown");
    if (c.defined) query<ILayerDefinition>(layer)->putref_DefinitionSelectionSet(select(c.defined).get());
    const auto map = create<IMap>(CLSID_Map);
    map->AddLayer(query<ILayer>(layer).get());
    query<IGPUtilitiesMap>(utilities)->putref_Map(map.get());
    const auto selection = query<ILayerSelection>(layer);
    // One row is selected while the values below are made. The selection is then changed or
    // cleared, and the values must follow the layer and not remember this row.
    selection->putref_SelectionSet(select(L"NUM = 1").get());
    // In a form that is open while others are selected, or none, and with a condition of its own.
    const auto named = test::valueOf(L"GPFeatureLayer", L"shown"), narrowed = cloneOf(named);
    ASSERT_OK(query<IGPFeatureLayer>(narrowed)->put_WhereClause(L"NUM = 1"));
    c.selected ? selection->putref_SelectionSet(select(c.selected).get()) : selection->Clear();
    ComPtr<ITable> data;  // as cursors read it
    ComPtr<IQueryFilter> filter;
    EXPECT_OK(utilities->DecodeTableView(named.get(), data.out(), filter.out()));
    EXPECT_EQ(test::count(data.get(), filter.get()), c.rows);
    // The same layer is given by its name, by a value, and by a value with the condition NUM = 1.
    // The last one brings one row in each case, also where NUM = 99 has left the layer's selection
    // empty: its own condition counts in place of the selection.
    for (const auto& [value, expected] : {std::pair(Variant(L"shown"), c.rows),
                                          {Variant(query<IUnknown>(named).get()), c.rows},
                                          {Variant(query<IUnknown>(narrowed).get()), 1}}) {
      EXPECT_EQ(run(parameterOf(L"in", L"GPFeatureLayer", nullptr), value), "");
      EXPECT_EQ(rows, expected);
    }
    const auto made = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);  // by a tool, of the same name and data
    query<IGPLayer>(made)->put_NameString(L"shown");
    query<IGPLayer>(made)->putref_DataElement(told(named, &IGPLayer::get_DataElement).get());
    ASSERT_OK(made->put_WhereClause(L"NUM = 1"));
    // The value made by hand takes part where nothing is selected in the layer. In the other cases
    // the narrowed clone stands in both places of the list.
    for (const auto& value : {narrowed, c.selected ? narrowed : query<IGPValue>(made)}) {
      ComPtr<ILayer> meant;
      ComPtr<IGPValue> ofMeant;
      EXPECT_OK(utilities->DecodeLayer(value.get(), meant.out()));
      // From the value to a layer and from that layer back to a value: the condition NUM = 1 has
      // to survive both steps, so that the run still finds one row.
      EXPECT_OK(query<IGPUtilitiesMap>(utilities)->MakeValueFromLayer(meant.get(), ofMeant.out()));
      EXPECT_EQ(run(parameterOf(L"in", L"GPFeatureLayer", nullptr), Variant(query<IUnknown>(ofMeant).get())),
                "");
      EXPECT_EQ(rows, 1);
    }
    // This selection is made after the run in which the result was made. Were the result read by
    // the layer's present state, the row with NUM 3 would come out and not the count of the case.
    selection->putref_SelectionSet(select(L"NUM = 3").get());  // a result means the rows of its run
    const Variant given(query<IUnknown>(result).get());
    EXPECT_EQ(run(parameterOf(L"in", L"GPFeatureLayer", nullptr), given), "");
    EXPECT_EQ(rows, c.rows);
    const auto chosen = cloneOf(named);  // by a tool, or by one whose selection has ended
    ComPtr<ILayer> layerOfChosen;
    // An object id put into the value itself marks its rows as chosen, apart from what is selected
    // in the layer, which is cleared on the next line.
    ASSERT_OK(query<IGPFeatureLayer>(chosen)->AddToFIDSet(4));
    selection->Clear();
    EXPECT_OK(utilities->DecodeLayer(chosen.get(), layerOfChosen.out()));
    EXPECT_TRUE(c.defined ||
                isSameObject(layerOfChosen, layer));  // others are selected there, for all to see
    GivenLayers script;
    const GivenLayers::Part running(&script);
    // The layer is turned into a text and looked up by that text again, the way it goes when a
    // script passes on what it was given.
    const auto ofScript = GivenLayers::find(script.textFor(chosen));
    EXPECT_TRUE(c.defined || told(ofScript, &ILayerSelectionUse::get_UsesLayerSelection));
    EXPECT_TRUE(c.defined || isMadeByTool(ofScript.get()));  // handed out, it takes no name from the map's
  }
  // Without the map the value below has no layer to be matched with and must be read from its path
  // alone.
  query<IGPUtilitiesMap>(utilities)->putref_Map(nullptr);

  const auto stored = create<IGPTableView>(CLSID_GPTableView);  // no map knows it
  ComPtr<IStandaloneTable> shown;
  ASSERT_OK(stored->put_NameString((gdb() + L"/points").c_str()));
  ASSERT_OK(stored->put_WhereClause(L"NUM < 3"));
  ASSERT_OK(stored->AddToFIDSet(2));
  ASSERT_OK(utilities->DecodeStandaloneTable(query<IGPValue>(stored).get(), shown.out()));
  // Condition and chosen ids arrive separately: "NUM < 3" is still a clause, and id 2 is still a
  // list of one, neither merged into the other.
  const LayerRows own = rowsOf(query<IUnknown>(shown).get());
  EXPECT_EQ(own.where, L"NUM < 3");
  EXPECT_EQ(idsOf(own.ids.get()).list(), std::vector<std::int64_t>{2});
}

// A stored value has the condition of its layer, and means that one: what is selected there is selected on the map.
TEST_F(ToolValues, WithTheConditionOfTheirLayerMeanTheLayerItself) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto map = create<IMap>(CLSID_Map);
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 5)).get());
  query<ILayer>(layer)->put_Name(L"shown");
  query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM < 3");
  map->AddLayer(query<ILayer>(layer).get());
  query<IGPUtilitiesMap>(utilities)->putref_Map(map.get());
  // The value is made while the layer already has its definition, so it carries "NUM < 3" along.
  // That condition must not make it count as something narrower than the layer.
  const auto stored = test::valueOf(L"GPFeatureLayer", L"shown");
  query<IGPLayer>(stored)->put_NameString(L"shown");
  ComPtr<ILayer> found;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    EXPECT_OK(utilities->DecodeLayer(value.get(), found.out()));
  };
  // Selected after the value was made, so the value cannot know of it by itself.
  query<ILayerSelection>(layer)->SelectFeatures(test::where(L"NUM = 1").get(), qiroSelectionResultNew,
                                                VARIANT_FALSE);
  EXPECT_EQ(run(parameterOf(L"in", L"GPFeatureLayer", nullptr), Variant(query<IUnknown>(stored).get())), "");
  // The very same object is needed, not an equal one: a tool that selects in what it has decoded
  // would otherwise change a layer that the map does not show.
  EXPECT_TRUE(isSameObject(found, layer));
  query<IGPUtilitiesMap>(utilities)->putref_Map(nullptr);
}

// The name of a group's layer in which a tool selects means this one until the tool ends, whatever the map has beside it.
TEST_F(ToolValues, NameTheLayerInWhichTheirToolHasSelected) {
  const auto table = createPoints(L"points", 5);
  const auto layer = [&] {
    const auto made = create<IFeatureLayer>(CLSID_FeatureLayer);
    made->putref_FeatureClass(query<IFeatureClass>(table).get());
    query<ILayer>(made)->put_Name(L"lots");
    return query<ILayer>(made);
  };
  // Two layers with the same name over the same table: one stands in the map by itself, the other
  // within the group "Old". The group is added first, so the order in the map alone does not lead
  // to the layer that the bare name means outside a run.
  const auto own = layer(), member = layer();
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto map = create<IMap>(CLSID_Map);
  query<ILayer>(group)->put_Name(L"Old"), group->Add(member.get());
  map->AddLayer(query<ILayer>(group).get()), map->AddLayer(own.get());
  query<IGPUtilitiesMap>(utilities)->putref_Map(map.get());
  const auto select = [&](const wchar_t* clause) {
    query<ILayerSelection>(member)->SelectFeatures(test::where(clause).get(), qiroSelectionResultNew,
                                                   VARIANT_FALSE);
  };
  // Asks anew on each call which layer the name "lots" stands for, since the answer changes while
  // the tool runs and changes back afterwards.
  const auto meant = [&] {
    ComPtr<ILayer> found;
    utilities->FindMapLayer(L"lots", found.out());
    return found;
  };
  const wchar_t* handedOn = nullptr;  // by this name; null for the layer itself
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>({parameterOf(
        L"out", L"GPFeatureLayer", nullptr, qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)});
  };
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    // Selects the rows with NUM 0 and 1. The output must still stand for these two after the run,
    // when the selection of the layer is another one.
    select(L"NUM < 2");
    // From here to the end of the run the bare name means the member of the group, as the next
    // line checks.
    utilities->AddLayer(member.get());
    EXPECT_TRUE(isSameObject(meant(), member));
    // The output is made either by looking up a text or from the layer object. Both ways have to
    // end at the same layer and at the same text.
    handedOn ? utilities->FindLayer(handedOn, nullptr, value.out())
             : query<IGPUtilitiesMap>(utilities)->MakeValueFromLayer(member.get(), value.out());
    GPFunctionBase::PackGPValue(value.get(), values, 0);
  };
  // The cast gives the list one element type: a bare nullptr beside wide strings would leave the
  // type of the braces undeduced.
  for (const wchar_t* const name : {static_cast<const wchar_t*>(nullptr), L"lots", L"Old\\lots"}) {
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IArray> outputs;
    ComPtr<IGPValue> value, ofMap;
    ComPtr<ITable> data;
    ComPtr<IQueryFilter> filter;
    handedOn = name;
    ASSERT_OK(geoprocessor->Execute(L"Given_test", nullptr, nullptr, result.out()));
    // The run is over, and the name has gone back to the layer that stands by itself.
    EXPECT_TRUE(isSameObject(meant(), own));
    ASSERT_OK(result->get_Parameters(outputs.out()));
    GPFunctionBase::UnpackGPValue(outputs.get(), 0, value.out());
    // The text has the group's name in front, also where the tool asked for plain "lots". That
    // plain name now means the other layer, so an output with it would lead to the wrong one.
    EXPECT_EQ(test::textOf(value), String(L"Old\\lots"));
    ASSERT_OK(query<IGPUtilitiesMap>(utilities)->MakeValueFromLayer(member.get(), ofMap.out()));
    EXPECT_EQ(test::textOf(ofMap), String(L"Old\\lots"));  // a tool may go by the text
    select(L"NUM = 4");
    // One row is selected by now, that with NUM 4. The value still gives 2, the rows that were
    // selected while its tool was running.
    ASSERT_OK(utilities->DecodeTableView(value.get(), data.out(), filter.out()));
    EXPECT_EQ(test::count(data.get(), filter.get()), 2);
  }
  query<IGPUtilitiesMap>(utilities)->putref_Map(nullptr);
}

// Whoever selects in some data gets the selection by the layer's name, and all rows by a path.
TEST_F(ToolValues, ASelectionCountsForThoseWhoNameItsLayer) {
  createPoints(L"points", 5);
  test::copyData("shapefiles/russian", folder.path());
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>({parameterOf(L"in", L"GPFeatureLayer", nullptr)});
  };
  int rows = -1;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<ITable> data;
    ComPtr<IQueryFilter> filter;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    EXPECT_OK(utilities->DecodeTableView(value.get(), data.out(), filter.out()));
    rows = test::count(data.get(), filter.get());
  };
  // As tools do that select.
  const auto selectIn = [&](const std::wstring& words) {
    ComPtr<ILayer> layer;
    BString name;
    ComPtr<ISelectionSet> one;
    // The layer is decoded outside a run, so the utilities are told themselves where a bare
    // "points" lies.
    utilities->put_CurrentWorkspace(gdb().c_str());
    EXPECT_OK(utilities->DecodeLayer(test::valueOf(L"GPString", words.c_str()).get(), layer.out()));
    ComPtr<IFeatureClass> shown;
    query<IFeatureLayer>(layer)->get_FeatureClass(shown.out());
    // Selects a single row, whichever it is. A count of 1 then means that the selection was used,
    // and another count that the data was read as a whole.
    EXPECT_OK(query<ITable>(shown)->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionOnlyOne,
                                           nullptr, one.out()));
    query<ILayerSelection>(layer)->putref_SelectionSet(one.get());
    // Makes the layer known under its name; without this a run could not connect the name with the
    // selection.
    utilities->AddLayer(layer.get());
    layer->get_Name(name.out());
    return std::wstring(name.view());
  };
  // The layer is made from a bare name, from a path into the geodatabase and from a shapefile.
  // Each is then named as it was given and by the name that the layer got, which for the first way
  // is the same word.
  const std::wstring ways[] = {L"points", gdb() + L"/points", folder.file(L"russian.shp")};
  for (const std::wstring& words : ways) {
    const std::wstring name = selectIn(words);
    for (const std::wstring& said : {words, name}) {
      EXPECT_EQ(run({Variant(said.c_str())}), "");
      // Of the texts used here the paths have a slash and the layer names have none. So the check
      // reads: one row for a name, another number of rows for a path.
      const bool isPath = said.find(L'/') != std::wstring::npos;
      EXPECT_EQ(rows == 1, !isPath) << test::narrow(said) << " after " << test::narrow(words);
    }
    // The layer is dropped before the next way begins, so that its selection cannot be found by
    // the name of the next one.
    utilities->RemoveLayer(name.c_str());
  }
  selectIn(L"points");
  EXPECT_EQ(run({Variant((gdb() + L"/points").c_str())}), "");
  EXPECT_EQ(rows, 5) << "another way to name the data means all of it";
  // The link leads to the same geodatabase by another path. The rows are not restricted by it, yet
  // the run has to notice that these are the data in which something is selected, and say so.
  std::filesystem::create_directory_symlink(gdb(), folder.path() / "link.gdb");
  EXPECT_EQ(run({Variant(folder.file(L"link.gdb/points").c_str())}), "");
  EXPECT_EQ(rows, 5);
  std::string said;
  std::int32_t count = 0;
  messages->get_Count(&count);
  // The messages are joined into one text, since the place of the notice among them is not fixed
  // here.
  for (std::int32_t i = 0; i < count; ++i) said += test::narrow(test::summaryOf(messages.get(), i).view());
  EXPECT_NE(said.find("The selection in the layer 'points'"), said.npos)
      << "by a link it is the same: " << said;

  // A layer means its own data, and none of another one with its name.
  const auto namesake = create<IFeatureLayer>(CLSID_FeatureLayer), given = cloneOf(namesake);
  namesake->putref_FeatureClass(query<IFeatureClass>(createPoints(L"others", 9)).get());
  given->putref_FeatureClass(query<IFeatureClass>(createPoints(L"few", 2)).get());
  for (const auto& layer : {namesake, given}) query<ILayer>(layer)->put_Name(L"points");
  utilities->AddLayer(query<ILayer>(namesake).get());
  // The layer object itself is given, so its own 2 rows arrive. The text "points" further down
  // leads to the named layer with 9 rows, although the workspace has a table of that name with 5.
  EXPECT_EQ(run({Variant(query<IUnknown>(given).get())}), "");
  EXPECT_EQ(rows, 2);
  EXPECT_EQ(run({Variant(L"points")}), "");
  EXPECT_EQ(rows, 9) << "what an application named goes first";
  utilities->RemoveLayer(L"points");

  // The same name elsewhere is other data.
  ComPtr<IWorkspace> other;
  ComPtr<IFeatureClass> made;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"other.gdb").c_str(), 0, other.out()));
  const auto fields =
      test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID), test::shapeField(qiroGeometryPoint)});
  query<IFeatureWorkspace>(other)->CreateFeatureClass(L"points", fields.get(), nullptr, nullptr, qiroFTSimple,
                                                      L"Shape", L"", made.out());
  // With the workspace in other.gdb the bare name means the class just made there, which is empty:
  // 0 rows, not the 5 of city.gdb and not the one selected among them.
  geoprocessor->SetEnvironment(L"workspace", Variant(folder.file(L"other.gdb").c_str()));
  EXPECT_EQ(run({Variant(L"points")}), "");
  EXPECT_EQ(rows, 0);
  utilities->RemoveLayer(L"points");
}

// As services get them from a portal: a view has no place of its own, and its name means nothing here.
TEST_F(ToolValues, MayBeLayersOfAView) {
  TableView view;
  view.fields = {{L"NUM", L"Number"}};
  // Of the five rows, NUM 0 to 4, the view shows two. A tool that went past the view to its table
  // would count 5.
  view.where = L"NUM < 2";
  const auto shown = viewOf(*createPoints(L"points", 5), view);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(shown).get());
  query<ILayer>(layer)->put_Name(L"others");
  // This table bears the name of the layer and has 9 rows. If the layer were looked up by its name
  // in the workspace, the count would show it.
  createPoints(L"others", 9);
  int rows = -1, fields = -1;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<ITable> data;
    ComPtr<IDETable> element;
    ComPtr<IFields> its;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    EXPECT_OK(utilities->DecodeTableView(value.get(), data.out(), nullptr));
    EXPECT_OK(utilities->DecodeDETable(value.get(), element.out()));
    // ASSERT leaves the lambda and not the test. The counts then stay at -1, and the comparisons
    // below fail as well.
    ASSERT_TRUE(element && SUCCEEDED(element->get_Fields(its.out())));
    rows = test::count(data.get());
    its->get_FieldCount(&fields);
  };
  EXPECT_EQ(run(parameterOf(L"in", L"GPFeatureLayer", nullptr), Variant(query<IUnknown>(layer).get())), "");
  EXPECT_EQ(rows, 2);
  EXPECT_EQ(fields, 3);  // with id and shape
}

// Gives data of many kinds to parameters of many types and compares the whole first error. A
// fitting value must pass silently, and a wrong one must be refused before the work with a message
// that names the parameter or the file. The work is empty because what is tested happens before
// it.
TEST_F(ToolValues, AreDataOfTheRightKind) {
  createPoints(L"points", 1);
  std::ofstream(folder.path() / "list.csv") << "a,b\n1,2\n";
  std::ofstream(folder.path() / "a.geojson") << "{}";
  test::copyData("shapefiles/russian", folder.path());
  std::filesystem::copy_file(file(), folder.path() / "copy.gpkg");
  // The byte E9 followed by a line end is not valid UTF-8. A file parameter takes the file
  // nevertheless, as it asks for a file and not for a table that can be read.
  std::ofstream(folder.path() / "western.txt") << "caf\xE9\n";
  // Prose with commas and blank lines, which could be mistaken for a text table. As a file it must
  // be accepted without being judged by its contents, and so must the empty one below.
  std::ofstream(folder.path() / "letter.txt") << "Dear Anna,\n\nthe roads, towns and rivers are done.\n";
  std::ofstream(folder.path() / "empty.csv");
  const std::wstring csv = folder.file(L"list.csv"), plain = folder.path().wstring();
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  const auto group = create<ILayer>(CLSID_GroupLayer);
  // A name with blanks, given below without quotes: for a parameter with one value the entire text
  // is the name and is not split into three.
  group->put_Name(L"layers in town");
  utilities->AddLayer(group.get());
  // An empty error means that the value is accepted. The dBASE part of a shapefile passes as a
  // table but not as a feature layer. In the list "points" fits and the text table does not, and
  // the one wrong member is enough to refuse the whole. The case with %workspace% and roads stands
  // last because the loop treats the last one differently.
  const struct {
    const wchar_t* type;
    std::wstring value;
    std::string error;
  } cases[] = {
      {L"GPFeatureLayer", L"points", ""},
      {L"GPFeatureLayer", L"%workspace%/points", ""},
      {L"GPTableView", csv, ""},
      {L"DEFile", csv, ""},
      {L"DEFile", folder.file(L"copy.gpkg"), ""},
      {L"DEFile", folder.file(L"western.txt"), ""},
      {L"DEFile", folder.file(L"letter.txt"), ""},
      {L"DEFile", folder.file(L"empty.csv"), ""},
      {L"DEFile", plain, "100/591 The value of in must be of type File."},
      {L"DETable", folder.file(L"russian.dbf"), ""},
      {L"GPTableView", folder.file(L"russian.dbf"), ""},
      {L"GPFeatureLayer", folder.file(L"russian.dbf"),
       "100/591 The value of in must be of type Feature Layer."},
      {L"DEFolder", plain, ""},
      {L"DEWorkspace", gdb(), ""},
      {L"GPFeatureLayer", csv, "100/591 The value of in must be of type Feature Layer."},
      {L"GPFeatureLayer", plain, "100/591 The value of in must be of type Feature Layer."},
      {L"GPFeatureLayer", folder.file(L"a.geojson"),
       "100/111 " + test::narrow(folder.file(L"a.geojson")) +
           " cannot be opened. Files of this format are not read: convert them to a GeoPackage or a "
           "shapefile."},
      {L"GPTableView", gdb(),
       "100/591 The value of in must be of type Table View. The name of a table follows behind that of its "
       "geodatabase, as in '" +
           test::narrow(gdb()) + "/points'. There are points."},
      {L"DEFeatureClass", csv, "100/591 The value of in must be of type Feature Class."},
      {L"GPLayer", csv, "100/591 The value of in must be of type Layer."},
      {L"GPGroupLayer", L"points", "100/591 The value of in must be of type Group Layer."},
      {L"GPGroupLayer", L"layers in town", ""},
      {L"GPMultiValue(GPFeatureLayer)", L"points;" + csv,
       "100/591 The value of in must be of type Feature Layer."},
      {L"GPFeatureLayer", L"%workspace%/roads", ""},
  };
  for (const auto& c : cases) {
    const std::string error = run(parameterOf(L"in", c.type, nullptr), c.value.c_str());
    // Of the last case the code of the error is compared and nothing else, so its empty error text
    // is not used. A new case has to go in front of it.
    if (&c == std::end(cases) - 1) {
      EXPECT_EQ(error.substr(0, 7), "100/110") << "a path is looked for where its settings lead";
    } else {
      EXPECT_EQ(error, c.error) << test::narrow(c.type) << " " << test::narrow(c.value);
    }
  }
  utilities->RemoveLayer(L"layers in town");
}

// Values of parameters that the tool has switched off must not stop it. Each set of values is run
// twice, first with the parameters enabled, where it has to fail, and then with them disabled,
// where the same values have to pass.
TEST_F(ToolValues, AreNotTestedWhereTheToolHasNoUseForThem) {
  const auto output = test::parameterOf(L"out", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                                        qiroGPParameterDirectionOutput);
  createPoints(L"points", 1);
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  Given::parameters = [&] {
    return test::arrayOf<IGPParameter>({parameterOf(L"in", L"GPFeatureLayer", nullptr),
                                        parameterOf(L"size", L"GPLong", nullptr), cloneOf(output)});
  };
  // The first set has a size that is no number and an output in the place of its input; the second
  // names an input that does not exist and leaves the others empty.
  for (const auto& [input, size, place] :
       {std::tuple{L"points", L"big", L"points"}, {L"nothing", L"", L""}}) {
    const std::vector<Variant> values{Variant(input), Variant(size), Variant(place)};
    EXPECT_NE(run(values), "");
    Given::update = [](IArray* all) {
      for (int i = 0; i < 3; ++i) GPFunctionBase::EnableParameter(all, i, VARIANT_FALSE);
    };
    EXPECT_EQ(run(values), "");
    // Taken back within the loop, since the second set must again fail first, with its parameters
    // enabled.
    Given::update = nullptr;
  }
}

// A selection ends with the data that a tool writes anew.
TEST_F(ToolValues, AreNoOutputsWhereTheToolHasNoUseForThem) {
  ComPtr<ILayer> layer, found;
  createPoints(L"points", 3);
  ASSERT_OK(utilities->DecodeLayer(test::valueOf(L"DEFeatureClass", (gdb() + L"/points").c_str()).get(),
                                   layer.out()));
  // Gives the layer the text by which it is meant, so that it can be looked up as "points" after
  // the runs.
  ASSERT_OK(query<ILayerWords>(layer)->put_Words(L"points"));
  ASSERT_OK(utilities->AddLayer(layer.get()));
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>({test::parameterOf(
        L"out", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired, qiroGPParameterDirectionOutput)});
  };
  // The output is disabled, so nothing is written to either place. The run must not complain that
  // "nothing" was not made, and must not treat "points" as written anew.
  Given::update = [](IArray* all) { GPFunctionBase::EnableParameter(all, 0, VARIANT_FALSE); };
  for (const std::wstring& output : {gdb() + L"/nothing", gdb() + L"/points"}) {
    EXPECT_EQ(run({Variant(output.c_str())}), "");
    EXPECT_NE(told(messages, &IGPMessages::get_MaxSeverity), 1) << "a warning that it was not made";
  }
  Given::update = nullptr;
  ASSERT_OK(utilities->FindLayer(L"points", found.out(), nullptr));
  // The layer of "points" is still the same object: the data was not replaced, so the layer has
  // not been dropped.
  EXPECT_TRUE(isSameObject(found.get(), layer.get()));
  utilities->RemoveLayer(L"points");
}

// A long is given where the tool declares a double and then where it declares a string. The value
// has to be converted before the tool sees it, so that the getter for the declared type works.
TEST_F(ToolValues, AreOfTheTypeThatTheToolReads) {
  double number = 0;
  BString text;
  // Both getters are called in both runs, whatever the parameter's type. After each run the test
  // looks at the one that fits.
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    GPFunctionBase::GetDoubleValue(values, 0, &number);
    GPFunctionBase::GetBSTRValue(values, 0, text.out());
  };
  const Variant seven(test::valueOf(L"GPLong", L"7").get());
  EXPECT_EQ(run(parameterOf(L"in", L"GPDouble", nullptr), seven), "");
  EXPECT_EQ(number, 7);
  EXPECT_EQ(run(parameterOf(L"in", L"GPString", nullptr), seven), "");
  EXPECT_EQ(text, L"7");
}

// Where a number or data may be given, each arrives as what it is; a text that is neither is told.
TEST_F(ToolValues, OfSeveralKindsArriveAsTheirOwn) {
  createPoints(L"points", 4);
  // "12" becomes a long and "-2.5" a double. A composite takes the type that the text fits: "7" is
  // a double whether that type is named first or second, as there is no layer "7", while "points"
  // becomes a feature class. "ponits" is neither, so its error is awaited in place of a value.
  const struct {
    const wchar_t *type, *given;
    const char* received;
  } cases[] = {{L"GPRasterFormulated", L"12", "GPLong 12"},
               {L"GPRasterFormulated", L"-2.5", "GPDouble -2.5"},
               {L"GPMultiValue(GPRasterFormulated)", L"3;4", "GPMultiValue 3;4"},
               {L"GPComposite(GPDouble,GPFeatureLayer)", L"7", "GPDouble 7"},
               {L"GPComposite(GPDouble,GPFeatureLayer)", L"points", "DEFeatureClass city.gdb/points"},
               {L"GPComposite(GPDouble,GPFeatureLayer)", L"ponits", "ponits does not exist"},
               {L"GPComposite(GPFeatureLayer,GPDouble)", L"7", "GPDouble 7"},
               {L"GPComposite(GPString,GPFeatureLayer)", L"any text", "GPString any text"},
               {L"GPMultiValue(GPString)", L"'a;b'", "GPMultiValue 'a;b'"},
               {L"GPMultiValue(DETable)", L"points;points", "GPMultiValue city.gdb/points;"},
               {L"GPComposite(GPLinearUnit,DETable)", L"3 Meters", "GPLinearUnit 3 Meters"},
               {L"DETable", L"%workspace%/points", "DEFeatureClass city.gdb/points"},
               {L"GPRecordSet", L"%workspace%/points", "GPRecordSet city.gdb/points"},
               {L"GPRecordSet", L"ponits", "ponits does not exist"}};
  std::string received;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<IGPDataType> type;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    value->get_DataType(type.out());
    received = test::narrow(dataTypeName(type.get()).view()) + " " + test::narrow(test::textOf(value).view());
    const std::string there = folder.path().string() + "/";
    // Cuts the test's own folder out of the text, so the cases can say "city.gdb/points". It is
    // cut once, at its first place, which is why the list of two tables is compared up to its
    // semicolon.
    if (const std::size_t at = received.find(there); at != received.npos) received.erase(at, there.size());
  };
  for (const auto& c : cases) {
    const auto parameter = parameterOf(L"in", c.type, nullptr);
    query<IGPParameterEdit>(parameter)->put_ParameterType(qiroGPParameterTypeOptional);
    Given::parameters = [&] { return test::arrayOf<IGPParameter>({cloneOf(parameter)}); };
    // A new script object for each case, so that neither settings nor messages of the one before
    // are in the way; it needs the workspace set for itself.
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    Variant answer;
    script.put(L"workspace", gdb().c_str());
    received.clear();
    // What a failed call has thrown goes into the same text as a received value, so the cases for
    // errors and those for values are compared in one way.
    if (FAILED(script.call(L"Given_test", {Variant(c.given)}, answer)))
      received = test::narrow(script.thrown().view());
    EXPECT_NE(received.find(c.received), std::string::npos) << test::narrow(c.type) << ": " << received;
  }
}

// Puts a value into a variable, as a model holds it. The variable is itself a value, so it can be
// wrapped again, which one of the cases below does.
ComPtr<IGPValue> variableOf(const ComPtr<IGPValue>& value) {
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->putref_Value(value.get());
  return query<IGPValue>(variable);
}

// A value means the same wherever it stands: alone, in a model's variable, in a list or in a table.
TEST_F(ToolValues, MeanTheSameWhereverTheyStand) {
  createPoints(L"points", 4);
  // The blank is there on purpose: once %workspace% is replaced by this path, the text needs
  // quotes to remain one member of a list or one cell of a table.
  const std::wstring blanks = folder.file(L"two words");
  std::filesystem::create_directory(folder.path() / "two words");
  const auto some = create<IGPValue>(CLSID_GPFeatureLayer);
  query<IGPLayer>(some)->put_NameString((gdb() + L"/points").c_str());
  query<IGPFeatureLayer>(some)->put_WhereClause(L"NUM < 2");
  const auto elsewhere = cloneOf(some);
  // The path goes from the scratch folder up to the one that holds city.gdb, so it means the same
  // points. It must be understood with its setting and its dots, and the condition "NUM < 2" must
  // stay on it.
  query<IGPLayer>(elsewhere)->put_NameString(L"%scratchFolder%/../city.gdb/points");
  const auto listOf = [](std::initializer_list<ComPtr<IGPValue>> members) {
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    for (const auto& member : members) list->AddValue(member.get());
    return query<IGPValue>(list);
  };
  const auto text = [](const std::wstring& content) { return test::valueOf(L"GPString", content.c_str()); };
  const auto table = create<IGPValueTableType>(CLSID_GPValueTableType);
  table->AddDataType(dataTypeByName(L"GPString").get(), L"Path", 0, nullptr);
  table->AddDataType(dataTypeByName(L"GPDouble").get(), L"Size", 0, nullptr);
  table->AddDataType(dataTypeByName(L"GPString").get(), L"Cap", 0, nullptr);
  const auto caps = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  // The stored code of FLAT is "B", unlike its name, so the text that arrives shows whether the
  // name was translated.
  caps->AddStringCode(L"1", L"ROUND"), caps->AddStringCode(L"B", L"FLAT");
  const auto domains = create<IGPCompositeDomain>(CLSID_GPCompositeDomain);
  // The domains go by the position of the columns. The two nulls leave Path and Size free, and the
  // third entry restricts Cap.
  domains->AddDomain(nullptr), domains->AddDomain(nullptr), domains->AddDomain(query<IGPDomain>(caps).get());
  const auto ofTable = parameterOf(L"in", L"GPString", nullptr);
  query<IGPParameterEdit>(ofTable)->putref_DataType(query<IGPDataType>(table).get());
  query<IGPParameterEdit>(ofTable)->putref_Domain(query<IGPDomain>(domains).get());

  String received;
  std::int32_t rows = -1;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value, member;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    received = test::textOf(value);
    // For a list its first member is looked at, for a table the second cell of the first row,
    // which is Size in the table made above. A value of neither kind is looked at itself.
    if (const auto list = query<IGPMultiValue>(value)) list->get_Value(0, member.out());
    if (const auto cells = query<IGPValueTable>(value)) cells->GetValue(0, 1, member.out());
    // The text "7" is the same for a long and a double, so the type is added to it in words.
    if (const auto number = query<IGPDouble>(member ? member : value)) received += L" as a double";
    ComPtr<ITable> data;
    ComPtr<IQueryFilter> filter;
    // Set back for each run, since most cases bring no layer and compare with the -1 that is their
    // default.
    rows = -1;
    if (query<IGPFeatureLayer>(member) &&
        SUCCEEDED(utilities->DecodeTableView(member.get(), data.out(), filter.out())))
      rows = test::count(data.get(), filter.get());
  };
  // Either the text or the number of rows is compared, and the text is left empty where rows are
  // given. Of "%workspace%/x 7 flat" the first cell gets the path and, for its blank, quotes, the
  // second becomes a double, and "flat" becomes "B" in spite of its small letters. In the SQL
  // expression %workspace% stays as it is, since percent signs belong to LIKE, and its quotes are
  // doubled within the list.
  const struct {
    ComPtr<IGPParameter> parameter;
    Variant given;
    std::wstring received;
    int rows = -1;
  } cases[] = {
      {parameterOf(L"in", L"GPDouble", nullptr), variableOf(test::valueOf(L"GPLong", L"7")).get(),
       L"7 as a double"},
      {parameterOf(L"in", L"GPDouble", nullptr), variableOf(variableOf(text(L"7"))).get(), L"7 as a double"},
      {parameterOf(L"in", L"GPString", nullptr), variableOf(text(L"%workspace%/x")).get(), blanks + L"/x"},
      {parameterOf(L"in", L"GPMultiValue(GPDouble)", nullptr),
       listOf({variableOf(test::valueOf(L"GPLong", L"7"))}).get(), L"7 as a double"},
      {parameterOf(L"in", L"GPMultiValue(GPDouble)", nullptr), test::valueOf(L"GPLong", L"7").get(),
       L"7 as a double"},
      {parameterOf(L"in", L"GPMultiValue(GPSQLExpression)", nullptr), L"\"A LIKE '%workspace%'\"",
       L"'A LIKE ''%workspace%'''"},
      {parameterOf(L"in", L"GPMultiValue(GPFeatureLayer)", nullptr),
       listOf({some, test::valueOf(L"GPFeatureLayer", L"%scratchFolder%/../city.gdb/points")}).get(), L"", 2},
      {parameterOf(L"in", L"GPMultiValue(GPFeatureLayer)", nullptr), elsewhere.get(), L"", 2},
      {parameterOf(L"in", L"DETable", nullptr), variableOf(text(gdb() + L"/points")).get(),
       gdb() + L"/points"},
      {ofTable, L"%workspace%/x 7 flat", L"'" + blanks + L"/x' 7 B as a double"},
      {parameterOf(L"in", L"GPDataTable", nullptr), L"%workspace%/x 7", L"'" + blanks + L"/x' 7"},
  };
  geoprocessor->SetEnvironment(L"workspace", Variant(blanks.c_str()));
  geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(folder.file(L"scratch").c_str()));
  for (const auto& c : cases) {
    EXPECT_EQ(run(c.parameter, c.given), "");
    if (c.rows < 0) {
      EXPECT_EQ(test::narrow(received.view()), test::narrow(c.received));
    }
    EXPECT_EQ(rows, c.rows);
  }
}

// A model's variable stays what it is, also where the tool completes its value for the run; that of an output leads to
// what was made.
TEST_F(ToolValues, AVariableIsNotChangedByARun) {
  test::copyData("shapefiles/russian", folder.path());
  // The current folder now has a shapefile "russian" of its own. The output of that name must go
  // to the workspace nevertheless.
  const GPSwitchDir elsewhere(folder.path().wstring().c_str());
  const auto number = variableOf(test::valueOf(L"GPLong", L"7"));
  const auto place = variableOf(test::valueOf(L"DEFeatureClass", L"russian"));
  String path;
  double given = 0;
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>(
        {parameterOf(L"in", L"GPDouble", nullptr),
         parameterOf(L"out", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                     qiroGPParameterDirectionOutput)});
  };
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 1, value.out());
    path = test::textOf(value);
    GPFunctionBase::GetDoubleValue(values, 0, &given);
  };
  // The tool changes its first value from 7 to 8 before it runs. The work must see 8, and the
  // variable must not be touched by it.
  Given::update = [](IArray* all) { GPFunctionBase::SetDoubleValue(all, 0, 8); };
  // This interface runs a tool on parameter objects, so the test can put its variables into them
  // and look at them after the run. The call by name takes plain values.
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ASSERT_OK(main->FindTool(L"Given_test", tool.out()));
  ASSERT_OK(tool->get_ParameterInfo(parameters.out()));
  query<IGPParameterEdit>(elementAt<IGPParameter>(parameters.get(), 0))->putref_Value(number.get());
  query<IGPParameterEdit>(elementAt<IGPParameter>(parameters.get(), 1))->putref_Value(place.get());
  const HRESULT ran = main->Execute(tool.get(), parameters.get(), nullptr, nullptr);
  // Taken back before the outcome is asserted, since a failing ASSERT ends the test at once and
  // would leave the update to the next one.
  Given::update = nullptr;
  ASSERT_OK(ran);
  EXPECT_EQ(given, 8);
  EXPECT_EQ(test::narrow(path.view()), test::narrow(gdb() + L"/russian"));
  ComPtr<IGPValue> held, kept;
  elementAt<IGPParameter>(parameters.get(), 0)->get_Value(held.out());
  // The parameter still holds the variable itself and not a value that the run has put in its
  // stead.
  EXPECT_TRUE(isSameObject(held, number));
  query<IGPVariable>(number)->get_Value(kept.out());
  // Within it the long is still a long: the double that the tool asked for was a value of the run.
  EXPECT_TRUE(query<IGPLong>(kept));
  EXPECT_EQ(test::textOf(place), path);
}

// An area is that of numbers, or of data.
TEST_F(ToolValues, ExtentsMayBeThoseOfData) {
  createPoints(L"points", 4);
  WKSEnvelope box;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<IEnvelope> area;
    qiroGPExtentEnum kind = qiroGPExtentUnion;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    EXPECT_OK(query<IGPExtent>(value)->GetExtent(&kind, area.out()));
    EXPECT_OK(area->QueryWKSCoords(&box));
  };
  // The same area in four ways: by a path, by a name, by a path with a setting, and by numbers.
  // The four points reach to x = 3, and the numbers are chosen to end there too, so one comparison
  // serves for each.
  for (const std::wstring& given : {gdb() + L"/points", std::wstring(L"points"),
                                    std::wstring(L"%workspace%/points"), std::wstring(L"0 0 3 3")}) {
    // Emptied before each run, so that the area of the case before cannot pass for this one.
    box = {};
    EXPECT_EQ(run(parameterOf(L"in", L"GPExtent", nullptr), given.c_str()), "") << test::narrow(given);
    EXPECT_EQ(box.XMax, 3) << test::narrow(given);
  }
  EXPECT_NE(run(parameterOf(L"in", L"GPExtent", nullptr), L"nowhere"), "");
}

// A parameter for a coordinate system also takes a dataset and uses the system of that one. A
// path, a bare name and a value object are tried for both types of parameter. A text that is
// neither a system nor data has to be refused.
TEST_F(ToolValues, ADatasetStandsForItsCoordinateSystem) {
  createPoints(L"lots", 2);
  std::string system;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<ISpatialReference> received;
    BString name;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    EXPECT_OK(query<IGPSpatialReference>(value)->get_SpatialReference(received.out()));
    if (received) received->get_Name(name.out());
    system = test::narrow(name.view());
  };
  for (const wchar_t* type : {L"GPSpatialReference", L"GPCoordinateSystem"}) {
    const std::wstring path = gdb() + L"/lots";
    for (const Variant& given : {Variant(path.c_str()), Variant(L"lots"),
                                 Variant(test::valueOf(L"DEFeatureClass", path.c_str()).get())}) {
      // Emptied first, as the expected name is the same in each case and would otherwise remain
      // from the one before.
      system.clear();
      EXPECT_EQ(run(parameterOf(L"in", type, nullptr), given), "") << test::narrow(type);
      EXPECT_EQ(system, "WGS 84") << test::narrow(type);
    }
    EXPECT_NE(run(parameterOf(L"in", type, nullptr), L"nowhere"), "");
  }
}

// The reference object that scripts work with is handed to a tool as it is. It must arrive as a
// value for spatial references with the system that the script has chosen, here by the code 3857,
// for both types of parameter.
TEST_F(ToolValues, AScriptsReferenceIsOneForTools) {
  const auto reference = create<IDispatch>(CLSID_ScriptSpatialReference);
  ASSERT_OK(LateBound(reference).put(L"FactoryCode", 3857));
  std::string system;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<ISpatialReference> received;
    BString name;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    // If the value is of another kind, the lambda ends here and the empty name fails the
    // comparison below.
    ASSERT_TRUE(query<IGPSpatialReference>(value));
    query<IGPSpatialReference>(value)->get_SpatialReference(received.out());
    if (received) received->get_Name(name.out());
    system = test::narrow(name.view());
  };
  for (const wchar_t* type : {L"GPSpatialReference", L"GPCoordinateSystem"}) {
    Given::parameters = [type] { return test::arrayOf<IGPParameter>({parameterOf(L"in", type, nullptr)}); };
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    Variant answer;
    system.clear();
    Variant given(query<IUnknown>(reference).get());
    given.vt = VT_DISPATCH;  // as engines hand over their objects
    EXPECT_OK(script.call(L"Given_test", {given}, answer)) << test::narrow(script.thrown().view());
    EXPECT_EQ(system, "WGS 84 / Pseudo-Mercator") << test::narrow(type);
  }
}

// What a run answers leads to what it has made.
TEST_F(ToolValues, AResultFindsItsOutput) {
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>({parameterOf(L"out", L"DETable", nullptr, qiroGPParameterTypeRequired,
                                                    qiroGPParameterDirectionOutput)});
  };
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<IName> name;
    ComPtr<IWorkspaceName> place;
    ComPtr<IUnknown> database;
    ComPtr<ITable> table;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    // The table is really made in the place that the tool was given: the path is split into the
    // geodatabase, which is opened, and the name of the table. Without that the checks for
    // existence would have nothing to find.
    ASSERT_OK(utilities->MakeTableName(test::textOf(value), name.out()));
    query<IDatasetName>(name)->get_WorkspaceName(place.out());
    ASSERT_OK(query<IName>(place)->Open(database.out()));
    const auto fields = test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)});
    query<IFeatureWorkspace>(database)->CreateTable(L"x", fields.get(), nullptr, nullptr, L"", table.out());
  };
  const auto exists = [&](const String& path) {
    VARIANT_BOOL there = VARIANT_FALSE;
    utilities->Exists(test::valueOf(L"DETable", path).get(), &there);
    return there != VARIANT_FALSE;
  };
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  // Given with a setting in it. The answer of the run has to be a path that can be used by itself,
  // without the settings under which it was made.
  values->Add(Variant(L"%scratchGDB%/x"));
  ComPtr<IGeoProcessorResult> result;
  Variant made;
  // The script below makes the same table once more, so overwriting is needed; the script object
  // is told so separately.
  geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
  ASSERT_OK(geoprocessor->Execute(L"Given_test", values.get(), nullptr, result.out()));
  result->get_ReturnValue(made.out());
  EXPECT_TRUE(exists(made.text())) << test::narrow(made.text().view());
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  script.put(L"overwriteoutput", true);
  EXPECT_OK(script.call(L"Given_test", {L"%scratchGDB%/x"}, made));
  Variant path;
  // The second way to the output: by its number in the result object, where 0 is the first.
  EXPECT_OK(LateBound(made).call(L"GetOutput", {0}, path));
  EXPECT_TRUE(exists(path.text())) << test::narrow(path.text().view());
}

// An output of type file may have the extension of a table or of other data and is still a plain
// file. The tool writes it itself, and the run must accept both the name beforehand and the file
// afterwards.
TEST_F(ToolValues, FilesAreOutputsOfAnyKind) {
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    std::ofstream(std::filesystem::path(test::textOf(value).str())) << "a,b\n1,2\n";
  };
  const auto output = parameterOf(L"out", L"DEFile", nullptr);
  query<IGPParameterEdit>(output)->put_Direction(qiroGPParameterDirectionOutput);
  geoprocessor->SetEnvironment(L"workspace", Variant(folder.path().c_str()));
  geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
  // The first name comes again at the end, when its file exists already, so the last run also
  // tests that a file is replaced.
  for (const wchar_t* const name : {L"a.txt", L"a.csv", L"a.tab", L"a.json", L"a.txt"}) {
    EXPECT_EQ(run(output, folder.file(name).c_str()), "") << test::narrow(name);
    EXPECT_TRUE(std::filesystem::exists(folder.file(name)));
  }
}

// Choices are given by the names that users see, or as they are stored.
TEST_F(ToolValues, ChoicesAreGivenByTheirNames) {
  const auto withChoices = [](const wchar_t* type, const wchar_t* first, const wchar_t* firstName,
                              const wchar_t* second, const wchar_t* secondName) {
    const auto parameter = parameterOf(L"in", type, nullptr);
    const auto codes = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    const auto plain = dataTypeByName(type);
    // For a parameter with many values the choices restrict its members, so the codes are strings
    // and not lists.
    const wchar_t* const kind = query<IGPMultiValueType>(plain) ? L"GPString" : type;
    codes->AddCode(test::valueOf(kind, first).get(), firstName);
    codes->AddCode(test::valueOf(kind, second).get(), secondName);
    query<IGPParameterEdit>(parameter)->putref_Domain(query<IGPDomain>(codes).get());
    return parameter;
  };
  const auto keep = withChoices(L"GPBoolean", L"true", L"KEEP_ALL", L"false", L"DROP");
  const auto caps = withChoices(L"GPString", L"1", L"ROUND", L"2", L"FLAT");
  const auto several = withChoices(L"GPMultiValue(GPString)", L"1", L"ROUND", L"2", L"FLAT");
  // The stored codes have a setting in them: "south" becomes "%workspace%/b.txt" and must arrive
  // as "/town/b.txt".
  const auto files = withChoices(L"GPString", L"%workspace%/a.txt", L"NORTH", L"%workspace%/b.txt", L"SOUTH");
  // A column has choices of its own.
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  const auto domains = create<IGPCompositeDomain>(CLSID_GPCompositeDomain);
  columns->AddDataType(dataTypeByName(L"GPString").get(), L"Name", 0, nullptr);
  columns->AddDataType(dataTypeByName(L"GPBoolean").get(), L"Kept", 0, nullptr);
  ComPtr<IGPDomain> kept;
  keep->get_Domain(kept.out());
  // One entry for each column: names are free, and Kept has the choices of the boolean parameter
  // above.
  domains->AddDomain(nullptr), domains->AddDomain(kept.get());
  const auto table = parameterOf(L"in", L"GPString", nullptr);
  query<IGPParameterEdit>(table)->putref_DataType(query<IGPDataType>(columns).get());
  query<IGPParameterEdit>(table)->putref_Domain(query<IGPDomain>(domains).get());
  // "DROP" arrives as "false", and "flat" as "2" whatever its letters, while "1" is a stored code
  // already and stays. A list is translated member by member in its order, so "FLAT;ROUND" gives
  // "2;1". In the table each row is translated in its second column.
  const struct {
    ComPtr<IGPParameter> parameter;
    const wchar_t *given, *received;
  } cases[] = {{keep, L"DROP", L"false"},
               {table, L"'a road' KEEP_ALL;b drop;c true", L"'a road' true;b false;c true"},
               {keep, L"true", L"true"},
               {caps, L"flat", L"2"},
               {caps, L"1", L"1"},
               {several, L"FLAT;ROUND", L"2;1"},
               {files, L"south", L"/town/b.txt"}};
  geoprocessor->SetEnvironment(L"workspace", Variant(L"/town"));
  String received;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    received = test::textOf(value);
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(c.parameter, c.given), "");
    EXPECT_EQ(received, c.received);
    // The script calls the tool with the parameters that run has just set, and must come to the
    // same text. Its workspace is set on the script object as well.
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    Variant answer;
    received = L"", script.put(L"workspace", L"/town");
    EXPECT_OK(script.call(L"Given_test", {Variant(c.given)}, answer));
    EXPECT_EQ(received, c.received) << "from a script";
  }
  EXPECT_EQ(run(caps, L"SQUARE"), "100/192 SQUARE is not one of the allowed values. Use ROUND or FLAT.");
  // Goes back to the boolean with choices. Its names are KEEP_ALL and DROP, so MAYBE is neither a
  // name nor a stored code.
  Given::parameters = [&] { return test::arrayOf<IGPParameter>({cloneOf(keep)}); };
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  EXPECT_TRUE(FAILED(script.call(L"Given_test", {Variant(L"MAYBE")}, answer)));
  EXPECT_OK(script.call(L"GetMessages", {}, answer));
  // Find answers -1 for a text that does not occur, so another number means that the refusal is
  // among the messages.
  EXPECT_NE(answer.text().Find(L"MAYBE is not one of the allowed values."), -1);
}

// Fields are looked up in their table, wherever they and it are given.
TEST_F(ToolValues, FieldsAreTestedAsTheyAreInTheirTable) {
  createPoints(L"points", 1);
  const auto numeric = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  // Admits integer fields and no others: NUM passes, and NAME, which exists, is refused for its
  // type. This tells a wrong type from a missing field.
  numeric->AddType(qiroFieldTypeInteger);
  const auto parameters = [&](const wchar_t* tableType, const wchar_t* fieldType) {
    const auto field = parameterOf(L"field", fieldType, nullptr);
    query<IGPParameterEdit>(field)->putref_Domain(query<IGPDomain>(numeric).get());
    // Names the parameter in whose table the field is looked up; without it there would be no
    // table to look in.
    query<IGPParameterEdit>(field)->AddDependency(L"in");
    return test::arrayOf<IGPParameter>({parameterOf(L"in", tableType, nullptr), field});
  };
  // Here table and field stand side by side in a row, so the field is looked up in the cell beside
  // it and not in another parameter.
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  columns->AddDataType(dataTypeByName(L"GPTableView").get(), L"Table", 0, nullptr);
  columns->AddDataType(dataTypeByName(L"Field").get(), L"Field", 0, nullptr);
  const auto table = parameterOf(L"in", L"GPString", nullptr);
  query<IGPParameterEdit>(table)->putref_DataType(query<IGPDataType>(columns).get());

  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  // Cases without types use the table of columns with one value, the others two parameters. In
  // "points NUM;points size" the first row is right, and the second is enough for the refusal. For
  // "roads NUM" the missing table is told and not the field.
  const struct {
    const wchar_t *tableType, *fieldType;
    std::vector<Variant> values;
    const char* error;
  } cases[] = {
      {L"GPTableView", L"Field", {L"points", L"NUM"}, ""},
      {L"GPTableView", L"Field", {L"points", L"NAME"}, "100/192 NAME is not one of the allowed values."},
      {L"GPTableView",
       L"GPMultiValue(Field)",
       {L"points", L"NUM;size"},
       "100/671 The table has no field named size."},
      {L"GPMultiValue(GPTableView)",
       L"Field",
       {L"points", L"size"},
       "100/671 The table has no field named size."},
      {L"GPTableView", L"GPFields", {L"points", L"size size LONG 4 0 0"}, ""},  // of new fields
      {nullptr, nullptr, {L"points NUM"}, ""},
      {nullptr, nullptr, {L"points NUM;points size"}, "100/671 The table has no field named size."},
      {nullptr, nullptr, {L"roads NUM"}, "100/110 roads does not exist or cannot be opened. Check the path."},
  };
  for (const auto& c : cases) {
    Given::parameters = [&] {
      return c.tableType ? parameters(c.tableType, c.fieldType)
                         : test::arrayOf<IGPParameter>({cloneOf(table)});
    };
    EXPECT_EQ(run(c.values), c.error);
  }
}

// An output that looks like its input must not take its place.
TEST_F(ToolValues, AnUnnamedOutputDoesNotBecomeItsInput) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 1)).get());
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"shown.lyr").c_str()));
  // Makes an output that takes its description from its input. The need, a path of its own and
  // whether a path is to be generated are what the cases vary.
  const auto output = [](qiroGPParameterType need, const wchar_t* path, bool generate) {
    const auto parameter =
        parameterOf(L"out", L"DEFeatureClass", path ? test::valueOf(L"DEFeatureClass", path) : nullptr, need,
                    qiroGPParameterDirectionOutput);
    const auto schema = create<IGPSchema>(CLSID_GPSchema);
    schema->put_CloneDependency(VARIANT_TRUE);
    schema->put_GenerateOutputCatalogPath(generate ? VARIANT_TRUE : VARIANT_FALSE);
    query<IGPParameterEdit>(parameter)->AddDependency(L"in");
    query<IGPParameterEdit3>(parameter)->putref_Schema(schema.get());
    return parameter;
  };
  const std::wstring points = gdb() + L"/points";
  String path;
  std::int32_t fields = 0;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    ComPtr<IFields> found;
    GPFunctionBase::UnpackGPValue(values, 1, value.out());
    path = test::textOf(value);
    // The output counts as described if it has fields. They come from the input, as nothing has
    // been written yet.
    if (const auto table = query<IDETable>(value)) table->get_Fields(found.out());
    fields = 0;
    if (found) found->get_FieldCount(&fields);
  };
  // An optional output without a path stays empty and undescribed. A required one gets a path from
  // the input and the tool, "points" and "Given" making "points_Given", and for the layer file
  // "shown_Given" in the workspace, not beside the file. The derived one is the only one that may
  // be the input itself.
  const struct {
    ComPtr<IGPParameter> output;
    std::wstring path;
    bool described;
    std::wstring input = L"points";
  } cases[] = {
      {output(qiroGPParameterTypeOptional, nullptr, false), L"", false},
      {output(qiroGPParameterTypeOptional, (gdb() + L"/copy").c_str(), false), gdb() + L"/copy", true},
      {output(qiroGPParameterTypeRequired, nullptr, true), gdb() + L"/points_Given", true},
      {output(qiroGPParameterTypeDerived, nullptr, false), points, true},
      {output(qiroGPParameterTypeRequired, nullptr, true), gdb() + L"/shown_Given", true,
       folder.file(L"shown.lyr")},
  };
  for (const auto& c : cases) {
    Given::parameters = [&] {
      return test::arrayOf<IGPParameter>({parameterOf(L"in", L"GPFeatureLayer", nullptr), cloneOf(c.output)});
    };
    EXPECT_EQ(run({Variant(c.input.c_str())}), "");
    EXPECT_EQ(test::narrow(path.view()), test::narrow(c.path));
    EXPECT_EQ(fields > 0, c.described) << test::narrow(c.path);
  }
  // In a step of a model a variable stands there, which may be empty, or know what an earlier run has made. The next step
  // may be run alone, and works on what this one has selected.
  const auto selecting = output(qiroGPParameterTypeDerived, nullptr, false);
  const auto chosen = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
  const auto data = test::valueOf(L"DEFeatureClass", points.c_str());
  ASSERT_OK(query<IGPLayer>(chosen)->put_NameString(points.c_str()));
  ASSERT_OK(query<IGPLayer>(chosen)->putref_DataElement(query<IDataElement>(data).get()));
  // Marks one row in the derived output, as a tool that selects leaves it. Validation must not
  // lose that.
  ASSERT_OK(chosen->AddToFIDSet(1));
  ASSERT_OK(query<IGPParameterEdit>(selecting)->putref_Value(query<IGPValue>(chosen).get()));
  ComPtr<IGPTool> tool;
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"Given_test", tool.out()));
  // The empty variable gets a generated path. The one with "older" from an earlier run is led back
  // to the input, since the output is derived. The third has the right path already and keeps its
  // chosen row.
  for (const auto& [given, expected] :
       {std::pair(output(qiroGPParameterTypeRequired, nullptr, true), gdb() + L"/points_Given"),
        {output(qiroGPParameterTypeDerived, (gdb() + L"/older").c_str(), false), points},
        {selecting, points}}) {
    const auto variable = create<IGPVariable>(CLSID_GPVariable);
    const auto step = query<IGPParameterEdit>(given);
    // The value is taken out of the parameter before the variable takes its place there; the other
    // way round the variable would be put into itself.
    variable->putref_Value(told(given, &IGPParameter::get_Value).get());
    step->putref_Value(query<IGPValue>(variable).get()), step->put_Altered(VARIANT_TRUE);
    const auto input =
        parameterOf(L"in", L"GPFeatureLayer", test::valueOf(L"GPFeatureLayer", points.c_str()));
    // Validated, not run: the variable has to know its path before anything is made.
    ASSERT_OK(tool->Validate(test::arrayOf<IGPParameter>({input, given}).get(), VARIANT_TRUE,
                             test::environments().get(), messages.out()));
    EXPECT_EQ(test::narrow(test::textOf(query<IGPValue>(variable)).view()), test::narrow(expected));
    const auto held = told(variable, &IGPVariable::get_Value);
    // A set of chosen ids is there for the output that had one and for no other, so none is
    // invented for the rest.
    EXPECT_EQ(told(held, &IGPFeatureLayer::get_FIDSet) != nullptr, given == selecting);
  }
}

// What has an output's name in the current folder is somebody else's.
TEST_F(ToolValues, OutputsBelongIntoTheWorkspace) {
  test::copyData("shapefiles/russian", folder.path());
  const GPSwitchDir elsewhere(folder.path().wstring().c_str());
  const auto object = test::valueOf(L"DEFeatureClass", L"russian");
  String path;
  Given::work = [&](IArray* values, IGPEnvironmentManager*) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    path = test::textOf(value);
  };
  // Once as a text and once as a value object made beforehand. The object must be completed in the
  // same way, although the current folder has data of its name.
  for (const Variant& given : {Variant(L"russian"), Variant(static_cast<IUnknown*>(object.get()))}) {
    EXPECT_EQ(run(parameterOf(L"out", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                              qiroGPParameterDirectionOutput),
                  given),
              "");
    EXPECT_EQ(test::narrow(path.view()), test::narrow(gdb() + L"/russian"));
  }
  // A geodatabase takes no files: one among its own would go with it.
  for (const auto& [type, name] : {std::pair(L"DEFile", L"notes.txt"), {L"DELayer", L"towns.lyr"}}) {
    const auto value = test::valueOf(type, name);
    for (const Variant& given : {Variant(name), Variant(static_cast<IUnknown*>(value.get()))}) {
      EXPECT_EQ(
          run(parameterOf(L"out", type, nullptr, qiroGPParameterTypeRequired, qiroGPParameterDirectionOutput),
              given),
          "");
      EXPECT_EQ(test::narrow(path.view()), test::narrow(folder.file(name)));
    }
  }
}

// Text tables are read, not written: that is known before the work.
TEST_F(ToolValues, AnOutputThatCannotBeWrittenIsRefusedAtOnce) {
  bool worked = false;
  Given::work = [&](IArray*, IGPEnvironmentManager*) { worked = true; };
  EXPECT_EQ(run(parameterOf(L"out", L"DETable", nullptr, qiroGPParameterTypeRequired,
                            qiroGPParameterDirectionOutput),
                folder.file(L"list.csv").c_str()),
            "100/883 out: a table in a folder cannot have the file extension .csv. Use .dbf.");
  // The refusal alone would not show when it came; the flag shows that the work was not begun.
  EXPECT_FALSE(worked);
}

// The later one would replace the earlier one, and the run would count as a success.
TEST_F(ToolValues, TwoOutputsHaveTwoPlaces) {
  const auto output = [](const wchar_t* name) {
    return parameterOf(name, L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                       qiroGPParameterDirectionOutput);
  };
  Given::parameters = [&] { return test::arrayOf<IGPParameter>({output(L"inside"), output(L"outside")}); };
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  EXPECT_EQ(run({L"one", L"other"}), "");
  // "one" is completed to the path of "one" in city.gdb, which differs from the second value in
  // capitals and nothing else. The places count as the same, and the error names the later
  // parameter.
  EXPECT_EQ(run({L"one", (gdb() + L"/ONE").c_str()}),
            "100/864 outside: the value is not allowed. Another output has the same place.");
}

// A tool that runs beside its caller has settings of its own, as they were when it was started.
TEST_F(ToolValues, ARunBesideItsCallerKeepsItsSettings) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  // Written by the test and read by the tool on another thread, hence atomic.
  std::atomic<bool> changed = false;
  std::string seen;
  Given::parameters = [] { return test::arrayOf<IGPParameter>({parameterOf(L"in", L"GPLong", nullptr)}); };
  Given::work = [&](IArray*, IGPEnvironmentManager* environments) {
    while (!changed) std::this_thread::yield();
    // Reads the setting many times while the test below writes another one just as often, so that
    // settings shared by both threads would have a chance to show.
    for (int i = 0; i < 1000; ++i)
      seen = test::narrow(GPFunctionBase::GetStringEnv(environments, L"configKeyword").view());
  };
  ComPtr<IGPTool> tool;
  ComPtr<IGeoProcessorResult> result;
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  geoprocessor->SetEnvironment(L"configKeyword", Variant(L"before"));
  ASSERT_OK(main->FindTool(L"Given_test", tool.out()));
  process->putref_Tool(tool.get());
  process->PutValue(L"in", test::valueOf(L"GPLong", L"1").get());
  // The fourth argument asks for a run beside the caller. The call has to return while the tool is
  // still waiting for the flag, which is set further down.
  ASSERT_OK(main->Run(process.get(), nullptr, nullptr, VARIANT_TRUE, result.out()));
  // Changed after the start and before the tool reads it: the tool must still see "before".
  geoprocessor->SetEnvironment(L"configKeyword", Variant(L"after"));
  changed = true;
  for (int i = 0; i < 1000; ++i) geoprocessor->SetEnvironment(L"extent", Variant(L"0 0 1 1"));
  // The run must have ended before its text is read: "seen" has no lock of its own, and the tool
  // refers to locals of this test.
  ASSERT_TRUE(test::comesTrue([&] { return main->GetTaskStatus(result.get()) == S_OK; }));
  EXPECT_EQ(seen, "before");
}

// Calls that are held, on points that others change meanwhile.
class HeldCalls : public ToolValues {
 protected:
  void SetUp() override {
    ToolValues::SetUp();
    points = createPoints(L"points", 3);
    Given::work = [this](IArray* values, IGPEnvironmentManager*) { east = eastIn(values); };
  }
  void TearDown() override {
    // The tests of this class set updates that refer to their own locals, which are gone by now;
    // the next test must not call them.
    Given::update = nullptr;
    ToolValues::TearDown();
  }
  // With one input.
  ComPtr<IMdProcess> callWith(const ComPtr<IGPDataType>& type, const ComPtr<IGPValue>& value) {
    const auto parameter = parameterOf(L"in", L"GPString", nullptr);
    query<IGPParameterEdit>(parameter)->putref_DataType(type.get());
    Given::parameters = [parameter] { return test::arrayOf<IGPParameter>({cloneOf(parameter)}); };
    const auto call = create<IMdProcess>(CLSID_MdProcess);
    ComPtr<IGPTool> tool;
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"Given_test", tool.out()));
    EXPECT_OK(call->putref_Tool(tool.get()));
    EXPECT_OK(call->PutValue(L"in", value.get()));
    return call;
  }
  // Runs a held call and waits for its end. The name hides the overloads of ToolValues, so a test
  // that needs one of those writes ToolValues::run.
  ComPtr<IGeoProcessorResult> run(const ComPtr<IMdProcess>& call) {
    ComPtr<IGeoProcessorResult> result;
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)
                  ->Run(call.get(), nullptr, nullptr, VARIANT_FALSE, result.out()));
    result->get_Messages(messages.out());
    return result;
  }
  // Adds a point at (x, x). The three points of SetUp reach to x = 2, so a larger x becomes the
  // new eastern end, by which the tests tell an old description from a new one.
  void addPoint(double x) {
    ComPtr<IRow> row;
    ASSERT_OK(points->CreateRow(row.out()));
    ASSERT_OK(test::setValue(row.get(), L"Shape", test::pointAt(x, x)));
    ASSERT_OK(row->Store());
  }
  // The value made here already has a description of the data as it is now, which may be out of
  // date when the value is used.
  ComPtr<IGPValue> described(const wchar_t* name) const {
    ComPtr<IGPValue> value;
    EXPECT_OK(utilities->MakeValueForType((gdb() + L"/" + name).c_str(),
                                          dataTypeByName(L"GPFeatureLayer").get(), value.out()));
    return value;
  }
  // Where the data ends, as the first input describes it, or the first part that it has.
  static double eastIn(IArray* values) {
    ComPtr<IGPValue> value;
    ComPtr<IDataElement> element;
    ComPtr<IGPLayer> layer;
    ComPtr<IArray> tables;
    ComPtr<IEnvelope> extent;
    double east = -1;
    GPFunctionBase::UnpackGPValue(values, 0, value.out());
    if (const auto list = query<IGPMultiValue>(value)) list->get_Value(0, value.out());
    if (const auto table = query<IGPValueTable>(value)) table->GetValue(0, 0, value.out());
    if (const auto group = query<IGPCompositeLayer>(value)) group->get_Layer(0, layer.out());
    if (const auto mapping = query<IGPFieldMappingInputs>(value)) mapping->get_Inputs(tables.out());
    if (tables) element = elementAt<IDataElement>(tables.get(), 0);
    // A field mapping has brought its description by now. For the others it is decoded from the
    // layer or the value, with utilities made here because the function is static.
    if (!element)
      create<IGPUtilities>(CLSID_GPUtilities)
          ->DecodeDataElement(layer ? query<IGPValue>(layer).get() : value.get(), element.out());
    if (const auto data = query<IDEGeoDataset>(element)) data->get_Extent(extent.out());
    if (extent) extent->get_XMax(&east);
    return east;
  }

  ComPtr<ITable> points;
  double east = -1;
};

// Layers within groups and the tables of field mappings are their author's choice.
TEST_F(HeldCalls, DescribeTheirInputsAnewWhereverTheyStand) {
  // One description of the points is put into each kind of holder before the data changes, so each
  // holds the same old state to begin with.
  const auto layer = described(L"points"), list = create<IGPValue>(CLSID_GPMultiValue),
             rows = create<IGPValue>(CLSID_GPValueTable), mapping = create<IGPValue>(CLSID_GPFieldMapping);
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  ComPtr<IDETable> table;
  columns->AddDataType(dataTypeByName(L"GPFeatureLayer").get(), L"Layer", 0, nullptr);
  ASSERT_OK(query<IGPMultiValue>(list)->AddValue(layer.get()));
  ASSERT_OK(query<IGPValueTable>(rows)->AddDataType(dataTypeByName(L"GPFeatureLayer").get()));
  ASSERT_OK(query<IGPValueTable>(rows)->AddRecord(test::arrayOf<IGPValue>({layer}).get()));
  ASSERT_OK(utilities->DecodeDETable(layer.get(), table.out()));
  ASSERT_OK(query<IGPFieldMapping>(mapping)->Initialize(test::arrayOf<IDETable>({table}).get(), nullptr));
  TableView view;
  // The view has no condition and thus shows the new points too; as a layer of a view it has no
  // path by which it could be found again.
  view.fields = {{L"NUM", L"Number"}};
  const auto shown = create<IFeatureLayer>(CLSID_FeatureLayer), member = cloneOf(shown);
  const auto all = create<IGroupLayer>(CLSID_GroupLayer);
  ComPtr<IGPValue> ofView, group;
  shown->putref_FeatureClass(query<IFeatureClass>(viewOf(*points, view)).get());
  member->putref_FeatureClass(query<IFeatureClass>(points).get());
  ASSERT_OK(all->Add(query<ILayer>(member).get()));
  query<ILayer>(shown)->put_Name(L"shown"), query<ILayer>(all)->put_Name(L"all");
  ASSERT_OK(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(shown.get(), ofView.out()));
  ASSERT_OK(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(all.get(), group.out()));

  const auto layers = dataTypeByName(L"GPFeatureLayer");
  // Groups and field mappings are marked as not renewed: they keep the end of 2 with which they
  // were made.
  const struct {
    const char* name;
    ComPtr<IGPDataType> type;
    ComPtr<IGPValue> value;
    bool isByNow = true;
  } cases[] = {{"a layer", layers, layer},
               {"a variable", layers, variableOf(layer)},
               {"a layer of a view", layers, ofView},
               {"a list", dataTypeByName(L"GPMultiValue(GPFeatureLayer)"), list},
               {"a table", query<IGPDataType>(columns), rows},
               {"a group", dataTypeByName(L"GPGroupLayer"), group, false},
               {"a field mapping", dataTypeByName(L"GPFieldMapping"), mapping, false}};
  // Each case pushes the end one further. The layer sees 2 and then 3, the variable 3 and then 4,
  // and so on to the table with 6 and then 7, while the group must still say 2 when the data
  // already reaches 7.
  double end = 2;
  std::vector<ComPtr<IMdProcess>> calls;
  for (const auto& each : cases) {
    const auto call = callWith(each.type, each.value);
    const double before = each.isByNow ? end : 2;
    run(call);
    EXPECT_EQ(east, before) << each.name << test::narrow(test::summaryOf(messages.get(), 1).view());
    addPoint(end += 1);
    run(call);
    EXPECT_EQ(east, each.isByNow ? end : 2) << each.name;
    ComPtr<IGPValue> kept;
    ASSERT_OK(call->GetValue(L"in", kept.out()));
    // The call still holds the object it was given: the new description belongs to the run and
    // does not replace the input.
    EXPECT_TRUE(isSameObject(kept, each.value)) << each.name;
  }
}

// What an earlier step of a model will make is not there yet when the next one is validated, whatever lies in its place.
TEST_F(HeldCalls, KnowWhatIsToComeAsItWillBe) {
  const auto made = variableOf(described(L"points"));
  // Marks the value as the output of an earlier step, which sets it apart from an input that lies
  // there already.
  query<IGPVariable>(made)->put_Derived(VARIANT_TRUE);
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  ASSERT_OK(list->AddValue(made.get()));
  double validated = -1;
  Given::update = [&](IArray* values) { validated = eastIn(values); };
  // The data is changed after the value was described. Validation must go by the description and
  // see 2; the run must go by the data and see 7.
  addPoint(7);
  const std::pair<const wchar_t*, ComPtr<IGPValue>> cases[] = {
      {L"GPFeatureLayer", made}, {L"GPMultiValue(GPFeatureLayer)", query<IGPValue>(list)}};
  for (const auto& [type, value] : cases) {
    const auto call = callWith(dataTypeByName(type), value);
    ASSERT_OK(query<IMdProcessElement>(call)->Validate(VARIANT_TRUE, nullptr, messages.out()));
    EXPECT_EQ(validated, 2) << test::narrow(type);
    run(call);
    EXPECT_EQ(east, 7) << test::narrow(type);
  }
}

// Tools may run others before they begin, which change what they have been given.
TEST_F(HeldCalls, DescribeAnewWhatOtherToolsHaveChanged) {
  const auto call = callWith(dataTypeByName(L"GPFeatureLayer"), described(L"points"));
  // Kept aside, because the inner run below replaces Given::work and the outer one still needs it.
  const auto work = Given::work;
  bool isFirst = true;
  Given::update = [&](IArray*) {
    // The inner run is one of the same tool and comes through this update as well. Passing once
    // and never again keeps it from starting itself without end.
    if (!std::exchange(isFirst, false)) return;
    Given::work = [&](IArray*, IGPEnvironmentManager*) { addPoint(7); };
    ToolValues::run({Variant((gdb() + L"/points").c_str())});
    // Put back before the outer tool begins its work, which then measures the data after the inner
    // one has added its point.
    Given::work = work;
  };
  run(call);
  EXPECT_EQ(east, 7);
}

TEST_F(HeldCalls, MeanTheWorkspaceOfEachRun) {
  ComPtr<IWorkspace> other;
  ComPtr<IFeatureClass> copy;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"other.gdb").c_str(), 0, other.out()));
  ComPtr<IFields> fields;
  points->get_Fields(fields.out());
  // The same fields but no rows, so the count tells which of the two geodatabases was read: 3 in
  // city.gdb, 0 in the other.
  ASSERT_OK(query<IFeatureWorkspace>(other)->CreateFeatureClass(L"points", fields.get(), nullptr, nullptr,
                                                                qiroFTSimple, L"Shape", L"", copy.out()));
  const wchar_t *in = L"%workspace%/points", *out = L"%workspace%/made";
  Given::parameters = [] {
    return test::arrayOf<IGPParameter>({parameterOf(L"in", L"GPFeatureLayer", nullptr),
                                        parameterOf(L"out", L"GPString", nullptr, qiroGPParameterTypeRequired,
                                                    qiroGPParameterDirectionOutput)});
  };
  // Built by hand, since callWith makes calls with one input and this one has an output too.
  const auto call = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> tool;
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"Given_test", tool.out()));
  ASSERT_OK(call->putref_Tool(tool.get()));
  ASSERT_OK(call->PutValue(L"in", test::valueOf(L"GPFeatureLayer", in).get()));
  ASSERT_OK(call->PutValue(L"out", test::valueOf(L"GPString", out).get()));
  // The same call is run in both geodatabases. If the first run had written its path into the
  // input, the second would again count 3.
  for (const std::wstring& city : {gdb(), folder.file(L"other.gdb")}) {
    geoprocessor->SetEnvironment(L"workspace", Variant(city.c_str()));
    int rows = -1;
    Given::work = [&](IArray* values, IGPEnvironmentManager*) {
      ComPtr<IGPValue> value;
      ComPtr<ITable> data;
      GPFunctionBase::UnpackGPValue(values, 0, value.out());
      EXPECT_OK(utilities->DecodeTableView(value.get(), data.out(), nullptr));
      rows = test::count(data.get());
    };
    const auto result = run(call);
    EXPECT_EQ(rows, city == gdb() ? 3 : 0);
    // The result says what was read. The call keeps that as it was given, and its output leads to what was made.
    ComPtr<IArray> understood;
    ComPtr<IMdProcess> record;
    ASSERT_OK(result->get_Parameters(understood.out()));
    ASSERT_OK(query<IGeoProcessorResultProcess>(result)->get_Process(record.out()));
    const std::pair<const wchar_t*, std::wstring> names[] = {{L"in", city + L"/points"},
                                                             {L"out", city + L"/made"}};
    // In the record of the run both are full paths. In the call itself the input still reads
    // "%workspace%/points", while the output names what this run has made.
    for (const auto& [name, place] : names) {
      ComPtr<IGPValue> recorded, kept;
      ASSERT_OK(record->GetValue(name, recorded.out()));
      ASSERT_OK(call->GetValue(name, kept.out()));
      EXPECT_EQ(test::narrow(test::textOf(recorded).view()), test::narrow(place));
      EXPECT_EQ(test::narrow(test::textOf(kept).view()),
                name == names[0].first ? test::narrow(in) : test::narrow(place));
    }
  }
  // What somebody writes into that output since counts.
  const std::wstring own = gdb() + L"/own";
  ComPtr<IGPValue> written;
  ComPtr<IGPMessage> refusal;
  ASSERT_OK(call->GetValue(L"out", written.out()));
  ASSERT_OK(written->SetAsText(own.c_str(), refusal.out()));
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  run(call);
  // The text written by hand replaces the place of the last run, and the next run leaves it alone.
  ASSERT_OK(call->GetValue(L"out", written.out()));
  EXPECT_EQ(test::narrow(test::textOf(written).view()), test::narrow(own));
}

// They say where the output was made, and another one that is put there since counts.
TEST_F(HeldCalls, OfParametersMeanTheWorkspaceOfEachRun) {
  ComPtr<IGPTool> tool;
  const auto out = [](const wchar_t* path) { return test::valueOf(L"DEFeatureClass", path); };
  Given::parameters = [&] {
    return test::arrayOf<IGPParameter>(
        {parameterOf(L"out", L"DEFeatureClass", out(L"%workspace%/made"), qiroGPParameterTypeRequired,
                     qiroGPParameterDirectionOutput)});
  };
  Given::work = [](IArray*, IGPEnvironmentManager*) {};
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"Given_test", tool.out()));
  // Taken once, so that the same parameter objects go through each run and keep what the run
  // before has put into them.
  const auto parameters = Given::parameters();
  const auto madeIn = [&](const std::wstring& place) {
    ComPtr<IGPMessages> told;
    ComPtr<IGPValue> made;
    geoprocessor->SetEnvironment(L"workspace", Variant(place.c_str()));
    EXPECT_OK(
        query<IGeoProcessorImpl>(geoprocessor)->Execute(tool.get(), parameters.get(), nullptr, told.out()));
    GPFunctionBase::UnpackGPValue(parameters.get(), 0, made.out());
    return test::narrow(test::textOf(made).view());
  };
  const std::wstring other = folder.path().wstring();
  EXPECT_EQ(madeIn(gdb()), test::narrow(gdb() + L"/made"));
  // After the first run the parameter says "made" in city.gdb. The second must go back to the text
  // with the setting and make it in the folder.
  EXPECT_EQ(madeIn(other), test::narrow(other + L"/made"));
  ASSERT_OK(GPFunctionBase::PackGPValue(out((gdb() + L"/own").c_str()).get(),
                                        elementAt<IGPParameter>(parameters.get(), 0).get()));
  // The path put there by hand has no setting and stays as it is, although the workspace is the
  // other folder.
  EXPECT_EQ(madeIn(other), test::narrow(gdb() + L"/own"));
}

// Deleting a geodatabase, or the folder that holds it, is refused while a table of it is open. The
// table is held here for the whole test, and its row is counted at the end to show that neither
// attempt has taken a part of the data away.
TEST_F(ToolValues, AGeodatabaseInUseStays) {
  const auto table = createPoints(L"points", 1);
  EXPECT_TRUE(FAILED(utilities->Delete(test::valueOf(L"DEWorkspace", gdb().c_str()).get())));
  EXPECT_NE(test::pendingError().find("in use"), std::string::npos);
  EXPECT_TRUE(FAILED(utilities->Delete(test::valueOf(L"DEFolder", folder.path().wstring().c_str()).get())));
  EXPECT_EQ(test::count(table.get()), 1);
}

}  // namespace
}  // namespace qiro
