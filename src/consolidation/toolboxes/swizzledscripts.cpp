#include "src/consolidation/toolboxes/swizzledscripts.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/swizzle.h"
#include "src/utilities/report.h"
#include "src/utilities/valuepaths.h"

namespace qiro::consolidation {
SwizzledScripts::SwizzledScripts(Session& session)
    : session_(session), parser_(create<IScriptParser>(CLSID_ScriptParser)) {
  if (!parser_) throw E_FAIL;
}

void SwizzledScripts::changeFile(const String& path) {
  if (!seen_.insert(canonicalPath(path.view())).second) return;
  if (!isToolboxs(session_, path))
    return warn(L"'" + path + L"' lies outside of the toolbox's folder: it still names its own data.");
  const String text = changedText(path, path);
  if (!text.IsEmpty()) check(query<IScriptWriter>(parser_)->WriteText(path, text, path));
}

void SwizzledScripts::copyFile(const String& path, const String& copy) {
  if (!seen_.insert(canonicalPath(path.view())).second) return;
  if (!CreateDirectories(FileSystemPath(copy).GetPath().view()) || !CopyFileW(path.view(), copy.view(), true))
    throw Failure{lastErrorCode(), L"The script '" + path.str() + L"' cannot be copied to '" + copy.str() +
                                       L"': " + errorText(lastError())};
  copies_.push_back(copy);
  const String text = changedText(path, copy);
  if (!text.IsEmpty()) check(query<IScriptWriter>(parser_)->WriteText(copy, text, path));
}

void SwizzledScripts::removeCopies() {
  for (const String& copy : copies_) DeleteFileW(copy.view());
}

void SwizzledScripts::changeImport(const String& path, const String& copy) {
  if (copies_.empty()) return changeFile(path);
  if (canonicalPath(copy.view()) != canonicalPath(path.view())) copyFile(path, copy);
}

String SwizzledScripts::changedText(const String& path, const String& script) {
  ComPtr<IArray> findings;
  BString text;
  bool isChanged = false;
  check(parser_->Parse(path, script, VARIANT_FALSE, session_.tracker.get(), findings.out()));
  for (const auto& finding : elementsOf<IScriptFinding>(findings))
    if (change(*finding, FileSystemPath(path).GetPath())) isChanged = true;
  if (isChanged) check(parser_->RebuildText(script, findings.get(), text.out()));
  return text.c_str();
}

// Whether the finding has a new value.
bool SwizzledScripts::change(IScriptFinding& finding, const String& folder) {
  std::int32_t flags = 0, length = 0;
  ComPtr<IGPDataType> type;
  BString own, next, literal;
  check(finding.get_Flags(&flags));
  check(finding.get_Length(&length));
  check(finding.get_Text(own.out()));
  check(finding.get_NewValue(next.out()));  // of an import: beside the copy of this script
  check(finding.get_DataType(type.out()));
  if (flags & qiroScriptFindingImport) return changeImport(own.c_str(), next.c_str()), false;
  if (flags & (qiroScriptFindingTool | qiroScriptFindingBegins | qiroScriptFindingOpen) || length == -1)
    return false;
  const String text = textMeant(own.c_str(), session_.stores.toolboxFolder);
  if (flags & qiroScriptFindingToolbox) {
    const String toolbox = FileSystemPath(text).IsRelative() ? folder + L"/" + text : text;
    if (FileExists(toolbox.view())) toolboxes_.push_back(toolbox);
  }
  const String servers = pathsOnServer(text, type.get());
  if (servers == text) return false;
  check(parser_->MakeLiteral(servers, literal.out()));
  check(finding.put_NewValue(literal));
  return true;
}

// Tools take lists, tables and field mappings as one text, where quotes may stand around each.
String SwizzledScripts::pathsOnServer(const String& text, IGPDataType* type) {
  const auto onServer = [&](const String& path) { return swizzledText(session_, path); };
  ComPtr<IGPValue> value;
  if (type) type->CreateValue(text, value.out());
  const bool hasMembers = (text.Find(L';') >= 0 && query<IGPMultiValue>(value)) ||
                          query<IGPValueTable>(value) || query<IGPFieldMapping>(value);
  if (!hasMembers) return onServer(text);
  BString before, after;
  check(value->GetAsText(before.out()));
  changePaths(
      value.get(), [&](const String& path) { return NewPath{onServer(path)}; }, onServer);
  check(value->GetAsText(after.out()));
  return before == after ? text : String(after.c_str());
}

}  // namespace qiro::consolidation
