#include "framework/values/membervalue.h"

#include <cwchar>
#include <typeinfo>

namespace qiro {
namespace {

constexpr short kStreamVersion = 1;

}  // namespace

Members MemberValue::members() {
  Members all;
  list(all);
  return all;
}

HRESULT MemberValue::Empty() {
  for (const Member& member : members()) member.clear();
  return GPValue::Empty();
}

HRESULT MemberValue::Assign(IClone* source) {
  if (!source) return E_POINTER;
  auto* const from = dynamic_cast<MemberValue*>(source);
  if (!from || (typeid(*from) != typeid(*this) && !isRelated(*from))) return E_INVALIDARG;
  if (from == this) return S_OK;
  const Members theirs = from->members();
  for (const Member& member : members()) {
    for (const Member& other : theirs) {
      if (std::wcscmp(member.title(), other.title()) == 0) member.copyFrom(other);
    }
  }
  return GPValue::Assign(source);
}

HRESULT MemberValue::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  auto* const that = dynamic_cast<MemberValue*>(other);
  if (!that || typeid(*that) != typeid(*this)) return S_OK;
  const Members ours = members(), theirs = that->members();
  for (std::size_t i = 0; i < ours.size(); ++i) {
    if (!ours[i].equals(theirs[i])) return S_OK;
  }
  *equal = VARIANT_TRUE;
  return S_OK;
}

HRESULT MemberValue::Save(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
  RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
  for (const Member& member : members()) {
    if (member.isStored()) RETURN_IF_FAILED(member.save(stream, clearDirty));
  }
  return S_OK;
}

HRESULT MemberValue::Load(IStream* stream) {
  const auto load = [&]() -> HRESULT {
    short version = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 1 || version > kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(GPValue::Load(stream));
    for (const Member& member : members()) {
      if (member.isStored()) RETURN_IF_FAILED(member.load(stream));
    }
    return S_OK;
  };
  const HRESULT hr = load();
  if (FAILED(hr)) Empty();
  return hr;
}

HRESULT MemberValue::Serialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Serialize(data));
  for (const Member& member : members()) {
    if (member.isStored()) RETURN_IF_FAILED(member.write(data));
  }
  return S_OK;
}

HRESULT MemberValue::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  Empty();
  for (const Member& member : members()) {
    if (member.isStored()) RETURN_IF_FAILED(member.read(data));
  }
  return S_OK;
}

}  // namespace qiro
