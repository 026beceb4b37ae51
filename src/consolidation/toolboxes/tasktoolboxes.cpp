// A toolbox of tasks in a package, and beside it the stored result that opens them: the layers of the map
// that the tasks name, and which of them stands for which parameter.
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"
#include "qiro/toolbase/toolservices.h"
#include "src/consolidation/takeninhand.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/resultparts.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolcopies.h"
#include "src/server/resultfile.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kTaskNotValid = 1249;

String nameOf(IGPTool& tool) {
  BString name;
  check(tool.get_Name(name.out()));
  return name.c_str();
}
String pathOf(IGPToolbox& toolbox) {
  BString path;
  check(toolbox.get_PathName(path.out()));
  return path.c_str();
}

// Null for a tool that is no task, and for a task that has no process.
ComPtr<IMdProcess> processOf(IGPTool& tool) {
  ComPtr<IMdProcess> process;
  if (const auto task = query<IGPTask>(&tool)) check(task->get_Process(process.out()));
  return process;
}

// What it deletes may be gone by now.
bool isInstalledDelete(IMdProcess& process) {
  ComPtr<IGPTool> tool;
  ComPtr<IGPToolbox> toolbox;
  VARIANT_BOOL isInstalled = VARIANT_FALSE;
  check(process.get_Tool(tool.out()));
  if (!tool) return false;
  // A task can run another task, so this goes inwards until a tool has no process of its own.
  if (const auto inner = processOf(*tool)) return isInstalledDelete(*inner);
  check(tool->get_Toolbox(toolbox.out()));
  const auto marked = query<IGPInstalledToolbox>(toolbox);
  if (marked) check(marked->get_IsInstalled(&isInstalled));
  // Both must hold. A tool called "Delete" in somebody's own toolbox is checked like others.
  return isInstalled && nameOf(*tool).CompareNoCase(L"Delete") == 0;
}

// In its toolbox's folder and with its own settings, but that outputs of earlier runs are no obstacle.
void needValidTask(PackageRun& run, const String& toolbox, IMdProcess& process) {
  if (isInstalledDelete(process)) return;
  const WithinToolbox within(run, toolbox);
  ComPtr<IGPEnvironmentManager> own;
  ComPtr<IGPMessages> messages;
  BString name;
  // A clone is checked, so that whatever validation sets in it does not reach the source's task.
  const auto element = query<IMdProcessElement>(cloneOf(ComPtr<IMdProcess>(&process)));
  check(process.get_EnvironmentManager(own.out()));
  const WithSettings here(run, own.get());  // names without a folder lie in its workspace
  // Taken after `here` is made, as only then the process's own settings are in hand.
  const auto settings = run.inHand.settings;
  check(query<IGPEnvironmentManagerSettings>(settings)->put_OverwriteOutput(VARIANT_TRUE));
  check(element->Validate(VARIANT_FALSE, settings.get(), messages.out()));
  // Warnings let the task pass; only errors stop the packaging.
  if (!messages || !IsErrorMessage(messages.get())) return;
  check(element->get_Name(name.out()));
  report(qiroGPMessageTypeError, kTaskNotValid, name);
  throw Failure{E_FAIL, L"The task '" + std::wstring(name.view()) + L"' is not valid."};
}

// By the names of tasks, which are unique in their toolbox; those of processes are not.
ComPtr<IPropertySet> layersOfTasks(const PackageRun& run, const std::vector<ComPtr<IGPTool>>& tools,
                                   ComPtr<IPropertySet> ToolState::TaskLayers::*side) {
  // `side` picks the inputs or the outputs, so that one loop serves both. The tools must be the
  // packed copies, since entries are matched by object. A task without layers on that side gets no
  // entry, and the set can stay empty.
  const auto all = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& tool : tools)
    for (const auto& known : run.tools.taskLayers)
      if (isSameObject(known.task, tool) && known.*side)
        check(all->SetProperty(nameOf(*tool), Variant(query<IUnknown>(known.*side).get())));
  return all;
}
ComPtr<IPropertySet> unlessEmpty(const ComPtr<IPropertySet>& set) {
  std::int32_t count = 0;
  check(set->get_Count(&count));
  return count > 0 ? set : nullptr;
}

// Its data is packed with it.
ComPtr<IGPTool> packTaskTool(PackageRun& run, const String& toolbox, const ComPtr<IGPTool>& tool) {
  // The source is checked before it is copied, so that a task that is not valid fails before
  // anything of it is packed.
  if (const auto process = processOf(*tool)) needValidTask(run, toolbox, *process);
  const auto copy = packTool(run, tool);
  if (const auto task = query<IGPTask>(copy)) {
    // packTask takes this mark away, so it is set after the packing, and the tool is stored once
    // more to keep it.
    check(task->put_IsPackaged(VARIANT_TRUE));
    const TravellingFolder package(run.folders.package());
    check(copy->Store());
  }
  return copy;
}

}  // namespace

PackedTasks copyTaskToolbox(PackageRun& run, IGPToolbox& toolbox) {
  // Layers and toolboxes noted for an earlier toolbox would otherwise get into this result.
  run.tools = {};
  // The free name serves both files: when the result is to be "jobs_1" with its ending, the
  // toolbox is asked for as "jobs_1" too.
  const FileSystemPath free(freeResultFile(run.folders.release(), resultName(run.packageItemName, true)));
  const auto packaged = packagedToolbox(run, &toolbox, free.GetBaseName());
  ComPtr<IEnumGPTool> sources;
  std::vector<ComPtr<IGPTool>> tools;
  check(toolbox.get_Tools(sources.out()));
  for (const ComPtr<IGPTool>& tool : elementsOf(sources))
    tools.push_back(packTaskTool(run, pathOf(toolbox), tool));
  joinPlaces(run, nullptr);

  // Collected only now, because each tool adds its layers to run.tools.taskLayers while it is
  // packed.
  PackedTasks packed{pathOf(*packaged), layersOfTasks(run, tools, &ToolState::TaskLayers::inputs),
                     layersOfTasks(run, tools, &ToolState::TaskLayers::outputs)};
  const TravellingFolder package(run.folders.package());
  // The file gets null for a side without layers, while the answer to the caller keeps the empty
  // set. The toolbox is named without its folder.
  writeResultFile(free, {.layers = packedLayers(run),
                         .tables = packedTables(run),
                         .toolbox = FileSystemPath(packed.toolbox).GetFile(),
                         .inputLayers = unlessEmpty(packed.inputLayers),
                         .outputLayers = unlessEmpty(packed.outputLayers)});
  // These are all toolboxes copied since the state was emptied above, those that came along with a
  // task's tools among them.
  for (const auto& known : run.tools.toolboxes) packed.allToolboxes.push_back(pathOf(*known.copy));
  storeToolboxes(run);
  return packed;
}

}  // namespace qiro::consolidation
