#include "src/consolidation/scripts/program.h"

#include <algorithm>
#include <cwctype>
#include <filesystem>
#include <utility>

#include "platform/base/wildcard.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "platform/json/textlist.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/dataformats.h"
#include "platform/text/relativepath.h"
#include "platform/text/told.h"
#include "qiro/server/publishing.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/linkednames.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;

// What scripts name is not converted for servers: its fields keep their names.
class AsItIs {
 public:
  explicit AsItIs(Options& options)
      : options_(options), before_(std::exchange(options.skipServerSupportTests, false)) {}
  ~AsItIs() { options_.skipServerSupportTests = before_; }
  AsItIs(const AsItIs&) = delete;
  AsItIs& operator=(const AsItIs&) = delete;

 private:
  Options& options_;
  const bool before_;
};

bool isDatabase(const String& path) { return GPCatalogPath(path).GetDatabase() == path; }
bool isPlainFolder(const String& path) {
  return isFolder(path.view()) && GPCatalogPath(path).GetDatabase().IsEmpty();
}
// A file that scripts read as one, whatever is in it.
bool isText(const String& path) {
  const DataFormat& format = formatOf(path.view());
  const bool isOne = format.kind == DataFormatKind::textTable || format.kind == DataFormatKind::note ||
                     format.kind == DataFormatKind::foreign;
  std::error_code ignored;
  return isOne && !format.holdsSeveral && !path.EndsWithNoCase(L".tbx") &&
         fs::is_regular_file(toSystemPath(path.view()), ignored);
}
bool isScript(const String& path) { return path.EndsWithNoCase(L".py") || path.EndsWithNoCase(L".pyw"); }

std::wstring lowered(String text) {
  text.MakeLower();
  return text.str();
}

// It may be more than a table to its script, which keeps it: "order" is "order_" in a package.
bool isPlainWord(const String& table) {
  return std::ranges::all_of(
      table.str(), [](wchar_t c) { return c == L'_' || std::iswalnum(static_cast<std::wint_t>(c)); });
}

// Two schemas may have a table of the name.
bool isFoundAs(const String& path, const ComPtr<IDatasetName>& name) {
  const auto found = Place::at(path, L"").existing();
  return found && Place::of(found.get()) == Place::of(name.get());
}

// By a namesake: on many machines names that differ in letter case alone are one.
bool isTakenInOtherLetters(const String& place) {
  std::error_code ignored;
  return FileExists(place.view()) && !fs::exists(toUtf8(place.view()), ignored);
}

void makeFolder(const String& folder) {
  if (!CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
}

void warnOfOldPlace(const String& script, const String& path, std::int32_t line) {
  warn(String::formatted(L"The packed copy of '%s' still names '%s' in line %d. Elsewhere that is not there.",
                         script, path, line));
}

std::int32_t numberIn(IJSONObject& object, const wchar_t* name) {
  std::int32_t line = 0;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(object.GetLong(name, &line, &found));
  return line;
}

// Null for one whose server does not answer.
ComPtr<IWorkspace> workspaceAt(const PackageRun& run, const String& database) {
  ComPtr<IUnknown> opened;
  const HRESULT hr = run.utilities->OpenDatasetFromPath(database, opened.out());
  if (FAILED(hr) && hasConnectionFile(database)) return takeErrorText(), nullptr;
  check(hr);
  const auto workspace = query<IWorkspace>(opened);
  if (!workspace) throw Failure{E_FAIL, L"'" + database.str() + L"' is no geodatabase."};
  return workspace;
}

// All that a connection leads to, as its messages call it.
String namesBehind(const PackageRun& run, const String& connection) {
  ComPtr<IEnumDatasetName> names;
  String list;
  if (const auto workspace = workspaceAt(run, connection))
    check(workspace->get_DatasetNames(qiroDTAny, names.out()));
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
    BString text;
    check(name->get_Name(text.out()));
    list = list + (list.IsEmpty() ? L"" : L", ") + text.c_str();
  }
  return list;
}

// By the paths that scripts say, whether the data there stays with the server.
using Staying = std::map<std::wstring, bool>;

// With the folders around it, as far as these stay: scripts go up from what they name.
void learnWhetherItStays(PackageRun& run, const String& path, Staying& stays) {
  for (String place = path; !stays.contains(place.str()); place = FileSystemPath(place).GetPath())
    if (!(stays[place.str()] = staysWithServer(run, place))) return;
}

// Answers whether there was more to learn.
bool learnWhatStays(PackageRun& run, IJSONObject& needs, Staying& stays) {
  const Staying before = stays;
  for (const auto& said : objectsIn(arrayIn(&needs, L"paths").get()))
    if (const String path = textIn(said.get(), L"path"); isTrueIn(said.get(), L"isOwn"))
      stays[path.str()] = false;
    else
      learnWhetherItStays(run, path, stays);
  for (const String& folder : textsIn(&needs, L"withCode")) stays[folder.str()] = false;
  return stays != before;
}

ComPtr<IJSONObject> asObject(const Staying& stays) {
  const auto object = create<IJSONObject>(CLSID_JSONObject);
  for (const auto& [path, isKept] : stays) check(object->AddBoolean(path.c_str(), toVariantBool(isKept)));
  return object;
}

// Of a toolbox in this folder. Only who has read a script knows what it names, and where that stays nothing is
// looked for: so it is read again, until neither it nor its modules say anything new.
ComPtr<IJSONObject> needsOf(PackageRun& run, const String& home, const String& path, const wchar_t* text) {
  auto& known = run.tools.programs[{home.str(), path.str(), text ? text : L""}];
  if (known) return known;
  const auto carrier = create<IScriptCarrier>(CLSID_ScriptCarrier);
  ComPtr<IJSONObject> needs, staying;
  Staying stays;
  check(carrier->ReadProgram(path, text, home, VARIANT_FALSE, nullptr, needs.out()));
  while (learnWhatStays(run, *needs, stays)) {
    if (!staying && std::ranges::none_of(stays, &Staying::value_type::second)) break;
    staying = asObject(stays);
    check(carrier->ReadProgram(path, text, home, VARIANT_FALSE, staying.get(), needs.out()));
  }
  if (staying) check(needs->AddObject(L"stays", staying.get()));
  return known = needs;
}

// Toolboxes that scripts open come along with them, and their scripts go by their own places, too.
class RootSearch {
 public:
  explicit RootSearch(PackageRun& run) : run_(run) {}

  String of(IGPToolbox& toolbox) {
    BString file;
    check(toolbox.get_PathName(file.out()));
    root_ = FileSystemPath(file.c_str()).GetPath();
    return goThrough(toolbox), root_;
  }

 private:
  void goThrough(IGPToolbox& toolbox) {
    BString file;
    ComPtr<IEnumGPTool> tools;
    check(toolbox.get_PathName(file.out()));
    if (!seen_.insert(std::wstring(file.view())).second) return;
    const String home = FileSystemPath(file.c_str()).GetPath();
    if (query<IScriptFileToolbox>(&toolbox)) return widen(home, file.c_str(), nullptr);
    check(toolbox.get_Tools(tools.out()));
    for (const ComPtr<IGPTool>& tool : elementsOf(tools)) {
      BString name, script, text;
      const auto scripted = query<IGPScriptTool>(tool);
      const auto kept = query<IGPScriptText>(tool);
      if (!scripted) continue;
      check(tool->get_Name(name.out()));
      check(scripted->get_FileName(script.out()));
      if (kept) check(kept->get_Text(text.out()));
      if (!script.IsEmpty()) widen(home, script.c_str(), nullptr);
      if (!text.IsEmpty()) widen(home, placeOfKeptScript(home, name.c_str()), text);
    }
  }
  void widen(const String& home, const String& script, const wchar_t* text) {
    const auto needs = needsOf(run_, home, script, text);
    if (const String own = textIn(needs.get(), L"root"); isWrittenIn(root_.view(), own.view())) root_ = own;
    for (const String& path : textsIn(needs.get(), L"toolboxes")) {
      ComPtr<IUnknown> opened;
      const KeptError quiet;  // who packs it tells what does not open
      if (SUCCEEDED(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, opened.out())))
        goThrough(*query<IGPToolbox>(opened));
    }
  }

  PackageRun& run_;
  String root_;
  std::set<std::wstring> seen_;  // toolboxes
};

}  // namespace

String placeOfKeptScript(const String& toolboxFolder, const String& tool) {
  return toolboxFolder + L"/" + tool;
}

String rootOf(PackageRun& run, IGPToolbox& toolbox) { return RootSearch(run).of(toolbox); }

String asSeenInPackage(const PackageRun& run, const String& path) {
  String relative;
  if (path == run.folders.release()) return kPackageWorkspace;
  if (!run.folders.hold(path) || !ConvertToRelativePath(run.folders.release(), path, relative)) return {};
  if (relative.StartsWith(L".\\")) relative = relative.Mid(2);
  relative.Replace(L'\\', L'/');
  return String(kPackageWorkspace) + L"/" + relative;
}

String packPath(PackageRun& run, const String& path) {
  const AsItIs here(run.options);
  if (isPlainFolder(path)) return {};
  const bool isThere = FileExists(path.view()) || !dataPath(run, {}, path).IsEmpty();
  return isThere ? packData(run, path) : String();
}

Program::Program(PackageRun& run, const String& path, const wchar_t* text)
    : run_(run),
      path_(path),
      home_(run.inHand.toolboxFolder.IsEmpty() ? String(FileSystemPath(path).GetPath())
                                               : run.inHand.toolboxFolder),
      isKept_(text != nullptr),
      carrier_(create<IScriptCarrier>(CLSID_ScriptCarrier)),
      needs_(needsOf(run, home_, path_, text)) {
  for (const String& word : textsIn(needs_.get(), L"words")) words_.insert(word.str());
  for (const String& pattern : textsIn(needs_.get(), L"patterns")) patterns_.push_back(pattern.str());
  for (const String& script : scripts()) read_.insert(script.str());
  for (const String& module : textsIn(needs_.get(), L"silent")) silent_.insert(module.str());
}

std::vector<String> Program::scripts() const { return textsIn(needs_.get(), L"scripts"); }

String Program::placeInFolder(const String& script) const {
  const bool isWhole = std::ranges::any_of(textsIn(needs_.get(), L"whole"), [&](const String& folder) {
    return isWrittenIn(script.view(), folder.view());
  });
  return isWhole ? run_.folders.placeOf(script) : String();
}

String Program::nameOf(const String& script) const {
  return isKept_ && script == path_ ? String(FileSystemPath(script).GetFile()) : script;
}

// --- What comes along ------------------------------------------------------------------------------------

// Whether what a script names by its whole path is the same on the server: the text stays as it is.
bool Program::stays(const String& path) const {
  ComPtr<IJSONObject> all;
  VARIANT_BOOL found = VARIANT_FALSE, stays = VARIANT_FALSE;
  check(needs_->GetObject(L"stays", all.out(), &found));
  if (all) check(all->GetBoolean(path, &stays, &found));
  return stays != VARIANT_FALSE;
}

void Program::bring() {
  const AsItIs here(run_.options);
  bringFound();
  const FoundByScript others(false);
  noteWhatStays();
  bringLayers();
  for (const String& writer : textsIn(needs_.get(), L"writers"))
    run_.tools.writers.insert(FileSystemPath(writer).GetFile().str());
}

// What comes whole is first: then nobody copies it piece by piece.
void Program::bringFound() {
  const FoundByScript found(true);
  for (const auto& script : objectsIn(arrayIn(needs_.get(), L"unread").get())) {
    const String path = textIn(script.get(), L"script");
    unread_.insert(path.str());
    warnOnce(String::formatted(L"'%s' goes along as it is, since Python cannot read its line %d (%s).",
                               nameOf(path), numberIn(*script, L"line"),
                               textIn(script.get(), L"reason").c_str()));
  }
  tellOfSecrets(), tellOfWhatStaysAway();
  for (const String& folder : textsIn(needs_.get(), L"folders"))
    if (!run_.folders.hold(folder)) needFolder(run_.folders.placeOf(folder));
  for (const auto& opened : objectsIn(arrayIn(needs_.get(), L"opened").get())) bringOpened(*opened);
  for (const String& folder : textsIn(needs_.get(), L"whole")) bringFolder(folder);
  bringTools();
  std::vector<String> carried;
  for (const auto& said : objectsIn(arrayIn(needs_.get(), L"paths").get()))
    if (const String path = textIn(said.get(), L"path");
        places_.try_emplace(path.str()).second && !stays(path))
      carried.push_back(path);
  bringTexts(carried);
  for (const String& path : carried) {
    RunningTracker::goOn();
    places_[path.str()] = placeIfAny(path);
  }
  for (const String& geodatabase : textsIn(needs_.get(), L"geodatabases")) {
    bringDataOf(geodatabase);
    // What a connection led to has another name now.
    const String place = run_.folders.placeOf(geodatabase);
    if ((hasConnectionFile(geodatabase) && !FileExists(place.view())) || isTakenInOtherLetters(place))
      tellOfWord(geodatabase);
  }
  for (const std::wstring& table : renamed_) tellOfWord(String(table));
  bringFiles(textsIn(needs_.get(), L"files"));
}

void Program::warnOnce(const String& warning) const {
  if (run_.tools.told.insert(warning.str()).second) warn(warning);
}

void Program::tellOfWhatStaysAway() const {
  constexpr std::pair<const wchar_t*, const wchar_t*> kinds[] = {
      {L"lost",
       L"'%s' names in line %d the connection '%s', which is not there."},  // its data was copied once
      {L"inHomes",
       L"'%s' looks in line %d for '%s' in the home folder of whoever runs it. That does not come along."}};
  for (const auto& [list, words] : kinds)
    for (const auto& each : objectsIn(arrayIn(needs_.get(), list).get()))
      warnOnce(String::formatted(words, nameOf(textIn(each.get(), L"script")), numberIn(*each, L"line"),
                                 textIn(each.get(), L"path").c_str()));
}

void Program::tellOfSecrets() const {
  for (const auto& secret : objectsIn(arrayIn(needs_.get(), L"secrets").get())) {
    const String file = textIn(secret.get(), L"file");
    const std::int32_t line = numberIn(*secret, L"line");
    if (run_.folders.hold(file)) continue;
    warnOnce(String::formatted(
        L"'%s' has a password in line %d. It goes along, since the script needs it: whoever "
        L"gets the package can read it.",
        nameOf(file), line));
  }
}

void Program::bringOpened(IJSONObject& opened) {
  const String script = nameOf(textIn(&opened, L"script")), path = textIn(&opened, L"path");
  if (run_.folders.hold(path)) return;
  if (isTrueIn(&opened, L"hasHome") || holdsHome(path))
    return warnOnce(
        String::formatted(L"'%s' names in line %d what only its run can tell, among all that lies in "
                          L"'%s'. That comes along only where a text of the script names it.",
                          script, numberIn(opened, L"line"), path));
  if (isPlainFolder(path)) return bringFolder(path);
  if (!isDatabase(path)) return bringFile(path);
  if (!mayBring(run_, path)) return;
  const String copy = packData(run_, path);
  noteName(run_, path, copy);
  if (hasConnectionFile(path) && !hasConnectionFile(copy))
    warnOnce(L"'" + script + L"' may ask for all that the connection '" + path +
             L"' leads to. It comes along: " + namesBehind(run_, path) + L".");
}

void Program::bringFolder(const String& folder) {
  const String place = run_.folders.placeOf(folder);
  std::vector<String> files;
  if (place.IsEmpty() || !mayBring(run_, folder)) return;
  makeFolder(place);
  noteFolder(run_, folder);
  for (const auto& entry : fs::directory_iterator(toSystemPath(folder.view()))) {
    const String path = fromUtf8(entry.path().string()), name = fromUtf8(entry.path().filename().string());
    RunningTracker::goOn();
    if (name.StartsWith(L".") || name == L"__pycache__" || run_.folders.hold(path)) continue;
    if (liesIn(folder.view(), path.view())) continue;  // a link that leads back
    if (isPlainFolder(path))
      bringFolder(path);
    else if (isDatabase(path) && mayBring(run_, path))
      noteName(run_, path, packData(run_, path));
    else if (silent_.contains(path.str()))
      packSilentModule(run_, path);
    else if (isScript(path) && !read_.contains(path.str()))  // its own are written with it
      packScript(run_, path);
    else if (!isScript(path))
      files.push_back(path);
  }
  bringFiles(files);
}

void Program::bringFiles(const std::vector<String>& paths) {
  bringTexts(paths);
  for (const String& path : paths) {
    RunningTracker::goOn();
    bringFile(path);
    noteFolder(run_, FileSystemPath(path).GetPath());
  }
}

// There may be thousands: those of one folder go together, and nobody asks what is in them. Who names one as a table
// finds it in its place. Where they do not come together, it is found out later which of them is to blame.
void Program::bringTexts(const std::vector<String>& paths) {
  std::map<std::pair<String, String>, std::vector<String>> folders;
  if (run_.options.schemaOnly) return;
  for (const String& path : paths) {
    const FileSystemPath file(path), place(run_.folders.placeOf(path));
    if (isText(path) && file.GetFile() == place.GetFile() && !run_.tools.data.contains(path.str()) &&
        !run_.folders.hold(path) && mayBringData(run_, path))
      folders[{file.GetPath(), place.GetPath()}].push_back(file.GetFile());
  }
  for (const auto& [folder, names] : folders) {
    const auto& [from, to] = folder;
    const HRESULT hr = answer([&] { copyFilesOf(run_, from, names, to); });
    if (hr == E_ABORT) throw hr;
    if (FAILED(hr)) takeErrorText();
    for (const String& name : names) {
      const String copy = to + L"/" + name;
      if (FAILED(hr) || !FileExists(copy.view())) continue;
      run_.tools.data.emplace((from + L"/" + name).str(), copy);
      warnOfMentionsIn(run_, copy);
    }
  }
}

// One that a word names by chance does not stop anybody.
void Program::bringFile(const String& path) {
  const String place = run_.folders.placeOf(path);
  if (run_.folders.hold(path) || isBesideDatabase(path.view())) return;  // which comes with its own
  if (place.IsEmpty() || isTakenInOtherLetters(place)) return tellOfWord(path);
  if (FileExists(place.view())) return;
  String copy;
  if (!mayBring(run_, path)) return;
  // An empty file is no data, and may be a sign to the script.
  const HRESULT hr = answer([&] {
    if (fs::file_size(toSystemPath(path.view())) > 0) return copy = packData(run_, path), void();
    makeFolder(FileSystemPath(place).GetPath());
    copyFile(path.view(), place.view());
  });
  if (hr == E_ABORT) throw hr;
  if (FAILED(hr)) return warnOfLoss(L"'" + path + L"'", hr);
  if (!noteName(run_, path, copy) && !FileExists(place.view()) && run_.folders.hold(copy)) tellOfWord(path);
}

// Whole paths follow their data; only those do.
void Program::tellOfWord(const String& path) const {
  if (std::ranges::any_of(places_, [&](const auto& said) {
        return !said.second.IsEmpty() && isWrittenIn(said.first, path.view());
      }))
    return;
  warnOnce(L"'" + nameOf(path_) + L"' may put the path of '" + path +
           L"' together. That has another place in the package, and is not found there.");
}

// Of all that a geodatabase has, what scripts name. It is there also when that is nothing: they may write into
// it.
void Program::bringDataOf(const String& geodatabase) {
  ComPtr<IEnumDatasetName> names;
  if (run_.folders.hold(geodatabase) || !mayBring(run_, geodatabase)) return;
  if (run_.folders.placeOf(geodatabase).IsEmpty()) return tellOfWord(geodatabase);
  const auto workspace = workspaceAt(run_, geodatabase);
  if (!workspace || staysOnServer(run_.options, *workspace)) return packData(run_, geodatabase), void();
  Target& target = run_.targetOf(workspace);
  noteName(run_, geodatabase, target.workspacePath());
  if (run_.targets.isCopiedWhole(workspace.get())) return;
  target.isNeeded = true;
  target.workspace();
  check(workspace->get_DatasetNames(qiroDTAny, names.out()));
  bringNamed(geodatabase, *workspace, names.get());
}

// Servers call a table "town.public.trees", and scripts "trees". "public.trees" gets the name that the table has
// in the package.
void Program::bringNamed(const String& holder, IWorkspace& workspace, IEnumDatasetName* names) {
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
    BString text;
    ComPtr<IEnumDatasetName> members;
    RunningTracker::goOn();
    check(name->get_Name(text.out()));
    const String own = ownName(workspace, text.c_str());
    const auto withOwner = hasConnectionFile(holder) ? saidWithOwner(text.c_str()) : std::vector<String>();
    if (isSaid(own) || !withOwner.empty()) {
      const String copy = packData(run_, holder + L"/" + text.c_str());
      const String now = FileSystemPath(copy).GetFile();
      if (!run_.folders.hold(copy)) continue;
      for (const String& said : withOwner) tables_[said.str()] = now;
      if (now.CompareNoCase(own) == 0 || now.Find(L'.') >= 0) continue;  // "dem.tif" is a file
      if (own != text.c_str() && !isFoundAs(holder + L"/" + own, name)) continue;
      if (isPlainWord(own))
        renamed_.insert((holder + L"/" + text.c_str()).str());
      else
        tables_[lowered(own)] = now;
    } else if (SUCCEEDED(name->get_SubsetNames(members.out())) && members)
      bringNamed(holder + L"/" + text.c_str(), workspace, members.get());
  }
}

// Of "town.public.trees": "public.trees" and the like, as far as scripts call it so.
std::vector<String> Program::saidWithOwner(const String& table) const {
  std::vector<String> said;
  String name = table;
  name.MakeLower();
  for (std::size_t end = name.str().rfind(L'.'); end != std::wstring::npos && end > 0;) {
    end = name.str().rfind(L'.', end - 1);
    const std::wstring with = name.str().substr(end == std::wstring::npos ? 0 : end + 1);
    if (std::ranges::any_of(
            words_, [&](const std::wstring& word) { return word == with || word.ends_with(L"/" + with); }))
      said.push_back(with);
  }
  return said;
}

// "tre" + "es": what only a run puts together is made of words and numbers, and of as many at most.
bool Program::isMadeOfWords(std::wstring_view name, std::int32_t most) const {
  const auto isPiece = [&](std::wstring_view text) {
    return text.find_first_not_of(L"0123456789") == text.npos || words_.contains(std::wstring(text));
  };
  for (std::size_t end = 1; most > 0 && end <= name.size(); ++end)
    if (isPiece(name.substr(0, end)) && (end == name.size() || isMadeOfWords(name.substr(end), most - 1)))
      return true;
  return false;
}

bool Program::isSaid(const String& name) const {
  String lower = name;
  lower.MakeLower();
  return words_.contains(lower.str()) || isMadeOfWords(lower.view(), numberIn(*needs_, L"pieces")) ||
         std::ranges::any_of(
             patterns_, [&](const std::wstring& pattern) { return matchesWildcard(lower.view(), pattern); });
}

// A toolbox that does not open here does not open there: scripts may only try.
void Program::bringUnopened(const String& toolbox) {
  const String place = run_.folders.placeOf(toolbox), reason = takeErrorText();
  warnOnce(L"'" + toolbox + L"' goes along as it is, since it cannot be opened. " + reason);
  if (place.IsEmpty() || FileExists(place.view()) || !mayBring(run_, toolbox)) return;
  makeFolder(FileSystemPath(place).GetPath());
  copyFileAsItMayTravel(toolbox, place);
  places_[toolbox.str()] = place;
}

// Where its copy lies; empty for one that does not open.
String Program::bringToolbox(const String& path, IArray& opened) {
  const auto begun = run_.tools.begunToolboxes.find(canonicalPath(path.view()));
  ComPtr<IUnknown> toolbox;
  BString copy;
  if (begun != run_.tools.begunToolboxes.end()) return begun->second;
  if (FAILED(query<IGPUtilitiesData>(run_.utilities)->OpenToolbox(path, toolbox.out())))
    return bringUnopened(path), String();
  const auto source = query<IGPToolbox>(toolbox);
  check(opened.Add(source.get()));
  check(packagedToolbox(run_, source)->get_PathName(copy.out()));
  return copy.c_str();
}

// One that is not here is not here for the script either.
void Program::bringTools() {
  const auto toolboxes = create<IArray>(CLSID_Array);
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const std::vector<String> unsure = textsIn(needs_.get(), L"unsure");
  for (const String& path : textsIn(needs_.get(), L"toolboxes")) {
    const String copy = bringToolbox(path, *toolboxes), kept = run_.folders.placeOf(path);
    if (copy.IsEmpty()) continue;
    places_[path.str()] = copy;
    if (kept.IsEmpty() || kept == copy) continue;
    apart_.insert(path.str());
    if (std::ranges::count(unsure, path) > 0)
      warn(L"'" + nameOf(path_) + L"' opens the toolbox '" + path +
           L"'. That lies beside the others in the package: only its whole path leads to it.");
  }
  for (const String& name : textsIn(needs_.get(), L"tools")) {
    ComPtr<IGPTool> tool;
    const KeptError quiet;
    if (SUCCEEDED(GeoprocessingUtil::OpenTool(geoprocessor.get(), toolboxes.get(), name, tool.out())) && tool)
      packTool(run_, tool);
  }
}

// For who has asked for the datasets that stay.
void Program::noteWhatStays() {
  for (const auto& said : objectsIn(arrayIn(needs_.get(), L"paths").get()))
    if (const String path = textIn(said.get(), L"path"); stays(path)) isKeptByReference(run_, path);
}

// Scripts may name what the open map shows.
void Program::bringLayers() {
  const auto layers = told(run_.utilities, &IGPUtilitiesMap::get_Layers);
  for (const auto& layer : elementsOf<ILayer>(layers)) {
    BString name;
    VARIANT_BOOL isValid = VARIANT_FALSE;
    if (layer) check(layer->get_Name(name.out())), check(layer->get_Valid(&isValid));
    if (isValid && isSaid(name.c_str())) packMapLayer(run_, layer, name.c_str(), true);
  }
}

// --- Where it lies then ----------------------------------------------------------------------------------

// A text that looks like a path stops no packing.
String Program::placeIfAny(const String& path) {
  String place;
  const HRESULT hr = answer([&] { place = placeOf(path); });
  if (hr == E_ABORT) throw hr;
  if (FAILED(hr)) warnOfLoss(L"'" + path + L"'", hr);
  return place;
}

String Program::placeOf(const String& path) {
  const String kept = run_.folders.placeOf(path), database = GPCatalogPath(path).GetDatabase();
  if (run_.folders.hold(path)) return path;
  const bool isInside = !database.IsEmpty() && database != path;
  if (isInside && FileExists(path.view()) && FileExists(kept.view())) return kept;  // a file of its folder
  if (!run_.folders.arePlacesKept()) return packPath(run_, path);
  if (kept.IsEmpty() || holdsHome(path)) return {};
  if (isScript(path) && std::ranges::count(scripts(), path) > 0) return kept;  // copied with the others
  if (isPlainFolder(path)) return needFolder(kept), kept;
  if (isDatabase(path) && FileExists(path.view())) bringDataOf(path);  // scripts may make it themselves
  if (isDatabase(path)) return placeOfNew(path);
  if (!FileExists(path.view()) && dataPath(run_, {}, path).IsEmpty()) return placeOfNew(path);
  if (!run_.options.stagingLayout && mayBring(run_, path)) packWhatShows(run_, path, L"", true);
  const String copy = packData(run_, path);
  // Parts of a shapefile come with it, and "shp/north" may stand for all of them.
  return FileExists(kept.view()) || copy.StartsWith((kept + L".").view()) ? kept : copy;
}

void Program::needFolder(const String& folder) {
  if (folder.IsEmpty()) return;
  makeFolder(folder);
  run_.tools.scriptFolders.insert(folder.str());
}

// Of what a script makes: the folder or geodatabase for it has to be there.
String Program::placeOfNew(const String& path) {
  const String database = GPCatalogPath(path).GetDatabase(), kept = run_.folders.placeOf(path);
  if (!FileExists(database.view())) {
    const String folder = FileSystemPath(database.IsEmpty() ? path : database).GetPath();
    if (isFolder(folder.view())) needFolder(run_.folders.placeOf(folder));
    return kept;
  }
  if (path != database) bringDataOf(database);
  const auto workspace = workspaceAt(run_, database);
  if (run_.folders.hold(database)) return kept;
  if (!workspace || staysOnServer(run_.options, *workspace))
    return run_.connectionFiles.pathInPackage(path, run_.folders.folderFor(path), workspace.get());
  return run_.targetOf(workspace).workspacePath() + path.Mid(database.GetLength());
}

// --- What the scripts say --------------------------------------------------------------------------------

String Program::repointed(const String& script, const String& text) {
  const auto places = create<IJSONObject>(CLSID_JSONObject);
  ComPtr<IJSONObject> changed;
  std::set<std::wstring> told;
  bool namesHome = false;  // by a path that stays
  if (unread_.contains(script.str())) return text;
  const auto tellOf = [&](const String& path, std::int32_t line) {
    if (told.insert(path.str()).second && isOfThisMachine(run_, path))
      warnOfOldPlace(nameOf(script), path, line);
  };
  for (const auto& said : objectsIn(arrayIn(needs_.get(), L"paths").get())) {
    const String path = textIn(said.get(), L"path");
    if (script != textIn(said.get(), L"script").c_str()) continue;
    if (stays(path))
      namesHome |= path == home_;
    else if (const String place = asSeenInPackage(run_, places_[path.str()]); !place.IsEmpty())
      check(places->AddText(path, place));
    else if (!run_.folders.hold(path))
      tellOf(path, numberIn(*said, L"line"));
  }
  if (!namesHome) check(places->AddText(home_, asSeenInPackage(run_, run_.folders.placeOf(home_))));
  const String own = script.EndsWithNoCase(L".pyt") ? run_.folders.placeOf(script) : String();
  if (!own.IsEmpty() && FileSystemPath(own).GetPath() != run_.folders.release()) {
    check(places->AddText(L"__file__", asSeenInPackage(run_, own)));
    needFolder(FileSystemPath(own).GetPath());  // no way leads through a folder that is not there
  }
  for (const std::wstring& toolbox : apart_)
    check(places->AddText(toolbox.c_str(), asSeenInPackage(run_, places_[toolbox])));
  if (!apart_.empty()) check(places->AddText(L"__script__", script));
  for (const auto& [said, now] : tables_) check(places->AddText(said.c_str(), now));
  check(carrier_->Move(text, places.get(), home_, changed.out()));
  for (const auto& stays : objectsIn(arrayIn(changed.get(), L"stays").get()))
    tellOf(textIn(stays.get(), L"path"), numberIn(*stays, L"line"));
  const std::wstring now = textIn(changed.get(), L"text");
  const Mention mention = told.empty() ? mentionIn(run_, now) : Mention();
  const std::int32_t addedAt = numberIn(*changed, L"addedAt"), added = numberIn(*changed, L"added");
  if (!mention.name.IsEmpty())
    tellOf(mention.name, mention.line < addedAt + added ? mention.line : mention.line - added);
  return now;
}

}  // namespace qiro::consolidation
