/*
 * Works out which variables of a model stay open until a run, and packs data whose names contain
 * them. openVariables and outputPlaces read the model and its tool, while isOpen,
 * liesInOutputPlace and packOpenValue rely on what run.inHand holds, so that has to describe the
 * model at hand before they are called. packOpenValue splits a path at the last slash before its
 * first open variable. The part in front is resolved with the settings and packed, and the part
 * behind keeps its variables for the run to fill.
 */
#include "src/consolidation/toolboxes/opendata.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/valuetext.h"
#include "platform/os/directorycursor.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/stringarray.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/models.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/values.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// Where the text has the first variable that only a run fills; -1 for none.
int placeOfOpen(const PackageRun& run, const String& text) {
  int first = -1;
  // The names come in the order of the set and not of the text, so all of them are tried. In
  // "%y%/%x%" the variable x is found at 4 first, and y then moves the answer to 0.
  for (const String& name : run.inHand.openVariables)
    if (const int at = text.FindNoCase((L"%" + name + L"%").view()); at >= 0 && (first < 0 || at < first))
      first = at;
  return first;
}

String withSettings(const PackageRun& run, const String& text) {
  // Fills in what the settings know. An expander that answers with nothing leaves the text as it
  // was.
  BString filled;
  const auto variables = query<IGPVariableManager>(run.inHand.settings);
  check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
            ->Expand(text, variables.get(), filled.out()));
  return filled.IsEmpty() ? text : String(filled.c_str());
}

// "lots_%year%.shp" is "lots_*.shp".
String patternOf(String name, const std::set<String, LessNoCase>& variables) {
  // Each replacement takes the name and its two percent signs, so the text gets shorter and the
  // loop ends. In "lots_%year%.shp" the variable is at 5, and the rest goes on at 5 + 4 + 2 = 11
  // with ".shp".
  for (const String& variable : variables)
    for (int at; (at = name.FindNoCase((L"%" + variable + L"%").view())) >= 0;)
      name = name.Left(at) + L"*" + name.Mid(at + variable.GetLength() + 2);
  return name;
}

// The folder of the copies of all files with such names; empty where they do not keep them.
String packFilesLike(PackageRun& run, const String& folder, const String& pattern) {
  String copies;
  for (DirectoryCursor entries(folder.view(), pattern.view()); entries.Next();) {
    // The value will name all copies by one folder and the variable, so that works only if they
    // share a folder and keep their names. One that differs makes the answer empty, though the
    // files before it are packed by then.
    const FileSystemPath copy(packData(run, folder + L"/" + entries.GetName()));
    const bool isApart = !copies.IsEmpty() && copies != copy.GetPath();
    if (isApart || copy.GetFile() != entries.GetName()) return {};
    copies = copy.GetPath();
  }
  return copies;
}

}  // namespace

namespace {

// What its user calls the parameters; a model's variables are called so, too.
std::vector<String> shownNames(IGPTool& tool) {
  ComPtr<IArray> parameters;
  std::vector<String> names;
  check(tool.get_ParameterInfo(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    BString name;
    check(parameter->get_DisplayName(name.out()));
    names.emplace_back(name.c_str());
  }
  return names;
}

// The model's own variables stand among its settings.
void addStrangersIn(IGPValue* value, IGPEnvironmentManager& own, std::set<String, LessNoCase>& names) {
  ComPtr<IStringArray> used;
  check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
            ->GetVariableNames(textOf(value), used.out()));
  for (const String& name : StringArray(used.get())) {
    ComPtr<IGPEnvironment> known;
    // A name counts as known only if the search both succeeds and hands out an environment.
    if (own.FindEnvironment(name, known.out()) != S_OK || !known) names.insert(name);
  }
}

}  // namespace

std::set<String, LessNoCase> openVariables(IGPTool& tool, IToolModel& model) {
  std::set<String, LessNoCase> names;
  ComPtr<IGPVariableManager> manager;
  ComPtr<IEnumGPVariable> variables;
  check(model.get_VariableManager(manager.out()));
  const auto own = query<IGPEnvironmentManager>(manager);
  check(model.get_Variables(variables.out()));
  for (const ComPtr<IGPVariable>& variable : elementsOf(variables))
    addStrangersIn(query<IGPValue>(variable).get(), *own, names);
  for (const String& name : shownNames(tool)) names.insert(name);
  for (const ModelValue& each : valuesIn(model)) {
    BString name;
    // The loop above has searched the texts of the model's variables already. Here a variable
    // matters only as an output, because its process fills it, and other values have their own
    // texts searched.
    const auto variable = query<IGPVariable>(each.value);
    if (variable && each.isOutput) check(variable->get_Name(name.out())), names.insert(name.c_str());
    if (!variable) addStrangersIn(each.value.get(), *own, names);
  }
  return names;
}

namespace {

// "folder" of "%folder%/lots.shp"; empty for other texts.
String variableInFront(const String& text) {
  // In "%folder%/lots.shp" the second percent sign is at 7, and the six characters from 1 are the
  // name. "%%/lots.shp" fails as its end is 1, and "%folder%" alone fails as no slash follows.
  const int end = text.StartsWith(L"%") ? text.Find(L'%', 1) : -1;
  const bool isPlace =
      end > 1 && end + 1 < text.GetLength() && (text.GetAt(end + 1) == L'/' || text.GetAt(end + 1) == L'\\');
  return isPlace ? text.Mid(1, end - 1) : String();
}

}  // namespace

std::set<String, LessNoCase> outputPlaces(IGPModelTool& tool) {
  std::set<String, LessNoCase> ofInputs, ofOutputs, places;
  ComPtr<IToolModel> model;
  check(tool.get_Model(model.out()));
  for (const ModelValue& each : valuesIn(*model)) {
    ComPtr<IGPValue> own;
    check(GPFunctionBase::UnpackGPValue(each.value.get(), own.out()));
    if (own) (each.isOutput ? ofOutputs : ofInputs).insert(variableInFront(textOf(own.get())));
  }
  // One input below the same variable is enough to rule it out, since the folder then also says
  // where data is read. With the output "%out%/a.shp" and the input "%in%/b.shp" only "out" can
  // qualify.
  for (const String& name : shownNames(*query<IGPTool>(&tool)))
    if (ofOutputs.contains(name) && !ofInputs.contains(name)) places.insert(name);
  return places;
}

// Needs the path as it is written: once the settings are filled in, no variable stands in front
// any more.
bool liesInOutputPlace(const PackageRun& run, const String& path) {
  return run.inHand.outputPlaces.contains(variableInFront(path));
}

ComPtr<IGPValue> scratchPlaceLike(const ComPtr<IGPValue>& value) {
  const String text = textOf(value.get());
  if (text.IsEmpty() || staysOutside(text)) return value;
  // The kind of place follows from the old path: what lies in a geodatabase gets the scratch
  // geodatabase, and all else the scratch folder.
  return sameKindAt(value, GPCatalogPath(text).GetDatabase().IsEmpty() ? kScratchFolder : kScratchGDB);
}

bool isOpen(const PackageRun& run, const ComPtr<IGPValue>& value) {
  const bool isData = query<IDataElement>(value) || query<IGPLayer>(value) || query<IGPTableView>(value);
  // Texts and numbers with such a variable are not data and never count as open. Existence is
  // asked last, only for data that has an open variable in its text.
  return isData && placeOfOpen(run, textOf(value.get())) >= 0 && !exists(run, value);
}

ComPtr<IGPValue> packOpenValue(PackageRun& run, const ComPtr<IGPValue>& value) {
  String text = textOf(value.get());
  text.Replace(L'\\', L'/');
  // Needs a text in which isOpen has found a variable. For "d/t.gdb/r_%y%" the variable is at 10
  // and the slash before it at 7, which gives the folder "d/t.gdb" and the rest "r_%y%".
  const int place = placeOfOpen(run, text), end = text.Left(place).ReverseFind(L'/');
  const String folder = end < 0 ? String() : withSettings(run, text.Left(end)), rest = text.Mid(end + 1);
  const String database = GPCatalogPath(folder).GetDatabase();
  String copy;
  // Without a folder in front there is nowhere to search, and a folder that stays outside or is in
  // the package already needs no copy.
  if (folder.IsEmpty() || staysOutside(folder) || run.folders.hold(folder)) return value;
  if (database.IsEmpty()) {
    // Only the first part behind the folder is matched with files. For "y_%year%/lots.shp" all
    // entries like "y_*" are packed whole, and "/lots.shp" is still in the rest.
    const int next = rest.Find(L'/');
    const String name = next < 0 ? rest : rest.Left(next);
    const String pattern = patternOf(name, run.inHand.openVariables);
    // "%which%" alone may be anything: the preset comes along.
    copy = packFilesLike(run, folder, pattern == L"*" ? withSettings(run, name) : pattern);
  } else if (FileExists(database.view())) {
    copy = packData(run, database);
    // The geodatabase goes as a whole, since any of its tables may be meant. What lies between it
    // and the name is put back: "/roads" for the folder "d/t.gdb/roads".
    if (!copy.IsEmpty()) copy += folder.Mid(database.GetLength());
  }
  if (copy.IsEmpty()) warn(L"What '" + text + L"' is only a run can tell: nothing comes along for it.");
  return sameKindAt(value, (copy.IsEmpty() ? placeOfMissing(run, folder) : copy) + L"/" + rest);
}

}  // namespace qiro::consolidation
