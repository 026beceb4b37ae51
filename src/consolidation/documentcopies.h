// Maps, globes and layers on their way into the package: each gets a copy that shows the packaged data.
#pragma once

#include "platform/carto/datalayer.h"
#include "platform/carto/layer.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

// `withToolboxes`, `withTools`: also the data of the document's toolboxes, and of the tools that are stored
// in it.
void copyMapDocuments(Session& session, const StringArray& documents, bool withToolboxes, bool withTools);
void copyGlobeDocuments(Session& session, const StringArray& documents);
void copyLayers(Session& session, IArray& layers);
// A layer as a layer file in the release folder. Answers the file's path.
String copyLayerToFile(Session& session, ILayer& layer, const String& sourcePath);

// Point a layer and those in it, or one table, at the server's data.
void swizzleLayer(Session& session, ILayer& layer);
void swizzleDataLayer(Session& session, IDataLayer& layer);

}  // namespace qiro::consolidation
