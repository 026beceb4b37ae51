// What callers can ask of a tool's script.
#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/scripts/scriptlisting.h"

namespace qiro {

using namespace consolidation;

// Answers what a tool's script mentions: texts that stand for data, imported scripts and
// toolboxes. Methods that take only a tool look up its findings first; those that take an array
// work on findings the caller already has, so one lookup can serve several questions. Without
// findings the answer is S_FALSE and the list stays null, so callers must tell it from S_OK, which
// SUCCEEDED does not.
HRESULT ConsolidateProjectClass::ParseProjectData(IGPTool* tool, bool inToolCalls, IStringArray** texts,
                                                  BitSet& outputMarks) {
  if (!tool || !texts) return E_POINTER;
  *texts = nullptr;
  return answer([&]() -> HRESULT {
    const auto findings = findingsOfTool(tool, nullptr);
    return findings ? ParseProjectDataFromArray(tool, findings.get(), inToolCalls, texts, outputMarks)
                    : S_FALSE;
  });
}

HRESULT ConsolidateProjectClass::ParseProjectDataFromArray(IGPTool* tool, IArray* findings, bool inToolCalls,
                                                           IStringArray** texts, BitSet& outputMarks) {
  if (!tool || !findings || !texts) return E_POINTER;
  *texts = nullptr;
  // For a tool that is no script tool, outputMarks keeps what the caller had in it: read it only
  // after S_OK.
  if (!query<IGPScriptTool>(tool)) return S_FALSE;
  return answer([&] {
    const ListedTexts listed = listTexts(*run_, scriptFolderOf(tool), findings, inToolCalls, nullptr);
    outputMarks = listed.outputs;
    // One mark for each path, by the same index: three paths give a size of three, whichever of
    // them are outputs.
    outputMarks.SetSize(listed.paths.GetCount());
    return listed.paths.copyTo(texts);
  });
}

HRESULT ConsolidateProjectClass::ParseProjectDataFromArrayEx(IGPTool* tool, const wchar_t* scriptPath,
                                                             IArray* findings, bool inToolCalls,
                                                             IArray* records) {
  if (!findings || !records) return E_POINTER;
  return answer([&] {
    const FileSystemPath script(scriptPath);
    // Callers may pass the script or its folder: "/tools/count.py" and "/tools" both give
    // "/tools".
    const String folder = script.IsDirectory() ? String(script) : script.GetPath();
    recordTexts(*run_, tool, folder, findings, inToolCalls, records, nullptr);
  });
}

HRESULT ConsolidateProjectClass::ParsePythonImportData(IGPTool* tool, IStringArray** scripts) {
  if (!tool || !scripts) return E_POINTER;
  *scripts = nullptr;
  return answer([&]() -> HRESULT {
    const auto findings = findingsOfScript(tool, nullptr);
    return findings ? ParsePythonImportDataFromArray(findings.get(), scripts) : S_FALSE;
  });
}

HRESULT ConsolidateProjectClass::ParsePythonImportDataFromArray(IArray* findings, IStringArray** scripts) {
  if (!findings || !scripts) return E_POINTER;
  return answer([&] { return listImports(findings).copyTo(scripts); });
}

HRESULT ConsolidateProjectClass::ParseToolboxData(IGPTool* tool, IStringArray** toolboxes) {
  if (!tool || !toolboxes) return E_POINTER;
  *toolboxes = nullptr;
  return answer([&]() -> HRESULT {
    const auto findings = findingsOfScript(tool, nullptr);
    if (!findings) return S_FALSE;
    // The script's folder goes along with the findings here, while listing imports needs the
    // findings alone.
    return listToolboxes(*run_, scriptFolderOf(tool), findings.get(), nullptr).copyTo(toolboxes);
  });
}

}  // namespace qiro
