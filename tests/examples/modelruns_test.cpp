// What the steps of a model hand to each other is their run's own, whoever else runs the model at the same time.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "framework/tools/modelrun.h"
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/com/elements.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/tooledit.h"
#include "platform/text/told.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/toolbase/tooltable.h"
#include "tests/examples/askedservice.h"
#include "tests/support/askedtracker.h"
#include "tests/support/geodatabase.h"
#include "tests/support/killedchild.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// The points are numbered from 0, so "NUM < 5" means five rows and "NUM > 7" the four from 8 to
// 11. Three runners with two runs each need six different counts of rows, which must not exceed
// the number of places.
constexpr int kPlaces = 12, kRunners = 3, kRuns = 2;

// A variable begins with a type and an empty value. Steps are linked by being given the same
// variable object: what one writes to, another reads. A variable with the name of a model's
// parameter takes that parameter's value, so the names "rows" and "kept" matter.
ComPtr<IGPVariable> variableOf(const wchar_t* name, const wchar_t* type) {
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->put_Name(name), variable->putref_DataType(dataTypeByName(type).get());
  variable->putref_Value(valueOf(type, nullptr).get());
  return variable;
}

constexpr CLSID kJoins = "{6D1F0B52-3C8E-4B7A-9E15-2A4C7D90B6F3}"_guid;

// Joins data to a layer by NUM, and hands that on, or fails.
class Join final : public Object<GPFunctionBase> {
 public:
  // Both tools of the table are this class: "Join" ends well, and "Fail" does the same work up to
  // the join and gives up then.
  Join(const wchar_t* name, bool fails) : Object(name, kJoins), fails_(fails) {}
  // The order counts, for Execute takes the layer at 0 and the data at 1, and puts the joined
  // layer at 2. That one is derived: it is the tool's result and nothing that a caller must name.
  HRESULT get_ParameterInfo(IArray** out) override {
    return arrayOf<IGPParameter>({parameterOf(L"layer", L"GPFeatureLayer", nullptr),
                                  parameterOf(L"data", L"DEFeatureClass", nullptr),
                                  parameterOf(L"joined", L"GPFeatureLayer", nullptr,
                                              qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)})
        .copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    return answer([&] {
      const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
      ComPtr<IGPValue> first, second, joined;
      ComPtr<ILayer> layer;
      ComPtr<IUnknown> data;
      ComPtr<IRelationshipClass> related;
      check(UnpackGPValue(values, 0, first.out()));
      check(UnpackGPValue(values, 1, second.out()));
      check(utilities->DecodeLayer(first.get(), layer.out()));
      check(utilities->OpenDatasetFromPath(textOf(second.get()), data.out()));
      const auto features = told(query<IFeatureLayer>(layer), &IFeatureLayer::get_FeatureClass);
      // The data is the origin and the layer's own class the destination, both by NUM. The class
      // exists in memory for this join, and is not stored in a geodatabase here.
      check(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(data).get(), L"NUM",
                                        query<IObjectClass>(features).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
      // The join is made on the layer that was handed in, not on a copy of it. If that is a layer
      // of a map, the map shows the data from here on, also after the step has ended.
      check(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
      // The failure comes behind AddJoin on purpose: the layer keeps its join though the step has
      // handed nothing out. A run that cleans up after this step must still reckon with the data
      // being shown.
      if (fails_) throw E_FAIL;
      check(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(layer.get(), joined.out()));
      check(PackGPValue(joined.get(), values, 2));
    });
  }

 private:
  const bool fails_;
};
// With the alias "joins" of the table below, the tools are found as "Join_joins" and "Fail_joins".
constexpr ToolEntry kJoinTools[] = {
    {L"Join", L"Join", L"", [] { return ComPtr<IGPFunction>(make<Join>(L"Join", false)); }},
    {L"Fail", L"Fail", L"", [] { return ComPtr<IGPFunction>(make<Join>(L"Fail", true)); }}};
struct Joins final : Object<ToolTable> {
  Joins() : Object(kJoins, L"Joins", L"joins", kJoinTools) {}
};
// This runs when the program is loaded, before any test. The category is what lets FindTool come
// upon the table without a toolbox file.
const ClassRegistration registration =
    registerClass<Joins>(kJoins, L"test.Joins", {CATID_GPFunctionFactories});

// Builds models out of steps, stores them in a toolbox file and runs them as a caller would. The
// usual path is variableOf and copying or stepOf for the steps, modelOf to store them, and run,
// which loads the file anew and answers with a count of rows or with the error. Tests replace
// "file" to run a package instead.
class ModelRuns : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"places", kPlaces);
    // Tests fork later on, and an SQLite connection must not be carried into a child process.
    // Those that need more data open the workspace again and close it behind that.
    closeWorkspace();
    std::filesystem::create_directory(folder.path() / "scratch");
    ComPtr<IWorkspace> toolboxes;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    // The second name is the toolbox's alias, and so run() calls "Chain_runs".
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Runs", L"runs", toolbox.out()));
  }

  // Makes one step of a model: a tool with values for some of its parameters, by name. A value may
  // be a constant or a variable that other steps share. Parameters that are not given keep what
  // the tool has for them.
  ComPtr<IMdProcess> stepOf(const ComPtr<IGPTool>& tool,
                            std::initializer_list<std::pair<const wchar_t*, ComPtr<IGPValue>>> values) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(tool.get()));
    for (const auto& [name, value] : values) EXPECT_OK(process->PutValue(name, value.get())) << narrow(name);
    return process;
  }
  // A step that copies features. With "rows" the copy takes the condition from that variable when
  // it runs; without it the step has no condition and copies everything. An empty "from" is used
  // by tests that put a variable or a layer in its place afterwards.
  ComPtr<IMdProcess> copying(const std::wstring& from, const ComPtr<IGPValue>& to,
                             const ComPtr<IGPVariable>& rows) {
    ComPtr<IGPTool> copy;
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copy.out()));
    const auto process =
        stepOf(copy, {{L"in_features", valueOf(L"GPFeatureLayer", from.c_str())}, {L"out_features", to}});
    if (!rows) return process;
    EXPECT_OK(process->PutValue(L"where", query<IGPValue>(rows).get()));
    return process;
  }
  ComPtr<IMdProcess> copying(const std::wstring& from, const std::wstring& to,
                             const ComPtr<IGPVariable>& rows = {}) {
    return copying(from, valueOf(L"DEFeatureClass", to.c_str()), rows);
  }
  // Stores a model under a name and gives its tool back, which may itself become a step of another
  // model. An inner model must therefore be made before the outer one.
  ComPtr<IGPTool> modelOf(const wchar_t* name, const ComPtr<IArray>& parameters,
                          const std::vector<ComPtr<IMdProcess>>& steps) {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindModel, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    for (const auto& step : steps) EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(step.get()));
    // The model that was asked for above has been edited since, so it is handed back to the tool
    // before that is stored. Without Store the toolbox file, which run() reads, would not have the
    // steps.
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
    return tool;
  }
  // Callers fill these by position: the condition comes first and the place of the result second.
  ComPtr<IArray> parametersOfChain() {
    return arrayOf<IGPParameter>({parameterOf(L"rows", L"GPSQLExpression", nullptr),
                                  parameterOf(L"kept", L"DEFeatureClass", nullptr,
                                              qiroGPParameterTypeRequired, qiroGPParameterDirectionOutput)});
  }
  // Copies the rows of a condition to the place, does something else, and copies what is there by then to "kept".
  void makeModels(const std::wstring& place, bool hasInner) {
    // The inner model has a variable "rows" of its own, which belongs to its own parameter. The
    // outer variable of the same name reaches it as the value of the inner step.
    const auto rows = variableOf(L"rows", L"GPSQLExpression"),
               ofInner = variableOf(L"rows", L"GPSQLExpression");
    // The second copy writes somewhere else between writing and reading. This gives other runs
    // time to get at the place, if it were not kept from them.
    const auto write = copying(path(L"places"), place, hasInner ? ofInner : rows),
               other = copying(path(L"places"), L"%scratchGDB%/other");
    // With an inner model the first step of the chain is that whole model, which writes to the
    // place and to "other". Without one it is the copy alone. The chain goes on in the same way
    // for both.
    const auto first =
        hasInner ? stepOf(modelOf(L"Inner",
                                  arrayOf<IGPParameter>({parameterOf(L"rows", L"GPSQLExpression", nullptr)}),
                                  {write, other}),
                          {{L"rows", query<IGPValue>(rows)}})
                 : write;
    makeChain(first, other, place);
  }
  void makeChain(const ComPtr<IMdProcess>& first, const ComPtr<IMdProcess>& second,
                 const std::wstring& place) {
    // Reads without a condition, so the number of rows in "kept" is the number that lies at the
    // place by then. Rows of another run would show as another count.
    const auto read = copying(place, query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr);
    modelOf(L"Chain", parametersOfChain(), {first, second, read});
  }
  // Cases use the same two names again and again. The outer model goes first and then the inner
  // one that it may call. A name that is not there is passed over, as before the first case or in
  // cases without an inner model.
  void forgetModels() {
    for (const wchar_t* const name : {L"Chain", L"Inner"}) {
      ComPtr<IGPTool> old;
      if (toolbox->OpenTool(name, old.out()) == S_OK && old) toolbox->DeleteTool(old.get());
    }
  }

  // How many rows the model has kept, or what it says.
  std::string run(const std::wstring& rows, const std::wstring& kept, const std::wstring& scratch = {}) {
    // A new geoprocessor for each run takes over no settings or toolboxes from the one before.
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString told;
    // The paths with %scratchGDB% and %scratchFolder% depend on this setting. Without a place of
    // their own, callers get the folder "scratch", which SetUp has made.
    geoprocessor->SetEnvironment(L"scratchWorkspace",
                                 Variant((scratch.empty() ? folder.file(L"scratch") : scratch).c_str()));
    // Runs follow each other with the same "kept" and the same places, so each has to replace what
    // the last one left.
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.c_str()));
    for (const std::wstring& value : {rows, kept}) values->Add(Variant(value.c_str()));
    const HRESULT hr = geoprocessor->Execute(L"Chain_runs", values.get(), nullptr, result.out());
    // A call may fail before there is a result, and then there are no messages either. The error
    // is taken from pendingError() in that case.
    if (result) result->get_Messages(messages.out());
    if (FAILED(hr))
      return messages            ? query<IGPMessage>(messages)->get_Description(told.out()),
             narrow(told.view()) : pendingError();
    return rowsAt(kept);
  }
  // Wraps a layer object in a value, as a tool does that hands out a layer, instead of the words
  // that name one. The layer is in no map and has no name that could be looked up.
  static ComPtr<IGPValue> valueOfMadeLayer(const std::wstring& data) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<ILayer> layer;
    ComPtr<IGPValue> value;
    EXPECT_OK(utilities->DecodeLayer(valueOf(L"GPFeatureLayer", data.c_str()).get(), layer.out()));
    EXPECT_OK(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(layer.get(), value.out()));
    return value;
  }
  std::string rowsAt(const std::wstring& place) {
    ComPtr<IUnknown> data;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(place.c_str(), data.out()));
    return std::to_string(count(query<ITable>(data).get()));
  }
  // The same with all rows, by the tool that has made it.
  std::string runAsMade(const ComPtr<IGPTool>& chain) {
    // The tool object is run directly, not loaded from the file, so it still has the values that
    // its steps were given when the model was made. The condition "NUM >= 0" takes all twelve
    // rows.
    constexpr wchar_t place[] = L"in_memory/kept";
    ComPtr<IArray> values;
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    EXPECT_OK(chain->get_ParameterInfo(values.out()));
    // The parameters are filled by position, as parametersOfChain lists them: the condition at 0
    // and the result at 1.
    GPFunctionBase::PackGPValue(valueOf(L"GPSQLExpression", L"NUM >= 0").get(), values.get(), 0);
    GPFunctionBase::PackGPValue(valueOf(L"DEFeatureClass", place).get(), values.get(), 1);
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->Execute(chain.get(), values.get(), nullptr, nullptr));
    return rowsAt(place);
  }
  // Each time with other rows.
  void work(int runner) {
    for (int i = 0; i < kRuns; ++i) {
      // Runner 0 asks for 1 and 2 rows, runner 1 for 3 and 4, and runner 2 for 5 and 6. As no two
      // runs expect the same count, rows that come from another run are noticed.
      const int rows = 1 + (runner * kRuns + i) % kPlaces;
      // The results lie in memory, which threads share. Each runner has a name of its own there,
      // so that the test finds fault with the places between the steps and not with the results.
      EXPECT_EQ(run(L"NUM < " + std::to_wstring(rows), L"in_memory/kept" + std::to_wstring(runner)),
                std::to_string(rows));
    }
  }

  // Shows data as a layer under a name that tools can find, as in the map of a user. The condition
  // limits what the layer shows at all, while "selected" chooses rows within that. A null leaves
  // the layer without a selection, which is not the same as an empty one.
  static void openLayer(const std::wstring& data, const wchar_t* name, const wchar_t* condition = L"",
                        const wchar_t* selected = nullptr) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IUnknown> found;
    ASSERT_OK(utilities->OpenDatasetFromPath(data.c_str(), found.out()));
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(found).get()));
    ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(condition));
    ASSERT_OK(query<ILayer>(layer)->put_Name(name));
    const auto rows = create<IQueryFilter>(CLSID_QueryFilter);
    if (selected) {
      ASSERT_OK(rows->put_WhereClause(selected));
      ASSERT_OK(
          query<ILayerSelection>(layer)->SelectFeatures(rows.get(), qiroSelectionResultNew, VARIANT_FALSE));
    }
    // Added at the end, when name, condition and selection are complete. Callers take it out again
    // with RemoveLayer, or the next case would find it.
    ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  }

  // With all places.
  void writeAnew(const std::wstring& place) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    for (const std::wstring& each : {path(L"places"), place}) values->Add(Variant(each.c_str()));
    EXPECT_OK(geoprocessor->Execute(L"CopyFeatures_sample", values.get(), nullptr, nullptr));
  }

  // The toolbox of a package with the same tools.
  std::wstring packed() {
    const std::wstring package = folder.file(L"package");
    const auto all = create<ISet>(CLSID_Set);
    ConsolidateProjectClass packing;
    // A package of an earlier case goes first, so that no tool or data of it is taken for one of
    // this case.
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    all->Add(toolbox.get());
    EXPECT_OK(packing.ConsolidateToolboxes(all.get(), true, true, package.c_str(), nullptr, false, L"",
                                           nullptr, nullptr, nullptr));
    return package + L"/v105/Runs.tbx";
  }

  // The toolbox through which models are made and deleted. Runs do not use it but load the file.
  ComPtr<IGPToolbox> toolbox;
  // The toolbox file that run() loads. Tests that set it to a package have to set it back for the
  // next case.
  std::wstring file = folder.file(L"Runs.tbx");
};
INSTANTIATE_FOR_KINDS(ModelRuns);

// In another process, which has nothing open before.
pid_t begin(const std::function<void()>& steps) {
  // The parent gets the child's id back at once and goes on. The child does the steps, and leaves
  // by _exit, so that it neither goes on with the tests of its parent nor removes the folder that
  // they share.
  const pid_t child = ::fork();
  if (child != 0) return child;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  steps();
  ::_exit(::testing::Test::HasFailure());
}
// A status of 0 means an exit with code 0. A child that was ended by a signal, or has seen a
// failed expectation, has another one and counts as failed.
bool hasSucceeded(pid_t child) {
  int status = 0;
  return ::waitpid(child, &status, 0) == child && status == 0;
}

TEST_P(ModelRuns, ReadWhatTheyHaveWrittenThemselves) {
  // Processes share nothing but the files, while threads also share what lies in memory. The
  // packed tools are run by processes too, but from the toolbox of the package.
  enum class By { processes, threads, packed };
  const struct {
    const char* name;
    std::wstring place;
    By runners = By::processes;
    // On a server, cases that need files or a scratch place are passed over. "shared" alone
    // remains there, for its place lies in the database of the test.
    bool isForFiles = true;
  } cases[] = {
      {"scratch", L"%scratchGDB%/near"},
      {"shared", path(L"near"), By::processes, false},
      {"shapefile", folder.file(L"near.shp")},
      {"scratch, threads", L"%scratchGDB%/near", By::threads},
      {"in memory, threads", L"in_memory/near", By::threads},
      {"packed", path(L"near"), By::packed},  // which chooses a scratch place
  };
  for (const auto& one : cases) {
    if (onServer && one.isForFiles) continue;
    for (const bool hasInner : {false, true}) {
      SCOPED_TRACE(std::string(one.name) + (hasInner ? ", written by an inner model" : ""));
      forgetModels();
      makeModels(one.place, hasInner);
      // The package is made here because it takes the models as they are now. Made before
      // makeModels, it would have those of the last case.
      file = one.runners == By::packed ? packed() : folder.file(L"Runs.tbx");
      std::vector<pid_t> processes;
      std::vector<std::thread> threads;
      for (int i = 0; i < kRunners; ++i)
        if (one.runners == By::threads)
          threads.emplace_back([this, i] { work(i); });
        else
          processes.push_back(begin([this, i] { work(i); }));
      // Of the two lists one is empty in each case. All runners have to end before the next round,
      // which deletes the models that they run and may fork again.
      for (std::thread& thread : threads) thread.join();
      for (const pid_t process : processes) EXPECT_TRUE(hasSucceeded(process));
    }
  }
}

// An inner model may call its own data as the outer one calls what it gets from there.
TEST_P(ModelRuns, GetWhatInnerModelsHandOut) {
  if (onServer) return;
  constexpr wchar_t near[] = L"%scratchGDB%/near";
  const auto rows = variableOf(L"rows", L"GPSQLExpression"),
             ofInner = variableOf(L"rows", L"GPSQLExpression");
  const auto kept = variableOf(L"kept", L"DEFeatureClass"), made = variableOf(L"kept", L"DEFeatureClass");
  // The inner model writes twelve rows to what it calls "near", and the five with NUM below 5 to
  // its output. The outer one names that output "near" as well. These must be two places, or the
  // inner model would write over the data that it is reading.
  const auto inner = modelOf(L"Inner", parametersOfChain(),
                             {copying(path(L"places"), near), copying(near, query<IGPValue>(made), ofInner)});
  // The last step reads what the outer model calls "near", which is the output of the inner one.
  // It must find 5 rows; 12 would mean that it got the inner model's own data.
  modelOf(L"Chain", parametersOfChain(),
          {stepOf(inner, {{L"rows", query<IGPValue>(rows)}, {L"kept", valueOf(L"DEFeatureClass", near)}}),
           copying(near, query<IGPValue>(kept), nullptr)});
  EXPECT_EQ(run(L"NUM < 5", L"in_memory/kept"), "5");
}

// During the run both have their own data under the name, and behind it the outer one's is what a caller finds there.
TEST_P(ModelRuns, LeaveWhatWasWrittenLast) {
  if (onServer) return;
  constexpr wchar_t near[] = L"%scratchGDB%/near";
  const auto rows = variableOf(L"rows", L"GPSQLExpression");
  // Writes all twelve places, and has no parameter through which the outer model could learn of
  // them.
  const auto inner = modelOf(L"Inner", arrayOf<IGPParameter>({}), {copying(path(L"places"), near)});
  modelOf(L"Chain", parametersOfChain(),
          {stepOf(inner, {}), copying(path(L"places"), near, rows),
           copying(near, query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr)});
  EXPECT_EQ(run(L"NUM < 5", L"in_memory/kept"), "5");
  // The outer model wrote last and has the plain name in the end, with its 5 rows. The data of the
  // inner one has had to move, and is still complete under "near_1".
  EXPECT_EQ(rowsAt(folder.file(L"scratch/scratch.gdb/near")), "5");
  EXPECT_EQ(rowsAt(folder.file(L"scratch/scratch.gdb/near_1")), std::to_string(kPlaces));
}

// Where another program has the name, the data is called "near_1", and so is the layer of its selected rows.
TEST_P(ModelRuns, FindLayersByTheNamesOfTheirSteps) {
  if (onServer) return;
  ComPtr<IGPTool> select;
  ASSERT_OK(
      create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"SelectByLocation_sample", select.out()));
  // A layer is called after its data without the ending, so the last step can say "near" for the
  // feature class and for the shapefile alike.
  for (const wchar_t* const place : {L"%scratchGDB%/near", L"%scratchFolder%/near.shp"}) {
    const auto rows = variableOf(L"rows", L"GPSQLExpression");
    forgetModels();
    modelOf(L"Chain", parametersOfChain(),
            {copying(path(L"places"), place, rows),
             stepOf(select, {{L"in_layer", valueOf(L"GPFeatureLayer", place)},
                             {L"relationship", valueOf(L"GPString", L"INTERSECT")},
                             {L"selecting_features", valueOf(L"GPFeatureLayer", path(L"places").c_str())}}),
             copying(L"near", query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr)});
    // The same model runs in another process first, with nine rows, and so the name "near" is
    // taken when the run below begins. A result of 9 would come from the data or layer of that
    // other one; the right one is 5.
    KilledChild other([&] { return run(L"NUM < 9", L"in_memory/kept"); });
    EXPECT_EQ(run(L"NUM < 5", L"in_memory/kept"), "5") << narrow(place);
  }
}

// The names of steps may have found data, or a layer, when the model was made. They mean what is selected when it runs,
// also in data that the model itself makes anew, and whatever other data is shown under that name by then.
TEST_P(ModelRuns, SelectForLaterSteps) {
  openWorkspace();
  createPoints(L"few", 3);
  // This data has one row when the models are made, and the first step replaces it by twelve. A
  // step that kept to what it found at first could not reach the expected counts.
  createPoints(L"near", 1);
  closeWorkspace();
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPTool> select;
  ASSERT_OK(
      create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"SelectByLocation_sample", select.out()));
  // "few" has the places 0, 1 and 2, so selecting by it gives 3 rows. The package is run with "NUM
  // > 0", and there "near" begins at 1 and gives 2. With the condition "NUM < 2" on the layer, 0
  // and 1 remain, and in the package just 1. Selections in "places" do not depend on the condition
  // of the run and stay at 3.
  const struct {
    const wchar_t* data;
    const wchar_t* name;
    bool hasLayer;
    const char* selected;
    const char* inPackage;  // whose run leaves the first place out of "near"
    const wchar_t* condition = L"";
    bool isOpenWhenPacked = false;
  } cases[] = {{L"places", L"places", false, "3", "3"},
               {L"places", L"places", true, "3", "3"},
               {L"places", L"places", true, "3", "3", L"", true},
               {L"places", L"mine", true, "3", "3"},
               {L"places", L"mine", true, "3", "3", L"", true},
               {L"near", L"near", false, "3", "2"},
               {L"near", L"near", true, "3", "2"},
               {L"near", L"near", true, "2", "1", L"NUM < 2"},
               {L"near", L"mine", true, "2", "1", L"NUM < 2"}};
  for (const auto& [data, name, hasLayer, selected, inPackage, condition, isOpenWhenPacked] : cases) {
    SCOPED_TRACE(narrow(data) + " as " + narrow(name) + (hasLayer ? ", a layer " : " ") + narrow(condition));
    // The name has to mean something while the model is made: either a layer that is open, or data
    // that is found in the current workspace.
    if (hasLayer)
      openLayer(path(data), name, condition);
    else
      ASSERT_OK(utilities->put_CurrentWorkspace(path().c_str()));
    forgetModels();
    const auto chain =
        modelOf(L"Chain", parametersOfChain(),
                {copying(path(L"places"), path(L"near"), variableOf(L"rows", L"GPSQLExpression")),
                 stepOf(select, {{L"in_layer", valueOf(L"GPFeatureLayer", name)},
                                 {L"relationship", valueOf(L"GPString", L"INTERSECT")},
                                 {L"selecting_features", valueOf(L"GPFeatureLayer", path(L"few").c_str())}}),
                 copying(name, query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr)});
    // In some cases the package is made while the layer is still open, so this has to come before
    // the layer is removed. The others are packed further down, when the layer is gone.
    const std::wstring package = onServer || !isOpenWhenPacked ? L"" : packed();
    EXPECT_EQ(utilities->RemoveLayer(name), hasLayer ? S_OK : S_FALSE);
    // Neither the layer nor the workspace is there any more when the model runs. It must know by
    // itself what the name meant.
    ASSERT_OK(utilities->put_CurrentWorkspace(L""));
    EXPECT_EQ(run(L"NUM >= 0", L"in_memory/kept"), selected);
    EXPECT_EQ(runAsMade(chain), selected) << "as made";
    // Now a layer of other data has the name. The model must not take it for its own: with the
    // condition "NUM < 2" it would select 3 rows there instead of 2.
    openLayer(path(L"few"), name);
    EXPECT_EQ(run(L"NUM >= 0", L"in_memory/kept"), selected) << "beside a namesake";
    EXPECT_OK(utilities->RemoveLayer(name));
    if (onServer) continue;
    file = isOpenWhenPacked ? package : packed();
    EXPECT_EQ(run(L"NUM > 0", L"in_memory/kept"), inPackage) << "packed";
    // The next case begins with the stored toolbox again.
    file = folder.file(L"Runs.tbx");
  }
}

// A model that was made with a layer has the rows that were selected there. They count until a step selects others, for all
// that its steps do with the layer, and are not taken for rows of data that a step has written anew.
TEST_P(ModelRuns, KnowTheSelectedRowsOfTheirLayers) {
  openWorkspace();
  createPoints(L"few", 3);
  closeWorkspace();
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPTool> select;
  ASSERT_OK(
      create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"SelectByLocation_sample", select.out()));
  const std::wstring few = path(L"few"), near = path(L"near"), places = path(L"places");
  // The layer "near" has the rows 8 to 11 selected, which are 4. Selecting anew by "few" gives 0,
  // 1 and 2, and adding these to the others gives 7. When "near" is written anew, its first row is
  // left out, so a new selection finds 1 and 2. What rests on the old selection is refused there,
  // as its rows belong to data that is gone.
  const struct {
    const char* name;
    bool isWrittenAnew;  // without its first row
    std::wstring in, by, selection;
    std::wstring copied;
    std::string kept;  // empty where the run is refused
  } cases[] = {
      {"selected before", false, L"", L"", L"", L"near", "4"},
      {"selected anew", false, L"near", few, L"New", L"near", "3"},
      {"selected more", false, L"near", few, L"Add", L"near", "7"},
      {"selected by them", false, places, L"near", L"New", L"places", "4"},
      {"selected before, written anew", true, L"", L"", L"", L"near", ""},
      {"selected anew, written anew", true, L"near", few, L"New", L"near", "2"},
      {"selected more, written anew", true, L"near", few, L"Add", L"near", ""},
  };
  // Makes the value from the words while the layer is open. So it can take up the layer with its
  // selected rows, which the words alone would not tell once the layer is removed. It is therefore
  // called in the loop, behind openLayer.
  const auto layerOf = [&](const std::wstring& words) {
    ComPtr<IGPValue> value;
    EXPECT_OK(
        utilities->MakeValueForType(words.c_str(), dataTypeByName(L"GPFeatureLayer").get(), value.out()));
    return value;
  };
  for (const auto& [name, isWrittenAnew, in, by, selection, copied, kept] : cases) {
    for (const bool isOpen : {false, true}) {
      SCOPED_TRACE(std::string(name) + (isOpen ? ", the layer is open" : ""));
      forgetModels();
      // Cases before this one may have replaced the data. It gets its twelve rows back before the
      // layer is opened and its rows are selected, since writing it afterwards would make the
      // selection one of old data.
      writeAnew(path(L"near"));
      openLayer(near, L"near", L"", L"NUM > 7");
      // The first step either replaces "near" or writes somewhere else, and the last one copies
      // what is selected. A step that selects goes between them, if the case has one, so that it
      // works with the data as it is by then.
      std::vector steps = {
          copying(places, isWrittenAnew ? near : L"in_memory/other", variableOf(L"rows", L"GPSQLExpression")),
          copying(places, query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr)};
      EXPECT_OK(steps.back()->PutValue(L"in_features", layerOf(copied).get()));
      if (!in.empty())
        steps.insert(steps.begin() + 1,
                     stepOf(select, {{L"in_layer", layerOf(in)},
                                     {L"relationship", valueOf(L"GPString", L"INTERSECT")},
                                     {L"selecting_features", layerOf(by)},
                                     {L"selection", valueOf(L"GPString", selection.c_str())}}));
      modelOf(L"Chain", parametersOfChain(), steps);
      // Without the open layer, the model has to bring the selection along from the time when it
      // was made. Both ways must end alike.
      if (!isOpen) utilities->RemoveLayer(L"near");
      const std::string told = run(L"NUM > 0", L"in_memory/kept");
      if (kept.empty())
        EXPECT_NE(told.find("was written anew since rows of it were selected"), told.npos) << told;
      else
        EXPECT_EQ(told, kept);
      // Removes the layer where it was left open for the run; where it is gone already, this
      // changes nothing.
      utilities->RemoveLayer(L"near");
    }
  }
}

// Who gives them a layer gives it to all steps: these delete what one has selected there, whatever the user selects meanwhile.
TEST_P(ModelRuns, SelectInTheLayerThatTheyAreGiven) {
  openWorkspace();
  createPoints(L"few", 3);
  closeWorkspace();
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  query<IGeoProcessor>(geoprocessor)->put_OverwriteOutput(VARIANT_TRUE);
  // One variable for all steps, inner model included. What the caller packs into the parameter
  // "lots" is so the same layer for each of them, with the selection that the step before has
  // left.
  const auto lots = query<IGPValue>(variableOf(L"lots", L"GPFeatureLayer"));
  const auto step = [&](const wchar_t* name, const wchar_t* input) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(geoprocessor->FindTool(name, tool.out()));
    return stepOf(tool, {{input, lots}});
  };
  const auto copyTo = [&](const wchar_t* place) {
    const auto copy = copying(L"", place);
    EXPECT_OK(copy->PutValue(L"in_features", lots.get()));
    return copy;
  };
  // Selects the three places that lie on those of "few". It is put into the inner model, so the
  // selection has to come out of that to the steps behind it.
  const auto select = step(L"SelectByLocation_sample", L"in_layer");
  EXPECT_OK(select->PutValue(L"relationship", valueOf(L"GPString", L"INTERSECT").get()));
  EXPECT_OK(select->PutValue(L"selecting_features", valueOf(L"GPFeatureLayer", path(L"few").c_str()).get()));
  const auto parameters = arrayOf<IGPParameter>({parameterOf(L"lots", L"GPFeatureLayer", nullptr)});
  const auto inner = stepOf(modelOf(L"Inner", parameters, {select}), {{L"lots", lots}});
  const auto chain =
      modelOf(L"Chain", parameters,
              {inner, copyTo(L"in_memory/kept"), step(L"DeleteFeatures_sample", L"in_features"),
               step(L"ClearSelection_management", L"in_layer"), copyTo(L"in_memory/left")});
  ComPtr<IArray> values;
  ComPtr<IGPMessages> messages;
  // The user has six rows selected at first, those from 6 to 11. The model's own selection has to
  // take their place for its steps.
  openLayer(path(L"places"), L"shown", L"", L"NUM > 5");
  EXPECT_OK(chain->get_ParameterInfo(values.out()));
  GPFunctionBase::PackGPValue(valueOf(L"GPFeatureLayer", L"shown").get(), values.get(), 0);
  ComPtr<ILayer> shown;
  EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->FindLayer(L"shown", shown.out(), nullptr));
  // Plays a user who selects other rows whenever a tool asks whether to go on. These would be the
  // four from 8 to 11: if the steps followed that selection, 4 rows would be copied and deleted,
  // not 3. On a server it selects nothing and just lets the tool go on.
  const auto user = make<AskedTracker>([&](int) {
    return onServer ||  // which asks in the middle of a statement
           SUCCEEDED(query<ILayerSelection>(shown)->SelectFeatures(where(L"NUM > 7").get(),
                                                                   qiroSelectionResultNew, VARIANT_FALSE));
  });
  EXPECT_OK(geoprocessor->Execute(chain.get(), values.get(), user.get(), messages.out()))
      << narrow(summaryOf(messages.get(), 1).view());
  EXPECT_EQ(rowsAt(L"in_memory/kept"), "3");
  // Three of the twelve are deleted, which leaves 9.
  EXPECT_EQ(rowsAt(L"in_memory/left"), std::to_string(kPlaces - 3));
  EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->RemoveLayer(L"shown"));
}

// A script writes to a place that the model holds, and so do the worker processes of a tool: nobody waits for himself.
TEST_P(ModelRuns, MayHaveAnyToolForAStep) {
  // This tool writes from within a script: it calls another tool for the place that the model has
  // given it, while the run is holding that place. It copies the 5 rows from 0 to 4.
  std::ofstream(folder.path() / "writer.pyt")
      << "import tovask\n"
         "tools = [{'name': 'Write', 'parameters': [\n"
         "    {'name': 'place', 'type': 'DEFeatureClass', 'direction': 'Output'}]}]\n"
         "def Write():\n"
         "    tovask.CopyFeatures_sample(r'" +
             narrow(path(L"places")) + "', tovask.GetParameterAsText(0), 'NUM < 5')\n";
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPTool> script, zones;
  ASSERT_OK(geoprocessor->AddToolboxFile(folder.file(L"writer.pyt").c_str()));
  ASSERT_OK(geoprocessor->FindTool(L"Write", script.out()));
  ASSERT_OK(geoprocessor->FindTool(L"Zones_sample", zones.out()));
  std::vector<std::wstring> places = {path(L"near")};
  if (!onServer) places.insert(places.end(), {L"%scratchGDB%/near", folder.file(L"near.shp")});
  for (const std::wstring& place : places) {
    const auto output = valueOf(L"DEFeatureClass", place.c_str());
    // The two writers leave different counts of rows, 5 and 1, at the same place. If the second
    // one wrote nothing, the result of the first would be found there and noticed.
    const std::pair<ComPtr<IMdProcess>, const char*> writers[] = {
        {stepOf(script, {{L"place", output}}), "5"},
        {stepOf(zones, {{L"in_features", valueOf(L"GPFeatureLayer", path(L"places").c_str())},
                        {L"out_feature_class", output},
                        {L"distance", valueOf(L"GPDouble", L"0.1")}}),
         "1"}};
    for (const auto& [writer, rows] : writers) {
      if (rows[0] == '1' && place.ends_with(L".shp")) continue;  // several processes cannot write to one file
      forgetModels();
      // No step here has a variable "rows", so the condition given to run() has no effect and the
      // counts come from the writer alone.
      makeChain(writer, copying(path(L"places"), L"%scratchGDB%/other"), place);
      EXPECT_EQ(run(L"NUM > 0", L"in_memory/kept"), rows) << narrow(place);
    }
  }
}

// Others wait for what a run holds between its steps, and no longer than it does.
TEST_P(ModelRuns, WaitForOthersUntilTheseHaveEnded) {
  std::vector<std::wstring> places = {path(L"near")};
  if (!onServer) places.push_back(folder.file(L"near.shp"));
  for (const std::wstring& place : places) {
    forgetModels();
    makeModels(place, false);
    // Another process holds the place before the clock is started and the run begins, so the first
    // step finds it taken.
    KilledChild other([&] { return holdPlace(Place::at(place.c_str(), L"")); });
    const auto start = std::chrono::steady_clock::now();
    std::atomic<bool> isKilled = false;
    // The flag is set before the child is killed. The other way round, the run could get the place
    // and end before the flag is set, and the check below would fail without a reason.
    std::thread end([&] { ::usleep(1'000'000), isKilled = true, other.kill(); });
    EXPECT_EQ(run(L"NUM < 3", L"in_memory/kept"), "3") << narrow(place);
    EXPECT_TRUE(isKilled) << narrow(place);
    // The place is free after one second. The limit leaves much room for slow machines, yet shows
    // a run that goes on waiting after the other has ended.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15)) << narrow(place);
    // The thread uses variables of this round and has to end before they do. Destroying it without
    // joining would also end the whole program.
    end.join();
  }
}

// An output that nobody has named gets no name that a later step has been given, be it one of an inner model.
TEST_P(ModelRuns, ProposeNoNamesOfLaterSteps) {
  // These are the names that the tool would propose for a copy of "places", the plain one first
  // and then the one with a number. The model gives both to later steps, the second within an
  // inner model.
  const std::wstring name = path(L"places_CopyFeatures"), second = name + L"2";
  const auto rows = variableOf(L"rows", L"GPSQLExpression"), made = variableOf(L"made", L"DEFeatureClass"),
             ofInner = variableOf(L"rows", L"GPSQLExpression");
  const auto inner =
      modelOf(L"Inner", arrayOf<IGPParameter>({parameterOf(L"rows", L"GPSQLExpression", nullptr)}),
              {copying(path(L"places"), second, ofInner)});
  // Reads the output of the first step through its variable, as nobody knows beforehand what it
  // will be called.
  const auto read = copying(L"", query<IGPValue>(variableOf(L"kept", L"DEFeatureClass")), nullptr);
  EXPECT_OK(read->PutValue(L"in_features", query<IGPValue>(made).get()));
  modelOf(L"Chain", parametersOfChain(),
          {copying(path(L"places"), query<IGPValue>(made), nullptr), copying(path(L"places"), name, rows),
           stepOf(inner, {{L"rows", query<IGPValue>(rows)}}), read});
  // The scratch workspace is the geodatabase itself, so a proposed name meets those of the later
  // steps in one place. The first step has no condition and its output must still have 12 rows at
  // the end. Had it taken one of the two names, a later step would have written 3 rows over it.
  EXPECT_EQ(run(L"NUM < 3", L"in_memory/kept", path()), std::to_string(kPlaces));
  for (const std::wstring& later : {name, second}) EXPECT_EQ(rowsAt(later), "3") << narrow(later);
}

// What steps make for each other under names that nobody has given goes with the outermost run.
TEST_P(ModelRuns, LeaveNothingThatOnlyTheirStepsNeed) {
  const auto feature = [](const wchar_t* name) { return variableOf(name, L"DEFeatureClass"); };
  const auto valued = [](const ComPtr<IGPVariable>& variable) { return query<IGPValue>(variable); };
  // An output of a model that its caller has not named. What it refers to is handed on, and so
  // must outlive the run.
  const auto derived = [](const wchar_t* name, const wchar_t* type) {
    return parameterOf(name, type, nullptr, qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput);
  };
  const auto reading = [&](const ComPtr<IGPVariable>& from, const wchar_t* to) {
    const auto step = copying(L"", valueOf(L"DEFeatureClass", to), nullptr);
    EXPECT_OK(step->PutValue(L"in_features", query<IGPValue>(from).get()));
    return step;
  };
  // Selects in the data of one variable and hands the layer out in another, so that a later step
  // reads the data through the layer and not by its name.
  const auto selecting = [&](const ComPtr<IGPVariable>& from, const ComPtr<IGPVariable>& layer) {
    ComPtr<IGPTool> select;
    EXPECT_OK(
        create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"SelectByLocation_sample", select.out()));
    return stepOf(select, {{L"in_layer", valued(from)},
                           {L"relationship", valueOf(L"GPString", L"INTERSECT")},
                           {L"selecting_features", valueOf(L"GPFeatureLayer", path(L"places").c_str())},
                           {L"out_layer", valued(layer)}});
  };
  const auto appending = [&](const ComPtr<IGPVariable>& to) {
    ComPtr<IGPTool> append;
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"Append_sample", append.out()));
    return stepOf(append, {{L"in_features", valueOf(L"GPFeatureLayer", path(L"places").c_str())},
                           {L"target", valued(to)}});
  };
  const auto deleting = [&](const ComPtr<IGPValue>& from, const wchar_t* which) {
    ComPtr<IGPTool> remove;
    EXPECT_OK(
        create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"DeleteFeatures_sample", remove.out()));
    return stepOf(remove, {{L"in_features", from}, {L"where", valueOf(L"GPSQLExpression", which)}});
  };
  // The third value is the layer that the tool hands out. With "Fail_joins" it stays empty, since
  // that tool ends before it is set.
  const auto joining = [&](const ComPtr<IGPValue>& to, const ComPtr<IGPVariable>& data,
                           const ComPtr<IGPVariable>& layer, const wchar_t* tool = L"Join_joins") {
    ComPtr<IGPTool> join;
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(tool, join.out()));
    return stepOf(join, {{L"layer", to}, {L"data", valued(data)}, {L"joined", valued(layer)}});
  };
  // Two script tools that only take the data as input. Neither does anything with it, but one of
  // them fails.
  std::ofstream(folder.path() / "reader.pyt")
      << "tools = [{'name': 'Read', 'parameters': [{'name': 'data', 'type': 'DEFeatureClass'}]},\n"
         "         {'name': 'Fail', 'parameters': [{'name': 'data', 'type': 'DEFeatureClass'}]}]\n"
         "def Read(): pass\n"
         "def Fail(): raise ValueError()\n";
  ComPtr<IGPTool> script, failing;
  const auto finder = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ASSERT_OK(finder->AddToolboxFile(folder.file(L"reader.pyt").c_str()));
  ASSERT_OK(finder->FindTool(L"Read", script.out()));
  ASSERT_OK(finder->FindTool(L"Fail", failing.out()));
  openWorkspace();
  createPoints(L"sites", 3);
  closeWorkspace();
  // There is no folder "/nowhere", so a step that writes there fails. The copy to "kept" is a
  // result in memory, apart from the data that is watched.
  constexpr wchar_t kept[] = L"in_memory/kept", nowhere[] = L"/nowhere/kept.shp";
  const auto none = create<IArray>(CLSID_Array);
  const auto made = feature(L"made"), ofInner = feature(L"made"),
             layer = variableOf(L"layer", L"GPFeatureLayer"), given = variableOf(L"given", L"GPFeatureLayer");
  // The variable has no value yet, so the tool proposes a name after its input,
  // "places_CopyFeatures". That is the data which should go or stay.
  const auto make = [&](const ComPtr<IGPVariable>& output) {
    return copying(path(L"places"), valued(output), nullptr);
  };
  const auto innerOf = [&](const ComPtr<IArray>& parameters, const std::vector<ComPtr<IMdProcess>>& steps) {
    return stepOf(modelOf(L"Inner", parameters, steps), {});
  };
  // The inner model makes the data, reads it itself, and hands it out as "made", where the outer
  // variable takes it up. With "nowhere" as its target, it fails after the data was made and
  // before it is handed out.
  const auto handingOut = [&](const wchar_t* to) {
    const auto step = innerOf(arrayOf<IGPParameter>({derived(L"made", L"DEFeatureClass")}),
                              {make(ofInner), reading(ofInner, to)});
    EXPECT_OK(step->PutValue(L"made", valued(made).get()));
    return step;
  };
  // "stays" tells whether the proposed data is there after the run, and "fails" whether the run
  // ends with an error. The message names the data when it stays behind a failed run, unless the
  // case says otherwise. The steps are functions because each case must make its inner models
  // after the old ones were deleted, and some open a layer or write data first.
  const struct {
    const char* name;
    std::function<std::vector<ComPtr<IMdProcess>>()> steps;
    ComPtr<IArray> parameters;
    bool stays, fails = false, isNamed = stays && fails;
  } cases[] = {
      {"read by a later step",
       [&] {
         return std::vector{make(made), reading(made, kept)};
       },
       none, false},
      {"a later step fails",
       [&] {
         return std::vector{make(made), reading(made, nowhere)};
       },
       none, false, true},
      {"a later step fails behind one that has added rows",
       [&] {
         // By the time the run fails, the data is more than a copy of its source, as a step has
         // added rows to it. It is kept, and the message says so.
         return std::vector{make(made), appending(made), reading(made, nowhere)};
       },
       none, true, true},
      {"a later step fails behind one that has written other data over",  // which a join or a view may have shown
       [&] {
         return std::vector{make(made), copying(path(L"places"), path(L"sites")), reading(made, nowhere)};
       },
       none, true, true},
      {"a step fails that would have deleted some of them",
       [&] {
         return std::vector{make(made), deleting(valued(made), L"LOST = 1")};
       },
       none, false, true},
      {"rows have been deleted where they came from",
       [&] {
         // The copy now has a row that its source has lost. Removing it would lose that row for
         // good, so it stays although a later step has read it.
         const auto places = valueOf(L"GPFeatureLayer", path(L"places").c_str());
         return std::vector{make(made), deleting(places, L"NUM = 1"), reading(made, kept)};
       },
       none, true},
      {"they are written over where they came from",
       [&] {
         return std::vector{make(made), copying(path(L"sites"), path(L"places")), reading(made, kept)};
       },
       none, true},
      {"the same, with a setting in the path that was read",
       [&] {
         // The scratch workspace is the geodatabase here, so this path means the same "places"
         // that the next step writes over. It has to be resolved before the two can be compared.
         return std::vector{copying(L"%scratchWorkspace%/places", valued(made), nullptr),
                            copying(path(L"sites"), path(L"places")), reading(made, kept)};
       },
       none, true},
      {"the output of the last run is written over",
       [&] {
         return std::vector{make(made), reading(made, path(L"sites").c_str())};
       },
       none, false},
      {"the output of the last run is written over, which is named without its ending",
       [&] {
         // The shapefile is there before the run, as from an earlier one, and the step below names
         // it without ".shp". It must be known as the same data: replacing the output of the last
         // run is no reason to keep what lies between.
         writeAnew(folder.file(L"sites.shp"));
         return std::vector{make(made), reading(made, folder.file(L"sites").c_str())};
       },
       none, false},
      {"a script has read it",
       [&] {
         // The script does nothing with the data, but a model cannot tell what a script has done
         // with a path it was given. The data is expected to stay.
         return std::vector{make(made), stepOf(script, {{L"data", valued(made)}}), reading(made, kept)};
       },
       none, true},
      {"a script has read it, and failed",
       [&] {
         return std::vector{make(made), stepOf(failing, {{L"data", valued(made)}})};
       },
       none, true, true},
      {"a script would have read it behind a step that fails",
       [&] {
         // The script comes behind the step that fails and is not run, so it has got no path and
         // nothing hinders the removal.
         return std::vector{make(made), reading(made, nowhere), stepOf(script, {{L"data", valued(made)}})};
       },
       none, false, true},
      {"a layer shows it to a later step",
       [&] {
         return std::vector{make(made), selecting(made, layer), reading(layer, kept)};
       },
       none, false},
      {"a layer shows it that is an output",
       [&] {
         // The same steps as in the case before, but the layer is now handed out to the caller. It
         // shows the data, which must therefore stay.
         return std::vector{make(made), selecting(made, layer), reading(layer, kept)};
       },
       arrayOf<IGPParameter>({derived(L"layer", L"GPFeatureLayer")}), true},
      {"joined to a layer for a later step",
       [&] {
         const auto sites = valueOf(L"GPFeatureLayer", path(L"sites").c_str());
         return std::vector{make(made), joining(sites, made, layer), reading(layer, kept)};
       },
       none, false},
      {"joined to a layer of a map",
       [&] {
         // The layer is opened when the steps are made, as if the user had it in a map. It
         // outlives the run with the join in it, and so the data that it shows has to stay.
         openLayer(path(L"sites"), L"shown");
         const auto shown = valueOf(L"GPFeatureLayer", L"shown");
         return std::vector{make(made), joining(shown, made, layer), reading(layer, kept)};
       },
       none, true},
      {"joined to a layer of a map by a step that fails behind that",
       [&] {
         // The join was made before the tool failed, so the layer of the map still shows the data.
         // This is the one case where data stays behind a failed run without being named in the
         // message, hence the last value.
         openLayer(path(L"sites"), L"shown");
         const auto shown = valueOf(L"GPFeatureLayer", L"shown");
         return std::vector{make(made), joining(shown, made, layer, L"Fail_joins")};
       },
       none, true, true, false},
      {"joined to a layer that a tool has made before",
       [&] {
         // The layer comes in from outside, as the value of a parameter. Whoever made it still has
         // it after the run, with the join in it.
         return std::vector{make(made), joining(valued(given), made, layer), reading(layer, kept)};
       },
       arrayOf<IGPParameter>({parameterOf(L"given", L"GPFeatureLayer", valueOfMadeLayer(path(L"sites")))}),
       true},
      {"read by nobody",
       [&] {
         return std::vector{make(made), copying(path(L"places"), kept)};
       },
       none, true},
      {"an output",
       [&] {
         return std::vector{make(made), reading(made, kept)};
       },
       arrayOf<IGPParameter>({derived(L"made", L"DEFeatureClass")}), true},
      {"a text may name it",
       [&] {
         // The model hands out a text, and that could be the path of the data. It stays, since the
         // caller may look for it there.
         return std::vector{make(made), reading(made, kept)};
       },
       arrayOf<IGPParameter>({derived(L"text", L"GPString")}), true},
      {"within an inner model",
       [&] {
         return std::vector{innerOf(none, {make(ofInner), reading(ofInner, kept)}),
                            copying(path(L"places"), kept)};
       },
       none, false},
      {"handed out by an inner model",
       [&] {
         return std::vector{handingOut(kept), reading(made, kept)};
       },
       none, false},
      {"an inner model fails that would hand it out",
       [&] {
         return std::vector{handingOut(nowhere), reading(made, kept)};
       },
       none, false, true},
      {"handed out, and read by nobody",
       [&] {
         // The inner model has read the data itself, but it was handed out and no step of the
         // outer model reads it. Like other data that is read by nobody, it counts as a result and
         // stays.
         return std::vector{handingOut(kept), copying(path(L"places"), kept)};
       },
       none, true},
  };
  // Data that a tool has named itself, after the input and with the server's names in front.
  const auto proposed = [&] {
    // Looks for the proposed data by a part of its name, since a server puts more in front of it.
    // The answer is null when there is none. The workspace is open just for this, so that it is
    // not in use during the runs.
    ComPtr<IEnumDatasetName> names;
    ComPtr<IUnknown> found;
    openWorkspace();
    EXPECT_OK(workspace->get_DatasetNames(qiroDTFeatureClass, names.out()));
    for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
      BString text;
      name->get_Name(text.out());
      if (text.view().find(L"places_CopyFeatures") != text.view().npos) query<IName>(name)->Open(found.out());
    }
    closeWorkspace();
    return found;
  };
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  // Proposed names go to the scratch workspace. As this is the geodatabase, proposed() finds them
  // there.
  geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(path().c_str()));
  geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
  const std::size_t count = onServer ? 2 : std::size(cases);  // there all stays
  for (const auto& [name, steps, parameters, stays, fails, isNamed] : std::span(cases).first(count)) {
    SCOPED_TRACE(name);
    forgetModels();
    // The steps are made here, after the models of the last case were deleted and before the chain
    // is stored.
    const auto chain = modelOf(L"Chain", parameters, steps());
    ComPtr<IArray> values;
    ComPtr<IGPMessages> messages;
    ComPtr<IUnknown> found;
    EXPECT_OK(chain->get_ParameterInfo(values.out()));
    const HRESULT hr =
        query<IGeoProcessorImpl>(geoprocessor)->Execute(chain.get(), values.get(), nullptr, messages.out());
    BString told;
    query<IGPMessage>(messages)->get_Description(told.out());
    EXPECT_EQ(FAILED(hr), fails) << narrow(told.view());
    const auto left = proposed();
    EXPECT_EQ(left != nullptr, stays || onServer)
        << narrow(told.view());  // there nobody can tell who has written
    const std::wstring words = path(L"places_CopyFeatures' stays");
    EXPECT_EQ(told.view().find(words) != told.view().npos, isNamed) << narrow(told.view());
    // The first and the last place of the words are the same, or both are none: the data is named
    // at most once, also when inner and outer runs could both tell of it.
    EXPECT_EQ(told.view().find(words), told.view().rfind(words)) << narrow(told.view());
    if (left) {
      // Otherwise the next case would find this data and take it for its own.
      EXPECT_OK(query<IDataset>(left)->Delete());
    }
  }
}

// What a model has selected somewhere was there before.
TEST_P(ModelRuns, LeaveNoMoreEachNight) {
  if (onServer) return;  // there all stays
  openWorkspace();
  createPoints(L"sites", 3);
  closeWorkspace();
  const auto finder = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPTool> select, intersect, slope;
  ASSERT_OK(finder->FindTool(L"SelectByLocation_sample", select.out()));
  ASSERT_OK(finder->FindTool(L"Intersect_sample", intersect.out()));
  ASSERT_OK(finder->FindTool(L"Slope_raster", slope.out()));
  const auto layer = variableOf(L"layer", L"GPFeatureLayer"), copy = variableOf(L"copy", L"DEFeatureClass"),
             chosen = variableOf(L"chosen", L"GPFeatureLayer"),
             shared = variableOf(L"shared", L"DEFeatureClass"),
             steep = variableOf(L"steep", L"DERasterDataset");
  const auto elevation = valueOf(L"GPRasterLayer", sampleData("elevation.tif").wstring().c_str());
  const auto valued = [](const ComPtr<IGPVariable>& variable) { return query<IGPValue>(variable); };
  const auto layerOf = [&](const wchar_t* name) { return valueOf(L"GPFeatureLayer", path(name).c_str()); };
  const auto reading = [&](const ComPtr<IGPVariable>& from, const ComPtr<IGPValue>& to) {
    const auto step = copying(L"", to, nullptr);
    EXPECT_OK(step->PutValue(L"in_features", valued(from).get()));
    return step;
  };
  const auto selecting = [&](const ComPtr<IGPValue>& from, const ComPtr<IGPVariable>& to) {
    return stepOf(select, {{L"in_layer", from},
                           {L"relationship", valueOf(L"GPString", L"INTERSECT")},
                           {L"selecting_features", layerOf(L"sites")},
                           {L"out_layer", valued(to)}});
  };
  // The raster that this step makes has no name either. It is read by the last step of the chain,
  // so rasters are cleaned up like feature classes.
  const auto steepen = stepOf(slope, {{L"in_raster", elevation}, {L"out_raster", valued(steep)}});
  // While a model is made its steps are tested one by one: they would all propose one name.
  ComPtr<IGPMessages> told;
  ComPtr<IGPValue> proposed;
  // A step that is tested alone may propose a name, but must not leave it in the variable. The
  // value has to be empty still, or the stored model would use that one name in each run.
  EXPECT_OK(query<IMdProcessElement>(steepen)->Validate(
      VARIANT_TRUE, create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager).get(), told.out()));
  EXPECT_OK(steep->get_Value(proposed.out()));
  EXPECT_EQ(textOf(proposed.get()), L"");
  // The chain makes three things without a name: the copy of the selected places, what the
  // intersection gives, and the slope. Each is read later, the copy through the layer "chosen".
  // The results themselves go to memory and leave nothing in the scratch workspace.
  const auto chain = modelOf(
      L"Chain", create<IArray>(CLSID_Array),
      {selecting(layerOf(L"places"), layer), reading(layer, valued(copy)), selecting(valued(copy), chosen),
       stepOf(intersect, {{L"in_features", valued(chosen)},
                          {L"overlay_features", layerOf(L"sites")},
                          {L"out_features", valued(shared)}}),
       reading(shared, valueOf(L"DEFeatureClass", L"in_memory/kept")), steepen,
       stepOf(slope, {{L"in_raster", valued(steep)},
                      {L"out_raster", valueOf(L"DERasterDataset", L"in_memory/steeper")}})});
  // The geodatabase is asked for its tables and a folder for its files. Both come sorted, so the
  // texts can be compared as they are.
  const auto datasetsIn = [this](const std::wstring& place) {
    return place == path() ? ask("SELECT table_name FROM gpkg_contents ORDER BY 1")
                           : answerOf("ls " + narrow(place));
  };
  // Once the geodatabase is the scratch workspace and once a plain folder, where the data between
  // the steps consists of files.
  for (const std::wstring& scratch : {path(), folder.file(L"scratch")}) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(scratch.c_str()));
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    const std::string before = datasetsIn(scratch);
    for (int night = 0; night < 5; ++night) {
      ComPtr<IArray> values;
      ComPtr<IGPMessages> messages;
      EXPECT_OK(chain->get_ParameterInfo(values.out()));
      EXPECT_OK(
          query<IGeoProcessorImpl>(geoprocessor)->Execute(chain.get(), values.get(), nullptr, messages.out()))
          << narrow(summaryOf(messages.get(), 1).view());
      EXPECT_EQ(rowsAt(L"in_memory/kept"), "3");
      // Compared with the state before the first run, not before the last one, so that even one
      // dataset left in one night shows in all that follow.
      EXPECT_EQ(datasetsIn(scratch), before) << "after night " << night;
    }
  }
}

// … unless others have written there since, or use it.
TEST_P(ModelRuns, LeaveToOthersWhatTheseUse) {
  if (onServer) return;
  const std::wstring made = path(L"made"), shapes = folder.file(L"made.shp");
  const std::string database = narrow(path() + L"/geodatabase.gpkg");
  const auto run = [&](const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0); };
  // Each case writes "made" with twelve rows, marks it, lets somebody else work and then removes
  // it. Data that was changed in between must stay with the changed rows; the empty text means
  // that it is gone.
  const struct {
    const char* name;
    std::function<void()> work;
    const char* rows;  // that are there in the end; empty for none
    std::wstring place = {};
  } cases[] = {
      {"nobody, in a folder", [] {}, "", shapes},
      {"changed in a folder",
       [&] {
         run("ogrinfo -q '" + narrow(shapes) +
             "' -dialect SQLite -sql 'UPDATE made SET NUM = 70 WHERE NUM = 1'");
       },
       "12", shapes},
      {"nobody", [] {}, ""},
      {"changed",
       [&] {
         // The shapefile still has the change of the case before last, where NUM 1 became 70. So
         // "NUM < 2" finds one row in it, that with 0, and the table grows from 12 to 13.
         run("ogr2ogr -append -nln made -where 'NUM < 2' '" + database + "' '" + narrow(shapes) + "' made");
       },
       "13"},
      {"written elsewhere",
       [&] { run("ogrinfo -q '" + database + "' -sql 'UPDATE places SET NAME = NAME WHERE NUM = 1'"); }, ""},
      {"written elsewhere at this moment",
       [&] {
         // A background process holds the write lock of the database for 0.3 seconds without
         // changing "made". The shell waits for the file "begun" and returns while the lock is
         // still held, so that the removal meets it and must wait for it instead of giving up.
         const std::string begun = "'" + (folder.path() / "begun").string() + "'";
         run("python3 -c \"import sqlite3, time; c = sqlite3.connect('" + database +
             "', isolation_level=None); c.execute('BEGIN IMMEDIATE'); open(" + begun +
             ", 'w'); time.sleep(.3); c.execute('COMMIT')\" & until [ -e " + begun +
             " ]; do sleep .01; done");
       },
       ""},
      {"anew",
       [&] {
         // Writes the table anew under its old name with the two rows 0 and 1. The name is the
         // same, but it is the data of others now and must stay.
         run("ogr2ogr -update -overwrite -nln made -where 'NUM < 2' '" + database + "' '" + database +
             "' places");
       },
       "2"},
      {"by this program", [&] { writeAnew(made); }, "12"},
  };
  const auto isRead = [] { return true; };
  for (const auto& [name, work, rows, other] : cases) {
    SCOPED_TRACE(name);
    const std::wstring& path = other.empty() ? made : other;
    writeAnew(path);
    const Place place = Place::at(path.c_str(), L"");
    PassedOn data;
    data.add(place);
    // The mark has to come before the work of the others, for what they do is judged against the
    // state at this point. The function says that a later step has read the data, without which it
    // would not be removed.
    data.mark(place, isRead);
    work();
    data.remove();
    // Rows are counted when the data is still there, and no data gives the empty text.
    EXPECT_EQ(place.existing() ? rowsAt(place.path().str()) : "", rows);
  }
  const Place place = Place::at(made.c_str(), L"");
  PassedOn data;
  data.add(place);
  data.mark(place, isRead);
  const std::string ready = (folder.path() / "ready").string();
  // The data has its twelve rows from the last case. The reader begins a transaction and reads
  // within it, so it keeps the database in use until its input ends, which pclose brings about.
  FILE* const reader =
      ::popen(("python3 -c \"import sqlite3, sys; c = sqlite3.connect('" + database +
               "', isolation_level=None); c.execute('BEGIN'); c.execute('SELECT count(*) FROM "
               "places').fetchone(); open('" +
               ready + "', 'w'); sys.stdin.read()\"")
                  .c_str(),
              "w");
  // Waits at most about ten seconds for the file that tells that the reader has begun. Removing
  // earlier would not meet it.
  for (int i = 0; i < 10000 && !std::filesystem::exists(ready); ++i) ::usleep(1000);
  ASSERT_TRUE(std::filesystem::exists(ready));
  const auto start = std::chrono::steady_clock::now();
  data.remove();
  // The reader does not end by itself, so waiting for it would last forever. The removal has to
  // give up soon and leave the data, which is counted below.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  EXPECT_EQ(::pclose(reader), 0);
  EXPECT_EQ(rowsAt(place.path().str()), "12");
}

// Clients name no outputs.
TEST_P(ModelRuns, MayBePublished) {
  makeModels(L"%scratchGDB%/near", true);
  const std::string place = folder.path().string();
  // The request gives the condition alone. "NUM = 7" is passed through the inner model, and the
  // one row it finds, "p7", comes back in the answer as "kept", for which the client has named no
  // place.
  const std::string told = answerOf("(" + servingOf(narrow(file) + "/Chain", place, place) +
                                    "curl -sS -d 'rows=NUM = 7' $url/run)");
  EXPECT_NE(told.find(R"("kept":{"type":"FeatureCollection")"), std::string::npos) << told;
  EXPECT_NE(told.find(R"("NAME":"p7")"), std::string::npos) << told;
}

// What an inner model has made is held for the later steps that read it, and for no others.
TEST_P(ModelRuns, HoldWhatIsRead) {
  openWorkspace();
  // The data must exist before the run, as its name in the workspace is needed to ask for the
  // claim.
  createPoints(L"near", 1);
  closeWorkspace();
  const Place near = Place::at(path(L"near").c_str(), L"");
  const auto all = query<IWorkspaceClaims>(near.workspace());
  BString name;
  ASSERT_OK(query<IDatasetName>(near.existing())->get_Name(name.out()));
  // Asks the workspace whether somebody has claimed the data as an output. The name is the one
  // that the workspace itself gives, which on a server may differ from the one in the path.
  const auto isHeld = [&] {
    VARIANT_BOOL claimed = VARIANT_FALSE;
    EXPECT_OK(all->IsClaimed((L"output " + std::wstring(name.view())).c_str(), &claimed));
    return claimed != VARIANT_FALSE;
  };
  const auto settings = environments();
  const auto none = create<IArray>(CLSID_Array);
  const auto valuesOf = [](const ComPtr<IMdProcess>& step) {
    ComPtr<IArray> values;
    EXPECT_OK(step->get_Parameters(values.out()));
    return values;
  };
  // "write" makes the data, "read" reads it, and "readWithin" reads it inside an inner model.
  // "other" has nothing to do with it and is the counterexample.
  const auto write = copying(path(L"places"), path(L"near")), read = copying(path(L"near"), L"in_memory/a"),
             other = copying(path(L"places"), L"in_memory/a"),
             readWithin = stepOf(modelOf(L"Inner", create<IArray>(CLSID_Array), {read}), {});
  for (const auto& next : {read, readWithin, other}) {
    const std::vector<ComPtr<IMdProcess>> steps = {write, next}, ofOuter = {other, next};
    const bool isRead = next != other;
    {
      // The run begins its first step, which writes "near". The claim is there if the step behind
      // it reads the data, directly or through its inner model, and ends with the run object at
      // the end of this block.
      ModelRun run(none.get(), steps);
      run.begin(valuesOf(write).get(), settings.get());
      EXPECT_EQ(isHeld(), isRead);
    }
    EXPECT_FALSE(isHeld());
    // The outer run stands at a step that does not write "near" itself. The inner run below plays
    // the model that this step calls.
    ModelRun outer(none.get(), ofOuter);
    outer.begin(valuesOf(other).get(), settings.get());
    {
      // The inner run knows its one step and sees no reader. It must hold the data nevertheless
      // and leave the decision to the outer run.
      ModelRun inner(none.get(), std::span(steps).first(1));
      inner.begin(valuesOf(write).get(), settings.get());
      EXPECT_TRUE(isHeld()) << "nobody knows yet what the outer one reads";
      inner.end();
    }
    outer.end();
    // Now the outer step has ended, and what comes behind it is known. The claim goes on if that
    // step reads the data, and is given up if it is the other one.
    EXPECT_EQ(isHeld(), isRead);
  }
}

}  // namespace
}  // namespace qiro::test
