// The values of a run as numbers, texts and places.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {
// An empty value leaves what is there.
template <class Kind, class Content>
HRESULT readContent(const ComPtr<Kind>& value, Content* content) {
  // S_OK therefore does not prove that a value was there. Getters without a default must clear the
  // target before they call this.
  return isFilled(value) ? value->get_Value(content) : S_OK;
}
}  // namespace

// Writes 0 first and then reads as the variant with a default does, so an empty parameter gives 0
// and S_OK.
HRESULT GPRasterFuncBase::GetDouble(std::int32_t index, double* value) {
  return value ? (*value = 0, GetDoubleWithDefault(index, value)) : E_POINTER;
}
// The caller's own number is the default: if it holds 2.5 and the parameter is empty, it still
// holds 2.5 afterwards.
HRESULT GPRasterFuncBase::GetDoubleWithDefault(std::int32_t index, double* value) {
  return value ? readContent(typedValue<IGPDouble>(index), value) : E_POINTER;
}
HRESULT GPRasterFuncBase::GetLong(std::int32_t index, std::int32_t* value) {
  return value ? (*value = 0, GetLongWithDefault(index, value)) : E_POINTER;
}
// As with doubles, the caller must set the number beforehand, because an empty parameter leaves it
// alone.
HRESULT GPRasterFuncBase::GetLongWithDefault(std::int32_t index, std::int32_t* value) {
  return value ? readContent(typedValue<IGPLong>(index), value) : E_POINTER;
}
// An empty parameter gives a null string and S_OK. A string that is returned belongs to the
// caller.
HRESULT GPRasterFuncBase::GetBSTR(std::int32_t index, BSTR* value) {
  return value ? (*value = nullptr, readContent(typedValue<IGPString>(index), value)) : E_POINTER;
}
HRESULT GPRasterFuncBase::GetBool(std::int32_t index, VARIANT_BOOL* value) {
  return value ? (*value = VARIANT_FALSE, readContent(typedValue<IGPBoolean>(index), value)) : E_POINTER;
}

// S_FALSE with a null text means that the parameter has no value. A value that is not a
// geoprocessing value also leaves the text null, but with S_OK.
HRESULT GPRasterFuncBase::GetAsText(std::int32_t index, BSTR* text) {
  if (!text) return E_POINTER;
  ComPtr<IUnknown> value;
  *text = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  if (const auto plain = query<IGPValue>(value)) plain->GetAsText(text);
  return S_OK;
}

// Reads the run's value directly as a field; there is no default, so a missing or different value
// is E_FAIL.
HRESULT GPRasterFuncBase::GetBSTRFromField(std::int32_t index, BSTR* name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const auto field = elementAt<IField>(m_paramValues.get(), index);
  return field ? field->get_Name(name) : E_FAIL;
}

// True unless the text can be read and equals the keyword, whatever the case of its letters. For
// the keyword NODATA, "nodata" gives false, while "DATA", an empty parameter and a failed read
// give true.
HRESULT GPRasterFuncBase::isOtherThan(std::int32_t index, const wchar_t* keyword, VARIANT_BOOL* value) {
  if (!value) return E_POINTER;
  BString text;
  const bool isKeyword = SUCCEEDED(GetBSTR(index, text.out())) && text.CompareNoCase(keyword) == 0;
  return answerBool(!isKeyword, value);
}
HRESULT GPRasterFuncBase::GetBackgroundBool(std::int32_t index, VARIANT_BOOL* value) {
  return isOtherThan(index, L"NODATA", value);
}
HRESULT GPRasterFuncBase::GetOutDatatypeBool(std::int32_t index, VARIANT_BOOL* value) {
  return isOtherThan(index, L"FLOAT", value);
}

// Unlike the getters for numbers and texts, this fails when there is no file value.
HRESULT GPRasterFuncBase::GetFilename(std::int32_t index, BSTR* path) {
  if (!path) return E_POINTER;
  *path = nullptr;
  const auto file = typedValue<IDEFile>(index);
  return file ? query<IDataElement>(file)->get_CatalogPath(path) : E_FAIL;
}

namespace {

// `unset` puts the environment back to the largest cell size of the inputs and ignores `size`.
// Having no environment is no error.
HRESULT putCellSize(IRasterAnalysisEnvironment* environment, double size, BOOL unset) {
  if (!environment) return S_OK;
  return unset ? environment->SetCellSize(qiroLargestCellSize, nullptr)
               : environment->SetCellSize(qiroGivenSetting, &static_cast<const VARIANT&>(Variant(size)));
}

}  // namespace

// Hands out the number and sets it in the analysis environment, or resets that setting if `unset`.
// Negative numbers become 0: -5 gives 0, 30 gives 30.
HRESULT GPRasterFuncBase::GetCellSize(std::int32_t index, double* size, BOOL unset) {
  if (!size) return E_POINTER;
  double given = 0;
  *size = 0;
  RETURN_IF_FAILED(GetDouble(index, &given));
  *size = given <= 0 ? 0 : given;
  return putCellSize(m_analysisEnvironment.get(), *size, unset);
}

// The parameter may be a raster or a cell size value. The size found is handed out and also set in
// the analysis environment, unless `unset` resets it.
HRESULT GPRasterFuncBase::GetAnalysisCellSize(std::int32_t index, double* size, BOOL unset) {
  if (!size) return E_POINTER;
  *size = 0;
  const auto raster = elementAt<IDERasterDataset>(m_paramValues.get(), index);
  const auto value = typedValue<IGPCellSize>(index);
  // Still 0 after the helper when the value is empty or has no size; the output environment is
  // then asked, but not for a raster.
  double given = 0;
  std::int32_t kind = 0;
  if (raster || isFilled(value)) {
    // A raster takes precedence over a cell size value.
    const auto source = raster ? query<IUnknown>(raster) : query<IUnknown>(value);
    // No dataset is passed to referenceFor, so the size is asked for in the analysis system, or
    // with a null reference if that is not valid.
    m_rasterHelper->GetCellSize(source.get(), referenceFor(nullptr).get(), &given);
  }
  // A keyword has no size of its own.
  if (!(given > 0) && !raster && m_outputEnvironment) m_outputEnvironment->GetCellSize(&kind, &given);
  *size = given <= 0 ? 0 : given;
  return putCellSize(m_analysisEnvironment.get(), *size, unset);
}

// The analysis system comes first, and the dataset's own is used only when that one is not valid.
ComPtr<ISpatialReference> GPRasterFuncBase::referenceFor(IGeoDataset* dataset) {
  ComPtr<ISpatialReference> reference;
  if (const auto reader = query<IAnalysisEnvironmentReader>(m_analysisEnvironment))
    reader->get_OutSpatialReference(reference.out());
  if (!GEOUTIL_IsValidSpatialReference(reference.get()) && dataset)
    dataset->get_SpatialReference(reference.out());
  // An invalid reference is turned into null, so callers need only test the pointer.
  return GEOUTIL_IsValidSpatialReference(reference.get()) ? reference : nullptr;
}

// The flags combine: `handOut` returns the extent, and without `unset` the analysis environment
// receives it. With both, the extent is returned and the environment goes back to the intersection
// of extents; with `unset` alone the value is checked but nothing is set.
HRESULT GPRasterFuncBase::GetExtent(std::int32_t index, IGeoDataset* dataset, IEnvelope** out, BOOL unset,
                                    VARIANT_BOOL handOut) {
  if (!out) return E_POINTER;
  ComPtr<IUnknown> value;
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> own;
  qiroGPExtentEnum kind = qiroGPExtentOperation;
  *out = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  const auto given = query<IGPExtent>(value);
  const auto envelope = query<IGPEnvelope>(value);
  if (!given && !envelope && !query<IGeoDataset>(value) && !query<IDEGeoDataset>(value)) return E_FAIL;
  // An extent value is asked first, then an envelope, and the raster helper only for datasets. An
  // extent value that yields no envelope, such as a bare keyword, therefore ends in E_FAIL.
  if (given) given->GetExtent(&kind, extent.out());
  if (!extent && envelope) envelope->get_Envelope(extent.out());
  if (!extent && !given && !envelope) m_rasterHelper->GetExtent(value.get(), nullptr, extent.out());
  if (!extent) return E_FAIL;

  query<IGeometry>(extent)->get_SpatialReference(own.out());
  const auto reference = referenceFor(dataset);
  // An extent without a valid system gets one, but on a copy, because the envelope may belong to
  // the parameter's value.
  if (!GEOUTIL_IsValidSpatialReference(own.get()) && reference) {
    extent = cloneOf(extent);  // its numbers stay: they are meant in that reference
    if (!extent) return E_FAIL;
    query<IGeometry>(extent)->putref_SpatialReference(reference.get());
  }
  // Handed out before the projection below, so the caller gets the numbers as they were given.
  if (handOut) RETURN_IF_FAILED(extent.copyTo(out));
  if (!m_analysisEnvironment || (unset && !handOut)) return S_OK;
  if (unset) return m_analysisEnvironment->SetExtent(qiroIntersectionOfExtents, nullptr, nullptr);
  ComPtr<IEnvelope> there;  // the analysis has it in the numbers of its own system
  RETURN_IF_FAILED(GEOUTIL_ProjectExtent(extent.get(), reference.get(), there.out()));
  return giveExtent(*m_analysisEnvironment, there.get());
}

HRESULT GPRasterFuncBase::GetPoint(std::int32_t index, IGeoDataset* dataset, IPoint** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const ParamRecord* const record = recordAt(index);
  auto value = elementAt<IUnknown>(m_paramValues.get(), index);
  // Without a value in the run, the default of the parameter's record is used.
  if (!value && record) value = query<IUnknown>(record->defaultValue);
  const auto place = query<IGPPoint>(value);
  const auto point = create<IPoint>(CLSID_Point);
  double x = 0, y = 0;
  if (!place || !point) return E_FAIL;
  place->get_X(&x), place->get_Y(&y);
  RETURN_IF_FAILED(point->PutCoords(x, y));
  // This labels the point with the system and does not project it: x and y are taken to be in that
  // system already.
  if (const auto reference = referenceFor(dataset))
    query<IGeometry>(point)->putref_SpatialReference(reference.get());
  return point.copyTo(out);
}

// Makes one polygon from the points that GetMultiPoints reads, in their order and in the system
// that referenceFor chooses.
HRESULT GPRasterFuncBase::GetPolygonFromPoints(std::int32_t index, IGeoDataset* dataset, IPolygon** out) {
  if (!out) return E_POINTER;
  ComPtr<IPointCollection> points;
  *out = nullptr;
  RETURN_IF_FAILED(GetMultiPoints(index, dataset, points.out()));
  const auto polygon = create<IPolygon>(CLSID_Polygon);
  if (!polygon) return E_FAIL;
  if (const auto reference = referenceFor(dataset))
    query<IGeometry>(polygon)->putref_SpatialReference(reference.get());
  // No points is not an error; the polygon then stays empty.
  if (points) RETURN_IF_FAILED(query<IPointCollection>(polygon)->AddPointCollection(points.get()));
  // Closes the ring, so the points need not repeat the first one at the end.
  RETURN_IF_FAILED(polygon->Close());
  return polygon.copyTo(out);
}

}  // namespace qiro
