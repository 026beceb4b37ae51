/*
 * Finds the root by starting from the toolbox's own folder and moving outwards whenever the needs
 * of a script reach further up. Each script of the toolbox is looked at in turn, and toolboxes
 * that it opens are gone through the same way, all sharing one root. On the way the needs found
 * are also recorded in the run, so the search does more than answer a folder.
 */
#include "src/consolidation/scripts/packageroot.h"

#include <set>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/scripts/scriptneeds.h"

namespace qiro::consolidation {
namespace {

// Toolboxes that scripts open come along with them, and their scripts go by their own places, too.
class RootSearch {
 public:
  explicit RootSearch(PackageRun& run) : run_(run) {}

  String of(IGPToolbox& toolbox) {
    BString file;
    check(toolbox.get_PathName(file.out()));
    // Set before the search, as `widen` compares each script's root with it.
    root_ = FileSystemPath(file.c_str()).GetPath();
    return goThrough(toolbox), root_;
  }

 private:
  void goThrough(IGPToolbox& toolbox) {
    BString file;
    ComPtr<IEnumGPTool> tools;
    check(toolbox.get_PathName(file.out()));
    // Noted before its scripts are looked at, so toolboxes that open each other do not go round
    // for ever.
    if (!seen_.insert(std::wstring(file.view())).second) return;
    const String home = FileSystemPath(file.c_str()).GetPath();
    // Here the toolbox file is itself the script, so there are no tools to go through.
    if (query<IScriptFileToolbox>(&toolbox)) return widen(home, file.c_str(), nullptr);
    check(toolbox.get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) {
      BString name, script, text;
      const auto scripted = query<IGPScriptTool>(tool);
      const auto kept = query<IGPScriptText>(tool);
      if (!scripted) continue;
      check(tool->get_Name(name.out()));
      check(scripted->get_FileName(script.out()));
      if (kept) check(kept->get_Text(text.out()));
      if (!script.IsEmpty()) widen(home, script.c_str(), nullptr);
      // A kept script has no file, so its text is handed over together with a place in the
      // toolbox's folder, from which relative paths can be seen.
      if (!text.IsEmpty()) widen(home, placeOfKeptScript(home, name.c_str()), text);
    }
  }
  void widen(const String& home, const String& script, const wchar_t* text) {
    const auto needs = needsOf(run_, home, script, text);
    if (!needs->writers.empty())
      for (const auto& said : needs->paths) run_.tools.made.add(said.path, said.path);
    for (const auto& said : needs->paths) recordNeedsOfFile(run_, said.path);
    // One script with this word sets it for the whole run; nothing here takes it back.
    if (needs->words.contains(L"fid")) run_.maps.needs.allIds = true;
    // The root only moves outwards. From C:\a\b\c a script that needs C:\a moves it to C:\a, and a
    // later one that needs C:\a\b leaves it there.
    if (isWrittenIn(root_.view(), needs->root.view())) root_ = needs->root;
    for (const String& path : needs->toolboxes) {
      ComPtr<IUnknown> opened;
      const KeptError quiet;  // who packs it tells what does not open
      if (SUCCEEDED(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out())))
        goThrough(*query<IGPToolbox>(opened));
    }
  }

  PackageRun& run_;
  String root_;
  std::set<std::wstring> seen_;  // toolboxes
};

}  // namespace

String placeOfKeptScript(const String& toolboxFolder, const String& tool) {
  return toolboxFolder + L"/" + tool;
}

String rootOf(PackageRun& run, IGPToolbox& toolbox) { return RootSearch(run).of(toolbox); }

}  // namespace qiro::consolidation
