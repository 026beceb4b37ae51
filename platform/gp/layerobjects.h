// Layers and tables of a map as values: with the rows that they show, and of them those that are selected.
// CLSID_GPUtilities offers it.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/gp/utilities.h"
#include "platform/gp/value.h"

namespace qiro {

struct IGPLayerObjects : IUnknown {
  static constexpr GUID iid = "{7E1B0A4C-2F0B-4E0B-9B5A-6C1D4C9D3B52}"_guid;
  // Null for an object that is neither.
  virtual HRESULT MakeValueOfLayer(IUnknown* object, IGPValue** value) = 0;
  // The one that a value means, which others may be called like: its own, else one that answers to its text and shows the
  // data that the value knows. Null for none.
  virtual HRESULT FindLayerMeant(IGPValue* value, IUnknown** object) = 0;
};

// Null also where what is meant is of another kind.
template <class Kind>
ComPtr<Kind> layerMeantBy(IGPValue* value) {
  ComPtr<IUnknown> found;
  if (const auto layers = create<IGPLayerObjects>(CLSID_GPUtilities))
    layers->FindLayerMeant(value, found.out());
  return query<Kind>(found);
}

}  // namespace qiro
