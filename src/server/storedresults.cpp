#include "qiro/server/storedresults.h"

#include "platform/carto/mapoftools.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/result.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"
#include "src/server/resultfile.h"

namespace qiro::GeoprocessingUtil {
namespace {

// What a service was published from stands beside the toolbox that its users see.
String withCompanion(const String& toolbox) {
  const String companion = serviceToolboxOf(toolbox);
  return FileExists(companion.view()) ? companion : toolbox;
}

ComPtr<IGPToolbox> openToolbox(const String& path) {
  const auto utilities = create<IGPUtilitiesData>(CLSID_GPUtilities);
  ComPtr<IUnknown> opened;
  if (!utilities) throw E_FAIL;
  const HRESULT hr = utilities->OpenToolbox(path, opened.out());
  const auto toolbox = query<IGPToolbox>(opened);
  if (FAILED(hr) || !toolbox) {
    explain(E_FAIL, L"'" + path.str() + L"' is no toolbox.");
    throw E_FAIL;
  }
  return toolbox;
}

// A tool that is not installed here keeps its place: it says itself what it needs.
ComPtr<IMdProcess> processOf(IGPTool& tool) {
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  if (!process) throw E_FAIL;
  process->putref_Tool(&tool);
  ComPtr<IMdProcess> preset;
  ComPtr<IGPEnvironmentManager> environments;
  if (const auto task = query<IGPTask>(&tool)) check(task->get_Process(preset.out()));
  if (preset) check(preset->get_EnvironmentManager(environments.out()));
  if (environments) check(process->putref_EnvironmentManager(environments.get()));
  if (const auto text = query<IMdProcessText>(process)) check(text->put_Text(L""));
  return process;
}

ComPtr<IArray> processesOf(const String& toolbox) {
  const auto processes = create<IArray>(CLSID_Array);
  ComPtr<IEnumGPTool> tools;
  if (!processes) throw E_FAIL;
  check(openToolbox(toolbox)->get_Tools(tools.out()));
  if (tools) check(tools->Reset());
  for (const ComPtr<IGPTool>& tool : elementsOf(tools)) check(processes->Add(processOf(*tool).get()));
  return processes;
}

}  // namespace

HRESULT UnpackGeoprocessingResult(const wchar_t* path, IArray** processes, IArray** layers, IArray** tables) {
  if (!path || !processes || !layers || !tables) return E_POINTER;
  return answer([&] {
    const ResultFile file(path);
    const MapOfTools::Part own(file.layers.get(), file.tables.get());
    const String toolbox = file.toolbox();
    const auto run = toolbox.IsEmpty() ? file.processes() : processesOf(withCompanion(toolbox));
    file.layers.copyTo(layers), file.tables.copyTo(tables), run.copyTo(processes);
  });
}

HRESULT UnpackGeoprocessingResultEx(const wchar_t* path, IArray** processes, IArray** layers, IArray** tables,
                                    IPropertySet** inputLayers, IPropertySet** outputLayers) {
  if (!path || !processes || !layers || !tables || !inputLayers || !outputLayers) return E_POINTER;
  return answer([&] {
    const ResultFile file(path);
    const MapOfTools::Part own(file.layers.get(), file.tables.get());
    const String toolbox = file.toolbox();
    const auto run = toolbox.IsEmpty() ? file.processes() : processesOf(toolbox);
    const auto inputs = file.properties(L"InputLayers"), outputs = file.properties(L"OutputLayers");
    file.layers.copyTo(layers), file.tables.copyTo(tables), run.copyTo(processes);
    inputs.copyTo(inputLayers), outputs.copyTo(outputLayers);
  });
}

HRESULT RePackLayersTablesGeoprocessingResult(const wchar_t* path, const wchar_t* toolbox, IArray* layers,
                                              IArray* tables) {
  if (!path || !toolbox || !layers || !tables) return E_POINTER;
  return answer([&] {
    writeResultFile(path, {.layers = layers, .tables = tables, .toolbox = FileSystemPath(toolbox).GetFile()});
  });
}

}  // namespace qiro::GeoprocessingUtil
