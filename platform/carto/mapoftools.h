// The map in which tools find layers and tables by their names: the application's, unless somebody works for another
// one, as whoever packs a document that is not open.
//
//   const MapOfTools::Part part(*document);   // for the thread, and all that work for it
#pragma once

#include "platform/carto/map.h"
#include "platform/com/array.h"
#include "platform/com/caller.h"

namespace qiro {

class MapOfTools {
 public:
  static ComPtr<IMap> ofThread();       // null where the application's counts
  static ComPtr<IMap> ofApplication();  // null for none
  static void putOfApplication(IMap* map);
  static void close(IMap* map);  // by whoever closes its document: from then on it is not the application's

  class Part {
   public:
    explicit Part(IMapDocument& document);  // the layers of all its maps
    Part(IArray* layers, IArray* tables);

   private:
    const OfCaller<const ComPtr<IMap>>::Scope scope_;
  };
};

}  // namespace qiro
