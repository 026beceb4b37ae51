// Layers and tables of a map as values: with the rows that they show, and of them those that are selected.
// CLSID_GPUtilities offers it.
#pragma once

#include "platform/gp/value.h"

namespace qiro {

struct IGPLayerObjects : IUnknown {
  static constexpr GUID iid = "{7E1B0A4C-2F0B-4E0B-9B5A-6C1D4C9D3B52}"_guid;
  // Null for an object that is neither.
  virtual HRESULT MakeValueOfLayer(IUnknown* object, IGPValue** value) = 0;
};

}  // namespace qiro
