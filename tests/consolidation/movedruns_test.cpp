// What tools make here, and again in a package that has gone elsewhere while everything here is gone: results,
// models and tasks, by what they were given. GDAL reads what they make.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/map.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "src/consolidation/toolboxes/scratchplaces.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

using Texts = std::vector<std::pair<const wchar_t*, std::wstring>>;
// Picks the path through runs(): a result is packed straight from a run of the geoprocessor, while
// a model and a task are both stored as the tool "Job" in Town.tbx and packed with that toolbox.
enum class Way { result, model, task };

// One input that MakeTheSame sends through the three ways. Fields left out mean no settings and an
// empty row filter, so the plainest case needs just a name and its data.
struct Given {
  const char* name;
  std::wstring data;  // seen from the town's folder; else a layer's name
  Texts settings = {};
  const wchar_t* rows = L"";
};

// Sets each named environment in turn. A failed assertion leaves this function alone, and the
// caller goes on with the settings made so far.
void put(IGPEnvironmentManager& settings, const Texts& values) {
  for (const auto& [name, text] : values) {
    ComPtr<IGPEnvironment> setting;
    ASSERT_OK(settings.FindEnvironment(name, setting.out()));
    ASSERT_OK(settings.SetEnvironmentValue(setting.get(), Variant(text.c_str()))) << pendingError();
  }
}

// Makes made.shp in "here", packs what made it, moves the package, takes the source data away and
// lets the package make made.shp in "there". The two are compared as the text that ogrinfo prints.
// Helpers that return a value check with EXPECT_OK, as gtest's fatal assertions need a void
// function.
class MovedRuns : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    // The differing counts tell the tests which data was read: 9 features mean points, 4 mean
    // springs.
    createPoints(L"points", 9), createPoints(L"springs", 4);
    for (const char* const place : {"here", "there"})
      std::filesystem::create_directory(folder.path() / place);
    // The percent signs are literal. "%20Town%" has the same form as a variable such as
    // %Workspace%, so a path into this folder shows whether such text is left alone.
    const auto shapes = folder.path() / "My%20Town%20Data";
    std::filesystem::create_directory(shapes);
    run("ogr2ogr '" + (shapes / "lots.shp").string() + "' '" + file() + "' points -where 'NUM > 5'");
  }

  // Builds a step without running it. The settings go into an environment manager of its own, so
  // they belong to this step and not to the session.
  ComPtr<IMdProcess> copying(const Given& given, const ComPtr<IGPValue>& output) {
    ComPtr<IGPTool> tool;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    const auto layer = valueOf(L"GPFeatureLayer", given.data.c_str());
    // The query yields null for a value that is no feature layer, and the filter is then passed
    // over.
    if (const auto some = query<IGPFeatureLayer>(layer)) some->put_WhereClause(given.rows);
    EXPECT_OK(process->PutValue(L"in_features", layer.get()));
    EXPECT_OK(process->PutValue(L"out_features", output.get()));
    const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    put(*settings, given.settings);
    EXPECT_OK(process->putref_EnvironmentManager(settings.get()));
    return process;
  }
  // Names the output and creates nothing. The file name is the same in both folders, so that the
  // texts from ogrinfo can be equal.
  ComPtr<IGPValue> madeIn(const char* place) const {
    return valueOf(L"DEFeatureClass", (folder.path() / place / "made.shp").wstring().c_str());
  }
  // Tells what made.shp holds and then uses it up: a second call without a new run in between
  // gives an empty text. The same happens if the tool wrote nothing, because "; true" lets the
  // command succeed without the file.
  std::string read(const char* place) const {
    // Going into the folder first keeps its path out of the text, which would otherwise differ
    // between "here" and "there". For the same reason -nomd leaves out metadata, which can change
    // from one writing to the next.
    const std::string told = run("cd '" + (folder.path() / place).string() +
                                 "' && test -f made.shp && ogrinfo -ro -al -nomd made.shp; true");
    // Emptied after reading, so that no later run can pass by means of this output or stumble over
    // it.
    std::filesystem::remove_all(folder.path() / place);
    std::filesystem::create_directory(folder.path() / place);
    return told;
  }

  // --- Results ---

  // The settings are those of the session.
  void packResult(const Given& given) {
    ComPtr<IGeoProcessorResult> result;
    const auto process = copying({given.name, given.data}, madeIn("here"));
    const auto around = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    put(*around, given.settings);
    // The settings are passed as the environments around the run, in contrast to packTool(), whose
    // step carries them itself. The result has to exist before it can be packed.
    ASSERT_OK(geoprocessor->Run(process.get(), nullptr, around.get(), VARIANT_FALSE, result.out()))
        << pendingError();
    ConsolidateProjectClass packing;
    ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                        false, false, L"", nullptr, nullptr, nullptr))
        << pendingError();
  }
  void runResultThere() {
    ComPtr<IArray> processes, layers, tables;
    ComPtr<IGeoProcessorResult> result;
    const auto map = create<IMap>(CLSID_Map);
    ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(
        (elsewhere / "v105" / "Copy_Features.rlt").wstring().c_str(), processes.out(), layers.out(),
        tables.out()));
    // The unpacked layers go into a map that the utilities hold during the run, so the process can
    // find them there as it would in an open document.
    for (const auto& layer : elementsOf<ILayer>(layers)) ASSERT_OK(map->AddLayer(layer.get()));
    ASSERT_OK(utilities->putref_Map(map.get()));
    const auto again = elementAt<IMdProcess>(processes.get(), 0);
    // Replaces the output that was stored with the result, as read("there") looks for made.shp in
    // that folder.
    ASSERT_OK(again->PutValue(L"out_features", madeIn("there").get()));
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)
                  ->Run(again.get(), nullptr, nullptr, VARIANT_FALSE, result.out()))
        << pendingError();
    // Takes the map away again, since the same utilities serve the next case of the test.
    ASSERT_OK(utilities->putref_Map(nullptr));
  }

  // --- Tools of toolboxes ---

  ComPtr<IGPToolbox> openToolbox(const std::filesystem::path& at) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(query<IGPUtilitiesData>(packageRun.utilities)->OpenToolbox(at.wstring().c_str(), opened.out()))
        << pendingError();
    return query<IGPToolbox>(opened);
  }
  // The toolbox becomes a file in the test's folder, such as Town.tbx for the default name. That
  // name must be free, which is why runs() removes the file first.
  ComPtr<IGPToolbox> makeToolbox(const wchar_t* name = L"Town") {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> made;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    EXPECT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, name, made.out()));
    return made;
  }
  void fillModel(const ComPtr<IGPTool>& tool, const Given& given) {
    fillModel(tool, copying(given, madeIn("here")));
  }
  // Its user says where the process writes.
  void fillModel(const ComPtr<IGPTool>& tool, const ComPtr<IMdProcess>& process) {
    ComPtr<IToolModel> model;
    // One variable ties three things together: it has the name of the tool's parameter, it is the
    // output of the process, and its value is where the tool writes if the parameter gets no
    // other, here/made.shp.
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(L"out_features"), made->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
    made->putref_Value(madeIn("here").get());
    query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"out_features", L"DEFeatureClass", nullptr,
                                           qiroGPParameterTypeRequired, qiroGPParameterDirectionOutput)})
            .get());
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    // This replaces whatever output the process had before. A place handed to copying() is
    // therefore lost once the process comes through here.
    ASSERT_OK(process->PutValue(L"out_features", query<IGPValue>(made).get()));
    // Appends to the steps the model already has, so callers add earlier steps first and call this
    // for the last one. Nothing is stored here; callers can still change the tool before they call
    // Store().
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  }
  // Opens "Job" by name, so the tool must have been stored. The place given here overrides the
  // stored output; other parameters keep what they have.
  void runTool(const ComPtr<IGPToolbox>& toolbox, const char* place) {
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    ComPtr<IGPMessages> messages;
    BString told;
    ASSERT_OK(toolbox->OpenTool(L"Job", tool.out()));
    ASSERT_OK(tool->get_ParameterInfo(parameters.out())) << pendingError();
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      parameter->get_Name(name.out());
      if (name == L"out_features") query<IGPParameterEdit>(parameter)->putref_Value(madeIn(place).get());
    }
    // The outcome is kept until the messages have been fetched, so that a failure can be shown
    // together with what the tool said about it.
    const HRESULT hr = create<IGeoProcessorImpl>(CLSID_GeoProcessor)
                           ->Execute(tool.get(), parameters.get(), nullptr, messages.out());
    if (const auto all = query<IGPMessage>(messages)) all->get_Description(told.out());
    EXPECT_OK(hr) << narrow(told.view());
  }
  void packTool(Way kind, const Given& given) {
    ComPtr<IGPTool> tool;
    const auto toolbox = makeToolbox();
    ASSERT_OK(toolbox->CreateTool(kind == Way::model ? qiroGPToolKindModel : qiroGPToolKindTask, L"Job", L"",
                                  L"", L"", nullptr, tool.out()));
    if (kind == Way::model) fillModel(tool, given);
    if (kind == Way::task) {
      ASSERT_OK(query<IGPTask>(tool)->putref_Process(copying(given, madeIn("here")).get())) << pendingError();
    }
    // Stored before the run, because runTool() opens the tool from the toolbox by its name and not
    // through this pointer.
    ASSERT_OK(tool->Store()) << pendingError();
    runTool(toolbox, "here");
    packToolbox(toolbox);
  }
  void packToolbox(const ComPtr<IGPToolbox>& toolbox) {
    ConsolidateProjectClass packing;
    const auto set = create<ISet>(CLSID_Set);
    set->Add(toolbox.get());
    ASSERT_OK(packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), nullptr, false,
                                           L"", nullptr, nullptr, nullptr))
        << pendingError();
  }

  // What was made here, and what the package makes.
  std::pair<std::string, std::string> runs(Way kind, const Given& given) {
    // MakeTheSame calls this 18 times in one fixture, for 6 inputs in 3 ways. What the last call
    // left has to go first: a directory can't be renamed onto one that has files in it, and
    // Town.tbx is about to be made anew.
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    std::filesystem::remove_all(elsewhere), std::filesystem::remove(folder.path() / "Town.tbx");
    if (kind == Way::result)
      packResult(given);
    else
      packTool(kind, given);
    // Reading also empties "here", so the moved package can't fall back on the output of the first
    // run.
    const std::string here = read("here");
    EXPECT_FALSE(holds(folder.path().string())) << "names of this machine";
    std::filesystem::rename(package, elsewhere);
    // Lets go of what the fixture holds open before the data is moved away.
    workspace.reset(), features.reset();
    const auto away = folder.path() / "away";
    // From the second call on the directory is there already, which is no error for
    // create_directory.
    std::filesystem::create_directory(away);
    // With the sources out of reach, the package has to work from the data it brought along.
    for (const char* const gone : kSources) std::filesystem::rename(folder.path() / gone, away / gone);
    if (kind == Way::result)
      runResultThere();
    else
      runTool(openToolbox(elsewhere / "v105" / "Town.tbx"), "there");
    // Puts the sources back for the next call. A failed assertion in the helpers above returns
    // from the helper alone, so this is still reached.
    for (const char* const gone : kSources) std::filesystem::rename(away / gone, folder.path() / gone);
    return {here, read("there")};
  }

  // Names below the test's folder. Data for a new case in MakeTheSame should lie in one of these,
  // or it stays reachable after the move and the case proves less.
  static constexpr const char* kSources[] = {"city.gdb", "My%20Town%20Data"};
  // The space in the name also tries out paths that need quoting. The initializer uses the base's
  // folder, which is built before the members here.
  const std::filesystem::path elsewhere = folder.path() / "else where";
  ComPtr<IGeoProcessorImpl> geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPUtilitiesMap> utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
};

TEST_F(MovedRuns, MakeTheSame) {
  const Given all[] = {
      {"plain data", path(L"points")},
      {"other coordinates, within an extent",
       path(L"points"),
       {{L"outputCoordinateSystem", L"3857"}, {L"extent", L"1.5 1.5 3.5 3.5"}}},
      {"data in its workspace", L"points", {{L"workspace", folder.file(L"city.gdb")}}},
      {"some of its rows", L"points", {{L"workspace", folder.file(L"city.gdb")}}, L"NUM > 6"},
      {"the same by a variable",
       L"%Workspace%/points",
       {{L"workspace", folder.file(L"city.gdb")}},
       L"NUM > 6"},
      {"a folder with percent signs", folder.file(L"My%20Town%20Data/lots.shp")},
  };
  for (const Given& given : all) {
    for (const auto& [kind, name] :
         {std::pair{Way::result, "result"}, {Way::model, "model"}, {Way::task, "task"}}) {
      SCOPED_TRACE(std::string(name) + " of " + given.name);
      const auto [here, there] = runs(kind, given);
      // Without this, two runs that both wrote nothing would give two empty texts and count as the
      // same.
      EXPECT_NE(here.find("Feature Count:"), std::string::npos) << here;
      EXPECT_EQ(there, here);
    }
  }
}

// A toolbox file that a model runs tools of is away while the model is looked at, stored and packed.
TEST_F(MovedRuns, ModelsKeepToolsThatAreAway) {
  ComPtr<IGPTool> inner, job;
  const auto others = makeToolbox(L"Others"), town = makeToolbox();
  const auto file = folder.path() / "Others.tbx", away = folder.path() / "away.tbx";
  ASSERT_OK(others->CreateTool(qiroGPToolKindModel, L"Copying", L"", L"", L"", nullptr, inner.out()));
  fillModel(inner, {"", path(L"points")});
  ASSERT_OK(inner->Store());
  ASSERT_OK(town->CreateTool(qiroGPToolKindModel, L"Job", L"", L"", L"", nullptr, job.out()));
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  // The step of Job runs a tool from another toolbox file, which is what goes missing below. The
  // parameter out_features that fillModel() gave to Copying takes the variable of Job.
  ASSERT_OK(process->putref_Tool(inner.get()));
  fillModel(job, process);
  ASSERT_OK(job->Store());
  runTool(town, "here");
  const std::string here = read("here");
  inner.reset(), job.reset();

  std::filesystem::rename(file, away);
  ComPtr<IToolModel> model;
  ComPtr<IEnumMdProcess> processes;
  ComPtr<IMdProcess> first;
  ComPtr<IGPTool> missing;
  // With the file away, opening the model, listing its steps and asking for the tool must still
  // succeed. Storing the model again afterwards must not lose the reference, as the runs at the
  // end show.
  ASSERT_OK(town->OpenTool(L"Job", job.out()));
  ASSERT_OK(query<IGPModelTool>(job)->get_Model(model.out()));
  ASSERT_OK(model->get_Processes(processes.out()));
  ASSERT_OK(processes->Next(first.out()));
  ASSERT_OK(first->get_Tool(missing.out()));
  ASSERT_OK(query<IGPModelTool>(job)->putref_Model(model.get()));
  ASSERT_OK(job->Store()) << pendingError();
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    // Lives just for this block, so that the messages of the packing are gathered before they are
    // read below.
    const RunningMessages running(messages.get());
    packToolbox(town);
  }
  BString told;
  query<IGPMessage>(messages)->get_Description(told.out());
  EXPECT_NE(narrow(told.view()).find("'Copying' does not come along"), std::string::npos)
      << narrow(told.view());
  EXPECT_FALSE(holds(folder.path().string()));
  // Brings the file back for the toolbox here. The package gets its copy by hand, beside Town.tbx,
  // because the packing has left it out.
  std::filesystem::rename(away, file);
  for (const char* const brought : {"Others.tbx", "city.gdb"})
    std::filesystem::copy(folder.path() / brought, package / "v105" / brought,
                          std::filesystem::copy_options::recursive);
  // Both toolboxes write into "here"; read() empties it between them, so the second can't pass
  // with the output of the first.
  for (const auto& toolbox : {town, openToolbox(package / "v105" / "Town.tbx")}) {
    runTool(toolbox, "here");
    EXPECT_EQ(read("here"), here);
  }
}

// The author of a tool takes one away that this model never used.
TEST_F(MovedRuns, ModelsGoOnWithoutParametersThatNobodyGave) {
  const auto town = makeToolbox();
  // Builds a new parameter on each call, so the two lists of Copying share no object.
  const auto output = [] {
    return parameterOf(L"out_features", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                       qiroGPParameterDirectionOutput);
  };
  {
    ComPtr<IGPTool> inner, job;
    ASSERT_OK(town->CreateTool(qiroGPToolKindModel, L"Copying", L"", L"", L"", nullptr, inner.out()));
    fillModel(inner, {"", path(L"points")});
    const auto note = parameterOf(L"note", L"GPString", nullptr, qiroGPParameterTypeOptional);
    // Replaces the list that fillModel() set by one with the optional "note" added. Job is stored
    // against this list and gives "note" no value.
    query<IGPToolParameters>(inner)->putref_Parameters(arrayOf<IGPParameter>({output(), note}).get());
    ASSERT_OK(inner->Store());
    ASSERT_OK(town->CreateTool(qiroGPToolKindModel, L"Job", L"", L"", L"", nullptr, job.out()));
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(process->putref_Tool(inner.get()));
    fillModel(job, process);
    ASSERT_OK(job->Store());
  }
  ComPtr<IGPTool> inner;
  ASSERT_OK(town->OpenTool(L"Copying", inner.out()));
  // Now "note" is gone from Copying, while Job is still as it was stored before. It must both run
  // and be packed.
  query<IGPToolParameters>(inner)->putref_Parameters(arrayOf<IGPParameter>({output()}).get());
  ASSERT_OK(inner->Store());
  runTool(town, "here");
  EXPECT_NE(read("here"), "");
  packToolbox(town);
}

// The outer model reads what inner ones have written, and not what an earlier run has left there. A place that it gives
// to one itself is none of those: what lies where that one would write by itself is data like any other.
TEST_F(MovedRuns, ModelsReadWhatInnerOnesMake) {
  const auto shapes = [&](const char* name, const char* where) {
    run("ogr2ogr -overwrite '" + (folder.path() / name).string() + "' '" + file() + "' points -where '" +
        where + "'");
  };
  const auto place = [&](const wchar_t* name) {
    return valueOf(L"DEFeatureClass", folder.file(name).c_str());
  };
  // A step without values, so the tool inside writes where it would by itself.
  const auto processOf = [](const ComPtr<IGPTool>& tool) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(tool.get()));
    return process;
  };
  const auto town = makeToolbox();
  // Leaves storing to the caller, and gives the tool no parameters. An empty list of steps is
  // fine: Given gets its step from fillModel().
  const auto modelOf = [&](const wchar_t* name, const std::vector<ComPtr<IMdProcess>>& processes) {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    EXPECT_OK(town->CreateTool(qiroGPToolKindModel, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    for (const auto& process : processes) EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    return tool;
  };
  // The output is fixed inside Deep, which has no parameter for it. Inner runs Deep, so Job has to
  // look two models down to learn that mid.shp gets written.
  const auto deep = modelOf(L"Deep", {copying({"", path(L"points")}, place(L"mid.shp"))});
  ASSERT_OK(deep->Store());
  const auto inner = modelOf(L"Inner", {processOf(deep)}), given = modelOf(L"Given", {});
  ASSERT_OK(inner->Store());
  fillModel(given, copying({"", path(L"springs")}, place(L"own.shp")));  // by itself into here/made.shp
  ASSERT_OK(given->Store());
  const auto giving = processOf(given);
  // Overrides Given's own here/made.shp, so this step writes given.shp and leaves here/made.shp
  // alone.
  ASSERT_OK(giving->PutValue(L"out_features", place(L"given.shp").get()));

  // What the last step of Job reads, and the step before it. mid.shp and given.shp are written by
  // that step, with the 9 points and the 4 springs; here/made.shp is not, so its rows must come
  // along as data.
  const struct {
    const wchar_t* data;
    ComPtr<IMdProcess> first;
  } cases[] = {{L"mid.shp", processOf(inner)}, {L"here/made.shp", giving}, {L"given.shp", giving}};
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.data));
    ComPtr<IGPTool> job;
    // On the first pass there is no Job yet, and the failed opening is expected. Later passes
    // delete it, so that modelOf() can create the name again.
    if (town->OpenTool(L"Job", job.out()) == S_OK && job) town->DeleteTool(job.get());
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    // The quotes end before the pattern, as the shell wouldn't expand it inside them.
    run("rm -f '" + folder.path().string() + "'/given.*");
    // Written anew on each pass, because the end of the pass removes it.
    shapes("here/made.shp", "NUM < 7");
    job = modelOf(L"Job", {each.first});
    fillModel(job, copying({"", folder.file(each.data)}, madeIn("there")));
    ASSERT_OK(job->Store());
    runTool(town, "there");
    const std::string before = read("there");
    // Stands for the leftovers of an earlier run, with rows other than the model makes. If the
    // packed model read these instead of its own step's output, the texts at the end would differ.
    for (const char* const old : {"mid.shp", "given.shp"}) shapes(old, "NUM = 0");
    packToolbox(town);
    const auto packed = openToolbox(package / "v105/Town.tbx");
    // Now neither the database nor the shapefiles can be read from their old places.
    std::filesystem::rename(folder.path() / "city.gdb", folder.path() / "away.gdb");
    for (const char* const data : {"mid", "given", "here/made"})
      std::filesystem::remove(folder.path() / (data + std::string(".shp")));
    runTool(packed, "there");
    EXPECT_NE(before.find("Feature Count"), std::string::npos);
    EXPECT_EQ(read("there"), before);
    // The next pass reads from the database again.
    std::filesystem::rename(folder.path() / "away.gdb", folder.path() / "city.gdb");
  }
}

// A layer's file shows what an earlier step has written anew, and not what another one has put into the scratch places.
TEST_F(MovedRuns, ModelsReadByLayerFilesWhatTheyMake) {
  const auto lots = create<IFeatureLayer>(CLSID_FeatureLayer);
  // Three features, so that the count at the end tells the possible sources apart: 3 would be the
  // data the layer file was saved with, 4 the springs in the scratch places, and 9 the points that
  // the first step writes.
  createPoints(L"lots", 3);
  ASSERT_OK(lots->putref_FeatureClass(query<IFeatureClass>(dataset(path(L"lots"))).get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(lots).get(), folder.file(L"lots.lyr").c_str()));
  ComPtr<IGPTool> job;
  ComPtr<IToolModel> model;
  const auto town = makeToolbox();
  ASSERT_OK(town->CreateTool(qiroGPToolKindModel, L"Job", L"", L"", L"", nullptr, job.out()));
  ASSERT_OK(query<IGPModelTool>(job)->get_Model(model.out()));
  // Two steps write a "lots": one over the data that the layer file shows, the other into the
  // scratch geodatabase. The last step, added by fillModel(), reads the layer file.
  for (const auto& [from, to] : {std::pair{L"points", path(L"lots")}, {L"springs", L"%scratchGDB%/lots"}})
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(
        copying({"", path(from)}, valueOf(L"DEFeatureClass", to.c_str())).get()));
  ASSERT_OK(query<IGPModelTool>(job)->putref_Model(model.get()));
  fillModel(job, copying({"", folder.file(L"lots.lyr")}, madeIn("here")));
  ASSERT_OK(job->Store());
  packToolbox(town);
  runTool(openToolbox(package / "v105/Town.tbx"), "there");
  const std::string there = read("there");
  EXPECT_NE(there.find("Feature Count: 9"), std::string::npos) << there;
}

// "lots-2 x" has another name in the package, and so has the layer that a tool makes of it.
TEST_F(MovedRuns, StepsMeanTheLayersOfEarlierOnes) {
  run("ogr2ogr '" + (folder.path() / "My%20Town%20Data/town.gpkg").string() + "' '" + file() +
      "' points -nln 'lots-2 x'");
  const std::wstring lots = folder.file(L"My%20Town%20Data/town.gpkg/lots-2 x");
  ComPtr<IGPTool> selecting, job;
  ComPtr<IToolModel> model;
  const auto town = makeToolbox();
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ASSERT_OK(geoprocessor->FindTool(L"SelectByLocation_sample", selecting.out()));
  ASSERT_OK(process->putref_Tool(selecting.get()));
  // Selects among the 9 points in "lots-2 x" those that meet one of the 4 springs. The later steps
  // mean this layer with its selection, hence the 4 features expected below.
  ASSERT_OK(process->PutValue(L"in_layer", valueOf(L"GPFeatureLayer", lots.c_str()).get()));
  ASSERT_OK(process->PutValue(L"relationship", valueOf(L"GPString", L"Intersect").get()));
  ASSERT_OK(
      process->PutValue(L"selecting_features", valueOf(L"GPFeatureLayer", path(L"springs").c_str()).get()));
  ASSERT_OK(town->CreateTool(qiroGPToolKindModel, L"Job", L"", L"", L"", nullptr, job.out()));
  ASSERT_OK(query<IGPModelTool>(job)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(job)->putref_Model(model.get()));
  // By a value of the step, and by a variable, whose name finds an open layer.
  const auto second =
      copying({"", L"lots-2 x"}, valueOf(L"DEFeatureClass", folder.file(L"first.shp").c_str()));
  const auto layers = query<IGPUtilities>(utilities);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IUnknown> data;
  ASSERT_OK(layers->OpenDatasetFromPath(lots.c_str(), data.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(data).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"lots-2 x"));
  // The layer has to be open while the variable's value is made, and "LOTS-2 x" differs in case
  // from its name. It is removed again before the third step is built, so that one starts from the
  // bare name.
  ASSERT_OK(layers->AddLayer(query<ILayer>(layer).get()));
  const auto named = create<IGPVariable>(CLSID_GPVariable);
  named->put_Name(L"lots"), named->putref_DataType(dataTypeByName(L"GPFeatureLayer").get());
  ASSERT_OK(named->putref_Value(valueOf(L"GPFeatureLayer", L"LOTS-2 x").get()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(second.get()));
  ASSERT_OK(query<IGPModelTool>(job)->putref_Model(model.get()));
  ASSERT_OK(layers->RemoveLayer(L"lots-2 x"));
  const auto third = copying({"", L"lots-2 x"}, madeIn("here"));
  // The variable takes the place of the plain name that copying() has put in.
  ASSERT_OK(third->PutValue(L"in_features", query<IGPValue>(named).get()));
  fillModel(job, third);
  ASSERT_OK(job->Store());
  // As others read it, who never had that layer.
  std::filesystem::copy_file(folder.path() / "Town.tbx", folder.path() / "Read.tbx");
  // Read from a copy of the file, so nothing still in memory from building the model can help it.
  const auto stored = openToolbox(folder.path() / "Read.tbx");
  runTool(stored, "here");
  const std::string here = read("here");
  EXPECT_NE(here.find("Feature Count: 4"), std::string::npos) << here;
  packToolbox(stored);
  workspace.reset(), features.reset();
  // Deleted and not moved, as nothing after this needs the sources.
  for (const char* const gone : kSources) std::filesystem::remove_all(folder.path() / gone);
  runTool(openToolbox(package / "v105/Read.tbx"), "there");
  EXPECT_EQ(read("there"), here);
}

TEST(ScratchPlaces, LeaveOutTheOwnersOfTables) {
  consolidation::ScratchPlaces places;
  // The part before the dot is dropped, so both tables want the name "mid". The places remember
  // what they gave out, and the second becomes "mid_1". For the file in the last check the dot
  // belongs to the extension, which stays.
  EXPECT_EQ(places.of(L"/town.pld/public.mid", true), L"%scratchGDB%/mid");
  EXPECT_EQ(places.of(L"/town.pld/ann.mid", true), L"%scratchGDB%/mid_1");
  EXPECT_EQ(places.of(L"/data/lots.shp", false), L"%scratchFolder%/lots.shp");
}

}  // namespace
}  // namespace qiro::test
