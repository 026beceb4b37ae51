/*
 * Reads what the script parser has found and lists the data, toolboxes and imports that a script
 * names. findingsOfScript or findingsOfTool gets the findings; Walk then goes through them in
 * their order, follows imports, and keeps track of the workspace and scratch place that hold at
 * each point. The visitor given to it picks the findings that matter and lets pathsIn turn their
 * texts into paths. The order counts, since a workspace set in one line changes what later texts
 * mean.
 */
#include "src/consolidation/scripts/scriptlisting.h"

#include <functional>
#include <map>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/gp/scripting.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/typetests.h"
#include "qiro/utilities/toolboxfiles.h"

namespace qiro::consolidation {
namespace {

// What a finding says, read once.
struct Said {
  // The strings are copied out of their BString holders at the end, so they outlive the finding. A
  // property that cannot be read throws.
  explicit Said(IScriptFinding& finding) {
    BString own, file, set;
    check(finding.get_Text(own.out()));
    check(finding.get_Workspace(set.out()));
    check(finding.get_SourceScript(file.out()));
    check(finding.get_Length(&length));
    check(finding.get_Line(&line));
    check(finding.get_Flags(&flags));
    check(finding.get_DataType(type.out()));
    text = own.c_str(), script = file.c_str(), workspace = set.c_str();
  }
  bool is(std::int32_t flag) const { return flags & flag; }

  String text, script, workspace;
  std::int32_t length = 0, line = 0, flags = 0;
  ComPtr<IGPDataType> type;
};

// A script that does not parse is left out.
ComPtr<IArray> parse(const String& name, const String& source, ITrackCancel* cancel) {
  // Null without findings, and the error information from before is kept. Only a cancelled run is
  // thrown on, so that it does not look like a script that does not parse.
  const KeptError quiet;
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  ComPtr<IArray> findings;
  const HRESULT hr = parser ? parser->Parse(name, source, VARIANT_FALSE, cancel, findings.out()) : E_FAIL;
  if (hr == E_ABORT) throw hr;
  return findings;
}

// Goes through a script, and through those that it imports where they are imported.
class Walk {
 public:
  using Visit = std::function<void(const Said& said, const ScriptPlaces& places)>;
  // The folder stays the same for the whole walk, also inside imported scripts; workspace and
  // scratch place change on the way.
  Walk(String folder, ITrackCancel* cancel, Visit visit) : cancel_(cancel), visit_(std::move(visit)) {
    places_.folder = std::move(folder);
  }

  void through(IArray* findings) {
    for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
      if (!finding) continue;
      const Said said(*finding);
      if (said.is(qiroScriptFindingImport)) {
        // Put into the set before it is parsed, so that scripts which import each other do not
        // lead in circles, and one that is imported twice is visited once.
        const bool isNew = imported_.insert(canonicalPath(said.text.view())).second;
        // The imported script uses the same places_. A workspace that it sets still holds when the
        // walk returns to the script that imports it, as it does when Python runs them.
        if (isNew && said.text.EndsWithNoCase(L".py")) through(parse(said.text, said.text, cancel_).get());
        continue;
      }
      if (!said.workspace.IsEmpty()) places_.workspace = said.workspace;  // else the last one that was set
      // Set before the visitor is called, so the visitor already sees the new workspace with the
      // finding that sets it.
      if (said.is(qiroScriptFindingWorkspace)) places_.workspace = said.text;
      if (said.is(qiroScriptFindingScratch)) places_.scratch = said.text;
      visit_(said, places_);
    }
  }

 private:
  ITrackCancel* const cancel_;
  const Visit visit_;
  ScriptPlaces places_;
  std::set<std::wstring> imported_;
};

// Leaves out findings that set a place or name a tool or toolbox, and texts for expressions and
// fields, which name no data. `inToolCalls` chooses one side: either what stands in tool calls or
// what stands elsewhere, not both.
bool namesData(const Said& said, bool inToolCalls) {
  constexpr auto kOthers = qiroScriptFindingWorkspace | qiroScriptFindingScratch | qiroScriptFindingTool |
                           qiroScriptFindingToolbox | qiroScriptFindingBegins;
  return !said.is(kOthers) && said.is(qiroScriptFindingInTool) == inToolCalls &&
         !GeoprocessingUtil::IsExpressionDataType(said.type.get()) &&
         !GeoprocessingUtil::IsFieldDataType(said.type.get());
}

ScriptText textOf(const Said& said) {
  return {.text = said.text, .isOutput = said.is(qiroScriptFindingOutput), .type = said.type};
}

// The first way to write a path stays.
class UniquePaths {
 public:
  // Returns the index of the path in paths(). Paths of existing files are compared in canonical
  // form, others with their slashes made equal, so "town\lots" and "town/lots" share an index even
  // if neither exists.
  int add(const String& path) {
    String same = path;
    same.Replace(L'\\', L'/');
    const std::wstring key = FileExists(path.view()) ? canonicalPath(path.view()) : same.str();
    // The count before adding is the index that a new path gets. For a known one emplace changes
    // nothing and gives the old index.
    const auto [place, isNew] = places_.emplace(key, paths_.GetCount());
    if (isNew) paths_.Add(path);
    return place->second;
  }
  const StringArray& paths() const { return paths_; }

 private:
  std::map<std::wstring, int> places_;
  StringArray paths_;
};

}  // namespace

// Null for a tool that is no script tool. When parsing fails, what the parser had handed over by
// then is returned, but a cancelled run throws.
ComPtr<IArray> findingsOfScript(IGPTool* tool, ITrackCancel* cancel) {
  const auto script = query<IGPScriptTool>(tool);
  const KeptError quiet;
  ComPtr<IArray> findings;
  BString folder;
  if (script && script->ParseScript(nullptr, VARIANT_FALSE, cancel, findings.out(), folder.out()) == E_ABORT)
    throw E_ABORT;
  return findings;
}

// The findings of the validation script are added to the array of the script itself, behind its
// own. Walk therefore begins them with the workspace that the main script has set last, unless
// they bring their own.
ComPtr<IArray> findingsOfTool(IGPTool* tool, ITrackCancel* cancel) {
  const auto findings = findingsOfScript(tool, cancel);
  const auto script = query<IGPScriptTool>(tool);
  BString file, validation;
  if (script) script->get_FileName(file.out()), script->get_ValidationScript(validation.out());
  const auto more = validation.IsEmpty() ? nullptr : parse(file.c_str(), validation.c_str(), cancel);
  if (!findings) return more;
  for (const auto& finding : elementsOf<IUnknown>(more)) check(findings->Add(finding.get()));
  return findings;
}

// Takes the findings of length -1, which recordTexts leaves out. `outputs` holds indices into
// `paths`: a path that is read in one place and written in another has one index and counts as an
// output.
ListedTexts listTexts(const PackageRun& run, const String& scriptFolder, IArray* findings, bool inToolCalls,
                      ITrackCancel* cancel) {
  UniquePaths paths;
  ListedTexts listed;
  Walk(scriptFolder, cancel, [&](const Said& said, const ScriptPlaces& places) {
    if (said.length != -1 || !namesData(said, inToolCalls)) return;
    for (const String& path : pathsIn(run, places, textOf(said))) {
      const int place = paths.add(path);
      if (said.is(qiroScriptFindingOutput)) listed.outputs.Set(place);
    }
  }).through(findings);
  listed.paths = paths.paths();
  return listed;
}

void recordTexts(const PackageRun& run, IGPTool* tool, const String& scriptFolder, IArray* findings,
                 bool inToolCalls, IArray* records, ITrackCancel* cancel) {
  Walk(scriptFolder, cancel, [&](const Said& said, const ScriptPlaces& places) {
    if (said.length == -1 || !namesData(said, inToolCalls)) return;  // each place once
    for (const String& path : pathsIn(run, places, textOf(said))) {
      const auto record = create<IPropertySet>(CLSID_PropertySet);
      // The tool and the script are left out of the record where they are not known; line and path
      // are in each record.
      if (tool) check(record->SetProperty(L"SOURCE_TOOL", Variant(tool)));
      if (!said.script.IsEmpty()) check(record->SetProperty(L"SOURCE_SCRIPT", Variant(said.script)));
      check(record->SetProperty(L"SOURCE_LINENO", Variant(said.line)));
      check(record->SetProperty(L"DATA_VALUE", Variant(path)));
      check(records->Add(record.get()));
    }
  }).through(findings);
}

// Gives the imports in the array itself. It does not go into the imported scripts, as Walk does,
// and keeps repeated ones.
StringArray listImports(IArray* findings) {
  StringArray scripts;
  for (const auto& finding : elementsOf<IScriptFinding>(findings))
    if (const Said said(*finding); said.is(qiroScriptFindingImport)) scripts.Add(said.text);
  return scripts;
}

// Includes toolboxes that imported scripts name. Their texts go to pathsIn without a type and not
// as outputs.
StringArray listToolboxes(const PackageRun& run, const String& scriptFolder, IArray* findings,
                          ITrackCancel* cancel) {
  UniquePaths paths;
  Walk(scriptFolder, cancel, [&](const Said& said, const ScriptPlaces& places) {
    if (!said.is(qiroScriptFindingToolbox)) return;
    for (const String& path : pathsIn(run, places, {.text = said.text})) paths.add(path);
  }).through(findings);
  return paths.paths();
}

// The path of a tool may be a folder already, which is then returned as it is; from a file its
// folder is taken.
String scriptFolderOf(IGPTool* tool) {
  BString path;
  GeoprocessingUtil::GetScriptToolPath(tool, path.out());
  return isFolder(path.view()) ? String(path.c_str()) : FileSystemPath(path.c_str()).GetPath();
}

}  // namespace qiro::consolidation
