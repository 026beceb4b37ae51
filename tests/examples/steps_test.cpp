// A tool that has succeeded is final: what the steps of a script have made is there whole, and nothing beside it,
// whatever becomes of the script. So it is when it runs alone, behind a host, as a tool and in a model.
#include <map>

#include "framework/scripting/scripttoolrun.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs functions of a Python script against a place for tables and compares what the place holds
// afterwards with an expected text. Each test is repeated for every pairing of a road, which is
// how the script gets started, and a kind of place. SetUp prepares the place, the environment
// variables that the script can read and, for the roads through the geoprocessor, a toolbox. Then
// run starts one function and keeps its words in told, and takeFrom reports the tables and deletes
// them, so the cases can share one place in turn.
struct Case {
  const char* name;  // of a function in steps.py
  bool succeeds;
  // Names stand in alphabetical order, as takeFrom collects them in a sorted map, and the text
  // must match whole: hand comes before other.
  const char* left;  // tables with their rows
  // False leaves the case out where the place is a folder of shapefiles.
  bool isForFiles = true;
};
constexpr Case kCases[] = {
    {"archived", false, "archive 16 rows 41"},
    {"one_of_four", false, "a 57 b 57 d 57"},
    {"temporary", true, "landlocked 16"},
    {"edited_by_others", false, "shared 73"},
    {"beside_a_cursor", false, "made 73 open 56"},
    {"row_in_hand", true, "hand 56 other 57", false},  // GDAL and a cursor do not share one
    {"read_while_replaced", true, "read 16 told 57"},
    {"own_output", false, "own 16"},
};

// The order counts here and in Where: nameOf uses the values as indices into its arrays of names.
enum class Road { alone, host, tool, model };
enum class Where { folder, file, server };

class Steps : public Geodatabase, public ::testing::WithParamInterface<std::tuple<Road, Where>> {
 protected:
  Kind kind() const override { return where() == Where::server ? Kind::server : Kind::file; }
  Road road() const { return std::get<0>(GetParam()); }
  bool isPlain() const { return road() == Road::alone || road() == Road::host; }
  Where where() const { return std::get<1>(GetParam()); }

  void SetUp() override {
    Geodatabase::SetUp();
    closeWorkspace();
    if (where() == Where::folder) std::filesystem::create_directory(place());
    std::filesystem::create_directory(folder.path() / "taken");
    ::setenv("AFRICA", sampleData("africa.gpkg").c_str(), 1);
    ::setenv("TAKEN", (folder.path() / "taken").c_str(), 1);
    ::setenv("OTHERS",
             (onServer                 ? onServer->forGdal()
              : where() == Where::file ? file()
                                       : place())
                 .c_str(),
             1);
    // Comes last: a fatal failure inside returns from makeTools alone, and googletest then skips
    // the test body.
    if (!isPlain()) makeTools();
  }
  std::string place() const {
    return where() == Where::folder ? (folder.path() / "place").string() : toUtf8(path());
  }
  std::wstring output() const {
    return fromUtf8(place()) + (where() == Where::folder ? L"/own.shp" : L"/own");
  }

  // "Step" is the script, and "Model" has it for its only process.
  void makeTools() {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> step, whole;
    ComPtr<IToolModel> model;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Steps", L"steps", toolbox.out()));
    // A function and not a shared array, so that each of the two tools gets parameter objects of
    // its own.
    const auto parameters = [] {
      return arrayOf<IGPParameter>(
          {parameterOf(L"case", L"GPString", nullptr), parameterOf(L"place", L"GPString", nullptr),
           parameterOf(L"output", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                       qiroGPParameterDirectionOutput)});
    };
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Step", L"", L"", L"", nullptr, step.out()));
    ASSERT_OK(query<IGPToolParameters>(step)->putref_Parameters(parameters().get()));
    ASSERT_OK(query<IGPScriptTool>(step)->put_FileName(fromUtf8(STEPS).c_str()));
    ASSERT_OK(step->Store());
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Model", L"", L"", L"", nullptr, whole.out()));
    ASSERT_OK(query<IGPToolParameters>(whole)->putref_Parameters(parameters().get()));
    ASSERT_OK(query<IGPModelTool>(whole)->get_Model(model.out()));
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(process->putref_Tool(step.get()));
    // The variables bear the names of the parameters, and PutValue ties each to the process
    // parameter of that name; they start without a value.
    for (const auto& [name, type] :
         {std::pair(L"case", L"GPString"), {L"place", L"GPString"}, {L"output", L"DEFeatureClass"}}) {
      const auto variable = create<IGPVariable>(CLSID_GPVariable);
      variable->put_Name(name), variable->putref_DataType(dataTypeByName(type).get());
      variable->putref_Value(valueOf(type, nullptr).get());
      ASSERT_OK(process->PutValue(name, query<IGPValue>(variable).get()));
    }
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    ASSERT_OK(query<IGPModelTool>(whole)->putref_Model(model.get()));
    ASSERT_OK(whole->Store());
    ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"Steps.tbx").c_str()));
    ASSERT_OK(geoprocessor->put_OverwriteOutput(VARIANT_TRUE));
  }
  // Whether it succeeds.
  bool run(const char* name) {
    if (isPlain()) {
      // A command line succeeds when its output has the word succeeded, which the shell adds only
      // after an exit status of 0. A script that hangs is ended after 60 seconds and so counts as
      // failed; 2>&1 brings its errors into told.
      const std::string host = road() == Road::host ? SCRIPT_HOST : "";
      told = answerOf("PYTHONPATH=" + toUtf8(pythonFolder().view()) + " timeout 60 " + host +
                      " /usr/bin/env python3 " STEPS " " + name + " '" + place() + "' '" + toUtf8(output()) +
                      "' 2>&1 && echo succeeded");
      return told.find("succeeded") != told.npos;
    }
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    for (const std::wstring& value : {fromUtf8(name), fromUtf8(place()), output()})
      values->Add(Variant(value.c_str()));
    ComPtr<IGeoProcessorResult> result;
    const HRESULT hr = geoprocessor->Execute(road() == Road::tool ? L"Step_steps" : L"Model_steps",
                                             values.get(), nullptr, result.out());
    ComPtr<IGPMessages> messages;
    BString words;
    // Without a result there are no messages, and told becomes empty instead of keeping the words
    // of the run before.
    if (result) result->get_Messages(messages.out());
    if (messages) query<IGPMessage>(messages)->get_Description(words.out());
    told = toUtf8(words.view());
    return SUCCEEDED(hr);
  }
  // What lies in a place, "archive 16 rows 41": it is taken away. Who opens it ends what dead runs have left.
  static std::string takeFrom(const std::string& place) {
    std::map<std::string, std::int32_t> found;
    std::vector<ComPtr<IDataset>> all;
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    // The name any merely completes a dataset path, of which the workspace is used.
    const auto opened = Place::at(fromUtf8(place + "/any").c_str(), L"", DataKind::features).workspace();
    // Tells a place that cannot be opened from an empty one, which gives an empty text.
    if (!opened) return "nothing";
    EXPECT_OK(opened->get_DatasetNames(qiroDTFeatureClass, names.out()));
    while (names->Next(name.out()) == S_OK) {
      BString text;
      ComPtr<IUnknown> table;
      name->get_Name(text.out());
      EXPECT_OK(query<IName>(name)->Open(table.out()));
      const std::string whole = toUtf8(text.view());
      // A name qualified as town.public.own is cut after its last dot to own. Without public. the
      // name stays whole, or own.shp would become shp before its ending is dropped below.
      const std::filesystem::path called =
          whole.substr(whole.find("public.") == whole.npos ? 0 : whole.rfind('.') + 1);
      found[(called.extension() == ".shp" ? called.stem() : called).string()] =
          count(query<ITable>(table).get());
      all.push_back(query<IDataset>(table));
    }
    // Deletes after the enumeration has ended, not while the names are still being read.
    for (const auto& each : all) EXPECT_OK(each->Delete());
    std::string told;
    for (const auto& [table, rows] : found)
      told += (told.empty() ? "" : " ") + table + " " + std::to_string(rows);
    return told;
  }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  std::string told;
};

TEST_P(Steps, ThatHaveSucceededStay) {
  for (const Case& one : kCases) {
    if (where() == Where::folder && !one.isForFiles) continue;
    SCOPED_TRACE(one.name);
    // Where the script is no tool, its errors are words for its reader.
    const bool succeeds = one.succeeds || (isPlain() && one.name == std::string("one_of_four"));
    EXPECT_EQ(run(one.name), succeeds) << told;
    // This search for hidden files must come before takeFrom, since opening the place clears what
    // dead runs have left and would hide it from the test.
    if (!onServer) {
      EXPECT_EQ(answerOf("find '" + place() + "' -name '.*'"), "");
    }
    // Also empties the place for the next case, even if a check above has failed.
    EXPECT_EQ(takeFrom(place()), one.left) << told;
  }
}

TEST_P(Steps, MayBeCopiedAndRenamed) {
  if (onServer) GTEST_SKIP() << "nobody copies its files";
  EXPECT_TRUE(run("taken_along")) << told;
  const std::string taken = (folder.path() / "taken").string();
  EXPECT_EQ(answerOf("find '" + taken + "' -name '.*'"), "");
  // Geodatabases carry the ending .gdb, plain folders none, as in taken/copied.gdb against
  // taken/copied.
  for (const char* const name : {"/copied", "/renamed"})
    EXPECT_EQ(takeFrom(taken + name + (where() == Where::file ? ".gdb" : "")), "first 57 second 57");
}

std::string nameOf(const ::testing::TestParamInfo<std::tuple<Road, Where>>& one) {
  // Order as in Road and Where. The parts are joined without separators, giving AsAToolOnServer
  // for tool and server; googletest allows no blanks or punctuation in such names.
  constexpr const char *kRoads[] = {"Alone", "BehindAHost", "AsATool", "InAModel"},
                       *kPlaces[] = {"InAFolder", "InAFile", "OnServer"};
  const auto [road, where] = one.param;
  return std::string(kRoads[static_cast<int>(road)]) + kPlaces[static_cast<int>(where)];
}
INSTANTIATE_TEST_SUITE_P(Of, Steps,
                         ::testing::Combine(::testing::Values(Road::alone, Road::host, Road::tool,
                                                              Road::model),
                                            ::testing::Values(Where::folder, Where::file, Where::server)),
                         nameOf);

}  // namespace
}  // namespace qiro::test
