#include "src/consolidation/scripts/opennames.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/scripts/scripttexts.h"

namespace qiro::consolidation {
namespace {

// "." and the folders in a workspace are no data that somebody names.
bool holdsData(const Session& session, const String& workspace, const String& name) {
  ScriptPlaces places;
  places.workspace = workspace;
  const String found = dataPath(session, places, name);
  const bool isPlainFolder = isFolder(found.view()) && GPCatalogPath(found).GetDatabase().IsEmpty();
  return !found.IsEmpty() && !isPlainFolder && canonicalPath(found.view()) != canonicalPath(workspace.view());
}

bool namesData(const Session& session, IScriptFinding& finding) {
  ComPtr<IGPDataType> type;
  VARIANT_BOOL isData = VARIANT_FALSE;
  check(finding.get_DataType(type.out()));
  if (type) check(session.utilities->IsDatasetType(type.get(), &isData));
  return isData;
}

}  // namespace

OpenNames::OpenNames(const Session& session, IArray* findings) {
  read(session, findings);
  for (const Script& script : scripts_) {
    for (const std::wstring& name : script.openNames) open(session, name, nullptr);
    if (scripts_.size() > 1)
      for (const std::wstring& name : script.names) open(session, name, &script);
  }
  const bool readsAnything = std::ranges::any_of(scripts_, &Script::readsAnything);
  for (const Script& script : scripts_)
    for (const String& workspace : script.workspaces)
      if (readsAnything) workspaces_.insert(workspace.str());
}

void OpenNames::read(const Session& session, IArray* findings) {
  Script script;
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    BString text, workspace;
    std::int32_t length = 0, flags = 0;
    check(finding->get_Text(text.out()));
    check(finding->get_Workspace(workspace.out()));
    check(finding->get_Length(&length));
    check(finding->get_Flags(&flags));
    const String said(text.c_str());
    if (flags & qiroScriptFindingOutput && flags & (qiroScriptFindingOpen | qiroScriptFindingTool))
      areMade_ = true;
    if (flags & qiroScriptFindingOpen) {
      readName(session, *finding, script);
    } else if (flags & qiroScriptFindingWorkspace) {
      script.workspaces.push_back(textMeant(said, session.tools.toolboxFolder));
    } else if (flags & qiroScriptFindingImport) {
      ComPtr<IArray> more;
      if (!said.EndsWithNoCase(L".py") || !modules_.insert(canonicalPath(text.view())).second) continue;
      check(create<IScriptParser>(CLSID_ScriptParser)
                ->Parse(said, said, VARIANT_FALSE, session.tracker.get(), more.out()));
      read(session, more.get());
    } else if (length == -1 && !(flags & qiroScriptFindingOutput) && FileSystemPath(said).IsRelative()) {
      (workspace.IsEmpty() ? script.openNames : script.names).insert(said.str());
    }
  }
  scripts_.push_back(std::move(script));
}

// What a script makes before it reads it is its own.
void OpenNames::readName(const Session& session, IScriptFinding& finding, Script& script) {
  BString workspace, expression;
  std::int32_t flags = 0;
  check(finding.get_Workspace(workspace.out()));
  check(finding.get_OldVariable(expression.out()));
  check(finding.get_Flags(&flags));
  if (flags & qiroScriptFindingInTool && !namesData(session, finding)) return;
  const auto [known, isNew] = madeByScript_.emplace(expression.view(), flags & qiroScriptFindingOutput);
  if (known->second) return;
  if (workspace.IsEmpty())
    script.readsAnything = true;
  else
    workspaces_.insert(textMeant(workspace.c_str(), session.tools.toolboxFolder).str());
}

// `settled`: the script that says which of its own workspaces it means; those of others may be in effect
// then.
void OpenNames::open(const Session& session, const std::wstring& name, const Script* settled) {
  std::set<std::wstring> having;
  bool isOpen = false;
  for (const Script& script : scripts_) {
    for (const String& workspace : script.workspaces) {
      if (!holdsData(session, workspace, name)) continue;
      having.insert(workspace.str());
      isOpen |= &script != settled;
    }
  }
  if (!isOpen) return;
  names_.insert(name);
  workspaces_.merge(having);
}

}  // namespace qiro::consolidation
