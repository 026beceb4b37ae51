// Operations on rasters and raster datasets that whoever makes raster outputs needs: cell sizes in other
// systems, and what goes from one raster to another beside its cells.
#pragma once

#include "platform/raster/raster.h"

namespace qiro {

struct IName;

// Replaces both sizes by the size that the extent's cells have once projected: the distance between two
// opposite corners by the cells on the diagonal. A failure leaves them as they were.
HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* target, double& cellX, double& cellY);

// What a raster has beside its cells goes over to a new, empty dataset: NoData value and metadata. A dataset
// that was made without a size gets that of the raster too.
HRESULT AlterRasterProperties(IRaster* raster, IRasterDataset* dataset);
HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterDataset* dataset);
// The value attribute table, with its counts made anew where the raster shows only a part of its source.
HRESULT CopyVAT(ITable* table, IRaster* raster, IRasterDataset* dataset);
HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target);

struct RasterUtil {
  static rstPixelType ConvertPixelType(const wchar_t* keyword) { return pixelTypeOf(keyword); }
  // Non-zero when both hold the same cells, as far as their sizes and types tell, and the source's first
  // band has statistics.
  static int CanCopyStats(IRasterDataset* source, IRasterDataset* target);
  // The folder, geodatabase or file at a path; a failure and null when there is no raster.
  static HRESULT OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset);
  // ".../services/elevation/ImageServer", with or without something behind it.
  static int IsImageServiceURL(const wchar_t* url);
  // Without a client for image servers there is none to use: S_FALSE and null.
  static HRESULT GetImageProcessingServerObject(const wchar_t* server, const wchar_t* user,
                                                const wchar_t* password, const wchar_t* extra, IName** name);
  static HRESULT GetImageProcessingServerObject(IPropertySet* server, const wchar_t* extra, IName** name);
};

}  // namespace qiro
