// Datasets that a workspace holds beside its tables, such as rasters. Who knows them stands above this
// folder: it registers how to make its part for a workspace, and the workspace asks the part from then on.
//
//   class RasterPart final : public WorkspacePart { … };
//   const WorkspacePartRegistration registration([](WorkspaceObject& workspace) { … });
#pragma once

#include <memory>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

class TableObject;
class WorkspaceObject;

// What a table has through a part of its workspace: the interfaces of a raster catalog.
class TablePart {
 public:
  virtual ~TablePart() = default;
  virtual void* ask(REFIID id) = 0;  // as of a workspace's part, with the references of the table
};

class WorkspacePart {
 public:
  virtual ~WorkspacePart() = default;
  // An interface that the workspace has through this part; null for others. Its three IUnknown methods are
  // the workspace's own.
  virtual void* ask(REFIID id) = 0;
  virtual std::vector<store::DatasetInfo> datasets() = 0;
  virtual ComPtr<IDataset> open(const store::DatasetInfo& dataset) = 0;  // throws when missing
  virtual void remove(const store::DatasetInfo& dataset) = 0;
  virtual void compact() = 0;  // removes what no dataset and no row needs
  virtual std::unique_ptr<TablePart> partOf(TableObject& table) = 0;  // null for a table like others
};

// Null for a workspace that cannot hold such datasets.
using MakeWorkspacePart = std::unique_ptr<WorkspacePart> (*)(WorkspaceObject& workspace);

struct WorkspacePartRegistration {
  explicit WorkspacePartRegistration(MakeWorkspacePart make);
};

}  // namespace qiro
