/*
 * Empties, copies, compares, stores and reads a value by asking the derived class for its members
 * and running one operation over all of them. The list is built anew for each operation and stands
 * for the value's own fields, so writing through it changes the value. The base part comes before
 * the members in the stream, and Load reads in the order in which Save writes.
 */
#include "framework/values/membervalue.h"

#include <typeinfo>

#include "platform/text/streamversion.h"

namespace qiro {

Members MemberValue::members() {
  Members all;
  list(all);
  return all;
}

HRESULT MemberValue::Empty() {
  members().clearValues();
  return GPValue::Empty();
}

HRESULT MemberValue::Assign(IClone* source) {
  if (!source) return E_POINTER;
  auto* const from = dynamic_cast<MemberValue*>(source);
  // By default only the very same class will do; a class lets others in by overriding isRelated.
  if (!from || (typeid(*from) != typeid(*this) && !isRelated(*from))) return E_INVALIDARG;
  if (from == this) return S_OK;
  members().copyFrom(from->members());
  return GPValue::Assign(source);
}

HRESULT MemberValue::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  auto* const that = dynamic_cast<MemberValue*>(other);
  const bool sameClass = that && typeid(*that) == typeid(*this);
  return answerBool(sameClass && members().equals(that->members()), equal);
}

HRESULT MemberValue::Save(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
  return members().save(stream, clearDirty);
}

HRESULT MemberValue::Load(IStream* stream) {
  const auto load = [&]() -> HRESULT {
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(GPValue::Load(stream));
    return members().load(stream);
  };
  const HRESULT hr = load();
  // Without this, a stream that breaks off would leave new members beside old ones.
  if (FAILED(hr)) Empty();
  return hr;
}

HRESULT MemberValue::Serialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Serialize(data));
  return members().write(data);
}

HRESULT MemberValue::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  // Clears the members before they are read, so that none keeps a value from earlier.
  Empty();
  return members().read(data);
}

}  // namespace qiro
