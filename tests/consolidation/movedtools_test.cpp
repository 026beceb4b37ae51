// Kinds of tools by what they were given (layers, rows, lists, rasters): run here, packed as results or in their
// toolboxes, and run elsewhere while everything here is gone. GDAL reads what they make.
#include <cstring>
#include <fstream>
#include <functional>

#include "framework/messages/runningmessages.h"
#include "platform/carto/map.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/tooledit.h"
#include "platform/text/told.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/server/storedresults.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Checks that a tool makes the same output after it was packed and the data it was given has been
// moved away. A Kind and a Given make up a case: makeTool builds the tool, and tryOne runs it,
// packs it as a result or in its toolbox, renames the package, hides the originals and runs again
// from the package. The two runs are compared by what GDAL prints of their output, which read()
// clears away after each. The cases share one folder, the current map and the toolbox member, so
// tryOne puts map and files back before the next case.
enum class Kind { system, model, script, python, task };
// Indexed by the number of a Kind in MakeTheSame, so the order here must stay that of the enum.
constexpr const char* kKinds[] = {"system tool", "model", "script", "Python toolbox", "task"};

struct Given {
  const char* name;
  const char* told;  // by GDAL, of what is made
  const wchar_t* type;
  // Called when a process, variable or parameter needs the input, not when the Given is written.
  // ofMemory relies on this: it is declared before in_memory/dots is made.
  std::function<ComPtr<IGPValue>()> value;
  // Also decides the output: a name that starts with CopyRaster gives made.tif, and other names,
  // the empty one too, give made.shp. With an empty name there is no tool to copy with, so such a
  // Given suits the kinds that run its script.
  const wchar_t* copying = L"CopyFeatures_sample";
  // Reads parameter 0 and writes parameter 1, the order that makeTool gives "data" and "made". A
  // Python toolbox gets this text on the line of its def, so a script of several lines fits
  // Kind::script but not Kind::python.
  const char* script =
      "tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), tovask.GetParameterAsText(1))";
};

class MovedTools : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    // The counts expected in MakeTheSame rest on NUM being 0 to 8 in the nine points: NUM > 6, for
    // instance, leaves 7 and 8.
    createPoints(L"points", 9), createPoints(L"springs", 4);
    std::filesystem::create_directory(folder.path() / "made");
    ASSERT_OK(utilities->putref_Map(map.get()));
  }
  void TearDown() override {
    utilities->putref_Map(nullptr);
    Packing::TearDown();
  }

  // --- What tools are given ---

  ComPtr<ILayer> layerOf(const wchar_t* name, const wchar_t* data, const wchar_t* condition = L"") {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(path(data))).get()));
    EXPECT_OK(query<ILayer>(layer)->put_Name(name));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(condition));
    return query<ILayer>(layer);
  }
  // Made from the layer object and not from its name, so that two layers with the same name can
  // still be told apart.
  static ComPtr<IGPValue> valueOfLayer(const ComPtr<ILayer>& layer) {
    ComPtr<IGPValue> value;
    EXPECT_OK(create<IGPLayerObjects>(CLSID_GPUtilities)->MakeValueOfLayer(layer.get(), value.out()));
    return value;
  }
  ComPtr<ILayer> inMap(const ComPtr<ILayer>& layer) {
    EXPECT_OK(map->AddLayer(layer.get()));
    return layer;
  }

  // --- The tools ---

  std::wstring made(const Given& given) const {
    const bool isRaster = std::wstring(given.copying).starts_with(L"CopyRaster");
    return (folder.path() / "made" / (isRaster ? "made.tif" : "made.shp")).wstring();
  }
  static const wchar_t* outputType(const Given& given) {
    return std::wstring(given.copying).starts_with(L"CopyRaster") ? L"DERasterDataset" : L"DEFeatureClass";
  }
  // PutValue wants a parameter's name, and a system tool has its own names, unlike the "data" and
  // "made" of the tools built here. Going by place works for both.
  static String nameAt(const ComPtr<IMdProcess>& process, int place) {
    ComPtr<IArray> parameters;
    BString name;
    EXPECT_OK(process->get_Parameters(parameters.out()));
    elementAt<IGPParameter>(parameters.get(), place)->get_Name(name.out());
    return name.c_str();
  }
  void put(const ComPtr<IMdProcess>& process, int place, const ComPtr<IGPValue>& value) {
    EXPECT_OK(process->PutValue(nameAt(process, place), value.get())) << pendingError();
  }
  // Sets input and output on a tool that is at hand. Without an output path the result goes to
  // made(), where read() finds it; another path is for data that later cases take as input.
  ComPtr<IMdProcess> processOf(const ComPtr<IGPTool>& tool, const Given& given,
                               const wchar_t* output = nullptr) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(tool.get()));
    put(process, 0, given.value());
    put(process, 1, valueOf(outputType(given), output ? output : made(given).c_str()));
    return process;
  }
  // With what the stored tool has for its input.
  ComPtr<IMdProcess> processOf(const ComPtr<IGPToolbox>& of, const Given& given) {
    // Input is left unset on purpose: the run has to work with what was saved in the toolbox, and
    // setting place 0 here would hide a stored value that was lost or broken.
    ComPtr<IGPTool> tool;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(of->OpenTool(L"Job", tool.out())) << pendingError();
    EXPECT_OK(process->putref_Tool(tool.get()));
    put(process, 1, valueOf(outputType(given), made(given).c_str()));
    return process;
  }
  ComPtr<IGPTool> copying(const Given& given) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(geoprocessor->FindTool(given.copying, tool.out()));
    return tool;
  }
  ComPtr<IGPToolbox> openToolbox(const std::filesystem::path& at) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(query<IGPUtilitiesData>(packageRun.utilities)->OpenToolbox(at.wstring().c_str(), opened.out()))
        << pendingError();
    return query<IGPToolbox>(opened);
  }
  ComPtr<IGPToolbox> makeToolbox() {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> made;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    EXPECT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", made.out()));
    return made;
  }
  // Builds a model with one process, the copying tool, whose two parameters are tied to variables.
  // The variables bear the names of the parameters that makeTool gave the tool, "data" and "made".
  void fillModel(const ComPtr<IGPTool>& tool, const Given& given) {
    ComPtr<IToolModel> model;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(copying(given).get()));
    for (const auto& [place, name, type, value] :
         {std::tuple{0, L"data", given.type, given.value()},
          {1, L"made", outputType(given), valueOf(outputType(given), made(given).c_str())}}) {
      const auto variable = create<IGPVariable>(CLSID_GPVariable);
      variable->put_Name(name), variable->putref_DataType(dataTypeByName(type).get());
      EXPECT_OK(variable->putref_Value(value.get()));
      // The variable itself is put as the parameter's value, not the value it holds, and this is
      // what ties the process to it.
      put(process, place, query<IGPValue>(variable));
    }
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  }
  // Except for a system tool, which is only looked up, the tool is called Job and its toolbox is
  // left in the toolbox member, where tryOne takes it for packing. A task wraps a process of the
  // copying tool and so gets no parameters of its own here.
  ComPtr<IGPTool> makeTool(Kind kind, const Given& given) {
    if (kind == Kind::system) return copying(given);
    ComPtr<IGPTool> tool;
    if (kind == Kind::python) {
      // The stream is a temporary, closed at the end of this statement, so the file is complete
      // when openToolbox reads it.
      std::ofstream(folder.path() / "Town.pyt")
          << "import tovask\ntoolbox = {'alias': 'town'}\ntools = [{'name': 'Job', 'parameters': [{'name': 'data', 'type': '"
          << narrow(given.type) << "'}, {'name': 'made', 'type': '" << narrow(outputType(given))
          << "', 'direction': 'Output'}]}]\ndef Job(): " << given.script << "\n";
      toolbox = openToolbox(folder.path() / "Town.pyt");
      EXPECT_OK(toolbox->OpenTool(L"Job", tool.out())) << pendingError();
      return tool;
    }
    toolbox = makeToolbox();
    EXPECT_OK(toolbox->CreateTool(kind == Kind::model    ? qiroGPToolKindModel
                                  : kind == Kind::script ? qiroGPToolKindScript
                                                         : qiroGPToolKindTask,
                                  L"Job", L"", L"", L"", nullptr, tool.out()));
    if (kind == Kind::task) {
      EXPECT_OK(query<IGPTask>(tool)->putref_Process(processOf(copying(given), given).get()))
          << pendingError();
    } else {
      query<IGPToolParameters>(tool)->putref_Parameters(
          arrayOf<IGPParameter>({parameterOf(L"data", given.type, given.value()),
                                 parameterOf(L"made", outputType(given), nullptr, qiroGPParameterTypeRequired,
                                             qiroGPParameterDirectionOutput)})
              .get());
    }
    if (kind == Kind::model) fillModel(tool, given);
    if (kind == Kind::script) {
      // Widens the script char by char, which is right for plain ASCII only.
      EXPECT_OK(query<IGPScriptText>(tool)->put_Text(
          (L"import tovask\n" + std::wstring(given.script, given.script + strlen(given.script))).c_str()));
    }
    // Needed before the toolbox is opened again from disk: tryOne drops this object and sees just
    // what was stored.
    EXPECT_OK(tool->Store()) << pendingError();
    return tool;
  }

  // --- Runs ---

  std::string read() const {
    const auto place = folder.path() / "made";
    const std::string told =
        qiro::test::run("cd '" + place.string() +
                        "' && if test -f made.shp; then ogrinfo -ro -al -nomd made.shp; fi; "
                        "if test -f made.tif; then gdalinfo -nomd -checksum made.tif; fi");
    std::filesystem::remove_all(place), std::filesystem::create_directory(place);
    return told;
  }
  ComPtr<IGeoProcessorResult> run(const ComPtr<IMdProcess>& process) {
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString told;
    const HRESULT hr = create<IGeoProcessorImpl>(CLSID_GeoProcessor)
                           ->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, result.out());
    if (result) result->get_Messages(messages.out());
    // The messages are fetched before the HRESULT is checked, so that a failure shows what the
    // tool itself said. The result may be null then, and tryOne stops the case.
    if (const auto all = query<IGPMessage>(messages)) all->get_Description(told.out());
    EXPECT_OK(hr) << pendingError() << narrow(told.view());
    return result;
  }
  // The stored result, with its layers and tables in the open map.
  ComPtr<IMdProcess> unpacked() {
    std::filesystem::path file;
    // One .rlt is expected. With several, the last one visited would be taken, and
    // directory_iterator promises no order.
    for (const auto& entry : std::filesystem::directory_iterator(elsewhere / "v105"))
      if (entry.path().extension() == ".rlt") file = entry.path();
    ComPtr<IArray> processes, layers, tables;
    const auto there = create<IMap>(CLSID_Map);
    EXPECT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(file.wstring().c_str(), processes.out(),
                                                           layers.out(), tables.out()))
        << pendingError();
    for (const auto& layer : elementsOf<ILayer>(layers)) EXPECT_OK(there->AddLayer(layer.get()));
    for (const auto& table : elementsOf<IStandaloneTable>(tables))
      EXPECT_OK(query<IStandaloneTableCollection>(there)->Add(table.get()));
    // From here on names are looked up among the layers and tables that came with the package.
    // tryOne sets the old map again at its end.
    EXPECT_OK(utilities->putref_Map(there.get()));
    return elementAt<IMdProcess>(processes.get(), 0);
  }
  // Called with true it hides the originals in a folder "away", with false it brings them back. A
  // file given to a tool as input must be in the list below, or the second run could still read
  // the original.
  void away(bool gone) {
    if (gone) {
      ComPtr<IUnknown> opened;
      // Data in memory cannot be renamed, so it is deleted, and away(false) does not bring it
      // back. The result is not checked, as after the first case there is nothing left to open.
      packageRun.utilities->OpenDatasetFromPath(L"in_memory/dots", opened.out());
      if (const auto data = query<IDataset>(opened)) data->Delete();
    }
    const auto away = folder.path() / "away";
    std::filesystem::create_directory(away);
    for (const char* const each : {"city.gdb", "Town.tbx", "Town.pyt", "height.tif", "pair.lyr"}) {
      const auto here = folder.path() / each, there = away / each;
      // Looks on the side that the file would leave, since not every case has both a Town.tbx and
      // a Town.pyt.
      if (std::filesystem::exists(gone ? here : there))
        std::filesystem::rename(gone ? here : there, gone ? there : here);
    }
  }
  void tryOne(Kind kind, const Given& given, bool asToolbox) {
    EXPECT_OK(utilities->putref_Map(map.get()));
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    // Left by the case before; a rename onto a directory that is not empty would fail.
    std::filesystem::remove_all(elsewhere);
    for (const char* const old : {"Town.tbx", "Town.pyt"}) std::filesystem::remove(folder.path() / old);
    std::string here;
    ConsolidateProjectClass packing;
    {
      auto tool = makeTool(kind, given);
      // For a toolbox, the commas let go of tool and toolbox before Town.tbx is opened again, so
      // the run uses what is on disk. That file exists for models, scripts and tasks, so system
      // tools and Python toolboxes are packed as results.
      const auto process =
          asToolbox ? (tool.reset(), toolbox.reset(), toolbox = openToolbox(folder.path() / "Town.tbx"),
                       processOf(toolbox, given))
                    : processOf(tool, given);
      const auto result = run(process);
      here = read();
      EXPECT_NE(here.find(given.told), std::string::npos) << here;
      // Nothing has been moved yet, so leaving here does not disturb the next case.
      if (!result) return;
      const auto messages = create<IGPMessages>(CLSID_GPMessages);
      // Set up after the first run, so the messages are those of packing alone.
      const RunningMessages running(messages.get());
      if (asToolbox) {
        const auto set = create<ISet>(CLSID_Set);
        set->Add(toolbox.get());
        EXPECT_OK(packing.ConsolidateToolboxes(set.get(), true, true, package.wstring().c_str(), nullptr,
                                               false, L"", nullptr, nullptr, nullptr))
            << pendingError();
      } else {
        EXPECT_OK(packing.ConsolidateResult(result.get(), true, true, package.wstring().c_str(), nullptr,
                                            false, false, false, L"", nullptr, nullptr, nullptr))
            << pendingError();
      }
      EXPECT_LT(told(messages, &IGPMessages::get_MaxSeverity), 2) << "a tool that packs would fail";
    }
    toolbox.reset();
    EXPECT_FALSE(holds(folder.path().string())) << "names of this machine";
    std::filesystem::rename(package, elsewhere);
    away(true);
    // Needed for a toolbox too, although its process is replaced below: the call also makes the
    // package's map the current one.
    auto again = unpacked();
    if (asToolbox)
      again = processOf(openToolbox(elsewhere / "v105" / "Town.tbx"), given);
    else
      put(again, 1, valueOf(outputType(given), made(given).c_str()));
    run(again);
    // Compares the whole text, not just the count, so a wrong row shows as well as a missing one.
    EXPECT_EQ(read(), here);
    EXPECT_OK(utilities->putref_Map(map.get()));
    again.reset();
    away(false);
  }

  // The blank in the name takes a path with a space through the second run.
  const std::filesystem::path elsewhere = folder.path() / "else where";
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IMap> map = create<IMap>(CLSID_Map);
  ComPtr<IGeoProcessorImpl> geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ComPtr<IGPUtilitiesMap> utilities = create<IGPUtilitiesMap>(CLSID_GPUtilities);
};

TEST_F(MovedTools, MakeTheSame) {
  // Two layers called Dots: the first would give 3 rows (NUM 6, 7, 8), the twin gives all 4
  // springs, so a mix-up changes the count.
  const auto dots = inMap(layerOf(L"Dots", L"points", L"NUM > 5")),
             twin = inMap(layerOf(L"Dots", L"springs"));
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  // Both called Pair, and each has one row, NUM 1 and NUM 8. The count cannot tell them apart, but
  // the rows that read() prints can.
  const auto one = layerOf(L"Pair", L"points", L"NUM = 1"), two = layerOf(L"Pair", L"points", L"NUM > 7");
  ASSERT_OK(query<ILayer>(group)->put_Name(L"Group"));
  for (const auto& member : {one, two}) ASSERT_OK(group->Add(member.get()));
  inMap(query<ILayer>(group)), inMap(layerOf(L"Plain", L"points", L"NUM > 3"));
  ASSERT_OK(saveLayerFile(query<ILayer>(group).get(), folder.file(L"pair.lyr").c_str()));
  const auto lost = folder.path() / "lost.csv";  // a script has the word "NUM", and needs no table
  std::ofstream(lost) << "A\n1\n";
  for (const auto& [name, data] : {std::pair(L"Four", path(L"springs")), {L"NUM", lost.wstring()}}) {
    const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
    ASSERT_OK(table->putref_Table(query<ITable>(dataset(data)).get()));
    ASSERT_OK(table->put_Name(name));
    ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table.get()));
  }
  // Done after the table was opened and added to the map. A directory now has the file's name, so
  // the data of table NUM can no longer be read as a file.
  std::filesystem::remove(lost), std::filesystem::create_directory(lost);
  const auto loose = layerOf(L"Loose", L"points", L"NUM > 6");
  // 900 by 600 metres in 30 by 20 cells, so each cell is 30 metres wide and high.
  qiro::test::run(
      "gdal_create -of GTiff -outsize 30 20 -a_srs EPSG:32633 -a_ullr 500000 5400000 500900 5399400 "
      "-burn 7 '" +
      folder.path().string() + "/height.tif'");

  // Counts worked out: Plain has NUM 4 to 8, five rows, and a Pair adds one, so the list gives 6.
  // In the group's script Four has 4 rows, so the condition is NUM < 8, which leaves 4, 5, 6 and 7
  // of Plain.
  const Given ofTwin{"one of two layers with a name", "Count: 4", L"GPFeatureLayer",
                     [&] { return valueOfLayer(twin); }},
      ofMember{"the same in a group", "Count: 1", L"GPFeatureLayer", [&] { return valueOfLayer(two); }},
      ofLoose{"a layer that no map has", "Count: 2", L"GPFeatureLayer", [&] { return valueOfLayer(loose); }},
      ofRows{"rows", "Count: 9", L"GPFeatureRecordSetLayer",
             [&] { return valueOf(L"GPFeatureRecordSetLayer", path(L"points").c_str()); }},
      ofMemory{"data in memory", "Count: 4", L"GPFeatureLayer",
               [&] { return valueOf(L"GPFeatureLayer", L"in_memory/dots"); }},
      ofList{"a list of layers",
             "Count: 6",
             L"GPMultiValue(GPFeatureLayer)",
             [&] { return valueOf(L"GPMultiValue(GPFeatureLayer)", L"Plain;Group\\Pair"); },
             L"",
             "a, b = tovask.GetParameterAsText(0).split(';')\n"
             "tovask.CopyFeatures_sample(a, tovask.GetParameterAsText(1))\n"
             "tovask.Append_sample(b, tovask.GetParameterAsText(1))\n"},
      ofGroup{"a layer file with a group, and names of the map",
              "Count: 4",
              L"GPGroupLayer",
              [&] { return valueOf(L"GPGroupLayer", folder.file(L"pair.lyr").c_str()); },
              L"",
              "rows = len(list(tovask.SearchCursor('Four')))\n"
              "tovask.CopyFeatures_sample('Plain', tovask.GetParameterAsText(1), 'NUM < %d' % (rows + 4))\n"},
      ofRaster{"a raster",
               "Checksum",
               L"GPRasterLayer",
               [&] { return valueOf(L"GPRasterLayer", folder.file(L"height.tif").c_str()); },
               L"CopyRaster_management",
               "tovask.CopyRaster_management(tovask.GetParameterAsText(0), tovask.GetParameterAsText(1))"};
  // Copies the four springs into memory, which is why ofMemory expects 4.
  run(processOf(copying(ofTwin), ofTwin, L"in_memory/dots"));

  constexpr bool kResult = false, kToolbox = true;
  // The case with data in memory must stay first and single, since the first away(true) deletes
  // in_memory/dots for good.
  const std::tuple<Kind, const Given&, bool> all[] = {
      {Kind::system, ofMemory, kResult}, {Kind::system, ofMember, kResult}, {Kind::model, ofTwin, kToolbox},
      {Kind::model, ofLoose, kToolbox},  {Kind::script, ofTwin, kResult},   {Kind::script, ofLoose, kToolbox},
      {Kind::script, ofRows, kToolbox},  {Kind::script, ofList, kToolbox},  {Kind::script, ofGroup, kToolbox},
      {Kind::python, ofRows, kResult},   {Kind::python, ofRaster, kResult}, {Kind::task, ofLoose, kToolbox},
      {Kind::task, ofRaster, kToolbox},
  };
  for (const auto& [kind, given, asToolbox] : all) {
    SCOPED_TRACE(std::string(kKinds[static_cast<int>(kind)]) + " of " + given.name +
                 (asToolbox ? ", in its toolbox" : ", as a result"));
    tryOne(kind, given, asToolbox);
  }
}

}  // namespace
}  // namespace qiro::test
