// Rules that single tools have, by their names, and settings that rule how a tool works.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/rasterconstants.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;
using namespace GPGSXFuncCons;
using namespace GpRasterFuncCons;

String GPRasterFuncBase::toolName() {
  BString name;
  if (m_functionName) m_functionName->get_Name(name.out());
  return name.c_str();
}

// Answers 1 only if the first output is a raster dataset or a formulated raster and the tool is
// none of the four named below. An output without a record or data type gives 0.
HRESULT GPRasterFuncBase::NeedToUseSnapRaster(BOOL* need) {
  if (!need) return E_POINTER;
  std::int32_t index = -1;
  *need = 0;
  RETURN_IF_FAILED(GetOutputParamIndex(0, index));
  const ParamRecord* const output = recordAt(index);
  const bool isRaster = output && output->dataTypeCLSID &&
                        (*output->dataTypeCLSID == CLSID_DERasterDatasetType ||
                         *output->dataTypeCLSID == CLSID_GPRasterFormulatedType);
  *need = isRaster &&
          !isOneOf(toolName(), {c_ASCIIToRaster, c_DEMToRaster, c_FloatToRaster, c_MultiOutputMapAlgebra});
  return S_OK;
}

// Gives two answers: the result tells whether the tool is in either list, and kind tells in which,
// 0 for the first and 1 for the second. For a tool in neither list kind is left at 1 too, so it
// means something only when the result is 1.
BOOL GPRasterFuncBase::NeedExpandExtent(BOOL* kind) {
  if (!kind) return E_POINTER;
  *kind = 0;
  const String name = toolName();
  if (isOneOf(name, {c_Kriging, c_Idw, c_NaturalNeighbor, c_Spline, c_Trend, c_TrendWithRms, c_TopoToRaster,
                     c_TopoToRasterByFile, c_PointDensity, c_LineDensity, c_KernelDensity, c_PointStatistics,
                     c_LineStatistics}))
    return 1;
  *kind = 1;
  return isOneOf(name, {c_FeatureToRaster, c_EucDistance, c_EucDirection, c_EucAllocation, c_ZonalGeometry});
}

HRESULT GPRasterFuncBase::GetCONFIGKeyword(BSTR* keyword) {
  return answerText(m_configKeyword.view(), keyword);
}

// Turns the parallel processing factor into a number of processes and writes it over count, which
// comes in as the base for percentages. S_FALSE means that no factor is set, and count then stays
// as it was, as it does on failure.
HRESULT GPRasterFuncBase::ApplyPPF(std::int32_t& count) {
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  BString content;
  double factor = 0;
  if (m_envManager) m_envManager->FindEnvironment(GPEnvConstants::c_parallelProcessingFactor, setting.out());
  if (setting) setting->get_Value(value.out());
  if (!value) return S_FALSE;
  const auto given = query<IGPString>(value);
  if (!given || FAILED(given->get_Value(content.out()))) return E_FAIL;
  String text(content.c_str());
  text.Trim();
  if (text.IsEmpty()) return S_FALSE;

  // Only what stands before the sign is read as a number; a text that begins with the sign has
  // none and fails.
  const int percent = text.Find(L'%');
  const HRESULT hr =
      percent == 0 ? E_FAIL : WStringToDouble(percent > 0 ? text.Left(percent) : text, &factor);
  if (hr == DISP_E_TYPEMISMATCH) return E_FAIL;
  RETURN_IF_FAILED(hr);
  // Written as a negated range so that NaN, for which both comparisons are false, is refused as
  // well. The limit of 100 holds for plain numbers too.
  if (!(factor >= 0 && factor <= 100)) return E_FAIL;
  // A percentage is rounded, a plain number is cut: with a count of 4, "40%" gives 1.6 + 0.5 = 2.1
  // and so 2, while "2.9" also gives 2. The next line raises 0 to 1.
  const double wanted = percent > 0 ? count * factor / 100 + 0.5 : factor;
  count = std::max(static_cast<std::int32_t>(wanted), 1);
  return S_OK;
}

namespace {

// {"uri" : "…"}, with what JSON has signs for.
String uriOf(const String& path) {
  String text = path;
  // Backslashes go first; the other way round, those put before the quotes would be doubled as
  // well.
  text.Replace(L"\\", L"\\\\");
  text.Replace(L"\"", L"\\\"");
  return String::formatted(L"{\"uri\" : \"%s\"}", text);
}

}  // namespace

// Replaces a relative path by its place in the raster store and makes the JSON for it. Addresses
// and absolute paths give S_FALSE and leave both arguments alone, as does a store that has no
// place for the path.
HRESULT GPRasterFuncBase::s_CheckGenerateRasterStorePath(IRasterStoreHelper* store, BString& path,
                                                         String& json) {
  BString place;
  if (isAddress(path.c_str()) || !FileSystemPath(path.c_str()).IsRelative()) return S_FALSE;
  if (!store) return E_POINTER;
  RETURN_IF_FAILED(store->GetStorePath(path, place.out()));
  if (place.IsEmpty()) return S_FALSE;
  path = place, json = uriOf(path.c_str());
  return S_OK;
}

// Moves a raster dataset with a relative path into the raster store, by changing the catalog path
// of the value itself. Any other value, and any failure to find a place, gives S_FALSE, not an
// error.
HRESULT GPRasterFuncBase::ValidateRasterDatastoreExistence(std::int32_t, IGPValue* value, BSTR* json) {
  const auto element = query<IDERasterDataset>(value) ? query<IDataElement>(value) : nullptr;
  if (!element) return S_FALSE;
  if (!m_rasterStoreHelper) m_rasterStoreHelper = create<IRasterStoreHelper>(CLSID_RasterStoreHelper);
  BString path(pathOf(element.get()));
  String text;
  if (s_CheckGenerateRasterStorePath(m_rasterStoreHelper.get(), path, text) != S_OK) return S_FALSE;
  GPCatalogPath place(path.c_str());
  // The JSON was made from the path without an extension, so it has to be made again once "crf" is
  // added.
  if (place.GetExtension(false).IsEmpty()) place.SetExtension(L"crf"), text = uriOf(place);
  RETURN_IF_FAILED(element->put_CatalogPath(place));
  return answerText(text.view(), json);
}

// Judges the whole dataset by the first feature that the search returns. A value that is no
// feature layer, or has no rows, gives S_OK with both flags false.
HRESULT GPRasterFuncBase::GetDatasetZMFlags(IGPValue* value, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM) {
  if (!hasZ || !hasM) return E_POINTER;
  ComPtr<IFeatureClass> features;
  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> first;
  ComPtr<IGeometry> shape;
  *hasZ = *hasM = VARIANT_FALSE;
  if (!value) return S_OK;
  if (FAILED(m_utilities->DecodeFeatureLayer(value, features.out(), nullptr)) || !features) return S_OK;
  if (FAILED(features->Search(nullptr, VARIANT_TRUE, rows.out())) || rows->NextFeature(first.out()) != S_OK)
    return S_OK;
  first->get_Shape(shape.out());
  VARIANT_BOOL aware = VARIANT_FALSE, complete = VARIANT_FALSE;
  // Being Z aware is not enough: the shape must also be Z simple for the flag to be set. M follows
  // the same rule below.
  if (const auto z = query<IZAware>(shape); z && SUCCEEDED(z->get_ZAware(&aware)) && aware)
    *hasZ = toVariantBool(SUCCEEDED(z->get_ZSimple(&complete)) && complete);
  if (const auto m = query<IMAware>(shape); m && SUCCEEDED(m->get_MAware(&aware)) && aware)
    *hasM = toVariantBool(SUCCEEDED(m->get_MSimple(&complete)) && complete);
  return S_OK;
}

}  // namespace qiro
