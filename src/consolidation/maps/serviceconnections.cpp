/*
 * Brings the data that a document's service definition connects to into the package, and points
 * the connections there. For each layer and table of every map, three lists are gone through:
 * data, joins and relates. Each connection is opened, copied and replaced, or left as it is when
 * its data is in the package already, lies on a server or does not open. The layers have to be
 * packed before this runs.
 */
#include "src/consolidation/maps/serviceconnections.h"

#include "platform/carto/dataconnection.h"
#include "platform/carto/servicedefinition.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/place.h"
#include "platform/text/told.h"
#include "src/consolidation/copydata.h"

namespace qiro::consolidation {
namespace {

ComPtr<IDataset> dataBehind(const PackageRun& run, const DataConnection& connection) {
  const KeptError quiet;
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  // The path is what follows the first equals sign: in 'DATABASE=C:\data' that sign is at 8, and
  // the text from 9 on is taken. Without one, Find gives -1, and the whole text is the path.
  const String path = connection.workspace.Mid(connection.workspace.Find(L'=') + 1);
  if (run.folders.hold(path) || nameOfConnection(connection, name.out()) != S_OK) return nullptr;
  // What is still on a server stays there: its layers were packed before.
  const auto workspace = told(name, &IDatasetName::get_WorkspaceName);
  if (told(workspace, &IWorkspaceName::get_Type) == qiroRemoteDatabaseWorkspace) return nullptr;
  return SUCCEEDED(name->Open(opened.out())) ? query<IDataset>(opened) : nullptr;
}

// False where it stays as it is.
bool packConnection(PackageRun& run, DataConnection& connection) {
  ComPtr<IName> name;
  const auto dataset = dataBehind(run, connection);
  if (!dataset) return false;
  RunningTracker::goOn();
  const Packed packed = copyData(run, dataset);
  if (!packed.dataset)
    throw Failure{E_FAIL, L"'" + catalogPathOf(dataset.get()).str() + L"' could not be copied."};
  // Data that is kept where it is needs no new connection.
  if (packed.isKept) return false;
  check(packed.dataset->get_FullName(name.out()));
  connection = connectionTo(name.get());
  return true;
}

void packList(PackageRun& run, IMapServiceDefinition& definition, std::int32_t map, const String& item,
              qiroConnectionList list) {
  ComPtr<IStringArray> workspaces, datasets, kinds;
  check(definition.get_Connections(map, item, list, workspaces.out(), datasets.out(), kinds.out()));
  // The three arrays run in parallel: entry i of each describes the same connection, so they are
  // changed and written back together. A list in which nothing changed is not written, and a
  // failure on the way leaves the definition's list as it was.
  StringArray places(workspaces.get()), names(datasets.get()), types(kinds.get());
  bool isChanged = false;
  for (int i = 0; i < places.GetCount(); ++i) {
    DataConnection connection{places[i], names[i], types[i], L""};
    if (!packConnection(run, connection)) continue;
    places[i] = connection.workspace, names[i] = connection.dataset, types[i] = connection.kind;
    isChanged = true;
  }
  if (!isChanged) return;
  check(places.copyTo(workspaces.out()));
  check(names.copyTo(datasets.out()));
  check(types.copyTo(kinds.out()));
  check(query<IMapServiceDefinitionEdit>(&definition)
            ->put_Connections(map, item, list, workspaces.get(), datasets.get(), kinds.get()));
}

}  // namespace

void packConnections(PackageRun& run, IMapDocument& document) {
  const auto definition = create<IMapServiceDefinition>(CLSID_MapServiceDefinition);
  ComPtr<IStringArray> maps, layers, tables;
  if (!definition) throw E_FAIL;
  // Names and ids below are read from this document, so it has to be set first.
  check(definition->putref_Document(&document));
  check(definition->get_MapNames(maps.out()));
  for (std::int32_t map = 0; map < StringArray(maps.get()).GetCount(); ++map) {
    check(definition->get_LayerIds(map, layers.out()));
    check(definition->get_TableIds(map, tables.out()));
    for (const StringArray& items : {StringArray(layers.get()), StringArray(tables.get())})
      for (const String& item : items)
        for (const auto list : {qiroConnectionsToData, qiroConnectionsOfJoins, qiroConnectionsOfRelates})
          packList(run, *definition, map, item, list);
  }
}

}  // namespace qiro::consolidation
