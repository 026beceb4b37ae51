/*
 * Copies tools into toolbox files of the package and leaves those where they are that the package
 * cannot or need not hold. packTool() decides between the two, asks packagedToolbox() for the file
 * to copy into, and then packs what the copy uses, which may lead back to packTool() for other
 * tools. What was copied is kept in run.tools, so repeated questions get the same copies.
 * Toolboxes stay open for changes until storeToolboxes(), which has to come last, as it also
 * clears that memory.
 */
#include "src/consolidation/toolboxes/tools.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/result.h"
#include "platform/gp/toolboxlibrary.h"
#include "platform/gp/tooledit.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "qiro/utilities/toolboxfiles.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/scripts/packageroot.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/takeninhand.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/models.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/toolboxes/tasks.h"
#include "src/consolidation/toolboxes/toolparameters.h"
#include "src/consolidation/toolboxes/toolsymbology.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// Empty for no toolbox and for one without a path. packTool() takes an empty path as the sign that
// the tool stays.
String pathOf(IGPToolbox* toolbox) {
  BString path;
  if (toolbox) check(toolbox->get_PathName(path.out()));
  return path.c_str();
}

// Makes an empty toolbox with the alias and help of the source; packTool() fills it later. The
// source is in hand throughout, also while its help file is packed.
ComPtr<IGPToolbox> makeToolbox(PackageRun& run, IGPToolbox& source, const String& newName) {
  const WithinToolbox here(run, pathOf(&source));
  ComPtr<IWorkspace> folder;
  ComPtr<IGPToolbox> made;
  BString alias, help;
  std::int32_t context = 0;
  String path;
  // Without a given name, a source "Roads.tbx" leads to "Roads".
  const String name = newName.IsEmpty() ? FileSystemPath(pathOf(&source)).GetBaseName() : newName;
  if (!GeoprocessingUtil::GenerateNewToolbox(run.folders.release() + L"/" + name, path, true)) throw E_FAIL;
  check(source.get_Alias(alias.out()));
  check(source.get_HelpFile(help.out()));
  check(source.get_HelpContext(&context));
  check(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
            ->OpenFromFile(run.folders.release(), 0, folder.out()));
  // The name comes from the generated path and not from `name`, so the toolbox is the very file
  // that was found for it.
  check(
      query<IToolboxWorkspace>(folder)->CreateToolbox(FileSystemPath(path).GetBaseName(), alias, made.out()));
  if (!help.IsEmpty()) check(made->SetHelp(packHelp(run, help.c_str()), context));
  return made;
}

// A Python toolbox is one script, which comes with all its tools.
ComPtr<IGPToolbox> copyPythonToolbox(PackageRun& run, IGPToolbox& source, const String& name) {
  ComPtr<IUnknown> opened;
  const WithinToolbox here(run, pathOf(&source));
  const String copy = packPythonToolbox(run, pathOf(&source), name);
  check(query<IGPUtilitiesData>(run.utilities)->OpenToolbox(copy, opened.out()));
  return query<IGPToolbox>(opened);
}

// Null for one that did not come with the folder that is packed.
ComPtr<IGPToolbox> toolboxThatCame(const PackageRun& run, const String& path) {
  ComPtr<IUnknown> opened;
  const String copy = placeThatCame(run, path);
  if (!copy.IsEmpty()) check(query<IGPUtilitiesData>(run.utilities)->OpenToolbox(copy, opened.out()));
  return query<IGPToolbox>(opened);
}

// Looks at the tools themselves, not at what models among them run, and stops at the first script.
bool hasScripts(IGPToolbox& toolbox) {
  ComPtr<IEnumGPTool> tools;
  check(toolbox.get_Tools(tools.out()));
  for (const ComPtr<IGPTool>& tool : elementsOf(tools))
    if (query<IGPScriptTool>(tool)) return true;
  return false;
}

// Works on the copy, whose file name is replaced by that of the packed script. A tool without a
// file name only has its kept scripts packed.
void packScriptOf(PackageRun& run, IGPScriptTool& tool) {
  BString file;
  packKeptScripts(run, tool);
  check(tool.get_FileName(file.out()));
  if (!file.IsEmpty()) check(tool.put_FileName(packScript(run, file.c_str())));
}

}  // namespace

// Gives the same copy for the same source object. One that came with its folder is used as it is
// and not entered in run.tools, so storeToolboxes() does not end changes that were never begun on
// it. For a toolbox that is known already, `name` has no effect.
ComPtr<IGPToolbox> packagedToolbox(PackageRun& run, const ComPtr<IGPToolbox>& toolbox, const String& name) {
  for (const auto& known : run.tools.toolboxes)
    if (isSameObject(known.source, toolbox)) return known.copy;
  if (const auto came = toolboxThatCame(run, pathOf(toolbox.get()))) return came;
  noteWhatToolsMake(run, *toolbox);
  const bool isPython = query<IScriptFileToolbox>(toolbox) != nullptr;
  // Settled before the copy is made, which already writes into the release folder. Toolboxes
  // without scripts do not ask for it.
  if (!run.folders.arePlacesKept() && (isPython || hasScripts(*toolbox)))
    run.folders.keepPlaces(rootOf(run, *toolbox));
  const auto copy = isPython ? copyPythonToolbox(run, *toolbox, name) : makeToolbox(run, *toolbox, name);
  // Entered before any tool is copied into it, so tools packed later find this file and do not
  // make a second one.
  run.tools.toolboxes.push_back({toolbox, copy});
  // Pairs with EndChanges() in storeToolboxes(). A toolbox without this interface is passed over
  // in both places.
  if (const auto changes = query<IGPToolboxChanges>(copy)) check(changes->BeginChanges());
  return copy;
}

// Scripts are finished while the toolboxes are still open, then each toolbox ends its changes.
// Clearing comes last, because the loop reads the list that it empties.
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
  // Silent for a toolbox that is here but names no library. The name is entered only when a
  // warning is due, since the right side is not reached otherwise. The set ignores case, so "Clip"
  // and "CLIP" give one warning.
  if ((toolbox && library.IsEmpty()) || !run.tools.strangers.insert(name.c_str()).second) return;
  warn(toolbox ? words + L"it lies in '" + FileSystemPath(library.c_str()).GetFile().str() +
                     L"', which has to be there."
               : words + L"its toolbox is not here. Put that beside the package's own.");
}

// The tool to use there: what made personal geodatabases makes those in files.
ComPtr<IGPTool> toolThatStays(PackageRun& run, const ComPtr<IGPTool>& tool,
                              const ComPtr<IGPToolbox>& toolbox) {
  ComPtr<IGPTool> newer;
  warnOfToolThatStays(run, *tool, toolbox);
  const bool isOutdated = toolbox && isOfPersonalGeodatabases(*tool);
  // The newer tool is taken only if the same toolbox opens it with S_OK and hands one over;
  // otherwise the old tool stays in use.
  return isOutdated && toolbox->OpenTool(L"CreateFileGDB", newer.out()) == S_OK && newer ? newer : tool;
}

// The description is only searched for mentions to warn of and keeps its text. The help file is
// packed, and the copy then names the packed one.
void packTexts(PackageRun& run, IGPTool& tool) {
  BString name, help, description;
  check(tool.get_Name(name.out()));
  check(tool.get_Description(description.out()));
  warnOfMention(run, L"The description of '" + String(name.c_str()) + L"'", std::wstring(description.view()));
  check(tool.get_HelpFile(help.out()));
  if (!help.IsEmpty()) check(tool.put_HelpFile(packHelp(run, help.c_str())));
}

// By what kind of tool it is.
void packWork(PackageRun& run, const ComPtr<IGPTool>& tool) {
  const auto model = query<IGPModelTool>(tool);
  // Has to come before packParameters(), which gives scratch places to the parameters that are
  // listed here.
  if (model) run.inHand.outputPlaces = outputPlaces(*model);
  packParameters(run, *tool);
  if (model) packModel(run, *model);
  if (const auto script = query<IGPScriptTool>(tool)) packScriptOf(run, *script);
  if (const auto task = query<IGPTask>(tool)) packTask(run, *task);
  // Such a tool is none of the three kinds above, and its layer files are kept by the tool itself,
  // so packParameters() does not reach them all.
  if (isInstalledOne(*tool))
    changeSymbologyOf(*tool, [&](const String& file) { return packSymbology(run, file); });
}

}  // namespace

// Goes from the cheapest answer to the dearest: a tool that stays, one in a folder that the
// package holds, one that came with its folder, one packed before, and only then a new copy.
ComPtr<IGPTool> packTool(PackageRun& run, const ComPtr<IGPTool>& tool) {
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> copy;
  BString name;
  check(tool->get_Toolbox(toolbox.out()));
  const String path = pathOf(toolbox.get());
  if (path.IsEmpty()) return toolThatStays(run, tool, toolbox);
  if (run.folders.hold(path)) return tool;
  check(tool->get_Name(name.out()));
  if (const auto came = toolboxThatCame(run, path); came && came->OpenTool(name, copy.out()) == S_OK && copy)
    return copy;
  for (const auto& known : run.tools.packedTools)
    if (isSameObject(known.source, tool)) return known.copy;
  RunningTracker::goOn();
  const WithinToolbox here(run, path);
  const auto target = packagedToolbox(run, toolbox);
  // A Python toolbox is copied with all its tools, so the tool is there already and nothing is
  // left to pack here.
  if (target->OpenTool(name, copy.out()) == S_OK && copy) return copy;

  check(query<IGPToolCopy>(tool)->CopyTo(target.get(), copy.out()));
  // Entered before its contents are packed, because tools may run each other. If A runs B and B
  // runs A, packing A leads to B, and B's question for A ends in the loop above with the copy
  // begun here.
  run.tools.packedTools.push_back({tool, copy});
  packTexts(run, *copy);
  packWork(run, copy);
  // Stands only around Store(), which comes last so that it writes what packTexts() and packWork()
  // have changed.
  const TravellingFolder package(run.folders.package());
  check(copy->Store());
  return copy;
}

}  // namespace qiro::consolidation
