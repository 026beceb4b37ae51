// MemberObject: the base of stored objects that are made of named members. A class lists its members once;
// copies, comparison, stream and XML follow from the list.
//
//   class Pen final : public Object<IPen, MemberObject<Pen, CLSID_Pen>> {
//    public:
//     static constexpr const wchar_t* kXmlName = L"Pen";
//     void list(Members& members) {
//       members.emplace_back(L"Width", width_);
//       members.emplace_back(L"Color", color_);
//     }
//     HRESULT put_Width(double width) override { return put(width_, width); }
//     HRESULT get_Color(IColor** color) override { return answerCopy(color_, color); }
//     HRESULT put_Color(IColor* color) override { return putCopy(color_, color); }
//   const MemberClass<Pen> penClass;
//
// Objects inside belong to the one that holds them: they go in and come out as copies.
#pragma once

#include "platform/objects/member.h"
#include "platform/objects/persistent.h"

namespace qiro {

template <class Self, const CLSID& kClassId>
class MemberObject : public PersistentValue<Self, kClassId>, public IXMLSerialize {
 public:
  using Interfaces = InterfaceList<IClone, IPersistStream, IXMLSerialize>;
  static constexpr const CLSID& kClass = kClassId;

  HRESULT Clone(IClone** clone) override {
    return answer([&] {
      const ComPtr<Self> copy = make<Self>();
      membersOf(*copy).copyFrom(membersOf(self()));
      return ComPtr<IClone>(copy).copyTo(clone);
    });
  }
  HRESULT Assign(IClone* source) override {
    auto* const other = dynamic_cast<Self*>(source);
    if (!other) return source ? E_INVALIDARG : E_POINTER;
    return answer([&] {
      if (other != &self()) membersOf(self()).copyFrom(membersOf(*other));
      this->setDirty();
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(Self::kXmlName));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    return membersOf(self()).write(data);
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&] {
      const ComPtr<Self> read = make<Self>();
      const Members members = membersOf(*read);
      members.clearValues();
      RETURN_IF_FAILED(members.read(data));
      self() = std::move(*read);
      return S_OK;
    });
  }

  HRESULT saveState(IStream* stream) { return membersOf(self()).save(stream, false); }
  HRESULT loadState(IStream* stream) { return membersOf(self()).load(stream); }
  bool hasSameState(const Self& other) {
    return membersOf(self()).equals(membersOf(const_cast<Self&>(other)));  // which is only looked at
  }

 protected:
  template <class T, class U>
  HRESULT put(T& member, const U& value) {
    member = value;
    this->setDirty();
    return S_OK;
  }
  template <class T>
  HRESULT putCopy(ComPtr<T>& member, T* object) {
    return answer([&] { return put(member, copyOrSame(object)); });
  }
  template <class T>
  static HRESULT answerCopy(const ComPtr<T>& member, T** out) {
    return answer([&] { return copyOrSame(member).copyTo(out); });
  }

 private:
  static Members membersOf(Self& object) {
    Members members;
    object.list(members);
    return members;
  }
  Self& self() { return static_cast<Self&>(*this); }
};

// Makes such a class known by its id and by its XML name; a static object beside it.
template <class T>
struct MemberClass {
  ClassRegistration byId = registerClass<T>(T::kClass, (std::wstring(L"qiro.") + T::kXmlName).c_str());
  XmlTypeRegistration byXmlName{T::kXmlName, T::kClass};
};

}  // namespace qiro
