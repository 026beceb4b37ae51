// Member: one named part of an object that is stored. An object lists its members once; copies, comparison,
// stream and XML follow from the list (memberobject.h).
//
//   members.emplace_back(L"Name", name_, Member::name);
//   members.emplace_back(L"Extent", extent_);
//
// The order of the list is the order in the stream: new members go to its end.
#pragma once

#include <variant>
#include <vector>

#include "platform/com/clone.h"
#include "platform/text/variantvalue.h"
#include "platform/xml/xmlserialize.h"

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
  Member(const wchar_t* title, std::vector<double>& value, Role role = whole)
      : title_(title), role_(role), at_(&value) {}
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
  std::variant<String*, VARIANT_BOOL*, std::int32_t*, double*, Variant*, std::vector<double>*, Holder> at_;
};

// All members of an object.
class Members : public std::vector<Member> {
 public:
  using std::vector<Member>::vector;

  void clearValues() const;
  void copyFrom(const Members& other) const;  // those of the same title
  bool equals(const Members& other) const;
  HRESULT save(IStream* stream, BOOL clearDirty) const;
  HRESULT load(IStream* stream) const;
  HRESULT write(IXMLSerializeData* data) const;
  HRESULT read(IXMLSerializeData* data) const;  // what is missing stays

 private:
  template <class Step>
  HRESULT eachStored(Step step) const;
};

}  // namespace qiro
