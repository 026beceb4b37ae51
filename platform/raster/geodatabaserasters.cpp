// Rasters of a geodatabase: files in its folder, and a row for each that tells which file is the raster of a
// name. No file name is used twice: whoever reads the old raster goes on reading it. Files that a dead
// process has begun go with the next opening (BegunFiles).
#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/begunfiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/folderreading.h"
#include "platform/os/process.h"
#include "platform/os/workingthread.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/rasterfile.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterpart.h"
#include "platform/text/stringarray.h"

namespace qiro {
namespace {

constexpr wchar_t kKind[] = L"raster";
constexpr wchar_t kFile[] = L"File";

// The files that came and went in the transactions that are open now, one inside the other. Each thread has
// its own: the next may begin before the last one has heard that its transaction is kept.
class FilesOfTransactions {
 public:
  void begin() {
    const std::lock_guard lock(mutex_);
    levels_[workingThread()].emplace_back();
  }
  // False outside of a transaction: then the file comes or goes at once.
  bool add(const std::wstring& file) { return note(file, &Level::made); }
  bool remove(const std::wstring& file) { return note(file, &Level::released); }

  struct Ended {
    std::vector<std::wstring> unneeded, kept;  // from now on
  };
  Ended end(bool kept) {
    const std::lock_guard lock(mutex_);
    auto own = levels_.find(workingThread());
    if (own == levels_.end()) own = levels_.begin();  // another thread began what this one ends
    if (own == levels_.end()) return {};
    std::vector<Level>& levels = own->second;
    Level level = std::move(levels.back());
    levels.pop_back();
    const bool isLast = levels.empty();
    if (isLast) levels_.erase(own);
    if (!kept) return {std::move(level.made), {}};
    if (isLast) return {std::move(level.released), std::move(level.made)};
    std::ranges::move(level.made, std::back_inserter(levels.back().made));
    std::ranges::move(level.released, std::back_inserter(levels.back().released));
    return {};
  }

 private:
  struct Level {
    std::vector<std::wstring> made, released;
  };
  bool note(const std::wstring& file, std::vector<std::wstring> Level::*list) {
    const std::lock_guard lock(mutex_);
    const auto own = levels_.find(workingThread());
    if (own == levels_.end()) return false;
    (own->second.back().*list).push_back(file);
    return true;
  }

  std::mutex mutex_;
  std::map<ThreadNumber, std::vector<Level>> levels_;
};

class GeodatabaseRasters final : public RasterStore {
 public:
  explicit GeodatabaseRasters(WorkspaceObject& workspace)
      : workspace_(workspace), begun_(toSystemPath(workspace.store().path())) {}

  std::vector<std::wstring> names() override {
    ComPtr<IStringArray> names;
    check(workspace_.GetNames(kKind, nullptr, names.out()));
    std::vector<std::wstring> found;
    std::int32_t count = 0;
    check(names->get_Count(&count));
    for (std::int32_t index = 0; index < count; ++index) {
      BString name;
      check(names->get_Element(index, name.out()));
      found.emplace_back(name.view());
    }
    return found;
  }
  std::wstring pathOf(std::wstring_view name) override { return workspaceFile(&workspace_, fileOf(name)); }

  std::wstring begin(std::wstring_view name, const RasterFormat&) override {
    if (!name.empty()) refuseNameOfTable(name);
    const std::wstring path = place(newName());
    begun_.add(systemNameOf(path));
    files_.add(path);
    return path;
  }

  void save(const std::wstring& path) override {
    std::vector<std::wstring> files = filesOfRaster(path);
    // Whoever may work in the geodatabase may work with all that lies there.
    if (const auto rights = rightsOf(toSystemPath(place(L"geodatabase.gpkg"))))
      for (const std::wstring& file : files) takeRights(toSystemPath(file), *rights);
    files.push_back(workspace_.store().path());  // with their names
    saveRasterFiles(files);
  }

  // File first, then the row. The old file goes when the row counts for all.
  std::wstring keep(std::wstring_view name, const std::wstring& path) override {
    std::wstring old;
    inTransaction(&workspace_, [&] {  // another writer of the name comes before or after, not in between
      if (contains(name)) old = fileOf(name);
      putFile(name, path.substr(path.rfind(L'/') + 1));
    });
    if (!files_.add(path)) begun_.end(systemNameOf(path));
    if (!old.empty()) removeFile(old);
    return std::wstring(name);
  }
  void drop(const std::wstring& path) noexcept override {
    if (SUCCEEDED(answer([&] { removeFiles(path); }))) begun_.end(systemNameOf(path));
  }
  // What is undone later must find its file again.
  void release(const std::wstring& path) noexcept override {
    if (!files_.remove(path) && areRowsSaved()) drop(path);
  }
  void transactionBegan() override { files_.begin(); }
  void transactionEnded(bool kept) override {
    const auto ended = files_.end(kept);
    const bool mayGo = !kept || ended.unneeded.empty() || areRowsSaved();
    for (const std::wstring& path : ended.unneeded)
      if (mayGo) drop(path);
    for (const std::wstring& path : ended.kept) begun_.end(systemNameOf(path));
  }
  void remove(std::wstring_view name) override {
    std::wstring file;
    inTransaction(&workspace_, [&] {
      file = fileOf(name);
      check(workspace_.PutProperties(kKind, std::wstring(name).c_str(), nullptr, nullptr));
    });
    removeFile(file);
  }
  std::wstring rename(std::wstring_view name, std::wstring_view newName) override {
    VARIANT_BOOL taken = VARIANT_FALSE;
    check(workspace_.NameExists(qiroDTAny, std::wstring(newName).c_str(), &taken));
    if (taken && !equalNoCase(name, newName))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + std::wstring(newName) + L"' exists already."};
    inTransaction(&workspace_, [&] {  // a file with two names would go with the first that is deleted
      const std::wstring file = fileOf(name);
      check(workspace_.PutProperties(kKind, std::wstring(name).c_str(), nullptr, nullptr));
      putFile(newName, file);
    });
    return std::wstring(newName);
  }

  void endAbandoned(Tidying tidying) override {
    const auto folder = toSystemPath(workspace_.store().path());
    if (FolderReading::isGoingOn(folder)) return;
    // This process may die as well: the files go before their names are forgotten.
    BegunFiles::abandoned(folder, tidying, [&](const std::vector<std::string>& begun) {
      const std::set<std::wstring> needed = neededFiles();  // theirs may have died right behind its rows
      for (const std::string& file : begun)
        if (!needed.contains(fromUtf8(file))) removeFiles(place(fromUtf8(file)));
    });
  }

  // Rows of catalogs leave their files when they are deleted. Files that somebody wrote to within the hour
  // are let alone: their rows may be on their way.
  void compact() override {
    const std::set<std::wstring> needed = neededFiles();
    const auto recent = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
    std::vector<std::wstring> unneeded;
    for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(workspace_.store().path()))) {
      const std::wstring file = fromUtf8(entry.path().filename().string());
      if (isOwnName(file) && !needed.contains(file) && entry.last_write_time() < recent)
        unneeded.push_back(file);
    }
    for (const std::wstring& file : unneeded) removeFiles(place(file));
  }

 private:
  std::set<std::wstring> neededFiles() {
    std::set<std::wstring> needed = filesOfCatalogs(workspace_);
    for (const std::wstring& name : names()) needed.insert(fileOf(name));
    return needed;
  }
  static std::string systemNameOf(const std::wstring& path) {
    return toUtf8(std::wstring_view(path).substr(path.rfind(L'/') + 1));
  }

  void refuseNameOfTable(std::wstring_view name) {
    for (const store::DatasetInfo& table : workspace_.store().datasets()) {
      if (equalNoCase(table.name, name))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + std::wstring(name) + L"' exists and is no raster."};
    }
  }

  static std::int64_t microseconds() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
  }
  std::wstring place(const std::wstring& file) const { return workspace_.store().path() + L"/" + file; }

  static std::wstring newName() {
    static std::atomic<int> number = 0;
    return L"r" + std::to_wstring(microseconds()) + L"_" + std::to_wstring(GetCurrentProcessId()) + L"_" +
           std::to_wstring(++number) + L".tif";
  }

  // Other files may lie there too.
  static bool isOwnName(std::wstring_view file) {
    if (!file.starts_with(L'r') || !file.ends_with(L".tif")) return false;
    const std::wstring_view numbers = file.substr(1, file.size() - 5);
    return std::ranges::count(numbers, L'_') == 2 &&
           numbers.find_first_not_of(L"0123456789_") == std::wstring_view::npos;
  }

  bool contains(std::wstring_view name) {
    return std::ranges::any_of(names(), [&](const std::wstring& known) { return equalNoCase(known, name); });
  }
  std::wstring fileOf(std::wstring_view name) {
    ComPtr<IPropertySet> row;
    Variant file;
    const HRESULT found = workspace_.GetProperties(kKind, std::wstring(name).c_str(), row.out(), nullptr);
    if (found != STG_E_FILENOTFOUND) check(found);  // a raster whose row cannot be read is there all the same
    if (FAILED(found) || FAILED(row->GetProperty(kFile, file.out())))
      throw Failure{STG_E_FILENOTFOUND, L"There is no raster '" + std::wstring(name) + L"' in '" +
                                            workspace_.store().path() + L"'."};
    // Whoever wrote the row: rasters lie in the geodatabase's own folder.
    if (!isOwnName(file.text().view()))
      throw Failure{E_ACCESSDENIED, L"The raster '" + std::wstring(name) + L"' of '" +
                                        workspace_.store().path() + L"' is kept in '" + file.text().str() +
                                        L"', which is no file of it."};
    return file.text().str();
  }
  void putFile(std::wstring_view name, const std::wstring& file) {
    const auto row = create<IPropertySet>(CLSID_PropertySet);
    if (!row) throw E_FAIL;
    check(row->SetProperty(kFile, Variant(std::wstring_view(file))));
    check(workspace_.PutProperties(kKind, std::wstring(name).c_str(), nullptr, row.get()));
  }

  // A power cut takes back what the log has not on the disk, and old rows need their files then. Without a log it can
  // bring a journal back that was just deleted, and the old rows with it: the folder is saved first. Those that have to stay
  // are left to `compact`.
  bool areRowsSaved() const {
    const std::wstring log = place(L"geodatabase.gpkg-wal");
    return saveTogether({FileExists(log) ? log : workspace_.store().path()}).empty();
  }
  void removeFile(const std::wstring& file) { release(place(file)); }
  // Whatever a row from elsewhere says: nothing but rasters goes. Nor does anything while the folder is
  // copied, whose rows are older by then: that is left to `compact`.
  void removeFiles(const std::wstring& path) const {
    if (!isOwnName(path.substr(path.rfind(L'/') + 1)) || !FileExists(path)) return;
    if (FolderReading::isGoingOn(toSystemPath(workspace_.store().path()))) return;
    std::vector<std::wstring> files = filesOfRaster(path);
    std::ranges::reverse(files);  // as long as the raster itself is there, somebody can find the rest
    for (const std::wstring& file : files) DeleteFileW(file);
  }

  WorkspaceObject& workspace_;
  FilesOfTransactions files_;
  BegunFiles begun_;
};

}  // namespace

std::unique_ptr<RasterStore> geodatabaseRasters(WorkspaceObject& workspace) {
  return std::make_unique<GeodatabaseRasters>(workspace);
}

}  // namespace qiro
