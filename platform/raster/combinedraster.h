// Bands of several rasters as one. A new one has no bands; the first that is appended gives it its cells, all
// others are brought there. It answers what all rasters do (raster.h).
//
//   const auto bands = create<IRasterBandCollection>(CLSID_CombinedRaster);
//   bands->AppendBands(query<IRasterBandCollection>(raster).get());
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct IEnvelope;

struct IRasterExtentSetter : IUnknown {
  static constexpr GUID iid = "{4B7B1BD0-A705-11D2-8E30-00A0249480F0}"_guid;
  virtual HRESULT putref_Extent(IEnvelope* extent) = 0;  // the cells keep their size
};
inline constexpr CLSID CLSID_CombinedRaster = "{4606F170-B47D-11D2-9F3B-00C04F8ED1D7}"_guid;

}  // namespace qiro
