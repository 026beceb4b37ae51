// Rasters of a geodatabase on a server: tables of tiles. A new one is written to a file first, like all others,
// and goes from there into its table.
#include <algorithm>
#include <filesystem>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/os/ownfiles.h"
#include "platform/raster/rasterobject.h"
#include "platform/raster/rasterpart.h"
#include "platform/raster/serverraster.h"
#include "platform/raster/tiles.h"

namespace qiro {
namespace {

using raster::RasterFile;
using raster::Window;

constexpr std::int32_t kTile = 256, kLargestTile = 2048;

// Hands over the cells of a file tile by tile, from the upper left corner.
class TilesOfFile {
 public:
  TilesOfFile(std::shared_ptr<RasterFile> file, const raster::TileKind& kind)
      : file_(std::move(file)), writer_(file_->layout(), kind) {
    const raster::CellGrid& grid = file_->layout().grid;
    // Rows that are stored one behind the other are no tiles.
    const bool isTiled = file_->tileWidth() < grid.columns && file_->tileWidth() <= kLargestTile &&
                         file_->tileHeight() <= kLargestTile;
    next_ = {0, 0, isTiled ? file_->tileWidth() : kTile, isTiled ? file_->tileHeight() : kTile};
  }

  bool next(std::int32_t srid, std::string& text) {
    const raster::Layout& layout = file_->layout();
    if (next_.row >= layout.grid.rows) return false;
    if (RunningTracker::isCancelled()) throw E_ABORT;
    const Window tile{next_.column, next_.row, std::min(next_.columns, layout.grid.columns - next_.column),
                      std::min(next_.rows, layout.grid.rows - next_.row)};
    writer_.begin(tile, srid);
    cells_.resize(tile.cells() * raster::cellBytes(layout.type));
    for (std::int32_t band = 0; band < layout.bands; ++band) {
      file_->read(band, tile, cells_.data());
      writer_.addBand(cells_.data());
    }
    writer_.end(text);
    next_.column += next_.columns;
    if (next_.column >= layout.grid.columns) next_.column = 0, next_.row += next_.rows;
    return true;
  }

 private:
  std::shared_ptr<RasterFile> file_;
  raster::TileWriter writer_;
  Window next_;
  std::vector<char> cells_;
};

// What a file says beside its cells, in words: tiles have no place for it.
std::vector<std::wstring> saidBeside(const RasterFile& file, const std::wstring& path) {
  const raster::Extras& extras = file.extras();
  const auto any = [&](auto test) { return std::ranges::any_of(extras.bands, test); };
  using Band = raster::BandMeaning;
  const std::pair<bool, const wchar_t*> things[] = {
      {!extras.colors.empty(), L"colours of values"},
      {any([](const Band& band) { return !band.categories.empty(); }), L"names of values"},
      {any([](const Band& band) { return !band.name.empty(); }), L"names of bands"},
      {any([](const Band& band) { return band.scale != 1 || band.offset != 0 || !band.unit.empty(); }),
       L"the scale and unit of values"},
      {extras.hasAlpha, L"which band tells what is missing"},
      {!extras.properties.empty(), L"texts about the raster"},
      {FileExists(path + kTableEnding + L".dbf"), L"the attribute table"}};
  std::vector<std::wstring> said;
  for (const auto& [isThere, words] : things)
    if (isThere) said.emplace_back(words);
  return said;
}

class ServerRasters final : public RasterStore {
 public:
  explicit ServerRasters(WorkspaceObject& workspace) : workspace_(workspace) {}

  std::vector<std::wstring> names() override { return {}; }  // the workspace lists its tables itself
  std::wstring pathOf(std::wstring_view name) override {
    return workspace_.store().path() + L"/" + fullName(name);
  }
  std::shared_ptr<RasterFile> openTable(std::wstring_view name) override {
    return std::make_shared<raster::ServerRaster>(ComPtr<WorkspaceObject>(&workspace_),
                                                  tables().describeRaster(name), nullptr);
  }

  std::wstring begin(std::wstring_view name, const RasterFormat&) override {
    if (const std::wstring flaw = tables().flawForRasters(); !flaw.empty()) throw Failure{E_FAIL, flaw};
    if (const auto old = find(fullName(name))) refuseOtherKind(*old);
    return newTemporaryFolder() + L"/raster.tif";
  }
  void drop(const std::wstring& path) noexcept override {
    std::error_code ignored;
    std::filesystem::remove_all(std::filesystem::path(toUtf8(path)).parent_path(), ignored);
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
    const bool fitsByte = !noData || (*noData >= -128 && *noData <= 127);
    const raster::TileKind* const kind =
        raster::tileKindFor(file->layout().type, form.isSignedByte && fitsByte);
    if (!kind) refuse(L"no complex numbers.");
    TilesOfFile tiles(file, *kind);
    const Losses losses{std::wstring(name)};
    if (const auto said = saidBeside(*file, path); !said.empty()) Losses::missing(said);
    const std::wstring full = fullName(name),
                       made = full.substr(0, full.rfind(L'.') + 1) + Replacement::newName(L"draft_");
    tables().createRaster(made, referenceOf(file->layout()).get(),
                          [&](std::int32_t srid, std::string& tile) { return tiles.next(srid, tile); });
    std::string metadata;
    if (readOwnFile(path, path + kMetadataEnding, metadata) && !metadata.empty())
      workspace_.store().putMetadata(made, fromUtf8(metadata));
    return made;
  }
  std::wstring keep(std::wstring_view name, const std::wstring& draft) override {
    const std::wstring full = fullName(name);
    if (!find(draft)) return full;  // it has taken its place
    if (const auto old = find(full)) {
      refuseOtherKind(*old);
      workspace_.takePlace(draft, full, L"");
    } else {
      workspace_.store().rename(draft, qiroDTRasterDataset, full);
    }
    return full;
  }

  void remove(std::wstring_view name) override {
    const auto known = find(fullName(name));
    if (!known || known->type != qiroDTRasterDataset)
      throw Failure{STG_E_FILENOTFOUND, L"There is no raster '" + std::wstring(name) + L"'."};
    workspace_.store().remove(known->name, qiroDTRasterDataset);
  }
  std::wstring rename(std::wstring_view name, std::wstring_view newName) override {
    workspace_.store().rename(fullName(name), qiroDTRasterDataset, newName);
    return fullName(newName);
  }

 private:
  store::RasterTables& tables() { return dynamic_cast<store::RasterTables&>(workspace_.store()); }
  std::wstring fullName(std::wstring_view name) { return fullNameOf(workspace_.store(), name); }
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

std::unique_ptr<RasterStore> serverRasters(WorkspaceObject& workspace) {
  return std::make_unique<ServerRasters>(workspace);
}

}  // namespace qiro
