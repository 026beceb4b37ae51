// Maps, globes and layers on their way into the package: each gets a copy that shows the packaged data.
#pragma once

#include "platform/carto/layer.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// `withToolboxes`, `withTools`: also the data of the document's toolboxes, and of the tools that are stored
// in it.
void copyMapDocuments(PackageRun& run, const StringArray& documents, bool withToolboxes, bool withTools);
void copyGlobeDocuments(PackageRun& run, const StringArray& documents);
void copyLayers(PackageRun& run, IArray& layers);
// A layer as a layer file in the release folder. Answers the file's path.
String copyLayerToFile(PackageRun& run, ILayer& layer, const String& sourcePath);

// A map document or layer file at its place in the package, pointed at the data there. After a warning,
// layers whose data is lost go along without it, and a file that cannot be read as it is.
void copyDocument(PackageRun& run, const String& path, const String& target);

// Point a layer and those in it, or one table, at the server's data. What the server does not have stays.
void swizzleLayer(PackageRun& run, ILayer& layer);
void swizzleDataLayer(PackageRun& run, IDataLayer& layer);
// A map document or layer file in the toolbox's folder, in its place; a warning names those that lie
// elsewhere.
void swizzleDocument(PackageRun& run, const String& path);

}  // namespace qiro::consolidation
