// Rasters of a geodatabase on a server: tables of tiles. A new one is written to a file first, like all others,
// and goes from there into its table.
#include <filesystem>

#include "platform/com/losses.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/metadata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/os/newfolder.h"
#include "platform/os/utf8.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/rasterobject.h"
#include "platform/raster/rasterpart.h"
#include "platform/raster/serverraster.h"
#include "platform/raster/tilecutter.h"
#include "platform/xml/document.h"

namespace qiro {
namespace {

using raster::RasterFile;

// A new raster passes through three steps: begin() names a temporary file, draft() copies that
// file into a table with a name of its own, and keep() moves the table to its final name. An old
// raster of that name thus stays in place until the new one is complete.
class ServerRasters final : public RasterStore {
 public:
  explicit ServerRasters(WorkspaceObject& workspace) : workspace_(workspace) {}

  std::vector<std::wstring> names() override { return {}; }  // the workspace lists its tables itself
  std::wstring pathOf(std::wstring_view name) override {
    return workspace_.store().path() + L"/" + fullName(name);
  }
  std::shared_ptr<RasterFile> openTable(std::wstring_view name) override {
    const store::TiledRaster raster = tables().describeRaster(name);
    const std::string kept = tables().keptBeside(raster);
    // Without anything kept beside the table, the raster opens with empty extras and statistics.
    return std::make_shared<raster::ServerRaster>(
        ComPtr<WorkspaceObject>(&workspace_), raster,
        kept.empty() ? raster::SaidBeside() : raster::FilesBeside(kept).said());
  }
  void readBeside(std::wstring_view name, const UseBeside& use) override {
    const std::string kept = tables().keptBeside(tables().describeRaster(name));
    // `use` is not called if nothing is kept. The object behind the path lives only until `use`
    // returns.
    if (!kept.empty()) use(raster::FilesBeside(kept).path());
  }
  void changeBeside(std::wstring_view name, const UseBeside& change) override {
    // Reading, changing and writing back share one transaction. If nothing is kept yet, the change
    // starts from files made for the raster itself; if nothing is left to say afterwards, an empty
    // text is kept, which openTable() takes for none.
    inTransaction(&workspace_, [&] {
      const std::string kept = tables().keptBeside(tables().describeRaster(name));
      const auto files = kept.empty() ? std::make_unique<raster::FilesBeside>(openTable(name))
                                      : std::make_unique<raster::FilesBeside>(kept);
      change(files->path());
      tables().keepBeside(name, files->sayAnything() ? files->packed() : "");
    });
  }
  void buildPyramids(std::wstring_view name, const raster::Pyramids& pyramids,
                     const raster::Progress& progress) override {
    buildTablesOfPyramids(ComPtr<WorkspaceObject>(&workspace_), tables().describeRaster(name), pyramids,
                          progress);
  }

  // A short name may lead to the raster of another owner, which is no place for a new one.
  std::wstring finalName(std::wstring_view name, const RasterFormat&) override { return fullName(name); }
  // Finds out what would make the later steps fail before any cell is written. An old raster of
  // the same name is no obstacle, a dataset of another kind is. An empty name is not looked up.
  std::wstring begin(std::wstring_view name, const RasterFormat&) override {
    if (const std::wstring flaw = tables().flawForRasters(); !flaw.empty()) throw Failure{E_FAIL, flaw};
    if (const auto old = name.empty() ? std::nullopt : find(fullName(name))) refuseOtherKind(*old);
    // The folder is made for this file alone, which is why drop() may remove it with all that it
    // holds.
    return newTemporaryFolder() + L"/raster.tif";
  }
  // Takes two sorts of paths: those that begin with the database's path belong to rasters of rows,
  // all others to files from begin(). Failures are passed over, as nothing may be thrown from
  // here.
  void drop(const std::wstring& path) noexcept override {
    const std::wstring database = workspace_.store().path() + L"/";
    if (path.starts_with(database)) {
      answer([&] { dropOfRow(path.substr(database.size())); });
      return;
    }
    std::error_code ignored;
    std::filesystem::remove_all(std::filesystem::path(toUtf8(path)).parent_path(), ignored);
  }

  // A table like others, which no list shows. The row calls it "owner.table".
  std::wstring keepForRow(const std::wstring& path) override {
    std::wstring made;
    // In one transaction, so that the table is not left behind in the lists if hiding it fails.
    inTransaction(&workspace_, [&] {
      made = draft(L"raster", path);
      tables().hideRaster(made);
    });
    // Only now, when the table is complete, is the file no longer needed.
    drop(path);
    // Cuts off the database and its dot: "gis.owner.draft_1" becomes "owner.draft_1".
    return made.substr(workspace_.store().server()->database.size() + 1);
  }
  // Rows leave their rasters when they are deleted. A new raster comes together with its row.
  void compact() override {
    // Has to be read before the rows are. A raster that is added in between is then not in this
    // list and stays; the other way round it would be listed, but not known to be needed, and
    // would be removed.
    const std::vector<std::wstring> all = tables().hiddenRasters();
    std::set<std::wstring> needed;
    // Rows leave out the database in their names, so only the last parts are compared.
    for (const std::wstring& raster : filesOfCatalogs(workspace_)) needed.insert(lastPartOf(raster));
    for (const std::wstring& raster : all)
      if (!needed.contains(lastPartOf(raster))) workspace_.store().remove(raster, qiroDTRasterDataset);
  }

  bool hasDrafts() const override { return true; }
  std::wstring draft(std::wstring_view name, const std::wstring& path) override {
    const auto file = raster::engine().open(path);
    const raster::StoredForm form = file->form();
    const auto refuse = [&](const wchar_t* why) {
      throw Failure{E_INVALIDARG,
                    L"'" + std::wstring(name) + L"' cannot be saved on a server, which keeps " + why};
    };
    if (form.isRotated) refuse(L"no rotated rasters.");
    if (form.isLong) refuse(L"no whole numbers of 64 bits.");
    // What a mask hides is shown as a number that no byte has.
    const std::optional<double>& noData = file->layout().noData;
    // A missing value of 255 does not fit into a signed byte; the tiles then take the kind of the
    // layout's type instead. The same happens if the value is no number, as both comparisons fail.
    const bool fitsByte = !noData || (*noData >= -128 && *noData <= 127);
    const raster::TileKind* const kind =
        raster::tileKindFor(file->layout().type, form.isSignedByte && fitsByte);
    // `refuse` always throws, so `kind` is not null below.
    if (!kind) refuse(L"no complex numbers.");
    raster::TileCutter tiles(file, *kind);
    const Losses losses{std::wstring(name)};
    // The draft lies beside its final place: "gis.owner.roads" gives the beginning "gis.owner.",
    // to which the new name is added. Without any dot, npos + 1 is 0 and the beginning is empty.
    const std::wstring full = fullName(name),
                       made = full.substr(0, full.rfind(L'.') + 1) + Replacement::newName(L"draft_");
    if (const auto lost = raster::engine().saidInFilesAlone(path); !lost.empty()) Losses::missing(lost);
    // Tiles are cut when they are asked for, so the cutter holds the cells of one band of one tile
    // at a time.
    tables().createRaster(made, referenceOf(file->layout()).get(),
                          [&](std::int32_t srid, std::string& tile) { return tiles.next(srid, tile); });
    if (const raster::FilesBeside beside(file); beside.sayAnything())
      tables().keepBeside(made, beside.packed());
    std::string metadata;
    // Metadata lie in a file next to the raster, named like it with an ending. None, or an empty
    // one, is no failure.
    if (readOwnFile(path, path + kMetadataEnding, metadata) && !metadata.empty())
      workspace_.store().putMetadata(made, xmlText(metadata));
    return made;
  }
  // May be called again after it has succeeded: the draft is then gone, and the name is all there
  // is to return.
  std::wstring keep(std::wstring_view name, const std::wstring& draft) override {
    const std::wstring full = fullName(name);
    if (!find(draft)) return full;  // it has taken its place
    if (const auto old = find(full)) {
      // Asked once more, since another dataset may have taken the name after begin().
      refuseOtherKind(*old);
      workspace_.takePlace(draft, full, L"");
    } else {
      workspace_.store().rename(draft, qiroDTRasterDataset, full);
    }
    return full;
  }

  void remove(std::wstring_view name) override {
    const auto known = find(fullName(name));
    // A dataset of another kind counts as not found, so that this never removes an ordinary table.
    if (!known || known->type != qiroDTRasterDataset)
      throw Failure{STG_E_FILENOTFOUND, L"There is no raster '" + std::wstring(name) + L"'."};
    workspace_.store().remove(known->name, qiroDTRasterDataset);
  }
  std::wstring rename(std::wstring_view name, std::wstring_view newName) override {
    workspace_.store().rename(fullName(name), qiroDTRasterDataset, newName);
    return fullName(newName);
  }

 private:
  // Such a name is nobody else's.
  static std::wstring lastPartOf(const std::wstring& name) { return name.substr(name.rfind(L'.') + 1); }
  // Whatever a row from elsewhere says: nothing but rasters of rows goes.
  void dropOfRow(const std::wstring& name) {
    // The name is completed first, because the list is compared by full names. One that is not in
    // the list is ignored.
    const std::wstring full = fullName(name);
    for (const std::wstring& raster : tables().hiddenRasters())
      if (raster == full) return workspace_.store().remove(raster, qiroDTRasterDataset);
  }
  // Throws std::bad_cast for a store that keeps no rasters.
  store::RasterTables& tables() { return dynamic_cast<store::RasterTables&>(workspace_.store()); }
  std::wstring fullName(std::wstring_view name) { return fullNameOf(workspace_.store(), name); }
  // Takes the first of several. Callers pass full names, as a short one might lead to another
  // owner's dataset.
  std::optional<store::DatasetInfo> find(std::wstring_view name) {
    const auto found = workspace_.store().datasetsNamed(name);
    return found.empty() ? std::nullopt : std::optional(found.front());
  }
  static void refuseOtherKind(const store::DatasetInfo& old) {
    if (old.type != qiroDTRasterDataset)
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + old.name + L"' exists and is no raster."};
  }

  WorkspaceObject& workspace_;
};

}  // namespace

// The result refers to the workspace without owning it, and must not outlive it.
std::unique_ptr<RasterStore> serverRasters(WorkspaceObject& workspace) {
  return std::make_unique<ServerRasters>(workspace);
}

}  // namespace qiro
