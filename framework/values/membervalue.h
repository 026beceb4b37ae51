// MemberValue: the base of values that are made of named members. A value class lists its members once;
// copies, comparison, stream and XML follow from the list.
//
//   class GPCity final : public Object<MemberValue, ICity> {
//     GPCity() : Object(CLSID_GPCity, L"GPCity") {}
//    protected:
//     void list(Members& members) override {
//       members.emplace_back(L"Name", name_, Member::name);
//       members.emplace_back(L"Extent", extent_);
//     }
//
// The order of the list is the order in the stream: new members go to its end.
#pragma once

#include "platform/com/answer.h"
#include "platform/gp/gpvalue.h"
#include "platform/objects/member.h"

namespace qiro {

class MemberValue : public GPValue {
 public:
  using Interfaces = GPValue::Interfaces;
  using GPValue::GPValue;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT Empty() override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  // A failure leaves the value empty, never half read.
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  virtual void list(Members& members) = 0;
  // Whether a value of another class can be assigned: then members of the same title are copied.
  virtual bool isRelated(const MemberValue&) const { return false; }

  // For setters: takes a value and marks this one as changed.
  template <class T, class U>
  HRESULT put(T& member, const U& value) {
    member = value;
    SetModified();
    return S_OK;
  }

 private:
  Members members();
};

}  // namespace qiro
