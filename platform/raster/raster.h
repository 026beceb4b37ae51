// Rasters: grids of cells in bands, as a tool passes them on.
//
// A raster is lazy. Its extent, size, reference, pixel type, NoData value and resampling are wishes until
// somebody reads or saves it; then one pass over the source does it all. It answers IRaster, IRasterProps,
// IRasterBandCollection, IRasterSaveAs and IGeoDataset.
//
//   ComPtr<IRaster> raster;
//   RETURN_IF_FAILED(dataset->CreateFullRaster(raster.out()));
//   RETURN_IF_FAILED(query<IRasterProps>(raster)->putref_SpatialReference(metric.get()));
//   RETURN_IF_FAILED(query<IRasterSaveAs>(raster)->SaveAs(L"metric.tif", folder, L"TIFF", nullptr, saved));
#pragma once

#include <memory>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/raster/pixeltype.h"

namespace qiro {

struct IEnvelope;
struct IPnt;
struct IPropertySet;
struct IRasterDataset;
struct ISpatialReference;
struct ITable;

enum rstResamplingTypes : std::int32_t {
  RSP_NearestNeighbor = 0,
  RSP_BilinearInterpolation = 1,
  RSP_CubicConvolution = 2
};

// What a file tells about its cells beside them, as names with texts. Opaque: it is taken from one raster
// and handed to another.
struct IRasterKeyProperties : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B401}"_guid;
  virtual HRESULT get_Properties(IPropertySet** properties) = 0;
};

// The colours of whole values from 0 upwards, each as 0xAABBGGRR.
struct IRasterColorMap : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B402}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Color(std::int32_t value, std::uint32_t* color) = 0;
};

struct IRaster : IUnknown {
  static constexpr GUID iid = "{AEEC7D31-1533-11D2-8D25-0000F8780535}"_guid;
  virtual HRESULT get_ResampleMethod(rstResamplingTypes* method) = 0;
  virtual HRESULT put_ResampleMethod(rstResamplingTypes method) = 0;
  virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;  // where the cells come from; may be null
  virtual HRESULT get_AttributeTable(ITable** table) = 0;           // may be null
  virtual HRESULT get_KeyProperties(IRasterKeyProperties** properties) = 0;
  virtual HRESULT get_ColorMap(IRasterColorMap** colors) = 0;  // may be null
};

// Setting one of them changes nothing else: after another extent set the columns and rows too.
struct IRasterProps : IUnknown {
  static constexpr GUID iid = "{31E5FF30-2DAD-11D3-A3F6-0004AC1B1D86}"_guid;
  virtual HRESULT get_Extent(IEnvelope** extent) = 0;  // in the raster's reference
  virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
  virtual HRESULT get_Width(std::int32_t* columns) = 0;
  virtual HRESULT put_Width(std::int32_t columns) = 0;
  virtual HRESULT get_Height(std::int32_t* rows) = 0;
  virtual HRESULT put_Height(std::int32_t rows) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  // The raster is projected when it is read. Extent and size follow until they are set themselves.
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT get_PixelType(rstPixelType* type) = 0;
  virtual HRESULT put_PixelType(rstPixelType type) = 0;
  virtual HRESULT get_NoDataValue(VARIANT* value) = 0;  // VT_EMPTY for none
  // Missing cells get the new value; of an array the first one counts for all bands.
  virtual HRESULT put_NoDataValue(const VARIANT& value) = 0;
  virtual HRESULT get_MeanCellSize(IPnt** size) = 0;
};

struct IRasterStatistics : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B403}"_guid;
  virtual HRESULT get_Minimum(double* value) = 0;
  virtual HRESULT get_Maximum(double* value) = 0;
  virtual HRESULT get_Mean(double* value) = 0;
  virtual HRESULT get_StandardDeviation(double* value) = 0;
};

// One band. It answers IDataset and IGeoDataset too; its name is "Band_1" unless the file gives it one (bandnames.h).
struct IRasterBand : IUnknown {
  static constexpr GUID iid = "{31E6C041-EC46-11D1-8D21-0000F8780535}"_guid;
  virtual HRESULT get_RasterDataset(IRasterDataset** dataset) = 0;  // may be null
  virtual HRESULT get_AttributeTable(ITable** table) = 0;           // may be null
  virtual HRESULT HasColorMap(VARIANT_BOOL* has) = 0;
  virtual HRESULT HasStatistics(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_Statistics(IRasterStatistics** statistics) = 0;  // null when there are none
  virtual HRESULT get_PixelType(rstPixelType* type) = 0;
};
struct IEnumRasterBand : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B404}"_guid;
  virtual HRESULT Next(IRasterBand** band) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IRasterBandCollection : IUnknown {
  static constexpr GUID iid = "{7ACA3D10-0629-11D2-8D24-0000F8780535}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Item(std::int32_t index, IRasterBand** band) = 0;  // from 0
  virtual HRESULT FindBand(const wchar_t* name, IRasterBand** band) = 0;
  virtual HRESULT get_Bands(IEnumRasterBand** bands) = 0;
  // Of rasters only. A band with another grid is brought to that of the first one.
  virtual HRESULT AppendBand(IRasterBand* band) = 0;
  virtual HRESULT AppendBands(IRasterBandCollection* bands) = 0;
};

namespace raster {
class CellSource;
}
// The cells of a raster or a band as they will be delivered; null for an object that has none.
std::shared_ptr<raster::CellSource> cellsOf(IUnknown* raster);
// The same for who counts or shows values: cells that a mask of the file hides come as missing ones.
std::shared_ptr<raster::CellSource> numbersWithoutHidden(IRaster* raster);
// Whether the cells of a raster or a band are whole numbers. Those of 64 bits are shown as others.
bool hasWholeNumbers(IUnknown* raster);
// Whether they are codes, which have no mean: a table of colours or of values says what they stand for.
bool hasCodes(IRaster* raster);
// What numbers stand for where a file packs them: 1750 by a scale of 0.1 is 175. Codes stand for themselves.
struct Packing {
  double scale = 1, offset = 0;
};
Packing packingOf(IRaster* raster);  // of its first band
// Whether a raster shows the cells of its dataset, all of them and as they are stored.
bool showsStoredCells(IRaster* raster);
// A raster whose cells are computed when they are read. `origin`, which may be null, is the raster that
// colours, properties and metadata are taken from.
ComPtr<IRaster> rasterOf(std::shared_ptr<raster::CellSource> cells, IRaster* origin = nullptr);
// The picture of a raster, in four bands: red, green, blue and opacity. Where the raster has an opacity of its own, the
// picture hides no more.
ComPtr<IRaster> pictureOf(std::shared_ptr<raster::CellSource> picture, IRaster* shown);

}  // namespace qiro
