// The feature class that an operator has written becomes the output of its tool.
#include "src/raster/producedtable.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

HRESULT GPRasterFuncBase::ConnectOutFCToDEFC(IGeoDataset* produced, IDEFeatureClass* output,
                                             IGPEnvironmentManager*) {
  constexpr std::int32_t kNoShapefile = 880;
  // Takes over the caller's reference, so the produced data is released on each way out, including
  // the early errors.
  const auto features = ComPtr<IGeoDataset>::attach(produced);
  if (!features || !output) return E_POINTER;
  ProducedTable table(*this, query<IDataset>(features), query<IDataElement>(output));
  RETURN_IF_FAILED(table.locate());
  // Output to a folder must be named .shp, in any case of letters; elsewhere the extension is not
  // checked. The table has to be located before this is asked.
  if (table.isForFolder() && table.output().GetExtension(true).CompareNoCase(L".shp") != 0)
    return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kNoShapefile, kOutputErrors, table.output(),
                                             L"");
  return table.connect();
}

}  // namespace qiro
