/*
 * Gives a workspace its rasters. `partOf` looks at the workspace's store, picks the matching
 * `RasterStore` and wraps it in a `RasterPart`, which lists, opens, creates and removes rasters by
 * passing their names to that store or to the dataset and catalog functions. The part shares the
 * workspace's reference count, so it must not outlive the workspace. A plain folder becomes a
 * workspace through `RasterFolderStore` and its factory, and gets its rasters from the same part.
 * The static registrations at the end make all this known when the program loads.
 */
#include "platform/raster/rasterpart.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/store/rastertables.h"
#include "platform/geodatabase/workspace/folderfactory.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/datasetobject.h"
#include "platform/raster/rasterfile.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

// What a caller of a creation names one by one.
raster::Layout layoutFor(IPoint* origin, bool originIsUpper, std::int32_t columns, std::int32_t rows,
                         double cellX, double cellY, std::int32_t bands, rstPixelType type,
                         ISpatialReference* reference) {
  // The cell sizes are tested as `!(cellX > 0)` because that also refuses NaN, which `cellX <= 0`
  // would let through.
  if (columns < 1 || rows < 1 || bands < 1 || !(cellX > 0) || !(cellY > 0))
    throw Failure{E_INVALIDARG, L"A raster needs columns, rows, bands and cells of some size."};
  // Without an origin the corner lies at 0, 0.
  double x = 0, y = 0;
  if (origin) check(origin->QueryCoords(&x, &y));
  raster::Layout layout;
  // The grid starts at its upper left corner, so a lower origin is raised by the height of all
  // rows: y = 100 with 20 rows of height 5 gives 200, while an upper origin stays at 100.
  layout.grid = {x, originIsUpper ? y : y + rows * cellY, cellX, cellY, columns, rows};
  layout.system = coordinateSystemOf(reference);
  layout.type = type;
  layout.bands = bands;
  return layout;
}

// The interfaces lie in one object, whose identity and life are the workspace's.
class RasterPart final : public WorkspacePart,
                         public IRasterStoreHolder,
                         public IRasterFileWorkspace,
                         public IRasterStorageDefWorkspace,
                         public IRasterWorkspaceEx {
 public:
  // The constructor turns this into two flags. `files` also stands for the workspace in memory;
  // `database` and `server` are treated alike in this class and differ in the store they come
  // with.
  enum class Kind : std::uint8_t { files, database, server };
  RasterPart(WorkspaceObject& workspace, std::unique_ptr<RasterStore> store, Kind kind)
      : workspace_(workspace),
        store_(std::move(store)),
        isFolder_(kind == Kind::files),
        hasCatalogs_(kind != Kind::files) {}

  // References are counted on the workspace, since a unique_ptr owns the part and nothing counts
  // the part itself.
  HRESULT QueryInterface(REFIID id, void** out) override { return workspace_.QueryInterface(id, out); }
  ULONG AddRef() override { return workspace_.AddRef(); }
  ULONG Release() override { return workspace_.Release(); }

  // Answers an uncounted pointer, or null for an interface that this kind does not offer. Each
  // base has its own IUnknown and the type is lost in `void*`, so every cast must name exactly the
  // interface that was asked for.
  void* ask(REFIID id) override {
    if (id == IRasterStoreHolder::iid) return static_cast<IRasterStoreHolder*>(this);
    if (id == IRasterStorageDefWorkspace::iid) return static_cast<IRasterStorageDefWorkspace*>(this);
    if (id == IRasterFileWorkspace::iid && isFolder_) return static_cast<IRasterFileWorkspace*>(this);
    if (id == IRasterWorkspaceEx::iid && !isFolder_) return static_cast<IRasterWorkspaceEx*>(this);
    return nullptr;
  }
  RasterStore& rasters() override { return *store_; }

  void list(std::vector<store::DatasetInfo>& datasets) override { add(store_->names(), datasets); }
  // Adds candidates for one name and then narrows the list. `namesLike` may answer more than was
  // asked for, by default all names, so `onlyNamed` has to run afterwards; it also filters what
  // was in the list before.
  void listNamed(std::wstring_view name, std::vector<store::DatasetInfo>& datasets) override {
    if (store_->hasDrafts())
      return markCatalogs(workspace_, datasets);  // it knows its tables, also by short names
    add(store_->namesLike(name), datasets);
    datasets = store::onlyNamed(std::move(datasets), name);
  }
  // A type that is neither band nor catalog is opened as a raster dataset.
  ComPtr<IDataset> open(const store::DatasetInfo& dataset) override {
    if (dataset.type == qiroDTRasterBand) return query<IDataset>(openBand(dataset.name));
    return dataset.type == qiroDTRasterCatalog ? query<IDataset>(openCatalog(workspace_, dataset.name))
                                               : query<IDataset>(openRaster(&workspace_, dataset.name));
  }
  // Makes the dataset object directly instead of going through `openRaster`. The path is looked up
  // just so that a missing raster fails here; its value is not used. Stores with drafts have their
  // rasters in tables, so they take the usual way.
  ComPtr<IDataset> openUnseen(const store::DatasetInfo& dataset) override {
    if (store_->hasDrafts()) return open(dataset);
    store_->pathOf(dataset.name);  // throws when missing
    return make<RasterDatasetObject>(ComPtr<IWorkspace>(&workspace_), dataset.name, true);
  }
  // No file name is used twice.
  std::string stateOf(std::wstring_view name) override {
    const KeptError quiet;
    std::wstring file;
    answer([&] { file = store_->pathOf(name); });
    // What follows the last slash: "data/a1.tif" gives "a1.tif". Without a slash `rfind` answers
    // npos, and npos + 1 wraps to 0, so the whole text is kept; a raster that was not found thus
    // gives an empty state.
    return toUtf8(file.substr(file.rfind(L'/') + 1));
  }
  std::wstring flaw() override {
    // The cast is made on a pointer so that a store without raster tables gives null, and with it
    // an empty text, instead of an exception.
    auto* const tables = dynamic_cast<store::RasterTables*>(&workspace_.store());
    return tables ? tables->flawForRasters() : std::wstring();
  }
  void compact() override { store_->compact(); }
  void endAbandoned(Tidying tidying) override { store_->endAbandoned(tidying); }
  std::unique_ptr<TablePart> partOf(TableObject& table) override {
    return hasCatalogs_ ? partOfRasterField(table) : nullptr;
  }
  bool takesRasterCatalogs() const override { return hasCatalogs_; }
  // A failed search and a negative row id both come back as no value, so a caller cannot tell them
  // apart.
  std::optional<std::int64_t> catalogItem(std::wstring_view name) override {
    const KeptError quiet;
    std::optional<std::int64_t> row;
    answer([&] {
      if (const auto item = catalogItemNamed(&workspace_, name); item && item->rowId >= 0) row = item->rowId;
    });
    return row;
  }
  // Finds out by really opening the band, which costs as much as `openBand`. Any failure means no,
  // with one exception below.
  bool hasBand(std::wstring_view name) override {
    const KeptError quiet;
    const HRESULT found = answer([&] { openBand(name); });
    // A name that fits several bands is neither yes nor no, so this error goes on to the caller
    // together with its text.
    if (found == kSeveralBands) throw Failure{found, takeErrorText().str()};
    return SUCCEEDED(found);
  }
  void remove(const store::DatasetInfo& dataset) override { store_->remove(dataset.name); }
  std::unique_ptr<store::AsideDataset> setAside(const store::DatasetInfo& dataset) override {
    return store_->setAside(dataset.name);
  }
  std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view name) override {
    return store_->awaitNew(name);
  }
  std::vector<std::wstring> filesOf(std::wstring_view table) override {
    std::vector<std::wstring> files;
    const KeptError quiet;  // a table that cannot be read can be deleted all the same
    if (hasCatalogs_) answer([&] { files = filesOfRows(workspace_, table); });
    return files;
  }
  // The files still in use are gathered anew at the time of this call, so a file that `filesOf`
  // listed stays if a catalog still names it.
  void removeFiles(const std::vector<std::wstring>& files) override {
    const std::set<std::wstring> needed = filesOfCatalogs(workspace_);
    for (const std::wstring& file : files) {
      // `release` and not `drop`, as these files may have been in use until now.
      if (!needed.contains(file)) store_->release(workspaceFile(&workspace_, file));
    }
  }
  void transactionBegan() override { store_->transactionBegan(); }
  void transactionEnded(bool kept) override { store_->transactionEnded(kept); }

  // The pattern of the methods below: refuse null pointers, clear the output, then work inside
  // `answer`, which turns what is thrown into an HRESULT. A failed call therefore leaves null in
  // the output and no exception crosses the interface.
  HRESULT OpenRasterDataset(const wchar_t* name, IRasterDataset** dataset) override {
    if (!name || !dataset) return E_POINTER;
    *dataset = nullptr;
    return answer([&] { return openRaster(&workspace_, name).copyTo(dataset); });
  }

  // IRasterFileWorkspace
  HRESULT CreateRasterDataset(const wchar_t* name, const wchar_t* format, IPoint* origin,
                              std::int32_t columns, std::int32_t rows, double cellX, double cellY,
                              std::int32_t bands, rstPixelType type, ISpatialReference* reference,
                              VARIANT_BOOL permanent, IRasterDataset** dataset) override {
    // The longer overload does the work; here it gets no storage definition, so both interfaces
    // create rasters in the same way.
    return CreateRasterDataset(name, format, origin, columns, rows, cellX, cellY, bands, type, reference,
                               permanent, nullptr, nullptr, dataset);
  }
  // IRasterStorageDefWorkspace
  HRESULT CreateRasterDataset(const wchar_t* name, const wchar_t* format, IPoint* origin,
                              std::int32_t columns, std::int32_t rows, double cellX, double cellY,
                              std::int32_t bands, rstPixelType type, ISpatialReference* reference,
                              VARIANT_BOOL permanent, IRasterStorageDef* storage, const wchar_t*,
                              IRasterDataset** dataset) override {
    if (!name || !dataset) return E_POINTER;
    *dataset = nullptr;
    return answer([&] {
      const std::wstring keyword = format ? format : L"";
      // This keyword, in any letter case, changes what the origin means: the upper left corner
      // instead of the lower left. With y = 0 and 10 rows of height 2 the top lies at 0 for it,
      // and at 20 for other formats.
      const bool cache = equalNoCase(keyword, L"CACHE");
      return createRaster({layoutFor(origin, cache, columns, rows, cellX, cellY, bands, type, reference),
                           name, &workspace_, keyword, storage, permanent != VARIANT_FALSE})
          .copyTo(dataset);
    });
  }

  // IRasterWorkspaceEx
  HRESULT CreateRasterDataset(const wchar_t* name, std::int32_t bands, rstPixelType type,
                              IRasterStorageDef* storage, const wchar_t*, IRasterDef* definition,
                              IGeometryDef*, IRasterDataset** dataset) override {
    if (!name || !dataset) return E_POINTER;
    *dataset = nullptr;
    return answer([&] {
      ComPtr<ISpatialReference> reference;
      // Without a definition the reference stays null and is passed on like that.
      if (definition) check(definition->get_SpatialReference(reference.out()));
      return createWithoutSize(name, bands, type, storage, reference.get()).copyTo(dataset);
    });
  }
  HRESULT OpenRasterCatalog(const wchar_t* name, IRasterCatalog** catalog) override {
    if (!name || !catalog) return E_POINTER;
    *catalog = nullptr;
    return answer([&] { return openCatalog(workspace_, name).copyTo(catalog); });
  }
  HRESULT CreateRasterCatalog(const wchar_t* name, IFields* fields, const wchar_t* shapeField,
                              const wchar_t* rasterField, const wchar_t* keyword,
                              IRasterCatalog** catalog) override {
    // `shapeField` and `keyword` are not tested, so they may reach `createCatalog` as null.
    if (!name || !fields || !rasterField || !catalog) return E_POINTER;
    *catalog = nullptr;
    return answer([&] {
      if (!hasCatalogs_)
        throw Failure{E_NOTIMPL, L"'" + workspace_.store().path() + L"' keeps no raster catalogs."};
      return createCatalog(workspace_, {name, fields, shapeField, rasterField, keyword}).copyTo(catalog);
    });
  }

 private:
  // Catalogs are marked before the rasters are appended, so `markCatalogs` sees just the entries
  // that were in the list already.
  void add(std::vector<std::wstring> rasters, std::vector<store::DatasetInfo>& datasets) {
    if (hasCatalogs_) markCatalogs(workspace_, datasets);
    for (std::wstring& name : rasters) datasets.push_back({std::move(name), qiroDTRasterDataset, L""});
  }
  ComPtr<IRasterBand> openBand(std::wstring_view name) {
    // The last slash parts dataset and band: "dem/Band_2" opens "dem", and the + 1 below skips the
    // slash so that "Band_2" is looked for. A band that is not found throws through `check`, which
    // `hasBand` relies on.
    const std::size_t slash = std::min(name.rfind(L'/'), name.size());
    const auto dataset = openRaster(&workspace_, name.substr(0, slash));
    ComPtr<IRasterBand> band;
    check(query<IRasterBandCollection>(dataset)->FindBand(std::wstring(name.substr(slash)).c_str() + 1,
                                                          band.out()));
    return band;
  }
  // One cell stands for the raster until somebody gives it a size.
  ComPtr<IRasterDataset> createWithoutSize(const wchar_t* name, std::int32_t bands, rstPixelType type,
                                           IRasterStorageDef* storage, ISpatialReference* reference) {
    ComPtr<IPoint> origin;
    ComPtr<IPnt> size;
    // Holds when there is no storage definition, or when it answers no cell size.
    double cellX = 1, cellY = 1;
    if (storage) {
      check(storage->get_Origin(origin.out()));
      check(storage->get_CellSize(size.out()));
    }
    if (size) check(size->get_X(&cellX)), check(size->get_Y(&cellY));
    // The origin counts as the upper left corner: with y = 50 and a cell height of 2 the single
    // cell reaches from 50 down to 48.
    return createRaster({layoutFor(origin.get(), true, 1, 1, cellX, cellY, bands, type, reference), name,
                         &workspace_, L"FGDBR", storage, true});
  }

  WorkspaceObject& workspace_;
  std::unique_ptr<RasterStore> store_;
  // Each is the opposite of the other, as both come from the same test of `Kind`.
  const bool isFolder_, hasCatalogs_;
};

// Folders of rasters hold no tables: the part above does it all.
class RasterFolderStore final : public store::WorkspaceStore {
 public:
  RasterFolderStore(std::wstring path, CLSID factory) : path_(std::move(path)), factory_(factory) {}
  std::wstring path() const override { return path_; }
  qiroWorkspaceType type() const override { return qiroFileSystemWorkspace; }
  CLSID factory() const override { return factory_; }
  bool canWrite() const override { return isWritableFolder(path_); }
  // Empty because `RasterPart::list` adds the rasters from its own store.
  std::vector<store::DatasetInfo> datasets() override { return {}; }
  // Fails as for a table that does not exist, whatever the name.
  std::shared_ptr<store::TableStore> openTable(std::wstring_view name) override {
    throw Failure{STG_E_FILENOTFOUND, L"'" + std::wstring(name) + L"' is no table."};
  }

 private:
  std::wstring path_;
  CLSID factory_;
};

// Tests go from the factory to the type to what the store can do, and the first match wins. Null
// means that the workspace gets no raster part.
std::unique_ptr<WorkspacePart> partOf(WorkspaceObject& workspace) {
  store::WorkspaceStore& store = workspace.store();
  using Kind = RasterPart::Kind;
  const auto part = [&](std::unique_ptr<RasterStore> rasters, Kind kind) {
    return std::make_unique<RasterPart>(workspace, std::move(rasters), kind);
  };
  if (store.factory() == CLSID_RasterWorkspaceFactory) return part(rasterFolder(store.path()), Kind::files);
  // Taken as files, so it offers IRasterFileWorkspace and has no catalogs.
  if (store.type() == qiroInMemoryWorkspace) return part(rastersInMemory(), Kind::files);
  if (store.factory() == CLSID_FileGeodatabaseWorkspaceFactory)
    return part(geodatabaseRasters(workspace), Kind::database);
  // Servers are known by the interface of their store, not by a class id.
  if (dynamic_cast<store::RasterTables*>(&store)) return part(serverRasters(workspace), Kind::server);
  return nullptr;
}
const WorkspacePartRegistration partRegistration(&partOf);
const RasterFilesRegistration filesRegistration(
    {[](std::wstring_view file) { return rasterFormatOfFile(file) != nullptr; }, &isRasterFile});

// A named array, because a string literal cannot be a template argument.
constexpr wchar_t kRasters[] = L"qiroDataSourcesRaster.RasterWorkspaceFactory";
using RasterFactory = FolderFactory<RasterFolderStore, CLSID_RasterWorkspaceFactory, kRasters>;
const ClassRegistration factoryRegistration =
    registerClass<RasterFactory>(CLSID_RasterWorkspaceFactory, kRasters, {CATID_FileWorkspaceFactories});

}  // namespace
}  // namespace qiro
