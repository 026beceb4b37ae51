/*
 * Carries out what is more than a field access in data elements: taking a new path, reaching the
 * metadata of the data behind it, naming the members and answering descriptions by property name.
 * In list each class adds its own members after those of its base; in Describe it looks for its
 * own property names first and hands other questions to its base, down to MemberValue. The catalog
 * path is what the rest hangs on: name and name object follow it, and the metadata methods open
 * the data through the element. Extent, fields and shape are answered as they were put, without
 * opening anything.
 */
#include "framework/values/dataelement.h"

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/utilities.h"

namespace qiro {
namespace {

// Property names match without regard to case, so "shapetype" finds ShapeType.
bool is(const wchar_t* property, const wchar_t* name) { return String(property).CompareNoCase(name) == 0; }

// The word that a description gives where get_ShapeType gives the number. A type without a case
// becomes "Any" and is no error.
const wchar_t* shapeName(std::int32_t type) {
  switch (type) {
    case qiroGeometryPoint:
      return L"Point";
    case qiroGeometryMultipoint:
      return L"Multipoint";
    case qiroGeometryPolyline:
      return L"Polyline";
    case qiroGeometryPolygon:
      return L"Polygon";
    case qiroGeometryMultiPatch:
      return L"MultiPatch";
    default:
      return L"Any";
  }
}

// A collection as the array that descriptions answer; null for none.
template <class Collection, class Item>
ComPtr<IArray> listed(Collection* collection, HRESULT (Collection::*count)(std::int32_t*),
                      HRESULT (Collection::*get)(std::int32_t, Item**)) {
  // No collection gives null, but one whose count cannot be read gives an empty array.
  const auto list = collection ? create<IArray>(CLSID_Array) : nullptr;
  std::int32_t size = 0;
  if (!list || FAILED((collection->*count)(&size))) return list;
  for (std::int32_t i = 0; i < size; ++i) {
    ComPtr<Item> item;
    // An item that cannot be read is left out and the later ones move up: of three with the second
    // unreadable, the third stands at index 1. So an index here need not be the collection's.
    if (SUCCEEDED((collection->*get)(i, item.out()))) list->Add(item.get());
  }
  return list;
}

}  // namespace

// The text is not checked against any data: the message stays null, and the result is that of
// put_CatalogPath.
HRESULT DataElement::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (message) *message = nullptr;
  Empty();  // what was known is about another dataset
  return put_CatalogPath(text);
}

// Unlike SetAsText, this does not call Empty, so extent, fields and the like stay as they were
// put. The name is derived afresh, and one given by put_Name before is lost.
HRESULT DataElement::put_CatalogPath(const wchar_t* path) {
  keepMeant({});
  // This has to be asked before path_ is overwritten: afterwards both would be equal, and the name
  // object of the old data would stay.
  if (!(path_ == path)) nameObject_.reset();  // of other data
  path_ = path;
  name_ = GPCatalogPath(path).GetFile();
  SetModified();
  return S_OK;
}

// S_OK comes with data set, S_FALSE with data null where the dataset opens but has no IMetadata,
// and a failure where it does not open. The callers therefore test data and not only the result.
HRESULT DataElement::openDocumented(ComPtr<IMetadata>& data) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IUnknown> opened;
  if (!utilities) return E_FAIL;
  RETURN_IF_FAILED(utilities->OpenDataset(this, opened.out()));
  data = query<IMetadata>(opened);
  return data ? S_OK : S_FALSE;
}
HRESULT DataElement::get_Metadata(IPropertySet** metadata) {
  if (!metadata) return E_POINTER;
  *metadata = nullptr;
  ComPtr<IMetadata> data;
  const HRESULT opened = openDocumented(data);
  return data ? data->get_Metadata(metadata) : opened;
}
// S_FALSE is no failure and gets past RETURN_IF_FAILED, so a dataset without metadata is refused
// here with E_NOTIMPL. Otherwise the caller would take its metadata for stored.
HRESULT DataElement::putref_Metadata(IPropertySet* metadata) {
  ComPtr<IMetadata> data;
  RETURN_IF_FAILED(openDocumented(data));
  return data ? data->putref_Metadata(metadata) : E_NOTIMPL;
}
// Where the dataset has no metadata the answer is S_FALSE, a success, while putref_Metadata fails
// in that case.
HRESULT DataElement::Update(std::int32_t action, std::int32_t interval) {
  ComPtr<IMetadata> data;
  const HRESULT opened = openDocumented(data);
  return data ? data->Update(action, interval) : opened;
}

// kind_ is missing here because the constructor fixes it for each class.
void DataElement::list(Members& members) {
  members.emplace_back(L"CatalogPath", path_, Member::name);
  members.emplace_back(L"Name", name_, Member::name);
  // How much has been retrieved so far does not make it another dataset, so these flags and the
  // children stay out of comparisons.
  members.emplace_back(L"ChildrenExpanded", expanded_, Member::uncompared);
  members.emplace_back(L"FullPropsRetrieved", described_, Member::uncompared);
  members.emplace_back(L"MetadataRetrieved", metadata_, Member::uncompared);
  members.emplace_back(L"Children", children_, Member::uncompared);
  members.emplace_back(L"NameObject", nameObject_, Member::passing);
  members.emplace_back(L"DescribedSince", since_, Member::passing);
}

HRESULT DataElement::Describe(const wchar_t* property, VARIANT* value) {
  if (!value) return E_POINTER;
  const GPCatalogPath path(path_);
  if (is(property, L"CatalogPath")) return DescribeString(path_, value);
  if (is(property, L"Name") || is(property, L"File")) return DescribeString(name_, value);
  // A name with a slash in it, such as "a/b", is answered whole. Any other base name comes from
  // the path, so after put_Name it need not fit the answer for Name.
  if (is(property, L"BaseName"))
    return DescribeString(name_.Find(L'/') < 0 ? path.GetBaseName() : name_, value);
  if (is(property, L"Extension")) return DescribeString(path.GetExtension(false), value);
  if (is(property, L"Path")) return DescribeString(path.GetPath(), value);
  if (is(property, L"DataElementType")) return DescribeString(kind_, value);
  if (is(property, L"ChildrenExpanded")) return describeFlag(expanded_, value);
  if (is(property, L"FullPropsRetrieved")) return describeFlag(described_, value);
  if (is(property, L"MetadataRetrieved")) return describeFlag(metadata_, value);
  if (is(property, L"Children")) return DescribeUnknown(children_.get(), value);
  return MemberValue::Describe(property, value);
}

void GeoElement::list(Members& members) {
  DataElement::list(members);
  members.emplace_back(L"Extent", extent_);
  members.emplace_back(L"SpatialReference", reference_);
}

HRESULT GeoElement::Describe(const wchar_t* property, VARIANT* value) {
  if (is(property, L"Extent")) return DescribeUnknown(extent_.get(), value);
  if (is(property, L"SpatialReference")) return DescribeUnknown(reference_.get(), value);
  return DataElement::Describe(property, value);
}

template <class Base>
void RowsElement<Base>::list(Members& members) {
  Base::list(members);
  members.emplace_back(L"HasOID", hasOid_);
  members.emplace_back(L"OIDFieldName", oidField_, Member::name);
  members.emplace_back(L"Fields", fields_);
  members.emplace_back(L"Indexes", indexes_, Member::passing);  // of the open dataset
}

template <class Base>
HRESULT RowsElement<Base>::Describe(const wchar_t* property, VARIANT* value) {
  if (is(property, L"HasOID")) return this->describeFlag(hasOid_, value);
  if (is(property, L"OIDFieldName")) return this->DescribeString(oidField_, value);
  // The array is built anew for each question, so adding to it or removing from it leaves fields_
  // as it is.
  if (is(property, L"Fields"))
    return this->DescribeUnknown(listed(fields_.get(), &IFields::get_FieldCount, &IFields::get_Field).get(),
                                 value);
  if (is(property, L"Indexes"))
    return this->DescribeUnknown(
        listed(indexes_.get(), &IIndexes::get_IndexCount, &IIndexes::get_Index).get(), value);
  return Base::Describe(property, value);
}
// The template's list and Describe are defined in this source file, so other files can link only
// against the bases instantiated here. A further base needs its own line.
template class RowsElement<DataElement>;
template class RowsElement<GeoElement>;

void FeatureClassElement::list(Members& members) {
  RowsElement<GeoElement>::list(members);
  members.emplace_back(L"FeatureType", featureType_);
  members.emplace_back(L"ShapeType", shapeType_);
  members.emplace_back(L"ShapeFieldName", shapeField_, Member::name);
  members.emplace_back(L"HasZ", hasZ_);
  members.emplace_back(L"HasM", hasM_);
  members.emplace_back(L"HasSpatialIndex", hasSpatialIndex_);
}

HRESULT FeatureClassElement::Describe(const wchar_t* property, VARIANT* value) {
  if (is(property, L"ShapeType")) return DescribeString(shapeName(shapeType_), value);
  if (is(property, L"ShapeFieldName")) return DescribeString(shapeField_, value);
  if (is(property, L"HasZ")) return describeFlag(hasZ_, value);
  if (is(property, L"HasM")) return describeFlag(hasM_, value);
  if (is(property, L"HasSpatialIndex")) return describeFlag(hasSpatialIndex_, value);
  return RowsElement<GeoElement>::Describe(property, value);
}

}  // namespace qiro
