// Toolboxes in packages: their tools run where nothing of the old place is left.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/gp/choices.h"
#include "platform/gp/domain.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tables.h"
#include "platform/gp/tooledit.h"
#include "platform/os/process.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolcopies.h"
#include "src/server/resultfile.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"
#include "tests/support/mapcontent.h"
#include "tests/support/messages.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Packs toolboxes that are made on the spot, then opens or runs the copies to show that they work
// without their source. SetUp leaves five points and an empty toolbox, Town, in the test's folder;
// helpers add tools, pack them and run one from either place. Many tests store tools, pack, take
// the source away and compare what the copy tells with what the original told. One derived fixture
// points a toolbox in place at a server's folders; another packs tasks and runs them in a Python
// process of their own.
class PackedToolboxes : public Packing {
 protected:
  void SetUp() override {
    ComPtr<IWorkspace> toolboxes;
    Packing::SetUp();
    createPoints(L"points", 5);
    // The workspace of toolboxes is the test's own folder, so Town.tbx lies beside city.gdb and
    // the scripts that the tests write.
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()));
  }
  // The tool comes back without being stored. Callers add its text, script file or model first and
  // call Store last, because run opens the toolbox's file anew and sees only what was written
  // there.
  ComPtr<IGPTool> toolOf(qiroGPToolKind kind, const wchar_t* name, const ComPtr<IArray>& parameters) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->CreateTool(kind, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    return tool;
  }
  // Counts the points with numbers above the given one.
  void addScript() {
    // The first line ends with \r\n and the second with \n. Nothing in this module has to change,
    // so RunElsewhere can compare the bytes of the copy and see whether packing keeps mixed line
    // ends.
    std::ofstream(folder.path() / "parts.py") << "# Conditions\r\ndef above(n): return 'NUM > %s' % n\n";
    // Only the import leads to parts.py; no parameter or property names it, so packing has to
    // follow it from here. The five points are numbered 0 to 4 in NUM: above 2 leaves 3 and 4, and
    // the script tells 2.
    std::ofstream(folder.path() / "count.py")
        << "import tovask, parts\n"
           "points = '" +
               folder.path().string() +
               "/city.gdb/points'\n"
               "rows = list(tovask.SearchCursor(points, parts.above(tovask.GetParameterAsText(0))))\n"
               "tovask.SetParameterAsText(1, len(rows))\n";
    const auto tool = toolOf(qiroGPToolKindScript, L"Count", parametersOfCount());
    ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"count.py").c_str()));
    ASSERT_OK(tool->Store());
  }
  static ComPtr<IArray> parametersOfCount() {
    // The order is what scripts count by: they read the first parameter with GetParameterAsText(0)
    // and set the second, derived one with SetParameterAsText(1, ...). The derived one is what run
    // gives back.
    return arrayOf<IGPParameter>({parameterOf(L"above", L"GPString", nullptr),
                                  parameterOf(L"count", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                              qiroGPParameterDirectionOutput)});
  }
  // Runs the script, with a number that the model's user gives.
  void addModel() {
    ComPtr<IToolModel> model;
    ComPtr<IGPTool> script;
    const auto tool = toolOf(qiroGPToolKindModel, L"Ask", parametersOfCount());
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    // Count is looked up in the toolbox, so addScript has to come before addModel.
    ASSERT_OK(toolbox->OpenTool(L"Count", script.out()));
    ASSERT_OK(process->putref_Tool(script.get()));
    // The variables carry the names of the model's own parameters. That is how a number given to
    // the model reaches the script as above, and how the script's count becomes the model's
    // output.
    for (const wchar_t* const name : {L"above", L"count"}) {
      const auto variable = create<IGPVariable>(CLSID_GPVariable);
      variable->put_Name(name);
      variable->putref_DataType(dataTypeByName(L"GPString").get());
      variable->putref_Value(valueOf(L"GPString", nullptr).get());
      ASSERT_OK(process->PutValue(name, query<IGPValue>(variable).get()));
    }
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    // The edited model is handed back to the tool before Store, so that what is written to the
    // file includes the new process.
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    ASSERT_OK(tool->Store());
  }
  HRESULT packToolbox() { return packToolboxes({toolbox}); }
  // The caller keeps the packing object. Later calls on the same object, such as ProcessTask or
  // SwizzleImportScript, then add to the package that was made here, where a fresh object would
  // know of no package.
  HRESULT packToolbox(ConsolidateProjectClass& packing) {
    const auto set = create<ISet>(CLSID_Set);
    set->Add(toolbox.get());
    return packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), nullptr, false, L"",
                                        nullptr, nullptr, nullptr);
  }
  HRESULT packToolboxes(std::initializer_list<ComPtr<IGPToolbox>> toolboxes) {
    return packToolboxes(toolboxes, package);
  }
  static HRESULT packToolboxes(std::initializer_list<ComPtr<IGPToolbox>> toolboxes,
                               const std::filesystem::path& to) {
    ConsolidateProjectClass packing;
    const auto set = create<ISet>(CLSID_Set);
    for (const auto& each : toolboxes) set->Add(each.get());
    return packing.ConsolidateToolboxes(set.get(), true, true, to.wstring().c_str(), nullptr, false, L"",
                                        nullptr, nullptr, nullptr);
  }
  // Runs one tool from a toolbox file in a new geoprocessor and gives back one text whatever
  // happens: the return value on success, the messages on failure, the pending error when there is
  // no result. Comparing that text with the wanted one then shows the reason of a failure by
  // itself. A null above passes no value at all, and "#" stands for the preset.
  static std::string run(const std::filesystem::path& file, const wchar_t* tool, const wchar_t* above) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    Variant value;
    BString words;
    if (above) values->Add(Variant(above));
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);  // scratch places outlive a test
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.wstring().c_str()));
    const HRESULT hr = geoprocessor->Execute(tool, values.get(), nullptr, result.out());
    // Without a result there are no messages to ask, so the pending error is the only account of
    // what went wrong.
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    return toUtf8(FAILED(hr) ? words.view() : value.text().view());
  }

  ComPtr<IGPToolbox> toolbox;
};

TEST_F(PackedToolboxes, RunElsewhere) {
  std::string before, after;
  addScript(), addModel();
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Ask", L"2"), "2");
  // The toolbox's own bytes are compared before and after, because packing may change the copies
  // only.
  ASSERT_TRUE(readFile(folder.file(L"Town.tbx"), before));
  ASSERT_OK(packToolbox()) << pendingError();
  ASSERT_TRUE(readFile(folder.file(L"Town.tbx"), after));
  EXPECT_EQ(before, after);
  EXPECT_FALSE(holds(folder.path().string()));
  ASSERT_TRUE(readFile(folder.file(L"parts.py"), before));
  ASSERT_TRUE(readFile((package / "v105/parts.py").wstring(), after));
  EXPECT_EQ(before, after) << "with whatever line ends";

  // The new name has a space in it and differs from the one that the package was made under, so a
  // full path that was written into a copy would lead nowhere.
  const auto elsewhere = folder.path() / "else where";
  std::filesystem::rename(package, elsewhere);
  // The pointers are let go first, so that nothing keeps the geodatabase and the toolbox open
  // while their files are deleted.
  workspace.reset(), features.reset(), toolbox.reset();
  for (const char* const gone : {"city.gdb", "Town.tbx", "count.py", "parts.py"})
    std::filesystem::remove_all(folder.path() / gone);
  // NUM above 1 leaves 2, 3 and 4, hence 3 from the script itself; the model passes 2 on and gets
  // 2. Other numbers than the one tried before packing would do as well, since the rows are
  // counted anew.
  EXPECT_EQ(run(elsewhere / "v105" / "Town.tbx", L"Count", L"1"), "3");
  EXPECT_EQ(run(elsewhere / "v105" / "Town.tbx", L"Ask", L"2"), "2");

  ComPtr<IArray> processes, layers, tables;
  std::int32_t count = 0;
  // The stored result has one process for each of the two tools, Count and Ask.
  ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(
      (elsewhere / "v105" / "package.rlt").wstring().c_str(), processes.out(), layers.out(), tables.out()));
  processes->get_Count(&count);
  EXPECT_EQ(count, 2);
}

// What the processes of the stored result hold counts as given, and is not derived anew elsewhere.
TEST_F(PackedToolboxes, KeepTheValuesOfTheirTools) {
  // The name of the folder becomes that of the result file. The ending .package goes, each run of
  // a space, dots or brackets becomes one underscore, and none is left at the end: this one gives
  // Road_Survey_new_2.rlt.
  const auto survey = folder.path() / "Road Survey.new [2].package";
  const auto tool = toolOf(
      qiroGPToolKindScript, L"Look",
      arrayOf<IGPParameter>(
          {parameterOf(L"points", L"DEFeatureClass", valueOf(L"DEFeatureClass", path(L"points").c_str())),
           parameterOf(L"note", L"GPString", nullptr, qiroGPParameterTypeOptional)}));
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"print('seen')"));
  ASSERT_OK(tool->Store());
  std::filesystem::create_directory(survey);
  ASSERT_OK(packToolboxes({toolbox}, survey)) << pendingError();
  ComPtr<IArray> processes, layers, tables, parameters;
  ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(
      (survey / "v105" / "Road_Survey_new_2.rlt").wstring().c_str(), processes.out(), layers.out(),
      tables.out()));
  ASSERT_OK(elementAt<IMdProcess>(processes.get(), 0)->get_Parameters(parameters.out()));
  ASSERT_EQ(countOf(parameters.get()), 2);
  // The optional note is included, which has no value at all and must count as given all the same.
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    VARIANT_BOOL altered = VARIANT_FALSE;
    parameter->get_Altered(&altered);
    EXPECT_TRUE(altered);
  }
}

TEST_F(PackedToolboxes, GoOneByOne) {
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> other;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Other", L"other", other.out()));
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  // Two toolboxes in one call are no error. Town, which was added first, is packed, and a message
  // names the other file as left out.
  ASSERT_OK(packToolboxes({toolbox, other})) << pendingError();
  EXPECT_TRUE(std::filesystem::exists(package / "v105/Town.tbx"));
  EXPECT_FALSE(std::filesystem::exists(package / "v105/Other.tbx"));
  EXPECT_NE(textOf(messages.get(), 0).find("Other.tbx"), std::string::npos);
}

// Where a script says all of a path, however it does, the data comes along; the folder that it had is
// forgotten.
TEST_F(PackedToolboxes, BringWhatTheirScriptsNameInPieces) {
  // Each file holds its own stem as content, a.json just the letter a. The letters that the script
  // tells therefore show which files it could open.
  for (const char* const name : {"data/a.json", "data/b.json", "data/d.json", "data/e.json", "data/f.json",
                                 "data/i.json", "notes/c.json", "notes/g.json", "notes/h.json"}) {
    std::filesystem::create_directories((folder.path() / name).parent_path());
    std::ofstream(folder.path() / name) << std::filesystem::path(name).stem().string();
  }
  // Each letter stands for another way of putting a path together: + for a, an f-string for b,
  // join for c, % for d, format for e, / on a Path for f and g, joinpath for h and a Path of two
  // parts for i. The modules j and k are found through sys.path and import_module.
  std::ofstream(folder.path() / "read.py")
      << "import os, pathlib, tovask\nfrom os.path import join\nfrom pathlib import Path as P\n"
         "DATA = '" +
             folder.path().string() +
             "/data'\n"
             "here = os.path.dirname(os.path.abspath(__file__))\n"
             "files = [DATA + '/a.json', f'{DATA}/b.json', join(here, 'notes', 'c.json'),\n"
             "         '%s/%s.json' % (DATA, 'd'), '{}/{name}.json'.format(DATA, name='e')]\n"
             "home = P(__file__).resolve().parent\nnotes = home / 'notes'\n"
             "files += [P(DATA) / 'f.json', notes / 'g.json', home.joinpath('notes', 'h.json')]\n"
             "files += [str(pathlib.Path(DATA, 'i.json'))]\n"
             "import importlib, sys\nsys.path.append(join(here, 'more'))\nimport shared\n"
             "told = [open(each).read() for each in files] + [shared.text, "
             "importlib.import_module('own').text]\n"
             "tovask.SetParameterAsText(1, ' '.join(told))\n";
  std::filesystem::create_directory(folder.path() / "more");
  std::ofstream(folder.path() / "more" / "shared.py") << "text = 'j'\n";
  std::ofstream(folder.path() / "own.py") << "text = 'k'\n";
  const auto tool = toolOf(qiroGPToolKindScript, L"Read", parametersOfCount());
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"read.py").c_str()));
  ASSERT_OK(tool->Store());
  // The original runs first, so that a mistake in the script itself is not taken for one of
  // packing.
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Read", L"1"), "a b c d e f g h i j k");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packToolbox()) << pendingError();
  std::int32_t count = 0;
  messages->get_Count(&count);
  // Not one message may come: a warning would mean that one of these forms was not understood,
  // even if the data came along in another way.
  EXPECT_EQ(count, 0) << textOf(messages.get(), 0);
  EXPECT_FALSE(holds(folder.path().string()));
  // The source goes before the second run, so that a copy which still reads from the old place
  // fails instead of passing unnoticed.
  for (const char* const gone : {"data", "notes", "more", "read.py", "own.py"})
    std::filesystem::remove_all(folder.path() / gone);
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Read", L"1"), "a b c d e f g h i j k");
}

TEST_F(PackedToolboxes, TellWhatTheirTextsSayOfThisMachine) {
  // The page holds one web address and one file of this machine. Only the file may be told of, as
  // the address works anywhere.
  const std::string other = sampleData("africa.gpkg").string(), web = "https://example.org/data/towns";
  std::ofstream(folder.path() / "help.html")
      << "<p>See <a href='" + web + "'>towns</a></p>\n<img src=\"file://" + other + "\"/>\n";
  const std::wstring where = L"source = '" + folder.path().wstring() + L"/a.txt'";
  const std::wstring host = L"host = '" + GetComputerNameW() + L"'";
  const auto tool = toolOf(
      qiroGPToolKindScript, L"Read",
      arrayOf<IGPParameter>(
          {parameterOf(L"where", L"GPSQLExpression", valueOf(L"GPSQLExpression", where.c_str())),
           parameterOf(L"host", L"GPSQLExpression", valueOf(L"GPSQLExpression", host.c_str())),
           parameterOf(L"good", L"GPSQLExpression", valueOf(L"GPSQLExpression", L"a/b > 1 OR c = '/none/y'")),
           parameterOf(L"told", L"GPString",
                       valueOf(L"GPString", (L"5 of " + folder.file(L"city.gdb")).c_str()),
                       qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)}));
  std::wstring picture;  // begins like a path, and has folders like one
  // Eight characters, 3000 times over, make a text of 24,000 characters with 6,000 slashes. A
  // search that asks the disk about each leading part of it would show in the time limit below.
  for (int i = 0; i < 3000; ++i) picture += L"/9j/4AAQ";
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text((L"import tovask\nlogo = '" + picture + L"'\n").c_str()));
  ASSERT_OK(tool->put_HelpFile(folder.file(L"help.html").c_str()));
  ASSERT_OK(tool->Store());
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  const auto start = std::chrono::steady_clock::now();
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
  std::string told;
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) told += textOf(messages.get(), i) + "\n";
  // The four are the folder in where, the machine's name in host, the picture of the help page and
  // the text in told. The expression in good has slashes and a quoted path too, but names nothing
  // of this machine and is left out.
  EXPECT_EQ(count, 4) << told;  // on a machine that has a name
  for (const std::string& named : {"names '" + folder.path().string() + "'", std::string("The text '5 of "),
                                   "names '" + toUtf8(GetComputerNameW()) + "'", "names '" + other + "'"})
    EXPECT_NE(told.find(named), std::string::npos) << named << " in " << told;
}

// Help pages come with what they show, under names that are free in the package.
TEST_F(PackedToolboxes, BringWhatTheirHelpShows) {
  const auto home = folder.path() / "town";
  // Names are relative to town, the folder of the toolbox, and folders are made on the way. A name
  // that begins with ../ lands beside that folder.
  const auto write = [&](const char* name, const std::string& text) {
    std::filesystem::create_directories((home / name).parent_path());
    std::ofstream(home / name) << text;
  };
  // The links are written in several ways: in single quotes, in double quotes with spaces round
  // the equals sign, and in no quotes. One has %20 for a space and a query behind it, one leads to
  // a place within a page, one names a file that does not exist and one leaves the toolbox's
  // folder.
  write("help/count.html",
        "<link href='../look/page.css' rel=stylesheet><img SRC = \"img/a%20map.png?big\">"
        "<a href=\"more.html#top\">more</a> <img src=gone.png> <img src='../../out.png'>");
  // This page links back to the first, so following links has to end at pages that were seen. Its
  // a map.png has the name of the other picture but comes from another folder.
  write("help/more.html", "<a href='count.html'>back</a><img src=\"../other/a map.png\">");
  write("look/page.css", "body { background: url(../look/paper.png) }");
  for (const char* const name : {"help/img/a map.png", "other/a map.png", "look/paper.png"})
    write(name, name);
  write("../out.png", "outside");
  ComPtr<IWorkspace> toolboxes;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(home.wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Help", L"help", toolbox.out()));
  const auto tool = toolOf(qiroGPToolKindScript, L"Count", parametersOfCount());
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
  ASSERT_OK(tool->put_HelpFile((home / "help/count.html").wstring().c_str()));
  ASSERT_OK(tool->Store());
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packToolbox()) << pendingError();
  std::int32_t count = 0;
  messages->get_Count(&count);
  // out.png lies outside the toolbox's folder, stays behind and is told. gone.png exists nowhere;
  // its link stays as written and gives no message.
  EXPECT_EQ(count, 1);
  EXPECT_NE(textOf(messages.get(), 0).find("out.png"), std::string::npos) << textOf(messages.get(), 0);

  const auto textOfCopy = [&](const char* name) {
    std::string text;
    EXPECT_TRUE(readFile((package / "commondata" / name).wstring(), text)) << name;
    return text;
  };
  // The copies lie side by side, so folders vanish from the links. The query ?big and the mark
  // #top are no part of a file's name and stay, as do the spelling and quotes of the page.
  EXPECT_EQ(textOfCopy("count.html"),
            "<link href='page.css' rel=stylesheet><img SRC = \"a%20map.png?big\">"
            "<a href=\"more.html#top\">more</a> <img src=gone.png> <img src='../../out.png'>");
  // The name a map.png was taken by the first page's picture, so this one becomes a map1.png and
  // the link follows.
  EXPECT_EQ(textOfCopy("more.html"), "<a href='count.html'>back</a><img src=\"a%20map1.png\">");
  EXPECT_EQ(textOfCopy("page.css"), "body { background: url(paper.png) }");
  // Each picture holds the name that it had in the source. Read one after the other, the copies
  // show which file went under which name.
  EXPECT_EQ(textOfCopy("a map.png") + textOfCopy("a map1.png") + textOfCopy("paper.png"),
            "help/img/a map.pngother/a map.pnglook/paper.png");
}

// A parameter that takes fields may remember whose.
TEST_F(PackedToolboxes, ForgetWhoseFieldsTheirParametersTake) {
  const auto fields = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  const auto parameter = parameterOf(L"field", L"Field", nullptr);
  ASSERT_OK(fields->AddType(qiroFieldTypeInteger));
  // The domain keeps a source of its own, which is neither the parameter's value nor its default.
  // Packing has to look into the domain to find the old path there.
  ASSERT_OK(fields->putref_Source(valueOf(L"DEFeatureClass", folder.file(L"city.gdb/points").c_str()).get()));
  ASSERT_OK(query<IGPParameterEdit>(parameter)->putref_Domain(query<IGPDomain>(fields).get()));
  const auto tool = toolOf(qiroGPToolKindScript, L"Read", arrayOf<IGPParameter>({parameter}));
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
}

// A toolbox may come from a stranger, who names what he would like to get.
TEST_F(PackedToolboxes, BringNoKeysThatStrangersName) {
  const std::string key = folder.path().string() + "/.ssh/key";
  std::filesystem::create_directory(folder.path() / ".ssh");
  // The files that have to stay behind all hold the word secret, so one search through the package
  // covers every way in which the tools name them.
  std::ofstream(key) << "secret";
  // Both links have harmless names and lie beside the toolbox. What counts is where a link leads,
  // not how it is called.
  std::filesystem::create_symlink(key, folder.path() / "help.html");
  std::filesystem::create_symlink(folder.path() / ".ssh", folder.path() / "maps");
  // The script lies in a folder that is neither the toolbox's nor below it, which is why a message
  // calls it from outside.
  const TemporaryFolder shared;
  std::ofstream(shared.path() / "read.py") << "import tovask\nkey = open('" + key + "').read()\n";
  const std::wstring wanted = fromUtf8(key);
  // Three parameters name the file itself as values of different types, and two name its folder,
  // once directly and once through the link maps. A rule for one type of value alone would not
  // cover them.
  const auto tool =
      toolOf(qiroGPToolKindScript, L"Read",
             arrayOf<IGPParameter>(
                 {parameterOf(L"file", L"DEFile", valueOf(L"DEFile", wanted.c_str())),
                  parameterOf(L"text", L"GPString", valueOf(L"GPString", wanted.c_str())),
                  parameterOf(L"sent", L"GPDataFile", valueOf(L"GPDataFile", wanted.c_str())),
                  parameterOf(L"folder", L"DEFolder", valueOf(L"DEFolder", folder.file(L".ssh").c_str())),
                  parameterOf(L"link", L"DEFolder", valueOf(L"DEFolder", folder.file(L"maps").c_str()))}));
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(shared.file(L"read.py").c_str()));
  ASSERT_OK(tool->put_HelpFile(folder.file(L"help.html").c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(toolbox->SetHelp(wanted.c_str(), 1));
  std::ofstream(folder.path() / ".ssh/settings.xml")
      << "<metadata><dataIdInfo>secret</dataIdInfo></metadata>";
  std::ofstream(folder.path() / "Garden.pyt") << "toolbox = {'alias': 'garden'}\ntools = []\n";
  // Garden.xml belongs to Garden.pyt by its name only, and is a link into the private folder. A
  // script calls the toolbox, so its companion files come under the same rule as those of Town.
  std::filesystem::create_symlink(".ssh/settings.xml", folder.path() / "Garden.xml");
  const auto caller = toolOf(qiroGPToolKindScript, L"Call", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPScriptText>(caller)->put_Text(
      (L"import tovask\ntovask.AddToolbox('" + folder.file(L"Garden.pyt") + L"')\n").c_str()));
  ASSERT_OK(caller->Store());
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packToolbox()) << pendingError();
  // The shell helper is written as test::run because the fixture has a run of its own, which hides
  // that name in here.
  EXPECT_FALSE(holds("secret")) << test::run("grep -r secret '" + package.string() + "'");
  std::string told;
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) told += textOf(messages.get(), i) + "\n";
  const std::string outside = shared.path().string() + "/read.py' from outside";
  // What stays behind may not do so in silence: one message calls the key private, another says
  // that the script came from outside.
  for (const std::string& named : {key + "', a private", outside})
    EXPECT_NE(told.find(named), std::string::npos) << named << " in " << told;
}

// Values that services take are files with an address.
TEST_F(PackedToolboxes, BringTheFilesOfServices) {
  std::ofstream(folder.path() / "notes.json") << "notes";
  // The raster is a real file of 7 by 5 cells, as the script looks at its bytes.
  test::run("gdal_create -of GTiff -outsize 7 5 -burn 3 '" + (folder.path() / "height.tif").string() + "'");
  // The first two bytes of a TIFF file tell its byte order, and II means little-endian. The answer
  // "notes II" thus shows that both parameters led to readable files.
  std::ofstream(folder.path() / "read.py")
      << "import tovask\n"
         "raster = open(tovask.GetParameterAsText(1), 'rb').read(2).decode()\n"
         "tovask.SetParameterAsText(2, open(tovask.GetParameterAsText(0)).read() + ' ' + raster)\n";
  const auto tool = toolOf(
      qiroGPToolKindScript, L"Read",
      arrayOf<IGPParameter>(
          {parameterOf(L"notes", L"GPDataFile", valueOf(L"GPDataFile", folder.file(L"notes.json").c_str())),
           parameterOf(L"height", L"GPRasterData",
                       valueOf(L"GPRasterData", folder.file(L"height.tif").c_str())),
           parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                       qiroGPParameterDirectionOutput)}));
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"read.py").c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Read", L"#"), "notes II");
  ASSERT_OK(packToolbox()) << pendingError();
  // Both source files are deleted before the copy runs, so its presets have to lead to files in
  // the package.
  for (const char* const gone : {"notes.json", "height.tif"}) std::filesystem::remove(folder.path() / gone);
  EXPECT_FALSE(holds(folder.path().string()));
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Read", L"#"), "notes II");
}

// Tools take lists and tables as one text: each path in it names the packed data, whatever the package's
// folder is called. The workspace of a script that its toolbox keeps is the toolbox's folder.
TEST_F(PackedToolboxes, BringWhatTheirScriptsNameInLists) {
  // The table has two columns, a feature class and a number, so a path in its text is followed by
  // a space and a number, as in "points 1".
  const auto columns = create<IGPValueTableType>(CLSID_GPValueTableType);
  const auto table = parameterOf(L"data", L"GPString", nullptr);
  columns->AddDataType(dataTypeByName(L"DEFeatureClass").get(), L"Data", 0, nullptr);
  columns->AddDataType(dataTypeByName(L"GPLong").get(), L"Times", 0, nullptr);
  ASSERT_OK(query<IGPParameterEdit>(table)->putref_DataType(query<IGPDataType>(columns).get()));
  const auto told = [] {
    return parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                       qiroGPParameterDirectionOutput);
  };
  // Stores a script as a tool of Town. The toolbox's alias is town, so the script of Call reaches
  // the tools as List_town, Table_town and Map_town.
  const auto text = [&](const wchar_t* name, const ComPtr<IArray>& parameters, const std::wstring& script) {
    const auto tool = toolOf(qiroGPToolKindScript, name, parameters);
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(script.c_str()));
    ASSERT_OK(tool->Store());
  };
  // The script hands its first parameter back as it came. What Call gets from these tools is
  // therefore exactly the text that they were given.
  const std::wstring tell = L"import tovask\ntovask.SetParameterAsText(1, tovask.GetParameterAsText(0))\n";
  text(L"List",
       arrayOf<IGPParameter>({parameterOf(L"data", L"GPMultiValue(DEFeatureClass)", nullptr), told()}), tell);
  text(L"Table", arrayOf<IGPParameter>({table, told()}), tell);
  // Map has a mapping as its preset too, so the same path has to be found in a value as well as in
  // the script that calls the tool.
  const auto mapping =
      valueOf(L"GPFieldMapping", (L"N N LONG 4 0 0 FIRST '' " + path(L"points") + L" NUM -1 -1").c_str());
  text(L"Map", arrayOf<IGPParameter>({parameterOf(L"fields", L"GPFieldMapping", mapping), told()}), tell);
  createPoints(L"wells", 2);
  const std::wstring points = path(L"points"), wells = path(L"wells");
  std::ofstream(folder.path() / "notes.txt") << "notes";
  const auto notes = valueOf(L"GPString", folder.file(L"notes.txt").c_str());
  // Call names the data in a list, in a table and in a field mapping, then tells its workspace and
  // the content of a file that a preset names. The bars between the five parts show which one is
  // wrong.
  text(L"Call", arrayOf<IGPParameter>({parameterOf(L"notes", L"GPString", notes), told()}),
       L"import tovask\ntovask.AddToolbox('" + folder.file(L"Town.tbx") + L"')\ntovask.env.workspace = '" +
           folder.path().wstring() + L"'\ntold = [tovask.List_town('" + points + L";" + wells +
           L"').GetOutput(0), tovask.Table_town('" + points + L" 1;" + wells +
           L" 2').GetOutput(0), tovask.Map_town(\"N N LONG 4 0 0 FIRST '' " + points +
           L" NUM -1 -1\").GetOutput(0), tovask.env.workspace, "
           L"open(tovask.GetParameterAsText(0)).read()]\ntovask.SetParameterAsText(1, '|'.join(told))\n");
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  // The apostrophe is what matters here: lists are taken apart at quotes and spaces, so such a
  // path has to be quoted, and only on the machine where the script runs is the folder's name
  // known.
  const auto elsewhere = folder.path() / "Anna's new package";
  std::filesystem::rename(package, elsewhere);
  const auto isWhole = [](const std::filesystem::path& release) {
    std::string place = release.string(), quoted = place;
    // An apostrophe is doubled and the path is then put in quotes: /x/Anna's new package is
    // written as '/x/Anna''s new package'. A path without one is written bare, so mark is empty
    // for the second package.
    if (const auto quote = place.find('\''); quote != place.npos) quoted.replace(quote, 1, "''");
    const std::string mark = place == quoted ? "" : "'";
    const std::string one = mark + quoted + "/city.gdb/points" + mark,
                      other = mark + quoted + "/city.gdb/wells" + mark;
    EXPECT_EQ(run(release / "Town.tbx", L"Call", L"#"), one + ";" + other + "|" + one + " 1;" + other +
                                                            " 2|N N LONG 4 0 0 FIRST '' " + one +
                                                            " NUM -1 -1|" + place + "|notes");
  };
  isWhole(elsewhere / "v105");
  // The moved package is packed again, so that a package serves as a source like any other
  // toolbox.
  ComPtr<IUnknown> opened;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((elsewhere / "v105/Town.tbx").wstring().c_str(), opened.out()));
  std::filesystem::create_directory(package);
  ASSERT_OK(packToolboxes({query<IGPToolbox>(opened)})) << pendingError();
  opened.reset();
  // The first package goes before the second is tried, so that the second cannot lean on it.
  std::filesystem::remove_all(elsewhere);
  isWhole(package / "v105");
}

// A variable stays one where a process has it in a list: who gives the model other data gives it to the
// process.
TEST_F(PackedToolboxes, ShareTheVariablesInLists) {
  ComPtr<IToolModel> model;
  // The variable is put into the list itself, and the list into the process. Between the process
  // and its data there are then two layers, and packing has to copy both without turning the
  // variable into a plain value.
  const auto given = create<IGPVariable>(CLSID_GPVariable);
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  const auto script =
      toolOf(qiroGPToolKindScript, L"List",
             arrayOf<IGPParameter>({parameterOf(L"data", L"GPMultiValue(DEFeatureClass)", nullptr)}));
  ASSERT_OK(query<IGPScriptText>(script)->put_Text(L"print('listed')"));
  ASSERT_OK(script->Store());
  given->put_Name(L"given"), given->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
  given->putref_Value(valueOf(L"DEFeatureClass", path(L"points").c_str()).get());
  list->putref_MemberDataType(dataTypeByName(L"DEFeatureClass").get());
  list->AddValue(query<IGPValue>(given).get());
  ASSERT_OK(process->putref_Tool(script.get()));
  ASSERT_OK(process->PutValue(L"data", query<IGPValue>(list).get()));
  const auto tool = toolOf(qiroGPToolKindModel, L"Steps", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();

  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  ComPtr<IEnumMdProcess> processes;
  ComPtr<IMdProcess> copy;
  ComPtr<IGPValue> data, member;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Steps", packed.out()));
  ASSERT_OK(query<IGPModelTool>(packed)->get_Model(model.out()));
  ASSERT_OK(model->get_Processes(processes.out()));
  ASSERT_OK(processes->Next(copy.out()));
  ASSERT_OK(copy->GetValue(L"data", data.out()));
  ASSERT_OK(query<IGPMultiValue>(data)->get_Value(0, member.out()));
  // A plain value with the right path would pass the check below but would no longer change with
  // the model's variable, so the member has to answer as a variable still.
  EXPECT_TRUE(query<IGPVariable>(member));
  EXPECT_EQ(textOf(member), (package / "v105/city.gdb/points").wstring());
}

TEST_F(PackedToolboxes, MakeFileGeodatabasesWherePersonalOnesWereMade) {
  const auto tool = toolOf(qiroGPToolKindScript, L"Make", parametersOfCount());
  // The tool is called once by its full name and once as new. In the result the import brings in
  // CreateFileGDB_management under the same name, so the call of new stays as it was.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      L"# CreatePersonalGDB_management\nimport tovask\nfrom tovask import CreatePersonalGDB_management as "
      L"new\n"
      L"tovask.CreatePersonalGDB_management('%scratchFolder%', 'a')\nnew('%scratchFolder%', 'b')\n"));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  BString text;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Make", packed.out()));
  ASSERT_OK(query<IGPScriptText>(packed)->get_Text(text.out()));
  EXPECT_NE(
      narrow(text.view())
          .find("import CreateFileGDB_management as new\n"
                "tovask.CreateFileGDB_management('%scratchFolder%', 'a')\nnew('%scratchFolder%', 'b')\n"),
      std::string::npos)
      << narrow(text.view());
}

// Where a script sets a scratch workspace, it gets that of the machine that it runs on.
TEST_F(PackedToolboxes, SetTheScratchWorkspaceOfTheirMachine) {
  const auto tool = toolOf(qiroGPToolKindScript, L"Make", parametersOfCount());
  // The script sets the scratch workspace to city.gdb of this machine. Followed to the letter, the
  // copy would write its output into data of the package.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      (L"import tovask\ntovask.env.overwriteOutput = True\ntovask.env.scratchWorkspace = '" +
       folder.file(L"city.gdb") + L"'\nmade = tovask.CopyFeatures_sample('" + path(L"points") +
       L"', '%scratchWorkspace%/made_in_scratch')\ntovask.SetParameterAsText(1, made.GetOutput(0))\n")
          .c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  const std::string made = run(package / "v105/Town.tbx", L"Make", L"1");
  // The output has to be a full path that ends in a scratch geodatabase; a leftover % would mean
  // that the variable was passed on without being replaced.
  EXPECT_TRUE(made.starts_with("/") && made.ends_with("/scratch/scratch.gdb/made_in_scratch")) << made;
  EXPECT_EQ(made.find('%'), std::string::npos) << made;
}

// A script that lists its workspace finds the same elsewhere. What it makes there it reads by the name of a
// place that each machine has.
TEST_F(PackedToolboxes, ListTheSameDataElsewhere) {
  std::filesystem::create_directory(folder.path() / "shapes");
  // Two shapefiles of the five points each, so the list that ListFeatureClasses gives has more
  // than one name.
  for (const char* const name : {"north", "south"})
    qiro::test::run("ogr2ogr '" + (folder.path() / "shapes" / name).string() + ".shp' '" + file() +
                    "' points");
  for (const auto& [name, place] : {std::pair{L"Shapes", L"shapes"}, {L"Tables", L"city.gdb"}}) {
    const auto tool = toolOf(qiroGPToolKindScript, name, parametersOfCount());
    // The script lists its workspace, copies the first find to the scratch folder and counts the
    // rows of that copy. The answer thus covers three things at once: the names as they are
    // listed, the reading and a place that each machine has.
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
        (L"import tovask\ntovask.env.workspace = '" + folder.file(place) +
         L"'\ntovask.env.overwriteOutput = True\nfound = list(tovask.ListFeatureClasses())\n"
         L"tovask.CopyFeatures_sample(found[0], '%scratchFolder%/made.shp')\n"
         L"rows = len(list(tovask.SearchCursor('%scratchFolder%/made.shp')))\n"
         L"tovask.SetParameterAsText(1, '%s %d' % (' '.join(sorted(found)), rows))\n")
            .c_str()));
    ASSERT_OK(tool->Store());
  }
  // The answers of the source are kept as the measure for the packed tools, and are checked
  // themselves so that two empty texts cannot agree.
  const std::string shapes = run(folder.path() / "Town.tbx", L"Shapes", L"1"),
                    tables = run(folder.path() / "Town.tbx", L"Tables", L"1");
  EXPECT_EQ(shapes, "north.shp south.shp 5");
  EXPECT_EQ(tables, "points 5");
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  workspace.reset(), features.reset();
  for (const char* const gone : {"shapes", "city.gdb"}) std::filesystem::remove_all(folder.path() / gone);
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Shapes", L"1"), shapes);
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Tables", L"1"), tables);
}

// One name means other data in each workspace, and only a run can tell which one a function, a branch or a
// module finds.
TEST_F(PackedToolboxes, FindNamesInTheWorkspacesOfTheirScripts) {
  const std::string place = folder.path().string();
  // The numbers of rows mark the folders: NUM below 4 gives 4 rows in north, below 2 gives 2 in
  // south and below 1 gives 1 in west. A digit in the answer then says which lots.shp was read.
  for (const auto& [name, most] : {std::pair{"north", "4"}, {"south", "2"}, {"west", "1"}}) {
    std::filesystem::create_directory(folder.path() / name);
    qiro::test::run("ogr2ogr '" + place + "/" + name + "/lots.shp' '" + file() + "' points -where 'NUM < " +
                    most + "'");
  }
  // The module sets the workspace while it is imported, but count looks for lots.shp only when it
  // is called. The same line reads west at first and north later.
  std::ofstream(folder.path() / "counting.py")
      << "import tovask\ntovask.env.workspace = '" + place +
             "/west'\ndef count(): return str(len(list(tovask.SearchCursor('lots.shp'))))\n";
  // The workspace changes here by a plain line, in a function, in a branch and in a loop, and
  // lots.shp is read after each. No single replacement of the name could be right in all these
  // places.
  std::ofstream(folder.path() / "count.py")
      << "import tovask\nfrom counting import count\nfrom tovask import env\ntold = count()\n"
         "def here(): return str(len(list(tovask.SearchCursor('lots.shp'))))\n"
         "def go_south(): env.workspace = '" +
             place + "/south'\nenv.workspace = '" + place + "/north'\n" +
             "told += here() + count() + str(len(list(tovask.SearchCursor('lots.shp'))))\n"
             "go_south()\ntold += here() + str(len(list(tovask.SearchCursor('lots.shp'))))\n"
             "if told: env.workspace = '" +
             place + "/north'\ntold += str(len(list(tovask.SearchCursor('lots.shp'))))\n" + "for each in ['" +
             place + "/south', '" + place + "/north']:\n" +
             "    env.workspace = each\n    told += str(len(list(tovask.SearchCursor('lots.shp'))))\n"
             "env.workspace = '" +
             place + "/south'\ntold += str(len(list(tovask.SearchCursor('lots.shp'))))\n" +
             "tovask.SetParameterAsText(1, told)\n";
  const auto tool = toolOf(qiroGPToolKindScript, L"Count", parametersOfCount());
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"count.py").c_str()));
  ASSERT_OK(tool->Store());
  // The import sets west, so count gives 1. In north, here, count and the direct call give 444;
  // after go_south two calls give 22; the branch gives 4; the loop gives 2 for south and 4 for
  // north; the last line gives 2 in south. Together that is 1444224242.
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Count", L"1"), "1444224242");
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(place));
  for (const char* const gone : {"north", "south", "west"}) std::filesystem::remove_all(folder.path() / gone);
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Count", L"1"), "1444224242");
}

// Only a run puts these names together. What is read comes along, and what is made goes into no package that
// may not be written.
TEST_F(PackedToolboxes, FindAndMakeWhatOnlyARunNames) {
  // Find puts 's' times 1 behind 'point' and reads what results. Make names its output made_1.
  // Derive gives no output name at all and leaves it to the tool. None of the names stands in the
  // script as one text.
  for (const auto& [name, text] :
       {std::pair{L"Find", L"made = 'point' + 's' * int(tovask.GetParameterAsText(0))\n"},
        {L"Make",
         L"made = 'made_%s' % tovask.GetParameterAsText(0)\ntovask.CopyFeatures_sample('points', made)\n"},
        {L"Derive", L"made = tovask.CopyFeatures_sample('points').GetOutput(0)\n"}}) {
    const auto tool = toolOf(qiroGPToolKindScript, name, parametersOfCount());
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
        (L"import tovask\ntovask.env.overwriteOutput = True\ntovask.env.workspace = '" + path() + L"'\n" +
         text + L"tovask.SetParameterAsText(1, len(list(tovask.SearchCursor(made))))\n")
            .c_str()));
    ASSERT_OK(tool->Store());
    // A folder that holds a release already is refused, so each round begins with an empty one.
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(packToolbox()) << pendingError();
    // Nothing in the package may be written from here on, so the outputs of Make and Derive have
    // to go elsewhere for the run to succeed.
    test::run("chmod -R a-w '" + package.string() + "'");
    EXPECT_EQ(run(package / "v105/Town.tbx", name, L"1"), "5") << narrow(name);
    // One layer and no more shows two things: points came along though no script names it alone in
    // Find, and no output was added to the package.
    EXPECT_EQ(qiro::test::run("ogrinfo -q '" + (package / "v105/city.gdb/geodatabase.gpkg").string() + "'"),
              "1: points (Point)\n");
    // The tool goes again so that the next round packs only its own script.
    ASSERT_OK(toolbox->DeleteTool(tool.get()));
  }
}

// Scripts go through names and put a folder before each, in many ways: what they may mean there comes along.
TEST_F(PackedToolboxes, FindWhatTheirScriptsPutBehindAFolder) {
  const std::wstring place = folder.path().wstring(), each = L"for name in 'north', 'south': ";
  std::filesystem::create_directory(folder.path() / "lots");
  // north has the 4 rows with NUM below 4 and south the 2 below 2. A loop over both in this order
  // therefore tells 42, and a missing or swapped file shows at once.
  for (const auto& [name, most] : {std::pair{"north", "4"}, {"south", "2"}})
    qiro::test::run("ogr2ogr '" + (folder.path() / "lots" / name).string() + ".shp' '" + file() +
                    "' points -where 'NUM < " + most + "'");
  // Adds the number of rows of the given data to told. rows is the name under which each script
  // imports SearchCursor.
  const auto count = [](const std::wstring& data) {
    return L"told += str(len(list(rows(" + data + L"))))\n";
  };
  // Each script is paired with what it tells: 5 for points, 42 for north and south, 2 for south
  // alone. The last one copies north twice, as a and b, and tells 44. Where a script makes data in
  // the folder first, reading it back has to find that new data.
  const std::pair<std::wstring, std::string> cases[] = {
      {L"gdb = '" + place + L"/city.gdb/'\nfor name in ['points']: " + count(L"gdb + name"), "5"},
      {L"path = lambda name: '" + place + L"/city.gdb/' + name\n" + count(L"path('points')"), "5"},
      {each + count(L"f'" + place + L"/lots/{name}.shp'"), "42"},
      {each + count(L"'" + place + L"/lots/%s.shp' % name"), "42"},
      {each + count(L"'" + place + L"/lots/{}.shp'.format(name)"), "42"},
      {L"home = '" + place + L"'\n" + each + count(L"os.path.join(home, 'lots', name + '.shp')"), "42"},
      {L"home = '" + place + L"/lots'\n" + each + count(L"home + '/' + name + '.shp'"), "42"},
      {L"HOME = '" + place + L"'\nLOTS = HOME + '/lots'\ndef lots(name): return f'{LOTS}/{name}.shp'\n" +
           each + count(L"lots(name)"),
       "42"},
      {L"made = tovask.CreateScratchName('lots', '', 'FeatureClass', '" + place +
           L"/lots')\ntovask.CopyFeatures_sample('" + place + L"/lots/south.shp', made)\n" + count(L"made"),
       "2"},
      {L"LOTS = '" + place + L"/lots'\nfor path in [f'{LOTS}/{name}.shp' for name in ('north', 'south')]: " +
           count(L"path"),
       "42"},
      {L"tovask.env.workspace = '" + place + L"/lots'\nname = 'said.shp'\ntovask.CopyFeatures_sample('" +
           place + L"/lots/south.shp', name)\n" + count(L"name") + L"told += name\n",
       "2said.shp"},
      {L"home, name = os.path.split('" + place + L"/lots/north.shp')\n" +
           count(L"os.path.join(home, name.replace('north', 'south'))"),
       "2"},
      {L"home = '" + place + L"'\nfor name in 'ab':\n    made = f'{home}/{name}.shp'\n" +
           L"    tovask.CopyFeatures_sample(home + '/lots/north.shp', made)\n    " + count(L"made"),
       "44"}};
  std::vector<std::pair<std::wstring, std::string>> tools;
  for (const auto& [text, told] : cases) {
    // The tools are numbered, as several scripts tell the same and the text itself would be no
    // name for a tool.
    const std::wstring name = L"Tool" + std::to_wstring(tools.size());
    const auto tool = toolOf(qiroGPToolKindScript, name.c_str(), parametersOfCount());
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
        (L"import os, tovask\nfrom tovask import SearchCursor as rows\ntold = ''\n" + text +
         L"tovask.SetParameterAsText(1, told)\n")
            .c_str()));
    ASSERT_OK(tool->Store());
    tools.emplace_back(name, told);
  }
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  // The target is given relative to the current folder. Paths in the package must come out the
  // same as with a full one.
  const auto asSeenFromHere = std::filesystem::relative(package);
  ASSERT_OK(packToolboxes({toolbox}, asSeenFromHere)) << pendingError();
  // All scripts are packed in one go and none may give a message, so the text of the first message
  // is empty.
  EXPECT_EQ(textOf(messages.get(), 0), "");
  EXPECT_FALSE(holds(folder.path().string()));
  // The geodatabase is let go and then deleted along with lots, so the packed tools have only
  // their own copies to read.
  workspace.reset(), features.reset();
  for (const char* const gone : {"lots", "city.gdb"}) std::filesystem::remove_all(folder.path() / gone);
  for (const auto& [name, told] : tools)
    EXPECT_EQ(run(package / "v105/Town.tbx", name.c_str(), L"1"), told) << narrow(name);
}

// Names of data are words too, which scripts compare and tell.
TEST_F(PackedToolboxes, SayWhatTheySaidBefore) {
  // The same points lie in a geopackage as well, as names in a file and names in a geodatabase may
  // be packed in different ways.
  qiro::test::run("ogr2ogr '" + folder.path().string() + "/town.gpkg' '" + file() + "' points");
  for (const auto& [name, place] : {std::pair{L"Geodatabase", L"city.gdb"}, {L"File", L"town.gpkg"}}) {
    const auto tool = toolOf(qiroGPToolKindScript, name, parametersOfCount());
    // The name points is used as data and as a word: tell joins it to the count, the condition
    // compares it and the loop prints it. The answer "points5a.b 5 points" comes out only if the
    // word stays as it was while the data is still found; 'ab' checks that other texts are left
    // alone.
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
        (L"import tovask\ntovask.env.workspace = '" + folder.file(place) +
         L"'\ndef tell(data): return data + str(len(list(tovask.SearchCursor(data)))) + '.'.join('ab')\n"
         L"told = tell('points') if 'po' + 'ints' == 'points' else 'other'\n"
         L"for data in ['points']: told += ' %d %s' % (len(list(tovask.SearchCursor(data))), data)\n"
         L"tovask.SetParameterAsText(1, told)\n")
            .c_str()));
    ASSERT_OK(tool->Store());
  }
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  for (const wchar_t* const name : {L"Geodatabase", L"File"})
    EXPECT_EQ(run(package / "v105/Town.tbx", name, L"1"), "points5a.b 5 points");
}

// What a script makes on its way lies here since its last run, and comes along. Elsewhere it is made anew.
TEST_F(PackedToolboxes, WriteAndReadTheirOwnFiles) {
  const std::string place = folder.path().string();
  // The paths are put together in a module and reach the script in two ways, through places.PART
  // and through the star import as LOG and HOME.
  std::ofstream(folder.path() / "places.py")
      << "HOME = '" + place + "'\nLOG = HOME + '/run.log'\nPART = HOME + '/city.gdb/part'\n";
  // The steps depend on each other: points above the number go to part, part goes to whole, whole
  // is counted into the log and the log is read back. Reading old copies at any step would give
  // the old number.
  std::ofstream(folder.path() / "steps.py")
      << "import os, pathlib, places, tovask\nfrom places import *\n"
         "above = 'NUM > ' + tovask.GetParameterAsText(0)\n"
         "tovask.env.overwriteOutput = True\n"
         "tovask.CopyFeatures_sample(HOME + '/city.gdb/points', places.PART, above)\n"
         "tovask.env.workspace = places.HOME + '/city.gdb'\n"
         "tovask.CopyFeatures_sample('part', 'whole')\n"
         "with open(LOG, 'w') as log: log.write(str(len(list(tovask.SearchCursor('whole')))))\n"
         "note = pathlib.Path(places.HOME) / 'note.txt'\nnote.write_text('it ran')\n"
         "table = '" +
             place +
             "/part.dbf'\n"
             "tovask.CountFeatures_sample('whole', 'NUM', table)\n"
             "tovask.SetParameterAsText(1, open(LOG).read() + ' ' + str(os.path.exists(table)))\n";
  const auto tool = toolOf(qiroGPToolKindScript, L"Steps", parametersOfCount());
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"steps.py").c_str()));
  ASSERT_OK(tool->Store());
  // NUM above 1 leaves three points. This run also leaves part, whole, the log, the note and the
  // table behind in the source, just what packing then finds lying there.
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Steps", L"1"), "3 True");
  ASSERT_OK(packToolbox()) << pendingError();
  workspace.reset(), features.reset();
  for (const char* const gone : {"city.gdb", "run.log", "note.txt", "part.dbf", "places.py"})
    std::filesystem::remove_all(folder.path() / gone);
  // The number is another one than in the run before: above 2 leaves two points, while the files
  // that came along from that run would say 3.
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Steps", L"2"), "2 True") << "and not what the last run left";
  // Both files were deleted above. If they were there again, the packed script would have written
  // to the old place.
  for (const char* const file : {"run.log", "note.txt"})
    EXPECT_FALSE(std::filesystem::exists(folder.path() / file)) << file;
}

// Who may not write into such a package works in a copy of it.
TEST_F(PackedToolboxes, SayWhichOfTheirScriptsWrite) {
  // The output is derived and depends on rows, so it is the input itself. A tool of this shape
  // changes the data that it is given, even though its script here does nothing.
  const auto changed = parameterOf(L"changed", L"GPTableView", nullptr, qiroGPParameterTypeDerived,
                                   qiroGPParameterDirectionOutput);
  query<IGPParameterEdit>(changed)->AddDependency(L"rows");
  const auto mark = toolOf(qiroGPToolKindScript, L"Mark",
                           arrayOf<IGPParameter>({parameterOf(L"rows", L"GPTableView", nullptr), changed}));
  ASSERT_OK(query<IGPScriptText>(mark)->put_Text(L"import tovask\n"));
  ASSERT_OK(mark->Store());
  const auto tool = toolOf(qiroGPToolKindScript, L"Change", parametersOfCount());
  // The flag says whether the script writes to data that is packed. Outputs in scratch places or
  // at a path that the user gives do not count. A call of Mark does, because of its derived
  // output, and so does opening a packed file with 'a' after reading it.
  const std::pair<std::wstring, bool> cases[] = {
      {L"tovask.SearchCursor(points)", false},
      {L"tovask.CopyFeatures_sample(points, '%scratchGDB%/copy')", false},
      {L"tovask.UpdateCursor(points)", true},
      {L"tovask.env.workspace = '" + path() + L"'\ntovask.InsertCursor('points')", true},
      {L"tovask.SearchCursor(points)\ntovask.CopyFeatures_sample('%scratchGDB%/copy', points)", true},
      {L"tovask.CopyFeatures_sample(points, tovask.GetParameterAsText(0))", false},
      {L"open(tovask.GetParameterAsText(0) + '/log.txt', 'w')", false},
      {L"tovask.AddToolbox('" + folder.file(L"Town.tbx") + L"')\ntovask.Mark_town(points)", true},
      {L"tovask.env.workspace = '" + path() + L"'\nfor each in tovask.ListFeatureClasses():\n" +
           L"    tovask.CopyFeatures_sample(each, each + '_copy')",
       true},
      {L"open('" + folder.file(L"log.txt") + L"').read()\nopen('" + folder.file(L"log.txt") + L"', 'a')",
       true}};
  std::ofstream(folder.path() / "log.txt") << "first";
  for (const auto& [text, writes] : cases) {
    // One tool gets the next text in each round, so the name in the list of writers is Change
    // throughout.
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
        (L"import tovask\npoints = '" + path() + L"/points'\n" + text + L"\n").c_str()));
    ASSERT_OK(tool->Store());
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(packToolbox()) << pendingError();
    std::string writers;
    // The result is not checked: where no script writes, the file need not be there, and writers
    // stays empty.
    readFile((package / "v105/writes.txt").wstring(), writers);
    EXPECT_EQ(writers, writes ? "Change\n" : "") << narrow(text);
  }
}

// A name without a folder means other data where another script has set the workspace.
TEST_F(PackedToolboxes, ShareModulesThatReadInTheirWorkspaces) {
  const std::string place = folder.path().string();
  // The numbers of rows tell the data apart: lots has 2 rows in south, 1 in west and 5 in the
  // toolbox's folder, and other has 4. A 5 in an answer would mean that a name was looked for
  // beside the toolbox instead of in the workspace.
  for (const auto& [data, most] :
       {std::pair{"south/lots", "2"}, {"west/lots", "1"}, {"west/other", "4"}, {"lots", "5"}}) {
    std::filesystem::create_directories((folder.path() / data).parent_path());
    qiro::test::run("ogr2ogr '" + place + "/" + data + ".shp' '" + file() + "' points -where 'NUM < " + most +
                    "'");
  }
  const auto in = [&](const char* data) { return "tovask.env.workspace = '" + place + "/" + data + "'\n"; };
  const std::string count = "str(len(list(tovask.SearchCursor('lots.shp'))))\n";
  const std::string other = "str(len(list(tovask.SearchCursor('other.shp'))))\n";
  // The module sets no workspace by itself; count reads whatever is in force when it is called.
  // The cases below add a line that sets one, or leave it to the script that imports the module.
  const std::string module = "import tovask\ndef count(): return " + count;
  const std::string self = "tovask.SetParameterAsText(1, told)\n", imports = "import tovask, shared\n";
  // In the first case shared.count() gives 1 in west, and 2 where the second script sets south
  // after the import. In the second, only the second script sets a workspace. In the third, the
  // module is a tool's own script too. In the last, the import alone sets west for the second
  // script, which finds the 4 rows of other there.
  const struct {
    std::string shared, first;  // a tool runs the first script, or the shared one itself when that is empty
    std::string second, told;
  } cases[] = {
      {module + in("west"), imports + "told = shared.count()\n", in("south") + "told = shared.count()\n",
       "1 2"},
      {module, imports + "told = 'none'\n", in("south") + "told = shared.count()\n", "none 2"},
      {module + in("west") + "told = count()\n" + self, "", in("south") + "told = shared.count()\n", "1 2"},
      {module + in("west") + "told = count()\n" + self, "", "told = " + other, "1 4"}};
  for (const auto& [shared, first, second, told] : cases) {
    std::ofstream(folder.path() / "shared.py") << shared;
    std::ofstream(folder.path() / "first.py") << first << self;
    std::ofstream(folder.path() / "second.py") << imports << second << self;
    // Where first is empty the tool runs shared.py itself, so the module is packed both as a
    // script and as something that another script imports.
    for (const auto& [name, script] :
         {std::pair{L"First", first.empty() ? L"shared.py" : L"first.py"}, {L"Second", L"second.py"}}) {
      const auto tool = toolOf(qiroGPToolKindScript, name, parametersOfCount());
      ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(script).c_str()));
      ASSERT_OK(tool->Store());
    }
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(packToolbox()) << pendingError();
    EXPECT_FALSE(holds(place));
    EXPECT_EQ(run(package / "v105/Town.tbx", L"First", L"1") + " " +
                  run(package / "v105/Town.tbx", L"Second", L"1"),
              told);
    // The names First and Second are used again in the next round, so both tools are deleted here.
    for (const wchar_t* const name : {L"First", L"Second"}) {
      ComPtr<IGPTool> tool;
      ASSERT_OK(toolbox->OpenTool(name, tool.out()));
      ASSERT_OK(toolbox->DeleteTool(tool.get()));
    }
  }
}

// Packages may be read-only: geodatabases that a script makes lie in a copy then.
TEST_F(PackedToolboxes, MakeGeodatabasesElsewhere) {
  const auto tool = toolOf(qiroGPToolKindScript, L"New", parametersOfCount());
  // The script makes new.gdb, takes it as its workspace and then reads and writes there by a bare
  // name. All three steps have to agree on the same place once the geodatabase is made elsewhere.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      (L"import tovask\nhome = '" + folder.path().wstring() +
       L"'\ntovask.env.overwriteOutput = True\ntovask.CreateFileGDB_management(home, 'new')\n"
       L"tovask.env.workspace = home + '/new.gdb'\n"
       L"tovask.CopyFeatures_sample(home + '/city.gdb/points', 'copy')\n"
       L"tovask.SetParameterAsText(1, len(list(tovask.SearchCursor('copy'))))\n")
          .c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  test::run("chmod -R a-w '" + package.string() + "'");
  EXPECT_EQ(run(package / "v105/Town.tbx", L"New", L"1"), "5");
  // The run succeeded, yet new.gdb is neither in the package nor in the old folder, so it was made
  // in a third place.
  EXPECT_FALSE(std::filesystem::exists(package / "v105/new.gdb"));
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "new.gdb"));
}

// A text can be a list of data. What a settings file names stays behind, and is told.
TEST_F(PackedToolboxes, BringDataThatTextsAndSettingsName) {
  // The preset names points twice and then a geodatabase that does not exist. The missing one must
  // not keep the others from being packed.
  const auto tool = toolOf(
      qiroGPToolKindScript, L"Sum",
      arrayOf<IGPParameter>({parameterOf(L"all", L"GPString",
                                         valueOf(L"GPString", (path(L"points") + L";" + path(L"points") +
                                                               L";" + folder.file(L"gone.gdb/gone"))
                                                                  .c_str()),
                                         qiroGPParameterTypeOptional),
                             parameterOf(L"count", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                         qiroGPParameterDirectionOutput)}));
  // The script opens this file, so it is known to belong to the tool, but what it names in turn is
  // only told.
  std::ofstream(folder.path() / "layers.json")
      << "{'more': '" + folder.path().string() + "/city.gdb/points'}";
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      (L"import tovask\nopen('" + folder.file(L"layers.json") +
       L"')\nfor each in tovask.GetParameterAsText(0).split(';')[:2]:\n"
       L"    tovask.SetParameterAsText(1, len(list(tovask.SearchCursor(each))))\n")
          .c_str()));
  ASSERT_OK(tool->Store());
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    // The block ends the collecting of messages with the packing, so that the run further down
    // adds none.
    const RunningMessages running(messages.get());
    ASSERT_OK(packToolbox()) << pendingError();
  }
  std::string told;
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) told += textOf(messages.get(), i) + "\n";
  EXPECT_NE(told.find("'layers.json' names"), std::string::npos) << told;
  EXPECT_NE(told.find("gone.gdb/gone' names"), std::string::npos) << told;
  workspace.reset(), features.reset();
  std::filesystem::remove_all(folder.path() / "city.gdb");
  // No value is passed, so the preset list is used. The script reads its first two entries, and
  // each has five rows.
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Sum", nullptr), "5");
}

// What a Python toolbox says of itself is read and never run: paths in it stay plain texts.
TEST_F(PackedToolboxes, BringTheDefaultsOfPythonToolboxes) {
  // The path is the default of a parameter, in a description that is only read. An expression that
  // joins folders would have no value there, so it has to remain one plain text.
  std::ofstream(folder.path() / "Garden.pyt")
      << "import tovask\ntoolbox = {'alias': 'garden'}\n"
         "tools = [{'name': 'Water', 'parameters': [{'name': 'beds', 'type': 'DEFeatureClass', 'value': '" +
             folder.path().string() + "/city.gdb/points'}]}]\ndef Water(): pass\n";
  const auto tool = toolOf(qiroGPToolKindScript, L"Call", parametersOfCount());
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      (L"import tovask\ntovask.AddToolbox('" + folder.file(L"Garden.pyt") + L"')\ntovask.Water_garden()\n")
          .c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  const auto elsewhere = folder.path() / "else where";
  std::filesystem::rename(package, elsewhere);
  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> water;
  ComPtr<IArray> parameters;
  ComPtr<IGPValue> beds;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((elsewhere / "v105/Garden.pyt").wstring().c_str(), opened.out()))
      << pendingError();
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Water", water.out()));
  ASSERT_OK(water->get_ParameterInfo(parameters.out()));
  ASSERT_OK(elementAt<IGPParameter>(parameters.get(), 0)->get_Value(beds.out()));
  // The package was moved after it was made, and the default still has to come out as a full path
  // in the new folder.
  EXPECT_EQ(textOf(beds), (elsewhere / "v105/city.gdb/points").wstring());
}

// Rows that are a value go with it, and do not say where they came from.
TEST_F(PackedToolboxes, BringRowsWithoutTheirOldPlace) {
  // Both types hold rows as their value. They are filled from a path here, which the value could
  // go on naming after the rows were copied into the package.
  for (const wchar_t* const type : {L"GPRecordSet", L"GPFeatureRecordSetLayer"}) {
    const auto rows = valueOf(type, path(L"points").c_str());
    const auto tool =
        toolOf(qiroGPToolKindScript, type, arrayOf<IGPParameter>({parameterOf(L"rows", type, rows)}));
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
    ASSERT_OK(tool->Store());
  }
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
}

// A script in the toolbox itself, which calls a tool of another toolbox.
TEST_F(PackedToolboxes, BringTheToolboxesThatTheirScriptsCall) {
  addScript();
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> other;
  ComPtr<IGPTool> count;
  ASSERT_OK(toolbox->OpenTool(L"Count", count.out()));
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Other", L"other", other.out()));
  // Other gets a copy of Count, which still runs count.py. The script of Call names only
  // Other.tbx, so packing has to go from the call to the toolbox, from there to the script and on
  // to the module parts.py.
  ASSERT_OK(query<IGPToolCopy>(count)->CopyTo(other.get(), nullptr));
  const auto tool = toolOf(qiroGPToolKindScript, L"Call", parametersOfCount());
  // The word found goes before the number, so the answer shows that Call ran and got its number
  // from the other tool.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      (L"import tovask\ntovask.AddToolbox('" + folder.file(L"Other.tbx") +
       L"')\nfound = tovask.Count_other(tovask.GetParameterAsText(0))\n"
       L"tovask.SetParameterAsText(1, 'found ' + found.GetOutput(0))\n")
          .c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Call", L"2"), "found 2");
  ASSERT_OK(packToolbox()) << pendingError();
  // city.gdb is not deleted below. This check, and not the last run, shows that the copies do not
  // read the source's data.
  EXPECT_FALSE(holds(folder.path().string()));
  toolbox.reset(), other.reset(), count.reset();
  for (const char* const gone : {"Town.tbx", "Other.tbx", "count.py", "parts.py"})
    std::filesystem::remove(folder.path() / gone);
  EXPECT_EQ(run(package / "v105" / "Town.tbx", L"Call", L"1"), "found 3");
}

// What a model reads is packed; what it makes goes to the scratch places of whoever runs it. Other tests run there beside
// this one, and use other names.
TEST_F(PackedToolboxes, WriteWhereTheyRun) {
  // CopyFeatures_sample stands for a step that reads one dataset and makes another.
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> copying;
  ComPtr<IToolModel> model;
  ComPtr<IArray> parameters;
  const auto tool = toolOf(
      qiroGPToolKindModel, L"Copy",
      arrayOf<IGPParameter>({parameterOf(L"unused", L"GPString", nullptr),
                             parameterOf(L"out_features", L"DEFeatureClass", nullptr,
                                         qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)}));
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(process->get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    BString name;
    ComPtr<IGPDataType> type;
    ComPtr<IGPValue> value;
    parameter->get_Name(name.out()), parameter->get_DataType(type.out());
    const bool isInput = name == L"in_features";
    // The other parameters of the tool get no value and keep what they have.
    if (!isInput && name != L"out_features") continue;
    // The value is made by the parameter's own data type, so it fits whatever type the tool
    // declares for its input.
    ASSERT_OK(
        type->CreateValue(folder.file(isInput ? L"city.gdb/points" : L"madethere.shp").c_str(), value.out()));
    const auto variable = create<IGPVariable>(CLSID_GPVariable);
    // The output's variable has the name of the model's parameter out_features, which is how the
    // path of the process becomes the model's answer.
    variable->put_Name(name), variable->putref_DataType(type.get()), variable->putref_Value(value.get());
    ASSERT_OK(process->PutValue(name, query<IGPValue>(variable).get()));
  }
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  // The x goes to the parameter unused, which nothing reads. Before packing, the output still
  // lands where the model says, in the source's folder.
  ASSERT_EQ(run(folder.path() / "Town.tbx", L"Copy", L"x"), folder.path().string() + "/madethere.shp");
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  workspace.reset(), features.reset(), toolbox.reset();
  std::filesystem::remove_all(folder.path() / "city.gdb");
  const std::string made = run(package / "v105" / "Town.tbx", L"Copy", L"x");
  // The file keeps its name and only the folder changes.
  EXPECT_TRUE(made.ends_with("/madethere.shp")) << made;
  EXPECT_FALSE(made.starts_with(folder.path().string())) << made;
}

// Two processes make data of one name in two folders, and a third one reads the first. What lies there since
// the last run is not taken for it.
TEST_F(PackedToolboxes, KeepWhatTheyMakeOnTheWayApart) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPTool> copying;
  ComPtr<IToolModel> model;
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  const auto tool = toolOf(qiroGPToolKindModel, L"Steps", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  for (const char* const each : {"x", "y"}) std::filesystem::create_directory(folder.path() / each);
  // The outputs of the first two steps share the name part.shp and differ only in their folders
  // and rows. The third step reads the one in x.
  for (const auto& [input, output, where] : {std::tuple{L"city.gdb/points", L"x/part.shp", L"NUM > 3"},
                                             std::tuple{L"city.gdb/points", L"y/part.shp", L"NUM < 3"},
                                             std::tuple{L"x/part.shp", L"whole.shp", L""}}) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(process->putref_Tool(copying.get()));
    ASSERT_OK(
        process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", folder.file(input).c_str()).get()));
    ASSERT_OK(
        process->PutValue(L"out_features", valueOf(L"DEFeatureClass", folder.file(output).c_str()).get()));
    ASSERT_OK(process->PutValue(L"where", valueOf(L"GPSQLExpression", where).get()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  }
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  // In the first round x/part.shp does not exist when the toolbox is packed. In the second it lies
  // there as if the model had been run before. The packed steps have to be the same both times.
  for (const bool hasRun : {false, true}) {
    // These are all the points and not the ones above 3 that the first step would make, as a
    // leftover may well differ.
    if (hasRun)
      qiro::test::run("ogr2ogr '" + folder.path().string() + "/x/part.shp' '" + file() + "' points");
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(packToolbox()) << pendingError();
    ComPtr<IUnknown> opened;
    ComPtr<IGPTool> packed;
    ComPtr<IEnumMdProcess> processes;
    std::string places;
    ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                  ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
    ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Steps", packed.out()));
    ASSERT_OK(query<IGPModelTool>(packed)->get_Model(model.out()));
    ASSERT_OK(model->get_Processes(processes.out()));
    for (ComPtr<IMdProcess> process; processes->Next(process.out()) == S_OK;) {
      ComPtr<IGPValue> input, output;
      ASSERT_OK(process->GetValue(L"in_features", input.out()));
      ASSERT_OK(process->GetValue(L"out_features", output.out()));
      const std::string from = narrow(textOf(input).view());
      // Paths into the package are shortened to the word data, since it matters only which inputs
      // lead to a scratch place.
      places += (from.starts_with("%") ? from : "data") + " > " + narrow(textOf(output).view()) + "\n";
    }
    // In one scratch folder the two names would collide, so the second becomes part_1.shp. The
    // third step has to go on reading part.shp, the output of the first.
    EXPECT_EQ(places,
              "data > %scratchFolder%/part.shp\n"
              "data > %scratchFolder%/part_1.shp\n"
              "%scratchFolder%/part.shp > %scratchFolder%/whole.shp\n");
  }
}

// One step copies what lies within the extent, and a later one asks for rows by their ids, or by all of another table.
TEST_F(PackedToolboxes, BringTheRowsThatLaterStepsAskFor) {
  const std::wstring lots = folder.file(L"lots.shp"), wells = path(L"wells");
  ComPtr<IGPTool> copying;
  ComPtr<IToolModel> model;
  createPoints(L"wells", 9);
  // lots.shp is made from wells, so both have the same nine rows, once in a file and once in a
  // table.
  qiro::test::run("ogr2ogr '" + folder.path().string() + "/lots.shp' '" + file() + "' wells");
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copying.out()));
  const auto tool = toolOf(qiroGPToolKindModel, L"Choose", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  // The first two steps read by the extent alone. The third asks for a row of lots by its id, and
  // the fourth compares points with all of wells in a subquery. So the later steps limit what
  // packing may do to data that the earlier ones name.
  for (const auto& [input, where] : {std::pair{lots, L""},
                                     {wells, L""},
                                     {lots, L"FID = 3"},
                                     {path(L"points"), L"NUM IN (SELECT NUM - 4 FROM wells)"}}) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(process->putref_Tool(copying.get()));
    ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", input.c_str()).get()));
    ASSERT_OK(process->PutValue(L"out_features", valueOf(L"DEFeatureClass", L"%scratchGDB%/made").get()));
    ASSERT_OK(process->PutValue(L"where", valueOf(L"GPSQLExpression", where).get()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  }
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ConsolidateProjectClass packing;
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  const auto set = create<ISet>(CLSID_Set);
  // Of the nine rows only two lie within this extent.
  ASSERT_OK(extent->PutCoords(2.5, 2.5, 4.5, 4.5));
  set->Add(toolbox.get());
  ASSERT_OK(packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), extent.get(),
                                         false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  // ogrinfo heads each row with its id behind a colon. sed keeps that number and tr joins the
  // lines, so the ids 3 and 4 come out as 34.
  const auto idsOf = [&](const std::string& file, const std::string& layer) {
    return qiro::test::run("cd '" + package.string() + "'; ogrinfo -ro -q " + file + " " + layer +
                           " | sed -n 's/OGRFeature.*://p' | tr -d '\n'");
  };
  // The extent leaves two rows, and they keep their ids 3 and 4. Numbered anew they would be 0 and
  // 1, and FID = 3 in the third step would find nothing.
  EXPECT_EQ(idsOf("commondata/*/lots.shp", "lots"), "34");
  // The subquery needs the rows outside the extent as well: NUM - 4 in wells must cover all
  // numbers of points. So all nine rows stay, counted from 1 in a geopackage.
  EXPECT_EQ(idsOf("v105/city.gdb/geodatabase.gpkg", "wells"), "123456789");
}

TEST_F(PackedToolboxes, KeepTheIdsThatScriptsReadFromRows) {
  const std::string lots = folder.path().string() + "/lots.shp";
  qiro::test::run("ogr2ogr '" + lots + "' '" + file() + "' points");
  const auto tool = toolOf(qiroGPToolKindScript, L"Ids", arrayOf<IGPParameter>({}));
  // No condition asks for ids here. The script reads row.FID itself, which is reason enough to
  // keep them.
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      fromUtf8("import tovask\nfor row in tovask.SearchCursor('" + lots + "'): print(row.FID)\n").c_str()));
  ASSERT_OK(tool->Store());
  ConsolidateProjectClass packing;
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  const auto set = create<ISet>(CLSID_Set);
  ASSERT_OK(extent->PutCoords(2.5, 2.5, 4.5, 4.5));
  set->Add(toolbox.get());
  ASSERT_OK(packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), extent.get(),
                                         false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  // The copy is looked for by its name, as its folder in the package is not settled here. The two
  // rows in the extent are still 3 and 4 and were not numbered anew.
  EXPECT_EQ(qiro::test::run("cd '" + package.string() + "'; ogrinfo -ro -q $(find . -name lots.shp) lots" +
                            " | sed -n 's/OGRFeature.*://p' | tr -d '\n'"),
            "34");
}

// Names in the model's workspace, places that its settings stand for, and data that only settings name.
TEST_F(PackedToolboxes, BringWhatTheirSettingsMean) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPTool> copying;
  ComPtr<IToolModel> model;
  ComPtr<IGPVariableManager> manager;
  qiro::test::run("ogr2ogr '" + folder.path().string() + "/mask.shp' '" + file() + "' points");
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  const auto tool = toolOf(qiroGPToolKindModel, L"Within", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(model->get_VariableManager(manager.out()));
  const auto settings = query<IGPEnvironmentManager>(manager);
  // The workspace gives bare names their meaning, mask.shp is named by no step but only by its
  // setting, and scratchFolder is a place of this machine.
  for (const auto& [name, value] :
       {std::pair{L"workspace", folder.file(L"city.gdb")}, std::pair{L"mask", folder.file(L"mask.shp")},
        std::pair{L"scratchFolder", folder.path().wstring()}}) {
    ComPtr<IGPEnvironment> setting;
    ASSERT_OK(settings->FindEnvironment(name, setting.out()));
    ASSERT_OK(settings->SetEnvironmentValue(setting.get(), Variant(value.c_str())));
  }
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->put_Name(L"dots"), variable->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
  variable->putref_Value(valueOf(L"DEFeatureClass", L"%workspace%/points").get());
  // The three inputs lean on settings in different ways: a bare name is found in the workspace, a
  // variable holds %workspace% and the last begins with %packageWorkspace%.
  for (const auto& input : {valueOf(L"GPFeatureLayer", L"points"), query<IGPValue>(variable),
                            valueOf(L"GPFeatureLayer", L"%packageWorkspace%/mask.shp")}) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(process->putref_Tool(copying.get()));
    ASSERT_OK(process->PutValue(L"in_features", input.get()));
    ASSERT_OK(process->PutValue(L"out_features", valueOf(L"DEFeatureClass", L"made").get()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  }
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));

  // The package is moved before it is opened, so paths that are right only in the old folder fail
  // the checks.
  const std::filesystem::path moved = folder.path() / "moved";
  std::filesystem::rename(package, moved);
  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  ComPtr<IEnumMdProcess> processes;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((moved / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Within", packed.out()));
  ASSERT_OK(query<IGPModelTool>(packed)->get_Model(model.out()));
  ASSERT_OK(model->get_Processes(processes.out()));
  for (ComPtr<IMdProcess> process; processes->Next(process.out()) == S_OK;) {
    ComPtr<IGPValue> input, own;
    ASSERT_OK(process->GetValue(L"in_features", input.out()));
    // An input may still be a variable, and the value in it is what has to name data.
    ASSERT_OK(GPFunctionBase::UnpackGPValue(input.get(), own.out()));
    // Two checks are needed: the path has to lie in the moved package, and there has to be data
    // there.
    EXPECT_TRUE(textOf(own).StartsWith(moved.wstring())) << narrow(textOf(own).view());
    EXPECT_TRUE(consolidation::exists(packageRun, own)) << narrow(textOf(own).view());
  }
  ASSERT_OK(model->get_VariableManager(manager.out()));
  // The mask came along although only a setting names it.
  EXPECT_TRUE(
      FileExists(GPFunctionBase::GetStringEnv(query<IGPEnvironmentManager>(manager).get(), L"mask").view()));
  // The scratch folder of the source machine means nothing elsewhere, so the setting is emptied
  // and the machine's own applies.
  EXPECT_EQ(GPFunctionBase::GetStringEnv(query<IGPEnvironmentManager>(manager).get(), L"scratchFolder"), L"");
}

// A model's user says which data a path means: all that he may say comes along.
TEST_F(PackedToolboxes, LetTheirUsersSayWhichDataTheyMean) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPTool> copying;
  createPoints(L"wells", 2);
  // all_points.shp and all_wells.shp are the files between which %which% chooses; in city.gdb it
  // chooses between two tables.
  for (const char* const name : {"points", "wells"})
    qiro::test::run("ogr2ogr '" + folder.path().string() + "/all_" + name + ".shp' '" + file() + "' " + name);
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  // The variable stands for a whole table's name in one model and for a part of a file's name in
  // the other. In both, each dataset that may fit has to come along, not only the preset points.
  for (const auto& [name, data] : {std::pair{L"Table", L"city.gdb/%which%"}, {L"File", L"all_%which%.shp"}}) {
    ComPtr<IToolModel> model;
    const auto which = create<IGPVariable>(CLSID_GPVariable), made = create<IGPVariable>(CLSID_GPVariable);
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto tool = toolOf(
        qiroGPToolKindModel, name,
        arrayOf<IGPParameter>({parameterOf(L"which", L"GPString", valueOf(L"GPString", L"points")),
                               parameterOf(L"made", L"DEFeatureClass", nullptr, qiroGPParameterTypeDerived,
                                           qiroGPParameterDirectionOutput)}));
    // The variable is called like the model's first parameter, so what the user gives takes the
    // place of %which% in the input and the output.
    which->put_Name(L"which"), which->putref_DataType(dataTypeByName(L"GPString").get());
    which->putref_Value(valueOf(L"GPString", L"points").get());
    made->put_Name(L"made"), made->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
    made->putref_Value(valueOf(L"DEFeatureClass", (folder.file(name) + L"_%which%.shp").c_str()).get());
    ASSERT_OK(process->putref_Tool(copying.get()));
    ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", folder.file(data).c_str()).get()));
    ASSERT_OK(process->PutValue(L"out_features", query<IGPValue>(made).get()));
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddVariable(which.get()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    ASSERT_OK(tool->Store());
  }
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  for (const wchar_t* const name : {L"Table", L"File"}) {
    for (const auto& [which, rows] : {std::pair{L"points", "5"}, {L"wells", "2"}}) {
      const std::string made = run(package / "v105/Town.tbx", name, which);
      // The number of rows, 5 for points and 2 for wells, tells which data was copied, whatever
      // the output is called.
      EXPECT_NE(qiro::test::run("ogrinfo -so -al '" + made + "'").find("Count: " + std::string(rows)),
                std::string::npos)
          << made;
    }
  }
}

// Their user says in which folder the outputs go. Who says nothing finds them in the scratch folder.
TEST_F(PackedToolboxes, WriteWhereTheirUsersSay) {
  const auto home = folder.file(L"home");
  const auto place = create<IGPVariable>(CLSID_GPVariable);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> copying;
  ComPtr<IToolModel> model;
  std::filesystem::create_directory(home);
  // A file of an earlier run lies in the output folder, so packing that folder as an input would
  // bring it along.
  std::ofstream(folder.path() / "home" / "old.txt") << "of an earlier run";
  const auto tool =
      toolOf(qiroGPToolKindModel, L"Copy",
             arrayOf<IGPParameter>({parameterOf(L"place", L"DEFolder", valueOf(L"DEFolder", home.c_str()),
                                                qiroGPParameterTypeOptional)}));
  // The variable has the same name and the same preset as the parameter. In the path of the
  // output, %place% is replaced by whichever folder the user gives.
  place->put_Name(L"place"), place->putref_DataType(dataTypeByName(L"DEFolder").get());
  place->putref_Value(valueOf(L"DEFolder", home.c_str()).get());
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", path(L"points").c_str()).get()));
  ASSERT_OK(process->PutValue(L"out_features", valueOf(L"DEFeatureClass", L"%place%/said.shp").get()));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddVariable(place.get()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(std::filesystem::exists(package / "v105/home")) << "nobody reads that";
  std::filesystem::remove_all(home);
  // The old folder is gone and another one is given. The model has no output parameter, so a good
  // run tells an empty text, and the file itself has to be looked for.
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Copy", folder.path().wstring().c_str()), "");
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "said.shp"));
  // The file is removed so that the next check speaks of the second run alone.
  std::filesystem::remove(folder.path() / "said.shp");
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Copy", nullptr), "");
  // Without a folder from the user the output must not land in the folder that the run before was
  // given.
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "said.shp"));
}

// Models are packed one by one; what their texts name may be a variable of the models that run them.
TEST_F(PackedToolboxes, FindWhatTheModelsAroundThemName) {
  const auto count = [] {
    return parameterOf(L"count", L"GPString", nullptr, qiroGPParameterTypeDerived,
                       qiroGPParameterDirectionOutput);
  };
  const auto variable = [](const wchar_t* name, const wchar_t* type, const wchar_t* text) {
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(name), made->putref_DataType(dataTypeByName(type).get());
    made->putref_Value(valueOf(type, text).get());
    return made;
  };
  // Makes a model of one step. data is preset for the step where it is given, and own becomes a
  // variable of the model; null leaves either out. The derived count of the step is passed up
  // under the same name, so it can be read from the outermost model.
  const auto modelOf = [&](const wchar_t* name, IGPTool* step, const wchar_t* data, IGPVariable* own) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto tool = toolOf(qiroGPToolKindModel, name, arrayOf<IGPParameter>({count()}));
    ComPtr<IToolModel> model;
    EXPECT_OK(process->putref_Tool(step));
    EXPECT_OK(data ? process->PutValue(L"data", valueOf(L"DEFeatureClass", data).get()) : S_OK);
    const auto counted = variable(L"count", L"GPString", nullptr);
    EXPECT_OK(process->PutValue(L"count", query<IGPValue>(counted).get()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    EXPECT_OK(own ? query<IToolModelEdit>(model)->AddVariable(own) : S_OK);
    EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
    return tool;
  };
  createPoints(L"wells", 2);
  const auto tally =
      toolOf(qiroGPToolKindScript, L"Tally",
             arrayOf<IGPParameter>({parameterOf(L"data", L"DEFeatureClass", nullptr), count()}));
  ASSERT_OK(query<IGPScriptText>(tally)->put_Text(
      L"import tovask\nrows = list(tovask.SearchCursor(tovask.GetParameterAsText(0)))\n"
      L"tovask.SetParameterAsText(1, len(rows))\n"));
  ASSERT_OK(tally->Store());
  // Neither model has a variable for its % name: InPlace leaves the workspace open and OfName the
  // table. Packed alone, neither path can be resolved.
  const auto inPlace = modelOf(L"InPlace", tally.get(), L"%place%/points", nullptr),
             ofName = modelOf(L"OfName", tally.get(), path(L"%which%").c_str(), nullptr);
  const auto place = variable(L"place", L"DEWorkspace", folder.file(L"city.gdb").c_str()),
             which = variable(L"which", L"GPString", L"wells");
  // The models around them give the names a meaning, city.gdb for place and wells for which.
  // Packing has to learn of these before it settles what the inner paths name.
  modelOf(L"Place", inPlace.get(), nullptr, place.get());
  modelOf(L"Which", ofName.get(), nullptr, which.get());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  workspace.reset(), features.reset();
  std::filesystem::remove_all(folder.path() / "city.gdb");
  // 5 rows are those of points and 2 those of wells, so each inner model found the data that its
  // outer one means.
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Place", nullptr), "5");
  EXPECT_EQ(run(package / "v105/Town.tbx", L"Which", nullptr), "2");
}

// Each member of a list may leave a part to variables.
TEST_F(PackedToolboxes, BringListsWithVariables) {
  ComPtr<IToolModel> model;
  const auto list = L"GPMultiValue(DEFeatureClass)";
  const auto which = create<IGPVariable>(CLSID_GPVariable);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  const auto script =
      toolOf(qiroGPToolKindScript, L"List", arrayOf<IGPParameter>({parameterOf(L"data", list, nullptr)}));
  const auto tool = toolOf(qiroGPToolKindModel, L"Steps",
                           arrayOf<IGPParameter>({parameterOf(L"which", L"GPString", nullptr)}));
  createPoints(L"wells", 2);
  ASSERT_OK(query<IGPScriptText>(script)->put_Text(L"print('listed')"));
  ASSERT_OK(script->Store());
  which->put_Name(L"which"), which->putref_DataType(dataTypeByName(L"GPString").get());
  which->putref_Value(valueOf(L"GPString", L"points").get());
  ASSERT_OK(process->putref_Tool(script.get()));
  // The list is one text with two members. The first leaves the table's name to which, the second
  // is a complete path, and both lie in the same old geodatabase.
  ASSERT_OK(
      process->PutValue(L"data", valueOf(list, (path(L"%which%") + L";" + path(L"wells")).c_str()).get()));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddVariable(which.get()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  // Replacing the variable by points would bring the right data but take the choice from the
  // model's user, so the text has to keep %which%.
  EXPECT_TRUE(holds("%which%"));
}

// Data to choose from, and the script that checks what was chosen, are the tool's like all else.
TEST_F(PackedToolboxes, BringTheirChoicesAndWhatChecksThem) {
  // One parameter has the choices directly and the other has them inside a composite domain, so
  // the packed path has to be put into both.
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  const auto columns = create<IGPCompositeDomain>(CLSID_GPCompositeDomain);
  ASSERT_OK(choices->AddCode(valueOf(L"DEFeatureClass", path(L"points").c_str()).get(), L"Points"));
  ASSERT_OK(columns->AddDomain(query<IGPDomain>(choices).get()));
  const auto chosen = parameterOf(L"points", L"DEFeatureClass", nullptr),
             others = parameterOf(L"others", L"DEFeatureClass", nullptr);
  ASSERT_OK(query<IGPParameterEdit>(chosen)->putref_Domain(query<IGPDomain>(choices).get()));
  ASSERT_OK(query<IGPParameterEdit>(others)->putref_Domain(query<IGPDomain>(columns).get()));
  const auto tool = toolOf(qiroGPToolKindScript, L"Choose", arrayOf<IGPParameter>({chosen, others}));
  const std::wstring script = L"import tovask\nrows = tovask.SearchCursor('" + path(L"points") + L"')\n";
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
  // The validation script is a text of its own beside the script that the tool runs, and names
  // data just the same.
  ASSERT_OK(query<IGPScriptTool>(tool)->put_ValidationScript(script.c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));

  std::filesystem::rename(package, folder.path() / "moved");
  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  ComPtr<IArray> parameters;
  BString validation;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox(folder.file(L"moved/v105/Town.tbx").c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Choose", packed.out()));
  ASSERT_OK(query<IGPScriptTool>(packed)->get_ValidationScript(validation.out()));
  // The script finds its data from the package's workspace at run time, so it goes on working
  // after the move above.
  EXPECT_NE(narrow(validation.view()).find("packageWorkspace,'city.gdb/points')"), std::string::npos);
  ASSERT_OK(packed->get_ParameterInfo(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPDomain> domain;
    ComPtr<IGPValue> value;
    ASSERT_OK(parameter->get_Domain(domain.out()));
    const auto all = query<IGPCompositeDomain>(domain);
    // The composite domain is opened to its first member, so that the same check serves both
    // parameters.
    ASSERT_OK(all ? all->get_Domain(0, domain.out()) : S_OK);
    ASSERT_OK(query<IGPCodedValueDomain>(domain)->get_Value(0, value.out()));
    // The values in the domains come out as full paths in the moved folder, not in the one where
    // the package was made.
    EXPECT_EQ(textOf(value), folder.file(L"moved/v105/city.gdb/points"));
  }
}

TEST_F(PackedToolboxes, LeadToServersThatDoNotAnswerNow) {
  // The connection leads to a port of this machine at which no server is expected, so packing
  // cannot ask what roads is and has to go by the path alone.
  std::ofstream(folder.path() / "town.pld") << "SERVER=127.0.0.1\nINSTANCE=sde:postgresql:127.0.0.1,"
                                               "1\nDATABASE=town\nUSER=a\nPASSWORD=secretmark\n";
  std::ofstream(folder.path() / "gis.vqc") << "url=http://127.0.0.1:1/services;user=a;password=secretmark";
  const std::wstring roads = folder.file(L"town.pld/roads"), plans = folder.file(L"gis.vqc/Plans.MapServer");
  // The same connection is named as a feature class, as a layer and as a workspace. The service is
  // named in a plain text, which has no type to tell that it is data.
  const auto parameters = arrayOf<IGPParameter>(
      {parameterOf(L"roads", L"DEFeatureClass", valueOf(L"DEFeatureClass", roads.c_str())),
       parameterOf(L"layer", L"GPFeatureLayer", valueOf(L"GPFeatureLayer", roads.c_str())),
       parameterOf(L"place", L"DEWorkspace", valueOf(L"DEWorkspace", folder.file(L"town.pld").c_str())),
       parameterOf(L"plans", L"GPString", valueOf(L"GPString", plans.c_str()))});
  const auto tool = toolOf(qiroGPToolKindScript, L"Ask", parameters);
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text((L"roads = '" + roads + L"'\n").c_str()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(packToolbox()) << pendingError();
  // The connection files come along under their names, but the password that the test wrote into
  // them must not be found in the package.
  EXPECT_FALSE(holds(folder.path().string()) || holds("secretmark"));

  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  ComPtr<IArray> values;
  BString script;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Ask", packed.out()));
  ASSERT_OK(packed->get_ParameterInfo(values.out()));
  ASSERT_OK(query<IGPScriptText>(packed)->get_Text(script.out()));
  const std::wstring place = (package / "v105/town.pld").wstring();
  std::wstring told;
  for (const auto& parameter : elementsOf<IGPParameter>(values)) {
    ComPtr<IGPValue> value;
    parameter->get_Value(value.out());
    told += textOf(value.get()).str() + L"|";
  }
  // The values that are data come out as full paths through the packed town.pld. The text stays a
  // text and names its place by %packageWorkspace%.
  EXPECT_EQ(told, place + L"/roads|" + place + L"/roads|" + place +
                      L"|%packageWorkspace%/gis.vqc/Plans.MapServer|");
  EXPECT_NE(script.view().find(L"os.path.join(tovask.env.packageWorkspace,'town.pld/roads')"),
            std::wstring_view::npos);
}

// Data that is not here is missed where the package would have it, and nothing says where it was.
TEST_F(PackedToolboxes, ForgetWhereMissingDataWas) {
  // A missing file and a missing table are tried, as the path of the latter goes on within a
  // geodatabase. The words old place stand for all that has to be forgotten.
  for (const auto& [name, place] :
       {std::pair{L"File", L"old place/gone.shp"}, {L"Table", L"old place/gone.gdb/t"}}) {
    const auto gone = valueOf(L"DEFeatureClass", folder.file(place).c_str());
    const auto tool = toolOf(qiroGPToolKindScript, name,
                             arrayOf<IGPParameter>({parameterOf(L"in", L"DEFeatureClass", gone)}));
    ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
    ASSERT_OK(tool->Store());
  }
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds("old place"));
  // The name of the data is kept behind a folder called missing, so that who opens the package
  // still learns what is not there.
  EXPECT_TRUE(holds("missing\\gone.shp"));
  EXPECT_TRUE(holds("missing\\gone.gdb\\t"));
  EXPECT_NE(textOf(messages.get(), 0).find("gone.shp' is not there"), std::string::npos);
}

// Nobody changes what people have written. They are told where it names this machine.
TEST_F(PackedToolboxes, TellWhichTextsNameTheOldPlace) {
  const auto gone = valueOf(L"GPString", folder.file(L"gone.txt").c_str());
  const auto tool =
      toolOf(qiroGPToolKindScript, L"Note", arrayOf<IGPParameter>({parameterOf(L"file", L"GPString", gone)}));
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\n"));
  // The description is prose that a person wrote, and it ends with a path of this machine. It is
  // packed as it is.
  ASSERT_OK(tool->put_Description((L"Reads " + folder.path().wstring()).c_str()));
  ASSERT_OK(tool->Store());
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packToolbox()) << pendingError();
  // The description is told first and the preset that names a missing file second; the checks rely
  // on that order.
  EXPECT_NE(textOf(messages.get(), 0).find("description of 'Note'"), std::string::npos);
  EXPECT_NE(textOf(messages.get(), 1).find("gone.txt"), std::string::npos);
}

// The same toolbox on a server, which has the data elsewhere.
class SwizzledToolboxes : public PackedToolboxes {
 protected:
  HRESULT swizzle() {
    ConsolidateProjectClass packing;
    return swizzle(packing);
  }
  HRESULT swizzle(ConsolidateProjectClass& packing) {
    return swizzle(packing, folder.file(L"city.gdb"), folder.file(L"server's/city.gdb"));
  }
  // Registers here as a folder that the server keeps at there. The same host name, desk, is given
  // to the folder and to the call, as a registered folder counts only on the machine that it was
  // registered for.
  HRESULT swizzle(ConsolidateProjectClass& packing, const std::wstring& here, const std::wstring& there) {
    const auto folders = create<IArray>(CLSID_Array);
    folders->Add(make<Registered>(here,
                                  std::initializer_list<std::pair<const wchar_t*, std::wstring>>{
                                      {L"path", there}, {L"hostName", L"desk"}})
                     .get());
    return packing.SwizzleToolbox(nullptr, folder.file(L"Town.tbx").c_str(), folders.get(), nullptr, L"desk");
  }
  void writeResult() {
    const auto none = create<IArray>(CLSID_Array);
    // The result names the toolbox and has neither layers nor tables. The tests write it before
    // they call swizzle, since it lies beside the toolbox as in a package.
    ASSERT_OK(answer([&] {
      writeResultFile(folder.file(L"Town.rlt"), {.layers = none, .tables = none, .toolbox = L"Town.tbx"});
    }));
  }
  void moveDataToServer() {
    // The geodatabase is let go before its folder is moved. Afterwards its data is found only
    // under server's, whose apostrophe has to be escaped where a script names it.
    workspace.reset(), features.reset();
    std::filesystem::create_directory(folder.path() / "server's");
    std::filesystem::rename(folder.path() / "city.gdb", folder.path() / "server's" / "city.gdb");
  }
  std::string bytesOf(const wchar_t* file) {
    std::string bytes;
    EXPECT_TRUE(readFile(folder.file(file), bytes));
    return bytes;
  }
};

TEST_F(SwizzledToolboxes, RunWithTheServersData) {
  addScript(), addModel(), writeResult();
  const std::string script = bytesOf(L"count.py"), module = bytesOf(L"parts.py");
  const auto presets =
      parameterOf(L"points", L"DEFeatureClass", valueOf(L"DEFeatureClass", path(L"points").c_str()));
  const auto told =
      parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput);
  const auto tool = toolOf(qiroGPToolKindScript, L"Preset", arrayOf<IGPParameter>({presets, told}));
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(
      L"import tovask\ntovask.SetParameterAsText(1, str(tovask.Exists(tovask.GetParameterAsText(0))))\n"));
  ASSERT_OK(tool->Store());
  // The second toolbox is a copy that is made before the change, so one call of swizzle has to
  // reach both files.
  std::filesystem::copy(folder.path() / "Town.tbx", folder.path() / "Town_sd.tbx");
  ASSERT_OK(swizzle()) << pendingError();
  // The data moves after the scripts were changed, so swizzle worked with paths whose target was
  // not there yet.
  moveDataToServer();
  EXPECT_EQ(run(folder.path() / "Town.tbx", L"Count", L"1"), "3");
  EXPECT_EQ(run(folder.path() / "Town.tbx", L"Ask", L"2"), "2");
  EXPECT_EQ(run(folder.path() / "Town_sd.tbx", L"Preset", nullptr), "True") << "services take this one";
  // The module names no data, so not a byte of it may differ.
  EXPECT_EQ(bytesOf(L"parts.py"), module);
  const std::string path = "'" + folder.path().string() + "/city.gdb/points'";
  // The wanted script is the old one with a single text replaced, its apostrophe escaped.
  // Comparing all bytes shows that nothing else was touched, line ends included.
  std::string wanted = script;
  wanted.replace(wanted.find(path), path.size(),
                 "'" + folder.path().string() + "/server\\'s/city.gdb/points'");
  EXPECT_EQ(bytesOf(L"count.py"), wanted);
}

// "@" is the registered geodatabase. Texts that are no path stay, also where a folder is called like them.
TEST_F(SwizzledToolboxes, NameTheServersDataInAllKindsOfValues) {
  // The same path is put into values of many types, because each type keeps and quotes it in its
  // own way. city.gdb alone is a word that happens to be the name of a folder, and must stay also
  // as a member of a list.
  const std::pair<const wchar_t*, std::wstring> cases[] = {
      {L"DEFeatureClass", L"@/points"},
      {L"GPFeatureLayer", L"@/points"},
      {L"DEFile", L"@/x.txt"},
      {L"GPString", L"@/points"},
      {L"GPString", L"see @/points"},
      {L"GPString", L"city.gdb"},
      {L"GPSQLExpression", L"NAME = '@'"},
      {L"GPMultiValue(GPString)", L"@/points;city.gdb"},
      {L"GPDataFile", L"@/x.txt"},
      {L"GPFieldMapping", L"N N LONG 4 0 0 FIRST '' @/points NUM -1 -1"},
  };
  // Puts a place where the @ stands, so that one text serves for the value before the change and
  // for the wanted one after it. A text without @ comes back as it is.
  const auto with = [](std::wstring text, const std::wstring& place) {
    if (const auto at = text.find(L'@'); at != text.npos) text.replace(at, 1, place);
    return text;
  };
  const std::wstring before = folder.file(L"city.gdb"), now = folder.file(L"server's/city.gdb");
  const auto parameters = create<IArray>(CLSID_Array);
  for (const auto& [type, text] : cases)
    parameters->Add(parameterOf(type, type, valueOf(type, with(text, before).c_str())).get());
  ASSERT_OK(toolOf(qiroGPToolKindScript, L"Hold", parameters)->Store());
  writeResult();
  ASSERT_OK(swizzle()) << pendingError();
  ComPtr<IGPTool> tool;
  ComPtr<IArray> changed;
  ASSERT_OK(toolbox->OpenTool(L"Hold", tool.out()));
  ASSERT_OK(tool->get_ParameterInfo(changed.out()));
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const auto& [type, text] = cases[i];
    ComPtr<IGPValue> value;
    elementAt<IGPParameter>(changed.get(), static_cast<std::int32_t>(i))->get_Value(value.out());
    // A sentence that mentions the path and a condition that compares with it are words, so the
    // old place is expected in them.
    const bool stays = text.starts_with(L"see") || text.starts_with(L"NAME");
    // The wanted text goes through a value of the same type, so any quotes that the type puts
    // round a path with an apostrophe are the same on both sides.
    EXPECT_EQ(textOf(value.get()), textOf(valueOf(type, with(text, stays ? before : now).c_str()).get()))
        << narrow(type);
  }
}

// Whoever names them: a value, a setting, a script. Those of others stay as they are.
TEST_F(SwizzledToolboxes, BringTheirLayerFilesToTheServersData) {
  ComPtr<IFeatureClass> points;
  ASSERT_OK(features->OpenFeatureClass(L"points", points.out()));
  // The first file is named by a parameter and the second by a script. Nothing names the third, so
  // it belongs to someone else.
  const wchar_t* const files[] = {L"value.lyr", L"script.lyr", L"unnamed.lyr"};
  auto saved = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(saved->putref_FeatureClass(points.get()));
  // All three files hold the same layer, so a difference between them later can only come from how
  // they were treated.
  for (const wchar_t* const file : files)
    ASSERT_OK(saveLayerFile(query<ILayer>(saved).get(), folder.file(file).c_str()));
  points.reset(), saved.reset();
  const auto shown =
      parameterOf(L"shown", L"DELayer", valueOf(L"DELayer", folder.file(L"value.lyr").c_str()));
  const auto tool = toolOf(qiroGPToolKindScript, L"Show", arrayOf<IGPParameter>({shown}));
  ASSERT_OK(query<IGPScriptText>(tool)->put_Text(L"import tovask\nlayer = 'script.lyr'\n"));
  ASSERT_OK(tool->Store());
  writeResult();
  workspace.reset(), features.reset();
  std::filesystem::create_directory(folder.path() / "server's");
  // The data is copied and not moved, so both places can be opened while swizzle works. The old
  // one goes afterwards.
  std::filesystem::copy(path(), folder.path() / "server's" / "city.gdb",
                        std::filesystem::copy_options::recursive);
  ASSERT_OK(swizzle()) << pendingError();
  std::filesystem::remove_all(path());
  std::string found;
  for (const wchar_t* const file : files) {
    ComPtr<ILayer> layer;
    VARIANT_BOOL isValid = VARIANT_FALSE;
    ASSERT_OK(openLayerFile(folder.file(file).c_str(), layer.out()));
    // With the old geodatabase gone, a layer is valid only if it was pointed at the server's copy.
    ASSERT_OK(layer->get_Valid(&isValid));
    found += isValid ? "server " : "here ";
  }
  EXPECT_EQ(found, "server server here ");
}

// An installed tool under a name of the toolbox keeps by itself how its outputs are drawn.
TEST_F(SwizzledToolboxes, FindTheLayerFilesOfInstalledTools) {
  constexpr CLSID kSamples = "{5C0F7E7A-3D59-4E0B-9C0E-6B7A4D2F1E55}"_guid;  // examples/toolbox
  ComPtr<IGPTool> tool;
  ComPtr<IGPFunction> copying;
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", tool.out()));
  ASSERT_OK(create<IGPFunctionFactory>(kSamples)->GetFunction(L"CopyFeatures", copying.out()));
  // The tool is made from an installed function and has no script or model of its own. What it
  // keeps in this toolbox is the path of the layer file that says how its output is drawn.
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindFunction, L"Save", L"", L"", L"", copying.get(), tool.out()));
  std::ofstream(folder.path() / "city.gdb/dots.lyr") << "drawn as dots";
  const std::wstring drawn = folder.file(L"city.gdb/dots.lyr");
  // The path is set on the tool for one output, apart from the values of its parameters, so the
  // search through values alone would not meet it.
  ASSERT_OK(query<IGPToolSymbology>(tool)->SetSymbologyLayer(L"out_features", drawn.c_str()));
  ASSERT_OK(tool->Store());
  writeResult();
  const auto drawnIn = [&](const std::filesystem::path& file) {
    ComPtr<IUnknown> opened;
    BString layer;
    query<IGPUtilitiesData>(packageRun.utilities)->OpenToolbox(file.wstring().c_str(), opened.out());
    EXPECT_OK(query<IGPToolbox>(opened)->OpenTool(L"Save", tool.out()));
    EXPECT_OK(query<IGPToolSymbology>(tool)->GetSymbologyLayer(L"out_features", layer.out()));
    return std::filesystem::path(narrow(layer.view()));
  };
  ASSERT_OK(packToolbox()) << pendingError();
  // Packing works on a copy, where the layer file lies beside the toolbox, and leaves Town.tbx as
  // it is. Swizzling then changes Town.tbx itself.
  EXPECT_EQ(drawnIn(package / "v105/Town.tbx"), package / "v105/dots.lyr");
  ASSERT_OK(swizzle()) << pendingError();
  EXPECT_EQ(drawnIn(folder.path() / "Town.tbx"), folder.path() / "server's/city.gdb/dots.lyr");
}

// What a task presets, and the data that its user may choose.
// What Python could not read is left with a warning, and follows when somebody has mended it.
TEST_F(SwizzledToolboxes, AreFinishedByASecondTry) {
  const std::string place = folder.path().string();
  // The path stands in the body of a function, so the file has to be read as Python before it can
  // be changed.
  const std::string garden =
      "toolbox = {'alias': 'garden'}\ntools = [{'name': 'Beds', 'parameters': []}]\n"
      "def Beds(): return '" +
      place + "/city.gdb/points'\n";
  std::ofstream(folder.path() / "opening.py")
      << "import tovask\ntovask.AddToolbox('" + place + "/Garden.pyt')\n";
  const auto tool = toolOf(qiroGPToolKindScript, L"Open", parametersOfCount());
  ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(folder.file(L"opening.py").c_str()));
  ASSERT_OK(tool->Store());
  writeResult();
  // The first round ends the file with a line that Python cannot parse, and the second writes it
  // without that line, as if it had been mended.
  for (const char* const rest : {"def broken(:\n", ""}) {
    std::ofstream(folder.path() / "Garden.pyt") << garden << rest;
    ConsolidateProjectClass packing;
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    const RunningMessages running(messages.get());
    BString told;
    // Here the whole folder of the test is registered, so the path to Garden.pyt in opening.py
    // changes as well as the one to the data.
    EXPECT_OK(swizzle(packing, folder.path().wstring(), L"/srv/town"));
    query<IGPMessage>(messages)->get_Description(told.out());
    // The warning is wanted exactly in the round with the broken line. Its going away in the
    // second round shows that the file is not remembered as hopeless.
    EXPECT_EQ(narrow(told.view()).find("Garden.pyt' stays as it is") != std::string::npos, *rest != 0);
  }
  // opening.py went through both rounds. Having been changed in the first, it must neither keep
  // the old place nor lose the server's in the second.
  for (const wchar_t* const script : {L"opening.py", L"Garden.pyt"}) {
    const std::string bytes = bytesOf(script);
    EXPECT_NE(bytes.find("/srv/town/"), std::string::npos) << bytes;
    EXPECT_EQ(bytes.find(place), std::string::npos) << bytes;
  }
}

TEST_F(SwizzledToolboxes, OfferTheServersDataAsChoices) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  const std::wstring points = folder.file(L"city.gdb/points"),
                     servers = folder.file(L"server's/city.gdb/points");
  const auto shown = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain),
             choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ComPtr<IGPTool> copying, task;
  ComPtr<IGPParameter> parameter;
  ComPtr<IGPDomain> domain;
  ComPtr<IGPValue> value;
  std::int32_t given = 0;
  ASSERT_OK(geoprocessor->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(process->PutValue(L"in_features", valueOf(L"DEFeatureClass", points.c_str()).get()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Save", L"", L"", L"", nullptr, task.out()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  shown->AddStringCode(points.c_str(), L"Points");
  choices->AddCode(valueOf(L"DEFeatureClass", points.c_str()).get(), L"Points");
  const auto chosen = parameterOf(L"in_features", L"GPString", valueOf(L"GPString", points.c_str()));
  query<IGPParameterEdit>(chosen)->putref_Domain(query<IGPDomain>(shown).get());
  // The data is now named in four places: as the process's value, as the preset text, in the
  // choices that are shown and in those behind them. The shown ones are strings and the others are
  // feature classes, and each of the four is checked below.
  ASSERT_OK(
      query<IGPTask>(task)->PutParameter(L"in_features", 1, chosen.get(), query<IGPDomain>(choices).get()));
  ASSERT_OK(task->Store());
  // Task and toolbox are let go, so that what is checked later comes from the changed file.
  writeResult(), task.reset(), toolbox.reset();

  ASSERT_OK(swizzle()) << pendingError();
  ComPtr<IUnknown> opened;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox(folder.file(L"Town.tbx").c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Save", task.out()));
  const auto saved = query<IGPTask>(task);
  ComPtr<IMdProcess> preset;
  ASSERT_OK(saved->get_Process(preset.out()));
  ASSERT_OK(preset->GetValue(L"in_features", value.out()));
  EXPECT_EQ(textOf(value), servers);
  // GetParameter gives back both the shown parameter with its own domain and the choices behind
  // it, so three of the four places are read through this one call.
  ASSERT_OK(saved->GetParameter(L"in_features", &given, parameter.out(), domain.out()));
  ASSERT_OK(parameter->get_Value(value.out()));
  EXPECT_EQ(textOf(value), servers);
  ASSERT_OK(query<IGPCodedValueDomain>(domain)->get_Value(0, value.out()));
  EXPECT_EQ(textOf(value), servers);
  ASSERT_OK(parameter->get_Domain(domain.out()));
  ASSERT_OK(query<IGPCodedValueDomain>(domain)->get_Value(0, value.out()));
  EXPECT_EQ(textOf(value), servers);
}

// A module that comes later goes where the server needs it.
TEST_F(SwizzledToolboxes, TakeModulesThatNameTheServersData) {
  addScript(), writeResult();
  ConsolidateProjectClass packing;
  // The script is read before the change, while it still names the old place, and becomes the body
  // of the module that comes later.
  const std::string module = bytesOf(L"count.py");
  // The object is used again below: the call that takes a module is given no folders, so it relies
  // on those of this call.
  ASSERT_OK(swizzle(packing)) << pendingError();
  std::filesystem::create_directory(folder.path() / "more");
  // wells.py imports deeper.py, which lies beside it in more and not where the module is going, so
  // the import has to be followed from its old place.
  std::ofstream(folder.path() / "more/wells.py") << "import tovask, deeper\n" + module;
  std::ofstream(folder.path() / "more/deeper.py") << "x = '" + folder.path().string() + "/city.gdb/x'\n";
  ASSERT_OK(packing.SwizzleImportScript(folder.file(L"more/wells.py").c_str(),
                                        folder.file(L"wells.py").c_str(), L"", toolbox.get()))
      << pendingError();
  // Apart from the import, wells.py had the text of count.py. After the change the two have to
  // agree again, which spares writing out the wanted path.
  EXPECT_EQ(bytesOf(L"wells.py"), "import tovask, deeper\n" + bytesOf(L"count.py"));
  // The imported module came along by itself, lies beside wells.py at the target and names the
  // server's data.
  EXPECT_EQ(bytesOf(L"deeper.py"), "x = '" + folder.path().string() + "/server\\'s/city.gdb/x'\n");
  // The module that was handed in belongs to someone else and is only read.
  EXPECT_EQ(bytesOf(L"more/wells.py"), "import tovask, deeper\n" + module);
}

// Two tasks whose processes have the same name: one lets its user choose a number, the other the data.
class PackedTaskToolboxes : public PackedToolboxes {
 protected:
  void SetUp() override {
    PackedToolboxes::SetUp();
    ComPtr<IWorkspace> toolboxes;
    // The script reads parameters 0 and 1 and sets 2: it counts the points whose NUM is above the
    // given number.
    std::ofstream(folder.path() / "tally.py")
        << "import tovask\n"
           "number = int(tovask.GetParameterAsText(1))\n"
           "rows = [r for r in tovask.SearchCursor(tovask.GetParameterAsText(0)) if r.NUM > number]\n"
           "tovask.SetParameterAsText(2, len(rows))\n";
    auto parameters = parametersOfCount();
    // Putting points in front moves above and count to the places 1 and 2, where tally.py looks
    // for them.
    ASSERT_OK(parameters->Insert(0, parameterOf(L"points", L"DEFeatureClass", nullptr).get()));
    tally = toolOf(qiroGPToolKindScript, L"Tally", parameters);
    ASSERT_OK(query<IGPScriptTool>(tally)->put_FileName(folder.file(L"tally.py").c_str()));
    ASSERT_OK(tally->Store());
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    // The tasks live in Jobs and the tool that they run in Town. Packing Jobs therefore has to
    // bring a second toolbox that nothing but the process of a task leads to.
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Jobs", L"jobs", jobs.out()));
    std::ofstream(folder.path() / "help.html") << "How to count.";
    std::ofstream(folder.path() / "dots.lyr") << "drawn as dots";
  }
  // `asked` is the parameter that its user gives.
  void addTask(const wchar_t* name, const wchar_t* asked, const ComPtr<IGPParameter>& shown,
               const std::vector<std::pair<const wchar_t*, ComPtr<IGPValue>>>& choices,
               const ComPtr<IGPValue>& preset = nullptr) {
    ComPtr<IGPTool> tool;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto list = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    ASSERT_OK(process->putref_Tool(tally.get()));
    // Without a preset of its own a task gets the points of the test. above is always 2 here, so a
    // task that does not ask for it counts NUM above 2, which gives 2 rows.
    ASSERT_OK(process->PutValue(L"points", (preset ? preset : points()).get()));
    ASSERT_OK(process->PutValue(L"above", valueOf(L"GPString", L"2").get()));
    // A choice is a name that the user sees with the value that it stands for. An empty list
    // leaves the domain without choices.
    for (const auto& [choice, value] : choices) ASSERT_OK(list->AddCode(value.get(), choice));
    ASSERT_OK(jobs->CreateTool(qiroGPToolKindTask, name, L"", L"", L"", nullptr, tool.out()));
    ASSERT_OK(tool->put_HelpFile(folder.file(L"help.html").c_str()));
    const auto task = query<IGPTask>(tool);
    ASSERT_OK(task->putref_Process(process.get()));
    // Both parameters are first put with 0, as ones that nobody is asked for. The one in asked is
    // then put again with 1, together with what is shown and the choices, and that later call is
    // the one that holds.
    for (const wchar_t* const parameter : {L"points", L"above"})
      ASSERT_OK(
          task->PutParameter(parameter, 0, parameterOf(parameter, L"GPString", nullptr).get(), nullptr));
    ASSERT_OK(task->PutParameter(asked, 1, shown.get(), query<IGPDomain>(list).get()));
    ASSERT_OK(query<IGPToolSymbology>(tool)->SetSymbologyLayer(L"count", folder.file(L"dots.lyr").c_str()));
    ASSERT_OK(tool->Store());
  }
  ComPtr<IGPValue> points() {
    ComPtr<IGPValue> value;
    EXPECT_OK(dataTypeByName(L"DEFeatureClass")->CreateValue(path(L"points").c_str(), value.out()));
    return value;
  }
  void addTasks() {
    // Of the numbers 0 to 4, most stands for above 1 and gives 3 rows, and few stands for above 3
    // and gives 1.
    addTask(L"Above", L"above", parameterOf(L"above", L"GPString", valueOf(L"GPString", L"most")),
            {{L"most", valueOf(L"GPString", L"1")}, {L"few", valueOf(L"GPString", L"3")}});
    addTask(L"Where", L"points", parameterOf(L"points", L"GPString", valueOf(L"GPString", L"town")),
            {{L"town", points()}});
    // This task offers no choices, and its data is named through the package's workspace, which
    // before packing is the folder of the toolbox.
    addTask(L"Beside", L"above", parameterOf(L"above", L"GPString", nullptr, qiroGPParameterTypeOptional), {},
            valueOf(L"DEFeatureClass", L"%packageWorkspace%/city.gdb/points"));
  }
  HRESULT packTasks(bool forService, bool converts = false) {
    ConsolidateProjectClass packing;
    return packing.ConsolidateTask(jobs.get(), true, true, package.wstring().c_str(), nullptr, false, false,
                                   forService, converts, L"", nullptr, nullptr, nullptr);
  }
  // In a process of its own, where nothing of the source is left.
  void moveAway() {
    // The package is renamed first and then the pointers are let go, before the files of the
    // source are deleted.
    std::filesystem::rename(package, elsewhere);
    workspace.reset(), features.reset(), toolbox.reset(), jobs.reset(), tally.reset();
    // Each name has to remove something. A file that was misspelt or never made would otherwise
    // stay unnoticed, and the test would prove less than it seems to.
    for (const char* const gone : {"city.gdb", "Town.tbx", "Jobs.tbx", "tally.py", "help.html", "dots.lyr"})
      ASSERT_GT(std::filesystem::remove_all(folder.path() / gone), 0U) << gone;
  }
  std::string runThere(const std::string& file, const std::string& call) {
    // The Python library is found from the running test program: two folders up from the file
    // itself and then lib/python.
    const auto python =
        std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib/python";
    // The tool is called by its name and alias, as a user of the package would do it. Errors go
    // into the same text as the answer, so a failed comparison shows Python's own account.
    return qiro::test::run("LC_ALL=C PYTHONPATH='" + python.string() + "' python3 -c \"import tovask; " +
                           "tovask.AddToolbox('" + (elsewhere / file).string() + "'); print(tovask." + call +
                           ".GetOutput(0))\" 2>&1");
  }

  const std::filesystem::path elsewhere = folder.path() / "else where";
  ComPtr<IGPToolbox> jobs;
  ComPtr<IGPTool> tally;
};

TEST_F(PackedTaskToolboxes, RunInOtherProcesses) {
  std::string before, after;
  addTasks();
  ASSERT_TRUE(readFile(folder.file(L"Jobs.tbx"), before));
  ASSERT_OK(packTasks(false)) << pendingError();
  ASSERT_TRUE(readFile(folder.file(L"Jobs.tbx"), after));
  EXPECT_EQ(before, after);
  EXPECT_FALSE(holds(folder.path().string()));
  moveAway();
  // few is a name and not a number. It has to be turned into 3 by the choices of the packed task,
  // which leaves one point.
  EXPECT_EQ(runThere("v105/package.tbx", "Above_jobs('few')"), "1\n");
  EXPECT_EQ(runThere("v105/package.tbx", "Above_jobs('most')"), "3\n");
  EXPECT_EQ(runThere("v105/package.tbx", "Where_jobs()"), "2\n") << "the preset data went along";
  EXPECT_EQ(runThere("v105/package.tbx", "Beside_jobs('1')"), "3\n");
  // package.tbx holds the tasks and Town.tbx the tool that they run. Neither copy may be writable
  // by its owner.
  for (const char* const file : {"package.tbx", "Town.tbx"})
    EXPECT_EQ(std::filesystem::status(elsewhere / "v105" / file).permissions() &
                  std::filesystem::perms::owner_write,
              std::filesystem::perms::none);
}

// What lies beside the package's folders is no part of it.
TEST_F(PackedTaskToolboxes, GoIntoTheFolderOfTheirProject) {
  addTasks();
  ConsolidateProjectClass packing;
  // The target is the very folder in which the source lies, so its toolboxes, scripts and data
  // stand beside the release and must not be taken for parts of it.
  ASSERT_OK(packing.ConsolidateTask(jobs.get(), true, true, folder.path().wstring().c_str(), nullptr, false,
                                    false, false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  // Only the release moves into the folder that moveAway renames. If it needed anything beside
  // itself, the run below would miss it.
  std::filesystem::rename(folder.path() / "v105", package / "v105");
  moveAway();
  // Here the packed toolbox has the name of the folder that was given as the target.
  EXPECT_EQ(runThere("v105/" + folder.path().filename().string() + ".tbx", "Where_jobs()"), "2\n");
}

// What its user sees preset is read like the process's own values.
TEST_F(PackedTaskToolboxes, BringWhatLiesInTheirWorkspace) {
  // The preset is the bare name points, which means nothing until a workspace is known. That one
  // comes from the process's settings below.
  addTask(L"Near", L"points",
          parameterOf(L"points", L"DEFeatureClass", valueOf(L"DEFeatureClass", L"points")), {});
  ComPtr<IGPTool> task;
  ComPtr<IMdProcess> process;
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  ASSERT_OK(jobs->OpenTool(L"Near", task.out()));
  ASSERT_OK(query<IGPTask>(task)->get_Process(process.out()));
  ASSERT_OK(process->putref_EnvironmentManager(settings.get()));
  // The first setting gives points its meaning and has to lead into the package afterwards. The
  // second names a person at a machine, and must not be found there at all.
  for (const auto& [name, value] : {std::pair{L"workspace", folder.file(L"city.gdb")},
                                    std::pair{L"processingServerUser", std::wstring(L"joe-at-desk")}}) {
    ComPtr<IGPEnvironment> setting;
    ASSERT_OK(settings->FindEnvironment(name, setting.out()));
    ASSERT_OK(settings->SetEnvironmentValue(setting.get(), Variant(value.c_str())));
  }
  // The value of the process is replaced by the bare name too, so that no full path is left that
  // could lead to the data.
  ASSERT_OK(process->PutValue(L"points", valueOf(L"DEFeatureClass", L"points").get()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  ASSERT_OK(task->Store());
  task.reset(), process.reset();
  ASSERT_OK(packTasks(false)) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  EXPECT_FALSE(holds("joe-at-desk"));
  moveAway();
  // points is found through the packed setting, and NUM above 2 leaves two rows.
  EXPECT_EQ(runThere("v105/package.tbx", "Near_jobs()"), "2\n");
}

// What others add to a package by themselves.
TEST_F(PackedTaskToolboxes, LeaveTheirDataAndModulesInAnotherPackage) {
  createPoints(L"wells", 3), createPoints(L"parks", 4), createPoints(L"ponds", 5);
  const auto data = [&](const wchar_t* name) { return valueOf(L"DEFeatureClass", path(name).c_str()); };
  // The process reads points, the preset is wells and the only choice is parks, so each dataset is
  // reached through another part of the task.
  addTask(L"Where", L"points", parameterOf(L"points", L"DEFeatureClass", data(L"wells")),
          {{L"parks", data(L"parks")}});
  ComPtr<IGPTool> task;
  ASSERT_OK(jobs->OpenTool(L"Where", task.out()));
  // The checksum is taken before the first call, as none of the calls below may write into the
  // toolbox of the task.
  const std::string before = qiro::test::run("cksum '" + folder.path().string() + "/Jobs.tbx'");
  std::ofstream(folder.path() / "ponds.py") << "import tovask\nponds = '" + narrow(path(L"ponds")) + "'\n";
  const std::wstring module = folder.file(L"ponds.py"), copy = (package / "v105/scripts/ponds.py").wstring();

  ConsolidateProjectClass packing;
  // A tool that is no task is passed over with S_FALSE, even without a package. A real task needs
  // a package to go to, and the error says that there is none.
  EXPECT_EQ(packing.ProcessTask(tally.get()), S_FALSE);
  EXPECT_EQ(packing.ProcessTask(task.get()), E_FAIL);
  EXPECT_NE(pendingError().find("no package"), std::string::npos);
  EXPECT_EQ(packing.SwizzleImportScript(module.c_str(), copy.c_str(), L"", nullptr), E_FAIL);
  // From here on the same object knows the package, so the two calls that failed above succeed.
  ASSERT_OK(packToolbox(packing)) << pendingError();
  ASSERT_OK(packing.ProcessTask(task.get())) << pendingError();
  ASSERT_OK(packing.SwizzleImportScript(module.c_str(), copy.c_str(), L"", toolbox.get())) << pendingError();
  EXPECT_EQ(qiro::test::run("cksum '" + folder.path().string() + "/Jobs.tbx'"), before);
  // The data of the preset and of the choice were both packed, though the process itself names
  // neither.
  EXPECT_NE(read("v105/city.gdb/geodatabase.gpkg", "wells"), "");
  EXPECT_NE(read("v105/city.gdb/geodatabase.gpkg", "parks"), "");
  std::string text;
  ASSERT_TRUE(readFile(copy, text));
  // The data of this module went into city1.gdb and not into the city.gdb that the calls before
  // had filled. The path is put together at run time from the package's workspace.
  EXPECT_NE(text.find("_1 = os.path.join(tovask.env.packageWorkspace,'city1.gdb/ponds')"), std::string::npos)
      << text;
  EXPECT_FALSE(holds(folder.path().string()));

  // Who writes scripts himself asks only what has to stand in them.
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  // Three calls do what packing does to a script: Parse finds the texts, UpdatePythonScriptStrings
  // changes the findings and RebuildText puts them back in place. parks is in the package already,
  // so the new text leads to that copy.
  const std::wstring script = L"x = '" + path(L"parks") + L"'\n";
  ComPtr<IArray> findings;
  BString rewritten;
  ASSERT_OK(parser->Parse(module.c_str(), script.c_str(), VARIANT_FALSE, nullptr, findings.out()));
  ASSERT_OK(packing.UpdatePythonScriptStrings(findings.get(), L"", toolbox.get(), nullptr));
  ASSERT_OK(parser->RebuildText(script.c_str(), findings.get(), rewritten.out()));
  EXPECT_NE(rewritten.view().find(L"x = os.path.join(tovask.env.packageWorkspace,'city.gdb/parks')"),
            std::wstring_view::npos);
}

TEST_F(PackedTaskToolboxes, BringTheirChoicesToServers) {
  addTasks();
  // One of the choices names data that does not exist. It must neither stop the packing nor leave
  // its old path behind.
  addTask(L"Lost", L"points", parameterOf(L"points", L"GPString", valueOf(L"GPString", L"town")),
          {{L"town", points()}, {L"gone", valueOf(L"DEFeatureClass", path(L"gone").c_str())}});
  ASSERT_OK(packTasks(true)) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  moveAway();
  // Packed for a service, the release lies in v101 and has two toolboxes. Both have to know the
  // choice by its name.
  for (const char* const file : {"v101/package.tbx", "v101/package_sd.tbx"})
    EXPECT_EQ(runThere(file, "Where_jobs('town')"), "2\n");
}

// A toolbox that is built for the service knows choices by their names, and presets of data as they are.
TEST_F(PackedTaskToolboxes, RunBehindToolboxesBuiltForServices) {
  addTasks();
  // Data presets a feature class where Where presets the name of a choice, and Layers has a layer
  // behind its choice. Together they show whether the service tells a name from data.
  addTask(L"Data", L"points", parameterOf(L"points", L"DEFeatureClass", points()), {{L"town", points()}});
  addTask(L"Layers", L"points", parameterOf(L"points", L"GPString", valueOf(L"GPString", L"dots")),
          {{L"dots", valueOf(L"GPFeatureLayer", path(L"points").c_str())}});
  ASSERT_OK(packTasks(true, true)) << pendingError();
  moveAway();
  // The tools answer to the alias xyz here. NUM above 2 gives 2 rows for all but few, which stands
  // for above 3 and gives 1.
  for (const auto& [call, told] : {std::pair{"Where_xyz('town')", "2\n"},
                                   {"Where_xyz()", "2\n"},
                                   {"Above_xyz('few')", "1\n"},
                                   {"Data_xyz()", "2\n"},
                                   {"Layers_xyz('dots')", "2\n"}})
    EXPECT_EQ(runThere("v101/package_sd.tbx", call), told) << call;
}

// A layer of the open map that shows what a task has made draws what the service makes, features and cells, also where
// the task names it within its workspace.
TEST_F(PackedTaskToolboxes, TakeTheLayersOfTheirOutputsToServices) {
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto map = create<IMap>(CLSID_Map);
  const std::wstring made = folder.file(L"made.shp"), cells = folder.file(L"made.tif"),
                     heights = folder.file(L"in.tif");
  // What the task made before is a file with two rows, different from what a new run would give.
  // The layer on the map shows this old output.
  test::run("ogr2ogr '" + folder.path().string() + "/made.shp' '" + file() + "' points -where 'NUM < 2'");
  for (const std::wstring& copy : {cells, heights})
    std::filesystem::copy_file(sampleData("elevation.tif"), copy);
  {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    const auto raster = create<IRasterLayer>(CLSID_RasterLayer);
    // The layers show the old outputs and get names of their own, by which they are looked for in
    // the package at the end.
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(made)).get()));
    ASSERT_OK(raster->CreateFromFilePath(cells.c_str()));
    for (const auto& [each, name] :
         {std::pair{query<ILayer>(layer), L"Made before"}, {query<ILayer>(raster), L"Heights before"}}) {
      ASSERT_OK(each->put_Name(name));
      ASSERT_OK(map->AddLayer(each.get()));
    }
    ASSERT_OK(utilities->putref_Map(map.get()));
  }
  // Each entry names a task, its tool with input and output, and the layer that shows the output.
  // Cells gives its output as made.tif alone, so only the workspace leads from it to the file that
  // the layer on the map has.
  const struct {
    const wchar_t *name, *tool, *input, *output;
    ComPtr<IGPValue> from, to;
    const char* drawn;
  } tasks[] = {{L"Copy", L"CopyFeatures_sample", L"in_features", L"out_features",
                valueOf(L"GPFeatureLayer", path(L"points").c_str()), valueOf(L"DEFeatureClass", made.c_str()),
                "Made before"},
               {L"Cells", L"CopyRaster_management", L"in_raster", L"out_raster",
                valueOf(L"DERasterDataset", heights.c_str()), valueOf(L"DERasterDataset", L"made.tif"),
                "Heights before"}};
  ComPtr<IGPEnvironment> setting;
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  ASSERT_OK(settings->FindEnvironment(L"workspace", setting.out()));
  // Both processes share these settings, in which the workspace is the folder of the outputs.
  ASSERT_OK(settings->SetEnvironmentValue(setting.get(), Variant(folder.path().wstring().c_str())));
  for (const auto& each : tasks) {
    ComPtr<IGPTool> tool, task;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(each.tool, tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    ASSERT_OK(process->PutValue(each.input, each.from.get()));
    ASSERT_OK(process->PutValue(each.output, each.to.get()));
    ASSERT_OK(process->putref_EnvironmentManager(settings.get()));
    ASSERT_OK(jobs->CreateTool(qiroGPToolKindTask, each.name, L"", L"", L"", nullptr, task.out()));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(task->Store());
  }
  // The result is kept until the map is taken away again. A failed ASSERT leaves the test at once,
  // and the utilities would then keep this map for the tests that follow.
  const HRESULT packed = packTasks(true, true);
  ASSERT_OK(utilities->putref_Map(nullptr));
  ASSERT_OK(packed) << pendingError();
  // The old outputs and the inputs are deleted, so that a layer which needs them cannot be drawn
  // from them.
  std::filesystem::remove_all(folder.path() / "city.gdb");
  for (const char* const gone : {"made.shp", "made.shx", "made.dbf", "made.tif", "in.tif"})
    std::filesystem::remove(folder.path() / gone);

  const auto release = package / "v101";
  // There is one map file for each of the two outputs. Which one belongs to which task is not
  // settled here, so both contents are joined and searched together.
  const std::string drawn = mapContentElsewhere((release / "package_Result_0.msd").wstring()) +
                            mapContentElsewhere((release / "package_Result_1.msd").wstring());
  const auto outputs = ResultFile((release / "package.rlt").wstring()).properties(L"OutputLayers");
  ASSERT_TRUE(outputs);
  for (const auto& each : tasks) {
    Variant ofTask, layer;
    EXPECT_NE(drawn.find(each.drawn), std::string::npos) << drawn;
    // The layers are filed in two steps, by the name of the task and then by that of its output
    // parameter.
    ASSERT_OK(outputs->GetProperty(each.name, ofTask.out()));
    EXPECT_OK(query<IPropertySet>(ofTask.punkVal)->GetProperty(each.output, layer.out()));
  }
}

// Several choices at once, each by its name.
TEST_F(PackedTaskToolboxes, TakeListsOfChoices) {
  ComPtr<IGPTool> task;
  createPoints(L"wells", 2);
  const auto list = L"GPMultiValue(DEFeatureClass)", names = L"GPMultiValue(GPString)";
  // The script adds up the rows of all data in its list, so a choice that is lost or taken twice
  // changes the sum.
  const auto script =
      toolOf(qiroGPToolKindScript, L"List",
             arrayOf<IGPParameter>({parameterOf(L"data", list, nullptr),
                                    parameterOf(L"rows", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                                qiroGPParameterDirectionOutput)}));
  ASSERT_OK(
      query<IGPScriptText>(script)->put_Text(L"import tovask\nrows = [len(list(tovask.SearchCursor(d))) for "
                                             L"d in tovask.GetParameterAsText(0).split(';')]\n"
                                             L"tovask.SetParameterAsText(1, sum(rows))\n"));
  ASSERT_OK(script->Store());
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ASSERT_OK(process->putref_Tool(script.get()));
  ASSERT_OK(process->PutValue(L"data", valueOf(list, path(L"points").c_str()).get()));
  ASSERT_OK(choices->AddCode(points().get(), L"town"));
  ASSERT_OK(choices->AddCode(valueOf(L"DEFeatureClass", path(L"wells").c_str()).get(), L"wells"));
  ASSERT_OK(jobs->CreateTool(qiroGPToolKindTask, L"Sum", L"", L"", L"", nullptr, task.out()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  // The tool takes a list of feature classes and the user sees a list of names. The preset
  // "town;wells" has to be split, and each name replaced by the data behind it.
  ASSERT_OK(query<IGPTask>(task)->PutParameter(
      L"data", 1, parameterOf(L"data", names, valueOf(names, L"town;wells")).get(),
      query<IGPDomain>(choices).get()));
  ASSERT_OK(task->Store());
  task.reset();
  // The preset has both names: 5 rows of points and 2 of wells make 7. The process's own value,
  // points alone, would give 5.
  EXPECT_EQ(run(folder.path() / "Jobs.tbx", L"Sum", L"#"), "7");
  ASSERT_OK(packTasks(false)) << pendingError();
  moveAway();
  EXPECT_EQ(runThere("v105/package.tbx", "Sum_jobs()"), "7\n");
}

// A geodatabase does not take every name that a shapefile has for its fields: what scripts read stays one.
TEST_F(PackedTaskToolboxes, KeepTheFieldsThatTheirScriptsName) {
  const std::string lots = folder.path().string() + "/lots.shp";
  // The field of the shapefile is called NUM-A, a name with a hyphen that would have to change in
  // a geodatabase.
  test::run("ogr2ogr '" + lots + "' '" + file() + "' -sql 'SELECT Shape, NUM AS \"NUM-A\" FROM points'");
  // tally.py is written anew and no longer looks at what the task gives it. It names the field
  // within a condition, passes the condition on in a variable, and has it once more in a text that
  // is not about data.
  std::ofstream(folder.path() / "tally.py")
      << "import tovask\ntovask.env.overwriteOutput = True\nwhere = '\"NUM-A\" > 2'\n"
         "tovask.CopyFeatures_sample('" +
             lots +
             "', '%scratchFolder%/large_lots.shp', where)\n"
             "rows = list(tovask.SearchCursor('%scratchFolder%/large_lots.shp'))\n"
             "tovask.SetParameterAsText(2, len(rows))\nother = 'NUM-A of a row'\n";
  addTasks();
  ASSERT_OK(packTasks(true, true)) << pendingError();
  moveAway();
  // With the usual script few would give 1. The 2 are the lots with NUM-A above 2, so the new
  // script ran and its condition still fits the field.
  EXPECT_EQ(runThere("v101/package.tbx", "Above_jobs('few')"), "2\n");
}

TEST_F(PackedTaskToolboxes, AreRefusedWithTasksThatCannotRun) {
  addTasks();
  ComPtr<IGPTool> task;
  ComPtr<IMdProcess> process;
  ASSERT_OK(jobs->OpenTool(L"Above", task.out()));
  ASSERT_OK(query<IGPTask>(task)->get_Process(process.out()));
  // The process loses the value for points, which Tally cannot do without. Packing has to notice
  // that before anybody runs the copy.
  ASSERT_OK(process->PutValue(L"points", nullptr));
  EXPECT_EQ(packTasks(false), E_FAIL);
  // The error names the tool that lacks the value, not only the task that was to be packed.
  EXPECT_NE(pendingError().find("Tally"), std::string::npos);
}

TEST_F(PackedTaskToolboxes, AreStagedForServices) {
  addTasks();
  // When data is referred to it stays where it is: nothing is listed as copied, something is
  // listed as kept, and the old path is still in the package. The second round copies it, and all
  // of this is reversed.
  for (const bool isReferredTo : {true, false}) {
    ConsolidateProjectClass staging;
    ComPtr<IArray> sources, staged, kept;
    ASSERT_OK(staging.StageGPService(
        folder.file(L"Jobs.tbx").c_str(), isReferredTo, L"package", true, true, package.wstring().c_str(),
        L"", nullptr, static_cast<qiroTellixVersion>(5), sources.out(), staged.out(), kept.out()))
        << pendingError();
    EXPECT_EQ(countOf(sources.get()), isReferredTo ? 0 : 1);
    EXPECT_EQ(countOf(staged.get()), isReferredTo ? 0 : 1);
    EXPECT_EQ(countOf(kept.get()) > 0, isReferredTo);
    EXPECT_EQ(holds(folder.path().string()), isReferredTo);
    // Only the first package is cleared away, as a second one needs an empty folder. The copied
    // one stays for the run at the end, which would fail with data that was only referred to.
    if (!isReferredTo) continue;
    std::filesystem::remove_all(package);
    std::filesystem::create_directory(package);
  }
  moveAway();
  EXPECT_EQ(runThere("v101/package.tbx", "Where_jobs('town')"), "2\n");
}

// Each input of a field mapping names its table, whatever else the tool is given.
TEST_F(PackedToolboxes, MapTheFieldsOfThePackedData) {
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  const auto map = create<IGPFieldMap>(CLSID_GPFieldMap);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  // The table is named inside a field map that lies inside the mapping, and the process has no
  // other value that would bring this table along.
  ASSERT_OK(map->AddInputField(folder.file(L"city.gdb/points").c_str(), L"NUM"));
  ASSERT_OK(mapping->AddFieldMap(map.get()));
  const auto tool = toolOf(qiroGPToolKindModel, L"Map",
                           arrayOf<IGPParameter>({parameterOf(L"fields", L"GPFieldMapping", nullptr)}));
  ASSERT_OK(process->putref_Tool(tool.get()));
  ASSERT_OK(process->PutValue(L"fields", query<IGPValue>(mapping).get()));
  // Goes from the mapping to its first field map and from there to that one's first table.
  const auto tableIn = [](const ComPtr<IMdProcess>& each) {
    ComPtr<IGPValue> value, table;
    ComPtr<IGPFieldMap> first;
    EXPECT_OK(each->GetValue(L"fields", value.out()));
    EXPECT_OK(query<IGPFieldMapping>(value)->GetFieldMap(0, first.out()));
    EXPECT_OK(first->get_InputTable(0, table.out()));
    return narrow(textOf(table.get()).view());
  };
  ComPtr<IMdProcess> packed;
  // packProcess gives back a packed copy, which is kept in a variable outside the run so that it
  // can be looked at afterwards.
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    packed = consolidation::packProcess(packageRun, process, consolidation::ProcessUse::Runs).process;
  })) << pendingError();
  EXPECT_EQ(tableIn(packed), (package / "v105/city.gdb/points").string());
  // The process that was handed in still names the source, so packing did not write through to it.
  EXPECT_EQ(tableIn(process), (folder.path() / "city.gdb/points").string());
}

// Definitions of fields follow the names that a geodatabase gives to those of a shapefile. A folder brings
// its data, and what its layer files show, also from the session's workspace; a text that names a file names its copy.
TEST_F(PackedToolboxes, BringWhatTheirProcessesName) {
  const std::string place = folder.path().string();
  std::filesystem::create_directories(folder.path() / "plans/old");
  qiro::test::run("ogr2ogr '" + place + "/plans/lots.shp' '" + file() +
                  "' -sql 'SELECT Shape, NUM AS \"NUM-A\" FROM points'");
  std::ofstream(folder.path() / "notes.json") << "{}";
  const auto lots = valueOf(L"DEFeatureClass", folder.file(L"plans/lots.shp").c_str()),
             number = valueOf(L"Field", L"NUM-A");
  const auto fields = parameterOf(L"fields", L"GPFields", nullptr),
             field = parameterOf(L"field", L"Field", number);
  // A field's name says nothing by itself. The dependency on lots tells whose field is meant, and
  // so whether it has a new name in the package.
  for (const auto& each : {fields, field}) ASSERT_OK(query<IGPParameterEdit>(each)->AddDependency(L"lots"));
  const auto tool =
      toolOf(qiroGPToolKindModel, L"Use",
             arrayOf<IGPParameter>({parameterOf(L"lots", L"DEFeatureClass", lots), fields, field,
                                    parameterOf(L"folder", L"DEFolder", nullptr),
                                    parameterOf(L"notes", L"GPString", valueOf(L"GPString", L"none"))}));
  const auto definitions = create<IGPFieldsValue>(CLSID_GPFields);
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IToolModel> model;
  ASSERT_OK(definitions->putref_Fields(makeFields({makeField(L"NUM-A", qiroFieldTypeInteger)}).get()));
  ASSERT_OK(process->putref_Tool(tool.get()));
  ASSERT_OK(process->PutValue(L"lots", lots.get()));
  ASSERT_OK(process->PutValue(L"fields", query<IGPValue>(definitions).get()));
  // The folder is named through the workspace, which no setting of the model gives. It comes from
  // the session and is set right before packing.
  ASSERT_OK(process->PutValue(L"folder", valueOf(L"DEFolder", L"%workspace%/plans").get()));
  ASSERT_OK(process->PutValue(L"notes", valueOf(L"GPString", folder.file(L"notes.json").c_str()).get()));
  const auto outer = toolOf(qiroGPToolKindModel, L"Outer", arrayOf<IGPParameter>({}));
  ASSERT_OK(query<IGPModelTool>(outer)->get_Model(model.out()));
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  ASSERT_OK(query<IGPModelTool>(outer)->putref_Model(model.get()));
  ASSERT_OK(outer->Store());
  // The same field is named once more by a task, as its preset and as a choice.
  ComPtr<IGPTool> asking;
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ASSERT_OK(choices->AddCode(number.get(), L"Number"));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Ask", L"", L"", L"", nullptr, asking.out()));
  ASSERT_OK(query<IGPTask>(asking)->putref_Process(process.get()));
  ASSERT_OK(query<IGPTask>(asking)->PutParameter(L"field", 1, parameterOf(L"field", L"Field", number).get(),
                                                 query<IGPDomain>(choices).get()));
  ASSERT_OK(asking->Store());

  consolidation::Options options;
  options.copyDataA = options.copyDataB = options.skipServerSupportTests = true;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(packageRun.utilities->put_CurrentWorkspace(folder.path().wstring().c_str()));
  // A failure must not leave the test here, because the session's workspace is set back only after
  // this call.
  EXPECT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
    packageRun.packageItemName = L"package";
    consolidation::copyToolbox(packageRun, *toolbox);
  })) << pendingError();
  ASSERT_OK(packageRun.utilities->put_CurrentWorkspace(L""));
  // The folder plans comes along with its data, and the first message is about the folder old
  // within it.
  EXPECT_NE(textOf(messages.get(), 0).find("plans/old"), std::string::npos) << textOf(messages.get(), 0);
  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> packed;
  ComPtr<IEnumMdProcess> processes;
  ComPtr<IMdProcess> copy;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Outer", packed.out()));
  ASSERT_OK(query<IGPModelTool>(packed)->get_Model(model.out()));
  ASSERT_OK(model->get_Processes(processes.out()));
  ASSERT_EQ(processes->Next(copy.out()), S_OK);
  const auto told = [&](const wchar_t* name) {
    ComPtr<IGPValue> value;
    EXPECT_OK(copy->GetValue(name, value.out()));
    return narrow(textOf(value.get()).view());
  };
  EXPECT_EQ(told(L"fields").substr(0, 5), "NUM_A") << told(L"lots");
  ComPtr<IGPTool> use;
  ComPtr<IArray> parameters;
  ComPtr<IGPParameter> preset;
  ComPtr<IGPDomain> offered;
  std::int32_t answer = 0;
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Use", use.out()));
  ASSERT_OK(use->get_ParameterInfo(parameters.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Ask", packed.out()));
  ASSERT_OK(query<IGPTask>(packed)->GetParameter(L"field", &answer, preset.out(), offered.out()));
  // The three values are the preset of the tool's own parameter, the preset of the task and its
  // choice. NUM-A became NUM_A in the geodatabase, and each of them has to say so.
  for (const auto& value :
       {qiro::told(elementAt<IGPParameter>(parameters.get(), 2), &IGPParameter::get_Value),
        qiro::told(preset, &IGPParameter::get_Value), choicesIn(offered).at(0)})
    EXPECT_EQ(textOf(value), L"NUM_A");
  EXPECT_TRUE(std::filesystem::exists(told(L"folder") + "/lots.shp")) << told(L"folder");
  EXPECT_TRUE(told(L"notes").starts_with("%packageWorkspace%/")) << told(L"notes");
  // The variable %packageWorkspace% has 18 characters. What follows it begins with a slash and is
  // looked for in the release folder.
  EXPECT_TRUE(std::filesystem::exists((package / "v105").string() + told(L"notes").substr(18)));
}

// Who calls a task goes on saying a field as its author offers it, also where the layer shows another table's, too. Where the
// first table gets a field of that name in the package, the other one's is said with its table.
TEST_F(PackedToolboxes, OfferFieldsOfLayersWithJoins) {
  // lots has a field NUM-A. It is called so only in the shapefile; the geodatabase of the package
  // makes it NUM_A, the name that the joined table has already.
  qiro::test::run("ogr2ogr '" + folder.path().string() + "/lots.shp' '" + file() +
                  "' -sql 'SELECT Shape, NUM, NAME, NUM AS \"NUM-A\" FROM points'");
  // wells shares NUM with lots, by which the two are joined, and brings NUM_A into the layer.
  const auto wells = createTable(L"wells", makeFields({makeField(L"NUM", qiroFieldTypeInteger),
                                                       makeField(L"NUM_A", qiroFieldTypeInteger)}));
  const auto points = dataset(folder.file(L"lots.shp"));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IRelationshipClass> related;
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(wells).get(), L"NUM",
                                        query<IObjectClass>(points).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(points).get()));
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
  // The join is kept in the layer file, and the task names only that file. Packing has to read the
  // join from there to know both tables.
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"joined.lyr").c_str()));
  const auto lots = valueOf(L"GPFeatureLayer", folder.file(L"joined.lyr").c_str()),
             name = valueOf(L"Field", L"NAME");
  const auto field = parameterOf(L"field", L"Field", nullptr),
             fields = parameterOf(L"fields", L"GPFields", nullptr);
  for (const auto& each : {field, fields}) ASSERT_OK(query<IGPParameterEdit>(each)->AddDependency(L"lots"));
  const auto definitions = create<IGPFieldsValue>(CLSID_GPFields);
  ASSERT_OK(definitions->putref_Fields(makeFields({makeField(L"NAME", qiroFieldTypeInteger)}).get()));
  const auto tool =
      toolOf(qiroGPToolKindModel, L"Use",
             arrayOf<IGPParameter>({parameterOf(L"lots", L"GPFeatureLayer", nullptr), field, fields}));
  ASSERT_OK(tool->Store());
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ComPtr<IGPTool> asking;
  ASSERT_OK(process->putref_Tool(tool.get()));
  ASSERT_OK(process->PutValue(L"lots", lots.get()));
  ASSERT_OK(process->PutValue(L"fields", query<IGPValue>(definitions).get()));
  ASSERT_OK(choices->AddCode(name.get(), L"Name"));
  // At this point NUM_A can only mean the field of wells, as that of lots still has its hyphen.
  ASSERT_OK(choices->AddCode(valueOf(L"Field", L"NUM_A").get(), L"Number"));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Ask", L"", L"", L"", nullptr, asking.out()));
  ASSERT_OK(query<IGPTask>(asking)->putref_Process(process.get()));
  ASSERT_OK(query<IGPTask>(asking)->PutParameter(L"field", 1, parameterOf(L"field", L"Field", name).get(),
                                                 query<IGPDomain>(choices).get()));
  ASSERT_OK(asking->Store());
  consolidation::Options options;
  options.copyDataA = options.copyDataB = options.skipServerSupportTests = true;
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
    consolidation::copyToolbox(packageRun, *toolbox);
  })) << pendingError();

  ComPtr<IUnknown> opened;
  ComPtr<IGPParameter> preset;
  ComPtr<IGPDomain> offered;
  std::int32_t answer = 0;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox((package / "v105/Town.tbx").wstring().c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Ask", asking.out()));
  ASSERT_OK(query<IGPTask>(asking)->GetParameter(L"field", &answer, preset.out(), offered.out()));
  // NAME belongs to lots alone, so the choice stays as short as the author wrote it, without its
  // table.
  EXPECT_EQ(textOf(choicesIn(offered).at(0)), L"NAME");
  // In the package lots has a NUM_A as well, so the bare name would now lead to the wrong field.
  // The choice is written as wells.NUM_A and goes on meaning the same data.
  EXPECT_EQ(textOf(choicesIn(offered).at(1)), L"wells.NUM_A");
  ComPtr<IMdProcess> packed;
  ComPtr<IGPValue> described;
  ASSERT_OK(query<IGPTask>(asking)->get_Process(packed.out()));
  ASSERT_OK(packed->GetValue(L"fields", described.out()));
  // The definition of a field follows the same rule as the choice: it still begins with NAME and
  // no table is put before it.
  EXPECT_TRUE(textOf(described).StartsWith(L"NAME ")) << narrow(textOf(described).view());
}

// Whatever a damaged toolbox or result still says of itself is told, and no more.
TEST_F(PackedToolboxes, DoNoHarmWhenTheyAreDamaged) {
  addScript(), addModel();
  ASSERT_OK(packToolbox()) << pendingError();
  const auto release = package / "v105";
  // Opens a file and reads as much from it as a user of the package would: the processes of a
  // result, or the parameters, model and script file of each tool. The answer says only whether
  // the file and its list of tools could be opened; the calls for single tools are there to be
  // survived.
  const auto open = [&](const std::filesystem::path& file) {
    ComPtr<IUnknown> opened;
    ComPtr<IEnumGPTool> tools;
    ComPtr<IArray> processes, layers, tables;
    if (file.extension() == ".rlt")
      return SUCCEEDED(GeoprocessingUtil::UnpackGeoprocessingResult(file.wstring().c_str(), processes.out(),
                                                                    layers.out(), tables.out()));
    if (FAILED(
            query<IGPUtilitiesData>(packageRun.utilities)->OpenToolbox(file.wstring().c_str(), opened.out())))
      return false;
    if (FAILED(query<IGPToolbox>(opened)->get_Tools(tools.out())) || !tools) return false;
    for (ComPtr<IGPTool> tool; tools->Next(tool.out()) == S_OK;) {
      ComPtr<IArray> parameters;
      ComPtr<IToolModel> model;
      BString text;
      tool->get_ParameterInfo(parameters.out());
      if (const auto own = query<IGPModelTool>(tool)) own->get_Model(model.out());
      if (const auto script = query<IGPScriptTool>(tool)) script->get_FileName(text.out());
    }
    return true;
  };
  for (const char* const name : {"Town.tbx", "package.rlt"}) {
    std::string bytes;
    const auto bent = release / (std::string("bent") + name), cut = release / (std::string("cut") + name);
    ASSERT_TRUE(readFile((release / name).wstring(), bytes));
    // The whole file has to open first, or a refusal of the damaged ones would show nothing.
    ASSERT_TRUE(open(release / name));
    // The step spreads about 150 trials over a file of any size. With 3000 bytes it is 3000 / 150
    // + 1 = 21, so the places are 12, 33, 54 and so on; the 1 keeps the step from being 0 in a
    // small file.
    const std::size_t step = bytes.size() / 150 + 1;
    for (std::size_t at = 12; at < bytes.size(); at += step) {
      std::string changed = bytes;
      // Two bits of the byte are flipped, the highest and the lowest, so the changed byte always
      // differs from the old one.
      changed[at] = static_cast<char>(changed[at] ^ 0x81);
      std::ofstream(bent, std::ios::binary) << changed;
      // The answer is not checked: a changed byte may sit where nobody notices it, so the file may
      // open or not. What counts is that the process lives on.
      open(bent);
      // A file that ends early is another matter than a changed one. Here something is surely
      // missing, so each shortened file has to be refused.
      std::ofstream(cut, std::ios::binary) << bytes.substr(0, at);
      EXPECT_FALSE(open(cut)) << name << " ends at " << at;
    }
  }
}

}  // namespace
}  // namespace qiro::test
