// What others bring into a package that is whole.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/stringarray.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/makepackage.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/takeninhand.h"
#include "src/consolidation/toolboxes/swizzledscripts.h"
#include "src/consolidation/toolboxes/tasks.h"

namespace qiro {

using namespace consolidation;

namespace {

// Also true for what is no import. Those that are known stay away.
bool isNewImport(IScriptFinding& finding, IStringArray* known) {
  // Flags and text are both read before anything is decided, so a finding that can't tell them
  // fails the whole call.
  std::int32_t flags = 0;
  BString script;
  check(finding.get_Flags(&flags));
  check(finding.get_Text(script.out()));
  // Without a list there is nothing to compare with. In either case the list stays as it was.
  if (!known || !(flags & qiroScriptFindingImport)) return true;
  // Both sides are compared in canonical form, so two spellings of one path count as one script.
  for (const String& each : StringArray(known))
    if (canonicalPath(each.view()) == canonicalPath(script.view())) return false;
  // The script joins the caller's list at once, so a second finding of the same script in the same
  // array is already known.
  return check(known->Add(script)), true;
}

}  // namespace

HRESULT ConsolidateProjectClass::ProcessTask(IGPTool* tool) {
  const auto task = query<IGPTask>(tool);
  // S_FALSE tells the caller that the tool is no task and that nothing was packed.
  return task ? addToPackage(*run_, [&] { packDataOf(*run_, *task); }) : S_FALSE;
}

HRESULT ConsolidateProjectClass::SwizzleImportScript(const wchar_t* path, const wchar_t* newPath,
                                                     const wchar_t*, IGPToolbox* toolbox) {
  if (!path || !newPath) return E_POINTER;
  if (run_->stores.swizzling) {
    SwizzledScripts scripts(*run_);
    const HRESULT hr = answer([&] { scripts.copyFile(path, newPath); });
    // The same object has to do both: it made the copies that must not stay behind after a
    // failure.
    if (FAILED(hr)) scripts.removeCopies();
    return hr;
  }
  return addToPackage(*run_, [&] {
    BString home;
    if (toolbox) check(toolbox->get_PathName(home.out()));
    // This object has to live until packModule is done. Without a toolbox, `home` stays unset.
    const WithinToolbox here(*run_, home.c_str());
    packModule(*run_, path, newPath);
  });
}

HRESULT ConsolidateProjectClass::UpdatePythonScriptStrings(IArray* findings, const wchar_t*,
                                                           IGPToolbox* toolbox,
                                                           IStringArray* importedScripts) {
  if (!findings) return S_OK;
  BString home, script;
  const auto others = create<IArray>(CLSID_Array);
  const HRESULT hr = answer([&] {
    if (toolbox) check(toolbox->get_PathName(home.out()));
    for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
      if (script.IsEmpty()) check(finding->get_SourceScript(script.out()));
      // The order of the findings is kept, and the caller's array isn't changed by the filtering.
      if (isNewImport(*finding, importedScripts)) check(others->Add(finding.get()));
    }
    if (script.IsEmpty()) script = home;
    if (run_->stores.swizzling) SwizzledScripts(*run_).changeFindings(*others);
  });
  // While swizzling, the findings have been dealt with by now, so packing is only for the other
  // case.
  if (FAILED(hr) || run_->stores.swizzling) return hr;
  return addToPackage(*run_, [&] {
    const WithinToolbox here(*run_, home.c_str());
    packFindings(*run_, *others);
  });
}

}  // namespace qiro
