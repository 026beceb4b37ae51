// Workspaces that hold rasters.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/raster/rasterdataset.h"

namespace qiro {

struct IGeometryDef;
struct IRasterCatalog;
struct IRasterDef;

// A folder of raster files, and the workspace in memory. The origin is the lower left corner. A dataset that
// is not permanent goes with its last reference.
struct IRasterFileWorkspace : IUnknown {
  static constexpr GUID iid = "{AAE25031-35FB-11D2-B1F2-00C04F8EDEFF}"_guid;
  virtual HRESULT OpenRasterDataset(const wchar_t* name, IRasterDataset** dataset) = 0;
  virtual HRESULT CreateRasterDataset(const wchar_t* name, const wchar_t* format, IPoint* origin,
                                      std::int32_t columns, std::int32_t rows, double cellX, double cellY,
                                      std::int32_t bands, rstPixelType type, ISpatialReference* reference,
                                      VARIANT_BOOL permanent, IRasterDataset** dataset) = 0;
};

// The same with a storage definition, which may be null; for "CACHE" the origin is the upper left corner.
struct IRasterStorageDefWorkspace : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B409}"_guid;
  virtual HRESULT CreateRasterDataset(const wchar_t* name, const wchar_t* format, IPoint* origin,
                                      std::int32_t columns, std::int32_t rows, double cellX, double cellY,
                                      std::int32_t bands, rstPixelType type, ISpatialReference* reference,
                                      VARIANT_BOOL permanent, IRasterStorageDef* storage,
                                      const wchar_t* keyword, IRasterDataset** dataset) = 0;
};

// A geodatabase that stores rasters.
struct IRasterWorkspaceEx : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B40A}"_guid;
  virtual HRESULT OpenRasterDataset(const wchar_t* name, IRasterDataset** dataset) = 0;
  virtual HRESULT OpenRasterCatalog(const wchar_t* name, IRasterCatalog** catalog) = 0;
  // Without a size: it comes with the first raster that is written into it.
  virtual HRESULT CreateRasterDataset(const wchar_t* name, std::int32_t bands, rstPixelType type,
                                      IRasterStorageDef* storage, const wchar_t* keyword,
                                      IRasterDef* definition, IGeometryDef* geometry,
                                      IRasterDataset** dataset) = 0;
  virtual HRESULT CreateRasterCatalog(const wchar_t* name, IFields* fields, const wchar_t* shapeField,
                                      const wchar_t* rasterField, const wchar_t* keyword,
                                      IRasterCatalog** catalog) = 0;
};

}  // namespace qiro
