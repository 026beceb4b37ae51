/*
 * Reads the extent, reference, cell size, size, pixel type, band count and colours of a raster
 * into one RasterShape.
 */
#include "src/toolbase/raster/rastershape.h"

#include "platform/com/answer.h"

namespace qiro::raster {

// The first property that cannot be read ends the work with its error, and those after it keep
// their earlier values. Use the shape only after S_OK.
HRESULT readShape(IRaster* raster, RasterShape& shape) {
  const auto properties = query<IRasterProps>(raster);
  const auto bands = query<IRasterBandCollection>(raster);
  ComPtr<IPnt> cell;
  ComPtr<IRasterColorMap> colors;
  if (!properties || !bands) return E_POINTER;
  RETURN_IF_FAILED(properties->get_Extent(shape.extent.out()));
  RETURN_IF_FAILED(properties->get_SpatialReference(shape.reference.out()));
  RETURN_IF_FAILED(properties->get_MeanCellSize(cell.out()));
  RETURN_IF_FAILED(properties->get_Width(&shape.columns));
  RETURN_IF_FAILED(properties->get_Height(&shape.rows));
  RETURN_IF_FAILED(properties->get_PixelType(&shape.type));
  RETURN_IF_FAILED(bands->get_Count(&shape.bands));
  cell->get_X(&shape.cellX);
  cell->get_Y(&shape.cellY);
  shape.box = envelopeOf(shape.extent.get());
  // A raster without a colour map is no failure: the result of get_ColorMap only decides this
  // flag.
  shape.hasColors = toVariantBool(SUCCEEDED(raster->get_ColorMap(colors.out())) && colors);
  return S_OK;
}

}  // namespace qiro::raster
