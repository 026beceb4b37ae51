// A town's tools, packed on one machine and run on another: models, scripts and tasks, on all kinds of data.
#include <sys/stat.h>

#include <fstream>

#include "platform/carto/layer.h"
#include "platform/com/variantarray.h"
#include "platform/gp/domain.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

using Values = std::initializer_list<std::pair<const wchar_t*, ComPtr<IGPValue>>>;

// Builds a folder with data and two toolboxes whose tools refer to the data and to each other in
// many ways: by parameter, through layer files, in script texts and through imported modules. The
// tests run the tools, pack the toolbox or a result, take everything but the package away with
// leave(), and run again from its new place. Equal answers show that nothing still depended on the
// old folder.
class Elsewhere : public Packing {
 protected:
  // The order matters. Toolboxes need the data's folder, and processOf() looks tools up by name at
  // once, so a tool must exist before another uses it: the task made last wraps the script Count
  // from makeScripts().
  void SetUp() override {
    Packing::SetUp();
    copyData("runeverytool", folder.path());
    makeData();
    town = makeToolbox(L"Town"), other = makeToolbox(L"Other");
    makeModels();
    makeScripts();
    makeTask();
  }

  // --- The town ---

  void makeData() {
    createPoints(L"points", 5);
    const std::string place = folder.path().string();
    // The shapefile is made from the points, so the same features exist once in a geodatabase and
    // once as loose files. Tools read both.
    run("ogr2ogr '" + place + "/lots.shp' '" + file() + "' points -nln lots");
    std::ofstream(folder.path() / "prices.csv") << "lot,price\n1,5\n2,15\n3,25\n";
    run("gdal_translate -q -outsize 10 8 '" + sampleData("elevation.tif").string() + "' '" + place +
        "/heights.tif'");
    // This layer file holds no data of its own but points to lots.shp. CopyDrawn takes it as input
    // and the task Lots as symbology, so packing has to follow it to the shapefile.
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(folder.file(L"lots.shp"))).get()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(L"Drawn Lots"));
    ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"drawn.lyr").c_str()));
    std::ofstream(folder.path() / "help.html") << "How to count lots.";
  }
  ComPtr<IGPToolbox> makeToolbox(const wchar_t* name) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> made;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    // The name is passed twice, and scripts use it as a suffix to call the toolbox's tools, as in
    // Dearer_Other.
    EXPECT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, name, made.out()));
    return made;
  }
  // Makes the tool but does not store it: callers fill it in first and then call Store()
  // themselves. Null parameters are skipped, as for the task, which gets its own through
  // PutParameter().
  static ComPtr<IGPTool> addTool(const ComPtr<IGPToolbox>& toolbox, qiroGPToolKind kind, const wchar_t* name,
                                 const ComPtr<IArray>& parameters) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->CreateTool(kind, name, L"", L"", L"", nullptr, tool.out()));
    if (parameters) query<IGPToolParameters>(tool)->putref_Parameters(parameters.get());
    return tool;
  }
  ComPtr<IGPTool> toolNamed(const wchar_t* name) {
    ComPtr<IGPTool> tool;
    // The town's own tools come first, then those the geoprocessor knows. So a model can name
    // CopyDots as readily as CopyFeatures_sample. If neither has the name, the check fails and the
    // caller gets null.
    if (town->OpenTool(name, tool.out()) != S_OK) geoprocessor->FindTool(name, tool.out());
    EXPECT_TRUE(tool) << narrow(name);
    return tool;
  }
  // Returns the variable itself, seen as a value. Giving the same object to two processes is what
  // ties the output of one to the input of the other.
  static ComPtr<IGPValue> variable(const wchar_t* name, const wchar_t* type, const std::wstring& text) {
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(name), made->putref_DataType(dataTypeByName(type).get());
    made->putref_Value(qiro::test::valueOf(type, text.c_str()).get());
    return query<IGPValue>(made);
  }
  ComPtr<IMdProcess> processOf(const wchar_t* tool, Values values) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(toolNamed(tool).get()));
    // A parameter that is refused is reported with the pending error, and the remaining ones are
    // still set.
    for (const auto& [name, value] : values)
      EXPECT_OK(process->PutValue(name, value.get())) << pendingError();
    return process;
  }
  // Its user says where the output goes.
  void addModel(const wchar_t* name, const wchar_t* type,
                std::initializer_list<ComPtr<IMdProcess>> processes) {
    ComPtr<IToolModel> model;
    // The model's one parameter has the same name as the variable that its last process writes to,
    // so a caller can set the output as made.
    const auto tool =
        addTool(town, qiroGPToolKindModel, name,
                arrayOf<IGPParameter>({parameterOf(L"made", type, nullptr, qiroGPParameterTypeRequired,
                                                   qiroGPParameterDirectionOutput)}));
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    for (const auto& process : processes) ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    // The model is put back once all processes are in it, and only then is the tool stored:
    // runEveryTool() starts another process, which reads the toolbox from disk.
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    ASSERT_OK(tool->Store());
  }
  void makeModels() {
    // Each call makes a new variable, so no two models share one. The path only fills the place
    // until a caller gives another.
    const auto made = [&](const wchar_t* type) { return variable(L"made", type, folder.file(L"made")); };
    addModel(L"CopyDots", L"DEFeatureClass",
             {processOf(L"CopyFeatures_sample",
                        {{L"in_features", qiro::test::valueOf(L"GPFeatureLayer", path(L"points").c_str())},
                         {L"out_features", made(L"DEFeatureClass")},
                         {L"where", qiro::test::valueOf(L"GPSQLExpression", L"NUM > 1")}})});
    // One variable for both processes: CopyDots writes it and CopyFeatures_sample reads it. This
    // is also the model that runs another model, so CopyDots has to be added before it.
    const auto between = variable(L"between", L"DEFeatureClass", folder.file(L"between.shp"));
    addModel(L"CopyAgain", L"DEFeatureClass",
             {processOf(L"CopyDots", {{L"made", between}}),
              processOf(L"CopyFeatures_sample",
                        {{L"in_features", between}, {L"out_features", made(L"DEFeatureClass")}})});
    // The model names only the layer file; the shapefile behind it is one step further away.
    addModel(L"CopyDrawn", L"DEFeatureClass",
             {processOf(
                 L"CopyFeatures_sample",
                 {{L"in_features", qiro::test::valueOf(L"GPFeatureLayer", folder.file(L"drawn.lyr").c_str())},
                  {L"out_features", made(L"DEFeatureClass")}})});
    addModel(L"CopyHeights", L"DERasterDataset",
             {processOf(L"CopyRaster_management",
                        {{L"in_raster",
                          qiro::test::valueOf(L"DERasterDataset", folder.file(L"heights.tif").c_str())},
                         {L"out_raster", made(L"DERasterDataset")}})});
  }
  // The order is part of the contract with the scripts, which read above as parameter 0 and set
  // count as parameter 1.
  static ComPtr<IArray> parametersOfCount() {
    return arrayOf<IGPParameter>({parameterOf(L"above", L"GPString", nullptr),
                                  parameterOf(L"count", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                              qiroGPParameterDirectionOutput)});
  }
  void addScript(const ComPtr<IGPToolbox>& toolbox, const wchar_t* name, const char* file,
                 const std::string& text) {
    // Every script starts with the import of tovask, so the texts passed in leave it out.
    std::ofstream(folder.path() / file) << "import tovask\n" << text;
    const auto tool = addTool(toolbox, qiroGPToolKindScript, name, parametersOfCount());
    ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName((folder.path() / file).wstring().c_str()));
    ASSERT_OK(tool->Store());
  }
  // Prices imports its neighbours and calls tools of two other toolboxes, which read the data.
  void makeScripts() {
    // The absolute path of the folder is written into the scripts as plain text. After leave()
    // nothing is found there any more, so packed scripts work only if these paths were changed.
    const std::string place = folder.path().string();
    std::filesystem::create_directory(folder.path() / "words");
    // A Python package whose module is reached through a relative import, so packing only the
    // files that stand beside the script is not enough.
    std::ofstream(folder.path() / "words" / "__init__.py") << "from . import german\n";
    std::ofstream(folder.path() / "words" / "german.py") << "and_then = ' und '\n";
    // Both prices.py and Garden.pyt import this module, and it names lots.shp itself: data can be
    // hidden in a module that no tool mentions.
    std::ofstream(folder.path() / "parts.py") << "import tovask\n"
                                                 "def tell(count): return 'so ' + str(count)\n"
                                                 "def lots(): return len(list(tovask.SearchCursor('" +
                                                     place + "/lots.shp')))\n";
    // A toolbox written in Python. Beds multiplies the number of lots by the number of points, so
    // its answer needs both the shapefile and the geodatabase.
    std::ofstream(folder.path() / "Garden.pyt")
        << "import tovask, parts\n"
           "toolbox = {'label': 'Garden Tools', 'alias': 'garden'}\n"
           "tools = [{'name': 'Beds', 'parameters': [{'name': 'beds', 'direction': 'Output', 'need': "
           "'Derived'}]}]\n"
           "def Beds():\n"
           "    dots = list(tovask.SearchCursor('" +
               place +
               "/city.gdb/points'))\n"
               "    tovask.SetParameterAsText(0, parts.lots() * len(dots))\n";
    // Counts the rows above a price. For 10, the prices 15 and 25 of 5, 15 and 25 remain, so the
    // answer is 2. It lives in the other toolbox, which is not itself handed over for packing.
    addScript(other, L"Dearer", "dearer.py",
              "above = float(tovask.GetParameterAsText(0))\n"
              "rows = [r for r in tovask.SearchCursor('" +
                  place +
                  "/prices.csv') if float(r.price) > above]\n"
                  "tovask.SetParameterAsText(1, len(rows))\n");
    // Reaches the other two toolboxes only by the paths in its text, and has to add them before it
    // can call their tools by suffix. For 10, Dearer gives 2, parts.tell() makes it "so 2", and
    // the answer goes on with " und " and the result of Beds.
    addScript(town, L"Prices", "prices.py",
              "import parts, words.german\n"
              "tovask.AddToolbox('" +
                  place +
                  "/Other.tbx')\n"
                  "tovask.AddToolbox('" +
                  place +
                  "/Garden.pyt')\n"
                  "found = tovask.Dearer_Other(tovask.GetParameterAsText(0))\n"
                  "told = parts.tell(found.GetOutput(0)) + words.german.and_then + "
                  "tovask.Beds_garden().GetOutput(0)\n"
                  "tovask.SetParameterAsText(1, told)\n");
    // The condition is put together while the script runs: for 3 it reads NUM >= 3. So it must
    // still suit the packed copy, where no one can rewrite it beforehand.
    addScript(town, L"Count", "count.py",
              "rows = tovask.SearchCursor('" + place +
                  "/lots.shp', 'NUM >= ' + tovask.GetParameterAsText(0))\n"
                  "tovask.SetParameterAsText(1, len(list(rows)))\n");
  }
  // The task wraps the script Count and offers words in place of numbers: many stands for 3 and
  // few for 1. The parameter starts out with the word few, not with the code behind it.
  void makeTask() {
    const auto tool = addTool(town, qiroGPToolKindTask, L"Lots", nullptr);
    const auto task = query<IGPTask>(tool);
    const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    ASSERT_OK(choices->AddCode(qiro::test::valueOf(L"GPString", L"3").get(), L"many"));
    ASSERT_OK(choices->AddCode(qiro::test::valueOf(L"GPString", L"1").get(), L"few"));
    ASSERT_OK(task->putref_Process(
        processOf(L"Count", {{L"above", qiro::test::valueOf(L"GPString", L"1")}}).get()));
    ASSERT_OK(task->PutParameter(
        L"above", 1, parameterOf(L"above", L"GPString", qiro::test::valueOf(L"GPString", L"few")).get(),
        query<IGPDomain>(choices).get()));
    // The help page and the layer file are named by the tool itself and by no parameter or script,
    // so they test a separate path through the packing.
    ASSERT_OK(tool->put_HelpFile(folder.file(L"help.html").c_str()));
    ASSERT_OK(query<IGPToolSymbology>(tool)->SetSymbologyLayer(L"count", folder.file(L"drawn.lyr").c_str()));
    ASSERT_OK(tool->Store());
  }

  // --- What its tools make, as GDAL reads it ---

  std::string runEveryTool(const std::filesystem::path& toolbox, const char* name) {
    const auto made = folder.path() / name, home = folder.path() / "home of others";
    // The Python library is found from the running test program: one folder up from the program's
    // own, then lib/python. That relies on Linux's /proc.
    const auto library =
        std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib/python";
    std::filesystem::create_directory(made), std::filesystem::create_directory(home);
    // Starting in the root folder keeps relative paths from working by luck, and the new home
    // keeps settings of the real user out. LC_ALL=C gives a plain locale, although the package's
    // later path has umlauts. Error output is joined to the answer, so a failing tool shows up as
    // a difference between two runs.
    return answerOf("cd / && LC_ALL=C HOME='" + home.string() + "' PYTHONPATH='" + library.string() +
                    "' python3 '" + folder.path().string() + "/runeverytool.py' '" + toolbox.string() +
                    "' '" + made.string() + "' 2>&1");
  }
  // Only the town is in the set; Other.tbx and Garden.pyt have to be found through its scripts.
  // The HRESULT is handed back unchecked, because one test expects a failure.
  HRESULT packToolbox() {
    ConsolidateProjectClass packing;
    const auto set = create<ISet>(CLSID_Set);
    set->Add(town.get());
    return packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), nullptr, false, L"",
                                        nullptr, nullptr, nullptr);
  }

  // The package alone is left, and nobody may write there.
  void leave() {
    // Lets go of the objects that refer to the folder before its contents are moved and deleted.
    // Tests that hold more, such as a result, release it first.
    workspace.reset(), features.reset(), town.reset(), other.reset(), geoprocessor.reset();
    // Besides getting a new place, the package loses its old one, so paths that lead to where it
    // was made fail as well.
    std::filesystem::rename(package, elsewhere);
    // Tools that would write beside themselves or their data fail now. Outputs have to go to
    // folders outside the package.
    run("chmod -R a-w '" + elsewhere.string() + "'");
    // The script runeverytool.py stays because the second run starts it from here.
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
      if (entry.path() != elsewhere && entry.path().filename() != "runeverytool.py")
        std::filesystem::remove_all(entry);
  }

  // The blanks and umlauts are meant to trip code that quotes or encodes paths wrongly. The folder
  // belongs to the base class, so it exists before this is set.
  const std::filesystem::path elsewhere = folder.path() / "Gepäck für alle";
  ComPtr<IGeoProcessorImpl> geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPToolbox> town, other;
};

TEST_F(Elsewhere, EveryToolMakesTheSame) {
  const std::string before = runEveryTool(folder.path() / "Town.tbx", "before");
  // Two runs that fail alike would also compare equal, so one known answer is looked for first.
  ASSERT_NE(before.find("lots above 3: 2"), std::string::npos) << before;
  ASSERT_OK(packToolbox()) << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  // For examples/installed.sh: QIRO_KEEP_PACKAGE=$PWD/tests/data/town.zip
  if (const char* const kept = std::getenv("QIRO_KEEP_PACKAGE")) {
    std::ofstream(folder.path() / "answers.txt") << before;
    run("cd '" + folder.path().string() + "' && rm -f '" + kept + "' && zip -qr '" + kept +
        "' package answers.txt runeverytool.py");
  }
  leave();
  // The whole output is compared as text, error messages included.
  EXPECT_EQ(runEveryTool(elsewhere / "v105" / "Town.tbx", "after"), before);

  ComPtr<IUnknown> opened;
  ComPtr<IGPTool> lots;
  ComPtr<ILayer> drawn;
  BString help, symbology;
  VARIANT_BOOL valid = VARIANT_FALSE;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox(fromUtf8((elsewhere / "v105" / "Town.tbx").string()).c_str(), opened.out()));
  ASSERT_OK(query<IGPToolbox>(opened)->OpenTool(L"Lots", lots.out()));
  ASSERT_OK(lots->get_HelpFile(help.out()));
  // The original help page is deleted by now, so an existing file can only be the packed one.
  EXPECT_TRUE(FileExists(help.view())) << narrow(help.view());
  ASSERT_OK(query<IGPToolSymbology>(lots)->GetSymbologyLayer(L"count", symbology.out()));
  ASSERT_OK(openLayerFile(symbology, drawn.out()));
  // Opening the layer file is not enough, since a layer can load without its data; its validity
  // shows that the data was found.
  ASSERT_OK(drawn->get_Valid(&valid));
  EXPECT_TRUE(valid) << "the layer file shows the packed data";
}

// A layer file among what its tools use shows data of which a part cannot be copied.
TEST_F(Elsewhere, SaysWhyItCannotBeMade) {
  const auto part = folder.path() / "lots.prj";
  std::filesystem::remove(part);
  // A named pipe exists like a file but has no contents to copy, and a plain read would wait for a
  // writer. The real file goes first because mkfifo refuses a name that is taken.
  ASSERT_EQ(::mkfifo(part.c_str(), 0600), 0);
  EXPECT_TRUE(FAILED(packToolbox()));
  EXPECT_NE(pendingError().find("lots.prj"), std::string::npos);
}

// Who has a package sends it on: what its scripts name as seen from there goes along again.
TEST_F(Elsewhere, PackagesCanBePackagedAgain) {
  const std::string before = runEveryTool(folder.path() / "Town.tbx", "before");
  ASSERT_OK(packToolbox()) << pendingError();
  leave();
  ComPtr<IUnknown> opened;
  ASSERT_OK(query<IGPUtilitiesData>(packageRun.utilities)
                ->OpenToolbox(fromUtf8((elsewhere / "v105" / "Town.tbx").string()).c_str(), opened.out()));
  // From here on packToolbox() packs the toolbox of the first package, because it takes whatever
  // town holds.
  town = query<IGPToolbox>(opened);
  // The first package was renamed by leave(), so its old folder no longer exists.
  std::filesystem::create_directory(package);
  ASSERT_OK(packToolbox()) << pendingError();
  town.reset(), opened.reset();
  // Entries of a folder without write permission cannot be deleted, so leave()'s chmod is undone
  // first.
  run("chmod -R u+w '" + elsewhere.string() + "'");
  // Without the first package, the second has to stand on its own.
  std::filesystem::remove_all(elsewhere);
  EXPECT_EQ(runEveryTool(package / "v105" / "Town.tbx", "after"), before);
}

// The model comes along with its result, and the model that it runs.
TEST_F(Elsewhere, ResultsOfModelsRunAgain) {
  // Prints the features with their geometry as text, so two shapefiles can be compared without
  // regard to their bytes.
  const auto read = [&](const char* name) {
    return run("cd '" + folder.path().string() + "' && ogr2ogr -f CSV /vsistdout/ " + name +
               ".shp -lco GEOMETRY=AS_WKT");
  };
  const auto outputAt = [&](const wchar_t* name) {
    return qiro::test::valueOf(L"DEFeatureClass", folder.file(name).c_str());
  };
  ComPtr<IGeoProcessorResult> result;
  const auto process = processOf(L"CopyAgain", {{L"made", outputAt(L"first.shp")}});
  ASSERT_OK(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out()))
      << pendingError();
  // Has to be read now: leave() deletes first.shp with everything else.
  const std::string before = read("first");
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  EXPECT_FALSE(holds(folder.path().string()));
  // The result is released before the files behind it go.
  result.reset(), leave();

  ComPtr<IArray> processes, layers, tables;
  ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(
      fromUtf8((elsewhere / "v105" / "CopyAgain.rlt").string()).c_str(), processes.out(), layers.out(),
      tables.out()));
  const auto again = elementAt<IMdProcess>(processes.get(), 0);
  // The output moves to a new file in the writable folder, as the package is read-only.
  ASSERT_OK(again->PutValue(L"made", outputAt(L"second.shp").get()));
  // A new geoprocessor is needed because leave() released the fixture's.
  const auto others = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ASSERT_OK(query<IGeoProcessor>(others)->put_OverwriteOutput(VARIANT_TRUE));
  ASSERT_OK(others->Run(again.get(), nullptr, nullptr, VARIANT_FALSE, result.out())) << pendingError();
  EXPECT_EQ(read("second"), before);
}

}  // namespace
}  // namespace qiro::test
