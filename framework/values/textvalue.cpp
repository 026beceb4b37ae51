/*
 * Gives values their common behaviour through one text form: a flag says whether there is a value
 * at all, and the derived class turns its state into text and back. Typed text goes through format
 * and parse; copies, comparison, streams and XML go through stored and restore, which by default
 * are the same pair. A value counts as filled only after its text was accepted.
 */
#include "framework/values/textvalue.h"

#include <limits>

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {
constexpr std::int32_t kWrongValue = 1;
}  // namespace

bool numberFrom(const String& text, double& number) {
  Variant value(text);
  // The invariant locale keeps the decimal point a point, whatever the user's regional settings
  // are. The variant is converted in place, so dblVal may be read only after success; on failure
  // number keeps its old value.
  if (FAILED(VariantChangeTypeEx(&value, &value, LOCALE_INVARIANT, 0, VT_R8))) return false;
  number = value.dblVal;
  return true;
}

bool storedNumberFrom(const String& text, double& number) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // The sign comes off first, so "-inf" is tested as "inf" and gives minus infinity, while "-5"
  // goes on to numberFrom whole.
  const bool isNegative = text.Left(1) == L"-";
  const String word = isNegative ? text.Mid(1) : text;
  if (word == L"nan") return number = std::numeric_limits<double>::quiet_NaN(), true;
  if (word == L"inf") return number = isNegative ? -infinity : infinity, true;
  return numberFrom(text, number);
}

HRESULT answerWrongValue(IGPMessage** message) {
  if (!message) return S_FALSE;
  const auto made = create<IGPMessageInit>(CLSID_GPMessage);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->Initialise(qiroGPMessageTypeError, kWrongValue));
  RETURN_IF_FAILED(made->QueryInterface(IGPMessage::iid, reinterpret_cast<void**>(message)));
  return S_FALSE;
}

bool TextValue::set(const String& text) {
  if (!text.IsEmpty() && !restore(text)) return false;
  empty_ = text.IsEmpty();
  return true;
}

HRESULT TextValue::IsEmpty(VARIANT_BOOL* empty) {
  return empty ? (*empty = empty_ ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
}

HRESULT TextValue::Empty() {
  empty_ = true;
  return GPValue::Empty();
}

HRESULT TextValue::GetAsText(BSTR* text) {
  return answerText(empty_ ? std::wstring_view() : format().view(), text);
}

HRESULT TextValue::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (message) *message = nullptr;
  const String wanted(text);
  if (wanted.IsEmpty()) return Empty();
  if (!parse(wanted)) return answerWrongValue(message);
  setFilled();
  return S_OK;
}

HRESULT TextValue::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto* const from = dynamic_cast<TextValue*>(source);
  // The exact class must match, since a text of another value class could fit here by chance and
  // mean something else.
  if (!from || typeid(*from) != typeid(*this)) return E_INVALIDARG;
  if (from == this) return S_OK;
  if (!set(from->empty_ ? String() : from->stored())) return E_FAIL;
  return GPValue::Assign(source);
}

HRESULT TextValue::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  const auto* const that = dynamic_cast<TextValue*>(other);
  // Two empty values of one class are equal whatever they held before; stored texts count only
  // when both are filled.
  const bool same = that && typeid(*that) == typeid(*this) && that->empty_ == empty_ &&
                    (empty_ || that->stored() == stored());
  *equal = same ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

HRESULT TextValue::Save(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint8_t>(!empty_)));
  return WriteString(stream, empty_ ? String() : stored());
}

HRESULT TextValue::Load(IStream* stream) {
  std::uint8_t filled = 0;
  String text;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(GPValue::Load(stream));
  RETURN_IF_FAILED(KelStreamRead(stream, &filled));
  RETURN_IF_FAILED(ReadString(stream, text));
  // Flag and text must agree: 0 with the text "5" is refused, and so is a flag above 1.
  if (filled > 1 || (filled && !restore(text)) || (!filled && !text.IsEmpty())) return E_FAIL;
  empty_ = !filled;
  return S_OK;
}

HRESULT TextValue::Serialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Serialize(data));
  return empty_ ? S_OK : data->AddText(L"Value", stored());
}

HRESULT TextValue::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  std::int32_t index = -1;
  empty_ = true;
  if (data->Find(L"Value", &index) != S_OK) return S_OK;
  BString text;
  RETURN_IF_FAILED(data->GetText(index, text.out()));
  if (!restore(text.c_str())) return E_FAIL;
  empty_ = false;
  return S_OK;
}

}  // namespace qiro
