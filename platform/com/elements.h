// Loops over lists that tell their count and give their elements one by one (fields, indexes, layers, tables, maps,
// messages, members of values), and over those that only know what comes next: rows, features, datasets, tools. Arrays
// have theirs in array.h.
//
//   for (const ComPtr<IField>& field : elementsOf(fields)) …
//   for (const ComPtr<IRow>& row : elementsOf(rows)) …         // on from where the cursor stands, once
//
// A null list is empty. What a list does not give is thrown: nobody goes on with half of it and calls that all. Where a
// part is enough, the call stands in the loop itself, and a comment says why.
#pragma once

#include <cstddef>
#include <iterator>

#include "platform/com/comptr.h"

namespace qiro {

template <class List, class Element>
class ListElements {
 public:
  using Get = HRESULT (List::*)(std::int32_t, Element**);

  ListElements(List* list, HRESULT (List::*count)(std::int32_t*),
               HRESULT (List::*get)(std::int32_t, Element**))
      : list_(list), get_(get) {
    if (const HRESULT hr = list ? (list->*count)(&count_) : S_OK; FAILED(hr)) throw hr;
  }

  class Iterator {
   public:
    using value_type = ComPtr<Element>;
    using difference_type = std::ptrdiff_t;

    Iterator() = default;
    Iterator(List* list, Get get, std::int32_t index) : list_(list), get_(get), index_(index) {}
    ComPtr<Element> operator*() const {
      ComPtr<Element> element;
      if (const HRESULT hr = (list_->*get_)(index_, element.out()); FAILED(hr)) throw hr;
      return element;
    }
    Iterator& operator++() {
      ++index_;
      return *this;
    }
    Iterator operator++(int) {
      const Iterator before = *this;
      ++index_;
      return before;
    }
    friend bool operator==(const Iterator& a, const Iterator& b) { return a.index_ == b.index_; }

   private:
    List* list_ = nullptr;
    Get get_ = nullptr;
    std::int32_t index_ = 0;
  };
  Iterator begin() const { return Iterator(list_.get(), get_, 0); }
  Iterator end() const { return Iterator(list_.get(), get_, count_); }

 private:
  ComPtr<List> list_;
  Get get_;
  std::int32_t count_ = 0;
};

template <class List, class Element>
class NextElements {
 public:
  using Next = HRESULT (List::*)(Element**);

  NextElements(List* list, Next next) : list_(list), next_(next) {}

  class Iterator {
   public:
    using value_type = ComPtr<Element>;
    using difference_type = std::ptrdiff_t;

    Iterator(List* list, Next next) : list_(list), next_(next) { ++*this; }
    const ComPtr<Element>& operator*() const { return element_; }
    Iterator& operator++() {
      if (const HRESULT hr = list_ ? (list_->*next_)(element_.out()) : S_OK; FAILED(hr)) throw hr;
      return *this;
    }
    void operator++(int) { ++*this; }
    friend bool operator==(const Iterator& at, std::default_sentinel_t) { return !at.element_; }

   private:
    List* list_;
    Next next_;
    ComPtr<Element> element_;
  };
  Iterator begin() const { return Iterator(list_.get(), next_); }
  std::default_sentinel_t end() const { return {}; }

 private:
  ComPtr<List> list_;
  Next next_;
};

// By the names that the lists of this house use.
template <class List>
auto elementsOf(List* list) {
  if constexpr (requires { &List::NextRow; })
    return NextElements(list, &List::NextRow);
  else if constexpr (requires { &List::NextFeature; })
    return NextElements(list, &List::NextFeature);
  else if constexpr (requires { &List::Next; })
    return NextElements(list, &List::Next);
  else if constexpr (requires { &List::get_FieldCount; })
    return ListElements(list, &List::get_FieldCount, &List::get_Field);
  else if constexpr (requires { &List::get_IndexCount; })
    return ListElements(list, &List::get_IndexCount, &List::get_Index);
  else if constexpr (requires { &List::get_LayerCount; })
    return ListElements(list, &List::get_LayerCount, &List::get_Layer);
  else if constexpr (requires { &List::get_MapCount; })
    return ListElements(list, &List::get_MapCount, &List::get_Map);
  else if constexpr (requires { &List::get_ClassCount; })
    return ListElements(list, &List::get_ClassCount, &List::get_Class);
  else if constexpr (requires { &List::get_TableCount; })
    return ListElements(list, &List::get_TableCount, &List::get_Table);
  else if constexpr (requires { &List::get_FieldMapCount; })
    return ListElements(list, &List::get_FieldMapCount, &List::GetFieldMap);
  else if constexpr (requires { &List::get_Layer; })
    return ListElements(list, &List::get_Count, &List::get_Layer);
  else if constexpr (requires { &List::get_Table; })
    return ListElements(list, &List::get_Count, &List::get_Table);
  else if constexpr (requires { &List::get_Message; })
    return ListElements(list, &List::get_Count, &List::get_Message);
  else if constexpr (requires { &List::get_LabelClass; })
    return ListElements(list, &List::get_Count, &List::get_LabelClass);
  else if constexpr (requires { &List::get_DataType; })
    return ListElements(list, &List::get_Count, &List::get_DataType);
  else if constexpr (requires { &List::get_Domain; })
    return ListElements(list, &List::get_Count, &List::get_Domain);
  else if constexpr (requires { &List::get_Element; })
    return ListElements(list, &List::get_Count, &List::get_Element);
  else
    return ListElements(list, &List::get_Count, &List::get_Value);
}
template <class List>
auto elementsOf(const ComPtr<List>& list) {
  return elementsOf(list.get());
}

}  // namespace qiro
