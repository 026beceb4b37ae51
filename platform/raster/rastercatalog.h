// A raster catalog: a table whose rows are rasters. It answers ITable, IFeatureClass and IDataset too.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

struct ISpatialReference;

struct IRasterCatalog : IUnknown {
  static constexpr GUID iid = "{61C6C610-2F8E-4D8D-A5B6-5C77E5545633}"_guid;
  virtual HRESULT get_RasterFieldIndex(std::int32_t* index) = 0;
  virtual HRESULT get_NameFieldIndex(std::int32_t* index) = 0;                    // -1 for none
  virtual HRESULT get_RasterSpatialReference(ISpatialReference** reference) = 0;  // of the rasters
};

}  // namespace qiro
