#include "src/consolidation/scripts/scriptcopies.h"

#include <filesystem>
#include <optional>
#include <utility>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tooledit.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "qiro/server/securedmetadata.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/newvalues.h"
#include "src/consolidation/scripts/oldplaces.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

void makeFolder(const String& folder) {
  if (!CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
}

// Scripts of one folder stay together: they import each other by their names.
String targetFolder(Session& session, const String& source) {
  String& folder = session.tools.scriptFolders[canonicalPath(source.view())];
  if (folder.IsEmpty()) {
    folder = freeFile(session.folders.release(), L"scripts");
    makeFolder(folder);
  }
  return folder;
}

// A script in a Python package stays in that: it may import what lies above it.
String placeFor(Session& session, const String& path) {
  const FileSystemPath script(path);
  String within = script.GetFile();
  FileSystemPath folder(script.GetPath());
  for (; !folder.IsEmpty() && FileExists((folder + L"/__init__.py").view()); folder = folder.GetPath())
    within = folder.GetFile() + L"/" + within;
  return targetFolder(session, folder) + L"/" + within;
}

// `path` is where the script lies here, `copy` where its copy will, or its text when a toolbox keeps it.
String packedText(Session& session, IScriptParser& parser, const String& path, const String& copy,
                  const OpenNames* importers, ToolState::SaidNames& said) {
  ComPtr<IArray> findings;
  BString text;
  check(parser.Parse(path, copy, VARIANT_FALSE, nullptr, findings.out()));
  std::optional<OpenNames> own;
  if (!importers) own.emplace(session, findings.get());
  const ScriptInPackage script{
      .path = path, .names = importers ? *importers : *own, .isModule = importers != nullptr, .said = said};
  const ScriptFields fields = putNewValues(session, script, *findings);
  check(parser.RebuildText(copy, findings.get(), text.out()));
  fields.warnOfOldNames(path, text.c_str());
  return withoutOldPlaces(session, path, *findings, text.c_str());
}

}  // namespace

void copyScript(Session& session, const String& path, const String& copy, const OpenNames* importers) {
  const FileSystemPath target(copy);
  if (!mayBring(session, path))
    throw Failure{E_ACCESSDENIED, L"The script '" + path.str() +
                                      L"' lies in a private place of this machine. Copy it into "
                                      L"the toolbox's folder if it should go along."};
  makeFolder(target.GetPath());
  const std::wstring source = canonicalPath(path.view());
  const std::wstring place = canonicalPath(target.GetPath().view()) + L"/" + target.GetFile().str();
  std::wstring& known = session.tools.scripts[place];
  ToolState::SaidNames& said = session.tools.saidNames[place];
  if (known == source) {
    if (!importers || !importers->areOpen(said.settled)) return;
    DeleteFileW(copy.view());  // it is written anew, and leaves to the run what these scripts do
  } else if (!known.empty()) {
    throw Failure{E_FAIL, L"'" + path.str() + L"' and '" + known +
                              L"' would have the same place in the package. Give one another name."};
  }
  // In these letters: to look for others would read the folder again for each script.
  if (std::error_code ignored; std::filesystem::exists(toUtf8(copy.view()), ignored))
    throw Failure{HRESULT_FROM_WIN32(80), L"'" + copy.str() + L"' exists already."};
  known = source;
  if (path.EndsWithNoCase(L".py") || path.EndsWithNoCase(L".pyt")) {
    const auto parser = create<IScriptParser>(CLSID_ScriptParser);
    ToolState::SaidNames names{.open = std::exchange(said, {}).open, .settled = {}};
    const String text = packedText(session, *parser, path, copy, importers, names);
    check(query<IScriptWriter>(parser)->WriteText(copy, text, path));
    said = std::move(names);  // only now: scripts may import each other
  } else if (!CopyFileW(path.view(), copy.view(), true)) {
    throw Failure{lastErrorCode(), L"The script '" + path.str() + L"' cannot be copied to '" + copy.str() +
                                       L"': " + errorText(lastError())};
  }
}

String packScript(Session& session, const String& path) {
  const String copy = placeFor(session, path);
  copyScript(session, path, copy, nullptr);
  return copy;
}

// Its tools find data as seen from its folder, as those of other toolboxes do.
String packPythonToolbox(Session& session, const String& path) {
  const FileSystemPath source(path);
  const String copy = freeFile(session.folders.release(), source.GetFile());
  copyScript(session, path, copy, nullptr);
  // What is said of it and of its tools: "Garden.xml", "Garden.Water.xml".
  const String name = source.GetBaseName(), newName = FileSystemPath(copy).GetBaseName();
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(source.GetPath().view()))) {
    const String file = fromUtf8(entry.path().filename().string());
    if (!file.StartsWith((name + L".").view()) || !file.EndsWithNoCase(L".xml")) continue;
    const String target = session.folders.release() + L"/" + newName + file.Mid(name.GetLength());
    const HRESULT hr =
        GPServerUtil::TransformToSecuredMetadata(fromUtf8(entry.path().string()).c_str(), false, target);
    if (FAILED(hr))
      warnOfLoss(L"'" + file + L"'", hr);
    else
      packWhatItShows(session, fromUtf8(entry.path().string()), target);
  }
  return copy;
}

void packModule(Session& session, const String& path, const String& copy) {
  ComPtr<IArray> findings;
  check(create<IScriptParser>(CLSID_ScriptParser)
            ->Parse(path, path, VARIANT_FALSE, session.tracker.get(), findings.out()));
  const OpenNames names(session, findings.get());
  copyScript(session, path, copy, &names);
}

void packFindings(Session& session, const String& path, IArray& findings) {
  const OpenNames names(session, &findings);
  ToolState::SaidNames said;  // nobody imports it
  putNewValues(session, {.path = path, .names = names, .said = said}, findings);
}

void removeScripts(const Session& session) {
  for (const auto& [copy, source] : session.tools.scripts)
    if (!source.empty()) DeleteFileW(copy);
}

void syncScripts(const Session& session) {
  std::vector<std::wstring> copies;
  for (const auto& [copy, source] : session.tools.scripts) copies.push_back(copy);
  if (const std::wstring lost = saveTogether(copies); !lost.empty())
    throw Failure{lastErrorCode(),
                  L"The script '" + lost + L"' cannot be written: " + errorText(lastError())};
}

void packKeptScripts(Session& session, IGPScriptTool& tool) {
  BString name, text, validation;
  const auto script = query<IGPScriptText>(&tool);
  check(query<IGPTool>(&tool)->get_Name(name.out()));
  check(script->get_Text(text.out()));
  check(tool.get_ValidationScript(validation.out()));
  const String place = session.tools.toolboxFolder + L"/" + name.c_str();
  const auto packed = [&](const BString& kept) {
    ToolState::SaidNames said;  // nobody imports it
    return packedText(session, *create<IScriptParser>(CLSID_ScriptParser), place, kept.c_str(), nullptr,
                      said);
  };
  if (!text.IsEmpty()) check(script->put_Text(packed(text)));
  if (!validation.IsEmpty()) check(tool.put_ValidationScript(packed(validation)));
}

}  // namespace qiro::consolidation
