/*
 * Sorts the names and workspaces that a script and its modules use into those that must stay open
 * and those that can be settled. `read` gathers one `Script` for each file, going into imports as
 * it meets them, and notes at once what is already certain. The constructor then compares the
 * names of each script with the workspaces of all of them, which is possible only when all have
 * been read. Last it places the words, which depends on the workspaces found open by then.
 */
#include "src/consolidation/scripts/opennames.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/scripts/scripttexts.h"

namespace qiro::consolidation {
namespace {

// A finding without a data type counts as no data.
bool namesData(const Session& session, IScriptFinding& finding) {
  ComPtr<IGPDataType> type;
  VARIANT_BOOL isData = VARIANT_FALSE;
  check(finding.get_DataType(type.out()));
  if (type) check(session.utilities->IsDatasetType(type.get(), &isData));
  return isData;
}

}  // namespace

OpenNames::OpenNames(Session& session, IArray* findings) : session_(session) {
  read(findings);
  for (const Script& script : scripts_) {
    // No script is passed as settled, so any workspace that has such data is enough to open the
    // name.
    for (const std::wstring& name : script.openNames) open(name, nullptr);
    // Others may import a module too, and set workspaces of their own.
    const bool isModule = &script != &scripts_.back();
    // In a lone script a name with a known workspace is settled. With modules, a name of the
    // running script opens only if a workspace set by another script has such data too, while a
    // name of a module opens with any.
    if (scripts_.size() > 1)
      for (const std::wstring& name : script.names) open(name, isModule ? nullptr : &script);
  }
  // One read by an unknown name, in whichever script, brings along the workspaces of all scripts,
  // as it cannot be told which of them is set at that moment.
  const bool readsAnything = std::ranges::any_of(scripts_, &Script::readsAnything);
  for (const Script& script : scripts_)
    for (const String& workspace : script.workspaces)
      if (readsAnything) workspaces_.insert(workspace.str());
  // This has to come last: `keep` asks `workspaces_`, which the loops above still fill.
  for (const Script& script : scripts_) keep(script, &script != &scripts_.back());
}

bool OpenNames::areOpen(const std::set<std::wstring>& texts) const {
  return std::ranges::any_of(texts, [&](const String text) { return has(text) || areIn(text); });
}

void OpenNames::read(IArray* findings) {
  // Being read or used in a tool keeps a text from being a word, unless the script also says it.
  // So a finding with the in-tool flag alone is left out below, and one with the in-tool and said
  // flags is taken, as `kData` is then removed from the mask.
  constexpr auto kData = qiroScriptFindingInTool | qiroScriptFindingRead;
  constexpr auto kNoWords =
      kData | qiroScriptFindingPiece | qiroScriptFindingScratch | qiroScriptFindingToolbox;
  Script script;
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    BString text, set;
    std::int32_t length = 0, flags = 0;
    check(finding->get_Text(text.out()));
    check(finding->get_Workspace(set.out()));
    check(finding->get_Length(&length));
    check(finding->get_Flags(&flags));
    const String said(text.c_str());
    if (flags & qiroScriptFindingOutput && flags & (qiroScriptFindingOpen | qiroScriptFindingTool))
      areMade_ = true;
    // The answer is not needed here. The call notes whether the expression is first made or first
    // read, and `isMade` and later findings go by that.
    if (flags & qiroScriptFindingBegins) {
      isRead(*finding);
    } else if (flags & qiroScriptFindingOpen) {
      readName(*finding, script);
    } else if (flags & qiroScriptFindingWorkspace) {
      const String workspace = textMeant(said, session_.tools.toolboxFolder);
      script.workspaces.push_back(workspace);
      if (flags & qiroScriptFindingListed) workspaces_.insert(workspace.str());
    } else if (flags & qiroScriptFindingImport) {
      ComPtr<IArray> more;
      // The module is noted before it is read, so modules that import each other do not lead to
      // endless calls, and one imported twice is read once.
      if (!said.EndsWithNoCase(L".py") || !modules_.insert(canonicalPath(text.view())).second) continue;
      check(create<IScriptParser>(CLSID_ScriptParser)
                ->Parse(said, said, VARIANT_FALSE, session_.tracker.get(), more.out()));
      read(more.get());
    } else if (flags & qiroScriptFindingTool || !FileSystemPath(said).IsRelative()) {
      continue;
    } else if (length == -1) {
      // An output that a tool makes under a said name keeps that name if it is data and does not
      // stay outside. Other outputs are dropped here; what remains is sorted by whether its
      // workspace is known.
      constexpr auto kSaidOutput = qiroScriptFindingOutput | qiroScriptFindingInTool | qiroScriptFindingSaid;
      const bool isWord = (flags & kSaidOutput) == kSaidOutput && !set.IsEmpty() && !staysOutside(said);
      if (isWord && namesData(session_, *finding))
        names_.insert(said.str()), areMade_ = true;
      else if (!(flags & qiroScriptFindingOutput))
        (set.IsEmpty() ? script.openNames : script.names).insert(said.str());
    } else if (!set.IsEmpty() && !(flags & (flags & qiroScriptFindingSaid ? kNoWords & ~kData : kNoWords)) &&
               !(flags & qiroScriptFindingOutput)) {
      script.words[textMeant(set.c_str(), session_.tools.toolboxFolder).str()].insert(said.str());
    }
  }
  // Added only after its imports, so if the script imports a and a imports b, the order is b, a,
  // script. The constructor relies on this when it takes the last one for the script that runs.
  scripts_.push_back(std::move(script));
}

// What a script makes before it reads it is its own.
bool OpenNames::isRead(IScriptFinding& finding) {
  BString expression;
  std::int32_t flags = 0;
  check(finding.get_OldVariable(expression.out()));
  check(finding.get_Flags(&flags));
  if (flags & qiroScriptFindingInTool && !namesData(session_, finding)) return false;
  // `emplace` leaves an entry that is there as it is, so the first finding of an expression
  // decides. Made first and read later answers false both times; read first and made later answers
  // true both times.
  return !madeByScript_.emplace(expression.view(), flags & qiroScriptFindingOutput).first->second;
}

void OpenNames::readName(IScriptFinding& finding, Script& script) {
  BString workspace;
  check(finding.get_Workspace(workspace.out()));
  if (!isRead(finding)) return;
  if (workspace.IsEmpty())
    script.readsAnything = true;
  else
    workspaces_.insert(textMeant(workspace.c_str(), session_.tools.toolboxFolder).str());
}

// `settled`: the script that says which of its own workspaces it means; those of others may be in effect
// then.
void OpenNames::open(const std::wstring& name, const Script* settled) {
  // Say the running script sets A and a module sets B. A name of the running script that only A
  // has stays settled; if B has it too, it opens and both A and B come along whole, as either may
  // be meant.
  std::set<std::wstring> having;
  bool isOpen = false;
  for (const Script& script : scripts_) {
    for (const String& workspace : script.workspaces) {
      if (!holdsData(workspace, name)) continue;
      having.insert(workspace.str());
      isOpen |= &script != settled;
    }
  }
  if (!isOpen) return;
  names_.insert(name);
  workspaces_.merge(having);
}

// In a workspace that comes along whole they are found anyway; so do those of modules.
void OpenNames::keep(const Script& script, bool isModule) {
  // Words without data in their workspace are dropped. `words_[workspace]` is reached only when it
  // is chosen, so no empty entries arise for workspaces that are open.
  for (const auto& [workspace, words] : script.words)
    for (const std::wstring& word : words)
      if (holdsData(workspace, word))
        (isModule || workspaces_.contains(workspace) ? names_ : words_[workspace]).insert(word);
}

// The folders in a workspace are no data that somebody names.
bool OpenNames::holdsData(const String& workspace, const String& name) const {
  // A folder counts only if its catalog path has a database in it, so a plain subfolder that
  // happens to bear the name opens nothing.
  ScriptPlaces places;
  places.workspace = workspace;
  places.found = &session_.tools.found;
  const String found = dataPath(session_, places, name);
  return !found.IsEmpty() && (!isFolder(found.view()) || !GPCatalogPath(found).GetDatabase().IsEmpty());
}

}  // namespace qiro::consolidation
