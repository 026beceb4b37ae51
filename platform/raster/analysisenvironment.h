// The environment of a raster analysis: where its cells lie, and how its outputs are stored.
//
//   const auto environment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
//   environment->SetCellSize(qiroGivenSetting, Variant(30.0));
//
// A cell size or extent is given, or follows from the inputs: the setting's kind tells how. A new environment
// takes the largest cell size and the intersection of the extents.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IDEGeoDataset;
struct IEnvelope;
struct IGeoDataset;
struct ISpatialReference;
struct IWorkspace;

enum AnalysisSettingKind : std::int32_t {
  qiroLargestCellSize = 1,
  qiroSmallestCellSize = 2,
  qiroUnionOfExtents = 1,
  qiroIntersectionOfExtents = 2,
  qiroGivenSetting = 3,
};
enum qiroOverwriteSetting : std::int32_t { qiroMayOverwrite = 1, qiroMayNotOverwrite = 3 };

struct IRasterAnalysisEnvironment : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B423}"_guid;
  virtual HRESULT putref_OutSpatialReference(ISpatialReference* reference) = 0;  // null for none
  // Values count for the kind qiroGivenSetting alone: a number, an envelope. Null, or VT_ERROR, is none.
  virtual HRESULT SetCellSize(std::int32_t kind, const VARIANT* size) = 0;
  virtual HRESULT GetCellSize(std::int32_t* kind, double* size) = 0;  // 0 when it is not given
  virtual HRESULT SetExtent(std::int32_t kind, const VARIANT* extent, const VARIANT* snapRaster) = 0;
  virtual HRESULT GetExtent(std::int32_t* kind, IEnvelope** extent) = 0;  // null when it is not given
  // Whether tools and snap rasters, and not the user, made the extent what it is.
  virtual HRESULT get_ExtentIsDerived(VARIANT_BOOL* derived) = 0;
  virtual HRESULT put_ExtentIsDerived(VARIANT_BOOL derived) = 0;
  virtual HRESULT get_OutWorkspace(
      IWorkspace** workspace) = 0;  // the folder for temporary files if none is set
  virtual HRESULT putref_OutWorkspace(IWorkspace* workspace) = 0;

  virtual HRESULT get_Overwrite(std::int32_t* setting) = 0;  // qiroOverwriteSetting
  virtual HRESULT put_Overwrite(std::int32_t setting) = 0;
  virtual HRESULT get_ConfigKeyword(BSTR* keyword) = 0;
  virtual HRESULT put_ConfigKeyword(const wchar_t* keyword) = 0;
  virtual HRESULT GetCompression(std::int32_t* type, std::int32_t* quality) = 0;
  virtual HRESULT PutCompression(std::int32_t type, std::int32_t quality) = 0;
  virtual HRESULT GetPyramid(std::int32_t* levels, std::int32_t* resampling, VARIANT_BOOL* skipFirst) = 0;
  virtual HRESULT PutPyramid(std::int32_t levels, std::int32_t resampling, VARIANT_BOOL skipFirst) = 0;
  virtual HRESULT GetStatistics(VARIANT_BOOL* calculate, std::int32_t* skipX, std::int32_t* skipY,
                                BSTR* ignored) = 0;
  virtual HRESULT PutStatistics(VARIANT_BOOL calculate, std::int32_t skipX, std::int32_t skipY,
                                const wchar_t* ignored) = 0;
  virtual HRESULT GetTileSize(std::int32_t* width, std::int32_t* height) = 0;
  virtual HRESULT PutTileSize(std::int32_t width, std::int32_t height) = 0;

  virtual HRESULT CopySettings(IRasterAnalysisEnvironment* from) = 0;  // all of them
};

struct IAnalysisEnvironmentReader : IUnknown {
  static constexpr GUID iid = "{3297E9C8-93A1-11D2-9F33-00C04F8ED1D7}"_guid;
  virtual HRESULT get_OutSpatialReference(ISpatialReference** reference) = 0;  // null for none
};

// Datasets that rule the cells. Settings name them by their elements; they are opened before the work begins.
// All may be null.
struct IAnalysisEnvironmentExtended : IUnknown {
  static constexpr GUID iid = "{A120686C-2FF5-11D3-9F4B-00C04F8ED1D7}"_guid;
  virtual HRESULT get_SnapRaster(IGeoDataset** raster) = 0;
  virtual HRESULT putref_SnapRaster(IGeoDataset* raster) = 0;
  virtual HRESULT get_SnapRasterElement(IDEGeoDataset** element) = 0;
  virtual HRESULT putref_SnapRasterElement(IDEGeoDataset* element) = 0;
  virtual HRESULT get_Mask(IGeoDataset** mask) = 0;
  virtual HRESULT putref_Mask(IGeoDataset* mask) = 0;
  virtual HRESULT get_MaskElement(IDEGeoDataset** element) = 0;
  virtual HRESULT putref_MaskElement(IDEGeoDataset* element) = 0;
  virtual HRESULT get_CellSizeDataset(IGeoDataset** dataset) = 0;
  virtual HRESULT putref_CellSizeDataset(IGeoDataset* dataset) = 0;
};
// IRasterAnalysisEnvironment, IAnalysisEnvironmentReader, IAnalysisEnvironmentExtended, IClone
inline constexpr CLSID CLSID_RasterAnalysisEnvironment = "{3549C4F9-F9C2-11D3-9F64-00C04F8ED1D7}"_guid;

// Inputs that compute their own cell size or extent are told first how it is meant.
struct ICellSizeKindReceiver : IUnknown {
  static constexpr GUID iid = "{E5E1CB4D-CD2D-4C3F-AD66-2D4F4B7A536B}"_guid;
  virtual HRESULT put_CellSizeKind(std::int32_t kind) = 0;
};
struct IExtentKindReceiver : IUnknown {
  static constexpr GUID iid = "{96DDF146-0309-4ED5-9064-DB88A40A3E03}"_guid;
  virtual HRESULT put_ExtentKind(std::int32_t kind) = 0;
};

}  // namespace qiro
