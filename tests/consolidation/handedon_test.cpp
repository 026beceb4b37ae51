// Tools that hand data to each other at a fixed place, MID: run from a package by its user, and from a service by
// clients, while all that its author has is gone. What they hand on has 3 rows when they are packed.
#include <array>
#include <thread>

#include "platform/carto/layer.h"
#include "platform/gp/layervalues.h"
#include "platform/server/environment.h"
#include "tests/consolidation/registered.h"
#include "tests/consolidation/scriptpacking.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// What a tool does: models step by step, with what each step is given and what that has for its second parameter; scripts
// are Python. IN is what its user gives, OUT what he gets. KEPT is an output that lies at MID when he says nothing.
// FEW: the first two rows at MID. HELD: a variable with NAME.
struct Step {
  std::string tool, first, second;
};
struct Tool {
  const char* name;
  qiroGPToolKind kind;
  std::vector<Step> steps;
  const char* script = "";
};
constexpr auto kModel = qiroGPToolKindModel, kScript = qiroGPToolKindScript, kTask = qiroGPToolKindTask;
const Tool kTools[] = {
    {"Prepare", kModel, {{"CopyFeatures_sample", "IN", "MID"}}},
    {"PrepareTask", kTask, {{"CopyFeatures_sample", "TOWN/city.gdb/points", "MID"}}},
    {"Clean", kModel, {{"DeleteFeatures_sample", "MID", "NUM > 1"}}},
    {"PrepareHere", kModel, {{"CopyFeatures_sample", "IN", "NAME"}}},
    {"PrepareHeld", kModel, {{"CopyFeatures_sample", "IN", "HELD"}}},
    {"ReportHere", kModel, {{"CopyFeatures_sample", "NAME", "OUT"}}},
    {"ReportThere", kModel, {{"CopyFeatures_sample", "%workspace%/NAME", "OUT"}}},
    {"CleanHere",
     kModel,
     {{"DeleteFeatures_sample", "MID", "NUM > 1"}, {"CopyFeatures_sample", "NAME", "OUT"}}},
    {"CleanThere",
     kModel,
     {{"DeleteFeatures_sample", "%workspace%/NAME", "NUM > 1"}, {"CopyFeatures_sample", "NAME", "OUT"}}},
    {"ReportFew",
     kModel,
     {{"SelectByLocation_sample", "NAME", "FEW"}, {"CopyFeatures_sample", "NAME", "OUT"}}},
    {"Report", kModel, {{"CopyFeatures_sample", "MID", "OUT"}}},
    {"ReportShown", kModel, {{"CopyFeatures_sample", "TOWN/mid.lyr", "OUT"}}},
    {"ReportLoud", kModel, {{"CopyFeatures_sample", "HOLDER/MidENDING", "OUT"}}},
    {"ReportShort", kModel, {{"CopyFeatures_sample", "HOLDER/Mid", "OUT"}}},
    {"PrepareKept", kModel, {{"CopyFeatures_sample", "IN", "KEPT"}, {"CopyFeatures_sample", "MID", "OUT"}}},
    {"ReportScript", kScript, {}, "tovask.CopyFeatures_sample('MID', tovask.GetParameterAsText(1))"},
    {"ReportByName",
     kScript,
     {},
     "tovask.env.workspace = 'HOLDER'\ntovask.CopyFeatures_sample('NAME', tovask.GetParameterAsText(1))"},
    {"ReportListed",
     kScript,
     {},
     "tovask.env.workspace = 'HOLDER'\n"
     "names = [name for name in tovask.ListFeatureClasses() if name.startswith('mid')]\n"
     "tovask.CopyFeatures_sample(names[0], tovask.GetParameterAsText(1))"},
    {"PrepareScript",
     kScript,
     {},
     "tovask.env.overwriteOutput = True\ntovask.CopyFeatures_sample(tovask.GetParameterAsText(0), 'MID')"},
    {"All", kModel, {{"Prepare", "IN", ""}, {"Report", "", "OUT"}}},
    {"AllClean", kModel, {{"Prepare", "IN", ""}, {"Clean", "", ""}, {"Report", "", "OUT"}}},
    {"AllScript", kModel, {{"Prepare", "IN", ""}, {"ReportScript", "", "OUT"}}},
    {"RunsModel",
     kScript,
     {},
     "tovask.AddToolbox('TOWN/Town.tbx')\ntovask.Prepare_town(tovask.GetParameterAsText(0))\n"
     "tovask.CopyFeatures_sample('MID', tovask.GetParameterAsText(1))"},
    {"RunsTask",
     kScript,
     {},
     "tovask.AddToolbox('TOWN/Town.tbx')\ntovask.PrepareTask_town(tovask.GetParameterAsText(0))\n"
     "tovask.CopyFeatures_sample('MID', tovask.GetParameterAsText(1))"},
    {"Alone", kModel, {{"CopyFeatures_sample", "IN", "MID"}, {"CopyFeatures_sample", "MID", "OUT"}}},
    {"Outer", kModel, {{"Prepare", "IN", ""}, {"CopyFeatures_sample", "MID", "OUT"}}},
};

// A toolbox, and what its tools give one after the other: each run is of a new client, or of the package's user.
struct Use {
  const char* tool;
  int rows = 0;  // that its user gives
};
struct Case {
  std::vector<Use> runs;
  const char* told;  // how many rows each gives; "-" for none
};
struct Toolbox {
  const char* name;
  std::vector<const char*> tools;  // as they were made
  std::vector<Case> cases;
};
const Toolbox kToolboxes[] = {
    {"models",
     {"All", "Prepare", "Clean", "Report", "AllClean", "PrepareTask", "Outer", "Alone", "PrepareHere",
      "ReportHere", "ReportThere", "PrepareKept"},
     {{{{"All", 9}}, "9"},
      {{{"AllClean", 9}}, "2"},
      {{{"Outer", 9}, {"Outer", 7}}, "9 7"},
      {{{"Alone", 9}, {"Alone", 7}}, "9 7"},
      {{{"Prepare", 9}, {"Report"}, {"Prepare", 7}, {"Report"}}, "- 9 - 7"},
      {{{"PrepareHere", 5}, {"ReportHere"}, {"Prepare", 7}, {"ReportHere"}}, "- 5 - 7"},
      {{{"PrepareKept", 9}, {"PrepareKept", 7}, {"Report"}}, "9 7 7"},
      {{{"PrepareTask", 7}, {"Report"}}, "- 7"}}},
    {"by its place in the settings",
     {"PrepareHere", "ReportThere", "CleanHere", "CleanThere", "ReportFew", "PrepareHeld"},
     {{{{"PrepareHere", 5}, {"ReportThere"}}, "- 5"},
      {{{"PrepareHeld", 7}, {"ReportThere"}}, "- 7"},
      {{{"PrepareHere", 5}, {"CleanHere"}}, "- 2"},
      {{{"PrepareHere", 5}, {"CleanThere"}}, "- 2"},
      {{{"PrepareHere", 5}, {"ReportFew"}}, "- 2"}}},
    {"in other letters",
     {"Prepare", "ReportShort", "ReportLoud", "Report"},
     {{{{"Prepare", 5}, {"ReportShort"}, {"ReportLoud"}, {"Report"}}, "- 5 5 5"}}},
    {"scripts",
     {"Prepare", "PrepareTask", "ReportScript", "ReportByName", "RunsModel", "RunsTask", "AllScript"},
     {{{{"AllScript", 9}}, "9"},
      {{{"RunsModel", 9}}, "9"},
      {{{"RunsTask", 7}}, "7"},
      {{{"Prepare", 9}, {"ReportScript"}, {"Prepare", 7}, {"ReportByName"}}, "- 9 - 7"},
      {{{"PrepareTask", 5}, {"ReportScript"}}, "- 5"}}},
    {"read from a list", {"Prepare", "ReportListed"}, {{{{"Prepare", 7}, {"ReportListed"}}, "- 7"}}},
    {"made by a script", {"Report", "PrepareScript"}, {{{{"PrepareScript", 7}, {"Report"}}, "- 7"}}},
};

// How tools come to who uses them. A service may have a toolbox of tasks, built tool by tool.
enum class Way : std::uint8_t { desk, service, tasks };
constexpr const char* kWays[] = {"on a desk", "in a service", "in a service of tasks"};

class HandedOn : public ScriptPacking {
 protected:
  void SetUp() override {
    ScriptPacking::SetUp();
    createPoints(L"points", 9);
    fs::create_directory(users);
    for (const int rows : {3, 5, 6, 7, 9})
      qiro::test::run("ogr2ogr '" + (users / (std::to_string(rows) + ".shp")).string() + "' '" + file() +
                      "' points -where 'NUM < " + std::to_string(rows) + "'");
    closeWorkspace();
    fs::copy(folder.path() / "city.gdb", folder.path() / "plain.gdb", fs::copy_options::recursive);
    openWorkspace(), createPoints(L"mid", 3), closeWorkspace();
  }

  // --- What its author has ---

  std::string filled(std::string text) const {
    for (const auto& [word, place] : {std::pair{"MID", mid},
                                      {"TOWN", town},
                                      {"HOLDER", mid.parent_path()},
                                      {"NAME", mid.filename()},
                                      {"ENDING", mid.extension()}})
      for (std::size_t at; (at = text.find(word)) != text.npos;)
        text.replace(at, std::strlen(word), place.string());
    return text;
  }
  // With 3 rows at MID, or nothing.
  void makeTown(const char* place, bool hasMid, const std::vector<const char*>& tools) {
    fs::remove_all(town), fs::remove_all(away), fs::create_directories(town / "shapes");
    mid = town / place;
    fs::copy(folder.path() / (hasMid ? "city.gdb" : "plain.gdb"), town / "city.gdb",
             fs::copy_options::recursive);
    if (hasMid && mid.extension() == ".shp")
      for (const char* const ending : {".shp", ".shx", ".dbf", ".prj"})
        fs::copy(users / ("3" + std::string(ending)), fs::path(mid).replace_extension(ending));
    const auto toolbox = newToolbox(town, "Town");
    // Models name tools that are there.
    std::vector<ComPtr<IGPTool>> made;
    for (const char* const name : tools) makeTool(*toolbox, toolCalled(name), made.emplace_back());
    for (std::size_t i = 0; i < made.size(); ++i) fillTool(*toolbox, toolCalled(tools[i]), made[i]);
  }
  static const Tool& toolCalled(const std::string& name) {
    return *std::ranges::find_if(kTools, [&](const Tool& tool) { return tool.name == name; });
  }
  ComPtr<IGPTool> findTool(IGPToolbox& toolbox, const std::string& name) const {
    ComPtr<IGPTool> tool;
    if (name.find('_') == name.npos)
      EXPECT_OK(toolbox.OpenTool(fromUtf8(name).c_str(), tool.out())) << name;
    else
      EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(fromUtf8(name).c_str(), tool.out()))
          << name;
    return tool;
  }
  static ComPtr<IGPValue> variable(const wchar_t* name, const wchar_t* type, const std::wstring& value) {
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(name), made->putref_DataType(dataTypeByName(type).get());
    EXPECT_OK(made->putref_Value(valueOf(type, value.c_str()).get()));
    return query<IGPValue>(made);
  }
  static ComPtr<IGPValue> firstTwo(const std::wstring& path) {
    const auto layer = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
    query<IGPLayer>(layer)->put_NameString(path.c_str()), layer->put_WhereClause(L"NUM < 2");
    return query<IGPValue>(layer);
  }
  // With what its user gives as variables.
  ComPtr<IMdProcess> processOf(IGPToolbox& toolbox, const Step& step) const {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto put = [&](const wchar_t* parameter, const wchar_t* type, const std::string& text) {
      if (text.empty()) return;
      const auto value = text == "IN" ? variable(L"in_features", type, (town / "city.gdb/points").wstring())
                         : text == "OUT"  ? variable(L"out_features", type, (town / "made.shp").wstring())
                         : text == "KEPT" ? variable(L"kept_features", type, mid.wstring())
                         : text == "FEW"  ? firstTwo(mid.wstring())
                         : text == "HELD" ? variable(L"held", type, mid.filename().wstring())
                                          : valueOf(type, fromUtf8(filled(text)).c_str());
      EXPECT_OK(process->PutValue(parameter, value.get())) << pendingError();
    };
    const bool deletes = step.tool == "DeleteFeatures_sample",
               selects = step.tool == "SelectByLocation_sample";
    EXPECT_OK(process->putref_Tool(findTool(toolbox, step.tool).get()));
    const bool isInWorkspace = step.first.ends_with("NAME") || step.second == "NAME" || step.second == "HELD";
    const auto settings =
        isInWorkspace ? environments({{L"workspace", mid.parent_path().wstring().c_str()}}) : environments();
    EXPECT_OK(process->putref_EnvironmentManager(settings.get()));
    put(selects ? L"in_layer" : L"in_features", L"GPFeatureLayer", step.first);
    if (selects) {
      put(L"relationship", L"GPString", "INTERSECT");
      return put(L"selecting_features", L"GPFeatureLayer", step.second), process;
    }
    put(deletes ? L"where" : L"out_features", deletes ? L"GPSQLExpression" : L"DEFeatureClass", step.second);
    return process;
  }
  void makeTool(IGPToolbox& toolbox, const Tool& wanted, ComPtr<IGPTool>& tool) const {
    const auto parameters = create<IArray>(CLSID_Array);
    const auto takes = [&](const char* word) {
      return wanted.kind == kScript || std::ranges::any_of(wanted.steps, [&](const Step& step) {
               return step.first == word || step.second == word;
             });
    };
    ASSERT_OK(
        toolbox.CreateTool(wanted.kind, fromUtf8(wanted.name).c_str(), L"", L"", L"", nullptr, tool.out()));
    if (wanted.kind == kTask) return;
    if (takes("IN"))
      parameters->Add(
          parameterOf(L"in_features", L"GPFeatureLayer", nullptr, qiroGPParameterTypeOptional).get());
    if (takes("OUT"))
      parameters->Add(parameterOf(L"out_features", L"DEFeatureClass", nullptr, qiroGPParameterTypeOptional,
                                  qiroGPParameterDirectionOutput)
                          .get());
    if (wanted.kind == kModel && takes("KEPT"))
      parameters->Add(parameterOf(L"kept_features", L"DEFeatureClass",
                                  valueOf(L"DEFeatureClass", mid.wstring().c_str()),
                                  qiroGPParameterTypeOptional, qiroGPParameterDirectionOutput)
                          .get());
    ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    ASSERT_OK(tool->Store());
  }
  void fillTool(IGPToolbox& toolbox, const Tool& wanted, const ComPtr<IGPTool>& tool) const {
    ComPtr<IToolModel> model;
    if (wanted.kind == kScript) {
      const std::string text = "import tovask\n" + filled(wanted.script);
      ASSERT_OK(query<IGPScriptText>(tool)->put_Text(fromUtf8(text).c_str()));
    } else if (wanted.kind == kTask) {
      ASSERT_OK(query<IGPTask>(tool)->putref_Process(processOf(toolbox, wanted.steps[0]).get()));
    } else {
      ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
      for (const Step& step : wanted.steps)
        ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(processOf(toolbox, step).get()));
      ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    }
    ASSERT_OK(tool->Store()) << wanted.name;
  }

  // --- Its package, and who uses that ---

  // Answers what was told, and leaves the package where nothing else is.
  std::string pack(Way way) {
    ConsolidateProjectClass packing;
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    BString told;
    fs::remove_all(package), fs::remove_all(elsewhere), fs::create_directory(package);
    const std::wstring file = (town / "Town.tbx").wstring(), to = package.wstring();
    {
      const RunningMessages running(messages.get());
      const auto toolbox = toolboxAt(file);
      const auto set = create<ISet>(CLSID_Set);
      set->Add(toolbox.get());
      const HRESULT hr =
          way == Way::desk ? packing.ConsolidateToolboxes(set.get(), true, true, to.c_str(), nullptr, false,
                                                          L"", nullptr, nullptr, nullptr)
          : way == Way::service
              ? packing.StageGPService(file.c_str(), false, L"Town", true, true, to.c_str(), L"", nullptr,
                                       static_cast<qiroTellixVersion>(5), nullptr, nullptr, nullptr)
              : packing.ConsolidateTask(toolbox.get(), true, true, to.c_str(), nullptr, false, false, true,
                                        true, L"", nullptr, nullptr, nullptr);
      if (FAILED(hr)) return "refused: " + pendingError();
    }
    query<IGPMessage>(messages)->get_Description(told.out());
    EXPECT_EQ(holds(folder.path().string()), !KnownStores::folder.empty()) << "names of this machine";
    fs::rename(package, elsewhere), fs::rename(town, away);
    return narrow(told.view());
  }
  fs::path release(Way way) const { return elsewhere / (way == Way::desk ? "v105" : "v101"); }
  // How many rows it gives; else what it tells.
  std::string runTool(const Use& run, Way way, const fs::path& own) const {
    std::optional<ServerRequestScope> request;
    if (way != Way::desk) request.emplace(ServerRequest{});
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IUnknown> toolbox, rows;
    const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
    const fs::path made = own / "made.shp";
    ComPtr<IGPEnvironmentManager> settings;
    ComPtr<IGPEnvironment> scratch;
    ComPtr<IArray> parameters;
    ComPtr<IGPMessages> messages;
    BString words;
    fs::create_directories(own / "scratch");
    qiro::test::run("rm -f '" + own.string() + "'/made.*");
    EXPECT_OK(geoprocessor->get_EnvironmentManager(settings.out()));
    EXPECT_OK(settings->FindEnvironment(L"scratchWorkspace", scratch.out()));
    EXPECT_OK(settings->SetEnvironmentValue(scratch.get(), Variant((own / "scratch").wstring().c_str())));
    const fs::path file = release(way) / (way == Way::tasks ? "package_sd.tbx" : "Town.tbx");
    EXPECT_OK(query<IGPUtilitiesData>(utilities)->OpenToolbox(file.wstring().c_str(), toolbox.out()));
    const auto tool = findTool(*query<IGPToolbox>(toolbox), run.tool);
    EXPECT_OK(tool->get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      parameter->get_Name(name.out());
      const auto put = [&](const wchar_t* type, const fs::path& path) {
        query<IGPParameterEdit>(parameter)->putref_Value(valueOf(type, path.wstring().c_str()).get());
      };
      if (name == L"in_features" && run.rows > 0)
        put(L"GPFeatureLayer", users / (std::to_string(run.rows) + ".shp"));
      if (name == L"out_features" && toolCalled(run.tool).kind != kTask) put(L"DEFeatureClass", made);
    }
    if (FAILED(geoprocessor->Execute(tool.get(), parameters.get(), nullptr, messages.out()))) {
      query<IGPMessage>(messages)->get_Description(words.out());
      return narrow(words.view());
    }
    if (!fs::exists(made)) return "-";
    EXPECT_OK(utilities->OpenDatasetFromPath(made.wstring().c_str(), rows.out()));
    return std::to_string(count(query<ITable>(rows).get()));
  }

  const fs::path town = folder.path() / "town", users = folder.path() / "users",
                 elsewhere = folder.path() / "else where", away = folder.path() / "away",
                 client = folder.path() / "client";
  fs::path mid;
};

TEST_F(HandedOn, ComesToWhoReadsIt) {
  const std::tuple<const char*, bool, Way> towns[] = {
      {"city.gdb/mid", true, Way::tasks},
      {"city.gdb/mid", false, Way::service},
      {"shapes/mid.shp", true, Way::service},
      {"shapes/mid.shp", false, Way::desk},
  };
  for (const auto& [place, hasMid, way] : towns)
    for (const Toolbox& toolbox : kToolboxes) {
      SCOPED_TRACE(std::string(toolbox.name) + ", " + place + (hasMid ? " " : ", not there, ") +
                   kWays[static_cast<int>(way)]);
      makeTown(place, hasMid, toolbox.tools);
      const std::string packed = pack(way);
      EXPECT_EQ(packed.find("refused"), packed.npos) << packed;
      for (const Case& each : toolbox.cases) {
        std::string told;
        for (const Use& run : each.runs) told += (told.empty() ? "" : " ") + runTool(run, way, client);
        EXPECT_EQ(told, each.told) << each.runs[0].tool;
        fs::remove_all(client);
      }
    }
}

// Each has what he has made himself, and who has made nothing what was packed.
TEST_F(HandedOn, IsEachClientsOwn) {
  for (const char* const place : {"city.gdb/mid", "shapes/mid.shp"}) {
    SCOPED_TRACE(place);
    makeTown(place, true, {"Prepare", "Report", "All"});
    pack(Way::service);
    std::array<std::string, 4> told;
    std::vector<std::thread> clients;
    for (int i = 0; i < 4; ++i)
      clients.emplace_back([&, i] {
        for (int request = 0; request < 5; ++request)
          told[i] +=
              runTool({"All", std::array{5, 6, 7, 9}[i]}, Way::service, client / std::to_string(i)) + " ";
      });
    for (std::thread& each : clients) each.join();
    EXPECT_EQ(told, (std::array<std::string, 4>{"5 5 5 5 5 ", "6 6 6 6 6 ", "7 7 7 7 7 ", "9 9 9 9 9 "}));
    EXPECT_EQ(runTool({"Report"}, Way::service, client / "last"), "3");
    fs::remove_all(client);
  }
}

// The file lies in the package's common folder, outside of what a service has a copy of.
TEST_F(HandedOn, IsSeenThroughALayerFile) {
  makeTown("city.gdb/mid", true, {"Prepare", "Report", "ReportShown"});
  ComPtr<IUnknown> rows;
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(mid.wstring().c_str(), rows.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(rows).get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), (town / "mid.lyr").wstring().c_str()));
  pack(Way::service);
  EXPECT_EQ(runTool({"Prepare", 7}, Way::service, client), "-");
  EXPECT_EQ(runTool({"ReportShown"}, Way::service, client), "7");
}

TEST_F(HandedOn, StaysWithThePackagesUser) {
  makeTown("city.gdb/mid", true, {"Prepare", "Report", "All"});
  pack(Way::desk);
  EXPECT_EQ(runTool({"Report"}, Way::desk, client), "3");
  EXPECT_EQ(runTool({"All", 7}, Way::desk, client), "7");
  EXPECT_EQ(runTool({"All", 6}, Way::desk, client), "6");
  EXPECT_EQ(runTool({"Report"}, Way::desk, client), "6");
}

// Only then do services work in copies.
TEST_F(HandedOn, IsWhatOneToolMakesAndAnotherReads) {
  const std::pair<std::vector<const char*>, bool> cases[] = {{{"Prepare"}, false},
                                                             {{"Report", "Clean"}, false},
                                                             {{"Alone"}, false},
                                                             {{"Prepare", "Outer"}, false},
                                                             {{"Prepare", "Report"}, true}};
  for (const auto& [tools, isHandedOn] : cases)
    for (const char* const place : {"city.gdb/mid", "shapes/mid.shp"}) {
      makeTown(place, true, tools);
      pack(Way::service);
      std::string written;
      readFile((release(Way::service) / "writes.txt").wstring(), written);
      EXPECT_EQ(written, isHandedOn ? place + std::string("\n") : "") << tools[0];
    }
}

TEST_F(HandedOn, IsRefusedWhereNobodyMakesIt) {
  for (const char* const place : {"city.gdb/mid", "shapes/mid.shp"}) {
    makeTown(place, false, {"Report"});
    const std::string told = pack(Way::desk);
    EXPECT_NE(told.find("refused"), told.npos) << told;
    EXPECT_NE(told.find((town / place).string() + "' does not exist"), told.npos) << told;
  }
}

// The server's own data is nobody's to replace.
TEST_F(HandedOn, IsToldWhereTheServerHasIt) {
  const ClassRegistration registration =
      registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
  makeTown("city.gdb/mid", true, {"Prepare", "Report"});
  KnownStores::folder = town.wstring();
  const std::string told = pack(Way::service);
  KnownStores::folder.clear();
  EXPECT_NE(told.find("One tool makes '" + mid.string() + "', and another reads it"), told.npos) << told;
}

}  // namespace
}  // namespace qiro::test
