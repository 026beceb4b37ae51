// Script tools: Python does their work, in a process of its own that has the tools and settings of this one. The scripts
// lie in the folder "scripttools".
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <optional>
#include <thread>

#include "platform/com/trackcancel.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs Python scripts as tools and compares the one text that they hand back. SetUp copies the
// scripts into a folder of the test and makes the toolbox Town there; script() stores a tool that
// points at a script, and run() executes a tool by its name. What run() returns is the derived
// text or the failure, while the messages stay in told for a closer look. Tools have to be stored
// before run(), which finds the toolbox by its file.
struct ScriptTools : ::testing::Test {
  void SetUp() override {
    // Without options this copies the files of the folder but not its subfolders; a script put
    // into one would not arrive here.
    std::filesystem::copy(std::string(SAMPLE_DATA) + "/../../tests/examples/scripttools", folder.path());
    ComPtr<IWorkspace> workspace;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
    ASSERT_OK(query<IToolboxWorkspace>(workspace)->CreateToolbox(L"Town", L"town", toolbox.out()));
    ASSERT_OK(geoprocessor->put_OverwriteOutput(VARIANT_TRUE));
  }
  // The temporary stream is closed at the end of the statement, so the text is written before the
  // next step. Opening empties the file, which lets a test give a stored tool another script by
  // writing the same name again.
  void write(const wchar_t* name, const char* text) {
    std::ofstream(toSystemPath(folder.file(name))) << text;
  }
  // With two inputs and one derived text.
  ComPtr<IGPTool> toolOf(const wchar_t* name) {
    constexpr auto output = qiroGPParameterDirectionOutput;
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindScript, name, L"", L"", L"", nullptr, tool.out()));
    // The order gives the index that a script uses: 0 is "data", 1 is "where" and 2 is "told", so
    // SetParameterAsText(2, ...) fills what run() returns. As the first two are optional and the
    // third is derived, a test may give two values, one or none.
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>(
            {parameterOf(L"data", L"GPString", nullptr, qiroGPParameterTypeOptional),
             parameterOf(L"where", L"GPString", nullptr, qiroGPParameterTypeOptional),
             parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived, output)})
            .get()));
    return tool;
  }
  // The file is only named here; a missing one shows itself in run(). An ASSERT in a helper leaves
  // the helper alone, so after a failure the test goes on without this tool.
  void script(const wchar_t* tool, const wchar_t* file) {
    const auto made = toolOf(tool);
    ASSERT_OK(query<IGPScriptTool>(made)->put_FileName(folder.file(file).c_str()));
    ASSERT_OK(made->Store());
  }
  // The derived text, or the messages of a failure.
  std::string run(const wchar_t* tool, std::initializer_list<Variant> given, ITrackCancel* cancel = nullptr) {
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    Variant value;
    BString words;
    for (const Variant& each : given) values->Add(each);
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"Town.tbx").c_str()));
    const HRESULT hr = geoprocessor->Execute(tool, values.get(), cancel, result.out());
    // Here told keeps the messages of the run before, since there is no result to take new ones
    // from.
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    told = toUtf8(words.view());
    // A cancelled run gives the word "cancelled" and leaves its messages in told, another failure
    // gives the messages themselves, and success gives the return value as UTF-8. A test that
    // searches the returned text thus searches messages after a failure, but the derived text
    // after a success.
    return hr == E_ABORT ? "cancelled" : FAILED(hr) ? told : toUtf8(value.text().view());
  }

  // Declared first and so destroyed last: toolbox and geoprocessor are released before the folder
  // that their files lie in.
  TemporaryFolder folder;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  std::string told;
};

TEST_F(ScriptTools, RunToolsAndHandOnWhatTheyFind) {
  script(L"Find", L"find.py");
  geoprocessor->SetEnvironment(L"workspace", Variant(sampleData("africa.gpkg").wstring().c_str()));
  // The bytes \xC3\xA4 are the letter ä in UTF-8: text beyond ASCII has to come back whole from
  // the other process. The bare name "countries" is looked up in the workspace set above.
  EXPECT_EQ(run(L"Find", {L"countries", L"landlocked = 1"}), "Botswana \xC3\xA4");
  EXPECT_NE(told.find("16 rows"), std::string::npos) << told;
}

// Sets an environment variable for as long as the object lives and then puts back what was there.
// A child process inherits the environment, so the scripts see the changed value. A variable that
// was not set before is removed again instead of being left empty.
class SetVariable {
 public:
  SetVariable(const char* name, const std::string& value) : name_(name) {
    // Copied into a string, because setenv may invalidate the pointer that getenv gave.
    if (const char* const old = std::getenv(name)) old_ = old;
    ::setenv(name, value.c_str(), 1);
  }
  ~SetVariable() { old_ ? ::setenv(name_, old_->c_str(), 1) : ::unsetenv(name_); }

 private:
  // Only the pointer is kept: the name must outlive the object, as the literals in the test below
  // do.
  const char* const name_;
  std::optional<std::string> old_;
};

// Any user may write there, and knows the numbers of all processes.
TEST_F(ScriptTools, StartWhateverOthersHavePutIntoTheTemporaryFolder) {
  script(L"Where", L"where.py");
  // Declared before the variables, so that these are put back first, while the folder that TMPDIR
  // names still exists.
  const TemporaryFolder shared;
  // For user 1000 this is "qiro-1000" in the shared folder.
  const std::filesystem::path own = shared.path() / ("qiro-" + std::to_string(::geteuid()));
  const SetVariable temporary("TMPDIR", shared.path()), runtime("XDG_RUNTIME_DIR", "");
  // Takes 99 names in advance: for process 4242 they run from "qiro-scripttool4242_1" to
  // "qiro-scripttool4242_99".
  for (int i = 1; i < 100; ++i)
    std::ofstream(shared.path() / ("qiro-scripttool" + std::to_string(::getpid()) + "_" + std::to_string(i)));
  // The text is a mode as Python's oct() writes it: the owner may read, write and enter, and
  // others may do nothing.
  EXPECT_EQ(run(L"Where", {}), "0o700");
  // Second round: a plain file now has the name of the user's own folder, so no folder can be made
  // under that name while it lies there.
  std::filesystem::remove_all(own);
  // The braces matter: with round brackets the line would declare a second variable called own
  // instead of making the file.
  std::ofstream{own};
  EXPECT_EQ(run(L"Where", {}), "0o700");
}

TEST_F(ScriptTools, HaveTheDatesOfAllCenturies) {
  script(L"Date", L"date.py");
  // In a VARIANT, days before 30 December 1899 are negative while the hour still counts forward
  // from midnight: -1.75 is 29 December at 18:00, not at 06:00. An evening in 1850 shows whether
  // the hour is kept on that side of zero.
  EXPECT_EQ(run(L"Date", {}), "1850-01-02 18:00:00");
}

TEST_F(ScriptTools, HandOnPythonsValues) {
  script(L"Tell", L"tell.py"), script(L"Ask", L"ask.py");
  // Items are parted by ";" and columns by a blank, so a text that holds one of these stands in
  // single quotes, and a quote within it is doubled: a;b becomes 'a;b', it's becomes 'it''s', and
  // an empty cell is ''.
  EXPECT_EQ(run(L"Ask", {}), "'a;b';'it''s'| and 'a b' 1;'' 2|True and 1|there") << told;
}

// Also those that other engines do not have: numbers of any size, bytes, None and dates of a time zone.
TEST_F(ScriptTools, WritePythonsValuesIntoRows) {
  // The columns are added to a copy in the test's folder, which leaves the sample as other tests
  // expect it.
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  askSqlite(toSystemPath(folder.file(L"africa.gpkg")),
            "alter table countries add raw blob; alter table countries add day datetime; alter table "
            "countries add number integer");
  script(L"Values", L"values.py");
  EXPECT_EQ(run(L"Values", {}), "True") << told;
}

TEST_F(ScriptTools, GiveTablesToToolsInPython) {
  script(L"Plants", L"plants.py");
  EXPECT_EQ(run(L"Plants", {}), "'old oak' 1;rose 3") << told;
}

TEST_F(ScriptTools, WalkThroughListsAndTables) {
  script(L"Beds", L"beds.py");
  // This is Python's own writing of nested lists. The quotes of the value texts are gone: cells
  // arrive bare, numbers as text and the empty cell as ''. The double quotes around John's bed
  // come from Python, since that text has an apostrophe.
  EXPECT_EQ(run(L"Beds", {}), "[[\"John's bed; old\", 'north'], [['old oak', '1'], ['', '3']], ['a b']]")
      << told;
}

TEST_F(ScriptTools, AreToldWhatIsWrong) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  script(L"Errors", L"errors.py");
  EXPECT_EQ(run(L"Errors", {}), "True") << told;
}

TEST_F(ScriptTools, NameDataLikeTheTextOfASelection) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  script(L"Names", L"names.py");
  EXPECT_EQ(run(L"Names", {}), "1 True") << told;
}

// Its caller has other data of that name where he works. An output that is data means all its rows: the script may have
// deleted those that it had selected.
TEST_F(ScriptTools, HandOnTheDataThatANameMeansToThem) {
  // The copy has the same layers as the sample, so it is the path in the result that tells whose
  // cities were meant.
  const std::filesystem::path own = folder.path() / "own.gpkg";
  std::filesystem::copy(sampleData("africa.gpkg"), own);
  // The delimiter py is needed, because "GPMultiValue(DEFeatureClass)" has a bracket followed by a
  // quote, which would end a plain raw string. List and Rows share the function Away and differ
  // from it in the type of their output. Given changes the workspace before it describes what it
  // was handed, so a bare name would then lead to own.gpkg.
  write(L"away.pyt", R"py(import tovask
tools = [{"name": "Away", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "DEFeatureClass", "direction": "Output", "need": "Derived"}]},
  {"name": "List", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "GPMultiValue(DEFeatureClass)", "direction": "Output", "need": "Derived"}]},
  {"name": "Rows", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "GPFeatureRecordSetLayer", "direction": "Output", "need": "Derived"}]},
  {"name": "Selected", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "DEFeatureClass", "direction": "Output", "need": "Derived"}]},
  {"name": "Every", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "DEFeatureClass", "direction": "Output", "need": "Derived"}]},
  {"name": "Short", "parameters": [
    {"name": "folder", "type": "DEFolder"},
    {"name": "cities", "type": "GPFeatureLayer", "direction": "Output", "need": "Derived"}]},
  {"name": "Given", "parameters": [
    {"name": "own", "type": "DEWorkspace"},
    {"name": "cities", "type": "GPFeatureRecordSetLayer"},
    {"name": "place", "direction": "Output", "need": "Derived"}]}]
def Given():
    cities = tovask.GetParameterAsText(1)
    tovask.env.workspace = tovask.GetParameterAsText(0)
    tovask.SetParameterAsText(2, tovask.Describe(cities).CatalogPath)
def Away():
    tovask.env.workspace = tovask.GetParameterAsText(0)
    tovask.SetParameterAsText(1, "cities")
List = Rows = Away
def Selected():
    Away()
    tovask.SelectByLocation_sample("cities", "WITHIN", "countries")
    tovask.SetParameterAsText(1, "cities")
def Every():
    Away()
    tovask.SelectByLocation_sample("cities", "INTERSECT", "cities")
    tovask.SetParameterAsText(1, "cities")
def Short():
    made = tovask.GetParameterAsText(0) + "/made"
    tovask.CopyFeatures_sample("cities", made + ".shp")
    tovask.SetParameterAsText(1, made)
)py");
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"away.pyt").c_str()));
  geoprocessor->SetEnvironment(L"workspace", Variant(sampleData("africa.gpkg").wstring().c_str()));
  const Variant workspace(own.wstring().c_str()), cities(L"cities");
  const std::string ofCaller = sampleData("africa.gpkg").string() + "/cities";
  EXPECT_EQ(run(L"Given", {workspace, cities}), ofCaller) << told;
  run(L"SelectByLocation_sample", {cities, L"WITHIN", L"countries"});
  EXPECT_EQ(run(L"Given", {workspace, cities}), ofCaller) << told;
  run(L"ClearSelection_management", {cities});
  EXPECT_EQ(run(L"Away", {workspace}), own.string() + "/cities") << told;
  EXPECT_EQ(run(L"List", {workspace}), own.string() + "/cities") << told;
  EXPECT_EQ(run(L"Rows", {workspace}), own.string() + "/cities") << told;
  EXPECT_EQ(run(L"Selected", {workspace}), own.string() + "/cities") << told;
  // The output type is data, not a layer, so a message says that all rows go on. In Every the
  // cities are selected by themselves: no row is left out, and the message has to be missing.
  EXPECT_NE(told.find("All rows of 'cities' are handed on"), told.npos) << told;
  EXPECT_EQ(run(L"Every", {workspace}), own.string() + "/cities") << told;
  EXPECT_EQ(told.find("All rows"), told.npos) << "all are selected: " << told;
  // As the script says it: others name their next output so.
  EXPECT_EQ(run(L"Short", {folder.path().wstring().c_str()}), folder.path().string() + "/made") << told;
  // Who keeps rows by their name, as a model does, means those where it runs.
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const std::wstring africa = sampleData("africa.gpkg").wstring();
  ASSERT_OK(utilities->put_CurrentWorkspace(africa.c_str()));
  // The value is made while africa.gpkg is the current workspace, yet it is used with own.gpkg
  // set. The script itself switches to africa.gpkg, so the expected path shows that the caller's
  // workspace at the time of the run decides.
  const Variant kept(query<IUnknown>(valueOf(L"GPFeatureRecordSetLayer", L"cities")).get());
  ASSERT_OK(utilities->put_CurrentWorkspace(L""));
  geoprocessor->SetEnvironment(L"workspace", workspace);
  EXPECT_EQ(run(L"Given", {africa.c_str(), kept}), own.string() + "/cities") << told;
}

TEST_F(ScriptTools, ShareWorkWithProcessesThatTheyFork) {
  // Lagos is copied before the pool is made: a forked worker starts with the memory of its parent,
  // and so has the data that was in it by then.
  write(L"share.pyt", R"(import multiprocessing, tovask
tools = [{"name": "Share", "parameters": [
    {"name": "cities", "type": "GPFeatureLayer"},
    {"name": "counts", "direction": "Output", "need": "Derived"}]}]
def count(data):
    return len(list(tovask.SearchCursor(data)))
def Share():
    tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), "in_memory/own", "name = 'Lagos'")
    with multiprocessing.get_context("fork").Pool(2) as pool:
        tovask.SetParameterAsText(1, str(pool.map(count, (tovask.GetParameterAsText(0), "in_memory/own"))))
)");
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"share.pyt").c_str()));
  // 400 cities are counted in the file, and one row, Lagos, in the copy in memory.
  EXPECT_EQ(run(L"Share", {(sampleData("africa.gpkg") / "cities").wstring().c_str()}), "[400, 1]") << told;
}

TEST_F(ScriptTools, HaveListsThatTheyMayReadTwice) {
  script(L"Lists", L"lists.py");
  geoprocessor->SetEnvironment(L"workspace", Variant(sampleData("africa.gpkg").wstring().c_str()));
  EXPECT_EQ(run(L"Lists", {}), "cities countries utmzones") << told;
}

TEST_F(ScriptTools, HaveTheSettingsOnTheModuleToo) {
  script(L"Settings", L"settings.py");
  EXPECT_EQ(run(L"Settings", {}), "7") << told;
}

TEST_F(ScriptTools, TellWhereTheyFailed) {
  write(L"bad.py", "import tovask\n\ntovask.CopyFeatures_sample('/nowhere/roads.shp', 'x')\n");
  write(L"unread.py", "x = 1\nif x\n");
  write(L"leaves.py", "import sys\nsys.exit(3)\n");
  script(L"Bad", L"bad.py"), script(L"Unread", L"unread.py"), script(L"Leaves", L"leaves.py");
  write(L"misspelt.py", "import tovask\ntovask.env.worksapce = 'x'\n");
  script(L"Gone", L"gone.py"), script(L"Misspelt", L"misspelt.py");
  EXPECT_NE(run(L"Bad", {}).find("bad.py\", line 3"), std::string::npos) << told;
  EXPECT_NE(told.find("/nowhere/roads.shp"), std::string::npos);
  EXPECT_NE(run(L"Unread", {}).find("unread.py\", line 2"), std::string::npos) << told;
  EXPECT_NE(run(L"Leaves", {}).find("ended with code 3"), std::string::npos) << told;
  // The stored tool stays the same and only its file changes, so this also needs the script to be
  // read anew in the next run.
  write(L"leaves.py", "import sys\nsys.exit('no roads today')\n");
  EXPECT_NE(run(L"Leaves", {}).find("no roads today"), std::string::npos) << told;
  // os._exit ends the process at once, without Python's cleaning up, while a progressor is set.
  write(L"leaves.py", "import os, tovask\ntovask.SetProgressor('step', 'Counting')\nos._exit(4)\n");
  const auto tracker = create<ITrackCancel>(CLSID_TrackCancel);
  EXPECT_NE(run(L"Leaves", {}, tracker.get()).find("code 4"), std::string::npos) << told;
  // The name is qualified, because the fixture's string told hides the function of that name.
  EXPECT_TRUE(qiro::told(tracker, &ITrackCancel::get_Progressor)) << "the next tool has no progress bar";
  EXPECT_NE(run(L"Gone", {}).find("gone.py"), std::string::npos) << told;
  // A plain Python object would take the misspelt name as a new attribute and say nothing; here
  // the assignment has to fail.
  EXPECT_NE(run(L"Misspelt", {}).find("no setting 'worksapce'"), std::string::npos) << told;
}

// The caller waits for the tool, which must not wait for the rows that he holds.
TEST_F(ScriptTools, WriteWhereTheirCallerHoldsRows) {
  const auto workspaces = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(workspaces->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  script(L"Step", L"step.py"), script(L"Caller", L"caller.py");
  const std::wstring countries = sampleData("africa.gpkg").wstring() + L"/countries";
  EXPECT_EQ(run(L"Caller", {countries.c_str()}), "{'changed'} 57 3") << told;
}

TEST_F(ScriptTools, KeepTheirScriptInTheToolbox) {
  const auto tool = toolOf(L"Inner");
  // The tool holds its script as text instead of naming a file. A spawned worker is a new
  // interpreter that loads the main module again to find loud(), so the script must be loadable
  // there too; the check of __name__ keeps the worker from making a pool itself.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      L"import multiprocessing, tovask\n"
      L"def loud(word):\n"
      L"    return word + '!'\n"
      L"if __name__ == '__main__':\n"
      L"    with multiprocessing.get_context('spawn').Pool(1) as pool:\n"
      L"        tovask.SetParameterAsText(2, pool.apply(loud, (tovask.GetParameterAsText(0),)))\n"));
  ASSERT_OK(tool->Store());
  EXPECT_EQ(run(L"Inner", {L"Hello"}), "Hello!");
}

// Also with workers that wait for more to do, who would wait for ever.
TEST_F(ScriptTools, EndWhenTheyAreCancelled) {
  write(L"slow.py",
        "import os, time, tovask\n"
        "from concurrent.futures import ProcessPoolExecutor\n"
        "with ProcessPoolExecutor(1) as pool:\n"
        "    with open(os.path.dirname(__file__) + '/worker', 'w') as file:\n"
        "        file.write(str(pool.submit(os.getpid).result()))\n"
        "    time.sleep(600)\n");
  script(L"Slow", L"slow.py");
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  int worker = 0;
  std::thread user([&] {
    // Tries until a number can be read, since the file may be missing or still empty; the cancel
    // then meets a script whose worker exists. The main thread uses the number only after join().
    while (!(std::ifstream(folder.path() / "worker") >> worker))
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    cancel->Cancel();
  });
  EXPECT_EQ(run(L"Slow", {}, cancel.get()), "cancelled");
  user.join();
  std::string state;  // of a process that has ended, and that nobody has asked for yet
  // Waits up to 100 times 50 ms, five seconds, for the end of the worker.
  for (int i = 0; i < 100 && state != "Z" && std::filesystem::exists("/proc/" + std::to_string(worker));
       ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // The third field of this file is the state: from "4242 (python3) S" the three reads leave
    // "S".
    std::ifstream("/proc/" + std::to_string(worker) + "/stat") >> state >> state >> state;
  }
  EXPECT_TRUE(state == "Z" || !std::filesystem::exists("/proc/" + std::to_string(worker))) << state;
}

// What their steps have done is there.
TEST_F(ScriptTools, SayWhatStaysWhenTheyAreCancelled) {
  // The file "appended" is made after both ways of writing, by a tool and by a cursor, so a cancel
  // that waits for it comes when both have written.
  write(L"slow.py",
        "import os, time, tovask\n"
        "os.chdir(os.path.dirname(__file__))\n"
        "tovask.Append_sample('africa.gpkg/cities', 'towns.shp')\n"
        "rows = tovask.InsertCursor('towns.shp')\n"
        "rows.InsertRow(rows.NewRow())\n"
        "open('appended', 'w').close()\n"
        "time.sleep(600)\n");
  script(L"Slow", L"slow.py");
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  values->Add(Variant(folder.file(L"africa.gpkg/cities").c_str()));
  values->Add(Variant(folder.file(L"towns.shp").c_str()));
  // The shapefile must be there before the script starts, which appends to it.
  ASSERT_OK(geoprocessor->Execute(L"CopyFeatures_sample", values.get(), nullptr, nullptr));
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  std::thread user([&] {
    while (!std::filesystem::exists(folder.path() / "appended"))
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    cancel->Cancel();
  });
  EXPECT_EQ(run(L"Slow", {}, cancel.get()), "cancelled");
  user.join();
  // The run returned just "cancelled"; what it has to say about the rows is found in the messages.
  EXPECT_NE(told.find("wrote rows: those that it has written stay."), std::string::npos) << told;
  EXPECT_NE(told.find("What has been changed in 'towns.shp' stays."), std::string::npos) << told;
}

// Those that have a program of their own take a while before they ask for anything.
TEST_F(ScriptTools, EndWithWorkersThatAreStillStarting) {
  // Spawned workers load the script again, so the check of __name__ keeps them from making pools.
  // The file "begun" appears as soon as the pool object exists, when its workers may still be
  // starting.
  write(L"slow.py",
        "import multiprocessing, os, sys, time\n"
        "if __name__ == '__main__':\n"
        "    import tovask\n"
        "    with multiprocessing.get_context(tovask.GetParameterAsText(0)).Pool(4) as pool:\n"
        "        open(os.path.dirname(__file__) + '/begun', 'w').close()\n"
        "        pool.map(time.sleep, [600] * 4)\n");
  script(L"Slow", L"slow.py");
  // A variable in the environment is inherited by children and their children, so a process can be
  // found by it even when its parent has gone.
  const std::string mark = "TEST_FOLDER=" + folder.path().string(), begun = folder.path().string() + "/begun";
  for (const wchar_t* const kind : {L"spawn", L"forkserver", L"fork"}) {
    const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
    // Left from the round before, the file would let the cancel come before the script has begun.
    std::filesystem::remove(begun);
    ::setenv("TEST_FOLDER", folder.path().c_str(), 1);
    std::thread user([&] {
      while (!std::filesystem::exists(begun)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      cancel->Cancel();
    });
    EXPECT_EQ(run(L"Slow", {kind}, cancel.get()), "cancelled") << told;
    user.join();
    ::unsetenv("TEST_FOLDER");
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    // Looks for processes that still carry the mark: -z splits environ at its zero bytes, -x
    // compares whole entries, -l gives the file names, and -s is silent about files that cannot be
    // read. The variable is unset before this, or else grep would inherit it and find itself.
    EXPECT_EQ(answerOf("grep -slzxF '" + mark + "' /proc/[0-9]*/environ"), "") << narrow(kind);
  }
}

TEST_F(ScriptTools, NeedPythonAndSayIt) {
  script(L"Find", L"find.py");
  const std::string path = std::getenv("PATH");
  // Only the test's folder is searched now, and no python3 lies in it.
  setenv("PATH", folder.path().c_str(), 1);
  // EXPECT and not ASSERT: the test must reach the line that puts PATH back.
  EXPECT_NE(run(L"Find", {}).find("needs python3"), std::string::npos);
  setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace qiro::test
