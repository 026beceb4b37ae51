// What the script of a service's tool reaches by the words of a client: a table "secret" lies beside the one that is
// offered, in the current workspace, and the toolbox in a folder of its own.
#include <fstream>

#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/gp/tooledit.h"
#include "tests/server/service.h"

namespace qiro {
namespace {

using namespace test;

// Runs a Python script tool on real tables and reads back one answer per question: a value, or
// "no" where the question raised an exception. SetUp makes both tables, sets the workspace and
// creates the toolbox; told() then writes the script, stores the tool, loads the toolbox file and
// runs it. The client's text enters as the first parameter and is split into lines, so a question
// that uses lines[i] tries the client's words, while text written in the question is the tool's
// own. Answers are compared in the order of the questions.
constexpr int kOffered = 3, kSecret = 7;  // rows

class ClientScripts : public ServiceTest {
 protected:
  void SetUp() override {
    ServiceTest::SetUp();
    createPoints(L"offered", kOffered), createPoints(L"secret", kSecret);
    std::filesystem::create_directory(folder.path() / "town");
    setWorkspace(path());
    ComPtr<IWorkspace> place;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.file(L"town").c_str(), 0, place.out()));
    // "Town" gives the file Town.tbx that told() loads, and "town" is the ending under which the
    // tool is run as Tell_town.
    ASSERT_OK(query<IToolboxWorkspace>(place)->CreateToolbox(L"Town", L"town", toolbox.out()));
  }
  void TearDown() override {
    // The setting is emptied before the base is torn down, the reverse of the order in SetUp.
    setWorkspace(L"");
    ServiceTest::TearDown();
  }
  void setWorkspace(const std::wstring& place) {
    ComPtr<IGPEnvironmentManager> environments;
    ComPtr<IGPEnvironment> setting;
    geoprocessor->get_EnvironmentManager(environments.out());
    environments->FindEnvironment(L"workspace", setting.out());
    environments->SetEnvironmentValue(setting.get(), Variant(place.c_str()));
  }
  // What the script tells for each of its questions, given a client's lines, the offered layer, and a layer file of his
  // that leads to "secret".
  std::string told(const std::vector<std::string>& questions, const std::wstring& lines) {
    const auto offered = test::valueOf(L"GPFeatureLayer", path(L"offered").c_str());
    const auto values = create<IGPValues>(CLSID_GPValues);
    const auto shown = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IFeatureClass> secret;
    ComPtr<IGPTool> tool;
    ComPtr<IGPValues> results;
    ComPtr<IGPValue> file, value;
    features->OpenFeatureClass(L"secret", secret.out()), shown->putref_FeatureClass(secret.get());
    EXPECT_OK(saveLayerFile(query<ILayer>(shown).get(), folder.file(L"client/mine.lyr").c_str()));
    inputs({L"DEFile"}, {folder.file(L"client/mine.lyr")})->get_Element(0, file.out());
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Tell", L"", L"", L"", nullptr, tool.out()));
    // The order binds three places: the script reads parameters 0 to 2 and writes 3, and the
    // values for the run are added in the same order. The last is a derived output, so the run
    // gets three values and the answer comes back as the first result.
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"lines", L"GPString", nullptr),
                               parameterOf(L"layer", L"GPFeatureLayer", offered),
                               parameterOf(L"file", L"DEFile", nullptr),
                               parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                           qiroGPParameterDirectionOutput)})
            .get()));
    std::ofstream script(folder.path() / "town" / "tell.py");
    // The workspace path is written in as a literal and so belongs to the tool's words. ask()
    // takes a lambda so that the question is evaluated inside the try. Any exception gives "no",
    // even one from a misspelled name, so a new question that should be refused needs a check that
    // it works on an allowed table.
    script << "import tovask\nplace = '" << narrow(path()) << "'\nanswers = []\n"
           << "lines = tovask.GetParameterAsText(0).split('\\n')\n"
           << "layer, file = tovask.GetParameterAsText(1), tovask.GetParameterAsText(2)\n"
           << "def count(*query): return len(list(tovask.SearchCursor(*query)))\n"
           << "def ask(question):\n  try: answers.append(str(question()))\n"
           << "  except Exception as e: answers.append('no')\n";
    for (const std::string& question : questions) script << "ask(lambda: " << question << ")\n";
    script << "tovask.SetParameterAsText(3, ' '.join(answers))\n";
    // Without this the stream would stay open to the end of the method, and the run could read a
    // script whose tail is still buffered.
    script.close();
    EXPECT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"town/tell.py").c_str()));
    // Store follows the parameters and the file name and precedes AddToolboxFile, which loads the
    // toolbox from its file.
    EXPECT_OK(tool->Store());
    EXPECT_OK(geoprocessor->AddToolboxFile(folder.file(L"town/Town.tbx").c_str()));
    for (const auto& each : {test::valueOf(L"GPString", lines.c_str()), offered, file})
      values->Add(each.get());
    EXPECT_OK(run(L"Tell_town", values, nullptr, results)) << pendingError();
    if (results) results->get_Element(0, value.out());
    return value ? narrow(test::textOf(value).view()) : "nothing";
  }

  ComPtr<IGPToolbox> toolbox;
};

TEST_F(ClientScripts, OpenByHisWordsOnlyWhatIsOffered) {
  const std::wstring lines = path(L"secret") + L"\nsecret\na; Secret\n" + path(L"offered") +
                             L"\nNUM < (SELECT MAX(NUM) FROM secret)\nNUM > 0\nmine.gdb";
  EXPECT_EQ(told({"count(lines[0])", "count(lines[1])", "count(place + '/' + lines[2].split(';')[1].strip())",
                  "tovask.Describe(lines[0]).Name", "len(tovask.ListFields(lines[0]))",
                  "count(layer, lines[4])", "count(file)", "len(tovask.ListFields(file))"},
                 lines),
            "no no no no no no no no");
  // Opened directly, the table has its seven rows, so the refusals above do not come from a
  // missing or empty table.
  ComPtr<IFeatureClass> secret;
  ASSERT_OK(features->OpenFeatureClass(L"secret", secret.out()));
  EXPECT_EQ(count(query<ITable>(secret).get()), kSecret);
}

TEST_F(ClientScripts, OpenWhatIsOfferedWhatTheyMakeAndWhatTheyNameThemselves) {
  const std::string folderOfTest = "'" + folder.path().string() + "'";
  // The path to "secret" is the script's literal, so it opens with 7 rows although lines[3] is the
  // same word. The last question is a tuple, evaluated left to right: the geodatabase exists
  // before Describe looks for it, and [1] keeps only the name.
  EXPECT_EQ(told({"count(layer)", "count(layer, lines[1])", "count(lines[0])", "count(place + '/secret')",
                  "(tovask.CreateFileGDB_management(" + folderOfTest + ", lines[2]), tovask.Describe(" +
                      folderOfTest + " + '/' + lines[2]).Name)[1]"},
                 path(L"offered") + L"\nNUM > 0\nmine.gdb\nsecret"),
            "3 2 3 7 mine.gdb");
}

// What a client says costs little for each row; what the tool says itself may cost what it likes.
TEST_F(ClientScripts, HaveLimitsOnlyForConditionsOfClients) {
  // Each hex doubles the length of its text. With the eight added below there are nine, so a
  // one-digit NUM grows to 2^9 = 512 characters.
  std::wstring grown = L"hex(NUM)";
  for (int i = 0; i < 8; ++i) grown = L"hex(" + grown + L")";
  const std::wstring lines = L"NUM LIKE '1%' OR NUM > 0\nNUM GLOB '*' || NUM\nlength(" + grown +
                             L") > 0\n' OR length(" + grown + L") > 0 OR '' = '\n" +
                             std::wstring(1500, L'a') + L"\nNUM";
  EXPECT_EQ(told({"count(layer, \"NUM GLOB NUM || '*'\")",
                  "count(layer, \"NUM GLOB NUM || '*' AND (\" + lines[0] + ')')",
                  "count(layer, lines[5] + \" GLOB NUM || '*'\")",
                  "count(layer, \"length(trim(NUM || 'a', NUM)) > 0\")",
                  "count(layer, ' OR '.join('NUM + 0 = %d' % i for i in range(1500)))",
                  "count(layer, lines[1])", "count(layer, 'NUM = 0 AND ' + lines[1])",
                  "count(layer, lines[2])", "count(layer, \"NUM = '\" + lines[3] + \"'\")",
                  "count(layer, \"NUM LIKE '%\" + lines[4] + \"%'\")"},
                 lines),
            "3 2 3 3 3 no no no no no");
}

}  // namespace
}  // namespace qiro
