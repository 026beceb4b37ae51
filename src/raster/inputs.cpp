// The inputs of a raster tool: which there are, how many bands they have, whether their values are whole.
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/tables.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

using ParamRecord = GPGSXFunc::ParamRecord;

// Types of settings that may be taken from a dataset, which is no input then.
constexpr CLSID kSettingTypes[] = {
    "{380B3870-C00B-45D1-98B5-7878E42F37B7}"_guid,
    "{537CE430-2F16-4E6B-862E-72304F451499}"_guid,
    "{A523C978-BE34-4E9E-9439-71F483F4538F}"_guid,
    "{B58872AC-834D-443C-B05A-E4CBDEA4E3A1}"_guid,
};
// Goes by the type's class id; a record without one is never a setting.
bool isSetting(const ParamRecord& record) {
  return record.dataTypeCLSID &&
         std::ranges::find(kSettingTypes, *record.dataTypeCLSID) != std::end(kSettingTypes);
}
// Compares the interface id noted in the record, not the value, so it also works while the
// parameter is empty.
bool answers(const ParamRecord& record, REFIID id) { return record.dataTypeIID && *record.dataTypeIID == id; }
bool isList(const ParamRecord& record) { return answers(record, IGPMultiValueType::iid); }
bool isRasterOutput(const ParamRecord& record) {
  return record.direction == qiroGPParameterDirectionOutput && record.dataTypeCLSID &&
         *record.dataTypeCLSID == CLSID_DERasterDatasetType;
}

// Null for a null list, which lets callers query the result without a test of their own.
ComPtr<IGPDataType> memberTypeOf(IGPMultiValue* list) {
  ComPtr<IGPDataType> type;
  if (list) list->get_MemberDataType(type.out());
  return type;
}
bool isListOfRasters(IGPMultiValue* list) {
  const auto type = memberTypeOf(list);
  return query<IGPGSXGeoDataType>(type) || query<IGPRasterMemberType>(type);
}
// Zero for a null list or a failing count, so that loops over the members simply do not run.
std::int32_t countOfMembers(IGPMultiValue* list) {
  std::int32_t count = 0;
  return list && SUCCEEDED(list->get_Count(&count)) ? count : 0;
}

// The mosaic's own element knows its bands.
std::int32_t bandsOfMosaic(IUnknown* value) {
  ComPtr<IDataElement> element;
  std::int32_t count = 0;
  const auto layer = layerOf(value);
  if (!query<IGPMosaicLayer>(layer) || FAILED(layer->get_DataElement(element.out()))) return 0;
  if (const auto dataset = query<IDERasterDataset>(element)) dataset->get_BandCount(&count);
  return count;
}

// Datasets tell their own count, and a band or constant counts as one. For layers the mosaic's
// figure replaces the layer's whenever it is not zero. What is none of these has 0 bands.
std::int32_t bandsOf(IGPValue* value) {
  std::int32_t count = 0;
  if (const auto dataset = query<IDERasterDataset>(value))
    return told(dataset, &IDERasterDataset::get_BandCount);
  if (query<IDERasterBand>(value) || query<IConstantValue>(value)) return 1;
  if (const auto layer = layerOf<IGPRasterLayer>(value)) layer->get_BandCount(&count);
  const std::int32_t mosaic = bandsOfMosaic(value);
  return mosaic ? mosaic : count;
}

// Whole unless a band clearly says otherwise: no band and a failing call both count as whole.
bool isWhole(IDERasterBand* band) {
  VARIANT_BOOL whole = VARIANT_TRUE;
  return !band || FAILED(band->get_IsInteger(&whole)) || whole;
}

}  // namespace

// Calls visit with the record and value of each filled input, and stops at the first failure.
// Outputs and the parameter at skipIndex are left out; a negative index skips none. The template
// is defined in this source file, so callers elsewhere could not instantiate it.
template <class Visit>
HRESULT GPRasterFuncBase::forEachInput(IArray* values, std::int32_t skipIndex, Visit visit) {
  // The array and the records may differ in length, and an index has to be valid in both.
  const std::int32_t count = std::min(countOf(values), m_paramCount);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    if (i == skipIndex || m_paramRecords[i].direction != qiroGPParameterDirectionInput) continue;
    UnpackGPValue(values, i, nullptr, value.out());
    const HRESULT hr = isFilled(value.get()) ? visit(m_paramRecords[i], value) : S_OK;
    if (FAILED(hr)) return hr;
  }
  return S_OK;
}

// Fetches a member and passes it through GetGPValue, so callers get the value itself. The answer
// is null whenever this fails early.
HRESULT GPRasterFuncBase::UnpackMultiElement(IGPMultiValue* list, std::int32_t index, IGPValue** value) {
  if (!value) return E_POINTER;
  ComPtr<IGPValue> member;
  *value = nullptr;
  if (!list) return E_POINTER;
  RETURN_IF_FAILED(list->get_Value(index, member.out()));
  return GetGPValue(member.get(), nullptr, value);
}

// Gathers the datasets among the inputs, the members of lists included, and with numbersToo the
// constants as well. On success the array may be empty; on failure the caller holds null.
HRESULT GPRasterFuncBase::CollectionInputGeos(IArray* values, std::int32_t skipIndex, IArray** inputs,
                                              bool numbersToo) {
  if (!inputs || !values) return E_POINTER;
  *inputs = nullptr;
  const auto found = create<IArray>(CLSID_Array);
  if (!found) return E_FAIL;
  const auto add = [&](const ComPtr<IGPValue>& value) {
    // A dataset is added as it is. Other values count only as constants and only if numbers are
    // wanted; the rest is passed over without an error.
    if (query<IDEGeoDataset>(value)) return found->Add(value.get());
    const auto constant = numbersToo ? constantOf(value.get()) : nullptr;
    return constant ? found->Add(constant.get()) : S_OK;
  };
  const auto addInput = [&](const ParamRecord& record, const ComPtr<IGPValue>& value) {
    // Only a dataset is dropped for being a setting. A number given for the same setting still
    // reaches add and is collected if numbersToo is set.
    if (!isList(record)) return query<IDEGeoDataset>(value) && isSetting(record) ? S_OK : add(value);
    const auto list = query<IGPMultiValue>(value);
    // The declared member type decides for the whole list, so a list of another kind is skipped
    // without unpacking it.
    if (!query<IDEGeoDatasetType>(memberTypeOf(list.get()))) return S_OK;
    for (std::int32_t i = 0; i < countOfMembers(list.get()); ++i) {
      ComPtr<IGPValue> member;
      // A member that cannot be unpacked is left out, while a failure to add one ends the
      // collection.
      if (SUCCEEDED(UnpackMultiElement(list.get(), i, member.out()))) RETURN_IF_FAILED(add(member));
    }
    return S_OK;
  };
  const HRESULT hr = forEachInput(values, skipIndex, addInput);
  RETURN_IF_FAILED(hr);
  return found.copyTo(inputs);
}

// Appends to m_inputTypeData and does not empty it first, so a second call adds its finds after
// those of the first.
HRESULT GPRasterFuncBase::CollectInputDETypeData(IArray* values, std::int32_t skipIndex) {
  if (!values) return E_POINTER;
  if (!m_inputTypeData) m_inputTypeData = create<IArray>(CLSID_Array);
  if (!m_inputTypeData) return E_FAIL;
  const auto isData = [](const ComPtr<IGPValue>& value) {
    return query<IDataElement>(value) || query<IGPLayer>(value) || query<IGPTableView>(value);
  };
  return forEachInput(values, skipIndex, [&](const ParamRecord&, const ComPtr<IGPValue>& value) {
    const auto list = query<IGPMultiValue>(value);
    if (!list) return isData(value) ? m_inputTypeData->Add(value.get()) : S_OK;
    for (std::int32_t i = 0; i < countOfMembers(list.get()); ++i) {
      ComPtr<IGPValue> member;
      UnpackMultiElement(list.get(), i, member.out());
      // In a list of rasters every member is added, numbers too; in other lists only data
      // elements, layers and table views are.
      if (isListOfRasters(list.get()) || isData(member)) RETURN_IF_FAILED(m_inputTypeData->Add(member.get()));
    }
    return S_OK;
  });
}

// The first required input of a fitting kind decides, even if it is empty: the answer is then
// S_FALSE and later inputs are not tried. If no input fits, the result is S_OK with a null input,
// so callers must test the pointer as well.
HRESULT GPRasterFuncBase::GetFirstInputForDefaultOutputName(IArray* values, IGPValue** input) {
  if (!input || !values) return E_POINTER;
  *input = nullptr;
  const std::int32_t count = std::min(countOf(values), m_paramCount);
  for (std::int32_t i = 0; i < count; ++i) {
    const ParamRecord& record = m_paramRecords[i];
    if (record.direction != qiroGPParameterDirectionInput ||
        record.parameterType != qiroGPParameterTypeRequired)
      continue;
    ComPtr<IGPValue> value;
    UnpackGPValue(values, i, nullptr, value.out());
    if (isList(record)) {
      const auto list = query<IGPMultiValue>(value);
      if (!isListOfRasters(list.get())) continue;
      // Dropped so that an empty list ends as S_FALSE below instead of being handed out itself.
      value.reset();
      if (countOfMembers(list.get()) > 0) UnpackMultiElement(list.get(), 0, value.out());
    } else if (!answers(record, IGPGSXGeoDataType::iid) && !answers(record, IGPFileType::iid) &&
               !query<IGPValueTable>(value)) {
      continue;
    }
    return isFilled(value.get()) ? value.copyTo(input) : S_FALSE;
  }
  return S_OK;
}

// Looks at the first record that declares a raster dataset as output, and at no later one. If its
// value is not such a dataset, the answer is S_FALSE with index -1 and a null value.
HRESULT GPRasterFuncBase::GetFirstRasterOutput(IArray* values, std::int32_t* index, IGPValue** value) {
  if (!values || !index || !value) return E_POINTER;
  *index = -1, *value = nullptr;
  const auto* const last = m_paramRecords + m_paramCount;
  const auto* const record = std::find_if(m_paramRecords, m_paramRecords + m_paramCount, isRasterOutput);
  ComPtr<IGPValue> found;
  if (record == last || countOf(values) == 0) return S_FALSE;
  const auto position = static_cast<std::int32_t>(record - m_paramRecords);
  UnpackGPValue(values, position, nullptr, found.out());
  if (!query<IDERasterDataset>(found)) return S_FALSE;
  return *index = position, found.copyTo(value);
}

// Here n is the position among all parameters, not a count of matching inputs. With a raster at 0,
// a number at 1 and a raster at 2, n = 1 answers S_FALSE and n = 2 the second raster.
HRESULT GPRasterFuncBase::GetNthDEGeoInput(std::int32_t n, IArray* values, VARIANT_BOOL skipEmpty,
                                           IDEGeoDataset** element) {
  if (!element || !values) return E_POINTER;
  *element = nullptr;
  const ParamRecord* const record = recordAt(n);
  ComPtr<IGPValue> value;
  if (!record || record->direction != qiroGPParameterDirectionInput || isSetting(*record)) return S_FALSE;
  UnpackGPValue(values, n, nullptr, value.out());
  const auto found = query<IDEGeoDataset>(value);
  if (!found || (skipEmpty && !isFilled(value.get()))) return S_FALSE;
  return found.copyTo(element);
}

// Takes the bands from the data element of the layer, or from a description of its raster where
// the element is neither a band nor a dataset.
HRESULT GPRasterFuncBase::CollectDEBandsFromGPRL(IGPRasterLayer* layer, IArray** bands) {
  if (!layer || !bands) return E_POINTER;
  *bands = nullptr;
  const auto list = create<IArray>(CLSID_Array);
  ComPtr<IDataElement> element;
  ComPtr<IArray> children;
  if (!list) return E_FAIL;
  if (const auto own = query<IGPLayer>(layer)) own->get_DataElement(element.out());
  if (!query<IDERasterBand>(element) && !query<IDERasterDataset>(element)) {
    // The layer's raster describes itself.
    ComPtr<IRaster> raster;
    ComPtr<IRasterDataset> dataset;
    const auto copier = create<IRasterPropertyCopier>(CLSID_RasterPropertyCopier);
    const auto described = create<IDERasterDataset>(CLSID_DERasterDataset);
    m_rasterHelper->GetRasterOfLayer(layer, raster.out());
    // This success leaves bands null, unlike a layer whose element has no bands, which gives an
    // empty array.
    if (!raster) return S_OK;
    if (copier && described) copier->CopyDatasetProperties(raster.get(), described.get());
    element = query<IDataElement>(described);
  }
  // An element that is a band is listed itself, as its children would not include it. A dataset
  // adds only its children.
  if (query<IDERasterBand>(element)) RETURN_IF_FAILED(list->Add(element.get()));
  if (element) element->get_Children(children.out());
  for (const auto& band : elementsOf<IDERasterBand>(children)) {
    if (band) RETURN_IF_FAILED(list->Add(band.get()));
  }
  return list.copyTo(bands);
}

// A list has the sum of its members: a raster of three bands and a number make 4. Members without
// bands add nothing, and an empty list gives 0.
HRESULT GPRasterFuncBase::GetBandCount(IGPValue* value, std::int32_t* count) {
  if (!value || !count) return E_POINTER;
  *count = 0;
  const auto list = query<IGPMultiValue>(value);
  if (!list) return *count = bandsOf(value), S_OK;
  for (std::int32_t i = 0; i < countOfMembers(list.get()); ++i) {
    ComPtr<IGPValue> member;
    UnpackMultiElement(list.get(), i, member.out());
    const bool isNumber = query<IGPDouble>(member) || query<IGPLong>(member);
    *count += isNumber ? 1 : bandsOf(member.get());
  }
  return S_OK;
}

// Never answers less than 1, so an output that is empty or has no bands yet counts as a single
// band.
HRESULT GPRasterFuncBase::GetOutputBandCount(OutputParamExtra* extra, IArray* values, std::int32_t* count) {
  if (!extra || !count) return E_POINTER;
  ComPtr<IGPValue> value;
  std::int32_t found = 0;
  UnpackGPValue(values, extra->paramIndex, nullptr, value.out());
  if (value) GetBandCount(value.get(), &found);
  return *count = std::max(found, 1), S_OK;
}

// The answer starts as true and turns false only on evidence. A dataset is whole if none of its
// bands says otherwise, so one without bands is whole and one floating-point band among three is
// enough for false.
HRESULT GPRasterFuncBase::IsDEGeoInteger(IDEGeoDataset* element, VARIANT_BOOL* integer) {
  if (!integer) return E_POINTER;
  *integer = VARIANT_TRUE;
  ComPtr<IArray> bands;
  if (query<IDERasterDataset>(element)) {
    query<IDataElement>(element)->get_Children(bands.out());
    for (const auto& band : elementsOf<IDERasterBand>(bands)) {
      if (!isWhole(band.get())) return *integer = VARIANT_FALSE, S_OK;
    }
    return S_OK;
  }
  if (const auto band = query<IDERasterBand>(element))
    band->get_IsInteger(integer);
  else if (const auto constant = query<IConstantValue>(element))
    constant->get_IsInteger(integer);
  else if (const auto layer = layerOf<IGPRasterLayer>(element)) {
    ComPtr<IDataElement> shown;  // which knows it best
    query<IGPLayer>(layer)->get_DataElement(shown.out());
    // Asks again with the layer's data element, so that its bands are judged one by one. The
    // layer's own answer is used only when it has no such element.
    if (const auto data = query<IDEGeoDataset>(shown)) return IsDEGeoInteger(data.get(), integer);
    layer->get_IsInteger(integer);
  }
  return S_OK;
}

// Only single and double count as not whole. A text field or a null field answers true, so this
// does not tell whether a field holds numbers.
HRESULT GPRasterFuncBase::IsFieldInteger(IField* field, VARIANT_BOOL* integer) {
  if (!integer) return E_POINTER;
  qiroFieldType type = qiroFieldTypeUnknown;
  if (field) field->get_Type(&type);
  return answerBool(type != qiroFieldTypeSingle && type != qiroFieldTypeDouble, integer);
}

// Whole only if no input speaks against it; an empty array therefore gives true.
HRESULT GPRasterFuncBase::GetCombinedRasterDataType(IArray* inputs, VARIANT_BOOL* integer) {
  if (!integer) return E_POINTER;
  *integer = VARIANT_FALSE;
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    VARIANT_BOOL whole = VARIANT_TRUE;
    // A double settles it by its type, even if its value is 2.0. The answer is still false from
    // the start.
    if (query<IGPDouble>(input)) return S_OK;
    IsDEGeoInteger(query<IDEGeoDataset>(input).get(), &whole);
    if (!whole) return S_OK;
  }
  return *integer = VARIANT_TRUE, S_OK;
}

}  // namespace qiro
