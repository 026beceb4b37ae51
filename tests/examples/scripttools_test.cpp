// Script tools: Python does their work, in a process of its own that has the tools and settings of this one.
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
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

struct ScriptTools : ::testing::Test {
  void SetUp() override {
    ComPtr<IWorkspace> workspace;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()));
    ASSERT_OK(query<IToolboxWorkspace>(workspace)->CreateToolbox(L"Town", L"town", toolbox.out()));
    ASSERT_OK(geoprocessor->put_OverwriteOutput(VARIANT_TRUE));
  }
  void write(const wchar_t* name, const char* text) {
    std::ofstream(toSystemPath(folder.file(name))) << text;
  }
  // With two inputs and one derived text.
  ComPtr<IGPTool> toolOf(const wchar_t* name) {
    constexpr auto output = qiroGPParameterDirectionOutput;
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindScript, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>(
            {parameterOf(L"data", L"GPString", nullptr, qiroGPParameterTypeOptional),
             parameterOf(L"where", L"GPString", nullptr, qiroGPParameterTypeOptional),
             parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived, output)})
            .get()));
    return tool;
  }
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
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    told = toUtf8(words.view());
    return hr == E_ABORT ? "cancelled" : FAILED(hr) ? told : toUtf8(value.text().view());
  }

  TemporaryFolder folder;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  std::string told;
};

TEST_F(ScriptTools, RunToolsAndHandOnWhatTheyFind) {
  write(L"parts.py", "def target(package): return package + '/found.shp'\n");
  write(L"find.py",
        "import tovask, parts\n"
        "target = parts.target(tovask.env.packageWorkspace)\n"
        "tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), target, tovask.GetParameterAsText(1))\n"
        "rows = [row.NAME for row in tovask.SearchCursor(target, '', '', '', 'NAME A')]\n"
        "tovask.AddMessage('%d rows' % len(rows))\n"
        "tovask.SetParameterAsText(tovask.ParameterCount - 1, rows[0] + ' \\u00e4')\n");
  script(L"Find", L"find.py");
  geoprocessor->SetEnvironment(L"workspace", Variant(sampleData("africa.gpkg").wstring().c_str()));
  EXPECT_EQ(run(L"Find", {L"countries", L"landlocked = 1"}), "Botswana \xC3\xA4");
  EXPECT_NE(told.find("16 rows"), std::string::npos) << told;
}

class SetVariable {
 public:
  SetVariable(const char* name, const std::string& value) : name_(name) {
    if (const char* const old = std::getenv(name)) old_ = old;
    ::setenv(name, value.c_str(), 1);
  }
  ~SetVariable() { old_ ? ::setenv(name_, old_->c_str(), 1) : ::unsetenv(name_); }

 private:
  const char* const name_;
  std::optional<std::string> old_;
};

// Any user may write there, and knows the numbers of all processes.
TEST_F(ScriptTools, StartWhateverOthersHavePutIntoTheTemporaryFolder) {
  write(L"where.py",
        "import tovask, os\n"
        "place = os.stat(os.path.dirname(os.environ['GP_PIPE_NAME']))\n"
        "tovask.SetParameterAsText(2, oct(place.st_mode & 0o777))\n");
  script(L"Where", L"where.py");
  const TemporaryFolder shared;
  const std::filesystem::path own = shared.path() / ("qiro-" + std::to_string(::geteuid()));
  const SetVariable temporary("TMPDIR", shared.path()), runtime("XDG_RUNTIME_DIR", "");
  for (int i = 1; i < 100; ++i)
    std::ofstream(shared.path() / ("qiro-scripttool" + std::to_string(::getpid()) + "_" + std::to_string(i)));
  EXPECT_EQ(run(L"Where", {}), "0o700");
  std::filesystem::remove_all(own);
  std::ofstream{own};
  EXPECT_EQ(run(L"Where", {}), "0o700");
}

TEST_F(ScriptTools, HaveTheDatesOfAllCenturies) {
  write(L"date.py",
        "import tovask, datetime\n"
        "from tovask import _calls\n"
        "date = datetime.datetime(1850, 1, 2, 18)\n"
        "assert _calls._date_of(_calls._number_of(date)) == date\n"
        "tovask.SetParameterAsText(2, date)\n");
  script(L"Date", L"date.py");
  EXPECT_EQ(run(L"Date", {}), "1850-01-02 18:00:00");
}

TEST_F(ScriptTools, HandOnPythonsValues) {
  write(L"tell.py",
        "import tovask\n"
        "tovask.SetParameterAsText(2, tovask.GetParameterAsText(0) + '|' + tovask.GetParameterAsText(1))\n");
  write(L"ask.py",
        "import tovask\n"
        "tovask.AddToolbox(tovask.env.packageWorkspace + '/Town.tbx')\n"
        "given = (['a;b', \"it's\"], None), ([['a b', 1], [None, 2]], True)\n"
        "told = [tovask.Tell_town(*values).GetOutput(0) for values in given]\n"
        "told.append(tovask.Tell_town(where='there', data=1).GetOutput(0))\n"
        "for names in {'where': 2, 'data': 1}, {'told': 1}:\n"
        "    try: tovask.Tell_town(1, **names)\n"
        "    except TypeError as refused: assert 'takes data, where: ' in str(refused), refused\n"
        "    else: assert False, names\n"
        "tovask.SetParameterAsText(2, ' and '.join(told))\n");
  script(L"Tell", L"tell.py"), script(L"Ask", L"ask.py");
  EXPECT_EQ(run(L"Ask", {}), "'a;b';'it''s'| and 'a b' 1;'' 2|True and 1|there") << told;
}

// Also those that other engines do not have: numbers of any size, bytes, None and dates of a time zone.
TEST_F(ScriptTools, WritePythonsValuesIntoRows) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  askSqlite(toSystemPath(folder.file(L"africa.gpkg")),
            "alter table countries add raw blob; alter table countries add day datetime; alter table "
            "countries add number integer");
  write(L"values.py",
        "import tovask, datetime\n"
        "data = tovask.env.packageWorkspace + '/africa.gpkg/countries'\n"
        "east = datetime.timezone(datetime.timedelta(hours=2))\n"
        "class Seven: dtype, tolist = type('', (), {'kind': 'i'}), lambda self: 7\n"  // like numpy
        "def kept(field, value):\n"
        "    rows = tovask.UpdateCursor(data)\n"
        "    row = rows.Next()\n"
        "    try: row.SetValue(field, value)\n"
        "    except tovask.ExecuteError: return 'refused'\n"
        "    rows.UpdateRow(row)\n"
        "    rows.release()\n"
        "    return next(iter(tovask.SearchCursor(data))).GetValue(field)\n"
        "for field, value, expected in (\n"
        "    ('name', 2**70, str(2**70)), ('area_km2', 2**63, 2.0**63), ('landlocked', 2**64, 'refused'),\n"
        "    ('name', None, None), ('name', True, 'True'), ('area_km2', True, 1), ('raw', b'\\0\\xff', "
        "b'\\0\\xff'),\n"
        "    ('name', b'ab', 'refused'), ('number', str(2**53 + 1), 2**53 + 1), ('number', Seven(), 7),\n"
        "    ('day', datetime.datetime(2024, 5, 1, 1, tzinfo=east), datetime.datetime(2024, 4, 30, 23))):\n"
        "    found = kept(field, value)\n"
        "    assert found == expected, (field, value, found)\n"
        "tovask.SetParameterAsText(2, True)\n");
  script(L"Values", L"values.py");
  EXPECT_EQ(run(L"Values", {}), "True") << told;
}

TEST_F(ScriptTools, GiveTablesToToolsInPython) {
  write(L"garden.pyt",
        "import tovask\n"
        "toolbox = {'alias': 'garden'}\n"
        "tools = [{'name': 'Plant', 'parameters': [\n"
        "    {'name': 'plants', 'type': 'GPValueTable(GPString,GPLong)'},\n"
        "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'}]}]\n"
        "def Plant(): tovask.SetParameterAsText(1, tovask.GetParameterAsText(0))\n");
  write(L"plants.py",
        "import tovask\n"
        "tovask.AddToolbox(tovask.env.packageWorkspace + '/garden.pyt')\n"
        "said = str(tovask.Plant_garden([['old oak', 1], ['rose', 3]]))\n"
        "assert said == str(tovask.Plant_garden(said)), said\n"
        "try: tovask.Plant_garden([['rose', 'many']])\n"
        "except tovask.ExecuteError: tovask.SetParameterAsText(2, said)\n");
  script(L"Plants", L"plants.py");
  EXPECT_EQ(run(L"Plants", {}), "'old oak' 1;rose 3") << told;
}

// Names may hold what separates them in a text.
TEST_F(ScriptTools, WalkThroughListsAndTables) {
  write(
      L"garden.pyt",
      "import tovask\n"
      "toolbox = {'alias': 'garden'}\n"
      "tools = [{'name': 'Plant', 'parameters': [\n"
      "    {'name': 'beds', 'type': 'GPMultiValue(GPString)'},\n"
      "    {'name': 'plants', 'type': 'GPValueTable(GPString,GPLong)'},\n"
      "    {'name': 'where', 'need': 'Optional'},\n"
      "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'}]}]\n"
      "def Plant(): tovask.SetParameterAsText(3, repr([tovask.GetParameterValues(i) for i in range(3)]))\n");
  write(L"plants.py",
        "import tovask\n"
        "tovask.AddToolbox(tovask.env.packageWorkspace + '/garden.pyt')\n"
        "beds, plants = [\"John's bed; old\", 'north'], [['old oak', 1], [None, 3]]\n"
        "tovask.SetParameterAsText(2, tovask.Plant_garden(beds, plants, 'a b').GetOutput(0))\n"
        "assert str(tovask.Plant_garden('a', 'b 1')) == \"[['a'], [['b', '1']], []]\"\n");
  script(L"Plants", L"plants.py");
  EXPECT_EQ(run(L"Plants", {}), "[[\"John's bed; old\", 'north'], [['old oak', '1'], ['', '3']], ['a b']]")
      << told;
}

// Whatever a newcomer gets wrong, he is told what it was. Shapes are called "Shape" in all data.
TEST_F(ScriptTools, AreToldWhatIsWrong) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  write(L"wrong.pyt",
        "toolbox = {'alias': 'wrong'}\ntools = [{'name': 'A', 'parameters': [{'name': 'b', 'ned': 'c'}]}]\n");
  write(L"toolless.pyt", "toolbox = {'alias': 'toolless'}\n");
  write(L"idle.pyt", "tools = [{'name': 'Dig'}]\ndef dig(): pass\n");
  write(L"greedy.pyt", "tools = [{'name': 'Dig'}]\ndef Dig(where): pass\n");
  write(L"single.pyt", "tools = {'name': 'Dig'}\ndef Dig(): pass\n");
  write(L"twins.pyt",
        "tools = [{'name': 'Dig', 'parameters': [{'name': 'a'}, {'name': 'A'}]}]\ndef Dig(): pass\n");
  write(L"misspelt.pyt", "toolbox = {'alais': 'garden'}\ntools = []\n");
  write(L"computed.pyt", "tools = []\ntoolbox = {'alias': 'gar' + 'den'}\n");
  write(L"busy.pyt", "from os import *\ntools = [{'name': 'Dig'}]\n");
  write(
      L"columnless.pyt",
      "tools = [{'name': 'Dig', 'parameters': [{'name': 'a', 'type': 'GPValueTable'}]}]\ndef Dig(): pass\n");
  write(L"errors.py",
        "import tovask\n"
        "def refused(words, call, *arguments):\n"
        "    try: call(*arguments)\n"
        "    except tovask.ExecuteError as error: assert words in str(error), error\n"
        "    else: assert False, words\n"
        "folder = tovask.env.packageWorkspace\n"
        "rows = tovask.SearchCursor(folder + '/africa.gpkg/cities')\n"
        "row = rows.Next()\n"
        "assert row.Shape.PointCount == 1\n"
        "cities = tovask.Describe(folder + '/africa.gpkg/cities')\n"
        "assert not hasattr(cities, 'ShapTyp') and cities.shapetype == 'Point' and cities.BandCount is None\n"
        "assert tovask.Describe(folder).ShapeType is None and cities.SpatialReference.Name\n"
        "refused(\"no field 'nmae'\", row.GetValue, 'nmae')\n"
        "refused('only read', row.SetValue, 'name', 'x')\n"
        "refused('UpdateCursor', rows.UpdateRow, row)\n"
        "refused(\"'7'\", tovask.CreateObject('Array').GetObject, 7)\n"
        "refused(\"'ned'\", tovask.AddToolbox, folder + '/wrong.pyt')\n"
        "refused(\"no list 'tools'\", tovask.AddToolbox, folder + '/toolless.pyt')\n"
        "refused(\"'Dig' has no function\", tovask.AddToolbox, folder + '/idle.pyt')\n"
        "refused('GetParameterAsText', tovask.AddToolbox, folder + '/greedy.pyt')\n"
        "refused('no list of dictionaries', tovask.AddToolbox, folder + '/single.pyt')\n"
        "refused(\"GPValueTable(GPString,GPLong)\", tovask.AddToolbox, folder + '/columnless.pyt')\n"
        "refused(\"two parameters called 'a'\", tovask.AddToolbox, folder + '/twins.pyt')\n"
        "refused(\"'alais'\", tovask.AddToolbox, folder + '/misspelt.pyt')\n"
        "refused(\"line 2: 'toolbox' is no plain literal\", tovask.AddToolbox, folder + '/computed.pyt')\n"
        "tovask.AddToolbox(folder + '/busy.pyt')\n"
        "select, data = tovask.SelectByLocation_sample, folder + '/africa.gpkg/'\n"
        "refused('Use Intersect, ', select, data + 'cities', 'NEARBY', data + 'countries')\n"
        "refused('SelectByLocation was given 5 values, and takes 4', select, 'a', 'b', 'c', 1, 2)\n"
        "found = select(data + 'cities', 'INTERSECT', data + 'countries', '#', '#')\n"
        "assert str(found) == found.ReturnValue == 'cities', found\n"
        "assert {'Exists', 'SearchCursor', 'CreateObject', 'env'} < set(dir(tovask)), dir(tovask)\n"
        "system = tovask.CreateObject('SpatialReference')\n"
        "system.LoadFromString('EPSG:4326')\n"
        "refused('no coordinate system', system.LoadFromString, 'EPSG:nix')\n"
        "assert system.FactoryCode == 4326\n"
        "tovask.SetParameterAsText(2, True)\n");
  script(L"Errors", L"errors.py");
  EXPECT_EQ(run(L"Errors", {}), "True") << told;
}

// Lists are Python's own; those who know other engines go through them by steps.
// In a list a selection has a text that the script never sees: data that is called so later is what its name means.
TEST_F(ScriptTools, NameDataLikeTheTextOfASelection) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path());
  write(L"names.py",
        "import tovask\n"
        "data = tovask.env.packageWorkspace + '/africa.gpkg'\n"
        "rows = lambda name: len(list(tovask.SearchCursor(name)))\n"
        "coast = tovask.SelectByLocation_sample(data + '/cities', 'INTERSECT', data + '/countries')\n"
        "tovask.env.workspace = data\n"
        "tovask.CopyFeatures_sample([coast], 'copy')\n"
        "tovask.CopyFeatures_sample(data + '/cities', 'cities_1', \"name = 'Lagos'\")\n"
        "tovask.CopyFeatures_sample([coast], 'again')\n"
        "tovask.SetParameterAsText(2, '%d %s' % (rows('cities_1'), rows('again') == rows('copy') > 1))\n");
  script(L"Names", L"names.py");
  EXPECT_EQ(run(L"Names", {}), "1 True") << told;
}

TEST_F(ScriptTools, HaveListsThatTheyMayReadTwice) {
  write(L"lists.py",
        "import tovask\n"
        "for names in tovask.ListFeatureClasses(), tovask.Describe('cities').Fields:\n"
        "    assert len(names) == len([name for name in names]) > 1, names\n"
        "    assert names.Next() == names[0] and names.next() == names[1]\n"
        "folder = tovask.env.packageWorkspace\n"
        "for name in 'bCa': open(folder + '/' + name + '.txt', 'w').close()\n"
        "rows = tovask.SearchCursor('cities')\n"
        "assert next(iter(rows)).name != next(iter(rows)).name\n"
        "names = tovask.ListFeatureClasses()\n"
        "tovask.env.workspace = folder + '/'\n"
        "assert tovask.ListFiles('*.txt') == ['a.txt', 'b.txt', 'C.txt'], list(tovask.ListFiles())\n"
        "assert tovask.Describe(folder + '/').Name == tovask.Describe(folder).Name != ''\n"
        "tovask.SetParameterAsText(2, ' '.join(sorted(names)))\n");
  script(L"Lists", L"lists.py");
  geoprocessor->SetEnvironment(L"workspace", Variant(sampleData("africa.gpkg").wstring().c_str()));
  EXPECT_EQ(run(L"Lists", {}), "cities countries utmzones") << told;
}

TEST_F(ScriptTools, HaveTheSettingsOnTheModuleToo) {
  write(L"settings.py",
        "import tovask\n"
        "tovask.workspace = tovask.env.packageWorkspace\n"
        "assert tovask.env.workspace == tovask.Workspace == tovask.packageWorkspace != ''\n"
        "tovask.env.autoCommit = 7\n"
        "tovask.SetParameterAsText(2, str(tovask.autocommit))\n");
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
  write(L"leaves.py", "import sys\nsys.exit('no roads today')\n");
  EXPECT_NE(run(L"Leaves", {}).find("no roads today"), std::string::npos) << told;
  EXPECT_NE(run(L"Gone", {}).find("gone.py"), std::string::npos) << told;
  EXPECT_NE(run(L"Misspelt", {}).find("no setting 'worksapce'"), std::string::npos) << told;
}

// The caller waits for the tool, which must not wait for the rows that he holds.
TEST_F(ScriptTools, WriteWhereTheirCallerHoldsRows) {
  const auto workspaces = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(workspaces->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  write(L"step.py",
        "import tovask\n"
        "for row in tovask.UpdateCursor('held', 'landlocked = 1'): row.name = 'step'; break\n"
        "tovask.CopyFeatures_sample('held', 'made')\n");
  write(L"caller.py",
        "import tovask\n"
        "tovask.env.workspace = tovask.env.packageWorkspace + '/town.gdb'\n"
        "tovask.AddToolbox(tovask.env.packageWorkspace + '/Town.tbx')\n"
        "tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), 'held')\n"
        "rows = tovask.UpdateCursor('held')\n"
        "for n, row in enumerate(rows):\n"
        "    row.name = 'changed'\n"
        "    rows.UpdateRow(row)\n"
        "    if n == 2: tovask.Step_town()\n"
        "made = [row.name for row in tovask.SearchCursor('made')]\n"
        "held = {row.name for row in tovask.SearchCursor('held')}\n"
        "tovask.SetParameterAsText(2, '%s %d %s' % (held, len(made), made.count('changed')))\n");
  script(L"Step", L"step.py"), script(L"Caller", L"caller.py");
  const std::wstring countries = sampleData("africa.gpkg").wstring() + L"/countries";
  EXPECT_EQ(run(L"Caller", {countries.c_str()}), "{'changed'} 57 3") << told;
}

TEST_F(ScriptTools, KeepTheirScriptInTheToolbox) {
  const auto tool = toolOf(L"Inner");
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      L"import tovask\ntovask.SetParameterAsText(2, tovask.GetParameterAsText(0) + '!')\n"));
  ASSERT_OK(tool->Store());
  EXPECT_EQ(run(L"Inner", {L"Hello"}), "Hello!");
}

TEST_F(ScriptTools, EndWhenTheyAreCancelled) {
  write(L"slow.py", "import time, tovask\ntovask.AddMessage('on it')\ntime.sleep(600)\n");
  script(L"Slow", L"slow.py");
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  std::thread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(700));
    cancel->Cancel();
  });
  EXPECT_EQ(run(L"Slow", {}, cancel.get()), "cancelled");
  user.join();
}

TEST_F(ScriptTools, NeedPythonAndSayIt) {
  write(L"find.py", "pass\n");
  script(L"Find", L"find.py");
  const std::string path = std::getenv("PATH");
  setenv("PATH", folder.path().c_str(), 1);
  EXPECT_NE(run(L"Find", {}).find("needs python3"), std::string::npos);
  setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace qiro::test
