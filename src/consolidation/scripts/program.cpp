#include "src/consolidation/scripts/program.h"

#include <algorithm>
#include <cwctype>
#include <filesystem>
#include <utility>

#include "platform/base/wildcard.h"
#include "platform/carto/layer.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/geoprocessor.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/told.h"
#include "qiro/server/publishing.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/linkednames.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/programparts.h"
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

// A file that scripts read as one, whatever is in it.
bool isText(const String& path) {
  const DataFormat& format = formatOf(path.view());
  const bool isOne = format.kind == DataFormatKind::textTable || format.kind == DataFormatKind::note ||
                     format.kind == DataFormatKind::foreign;
  std::error_code ignored;
  return isOne && !format.holdsSeveral && !path.EndsWithNoCase(L".tbx") &&
         fs::is_regular_file(toSystemPath(path.view()), ignored);
}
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

String asList(const std::vector<String>& words) {
  String list;
  for (const String& word : words) list = list + (list.IsEmpty() ? L"" : L", ") + word;
  return list;
}

// All that a connection leads to.
std::vector<ComPtr<IDatasetName>> dataBehind(const PackageRun& run, const String& connection) {
  ComPtr<IEnumDatasetName> datasets;
  std::vector<ComPtr<IDatasetName>> names;
  if (const auto workspace = workspaceAt(run, connection))
    check(workspace->get_DatasetNames(qiroDTAny, datasets.out()));
  for (const ComPtr<IDatasetName>& name : elementsOf(datasets)) names.push_back(name);
  return names;
}

// "office.public.sv_*", and not "*.*".
bool namesOwner(const std::wstring& pattern) {
  const std::size_t table = pattern.rfind(L'.');
  return table != pattern.npos &&
         std::any_of(pattern.begin(), pattern.begin() + static_cast<std::ptrdiff_t>(table),
                     [](wchar_t c) { return std::iswalnum(static_cast<std::wint_t>(c)); });
}

}  // namespace

Program::Program(PackageRun& run, const String& path, const wchar_t* text)
    : run_(run),
      path_(path),
      home_(run.inHand.toolboxFolder.IsEmpty() ? String(FileSystemPath(path).GetPath())
                                               : run.inHand.toolboxFolder),
      isKept_(text != nullptr),
      carrier_(create<IScriptCarrier>(CLSID_ScriptCarrier)),
      needs_(needsOf(run, home_, path_, text)) {
  for (const String& script : scripts()) read_.insert(script.str());
}

const std::vector<String>& Program::scripts() const { return needs_->scripts; }

String Program::placeInFolder(const String& script) const {
  const bool isWhole = std::ranges::any_of(
      needs_->whole, [&](const String& folder) { return isWrittenIn(script.view(), folder.view()); });
  return isWhole ? run_.folders.placeOf(script) : String();
}

String Program::nameOf(const String& script) const {
  return isKept_ && script == path_ ? String(FileSystemPath(script).GetFile()) : script;
}

// Whether what a script names by its whole path is the same on the server: the text stays as it is.
bool Program::stays(const String& path) const {
  const auto known = needs_->stays.find(path.str());
  return known != needs_->stays.end() && known->second;
}

void Program::bring() {
  const AsItIs here(run_.options);
  bringFound();
  const FoundByScript others(false);
  noteWhatStays();
  bringLayers();
  for (const String& writer : needs_->writers)
    run_.tools.writers.insert(FileSystemPath(writer).GetFile().str());
}

// What comes whole is first: then nobody copies it piece by piece.
void Program::bringFound() {
  const FoundByScript found(true);
  for (const auto& unread : needs_->unread)
    warnOnce(String::formatted(L"'%s' goes along as it is, since Python cannot read its line %d (%s).",
                               nameOf(unread.script), unread.line, unread.reason));
  tellOfSecrets(), tellOfWhatStaysAway();
  for (const String& folder : needs_->folders)
    if (!run_.folders.hold(folder)) needFolder(run_.folders.placeOf(folder)), bringWhatIsMade(folder);
  for (const auto& opened : needs_->opened) bringOpened(opened);
  tellOfLists();
  for (const String& folder : needs_->whole) bringFolder(folder);
  bringTools();
  std::vector<String> carried;
  for (const auto& said : needs_->paths)
    if (places_.try_emplace(said.path.str()).second && !stays(said.path)) carried.push_back(said.path);
  bringTexts(carried);
  for (const String& path : carried) {
    RunningTracker::goOn();
    places_[path.str()] = placeIfAny(path);
  }
  for (const String& geodatabase : needs_->geodatabases) {
    bringDataOf(geodatabase);
    // What a connection led to has another name now.
    const String place = run_.folders.placeOf(geodatabase);
    if ((hasConnectionFile(geodatabase) && !FileExists(place.view())) || isTakenInOtherLetters(place))
      tellOfWord(geodatabase);
  }
  for (const std::wstring& table : renamed_) tellOfWord(String(table));
  bringFiles(needs_->files);
}

void Program::warnOnce(const String& warning) const {
  if (run_.tools.told.insert(warning.str()).second) warn(warning);
}

void Program::tellOfWhatStaysAway() const {
  const auto tellOf = [&](const std::vector<ScriptNeeds::Named>& all, const wchar_t* words) {
    for (const auto& each : all)
      warnOnce(String::formatted(words, nameOf(each.script), each.line, each.path));
  };
  tellOf(needs_->lost,  // its data was copied once
         L"'%s' names in line %d the connection '%s', which is not there.");
  tellOf(needs_->inHomes,
         L"'%s' looks in line %d for '%s' in the home folder of whoever runs it. That does not come along.");
}

void Program::tellOfSecrets() const {
  for (const auto& [file, line] : needs_->secrets) {
    if (run_.folders.hold(file)) continue;
    warnOnce(String::formatted(
        L"'%s' has a password in line %d. It goes along, since the script needs it: whoever "
        L"gets the package can read it.",
        nameOf(file), line));
  }
}

void Program::bringOpened(const ScriptNeeds::Opened& opened) {
  const String script = nameOf(opened.script), &path = opened.path;
  if (run_.folders.hold(path)) return;
  if (opened.hasHome || holdsHome(path))
    return warnOnce(
        String::formatted(L"'%s' names in line %d what only its run can tell, among all that lies in "
                          L"'%s'. That comes along only where a text of the script names it.",
                          script, opened.line, path));
  if (isPlainFolder(path)) return bringFolder(path);
  if (!isDatabase(path)) return bringFile(path);
  if (!mayBring(run_, path)) return;
  const String copy = packData(run_, path);
  noteName(run_, path, copy);
  if (hasConnectionFile(path) && !hasConnectionFile(copy)) lists_[{script, path}].insert(opened.line);
}

// What a script does with a list of names nobody can tell: it may choose by their owners, and in the package they have none.
void Program::tellOfLists() const {
  for (const auto& [list, lines] : lists_) {
    const auto& [script, connection] = list;
    std::vector<String> numbers, names;
    for (const std::int32_t line : lines)
      if (line > 0) numbers.push_back(String::formatted(L"%d", line));
    for (const ComPtr<IDatasetName>& name : dataBehind(run_, connection)) {
      const String own = told(name, &IDatasetName::get_Name),
                   copy = told(run_.copies.copyOf(query<IName>(name).get()), &IDatasetName::get_Name);
      names.push_back(copy.IsEmpty() || copy == own ? own : own + L" as '" + copy + L"'");
    }
    warnOnce(L"'" + script + L"' may ask" + (numbers.empty() ? String() : L" in line " + asList(numbers)) +
             L" for all that the connection '" + connection + L"' leads to. It comes along: " +
             asList(names) +
             L". If the script goes by names as they are here, it finds others there, or none.");
  }
}

// A text that names a single table changes with it; what stands for several cannot, nor what their names begin with.
void Program::tellOfNamesWithOwner(const String& connection) const {
  std::vector<std::wstring> tables;
  for (const ComPtr<IDatasetName>& name : dataBehind(run_, connection))
    tables.push_back(lowered(told(name, &IDatasetName::get_Name)));
  const auto tellOf = [&](const std::wstring& text, const std::wstring& pattern) {
    const auto isMeant = [&](const std::wstring& table) { return matchesWildcard(table, pattern); };
    if (namesOwner(text) && std::ranges::any_of(tables, isMeant))
      warnOnce(L"'" + nameOf(path_) + L"' looks for '" + text + L"' behind the connection '" + connection +
               L"'. In the package tables are called without their owners, and are not found so.");
  };
  const auto isTable = [&](const std::wstring& word) {
    return std::ranges::any_of(
        tables, [&](const std::wstring& table) { return (L"." + table).ends_with(L"." + word); });
  };
  for (const std::wstring& pattern : needs_->patterns) tellOf(pattern, pattern);
  for (const std::wstring& word : needs_->words)
    if (!isTable(word)) tellOf(word, word + L"*"), tellOf(word, L"*." + word + L"*");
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
    else if (needs_->silent.contains(path.str()))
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
  bringWhatIsMade(geodatabase);
  if (run_.targets.isCopiedWhole(workspace.get())) return;
  target.isNeeded = true;
  target.workspace();
  check(workspace->get_DatasetNames(qiroDTAny, names.out()));
  bringNamed(geodatabase, *workspace, names.get());
  if (hasConnectionFile(geodatabase)) tellOfNamesWithOwner(geodatabase);
}

// Other tools make it, and it is not here yet: words name it like all that is.
void Program::bringWhatIsMade(const String& holder) {
  if (run_.tools.made.isEmpty()) return;
  const bool isOnServer = hasConnectionFile(holder);  // where isHere() asks nobody
  for (const std::wstring& word : needs_->words) {
    const String* const path = run_.tools.made.find(holder + L"/" + word);
    if (!path || (!isOnServer && isHere(run_, *path))) continue;
    const String now = FileSystemPath(packData(run_, *path)).GetFile();
    if (!isOnServer || now.CompareNoCase(String(word)) == 0) continue;
    if (isPlainWord(word))
      renamed_.insert(path->str());
    else
      tables_[word] = now;
  }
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
    if (std::ranges::any_of(needs_->words, [&](const std::wstring& word) {
          return word == with || word.ends_with(L"/" + with);
        }))
      said.push_back(with);
  }
  return said;
}

// "tre" + "es": what only a run puts together is made of words and numbers, and of as many at most.
bool Program::isMadeOfWords(std::wstring_view name, std::int32_t most) const {
  const auto isPiece = [&](std::wstring_view text) {
    return text.find_first_not_of(L"0123456789") == text.npos || needs_->words.contains(std::wstring(text));
  };
  for (std::size_t end = 1; most > 0 && end <= name.size(); ++end)
    if (isPiece(name.substr(0, end)) && (end == name.size() || isMadeOfWords(name.substr(end), most - 1)))
      return true;
  return false;
}

bool Program::isSaid(const String& name) const {
  String lower = name;
  lower.MakeLower();
  return needs_->words.contains(lower.str()) || isMadeOfWords(lower.view(), needs_->pieces) ||
         std::ranges::any_of(needs_->patterns, [&](const std::wstring& pattern) {
           return matchesWildcard(lower.view(), pattern);
         });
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
  for (const String& path : needs_->toolboxes) {
    const String copy = bringToolbox(path, *toolboxes), kept = run_.folders.placeOf(path);
    if (copy.IsEmpty()) continue;
    places_[path.str()] = copy;
    if (kept.IsEmpty() || kept == copy) continue;
    apart_.insert(path.str());
    if (std::ranges::count(needs_->unsure, path) > 0)
      warn(L"'" + nameOf(path_) + L"' opens the toolbox '" + path +
           L"'. That lies beside the others in the package: only its whole path leads to it.");
  }
  for (const String& name : needs_->tools) {
    ComPtr<IGPTool> tool;
    const KeptError quiet;
    if (SUCCEEDED(GeoprocessingUtil::OpenTool(geoprocessor.get(), toolboxes.get(), name, tool.out())) && tool)
      packTool(run_, tool);
  }
}

// For who has asked for the datasets that stay.
void Program::noteWhatStays() {
  for (const auto& said : needs_->paths)
    if (stays(said.path)) isKeptByReference(run_, said.path);
}

// Scripts may name what the open map shows, or only have the word.
void Program::bringLayers() {
  const auto tellOf = [&](const String& name) {
    if (MapOfTools::ofThread()) return;  // a document is packed, which has them itself
    const String words = L"A script may use '" + name + L"' of the open map: it comes along.";
    if (run_.tools.told.insert(words.str()).second) tell(words);
  };
  const auto layers = told(run_.utilities, &IGPUtilitiesMap::get_Layers);
  for (const auto& layer : elementsOf<ILayer>(layers)) {
    BString name;
    VARIANT_BOOL isValid = VARIANT_FALSE;
    if (layer) check(layer->get_Name(name.out())), check(layer->get_Valid(&isValid));
    if (isValid && isSaid(name.c_str())) packMapLayer(run_, layer, name.c_str(), true), tellOf(name.c_str());
  }
  const auto tables = told(run_.utilities, &IGPUtilitiesMap::get_StandaloneTables);
  for (const auto& table : elementsOf<IStandaloneTable>(tables)) {
    const String name = told(table, &IStandaloneTable::get_Name);
    if (!told(table, &IStandaloneTable::get_Valid) || !isSaid(name)) continue;
    // One that is locked or does not open stops nobody. It is opened first, as packing reports that as an error, by
    // which the tool that packs fails.
    const HRESULT hr = answer([&] {
      ComPtr<IUnknown> opened;
      if (const auto data = told(table, &IDataLayer::get_DataSourceName)) check(data->Open(opened.out()));
      packMapTable(run_, table, true);
    });
    if (hr == E_ABORT) throw hr;
    FAILED(hr) ? warnOnce(L"The table '" + name + L"' does not come along. " + takeErrorText())
               : tellOf(name);
  }
}

}  // namespace qiro::consolidation
