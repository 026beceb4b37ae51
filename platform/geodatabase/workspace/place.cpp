/*
 * Takes paths apart into workspace, container and name, and finds out what lies there. Place::at()
 * starts from a text and Place::of() from an object; the result is a Way that copies of a Place
 * share, so changes are made on a new one. Looking is a second step: existing(), lookedUp(),
 * kind(), open() and identity() go through look(), which opens the workspace and asks it for the
 * name. A Hindrance goes along and keeps the first real failure, which lookedUp() throws when
 * nothing was found and existing() drops. Places are compared by what was written and then by
 * identity().
 */
#include "platform/geodatabase/place.h"

#include <algorithm>
#include <climits>
#include <map>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/nameinfile.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {

// What a path says, before anybody has looked.
struct Place::Way {
  // CLSID_NULL for plain files and folders, which look() seeks in the file system.
  CLSID factory{};
  String path;  // in full, as it was written
  // "x.gdb/water/roads" has the workspace "x.gdb", the container "water" and the name "roads". A
  // plain file or folder stands in workspace as a whole, with an empty name.
  String workspace, container, name;
  ComPtr<IWorkspaceName> connection;  // for a server that no file leads to
  bool isInDatabase = false;

  // Compares what was written. Two ways to one place may differ here, so places that do are
  // compared by identity() as well.
  bool operator==(const Way&) const = default;
};

// The first reason counts, others follow from it. That nothing is there is an answer, and so is that nothing can be
// called so.
class Hindrance {
 public:
  // Whether the call has succeeded.
  bool note(HRESULT looked) {
    if (FAILED(looked) && looked != STG_E_FILENOTFOUND && looked != E_INVALIDARG) hinder(looked);
    return SUCCEEDED(looked);
  }
  void hinder(HRESULT code) {
    // The text is taken together with the code of the first failure; what fails later leaves both
    // as they are.
    if (!reason_) reason_ = Failure{code, takeErrorText().str()};
  }
  // A drive that is gone has not said that a file is not there.
  bool isThere(const String& path) {
    std::error_code error;
    const auto status = std::filesystem::status(toSystemPath(path.view()), error);
    if (std::filesystem::exists(status)) return true;
    // The type is none where the system could not tell, and not_found where it is sure. A name
    // that is too long for the system cannot be there, so that counts as a clear no.
    const bool isUnknown = status.type() == std::filesystem::file_type::none;
    if (isUnknown && error != std::errc::filename_too_long && !reason_)
      reason_ = Failure{STG_E_READFAULT,
                        L"'" + path.str() + L"' cannot be looked up: " + fromUtf8(error.message()) + L"."};
    return false;
  }
  void tell() const {
    if (reason_) throw *reason_;
  }

 private:
  std::optional<Failure> reason_;
};

namespace {

RasterFiles& rasterFiles() {
  // Made at the first call, so a registration that runs before main() finds it ready.
  static RasterFiles files{};
  return files;
}

CLSID factoryOfDatabase(const String& database) {
  if (database.CompareNoCase(L"in_memory") == 0) return CLSID_InMemoryWorkspaceFactory;
  switch (formatOf(database.view()).kind) {
    case DataFormatKind::geodatabaseFolder:
      return CLSID_FileGeodatabaseWorkspaceFactory;
    case DataFormatKind::personalDatabase:
      return CLSID_AccessWorkspaceFactory;
    case DataFormatKind::connection:
      return CLSID_PldWorkspaceFactory;
    default:
      return CLSID_SqliteWorkspaceFactory;
  }
}

// Of files that are datasets of a folder; null for others.
CLSID factoryOfTable(const String& file) {
  switch (formatOf(file.view()).kind) {
    case DataFormatKind::features:
    case DataFormatKind::table:
      return CLSID_ShapefileWorkspaceFactory;
    case DataFormatKind::textTable:
      return CLSID_TextFileWorkspaceFactory;
    default:
      return CLSID_NULL;
  }
}

// What a file is called tells what reads it; a new one without an ending becomes what is wanted.
CLSID factoryOfFile(const GPCatalogPath& path, DataKind wanted) {
  // A wanted raster goes before the ending of the file, and the ending goes before a wanted table
  // or features.
  if (wanted == DataKind::raster) return CLSID_RasterWorkspaceFactory;
  if (const CLSID factory = factoryOfTable(path); factory != CLSID_NULL) return factory;
  if (wanted == DataKind::table || wanted == DataKind::features) return CLSID_ShapefileWorkspaceFactory;
  // Null until a RasterFilesRegistration has set it; then no file counts as a raster by its name.
  const auto isNamed = rasterFiles().isNamed;
  return !path.GetExtension().IsEmpty() && isNamed && isNamed(path.view()) ? CLSID_RasterWorkspaceFactory
                                                                           : CLSID_NULL;
}

// Absolute paths and in_memory stay as they are. With the current directory "/work", "roads" in
// the folder "data" becomes "/work/data/roads": the folder is completed by a second call, which
// has no folder itself and so ends there.
String fullPath(const String& text, const String& folder) {
  const GPCatalogPath path(text);
  if (!path.IsRelative() || path.GetDatabase().CompareNoCase(L"in_memory") == 0) return text;
  // The workspace may have a relative path itself.
  FileSystemPath full(folder.IsEmpty() ? String(currentDirectory()) : fullPath(folder, L""));
  full.AppendFile(text);
  return full;
}

// ".." behind a link leads to the folder above what the link leads to.
String withoutWaysBack(const String& path) {
  const std::wstring_view text = path.view();
  std::size_t end = 0;  // of the last ".."
  for (std::size_t at = 0; (at = text.find(L"..", at)) != std::wstring_view::npos; at += 2) {
    const bool begins = at == 0 || text[at - 1] == L'/' || text[at - 1] == L'\\';
    // Only a whole part counts, so names like "a..b" are passed over. In "/a/link/../b" the end is
    // 10, just behind the "..".
    if (begins && (at + 2 == text.size() || text[at + 2] == L'/' || text[at + 2] == L'\\')) end = at + 2;
  }
  // Memory has no links, and withoutDetours() takes care of what is written behind it.
  if (end == 0 || GPCatalogPath(path).GetDatabase().CompareNoCase(L"in_memory") == 0) return path;
  FileSystemPath plain(String(canonicalPath(text.substr(0, end))));
  // The rest holds no further "..", so it is kept as written; the one character skipped is the
  // separator.
  if (end < text.size()) plain.AppendFile(String(text.substr(end + 1)));
  return plain;
}

// In databases "./roads" and "water/../roads" lead where they lead in folders.
String withoutDetours(const String& inner) {
  std::vector<std::wstring_view> parts;
  const std::wstring_view text = inner.view();
  for (std::size_t from = 0, end = 0; from < text.size(); from = end + 1) {
    // The last part has no separator behind it and reaches to the end of the text.
    end = std::min(text.find_first_of(L"/\\", from), text.size());
    const std::wstring_view part = text.substr(from, end - from);
    if (part.empty() || part == L".") continue;
    // "water/../roads" drops "water" and gives "roads". In "../roads" there is nothing to drop, so
    // the ".." stays, and such a path is not mistaken for "roads".
    if (part == L".." && !parts.empty() && parts.back() != L"..")
      parts.pop_back();
    else
      parts.push_back(part);
  }
  FileSystemPath plain;
  for (const std::wstring_view part : parts) plain.AppendFile(String(part));
  return plain;
}

ComPtr<IName> fileName(const String& path) {
  const auto name = create<IFileName>(CLSID_FileName);
  if (name) name->put_Path(path);
  return query<IName>(name);
}

ComPtr<IName> nameOf(IWorkspace* workspace, const String& container, const String& name,
                     Hindrance& hindrance) {
  const auto names = query<IWorkspaceNames>(workspace);
  ComPtr<IDatasetName> found;
  // Also the way out when the workspace could not be opened; the hindrance has the reason by then.
  if (!names) return nullptr;
  if (container.IsEmpty()) {
    hindrance.note(names->GetName(qiroDTAny, name, found.out()));
    return query<IName>(found);
  }
  // The rasters of a catalog have names of their own there.
  if (VARIANT_BOOL isCatalog = VARIANT_FALSE;
      hindrance.note(names->NameExists(qiroDTRasterCatalog, container, &isCatalog)) && isCatalog) {
    hindrance.note(names->GetName(qiroDTRasterDataset, container + L"/" + name, found.out()));
    return query<IName>(found);
  }
  ComPtr<IEnumName> members;
  ComPtr<IName> member;
  // The first member that is found counts.
  if (hindrance.note(names->FindNames(container, name, members.out()))) members->Next(member.out());
  if (member) return member;
  // On a server a table may be called so; elsewhere it is a band in its raster.
  const String whole = container + L"/" + name;
  // A band is asked for last, when no dataset has the whole name.
  if (!hindrance.note(names->GetName(qiroDTAny, whole, found.out())))
    hindrance.note(names->GetName(qiroDTRasterBand, whole, found.out()));
  return query<IName>(found);
}

std::wstring lower(std::wstring_view text) {
  String folded(text);
  folded.MakeLower();
  return folded.str();
}

// Files are found in other letters too; so will be what is still to be made. Folders that are there keep
// theirs, as "here" and "HERE" may be two. A text that is too long for a path has none.
std::wstring inOneCase(const std::wstring& path) {
  // Also ends the climb before the file system is asked about a text that it would refuse.
  if (path.size() >= PATH_MAX) return lower(path);
  const std::size_t end = path.rfind(L'/');
  std::error_code error;
  if (end == std::wstring::npos || std::filesystem::exists(toUtf8(path), error)) return path;
  // Where "/data" is there and "/data/Out" is not, "/data/Out/Roads.shp" becomes
  // "/data/out/roads.shp": the climb stops at the first folder that exists.
  return inOneCase(path.substr(0, end)) + lower(path.substr(end));
}

String progIdOf(REFCLSID classId) {
  wchar_t* text = nullptr;
  // A class that is not registered gives an empty text, and workspaceName() then has no name to
  // give.
  if (FAILED(ProgIDFromCLSID(classId, &text))) return {};
  const String progId(text);
  // COM hands the text over to the caller, who frees it once it is copied.
  CoTaskMemFree(text);
  return progId;
}

}  // namespace

DataKind kindOf(IName* name) {
  if (!name) return DataKind::nothing;
  if (query<IWorkspaceName>(name)) return DataKind::workspace;
  if (const auto file = query<IFileName>(name)) {
    BString path;
    file->get_Path(path.out());
    return isFolder(path.view()) ? DataKind::folder : DataKind::file;
  }
  // Stays so when the name is of no dataset, or its type cannot be read; that ends as a file
  // below, as a raster band does.
  qiroDatasetType type = qiroDTAny;
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_Type(&type);
  switch (type) {
    case qiroDTTable:
      return DataKind::table;
    case qiroDTFeatureClass:
      return DataKind::features;
    case qiroDTRasterDataset:
      return DataKind::raster;
    case qiroDTRasterCatalog:
      return DataKind::catalog;
    case qiroDTFeatureDataset:
      return DataKind::featureDataset;
    case qiroDTRelationshipClass:
      return DataKind::relationship;
    default:
      return DataKind::file;
  }
}

DataKind kindOfElement(IUnknown* data) {
  // The order decides for an element that answers to several of these interfaces: catalog goes
  // before features, and features before table.
  if (query<IDERasterCatalog>(data)) return DataKind::catalog;
  if (query<IDEFeatureClass>(data)) return DataKind::features;
  if (query<IDETable>(data)) return DataKind::table;
  if (query<IDERasterDataset>(data)) return DataKind::raster;
  if (query<IDEWorkspace>(data)) return DataKind::workspace;
  if (query<IDEFolder>(data)) return DataKind::folder;
  return DataKind::file;
}

// For files and workspaces this is their own path, for datasets the workspace with the feature
// dataset, if any, and the name behind it. Empty where no path leads to the data.
String catalogPathOf(IName* name) {
  BString text;
  if (const auto file = query<IFileName>(name)) return told(file, &IFileName::get_Path);
  if (const auto workspace = query<IWorkspaceName>(name))
    return told(workspace, &IWorkspaceName::get_PathName);
  const auto dataset = query<IDatasetName>(name);
  ComPtr<IWorkspaceName> workspace;
  if (!dataset || FAILED(dataset->get_WorkspaceName(workspace.out())) || !workspace) return {};
  workspace->get_PathName(text.out());
  if (text.IsEmpty()) return {};  // as a view has it: its name alone would lead to a namesake
  FileSystemPath path(text.c_str());
  ComPtr<IDatasetName> container;
  if (const auto member = query<IFeatureClassName>(name)) member->get_FeatureDatasetName(container.out());
  // A feature class in a feature dataset gets a middle part, as in "x.gdb/water/roads".
  if (container && SUCCEEDED(container->get_Name(text.out()))) path.AppendFile(text);
  dataset->get_Name(text.out());
  path.AppendFile(text);
  return path;
}

String catalogPathOf(IDataset* dataset) {
  ComPtr<IName> name;
  return dataset && SUCCEEDED(dataset->get_FullName(name.out())) ? catalogPathOf(name.get()) : String();
}

// The last registration counts, for the whole process.
RasterFilesRegistration::RasterFilesRegistration(const RasterFiles& files) { rasterFiles() = files; }

// Reads a text as a path in the current workspace, and where nothing lies there, as one from the
// current directory. The second try is for callers who want no kind in particular.
Place Place::at(const String& words, const String& currentWorkspace, DataKind wanted) {
  if (words.IsEmpty()) return {};
  // Where a text leads does not change: each is taken apart once, however often a run asks. What lies there
  // is looked up anew.
  constexpr std::size_t kRemembered = 200;
  // Each thread has a map of its own, so no lock is needed.
  thread_local std::map<std::pair<std::wstring, DataKind>, Place> remembered;
  const auto parsed = [&](const String& text) {
    // Answers are copies that share their Way, so clearing the map does no harm to places given
    // out before.
    if (remembered.size() > kRemembered) remembered.clear();
    // The kind decides in folders alone.
    if (const auto plain = remembered.find({text.str(), DataKind::nothing});
        plain != remembered.end() && !plain->second.isInFolder())
      return plain->second;
    // A new entry is an empty Place, which is false, and so is parsed now.
    Place& known = remembered[{text.str(), wanted}];
    if (known) return known;
    const GPCatalogPath path(text);
    const GPCatalogPath database(path.GetDatabase());
    auto way = std::make_shared<Way>();
    way->path = text;
    if (!database.IsEmpty()) {
      const FileSystemPath inner(withoutDetours(path.GetInnerPath()));
      // The path is put together again without detours, so "x.gdb/./roads" and "x.gdb/roads" get
      // the same one.
      FileSystemPath plain(database);
      if (!inner.IsEmpty()) plain.AppendFile(inner);
      way->path = plain;
      way->factory = factoryOfDatabase(database);
      way->workspace = database, way->container = inner.GetPath(), way->name = inner.GetFile();
      way->isInDatabase = true;
      // Kept under "nothing" whatever was wanted, where the search above finds it for all kinds.
      return remembered[{text.str(), DataKind::nothing}] = Place(std::move(way));
    }
    // The last part is a dataset of the folder before it. Where no factory fits, the whole text
    // stands for itself.
    if (way->factory = factoryOfFile(path, wanted); way->factory != CLSID_NULL) {
      way->workspace = path.GetPath(), way->name = path.GetFile();
    } else {
      way->workspace = text;
    }
    return known = Place(std::move(way));
  };
  const String inWorkspace = withoutWaysBack(fullPath(words, currentWorkspace));
  const Place place = parsed(inWorkspace);
  const String inFolder = withoutWaysBack(fullPath(words, L""));
  // With a kind wanted, the place in the current workspace is the answer even when it is empty, so
  // that new data is made there and not in the current directory.
  if (wanted != DataKind::nothing || inFolder == inWorkspace || place.existing()) return place;
  const Place other = parsed(inFolder);
  // When neither is there, the current workspace counts.
  return other.existing() ? other : place;
}

Place Place::of(IUnknown* data) {
  // The data may be a name itself; otherwise a dataset is asked for its full name.
  auto name = query<IName>(data);
  if (const auto dataset = query<IDataset>(data); dataset && !name) dataset->get_FullName(name.out());
  const auto dataset = query<IDatasetName>(name);
  auto workspace = query<IWorkspaceName>(name);
  BString path, text;
  if (dataset && !workspace) dataset->get_WorkspaceName(workspace.out());
  // Files and folders have no workspace, so their path tells all there is.
  if (!workspace) return at(catalogPathOf(name.get()), L"");

  auto way = std::make_shared<Way>();
  ComPtr<IWorkspaceFactory> factory;
  workspace->get_PathName(path.out());
  workspace->get_WorkspaceFactory(factory.out());
  if (const auto identity = query<IClassID>(factory)) identity->GetClassID(&way->factory);
  way->workspace = path.c_str();
  way->path = catalogPathOf(name.get());
  // Without a path the name cannot be made again from text, so it is kept itself to open the
  // server with.
  if (path.IsEmpty()) way->connection = workspace;
  way->isInDatabase = path.IsEmpty() || !GPCatalogPath(way->workspace).GetDatabase().IsEmpty();
  // The data is a workspace, which leaves container and name empty.
  if (!dataset) return Place(std::move(way));
  dataset->get_Name(text.out());
  // The rasters of a catalog are called "catalog/name" in their workspace.
  const FileSystemPath inner(text.c_str());
  // "photos/north" becomes the container "photos" and the name "north". A feature dataset, if
  // there is one, takes the place of the container below.
  way->container = inner.GetPath(), way->name = inner.GetFile();
  ComPtr<IDatasetName> container;
  if (const auto member = query<IFeatureClassName>(name)) member->get_FeatureDatasetName(container.out());
  if (container && SUCCEEDED(container->get_Name(text.out()))) way->container = text.c_str();
  return Place(std::move(way));
}

String Place::path() const { return way_ ? way_->path : String(); }
String Place::name() const { return way_ ? way_->name : String(); }
String Place::container() const { return way_ ? way_->container : String(); }
String Place::workspacePath() const { return way_ ? way_->workspace : String(); }
CLSID Place::factory() const { return way_ ? way_->factory : CLSID_NULL; }
// An empty place is in no folder, and in no database either.
bool Place::isInFolder() const { return way_ && !way_->isInDatabase; }

// Makes the name without opening anything, so it says nothing about whether the workspace is
// there. Plain files and folders get a file name.
ComPtr<IName> Place::workspaceName() const {
  if (!way_) return nullptr;
  if (way_->connection) return query<IName>(way_->connection);
  if (way_->factory == CLSID_NULL) return fileName(way_->workspace);
  const auto name = create<IWorkspaceName>(CLSID_WorkspaceName);
  const String progId = progIdOf(way_->factory);
  if (!name || progId.IsEmpty()) return nullptr;
  name->put_PathName(way_->workspace);
  name->put_WorkspaceFactoryProgID(progId);
  return query<IName>(name);
}

ComPtr<IWorkspace> Place::workspace() const {
  const KeptError quiet;
  Hindrance ignored;
  return opened(ignored);
}

// A geodatabase that is not there has nothing in it; one that is there and cannot be opened may.
ComPtr<IWorkspace> Place::opened(Hindrance& hindrance) const {
  ComPtr<IUnknown> data;
  ComPtr<IWorkspace> workspace;
  if (way_ && way_->connection) {
    // No file can be asked whether this server is there, so each failure hinders.
    if (const HRESULT hr = query<IName>(way_->connection)->Open(data.out()); FAILED(hr)) hindrance.hinder(hr);
    return query<IWorkspace>(data);
  }
  const auto factory =
      way_ && way_->factory != CLSID_NULL ? create<IWorkspaceFactory>(way_->factory) : nullptr;
  if (!factory) return nullptr;
  const HRESULT hr = factory->OpenFromFile(way_->workspace, 0, workspace.out());
  // The file decides between the two: if it is missing, nothing is noted and the answer is a plain
  // null.
  if (FAILED(hr) && FileExists(way_->workspace.view())) hindrance.hinder(hr);
  return workspace;
}

ComPtr<IName> Place::existing() const {
  const KeptError quiet;  // that nothing is there is an answer
  Hindrance ignored;
  return look(ignored);
}

ComPtr<IName> Place::lookedUp() const {
  const KeptError quiet;
  Hindrance hindrance;
  auto name = look(hindrance);
  // A failure on the way does not matter once something was found.
  if (!name) hindrance.tell();
  return name;
}

// Tries the readings of a place one after another and answers the first that fits. Places without
// a factory go by the file system, those without a name are workspaces, and the rest are asked of
// their opened workspace. The recursive calls start from another path or kind, parsed anew by
// at().
ComPtr<IName> Place::look(Hindrance& hindrance) const {
  if (!way_) return nullptr;
  const Way& way = *way_;
  const String full = path();
  // Outputs in folders may be named without the ending that their file has. Nothing is opened for that: damaged data is
  // data.
  const auto lookWithEnding = [&]() -> ComPtr<IName> {
    // Features come first, as "roads.shp" usually has its "roads.dbf" beside it.
    for (const wchar_t* ending : {L".shp", L".dbf"})
      if (hindrance.isThere(full + ending)) return at(full + ending, L"").look(hindrance);
    return nullptr;
  };
  if (way.factory == CLSID_NULL) {
    if (const auto isOne = rasterFiles().isOne; isOne && isOne(full.view())) {  // it may have any name
      const FileSystemPath file(full);
      // Asked for as a raster, the same path gets a factory, and the second look goes through the
      // raster workspace.
      return at(full, L"", DataKind::raster).look(hindrance);
    }
    if (hindrance.isThere(full)) return fileName(full);
    if (auto named = lookWithEnding()) return named;
    // A band lies in its raster as in a folder.
    const FileSystemPath file(full), raster = file.GetPath();
    // The path may be that of a band, such as "dem.tif/Band_1": here "dem.tif" has to be a raster.
    if (!rasterFiles().isOne || !rasterFiles().isOne(raster.view())) return nullptr;
    // The folder is opened as a raster workspace, with the raster as container and the band as
    // name.
    return nameOf(at(raster, L"", DataKind::raster).opened(hindrance).get(), raster.GetFile(), file.GetFile(),
                  hindrance);
  }
  if (way.name.IsEmpty()) {
    VARIANT_BOOL is = VARIANT_FALSE;
    const auto factory = way.connection ? nullptr : create<IWorkspaceFactory>(way.factory);
    // A connection is answered unopened, so this does not tell whether its server can be reached.
    if (!factory || (SUCCEEDED(factory->IsWorkspace(way.workspace, &is)) && is)) return workspaceName();
    // Opened for what the hindrance learns from it; the answer is null either way.
    return opened(hindrance), nullptr;  // which says why it is none
  }
  const auto workspace = opened(hindrance);
  if (auto name = nameOf(workspace.get(), way.container, way.name, hindrance)) return name;
  if (!isInFolder()) {
    // "main.roads" in a database file gets a second try as "roads". A name that comes back
    // unchanged has been sought already.
    const String plain = nameInFile(workspace.get(), way.name);
    return plain == way.name ? nullptr : nameOf(workspace.get(), way.container, plain, hindrance);
  }
  if (way.factory == CLSID_ShapefileWorkspaceFactory)
    if (auto named = lookWithEnding()) return named;
  // The .dbf of a shapefile is no dataset beside it, and a table for those who ask for it.
  ComPtr<ITable> table;
  // Stays null if the table cannot be opened, and then the file counts, if there is one.
  ComPtr<IName> name;
  if (const auto tables = query<IFeatureWorkspace>(workspace);
      tables && SUCCEEDED(tables->OpenTable(way.name, table.out())))
    query<IDataset>(table)->get_FullName(name.out());
  // A text file that is no table is still a file.
  return name || !hindrance.isThere(full) ? name : fileName(full);
}

DataKind Place::kind() const { return kindOf(existing().get()); }

ComPtr<IUnknown> Place::open() const {
  const auto name = existing();
  if (!name) throw Failure{STG_E_FILENOTFOUND, L"'" + path().str() + L"' does not exist."};
  ComPtr<IUnknown> data;
  // What is there and cannot be opened throws its own error, unlike what is missing.
  check(name->Open(data.out()));
  return data;
}

// Names data that is still to be made, so nothing is looked up. Null for an empty place and where
// the workspace is no more than a plain file or folder.
ComPtr<IName> Place::newName(REFCLSID kind) const {
  if (!way_) return nullptr;
  const DataKind wanted = kind == CLSID_RasterDatasetName ? DataKind::raster : DataKind::table;
  // A path without a telling ending was parsed as a plain file or folder. Parsed again as a table,
  // "/data/roads" gives the workspace "/data" and the name "roads". In a database the kind changes
  // nothing.
  const Place place = isInFolder() && (way_->factory == CLSID_NULL || wanted == DataKind::raster)
                          ? at(path(), L"", wanted)
                          : *this;
  const auto name = create<IDatasetName>(kind);
  const auto workspace = query<IWorkspaceName>(place.workspaceName());
  if (!name || !workspace) return nullptr;
  name->put_Name(place.name());
  name->putref_WorkspaceName(workspace.get());
  // Other kinds of names cannot carry a feature dataset, so the container is left out for them.
  if (const auto member = query<IFeatureClassName>(name); member && !place.container().IsEmpty()) {
    const auto container = create<IDatasetName>(CLSID_FeatureDatasetName);
    container->put_Name(place.container());
    container->putref_WorkspaceName(workspace.get());
    member->putref_FeatureDatasetName(container.get());
  }
  return query<IName>(name);
}

// The place must not be empty. Its Way is copied, as others may share it, and the new name is
// taken as it stands, without being parsed.
Place Place::inContainer(const String& container, const String& name) const {
  auto other = std::make_shared<Way>(*way_);
  other->container = container, other->name = name;
  FileSystemPath path(way_->workspace);
  if (!container.IsEmpty()) path.AppendFile(container);
  path.AppendFile(name);
  other->path = path;
  return Place(std::move(other));
}
Place Place::called(const String& name) const { return inContainer(container(), name); }

// Goes one step up: from "x.gdb/water/roads" to "x.gdb/water", then to "x.gdb", then to the folder
// around it.
Place Place::holder() const {
  if (!way_) return {};
  auto holder = std::make_shared<Way>(*way_);
  // The container moves up to be the name, and an empty container leaves the workspace itself.
  holder->name = std::exchange(holder->container, String());
  holder->path = FileSystemPath(holder->path).GetPath();
  // The factory of a file would not fit its folder, so the folder is parsed anew.
  if (!way_->name.IsEmpty() && isInFolder()) return at(way_->workspace, L"");
  if (!way_->name.IsEmpty()) return Place(std::move(holder));
  const String parent = FileSystemPath(way_->workspace).GetPath();
  // The empty place ends the climb of isIn(), at a server or at a path that is its own parent.
  return way_->connection || parent == way_->workspace ? Place() : at(parent, L"");
}

bool Place::isIn(const Place& holder) const {
  if (!way_ || !holder) return false;
  const std::wstring wanted = holder.identity();
  // A dataset is found by its name alone, wherever in its workspace it lies.
  const auto found = existing();
  // Starts with the holder, so a place does not lie in itself.
  for (Place place = (found ? of(found.get()) : *this).holder(); place; place = place.holder())
    if (place.identity() == wanted) return true;
  return false;
}

bool operator==(const Place& one, const Place& other) {
  // Two empty places are equal; an empty one equals no other.
  if (!one.way_ || !other.way_) return one.way_ == other.way_;
  // What was written is compared first, as identity() has to look up both places.
  return *one.way_ == *other.way_ || one.identity() == other.identity();
}

bool isSamePlace(const String& path, const String& other) {
  // Places are looked up when the texts differ in letter case alone. Any other difference counts
  // as another place, even if both would lead to the same file.
  return path.view() == other.view() ||
         (path.CompareNoCase(other) == 0 && Place::at(path, L"") == Place::at(other, L""));
}

// A text that is the same for all ways of writing one place, whether or not something lies there
// yet. Folders give a path in full, databases their own identity with "|" and the name behind it.
std::wstring Place::identity() const {
  const auto found = existing();
  // A band is its raster: who writes the one changes the other.
  qiroDatasetType type = qiroDTAny;
  if (const auto dataset = query<IDatasetName>(found)) dataset->get_Type(&type);
  if (type == qiroDTRasterBand) return at(FileSystemPath(path()).GetPath(), L"").identity();
  if (isInFolder()) {
    // Data that is there goes by the path it was found under, with its real ending and letter
    // case; new data goes by the path as asked for.
    const std::wstring file =
        found ? canonicalPath(catalogPathOf(found.get()).view()) : inOneCase(canonicalPath(path().view()));
    return withoutTableEnding(file);
  }
  const auto opened = workspace();
  auto* const own = dynamic_cast<WorkspaceObject*>(opened.get());
  // Workspaces of other makers have no store to ask, so the path of the database stands in.
  const std::wstring database = own ? own->store().identity() : canonicalPath(way_->workspace.view());
  if (way_->name.IsEmpty()) return database;
  // A raster in a catalog is told by its row, as in "|photos#7" behind the database.
  if (const std::wstring item = way_->container.str() + L"/" + way_->name.str();
      own && !way_->container.IsEmpty())
    if (const auto row = own->catalogItem(item))
      return database + L"|" + lower(way_->container.view()) + L"#" + std::to_wstring(*row);
  BString name;
  if (const auto dataset = query<IDatasetName>(found)) dataset->get_Name(name.out());
  // The name that the database gives itself counts, so other ways to write it come out the same.
  if (!name.IsEmpty()) return database + L"|" + name.c_str();
  // What is not there yet gets its full name in small letters; "main." goes first where
  // nameInFile() drops it.
  const std::wstring plain = nameInFile(opened.get(), way_->name).str();
  return database + L"|" + lower(own ? fullNameOf(own->store(), plain) : plain);
}

}  // namespace qiro
