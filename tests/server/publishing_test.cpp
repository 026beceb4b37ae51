// What publishers ask: tools by name, packages, what servers run, what stands in the way, and a local map
// server.
#include "qiro/server/publishing.h"

#include <cstdlib>

#include "platform/carto/layer.h"
#include "platform/carto/publish.h"
#include "platform/gp/packagereader.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "qiro/server/replicadatasets.h"
#include "qiro/server/taskanalysis.h"
#include "tests/server/towntools.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace GeoprocessingUtil;

// Fixture for tests that build toolboxes and packages in a temporary folder of their own.
struct Publishers : ::testing::Test {
  // Runs a program's lines in the folder.
  void shell(const std::string& lines) {
    // The folder is entered in the same command line, so the lines can use bare file names. A
    // failed assertion here leaves only this helper, and the calling test goes on.
    ASSERT_EQ(std::system(("cd '" + folder.path().string() + "' && " + lines).c_str()), 0);
  }
  // Makes a toolbox with one tool and gives back just the tool, which stays usable after the file
  // has been deleted.
  ComPtr<IGPTool> tool(const wchar_t* toolbox, const wchar_t* name) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolboxWith(place, toolbox, name)->OpenTool(name, tool.out()));
    DeleteFileW(place + L"/" + toolbox + L".tbx");  // others may have its name
    return tool;
  }

  // Puts an analysis into one text: "fine" or "errors", then a summary of each message after a
  // semicolon, as in "errors; 100/0 Raise: ...". The first word comes from the flag and not from
  // the messages, so "fine" alone means no errors and no messages either.
  static std::string analyze(const ComPtr<IGPToolbox>& toolbox, bool runtime = true) {
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    bool hasErrors = false;
    EXPECT_OK(AnalyzeTasksForExecution(toolbox.get(), true, runtime, false, messages.get(), &hasErrors));
    std::string all = hasErrors ? "errors" : "fine";
    std::int32_t count = 0;
    messages->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) all += "; " + narrow(summaryOf(messages.get(), i).view());
    return all;
  }

  TemporaryFolder folder;
  // Made from folder, which therefore has to be declared before it.
  const std::wstring place = folder.path().wstring();
};

TEST_F(Publishers, ToolsAreFoundByNameOrByToolbox) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  // The list starts with an object that is no toolbox; the search has to pass over it and still
  // reach the two behind it.
  const auto toolboxes = arrayOf<IUnknown>(
      {create<IUnknown>(CLSID_Array), query<IUnknown>(toolboxWith(place, L"First", L"Dig_deep")),
       query<IUnknown>(toolboxWith(place, L"Second", L"Dig_deep_mine"))});
  // Grow_town1 is in neither toolbox and is found among the installed tools. The third name, but
  // for its case, is that of the tool in Second, yet the tool Dig_deep from the earlier toolbox is
  // expected. An unknown ending, as in Dig_deep_yours, is not simply dropped, and the beginning of
  // a name is not enough.
  const struct {
    const wchar_t* name;
    const char* found;
  } cases[] = {{L"Grow_town1", "Grow"},
               {L"Dig_deep", "Dig_deep"},
               {L"dig_deep_MINE", "Dig_deep"},
               {L"Dig_deep_yours", ""},
               {L"Dig", ""}};
  for (const auto& one : cases) {
    ComPtr<IGPTool> found;
    BString name;
    EXPECT_EQ(OpenTool(geoprocessor.get(), toolboxes.get(), one.name, found.out()),
              *one.found ? S_OK : E_FAIL);
    // When nothing is found the name stays empty and so equals the empty text of its case.
    if (found) found->get_Name(name.out());
    EXPECT_EQ(narrow(name.view()), one.found);
  }
}

TEST_F(Publishers, PackagesGiveTheFilesOfTheNewestRelease) {
  // Builds one package for each rule: a.lpk has two releases and a folder of data, b.gpk has a
  // second toolbox and a layer beside Town.tbx, d.gpk and e.mpk both hold a toolbox and a map
  // under different endings, and c.zip is a package inside a plain archive.
  shell(
      "mkdir -p v10 v105 data && touch v10/old.lyr v105/b\\ c.lyr v105/notes.txt data/x.lyr && zip -qr a.lpk "
      "v10 v105 data"
      " && rm -r v10 v105 && touch Town.tbx Town_SD.tbx a.lyr && zip -q b.gpk Town.tbx Town_SD.tbx a.lyr"
      " && zip -q c.zip a.lpk && touch plan.mxd run.rlt && zip -q d.gpk Town.tbx plan.mxd run.rlt"
      " && zip -q e.mpk Town.tbx plan.mxd");
  // Unpacks a package and tells the number of its files and the name of the first, or "refused".
  // It removes what was unpacked, so that no folders pile up outside of the test's own.
  const auto filesOf = [&](const wchar_t* package) -> std::string {
    ComPtr<IStringArray> files;
    std::int32_t count = 0;
    BString file;
    if (FAILED(UnpackPackage(folder.file(package).c_str(), files.out()))) return "refused";
    files->get_Count(&count), files->get_Element(0, file.out());
    const auto path = toSystemPath(file.view());
    EXPECT_TRUE(std::filesystem::is_regular_file(path));
    // A file from a release lies one folder deeper than others. For X/v105/b c.lyr and for
    // X/Town.tbx alike, it is X that has to be removed.
    const bool inRelease = path.parent_path().filename() == "v105";
    std::filesystem::remove_all(inRelease ? path.parent_path().parent_path() : path.parent_path());
    return std::to_string(count) + " " + path.filename().string();
  };
  // Release v105 wins over v10, and neither notes.txt nor the layer in data is counted, which
  // leaves one file.
  EXPECT_EQ(filesOf(L"a.lpk"), "1 b c.lyr");
  EXPECT_EQ(filesOf(L"b.gpk"), "1 Town.tbx");
  EXPECT_EQ(filesOf(L"d.gpk"), "1 Town.tbx") << "the map is a script's";
  EXPECT_EQ(filesOf(L"e.mpk"), "1 plan.mxd");
  // What an archive holds does not help if its own ending is not that of a package.
  EXPECT_EQ(filesOf(L"c.zip"), "refused");
  EXPECT_EQ(filesOf(L"missing.lpk"), "refused");
}

TEST_F(Publishers, PackagesWriteNothingOutsideOfTheirFolder) {
  // Writes 0.lpk to 4.lpk, one for each name in the list. Each also has a harmless good.lyr in
  // front, so a package is refused as a whole even when its first entry would be fine.
  writeQuickly(folder.file(L"make.py"), R"(import zipfile
names = ['v105\\Wege.lyr', '../evil.lyr', 'v105/../../evil.lyr', '/tmp/qiro-evil.lyr', '..\\evil.lyr']
for number, name in enumerate(names):
    with zipfile.ZipFile(f'{number}.lpk', 'w') as package:
        package.writestr('good.lyr', 'x')
        package.writestr(name, 'x')
)");
  shell("python3 make.py");
  ComPtr<IStringArray> files;
  BString first;
  ASSERT_OK(UnpackPackage(folder.file(L"0.lpk").c_str(), files.out()));
  ASSERT_OK(files->get_Element(0, first.out()));
  const std::filesystem::path unpacked = toSystemPath(first.view());
  // The backslash in 0.lpk has to count as a separator. Taken literally, the file would be called
  // "v105\Wege.lyr" and lie directly in the unpacked folder.
  EXPECT_EQ(unpacked.filename(), "Wege.lyr") << "written by a program that separates folders otherwise";
  std::filesystem::remove_all(unpacked.parent_path().parent_path());
  for (const wchar_t* const package : {L"1.lpk", L"2.lpk", L"3.lpk", L"4.lpk"}) {
    EXPECT_TRUE(FAILED(UnpackPackage(folder.file(package).c_str(), files.out())));
    EXPECT_NE(pendingError().find("leads out of its folder"), std::string::npos);
  }
  // From X/v105/Wege.lyr three steps up is the folder that holds X, which is where a name such as
  // "../evil.lyr" would lead from an unpacked folder beside it.
  EXPECT_FALSE(std::filesystem::exists(unpacked.parent_path().parent_path().parent_path() / "evil.lyr"));
  EXPECT_FALSE(std::filesystem::exists("/tmp/qiro-evil.lyr"));
}

// Each is a few bytes long; what it says of its sizes is no longer what was written.
TEST_F(Publishers, PackagesThatAreRefusedChangeNothing) {
  // The sizes are changed after the data has been written and before the archive is closed, so
  // only the directory at its end tells the changed ones. In "shared" 1001 entries point to the
  // same few bytes and claim 100000 each, about 100 MB in all. In "short" an entry promises 10
  // bytes and unpacks to 100000.
  writeQuickly(folder.file(L"make.py"), R"(import copy, shutil, zipfile
def write(name, change):
    with zipfile.ZipFile(name + '.lpk', 'w', zipfile.ZIP_DEFLATED) as package:
        package.writestr('a.lyr', b'x' * 100000)
        change(package.filelist)
def grow(files, size): files[0].file_size = size
def share(files):
    for i in range(1000):
        files.append(copy.copy(files[0]))
        files[-1].filename = f'{i}.lyr'
write('good', lambda files: None)
write('terabytes', lambda files: grow(files, 1 << 60))
write('half', lambda files: grow(files, shutil.disk_usage('/tmp').free // 2))
write('shared', share)
write('short', lambda files: grow(files, 10))
with zipfile.ZipFile('marked.lpk', 'w') as package:  # her other files of the folder would count as half
    package.writestr('a.lyr', 'x'), package.writestr('.begun', '.begun\0')
)");
  shell("python3 make.py");
  const struct {
    const wchar_t* package;
    const char* reason;
  } cases[] = {{L"good.lpk", ""},
               {L"terabytes.lpk", "that are free"},
               {L"half.lpk", "would grow"},
               {L"shared.lpk", "longer than itself"},
               {L"short.lpk", "longer than the archive says"},
               {L"marked.lpk", "not whole"}};
  for (const auto& [package, reason] : cases) {
    const std::filesystem::path target = folder.path() / "unpacked";
    std::filesystem::create_directory(target);
    // A file of the same name is there beforehand, four bytes long, to show whether a refused
    // package has touched it. The stream is a temporary, so the text is on disk before Unpack
    // begins.
    std::ofstream(target / "a.lyr") << "mine";
    BString unpacked;
    const HRESULT hr = create<IPackageReader>(CLSID_PackageReader)
                           ->Unpack(folder.file(package).c_str(), target.wstring().c_str(), nullptr, nullptr,
                                    unpacked.out(), nullptr);
    EXPECT_EQ(SUCCEEDED(hr), !*reason) << narrow(package);
    // Looking for an empty reason succeeds at the start of any text, so the good package passes
    // this line too.
    EXPECT_NE((SUCCEEDED(hr) ? std::string() : pendingError()).find(reason), std::string::npos)
        << narrow(package);
    // A refusal leaves the four bytes of "mine"; a success replaces them with the 100000 from the
    // package.
    EXPECT_EQ(std::filesystem::file_size(target / "a.lyr"), *reason ? 4 : 100000) << narrow(package);
    // One entry is right in both outcomes. More would mean that files of a half-done unpacking, or
    // marks of its progress, had been left behind.
    EXPECT_EQ(std::distance(begin(std::filesystem::directory_iterator(target)), {}), 1) << narrow(package);
    std::filesystem::remove_all(target);
  }
}

TEST_F(Publishers, ServersDoNotRunToolsOfTheDesktop) {
  // Toolbox and tool are both compared without regard to case, and it takes the pair: Raise from
  // Conversion Tools may run, and so may an ExportMetadata from the toolbox Town. For Mobile Tools
  // any tool is refused.
  EXPECT_FALSE(CanPublishToServer(tool(L"conversion tools", L"EXPORTMETADATA").get()));
  EXPECT_FALSE(CanPublishToServer(tool(L"Data Management Tools", L"MakeGraph").get()));
  EXPECT_FALSE(CanPublishToServer(tool(L"Mobile Tools", L"Anything").get()));
  EXPECT_TRUE(CanPublishToServer(tool(L"Conversion Tools", L"Raise").get()));
  EXPECT_TRUE(CanPublishToServer(tool(L"Town", L"ExportMetadata").get()));
  // No tool at all counts as one that cannot be published, not as an error.
  EXPECT_FALSE(CanPublishToServer(nullptr));
  ComPtr<IGPTool> installed;
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"Grow_town1", installed.out()));
  EXPECT_TRUE(CanPublishToServer(installed.get()));
}

TEST_F(Publishers, ToolsAreExamined) {
  static constexpr CLSID kGone = "{00000003-58C7-4E0C-8A5B-53B6A0D7C9A3}"_guid;
  const auto search = make<Grow>(kTownTools, L"Search");
  EXPECT_EQ(analyze(toolboxWith(place, L"Fine", L"Raise")), "fine");

  const auto lost = toolboxWith(place, L"Lost", L"Raise");
  ASSERT_OK(lost->CreateTool(qiroGPToolKindFunction, L"Seek", L"", L"", L"", search.get(), nullptr));
  // The 19 characters are exactly "errors; 100/0 Seek:", so the first message must be about Seek
  // and not about the Raise beside it.
  EXPECT_EQ(analyze(lost).substr(0, 19), "errors; 100/0 Seek:");
  EXPECT_NE(analyze(lost).find("/nowhere/roads.shp"), std::string::npos);

  ComPtr<IGPToolbox> gone;
  {
    // The class is known only inside this block. The toolbox keeps its reference to a tool whose
    // maker can no longer be created, and the analysis has to name that tool.
    const auto registration =
        registerClass<TownTools<kGone>>(kGone, L"test.GoneTools", {CATID_GPFunctionFactories});
    gone = toolboxWith(place, L"Gone", L"Raise", kGone);
  }
  EXPECT_NE(analyze(gone).find("Grow_town3"), std::string::npos);

  const auto desktop = toolboxWith(place, L"Mobile Tools", L"Raise");
  // The same toolbox is fine when the analysis is not asked about running; what servers refuse
  // matters only with the runtime flag.
  EXPECT_EQ(analyze(desktop, false), "fine");
  EXPECT_EQ(analyze(desktop), "errors; 100/0 Raise: Servers do not run this tool.");

  std::filesystem::remove(folder.path() / "Fine.tbx");
  EXPECT_EQ(analyze(lost).substr(0, 6), "errors");
  // Now the file of the examined toolbox itself is gone. The call must still succeed, as analyze
  // expects, and report the trouble through its flag.
  std::filesystem::remove(folder.path() / "Lost.tbx");
  EXPECT_EQ(analyze(lost).substr(0, 6), "errors") << "an analysis that did not happen finds no errors";
}

// Also values that their users do not see, and data in a place that only a run knows.
TEST_F(Publishers, TasksAreExaminedAsTheyRun) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path() / "africa.gpkg");
  const auto toolbox = toolboxWith(place, L"Town", L"Raise");
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> grow, task;
  ComPtr<IArray> parameters;
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"Grow_town1", grow.out()));
  ASSERT_OK(process->putref_Tool(grow.get()));
  ASSERT_OK(process->PutValue(L"number", valueOf(L"GPDouble", L"1").get()));
  ASSERT_OK(process->get_Parameters(parameters.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Job", L"", L"", L"", nullptr, task.out()));
  // Only "number" becomes a parameter of the task. The layer is set on the process alone, so its
  // user never sees it, and the analysis has to look there as well.
  ASSERT_OK(query<IGPTask>(task)->PutParameter(L"number", 0,
                                               elementAt<IGPParameter>(parameters.get(), 0).get(), nullptr));
  for (const wchar_t* const name : {L"cities", L"none"}) {
    // The variable in the path stands for the folder of the toolbox, where africa.gpkg was copied
    // to. The layer "cities" is in that file and "none" is not.
    const std::wstring data = std::wstring(L"%packageWorkspace%/africa.gpkg/") + name;
    ASSERT_OK(process->PutValue(L"layer", valueOf(L"GPFeatureLayer", data.c_str()).get()));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(task->Store());
    // Compares two truths: the result has to be "fine" for "cities" and anything else for "none".
    // The wstring makes it a comparison of text and not of pointers.
    EXPECT_EQ(analyze(toolbox) == "fine", name == std::wstring(L"cities")) << analyze(toolbox);
  }
  // Lets the tool empty its own layer, value 1, when it updates its parameters. The task still
  // holds the missing "none" from the last pass, so it is fine only if the analysis examines the
  // values after that update.
  Grow::update = [](IArray* values) {
    return GPFunctionBase::PackGPValue(valueOf(L"GPFeatureLayer", L"").get(), values, 1);
  };
  EXPECT_EQ(analyze(toolbox), "fine") << "its tool does without what is not there";
  // The hook is static and shared by all tests in the program, so it has to be taken back.
  Grow::update = nullptr;
}

// A script, and the tools that models and tasks run, are looked for before anybody runs them.
TEST_F(Publishers, ToolsThatHaveLostWhatTheyRunAreErrors) {
  const auto newTool = [](const ComPtr<IGPToolbox>& toolbox, qiroGPToolKind kind, const wchar_t* name) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->CreateTool(kind, name, L"", L"", L"", nullptr, tool.out()));
    return tool;
  };
  const auto processOf = [](const ComPtr<IGPTool>& tool) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(tool.get()));
    return process;
  };
  ComPtr<IGPToolbox> town, others;
  ASSERT_OK(toolboxesIn(place)->CreateToolbox(L"Town", L"town", town.out()));
  ASSERT_OK(toolboxesIn(place)->CreateToolbox(L"Others", L"others", others.out()));
  writeQuickly(folder.file(L"count.py"), "print(1)\n");
  {
    // Each tool depends on something else: Count on a file, Kept on text in the toolbox itself,
    // Job on Count, and Steps on Inner from the other toolbox as well as on Kept.
    const auto script = newTool(town, qiroGPToolKindScript, L"Count"),
               kept = newTool(town, qiroGPToolKindScript, L"Kept"),
               steps = newTool(town, qiroGPToolKindModel, L"Steps"),
               task = newTool(town, qiroGPToolKindTask, L"Job"),
               inner = newTool(others, qiroGPToolKindModel, L"Inner");
    ComPtr<IToolModel> model;
    ASSERT_OK(query<IGPScriptTool>(script)->put_FileName(folder.file(L"count.py").c_str()));
    ASSERT_OK(query<IGPScriptText>(kept)->put_Text(L"print(2)"));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(processOf(script).get()));
    // Inner is stored before Steps refers to it, so that it can be found in its own file.
    ASSERT_OK(inner->Store());
    ASSERT_OK(query<IGPModelTool>(steps)->get_Model(model.out()));
    for (const auto& step : {inner, kept})
      ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(processOf(step).get()));
    ASSERT_OK(query<IGPModelTool>(steps)->putref_Model(model.get()));
    for (const auto& tool : {script, kept, steps, task}) ASSERT_OK(tool->Store());
  }
  // Shows that all is well while everything is in place; the errors further down then come from
  // the removed files alone.
  EXPECT_EQ(analyze(town, false), "fine");
  // Lets go of the open toolbox before its file is removed, so the analysis has to look for the
  // file.
  others.reset();
  for (const char* const gone : {"count.py", "Others.tbx"}) std::filesystem::remove(folder.path() / gone);
  const std::string told = analyze(town, false);
  const std::string lost = "The script '" + folder.path().string() + "/count.py' is not there.";
  EXPECT_EQ(told.substr(0, 6), "errors");
  // Job repeats the complaint about the script because it runs Count, and Steps names the tool
  // that it misses. Each message begins with the tool that was examined, not with the one that is
  // lost.
  for (const std::string& each :
       {"Count: " + lost, "Job: " + lost, std::string("Steps: There is no tool 'Inner'")})
    EXPECT_NE(told.find(each), std::string::npos) << each << " in " << told;
  // Kept carries its text in the toolbox and loses nothing when count.py goes.
  EXPECT_EQ(told.find("Kept:"), std::string::npos) << told;
}

TEST_F(Publishers, OptionsOfAnalyzersAreBooleans) {
  ComPtr<IPropertySet> options;
  // The flags are not cleared between the reads, so each answer shows what GetAnalyzerProps has
  // written into all six.
  bool flags[6] = {};
  const auto read = [&] {
    GetAnalyzerProps(options.get(), flags, flags + 1, flags + 2, flags + 3, flags + 4, flags + 5);
    std::string text;
    for (const bool flag : flags) text += flag ? '1' : '0';
    return text;
  };
  SetAnalyzerProps(true, false, true, false, true, options.out());
  // Five flags were set and six are read; the last, ByRef, is false because nobody has set it.
  EXPECT_EQ(read(), "101010");
  options->SetProperty(L"Package", Variant(std::int32_t{1}));
  options->SetProperty(L"ByRef", Variant(true));
  // Package, the first flag, falls to 0 because an integer 1 is not a boolean, while ByRef rises
  // to 1: "101010" becomes "001011".
  EXPECT_EQ(read(), "001011");
  options.reset();
  // Without a property set the flags are written as false and do not keep their values from the
  // read before.
  EXPECT_EQ(read(), "000000");
}

// A document that knows nothing but its path. The file need not exist; its name comes back as that
// of the definition, town.msd for town.mxd.
struct Document final : Object<IMapDocument> {
  HRESULT New(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT Open(const wchar_t*, const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_DocumentFilename(BSTR* path) override { return answerText(L"/maps/town.mxd", path); }
  HRESULT get_MapCount(std::int32_t*) override { return E_NOTIMPL; }
  HRESULT get_Map(std::int32_t, IMap**) override { return E_NOTIMPL; }
  HRESULT get_PageLayout(IUnknown**) override { return E_NOTIMPL; }
  HRESULT Save(VARIANT_BOOL, VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT SaveAs(const wchar_t*, VARIANT_BOOL, VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT Close() override { return E_NOTIMPL; }
};

// A name of its own for the Geodatabase fixture, since TEST_F takes the name of the suite from the
// class.
class MapServers : public Geodatabase {};
TEST_F(MapServers, ReadADefinitionOfTheirOwn) {
  const auto utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto document = make<Document>();
  ComPtr<IMap> map;
  ASSERT_OK(utilities->get_Map(map.out()));
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 2)).get());
  query<ILayer>(layer)->put_Name(L"Towns");
  ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
  ComPtr<IMapServer> servers[2];
  BString definitions[2];
  // Starts two servers from the same document and map, to show that neither gets the definition of
  // the other.
  for (const int i : {0, 1}) {
    ComPtr<IArray> layers;
    ComPtr<IUnknown> image;
    BString name;
    ASSERT_OK(InitializeLocalMapServer(document.get(), map.get(), servers[i].out(), definitions[i].out()));
    ASSERT_OK(servers[i]->get_Layers(layers.out()));
    // The layer is looked for at the end of the server's list, at the count less one.
    elementAt<ILayer>(layers.get(), countOf(layers.get()) - 1)->get_Name(name.out());
    EXPECT_EQ(name, L"Towns");
    // An image cannot be made without a description, and the server has to say so with an error.
    EXPECT_TRUE(FAILED(servers[i]->ExportMapImage(nullptr, image.out())));
    EXPECT_EQ(toSystemPath(definitions[i].view()).filename(), "town.msd");
  }
  EXPECT_FALSE(definitions[0] == definitions[1]);
  // Each definition lies in a folder made for it outside of the fixture, so the whole folder is
  // removed.
  for (const auto& definition : definitions)
    std::filesystem::remove_all(toSystemPath(definition.view()).parent_path());
  map->DeleteLayer(query<ILayer>(layer).get());
  // With no document, and with its layer taken out of the map, there is nothing to serve and the
  // arguments are refused.
  EXPECT_EQ(InitializeLocalMapServer(nullptr, map.get(), servers[0].out(), definitions[0].out()),
            E_INVALIDARG);
}

TEST_F(MapServers, PackagesShowTheirLayersWithoutTheOriginalData) {
  const auto layers = create<IArray>(CLSID_Array);
  {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 3)).get());
    // A letter beyond ASCII, a space and a number sign in the name, and a space in the package's
    // own name, are all hard on code that turns names into paths.
    query<ILayer>(layer)->put_Name(L"Gr\u00FCn #1");
    layers->Add(layer.get());
    ASSERT_OK(create<ILayerPackager>(CLSID_LayerPackager)
                  ->Package(layers.get(), folder.file(L"a b.lpk").c_str(), nullptr, nullptr));
    // Together with the end of the block this lets go of the layer and its feature class, so that
    // the workspace can be closed and its folder removed.
    layers->RemoveAll();
  }
  closeWorkspace();
  // With the geodatabase gone, the rows read below can only come from the package.
  std::filesystem::remove_all(folder.path() / "city.gdb");
  ComPtr<IStringArray> files;
  ComPtr<ILayer> opened;
  ComPtr<IFeatureClass> rows;
  BString file;
  ASSERT_OK(UnpackPackage(folder.file(L"a b.lpk").c_str(), files.out()));
  ASSERT_OK(files->get_Element(0, file.out()));
  ASSERT_OK(openLayerFile(file, opened.out()));
  ASSERT_OK(query<IFeatureLayer>(opened)->get_FeatureClass(rows.out()));
  EXPECT_EQ(valuesOf(query<ITable>(rows).get(), L"NUM"), "0 1 2");
  // The layer and its rows are released before the files under them are removed.
  opened.reset(), rows.reset();
  std::filesystem::remove_all(toSystemPath(file.view()).parent_path().parent_path());
}

struct ReplicaDataset final : Object<IGPReplicaDataset> {
  // Takes a bare number, so tests can make a dataset of whatever kind they like.
  explicit ReplicaDataset(int type) : type_(static_cast<qiroDatasetType>(type)) {}
  HRESULT get_DatasetType(qiroDatasetType* type) override { return answerValue(type_, type); }
  const qiroDatasetType type_;
};

TEST(ReplicaDatasets, AreFoundByKindAndName) {
  const auto roads = make<ReplicaDataset>(5), relation = make<ReplicaDataset>(11),
             tin = make<ReplicaDataset>(14);
  GeoDataServerUtil::ReplicaDatasetMap map;
  // One name can hold several datasets if their kinds are far enough apart; 0 means that the kind
  // had no dataset under this name yet.
  EXPECT_EQ(map.SetAt(L"Roads", roads.get()), 0);
  EXPECT_EQ(map.SetAt(L"Roads", relation.get()), 0);
  EXPECT_EQ(map.SetAt(L"Roads", tin.get()), 0);
  const GeoDataServerUtil::ReplicaDatasetMap copy = map;
  // Kind 10 falls together with one that Roads already has, so the answer is 1. The copy was taken
  // before this and is what the lookups read.
  EXPECT_EQ(map.SetAt(L"Roads", make<ReplicaDataset>(10).get()), 1);
  IGPReplicaDataset* found = nullptr;
  // The kind that is asked for need not be the one that was stored: a raster catalog leads to the
  // dataset of kind 5, and a locator further down to that of kind 14.
  EXPECT_EQ(copy.Lookup(L"Roads", qiroDTRasterCatalog, found), 1);
  EXPECT_EQ(found, roads.get());
  EXPECT_EQ(copy.Lookup(L"Roads", qiroDTRelationshipClass, found), 1);
  EXPECT_EQ(found, relation.get());
  EXPECT_EQ(copy.Lookup(L"Roads", qiroDTLocator, found), 1);
  EXPECT_EQ(found, tin.get());
  // Names are compared with their case here. A lookup that finds nothing returns 0 and leaves the
  // pointer as it was, so callers must go by the return value.
  EXPECT_EQ(copy.Lookup(L"roads", qiroDTFeatureClass, found), 0);
  EXPECT_EQ(found, tin.get());
}

TEST(ReplicaDatasets, ComeFromOneServiceHoweverItIsWritten) {
  using Url = GeoDataServerUtil::ReplicaServiceUrlcomparator;
  const Url one(L"https://gis.example.org/server/rest/services/Roads/Main/GeoDataServer");
  // Host and path are compared without regard to case, and what follows GeoDataServer, here a
  // replica and a query, does not count.
  EXPECT_TRUE(
      one == Url(L"https://GIS.example.org/server/rest/services/roads/main/GeoDataServer/replicas/7?f=json"));
  EXPECT_FALSE(one == Url(L"https://gis.example.org/server/rest/services/Roads/Other/GeoDataServer"));
  EXPECT_FALSE(one == Url(L"https://example.org/server/rest/services/Roads/Main/GeoDataServer"));
  // A text that names no service equals nothing, not even itself, so two unreadable addresses are
  // never taken for one service.
  EXPECT_FALSE(Url(L"nothing") == Url(L"nothing"));
}

}  // namespace
}  // namespace qiro::test
