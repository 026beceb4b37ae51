// Stored rasters: files in folders, rasters of geodatabases, rasters in memory.
//
// A raster dataset answers IRasterDataset, IDataset, IGeoDataset, IRasterBandCollection and IMetadataAccess,
// and the interfaces below. Every opening gives an object of its own, with an open file of its own.
#pragma once

#include "platform/raster/raster.h"

namespace qiro {

struct IPoint;
struct ITrackCancel;
struct IWorkspace;

// How a new raster is stored. What is not set is left to the format.
struct IRasterStorageDef : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B405}"_guid;
  virtual HRESULT get_Origin(IPoint** origin) = 0;  // the upper left corner; null when not set
  virtual HRESULT putref_Origin(IPoint* origin) = 0;
  virtual HRESULT get_CellSize(IPnt** size) = 0;  // null when not set
  virtual HRESULT putref_CellSize(IPnt* size) = 0;
  virtual HRESULT get_TileWidth(std::int32_t* cells) = 0;
  virtual HRESULT put_TileWidth(std::int32_t cells) = 0;
  virtual HRESULT get_TileHeight(std::int32_t* cells) = 0;
  virtual HRESULT put_TileHeight(std::int32_t cells) = 0;
  virtual HRESULT get_PyramidLevel(std::int32_t* count) = 0;
  virtual HRESULT put_PyramidLevel(std::int32_t count) = 0;
  virtual HRESULT get_PyramidResampling(rstResamplingTypes* method) = 0;
  virtual HRESULT put_PyramidResampling(rstResamplingTypes method) = 0;
  virtual HRESULT get_CompressionType(std::int32_t* type) = 0;  // qiroRasterCompression
  virtual HRESULT put_CompressionType(std::int32_t type) = 0;
  virtual HRESULT get_CompressionQuality(std::int32_t* quality) = 0;
  virtual HRESULT put_CompressionQuality(std::int32_t quality) = 0;
  virtual HRESULT get_CreationOptions(BSTR* options) = 0;
  virtual HRESULT put_CreationOptions(const wchar_t* options) = 0;
};
inline constexpr CLSID CLSID_RasterStorageDef = "{82ABC602-67F9-4042-BEE1-645B0139FD70}"_guid;

enum qiroRasterCompression : std::int32_t {
  qiroCompressionNone = 0,
  qiroCompressionLZ77 = 1,
  qiroCompressionJPEG = 2,
  qiroCompressionJPEG2000 = 4,
  qiroCompressionLERC = 12,  // the quality is the precision in millionths
};

struct IRasterDataset : IUnknown {
  static constexpr GUID iid = "{7ACA3D01-0629-11D2-8D24-0000F8780535}"_guid;
  virtual HRESULT get_Format(BSTR* format) = 0;  // a keyword of formats.h
  virtual HRESULT get_CompletePath(BSTR* path) = 0;
  virtual HRESULT get_CompressionType(BSTR* type) = 0;
  virtual HRESULT get_StorageDef(IRasterStorageDef** definition) = 0;  // a copy
  virtual HRESULT CreateFullRaster(IRaster** raster) = 0;              // all bands, cells as they are
};

struct IRasterDatasetEdit : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B406}"_guid;
  virtual HRESULT putref_ColorMap(IRasterColorMap* colors) = 0;
  virtual HRESULT putref_KeyProperties(IRasterKeyProperties* properties) = 0;
  virtual HRESULT ComputeStatistics(VARIANT_BOOL approximate) = 0;
  virtual HRESULT DeleteStatistics() = 0;
  // Copies the table's rows beside the raster; null removes them.
  virtual HRESULT putref_AttributeTable(ITable* table) = 0;
};

struct IRasterPyramid : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B407}"_guid;
  virtual HRESULT get_IsPresent(VARIANT_BOOL* present) = 0;
  // `levels`: -1 for as many as make sense. Whoever stops the build leaves no pyramids.
  virtual HRESULT Build(std::int32_t levels, rstResamplingTypes resampling, std::int32_t compression,
                        std::int32_t quality, VARIANT_BOOL skipFirst, ITrackCancel* cancel) = 0;
};

struct IRasterStatisticsCompute : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B408}"_guid;
  // Looks at every skipX-th column and skipY-th row. `ignored`: an array of whole numbers, or empty.
  virtual HRESULT Compute(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                          ITrackCancel* cancel) = 0;
};

// Writes all cells. An existing raster of the name is replaced when the new one is whole, not before.
struct IRasterSaveAs : IUnknown {
  static constexpr GUID iid = "{BA3968E7-A18B-416D-8140-E4A06068CF1B}"_guid;
  virtual HRESULT SaveAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                         IRasterStorageDef* storage, IRasterDataset** saved) = 0;
};

// A dataset that was made for the moment goes with its last reference, unless it is made permanent.
struct ITemporaryDataset : IUnknown {
  static constexpr GUID iid = "{C9E5B7D0-3758-11D4-A421-0004AC1B1D86}"_guid;
  virtual HRESULT Flush() = 0;  // all that was written reaches the file
  virtual HRESULT IsTemporary(VARIANT_BOOL* temporary) = 0;
  virtual HRESULT MakePermanentAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                                  IRasterDataset** saved) = 0;
};

// Writes a raster into a workspace in several threads. What is there under the name stays until the new
// raster is whole, also when the work is stopped.
struct RasterCopy {
  IRaster* raster = nullptr;
  const wchar_t* name = nullptr;
  IWorkspace* workspace = nullptr;
  const wchar_t* format = nullptr;       // a keyword
  IRasterStorageDef* storage = nullptr;  // may be null
  std::int32_t instances = 1;            // 0 counts as 1
  ITrackCancel* cancel = nullptr;
};
HRESULT copyRaster(const RasterCopy& copy, IRasterDataset** saved);
// Gives an empty dataset the cells of a raster, and its size where it has none.
HRESULT fillRaster(IRaster* raster, IRasterDataset* target, std::int32_t instances, ITrackCancel* cancel);

}  // namespace qiro
