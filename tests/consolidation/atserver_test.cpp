// Tools that become a service whose data stays with the server. The whole road: they run at their publisher's, are
// staged and pointed at the server's data, and run again while all that the publisher has is gone.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/map.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/gp/domain.h"
#include "platform/gp/result.h"
#include "qiro/server/storedresults.h"
#include "qiro/support/switchdir.h"
#include "tests/consolidation/registered.h"
#include "tests/consolidation/scriptpacking.h"
#include "tests/support/mapcontent.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Leads each script that addTool writes. `here` comes from the script's own file, so it follows
// the script to wherever it is run, while the paths that filled() puts in stay fixed text. `rows`
// reads the whole cursor, so an answer needs data that can really be opened and read.
constexpr const char* kBefore =
    "import os, sys, tovask\nfrom pathlib import Path\ntovask.env.overwriteOutput = True\n"
    "here = os.path.dirname(os.path.abspath(__file__))\n"
    "def rows(data, where=''): return len(list(tovask.SearchCursor(data, where)))\n";
// Index 1 is the second of the two parameters that addTool declares. Since `str` makes the text,
// the expected answers are in Python's notation: a list gives "[2, 3]", a tuple shows quotes round
// its strings, and a lone string shows none.
constexpr const char* kBehind = "\ntovask.SetParameterAsText(1, str(told))\n";

// DATA, TOOLS (the toolbox's own folder) and SHARED stand for whole paths.
struct Script {
  // Names the tool and its script file, and with "_town" behind it the function that run() calls.
  const char* name;
  const char* text;
  // Expected both before staging and after the move, so it must not hold a path that differs
  // between the two places.
  const char* told;
};
// Each script reaches its data by another way of writing a path. The counts come from makeData:
// points has 5 rows, wells 3, prices 4, and lots.shp the 2 points with NUM below 2. "Whole", for
// example, reads lots and points, then lots and wells, then lots: [2, 5, 2, 3, 2].
constexpr Script kScripts[] = {
    {"Whole",
     "told = [rows(each) for each in ['DATA/lots.shp', 'DATA/city.gdb/points']]\n"
     "told += [rows(each) for each in 'DATA/lots.shp;DATA/city.gdb/wells'.split(';')] + [rows({'a': 'DATA/lots.shp'}['a'])]",
     "[2, 5, 2, 3, 2]"},
    {"Composed",
     "D, name = 'DATA', 'lots'\n"
     "told = [rows(os.path.join(D, 'city.gdb', 'points')), rows(f'{D}/{name}.shp'), rows('%s/city.gdb/wells' % D)]\n"
     "told += [rows(D + '/lots.shp'), rows(str(Path(D) / 'city.gdb' / 'wells'))]",
     "[5, 2, 3, 2, 3]"},
    {"Listed",
     "D = 'DATA'\ntovask.env.workspace = 'DATA/city.gdb'\n"
     "told = sorted(tovask.ListFeatureClasses()), sorted(os.listdir(os.path.join(D, 'notes'))), rows('wells')",
     "(['points', 'wells'], ['a.txt', 'b.txt'], 3)"},
    {"OwnFolder",
     "HERE = 'TOOLS'\ntold = open(os.path.join(HERE, 'left.txt')).read(), rows(HERE + '/near.gdb/points')",
     "('left', 5)"},
    {"OwnPlace",
     "told = open(os.path.join(here, 'beside.txt')).read(), open(os.path.join(here, '..', 'above.txt')).read()\n"
     "told += tuple(sorted(os.listdir(os.path.join(here, 'parts'))))",
     "('beside', 'above', 'x.txt', 'y.txt')"},
    {"BothWays", "told = open('TOOLS/both.txt').read(), open(os.path.join(here, 'both.txt')).read()",
     "('both', 'both')"},
    {"OwnFolders",
     "HERE = 'TOOLS'\nparts = [open(os.path.join(here, 'parts', each)).read() for each in sorted(os.listdir(here + "
     "'/parts'))]\n"
     "told = parts, rows(os.path.join(HERE, 'near.gdb', 'wells')), os.path.isdir(os.path.join(HERE, '..', 'data'))",
     "(['x', 'y'], 3, True)"},
    {"Readers",
     "import glob, sqlite3\nD = 'DATA'\n"
     "told = [sqlite3.connect('DATA/city.gdb/geodatabase.gpkg').execute('SELECT count(*) FROM wells').fetchone()[0]]\n"
     "told += [len(glob.glob(D + '/notes/*.txt')), sum(len(files) for _, _, files in os.walk(os.path.join(D, 'notes')))]\n"
     "told += [open(f'{D}/notes/{name}.txt').read() for name in 'ab']",
     "[3, 2, 2, 'a', 'b']"},
    {"Neighbour",
     "import places\ndef place(name, folder='DATA'): return os.path.join(folder, name)\n"
     "told = rows(place('lots.shp')), rows(os.path.join(places.HERE, 'lots.shp'))",
     "(2, 2)"},
    {"Links",  // "latest" leads to "notes", and "last.gdb" to "city.gdb"
     "import glob\nD = 'DATA'\ntold = [os.path.relpath(each, D) for each in sorted(glob.glob(D + '/*t*s*/*.txt'))]\n"
     "told += [open(D + '/latest/a.txt').read(), rows(os.path.join(D, 'last.gdb', 'wells')), rows(D + '/city.gdb/wells')]",
     "['latest/a.txt', 'latest/b.txt', 'notes/a.txt', 'notes/b.txt', 'a', 3, 3]"},
    {"Title", "told = {'title': 'price_points'}['title'], rows('DATA/city.gdb/wells')",
     "('price_points', 3)"},
    {"Tried",  // Python cannot read it, here as there
     "try: import older\nexcept SyntaxError: older = 'none'\ntry: tovask.AddToolbox('TOOLS/older.pyt')\n"
     "except Exception: pass\ntold = older, rows('DATA/lots.shp')",
     "('none', 2)"},
    {"Upwards", "D = 'DATA/notes'\ntold = rows(os.path.join(os.path.dirname(D), 'lots.shp'))", "2"},
    {"Package",
     "told = open(os.path.join(tovask.env.packageWorkspace, 'beside.txt')).read(), open('TOOLS/left.txt').read()",
     "('beside', 'left')"},
    {"Module", "sys.path.append('SHARED')\nimport helper\ntold = helper.count()", "3"},
    {"Writer",
     "tovask.CopyFeatures_sample('DATA/city.gdb/points', 'DATA/made.gdb/large', 'NUM > 2')\n"
     "told = rows('DATA/made.gdb/large')",
     "2"},
    {"Opener", "tovask.AddToolbox('SHARED/Other.tbx')\ntold = tovask.Inner_other().GetOutput(0)", "5"},
};

// What a tool has for its input, and what its script makes of that.
struct Value {
  const char* name;
  // Name of the data type, given to valueOf to make the parameter's default value.
  const wchar_t* type;
  // Goes through filled() first. A text without one of the three words stays as it is, which is
  // how "Dots" or "Prices" remain names that are looked up in the map.
  const char* text;
  const char* script;
  const char* told;
};
constexpr const char* kRows = "told = rows(tovask.GetParameterAsText(0))";
// The filter leaves out entries other than the text files, so that only the two notes count.
constexpr const char* kEntries =
    "told = sorted(each for each in os.listdir(tovask.GetParameterAsText(0)) if 'txt' in each)";
// The last four rows name members of the map, not paths. "Dots" and "Selected" leave the points
// with NUM 3 and 4, hence 2. "Joined" asks for prices.NUM > 1: prices run from 0 to 3, so the
// points with 2 and 3 match, and the point with 4 has no price to compare.
constexpr Value kValues[] = {
    {"Features", L"DEFeatureClass", "DATA/city.gdb/wells", kRows, "3"},
    {"Shapefile", L"GPFeatureLayer", "DATA/lots.shp", kRows, "2"},
    {"Table", L"GPTableView", "DATA/city.gdb/prices", kRows, "4"},
    {"Several", L"GPMultiValue(GPFeatureLayer)", "DATA/lots.shp;DATA/city.gdb/wells",
     "told = [rows(each) for each in tovask.GetParameterAsText(0).split(';')]", "[2, 3]"},
    {"Geodatabase", L"DEWorkspace", "DATA/city.gdb", "told = rows(tovask.GetParameterAsText(0) + '/points')",
     "5"},
    {"Folder", L"DEFolder", "DATA/notes", kEntries, "['a.txt', 'b.txt']"},
    {"File", L"DEFile", "DATA/notes/a.txt", "told = open(tovask.GetParameterAsText(0)).read()", "a"},
    {"Text", L"GPString", "DATA/notes/b.txt", "told = open(tovask.GetParameterAsText(0)).read()", "b"},
    {"NotYet", L"GPString", "DATA/notes/new.txt",
     "told = os.path.isdir(os.path.dirname(tovask.GetParameterAsText(0)))", "True"},
    {"Own", L"DEFile", "%packageWorkspace%/left.txt", "told = open(tovask.GetParameterAsText(0)).read()",
     "left"},
    {"Map", L"DEMapDocument", "DATA/town.mxd", "told = os.path.isfile(tovask.GetParameterAsText(0))", "True"},
    {"Related", L"DERelationshipClass", "DATA/city.gdb/price_points",
     "told = tovask.Exists(tovask.GetParameterAsText(0)), rows(os.path.dirname(tovask.GetParameterAsText(0)) + "
     "'/prices')",
     "(True, 4)"},
    {"Cells", L"analysis_cell_size", "DATA/height.tif", "told = os.path.isfile(tovask.GetParameterAsText(0))",
     "True"},
    {"LayerFile", L"GPFeatureLayer", "DATA/drawn.lyr", kRows, "2"},
    {"Dots", L"GPFeatureLayer", "Dots", kRows, "2"},
    {"Selected", L"GPFeatureLayer", "Selected", kRows, "2"},
    {"Joined", L"GPFeatureLayer", "Joined", "told = rows(tovask.GetParameterAsText(0), 'prices.NUM > 1')",
     "2"},
    {"Standalone", L"GPTableView", "Prices", kRows, "4"},
};

// Builds a publisher's folder, `town`, with data, toolboxes and a map, and offers the steps that
// tests call in this order: runAll, stage, moveToServer, openMap where tools name layers, and
// runAll again. The expected answers are the same in both runs. Because moveToServer takes `town`
// away, an answer in the second run cannot come from the publisher's paths.
class AtServer : public ScriptPacking {
 protected:
  // The order counts: makeData creates the folders and the map's layers, the toolbox is then made
  // in one of those folders, and the tasks and the model come last because they open tools which
  // the loops have added.
  void SetUp() override {
    ScriptPacking::SetUp();
    makeData();
    toolbox = newToolbox(town / "tools", "Town");
    for (const Script& each : kScripts) addTool(each.name, each.text, nullptr);
    // A print statement without brackets is a syntax error in Python 3. runAll does not call this
    // tool, as it is in neither table; it only has to be in the toolbox while that is staged.
    addTool("Ancient", "print 'of another Python'", nullptr);  // the others do not suffer from it
    for (const Value& each : kValues)
      addTool(each.name, each.script, valueOf(each.type, fromUtf8(filled(each.text)).c_str()));
    addTask(), addTaskByName(), addModel();
  }
  // Its user chooses among data by names.
  void addTask() {
    ComPtr<IGPTool> tool, task;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    // Gives a fresh value for each call, so the process and the coded values below do not share
    // one.
    const auto data = [&](const char* name) {
      return valueOf(L"DEFeatureClass", (town / "data/city.gdb" / name).wstring().c_str());
    };
    ASSERT_OK(toolbox->OpenTool(L"Features", tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    // The process holds wells, with 3 rows, while the task's parameter below starts with "all
    // points". runAll expects 5, so the answer shows that the chosen name was turned into its data
    // and took the place of this value.
    ASSERT_OK(process->PutValue(L"data", data("wells").get()));
    // Ties a value that holds a path to the name the user sees. The paths are thus only in the
    // domain and the process, and the parameter itself is plain text.
    ASSERT_OK(choices->AddCode(data("wells").get(), L"all wells"));
    ASSERT_OK(choices->AddCode(data("points").get(), L"all points"));
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Chosen", L"", L"", L"", nullptr, task.out()));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(query<IGPTask>(task)->PutParameter(
        L"data", 1, parameterOf(L"data", L"GPString", valueOf(L"GPString", L"all points")).get(),
        query<IGPDomain>(choices).get()));
    ASSERT_OK(task->Store());
  }
  // Its data is called so in its workspace.
  void addTaskByName() {
    ComPtr<IGPTool> tool, task;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const std::wstring holder = (town / "data/city.gdb").wstring();
    // This tool takes a GPFeatureLayer, a type whose value may be a mere name. Its own default,
    // the layer "Dots", would give 2 rows; the task has to give 5.
    ASSERT_OK(toolbox->OpenTool(L"Dots", tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    // Without the workspace "points" would lead nowhere, since the map's layers have other names.
    // The path to move is therefore in the environment and not in the value.
    ASSERT_OK(process->putref_EnvironmentManager(environments({{L"workspace", holder.c_str()}}).get()));
    ASSERT_OK(process->PutValue(L"data", valueOf(L"GPFeatureLayer", L"points").get()));
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Named", L"", L"", L"", nullptr, task.out()));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(task->Store());
  }
  // Its data is a variable's.
  void addModel() {
    ComPtr<IGPTool> tool, model;
    ComPtr<IToolModel> steps;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    // Kept in a variable of its own because the tuples below hold only a pointer to its
    // characters.
    const std::wstring points = (town / "data/city.gdb/points").wstring();
    ASSERT_OK(toolbox->OpenTool(L"Features", tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    // One variable carries the input's path and the other takes the script's answer. Their names
    // are those of the tool's parameters, as the same name is used to hand them to the process.
    for (const auto& [name, type, text] :
         {std::tuple{L"data", L"DEFeatureClass", points.c_str()}, {L"told", L"GPString", L""}}) {
      const auto variable = create<IGPVariable>(CLSID_GPVariable);
      variable->put_Name(name), variable->putref_DataType(dataTypeByName(type).get());
      ASSERT_OK(variable->putref_Value(valueOf(type, text).get()));
      // The process gets the variable itself and not the value in it, so the path can be found
      // only by way of the variable.
      ASSERT_OK(process->PutValue(name, query<IGPValue>(variable).get()));
    }
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Modelled", L"", L"", L"", nullptr, model.out()));
    // The model's output has the name of the variable "told", and being derived it asks nothing of
    // the caller. run() reads it as the return value, 5 for the points.
    ASSERT_OK(query<IGPToolParameters>(model)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                           qiroGPParameterDirectionOutput)})
            .get()));
    ASSERT_OK(query<IGPModelTool>(model)->get_Model(steps.out()));
    ASSERT_OK(query<IToolModelEdit>(steps)->AddProcess(process.get()));
    // The steps are put back after the edit and before Store, so that the stored model has the
    // process.
    ASSERT_OK(query<IGPModelTool>(model)->putref_Model(steps.get()));
    ASSERT_OK(model->Store());
  }
  // The folder is static and outlives the fixture. Left filled, it would let a later test in the
  // same process find this test's town registered.
  void TearDown() override {
    KnownStores::folder.clear();
    utilities->putref_Map(nullptr);
    ScriptPacking::TearDown();
  }

  // --- What the publisher has ---

  std::string filled(std::string text) const {
    // Replaces every occurrence, as a text may name several paths:
    // "DATA/lots.shp;DATA/city.gdb/wells" gets two. The case matters, so "data" stays. The search
    // starts from the front each time and ends only if the path put in does not hold the word
    // itself.
    for (const auto& [word, place] : {std::pair{"DATA", "data"}, {"TOOLS", "tools"}, {"SHARED", "shared"}})
      for (std::size_t at; (at = text.find(word)) != text.npos;)
        text.replace(at, std::strlen(word), (town / place).string());
    return text;
  }
  // Creates the folder first, because an output stream makes none. The stream is a temporary and
  // closes at the end of its statement, so the file is complete on return.
  void write(const char* file, const std::string& text) const {
    fs::create_directories((town / file).parent_path());
    std::ofstream(town / file) << filled(text);
  }
  // Creates the geodatabase where the fixture has its workspace, moves it into the town, and
  // derives the copies, the shapefile and the layers from it there.
  void makeData() {
    createPoints(L"points", 5), createPoints(L"wells", 3);
    const auto prices = createTable(L"prices", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}));
    // NUM runs from 0 to 3, one less than the points have, so that the join in makeLayers leaves
    // one point without a price.
    for (int i = 0; i < 4; ++i) {
      ComPtr<IRow> row;
      ASSERT_OK(prices->CreateRow(row.out()));
      ASSERT_OK(setValue(query<IRowBuffer>(row).get(), L"NUM", Variant(i)));
      ASSERT_OK(row->Store());
    }
    ComPtr<IRelationshipClass> related;
    ASSERT_OK(features->CreateRelationshipClass(
        L"price_points", query<IObjectClass>(prices).get(), query<IObjectClass>(table(path(L"points"))).get(),
        L"of", L"has", qiroRelCardinalityOneToMany, L"NUM", L"NUM", related.out()));
    related.reset();
    // The geodatabase is a folder with a database file in it. It is closed before that folder is
    // moved and copied, so that the files are not taken while the workspace still has them open.
    closeWorkspace();
    for (const char* const part : {"data/notes", "tools/parts", "shared"})
      fs::create_directories(town / part);
    fs::rename(folder.path() / "city.gdb", town / "data/city.gdb");
    // Copied after the move and while all tables are in place, so near.gdb too answers 5 for
    // points and 3 for wells.
    for (const char* const copy : {"data/made.gdb", "tools/near.gdb"})
      fs::copy(town / "data/city.gdb", town / copy, fs::copy_options::recursive);
    // Takes the points with NUM 0 and 1, hence the 2 rows expected wherever lots.shp is read.
    test::run("ogr2ogr '" + (town / "data/lots.shp").string() + "' '" +
              (town / "data/city.gdb/geodatabase.gpkg").string() + "' points -where 'NUM < 2'");
    // The target is relative and is resolved from the link's own folder. The link therefore still
    // leads to the notes after `town` has been renamed, which a whole path would not.
    fs::create_directory_symlink("notes", town / "data/latest");
    fs::create_directory_symlink("city.gdb", town / "data/last.gdb");
    // Three by two cells over 90 by 60 metres give square cells of 30 metres.
    test::run(
        "gdal_create -of GTiff -outsize 3 2 -a_srs EPSG:32633 -a_ullr 500000 5400000 500090 5399940 -burn 7 '" +
        (town / "data/height.tif").string() + "'");
    // The texts are filled as well, so places.py and helper.py hold whole paths of the town. These
    // are modules that a script imports, which means that staging has to look further than the
    // script itself. The two "older" files are not valid Python 3, and "Tried" expects their
    // failure.
    for (const auto& [file, text] :
         {std::pair{"data/notes/a.txt", "a"},
          {"data/notes/b.txt", "b"},
          {"tools/left.txt", "left"},
          {"tools/beside.txt", "beside"},
          {"tools/both.txt", "both"},
          {"tools/parts/x.txt", "x"},
          {"tools/parts/y.txt", "y"},
          {"above.txt", "above"},
          {"tools/places.py", "HERE = 'DATA'\n"},
          {"tools/older.py", "print 'DATA'\n"},
          {"tools/older.pyt", "print 'DATA'\n"},
          {"shared/helper.py",
           "import tovask\ndef count(): return len(list(tovask.SearchCursor('DATA/city.gdb/wells')))\n"}})
      write(file, text);
    // Waits until the data is at its final place, because the layers open it by its path in the
    // town.
    makeLayers();
    const auto other = newToolbox(town / "shared", "Other");
    // The alias is what lets "Opener" call the tool as Inner_other once the toolbox has been
    // added.
    ASSERT_OK(other->put_Alias(L"other"));
    addTool(*other, "Inner", "told = rows('DATA/city.gdb/points')", nullptr);
  }
  // Reports a missing table with EXPECT, as ASSERT cannot be used in a function that returns a
  // value. The caller then gets null.
  ComPtr<ITable> table(const std::wstring& at) {
    const auto found = query<ITable>(dataset(at));
    EXPECT_TRUE(found) << narrow(at);
    return found;
  }
  ComPtr<ITable> table(const char* name) { return table((town / "data" / name).wstring()); }
  ComPtr<ILayer> layer(const wchar_t* name, const char* data, const wchar_t* definition = L"") {
    const auto made = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(made->putref_FeatureClass(query<IFeatureClass>(table(data)).get()));
    EXPECT_OK(query<ILayer>(made)->put_Name(name));
    EXPECT_OK(query<ILayerDefinition>(made)->put_DefinitionExpression(definition));
    return query<ILayer>(made);
  }
  void makeLayers() {
    ComPtr<ISelectionSet> rows;
    ComPtr<IRelationshipClass> related;
    const auto selected = layer(L"Selected", "city.gdb/points"), joined = layer(L"Joined", "city.gdb/points");
    // Selects the points with NUM 3 and 4. The class behind the layer still has 5 rows, so an
    // answer of 5 from "Selected" would mean that the selection was lost on the way.
    ASSERT_OK(table("city.gdb/points")
                  ->Select(where(L"NUM > 2").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                           nullptr, rows.out()));
    ASSERT_OK(query<ILayerSelection>(selected)->putref_SelectionSet(rows.get()));
    // Prices are the one side and points the many, so each point finds at most one price. The
    // outer join used below also keeps the point with NUM 4, whose price columns are null.
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(table("city.gdb/prices")).get(), L"NUM",
                                          query<IObjectClass>(table("city.gdb/points")).get(), L"NUM", L"",
                                          L"", qiroRelCardinalityOneToMany, related.out()));
    ASSERT_OK(query<IJoinHost>(joined)->AddJoin(related.get(), qiroLeftOuterJoin));
    const auto prices = create<IStandaloneTable>(CLSID_StandaloneTable);
    ASSERT_OK(prices->putref_Table(table("city.gdb/prices").get()));
    ASSERT_OK(prices->put_Name(L"Prices"));
    for (const auto& each : {layer(L"Dots", "city.gdb/points", L"NUM > 2"), selected, joined})
      ASSERT_OK(map->AddLayer(each.get()));
    ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(prices.get()));
    // This layer does not go into the map, so it can be reached only through its file.
    ASSERT_OK(saveLayerFile(layer(L"Lots", "lots.shp").get(), (town / "data/drawn.lyr").wstring().c_str()));
    // From here on a tool can find "Dots", "Selected", "Joined" and "Prices" by name, which runAll
    // needs in its first run.
    ASSERT_OK(utilities->putref_Map(map.get()));
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> saved;
    ASSERT_OK(document->New((town / "data/town.mxd").wstring().c_str()));
    ASSERT_OK(document->get_Map(0, saved.out()));
    // The document gets clones, so it does not share its layer objects with the map that the tools
    // use.
    for (const ComPtr<ILayer>& each : elementsOf(map)) ASSERT_OK(saved->AddLayer(cloneOf(each).get()));
    ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }

  // --- Its tools ---

  void addTool(const char* name, const std::string& script, const ComPtr<IGPValue>& value) {
    addTool(*toolbox, name, script, value);
  }
  // Writes the script beside the toolbox it belongs to, which makes `here` the folder that TOOLS
  // stands for, or SHARED for the tool in the other toolbox. Without a value the input is an empty
  // optional text.
  void addTool(IGPToolbox& to, const char* name, const std::string& script, const ComPtr<IGPValue>& value) {
    ComPtr<IGPTool> tool;
    ComPtr<IGPDataType> type;
    BString file, typeName;
    ASSERT_OK(to.get_PathName(file.out()));
    // The type is read back from the value, so parameter and default cannot differ in type, also
    // for a compound one such as GPMultiValue(GPFeatureLayer).
    if (value) value->get_DataType(type.out()), type->get_Name(typeName.out());
    ASSERT_OK(
        to.CreateTool(qiroGPToolKindScript, fromUtf8(name).c_str(), L"", L"", L"", nullptr, tool.out()));
    // run() passes no arguments. That works because the input is optional and has its default, and
    // the output is derived. The order fixes the indexes in the scripts: 0 for data, 1 for told.
    ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>(
            {parameterOf(L"data", value ? typeName.c_str() : L"GPString", value, qiroGPParameterTypeOptional),
             parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                         qiroGPParameterDirectionOutput)})
            .get()));
    const fs::path path = fs::path(file.c_str()).parent_path() / (std::string(name) + ".py");
    // Only the middle part goes through filled(); the parts before and behind it are written as
    // they are.
    std::ofstream(path) << kBefore << filled(script) << kBehind;
    ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(path.wstring().c_str()));
    ASSERT_OK(tool->Store()) << name;
  }
  // Answers the tool's return value, or the error's words if it failed. Callers compare the answer
  // with the expected text, so a failure shows its reason in the report of the comparison.
  static std::string run(const fs::path& file, const char* name) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString words;
    Variant value;
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.wstring().c_str()));
    // The empty array leaves each parameter at its stored default, so the tool uses the very value
    // that staging and the move had to treat.
    const HRESULT hr =
        geoprocessor->Execute((fromUtf8(name) + L"_town").c_str(),
                              create<IVariantArray>(CLSID_VariantArray).get(), nullptr, result.out());
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    return toUtf8(FAILED(hr) ? words.view() : value.text().view());
  }
  // `staging`: what that has told. A text that it has named need not work.
  void runAll(const fs::path& file, const std::string& staging = "") const {
    for (const Script& each : kScripts) EXPECT_EQ(run(file, each.name), each.told) << each.name;
    for (const Value& each : kValues) {
      // The search is for the whole filled text in quotes, so a message about one path does not
      // excuse another. For a text that was named the expected answer is put in place of a run,
      // and the comparison passes. In the first run `staging` is empty and nothing is excused.
      const bool isTold =
          staging.find("The text '" + filled(each.text) + "' goes along as it is") != staging.npos;
      EXPECT_EQ(isTold ? each.told : run(file, each.name), each.told) << each.name;
    }
    // All three lead to the 5 points: by a chosen name, by a name in a workspace, and by a model's
    // variable.
    for (const char* const name : {"Chosen", "Named", "Modelled"}) EXPECT_EQ(run(file, name), "5") << name;
  }

  // --- The road to the server ---

  // Answers what was told.
  std::string stage(const char* file, bool byReference) {
    ConsolidateProjectClass staging;
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    // Has to be there before staging starts, as it gathers into `messages` what is told meanwhile.
    const RunningMessages running(messages.get());
    BString told;
    EXPECT_OK(staging.StageGPService((town / "tools" / file).wstring().c_str(), byReference, L"Town", true,
                                     true, package.wstring().c_str(), L"", nullptr,
                                     static_cast<qiroTellixVersion>(5), nullptr, nullptr, nullptr))
        << pendingError();
    query<IGPMessage>(messages)->get_Description(told.out());
    return narrow(told.view());
  }
  // The toolbox is named as seen from its folder.
  void moveToServer(const wchar_t* file) {
    // The toolbox and the map hold objects that were opened from the town, so they are given up
    // before its folder is renamed.
    toolbox.reset(), map.reset();
    ASSERT_OK(utilities->putref_Map(nullptr));
    // After this nothing is left at the publisher's paths. What still points there fails, instead
    // of being answered by the old data.
    fs::rename(town, server), fs::rename(package, service);
    // Pairs the publisher's path with the server's: a path such as town/data/lots.shp has to
    // become srv/data/lots.shp.
    const auto folders = arrayOf<IDiscoveryDataSpaceItem>(
        {make<Registered>(town.wstring(), std::initializer_list<std::pair<const wchar_t*, std::wstring>>{
                                              {L"path", server.wstring()}, {L"hostName", L"desk"}})});
    // The toolbox's name is relative, so v101 has to be the working folder while SwizzleToolbox
    // looks for it.
    const GPSwitchDir here((service / "v101").wstring().c_str());
    ConsolidateProjectClass there;
    ASSERT_OK(there.SwizzleToolbox(nullptr, file, folders.get(), nullptr, L"desk")) << pendingError();
  }
  // The layers of the stored result are in the server's map.
  void openMap() {
    // Call it after moveToServer, which takes the map away, and before tools that name a layer are
    // run.
    ComPtr<IArray> processes, layers, tables;
    ASSERT_OK(GeoprocessingUtil::UnpackGeoprocessingResult((service / "v101/Town.rlt").wstring().c_str(),
                                                           processes.out(), layers.out(), tables.out()))
        << pendingError();
    map = create<IMap>(CLSID_Map);
    for (const auto& each : elementsOf<ILayer>(layers)) ASSERT_OK(map->AddLayer(each.get()));
    for (const auto& each : elementsOf<IStandaloneTable>(tables))
      ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(each.get()));
    // Only now do names such as "Dots" lead to layers again, this time to those that came with the
    // package.
    ASSERT_OK(utilities->putref_Map(map.get()));
  }

  // These need `folder`, which belongs to a base class and so exists before them. All three are in
  // the same temporary folder, which lets moveToServer work with plain renames.
  const fs::path town = folder.path() / "town", server = folder.path() / "srv",
                 service = folder.path() / "service";
  // Puts KnownStores in the place of the data store registry. A test registers the town by setting
  // its static folder.
  const ClassRegistration registration =
      registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
  ComPtr<IGPUtilitiesMap> utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  ComPtr<IMap> map = create<IMap>(CLSID_Map);
  ComPtr<IGPToolbox> toolbox;
};

// How the tools' data comes to the server.
enum class Way : std::uint8_t { reference, registeredFolder, copied };
// Runs each TEST_P once for each way. Its stage and moveToServer hide those of AtServer and are
// not virtual, so code in the base class would still call its own.
class AtServerBy : public AtServer, public ::testing::WithParamInterface<Way> {
 protected:
  std::string stage(const char* file) {
    // Must be set before staging. Here the data stays because its folder is registered, although
    // byReference is false; only Way::reference passes true.
    if (GetParam() == Way::registeredFolder) KnownStores::folder = town.wstring();
    return AtServer::stage(file, GetParam() == Way::reference);
  }
  void moveToServer(const wchar_t* file) {
    if (GetParam() != Way::copied) return AtServer::moveToServer(file);
    toolbox.reset(), map.reset();
    ASSERT_OK(utilities->putref_Map(nullptr));
    // The copied data is in the package, so no path has to be turned to a server's folder and
    // `file` is not used. The town is deleted, not renamed, as nothing may need it any more.
    fs::remove_all(town), fs::rename(package, service);
  }
};
// Indexed by the number of the Way, so the order must be that of the enumeration.
constexpr const char* kWays[] = {"Reference", "RegisteredFolder", "Copied"};
INSTANTIATE_TEST_SUITE_P(Ways, AtServerBy,
                         ::testing::Values(Way::reference, Way::registeredFolder, Way::copied),
                         [](const auto& way) { return kWays[static_cast<std::size_t>(way.param)]; });

TEST_P(AtServerBy, ToolsAnswerAsTheyDid) {
  runAll(town / "tools/Town.tbx");
  // Answers that are wrong at the publisher's already would make the comparison after the move
  // meaningless.
  if (HasFailure()) return;
  // The map's content is read before the move, since town.mxd is gone from its place afterwards.
  const std::string shown = mapContentElsewhere((town / "data/town.mxd").wstring()), told = stage("Town.tbx");
  EXPECT_EQ(told.find(" names "), std::string::npos) << told;
  // What scripts find from their own place, and nothing else.
  if (GetParam() != Way::copied) {
    // No geodatabase and no shapefile may be in the package. Of the texts, left.txt and the notes
    // are missing, as scripts name them by whole paths, while both.txt is there because one script
    // also finds it from `here`. xargs joins the sorted names into one line.
    EXPECT_EQ(
        test::run("cd '" + (package / "v101").string() +
                  "' && find . -name '*.txt' -o -name '*.gdb' -o -name '*.shp' | sort | xargs"),
        "./above.txt ./tools/beside.txt ./tools/both.txt ./tools/parts/x.txt ./tools/parts/y.txt ./writes.txt\n");
  }
  // The order matters: moveToServer empties the map that openMap then fills.
  moveToServer(L"./Town.tbx"), openMap();
  runAll(service / "v101/Town.tbx", told);
  EXPECT_EQ(mapContentElsewhere((service / "v101/data/town.mxd").wstring()), shown);
}

TEST_P(AtServerBy, PythonToolboxesAnswerAsTheyDid) {
  // Has one parameter, so its answer goes to index 0. It needs both kinds of path at once: a file
  // beside itself and a geodatabase by its whole path.
  write(
      "tools/Yard.pyt",
      "import os, tovask\ntoolbox = {'label': 'Yard', 'alias': 'town'}\n"
      "tools = [{'name': 'Count', 'parameters': [{'name': 'told', 'direction': 'Output', 'need': 'Derived'}]}]\n"
      "def Count():\n"
      "    beside = open(os.path.join(os.path.dirname(__file__), 'beside.txt')).read()\n"
      "    tovask.SetParameterAsText(0, beside + str(len(list(tovask.SearchCursor('DATA/city.gdb/wells')))))\n");
  // The text of beside.txt followed by the number of wells.
  EXPECT_EQ(run(town / "tools/Yard.pyt", "Count"), "beside3");
  const std::string told = stage("Yard.pyt");
  // With the data left where it is, staging has nothing to tell about this toolbox; a message is
  // accepted only when the data is copied.
  EXPECT_TRUE(told.empty() || GetParam() == Way::copied) << told;
  moveToServer(L"Town.pyt");
  EXPECT_EQ(run(service / "v101/Town.pyt", "Count"), "beside3");
}

// A project without scripts keeps no shape in the package: the layer file has a place beside the toolbox's folder there.
TEST_F(AtServer, LayerFilesFromElsewhereLeadToTheServersData) {
  ComPtr<IGPTool> copying, task;
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  // Lies outside the town, so moveToServer does not carry it along. It keeps its place, but the
  // lots.shp it leads to is gone from there.
  const std::wstring file = folder.file(L"lots.lyr");
  fs::rename(town / "data/drawn.lyr", file);
  toolbox = newToolbox(town / "tools", "Plain");
  // run() appends "_town" to the tool's name, so the toolbox needs this alias.
  ASSERT_OK(toolbox->put_Alias(L"town"));
  ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copying.out()));
  ASSERT_OK(process->putref_Tool(copying.get()));
  ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", file.c_str()).get()));
  // An output in memory keeps the result apart from the files of the town and the package.
  ASSERT_OK(process->PutValue(L"out_features", valueOf(L"DEFeatureClass", L"in_memory/copy").get()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Copy", L"", L"", L"", nullptr, task.out()));
  ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
  ASSERT_OK(task->Store());
  stage("Plain.tbx", true), moveToServer(L"Town.tbx");
  // The answer is the path of the copy, which is opened in the same process, where the memory
  // workspace still lives. It holds the 2 lots.
  EXPECT_EQ(count(table(fromUtf8(run(service / "v101/Town.tbx", "Copy"))).get()), 2);
}

TEST_F(AtServer, LayerFilesThatTextsOrFoldersNameLeadToTheServersData) {
  const fs::path said = folder.path() / "said.lyr", layers = folder.path() / "layers";
  fs::create_directory(layers);
  // `said` is copied first because the inner file is made from it. Both still lead to lots.shp in
  // the town.
  fs::copy_file(town / "data/drawn.lyr", said), fs::copy_file(said, layers / "inner.lyr");
  toolbox = newToolbox(town / "tools", "Plain");
  addTool("Said", kRows, valueOf(L"GPString", said.wstring().c_str()));
  addTool("Inner", "told = rows(tovask.GetParameterAsText(0) + '/inner.lyr')",
          valueOf(L"DEFolder", layers.wstring().c_str()));
  // The layer files are outside the registered folder but their data is in it. The data may thus
  // stay, while the layer files have to be found by a text and by a folder's content.
  KnownStores::folder = town.wstring();
  stage("Plain.tbx", false), moveToServer(L"Town.tbx");
  for (const char* const name : {"Said", "Inner"}) EXPECT_EQ(run(service / "v101/Town.tbx", name), "2");
}

}  // namespace
}  // namespace qiro::test
