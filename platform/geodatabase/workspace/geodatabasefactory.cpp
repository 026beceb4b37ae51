// The factories of geodatabases: folders (.gdb), files (.geodatabase, .gpkg) and memory.
#include <algorithm>
#include <filesystem>

#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/ownmemory.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/workspace/factorybase.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/os/files.h"
#include "platform/os/folderreading.h"
#include "platform/os/stagedfolder.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using store::Database;
using store::GeoPackageStore;

constexpr const wchar_t* inMemory = L"in_memory";
constexpr const char* fileInFolder = "geodatabase.gpkg";

// Copy and Move take the last part of a path with filename(), which is empty after a separator at
// the end. "/data/a.gdb//" becomes "/data/a.gdb", while the root "/" stays.
fs::path withoutLastSeparator(std::string name) {
  while (name.size() > 1 && name.back() == '/') name.pop_back();
  return name;
}
// What is there: letter case may differ where there is nothing else.
fs::path pathOf(std::wstring_view text) { return withoutLastSeparator(toSystemPath(text).string()); }
// What is to be made: as it is written.
fs::path newName(std::wstring_view text) {
  // Both kinds of separator are accepted, so "new\roads" means "roads" in the folder "new".
  std::string name = toUtf8(text);
  std::ranges::replace(name, '\\', '/');
  return withoutLastSeparator(std::move(name));
}
std::wstring textOf(const fs::path& path) { return fromUtf8(path.string()); }

// Rasters lie beside the database, each in files of its own.
void copyOtherFiles(const fs::path& from, const fs::path& to) {
  // The database has been copied before by its own means, so its file and those whose names begin
  // with it, such as "geodatabase.gpkg-wal", are left out. Hidden files and subfolders are left
  // out too.
  for (const auto& entry : fs::directory_iterator(from)) {
    const std::string name = entry.path().filename().string();
    if (entry.is_regular_file() && !name.starts_with(fileInFolder) && name.front() != '.')
      copyFileIfThere(entry.path(), to / name);
  }
  requireWholeOnDisk(to);
}

// Not as a loop sees it that goes on reading rows of an earlier state.
const ComPtr<IWorkspace>& asItIsNow(const ComPtr<IWorkspace>& workspace) {
  // Workspaces of other classes, or with other stores, pass through untouched.
  auto* const open = dynamic_cast<WorkspaceObject*>(workspace.get());
  if (auto* const store = open ? dynamic_cast<GeoPackageStore*>(&open->store()) : nullptr)
    store->leaveOldState();
  // This is the argument itself, not a new reference. A temporary given to this function must be
  // used up within the same expression, as OpenFromFile does with copyTo.
  return workspace;
}

// Holds the steps that folders and single files have in common. The derived classes supply what
// differs through exists, fileIn and withExtension; the factory for memory overrides the public
// methods instead.
class GeodatabaseFactory : public FactoryBase {
 public:
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroLocalDatabaseWorkspace, type);
  }

  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    if (!path) return E_POINTER;
    return answer([&] { return answerBool(exists(pathOf(path)), is); });
  }

  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!path || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      // A run asks many times.
      if (const auto known = KeptWorkspaces::find(path, classId_)) return asItIsNow(known).copyTo(workspace);
      // The search above compares paths as exact text. Another spelling of the same place, say
      // with a separator at the end, misses there and is resolved here.
      const fs::path place = pathOf(path);
      const auto open = [&] {
        // The check belongs to the function that makes the store, so it stands right before the
        // file is opened.
        if (!exists(place)) throw notOne(path, place);
        return std::make_shared<GeoPackageStore>(textOf(place), textOf(fileIn(place)), Database::Mode::open,
                                                 classId_);
      };
      return asItIsNow(openWorkspace(workspaceKey(path), open, path, SharedBy::thread)).copyTo(workspace);
    });
  }

  // Folders of other programs end in the same way.
  Failure notOne(const std::wstring& path, const fs::path& place) const {
    // Two cases get two messages: a path that is no folder with the right ending is simply not a
    // geodatabase, while a folder with that ending but without a database of ours gets the advice
    // below.
    if (!fs::is_directory(place) || !isGeodatabaseFolder(textOf(place)))
      return {STG_E_FILENOTFOUND, L"'" + path + L"' is no " + description_ + L"."};
    return {STG_E_FILENOTFOUND, L"'" + path +
                                    L"' holds nothing that can be read here. Where another program has made "
                                    L"it, save its data as a GeoPackage there."};
  }

  HRESULT Create(const wchar_t* parentFolder, const wchar_t* name, IPropertySet*, std::int32_t,
                 IWorkspaceName** workspace) override {
    if (!name || !*name) return E_INVALIDARG;
    return answer([&] {
      // The ending is added before the check for an existing place, so "roads" is refused where
      // "roads.gdb" exists. A name that is an absolute path replaces the parent folder, as the /
      // of fs::path does.
      const fs::path place = pathOf(parentFolder ? parentFolder : L"") / withExtension(name);
      if (fs::exists(place))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(place) + L"' exists already."};
      // Only the last part of the path is made; the folder above it must be there.
      if (!fs::is_directory(place.parent_path())) {
        throw Failure{HRESULT_FROM_WIN32(3),
                      L"The folder '" + textOf(place.parent_path()) + L"' does not exist."};
      }
      make(place);
      if (workspace)
        check(query<IWorkspaceName>(makeWorkspaceName(textOf(place), classId_)).copyTo(workspace));
    });
  }

  HRESULT Copy(IWorkspaceName* workspace, const wchar_t* folder, IWorkspaceName** copy,
               VARIANT_BOOL* copied) override {
    if (!workspace || !folder) return E_POINTER;
    if (copied) *copied = VARIANT_FALSE;
    return answer([&] {
      const fs::path source = sourceOf(*workspace);
      const fs::path target = pathOf(folder) / source.filename();
      if (fs::exists(target))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(target) + L"' exists already."};
      // Stands before the staging, so that a refused copy has not yet put anything into the target
      // folder.
      refuseCopyIntoItself(textOf(source), textOf(pathOf(folder)));
      // The copy is built up in the staged folder and reaches its final name only with moveOut. A
      // failure before that leaves no half copy under the target's name.
      StagedFolder staged(folder);
      const fs::path part = pathOf(staged.path()) / source.filename();
      const fs::path file = fileIn(part);
      const FolderReading reading(source);  // its rasters stay as long as the rows of the copy need them
      // The two differ only for a geodatabase that is a folder: "a.gdb" has its file at
      // "a.gdb/geodatabase.gpkg", and the folder must exist before the database can be written
      // into it. A single file is its own place.
      if (file != part) fs::create_directory(part);
      Database(textOf(fileIn(source)), Database::Mode::open).copyTo(textOf(file));
      if (file != part) copyOtherFiles(source, part);
      // The place is cleared only now that the copy is complete, and right before the copy moves
      // there.
      clearPlaceOfDatabase(textOf(target));
      staged.moveOut();
      if (copied) *copied = VARIANT_TRUE;
      if (copy) check(query<IWorkspaceName>(makeWorkspaceName(textOf(target), classId_)).copyTo(copy));
    });
  }

  HRESULT Move(IWorkspaceName* workspace, const wchar_t* folder, VARIANT_BOOL* moved) override {
    if (!workspace || !folder) return E_POINTER;
    if (moved) *moved = VARIANT_FALSE;
    return answer([&] {
      const fs::path source = sourceOf(*workspace);
      const fs::path target = pathOf(folder) / source.filename();
      // An open store goes on using the path it was opened with, so its files must not move away
      // under it.
      if (isWorkspaceOpen(textOf(source)))
        throw Failure{E_ACCESSDENIED, L"'" + textOf(source) + L"' is in use."};
      moveDatabase(textOf(source), textOf(target));
      if (moved) *moved = VARIANT_TRUE;
    });
  }

 protected:
  using FactoryBase::FactoryBase;

  // Whether a geodatabase of this factory's kind is at the place; that something is there is not
  // enough for folders and files.
  virtual bool exists(const fs::path& place) = 0;
  // The database file that belongs to a place. Copy and make compare the result with the place
  // itself to see whether a folder is needed around it.
  virtual fs::path fileIn(const fs::path& place) = 0;
  // The name under which Create makes a geodatabase, with the usual ending where the caller gave
  // none that fits.
  virtual fs::path withExtension(std::wstring_view name) = 0;

 private:
  // A new empty geodatabase, whole or not there, even if the program dies.
  void make(const fs::path& place) {
    // Errors of the file system turn into a Failure that names the final place, not the staged one
    // that the caller has never seen. A Failure from the store passes through as it is.
    try {
      StagedFolder staged(textOf(place.parent_path()));
      const fs::path part = toSystemPath(staged.path()) / place.filename();
      const fs::path file = fileIn(part);
      if (file != part) fs::create_directory(part);
      // The store is a temporary: it is gone at the end of this statement, before the folder that
      // holds its file is moved. Giving it a name would keep it alive during the move.
      GeoPackageStore(textOf(part), textOf(file), Database::Mode::create, classId_);
      clearPlaceOfDatabase(textOf(place));
      staged.moveOut();
    } catch (const fs::filesystem_error& error) {
      throw Failure{E_ACCESSDENIED,
                    L"'" + textOf(place) + L"' cannot be created: " + fromUtf8(error.code().message())};
    }
  }

  // Copy and Move both start here, so a name that leads to no geodatabase of this kind is refused
  // before they change anything.
  fs::path sourceOf(IWorkspaceName& name) {
    BString path;
    check(name.get_PathName(path.out()));
    const fs::path place = pathOf(path.view());
    if (!exists(place))
      throw Failure{STG_E_FILENOTFOUND, L"There is no geodatabase '" + textOf(place) + L"'."};
    return place;
  }
};

class FileGeodatabaseFactoryBase : public GeodatabaseFactory {
 public:
  FileGeodatabaseFactoryBase()
      : GeodatabaseFactory(CLSID_FileGeodatabaseWorkspaceFactory,
                           L"qiroDataSourcesGDB.FileGDBWorkspaceFactory", L"File Geodatabase") {}

 private:
  bool exists(const fs::path& place) override {
    // The ending alone does not decide, since the folder may come from another program; the file
    // inside must be one of ours too.
    return isGeodatabaseFolder(textOf(place)) && isOwnFile(textOf(place / "."), textOf(fileIn(place)));
  }
  fs::path fileIn(const fs::path& place) override { return place / fileInFolder; }
  fs::path withExtension(std::wstring_view name) override {
    const fs::path path = newName(name);
    // The ending is appended, not exchanged: "roads" becomes "roads.gdb" and "roads.v2" becomes
    // "roads.v2.gdb", while "roads.gdb" stays.
    return isGeodatabaseFolder(textOf(path)) ? path : fs::path(path.string() + ".gdb");
  }
};

class SqliteFactoryBase : public GeodatabaseFactory {
 public:
  SqliteFactoryBase()
      : GeodatabaseFactory(CLSID_SqliteWorkspaceFactory, L"qiroDataSourcesGDB.SqliteWorkspaceFactory",
                           L"SQLite Geodatabase") {}

 private:
  // Being SQLite is not enough: the format must also hold several datasets to count as a
  // workspace.
  static bool known(const fs::path& path) {
    const DataFormat& format = formatOf(textOf(path));
    return format.isSqlite() && format.holdsSeveral;
  }
  bool exists(const fs::path& place) override { return known(place) && fs::is_regular_file(place); }
  fs::path fileIn(const fs::path& place) override { return place; }
  fs::path withExtension(std::wstring_view name) override {
    const fs::path path = newName(name);
    return known(path) ? path : fs::path(path.string() + ".geodatabase");
  }
};

// The workspace in memory lives as long as the process to which it belongs.
class InMemoryFactoryBase : public GeodatabaseFactory {
 public:
  InMemoryFactoryBase()
      : GeodatabaseFactory(CLSID_InMemoryWorkspaceFactory, L"qiroDataSourcesGDB.InMemoryWorkspaceFactory",
                           L"In-Memory Workspace") {}

  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroInMemoryWorkspace, type);
  }
  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    // A null path is answered with false here, where the other factories return E_POINTER.
    return answerBool(path && equalNoCase(path, inMemory), is);
  }
  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!path || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      // The lock covers both the test for a kept workspace and its making, so no other caller can
      // come in between. CreateNewScratchWorkspace takes the same lock.
      const std::lock_guard lock(sharedObjectsMutex());
      if (!equalNoCase(path, inMemory)) return openScratch(path).copyTo(workspace);
      // A reference to the holder, not a copy: the assignment below fills the holder itself, which
      // keeps the tables alive after the caller has released the workspace.
      ComPtr<IWorkspace>& kept = memoryOfThread();
      if (!kept) kept = openWorkspace(keyOfMemory(), [] { return memoryStore(inMemory); });
      return kept.copyTo(workspace);
    });
  }
  HRESULT Create(const wchar_t*, const wchar_t*, IPropertySet*, std::int32_t,
                 IWorkspaceName** workspace) override {
    // There is nothing to make. Parent folder and name are ignored, and the name returned leads to
    // "in_memory" whatever the caller asked for.
    if (!workspace) return S_OK;
    return answer(
        [&] { return query<IWorkspaceName>(makeWorkspaceName(inMemory, classId_)).copyTo(workspace); });
  }
  HRESULT Copy(IWorkspaceName*, const wchar_t*, IWorkspaceName**, VARIANT_BOOL*) override {
    return E_NOTIMPL;
  }
  HRESULT Move(IWorkspaceName*, const wchar_t*, VARIANT_BOOL*) override { return E_NOTIMPL; }

  // Serves scratch workspaces as well. They carry the class id of the in-memory factory, so names
  // made from them come back to its OpenFromFile.
  static std::shared_ptr<GeoPackageStore> memoryStore(std::wstring path) {
    return std::make_shared<GeoPackageStore>(path, path, Database::Mode::memory,
                                             CLSID_InMemoryWorkspaceFactory);
  }
  static constexpr std::wstring_view kScratch = L"scratch";  // and a number

 private:
  // One that somebody still has: the names of its tables lead to it.
  static ComPtr<IWorkspace> openScratch(std::wstring_view path) {
    // Takes the place of the function that makes a store. A scratch workspace that is still open
    // is found by its key; for one that is gone this throws, where a new store would be empty and
    // pass for the old one.
    const auto refuse = []() -> std::shared_ptr<store::WorkspaceStore> {
      throw Failure{STG_E_FILENOTFOUND, L"This is no workspace in memory."};
    };
    // The null after the comma is never returned, because refuse throws; it only gives both
    // branches a common type.
    return path.starts_with(kScratch) ? openWorkspace(path, refuse) : (refuse(), nullptr);
  }
  // This and the next two are needed because the base declares them pure. The base methods that
  // call them are overridden above.
  bool exists(const fs::path&) override { return true; }
  fs::path fileIn(const fs::path& place) override { return place; }
  fs::path withExtension(std::wstring_view name) override { return newName(name); }
};

class FileGeodatabaseFactory final : public Object<FileGeodatabaseFactoryBase> {};
class SqliteFactory final : public Object<SqliteFactoryBase> {};
class InMemoryFactory final : public Object<InMemoryFactoryBase> {};

class ScratchWorkspaceFactory final : public Object<IScratchWorkspaceFactory> {
 public:
  HRESULT CreateNewScratchWorkspace(IWorkspace** workspace) override {
    if (!workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      const std::lock_guard lock(sharedObjectsMutex());
      // Counts up before use, so the names are "scratch1", "scratch2" and so on. A number is not
      // used again within the process, so a new workspace cannot meet an older one under its key.
      // The lock above guards the counter.
      static int number = 0;
      const std::wstring name = std::wstring(InMemoryFactory::kScratch) + std::to_wstring(++number);
      return openWorkspace(name, [&] { return InMemoryFactory::memoryStore(name); }).copyTo(workspace);
    });
  }
};

const ClassRegistration folders = registerClass<FileGeodatabaseFactory>(
    CLSID_FileGeodatabaseWorkspaceFactory, L"qiroDataSourcesGDB.FileGDBWorkspaceFactory");
// Of the factories registered here, this one alone is also entered in a category, that of file
// workspaces.
const ClassRegistration files =
    registerClass<SqliteFactory>(CLSID_SqliteWorkspaceFactory, L"qiroDataSourcesGDB.SqliteWorkspaceFactory",
                                 {CATID_FileWorkspaceFactories});
const ClassRegistration memory = registerClass<InMemoryFactory>(
    CLSID_InMemoryWorkspaceFactory, L"qiroDataSourcesGDB.InMemoryWorkspaceFactory");
const ClassRegistration scratch = registerClass<ScratchWorkspaceFactory>(
    CLSID_ScratchWorkspaceFactory, L"qiroDataSourcesGDB.ScratchWorkspaceFactory");

}  // namespace
}  // namespace qiro
