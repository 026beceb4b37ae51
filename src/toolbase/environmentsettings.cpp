// Reading environment settings: whatever is missing, empty or of another kind gives the default.
#include <limits>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/valuetext.h"
#include "platform/text/texttools.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/settings.h"

namespace qiro {
namespace {

ComPtr<IGPEnvironment> findSetting(IGPEnvironmentManager* environments, const wchar_t* name) {
  ComPtr<IGPEnvironment> setting;
  if (!environments || FAILED(environments->FindEnvironment(name, setting.out()))) return nullptr;
  return setting;
}

}  // namespace

ComPtr<IGPValue> settingValue(IGPEnvironmentManager* environments, const wchar_t* name) {
  ComPtr<IGPValue> value;
  const auto setting = findSetting(environments, name);
  if (!setting || FAILED(GPFunctionBase::UnpackGPValue(setting.get(), value.out()))) return nullptr;
  return value;
}

ComPtr<IGPValue> filledSetting(IGPEnvironmentManager* environments, const wchar_t* name) {
  auto value = settingValue(environments, name);
  VARIANT_BOOL empty = VARIANT_TRUE;
  return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty ? value : nullptr;
}

bool GPFunctionBase::GetBooleanEnv(IGPEnvironmentManager* environments, const wchar_t* name) {
  return told(filledSetting(environments, name), &IGPBoolean::get_Value) == VARIANT_TRUE;
}

double GPFunctionBase::GetDoubleEnv(IGPEnvironmentManager* environments, const wchar_t* name) {
  double value = std::numeric_limits<double>::quiet_NaN();
  if (const auto number = query<IGPDouble>(filledSetting(environments, name))) number->get_Value(&value);
  return value;
}

std::int32_t GPFunctionBase::GetLongEnv(IGPEnvironmentManager* environments, const wchar_t* name) {
  std::int32_t value = -1;
  if (const auto number = query<IGPLong>(filledSetting(environments, name))) number->get_Value(&value);
  return value;
}

String GPFunctionBase::GetStringEnv(IGPEnvironmentManager* environments, const wchar_t* name) {
  return told(settingValue(environments, name), &IGPString::get_Value);
}

String GPFunctionBase::GetCurrentWorkspace(IGPEnvironmentManager* environments) {
  return told(settingValue(environments, GPEnvConstants::c_workspace), &IDataElement::get_CatalogPath);
}

String GPFunctionBase::GetCONFIGKeyword(IGPEnvironmentManager* environments) {
  return GetStringEnv(environments, GPEnvConstants::c_configKeyword);
}

rstResamplingTypes GPFunctionBase::GetRasterEnvResampleType(IGPEnvironmentManager* environments) {
  const String text = textOf(settingValue(environments, GPEnvConstants::c_resample).get());
  if (text.CompareNoCase(L"BILINEAR") == 0) return RSP_BilinearInterpolation;
  if (text.CompareNoCase(L"CUBIC") == 0) return RSP_CubicConvolution;
  return RSP_NearestNeighbor;
}

BString GPFunctionBase::GetRasterEnvNoData(IGPEnvironmentManager* environments) {
  const auto value = settingValue(environments, GPEnvConstants::c_nodata);
  return value ? BString(textOf(value.get())) : BString(L"NONE");
}

void GPFunctionBase::GetMemoryLimits(IGPEnvironmentManager* environments, std::int32_t* low,
                                     std::int32_t* high) {
  if (low) *low = -1;
  if (high) *high = GetLongEnv(environments, GPEnvConstants::c_tilingThreshold);
}

VARIANT_BOOL GPFunctionBase::GetOverwriteOutputs(IGPEnvironmentManager* environments) {
  VARIANT_BOOL overwrite = VARIANT_TRUE;
  if (const auto settings = query<IGPEnvironmentManagerSettings>(environments))
    settings->get_OverwriteOutput(&overwrite);
  return overwrite;
}

ComPtr<ISpatialReference> GPFunctionBase::GetOutputSpatialRef(IGPEnvironmentManager* environments) {
  ComPtr<ISpatialReference> reference;
  const auto utilities = environments ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  if (!utilities || FAILED(utilities->GetOutputSpatialReference(environments, nullptr, nullptr, -1.0, -1.0,
                                                                -1.0, -1.0, nullptr, reference.out()))) {
    return nullptr;
  }
  return reference;
}

ComPtr<IRaster> GPFunctionBase::GetOutputSnapRaster(IGPEnvironmentManager* environments) {
  const auto value = settingValue(environments, GPEnvConstants::c_snapRaster);
  const auto utilities = value ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  IRaster* raster = nullptr;
  if (!utilities || FAILED(utilities->OpenRaster(value.get(), &raster))) return nullptr;
  return ComPtr<IRaster>::attach(raster);
}

ComPtr<IEnvelope> GPFunctionBase::GetAOI(IGPEnvironmentManager* environments, ISpatialReference* reference) {
  const auto value = settingValue(environments, GPEnvConstants::c_extent);
  ComPtr<IEnvelope> extent;
  if (const auto setting = query<IGPExtent>(value)) {
    qiroGPExtentEnum kind = qiroGPExtentUnion;
    if (FAILED(setting->GetExtent(&kind, extent.out())) || kind != qiroGPExtentGiven) return nullptr;
  } else if (query<IDEGeoDataset>(value)) {
    const auto utilities = create<IGPUtilities2>(CLSID_GPUtilities);
    if (!utilities || FAILED(utilities->GetExtent(value.get(), extent.out()))) return nullptr;
  }
  if (!IsGeometryValid(query<IGeometry>(extent).get())) return nullptr;
  // Whoever owns the setting must not find it projected.
  extent = cloneOf(extent);
  if (extent && reference) query<IGeometry>(extent)->Project(reference);
  return extent;
}

qiroGPExtentEnum GPFunctionBase::GetAOIType(IGPEnvironmentManager* environments) {
  const auto value = settingValue(environments, GPEnvConstants::c_extent);
  qiroGPExtentEnum kind = qiroGPExtentUnion;
  if (const auto setting = query<IGPExtent>(value)) {
    ComPtr<IEnvelope> ignored;
    return SUCCEEDED(setting->GetExtent(&kind, ignored.out())) ? kind : qiroGPExtentUnion;
  }
  return query<IDEGeoDataset>(value) ? qiroGPExtentGiven : qiroGPExtentUnion;
}

ComPtr<IPnt> GPFunctionBase::GetCellsize(IGPEnvironmentManager* environments) {
  const auto setting = findSetting(environments, GPEnvConstants::c_cellSize);
  ComPtr<IGPValue> value;
  if (!setting || FAILED(setting->get_Value(value.out())) || !value) return nullptr;
  double size = 0;
  const auto numbers = create<ITextNumber>(CLSID_TextUtility);
  if (!numbers || numbers->ToDouble(textOf(value.get()), &size) != S_OK) return nullptr;
  auto point = create<IPnt>(CLSID_Pnt);
  if (point) point->SetCoords(size, size);
  return point;
}

ComPtr<IGPRandomNumberGenerator> GPFunctionBase::GetRandomNumberGenerator(
    IGPEnvironmentManager* environments) {
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (const auto lookup = query<IGPEnvironmentManagerPrepare>(environments)) {
    lookup->LookUp(GPEnvConstants::c_randomGenerator, setting.out());
  }
  if (setting) UnpackGPValue(setting.get(), value.out());
  if (value) value->IsEmpty(&empty);
  const auto generator = empty ? nullptr : query<IGPRandomNumberGenerator>(value);
  return generator ? generator : create<IGPRandomNumberGenerator>(CLSID_GPRandomNumberGenerator);
}

bool GPFunctionBase::IsGeometryValid(IGeometry* geometry) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  return geometry && SUCCEEDED(geometry->IsEmpty(&empty)) && !empty;
}

}  // namespace qiro
