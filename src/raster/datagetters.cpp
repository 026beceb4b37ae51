// The values of a run as data: elements, opened datasets, layers, tables.
#include "platform/carto/layerkinds.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/spatialreference.h"
#include "platform/raster/analysisutil.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

// Only a whole or floating number yields a constant; for other objects the answer is null, so
// callers can try it on each value and keep the original. The number travels as text: a long 5 is
// read as "5", parsed to 5.0 and stored as a whole constant, while a double 5 becomes a floating
// one.
ComPtr<IGPValue> rastertools::constantOf(IUnknown* object) {
  const auto value = query<IGPValue>(object);
  if (!query<IGPDouble>(object) && !query<IGPLong>(object)) return nullptr;
  const auto constant = create<IConstantValue>(CLSID_ConstantValue);
  double number = 0;
  GPRasterFuncBase::WStringToDouble(textOf(value.get()), &number);
  // The kind comes from the type of the value, not from its digits, since the number itself is a
  // double by now.
  const auto kind = query<IGPLong>(object) ? qiroWholeConstant : qiroFloatingConstant;
  if (constant) constant->SetValue(kind, Variant(number));
  return query<IGPValue>(constant);
}

// The target is set to zero before parsing, so a text that is no number gives a failure code and
// 0, not a stale value.
HRESULT GPRasterFuncBase::WStringToDouble(const wchar_t* text, double* number) {
  if (!number) return E_POINTER;
  *number = 0;
  Variant value(text);
  RETURN_IF_FAILED(value.ChangeType(VT_R8));
  return *number = value.dblVal, S_OK;
}

// Nearly all getters below fetch their value here. S_OK means that there is an object in out;
// S_FALSE means that nothing usable was given, and out stays null. Those getters test for anything
// other than S_OK, so the E_INVALIDARG of an unknown index reaches their own callers as S_FALSE.
HRESULT GPRasterFuncBase::GetParamValueUnknown(std::int32_t index, IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const ParamRecord* const record = recordAt(index);
  if (!record) return E_INVALIDARG;
  auto value = elementAt<IUnknown>(m_paramValues.get(), index);
  // An optional output is settled before the default is looked at: left empty, it counts as not
  // wanted.
  const bool isOutput = record->direction == qiroGPParameterDirectionOutput;
  if (isOutput && record->parameterType == qiroGPParameterTypeOptional)
    return isFilled(value) ? value.copyTo(out) : S_FALSE;
  // An empty value gives way to the default of the record, if there is one. The default object
  // itself is handed out, not a copy made here.
  if (!isFilled(value) && record->defaultValue) value = query<IUnknown>(record->defaultValue);
  // A required output may pass while empty, because the tool has yet to fill it; an input may not.
  // With no default, an empty required output is therefore returned, and an empty input ends in
  // S_FALSE.
  if (!value || (!isOutput && !isFilled(value))) return S_FALSE;
  return value.copyTo(out);
}

// The dataset is named after the parameter, and labelled with the layer's name if the value is a
// layer. This is an extra for the getters, which ignore the result: without a record or either
// interface nothing is set, and it is still S_OK.
HRESULT GPRasterFuncBase::PutLayerAndLabelName(std::int32_t index, IUnknown* value, IGeoDataset* dataset) {
  const ParamRecord* const record = recordAt(index);
  BString label;
  if (const auto layer = layerOf(value)) layer->get_NameString(label.out());
  const auto describe = [&](const auto& named) {
    if (!named || !record) return;
    named->put_Name(record->name);
    if (!label.IsEmpty()) named->put_Label(label);
  };
  // The two interfaces are asked separately, so a dataset that has just one of them is named as
  // well.
  describe(query<INameAndLabel>(dataset));
  describe(query<INameAndLabel2>(dataset));
  return S_OK;
}

HRESULT GPRasterFuncBase::GetGeoDataset(std::int32_t index, IGeoDataset** dataset) {
  if (!dataset) return E_POINTER;
  ComPtr<IUnknown> value;
  *dataset = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  // A plain number may stand where a dataset is expected: it is wrapped as a constant before it is
  // opened. From here on value is the constant, also in the message about a failure.
  if (const auto constant = constantOf(value.get())) value = query<IUnknown>(constant);
  const HRESULT hr = m_rasterHelper->OpenSelectedData(value.get(), nullptr, nullptr, dataset);
  if (FAILED(hr)) {
    ReportInvalidParameter(recordAt(index), query<IGPValue>(value).get(), m_messages);
  } else {
    PutLayerAndLabelName(index, value.get(), *dataset);
  }
  return hr;
}

// Hands out the element itself and opens no data. A value of another kind gives the failure of
// QueryInterface, unlike a missing one, which gives S_FALSE.
HRESULT GPRasterFuncBase::GetDEGeoDataset(std::int32_t index, IDEGeoDataset** element) {
  if (!element) return E_POINTER;
  ComPtr<IUnknown> value;
  *element = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  if (const auto constant = constantOf(value.get())) value = query<IUnknown>(constant);
  return value->QueryInterface(IDEGeoDataset::iid, reinterpret_cast<void**>(element));
}

HRESULT GPRasterFuncBase::GetGeoDatasetAndField2(std::int32_t index, std::int32_t fieldIndex,
                                                 IGeoDataset** dataset) {
  if (!dataset) return E_POINTER;
  ComPtr<IUnknown> value, fieldValue;
  BString field;
  *dataset = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  // The result is not checked because the field may be left out; its name then stays empty and the
  // dataset is opened all the same.
  GetParamValueUnknown(fieldIndex, fieldValue.out());
  if (const auto chosen = query<IField>(fieldValue)) chosen->get_Name(field.out());
  const HRESULT hr = m_rasterHelper->OpenSelectedData(value.get(), field.get(), nullptr, dataset);
  if (FAILED(hr)) {
    ReportInvalidParameter(recordAt(index), query<IGPValue>(value).get(), m_messages);
  } else {
    PutLayerAndLabelName(index, value.get(), *dataset);
  }
  return hr;
}
// Relies on the field parameter following its dataset directly: for a dataset at 0 the field is
// read at 1.
HRESULT GPRasterFuncBase::GetGeoDatasetAndField(std::int32_t index, IGeoDataset** dataset) {
  return GetGeoDatasetAndField2(index, index + 1, dataset);
}

HRESULT GPRasterFuncBase::GetGeoDatasetAndWhereClause2(std::int32_t index, std::int32_t clauseIndex,
                                                       IGeoDataset** dataset) {
  if (!dataset) return E_POINTER;
  ComPtr<IUnknown> value;
  BString clause;
  *dataset = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  // As with the field above, a clause that is not given just stays empty.
  GetBSTR(clauseIndex, clause.out());
  const HRESULT hr = m_rasterHelper->OpenSelectedData(value.get(), nullptr, clause.get(), dataset);
  PutLayerAndLabelName(index, value.get(), *dataset);
  return hr;
}
HRESULT GPRasterFuncBase::GetGeoDatasetAndWhereClause(std::int32_t index, IGeoDataset** dataset) {
  return GetGeoDatasetAndWhereClause2(index, index + 1, dataset);
}

HRESULT GPRasterFuncBase::GetRasterDescriptor(std::int32_t index, IRasterDescriptor** descriptor) {
  if (!descriptor) return E_POINTER;
  ComPtr<IUnknown> value;
  *descriptor = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  const HRESULT hr = m_rasterHelper->MakeRasterDescriptor(value.get(), nullptr, nullptr, descriptor);
  PutLayerAndLabelName(index, value.get(), query<IGeoDataset>(*descriptor).get());
  return hr;
}

// Shared by the typed getters below. S_FALSE tells that no value was given, a failure that it is
// not of this kind. On success the caller owns a reference and has to release it.
template <class Kind>
HRESULT GPRasterFuncBase::valueAs(std::int32_t index, Kind** out) {
  if (!out) return E_POINTER;
  ComPtr<IUnknown> value;
  *out = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  return value->QueryInterface(Kind::iid, reinterpret_cast<void**>(out));
}
HRESULT GPRasterFuncBase::GetDERasterDataset(std::int32_t index, IDERasterDataset** element) {
  return valueAs(index, element);
}
HRESULT GPRasterFuncBase::GetDERasterCatalog(std::int32_t index, IDERasterCatalog** element) {
  return valueAs(index, element);
}
HRESULT GPRasterFuncBase::GetGPRasterLayer(std::int32_t index, IGPRasterLayer** layer) {
  return valueAs(index, layer);
}
HRESULT GPRasterFuncBase::GetDEFeatureClass(std::int32_t index, IDEFeatureClass** element) {
  return valueAs(index, element);
}
HRESULT GPRasterFuncBase::GetDETable(std::int32_t index, IDETable** element) {
  return valueAs(index, element);
}
HRESULT GPRasterFuncBase::GetField(std::int32_t index, IField** field) { return valueAs(index, field); }

HRESULT GPRasterFuncBase::GetRasterLayer(std::int32_t index, IGPEnvironmentManager*, IRasterLayer** layer) {
  if (!layer) return E_POINTER;
  ComPtr<IUnknown> value;
  *layer = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  const auto own = layerOf(value.get());
  ComPtr<IUnknown> shown;
  if (!query<IGPRasterLayer>(own)) return E_FAIL;
  query<IGPRasterLayer>(own)->get_Layer(shown.out());
  // A layer that the value already holds is preferred; decoding is left for values that merely
  // refer to one.
  if (const auto layerOfValue = query<IRasterLayer>(shown)) return layerOfValue.copyTo(layer);
  ComPtr<ILayer> found;  // also one that a file keeps
  RETURN_IF_FAILED(m_utilities->DecodeLayer(query<IGPValue>(own).get(), found.out()));
  return found ? found->QueryInterface(IRasterLayer::iid, reinterpret_cast<void**>(layer)) : E_FAIL;
}

HRESULT GPRasterFuncBase::GetTable(std::int32_t index, ITable** table) {
  if (!table) return E_POINTER;
  ComPtr<IUnknown> value;
  *table = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  return m_rasterHelper->OpenTable(query<IDETable>(value).get(), table);
}

HRESULT GPRasterFuncBase::GetWorkspace(std::int32_t index, IWorkspace** workspace) {
  if (!workspace) return E_POINTER;
  ComPtr<IUnknown> value;
  *workspace = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  auto element = query<IDEWorkspace>(value);
  // A folder is accepted as a workspace too: a new element gets its path and the file system type,
  // and the parameter's own value is left as it was. What is neither ends in S_FALSE.
  if (!element && query<IDEFolder>(value)) {
    element = create<IDEWorkspace>(CLSID_DEWorkspace);
    if (!element) return E_FAIL;
    RETURN_IF_FAILED(query<IDataElement>(element)->put_CatalogPath(pathOf(query<IDataElement>(value).get())));
    RETURN_IF_FAILED(element->put_WorkspaceType(qiroFileSystemWorkspace));
  }
  return element ? MakeRasterWorkspace(element.get(), workspace) : S_FALSE;
}

// Extent and cell size of an analysis are in the numbers of its system: they go along into another one. A cell size
// that is given alone counts where the output lies.
static void bringAlong(IRasterAnalysisEnvironment& environment, ISpatialReference* reference,
                       IRasterAnalysisEnvironment* output) {
  std::int32_t kind = 0, sizeKind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent, there;
  ComPtr<ISpatialReference> own = referenceOf(&environment);
  environment.GetExtent(&kind, extent.out());
  // Remembered before extent may be replaced below, so that only the environment's own extent is
  // projected and written back at the end.
  const bool isPlaced = kind == qiroGivenSetting && GEOUTIL_IsValidExtent(extent.get());
  // The output's extent serves merely as the location at which the cell size is converted.
  if (!isPlaced && output) output->GetExtent(&kind, extent.out());
  const auto ofExtent = told(query<IGeometry>(extent), &IGeometry::get_SpatialReference);
  // Without a coordinate system of its own, the environment's numbers are taken to be in that of
  // the extent.
  if (!coordinateSystemOf(own.get())) own = ofExtent;
  // A size of 30 in metres would mean something quite different in degrees, so a given size is
  // converted. Other settings hold no number that depends on the system and are left alone.
  environment.GetCellSize(&sizeKind, &size);
  if (sizeKind == qiroGivenSetting && size > 0)
    giveCellSize(environment, projectedSize(size, own.get(), reference, extent.get()));
  // An extent without a known coordinate system cannot be projected and stays as it is, as does
  // one whose projection fails.
  if (isPlaced && coordinateSystemOf(ofExtent.get()) &&
      SUCCEEDED(GEOUTIL_ProjectExtent(extent.get(), reference, there.out())))
    giveExtent(environment, there.get());
}

// Looks up the value by itself: the default steps in only when there is no value object at all,
// not when the value is empty. Besides returning the reference, it changes the analysis
// environment: clear removes the output system there, otherwise the reference becomes that system.
HRESULT GPRasterFuncBase::GetSpatialReference(std::int32_t index, ISpatialReference** reference, BOOL clear) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  const ParamRecord* const record = recordAt(index);
  auto value = elementAt<IUnknown>(m_paramValues.get(), index);
  if (!value && record) value = query<IUnknown>(record->defaultValue);
  const auto holder = query<IGPSpatialReference>(value);
  if (!holder) return E_FAIL;
  RETURN_IF_FAILED(holder->get_SpatialReference(reference));
  // Who names none leaves the analysis in the system of the settings.
  if (!m_analysisEnvironment || (!clear && !coordinateSystemOf(*reference))) return S_OK;
  // This has to come before the new reference is set, since it converts from the system that the
  // environment still has.
  if (!clear) bringAlong(*m_analysisEnvironment, *reference, m_outputEnvironment.get());
  return m_analysisEnvironment->putref_OutSpatialReference(clear ? nullptr : *reference);
}

}  // namespace qiro
