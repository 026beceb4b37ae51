/*
 * Copies scripts, their modules and Python toolboxes into the package and rewrites the paths in
 * them. For a script with a file, copyProgram checks that it may go along, claims its place
 * through isNew, lets a Program bring what it needs, and writes the changed text; the modules it
 * imports follow. The claims are kept in run.tools.scripts, from the path of a copy to its source,
 * which stops double work and lets two scripts with one place be noticed. finishScripts has to run
 * after the last copy, while removeScripts deletes the claimed copies of a failed run.
 */
#include "src/consolidation/scripts/scriptcopies.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/writingscripts.h"
#include "platform/json/textlist.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "qiro/server/securedmetadata.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/packageroot.h"
#include "src/consolidation/scripts/program.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// As a tool may have its own folder among its values.
bool cameWithItsFolder(const PackageRun& run, const String& path, const String& copy) {
  // Data packed as a whole folder may have brought the script already. Each packed pair of source
  // and copy is asked where the script would lie in it, and that is compared with the wanted
  // place.
  return std::ranges::any_of(run.tools.data, [&](const auto& packed) {
    const String place = placeInCopy(path, packed.first, packed.second);
    return !place.IsEmpty() && canonicalPath(place.view()) == canonicalPath(copy.view());
  });
}

// Whether nobody has taken the script there yet.
bool isNew(PackageRun& run, const String& path, const String& copy) {
  // True means that the caller must write the copy now. The place is claimed before anything is
  // written, so a later request for the same script and place gets false, also when scripts import
  // each other.
  const std::wstring source = canonicalPath(path.view());
  // This makes an empty entry for an unknown place; empty therefore stands for "not claimed".
  std::wstring& known = run.tools.scripts[copy.str()];
  if (known == source) return false;
  if (!known.empty())
    throw Failure{E_FAIL, L"'" + path.str() + L"' and '" + known +
                              L"' would have the same place in the package. Give one another name."};
  // In these letters: to look for others would read the folder again for each script.
  if (std::error_code ignored; std::filesystem::exists(toUtf8(copy.view()), ignored) &&
                               !(cameWithItsFolder(run, path, copy) && DeleteFileW(copy.view()))) {
    // The entry made above has to go again: the file was not written as a script, and
    // finishScripts would list it among the copies.
    run.tools.scripts.erase(copy.str());
    throw Failure{HRESULT_FROM_WIN32(80), L"'" + copy.str() + L"' exists already."};
  }
  known = source;
  return true;
}

// As far as a copy's folders are called like those of its original, they have their letters from there.
std::filesystem::path folderAsCalled(const std::filesystem::path& copy,
                                     const std::filesystem::path& original) {
  // Climbs both paths together until the copy's folder exists or the names differ, then appends
  // the names on the way back. For the copy "/p/Tools/lib" of "/home/Tools/lib", where just "/p"
  // exists, it stops at "/p" and adds "Tools" and "lib" in these letters.
  std::error_code ignored;
  if (std::filesystem::exists(copy, ignored) || copy.filename() != original.filename() ||
      !std::filesystem::exists(original, ignored))
    return toSystemPath(fromUtf8(copy.string()));
  return folderAsCalled(copy.parent_path(), original.parent_path()) / copy.filename();
}

// One without paths has the same bytes.
void write(Program& program, const String& path, const String& copy) {
  // The file is copied byte by byte first, and its text is written over that only if it has
  // changed. A script that the parser cannot read thus still arrives, as it is.
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  BString text;
  copyAsCalled(path, copy);
  const bool isRead = SUCCEEDED(parser->GetText(path, text.out()));
  const String now = isRead ? TravellingFolder::cleaned(program.repointed(path, text.c_str())) : String();
  if (isRead && now != text.c_str()) return check(query<IScriptWriter>(parser)->WriteText(copy, now, path));
  // GetText may have failed and left its error information behind. It is cleared, since nothing is
  // reported here and a later failure could otherwise show the wrong text.
  SetErrorInfo(0, nullptr);
}

// What it imports lies beside it as it does here, wherever that is.
String placeOfModule(PackageRun& run, const String& module, const String& script, const String& copy) {
  // With "/home/tools/a.py" copied to "/p/scripts/a.py", its module "/home/tools/lib/b.py" goes to
  // "/p/scripts/lib/b.py". A module that does not lie below the script's folder gets its kept
  // place, which may be empty.
  const String folder = FileSystemPath(script).GetPath(), kept = run.folders.placeOf(module);
  // The slash keeps "/home/tools2/b.py" from counting as a part of "/home/tools".
  const bool isBeside = module.StartsWith((folder + L"/").view());
  // A toolbox goes on to see itself where it was.
  const bool isMoved = !script.EndsWithNoCase(L".pyt") && copy != run.folders.placeOf(script);
  return isBeside && (isMoved || kept.IsEmpty())
             ? FileSystemPath(copy).GetPath() + module.Mid(folder.GetLength())
             : kept;
}

// bring() comes before write(), because repointed() puts the places of what was brought into the
// text. The modules are written by the same Program, which knows their paths too.
void copyProgram(PackageRun& run, const String& path, const String& copy) {
  if (!mayBring(run, path))
    throw Failure{E_ACCESSDENIED, L"The script '" + path.str() +
                                      L"' lies in a private place of this machine. Copy it into "
                                      L"the toolbox's folder if it should go along."};
  if (!isNew(run, path, copy)) return;
  Program program(run, path, nullptr);
  program.bring();
  write(program, path, copy);
  for (const String& module : program.scripts()) {
    if (module == path || run.folders.hold(module) || !mayBring(run, module)) continue;
    // Also where its folder is looked for, when that comes whole.
    for (const String& place : {placeOfModule(run, module, path, copy), program.placeInFolder(module)})
      if (!place.IsEmpty() && isNew(run, module, place)) write(program, module, place);
  }
}

}  // namespace

// Folders that are missing are created with the original's letters where their names agree, see
// folderAsCalled.
void copyAsCalled(const String& path, const String& copy) {
  const std::filesystem::path original = toUtf8(path.view()), wanted = toUtf8(copy.view()),
                              folder = folderAsCalled(wanted.parent_path(), original.parent_path());
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (!error) error = copyPlainFile(toSystemPath(path.view()), folder / wanted.filename());
  // The functions used here report through error_code, while lastErrorCode() and errorText() below
  // read the system's last error, so the value is handed over.
  setLastError(static_cast<std::uint32_t>(error.value()));
  if (error)
    throw Failure{lastErrorCode(), L"The script '" + path.str() + L"' cannot be copied to '" + copy.str() +
                                       L"': " + errorText(lastError())};
}

String packScript(PackageRun& run, const String& path) {
  String copy = run.folders.placeOf(path);
  // A script without a kept place goes into a folder of its own, named after "scripts", and keeps
  // its file name.
  if (copy.IsEmpty())
    copy = freeFile(run.folders.release(), L"scripts") + L"/" + FileSystemPath(path).GetFile();
  copyProgram(run, path, copy);
  return copy;
}

void packSilentModule(PackageRun& run, const String& path) {
  const String copy = run.folders.placeOf(path);
  // mayBring is asked first, so that a private module leaves no claim behind. copyAsCalled makes
  // the folders and the file in the right letters before the second call writes to the same path.
  if (mayBring(run, path) && isNew(run, path, copy))
    copyAsCalled(path, copy), copyFileAsItMayTravel(path, copy);
}

// Its tools find data as seen from its folder, as those of other toolboxes do.
String packPythonToolbox(PackageRun& run, const String& path, const String& wantedName) {
  const FileSystemPath source(path);
  const String copy =
      freeFile(run.folders.release(), wantedName.IsEmpty() ? String(source.GetFile()) : wantedName + L".pyt");
  // While the toolbox is being copied, its source path leads to the copy here, for code that meets
  // the same toolbox before copyProgram is done.
  run.tools.begunToolboxes[canonicalPath(path.view())] = copy;
  copyProgram(run, path, copy);
  run.tools.begunToolboxes.erase(canonicalPath(path.view()));
  // What is said of it and of its tools: "Garden.xml", "Garden.Water.xml".
  const String name = source.GetBaseName(), newName = FileSystemPath(copy).GetBaseName();
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(source.GetPath().view()))) {
    const String file = fromUtf8(entry.path().filename().string());
    // The dot belongs to the test: for "Garden" it lets "Garden.Water.xml" through but not
    // "Gardens.xml".
    if (!file.StartsWith((name + L".").view()) || !file.EndsWithNoCase(L".xml")) continue;
    if (!mayBring(run, fromUtf8(entry.path().string()))) continue;
    // Only the front part of the name changes: if the copy is called "Garden1", "Garden.Water.xml"
    // becomes "Garden1.Water.xml".
    const String target = run.folders.release() + L"/" + newName + file.Mid(name.GetLength());
    const HRESULT hr =
        GPServerUtil::TransformToSecuredMetadata(fromUtf8(entry.path().string()).c_str(), false, target);
    // A description that cannot be transformed costs a warning and not the toolbox.
    if (FAILED(hr))
      warnOfLoss(L"'" + file + L"'", hr);
    else
      packWhatItShows(run, fromUtf8(entry.path().string()), target);
  }
  return copy;
}

void packModule(PackageRun& run, const String& path, const String& copy) { copyProgram(run, path, copy); }

// Two kinds of findings matter here. An import is copied to the place that its new value names; a
// finding of length -1 with an absolute path gets a Python expression as its new value, which
// finds the packed data when the script runs.
void packFindings(PackageRun& run, IArray& findings) {
  const auto parser = create<IScriptParser>(CLSID_ScriptParser);
  for (const auto& finding : elementsOf<IScriptFinding>(&findings)) {
    std::int32_t flags = 0, length = 0;
    BString text, copy;
    check(finding->get_Flags(&flags));
    check(finding->get_Length(&length));
    check(finding->get_Text(text.out()));
    check(finding->get_NewValue(copy.out()));  // of an import: as seen from the copy of this script
    // An import whose new value is the same file stays where it is; copying it would mean copying
    // it onto itself.
    if (flags & qiroScriptFindingImport && canonicalPath(copy.view()) != canonicalPath(text.view()))
      packModule(run, text.c_str(), copy.c_str());
    if (length != -1 || FileSystemPath(text.c_str()).IsRelative()) continue;
    BString literal;
    const String place = asSeenInPackage(run, packPath(run, text.c_str()));
    // Cuts off the token and the slash: from the token followed by "/town.gdb/lots" stays
    // "town.gdb/lots", which is joined to the workspace below. The release folder itself leaves an
    // empty name and becomes the workspace alone.
    const String name = place.Mid(String(kPackageWorkspace).GetLength() + 1);
    if (place.IsEmpty()) continue;
    check(parser->MakeLiteral(name, literal.out()));
    check(finding->put_NewValue(
        name.IsEmpty()
            ? String(L"tovask.env.packageWorkspace")
            : String::formatted(L"os.path.join(tovask.env.packageWorkspace,%s)", literal.c_str())));
  }
}

void removeScripts(const PackageRun& run) {
  // An entry without a source was claimed by no script, so its file is left alone.
  for (const auto& [copy, source] : run.tools.scripts)
    if (!source.empty()) DeleteFileW(copy);
}

void finishScripts(const PackageRun& run) {
  std::vector<std::wstring> copies;
  for (const auto& [copy, source] : run.tools.scripts) copies.push_back(copy);
  for (const String folder : run.tools.scriptFolders)
    if (std::filesystem::is_empty(toSystemPath(folder.view())))
      writeFileWhole((folder + L"/" + kEmptyFolder).view(), "");
  if (!run.tools.writers.empty()) {
    const String mark = run.folders.release() + L"/" + kWritingScripts;
    std::string names;
    // Writers that the file names already are read first and stay; the new ones are added below
    // them, one in a line.
    readFile(mark.view(), names);
    for (const std::wstring& writer : run.tools.writers) names += toUtf8(writer) + "\n";
    writeFileWhole(mark.view(), names);
  }
  if (const std::wstring lost = saveTogether(copies); !lost.empty())
    throw Failure{lastErrorCode(),
                  L"The script '" + lost + L"' cannot be written: " + errorText(lastError())};
}

// Such a script has no file of its own, so the Program gets its text directly together with a
// place in the toolbox's folder, from which its relative paths and imports are seen. The changed
// text goes back into the tool.
void packKeptScripts(PackageRun& run, IGPScriptTool& tool) {
  BString name, text, validation;
  const auto script = query<IGPScriptText>(&tool);
  check(query<IGPTool>(&tool)->get_Name(name.out()));
  check(script->get_Text(text.out()));
  check(tool.get_ValidationScript(validation.out()));
  const String place = placeOfKeptScript(run.inHand.toolboxFolder, name.c_str());
  const auto packed = [&](const BString& kept) {
    Program program(run, place, kept.c_str());
    program.bring();
    // Modules do have files and are packed like other scripts. The place itself is left out, as it
    // stands for the text in hand.
    for (const String& module : program.scripts())
      if (module != place) packScript(run, module);
    return program.repointed(place, kept.c_str());
  };
  if (!text.IsEmpty()) check(script->put_Text(packed(text)));
  if (!validation.IsEmpty()) check(tool.put_ValidationScript(packed(validation)));
}

}  // namespace qiro::consolidation
