// Layers and tables of the open map that tools name. They go along in the stored result, each once, in the
// order of the map; the map's own stay as they are.
#pragma once

#include "platform/carto/mapoftools.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The one that a value means, which may call it "Transport\Roads". Null for none, and for a table whose data is gone.
ComPtr<ILayer> mapLayer(IGPValue* value);
ComPtr<IStandaloneTable> mapTable(IGPValue* value);

// Where the map shows the data at a path, the first layer and the first table that do go along. The layer
// stands for the parameter, if one is named.
void packWhatShows(PackageRun& run, const String& path, const String& parameter, bool withData);

// What all layers and tables of the map need of data that tools name too. For the beginning, once in a run.
void recordNeedsOfMap(PackageRun& run);

// The copy, which is called as the first value names it, in the groups that it has in the map, and with a number where
// another layer has that name.
// `withData`: with the data that it shows, which is packed too. Throws for a layer whose data is missing.
ComPtr<ILayer> packMapLayer(PackageRun& run, const ComPtr<ILayer>& layer, const String& name, bool withData);
ComPtr<IStandaloneTable> packMapTable(PackageRun& run, const ComPtr<IStandaloneTable>& table, bool withData);

// What a copied layer is called where the package is opened: its layers stand in a group of their own. In a document
// that is packed itself they have the names by which it knows them.
String nameInPackage(const PackageRun& run, ILayer& copy, const String& before);

// While one lives, values mean the layers and tables of a document, which need no copies beside it.
class LayersOfDocument {
 public:
  LayersOfDocument(PackageRun& run, IMapDocument& document);
  ~LayersOfDocument();
  LayersOfDocument(const LayersOfDocument&) = delete;
  LayersOfDocument& operator=(const LayersOfDocument&) = delete;

 private:
  PackageRun& run_;
  const MapOfTools::Part map_;
  std::vector<ToolState::MapItem> layers_, tables_;  // of the program's map
  bool knowsNeeds_ = false;
};

// All copies so far: the layers in one group, which is called like the package, and in groups within that as
// their names say.
ComPtr<IArray> packedLayers(const PackageRun& run);
ComPtr<IArray> packedTables(const PackageRun& run);

// Places a layer by its name, "Results\Roads", into groups that are made where they are missing. Without a
// group the layer goes into the list.
void placeInGroups(const String& path, ILayer& layer, IGroupLayer* group, IArray& list);

}  // namespace qiro::consolidation
