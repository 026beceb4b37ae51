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
      copy->copyMembers(self());
      return ComPtr<IClone>(copy).copyTo(clone);
    });
  }
  HRESULT Assign(IClone* source) override {
    auto* const other = dynamic_cast<Self*>(source);
    if (!other) return source ? E_INVALIDARG : E_POINTER;
    return answer([&] {
      if (other != &self()) copyMembers(*other);
      this->setDirty();
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(Self::kXmlName));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    return eachStored(self(), [&](const Member& member) { return member.write(data); });
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&] {
      const ComPtr<Self> read = make<Self>();
      for (const Member& member : membersOf(*read)) member.clear();
      RETURN_IF_FAILED(eachStored(*read, [&](const Member& member) { return member.read(data); }));
      self() = std::move(*read);
      return S_OK;
    });
  }

  HRESULT saveState(IStream* stream) {
    return eachStored(self(), [&](const Member& member) { return member.save(stream, false); });
  }
  HRESULT loadState(IStream* stream, short) {
    return eachStored(self(), [&](const Member& member) { return member.load(stream); });
  }
  bool hasSameState(const Self& other) {
    const Members ours = membersOf(self()), theirs = membersOf(const_cast<Self&>(other));  // only compared
    return std::equal(ours.begin(), ours.end(), theirs.begin(), theirs.end(),
                      [](const Member& a, const Member& b) { return a.equals(b); });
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
  template <class Step>
  static HRESULT eachStored(Self& object, Step step) {
    for (const Member& member : membersOf(object)) {
      if (member.isStored()) RETURN_IF_FAILED(step(member));
    }
    return S_OK;
  }
  void copyMembers(Self& other) {
    const Members ours = membersOf(self()), theirs = membersOf(other);
    for (std::size_t i = 0; i < ours.size(); ++i) ours[i].copyFrom(theirs[i]);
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
