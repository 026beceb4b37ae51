#include "src/consolidation/toolboxes/swizzledscripts.h"

#include <algorithm>
#include <functional>
#include <map>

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
namespace {

// Behind the quotes of an f-string that stands at a place; the place itself where there is none, or a raw
// one.
std::size_t beginningOfTemplate(const std::wstring& text, std::size_t at) {
  if (at + 2 >= text.size() || (text[at] != L'f' && text[at] != L'F')) return at;
  const wchar_t quote = text[at + 1];
  if (quote != L'\'' && quote != L'"') return at;
  const bool isLong = text[at + 2] == quote && text.size() > at + 3 && text[at + 3] == quote;
  return at + (isLong ? 4 : 2);
}

std::wstring inTemplate(const std::wstring& path, wchar_t quote) {
  std::wstring written;
  for (const wchar_t c : path) {
    if (c == quote || c == L'\\') written += L'\\';
    if (c == L'{' || c == L'}') written += c;
    written += c;
  }
  return written;
}

}  // namespace

SwizzledScripts::SwizzledScripts(Session& session, OnToolbox onToolbox)
    : session_(session),
      onToolbox_(std::move(onToolbox)),
      parser_(create<IScriptParser>(CLSID_ScriptParser)) {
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

void SwizzledScripts::changeFindings(const String& path, IArray& findings) {
  for (const auto& finding : elementsOf<IScriptFinding>(&findings))
    change(*finding, FileSystemPath(path).GetPath());
}

void SwizzledScripts::changeImport(const String& path, const String& copy) {
  if (copies_.empty()) return changeFile(path);
  if (canonicalPath(copy.view()) != canonicalPath(path.view())) copyFile(path, copy);
}

String SwizzledScripts::changedText(const String& path, const String& script) {
  ComPtr<IArray> findings;
  BString text;
  bool isChanged = false, hasBeginnings = false;
  check(parser_->Parse(path, script, VARIANT_FALSE, session_.tracker.get(), findings.out()));
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    std::int32_t flags = 0;
    check(finding->get_Flags(&flags));
    if (flags & qiroScriptFindingBegins) hasBeginnings = true;
    if (change(*finding, FileSystemPath(path).GetPath())) isChanged = true;
  }
  if (!isChanged && !hasBeginnings) return {};
  check(parser_->RebuildText(script, findings.get(), text.out()));
  const String changed = hasBeginnings ? withServersBeginnings(path, text.c_str()) : String(text.c_str());
  return isChanged || changed != text.c_str() ? changed : String();
}

// "f'/data/{name}'" is no finding: only a run can tell it. That it begins with "/data/" is one.
String SwizzledScripts::withServersBeginnings(const String& path, const String& script) {
  ComPtr<IArray> findings;
  std::wstring text = script.str();
  std::map<std::size_t, std::pair<std::wstring, std::wstring>, std::greater<>> changes;  // the last one first
  check(parser_->Parse(path, script, VARIANT_FALSE, session_.tracker.get(), findings.out()));
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    std::int32_t flags = 0, line = 0, column = 0;
    BString own;
    check(finding->get_Flags(&flags));
    if (!(flags & qiroScriptFindingBegins)) continue;
    check(finding->get_Text(own.out()));
    const String servers = swizzledText(session_, own.c_str());
    if (servers == own.c_str()) continue;
    check(finding->get_Line(&line));
    check(finding->get_Column(&column));
    std::size_t at = 0;
    for (std::int32_t i = 1; i < line; ++i) at = text.find(L'\n', at) + 1;
    at = std::min(at + static_cast<std::size_t>(column), text.size());
    if (const std::size_t begin = beginningOfTemplate(text, at);
        text.compare(begin, own.view().size(), own.view()) == 0)
      changes[begin] = std::pair(std::wstring(own.view()), inTemplate(servers.str(), text[begin - 1]));
    else
      warn(String::formatted(L"'%s' still names '%s' in line %d, which the server has elsewhere.", path,
                             own.c_str(), line));
  }
  for (const auto& [at, change] : changes) text.replace(at, change.first.size(), change.second);
  return text;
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
  if (flags & (qiroScriptFindingTool | qiroScriptFindingBegins) || length == -1) return false;
  const String text = textMeant(own.c_str(), session_.stores.toolboxFolder);
  if (onToolbox_ && (flags & qiroScriptFindingToolbox)) {
    const String toolbox = FileSystemPath(text).IsRelative() ? folder + L"/" + text : text;
    if (FileExists(toolbox.view())) onToolbox_(toolbox);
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
