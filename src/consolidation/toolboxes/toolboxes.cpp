// A toolbox file in a package, with all its tools, and beside it a stored result that opens them: a process
// for each tool, and the layers of the map that the tools name.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/text/documentplace.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/resultparts.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolcopies.h"
#include "src/server/resultfile.h"

namespace qiro::consolidation {

void copyToolbox(PackageRun& run, IGPToolbox& toolbox) {
  run.tools = {};
  packagedToolbox(run, &toolbox);  // also one without tools
  ComPtr<IEnumGPTool> tools;
  const auto processes = create<IArray>(CLSID_Array);
  std::vector<ComPtr<IGPTool>> packed;
  check(toolbox.get_Tools(tools.out()));
  for (const ComPtr<IGPTool>& tool : elementsOf(tools)) packed.push_back(packTool(run, tool));
  joinPlaces(run, nullptr);
  for (const auto& tool : packed) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    check(process->putref_Tool(tool.get()));
    markAltered(*process, true);
    check(processes->Add(process.get()));
  }
  const TravellingFolder package(run.folders.package());
  writeResultFile(freeResultFile(run.folders.release(), resultName(run.packageItemName)),
                  {.layers = packedLayers(run), .tables = packedTables(run), .processes = processes});
  storeToolboxes(run);
}

}  // namespace qiro::consolidation
