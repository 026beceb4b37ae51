// Layers and documents of a toolbox that a server will run: they are pointed at the server's own data, where
// they stand.
#include <set>

#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/pictures.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/swizzle.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

String tableNameIn(IName* name) { return told(query<IDatasetName>(name), &IDatasetName::get_Name); }

// By their names alone: the publisher's data is not on the server. What conditions call "town.owner.roads.NAME" is
// "owner.roads.NAME" where the names of the tables have lost their database.
void swizzleNames(PackageRun& run, IUnknown* layer) {
  // First parts of the table names that changed, such as "town" of "town.owner.roads". Filled
  // while the names are repointed, and read by nameThere afterwards.
  std::set<String, LessNoCase> databases;
  check(repointNames(layer, [&](IName* name, qiroDataLink) {
    const String before = tableNameIn(name);
    if (!swizzleWorkspace(run, name, true)) return S_FALSE;
    if (tableNameIn(name) != before) databases.insert(before.Left(before.Find(L'.')));
    return S_OK;
  }));
  const auto nameThere = [&](const String& name) -> std::optional<FieldName> {
    // For "town.owner.roads.NAME" table is 5 and field is 17, which gives "owner.roads" and
    // "NAME". With one dot or none both are equal, and the name stays.
    const int table = name.Find(L'.') + 1, field = name.ReverseFind(L'.') + 1;
    if (table == field || !databases.contains(name.Left(table - 1))) return {};
    return FieldName{name.Mid(table, field - table - 1), name.Mid(field)};
  };
  // Comes after the repointing, as only that tells which databases were dropped; where none was,
  // the conditions are not touched.
  if (!databases.empty()) fixConditions(layer, layer, {}, {nameThere});
}

// Layers, standalone tables and pictures are changed in the open document, and one save at the end
// writes them to the same path. A throw before that leaves the file unsaved.
void swizzleMapDocument(PackageRun& run, const String& path) {
  const auto document = openedMapDocument(path);
  for (const ComPtr<IMap>& map : elementsOf(document)) {
    for (const auto& layer : layersOf(map).layers) swizzleLayer(run, *layer);
    const auto collection = query<IStandaloneTableCollection>(map);
    for (const ComPtr<IStandaloneTable>& table : elementsOf(collection)) {
      swizzleDataLayer(run, *query<IDataLayer>(table));
    }
  }
  // A picture that gets no new path is answered with an empty one.
  eachPicture(*document, [&](const String& picture) { return swizzledPath(run, picture).value_or(L""); });
  check(document->Save(VARIANT_TRUE, VARIANT_FALSE));
}

void swizzleLayerFile(PackageRun& run, const String& path) {
  ComPtr<ILayer> layer;
  check(openLayerFile(path, layer.out()));
  swizzleLayer(run, *layer);
  check(saveLayerFile(layer.get(), path));  // the old file stays until the new one is whole
}

}  // namespace

// Repoints a layer and then, by recursion, its members. The names are changed on the unwrapped
// layer, while the members are asked of the layer as it was handed in. A closed composite is left
// before anything changes; an unwalked one has its own names changed, but not its members visited.
void swizzleLayer(PackageRun& run, ILayer& layer) {
  const auto own = unwrapped(ComPtr<ILayer>(&layer));
  if (query<IClosedComposite>(&layer) || query<ILeftAloneLayer>(own)) return;
  RunningTracker::goOn();
  swizzleNames(run, own.get());
  if (query<IUnwalkedComposite>(&layer)) return;
  const auto members = query<ICompositeLayer>(&layer);
  for (const ComPtr<ILayer>& member : elementsOf(members))
    if (member) swizzleLayer(run, *member);
}

void swizzleDataLayer(PackageRun& run, IDataLayer& layer) {
  const auto other = query<ILayer>(&layer);
  // A standalone table is no ILayer and has no members, so its names are all there is to change.
  other ? swizzleLayer(run, *other) : swizzleNames(run, &layer);
}

void swizzleDocument(PackageRun& run, const String& path) {
  if (!isToolboxs(run, path))
    return warn(L"'" + path + L"' lies outside of the toolbox's folder: it still names its own data.");
  // Only .lyr, in any case of letters, is taken as a layer file; every other path is opened as a
  // map document.
  path.EndsWithNoCase(L".lyr") ? swizzleLayerFile(run, path) : swizzleMapDocument(run, path);
}

}  // namespace qiro::consolidation
