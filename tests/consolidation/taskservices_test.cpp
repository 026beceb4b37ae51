// The toolbox that a service of tasks runs.
#include "src/consolidation/taskservices.h"

#include "platform/gp/domain.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/parameter.h"
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks that the toolbox built for a service sends the outputs of its tasks to scratch places.
// SetUp opens the package folder as a workspace of toolboxes and gets the shared geoprocessor.
// addTask stores a task whose process copies a raster to a given path, buildServiceToolbox makes
// Garden_sd.tbx from Garden.tbx, and outputIn opens that file and reads the path back.
class TaskServices : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    ComPtr<IWorkspace> opened;
    const auto folders = create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory);
    ASSERT_OK(folders->OpenFromFile(package.wstring().c_str(), 0, opened.out()));
    toolboxes = query<IToolboxWorkspace>(opened);
    create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor.out());
  }
  // A task that copies a raster to a path.
  void addTask(IGPToolbox& toolbox, const std::wstring& output) {
    ComPtr<IGPTool> tool, task;
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ASSERT_OK(geoprocessor->FindTool(L"CopyRaster_management", tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    ComPtr<IGPValue> value;
    ASSERT_OK(dataTypeByName(L"DERasterDataset")->CreateValue(output.c_str(), value.out()));
    // Only the output gets a value, as the task is never run here and its path is all that counts.
    ASSERT_OK(process->PutValue(L"out_raster", value.get()));
    ASSERT_OK(toolbox.CreateTool(qiroGPToolKindTask, L"Save", L"Save it", L"", L"", nullptr, task.out()));
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(task->Store());
  }
  std::string outputIn(const wchar_t* file) {
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    ComPtr<IMdProcess> process;
    ComPtr<IGPValue> value;
    BString text;
    EXPECT_OK(toolboxes->OpenToolbox(file, toolbox.out()));
    EXPECT_OK(toolbox->OpenTool(L"Save", tool.out()));
    EXPECT_OK(query<IGPTask>(tool)->get_Process(process.out()));
    EXPECT_OK(process->GetValue(L"out_raster", value.out()));
    EXPECT_OK(value->GetAsText(text.out()));
    return narrow(text.view());
  }
  ComPtr<IToolboxWorkspace> toolboxes;
  ComPtr<IGeoProcessorImpl> geoprocessor;
};

TEST_F(TaskServices, WriteOutputsIntoScratchPlaces) {
  // A path in the geodatabase goes to the scratch geodatabase and one in a plain folder to the
  // scratch folder; in_memory is no place on a disk and stays.
  const std::pair<std::wstring, const char*> cases[] = {
      {path(L"height"), "%scratchGDB%/height"},
      {folder.file(L"height.tif"), "%scratchFolder%/height.tif"},
      {L"in_memory/height", "in_memory/height"},
  };
  for (const auto& [output, wanted] : cases) {
    ComPtr<IGPToolbox> toolbox;
    // From the second case on, Garden is there and has to go before it is created again. The first
    // time there is nothing to delete, so the result is not checked.
    toolboxes->DeleteToolbox(L"Garden");
    ASSERT_OK(toolboxes->CreateToolbox(L"Garden", L"garden", toolbox.out()));
    addTask(*toolbox, output);
    const PackedTasks tasks{(package / "Garden.tbx").wstring(), nullptr, nullptr};
    EXPECT_OK(answer([&] { buildServiceToolbox(packageRun, tasks); }));  // the second time over the first one
    EXPECT_EQ(outputIn(L"Garden_sd.tbx"), wanted);
  }
}

}  // namespace
}  // namespace qiro::test
