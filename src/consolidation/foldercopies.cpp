#include "src/consolidation/foldercopies.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/table.h"
#include "platform/os/begunfolder.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/addresssecrets.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "qiro/server/securedmetadata.h"
#include "qiro/utilities/copydata.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/securedmetadata.h"
#include "src/consolidation/swizzle.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/outsidedata.h"
#include "src/consolidation/warnings.h"
#include "src/utilities/folderworkspaces.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;

String textOf(const fs::path& path) { return fromUtf8(path.string()); }

// Files that do not travel as they are, by their names.
enum class FileKind : std::uint8_t {
  plain,
  lock,        // of a geodatabase, by somebody who works with the original
  metadata,    // it may tell of this machine
  connection,  // it may hold a password
  document,    // it names its data where that lies now
  mosaic,      // a raster that is made of other files
  text,        // it may have addresses with secrets in them
};

// Coverages and their tables, and geodatabases.
bool isDataFolder(const fs::path& folder) {
  std::error_code ignored;
  return fs::exists(folder / "tic.adf", ignored) || textOf(folder.filename()).CompareNoCase(L"info") == 0 ||
         isGeodatabaseFolder(textOf(folder).view());
}

// "roads.shp.xml" beside data, or a document that says itself that it is some.
bool isMetadata(const fs::path& file) {
  std::error_code ignored;
  const fs::path described = fs::path(file).replace_extension();
  if (!fs::exists(described, ignored)) return false;
  if (fs::is_directory(described, ignored)) return isDataFolder(described);
  const DataKind kind = Place::at(textOf(described), L"").kind();
  if (kind != DataKind::nothing && kind != DataKind::file) return true;
  std::string text;
  readFile(textOf(file).view(), text);
  std::size_t root = text.find('<');
  while (root < text.size() && (text[root + 1] == '?' || text[root + 1] == '!'))
    root = text.find('<', root + 1);
  text = root == std::string::npos ? "" : text.substr(root, text.find_first_of(" >/\r\n\t", root) - root);
  return String(fromUtf8(text)).EndsWithNoCase(L"metadata");
}

// Programs and pages do their work without the secrets in their addresses; who uses them logs in anew. Other
// texts are read word for word.
bool isWork(const String& name) { return formatOf(name.view()).kind == DataFormatKind::program; }

FileKind kindOf(const fs::path& file) {
  const String name = textOf(file.filename());
  const auto ends = [&](const wchar_t* ending) { return name.EndsWithNoCase(ending); };
  if (isGeodatabaseFolder(textOf(file.parent_path()).view()) && (ends(L".lock") || ends(L"timestamps")))
    return FileKind::lock;
  const DataFormat& format = formatOf(name.view());
  if (ends(L".3dd")) return FileKind::document;  // a globe
  switch (format.kind) {
    case DataFormatKind::connection:
      return FileKind::connection;
    case DataFormatKind::document:
      return FileKind::document;
    case DataFormatKind::mosaic:
      return FileKind::mosaic;
    default:
      if (ends(L".xml") && isMetadata(file)) return FileKind::metadata;
      return format.namesPlaces ? FileKind::text : FileKind::plain;
  }
}

// Nothing here reads such rasters: they go along as they are, and what they will miss is named.
void tellMissingParts(const fs::path& mosaic) {
  constexpr std::string_view beginning = "<SourceFilename", end = "</SourceFilename>";
  std::string text;
  std::set<std::string> missing;
  readFile(textOf(mosaic).view(), text);
  for (std::size_t at = text.find(beginning); at != std::string::npos; at = text.find(beginning, at + 1)) {
    const std::size_t from = text.find('>', at), to = text.find(end, at);
    if (from >= to || to == std::string::npos) continue;
    const fs::path part = text.substr(from + 1, to - from - 1);
    std::error_code ignored;
    if (part.is_absolute() || !fs::exists(mosaic.parent_path() / part, ignored))
      missing.insert(part.string());
  }
  for (const std::string& part : missing)
    report(qiroGPMessageTypeWarning, kNotEverythingPackaged,
           L"'" + textOf(part) + L"', of which '" + textOf(mosaic.filename()) + L"' is made");
}

bool isGeodatabase(const fs::path& path) {
  const String name = textOf(path.filename());
  return isGeodatabaseFolder(name.view()) || isDatabaseFile(name.view());
}

// Null for one that does not open: it is named, and the others go without it.
ComPtr<IUnknown> openOrTell(const ComPtr<IDatasetName>& name) {
  ComPtr<IUnknown> dataset;
  BString text;
  check(name->get_Name(text.out()));
  if (const HRESULT hr = query<IName>(name)->Open(dataset.out()); FAILED(hr))
    warnOfLoss(L"'" + String(text.c_str()) + L"'", hr);
  return dataset;
}

// Rasters that catalogs only refer to would not be found from the package.
void bringRasters(IWorkspace& copy) {
  ComPtr<IEnumDatasetName> catalogs;
  check(copy.get_DatasetNames(qiroDTRasterCatalog, catalogs.out()));
  for (const ComPtr<IDatasetName>& catalog : elementsOf(catalogs)) {
    const auto rasters = query<IRasterCatalog>(openOrTell(catalog));
    if (!rasters) continue;
    ComPtr<IRasterDef> definition;
    VARIANT_BOOL isManaged = VARIANT_TRUE;
    check(rasters->get_RasterDef(definition.out()));
    check(definition->get_IsManaged(&isManaged));
    if (isManaged) continue;
    check(copy.ExecuteSQL(L"PRAGMA secure_delete = ON"));  // nothing is left of their old paths
    check(qiro::bringRasters(rasters.get()));
    writeOut(copy);
  }
}

// Those of other programs go along as they are.
void cleanGeodatabase(const String& copy) {
  if (changeNotes(copy.view(), withoutPlaces)) {
    ComPtr<IWorkspace> workspace;
    if (!isFolder(copy.view())) return;  // a single file keeps no rasters
    check(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
              ->OpenFromFile(copy, 0, workspace.out()));
    return bringRasters(*workspace);
  }
  reportError(E_NOTIMPL,
              L"It is packaged as it is, since it is of a kind that is not read here. What it says "
              L"of its origin goes along.");
  warnOfLoss(L"'" + copy + L"'", E_NOTIMPL);
}

// The copy of a text, which is there.
void cleanText(const String& from, const String& to) {
  constexpr std::int64_t kLargest = 4 << 20;  // what is larger is data
  const String name = FileSystemPath(from).GetFile();
  std::string bytes;
  bool isTold = false;
  if (fileSize(to.view()) > kLargest || !readFile(to.view(), bytes)) return;
  if (!isWork(name)) std::erase(bytes, '\0');
  // Each byte as a letter: the rest stays as it is in any encoding.
  std::wstring letters;
  for (const char c : bytes) letters += static_cast<unsigned char>(c);
  if (!isWork(name)) {
    withoutSecrets(String(letters), [&](const String&) { isTold = true; });
    if (isTold) warn(L"'" + name + L"' has addresses with a login in them, and goes along as it is.");
    return;
  }
  const String now = TravellingFolder::cleaned(String(letters));
  if (now.str() == letters) return;
  bytes.clear();
  for (const wchar_t c : now.str()) bytes += static_cast<char>(c);
  if (!writeFileWhole(to.view(), bytes))
    throw Failure{lastErrorCode(), L"'" + to.str() + L"' cannot be written: " + errorText(lastError())};
}

// Throws when there can be no copy.
void copyOneFile(const fs::path& from, const fs::path& to) {
  const String source = textOf(from), target = textOf(to);
  switch (kindOf(from)) {
    case FileKind::lock:
      return;
    case FileKind::metadata:
      if (const HRESULT hr = GPServerUtil::TransformToSecuredMetadata(source, false, target); FAILED(hr))
        warnOfLoss(source, hr);
      return;
    case FileKind::connection:
      return copyConnectionFile(source, target);
    case FileKind::mosaic:
      copyFile(source.view(), target.view());
      return tellMissingParts(to);
    case FileKind::text:
      copyFile(source.view(), target.view());
      return cleanText(source, target);
    case FileKind::document:
    case FileKind::plain:
      copyFile(source.view(), target.view());
      if (isGeodatabase(from)) cleanGeodatabase(target);
  }
}

// Texts are copied with all that is plain, and looked at in their new place: copies one by one would each
// need a folder to begin in. A link may stay one, and what it leads to is not ours.
bool isCopiedFirst(FileKind kind, const fs::path& file) {
  return kind == FileKind::plain || (kind == FileKind::text && !fs::is_symlink(file));
}

// One that cannot be read, as it is of another program, may hold a password: it stays here.
void bringConnection(const fs::path& from, const fs::path& to) {
  const HRESULT hr = answer([&] { copyOneFile(from, to); });
  if (FAILED(hr)) warnOfLoss(L"'" + textOf(from) + L"'", hr);
}

void removeAll(const std::vector<fs::path>& made) {
  std::error_code ignored;
  for (auto path = made.rbegin(); path != made.rend(); ++path)
    isGeodatabase(*path) ? fs::remove_all(*path, ignored) : fs::remove(*path, ignored);
}

// Links are copied as what they lead to, but for those to keys and settings, and to the whole disk: somebody
// else may have made them.
bool leadsToKeys(const fs::path& entry, bool isHidden, const String& folder) {
  if (!isHidden && !fs::is_symlink(entry)) return false;
  const std::wstring place = canonicalPath(textOf(entry).view()), from = canonicalPath(folder.view());
  if (isWrittenIn(place, from)) return false;
  const String link = L"'" + textOf(entry) + L"' leads to '" + place + L"'";
  if (!isPrivate(place, from) && !holdsHome(place)) return tell(link + L", which comes along."), false;
  warn(link + L", a private place of this machine. That does not come along.");
  return true;
}

// What a folder holds, into one that is there: all that is wanted of it, or nothing.
struct FolderContent {
  PackageRun* run = nullptr;  // of the run that points documents at the package; null: they stay as they are
  bool withAllFolders = true, withHidden = true;
  SameNames taken = SameNames::refuse;
  const std::set<std::string>* files = nullptr;  // only these, and no folders

  void copy(const String& from, const String& to) const {
    std::vector<std::pair<fs::path, fs::path>> others;  // whose copies differ from them
    std::vector<fs::path> geodatabases, leftOut, tools;
    std::vector<fs::path> made;  // folders before what is in them
    const fs::path target = toSystemPath(to.view());
    copyFolderInto(from.view(), to.view(), taken, [&](const fs::path& entry, const fs::path& below) {
      if (files && (!files->contains(below.string()) || fs::is_directory(entry))) return false;
      const bool isHidden = entry.filename().native().starts_with('.');
      const bool isPipe = fs::is_other(entry);  // or a device: there is nothing to copy
      if (isPipe || (isHidden && !withHidden) || leadsToKeys(entry, isHidden, from)) return false;
      const bool isData = isGeodatabase(entry);
      if ((isData || !fs::is_directory(entry)) && fs::exists(target / below)) {
        if (taken == SameNames::keep) return false;
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(target / below).str() + L"' exists already."};
      }
      if (!fs::exists(target / below)) made.push_back(target / below);
      if (isData) geodatabases.push_back(target / below);
      if (fs::is_directory(entry)) {
        const bool isWanted = withAllFolders || isDataFolder(entry);
        if (!isWanted) leftOut.push_back(entry);
        return isWanted;
      }
      if (run && isToolFile(textOf(entry))) tools.push_back(entry);
      FileKind kind = kindOf(entry);
      if (kind == FileKind::text && !run) kind = FileKind::plain;  // nobody would tell
      if (kind != FileKind::plain && kind != FileKind::lock) others.emplace_back(entry, target / below);
      return isCopiedFirst(kind, entry);
    });
    try {
      for (const auto& [file, copy] : others) {
        RunningTracker::goOn();
        const FileKind kind = kindOf(file);
        if (kind == FileKind::connection)
          bringConnection(file, copy);
        else if (isCopiedFirst(kind, file))
          cleanText(textOf(file), textOf(copy));
        else if (kind != FileKind::document || !run)
          copyOneFile(file, copy);
      }
      for (const fs::path& geodatabase : geodatabases) cleanGeodatabase(textOf(geodatabase));
      // Last, when all data is there that they show.
      for (const auto& [file, copy] : others)
        if (kindOf(file) == FileKind::document && run) copyDocument(*run, textOf(file), textOf(copy));
      for (const fs::path& file : tools) tellWhatStays(*run, textOf(file));
      for (const fs::path& folder : leftOut)
        report(qiroGPMessageTypeWarning, kNotEverythingPackaged, L"the folder '" + textOf(folder) + L"'");
    } catch (...) {
      removeAll(made);
      throw;
    }
  }
};

ComPtr<IDataElement> elementAt(const PackageRun& run, const String& path) {
  ComPtr<IName> name;
  ComPtr<IDataElement> element;
  check(run.utilities->GetNameForPath(path, name.out()));
  if (name) check(run.utilities->MakeDataElementFromName(name.get(), element.out()));
  if (!element) throw Failure{E_FAIL, L"The copy '" + path.str() + L"' does not open."};
  return element;
}

String pathOf(IDataElement& element) {
  BString path;
  check(element.get_CatalogPath(path.out()));
  return path.c_str();
}

String placeOf(IWorkspace& workspace) {
  BString path;
  check(workspace.get_PathName(path.out()));
  return path.c_str();
}

ComPtr<IName> nameOf(IUnknown* dataset) {
  ComPtr<IName> name;
  if (const auto named = query<IDataset>(dataset)) check(named->get_FullName(name.out()));
  return name;
}

// --- Whole geodatabases ------------------------------------------------------------------------------

// One after the other: those that have their copy already keep it.
void copyDatasets(PackageRun& run, IWorkspace& source) {
  const auto copyThoseOf = [&](auto& container) {
    for (const auto type : {qiroDTTable, qiroDTFeatureClass, qiroDTRasterCatalog, qiroDTRasterDataset}) {
      ComPtr<IEnumDatasetName> names;
      check(container.get_DatasetNames(type, names.out()));
      for (const ComPtr<IDatasetName>& name : elementsOf(names))
        if (const auto dataset = query<IDataset>(openOrTell(name))) copyData(run, dataset);
    }
  };
  ComPtr<IEnumDatasetName> containers;
  copyThoseOf(source);
  check(source.get_DatasetNames(qiroDTFeatureDataset, containers.out()));
  for (const ComPtr<IDatasetName>& container : elementsOf(containers))
    copyThoseOf(*query<IDatasetContainer>(container));
}

bool isAllWanted(const Options& options, bool isRemote) {
  return !options.schemaOnly && !options.spatialReference &&
         (!options.extent || (options.extentForDatabasesOnly && !isRemote));
}

// As a file where nothing is to be left out, else dataset by dataset.
void copyWholeWorkspace(PackageRun& run, const ComPtr<IWorkspace>& source) {
  Target& target = run.targetOf(source);
  BString text;
  auto type = qiroLocalDatabaseWorkspace;
  check(source->get_PathName(text.out()));
  check(source->get_Type(&type));
  const String from = text.c_str(), to = target.workspacePath();
  // A folder with files beside the database, or the database alone; whatever its ending is.
  const bool isSameKind = type == qiroLocalDatabaseWorkspace && FileSystemPath(from).Exists() &&
                          isFolder(from.view()) == isGeodatabaseFolder(to.view());
  const bool isRemote = type == qiroRemoteDatabaseWorkspace;
  if (isRemote || !isSameKind || target.hasWorkspace() || !isAllWanted(run.options, isRemote)) {
    copyDatasets(run, *source);
    Losses losses(FileSystemPath(from).GetFile().str());
    if (!run.options.schemaOnly) copyBelongings(*source, target.workspace());
    return losses.done();
  }
  if (const String folder = FileSystemPath(to).GetPath(); !CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
  if (isFolder(from.view()))
    copyFolder(from.view(), to.view(),
               [](const fs::path& file, const fs::path&) { return kindOf(file) != FileKind::lock; });
  else
    copyFile(from.view(), to.view());
  changeNotes(to.view(), withoutPlaces);
  if (isFolder(to.view())) secureRasterMetadata(to.str());
  target.openCopiedWorkspace();
  bringRasters(target.workspace());
}

// Files go as they are, whatever they hold.
void tellOfAllRows(const Options& options, const String& folder) {
  if (options.schemaOnly || (options.extent && !options.extentForDatabasesOnly))
    warn(L"All that lies in '" + folder +
         L"' goes along with all its rows. Only what its documents take from elsewhere is cut down.");
}

// --- Files ---------------------------------------------------------------------------------------------

// Rows in files, which a package of schemas leaves out.
bool isTableFile(const String& path) {
  const DataFormatKind kind = formatOf(path.view()).kind;
  return kind == DataFormatKind::features || kind == DataFormatKind::table ||
         kind == DataFormatKind::textTable;
}

}  // namespace

void packFolder(PackageRun& run, const String& folder) {
  const String& package = run.folders.package();
  if (BegunFolder::isHalf(toSystemPath(folder.view())))
    throw Failure{E_FAIL,
                  L"'" + folder.str() + L"' is a package that was not made to the end. Make it anew."};
  tellOfAllRows(run.options, folder);
  run.sourceFolder = folder, run.targetFolder = package;
  FolderContent{&run}.copy(folder, package);
}

String placeInCopy(const String& path, const String& from, const String& to) {
  if (path.IsEmpty() || from.IsEmpty()) return {};
  const std::wstring place = canonicalPath(path.view()), holder = canonicalPath(from.view());
  return isWrittenIn(place, holder) ? String(to.str() + place.substr(holder.size())) : String();
}

String placeThatCame(const PackageRun& run, const String& file) {
  const String place = placeInCopy(file, run.sourceFolder, run.targetFolder);
  return FileExists(place.view()) ? place : String();
}

void copyWholeFolder(const String& from, const String& to) { FolderContent().copy(from, to); }

void copyFilesOf(PackageRun& run, const String& folder, const std::vector<String>& names, const String& to) {
  std::set<std::string> files;
  const auto add = [&](const String& file) {  // as it lies there, in any letters
    files.insert(toSystemPath((folder + L"/" + file).view()).filename().string());
  };
  for (const String& name : names) {
    add(name), add(name + L".xml");
    for (const wchar_t* const ending : formatOf(name.view()).beside)
      add(FileSystemPath(name).GetBaseName() + ending);
  }
  if (!CreateDirectories(to.view()))
    throw Failure{lastErrorCode(),
                  L"The folder '" + to.str() + L"' cannot be made: " + errorText(lastError())};
  FolderContent{.run = &run, .taken = SameNames::keep, .files = &files}.copy(folder, to);
}

void copyFileAsItMayTravel(const String& from, const String& to) {
  copyOneFile(toSystemPath(from.view()), toSystemPath(to.view()));
}

void copyFolderToFolder(PackageRun& run, const String& from, const String& to, bool allFolders) {
  const fs::path target = toSystemPath(to.view());
  if (!CreateDirectories(to.view()))
    throw Failure{lastErrorCode(),
                  L"The folder '" + to.str() + L"' cannot be made: " + errorText(lastError())};
  FolderContent{&run, allFolders, false, SameNames::keep}.copy(from, to);
  if (fs::is_empty(target)) writeFileWhole((textOf(target) + L"/" + kEmptyFolder).view(), "");
}

ComPtr<IDataElement> copyWorkspace(PackageRun& run, IDataElement& source) {
  const ComPtr<IDataElement> itself(&source);
  const String path = pathOf(source);
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  check(run.utilities->GetNameForDataElement(&source, name.out()));
  if (run.stores.swizzling) {
    ComPtr<IDataElement> swizzled;
    if (!swizzleWorkspace(run, name.get(), false)) return itself;
    check(run.utilities->MakeDataElementFromName(name.get(), swizzled.out()));
    return swizzled;
  }
  if (path.StartsWithNoCase(L"in_memory") || isKeptByReference(run, path)) return itself;
  if (name) check(name->Open(opened.out()));
  auto workspace = query<IWorkspace>(opened);
  const bool isPlainFolder = !workspace;
  if (isPlainFolder) {
    workspace = folderWorkspace(path);
    name = nameOf(workspace.get());
  }

  auto type = qiroFileSystemWorkspace;
  check(workspace->get_Type(&type));
  const bool isKnownToServer = isInDataStore(name.get(), false);
  if (staysOnServer(run.options, *workspace) && endOfConnectionFile(path) > 0)
    return elementAt(run, run.connectionFiles.copyOf(path, run.folders.folderFor(path), workspace.get()));
  if (isKnownToServer || run.targets.isOne(placeOf(*workspace))) return itself;

  Target& target = run.targetOf(workspace);
  if (type == qiroFileSystemWorkspace) {
    if (!target.isFolderCopied) {
      tellOfAllRows(run.options, path);
      copyFolderToFolder(run, path, target.folder(), false);
    }
    target.isFolderCopied = true;
    return elementAt(run, target.folderPath());
  }
  if (!target.isCopiedWhole) copyWholeWorkspace(run, workspace);
  return elementAt(run, target.workspacePath());
}

ComPtr<IDataElement> copyFileData(PackageRun& run, IDataElement& source) {
  const ComPtr<IDataElement> itself(&source);
  const String path = pathOf(source);
  if (run.stores.swizzling) {
    const auto onServer = swizzledPath(run, path);
    const auto swizzled = onServer ? cloneOf(itself) : itself;
    if (onServer) check(swizzled->put_CatalogPath(*onServer));
    return swizzled;
  }
  const FileSystemPath file(path);
  if (!file.Exists()) throw Failure{STG_E_FILENOTFOUND, L"There is no file '" + path.str() + L"'."};
  const auto folder = folderWorkspace(file.GetPath());
  if (isKeptByReference(run, path) || run.targets.isOne(placeOf(*folder))) return itself;
  if (run.options.schemaOnly && isTableFile(path)) {
    GeoprocessingUtil::GenerateSchemaWarningMessage(path);
    return nullptr;
  }

  const auto name = create<IFileName>(CLSID_FileName);
  if (!name) throw E_FAIL;
  check(name->put_Path(path));
  const auto sourceName = query<IName>(name);
  // Perhaps as a table or a raster.
  if (const auto copied = run.copies.copyOf(sourceName.get()))
    return elementAt(run, catalogPathOf(copied.get()));
  Target& target = run.targetOf(folder);
  const String copy = freeFile(folderForFile(run, target, path), target.fileName(file.GetFile()));
  const bool isDocument = kindOf(toSystemPath(path.view())) == FileKind::document;
  if (isDocument)
    copyDocument(run, path, copy);
  else
    copyOneFile(toSystemPath(path.view()), toSystemPath(copy.view()));
  if (const String metadata = path + L".xml"; !isDocument && FileExists(metadata.view()))
    copyOneFile(toSystemPath(metadata.view()), toSystemPath((copy + L".xml").view()));
  const auto copyName = query<IFileName>(cloneOf(name));
  check(copyName->put_Path(copy));
  run.copies.add(sourceName.get(), query<IName>(copyName).get());
  return elementAt(run, copy);
}

}  // namespace qiro::consolidation
