// Datasets that a workspace holds beside its tables, such as rasters. Who knows them stands above this
// folder: it registers how to make its part for a workspace, and the workspace asks the part from then on.
//
//   class RasterPart final : public WorkspacePart { … };
//   const WorkspacePartRegistration registration([](WorkspaceObject& workspace) { … });
#pragma once

#include <memory>
#include <optional>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/tidying.h"

namespace qiro {

class TableObject;
class WorkspaceObject;

// What makes a table more than its rows: that it is a join, or through a part of its workspace that it has a
// field of rasters. Such a value names a file of the workspace that belongs to the row, or something
// elsewhere.
class TablePart {
 public:
  virtual ~TablePart() = default;
  virtual void* ask(REFIID id) = 0;  // as of a workspace's part, with the references of the table
  virtual ComPtr<IName> fullName() { return nullptr; }  // null: the table is found in its workspace
  virtual bool isReadOnly() const { return false; }
  virtual bool isRasterCatalog() = 0;
  virtual void describe(std::vector<store::FieldInfo>& fields) = 0;  // adds what the store does not know
  // The value for a row of this table that is made from a row of another one: it gets a file of its own.
  virtual std::string take(TablePart& source, std::int64_t row, std::string_view value) = 0;
};

class WorkspacePart {
 public:
  virtual ~WorkspacePart() = default;
  // An interface that the workspace has through this part; null for others. Its three IUnknown methods are
  // the workspace's own.
  virtual void* ask(REFIID id) = 0;
  // Gives tables that are datasets of another kind their type, and adds the datasets that are no tables.
  virtual void list(std::vector<store::DatasetInfo>& datasets) = 0;
  // The same for those that one name means.
  virtual void listNamed(std::wstring_view name, std::vector<store::DatasetInfo>& datasets) = 0;
  virtual ComPtr<IDataset> open(const store::DatasetInfo& dataset) = 0;  // throws when missing
  virtual ComPtr<IDataset> openUnseen(const store::DatasetInfo& dataset) { return open(dataset); }
  virtual void remove(const store::DatasetInfo& dataset) = 0;
  // These two are for a folder's.
  virtual std::unique_ptr<store::AsideDataset> setAside(const store::DatasetInfo& dataset) = 0;
  virtual std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view name) = 0;
  // Another text when what has the name is another one; empty for no dataset of this part.
  virtual std::string stateOf(std::wstring_view) { return {}; }
  virtual std::wstring flaw() { return {}; }  // why no raster can be made here just now, in words for users
  virtual void compact() = 0;                 // removes what no dataset and no row needs
  virtual void endAbandoned(Tidying) {}       // removes what dead processes have begun
  // Files that belong to the rows of a table. They go when the table has gone.
  virtual std::vector<std::wstring> filesOf(std::wstring_view) { return {}; }
  virtual void removeFiles(const std::vector<std::wstring>&) {}
  // What a transaction has made and removed is undone with it.
  virtual void transactionBegan() {}
  virtual void transactionEnded(bool) {}                              // whether it is kept
  virtual std::unique_ptr<TablePart> partOf(TableObject& table) = 0;  // null for a table like others
  virtual bool takesRasterCatalogs() const { return false; }
  // The row of a raster in a catalog: "sheets/north", "sheets/OBJECTID=12".
  virtual std::optional<std::int64_t> catalogItem(std::wstring_view) { return {}; }
  virtual bool hasBand(std::wstring_view) { return false; }  // "dem.tif/Band_1"; throws for several
};

// Null for a workspace that cannot hold such datasets.
using MakeWorkspacePart = std::unique_ptr<WorkspacePart> (*)(WorkspaceObject& workspace);

struct WorkspacePartRegistration {
  explicit WorkspacePartRegistration(MakeWorkspacePart make);
};

}  // namespace qiro
