// Catalog paths and what lies at them.
//
//   catalogPlace(L"/data/city.gdb/transport/roads")
//     workspace "/data/city.gdb", container "transport", name "roads"
//   catalogPlace(L"/data/roads.shp")
//     workspace "/data", name "roads.shp"
//
// Looking up answers null where nothing is; opening says why it failed.
#pragma once

#include "platform/com/classid.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/bstring.h"

namespace qiro {

struct CatalogPlace {
  CLSID factory;     // of the workspace; null for plain files and folders
  String workspace;  // its path
  String container;  // a feature dataset; empty for none
  String name;       // of the dataset; empty for the workspace itself
};
CatalogPlace catalogPlace(const String& path);

// The full form of a path: a relative one is looked for in the current workspace, then in the current
// folder. What exists nowhere yet belongs into the current workspace.
String fullCatalogPath(const String& path, const String& currentWorkspace);
// The same for what a tool makes: it belongs into the current workspace and never takes the place of
// something in the current folder.
String outputCatalogPath(const String& path, const String& currentWorkspace);

// The name of the existing dataset, workspace, folder or file; null when there is none.
ComPtr<IName> existingName(const String& path);
// The name of a dataset that need not exist. `kind`: CLSID_FeatureClassName, CLSID_TableName, …
ComPtr<IName> newDatasetName(const String& path, REFCLSID kind);
ComPtr<IName> workspaceName(const CatalogPlace& place);

// While one stands, its thread looks every path up once. It is for work that changes no data, such as testing
// the values of a tool.
class RememberedLookups {
 public:
  RememberedLookups();
  ~RememberedLookups();
  RememberedLookups(const RememberedLookups&) = delete;
  RememberedLookups& operator=(const RememberedLookups&) = delete;
};

HRESULT openDatasetAt(const String& path, ComPtr<IUnknown>& dataset);

String progIdOf(REFCLSID classId);  // empty for an unknown class

String catalogPathOf(IName* name);
String catalogPathOf(IDataset* dataset);

}  // namespace qiro
