// The map of the application that runs tools, where there is one, or the one that the thread works for instead
// (platform/carto/mapoftools.h). Tools find its layers by their names.
#pragma once

#include "platform/carto/map.h"
#include "platform/geodatabase/place.h"
#include "platform/text/string.h"

namespace qiro {

ComPtr<IMap> applicationMap();             // null for none
bool isInOpenMap(IUnknown* layerOrTable);  // the application's, whatever this thread works for
std::uint64_t whenMapWasOpened();          // or closed, by nextEvent

// The first of that name: the map's own layers come before those in groups, and all before those whose data is gone.
// `data`: only those that show this.
ComPtr<ILayer> applicationLayer(const String& name, const Place& data = {});
ComPtr<IStandaloneTable> applicationTable(const String& name, const Place& data = {});
// "Town\\Dots" for a layer in a group where "Dots" means one of the map's own, which is no group itself.
String nameInMap(IUnknown* layerOrTable);

}  // namespace qiro
