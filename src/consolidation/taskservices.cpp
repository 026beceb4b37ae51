#include "src/consolidation/taskservices.h"

#include "platform/carto/map.h"
#include "platform/carto/publish.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/domain.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/property.h"
#include "platform/text/variantvalue.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/tasks.h"
#include "src/server/resultfile.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kSmoothLines = 6, kSmoothText = 1;
constexpr const wchar_t* kAlias = L"xyz";

ComPtr<ILayer> layerOf(IPropertySet* layers, const wchar_t* task, const wchar_t* parameter) {
  Variant ofTask, layer;
  if (!layers || FAILED(layers->GetProperty(task, ofTask.out())) || ofTask.vt != VT_UNKNOWN) return nullptr;
  const auto parameters = query<IPropertySet>(ofTask.punkVal);
  if (!parameters || FAILED(parameters->GetProperty(parameter, layer.out())) || layer.vt != VT_UNKNOWN)
    return nullptr;
  return query<ILayer>(layer.punkVal);
}

// Each run of a service writes into scratch places of its own.
String pathOnServer(const String& path) {
  const GPCatalogPath whole(path);
  const String holder = whole.GetPath().IsEmpty() ? path : whole.GetPath();
  if (path.IsEmpty() || staysOutside(holder)) return path;
  const String file = whole.GetFile();
  const bool isFile = file.FindNoCase(L".shp") >= 0 || file.FindNoCase(L".dbf") >= 0;
  const bool isInGeodatabase = !GPCatalogPath(holder).GetDatabase().IsEmpty() && FileExists(holder.view());
  const bool isTable = (startsWithPlace(holder, kScratchWorkspace) && !isFile) || isInGeodatabase;
  return String(isTable ? kScratchGDB : kScratchFolder) + L"/" + file;
}

class TaskCopy {
 public:
  TaskCopy(const PackedTasks& tasks, const ComPtr<IGPTool>& from, const ComPtr<IGPTool>& to)
      : tasks_(tasks), from_(from), to_(to), task_(query<IGPTask>(to)) {
    if (!task_) throw Failure{E_FAIL, L"The toolbox keeps no tasks."};
    check(from->get_Name(name_.out()));
  }
  void run() {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ComPtr<IArray> parameters;
    check(process->putref_Tool(from_.get()));
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) moveOutput(*process, *parameter);
    check(task_->putref_Process(process.get()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) takeUsersPart(*parameter);
    check(to_->put_StoreRelativePaths(VARIANT_TRUE));
    check(to_->Store());
  }

 private:
  void moveOutput(IMdProcess& process, IGPParameter& parameter) {
    BString name;
    ComPtr<IGPValue> value;
    check(parameter.get_Name(name.out()));
    if (const auto edit = query<IGPParameterEdit>(&parameter)) check(edit->put_Altered(VARIANT_TRUE));
    check(process.GetValue(name, value.out()));
    const bool isData = value && isOutput(&parameter) && query<IDataElement>(value);
    const String package = FileSystemPath(tasks_.toolbox).GetPath();
    if (isData && !isWrittenIn(textOf(value.get()).view(), package.view())) {  // else others read it there
      ComPtr<IGPMessage> refusal;
      check(value->SetAsText(pathOnServer(textOf(value.get())), refusal.out()));
    }
    check(process.PutValue(name, value.get()));
  }

  // What the task's user may choose, and the layer that shows the value.
  void takeUsersPart(IGPParameter& parameter) {
    BString name;
    check(parameter.get_Name(name.out()));
    if (const auto old = query<IGPTask>(from_)) takeChoices(*old, name);
    const auto& layers = isOutput(&parameter) ? tasks_.outputLayers : tasks_.inputLayers;
    if (const auto layer = layerOf(layers.get(), name_, name)) check(task_->putref_Layer(name, layer.get()));
  }

  // The packaged task, which runs, knows what each choice means: here it has its name alone.
  void takeChoices(IGPTask& old, const wchar_t* name) {
    std::int32_t answer = 0;
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPDomain> domain;
    if (FAILED(old.GetParameter(name, &answer, parameter.out(), domain.out())) || !parameter) return;
    const auto choices = query<IGPCodedValueDomain>(domain);
    if (choices && takesTexts(*parameter))
      check(query<IGPParameterEdit>(parameter)->putref_Domain(namesOf(*choices).get()));
    check(task_->PutParameter(name, answer, parameter.get(), nullptr));
  }
  static ComPtr<IGPDomain> namesOf(IGPCodedValueDomain& choices) {
    const auto names = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    std::int32_t count = 0;
    check(choices.get_CodeCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      check(choices.get_Name(i, name.out()));
      check(names->AddStringCode(name, name));
    }
    return query<IGPDomain>(names);
  }

  const PackedTasks& tasks_;
  const ComPtr<IGPTool> from_, to_;
  const ComPtr<IGPTask> task_;
  BString name_;
};

ComPtr<IGPToolbox> newToolbox(const FileSystemPath& path) {
  ComPtr<IWorkspace> folder;
  ComPtr<IGPToolbox> toolbox;
  const auto factory = create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory);
  if (!factory) throw E_FAIL;
  check(factory->OpenFromFile(path.GetPath(), 0, folder.out()));
  const auto toolboxes = query<IToolboxWorkspace>(folder);
  if (!toolboxes) throw Failure{E_FAIL, L"'" + path.GetPath().str() + L"' keeps no toolboxes."};
  if (path.Exists()) check(toolboxes->DeleteToolbox(path.GetBaseName()));
  check(toolboxes->CreateToolbox(path.GetBaseName(), kAlias, toolbox.out()));
  return toolbox;
}

}  // namespace

std::vector<std::pair<String, ComPtr<IUnknown>>> objectsIn(IPropertySet* set) {
  std::vector<std::pair<String, ComPtr<IUnknown>>> entries;
  if (!set) return entries;
  for (const auto& [name, value] : propertiesOf(*set)) {
    if (value.vt != VT_UNKNOWN) throw Failure{E_FAIL, L"'" + name.str() + L"' is no layer."};
    entries.emplace_back(name, value.punkVal);
  }
  return entries;
}

void writeResultServices(const PackageRun& run, const String& toolbox) {
  const TravellingFolder package(run.folders.package());
  FileSystemPath result(toolbox);
  result.SetExtension(L".rlt");
  const String base = result.GetBaseName();
  std::int32_t number = 0;
  for (const auto& [task, parameters] : objectsIn(ResultFile(result).properties(L"OutputLayers").get())) {
    const auto map = create<IMap>(CLSID_Map);
    for (const auto& [parameter, object] : objectsIn(query<IPropertySet>(parameters).get())) {
      const auto layer = query<ILayer>(object);
      if (!layer)
        throw Failure{E_FAIL,
                      L"The output '" + parameter.str() + L"' of '" + task.str() + L"' has no layer."};
      check(map->AddLayer(layer.get()));
    }
    const auto writer = create<IMapServiceDefinitionWriter>(CLSID_MapServiceDefinitionWriter);
    FileSystemPath definition(result);
    definition.SetBaseName(String::formatted(L"%s_Result_%d", base, number++));
    definition.SetExtension(L".msd");
    if (!writer) throw E_FAIL;
    check(writer->SetAntialiasingOptions(kSmoothLines, kSmoothText));
    check(writer->CreateMSDFile(map.get(), definition));
  }
}

void copyServiceToolbox(const PackedTasks& tasks) {
  const FileSystemPath copy = serviceToolboxOf(tasks.toolbox);
  if (!CopyFileW(tasks.toolbox.view(), copy.view(), true))
    throw Failure{lastErrorCode(), L"'" + copy.str() + L"' cannot be written: " + errorText(lastError())};
}

void buildServiceToolbox(PackageRun& run, const PackedTasks& tasks) {
  ComPtr<IUnknown> opened;
  ComPtr<IEnumGPTool> tools;
  check(query<IGPUtilitiesData>(run.utilities)->OpenToolbox(tasks.toolbox, opened.out()));
  const auto packaged = query<IGPToolbox>(opened);
  if (!packaged) throw Failure{E_FAIL, L"'" + tasks.toolbox.str() + L"' is no toolbox."};
  const auto toolbox = newToolbox(serviceToolboxOf(tasks.toolbox));
  check(packaged->get_Tools(tools.out()));
  for (const ComPtr<IGPTool>& tool : elementsOf(tools)) {
    BString name, displayName, description;
    ComPtr<IGPTool> made;
    check(tool->get_Name(name.out()));
    check(tool->get_DisplayName(displayName.out()));
    check(tool->get_Description(description.out()));
    check(toolbox->CreateTool(qiroGPToolKindTask, name, displayName, description, L"", nullptr, made.out()));
    TaskCopy(tasks, tool, made).run();
  }
}

}  // namespace qiro::consolidation
