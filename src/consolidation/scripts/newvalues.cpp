#include "src/consolidation/scripts/newvalues.h"

#include <map>
#include <set>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scripting.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/relativepath.h"
#include "qiro/scripting/typetests.h"
#include "qiro/server/publishing.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/scripts/scriptcopies.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolboxes/values.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// Where a script lies: a file, or one that is kept in a toolbox or is one.
constexpr const wchar_t *kScriptFolder = L"sys.path[0]", *kToolboxFolder = L"tovask.env.packageWorkspace";

// A path in the package as its toolboxes see it; empty for one elsewhere.
String asSeenInPackage(const Session& session, const String& path) {
  String relative;
  if (!session.folders.hold(path) || !ConvertToRelativePath(session.folders.release(), path, relative))
    return {};
  if (relative.StartsWith(L".\\")) relative = relative.Mid(2);
  relative.Replace(L'\\', L'/');                                           // scripts open files with it
  const bool goesOn = path.Right(1) == L"/" && relative.Right(1) != L"/";  // "town.gdb/" and a name
  return goesOn ? relative + L"/" : relative;
}

String literalOf(const String& text) {
  BString literal;
  check(create<IScriptParser>(CLSID_ScriptParser)->MakeLiteral(text, literal.out()));
  return literal.c_str();
}

// A path in the package as a script says it, wherever the package lies.
String expressionFor(const Session& session, const String& path) {
  const String relative = asSeenInPackage(session, path);
  if (relative.IsEmpty()) return path;
  return String::formatted(L"os.path.join(tovask.env.packageWorkspace,%s)", literalOf(relative));
}

// "/" and "." are texts like others: what holds the script, the package or all of a user's files is never
// data.
bool holdsTooMuch(const Session& session, const String& folder, const String& scriptFolder) {
  const std::wstring place = canonicalPath(folder.view()) + L"/";
  const auto lies = [&](const String& path) {
    return !path.IsEmpty() && (canonicalPath(path.view()) + L"/").starts_with(place);
  };
  return holdsHome(folder) || lies(scriptFolder) || lies(session.folders.package());
}

// Gives the findings of one script their new values.
class NewTexts {
 public:
  NewTexts(Session& session, const ScriptInPackage& script)
      : session_(session),
        script_(script.path),
        fields_(session),
        home_(script.path.EndsWithNoCase(L".py") ? kScriptFolder : kToolboxFolder),
        openNames_(script.names),
        isModule_(script.isModule),
        said_(script.said) {
    places_.folder = FileSystemPath(script.path).GetPath();
    places_.outputs = &session.tools.outputs;
    places_.found = &session.tools.found;
  }

  void put(IArray* findings) {
    for (const auto& [workspace, words] : openNames_.words()) placeWords(workspace, words);
    for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
      std::int32_t flags = 0, length = 0;
      BString own;
      RunningTracker::goOn();
      check(finding->get_Flags(&flags));
      check(finding->get_Length(&length));
      check(finding->get_Text(own.out()));
      if (flags & qiroScriptFindingOpen) continue;
      const String text = textMeant(own.c_str(), session_.tools.toolboxFolder);
      takePlaces(*finding);
      String value;
      if (flags & qiroScriptFindingBegins) {
        value = beginning(*finding, text, flags);
      } else if (flags & qiroScriptFindingImport) {
        BString copy;  // as seen from the copy of this script
        check(finding->get_NewValue(copy.out()));
        const bool hasOwnFile = canonicalPath(copy.view()) != canonicalPath(text.view());
        if (hasOwnFile) copyScript(session_, text, copy.c_str(), &openNames_);
      } else if (flags & qiroScriptFindingWorkspace) {
        value = workspace(text);
      } else if (flags & qiroScriptFindingScratch) {
        value = GPCatalogPath(text).GetDatabase().IsEmpty() ? kScratchFolder : kScratchGDB;
      } else if (flags & qiroScriptFindingToolbox) {
        value = toolbox(text);
      } else if (flags & qiroScriptFindingTool) {
        value = tool(text);
      } else if (length == -1 && !namesFields(*finding)) {
        if (flags & qiroScriptFindingChanged) warnOfChange(text);
        if (openNames_.has(text)) said_.open.insert(text.str());
        if (!said_.open.contains(text.str())) value = settled(*finding, own.c_str(), text, flags);
        if (FileSystemPath(text).IsRelative()) warnOfName(*finding, text, flags, !value.IsEmpty());
      }
      if (!value.IsEmpty() && value != own.c_str()) check(finding->put_NewValue(value));
    }
    for (const auto& finding : elementsOf<IScriptFinding>(findings))
      if (namesFields(*finding)) putFields(*finding);  // when all data is known
  }
  ScriptFields takeFields() { return std::move(fields_); }

 private:
  // Where their data keeps its names in the package, the script goes on with that as its workspace.
  void placeWords(const String& workspace, const std::set<std::wstring>& words) {
    String home;
    if (openNames_.areMade() || isModule_) return;
    for (const String word : words) {
      ScriptPlaces places = places_;
      places.workspace = workspace;
      const String copy = packData(session_, dataPath(session_, places, word)), end = L"/" + word;
      const String database = GPCatalogPath(copy).GetDatabase();
      const String folder = !copy.EndsWithNoCase(end.view()) ? String()
                            : database.IsEmpty()             ? copy.Left(copy.GetLength() - end.GetLength())
                                                             : database;
      if (folder.IsEmpty() || (!home.IsEmpty() && home != folder)) return;
      home = folder;
    }
    homes_[workspace.str()] = home;
  }
  bool staysWord(const String& text) const {
    const auto words = openNames_.words().find(places_.workspace.str());
    return homes_.contains(places_.workspace.str()) && words->second.contains(text.str());
  }

  // It lies with the data that is read, and not where the package's scripts write.
  void warnOfChange(const String& text) {
    if (!staysOutside(text) && !made_.contains(placeOf(text)) && !dataPath(session_, places_, text).IsEmpty())
      tellOfChange(text);
  }
  void tellOfChange(const String& data) const {
    warn(L"The script '" + script_ + L"' changes '" + data +
         L"'. For that, the data in the package has to be writable.");
  }

  // Of data that the script may not find by it, or takes for a word.
  void warnOfName(IScriptFinding& finding, const String& text, std::int32_t flags, bool isPath) {
    const auto type = typeOf(finding);
    VARIANT_BOOL isData = toVariantBool(flags & qiroScriptFindingRead);
    if (type) check(session_.utilities->IsDatasetType(type.get(), &isData));
    if (!isData || flags & qiroScriptFindingOutput || staysOutside(text) || text.Find(L'%') >= 0) return;
    const bool isFound = isPath || said_.open.contains(text.str()) || said_.settled.contains(text.str()) ||
                         made_.contains(placeOf(text)) || !dataPath(session_, places_, text).IsEmpty();
    if (!isFound && places_.workspace.IsEmpty())
      warn(L"The script '" + script_ + L"' reads '" + text +
           L"' where only its run can tell. That does not come along, unless something else names it.");
    else if (isPath && flags & qiroScriptFindingSaid)
      warn(L"In the packed copy of '" + script_ + L"' the name '" + text +
           L"' has become the path of its data. The script uses the name for other things, too: look whether "
           L"that still works.");
  }

  // In effect where the finding stands.
  void takePlaces(IScriptFinding& finding) {
    BString workspace, scratch;
    check(finding.get_Workspace(workspace.out()));
    check(finding.get_ScratchWorkspace(scratch.out()));
    if (workspace != workspace_)
      places_.workspace = textMeant(workspace.c_str(), session_.tools.toolboxFolder);
    if (scratch != scratch_) places_.scratch = textMeant(scratch.c_str(), session_.tools.toolboxFolder);
    workspace_ = workspace, scratch_ = scratch;
  }

  static ComPtr<IGPDataType> typeOf(IScriptFinding& finding) {
    ComPtr<IGPDataType> type;
    check(finding.get_DataType(type.out()));
    return type;
  }
  // Mappings name their data, too.
  static bool namesFields(IScriptFinding& finding) {
    const auto type = typeOf(finding);
    return type && !isCalled(L"GPFieldMapping", *type) &&
           (GeoprocessingUtil::IsExpressionDataType(type.get()) ||
            GeoprocessingUtil::IsFieldDataType(type.get()));
  }
  void putFields(IScriptFinding& finding) const {
    std::int32_t flags = 0, length = 0;
    BString own;
    check(finding.get_Flags(&flags));
    check(finding.get_Length(&length));
    check(finding.get_Text(own.out()));
    if (length != -1) return;
    const String now = fields_.inText(own.c_str(), *typeOf(finding), flags & qiroScriptFindingCalculateField);
    if (now != own.c_str()) check(finding.put_NewValue(literalOf(now)));
  }

  // Of a path whose end only a run can tell: all that it may mean in that folder comes along.
  String beginning(IScriptFinding& finding, const String& text, std::int32_t flags) {
    const auto type = typeOf(finding);
    VARIANT_BOOL isData = toVariantBool(flags & (qiroScriptFindingRead | qiroScriptFindingOutput));
    BString expression;
    if (type) check(session_.utilities->IsDatasetType(type.get(), &isData));
    check(finding.get_OldVariable(expression.out()));
    const String folder = text.Left(text.GetLength() - 1);
    const bool isInDatabase = !GPCatalogPath(folder).GetDatabase().IsEmpty();
    if (!isData || staysOutside(folder)) return {};
    if (openNames_.isMade(expression)) {
      if (madeIn_.IsEmpty()) madeIn_ = folder;
      return madeIn_ != folder ? L"" : isInDatabase ? kScratchGDB : kScratchFolder;
    }
    if (!isFolder(folder.view()) && !isInDatabase) return {};
    if (!isInDatabase && holdsTooMuch(session_, folder, places_.folder)) return {};
    const String copy = packData(session_, folder);
    return copy.IsEmpty() ? copy : expressionFor(session_, copy);
  }

  // Data is named with its place in the package, wherever the workspace is. Who finds it there only as the
  // script runs needs all that is there. Packages may be read-only: nothing else is made there.
  String workspace(const String& path) {
    const bool isNeeded = isModule_ || openNames_.areIn(path);
    const bool isDatabase = !GPCatalogPath(path).GetDatabase().IsEmpty();
    if (isDatabase && !FileExists(path.view())) return kScratchGDB;  // the script makes it first
    if (!isDatabase && !isFolder(path.view())) return {};
    if (!isNeeded) said_.settled.insert(path.str());
    if (const auto home = homes_.find(path.str()); home != homes_.end())
      return expressionFor(session_, home->second);
    if (!isNeeded && openNames_.areMade()) return isDatabase ? kScratchGDB : kScratchFolder;
    if (!isNeeded) return home_;
    if (!isDatabase && holdsTooMuch(session_, path, places_.folder)) {
      warn(L"A script looks for data in '" + path + L"' as it runs: only what it names comes along.");
      return home_;
    }
    if (openNames_.areMade()) tellOfChange(path);  // it makes data there, too
    const String copy = packData(session_, path);
    return copy.IsEmpty() ? home_ : expressionFor(session_, copy);
  }

  String toolbox(const String& text) {
    const FileSystemPath given(text);
    const String path = given.IsRelative() ? places_.folder + L"/" + text : text;
    ComPtr<IUnknown> opened;
    if (text.FindNoCase(L"http") == 0 || !FileExists(path.view())) return {};
    check(query<IGPUtilitiesData>(session_.utilities)->OpenToolbox(path, opened.out()));
    const auto source = query<IGPToolbox>(opened);
    BString copy;
    check(toolboxes_->Add(source.get()));
    check(packagedToolbox(session_, source)->get_PathName(copy.out()));
    return expressionFor(session_, copy.c_str());
  }

  // One that is not here is not here for the script either. Personal geodatabases are no longer made.
  String tool(const String& name) {
    if (name.StartsWithNoCase(L"CreatePersonalGDB")) return L"CreateFileGDB_management";
    ComPtr<IGPTool> tool;
    const KeptError quiet;
    const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
    if (SUCCEEDED(GeoprocessingUtil::OpenTool(geoprocessor.get(), toolboxes_.get(), name, tool.out())) &&
        tool)
      packTool(session_, tool);
    return {};
  }

  String settled(IScriptFinding& finding, const String& own, const String& text, std::int32_t flags) {
    const bool isWord = staysWord(text);
    const String value = isWord ? String() : data(finding, own, text, flags);
    if (isWord || !value.IsEmpty()) said_.settled.insert(text.str());
    return value;
  }

  // `own` stands in the script, `text` is what it means.
  String data(IScriptFinding& finding, const String& own, const String& text, std::int32_t flags) {
    const auto type = typeOf(finding);
    if (const String name = ofMap(text, type); !name.IsEmpty()) return literalOf(name);
    const String place = packedPlace(text, type, flags);
    if (place.IsEmpty()) return cells(own, type, flags);
    const bool goesOn = text.Right(1) == L"/" && place.Right(1) != L"/";
    return expressionFor(session_, goesOn ? place + L"/" : place);
  }

  // A layer or table of the open map, as tools of the package name it.
  String ofMap(const String& text, const ComPtr<IGPDataType>& type) {
    const bool isNamed = type && GeoprocessingUtil::IsLayerOrTableViewType(type.get()) &&
                         (mapLayer(session_, text) || mapTable(session_, text));
    ComPtr<IGPValue> value;
    if (isNamed) check(type->CreateValue(text, value.out()));
    return value ? textOf(packValue(session_, value).get()) : String();
  }

  static bool isCalled(const wchar_t* name, IGPDataType& type) {
    BString own;
    check(type.get_Name(own.out()));
    return own == name;
  }

  // What the script makes, by where it was made before: what lies there now is of an earlier run.
  std::wstring placeOf(const String& text) const {
    GPCatalogPath place(FileSystemPath(text).IsRelative() ? places_.workspace : String());
    if (place.IsEmpty()) return canonicalPath(text.view());
    place.AppendFile(text);
    return canonicalPath(place.view());
  }

  // Where the tool finds it, or makes it; empty for a text that stays.
  String packedPlace(const String& text, const ComPtr<IGPDataType>& type, std::int32_t flags) {
    if (flags & qiroScriptFindingOutput) {
      if (type && isCalled(L"DEFolder", *type)) return staysOutside(text) ? String() : String(kScratchFolder);
      const StringArray paths = pathsIn(session_, places_, {.text = text, .isOutput = true, .type = type});
      if (paths.GetCount() == 1) made_.emplace(placeOf(text), paths[0]);
      return paths.GetCount() == 1 ? paths[0] : String();
    }
    if (const auto made = made_.find(placeOf(text)); made != made_.end()) return made->second;
    const String path = dataPath(session_, places_, text);
    const bool isPlainFolder = isFolder(path.view()) && GPCatalogPath(path).GetDatabase().IsEmpty();
    if (path.IsEmpty() || staysOutside(path) || session_.folders.hold(path)) return {};
    if (isPlainFolder && (!(flags & qiroScriptFindingInTool) || holdsTooMuch(session_, path, places_.folder)))
      return {};
    if (!session_.options.stagingLayout) packWhatShows(session_, path, L"", true);
    const String copy = packData(session_, path);
    if (!copy.IsEmpty()) fields_.add(path, copy);
    return copy;
  }

  // A tool takes lists and tables as one text. There the package has a name that no quotes can break.
  String cells(const String& text, const ComPtr<IGPDataType>& type, std::int32_t flags) {
    ComPtr<IGPValue> value;
    bool isChanged = false;
    if (type) type->CreateValue(text, value.out());
    forEachCell(value.get(), [&](IGPValue& cell, const ComPtr<IGPDataType>& cellType) {
      const String meant = textMeant(textOf(&cell), session_.tools.toolboxFolder);
      const String place = packedPlace(meant, cellType, flags);
      const String inPackage = asSeenInPackage(session_, place);
      if (place.IsEmpty()) return;
      ComPtr<IGPMessage> refusal;
      check(cell.SetAsText(inPackage.IsEmpty() ? place : String(kPackageWorkspace) + L"/" + inPackage,
                           refusal.out()));
      isChanged = true;
    });
    if (const auto mapping = query<IGPFieldMapping>(value); mapping && isChanged)
      renameInputs(*mapping, *type);
    return isChanged ? literalOf(textOf(value.get())) : String();
  }

  void renameInputs(IGPFieldMapping& mapping, IGPDataType& type) const {
    forEachInput(mapping, [&](IGPFieldMap& map, std::int32_t input) {
      BString name;
      check(map.get_InputFieldName(input, name.out()));
      check(map.put_InputFieldName(input, fields_.inText(name.c_str(), type, false)));
    });
  }

  Session& session_;
  const String script_;
  ScriptFields fields_;
  const String home_;  // as the script says it
  const OpenNames& openNames_;
  const bool isModule_;  // what it sets holds for others too
  ToolState::SaidNames& said_;
  ScriptPlaces places_;
  std::map<std::wstring, String> homes_;  // in the package, by the workspaces of the script
  BString workspace_, scratch_;           // as the script says those of `places_`
  std::map<std::wstring, String> made_;
  String madeIn_;  // the folder in which a run makes data under names of its own
  ComPtr<IArray> toolboxes_ = create<IArray>(CLSID_Array);
};

}  // namespace

ScriptFields putNewValues(Session& session, const ScriptInPackage& script, IArray& findings) {
  NewTexts texts(session, script);
  texts.put(&findings);
  return texts.takeFields();
}

}  // namespace qiro::consolidation
