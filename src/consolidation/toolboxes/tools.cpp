#include "src/consolidation/toolboxes/tools.h"

#include <set>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/domain.h"
#include "platform/gp/result.h"
#include "platform/gp/toolboxlibrary.h"
#include "platform/gp/tooledit.h"
#include "platform/text/catalogpath.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/utilities/toolboxfiles.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/runsettings.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/toolboxes/tasks.h"
#include "src/consolidation/toolboxes/toolsymbology.h"
#include "src/consolidation/toolboxes/values.h"
#include "src/consolidation/toolboxes/withintoolbox.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

String pathOf(IGPToolbox* toolbox) {
  BString path;
  if (toolbox) check(toolbox->get_PathName(path.out()));
  return path.c_str();
}

ComPtr<IGPToolbox> makeToolbox(PackageRun& run, IGPToolbox& source, const String& newName) {
  const WithinToolbox here(run, pathOf(&source));
  ComPtr<IWorkspace> folder;
  ComPtr<IGPToolbox> made;
  BString alias, help;
  std::int32_t context = 0;
  String path;
  const String name = newName.IsEmpty() ? FileSystemPath(pathOf(&source)).GetBaseName() : newName;
  if (!GeoprocessingUtil::GenerateNewToolbox(run.folders.release() + L"/" + name, path, true)) throw E_FAIL;
  check(source.get_Alias(alias.out()));
  check(source.get_HelpFile(help.out()));
  check(source.get_HelpContext(&context));
  check(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
            ->OpenFromFile(run.folders.release(), 0, folder.out()));
  check(
      query<IToolboxWorkspace>(folder)->CreateToolbox(FileSystemPath(path).GetBaseName(), alias, made.out()));
  if (!help.IsEmpty()) check(made->SetHelp(packHelp(run, help.c_str()), context));
  return made;
}

// A Python toolbox is one script, which comes with all its tools.
ComPtr<IGPToolbox> copyPythonToolbox(PackageRun& run, IGPToolbox& source) {
  ComPtr<IUnknown> opened;
  const WithinToolbox here(run, pathOf(&source));
  const String copy = packPythonToolbox(run, pathOf(&source));
  check(query<IGPUtilitiesData>(run.utilities)->OpenToolbox(copy, opened.out()));
  return query<IGPToolbox>(opened);
}

bool hasScripts(IGPToolbox& toolbox) {
  ComPtr<IEnumGPTool> tools;
  check(toolbox.get_Tools(tools.out()));
  for (ComPtr<IGPTool> tool; tools && tools->Next(tool.out()) == S_OK;)
    if (query<IGPScriptTool>(tool)) return true;
  return false;
}

// The data that its user may choose comes along, under the same names.
ComPtr<IGPDomain> packChoices(PackageRun& run, const ComPtr<IGPDomain>& domain) {
  std::int32_t count = 0;
  if (const auto columns = query<IGPCompositeDomain>(domain)) {
    const auto packed = create<IGPCompositeDomain>(CLSID_GPCompositeDomain);
    check(columns->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPDomain> column;
      check(columns->get_Domain(i, column.out()));
      check(packed->AddDomain(packChoices(run, column).get()));
    }
    return query<IGPDomain>(packed);
  }
  if (query<IGPFieldDomain>(domain)) {  // whose fields they are, the parameter's user says
    const auto packed = cloneOf(domain);
    check(query<IGPFieldDomain>(packed)->putref_Source(nullptr));
    return packed;
  }
  const auto choices = query<IGPCodedValueDomain>(domain);
  if (!choices) return domain;
  const auto packed = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  check(choices->get_CodeCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    BString name;
    check(choices->get_Value(i, value.out()));
    check(choices->get_Name(i, name.out()));
    if (value) check(packed->AddCode(packValue(run, value, {.mayBeMissing = true}).get(), name));
  }
  return query<IGPDomain>(packed);
}

// What a folder or geodatabase for outputs is at first.
ComPtr<IGPValue> scratchPlaceLike(const ComPtr<IGPValue>& value) {
  const String text = textOf(value.get());
  if (text.IsEmpty() || staysOutside(text)) return value;
  return sameKindAt(value, GPCatalogPath(text).GetDatabase().IsEmpty() ? kScratchFolder : kScratchGDB);
}

// What its user does not give.
void packDefaults(PackageRun& run, IGPTool& tool) {
  ComPtr<IArray> parameters;
  const auto own = query<IGPToolParameters>(&tool);
  if (!own) return;
  check(tool.get_ParameterInfo(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    ComPtr<IGPDomain> domain;
    BString name, symbology;
    auto direction = qiroGPParameterDirectionInput;
    check(parameter->get_Value(value.out()));
    check(parameter->get_DisplayName(name.out()));
    check(parameter->get_Direction(&direction));
    if (value && run.tools.outputPlaces.contains(name.c_str()))
      check(query<IGPParameterEdit>(parameter)->putref_Value(scratchPlaceLike(value).get()));
    else if (value)
      check(query<IGPParameterEdit>(parameter)->putref_Value(
          (direction == qiroGPParameterDirectionOutput ? inScratchPlace(run, value)
                                                       : packValue(run, value, {.mayBeMissing = true}))
              .get()));
    check(parameter->get_Domain(domain.out()));
    if (domain) check(query<IGPParameterEdit>(parameter)->putref_Domain(packChoices(run, domain).get()));
    check(query<IGPParameter3>(parameter)->get_SymbologyLayer(symbology.out()));
    if (!symbology.IsEmpty())
      check(query<IGPParameterEdit3>(parameter)->put_SymbologyLayer(packSymbology(run, symbology.c_str())));
  }
  check(own->putref_Parameters(parameters.get()));
}

// The variables that processes fill.
std::set<IUnknown*> madeVariables(IToolModel& model) {
  std::set<IUnknown*> made;
  ComPtr<IEnumMdProcess> processes;
  check(model.get_Processes(processes.out()));
  for (ComPtr<IMdProcess> process; processes->Next(process.out()) == S_OK;) {
    ComPtr<IArray> parameters;
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      auto direction = qiroGPParameterDirectionInput;
      ComPtr<IGPValue> value;
      check(parameter->get_Direction(&direction));
      check(parameter->get_Value(value.out()));
      if (direction == qiroGPParameterDirectionOutput && query<IGPVariable>(value))
        made.insert(query<IUnknown>(value).get());
    }
  }
  return made;
}

// Where data is found with what its text leaves to the model's settings, it comes along; else they stay as
// they are.
ComPtr<IGPValue> packGiven(PackageRun& run, const ComPtr<IGPValue>& value) {
  if (isOpen(run, value)) return packOpenValue(run, value);
  const auto filled = withVariables(run, value);
  const bool isItself = isSameObject(filled, value);
  return isItself || exists(run, filled) ? packValue(run, filled, {.mayBeMissing = true}) : value;
}

std::set<String, LessNoCase> outputPlacesOf(IGPTool& tool, IGPModelTool& own) {
  ComPtr<IToolModel> model;
  check(own.get_Model(model.out()));
  return outputPlaces(tool, *model);
}

void packModel(PackageRun& run, IGPModelTool& tool) {
  ComPtr<IToolModel> model;
  ComPtr<IEnumMdProcess> processes;
  ComPtr<IEnumGPVariable> variables;
  ComPtr<IGPVariableManager> manager;
  check(tool.get_Model(model.out()));
  check(model->get_Processes(processes.out()));
  check(model->get_Variables(variables.out()));
  check(model->get_VariableManager(manager.out()));
  const auto made = madeVariables(*model);
  run.tools.openVariables = openVariables(*query<IGPTool>(&tool), *model);
  const auto settings = query<IGPEnvironmentManager>(manager);
  const RunSettings here(run, settings.get());
  std::vector<FieldTexts> texts;
  for (ComPtr<IMdProcess> process; processes->Next(process.out()) == S_OK;) {
    ComPtr<IGPEnvironmentManager> own;
    RunningTracker::goOn();
    check(process->get_EnvironmentManager(own.out()));
    const RunSettings around(run, own.get());
    texts.emplace_back(run, *process);
    packToolOf(run, *process);
    packValuesOf(run, *process, ProcessUse::Runs);
    markAltered(*process, false);
  }
  std::vector<std::pair<ComPtr<IGPVariable>, ComPtr<IGPValue>>> values;  // they may name each other
  for (ComPtr<IGPVariable> variable; variables->Next(variable.out()) == S_OK;) {
    ComPtr<IGPValue> value;
    BString name, drawn;
    const auto symbology = query<IMdVariableSymbology>(variable);
    check(symbology->get_SymbologyLayer(drawn.out()));
    if (!drawn.IsEmpty()) check(symbology->put_SymbologyLayer(packSymbology(run, drawn.c_str())));
    check(GPFunctionBase::UnpackGPValue(variable.get(), value.out()));
    if (!value) continue;
    check(variable->get_Name(name.out()));
    const bool isMade = made.contains(query<IUnknown>(variable).get());
    const bool isPlace = run.tools.outputPlaces.contains(name.c_str());
    values.emplace_back(variable, isPlace  ? scratchPlaceLike(value)
                                  : isMade ? inScratchPlace(run, value)
                                           : packGiven(run, value));
  }
  for (const auto& [variable, value] : values) check(variable->putref_Value(value.get()));
  for (FieldTexts& each : texts) each.takeOver();
  if (settings) packSettings(run, *settings);
  check(tool.putref_Model(model.get()));
}

void packScriptOf(PackageRun& run, IGPScriptTool& tool) {
  BString file;
  packKeptScripts(run, tool);
  check(tool.get_FileName(file.out()));
  if (!file.IsEmpty()) check(tool.put_FileName(packScript(run, file.c_str())));
}

}  // namespace

ComPtr<IGPToolbox> packagedToolbox(PackageRun& run, const ComPtr<IGPToolbox>& toolbox, const String& name) {
  for (const auto& known : run.tools.toolboxes)
    if (isSameObject(known.source, toolbox)) return known.copy;
  const bool isPython = query<IScriptFileToolbox>(toolbox) != nullptr;
  if (isPython || hasScripts(*toolbox))
    run.folders.keepPlaces(FileSystemPath(pathOf(toolbox.get())).GetPath());
  const auto copy = isPython ? copyPythonToolbox(run, *toolbox) : makeToolbox(run, *toolbox, name);
  run.tools.toolboxes.push_back({toolbox, copy});
  if (const auto changes = query<IGPToolboxChanges>(copy)) check(changes->BeginChanges());
  return copy;
}

void storeToolboxes(PackageRun& run) {
  finishScripts(run);
  for (const auto& known : run.tools.toolboxes)
    if (const auto changes = query<IGPToolboxChanges>(known.copy)) check(changes->EndChanges());
  run.tools = {};
}

bool isOfPersonalGeodatabases(IGPTool& tool) {
  BString name;
  check(tool.get_Name(name.out()));
  return name.CompareNoCase(L"CreatePersonalGDB") == 0;
}

namespace {

// What has to be where the package goes, told once for each tool.
void warnOfToolThatStays(PackageRun& run, IGPTool& tool, const ComPtr<IGPToolbox>& toolbox) {
  BString name, library;
  check(tool.get_Name(name.out()));
  const std::wstring words = L"The tool '" + std::wstring(name.view()) + L"' does not come along: ";
  if (const auto own = query<IToolboxLibrary>(toolbox)) check(own->get_LibraryPath(library.out()));
  if ((toolbox && library.IsEmpty()) || !run.tools.strangers.insert(name.c_str()).second) return;
  warn(toolbox ? words + L"it lies in '" + FileSystemPath(library.c_str()).GetFile().str() +
                     L"', which has to be there."
               : words + L"its toolbox is not here. Put that beside the package's own.");
}

}  // namespace

ComPtr<IGPTool> packTool(PackageRun& run, const ComPtr<IGPTool>& tool) {
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> copy;
  BString name, help, description;
  check(tool->get_Toolbox(toolbox.out()));
  const String path = pathOf(toolbox.get());
  if (path.IsEmpty()) {
    warnOfToolThatStays(run, *tool, toolbox);
    const bool isOutdated = toolbox && isOfPersonalGeodatabases(*tool);
    return isOutdated && toolbox->OpenTool(L"CreateFileGDB", copy.out()) == S_OK && copy ? copy : tool;
  }
  if (run.folders.hold(path)) return tool;
  for (const auto& known : run.tools.packedTools)
    if (isSameObject(known.source, tool)) return known.copy;
  RunningTracker::goOn();
  const WithinToolbox here(run, path);
  const auto target = packagedToolbox(run, toolbox);
  check(tool->get_Name(name.out()));
  if (target->OpenTool(name, copy.out()) == S_OK && copy) return copy;

  check(query<IGPToolCopy>(tool)->CopyTo(target.get(), copy.out()));
  run.tools.packedTools.push_back({tool, copy});
  check(copy->get_Description(description.out()));
  warnOfMention(run, L"The description of '" + String(name.c_str()) + L"'", std::wstring(description.view()));
  check(copy->get_HelpFile(help.out()));
  if (!help.IsEmpty()) check(copy->put_HelpFile(packHelp(run, help.c_str())));
  const auto model = query<IGPModelTool>(copy);
  if (model) run.tools.outputPlaces = outputPlacesOf(*copy, *model);
  packDefaults(run, *copy);
  if (model) packModel(run, *model);
  if (const auto script = query<IGPScriptTool>(copy)) packScriptOf(run, *script);
  if (const auto task = query<IGPTask>(copy)) packTask(run, *task);
  if (isInstalledOne(*copy))
    changeSymbologyOf(*copy, [&](const String& file) { return packSymbology(run, file); });
  const TravellingFolder package(run.folders.package());
  check(copy->Store());
  return copy;
}

}  // namespace qiro::consolidation
