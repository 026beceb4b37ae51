// Loops over lists that tell their count and give their elements one by one: fields, indexes, layers, tables, maps,
// messages, members of values. Arrays have theirs in array.h.
//
//   for (const ComPtr<IField>& field : elementsOf(fields)) …
//
// A null list is empty. What a list does not give is thrown: nobody goes on with half of it and calls that all.
#pragma once

#include <cstddef>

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

// By the names that the lists of this house use.
template <class List>
auto elementsOf(List* list) {
  if constexpr (requires { &List::get_FieldCount; })
    return ListElements(list, &List::get_FieldCount, &List::get_Field);
  else if constexpr (requires { &List::get_IndexCount; })
    return ListElements(list, &List::get_IndexCount, &List::get_Index);
  else if constexpr (requires { &List::get_LayerCount; })
    return ListElements(list, &List::get_LayerCount, &List::get_Layer);
  else if constexpr (requires { &List::get_MapCount; })
    return ListElements(list, &List::get_MapCount, &List::get_Map);
  else if constexpr (requires { &List::get_FieldMapCount; })
    return ListElements(list, &List::get_FieldMapCount, &List::GetFieldMap);
  else if constexpr (requires { &List::get_Layer; })
    return ListElements(list, &List::get_Count, &List::get_Layer);
  else if constexpr (requires { &List::get_Table; })
    return ListElements(list, &List::get_Count, &List::get_Table);
  else if constexpr (requires { &List::get_Message; })
    return ListElements(list, &List::get_Count, &List::get_Message);
  else
    return ListElements(list, &List::get_Count, &List::get_Value);
}
template <class List>
auto elementsOf(const ComPtr<List>& list) {
  return elementsOf(list.get());
}

}  // namespace qiro
