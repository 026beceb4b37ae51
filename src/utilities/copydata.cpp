/*
 * Copies datasets, locators, workspaces and files to a target path, choosing the means by what
 * source and target are. Locators go through a locator workspace, data bound for a workspace or
 * feature dataset through DataCopy, the rest as files through FolderPaste. DataCopy opens the
 * workspaces, collects names, maps them to target names and then runs a transfer or an extraction;
 * the order matters, as each step reads what the one before has set. Steps report trouble by
 * throwing, and the public entry turns that into a result code. S_FALSE tells that the copy is not
 * complete.
 */
#include "qiro/utilities/copydata.h"

#include <algorithm>
#include <set>

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/inventory.h"
#include "platform/os/directorycursor.h"
#include "platform/os/files.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/errortext.h"
#include "platform/text/stringarray.h"
#include "qiro/utilities/datasetnames.h"
#include "qiro/utilities/folderpaste.h"
#include "qiro/utilities/typetexts.h"
#include "src/utilities/copydata/copynames.h"
#include "src/utilities/copydata/keeplist.h"
#include "src/utilities/folderworkspaces.h"
#include "src/utilities/readonlytables.h"
#include "src/utilities/report.h"

namespace qiro {
namespace {

constexpr std::int32_t kTransferFailed = 260;
constexpr std::int32_t kOnlySchemaWanted = 1089;

// The arguments of one copy. CopyData fills them by position, so a change in the order of the
// fields has to be made there as well. The plain pointers are borrowed from the caller for the
// length of the call; the two names are held, because takeFoldersAsWorkspaces may put others in
// their place.
struct Request {
  ComPtr<IName> source;
  String sourcePath;
  IGPDataType* dataType;
  String targetPath;
  ComPtr<IName> target;
  // May be null. An entry for the source's own workspace widens the copy of a dataset to that
  // whole workspace.
  IArray* keepList;
  String keyword;
  // Null means no limit; an extent makes DataCopy start out with an extraction.
  IEnvelope* extent;
  bool schemaOnly;
  bool extractRasterContainers;
  ISpatialReference* reference;
  // This list and the next receive matching pairs of names, and both have to be given for any to
  // be recorded.
  IArray* copiedSources;
  IArray* copiedTargets;
  bool keepNames;
  std::vector<Rename> renames;
};

// Missing entries of the shorter lists count as empty.
std::vector<Rename> renamesIn(IStringArray* from, IStringArray* to, IStringArray* types,
                              IStringArray* keywords) {
  const StringArray names(from), newNames(to), typeTexts(types), words(keywords);
  // The list of old names sets the count: with two old names and one new name the second rename
  // gets an empty new name, and surplus entries in the other lists are not read.
  const auto at = [](const StringArray& texts, int i) { return i < texts.GetCount() ? texts[i] : String(); };
  std::vector<Rename> renames;
  for (int i = 0; i < names.GetCount(); ++i) {
    Rename rename{names[i], at(newNames, i), qiroDTAny, at(words, i)};
    GeoprocessingUtil::ConvertStringIntoDT(at(typeTexts, i), &rename.type);
    renames.push_back(std::move(rename));
  }
  return renames;
}

bool areGeodatabasesOfOneKind(const String& a, const String& b) {
  const DataFormat& format = formatOf(a.view());
  const bool isOne = format.isSqlite() || format.kind == DataFormatKind::geodatabaseFolder;
  // Only the first path is tested for being a geodatabase; the equal ending carries that over to
  // the second. Two ".gpkg" paths agree, a ".gpkg" and a ".shp" do not.
  return isOne && format.ending == formatOf(b.view()).ending;
}

// The fallback doubles as the output variable, so a null workspace gives back what the caller
// passed. Callers choose it by what an unknown workspace should count as.
qiroWorkspaceType typeOf(IWorkspace* workspace, qiroWorkspaceType otherwise) {
  if (workspace) workspace->get_Type(&otherwise);
  return otherwise;
}

HRESULT copyLocator(const Request& request) {
  const GPCatalogPath path(request.targetPath);
  const auto locator = query<ILocator>(openName(request.source.get()));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto manager = create<ILocatorManager>(CLSID_LocatorManager);
  if (!locator || !utilities || !manager) return reportError(E_FAIL, L"Locators cannot be copied here.");
  ComPtr<IName> place;
  ComPtr<ILocatorWorkspace> locators;
  RETURN_IF_FAILED(utilities->GetNameForPath(path.GetPath(), place.out()));
  // A parent that is a workspace is opened and asked for its locators; any other place is reached
  // by its path. The results of both calls are dropped, and a null pointer afterwards tells of
  // failure.
  if (query<IWorkspaceName>(place))
    manager->GetLocatorWorkspace(query<IWorkspace>(openName(place.get())).get(), locators.out());
  else
    manager->GetLocatorWorkspaceFromPath(path.GetPath(), locators.out());
  if (!locators) return E_FAIL;
  BString qualifier, own;
  ComPtr<ILocator> copy;
  locators->SplitName(path.GetFile(), qualifier.out(), own.out());
  // The locator is added under its name without the qualifier; if the split gives no such name,
  // the whole last part of the path is used.
  return locators->AddLocator(own.IsEmpty() ? path.GetFile().c_str() : own.c_str(), locator.get(),
                              request.keyword, copy.out());
}

// Datasets and workspaces on their way into a workspace or feature dataset. Everything goes by way of a
// transfer, or, where an extent or the schema alone is asked for, of an extraction.
class DataCopy {
 public:
  explicit DataCopy(const Request& request)
      : request_(request),
        whole_(!request.extent && !request.schemaOnly),
        dataset_(query<IDatasetName>(request.source)) {}

  HRESULT run() {
    // The workspaces come first: listNames compares kept workspaces with the source and asks the
    // target whether it takes rasters.
    openWorkspaces();
    // A workspace that gives no list of datasets ends the copy with S_FALSE, before anything is
    // written.
    if (!listNames()) return S_FALSE;
    check(copyListed());
    return leavesOut_ ? S_FALSE : S_OK;
  }

 private:
  HRESULT copyListed() {
    const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
    if (!transfer) return E_FAIL;
    ComPtr<IEnumNameMapping> mappings;
    VARIANT_BOOL conflicts = VARIANT_FALSE;
    // The conflicts flag is not read: nameAll below goes over the mappings in either case.
    check(transfer->GenerateNameMapping(query<IEnumName>(names_).get(), request_.target.get(), mappings.out(),
                                        &conflicts));
    // Only the copy of one feature dataset is cut down to what is kept. A whole workspace goes
    // with everything, even when the keep list names some of its datasets.
    if (isFeatureDataset() && request_.keepList && !wholeWorkspace_) {
      const Losses losses(request_.sourcePath.str());
      reduceToKept(*mappings,
                   {request_.keepList, source_.get(), request_.extractRasterContainers, takesNetworks()},
                   whole_);
    }
    CopyNames names(wishes(), target_.get());
    // Names are settled before the loop, because joinExistingDataset looks up the target name of
    // each mapping in the target.
    names.nameAll(*mappings);
    for (const auto& mapping : mappingsIn(mappings.get())) {
      chooseRoad(*mapping);
      joinExistingDataset(*mapping);
    }
    // The flag is read after the loop, since any single mapping may have ruled out the transfer.
    // Names that had to be made unique bring the transfer back.
    const bool isTransfer = whole_ || names.madeUnique();
    check(isTransfer ? runTransfer(*transfer, *mappings) : extract(*mappings));
    if (wholeWorkspace_) copyRest(*mappings);
    // Pairs are recorded after a transfer only; an extraction adds nothing to the caller's two
    // lists.
    if (isTransfer && toLocal()) record(*mappings);
    return S_OK;
  }

  bool isFeatureDataset() const { return typeOfDataset(dataset_.get()) == qiroDTFeatureDataset; }

  void openWorkspaces() {
    ComPtr<IWorkspaceName> name = query<IWorkspaceName>(request_.source);
    // A source that is no dataset has to be a workspace itself; for a dataset, the name of its
    // workspace takes the place of the empty one.
    if (dataset_) check(dataset_->get_WorkspaceName(name.out()));
    if (!name) throw Failure{E_FAIL, L"'" + request_.sourcePath.str() + L"' lies in no workspace."};
    ComPtr<IUnknown> opened;
    check(query<IName>(name)->Open(opened.out()));
    source_ = query<IWorkspace>(opened);
    if (!source_) throw Failure{E_FAIL, L"'" + request_.sourcePath.str() + L"' lies in no workspace."};
    target_ = query<IWorkspace>(openName(request_.target.get()));
  }

  bool isSource(IUnknown* workspaceName) const {
    // The opened objects are compared, not names or paths, so this holds only where opening the
    // same workspace again gives the same object.
    return isSameObject(query<IWorkspace>(openName(workspaceName)).get(), source_.get());
  }

  // False when a workspace cannot say what it holds.
  bool listNames() {
    names_ = create<INameCollection>(CLSID_NameCollection);
    wholeWorkspace_ = !dataset_;
    // Once the answer is yes, the remaining entries are not opened any more.
    for (const ComPtr<IWorkspaceName>& kept : elementsOf<IWorkspaceName>(request_.keepList))
      wholeWorkspace_ = wholeWorkspace_ || (kept && isSource(kept.get()));
    if (!wholeWorkspace_) {
      check(names_->Add(request_.source.get()));
      if (isFeatureDataset()) addKeptContainers();
      return true;
    }
    ComPtr<IEnumDatasetName> all;
    check(source_->get_DatasetNames(qiroDTAny, all.out()));
    for (const ComPtr<IDatasetName>& name : elementsOf(all)) addWherePossible(*name);
    if (typeOf(source_.get(), qiroLocalDatabaseWorkspace) == qiroFileSystemWorkspace) {
      addOthersOfFolder(CLSID_RasterWorkspaceFactory, qiroDTRasterDataset);
      addOthersOfFolder(CLSID_TextFileWorkspaceFactory, qiroDTTable);
    }
    // A call that succeeds without giving an enumeration yields false here, while a failed one has
    // been caught by the check above.
    return all != nullptr;
  }

  // A folder's rasters and texts are datasets of workspaces of their own.
  void addOthersOfFolder(const CLSID& kind, qiroDatasetType type) {
    BString path;
    ComPtr<IWorkspace> folder;
    ComPtr<IEnumDatasetName> datasets;
    check(source_->get_PathName(path.out()));
    const auto workspaces = create<IWorkspaceFactory>(kind);
    // A folder that cannot be opened in this way is passed over without a word, so the datasets
    // found before still go.
    if (!workspaces || FAILED(workspaces->OpenFromFile(path, 0, folder.out())) ||
        FAILED(folder->get_DatasetNames(type, datasets.out())))
      return;
    for (const ComPtr<IDatasetName>& name : elementsOf(datasets)) addWherePossible(*name);
  }

  // Rasters have no place everywhere; the rest of a workspace goes without them.
  void addWherePossible(IDatasetName& name) {
    const qiroDatasetType type = typeOfDataset(&name);
    // A raster is left out of a schema-only copy with a warning, and the mark makes run answer
    // S_FALSE.
    if (request_.schemaOnly && type == qiroDTRasterDataset) {
      GeoprocessingUtil::GenerateSchemaWarningMessage(nameOfDataset(&name));
      leavesOut_ = true;
      return;
    }
    const bool isCatalog = type == qiroDTRasterCatalog;
    VARIANT_BOOL isFolder = VARIANT_FALSE;
    if (target_) target_->IsDirectory(&isFolder);
    const bool takesRasters = isFolder || query<IRasterStorageDefWorkspace>(target_);
    const bool takesCatalogs = query<IRasterWorkspaceEx>(target_) &&
                               typeOf(target_.get(), qiroFileSystemWorkspace) != qiroRemoteDatabaseWorkspace;
    // A catalog needs a target for catalogs, and a raster dataset one for rasters. For a feature
    // class the type test is true by itself, so it is added whatever the target. What finds no
    // place gets a warning, but the result is not turned into S_FALSE.
    if (isCatalog ? takesCatalogs : type != qiroDTRasterDataset || takesRasters)
      check(names_->Add(query<IName>(&name).get()));
    else
      warn((isCatalog ? L"The raster catalog '" : L"The raster '") + nameOfDataset(&name) +
           L"' is left out: the target takes none.");
  }

  // The feature datasets of what is kept.
  void addKeptContainers() {
    // The source's name is in the set from the start because listNames has added it already. The
    // insertion succeeds once per name, ignoring case, so two kept classes of one feature dataset
    // add it a single time.
    std::set<String, LessNoCase> listed{nameOfDataset(dataset_.get())};
    for (const ComPtr<IDatasetName>& kept : elementsOf<IDatasetName>(request_.keepList)) {
      ComPtr<IWorkspaceName> workspace;
      // Kept names from other workspaces are skipped: the names collected here are all to come
      // from the source.
      if (!kept || FAILED(kept->get_WorkspaceName(workspace.out())) || !isSource(workspace.get())) continue;
      ComPtr<IDatasetName> container;
      if (typeOfDataset(kept.get()) == qiroDTFeatureDataset)
        container = kept;
      else
        GeoprocessingUtil::GetFeatureDatasetName(query<IName>(kept).get(), container.out());
      if (container && listed.insert(nameOfDataset(container.get())).second)
        check(names_->Add(query<IName>(container).get()));
    }
  }

  bool toLocal() const {
    // The fallback is in each case the type compared with. A target that is a feature dataset
    // leaves target_ null and so passes as local.
    return request_.copiedSources && request_.copiedTargets &&
           typeOf(source_.get(), qiroRemoteDatabaseWorkspace) == qiroRemoteDatabaseWorkspace &&
           typeOf(target_.get(), qiroLocalDatabaseWorkspace) == qiroLocalDatabaseWorkspace;
  }

  bool takesNetworks() const {
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IUID> id;
    // The target's kind is told by the class ID of its factory. A null target or a step that fails
    // gives false.
    return target_ && SUCCEEDED(target_->get_WorkspaceFactory(factory.out())) && factory &&
           SUCCEEDED(factory->get_ClassID(id.out())) && guidOf(id.get()) == CLSID_SqliteWorkspaceFactory;
  }

  CopyNames::Wishes wishes() const {
    // The last part of the target path decides whether the source keeps its name: for a dataset
    // "Roads" the output "roads" does, as case is ignored, while "streets" does not unless
    // keepNames is set.
    const String output = GPCatalogPath(request_.targetPath).GetFile();
    // Datasets of a whole workspace have names of their own.
    const bool keep =
        !dataset_ || request_.keepNames || output.CompareNoCase(nameOfDataset(dataset_.get())) == 0;
    return {dataset_, output, request_.keyword, keep, request_.renames, toLocal()};
  }

  // Can lower whole_ but not raise it, so the order of the mappings does not matter and one
  // dataset decides for the whole copy.
  void chooseRoad(INameMapping& mapping) {
    const auto source = sourceOfMapping(mapping);
    const qiroDatasetType type = typeOfDataset(source.get());
    if (type == qiroDTCadastralFabric) whole_ = false;
    if (request_.extractRasterContainers && type == qiroDTRasterCatalog && !isManaged(source.get()))
      whole_ = false;
    // Looks at the direct children, so that a mosaic dataset inside a container counts as much as
    // one that is mapped by itself.
    const auto isMosaic = [](const auto& each) {
      return typeOfDataset(sourceOfMapping(*each).get()) == qiroDTMosaicDataset;
    };
    if (request_.extractRasterContainers &&
        (type == qiroDTMosaicDataset || std::ranges::any_of(mappingsIn(childrenOf(mapping).get()), isMosaic)))
      whole_ = false;
  }

  // Whether a catalog's rasters are its own. One that cannot be asked counts as if.
  static bool isManaged(IDatasetName* catalog) {
    const auto name = query<IRasterCatalogName>(catalog);
    const auto table = query<ITable>(openName(catalog));
    BString fieldName;
    std::int32_t index = -1;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<IRasterDef> definition;
    VARIANT_BOOL managed = VARIANT_TRUE;
    // Leads from the catalog's raster field to its definition. Each step needs the result of the
    // one before, and the chain stops at the first that fails.
    if (!name || !table || FAILED(name->get_RasterFieldName(fieldName.out())) ||
        FAILED(table->FindField(fieldName, &index)) || index < 0 || FAILED(table->get_Fields(fields.out())) ||
        FAILED(fields->get_Field(index, field.out())) || FAILED(field->get_RasterDef(definition.out())) ||
        !definition)
      return true;
    definition->get_IsManaged(&managed);
    return managed;
  }

  // A feature dataset that the target has already takes the classes.
  void joinExistingDataset(INameMapping& mapping) {
    const auto names = query<IWorkspaceNames>(target_);
    const auto container = query<INameMappingContainer>(&mapping);
    // When the target is itself a feature dataset, target_ is null and there is nothing to join.
    if (!names || !container || typeOfDataset(sourceOfMapping(mapping).get()) != qiroDTFeatureDataset) return;
    BString name;
    ComPtr<IDatasetName> found;
    check(mapping.get_TargetName(name.out()));
    names->GetName(qiroDTFeatureDataset, name, found.out());
    // The container is new when no feature dataset of that name can be opened in the target.
    // Otherwise the flag is false, and the classes go into the one that is there.
    check(container->put_NewContainer(toVariantBool(!openName(found.get()))));
  }

  HRESULT runTransfer(IGeoDataTransfer& transfer, IEnumNameMapping& mappings) {
    // A transfer object without the options interface runs with its own settings.
    if (const auto options = query<IGeoDataTransferOptions>(&transfer)) {
      check(options->put_SchemaOnly(toVariantBool(request_.schemaOnly)));
      if (request_.reference) check(options->putref_OutputSpatialReference(request_.reference));
    }
    const HRESULT result = transfer.Transfer(&mappings, request_.target.get());
    // A transfer that answers S_FALSE has not failed; the mark carries that to run, which would
    // otherwise answer S_OK.
    leavesOut_ |= result == S_FALSE;
    return FAILED(result) ? explain(result) : result;
  }

  // Tells why in the tool's messages; the words stay pending for the caller too.
  static HRESULT explain(HRESULT result) {
    const String words = takeErrorText();
    String text = L"--" + words;
    // Line breaks become spaces so that the reason stays one line: "disk", a line break and "full"
    // turn into "--disk full".
    text.Replace(L'\n', L' ');
    report(qiroGPMessageTypeError, kTransferFailed, text);
    // Without any words there is nothing to put back, and the bare code goes on.
    return words.IsEmpty() ? result : reportError(result, words.view());
  }

  // What belongs to no dataset, and names that the target did not take.
  void copyRest(IEnumNameMapping& mappings) {
    Losses losses(request_.sourcePath.str());
    std::wstring renamed;
    const auto add = [&](INameMapping& mapping) {
      BString name;
      check(mapping.get_TargetName(name.out()));
      const String source = nameOfDataset(sourceOfMapping(mapping).get());
      // A qualifier or an ending that was dropped is no renaming: "main.roads" copied as "roads"
      // passes by the end of the name, "roads.shp" copied as "roads" by its base name.
      const bool isOwn =
          source.EndsWithNoCase(name.view()) || FileSystemPath(source).GetBaseName().CompareNoCase(name) == 0;
      if (!isOwn)
        renamed += (renamed.empty() ? L"'" : L", '") + source.str() + L"' is '" + name.c_str() + L"'";
    };
    for (const auto& mapping : mappingsIn(&mappings)) {
      add(*mapping);
      // Children are looked at one level down, which reaches the classes in a feature dataset.
      for (const auto& child : mappingsIn(childrenOf(*mapping).get())) add(*child);
    }
    if (!renamed.empty()) Losses::tell(L"datasets have other names in the copy: " + renamed);
    if (typeOf(source_.get(), qiroLocalDatabaseWorkspace) == qiroFileSystemWorkspace) tellOthersIn(mappings);
    if (target_) copyBelongings(*source_, *target_);
  }

  // What a folder has beside its datasets: other folders, geodatabases, files of any kind.
  void tellOthersIn(IEnumNameMapping& mappings) const {
    std::vector<String> datasets;
    for (const auto& mapping : mappingsIn(&mappings))
      datasets.push_back(FileSystemPath(nameOfDataset(sourceOfMapping(*mapping).get())).GetBaseName() + L".");
    BString path;
    std::vector<std::wstring> others;
    check(source_->get_PathName(path.out()));
    for (DirectoryCursor entry(path.view()); entry.Next();) {
      const String name(entry.GetName());
      // For a dataset "towns.shp" the list holds "towns.", which claims "towns.dbf" as a part of
      // it but not "townships.dbf". Case is ignored.
      const auto isOf = [&](const String& dataset) { return name.StartsWithNoCase(dataset.view()); };
      // "towns.gpkg" is no part of "towns.shp".
      const DataFormat& format = formatOf(name.view());
      // Folders, containers of several datasets, documents and foreign formats stand for
      // themselves, even when their names begin like that of a dataset.
      const bool isOwn = entry.IsDirectory() || format.holdsSeveral ||
                         format.kind == DataFormatKind::document || format.kind == DataFormatKind::foreign;
      if (entry.IsDots() || entry.IsHidden() || (!isOwn && std::ranges::any_of(datasets, isOf))) continue;
      others.push_back(L"'" + name.str() + L"'");
    }
    // The directory promises no order, so sorting keeps the message the same from run to run.
    std::ranges::sort(others);
    Losses::missing(others);
  }

  // Where the remote datasets went.
  void record(IEnumNameMapping& mappings) {
    for (const auto& mapping : mappingsIn(&mappings)) {
      BString container;
      // The mapping itself is looked up without a container, its children under the name their
      // container has in the target.
      recordOne(*mapping, L"");
      check(mapping->get_TargetName(container.out()));
      for (const auto& child : mappingsIn(childrenOf(*mapping).get())) recordOne(*child, container);
    }
  }
  void recordOne(INameMapping& mapping, const wchar_t* container) {
    BString name;
    ComPtr<IEnumName> found;
    ComPtr<IName> copy;
    check(mapping.get_TargetName(name.out()));
    LookUpTargetNames(query<IWorkspaceNames>(target_).get(), found.out(), container, name);
    // A copy that is not found leaves no pair, which keeps the two lists in step. Where several
    // are found, the first is taken.
    if (!found || FAILED(found->Reset()) || found->Next(copy.out()) != S_OK) return;
    RecordCopiedPair(query<IName>(sourceOfMapping(mapping)).get(), copy.get(), request_.copiedSources,
                     request_.copiedTargets);
  }

  HRESULT extract(IEnumNameMapping& mappings) {
    const auto description = create<IExtractionDescription>(CLSID_ExtractionDescription);
    const auto extraction = create<IDataExtraction>(CLSID_DataExtraction);
    if (!description || !extraction) return E_FAIL;
    if (request_.reference) check(description->putref_SpatialReference(request_.reference));
    // The tables visited below come from the names given here, so this has to precede the loop.
    check(description->Init(query<IEnumName>(names_).get(), request_.target.get(), 0, VARIANT_TRUE));
    check(description->putref_NameMapping(&mappings));
    if (request_.extent)
      check(description->SetQueryGeometry(query<IGeometry>(request_.extent).get(), qiroSpatialRelIntersects));
    // The kind of rows is set for each table on its own, because one extent can mean different
    // things within a single copy.
    for (const ComPtr<IExtractionTable>& table : elementsOf(description)) {
      ComPtr<IDatasetName> name;
      check(table->get_DatasetName(name.out()));
      check(table->put_RowsType(rowsOf(typeOfDataset(name.get()))));
    }
    return extraction->Extract(description.get(), VARIANT_TRUE);
  }

  // Tables have no place, so an extent chooses nothing in them.
  qiroExtractionRows rowsOf(qiroDatasetType type) const {
    // The schema alone wins over an extent. Otherwise an extent gives filtered rows for a feature
    // class and all rows for a table; without one everything gets all its rows, as when a raster
    // container has brought the copy here.
    if (request_.schemaOnly) return qiroExtractSchemaOnly;
    return request_.extent && type != qiroDTTable ? qiroExtractFilteredRows : qiroExtractAllRows;
  }

  // Held by reference: the request has to outlive this object, which it does in copyData, where
  // the object is a temporary.
  const Request& request_;
  bool whole_;  // whether datasets go as they are, by way of a transfer
  bool wholeWorkspace_ = false;
  bool leavesOut_ = false;        // what cannot be read, or rasters, where the schema alone is wanted
  ComPtr<IDatasetName> dataset_;  // null for a workspace
  ComPtr<IWorkspace> source_;
  ComPtr<IWorkspace> target_;  // null when the target is a feature dataset
  // What is to be copied, filled by listNames. The name mapping and the description of an
  // extraction are both made from it, so it must not change in between.
  ComPtr<INameCollection> names_;
};

// Folders are workspaces where data leaves them for a geodatabase, and where tables and features come in.
void takeFoldersAsWorkspaces(Request& request) {
  const auto dataset = query<IDatasetName>(request.source);
  // Replaces the name in the request, but only if the folder can be named as a workspace;
  // otherwise the name stays and the copy may end up as one of files.
  const auto orItself = [](ComPtr<IName>& name) {
    if (const auto workspace = nameOfFolderWorkspace(name.get())) name = query<IName>(workspace);
  };
  if (query<IWorkspaceName>(request.target) || query<IDatasetContainer>(request.target)) {
    orItself(request.source);
  } else if (dataset) {
    const qiroDatasetType type = typeOfDataset(dataset.get());
    // Only these kinds turn a target folder into a workspace. A raster dataset, for instance,
    // leaves the target as it is.
    if (type == qiroDTFeatureClass || type == qiroDTTable || type == qiroDTFeatureDataset)
      orItself(request.target);
  } else if (query<IWorkspaceName>(request.source) && isFolder(request.targetPath.view())) {
    orItself(request.target);
  }
}

void requireFolder(const Request& request) {
  const auto target = query<IWorkspace>(openName(request.target.get()));
  // A target that cannot be opened falls back to a local database, so it is refused like any other
  // place that is no folder.
  if (typeOf(target.get(), qiroLocalDatabaseWorkspace) != qiroFileSystemWorkspace)
    throw needsFolder(request.sourcePath);
}

// A text in a folder that is to be one there, too.
bool staysAFile(const Request& request) {
  // The database part of the target path has to be empty, since a name inside a database is a
  // table and no file, whatever its ending.
  return isReadOnlyTable(request.sourcePath) && isReadOnlyTable(request.targetPath) &&
         GPCatalogPath(request.targetPath).GetDatabase().IsEmpty();
}

HRESULT copyFiles(const Request& request) {
  // Only the source, its path, its type and the target path reach the paste; extent, keep list and
  // renames have no effect on files. If the schema alone is wanted, nothing is copied, and a
  // warning with S_FALSE says so.
  if (!request.schemaOnly) {
    return GeoprocessingUtil::FolderPaste(request.source.get(), request.sourcePath, request.dataType,
                                          request.targetPath);
  }
  GeoprocessingUtil::GenerateSchemaWarningMessage(request.sourcePath);
  return S_FALSE;
}

// The request is taken by value, because takeFoldersAsWorkspaces changes its names.
HRESULT copyData(Request request) {
  if (query<ILocatorName>(request.source)) return copyLocator(request);
  if (staysAFile(request)) {
    // Win32 error 80 is ERROR_FILE_EXISTS. The test is made for sources known as datasets; others
    // go on to the paste.
    if (query<IDatasetName>(request.source) && FileExists(request.targetPath.view()))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + request.targetPath.str() + L"' exists already."};
    return copyFiles(request);
  }
  // Has to run before the queries below, which decide by the names it may have replaced.
  takeFoldersAsWorkspaces(request);
  const auto sourceWorkspace = query<IWorkspaceName>(request.source);
  const auto targetWorkspace = query<IWorkspaceName>(request.target);
  const bool fromWorkspace = sourceWorkspace || query<IDatasetName>(request.source);
  const bool intoWorkspace = targetWorkspace || query<IDatasetContainer>(request.target);
  // A geodatabase that goes to a path of the same kind is pasted as files, without opening it and
  // mapping its datasets.
  const bool asFiles =
      sourceWorkspace && targetWorkspace && areGeodatabasesOfOneKind(request.sourcePath, request.targetPath);
  if (fromWorkspace && intoWorkspace && !asFiles) return DataCopy(request).run();
  // A source that is neither dataset nor workspace can enter a workspace only as a file, so any
  // target but a folder is refused before the paste.
  if (intoWorkspace && !fromWorkspace) requireFolder(request);
  return copyFiles(request);
}

}  // namespace

namespace GeoprocessingUtil {

HRESULT CopyData(IName* source, const wchar_t* sourcePath, IGPDataType* dataType, const wchar_t* targetPath,
                 IName* target, IArray* keepList, const wchar_t* configKeyword, IEnvelope* extent,
                 bool schemaOnly, bool extractRasterContainers, ISpatialReference* outputSpatialReference,
                 IArray* copiedSources, IArray* copiedTargets, bool keepDatasetNames,
                 IStringArray* renameFrom, IStringArray* renameTo, IStringArray* renameTypes,
                 IStringArray* renameKeywords) {
  // What the steps throw is turned into a result code here, so no exception reaches the caller.
  return answer([&] {
    return copyData({ComPtr<IName>(source), sourcePath, dataType, targetPath, ComPtr<IName>(target), keepList,
                     configKeyword, extent, schemaOnly, extractRasterContainers, outputSpatialReference,
                     copiedSources, copiedTargets, keepDatasetNames,
                     renamesIn(renameFrom, renameTo, renameTypes, renameKeywords)});
  });
}

void GenerateSchemaWarningMessage(const wchar_t* path) {
  // A null path is reported as an empty text.
  report(qiroGPMessageTypeWarning, kOnlySchemaWanted, path ? path : L"");
}

}  // namespace GeoprocessingUtil
}  // namespace qiro
