// GPRARenderer: renderers for the outputs of raster tools, coloured by a ramp of the style gallery.
//
//   Variant renderer;
//   GPRARenderer().GetClassifiedSymbology(slope, L"Slope", renderer.out(), false, 6, CLSID_Quantile);
//
// Each call makes a renderer that is up to date with the raster and hands it out as VT_UNKNOWN. A name that
// the gallery has not gives its first ramp. A failure leaves the VARIANT as it was. IRasterPicture
// (platform/carto/renderer.h) shows the raster in the renderer's colours.
#pragma once

#include "platform/carto/renderer.h"

namespace qiro {

class GPRARenderer {
 public:
  // `method`: an id of a classification method. With `reverse` the first class has the ramp's last colour.
  HRESULT GetClassifiedSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* renderer, bool reverse,
                                 std::int32_t classCount, GUID method);
  // A colour for each value of a field; null or an empty text for the values of the cells.
  HRESULT GetUniqueSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* renderer, bool reverse,
                             const wchar_t* field);
  HRESULT GetStretchSymbology(IRaster* raster, const wchar_t* rampName, VARIANT* renderer,
                              qiroRasterStretchTypesEnum stretchType, bool invert);
};

}  // namespace qiro
