/*
 * Represents a layer by its name, together with an area of interest and a data element. The name
 * is also the text of the value: SetAsText looks for a known layer of that name and copies it, or
 * else keeps just the name. Extent and spatial reference are not stored but passed on to the data
 * element. The type class uses the same search when it creates a value from text.
 */
#include "qiro/values/gplayerbase.h"

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/browsefilters.h"
#include "platform/gp/utilities.h"
#include "qiro/values/clonecompare.h"
#include "src/values/expression.h"
#include "src/values/valuenamed.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {
constexpr std::uint16_t kStreamVersion = 2;
}

HRESULT GPLayerBase::IsEmpty(VARIANT_BOOL* empty) {
  // Only the name counts: a layer with a data element but no name is empty.
  return empty ? (*empty = name_.IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
}

HRESULT GPLayerBase::Empty() {
  GPValue::Empty();
  name_.Empty();
  area_.reset();
  element_.reset();
  return S_OK;
}

HRESULT GPLayerBase::GetAsText(BSTR* text) { return answerText(name_.view(), text); }

// S_FALSE means that no layer was copied and only the name is kept. That is a success, so callers
// should test with FAILED and not compare with S_OK.
HRESULT GPLayerBase::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  // Copied before Empty() clears name_, as the text might point into it.
  const String wanted(text);
  Empty();
  ComPtr<IGPValue> known;
  if (const auto utilities = create<IGPUtilities>(CLSID_GPUtilities)) {
    RETURN_IF_FAILED(utilities->FindLayer(wanted, nullptr, known.out()));
  }
  if (const auto source = query<IClone>(known)) {
    // Assign is virtual, so a derived class copies its own part too and may refuse the layer, as
    // GPFeatureLayerBase does with E_INVALIDARG for another kind. Empty() then removes what may
    // have been copied, and the name alone remains.
    if (const HRESULT hr = Assign(source.get()); SUCCEEDED(hr)) return hr;
    Empty();
  }
  put_NameString(wanted);
  return S_FALSE;
}

HRESULT GPLayerBase::Describe(const wchar_t* name, VARIANT* value) {
  if (!value) return E_POINTER;
  const String wanted(name);
  if (wanted.CompareNoCase(L"NameString") == 0) return DescribeString(name_, value);
  if (wanted.CompareNoCase(L"DataElement") == 0) return DescribeUnknown(element_.get(), value);
  if (wanted.CompareNoCase(L"AreaOfInterest") == 0) return DescribeUnknown(area_.get(), value);
  // Names known to the layer or to GPValue win; only when both have passed, which S_FALSE tells,
  // does the data element get its turn. A property of the element with a name already used here is
  // therefore hidden.
  const HRESULT hr = GPValue::Describe(name, value);
  const auto data = query<IGPDescribe>(element_);
  return hr == S_FALSE && data ? data->Describe(name, value) : hr;
}

HRESULT GPLayerBase::get_NameString(BSTR* name) { return GetAsText(name); }
HRESULT GPLayerBase::put_NameString(const wchar_t* name) {
  keepMeant({});  // a new name may be that of another one
  name_ = name;
  SetModified();
  return S_OK;
}
HRESULT GPLayerBase::get_AreaOfInterest(IEnvelope** area) { return area_.copyTo(area); }
HRESULT GPLayerBase::putref_AreaOfInterest(IEnvelope* area) {
  area_ = area;
  SetModified();
  return S_OK;
}
HRESULT GPLayerBase::SetAOICoords(double xMin, double yMin, double xMax, double yMax) {
  area_ = makeEnvelope({xMin, yMin, xMax, yMax});
  SetModified();
  return S_OK;
}
HRESULT GPLayerBase::get_DataElement(IDataElement** element) { return element_.copyTo(element); }
HRESULT GPLayerBase::putref_DataElement(IDataElement* element) { return element_ = element, S_OK; }

// The extent is that of the data element and has nothing to do with area_. Without an element that
// is a geodataset the answer is still S_OK, with null, so callers must check the pointer.
HRESULT GPLayerBase::get_Extent(IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  const auto data = query<IDEGeoDataset>(element_);
  return data ? data->get_Extent(extent) : S_OK;
}
HRESULT GPLayerBase::putref_Extent(IEnvelope* extent) {
  const auto data = query<IDEGeoDataset>(element_);
  // S_FALSE tells the caller that there was no geodataset to take the extent.
  return data ? data->putref_Extent(extent) : S_FALSE;
}
HRESULT GPLayerBase::get_SpatialReference(ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  const auto data = query<IDEGeoDataset>(element_);
  return data ? data->get_SpatialReference(reference) : S_OK;
}
HRESULT GPLayerBase::putref_SpatialReference(ISpatialReference* reference) {
  if (const auto data = query<IDEGeoDataset>(element_)) data->putref_SpatialReference(reference);
  return S_OK;
}

HRESULT GPLayerBase::get_Resolved(VARIANT_BOOL* resolved) {
  // The layer keeps no state about variables, so this answer is fixed; the helpers below work on
  // its text each time.
  return resolved ? (*resolved = VARIANT_FALSE, S_OK) : E_POINTER;
}
HRESULT GPLayerBase::get_Variables(IArray** variables) {
  return variables ? (*variables = nullptr, S_OK) : E_POINTER;
}
HRESULT GPLayerBase::ResolveValue(IGPVariableManager* variables, IGPValue** value) {
  return ResolveValueText(this, variables, value);
}
HRESULT GPLayerBase::GetVariableNames(IStringArray** names) { return VariableNamesOfValue(this, names); }
HRESULT GPLayerBase::GetAsText(IGPVariableManager* variables, BSTR* text) {
  return ExpandValueText(this, variables, text);
}

HRESULT GPLayerBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPLayer>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  BString name;
  ComPtr<IEnvelope> area;
  ComPtr<IDataElement> element;
  from->get_NameString(name.out());
  from->get_AreaOfInterest(area.out());
  from->get_DataElement(element.out());
  name_ = name.c_str();
  // Clones rather than shared pointers: a later change to the envelope or element of the source
  // does not reach this layer.
  area_ = cloneOf(area);
  element_ = cloneOf(element);
  return GPValue::Assign(source);
}

HRESULT GPLayerBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPLayer>(other);
  if (!that) return S_OK;
  BString name;
  ComPtr<IEnvelope> area;
  ComPtr<IDataElement> element;
  that->get_NameString(name.out());
  that->get_AreaOfInterest(area.out());
  that->get_DataElement(element.out());
  // Names are compared without regard to case, so "Roads" equals "roads". The base class is asked
  // only if name, area and element all agree.
  const bool different = name_.CompareNoCase(name) != 0 || AreClonesDifferent(area_, area) ||
                         AreClonesDifferent(element_, element);
  return different ? S_OK : GPValue::IsEqual(other, equal);
}

HRESULT GPLayerBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  // The chain stops at the first failure, and each failure becomes E_FAIL. Load reads the parts in
  // the same order. A null area or element is passed to SaveObject as well, so its place in the
  // stream is not skipped.
  const bool written = SUCCEEDED(KelStreamWrite(stream, kStreamVersion)) &&
                       SUCCEEDED(GPValue::Save(stream, false)) && SUCCEEDED(name_.Write(stream)) &&
                       SUCCEEDED(SaveObject(area_.get(), stream, clearDirty)) &&
                       SUCCEEDED(SaveObject(element_.get(), stream, clearDirty));
  if (!written) return E_FAIL;
  if (clearDirty) SetClean();
  return S_OK;
}

HRESULT GPLayerBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::uint16_t version = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kStreamVersion) return E_FAIL;
  const bool read = SUCCEEDED(GPValue::Load(stream)) && SUCCEEDED(name_.Read(stream)) &&
                    SUCCEEDED(LoadObject(area_, stream)) && SUCCEEDED(LoadObject(element_, stream));
  if (!read) return E_FAIL;
  // Older streams end with a map layer that nobody needs.
  ComPtr<IUnknown> mapLayer;
  // The object is read only to get past it. GPFeatureLayerBase::Load goes on in the same stream
  // with its own part, which would start at the wrong place if the old layer were left unread.
  if (version < 2 && FAILED(LoadObject(mapLayer, stream))) return E_FAIL;
  SetClean();
  return S_OK;
}

HRESULT GPLayerBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Serialize(data));
  if (!WritesOwnXml()) return S_OK;
  RETURN_IF_FAILED(data->AddText(kXmlNameString, name_));
  // The area of interest is stored under the name for the extent, and Deserialize puts it back
  // into area_. The extent of get_Extent travels with the data element.
  RETURN_IF_FAILED(AddXmlObject(data, kXmlExtent, area_.get()));
  return AddXmlObject(data, kXmlDataElement, element_.get());
}

HRESULT GPLayerBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  RETURN_IF_FAILED(ReadXmlString(data, kXmlNameString, name_));
  if (FAILED(ReadXmlObject(data, kXmlExtent, L"Extent", area_))) return E_FAIL;
  return FAILED(ReadXmlObject(data, kXmlDataElement, L"DataElement", element_)) ? E_FAIL : S_OK;
}

HRESULT GPLayerTypeBase::CreateValue(const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  const auto find = [&](IGPUtilities& utilities) {
    ComPtr<IGPValue> known;
    utilities.FindLayer(text, nullptr, known.out());
    return known;
  };
  // The search supplies a layer by name and AcceptsValue decides whether this type can use it. If
  // nothing suitable comes back, the general CreateValue makes a value from the text, so an
  // unknown name is not an error at this point.
  const auto named = valueNamed(text, find, [&](IGPValue* data) { return AcceptsValue(data); });
  return named ? named.copyTo(value) : GPDataType::CreateValue(text, value);
}

HRESULT GPLayerTypeBase::get_OpenGxObjectFilters(IArray** filters) {
  return makeBrowseFilters({qiroForwardDeclare::CLSID_GxFilterLayers}, filters);
}

}  // namespace qiro
