/*
 * Opens documents of maps and globes, has their layers and tables packed, and saves them under a
 * new path. A map goes through packMapDocument: layers and tables first, then finishMapDocument
 * with pictures, saving, toolboxes and metadata. Those who pick the layers themselves call the
 * opening and finishing steps on their own. The open document is changed in memory and saved to
 * the copy's path, so the packing has to be done before SaveAs.
 */
#include "src/consolidation/maps/documents.h"

#include "platform/carto/map.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "qiro/support/texthelpers.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/maps/inputs.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/pictures.h"
#include "src/consolidation/maps/serviceconnections.h"
#include "src/consolidation/maps/toolboxstate.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/takeninhand.h"

namespace qiro::consolidation {
namespace {

template <class Document>
ComPtr<Document> opened(REFCLSID classId, const String& path) {
  const auto document = create<Document>(classId);
  if (!document) throw E_FAIL;
  // Has to be set before Open, which would otherwise be free to connect the layers to their data.
  check(query<IPreOpenSetting>(document)->put_ConnectsToData(VARIANT_FALSE));
  check(document->Open(path, L""));
  return document;
}

void packTablesOf(PackageRun& run, IMap& map) {
  const auto tables = query<IStandaloneTableCollection>(&map);
  std::int32_t count = 0;
  if (tables) check(tables->get_Count(&count));
  // Counting down keeps the places of those still to come valid, even if a table leaves the
  // collection. A map without tables leaves the count at 0.
  while (count-- > 0) {
    ComPtr<IStandaloneTable> table;
    check(tables->get_Table(count, table.out()));
    packTableInPlace(run, table);
  }
}

}  // namespace

String placeInRelease(PackageRun& run, const String& document) {
  return freeFile(run.folders.release(), FileSystemPath(document).GetFile());
}

void packMetadata(PackageRun& run, const String& source, const String& copy) {
  // The metadata of "town.mxd" is "town.mxd.xml": the ending is added to the whole name, not put
  // in place of the old one. Without such a file nothing happens.
  const String metadata = source + L".xml";
  if (FileExists(metadata.view()) && mayBring(run, metadata)) copyFileAsItMayTravel(metadata, copy + L".xml");
}

ComPtr<IMapDocument> openedMapDocument(const String& path) {
  return opened<IMapDocument>(CLSID_MapDocument, path);
}

ComPtr<IGlobeDocument> openedGlobeDocument(const String& path) {
  return opened<IGlobeDocument>(CLSID_GlobeDocument, path);
}

void packTableInPlace(PackageRun& run, const ComPtr<IStandaloneTable>& table) {
  // The clone serves as the source, with what the table said before, while the document's own
  // table is the one to be packed.
  ComPtr<IUnknown> clone;
  check(CloneObject(table.get(), clone.out()));
  packTable(run, query<IStandaloneTable>(clone), table);
}

void packMapDocument(PackageRun& run, const String& path, const String& target, const WithTools& tools) {
  const bool isService = path.EndsWithNoCase(L".msd");
  // Lives until the document is saved, so it covers the layers, the tables and the finishing.
  const KeepingLostLayers keeping(run, isService);
  const auto document = openedMapDocument(path);
  for (const ComPtr<IMap>& map : elementsOf(document)) {
    packLayers(run, layersOf(map), map.get());
    packTablesOf(run, *map);
  }
  if (isService) packConnections(run, *document);
  finishMapDocument(run, *document, path, target, tools);
}

void finishMapDocument(PackageRun& run, IMapDocument& document, const String& source, const String& target,
                       const WithTools& tools) {
  packPictures(run, document);
  RunningTracker::goOn();
  const String copy = target.IsEmpty() ? placeInRelease(run, source) : target;
  {
    // The block ends this right after saving: the steps below work without it.
    const TravellingFolder package(run.folders.package());
    // The option is turned round: with keepAllByReference set, the flag passed is false.
    check(document.SaveAs(copy, toVariantBool(!run.options.keepAllByReference), VARIANT_FALSE));
  }
  // The state of the toolboxes goes to the saved copy, so it waits for SaveAs.
  packToolboxState(run, source, copy, tools);
  packMetadata(run, source, copy);
}

void recordGlobe(PackageRun& run, const String& path) {
  for (const auto& layer : layersOf(openedGlobeDocument(path)).layers) recordInputs(run, layer.get());
}

void packGlobeDocument(PackageRun& run, const String& path, const String& target) {
  const auto document = openedGlobeDocument(path);
  // A globe has no map to hand over, hence the null.
  packLayers(run, layersOf(document), nullptr);
  RunningTracker::goOn();
  const String copy = target.IsEmpty() ? placeInRelease(run, path) : target;
  const TravellingFolder package(run.folders.package());
  check(document->SaveAs(copy, VARIANT_TRUE, VARIANT_FALSE));
  packMetadata(run, path, copy);
}

}  // namespace qiro::consolidation
