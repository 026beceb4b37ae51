// Lists of objects and of texts that travel through interfaces.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

// Elements may be null. An index outside the list is a failure and a null element.
struct IArray : IUnknown {
  static constexpr GUID iid = "{AAFB54D9-AAF8-11D2-87F3-0000F8751720}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, IUnknown** element) = 0;
  virtual HRESULT Add(IUnknown* element) = 0;
  virtual HRESULT Insert(std::int32_t index, IUnknown* element) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT RemoveAll() = 0;
};

struct IArrayEdit : IUnknown {
  static constexpr GUID iid = "{C4B2BFC5-EB46-4909-801C-C32A6EDE120D}"_guid;
  virtual HRESULT Replace(std::int32_t index, IUnknown* element) = 0;
};

// How the items are named when the array is written as XML.
struct IArrayXmlType : IUnknown {
  static constexpr GUID iid = "{E262A50C-4526-4589-BF4A-4F8D35F91E8F}"_guid;
  virtual HRESULT put_ItemTypeName(const wchar_t* name) = 0;
  virtual HRESULT put_ItemNamespace(const wchar_t* uri) = 0;
};

// IArray, IArrayEdit, IArrayXmlType, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_Array = "{8F2B6061-AB00-11D2-87F4-0000F8751720}"_guid;

struct IStringArray : IUnknown {
  static constexpr GUID iid = "{206216C9-7253-4A4D-92DD-60329FD9D792}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, BSTR* text) = 0;
  virtual HRESULT put_Element(std::int32_t index, const wchar_t* text) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT Add(const wchar_t* text) = 0;
};
// IStringArray, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_StrArray = "{2A6E1B0E-53D6-4E1F-8C57-90B1A2F7C3D4}"_guid;

struct IEnumBSTR : IUnknown {
  static constexpr GUID iid = "{18A45BA8-1266-11D1-86AD-0000F8751720}"_guid;
  virtual HRESULT Next(BSTR* text) = 0;  // a new copy; S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// A set of objects, in order of addition; adding one twice keeps it once.
struct ISet : IUnknown {
  static constexpr GUID iid = "{33848E02-983B-11D1-8463-0000F875B9C6}"_guid;
  virtual HRESULT Add(IUnknown* object) = 0;
  virtual HRESULT Remove(IUnknown* object) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT Find(IUnknown* object, VARIANT_BOOL* found) = 0;
  virtual HRESULT Next(IUnknown** object) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
};
// ISet, IClone, IPersistStream
inline constexpr CLSID CLSID_Set = "{33848E03-983B-11D1-8463-0000F875B9C6}"_guid;

// The elements of an array that offer T, as a range of ComPtr<T>; others are passed as null.
//
//   for (const ComPtr<IGPParameter>& parameter : elementsOf<IGPParameter>(parameters)) …
template <class T>
class ArrayElements {
 public:
  explicit ArrayElements(IArray* array) : array_(array) {
    if (array) array->get_Count(&count_);
  }
  class Iterator {
   public:
    Iterator(IArray* array, std::int32_t index) : array_(array), index_(index) {}
    ComPtr<T> operator*() const {
      ComPtr<IUnknown> element;
      if (FAILED(array_->get_Element(index_, element.out()))) return nullptr;
      return query<T>(element);
    }
    Iterator& operator++() {
      ++index_;
      return *this;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.index_ == b.index_; }

   private:
    IArray* array_;
    std::int32_t index_;
  };
  Iterator begin() const { return Iterator(array_.get(), 0); }
  Iterator end() const { return Iterator(array_.get(), count_); }

 private:
  ComPtr<IArray> array_;
  std::int32_t count_ = 0;
};

template <class T>
ArrayElements<T> elementsOf(IArray* array) {
  return ArrayElements<T>(array);
}
template <class T>
ArrayElements<T> elementsOf(const ComPtr<IArray>& array) {
  return ArrayElements<T>(array.get());
}

inline std::int32_t countOf(IArray* array) {
  std::int32_t count = 0;
  return array && SUCCEEDED(array->get_Count(&count)) ? count : 0;
}

// The element at an index as T; null when there is none or it does not offer T.
template <class T>
ComPtr<T> elementAt(IArray* array, std::int32_t index) {
  ComPtr<IUnknown> element;
  if (!array || FAILED(array->get_Element(index, element.out()))) return nullptr;
  return query<T>(element);
}

}  // namespace qiro
