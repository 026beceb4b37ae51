// What is known of a dataset before anything is decided about it.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct Source {
  explicit Source(const ComPtr<IDataset>& dataset);  // throws for one that lies in no workspace

  ComPtr<IDataset> dataset;
  ComPtr<IName> name;  // of a raster's band: that of the raster
  Place place;
  String path;  // the catalog path; empty for what has none

  ComPtr<IWorkspace> workspace;
  String workspacePath;
  qiroWorkspaceType workspaceType = qiroFileSystemWorkspace;
  CLSID factory{};

  String datasetName;     // without database, owner and the ending of a file
  String featureDataset;  // the same; empty for none

  // What its copy is called in a workspace. Where the short name, or what the workspace makes of it, leads to another
  // table here, that one's copy has it, whichever comes first, and this one has a number.
  String nameForCopy(IWorkspace& there) const;

  bool isRemote() const { return workspaceType == qiroRemoteDatabaseWorkspace; }
  bool isInFolder() const { return workspaceType == qiroFileSystemWorkspace; }
};

// Without database and owner, by the rules of its database.
String ownName(IWorkspace& workspace, const String& full);

}  // namespace qiro::consolidation
