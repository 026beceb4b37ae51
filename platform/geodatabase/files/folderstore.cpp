// Folders as workspaces: of shapefiles and dBASE tables, and of delimited text. A dataset is called by its
// file's name ("roads.shp"); the extension may be left out where it is clear.
#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <ranges>
#include <set>
#include <span>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/files/deadruns.h"
#include "platform/geodatabase/files/shapefileparts.h"
#include "platform/geodatabase/files/shapefiletable.h"
#include "platform/geodatabase/files/texttable.h"
#include "platform/geodatabase/workspace/folderfactory.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
#include "platform/os/settledfiles.h"
#include "platform/os/twins.h"
#include "platform/os/withoutwaiting.h"
#include "platform/text/filesystempath.h"
#include "platform/xml/document.h"

namespace qiro {
namespace {

using store::DatasetInfo;
using store::RandomFile;
using store::ShapefileTable;
using store::TableStore;

// What both kinds of folder share: turning a name into a dataset. A subclass says through
// findExactly, isListed and endings which files count, and find and datasetsNamed build on these.
// find completes a name that lacks its extension, datasetsNamed wants the whole file name.
class FolderStore : public store::WorkspaceStore {
 public:
  // The path is kept in its system form, so that file() need only append a slash and a name.
  FolderStore(const std::wstring& path, CLSID factory)
      : path_(fromUtf8(toSystemPath(path).string())), factory_(factory) {}
  std::wstring path() const override { return path_; }
  qiroWorkspaceType type() const override { return qiroFileSystemWorkspace; }
  CLSID factory() const override { return factory_; }
  bool canWrite() const override { return isWritableFolder(path_); }
  // Gives one dataset or none, and throws nothing for a missing one. A name with a slash would
  // lead out of the folder and finds nothing.
  std::vector<DatasetInfo> datasetsNamed(std::wstring_view name) override {
    if (name.find_first_of(L"/\\") != std::wstring_view::npos) return {};
    // Others may be replacing it: what is there now may be gone a moment later, and back after that.
    for (int tries = 0; tries < 3; ++tries) {
      // A name that is there as written is taken as it is. Only otherwise is one looked for that
      // differs in letter case: 'ROADS.SHP' becomes 'roads.shp'. entry gives an empty string for
      // nothing, and isFile refuses that.
      const std::wstring found = isFile(name) ? std::wstring(name) : entry(name);
      if (!isFile(found) || !isListed(found)) return {};
      // The file was there a moment ago. If findExactly misses it now, it went between the two
      // looks, and the next try starts again from the name.
      if (const auto known = findExactly(found)) return {*known};
    }
    return {};
  }

 protected:
  std::wstring file(std::wstring_view name) const { return path_ + L"/" + std::wstring(name); }
  std::filesystem::path folder() const { return toSystemPath(path_); }

  // The dataset with the name, with or without its extension: as it is written, else apart from letter case.
  DatasetInfo find(std::wstring_view name) {
    if (auto known = findExactly(name)) return *known;
    // The order of the endings decides: for shapefiles 'Roads' is looked for as 'Roads', then
    // 'Roads.shp', then 'Roads.dbf', each apart from letter case.
    for (const std::wstring& ending : endings())
      if (auto known = findExactly(entry(std::wstring(name) + ending))) return *known;
    // A folder that cannot be read would look like one without the dataset, so that reason goes
    // first. Without an error this returns, and refuseMissing throws in any case, which is why no
    // return follows.
    refuseUnreadable(whyUnreadable(folder()));
    refuseMissing(name);
  }
  [[noreturn]] void refuseMissing(std::wstring_view name) const {
    throw Failure{STG_E_FILENOTFOUND,
                  L"There is no dataset '" + std::wstring(name) + L"' in '" + path_ + L"'."};
  }
  // A slash in the new name would move the dataset into another folder, and an empty one would
  // leave only an ending.
  static void refuseElsewhere(std::wstring_view newName) {
    if (newName.empty() || newName.find_first_of(L"/\\") != std::wstring_view::npos)
      throw Failure{E_INVALIDARG, L"'" + std::wstring(newName) + L"' is no name for a dataset of a folder."};
  }
  // Without going through the folder.
  virtual std::optional<DatasetInfo> findExactly(std::wstring_view name) = 0;
  // Whether a file that is there is a dataset by itself, as `datasets` lists them.
  virtual bool isListed(std::wstring_view name) const = 0;
  // That a name may have left out; the first is empty.
  virtual std::span<const std::wstring> endings() const = 0;

  // False for folders and also when the question itself fails. The empty name is refused first,
  // since file() would make the folder's own path of it.
  bool isFile(std::wstring_view name) const {
    std::error_code ignored;
    return !name.empty() && std::filesystem::is_regular_file(toUtf8(file(name)), ignored);
  }

  FileNames fileNames() const {
    std::error_code error;
    FileNames names = fileNamesIn(toSystemPath(path_), error);
    refuseUnreadable(error);
    return names;
  }

 private:
  // Does nothing without an error, so callers pass on what they got without testing it.
  void refuseUnreadable(const std::error_code& error) const {
    if (error)
      throw Failure{E_ACCESSDENIED,
                    L"The folder '" + path_ + L"' cannot be read: " + fromUtf8(error.message())};
  }
  // What is called so apart from letter case; empty for nothing.
  std::wstring entry(std::wstring_view name) const { return fromUtf8(entryNoCase(folder(), toUtf8(name))); }

  std::wstring path_;
  CLSID factory_;
};

// Compares the files themselves and not their paths, so a link and its target are the same. A
// missing file gives an error, which counts as not the same.
bool isSameFile(const std::wstring& one, const std::wstring& other) {
  std::error_code ignored;
  return std::filesystem::equivalent(toSystemPath(one), toSystemPath(other), ignored);
}

// In UTF-8 and without the folder: '/data/roads.shp' gives 'roads.shp', and the base '/data/roads'
// gives 'roads'.
std::string fileNameOf(const std::wstring& path) {
  return std::filesystem::path(toUtf8(path)).filename().string();
}

// A shapefile whose files wait in a hidden folder. Who has it open goes on reading them there.
class AsideShapefile final : public store::AsideDataset {
 public:
  // files_ is declared first and so is made first: its place is known when the open table is told
  // where its files are now. The table keeps its dataset name, only the path changes. Without an
  // open table only the files matter.
  AsideShapefile(const std::filesystem::path& folder, AsideFiles::Names names, std::wstring base,
                 std::shared_ptr<ShapefileTable> open)
      : files_(folder, std::move(names)), base_(std::move(base)), open_(std::move(open)) {
    const std::wstring name = fromUtf8(fileNameOf(base_));
    if (open_) open_->renamed(fromUtf8(files_.place().string()) + L"/" + name, open_->info()->name);
  }
  // The files go first, then the open table learns that it has none any more.
  void drop() override {
    files_.drop();
    if (open_) open_->removed();
  }
  void bringBack() override {
    // The files may come back under a longer name. If the addition were '_1', the base
    // '/data/roads' would become '/data/roads_1' and the name 'roads.shp' would become
    // 'roads_1.shp'.
    const std::wstring addition = fromUtf8(files_.bringBack()), base = base_ + addition;
    if (!open_) return;
    // The rows lie in the '.dbf'. If that has not come back, the open table has nothing to go on
    // with and counts as removed.
    if (!store::isThere(store::partOf(base, L".dbf"))) return open_->removed();
    std::wstring name = open_->info()->name;
    // The addition goes before the last dot. Without a dot rfind gives npos, and min turns that
    // into the end of the name.
    open_->renamed(base, name.insert(std::min(name.rfind(L'.'), name.size()), addition));
  }
  AsideFiles& files() override { return files_; }

 private:
  AsideFiles files_;
  std::wstring base_;
  std::shared_ptr<ShapefileTable> open_;
};

// The same for files that no open table has to follow: text tables, and what lies where a new
// dataset is to come.
class AsideFile final : public store::AsideDataset {
 public:
  AsideFile(const std::filesystem::path& folder, AsideFiles::Names names)
      : files_(folder, std::move(names)) {}
  void drop() override { files_.drop(); }
  void bringBack() override { files_.bringBack(); }
  AsideFiles& files() override { return files_; }

 private:
  AsideFiles files_;
};

bool endsWith(std::wstring_view name, std::wstring_view ending) {
  // The name must be longer than the ending, so '.shp' alone does not end with '.shp'. Callers may
  // therefore cut the ending off and have something left.
  return name.size() > ending.size() && equalNoCase(name.substr(name.size() - ending.size()), ending);
}

// The raster whose attribute table this would be; empty for another name. Such a table is opened by its name,
// and no dataset of the folder.
std::wstring_view rasterOf(std::wstring_view name) {
  // The result is a view into name and must not outlive the string behind it.
  return endsWith(name, kAttributeTable) ? name.substr(0, name.size() - kAttributeTable.size())
                                         : std::wstring_view();
}

// Shapefiles and dBASE tables. The methods work on the base, the path without its table ending:
// '/data/roads' for 'roads.shp'. remove, setAside and rename take the same steps: wait for other
// runs, find the dataset, refuse the table of a shapefile, take the files alone, and only then
// touch them. Readers do not wait: they turn to the old files when another run has put them aside.
class ShapefileFolder final : public FolderStore {
 public:
  using FolderStore::FolderStore;
  store::NameRules nameRules() const override {
    store::NameRules rules;
    // Both limits hold at once, so a name with characters of more than one byte must have fewer
    // than ten of them.
    rules.fieldLength = rules.fieldBytes = 10;
    rules.reservedWords = false;
    rules.featureFields = {L"FID", L"Shape"};
    rules.rowFields = {L"OID"};
    return rules;
  }

  bool takes(const store::FieldInfo& field) const override { return store::DbfFile::takes(field); }

  // Documents lie beside the data, as other programs write them.
  std::wstring metadata(std::wstring_view name) override {
    // While another run has the dataset aside, a store made for that other folder answers in place
    // of this one.
    if (const auto before = beforeOthers(name)) return before->metadata(name);
    std::string bytes;
    const DatasetInfo dataset = find(name);
    const std::wstring data = file(dataset.name);
    // A document that cannot be read as the dataset's own gives an empty text, not a failure.
    return readOwnFile(data, documentOf(dataset), bytes) ? xmlText(withoutMark(bytes)) : std::wstring();
  }
  void putMetadata(std::wstring_view name, std::wstring_view xml) override {
    // Dead runs are ended before find looks, since ending them can change which files lie here.
    store::endDeadRuns(folder(), Tidying::ofAll);
    const DatasetInfo dataset = find(name);
    refusePart(dataset);
    const std::wstring document = documentOf(dataset);
    // Either branch is true for a failure. An empty text deletes the document, and if there is
    // none, that is a success. Other text is written as UTF-8.
    if (xml.empty() ? FileExists(document) && !DeleteFileW(document)
                    : !writeFileBeside(toSystemPath(file(dataset.name)), toSystemPath(document), toUtf8(xml)))
      throw Failure{lastErrorCode(), L"'" + document + L"' cannot be written: " + errorText(lastError())};
  }
  void keepNotes(std::wstring_view table, std::vector<store::Note>& notes) override {
    keepFirstDocument(table, notes);
  }

  std::vector<DatasetInfo> datasets() override {
    const FileNames names = SettledFiles(folder()).among(fileNames());
    // The comparison std::less<> lets contains take a string view below, without a new string for
    // each name.
    std::set<std::wstring, std::less<>> withShapes;  // the bases of shapefiles
    for (const std::wstring& name : *names)
      if (endsWith(name, L".shp")) withShapes.insert(name.substr(0, name.size() - 4));
    std::vector<DatasetInfo> found;
    for (const std::wstring& name : *names) {
      const bool shapes = endsWith(name, L".shp");
      if (!shapes && !endsWith(name, L".dbf")) continue;
      // An attribute table is left out only while its raster is there; without it, it is listed
      // like another table. The binary search needs the names in sorted order.
      if (const auto raster = rasterOf(name); !raster.empty() && std::ranges::binary_search(*names, raster))
        continue;
      // 'roads.dbf' beside 'roads.shp' is the shapefile's own table and is not listed a second
      // time. Both endings have four characters, hence the 4.
      if (!shapes && withShapes.contains(std::wstring_view(name).substr(0, name.size() - 4))) continue;
      found.push_back({name, shapes ? qiroDTFeatureClass : qiroDTTable, L""});
    }
    return found;
  }
  void describe(DatasetInfo& dataset) override {
    if (const auto before = beforeOthers(dataset.name)) return before->describe(dataset);
    dataset.shapeField = L"Shape";
    // If the file is missing here, another process may be replacing it. The shape type is then
    // read from the old file where that waits.
    const auto old = store::isThere(file(dataset.name)) ? nullptr : asideOfOthers(dataset.name);
    const std::wstring shapes = old ? old->file(dataset.name) : file(dataset.name);
    dataset.shapeType = store::shapeTypeOf(store::ShpFile::codeIn(shapes));
  }

  std::vector<DatasetInfo> datasetsNamed(std::wstring_view name) override {
    // The qualified call passes over this override, so the store of the other folder does not look
    // for files put aside once more.
    if (const auto before = beforeOthers(name)) return before->FolderStore::datasetsNamed(name);
    std::vector<DatasetInfo> found = FolderStore::datasetsNamed(name);
    if (!found.empty()) return found;
    if (const auto old = asideOfOthers(name)) found = old->FolderStore::datasetsNamed(name);
    // Nothing here and nothing aside can mean that the new files came between the two looks, so a
    // file that is there now is asked for again.
    return found.empty() && isFile(name) ? FolderStore::datasetsNamed(name) : found;  // it has just come
  }
  // While others put new files in the place of old ones, readers get the one or the other.
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override {
    if (const auto before = beforeOthers(name)) {
      const auto table = before->openOld(name);
      if (!table) refuseMissing(name);
      // The closure holds its own copies of the folder and the place, so it needs nothing of this
      // store when the table calls it. refuseWaiting does not return: it throws with the reason.
      table->letWait([folder = folder(), place = file(name)] { refuseWaiting(folder, place); });
      return table;
    }
    constexpr int kAttempts = 10;
    for (int attempt = 1;; ++attempt) {
      // Files can move between any two steps, so a failure is first checked against the old files
      // put aside. If these open, they are the answer. If they have gone meanwhile, the loop
      // starts again, up to ten times. If nothing is aside, the first failure gets one more
      // attempt and the second is passed on.
      try {
        return openNow(name);
      } catch (const Failure&) {
        const auto old = asideOfOthers(name);
        if (const auto table = old ? old->openOld(name) : nullptr) return table;
        if (attempt == kAttempts || (!old && attempt > 1)) throw;  // else it may be there by now
      }
    }
  }
  void testNewName(std::wstring_view name) override {
    const std::wstring place = base(name);
    if (equalNoCase(name, L".shp") || equalNoCase(name, L".dbf"))
      throw Failure{E_INVALIDARG, L"'" + std::wstring(name) + L"' is an ending without a name before it."};
    // The longest file name of a shapefile is the one with '.shp.xml', eight bytes. With a
    // NAME_MAX of 255 that leaves 247 bytes for the name, counted in UTF-8, where 'ä' takes two.
    constexpr std::size_t longest = NAME_MAX - std::string_view(".shp.xml").size();
    if (toUtf8(FileSystemPath(place).GetFile().view()).size() > longest)
      throw Failure{E_INVALIDARG, L"The file name '" + std::wstring(name) + L"' is too long. Shorten it."};
    if (endsWith(name, L".dbf")) refusePart({std::wstring(name), qiroDTTable, L""});
    // A new 'roads.shp' would need 'roads.dbf' for its rows, and a table of its own lies there.
    // Where 'roads.shp' exists too, the '.dbf' belongs to it, and this test lets the name pass.
    if (endsWith(name, L".shp") && !hasShapes(name) && store::isThere(store::partOf(place, L".dbf")))
      throw Failure{E_INVALIDARG, L"There is a table '" + place + L".dbf' already. Choose another name."};
  }
  void createTable(const store::TableInfo& info) override {
    const std::wstring place = base(info.name);
    // The ending that does not fit the kind: a shape below zero means a table without shapes,
    // which must not be called '.shp'.
    const wchar_t* const other = info.shape < 0 ? L".shp" : L".dbf";
    if (endsWith(info.name, other))
      throw Failure{E_INVALIDARG,
                    L"'" + info.name + L"' cannot be made: only what has shapes ends in '.shp'."};
    // The waiting comes before refuseTaken, because other runs can still give old files their
    // names back, and the place would be taken after all.
    waitForOthers(place);
    refuseTaken(place);
    // Files that a vanished dataset has left, a stray '.prj' for instance, would otherwise count
    // as part of the new one. They are put aside while it is made, come back if that fails, and
    // are dropped once it is there.
    AsideFiles::Names names = namesForNew(place, info.shape >= 0);
    if (names.old.empty()) return ShapefileTable::create(place, info);
    AsideFiles left(folder(), std::move(names));
    try {
      ShapefileTable::create(place, info);
    } catch (...) {
      left.bringBack();
      throw;
    }
    left.drop();
  }

  void remove(std::wstring_view name, qiroDatasetType) override {
    waitForOthers(base(name));
    const DatasetInfo dataset = find(name);
    refusePart(dataset);
    const std::wstring place = base(dataset.name);
    // Found out before the files go, since baseOfData looks at them. Where the dataset is a link,
    // only the link is removed: the rows stay where they are, and so the open table is not told
    // that it is gone.
    const bool isOwn = baseOfData(place) == place;
    const Alone alone(*this, place);
    // Only the names in old go. What namesOf puts under shared is read by others too and stays.
    AsideFiles::remove(folder(), namesOf(place).old);
    if (alone.table() && isOwn) alone.table()->removed();
  }

  std::unique_ptr<store::AsideDataset> setAside(std::wstring_view name) override {
    waitForOthers(base(name));
    const DatasetInfo dataset = find(name);
    refusePart(dataset);
    const std::wstring place = base(dataset.name);
    const bool isOwn = baseOfData(place) == place;
    const Alone alone(*this, place);
    // Asked again with the name that was found, which can be written otherwise than the one given,
    // and after Alone, which may have waited.
    waitForOthers(place);
    auto aside =
        std::make_unique<AsideShapefile>(folder(), namesOf(place), place, isOwn ? alone.table() : nullptr);
    // The open table now belongs to the files put aside. Without this, openTable would go on
    // finding it under the old place. The rows of a link are kept under another key, and their
    // table stays known.
    const std::lock_guard lock(mutex_);
    open_.erase(place);
    return aside;
  }
  std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view name) override {
    // Whatever does not end in '.dbf' is taken for a shapefile here, also a name without any
    // ending.
    return std::make_unique<AsideFile>(folder(), namesForNew(base(name), !endsWith(name, L".dbf")));
  }

  void lock(std::wstring_view name, bool exclusive) override {
    if (name.empty()) return;  // the folder: its datasets are locked one by one
    // The mutex guards only the look into open_. It is given up before lockSchema, so that this
    // does not hold up others who open tables. The shared pointer keeps the table alive meanwhile.
    // A dataset that nobody has open here has nothing to lock.
    std::unique_lock known(mutex_);
    const auto table = openedTable(base(name));
    known.unlock();
    if (table) table->lockSchema(exclusive);
  }

  void rename(std::wstring_view name, qiroDatasetType, std::wstring_view newName) override {
    waitForOthers(base(name));
    const DatasetInfo dataset = find(name);
    refusePart(dataset);
    // The new name may come with or without its ending: 'streets' and 'streets.shp' give the same
    // base. If only the ending differs from the old name, nothing is done.
    const std::wstring from = base(dataset.name), to = base(newName);
    if (from == to) return;
    refuseElsewhere(newName);
    refuseTaken(to, from);
    // Must be known before the files move, since it is read from what lies at the old place.
    const std::wstring data = baseOfData(from);
    const Alone alone(*this, from);
    if (!store::isThere(store::partOf(from, L".dbf")))
      throw Failure{STG_E_FILENOTFOUND, L"'" + from + L"' cannot be renamed: its '.dbf' is missing."};
    renameFiles(from, to);
    const std::wstring_view extension = dataset.type == qiroDTFeatureClass ? L".shp" : L".dbf";
    // If the rows lay at the old place, they have moved and the table goes along. If the dataset
    // is a link, only the link has moved: the table keeps the path of its rows and gets just the
    // new name.
    if (alone.table())
      alone.table()->renamed(data == from ? to : data,
                             std::wstring(FileSystemPath(to).GetFile().view()) + std::wstring(extension));
    const std::lock_guard lock(mutex_);
    // The entry moves to the new key with its table and those replaced before it.
    // insert_or_assign, because an earlier dataset may have left an entry under that key, which a
    // plain insert would keep. There is no entry under the old key for a link.
    if (auto open = open_.extract(from)) {
      open.key() = to;
      open_.insert_or_assign(to, open.mapped());
    }
  }

 private:
  // The folder where a dataset lies, or has lain, as long as a run of another machine has not decided about it; null
  // where none has begun.
  std::unique_ptr<ShapefileFolder> beforeOthers(std::wstring_view name) const {
    const SettledFiles files(folder());
    // The '.dbf' stands for the whole dataset, here as in asideOfOthers, waitForOthers and
    // renameFiles: 'roads', 'roads.shp' and 'roads.dbf' all ask about 'roads.dbf'.
    const std::string table = fileNameOf(base(name) + L".dbf");
    return files.isAside(table)
               ? std::make_unique<ShapefileFolder>(fromUtf8(files.folderOf(table).string()), factory())
               : nullptr;
  }
  // Who changes it brings it back when the run is dead. But he has it open where it was aside.
  [[noreturn]] static void refuseWaiting(const std::filesystem::path& folder, const std::wstring& place) {
    // First what is dead is ended, then it is asked whether the files are still aside, so the
    // message tells the state after that. It is a failure even if they are back, for the table was
    // opened at the other place.
    store::endDeadRuns(folder, Tidying::ofAll);
    const bool isBack = !SettledFiles(folder).isAside(fileNameOf(withoutTableEnding(place) + L".dbf"));
    throw Failure{E_ACCESSDENIED,
                  L"'" + place +
                      (isBack ? L"' has just come back from a run that had ended. Open it again."
                              : L"' is just being replaced by another program.")};
  }
  // The folder where the old files wait that another process is replacing; null for none.
  std::unique_ptr<ShapefileFolder> asideOfOthers(std::wstring_view name) const {
    const auto place = AsideFiles::placeOfOthers(folder(), fileNameOf(base(name) + L".dbf"));
    return place.empty() ? nullptr : std::make_unique<ShapefileFolder>(fromUtf8(place.string()), factory());
  }
  // Null when they have gone meanwhile.
  std::shared_ptr<ShapefileTable> openOld(std::wstring_view name) {
    try {
      const DatasetInfo dataset = find(name);
      // For reading only, and not entered in open_: neither openNow nor Alone will come upon this
      // table.
      return std::make_shared<ShapefileTable>(base(dataset.name), dataset.name, RandomFile::Mode::read);
    } catch (const Failure&) {
      return nullptr;
    }
  }

  std::shared_ptr<TableStore> openNow(std::wstring_view name) {
    const DatasetInfo dataset = find(name);
    // The table of a shapefile is opened for reading and by itself, so it never stands in open_
    // for the shapefile, which has the same base.
    if (isPart(dataset))
      return std::make_shared<ShapefileTable>(base(dataset.name), dataset.name, RandomFile::Mode::read);
    // The key is where the rows lie, so a link and its target share one table. The mutex is held
    // until the table is entered, so two threads that open the same dataset through this store get
    // the same one.
    const std::wstring place = baseOfData(base(dataset.name));
    const std::lock_guard lock(mutex_);
    auto& [known, replaced] = open_[place];
    if (const auto table = known.lock()) {
      // A known table serves only while its files are still the ones at this place. If others have
      // put new ones there, it is kept under replaced and a new table is made.
      if (table->isInPlace()) return table;
      replaced.push_back(table);
    }
    std::erase_if(replaced, [](const auto& table) { return table.expired(); });
    auto table = std::make_shared<ShapefileTable>(place, dataset.name, RandomFile::Mode::write);
    // The new table gets those before it that somebody still holds; the expired ones were taken
    // out just above.
    table->follow(replaced);
    // Only a weak pointer is kept, so the table lives as long as its users and not as long as the
    // folder.
    known = table;
    return table;
  }

  // No other program has the files open, nor can it open them meanwhile.
  class Alone {
   public:
    // Takes the files through the table that is open here, or else through a lock on the '.dbf'.
    // If there is neither table nor '.dbf', there is nothing to take and the loop ends at once.
    // The mutex is held throughout, so nobody opens a table through this store meanwhile, and the
    // caller must not hold it already.
    Alone(ShapefileFolder& folder, const std::wstring& base) {
      const std::lock_guard lock(folder.mutex_);
      table_ = folder.openedTable(base);
      const std::wstring rows = store::partOf(base, L".dbf");
      if (!table_ && FileExists(rows)) lock_.emplace(rows);
      // Others may only have looked at it.
      constexpr auto kPatience = std::chrono::seconds(2);
      const auto end = std::chrono::steady_clock::now() + kPatience;
      // The files are tried for at least once before time counts, then every 20 milliseconds for
      // about two seconds. With WithoutWaiting on, the first refusal is final.
      while (table_ ? !table_->takeAlone() : lock_ && !lock_->takeAlone()) {
        if (WithoutWaiting::isOn() || std::chrono::steady_clock::now() > end)
          throw Failure{E_ACCESSDENIED, L"'" + base + L"' is open in another program."};
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
    }
    // Gives the files free for others again. An exception must not leave a destructor, as it would
    // end the program, so it stops here.
    ~Alone() {
      try {
        if (table_) table_->share();
      } catch (...) {  // somebody has deleted the files: nobody else can open them either
      }
    }
    Alone(const Alone&) = delete;
    Alone& operator=(const Alone&) = delete;
    const std::shared_ptr<ShapefileTable>& table() const { return table_; }

   private:
    std::shared_ptr<ShapefileTable> table_;
    std::optional<store::TableLock> lock_;
  };

  std::shared_ptr<ShapefileTable> openedTable(const std::wstring& base) const {  // with the mutex held
    // Asked with the place of the rows, as openNow enters it. An entry can outlast its table, and
    // lock() then gives null.
    const auto open = open_.find(baseOfData(base));
    return open == open_.end() ? nullptr : open->second.table.lock();
  }

  std::optional<DatasetInfo> findExactly(std::wstring_view name) override {
    const auto dataset = [&](std::wstring_view ending) -> std::optional<DatasetInfo> {
      const std::wstring found = std::wstring(name) + std::wstring(ending);
      const bool shapes = endsWith(found, L".shp");
      if ((!shapes && !endsWith(found, L".dbf")) || !store::isThere(file(found))) return {};
      // The table of a shapefile is one for those who ask for it by its whole name.
      if (!shapes && !ending.empty() && hasShapes(found)) return {};
      return DatasetInfo{found, shapes ? qiroDTFeatureClass : qiroDTTable, L""};
    };
    if (name.empty()) return {};
    // For 'roads' the empty ending fails, as the name has no table ending, then 'roads.shp' is
    // tried, and 'roads.dbf' only counts if there are no shapes. 'roads.dbf' in full succeeds with
    // the empty ending, even beside a 'roads.shp'.
    for (const std::wstring& ending : endings())
      if (auto found = dataset(ending)) return found;
    return {};
  }
  // The endings of all files that belong to a shapefile.
  static std::vector<const wchar_t*> parts() {
    const auto beside = formatOf(L"roads.shp").beside;
    std::vector<const wchar_t*> all(beside.begin(), beside.end());
    // The format names what lies beside a '.shp', and that ending itself is put in front.
    all.insert(all.begin(), L".shp");
    return all;
  }
  // What others read too stays, and the new place gets its own.
  void renameFiles(const std::wstring& from, const std::wstring& to) const {
    const std::filesystem::path target(toUtf8(to + L".shp")),
        shapes = toSystemPath(store::partOf(from, L".shp"));
    refuseOtherHeader(target, shapes);
    // All parts are first gathered under their new names in a draft folder. The old names are
    // given up only in keepInsteadOf, after the rest has succeeded, so a failure before that
    // leaves the dataset under its old name.
    DraftFiles renamed(folder());
    for (const wchar_t* ending : parts()) {
      const std::wstring part = store::partOf(from, ending);
      if (store::isThere(part)) putTwice(toSystemPath(part), renamed.place() / fileNameOf(to + ending));
    }
    std::vector<std::string> old = namesOf(from).old;
    // What lies unused at the new place goes too. If only letter case changes, 'roads' to 'Roads',
    // the files found there could be the dataset's own, which old already names.
    if (!equalNoCase(from, to))
      std::ranges::move(namesForNew(to, store::isThere(fromUtf8(shapes.string()))).old,
                        std::back_inserter(old));
    shareSystemFile(target, renamed.place() / target.filename(), old);
    renamed.keepInsteadOf(old, fileNameOf(to + L".dbf"));
  }
  // What a dataset is made of, and what may come in its place. A system that a raster needs too stays.
  AsideFiles::Names namesOf(const std::wstring& base) const {
    AsideFiles::Names names;
    const std::filesystem::path dataset = folder() / fileNameOf(base + L".shp");
    for (const wchar_t* ending : parts()) {
      const std::wstring part = store::partOf(base, ending);
      const std::string name = fileNameOf(part);
      // mayCome gets every ending, whether the file exists or not, while old and shared divide up
      // only those that are there. If 'roads.tif' also reads 'roads.prj', that goes to shared and
      // the rest to old.
      names.mayCome.push_back(fileNameOf(base + ending));
      if (store::isThere(part))
        (isReadByOthers(dataset, folder() / name) ? names.shared : names.old).push_back(name);
    }
    return names;
  }
  // What a dataset that is gone has left goes as if the old one lay there.
  AsideFiles::Names namesForNew(const std::wstring& base, bool withShapes) const {
    AsideFiles::Names names = namesOf(base);
    // namesOf would count every part that is there as old. For a new dataset only what
    // leftToNobody picks among the possible names may go.
    names.old = leftToNobody(folder() / fileNameOf(base + (withShapes ? L".shp" : L".dbf")), names.mayCome);
    return names;
  }
  bool isListed(std::wstring_view name) const override {
    // Has to make the same choice for one name as datasets makes for the whole folder, or
    // datasetsNamed would give what the list does not show.
    return endsWith(name, L".shp") ||
           (endsWith(name, L".dbf") && !hasShapes(name) && !isFile(rasterOf(name)));
  }
  std::span<const std::wstring> endings() const override {
    // The empty ending comes first, so a name given in full wins. '.shp' comes before '.dbf', so
    // 'roads' means the shapefile and not its table.
    static const std::wstring all[] = {L"", L".shp", L".dbf"};
    return all;
  }
  std::wstring documentOf(const DatasetInfo& dataset) const {
    // Feature classes and tables have documents of their own: 'roads.shp.xml' and 'roads.dbf.xml'.
    return store::partOf(base(dataset.name), dataset.type == qiroDTFeatureClass ? L".shp.xml" : L".dbf.xml");
  }
  static std::string_view withoutMark(std::string_view text) {
    // The byte order mark of UTF-8, three bytes that are no part of the XML. Text without it comes
    // back whole.
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    return text.substr(text.starts_with(mark) ? mark.size() : 0);
  }
  std::wstring base(std::wstring_view name) const { return withoutTableEnding(file(name)); }
  // Where the rows lie. A dataset may be a link, which stays one when they change.
  static std::wstring baseOfData(const std::wstring& base) {
    const std::wstring shapes = store::partOf(base, L".shp");
    // The '.shp' speaks for the dataset if there is one, otherwise the '.dbf' does.
    const std::wstring named = store::isThere(shapes) ? shapes : store::partOf(base, L".dbf");
    const std::wstring data = isLink(named) ? placeOfData(named) : named;
    const std::wstring itsBase = withoutTableEnding(data);
    // If '/data/roads.shp' links to '/store/streets.shp', the result is '/store/streets'. If the
    // target has no table ending, the names of its other parts cannot be formed from it, and the
    // base stays as it is.
    return data == named || itsBase == data ? base : itsBase;
  }
  bool hasShapes(std::wstring_view name) const { return store::isThere(store::partOf(base(name), L".shp")); }
  // Whether a dataset is the table of a shapefile: it can be read alone, and nothing else.
  bool isPart(const DatasetInfo& dataset) const {
    return dataset.type == qiroDTTable && hasShapes(dataset.name);
  }
  void refusePart(const DatasetInfo& dataset) const {
    if (isPart(dataset))
      throw Failure{E_ACCESSDENIED,
                    L"'" + file(dataset.name) + L"' belongs to a shapefile: it stays with the shapes."};
  }
  // Another process may give the old files their names back, in place of whatever is there.
  void waitForOthers(const std::wstring& place) const {
    // Dead runs are ended first, so that nobody waits for a process that will not come back.
    store::endDeadRuns(folder(), Tidying::ofAll);
    AsideFiles::waitForOthers(folder(), fileNameOf(place + L".dbf"));
  }
  // `own`: where letter case tells no files apart, a dataset that gets other letters finds itself there.
  static void refuseTaken(const std::wstring& place, const std::wstring& own = L"") {
    // Either ending blocks the place, since a shapefile and a table of the same base would share
    // the '.dbf'.
    for (const wchar_t* ending : {L".shp", L".dbf"}) {
      if (FileExists(place + ending) && !isSameFile(place + ending, own + ending))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + place + ending + L"' exists already."};
    }
  }

  // Guards open_. It is not recursive, so openedTable expects it held and does not take it.
  std::mutex mutex_;
  struct Opened {
    std::weak_ptr<ShapefileTable> table;
    std::vector<std::weak_ptr<ShapefileTable>> replaced;  // by others, who have put new files there
  };
  std::map<std::wstring, Opened> open_;  // by where their rows lie
};

// Tables of delimited text. Their rows are only read, so no open tables are tracked here and
// nothing is locked: the methods that change something work on whole files.
class TextFolder final : public FolderStore {
 public:
  using FolderStore::FolderStore;
  // False whatever the folder's rights are, though whole files can still be removed, put aside and
  // renamed.
  bool canWrite() const override { return false; }
  std::vector<DatasetInfo> datasets() override {
    std::vector<DatasetInfo> found;
    const FileNames names = fileNames();
    for (const std::wstring& name : *names)
      if (isText(name)) found.push_back({name, qiroDTTable, L""});
    return found;
  }
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override {
    const DatasetInfo dataset = find(name);
    // Each call makes a table of its own; unlike with shapefiles, none is shared.
    return std::make_shared<store::TextTable>(file(dataset.name), dataset.name);
  }
  void remove(std::wstring_view name, qiroDatasetType) override {
    AsideFiles::remove(folder(), filesOf(find(name).name).old);
  }
  std::unique_ptr<store::AsideDataset> setAside(std::wstring_view name) override {
    const std::vector<std::string> files = filesOf(find(name).name).old;
    // The same names serve twice: as the files to put aside and as those that may come in their
    // place.
    return std::make_unique<AsideFile>(folder(), AsideFiles::Names{files, files});
  }
  void rename(std::wstring_view name, qiroDatasetType, std::wstring_view newName) override {
    const FileSystemPath old(find(name).name);
    // Gathered before the table moves, as the parts are found by its old name.
    const AsideFiles::Names files = filesOf(old.str());
    refuseElsewhere(newName);
    std::wstring renamed(newName);
    // 'cities.csv' renamed to 'towns' becomes 'towns.csv'. A new name that already is one of a
    // text table stays as it is, even with another ending.
    if (!isText(renamed)) renamed += old.GetExtension().str();
    // The table goes first, and if it cannot, nothing has changed. Failures with the parts after
    // it are ignored: the renaming stands without them.
    if (!MoveFileW(file(old.view()), file(renamed)))
      throw Failure{lastErrorCode(), L"'" + old.str() + L"' cannot be renamed to '" + renamed + L"'."};
    const std::filesystem::path table = toSystemPath(file(renamed));
    std::error_code ignored;
    const auto bring = [&](const std::string& part, auto move) {
      // A part keeps its own ending and takes the table's new name: 'cities.prj' goes to
      // 'towns.prj'. Where canComeBeside says no, it stays under its old name.
      const auto place =
          std::filesystem::path(table).replace_extension(std::filesystem::path(part).extension());
      if (canComeBeside(table, place)) move(folder() / part, place);
    };
    // The first of old is the table itself, which has moved already.
    for (const std::string& part : files.old | std::views::drop(1))
      bring(part, [&](const auto& from, const auto& to) { std::filesystem::rename(from, to, ignored); });
    // Copied and not moved, since another dataset still reads it. copy_file leaves a file that is
    // already there untouched.
    for (const std::string& part : files.shared)
      bring(part, [&](const auto& from, const auto& to) { std::filesystem::copy_file(from, to, ignored); });
  }

 private:
  static bool isText(std::wstring_view name) { return formatOf(name).kind == DataFormatKind::textTable; }
  // The table first. What describes another one too stays with that, and a renamed table gets its own.
  AsideFiles::Names filesOf(const std::wstring& name) const {
    const std::filesystem::path table = folder() / fileNameOf(file(name));
    // rename relies on the table being first and skips it.
    AsideFiles::Names files{.old = {table.filename()}};
    for (const wchar_t* const ending : formatOf(name).beside) {
      const auto named = std::filesystem::path(table).replace_extension(toUtf8(ending));
      const std::filesystem::path part = toSystemPath(fromUtf8(named.string()));  // in any letters
      if (!store::isThere(fromUtf8(part.string()))) continue;
      // A part that nobody else reads goes with the table. One that others read is shared if it is
      // also this table's own and read with it. Any other is in neither list and stays where it
      // is.
      if (!isReadByOthers(table, part))
        files.old.push_back(part.filename());
      else if (isOwnFile(fromUtf8(table.string()), fromUtf8(part.string())) && isReadWith(table, part))
        files.shared.push_back(part.filename());
    }
    return files;
  }
  std::optional<DatasetInfo> findExactly(std::wstring_view name) override {
    // Adds no ending itself, unlike with shapefiles: 'cities' is completed by find, which goes
    // through endings.
    if (!isText(name) || !store::isThere(file(name))) return {};
    return DatasetInfo{std::wstring(name), qiroDTTable, L""};
  }
  bool isListed(std::wstring_view name) const override { return isText(name); }
  std::span<const std::wstring> endings() const override {
    // If 'cities.csv' and 'cities.txt' are both there, 'cities' means the first.
    static const std::wstring all[] = {L"", L".csv", L".tab", L".txt"};
    return all;
  }
};

// An array with a name, because a string literal cannot be an argument of the FolderFactory
// template.
constexpr wchar_t kShapefiles[] = L"qiroDataSourcesFile.ShapefileWorkspaceFactory";
constexpr wchar_t kTexts[] = L"qiroDataSourcesFile.TextFileWorkspaceFactory";

using ShapefileFactory = FolderFactory<ShapefileFolder, CLSID_ShapefileWorkspaceFactory, kShapefiles>;
using TextFactory = FolderFactory<TextFolder, CLSID_TextFileWorkspaceFactory, kTexts>;
// Setting up this constant is what registers the factory, so it happens without a call from
// elsewhere.
const ClassRegistration shapefiles = registerClass<ShapefileFactory>(
    CLSID_ShapefileWorkspaceFactory, kShapefiles, {CATID_FileWorkspaceFactories});
const ClassRegistration texts =
    registerClass<TextFactory>(CLSID_TextFileWorkspaceFactory, kTexts, {CATID_FileWorkspaceFactories});

}  // namespace
}  // namespace qiro
