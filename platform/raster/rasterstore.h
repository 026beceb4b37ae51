// Where a workspace keeps its rasters: the files of a folder, files in memory, files of a geodatabase with a
// row each, tables of a server. Datasets, and all ways of making them, stand above this and are the same for all.
//
// A new raster is written under a path that nobody looks at. `keep` makes it the raster of its name: only
// then an old one goes, so whatever fails before leaves it as it was.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/hiddenfolder.h"
#include "platform/raster/formats.h"

namespace qiro {

namespace raster {
class RasterFile;
struct Pyramids;
}  // namespace raster

class RasterStore {
 public:
  virtual ~RasterStore() = default;
  virtual std::vector<std::wstring> names() = 0;
  // At least those that are this name but for letter case.
  virtual std::vector<std::wstring> namesLike(std::wstring_view) { return names(); }
  virtual std::wstring pathOf(std::wstring_view name) = 0;  // throws when there is none
  // The same for who writes to the raster, or beside it. Who only reads may be led to an old one.
  virtual std::wstring pathToChange(std::wstring_view name) { return pathOf(name); }
  // Of servers, where no file is the raster; null for all others.
  virtual std::shared_ptr<raster::RasterFile> openTable(std::wstring_view) { return nullptr; }
  // The same: `use` gets a raster of one cell with all that is said of this one beside its cells (filesbeside.h).
  // What it changes there is kept.
  using UseBeside = std::function<void(const std::wstring& path)>;
  virtual void readBeside(std::wstring_view, const UseBeside&) { throw E_NOTIMPL; }
  virtual void changeBeside(std::wstring_view, const UseBeside&) { throw E_NOTIMPL; }
  virtual void buildPyramids(std::wstring_view, const raster::Pyramids&,
                             const std::function<bool(double done)>& /*progress*/) {
    throw E_NOTIMPL;
  }
  // What a new raster will be called: files get the extension of their format.
  virtual std::wstring finalName(std::wstring_view name, const RasterFormat&) { return std::wstring(name); }
  virtual std::wstring begin(std::wstring_view name, const RasterFormat& format) = 0;
  // Of a folder: the names of all that comes there with it, itself first.
  virtual std::vector<std::string> begunFiles(const std::wstring&) { return {}; }
  // On the disk, as far as `keep` does not care for that itself: what names it may get there first.
  virtual void save(const std::wstring&) {}
  // Of servers: puts the raster into a table, whose name it answers, and `keep` gets that in place of the path.
  // The table may have taken the place of an old one before (`Replacement::begin`).
  virtual bool hasDrafts() const { return false; }
  virtual std::wstring draft(std::wstring_view, const std::wstring&) { return {}; }
  virtual std::wstring keep(std::wstring_view name, const std::wstring& path) = 0;  // answers its name
  // The same for the raster of a row, which has no name: answers what the row says of it.
  virtual std::wstring keepForRow(const std::wstring& path) {
    save(path);
    return path.substr(path.rfind(L'/') + 1);
  }
  // Of a folder: as long as it stands, no other process puts a raster there. Between `begin` and `keep`.
  virtual std::optional<HiddenFolder::Turn> turnAt(std::wstring_view) { return {}; }
  virtual void drop(const std::wstring& path) noexcept = 0;
  // Drops a file that was in use until now.
  virtual void release(const std::wstring& path) noexcept { drop(path); }
  virtual void remove(std::wstring_view name) = 0;
  // Answers the new name: files keep the extension of their format.
  virtual std::wstring rename(std::wstring_view name, std::wstring_view newName) = 0;
  virtual std::unique_ptr<store::AsideDataset> setAside(std::wstring_view) {
    throw E_NOTIMPL;
  }  // of a folder
  virtual std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view) { return nullptr; }
  virtual void compact() {}
  virtual void endAbandoned(Tidying) {}  // removes what dead processes have begun
  virtual void transactionBegan() {}
  virtual void transactionEnded(bool) {}  // whether it is kept
};

// Answered by workspaces that hold rasters.
struct IRasterStoreHolder : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B40B}"_guid;
  virtual RasterStore& rasters() = 0;
};
// Throws for a workspace that holds none.
RasterStore& rastersOf(IWorkspace* workspace);

// The attribute table beside a raster, which the library below knows nothing of.
inline constexpr const wchar_t* kTableEnding = L".vat";  // and ".dbf"

}  // namespace qiro
