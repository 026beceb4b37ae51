// How the data of a layer was named when a tool made the layer: "lots.shp", "in_memory/lots". Layers of an
// application have none.
#pragma once

#include "platform/com/comptr.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {

struct ILayerWords : IUnknown {
  static constexpr GUID iid = "{5E0B8C7D-0B64-4C41-8D0C-7A35D2E19F40}"_guid;
  virtual HRESULT get_Words(BSTR* words) = 0;
  virtual HRESULT put_Words(const wchar_t* words) = 0;
  // Closes its data until somebody needs it again. What is selected stays selected.
  virtual HRESULT LetGoOfData() = 0;
  // The layer goes over to another process's "in_memory", which has the same data.
  virtual HRESULT LetGoOfMemory() = 0;
};

// Whether layers that tools have made for this thread have their data open, whoever holds them: a script by name, or a result.
bool areLayersOpen();
// Closes it. False where something stood in the way that may be gone soon, as somebody who writes there.
bool letGoOfLayers();

// Its name goes over to the next one that a tool makes of such data.
inline bool isMadeByTool(IUnknown* layer) { return !told(layer, &ILayerWords::get_Words).IsEmpty(); }

}  // namespace qiro
