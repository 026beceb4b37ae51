// Lists of points, numbers and rasters, and values for operators that take variants.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/valueparts.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// The filled members of a kind, as many as there are.
template <class Kind, class Visit>
void forEachMember(IGPMultiValue* list, Visit visit) {
  for (const ValuePart& part : membersOf(query<IGPValue>(list).get())) {
    ComPtr<IGPValue> value;
    GPRasterFuncBase::GetGPValue(part.value.get(), nullptr, value.out());
    const auto typed = query<Kind>(value);
    if (typed && isFilled(value.get())) visit(*typed);
  }
}

template <class Kind, class Number>
HRESULT numbersOf(IGPMultiValue* list, VARTYPE type, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantInit(out);
  if (!isFilled(query<IGPValue>(list).get())) return S_OK;
  std::vector<Number> numbers;
  forEachMember<Kind>(list, [&](Kind& member) { member.get_Value(&numbers.emplace_back()); });
  if (numbers.empty()) return E_FAIL;
  SAFEARRAY* const array = SafeArrayCreateVector(type, 0, static_cast<std::uint32_t>(numbers.size()));
  if (!array) return E_OUTOFMEMORY;
  out->vt = static_cast<VARTYPE>(VT_ARRAY | type), out->parray = array;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(numbers.size()); ++i)
    RETURN_IF_FAILED(SafeArrayPutElement(array, &i, &numbers[static_cast<std::size_t>(i)]));
  return S_OK;
}

ComPtr<IPoint> pointOf(IGPPoint& value) {
  const auto point = create<IPoint>(CLSID_Point);
  double x = 0, y = 0;
  value.get_X(&x), value.get_Y(&y);
  if (point) point->PutCoords(x, y);
  return point;
}

}  // namespace

HRESULT GPRasterFuncBase::GetMultiPoints(std::int32_t index, IGeoDataset* dataset,
                                         IPointCollection** points) {
  if (!points) return E_POINTER;
  *points = nullptr;
  return GetGPMultiPoints(typedValue<IGPMultiValue>(index).get(), referenceFor(dataset).get(), points);
}
HRESULT GPRasterFuncBase::GetGPMultiPoints(IGPMultiValue* list, ISpatialReference* reference,
                                           IPointCollection** points) {
  if (!points) return E_POINTER;
  *points = nullptr;
  const auto collection = create<IPointCollection>(CLSID_Multipoint);
  std::int32_t count = 0;
  if (!collection) return E_FAIL;
  query<IGeometry>(collection)->putref_SpatialReference(reference);
  forEachMember<IGPPoint>(list, [&](IGPPoint& member) {
    const auto point = pointOf(member);
    if (!point) return;
    query<IGeometry>(point)->putref_SpatialReference(reference);
    collection->AddPoint(point.get());
  });
  collection->get_PointCount(&count);
  return count > 0 ? collection.copyTo(points) : S_FALSE;
}

HRESULT GPRasterFuncBase::GetLongList(std::int32_t index, VARIANT* numbers) {
  return GetGPLongList(typedValue<IGPMultiValue>(index).get(), numbers);
}
HRESULT GPRasterFuncBase::GetGPLongList(IGPMultiValue* list, VARIANT* numbers) {
  return numbersOf<IGPLong, std::int32_t>(list, VT_I4, numbers);
}
HRESULT GPRasterFuncBase::GetDoubleList(std::int32_t index, VARIANT* numbers) {
  return GetGPDoubleList(typedValue<IGPMultiValue>(index).get(), numbers);
}
HRESULT GPRasterFuncBase::GetGPDoubleList(IGPMultiValue* list, VARIANT* numbers) {
  return numbersOf<IGPDouble, double>(list, VT_R8, numbers);
}

HRESULT GPRasterFuncBase::GetVariant(std::int32_t index, Variant* value) {
  if (!value) return E_POINTER;
  const ParamRecord* const record = recordAt(index);
  *value = record && record->defaultVariant ? Variant(*record->defaultVariant) : Variant();
  return GetGPVariant(elementAt<IGPValue>(m_paramValues.get(), index).get(), value);
}

HRESULT GPRasterFuncBase::GetGPVariant(IGPValue* value, Variant* result) {
  if (!result) return E_POINTER;
  if (!isFilled(value)) return S_OK;
  // What a layer shows of its data would be lost.
  if (query<IGPLayer>(value)) return E_NOTIMPL;
  if (query<IDEGeoDataset>(value)) {
    ComPtr<IGeoDataset> dataset;
    RETURN_IF_FAILED(m_rasterHelper->OpenGeoDataset(value, dataset.out()));
    return *result = Variant(query<IUnknown>(dataset).get()), S_OK;
  }
  if (const auto point = query<IGPPoint>(value))
    return *result = Variant(query<IUnknown>(pointOf(*point)).get()), S_OK;
  if (const auto number = query<IGPLong>(value)) {
    std::int32_t content = 0;
    number->get_Value(&content);
    return *result = Variant(content), S_OK;
  }
  if (const auto number = query<IGPDouble>(value)) {
    double content = 0;
    number->get_Value(&content);
    return *result = Variant(content), S_OK;
  }
  if (const auto flag = query<IGPBoolean>(value)) {
    VARIANT_BOOL content = VARIANT_FALSE;
    flag->get_Value(&content);
    return *result = Variant(content != VARIANT_FALSE), S_OK;
  }
  if (const auto text = query<IGPString>(value)) {
    BString content;
    text->get_Value(content.out());
    return *result = Variant(content), S_OK;
  }
  if (query<IDEFile>(value)) return *result = Variant(pathOf(query<IDataElement>(value).get())), S_OK;
  return E_NOTIMPL;
}

}  // namespace qiro
