// The result of a run as a file that opens elsewhere: the process with its values, the layers and tables that
// they name, and which layer stands for which parameter.
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/resultparts.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolcopies.h"
#include "src/server/resultfile.h"

namespace qiro::consolidation {
namespace {

// Builds a process from the result's tool and parameter values where the result keeps none, be it
// that the interface is lacking or that it answers null.
ComPtr<IMdProcess> processOf(IGeoProcessorResult& result) {
  ComPtr<IMdProcess> process;
  const auto keeper = query<IGeoProcessorResultProcess>(&result);
  if (keeper) check(keeper->get_Process(process.out()));
  if (process) return process;
  // One that a script has made behind its host has parameters.
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  check(result.get_Tool(tool.out()));
  check(result.get_Parameters(parameters.out()));
  if (!tool) throw Failure{E_FAIL, L"The result does not say which tool it is of."};
  process = create<IMdProcess>(CLSID_MdProcess);
  // The tool comes first, as the values are put by the names of its parameters.
  check(process->putref_Tool(tool.get()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    BString name;
    ComPtr<IGPValue> value;
    check(parameter->get_Name(name.out()));
    check(parameter->get_Value(value.out()));
    if (value) check(process->PutValue(name, value.get()));
  }
  return process;
}

// Empty for a process that is no IMdProcessElement.
String nameOf(IMdProcess& process) {
  BString name;
  if (const auto element = query<IMdProcessElement>(&process)) check(element->get_Name(name.out()));
  return name.c_str();
}

// By the process's name, then by the parameter's. Null where there are none.
ComPtr<IPropertySet> layersOf(const PackedProcess& packed, qiroGPParameterDirection wanted) {
  // Two levels: the outer set has one entry, the process's name, and its value is the set that
  // maps parameter names to layers.
  const auto layers = layersFor(packed, wanted), all = create<IPropertySet>(CLSID_PropertySet);
  if (!layers) return nullptr;
  check(all->SetProperty(nameOf(*packed.process), Variant(query<IUnknown>(layers).get())));
  return all;
}

}  // namespace

// An empty `path` means a package: data comes along and the file gets a free name in the release
// folder. With a path, the values stay as they are and the file is written just there.
void copyResult(PackageRun& run, IGeoProcessorResult& result, const String& path) {
  const bool isPackage = path.IsEmpty();
  // Starts afresh, so that scratch places and copied files remembered from an earlier result do
  // not decide names in this one.
  run.tools = {};
  const PackedProcess packed =
      packProcess(run, processOf(result), isPackage ? ProcessUse::Shows : ProcessUse::StaysHere);
  joinPlaces(run, packed.process.get());
  const auto processes = create<IArray>(CLSID_Array);
  check(processes->Add(packed.process.get()));
  std::optional<TravellingFolder> package;
  // Set up only for a package, and kept until the function ends, so it spans both the writing of
  // the file and the storing of the toolboxes.
  if (isPackage) package.emplace(run.folders.package());
  const String file =
      isPackage ? freeResultFile(run.folders.release(), resultName(nameOf(*packed.process))) : path;
  // The layers and tables are asked for after packProcess, which is what collects them.
  writeResultFile(file, {.layers = packedLayers(run),
                         .tables = packedTables(run),
                         .processes = processes,
                         .inputLayers = layersOf(packed, qiroGPParameterDirectionInput),
                         .outputLayers = layersOf(packed, qiroGPParameterDirectionOutput),
                         .isMovedWithData = isPackage});
  storeToolboxes(run);
}

}  // namespace qiro::consolidation
