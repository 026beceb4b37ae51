/*
 * Works out which data the texts of a script mean, given the workspace, scratch place and folder
 * in force there. pathsIn makes a value of the text by the parameter's type, has forEachCell take
 * lists, tables and field mappings apart, and lets addPath settle each piece. addPath looks for
 * existing data with dataPath and leads outputs to the scratch places by way of placeOfOutput and
 * outputPath. textMeant stands apart: it resolves the expressions by which packaged scripts name
 * data from their toolbox's folder, without looking whether that data exists.
 */
#include "src/consolidation/scripts/scripttexts.h"

#include <filesystem>
#include <functional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/scripting.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/text/told.h"
#include "qiro/scripting/typetests.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/scratchplaces.h"

namespace qiro::consolidation {
namespace {

using CellWork = std::function<void(IGPValue& cell, const ComPtr<IGPDataType>& type)>;

// The result of the call is not looked at: an element without a catalog path tells enough. A path
// with a connection file is then handed back as given and so still counts as found.
String pathOfDataAt(const PackageRun& run, const String& path) {
  const KeptError quiet;
  ComPtr<IDataElement> element;
  run.utilities->MakeDataElement(path, nullptr, element.out());
  const String found = told(element, &IDataElement::get_CatalogPath);
  return found.IsEmpty() && hasConnectionFile(path) ? path : found;
}

// Without a folder it is made in the workspace. Files that a script writes itself are not.
String placeOfOutput(const ScriptPlaces& places, const String& path) {
  if (!FileSystemPath(path).GetPath().IsEmpty() || places.workspace.IsEmpty()) return path;
  GPCatalogPath whole(places.workspace);
  whole.AppendFile(path);
  return whole;
}

// What a tool of the package makes lies in the scratch places, under the same name.
String outputPath(const String& path, IGPDataType* type) {
  // A bare name has no folder and serves as its own, which is how a layer is known: "roads_lyr"
  // gives the same folder and name, and with a layer's type it yields no path. In the scratch
  // workspace the ending decides where an output goes: "out.shp" lies outside the database, "out"
  // inside. Elsewhere it depends on whether the folder belongs to a database.
  const GPCatalogPath whole(path);
  const String folder = whole.GetPath().IsEmpty() ? path : whole.GetPath(), name = whole.GetFile();
  const bool isLayer = name.CompareNoCase(folder) == 0 && GeoprocessingUtil::IsLayerOrTableViewType(type);
  const bool isScratch = startsWithPlace(folder, kScratchWorkspace);  // of either kind
  if (path.IsEmpty() || isLayer || (staysOutside(folder) && !isScratch)) return {};
  const bool isFile = name.EndsWithNoCase(L".shp") || name.EndsWithNoCase(L".dbf");
  const bool inDatabase = isScratch ? !isFile : !GPCatalogPath(folder).GetDatabase().IsEmpty();
  return ScratchPlaces().of(path, inDatabase);
}

// Settles one text. A known type tells whether it names data; without one, it does if something
// was found or if the script writes it itself. An output "roads" that is not found, with the
// workspace "/data/city.gpkg", first becomes "/data/city.gpkg/roads" and then goes through
// outputPath. When that gives an empty path, nothing is listed.
void addPath(const PackageRun& run, const ScriptPlaces& places, const ScriptText& text, StringArray& paths) {
  const String found = dataPath(run, places, text.text);
  const String path = found.IsEmpty() ? text.text : found;
  const bool isWrittenFile = text.isOutput && !text.type;
  if (isWrittenFile && FileSystemPath(text.text).IsRelative()) return paths.Add(text.text), void();
  const bool isData = text.type ? namesData(text.type.get()) : isWrittenFile || !found.IsEmpty();
  const String meant =
      isData && text.isOutput ? outputPath(placeOfOutput(places, path), text.type.get()) : path;
  if (!meant.IsEmpty()) paths.Add(meant);
}

// Goes through what a list, a table or a field mapping names: who changes a cell changes the value. False for
// a value that is none of these. The type is null where nobody knows it.
bool forEachCell(IGPValue* value, const CellWork& work) {
  const bool isList = static_cast<bool>(query<IGPMultiValue>(value));
  const PartChange onData = [&](const ValuePart& part) -> ComPtr<IGPValue> {
    ComPtr<IGPDataType> type = part.type;
    if (isList) check(part.value->get_DataType(type.out()));
    // Empty cells, and those whose type is known to name no data, are passed over. A cell of
    // unknown type is still handed on, for addPath to judge by what it finds.
    if (!isFilled(part.value.get()) || (type && !namesData(type.get()))) return nullptr;
    work(*part.value, type);
    return part.value;
  };
  return query<IGPFieldMapping>(value) ? changeParts(value, onData) : changeMembers(value, onData);
}

}  // namespace

String textMeant(const String& text, const String& toolboxFolder) {
  const String inPackage = L"os.path.join(tovask.env.packageWorkspace,";
  const String declared = String(kPackageWorkspace) + L"/";
  // With the toolbox in "/tools", the rest "../data/roads.shp" becomes "/data/roads.shp". A text
  // with ";" is left as it is, since cutting off one prefix would resolve just the first of
  // several paths.
  if (text.StartsWithNoCase(declared.view()) && text.Find(L';') < 0) {
    const std::filesystem::path whole =
        toSystemPath(toolboxFolder.view()) / toSystemPath(text.Mid(declared.GetLength()).view());
    return fromUtf8(whole.lexically_normal().string());
  }
  if (!text.StartsWithNoCase(inPackage.view())) return text;
  ComPtr<IArray> findings;
  std::filesystem::path path = toSystemPath(toolboxFolder.view());
  // With its opening cut off and "path = (" put before it, the rest is a small assignment, closed
  // by the expression's own bracket. The parts found in it are joined in turn: ".." and
  // "roads.gpkg" below "/tools" make "/roads.gpkg".
  check(create<IScriptParser>(CLSID_ScriptParser)
            ->Parse(L"", L"path = (" + text.Mid(inPackage.GetLength()), VARIANT_FALSE, nullptr,
                    findings.out()));
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    std::int32_t length = 0;
    BString part;
    check(finding->get_Length(&length));
    check(finding->get_Text(part.out()));
    if (length != -1) path /= toSystemPath(part.view());
  }
  return fromUtf8(path.lexically_normal().string());
}

// The process's own folder has no part in it: the script does not run there.
String dataPath(const PackageRun& run, const ScriptPlaces& places, const String& text) {
  const FileSystemPath given(text);
  // Joined to a place, a text such as "." or "../" would name a folder that exists, and a mere
  // word would pass for data.
  if (text.str().find_first_not_of(L"./\\ ") == std::wstring::npos && given.IsRelative())
    return {};  // "." is a word
  const bool isWhole = !given.IsRelative() || staysOutside(text) || text.StartsWith(L"%");
  if (isWhole) return pathOfDataAt(run, text);
  // The scratch place stands in while no workspace is set; it is not a further try after one. The
  // first place with such data wins: a "roads.shp" in both the workspace and the script's folder
  // means the workspace's.
  for (const String& place :
       {places.workspace.IsEmpty() ? places.scratch : places.workspace, places.folder}) {
    if (place.IsEmpty()) continue;
    GPCatalogPath path(place);
    path.AppendFile(text);
    if (const String found = pathOfDataAt(run, path); !found.IsEmpty()) return found;
  }
  return {};
}

StringArray pathsIn(const PackageRun& run, const ScriptPlaces& places, const ScriptText& text) {
  StringArray paths;
  ComPtr<IGPValue> value;
  if (text.text.IsEmpty()) return paths;
  if (text.type) text.type->CreateValue(text.text, value.out());
  // A cell shares the direction of the whole text but brings its own type, so a table may mix data
  // with numbers.
  const bool hasCells = forEachCell(value.get(), [&](IGPValue& cell, const ComPtr<IGPDataType>& type) {
    addPath(run, places, {textOf(&cell), text.isOutput, type}, paths);
  });
  if (!hasCells) addPath(run, places, text, paths);
  return paths;
}

}  // namespace qiro::consolidation
