// The tools of a toolbox that a server will run: they are pointed at the server's own data, where they stand.
#include <set>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/errortext.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/swizzle.h"
#include "src/consolidation/toolboxes/swizzledscripts.h"
#include "src/consolidation/toolboxes/toolsymbology.h"
#include "src/consolidation/toolboxes/toolwalk.h"
#include "src/consolidation/toolcopies.h"
#include "src/utilities/report.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
namespace {

// Goes through the tools of one toolbox and of those that scripts open on the way, and stores each
// tool that it has changed. ToolWalk leads the way through a tool and comes back through the
// overridden methods for tools, values, files and layers. seen_, opened_ and the memory of
// scripts_ hold for the whole walk, so one object has to serve it from start to end.
class SwizzledTools : ToolWalk {
 public:
  // The callback holds `this`, so the object must not be copied or moved: the scripts would go on
  // calling the first one.
  explicit SwizzledTools(PackageRun& run)
      : run_(run), scripts_(run, [this](const String& path) { changeOpened(path); }) {}

  // With the toolboxes that its scripts open.
  void changeToolbox(IGPToolbox& toolbox) {
    ComPtr<IEnumGPTool> tools;
    check(toolbox.get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) meetTool(tool);
  }

 private:
  void changeOpened(const String& path) {
    // Entered before it is opened, so that toolboxes whose scripts open each other come to an end.
    if (!opened_.insert(canonicalPath(path.view())).second) return;
    ComPtr<IUnknown> opened;
    if (FAILED(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out())))
      return warn(L"'" + path + L"' stays as it is, since it cannot be opened. " + takeErrorText());
    if (const auto toolbox = query<IGPToolbox>(opened)) changeToolbox(*toolbox);
  }

  // Tools that run each other come here more than once. Those of the installation have nobody's data.
  void meetTool(const ComPtr<IGPTool>& tool) override {
    ComPtr<IGPToolbox> toolbox;
    BString path;
    // Compared as objects, since one tool can be reached through different interface pointers. It
    // is entered before its own tools are met, so that tools running each other in a circle stop
    // here.
    for (const auto& known : seen_)
      if (isSameObject(known, tool)) return;
    seen_.push_back(tool);
    RunningTracker::goOn();
    check(tool->get_Toolbox(toolbox.out()));
    if (toolbox) check(toolbox->get_PathName(path.out()));
    if (path.IsEmpty()) return;
    // The script file is the toolbox, so changing its text changes all of its tools. The next tool
    // of the same file finds it done in scripts_.
    if (query<IScriptFileToolbox>(toolbox)) return scripts_.changeFile(path.c_str());
    if (!isToolboxs(run_, path.c_str()))
      return warn(L"'" + String(path.c_str()) +
                  L"' lies outside of the toolbox's folder: its tools still name their own data.");
    if (const auto task = query<IGPTask>(tool)) forgetPackage(*task);
    changeTool(*tool);
    if (const auto script = query<IGPScriptTool>(tool)) changeScript(*script, path.c_str());
    if (isInstalledOne(*tool))
      changeSymbologyOf(*tool, [&](const String& file) { return changedFile(file); });
    // Comes last, so that values, scripts and symbology are stored together. The returns above
    // leave the tool unstored.
    check(tool->Store());
  }

  void changeScript(IGPScriptTool& tool, const String& toolbox) {
    BString file, text, validation;
    const auto kept = query<IGPScriptText>(&tool);
    check(tool.get_FileName(file.out()));
    check(tool.get_ValidationScript(validation.out()));
    if (kept) check(kept->get_Text(text.out()));
    if (!file.IsEmpty()) scripts_.changeFile(file.c_str());
    // Both texts are worked out before either is put, so a failure while reading leaves the tool's
    // texts as they were.
    const String newText = text.IsEmpty() ? String() : scripts_.changedText(toolbox, text.c_str());
    const String newValidation =
        validation.IsEmpty() ? String() : scripts_.changedText(toolbox, validation.c_str());
    // Empty means that nothing changes, and must not be put: it would wipe out the script. A new
    // text can only come from an old one, so `kept` is not null here.
    if (!newText.IsEmpty()) check(kept->put_Text(newText));
    if (!newValidation.IsEmpty()) check(tool.put_ValidationScript(newValidation));
  }

  static void forgetPackage(IGPTask& task) {
    check(task.put_IsPackaged(VARIANT_FALSE));
    check(query<IGPTaskText>(&task)->put_Text(L""));
  }

  void changeValue(IGPValue* value) override {
    changePaths(
        value, [&](const String& path) { return NewPath{swizzledPath(run_, path).value_or(L"")}; },
        [&](const String& text) { return swizzledText(run_, text); });
  }
  // A file that the server has nowhere else keeps its path, so the answer can be used without
  // asking.
  String changedFile(const String& file) override { return swizzledPath(run_, file).value_or(file); }
  void changeLayer(ILayer& layer) override { swizzleLayer(run_, layer); }

  PackageRun& run_;
  SwizzledScripts scripts_;
  // Holds references, so that no new tool can get the address of one met before and pass for it.
  std::vector<ComPtr<IGPTool>> seen_;
  std::set<std::wstring> opened_;  // toolboxes
};

}  // namespace

void swizzleTaskToolbox(PackageRun& run, IGPToolbox& toolbox) { SwizzledTools(run).changeToolbox(toolbox); }

}  // namespace qiro::consolidation
