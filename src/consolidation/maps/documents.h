// Documents of maps and globes, packed with the data of their layers.
//
// The source is only read. Its copy shows the same from wherever the package goes: it is written last, when
// everything that it names lies in the package. What the document's own user has beside it, its metadata,
// comes along without what names this machine.
#pragma once

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// What the document keeps of tools: its toolboxes and the results of tools that ran.
struct WithTools {
  bool toolboxes = false, results = false;
};

// `target`: the copy's path; empty for one of the document's name in the release folder.
void packMapDocument(PackageRun& run, const String& document, const String& target = {},
                     const WithTools& tools = {});
void packGlobeDocument(PackageRun& run, const String& document, const String& target = {});
void recordGlobe(PackageRun& run, const String& document);

// The steps of a map document, for those who choose its layers themselves.
ComPtr<IMapDocument> openedMapDocument(const String& path);
ComPtr<IGlobeDocument> openedGlobeDocument(const String& path);
void packTableInPlace(PackageRun& run, const ComPtr<IStandaloneTable>& table);
void finishMapDocument(PackageRun& run, IMapDocument& document, const String& source, const String& target,
                       const WithTools& tools);

// Where the copy of a document goes that nobody has chosen a place for: two of one name from different
// folders get names of their own.
String placeInRelease(PackageRun& run, const String& document);
void packMetadata(PackageRun& run, const String& source, const String& copy);

}  // namespace qiro::consolidation
