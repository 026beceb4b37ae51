// Where data lies, and what is there.
//
//   const Place lots = Place::at(L"towns.gdb/transport/lots", workspace);  // as users write it
//   const Place shown = Place::of(layer);                       // its own data, never a namesake's
//   if (lots == shown && lots.kind() == DataKind::features) …
//
// A place is a way to data and holds nothing open: it is found once and handed on. What lies there is asked
// anew each time, since others may make, replace or delete it meanwhile.
#pragma once

#include <memory>
#include <optional>

#include "platform/com/classid.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

enum class DataKind {
  nothing,
  table,
  features,
  raster,
  catalog,  // of rasters
  featureDataset,
  relationship,
  workspace,
  folder,
  file
};

// Why nothing can be made in a place. Each base of tools has codes and sentences of its own for the reasons.
struct Fault {
  enum Reason {
    noContainer,  // no workspace, folder or feature dataset is there to hold it
    exists,       // and nothing may be overwritten
    otherKind,  // new data takes the place of its like: no table that of a geodatabase with all that is in it
    nameTaken,  // by a dataset elsewhere in the same geodatabase
    badName,
  } reason;
  String subject;     // what stands in the way
  String words = {};  // the workspace's own, where it has some
};

class Hindrance;  // why nobody can say what lies in a place

class Place {
 public:
  Place() = default;  // nowhere

  // A relative path is looked for in the workspace, then in the current folder. What is to be made (`wanted`)
  // belongs into the workspace alone, and its kind decides what a bare name in a folder becomes.
  static Place at(const String& words, const String& currentWorkspace, DataKind wanted = DataKind::nothing);
  static Place of(IUnknown* data);  // a dataset, workspace or layer, or the name of one

  explicit operator bool() const { return way_ != nullptr; }
  String path() const;           // in full, for messages
  String name() const;           // of the dataset in its workspace; empty for a workspace itself
  String container() const;      // a feature dataset or raster catalog; empty for none
  String workspacePath() const;  // a database, or the folder of a file; that of a plain file or folder itself
  CLSID factory() const;         // of the workspace; null for plain files and folders
  bool isInFolder() const;       // a file, and no part of a database
  ComPtr<IName> workspaceName() const;
  ComPtr<IWorkspace> workspace() const;  // opened; null where none is

  // What lies there now, by its own name: letter case and endings may have been written in another way.
  ComPtr<IName> existing() const;  // null for nothing, and for what nobody can look up now
  // Throws for the latter: a server that is starting again, or a file that another program has locked, has not
  // said that nothing is there.
  ComPtr<IName> lookedUp() const;
  DataKind kind() const;
  ComPtr<IUnknown> open() const;  // throws where nothing is

  // The only rule for what may be made where; empty when it may. Runs ask before they begin, NewData again.
  std::optional<Fault> refusal(DataKind wanted, bool overwrite) const;

  // Whether its workspace has room for data of a kind at all. One in a single file has none for the cells of rasters: these
  // go beside it.
  bool takes(DataKind wanted) const;

  // A dataset of the name in another container of the geodatabase, which has each name once; null for none.
  ComPtr<IName> namesake() const;
  // Nothing has the name, of whatever kind, in whatever letters, nor one that the new data would need beside
  // it, and the workspace keeps it for nothing of its own. Who looks for a free name for something asks here;
  // it is nobody's before the data is made (newdata.h). Throws where that cannot be looked up.
  bool isFree() const;
  // The same for who is about to use the name, be it for a geodatabase: no other process of this user that asks here
  // gets it.
  bool takeIfFree() const;

  // What speaks against the name whatever lies there, so that no number behind it helps; empty for nothing.
  String flawOfName() const;

  // The name of what is to be made there. `kind`: CLSID_FeatureClassName, CLSID_TableName, …
  ComPtr<IName> newName(REFCLSID kind) const;

  Place called(const String& name) const;  // another one in the same container
  Place holder() const;  // the feature dataset, catalog, workspace or folder that it lies in
  // Whether it lies in a folder, workspace, feature dataset or catalog, at any depth.
  bool isIn(const Place& holder) const;
  // One dataset, however it is written: by links, in other letters, with its schema in front, as shapefile or
  // as the table of it, as an item of a catalog by its name or by its row.
  friend bool operator==(const Place& one, const Place& other);
  // Equal for the same places and for no others: for those who look one up among many.
  std::wstring identity() const;

 private:
  struct Way;
  explicit Place(std::shared_ptr<const Way> way) : way_(std::move(way)) {}
  Place inContainer(const String& container, const String& name) const;
  ComPtr<IName> look(Hindrance& hindrance) const;
  ComPtr<IWorkspace> opened(Hindrance& hindrance) const;

  std::shared_ptr<const Way> way_;  // null for nowhere
};

// Whether two paths that say the same, but for letter case perhaps, lead to one place: folders tell letters apart,
// geodatabases do not.
bool isSamePlace(const String& path, const String& other);

DataKind kindOf(IName* name);            // what a name leads to
DataKind kindOfElement(IUnknown* data);  // what an element describes (dataelement.h)

// The path that a dataset or name leads to; empty for none.
String catalogPathOf(IName* name);
String catalogPathOf(IDataset* dataset);

// Files of folders that are rasters. Who knows them stands above this folder.
struct RasterFiles {
  bool (*isNamed)(std::wstring_view file);  // by its name alone
  bool (*isOne)(std::wstring_view path);    // a file that is there, by what it holds too
};
struct RasterFilesRegistration {
  explicit RasterFilesRegistration(const RasterFiles& files);
};

}  // namespace qiro
