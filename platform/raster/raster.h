// Rasters: grids of cells in bands. The interface is declared here for those who pass one on.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IEnvelope;
struct ISpatialReference;

struct IRaster : IUnknown {
  static constexpr GUID iid = "{3A1C7F2E-9D4B-4E58-8C60-7B2F5D1E9A01}"_guid;
  virtual HRESULT get_Width(std::int32_t* columns) = 0;
  virtual HRESULT get_Height(std::int32_t* rows) = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
};

}  // namespace qiro
