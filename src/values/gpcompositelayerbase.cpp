#include "qiro/values/gpcompositelayerbase.h"

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "qiro/values/clonecompare.h"
#include "src/values/standsfor.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

constexpr std::uint16_t kStreamVersion = 1;

// A list of the same layers, or of copies of them. Null for none.
ComPtr<IArray> listOf(IArray* source, bool copies) {
  const auto list = source ? create<IArray>(CLSID_Array) : nullptr;
  for (const auto& child : elementsOf<IUnknown>(source)) {
    const auto taken = copies ? cloneOf(child) : child;
    if (list && taken) list->Add(taken.get());
  }
  return list;
}

bool areDifferent(IArray* a, IArray* b) {
  if (!a || !b) return a != b;
  if (countOf(a) != countOf(b)) return true;
  for (std::int32_t i = 0; i < countOf(a); ++i) {
    if (AreClonesDifferent(elementAt<IUnknown>(a, i), elementAt<IUnknown>(b, i))) return true;
  }
  return false;
}

}  // namespace

GPCompositeLayerBase::GPCompositeLayerBase(const GPCompositeLayerBase& other)
    : GPLayerBase(other), children_(listOf(other.children_.get(), false)) {}

GPCompositeLayerBase& GPCompositeLayerBase::operator=(const GPCompositeLayerBase& other) {
  if (this == &other) return *this;
  GPLayerBase::operator=(other);
  children_ = listOf(other.children_.get(), false);
  return *this;
}

void GPCompositeLayerBase::InitLayers() {
  if (!children_) children_ = create<IArray>(CLSID_Array);
}

HRESULT GPCompositeLayerBase::get_Count(std::int32_t* count) {
  return count ? (*count = countOf(children_.get()), S_OK) : E_POINTER;
}

HRESULT GPCompositeLayerBase::get_Layer(std::int32_t index, IGPLayer** layer) {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  if (!children_) return S_FALSE;
  ComPtr<IUnknown> child;
  RETURN_IF_FAILED(children_->get_Element(index, child.out()));
  return child ? child->QueryInterface(IGPLayer::iid, reinterpret_cast<void**>(layer)) : E_NOINTERFACE;
}

HRESULT GPCompositeLayerBase::Add(IGPLayer* layer) {
  if (!layer) return S_OK;
  InitLayers();
  if (!children_) return E_FAIL;
  SetModified();
  return children_->Add(layer);
}

HRESULT GPCompositeLayerBase::Remove(std::int32_t index) {
  if (!children_) return S_FALSE;
  SetModified();
  return children_->Remove(index);
}

HRESULT GPCompositeLayerBase::Clear() {
  if (children_) children_->RemoveAll();
  children_.reset();
  SetModified();
  return S_OK;
}

HRESULT GPCompositeLayerBase::get_Children(IArray** children) {
  return (countOf(children_.get()) ? children_ : ComPtr<IArray>()).copyTo(children);
}

HRESULT GPCompositeLayerBase::Empty() {
  Clear();
  return GPLayerBase::Empty();
}

HRESULT GPCompositeLayerBase::Describe(const wchar_t* name, VARIANT* value) {
  if (value && children_ && String(name).CompareNoCase(L"Children") == 0) {
    return DescribeUnknown(children_.get(), value);
  }
  return GPLayerBase::Describe(name, value);
}

HRESULT GPCompositeLayerBase::get_Extent(IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  ComPtr<IEnvelope> all;
  ComPtr<ISpatialReference> reference;  // the group's own: its members may have others
  get_SpatialReference(reference.out());
  for (const auto& child : elementsOf<IDEGeoDataset>(children_)) {
    ComPtr<IEnvelope> one;
    if (!child || FAILED(child->get_Extent(one.out())) || !one) continue;
    const auto own = cloneOf(one);
    if (const auto area = query<IGeometry>(own); area && reference) area->Project(reference.get());
    if (all) {
      all->Union(own.get());
    } else {
      all = own;
    }
  }
  RETURN_IF_FAILED(all.copyTo(extent));
  return all ? S_OK : S_FALSE;
}

HRESULT GPCompositeLayerBase::get_SpatialReference(ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  for (const auto& child : elementsOf<IDEGeoDataset>(children_)) {
    if (child && SUCCEEDED(child->get_SpatialReference(reference)) && *reference) return S_OK;
  }
  return S_FALSE;
}

HRESULT GPCompositeLayerBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPCompositeLayer>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  ComPtr<IArray> children;
  from->get_Children(children.out());
  children_ = listOf(children.get(), true);
  return GPLayerBase::Assign(source);
}

HRESULT GPCompositeLayerBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPCompositeLayer>(other);
  if (!that) return S_OK;
  ComPtr<IArray> mine, theirs;
  get_Children(mine.out());
  that->get_Children(theirs.out());
  return areDifferent(theirs.get(), mine.get()) ? S_OK : GPLayerBase::IsEqual(other, equal);
}

HRESULT GPCompositeLayerBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const std::int32_t count = countOf(children_.get());
  if (FAILED(KelStreamWrite(stream, kStreamVersion)) || FAILED(GPLayerBase::Save(stream, false)) ||
      FAILED(KelStreamWrite(stream, count))) {
    return E_FAIL;
  }
  for (const auto& child : elementsOf<IUnknown>(children_)) {
    if (FAILED(SaveObject(child.get(), stream, clearDirty))) return E_FAIL;
  }
  if (clearDirty) SetClean();
  return S_OK;
}

HRESULT GPCompositeLayerBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::uint16_t version = 0;
  std::int32_t count = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kStreamVersion ||
      FAILED(GPLayerBase::Load(stream))) {
    return E_FAIL;
  }
  Clear();
  if (FAILED(KelStreamRead(stream, &count)) || count < 0) return E_FAIL;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPLayer> child;
    if (FAILED(LoadObject(child, stream))) return E_FAIL;
    Add(child.get());
  }
  SetClean();
  return S_OK;
}

HRESULT GPCompositeLayerBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPLayerBase::Serialize(data));
  if (!WritesOwnXml() || countOf(children_.get()) == 0) return S_OK;
  if (const auto items = query<IArrayXmlType>(children_)) {
    RETURN_IF_FAILED(items->put_ItemTypeName(L"GPLayer"));
    RETURN_IF_FAILED(items->put_ItemNamespace(c_xml_ns_qiro));
  }
  return data->AddObject(L"Layers", children_.get());
}

HRESULT GPCompositeLayerBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPLayerBase::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  return FAILED(ReadXmlObject(data, L"Layers", L"ArrayOfGPLayer", children_)) ? E_FAIL : S_OK;
}

HRESULT GPCompositeLayerTypeBase::ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  return ValidateKindOfValue(value, domain, message);
}
bool GPCompositeLayerTypeBase::AcceptsDataType(IGPDataType* type) {
  return query<IGPCompositeLayerType>(type) || query<IDELayerType>(type);
}
bool GPCompositeLayerTypeBase::AcceptsValue(IGPValue* value) {
  return query<IGPCompositeLayer>(value) || standsFor<IGPCompositeLayer>(value);
}

}  // namespace qiro
