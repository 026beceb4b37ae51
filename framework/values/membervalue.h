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

#include <variant>
#include <vector>

#include "platform/com/answer.h"
#include "platform/gp/gpvalue.h"

namespace qiro {

class Member {
 public:
  enum Role {
    whole,       // copied, compared, stored
    name,        // the same, for a text whose letter case does not count
    uncompared,  // copied and stored
    passing,     // handed to copies as it is; neither compared nor stored
  };

  Member(const wchar_t* title, String& value, Role role = whole) : title_(title), role_(role), at_(&value) {}
  Member(const wchar_t* title, VARIANT_BOOL& value, Role role = whole)
      : title_(title), role_(role), at_(&value) {}
  Member(const wchar_t* title, std::int32_t& value, Role role = whole)
      : title_(title), role_(role), at_(&value) {}
  Member(const wchar_t* title, double& value, Role role = whole) : title_(title), role_(role), at_(&value) {}
  Member(const wchar_t* title, Variant& value, Role role = whole) : title_(title), role_(role), at_(&value) {}
  template <class T>
  Member(const wchar_t* title, ComPtr<T>& value, Role role = whole)
      : title_(title), role_(role), at_(Holder{&value, &held<T>, &hold<T>}) {}

  const wchar_t* title() const { return title_; }
  bool isStored() const { return role_ != passing; }
  void clear() const;
  void copyFrom(const Member& other) const;
  bool equals(const Member& other) const;
  HRESULT save(IStream* stream, BOOL clearDirty) const;
  HRESULT load(IStream* stream) const;
  HRESULT write(IXMLSerializeData* data) const;
  HRESULT read(IXMLSerializeData* data) const;

 private:
  // A ComPtr of any interface.
  struct Holder {
    void* pointer;
    ComPtr<IUnknown> (*get)(void* pointer);
    bool (*set)(void* pointer, IUnknown* object);  // false for an object of another kind
  };
  template <class T>
  static ComPtr<IUnknown> held(void* pointer) {
    return query<IUnknown>(*static_cast<ComPtr<T>*>(pointer));
  }
  template <class T>
  static bool hold(void* pointer, IUnknown* object) {
    auto& target = *static_cast<ComPtr<T>*>(pointer);
    target = query<T>(object);
    return !object || target;
  }

  const wchar_t* title_;
  Role role_;
  std::variant<String*, VARIANT_BOOL*, std::int32_t*, double*, Variant*, Holder> at_;
};
using Members = std::vector<Member>;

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
