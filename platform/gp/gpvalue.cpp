/*
 * Gives parameter values their shared part: identity and copying by class id, the head of the
 * stream, the XML type name, and a record of what was meant by the value. Derived classes add
 * their own state after the base, and have to read it in the order in which they wrote it. While
 * travelling layers are current, the stream can also carry a layer number and words; otherwise
 * neither is written, and a stream that has them is refused. The free functions reach the record
 * through dynamic_cast, so a value not built on this base has none.
 */
#include "platform/gp/gpvalue.h"

#include "platform/com/createinstance.h"
#include "platform/gp/travellinglayers.h"
#include "platform/gp/valueparts.h"

namespace qiro {
namespace {

constexpr short kStreamVersion = 1, kTravellingVersion = 2, kWithWords = 3;

// Of this process.
ComPtr<IUnknown> layerIn(const GPValue::Meant& meant) {
  return query<ILayerElsewhere>(meant.layer) ? nullptr : meant.layer;
}

// 0 for what is no layer, and wherever the value does not come back from.
std::int32_t numberOnTheWay(const GPValue::Meant& meant) {
  auto* const layers = TravellingLayers::current();
  if (!layers) return 0;
  const auto layer = layerIn(meant);
  // A layer held here gets its number from the current travel; one from elsewhere keeps the number
  // it came with, so that the other process knows it again.
  return layer ? layers->numberOf(layer.get()) : meant.number;
}

}  // namespace

HRESULT GPValue::get_DataType(IGPDataType** type) { return dataTypeByName(dataType_).copyTo(type); }

HRESULT GPValue::Empty() {
  meant_ = {};
  SetModified();
  return S_OK;
}

HRESULT GPValue::Describe(const wchar_t*, VARIANT* value) {
  if (!value) return E_POINTER;
  VariantInit(value);
  return S_FALSE;
}

HRESULT GPValue::Clone(IClone** clone) {
  if (!clone) return E_POINTER;
  *clone = nullptr;
  const auto copy = create<IClone>(classId_);
  if (!copy) return E_FAIL;
  RETURN_IF_FAILED(copy->Assign(this));
  return copy.copyTo(clone);
}

HRESULT GPValue::Assign(IClone* source) {
  if (!source) return E_POINTER;
  // Takes the whole record, foreign mark included, where keepMeant can only add that mark. A
  // source not built on this base leaves the record as it was.
  if (const auto* const from = dynamic_cast<GPValue*>(source)) meant_ = from->meant_;
  SetModified();
  return S_OK;
}

HRESULT GPValue::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  CLSID theirs;
  const auto persist = query<IPersistStream>(other);
  *equal =
      persist && SUCCEEDED(persist->GetClassID(&theirs)) && theirs == classId_ ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

HRESULT GPValue::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  if (!identical) return E_POINTER;
  *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

HRESULT GPValue::GetClassID(CLSID* classId) {
  if (!classId) return E_POINTER;
  *classId = classId_;
  return S_OK;
}

HRESULT GPValue::Load(IStream* stream) {
  short version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  auto* const layers = TravellingLayers::current();
  // Versions 2 and 3 pass only while travelling layers are current, which is why the code below
  // can use them without another test.
  if (version < 1 || version > (layers ? kWithWords : kStreamVersion)) return E_FAIL;
  RETURN_IF_FAILED(KelStreamRead(stream, &xmlFlag_));
  meant_ = {};
  if (version >= kTravellingVersion) {
    RETURN_IF_FAILED(KelStreamRead(stream, &meant_.number));
    meant_.layer = layers->layerOf(meant_.number);
  }
  if (version == kWithWords) RETURN_IF_FAILED(ReadString(stream, meant_.words));
  dirty_ = false;
  return S_OK;
}

HRESULT GPValue::Save(IStream* stream, BOOL clearDirty) {
  const std::int32_t number = numberOnTheWay(meant_);
  const auto* const layers = TravellingLayers::current();
  const bool hasWords = layers && layers->takesWords() && !meant_.words.IsEmpty();
  // Layer number 7 without words gives version 2 and the 7; words without a layer give version 3,
  // a 0 and the words. The 0 has to be written, as Load reads a number from version 2 upwards.
  RETURN_IF_FAILED(KelStreamWrite(stream, hasWords ? kWithWords
                                          : number ? kTravellingVersion
                                                   : kStreamVersion));
  RETURN_IF_FAILED(KelStreamWrite(stream, xmlFlag_));
  if (number || hasWords) RETURN_IF_FAILED(KelStreamWrite(stream, number));
  if (hasWords) RETURN_IF_FAILED(WriteString(stream, meant_.words));
  if (clearDirty) dirty_ = false;
  return S_OK;
}

HRESULT GPValue::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  if (!dataType_.IsEmpty()) RETURN_IF_FAILED(data->SetTypeName(dataType_));
  return data->SetTypeNamespace(c_xml_ns_qiro);
}

HRESULT GPValue::Deserialize(IXMLSerializeData* data) { return data ? S_OK : E_POINTER; }

ComPtr<IUnknown> layerObjectOf(IGPValue* value) {
  const auto* const own = dynamic_cast<GPValue*>(value);
  return own ? layerIn(own->meant()) : nullptr;
}
String wordsOf(IGPValue* value) {
  const auto* const own = dynamic_cast<GPValue*>(value);
  if (own && !own->meant().words.IsEmpty()) return own->meant().words;
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}
void keepLayerObject(IGPValue* value, IUnknown* layer) {
  // The number is left out and falls back to 0, because it belonged to the layer before.
  if (auto* const own = dynamic_cast<GPValue*>(value)) own->keepMeant({own->meant().words, layer});
}
void keepWords(IGPValue* value, const String& words) {
  if (auto* const own = dynamic_cast<GPValue*>(value))
    own->keepMeant({words, own->meant().layer, own->meant().number});
}

bool isForeign(IGPValue* value) {
  const auto* const own = dynamic_cast<GPValue*>(value);
  return own && own->meant().isForeign;
}
void keepForeign(IGPValue* value, bool withParts) {
  if (auto* const own = dynamic_cast<GPValue*>(value))
    own->keepMeant({own->meant().words, own->meant().layer, own->meant().number, true});
  // Each part is marked together with its own parts and handed back as the same object, so only
  // the marks change.
  if (withParts)
    changeParts(value, [](const ValuePart& part) { return keepForeign(part.value.get(), true), part.value; });
}

HRESULT GPValue::DescribeString(const String& text, VARIANT* value) { return Variant(text).copyTo(value); }

HRESULT GPValue::DescribeUnknown(IUnknown* object, VARIANT* value) {
  return object ? Variant(object).copyTo(value) : Variant::null().copyTo(value);
}

}  // namespace qiro
