/*
 * Makes, for a tool's value, one that names packed data. packValue is the way in: it hands
 * containers back to itself part by part, and single values to packSingle, which settles variables
 * and paths relative to the toolbox. packKnown then asks a row of answers in turn, and copied
 * deals with what none of them took. Null from an answer means "not mine", while the given value
 * itself means "stays as it is"; later steps compare objects to tell the two apart. What earlier
 * steps made and the toolbox's folder are read from run.inHand, which must be filled before.
 */
#include "src/consolidation/toolboxes/values.h"

#include "platform/carto/layerrows.h"
#include "platform/carto/mapoftools.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/recordset.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/samerows.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/relativepath.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/scripts/scripttexts.h"
#include "src/consolidation/toolboxes/fieldtexts.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/ownrows.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/steplayers.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

// Tries sameRowsAt first, and lets the value's data type read the path only when that gives
// nothing. The name that the old value went by is kept; callers that know a better one for the
// copy set it afterwards.
ComPtr<IGPValue> sameKindAt(const ComPtr<IGPValue>& value, const String& path) {
  ComPtr<IGPDataType> type;
  auto made = sameRowsAt(value, path);
  check(value->get_DataType(type.out()));
  // Only S_OK with an object counts: other success codes, or a null object, fail here rather than
  // leave a value that still names the old place.
  if (!made && (type->CreateValue(path, made.out()) != S_OK || !made))
    throw Failure{E_FAIL, L"The copy '" + path.str() + L"' cannot take the place of '" +
                              textOf(value.get()).str() + L"'."};
  keepSaidName(made.get(), saidNameOf(value.get()));
  return made;
}

namespace {

// The layer or table that the value holds, of whatever map; else the open map's, when the value means one.
template <class Item>
ComPtr<Item> itemOf(const PackageRun& run, const ComPtr<IGPValue>& value, ComPtr<Item> (*ofMap)(IGPValue*)) {
  // A layer object that the value itself carries is taken unasked. One found in the open map must
  // pass isMeantBy, since it may merely share the name.
  const auto own = query<Item>(layerObjectOf(value.get()));
  const auto found = own ? own : ofMap(value.get());
  return own || isMeantBy(run, value.get(), found.get()) ? found : nullptr;
}

// Null only if neither a layer nor a table was found, so that the next answer is asked. A value
// that could be both is taken as a layer, and the table is then not looked up.
ComPtr<IGPValue> packFromMap(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  const String name = wordsOf(value.get());
  const auto layer = query<IGPLayer>(value) ? itemOf(run, value, mapLayer) : nullptr;
  const auto table = query<IGPTableView>(value) && !layer ? itemOf(run, value, mapTable) : nullptr;
  if ((layer || table) && use.withData) recordNeedsOfRows(run, value.get());
  if (layer) {
    const auto copy = packMapLayer(run, layer, name, use.withData);
    // Noted even without data: the caller learns which layer belongs to the parameter, though the
    // value itself is returned as it came.
    run.inHand.parameterLayers.push_back({use.parameter, query<IUnknown>(copy)});
    return use.withData ? valueOfPacked(run, value, query<IUnknown>(copy).get(),
                                        nameInPackage(run, *copy, name), !use.withMemory)
                        : value;
  }
  if (table) {
    const auto copy = query<IUnknown>(packMapTable(run, table, use.withData));
    return use.withData ? valueOfPacked(run, value, copy.get(), nameOfLayer(copy.get()), !use.withMemory)
                        : value;
  }
  return nullptr;
}

// Failures of the utilities are not checked: they show as a null element, which copied reads as
// nothing being there to describe.
ComPtr<IDataElement> elementOf(const PackageRun& run, const ComPtr<IGPValue>& value) {
  const KeptError quiet;
  if (const auto own = query<IDataElement>(value)) return own;
  ComPtr<IDataElement> element;
  const String text = textOf(value.get());
  // Behind a layer's file a raster tool has noted the data alone, without what is joined to it.
  if (query<IGPLayer>(value) && text.EndsWithNoCase(L".lyr"))
    run.utilities->MakeDataElement(text, nullptr, element.out());
  else if (query<IGPLayer>(value) || query<IGPTableView>(value))
    run.utilities->DecodeDataElement(value.get(), element.out());
  return element;
}

// Relative texts are no whole paths, and neither are places that staysOutside names, so neither
// kind is looked for on disk by those who ask this.
bool isWholePath(const String& text) { return !GPCatalogPath(text).IsRelative() && !staysOutside(text); }

// Null for values that are no files of services.
ComPtr<IGDSData> fileOf(const ComPtr<IGPValue>& value) {
  ComPtr<IGDSData> data;
  if (const auto file = query<IGPDataFile>(value)) check(file->get_Data(data.out()));
  if (const auto raster = query<IGPRasterData>(value)) check(raster->get_Data(data.out()));
  return data;
}

// The same value for another place: a text, or a file by its address.
ComPtr<IGPValue> withText(const ComPtr<IGPValue>& value, const String& text) {
  // The value must be a string or have a file behind it, as fileOf tells; packText makes sure of
  // that with takesPlace.
  const auto copy = cloneOf(value);
  if (const auto own = query<IGPString>(copy)) return check(own->put_Value(text)), copy;
  // The data object is cloned too and put into the copy. Otherwise put_URL would work on the
  // object that was got from the given value.
  const auto data = cloneOf(fileOf(value));
  check(data->put_URL(text));
  if (const auto file = query<IGPDataFile>(copy)) check(file->putref_Data(data.get()));
  if (const auto raster = query<IGPRasterData>(copy)) check(raster->putref_Data(data.get()));
  return copy;
}

// Declared ahead because packListInText and packText call each other: a list is split, and each
// member is packed as a text of its own.
ComPtr<IGPValue> packText(PackageRun& run, const ComPtr<IGPValue>& value);

// Several paths in one text, as scripts take lists; null for other texts.
ComPtr<IGPValue> packListInText(PackageRun& run, const ComPtr<IGPValue>& value) {
  // Only strings are split, and only if no file has the whole text as its name, since file names
  // may hold semicolons. In C:\a.shp;C:\b.shp the first semicolon is at 8, so the text is tried as
  // a list; one at 0 would not do.
  ComPtr<IGPValue> list;
  const String text = textOf(value.get());
  const auto type =
      query<IGPString>(value) && isWholePath(text) && text.Find(L';') > 0 && !FileExists(text.view())
          ? dataTypeByName(L"GPMultiValue(GPString)")
          : nullptr;
  if (!type || type->CreateValue(text, list.out()) != S_OK) return nullptr;
  changeMembers(list.get(), [&](const ValuePart& part) { return packText(run, part.value); });
  return withText(value, textOf(list.get()));
}

// What is a text for its tool stays one. Where it says where data lies, it says so in the package; only tools
// of toolboxes know where that is.
ComPtr<IGPValue> packText(PackageRun& run, const ComPtr<IGPValue>& value) {
  // The order of the questions matters: lists first, since a list as a whole names no place; then
  // data that stays with its server; then what lies here or at least names a folder of this
  // machine. Only what is left is searched for mentions.
  const String text = textOf(value.get());
  const GPCatalogPath path(text);
  String relative;
  if (const auto packed = packListInText(run, value)) return packed;
  // The answer of isKeptByReference is not used: the value stays the same either way.
  if (isWholePath(text) && staysWithServer(run, text)) return isKeptByReference(run, text), value;
  const String parent = FileSystemPath(text).GetPath();
  const bool isHere =
      isWholePath(text) && (path.Exists() || !dataPath(run, {}, text).IsEmpty() || isMadeByTools(run, text));
  // Catches paths to things not there yet: for C:\data\new.shp it is enough that C:\data is a
  // folder. Parents of a single character, such as a lone slash, do not count.
  const bool namesMachine = isWholePath(text) && parent.GetLength() > 1 && isFolder(parent.view());
  if (!isHere && !namesMachine) return warnOfMention(run, L"The text '" + text + L"'", text.str()), value;
  // A folder that is itself a database, or lies in one, is packed as data; other folders are not,
  // as that could take in anything below them.
  const bool isPlainFolder = isFolder(text.view()) && path.GetDatabase().IsEmpty();
  const bool takesPlace = query<IGPString>(value) || fileOf(value);
  const bool isFound = isHere && takesPlace && !isPlainFolder && !run.inHand.toolboxFolder.IsEmpty();
  const String copy = isFound ? packData(run, text) : String();
  // The copy must lie in the folders of this run and have a path relative to the release folder.
  // If not, the text stays unchanged and a warning says so.
  if (!run.folders.hold(copy) || !ConvertToRelativePath(run.folders.release(), copy, relative)) {
    warn(L"The text '" + text + L"' goes along as it is, without what lies there.");
    return value;
  }
  // Scripts get forward slashes: data\town.gdb becomes data/town.gdb, behind the package's
  // workspace and one more slash.
  relative.Replace(L'\\', L'/');
  return withText(value, String(kPackageWorkspace) + L"/" + relative);
}

bool isData(const ComPtr<IGPValue>& value) {
  return query<IDataElement>(value) || query<IGPLayer>(value) || query<IGPTableView>(value);
}

// What an earlier process makes is read where the package makes it, also when it lies here since the last
// run.
ComPtr<IGPValue> madeBefore(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  // Nothing is copied here. The value is pointed at the scratch place where the packaged step will
  // write, which needs the earlier process to have entered its output in madeHere.
  if (run.inHand.madeHere.empty() || !use.withData) return nullptr;
  const String found = pathBehindName(value.get());
  // Both ways end in a canonical path, the form that madeHere is searched by. An empty place, as
  // for data in memory, matches nothing.
  const std::wstring place = found.IsEmpty() ? placeOf(value) : canonicalPath(found.view());
  if (place.empty() || !run.inHand.madeHere.contains(place)) return nullptr;
  const GPCatalogPath path(found.IsEmpty() ? textOf(value.get()) : found);
  const String copy = scratchPlaceOf(run, path);
  const auto made = sameKindAt(value, copy);
  keepSaidName(made.get(), saidNameOfCopy(value.get(), path, copy));
  return made;
}

// A layer that an earlier step of the model makes of its data.
ComPtr<IGPValue> layerOfStep(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  return use.withData ? packLayerOfStep(run, value) : nullptr;
}

// On a server that does not answer now.
ComPtr<IGPValue> outOfReach(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  if (!use.withData || !isData(value)) return nullptr;
  const String text = textOf(value.get());
  // Whether the data exists is asked last, and only for paths through a connection file outside
  // the run's own folders, because it can mean waiting for a server.
  const bool isOnServer = isWholePath(text) && hasConnectionFile(text) && !run.folders.hold(text);
  return isOnServer && !exists(run, value) ? sameKindAt(value, packData(run, text)) : nullptr;
}

// Three outcomes: null hands the value on, the value itself means it stays without a word, and a
// warning goes with data that is lost. What tools make is handed on, since it is absent only until
// they run.
ComPtr<IGPValue> missing(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  if (!use.mayBeMissing || !isData(value) || exists(run, value)) return nullptr;
  const String text = textOf(value.get());
  if (!isWholePath(text) || run.folders.hold(text) || staysWithServer(run, text)) return value;
  if (isMadeByTools(run, text)) return nullptr;
  warn(L"'" + text + L"' is not there, and does not come along.");
  return use.withData ? sameKindAt(value, placeOfMissing(run, text)) : value;
}

// In memory, or in the scratch places.
bool isMadeAnew(PackageRun& run, const ComPtr<IGPValue>& value, const String& path, const ValueUse& use) {
  // Data in memory is refused here unless both withData and withMemory are set; only then does
  // copied go on to pack it. The warning is for data that exists now and would be gone in the
  // package.
  const bool isHeld = isInMemory(path) && use.withData;
  if (isHeld && !use.withMemory && use.mayBeMissing && exists(run, value))
    warn(L"'" + path + L"' is only in the memory of this process, and does not come along.");
  return staysOutside(path) && !(isHeld && use.withMemory);
}

// Of the raster that a cell size is of. Null for other texts.
ComPtr<IGPValue> packStoredPath(PackageRun& run, const ComPtr<IGPValue>& value) {
  BString path;
  const auto copy = cloneOf(value);
  const auto stored = query<IGPStoredPath>(copy);
  // A text without a stored path gives null, and so does a path where nothing is found, so that
  // copied can still treat it as a text. The path is changed in the clone alone.
  if (!stored || FAILED(stored->get_Path(path.out())) || !isWholePath(path.c_str())) return nullptr;
  if (!GPCatalogPath(path.c_str()).Exists() && dataPath(run, {}, path.c_str()).IsEmpty()) return nullptr;
  check(stored->put_Path(packData(run, path.c_str())));
  return copy;
}

// Takes the path from the data element if there is one, else from the text. The steps that only
// look things up come before the second check of withData, so they also run when nothing is to be
// copied.
ComPtr<IGPValue> copied(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  BString name;
  const auto element = elementOf(run, value);
  // Without an element there is nothing to look up, and without data nothing to copy.
  if (!element && !use.withData) return value;
  if (const auto packed = element ? nullptr : packStoredPath(run, value)) return packed;
  // Nothing is there, or not yet.
  const String text = element || !isData(value) ? String() : textOf(value.get());
  const String meant = text.IsEmpty() ? text : pathMeant(run, text);
  // Names that are neither whole paths nor outputs of tools are treated as plain text.
  if (!element && !isWholePath(text) && !isMadeByTools(run, meant)) return packText(run, value);
  if (element) check(element->get_CatalogPath(name.out()));
  const String path = element ? String(name.c_str()) : meant;
  if (path.IsEmpty() || isMadeAnew(run, value, path, use)) return value;
  if (!run.options.stagingLayout && !MapOfTools::ofThread())
    packWhatShows(run, path, use.parameter, use.withData);
  if (!use.withData) return value;
  recordNeedsOfRows(run, value.get());
  const String copy = packData(run, pathMeant(run, path));
  // No copy, or one where the data already lies: returning the same object tells packSingle that
  // nothing was moved.
  if (copy.IsEmpty() || copy == textOf(value.get())) return value;
  const auto packed = withRowsOf(run, value, sameKindAt(value, copy));
  // Comes last, because sameKindAt has already put the old value's name on the new one.
  keepSaidName(packed.get(), saidNameOfCopy(value.get(), path, copy));
  return packed;
}

// The first that has an answer; else what the value names is copied.
constexpr ComPtr<IGPValue> (*kAnswers[])(PackageRun&, const ComPtr<IGPValue>&, const ValueUse&) = {
    madeBefore,   // by another process of the model
    packFromMap,  // a layer or table that the map shows
    layerOfStep, outOfReach, missing,
};

// The order of the answers counts. madeBefore comes first, or output left from the last run would
// be packed as if it were input; missing comes last, or data on a silent server would be reported
// as lost.
ComPtr<IGPValue> packKnown(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  for (const auto answer : kAnswers)
    if (const auto packed = answer(run, value, use)) return packed;
  return copied(run, value, use);
}

// Values may say where data lies as seen from their toolbox.
ComPtr<IGPValue> packSingle(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  const String text = textOf(value.get());
  // Names with variables, such as %folder%\roads.shp. Those that a step makes under that very text
  // skip this, and madeBefore finds them.
  if (use.withData && text.Find(L'%') >= 0 && !run.inHand.madeHere.contains(placeOf(value))) {
    if (isOpen(run, value)) return packOpenValue(run, value);
    const auto filled = withVariables(run, value);
    // Starts again with the filled text only if filling changed something and the data is there;
    // otherwise the text goes on with its percent signs.
    if (!isSameObject(filled, value) && exists(run, filled)) return packSingle(run, filled, use);
  }
  const String& folder = run.inHand.toolboxFolder;
  const GPCatalogPath place(folder.IsEmpty() ? text : textMeant(text, folder));
  const String database = place.GetDatabase();
  // Only texts that change when read from the toolbox's folder count. Inside a database the file
  // asked for is the database: for Town.gdb/roads seen from /tools, that is /tools/Town.gdb.
  const bool isThere = place != text && FileExists((database.IsEmpty() ? place : database).view());
  if (!isThere || !use.withData) return packKnown(run, value, use);
  const auto given = sameKindAt(value, place), packed = packKnown(run, given, use);
  // If nothing was copied, the old value with its relative text is returned. Data that stays with
  // its server keeps the whole path instead, since the relative one would not lead there from the
  // package.
  return isSameObject(packed, given) && !staysWithServer(run, place) ? value : packed;
}

// Its rows go with it; where they came from is this machine's affair. The address of a service stays.
ComPtr<IGPValue> withoutSource(const ComPtr<IGPValue>& value) {
  VARIANT_BOOL isRemote = VARIANT_FALSE;
  ComPtr<IRecordSet> rows;
  if (const auto remote = query<IGPRecordSetRemoteSource>(value)) check(remote->get_IsRemote(&isRemote));
  check(query<IGPRecordSet>(value)->get_RecordSet(rows.out()));
  // A remote set, one without rows, or one that cannot be cloned is returned as it is.
  const auto copy = isRemote || !rows ? nullptr : cloneOf(value);
  if (!copy) return value;
  check(query<IGPRecordSetUrl>(copy)->put_URL(L""));
  return copy;
}

}  // namespace

// Unpacks a variable to its value first. The path is made canonical, so that two spellings of one
// place compare equal; whatever is put into madeHere has to have the same form.
std::wstring placeOf(const ComPtr<IGPValue>& value) {
  ComPtr<IGPValue> own;
  check(GPFunctionBase::UnpackGPValue(value.get(), own.out()));
  const String path = own ? textOf(own.get()) : String();
  return path.IsEmpty() || staysOutside(path) ? std::wstring() : canonicalPath(path.view());
}

ComPtr<IGPValue> packValue(PackageRun& run, const ComPtr<IGPValue>& value, const ValueUse& use) {
  RunningTracker::goOn();
  if (!value || query<IGPVariable>(value)) return value;  // variables are their model's, also in lists
  if (query<IGPRecordSet>(value)) return use.withData ? withoutSource(value) : value;
  // A composite value whose text ends in .lyr is a layer file and is packed whole, and so is a
  // group that a map or the value itself has as a layer. Only the remaining groups are taken
  // apart.
  const bool isGroup = query<IGPCompositeLayer>(value) && !textOf(value.get()).EndsWithNoCase(L".lyr");
  const bool isLayers = isGroup && !itemOf(run, value, mapLayer);
  const bool isMapping = query<IGPFieldMapping>(value) && use.withData;
  // A field mapping that is only looked at, without data, goes the way of single values.
  if (!isLayers && !isMapping && !query<IGPMultiValue>(value) && !query<IGPValueTable>(value))
    return packSingle(run, value, use);
  const auto copy = cloneOf(value);
  if (!copy) throw Failure{E_FAIL, L"The value '" + textOf(value.get()).str() + L"' cannot be copied."};
  if (const auto mapping = query<IGPFieldMapping>(copy)) return packMapping(run, *mapping), copy;
  // The layers of a group that no map has, one by one. What cannot be packed as one stays.
  changeParts(copy.get(), [&](const ValuePart& part) { return packValue(run, part.value, use); });
  return copy;
}

}  // namespace qiro::consolidation
