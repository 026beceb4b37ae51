/*
 * Extends the layer value with a TableSource, which holds the data element as it was given, the
 * field info, a set of ids and a where clause. The element kept by the base class is derived from
 * it: when the original or the field info changes, ModifyFields puts the result of shown() there.
 * Copies, comparisons, streams and XML each handle the base part and source_ in turn. The type
 * class decides which types and values pass for feature layers and keeps raster catalogs out.
 */
#include "qiro/values/gpfeaturelayerbase.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/browsefilters.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/servicevalues.h"
#include "src/values/standsfor.h"
#include "src/values/tablesource.h"

namespace qiro {
namespace {
// Independent of the constant of the same name for GPLayerBase: each class writes its own version
// number into the stream.
constexpr std::uint16_t kStreamVersion = 2;

}  // namespace

GPFeatureLayerBase::GPFeatureLayerBase(REFCLSID classId, const wchar_t* dataType)
    : GPLayerBase(classId, dataType), source_(std::make_unique<TableSource>()) {}
// source_ is a unique_ptr, which cannot be copied, so the new layer gets a TableSource of its own.
GPFeatureLayerBase::GPFeatureLayerBase(const GPFeatureLayerBase& other)
    : GPLayerBase(other), source_(std::make_unique<TableSource>(*other.source_)) {}
GPFeatureLayerBase& GPFeatureLayerBase::operator=(const GPFeatureLayerBase& other) {
  GPLayerBase::operator=(other);
  *source_ = *other.source_;
  return *this;
}
// Defaulted here because unique_ptr needs the complete TableSource to delete it.
GPFeatureLayerBase::~GPFeatureLayerBase() = default;

void GPFeatureLayerBase::ModifyFields() { setElement(source_->shown()); }

HRESULT GPFeatureLayerBase::get_DEFeatureClass(IDEFeatureClass** out) {
  return query<IDEFeatureClass>(element()).copyTo(out);
}
HRESULT GPFeatureLayerBase::putref_DEFeatureClass(IDEFeatureClass* element) {
  return putref_DataElement(query<IDataElement>(element).get());
}
HRESULT GPFeatureLayerBase::get_DETable(IDETable** out) { return query<IDETable>(element()).copyTo(out); }
HRESULT GPFeatureLayerBase::putref_DETable(IDETable* element) {
  return putref_DataElement(query<IDataElement>(element).get());
}
HRESULT GPFeatureLayerBase::get_OriginalDE(IDETable** out) {
  return query<IDETable>(source_->original).copyTo(out);
}
// The given element becomes the original, and ModifyFields then derives the one to show.
// get_DataElement may therefore return another object than the one put in, while get_OriginalDE
// returns that one.
HRESULT GPFeatureLayerBase::putref_DataElement(IDataElement* element) {
  source_->original = element;
  ModifyFields();
  SetModified();
  return S_OK;
}
HRESULT GPFeatureLayerBase::get_FieldInfo(IGPFieldInfo** info) { return source_->fieldInfo.copyTo(info); }
HRESULT GPFeatureLayerBase::putref_FieldInfo(IGPFieldInfo* info) {
  source_->fieldInfo = info;
  ModifyFields();
  SetModified();
  return S_OK;
}
HRESULT GPFeatureLayerBase::get_FIDSet(IFIDSet** ids) { return source_->ids.copyTo(ids); }
HRESULT GPFeatureLayerBase::putref_FIDSet(IFIDSet* ids) { return source_->ids = ids, SetOwnRows(), S_OK; }
// The result is that of addId, but SetOwnRows() has run by then, even if adding the id fails.
HRESULT GPFeatureLayerBase::AddToFIDSet(std::int32_t id) { return SetOwnRows(), source_->addId(id); }
HRESULT GPFeatureLayerBase::get_WhereClause(BSTR* clause) {
  return answerText(source_->whereClause.view(), clause);
}
HRESULT GPFeatureLayerBase::put_WhereClause(const wchar_t* clause) {
  return source_->whereClause = clause, SetOwnRows(), S_OK;
}

HRESULT GPFeatureLayerBase::Empty() {
  GPLayerBase::Empty();
  source_->empty();
  return S_OK;
}

HRESULT GPFeatureLayerBase::Describe(const wchar_t* name, VARIANT* value) {
  if (!value) return E_POINTER;
  // All four names mean the shown element, not the original, and case does not matter: "table" and
  // "DETable" get the same answer.
  for (const wchar_t* data : {L"DEFeatureClass", L"FeatureClass", L"DETable", L"Table"}) {
    if (String(name).CompareNoCase(data) == 0) return DescribeUnknown(element().get(), value);
  }
  // S_FALSE means that source_ does not know the name, and only then is the base class asked;
  // failures are final. The layer is passed as a function, which leaves it to source_ whether to
  // look it up.
  const HRESULT hr = source_->describe(
      name, [this] { return layerMeantBy<IUnknown>(this); }, element().get(), value);
  return hr == S_FALSE ? GPLayerBase::Describe(name, value) : hr;
}

HRESULT GPFeatureLayerBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = TableSource::of<IGPFeatureLayer>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  *source_ = from->copy();
  // The base class copies the shown element straight into its member and not through
  // putref_DataElement, so the original copied just before is not replaced by it.
  return GPLayerBase::Assign(source);
}

HRESULT GPFeatureLayerBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = TableSource::of<IGPFeatureLayer>(other);
  return that && source_->isLike(*that) ? GPLayerBase::IsEqual(other, equal) : S_OK;
}

HRESULT GPFeatureLayerBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  // Load relies on the order of version, base part and source. The base part gets false, so the
  // value stays dirty until the source is written too.
  const bool written = SUCCEEDED(KelStreamWrite(stream, kStreamVersion)) &&
                       SUCCEEDED(GPLayerBase::Save(stream, false)) &&
                       SUCCEEDED(source_->save(stream, clearDirty));
  if (!written) return E_FAIL;
  if (clearDirty) SetClean();
  return S_OK;
}

HRESULT GPFeatureLayerBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::uint16_t version = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kStreamVersion) return E_FAIL;
  // The base part must come first, because source_ is handed the element that it has just loaded.
  // The flag is true for versions 0 and 1.
  if (FAILED(GPLayerBase::Load(stream)) || FAILED(source_->load(stream, version < 2, element().get())))
    return E_FAIL;
  SetClean();
  return S_OK;
}

HRESULT GPFeatureLayerBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPLayerBase::Serialize(data));
  return WritesOwnXml() ? source_->serialize(data) : S_OK;
}

HRESULT GPFeatureLayerBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPLayerBase::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  // The element read by the base class serves as the original before source_ reads its own part.
  source_->original = element();
  return source_->deserialize(data);
}

HRESULT GPFeatureLayerTypeBase::get_OpenGxObjectFilters(IArray** filters) {
  return makeBrowseFilters(
      {qiroForwardDeclare::CLSID_GxFilterFeatureClasses, qiroForwardDeclare::CLSID_GxFilterLayers}, filters);
}

HRESULT GPFeatureLayerTypeBase::ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  return ValidateKindOfValue(value, domain, message);
}

// The order counts: a raster catalog layer type that also answers as a feature layer type is
// refused by the first test and never reaches the later ones. The second test does the same for
// feature class types.
bool GPFeatureLayerTypeBase::AcceptsDataType(IGPDataType* type) {
  if (query<IGPFeatureLayerType>(type)) return !query<IGPRasterCatalogLayerType>(type);
  if (query<IGPShapeFileType>(type)) return !query<IDERasterCatalogType>(type);
  return query<IDELayerType>(type) != nullptr;
}

// Follows the pattern of AcceptsDataType for values, then also takes record set layers and values
// that stand for a feature layer.
bool GPFeatureLayerTypeBase::AcceptsValue(IGPValue* value) {
  if (query<IGPFeatureLayer>(value)) return !query<IGPRasterCatalogLayer>(value);
  if (query<IDEFeatureClass>(value)) return !query<IDERasterCatalog>(value);
  return query<IGPFeatureRecordSetLayer>(value) || standsFor<IGPFeatureLayer>(value);
}

}  // namespace qiro
