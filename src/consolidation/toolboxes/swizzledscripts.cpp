/*
 * Rewrites the paths to registered data that Python scripts name into those of the server. Files,
 * copies and kept texts go through read, where the carrier tells the scripts of a program and the
 * paths said in each; changeOne then rewrites one file and swizzled one text. While reading,
 * toolboxes that the program opens are handed to the callback and files that it names are looked
 * at, before any of its scripts is written. seen_ serves all these ways in, so that a file is
 * handled once in the life of the object. changeFindings works on what a parser has found already,
 * and needs the carrier only for imported files.
 */
#include "src/consolidation/toolboxes/swizzledscripts.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/scripts/movedscript.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/swizzle.h"
#include "src/server/registeredstores.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
SwizzledScripts::SwizzledScripts(PackageRun& run, OnToolbox onToolbox)
    : run_(run),
      onToolbox_(std::move(onToolbox)),
      parser_(create<IScriptParser>(CLSID_ScriptParser)),
      carrier_(create<IScriptCarrier>(CLSID_ScriptCarrier)) {
  // Fails at once, so that the other methods can use both pointers without asking.
  if (!parser_ || !carrier_) throw E_FAIL;
}

void SwizzledScripts::changeFile(const String& path) {
  // Only asks; changeOne enters the file. Were it entered here, changeOne would pass over this
  // very script.
  if (seen_.contains(canonicalPath(path.view()))) return;
  const auto program = read(path, nullptr);
  for (const String& script : program.scripts) changeOne(program, script, script);
}

void SwizzledScripts::copyFile(const String& path, const String& copy) {
  const String from = FileSystemPath(path).GetPath(), to = FileSystemPath(copy).GetPath();
  const auto program = read(path, nullptr);
  for (const String& script : program.scripts) {
    // Modules from elsewhere are neither copied nor changed here. The slash keeps "/a/bc/m.py"
    // from counting as a file of "/a/b".
    if (!script.StartsWith((from + L"/").view())) continue;
    // Modules keep their place as seen from the script: with "/a/b" going to "/p/q",
    // "/a/b/sub/m.py" goes to "/p/q/sub/m.py". The script itself may get another name.
    const String target = script == path ? copy : to + script.Mid(from.GetLength());
    copyAsCalled(script, target);
    // Noted before the text is changed, since that can fail: removeCopies then still knows of the
    // copy.
    copies_.push_back(target);
    changeOne(program, script, target);
  }
}

void SwizzledScripts::removeCopies() {
  // The answer is not looked at, so a copy that is gone already does not stop the others from
  // being removed.
  for (const String& copy : copies_) DeleteFileW(copy.view());
}

String SwizzledScripts::changedText(const String& path, const String& script) {
  // The text counts as lying at the toolbox's path. Its modules are changed in their files, but an
  // entry with that path is the text itself, which is only answered: the caller has to store it.
  const auto program = read(path, script.c_str());
  for (const String& module : program.scripts)
    if (module != path) changeOne(program, module, module);
  const String changed = swizzled(program, path, script);
  return changed == script ? String() : changed;
}

// With the modules that it imports, and the toolboxes that it opens.
ScriptNeeds SwizzledScripts::read(const String& path, const wchar_t* text) {
  ComPtr<IJSONObject> program;
  check(carrier_->ReadProgram(path, text, run_.stores.toolboxFolder, VARIANT_TRUE, nullptr, program.out()));
  const ScriptNeeds needs = needsIn(*program);
  for (const auto& unread : needs.unread) {
    const String words = String::formatted(L"'%s' stays as it is, since Python cannot read its line %d (%s).",
                                           unread.script, unread.line, unread.reason);
    // The words are kept for the whole run, so a module that several scripts import is told of
    // once.
    if (run_.tools.told.insert(words.str()).second) warn(words);
  }
  for (const String& toolbox : needs.toolboxes)
    if (onToolbox_) onToolbox_(toolbox);
  for (const String& file : needs.files) swizzleIfDocument(run_, file), tellOfOldPathsIn(file);
  return needs;
}

// Settings and lists stay as they are: nobody knows how their scripts read them.
void SwizzledScripts::tellOfOldPathsIn(const String& file) {
  constexpr std::uintmax_t kLargest = 4 << 20;  // what is larger is data
  std::error_code error;                        // the size is the largest there is then
  std::string text;
  const DataFormat& format = formatOf(file.view());
  const bool isText = format.namesPlaces && format.kind != DataFormatKind::document;
  // A file is entered in seen_ only when it is a text and belongs to the toolbox, but before its
  // size is asked: one that is too large is not tried again. At exactly 4194304 bytes it is still
  // read.
  if (!isText || !isToolboxs(run_, file) || !seen_.insert(canonicalPath(file.view())).second ||
      std::filesystem::file_size(toSystemPath(file.view()), error) > kLargest || !readFile(file.view(), text))
    return;
  for (const auto& item : elementsOf<IDiscoveryDataSpaceItem>(run_.stores.folders)) {
    // A store for which no other path is known counts as unchanged, and gives no warning.
    const String path = storeOf(item.get()).clientPath, servers = swizzledPath(run_, path).value_or(path);
    if (servers != path && text.find(toUtf8(path.view())) != text.npos)
      warn(L"'" + file + L"' still names '" + path + L"', which the server has elsewhere.");
  }
}

void SwizzledScripts::changeOne(const ScriptNeeds& program, const String& script, const String& target) {
  BString text;
  // Asks and enters in one step. What comes a second time, as a module of another script, is left
  // as the first time made it.
  if (!seen_.insert(canonicalPath(script.view())).second) return;
  check(parser_->GetText(script, text.out()));
  const String changed = swizzled(program, script, text.c_str());
  // Without a change nothing is written, and the file stays untouched.
  if (changed == text.c_str()) return;
  // Only a script changed where it stands can belong to others. A copy has a target of its own and
  // may be written wherever its source lies.
  if (script == target && !isToolboxs(run_, script))
    return warn(L"'" + script + L"' lies outside of the toolbox's folder: it still names its own data.");
  check(query<IScriptWriter>(parser_)->WriteText(target, changed, script));
}

String SwizzledScripts::swizzled(const ScriptNeeds& program, const String& script, const String& text) {
  std::map<std::wstring, String> places;
  for (const auto& said : program.paths) {
    // The program's paths come from all of its scripts, and only those said in this one count
    // here. Paths that stay the same are left out, so an empty map means that the text can go back
    // as it is.
    const String servers = said.script == script ? swizzledText(run_, said.path) : said.path;
    if (servers != said.path) places[said.path.str()] = servers;
  }
  if (places.empty()) return text;
  const MovedScript moved = movedScript(*carrier_, text, places, run_.stores.toolboxFolder);
  for (const auto& [path, line] : moved.stays)
    warn(String::formatted(L"'%s' still names '%s' in line %d, which the server has elsewhere.", script, path,
                           line));
  return moved.text;
}

// --- For who writes the script himself ---------------------------------------------------------------------

void SwizzledScripts::changeFindings(IArray& findings) {
  for (const auto& finding : elementsOf<IScriptFinding>(&findings)) {
    std::int32_t flags = 0, length = 0;
    BString own, literal;
    check(finding->get_Flags(&flags));
    check(finding->get_Length(&length));
    check(finding->get_Text(own.out()));
    // An imported file is changed itself, while its finding gets no new value: the import goes on
    // to name the same module.
    if (flags & qiroScriptFindingImport) changeFile(own.c_str());
    if (flags & (qiroScriptFindingImport | qiroScriptFindingTool | qiroScriptFindingBegins) || length == -1)
      continue;
    const String text = textMeant(own.c_str(), run_.stores.toolboxFolder);
    const String servers = swizzledText(run_, text);
    if (servers == text) continue;
    // The finding takes source text, so the path is made a literal of the script's language first.
    check(parser_->MakeLiteral(servers, literal.out()));
    check(finding->put_NewValue(literal));
  }
}

}  // namespace qiro::consolidation
