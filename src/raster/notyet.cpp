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

}  // namespace qiro
