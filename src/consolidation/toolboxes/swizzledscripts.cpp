#include "src/consolidation/toolboxes/swizzledscripts.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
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
namespace {

bool endsInSlash(const String& text) { return text.EndsWithNoCase(L"/") || text.EndsWithNoCase(L"\\"); }

}  // namespace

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

// Tools take lists and tables of paths as one text.
String SwizzledScripts::pathsOnServer(const String& text, IGPDataType* type) {
  const auto pathOnServer = [&](const String& path) {
    const auto servers = FileSystemPath(path).IsRelative() ? std::nullopt : swizzledPath(session_, path);
    // "/data/" has a name put behind it.
    return !servers ? String() : endsInSlash(path) && !endsInSlash(*servers) ? *servers + L"/" : *servers;
  };
  ComPtr<IGPValue> value;
  if (text.Find(L';') >= 0 && type && type->CreateValue(text, value.out()) == S_OK &&
      (query<IGPMultiValue>(value) || query<IGPValueTable>(value))) {
    BString before, after;
    check(value->GetAsText(before.out()));
    changePaths(value.get(), [&](const String& path) { return NewPath{pathOnServer(path)}; });
    check(value->GetAsText(after.out()));
    return before == after ? text : String(after.c_str());
  }
  if (const int end = text.Find(L';'); end >= 0)
    return pathsOnServer(text.Left(end), nullptr) + L";" + pathsOnServer(text.Mid(end + 1), nullptr);
  const String servers = pathOnServer(text);
  return servers.IsEmpty() ? text : servers;
}

}  // namespace qiro::consolidation
