// Operations that are still to come. Whoever writes one removes it here; the file goes with the last.
#include "qiro/raster/gprasterfuncbase.h"

namespace qiro {

HRESULT GPRasterFuncBase::UpdateDefaultOutputName(std::int32_t, IArray*, IArray*, const wchar_t*,
                                                  IGPEnvironmentManager*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::UpdateDefaultOutputName2(std::int32_t, IArray*, IArray*, const wchar_t*,
                                                   IGPEnvironmentManager*, const wchar_t*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::IsOutputStack(std::int32_t, IArray*, VARIANT_BOOL*) { return E_NOTIMPL; }
void GPRasterFuncBase::UpdateAnalysisCellSize(std::int32_t, IArray*, ISpatialReference*, IGPMessages*) {}
HRESULT GPRasterFuncBase::UpdateExtent(std::int32_t, IArray*) { return E_NOTIMPL; }
HRESULT GPRasterFuncBase::UpdateField(std::int32_t, IArray*, VARIANT_BOOL, IGPMessages*) { return E_NOTIMPL; }
HRESULT GPRasterFuncBase::ValidateDEExtension(std::int32_t, IArray*, IArray*, BOOL, IGPMessages*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::ValidateExistence(std::int32_t, IGPValue*, IArray*, IArray*, IGPMessages*, BOOL,
                                            IGPEnvironmentManager*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::ValidateDomain(std::int32_t, IGPValue*, IArray*, IGPMessages*, BOOL) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::CheckOutputIsSameAsInput(std::int32_t, IGPValue*, IGPMessages*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::CheckAdditionalFileExist(std::int32_t, IDEGeoDataset*, IGPMessages*) {
  return E_NOTIMPL;
}
HRESULT GPRasterFuncBase::SetOutputParamBandCount(IArray*) { return E_NOTIMPL; }
HRESULT GPRasterFuncBase::SetOutputParamProps(std::int32_t, IArray*, IGPMessages*) { return E_NOTIMPL; }
HRESULT GPRasterFuncBase::BuildDEBandFields(IDERasterBand*, OutputParamExtra*, IArray*) { return E_NOTIMPL; }
HRESULT GPRasterFuncBase::SetOutDETableProps(IDETable*, OutputParamExtra*, IArray*) { return E_NOTIMPL; }

}  // namespace qiro
