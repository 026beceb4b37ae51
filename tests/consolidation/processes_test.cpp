// Processes on their way into a package, one at a time.
#include "src/consolidation/toolboxes/processes.h"

#include "platform/carto/layer.h"
#include "platform/carto/map.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "tests/consolidation/packing.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Builds processes around a sample copy tool and packs them, or the data they name, within a run
// of makePackage. copyOf makes a process of that tool, modelOf wraps a process in a model of the
// toolbox, and openMap supplies the layers that a process can name instead of a path. SetUp has to
// come first, since both helpers use the tool and the toolbox that it opens.
class PackedProcesses : public Packing {
 protected:
  void SetUp() override {
    ComPtr<IWorkspace> toolboxes;
    Packing::SetUp();
    createPoints(L"points", 5);
    ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copying.out()));
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()));
  }
  void TearDown() override {
    // openMap sets the map through a utilities object that it drops at once, and this takes it
    // back through another, so the map does not belong to one object. Without this it would reach
    // into the next test. It goes before the base class ends its part because the layers hold the
    // points' feature class.
    create<IGPUtilitiesMap>(CLSID_GPUtilities)->putref_Map(nullptr);
    Packing::TearDown();
  }
  // The open map has a layer of each name, of the same points.
  void openMap(std::initializer_list<const wchar_t*> layers) {
    const auto map = create<IMap>(CLSID_Map);
    for (const wchar_t* const name : layers) {
      const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
      ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(dataset(path(L"points"))).get()));
      ASSERT_OK(query<ILayer>(layer)->put_Name(name));
      ASSERT_OK(map->AddLayer(query<ILayer>(layer).get()));
    }
    ASSERT_OK(create<IGPUtilitiesMap>(CLSID_GPUtilities)->putref_Map(map.get()));
  }
  ComPtr<IMdProcess> copyOf(const wchar_t* input) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(copying.get()));
    // The input is plain text: the name of a layer in the open map, such as "Inner", or a path.
    EXPECT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", input).get()));
    EXPECT_OK(process->PutValue(L"out_features",
                                valueOf(L"DEFeatureClass", folder.file(L"copy.shp").c_str()).get()));
    return process;
  }
  // A model that takes "in_features", as the tools do that its processes run.
  ComPtr<IGPTool> modelOf(const ComPtr<IMdProcess>& process) {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    const auto parameters = arrayOf<IGPParameter>({parameterOf(L"in_features", L"GPFeatureLayer", nullptr)});
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Around", L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
    // The changed model is put back into its tool before the tool is stored, so what is stored
    // includes the added process.
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
    return tool;
  }

  ComPtr<IGPTool> copying;
  ComPtr<IGPToolbox> toolbox;
};

TEST_F(PackedProcesses, TellTheLayersOfTheirOwnParameters) {
  openMap({L"Inner", L"Outer"});
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  // The process in the model and the one that runs the model both call their parameter
  // "in_features". Only the outer one may be reported: "Inner" in the result would mean that the
  // model's own processes were mixed in.
  ASSERT_OK(process->putref_Tool(modelOf(copyOf(L"Inner")).get()));
  ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", L"Outer").get()));
  std::string layers;
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    const auto packed = consolidation::packProcess(packageRun, process, consolidation::ProcessUse::Shows);
    for (const auto& [parameter, layer] : packed.layers) {
      BString name;
      EXPECT_OK(query<ILayer>(layer)->get_Name(name.out()));
      layers += narrow(parameter.view()) + " " + narrow(name.view()) + "\n";
    }
  })) << pendingError();
  EXPECT_EQ(layers, "in_features Outer\n");
}

// A result may name data by a variable that its run had.
TEST_F(PackedProcesses, KeepNoPlaceThatNobodyFinds) {
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    ComPtr<IGPValue> value;
    // No folder is named "%year%", so there is nothing to copy. The expected value keeps the
    // file's name and puts the scratch folder's variable in place of the path.
    const auto process = copyOf(folder.file(L"%year%/lots.shp").c_str());
    const auto packed = consolidation::packProcess(packageRun, process, consolidation::ProcessUse::Shows);
    EXPECT_OK(packed.process->GetValue(L"in_features", value.out()));
    EXPECT_EQ(narrow(textOf(value).view()), "%scratchFolder%/lots.shp");
  })) << pendingError();
}

TEST_F(PackedProcesses, NameBandsInTheCopiesOfTheirRasters) {
  std::filesystem::copy(sampleData("elevation.tif"), folder.path() / "elevation.tif");
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    // The path goes one step below the file, to a band. The answer must lie in the package's
    // folders and still open as a band, not as the whole raster.
    const String band = consolidation::packData(packageRun, folder.file(L"elevation.tif/Band_1").c_str());
    EXPECT_TRUE(packageRun.folders.hold(band)) << narrow(band.view());
    EXPECT_TRUE(query<IRasterBand>(dataset(band.str()))) << narrow(band.view());
  })) << pendingError();
}

}  // namespace
}  // namespace qiro::test
