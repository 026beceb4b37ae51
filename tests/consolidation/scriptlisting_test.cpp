// What tools and their scripts use, told without copying or running anything.
#include <fstream>

#include "platform/gp/registereddatabases.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/consolidation/packagingcheck.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Asks ConsolidateProjectClass, without running anything, which data, modules and toolboxes the
// scripts of tools name, and checks the answers as one line of text. A test writes the modules a
// script needs, makes a script tool with toolWith, calls a Parse method and compares what told
// joins from the answered list. The modules have to be in the folder before the Parse call, since
// they are looked up beside run.py. The last test leaves the lists and asks which tools may be
// packaged, with a registry of its own behind the class id.
class ScriptListing : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"roads", 2);
    copyData("shapefiles/russian", folder.path());
  }
  // A script tool in "Tools.tbx", with the script beside it.
  ComPtr<IGPTool> toolWith(const std::string& script, const wchar_t* toolbox = L"Tools",
                           const wchar_t* name = L"Run") {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> made;
    ComPtr<IGPTool> tool;
    // Each tool of a test gets the same run.py, so a later call also replaces the script of tools
    // made before it.
    write("run.py", script);
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    EXPECT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(toolbox, L"t", made.out()));
    EXPECT_OK(made->CreateTool(qiroGPToolKindScript, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"run.py").c_str()));
    return tool;
  }
  void write(const std::string& name, const std::string& text) {
    std::ofstream(folder.path() / name) << text;
  }

  // Texts in one line, without the folder; outputs have a "!".
  std::string told(const ComPtr<IStringArray>& texts, const BitSet& outputs = {}) const {
    std::string all;
    std::int32_t count = 0;
    const std::string here = folder.path().string() + "/";
    // A null list leaves the count at 0 and gives an empty text, so a test can compare it without
    // asking first.
    if (texts) texts->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      BString text;
      texts->get_Element(i, text.out());
      std::string plain = toUtf8(text.view());
      // Shortens a path in the test's folder to "city.gdb/roads"; texts such as
      // "%scratchGDB%/copy" don't start with the folder and stay whole.
      if (plain.starts_with(here)) plain = plain.substr(here.size());
      // Bit i of outputs belongs to text i, so the set has to come from the same call as the list.
      all += (i ? " | " : "") + plain + (outputs.Test(i) ? "!" : "");
    }
    return all;
  }

  ConsolidateProjectClass package;
};

// A pattern, not yet a script: "%s" is filled with the folder and "%%" becomes "%" before it is
// written. The later calls repeat "roads" and "copy" on purpose, with input and output swapped.
const std::string kScript = R"(import tovask, other
tovask.AddToolbox("Tools.tbx")
tovask.env.workspace = "%s/city.gdb"
roads = "roads"
tovask.CopyFeatures_sample(roads, "copy", "NUM > 1")
tovask.CopyFeatures_sample("russian.shp", "%%scratchGDB%%/x")
tovask.CopyFeatures_sample("copy", "roads")
print("plain")
)";

TEST_F(ScriptListing, TellsTheDataOfToolCallsAndOfTheRest) {
  std::string script = kScript;
  // find stops at the first "%s", the one of the workspace line. "%%scratchGDB%%" holds the same
  // two characters further down, so the workspace line has to stay above it.
  script.replace(script.find("%s"), 2, folder.path().string());
  while (script.find("%%") != std::string::npos) script.replace(script.find("%%"), 2, "%");
  // They import each other: each is read once.
  write("other.py",
        "import run, tovask\ntovask.CopyFeatures_sample('russian.shp', '/far/away.shp')\n"
        "tovask.CopyFeatures_sample('russian.shp', '%scratchWorkspace%/own')\n");
  const auto tool = toolWith(script);
  ComPtr<IStringArray> texts;
  BitSet outputs;
  ASSERT_OK(package.ParseProjectData(tool.get(), true, texts.out(), outputs));
  // "roads" is looked up in the workspace and "copy" would be written there, so it leads to the
  // scratch geodatabase; '/far/away.shp' is a file and goes to the scratch folder. Each text comes
  // once, as it was first used: the last call writes "roads", but it stays an input without "!".
  // The where clause and the path already in %scratchGDB% are not told.
  EXPECT_EQ(
      told(texts, outputs),
      "city.gdb/roads | %scratchGDB%/copy! | russian.shp | %scratchFolder%/away.shp! | %scratchGDB%/own!");
  // With false come the texts outside tool calls: "plain" from print, but not the data again, nor
  // the toolbox.
  ASSERT_OK(package.ParseProjectData(tool.get(), false, texts.out(), outputs));
  EXPECT_EQ(told(texts, outputs), "plain");
  ASSERT_OK(package.ParsePythonImportData(tool.get(), texts.out()));
  // tovask has no file in the folder, and run.py, which other.py imports, is the tool's own
  // script; neither is told.
  EXPECT_EQ(told(texts), "other.py");
  ASSERT_OK(package.ParseToolboxData(tool.get(), texts.out()));
  EXPECT_EQ(told(texts), "Tools.tbx");
}

// As often as the script says them.
TEST_F(ScriptListing, TellsImportsOfEachStatement) {
  std::filesystem::create_directory(folder.path() / "town");
  // Empty files are enough, because only the place of a module is asked for, not what it holds.
  for (const char* const file : {"other.py", "town/__init__.py", "town/wells.py", "town/lots.py"})
    write(file, "");
  const auto tool = toolWith("import other\nfrom town import wells, lots\ndef late(): import other\n");
  ComPtr<IStringArray> texts;
  ASSERT_OK(package.ParsePythonImportData(tool.get(), texts.out()));
  // The package's __init__.py comes before the modules taken from it, and the import within the
  // function counts too, which gives other.py a second time.
  EXPECT_EQ(told(texts), "other.py | town/__init__.py | town/wells.py | town/lots.py | other.py");
}

// Also beside one that passes on names of a compiled module.
TEST_F(ScriptListing, TellsDataThatModulesName) {
  std::filesystem::create_directory(folder.path() / "town");
  write("town/__init__.py", "from town.core import VERSION\n");
  // town._fast has no file here, so the chain from town.VERSION over town.core ends without a
  // value.
  write("town/core.py", "from town._fast import VERSION\n");
  write("places.py", "DATA = 'russian.shp'\n");
  const auto tool =
      toolWith("import town, tovask\nfrom places import *\ntovask.CopyFeatures_sample(DATA, town.VERSION)\n");
  ComPtr<IStringArray> texts;
  BitSet outputs;
  ASSERT_OK(package.ParseProjectData(tool.get(), true, texts.out(), outputs));
  // DATA gets its value through the star import. The second argument stays unknown and adds no
  // text, but doesn't spoil the first.
  EXPECT_EQ(told(texts, outputs), "russian.shp");
}

TEST_F(ScriptListing, SaysWhereEachStands) {
  const auto tool =
      toolWith("import tovask\ntovask.CopyFeatures_sample('russian.shp',\n  '/far/away.shp')\n");
  ComPtr<IArray> findings;
  const auto records = create<IArray>(CLSID_Array);
  // Only the findings are asked for; they are the input of the next call, which turns them into
  // records with line, value and script.
  ASSERT_OK(
      query<IGPScriptTool>(tool)->ParseScript(nullptr, VARIANT_FALSE, nullptr, findings.out(), nullptr));
  ASSERT_OK(package.ParseProjectDataFromArrayEx(tool.get(), folder.file(L"run.py").c_str(), findings.get(),
                                                true, records.get()));
  // Stops the test here if there are fewer, because the second record is fetched next.
  ASSERT_EQ(countOf(records.get()), 2);
  Variant line, path, script;
  const auto second = elementAt<IPropertySet>(records.get(), 1);
  second->GetProperty(L"SOURCE_LINENO", line.out()), second->GetProperty(L"DATA_VALUE", path.out());
  second->GetProperty(L"SOURCE_SCRIPT", script.out());
  EXPECT_EQ(line.integer(), 3);
  EXPECT_EQ(path.text(), L"%scratchFolder%/away.shp");
  EXPECT_EQ(script.text().str(), folder.file(L"run.py"));
}

TEST_F(ScriptListing, AnswersForToolsWithoutAScriptThatCanBeRead) {
  ComPtr<IStringArray> texts;
  BitSet outputs;
  // "if x" lacks its colon, so the script can't be parsed. That is answered with S_FALSE and no
  // list rather than with an error; a null tool below is an error.
  EXPECT_EQ(package.ParseProjectData(toolWith("if x\n").get(), true, texts.out(), outputs), S_FALSE);
  EXPECT_FALSE(texts);
  EXPECT_EQ(package.ParseProjectData(nullptr, true, texts.out(), outputs), E_POINTER);
  // What checks its parameters uses data, too; its imports are not the tool's.
  const auto checked = toolWith("if x\n", L"Checked");
  ASSERT_OK(query<IGPScriptTool>(checked)->put_ValidationScript(
      L"import tovask, other\ntovask.CopyFeatures_sample('russian.shp', 'x')\n"));
  // The module is there to be found, so the S_FALSE for imports below comes from where the import
  // stands and not from a missing file.
  write("other.py", "");
  EXPECT_EQ(package.ParseProjectData(checked.get(), true, texts.out(), outputs), S_OK);
  // No workspace is set here, so the output "x" leads to the scratch folder; "copy" in the first
  // test, with a geodatabase as workspace, led to the scratch geodatabase.
  EXPECT_EQ(told(texts, outputs), "russian.shp | %scratchFolder%/x!");
  EXPECT_EQ(package.ParsePythonImportData(checked.get(), texts.out()), S_FALSE);
}

// Tools for administrators are played: none is installed.
TEST_F(ScriptListing, ToolsForAdministratorsNeedDatabasesOfTheServer) {
  // Answers as an available registry in which no data is registered; only the number of databases
  // can be changed by the test.
  struct Registry final : Object<IDataStoreRegistry, IRegisteredDatabases> {
    HRESULT get_IsAvailable(VARIANT_BOOL* answer) override { return answerBool(true, answer); }
    HRESULT IsRegistered(IName*, VARIANT_BOOL* answer) override { return answerBool(false, answer); }
    HRESULT LookUp(IName*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT LookUpFolder(const wchar_t*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT get_Count(std::int32_t* databases) override { return answerValue(count(), databases); }
    // The code under test makes its own object by class id, so the number is shared by all
    // objects. It sits in a function because a local class can't have static data members.
    static int& count() {
      static int databases = 0;
      return databases;
    }
  };
  using GeoprocessingUtil::CanPackagePLDBasedTool;
  const auto registration = registerClass<Registry>(CLSID_DataStoreRegistry, L"test.Registry");
  const auto tool = toolWith("import tovask\n", L"Data Management Tools", L"compress");
  const auto values = arrayOf<IGPValue>({valueOf(L"DEFeatureClass", folder.file(L"russian.shp").c_str())});
  // Starts as true, so that the false expected below must have been written by the call.
  bool found = true;
  EXPECT_FALSE(CanPackagePLDBasedTool(tool.get(), 0, 0, nullptr, nullptr, found))
      << "no database is registered";
  EXPECT_FALSE(found);
  // Without a database, 1 as the second argument lets the tool pass, and 1 as the third as well
  // takes that back.
  EXPECT_TRUE(CanPackagePLDBasedTool(tool.get(), 1, 0, nullptr, nullptr, found));
  EXPECT_FALSE(CanPackagePLDBasedTool(tool.get(), 1, 1, nullptr, nullptr, found));
  Registry::count() = 1;
  EXPECT_TRUE(CanPackagePLDBasedTool(tool.get(), 0, 0, nullptr, nullptr, found));
  // IsRegistered answers false for everything, so a shapefile would fail here if it were looked up
  // like data of a database.
  EXPECT_TRUE(CanPackagePLDBasedTool(tool.get(), 0, 0, values.get(), nullptr, found))
      << "a file is in no database";

  // The same tool name in another toolbox passes: the toolbox counts, not the name alone.
  EXPECT_TRUE(
      CanPackagePLDBasedTool(toolWith("", L"Other Tools", L"Compress").get(), 0, 1, nullptr, nullptr, found));
}

}  // namespace
}  // namespace qiro::test
